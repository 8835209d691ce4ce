// The position checker with an online service: monthly searches, visits and their offer, publishing, the account for IP rotation.
#include "Posicore/scan/Online.h"
#include "JXSECmn/Tools.h"
#include "NewProject.h"
#include "Posicore/listings/ListingStore.h"
#include "Posicore/reports/RankReports.h"
#include "Posicore/scan/Rotaguard.h"
#include "Posicore/scan/Task.h"
#include "Posicore/scan/uVisitorAct.h"
#include "TeaShop.h"
#include "ToolWindow.h"
#include "core/Log.h"
#include "errors.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/Report.h"
#include "jxReportOnline/Online.h"
#include "online/Keywords.h"
#include "online/LoggedOn.h"
#include "online/Reports.h"
#include "online/Rotation.h"
#include "platform/system/Files.h"
#include "shoot.h"
#include "zqVaxoUtils/uStorage.h"
#include <QCheckBox>
#include <QLabel>
#include <QTemporaryDir>

using namespace Posicore;
using namespace JXSECmn;
using testing::Contains, testing::HasSubstr;
using Numbers = QMap<int, qint64>;

namespace {

// The members are built from top to bottom, and that order matters: the command handlers need the
// service, the shop needs the project's address, and the subscription needs the list it writes to.
// Destruction goes the other way, so the subscription ends before its list does.
struct Online : testing::Test
{
    // The body runs after the members are built, so the answers can still be put into handlers
    // that are already registered. The spelling "Green Tea" differs on purpose from the shop's
    // "green tea", and "coffee" is no keyword of the shop: matching has to ignore case and drop
    // strangers.
    Online()
    {
        reports->keywords = {{"Green Tea", 412}, {"coffee", 9}};
        keywords->phrases = {{"black tea", "900", "1"}};
        // This value lives in a storage outside the fixture, so it is written anew before each
        // test; a choice made in an earlier test would otherwise carry over.
        zqVaxoUtils::TZQStorage().WriteVariant("visitor", "dlg", "");
    }
    // The token list belongs to a manager of the whole program and would outlive the test.
    ~Online() override { linkAnalytics({}); }

    // Writes the flag straight into the project database, past the project objects. The event
    // after it is what tells the listeners to look again, so it has to come after the update.
    void activateStatistics() const
    {
        platform::Database projects(core::Storage()->File());
        platform::execute(projects, "UPDATE SITES SET STAT_ACTIVATED = 1 WHERE ID_SITE = :ID", {{"ID", id}});
        core::EventManager()->Channel("projects::changed")->Post({}, 0);
    }
    // Replaces the whole list; an empty one means that no account is linked.
    static void linkAnalytics(const QStringList &tokens)
    {
        core::manager<jxReportOnline::IGAnalyticsManager>("jxReportOnline")->GetTokenList()->Replace(tokens);
    }
    static void follow(const QString &link) { core::EventManager()->Channel("ui.notify.forms")->Post({}, 10, link); }
    // The same button starts and stops. With no scan running this does a whole scan; with one
    // running it stops that scan. The second wait is for the work that goes on after the scanning
    // state has ended, such as building the report.
    static void scanIn(const ToolWindow &tool)
    {
        tool.click("StartStopTBXButton");
        EXPECT_TRUE(ToolWindow::waitFor([&] { return !tool.page().IsScanning(); }));
        tool.waitUntilIdle();
    }
    static int columns(const ToolWindow &tool) { return tool.page().View().Tree().Header().count(); }
    // Polls instead of looking once, as a message may arrive after the call that caused it. When
    // the time runs out the result is false.
    bool isLogged(const QString &text) const
    {
        return ToolWindow::waitFor([&] { return !log.filter(text).isEmpty(); });
    }

