/*
 * Connects ranking reports with the online service, in two directions. Numbers of monthly searches
 * are fetched as side work of a scan and stored with the project's metrics. A finished report is
 * filled and handed to the publishing interface, if the report object offers one.
 */
#include "Posicore/Online.h"
#include "JXSECmn/Tools.h"
#include "Posicore/RankReports.h"
#include "Posicore/Scan.h"
#include "Sessionxml/Searches.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqBase/OnlineService.h"

namespace Posicore {

void FetchMonthlySearches(const TProjectStore &store, const TSelection &selection, QDate day, std::stop_token stop)
{
    QStringList phrases;
    for (const TPhrase &keyword : selection.Keywords)
        phrases += keyword.Text;
    QHash<QString, qint64> searches;
    try {
        const Sessionxml::TSearchesAnswer answer = Sessionxml::AskSearches(phrases, {.stop = stop}, "rk");
        if (answer.IsLocked)
            throw Exception(tr("The daily limit of queries to the online service is used up."));
        for (const Sessionxml::TSearchedPhrase &row : answer.Phrases) {
            if (row.Searches)
                searches[row.Phrase] = *row.Searches;
        }
    } catch (const Exception &) {
        // A failure caused by stopping is no error to report; others, the used up limit included,
        // go on to the caller.
        if (!stop.stop_requested())
            throw;
    }
    // Returning here keeps a stopped request from storing old numbers under a new day.
    if (stop.stop_requested())
        return;
    // Starts from the stored values, so keywords without an answer keep theirs. With 50 and 70
    // stored and only 60 received for the first, 60 and 70 are saved.
    TProjectStore::TMetrics metrics{day, store.Metrics(TProjectStore::MonthlySearches).Values};
    for (const TPhrase &keyword : selection.Keywords) {
        if (searches.contains(keyword.Text))
            metrics.Values[keyword.Id] = searches[keyword.Text];
    }
    store.StoreMetrics(TProjectStore::MonthlySearches, metrics);
}

void AddMetricsWork(TScaner &scan)
{
    const TSelection &selection = scan.Selection();
    if (selection.Report != repMySite || !selection.Profile.MonthlySearches || !zqBase::HasOnlineService())
        return;
    // Store and selection are captured as copies, so the work does not depend on this function's
    // locals.
    scan.AddSideWork([store = scan.Store(), selection, day = scan.Day()](std::stop_token stop) { FetchMonthlySearches(store, selection, day, stop); });
}

bool IsPublishable(int report)
{
    // The tests run from left to right, so a report object is created only for a report that has
    // an id and when the service is there.
    return !ReportIdOf(report).isEmpty() && zqBase::HasOnlineService() && query<clients::IPublishableReport>(JXSECmn::NewJXReport(ReportIdOf(report)));
}

void PublicReport(const Ref<jxReport::IjxReport> &report, int hostProject, const TProjectStore &store, const TSelection &selection,
    const JXSECmn::TComparison &comparison, int view)
{
    const auto publisher = query<clients::IPublishableReport>(report);
    if (!publisher)
        throw Exception(tr("Publishing is not installed."));
    // The added spaces let the word match at either end too: "My Profile" becomes "My", while
    // "Profiles" stays.
    const QString profile = QString(u' ' + selection.Profile.Name + u' ').replace(" profile ", " ", Qt::CaseInsensitive).trimmed();
    report->GetData()->Params()->SetValue("project::localid", hostProject);
    report->GetData()->Params()->SetValue("report::filterdescr", tr("Profile - %1").arg(profile));
    FillReport(*report, store, selection, comparison, view);
    publisher->Publish(true);
}

} // namespace Posicore
