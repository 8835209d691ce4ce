// The page "Ranking score", and its dialog that tells how a site's score is made up.
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSEBaseDlg/HistoryBaseForm.h"
#include "JXSECmn/Tools.h"
#include "Posicore/reports/RankDocframe.h"
#include "Posicore/reports/ScoreTables.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "jxReportTree/Sources.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlDecode.h"
#include "zqStSkinCtrls/Blocks.h"

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace zqStSkinCtrls;
using zqTreeTable::ITreeTable;

namespace Posicore {
namespace {

// Shows how the score of one competitor at a time is made up, and prints that table. It keeps
// references to the window and the score data, so both must outlive it.
class THistoryDlg6 : public THistoryBaseForm
{
public:
    THistoryDlg6(TBaseForm &window, const TScoreData &data, int site, const QString &layout)
        : THistoryBaseForm(window, {.Caption = tr("Score details for competition"), .SettingsName = "ZaraziScoreDetails", .HelpContext = 4010}),
          m_window(window), m_data(data), m_layout(layout)
    {
        // Each entry carries its site's id, so sorting by name below doesn't break the link to the
        // data.
        for (const TPhrase &each : data.Selection().Competitors)
            m_sites->addItem(each.Text, each.Id);
        m_sites->model()->sort(0);
        // A site that isn't in the list, such as 0 for no focus, gives -1 and so selects the first
        // entry.
        m_sites->setCurrentIndex(qMax(0, m_sites->findData(site)));
        SetControls(form({{tr("&Competition:"), m_sites}}));
        // Connected only after the list is filled and set, since both would otherwise build tables
        // already. The first table is therefore built by hand.
        connect(m_sites, &QComboBox::currentIndexChanged, this, [this] { buildTable(); });
        buildTable();
    }

private:
    void buildTable()
    {
        // Takes the old table off the tree before the next assignment replaces it.
        if (m_table)
            m_table->Bind(nullptr);
        m_table = BuildScoreDetails(m_data, m_sites->currentData().toInt());
        m_table->SetLayout(m_layout);
        m_table->Bind(&Tree());
        m_table->SortSaved();
        CheckTreeReportState(tr("Point at a score to see how it is made up."));
    }

    Ref<IInterface> CreateJXReport() override
    {
        const auto report = NewJXReport("tree");
        // Either object may be missing when the report engine isn't there, so both are checked
        // before use.
        const auto source = query<jxReportTree::IreportDataSourceTree>(NewJXReportDS(jxReportTree::IreportDataSourceTree::iid));
        if (!report || !source)
            throw Exception(tr("The report engine is not installed."));
        // The report's texts follow the language of the project, while tr() above serves the
        // program's own messages.
        const TLocalize language = LocalizeInit(m_window.GetLocalProjectId());
        const QString site = m_sites->currentText(), link = zqScanUtils::FormatUrlWW(zqScanUtils::WRestoreUrlA(m_window.GetProjectUrl(), site), site);
        const auto params = report->GetData()->Params();
        params->SetValue("report::localize", ReportsLocalization());
        params->SetValue("report::fullname", "Score details for competition");
        params->SetValue("project::localid", m_window.GetLocalProjectId());
        params->SetValue("report::description", LocalizeW(language, "Score details for '%1'").arg(site));
        // Empty when no find of the last scan is unscored.
        params->SetValue("report::description2", m_data.WhyWithoutScore());
        params->SetValue("report::option_info", QString("<span>" + LocalizeW(language, "Score details<br/> for <b>%1</b>").arg(link) + "</span>"));
        source->SetTree(Tree());
        source->FillAs(report->GetData(), "tree");
        return report;
    }

    TBaseForm &m_window;
    const TScoreData &m_data;
    const QString m_layout;
    QComboBox *const m_sites = named("cbUrls", new QComboBox);
    Ref<ITreeTable> m_table;
};

TZaraziSetup scoreSetup()
{
    // The views have to keep the order of ScoreViewIds, because SubType is the index there.
    TZaraziSetup setup{.Page = {.HelpContext = 4010, .SettingsName = ReportKey(repScore), .NoDataPage = "Templates/Zarazi/ZaraziScoreReport.htm",
        .Views = {tr("Summary"), tr("Score by SE"), tr("Score by keyword"), tr("Details by SE"), tr("Details by keyword")},
        .Chart = true, .ReportId = "TreeAndChart", .FullName = "Ranking Score Overview"}};
    setup.Editor = {.se = true, .keyword = true, .competition = true, .scan = true, .score = true, .SeLocation = true, .Mirror = true,
        .ScanFirst = true, .SpecShow = true, .Header = tr("Set up a profile to monitor your rankings"),
        .Info = tr("Set up or edit a ranking profile to be run when you check your rankings"), .ScanHelpContext = 4012};
    return setup;
}

// The page has two trees: the report's own and a scan panel that is filled while a scan runs.
// BuildView() makes the report table, and ReportShown() then sorts it, fills or repaints the panel
// and updates the notice about missing totals.
class TZaraziScoreRateFrame : public TRankDocframe
{
public:
    explicit TZaraziScoreRateFrame(TReportManagerFrame &manager) : TRankDocframe(manager, scoreSetup())
    {
        AddNotice(m_noTotal);
        m_noTotal->hide();
        m_scanTree->setFrameShape(QFrame::NoFrame);
        View().Tree().setSelectionBehavior(QAbstractItemView::SelectItems); // a column may be a site
        SetScanPanel(m_scanTree);
        // The focus is read when the action runs. Without a focused site the dialog starts with
        // its first entry. Its columns are saved apart from those of the page.
        AddHistoryAction(tr("Score details"), [this] { THistoryDlg6(Plugin(), Data<TScoreData>(), focused().Site, Ui() + "\\Detail").Go(); });
        AddHistoryAction(tr("Competition history"), [this] { ShowHistory(hkCompetition, {focused().Engine, focused().Keyword}); });
    }

private:
    struct TFocus // 0: none
    {
        int Site = 0, Engine = 0, Keyword = 0;
    };

