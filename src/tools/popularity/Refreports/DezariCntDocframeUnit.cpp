// The tabs "Inbound links" and "Competition".
#include "JXSEBaseDlg/BaseForm.h"
#include "Refreports/BaseDezariDocframeUnit.h"
#include "Refreports/CountReport.h"
#include "Refreports/Draws.h"

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace Refcore;

namespace Refreports {
namespace {

// Builds the report in steps that depend on each other: GetDates() reads the counts and gives
// their days, MakeReport() takes the days chosen for comparison and sums up, and BuildTree() makes
// the table from the result.
class TDezariBuildCntReportThread : public TReportThread
{
public:
    // The record is copied, so a build keeps to the profile it was started for even if the scan's
    // record changes meanwhile.
    TDezariBuildCntReportThread(const std::shared_ptr<TDezariScan> &scan, const TCountReport &shown) : Report(shown), m_scan(scan), m_record(scan->Record()) {}

    void BuildChart(PlotwiseImpl::TXChart &chart) override { Report.BuildChart(chart); }

    TCountReport Report; // a partial build keeps the one it is given

private:
    QList<QDate> GetDates() override
    {
        // Replaces the whole report, so days and pending queries of the one handed in don't
        // linger.
        Report = {.Record = m_record, .Failures = m_scan->Failures()};
        if (ScanRunning) // before reading: what is done by now has been stored
            Report.Pending = PendingQueries(m_scan);
        Report.Counts = std::make_shared<TLinkCounts>(m_record, Stop);
        return Report.Counts->Days();
    }

    void MakeReport() override
    {
        // Must precede Summary(), which compares by Report.Days.
        Report.Days = Compared;
        Counters = Report.Summary();
    }

    void BuildTree(zqStSkinBaseControl::TstVTree &) override { Table = Report.BuildTable(); }

    const std::shared_ptr<TDezariScan> m_scan;
    const TDezariScanRecord m_record;
};

class TDezariCntDocframe : public TBaseDezariDocframe
{
public:
    TDezariCntDocframe(TReportManagerFrame &manager, TScanCode analysis, const QString &name) : TBaseDezariDocframe(manager, analysis, name, {.Chart = true})
    {
        AddHistoryAction(tr("Link popularity score"), [this] {
            const QString noData = tr("History is not available because scanning was not performed.");
            // The key of a row is its page's id, with which the history opens; 0 if no row has the
            // focus. Both actions read Shown(), so they need a report.
            ShowCountHistory(counts("History"), historySetup(tr("Link popularity score"), "Score", noData, tr("Change summary:")),
                             Shown()->Table->LocateFocused() ? Shown()->Table->Key(0) : 0);
        });
        AddHistoryAction(tr("Link popularity score changes"), [this] {
            const QString noData = tr("History is not available because scanning was not performed or no changes were found.");
            ShowCountChanges(counts("Changes"), historySetup(tr("Link popularity score changes"), "ScoreChanges", noData, Setup().SummaryCaption),
                             tr("History of changes for all Web pages on all SEs."));
        });
    }

private:
    // The cast holds because CreateNewBuildReportThread() makes no other type. Shown() must not be
    // null.
    const TCountReport &report() const { return static_cast<const TDezariBuildCntReportThread &>(*Shown()).Report; }

    std::shared_ptr<TReportThread> CreateNewBuildReportThread() override
    {
        // Hands on the shown report, as a partial build doesn't read the counts again; the first
        // build starts from an empty one.
        return std::make_shared<TDezariBuildCntReportThread>(Scan(), Shown() ? report() : TCountReport());
    }

    void ScanTaskChanged(const JXSEJobCmn::TSEWorkProgressDetailRecord &task) override
    {
        TBaseDezariDocframe::ScanTaskChanged(task);
        // Repainting is enough: the cells ask for their scan state as they are drawn, so the table
        // isn't rebuilt for each task.
        if (Shown())
            Shown()->Table->Repaint();
    }

    static THistorySetup historySetup(const QString &caption, const QString &name, const QString &noData, const QString &summary)
    {
        // "Score" gives "DezariPopularityScoreSubReportSettings" and
        // "Templates/Dezari/LinkPopularityScore.htm", so each history keeps settings of its own.
        return {.Caption = caption, .SettingsName = "DezariPopularity" + name + "SubReportSettings",
                .NoDataPage = "Templates/Dezari/LinkPopularity" + name + ".htm", .NoDataStatus = noData, .SummaryCaption = summary, .HelpContext = 10009};
    }

    TCountSource counts(const QString &layout) const
    {
        const TDezariScanRecord &record = report().Record;
        // The reader holds the counts by shared pointer, so a history stays readable after the
        // page has built another report. It ignores the ids it is given and returns the whole
        // history.
        TCountSource source{.Window = Plugin(), .Layout = "Dezari\\UI\\" + layout, .SiteDraw = PhraseDraw(record),
                            .Read = [counts = report().Counts](const QList<int> &) { return counts->History(); }};
        for (const TJXSEDescription &engine : ShownEngines(record))
            source.Engines.append({engine.Id, engine.Name, engine.Id == seTrafficRank});
        // PhraseIds and PhraseDescriptions run in parallel: index i must mean the same page in
        // both, and in PhraseUrl().
        for (int i = 0; i < record.PhraseIds.size(); ++i)
            source.Sites.append({record.PhraseIds[i], record.PhraseDescriptions[i].DisplayName, record.PhraseUrl(i)});
        return source;
    }
};

} // namespace

// C linkage keeps the exported name plain, so that the page can be found by it. Renaming the
// function breaks that lookup; changing the string parts users from their stored settings and
// columns.
extern "C" TBaseDocframe *DezariMySiteReport(TReportManagerFrame &manager)
{
    return new TDezariCntDocframe(manager, scanMySite, "DezariMySiteReport");
}

// The same page for competitors: the scan code alone makes the chart draw a bar for each
// competitor instead of each engine.
extern "C" TBaseDocframe *DezariCompetitionReport(TReportManagerFrame &manager)
{
    return new TDezariCntDocframe(manager, scanCompetitors, "DezariCompetitionReport");
}

} // namespace Refreports
