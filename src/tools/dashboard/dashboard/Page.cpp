/*
 * Builds a grid with a row for each report and a column for each project, and keeps it in step
 * with the report queue. Queue and views number the blocks alike, row by row, so that block = row
 * * projects + column; all the code here relies on that. The constructor makes the widgets, then
 * sets the queue's handlers and last asks for the data. Each content that arrives redraws its
 * block, settles the row's legend and, on a new day, renews the titles.
 */
#include "dashboard/Page.h"
#include "dashboard/BlockView.h"
#include "dashboard/Catalogue.h"
#include "platform/network/Urls.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/cssColors.h"
#include <QEvent>
#include <QPainter>
#include <QScrollBar>
#include <QTimer>
#include <QToolTip>

namespace dashboard {

using namespace zqStSkinCtrls;

namespace {

// Four projects need at least 4 * 300 = 1200 pixels; in a narrower window the sheet scrolls
// sideways.
constexpr int Margin = 12, HeaderHeight = 36, NarrowestBlock = 300;

// A row with a line below it, and one between each two of its columns.
class TRow : public QWidget
{
public:
    TRow(const QList<QWidget *> &cells, const char *color) : m_columns(int(cells.size())), m_color(zqStSkins::HTMLToColor(color))
    {
        const auto line = new QHBoxLayout(this);
        // The free pixel at the bottom is where paintEvent draws the line, which the cells would
        // otherwise cover.
        line->setContentsMargins(0, 0, 0, 1);
        line->setSpacing(0);
        for (QWidget *cell : cells) {
            cell->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred); // all of one width, whatever they hold
            cell->setMinimumWidth(NarrowestBlock);
            line->addWidget(cell, 1);
        }
    }

private:
    void paintEvent(QPaintEvent *) override
    {
        QPainter painter(this);
        painter.fillRect(rect(), m_color);
        // Begins at 1, as the first column has no line at its left. The positions come from the
        // layout, so they follow each resize.
        for (int column = 1; column < m_columns; ++column)
            painter.fillRect(layout()->itemAt(column)->geometry().left(), 0, 1, height(), zqStSkins::HTMLToColor("hair"));
        painter.fillRect(0, height() - 1, width(), 1, zqStSkins::HTMLToColor("edge"));
    }

    const int m_columns;
    const QColor m_color;
};

// Gives an empty text when the block data cannot be made, so that one broken report does not stop
// the whole page from being built.
QString additionOf(const TReportProfile &report, int project)
{
    try {
        return TDashboardBlockData(report, project).TitleAddition();
    } catch (const Exception &) { // the blocks will tell it
        return {};
    }
}

// The index counts all series, hidden ones too: with a palette of 8 colours the series 0 to 7 get
// the solid mark and series 8 the broken one. Titles are escaped because the result is shown as
// rich text.
QString legendOf(const PlotwiseImpl::TXChart &chart)
{
    QStringList entries;
    for (int i = 0; i < chart.SeriesCount(); ++i) {
        const PlotwiseImpl::TXSeries &series = chart.Series(i);
        if (series.active && series.showInLegend) {
            const bool isLine = dynamic_cast<const PlotwiseImpl::TXLineSeries *>(&series), isDashed = i >= chart.palette.size();
            const QString mark = !isLine ? "\u25A0" : isDashed ? "\u25AA\u25AA" : "\u25AC";
            entries += QString("<font color='%1'>%2</font>&nbsp;%3").arg(chart.SeriesColor(series).name(), mark, series.title.toHtmlEscaped());
        }
    }
    return entries.join("&nbsp;&nbsp; ");
}

} // namespace