    LoggedOn service;
    // The answers are shared with the registered handlers, so a test can change them at any time
    // and the next request gets the new ones.
    const std::shared_ptr<OnlineReports> reports = addReportCommands(service);
    const std::shared_ptr<OnlineKeywordBase> keywords = addKeywordCommands(service);
    const Ref<core::ISiteGeneric> project = newProject();
    const int id = project->GetId();
    const TeaShop shop{project->GetUrl()};
    QStringList log;
    const core::Subscription logged{"log::messages", [this](const auto &, int, const QVariant &item) { log += fromVariant<core::ILogItem>(item)->Record().text; }};
};

TEST_F(Online, MonthlySearchesOutliveABadAnswer)
{
    // Only the case of the keyword changes, its id stays. The request below must carry the new
    // spelling, while the answer for "black tea" must still find it.
    shop.store.ProfileChange([](TProfileDocument &document) { document.PutKeyword({.Id = TeaShop::Black, .Text = "Black Tea"}); });
    FetchMonthlySearches(shop.store, shop.store.Select(repMySite), shop.third);
    EXPECT_EQ(service.requests("searchq_rescan").value(0)["Request"], "green tea,Black Tea,white tea,");
    // The second answer knows nothing of black tea. Its 900 from the first fetch has to stay
    // beside the new 50 for green tea.
    keywords->phrases = {{"green tea", "50", "1"}};
    FetchMonthlySearches(shop.store, shop.store.Select(repMySite), shop.today);
    // A reply without content must throw before anything is stored, so that the metrics below are
    // those of the second fetch. White tea was asked for but not answered, and therefore has no
    // entry rather than a zero.
    service.on("searchq_rescan", [](const OnlineRequest &, OnlineReply &) {}, OnlineService::Anybody);
    EXPECT_THROW(FetchMonthlySearches(shop.store, shop.store.Select(repMySite), shop.today), Exception);

    const auto metrics = shop.store.Metrics(TProjectStore::MonthlySearches);
    EXPECT_TRUE(metrics.Day == shop.today);
    EXPECT_EQ(metrics.Values, (Numbers{{TeaShop::Green, 50}, {TeaShop::Black, 900}}));

    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.MonthlySearches = true; });
    shop.store.StoreResults(repMySite, shop.today, {{TeaShop::Alpha, TeaShop::Black}});
    // The metrics as a whole carry today's date, but the 900 was fetched on the third day and not
    // confirmed since, so the cell adds that older date.
    EXPECT_THAT(ToolWindow(shop.url, {}, id).rows().join(u'\n').toStdString(), HasSubstr("Black Tea|900 (" + FormatDateShort(shop.third).toStdString() + ')'));
}

// The engine lists a page of shop.example at position 3. That address becomes the project's only
// after the window has opened, so the 3 appears only if the scan takes the address anew and not
// from the time of opening.
TEST_F(Online, AnOpenWindowLooksForTheAddressThatTheServiceGivesItsProject)
{
    FakeEngines engines;
    engines.show(TeaShop::Alpha, "green tea", {{3, "https://shop.example/green"}});
    const ToolWindow tool(shop.url, {}, id);
    tool.window->SetProject(project);
    tool.waitUntilIdle();
    moveProject(id, "https://shop.example/");
    scanIn(tool);
    EXPECT_THAT(tool.rows().join(' ').toStdString(), HasSubstr("green tea|3"));
}

TEST_F(Online, AScanBringsSearchesAndVisitsWhichShowOnlyWithAService)
{
    const FakeEngines engines;
    activateStatistics();
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.MonthlySearches = profile.ShowVisits = profile.StatisticsVisits = true; });
    {
        // The block closes this window before the edition changes, so the second half starts with
        // a window of its own.
        const ToolWindow tool(shop.url, {}, id);
        scanIn(tool);
        shoot(*tool.window, "visits");
        // The second cell holds the searches, the third the visits. Unknown searches leave their
        // cell blank, whereas a keyword without visits gets a dash. Green tea has its 412 visits
        // although the service spells it differently.
        EXPECT_EQ(tool.rows(), QStringList({"black tea|900|-|-|-", "green tea||412|-|-", "white tea||-|-|-"}));
        EXPECT_TRUE(tool.page().CanPublish());
    }
    const Edition offline("");
    // Without this the requests of the first scan would still be counted in the check below.
    service.forgetRequests();
    const ToolWindow tool(shop.url, {}, id);
    scanIn(tool);
    // Five cells less searches and visits make three. The profile still asks for both columns, so
    // it is the edition that takes them away.
    EXPECT_EQ(columns(tool), 3);
    EXPECT_FALSE(tool.page().CanPublish());
    EXPECT_EQ(service.commands(), "");
    EXPECT_EQ(log, QStringList());
}

