/*
 * Runs the life of a report page that can scan: a builder loads the compared days into its own
 * data object, which becomes the page's data when the table is built. A started scan is then
 * polled by a timer, which feeds new results into that same data and has the view made anew when
 * something changed. The scan's end arrives as a queued call that stops the timer. Changing the
 * filter rebuilds only the view, so loaded data and history stay.
 */
#include "Posicore/reports/RankDocframe.h"
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSEBaseDlg/ReportManager.h"
#include "JXSECmn/ReportStore.h"
#include "JXSEDialogs/CachedPage.h"
#include "JXSEDialogs/ShowErrors.h"
#include "Posicore/reports/RankReports.h"
#include "Posicore/scan/Online.h"
#include "Posicore/scan/Scan.h"
#include "core/Fields.h"
#include "core/Log.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include <QMessageBox>

using namespace JXSEBaseDlg;

namespace Posicore {

// Both the first interval of the timer and the lower bound of the later ones.
constexpr int LeastFollowInterval = 500; // ms

// Loads into an object of its own, so the page goes on showing its former data until BuildTree()
// swaps the new one in.
class TRankDocframe::TBuilder : public TReportThread
{
public:
    explicit TBuilder(TRankDocframe &page)
        : m_page(page), m_loaded(page.NewData()), m_scanDay(page.IsScanning() ? page.m_scan->Day() : QDate())
    {
        // Has to come before Load(), and is done for a finished scan too, as its reasons still
        // apply to the stored days.
        if (page.m_scan)
            m_loaded->Explain(*page.m_scan);
    }
    void BuildChart(PlotwiseImpl::TXChart &chart) override { m_page.BuildChart(chart); }

private:
    void MakeData() override
    {
        // A valid scan day makes that day the last one even with nothing stored yet, which
        // Follow() relies on later.
        m_loaded->Load(Comparison, Stop, m_scanDay);
        Dates = m_loaded->Days();
        Compared = m_loaded->Compared();
    }

    void BuildTree(zqStSkinBaseControl::TstVTree &) override
    {
        // A partial build, as after a change of filter, keeps the page's data. The history goes
        // with the data, so it is dropped only when that is replaced.
        if (!Partial) {
            m_page.m_data = m_loaded;
            m_page.m_history.reset();
        }
        // Catches up with what the scan has found while the days were being read, so the first
        // table already has it.
        if (!Partial && m_page.IsScanning())
            m_loaded->Follow(*m_page.m_scan);
        // With the filter that lets all results through, or without any day, an empty table can't
        // be blamed on the filter. The message then depends on whether a scan is running, has
        // failed in part, or never took place.
        if (m_page.m_filter.Id == TRankFilter::AllResults || Dates.isEmpty()) {
            NoDataType = ndtCustomMessage;
            CustomMessageFile = ScanRunning ? "Templates/ScanReport.htm" : m_page.HasScanErrors() ? "Templates/JXSENoAnswer.htm" : "Templates/JXSENoData9.htm";
        }
        m_page.BuildView(*this);
    }

