/*
 * Tests the online reports against a fake service: fetching and caching report data, reading
 * keyword lists, linking accounts and publishing to clients. The fixtures put prepared answers
 * into reports, call the code under test, then look at the result and at what the service was
 * asked, since the number of requests shows whether stored data were used. Managers and storages
 * are registered in core and outlive a single test, so a test that replaces one has to put it
 * back. Registering an empty reference makes the next lookup start afresh, which also serves to
 * imitate a new start of the program.
 */
#include "jxReportOnline/Online.h"
#include "NewProject.h"
#include "Sessionxml/Wire.h"
#include "definitions.h"
#include "errors.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/XmlStorage.h"
#include "jxReportOnline/Keywords.h"
#include "jxReportOnline/Statistics.h"
#include "modal.h"
#include "online/LoggedOn.h"
#include "online/Reports.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "shoot.h"
#include "zqVaxoUtils/uStorage.h"
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QTest>
#include <QTimeZone>
#include <future>
#include <gmock/gmock.h>

using namespace jxReportOnline;
using namespace testing_reports;
using testing::HasSubstr;

namespace {

struct OnlineData : testing::Test
{
    // Derived fixtures inherit this static function, so it also runs once for each of their
    // suites, before the first test.
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
    OnlineData()
    {
        useShipped();
        // These definitions replace the shipped ones: a report whose empty date parameters are
        // filled from the period, one that takes a page_trans value, and one whose plugin is
        // unknown. A derived fixture that needs shipped reports must call useShipped() again.
        writeDefinitions({}, R"(
            <report id="up" plugin="MONITORING"><request command="getMDown"><param name="report" value="up"/><param name="date_from"/>
                <param name="date_to"/></request><ctrls><calendar mask="12"/><chart><set series="all"/></chart></ctrls></report>
            <report id="v007" plugin="Pomvia"><request command="getReport"><param name="page_trans"/></request></report>
            <report id="odd" plugin="Zarazi"/>)");
        // The unit attribute has to turn up as the parameter report::unit, and isFilled() looks
        // for the table element.
        reports->data["up"] = [](const auto &) { return "<data unit='%'><table ref_id='main'><row up='99'/></table></data>"; };
    }
    ~OnlineData() override { useShipped(); }
    static void useShipped()
    {
        useShippedDefinitions();
        core::Core()->Register("jxReport", {}); // it keeps the list that it has read
    }

    // The values are set after the project, so a test can pass its own "project::localid" to
    // replace the project of the fixture.
    Ref<jxFactory::IjxData> dataFor(const QString &report, const QVariantMap &values = {}) const
    {
        const auto data = newReport(report)->GetData();
        data->Params()->SetValue("project::localid", project->GetId());
        for (const auto &[name, value] : values.asKeyValueRange())
            data->Params()->SetValue(name, value);
        return data;
    }
    static bool isFilled(const Ref<jxFactory::IjxData> &data) { return bool(query<jxFactory::IXmlObject>(data)->GetNode().FirstElement("table")); }

    // Members are built in the order of declaration, so the service must stand before reports. All
    // of them exist before the constructor's body runs; source therefore comes from the manager
    // that was registered before useShipped() dropped it.
    LoggedOn service;
    const std::shared_ptr<OnlineReports> reports = addReportCommands(service);
    const Ref<core::ISiteGeneric> project = newProject();
    const Ref<IreportDataSourceOnline> source = core::manager<jxReport::IreportManager>("jxReport")->DataSource<IreportDataSourceOnline>();
};

struct OnlineKeywords : OnlineData
{
    // Keyword number i gets 1000 - i visits, so the list is sorted by falling visits: "tea 0" has
    // 1000 and "tea 999" has 1. The expected counts in the tests below follow from this.
    OnlineKeywords()
    {
        useShipped();
        for (int i = 0; i < 1000; ++i)
            reports->keywords.append({"tea " + QString::number(i), 1000 - i});
    }
    TKeywordQuery wanted{.project = project->GetId(), .raiseExceptions = true};
};

} // namespace

