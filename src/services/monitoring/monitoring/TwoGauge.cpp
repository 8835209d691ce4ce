/*
 * Collects the speeds measured from one place and paints them on a horizontal scale. Add() feeds a
 * TSpeedRecord, ScaleFor() picks a round end for the scale from a peak, and Show() takes both into
 * the widget and asks for a repaint. paintEvent() then hands over to PaintTo(), which can draw on
 * another painter as well.
 */
#include "monitoring/TwoGauge.h"
#include "platform/objects/Text.h"
#include "zqStSkins/uSkinManager.h"
#include <QPainter>

namespace monitoring {

void TSpeedRecord::Begin()
{
    Current = 0;
    Error.clear();
}

void TSpeedRecord::Add(int speed, const QString &whose)
{
    // A new key starts with 0 and 0, where 0 means no minimum yet: 500 and then 300 give minimum
    // 300 and peak 500. Minimum and Peak switch to the extremes kept for this key, so two sites
    // don't mix.
    auto &[minimum, peak] = Extremes[whose];
    Minimum = minimum = minimum ? std::min(minimum, speed) : speed;
    Peak = peak = std::max(peak, speed);
    Current = speed;
}

int ScaleFor(int peak)
{
    // Ends early because the decade 1,000,000,000 times 5 wouldn't fit into an int.
    if (peak >= 999'999'999)
        return 2'000'000'000;
    for (int decade = 1000;; decade *= 10) {
        for (const int step : {1, 2, 5}) {
            // The peak stays strictly below the end of the scale: 999 gives 1000, but 1000 gives
            // 2000.
            if (peak < decade * step)
                return decade * step;
        }
    }
}

TTwoGauge::TTwoGauge(const QString &hint) : m_hint(hint)
{
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    setAccessibleName(hint);
    Show({}, m_maximum);
}

void TTwoGauge::Show(const TSpeedRecord &record, int maximum)
{
    m_record = record;
    m_maximum = maximum;
    QStringList lines{m_hint};
    if (record.IsMeasured())
        lines << tr("Max speed %1 bytes/sec").arg(record.Peak) << tr("Min speed %1 bytes/sec").arg(record.Minimum);
    if (record.Current)
        lines << tr("Current speed %1 bytes/sec").arg(record.Current);
    setToolTip(lines.join(u'\n'));
    setAccessibleDescription(lines.mid(1).join(u", "));
    update();
}

void TTwoGauge::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    painter.setOpacity(isEnabled() ? 1 : 0.4);
    PaintTo(painter, rect());
}

void TTwoGauge::PaintTo(QPainter &painter, const QRect &place) const
{
    const auto color = [](const char *name) { return zqStSkins::SkinManager().getColor(name); };
    QFont small = font();
    small.setPixelSize(11);
    // Half the label of the maximum, as that label is centred on the right end of the track.
    const int margin = QFontMetrics(small).horizontalAdvance(locale().toString(m_maximum)) / 2 + 2;
    const QRectF track(place.left() + 8, place.top() + 16, place.width() - 8 - margin, 12);
    const auto xOf = [&](double value) { return track.left() + track.width() * std::min(value / m_maximum, 1.0); };

    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setFont(small);
    // Labels go to every tick, every second one or only 0, 5 and 10, depending on the room.
    const int labelEach = track.width() > 10 * (2 * margin + 16) ? 1 : track.width() > 5 * (2 * margin + 8) ? 2 : 5;
    for (int tick = 0; tick <= 10; ++tick) {
        const int value = m_maximum / 10 * tick;
        const double x = std::round(xOf(value));
        painter.fillRect(QRectF(x - (tick == 10), track.bottom(), 1, 6), color("edge"));
        painter.setPen(color("ink2"));
        if (tick % labelEach == 0)
            painter.drawText(QRectF(x - 60, track.bottom() + 12, 120, 16), Qt::AlignCenter, locale().toString(value));
    }
    painter.fillRect(track, color("hair"));
    if (m_record.IsMeasured()) {
        painter.fillRect(QRectF(track.topLeft(), QPointF(xOf(m_record.Current), track.bottom())), color("accent"));
        painter.setPen(Qt::NoPen);
        const auto pointer = [&](int value, double tip, int height, const char *name) {
            painter.setBrush(color(name));
            painter.drawPolygon(QPolygonF({{xOf(value), tip}, {xOf(value) - 6, tip + height}, {xOf(value) + 6, tip + height}}));
        };
        // The negative height puts the base above the tip, so this pointer looks down at the
        // track.
        pointer(m_record.Peak, track.top() - 1, -9, "ok");
        pointer(m_record.Minimum, track.bottom() + 1, 9, "err");
    }
    painter.restore();
}

} // namespace monitoring
