#pragma once
// The reports that are mailed or published, made without their pages.
//
//     TPublicData data(store, selection, comparison, TPublicData::AllViews);
//     data.GetData();                    // any thread
//     data.FillReport(*report, view);    // the main one
#include "Posicore/reports/RankData.h"

namespace jxReport {
class IjxReport;
}

namespace Posicore {

QString ComparisonId(JXSECmn::TReportCmp mode); // how a report's table names begin: "none", "comp", "best"
QString ReportIdOf(int report);                 // "RK12"; snippets have none
// Where queries are missing and the others have found nothing, "0 Found" would claim too much: the summary is left out, as on the page.
void HideZeros(core::InamedValues &params, const TComparedScans &data, int found);

class TPublicData
{
public:
    // A mail shows one view. Online the reader chooses, so that a published report has every view for every comparison.
    enum Extent { OneView, AllViews };
    TPublicData(TProjectStore store, TSelection selection, const JXSECmn::TComparison &comparison, Extent extent);

    const TSelection &Selection() const { return m_selection; }
    void GetData(std::stop_token stop = {});
    // Shown as a document, the report has what the selection's page has in that view. Throws core::ENoData when that is nothing.
    void FillReport(jxReport::IjxReport &report, int view, const TRankFilter &filter = {.Id = TRankFilter::AllResults}) const;

private:
    void fillRanks(jxReport::IjxReport &report, int view, const TRankFilter &filter) const;

    const TProjectStore m_store;
    const TSelection m_selection;
    const Extent m_extent;
    JXSECmn::TComparison m_chosen;
    std::map<JXSECmn::TReportCmp, std::unique_ptr<TComparedScans>> m_data; // by the mode that was asked for
};

// Both steps at once; all views when the report's value "report::publishing" is set.
void FillReport(jxReport::IjxReport &report, const TProjectStore &store, const TSelection &selection, const JXSECmn::TComparison &comparison,
    int view);

bool IsPublishable(int report);
// Fills the report and hands it to the project's clients, after asking the user.
void PublicReport(const Ref<jxReport::IjxReport> &report, int hostProject, const TPublicData &data, int view, const TRankFilter &filter);

} // namespace Posicore