TEST_F(Online, VisitsOutliveAFailureWhichIsExplained)
{
    // Turns a fetch into the text of its error, so that each refusal can be compared by what the
    // user is told.
    const auto fetch = [&](QDate day, bool unattended = false) {
        return errorOf([&] { FetchVisits(shop.store, TProjectStore::AnalyticsVisits, id, day, {.unattended = unattended}); }).toStdString();
    };
    EXPECT_EQ(fetch(shop.third), "Visits brought by SEs: No data available for this period.");
    EXPECT_EQ(service.commands(), "") << "no account is linked";
    linkAnalytics({reports->token});
    FetchVisits(shop.store, TProjectStore::AnalyticsVisits, id, shop.third);

    // Builds a refusal with three texts, so that the result shows which one was picked. The %s in
    // the details is to be replaced by the project's address.
    const auto fault = [](int code) {
        return "<data><fault><error code='" + QByteArray::number(code) + "' message='Denied' details='Add %s' brief_details='Busy'/></fault></data>";
    };
    // Code 3 gives the long details to a user but the plain message to an unattended task; code 7
    // gives the brief details. An answer without rows is an error as well, with a text of the
    // tool's own.
    const struct { const char *what; QByteArray answer; bool unattended; QString told; } cases[] = {
        {"nothing", OnlineReports::package("<report><data/></report>"), false,
         "No data to show in the 'Visits brought by SE' column for " + shop.url + " for the last 30 days."},
        {"the account", fault(3), false, "Add " + shop.url},
        {"the account, to a task", fault(3), true, "Denied"},
        {"another refusal", fault(7), false, "Busy"}};
    for (const auto &c : cases) {
        service.on("gaView", [&c](const OnlineRequest &, OnlineReply &reply) { reply.addXml("gaData", c.answer); });
        shop.store.ProfileChange([&](TProfileDocument &document) { document.PutKeyword({.Text = c.what}); }); // answers are kept by question
        EXPECT_EQ(fetch(shop.today, c.unattended), c.told.toStdString()) << c.what;
    }
    // Four failed fetches for today have left the values of the third day alone. In those, a
    // project keyword which the answer omits counts as 0, and "coffee" is left out.
    const auto metrics = shop.store.Metrics(TProjectStore::AnalyticsVisits);
    EXPECT_TRUE(metrics.Day == shop.third);
    EXPECT_EQ(metrics.Values, (Numbers{{TeaShop::Green, 412}, {TeaShop::Black, 0}, {TeaShop::White, 0}}));
}

TEST_F(Online, StopDoesNotWaitForVisits)
{
    const FakeEngines engines;
    activateStatistics();
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.ShowVisits = profile.StatisticsVisits = true; });
    // The reply takes five minutes, much longer than a test may wait, so the test can end in time
    // only if Stop abandons the request.
    service.next("pomviaView", {.delay = std::chrono::minutes(5)});
    const ToolWindow tool(shop.url, {}, id);
    tool.click("StartStopTBXButton");
    // Stop must come while the visits are being fetched. Clicking before the request has gone out
    // would test the stop of the ranking scan instead.
    ASSERT_TRUE(ToolWindow::waitFor([&] { return !service.requests("pomviaView").isEmpty(); }));
    scanIn(tool); // now it is Stop
    // An invalid day means that nothing was ever stored. A stop by the user is no error either,
    // hence the empty log.
    EXPECT_FALSE(shop.store.Metrics(TProjectStore::StatisticsVisits).Day.isValid());
    EXPECT_EQ(log, QStringList());
}

