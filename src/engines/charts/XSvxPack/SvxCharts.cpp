/*
 * Keeps charts in step with the chart settings and lets the user change five of their features
 * with buttons laid over the chart. Charts that follow the settings are in one shared list, and
 * NotifyCharts() applies the settings to each unless its own handler has dealt with the change.
 * Both ApplySettings() and SetSwitch() end in switchesChanged(), which brings the buttons up to
 * date. During an animation a chart leaves the list, and it returns afterwards if it was there
 * before.
 */
#include "XSvxPack/SvxCharts.h"
#include <QApplication>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QToolButton>

namespace XSvxPack {

namespace {

// Those that follow the settings, which only charts of the main thread do: reports draw others on workers.
QList<IXSvxChart *> &followers()
{
    static QList<IXSvxChart *> all;
    return all;
}

} // namespace

IXSvxChart::IXSvxChart()
{
    const TXSvxSettings settings = SvxChartSettings();
    // The order is that of the Switch values, which are used as the index.
    m_switches = {settings.barLinePoint3D.view3D, settings.grids, settings.labelsVisible, settings.series.trend,
                  settings.series.avg};
}

IXSvxChart::~IXSvxChart()
{
    // NotifyCharts() would otherwise call a chart that no longer exists.
    SetAutoChanging(false);
}

void IXSvxChart::SetAutoChanging(bool follow)
{
    // Keeps a chart from being listed twice, so removing one entry is enough.
    if (follow == m_autoChanging)
        return;
    m_autoChanging = follow;
    if (follow)
        followers().append(this);
    else
        followers().removeOne(this);
}

void NotifyCharts()
{
    // Goes through a copy because the handlers may create, delete or detach charts. Whether a
    // chart is still listed is checked before its pointer is used.
    const QList<IXSvxChart *> all = followers();
    for (IXSvxChart *chart : all) {
        if (!followers().contains(chart) || (chart->HandleOnChange && chart->HandleOnChange()))
            continue;
        if (chart->OnBeforeApplying)
            chart->OnBeforeApplying();
        chart->ApplySettings();
        if (chart->OnAfterApplying)
            chart->OnAfterApplying();
    }
}

void IXSvxChart::ApplySettings()
{
    const TXSvxSettings settings = SvxChartSettings();
    TXChart &chart = Chart();
    settings.ApplyProps(chart, &m_marked);
    // Replaces what SetSwitch() had set for this chart. Whether it is 3D depends on the chart
    // itself, while the constructor takes the value for bars, lines and points.
    m_switches = {settings.View3DOf(chart).view3D, settings.grids, settings.labelsVisible, settings.series.trend,
                  settings.series.avg};
    switchesChanged();
}

// Changes this chart only and leaves the settings alone, so it lasts until the next
// ApplySettings().
void IXSvxChart::SetSwitch(Switch which, bool on)
{
    m_switches[which] = on;
    TXChart &chart = Chart();
    switch (which) {
    case B3D: chart.view3D = on; break;
    case BGrids: SetGridsSetting(chart, on); break;
    case BLabels:
        for (int i = 0; i < chart.SeriesCount(); ++i)
            chart.Series(i).marks.visible = on;
        break;
    case BTrend: chart.statistic.trend.enabled = on; break;
    default: chart.statistic.avg.enabled = on;
    }
    switchesChanged();
}

void IXSvxChart::SetChartPurpose(Purpose purpose)
{
    m_purpose = purpose;
    if (purpose == ForPrinting)
        SvxChartSettings().PrepareForPrinting(Chart());
    else
        TXSvxSettings::RestoreForScreen(Chart());
}

TXSvxVisualChart::TXSvxVisualChart(QWidget *parent) : TXVisualChart(parent), m_bar(new QWidget(this))
{
    Chart().margins = Margins;
    m_bar->setAutoFillBackground(true);
    m_bar->hide();
    auto *row = new QHBoxLayout(m_bar);
    row->setContentsMargins({});
    row->setSpacing(0);
    const QString captions[] = {tr("3D"), tr("Grid"), tr("Labels"), tr("Trend"), tr("Avg")};
    for (int i = 0; i < SwitchCount; ++i) {
        m_buttons[i] = new QToolButton;
        m_buttons[i]->setText(captions[i]);
        m_buttons[i]->setCheckable(true);
        row->addWidget(m_buttons[i]);
        connect(m_buttons[i], &QToolButton::clicked, this, [this, i](bool on) {
            // The click has already flipped the button, and switchesChanged() puts it back.
            if (IsAnimatedNow())
                return switchesChanged(); // the animation has the chart for itself
            SetSwitch(Switch(i), on);
            Q_EMIT SwitchClicked(i);
        });
    }
    // Only now, as it uses all the buttons.
    switchesChanged();
}

void TXSvxVisualChart::CheckAnimation()
{
    if (SvxChartSettings().animation)
        StartAnimation();
}

void TXSvxVisualChart::StartAnimation()
{
    // A restart during a run must not save the state again: following is already off then, and the
    // chart would never return to the list.
    if (!IsAnimatedNow()) {
        m_followed = GetAutoChanging();
        // Installed on the application so that Escape works wherever the focus is.
        qApp->installEventFilter(this);
    }
    SetAutoChanging(false);
    TXVisualChart::StartAnimation();
}

void TXSvxVisualChart::DoAnimationFinished()
{
    qApp->removeEventFilter(this);
    // Restored before the base class sends AnimationFinished, so its handlers find the chart in
    // its usual state.
    SetAutoChanging(m_followed);
    TXVisualChart::DoAnimationFinished();
}

bool TXSvxVisualChart::eventFilter(QObject *watched, QEvent *event)
{
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape)
        StopAnimation();
    // Escape isn't swallowed and still reaches the widget with the focus.
    return TXVisualChart::eventFilter(watched, event);
}

void TXSvxVisualChart::switchesChanged()
{
    const TXStatistical &statistic = Chart().statistic;
    for (int i = 0; i < SwitchCount; ++i)
        m_buttons[i]->setChecked(GetSwitch(Switch(i)));
    // Trend and average have a button only while the series they apply to exists. This changes the
    // width of the bar, so it is placed anew at the end.
    m_buttons[BTrend]->setVisible(!statistic.trend.appliesTo.expired());
    m_buttons[BAvg]->setVisible(!statistic.avg.appliesTo.expired());
    placeSwitches();
}

void TXSvxVisualChart::placeSwitches()
{
    m_bar->adjustSize();
    // Stays 8 pixels from the right edge: in a chart 320 wide, a bar of 120 starts at 192.
    m_bar->move(width() - m_bar->width() - 8, 8);
}

void TXSvxVisualChart::enterEvent(QEnterEvent *event)
{
    // Series may have come or gone while the bar was hidden.
    switchesChanged();
    m_bar->show();
    TXVisualChart::enterEvent(event);
}

void TXSvxVisualChart::leaveEvent(QEvent *event)
{
    m_bar->hide();
    TXVisualChart::leaveEvent(event);
}

void TXSvxVisualChart::resizeEvent(QResizeEvent *event)
{
    placeSwitches();
    TXVisualChart::resizeEvent(event);
}

} // namespace XSvxPack

#include "moc_SvxCharts.cpp"
