/*
 * Reads an engine's rules from text, builds the request for a result page from them and turns the
 * answer into results, a total and the way to the next page. The constructor fills one Expressions
 * object line by line and keeps it in d, which request and parse only read. request puts the
 * question's values into the names in braces; parse lets the finders look at one Page, whose time
 * they share. Both lean on the page before: question.next says where to ask, and question.before
 * holds the results that mustn't come again.
 */
#include "JXSEPars/Rules.h"
#include "JXSEPars/Results.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/script/Script.h"
#include "zqUTF/EncodingUtils.h"
#include <QRegularExpression>
#include <QStringBuilder>
#include <QUrl>

using namespace std::chrono_literals;
using JXSEJobCmn::TSELocationState, JXSEJobCmn::TSEResult;
using zqxml::TXmlNode;

namespace JXSEPars {
namespace {

constexpr auto pageLimit = 1s; // for all rules of a page together

// Puts the values of "{name}" into an address or a header line.
QString filled(const QString &text, const std::function<QString(const QString &name)> &value)
{
    QString result;
    qsizetype end = 0;
    // Values go straight into the result and aren't searched for braces again, so a phrase with
    // "{page}" in it stays as it is. A brace that isn't closed ends the loop, and the rest is
    // copied unchanged.
    for (qsizetype start = text.indexOf(u'{'); start >= 0; start = text.indexOf(u'{', end)) {
        const qsizetype close = text.indexOf(u'}', start);
        if (close < 0)
            break;
        result += QStringView(text).sliced(end, start - end) % value(text.mid(start + 1, close - start - 1));
        end = close + 1;
    }
    return result % QStringView(text).sliced(end);
}

QString encoded(const QString &text)
{
    return QString::fromLatin1(QUrl::toPercentEncoding(text));
}

// A location as Google packs it into its parameter of this name.
QString uule(const QString &location)
{
    // The length stands in one byte before the name, 5 for "Paris", hence the cut to 127 bytes,
    // which a signed char can hold too.
    const QByteArray name = location.toUtf8().left(127);
    const QByteArray packed = "\x08\x02\x10 \"" + QByteArray(1, char(name.size())) + name;
    return name.isEmpty() ? QString() : u"w+" % QString::fromLatin1(packed.toBase64());
}

qint64 number(QStringView text) // -1: there is none
{
    QString digits;
    for (const QChar c : text) {
        // Separators drop out and digits of other scripts become ASCII ones: "1.230" and "1,230"
        // both give 1230.
        if (c.isDigit())
            digits += QChar(u'0' + c.digitValue());
    }
    if (digits.isEmpty())
        return -1;
    // 18 digits fit into a qint64 whatever they are. A longer run becomes the largest value, as
    // toLongLong would return 0 on overflow.
    return digits.size() > 18 ? std::numeric_limits<qint64>::max() : digits.toLongLong();
}

// 1230 in "Page 2 of about 1,230 results", in whatever order a language says so.
qint64 largestNumber(const QString &text)
{
    // A group is three digits after a separator, or two digits between commas as in India:
    // "12,34,567" is one number, 1234567, not three.
    static const QRegularExpression grouped(uR"~(\d+(?:[.,'’ ]\d{3}|,\d\d(?=,))*)~"_qs);
    qint64 largest = -1;
    for (const QRegularExpressionMatch &match : grouped.globalMatch(text))
        largest = std::max(largest, number(match.capturedView()));
    return largest;
}

bool anyFinds(const std::vector<Finder> &finders, Page &page)
{
    return std::ranges::any_of(finders, [&](const Finder &finder) { return finder.text(page).has_value(); });
}

// Those that any engine may put in front of its pages.
bool isCommonRobotCheck(Page &page)
{
    static const Path check(uR"~(//*[class("g-recaptcha") or class("h-captcha") or class("cf-turnstile") or @id="challenge-form"
        or @id="challenge-error-text" or @id="anubis_challenge" or self::altcha-widget])~"_qs);
    return !page.find(check).isEmpty();
}

// Where a link leads, or what a browser would send for a form or for a button in one.
TSENextPage nextPage(Page &page, TXmlNode element, const QString &address)
{
    static const Path around(u"ancestor-or-self::form[1]"_qs);
    static const Path sent(uR"~(.//input[@name][not(@disabled)]
        [not(@type) or @type="hidden" or @type="text" or @type="search" or @checked])~"_qs);
    // An empty address still counts as a way on for lead and parse; request then fills the url
    // rule for that page instead.
    if (element.GetElementType() != TXmlNode::Element)
        return {};
    if (element.AttributeExists("href"))
        return {platform::resolveUrl(address, element.GetAttrValue("href")).value_or(QString())};
    const TXmlNode form = page.find(around, element).value(0, TXmlNode());
    if (!form)
        return {};
    zqxml::TXmlNodeSet fields = page.find(sent, form);
    // A browser sends the button that was pressed but no others, so the path above leaves buttons
    // out and this one is added by hand. Without a name it sends nothing, and a field that the
    // path has found already mustn't be sent twice.
    if (element != form && element.AttributeExists("name") && !fields.contains(element))
        fields += element;
    QStringList pairs;
    for (const TXmlNode &field : std::as_const(fields))
        pairs += encoded(field.GetAttrValue("name")) % u'=' % encoded(field.GetAttrValue("value"));
    // An action that can't be resolved leaves the page's own address. The fragment goes, as it
    // would otherwise end up in front of the fields.
    const QString action = platform::resolveUrl(address, form.GetAttrValue("action")).value_or(address).section(u'#', 0, 0);
    if (form.GetAttrValue("method").compare(u"post", Qt::CaseInsensitive) == 0)
        return {action, pairs.join(u'&').toUtf8()};
    // The fields of a GET form replace the query of its action: "/search?a=1" with the field q=tea
    // becomes "/search?q=tea".
    return {action.section(u'?', 0, 0) % u'?' % pairs.join(u'&')};
}

// The link or button "2" of the first page, and so on: it leads on in any language, whatever its neighbour "Next" is called now.
std::optional<TSENextPage> numberedPage(Page &page, int number, const QString &address)
{
    static const QRegularExpression parameters(u"[?;#].*"_qs);
    const Path numbered(uR"~(//a[@href][normalize-space() = "%1"] | //form//button[normalize-space() = "%1"])~"_qs.arg(number));
    for (const TXmlNode &element : page.find(numbered)) {
        // Compared without query and fragment: on a page at "/search?q=tea" the link to
        // "/search?start=10" is taken, one to "/notes" is passed over and the next "2" is tried.
        const TSENextPage found = nextPage(page, element, address);
        if (QString(found.url).remove(parameters) == QString(address).remove(parameters)) // else it's a footnote
            return found;
    }
    return {};
}

QString textOf(const QString &name, const TSEQuestion &question, int size)
{
    if (name == u"phrase")
        return question.phrase;
    if (name == u"intitle") { // the operator holds for one word, or for one phrase in quotes
        const bool isQuoted = question.phrase.startsWith(u'"') && question.phrase.endsWith(u'"');
        // Without quotes each word gets its own operator: "green tea" becomes "intitle:green
        // intitle:tea".
        return u"intitle:"_qs + (isQuoted ? question.phrase : question.phrase.simplified().replace(u' ', u" intitle:"_qs));
    }
    if (name == u"host")
        return platform::splitUrl(question.phrase).value_or(platform::UrlParts()).host.toString();
    if (name == u"address" || name == u"domain")
        return platform::withoutWww(name == u"domain" ? textOf(u"host"_qs, question, size) : platform::readableUrl(question.phrase)).toString();
    if (name == u"word")
        return question.word;
    if (name == u"location")
        return question.location;
    if (name == u"uule")
        return uule(question.location);
    if (name == u"page")
        return QString::number(question.page);
    // The comparison adds 1 for "from": with 10 results a page, page 3 has first = 20, counted
    // from zero, and from = 21, counted from one.
    if (name == u"first" || name == u"from")
        return QString::number((question.page - 1) * size + (name == u"from"));
    return question.variable ? question.variable(name) : QString();
}

} // namespace

