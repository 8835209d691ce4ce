/*
 * Tests how the chart element of a report definition becomes a chart on screen, a picture file or
 * an image in the report's data. visits() writes a definition around the given chart element and
 * render() draws it into a chart owned by the test, whose series, points and axes are then
 * compared. Definitions, chart settings, the default locale and the time zone are shared by the
 * whole process, so the tests that change the last three restore them through scope guards.
 */
#include "XSvxPack/SvxCharts.h"
#include "definitions.h"
#include "jxReportTree/Sources.h"
#include "print.h"
#include <QImage>
#include <QScopeGuard>
#include <gmock/gmock.h>

using namespace jxReport;
using namespace testing_reports;
using jxReportTree::IreportDataSourceChart;
using jxReportTree::IreportRendererChart;

namespace {

// Three days of visits from two engines; the last day has none from the second one.
Ref<IjxReport> visits(const QString &chart)
{
    // The engines table names, in "column", the object of a day's row that holds the figures of
    // that engine. This lets a test make one series for each engine. The first day has a separate
    // text, and its figure a thousands separator.
    writeDefinitions({{"r", R"xml(<transform><rows ref_id="engines"><row><object ref_id="name" value="Google"/><object ref_id="column" value="g"/></row>
            <row><object ref_id="name" value="Bing"/><object ref_id="column" value="b"/></row></rows><rows ref_id="days">
            <row><object ref_id="day" value="2026-12-01"><text value="1 December, the first day of winter"/></object>
                <object ref_id="g" value="1,234.5"/><object ref_id="b" value="20"/></row>
            <row><object ref_id="day" value="2026-12-02"/><object ref_id="g" value="900"/><object ref_id="b" value="35"/></row>
            <row><object ref_id="day" value="2026-12-03"/><object ref_id="g" value="1100"/></row>
        </rows></transform><render>)xml" + chart + "</render>"}});
    return newReport("r");
}

void render(const Ref<IjxReport> &report, XSvxPack::IXSvxChart &chart, bool pie = false)
{
    const auto renderer = report->Renderer<IreportRendererChart>();
    renderer->SetChart(chart);
    renderer->SetPie(pie);
    // The result is the chart that was passed in, so Render() itself has nothing to return.
    EXPECT_FALSE(renderer->Render());
}

} // namespace

TEST(ReportChart, ShowsATable)
{
    // The third series has a false condition and must not be made, which leaves two.
    const auto report = visits(R"(<xChart render:from="days"><xLabels object="day" title="Day"/><yLabels title="Visits"/>
        <Series type="Bar" object="g" title="Google" color="#112233,red" options="stacked"/>
        <Series type="Line" object="b" title="Bing" options="TREND,AVG" if=":true"/><Series type="Line" object="b" if="0"/>
        <legend alignment="left"/></xChart>)");
    // Shows everything except the series titled Bing. That one is still made, only not active, so
    // it can be switched on later.
    report->GetData()->Params()->SetValue("xChart::visible_series", "*,-Bing");
    XSvxPack::TXSvxChart chart;
    // Set before rendering to see that drawing a report leaves the user's switches alone.
    chart.SetSwitch(XSvxPack::IXSvxChart::BGrids, false);
    render(report, chart);
    // This reference is used again after the second rendering, so the chart object must be
    // refilled and not exchanged.
    const auto &made = chart.Chart();
    ASSERT_EQ(made.SeriesCount(), 2);
    // A cast to a reference throws if the series is of another type, so it checks the type too.
    const auto &google = dynamic_cast<const PlotwiseImpl::TXBarSeries &>(made.Series(0));
    const auto &bing = made.Series(1);
    EXPECT_TRUE(google.active);
    EXPECT_FALSE(bing.active);
    EXPECT_EQ(google.multiBar, PlotwiseImpl::TXBarSeries::Stacked);
    EXPECT_EQ(google.graphicProps.color, QColor(0x112233));
    EXPECT_EQ(google.points[0].y, 1234.5);
    // The label takes the text instead of the date and is shortened on the axis, whereas a pie
    // shows it in full. The hint keeps the figure as it was written.
    EXPECT_EQ(google.points[0].label, "1 December, the first day of...");
    EXPECT_EQ(google.points[0].hint, "1,234.5");
    EXPECT_FALSE(bing.points[1].intermediate);
    // Bing has no figure on the third day. The point still exists but is marked, so that it is not
    // taken for a day with 0 visits.
    EXPECT_TRUE(bing.points[2].intermediate);
    EXPECT_EQ(made.statistic.trend.appliesTo.lock().get(), &bing);
    EXPECT_EQ(made.legend.alignment, PlotwiseImpl::TXLegend::Left);
    EXPECT_EQ(made.axes.left.title.text, "Visits");
    EXPECT_FALSE(chart.GetSwitch(XSvxPack::IXSvxChart::BGrids));

    render(report, chart, true);
    EXPECT_STREQ(made.Series(1).ClassName(), "TXPieSeries");
    EXPECT_EQ(made.Series(0).points[0].label, "1 December, the first day of winter");
}

TEST(ReportChart, MakesASeriesOfEachRow)
{
    // One Series element gives two series here. For the row of Bing, "column" holds "b", so its
    // figures come from object b, its title from "name" and its colour is the second in the list.
    const auto report = visits(R"(<xChart render:from="days"><xLabels object="day" style="week"/>
        <Series from="engines" type="Line" object="column" title="name" color="red,#00f"/></xChart>)");
    report->GetData()->Params()->SetValue("date", "2026-12-01");
    XSvxPack::TXSvxChart chart;
    render(report, chart);
    ASSERT_EQ(chart.Chart().SeriesCount(), 2);
    const auto &bing = chart.Chart().Series(1);
    EXPECT_EQ(bing.title, "Bing");
    EXPECT_EQ(bing.graphicProps.color, QColor(0, 0, 255));
    EXPECT_TRUE(bing.xDateTime);
    // Dates are counted in days from 30 December 1899, which makes 1 December 2026 day 46357. The
    // axis ends six days later at 46363, a full week, although the data stop after three days.
    EXPECT_EQ(bing.points[0].x, 46357);
    EXPECT_EQ(bing.points[0].y, 20);
    EXPECT_EQ(chart.Chart().axes.bottom.MinDate(), 46357);
    EXPECT_EQ(chart.Chart().axes.bottom.MaxDate(), 46363);
}

TEST(ReportChart, HasAlsoTheHourThatTheClockSkips)
{
    const QByteArray before = qgetenv("TZ");
    // An unset variable gives a null array, which differs from an empty one, so it has to be
    // removed again and not set to nothing.
    const auto restore = qScopeGuard([&] { before.isNull() ? qunsetenv("TZ") : qputenv("TZ", before); });
    qputenv("TZ", "Europe/Berlin");
    // On this night the clocks in Berlin go from 2:00 straight to 3:00. Converting through local
    // time would move the point by an hour.
    writeDefinitions({{"r", R"xml(<transform><rows ref_id="hours"><row><object ref_id="hour" value="2026-03-29 02:00:00"/><object ref_id="n" value="1"/></row>
        </rows></transform><render><xChart render:from="hours"><xLabels object="hour" style="day"/><Series type="Bar" object="n"/></xChart></render>)xml"}});
    XSvxPack::TXSvxChart chart;
    render(newReport("r"), chart);
    EXPECT_EQ(PlotwiseImpl::FormatDate("h:nn", chart.Chart().Series(0).points[0].x), "2:00");
}

TEST(ReportChart, ReadsFiguresInAnyLanguage)
{
    // A default-constructed QLocale is the current default, so this remembers it for the guard.
    const QLocale before;
    const auto restore = qScopeGuard([&] { QLocale::setDefault(before); });
    QLocale::setDefault(QLocale("de_DE"));
    // In German the dot separates thousands and the comma decimals. Still, "3.125" must be read as
    // a plain number and not as 3125; only "1.234,5" needs the rules of the language.
    writeDefinitions({{"r", R"xml(<transform><table ref_id="days"><row day="1" n="3.125"/><row day="2" n="1.234,5"/><row day="3" n="0.125"/></table>
        </transform><render><xChart render:from="days"><xLabels object="day"/><Series type="Line" object="n"/></xChart></render>)xml"}});
    XSvxPack::TXSvxChart chart;
    render(newReport("r"), chart);
    QList<double> values;
    for (const PlotwiseImpl::TXPoint &point : chart.Chart().Series(0).points)
        values += point.y;
    EXPECT_EQ(values, (QList{3.125, 1234.5, 0.125}));
}

TEST(ReportChart, TellsWhatItsDefinitionLacks)
{
    const struct { const char *chart, *message; } cases[] = {
        {"<xChart render:from='days'><xLabels/></xChart>", "The object attribute not stated in the xChart (<xLabels> tag) rendering parameters."},
        {"<xChart render:from='days'><Series object='g'/></xChart>",
         "Series type (\"type\" attribute) not specified in the parameters of the xChart rendering"},
    };
    for (const auto &c : cases) {
        XSvxPack::TXSvxChart chart;
        try {
            render(visits(c.chart), chart);
            // Records the failure and goes on, so the remaining definitions are tested too.
            ADD_FAILURE() << c.chart;
        } catch (const Exception &error) {
            EXPECT_EQ(error.text(), c.message);
        }
    }
}

TEST(ReportChart, BecomesAPictureThatGoesWithItsResult)
{
    const auto report = visits(R"(<xChart ref_id="p" render:from="days"><xLabels object="day"/><Series type="Bar" object="g" title="Google"/>
        <Series type="Bar" object="b" title="Bing"/></xChart>)");
    const auto renderer = report->Renderer<IreportRendererChartImage>();
    renderer->SetImageSize(500, 250);
    auto files = query<IrenderedReportFiles>(renderer->Render("p"));
    const QString fileName = files->GetFiles().value(0);
    // The size is given in screen pixels, and 500 by 250 becomes 1000 by 500.
    EXPECT_EQ(QImage(fileName).size(), QSize(1000, 500)) << "twice as many, for paper";
    EXPECT_FALSE(QImage(fileName).allGray());
    // The result owns its files: they are deleted with the last reference, so it has to be held as
    // long as a picture is needed.
    files.reset();
    EXPECT_FALSE(QFile::exists(fileName));

    // The settings apply to all charts, so they are reset even if a check ends the test early.
    const auto restore = qScopeGuard([] { XSvxPack::SaveChartSettings({}); });
    XSvxPack::SaveChartSettings({.printMonochrome = true});
    files = query<IrenderedReportFiles>(renderer->Render("p"));
    EXPECT_TRUE(QImage(files->GetFiles().value(0)).allGray()) << "as the settings want all charts";
}

TEST(ReportChart, IsKeptInTheReportsData)
{
    const auto report = visits({});
    PlotwiseImpl::TXChart chart;
    chart.legend.visible = false;
    const auto source = core::manager<IreportManager>("jxReport")->DataSource<IreportDataSourceChart>();
    // The empty name comes twice. Its second picture has to replace the first, which leaves two
    // rows and not three.
    for (const char *name : {"", "a", ""}) {
        source->SetChart(chart, name);
        source->Fill(report->GetData());
    }
    // The source may adapt a copy for the picture, but not the chart of the caller.
    EXPECT_FALSE(chart.legend.visible);
    QStringList names;
    for (auto row = report->GetData()->Table("report_images")->FirstRow(); row; row = row->NextRow()) {
        names << row->GetValue("name").toString();
        // The picture is kept as hexadecimal text, because the table holds its values in XML.
        EXPECT_EQ(QImage::fromData(QByteArray::fromHex(row->GetValue("image").toString().toLatin1())).size(), QSize(1200, 600));
    }
    EXPECT_EQ(names, QStringList({"chart_", "chart_a"}));
}