    std::shared_ptr<TComparedScans> NewData() const override { return std::make_shared<TScoreData>(Project(), Selection()); }
    void BuildChart(PlotwiseImpl::TXChart &chart) override { BuildScoreChart(Data<TScoreData>(), chart); }

    Ref<jxReport::IjxReport> CreateJXReport() override
    {
        // The base class makes the report; only the remarks on missing scores are added to its
        // parameters.
        const auto report = TRankDocframe::CreateJXReport();
        TellWhatScoresLack(*report->GetData()->Params(), Data<TScoreData>());
        return report;
    }

    void BuildView(TReportThread &view) override
    {
        // A full build comes with new data, so the scan table, which reads the old, is taken off
        // its tree and released. A partial build keeps it. The exchange clears the member, while
        // its temporary result holds the table until Bind() is done.
        if (!view.Partial && m_scanTable)
            std::exchange(m_scanTable, {})->Bind(nullptr); // its data has gone
        view.Table = BuildScoreTable(Data<TScoreData>(), view.SubType);
        view.Table->SetLayout(ColumnsKey(ScoreViewIds[view.SubType].mid(1)));
    }

    void ReportShown() override
    {
        // The summary is left in the order in which it was built.
        if (Shown()->SubType != svSummary)
            Shown()->Table->SortSaved();
        // Made once, on the first showing during a scan, and only repainted afterwards. It also
        // stays when the scan has ended, until a full build removes it.
        if (IsScanning() && !m_scanTable) {
            m_scanTable = BuildScoreScanTable(Data<TScoreData>());
            m_scanTable->SetLayout(ColumnsKey("scan"));
            m_scanTable->Bind(m_scanTree);
            m_scanTable->SortSaved();
        } else if (m_scanTable) {
            m_scanTable->Repaint();
        }
        const QString why = Data<TScoreData>().WhyWithoutScore();
        m_noTotal->tell(Notice::Information, plain(why + ' ' + tr("You can change the formula in the profile.")));
        // The text above is set even without a reason, as the notice is then hidden anyway.
        m_noTotal->setVisible(!why.isEmpty());
        TRankDocframe::ReportShown();
    }

    void DoReportDataChange() override
    {
        // The notice speaks of the data that is about to change. ReportShown() brings it back if
        // it still applies.
        m_noTotal->hide();
        TRankDocframe::DoReportDataChange();
    }

    // Translates the focused cell into ids. The two detailed views are trees with sites on the top
    // level, and in the others the column tells the site.
    TFocus focused() const
    {
        ITreeTable &table = *Shown()->Table;
        const int view = Shown()->SubType;
        if (!table.LocateFocused())
            return {};
        const bool isDetailed = view == svDetSe || view == svDetKey;
        const int site = isDetailed ? table.Key(0) : table.FocusedColumn().value_or(0);
        // The summary and the site lines of a detailed view stand for all engines or keywords,
        // hence 0.
        const int row = view == svSummary || (isDetailed && table.Level() == 0) ? 0 : table.Key(table.Level());
        // The row is an engine in the views by engine and a keyword in the rest. In the details by
        // keyword, keyword 9 below site 4 gives {4, 0, 9}; in the summary both are 0.
        return view == svBySe || view == svDetSe ? TFocus{site, row, 0} : TFocus{site, 0, row};
    }

    // Created along with the members, so that the constructor's body can already place the notice
    // and the tree.
    NoticeBar *const m_noTotal = named("pnNoTotal", notice(Notice::Information, {}));
    zqStSkinTree::TTree *const m_scanTree = named("ScanRep", new zqStSkinTree::TTree);
    Ref<ITreeTable> m_scanTable;
};

} // namespace
} // namespace Posicore

// Stands outside the namespace, hence the qualified class name; the caller receives a new frame.
extern "C" TBaseDocframe *ZaraziScoreRateReport(TReportManagerFrame &manager)
{
    return new Posicore::TZaraziScoreRateFrame(manager);
}
