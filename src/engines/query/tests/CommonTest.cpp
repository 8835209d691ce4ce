#include "JXSECmn/Common.h"
#include "JXSECmn/Engines.h"
#include "JXSECmn/Frames.h"
#include "JXSECmn/Localize.h"
#include "JXSECmn/Projects.h"
#include "JXSECmn/Values.h"
#include "JXSEIntf/Connector.h"
#include "JXSEIntf/Interfaces.h"
#include "core/Coreinst.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoUtils/uStorage.h"
#include <gmock/gmock.h>
#include <thread>

using namespace JXSECmn;
using testing::ElementsAre, testing::HasSubstr;

namespace {

std::string errorOf(const std::function<void()> &work)
{
    try {
        work();
    } catch (const Exception &error) {
        return error.what();
    }
    return {};
}

class Databases : public testing::Test
{
protected:
    static void SetUpTestSuite()
    {
        const QString file = platform::programFolder() + "/DB/zarazi.qdb";
        ASSERT_TRUE(QFile::rename(file, file + ".away"));
        EXPECT_THAT(errorOf([] { TFib fib("zarazi"); }), HasSubstr("ZARAZI.QDB\r\nfile hasn't been found."));
        ASSERT_TRUE(QFile::rename(file + ".away", file));
    }
};

int projects(const QString &name)
{
    TFib fib("ZARAZI");
    const TFibOpen open(fib);
    fib.SetSql("SELECT COUNT(*) AS CNT FROM TAB_PROJECTS WHERE NAME = ?NAME AND '?x' = '?x'");
    fib.Param("NAME", name);
    fib.QueryBegin();
    return fib.Next() ? fib.Field("CNT").toInt() : -1;
}

TEST_F(Databases, CommitWhenTheLastCloseWasAskedTo)
{
    TFib fib("zarazi");
    const auto add = [&](const char *name) {
        fib.SetSql("INSERT INTO TAB_PROJECTS VALUES (GEN_ID(GEN_PROJECT, 1), :NAME)");
        fib.Param("NAME", QString(name));
        fib.QueryExec();
    };
    fib.Open();
    add("rolled back");
    fib.Close();
    fib.Open();
    add("at once");
    fib.CommitNow();
    add("forgotten");
    fib.Close();
    {
        const TFibOpen outer(fib);
        {
            const TFibOpen inner(fib);
            add("kept");
            fib.Commit();
        }
        EXPECT_EQ(projects("kept"), 0) << "only the last Close() ends the transaction";
    }
    EXPECT_NE(errorOf([&] {
        const TFibOpen open(fib);
        add("broken off");
        fib.Commit();
        throw Exception("x");
    }), "");
    EXPECT_EQ(projects("rolled back") + projects("forgotten") + projects("broken off"), 0);
    EXPECT_EQ(projects("at once") + projects("kept"), 2);
}

TEST_F(Databases, DoNothingOnceStopped)
{
    bool ownerStopped = false;
    TFib fib("SEKB", [&] { return ownerStopped; });
    const TFibOpen open(fib);
    fib.SetSql("SELECT ID FROM SE");
    fib.QueryBegin();
    EXPECT_TRUE(fib.Next());
    ownerStopped = true;
    EXPECT_FALSE(fib.Next());
    EXPECT_FALSE(fib.Field("ID").isValid());
    ownerStopped = false;
    fib.Terminate();
    EXPECT_FALSE(fib.Next());
    fib.SetSql("no SQL at all");
    fib.QueryExec();
}

TEST_F(Databases, KnowProjectsByTheirAddress)
{
    EXPECT_EQ(CheckProject_new("zarazi", "http://A.test/Shop", false), 0);
    const int id = CheckProject_new("zarazi", "http://A.test/Shop", true);
    EXPECT_GT(id, 0);
    EXPECT_EQ(CheckProject_new("zarazi", "http://a.TEST/Shop", true), id);
    EXPECT_EQ(projects("http://a.test/Shop"), 1);

    const int project = CheckProject("Dezari_http://a.test/");
    EXPECT_EQ(CheckProject("Dezari_http://A.test/"), project);
    TFib fib("SEDATA");
    {
        const TFibOpen open(fib);
        EXPECT_EQ(doCheckProject(fib, "http://A.TEST/", false), 0);
        EXPECT_GT(doCheckProject(fib, "http://a.test/", true), 0); // this one's end is its caller's
    }
    EXPECT_EQ(doCheckProject(fib, "http://a.test/", false), 0);
}

TEST_F(Databases, MakeAProjectOnceForAllWhoMeetIt)
{
    std::array<int, 6> ids{};
    {
        std::vector<std::jthread> callers;
        for (int &id : ids)
            callers.emplace_back([&id] { id = CheckProject("Dezari_http://new.test/"); });
    }
    EXPECT_EQ(std::set(ids.begin(), ids.end()).size(), 1);
}

TEST_F(Databases, KeepTextsAndVariables)
{
    TFib fib("sedata");
    const TFibOpen open(fib);
    fib.SetSql("EXECUTE PROCEDURE ZARAZISNIPPET1_ADD_PROC(?SE, ?PHRASE, ?DT, ?COMP)");
    for (const char *name : {"SE", "PHRASE", "DT", "COMP"})
        fib.Param(name, 1);
    fib.QueryExec();
    EXPECT_GT(fib.Field("ID").toInt(), 0);

    EXPECT_EQ(ReadDataStoreStr("width"), "");
    WriteDataStoreStr("width", "á 1");
    WriteDataStoreStr("count", 5);
    EXPECT_EQ(ReadDataStoreStr("width") + ReadDataStoreStr("count"), "á 15");
    EXPECT_NE(GetKBValue("SettingsUnknownKeyword"), "");
    EXPECT_TRUE(CheckSEDataDBRevision(491));
    EXPECT_FALSE(CheckSEDataDBRevision(1'000'000));
    const int group = AddValuesToCacheId({3, 1, 2});
    EXPECT_THAT(GetValuesFromCacheId(group), ElementsAre(1, 2, 3));
    DeleteValuesFromCacheId(group);
    EXPECT_THAT(GetValuesFromCacheId(group), ElementsAre());
}

TEST(Engines, AreListedAsOffered)
{
    platform::Database database = platform::openDatabase("SEKB");
    execute(database, "INSERT INTO DESCRIPTION_DEBUG VALUES (-2402, 1)");
    execute(database, "UPDATE SE SET VARCHECKNAME = 'NoSuchKey' WHERE ID = -2403");
    execute(database, "UPDATE SE SET VARCHECKNAME = 'DBRevision' WHERE ID = -2404");
    const auto all = getSesInfo();
    EXPECT_FALSE(all->IsChild(-2402) || all->IsChild(-2403));
    EXPECT_TRUE(all->IsChild(-2404));
    const auto google = getSesPlug(-1662)->GetChild(-1604);
    EXPECT_EQ(google->GetValue(0).toString(), "Google");
    EXPECT_TRUE(google->GetValue(7).toBool());
    EXPECT_FALSE(getSesImages().value(google->GetValue(2).toInt()).isNull());
    EXPECT_FALSE(getSesPlug(-1662)->IsChild(-1441));
    execute(database, "DELETE FROM DESCRIPTION_DEBUG");
    execute(database, "UPDATE SE SET VARCHECKNAME = NULL");
    EXPECT_FALSE(getSesInfo()->IsChild(-2402));
    platform::Registry::setValue(zqBase::RegCoreKey(), "DBRevision", 1'000'000); // another knowledge base has been installed
    EXPECT_TRUE(getSesInfo()->IsChild(-2402));
    EXPECT_FALSE(getSesImages().value(getSesInfo()->GetChild(-1604)->GetValue(2).toInt()).isNull());
}

TEST(Engines, AreShownInTheirOrder)
{
    QList<QIcon> images;
    const QList<TJXSEDescription> engines = GetSEIds(-1659, "-2405,-2401,-1381,7,-1604", images);
    ASSERT_EQ(engines.size(), 4);
    EXPECT_EQ(images.size(), 4);
    EXPECT_EQ(engines[3].ImageIndex, 3);
    const QList<int> order = SesSortByName(engines);
    EXPECT_THAT(order, ElementsAre(3, 2, 1, 0)) << "Google, Yahoo!, Baidu, Mojeek";
    EXPECT_EQ(SesInvert(order, engines)[-2401], 2);
    EXPECT_EQ(FindIndexInDescrArrayWithCheck(engines, -1381), 2);
    EXPECT_EQ(FindIndexInIdsArray({1, 5, 9}, 9), 2);
    EXPECT_EQ(FindIndexInIdsArray({1, 5, 9}, 6), -1);
    EXPECT_THAT(errorOf([] { FindIndexInIdsArrayWithCheck({1, 5}, 6); }), HasSubstr("Incorrect index found."));
    ASSERT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
    EXPECT_EQ(AddIdImageToList(3, images), 4);
    EXPECT_EQ(AddIdImageToList(256, images), 5);
    EXPECT_EQ(AddIdImageToList(1604, images), 6);
    EXPECT_EQ(AddIdImageToList(99, images), -1);
}

TEST(Values, AreConverted)
{
    EXPECT_EQ(VarToInt("12") + VarToInt("x", 3) + VarToInt({}, 4), 19);
    EXPECT_EQ(var_int("12", 3), 3);
    EXPECT_EQ(VarToWide(5) + VarToWide({}, "none") + var_ansi(5, "?"), "5none?");
    EXPECT_TRUE(VarToBool("1") && TibStrToBool("", true) && !TibStrToBool("0", true) && !TibStrToBool("x", false));
    EXPECT_EQ(DtToSmallDt(QDate(2000, 1, 2)), 1);
    EXPECT_EQ(DtToSmallDt(QDate(1999, 1, 1)), 0);
    EXPECT_EQ(SmallDtToDt(DtToSmallDt(QDate(2026, 12, 26))), QDate(2026, 12, 26));
    EXPECT_EQ(SmallDtToStr(0), "-");
    EXPECT_EQ(CalcCRC32ForString("123456789"), 0xCBF43926u);
    const QLocale english(QLocale::English);
    EXPECT_EQ(FormatAttr(afDashZero, 1234567, english) + FormatAttr(afDashZero, 0, english) + FormatAttr(afBlankZero, 0, english),
        "1,234,567-");
    EXPECT_EQ(FormatAttr(afMonthDay, QDate(2026, 12, 26), english), "Dec 26");
}

TEST(Common, LocksOneThreadAtATime)
{
    int inside = 0, most = 0;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            for (int round = 0; round < 200; ++round) {
                const TSeGlobalGuard guard, again;
                most = std::max(most, ++inside);
                --inside;
            }
        });
    }
    threads.clear();
    EXPECT_EQ(most, 1);

    // The main thread waits for the lock while its holder waits for the main thread.
    bool called = false;
    platform::Event held(platform::Event::Automatic);
    std::jthread holder([&] {
        const TSeGlobalGuard guard;
        held.set();
        platform::callMain([&] { called = true; });
    });
    MsgWaitForSingleObject(held);
    const TSeGlobalGuard guard;
    EXPECT_TRUE(called);
}

