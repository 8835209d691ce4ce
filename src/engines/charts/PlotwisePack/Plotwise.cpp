/*
 * Shows a chart in a widget, plays the animation of its series and answers the mouse with tips,
 * clicks and switching of series. While an animation runs, a timer calls TXAnimator::Step() and
 * repaints until no series is waiting. The animator puts the moving values into each series'
 * `frame` and leaves `points` untouched, so stopping only has to clear the frames. The last place
 * under the mouse is kept in m_hover, which drawing, tips and clicks share.
 */
#include "PlotwisePack/Plotwise.h"
#include <QMouseEvent>
#include <QPainter>
#include <QToolTip>
#include <cmath>

namespace PlotwisePack {

namespace {

constexpr int FrameTime = 16, LongestRun = 1500; // milliseconds, for one series

// Rounds up so that a last, smaller group counts too: 10 points with drawEvery 4 make 3 groups.
// Zero or less moves all points at once.
int groupsOf(const TXSeries &series)
{
    const int every = series.animation.drawEvery, count = int(series.points.size());
    return every <= 0 ? 1 : (count + every - 1) / every;
}

} // namespace

void TXAnimator::Start()
{
    // A restart in the middle of a run must not keep old frames or queue a series twice.
    Stop();
    for (int i = 0; i < m_chart.SeriesCount(); ++i) {
        TXSeries &series = m_chart.Series(i);
        if (!series.active || series.points.isEmpty())
            continue;
        series.frame.fill(NAN, series.points.size()); // not there before its turn
        // Held weakly, so a series that is deleted during the animation isn't kept alive by the
        // queue.
        m_waiting.append(series.weak_from_this());
    }
    m_group = m_step = 0;
    m_back = false;
}

void TXAnimator::Stop()
{
    for (int i = 0; i < m_chart.SeriesCount(); ++i)
        m_chart.Series(i).frame.clear();
    m_waiting.clear();
}

// Works out the values for the current group and step. The series must have points, as the
// smallest one is looked up without a check; Step() sees to that.
void TXAnimator::show(TXSeries &series)
{
    const TXSeriesAnimation &settings = series.animation;
    const auto &points = series.points;
    double start = settings.startValue;
    if (settings.startAtMin)
        start = std::min_element(points.begin(), points.end(), [](const TXPoint &a, const TXPoint &b) { return a.y < b.y; })->y;
    // Flat pies start at 1 whatever the settings say.
    if (dynamic_cast<TXPieSeries *>(&series) && !m_chart.view3D)
        start = 1;
    const double part = double(m_step) / qMax(1, settings.steps);
    series.frame.resize(points.size());
    for (int i = 0; i < points.size(); ++i) {
        const int group = settings.drawEvery > 0 ? i / settings.drawEvery : 0;
        // Groups before the current one have arrived and later ones still wait at the start value.
        // With drawEvery 2 and m_group 1, points 0 and 1 are done while 2 and 3 move. On the way
        // forward a value of 8 that starts at 2 stands at 8 * 0.25 + 2 * 0.75 = 3.5 after a
        // quarter of the steps.
        const double done = group < m_group ? 1 : group > m_group ? 0 : part;
        series.frame[i] = m_back ? points[i].y * (1 - done) : points[i].y * done + start * (1 - done);
    }
}

void TXAnimator::Step()
{
    if (m_waiting.isEmpty())
        return;
    const std::shared_ptr<TXSeries> series = m_waiting.first().lock();
    // Zero groups means that the series was deleted, taken out of the chart or emptied. It then
    // drops out of the queue below without being drawn.
    const int groups = series && m_chart.IndexOf(*series) >= 0 && !series->points.isEmpty() ? groupsOf(*series) : 0;
    const int steps = groups ? qMax(1, series->animation.steps) : 0;
    if (m_group < groups) {
        show(*series);
        // Thousands of single points would take minutes.
        m_step += qMax(1, int(qint64(groups) * (steps + 1) * FrameTime / LongestRun));
        // A group takes steps + 1 frames, and what goes beyond that carries over to the next
        // groups. With 1000 groups of 9 steps a frame advances by 106, so the first one moves on
        // 10 groups and 6 steps.
        m_group += m_step / (steps + 1);
        m_step %= steps + 1;
        return;
    }
    m_group = m_step = 0;
    // A looping series stays first in the queue, so those after it don't get their turn while it
    // loops. With loop 2 the direction changes each round.
    if (series && groups && series->animation.loop) {
        m_back = series->animation.loop == 2 && !m_back;
        return;
    }
    if (series)
        series->frame.clear();
    m_waiting.removeFirst();
}

TXVisualChart::TXVisualChart(QWidget *parent) : QWidget(parent)
{
    // Otherwise Qt reports moves only while a button is held, and there would be no tips on
    // hovering.
    setMouseTracking(true);
    m_frames.setInterval(FrameTime);
    m_tip.setSingleShot(true);
    connect(&m_tip, &QTimer::timeout, this, &TXVisualChart::showTip);
    connect(&m_frames, &QTimer::timeout, this, [this] {
        m_animator.Step();
        update();
        if (!m_animator.IsRunning()) {
            // Stopped before the end is reported, so handlers already find IsAnimatedNow() false
            // and may start the next animation.
            m_frames.stop();
            DoAnimationFinished();
        }
    });
}

void TXVisualChart::BeginUpdate()
{
    if (m_updates++ == 0)
        setUpdatesEnabled(false);
}

void TXVisualChart::EndUpdate()
{
    // Only the outermost pair switches drawing back on, and a surplus call is ignored.
    if (m_updates > 0 && --m_updates == 0)
        setUpdatesEnabled(true);
}

// With nothing to animate, the first tick ends the run, so AnimationFinished still comes.
void TXVisualChart::StartAnimation()
{
    m_animator.Start();
    m_frames.start();
    update();
}

void TXVisualChart::StopAnimation()
{
    // Keeps AnimationFinished from being sent when nothing was running.
    if (!IsAnimatedNow())
        return;
    m_frames.stop();
    m_animator.Stop();
    update();
    DoAnimationFinished();
}

TXGraphicExporter TXVisualChart::GraphicExporter(const QString &format) const
{
    TXGraphicExporter exporter(m_chart, format);
    exporter.SetSize(width(), height());
    return exporter;
}

void TXVisualChart::paintEvent(QPaintEvent *)
{
    QPainter painter(this);
    m_chart.Draw(painter, rect(), m_hover);
    Q_EMIT AfterDraw(painter);
}

void TXVisualChart::mouseMoveEvent(QMouseEvent *event)
{
    const Hit hit = PointAt(event->pos());
    // Moves within the same point end here, or they would restart the delay and the tip would
    // never come while the mouse moves.
    if (hit.series == m_hover.series && hit.point == m_hover.point)
        return;
    const auto focused = [this](Hit at) {
        const auto *pie = at ? dynamic_cast<TXPieSeries *>(&m_chart.Series(at.series)) : nullptr;
        return pie && pie->focus.active;
    };
    // Only pies with focus look different under the mouse, so only entering or leaving one needs a
    // repaint. The old index is checked because series may have been removed since the last move.
    if (focused(hit) || (m_hover.series < m_chart.SeriesCount() && focused(m_hover)))
        update();
    m_hover = hit;
    QToolTip::hideText();
    m_tip.stop();
    if (hit && m_chart.Series(hit.series).tips.mouseAction == 0)
        m_tip.start(m_chart.Series(hit.series).tips.mouseDelay);
}

void TXVisualChart::showTip()
{
    // The timer fires later than the move that started it, so the series may be gone or the mouse
    // elsewhere by now.
    if (!m_hover || m_hover.series >= m_chart.SeriesCount() || !underMouse())
        return;
    const TXSeries &series = m_chart.Series(m_hover.series);
    const TXValuesTips &tips = series.tips;
    if (!tips.active)
        return;
    // Escaped first, so that the <br> put in for line breaks remains markup.
    const QString text =
        m_chart.ValueText(series, m_hover.point, tips.textStyle, tips.showSeriesTitle).toHtmlEscaped().replace('\n', "<br>");
    const QPalette look = QToolTip::palette();
    QColor ink = look.color(QPalette::ToolTipText);
    // Negative values are shown in red, in a light or dark shade depending on the background of
    // the tip.
    if (m_hover.point >= 0 && m_hover.point < series.points.size() && series.points[m_hover.point].y < 0)
        ink = look.color(QPalette::ToolTipBase).lightness() < 128 ? "#F3A79E" : "#A32F23";
    QToolTip::showText(QCursor::pos(), QString("<span style='color:%1'>%2</span>").arg(ink.name(), text), this);
}

void TXVisualChart::mousePressEvent(QMouseEvent *event)
{
    if (event->button() != Qt::LeftButton)
        return QWidget::mousePressEvent(event);
    // A click on a legend entry with check boxes ends here and sends no Clicked.
    if (const int entry = m_chart.LegendEntryAt(rect(), event->position()); entry >= 0 && m_chart.legend.checkBoxes)
        return toggleSeries(entry);
    m_hover = PointAt(event->pos());
    if (m_hover && m_chart.Series(m_hover.series).tips.mouseAction == 1)
        showTip();
    // A copy, so Clicked reports the place that was pressed even if onClick leads to a change of
    // m_hover.
    const Hit hit = m_hover;
    if (auto *series = hit ? dynamic_cast<TXCustomPointSeries *>(&m_chart.Series(hit.series)) : nullptr; series && series->pointer.onClick)
        series->pointer.onClick(*series, hit.point, event->pos());
    Q_EMIT Clicked(hit.series, hit.point);
}

void TXVisualChart::toggleSeries(int index)
{
    TXSeries &series = m_chart.Series(index);
    if (m_chart.legend.checkBoxStyle == TXLegend::Radio) {
        // Radio buttons leave exactly the chosen series active. In the other styles a series can
        // always be switched on, but with keepOneSeriesActive the last visible one can't be
        // switched off.
        for (int i = 0; i < m_chart.SeriesCount(); ++i)
            m_chart.Series(i).active = i == index;
    } else if (!series.active || !m_chart.legend.keepOneSeriesActive || m_chart.VisibleSeriesCount() > 1) {
        series.active = !series.active;
    }
    update();
}

// Shows and hides the values at the points of a series.
void TXVisualChart::mouseDoubleClickEvent(QMouseEvent *event)
{
    if (const Hit hit = PointAt(event->pos())) {
        bool &visible = m_chart.Series(hit.series).marks.visible;
        visible = !visible;
        update();
    }
}

void TXVisualChart::leaveEvent(QEvent *)
{
    // A tip that is still waiting must not open after the mouse has left.
    m_tip.stop();
    m_hover = {};
    update();
}

} // namespace PlotwisePack

#include "moc_Plotwise.cpp"
