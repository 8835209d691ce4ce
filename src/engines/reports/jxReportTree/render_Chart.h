#pragma once
#include "PlotwiseImpl/Chart.h"
#include "jxRenderer/jxRenderer.h"

namespace XSvxPack {
class IXSvxChart;
}

namespace jxReportTree {

using namespace jxRenderer;
using PlotwiseImpl::TXChart;
using PlotwiseImpl::TXSeries;
using zqxml::TXmlNode;

// Fills a chart as an <xChart> of the transformation says.
class Trenderer_XChart : public TjxCustomRenderer
{
public:
    explicit Trenderer_XChart(const Ref<IreportDataProcessor> &processor) : TjxCustomRenderer("xChart", processor) {}

protected:
    void fill(TXmlNode definition, TXChart &chart, XSvxPack::IXSvxChart *switches, bool pie);

private:
    using Attributes = std::function<QString(const char *name)>;

    void reset(XSvxPack::IXSvxChart *switches);
    bool passes(TXmlNode element) const;
    void setXLabels(TXmlNode element);
    void addSeries(TXmlNode element);
    TXSeries &makeSeries(const Attributes &attribute, const QString &element);
    void setLook(TXmlNode element);
    void addPoints(const Ref<IreportRow> &row, int index);
    void closePeriod();
    double currentDate() const;
    QString required(const Attributes &attribute, const QString &element) const;

    // These belong to the rendering that goes on.
    TXChart *m_chart = nullptr;
    bool m_pie = false, m_dates = false;
    QStringList m_visible;
    int m_rowCount = 0;
    QString m_labels; // the column that the labels come from
    QMap<QString, QString> m_columns; // by the series' titles
    std::weak_ptr<TXSeries> m_trend, m_average;
    double m_lastDate = 0;
};

} // namespace jxReportTree
