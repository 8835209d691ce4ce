/*
 * Fetches monthly searches and visits from the online service into a project's metrics, and passes
 * on commands and page requests. TExtraData works out what a profile wants, AddMetricsWork queues
 * a fetch for each such figure as side work of a scan, and the fetches write to the store
 * themselves. They store as their last step, so an exception on the way leaves the former figures
 * untouched.
 */
#include "Posicore/scan/Online.h"
#include "Posicore/scan/Scan.h"
#include "Posicore/scan/uVisitorAct.h"
#include "Sessionxml/Searches.h"
#include "core/Coreinst.h"
#include "core/Log.h"
#include "jxReportOnline/Keywords.h"
#include "jxReportOnline/Online.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqBase/OnlineService.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDesktopServices>
#include <QUrl>

using namespace jxReportOnline;
using Sessionxml::ESessionError, Sessionxml::TCall;

namespace Posicore {
namespace {

// The codes 1 to 3 are about the account: a user is told what to do, a task's log only what has happened.
QString refusalText(const EXmlReportException &refusal, const QString &siteUrl, bool unattended)
{
    const bool isOfAccount = refusal.Code >= 1 && refusal.Code <= 3;
    // For codes 1 to 3 an unattended run gets an empty text on purpose, which the next step fills
    // with the refusal's general one. The same step helps out when the chosen details are empty.
    QString text = !isOfAccount ? refusal.BriefDetails : unattended ? QString() : refusal.Details;
    if (text.isEmpty())
        text = refusal.text();
    return text.replace("%s", platform::readableUrl(siteUrl));
}

} // namespace

TExtraData::TExtraData(const TSelection &selection)
{
    // All the flags stay false for other reports and without a service, so callers need to test
    // nothing but the flags.
    if (selection.Report != repMySite || !zqBase::HasOnlineService())
        return;
    const TNamedProfile &profile = selection.Profile;
    IsCheckTermhunters = profile.MonthlySearches;
    IsCheckVisit = profile.ShowVisits;
    // A source counts just while visits are shown: StatisticsVisits without ShowVisits asks for
    // nothing.
    IsCheckPomvia = IsCheckVisit && profile.StatisticsVisits;
    IsCheckGoogleAnal = IsCheckVisit && profile.AnalyticsVisits;
}

bool TExtraData::IsCheckVisitBlank() const
{
    return IsCheckVisit && !IsCheckPomvia && !IsCheckGoogleAnal && !VisitorInfoIgnore();
}

void FetchMonthlySearches(const TProjectStore &store, const TSelection &selection, QDate day, const TCall &call)
{
    QStringList phrases;
    for (const TPhrase &keyword : selection.Keywords)
        phrases += keyword.Text;
    Sessionxml::TSearchesAnswer answer;
    try {
        answer = Sessionxml::AskSearches(phrases, call, "rk");
    } catch (const ESessionError &error) {
        // Abort ends the work without a message. An unattended run that wasn't stopped passes the
        // error on instead, as nobody was there to cancel the logon.
        if (call.stop.stop_requested() || (!call.unattended && error.number() == zqVaxoCtrls::ssAborted)) // the user didn't log on
            throw Abort();
        throw;
    }
    // Must come before the store is touched, as a locked answer is a failure and not an empty
    // result.
    if (answer.IsLocked)
        throw Exception(tr("The daily limit of queries to the online service is used up."));
    // Both sides are case-folded, so "Red Shoes" finds the row "red shoes". A row without a number
    // is left out and thus treated like a phrase that the service didn't name.
    QHash<QString, qint64> searches;
    for (const Sessionxml::TSearchedPhrase &row : std::as_const(answer.Phrases)) {
        if (row.Searches)
            searches[row.Phrase.toCaseFolded()] = *row.Searches;
    }
    TProjectStore::TMetrics metrics = store.Metrics(TProjectStore::MonthlySearches);
    // Day holds for the whole set and Days for the exceptions. Before Day moves on, each old
    // number gets its own day noted; those renewed below lose that note. If keywords 1 and 2 date
    // from Monday and just 2 is renewed on Friday, Day becomes Friday and Days keeps Monday for 1.
    for (const int keyword : metrics.Values.keys())
        metrics.Days.insert(keyword, metrics.Days.value(keyword, metrics.Day));
    metrics.Day = day;
    for (const TPhrase &keyword : selection.Keywords) {
        if (const auto found = searches.constFind(keyword.Text.toCaseFolded()); found != searches.cend()) {
            metrics.Values[keyword.Id] = *found;
            metrics.Days.remove(keyword.Id);
        }
    }
    store.StoreMetrics(TProjectStore::MonthlySearches, metrics);
}

void FetchVisits(const TProjectStore &store, TProjectStore::TMetric source, int hostProject, QDate day, const TCall &call)
{
    const bool ofPomvia = source == TProjectStore::StatisticsVisits;
    // Checked before the service is asked, so that a source that isn't set up is told apart from
    // one without data.
    if (ofPomvia ? !Pomvia_Active(hostProject) : !GoogleAnal_Active())
        throw core::ENotConfigured(tr("Visits brought by SEs") + ": " + tr("No data available for this period."));
    const QList<TPhrase> keywords = store.ProfileLoad().Keywords();
    TKeywordList visits;
    // The list names the wanted keywords and starts them at 0, so one without visits isn't missing
    // from it.
    for (const TPhrase &keyword : keywords)
        visits[keyword.Text] = 0;
    // Both functions take the same arguments, so the source decides just which one is called.
    try {
        (ofPomvia ? FillVisits : FillAnalyticsVisits)({.project = hostProject, .raiseExceptions = true, .unattended = call.unattended, .stop = call.stop}, visits);
    } catch (const core::ENoData &) {
        throw core::ENoData(tr("No data to show in the 'Visits brought by SE' column for %1 for the last 30 days.").arg(platform::readableUrl(store.SiteUrl())));
    } catch (const EXmlReportException &refusal) {
        throw Exception(refusalText(refusal, store.SiteUrl(), call.unattended));
    } catch (const ESessionError &) {
        if (!call.unattended) // the message log has it already, but no task's own
            throw Abort();
        throw;
    }
    // Starts from an empty set, unlike the monthly searches: every keyword of the project gets a
    // number here, if need be 0, so there are no older ones to keep.
    TProjectStore::TMetrics metrics{day};
    for (const TPhrase &keyword : keywords)
        metrics.Values[keyword.Id] = GetVisitsByKeyword(visits, keyword.Text).value_or(0);
    store.StoreMetrics(source, metrics);
}

void SetKeysVisits(const TProjectStore &store, const QMap<QString, int> &visits)
{
    // From here on TKeywordList decides which texts are the same keyword, not the map that came
    // in.
    TKeywordList byText;
    for (const auto &[text, number] : visits.asKeyValueRange())
        byText[text] = number;
    TProjectStore::TMetrics metrics{QDate::currentDate()};
    for (const TPhrase &keyword : store.ProfileLoad().Keywords()) {
        if (const auto found = byText.find(keyword.Text); found != byText.end())
            metrics.Values[keyword.Id] = found->second;
    }
    // When no text belongs to the project, the stored visits stay; an empty set would wipe them
    // out.
    if (metrics.Values.isEmpty())
        return;
    // Visits stored for today are merged, and the new number wins for the same keyword. A set of
    // another day is replaced as a whole, since its numbers can't go under today's date.
    if (TProjectStore::TMetrics stored = store.Metrics(TProjectStore::StatisticsVisits); stored.Day == metrics.Day) {
        stored.Values.insert(metrics.Values);
        metrics = stored;
    }
    store.StoreMetrics(TProjectStore::StatisticsVisits, metrics);
}

void AddMetricsWork(TScaner &scan, int hostProject, bool unattended)
{
    const TExtraData wanted(scan.Selection());
    const auto addVisits = [&](TProjectStore::TMetric source) {
        // Store, day and arguments are captured by value, because the work runs apart from this
        // call and must not refer to its locals. The scan's stop token is handed on, so that a
        // fetch can end with it.
        scan.AddSideWork([=, store = scan.Store(), day = scan.Day()](std::stop_token stop) { FetchVisits(store, source, hostProject, day, {stop, unattended}); });
    };
    if (wanted.IsCheckPomvia)
        addVisits(TProjectStore::StatisticsVisits);
    if (wanted.IsCheckGoogleAnal)
        addVisits(TProjectStore::AnalyticsVisits);
    if (wanted.IsCheckTermhunters) {
        scan.AddSideWork([=, store = scan.Store(), selection = scan.Selection(), day = scan.Day()](std::stop_token stop) {
            FetchMonthlySearches(store, selection, day, {stop, unattended});
        });
    }
}

void OfferVisits(const TSelection &selection, int hostProject)
{
    // Asks for IsCheckVisit alone, so the message is also posted when a source of visits has been
    // chosen.
    if (!TExtraData(selection).IsCheckVisit)
        return;
    ZaraziChannelInit();
    core::EventManager()->Channel("ui.notify.forms")->Post({}, 10, QString("zarazi://visit_info?site_id=%1&ext=zarazi").arg(hostProject));
}

std::optional<QString> call_sessionport(const QString &command)
{
    // The command is added as an element of its own and not pasted into the text, so characters
    // special to XML do no harm.
    const auto request = zqxml::TXmlDocument::CreateFromDoc("<data><CRC/></data>");
    request.GetRootNode().AppendElement("command").SetText(command);
    Sessionxml::TXmlBlocks blocks;
    blocks.Add("treData", request);
    try {
        const zqxml::TXmlDocument answer = Sessionxml::Exchange("myProxy", blocks).blocks.Find("myProxy");
        // An empty `result` element still counts as an answer and gives an empty string, which
        // differs from no value.
        if (const auto result = answer.GetRootNode().FirstElement("result"))
            return result.GetContent();
    } catch (const ESessionError &error) {
        // Neither kind of error reaches the caller: it is logged, and the function goes on to
        // return no value.
        Sessionxml::LogSessionError("Main", -1, error);
    } catch (const Exception &error) {
        zqVaxoUtils::MessageToMeX("Main", -1, error.text(), core::LogError | core::GoesWhenClicked);
    }
    return {};
}

void OpenServicePage(const QString &query)
{
    // The query is appended as it stands, so a "&" or "#" inside a value has to come encoded
    // already.
    QDesktopServices::openUrl(QUrl(platform::serverUrl(zqVaxoUtils::GetHost()) + "/cgi-bin/goto.pl?" + query));
}

} // namespace Posicore
