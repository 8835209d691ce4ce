/*
 * Shows the history of positions as a tree with a column for each day or month and charts inside
 * the rows. THistoryDlg3 restores its options from the settings, and a control that changes one
 * calls reloadReport, which settles the period, builds a new THistoryTable and has showTable fill
 * the tree through FillHistoryTree. Nodes hold only the index of a row in that table and the
 * columns refer to it, so the tree must be cleared before the table goes. switchChart lays a
 * TGroupChart over the row of a group or removes it, and done stores the options.
 */
#include "Posicore/history/AdvancedHistory.h"
#include "JXSEBaseDlg/HistoryBaseForm.h"
#include "JXSECmn/Tools.h"
#include "JXSEDlg/ReportNodes.h"
#include "Posicore/history/HistoryFilterDialogs.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlDecode.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include <QActionGroup>
#include <QMenu>
#include <QUrl>

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;
using JXSEDlg::FormatIntValue;

namespace Posicore {
namespace {

constexpr int NameWidth = 250;
constexpr int ChartColumns = 80; // the last ones; more can't be told apart

QIcon ColorToDib(const QColor &color)
{
    QPixmap swatch(12, 12);
    swatch.fill(color);
    return swatch;
}

QString valuesText(THistoryTable::TValues values)
{
    // A second value of 0 is left out: 7 and 1 give "7 (1)", 7 and 0 give "7".
    return FormatIntValue(values.Main) + (values.Second ? " (" + FormatIntValue(values.Second) + u')' : QString());
}

QString valuesHint(const THistoryOptions &options, std::optional<THistoryTable::TValues> values)
{
    const bool isCompetition = options.Format == THistoryOptions::Competition;
    // No value means that there was no scan, while a position of 0 means that the scan didn't find
    // the site. A competition of 0 is a real figure and is shown as one.
    if (!values)
        return tr("Not scanned");
    if (values->Main == 0 && !isCompetition)
        return tr("Not found");
    QString hint = QString("%1: %2").arg(isCompetition ? tr("Competition") : tr("Position"), FormatIntValue(values->Main));
    if (options.Format != THistoryOptions::Position && !isCompetition)
        hint += QString(", %1: %2").arg(options.Format == THistoryOptions::PositionAndPage ? tr("Page") : tr("Competition"), FormatIntValue(values->Second));
    return hint + u'\n' + tr("History for: %1. View by %2.").arg(GetPerriodStr({}, options), GetViewByStr({}, options.ViewBy));
}

// A group's chart in the row of its name, each value in the column of its day.
class TGroupChart : public QWidget
{
public:
    // Column 0 holds the names, so day i stands in column i + 1. With 100 days the chart starts at
    // column 100 - 80 + 1 = 21, with 80 or fewer at column 1.
    TGroupChart(const TTree &tree, const THistoryTable &table, THistoryTable::TGroup group, bool legend)
        : m_tree(tree), m_first(qMax(0, int(table.Columns().size()) - ChartColumns) + 1), m_chart(new XSvxPack::TXSvxVisualChart(this))
    {
        // Clicks pass through to the tree, so a double click on an open chart still reaches
        // switchChart.
        setAttribute(Qt::WA_TransparentForMouseEvents);
        // The automatic row height makes room for this minimum. The strip of NameHeight at the top
        // stays free for the group's name.
        setMinimumHeight(NameHeight + table.BuildChart(m_chart->Chart(), group, ChartColumns));
        m_chart->ApplySettings();
        m_chart->Chart().legend.visible = legend;
    }

private:
    void moveEvent(QMoveEvent *) override { place(); }
    void resizeEvent(QResizeEvent *) override { place(); }
    // Qt puts a row that spans all columns to the left edge, also where the table has been scrolled away from there.
    void place()
    {
        // Setting the geometry raises a move or resize event that calls place() again. The
        // comparison ends this: the second time the geometry already fits, and the chart inside is
        // placed.
        if (const QRect row(m_tree.columnViewportPosition(0), y(), m_tree.header()->length(), height()); geometry() != row)
            return setGeometry(row); // and comes here again
        // The scale stands to the left of the first day. With that column at 250 and this widget
        // at 0, the chart starts at 202 and its plot at 250.
        const int left = m_tree.columnViewportPosition(m_first) - x() - ScaleWidth;
        m_chart->setGeometry(left, NameHeight, width() - left, height() - NameHeight);
    }

