// The pages "My rankings" and "Competitors' rankings".
#include "JXSEBaseDlg/BaseForm.h"
#include "Posicore/history/AdvancedHistory.h"
#include "Posicore/reports/CsvExport.h"
#include "Posicore/reports/RankDocframe.h"
#include "Posicore/reports/RankTables.h"
#include "Posicore/scan/Online.h"
#include "Posicore/scan/uVisitorAct.h"
#include "zqdlgs/Dialogs.h"

using namespace JXSEBaseDlg;
using namespace zqStSkinCtrls;

namespace Posicore {
namespace {

// Edits the conditions of one filter, which belongs to the caller and is passed by reference.
class TZaraziFilterDlg : public zqdlgs::TdlgSimple3
{
public:
    explicit TZaraziFilterDlg(TRankFilter &filter) : TdlgSimple3(tr("Filtered results settings"), {}, 4005)
    {
        setWindowTitle(tr("Filter (%1)").arg(filter.Name));
        QGridLayout *numbers = new QGridLayout, *groups = new QGridLayout;
        addTest(*numbers, 0, filter.Page, tr("Page:"), 100, {"cb4", "ed0", "ed3"});
        addTest(*numbers, 1, filter.Position, tr("Position:"), 1000, {"cb5", "ed1", "ed4"});
        numbers->setRowStretch(2, 1);
        groups->addWidget(group(tr("Pages"), column({named("cb0", editor(filter.Ranked, tr("Ranked"))),
            named("cb1", editor(filter.NotRanked, tr("Not ranked (not scanned or not found)")))})), 0, 0);
        groups->addWidget(group(tr("Page status changes"), column({named("cb2", editor(filter.Added, tr("New"))),
            named("cb3", editor(filter.Dropped, tr("Dropped")))})), 0, 1);
        groups->addWidget(group(tr("Page and position"), numbers), 1, 0);
        groups->addWidget(group(tr("Position changes"), column({named("cb6", editor(filter.MovedUp, tr("Moved Up"))),
            named("cb7", editor(filter.MovedDown, tr("Moved Down"))), named("cb8", editor(filter.Unchanged, tr("Not changed")))})), 1, 1);
        QWidget *conditions = panel(fill(groups));
        // A filter with a negative Id can be looked at here, but its conditions are disabled.
        conditions->setEnabled(filter.Id >= 0);
        setContent(column({conditions, text(tr("Use filters to customize your ranking report, e.g. select Position < 11 to see pages that are in the "
                                               "top-10 results only. A result is shown when it meets any of the conditions."), "gray_text")}));
    }

private:
    // Adds one line to the grid: check box, comparison, number. The object names come in the same
    // order. The check box is made last because it takes the other two as the widgets to enable.
    static void addTest(QGridLayout &grid, int line, TNumberTest &test, const QString &label, int most, std::array<const char *, 3> names)
    {
        using enum TNumberTest::Operator;
        // Changes the caller's filter at once, before the dialog is accepted. With a limit of 100,
        // a value of 0 becomes 1 and 250 becomes 100.
        test.Value = std::clamp(test.Value, 1, most);
        QWidget *comparison = named(names[1], choice(test.Comparison, {{"<", Less}, {">", Greater}, {"<=", AtMost}, {">=", AtLeast}, {"=", Equal}, {"<>", Unequal}}));
        QWidget *value = named(names[2], editor(test.Value, 1, most));
        grid.addWidget(named(names[0], enables(editor(test.On, label), {comparison, value})), line, 0);
        grid.addWidget(comparison, line, 1);
        grid.addWidget(value, line, 2);
    }
};

// What both ranking pages share: the views, the filter dialog, the export and the way from a
// focused row to its history or cached page. BuildView() replaces m_built for each view, and the
// focus helpers read from it, so they describe the table built last. The derived classes add their
// own history actions first and then call AddClosingActions().
class TRateFrame : public TRankDocframe
{
protected:
    TRateFrame(TReportManagerFrame &manager, TZaraziSetup setup, int report) : TRankDocframe(manager, completed(std::move(setup), report))
    {
        View().Tree().setSelectionBehavior(QAbstractItemView::SelectItems);
        UseFilters([](TRankFilter &filter) { return TZaraziFilterDlg(filter).exec() == QDialog::Accepted; });
    }

    TCmpData Focused() const { return m_built.Focused(); }
    // Empty as long as no table has been built, which then matches no column in ReportDblClick().
    std::optional<int> FocusedColumn() const { return m_built.Table ? m_built.Table->FocusedColumn() : std::nullopt; }

