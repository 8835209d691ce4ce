// The reports of the scheduled task, and the dashboard's blocks.
#include "LinkShop.h"
#include "LinksWindow.h"
#include "Refviews/Refviews.h"
#include "core/Dashboard.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "shoot.h"
#include <QTemporaryDir>
#include <QVBoxLayout>

using namespace JXSECmn;
using namespace Refcore;
using testing::AllOf, testing::ElementsAre, testing::HasSubstr, testing::Not;

namespace {

// Fills reports and dashboard blocks from the data of one project, so that they can be compared
// with what the window shows for the same scans.
struct LinkReports : testing::Test
{
    // Fills the report, has it written to a file and gives back the file's text. The renderer's
    // type decides the format; the extension serves for the name alone.
    template<class Renderer>
    std::string rendered(const TReportRequest &request, const char *extension) const
    {
        const auto report = NewJXReport(ReportIdOf(request.Record.ReportCode));
        platform::exported<decltype(FillReport)>("Refviews", "FillReport")(*report, request);
        const QTemporaryDir folder;
        // The file goes to the folder named by SCREENSHOTS if there is one, and stays there.
        // Otherwise it lies in the temporary folder, which is removed on return, so it has to be
        // read before that.
        const QString file = qEnvironmentVariable("SCREENSHOTS", folder.path()) + QString("/%1-%2.%3").arg(ReportIdOf(request.Record.ReportCode)).arg(request.View).arg(extension);
        const auto renderer = report->Renderer<Renderer>();
        renderer->SetFileName(file);
        renderer->Render();
        return platform::readFile(file).toStdString();
    }
    std::string csv(TScanCode scan, int view = 0, TComparison comparison = {}) const
    {
        return rendered<jxReport::IreportRendererCSV>({shop.record(scan), "Teas", comparison, view}, "csv");
    }

    // Makes a new extension at each call, so nothing one remembers can help the next.
    Ref<core::IDashboardExtension> feed() const
    {
        using Create = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
        return query<core::IDashboardExtension>(platform::exported<Create>("Refdash", "CreateDashboardExtension")(std::make_shared<TestPlugin>("Dezari"), {}));
    }
    // Names the block and its project but no profile; tests that need a certain one set
    // "profile::id" themselves.
    static Ref<jxReport::IjxReport> blockOf(const char *id, int project)
    {
        const auto report = NewJXReport(id);
        report->GetData()->Params()->SetValue("report::id", id);
        report->GetData()->Params()->SetValue("project::localid", project);
        return report;
    }
    // Turns the block's table on its side: one text for each column, its title first and then its
    // value of each day. A day without a value leaves an empty place, as in "Beta||1000".
    QStringList lines(const char *id) const
    {
        const auto report = blockOf(id, project->GetId());
        feed()->FillReport(report);
        QStringList all;
        for (auto line = report->GetData()->Table("columns")->FirstRow(); line; line = line->NextRow()) {
            all += line->GetValue("title").toString();
            for (auto day = report->GetData()->Table("main")->FirstRow(); day; day = day->NextRow())
                all.last() += u'|' + day->GetValue(line->GetValue("column").toString()).toString();
        }
        return all;
    }

