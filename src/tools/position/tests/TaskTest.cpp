// The scheduled check with its pages and reports, and the dashboard's blocks.
#include "JXSECmn/Tools.h"
#include "NewProject.h"
#include "Posicore/scan/Task.h"
#include "TeaShop.h"
#include "ToolWindow.h"
#include "core/Dashboard.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/system/Application.h"
#include <QComboBox>
#include <QRadioButton>
#include <QTemporaryDir>

using namespace Posicore;
using JXSEBaseDlg::TScanTaskConfig;
using testing::HasSubstr;

namespace {

struct ScheduledCheck : testing::Test
{
    int run()
    {
        task->Start();
        EXPECT_TRUE(ToolWindow::waitFor([this] { return task->Status() == core::Stopped; }));
        return task->GetExitCode();
    }

    std::string csv()
    {
        const auto report = JXSECmn::NewJXReport(task->getAvailReports());
        EXPECT_TRUE(task->FillReport(report, 0));
        const QTemporaryDir folder;
        QFile file(folder.filePath("report.csv"));
        const auto renderer = report->Renderer<jxReport::IreportRendererCSV>();
        renderer->SetFileName(file.fileName());
        renderer->Render();
        return file.open(QIODevice::ReadOnly) ? file.readAll().toStdString() : std::string();
    }

    Ref<core::IDashboardExtension> feed() const
    {
        using Create = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
        return query<core::IDashboardExtension>(platform::exported<Create>("Posidash", "CreateDashboardExtension")(plugin, {}));
    }

    Ref<jxReport::IjxReport> reportOf(const char *id, int profile = 0) const
    {
        const auto report = JXSECmn::NewJXReport(id);
        report->GetData()->Params()->SetValue("report::id", id);
        report->GetData()->Params()->SetValue("project::localid", project->GetId());
        report->GetData()->Params()->SetValue("profile::id", profile);
        return report;
    }

    QStringList block(const char *id, const QStringList &columns, int profile = 0) const
    {
        const auto report = reportOf(id, profile);
        feed()->FillReport(report);
        QStringList days;
        for (auto row = report->GetData()->Table("main")->FirstRow(); row; row = row->NextRow()) {
            QStringList figures;
            for (const QString &column : columns)
                figures += row->GetValue(column).toString();
            days += figures.join(' ');
        }
        return days;
    }

