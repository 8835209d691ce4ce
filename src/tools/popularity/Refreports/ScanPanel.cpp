/*
 * Shows how far a running scan is, in a flat tree with a row for each query target, domain or
 * linking page. Begin() ends the former stage, lets one of three methods set the title, the status
 * line and the columns, and starts a timer that repaints the cells. The cells hold no state of
 * their own: at each repaint they ask the scan, or the list of pages last taken from it. End()
 * stores the widths and order of columns under the stage's name, which is why it must run before
 * the columns change.
 */
#include "Refreports/ScanPanel.h"
#include "JXSECmn/Projects.h"
#include "JXSEDlg/TreeCommon.h"
#include "Refreports/LinkReport.h"
#include "zqStSkinCtrls/Layouts.h"

using namespace JXSECmn;
using namespace JXSEDlg;
using namespace Refcore;
using namespace zqStSkinCtrls;
using zqStSkinTree::TColumn;

namespace Refreports {

// A finished item gets its own text and picture; other states look as they do in the reports.
// Without a state the cell is left as it is.
static void fillState(TCell &cell, std::optional<JXSEJobCmn::TSETaskState> state)
{
    if (state == JXSEJobCmn::tsDone)
        cell = {.text = TScanPanel::tr("Done"), .pictures = {ChangeImage(ciFound)}};
    else if (state)
        FillScanStateCell(cell, *state);
}

TScanPanel::TScanPanel(const std::shared_ptr<const TDezariScan> &scan)
    : m_scan(scan), m_tree(named("ScanProgressVTree", new TTree)), m_status(named("ScanStatusTBXStatusBar", styled("gray_text", new QLabel)))
{
    skinned("plain", named("boxProgress", this));
    m_tree->setFrameShape(QFrame::NoFrame);
    m_tree->setIndentation(0);
    m_status->setMargin(4);
    setLayout(fill(column({grow(m_tree), m_status}, 0)));
    connect(&m_refresh, &QTimer::timeout, this, [this] { // a scan tells of thousands of pages a second
        // Taken once for each tick, so that one repaint doesn't fetch the list anew for every
        // cell.
        m_pages = m_scan->Items(TScanItem::Page);
        m_tree->repaintCells();
    });
}

void TScanPanel::Begin()
{
    // Must come first: the columns of the former stage are saved under its name before m_layout
    // gets the next one.
    End();
    std::vector<TColumn> columns;
    // The method called also sets the title and m_layout, which the lines below read.
    const int rows = !m_scan->IsSecondPhase() ? addQueries(columns) : m_scan->Record().ReportCode == scanLinkTexts ? addPages(columns) : addRanks(columns);
    m_tree->setAccessibleName(title());
    m_tree->setColumns(std::move(columns));
    m_tree->addRows(rows);
    if (!m_scan->IsSecondPhase()) // the others come sorted
        m_tree->Sort(0);
    SetTreeColumnsSettings(*m_tree, ReadDataStoreStr(m_layout));
    m_refresh.start(250);
}

void TScanPanel::End()
{
    m_refresh.stop();
    // The name is emptied as it is used, so a second End() writes nothing. The settings have to be
    // read before the tree is cleared.
    if (!m_layout.isEmpty())
        WriteDataStoreStr(std::exchange(m_layout, {}), GetTreeColumnsSettings(*m_tree));
    m_tree->Clear();
    m_pages.clear();
}

int TScanPanel::addQueries(std::vector<TColumn> &columns)
{
    const TDezariScanRecord &record = m_scan->Record();
    const QList<int> ids = record.PhraseIds;
    // If the record has no engines but the sources of links, there are no ranks to be asked for,
    // and the title mentions no second stage.
    const bool ofCompetitors = IsOfCompetitors(record.ReportCode), isOnlyStage = ofCompetitors && record.SeIds == record.LinkSourceIds();
    setTitle(isOnlyStage ? tr("Search engines scanning") : tr("Search engines scanning (stage 1 of 2)"));
    m_layout = "ScanSEProgressTree";
    m_status->setText((ofCompetitors ? tr(" Search engines: %1. URLs: %2.") : tr(" Search engines: %1. Pages: %2.")).arg(record.LinkSourceIds().size()).arg(ids.size()));
    // row.data is an index into `ids`, which each column copies, so the rows stay right after
    // sorting.
    columns.push_back({.caption = ofCompetitors ? tr("URL") : tr("Page"), .width = 300,
                       .fill = [ids, painter = PhraseDraw(record)](const TNode &row, TCell &cell) { painter->FillCell(ids[row.data], cell); }});
    for (const TJXSEDescription &engine : ShownEngines(record)) {
        if (!SeIsRank(engine.Id))
            columns.push_back({.caption = engine.Name, .fill = [this, ids, se = engine.Id](const TNode &row, TCell &cell) { fillState(cell, m_scan->QueryState(se, ids[row.data])); }});
    }
    return int(ids.size());
}

int TScanPanel::addRanks(std::vector<TColumn> &columns)
{
    QStringList domains;
    QSet<int> engines;
    // The items are pairs of engine and domain; rows and columns are the distinct values of each.
    for (const TScanItem &item : m_scan->Items(TScanItem::Rank)) {
        domains += item.Text;
        engines += item.Key.SeId;
    }
    // Keeps the first of equal domains: {a, b, a} becomes two rows, a and b.
    domains.removeDuplicates();
    setTitle(tr("Rank scanning (stage 2 of 2)"));
    m_layout = "ScanRanksProgressTree";
    m_status->setText(tr(" Search engines: %1. URLs: %2.").arg(engines.size()).arg(domains.size()));
    columns.push_back({.caption = tr("URL"), .width = 300, .fill = [domains](const TNode &row, TCell &cell) { cell.text = domains[row.data]; }});
    for (const TJXSEDescription &engine : ShownEngines(m_scan->Record())) {
        // Only engines that have rank items in this scan get a column.
        if (engines.contains(engine.Id))
            columns.push_back({.caption = engine.Name, .fill = [this, domains, se = engine.Id](const TNode &row, TCell &cell) { fillState(cell, m_scan->RankState(se, domains[row.data])); }});
    }
    return int(domains.size());
}

int TScanPanel::addPages(std::vector<TColumn> &columns)
{
    // Filled here already, as the first tick comes later and the number of rows is taken from it.
    m_pages = m_scan->Items(TScanItem::Page);
    setTitle(tr("Pages scanning (stage 2 of 2)"));
    m_layout = "ScanPageProgressTree";
    m_status->setText(tr(" Pages: %1.").arg(m_pages.size()));
    // The timer replaces the list under the same rows, so it is read by index at each repaint.
    // value() gives an empty item if the index is past the end.
    columns = {{.caption = tr("Page"), .width = 460, .fill = [this](const TNode &row, TCell &cell) { FillAddress(cell, m_pages.value(row.data).Text, true); }},
               {.caption = tr("Status"), .fill = [this](const TNode &row, TCell &cell) { fillState(cell, m_pages.value(row.data).State); }}};
    return int(m_pages.size());
}

} // namespace Refreports
