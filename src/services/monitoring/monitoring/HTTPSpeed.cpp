#include "monitoring/HTTPSpeed.h"
#include "platform/network/Http.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/PageFetcher.h"
#include "zqScanUtils/UrlParse.h"
#include <QDateTime>
#include <QElapsedTimer>

namespace monitoring {

using platform::HttpOutcome;

// The address, changed so that no cache on the way knows it.
static QString madeUnique(const QString &address)
{
    const QString page = address.section(u'#', 0, 0);
    return page + (page.contains(u'?') ? "&ts=" : "?ts=") + QString::number(QDateTime::currentMSecsSinceEpoch());
}

TAnswerRec THTTPSpeed::Run(std::stop_token stop) const
{
    qint64 received = 0;
    QElapsedTimer clock;
    bool isLedOn = false;
    platform::HttpRequest request{
        .url = madeUnique(Address),
        .lines = {"Range: bytes=0-" + QByteArray::number(SizeLimit - 1), "Accept-Encoding: identity"},
        .connection = Connection,
        .total = Timeout,
        .decode = false,
        .askLogin = false, // the time of typing would count
        .sentBy = Address, // a competitor's may lead to the user's own site, with his log-in
        .stopped = [&] { return stop.stop_requested(); },
        .onSend = [&](platform::HttpHead &) { std::exchange(isLedOn, false) ? void() : clock.start(); }, // proxy and log-in take none of the site's time
        .onData = [&](QByteArrayView data) { return (received += data.size()) <= SizeLimit; }, // some servers send all
        .onRedirect = [&](QString &) { return isLedOn = true; },
    };
    platform::HttpAnswer answer;
    try {
        answer = platform::fetch(request);
        if (answer.status / 100 == 4) { // some sites have no page for parameters that aren't their own
            request.url = Address;
            received = 0;
            answer = platform::fetch(request);
        }
    } catch (const Exception &error) {
        return {.Error = error.text()};
    }
    const double seconds = double(std::max<qint64>(clock.nsecsElapsed(), 1)) / 1e9;

    const QString shown = platform::readableUrl(Address);
    if (stop.stop_requested())
        return {.Error = tr("Session Aborted")};
    if (answer.status >= 400)
        return {.Error = tr("Error %1. %2 URL: %3").arg(QString::number(answer.status), answer.text, shown)};
    if (answer.outcome == HttpOutcome::TimedOut)
        return {.Error = tr("No complete answer came from %1 (Timeout)").arg(shown)};
    if (answer.outcome != HttpOutcome::Answered && received <= SizeLimit)
        return {.Error = tr("Can't connect to %1 (%2)").arg(shown, answer.text)};
    if (answer.status / 100 == 3) // what it sent along is no page
        return {.Error = tr("The address only leads from one redirect to the next, so there is no page to measure. URL: %1").arg(shown)};
    if (const QString gate = zqScanUtils::WhyElsewhere({.Url = request.url, .FinalUrl = answer.url}); !gate.isEmpty()) // a hotel's network is slow
        return {.Error = gate};
    if (!received)
        return {.Error = tr("The page is empty, so there is nothing to measure. URL: %1").arg(shown)};
    const QString measured = zqScanUtils::GetSiteDomain(answer.url); // other hotels' log-in pages don't tell who was asked for
    return {received, double(received) / seconds,
            measured == zqScanUtils::GetSiteDomain(Address) ? QString() : tr("The address leads to %1, whose speed this is.").arg(measured)};
}

} // namespace monitoring
