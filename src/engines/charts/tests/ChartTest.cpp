/*
 * Checks the charts through their public calls: axes, formats, series, statistics, hit testing and
 * exports. Results are taken from the model itself, from pixels counted in an exported picture, or
 * from texts that a recording paint device catches. Pixel counts are mostly compared with each
 * other and with a tolerance, so that fonts and smoothed edges don't decide a test. Many tests run
 * through a table or nested loops and name the case in the message of a failure.
 */
#include "PlotwiseImpl/Chart.h"
#include "PlotwiseImpl/Exporters.h"
#include "PlotwisePack/Plotwise.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include "zqUtils/ValueFormat.h"
#include <QPaintEngine>
#include <QPainter>
#include <QSvgRenderer>
#include <QTest>
#include <QXmlStreamReader>
#include <gmock/gmock.h>

using namespace PlotwiseImpl;
using testing::ElementsAre;

namespace {

// The year is fixed because expectations rest on it: February 2026 has 28 days.
double day(int month, int day)
{
    return zqUtils::ToDays(QDate(2026, month, day).startOfDay());
}

// Automatic goes off first, since an automatic axis ignores limits set by hand. The maximum
// precedes the minimum, which on a fresh axis would otherwise lie beyond it for a moment.
void setDates(TXAxis &axis, double first, double last, int step)
{
    axis.automatic = false;
    axis.SetDateTimeStep(step);
    axis.SetMaxDate(last);
    axis.SetMinDate(first);
}

// Keeps the texts that are drawn, with their places.
class TextRecorder : public QPaintDevice, private QPaintEngine
{
public:
    // Claims all features, so that QPainter passes its calls on instead of emulating what an
    // engine lacks.
    explicit TextRecorder(QSize size) : QPaintEngine(AllFeatures), m_size(size) {}
    QList<std::pair<QRectF, QString>> texts;

private:
    // The device is its own engine. Qt wants a pointer that isn't const from a const method, hence
    // the cast.
    QPaintEngine *paintEngine() const override { return const_cast<TextRecorder *>(this); }
    int metric(PaintDeviceMetric metric) const override
    {
        // Whatever isn't size or pixel ratio is answered with 96, which gives the resolution of a
        // usual screen.
        return metric == PdmWidth              ? m_size.width()
               : metric == PdmHeight           ? m_size.height()
               : metric == PdmDevicePixelRatio ? 1
                                               : 96;
    }
    // With false the painter wouldn't become active, and nothing would be recorded.
    bool begin(QPaintDevice *) override { return true; }
    bool end() override { return true; }
    void updateState(const QPaintEngineState &) override {}
    void drawPixmap(const QRectF &, const QPixmap &, const QRectF &) override {}
    void drawPath(const QPainterPath &) override {}
    void drawPolygon(const QPointF *, int, PolygonDrawMode) override {}
    Type type() const override { return User; }
    void drawTextItem(const QPointF &place, const QTextItem &item) override
    {
        // The place is on the baseline: at y 100, with ascent 10 and descent 3, the box runs from
        // 90 to 103. It is then mapped to the device, so a turned text has a much higher box than
        // a level one, which tests use to tell them apart.
        const QRectF box(place.x(), place.y() - item.ascent(), item.width(), item.ascent() + item.descent());
        texts.append({painter()->transform().mapRect(box), item.text()});
    }

    QSize m_size;
};

int inkOf(const TXChart &chart, const QColor &color)
{
    TXGraphicExporter exporter(chart, "PNG");
    const QImage image = exporter.Image();
    int count = 0;
    for (int y = 0; y < image.height(); ++y) {
        // Counts exact matches, so pixels blended at smoothed edges are left out; callers
        // therefore allow some difference.
        for (int x = 0; x < image.width(); ++x)
            count += image.pixelColor(x, y).rgb() == color.rgb();
    }
    return count;
}

} // namespace