TEST(Common, TellsErrorsToTheUser)
{
    const auto store = zqDataStore::CreateDataStore();
    store->SetWide("PluginName", "zarazi");
    store->SetI32("ProjectGlobalId", 7);
    std::optional<core::TLogItemRecord> told;
    const core::Subscription subscription("log::messages", [&](const auto &, int, const QVariant &value) {
        told = fromVariant<core::ILogItem>(value)->Record();
    }, core::PosterThread);
    MexFatalError(store, "Error building report: <b>.");
    ASSERT_TRUE(told);
    EXPECT_EQ(told->source, "zarazi");
    EXPECT_EQ(told->projectId, 7);
    EXPECT_THAT(told->text.toStdString(), HasSubstr("&lt;b&gt;. <br />To inform Sorvane about the problem, please <a href="));
    EXPECT_EQ(GetRetryConnect(), 3);
}

TEST(Common, TranslatesReportsWhenTheUserWantsIt)
{
    zqVaxoUtils::TZQStorage storage;
    EXPECT_FALSE(LocalizeInit(1).Translator);
    storage.WriteVariant("KERNEL", "reports.localization", true);
    storage.WriteVariant("KERNEL", "reports.locale.default", "de");
    const TLocalize language = LocalizeInit(1);
    EXPECT_TRUE(language.Translator);
    EXPECT_EQ(LocalizeW(language, "Lost"), "Lost");
    EXPECT_EQ(language.Locale.language(), QLocale::German);
    EXPECT_EQ(LocalizeW({}, "Found"), "Found");
}

