#include "StatWindow.h"
#include "WorkbookReader.h"
#include "XSvxPack/SvxCharts.h"
#include "framework/contracts/HostMessages.h"
#include "framework/contracts/Hubcfg.h"
#include "jxFactory/Data.h"
#include "modal.h"
#include "platform/system/Files.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include "shoot.h"
#include "zqExport/SaveDlgEx.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqVaxoNav/BackForward.h"
#include <QClipboard>
#include <QListView>
#include <QMenu>
#include <QTemporaryDir>
#include <QToolBar>
#include <gmock/gmock.h>

using namespace zqSTDateFrame;
using namespace std::chrono_literals;
using testing::HasSubstr, testing::Not, testing::StartsWith, zqStSkinTree::TNode, zqStSkinTree::TTree;

namespace {

// Settings, column widths and cached reports live in a database that outlasts the window, so they
// are emptied before open() reads them.
struct Window : testing::Test, StatWindow
{
    static void SetUpTestSuite() { useSkin(); }
    Window()
    {
        platform::Database database = platform::openDatabase("Pomvia.dll");
        for (const QString table : {"REPORTSETTINGS", "COLUMNSIZE", "DATASTORE"})
            platform::execute(database, "DELETE FROM " + table);
        open();
        settle();
    }

    QString report() const { return get<QGroupBox>("ReportSTExGroupBox").title(); }
    std::string status() const { return get<QLabel>("lbStatus").text().toStdString(); }
    // Empty while the viewer is hidden, so finding a text here also proves that the page is
    // visible.
    std::string page() const { return get("StatusHTMLViewer").isVisible() ? get<zqHtmlPreview::HtmlView>("StatusHTMLViewer").html().toStdString() : ""; }
    // Counts rows as they are shown, so the result depends on the current sorting.
    QString cell(int row, int column) const { return table().Items().cell(*table().Root()->shown()[size_t(row)], column).text; }
    // Includes the row of totals, and is 0 while a page covers for the table.
    int rowCount() const { return table().isVisible() ? int(table().Root()->shown().size()) : 0; }
    zqVaxoNav::TBackForward &history() const { return get<zqVaxoNav::TBackForward>("History"); }
    void enter(int row) const
    {
        table().SetNodeFocused(table().Root()->shown()[size_t(row)]);
        QTest::keyClick(&table(), Qt::Key_Return);
        settle();
    }
    PlotwiseImpl::TXChart &chart() const { return get<XSvxPack::TXSvxVisualChart>("VChart").Chart(); }
    // Describes each active series by title, type and number of points: "Average Points 7" is the
    // series Average, drawn as points, with seven of them. The type is the class name without its
    // first two and last six characters.
    QString series() const // that are shown
    {
        QStringList shown;
        for (int i = 0; i < chart().SeriesCount(); ++i) {
            if (const auto &each = chart().Series(i); each.active)
                shown += QString("%1 %2 %3").arg(each.title, QString(each.ClassName()).sliced(2).chopped(6)).arg(each.points.size());
        }
        return shown.join(", ");
    }
    QAction &legend(int entry) const { return *get<QToolBar>("LegendTBXToolbar").actions().at(entry); }
    // Triggers an item in the drop-down menu of a legend button. The using-declaration below is
    // needed because this overload would otherwise hide the ones of the base.
    void choose(int entry, int item) const
    {
        static_cast<QToolButton *>(get<QToolBar>("LegendTBXToolbar").widgetForAction(&legend(entry)))->menu()->actions()[item]->trigger();
    }
    using StatWindow::choose;
    void look(const QString &name) const
    {
        // An animation still running would make the picture differ from run to run.
        get<XSvxPack::TXSvxVisualChart>("VChart").StopAnimation();
        shoot(*window, "statistics-" + name);
    }
    // Registers the handler first, because the message opens the dialog and the file name has to
    // be entered while it runs. The filter is picked by the suffix, which thereby decides the
    // format.
    void exportAs(const QString &fileName) const
    {
        inDialog("", [=](QDialog &dialog) {
            auto &save = dynamic_cast<zqExport::TSaveDialogEx &>(dialog);
            save.CheckBox().setChecked(false);
            save.selectNameFilter(save.nameFilters().filter(QFileInfo(fileName).suffix()).value(0));
            control<QLineEdit>(dialog, "fileNameEdit").setText(fileName);
            dialog.accept();
        });
        platform::sendMessage(platform::handleOf(window), zqVaxoKrnl::WM_REPORTCOMMAND, 3);
        // The file alone is not enough: the wait also lasts until the table is enabled again. A
        // failure here leaves only this helper, not the test.
        ASSERT_TRUE(QTest::qWaitFor([&] { return QFile::exists(fileName) && table().isEnabled(); }, 60'000));
    }
};

TEST_F(Window, BeginsWithThisWeeksSummaryAndComesBackWhereItWas)
{
    EXPECT_EQ(report(), "Traffic Summary");
    // Seven days fill the rows 0 to 6, so the total is in row 7.
    EXPECT_EQ(cell(0, 0) + cell(7, 0), "MondayTotal");
    EXPECT_THAT(status(), HasSubstr("Click 'Refresh' or press F5"));
    EXPECT_EQ(get<QLabel>("lbState").text(), "active/running");
    look("summary");

    choose("Browsers");
    choose(tdMonth, QDate::currentDate());
    table().setColumnWidth(0, 333);
    table().Sort(1, zqStSkinTree::stASC);
    // Sorting moves the browsers, but the total stays last, here and in the descending order
    // below.
    EXPECT_EQ(cell(0, 0) + cell(6, 0), "Samsung InternetTotal");
    click("ShowChartAction");
    close();

    // Without a session the reopened window has to take its report from the cache.
    service.host.CloseSession();
    service.forgetRequests();
    open();
    EXPECT_EQ(report(), "Browsers");
    EXPECT_EQ(table().columnWidth(0), 333);
    EXPECT_EQ(cell(0, 0), "Samsung Internet");
    // The chart was switched off before closing. isVisibleTo asks for the chart's own state,
    // whether or not the window itself is on screen.
    EXPECT_FALSE(get("VChart").isVisibleTo(window));
    table().Sort(0, zqStSkinTree::stDesc);
    EXPECT_EQ(cell(6, 0), "Total");
    table().actions().last()->trigger(); // the order of the answer
    EXPECT_EQ(cell(0, 0), "Chrome");

    choose("Devices");
    EXPECT_THAT(status(), HasSubstr("No cached report found!"));
    EXPECT_THAT(page(), HasSubstr("has not been fetched yet"));
    // Covers everything since the window was reopened: neither the cached report nor the missing
    // one sent a command.
    EXPECT_EQ(service.commands(), "");
    look("not-cached");
    click("RefreshAbortTBXButton"); // logs on
    settle();
    EXPECT_EQ(cell(0, 0), "Device 1");

    service.host.CloseSession();
    choose("Countries");
    EXPECT_THAT(page(), HasSubstr("has not been fetched yet"));
    // Logging on is enough to fetch the report that was waiting; no button is pressed.
    service.logOn();
    settle();
    EXPECT_EQ(cell(0, 0), "United States");
}

TEST_F(Window, ShowsEveryReportWithEachOfItsCharts)
{
    // A second view on the same project, whose requests fill the cache that the window reads.
    Statcore::TStatView view;
    view.SelectProject(project);
    choose(tdMonth, {2025, 2, 1});
    for (const Statcore::TOneReport &each : view.Catalogue.Reports) {
        // Hidden reports are only reached through a link from another report.
        if (each.Hidden)
            continue;
        // Prefers the month, and falls back on the report's default where months are not offered.
        const auto period = each.Periods[Statcore::Month] ? Statcore::Month : Statcore::TPeriod(each.DefaultPeriod);
        Statcore::TReportConfig config{.Period = period, .Date = {2025, 2, 1}};
        for (const int ratio : {0, 1, 2}) { // into the cache, to spare the window's delay
            view.Open(each, config);
            view.ChooseRatio(ratio);
            view.Load();
            // Reports with ratio buttons are requested with 1 and 2, the others with 0 only.
            if (bool(ratio) == bool(each.RatioButtons))
                RequestReport(view.Account, view.Asked());
        }
        const auto values = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
        values->SetValue("report::pomvia_id", each.Code);
        // Names the month even for reports that have none, so the window has to settle on a period
        // itself.
        values->SetValue("period", "month");
        values->SetValue("date::from", config.Date);
        query<core::IFormLayout>(form)->ApplyLayout(values);
        ASSERT_EQ(report(), each.Name);
        ASSERT_GT(rowCount(), 0) << qPrintable(each.Code) << status();
        look("report-" + each.Code);
        for (const char *kind : {"GraphLineBarAction", "GraphPieAction", "GraphBarAction", "GraphPieSummaryAction", "GraphBarSummaryAction"}) {
            // Not every kind of chart fits every report, but a kind that is enabled must show at
            // least one series.
            if (!get<QAction>(kind).isEnabled())
                continue;
            get<QAction>(kind).trigger();
            EXPECT_NE(series(), "") << qPrintable(each.Code) << kind;
        }
    }
}

TEST_F(Window, KeepsWhatIsChosenInTheLegend)
{
    choose(tdWeek, {2025, 2, 12});
    EXPECT_EQ(series(), "Page views Line 7, Visits Line 7, Visitors Line 7");
    // Hides the page views, turns the visits into bars and hides the visitors. The fourth step, on
    // the only series left, must have no effect.
    legend(0).trigger();
    choose(1, 1);
    legend(2).trigger();
    legend(1).trigger(); // the last one stays
    EXPECT_EQ(series(), "Visits Bar 7");
    EXPECT_TRUE(legend(1).isChecked());

    get<QAction>("GraphBarAction").trigger();
    EXPECT_EQ(series(), "Visits Bar 7");
    // This kind shows one series at a time, so choosing the visitors replaces the visits.
    legend(2).trigger();
    EXPECT_EQ(series(), "Visitors Bar 7");
    look("bar");
    get<QAction>("GraphPieAction").trigger();
    // In a pie the first legend entry picks the column through its menu, and later entries stand
    // for the slices, Monday being entry 2.
    choose(0, 1);
    EXPECT_EQ(series(), "Visits Pie 7");
    EXPECT_EQ(legend(2).text(), "Monday");
    legend(2).trigger();
    // The slice is hidden in the data of the visits, which remain a series of seven points.
    EXPECT_FALSE(chart().Series(1).points[0].visible);
    look("pie");
    get<QAction>("GraphBarSummaryAction").trigger();
    // The summary has one bar for each of the three columns, taken from the row of totals.
    EXPECT_EQ(series(), "Total Bar 3");
    // Adds up the three totals of row 7. The thousands separators go first, since toInt() gives 0
    // for a text such as "1,234".
    EXPECT_EQ(chart().title.text, QString("Total: %1.").arg(Statcore::CellText(
        qint64(cell(7, 1).remove(u',').toInt() + cell(7, 2).remove(u',').toInt() + cell(7, 3).remove(u',').toInt()))));
    look("summary-bar");
    get<QAction>("GraphPieSummaryAction").trigger();
    look("summary-pie");

    get<QAction>("GraphLineBarAction").trigger();
    choose("Visits Analysis");
    EXPECT_EQ(series(), "Visits Bar 7, Average Points 7, Maximum Points 7");
    EXPECT_EQ(last()["representation"], "full_analysis");
    history().GoBack();
    // Each kind of chart keeps its own choice: the bars chosen for the line chart survive the
    // other kinds and a visit to another report.
    EXPECT_EQ(series(), "Visits Bar 7");

    get<XSvxPack::TXSvxVisualChart>("VChart").StopAnimation();
    // These settings are shared by all charts, so the original is kept and written back below.
    const XSvxPack::TXSvxSettings shared = XSvxPack::SvxChartSettings();
    XSvxPack::TXSvxSettings changed = shared;
    changed.grids = !changed.grids;
    XSvxPack::SaveChartSettings(changed);
    // Saving other settings brings back the three lines of the beginning instead of the choice
    // made in the legend.
    EXPECT_EQ(series(), "Page views Line 7, Visits Line 7, Visitors Line 7");
    XSvxPack::SaveChartSettings(shared);

    // The values go by column, with the label's first. Page views run from hour 3 to hour 10,
    // which makes 10 - 3 + 1 = 8 points; visits end at 0 and get none; visitors have no limits and
    // keep all 24.
    answerWith({{"min_stat_period", "-1,3,-1"}, {"max_stat_period", "-1,10,0,-1"}});
    choose(tdDay, {2025, 2, 12});
    EXPECT_EQ(series(), "Page views Line 8, Visits Line 0, Visitors Line 24");
    EXPECT_TRUE(chart().Series(0).isFirstUncompleted && chart().Series(0).isLastUncompleted);
    look("partial");

    QList<QStringList> hours;
    for (int hour = 1; hour <= 25; ++hour) // the last is the total
        hours.append({QString::number(hour), hour == 4 ? "" : "7"});
    // The row of hour 4 has no value. Its point has index 3 and must not be drawn, not even as a
    // zero, while the next one is.
    answerWith({{"statistic_html_table_data", OnlineStatistics::packet({"a:string", "b:i4"}, hours)}});
    choose(tdDay, {2025, 2, 13});
    EXPECT_EQ(cell(3, 1), "");
    EXPECT_FALSE(chart().Series(0).points[3].drawn());
    EXPECT_TRUE(chart().Series(0).points[4].drawn());
}

TEST_F(Window, LeadsIntoShorterPeriodsAndOtherReports)
{
    choose(tdYear, {2024, 5, 5});
    // The second row is February, and 2024 is a leap year: 29 days and the total.
    enter(1);
    EXPECT_EQ(rowCount(), 29 + 1);
    enter(28);
    // Row 28 is the 29th, so period, month and day join to "day" + "2" + "29".
    EXPECT_EQ(last()["period"] + last()["date_month"] + last()["date_day"], "day229");

    choose("Transactions by Referring Domain");
    auto &transactions = get<QComboBox>("GroupComboBox");
    // Goes one transaction down and then up again. Each time the linked report must open with the
    // same transaction.
    for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Up}) {
        QTest::keyClick(&transactions, key), settle();
        const QString counted = transactions.currentText();
        enter(0);
        EXPECT_EQ(report() + u' ' + transactions.currentText(), "Transactions by Referring Page " + counted);
        // Returns to the first report, where the next key is meant to work.
        history().GoBack(), settle();
    }

