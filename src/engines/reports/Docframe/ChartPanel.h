#pragma once
// A report's chart with its legend, whose entries hide series and change their kind.
#include "framework/contracts/Report.h"
#include "zqxml/Xml.h"
#include <QMainWindow>

namespace XSvxPack {
class TChartLegend;
class TXSvxVisualChart;
}

namespace Docframe {

class TChartPanel : public QMainWindow // so that the legend can be moved to any side
{
public:
    TChartPanel();

    QAction *const acShowLegend;

    // `settings` is the report's element; it is read now, and written by Save() until Clear().
    void Build(const Ref<jxReport::IjxReport> &report, zqxml::TXmlNode settings);
    void Save() const;
    void Clear();
    bool IsBuilt() const { return bool(m_report); }
    bool IsPie() const { return m_pie; }
    void SetPie(bool pie);
    void AddTo(jxReport::IjxReport &output) const; // its picture

private:
    void draw();
    void apply();
    void buildLegend();
    void toggle(int series);

    XSvxPack::TXSvxVisualChart *m_chart;
    XSvxPack::TChartLegend *m_legend;
    Ref<jxReport::IjxReport> m_report; // none without a chart
    zqxml::TXmlNode m_settings;
    bool m_pie = false;
};

} // namespace Docframe
