#include "zqStSkinFactory/uSliceDrawer_inst.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinUtils.h"
#include "zqStSkins/uSlicesFactory.h"
#include <QPainter>

namespace zqStSkinFactory {

using namespace zqStSkins;

namespace {

class TShapeSliceDraw : public TSliceDraw
{
public:
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &shape = static_cast<const TShapeSlice &>(slice);
        const QColor fill = shape.Color.at(state), border = shape.BorderColor.at(state);
        if (!fill.alpha() && !border.alpha())
            return;
        const QRectF place = DeviceRect(painter, rect.marginsRemoved(slice.Margins));
        if (!border.alpha() && !shape.Round)
            return painter.fillRect(place, fill);
        // The line lies inside the edge.
        const qreal line = border.alpha() ? DeviceWidth(painter, shape.PenSize.at(state)) : 0;
        const qreal radius = qMax(0.0, shape.Round - line / 2);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(line ? QPen(border, line, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin) : QPen(Qt::NoPen));
        painter.setBrush(fill.alpha() ? QBrush(fill) : QBrush());
        painter.drawRoundedRect(place.adjusted(line / 2, line / 2, -line / 2, -line / 2), radius, radius);
    }
};

class TDibSliceDraw : public TSliceDraw
{
public:
    QSize CalcSize(const TSlice &slice, QSize available) const override
    {
        return slice.Width || slice.Height ? TSliceDraw::CalcSize(slice, available) : QSize(16, 16).grownBy(slice.Margins);
    }
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &dib = static_cast<const TDibSlice &>(slice);
        const QColor color = dib.Color.at(state);
        if (!color.isValid() || color.alpha())
            DrawPicture(painter, rect.marginsRemoved(slice.Margins), dib.Picture, color, state.Enabled ? QIcon::Normal : QIcon::Disabled);
    }
};

class TStringSliceDraw : public TSliceDraw
{
public:
    QSize CalcSize(const TSlice &slice, QSize available) const override
    {
        const auto &string = static_cast<const TStringSlice &>(slice);
        if (string.Text.isEmpty() || !slice.Style)
            return {0, 0};
        const QRect room(QPoint(), available.shrunkBy(slice.Margins));
        return QFontMetrics(slice.Style->Normal.Font).boundingRect(room, string.TextFlags, string.Text).size().grownBy(slice.Margins);
    }
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &string = static_cast<const TStringSlice &>(slice);
        if (string.Text.isEmpty() || !slice.Style)
            return;
        const TSliceStateStyle &style = slice.Style->at(state);
        const QRect place = rect.marginsRemoved(slice.Margins);
        if (style.Color.isValid())
            painter.fillRect(DeviceRect(painter, rect), style.Color);
        painter.setFont(style.Font);
        painter.setPen(style.Text);
        painter.drawText(place, string.TextFlags, string.TextFlags & Qt::TextSingleLine
            ? painter.fontMetrics().elidedText(string.Text, string.Elide, place.width(), string.TextFlags) : string.Text);
    }
};

} // namespace

void RegisterDrawers()
{
    RegisterDrawer<TShapeSlice, TShapeSliceDraw>();
    RegisterDrawer<TDibSlice, TDibSliceDraw>();
    RegisterDrawer<TStringSlice, TStringSliceDraw>();
}

} // namespace zqStSkinFactory