    static constexpr int NameHeight = 24, ScaleWidth = 48;
    const TTree &m_tree;
    const int m_first; // the column of its first day
    XSvxPack::TXSvxVisualChart *m_chart;
};

class THistoryDlg3 : public THistoryBaseForm
{
public:
    THistoryDlg3(TBaseForm &window, const QString &ui, const TSelection &selection, const TRankHistory &history)
        : THistoryBaseForm(window, {.Caption = tr("Advanced position history"), .SettingsName = "ZaraziAdvHistory",
              .NoDataPage = "Templates/JXSENoData7.htm", .HelpContext = 4014}),
          m_window(window), m_history(history), m_key(ui + "\\AdvansedHistory")
    {
        // The order matters: readParams looks for the stored choices among the names in the
        // filters, and makeControls shows the options as they are after that.
        m_options.Offer(selection, history);
        readParams();
        makeControls();
        View().Switches()->show();
        View().OnGetURL = [this] {
            const TNode *row = Tree().GetNodeFocused();
            // Only the two groupings by page have an address to give, and only while a row has the
            // focus.
            return row && m_options.ByPage() ? zqScanUtils::WRestoreUrlA(m_window.GetProjectUrl(), m_table->PageName(m_table->Rows()[row->data])) : QString();
        };
        // Switching between table and chart changes only what is shown, so the tree is filled
        // again from the same m_table.
        for (const QToolButton *toggle : View().Switches()->findChildren<QToolButton *>())
            connect(toggle, &QToolButton::clicked, this, [this] { m_showChart = View().State().ShowChart, showTable(); });
        connect(&Tree(), &TTree::OnNodeActiveExecute, this, &THistoryDlg3::switchChart);
        connect(&Tree(), &TTree::OnNodeDblClick, this, &THistoryDlg3::switchChart);
        resize(900, 620);
    }
    // Members are destroyed before the base class, so without this the tree would outlive the
    // table its columns refer to. Disconnecting first keeps the clearing from calling back into
    // the dialog.
    ~THistoryDlg3() override
    {
        Tree().disconnect(this);
        Tree().Clear();
    }

    void done(int result) override
    {
        // Written whatever the result is, so the options are kept after a cancel too.
        writeParams();
        THistoryBaseForm::done(result);
    }

private:
    void showEvent(QShowEvent *event) override
    {
        THistoryBaseForm::showEvent(event);
        // A window can be shown more than once, for instance after it was minimised; the report is
        // built only the first time.
        if (m_table)
            return;
        View().SetState({.ShowChart = m_showChart, .ChartHeight = View().State().ChartHeight});
        reloadReport();
    }

    std::shared_ptr<TReportFiles> CreateReportFiles(const JXSEIntf::TMainReportData &data) override
    {
        return std::make_shared<THistoryFiles>(m_window, data, m_table, parts());
    }

    // ---- controls

