#include "JXSEPars/Rules.h"
#include "JXSEPars/Expression.h"
#include "JXSEPars/PlainText.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/script/Script.h"
#include "zqUTF/EncodingUtils.h"
#include <QRegularExpression>
#include <QStringBuilder>
#include <QUrl>

using namespace std::chrono_literals;
using JXSEJobCmn::TSELocationState, JXSEJobCmn::TSEResult;

namespace JXSEPars {
namespace {

constexpr auto pageLimit = 1s; // for all expressions of a page together

// Puts the values of "{name}" into an address or a header line.
QString filled(const QString &text, const std::function<QString(const QString &name)> &value)
{
    QString result;
    qsizetype end = 0;
    for (qsizetype start = text.indexOf(u'{'); start >= 0; start = text.indexOf(u'{', end)) {
        const qsizetype close = text.indexOf(u'}', start);
        if (close < 0)
            break;
        result += QStringView(text).sliced(end, start - end) % value(text.mid(start + 1, close - start - 1));
        end = close + 1;
    }
    return result % QStringView(text).sliced(end);
}

// Half characters become question marks: expressions can't bear them.
QString whole(const QString &text)
{
    return text.isValidUtf16() ? text : QString::fromUtf8(text.toUtf8());
}

QString encoded(const QString &text)
{
    return QString::fromLatin1(QUrl::toPercentEncoding(text));
}

// A location as Google packs it into its parameter of this name.
QString uule(const QString &location)
{
    const QByteArray name = location.toUtf8().left(127);
    const QByteArray packed = "\x08\x02\x10 \"" + QByteArray(1, char(name.size())) + name;
    return name.isEmpty() ? QString() : u"w+" % QString::fromLatin1(packed.toBase64());
}

qint64 number(QStringView text) // -1: there is none
{
    QString digits;
    for (const QChar c : text) {
        if (c.isDigit())
            digits += QChar(u'0' + c.digitValue());
    }
    if (digits.isEmpty())
        return -1;
    return digits.size() > 18 ? std::numeric_limits<qint64>::max() : digits.toLongLong();
}

QString textOf(const QString &name, const TSEQuestion &question, int size)
{
    if (name == u"phrase")
        return question.phrase;
    if (name == u"host")
        return platform::splitUrl(question.phrase).value_or(platform::UrlParts()).host.toString();
    if (name == u"word")
        return question.word;
    if (name == u"location")
        return question.location;
    if (name == u"uule")
        return uule(question.location);
    if (name == u"page")
        return QString::number(question.page);
    if (name == u"first")
        return QString::number((question.page - 1) * size);
    return question.variable ? question.variable(name) : QString();
}

} // namespace

struct TSERules::Expressions
{
    struct Named
    {
        QString name;
        Expression expression;
    };
    QString url, post, render, located, formula;
    QStringList headers;
    std::vector<Named> results, values; // the name of a result is its kind
    std::optional<Expression> target, total, nothing, next, refused;