TEST(Axis, RoundsItsIncrement)
{
    // The increments are round numbers that divide the range into four to six steps: 100 / 20 is
    // 5, 130 / 30 about 4.3.
    const struct { double minimum, maximum, increment; } cases[] = {{0, 100, 20}, {0, 130, 30}, {0, 1, 0.2}, {-21, 0, 4}};
    for (const auto &c : cases) {
        TXAxis axis;
        axis.automatic = false;
        axis.SetMinMax(c.minimum, c.maximum);
        EXPECT_DOUBLE_EQ(axis.increment, c.increment) << c.minimum << " to " << c.maximum;
        axis.SetMinMax(5, 5);
        EXPECT_DOUBLE_EQ(axis.increment, c.increment) << "no range, no change";
        // The minimum passes the maximum of 5, which then moves to one increment above it: to 50
        // in the first case, to 60 in the second.
        axis.SetMinimum(30);
        EXPECT_DOUBLE_EQ(axis.Maximum(), 30 + c.increment);
    }
    TXAxis automatic;
    // An automatic axis ignores a maximum set by hand.
    automatic.SetMaximum(7);
    EXPECT_EQ(automatic.Maximum(), 0);
}

TEST(Axis, AdjustsToValuesWithZero)
{
    // The far end gets 5 percent more room, 50 becoming 52.5 and -20 becoming -21, while the end
    // at zero gets none.
    const struct { double low, high, minimum, maximum; } cases[] = {{10, 50, 0, 52.5}, {-20, -5, -21, 0}};
    for (const auto &c : cases) {
        TXChart chart;
        auto &line = chart.NewSeries<TXLineSeries>();
        line.AddXY(40000, c.low);
        line.AddXY(40010, c.high);
        chart.AdjustMaxMin(chart.axes.left);
        EXPECT_DOUBLE_EQ(chart.axes.left.Minimum(), c.minimum);
        EXPECT_DOUBLE_EQ(chart.axes.left.Maximum(), c.maximum);
        chart.AdjustMaxMin(chart.axes.bottom);
        EXPECT_EQ(chart.axes.bottom.Minimum(), 40000) << "dates have no zero";
    }
}

TEST(Axis, KnowsDateSteps)
{
    EXPECT_EQ(NearestDateStep(1.2), OneDay);
    EXPECT_EQ(NearestDateStep(6), OneWeek);
    // A month after the 31st ends at the last day of the shorter month and doesn't run over into
    // March.
    EXPECT_EQ(DateStepForward(OneMonth, day(1, 31)), day(2, 28));
    TXAxis axis(true);
    // The step is a day, but the period is what the axis spans: seven days make a week.
    setDates(axis, day(3, 1), day(3, 8), OneDay);
    EXPECT_EQ(axis.DateTimePeriod(), OneWeek);
    EXPECT_DOUBLE_EQ(axis.MinDate(), day(3, 1));
    setDates(axis, day(3, 1), day(4, 1), OneMonth);
    // The maximum is the start of the last period, so twelve months from 1 March 2026 end at 1
    // February 2027, not at 1 March.
    axis.SetDateTimePeriod(OneYear);
    EXPECT_DOUBLE_EQ(axis.MaxDate(), zqUtils::ToDays(QDate(2027, 2, 1).startOfDay())) << "twelve months";
}

TEST(Series, HaveBarsOfTheirPeriodsWidthInJanuary)
{
    TXChart chart;
    setDates(chart.axes.bottom, day(1, 1), day(12, 1), OneMonth);
    auto &bars = chart.NewSeries<TXBarSeries>();
    bars.xDateTime = true;
    bars.AddXY(day(1, 1), 5);
    const QRectF area(0, 0, 800, 300);
    // A single bar has no neighbour to measure a distance to, so its width must come from the step
    // of the axis. It may differ by 2 pixels from the width beside a February bar.
    const int alone = chart.BarWidth(bars, area);
    bars.AddXY(day(2, 1), 7);
    EXPECT_NEAR(alone, chart.BarWidth(bars, area), 2);
}

TEST(Axis, FormatsAsThePlatformDoes)
{
    // Sections between semicolons stand for positive, negative and zero, so an empty third one
    // hides a zero. A percent sign multiplies by 100: 0.256 becomes 25.6 and is shown as 26%. The
    // minus is the typographic one, U+2212.
    const struct { const char *format; double value; const char *text; } numbers[] = {
        {"#,##0.###", 1234.5, "1,234.5"}, {"#,##0.###", -3, "\u22123"}, {"0.00", 1, "1.00"}, {"0%", 0.256, "26%"},
        {"#,##0;;", 0, ""},               {"#,##0;;", 12000, "12,000"}, {"#,##0;(0)", -7, "(7)"}};
    for (const auto &c : numbers)
        EXPECT_EQ(FormatNumber(c.format, c.value), QString::fromUtf8(c.text)) << c.format << ' ' << c.value;
    const double moment = zqUtils::ToDays(QDateTime(QDate(2026, 3, 9), QTime(14, 5)));
    // The letters mm mean minutes after hh and the month elsewhere; quoted text is copied as it
    // stands.
    const struct { const char *format, *text;
    } dates[] = {{"dd.mm.yyyy", "09.03.2026"},
                 {"mmm dd", "Mar 09"},
                 {"hh:nn", "14:05"},
                 {"hh:mm", "14:05"},
                 {"'week of' d mmmm", "week of 9 March"}};
    for (const auto &c : dates)
        EXPECT_EQ(FormatDate(c.format, moment), c.text) << c.format;
}