// What the rules say, sorted by use. A repeated text rule such as url overwrites the earlier one,
// while headers, values and finders add up in the order of the lines. An empty member means that
// the engine has no such rule, and the methods below test for that.
struct TSERules::Expressions
{
    QString url, post, render, located, formula;
    QStringList headers, attributes;
    ResultRules results;
    std::vector<std::pair<QString, Finder>> values;
    std::vector<Finder> total, nothing, next, decline, refused; // the first that finds something counts
    int offTopic = 0;

    void read(const QString &rule, const QString &name, const QString &value);
    qint64 readTotal(Page &page) const; // -1: there is none
    std::optional<qint64> calculated(const JXSEJobCmn::TSEDataRecord &data) const;
    static std::optional<TSENextPage> lead(const std::vector<Finder> &finders, Page &page, const QString &address);
    TSELocationState locationState(const Page &page, const QString &location) const;
};

void TSERules::Expressions::read(const QString &rule, const QString &name, const QString &value)
{
    const std::pair<const char16_t *, QString *> texts[] = {{u"url", &url}, {u"post", &post}, {u"render", &render},
        {u"located", &located}, {u"formula", &formula}};
    const std::pair<const char16_t *, std::vector<Finder> *> finders[] = {{u"total", &total}, {u"nothing", &nothing},
        {u"next", &next}, {u"decline", &decline}, {u"refused", &refused}};
    for (const auto &[known, text] : texts) {
        if (rule == known) {
            *text = value;
            return;
        }
    }
    // A name found in neither table may still be a header, a value or a rule of ResultRules. What
    // that refuses too throws, as does a value that Finder can't read, and the constructor adds
    // the number of the line.
    for (const auto &[known, list] : finders) {
        if (rule == known) {
            list->emplace_back(value);
            return;
        }
    }
    if (rule == u"header")
        headers += value;
    else if (rule == u"value" && !name.isEmpty())
        values.emplace_back(name, Finder(value));
    else if (!results.add(rule, name, value))
        throw Exception(tr("there is no such rule"));
}

