/*
 * Lists the links of an HTML page, frames first and then a and area tags in the order of the page,
 * and reads what pages and response heads say about refreshing and robots. Init has to come before
 * GetRefs; it keeps the parsed page, so GetRefs can run again with other switches. Every listed
 * link gets its target from address and is counted and numbered in add. The free functions below
 * keep no state and work on what they are given.
 */
#include "JXHtmlLib/JXGetRefs.h"
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "platform/network/Http.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include "zqUTF/EncodingUtils.h"
#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QRegularExpression>
#include <mutex>

namespace JXHtmlLib {
namespace {

// Nested frame sets list their frames once for each; without limits a small page could ask for millions.
constexpr size_t maxFramesets = 100;
constexpr int maxFrames = 10'000;

class TjxWideFormattedRefs : public Object<IjxWideGetListReferences>
{
public:
    void Init(const QString &pageText, const QString &baseUrl) override
    {
        m_pageText = pageText;
        m_baseUrl = baseUrl;
        m_parser.Parse(pageText);
    }
    TjxWideRecordRefs GetRefs(bool prepare, bool skipMailLinks) override;

private:
    void addFrames();
    void addLink(const TjxWideTagNode &link);
    void add(TjxWideTypeRefs type, int TjxWideRecordRefs::*count, const TjxWideTagNode &node, const QString &text,
             const QString &address);
    std::optional<QString> address(QStringView link) const;
    QString prepared(const QString &text) const { return m_prepare ? zqUTF::DecodeAmpersand(text) : text; }
    void log() const;