TEST(Series, PeriodsWithoutDataAreGaps)
{
    TXChart chart;
    // The weeks start on 1, 8, 15, 22 and 29 January.
    setDates(chart.axes.bottom, day(1, 1), day(1, 31), OneWeek);
    auto &line = chart.NewSeries<TXLineSeries>();
    line.xDateTime = true;
    // The dates are out of order on purpose: the expected lists below need them sorted.
    line.AddXY(day(1, 15), 8);
    line.AddXY(day(1, 1), 5);
    line.AddXY(day(2, 20), 9); // beyond the last period
    line.AddIntermediates(chart.axes.bottom, {}, day(1, 17), true, true);
    QList<double> dates, gaps;
    // Splits the points into real and filled ones, as days after 1 January. Just the week of the
    // 8th is filled; those of the 22nd and 29th start after 17 January and get no point.
    for (const TXPoint &point : line.points)
        (point.intermediate ? gaps : dates).append(point.x - day(1, 1));
    EXPECT_THAT(dates, ElementsAre(0, 14));
    EXPECT_THAT(gaps, ElementsAre(7));
    EXPECT_FALSE(line.isFirstUncompleted);
    EXPECT_TRUE(line.isLastUncompleted) << "17 January lies in the week that starts on the 15th";

    line.RemoveIntermediates();
    // The filled point goes, but the one of 20 February doesn't come back: it was dropped for
    // good.
    EXPECT_EQ(line.points.size(), 2);
}

TEST(Series, LinesBreakAtGaps)
{
    const QColor color(0xFF00FF);
    const auto draw = [&](auto &&hide) {
        TXChart chart;
        // The legend would show the same colour and add to the count.
        chart.legend.visible = false;
        auto &line = chart.NewSeries<TXLineSeries>();
        line.graphicProps.color = color;
        for (int i = 0; i < 5; ++i)
            line.AddY(10);
        hide(line.points[2]);
        return inkOf(chart, color);
    };
    const int whole = draw([](TXPoint &) {});
    EXPECT_GT(whole, 500);
    // Five points make four pieces, and a gap at the middle point takes away the two that touch
    // it, so half of the ink remains. The three ways to make a gap must look alike.
    EXPECT_NEAR(draw([](TXPoint &point) { point.intermediate = true; }), whole / 2, whole / 10);
    EXPECT_NEAR(draw([](TXPoint &point) { point.color = NoColor; }), whole / 2, whole / 10);
    EXPECT_NEAR(draw([](TXPoint &point) { point.y = std::nan(""); }), whole / 2, whole / 10);
}

TEST(Series, AreCutByValueAndPutOnDates)
{
    TXChart chart;
    auto &line = chart.NewSeries<TXLineSeries>();
    // A value 0.0005 below the limit of 10 still counts as 10, one 0.002 below doesn't. The limit
    // of 20 itself stays and 21 goes, which leaves two points.
    for (const double y : {9.998, 9.9995, 20.0, 21.0})
        line.AddY(y);
    chart.axes.left.increment = 1;
    line.TruncYBottom(10, chart.axes.left);
    line.TruncYTop(20, chart.axes.left);
    ASSERT_EQ(line.points.size(), 2);
    // Without dates in the series there is nothing to put on whole periods. Once it has them, the
    // second point lands on the second week, 8 January.
    EXPECT_FALSE(chart.SetWholeDateTime());
    line.xDateTime = true;
    setDates(chart.axes.bottom, day(1, 1), day(1, 29), OneWeek);
    EXPECT_TRUE(chart.SetWholeDateTime());
    EXPECT_DOUBLE_EQ(line.points[1].x, day(1, 8));
}

