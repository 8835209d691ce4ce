#pragma once
// The chart of a report's first table, with a legend in which the user chooses what it shows.
#include "Statcore/StatView.h"
#include "XSvxPack/ChartLegend.h"
#include "XSvxPack/SvxCharts.h"
#include <QMainWindow>

namespace Pomvia {

class TReportChart : public QMainWindow // so that the legend can be moved to any side
{
public:
    explicit TReportChart(Statcore::TStatView &view); // in whose settings it keeps the user's choices

    std::function<void()> OnLookChanged; // that which all charts share

    void Show(const Statcore::TReportTable &table); // as the view's kind of chart
    void Forget();
    void Animate() { m_chart->CheckAnimation(); }
    void SaveLegendPlace() const;
    QList<QColor> Palette() const { return m_chart->Chart().palette; }
    QByteArray Picture(XSvxPack::IXSvxChart::Purpose purpose); // PNG

private:
    struct TSerRecord;
    QMap<QString, QString> settings() const;
    void change(const QMap<QString, QString> &values);
    void checkSharedSettings();

    void buildReportChart();
    QList<TSerRecord> columnSeries() const;
    void chooseSeries(QList<TSerRecord> &all) const;
    void setTimeAxis();
    void addTotals();
    XSvxPack::TXSeries &addSeries(const TSerRecord &record);
    void addPoints(XSvxPack::TXSeries &series, int column);
    void fitLeftAxis();
    void applySwitches();

    void buildLegend();
    void addSeriesEntry(const QList<TSerRecord> &all, int index);
    void addSlices();

    Statcore::TChartKind kind() const { return m_view.Config.ChartKind; }
    bool isPie() const { return kind() == Statcore::PeriodPie || kind() == Statcore::SummaryPie; }
    bool isOfTotals() const { return kind() >= Statcore::SummaryPie; }

    Statcore::TStatView &m_view;
    XSvxPack::TXSvxVisualChart *m_chart;
    XSvxPack::TChartLegend *m_legend;
    QAction *m_showLegend;
    Statcore::TReportTable m_table;
};

} // namespace Pomvia