    const auto block = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues(); // of the dashboard
    // The block passes all its values as text, numbers included. Transaction -2 has to come out as
    // Revenue.
    for (const auto &[name, value] : {std::pair{"report::pomvia_id", "231"}, {"page_trans", "-2"}, {"ratio", "0"}})
        block->SetValue(name, value);
    query<core::IFormLayout>(form)->ApplyLayout(block);
    settle();
    EXPECT_EQ(last()["ratio"] + u' ' + transactions.currentText(), "0 Revenue");

    choose("Search Keywords");
    enter(2);
    EXPECT_EQ(report(), "Search Engines of a Phrase");
    EXPECT_EQ(get<QLabel>("HeaderPanel").text(), "Only for: tea & cake");
    // The linked report is normally not listed; it has a node in the list only while it is open.
    const TNode *hidden = list().GetNodeFocused();
    EXPECT_EQ(list().Items().cell(*hidden, 0).text, report());
    look("drilled");
    history().GoBack();
    EXPECT_EQ(report(), "Search Keywords");
    // The row whose link was followed is marked when the user comes back.
    EXPECT_EQ(table().Items().cell(*table().Root()->shown()[2], 0).style, "visited");
    // The node is no longer among the shown ones, but it must still exist, as the pointer is used
    // here.
    EXPECT_EQ(std::ranges::count(hidden->parent()->shown(), hidden), 0);
    history().GoForward();
    EXPECT_EQ(get<QLabel>("HeaderPanel").text(), "Only for: tea & cake");

