#pragma once
// A chart in a window.
//
//     auto *view = new TXVisualChart(panel);
//     view->Chart().title.text = tr("Rankings");       TXChart in PlotwiseImpl/Chart.h has all there is to set
//     view->StartAnimation();
#include "PlotwiseImpl/Exporters.h"
#include "PlotwisePack/ChartStream.h"
#include <QTimer>
#include <QWidget>

namespace PlotwisePack {

// Moves the values of its series, one series after the other, from their start value to their own.
class TXAnimator
{
public:
    explicit TXAnimator(TXChart &chart) : m_chart(chart) {}
    void Start();
    void Stop(); // all values as they are
    bool IsRunning() const { return !m_waiting.isEmpty(); }
    void Step(); // until IsRunning() is false

private:
    void show(TXSeries &series);

    TXChart &m_chart;
    QList<std::weak_ptr<TXSeries>> m_waiting; // the first one moves
    int m_group = 0, m_step = 0;
    bool m_back = false;
};

class TXVisualChart : public QWidget
{
    Q_OBJECT
public:
    explicit TXVisualChart(QWidget *parent = nullptr);

    // What is changed through it shows as soon as the program gets to draw.
    TXChart &Chart()
    {
        update();
        return m_chart;
    }
    const TXChart &Chart() const { return m_chart; }
    // Nothing is drawn in between, also when the event loop runs. Pairs may be nested.
    void BeginUpdate();
    void EndUpdate();

    virtual void StartAnimation();
    void StopAnimation();
    bool IsAnimatedNow() const { return m_frames.isActive(); }

    Hit PointAt(QPoint position) const { return m_chart.PointAt(rect(), position); }
    TXGraphicExporter GraphicExporter(const QString &format) const; // as large as the chart is now

    QSize sizeHint() const override { return {320, 250}; }
    QSize minimumSizeHint() const override { return {120, 80}; }

Q_SIGNALS:
    void AnimationFinished();
    void AfterDraw(QPainter &painter); // to draw over it
    void Clicked(int series, int point); // a value, or -1 beside them

protected:
    virtual void DoAnimationFinished() { Q_EMIT AnimationFinished(); }
    void paintEvent(QPaintEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void leaveEvent(QEvent *event) override;

private:
    void showTip();
    void toggleSeries(int index);

    TXChart m_chart;
    TXAnimator m_animator{m_chart};
    QTimer m_frames, m_tip;
    Hit m_hover;
    int m_updates = 0;
};

} // namespace PlotwisePack
