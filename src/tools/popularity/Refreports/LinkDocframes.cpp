// The tabs "Linking pages", "Link text analysis" and "Linking sites overview".
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSECmn/ReportStore.h"
#include "Refreports/BaseDezariDocframeUnit.h"
#include "Refreports/LinkDialogs.h"
#include "Refreports/LinkReport.h"
#include "Refreports/ScanPanel.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QToolTip>

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace Refcore;

namespace Refreports {
namespace {

// Builds a link report in stages, each using the one before: the days, the links on them, the view
// with its filter, and the table. The result gathers in Report, which the tab reads once the build
// is shown.
class TDezariBuildLinksReportThread : public TReportThread
{
public:
    // The record and the filter are copied, so changes made in the window during a build do not
    // reach it. m_filter needs m_record, which must therefore stay declared before it.
    TDezariBuildLinksReportThread(const std::shared_ptr<TDezariScan> &scan, const TLinkReport &shown, const QString &filter)
        : Report(shown), m_scan(scan), m_record(scan->Record()), m_filter(TFilterRec::FromData(m_record.ReportCode, filter)),
          m_links(shown.View ? shown.View->Links : nullptr)
    {
    }

    TLinkReport Report;

private:
    QList<QDate> GetDates() override
    {
        // Starts from an empty report, so no view or table of the shown one is carried over when
        // the days are read anew.
        Report = ScanRunning ? TLinkReport{.Scan = m_scan, .Pending = PendingQueries(m_scan)} : TLinkReport(); // what is done by now has been stored
        Report.Failures = m_scan->Failures();
        return ScanDays(m_record, Stop);
    }

    // While a scan runs, only its own results show. Those of link texts come with the second stage.
    void MakeData() override
    {
        // If the last stored day is yesterday and today's scan is running, the links are built for
        // no days at all, so yesterday's are not taken for results of this scan. For link texts
        // this lasts until the second phase, even with today already stored.
        const bool isEarly = ScanRunning && (Compared.Last != m_scan->Day() || (m_record.ReportCode == scanLinkTexts && !m_scan->IsSecondPhase()));
        m_links = std::make_shared<TLinks>(m_record, isEarly ? TComparedDays() : Compared, Stop, [this](TQueryKey query) { return Report.Pending && Report.Pending(query); });
    }

    void MakeReport() override
    {
        Report.View = std::make_shared<TLinkView>(m_links, SubType, m_filter);
        Counters = Report.View->Summary;
        // The reason is set whether or not there are rows. A filter comes first, then the stage of
        // a running scan. Otherwise no days means not scanned, links without rows mean that this
        // report type has none, and no links mean that nothing was found.
        if (Report.View->IsFiltered)
            NoDataType = ndtByFilter;
        else if (ScanRunning)
            NoDataType = m_scan->IsSecondPhase() ? ndtSecondPhaseScanBegin : ndtFirstPhaseScan;
        else
            NoDataType = Dates.isEmpty() ? ndtNotScan : m_links->HasLinks() ? ndtForThisReportType : ndtNothingFound;
        // The scan may also hold errors of queries outside this record, so only those with both
        // its engine and its page in the record count.
        const auto isOwn = [this](const TScanItem &item) { return m_record.SeIds.contains(item.Key.SeId) && m_record.PhraseIds.contains(item.Key.PhraseId); };
        if (NoDataType == ndtNotScan && std::ranges::any_of(m_scan->Errors(), isOwn)) {
            // Without this, a scan whose queries failed would be presented as one that was never
            // run.
            NoDataType = ndtCustomMessage;
            CustomMessageFile = "Templates/JXSENoAnswer.htm";
        }
    }

    void BuildTree(zqStSkinBaseControl::TstVTree &) override { Table = Report.BuildTable(); }

