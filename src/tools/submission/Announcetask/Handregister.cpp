/*
 * Submits one page to one engine by filling its templates and judging its answer. Start may visit
 * the home page, then, if the engine has a script, loads the form page and adds what the script's
 * patterns capture there to its own copy of the values as "#1", "#2" and so on; only then can the
 * submission's address and request be filled. Requests go through load, which reuses one m_request
 * with its cookies and turns a stop into an Abort. Failures thrown as an Exception end up in the
 * outcome as text.
 */
#include "Announcetask/Handregister.h"
#include "platform/objects/Patterns.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/PageFetcher.h"
#include <QRegularExpression>
#include <QUrl>

using platform::HttpAnswer, platform::HttpOutcome;

namespace Announcetask {
namespace {

QRegularExpression patternOf(const QString &text)
{
    const QRegularExpression pattern(platform::LongMatches + text, QRegularExpression::DotMatchesEverythingOption);
    if (!pattern.isValid())
        throw Exception(tr("The engine's pattern \"%1\" is damaged: %2").arg(text, pattern.errorString()));
    return pattern;
}

// Modifiers work in a fixed order, the length before the item: "KeyWords"[6]{2} on "red,green"
// cuts to "red,gr" and gives "gr".
QString modified(QString value, const QRegularExpressionMatch &modifiers)
{
    if (modifiers.hasCaptured(u"length"))
        value.truncate(modifiers.captured(u"length").toInt());
    if (modifiers.hasCaptured(u"item")) {
        const int item = modifiers.captured(u"item").toInt();
        // Items count from 1; zero or less keeps the whole value, and one past the end gives an
        // empty text.
        value = (item > 0 ? value.split(u',').value(item - 1) : value).trimmed();
    }
    if (const qsizetype scheme = value.indexOf(u"://"); modifiers.hasCaptured(u"bare") && scheme >= 0)
        value.remove(0, scheme + 3);
    if (modifiers.hasCaptured(u"cut") && value.endsWith(u'/'))
        value.chop(1);
    return value;
}

bool isConfirmed(const TSubData &engine, const QString &answer)
{
    return engine.DescrRegExp.isEmpty() ? answer.contains(engine.RegConfirmStr) : answer.contains(patternOf(engine.DescrRegExp));
}

} // namespace

std::optional<QString> TValues::Find(const QString &name) const
{
    const auto found = m_values.find(name.toLower());
    return found == m_values.end() ? std::nullopt : std::optional(*found);
}

// Only the template is scanned, so quotes inside an inserted value are never taken for a
// placeholder.
QString InsertKeyWords(const QString &text, const TValues &values)
{
    static const QRegularExpression placeholder(R"re("(?<name>#?\w+)"(\[(?<length>\d+)\])?(\{(?<item>-?\d+)\})?(?<bare>\$)?(?<cut>\\)?)re");
    QString filled;
    qsizetype done = 0;
    for (auto found = placeholder.match(text); found.hasMatch();) {
        const QString name = found.captured(u"name");
        const std::optional<QString> value = values.Find(name);
        if (!value && name.startsWith(u'#'))
            throw Exception(tr("The value %1 was not found").arg(name));
        if (value) {
            // Only a leading "Root" goes in unencoded, since its colon and slashes have to stay
            // part of an address; elsewhere they would become %3A and %2F.
            const bool beginsAddress = found.capturedStart() == 0 && !name.compare(u"Root", Qt::CaseInsensitive);
            const QString inserted = modified(*value, found);
            filled += text.mid(done, found.capturedStart() - done) + (beginsAddress ? inserted : QUrl::toPercentEncoding(inserted, "*", "_~"));
            done = found.capturedEnd();
        }
        // After an unknown name the search goes on one character later, since its closing quote
        // may open the next placeholder; the text itself stays as written.
        found = placeholder.match(text, value ? done : found.capturedStart() + 1);
    }
    return filled + text.mid(done);
}

QString FailureOf(const HttpAnswer &answer)
{
    if (answer.outcome == HttpOutcome::LimitReached)
        return tr("The page is too long, or redirects without end.");
    if (answer.outcome != HttpOutcome::Answered)
        return tr("Network error") + ": " + (answer.text.isEmpty() ? tr("No answer has come.") : answer.text);
    return answer.status / 100 == 2 ? QString() : tr("The server answered: %1 %2").arg(answer.status).arg(answer.text).trimmed();
}

THandRegister::THandRegister(const platform::Connection &connection, bool allowAuthenticationUI, std::stop_token stop)
    : m_request{.url = {}, .connection = connection, .cookies = std::make_shared<platform::CookieJar>(), .total = 2 * connection.timeout,
                .maxBody = 4 << 20, .askLogin = allowAuthenticationUI, .stopped = [stop] { return stop.stop_requested(); }}
{
}

HttpAnswer THandRegister::load(const QString &url, const QString &referrer, std::optional<QByteArray> body)
{
    if (m_request.stopped())
        throw Abort();
    m_request.url = m_request.sentBy = url; // its server may lead on to the user's own site
    // Set on each call, even to nothing, as m_request is reused: a GET would otherwise carry the
    // body of the POST before it.
    m_request.body = std::move(body);
    m_request.lines = {"Accept-Language: en-us"};
    if (!referrer.isEmpty())
        m_request.lines += "Referer: " + QUrl(referrer).toEncoded(QUrl::RemoveUserInfo);
    HttpAnswer answer = platform::fetch(m_request);
    if (answer.outcome == HttpOutcome::Stopped)
        throw Abort();
    return answer;
}

void THandRegister::readFormPage(const TSubData &engine, const QString &address, TValues &values)
{
    // What follows "?@" is posted to the address before it: "/form?@a=1" sends "a=1" to "/form".
    // Without it body is -1, and left(-1) below gives the whole address.
    const qsizetype body = address.indexOf(u"?@");
    const HttpAnswer answer = body < 0 ? load(address, engine.MainURL) : load(address.first(body), engine.MainURL, address.mid(body + 2).toUtf8());
    if (const QString failure = FailureOf(answer); !failure.isEmpty())
        throw Exception(tr("Nothing was sent, since %1 could not be read. %2").arg(address.left(body), failure));
    const QString page = zqScanUtils::TextOfPage(answer);
    // Counts on through the lines: two groups in the first are #1 and #2, and the next line begins
    // with #3. A line that does not match uses up no number.
    int count = 0;
    for (const QString &line : engine.RegSkript.split(QRegularExpression("[\r\n]+"), Qt::SkipEmptyParts)) {
        const QRegularExpressionMatch found = patternOf(line).match(page);
        for (int group = 1; found.hasMatch() && group <= found.regularExpression().captureCount(); ++group)
            values.Set(u'#' + QString::number(++count), found.captured(group));
    }
}

TOutcome THandRegister::Start(const TSubData &engine, TValues values)
{
    try {
        // The answer is not looked at: a visit that fails does not end the submission, and one
        // that succeeds leaves its cookies for the next requests.
        if (VisitHomePage && !engine.MainURL.isEmpty())
            load(engine.MainURL, {});
        QString formPage, address, request;
        if (!engine.RegSkript.isEmpty())
            readFormPage(engine, formPage = InsertKeyWords(engine.SubmDescrScr.isEmpty() ? engine.RegURL : engine.SubmDescrScr, values), values);
        try {
            address = InsertKeyWords(engine.RegURL, values);
            request = InsertKeyWords(engine.RegMask, values);
        } catch (const Exception &) {
            throw Exception(tr("Nothing was sent, since %1 lacks what %2 looks for there.").arg(formPage, engine.SENAME));
        }
        if (formPage.isEmpty())
            formPage = engine.SubmDescrScr.isEmpty() ? address : InsertKeyWords(engine.SubmDescrScr, values);
        const QString referrer = formPage.section("?@", 0, 0);
        // TMPOST sends the rest as a body, TMGET appends it to the address, and a request with
        // neither word is appended whole.
        const HttpAnswer answer = request.startsWith(u"TMPOST", Qt::CaseInsensitive)
            ? load(address, referrer, request.mid(6).toUtf8())
            : load(address + request.mid(request.startsWith(u"TMGET", Qt::CaseInsensitive) ? 5 : 0), referrer);

        const QString html = zqScanUtils::TextOfPage(answer);
        QString failure = FailureOf(answer);
        // A failed transfer or status keeps its own reason; the confirmation is looked for only in
        // a successful answer.
        if (failure.isEmpty() && !isConfirmed(engine, html))
            failure = tr("The answer lacks the engine's confirmation.");
        return {failure.isEmpty(), answer.status, {failure.isEmpty() ? QString::fromLatin1(answer.head.lines.value(0)) : failure, answer.url, html}};
    } catch (const Abort &) {
        // Caught ahead of Exception, so that a stop reaches the caller instead of being reported
        // as a failed submission.
        throw;
    } catch (const Exception &error) {
        return {.Answer = {error.text()}};
    }
}

} // namespace Announcetask
