#pragma once
// The parts of a chart: plain structs with the suite's look as their defaults. fields() tells their stored names
// in stored order.
#include <QColor>
#include <QFont>
#include <QImage>
#include <QPen>
#include <QString>
#include <functional>

namespace PlotwiseImpl {

// A colour that is transparent draws nothing; an invalid one stands for the element's own, such as the palette's for a series.
const QColor NoColor = Qt::transparent;

namespace look {
const QColor Ink = 0x1D272C, Ink2 = 0x46545C, Paper = 0xFFFFFF, Window = 0xF3F5F6, Hair = 0xE3E8EA, Edge = 0xC5CED2;
}

struct TXFont
{
    QColor color = look::Ink;
    int height = 11; // pixels
    QFont::Weight weight = QFont::Normal;
    QString name = "Open Sans";

    QFont font() const
    {
        QFont font(QStringList{name, "Noto Sans", "DejaVu Sans"});
        font.setPixelSize(qMax(1, qAbs(height)));
        font.setWeight(weight);
        return font;
    }
    void fields(auto &&field)
    {
        int stored = -height; // negative: without the space between lines
        field("Color", color);
        field("Height", stored);
        field("Name", name);
        field("Style", weight);
        height = qAbs(stored);
    }
};

struct TXGradient
{
    enum Direction {
        TopBottom,
        BottomTop,
        LeftRight,
        RightLeft,
        FromCenter,
        FromTopLeft,
        FromBottomLeft,
        DiagonalUp,
        DiagonalDown
    };
    bool active = false;
    int balance = 50; // where the middle colour stands, in percent
    int direction = BottomTop;
    QColor start = look::Paper, middle = NoColor, end = look::Window;

    void fields(auto &&field)
    {
        field("Active", active);
        field("Balance", balance);
        field("Direction", direction);
        field("StartColor", start);
        field("MiddleColor", middle);
        field("EndColor", end);
    }
};

struct TXGraphicProps
{
    QPen pen = Qt::NoPen;
    QColor color = NoColor;

    void fields(auto &&field)
    {
        field("Pen", pen);
        field("Color", color);
    }
};

struct TXShadow
{
    QColor color = look::Edge;
    int horizSize = 0, vertSize = 0;
    bool smooth = true;
    int transparency = 0; // percent

    void fields(auto &&field)
    {
        field("Color", color);
        field("HorizSize", horizSize);
        field("VertSize", vertSize);
        field("Smooth", smooth);
        field("Transparency", transparency);
    }
};

// What a mark, a tip or a legend entry of a value tells.
enum TXTextStyle {
    ShowValue,
    ShowPercent,
    ShowLabel,
    ShowLabelPercent,
    ShowLabelValue,
    ShowPercentTotal,
    ShowLabelPercentTotal,
    ShowXValue,
    ShowXYValue,
    ShowNothing, // with the series' title: that alone
    ShowHint
};

struct TXITextStyle
{
    TXFont font;
    int style = ShowValue;

    void fields(auto &&field)
    {
        field("Font", font);
        field("Style", style);
    }
};

struct TXMarks
{
    TXGraphicProps graphicProps;
    TXGradient gradient;
    TXITextStyle text;
    bool visible = false;
    TXShadow shadow;
    int angle = 0;
    bool multiline = false;
    int shapeStyle = 0; // 1: rounded
    bool showSeriesTitle = false;

    void fields(auto &&field)
    {
        field("GraphicProps", graphicProps);
        field("Gradient", gradient);
        field("Style", text);
        field("Visible", visible);
        field("Shadow", shadow);
        field("Angle", angle);
        field("Multiline", multiline);
        field("ShapeStyle", shapeStyle);
        field("ShowSeriesTitle", showSeriesTitle);
    }
};

struct TXValuesTips
{
    bool active = true;
    int mouseAction = 0; // 0: the mouse rests on the point, 1: it is clicked
    int mouseDelay = 300;
    int textStyle = ShowLabelValue;
    bool showSeriesTitle = true;

    void fields(auto &&field)
    {
        field("Active", active);
        field("MouseAction", mouseAction);
        field("MouseDelay", mouseDelay);
        field("TextStyle", textStyle);
        field("ShowSeriesTitle", showSeriesTitle);
    }
};

struct TXSeriesAnimation
{
    int drawEvery = 0; // points that move together; 0: all
    int loop = 0;      // 1: again and again, 2: to and fro
    bool startAtMin = false;
    double startValue = 0;
    int steps = 10;

    void fields(auto &&field)
    {
        field("DrawEvery", drawEvery);
        field("Loop", loop);
        field("StartAtMin", startAtMin);
        field("StartValue", startValue);
        field("Steps", steps);
    }
};

class TXSeries;

struct TXPointer
{
    enum Style { Rectangle, Circle, Triangle, DownTriangle, Cross, DiagCross, Star, Diamond, LeftTriangle, RightTriangle };
    TXGraphicProps graphicProps;
    TXGradient gradient;
    int style = Circle;
    bool visible = true;
    int horzSize = 4, vertSize = 4; // from the middle to the border
    std::function<void(TXSeries &series, int point, QPoint position)> onClick{};