TEST(Series, LieInTheirZOrderWithTheBarsThatTheyAskFor)
{
    const QColor first(0xFF00FF);
    TXChart chart;
    chart.legend.visible = false;
    auto &under = chart.NewSeries<TXBarSeries>(), &over = chart.NewSeries<TXBarSeries>();
    for (TXBarSeries *bars : {&under, &over}) {
        // Both bars then stand at the same place with the same height, so the one in front covers
        // the other completely.
        bars->multiBar = TXBarSeries::Overlapped;
        bars->AddY(10);
    }
    under.graphicProps.color = first;
    const QRectF area(0, 0, 580, 270);
    // Asks which series the mouse would find, which has to agree with what the picture shows.
    const auto inFront = [&] { return chart.PointAt(area, area.center()).series; };
    EXPECT_EQ(inkOf(chart, first), 0);
    EXPECT_EQ(inFront(), 1);
    // A higher zOrder lies further back, so the first series comes to the front.
    over.zOrder = 1;
    const int whole = inkOf(chart, first);
    EXPECT_GT(whole, 1000);
    EXPECT_EQ(inFront(), 0);
    under.onGetBarStyle = [](const TXBarSeries &, int, int &style) { style = TXBarSeries::Pyramid; };
    // A pyramid is a triangle in the picture, with half the area of the rectangle of the same
    // width and height.
    EXPECT_NEAR(inkOf(chart, first), whole / 2, whole / 10);
}

TEST(Series, SingleSlicesLeaveThePie)
{
    TXChart chart;
    chart.legend.visible = false;
    auto &pie = chart.NewSeries<TXPieSeries>();
    pie.AddY(1);
    pie.AddY(1);
    const QRectF area(0, 0, 300, 300);
    // Looks at a point x pixels to the right of the centre; -1 stands for no hit, because 0 is a
    // valid slice.
    const auto sliceAt = [&](int x) { const Hit hit = chart.PointAt(area, area.center() + QPointF(x, 0)); return hit ? hit.point : -1; };
    EXPECT_EQ(sliceAt(10), 0);
    // Two equal values share the pie as right and left halves. Moving the right one outwards
    // leaves its old place near the centre empty, makes it reachable at 130 pixels, and doesn't
    // move the left one.
    pie.explodedSlices[0] = 30;
    EXPECT_EQ(sliceAt(10), -1);
    EXPECT_EQ(sliceAt(130), 0);
    EXPECT_EQ(sliceAt(-10), 1);
}

TEST(Series, BarsAndSlicesDifferInGrey)
{
    TXChart chart;
    chart.monochrome = true;
    for (int i = 0; i < 7; ++i)
        chart.NewSeries<TXBarSeries>();
    auto &pie = chart.NewSeries<TXPieSeries>();
    pie.SetCount(7);
    // Compares each pair once. Seven greys at least 21 apart need a span of 126 out of the 255
    // there are, so they must be spread well.
    for (int i = 0; i < 7; ++i) {
        for (int other = 0; other < i; ++other) {
            EXPECT_GT(std::abs(qGray(chart.SeriesColor(chart.Series(i)).rgb()) - qGray(chart.SeriesColor(chart.Series(other)).rgb())), 20);
            EXPECT_GT(std::abs(qGray(chart.PointColor(pie, i).rgb()) - qGray(chart.PointColor(pie, other).rgb())), 20);
        }
    }
}

TEST(Series, APieTurnsWithItsView)
{
    TXChart chart;
    chart.legend.visible = false;
    auto &pie = chart.NewSeries<TXPieSeries>();
    pie.AddY(1);
    pie.AddY(1);
    chart.view3D = true;
    chart.view3DOptions.orthogonal = false;
    const QRectF area(0, 0, 300, 300);
    for (const int rotation : {360, 180}) {
        chart.view3DOptions.rotation = rotation;
        // A full turn changes nothing, so slice 0 is on the right; half a turn brings slice 1
        // there. The comparison yields 0 or 1, which is just the expected slice.
        EXPECT_EQ(chart.PointAt(area, area.center() + QPointF(50, 0)).point, rotation == 180);
    }
}