    void makeControls()
    {
        // The place of a caption is the value of Grouping, also in the stored settings, so a new
        // view belongs at the end.
        ViewSwitch *views = named("Tab", viewSwitch({tr("By SE"), tr("By Keyword"), tr("By Page / SE"), tr("By Page / Keyword")}));
        views->setCurrent(m_options.Grouping);
        connect(views, &ViewSwitch::changed, this, [this](int view) { m_options.Grouping = view, reloadReport(); });

        const auto options = named("mnOptions", new QMenu);
        // These numbers are stored as they are. A new choice also has to fit the range that
        // readParams accepts, or it is lost when the dialog is opened again.
        addChoices(*options->addMenu(tr("History for:")), m_options.Period, {{tr("All"), 0}, {tr("This month"), 1}, {tr("3 month"), 3},
            {tr("6 month"), 6}, {tr("This year"), -1}, {tr("Custom time range"), THistoryOptions::CustomPeriod}});
        addChoices(*options->addMenu(tr("View by")), m_options.ViewBy, {{tr("Days"), 0}, {tr("Months"), 1}});
        addChoices(*options->addMenu(tr("Data format")), m_options.Format, {{tr("View position"), 0}, {tr("View position and page"), 1},
            {tr("View competition"), 2}, {tr("View position and competition"), 3}});

        const auto bar = [](const QString &label, QWidget *box) {
            QWidget *made = panel(fill(form({{label, box}})));
            return made;
        };
        m_pagesBar = bar(tr("&Web page:"), named("cbUrl", filterBox(hdPages)));
        SetControls(row({grow(bar(tr("&SE:"), named("cbSe", filterBox(hdEngines)))), grow(bar(tr("&Keyword:"), named("cbKey", filterBox(hdKeywords)))),
            named("lnkCustomFilter", link(tr("Edit custom filter"), [this] { editCustomFilter(); })), named("btnOptions", menuButton(tr("&Options"), options))}));
        SetControls(row({views, space(8), grow(m_pagesBar, 100), stretch}));
    }

    QComboBox *filterBox(THistoryDimension dimension)
    {
        QComboBox *box = m_boxes[dimension] = new THintComboBox;
        box->setMinimumContentsLength(8);
        box->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        box->addItem(tr("all"), THistoryFilter::All);
        box->addItem(tr("Custom filter"), THistoryFilter::Custom);
        box->insertSeparator(box->count());
        const THistoryFilter &filter = m_options.Filters[dimension];
        for (const int id : filter.IdsByName())
            box->addItem(filter.Names[id], id);
        // Set before the signal is connected, so that restoring the choice doesn't load the report
        // while the controls are still being made.
        box->setCurrentIndex(box->findData(filter.Chosen));
        connect(box, &QComboBox::currentIndexChanged, this, [this, box, dimension] {
            m_options.Filters[dimension].Chosen = box->currentData().toInt();
            // A negative tab index means that the custom filter was never edited. The first choice
            // of "Custom filter" then opens the editor at the tab of this box. The index is set
            // before that, because the editor's result may change the box and bring control back
            // here.
            if (box->currentData() == THistoryFilter::Custom && m_custom.TabIndex < 0) {
                m_custom.TabIndex = dimension;
                editCustomFilter();
            }
            reloadReport();
        });
        return box;
    }

    void editCustomFilter()
    {
        const THistoryFilters before = m_options.Filters;
        if (!EditCustomFilter(this, m_options.Filters, m_custom))
            return;
        for (int i = hdEngines; i <= hdPages; ++i) { // who ticks something wants to see it
            // Only a filter whose ticks have changed and are not all gone is switched to "Custom
            // filter". Moving a box reloads the report by its signal, but a box that already stood
            // there sends none, hence the reload after the loop.
            const QSet<int> checked = m_options.Filters[i].Checked;
            if (!checked.isEmpty() && checked != before[i].Checked)
                m_boxes[i]->setCurrentIndex(m_boxes[i]->findData(THistoryFilter::Custom));
        }
        reloadReport();
    }

    void addChoices(QMenu &menu, int &option, const Choices<int> &choices)
    {
        const auto group = new QActionGroup(&menu);
        for (const auto &[text, value] : choices) {
            // The reference stands for a field of m_options, so it is still valid when the action
            // is triggered long after this method has returned.
            QAction *action = group->addAction(menu.addAction(text, this, [this, &option, value = value] {
                // Leaving the dialog without OK keeps the former period and report.
                if (value == THistoryOptions::CustomPeriod && !EditTimeRange(this, earliest(), m_options.From, m_options.To))
                    return;
                option = value;
                reloadReport();
            }));
            action->setCheckable(true);
            // A click ticks an action even when its time range was cancelled, so the ticks are set
            // from the option each time the menu opens.
            connect(&menu, &QMenu::aboutToShow, action, [action, &option, value = value] { action->setChecked(option == value); });
        }
    }

