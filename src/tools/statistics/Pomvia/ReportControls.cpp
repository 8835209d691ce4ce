/*
 * Keeps a line of controls and the shared view's configuration in step, in both directions. A
 * control first writes the user's choice into the view and then calls one of the On... functions,
 * so these must be set before the user can act: calling an empty one throws. Show goes the other
 * way and copies the report and configuration into the controls. The batch count and size are
 * remembered between calls, so that the user can still move on while a batch is being fetched.
 */
#include "Pomvia/ReportControls.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QActionGroup>
#include <QMenu>

using namespace Statcore;
using namespace zqStSkinCtrls;

namespace Pomvia {
namespace {

// The buddy only ties the caption to a control. To be laid out it must be among the items too,
// which are taken by value so that the label can be put before them.
QWidget *labelled(const QString &caption, QWidget *buddy, QList<LayoutItem> items)
{
    auto *label = new QLabel(caption);
    label->setBuddy(buddy);
    items.prepend(label);
    QHBoxLayout *line = fill(row(items));
    line->setSpacing(4);
    return panel(line);
}

QToolButton *areaButton(const QString &text, const QString &picture, const QString &hint, Action action)
{
    QToolButton *made = toolButton(picture, hint, std::move(action));
    made->setText(text);
    made->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    made->setCheckable(true);
    return made;
}

// Batches count from 0 but lines from 1: batch 2 of size 100 gives 201-300. The range is that of a
// full batch, for the last one too. The 64-bit product can pass what an int holds.
QString linesText(qint64 batch, qint64 size)
{
    return tr("Line %1-%2").arg(batch * size + 1).arg((batch + 1) * size);
}

} // namespace

TReportControls::TReportControls(TStatView &view, QWidget *history) : m_view(view)
{
    m_campaigns = named("CampaignsAction", button(tr("Campaigns"), [this] { OnCampaigns(); }, "pomvia/campaign-types"));
    m_batchPanel = named("BatchPanel", makeBatchPanel());
    m_ratios = named("Ratios", viewSwitch({QString(), QString()}));
    connect(m_ratios, &ViewSwitch::changed, this, [this](int index) {
        // The buttons count from 0 and the ratios from 1, as in HasRatio.
        m_view.ChooseRatio(index + 1);
        OnOtherData();
    });
    m_ratioPanel = named("RatioPanel", labelled(tr("Show"), m_ratios, {m_ratios}));
    m_transactions = named("GroupComboBox", new QComboBox);
    // With the policy below, this length sets the width; otherwise the longest transaction name
    // would widen the whole line.
    m_transactions->setMinimumContentsLength(14);
    m_transactions->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    // Qt emits activated only for a choice by the user, so refilling the box in Show doesn't ask
    // for data again.
    connect(m_transactions, &QComboBox::activated, this, [this] {
        m_view.ChooseTransaction(m_transactions->currentData().toInt());
        OnOtherData();
    });
    m_transactionPanel = named("TransactionPanel", labelled(tr("For"), m_transactions, {m_transactions}));
    m_table = named("ShowTableAction", areaButton(tr("Table"), "main/view-table", tr("Show/hide table"), [this] { switchAreas(); }));
    m_chart = named("ShowChartAction", areaButton(tr("Chart"), "main/view-chart", tr("Show/hide chart"), [this] { switchAreas(); }));
    m_chartKind = named("GraphTypeTBXButton", toolButton({}, tr("Chart type")));
    m_chartKind->setToolButtonStyle(Qt::ToolButtonTextOnly);
    m_chartKind->setMenu(makeChartMenu());
    m_chartKind->setPopupMode(QToolButton::InstantPopup);
    setLayout(row({history, m_campaigns, m_batchPanel, stretch, m_ratioPanel, m_transactionPanel, m_table, m_chart, m_chartKind}));
    // Must follow setLayout, before which layout() is null.
    layout()->setContentsMargins(8, 6, 8, 6);
    setMinimumHeight(42); // with and without the higher controls
}

QWidget *TReportControls::makeBatchPanel()
{
    // The target is a function called at the click, not a number taken now: Previous and Next have
    // to start from the batch that is current then, and Last from the count known then.
    const auto step = [this](const char *name, const char *picture, const QString &text, auto target) {
        return named(name, toolButton(picture, text, [=, this] { selectBatch(target()); }));
    };
    m_first = step("FirstAction", "main/navigate/first", tr("First"), [] { return 0; });
    m_previous = step("PrevAction", "main/navigate/previos", tr("Previous"), [this] { return m_view.Config.Batch - 1; });
    auto *menu = named("SelectBatchTBXPopupMenu", new QMenu);
    connect(menu, &QMenu::aboutToShow, this, &TReportControls::fillBatchMenu);
    m_selectBatch = named("SelectAction", menuButton({}, menu));
    m_selectBatch->setToolTip(tr("Show records"));
    m_next = step("NextAction", "main/navigate/next", tr("Next"), [this] { return m_view.Config.Batch + 1; });
    m_last = step("LastAction", "main/navigate/last", tr("Last"), [this] { return m_batchCount - 1; });
    return labelled(tr("Batch"), m_selectBatch, {m_first, m_previous, m_selectBatch, m_next, m_last});
}

// The kinds must be added in the order of the values of TChartKind, since Show takes an action's
// position in m_kinds for its kind. Another order would check and name the wrong chart.
QMenu *TReportControls::makeChartMenu()
{
    auto *menu = named("GraphTypeTBXPopupMenu", new QMenu(this));
    m_kinds = new QActionGroup(menu);
    const auto add = [this](QMenu *to, const char *name, const QString &text, TChartKind kind) {
        QAction *action = named(name, to->addAction(text, this, [this, kind] {
            m_view.Config.ChartKind = kind;
            // The group is exclusive and Qt checks an action before it reports the trigger, so the
            // checked action is already the one just chosen.
            m_chartKind->setText(m_kinds->checkedAction()->text());
            OnOtherChart();
        }));
        m_kinds->addAction(action)->setCheckable(true);
    };
    add(menu, "GraphLineBarAction", tr("Trends"), Trends);
    QMenu *period = menu->addMenu(tr("Period summary")), *summary = menu->addMenu(tr("Summary"));
    add(period, "GraphPieAction", tr("Pie"), PeriodPie);
    add(period, "GraphBarAction", tr("Bar"), PeriodBar);
    add(summary, "GraphPieSummaryAction", tr("Pie"), SummaryPie);
    add(summary, "GraphBarSummaryAction", tr("Bar"), SummaryBar);
    // The submenus' own actions aren't in the group, so their marks are set by hand whenever the
    // menu opens. Each is enabled as its first action is, and checked if it holds the chosen kind.
    connect(menu, &QMenu::aboutToShow, this, [=, this] {
        for (QMenu *part : {period, summary}) {
            part->setEnabled(part->actions().first()->isEnabled());
            part->menuAction()->setCheckable(true);
            part->menuAction()->setChecked(part->actions().contains(m_kinds->checkedAction()));
        }
    });
    return menu;
}

void TReportControls::Show(const TShownReport *shown)
{
    const TOneReport &report = m_view.Report();
    const TReportConfig &config = m_view.Config;
    m_campaigns->setVisible(report.Budget);
    m_batchPanel->setVisible(report.ByBatch);
    showBatches(shown);

    // Setting the current ratio must not come back as a choice of the user, which would ask for
    // the data again from within Show.
    const QSignalBlocker ours(m_ratios);
    m_ratioPanel->setVisible(report.RatioButtons);
    m_ratios->button(0)->setText(report.RatioNames.section(u',', 0, 0));
    // Takes all that follows the first comma: "A,B,C" gives the buttons "A" and "B,C".
    m_ratios->button(1)->setText(report.RatioNames.section(u',', 1));
    for (const int number : {1, 2})
        m_ratios->button(number - 1)->setEnabled(report.HasRatio(number));
    m_ratios->setCurrent(config.Ratio2);

    m_transactionPanel->setVisible(report.Transactions);
    m_transactions->clear();
    for (const auto &[id, name] : m_view.TransactionChoices())
        m_transactions->addItem(name, id);
    // For a transaction that isn't among the choices, findData gives -1 and the box shows none.
    m_transactions->setCurrentIndex(m_transactions->findData(config.Transaction));
    m_transactions->setEnabled(m_transactions->count());

    m_table->setEnabled(shown);
    // Without a report both buttons look switched off, but the configuration keeps the user's
    // choice for the next one.
    m_table->setChecked(shown && config.TableOn);
    m_chart->setEnabled(shown && report.Graph);
    m_chart->setChecked(shown && config.ChartOn);
    // The kind counts along with the actions and goes up only in the second use, after Offers has
    // read it.
    for (int kind = 0; QAction *action : m_kinds->actions()) {
        action->setEnabled(report.Offers(kind));
        action->setChecked(kind++ == config.ChartKind);
    }
    m_chartKind->setText(m_kinds->actions()[config.ChartKind]->text());
    m_chartKind->setVisible(report.Graph);
    m_chartKind->setEnabled(m_chart->isChecked());
}

void TReportControls::showBatches(const TShownReport *shown)
{
    const qint64 batch = m_view.Config.Batch;
    // While a further batch is on its way or has failed, the others stay within reach.
    if (shown || !batch) {
        // With no report at batch 0 the count falls back to 1, so no arrow is enabled. At batch 3
        // of 10 the old count stays, and Next still leads to batch 4.
        m_batchCount = shown ? shown->BatchCount() : 1;
        m_batchSize = shown ? shown->BatchSize : 1;
    }
    const QString size = u' ' + QString::number(m_batchSize);
    const QString showing = !shown ? QString() : u'\n' + shown->LinesText(batch);
    const auto offer = [](QToolButton *button, bool possible, const QString &hint) {
        button->setEnabled(possible);
        button->setToolTip(possible ? hint : QString());
    };
    offer(m_first, batch > 0, tr("First") + size);
    offer(m_previous, batch > 0, tr("Previous") + size + showing);
    offer(m_next, batch + 1 < m_batchCount, tr("Next") + size + showing);
    offer(m_last, batch + 1 < m_batchCount, tr("Last") + size);
    m_selectBatch->setEnabled(m_batchCount > 1);
    // A further batch can be named before it arrives, from the remembered size; at batch 0 without
    // a report there is no size to go by.
    m_selectBatch->setText(shown || batch ? linesText(batch, m_batchSize) : tr("Lines"));
}

void TReportControls::fillBatchMenu()
{
    constexpr int mostAround = 500; // a menu can't hold millions
    QMenu *menu = m_selectBatch->menu();
    menu->clear();
    const int current = m_view.Config.Batch;
    // From batch 700 the menu offers 200 to 1200, at most 1001 items. The upper bound is tested by
    // subtraction, as current + mostAround could overflow near the largest int.
    for (int batch = std::max(0, current - mostAround); batch < m_batchCount && batch - mostAround <= current; ++batch) {
        QAction *item = menu->addAction(linesText(batch, m_batchSize), this, [this, batch] { selectBatch(batch); });
        item->setCheckable(true);
        item->setChecked(batch == current);
    }
}

// The batch isn't checked here: callers must offer only those from 0 to m_batchCount - 1, which
// the disabled arrows and the menu's loop see to.
void TReportControls::selectBatch(int batch)
{
    m_view.Config.Batch = batch;
    OnOtherData();
}

void TReportControls::switchAreas()
{
    TReportConfig &config = m_view.Config;
    config.ChartOn = m_chart->isChecked();
    // One area has to stay on. Switching off the chart when it is alone brings up the table;
    // switching off the table when it is alone has no effect, as the button is checked again
    // below.
    config.TableOn = m_table->isChecked() || !config.ChartOn;
    m_table->setChecked(config.TableOn);
    m_chartKind->setEnabled(config.ChartOn);
    OnOtherAreas();
}

} // namespace Pomvia
