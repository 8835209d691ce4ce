/*
 * Turns the tree of a view into a report of the basket. NewViewReport asks for the report engine
 * and its data source for trees, puts title, site, basket and facts about the age of the figures
 * into the report's parameters, and then lets the source fill in the rows from the tree. The
 * result is null if the engine or the source can't be had, so callers have to check it.
 */
#include "Termhunter/Report.h"
#include "JXSECmn/Localize.h"
#include "Termhunter/Cells.h"
#include "core/Coreinst.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/ReportHead.h"
#include "jxFactory/Data.h"
#include "jxReportTree/Sources.h"

namespace Termhunter {

using namespace Termcore;

// Without the online service there is no efficiency to speak of.
static std::pair<QString, QString> titleAndDescription(const TViewData &view)
{
    const bool online = view.Services.Online;
    if (view.View == vwSummary) {
        return {"Report on SEO competition analysis", online ? "This report gives a summary of the keyword efficiency and competition."
                                                             : "This report gives a summary of the site's rankings and the keyword competition."};
    }
    if (view.View == vwDetails) {
        return {"Report on SEO competition details", online ? "This report gives a deep insight into the keyword efficiency and competition."
                                                            : "This report shows the pages that compete for each keyword."};
    }
    if (view.View == vwPpc)
        return {"Report on PPC competition analysis", "This report gives an overview of keyword efficiency and competition in PPC."};
    // Reached by all views but the three above; the second sentence is added only when the service
    // is online.
    return {"Report on Keyword Suggestions", QString("This report shows keywords that were chosen for competitive analysis.")
        + (online ? " It features the approximate number of keywords' monthly world searches, number of competing pages and keyword efficiency index." : "")};
}

// With which the shown rankings are compared.
static QSet<QDate> previousDays(const TViewData &view)
{
    // Only dates are collected, so several checks on one day count once. Keywords without an
    // earlier check are skipped, and where the view shows checked keywords only, the others don't
    // count.
    QSet<QDate> days;
    for (const TKeyword &keyword : view.Options.CheckedOnly(view.View) ? view.Dat.CheckedKeywords(view.View) : view.Dat.Keywords()) {
        if (const QDateTime before = view.Position(keyword.Id).Previous.Time; before.isValid())
            days += before.date();
    }
    return days;
}

Ref<IInterface> NewViewReport(const TViewData &view, zqStSkinTree::TTree &tree)
{
    const auto engine = core::manager<jxReport::IreportManager>("jxReport");
    const auto source = engine ? engine->DataSource<jxReportTree::IreportDataSourceTree>() : nullptr;
    if (!source)
        return {};
    const auto report = engine->CreateReport("tree");
    const auto values = report->GetData()->Params();
    const auto [title, description] = titleAndDescription(view);
    values->SetValue("report::localize", JXSECmn::ReportsLocalization());
    values->SetValue("report::description", description);
    values->SetValue("report::fullname", title);
    values->SetValue("report::plugin", PluginName);
    values->SetValue("site::url", view.Dat.ProjectUrl());
    values->SetValue("project::localid", view.Dat.ProjectId());
    values->SetValue("report::description_title2", "Basket name: ");
    values->SetValue("report::description2", view.Dat.Basket().Name);
    // Figures of a single day give one fact, those of several days two. Without valid days both
    // dates are equal, and neither fact is added.
    const auto [oldest, newest] = view.Days()({});
    if (newest.isValid())
        jxReport::AddFact(*values, "Analyzed on:", newest);
    if (oldest != newest)
        jxReport::AddFact(*values, "Oldest figures of:", oldest);
    if (view.View == vwDetails) // not always that of the summary
        jxReport::AddFact(*values, "Search engine:", EngineName(view.Engine));
    if (view.Shows(meRanking)) {
        // One common day is named; with several, the report says only that a comparison was made.
        // If no keyword was checked before, nothing is said about it.
        if (const QSet<QDate> before = previousDays(view); before.size() == 1)
            jxReport::AddFact(*values, "Previous scanning on:", *before.begin());
        else if (!before.isEmpty()) // each keyword to its own
            jxReport::AddFact(*values, "Comparing to the previous scanning");
        // Ranking may have looked further, and found the site.
        jxReport::AddFact(*values, "Rankings: a dash when the site isn't among the results that were read");
    }
    // The source takes its rows from this tree, so it must be set before Fill.
    source->SetTree(tree);
    source->Fill(report->GetData());
    return report;
}

} // namespace Termhunter
