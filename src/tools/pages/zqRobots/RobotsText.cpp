/*
 * Converts a site's rules to the text of robots.txt and back, and moves that text between the
 * editor, the site's folder and the web. BuildRobotsTxt() writes the records; ImportRobotsTxt()
 * has an Importer collect rules and parameters apart from the data and takes them over only if
 * some line made sense. Rules hold paths with backslashes and a leading one, and addressOf() and
 * pathOf() translate them. The checksum in params.crc32 stands for the file as last seen or
 * written, and IsUnseen(), ChangedOutside(), IsSaved() and SaveRobotsTxt() depend on it being kept
 * up to date.
 */
#include "zqRobots/RobotsText.h"
#include "Fetchmgr/uFetchmgrIntf.h"
#include "Graderobots/RobotsRules.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqScanUtils/UrlParse.h"
#include "zqUTF/TextFiles.h"
#include "zqUtils/CRC32.h"
#include <QDir>
#include <QRegularExpression>
#include <algorithm>

namespace zqRobots {

// What would end a path in robots.txt, though a folder's name may contain it.
static constexpr QStringView endsPath = u"\t\n\v\f\r #";

// Gives a percent sign and two upper-case hex digits: "#" becomes "%23", and a tab "%09" thanks to
// the zero padding.
static QString escaped(QChar c)
{
    return u'%' + QStringLiteral("%1").arg(c.unicode(), 2, 16, QLatin1Char('0')).toUpper();
}

// Turns "\my docs\" into "/my%20docs/". Only the characters in endsPath are encoded, so wildcards
// such as "*" go out unchanged.
static QString addressOf(QString path)
{
    path.replace(u'\\', u'/');
    for (const QChar c : endsPath)
        path.replace(c, escaped(c));
    return path;
}

// Reverses addressOf(), also for lower-case escapes such as "%0b". Other escapes stay as they are.
// The leading backslash is added where it is missing, "*.pdf" becoming "\*.pdf", because
// BuildRobotsTxt() recognises a path by it.
static QString pathOf(QString address)
{
    for (const QChar c : endsPath)
        address.replace(escaped(c), c, Qt::CaseInsensitive);
    address.replace(u'/', u'\\');
    return address.startsWith(u'\\') ? address : u'\\' + address;
}

static bool hasRules(const QList<Rule> &rules, int spider)
{
    return std::ranges::find(rules, spider, &Rule::spider) != rules.end();
}

RobotsTxt BuildRobotsTxt(const TRoboDat &data, const QList<int> &spiders)
{
    RobotsTxt robots;
    if (data.params.root.isEmpty())
        return robots;
    const QList<Rule> rules = data.Rules();
    // Records follow the order of the ids passed in. Ids that aren't in the list are skipped.
    // While there are no rules at all, each known spider still gets a record, with an empty
    // "Disallow:"; once there are some, those with a positive id need a rule of their own.
    for (const int id : spiders) {
        const Spider *spider = data.Find(id);
        // A record, and be it empty, frees its spider from what all are told, or its family: Googlebot-Image also obeys Googlebot's.
        if (!spider || (id > 0 && !rules.isEmpty() && !hasRules(rules, id)))
            continue;
        QString record = QStringLiteral("# %1\nUser-agent: %2\n").arg(spider->name, spider->agent);
        bool closed = false; // else crawlers that don't know its other lines would apply the next record's rules to it as well
        for (const Rule &rule : rules) {
            if (rule.spider != id)
                continue;
            // A rule without the leading backslash is a whole line, such as "crawl-delay: 10",
            // that the importer kept, and is written back unchanged.
            const bool isPath = rule.path.startsWith(u'\\');
            record += isPath ? (rule.allow ? "Allow: " : "Disallow: ") + addressOf(rule.path) + u'\n' : rule.path + u'\n';
            closed |= isPath;
        }
        // An empty "Disallow:" forbids nothing, so it completes the record without adding a
        // restriction.
        record += QLatin1StringView(closed ? "\n" : "Disallow:\n\n");
        // The position is taken before the record is appended, so it is the record's start. Both
        // numbers count QString characters, not bytes of the saved file.
        robots.records.append({id, int(robots.text.size()), int(record.size())});
        robots.text += record;
    }
    // The importer ends each line in others with "\n"; text from elsewhere must do so too, or the
    // first sitemap line would be glued to it.
    robots.text += data.params.others;
    if (data.params.includeSitemaps) {
        for (const QString &line : data.params.sitemaps.split(u'\n')) {
            if (!line.trimmed().isEmpty())
                robots.text += QStringLiteral("Sitemap: ") + line.trimmed() + u'\n';
        }
    }
    return robots;
}

namespace {

// Reads one text line by line into its own params and rules, leaving the TRoboDat untouched, so
// that IsSaved() can use it just for comparing. It keeps a reference to the data, which must
// outlive it.
class Importer
{
public:
    // Only others starts empty. The selected spiders and the sitemaps keep their old values until
    // the text names a listed spider or a sitemap.
    explicit Importer(const TRoboDat &data) : params(data.params), m_data(data) { params.others.clear(); }
    void read(const QString &text);
    QString log() const;