    TRankDocframe &m_page;
    const std::shared_ptr<TComparedScans> m_loaded;
    const QDate m_scanDay;
};

TRankDocframe::TRankDocframe(TReportManagerFrame &manager, const TZaraziSetup &setup)
    : TBaseZaraziDocframe(manager, setup),
      m_absent(AddProfileNotice("pnAbsent", tr("Click Start to re-run this report because some keywords/SEs were not scanned."), "absent"))
{
    connect(&m_follow, &QTimer::timeout, this, &TRankDocframe::followScan);
}

TRankDocframe::~TRankDocframe()
{
    // Virtual calls no longer reach derived classes here, which the qualified name makes plain. If
    // the page was already shut down, m_scan is empty and isn't stopped twice.
    TRankDocframe::DeStartUp();
}

void TRankDocframe::DeStartUp()
{
    // The timer goes first, because followScan() uses m_scan without checking it.
    m_follow.stop();
    if (const auto scan = std::exchange(m_scan, {}))
        scan->Stop(true);
    TBaseZaraziDocframe::DeStartUp();
}

std::shared_ptr<TReportThread> TRankDocframe::CreateNewBuildReportThread()
{
    return std::make_shared<TBuilder>(*this);
}

void TRankDocframe::DoReportDataChange()
{
    m_absent->hide();
    m_scan = std::static_pointer_cast<TScaner>(LastScan());
    // A scan of another project must not be followed here or have its errors shown.
    if (m_scan && m_scan->Store().Id() != Project().Id())
        m_scan.reset();
}

bool TRankDocframe::HasScanErrors() const
{
    // Errors count only for the selection that was scanned; after a switch to another one the scan
    // is kept, but its errors say nothing about this report.
    return m_scan && m_scan->Selection() == Selection() && !m_scan->Errors().isEmpty();
}

void TRankDocframe::ReportShown()
{
    m_absent->setVisible(!IsScanning() && !Selection().IsWithdrawn && !m_data->Days().isEmpty() && !m_data->AbsentQueries().isEmpty() && ProfileFlag("absent", true)
                         && !ProfileFlag("rescan", false)); // other rules, which their own notice tells, may be all that is lacking
    TBaseZaraziDocframe::ReportShown();
}

Ref<jxReport::IjxReport> TRankDocframe::CreateJXReport()
{
    const auto report = TBaseZaraziDocframe::CreateJXReport();
    if (report)
        HideZeros(*report->GetData()->Params(), *m_data, Summary().Found);
    return report;
}

void TRankDocframe::SetSummary(TReportThread &view, const TRankSummary &summary)
{
    view.Counters = {.Found = summary.Found, .Up = summary.Up, .Down = summary.Down, .Added = summary.Added, .Removed = summary.Dropped};
    view.Kinds = summary.Kinds;
}

void TRankDocframe::ShowCache(const QString &caption, int engine, int keyword, int page, QDate day) const
{
    const TEngine asked = Selection().Engines.value(Selection().EngineIndex(engine));
    JXSEDialogs::ShowSECacheResForm({caption, tr("View your rankings as they were displayed on the SE results page"), asked.SeId, asked.Location,
        Selection().Keywords.value(Selection().KeywordIndex(keyword)).Text, qMax(1, page), day.isValid() ? day : m_data->Compared().Last});
}

const TRankHistory *TRankDocframe::History()
{
    if (!m_history) {
        TRankHistory loaded;
        // The lambda holds its own reference to the data, so store and selection outlive a swap of
        // m_data. On failure m_history stays empty and the next call tries again.
        if (!ReportLock([&loaded, data = m_data](std::stop_token stop) { loaded = LoadHistory(data->Store(), data->Selection(), {}, {}, stop); }))
            return nullptr;
        m_history = std::move(loaded);
    }
    return &*m_history;
}

void TRankDocframe::ShowHistory(THistoryKind kind, const THistoryChoice &choice)
{
    if (const TRankHistory *history = History())
        ShowRankHistory(Plugin(), kind, Selection(), *history, choice, Ui() + "\\History");
}

// ---- the scan

void TRankDocframe::DoStartScan()
{
    LastScan() = m_scan = std::make_shared<TScaner>(Project(), Selection());
    m_scan->Interactive = true;
    m_scan->OnMessage = [&window = Plugin()](const QString &text) { window.ShowMsg(text, core::LogError); };
    m_scan->OnRemark = [&window = Plugin()](const QString &text) { window.ShowMsg(text, core::LogWarning); };
    // Queued, so that scanFinished() runs in the page's thread and not inside the scan's callback.
    m_scan->OnFinish = [this] { QMetaObject::invokeMethod(this, &TRankDocframe::scanFinished, Qt::QueuedConnection); };
    AddMetricsWork(*m_scan, JXSECmn::GetProjectGlobalId(Store), false);
    // The last chance to change the scan's settings, with the callbacks already in place.
    PrepareScan(*m_scan);
    m_scan->Start();
    Manager().ScanRetriesItself();
    SetProfileFlag(ProfileId(), "absent", true); // the user closed it for what the former scan lacked
    m_absent->hide();
    m_follow.start(LeastFollowInterval);
    BeginScan();
}

void TRankDocframe::StopScan()
{
    m_scan->Stop();
}

void TRankDocframe::followScan()
{
    const TScanProgress progress = m_scan->Progress();
    Plugin().SetReqProgress(true, progress.Status.isEmpty() ? tr("Starting...") : progress.Status, progress.Tasks, progress.Done, progress.Text());
    if (m_scan->Errors().isEmpty())
        Manager().HideErrorLabelButton();
    else
        Manager().ShowErrInfo();

    QElapsedTimer time;
    time.start();
    try {
        // During a build the data is about to be replaced, and the builder itself catches up with
        // the scan, so this round is skipped.
        if (Shown() && !IsBuilding() && m_data->Follow(*m_scan))
            ScanFollowed();
    } catch (const Exception &error) { // the score's formula; the scan goes on storing
        // Ends the following, not the scan: scanFinished() still comes through OnFinish. Setting
        // the interval below doesn't restart a stopped timer.
        m_follow.stop();
        Plugin().ShowMsg(error.text(), core::LogError);
    }
    // Ten times the duration of this round: 120 ms of work gives 1200 ms, while 30 ms would give
    // 300 and is raised to 500.
    m_follow.setInterval(qMax(LeastFollowInterval, int(time.elapsed()) * 10)); // a long report leaves the window to the user
}

void TRankDocframe::scanFinished()
{
    m_follow.stop();
    if (m_scan->Errors().isEmpty())
        Manager().HideErrorLabelButton();
    else
        Manager().ShowErrorLabelButton();
    OfferVisits(m_scan->Selection(), JXSECmn::GetProjectGlobalId(Store));
    EndScan();
}

void TRankDocframe::ErrorScan()
{
    if (m_scan)
        JXSEDialogs::SEShowErrorsDetail(m_scan->Job(), JXSECmn::GetPluginName(Store));
}

// ---- filters

void TRankDocframe::UseFilters(const std::function<bool(TRankFilter &)> &edit)
{
    m_editFilter = edit;
    m_filters.emplace(TSelector::Filters);
    m_filters->OnEdit = [this](int id, const QString &name) { return editFilter(id, name); };
    m_filters->OnChoose = [this](int id) {
        core::writeValues(Ui(), {{"filter", id}});
        // Queued, as DocumentChanged() refills the selector whose callback this is. It reads back
        // the id just written.
        QMetaObject::invokeMethod(this, [this] { DocumentChanged(Project().ProfileLoad()); }, Qt::QueuedConnection);
    };
    SetFilterControl(m_filters->Control());
}

void TRankDocframe::DocumentChanged(const TProfileDocument &document)
{
    if (!m_filters)
        return;
    const QList<TRankFilter> filters = document.Filters();
    const auto chosen = std::ranges::find(filters, core::readValues(Ui()).value("filter").toInt(), &TRankFilter::Id);
    // A stored id that no longer exists falls back to the first filter, so the list must not be
    // empty.
    const TRankFilter before = std::exchange(m_filter, chosen == filters.end() ? filters.first() : *chosen);
    m_filters->Fill(Project(), document, Selection().Report, m_filter.Id);
    // Compares whole filters, so editing the chosen one rebuilds the view although its id is the
    // same.
    if (before != m_filter && Shown())
        BuildReportPartial();
}

std::optional<int> TRankDocframe::editFilter(int id, const QString &name)
{
    if (id == TRankFilter::OnlySpecial) {
        QMessageBox::warning(this, tr("Notification"),
            tr("This filter cannot be modified. To select which types of search results \r\nshould be shown by this filter, please go to the "
               "profile settings - \r\n'Set scan rules' tab."));
        return {};
    }
    // Id 0 asks for a new filter with the given name; any other id edits the chosen filter.
    TRankFilter filter = id ? m_filter : TRankFilter{.Name = name};
    if (!m_editFilter(filter) || id < 0)
        return {};
    // PutFilter() returns the id under which the filter is kept, which replaces the 0 of a new one
    // before it is returned.
    Project().ProfileChange([&](TProfileDocument &document) { id = document.PutFilter(filter); });
    return id;
}

} // namespace Posicore
