/*
 * Paints the slices that skins are made of and registers each drawer under a slice type and, for
 * special looks, a caption. A drawer receives its slice as the base TSlice and casts it down
 * unchecked, so a registration must pair it with the type it casts to. CalcSize generally answers
 * with the margins included, and Draw takes them off again before it paints. Colors come from the
 * slice's values for the state or, by name, from the skin manager. The check and bar drawers also
 * fetch whole skins from the manager and draw their slices.
 */
#include "zqStSkinFactory/uSliceDrawer_inst.h"
#include "core/Images.h"
#include "zqStSkins/FocusSlice.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSkinUtils.h"
#include "zqStSkins/uSlicesFactory.h"
#include <QPainter>
#include <QPainterPath>
#include <QStyle>

namespace zqStSkinFactory {

using namespace zqStSkins;

namespace {

// Disabled wins over Selected, so a selected picture on a disabled control gets the Disabled mode.
// Without a color an invalid QColor is handed on.
void drawPicture(QPainter &painter, const QRect &rect, const QIcon &picture, const TDrawState &state, const QColor &color = {})
{
    const QIcon::Mode mode = !state.Enabled ? QIcon::Disabled : state.Selected ? QIcon::Selected : QIcon::Normal;
    DrawPicture(painter, rect, picture, color, mode, state.Flags & TDrawState::Expanded ? QIcon::On : QIcon::Off);
}

// The size isn't cut to the rectangle: a height of 16 in one of 10 begins 3 above it.
QRect inTheMiddle(const QRect &rect, QSize size)
{
    return QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, size, rect);
}

class TShapeSliceDraw : public TSliceDraw
{
public:
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &shape = static_cast<const TShapeSlice &>(slice);
        QColor fill = shape.Color.at(state);
        const QColor border = shape.BorderColor.at(state);
        // Intensity scales the alpha that the color already has: 200 with Intensity 128 becomes
        // 200 * 128 / 255 = 100. Zero or less leaves the alpha alone, and values above 255 count
        // as 255.
        if (shape.Intensity > 0)
            fill.setAlpha(fill.alpha() * qMin(shape.Intensity, 255) / 255);
        if (!fill.alpha() && !border.alpha())
            return;
        const QRectF place = DeviceRect(painter, rect.marginsRemoved(slice.Margins));
        // A square shape without a border needs neither pen nor path, and leaves before
        // antialiasing is switched on.
        if (!border.alpha() && !shape.Round)
            return painter.fillRect(place, fill);
        // The line lies inside the edge.
        const qreal line = border.alpha() ? DeviceWidth(painter, shape.PenSize.at(state)) : 0;
        // A pen paints half its width to either side of the path, so the path moves in by half a
        // line and its radius shrinks as much. Round 6 with a line of 2 gives a path 1 further in
        // with radius 5, and the outer edge still has radius 6. The lower bound keeps a square
        // shape's radius from going below zero.
        const qreal radius = qMax(0.0, shape.Round - line / 2);
        painter.setRenderHint(QPainter::Antialiasing);
        // NoPen has to be asked for, since Qt draws a pen of width 0 as a line one pixel wide. The
        // miter join keeps the corners of a square border sharp.
        painter.setPen(line ? QPen(border, line, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin) : QPen(Qt::NoPen));
        painter.setBrush(fill.alpha() ? QBrush(fill) : QBrush());
        painter.drawRoundedRect(place.adjusted(line / 2, line / 2, -line / 2, -line / 2), radius, radius);
    }
};

class TDibSliceDraw : public TSliceDraw
{
public:
    // With neither Width nor Height set, the picture asks for 16 x 16 plus the margins; a single
    // one of them is enough to leave the size to the base class.
    QSize CalcSize(const TSlice &slice, QSize available) const override
    {
        return slice.Width || slice.Height ? TSliceDraw::CalcSize(slice, available) : QSize(16, 16).grownBy(slice.Margins);
    }
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &dib = static_cast<const TDibSlice &>(slice);
        const QColor color = dib.Color.at(state);
        // A valid but fully transparent color hides the picture in that state. An invalid one
        // doesn't: the picture is drawn and the color handed on as it is.
        if (!color.isValid() || color.alpha())
            drawPicture(painter, rect.marginsRemoved(slice.Margins), dib.Picture, state, color);
    }
};