TEST_F(Online, ATaskWithoutItsVisitsEndsWithRemarks)
{
    const FakeEngines engines;
    activateStatistics();
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.ShowVisits = profile.StatisticsVisits = true; });
    const auto task = CreateZaraziTask(std::make_shared<TestPlugin>("Zarazi"), project);
    // The same task object runs twice. Its exit code is read once it has stopped, as Start returns
    // before the work is done.
    const auto run = [&] {
        task->Start();
        EXPECT_TRUE(ToolWindow::waitFor([&] { return task->Status() == core::Stopped; }));
        return task->GetExitCode();
    };
    // With a password set the service refuses the visits, and an unattended task can't ask anybody
    // for it. The ranks are still scanned, so the task ends with remarks.
    reports->passwords["guest"] = "nobody is there to type it";
    EXPECT_EQ(run(), core::WithRemarks);
    // The comma keeps the temporary lock until the end of the whole statement, so the passwords
    // are cleared while it is held. As two statements the lock would be gone before the change.
    service.lock(), reports->passwords.clear();
    // Exit codes below WithRemarks stand for a better outcome.
    EXPECT_LT(run(), core::WithRemarks);
    EXPECT_EQ(shop.store.Metrics(TProjectStore::StatisticsVisits).Values.value(TeaShop::Green), 412);
}

TEST_F(Online, ImportedVisitsJoinOnlyTodays)
{
    // Values of an earlier day, to see what an import does to them. "coffee" matches no keyword
    // and must not even touch the date, so the 1 for white tea stays.
    shop.store.StoreMetrics(TProjectStore::StatisticsVisits, {shop.third, {{TeaShop::White, 1}}});
    SetKeysVisits(shop.store, {{"coffee", 5}});
    EXPECT_EQ(shop.store.Metrics(TProjectStore::StatisticsVisits).Values, (Numbers{{TeaShop::White, 1}}));
    // The first import that matches starts a new set for today, which drops the older value of
    // white tea. The next one finds a set of today and joins it: 7 and 8 stand together.
    SetKeysVisits(shop.store, {{"Green tea", 7}});
    SetKeysVisits(shop.store, {{"black tea", 8}});
    EXPECT_EQ(shop.store.Metrics(TProjectStore::StatisticsVisits).Values, (Numbers{{TeaShop::Green, 7}, {TeaShop::Black, 8}}));
}

TEST_F(Online, ExportedKeywordsHaveTheStatisticsVisits)
{
    // Fetches the exporter from the plugin by name and joins the visits of its rows. The rows come
    // as black, green and white tea, which is how the expected strings are to be read.
    const auto visits = [&] {
        using Maker = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
        const auto extension = platform::exported<Maker>("Posiexport", "CreateExportExtension")(std::make_shared<TestPlugin>("Zarazi"), {});
        const auto request = NewJXReport("RK12")->GetData()->Params();
        request->SetValue("data_type", "keywords");
        request->SetValue("project_id", id);
        const auto data = query<jxFactory::IjxData>(query<core::IExportExtension>(extension)->CreateExporter(request)->GetFirstChild()->GetData());
        QStringList numbers;
        for (auto row = data->Table("data")->FirstRow(); row; row = row->NextRow())
            numbers += row->GetValue("visits").toString();
        return numbers.join(' ');
    };
    shop.store.StoreMetrics(TProjectStore::StatisticsVisits, {shop.third, {{TeaShop::White, 1}}});
    activateStatistics();
    // Only the next request fails. The first export then falls back to the stored 1 for white tea;
    // the second gets a fresh answer, whose 412 for green tea replaces the old set.
    service.next("pomviaView", {.status = 5, .message = "Busy"});
    EXPECT_EQ(visits(), "- - 1") << "the stored ones";
    EXPECT_EQ(visits(), "- 412 -");
}