TSERules::TSERules(const QString &text)
{
    const auto rules = std::make_shared<Expressions>();
    int line = 0;
    for (const QString &written : text.split(u'\n')) {
        ++line;
        const QString rule = written.trimmed();
        if (rule.isEmpty() || rule.startsWith(u'#'))
            continue;
        // Only the first "=" divides, since paths and addresses hold more of them: in "value rank
        // = //a[@id='x']" the names are "value" and "rank", and all the rest is the value.
        const QStringList names = rule.section(u'=', 0, 0).simplified().split(u' ');
        const QString value = rule.section(u'=', 1).trimmed();
        try {
            const auto figure = [](const QString &text) {
                bool isNumber = false;
                const double read = text.toDouble(&isNumber);
                if (!isNumber)
                    throw Exception(tr("a number is missing"));
                return read;
            };
            // At least 1, because parse takes a page with this many natural results for a full
            // one; with 0 even an empty page would be full.
            if (names[0] == u"size")
                size = std::max(1, int(figure(value)));
            else if (names[0] == u"pages")
                pages = int(figure(value));
            else if (names[0] == u"offtopic")
                rules->offTopic = int(figure(value));
            else if (names[0] == u"pause") {
                // "2-5" gives 2 and 5. In "3" the first and the last section are the same, so both
                // ends are 3, and "5-2" becomes 5 for both.
                pauseFrom = figure(value.section(u'-', 0, 0));
                pauseTo = std::max(pauseFrom, figure(value.section(u'-', -1)));
            } else
                rules->read(names[0], names.value(1), value);
        } catch (const Exception &error) {
            throw Exception(tr("Line %1 of the engine's rules: %2").arg(line).arg(error.text()));
        }
    }
    if (rules->url.isEmpty())
        throw Exception(tr("The engine's rules name no address."));
    tellsTotal = !rules->total.empty() || !rules->formula.isEmpty();
    rules->attributes = attributesAskedFor(text);
    d = rules;
}