    void fields(auto &&field)
    {
        field("GraphicProps", graphicProps);
        field("Gradient", gradient);
        field("Style", style);
        field("Visible", visible);
        field("HorzSize", horzSize);
        field("VertSize", vertSize);
    }
};

struct TXChartTitle
{
    bool customPosition = false;
    int left = 0, top = 0;
    QString text{};
    Qt::Alignment alignment = Qt::AlignLeft;
    bool visible = false;
    TXFont font{};

    void fields(auto &&field)
    {
        field("CustomPosition", customPosition);
        if (customPosition) {
            field("Left", left);
            field("Top", top);
        }
        field("Text", text);
        field("Alignment", alignment);
        field("Visible", visible);
        field("Font", font);
    }
};

struct TXLegend
{
    enum Alignment { Bottom, Left, Right, Top };
    enum Style { Auto, LastValues, Series, Values };
    enum Bevel { Lowered, NoBevel, Raised };
    enum CheckBoxStyle { Check, Radio }; // Radio: one series at a time
    bool customPosition = false;
    int left = 0, top = 0;
    TXGraphicProps graphicProps;
    TXGradient gradient;
    int alignment = Top;
    int bevel = NoBevel;
    int style = Auto; // series, or the values of a pie
    TXITextStyle text{{look::Ink2, 12}, ShowLabel};
    bool visible = true;
    TXShadow shadow;
    bool checkBoxes = false; // a click on an entry hides and shows its series
    bool keepOneSeriesActive = true;
    int horzMargin = 0, vertMargin = 0, vertSpacing = 0, topLeftPos = 0;
    int checkBoxStyle = Check;

    void fields(auto &&field)
    {
        field("CustomPosition", customPosition);
        if (customPosition) {
            field("Left", left);
            field("Top", top);
        }
        field("GraphicProps", graphicProps);
        field("Gradient", gradient);
        field("Alignment", alignment);
        field("Bevel", bevel);
        field("LegendStyle", style);
        field("TextStyle", text);
        field("Visible", visible);
        field("Shadow", shadow);
        field("CheckBoxes", checkBoxes);
        field("KeepOneSeriesActive", keepOneSeriesActive);
        field("HorzMargin", horzMargin);
        field("VertMargin", vertMargin);
        field("VertSpacing", vertSpacing);
        field("TopLeftPos", topLeftPos);
        field("CheckBoxStyle", checkBoxStyle);
    }
};

struct TXWall
{
    TXGraphicProps graphicProps;
    TXGradient gradient;
    TXShadow shadow;
    int transparency = 0;
    bool visible = true, transparent = true;

    void fields(auto &&field)
    {
        field("GraphicProps", graphicProps);
        field("Gradient", gradient);
        field("Shadow", shadow);
        field("Transparency", transparency);
        field("Visible", visible);
        field("Transparent", transparent);
    }
};
struct TXWalls
{
    TXWall left, right, bottom, back;

    void fields(auto &&field)
    {
        field("LeftWall", left);
        field("RightWall", right);
        field("BottomWall", bottom);
        field("BackWall", back);
    }
};

struct TXBackImage
{
    enum Mode { Center, Stretch, Tile };
    QImage picture{}; // not stored with a chart
    bool transparent = false; // in the colour of its lower left corner
    int mode = Stretch;
    bool isInside = false; // behind the values only
    bool active = false;

    void fields(auto &&field)
    {
        field("Transparent", transparent);
        field("Mode", mode);
        field("IsInside", isInside);
        field("Active", active);
    }
};

struct TXView3DOptions
{
    int elevation = 345, horizOffset = 0, orthoAngle = 45;
    bool orthogonal = true; // depth runs in the direction of orthoAngle, else as rotation and elevation have it
    int perspective = 15, rotation = 345, vertOffset = 0, zoom = 100;
    int tilt = 0; // degrees by which a view that isn't orthogonal is turned
    int fontZoom = 100;
    bool zoomText = true; // false: labels and marks keep their size at any zoom

    void fields(auto &&field)
    {
        field("Elevation", elevation);
        field("FontZoom", fontZoom);
        field("HorizOffset", horizOffset);
        field("OrthoAngle", orthoAngle);
        field("Orthogonal", orthogonal);
        field("Perspective", perspective);
        field("Rotation", rotation);
        field("Tilt", tilt);
        field("VertOffset", vertOffset);
        field("Zoom", zoom);
        field("ZoomText", zoomText);
    }
};

struct TXMargins
{
    int left = 3, top = 4, right = 3, bottom = 4;
    int units = 0; // 0: percent, 1: pixels

    void fields(auto &&field)
    {
        field("Left", left);
        field("Top", top);
        field("Right", right);
        field("Bottom", bottom);
        field("Units", units);
    }
};

} // namespace PlotwiseImpl