// The profile wants visits but no source is set up, so the column is there and empty, and the scan
// logs an offer with a link for declining. Following that link must change the open window without
// another scan: four columns become three.
TEST_F(Online, AScanOffersASourceOfVisitsAndDecliningTakesTheirColumnAway)
{
    const FakeEngines engines;
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.ShowVisits = true; });
    const ToolWindow tool(shop.url, {}, id);
    scanIn(tool);
    EXPECT_EQ(columns(tool), 4);
    const QString decline = QString("zarazi://visit_ignore?site_id=%1").arg(id);
    EXPECT_TRUE(isLogged(decline));
    follow(decline);
    EXPECT_TRUE(ToolWindow::waitFor([&] { return columns(tool) == 3; }));
}

TEST_F(Online, VisitsAreOfferedOnceAProjectThatLacksThem)
{
    const auto offered = newProject();
    const int other = offered->GetId();
    // No tool window is opened in this test, so the channel is set up by hand before the first
    // link is followed.
    ZaraziChannelInit();
    follow(QString("zarazi://visit_info?site_id=%1&ext=Termhunter").arg(other));
    EXPECT_TRUE(isLogged("Search button menu"));
    EXPECT_EQ(log.filter(offered->GetDescription()), QStringList()) << "the notice itself names the project";
    // The notice for one project uses up the offer for that project alone. The second argument
    // asks regardless of earlier notices, and then the offer is still there.
    EXPECT_FALSE(VisitorInfoVisible(other));
    EXPECT_TRUE(VisitorInfoVisible(other, true));
    EXPECT_TRUE(VisitorInfoVisible(id));

    // The handler has to be ready before the link opens the dialog. Ticking the box refuses the
    // offer for all projects, which is why the first project loses it too although its own notice
    // was never shown.
    inDialog("Sorvane", [](QDialog &dialog) {
        shoot(dialog, "offer");
        control<QCheckBox>(dialog, "chNoShow").click();
        press(dialog, QDialogButtonBox::Close);
    });
    follow(QString("zarazi://visit_dlg?site_id=%1&mode=1").arg(other));
    EXPECT_TRUE(ToolWindow::waitFor(VisitorInfoIgnore));
    EXPECT_FALSE(VisitorInfoVisible(id));

    // A linked account, or activated statistics, is a source of visits, and then even the forced
    // question gets a no. The other project still has neither, so the last check depends on the
    // edition alone.
    linkAnalytics({"token"});
    EXPECT_FALSE(VisitorInfoVisible(id, true));
    linkAnalytics({});
    activateStatistics();
    EXPECT_FALSE(VisitorInfoVisible(id, true));
    const Edition offline("");
    EXPECT_FALSE(VisitorInfoVisible(other, true));
}

TEST_F(Online, TheEditorNoticesASourceThatIsSetUpMeanwhile)
{
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.ShowVisits = profile.AnalyticsVisits = true; });
    const ToolWindow tool(shop.url, {}, id);
    inDialog({}, [&](QDialog &editor) {
        QWidget &notice = control(editor, "lbStat1");
        EXPECT_FALSE(notice.isHidden());
        // The account is linked while the editor is open. The notice has to lose its button
        // without the editor being reopened.
        core::manager<jxReportOnline::IGAnalyticsManager>("jxReportOnline")->RequestTokens(reports->code);
        EXPECT_TRUE(ToolWindow::waitFor([&] { return notice.findChild<QPushButton *>()->isHidden(); }));
        editor.reject();
    });
    tool.page().ShowProfileManager();
}

// ---- publishing

struct Published : Online
{
    // One object plays both the manager and its single client, which is all that publishing asks
    // for here. Any lookup gives a new Ann with the same server id and every permission.
    struct Ann : Object<clients::IClientViewer, clients::IClientManager>
    {
        QString GetName() const override { return "Ann"; }
        QString GetServerId() const override { return "3"; }
        bool HasPermission(int, const QString &) const override { return true; }
        bool IsActive() const override { return true; }
        Ref<clients::IClientViewer> GetClient(int) const override { return std::make_shared<Ann>(); }
        int GetClientCount() const override { return 1; }
        Ref<clients::IClientViewer> FindClient(const QString &) const override { return GetClient(0); }
        bool Synchronize(QString &) override { return false; }
    };
    Published()
    {
        core::Core()->Register("clients", query<IInterface>(std::make_shared<Ann>()));
        RemoveListings(shop.store);
    }
    // Runs before the base destructor, so the shop is still there for the removal. The
    // registration is program-wide and must not reach tests that expect no clients.
    ~Published() override
    {
        core::Core()->Register("clients", {});
        RemoveListings(shop.store);
    }