    query<core::IProjectForm>(form)->SetProject(newTrackedProject());
    settle();
    EXPECT_EQ(report(), "Traffic Summary");
    EXPECT_FALSE(history().CanGoBack());
    // The second project is created right after the first, so its server id is one higher.
    EXPECT_EQ(last()["id_site"].toInt(), project->GetServerId() + 1);
}

TEST_F(Window, OpensNoLinksButThoseToWebPages)
{
    // The hlink column isn't shown but supplies the links of the first one. Three rows try a web
    // address, a file and a script; only the first may become a link.
    answerWith({{"statistic_html_table_data", OnlineStatistics::packet({"a:string", "hlink:string", "b:i4"},
        {{"<b>web", "https://a.test/", "-5"}, {"file", "file:///etc/passwd", "1"}, {"script", "javascript:alert(1)", "1"}})}});
    choose("Referring Pages");
    QString links;
    for (const TNode *row : table().Root()->shown())
        links += table().Items().cell(*row, 0).link.isEmpty() ? u'-' : u'+';
    EXPECT_EQ(links, "+--");
    // Column 1 is the number, since the link column doesn't count. The copied text keeps its minus
    // sign.
    table().setCurrentIndex(table().model()->index(0, 1));
    table().actions().first()->trigger();
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "-5");
}