TEST_F(OnlineData, AFinishedPeriodIsAskedForOnce)
{
    // date::to is the day after the period. With 1 March 2024 the request must end on 29 February
    // at 23:59:59, in a leap year.
    const QVariantMap february{{"date::from", QDate(2024, 2, 1)}, {"date::to", QDate(2024, 3, 1)}};
    // Nothing may be stored yet, otherwise the single request counted below would prove nothing.
    EXPECT_FALSE(source->CachedDate(dataFor("up", february)).isValid());
    for (int round = 0; round < 2; ++round) {
        // The second round starts with new, empty data, so its table and unit can only come from
        // the stored answer.
        const auto data = dataFor("up", february);
        source->Fill(data);
        EXPECT_TRUE(isFilled(data));
        EXPECT_EQ(data->Params()->GetValue("report::unit"), "%");
        EXPECT_EQ(data->Params()->GetValue("date_to"), "2024-02-29 23:59:59");
    }
    EXPECT_TRUE(source->CachedDate(dataFor("up", february)).isValid());
    // Stops the test on failure, because the next check reads element 0.
    ASSERT_EQ(reports->asked.size(), 1);
    EXPECT_EQ(reports->asked[0]["command"] + ' ' + reports->asked[0]["date_from"], "getMDown 2024-02-01 00:00:00");

    // Without dates the current month is meant. Its figures can still change, so both calls must
    // reach the service, which makes three requests with the one above.
    source->Fill(dataFor("up"));
    source->Fill(dataFor("up"));
    EXPECT_EQ(reports->asked.size(), 3) << "this month still lasts";
}

TEST_F(OnlineData, CostsFollowTheBudgetsOfAMonthThatIsOver)
{
    // V240 to V242 are not among the small definitions of the fixture, so the shipped ones are
    // needed.
    useShipped();
    for (const char *report : {"V240", "V241", "V242"}) {
        // The same finished month is read twice with different costs. If the first answer were
        // served again, the second pass would show 0 instead of 1200.
        for (const QByteArray cost : {"0", "1200"}) {
            reports->data[report] = [cost](const auto &) { return "<data><table ref_id='main'><row col_1='Spring sale' col_2='" + cost + "'/></table></data>"; };
            const auto data = dataFor(report, {{"period", "month"}, {"period::origin", 2}});
            source->Fill(data);
            EXPECT_EQ(query<jxFactory::IXmlObject>(data)->GetNode().FirstElement("table").FirstElement("row").GetAttrValue("col_2"), QString(cost)) << report;
        }
    }
}

TEST_F(OnlineData, PeriodsAreCompleted)
{
    // dayOfWeek() counts from 1 for Monday, so on a Wednesday (3) the week began at today - 2
    // days.
    const QDate today = QDate::currentDate(), month(today.year(), today.month(), 1), monday = today.addDays(1 - today.dayOfWeek());
    // An origin counts whole periods back from the current one, and no period at all means the
    // month. A start date alone leaves the end open.
    const struct { QVariantMap given; QDate from, to; } cases[] = {
        {{}, month, month.addMonths(1)},
        {{{"period", "month"}, {"period::origin", 1}}, month.addMonths(-1), month},
        {{{"period", "day"}, {"period::origin", 1}}, today.addDays(-1), today},
        {{{"period", "week"}}, monday, monday.addDays(7)},
        {{{"period", "week"}, {"period::origin", 2}}, monday.addDays(-14), monday.addDays(-7)},
        {{{"period", "year"}}, QDate(today.year(), 1, 1), QDate(today.year() + 1, 1, 1)},
        {{{"date::from", QDate(2020, 5, 5)}}, QDate(2020, 5, 5), {}},
    };
    for (const auto &c : cases) {
        const auto params = dataFor("up", c.given)->Params();
        source->InitParams(*params);
        // The index of the case is the distance of c from the start of the array. This works only
        // while c is a reference into it, not a copy.
        EXPECT_EQ(params->GetValue("date::from").toDate(), c.from) << &c - cases;
        // date::to is the day after the period, yet with the time 23:59:59. An open end must give
        // an invalid date and time.
        EXPECT_EQ(params->GetValue("date::to").toDateTime(), c.to.isValid() ? QDateTime(c.to, {23, 59, 59}) : QDateTime()) << &c - cases;
        // Comes from the set element in the calendar's neighbour, the chart of the definition.
        EXPECT_EQ(params->GetValue("xChart::visible_series"), "all");
    }
    const auto params = dataFor("v007", {{"page_trans", -2}})->Params();
    source->InitParams(*params);
    // Two values are joined into one check: the report id "v007" without its letter, and the name
    // that belongs to page_trans -2.
    EXPECT_EQ(params->GetValue("report::pomvia_id").toString() + params->GetValue("trans::name").toString(), "007Revenue");
    EXPECT_EQ(params->GetValue("ref_scheme").toInt(), 3);

    // 20700 seconds are 5 hours and 45 minutes. At -1800 seconds the hour is 0, so the minus sign
    // has to be written separately or it would be lost.
    EXPECT_EQ(TimeZoneText(QDateTime(today, {1, 0}, QTimeZone(20700))), "05:45");
    EXPECT_EQ(TimeZoneText(QDateTime(today, {1, 0}, QTimeZone(-1800))), "-00:30");
    // A comma inside quotes does not separate, a doubled quote stands for one, and nothing between
    // two commas is an empty item that keeps its place.
    EXPECT_EQ(DefinitionList("'Percentage, %', 'It''s',,7"), (QStringList{"Percentage, %", "It's", "", "7"}));
    EXPECT_EQ(errorOf([&] { source->Fill(dataFor("odd")); }), "Unknown plugin. Report id: odd");
    EXPECT_EQ(errorOf([&] { source->Fill(dataFor("up", {{"project::localid", 99999}})); }), "Site 99999 not found!");
}

