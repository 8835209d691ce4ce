/*
 * Shows a report's chart and carries the user's changes of it to the report's settings element and
 * back. Build() and SetPie() have the report's renderer fill the chart, then apply() lays the
 * stored choices over it and rebuilds the legend. Save() goes the other way and reads the live
 * chart, so it has to run before the chart is emptied, redrawn or switched to the other mode. Pie
 * and graph have a section each in the element, so neither overwrites the other's series and
 * switches.
 */
#include "Docframe/ChartPanel.h"
#include "Docframe/Appearance.h"
#include "XSvxPack/ChartLegend.h"
#include "XSvxPack/SvxCharts.h"
#include "core/Coreinst.h"
#include "jxReportTree/Sources.h"
#include "zqStSkinCtrls/Layouts.h"
#include <span>

using namespace zqStSkinCtrls;
using PlotwiseImpl::TXChart, PlotwiseImpl::TXSeries, XSvxPack::IXSvxChart, zqxml::TXmlNode;

namespace Docframe {
namespace {

constexpr std::pair<const char *, const char *> graphTypes[] = {{"Bar", "Bars Series"}, {"Line", "Line Series"}, {"Points", "Points Series"}};

QString typeOf(const TXSeries &series) // "Bar"
{
    // "TXBarSeries" loses "TX" in front and "Series" at the end, which leaves "Bar"; setType()
    // puts the same parts back.
    return QString::fromLatin1(series.ClassName()).sliced(2).chopped(6);
}

void setType(TXChart &chart, int series, const QString &type)
{
    // The text may come from stored settings, so an empty or unlisted type leaves the series as
    // the renderer made it.
    const bool known = std::ranges::any_of(graphTypes, [&](const auto &each) { return type == QLatin1StringView(each.first); });
    if (known && typeOf(chart.Series(series)) != type)
        chart.ChangeSeriesType(series, "TX" + type + "Series");
}

} // namespace

TChartPanel::TChartPanel()
    : acShowLegend(named("acShowLegend", new QAction(tr("Show Legend"), this))), m_chart(named("Chart", new XSvxPack::TXSvxVisualChart)),
      m_legend(named("LegendToolbar", new XSvxPack::TChartLegend(tr("Chart Legend"))))
{
    // A QMainWindow is a top-level window by default; this flag lets it sit inside a parent's
    // layout.
    setWindowFlags(Qt::Widget);
    // Otherwise QMainWindow offers its own menu for hiding toolbars, which would bypass
    // acShowLegend.
    setContextMenuPolicy(Qt::PreventContextMenu);
    setCentralWidget(m_chart);
    addToolBar(m_legend);
    acShowLegend->setCheckable(true);
    acShowLegend->setChecked(true);
    connect(acShowLegend, &QAction::toggled, m_legend, &QWidget::setVisible);

    auto *copy = named("acCopyChartToClipboard", new QAction(tr("Copy to Clipboard"), this));
    connect(copy, &QAction::triggered, this, [this] { m_chart->GraphicExporter("BMP").CopyToClipboard(); });
    m_chart->addActions({acShowLegend, copy});
    m_chart->setContextMenuPolicy(Qt::ActionsContextMenu);
    m_chart->SetAutoChanging(true);
    // The pair brackets a change of the chart's settings: the state goes to the element first and
    // is laid over the chart again afterwards.
    m_chart->OnBeforeApplying = [this] { Save(); };
    m_chart->OnAfterApplying = [this] { IsBuilt() ? apply() : void(); };
}

void TChartPanel::Build(const Ref<jxReport::IjxReport> &report, TXmlNode settings)
{
    // Saves the former report into its own element while m_report and m_settings still belong
    // together. If the new report can't render a chart, the panel stays empty and IsBuilt() is
    // false.
    Clear();
    if (!report->Renderer<jxReportTree::IreportRendererChart>()->CanRender())
        return;
    m_report = report;
    m_settings = settings;
    m_pie = ReadFlag(settings, "chart_piemode", false);
    acShowLegend->setChecked(ReadFlag(settings, "legend_visible", true));
    m_legend->SetDock(settings.FirstElement("LegendToolbar").GetAttrValue("dock"));
    draw();
}

void TChartPanel::Clear()
{
    // Needs both the report and the series, so it comes before either is dropped.
    Save();
    m_report.reset();
    m_chart->Chart().Clear();
    buildLegend();
}

void TChartPanel::SetPie(bool pie)
{
    if (!IsBuilt() || pie == m_pie)
        return;
    // Save() picks the section by m_pie; after the change, the graph's series would be written
    // under "pie".
    Save();
    m_pie = pie;
    draw();
}

void TChartPanel::AddTo(jxReport::IjxReport &output) const
{
    const auto source = core::manager<jxReport::IreportManager>("jxReport")->DataSource<jxReportTree::IreportDataSourceChart>();
    source->SetChart(m_chart->Chart(), {});
    source->Fill(output.GetData());
}

void TChartPanel::draw()
{
    const auto renderer = m_report->Renderer<jxReportTree::IreportRendererChart>();
    renderer->SetChart(*m_chart);
    renderer->SetPie(m_pie);
    renderer->Render();
    apply();
}

void TChartPanel::Save() const
{
    const TXChart &chart = m_chart->Chart();
    // A chart without series writes nothing, so the section stored earlier survives.
    if (!IsBuilt() || !chart.SeriesCount())
        return;
    TXmlNode settings = m_settings;
    WriteFlag(settings, "chart_piemode", m_pie);
    WriteFlag(settings, "legend_visible", acShowLegend->isChecked());
    Child(settings, "LegendToolbar").SetAttrValue("dock", m_legend->Dock());
    const char *mode = m_pie ? "pie" : "graph";
    // The section is replaced as a whole; appending to the old one would pile up "series" elements
    // with each save.
    settings.FirstElement(mode).Free();
    TXmlNode section = settings.AppendElement(mode);
    QStringList switches;
    // The list goes by position, in the order of the Switch values: on, off, on is stored as
    // "-1,0,-1".
    for (int i = 0; i < IXSvxChart::SwitchCount; ++i)
        switches += m_chart->GetSwitch(IXSvxChart::Switch(i)) ? "-1" : "0";
    section.SetAttrValue("chart_buttons", switches.join(u','));
    for (int i = 0; i < chart.SeriesCount(); ++i) {
        TXmlNode series = section.AppendElement("series");
        series.SetAttrValue("name", chart.Series(i).name);
        series.SetAttrValue("type", typeOf(chart.Series(i)));
        WriteFlag(series, "active", chart.Series(i).active);
    }
}

void TChartPanel::apply()
{
    TXChart &chart = m_chart->Chart();
    const TXmlNode section = m_settings.FirstElement(m_pie ? "pie" : "graph");
    // A pie starts with all series hidden, so one that the element doesn't mention stays hidden.
    // In a graph such a series keeps the state the renderer gave it.
    for (int i = 0; m_pie && i < chart.SeriesCount(); ++i)
        chart.Series(i).active = false;
    for (const TXmlNode stored : section.Elements("series")) {
        // Matching by name lets the report's series change in number or order; stored ones that
        // are gone are skipped.
        if (TXSeries *series = chart.SeriesByName(stored.GetAttrValue("name"))) {
            series->active = ReadFlag(stored, "active", true);
            if (!m_pie)
                setType(chart, chart.IndexOf(*series), stored.GetAttrValue("type"));
        }
    }
    // If the stored flags hide everything, the first series is shown rather than an empty chart.
    if (chart.SeriesCount() && !chart.VisibleSeriesCount())
        chart.Series(0).active = true;
    m_chart->ApplySettings(); // the user's, which also give the switches that the report has no word of
    chart.legend.visible = m_pie; // of the slices; ours tells the series
    chart.legend.style = PlotwiseImpl::TXLegend::Auto;
    // Comes after ApplySettings(), which would overwrite these switches. With no stored list the
    // loop doesn't run and the user's general settings stand; a list of the wrong length is
    // applied as far as both sides reach.
    const QStringList switches = section.GetAttrValue("chart_buttons").split(u',', Qt::SkipEmptyParts);
    for (int i = 0; i < std::min<int>(int(switches.size()), IXSvxChart::SwitchCount); ++i)
        m_chart->SetSwitch(IXSvxChart::Switch(i), switches[i] != u"0");
    buildLegend();
}

void TChartPanel::buildLegend()
{
    m_legend->Clear();
    const TXChart &chart = m_chart->Chart();
    for (int i = 0; i < chart.SeriesCount(); ++i) {
        const TXSeries &series = chart.Series(i);
        // Entries are added in series order, one for each, because the callbacks capture the index
        // and toggle() finds the button by it.
        XSvxPack::TChartLegend::Entry entry{series.title, tr("Click the button to hide/show the series"),
                                            m_pie ? QColor() : chart.SeriesColor(series), series.active, [this, i] { toggle(i); }};
        // In a pie the span has length 0, so its entries offer no change of type.
        for (const auto &[type, caption] : std::span(graphTypes).first(m_pie ? 0 : std::size(graphTypes))) {
            entry.choices.append({tr(caption), typeOf(series) == QLatin1StringView(type), [this, i, type = type] {
                setType(m_chart->Chart(), i, type);
                // Has to come before apply(), which would read the former type from the element
                // and set it back.
                Save();
                apply(); // the new kind gets its look
            }});
        }
        m_legend->AddEntry(entry);
    }
}

void TChartPanel::toggle(int series)
{
    TXChart &chart = m_chart->Chart();
    // In a pie, exactly the clicked series is shown, like a radio button.
    for (int i = 0; m_pie && i < chart.SeriesCount(); ++i)
        chart.Series(i).active = i == series;
    // A hidden series is shown. A visible one is hidden unless it is the only one: the count is
    // taken while it is still active, so 1 means itself, and it stays. Nothing is stored here; the
    // next Save() reads these flags.
    if (bool &active = chart.Series(series).active; !m_pie)
        active = !active || chart.VisibleSeriesCount() == 1;
    // The buttons are all set from the flags, since a click may have changed other series or, on
    // the last visible one, nothing.
    for (int i = 0; i < chart.SeriesCount(); ++i)
        m_legend->actions()[i]->setChecked(chart.Series(i).active);
}

} // namespace Docframe
