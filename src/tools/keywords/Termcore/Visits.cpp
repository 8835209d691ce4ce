/*
 * Asks one of two statistics services about keywords and turns the outcome into a TVisits.
 * FetchKeywords and FetchVisits each hand `fetched` a function that gets a list in their own way;
 * `fetched` builds the query, calls that function and sorts the outcome into figures, a status or
 * an exception.
 */
#include "Termcore/Visits.h"
#include "jxReportOnline/Keywords.h"
#include "jxReportOnline/Online.h"
#include "platform/objects/Text.h"

using namespace jxReportOnline;

namespace Termcore {

static TVisits fetched(const TVisitsQuestion &question, const std::function<TKeywordList(const TKeywordQuery &)> &fetch)
{
    const bool ofPomvia = question.Source == vsPomvia;
    try {
        TVisits visits;
        for (const auto &[keyword, number] : fetch({.project = question.Project, .maxKeywords = question.Most, .raiseExceptions = true, .stop = question.Stop})) {
            // -1 marks a keyword that got no figure, so it is left out; 0 visits is a figure and
            // stays.
            if (number >= 0)
                visits.ByKeyword.append({keyword, number});
        }
        return visits;
    } catch (const core::ENoData &) {
        if (ofPomvia)
            return {stNotFound};
        return {stNoData, tr("No data found for %1 for the last 30 days.").arg(question.SiteUrl)};
    } catch (const EXmlReportException &refusal) {
        // For vsPomvia each refusal is thrown; the other source returns stNoAccess and stNotFound
        // as a status with a notice, and throws the rest.
        if (ofPomvia || (refusal.Code != stNoAccess && refusal.Code != stNotFound))
            throw Exception(QString(refusal.text()).replace("%s", question.SiteUrl));
        return {refusal.Code, QString(refusal.text()).replace("%s", question.SiteUrl)};
    }
}

TVisits FetchKeywords(const TVisitsQuestion &question)
{
    return fetched(question, [&](const TKeywordQuery &query) {
        // No list at all counts as an empty one, so the status is still stFetched.
        return (question.Source == vsPomvia ? BuildPomviaKeywordList : BuildAnalyticsKeywordList)(query).value_or(TKeywordList());
    });
}

TVisits FetchVisits(const TVisitsQuestion &question, const QStringList &keywords)
{
    return fetched(question, [&](const TKeywordQuery &query) {
        TKeywordList list;
        for (const QString &keyword : keywords)
            list[keyword] = -1; // stays so unless the service names it
        (question.Source == vsPomvia ? FillVisits : FillAnalyticsVisits)(query, list);
        return list;
    });
}

} // namespace Termcore
