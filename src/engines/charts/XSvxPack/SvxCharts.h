#pragma once
// The charts that tools and reports use: they take the look that the user has set, and follow its changes.
//
//     auto *chart = new TXSvxVisualChart(panel);
//     … fill chart->Chart() …
//     chart->ApplySettings();
//     chart->SetAutoChanging(true);
//     chart->CheckAnimation();
#include "PlotwisePack/Plotwise.h"
#include "XSvxPack/XSvxData.h"
#include <array>
#include <functional>

class QToolButton;

namespace XSvxPack {

class IXSvxChart
{
public:
    enum Switch { B3D, BGrids, BLabels, BTrend, BAvg, SwitchCount };
    enum Purpose { ForScreen, ForPrinting };

    IXSvxChart();
    virtual ~IXSvxChart();
    IXSvxChart(const IXSvxChart &) = delete;
    IXSvxChart &operator=(const IXSvxChart &) = delete;

    virtual TXChart &Chart() = 0;
    virtual void ApplySettings();

    bool GetSwitch(Switch which) const { return m_switches[which]; }
    void SetSwitch(Switch which, bool on);

    bool GetAutoChanging() const { return m_autoChanging; }
    void SetAutoChanging(bool follow); // applies the settings again when the user changes them; main thread
    std::function<bool()> HandleOnChange; // true: the owner has done all itself
    std::function<void()> OnBeforeApplying, OnAfterApplying;

    Purpose GetChartPurpose() const { return m_purpose; }
    void SetChartPurpose(Purpose purpose);

    // Series whose points have marks of their own; null for none.
    void SetAverageSeries(TXCustomPointSeries *series) { m_marked.average = weak(series); }
    void SetCurrentSeries(TXCustomPointSeries *series) { m_marked.current = weak(series); }
    void SetMaximumSeries(TXCustomPointSeries *series) { m_marked.maximum = weak(series); }

protected:
    static constexpr TXMargins Margins{12, 8, 12, 8, 1}; // tools change single ones, in pixels
    virtual void switchesChanged() {}

private:
    friend void NotifyCharts();
    static std::weak_ptr<TXSeries> weak(TXSeries *series)
    {
        return series ? series->weak_from_this() : std::weak_ptr<TXSeries>();
    }

    std::array<bool, SwitchCount> m_switches;
    bool m_autoChanging = false;
    Purpose m_purpose = ForScreen;
    TXSvxSettings::MarkedSeries m_marked;
};

// Called after the settings have changed.
void NotifyCharts();

// A chart for reports and exports.
class TXSvxChart : public IXSvxChart
{
public:
    TXSvxChart() { m_chart.margins = Margins; }
    TXChart &Chart() override { return m_chart; }

private:
    TXChart m_chart;
};

// A chart on the screen. Its switches appear at the top right while the mouse is over the chart. Escape ends its animation.
class TXSvxVisualChart : public TXVisualChart, public IXSvxChart
{
    Q_OBJECT
public:
    explicit TXSvxVisualChart(QWidget *parent = nullptr);

    TXChart &Chart() override { return TXVisualChart::Chart(); }
    void CheckAnimation(); // starts it when the user wants charts to move
    void StartAnimation() override;

Q_SIGNALS:
    void SwitchClicked(int which); // by the user

protected:
    void DoAnimationFinished() override;
    void switchesChanged() override;
    bool eventFilter(QObject *watched, QEvent *event) override;
    void enterEvent(QEnterEvent *event) override;
    void leaveEvent(QEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;

private:
    void placeSwitches();

    QWidget *m_bar;
    std::array<QToolButton *, SwitchCount> m_buttons;
    bool m_followed = false; // whether it followed the settings before the animation
};

} // namespace XSvxPack