// A string without text or style takes no room and paints nothing. Both methods have to test this,
// as they read the font through the style pointer.
class TStringSliceDraw : public TSliceDraw
{
public:
    QSize CalcSize(const TSlice &slice, QSize available) const override
    {
        const auto &string = static_cast<const TStringSlice &>(slice);
        if (string.Text.isEmpty() || !slice.Style)
            return {0, 0};
        // The text is measured in the room it will have without the margins, so that it wraps at
        // the same width as when drawn. With 100 available and margins of 4 left and right it is
        // measured in 92, and a text 60 wide asks for 68.
        const QRect room(QPoint(), available.shrunkBy(slice.Margins));
        // Measured in the Normal font whatever the state, so the size doesn't change when the
        // control is hovered or pressed. A state with a wider font has to manage with that room.
        return QFontMetrics(slice.Style->Normal.Font).boundingRect(room, string.TextFlags, string.Text).size().grownBy(slice.Margins);
    }
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &string = static_cast<const TStringSlice &>(slice);
        if (string.Text.isEmpty() || !slice.Style)
            return;
        const TSliceStateStyle &style = slice.Style->at(state);
        const QRect place = rect.marginsRemoved(slice.Margins);
        // The background covers the whole slice with its margins; only the text keeps to the place
        // inside them.
        if (style.Color.isValid())
            painter.fillRect(DeviceRect(painter, rect), style.Color);
        // The font must be set before painter.fontMetrics() is asked below, or the text would be
        // shortened by the widths of another font.
        painter.setFont(style.Font);
        painter.setPen(style.Text);
        // Only a single line is shortened with an ellipsis. Other text goes to drawText whole,
        // where its flags decide how it is broken.
        painter.drawText(place, string.TextFlags, string.TextFlags & Qt::TextSingleLine
            ? painter.fontMetrics().elidedText(string.Text, string.Elide, place.width(), string.TextFlags) : string.Text);
    }
};

// Draws from the lighter color at the top to the darker one at the bottom.
class TShapeGradSliceDraw : public TSliceDraw
{
public:
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &shape = static_cast<const TShapeSlice &>(slice);
        const QRectF place = DeviceRect(painter, rect.marginsRemoved(slice.Margins));
        const QColor color = shape.Color.at(state);
        // Moves red, green and blue by the same amount and keeps the alpha. Each part is held
        // within 0 to 255: a red of 250 with Intensity 20 is 255 at the top and 230 at the bottom.
        const auto shade = [&](int change) {
            const auto part = [&](int value) { return qBound(0, value + change, 255); };
            return QColor(part(color.red()), part(color.green()), part(color.blue()), color.alpha());
        };
        QLinearGradient gradient(place.topLeft(), place.bottomLeft());
        gradient.setColorAt(0, shade(shape.Intensity));
        gradient.setColorAt(1, shade(-shape.Intensity));
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(gradient);
        painter.drawRoundedRect(place, shape.Round, shape.Round);
        // The border is left to TShapeSliceDraw, drawn over the gradient. The copy has a
        // transparent fill, whose alpha of 0 stays 0 whatever the Intensity, so that the gradient
        // isn't painted over.
        TShapeSlice outline = shape;
        outline.Color = QColor(Qt::transparent);
        TShapeSliceDraw().Draw(painter, outline, rect, state);
    }
};

