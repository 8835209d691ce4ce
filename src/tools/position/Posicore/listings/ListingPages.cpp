// The tabs "Indexed pages", "Competitors' indexation" and "SE result snippets".
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSECmn/Projects.h"
#include "JXSECmn/Tools.h"
#include "Posicore/listings/ListingHistory.h"
#include "Posicore/listings/Listings.h"
#include "Posicore/reports/RankDocframe.h"
#include "core/Log.h"
#include "zqTreeTable/uTreeTable.h"
#include <QMessageBox>

using namespace JXSEBaseDlg;
using namespace JXSECmn;

namespace Posicore {
namespace {

// The revision that CheckSEDataDBRevision() must confirm before indexed pages or competitors may
// be scanned.
constexpr int leastKnowledgeRevision = 491;

// Common base of the three tabs. It holds back scans and the profile manager when the knowledge
// base is too old, supplies TListingData and turns it into the table of a view; the subclasses add
// their settings, history actions and extras.
class TListingDocframe : public TRankDocframe
{
public:
    using TRankDocframe::TRankDocframe;

    void StartScan() override
    {
        // Checked before the base class starts anything. Here the refusal is thrown for the caller
        // to handle, while ShowProfileManager() displays it and returns normally.
        if (const QString refusal = knowledgeProblem(); !refusal.isEmpty())
            throw Exception(refusal);
        TRankDocframe::StartScan();
    }

    void ShowProfileManager() override
    {
        if (const QString refusal = knowledgeProblem(); !refusal.isEmpty())
            QMessageBox::warning(this, tr("Warning"), refusal);
        else
            TRankDocframe::ShowProfileManager();
    }

protected:
    const TListingData &listings() const { return Data<TListingData>(); }
    // Copies the project and the selection at each call; only Window is a reference. As a
    // temporary argument the result lasts until the modal dialog returns, which countsOf() relies
    // on.
    THistorySource source() const { return {Plugin(), Project(), Selection(), Ui()}; }
    // LocateFocused() has to come first, since it puts the table on the row whose key is read.
    // Without a focused row the result is 0, and a dialog that lacks this choice begins with its
    // first one.
    int focusedKey() const { return Shown()->Table->LocateFocused() ? Shown()->Table->Key(0) : 0; }

private:
    // An empty text means go ahead. Snippets return before the revision is looked at.
    QString knowledgeProblem() const
    {
        if (Selection().Report == repSnippets || CheckSEDataDBRevision(leastKnowledgeRevision))
            return {};
        return tr("The knowledge base is out of date. Please update it to check which pages and sites are indexed by the search engines.");
    }

    std::shared_ptr<TComparedScans> NewData() const override { return std::make_shared<TListingData>(Project(), Selection()); }

