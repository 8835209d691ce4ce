/*
 * Fills reports from the same table makers that the pages use, without opening a page. A request
 * is checked, then turned into days, a table, a summary and a note on engines not scanned, by one
 * function for counts and one for links. FillReport() binds the table to a tree that is never
 * shown, copies it into the report's data and adds the summary. PublicReport() sets the project
 * and description first, then fills and publishes.
 */
#include "Refviews/Refviews.h"
#include "JXSECmn/Debug.h"
#include "Refreports/CountReport.h"
#include "Refreports/LinkReport.h"
#include "core/Coreinst.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "jxReportTree/Sources.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqStSkinTree/TreeCtrl.h"

using namespace JXSECmn;
using namespace Refcore;

namespace Refviews {
namespace {

// What both kinds of report hand over to FillReport(). Reports of counts leave notScanned empty.
struct TShown
{
    TComparedDays days;
    Ref<zqTreeTable::ITreeTable> table;
    JXSEIntf::TChangeSummary summary;
    QString notScanned{};
};

TShown counts(const TReportRequest &request)
{
    Refreports::TCountReport report{.Record = request.Record, .Counts = std::make_shared<TLinkCounts>(request.Record)};
    // The days are chosen among those that the counts have, and set before the table and the
    // summary are made.
    report.Days = DatesCheck(report.Counts->Days(), request.Comparison);
    return {report.Days, report.BuildTable(), report.Summary()};
}

TShown links(const TReportRequest &request)
{
    const TComparedDays days = DatesCheck(ScanDays(request.Record), request.Comparison);
    // No scan is given, so IsCut() is false and the report gets all rows, however many there are.
    const Refreports::TLinkReport report{std::make_shared<TLinkView>(std::make_shared<TLinks>(request.Record, days), request.View,
                                                                     TFilterRec::FromData(request.Record.ReportCode, request.FilterData))};
    return {days, report.BuildTable(), report.View->Summary, report.NotScanned()};
}

// Called before any data is read, so an empty profile is told apart from one without results.
// PhraseIds hold competitors or pages by the kind of report, hence the two messages.
void validateProfile(const TDezariScanRecord &record)
{
    if (record.SeIds.isEmpty())
        throw Exception(tr("The SE param is empty."));
    if (record.PhraseIds.isEmpty())
        throw Exception(IsOfCompetitors(record.ReportCode) ? tr("The competition site param is empty.") : tr("The pages param is empty."));
}

QString without(const QString &word, const QString &name) // "Default" of "Default profile"
{
    // The blanks on both sides make only whole words match, at the ends of the name too: " Default
    // profile " becomes " Default ", trimmed to "Default", while "Profiles" stays as it is.
    return QString(u' ' + name + u' ').replace(u' ' + word + u' ', " ", Qt::CaseInsensitive).trimmed();
}

} // namespace
} // namespace Refviews

using namespace Refviews;

void FillReport(jxReport::IjxReport &report, const TReportRequest &request)
{
    static const TDebug log("DezariReportView");
    log.Debug("FillReport: Id = " + report.GetData()->Params()->GetValue("report::id").toString(), {request.ProfileName, request.FilterName});
    validateProfile(request.Record);
    const TShown shown = IsCountScan(request.Record.ReportCode) ? counts(request) : links(request);
    // No valid last day means that nothing was ever scanned for this profile, which differs from a
    // scan that found nothing: that one still gives a report, with a note.
    if (!shown.days.Last.isValid())
        throw Exception(tr("No data available for this report."));
    const auto data = report.GetData();
    SetCompareRepInfo(*data->Params(), request.ProfileName, shown.days, {}, shown.notScanned);
    data->Params()->SetValue("report::summary_title", "Links change summary");
    data->Params()->SetValue("report::summary_nonzero", "1"); // no view counts every kind of change

    // Serves only to carry the table into the report; it has to live until FillAs() is done and
    // its rows have been counted.
    zqStSkinTree::TTree tree;
    shown.table->Bind(&tree);
    const auto source = core::manager<jxReport::IreportManager>("jxReport")->DataSource<jxReportTree::IreportDataSourceTree>();
    source->SetTree(tree);
    source->FillAs(data, "tree");
    if (tree.Root()->shown().empty())
        data->Params()->SetValue("report::description2", "Nothing was found for this report.");

    const JXSEIntf::TChangeSummary &changes = shown.summary;
    QMap<QString, int> figures{{"found", changes.Found}, {"up", changes.Up}, {"down", changes.Down}, {"updown", changes.UpDown},
                               {"add", changes.Added}, {"drop", changes.Removed}};
    // Kinds of change that are 0 are dropped, so the summary table has only columns with a figure.
    figures.removeIf([](const auto &figure) { return !figure.value(); });
    // With no figures left no row is added. The null pointer is then never used, as the loop below
    // has nothing to go over.
    const auto summary = figures.isEmpty() ? nullptr : data->Table("summary")->AddRow();
    for (const auto &[name, count] : figures.asKeyValueRange())
        summary->SetValue(name, count);
    log.Debug("FillReport: End");
}

void PublicReport(const Ref<jxReport::IjxReport> &report, int hostProject, const TReportRequest &request)
{
    // Asked before anything is written, so the report stays untouched if it can't be published.
    const auto publisher = query<clients::IPublishableReport>(report);
    if (!publisher)
        throw Exception(tr("Publishing is not installed."));
    QString description = tr("Profile - %1").arg(without("profile", request.ProfileName));
    // A filter whose name is empty, or just the word "filter", gets no line.
    if (const QString filter = without("filter", request.FilterName); !filter.isEmpty())
        description += "\r\n" + tr("Filter - %1").arg(filter);
    report->GetData()->Params()->SetValue("project::localid", hostProject);
    report->GetData()->Params()->SetValue("report::filterdescr", description);
    // Throws if there is no data, and then nothing is published.
    FillReport(*report, request);
    publisher->Publish(true);
}