TSERequest TSERules::request(const TSEQuestion &question) const
{
    const auto plain = [&](const QString &name) { return textOf(name, question, size); };
    const auto escaped = [&](const QString &name) { return encoded(plain(name)); };
    const TSENextPage &next = question.next;
    static const QRegularExpression further(uR"~(\[([^]]*)\])~"_qs);
    // What stands in square brackets is for pages after the first: "?q={phrase}[&start={first}]"
    // loses that part on page 1 and just the brackets later. It has to happen before filling, or
    // brackets in a value would be taken for these.
    const QString url = QString(d->url).replace(further, question.page > 1 ? u"\\1"_qs : QString());
    TSERequest request{next.url.isEmpty() ? filled(url, escaped) : next.url, {}, {}, d->render};
    // A body that came with the way on holds the fields of the engine's own form and goes before
    // the post rule.
    if (!next.post.isEmpty())
        request.post = next.post;
    else if (!d->post.isEmpty())
        request.post = filled(d->post, escaped).toUtf8();
    for (const QString &header : d->headers)
        request.lines += filled(header, plain).simplified().toUtf8(); // no value can begin a line of its own
    return request;
}

qint64 TSERules::Expressions::readTotal(Page &page) const
{
    for (const Finder &finder : total) {
        const QString text = finder.text(page).value_or(QString());
        // An expression has picked the number out, so all its digits belong together. A path gives
        // a whole sentence: joining the digits of "Page 2 of 1,230" would make 21230, so the
        // largest number counts. Without a number the next finder gets its turn.
        if (const qint64 found = finder.expression ? number(text) : largestNumber(text); found >= 0)
            return found;
    }
    return -1;
}

std::optional<qint64> TSERules::Expressions::calculated(const JXSEJobCmn::TSEDataRecord &data) const
{
    if (formula.isEmpty())
        return {};
    QVariantMap named;
    for (const auto &[name, value] : data.Values.asKeyValueRange())
        named[name] = value;
    thread_local platform::Script script; // starting an engine takes longer than reading the page
    // The engine outlives the call, so the limit and both variables are set anew each time, or the
    // formula would see those of another page.
    script.timeLimit = pageLimit;
    script.set(u"total"_qs, double(data.Total));
    script.set(u"value"_qs, named);
    const double result = script.evaluate(formula).toDouble();
    // Written as a negation so that NaN, for which both comparisons are false, throws as well. The
    // bound lies below the largest qint64, about 9.22e18, so the conversion can't overflow.
    if (!(result >= 0 && result < 9e18))
        throw Exception(tr("The total of the result page can't be calculated."));
    return qint64(result);
}

// Where the first of them that finds something leads.
std::optional<TSENextPage> TSERules::Expressions::lead(const std::vector<Finder> &finders, Page &page, const QString &address)
{
    std::optional<TSENextPage> found;
    for (auto finder = finders.begin(); finder != finders.end() && !found; ++finder) {
        // Without a path the rule searches the source, and its first match decides. A link that is
        // missing or can't be resolved gives an empty address but ends the search all the same:
        // the rule has found that there is a further page.
        if (!finder->path) {
            finder->expression->each(page.html, page.deadline, [&](const Match &match) {
                const QString link = zqUTF::DecodeAmpersand(match.group("url").toString());
                found = TSENextPage{link.isEmpty() ? QString() : platform::resolveUrl(address, link).value_or(QString())};
                return false;
            });
        } else if (const TXmlNode element = finder->node(page)) {
            found = nextPage(page, element, address);
        }
    }
    return found;
}

TSELocationState TSERules::Expressions::locationState(const Page &page, const QString &location) const
{
    if (location.isEmpty())
        return JXSEJobCmn::lsApplied;
    const QString request = url % post % headers.join(u'\n');
    if (!request.contains(u"{location}") && !request.contains(u"{uule}"))
        return JXSEJobCmn::lsNotOffered;
    // The located rule is an expression itself. The location is escaped, so that the dot and
    // parentheses of "St. Louis (MO)" stand for themselves, and other names get their braces back,
    // since "\d{2}" is a quantifier and not a name.
    const auto escaped = [&](const QString &name) {
        return name == u"location" ? QRegularExpression::escape(location) : QString(u'{' % name % u'}');
    };
    const bool isApplied = located.isEmpty() || Expression(filled(located, escaped)).matches(page.html, page.deadline);
    return isApplied ? JXSEJobCmn::lsApplied : JXSEJobCmn::lsNotAccepted;
}