    SiteParams params;
    QList<Rule> rules;
    bool understood = false; // some line at least

private:
    void readLine(int number, const QString &line);
    void addAgent(const QString &agent);
    void addRule(int number, const QString &value, bool allow);
    void addSitemap(const QString &address);
    void endOthers();

    const TRoboDat &m_data;
    QList<int> m_group;       // the spiders for which the next rules are
    QStringList m_others;     // and those that the list lacks, which keep their lines as text
    bool m_groupOpen = false; // no rule yet: another agent joins,
    bool m_hasLines = false;  // but not after a "Crawl-delay"
    bool m_named = false;     // some spider of the list
    QString m_syntaxErrors, m_unknownAgents, m_tooLong;
};

void Importer::read(const QString &text)
{
    static const QRegularExpression lineEnd(QStringLiteral("\r\n?|\n"));
    // Search engines take them without colon or hyphen, too, and Google the usual slips. An agent passed over would leave its "Disallow: /" to
    // the spiders named before.
    static const QRegularExpression agent(QStringLiteral("^user[ -]?agent\\b\\s*(:|(?=\\S+$))"), QRegularExpression::CaseInsensitiveOption),
        slip(QStringLiteral("^(%1)\\b").arg(QLatin1StringView(Graderobots::DisallowNames)), QRegularExpression::CaseInsensitiveOption),
        rule(QStringLiteral("^(disallow|allow|sitemap)\\b\\s*(:|(?=\\S+$))"), QRegularExpression::CaseInsensitiveOption);
    int number = 0;
    // The byte order mark must go, or "^" wouldn't match the first field. Comments are cut off
    // before the patterns run, as these look at the line's end. The slip comes before the rule
    // pattern, which then adds a missing colon: "Disallow /tmp" becomes "Disallow:/tmp", while a
    // line with more words after the field is left alone.
    for (const QString &line : QString(text).remove(QChar::ByteOrderMark).split(lineEnd))
        readLine(number++, line.section(u'#', 0, 0).trimmed().replace(agent, QStringLiteral("User-agent:")).replace(slip, QStringLiteral("Disallow"))
                               .replace(rule, QStringLiteral("\\1:")));
    endOthers();
    // A spider whose record only said "Disallow:" has no rule by now, and BuildRobotsTxt() would
    // leave it out once others have some. The rule "\" with allow keeps its record, as "Allow: /".
    for (const int spider : params.selected) {
        if (!rules.isEmpty() && !hasRules(rules, spider)) // its record frees it
            rules << Rule{spider, QStringLiteral("\\"), true};
    }
}

// An empty line ends a record.
void Importer::endOthers()
{
    if (!m_others.isEmpty())
        params.others += u'\n';
    m_others.clear();
}

static QString entry(int number, const QString &text)
{
    return QStringLiteral("Line %1: \"%2\"\r\n").arg(QString::number(number), text);
}

void Importer::readLine(int number, const QString &line)
{
    // Blank lines don't end a group here; only a "User-agent" after a rule or a kept line does.
    if (line.isEmpty())
        return;
    // Splitting at the first colon keeps the one within a sitemap's address. Without a colon the
    // field is empty, and the line ends up in the last branch.
    const qsizetype colon = line.indexOf(u':');
    const QString field = line.left(std::max<qsizetype>(colon, 0)).trimmed().toLower(), value = line.mid(colon + 1);
    if (field == u"user-agent")
        addAgent(value.trimmed());
    else if (field == u"disallow" || field == u"allow")
        addRule(number, value, field == u"allow");
    else if (field == u"sitemap")
        addSitemap(value.trimmed());
    else {
        static const QStringList kept{u"crawl-delay"_qs, u"clean-param"_qs, u"request-rate"_qs, u"visit-time"_qs, u"content-signal"_qs, u"content-usage"_qs};
        const bool isKept = kept.contains(field) && line.size() <= LongestPath;
        // The whole line is stored in place of a path, once for each listed spider in the group.
        for (const int spider : isKept ? m_group : QList<int>())
            rules << Rule{spider, line};
        m_hasLines |= isKept;
        // Unlisted agents keep any line that has a field name, even an unfamiliar one.
        if (colon > 0 && !m_others.isEmpty())
            params.others += line + u'\n';
        // Reported are lines without a field name, lines before the first agent, and unfamiliar or
        // overlong ones in a group with a listed spider. A group of unlisted agents only isn't
        // reported for its fields, since its text has been kept.
        if (colon < 1 || (m_others.isEmpty() && m_group.isEmpty()) || (!m_group.isEmpty() && !isKept))
            m_syntaxErrors += entry(number, line);
        // Leaves understood as it is, so a text made up of such lines alone replaces nothing.
        return;
    }
    understood = true;
}

void Importer::addAgent(const QString &agent)
{
    // An empty rule closes a group that has only lines such as "Crawl-delay". With "User-agent:
    // A", "Crawl-delay: 5", "User-agent: B", the agent B would otherwise join A and share its
    // later rules. For unlisted agents this also writes a "Disallow:" into their text.
    if (std::exchange(m_hasLines, false) && m_groupOpen)
        addRule(0, {}, false);
    if (!m_groupOpen) {
        m_group.clear();
        endOthers();
        m_groupOpen = true;
    }
    const auto spider = std::ranges::find_if(
        m_data.Spiders(), [&](const Spider &one) { return one.agent.compare(agent, Qt::CaseInsensitive) == 0; });
    // An agent must match in full, apart from case. One that isn't listed keeps its record as text
    // in params.others, and can share a group with listed ones.
    if (spider == m_data.Spiders().end()) {
        m_others << agent;
        params.others += QStringLiteral("User-agent: %1\n").arg(agent);
        return;
    }
    m_group << spider->id;
    // The first listed spider in the text discards the old selection; a text that names none
    // leaves it alone.
    if (!m_named)
        params.selected.clear();
    m_named = true;
    if (spider->id > 0 && !params.selected.contains(spider->id))
        params.selected << spider->id;
}

void Importer::addRule(int number, const QString &value, bool allow)
{
    // Even an empty rule ends the run of agents, so the next "User-agent" starts a new group.
    m_groupOpen = false;
    if (!m_others.isEmpty())
        params.others += QLatin1StringView(allow ? "Allow: " : "Disallow: ") + value.trimmed() + u'\n';
    // Stores nothing for an empty value; read() later makes up for it if the spider ends up
    // without rules.
    if (value.trimmed().isEmpty())
        return;
    if (m_group.isEmpty() && m_others.isEmpty())
        m_unknownAgents += entry(number, value);
    QStringList paths{pathOf(value.trimmed())};
    // The limit applies to listed spiders only, since unlisted ones have their line in others
    // already. The log gets the first 100 characters.
    if (paths[0].size() > LongestPath && !m_group.isEmpty()) {
        m_tooLong += entry(number, value.trimmed().left(100) + u'…');
        return;
    }
    if (value.trimmed().startsWith(QStringLiteral("*/"))) // stands for "/feed/" as well, unlike "/*/feed/", which it becomes here
        paths << pathOf(value.trimmed().sliced(1));
    for (const int spider : m_group) {
        for (const QString &path : std::as_const(paths)) {
            const Rule rule{spider, path, allow};
            // Agents or paths repeated in the text would otherwise give duplicate rules.
            if (!rules.contains(rule))
                rules << rule;
        }
    }
}

void Importer::addSitemap(const QString &address)
{
    // If sitemaps were switched off, the stored addresses are dropped at the first one found. If
    // they were on, new addresses join the old.
    if (!std::exchange(params.includeSitemaps, true)) // then the text had none of them
        params.sitemaps.clear();
    QStringList known = params.sitemaps.split(u'\n', Qt::SkipEmptyParts);
    for (QString &line : known)
        line = line.trimmed();
    // An address that is known already, in whatever case, leaves the stored text as it was.
    if (!known.contains(address, Qt::CaseInsensitive))
        params.sitemaps = (known << address).join(u'\n');
}

// Returns an empty string if there is nothing to report; otherwise only the sections that have
// entries.
QString Importer::log() const
{
    QString log;
    if (!m_syntaxErrors.isEmpty())
        log += QStringLiteral("Syntax errors:\r\n") + m_syntaxErrors + QStringLiteral("\r\n");
    if (!m_tooLong.isEmpty())
        log += QStringLiteral("Too long:\r\n") + m_tooLong + QStringLiteral("\r\n");
    if (!m_unknownAgents.isEmpty())
        log += QStringLiteral("Unknown user-agent:\r\n") + m_unknownAgents;
    return log;
}

} // namespace

// Replaces parameters and rules together, or neither. The log is returned in both cases, and
// Save() isn't called here.
QString ImportRobotsTxt(TRoboDat &data, const QString &text)
{
    Importer importer(data);
    importer.read(text);
    if (importer.understood) {
        data.params = importer.params;
        data.ReplaceRules(importer.rules);
    }
    return importer.log();
}

static QString robotsFile(const TRoboDat &data)
{
    return QDir(data.params.root).filePath(QStringLiteral("robots.txt"));
}

// Converted to int because params.crc32 is compared as one; IsSaved() converts its own result
// likewise.
static int checksum(const TRoboDat &data)
{
    return int(zqUtils::CalcCRC32ForFile(robotsFile(data)));
}

bool IsUnseen(const TRoboDat &data)
{
    // The tests run from left to right, so the file is looked up and read only when a folder is
    // set and it responds.
    return !data.params.root.isEmpty() && platform::responds(data.params.root) && QFileInfo(robotsFile(data)).isFile() && checksum(data) != data.params.crc32;
}

QString ChangedOutside(TRoboDat &data)
{
    if (!IsUnseen(data))
        return {};
    // The new checksum is stored before the user has answered, so declining the import doesn't
    // bring the question back until the file changes again. A previous value of 0 counts as never
    // seen and selects the second wording.
    const int seen = std::exchange(data.params.crc32, checksum(data));
    data.Save();
    return seen ? tr("The file 'robots.txt' was changed since the last time the editor ran. Do you want to import it?")
                : tr("There is already a file called 'robots.txt' in the folder you specified. Do you want to import it?");
}

QString LoadRobotsTxt(const TRoboDat &data)
{
    return zqUTF::TextOfFile(platform::readFile(robotsFile(data)));
}

// Expects bare "\n" line ends, as an existing "\r\n" would become "\r\r\n". SaveRobotsTxt() and
// IsSaved() must both use it, or their checksums would differ for the same text.
static QByteArray savedAs(const QString &text)
{
    return QString(text).replace(u'\n', QStringLiteral("\r\n")).toUtf8();
}

bool IsSaved(const TRoboDat &data, const QString &text)
{
    // CRC-32 starts with all bits set and is inverted at the end, which makes the result
    // comparable with the file's checksum. If it matches, the file needn't be read.
    quint32 state = ~0u;
    zqUtils::CalcCRC32(savedAs(text), state);
    if (int(~state) == data.params.crc32)
        return true;
    const QFileInfo file(robotsFile(data));
    if (!platform::responds(data.params.root) || !file.isFile() || !file.isReadable())
        return false;
    Importer written(data); // in the user's own form it may say the same
    // Switched off so that the file's sitemaps replace the stored ones; otherwise they would be
    // merged and a missing address would go unnoticed.
    written.params.includeSitemaps = false;
    written.read(LoadRobotsTxt(data));
    const auto sitemaps = [](const SiteParams &params) { return params.includeSitemaps ? params.sitemaps : QString(); };
    // The order of the rules doesn't matter, but others must match exactly. Sitemaps that are
    // switched off count as none.
    return std::ranges::is_permutation(written.rules, data.Rules()) && written.params.others == data.params.others
        && sitemaps(written.params) == sitemaps(data.params);
}

void SaveRobotsTxt(TRoboDat &data, const QString &text)
{
    platform::requireAnswer(data.params.root);
    platform::writeFile(robotsFile(data), savedAs(text));
    // Taken from the file just written, so that IsUnseen() doesn't report the program's own change
    // as a foreign one.
    data.params.crc32 = checksum(data);
    data.Save();
}

QString WebAddress(const QString &typed)
{
    QString address = typed.trimmed();
    if (!address.contains(QStringLiteral("://")))
        address.prepend(QStringLiteral("http://"));
    if (!address.contains(QStringLiteral("robots.txt")))
        address += QLatin1StringView(address.endsWith(u'/') ? "robots.txt" : "/robots.txt");
    return address;
}

QString DownloadFromUrl(const QString &address, zqBase::TBaseThread *thread)
{
    // The question mark gets past the caches on the way.
    const auto page = Fetchmgr::LoadManager()->Load({.url = address + u'?', .thread = thread, .sentBy = address});
    const bool isAnswered = page.state == Fetchmgr::rsAnswered;
    // 404 and 410 mean that there is no such file, which gives an empty result instead of an
    // exception. Other failures say nothing about that and are thrown, with code and text if the
    // server answered.
    if (!page.ok() && page.state != Fetchmgr::rsNone && !(isAnswered && (page.code == 404 || page.code == 410))) // it may be there
        throw Exception(isAnswered ? QStringLiteral("%1 %2").arg(page.code).arg(page.text) : page.text);
    const bool isWebPage = page.body.trimmed().startsWith('<');
    // Checked whatever the status code, so a foreign page sent with a 404 isn't taken for a
    // missing file. The site's own 404 page passes this test and the next one.
    if (isWebPage && zqScanUtils::GetSiteDomain(page.location) != zqScanUtils::GetSiteDomain(address)) // as in a hotel's network
        throw Exception(tr("It leads to %1").arg(page.location));
    if (isWebPage && page.ok()) // some servers send one for any address, others while their database is down
        throw Exception(tr("The server sends a web page in its place."));
    return page.ok() ? QStringLiteral("") + zqUTF::TextOfFile(page.body) : QString();
}

// The rule's leading backslash serves as the separator, and cleanPath() removes a doubled or final
// slash: "C:/site" and "\img\" give "C:/site/img".
QString FileOfRule(const QString &root, const QString &path)
{
    return QDir::cleanPath(root + QString(path).replace(u'\\', u'/'));
}

QString RuleOfFile(const QString &root, const QString &fileName, bool folder)
{
    const QString path = QDir(root).relativeFilePath(fileName);
    if (path == u".")
        return QStringLiteral("\\");
    // Anything above the root has no rule and gives an empty string. Testing for "../" rather than
    // ".." still admits a file whose name merely begins with two dots.
    if (path == u".." || path.startsWith(QStringLiteral("../")))
        return {};
    // The final backslash marks a folder: "img/a" becomes "\img\a\" for a folder and "\img\a" for
    // a file.
    return u'\\' + QString(path).replace(u'/', u'\\') + QLatin1StringView(folder ? "\\" : "");
}

} // namespace zqRobots
