/*
 * Checks the text form of charts, themes and settings, mainly by writing, reading and writing
 * again and comparing the two texts. That covers every property the text holds without listing
 * them; a few values are compared directly as well, for a property missing from both texts would
 * go unnoticed. The rest pins the exact layout, reads text laid out differently, and feeds in
 * damaged text, which must leave the chart as it was.
 */
#include "PlotwisePack/ChartStream.h"
#include "PlotwisePack/ObjectText.h"
#include "XSvxPack/XSvxData.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace PlotwisePack;
using testing::HasSubstr;

namespace {

// Picks values that are awkward to store: a quote and a line break in a title, labels of 300
// letters outside Latin-1, fractions that have no exact binary form, flags on single points and an
// inactive series. The damage test searches the text for some of them, such as the title Visits
// and the maximum 21, so a change here has to be made there too.
void fill(TXChart &chart)
{
    chart.title.text = "It's 5 × better\nthan before";
    chart.color = 0x336699;
    chart.axes.left.automatic = false;
    chart.axes.left.SetMinMax(0.5, 21);
    chart.axes.left.inverted = true;
    chart.axes.bottom.valuesFont = {Qt::red, 9, QFont::DemiBold, "Noto Sans"};
    auto &line = chart.NewSeries<TXLineSeries>();
    line.title = "Visits";
    line.xDateTime = true;
    for (int i = 0; i < 5; ++i)
        line.AddXY(46000 + i / 3.0, i * 1.1, QString(300, QChar(0x416 + i)));
    line.points[2].hint = "a hint";
    line.points[3].intermediate = true;
    line.points[4].visible = false;
    auto &pie = chart.NewSeries<TXPieSeries>();
    pie.active = false;
    pie.otherSlice.value = 2.5;
    pie.AddY(3, "one");
    chart.NewSeries<TXBarSeries>().multiBar = TXBarSeries::Stacked;
    chart.NewSeries<TXPointsSeries>().pointer.style = TXPointer::Star;
    // A weak reference, which follows the series without keeping it alive; it works because the
    // chart holds its series in shared pointers.
    chart.statistic.trend.appliesTo = line.weak_from_this();
    chart.statistic.trend.enabled = true;
}

} // namespace

TEST(ChartStream, IsReadBackEqual)
{
    TXChart chart, copy;
    fill(chart);
    const QByteArray text = SaveChart(chart);
    // The copy starts out different on purpose. Its bar series has to go, and its title has to
    // become visible again although the text doesn't mention that, since defaults are left out:
    // loading must reset what it doesn't find.
    copy.NewSeries<TXBarSeries>();
    copy.title.visible = false;
    LoadChart(copy, text, true);
    EXPECT_EQ(SaveChart(copy), text);

    ASSERT_EQ(copy.SeriesCount(), 4);
    const TXSeries &line = copy.Series(0);
    EXPECT_EQ(copy.title.text, chart.title.text);
    EXPECT_EQ(copy.axes.left.Maximum(), 21);
    ASSERT_EQ(line.points.size(), 5);
    // Compared without tolerance: the points are stored as binary doubles, so not a bit may be
    // lost.
    EXPECT_EQ(line.points[1].x, 46000 + 1 / 3.0);
    EXPECT_EQ(line.points[1].label, QString(300, QChar(0x417)));
    EXPECT_TRUE(line.points[3].intermediate && !line.points[4].visible);
    EXPECT_EQ(copy.statistic.trend.appliesTo.lock(), nullptr) << "nothing tells the copy its source";

    // The same text gave the copy no trend series, so the name must come from the chart itself,
    // which knew it before loading. The series found is the newly read one.
    LoadChart(chart, text, true);
    EXPECT_EQ(chart.statistic.trend.appliesTo.lock().get(), &chart.Series(0)) << "found again by name";
}

TEST(ChartStream, HasTheStoredForm)
{
    TXChart chart;
    // Pins the whole text of an untouched chart, so a new property whose default is written, or
    // another default palette, shows up here.
    EXPECT_EQ(
        SaveChart(chart),
        "object TXChartSerialization\n  SeriesPalette = {\n"
        "    0700000017607D00C97E00006B2C51002B99DE00A83E2600888D9600498B5C00}\nend\n")
        << "defaults are left out";
    auto &line = chart.NewSeries<TXLineSeries>();
    // Characters outside ASCII are written as their decimal code outside the quotes: 0xEF is 239,
    // hence 'Vis'#239.
    line.title = QString("Vis%1").arg(QChar(0xEF));
    line.AddXY(1, 2);
    chart.view3D = true;
    EXPECT_THAT(SaveChart(chart).toStdString(),
                HasSubstr("  SeriesListColl = <\n"
                          "    item\n"
                          "      ASeriesClass = 'TXLineSeries'\n"
                          "      Series.SeriesName = 'Series1'\n"
                          "      Series.SeriesTitle = 'Vis'#239\n"
                          "      Series.Data = {\n"
                          "        01000000000000000000F03F000000000000004000000000000000000100}\n"
                          "    end>\n"
                          "  View3D = True\n"));
    chart.isDataSerialized = false;
    EXPECT_THAT(SaveChart(chart).toStdString(), testing::Not(HasSubstr("Series.Data")));
}