TEST_F(OnlineData, WhatFailsIsNeitherNoDataNorKept)
{
    const auto data = dataFor("up", {{"period::origin", 2}});
    // The troubles hit different layers: the HTTP status, an answer cut short, its checksums, and
    // an error that the service reports itself. All of them use the same data object, so leftovers
    // of one would be seen at the end.
    for (const OnlineTrouble &trouble : {OnlineTrouble{.http = 500}, {.cutAfter = 90}, {.wrongChecksums = true}, {.status = 5, .message = "Busy"}}) {
        service.next("mntView", trouble);
        try {
            source->Fill(data);
            ADD_FAILURE() << "taken for good";
        } catch (const core::ENoData &) {
            ADD_FAILURE() << "taken for an empty report";
        } catch (const Exception &) {
        }
    }
    // A proper answer without a table is what "no data" means. Once the handler is removed, the
    // command itself fails and must raise a different exception.
    reports->data["up"] = [](const auto &) { return "<data/>"; };
    EXPECT_THROW(source->Fill(data), core::ENoData);
    reports->data.clear();
    EXPECT_THROW(source->Fill(data), EXmlReportException);
    EXPECT_FALSE(isFilled(data));
    EXPECT_FALSE(source->CachedDate(data).isValid());
}

TEST_F(OnlineData, ReportsArriveAlsoWhenTheCacheRefusesThem)
{
    // Load() finds nothing, which forces a request, and Store() throws when the answer is to be
    // kept. Fill() must still deliver the data.
    struct FullDisk : Object<xmlStorage::IXmlStorage>
    {
        std::optional<xmlStorage::TStoredBlock> Load(const QVariantMap &) override { return {}; }
        void Store(const QVariantMap &, const QByteArray &) override { throw Exception("No space left on device"); }
        void Remove(const QVariantMap &) override {}
    };
    core::Core()->Register("xmlStorage", std::make_shared<FullDisk>());
    const auto data = dataFor("up", {{"date::from", QDate(2024, 2, 1)}, {"date::to", QDate(2024, 3, 1)}});
    source->Fill(data);
    EXPECT_TRUE(isFilled(data));
    // Takes the failing storage away again, as later tests would get it too.
    core::Core()->Register("xmlStorage", {});
}