    bool hasNatural() const { return std::ranges::count(results, u"n"_qs, &Named::name); }
    void read(const QString &rule, const QString &name, const QString &value);
    TSEResult result(const Match &match, char kind, const QDeadlineTimer &deadline) const;
    void readResults(QStringView html, const QDeadlineTimer &deadline, QList<TSEResult> &results) const;
    std::optional<qint64> calculated(const JXSEJobCmn::TSEDataRecord &data) const;
    void readNext(QStringView html, const QString &address, const QDeadlineTimer &deadline, TSEPage &page) const;
    TSELocationState locationState(QStringView html, const QString &location, const QDeadlineTimer &deadline) const;
};

void TSERules::Expressions::read(const QString &rule, const QString &name, const QString &value)
{
    const std::pair<const char16_t *, QString *> texts[] = {{u"url", &url}, {u"post", &post}, {u"render", &render},
        {u"located", &located}, {u"formula", &formula}};
    const std::pair<const char16_t *, std::optional<Expression> *> expressions[] = {{u"target", &target}, {u"total", &total},
        {u"nothing", &nothing}, {u"next", &next}, {u"refused", &refused}};
    for (const auto &[known, text] : texts) {
        if (rule == known) {
            *text = value;
            return;
        }
    }
    for (const auto &[known, expression] : expressions) {
        if (rule == known) {
            expression->emplace(value);
            return;
        }
    }
    if (rule == u"header")
        headers += value;
    else if (rule == u"value" && !name.isEmpty())
        values.push_back({name, Expression(value)});
    else if (rule == u"result" && name.size() == 1 && JXSEJobCmn::kindNumber(name[0].toLatin1()) >= 0)
        results.push_back({name, Expression(value)});
    else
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
            if (names[0] == u"size")
                size = std::max(1, int(figure(value)));
            else if (names[0] == u"pages")
                pages = int(figure(value));
            else if (names[0] == u"pause") {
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
    d = rules;
}

TSERequest TSERules::request(const TSEQuestion &question) const
{
    const auto plain = [&](const QString &name) { return textOf(name, question, size); };
    const auto escaped = [&](const QString &name) { return encoded(plain(name)); };
    TSERequest request{question.next.isEmpty() ? filled(d->url, escaped) : question.next, {}, {}, d->render};
    if (!d->post.isEmpty())
        request.post = filled(d->post, escaped).toUtf8();
    for (const QString &header : d->headers)
        request.lines += filled(header, plain).simplified().toUtf8(); // no value can begin a line of its own
    return request;
}

TSEResult TSERules::Expressions::result(const Match &match, char kind, const QDeadlineTimer &deadline) const
{
    QString url = whole(zqUTF::DecodeAmpersand(match.group("url").toString()).trimmed());
    if (target) {
        target->each(url, deadline, [&](const Match &found) {
            const QByteArray packed = found.group("base64").toLatin1();
            url = packed.isEmpty() ? QUrl::fromPercentEncoding(found.group(1).toUtf8())
                                   : QString::fromUtf8(QByteArray::fromBase64(packed, QByteArray::Base64UrlEncoding));
            return false;
        });
    }
    return {url, RemoveHtmlFmt(match.group("title").toString(), true), RemoveHtmlFmt(match.group("text").toString(), true), kind};
}

void TSERules::Expressions::readResults(QStringView html, const QDeadlineTimer &deadline, QList<TSEResult> &found) const
{
    std::multimap<qsizetype, TSEResult> places;
    for (const Named &rule : results) {
        rule.expression.each(html, deadline, [&](const Match &match) {
            places.emplace(match.position(), result(match, rule.name[0].toLatin1(), deadline));
            return true;
        });
    }
    for (auto &[place, result] : places)
        found += std::move(result);
}

std::optional<qint64> TSERules::Expressions::calculated(const JXSEJobCmn::TSEDataRecord &data) const
{
    if (formula.isEmpty())
        return {};
    QVariantMap named;
    for (const auto &[name, value] : data.Values.asKeyValueRange())
        named[name] = value;
    thread_local platform::Script script; // starting an engine takes longer than reading the page
    script.timeLimit = pageLimit;
    script.set(u"total"_qs, double(data.Total));
    script.set(u"value"_qs, named);
    const double result = script.evaluate(formula).toDouble();
    if (!(result >= 0 && result < 9e18))
        throw Exception(tr("The total of the result page can't be calculated."));
    return qint64(result);
}

void TSERules::Expressions::readNext(QStringView html, const QString &address, const QDeadlineTimer &deadline, TSEPage &page) const
{
    next->each(html, deadline, [&](const Match &match) {
        page.next = true;
        const QString link = zqUTF::DecodeAmpersand(match.group("url").toString());
        if (!link.isEmpty())
            page.nextUrl = platform::resolveUrl(address, link).value_or(QString());
        return false;
    });
}

TSELocationState TSERules::Expressions::locationState(QStringView html, const QString &location,
                                                       const QDeadlineTimer &deadline) const
{
    if (location.isEmpty())
        return JXSEJobCmn::lsApplied;
    const QString request = url % post % headers.join(u'\n');
    if (!request.contains(u"{location}") && !request.contains(u"{uule}"))
        return JXSEJobCmn::lsNotOffered;
    const auto escaped = [&](const QString &name) {
        return name == u"location" ? QRegularExpression::escape(location) : QString(u'{' % name % u'}');
    };
    return located.isEmpty() || Expression(filled(located, escaped)).matches(html, deadline) ? JXSEJobCmn::lsApplied
                                                                                            : JXSEJobCmn::lsNotAccepted;
}

TSEPage TSERules::parse(const QString &given, const TSEQuestion &question, const QString &address) const
{
    const QString html = whole(given);
    const QDeadlineTimer deadline(pageLimit);
    TSEPage page;
    JXSEJobCmn::TSEDataRecord &data = page.data;
    data.Page = question.page;
    d->readResults(html, deadline, data.Results);
    if (data.Results.isEmpty() && d->refused && d->refused->matches(html, deadline)) {
        page.refused = true;
        return page;
    }
    for (const Expressions::Named &value : d->values) {
        if (const auto found = value.expression.firstGroup(html, deadline))
            data.Values[value.name] = RemoveHtmlFmt(*found, true);
    }
    const qint64 total = d->total ? number(d->total->firstGroup(html, deadline).value_or(QString())) : -1;
    data.LocationState = d->locationState(html, question.location, deadline);
    if (d->nothing && d->nothing->matches(html, deadline)) {
        // Results that some engines show then answer another question.
        data.Results.removeIf([](const TSEResult &result) { return result.Kind == 'n'; });
        return page;
    }
    const auto natural = std::ranges::count(data.Results, 'n', &TSEResult::Kind);
    // A total or advertisements alone: the results are there, but written in a new way. "Not found" would be a lie.
    const bool resultsMissed = d->hasNatural() && !natural && question.page == 1 && total != 0;
    if (resultsMissed || (data.Results.isEmpty() && data.Values.isEmpty() && total < 0))
        throw Exception(tr("The search engine's page wasn't understood. Its layout may have changed."));
    if (d->next)
        d->readNext(html, address, deadline, page);
    else
        page.next = natural >= size;
    data.Total = total >= 0 ? total : question.page == 1 && !page.next ? natural : 0;
    data.Total = d->calculated(data).value_or(data.Total);
    page.next = page.next && (pages <= 0 || question.page < pages);
    return page;
}

} // namespace JXSEPars
