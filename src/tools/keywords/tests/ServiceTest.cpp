#include "Crawlcfg/uConfObjIntf.h"
#include "FakeEngines.h"
#include "JXSECmn/Tools.h"
#include "Shop.h"
#include "Termcore/Export.h"
#include "Termcore/Results.h"
#include "jxFactory/Data.h"
#include "jxReportOnline/Online.h"
#include "online/Keywords.h"
#include "online/LoggedOn.h"
#include "online/Reports.h"
#include "platform/network/Connection.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"

using namespace Termcore;

namespace {

struct Service : testing::Test, Shop
{
    Service()
    {
        base->phrases = {{"green tea", "92500", "9250"}, {"tea b&b", "4000", "5000000000"}, {"緑茶 tea", "5", "?"}};
        reports->keywords = {{"green tea", 40}, {"oolong", 5}, {"teapot", 4}};
        JXSECmn::reg_Delete("Termhunter\\UI", "TickerLockedMessageLastTime");
        JXSECmn::reg_Delete("Termhunter\\UI", "DatabaseUpdatedMessageLastTime");
    }
    QStringList suggestions() const { return table(vwSuggestions, dat.Suggestions(), {meSearches, meCompetition}); }
    void activatePomvia() const
    {
        platform::Database projects(core::Storage()->File());
        execute(projects, "UPDATE SITES SET STAT_ACTIVATED = 1 WHERE ID_SITE = :ID", {{"ID", project}});
        core::EventManager()->Channel("projects::changed")->Post({}, 0);
    }

    LoggedOn service;
    const std::shared_ptr<OnlineKeywordBase> base = addKeywordCommands(service);
    const std::shared_ptr<OnlineReports> reports = addReportCommands(service);
};

// The page has a public address; a proxy brings it here.
struct Estimator : Service
{
    Estimator()
    {
        dat.AddPhrases({"tea b&b", "unknown"});
        platform::Registry::setValue(profile, "HTTP_Proxy", web.address());
        platform::Registry::setValue(profile, "Proxy_Exclude", "127.0.0.1");
        setProxyMode(platform::Connection::Manual);
        base->pageUrl = "http://203.0.113.7/page";
        base->pageHeader = "t-1";
        web.set("http://203.0.113.7/page", {.body = "content"});
    }
    ~Estimator() override { setProxyMode(platform::Connection::Direct); }
    void setProxyMode(int mode) const
    {
        platform::Registry::setValue(profile, "Proxy_Mode", mode);
        Crawlcfg::ConfigManager()->GetRoot()->Load();
    }
    QStringList figures() const { return table(vwPpc, dat.Keywords(), {meSearches, meCpc, mePpcCompetition, meAdPosition}); }

    WebServer web;
    const QString profile = zqBase::RegDefaultProfileKey();
    const QStringList estimated{"tea b&b|4000|0.85|0.4|", "unknown||||"};
};

} // namespace

TEST_F(Service, SuggestsWithTheTypedPhrases)
{
    base->rebuilding = true;
    search(vwSuggestions, "Tea,  GREEN tea");
    EXPECT_EQ(suggestions(), (QStringList{"green tea|92500|9250", "tea b&b|4000|5000000000", "緑茶 tea|5|", "tea||"}));
    QList<int> ids;
    QString exact;
    for (const TKeyword &keyword : dat.Suggestions())
        ids += keyword.Id, exact += keyword.Exact ? 'x' : '-';
    EXPECT_EQ(exact, "x--x");
    QLocale::setDefault(QLocale::English);
    EXPECT_EQ(ClipboardText({dat, vwSuggestions}, ids, true),
              "green tea\t92,500\t9250\t1,000.000\r\ntea b&b\t4,000\t5000000000\t< 0.001\r\n緑茶 tea\t< 10\t\t\r\ntea\t\t\t");
    QLocale::setDefault(QLocale::system());

    base->limit = 3;
    search(vwSuggestions, "Tea, GREEN tea");
    EXPECT_EQ(phrases(dat.Suggestions()), (QStringList{"green tea", "tea b&b", "tea"}));
    EXPECT_EQ(log.size(), 1) << "the update is told once a day";
    EXPECT_EQ(SuggestionsOf({.Phrases = {{.Phrase = "ışık"}}}, {"Işık"}).size(), 1);
}

TEST_F(Service, KeepsTheSuggestionsUntilThereAreNewOnes)
{
    search(vwSuggestions, "green");
    const QStringList kept = suggestions();
    for (const char *count : {"many", "2"}) {
        service.on("searchq8", [count](const OnlineRequest &, OnlineReply &reply) { reply.add("RECC", count), reply.add("P1", "x"); });
        search(vwSuggestions, "green");
        EXPECT_EQ(suggestions(), kept);
        EXPECT_EQ(std::exchange(log, {}).size(), 1) << count;
    }

    addKeywordCommands(service)->locked = true;
    service.forgetRequests();
    search(vwSuggestions, "green");
    search(vwSuggestions, "green");
    run.RefreshBasket(vwSpy);
    finish();
    EXPECT_EQ(suggestions(), kept);
    EXPECT_EQ(log.filter("exceeded the daily query limit").size(), 3);
    EXPECT_EQ(service.commands(), "searchq8");
}