class TFocusSliceDraw : public TSliceDraw
{
public:
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &focus = static_cast<const TFocusSlice &>(slice);
        const QRect place = rect.marginsRemoved(slice.Margins);
        // The slice's own color for the focused or unfocused state comes first; the skin's color
        // stands in when that one is invalid.
        QColor tint = state.Focused ? focus.Color : focus.InactiveColor;
        if (!tint.isValid())
            tint = SkinManager().getColor(state.Focused ? "select" : "select-off");
        if (focus.HasBorder) {
            // With an Offset of 0 the fill below also covers the dotted line, which then takes the
            // ink color instead of the tint. This must come before the tint gets its alpha, or the
            // line would fade with the fill.
            painter.setPen(QPen(focus.Offset ? tint : SkinManager().getColor("ink"), 0, Qt::DotLine));
            painter.setBrush(Qt::NoBrush);
            // An outline drawn with a pen reaches one pixel beyond the width and height of its
            // QRect, hence one less of each.
            painter.drawRect(place.adjusted(0, 0, -1, -1));
        }
        // Replaces the alpha of the tint, and is bounded because setAlpha takes only 0 to 255. The
        // fill then stays Offset away from every side: 20 x 20 with an Offset of 2 leaves 16 x 16.
        tint.setAlpha(qBound(0, focus.Alpha.at(state), 255));
        painter.fillRect(DeviceRect(painter, place - (QMargins() + focus.Offset)), tint);
    }
};

// Keeps the room of a mark that the control draws itself.
class TRoomDraw : public TSliceDraw
{
public:
    QSize CalcSize(const TSlice &slice, QSize) const override { return QSize(15, 15).grownBy(slice.Margins); }
    void Draw(QPainter &, const TSlice &, const QRect &, const TDrawState &) const override {}
};

// One line at each of the edges.
class TLinesDraw : public TSliceDraw
{
public:
    TLinesDraw(Qt::Edges edges, bool ownColor) : m_edges(edges), m_ownColor(ownColor) {}
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const QRectF place = DeviceRect(painter, rect.marginsRemoved(slice.Margins));
        const qreal line = DeviceWidth(painter, 1);
        // The slice is cast only when its own color is wanted, so a drawer made with ownColor
        // needs a TShapeSlice.
        const QColor color = m_ownColor ? static_cast<const TShapeSlice &>(slice).Color.at(state) : SkinManager().getColor("edge");
        // QRectF's right() is left plus width, without the missing pixel of QRect. In a place from
        // 0 to 100 a line of 1 therefore begins at 99 and ends on the edge.
        const std::pair<Qt::Edge, QRectF> lines[] = {
            {Qt::LeftEdge, {place.left(), place.top(), line, place.height()}},
            {Qt::TopEdge, {place.left(), place.top(), place.width(), line}},
            {Qt::RightEdge, {place.right() - line, place.top(), line, place.height()}},
            {Qt::BottomEdge, {place.left(), place.bottom() - line, place.width(), line}},
        };
        for (const auto &[edge, where] : lines)
            if (m_edges & edge)
                painter.fillRect(where, color);
    }

private:
    Qt::Edges m_edges;
    bool m_ownColor;
};

class TImageSliceDraw : public TSliceDraw
{
public:
    QSize CalcSize(const TSlice &slice, QSize) const override
    {
        // A negative index still keeps the room of a picture, so that texts beside it line up,
        // unless Shrink is set. Without an image list the answer is 18 x 18, or nothing with
        // Shrink, and the margins aren't added.
        const auto &image = static_cast<const TImageSlice &>(slice);
        if (image.Images && (image.ImageIndex >= 0 || !image.Shrink))
            return QSize(16, 16).grownBy(slice.Margins);
        return image.Shrink ? QSize(0, 0) : QSize(18, 18);
    }
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &image = static_cast<const TImageSlice &>(slice);
        // An expanded node without a picture of its own, ExpandIndex below 0, keeps showing
        // ImageIndex.
        const bool expanded = state.Flags & TDrawState::Expanded && image.ExpandIndex >= 0;
        if (image.Images)
            drawPicture(painter, inTheMiddle(rect, {16, 16}), image.Images->image(expanded ? image.ExpandIndex : image.ImageIndex), state);
    }
};