TEST(Series, AreFoundWhereA3DViewMovesThem)
{
    TXChart chart;
    chart.legend.visible = false;
    auto &bars = chart.NewSeries<TXBarSeries>();
    bars.graphicProps.color = Qt::red;
    for (const double value : {10, 20, 30})
        bars.AddY(value);
    chart.view3D = true;
    // No depth, while zoom and offsets move the bars away from their flat places; hit testing must
    // follow the same way.
    chart.chart3DPercent = 0;
    chart.view3DOptions.zoom = 50;
    chart.view3DOptions.horizOffset = 60;
    chart.view3DOptions.vertOffset = -30;
    QImage drawn(400, 300, QImage::Format_RGB32);
    drawn.fill(Qt::white);
    QPainter painter(&drawn);
    chart.Draw(painter, drawn.rect());
    int red = 0, missed = 0;
    // Takes a sample of every third pixel both ways: wherever the picture is pure red, a bar must
    // be found.
    for (int y = 0; y < drawn.height(); y += 3) {
        for (int x = 0; x < drawn.width(); x += 3) {
            if (drawn.pixelColor(x, y) == Qt::red) {
                ++red;
                missed += !chart.PointAt(drawn.rect(), QPointF(x, y));
            }
        }
    }
    // Without this a picture with no bars would pass, as nothing could be missed.
    EXPECT_GT(red, 50);
    EXPECT_EQ(missed, 0);
}

TEST(Chart, TellsOfDrawingAndOfClicksOnPointers)
{
    PlotwisePack::TXVisualChart view;
    view.resize(300, 200);
    auto &points = view.Chart().NewSeries<TXPointsSeries>();
    points.FillSampleValues(1);
    int clicked = -1;
    points.pointer.onClick = [&](TXSeries &, int point, QPoint) { clicked = point; };
    // Where the point lies depends on the margins and labels, so clicks cover the middle of the
    // widget in steps of 4 pixels until a row hits it.
    for (int y = 0; y < 200 && clicked < 0; y += 4)
        for (int x = 140; x < 190; x += 4)
            QTest::mouseClick(&view, Qt::LeftButton, {}, {x, y});
    EXPECT_EQ(clicked, 0);
    // The square must lie on top of the finished chart, which shows that the signal comes after
    // the drawing and with a painter still in use.
    QObject::connect(&view, &PlotwisePack::TXVisualChart::AfterDraw, [](QPainter &painter) { painter.fillRect(0, 0, 9, 9, Qt::red); });
    EXPECT_EQ(view.grab().toImage().pixelColor(4, 4), Qt::red);
}

TEST(Series, TitlesAndNames)
{
    TXChart chart;
    auto &first = chart.NewSeries<TXLineSeries>();
    chart.NewSeries<TXLineSeries>().name = "Series7";
    // The number continues from the highest name in use, not from the count of series: the third
    // one becomes Series8, not Series3.
    EXPECT_EQ(chart.NewSeries("TXBarSeries").name, "Series8");
    EXPECT_THROW(chart.NewSeries("TXCloudSeries"), Exception);
    EXPECT_EQ(chart.SeriesByName("series7"), &chart.Series(1));
    // Without a title the name stands in.
    EXPECT_EQ(first.DisplayTitle(), "Series1");
    first.title = "Visits";
    first.summaryValue = "500";
    first.titleStyle = TXSeries::TitleAndSummary;
    // The places are filled in order, first the title and then the summary.
    first.titleStyleFormat = "%s (%s)";
    EXPECT_EQ(first.DisplayTitle(), "Visits (500)");
}

TEST(Series, ChangesItsKindInPlace)
{
    TXChart chart;
    chart.NewSeries<TXLineSeries>();
    auto &line = chart.NewSeries<TXLineSeries>();
    chart.NewSeries<TXLineSeries>();
    line.title = "Visits";
    line.AddY(4, "four");
    // The link is weak, so it would expire if the change of kind didn't move it to the new series.
    chart.statistic.avg.appliesTo = line.weak_from_this();
    // The kind is the class of the object, so another object takes the place of the old one; the
    // reference line must not be used from here on.
    chart.ChangeSeriesType(1, "TXBarSeries");
    EXPECT_STREQ(chart.Series(1).ClassName(), "TXBarSeries");
    EXPECT_EQ(chart.Series(1).title, "Visits");
    EXPECT_EQ(chart.Series(1).points.at(0).label, "four");
    EXPECT_EQ(chart.statistic.avg.appliesTo.lock().get(), &chart.Series(1));
    EXPECT_EQ(chart.Series(1).graphicProps.pen.style(), Qt::NoPen);
    EXPECT_NE(chart.ChangeSeriesType(1, "TXLineSeries").graphicProps.pen.style(), Qt::NoPen) << "a line without a pen isn't drawn";
}