TEST_F(OnlineData, AWaitingRequestIsStopped)
{
    service.next("mntView", {.delay = std::chrono::seconds(60)});
    EXPECT_FALSE(source->GetJob());
    // Fill() blocks until the answer comes, so it runs in a thread of its own. The data are made
    // in the capture, which is still evaluated in the thread of the test.
    auto filling = std::async(std::launch::async, [&, data = dataFor("up")] { source->Fill(data); });
    // Waits until the request has reached the service, so that there is a job to abort. qWaitFor()
    // keeps processing events meanwhile, which a plain sleep would not do.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !service.requests("mntView").isEmpty(); }, 30000));
    source->GetJob()->Abort();
    // get() waits for the thread and throws its exception again here. Only then is it certain that
    // the job is gone.
    EXPECT_THROW(filling.get(), Abort);
    EXPECT_FALSE(source->GetJob());
}

TEST_F(OnlineKeywords, ListsAreReadByPagesUpToTheirLimits)
{
    // Pages hold 500 keywords and are taken whole, so a limit of 600 gives 1000. Without a limit,
    // a third, empty page tells that the list has ended. The least number of visits is itself
    // excluded: above 990 are the ten keywords with 991 to 1000, and the first page already passes
    // that point.
    const struct { int most, least; size_t keywords, requests; } cases[] = {{500, 0, 500, 1}, {600, 0, 1000, 2}, {0, 0, 1000, 3}, {0, 990, 10, 1}};
    for (const auto &c : cases) {
        reports->asked.clear();
        // A project of its own for each case keeps what was read for one from changing the number
        // of requests of another.
        const auto list = BuildPomviaKeywordList({.project = newProject()->GetId(), .maxKeywords = c.most, .minVisits = c.least, .raiseExceptions = true});
        EXPECT_EQ(list->size(), c.keywords);
        EXPECT_EQ(size_t(reports->asked.size()), c.requests);
        // The lookup ignores case: "Tea 3" finds "tea 3" with 1000 - 3 visits.
        EXPECT_EQ(GetVisitsByKeyword(*list, "Tea 3"), 997);
    }
    // Only 1000 and 999 lie above 998, and Limited must tell that the list was cut.
    wanted.minVisits = 998;
    const TKeywordReport head = ReadKeywordReport(KeywordSource::Pomvia, wanted);
    EXPECT_TRUE(head.Limited);
    EXPECT_EQ(head.Rows, (decltype(head.Rows){{"tea 0", 1000}, {"tea 1", 999}}));
    // The first two stand for searches whose words are withheld, so they are dropped despite their
    // visits. Brackets within a real keyword must not have that effect.
    reports->keywords = {{"(not provided)", 9000}, {"(not set)", 40}, {"tea (not green)", 5}};
    const TKeywordReport hidden = ReadKeywordReport(KeywordSource::Pomvia, {.project = newProject()->GetId()});
    EXPECT_EQ(hidden.Rows, (decltype(hidden.Rows){{"tea (not green)", 5}}));
}

TEST_F(OnlineKeywords, AFailureOnALaterPageGivesNoList)
{
    // An empty trouble lets the first page through, so it is a later page that meets the 503. Half
    // a list would look like a complete one, hence no list at all is returned.
    service.next("pomviaView", {});
    service.next("pomviaView", {.http = 503, .times = 2});
    EXPECT_THROW(BuildPomviaKeywordList(wanted), zqVaxoCtrls::ESessionError);
    // Without raiseExceptions the failure is told by an empty reference, so such callers have to
    // check the result.
    EXPECT_FALSE(BuildPomviaKeywordList({.project = project->GetId()}));
    reports->keywords.clear();
    EXPECT_THROW(BuildPomviaKeywordList({.project = newProject()->GetId(), .raiseExceptions = true}), core::ENoData);
}

