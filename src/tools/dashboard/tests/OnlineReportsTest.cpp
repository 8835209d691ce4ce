/*
 * Exercises the dashboard extension that turns XML report definitions into filled reports, titles
 * and option editors. The fixture writes two definitions first and creates the extension
 * afterwards; the tests then pass it reports or bare parameter sets. Replies of the service are
 * canned, keyed by the report value in the definition's request. Where a project's flags matter,
 * the test changes them in the database and posts on projects::changed before it asks the
 * extension again.
 */
#include "NewProject.h"
#include "core/Dashboard.h"
#include "core/Extensions.h"
#include "definitions.h"
#include "modal.h"
#include "online/LoggedOn.h"
#include "online/Reports.h"
#include "print.h"
#include <QComboBox>
#include <QVBoxLayout>

using namespace testing_reports;

extern "C" Ref<core::IPluginExtension> CreateOnlineReportsExtension(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);

namespace {

struct OnlineBlocks : testing::Test
{
    // Runs once before the first fixture is built, so storage is configured by the time the member
    // initialiser calls newProject().
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
    OnlineBlocks()
    {
        core::Core()->Register("jxReport", {}); // it keeps the list that it has read
        // Mask entries and captions pair up by position: 3 goes with Visits and 5 with "Time, s",
        // whose inner quotes keep the comma from splitting it.
        writeDefinitions({}, R"(
            <report id="mup" plugin="Monitoring"><request command="getMDown"><param name="report" value="up"/><param name="date_from"/></request>
                <ctrls><calendar mask="12"/><ratio mask="3,5" text="Visits,'Time, s'"/><chart><set series="a" title="A"/><set series="b" title="B"/></chart></ctrls>
            </report>
            <report id="V007" plugin="Pomvia"><request command="getReport"><param name="report" value="sales"/><param name="page_trans"/></request>
                <ctrls><calendar visible="0"/><transactions enabled="1" mask="-2,-3" text="Sales"/></ctrls></report>)");
        feed = query<core::IDashboardExtension>(CreateOnlineReportsExtension({}, {}));
    }
    // The body runs while the members still exist. The shipped definitions come back before the
    // registered list is dropped, so the next reader can't pick up the test's own.
    ~OnlineBlocks() override
    {
        useShippedDefinitions();
        core::Core()->Register("jxReport", {});
    }
    static Ref<core::InamedValues> valuesOf(const QString &report, int project)
    {
        const auto values = newReport(report)->GetData()->Params();
        values->SetValue("project::localid", project);
        return values;
    }

    // Declared first, so it is there before the project and the feed are made and is destroyed
    // after them.
    LoggedOn service;
    const Ref<core::ISiteGeneric> project = newProject();
    Ref<core::IDashboardExtension> feed;
};

} // namespace

TEST_F(OnlineBlocks, AreFilledByTheService)
{
    const auto reports = addReportCommands(service);
    reports->data["up"] = [](const auto &) { return "<data><table ref_id='main'><row up='99'/></table></data>"; };
    // Builds a new report on each call, because filling writes into the report's own data and
    // parameters.
    const auto report = [&] {
        const auto made = newReport("mup");
        made->GetData()->Params()->SetValue("project::localid", project->GetId());
        made->GetData()->Params()->SetValue("period::origin", 2); // the one before may have ended today
        return made;
    };
    // The refusal has to come before any request is sent, hence the count of zero below.
    EXPECT_THROW(feed->FillReport(report()), core::ENotConfigured) << "the project isn't monitored";
    EXPECT_EQ(reports->asked.size(), 0);
    platform::execute(*core::projectsDatabase(), "UPDATE SITES SET MONITOR = 1 WHERE ID_SITE = :ID", {{"ID", project->GetId()}});
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
    // Asked with a new report object before and after the fill: the time must be remembered
    // outside the report that was filled.
    EXPECT_FALSE(feed->GetDataTime(report()).isValid());
    const auto filled = report();
    feed->FillReport(filled);
    EXPECT_TRUE(query<jxFactory::IXmlObject>(filled->GetData())->GetNode().FirstElement("table"));
    EXPECT_TRUE(feed->GetDataTime(report()).isValid());
    const auto dayOf = [](const auto &made) { return made->GetData()->Params()->GetValue("period::date").toDate(); };
    EXPECT_FALSE(dayOf(filled).isValid()) << "whole";
    // Origin 0 is the period still running, so the fill must say up to which day it counts; the
    // finished one above carries no such date.
    const auto lasting = report();
    lasting->GetData()->Params()->SetValue("period::origin", 0);
    feed->FillReport(lasting);
    EXPECT_TRUE(dayOf(lasting).isValid());

    platform::execute(*core::projectsDatabase(), "UPDATE SITES SET STAT_ACTIVATED = 1 WHERE ID_SITE = :ID", {{"ID", project->GetId()}});
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
    reports->data["sales"] = reports->data["up"];
    const auto sales = newReport("V007");
    sales->GetData()->Params()->SetValue("project::localid", project->GetId());
    // The expected remark differs from the definition's caption "Sales", so it can't be taken from
    // there.
    sales->GetData()->Params()->SetValue("page_trans", -2);
    feed->FillReport(sales);
    EXPECT_EQ(sales->GetData()->Params()->GetValue(core::Remark), "For: Revenue");

    const auto given = valuesOf("mup", project->GetId());
    const auto title = [&] { return feed->GetTitleParams(given)->GetValue("report::dashtitle").toString(); };
    const QDate today = QDate::currentDate();
    EXPECT_EQ(title(), QLocale().toString(today, "MMMM yyyy"));
    // Without a period the title was the current month; a year with origin 1 gives last year, so
    // 2031 would show 2030.
    given->SetValue("period", "year");
    given->SetValue("period::origin", 1);
    EXPECT_EQ(title(), QString::number(today.year() - 1));
    EXPECT_TRUE(feed->GetTitleParams(valuesOf("V007", project->GetId()))->GetValue("report::dashtitle").isNull()) << "no choice of a period";
    // Working out a title must not leave its dates in the caller's values.
    EXPECT_TRUE(given->GetValue("date::from").isNull());
}

TEST_F(OnlineBlocks, OfferWhatTheirDefinitionAllows)
{
    // The same definitions give the opposite answer below, where mup has project 0 and V007 a real
    // project. An unknown id is answered with false, not an exception.
    EXPECT_FALSE(feed->HasOptions(valuesOf("V007", 0)));
    EXPECT_FALSE(feed->HasOptions(valuesOf("mup", project->GetId())));
    EXPECT_FALSE(feed->HasOptions(valuesOf("unknown", 0)));

    QWidget window;
    new QVBoxLayout(&window);
    const auto all = valuesOf("mup", 0), one = valuesOf("V007", project->GetId());
    // Set before the editor exists, to show that building it replaces this period with month.
    all->SetValue("period", "day");
    for (const auto &values : {all, one}) {
        ASSERT_TRUE(feed->HasOptions(values));
        feed->CreateOptionsEditor(&window, values);
    }
    EXPECT_EQ(all->GetValue("period").toString(), "month");
    EXPECT_EQ(all->GetValue("xChart::visible_series").toString(), "a");
    control<QComboBox>(window, "cbRatio").setCurrentText("Time, s");
    EXPECT_EQ(all->GetValue("ratio").toInt(), 5);
    EXPECT_EQ(control<QComboBox>(window, "cbTrans").count(), 2);
    control<QComboBox>(window, "cbTrans").setCurrentText("Sales");
    EXPECT_EQ(one->GetValue("page_trans").toInt(), -2);
}
