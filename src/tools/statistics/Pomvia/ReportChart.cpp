/*
 * Draws a report table as a chart with a clickable legend bar, and keeps the user's choices as
 * name=value lines in the view's settings. Showing a table, a change in the chart's look and the
 * series choices in the legend all lead to one full rebuild, which clears the chart, adds series
 * from the table, applies the stored switches and makes the legend anew. Series choices are
 * written to the settings first and read back by the rebuild, so the settings text is their one
 * lasting state. Hidden series are added too, so that a series has the same index in the chart as
 * in the list of records.
 */
#include "Pomvia/ReportChart.h"
#include "Pomvia/ReportOutput.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqUtils/CommaText.h"
#include <QApplication>
#include <QScopeGuard>

using namespace Statcore;
using namespace XSvxPack;
using namespace PlotwiseImpl;
using zqStSkinCtrls::named;

namespace Pomvia {
namespace {

// Indexed by IXSvxChart::Switch, both when a click is stored and when stored values are applied,
// so the order has to follow that enumeration.
constexpr const char *switchNames[] = {"Chart3d", "ChartGrids", "ChartLabels", "ChartTrend1", "ChartTrend2"};
constexpr int ShownCode = 10; // in LineBarSeriesSettings, beside 1 for bars

QString amountText(double value)
{
    return FormatNumber("#,##0.#", value);
}

// The last digit counts for all further series too. -1: there are none.
int digitAt(const QString &digits, qsizetype index, int otherwise)
{
    // With digits "210", index 1 gives 1 and index 5 gives 0, the last digit. A character that is
    // no digit gives the caller's fallback, while -1 lets the caller keep what it has already set.
    if (digits.isEmpty())
        return -1;
    const QChar digit = digits[std::min(index, digits.size() - 1)];
    return digit.isDigit() ? digit.digitValue() : otherwise;
}

double xOf(const TTableRow &row)
{
    // Days since 30 December 1899 with the hour as a fraction: 1 January 1900 at 06:00 gives 2.25.
    // Minutes are dropped.
    return double(QDate(1899, 12, 30).daysTo(row.Start.date())) + row.Start.time().hour() / 24.0;
}

} // namespace

// How one series is to look, worked out afresh from report and settings at each use. Bar goes
// before Line, so Line counts only while Bar is false.
struct TReportChart::TSerRecord
{
    // Position in the table's Columns, which differs from the column's Series number as soon as a
    // column without figures stands before it. The totals series belongs to no single column and
    // keeps -1.
    int Column = -1;
    QString Key{}, Caption{}, Total{};
    bool Shown = true, Bar = false, Line = true; // neither: points
    // Index into the pointer styles in addSeries().
    int Figure = 0;
};

TReportChart::TReportChart(TStatView &view)
    : m_view(view), m_chart(named("VChart", new TXSvxVisualChart)), m_legend(named("LegendTBXToolbar", new TChartLegend(tr("Legend")))),
      m_showLegend(named("ShowLegendAction", new QAction(tr("Show legend"), this)))
{
    setWindowFlags(Qt::Widget);
    setContextMenuPolicy(Qt::PreventContextMenu);
    setCentralWidget(m_chart);
    addToolBar(m_legend);
    m_legend->SetDock(view.Data.ReadDataStore("LegendPosition"));
    m_showLegend->setCheckable(true);
    // Any stored text other than "0" shows the legend, which fits the -1 that SaveLegendPlace()
    // writes for a shown one. The toggle is connected only below, hence the explicit setVisible()
    // in between.
    m_showLegend->setChecked(view.Data.ReadDataStore("ShowLegend") != u'0');
    m_legend->setVisible(m_showLegend->isChecked());
    connect(m_showLegend, &QAction::toggled, m_legend, &QWidget::setVisible);

    m_chart->addAction(m_showLegend);
    named("CopyToClipboardAction", m_chart->addAction(tr("Copy to clipboard"), this, [this] { m_chart->GraphicExporter("BMP").CopyToClipboard(); }));
    m_chart->setContextMenuPolicy(Qt::ActionsContextMenu);
    m_chart->setFocusPolicy(Qt::TabFocus);
    m_chart->setAccessibleName(tr("Chart"));
    // The chart has already switched itself, so the new states are only stored, without a rebuild.
    // Unless they were stored, the next applySwitches() would bring back the former ones.
    connect(m_chart, &TXSvxVisualChart::SwitchClicked, this, [this] {
        QMap<QString, QString> switches;
        for (int i = 0; i < IXSvxChart::SwitchCount; ++i)
            switches.insert(switchNames[i], QString::number(m_chart->GetSwitch(IXSvxChart::Switch(i))));
        change(switches);
    });
    m_chart->SetAutoChanging(true);
    // The shared settings are passed to the view before the rebuild, because the rebuild reads the
    // view's settings.
    m_chart->HandleOnChange = [this] {
        checkSharedSettings();
        buildReportChart();
        OnLookChanged();
        return true;
    };
    checkSharedSettings();
    m_chart->ApplySettings();
}

void TReportChart::SaveLegendPlace() const
{
    m_view.Data.WriteDataStore("LegendPosition", m_legend->Dock());
    m_view.Data.WriteDataStoreInt("ShowLegend", -int(m_showLegend->isChecked()));
}

void TReportChart::checkSharedSettings()
{
    const TXSvxSettings shared = SvxChartSettings();
    m_view.CheckChartSettings(QString::asprintf("BarLinePoint3DView3D=%d\nPie3DView3D=%d\nGrids=%d\nLabelsVisible=%d\nChartTrend1=%d\nChartTrend2=%d",
        shared.barLinePoint3D.view3D, shared.pie3D.view3D, shared.grids, shared.labelsVisible, shared.series.trend, shared.series.avg));
}

// Splits at the first equals sign only, since values may contain more of them:
// "LineBarSeriesSettings=A=10,B=1" gives the value "A=10,B=1". If a name occurs twice, the later
// line wins.
QMap<QString, QString> TReportChart::settings() const
{
    QMap<QString, QString> values;
    for (const QString &line : m_view.Settings.ChartSettings.split(u'\n', Qt::SkipEmptyParts))
        values.insert(line.section(u'=', 0, 0), line.section(u'=', 1));
    return values;
}

// Merges the values into the stored ones and writes all of them back in order of name. It doesn't
// redraw; callers that need the new look call buildReportChart() afterwards.
void TReportChart::change(const QMap<QString, QString> &values)
{
    // Has to be read before the clear() below, which empties the very text it comes from.
    QMap<QString, QString> all = settings();
    all.insert(values);
    m_view.Settings.ChartSettings.clear();
    for (const auto &[name, value] : all.asKeyValueRange())
        m_view.Settings.ChartSettings += name + u'=' + value + u'\n';
}

void TReportChart::Show(const TReportTable &table)
{
    // Kept as a member because later rebuilds, after a click in the legend or a change of look,
    // have no other source for the figures.
    m_table = table;
    buildReportChart();
}

void TReportChart::Forget()
{
    // Taking the usual way with a default table also resets title, axes and legend.
    Show({});
}

// The order matters: series must exist before the left axis can be fitted to them, and the legend
// comes last because it reads the title, series and colours set by the earlier steps.
void TReportChart::buildReportChart()
{
    m_chart->StopAnimation();
    TXChart &chart = m_chart->Chart();
    chart.Clear();
    chart.title.text.clear();
    // The axis settings are put back by hand, as setTimeAxis() may have changed them for the
    // former table and returns early when the new one has no time steps.
    TXAxis &bottom = chart.axes.bottom;
    bottom.title.visible = false;
    bottom.automatic = true;
    bottom.increment = 0;
    bottom.dateTimeIfEmpty = false;
    const bool rotated = !m_table.Rows.isEmpty() && m_view.Report().RotatedAxisText && !isOfTotals();
    bottom.labelsAngle = rotated ? 90 : 0;
    bottom.labelsSeparation = rotated ? 0 : 10;
    chart.statistic.trend.appliesTo = chart.statistic.avg.appliesTo = {};

    if (isOfTotals() && m_table.HasSummary()) {
        addTotals();
    } else if (!m_table.Rows.isEmpty()) {
        setTimeAxis();
        for (const TSerRecord &record : columnSeries()) {
            addPoints(addSeries(record), record.Column);
            if (record.Shown && kind() == PeriodPie)
                chart.title.text = record.Caption;
        }
    }
    // The three marks are set at every rebuild, with null where they don't apply or the series
    // isn't a TXPointsSeries, so that none stays on a series of the former chart.
    const bool isTendency = kind() == Trends && chart.SeriesCount() >= 3 && m_view.Report().Tendency;
    const auto marked = [&](int index) { return isTendency ? dynamic_cast<TXPointsSeries *>(&chart.Series(index)) : nullptr; };
    m_chart->SetCurrentSeries(marked(0));
    m_chart->SetAverageSeries(marked(1));
    m_chart->SetMaximumSeries(marked(2));
    if (isTendency)
        chart.statistic.trend.appliesTo = chart.statistic.avg.appliesTo = chart.Series(0).weak_from_this();
    fitLeftAxis();
    applySwitches();
    buildLegend();
}

// One for each column of figures: as the report wants them, and then as the user does.
QList<TReportChart::TSerRecord> TReportChart::columnSeries() const
{
    const TOneReport &report = m_view.Report();
    QList<TSerRecord> all;
    for (int index = 0; index < m_table.Columns.size(); ++index) {
        const TTableColumn &column = m_table.Columns[index];
        if (column.Series < 0)
            continue;
        // When there is a summary, it is the last row, and its cell becomes the total shown in the
        // legend.
        TSerRecord record{index, column.Key, column.Caption, m_table.HasSummary() ? CellText(m_table.Rows.last().Cells[index].Value) : QString()};
        // The first three series of a tendency report get the figures 1, 2 and 4, which
        // addSeries() turns into rectangle, circle and triangle. The report's own digits below
        // come later and override these.
        if (report.Tendency && column.Series < 3) {
            record.Bar = column.Series == 0;
            record.Line = false;
            record.Figure = 1 << column.Series;
        }
        // 0 hides the series, 1 shows it without bars and 2 shows it as bars. Greater digits and
        // -1 leave the record as it is.
        if (const int form = digitAt(report.WhatVisible, column.Series, 1); form >= 0 && form <= 2)
            record.Shown = form > 0, record.Bar = form == 2;
        if (const int figure = digitAt(report.Figures, column.Series, 2); figure >= 0)
            record.Figure = figure;
        all += record;
    }
    // chooseSeries() falls back to the first element, so it needs a list that isn't empty.
    if (!all.isEmpty())
        chooseSeries(all);
    return all;
}

void TReportChart::chooseSeries(QList<TSerRecord> &all) const
{
    const QMap<QString, QString> stored = settings();
    for (TSerRecord &record : all) {
        // Outside Trends only the series with the stored key is shown.
        if (kind() != Trends) {
            record.Shown = record.Key == stored[kind() == PeriodPie ? "ActivePieSeries" : "ActiveLineBarSeries"];
            record.Bar = true;
        } else if (const QString code = zqUtils::CommaTextValue(stored["LineBarSeriesSettings"], record.Key); !code.isEmpty()) {
            // The code is 10 for shown plus 1 for bars: 11 is a shown bar series, 10 a shown line
            // or point series, 1 a hidden bar series and 0 a hidden one without bars. A series
            // with no stored code keeps the report's look.
            record.Shown = code.toInt() >= ShownCode;
            record.Bar = code.toInt() != 0 && code.toInt() != ShownCode;
        }
    }
    // At least one series ends up shown, which addSlices() relies on to end its search. A number
    // out of range, such as 5 with three series, falls back to the first.
    const int usual = kind() == PeriodBar ? m_view.Report().OneSeriesNo : 0;
    if (std::ranges::none_of(all, &TSerRecord::Shown))
        all[usual >= 0 && usual < all.size() ? usual : 0].Shown = true;
}

void TReportChart::setTimeAxis()
{
    if (!m_table.Steps || !m_table.DataRowCount())
        return;
    constexpr int OneHour = 12;
    // Indexed by the value of Steps, so a row here has to stand where that enumeration has its
    // member.
    const struct { int step; const char *format, *title; } axes[] = {
        {OneHour, "h", "Hour"}, {OneDay, "ddd", "Day of week"}, {OneDay, "d", "Day of month"}, {OneMonth, "mmm", "Months"}};
    const auto &[step, format, title] = axes[*m_table.Steps];
    TXAxis &axis = m_chart->Chart().axes.bottom;
    axis.title.text = tr(title);
    axis.title.visible = axis.dateTimeIfEmpty = true;
    axis.isWeekColoured = !m_view.Report().FixedTime || m_table.Steps == Week;
    axis.automatic = false;
    axis.dateTimeFormat = format;
    axis.SetDateTimeStep(step);
    // The limits come from the first and last data rows, leaving out the summary, so the rows have
    // to be in order of time.
    axis.SetMinDate(xOf(m_table.Rows.first()));
    axis.SetMaxDate(xOf(m_table.Rows[m_table.DataRowCount() - 1]));
}

// Makes one bar or slice for each column of figures from the summary row. The caller has to check
// HasSummary() first, as the last row is taken for the summary unasked.
void TReportChart::addTotals()
{
    TXSeries &series = addSeries({.Caption = tr("Total"), .Bar = true});
    double total = 0;
    for (int index = 0; index < m_table.Columns.size(); ++index) {
        if (m_table.Columns[index].Series >= 0) {
            series.AddY(m_table.Rows.last().Cells[index].Value.toDouble(), m_table.Columns[index].Caption);
            total += series.points.last().y;
        }
    }
    series.summaryValue = amountText(total);
    m_chart->Chart().title.text = tr("Total: %1.").arg(series.summaryValue);
}

TXSeries &TReportChart::addSeries(const TSerRecord &record)
{
    // A pie chart overrides the record's own form; otherwise bars go before lines, and points are
    // what remains.
    TXSeries &series = m_chart->Chart().NewSeries(isPie() ? "TXPieSeries" : record.Bar ? "TXBarSeries" : record.Line ? "TXLineSeries" : "TXPointsSeries");
    series.active = record.Shown;
    series.title = record.Caption;
    series.summaryValue = record.Total;
    if (auto *points = dynamic_cast<TXPointsSeries *>(&series)) {
        const QList<int> styles{TXPointer::Diamond, TXPointer::Rectangle, TXPointer::Circle, TXPointer::Star, TXPointer::Triangle, TXPointer::DownTriangle};
        // A figure digit from 6 to 9 has no style in the list and gives a rectangle.
        points->pointer.style = styles.value(record.Figure, TXPointer::Rectangle);
    }
    return series;
}

void TReportChart::addPoints(TXSeries &series, int index)
{
    const TTableColumn &column = m_table.Columns[index];
    const int count = m_table.DataRowCount();
    // First and Last are row numbers counted from 1. A zero in either leaves the series without
    // points, and a negative one means no limit on that side.
    if (!count || !column.First || !column.Last)
        return;
    const bool byDate = m_table.Steps && !isPie();
    series.xDateTime = byDate;
    for (int row = 0; row < count; ++row) {
        const QVariant &value = m_table.Rows[row].Cells[index].Value;
        if (byDate) {
            series.AddXY(xOf(m_table.Rows[row]), value.toDouble());
            series.points.last().intermediate = !value.isValid(); // unknown isn't 0
        } else if (!isPie() || !column.IsOutside(row + 1)) {
            series.AddY(value.toDouble(), m_table.Label(row));
        }
    }
    // Turns a row number into a place on the axis, held within the data: with 7 rows, 3 gives
    // Rows[2] and 9 gives Rows[6].
    const auto bound = [&](int rowNo) { return rowNo < 0 ? TXSeries::Bound() : xOf(m_table.Rows[std::min(rowNo, count) - 1]); };
    if (byDate && (column.First > 0 || column.Last > 0))
        series.AddIntermediates(m_chart->Chart().axes.bottom, bound(column.First), bound(column.Last), true, true);
}

void TReportChart::fitLeftAxis()
{
    TXChart &chart = m_chart->Chart();
    bool hasValues = false;
    // The member pointer serves as the test, so a point counts when its y isn't 0. If the shown
    // series hold nothing but zeros, the axis is fixed from 0 to 1 instead of being scaled to
    // nothing.
    for (int i = 0; i < chart.SeriesCount(); ++i)
        hasValues |= chart.Series(i).active && std::ranges::any_of(chart.Series(i).points, &TXPoint::y);
    TXAxis &left = chart.axes.left;
    left.automatic = hasValues; // from 0, with some head room
    left.increment = hasValues ? 0 : 1;
    left.SetMinMax(0, 1);
}

void TReportChart::applySwitches()
{
    // Comes before the stored switches, so that those have the last word. A switch stored as
    // neither 0 nor 1 stays as it is here.
    m_chart->ApplySettings();
    TXChart &chart = m_chart->Chart();
    // The legend bar takes the place of the chart's own legend, which Picture() turns on only for
    // export.
    chart.legend.visible = false;
    chart.legend.style = isPie() ? TXLegend::Auto : TXLegend::Series;
    if (chart.SeriesCount() && m_view.Report().TimeZonePicture && kind() != PeriodPie)
        chart.backImage = {.picture = QImage(TemplateFile("TimeZone.jpg")), .isInside = true, .active = true};
    const QMap<QString, QString> stored = settings();
    for (int i = 0; i < IXSvxChart::SwitchCount; ++i) {
        if (const QString value = stored[switchNames[i]]; value == u'0' || value == u'1')
            m_chart->SetSwitch(IXSvxChart::Switch(i), value == u'1');
    }
}

void TReportChart::buildLegend()
{
    // Remembers the place of the entry with the keyboard focus, because a click on an entry
    // rebuilds the legend and removes the focused widget. After Clear() only the position is used,
    // not the old actions.
    const QList<QAction *> old = m_legend->actions();
    const auto focused = std::ranges::find(old, QApplication::focusWidget(), [this](QAction *entry) { return m_legend->widgetForAction(entry); });
    m_legend->Clear();
    const TXChart &chart = m_chart->Chart();
    if (!chart.SeriesCount())
        return;
    const QList<TSerRecord> all = isOfTotals() ? QList<TSerRecord>() : columnSeries();
    if (kind() == PeriodPie) {
        TChartLegend::Entry choice{chart.title.text, tr("Choose what the chart shows")};
        // The key is copied into the handler, which runs long after this list is gone.
        for (const TSerRecord &record : all)
            choice.choices.append({record.Caption, record.Shown, [this, key = record.Key] { change({{"ActivePieSeries", key}}), buildReportChart(); }});
        m_legend->AddEntry(choice);
        m_legend->addSeparator();
    }
    if (isPie())
        addSlices();
    else if (kind() == SummaryBar)
        m_legend->AddEntry({chart.Series(0).title, chart.Series(0).summaryValue, chart.SeriesColor(chart.Series(0))});
    for (int index = 0; !isPie() && index < all.size(); ++index)
        addSeriesEntry(all, index);
    // Focus on the third old entry goes to the third new one, if there is one. Without a focused
    // entry the position equals the old count, which could still hit an entry in a longer legend,
    // hence the second test.
    if (QAction *entry = m_legend->actions().value(focused - old.begin()); entry && focused != old.end()) {
        m_legend->layout()->activate();
        m_legend->widgetForAction(entry)->setFocus();
    }
}

void TReportChart::addSeriesEntry(const QList<TSerRecord> &all, int index)
{
    const TSerRecord &record = all[index];
    // Holds copies of the list and index, as it runs after this method has returned. Codes for all
    // series are written, not just the changed one: hiding A while B is a shown bar series stores
    // A=0 and B=11.
    const auto restyle = [this, all, index](bool shown, bool bar) {
        QStringList codes;
        for (int i = 0; i < all.size(); ++i)
            codes += all[i].Key + u'=' + QString::number(i == index ? shown * ShownCode + bar : all[i].Shown * ShownCode + all[i].Bar);
        change({{"LineBarSeriesSettings", zqUtils::CommaText(codes)}});
        buildReportChart();
    };
    const TXChart &chart = m_chart->Chart();
    TChartLegend::Entry entry{record.Caption, record.Total, chart.SeriesColor(chart.Series(index)), record.Shown};
    if (kind() == PeriodBar) {
        entry.clicked = [this, key = record.Key] { change({{"ActiveLineBarSeries", key}}), buildReportChart(); };
    } else {
        // A click on the only visible series leaves it shown, so the chart can't be emptied this
        // way.
        const bool isTheLast = chart.VisibleSeriesCount() == 1;
        entry.clicked = [=] { restyle(!record.Shown || isTheLast, record.Bar); };
        entry.choices = {{record.Line ? tr("Line") : tr("Point"), !record.Bar, [=] { restyle(record.Shown, false); }},
                         {tr("Bar"), record.Bar, [=] { restyle(record.Shown, true); }}};
    }
    m_legend->AddEntry(entry);
}

void TReportChart::addSlices()
{
    TXChart &chart = m_chart->Chart();
    int active = 0;
    // Has no check for the end: it needs an active series, which chooseSeries() or the totals
    // series provides.
    while (!chart.Series(active).active)
        ++active;
    auto &pie = static_cast<TXPieSeries &>(chart.Series(active));
    const QList<TXPieSeries::Slice> slices = pie.Slices();
    // Shared by all the handlers and filled while they are made, so each one sees the complete
    // list when it runs. Its size before the append is the new entry's own place.
    const auto entries = std::make_shared<QList<QAction *>>();
    for (const auto [point, value] : slices) {
        const auto toggle = [this, &pie, entries, point = point, place = entries->size()] {
            m_chart->StopAnimation();
            QAction *entry = entries->at(place);
            // Unchecking the last checked slice checks it again, so one slice at least stays
            // visible. These choices go straight to the pie and not to the settings, so the next
            // rebuild starts with all entries checked.
            if (std::ranges::none_of(*entries, &QAction::isChecked))
                entry->setChecked(true);
            (point < 0 ? pie.otherSlice.visible : pie.points[point].visible) = entry->isChecked();
            m_chart->update();
        };
        *entries += m_legend->AddEntry({point < 0 ? pie.otherSlice.text : pie.points[point].label, amountText(value), chart.PointColor(pie, point), true, toggle});
    }
}

QByteArray TReportChart::Picture(IXSvxChart::Purpose purpose)
{
    TXChart &chart = m_chart->Chart();
    chart.legend.visible = true;
    chart.subTitle.text = LogoFile().isEmpty() ? tr("Powered by Sorvane") : QString(); // not beside the user's own brand
    chart.subTitle.alignment = Qt::AlignRight;
    m_chart->SetChartPurpose(purpose);
    // Puts the screen look back however the method is left. The picture's bytes are made in the
    // return statement, before the guard runs, so they still have the legend and subtitle.
    const auto restore = qScopeGuard([&] {
        chart.legend.visible = false;
        chart.subTitle.text.clear();
        m_chart->SetChartPurpose(IXSvxChart::ForScreen);
    });
    TXGraphicExporter picture(chart, "PNG");
    picture.SetSize(600, 400);
    return picture.Bytes();
}

} // namespace Pomvia
