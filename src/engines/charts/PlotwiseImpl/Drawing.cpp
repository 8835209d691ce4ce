/*
 * Paints a chart whose layout is already known: `draw` goes from background, picture, titles and
 * legend to the pies or the grid, bars, lines and labels, and ends with the marks. The methods
 * change nothing in the plot; they read its rectangles, axis mappings, ticks, depth and radii, so
 * these must be worked out before drawing. Data reaches the screen through `m_x`, `m_y`,
 * `position`, `bars` and `sectors`, colours through `tone` and `fill`, which turn them grey for a
 * monochrome chart. What comes later covers what came before, so the order of the calls decides
 * what stays visible. Helpers leave their pen and brush in the painter, so a new step has to set
 * its own.
 */
#include "PlotwiseImpl/Plot.h"
#include "platform/objects/Text.h"
#include <QPaintEngine>
#include <QPainter>
#include <cmath>
#include <span>

namespace PlotwiseImpl {

namespace {

constexpr double LineWidth = 2, LastDot = 3.5;

// The weights add up to 1, so the result stays between 0 and 255. The fraction is cut off: pure
// red gives 255 * 0.3588 = 91.49, thus 91.
int grey(const QColor &color)
{
    return int(color.red() * 0.3588 + color.green() * 0.402 + color.blue() * 0.2392);
}

// The parts are fractions of the box, counted from its top left corner with y going down. In a box
// at (10, 20) that is 40 wide and 100 high, {0.5, 0} becomes (30, 20), the middle of the top edge.
QPolygonF polygon(const QRectF &box, std::initializer_list<QPointF> parts)
{
    QPolygonF points;
    for (const QPointF &part : parts)
        points.append({box.left() + part.x() * box.width(), box.top() + part.y() * box.height()});
    return points;
}

// Each polygon repeats its first corner at the end, because `addPolygon` leaves the outline open.
// The filling would look the same without that, but a pen would miss one side. Styles without a
// case of their own, the plain rectangles among them, become the whole box.
QPainterPath barShape(int style, const QRectF &box)
{
    QPainterPath path;
    switch (style) {
    case TXBarSeries::Pyramid:
    case TXBarSeries::Cone: path.addPolygon(polygon(box, {{0, 1}, {0.5, 0}, {1, 1}, {0, 1}})); break;
    case TXBarSeries::InvPyramid:
    case TXBarSeries::InvCone: path.addPolygon(polygon(box, {{0, 0}, {1, 0}, {0.5, 1}, {0, 0}})); break;
    case TXBarSeries::Ellipse: path.addEllipse(box); break;
    case TXBarSeries::Cylinder: {
        // Half of the shorter side makes the ends fully round: a bar 20 wide and 100 high gets a
        // radius of 10, a half circle at top and bottom.
        const double radius = qMin(box.width(), box.height()) / 2;
        path.addRoundedRect(box, radius, radius);
        break;
    }
    case TXBarSeries::Diamond: path.addPolygon(polygon(box, {{0.5, 0}, {1, 0.5}, {0.5, 1}, {0, 0.5}, {0.5, 0}})); break;
    case TXBarSeries::SlantCube: path.addPolygon(polygon(box, {{0.2, 0}, {1, 0}, {0.8, 1}, {0, 1}, {0.2, 0}})); break;
    case TXBarSeries::Arrow:
        path.addPolygon(polygon(box, {{0.5, 0}, {1, 0.3}, {0.7, 0.3}, {0.7, 1}, {0.3, 1}, {0.3, 0.3}, {0, 0.3}, {0.5, 0}}));
        break;
    case TXBarSeries::InvArrow:
        path.addPolygon(polygon(box, {{0.5, 1}, {1, 0.7}, {0.7, 0.7}, {0.7, 0}, {0.3, 0}, {0.3, 0.7}, {0, 0.7}, {0.5, 1}}));
        break;
    default: path.addRect(box);
    }
    return path;
}

// Weighs the channels by how bright they look and compares with 150 of 255. Pure green comes to
// 149.7 and so just counts as dark. `drawMarks` picks the text colour of marks inside bars with
// it.
bool isDark(const QColor &color)
{
    return 0.299 * color.red() + 0.587 * color.green() + 0.114 * color.blue() < 150;
}

} // namespace

// Alpha is carried over, so what is translucent stays so in grey. A grey put in comes out as
// nearly the same grey, which is why a colour may pass through here twice, as it does when
// `drawBars` hands its toned colour to `fill`.
QColor Plot::tone(const QColor &color) const
{
    if (!m_chart.monochrome || color.alpha() == 0)
        return color;
    return QColor(grey(color), grey(color), grey(color), color.alpha());
}

QPen Plot::tone(QPen pen) const
{
    pen.setColor(tone(pen.color()));
    return pen;
}

// Only a 3D chart changes the height. With a height of 12, a font zoom of 100 and a view zoom of
// 50, the font becomes 24 when `zoomText` is off and stays 12 when it is on. The lower limit of 1
// keeps a zoom of 0 from dividing by zero.
QFont Plot::zoomed(const TXFont &font) const
{
    const TXView3DOptions &view = m_chart.view3DOptions;
    TXFont shown = font;
    if (m_chart.view3D)
        shown.height = font.height * view.fontZoom / (view.zoomText ? 100 : qMax(1, view.zoom));
    return shown.font();
}

// Gives a flat colour when the gradient is off or backgrounds are hidden; the latter flattens
// gradients of bars, pointers and boxes too, as they all come here. A fully transparent start or
// end of the gradient stands for "not set" and is replaced by `color`.
QBrush Plot::fill(const QColor &color, const TXGradient &gradient, const QRectF &box) const
{
    if (!gradient.active || m_chart.hideBackground)
        return tone(color);
    const QPointF middle = box.center();
    QGradientStops stops{{0, tone(gradient.start.alpha() ? gradient.start : color)},
                         {1, tone(gradient.end.alpha() ? gradient.end : color)}};
    // The middle colour has to lie strictly between the stops at 0 and 1, hence the limits: a
    // balance of 50 puts it at 0.5, one of 0 at 0.01.
    if (gradient.middle.alpha())
        stops.insert(1, {qBound(1, gradient.balance, 99) / 100.0, tone(gradient.middle)});
    const auto along = [&](QPointF from, QPointF to) {
        QLinearGradient run(from, to);
        run.setStops(stops);
        return QBrush(run);
    };
    switch (gradient.direction) {
    case TXGradient::TopBottom: return along({middle.x(), box.top()}, {middle.x(), box.bottom()});
    case TXGradient::LeftRight: return along({box.left(), middle.y()}, {box.right(), middle.y()});
    case TXGradient::RightLeft: return along({box.right(), middle.y()}, {box.left(), middle.y()});
    case TXGradient::FromTopLeft:
    case TXGradient::DiagonalDown: return along(box.topLeft(), box.bottomRight());
    case TXGradient::FromBottomLeft:
    case TXGradient::DiagonalUp: return along(box.bottomLeft(), box.topRight());
    case TXGradient::FromCenter: {
        // Half the diagonal is the distance from the centre to a corner, so the last colour is
        // reached just there. A box of 300 by 400 gets a radius of 250.
        QRadialGradient run(middle, std::hypot(box.width(), box.height()) / 2);
        run.setStops(stops);
        return run;
    }
    default: return along({middle.x(), box.bottom()}, {middle.x(), box.top()});
    }
}

void Plot::drawBox(QPainter &painter, const QPainterPath &shape, const TXGraphicProps &props, const TXGradient &gradient,
                   const TXShadow &shadow) const
{
    // The shadow is painted first so that the shape covers it. Its transparency is a percentage
    // that replaces the alpha of the shadow's colour: 70 gives an alpha of 0.3.
    if (!m_chart.hideShadows && (shadow.horizSize || shadow.vertSize)) {
        QColor color = tone(shadow.color);
        color.setAlphaF(float(1 - qBound(0, shadow.transparency, 100) / 100.0));
        painter.fillPath(shape.translated(shadow.horizSize, shadow.vertSize), color);
    }
    // An active gradient fills the shape even where the plain colour is transparent. With hidden
    // backgrounds only the plain colour counts, since `fill` then returns just that. With neither
    // filling nor pen nothing but the shadow is drawn.
    const bool filled = props.color.alpha() || (gradient.active && !m_chart.hideBackground);
    painter.setPen(tone(props.pen));
    painter.setBrush(filled ? fill(props.color, gradient, shape.boundingRect()) : QBrush());
    if (filled || props.pen.style() != Qt::NoPen)
        painter.drawPath(shape);
}

// Works on its own copy of the picture: writing to a `QImage` detaches it, so the chart's picture
// keeps its pixels. The picture must not be null, which `draw` checks before it calls; otherwise
// there would be no corner pixel to read.
void Plot::drawBackImage(QPainter &painter, const QRectF &box) const
{
    QImage picture = m_chart.backImage.picture;
    if (m_chart.backImage.transparent) {
        picture = picture.convertToFormat(QImage::Format_ARGB32);
        // The bottom left pixel tells which colour is the ground, and all pixels of exactly this
        // value become transparent; similar shades stay. The format must be ARGB32 first, as the
        // loop reads each row as 32-bit `QRgb` values.
        const QRgb ground = picture.pixel(0, picture.height() - 1);
        for (int y = 0; y < picture.height(); ++y)
            std::ranges::replace(std::span(reinterpret_cast<QRgb *>(picture.scanLine(y)), size_t(picture.width())), ground, 0u);
    }
    if (m_chart.monochrome) {
        picture = picture.convertToFormat(QImage::Format_ARGB32);
        for (int y = 0; y < picture.height(); ++y) {
            auto *line = reinterpret_cast<QRgb *>(picture.scanLine(y));
            for (int x = 0; x < picture.width(); ++x) {
                // `QColor` made from a `QRgb` drops the alpha, so the next line takes it from the
                // old pixel. Without that, the ground made transparent above would turn solid
                // black.
                const int value = grey(QColor(line[x]));
                line[x] = qRgba(value, value, value, qAlpha(line[x]));
            }
        }
    }
    painter.save();
    // A centred picture is drawn at its own size and may be larger than the box; the clip keeps it
    // inside. The restore below takes away the clip and the hint again.
    painter.setClipRect(box);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    if (m_chart.backImage.mode == TXBackImage::Stretch)
        painter.drawImage(box, picture);
    else if (m_chart.backImage.mode == TXBackImage::Tile)
        painter.fillRect(box, QBrush(picture));
    else
        painter.drawImage(box.center() - QRectF(picture.rect()).center(), picture);
    painter.restore();
}

// Uses the font at its stored height. Axis labels and marks, which follow the zoom of the 3D view,
// set a font from `zoomed` and draw their text themselves.
void Plot::drawText(QPainter &painter, const QRectF &box, const TXFont &font, const QString &text, Qt::Alignment alignment) const
{
    painter.setFont(font.font());
    painter.setPen(tone(font.color));
    painter.drawText(box, int(alignment) | Qt::TextWordWrap, text);
}

// Saves the painter first and restores it last, so the caller gets back its own hints, direction
// and transform.
void Plot::draw(QPainter &painter, Hit focus) const
{
    painter.save();
    painter.setLayoutDirection(Qt::LeftToRight); // also of "'שלום' on 'Bing'" in a report's picture
    painter.setRenderHint(QPainter::Antialiasing, m_chart.antiAlias);
    painter.setRenderHint(QPainter::TextAntialiasing, m_chart.antiAliasText);
    if (m_chart.color.alpha() || m_chart.gradient.active)
        painter.fillRect(m_area, fill(m_chart.color, m_chart.gradient, m_area));
    const bool picture = m_chart.backImage.active && !m_chart.hideBackground && !m_chart.backImage.picture.isNull();
    if (picture)
        drawBackImage(painter, m_chart.backImage.isInside ? m_plot : m_area);
    for (const auto &[title, box] : {std::pair(&m_chart.title, m_title), std::pair(&m_chart.subTitle, m_subTitle)}) {
        if (!box.isEmpty())
            drawText(painter, box, title->font, title->text, title->alignment | Qt::AlignTop);
    }
    drawLegend(painter);

    // Only what follows is turned by the 3D view; background, titles and legend are already drawn
    // and stay upright. The `true` joins the view to the caller's transform. Replacing it would
    // lose the place and scale the caller has set.
    painter.setTransform(view(), true);
    if (m_empty) {
        drawText(painter, m_plot, m_chart.subTitle.font,
                 tr("There is no data for this chart."), Qt::AlignCenter);
    } else if (m_pie) {
        drawPies(painter, focus);
        drawMarks(painter);
    } else {
        drawGrid(painter);
        painter.save();
        // Data beyond the range of the axes is cut off here. The region covers the front and the
        // back of the plot, and the 5 pixels around it leave room for line ends and for dots of
        // radius 3.5 on the border. Labels and marks come after the restore, so they are not cut.
        const QRectF around = m_plot.united(QRectF(at(m_plot.topLeft(), 1), at(m_plot.bottomRight(), 1)).normalized());
        painter.setClipRect(around.adjusted(-5, -5, 5, 5));
        // The last layer of the list is painted first, so the first one ends on top. Within a
        // layer all bars come before the lines, which keeps a line visible even when its series
        // stands before a bar series.
        for (QList<int> left = layers(); !left.isEmpty(); left.removeLast()) {
            drawBars(painter, left.last());
            for (int i = 0; i < m_chart.SeriesCount(); ++i) {
                if (m_chart.Series(i).zOrder == left.last())
                    drawLine(painter, i);
            }
        }
        drawFunction(painter, TrendLine);
        drawFunction(painter, AverageLine);
        painter.restore();
        drawAxisLabels(painter);
        drawMarks(painter);
    }
    painter.restore();
}

void Plot::drawLegend(QPainter &painter) const
{
    if (m_entries.isEmpty())
        return;
    const TXLegend &legend = m_chart.legend;
    QPainterPath frame;
    const QRectF box = m_legend.adjusted(-6, -2, 6, 2);
    frame.addRect(box);
    drawBox(painter, frame, legend.graphicProps, legend.gradient, legend.shadow);
    if (legend.bevel == TXLegend::Lowered || legend.bevel == TXLegend::Raised) {
        const bool raised = legend.bevel == TXLegend::Raised;
        painter.setPen(tone(raised ? look::Hair : look::Ink2));
        painter.drawPolyline(QPolygonF({box.bottomLeft(), box.topLeft(), box.topRight()}));
        painter.setPen(tone(raised ? look::Ink2 : look::Hair));
        painter.drawPolyline(QPolygonF({box.bottomLeft(), box.bottomRight(), box.topRight()}));
    }
    for (const Entry &entry : m_entries) {
        // A negative series means a row for the trend or the average; `entry.point` is then the
        // number of the function, as `functionPen` takes it. Otherwise a negative point means the
        // row speaks for the whole series.
        const TXSeries *series = entry.series < 0 ? nullptr : &m_chart.Series(entry.series);
        const bool line = !series || (dynamic_cast<const TXLineSeries *>(series) && entry.point < 0);
        const QRectF swatch(entry.box.left(), entry.box.center().y() - 5, 12, 10);
        const QColor color = series && !series->active ? look::Edge : entry.color;
        if (color.alpha() && line) {
            // The sample uses the very pen of the plot, so that dashes can be matched. Only solid
            // lines are made thicker: dash lengths count in pen widths, and a dash of 4 at width 3
            // would be 12 pixels long, filling the whole 10 pixel sample so that it looks solid.
            QPen pen = series ? linePen(entry.series) : functionPen(entry.point);
            pen.setColor(tone(color));
            if (pen.style() == Qt::SolidLine)
                pen.setWidth(3);
            painter.setPen(pen);
            painter.drawLine(QPointF(swatch.left() + 1, swatch.center().y()), QPointF(swatch.right() - 1, swatch.center().y()));
        } else if (const auto *points = dynamic_cast<const TXPointsSeries *>(series); points && color.alpha()) {
            // A copy with half sizes of 4 is 8 pixels wide and high, so even a large pointer fits
            // the swatch, which is 10 high. The series' own pointer keeps its size.
            TXPointer pointer = points->pointer;
            pointer.horzSize = pointer.vertSize = 4;
            drawPointer(painter, swatch.center(), pointer, tone(color));
        } else if (color.alpha()) {
            painter.setPen(Qt::NoPen);
            painter.setBrush(tone(color));
            painter.drawRoundedRect(swatch.adjusted(1, 0, -1, 0), 2, 2);
        }
        TXFont font = legend.text.font;
        if (series && !series->active)
            font.color = 0x5E6B73;
        painter.setFont(font.font());
        painter.setPen(tone(font.color));
        // The text starts 18 pixels in, after the swatch of 12 and a gap of 6. An entry with a
        // transparent colour has no swatch, so its text starts at the left edge.
        painter.drawText(entry.box.adjusted(color.alpha() ? 18 : 0, 0, 2, 0),
                         Qt::AlignLeft | Qt::AlignVCenter | Qt::TextSingleLine, entry.text);
    }
}

void Plot::drawGrid(QPainter &painter) const
{
    const QRectF back(at(m_plot.topLeft(), 1), at(m_plot.bottomRight(), 1));
    const auto drawWall = [&](const TXWall &wall, const QPolygonF &corners) {
        if (!wall.visible || wall.transparent)
            return;
        QPainterPath path;
        path.addPolygon(corners);
        path.closeSubpath();
        // The opacity fades filling, border and shadow of the wall together. It has to go back to
        // 1 afterwards, or the grid and the data would be faded as well.
        painter.setOpacity(1 - qBound(0, wall.transparency, 100) / 100.0);
        drawBox(painter, path, wall.graphicProps, wall.gradient, wall.shadow);
        painter.setOpacity(1);
    };
    // The corners go around the wall: along the front edge from `a` to `b`, then back along the
    // rear edge. In another order the sides would cross.
    const auto side = [&](QPointF a, QPointF b) { return QPolygonF({a, b, at(b, 1), at(a, 1)}); };
    drawWall(m_chart.walls.back, QPolygonF(back));
    if (m_chart.view3D) {
        drawWall(m_chart.walls.left, side(m_plot.topLeft(), m_plot.bottomLeft()));
        drawWall(m_chart.walls.right, side(m_plot.topRight(), m_plot.bottomRight()));
        drawWall(m_chart.walls.bottom, side(m_plot.bottomLeft(), m_plot.bottomRight()));
    }

    // Thin lines stay sharp on whole pixels.
    painter.setRenderHint(QPainter::Antialiasing, m_chart.view3D && m_chart.antiAlias);
    const TXAxis &left = m_chart.axes.left, &bottom = m_chart.axes.bottom;
    // Moves a line to the middle of a pixel row: 120.2 and 120.9 both become 120.5. A line one
    // pixel thin then fills one row instead of being spread over two.
    const auto sharp = [](double value) { return std::floor(value) + 0.5; };
    if (left.visible && left.gridPen.style() != Qt::NoPen) {
        painter.setPen(tone(left.gridPen));
        for (const Tick &tick : m_yTicks) {
            const double y = sharp(m_y(tick.value));
            painter.drawLine(at({m_plot.left(), y}, 1), at({m_plot.right(), y}, 1));
            // In 3D each grid line goes on from the back wall along the left wall to the front
            // edge, where its label stands.
            if (m_chart.view3D)
                painter.drawLine(QPointF(m_plot.left(), y), at({m_plot.left(), y}, 1));
        }
    }
    if (bottom.visible && bottom.gridPen.style() != Qt::NoPen && m_chart.view3D) {
        painter.setPen(tone(bottom.gridPen));
        painter.setBrush(Qt::NoBrush);
        painter.drawPolygon(side(m_plot.bottomLeft(), m_plot.bottomRight()));
    }
    painter.setRenderHint(QPainter::Antialiasing, m_chart.antiAlias);
}

void Plot::drawAxisLabels(QPainter &painter) const
{
    const TXAxis &left = m_chart.axes.left, &bottom = m_chart.axes.bottom;
    painter.setRenderHint(QPainter::Antialiasing, false);
    // The base line stands at 0 or at the nearest value the axis shows: for a range of -20 to 80
    // at 0, for 10 to 50 at 10, for -50 to -10 at -10. So it does not leave the plot.
    const double zero = std::floor(m_y(qBound(m_y.low, 0.0, m_y.high))) + 0.5;
    if (bottom.visible && bottom.pen.style() != Qt::NoPen && !left.inverted) {
        painter.setPen(tone(bottom.pen));
        painter.drawLine(QPointF(m_plot.left(), zero), QPointF(m_plot.right(), zero));
    }
    const auto drawTicks = [&](const TXAxis &axis, const QList<Tick> &ticks) {
        const auto drawTick = [&](double value, int length) {
            if (axis.horizontal())
                painter.drawLine(QPointF(m_x(value), m_plot.bottom()), QPointF(m_x(value), m_plot.bottom() + length));
            else
                painter.drawLine(QPointF(m_plot.left() - length, m_y(value)), QPointF(m_plot.left(), m_y(value)));
        };
        for (qsizetype i = 0; axis.visible && i < ticks.size(); ++i) {
            painter.setPen(tone(axis.ticksPen));
            // On the horizontal axis a tick whose label has an empty box is left out together with
            // the label. The vertical axis draws all its ticks.
            if (axis.tickLen > 0 && (!axis.horizontal() || !ticks[i].box.isEmpty()))
                drawTick(ticks[i].value, axis.tickLen);
            painter.setPen(tone(axis.minorTicksPen));
            // Minor ticks lie between a tick and the one before it, so the first tick, with `i` at
            // 0, has none. With a count of 3 and ticks at 0 and 20 the parts are 1/4, 2/4 and 3/4,
            // which gives 5, 10 and 15.
            for (int minor = 1; axis.minorTickLen > 0 && i && minor <= axis.minorTickCount; ++minor) {
                const double part = double(minor) / (axis.minorTickCount + 1);
                drawTick(ticks[i - 1].value + (ticks[i].value - ticks[i - 1].value) * part, axis.minorTickLen);
            }
        }
    };
    drawTicks(left, m_yTicks);
    drawTicks(bottom, m_xTicks);
    painter.setRenderHint(QPainter::Antialiasing, m_chart.antiAlias);

    const bool oneZero = m_chart.axes.diagZero;
    if (left.visible && left.showLabels) {
        painter.setFont(zoomed(left.valuesFont));
        painter.setPen(tone(left.valuesFont.color));
        for (const Tick &tick : m_yTicks) {
            const double y = m_y(tick.value);
            painter.drawText(QRectF(m_area.left(), y - 10, m_plot.left() - m_area.left() - 8 - left.tickLen, 20),
                             Qt::AlignRight | Qt::AlignVCenter | Qt::TextSingleLine, tick.text);
        }
    }
    painter.setFont(zoomed(bottom.valuesFont));
    for (const Tick &tick : m_xTicks) {
        // With `diagZero` the bottom axis leaves out its "0", so that the corner does not show it
        // twice. The text is compared, not the value, so "0.0" would still be drawn.
        if (tick.box.isEmpty() || (oneZero && tick.text == "0"))
            continue;
        painter.setPen(tone(tick.color.isValid() ? tick.color : bottom.valuesFont.color));
        if (!m_labelsAngle) {
            painter.drawText(tick.box, Qt::AlignCenter | Qt::TextSingleLine | Qt::TextDontClip, tick.text);
            continue;
        }
        // The origin moves to the tick and the text is right-aligned to it, so its end touches the
        // tick and the rest runs down to the left. The width of 1000 is only there to give long
        // labels enough room.
        painter.save();
        painter.translate(m_x(tick.value), tick.box.top());
        painter.rotate(-m_labelsAngle);
        painter.drawText(QRectF(-1000, -2, 1000, tick.box.height()), Qt::AlignRight | Qt::AlignTop | Qt::TextSingleLine,
                         tick.text);
        painter.restore();
    }

    const auto drawTitle = [&](const TXAxis &axis) {
        const TXChartTitle &title = axis.title;
        if (!axis.visible || !title.visible || title.text.isEmpty())
            return;
        const double height = QFontMetricsF(title.font.font()).height();
        painter.save();
        // The text is aligned within a box as wide as the plot. Moving that box back by half its
        // width makes `title.left` the middle of a centred title: with a plot 400 wide and a left
        // of 250 the box starts at 50 and its middle is at 250.
        if (title.customPosition)
            painter.translate(m_area.topLeft() + QPointF(title.left, title.top) -
                              QPointF(axis.horizontal() ? m_plot.width() / 2 : 0, 0));
        else if (axis.horizontal())
            painter.translate(m_plot.left(), m_free.bottom() - height);
        else
            painter.translate(m_free.left(), m_plot.bottom());
        // After the quarter turn the box runs upwards from the bottom of the plot, which is why
        // its width below is the height of the plot.
        if (!axis.horizontal())
            painter.rotate(-90);
        // Left alignment is drawn as centred; other alignments are kept.
        const Qt::Alignment alignment = title.alignment == Qt::AlignLeft ? Qt::AlignHCenter : title.alignment;
        drawText(painter, {0, 0, axis.horizontal() ? m_plot.width() : m_plot.height(), height}, title.font, title.text,
                 alignment);
        painter.restore();
    };
    drawTitle(left);
    drawTitle(bottom);
}

void Plot::drawBars(QPainter &painter, int layer) const
{
    if (!m_bars)
        return;
    for (const Bar &bar : bars()) {
        const auto &series = static_cast<const TXBarSeries &>(m_chart.Series(bar.series));
        if (series.zOrder != layer)
            continue;
        // The handler gets a copy, so it can choose a style for one point without changing the
        // series for the points after it.
        int style = series.barStyle;
        if (series.onGetBarStyle)
            series.onGetBarStyle(series, bar.point, style);
        const bool unfinished = series.IsUncompletedPoint(bar.point);
        QColor color = m_chart.PointColor(series, bar.point);
        if (unfinished)
            color = LightenColor(color, 40);
        // The transparency is multiplied with the alpha the colour already has: 50 percent on an
        // alpha of 0.8 gives 0.4.
        color.setAlphaF(float(color.alphaF() * (1 - qBound(0, series.transparency, 100) / 100.0)));
        color = tone(color);
        // Only these two styles get a body in 3D and are moved a little into the depth. The other
        // shapes are drawn flat in the unmoved box, also in a 3D chart.
        const bool rectangle = style == TXBarSeries::Rectangle || style == TXBarSeries::RectGradient;
        const QPointF shift = m_chart.view3D && rectangle ? at(bar.box.topRight(), 0.15) - bar.box.topRight() : QPointF();
        const QRectF box = bar.box.translated(shift);
        QBrush brush = color;
        if (style == TXBarSeries::RectGradient && !unfinished) {
            QLinearGradient run(box.topLeft(), box.bottomLeft());
            run.setColorAt(0, color);
            run.setColorAt(1, LightenColor(color, 35));
            brush = series.gradient.active ? fill(color, series.gradient, box) : run;
        }
        painter.setPen(Qt::NoPen);
        if (m_chart.view3D && rectangle) {
            painter.setPen(tone(series.graphicProps.pen));
            // The body takes 70 percent of the plot's depth at a `depthPercent` of 100, and 35
            // percent at 50. The top and right faces are drawn here, then the front; the pen
            // outlines each of them, so the code for flat shapes is skipped.
            const QPointF deep = m_depth * qBound(0, series.depthPercent, 100) / 100.0 * 0.7;
            painter.setBrush(LightenColor(color, 25));
            painter.drawPolygon(QPolygonF({box.topLeft(), box.topLeft() + deep, box.topRight() + deep, box.topRight()}));
            painter.setBrush(color.darker(125));
            painter.drawPolygon(QPolygonF({box.topRight(), box.topRight() + deep, box.bottomRight() + deep, box.bottomRight()}));
            painter.setBrush(brush);
            painter.drawRect(box);
            continue;
        }
        painter.setBrush(brush);
        // Straight edges stay crisp without smoothing, while slanted and round ones need it. The
        // hint is set for each bar, as a handler may mix the styles, and is put back after the
        // loop.
        painter.setRenderHint(QPainter::Antialiasing, m_chart.antiAlias && !rectangle);
        const QPainterPath shape = barShape(style, bar.box);
        painter.drawPath(shape);
        if (unfinished)
            painter.fillPath(shape, QBrush(tone(look::Paper), Qt::BDiagPattern));
        // The outline is a step of its own after the hatching, which would otherwise run over it.
        if (series.graphicProps.pen.style() != Qt::NoPen) {
            painter.setPen(tone(series.graphicProps.pen));
            painter.setBrush(Qt::NoBrush);
            painter.drawPath(shape);
        }
    }
    painter.setRenderHint(QPainter::Antialiasing, m_chart.antiAlias);
}

// Dashed from the palette's second round on; in grey the dashes have to tell all lines apart.
QPen Plot::linePen(int index) const
{
    const TXSeries &series = m_chart.Series(index);
    QPen pen(tone(m_chart.SeriesColor(series)), qMax(LineWidth, series.graphicProps.pen.widthF()), Qt::SolidLine, Qt::RoundCap,
             Qt::RoundJoin);
    // With a palette of 10 colours, series 0 to 9 are solid, 10 to 19 get the first pattern, 20 to
    // 29 the second. In grey the index itself is the round, so only the first series is solid. A
    // series with its own colour stays solid. An empty palette counts as one colour to avoid
    // dividing by zero.
    const qsizetype round = m_chart.monochrome                    ? index
                            : series.graphicProps.color.isValid() ? 0
                                                                  : index / qMax<qsizetype>(1, m_chart.palette.size());
    if (round > 0) {
        // Round caps would lengthen each dash by half a pen width at both ends and nearly close
        // the shorter gaps.
        pen.setCapStyle(Qt::FlatCap);
        pen.setDashPattern(round % 3 == 1   ? QList<qreal>{4, 2}
                           : round % 3 == 2 ? QList<qreal>{1.5, 1.5}
                                            : QList<qreal>{6, 2, 1.5, 2});
    }
    return pen;
}

// Collects neighbouring points in `run` and draws them as one line whenever a gap, an unfinished
// point or the end is reached. Series of other kinds are passed over, so `draw` may call this for
// each index. Point series that are no lines get only their pointers.
void Plot::drawLine(QPainter &painter, int index) const
{
    const auto *series = dynamic_cast<const TXCustomPointSeries *>(&m_chart.Series(index));
    if (!series || !series->active)
        return;
    const auto *line = dynamic_cast<const TXLineSeries *>(series);
    const QColor color = tone(m_chart.SeriesColor(*series));
    const qsizetype count = series->points.size();
    // Accepts any index, so the loop below can ask for the neighbours of the first and the last
    // point. A value that is not finite counts as a gap.
    const auto drawn = [&](qsizetype i) {
        return i >= 0 && i < count && series->points[i].drawn() && std::isfinite(series->shownY(int(i)));
    };

    const QPen pen = linePen(index);
    QPolygonF run;
    // `line` is used here without a test. That holds because points enter `run` only after the
    // loop has skipped series without a line; an append before that check would break it.
    const auto finishRun = [&] {
        if (run.size() > 1 && m_chart.view3D) {
            // In 3D the line becomes a ribbon. A `lineHeight` of 40 makes it 40 percent of the
            // depth; 0 stands for the full depth.
            const double band = line->lineHeight > 0 ? qMin(line->lineHeight, 100) / 100.0 : 1;
            painter.setPen(Qt::NoPen);
            painter.setBrush(LightenColor(color, 45));
            for (qsizetype i = 1; i < run.size(); ++i)
                painter.drawPolygon(QPolygonF({run[i - 1], run[i], run[i] + m_depth * band, run[i - 1] + m_depth * band}));
        }
        painter.setPen(pen);
        // On a picture one long polyline costs many times what its segments do.
        if (run.size() > 200 && pen.style() == Qt::SolidLine && painter.paintEngine()->type() == QPaintEngine::Raster) {
            // Dashed pens do not come here, because the pattern would start again with each
            // segment and short ones would look solid.
            QList<QLineF> segments;
            segments.reserve(run.size());
            for (qsizetype i = 1; i < run.size(); ++i)
                segments.append({run[i - 1], run[i]});
            // Separate segments have no joins, so their caps have to close the notch at each bend;
            // flat ones would leave it open.
            QPen quick = pen;
            quick.setCapStyle(Qt::SquareCap); // a third of the time of round ones
            painter.setPen(quick);
            painter.drawLines(segments);
        } else if (run.size() > 1) {
            painter.drawPolyline(run);
        }
        run.clear();
    };
    QList<QPointF> dots;
    qsizetype last = count - 1;
    while (last >= 0 && !drawn(last))
        --last;
    for (qsizetype i = 0; i < count; ++i) {
        if (!drawn(i)) {
            finishRun();
            continue;
        }
        const QPointF here = position(*series, int(i));
        // A point between two gaps makes a run of one, which draws no line, so it gets a dot to be
        // seen at all. The last drawn point gets one too. Visible pointers make both needless.
        if (!series->pointer.visible && (i == last || (!drawn(i - 1) && !drawn(i + 1))))
            dots.append(here);
        if (!line || series->graphicProps.pen.style() == Qt::NoPen)
            continue;
        // The solid run ends at the previous point, and a dashed piece leads from there to this
        // one. As the run is now empty, this point starts the next. Without a previous point there
        // is nothing to connect.
        if (series->IsUncompletedPoint(int(i)) && drawn(i - 1)) {
            finishRun();
            QPen unfinished(LightenColor(color, 40), pen.widthF(), Qt::CustomDashLine, Qt::FlatCap);
            unfinished.setDashPattern({3, 1.5});
            painter.setPen(unfinished);
            painter.drawLine(position(*series, int(i) - 1), here);
        } else if (line->stairs && !run.isEmpty()) {
            // Goes sideways at the old height first, then up or down: from (10, 50) to (30, 20)
            // the corner is (30, 50).
            run.append({here.x(), run.last().y()});
        }
        run.append(here);
    }
    finishRun();

    painter.setPen(Qt::NoPen);
    painter.setBrush(color);
    for (const QPointF &dot : std::as_const(dots)) {
        if (line)
            painter.drawEllipse(dot, LastDot, LastDot);
    }
    for (qsizetype i = 0; series->pointer.visible && i < count; ++i) {
        if (drawn(i))
            drawPointer(painter, position(*series, int(i)), series->pointer, tone(m_chart.PointColor(*series, int(i))));
    }
}

void Plot::drawPointer(QPainter &painter, QPointF middle, const TXPointer &pointer, const QColor &color) const
{
    // These are half sizes: 4 and 4 make a pointer 8 by 8. The corners below are given from -1 to
    // 1 around the middle, with y going down.
    const double x = pointer.horzSize, y = pointer.vertSize;
    const auto shape = [&](std::initializer_list<QPointF> corners) {
        QPolygonF points;
        for (const QPointF &corner : corners)
            points.append(middle + QPointF(corner.x() * x, corner.y() * y));
        painter.drawPolygon(points);
    };
    const QColor own = pointer.graphicProps.color;
    painter.setPen(tone(pointer.graphicProps.pen));
    painter.setBrush(fill(own.alpha() ? own : color, pointer.gradient, QRectF(middle - QPointF(x, y), middle + QPointF(x, y))));
    // The crosses have no area to fill, so they are drawn as strokes in the passed colour, which
    // callers have already toned. The pointer's own colour and pen do not affect them. A star is
    // both crosses together.
    const QPen cross(color, 2);
    switch (pointer.style) {
    case TXPointer::Rectangle: painter.drawRect(QRectF(middle - QPointF(x, y), QSizeF(2 * x, 2 * y))); break;
    case TXPointer::Triangle: shape({{0, -1}, {1, 1}, {-1, 1}}); break;
    case TXPointer::DownTriangle: shape({{0, 1}, {1, -1}, {-1, -1}}); break;
    case TXPointer::LeftTriangle: shape({{-1, 0}, {1, -1}, {1, 1}}); break;
    case TXPointer::RightTriangle: shape({{1, 0}, {-1, -1}, {-1, 1}}); break;
    case TXPointer::Diamond: shape({{0, -1}, {1, 0}, {0, 1}, {-1, 0}}); break;
    case TXPointer::Cross:
    case TXPointer::DiagCross:
    case TXPointer::Star:
        painter.setPen(cross);
        if (pointer.style != TXPointer::DiagCross)
            painter.drawLines(
                {QLineF(middle - QPointF(x, 0), middle + QPointF(x, 0)), QLineF(middle - QPointF(0, y), middle + QPointF(0, y))});
        if (pointer.style != TXPointer::Cross)
            painter.drawLines({QLineF(middle - QPointF(x, y), middle + QPointF(x, y)),
                               QLineF(middle - QPointF(x, -y), middle + QPointF(x, -y))});
        break;
    default: painter.drawEllipse(middle, x, y);
    }
}

// `drawLegend` uses this pen too, so the sample matches the line. Dashes count in pen widths: at
// 1.5 the trend has dashes of 7.5 pixels and gaps of 4.5, the average 3 and 3.
QPen Plot::functionPen(int function) const
{
    QPen pen(tone(look::Ink2), 1.5, Qt::CustomDashLine, Qt::FlatCap);
    pen.setDashPattern(function == TrendLine ? QList<qreal>{5, 3} : QList<qreal>{2, 2});
    return pen;
}

void Plot::drawFunction(QPainter &painter, int function) const
{
    QPolygonF line;
    // The points are kept as axis values and become pixels only here. A single point needs
    // `drawPoint`, as a polyline takes two; an empty list draws nothing.
    for (const QPointF &point : m_functions[function])
        line.append({m_x(point.x()), m_y(point.y())});
    painter.setPen(functionPen(function));
    if (line.size() == 1)
        painter.drawPoint(line[0]);
    else
        painter.drawPolyline(line);
}

void Plot::drawPies(QPainter &painter, Hit focus) const
{
    // Moves the tops up by half the depth, so that top and body together are centred in the plot.
    const QPointF middle = m_plot.center() - m_depth / 2;
    const auto shape = [&](const Sector &sector, double hole) {
        const QRectF box(middle + sector.shift - QPointF(m_radiusX, m_radiusY), QSizeF(2 * m_radiusX, 2 * m_radiusY));
        QPainterPath path;
        // A full circle is drawn as an ellipse, because a wedge would show a line from the centre
        // to the rim. The small tolerance allows for rounding when the spans are added up.
        const bool whole = std::abs(sector.span) >= 359.999;
        if (whole) {
            path.addEllipse(box);
        } else {
            path.moveTo(box.center());
            path.arcTo(box, sector.start, sector.span);
            path.closeSubpath();
        }
        if (hole > 0) {
            QPainterPath inner;
            inner.addEllipse(box.center(), m_radiusX * hole, m_radiusY * hole);
            path -= inner;
        }
        return path;
    };
    const QList<Sector> all = sectors();
    const double thickness = m_depth.y();
    // A side drawn later would otherwise cover the top of a slice drawn before it.
    for (const bool body : {true, false}) { // first the sides of all slices, then their tops
        for (const Sector &sector : all) {
            const auto &pie = static_cast<const TXPieSeries &>(m_chart.Series(sector.series));
            // All slices stand on the same base. With a thickness of 20, a height of 50 percent
            // gives 10 and lowers the top by 10; 200 percent gives 40 and lifts it by 20. Slices
            // without an entry, such as the other slice with its -1, take 100.
            const double height = thickness * qBound(0, pie.sliceHeights.value(sector.point, 100), 200) / 100;
            const QPainterPath top = shape(sector, qBound(0, pie.donutPercent, 95) / 100.0).translated(0, thickness - height);
            const bool unfinished = sector.point >= 0 && pie.IsUncompletedPoint(sector.point);
            const QColor color = tone(unfinished ? LightenColor(m_chart.PointColor(pie, sector.point), 40)
                                                 : m_chart.PointColor(pie, sector.point));
            if (body) {
                if (!m_chart.hideShadows && (pie.shadow.horizSize || pie.shadow.vertSize))
                    painter.fillPath(top.translated(pie.shadow.horizSize, pie.shadow.vertSize + height),
                                     tone(pie.shadow.color));
                // The side is the top's shape painted again for each pixel of height, from the
                // base upwards. A flat pie has a height of 0 and skips this.
                for (double down = height; down >= 1; down -= 1)
                    painter.fillPath(top.translated(0, down), color.darker(130));
                continue;
            }
            QBrush brush = color;
            if (pie.gradient.active && !m_chart.hideBackground) {
                QRadialGradient run(middle, m_radiusX);
                run.setColorAt(0, LightenColor(color, 35));
                run.setColorAt(1, color);
                brush = run;
            }
            painter.setBrush(brush);
            // The length of the rim in pixels. A slice of 2 degrees at a radius of 100 has 3.5,
            // and separating lines of 1.5 on both sides would nearly hide it, so it gets none. One
            // of 10 degrees has 17.5 and gets them. They take the chart's colour and so look like
            // gaps.
            const double arc = std::abs(sector.span) * M_PI / 180 * m_radiusX;
            painter.setPen(pie.graphicProps.pen.style() != Qt::NoPen ? tone(pie.graphicProps.pen)
                           : all.size() > 1 && arc > 4 ? QPen(tone(m_chart.color.alpha() ? m_chart.color : look::Paper), 1.5)
                                                       : QPen(Qt::NoPen));
            painter.drawPath(top);
            if (unfinished)
                painter.fillPath(top, QBrush(tone(look::Paper), Qt::DiagCrossPattern));
        }
    }
    // The focus comes in a pass of its own, as neighbouring slices would cover part of its
    // outline. A default `Hit` has the series -1 and matches no slice.
    for (const Sector &sector : all) {
        const auto &pie = static_cast<const TXPieSeries &>(m_chart.Series(sector.series));
        if (pie.focus.active && sector.series == focus.series && sector.point == focus.point) {
            painter.setBrush(Qt::NoBrush);
            painter.setPen(tone(pie.focus.pen));
            painter.drawPath(shape(sector, qBound(0, pie.donutPercent, 95) / 100.0));
        }
    }
}

// The marks stand beside their points; one that would cover another is left out.
void Plot::drawMarks(QPainter &painter) const
{
    bool any = false;
    for (int i = 0; i < m_chart.SeriesCount(); ++i)
        any = any || (m_chart.Series(i).active && m_chart.Series(i).marks.visible);
    if (!any)
        return;
    // The boxes of the marks drawn so far. Whoever comes first keeps its place, so the order of
    // the calls below decides which marks are left out.
    QList<QRectF> taken;
    const auto drawMark = [&](const TXSeries &series, int point, QPointF anchor, QPointF direction, const QColor &inside) {
        const TXMarks &marks = series.marks;
        QString text = m_chart.ValueText(series, point, marks.text.style, marks.showSeriesTitle);
        if (!marks.multiline)
            text.replace('\n', "  ");
        if (text.isEmpty())
            return;
        const QSizeF size =
            QFontMetricsF(zoomed(marks.text.font)).boundingRect(QRectF(0, 0, 1000, 1000), Qt::AlignCenter, text).size() +
            QSizeF(4, 0);
        QRectF box(QPointF(), size);
        // Pushes the mark away from its anchor by half its size and a gap. With a direction of {0,
        // -1} and a height of 16 the middle lies 11 above, which leaves 3 pixels free. An empty
        // direction centres the mark on the anchor.
        box.moveCenter(anchor + QPointF(direction.x() * (size.width() / 2 + 4), direction.y() * (size.height() / 2 + 3)));
        // A mark may move sideways to stay in the chart, but not up or down. This comes before the
        // test for overlaps, which needs the final place.
        if (box.left() < m_area.left())
            box.moveLeft(m_area.left());
        if (box.right() > m_area.right())
            box.moveRight(m_area.right());
        if (std::any_of(taken.begin(), taken.end(),
                        [&](const QRectF &other) { return other.adjusted(-2, 0, 2, 0).intersects(box); }))
            return;
        taken.append(box);
        QPainterPath frame;
        frame.addRoundedRect(box, marks.shapeStyle == 1 ? 4 : 0, marks.shapeStyle == 1 ? 4 : 0);
        drawBox(painter, frame, marks.graphicProps, marks.gradient, marks.shadow);
        TXFont font = marks.text.font;
        // A valid `inside` colour means that the mark lies on a bar; its text then turns light or
        // dark to stand out. Other callers pass an invalid colour and keep the font's own.
        if (inside.isValid())
            font.color = isDark(inside) ? look::Paper : look::Ink;
        painter.save();
        painter.translate(box.center());
        painter.rotate(-marks.angle);
        painter.setFont(zoomed(font));
        painter.setPen(tone(font.color));
        painter.drawText(QRectF(-500, -500, 1000, 1000), Qt::AlignCenter, text);
        painter.restore();
    };
    if (m_pie) {
        for (const Sector &sector : sectors()) {
            // The middle of the slice, in degrees counted anticlockwise from the right. The sine
            // is negated because y goes down on the screen. A start of 90 and a span of -180 give
            // 0, so the mark stands at the right.
            const double angle = (sector.start + sector.span / 2) * M_PI / 180;
            const QPointF direction(std::cos(angle), -std::sin(angle));
            // Slices in the lower half show their side below the rim, so their marks move down by
            // the depth to clear it.
            const QPointF edge = m_plot.center() - m_depth / 2 + sector.shift +
                                 QPointF(direction.x() * m_radiusX, direction.y() * m_radiusY) +
                                 (direction.y() > 0 ? m_depth : QPointF());
            if (m_chart.Series(sector.series).marks.visible && sector.span != 0)
                drawMark(m_chart.Series(sector.series), sector.point, edge, direction, {});
        }
        return;
    }
    if (m_bars) {
        for (const Bar &bar : bars()) {
            const auto &series = static_cast<const TXBarSeries &>(m_chart.Series(bar.series));
            if (!series.marks.visible)
                continue;
            // The mark goes beyond the end of the bar: above for values from 0 on, below for
            // negative ones, and the other way round on an inverted axis. Kinds from `Stacked` on
            // have neighbours there, so their marks go inside, and only if the part is high enough
            // for a line of text.
            const bool up = (series.points[bar.point].y >= 0) != m_chart.axes.left.inverted;
            if (series.multiBar < TXBarSeries::Stacked)
                drawMark(series, bar.point,
                         QPointF(bar.box.center().x(), up ? bar.box.top() : bar.box.bottom()) + (up ? m_depth : QPointF()),
                         {0, up ? -1.0 : 1.0}, {});
            else if (bar.box.height() >= QFontMetricsF(series.marks.text.font.font()).height())
                drawMark(series, bar.point, bar.box.center(), {}, m_chart.PointColor(series, bar.point));
        }
    }
    for (int i = 0; i < m_chart.SeriesCount(); ++i) {
        const auto *series = dynamic_cast<const TXCustomPointSeries *>(&m_chart.Series(i));
        if (!series || !series->active || !series->marks.visible)
            continue;
        // As earlier marks keep their place, going backwards lets the latest values win when there
        // is not enough room.
        for (int point = int(series->points.size()) - 1; point >= 0; --point) { // the newest ones first
            const QPointF anchor = series->points[point].drawn() ? position(*series, point) : QPointF(-1, -1);
            if (m_plot.adjusted(-1, -1, 1, 1).contains(anchor))
                drawMark(*series, point, anchor - QPointF(0, 3), {0, -1}, {});
        }
    }
}

} // namespace PlotwiseImpl