    // ---- the report

    QDate earliest() const { return m_history.Scans.value(0).Day; }

    THistoryFiles::TParts parts() const { return {View().State().ShowTree, m_showChart}; }

    void reloadReport()
    {
        // Any other period is counted back from today at each reload, with an open end. Only a
        // custom one keeps the dates that were entered.
        if (m_options.Period != THistoryOptions::CustomPeriod) {
            m_options.To = {};
            m_options.From = GetMinPeriodDate(QDate::currentDate(), m_options.Period);
        }
        // The start is never before the first scan. writeParams relies on this: a start equal to
        // that day is stored as open.
        m_options.From = qMax(m_options.From, earliest());
        Tree().Clear();
        m_table = std::make_shared<THistoryTable>(m_history, m_options);
        m_pagesBar->setVisible(m_options.ByPage());
        showTable();
    }

    // Before the first fill there is no column, and the stored width is used; later it is the one
    // the user has dragged to.
    int nameWidth() const { return Tree().columnWidth(0) > 0 ? Tree().columnWidth(0) : m_nameWidth; }

    void showTable()
    {
        // Read before the fill, which sets all columns anew and gives the first one its standard
        // width.
        const int width = nameWidth();
        // Filling the tree anew removes the charts in its rows, so the count starts over.
        m_charts = 0;
        Tree().setRowAutoHeight(false);
        // While charts are shown, a double click opens or closes a chart and must not fold the row
        // as well.
        Tree().setExpandsOnDoubleClick(!m_showChart);
        FillHistoryTree(Tree(), *m_table, parts());
        Tree().setColumnWidth(0, width);
        CheckTreeReportState(GetParamStr({}, m_options));
        // By page, the top rows are pages and the first group is one level below. Without charts
        // the call does nothing.
        if (const auto shown = Tree().Root()->shown(); !shown.empty()) // else "Chart" would show none
            switchChart(m_options.ByPage() ? shown[0]->shown()[0] : shown[0]);
    }

    void switchChart(TNode *row)
    {
        // Groups stand at level 1 below pages, otherwise at level 0; the comparison takes the bool
        // as that number. Pages and rows of values are passed over.
        if (!m_showChart || row->level() != m_options.ByPage())
            return;
        TTree &tree = Tree();
        const QModelIndex index = tree.Items().index(row);
        // The widget in the row is itself the record of whether the chart is open.
        const bool isOpen = tree.indexWidget(index);
        // A group is a view into Rows(), and its node holds the index of its first row, so the
        // address of that row identifies the group.
        const auto group = std::ranges::find(m_table->Groups(), &m_table->Rows()[row->data], &THistoryTable::TGroup::data);
        tree.setFirstColumnSpanned(index.row(), index.parent(), !isOpen);
        // Setting no widget removes the chart, and the tree deletes it. The legend is needed only
        // without tables, as otherwise the rows below show the colours of the lines.
        tree.setIndexWidget(index, isOpen ? nullptr : new TGroupChart(tree, *m_table, *group, !parts().Tables));
        m_charts += isOpen ? -1 : 1;
        tree.setRowAutoHeight(m_charts > 0); // takes time in a long report
        tree.doItemsLayout();
        // With 100 days the first 20 columns have no chart, so the view moves to the last day,
        // which is column 100 of the tree.
        if (const int columns = int(m_table->Columns().size()); !isOpen && columns > ChartColumns) // at the first ones its row is empty
            tree.scrollTo(index.siblingAtColumn(columns));
    }

    // ---- settings