TEST_F(Window, GoesThroughBatchesRatiosAndTransactions)
{
    choose("Popular Pages");
    EXPECT_FALSE(get("PrevAction").isEnabled());
    // A batch has 50 lines, so 230 make four full batches and a last one of 30, which the menu
    // still calls 201-250.
    click("NextAction"), settle();
    EXPECT_EQ(get("PrevAction").toolTip(), "Previous 50\nShowing: 51-100 of 230");
    EXPECT_EQ(cell(0, 0), "http://www.tea.example/page-51.html");
    look("batches");
    auto &batches = get<QMenu>("SelectBatchTBXPopupMenu");
    // Emitted by hand, because the menu is read here without being popped up.
    Q_EMIT batches.aboutToShow();
    EXPECT_EQ(batches.actions().last()->text(), "Line 201-250");
    batches.actions().last()->trigger(), settle();
    EXPECT_EQ(rowCount(), 30 + 1);
    EXPECT_FALSE(get("NextAction").isEnabled());

    auto &transactions = get<QComboBox>("GroupComboBox");
    choose("Products");
    click("LastAction"), settle();
    QTest::keyClick(&transactions, Qt::Key_Down), settle();
    // Choosing another transaction goes back to the first batch, which counts as 0.
    EXPECT_EQ(last()["batch"] + u' ' + last()["page_trans"], "0 1"); // which may have no more than a few

    choose("Results by Referrer Type");
    EXPECT_EQ(last()["ratio"] + u' ' + transactions.currentText(), "1 Order");
    QTest::keyClick(&transactions, Qt::Key_Down), settle();
    get<zqStSkinCtrls::ViewSwitch>("Ratios").button(1)->click(), settle();
    // Switching the ratio keeps the chosen transaction, number 2, although Revenue stands in the
    // list too.
    EXPECT_EQ(last()["ratio"] + u' ' + last()["page_trans"] + u' ' + transactions.itemText(1), "0 2 Revenue");

    choose("Activity by Month"); // for years only
    // The window held a different period, and has to change to the only one this report knows.
    EXPECT_EQ(last()["period"], "year");
    EXPECT_FALSE(get<Tfrm_MonDate>("DateFrame").PeriodAction(tdWeek)->isEnabled());

    platform::Database projects(core::Storage()->File());
    platform::execute(projects, "DELETE FROM PTRANS WHERE SRV_ID_SITE = :SITE", {{"SITE", project->GetServerId()}});
    // The rows were deleted behind the window's back, so it is told by a message before the next
    // report is chosen.
    platform::sendMessage(platform::handleOf(window), 3021, 3);
    service.forgetRequests();
    choose("Paths to a Transaction");
    EXPECT_THAT(status(), HasSubstr("There is no information"));
    // Without a transaction there is nothing to ask for, so no request may leave.
    EXPECT_EQ(service.commands(), "");
}