class TCheckSliceDraw : public TSliceDraw
{
public:
    QSize CalcSize(const TSlice &slice, QSize) const override { return QSize(16, 16).grownBy(slice.Margins); }
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const TCustomSkin *skin = SkinManager().getSkin("checkbox");
        if (!skin)
            return;
        const Qt::CheckState checked = static_cast<const TCheckSlice &>(slice).Checked;
        const TSlices &slices = skin->getSlices(eiClient, tiBody);
        // The slices come from the skin and not from this cell, so they are fitted to the square
        // in the middle of rect before each drawing.
        RealignSlices(inTheMiddle(rect, {16, 16}), slices);
        // Partly checked is passed as the Mixed flag with Selected off; only a full check sets
        // Selected.
        DrawSlices(painter, slices, {.Enabled = state.Enabled, .Selected = checked == Qt::Checked, .Hot = state.Hot, .Down = state.Down,
            .Flags = checked == Qt::PartiallyChecked ? quint32(TDrawState::Mixed) : 0});
    }
};

class TShapeAdvBarSliceDraw : public TSliceDraw
{
public:
    QSize CalcSize(const TSlice &slice, QSize available) const override
    {
        const int width = static_cast<const TShapeAdvBarSlice &>(slice).ControlWidth;
        // A bar with a fixed width asks for 35 more than that, so 100 gives 135. One without asks
        // for 65.
        return {width > 0 ? width + 35 : 65, available.height()};
    }
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &bar = static_cast<const TShapeAdvBarSlice &>(slice);
        // An empty or reversed range draws nothing, which also keeps the division below from a
        // zero.
        if (bar.MaxValue <= bar.MinValue)
            return;
        const QRect room = rect.marginsRemoved(slice.Margins);
        const Qt::Alignment align = bar.BarAlign == alhRight ? Qt::AlignRight : bar.BarAlign == alhCenter ? Qt::AlignHCenter : Qt::AlignLeft;
        // ControlWidth may exceed the room. The alignment then decides which end sticks out, and
        // the clip cuts it off at the slice.
        const QSize size(bar.ControlWidth > 0 ? bar.ControlWidth : room.width(), qMin(6, room.height()));
        painter.save();
        // The clip is intersected with the one already set, so the bar can't paint outside the
        // caller's area. restore() at the end takes it away again, so no return may come in
        // between.
        painter.setClipRect(rect, Qt::IntersectClip);
        QRectF place = DeviceRect(painter, QStyle::alignedRect(Qt::LeftToRight, align | Qt::AlignVCenter, size, room));
        // A Position of 30 between 10 and 50 gives 20 / 40 = 0.5; positions outside the range
        // count as empty or full. The cast to qreal prevents an integer division.
        const qreal part = qBound(0.0, qreal(bar.Position - bar.MinValue) / (bar.MaxValue - bar.MinValue), 1.0);
        const QColor color = !state.Enabled ? SkinManager().getColor("field")
            : bar.Color.isValid()           ? bar.Color
                                            : SkinManager().getColor("accent");
        const qreal round = place.height() / 2;
        QPainterPath whole;
        whole.addRoundedRect(place, round, round);
        painter.setRenderHint(QPainter::Antialiasing);
        if (bar.ShowFrame)
            painter.fillPath(whole, SkinManager().getColor("edge"));
        // Narrowed only after the whole outline was made from it. The filled part is the
        // intersection of both, so its left end keeps the round shape of the bar and its right end
        // is straight until the bar is full.
        place.setWidth(place.width() * part);
        QPainterPath filled;
        filled.addRect(place);
        painter.fillPath(whole & filled, color);
        // The hatching is laid over the fill, black on light colors and white on the others, so
        // that it stays visible.
        if (bar.Hatch)
            painter.fillPath(whole & filled, QBrush(color.lightness() > 160 ? Qt::black : Qt::white, Qt::BDiagPattern));
        if (size.width() > room.width())
            drawCutMarks(painter, rect, bar.BarAlign);
        painter.restore();
    }