TEST(Series, SmallSlicesBecomeOne)
{
    TXPieSeries pie;
    // The values add up to 100, so each is its own percentage. Below 5 percent lie 1 and 3,
    // together 4; below 2 percent lies just the 1.
    for (const double value : {50.0, 1.0, 46.0, 3.0})
        pie.AddY(value);
    EXPECT_FALSE(pie.HasOther());
    pie.otherSlice.style = TXOtherSlice::BelowPercent;
    pie.otherSlice.value = 5;
    EXPECT_EQ(pie.OtherValue(), 4);
    EXPECT_TRUE(pie.BelongsToOtherSlice(3) && !pie.BelongsToOtherSlice(0));
    pie.otherSlice.value = 2;
    EXPECT_FALSE(pie.HasOther()) << "a single small slice keeps its name";
    // Now there are 104 values with a sum of 200. Even without the style ten slices stand for
    // themselves: 50, 46, 3 and the first seven ones, which are points 0 to 9. The rest is 200 -
    // 106 = 94.
    for (int i = 0; i < 100; ++i)
        pie.AddY(1);
    pie.otherSlice.style = TXOtherSlice::None;
    EXPECT_EQ(pie.Slices().size(), 11) << "among equals the first stand for themselves";
    EXPECT_EQ(pie.Slices().at(9).point, 9);
    EXPECT_EQ(pie.OtherValue(), 94);
}

TEST(Statistic, TrendAndMeans)
{
    TXChart chart;
    auto &line = chart.NewSeries<TXLineSeries>();
    // The values 3, 5, 7, 9, 11 and 13 lie on a straight line. The 1 after them is unfinished and
    // would bend the trend and lower the mean if it counted.
    for (int i = 0; i < 6; ++i)
        line.AddY(3 + 2 * i);
    line.AddY(1);
    line.isLastUncompleted = true;
    EXPECT_TRUE(chart.TrendLine().isEmpty());
    chart.statistic.trend.enabled = chart.statistic.avg.enabled = true;
    chart.statistic.trend.appliesTo = chart.statistic.avg.appliesTo = line.weak_from_this();
    const QList<QPointF> trend = chart.TrendLine();
    ASSERT_EQ(trend.size(), 2);
    EXPECT_NEAR(trend[1].y(), 13, 1e-9) << "the period that goes on doesn't count";
    // The mean of the six finished values is 48 / 6 = 8, drawn level from the first to the last of
    // them.
    EXPECT_THAT(chart.AverageLine(), ElementsAre(QPointF(0, 8), QPointF(5, 8)));
    chart.statistic.avg.period = 3;
    // Groups of three, each placed at its middle: (3 + 5 + 7) / 3 = 5 at 1 and (9 + 11 + 13) / 3 =
    // 11 at 4.
    EXPECT_THAT(chart.AverageLine(), ElementsAre(QPointF(1, 5), QPointF(4, 11)));
    // The series is gone and the weak link expired, which must give an empty line and no crash.
    chart.Clear();
    EXPECT_TRUE(chart.TrendLine().isEmpty());
}

TEST(Chart, LabelsNeverOverlap)
{
    // An empty label leaves the texts to the axis, as dates or numbers; the others give each point
    // a name of its own.
    const struct { const char *what; int points; bool dates; const char *label;
    } cases[] = {{"few dates", 12, true, ""},
                 {"a year of days", 365, true, ""},
                 {"numbers", 5000, false, ""},
                 {"names", 9, false, "Bosnia and Herzegovina %1"},
                 {"many names", 300, false, "competitor-%1.example"},
                 {"short dates", 40, false, "%1 Oct"}};
    for (const auto &c : cases) {
        for (const QSize size : {QSize(200, 120), QSize(460, 280), QSize(1400, 500)}) {
            for (const char *kind : {"TXLineSeries", "TXBarSeries"}) {
                TXChart chart;
                TXSeries &series = chart.NewSeries(kind);
                series.xDateTime = c.dates;
                for (int i = 0; i < c.points; ++i)
                    series.AddXY(c.dates ? 46000 + i : i, i * 1234.5, *c.label ? QString(c.label).arg(i) : QString());
                TextRecorder recorder(size);
                QPainter painter(&recorder);
                chart.Draw(painter, QRectF(QPointF(), size));
                painter.end();
                // Guards against passing because hardly any text was drawn.
                EXPECT_GT(recorder.texts.size(), 3) << c.what;
                for (qsizetype i = 0; i < recorder.texts.size(); ++i) {
                    const auto &[box, text] = recorder.texts[i];
                    // Texts must also stay inside the picture; one pixel is allowed for rounding.
                    EXPECT_TRUE(QRectF(QPointF(), size).adjusted(-1, -1, 1, 1).contains(box))
                        << c.what << ' ' << size.width() << ": " << text;
                    // Slanted ones stand beside each other, though the boxes around them overlap.
                    const bool slanted = box.height() > 25;
                    for (qsizetype j = i + 1; j < recorder.texts.size() && !slanted; ++j) {
                        // Both texts must be level to count: 25 pixels is more than one level line
                        // needs, so a higher box belongs to a turned text.
                        EXPECT_FALSE(recorder.texts[j].first.height() < 25 && box.intersects(recorder.texts[j].first))
                            << c.what << ' ' << size.width() << ": " << text << " and " << recorder.texts[j].second;
                    }
                }
            }
        }
    }
}