    // Pages are numbered anew whenever the history is read, so they are kept by their address.
    QString keyOf(int dimension, int id) const
    {
        // Encoding also replaces commas, so an address can't break the list that is joined and
        // split by them. The choices "all" and "Custom filter" are not among the names and are
        // kept as numbers.
        const bool isPage = dimension == hdPages && m_options.Filters[hdPages].Names.contains(id);
        return isPage ? QString(QUrl::toPercentEncoding(m_options.Filters[hdPages].Names[id])) : QString::number(id);
    }

    void readParams()
    {
        const QString params = reg_GetWide(m_key, "Params");
        const auto number = [&](const char *name, int least, int most, int missing = 0) {
            bool isThere = false;
            const int value = ValueFromCommaText(params, name).toInt(&isThere);
            // A value that is missing, not a number or out of range gives the default: a
            // "tab_index" of 7 becomes 0.
            return isThere && value >= least && value <= most ? value : missing;
        };
        m_options.Grouping = number("tab_index", 0, 3);
        m_options.Format = number("pos_format", 0, 3);
        m_options.ViewBy = number("view_by", 0, 1);
        m_options.Period = number("period", -2, 6, m_options.Period);
        m_options.From = DateOfDay(number("date_1", 0, INT_MAX));
        m_options.To = DateOfDay(number("date_2", 0, INT_MAX));
        // The -1 stands for an editor that was never opened, which filterBox checks.
        m_custom = {number("custom_dlg_tab_index", 0, 2, -1), bool(number("custom_dlg_checked_only", 0, 1))};
        m_showChart = number("show_chart", 0, 1);
        m_nameWidth = number("name_width", 20, 2000, NameWidth);
        for (int dimension = hdEngines; dimension <= hdPages; ++dimension) {
            THistoryFilter &filter = m_options.Filters[dimension];
            const QString chosen = ValueFromCommaText(params, s_filters[dimension] + "_filter");
            const QStringList list = ValueFromCommaText(params, s_filters[dimension] + "_custom").split(u',');
            const QSet<QString> checked(list.begin(), list.end());
            if (chosen.toInt() == THistoryFilter::Custom)
                filter.Chosen = THistoryFilter::Custom;
            // Stored keys are compared with those of the names on offer, so an engine, keyword or
            // page that has gone from the history is dropped, and the choice keeps its default.
            for (const int id : filter.Names.keys()) {
                if (keyOf(dimension, id) == chosen)
                    filter.Chosen = id;
                if (checked.contains(keyOf(dimension, id)))
                    filter.Checked += id;
            }
        }
    }

    void writeParams() const
    {
        QString params;
        const std::pair<const char *, int> numbers[] = {{"tab_index", m_options.Grouping}, {"pos_format", m_options.Format},
            {"view_by", m_options.ViewBy}, {"period", m_options.Period}, {"custom_dlg_tab_index", m_custom.TabIndex},
            {"custom_dlg_checked_only", m_custom.CheckedOnly}, {"show_table", View().State().ShowTree}, {"show_chart", m_showChart},
            {"name_width", nameWidth()}};
        for (const auto &[name, value] : numbers)
            ValueToCommaText(params, name, QString::number(value));
        // An open end stays open.
        ValueToCommaText(params, "date_1", m_options.From == earliest() ? QString() : QString::number(DayNumber(m_options.From)));
        ValueToCommaText(params, "date_2", m_options.To.isValid() ? QString::number(DayNumber(m_options.To)) : QString());
        for (int dimension = hdEngines; dimension <= hdPages; ++dimension) {
            QStringList checked;
            for (const int id : m_options.Filters[dimension].Checked)
                checked += keyOf(dimension, id);
            // Stored in the same form that readParams compares with, so both must go through
            // keyOf.
            ValueToCommaText(params, s_filters[dimension] + "_filter", keyOf(dimension, m_options.Filters[dimension].Chosen));
            ValueToCommaText(params, s_filters[dimension] + "_custom", checked.join(u','));
        }
        reg_SetWide(m_key, "Params", params);
    }