    // Opens a history for the focused row. Rows that stand for a whole page, engine or keyword
    // lack some of the ids, so a matching detailed row may have to be found first.
    void ShowFocusedHistory(THistoryKind kind)
    {
        TCmpData row = Focused();
        // With a page, only a missing keyword calls for a search; without one, only the page
        // history does. A row with Url 7 and Keyword 0 is searched for, one with Url 7 and Keyword
        // 3 is used as it is.
        if (row.Url ? !row.Keyword : kind == hkPage) { // a whole page: a query that found it; a whole keyword or engine: one of its pages
            const TCmpDataArr &all = Data<TRankData>().All();
            // An id of 0 in the focused row matches anything, but the row found must have a page.
            // For engine 2 alone, this gives the first row of engine 2 that has one.
            const auto found = std::ranges::find_if(all, [&](const TCmpData &each) {
                return each.Url && (!row.Url || each.Url == row.Url) && (!row.Engine || each.Engine == row.Engine)
                    && (!row.Keyword || each.Keyword == row.Keyword);
            });
            row = found == all.end() ? row : *found;
        }
        // The report and the history number their pages separately, so the id is turned into the
        // address here and looked up again in the history's own list.
        const QString page = Data<TRankData>().Urls().getWideById(row.Url);
        if (const TRankHistory *history = History())
            ShowHistory(kind, {row.Engine, row.Keyword, kind == hkPage ? history->Urls.Locate(page) : row.Site});
    }

    // Adds the actions that end the list on both pages, so the constructors call it after their
    // own.
    void AddClosingActions(const QString &cacheCaption)
    {
        named("aExportCsv", AddHistoryAction(tr("Advanced export to CSV"), [this] { exportCsv(); }, "ranking/history_advanced"));
        AddHistoryAction({});
        // Copies the caption, because the action runs long after this method has returned. The
        // focused row is read only at that time.
        const auto showCache = [this, cacheCaption] {
            const TCmpData row = Focused();
            ShowCache(cacheCaption, row.Engine, row.Keyword, row.Current.Page, row.Current.Day);
        };
        // A cached page belongs to one query, so the row needs both an engine and a keyword; a row
        // for a whole engine or keyword doesn't qualify.
        named("aCache", AddHistoryAction(tr("View cached results"), showCache, "ranking/cache", [this] { return Focused().Engine && Focused().Keyword; }));
    }

    void ReportDblClick() override
    {
        if (FocusedColumn() == colCompetition)
            return ShowFocusedHistory(hkCompetition);
        if (FocusedColumn() == colUrl)
            return ShowFocusedHistory(hkPage);
        TRankDocframe::ReportDblClick();
    }

private:
    // Static because it runs while the arguments for the base constructor are made, before there
    // is an object to use. It fills in what is the same on both pages.
    static TZaraziSetup completed(TZaraziSetup setup, int report)
    {
        // TRankView is the index, so the captions must keep the order of that enumeration.
        const QString captions[] = {tr("Summary by SE"), tr("Summary by keyword"), tr("By SE"), tr("By keyword"), tr("By page")};
        // Captions and ids grow together in the order of RankViews(). BuildView() finds its view
        // by the same order, so a view left out here would shift the later ones.
        for (const TRankView view : RankViews(report)) {
            setup.Page.Views += captions[view];
            setup.ViewIds += RankViewId(view);
        }
        setup.Page.SummaryCaption = tr("Ranking change summary:");
        auto &editor = setup.Editor;
        editor.se = editor.keyword = editor.scan = editor.SeLocation = editor.SpecShow = editor.SpecImage = true;
        editor.Header = tr("Set up a profile to monitor your rankings");
        editor.Info = tr("Set up or edit a ranking profile to be run when you check your rankings");
        return setup;
    }

    std::shared_ptr<TComparedScans> NewData() const override { return std::make_shared<TRankData>(Project(), Selection()); }

    void BuildView(TReportThread &view) override
    {
        const TRankData &data = Data<TRankData>();
        // SubType is a place in the list of this report's views, not a TRankView itself. The
        // report comes from the loaded data's selection, the one that the table is built for.
        const TRankView kind = RankViews(data.Selection().Report)[view.SubType];
        // The columns are kept under the view's id without its first character.
        m_built = BuildRankTable(data, kind, Filter(), ColumnsKey(RankViewId(kind).mid(1)));
        view.Table = m_built.Table;
        SetSummary(view, m_built.Summary);
        // The page view can only list pages that were found. While a scan runs, an empty one shows
        // the scan's template; with scan dates but no page at all, it says that nothing was found.
        // The other views keep their default.
        if (kind == rvByUrl && view.ScanRunning) {
            view.NoDataType = ndtCustomMessage;
            view.CustomMessageFile = "Templates/ScanReport.htm";
        } else if (kind == rvByUrl && !view.Dates.isEmpty() && data.Urls().getCount() == 0) {
            view.NoDataType = ndtNothingFound;
        }
    }