    // Makes the report as a scheduled task does.
    Ref<jxReport::IjxReport> publish(int kind, const TComparison &comparison = {}, int view = 0)
    {
        const auto report = NewJXReport(ReportIdOf(kind));
        // The parameters have to be set before FillReport, which puts in all views and comparisons
        // for a report that is to be published and just the chosen one otherwise.
        report->GetData()->Params()->SetValue("project::localid", id);
        report->GetData()->Params()->SetValue("report::publishing", true);
        FillReport(*report, shop.store, shop.store.Select(kind), comparison, view);
        query<clients::IPublishableReport>(report)->Publish(false);
        return report;
    }
    zqxml::TXmlNode sent()
    {
        // Each call parses the latest document anew and keeps it in the member, so the node
        // returned outlives the call. With nothing published the index is -1, the default document
        // is taken and no node is found.
        m_sent = zqxml::TXmlDocument::CreateFromDoc(reports->published.value(reports->published.size() - 1, "<none/>"));
        return m_sent.GetRootNode().EvalSingleNode("body/report/data");
    }
    QStringList plainRows(const QString &table, const QStringList &fields)
    {
        QStringList rows;
        for (zqxml::TXmlNode row : sent().EvalSingleNode("table[@ref_id='" + table + "']").Elements("row")) {
            QStringList values;
            for (const QString &field : fields)
                values += row.GetAttrValue(field);
            rows += values.join('|');
        }
        return rows;
    }
    // Reads through the data factory, where plainRows reads the bare XML. A missing table gives an
    // empty list. Without fields each row still adds an empty string, so the list tells whether
    // there are rows at all.
    QStringList rows(const QString &table, const QStringList &fields)
    {
        QStringList rows;
        const auto found = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewData(sent())->FindTable(table);
        for (auto row = found ? found->FirstRow() : nullptr; row; row = row->NextRow()) {
            QStringList values;
            for (const QString &field : fields)
                values += row->GetValue(field).toString();
            rows += values.join('|');
        }
        return rows;
    }
    static std::string page(jxReport::IjxReport &report)
    {
        const QTemporaryDir folder;
        const auto renderer = report.Renderer<jxReport::IreportRendererHTML>();
        renderer->SetFileName(folder.filePath("report.html"));
        renderer->Render();
        // The page is read before the temporary folder goes, which happens on return.
        return platform::readFile(folder.filePath("report.html")).toStdString();
    }
    static QString number(QDate day) { return QString::number(DayNumber(day)); }

private:
    zqxml::TXmlDocument m_sent;
};