TEST(ChartStream, ReadsWhatOthersWrote)
{
    TXChart chart;
    chart.color = Qt::red;
    chart.NewSeries<TXPieSeries>();
    // Differs from what SaveChart writes: another header, Windows line ends, named constants and a
    // string continued with a plus sign. 14540253 is 0xDDDDDD, with three equal bytes, so this
    // value can't tell the order of red and blue.
    LoadChart(chart, "object Chart1: TXChart\r\n"
                     "  Color = clBtnFace\r\n"
                     "  UseGdiPlus = True\r\n"
                     "  Title.Text = 'A long title that '#13#10 +\r\n"
                     "    'goes on'\r\n"
                     "  Title.Font.Charset = DEFAULT_CHARSET\r\n"
                     "  Title.Font.Color = 14540253\r\n"
                     "  Title.Font.Style = [fsBold]\r\n"
                     "  Walls.BackWall.Gradient.EndColor = clNone\r\n"
                     "end\r\n", false);
    EXPECT_EQ(chart.title.text, "A long title that \r\ngoes on");
    EXPECT_EQ(chart.title.font.color, QColor(0xDDDDDD));
    EXPECT_EQ(chart.color, look::Window);
    EXPECT_EQ(chart.walls.back.gradient.end.alpha(), 0);
    EXPECT_EQ(chart.SeriesCount(), 1) << "without series in the text the chart keeps its own";
}

TEST(ChartStream, DamageLeavesTheOldChart)
{
    TXChart source, chart;
    fill(source);
    const QByteArray text = SaveChart(source);
    chart.NewSeries<TXBarSeries>().AddY(7, "mine");
    const QByteArray before = SaveChart(chart);
    // Each case spoils the text in one place. Cutting five characters takes the closing end away;
    // 300 characters after the first Series.Data is still inside the block, as the long labels
    // make it far bigger.
    const struct { const char *what; QByteArray text; } cases[] = {
        {"empty", ""},
        {"something else", "<chart/>"},
        {"cut off", text.left(text.size() - 5)},
        {"cut within the data", text.left(text.indexOf("Series.Data") + 300)},
        {"an unknown series", QByteArray(text).replace("TXPointsSeries", "TXCloudSeries")},
        {"more points than data", QByteArray(text).replace("{\n        05000000", "{\n        05000070")},
        {"a digit missing", QByteArray(text).replace("{\n        05000000", "{\n        0500000")},
        {"a word for a number", QByteArray(text).replace("Maximum = 21", "Maximum = many")},
        {"an open text", QByteArray(text).replace("'Visits'", "'Visits")},
    };
    for (const auto &c : cases) {
        // A replacement that finds nothing returns the text unchanged. This guards against a case
        // that damages nothing after the layout or the sample chart has changed.
        ASSERT_NE(c.text, text) << c.what;
        EXPECT_THROW(LoadChart(chart, c.text, true), Exception) << c.what;
        // The same chart goes through all the cases, so it must be whole after each failure, with
        // its own series and point, and not merely after the last.
        EXPECT_EQ(SaveChart(chart), before) << c.what;
    }
}

TEST(ChartStream, ThemesHoldColoursOnly)
{
    TXChart source, chart;
    fill(source);
    source.palette = {Qt::red, Qt::green};
    const QByteArray theme = SaveTheme(source);
    EXPECT_FALSE(theme.contains("Series.") || theme.contains("Automatic"));
    chart.NewSeries<TXBarSeries>();
    // A colour the source doesn't have: the theme must replace it, while the series added above
    // stays.
    chart.subTitle.font.color = Qt::yellow;
    LoadTheme(chart, theme);
    EXPECT_EQ(SaveTheme(chart), theme);
    EXPECT_EQ(chart.SeriesCount(), 1);

    // Themes are read more leniently than charts: a colour that makes no sense is passed over, and
    // the line before it still counts. What the theme doesn't name returns to the default theme,
    // not to the colours loaded before.
    LoadTheme(chart, "object TXChartSerialization\n  Color = clRed\n  Legend.GraphicProps.Color = nonsense\nend");
    EXPECT_EQ(chart.color, QColor(Qt::red));
    EXPECT_EQ(chart.axes.bottom.valuesFont.color, look::Ink2) << "the default theme's, not the one before";
    EXPECT_EQ(chart.palette, TXChart::DefaultPalette());
}

TEST(ChartStream, SettingsAreReadBackEqual)
{
    XSvxPack::TXSvxSettings settings;
    settings.labelsVisible = true;
    settings.pie3D.view.zoom = 120;
    settings.series.avgWeek = 3;
    settings.backImage.picture = QImage(3, 2, QImage::Format_RGB32);
    // A new QImage has undefined pixels, so it needs filling before its content can be compared.
    settings.backImage.picture.fill(Qt::blue);
    settings.colorTheme = SaveTheme(TXChart());
    const QByteArray text = settings.Write();
    EXPECT_EQ(XSvxPack::TXSvxSettings::Read(text).Write(), text);
    EXPECT_EQ(XSvxPack::TXSvxSettings::Read(text).backImage.picture.pixelColor(1, 1), QColor(Qt::blue));
}