TEST_F(Window, ListsFavoritesAndWalksIntoClosedCategories)
{
    const TNode &favorites = *list().Root()->children()[0];
    choose("Visitors Analysis");
    get<QAction>("AddToFavoritesAction").trigger();
    // Reads the first entry anew at each call, because adding and deleting replaces it.
    const auto favorite = [&] { return list().Items().cell(*favorites.shown()[0], 0).text; };
    EXPECT_EQ(favorite(), "Visitors Analysis");
    // The next report lies in a category that is closed. The key has to open it, and the one left
    // behind closes.
    QTest::keyClick(&list(), Qt::Key_Down);
    EXPECT_EQ(report(), "Activity by Hour of Day");
    EXPECT_FALSE(list().Root()->children()[1]->isOpen());
    list().SetNodeFocused(favorites.shown()[0]);
    EXPECT_EQ(report(), "Visitors Analysis");
    get<QAction>("DeleteFromFavoritesAction").trigger();
    // An empty list of favorites shows this hint in place of a report.
    EXPECT_EQ(favorite(), "Right-click a report to add it");
    // When the focused favorite goes, the focus moves to the same report in its own category, so
    // the window keeps showing it.
    EXPECT_EQ(list().GetNodeFocused()->parent(), list().Root()->children()[1]);
    EXPECT_EQ(report(), "Visitors Analysis");

    const QRect systems = list().visualRect(list().Items().index(list().Root()->children()[7]));
    // A click on a category opens it without changing the report.
    QTest::mouseClick(list().viewport(), Qt::LeftButton, {}, systems.center());
    EXPECT_TRUE(list().Root()->children()[7]->isOpen());
    EXPECT_EQ(report(), "Visitors Analysis");

    TNode *below = list().Root()->children()[7]->shown()[0]; // it moves up when the other category closes
    QTest::mouseClick(list().viewport(), Qt::LeftButton, {}, list().visualRect(list().Items().index(below)).center());
    EXPECT_FALSE(list().Root()->children()[1]->isOpen());
    EXPECT_EQ(report(), list().Items().cell(*below, 0).text);
    // Exactly the clicked node is selected, though the rows shifted under the mouse.
    EXPECT_EQ(list().getSelected(), std::vector{below});
}

