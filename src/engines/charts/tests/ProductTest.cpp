/*
 * Exercises the charts from the outside: stepping an animation, saving settings that a chart
 * follows, and working the settings page through widgets found by their object names. The page
 * keeps what is chosen to itself until SaveToSettings; its reset button stores at once.
 * SaveChartSettings reaches the charts that have auto changing on. The stored settings are shared
 * and outlive a test, so a test that relies on certain values saves them first.
 */
#include "Plotcfg/PlotcfgBoxUnit.h"
#include "XSvxPack/SvxCharts.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "print.h"
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>
#include <QSpinBox>
#include <QTemporaryDir>
#include <QTimer>
#include <QToolButton>
#include <gmock/gmock.h>

using namespace XSvxPack;
using testing::ElementsAre;

namespace {

// Looks a child up by its object name, so renaming a widget in the form breaks the tests here and
// not the build. A miss is reported with the name but doesn't stop the test by itself.
template<class Widget>
Widget *find(QWidget &window, const char *name)
{
    auto *found = window.findChild<Widget *>(name);
    EXPECT_TRUE(found) << name;
    return found;
}

// The animation test is calculated from these five values: the minimum, 3, comes first, and five
// points don't divide evenly into groups of two.
void fill(TXChart &chart)
{
    auto &line = chart.NewSeries<TXLineSeries>();
    for (const double value : {3, 5, 9, 4, 8})
        line.AddY(value);
}

} // namespace

TEST(Animation, MovesGroupAfterGroup)
{
    TXChart chart;
    fill(chart);
    TXSeries &line = chart.Series(0);
    // Two points to a group make the groups 3 5, 9 4 and 8. With four steps each group shows five
    // pictures, from none of the way to all of it.
    line.animation.drawEvery = 2;
    line.animation.steps = 4;
    line.animation.startAtMin = true;
    TXAnimator animator(chart);
    animator.Start();
    animator.Step();
    EXPECT_THAT(line.frame, ElementsAre(3, 3, 3, 3, 3));
    int frames = 1;
    // The counter equals the number of steps made, as the first was made before the loop. Pictures
    // 1 to 5 belong to the first group and 6 to 10 to the second, so picture 8 is its third, two
    // steps of four: 9 stands at 3 + 6 / 2 = 6 and 4 at 3 + 1 / 2 = 3.5. After 3 × 5 pictures the
    // sixteenth step ends the run.
    for (; animator.IsRunning(); ++frames) {
        if (frames == 8) {
            EXPECT_THAT(line.frame, ElementsAre(3, 5, 6, 3.5, 3)) << "the second group is half way";
        }
        animator.Step();
    }
    EXPECT_EQ(frames, 16) << "three groups, five pictures each, and the end";
    EXPECT_TRUE(line.frame.isEmpty()) << "the real values";

    const TXGraphicExporter exporter(chart, "PNG");
    // Taken while no animation runs, to have the full picture to compare with.
    const QImage whole = exporter.Image();
    animator.Start();
    animator.Step();
    EXPECT_EQ(exporter.Image(), whole) << "what is printed doesn't wait for the animation";
    EXPECT_FALSE(line.frame.isEmpty());
    // The series being animated is gone now; the animator has to notice and come to its end, or
    // the loop below would not finish.
    chart.Clear(); // while it runs
    while (animator.IsRunning())
        animator.Step();
}

TEST(ProductChart, FollowsTheSettings)
{
    // The second chart doesn't get auto changing and shows that saving leaves such a chart alone.
    TXSvxChart chart, still;
    fill(chart.Chart());
    fill(still.Chart());
    chart.SetAutoChanging(true);
    int applied = 0;
    chart.OnAfterApplying = [&] { ++applied; };
    TXSvxSettings settings;
    settings.labelsVisible = true;
    settings.labelsStyle = NameStyle;
    SaveChartSettings(settings);
    EXPECT_EQ(applied, 1);
    EXPECT_TRUE(chart.Chart().Series(0).marks.visible && chart.GetSwitch(IXSvxChart::BLabels));
    EXPECT_EQ(chart.Chart().Series(0).marks.text.style, ShowNothing) << "the title alone";
    EXPECT_FALSE(still.Chart().Series(0).marks.visible);

    // Returning true tells the chart that the change has been dealt with: nothing is applied, the
    // counter stays at 1 and the labels of the first save remain.
    chart.HandleOnChange = [] { return true; };
    SaveChartSettings({});
    EXPECT_EQ(applied, 1);
    EXPECT_TRUE(chart.Chart().Series(0).marks.visible);
}

TEST(ProductChart, PiesHaveTheir3DView)
{
    TXSvxSettings settings;
    TXChart chart;
    fill(chart);
    auto &pie = chart.NewSeries<TXPieSeries>();
    pie.active = false;
    // Addresses are compared, since the choice between the two sets of 3D options matters here and
    // not their values. The line series is active both times; one active pie is enough to choose
    // the pie's set, while an inactive one doesn't count.
    EXPECT_EQ(&settings.View3DOf(chart), &settings.barLinePoint3D);
    pie.active = true;
    EXPECT_EQ(&settings.View3DOf(chart), &settings.pie3D);
}