TEST(Chart, TurnsNamesOnlyWhereTheyStayWhole)
{
    // At 110 pixels there is no room for names at 45 degrees, so they must lie level; at 600 they
    // are turned as asked.
    for (const int height : {110, 600}) {
        TXChart chart;
        chart.axes.bottom.labelsAngle = 45;
        TXSeries &series = chart.NewSeries<TXBarSeries>();
        for (const char *site : {"www.tea-shop.example", "www.toy-shop.example"})
            series.AddY(7, site);
        TextRecorder recorder({700, height});
        QPainter painter(&recorder);
        chart.Draw(painter, QRectF(0, 0, 700, height));
        painter.end();
        int turned = 0, whole = 0;
        for (const auto &[box, text] : std::as_const(recorder.texts)) {
            turned += box.height() > 25;
            // A shortened name would lose its end, so the end tells whether it is whole.
            whole += text.endsWith("-shop.example");
        }
        EXPECT_EQ(whole, 2) << height;
        EXPECT_EQ(turned, height > 200 ? 2 : 0) << height;
    }
}

TEST(Chart, PutsAHebrewNameInTheSameOrderInAReportAsOnTheScreen)
{
    TXChart chart;
    chart.NewSeries<TXBarSeries>().title = "'תה' on 'Bing'";
    QImage pictures[2];
    for (QImage &picture : pictures) {
        picture = QImage(300, 200, QImage::Format_RGB32);
        picture.fill(Qt::white);
        QPainter painter(&picture);
        // Just the first picture gets a direction. A painter on an image otherwise decides by the
        // first letter with a direction, here a Hebrew one, and would order the title from right
        // to left.
        if (&picture == pictures)
            painter.setLayoutDirection(Qt::LeftToRight); // as a widget does
        chart.Draw(painter, picture.rect());
    }
    EXPECT_EQ(pictures[0], pictures[1]);
}

TEST(Chart, MarksSmallStepsApart)
{
    for (const double largest : {0.0017, 0.01, 0.4, 3.0, 1700.0}) {
        TXChart chart;
        // Leaves the left axis as the only source of texts.
        chart.axes.bottom.visible = chart.legend.visible = false;
        chart.NewSeries<TXLineSeries>().AddY(largest);
        TextRecorder recorder({400, 260});
        QPainter painter(&recorder);
        chart.Draw(painter, QRectF(0, 0, 400, 260));
        painter.end();
        QSet<QString> labels;
        for (const auto &[box, text] : std::as_const(recorder.texts))
            labels += text;
        EXPECT_GT(labels.size(), 2) << largest;
        // The set drops equal texts, so the sizes differ as soon as two steps are rounded to the
        // same label, as 0.0005 and 0.0010 would be with two decimals.
        EXPECT_EQ(labels.size(), recorder.texts.size()) << largest;
    }
}

