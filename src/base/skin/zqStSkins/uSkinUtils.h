#pragma once
// Places, measures, finds and paints slices.
#include "zqStSkins/Slices.h"
#include <functional>

class QAbstractScrollArea;
class QPainter;

namespace zqStSkins {

// Docks every visible slice in the rectangle, in the order of their alignments: left before right, centre and client, top
// before bottom, centre and client. Those without alignment stay where they are.
void RealignSlices(const QRect &rect, const TSlices &slices);
QSize CalcSlicesSize(const TSlices &slices, QSize available);

// All go into groups.
TSlice *FindSlice(const QString &uid, const TSlices &slices);
TSlice *HitTestSlice(const QPoint &point, const TSlices &slices); // the uppermost one there that can be clicked
void DrawSlices(QPainter &painter, const TSlices &slices, const TDrawState &state);
// The same with a state for each, as active slices need.
void DrawSlices(QPainter &painter, const TSlices &slices, const std::function<TDrawState(const TSlice &slice)> &stateOf);

// The rectangle with its edges at whole pixels of the device, and a line's width as a whole number of them.
QRectF DeviceRect(const QPainter &painter, const QRect &rect);
qreal DeviceWidth(const QPainter &painter, int width);

// A ring in a view that has no frame, while the keyboard is there and nothing inside can show it: no row, no link.
void DrawViewFocus(QPainter &painter, const QAbstractScrollArea &view);

} // namespace zqStSkins