TDashBoardReport::TDashBoardReport(const TDashboardProfile &profile) : m_queue(profile), m_projects(profile.Sites())
{
    QList<QWidget *> names;
    for (qsizetype i = 0; i < m_projects.size(); ++i) {
        m_names += new QLabel;
        m_names.last()->setTextFormat(Qt::RichText);
        m_names.last()->setTextInteractionFlags(Qt::TextSelectableByMouse);
        m_names.last()->setContentsMargins(Margin, 0, Margin, 0);
        names += m_names.last();
    }
    const auto strip = named("pnlSites", new QWidget);
    strip->setFixedHeight(HeaderHeight);
    m_header = new TRow(names, "window");
    m_header->setParent(strip);
    // Needs the labels, which it fills by index.
    nameProjects();

    QVBoxLayout *const rows = fill(column({}, 0));
    const QList<TReportProfile> reports = profile.Reports();
    for (int row = 0; row < reports.size(); ++row) {
        QList<QWidget *> cells;
        for (qsizetype i = 0; i < m_projects.size(); ++i) {
            // The number of views so far is the block's number: with 3 projects, row 2 and column
            // 1 give 2 * 3 + 1 = 7. The lambda keeps it by value.
            const int block = int(m_views.size());
            m_views += new TBlockView(m_queue.Blocks()[block], [this, block] { m_queue.RequestRescan(block, TRescan::Always); });
            cells += m_views.last();
        }
        rows->addWidget(titleRow(row, reports[row]));
        rows->addWidget(new TRow(cells, "paper"));
    }
    rows->addStretch();

    m_area = named("HTMLViewerAllReport", new QScrollArea);
    m_area->setFrameShape(QFrame::NoFrame);
    m_area->setWidgetResizable(true);
    m_area->setAccessibleName(tr("Dashboard"));
    const auto sheet = new QWidget;
    sheet->setLayout(rows);
    sheet->setBackgroundRole(QPalette::Base);
    m_area->setWidget(sheet);
    // Scrolling moves the sheet inside the area, and the filter makes the header move along.
    sheet->installEventFilter(this);
    setLayout(fill(column({strip, grow(m_area)}, 0)));
    setFocusProxy(m_area);

    m_projectChanges = core::Subscription("projects::overpatched", [this](const auto &, int, const QVariant &) { nameProjects(); });
    m_queue.OnState = [this](int block) { m_views[block]->ShowState(); };
    m_queue.OnContent = [this, today = QDate::currentDate()](int block) mutable {
        m_views[block]->ShowContent();
        // Goes back from block to row: with 3 projects, block 7 is in row 7 / 3 = 2.
        placeLegend(block / int(m_projects.size()));
        // The exchange stores the present day and returns the one before, so this is true once
        // after midnight and then false until the next. The timer below has a day of its own, so
        // neither takes the change away from the other.
        if (std::exchange(today, QDate::currentDate()) != QDate::currentDate())
            beginPeriods();
    };
    m_queue.OnBusyChanged = [] {};
    auto *clock = new QTimer(this); // the next morning yesterday's figures tell their day
    clock->callOnTimeout(this, [this, today = QDate::currentDate()]() mutable {
        if (std::exchange(today, QDate::currentDate()) != QDate::currentDate())
            std::ranges::for_each(m_views, &TBlockView::ShowState);
    });
    clock->start(std::chrono::minutes(1));
    // Comes last, when the views, legends and handlers that an answer needs are all there.
    m_queue.RequestAll();
}

bool TDashBoardReport::eventFilter(QObject *, QEvent *event)
{
    // Scrolled 200 pixels to the right, the sheet stands at x = -200, and so does the header,
    // whose strip cuts off the rest.
    if (event->type() == QEvent::Resize || event->type() == QEvent::Move)
        m_header->setGeometry(m_area->widget()->x(), 0, m_area->widget()->width(), HeaderHeight);
    // The event is only watched; the sheet still has to handle it.
    return false;
}