    FakeEngines engines;
    const Ref<core::ISiteGeneric> project = newProject();
    const TeaShop shop{project->GetUrl()};
    const Ref<core::IPluginHelper> plugin = std::make_shared<TestPlugin>("Zarazi");
    const Ref<JXSEBaseDlg::TScanTask> task = CreateZaraziTask(plugin, project);
    TScanTaskConfig &config = task->TaskConfig();
};

TEST_F(ScheduledCheck, RunsEachKindAndFillsItsReport)
{
    engines.otherwise = [this](int, const QString &) { return FakeEngines::Results{{2, shop.url + "green"}, {4, "http://rival.test/"}}; };
    for (const JXSEBaseDlg::TTaskKind &kind : config.Kinds()) {
        SCOPED_TRACE(kind.Name.toStdString());
        config.SetReportCode(kind.Code);
        EXPECT_LE(run(), core::WithRemarks);
        EXPECT_EQ(task->GetCanPublish(), kind.Code != -8002);
        if (task->GetCanPublish()) {
            EXPECT_THAT(csv(), HasSubstr(kind.Code == -7102 ? "green" : kind.Code == -10101 ? "Alpha" : "ival"));
        }
    }
}

TEST_F(ScheduledCheck, ReportsTheChosenViewAndComparison)
{
    shop.storeThreeDays();
    std::set<std::string> reports;
    for (int view = 0; view < 4; ++view) {
        config.SetView(view);
        reports.insert(csv());
    }
    EXPECT_EQ(reports.size(), 4u);
    config.SetCompCode(TScanTaskConfig::BestEver);
    const auto report = JXSECmn::NewJXReport("RK12");
    ASSERT_TRUE(task->FillReport(report, 0));
    EXPECT_EQ(report->GetData()->Table("mail_options")->FirstRow()->GetValue("data").toString(), "best_by_key");
    EXPECT_TRUE(report->GetData()->Params()->GetValue("report::description").toString().startsWith("This report shows"));
    EXPECT_EQ(report->GetData()->Table("summary")->FirstRow()->GetValue("down").toInt(), 2); // against the previous scan it is one
}

TEST_F(ScheduledCheck, IsNoSuccessAfterRefusalsOrWithoutItsProfile)
{
    engines.refuse(FakeEngines::Beta, 2);
    EXPECT_EQ(run(), core::WithRemarks);
    const auto report = JXSECmn::NewJXReport("RK12");
    EXPECT_TRUE(task->FillReport(report, 0));
    EXPECT_EQ(report->GetData()->Params()->GetValue("report::info_value_10").toString(),
              "Beta: The search engine refuses to answer for now.");
    engines.refuse(FakeEngines::Alpha, 1);
    engines.show(FakeEngines::Alpha, "green tea", {}); // empties the cache
    EXPECT_EQ(run(), core::FailedOrCancelled) << "no query was answered";
    config.SetProfileId(config.Kind().Code, 99);
    EXPECT_FALSE(task->IsValid());
    EXPECT_EQ(run(), core::FailedOrCancelled);
}

TEST_F(ScheduledCheck, SendsNoEarlierDayWhenItCanSaveNothing)
{
    engines.hold("green tea", 1);
    task->Start();
    EXPECT_TRUE(ToolWindow::waitFor([this] { return engines.isHolding(); }));
    shop.store.Remove();
    engines.release();
    EXPECT_TRUE(ToolWindow::waitFor([this] { return task->Status() == core::Stopped; }));
    EXPECT_EQ(task->GetExitCode(), core::FailedOrCancelled);
}

TEST_F(ScheduledCheck, KnowsTheMarksOfItsProfiles)
{
    const int profile = shop.store.Select(repScore).Profile.Id;
    shop.store.ProfileChange([&](TProfileDocument &document) { Profile_Init(document.Root(), repScore)->GetChild(profile)->SetValue(field::Mark, 65538); });
    EXPECT_EQ(task->ProfileMark(-6002, profile), 258);
    EXPECT_EQ(task->ProfileMark(-10101, shop.store.Select(repMySite).Profile.Id), -1);
}

TEST_F(ScheduledCheck, KeepsKeywordsThatAreAddedMeanwhile)
{
    int place = 0; // a scan notes in the profile that it has results for a location
    shop.store.ProfileChange([&](TProfileDocument &document) { place = document.PutLocation({.Engine = FakeEngines::Alpha, .Text = "Rome"}); });
    shop.changeProfile(repMySite, [&](TNamedProfile &profile) { profile.Engines = {place}; });
    engines.hold("green tea", 2);
    task->Start();
    ASSERT_TRUE(ToolWindow::waitFor([this] { return engines.isHolding(); }));
    shop.store.ProfileChange([](TProfileDocument &document) { document.PutKeyword({.Text = "oolong"}); });
    engines.release();
    ASSERT_TRUE(ToolWindow::waitFor([this] { return task->Status() == core::Stopped; }));
    const TProfileDocument document = shop.store.ProfileLoad();
    EXPECT_TRUE(document.Locations().last().HasResults);
    EXPECT_EQ(std::ranges::count(document.Keywords(), "oolong", &TPhrase::Text), 1);
}

TEST_F(ScheduledCheck, AnswersTheNoticeThatAsksForAScan)
{
    const QString key = ReportKey(repMySite) + QString::number(project->GetId()) + "\\rescan", profile = QString::number(shop.store.Select(repMySite).Profile.Id);
    JXSECmn::reg_SetBool(key, profile, true); // the scan rules were changed
    run();
    EXPECT_FALSE(JXSECmn::reg_GetBool(key, profile));
}

TEST_F(ScheduledCheck, PagesFollowTheKind)
{
    const auto form = query<core::ITaskForm>(JXSEBaseDlg::CreateScanTaskForm(plugin, task, "Ranking"));
    QWidget window;
    form->ShowConfigPage(&window, core::ITaskForm::Parameters, &window);
    form->ShowConfigPage(&window, core::ITaskForm::Mail, &window);
    if (const QString folder = qEnvironmentVariable("SCREENSHOTS"); !folder.isEmpty()) {
        window.resize(600, 480);
        window.grab().save(folder + "/task.png");
    }
    EXPECT_EQ(control<QLabel>(window, "DescriptionLabel").text(), "SEs: 2, Keywords: 3, search in 3 pages.");
    config.SetCompCode(TScanTaskConfig::BestOfYear);
    window.findChildren<QRadioButton *>()[1]->click();
    EXPECT_EQ(control<QComboBox>(window, "cmbComp").count(), 2);
    EXPECT_TRUE(control(window, "cmbForm").isHidden());

    const auto restored = CreateZaraziTask(plugin, project);
    restored->Load(task->Save());
    EXPECT_EQ(restored->GetShortDescription(), R"(report="Indexed pages";profile="Teas";comparedata="Previous";reportview="")");
}

TEST_F(ScheduledCheck, TakesNoOtherProfileUnaskedForADeletedOne)
{
    const int profile = config.ProfileId();
    config.SetProfileId(config.Kind().Code, 99);
    const auto form = query<core::ITaskForm>(JXSEBaseDlg::CreateScanTaskForm(plugin, task, "Ranking"));
    QWidget window;
    form->ShowConfigPage(&window, core::ITaskForm::Parameters, &window);
    EXPECT_FALSE(task->IsValid());
    auto &profiles = control<QComboBox>(window, config.Kind().ProfileField);
    EXPECT_EQ(profiles.currentText(), "");
    profiles.setCurrentIndex(profiles.findData(profile));
    Q_EMIT profiles.activated(profiles.currentIndex());
    EXPECT_TRUE(task->IsValid());
}

TEST_F(ScheduledCheck, DashboardCountsEachDay)
{
    EXPECT_THROW(block("dash_SiteRankings", {}), core::ENoData);
    QList<int> rivals;
    const auto exchangeRivals = [&](TNamedProfile &profile) { std::swap(profile.Competitors, rivals); };
    shop.changeProfile(repCompetitors, exchangeRivals);
    EXPECT_THROW(block("dash_Competitors", {}), core::ENotConfigured) << "without competitors there is nothing to retrieve";
    shop.changeProfile(repCompetitors, exchangeRivals);
    shop.storeThreeDays();
    EXPECT_EQ(block("dash_SiteRankings", {"top5", "top10", "top20"}), QStringList({"3 2 0", "3 2 0", "2 2 1"})) << "white tea wasn't answered on the third day";
    const auto filled = reportOf("dash_SiteRankings");
    feed()->FillReport(filled);
    EXPECT_EQ(filled->GetData()->Params()->GetValue(core::CountsFrom).toDate(), shop.second) << "and its former place counts";
    EXPECT_EQ(filled->GetData()->Params()->GetValue(core::MissingResults), 0);
    const auto scheduled = reportOf("dash_SiteRankings");
    EXPECT_EQ(feed()->GetDataTime(scheduled).date(), shop.third);
    scheduled->GetData()->Params()->SetValue(core::AsksForMeasuring, true);
    EXPECT_EQ(feed()->GetDataTime(scheduled).date(), shop.second) << "a scheduled refresh on the third day asks for it again";
    EXPECT_EQ(block("dash_Competitors", {"site1", "site2"}), QStringList({"3 0", "3 0", "2 0"}));
    const auto competitors = reportOf("dash_Competitors");
    feed()->FillReport(competitors);
    EXPECT_EQ(competitors->GetData()->Table("columns")->FirstRow()->GetValue("title"), "Rival");
    EXPECT_EQ(competitors->GetData()->Params()->GetValue(core::Remark), "Top 5");
    QList<int> engines{TeaShop::Beta};
    const auto exchange = [&](TNamedProfile &profile) { std::swap(profile.Engines, engines); };
    shop.changeProfile(repScore, exchange);
    EXPECT_THROW(block("dash_Score", {}), core::ENotConfigured) << "an unknown score isn't 0";
    shop.changeProfile(repScore, exchange);
    shop.changeProfile(repScore, [](TNamedProfile &profile) { profile.Formula = "Position"; });
    EXPECT_EQ(block("dash_Score", {"site1", "site2"}), QStringList({"22 120", "24 120", "29 120"}));
    EXPECT_THROW(block("dash_Score", {}, 77), core::ENotConfigured) << "a deleted profile's place is taken by none";
}

TEST_F(ScheduledCheck, DashboardKeepsAScoreWhileTheEngineTellsNoTotal)
{
    const auto found = [](int keyword, int total) {
        return TQueryResult{TeaShop::Alpha, keyword, total, {TeaShop::Rival}, {TeaShop::hit(1, {}, TeaShop::Rival)}};
    };
    for (const auto &[day, green, white] : {std::tuple(shop.first, 1'000'000, 1'000'000), {shop.second, 0, 1'000'000}, {shop.third, 0, 0}})
        shop.store.StoreResults(repScore, day, {found(TeaShop::Green, green), found(TeaShop::White, white)});
    const QStringList scores = block("dash_Score", {"site1"});
    EXPECT_GT(scores.value(0).toInt(), 0);
    EXPECT_EQ(scores.value(1), scores.value(0));
    EXPECT_EQ(scores.value(2), "") << "or it would seem to stand still for months";
}

TEST_F(ScheduledCheck, DashboardTakesNoScoreOfAnEarlierDayForANewFindWithoutTotal)
{
    for (const auto &[day, hits] : {std::pair(shop.second, QList<THit>()), {shop.third, {TeaShop::hit(1, {}, TeaShop::Rival)}}}) {
        shop.store.StoreResults(repScore, day, {{TeaShop::Alpha, TeaShop::Green, 1'000'000, {TeaShop::Rival}, {TeaShop::hit(1, {}, TeaShop::Rival)}},
                                                {TeaShop::Beta, TeaShop::Green, 0, {TeaShop::Rival}, hits}});
    }
    const auto report = reportOf("dash_Score");
    feed()->FillReport(report);
    EXPECT_FALSE(report->GetData()->Params()->GetValue(core::CountsFrom).toDate().isValid());
    EXPECT_EQ(report->GetData()->Params()->GetValue(core::MissingResults), 4) << "of six queries only two were ever answered";
}

TEST_F(ScheduledCheck, DashboardKeepsWhatWithdrawnEnginesHaveFound)
{
    constexpr int withdrawn = -999999;
    shop.changeProfile(repMySite, [](TNamedProfile &profile) { profile.Engines = {withdrawn}; });
    shop.store.StoreResults(repMySite, shop.third, {{withdrawn, TeaShop::Green, 0, {}, {TeaShop::hit(3, "/green")}}});
    EXPECT_EQ(block("dash_SiteRankings", {"top5"}), QStringList("1"));
    EXPECT_EQ(run(), core::FailedOrCancelled) << "nobody can be asked";
}

TEST_F(ScheduledCheck, DashboardBeginsWithWhatIsKnownFromBefore)
{
    const auto store = [this](int daysAgo, const QList<int> &keywords) {
        QList<TQueryResult> results;
        for (const int keyword : keywords)
            results.append({.Engine = TeaShop::Alpha, .Keyword = keyword, .Hits = {TeaShop::hit(1, "/")}});
        shop.store.StoreResults(repMySite, shop.today.addDays(-daysAgo), results);
    };
    store(90, {TeaShop::Green, TeaShop::Black}); // refused ever since
    for (int daysAgo = 60; daysAgo > 0; --daysAgo)
        store(daysAgo, {TeaShop::Green});
    for (const int daysAgo : {50, 5})
        store(daysAgo, {TeaShop::White});
    EXPECT_EQ(block("dash_SiteRankings", {"top5"}), QStringList(30, "3"));
    const auto moreSince = [this] {
        const auto report = reportOf("dash_SiteRankings");
        feed()->FillReport(report);
        return report->GetData()->Params()->GetValue(core::CountsMoreSince).toDate();
    };
    EXPECT_FALSE(moreSince().isValid());
    shop.store.StoreResults(repMySite, shop.today.addDays(-3), {{.Engine = TeaShop::Beta, .Keyword = TeaShop::White, .Hits = {TeaShop::hit(1, "/")}}});
    EXPECT_EQ(moreSince(), shop.today.addDays(-3)) << "the line rises, and no ranking has";
}

} // namespace