TEST(Common, KeepsTheSwitchesOfCharts)
{
    XSvxPack::TXSvxChart chart;
    chart.SetSwitch(XSvxPack::IXSvxChart::B3D, true);
    ChartSaveCfg(chart, "report", XSvxPack::IXSvxChart::B3D);
    XSvxPack::TXSvxChart report, other;
    report.SetSwitch(XSvxPack::IXSvxChart::BLabels, true);
    ChartLoadCfg(report, "report");
    ChartLoadCfg(other, "subreport");
    EXPECT_TRUE(report.GetSwitch(XSvxPack::IXSvxChart::B3D));
    EXPECT_TRUE(report.GetSwitch(XSvxPack::IXSvxChart::BLabels)) << "which nobody has clicked: the settings decide";
    EXPECT_FALSE(other.GetSwitch(XSvxPack::IXSvxChart::B3D));
}

TEST(Connector, RaisesWhatIsHandled)
{
    JXSEIntf::TJXSEScanTaskConnectorCmp connector;
    connector.DoStart();
    EXPECT_THAT(errorOf([&] { connector.DoGetProjectData(); }), HasSubstr("Cannot determine the active project."));
    connector.OnGetProjectData = [](JXSEIntf::TScanProjectData &project) { project.MyProjectId = 4; };
    EXPECT_EQ(connector.DoGetProjectData().MyProjectId, 4);
}

} // namespace