private:
    // Where the bar goes on beyond its slice.
    static void drawCutMarks(QPainter &painter, const QRect &rect, TstAlignH align)
    {
        const TCustomSkin *left = SkinManager().getSkin("glyph", "left"), *right = SkinManager().getSkin("glyph", "right");
        const QSize size(16, rect.height());
        for (const auto &[skin, away, place] : {std::tuple(left, alhLeft, QRect(rect.topLeft(), size)),
                                                 std::tuple(right, alhRight, QRect(rect.topRight() - QPoint(15, 0), size))}) {
            // A bar aligned left starts at the left edge and is cut only at its right end, so its
            // left mark is skipped, and the other way round. A centered one gets both marks.
            if (!skin || align == away)
                continue;
            const TSlices &mark = skin->getSlices(eiClient, tiBody);
            RealignSlices(place, mark);
            DrawSlices(painter, mark, TDrawState());
        }
    }
};

// Takes size and drawing from Drawer and changes only the cursor, so any drawer class with a
// default constructor can be registered a second time for clickable slices.
template<class Drawer>
class WithHand : public Drawer
{
public:
    Qt::CursorShape getCursor() const override { return Qt::PointingHandCursor; }
};

} // namespace

void RegisterDrawers()
{
    RegisterDrawer<TShapeSlice, TShapeSliceDraw>();
    RegisterDrawer<TDibSlice, TDibSliceDraw>();
    RegisterDrawer<TStringSlice, TStringSliceDraw>();
    RegisterDrawer<TImageSlice, TImageSliceDraw>();
    RegisterDrawer<TCheckSlice, TCheckSliceDraw>();
    RegisterDrawer<TShapeAdvBarSlice, TShapeAdvBarSliceDraw>();
    RegisterDrawer<TShapeSlice, WithHand<TShapeSliceDraw>>("hand cursor");
    RegisterDrawer<TDibSlice, WithHand<TDibSliceDraw>>("hand cursor");
    RegisterDrawer<TStringSlice, WithHand<TStringSliceDraw>>("hand cursor");
    RegisterDrawer<TImageSlice, WithHand<TImageSliceDraw>>("hand cursor");
    RegisterDrawer<TStringSlice, TStringSliceDraw>("opaque"); // nothing stays of an earlier text anyway
    RegisterDrawer<TDibSlice, TDibSliceDraw>("check count 2"); // closed and open
    RegisterDrawer<TShapeSlice, TShapeGradSliceDraw>("gradient");
    RegisterDrawer<TFocusSlice, TFocusSliceDraw>();
    for (const char *caption : {"xp", "xpButton", "xpCheckbox", "xpRadiobutton", "xpGroupbox", "xpTab item"}) // on the desktop's controls
        RegisterDrawer<TStringSlice, TStringSliceDraw>(caption);
    // Two of these captions were also registered above, but for TStringSlice. Here they go with
    // the plain TSlice, so the two don't collide.
    for (const char *mark : {"xpCheckbox", "xpRadiobutton", "xpTree plus"})
        RegisterDrawer<TSlice, TRoomDraw>(mark);
    const Qt::Edges all = Qt::LeftEdge | Qt::TopEdge | Qt::RightEdge | Qt::BottomEdge;
    // These drawers take constructor arguments, so they are handed over as finished objects. The
    // bevels use the skin's edge color, the frame the color of its slice.
    RegisterDrawer(TShapeSlice::Name, "bottom bevel", std::make_unique<TLinesDraw>(Qt::BottomEdge, false));
    RegisterDrawer(TShapeSlice::Name, "rect bevel", std::make_unique<TLinesDraw>(all, false));
    RegisterDrawer(TShapeSlice::Name, "frame", std::make_unique<TLinesDraw>(all, true));
}

} // namespace zqStSkinFactory