TSEPage TSERules::parse(const QString &html, const TSEQuestion &question, const QString &address) const
{
    Page page(wellFormed(html), d->attributes, pageLimit);
    TSEPage refusal{.data = {.Page = question.page}, .refused = true};
    TSEPage read{.data = {.Page = question.page, .Results = d->results.read(page)}};
    JXSEJobCmn::TSEDataRecord &data = read.data;
    // Looked at only without results, so a consent box or notice above real results doesn't turn
    // the page into a refusal.
    if (data.Results.isEmpty()) {
        refusal.declining = d->lead(d->decline, page, address).value_or(TSENextPage());
        if (!refusal.declining.url.isEmpty() || anyFinds(d->refused, page))
            return refusal;
    }
    for (const auto &[name, finder] : d->values) {
        if (const auto found = finder.text(page))
            data.Values[name] = *found;
    }
    const qint64 total = d->readTotal(page);
    data.LocationState = d->locationState(page, question.location);
    if (anyFinds(d->nothing, page)) {
        // Results that some engines show then answer another question.
        data.Results.removeIf([](const TSEResult &result) { return result.Kind == 'n'; });
        return read;
    }
    const auto natural = std::ranges::count(data.Results, 'n', &TSEResult::Kind);
    std::optional<TSENextPage> next = d->lead(d->next, page, address);
    // The number is a second try for engines whose next rule found nothing. Without such a rule a
    // full page alone tells that there is more, see read.next below.
    if (!next && !d->next.empty())
        next = numberedPage(page, question.page + 1, address);
    // Without a total, and with an address that can name later pages, asking for one more page can
    // show whether there is one.
    const bool mayAskOn = total < 0 && d->url.contains(u'[');
    // A total, advertisements or a further page alone: the results are there, but written in a new way. "Not found" would be a lie.
    const bool resultsMissed = d->results.hasNatural() && !natural && (question.page == 1 ? total != 0 : next && data.Results.isEmpty());
    // On page 1 natural results may be missing only when the total is 0; on later pages a way on
    // beside an empty page gives the change away. The second half also covers rules without
    // natural results: no result, no value and no total were read.
    if (resultsMissed || (data.Results.isEmpty() && data.Values.isEmpty() && total < 0)) {
        if (isCommonRobotCheck(page))
            return refusal;
        throw Exception(tr("The search engine's page wasn't understood. Its layout may have changed, or this network shows a page of its own instead."));
    }
    // With offtopic = 5 the check needs 5 natural results; 0 turns it off.
    if (d->offTopic > 0 && natural >= d->offTopic && !mayAnswer(data.Results, question.phrase)) {
        refusal.offTopic = true;
        return refusal;
    }
    // Of 10 results on both pages, 8 have to be the same. With an empty question.before this is
    // false, so a first page passes. After a guess the repetition means that the end was reached,
    // and the page is returned empty; otherwise it is an error.
    if (repeats(data.Results, question.before)) {
        if (mayAskOn && question.next.isGuess) { // there was none
            data.Results.clear();
            return read;
        }
        throw Exception(tr("The search engine sent the results of page %1 again instead of page %2.")
                            .arg(question.page - 1).arg(question.page));
    }
    read.next = d->next.empty() ? natural >= size : next.has_value();
    read.nextPage = next.value_or(TSENextPage());
    // Behind a full page there may be more, though no rule has found the way there.
    const bool holdsAll = question.page == 1 && !read.next && natural < size;
    // 7 results on a first page of 10, with no way on, are a total of 7; 0 stands for unknown. The
    // formula comes afterwards because it reads this value, and the guess below needs its outcome.
    data.Total = total >= 0 ? total : holdsAll ? natural : 0;
    data.Total = d->calculated(data).value_or(data.Total);
    // Thousands of results don't end with a full first page: the way on is written anew, and so it is on the pages behind it. What lies
    // there mustn't read as "not found".
    read.nextPage.isGuess = !read.next && natural >= size && (question.page == 1 ? data.Total > 1000 || mayAskOn : question.next.isGuess);
    // A full first page without a way on but with a total of 5000 is such a guess, and full pages
    // after it pass the guess along. The limit comes last to hold for guesses too: with pages = 3,
    // page 3 ends the scan, and 0 sets no limit.
    read.next |= read.nextPage.isGuess;
    read.next = read.next && (pages <= 0 || question.page < pages);
    return read;
}

} // namespace JXSEPars
