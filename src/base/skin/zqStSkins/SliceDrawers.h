#pragma once
// A drawer measures and paints slices of one kind in one manner. It keeps nothing of the slice: one drawer serves all. It is
// registered with RegisterDrawer<TShapeSlice, TShapeSliceDraw>() of uSlicesFactory.h.
//
// Lengths are pixels at 100 %; the painter's scale is the screen's. Lines begin and end at whole pixels of the device.
#include "zqStSkins/Slices.h"

class QPainter;

namespace zqStSkins {

class TSliceDraw
{
public:
    virtual ~TSliceDraw() = default;
    // The room that the slice needs, with its margins, when that much is there.
    virtual QSize CalcSize(const TSlice &slice, QSize available) const;
    // The rectangle includes the slice's margins.
    virtual void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const = 0;
    virtual Qt::CursorShape getCursor() const { return Qt::ArrowCursor; }
};

} // namespace zqStSkins