TEST_F(Published, RanksHaveEveryViewAndComparisonButAreMailedWithOne)
{
    EXPECT_EQ(errorOf([&] { publish(repMySite); }), "No data is available for this report.");
    shop.storeThreeDays();
    // The ranking report has to be the last case: the summary checked after the loop is that of
    // the latest document published.
    const struct { int report; QStringList views; } cases[] = {{repCompetitors, {"_by_se", "_by_key"}},
        {repScore, {"_sum", "_by_se", "_by_key", "_det_se", "_det_key"}}, {repMySite, {"_sum_se", "_sum_key", "_by_se", "_by_key", "_by_url"}}};
    for (const auto &[kind, views] : cases) {
        const auto report = publish(kind, {.Mode = rcBest}, 1), mailed = NewJXReport(ReportIdOf(kind));
        for (const QString &view : views) {
            for (const char *comparison : {"none", "comp", "best"})
                EXPECT_FALSE(rows(comparison + view, {}).isEmpty()) << comparison << view.toStdString();
        }
        FillReport(*mailed, shop.store, shop.store.Select(kind), {.Mode = rcBest}, 1);
        // Leaves out the table of facts at the top and compares what follows it, the part where
        // the published page and the mailed one must agree.
        const auto body = [](const std::string &page) { return page.substr(page.find("</table>", page.find("class=\"facts\""))); };
        EXPECT_EQ(body(page(*report)), body(page(*mailed)));
        EXPECT_EQ(page(*mailed).find("Positions on Beta score 0") != std::string::npos, kind == repScore);
    }
    // Each comparison has its dates in the summary: none has no second date, the previous scan has
    // the second day, and the best ever has 0, as it belongs to no single day.
    const QStringList summary = rows("summary", {"id", "down", "name", "date", "comp"});
    for (const QString &row : QStringList{"comp_by_se|1|||", "best_by_se|2|||", "none||None|" + number(shop.third) + '|',
                                          "comp||Previous|" + number(shop.third) + '|' + number(shop.second), "best||Best ever|" + number(shop.third) + "|0"})
        EXPECT_THAT(summary, Contains(row));
}

TEST_F(Published, APageSendsWhatItsFilterLetsThroughAfterAsking)
{
    shop.storeThreeDays();
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Name = "Default profile"; });
    const ToolWindow tool(shop.url, {}, id);
    tool.choose("btnFilter", "Dropped");
    inDialog("Publishing", [](QDialog &dialog) {
        EXPECT_THAT(control<QLabel>(dialog, "lblAddInfo").text().toStdString(), testing::EndsWith("Profile - Default\r\nFilter - Dropped"));
        press(dialog, QDialogButtonBox::Ok);
    });
    tool.page().Publish();
    ASSERT_EQ(reports->published.size(), 1);
    // The filter applies to the counters too: one dropped query is counted and the field for those
    // that went up stays blank.
    EXPECT_THAT(rows("summary", {"id", "up", "drop"}), Contains(QString("comp_by_se||1")));
}

TEST_F(Published, IndexedPagesComeAsPlainTables)
{
    const auto store = [&](QDate day, int engine, const QStringList &urls) {
        TQueryResult result{engine};
        for (const QString &url : urls)
            result.Listed.append({"http://a.test/" + url});
        StoreListings(shop.store, repIndexed, day, {result});
    };
    store(shop.first, TeaShop::Alpha, {"kept", "old"});
    store(shop.second, TeaShop::Alpha, {"kept", "new"});
    store(shop.second, TeaShop::Beta, {"kept"});
    // The page that was lost since the first day still has to be shown, as the comparison is with
    // the previous listing.
    EXPECT_THAT(page(*publish(repIndexed)), HasSubstr("a.test/old"));
    EXPECT_EQ(plainRows("SE", {"SE_ID", "NAME"}), QStringList({"-91005|Alpha", "-91004|Beta"}));
    EXPECT_EQ(plainRows("URL", {"URL_ID", "NAME", "SE_COUNT"}), QStringList({"1|http://a.test/kept|2", "2|http://a.test/new|1", "3|http://a.test/old|"}));
    // Three addresses and two engines give six rows, with blanks where an address was not listed.
    // Day numbers become words so that the expected text doesn't depend on the dates.
    EXPECT_EQ(plainRows("Main", {"URL_ID", "SE_ID", "PREV_DT", "LAST_DT"}).join(' ').replace(number(shop.first), "1st").replace(number(shop.second), "2nd"),
        "1|-91005|1st|2nd 1|-91004|2nd|2nd 2|-91005||2nd 2|-91004|| 3|-91005|1st| 3|-91004||");
    EXPECT_EQ(plainRows("mail_options", {"name", "value"}), QStringList({"compare_to|Previous", "ratio|1", "ratio_titles|1=Previous,\"3=Best ever\""}));
}

