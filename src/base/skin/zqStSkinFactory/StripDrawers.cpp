/*
 * Draws slices whose looks lie as frames in one picture, and registers several ways to choose a
 * frame, each under a name. For each drawing a choice function turns the state into a frame index,
 * then Draw cuts that frame out, lightens it and puts it down stretched or centred, with the
 * state's opacity. The drawers hold nothing but the choice function, so one object can serve many
 * slices.
 */
#include "zqStSkinFactory/StripDrawers.h"
#include "zqStSkins/StripSlice.h"
#include "zqStSkins/uSlicesFactory.h"
#include <QApplication>
#include <QPainter>
#include <QStyle>

namespace zqStSkinFactory {

using namespace zqStSkins;

namespace {

// The corners as they are, the edges and the middle stretched.
void drawInNineParts(QPainter &painter, const QRect &place, const QImage &frame, const TStripSlice &strip)
{
    const QMargins &border = strip.Border;
    // Fill is the part of the frame to stretch; without a valid one it is all that the border
    // leaves. A frame 20 wide with borders of 5, drawn 100 wide, keeps 5 pixels at each side and
    // stretches the middle 10 to 90.
    const QRect fill = strip.Fill.isValid() ? strip.Fill : frame.rect() - border, middle = place - border;
    const struct { int from, length, to, stretched; } columns[] = {
        {0, border.left(), place.left(), border.left()},
        {fill.left(), fill.width(), middle.left(), middle.width()},
        {frame.width() - border.right(), border.right(), middle.right() + 1, border.right()},
    }, rows[] = {
        {0, border.top(), place.top(), border.top()},
        {fill.top(), fill.height(), middle.top(), middle.height()},
        {frame.height() - border.bottom(), border.bottom(), middle.bottom() + 1, border.bottom()},
    };
    for (const auto &x : columns) {
        for (const auto &y : rows) {
            // A border of 0, or a place smaller than its borders, gives an empty part, which is
            // skipped.
            if (const QRect from(x.from, y.from, x.length, y.length), to(x.to, y.to, x.stretched, y.stretched); from.isValid() && to.isValid())
                painter.drawImage(to, frame, from);
        }
    }
}

QImage lightened(QImage frame, int by)
{
    // With four bytes to a pixel the rows have no padding, so the whole image can be walked as one
    // span; unpremultiplied, the colours can change without touching alpha.
    frame.convertTo(QImage::Format_ARGB32);
    const auto more = [by](int channel) { return std::clamp(channel + by, 0, 255); };
    for (QRgb &pixel : std::span(reinterpret_cast<QRgb *>(frame.bits()), size_t(frame.width()) * size_t(frame.height())))
        pixel = qRgba(more(qRed(pixel)), more(qGreen(pixel)), more(qBlue(pixel)), qAlpha(pixel));
    return frame;
}

class TStripDraw : public TSliceDraw
{
public:
    using Choice = int (*)(const TStripSlice &strip, const TDrawState &state);
    explicit TStripDraw(Choice frame) : m_frame(frame) {}

    QSize CalcSize(const TSlice &slice, QSize available) const override
    {
        // A slice with neither width nor height set takes the size of its first frame plus its
        // margins.
        return slice.Width || slice.Height ? TSliceDraw::CalcSize(slice, available)
                                           : static_cast<const TStripSlice &>(slice).Frame(0).size().grownBy(slice.Margins);
    }
    void Draw(QPainter &painter, const TSlice &slice, const QRect &rect, const TDrawState &state) const override
    {
        const auto &strip = static_cast<const TStripSlice &>(slice);
        const QImage frame = lightened(strip.Picture.copy(strip.Frame(m_frame(strip, state))), strip.Lighten.at(state));
        const QRect place = rect - slice.Margins;
        painter.save();
        painter.setOpacity(strip.Alpha.at(state) / 255.0);
        if (strip.Stretch)
            drawInNineParts(painter, place, frame, strip);
        else
            painter.drawImage(QStyle::alignedRect(Qt::LeftToRight, Qt::AlignCenter, frame.size(), place), frame);
        painter.restore();
    }

private:
    Choice m_frame;
};

class THandStripDraw : public TStripDraw
{
public:
    using TStripDraw::TStripDraw;
    Qt::CursorShape getCursor() const override { return Qt::PointingHandCursor; }
};

// As wide as a scroll bar.
class TBarStripDraw : public TStripDraw
{
public:
    using TStripDraw::TStripDraw;
    QSize CalcSize(const TSlice &slice, QSize available) const override
    {
        return {QApplication::style()->pixelMetric(QStyle::PM_ScrollBarExtent), TStripDraw::CalcSize(slice, available).height()};
    }
};

int checkOf(const TDrawState &state)
{
    return state.Flags & TDrawState::Mixed ? 2 : state.Selected;
}

int frameOfState(const TStripSlice &strip, const TDrawState &state)
{
    // Disabled goes before pressed and pressed before hot; focus counts last, and only for a Step
    // of 1.
    const int frame = !state.Enabled ? 3 : state.Down ? 2 : state.Hot ? 1 : state.Focused && strip.Step == 1 ? 4 : 0;
    // Frames come in groups of Step for off, on and mixed: with a Step of 4, a mixed box under the
    // mouse gets 2 * 4 + 1 = 9. With a FrameCount of 2, only being disabled picks the second
    // frame.
    return (strip.Step > 1 ? checkOf(state) * strip.Step : 0) + (strip.FrameCount == 2 ? !state.Enabled : frame);
}

} // namespace

void RegisterStripDrawers()
{
    const std::pair<const char *, TStripDraw::Choice> drawers[] = {
        {"default", frameOfState},
        {"check count 2", [](const TStripSlice &, const TDrawState &state) { return state.Flags & TDrawState::Expanded ? 1 : 0; }},
        {"check count 3", [](const TStripSlice &, const TDrawState &state) { return checkOf(state); }},
        {"check count 4", [](const TStripSlice &, const TDrawState &state) { return checkOf(state) + (state.Enabled ? 0 : 2); }},
        {"2 state hot", [](const TStripSlice &, const TDrawState &state) { return int(state.Enabled && state.Hot && !state.Down); }},
    };
    for (const auto &[name, frame] : drawers)
        RegisterDrawer(TStripSlice::Name, name, std::make_unique<TStripDraw>(frame));
    RegisterDrawer(TStripSlice::Name, "hand cursor", std::make_unique<THandStripDraw>(frameOfState));
    RegisterDrawer(TStripSlice::Name, "XVScroll size", std::make_unique<TBarStripDraw>(frameOfState));
}

} // namespace zqStSkinFactory