    // Has to stand before shop, which takes the address from it.
    const Ref<core::ISiteGeneric> project = newProject();
    const LinkShop shop{project->GetUrl()};
};

TEST_F(LinkReports, HaveTheFiguresOfTheWindow)
{
    // Nothing has been stored yet, and a report without any answer must fail rather than come out
    // empty.
    EXPECT_THROW(csv(scanLinkingSites), Exception);
    shop.storeThreeDays();
    // The text =1+1 is expected with a quote before it in the CSV, because a spreadsheet would
    // otherwise take it for a formula.
    const struct { TScanCode scan; int view; const char *text; } cases[] = {
        {scanMySite, 0, "/green"}, {scanCompetitors, 0, "The Leaf"}, {scanLinkingPages, 0, "Not scanned"}, {scanLinkingSites, 0, "b.test"},
        {scanLinkingSites, 1, "Websites/Web pages"}, {scanLinkTexts, 0, "'=1+1"}, {scanLinkTexts, 1, "banner"}, {scanLinkTexts, 2, "Link from site/page"},
        {scanLinkTexts, 3, "Removed"}, {scanLinkTexts, 4, "http://a.test/3"}};
    for (const auto &c : cases)
        EXPECT_THAT(csv(c.scan, c.view), HasSubstr(c.text)) << c.scan << ' ' << c.view;
    EXPECT_THAT(csv(scanLinkingSites, 0, {.Mode = rcNone}), Not(HasSubstr("b.test")));
    EXPECT_THAT(rendered<jxReport::IreportRendererHTML>({shop.record(scanLinkingSites), "Teas"}, "htm"), HasSubstr("Not scanned:</td><td class=\"value\">Beta<"));

    // The three days leave <script> just as the last known text of an unread page. With this
    // answer it is the text of a link that was read, so the HTML has some markup to escape.
    TLinkStore(LinkShop::Day3).StoreLinks({LinkShop::Beta, shop.home}, {{"http://a.test/1", ltText, "<script>"}});
    const TReportRequest texts{shop.record(scanLinkTexts), "Teas", {}, 2};
    EXPECT_THAT(rendered<jxReport::IreportRendererHTML>(texts, "htm"),
                AllOf(HasSubstr("&lt;script&gt;"), Not(HasSubstr("<script>")), HasSubstr("Link Text Analysis"), HasSubstr("Links change summary"), HasSubstr("Teas")));
    EXPECT_THAT(rendered<jxReport::IreportRendererHTML>({shop.record(scanLinkingPages), "Teas", {.Mode = rcDate, .Day = LinkShop::Day1}}, "htm"),
                AllOf(HasSubstr("Up &amp; Down"), Not(HasSubstr("Found</td>")), HasSubstr("href=\"http://b.test/1\"")));
}

TEST_F(LinkReports, DashboardCarriesCountsForwardAndLeavesGaps)
{
    // A project without a profile and one without answers are told apart: the first isn't
    // configured, the second has no data.
    EXPECT_THROW(feed()->FillReport(blockOf("dash_InboundLinks", newProject()->GetId())), core::ENotConfigured);
    EXPECT_THROW(lines("dash_InboundLinks"), core::ENoData);
    TFib fib("SEDATA");
    const int profile = shop.profiles[scanCompetitors];
    // Replaces the profile by one that has an engine but no competitors; the full lines are put
    // back right after.
    db_ProfileSave(fib, profile, {"SEsChecked=" + QString::number(LinkShop::Alpha)});
    EXPECT_THROW(lines("dash_Competition"), core::ENotConfigured) << "without competitors there is nothing to retrieve";
    db_ProfileSave(fib, profile, shop.lines(scanCompetitors));
    TLinkStore(LinkShop::Day1).StoreCount({LinkShop::Alpha, shop.leaf}, 4000);
    const auto begun = blockOf("dash_Competition", project->GetId());
    feed()->FillReport(begun);
    // Two engines for two competitors make four counts. One is stored, so three are missing.
    EXPECT_EQ(begun->GetData()->Params()->GetValue(core::MissingResults), 3) << "Alpha refused the second site, and Beta both";
    shop.storeThreeDays();
    // The number is too large for 32 bits and has to come through whole. Its day lies before the
    // others, so the block starts with a day for which Beta has no count.
    TLinkStore(LinkShop::Day1.addDays(-1)).StoreCount({LinkShop::Alpha, shop.home}, 5'000'000'000);
    EXPECT_THAT(lines("dash_InboundLinks"), ElementsAre("Alpha|5000000000|4000|5000|4000", "Beta||1000|2000|3000"));
    // Here the engines are added up for each competitor. On the third day Beta's count of the
    // second is used again, or the sum would seem to drop.
    EXPECT_THAT(lines("dash_Competition"), ElementsAre("leaf.test|4000|6000|6000", "pot.test|1000|1000|1000"));
    const auto filled = blockOf("dash_Competition", project->GetId());
    feed()->FillReport(filled);
    EXPECT_EQ(filled->GetData()->Params()->GetValue(core::CountsFrom).toDate(), LinkShop::Day2) << "Beta wasn't asked on the third day";
    EXPECT_EQ(filled->GetData()->Params()->GetValue(core::MissingResults), 0);
    EXPECT_EQ(filled->GetData()->Params()->GetValue(core::CountsMoreSince).toDate(), LinkShop::Day3) << "Beta's first answer for the second site is no growth";
    EXPECT_EQ(feed()->GetDataTime(blockOf("dash_Competition", project->GetId())).date(), LinkShop::Day3);
    const auto scheduled = blockOf("dash_Competition", project->GetId());
    scheduled->GetData()->Params()->SetValue(core::AsksForMeasuring, true);
    // The same block has two times: its newest answer is of the third day, but a refresh has to
    // know how old the last answer of the slowest engine is, and that is the second day.
    EXPECT_EQ(feed()->GetDataTime(scheduled).date(), LinkShop::Day2) << "a scheduled refresh on the third day asks Beta again";
    QStringList edited = *db_ProfileLoad(fib, profile);
    // The date is kept in seconds, hence the day number times 86400. One that lies 400 days ahead
    // must not be taken for the time of the data.
    SetProfileParam(edited, "Date", QString::number(DayNumber(QDate::currentDate().addDays(400)) * 86400LL));
    db_ProfileSave(fib, profile, edited);
    EXPECT_EQ(feed()->GetDataTime(blockOf("dash_Competition", project->GetId())).date(), LinkShop::Day3) << "the clock was ahead";

    for (int day = 1; day <= 40; ++day)
        TLinkStore(LinkShop::Day3.addDays(day)).StoreCount({LinkShop::Alpha, shop.pot}, day);
    // Days 11 to 40 are the last thirty. Alpha's count on day 11 is 11, and with Beta's 1000
    // carried forward that makes 1011.
    EXPECT_TRUE(lines("dash_Competition").last().startsWith("pot.test|1011|1012|")) << "the last thirty";
    const auto deleted = blockOf("dash_Competition", project->GetId());
    // No profile has this id. The block must say so instead of showing another profile of the
    // project.
    deleted->GetData()->Params()->SetValue("profile::id", 77777);
    EXPECT_THROW(feed()->FillReport(deleted), core::ENotConfigured) << "its place is taken by none";
}

TEST_F(LinkReports, BlockSettingsNameAProfile)
{
    // The first project has profiles, the second has none.
    for (const int id : {project->GetId(), newProject()->GetId()}) {
        QWidget window;
        window.setLayout(new QVBoxLayout);
        const auto values = blockOf("dash_Competition", id)->GetData()->Params();
        feed()->CreateOptionsEditor(&window, values);
        shoot(window, id == project->GetId() ? "links-block" : "links-block-none");
        // Making the editor is enough to choose the profile. Without one the id stays 0, and Page2
        // is shown instead.
        EXPECT_EQ(values->GetValue("profile::id").toInt(), id == project->GetId() ? shop.profiles[scanCompetitors] : 0);
        EXPECT_EQ(control(window, "Page2").isHidden(), id == project->GetId());
    }
}

} // namespace