    // m_baseUrl is the address given to Init, m_base the one that links are resolved against,
    // which GetRefs finds anew each time. The page's text is kept for the log.
    QString m_pageText, m_baseUrl, m_base;
    TjxWideHTMLParserForLinks m_parser;
    TjxWideRecordRefs m_refs;
    bool m_prepare = false, m_skipMailLinks = false;
};

// What stands first among its siblings; the image when they stand alike.
const TjxWideTagNode *pictureOf(const LinkContent &content)
{
    // Counts the siblings before each candidate: an object with one before it wins over an image
    // with three. The image is tried first and only a smaller number replaces it, which settles a
    // tie. Counting stops at the best so far, and with 255 or more before it a node isn't taken at
    // all.
    const TjxWideTagNode *first = nullptr;
    int least = 255;
    for (const TjxWideTagNode *node : {content.image, content.object, content.applet}) {
        int index = 0;
        for (auto before = node ? node->Previous() : nullptr; before && index < least; before = before->Previous())
            ++index;
        if (node && index < least) {
            first = node;
            least = index;
        }
    }
    return first;
}

TjxWideRecordRefs TjxWideFormattedRefs::GetRefs(bool prepare, bool skipMailLinks)
{
    // The switches and m_base must be set before the first link, as prepared and address read
    // them.
    m_prepare = prepare;
    m_skipMailLinks = skipMailLinks;
    // Each call begins with an empty result; the last one was moved out to its caller.
    m_refs = {};
    m_base = BaseUrl(m_parser.Root, m_baseUrl);
    addFrames();
    for (const TjxWideTagNode *node = &m_parser.Root; node; node = node->Following(&m_parser.Root)) {
        if ((node->Is(u"a") || node->Is(u"area")) && !node->InScript && !node->InNoframes && !node->GetParam(u"href").isEmpty())
            addLink(*node);
    }
    // Has to come before the move below, which takes the links away.
    log();
    return std::move(m_refs);
}

void TjxWideFormattedRefs::addFrames()
{
    TjxWideTagNodeList sets = m_parser.Root.GetTags(u"frameset");
    sets.resize(std::min(sets.size(), maxFramesets));
    for (const TjxWideTagNode *set : sets) {
        for (const TjxWideTagNode *frame : set->GetTags(u"frame")) {
            const QStringView source = frame->GetParam(u"src");
            // Counts frames that were listed; those without a source or a usable address don't use
            // up the limit. The return leaves both loops.
            if (m_refs.FrameLinks == maxFrames)
                return;
            if (const auto target = source.isEmpty() ? std::nullopt : address(source))
                add(trFrame, &TjxWideRecordRefs::FrameLinks, *frame, {}, *target);
        }
    }
}

void TjxWideFormattedRefs::addLink(const TjxWideTagNode &link)
{
    const auto target = address(link.GetParam(u"href"));
    if (!target)
        return;
    const LinkContent content(link);
    // An area has no content to take words from, so its alt stands in.
    const QString text = link.InMap && content.text.isEmpty() ? link.GetParam(u"alt").toString() : content.text;
    // The order decides the kind: a map link is one whatever it holds, and a link with both words
    // and a picture is a text link. One with neither is not listed.
    if (link.InMap)
        add(trMap, &TjxWideRecordRefs::MapLinks, link, text, *target);
    else if (!text.isEmpty())
        add(trString, &TjxWideRecordRefs::TextLinks, link, text, *target);
    else if (const TjxWideTagNode *picture = pictureOf(content); picture && picture == content.image)
        add(trImage, &TjxWideRecordRefs::ImageLinks, link, picture->GetParam(u"alt").toString(), *target);
    else if (picture)
        add(trObject, &TjxWideRecordRefs::ObjectLinks, link, {}, *target);
}

void TjxWideFormattedRefs::add(TjxWideTypeRefs type, int TjxWideRecordRefs::*count, const TjxWideTagNode &node,
                               const QString &text, const QString &address)
{
    ++(m_refs.*count);
    // Numbers run from 1 through all kinds together, so the last one equals the sum of the five
    // counts.
    m_refs.Links.push_back({int(m_refs.Links.size()) + 1, type, prepared(text), address, node.GetParam(u"rel").toString()});
}

std::optional<QString> TjxWideFormattedRefs::address(QStringView link) const
{
    // Comes before the test and the resolving, so that both see the decoded address when m_prepare
    // is on.
    const QString given = prepared(link.trimmed().toString());
    if (m_skipMailLinks && given.startsWith(u"mailto:", Qt::CaseInsensitive))
        return {};
    const auto target = platform::resolveUrl(m_base, given);
    return target ? std::optional(platform::canonicalUrl(*target)) : std::nullopt;
}

// With the switch "debug" each call is told in a file.
void TjxWideFormattedRefs::log() const
{
    // Asked once for the whole run of the program.
    static const bool wanted = platform::hasSwitch(QStringLiteral("debug"));
    if (!wanted)
        return;
    const TjxWideRecordRefs &r = m_refs;
    QStringList lines{QDateTime::currentDateTime().toString(Qt::ISODate), m_baseUrl, {}, m_pageText, {}};
    const auto addCount = [&](const char *what, int count) { lines += QLatin1StringView(what) + QString::number(count); };
    addCount("Total number of links   : ", r.TextLinks + r.ImageLinks + r.MapLinks + r.ObjectLinks + r.FrameLinks);
    addCount(" including text links   : ", r.TextLinks);
    addCount(" including image links  : ", r.ImageLinks);
    addCount(" including map links    : ", r.MapLinks);
    addCount(" including object links : ", r.ObjectLinks);
    addCount(" including framed links : ", r.FrameLinks);
    // Indexed by RefType, so the order has to follow the values of TjxWideTypeRefs.
    static const char *const kinds[] = {"Text", "Image", "Map", "Object", "Frame"};
    for (const TjxWideRecordOfRef &link : r.Links)
        lines << QString::number(link.Number) << QLatin1StringView(kinds[link.RefType]) << link.LinkText << link.LinkURL;
    lines << QString() << QString();

    static std::mutex mutex;
    // Keeps the records of several threads apart, and lets only one of them find the file new. If
    // it can't be opened, the record is dropped silently.
    const std::lock_guard lock(mutex);
    const QString folder = platform::programFolder() + QStringLiteral("/Debug");
    QDir().mkpath(folder);
    QFile file(folder + QStringLiteral("/JXDebugLinksU.txt"));
    const bool isNew = !file.exists();
    if (file.open(QIODevice::Append))
        file.write((isNew ? "Log created\r\n" : "") + lines.join(QStringLiteral("\r\n")).toUtf8());
}

} // namespace

LinkContent::LinkContent(const TjxWideTagNode &link)
{
    QString drawn; // an icon's title, or all that a logo says
    // Ends at the next a tag, so a link inside this one keeps its words to itself.
    for (const TjxWideTagNode *node = link.Following(&link); node && !node->Is(u"a"); node = node->Following(&link)) {
        if (node->NodeType == ntPCData && !node->InScript && !node->GetParent()->Is(u"style")) {
            const TjxWideTagNode *next = node->Next(); // React puts a comment between "Teas" and "!"
            // Words in a drawing are gathered apart and used only when the link has no others: an
            // icon titled "Cart" beside the word "Basket" gives "Basket".
            QString &words = node->InDrawing ? drawn : text;
            words += node->Text;
            words += next && next->NodeType == ntComment ? u"" : u" ";
        }
        for (const auto &[name, first] : {std::pair(u"img", &image), {u"object", &object}, {u"applet", &applet}, {u"svg", &drawing}}) {
            if (!*first && node->Is(name))
                *first = node;
        }
    }
    text = OptimizeStr(text);
    if (text.isEmpty())
        text = OptimizeStr(drawn);
}

QString BaseUrl(const TjxWideTagNode &root, const QString &pageUrl)
{
    for (const TjxWideTagNode *base : root.GetTags(u"base")) {
        // The first base with an address decides, even when it can't be resolved; then the page's
        // own address is used.
        if (const QStringView given = base->GetParam(u"href"); !given.isEmpty())
            return platform::resolveUrl(pageUrl, zqUTF::DecodeAmpersand(given.toString())).value_or(pageUrl);
    }
    return pageUrl;
}

PageRefresh ReadRefresh(const QString &content)
{
    // Reads "5; url='/next'" as "5" and "/next". The three ways to write the address share group
    // 2, and the possessive quantifiers keep long runs of spaces or digits from being tried again.
    // Without a number at the start nothing matches and both parts are empty.
    static const QRegularExpression form(R"~(^\s*+([\d.]++)\s*+[;,]?+\s*+(?:url\s*+=\s*+)?+(?|"([^"]*)|'([^']*)|(.*)))~",
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
    const QRegularExpressionMatch match = form.match(content);
    return {match.captured(1), match.captured(2).trimmed()};
}

QByteArray PageOfRefresh(const platform::HttpHead &head)
{
    const QString content = QString::fromUtf8(head.value("Refresh"));
    // Gives the header the form of a meta tag, so it can be parsed like one in a page. Unescaped,
    // a quote in it would end the attribute.
    return content.isEmpty() ? QByteArray() : "<meta http-equiv=refresh content=\"" + content.toHtmlEscaped().toUtf8() + "\">";
}

QStringList ReadRobots(const QString &content)
{
    static const QRegularExpression colon("\\s*:\\s*"), separators("[,;\\s]+");
    // Spaces around colons go first, or the split would part a name from its value: "NoIndex,
    // max-snippet : 20" gives "noindex" and "max-snippet:20".
    return content.toLower().replace(colon, ":").split(separators, Qt::SkipEmptyParts);
}

QStringList ReadRobotsTags(const QStringList &metas, const QString &robot)
{
    QStringList orders;
    for (const QString &meta : metas) {
        // Each entry has the form name=content. Only its name is put in lower case here, so robot
        // has to come in lower case already. Further "=" signs stay in the content.
        if (const QString name = meta.section(u'=', 0, 0).toLower(); name == u"robots" || name == robot)
            orders += ReadRobots(meta.section(u'=', 1));
    }
    return orders;
}

QString RobotsHeader(const platform::HttpHead &head)
{
    QString values;
    for (const QByteArray &line : head.lines) {
        // Each header stays a line of its own, because a robot's name at its start holds for that
        // line alone. Colons after the first are kept.
        if (line.toLower().startsWith("x-robots-tag:"))
            values += QString::fromLatin1(line).section(u':', 1) + u'\n';
    }
    return values;
}

QStringList ReadRobotsHeader(const QString &lines, const QString &robot)
{
    // A line is for all robots, unless it begins with the name of one.
    static const QRegularExpression forRobot(R"(^\s*(?!max-|unavailable_after)([\w-]+)\s*:(.*))");
    QStringList orders;
    for (const QString &line : lines.toLower().split(u'\n', Qt::SkipEmptyParts)) {
        // "examplebot: noindex" counts for examplebot alone, while "max-snippet: 20" is an order
        // in spite of its colon and so is for all. As the lines are in lower case, robot must be
        // too.
        const auto named = forRobot.match(line);
        if (!named.hasMatch() || named.captured(1) == robot)
            orders += ReadRobots(named.hasMatch() ? named.captured(2) : line);
    }
    return orders;
}

bool IsFilledByScript(const TjxWideTagNode &page)
{
    static constexpr QStringView shown[] = {u"a", u"area", u"img", u"input", u"button", u"iframe", u"frame", u"object", u"embed", u"video"};
    // "Welcome", and off to "/en/".
    static const QRegularExpression leadsOn(QStringLiteral(R"(\blocation(\.href)?\s*=[^=]|\blocation\.(replace|assign)\s*\()"));
    constexpr qsizetype longest = 100; // "Loading..."
    bool hasScript = false;
    QString text, scripts;
    for (const TjxWideTagNode *node = page.Following(&page); node; node = node->Following(&page)) {
        hasScript |= node->Is(u"script");
        // Scripts in the page and onload attributes are searched together for a change of
        // location.
        scripts += node->InScript ? node->Text : node->GetParam(u"onload");
        if (node->InScript || node->InNoscript || node->InDrawing)
            continue;
        const bool isHidden = node->Is(u"input") && node->GetParam(u"type").compare(u"hidden", Qt::CaseInsensitive) == 0;
        // One such element is enough to say that the page has content of its own, even if a script
        // would lead on from it.
        if (!isHidden && std::ranges::any_of(shown, [node](QStringView name) { return node->Is(name); }))
            return false;
        if (node->NodeType == ntPCData && !node->GetParent()->Is(u"title") && !node->GetParent()->Is(u"style"))
            text += node->Text;
        // White space is squeezed only once the raw text is too long, so indentation alone doesn't
        // make a page count as filled.
        if (text.size() > longest && (text = text.simplified()).size() > longest)
            return false;
    }
    text = zqUTF::DecodeAmpersand(text).simplified();
    // "Loading..." needs a script tag beside it. A short "Welcome" counts only when a script
    // changes the location, and for that an onload attribute will do; a comparison such as
    // "location == x" doesn't match.
    return (hasScript && (text.isEmpty() || text.endsWith(u"...") || text.endsWith(u'…'))) || scripts.contains(leadsOn);
}

bool IsFilledByScript(const QString &page)
{
    TjxWideHTMLParserForLinks parser;
    parser.Parse(page);
    return IsFilledByScript(parser.Root);
}

} // namespace JXHtmlLib

Ref<JXHtmlLib::IjxWideGetListReferences> GetListReferencesObject()
{
    // Every caller gets an object with a page and result of its own.
    return std::make_shared<JXHtmlLib::TjxWideFormattedRefs>();
}