TEST_F(OnlineKeywords, VisitsAreFilledIn)
{
    // Semicolon, quotes, ampersand and angle brackets would break a list or XML that is not
    // escaped. The second keyword differs in case from the one in the list, and is not Latin.
    reports->keywords = {{"tea; \"green\" & <hot>", 7}, {"чай", 5}, {"zebra", 3}};
    // A count of 0 asks for a value; "kept" already has one and must retain it.
    TKeywordList list{{"tea; \"green\" & <hot>", 0}, {"Чай", 0}, {"unknown", 0}, {"kept", 4}, {"zebra", 0}};
    // Three keywords of 800,000 one-byte letters make 2.4 MB. Two of them fit into a request of 2
    // MB, the third needs another.
    for (const QChar letter : QString("uvw"))
        list[QString(800'000, letter)] = 0;
    FillVisits(wanted, list);
    EXPECT_EQ(reports->asked.size(), 2) << "2 MB a request";
    EXPECT_EQ(GetVisitsByKeyword(list, "tea; \"green\" & <hot>"), 7);
    EXPECT_EQ(GetVisitsByKeyword(list, "чай"), 5);
    EXPECT_EQ(GetVisitsByKeyword(list, "kept"), 4);
    EXPECT_EQ(GetVisitsByKeyword(list, "unknown"), std::nullopt);
}

TEST_F(OnlineKeywords, ASitesPasswordIsAskedForAndRemembered)
{
    // The umlaut and the ampersand check that the password survives encoding on its way to the
    // service.
    reports->passwords["guest"] = "gäst & co";
    wanted.maxKeywords = 1;
    // An unattended call must fail with a message, since nobody is there to close a dialog.
    EXPECT_EQ(errorOf([&] { BuildPomviaKeywordList({.project = project->GetId(), .raiseExceptions = true, .unattended = true}); }),
              "The site's guest password is required.");
    // The answer is prepared before the call, because the call does not return while its dialog is
    // open.
    answer("Pomvia", QDialogButtonBox::Cancel);
    EXPECT_THROW(BuildPomviaKeywordList(wanted), EXmlReportException);

    inDialog("Pomvia", [](QDialog &dialog) {
        EXPECT_EQ(control<QLabel>(dialog, "lblInfo").text(), "Enter Guest password");
        EXPECT_FALSE(dialog.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok)->isEnabled());
        auto &password = control<QLineEdit>(dialog, "PasswordEdit");
        // Key strokes leave the field empty whereas setText() fills it, so text typed for another
        // window does not end up in the password.
        QTest::keyClicks(&password, "typed elsewhere");
        EXPECT_EQ(password.text(), "");
        password.setText("wrong");
        control<QCheckBox>(dialog, "SavePasswordTBXCheckBox").setChecked(false);
        press(dialog, QDialogButtonBox::Ok);
        // Must be prepared within the first handler: the second dialog opens as soon as the wrong
        // password has been refused, before the outer call returns.
        inDialog("Pomvia", [](QDialog &again) {
            shoot(again, "site-password");
            EXPECT_TRUE(control(again, "lblRefused").isVisible());
            control<QLineEdit>(again, "PasswordEdit").setText("gäst & co");
            press(again, QDialogButtonBox::Ok);
        });
    });
    EXPECT_TRUE(BuildPomviaKeywordList(wanted));
    TKeywordList list{{"tea 1", 0}};
    // No dialog is prepared here, so the password has to come from the earlier call.
    FillVisits(wanted, list);
    EXPECT_EQ(GetVisitsByKeyword(list, "tea 1"), 999);

    const QByteArray sent = service.requests("pomviaView").last().web.body, scrambled = ScrambledPassword("gäst & co").toLatin1();
    EXPECT_TRUE(sent.contains(scrambled) && !Sessionxml::WithoutSecrets(sent).contains(scrambled)) << "not in traces";
    const QByteArray file = platform::readFile(platform::programFile("DB/stat.qdb"));
    // Looks for the tail after the umlaut, which has the same bytes in Latin-1 and UTF-8. The
    // scrambled form must not be in the file either.
    EXPECT_FALSE(file.contains("st & co") || file.contains(scrambled));
    // Saving an empty password removes the entry, which leaves none for this project.
    TStatisticsStore().SavePassword(*project, "guest", {});
    EXPECT_TRUE(TStatisticsStore().LoadPasswords(project->GetId()).isEmpty());
}

TEST_F(OnlineKeywords, AnAccessCodeLinksTheAnalyticsAccount)
{
    // The manager is looked up at each call, because the test drops it halfway and a held
    // reference would remain the former one.
    const auto manager = [] { return core::manager<IGAnalyticsManager>("jxReportOnline"); };
    int told = 0;
    // Adds up the codes of the notices: the refused code must add nothing, the two accepted ones 2
    // in all.
    const core::Subscription linked("notify.services", [&](const auto &, int code, const QVariant &) { told += code; });
    EXPECT_EQ(errorOf([&] { BuildAnalyticsKeywordList(wanted); }), "No account is linked.");
    EXPECT_EQ(errorOf([&] { manager()->RequestTokens("guess"); }), "The access code is not valid.");
    EXPECT_TRUE(manager()->GetTokenList()->IsEmpty());
    manager()->RequestTokens(reports->code);
    manager()->RequestTokens(reports->code);
    EXPECT_EQ(told, 2);
    EXPECT_EQ(reports->asked.size(), 4);

    manager()->GetTokenList()->Add("a b");
    // Dropping the manager makes the next one read its list from storage. Linking twice must have
    // left one token, and the item with a space is quoted.
    core::Core()->Register("jxReportOnline", {});
    EXPECT_EQ(manager()->GetTokenList()->GetCommaText(), "\"a b\",token-1");
    EXPECT_FALSE(zqVaxoUtils::TZQStorage().ReadStream("GA", "Tokens")->contains("token-1"));

    // Here the limit is exact, unlike the Pomvia list, which is rounded up to whole pages.
    wanted.maxKeywords = 700;
    EXPECT_EQ(BuildAnalyticsKeywordList(wanted)->size(), 700u);
    const auto data = dataFor("GA032-1");
    source->Fill(data);
    // The token is needed for asking, but must not get into the report's data, which can be saved
    // or published.
    EXPECT_EQ(query<jxFactory::IXmlObject>(data)->GetNode().EvalExpression("count(//*[contains(@value, 'token-1')])").GetAsInteger(), 0);
    manager()->GetTokenList()->Replace({});
}

TEST_F(OnlineKeywords, AnalyticsAccountsOfAnotherComputerStayWhileOneIsLinkedHere)
{
    zqVaxoUtils::TZQStorage storage;
    // Keeps what is stored now, or a protected empty list if there is nothing, to write it back at
    // the end.
    const auto ours = storage.ReadStream("GA", "Tokens").value_or(platform::protect({}));
    const auto afterStart = [] {
        core::Core()->Register("jxReportOnline", {});
        return core::manager<IGAnalyticsManager>("jxReportOnline")->GetTokenList();
    };
    // This text was not protected on this computer, so it cannot be read here. Linking an account
    // must work nevertheless and leave the foreign bytes as they are.
    storage.WriteStream("GA", "Tokens", "protected there");
    afterStart()->Replace({"here"});
    EXPECT_EQ(afterStart()->GetCommaText(), "here");
    EXPECT_EQ(storage.ReadStream("GA", "Tokens"), "protected there");
    // Once the stored list can be read again, it takes precedence over the one linked in the
    // meantime.
    storage.WriteStream("GA", "Tokens", platform::protect("there\r\n"));
    EXPECT_EQ(afterStart()->GetCommaText(), "there");
    storage.WriteStream("GA", "Tokens", ours);
    afterStart();
}

namespace {

struct Publishing : OnlineData
{
    // Client 0 is Ann with the id 3, client 1 is Bob with the id 4. The markup in Bob's name shows
    // whether the dialog escapes it.
    struct Client : Object<clients::IClientViewer>
    {
        explicit Client(int index) : index(index) {}
        QString GetName() const override { return index ? "Bob <b>" : "Ann"; }
        QString GetServerId() const override { return QString::number(3 + index); }
        bool HasPermission(int, const QString &plugin) const override { return plugin == "Zarazi"; }
        bool IsActive() const override { return true; }
        const int index;
    };
    struct Clients : Object<clients::IClientManager>
    {
        Ref<clients::IClientViewer> GetClient(int index) const override { return std::make_shared<Client>(index); }
        int GetClientCount() const override { return 2; }
        Ref<clients::IClientViewer> FindClient(const QString &id) const override { return id == "3" ? GetClient(0) : nullptr; }
        bool Synchronize(QString &) override { return false; }
    };

    Publishing()
    {
        useShipped();
        // The service confirms the ids 3 and 7. FindClient() knows only 3, so the result names Ann
        // alone, although both clients are offered.
        reports->clients = {"3", "7"};
        core::Core()->Register("clients", std::make_shared<Clients>());
        params->SetValue("project::localid", project->GetId());
        report->GetData()->Table("ranks")->AddRow()->SetValue("keyword", "чай & co");
    }
    // The fake clients are taken out of core, where they would otherwise remain for later tests.
    ~Publishing() override { core::Core()->Register("clients", {}); }
    QString publish(bool ask) const { return query<clients::IPublishableReport>(report)->Publish(ask); }

    const Ref<jxReport::IjxReport> report = newReport("RK12");
    const Ref<core::InamedValues> params = report->GetData()->Params();
};

} // namespace

TEST_F(Publishing, SendsTheDataAndNamesWhoGotThem)
{
    EXPECT_EQ(publish(false), "Ann");
    const auto sent = zqxml::TXmlDocument::CreateFromDoc(reports->published.value(0));
    EXPECT_EQ(sent.GetRootNode().EvalSingleNode("header/command").GetAttrValue("report"), "RK12");
    EXPECT_EQ(sent.GetRootNode().EvalSingleNode("body/report/data/rows/row/object").GetAttrValue("value"), "чай & co");

    const auto message = core::manager<jxReport::IreportManager>("jxReport")->CreateReportMessage();
    // The same report is added twice: both copies are sent, which makes three with the one above,
    // but Ann is named once.
    message->Add(report);
    message->Add(report);
    EXPECT_EQ(query<clients::IPublishableReport>(message)->Publish(false), "Ann");
    EXPECT_EQ(reports->published.size(), 3);

    // With this edition in place the report does not offer publishing at all, so the query gives
    // an empty reference.
    const Edition offline("");
    EXPECT_FALSE(query<clients::IPublishableReport>(report));
}

TEST_F(Publishing, AsksFirst)
{
    params->SetValue("report::filterdescr", "Profile - Default");
    answer("Publishing", QDialogButtonBox::Cancel);
    EXPECT_EQ(publish(true), "");
    EXPECT_TRUE(reports->published.isEmpty());

    inDialog("Publishing", [](QDialog &dialog) {
        dialog.findChild<QCheckBox *>()->click();
        shoot(dialog, "publish");
        // The dialog lists everybody who could get the report, while the result below names those
        // whom the service confirmed.
        EXPECT_THAT(control<QLabel>(dialog, "lblDescription").text().toStdString(), HasSubstr("Publish to client(s): Ann, Bob &lt;b&gt;"));
        press(dialog, QDialogButtonBox::Ok);
    });
    EXPECT_EQ(publish(true), "Ann");

    // Neither client has permission for this plugin, so there is nobody to publish to and the
    // button stays disabled.
    params->SetValue("report::plugin", "radovoz");
    inDialog("Publishing", [](QDialog &dialog) {
        EXPECT_FALSE(control(dialog, "btnPublish").isEnabled());
        dialog.reject();
    });
    EXPECT_EQ(publish(true), "");
}

TEST_F(Publishing, TellsWhatFailed)
{
    service.next("viewer", {.status = 5, .message = "Busy"});
    // MatchesRegex has to match the whole text, hence the wildcards on both sides of the message.
    EXPECT_THAT(errorOf([&] { publish(false); }).toStdString(), testing::MatchesRegex("Could not send the report: .*Busy.*"));
    // Here the transfer succeeds and the fault is inside the answer, which must count as a failure
    // as well.
    service.on("viewer", [](const OnlineRequest &, OnlineReply &reply) { reply.addXml("data", OnlineReports::fault(3, "Too large")); });
    EXPECT_EQ(errorOf([&] { publish(false); }), "Could not send the report: Wrong answer from server (Too large)");
    // An answer without any confirmation must not pass for success.
    service.on("viewer", [](const OnlineRequest &, OnlineReply &) {});
    EXPECT_EQ(errorOf([&] { publish(false); }), "Could not send the report: The Datacenter has not confirmed the report.");
    // Without a plugin the report cannot be addressed. The message lacks the words about sending
    // that the failures above begin with.
    params->SetValue("report::plugin", "");
    params->SetValue("report::id", "tree");
    EXPECT_EQ(errorOf([&] { publish(false); }), "jxReport: internal error 101. report_id = tree");
}
