/*
 * Fills a chart control from a report's definition and table. fill() first clears the chart, then
 * lets the XLABELS and SERIES elements set up the axis and the series, then applies legend and
 * wallpaper, and last adds one point per table row to every series. The steps share the member
 * fields: the series setup notes which column feeds which title, and addPoints() reads that and
 * leaves the last date for closePeriod(). These fields are set anew by each fill, so one renderer
 * can be used repeatedly.
 */
#include "jxReportTree/render_Chart.h"
#include "XSvxPack/SvxCharts.h"
#include "jxRenderer/Routines.h"
#include "jxRenderer/Tree.h"
#include "platform/objects/Text.h"
#include "zqStSkins/cssColors.h"
#include "zqUtils/ValueFormat.h"
#include <QFile>
#include <QScopeGuard>
#include <cmath>

using PlotwiseImpl::TXAxis;
using PlotwiseImpl::TXBarSeries;
using PlotwiseImpl::TXLegend;
using PlotwiseImpl::TXPointer;
using XSvxPack::IXSvxChart;

namespace jxReportTree {
namespace {

constexpr int hintText = PlotwiseImpl::ShowHint, labelLength = 30;

// Gives days as a double, read as UTC, and 0 for text that is no date. Callers take 0 as "no
// date".
double toDate(const QString &text)
{
    const QDateTime moment = zqUtils::ReadMoment(text, Qt::UTC);
    return moment.isValid() ? zqUtils::ToDays(moment) : 0;
}

// First as services write it: "3.125" isn't 3125 to a German.
double toNumber(QString text, const QLocale &locale)
{
    bool isNumber = false;
    const double number = text.toDouble(&isNumber);
    // "1.234,5" fails the first attempt and becomes 1234.5 in a German locale. Blanks go first
    // because they may group digits, and text that is no number gives 0.
    return isNumber ? number : locale.toDouble(text.remove(' ').remove(QChar::Nbsp));
}

QString displayText(const Ref<IreportObject> &cell)
{
    if (!cell)
        return {};
    // The first text or link decides, even behind pictures or other items. Only a cell without
    // either shows its plain value.
    for (const auto &item : cell->Items()) {
        const QString name = item->NodeName().toLower();
        if (name == "text" || name == "link")
            return item->ByName("value");
    }
    return cell->Value();
}

template<class Value>
Value byName(const QString &name, std::initializer_list<std::pair<const char *, Value>> values, Value otherwise)
{
    for (const auto &[key, value] : values) {
        if (name.compare(QLatin1StringView(key), Qt::CaseInsensitive) == 0)
            return value;
    }
    return otherwise;
}

} // namespace

void Trenderer_XChart::fill(TXmlNode definition, TXChart &chart, IXSvxChart *switches, bool pie)
{
    m_chart = &chart;
    m_pie = pie;
    m_dates = false;
    m_labels.clear();
    m_columns.clear();
    m_lastDate = 0;
    // A missing attribute counts as yes, as only "no" switches it off.
    const bool several = GetAttr(definition, "multiselect", true).compare(QLatin1StringView("no"), Qt::CaseInsensitive) != 0;
    processor()->GetOptions()->SetValue("chart::multiselect", several);
    m_visible = Option("xChart::visible_series").toString().split(',', Qt::SkipEmptyParts);
    for (QString &title : m_visible)
        title = title.startsWith('-') ? '-' + Translate(title.sliced(1)) : Translate(title);
    // Without a table the chart keeps what it showed before, as reset() hasn't run yet.
    const auto tree = QueryTree(definition);
    if (!tree)
        return;

    // What the user switched on in the chart's window has to survive the reset. Without such a
    // window switches is null and the loops don't run.
    std::array<bool, IXSvxChart::SwitchCount> kept{};
    for (int i = 0; switches && i < IXSvxChart::SwitchCount; ++i)
        kept[size_t(i)] = switches->GetSwitch(IXSvxChart::Switch(i));
    // Runs on each way out, also when a bad definition throws. For a pie the switches from BTrend
    // on are turned off instead of restored.
    const auto restore = qScopeGuard([&] {
        for (int i = 0; switches && i < IXSvxChart::SwitchCount; ++i)
            switches->SetSwitch(IXSvxChart::Switch(i), kept[size_t(i)] && !(pie && i >= IXSvxChart::BTrend));
    });
    reset(switches);
    // Counted before the series are made, because makeSeries() gives each its number of points and
    // addPoints() then writes them by index.
    m_rowCount = 0;
    for ([[maybe_unused]] const TXmlNode row : tree->GetNode().Elements("row"))
        ++m_rowCount;
    for (const TXmlNode element : definition.Elements()) {
        if (!passes(element))
            continue;
        const QString name = element.GetName().toUpper();
        if (name == "XLABELS")
            setXLabels(element);
        else if (name == "SERIES")
            addSeries(element);
        else if (const QString title = name == "YLABELS" ? GetAttr(element, "title", true) : QString(); !title.isEmpty())
            chart.axes.left.title = {.text = title, .visible = true, .font = chart.axes.left.title.font};
    }
    // Known only after all SERIES elements are read. Both are weak references and stay empty if no
    // series asks for a trend or an average.
    chart.statistic.trend.appliesTo = m_trend;
    chart.statistic.avg.appliesTo = m_average;
    for (const TXmlNode element : definition.Elements()) {
        if (passes(element))
            setLook(element);
    }
    int index = 0;
    for (auto row = tree->FirstRow(); row; row = row->Next()) {
        // Asked for each row, so that a long table can be interrupted.
        CheckCancelled();
        addPoints(row, index++);
    }
    // Needs all points, as it looks for the last value and the last date.
    closePeriod();
    for (int i = 0; i < chart.SeriesCount(); ++i) {
        TXSeries &series = chart.Series(i);
        series.tips.textStyle = series.marks.text.style = hintText;
        series.tips.showSeriesTitle = !pie;
        series.marks.showSeriesTitle = false;
    }
}

void Trenderer_XChart::reset(IXSvxChart *switches)
{
    TXChart &chart = *m_chart;
    chart.Clear();
    // The window must not go on referring to series that have just been cleared.
    if (switches) {
        switches->SetAverageSeries(nullptr);
        switches->SetMaximumSeries(nullptr);
        switches->SetCurrentSeries(nullptr);
    }
    m_trend.reset();
    m_average.reset();
    chart.title.text.clear();
    for (TXAxis *axis : {&chart.axes.bottom, &chart.axes.left}) {
        axis->title.visible = false;
        axis->title.text.clear();
        // setXLabels() may have fixed the axis to a period, which mustn't outlast that report.
        axis->automatic = true;
    }
    chart.axes.bottom.labelsSeparation = 10;
    chart.view3DOptions.orthogonal = true;
    chart.legend.style = TXLegend::Series;
    chart.legend.visible = false;
    const auto profile = OpenArchive(Option("profile").toString());
    if (const QString text = profile ? profile->GetAttrValue("chart_subtitle") : QString(); !text.isEmpty()) {
        chart.subTitle.text = text;
        chart.subTitle.alignment = Qt::AlignRight;
        chart.subTitle.visible = true;
        chart.subTitle.font.color = Qt::gray;
    }
}

bool Trenderer_XChart::passes(TXmlNode element) const
{
    // An element without a condition always counts.
    return !element.AttributeExists("if") || !IsFalseText(GetAttr(element, "if", true));
}

QString Trenderer_XChart::required(const Attributes &attribute, const QString &element) const
{
    const QString column = attribute("object");
    if (column.isEmpty())
        throw Exception(tr("The object attribute not stated in the xChart (<%1> tag) rendering parameters.").arg(element));
    return column;
}

void Trenderer_XChart::setXLabels(TXmlNode element)
{
    const Attributes attribute = [&](const char *name) { return GetAttr(element, name, true); };
    m_labels = required(attribute, element.GetName());
    // The label column is entered under its own name, in the same map that leads from series
    // titles to columns.
    m_columns[m_labels] = m_labels;
    TXAxis &axis = m_chart->axes.bottom;
    const QString title = attribute("title");
    axis.title.text = title.isEmpty() ? m_labels : title;
    axis.title.visible = true;
    axis.labelsAngle = attribute("angle").toInt();
    axis.labelsSeparation = 0;

    struct Period
    {
        int step, length;
        const char *format;
    };
    using namespace PlotwiseImpl;
    // "WEEK" gives steps of a day over a week with "ddd" as the format. An unknown or missing
    // style gives a step of 0, which makes m_dates false, and the labels are then plain text.
    const Period period = byName<Period>(attribute("style"), {{"DAY", {12, OneDay, "h"}}, {"WEEK", {OneDay, OneWeek, "ddd"}},
                                                              {"MONTH", {OneDay, OneMonth, "d"}}, {"YEAR", {OneMonth, OneYear, "mmm"}}}, {});
    m_dates = period.step;
    const double start = toDate(Option("date").toString());
    // Without a readable start the points still lie on dates, but the axis stays automatic.
    if (m_dates && start > 0) {
        axis.automatic = false;
        axis.SetDateTimeStep(period.step);
        axis.dateTimeFormat = period.format;
        axis.SetMinDate(start);
        axis.SetDateTimePeriod(period.length);
    }
}

// Makes one series from the element itself or, with a "from" attribute, one for each row of the
// table it names.
void Trenderer_XChart::addSeries(TXmlNode element)
{
    const Attributes attribute = [&](const char *name) { return GetAttr(element, name, true); };
    const auto color = [&](TXSeries &series, const QString &expression) {
        if (!expression.isEmpty())
            series.graphicProps.color = zqStSkins::ExprToColor(expression, series.graphicProps.color);
    };
    const QString from = attribute("from");
    if (from.isEmpty()) {
        TXSeries &series = makeSeries(attribute, element.GetName());
        color(series, attribute("color").section(',', 0, 0).trimmed());
        return;
    }
    // One for each row, whose cells take the place of what names them.
    QStringList colors;
    int index = 0;
    for (auto row = processor()->GetTable(from)->FirstRow(); row; row = row->Next()) {
        const Attributes ofRow = [&](const char *name) {
            const QString value = attribute(name);
            // An attribute that names a column of the row is replaced by its cell, while any other
            // text is taken literally. So title="region" gives each series its own title and
            // type="Line" holds for all.
            const auto cell = value.isEmpty() ? nullptr : row->ObjectByRef(value);
            if (cell && cell->Value().isEmpty())
                throw Exception(tr("The object value is required for xChart series processing. Object [%1]").arg(value));
            return cell ? cell->Value() : value;
        };
        // The first row gives the colours for all series: with "red,blue" the first is red, the
        // second blue, and a third keeps the colour it was made with.
        if (index == 0)
            colors = ofRow("color").split(',');
        TXSeries &series = makeSeries(ofRow, element.GetName());
        color(series, colors.value(index++).trimmed());
    }
}

TXSeries &Trenderer_XChart::makeSeries(const Attributes &attribute, const QString &element)
{
    const QString type = attribute("type");
    if (type.isEmpty())
        throw Exception(tr("Series type (\"type\" attribute) not specified in the parameters of the xChart rendering"));
    const QString column = required(attribute, element), title = attribute("title");
    // The type is part of a class name: "Bar" gives "TXBarSeries". A pie ignores it, but it has to
    // be stated all the same.
    TXSeries &series = m_chart->NewSeries(m_pie ? QString("TXPieSeries") : "TX" + type + "Series");
    series.SetCount(m_rowCount);
    series.title = title.isEmpty() ? column : title;
    // An empty list shows all series, "*,-Clicks" all but Clicks, and "Clicks" only that one.
    // Titles are compared exactly.
    series.active = m_visible.isEmpty() || m_visible.contains(series.title)
        || (m_visible.contains("*") && !m_visible.contains('-' + series.title));
    const QString name = attribute("name");
    series.name = name.isEmpty() ? QString("No%1").arg(m_chart->SeriesCount()) : name;
    // addPoints() finds the column by the title, so titles have to differ: of two equal ones the
    // later column would feed both series.
    m_columns[series.title] = column;

    // Options are split at commas and not trimmed, so they have to be written without blanks, as
    // in "TREND,AVG".
    const QStringList options = m_pie ? QStringList() : attribute("options").toUpper().split(',');
    // If several series ask for it, the last one has it.
    if (options.contains("TREND"))
        m_trend = series.weak_from_this();
    if (options.contains("AVG"))
        m_average = series.weak_from_this();
    if (auto *bars = dynamic_cast<TXBarSeries *>(&series); bars && options.contains("STACKED"))
        bars->multiBar = TXBarSeries::Stacked;
    if (auto *points = dynamic_cast<PlotwiseImpl::TXPointsSeries *>(&series)) {
        points->pointer.style = byName<int>(attribute("style"), {{"DIAMOND", TXPointer::Diamond}, {"CIRCLE", TXPointer::Circle},
                                                                 {"STAR", TXPointer::Star}, {"TRIANGLE", TXPointer::Triangle},
                                                                 {"DOWNTRIANGLE", TXPointer::DownTriangle}}, TXPointer::Rectangle);
    }
    return series;
}

void Trenderer_XChart::setLook(TXmlNode element)
{
    const QString name = element.GetName().toUpper();
    if (name == "LEGEND") {
        m_chart->legend.visible = true;
        // An unknown side leaves the legend where it is.
        m_chart->legend.alignment = byName<int>(GetAttr(element, "alignment", true), {{"RIGHT", TXLegend::Right}, {"LEFT", TXLegend::Left},
                                                {"BOTTOM", TXLegend::Bottom}, {"TOP", TXLegend::Top}}, m_chart->legend.alignment);
    } else if (name == "WALLPAPER") {
        const QString file = ExpandReportMacros(GetAttr(element, "src", true));
        auto &back = m_chart->backImage;
        // The background is switched on only once the picture is loaded, so a missing or
        // unreadable file changes nothing visible.
        if (QFile::exists(file) && back.picture.load(file))
            back.isInside = back.active = true;
    }
}

void Trenderer_XChart::addPoints(const Ref<IreportRow> &row, int index)
{
    const auto labelCell = m_labels.isEmpty() ? nullptr : row->ObjectByRef(m_labels);
    const QString label = displayText(labelCell);
    for (int i = 0; i < m_chart->SeriesCount(); ++i) {
        TXSeries &series = m_chart->Series(i);
        auto &point = series.points[index];
        point.label = label;
        // A label of 40 characters keeps 28 and gets three dots. If the 28th is the first half of
        // a surrogate pair, 27 are kept, so that no character is cut in two. A pie shows its
        // labels in full.
        if (!m_pie && label.size() > labelLength)
            point.label = label.left(labelLength - 2 - label[labelLength - 3].isHighSurrogate()) + "...";
        series.xDateTime = m_dates;
        // After the loop over the rows this is the date of the last row, so closePeriod() counts
        // on rows in the order of time.
        if (m_dates)
            point.x = m_lastDate = toDate(labelCell ? labelCell->Value() : QString());
        const auto cell = row->ObjectByRef(m_columns.value(series.title));
        const QString value = cell ? ValueText(cell->GetNode(), processor()->GetLocale()) : QString();
        // Four decimals are kept: 3.14159 becomes 3.1416.
        point.y = std::round(toNumber(value, processor()->GetLocale()) * 10000) / 10000;
        // An empty or missing cell is a gap and not a zero, although its y is 0.
        if (value.isEmpty())
            point.intermediate = true;
        else
            point.hint = m_pie ? label + '\r' + displayText(cell) : displayText(cell);
    }
}

// Periods that are still to come are gaps, from the last one that has a value.
void Trenderer_XChart::closePeriod()
{
    const double now = currentDate();
    // Nothing to do once the day of the last row has come. Charts without dates end here too, as
    // their m_lastDate is 0.
    if (std::floor(now) >= m_lastDate)
        return;
    for (int i = 0; i < m_chart->SeriesCount(); ++i) {
        TXSeries &series = m_chart->Series(i);
        // Searches from the end. If the last point has a value there is no gap to make, and if no
        // point has one there is nothing to start from.
        const auto last = std::find_if(series.points.rbegin(), series.points.rend(), [](auto &point) { return !point.intermediate; });
        // Starts at the later of the last value and now: with now at day 10 and the last value at
        // day 12, the gap begins at 12.
        if (last != series.points.rbegin() && last != series.points.rend())
            series.AddIntermediates(m_chart->axes.bottom, {}, std::max(last->x, now), true, true);
    }
}

double Trenderer_XChart::currentDate() const
{
    try {
        return toDate(EvaluateText(":c_now"));
    } catch (const Abort &) {
        // Has to stand before the general handler, which would otherwise take an abort for a
        // script without a date and go on.
        throw;
    } catch (const Exception &) { // the transformation's script doesn't say
        return toDate(Option("report::created_local").toString());
    }
}

} // namespace jxReportTree