TEST_F(Published, TheCompetitorsIndexationComesAsPlainTables)
{
    // The counts go to three successive days. The best, 5000000000, doesn't fit into 32 bits and
    // lies on the first day, so neither the latest 400 nor the previous 100 can pass for it.
    for (int day = 0; const qint64 rival : {5'000'000'000LL, 100LL, 400LL})
        StoreListings(shop.store, repCompetitorsIndexed, shop.first.addDays(day++), {{TeaShop::Alpha, TeaShop::Rival, rival}});
    publish(repCompetitorsIndexed, {.Mode = rcNone});
    EXPECT_EQ(plainRows("Site", {"SITE_ID", "NAME", "DESCRIPTION", "COLOR"}), QStringList({"2|http://leaf.test/||-1", "1|http://rival.test/|Rival|-1"}));
    EXPECT_EQ(plainRows("Main", {"SITE_ID", "PREV_CNT", "LAST_CNT", "BEST_CNT", "BEST_DT"}),
        QStringList({"1|100|400|5000000000|" + number(shop.first), "2|0|0|0|0", "1|0|0|0|0", "2|0|0|0|0"}));
}

// ---- IP rotation

TEST_F(Online, TheBalanceIsKeptForAWhileAndNeverGuessed)
{
    const auto balance = addRotationCommands(service);
    // The argument is the age in seconds up to which a kept balance will do; 0 asks the service
    // anew. So 3600 still gives 500 after the service has changed its answer.
    EXPECT_EQ(GetProxyBalance(0), 500);
    service.lock(), *balance = "many";
    EXPECT_EQ(GetProxyBalance(3600), 500);
    // An answer that is no number gives no balance at all, neither 0 nor the old 500. A refusal
    // does the same, and its text is escaped before it is logged.
    EXPECT_FALSE(GetProxyBalance(0));
    service.next("myProxy", {.status = 5, .message = "Closed <today>"});
    EXPECT_FALSE(GetProxyBalance(0));
    EXPECT_TRUE(isLogged("Closed &lt;today&gt;"));
}

TEST_F(Online, RotationWarnsOfALowBalanceOnlyWhereItsButtonShows)
{
    const FakeEngines engines;
    *addRotationCommands(service) = "17";
    // Fetches the balance beforehand: 17 units, one less than the 18 that the scan below needs.
    ASSERT_EQ(GetProxyBalance(0), 17);
    const ToolWindow tool(shop.url, {}, id);
    auto &rotation = tool.control<QPushButton>("btnRotaguard");
    EXPECT_TRUE(rotation.isHidden());
    rotation.show();
    // Cancel comes first, to show that the ticked box is dropped with the dialog: the second round
    // finds the warning hidden again. Only Ok switches the rotation on.
    for (const auto button : {QDialogButtonBox::Cancel, QDialogButtonBox::Ok}) {
        inDialog("Ranking", [button](QDialog &dialog) {
            EXPECT_TRUE(control(dialog, "lbWarning").isHidden());
            control<QCheckBox>(dialog, "cbActivateSecurityIP").click();
            shoot(dialog, "rotation");
            EXPECT_FALSE(control(dialog, "lbWarning").isHidden());
            EXPECT_EQ(control<QLabel>(dialog, "lbProduct").text(), "3 * 2 * 3 = 18 queries (units)");
            press(dialog, button);
        });
        rotation.click();
        EXPECT_EQ(IsRotaguardOn(id), button == QDialogButtonBox::Ok);
    }
    EXPECT_EQ(rotation.text(), "IP rotation: low balance");

    const auto days = [&] { return shop.store.Days(shop.store.Select(repMySite)).size(); };
    // Escape at the warning calls the scan off, so no day is stored. With the button hidden the
    // same low balance brings no warning and the scan goes through.
    inDialog("Low balance", [](QDialog &dialog) { QTest::keyClick(&dialog, Qt::Key_Escape); });
    scanIn(tool);
    EXPECT_EQ(days(), 0);
    rotation.hide();
    scanIn(tool);
    EXPECT_EQ(days(), 1);
    EXPECT_EQ(log, QStringList());
}

} // namespace