TEST(ProductChart, EscapeEndsAnimations)
{
    TXSvxVisualChart chart;
    fill(chart.Chart());
    chart.SetAutoChanging(true);
    chart.CheckAnimation();
    ASSERT_TRUE(chart.IsAnimatedNow());
    // Auto changing is off for as long as the animation runs and comes back when it ends, so
    // settings saved meanwhile don't get in between.
    EXPECT_FALSE(chart.GetAutoChanging());
    // The button constants serve as positions among the tool buttons, which holds as long as the
    // buttons are created in that order.
    auto *grid = chart.findChildren<QToolButton *>().at(IXSvxChart::BGrids);
    grid->click();
    EXPECT_TRUE(grid->isChecked()) << "clicks wait for the end";

    QWidget other;
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    // The key goes to a widget that has nothing to do with the chart: Escape must work wherever
    // the focus is.
    QApplication::sendEvent(&other, &escape);
    EXPECT_FALSE(chart.IsAnimatedNow());
    EXPECT_TRUE(chart.GetAutoChanging());
    grid->click();
    EXPECT_EQ(chart.Chart().axes.left.gridPen.style(), Qt::NoPen);
}

TEST(SettingsPage, IsOfferedByItsPlugin)
{
    const auto helper = core::PluginManager()->ByName("ChartsCfg");
    ASSERT_TRUE(helper);
    const auto configurator = core::create<core::IPluginConfigurator>(helper);
    ASSERT_TRUE(configurator);
    // Without a parent the page belongs to the test. Being declared last, it is destroyed before
    // the configurator that made it.
    const std::unique_ptr<QWidget> page(configurator->CreatePage(nullptr));
    configurator->Load();
    EXPECT_EQ(find<TXVisualChart>(*page, "PreviewChart")->Chart().SeriesCount(), 8);
}

TEST(SettingsPage, StoresWhatIsChosen)
{
    // Starts from the defaults, whatever an earlier test has saved.
    SaveChartSettings({});
    Plotcfg::TChartsCfgBox page;
    page.LoadFromSettings();
    find<QCheckBox>(page, "cbLegend")->setChecked(false);
    find<QSpinBox>(page, "edDonut")->setValue(35);
    auto *theme = find<QComboBox>(page, "cbColorScheme"), *palette = find<QComboBox>(page, "cbSeriesScheme");
    ASSERT_GT(theme->count(), 2) << "themes that ship";
    EXPECT_FALSE(find<QComboBox>(page, "cbLegendStyle")->isEnabled());
    theme->setCurrentIndex(1);
    EXPECT_EQ(palette->currentText(), "Custom...");
    EXPECT_TRUE(SvxChartSettings().legendActive) << "until it is saved";

    page.SaveToSettings();
    EXPECT_FALSE(SvxChartSettings().legendActive);
    EXPECT_EQ(SvxChartSettings().series.donutPercent, 35);
    EXPECT_EQ(SvxChartSettings().colorThemeIndex, 1);
    TXChart chart;
    SvxChartSettings().ApplyProps(chart);
    EXPECT_EQ(chart.palette.size(), 32);

    // The last entry is the custom theme, the one read back by name further down.
    theme->setCurrentIndex(theme->count() - 1);
    // The spin box limits the value itself: 0 becomes 1, so a palette has at least one colour.
    find<QSpinBox>(page, "edPaletteCount")->setValue(0);
    EXPECT_EQ(find<QSpinBox>(page, "edPaletteCount")->value(), 1);
    page.SaveToSettings();
    Plotcfg::TChartsCfgBox again;
    again.LoadFromSettings();
    EXPECT_EQ(find<QComboBox>(again, "cbColorScheme")->currentText(), "Custom...");
    EXPECT_EQ(find<QSpinBox>(again, "edPaletteCount")->value(), 1);

    // No SaveToSettings follows: the reset has to reach the stored settings by itself, and the
    // page has to show them.
    find<QPushButton>(again, "btnReset")->click();
    EXPECT_TRUE(SvxChartSettings().legendActive);
    EXPECT_EQ(find<QComboBox>(again, "cbColorScheme")->currentIndex(), 0);
    EXPECT_EQ(find<QSpinBox>(again, "edPaletteCount")->value(), 7);

    find<QComboBox>(again, "cbSeriesScheme")->setCurrentText("Classic");
    again.SaveToSettings();
    page.LoadFromSettings(); // and saved again, as OK does it after any other change
    page.SaveToSettings();
    EXPECT_EQ(palette->currentText(), "Classic");
    TXChart saved;
    SvxChartSettings().ApplyProps(saved);
    EXPECT_EQ(saved.palette.size(), 32);

    // Typing replaces the selected number digit by digit, so the palette is cut to one colour
    // before it grows to 12. Colours 2 to 12 must come back as they were saved, not be lost at the
    // 1.
    auto *colors = find<QSpinBox>(page, "edPaletteCount");
    colors->selectAll();
    QTest::keyClicks(colors, "12"); // by way of 1
    colors->interpretText();
    EXPECT_EQ(find<TXVisualChart>(page, "PreviewChart")->Chart().palette, saved.palette.first(12));
}

TEST(SettingsPage, ShowsALoadedPhotoAtOnceAndKeepsNoMoreOfItThanChartsNeed)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("photo.png");
    QImage photo(4000, 3000, QImage::Format_RGB32);
    photo.fill(Qt::red);
    ASSERT_TRUE(photo.save(file));
    Plotcfg::TChartsCfgBox page;
    page.LoadFromSettings();
    // The click below doesn't return before the dialog is closed, so the answer has to be queued
    // first; the dialog's own event loop then runs it. The call goes by name because accept is
    // protected in QFileDialog.
    QTimer::singleShot(0, &page, [&] {
        auto *dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        dialog->findChild<QLineEdit *>()->setText(file);
        QMetaObject::invokeMethod(dialog, "accept");
    });
    find<QPushButton>(page, "btnLoadImage")->click();
    const auto &shown = find<TXVisualChart>(page, "PreviewChart")->Chart().backImage;
    EXPECT_TRUE(shown.active);
    // Scaled by 0.4 in both directions, which keeps the 4:3 shape.
    EXPECT_EQ(shown.picture.size(), QSize(1600, 1200));
}