TEST_F(Window, TellsWhyThereIsNoReport)
{
    // The answer breaks off after 300 bytes. Nothing is cached for this report, so a page takes
    // the place of the table.
    service.next("get_stat", {.cutAfter = 300});
    choose("Browsers");
    EXPECT_EQ(status(), "Unable to load report from server.");
    EXPECT_THAT(page(), HasSubstr("Try again"));

    service.forgetRequests();
    service.next("get_stat", {.delay = 5min});
    click("RefreshAbortTBXButton");
    // Waits until the request has reached the service, so that the second click stops a request
    // under way.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !service.requests().isEmpty(); }, 60'000));
    look("waiting");
    click("RefreshAbortTBXButton");
    // No settle() here: stopping must take effect at once, long before the delayed answer.
    EXPECT_TRUE(isIdle());
    EXPECT_EQ(status(), "Aborted by user.");

    // A complete refresh first, so that the failure after it has an older report to fall back on.
    // The table then stays, with the date of the last success.
    click("RefreshAbortTBXButton"), settle();
    service.next("get_stat", {.http = 503});
    click("RefreshAbortTBXButton"), settle();
    EXPECT_TRUE(rowCount());
    EXPECT_THAT(status(), StartsWith("Unable to load report from server. Report was last refreshed on "));

    answerWith({{"statistic_html_all", "0"}});
    choose("Paid and Organic Search");
    EXPECT_THAT(status(), HasSubstr("Unable to load report \"251\""));
    EXPECT_THAT(page(), HasSubstr("cannot be shown"));

    answerWith({{"data_empty_reason", "4"}});
    choose("Devices");
    EXPECT_THAT(page(), HasSubstr("no statistics for this site"));
    // With no statistics for the site, no other report can be chosen either. Refresh still works,
    // and a good answer enables the list again.
    EXPECT_FALSE(list().isEnabled());
    answerWith({});
    click("RefreshAbortTBXButton"), settle();
    EXPECT_TRUE(list().isEnabled() && rowCount());

    service.next("get_stat", {.delay = 5min});
    service.forgetRequests();
    click("RefreshAbortTBXButton");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !service.requests().isEmpty(); }, 60'000));
    // The answer is five minutes away but close() waits one at most, so the window has to break
    // off the request.
    close(); // without waiting for it
}

TEST_F(Window, ExportsWhatItShows)
{
    // Names that each format must treat as plain text: a formula, a script with a placeholder in
    // it, and foreign letters with quotes.
    statistics->names["Group"] = {"=1+1", "<script>var_smr %ReportTopTitle%", "緑茶 \"x\""};
    answerWith({{"statistic_html_all_up", "<All>"}});
    choose("Page Groups");
    choose(tdMonth, {2025, 2, 1});
    const QTemporaryDir temporary;
    // The files go to a temporary folder that vanishes with the test, unless the environment names
    // one to keep them in.
    const QString folder = qEnvironmentVariable("SCREENSHOTS", temporary.path());
    const int views = cell(0, 1).remove(u',').toInt();

    exportAs(folder + "/report.csv");
    const QList<QByteArray> csv = platform::readFile(folder + "/report.csv").split('\n');
    EXPECT_EQ(csv.size(), 6);
    // Starts with the UTF-8 byte order mark. The lines are split at the line feed, so the carriage
    // return stays at the end of each.
    EXPECT_EQ(csv[0], "\xEF\xBB\xBF\"Group\",\"Page views\",\"Page views, %\"\r");
    // An apostrophe in front keeps a spreadsheet from calculating the name.
    EXPECT_EQ(csv[1], QString("\"'=1+1\",\"%1\",\"%2\"\r").arg(views).arg(cell(0, 2)).toUtf8());

    const auto settings = core::manager<Hubcfg::IHubcfgProvider>("Hubcfg");
    // The space and the number sign have to be encoded in the page, as %20 and %23, or the picture
    // would not be found.
    const QString logo = folder + "/logo #1.png";
    ASSERT_TRUE(QImage(4, 4, QImage::Format_RGB32).save(logo));
    settings->WriteReportsProfile("default", {.Rpt_Logo_Enabled = true, .Rpt_Logo = logo});
    exportAs(folder + "/report.html");
    // The profile is kept outside the window, so the logo is removed again before the next export.
    settings->WriteReportsProfile("default", {});
    const std::string html = platform::readFile(folder + "/report.html").toStdString();
    // The script must arrive escaped, and the placeholder inside the name must be left as it is.
    for (const char *part : {"Pages / Page Groups", "FEBRUARY, 2025", "&lt;script&gt;var_smr %ReportTopTitle%", "page-9.html", "&lt;All&gt;", "report_files/logo%20%231", "report_files/chart_"})
        EXPECT_THAT(html, HasSubstr(part));
    EXPECT_THAT(html, Not(HasSubstr("PVT")));

    exportAs(folder + "/report.xls");
    const ReadSheet sheet = WorkbookReader::read(folder + "/report.xls").at(0);
    EXPECT_EQ(sheet.name, "Pages - Page Groups");
    // Takes the column first and then the row, so (1, 13) is the first group's page views, which
    // the table shows in column 1.
    EXPECT_EQ(sheet.value(0, 7), "Period: FEBRUARY, 2025");
    EXPECT_EQ(sheet.value(1, 13), views);
    EXPECT_EQ(sheet.value(0, 17), "Page");
    EXPECT_EQ(sheet.pictures, 1);
    // The name =1+1 has to be stored as text, not as a formula.
    EXPECT_EQ(sheet.formulas, 0);

    choose(tdMonth, QDate::currentDate());
    // The current month is still running, so the title also tells when the numbers were fetched.
    exportAs(folder + "/lasting.xls");
    EXPECT_THAT(WorkbookReader::read(folder + "/lasting.xls").at(0).value(0, 7).toString().toStdString(), HasSubstr(" (as of "));

    choose("Transactions by Search Phrase");
    get<QComboBox>("GroupComboBox").setCurrentText("Order");
    // Setting the text from code doesn't emit activated(), so the signal is sent by hand to make
    // the window react.
    Q_EMIT get<QComboBox>("GroupComboBox").activated(0);
    settle(), click("NextAction"), settle();
    exportAs(folder + "/batch.html");
    EXPECT_THAT(platform::readFile(folder + "/batch.html").toStdString(), HasSubstr("Showing: 51-100 of 230. For: Order. &lt;All&gt;"));

    close();
    // Closing the window must clear the files it put into its cache folder.
    EXPECT_TRUE(QDir(platform::programFile("Cache/Pomvia")).isEmpty());
}

