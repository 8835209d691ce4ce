/*
 * Lays slices out by docking: each takes its place in a rectangle and, if it trims, leaves less
 * room for those after it. Measuring runs through the same docking but only unites the places,
 * while aligning stores them in Bounds, which hit tests and drawing then rely on; so slices must
 * be aligned before they are painted or clicked. Groups are handled by recursion, and their
 * children use the same coordinates as the groups themselves.
 */
#include "zqStSkins/uSkinUtils.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStSkins/uSlicesFactory.h"
#include <QAbstractScrollArea>
#include <QPainter>

namespace zqStSkins {
namespace {

// A slice without a drawer takes all the room there is; one without automatic sizing has its fixed
// width and height.
QSize sizeOf(const TSlice &slice, QSize available)
{
    const TSliceDraw *drawer = GetDrawer(slice);
    if (!drawer)
        return available;
    if (slice.AutoSize & (TSlice::asStretch | TSlice::asContent | TSlice::asPercent))
        return drawer->CalcSize(slice, available);
    return {slice.Width, slice.Height};
}

// What is free along one axis.
struct Span
{
    int start, end;

    // Both kinds of alignment count alike: none, at the start, at the end, in the centre, all.
    int place(int size, int align, bool trim)
    {
        // In the centre an odd pixel goes before the slice: 21 in a span of 100 leaves 79, so it
        // starts at 39 + 1 = 40. Centred slices return here and never take room from others.
        const int free = end - start;
        int at = start;
        if (align == alhCenter)
            return start + (free - size) / 2 + (free - size) % 2;
        if (align == alhRight)
            at = end - size;
        // With a span from 0 to 100, a slice of 20 at the right stands at 80 and moves the end
        // there, so the next one docks against it.
        if (trim)
            (align == alhRight ? end : start) += align == alhRight ? -size : size;
        return at;
    }
};

// Percentages refer to the room before the slices of the same alignment took theirs: of 200,
// slices with 30 and 70 get 60 and 140. Measured by what is left, the second would get only 98.
int clientSize(const TSlice &slice, int percent, int groupFree, int free)
{
    return slice.AutoSize == TSlice::asPercent ? percent * groupFree / 100 : free;
}

// Calls place(slice, where it goes) in the order in which slices take their room.
template<class Place>
void dock(const QRect &rect, const TSlices &slices, bool measure, Place place)
{
    Span across{rect.left(), rect.left() + rect.width()}, down{rect.top(), rect.top() + rect.height()};
    for (int h = measure ? alhNone : alhLeft; h <= alhClient; ++h) {
        for (int v = measure ? alvNone : alvTop; v <= alvClient; ++v) {
            const QSize group(across.end - across.start, down.end - down.start);
            for (const auto &slice : slices) {
                // A slice of empty size takes no room and keeps its former Bounds.
                if (!slice->Visible || slice->AlignH != h || slice->AlignV != v || sizeOf(*slice, group).isEmpty())
                    continue;
                QSize size = sizeOf(*slice, {across.end - across.start, down.end - down.start});
                if (h == alhClient && !measure)
                    size.setWidth(clientSize(*slice, slice->Width, group.width(), across.end - across.start));
                if (v == alvClient && !measure)
                    size.setHeight(clientSize(*slice, slice->Height, group.height(), down.end - down.start));
                // What docks at the far side needs as much room as if it stood at the near one.
                const int x = across.place(size.width(), measure && h == alhRight ? alhLeft : h, slice->TrimH);
                const int y = down.place(size.height(), measure && v == alvBottom ? alvTop : v, slice->TrimV);
                place(*slice, QRect(QPoint(x, y), size));
            }
        }
    }
}

template<class StateOf>
void draw(QPainter &painter, const TSlices &slices, const StateOf &stateOf)
{
    for (const auto &slice : slices) {
        if (!slice->Visible)
            continue;
        if (const auto group = dynamic_cast<const TGroupSlice *>(slice.get())) {
            draw(painter, group->Children, stateOf);
        } else if (const TSliceDraw *drawer = GetDrawer(*slice)) {
            // The reference also keeps alive a state that stateOf returns by value.
            const TDrawState &state = stateOf(*slice);
            QRect place = state.Down ? slice->Bounds.translated(slice->DownOffset) : slice->Bounds;
            if (state.Selected || state.Down || state.Focused)
                place += slice->ItemOffset;
            drawer->Draw(painter, *slice, place, state);
        }
    }
}

} // namespace

// Groups come second, since their children dock within the Bounds that the first step sets, less
// the margins. The list is const, but its slices are changed.
void RealignSlices(const QRect &rect, const TSlices &slices)
{
    dock(rect, slices, false, [](TSlice &slice, const QRect &where) { slice.Bounds = where; });
    for (const auto &slice : slices)
        if (const auto group = dynamic_cast<TGroupSlice *>(slice.get()))
            RealignSlices(group->Bounds.marginsRemoved(group->Margins), group->Children);
}

QSize CalcSlicesSize(const TSlices &slices, QSize available)
{
    QRect all;
    dock({QPoint(), available}, slices, true, [&](TSlice &, const QRect &where) { all |= where; });
    return all.size();
}

TSlice *FindSlice(const QString &uid, const TSlices &slices)
{
    for (const auto &slice : slices) {
        if (slice->UID == uid)
            return slice.get();
        if (const auto group = dynamic_cast<const TGroupSlice *>(slice.get()))
            if (TSlice *found = FindSlice(uid, group->Children))
                return found;
    }
    return nullptr;
}

TSlice *HitTestSlice(const QPoint &point, const TSlices &slices)
{
    // Searches to the end, because later slices are painted over earlier ones. A child wins over
    // its group, and is found even if the group isn't active; an invisible group hides its
    // children.
    TSlice *found = nullptr;
    for (const auto &slice : slices) {
        if (!slice->Visible)
            continue;
        if (slice->Active && slice->Bounds.contains(point))
            found = slice.get();
        if (const auto group = dynamic_cast<const TGroupSlice *>(slice.get()))
            if (TSlice *inner = HitTestSlice(point, group->Children))
                found = inner;
    }
    return found;
}

void DrawSlices(QPainter &painter, const TSlices &slices, const TDrawState &state)
{
    draw(painter, slices, [&](const TSlice &) -> const TDrawState & { return state; });
}

void DrawSlices(QPainter &painter, const TSlices &slices, const std::function<TDrawState(const TSlice &slice)> &stateOf)
{
    draw(painter, slices, stateOf);
}

QRectF DeviceRect(const QPainter &painter, const QRect &rect)
{
    const QTransform device = painter.deviceTransform();
    if (device.type() > QTransform::TxScale)
        return rect;
    // Rounds edges rather than the width, so neighbours still meet. At a scale of 1.25, an edge at
    // 11 falls on 13.75, is rounded to 14 and comes back as 11.2.
    const auto whole = [](qreal logical, qreal scale, qreal offset) { return (std::round(logical * scale + offset) - offset) / scale; };
    const qreal left = whole(rect.x(), device.m11(), device.dx()), top = whole(rect.y(), device.m22(), device.dy());
    return {QPointF(left, top), QPointF(whole(rect.x() + rect.width(), device.m11(), device.dx()),
        whole(rect.y() + rect.height(), device.m22(), device.dy()))};
}

qreal DeviceWidth(const QPainter &painter, int width)
{
    // At least one pixel, so thin lines don't vanish: at 1.5, a width of 1 becomes two pixels, or
    // 1.33. A quarter turn makes the scale 0, and the width stays.
    const qreal scale = std::abs(painter.deviceTransform().m22());
    return scale ? std::max(1.0, std::round(width * scale)) / scale : width;
}

void DrawViewFocus(QPainter &painter, const QAbstractScrollArea &view)
{
    if (view.frameWidth() || !view.hasFocus() || !view.window()->testAttribute(Qt::WA_KeyboardFocusChange))
        return;
    painter.setPen(SkinManager().getColor("accent"));
    painter.setBrush(Qt::NoBrush);
    // One less each way, as the pen draws on the far edges and would fall outside the viewport.
    // The painter keeps the changed pen and brush.
    painter.drawRect(view.viewport()->rect().adjusted(0, 0, -1, -1));
}

} // namespace zqStSkins