    void BuildView(TReportThread &view) override
    {
        // A tab with two views keeps separate columns under "se" and "phrase"; a tab without Views
        // has a single layout.
        const QString layout = Setup().Views.isEmpty() ? QString() : view.SubType == rtBySE ? u"se"_qs : u"phrase"_qs;
        const TListingTable made = BuildListingTable(listings(), view.SubType, ColumnsKey(layout));
        view.Table = made.Table;
        view.Counters = made.Summary;
        // A running scan takes precedence over stored dates. With neither, NoDataType keeps the
        // value it had.
        if (view.ScanRunning || !view.Dates.isEmpty())
            view.NoDataType = view.ScanRunning ? ndtFirstPhaseScan : ndtForThisReportType;
    }
};

class TZaraziIdxMySiteDocframe : public TListingDocframe
{
public:
    explicit TZaraziIdxMySiteDocframe(TReportManagerFrame &manager)
        : TListingDocframe(manager, {.Page = {.ReportKind = -7102, .HelpContext = 4007, .SettingsName = ReportKey(repIndexed),
                                              .NoDataPage = "Templates/Zarazi/ZaraziIdxMySiteReport.htm", .Best = false},
                                     .Editor = {.se = true, .Header = tr("Set up a profile for indexed pages overview"),
                                                .Info = tr("Set up or edit a profile for indexed pages overview")}})
    {
        // Runs at the click, so it takes the pages and the focus of that moment. The dialog reads
        // the focused key as an index into ListedUrls().
        AddHistoryAction(tr("Page indexation history"), [this] { ShowZaraziIdxMySiteHistorySubReport(source(), ListedUrls(listings()), focusedKey()); });
    }

private:
    // Shows the hint once: a missing "ShowMsg" counts as true, and false is stored before the
    // message comes up.
    void PrepareScan(TScaner &) override
    {
        const QString key = Setup().SettingsName.chopped(1);
        if (!reg_GetBool(key, "ShowMsg", true))
            return;
        reg_SetBool(key, "ShowMsg", false);
        Plugin().ShowMsg(tr("Most search engines (incl. Google) can show the total number of indexed pages that exceeds 1000, but they only "
                            "serve up to 1000 first results for any query, including indexed pages."), core::LogInformation);
    }
};

// Unlike the other two tabs, this one asks for a chart, which BuildChart() draws, and doesn't
// switch Best off.
class TZaraziIdxCompDocframe : public TListingDocframe
{
public:
    explicit TZaraziIdxCompDocframe(TReportManagerFrame &manager)
        : TListingDocframe(manager, {.Page = {.ReportKind = -7002, .HelpContext = 4009, .SettingsName = ReportKey(repCompetitorsIndexed),
                                              .NoDataPage = "Templates/Zarazi/ZaraziIdxCompReport.htm", .Chart = true},
                                     .Editor = {.se = true, .competition = true, .Header = tr("Set up a profile for indexed sites overview"),
                                                .Info = tr("Set up or edit a profile for indexed sites overview")}})
    {
        // The key of a row is taken as the competitor's id here.
        AddHistoryAction(tr("Site indexation history"), [this] { ShowZaraziIdxCompHistorySubReport(source(), focusedKey()); });
        AddHistoryAction(tr("All sites indexation history"), [this] { ShowZaraziIdxCompHistoryChangesSubReport(source()); });
    }

private:
    void BuildChart(PlotwiseImpl::TXChart &chart) override { BuildIndexationChart(listings(), chart); }
};

class TZaraziSnippetsFrame : public TListingDocframe
{
public:
    explicit TZaraziSnippetsFrame(TReportManagerFrame &manager)
        : TListingDocframe(manager, {.Page = {.ReportKind = -8002, .HelpContext = 4013, .SettingsName = ReportKey(repSnippets),
                                              .NoDataPage = "Templates/Zarazi/ZaraziSnippetsReport.htm", .Views = {tr("By SE"), tr("By keyword")},
                                              .Best = false, .ReportId = "RK06", .FullName = "SE result snippets"},
                                     .Editor = {.se = true, .keyword = true, .scan = true, .ScanSubDomain = true, .ScanAdverShow = true,
                                                .Header = tr("Set up a profile to analyze your site's snippets"),
                                                .Info = tr("Set up or edit a ranking profile to analyze site's snippets from SERPs"),
                                                .ScanHelpContext = 4012}})
    {
        View().Tree().setRowAutoHeight(true);
        // The history action needs a column as well as a row, so single cells can be selected.
        View().Tree().setSelectionBehavior(QAbstractItemView::SelectItems);
        AddHistoryAction(tr("Changes history"), [this] {
            // The two views swap roles. By engine, group 3 and column 12 open engine 3 with
            // keyword 12; by keyword, group 12 and column 3 open the same pair. Without a focused
            // column the 0 falls back to the first choice.
            const int group = focusedKey(), column = Shown()->Table->FocusedColumn().value_or(0);
            const bool bySe = Shown()->SubType == rtBySE;
            ShowSnippetHistory(source(), bySe ? group : column, bySe ? column : group);
        });
    }

private:
    // Gives the base's tree when the shown view is also the one to report. Otherwise the report
    // gets a by-keyword table in a tree of its own, and the one on screen stays as it is.
    std::shared_ptr<zqStSkinTree::TTree> ReportTree() const override
    {
        if (!Shown() || ReportedView(listings(), Shown()->SubType) == Shown()->SubType)
            return TListingDocframe::ReportTree();
        const auto table = BuildListingTable(listings(), rtByKeyword, ColumnsKey(u"phrase"_qs)).Table;
        // The deleter holds the table, so the table outlives the tree bound to it: the tree is
        // deleted first, and only then is the captured pointer released.
        const std::shared_ptr<zqStSkinTree::TTree> rows(new zqStSkinTree::TTree, [table](auto *tree) { delete tree; });
        table->Bind(rows.get());
        return rows;
    }
};

} // namespace

// C linkage gives the function an unmangled symbol even inside the namespace, so its name has to
// be unique in the whole program.
extern "C" TBaseDocframe *ZaraziIdxMySiteReport(TReportManagerFrame &manager)
{
    return new TZaraziIdxMySiteDocframe(manager);
}

extern "C" TBaseDocframe *ZaraziIdxCompReport(TReportManagerFrame &manager)
{
    return new TZaraziIdxCompDocframe(manager);
}

extern "C" TBaseDocframe *ZaraziSnippetsReport(TReportManagerFrame &manager)
{
    return new TZaraziSnippetsFrame(manager);
}

} // namespace Posicore
