/*
 * Describes the look of charts as a plain value, with the defaults written at the members. Each
 * part lists its values in a fields() template that passes a name and a reference to a callable,
 * so one list can serve both reading and writing. The theme, and the pixels of the background
 * picture, are handled by Write() and Read() instead. A caller takes a copy from
 * SvxChartSettings(), puts it on a chart with ApplyProps(), or changes it and hands it to
 * SaveChartSettings().
 */
#pragma once
// The look that all charts of the suite share; the page "Charts" of the settings edits it.
#include "PlotwisePack/ChartStream.h"

namespace XSvxPack {

using namespace PlotwisePack;

// The numbers are kept in int fields that get stored, so another order would change the meaning of
// saved settings. The legend takes them unconverted, while ApplyProps() translates them for hints
// and labels.
enum TXStyleEnum { NameStyle, ValueStyle, NameValueStyle };

struct TXSvxSettingsPointer
{
    bool visible = true;
    int style = TXPointer::Circle, size = 4;

    // The names belong to the stored form: a renamed one no longer matches what users have saved.
    void fields(auto &&field)
    {
        field("Visible", visible);
        field("Style", style);
        field("Size", size);
    }
    void apply(TXPointer &pointer) const
    {
        pointer.visible = visible;
        pointer.style = style;
        // One size serves both directions, so markers are as wide as they are high.
        pointer.horzSize = pointer.vertSize = size;
    }
};

struct TXSvxSettingsView3DOptions
{
    bool view3D = false;
    int chart3DPercent = 10;
    TXView3DOptions view;

    void fields(auto &&field)
    {
        field("View3D", view3D);
        field("Chart3DPercent", chart3DPercent);
        // The view's values join these at the same level, so their names must differ from the two
        // above.
        view.fields(field);
    }
};

struct TXSvxSettings
{
    bool legendActive = true;
    int legendAlignment = TXLegend::Top;
    int legendStyle = NameValueStyle;
    bool hintVisible = true;
    int hintStyle = NameValueStyle;
    bool labelsVisible = false;
    int labelsStyle = ValueStyle;
    // ApplyProps() leaves these three alone; they reach a chart through PrepareForPrinting().
    bool printHideShadow = false, printBackGround = true, printMonochrome = false;
    bool antiAlias = true, antiAliasText = true;
    bool shapeBorders = false;
    // ApplyProps() copies the steps and the order but not this switch, so whoever starts an
    // animation has to ask for it.
    bool animation = true, animateOneByOne = false;
    int animationSteps = 10;
    TXBackImage backImage;
    // Only the named members differ from the defaults of the type: view3D stays false and the
    // depth 10 percent.
    TXSvxSettingsView3DOptions barLinePoint3D{.view = {.orthoAngle = 40}};
    // Pies have a deeper, non-orthogonal view, yet view3D is false here too, so they are flat
    // until the user changes that.
    TXSvxSettingsView3DOptions pie3D{.chart3DPercent = 40,
                                     .view = {.elevation = 325, .orthogonal = false, .perspective = 0, .rotation = 360}};

    struct Series
    {
        int lineHeight = 0;
        TXSvxSettingsPointer linePointer{.visible = false};
        int barStyle = TXBarSeries::Rectangle, barTransparency = 0;
        int donutPercent = 50, pieShadowHorz = 0, pieShadowVert = 0;
        bool pieGradient = false, pieFocus = false;
        // The three special markers differ from each other by default: a circle of size 5, a
        // triangle and a rectangle, the latter two of size 4.
        TXSvxSettingsPointer average{.size = 5}, maximum{.style = TXPointer::Triangle}, current{.style = TXPointer::Rectangle};
        bool trend = false;
        int trendType = TXTrend::Linear;
        bool avg = false;
        int avgDay = 0, avgWeek = 0, avgMonth = 0, avgYear = 0; // points to a mean, by the period that the chart shows; 0: all

