/*
 * Keeps one copy of the chart look for the whole process, loads it on first use, stores it and
 * copies it onto charts. SvxChartSettings() hands out copies under a mutex; SaveChartSettings()
 * replaces the shared copy, stores it and then tells the charts. Write() and Read() turn the look
 * into text and back, adding the picture and the theme by hand beside what fields() lists.
 * ApplyProps() works from the general to the particular, so that a later step can override an
 * earlier one: theme, series, view, statistics, marked points.
 */
#include "XSvxPack/XSvxData.h"
#include "PlotwisePack/ObjectText.h"
#include "XSvxPack/SvxCharts.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QBuffer>
#include <mutex>
#include <optional>

namespace XSvxPack {

namespace {

// Guards theSettings. It is held just long enough to copy the value, not while storage is read or
// charts are notified.
std::mutex settingsMutex;
// Empty until the first SvxChartSettings() or SaveChartSettings(); once filled it is replaced but
// not emptied.
std::optional<TXSvxSettings> theSettings;

TXSvxSettings readSettings()
{
    try {
        // A missing or empty stream is no error: it falls through to the defaults without a log
        // entry.
        if (const auto stored = zqVaxoUtils::TZQStorage().ReadStream("XSvxChart", "Settings"); stored && !stored->isEmpty())
            return TXSvxSettings::Read(*stored);
    } catch (const Exception &error) {
        // Without them charts have their usual look, which is no reason to keep a tool from opening.
        zqVaxoUtils::MessageToMeX("Charts", -1, error.text(), core::LogError);
    }
    return {};
}

} // namespace

QByteArray TXSvxSettings::Write() const
{
    StoredObject stored{.className = "TXSvxSettings", .name = {}, .values = {}};
    // fields() isn't const, so it can't walk this object from a const method; a copy stands in.
    TXSvxSettings copy = *this;
    writeProperties(stored, {}, copy, TXSvxSettings());
    // PNG keeps the pixels without loss. A null picture gets no entry, so Read() leaves it null.
    // The image writer opens the buffer itself.
    if (!backImage.picture.isNull()) {
        QBuffer picture;
        backImage.picture.save(&picture, "PNG");
        stored.values.append({"BackImage.Picture", {}, picture.data()});
    }
    if (!colorTheme.isEmpty())
        stored.values.append({"ColorTheme", {}, colorTheme});
    return stored.Write();
}

TXSvxSettings TXSvxSettings::Read(const QByteArray &text)
{
    const StoredObject stored = StoredObject::Read(text);
    // Starts from the defaults, which remain where the text has no picture or theme.
    TXSvxSettings settings;
    readProperties(stored, {}, settings);
    // Bytes that are no image give a null picture, not an error.
    if (const auto *picture = stored.Find("BackImage.Picture"))
        settings.backImage.picture = QImage::fromData(picture->bytes);
    if (const auto *theme = stored.Find("ColorTheme"))
        settings.colorTheme = theme->bytes;
    return settings;
}

const TXSvxSettingsView3DOptions &TXSvxSettings::View3DOf(const TXChart &chart) const
{
    // One active pie is enough, even beside active bars; a hidden pie doesn't count.
    for (int i = 0; i < chart.SeriesCount(); ++i) {
        if (chart.Series(i).active && dynamic_cast<TXPieSeries *>(&chart.Series(i)))
            return pie3D;
    }
    return barLinePoint3D;
}

void TXSvxSettings::ApplyProps(TXChart &chart, const MarkedSeries *product) const
{
    // The theme comes first, so that whatever it sets among the values below gives way to the
    // user's own choice.
    if (!colorTheme.isEmpty())
        LoadTheme(chart, colorTheme);
    chart.legend.visible = legendActive;
    chart.legend.alignment = legendAlignment;
    chart.antiAlias = antiAlias;
    chart.antiAliasText = antiAliasText;
    for (int i = 0; i < chart.SeriesCount(); ++i) {
        TXSeries &each = chart.Series(i);
        const bool isPie = dynamic_cast<TXPieSeries *>(&each);
        // In a pie the name is the slice's label; elsewhere it is the title of the series,
        // reported through the reference. NameValueStyle thus gives a pie ShowLabelValue without
        // the title, and a bar ShowValue with it.
        const auto textStyle = [&](int style, bool &showSeriesTitle) {
            showSeriesTitle = !isPie && style != ValueStyle;
            return isPie ? (style == NameStyle ? ShowLabel : style == ValueStyle ? ShowValue : ShowLabelValue)
                         : (style == NameStyle ? ShowNothing : ShowValue);
        };
        each.animation.drawEvery = animateOneByOne || isPie ? 1 : 0;
        each.animation.steps = animationSteps;
        each.titleStyle = legendStyle;
        each.tips.active = hintVisible;
        each.tips.textStyle = textStyle(hintStyle, each.tips.showSeriesTitle);
        each.marks.visible = labelsVisible;
        each.marks.text.style = textStyle(labelsStyle, each.marks.showSeriesTitle);
        if (auto *line = dynamic_cast<TXLineSeries *>(&each)) {
            // A line consists of its pen, so borders just widen it from 2 to 3, and a line without
            // a pen stays hidden.
            if (line->graphicProps.pen.style() != Qt::NoPen)
                line->graphicProps.pen.setWidth(shapeBorders ? 3 : 2);
            line->lineHeight = series.lineHeight;
            series.linePointer.apply(line->pointer);
            // The step below would take the pen away when borders are off, and the line with it.
            continue;
        }
        each.graphicProps.pen = shapeBorders ? QPen(look::Ink, 1) : QPen(Qt::NoPen);
        if (auto *bar = dynamic_cast<TXBarSeries *>(&each)) {
            bar->barStyle = series.barStyle;
            bar->transparency = series.barTransparency;
        } else if (auto *pie = dynamic_cast<TXPieSeries *>(&each)) {
            pie->donutPercent = series.donutPercent;
            pie->shadow.horizSize = series.pieShadowHorz;
            pie->shadow.vertSize = series.pieShadowVert;
            pie->gradient.active = series.pieGradient;
            pie->focus.active = series.pieFocus;
        }
    }
    chart.backImage = backImage;
    const TXSvxSettingsView3DOptions &options = View3DOf(chart);
    chart.view3D = options.view3D;
    chart.chart3DPercent = options.chart3DPercent;
    chart.view3DOptions = options.view;
    SetGridsSetting(chart, grids);

    TXStatistical &statistic = chart.statistic;
    statistic.trend.trendType = series.trendType;
    // Without a product, or once the series that it applies to is gone, the trend goes off
    // whatever the user has chosen.
    statistic.trend.enabled = product && series.trend && !statistic.trend.appliesTo.expired();
    const int period = chart.axes.bottom.DateTimePeriod();
    // The length of the mean follows the period on the bottom axis: a chart in weeks takes
    // avgWeek. Other periods give 0, one mean over all points.
    statistic.avg.period = period == OneDay     ? series.avgDay
                           : period == OneWeek  ? series.avgWeek
                           : period == OneMonth ? series.avgMonth
                           : period == OneYear  ? series.avgYear
                                                : 0;
    statistic.avg.enabled = product && series.avg && !statistic.avg.appliesTo.expired();
    if (!product)
        return;
    // The order matters when one series has several roles: the last entry wins, so current beats
    // maximum and average.
    const std::pair<const std::weak_ptr<TXSeries> &, const TXSvxSettingsPointer &> marked[] = {
        {product->average, series.average}, {product->maximum, series.maximum}, {product->current, series.current}};
    for (const auto &[points, pointer] : marked) {
        if (const auto shown = std::dynamic_pointer_cast<TXCustomPointSeries>(points.lock()))
            pointer.apply(shown->pointer);
    }
}

void TXSvxSettings::PrepareChartForPrinting(TXChart &chart, bool background, bool hideShadows, bool monochrome)
{
    chart.hideBackground = !background;
    chart.hideShadows = hideShadows;
    chart.monochrome = monochrome;
}

TXSvxSettings SvxChartSettings()
{
    std::unique_lock lock(settingsMutex);
    if (!theSettings) {
        lock.unlock(); // reading may log
        const TXSvxSettings stored = readSettings();
        lock.lock();
        // While the lock was open another thread may have read the settings or saved new ones;
        // those must not be replaced by the older ones read here.
        if (!theSettings)
            theSettings = stored;
    }
    return *theSettings;
}

void SaveChartSettings(const TXSvxSettings &settings)
{
    {
        // The lock ends before the charts are told: std::mutex isn't recursive, so a chart that
        // asked for the settings meanwhile would block for ever.
        const std::lock_guard lock(settingsMutex);
        theSettings = settings;
    }
    // The result is kept until the charts know the new look, so a failed save still leaves it in
    // force for this session.
    const bool saved = zqVaxoUtils::TZQStorage().WriteStream("XSvxChart", "Settings", settings.Write());
    NotifyCharts();
    if (!saved)
        throw Exception(tr("The chart settings could not be saved."));
}

void SetGridsSetting(TXChart &chart, bool shown)
{
    for (TXAxis *axis : {&chart.axes.left, &chart.axes.right, &chart.axes.top, &chart.axes.bottom, &chart.axes.depth})
        axis->gridPen.setStyle(shown ? Qt::SolidLine : Qt::NoPen);
}

QString GetThemesPath()
{
    return platform::programFile("Templates/Charts/Themes");
}

QString GetPalettesPath()
{
    return platform::programFile("Templates/Charts/Palettes");
}

} // namespace XSvxPack