    void exportCsv()
    {
        ForgetHistory(); // both hold all days
        TExportData data;
        // The loader has its own copies of the store and the selection but fills the local data by
        // reference, so that must outlive the call. Without success no export dialog opens.
        if (ReportLock([&data, store = Project(), selection = Selection()](std::stop_token stop) { data = LoadExportData(store, selection, stop); }))
            ShowAdvCsvExport(this, data, Ui());
    }

    TRankTable m_built;
};

// The own site's page. Beyond the shared part it offers page and advanced histories, and it builds
// the report again when visit figures may have changed.
class TZaraziMySiteRateFrame : public TRateFrame
{
public:
    explicit TZaraziMySiteRateFrame(TReportManagerFrame &manager)
        : TRateFrame(manager,
              {.Page = {.HelpContext = 4006, .SettingsName = ReportKey(repMySite), .NoDataPage = "Templates/Zarazi/ZaraziMySiteReport.htm",
                   .ReportId = "RK12", .FullName = "Ranking Analysis"},
                  .Editor = {.stat = true, .ScanFirst = true, .ScanDomain = true, .ScanSubDomain = true}},
              repMySite)
    {
        View().setProperty("helpContext", 4206);
        named("aHistory0", AddHistoryAction(tr("Changes history"), [this] { ShowFocusedHistory(hkMySite); }));
        named("aHistory1", AddHistoryAction(tr("Changes history for page"), [this] { ShowFocusedHistory(hkPage); }));
        named("aHistory2", AddHistoryAction(tr("Competition history"), [this] { ShowFocusedHistory(hkCompetition); }));
        AddHistoryAction({});
        named("aHistoryExt", AddHistoryAction(tr("Advanced history"), [this] { showAdvancedHistory(); }, "ranking/history_advanced"));
        AddClosingActions(tr("Site rankings cache"));
        // The answer may come while the sender is still at work, so the update is queued and runs
        // later from the event loop. With this frame as its context, a queued call is discarded if
        // the frame is destroyed first.
        m_services = {"notify.services", [this](const auto &, int code, const QVariant &) {
                          if (code == VisitorOfferAnswered)
                              QMetaObject::invokeMethod(this, [this] { showVisitsAnew(); }, Qt::QueuedConnection);
                      }};
    }

private:
    void ProfileEdited(const Posiprofile::TProfEditResult &result) override
    {
        if (result.importedVisits.isEmpty())
            return;
        // The visits are stored before the report is built again, so that the new rows can show
        // them.
        SetKeysVisits(Project(), result.importedVisits);
        showVisitsAnew();
    }

    // Does nothing unless a report is shown and its profile asks for visits; otherwise no column
    // depends on them.
    void showVisitsAnew()
    {
        if (Shown() && TExtraData(Selection()).IsCheckVisit)
            BuildReportPartial();
    }

    void showAdvancedHistory()
    {
        // Takes the selection of the loaded data, so that it fits the report on the page. Without
        // a history nothing opens.
        if (const TRankHistory *history = History())
            ShowAdvancedHistory(Plugin(), Ui(), Data().Selection(), *history);
    }

    core::Subscription m_services;
};

// The competitors' page. Its changes history is that of the focused row's site, since
// ShowFocusedHistory() passes the site for every kind but hkPage.
class TZaraziCompRateFrame : public TRateFrame
{
public:
    explicit TZaraziCompRateFrame(TReportManagerFrame &manager)
        : TRateFrame(manager,
              {.Page = {.HelpContext = 4008, .SettingsName = ReportKey(repCompetitors), .NoDataPage = "Templates/Zarazi/ZaraziCompetitionReport.htm",
                   .ReportId = "RK13", .FullName = "Competitors Ranking Analysis"},
                  .Editor = {.competition = true, .Mirror = true, .ScanHelpContext = 4012}},
              repCompetitors)
    {
        View().setProperty("helpContext", 4208);
        named("aHistory4", AddHistoryAction(tr("Changes history"), [this] { ShowFocusedHistory(hkCompetitor); }));
        named("aHistory5", AddHistoryAction(tr("Competition history"), [this] { ShowFocusedHistory(hkCompetition); }));
        AddHistoryAction({});
        AddClosingActions(tr("Competitors' rankings cache"));
    }
};

} // namespace

// C linkage keeps the plain function name, without the namespace or parameters in it. The caller
// receives a new frame.
extern "C" TBaseDocframe *ZaraziMySiteRateReport(TReportManagerFrame &manager)
{
    return new TZaraziMySiteRateFrame(manager);
}

extern "C" TBaseDocframe *ZaraziCompRateReport(TReportManagerFrame &manager)
{
    return new TZaraziCompRateFrame(manager);
}

} // namespace Posicore