        // The dots in the names group plain members; the four pointers are passed whole and bring
        // a fields() of their own.
        void fields(auto &&field)
        {
            field("Line.LineHeight", lineHeight);
            field("Line.Pointer", linePointer);
            field("Bar.BarStyle", barStyle);
            field("Bar.Transparency", barTransparency);
            field("Pie.DonutPercent", donutPercent);
            field("Pie.ShadowHorz", pieShadowHorz);
            field("Pie.ShadowVert", pieShadowVert);
            field("Pie.Gradient", pieGradient);
            field("Pie.Focus", pieFocus);
            field("AveragePointer", average);
            field("MaximumPointer", maximum);
            field("CurrentPointer", current);
            field("Trend.Enabled", trend);
            field("Trend.TrendType", trendType);
            field("Avg.Enabled", avg);
            field("Avg.Day", avgDay);
            field("Avg.Week", avgWeek);
            field("Avg.Month", avgMonth);
            field("Avg.Year", avgYear);
        }
    } series;

    bool grids = true;
    static constexpr int Custom = 2147483647;
    // ApplyProps() uses neither index: the colours come from colorTheme, which therefore has to be
    // set along with them.
    int colorThemeIndex = 0, seriesPaletteIndex = 0; // in the lists that ship
    QByteArray colorTheme; // as SaveTheme() writes it; empty: the default

    // colorTheme is left out because Write() stores it as an entry of its own, and not at all when
    // it is empty.
    void fields(auto &&field)
    {
        field("LegendActive", legendActive);
        field("LegendAlignment", legendAlignment);
        field("LegendStyle", legendStyle);
        field("HintVisible", hintVisible);
        field("HintStyle", hintStyle);
        field("LabelsVisible", labelsVisible);
        field("LabelsStyle", labelsStyle);
        field("PrintHideShadow", printHideShadow);
        field("PrintBackGround", printBackGround);
        field("PrintMonochrome", printMonochrome);
        field("AntiAlias", antiAlias);
        field("AntiAliasText", antiAliasText);
        field("ShapeBorders", shapeBorders);
        field("Animation", animation);
        field("AnimateOneByOne", animateOneByOne);
        field("AnimationSteps", animationSteps);
        field("BackImage", backImage);
        field("BarLinePoint3D", barLinePoint3D);
        field("Pie3D", pie3D);
        field("SeriesSettings", series);
        field("Grids", grids);
        field("ColorThemeIndex", colorThemeIndex);
        field("SeriesPaletteIndex", seriesPaletteIndex);
    }

    QByteArray Write() const;
    static TXSvxSettings Read(const QByteArray &text);

    const TXSvxSettingsView3DOptions &View3DOf(const TXChart &chart) const; // pies have their own
    // Trend, average and the pointers of their own belong to product charts only; elsewhere they go off.
    struct MarkedSeries
    {
        // Weak, so that a series which is removed from its chart simply stops being marked.
        std::weak_ptr<TXSeries> average, maximum, current;
    };
    void ApplyProps(TXChart &chart, const MarkedSeries *product = nullptr) const;
    void PrepareForPrinting(TXChart &chart) const
    {
        PrepareChartForPrinting(chart, printBackGround, printHideShadow, printMonochrome);
    }

    static void PrepareChartForPrinting(TXChart &chart, bool background, bool hideShadows, bool monochrome);
    // Sets fixed values, not those that the chart had before: the background is shown, shadows are
    // kept, colours are used.
    static void RestoreForScreen(TXChart &chart) { PrepareChartForPrinting(chart, true, false, false); }
};

// Returns a copy, so changes to it touch nobody else until they are saved.
TXSvxSettings SvxChartSettings(); // the user's, read once; for any thread
// Throws when storing fails, but only after the new look is in force and the charts have been
// told.
void SaveChartSettings(const TXSvxSettings &settings); // and tells all charts

void SetGridsSetting(TXChart &chart, bool shown);
QString GetThemesPath();
QString GetPalettesPath();

} // namespace XSvxPack