// Has no expectations on the pictures: it passes when nothing crashes, hangs or throws, down to a
// size of one pixel.
TEST(Chart, DrawsWhateverItGets)
{
    const double odd[] = {0, -1e300, 1e300, 1e-300, NAN, INFINITY, -5};
    for (const char *kind : {"TXLineSeries", "TXBarSeries", "TXPieSeries", "TXPointsSeries"}) {
        for (const QSize size : {QSize(1, 1), QSize(30, 400), QSize(400, 30), QSize(300, 200)}) {
            for (const bool deep : {false, true}) {
                TXChart chart;
                TXSeries &series = chart.NewSeries(kind);
                chart.view3D = deep;
                series.marks.visible = true;
                TXGraphicExporter exporter(chart, "PNG");
                exporter.SetSize(size.width(), size.height());
                // The series is still empty here, so the legend is also laid out with no values on
                // all four sides.
                for (const auto alignment : {TXLegend::Left, TXLegend::Right, TXLegend::Top, TXLegend::Bottom}) {
                    chart.legend.alignment = alignment;
                    exporter.Image();
                }
                for (const double value : odd) {
                    series.AddXY(value, value);
                    exporter.Image();
                    // Turns dates on and off between pictures, so the odd numbers are also read as
                    // dates.
                    series.xDateTime = !series.xDateTime;
                }
                // Taking points from the front lets other values come first, until just -5 is
                // left.
                for (int i = 1; i < 7; ++i) {
                    series.points.removeFirst();
                    exporter.Image();
                }
            }
        }
    }
}

TEST(Chart, FindsValuesUnderTheMouse)
{
    const QRectF area(0, 0, 300, 150);
    for (const char *kind : {"TXLineSeries", "TXBarSeries", "TXPieSeries", "TXPointsSeries"}) {
        TXChart chart;
        TXSeries &series = chart.NewSeries(kind);
        for (int i = 0; i < 4; ++i)
            series.AddY(10 + i);
        QSet<int> found;
        // A grid of 6 pixels is fine enough to meet each of the four values, even the small
        // points.
        for (int y = 0; y < 150; y += 6) {
            for (int x = 0; x < 300; x += 6) {
                if (const Hit hit = chart.PointAt(area, QPointF(x, y)))
                    found.insert(hit.point);
            }
        }
        // Comparing the whole set also catches a hit on a point that doesn't exist. The corner
        // belongs to no value.
        EXPECT_EQ(found, (QSet<int>{0, 1, 2, 3})) << kind;
        EXPECT_FALSE(chart.PointAt(area, {1, 1})) << kind;
    }
}

TEST(Exporters, WritePicturesOfTheirSize)
{
    TXChart chart;
    chart.NewSeries<TXBarSeries>().AddY(5, "five");
    for (const char *format : {"bmp", "JPEG", "PNG"}) {
        TXGraphicExporter exporter(chart, format);
        exporter.SetSize(321, 123);
        // Reads the bytes back, so both format and size are checked. The names work in small and
        // in capital letters.
        EXPECT_EQ(QImage::fromData(exporter.Bytes()).size(), QSize(321, 123)) << format;
    }
    TXGraphicExporter vector(chart, "SVG");
    vector.SetSize(321, 123);
    EXPECT_EQ(QSvgRenderer(vector.Bytes()).viewBox(), QRect(0, 0, 321, 123));
    const QByteArray metafile = TXGraphicExporter(chart, "EMF").Bytes();
    // The header of an enhanced metafile has this signature at byte 40.
    EXPECT_EQ(metafile.mid(40, 4), " EMF");
    // An unknown format is refused when the exporter is made, before anything is drawn.
    EXPECT_THROW(TXGraphicExporter(chart, "GIF"), Exception);
}

TEST(Exporters, WriteData)
{
    TXLineSeries series;
    series.title = "Visits & more";
    // The markup characters here and in the title must be escaped, or the parser below reports an
    // error or finds another text.
    series.AddY(1.5, "a <b>");
    series.AddY(2);
    series.points[1].intermediate = true;
    // The filled point keeps its row with index and X, but its value of 2 is left out.
    EXPECT_EQ(ExportData(series, "Text"), "Index\tX\tVisits & more\tText\n0\t0\t1.5\ta <b>\n1\t1\t\t\n");
    for (const char *format : {"XML", "Excel", "HTML"}) {
        QXmlStreamReader xml(ExportData(series, format));
        bool found = false;
        while (!xml.atEnd()) {
            xml.readNext();
            // The label may be the text of an element or an attribute, depending on the format.
            found = found || xml.text() == u"a <b>" || xml.attributes().value("text") == u"a <b>";
        }
        EXPECT_FALSE(xml.hasError()) << format << ": " << xml.errorString();
        EXPECT_TRUE(found) << format;
    }
    EXPECT_THROW(ExportData(series, "PDF"), Exception);
}