struct Budgets : Window
{
    Budgets() { choose("ROI"); }
    // The handler is registered before the click that opens the dialog. It waits for the campaigns
    // to be loaded, runs act, and then waits for the dialog to disappear, so act has to end with
    // something that closes it.
    void edit(std::function<void(QDialog &dialog, TTree &grid)> act)
    {
        inDialog("Please specify", [=](QDialog &dialog) {
            auto &grid = control<TTree>(dialog, "CampDBGridEh");
            ASSERT_TRUE(QTest::qWaitFor([&] { return !grid.Root()->children().empty(); }, 60'000));
            act(dialog, grid);
            ASSERT_TRUE(QTest::qWaitFor([&] { return !dialog.isVisible(); }, 60'000));
        });
        click("CampaignsAction");
        settle();
    }
    // Opens the cell's editor with F2 and returns it. The widget belongs to the grid and is of use
    // only while the editing lasts.
    static QWidget *editorOf(TTree &grid, int row, int column)
    {
        grid.setCurrentIndex(grid.Items().index(grid.Root()->shown()[size_t(row)], column));
        QTest::keyClick(&grid, Qt::Key_F2);
        return grid.indexWidget(grid.currentIndex());
    }
};

TEST_F(Budgets, AreSentAndBringFreshReports)
{
    edit([](QDialog &dialog, TTree &grid) {
        control<QPushButton>(dialog, "CopyBudgetButton").click();
        EXPECT_EQ(control<QLabel>(dialog, "lblTotal").text(), "Total: 1,200.50 per month, 15.00 per day");
        QWidget *budget = editorOf(grid, 0, 1);
        // The minus sign and the comma are not taken over: 2000.50 is what gets sent below.
        QTest::keyClicks(budget, "-2,000.5");
        QTest::keyClick(budget, Qt::Key_Return);
        QCoreApplication::processEvents();
        // Return ends the editing of the cell; it must not reach the dialog and press its default
        // button.
        EXPECT_TRUE(dialog.isVisible() && grid.isEnabled());
        shoot(dialog, "statistics-budget");

        control<QToolButton>(dialog, "PrevMonthButton").click();
        EXPECT_FALSE(control(dialog, "CopyBudgetButton").isEnabled());
        inDialog("Campaign types", [](QDialog &types) {
            QAbstractItemModel &names = *control<QListView>(types, "Grid").model();
            names.removeRow(0);
            // Takes one type out and puts another in second place, so at least one must remain
            // after the removal. The comma in the name tests the escaping.
            names.insertRow(1);
            names.setData(names.index(1, 0), "Ads, paid");
            types.accept();
        });
        control<QPushButton>(dialog, "CampaignTypesButton").click();
        control<QRadioButton>(dialog, "rbLastReferrer").click();
        static_cast<QComboBox *>(editorOf(grid, 0, 3))->setCurrentText("Ads, paid"); // and left open
        // Ok has to take over the choice from the editor that is still open.
        press(dialog, QDialogButtonBox::Ok);
    });
    const OnlineRequest sent = last("set_campaign");
    // In this raw string both backslashes are real characters; they keep the comma from ending the
    // name.
    EXPECT_EQ(sent["adv_categories"], R"(3,Ads\\, paid;1;)");
    EXPECT_EQ(sent["adv_campaigns"], "11,0,0;12,3,2;");
    EXPECT_EQ(sent["campaign_data"], "23,1200.50;25,2000.50;");
    EXPECT_EQ(sent["percent"], "20");
    // The report was requested again after the change, now with the scheme chosen in the dialog.
    EXPECT_EQ(last()["ref_scheme"], "2");

    service.forgetRequests();
    edit([](QDialog &dialog, TTree &grid) { // as stored here: the service has nothing newer
        EXPECT_EQ(grid.Items().cell(*grid.Root()->shown()[1], 3).text, "Ads, paid");
        dialog.findChild<QTabWidget *>()->setCurrentIndex(1);
        shoot(dialog, "statistics-rules");
        press(dialog, QDialogButtonBox::Ok);
    });
    EXPECT_EQ(last("get_campaign")["base_id"], "2");
    // Ok without a change sends nothing to the service.
    EXPECT_EQ(service.requests("set_campaign").size(), 0);
}

TEST_F(Budgets, StayOpenAfterAFailureAndKeepTheChangesBesideAnotherUsers)
{
    edit([this](QDialog &dialog, TTree &grid) {
        control<QSpinBox>(dialog, "PercentSpinEdit").setValue(35);
        service.next("set_campaign", {.delay = 5min});
        press(dialog, QDialogButtonBox::Ok);
        ASSERT_TRUE(QTest::qWaitFor([&] { return !service.requests("set_campaign").isEmpty(); }, 60'000));
        // While sending, closing cancels the request and leaves the dialog open with its contents.
        dialog.close(); // only stops it
        ASSERT_TRUE(dialog.isVisible() && grid.isEnabled());
        service.lock(), statistics->baseId = 1, statistics->percent = 20; // the stand-in had applied it
        service.next("set_campaign", {.status = 5, .message = "Busy"});
        press(dialog, QDialogButtonBox::Ok);
        ASSERT_TRUE(QTest::qWaitFor([&] { return grid.isEnabled(); }, 60'000));
        EXPECT_TRUE(dialog.isVisible());
        // A higher number makes it look as if another user had saved in the meantime.
        service.lock(), ++statistics->baseId;
        answer("Information", QDialogButtonBox::Ok);
        press(dialog, QDialogButtonBox::Ok);
        // The dialog reports the conflict and fetches the campaigns a second time. The 35 entered
        // here must survive that, and only the next Ok sends it.
        ASSERT_TRUE(QTest::qWaitFor([&] { return service.requests("get_campaign").size() == 2 && grid.isEnabled(); }, 60'000));
        EXPECT_EQ(control<QSpinBox>(dialog, "PercentSpinEdit").value(), 35);
        press(dialog, QDialogButtonBox::Ok);
    });
    EXPECT_EQ(statistics->percent, 35);
    EXPECT_THAT(core::LogManager()->Text().toStdString(), HasSubstr("Data changed by another user."));

    service.lock(), ++statistics->baseId, statistics->budgets.clear();
    answer("Information", QDialogButtonBox::Ok);
    // Clicks directly instead of using edit(), since with no budgets left only the message is
    // expected.
    click("CampaignsAction");
}

TEST_F(Budgets, AreDroppedOnlyWithTheUsersConsent)
{
    edit([](QDialog &dialog, TTree &grid) {
        QTest::keyClicks(editorOf(grid, 0, 1), "2000"); // and left open
        answer("Confirmation", QDialogButtonBox::No);
        // No keeps the dialog open. By then the text from the open editor has been taken into the
        // grid and formatted as an amount.
        dialog.reject();
        ASSERT_TRUE(dialog.isVisible());
        EXPECT_EQ(grid.Items().cell(*grid.Root()->shown()[0], 1).text, "2,000.00");
        answer("Confirmation", QDialogButtonBox::Yes);
        dialog.reject();
    });
    // No answer is prepared here, as no question may come: the amount dropped before must not
    // count as a change.
    edit([](QDialog &dialog, TTree &) { dialog.reject(); }); // asks nothing: nothing was typed
    EXPECT_EQ(service.requests("set_campaign").size(), 0);
}

} // namespace