    const std::shared_ptr<TDezariScan> m_scan;
    const TDezariScanRecord m_record;
    const TFilterRec m_filter;
    std::shared_ptr<const TLinks> m_links; // a partial build keeps those that are shown
};

// What the three tabs have in common: starting builds, finding the focused row and its address,
// and the notice above the table. A tab that calls addScanPanel() shows progress in a panel; the
// other repaints its table.
class TLinksDocframe : public TBaseDezariDocframe
{
protected:
    TLinksDocframe(TReportManagerFrame &manager, TScanCode analysis, const QString &name, const QString &filters, const QStringList &views = {})
        : TBaseDezariDocframe(manager, analysis, name, {.Views = views, .Best = false})
    {
        // EditFilter is bound to the scan code, which leaves just the caption and the data for the
        // filter bar to pass.
        UseFilters(filters, std::bind_front(EditFilter, analysis));
        SetHistoryCaption(tr("Details"));
        View().OnGetURL = [this] { return focusedUrl(); };
        AddNotice(m_notice);
    }

    void addScanPanel() { SetScanPanel(m_panel = new TScanPanel(Scan())); }

    // The cast holds because CreateNewBuildReportThread makes no other type. A report must be
    // shown, as Shown() is dereferenced without a test.
    const TLinkReport &report() const { return static_cast<const TDezariBuildLinksReportThread &>(*Shown()).Report; }
    std::shared_ptr<const TLinks> links() const { return report().View->Links; } // dialogs keep them, whatever is built meanwhile

    // The table's key at the current level is the index in View->Rows. Without a focus a default
    // row is returned, and callers check its fields before use.
    TLinkRow focusedRow() const
    {
        zqTreeTable::ITreeTable &table = *Shown()->Table;
        return table.LocateFocused() ? report().View->Rows[size_t(table.Key(table.Level()))] : TLinkRow();
    }

private:
    QString focusedUrl() const
    {
        zqStSkinTree::TTree &tree = View().Tree();
        const zqStSkinTree::TNode *const node = tree.GetNodeFocused();
        if (!node)
            return {};
        // The link in the focused column wins, then the one in the first column.
        for (const int column : {tree.currentIndex().column(), 0}) {
            if (const QString url = tree.Items().cell(*node, column).link; !url.isEmpty())
                return url;
        }
        const TLinkRow row = focusedRow();
        if (row.Site >= 0 && tree.Items().cell(*node, 0).text == links()->Sites[row.Site])
            return "http://" + links()->Sites[row.Site];
        return row.Parent >= 0 ? links()->Urls.value(row.Url) : QString();
    }

    std::shared_ptr<TReportThread> CreateNewBuildReportThread() override
    {
        // The shown report goes along so that a partial build can reuse its links. The first build
        // gets an empty one.
        return std::make_shared<TDezariBuildLinksReportThread>(Scan(), Shown() ? report() : TLinkReport(), Filter().Data);
    }

    void ReportShown() override
    {
        using zqStSkinCtrls::Notice;
        // The bar is hidden first, or the notice of the previous report would stay when neither
        // case applies. A table cut short is told before missing engines, as the bar holds one
        // notice.
        m_notice->hide();
        if (report().IsCut())
            m_notice->tell(Notice::Information, tr("These are the first %1 rows. All are shown when the scan has ended.").arg(JXSEDlg::FormatIntValue(TLinkReport::MostRowsWhileScanning)));
        else if (const QString engines = report().NotScanned(); !engines.isEmpty())
            m_notice->tell(Notice::Warning, tr("The last scan lacks answers from %1. Sites that link to your competitors may be missing.").arg(engines));
    }

    QString NotScanned() const override { return report().NotScanned(); }
    QString FilterName() const override { return report().View->IsFiltered ? Filter().Name : QString(); }

    void ScanTaskChanged(const JXSEJobCmn::TSEWorkProgressDetailRecord &task) override
    {
        TBaseDezariDocframe::ScanTaskChanged(task);
        if (Shown() && !m_panel)
            Shown()->Table->Repaint();
    }

    void DoAdditionalEnableDisableSomeControls(bool enable) override
    {
        // Disabling the controls starts the panel's display and enabling them ends it.
        if (m_panel)
            enable ? m_panel->End() : m_panel->Begin();
    }