// Appends to m_titles, m_additions and m_legends, which are later read by row. It therefore has to
// be called once for each row, in ascending order.
QWidget *TDashBoardReport::titleRow(int row, const TReportProfile &report)
{
    const auto title = named("pluginname", styled("bold", new QLabel));
    title->setTextFormat(Qt::PlainText);
    m_titles += title;
    // Makes the place that nameReport() writes to.
    m_additions += QString();
    nameReport(row);
    const auto legend = named("lblLegend", styled("hint_text", new QLabel));
    legend->setTextFormat(Qt::RichText);
    // A long legend is cut off instead of widening the row.
    legend->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    m_legends += legend;

    QToolButton *const refresh = named("RefreshLink", toolButton("main/reload", tr("Rescan this report for all projects"), [this, row] {
        for (int i = 0; i < m_projects.size(); ++i)
            m_queue.RequestRescan(row * int(m_projects.size()) + i, TRescan::Always);
    }));
    const TReportPlace place = report.Place();
    const QString about = "<b>" + place.Groups.value(0).Name.toHtmlEscaped() + "</b><br>" + DescriptionOf(place.Report.Id).toHtmlEscaped();
    QToolButton *const hint = named("ShowHint", toolButton("dashboard/about", tr("About this report")));
    hint->setToolTip(about);
    // A click shows the same text at once, without the wait for the tooltip.
    connect(hint, &QToolButton::clicked, hint, [=] { QToolTip::showText(hint->mapToGlobal(hint->rect().bottomLeft()), about, hint); });

    // With many projects the row is wider than the window: its buttons stand where they are seen.
    const bool isWide = m_projects.size() > 3;
    QHBoxLayout *const line = isWide ? zqStSkinCtrls::row({title, refresh, hint, space(8), grow(legend)})
                                     : zqStSkinCtrls::row({title, space(16), grow(legend), refresh, hint});
    const auto holder = new QWidget;
    holder->setLayout(line);
    line->setContentsMargins(Margin, 2, Margin, 0);
    return holder;
}

// Takes the report from the first block of the row, and the addition from the first project, for
// the entire row. There has to be at least one project.
void TDashBoardReport::nameReport(int row)
{
    const TReportProfile &report = m_queue.Blocks()[row * m_projects.size()].Report;
    m_additions[row] = additionOf(report, m_projects.first()->GetId());
    m_titles[row]->setText(report.Title() + (m_additions[row].isEmpty() ? QString() : " (" + m_additions[row] + u')'));
}

// A report's title tells the month, or the week, for all its blocks: when one of them is of the next, the others have to follow.
void TDashBoardReport::beginPeriods()
{
    for (int row = 0; row < m_titles.size(); ++row) {
        // Compared with the new addition below: a row whose addition stays the same, as it can in
        // the middle of a month, asks for nothing.
        const QString before = m_additions[row];
        nameReport(row);
        for (int i = 0; i < m_projects.size() && m_additions[row] != before; ++i)
            m_queue.RequestData(row * int(m_projects.size()) + i);
    }
}

void TDashBoardReport::nameProjects()
{
    for (qsizetype i = 0; i < m_projects.size(); ++i) {
        const QString address = platform::readableUrl(m_projects[i]->GetUrl());
        const QString text = "<b>" + m_projects[i]->GetDescription().toHtmlEscaped() + "</b> : " + address.toHtmlEscaped() + "&lrm;"; // keeps its slash beside Hebrew
        m_names[i]->setText(text);
        m_names[i]->setToolTip(text);
    }
}

// The legend stands in the title when it is the same for all projects, else in each block.
void TDashBoardReport::placeLegend(int row)
{
    const qsizetype first = row * m_projects.size();
    // A set, so that equal legends count once. Blocks without a chart do not count: if only one of
    // three has a chart, its legend is the shared one. With no chart at all the title stays empty.
    QSet<QString> legends;
    for (const TBlockReport &block : m_queue.Blocks().mid(first, m_projects.size())) {
        if (block.Content.Chart)
            legends += legendOf(block.Content.Chart->Chart());
    }
    const bool isShared = legends.size() == 1;
    m_legends[row]->setText(isShared ? *legends.begin() : QString());
    m_legends[row]->setToolTip(m_legends[row]->text()); // with many competitors its end is cut off
    for (TBlockView *view : m_views.mid(first, m_projects.size()))
        view->ShowLegend(!isShared);
}

// Leaves less to force than the reload buttons do: those ask with TRescan::Always, this with
// TRescan::Smart for every block.
void TDashBoardReport::SmartRescanAll()
{
    for (int block = 0; block < m_views.size(); ++block)
        m_queue.RequestRescan(block, TRescan::Smart);
}

} // namespace dashboard
