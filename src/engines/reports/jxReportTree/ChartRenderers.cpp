// Charts filled from reports, as pictures and in windows, and pictures of charts for reports.
#include "PlotwiseImpl/Exporters.h"
#include "XSvxPack/SvxCharts.h"
#include "jxRenderer/Routines.h"
#include "jxReportTree/Sources.h"
#include "jxReportTree/render_Chart.h"
#include <QScopeGuard>

using PlotwiseImpl::TXGraphicExporter;

namespace jxReportTree {
namespace {

constexpr double density = 2; // pixels for one: reports get printed

// Fills a chart that belongs to the caller, who must set it before rendering and keep it alive
// meanwhile. Without a chart, rendering does nothing.
class TrendererChart : public Extend<Trenderer_XChart, IreportRendererChart>
{
public:
    using Extend::Extend;
    void SetChart(XSvxPack::IXSvxChart &chart) override { m_chart = &chart; }
    void SetPie(bool pie) override { m_pie = pie; }

private:
    Ref<IrenderedReport> DoRender(TXmlNode definition) override
    {
        if (m_chart)
            fill(definition, m_chart->Chart(), m_chart, m_pie);
        // The result is in the chart itself, so there is no rendered report to hand back.
        return {};
    }

    XSvxPack::IXSvxChart *m_chart = nullptr;
    bool m_pie = false;
};

// Draws a report as a chart that no window shows, and returns it as a temporary PNG file.
class TrendererChartImage : public Extend<Trenderer_XChart, IreportRendererFile, IreportRendererChartImage>
{
public:
    using Extend::Extend;
    QString GetFileName() const override { return m_fileName; }
    void SetFileName(const QString &fileName) override { m_fileName = fileName; }
    void SetImageSize(int width, int height) override { m_size = {width, height}; }

private:
    Ref<IrenderedReport> DoRender(TXmlNode definition) override
    {
        TXChart chart;
        fill(definition, chart, nullptr, false);
        XSvxPack::SvxChartSettings().ApplyProps(chart);
        // Comes after ApplyProps(), so that the changes for print are made to the chart as the
        // settings want it.
        XSvxPack::SvxChartSettings().PrepareForPrinting(chart);
        chart.legend.visible = true;
        TXGraphicExporter picture(chart, "PNG");
        picture.SetSize(m_size.width(), m_size.height());
        picture.SetScale(density);
        const auto files = std::make_shared<TjxRenderedFiles>();
        files->SetTemporary(true);
        files->AddFile(NewTempFileName("chart.png"));
        // The list was empty before, so index 0 is the name just added.
        picture.SaveToFile(files->GetFiles()[0]);
        return files;
    }

    QString m_fileName; // told to who asks; the picture has a name of its own
    // Before scaling: with a density of 2 the default makes a picture of 1200 by 600 pixels.
    QSize m_size{600, 300};
};

// Adds a picture of an existing chart to a report's data. SetChart() has to come before Fill(),
// and the chart must live until then, as only its address is kept.
class TreportDataSourceChart : public Object<IreportDataSource, IreportDataSourceChart>
{
public:
    void SetChart(TXChart &chart, const QString &name) override
    {
        m_chart = &chart;
        m_name = "chart_" + name;
    }

    void Fill(const Ref<jxFactory::IjxData> &data) override
    {
        if (!data || !m_chart)
            return;
        const auto table = data->Table("report_images");
        auto row = table->FirstRow();
        // Ends at the row of that name or at none. Reusing the row means that a second Fill()
        // replaces the picture instead of adding another.
        while (row && row->GetValue("name").toString() != m_name)
            row = row->NextRow();
        if (!row)
            row = table->AddRow();
        row->SetValue("name", m_name);
        // Two hex digits for each byte, in capitals: a PNG begins with "89504E47".
        row->SetValue("image", QString::fromLatin1(picture().toHex().toUpper()));
    }

private:
    QByteArray picture() const
    {
        // The chart may be on the screen, so its changes for print are undone on every way out,
        // exceptions included. The legend's state is captured here and must be read before the
        // next lines switch it on. The bytes to return are made before the guard runs.
        const auto restore = qScopeGuard([this, shown = m_chart->legend.visible] {
            m_chart->legend.visible = shown;
            XSvxPack::TXSvxSettings::RestoreForScreen(*m_chart);
        });
        m_chart->legend.visible = true;
        XSvxPack::SvxChartSettings().PrepareForPrinting(*m_chart);
        TXGraphicExporter exporter(*m_chart, "PNG");
        exporter.SetSize(600, 300);
        exporter.SetScale(density);
        return exporter.Bytes();
    }

    TXChart *m_chart = nullptr;
    QString m_name;
};

} // namespace
} // namespace jxReportTree

extern "C" Ref<IInterface> GetRendererChart(const Ref<jxReport::IreportDataProcessor> &processor)
{
    return std::make_shared<jxReportTree::TrendererChart>(processor);
}

extern "C" Ref<IInterface> GetRendererChartImage(const Ref<jxReport::IreportDataProcessor> &processor)
{
    return std::make_shared<jxReportTree::TrendererChartImage>(processor);
}

// Takes no processor, unlike the two renderers: Fill() gets its data as an argument.
extern "C" Ref<IInterface> GetDataSourceChart()
{
    return std::make_shared<jxReportTree::TreportDataSourceChart>();
}