    static inline const QStringList s_filters{"se", "phrase", "url"};
    TBaseForm &m_window;
    const TRankHistory &m_history;
    const QString m_key;
    THistoryOptions m_options;
    TCustomPhraseView m_custom;
    std::array<QComboBox *, 3> m_boxes{}; // by dimension
    bool m_showChart = false;
    int m_nameWidth = NameWidth; // until there are columns
    std::shared_ptr<const THistoryTable> m_table;
    int m_charts = 0; // that are open
    QWidget *m_pagesBar = nullptr;
};

} // namespace

// The data of a node is the index of its row, or of the first one below it.
void FillHistoryTree(TTree &tree, const THistoryTable &table, THistoryFiles::TParts parts)
{
    // By page the levels are page, group and values; otherwise group and values.
    const int valuesLevel = table.Options().ByPage() ? 2 : 1;
    // The lambdas hold the table by reference, so it has to exist as long as these columns do.
    std::vector<TColumn> columns{{.caption = table.FirstCaption(), .width = NameWidth, .fill = [=, &table](const TNode &node, TCell &cell) {
        const auto &row = table.Rows()[node.data];
        // Counts the levels above the rows of values: 2 is a page, 1 a group and 0 a row of
        // values, whichever grouping is chosen.
        const int above = valuesLevel - node.level();
        cell.text = above == 2 ? table.PageName(row) : above == 1 ? table.GroupName(row) : table.RowName(row);
        if (above == 2)
            cell.style = "link";
        if (above == 0 && parts.Charts)
            cell.pictures = {ColorToDib(table.LineColor(row))};
        if (above == 1 && parts.Charts) {
            cell.pictures = {zqStSkins::icon("main/view-chart")};
            cell.link = "chart";
            cell.toolTip = tr("Show/hide chart");
        }
    }}};
    // Measured once, from the largest values in the table, so that all columns of values are
    // equally wide unless a caption needs more.
    const int width = tree.fontMetrics().horizontalAdvance(valuesText(table.Most())) + 32;
    for (int column = 0; column < table.Columns().size(); ++column) {
        const auto fill = [=, &table](const TNode &node, TCell &cell) {
            if (node.level() != valuesLevel)
                return;
            const auto values = table.Values(table.Rows()[node.data], column);
            // A day without a scan leaves the cell empty, and its hint tells why.
            cell.text = values ? valuesText(*values) : QString();
            cell.toolTip = valuesHint(table.Options(), values);
        };
        const QString caption = table.Caption(column);
        columns.push_back({.caption = caption, .width = std::max(width, tree.fontMetrics().horizontalAdvance(caption) + 16), .align = Qt::AlignRight,
            .toolTip = table.Options().ViewBy ? QString() : FormatDateShort(table.Columns()[column]), .fill = fill, .id = QString::number(column),
            .sortable = false});
    }

    tree.Clear();
    tree.setColumns(std::move(columns));
    const TTree::TUpdate update(tree);
    TNode *page = tree.Root();
    for (int url = 0; const THistoryTable::TGroup group : table.Groups()) {
        // The offset of the group's first row in Rows(), which the nodes keep as their data.
        qintptr index = group.data() - table.Rows().constData();
        // A new page begins where the address differs from that of the group before, so the groups
        // of a page must follow each other. Page numbers start at 1 and differ from the initial 0;
        // where the number stays 0, no page is made and the groups hang from the root.
        if (std::exchange(url, group[0].Url) != group[0].Url) {
            page = tree.add({}, index);
            page->setOpen(true);
        }
        // The group and its first row share an index, as it is raised only after use. A group of 3
        // rows from row 5 on gets 5, and its children get 5, 6 and 7.
        TNode *node = page->add({}, index);
        for (size_t i = 0; parts.Tables && i < group.size(); ++i)
            node->add({}, index++);
        node->setOpen(true);
    }
}

void ShowAdvancedHistory(TBaseForm &window, const QString &ui, const TSelection &selection, const TRankHistory &history)
{
    THistoryDlg3(window, ui, selection, history).Go();
}

} // namespace Posicore