    zqStSkinCtrls::NoticeBar *const m_notice = zqStSkinCtrls::notice(zqStSkinCtrls::Notice::Information, {});
    TScanPanel *m_panel = nullptr; // without it the report's own cells tell how far the scan is
};

class TAdvancedAnalysisDocframe : public TLinksDocframe
{
public:
    explicit TAdvancedAnalysisDocframe(TReportManagerFrame &manager)
        : TLinksDocframe(manager, scanLinkingPages, "DezariAdvancedAnalysisReport", "DezariAdvancedAnalysis_Filter_")
    {
        View().Tree().setItemsExpandable(true); // a site's pages are behind its arrow, its details behind a double click
        View().Tree().setRootIsDecorated(true);
        View().Tree().setExpandsOnDoubleClick(false);
        // The pointer returned by links() lives until the whole call ends, so the links stay valid
        // while the dialog is open even if a new report replaces the shown one. The competitor is
        // 0 because the dialog does not use it for the project's own pages.
        AddHistoryAction(tr("Pages linking to your site"), [this] { ShowLinkDetails(Plugin(), GetProjectGlobalId(Store), *links(), focusedRow().Site, 0); });
    }
};

class TCompAdvAnDocframe : public TLinksDocframe
{
public:
    explicit TCompAdvAnDocframe(TReportManagerFrame &manager)
        : TLinksDocframe(manager, scanLinkingSites, "DezariCompAdvAnReport", "DezariCompAdvAn_Filter_", {tr("Summary"), tr("Details")})
    {
        addScanPanel();
        AddHistoryAction(tr("Link details"), [this] {
            // A row without a site, or no focus, falls back to the first row, so the action needs
            // a report that has rows.
            const TLinkRow row = focusedRow().Site < 0 ? report().View->Rows.front() : focusedRow();
            const int column = Shown()->Table->FocusedColumn().value_or(0);
            // A competitor's column is numbered with its phrase id. A focus in such a column opens
            // that competitor, and elsewhere the row's own one is taken.
            ShowLinkDetails(Plugin(), GetProjectGlobalId(Store), *links(), row.Site, Record().PhraseIds.contains(column) ? column : row.Phrase);
        });
    }
};

class TTextAnalysisDocframe : public TLinksDocframe
{
public:
    explicit TTextAnalysisDocframe(TReportManagerFrame &manager)
        : TLinksDocframe(manager, scanLinkTexts, "DezariTextAnalysisReport", "DezariTextAnalysis_Filter_",
                         {tr("Summary by phrase"), tr("Word usage"), tr("By referrer"), tr("By page"), tr("By phrase")})
    {
        addScanPanel();
        const auto show = [this] {
            // As with the link details, a focus without a text falls back to the first row.
            const TLinkRow row = focusedRow().Text < 0 ? report().View->Rows.front() : focusedRow();
            ShowTextHistory(Plugin(), *links(), row.Text, row.Type);
        };
        // The summary by keyword and rows of type ltUnread offer no whole text whose history could
        // be shown.
        const auto hasPhrase = [this] { return Shown()->SubType != rtSummaryByKeyword && focusedRow().Type != ltUnread; };
        AddHistoryAction(tr("Text history"), show, {}, hasPhrase);
        // The button is found by its object name, so that name must stay as it is.
        QToolButton *const details = findChild<QToolButton *>("btnHistory");
        // This runs beside the action itself: a click that cannot open the history tells why.
        connect(details, &QToolButton::clicked, this, [this, details, hasPhrase] {
            if (Shown() && !hasPhrase())
                QToolTip::showText(details->mapToGlobal(QPoint()), tr("Only whole link texts have a history."), details);
        });
    }

    // Link texts are scanned in two stages, so a dialog first lets the user choose whose errors to
    // see.
    void ErrorScan() override { ShowTextScanErrors(*Scan()); }
};

} // namespace

// extern "C" keeps the name unmangled, so it can be looked up as text. It equals the name that the
// tab's constructor passes on, here and in the two functions below, and the two should change
// together.
extern "C" TBaseDocframe *DezariAdvancedAnalysisReport(TReportManagerFrame &manager)
{
    return new TAdvancedAnalysisDocframe(manager);
}

extern "C" TBaseDocframe *DezariCompAdvAnReport(TReportManagerFrame &manager)
{
    return new TCompAdvAnDocframe(manager);
}

extern "C" TBaseDocframe *DezariTextAnalysisReport(TReportManagerFrame &manager)
{
    return new TTextAnalysisDocframe(manager);
}

} // namespace Refreports