TEST_F(Service, StopBreaksOffARequest)
{
    service.next("searchq8", {.delay = std::chrono::minutes(5)});
    run.Search(vwSuggestions, "stopped");
    ASSERT_TRUE(QTest::qWaitFor([&] { return !service.requests("searchq8").isEmpty(); }, 60'000));
    run.Stop();
    finish();
    EXPECT_EQ(suggestions() + log, QStringList());
}

TEST_F(Service, RefreshesFiguresAndVisits)
{
    activatePomvia();
    dat.Add({{{.Phrase = "Green Tea"}}, {{.Phrase = "緑茶 tea", .Competition = 7}}, {{.Phrase = "other", .Searches = 1}}});
    run.RefreshBasket(vwSpy);
    finish();
    EXPECT_EQ(table(vwSpy, dat.Keywords(), {meSearches, meCompetition, meVisits}), (QStringList{"Green Tea|92500|9250|40", "緑茶 tea|5|7|", "other|1||"}));
    EXPECT_EQ(TViewData(dat, vwSpy).HighestVisits(id("other")), 40);
    EXPECT_EQ(log, QStringList());

    const auto request = JXSECmn::NewNamedValues();
    request->SetValue("project_id", project);
    const auto visits = [&] {
        const auto data = query<jxFactory::IjxData>(query<core::IExportExtension>(NewExportExtension({}))->CreateExporter(request)->GetData());
        const auto row = data->Table("data")->FirstRow();
        return row->GetValue("visits").toString() + row->NextRow()->GetValue("visits").toString();
    };
    EXPECT_EQ(visits(), "40-");
    dat.AddPhrases({"one more"}); // or the last answer would do
    service.next("pomviaView", {.status = 500, .times = 9});
    EXPECT_EQ(visits(), "") << "nobody knows";
}

TEST_F(Service, SuggestsWhatHasBroughtVisits)
{
    activatePomvia();
    FakeEngines engines;
    engines.show(FakeEngines::Alpha, "oolong", {{6, "http://shop.test/"}});
    rankOn(vwPomvia, FakeEngines::Alpha, 1);
    choose([](TOptions &options) { options.Pomvia.Rankings = true; });
    search(vwPomvia);
    EXPECT_EQ(table(vwPomvia, dat.Suggestions(), {meVisits, meSearches, meRanking}), (QStringList{"green tea|40|92500|0", "oolong|5||6"}));
    CopyToBasket(dat, {dat, vwPomvia}, {dat.Suggestions().first().Id});
    EXPECT_EQ(table(vwSpy, dat.Keywords(), {meVisits}), QStringList("green tea|40"));

    const QStringList known = table(vwPomvia, dat.Suggestions(), {meVisits, meSearches, meRanking});
    engines.show(FakeEngines::Alpha, "oolong", {});
    engines.refuse(FakeEngines::Alpha, 1);
    base->locked = true;
    search(vwPomvia);
    EXPECT_TRUE(run.HasErrors());
    EXPECT_EQ(table(vwPomvia, dat.Suggestions(), {meVisits, meSearches, meRanking}), known) << "what was refused keeps its figure";

    choose([](TOptions &options) { options.Pomvia.MinVisits = 40; });
    search(vwPomvia);
    EXPECT_TRUE(dat.Suggestions().isEmpty());
    EXPECT_EQ(dat.Options().Pomvia.Status, stBelowMinimum);
}

TEST_F(Service, TellsThatThereAreNoStatistics)
{
    activatePomvia();
    reports->keywords.clear();
    search(vwPomvia);
    EXPECT_EQ(dat.Options().Pomvia.Status, stNotFound);
}

TEST_F(Service, TellsOfTroubleWithTheAnalyticsOnceADay)
{
    search(vwAnalytics);
    EXPECT_TRUE(reports->asked.isEmpty());
    const auto tokens = core::manager<jxReportOnline::IGAnalyticsManager>("jxReportOnline")->GetTokenList();
    tokens->Replace({"revoked"});
    search(vwAnalytics);
    search(vwAnalytics);
    EXPECT_EQ(dat.Options().Analytics.Status, stNoAccess);
    EXPECT_EQ(log, QStringList("No account is linked."));
    tokens->Replace({reports->token});
    search(vwAnalytics);
    EXPECT_EQ(dat.Options().Analytics.Status, stFetched);
    EXPECT_EQ(table(vwAnalytics, dat.Suggestions(), {meVisits}), (QStringList{"green tea|40", "oolong|5"}));
    tokens->Replace({});
}

TEST_F(Estimator, LoadsAPageAndAsksForTheCaptcha)
{
    base->captcha = "picture";
    run.OnCaptcha = [&](const QByteArray &picture, const auto &answer) { answer(picture == "picture" ? base->captchaText : "other"); };
    analyze(vwPpc);
    EXPECT_EQ(figures(), estimated);
    EXPECT_EQ(log, QStringList());
    ASSERT_EQ(base->dialogue.size(), 3);
    EXPECT_EQ(base->dialogue[1]["code"] + base->dialogue[1]["content"], "200Y29udGVudA==");
    EXPECT_FALSE(base->dialogue[2].contains("captcha_image"));
    const WebRequest asked = web.requests().at(0);
    EXPECT_EQ(asked.method + asked.body + asked.value("X-Ticket"), "POSTq=1t-1");

    run.OnCaptcha = [&](const auto &...) { run.Cancel(); };
    analyze(vwPpc);
    EXPECT_EQ(figures(), estimated);

    web.forgetRequests();
    web.set("http://203.0.113.7/page", {.delay = std::chrono::minutes(5)});
    run.Analyze(vwPpc);
    ASSERT_TRUE(QTest::qWaitFor([&] { return !web.requests().isEmpty(); }, 60'000));
    EXPECT_EQ(run.State(meCpc, id("unknown")), csScanning);
    run.Stop();
    finish();
    EXPECT_EQ(figures() + log, estimated);

    web.set("http://203.0.113.7/page", {});
    run.OnCaptcha = [](const auto &, const auto &answer) { answer("mistyped"); };
    analyze(vwPpc);
    EXPECT_EQ(figures(), estimated);
    EXPECT_EQ(log.size(), 1) << "the old figures would pass for new ones";
}

TEST_F(Estimator, ServesTheSummaryOfOneCountry)
{
    choose([](TOptions &options) { options = {.Rankings = false, .Pages = false, .Titles = false}; });
    analyze(vwSummary);
    EXPECT_EQ(service.commands(), "searchq_rescan");
    choose([](TOptions &options) { options.Country = TEstimatorLists::Get().Entries(egCountries).at(1).Id; });
    EXPECT_EQ(table(vwSummary, dat.Keywords(), {meSearches, meKei}).first(), "tea b&b||");
    analyze(vwSummary);
    EXPECT_EQ(table(vwSummary, dat.Keywords(), {meSearches}).first(), "tea b&b|400");
    EXPECT_EQ(dat.Keywords().first().Searches, 4000);
}

TEST_F(Estimator, ChangesNothingAfterAHarmfulOrGarbledAnswer)
{
    analyze(vwPpc);
    base->phrases[1].searches = "1";
    const auto expectRefusal = [&](const QString &what) {
        analyze(vwPpc);
        EXPECT_EQ(figures(), estimated) << qPrintable(what);
        EXPECT_EQ(std::exchange(log, {}).size(), 1) << qPrintable(what);
    };
    web.forgetRequests();
    for (const QString &url : QStringList{web.url(), "http://localhost/", "http://a.localhost/", "http://2130706433/", "http://[::ffff:10.0.0.1]/",
                                          "http://203.0.113.7@127.0.0.1/", "file:///etc/passwd", "ftp://203.0.113.7/"}) {
        base->pageUrl = url;
        expectRefusal(url);
    }
    base->pageUrl = "http://203.0.113.7/page";
    base->pageHeader = "a\nHost: intranet";
    expectRefusal("line break");
    EXPECT_TRUE(web.requests().isEmpty());

    base->pageHeader = "a";
    web.set("http://203.0.113.7/page", {.status = 302, .lines = {"Location: http://192.168.0.1/"}});
    expectRefusal("redirection");
    EXPECT_EQ(web.requests().size(), 1);

    for (const char *answer : {"<data", "<data/>", "<data><stage>endless</stage></data>"}) {
        service.on("traffic_estimator", [answer](const OnlineRequest &, OnlineReply &reply) { reply.addXml("treData", answer); });
        expectRefusal(answer);
    }
}

TEST_F(Estimator, KeepsWhatCameBeforeAFailure)
{
    int answers = 0;
    service.on("traffic_estimator", [&](const OnlineRequest &, OnlineReply &reply) {
        reply.addXml("treData", answers++ ? "<data/>" : "<data><action>result</action><stage>more</stage><result><text>Tea b&amp;b</text><cpc>0.85</cpc></result></data>");
    });
    analyze(vwPpc);
    EXPECT_EQ(figures().first(), "tea b&b||0.85||");
    EXPECT_EQ(log.size(), 1);
}
