/*
 * Holds each listed category's reports twice, below the favourites and below the category, and
 * lets a filter decide which rows are seen. A node's data is the report's index in the catalogue,
 * which must therefore outlive the list and keep its order. The user's choice runs through choose
 * to makeCurrent and then OnChosen, while FocusReport goes straight to makeCurrent and tells
 * nobody. m_isOurs marks changes made by the code itself, and m_isPressed holds a choice back
 * until the mouse button is up.
 */
#include "Pomvia/ReportList.h"
#include "platform/objects/Text.h"
#include "zqStSkins/Pictures.h"
#include <QKeyEvent>
#include <QScopedValueRollback>

using namespace Statcore;
using namespace zqStSkinTree;

namespace Pomvia {

TReportList::TReportList(const TCatalogue &catalogue) : m_catalogue(catalogue)
{
    setColumns({{.caption = tr("Reports"), .stretch = true}});
    setHeaderHidden(true);
    setAccessibleName(tr("Reports"));
    setExpandsOnDoubleClick(false);
    setIndentation(16);
    const auto addGroup = [this](const QString &name, const QString &hint) {
        // The -1 stands for no report; reportOf gives null for it.
        TNode *group = add({TCell{.text = name, .style = "bold", .toolTip = hint}}, -1);
        group->setCanFocus(false);
        return group;
    };
    const auto addReports = [this](TNode *group, const TOneCategory &category) {
        for (qintptr index = 0; const TOneReport &report : m_catalogue.Reports) {
            if (report.Category == category.Id) {
                const QList<QIcon> pictures(report.Hidden, zqStSkins::icon("main/filter"));
                m_reports.push_back(group->add({TCell{.text = report.Name, .pictures = pictures, .toolTip = report.Hint}}, index));
            }
            // Counts the reports of other categories too, so that the index stays the position in
            // the catalogue.
            ++index;
        }
    };
    m_favorites = addGroup(tr("Favorites"), tr("Reports you use most often"));
    m_favorites->add({TCell{.text = tr("Right-click a report to add it"), .style = "hint_text"}}, -1)->setCanFocus(false);
    // A report has its copy here even when it is no favourite, so a change of favourites needs
    // just a new filter. These nodes come first in m_reports, which must follow the rows from the
    // top for the arrow keys.
    for (const TOneCategory &category : catalogue.Categories)
        addReports(m_favorites, category);
    for (const TOneCategory &category : catalogue.Categories)
        addReports(addGroup(category.Name, category.Hint), category);
    ShowFavoriteCopies();

    connect(this, &TTree::OnNodeFocus, this, [this](TNode *node) {
        if (!m_isOurs && !m_isPressed)
            choose(node);
    });
    connect(this, &TTree::OnNodeClick, this, [this](TNode *node) {
        if (node && !node->parent() && node != m_favorites)
            node->setOpen(!node->isOpen());
    });
    connect(this, &TTree::expanded, this, [this](const QModelIndex &index) {
        closeOthers(Items().node(index));
        // Brings the last report into view and then the heading, which wins if the category is
        // higher than the window.
        if (const int count = model()->rowCount(index); count && !m_isOurs)
            scrollTo(model()->index(count - 1, 0, index)), scrollTo(index);
    });
}

const TOneReport *TReportList::reportOf(const TNode *node) const
{
    return node && node->parent() && node->data >= 0 ? &m_catalogue.Reports[size_t(node->data)] : nullptr;
}

bool TReportList::isListed(const TNode &node) const
{
    const TOneReport *report = reportOf(&node);
    if (!report)
        return std::ranges::none_of(m_catalogue.Reports, &TOneReport::IsFavorite); // the hint
    // A favourite is listed even if hidden. In its category a hidden report is listed only while
    // it is current.
    return node.parent() == m_favorites ? report->IsFavorite : !report->Hidden || &node == m_current;
}

void TReportList::ShowFavoriteCopies()
{
    // The rollback restores the former value, not false, so a call from makeCurrent leaves its
    // mark in place.
    const QScopedValueRollback ours(m_isOurs, true);
    Items().setFilter([this](const TNode &node) { return isListed(node); });
    m_favorites->setOpen(true);
}

void TReportList::closeOthers(const TNode *opened)
{
    const QScopedValueRollback ours(m_isOurs, true);
    for (TNode *category : Root()->children()) {
        // The current report's category stays open beside the one just opened; with null, it and
        // the favourites are what remains.
        if (category != opened && category != m_favorites && (!m_current || category != m_current->parent()))
            category->setOpen(false);
    }
}

void TReportList::makeCurrent(TNode *node)
{
    const QScopedValueRollback ours(m_isOurs, true);
    // m_current has to change before the filter runs, since isListed compares with it: a hidden
    // report appears as it becomes current and goes when it is left. The node must be a report's.
    const TOneReport *left = reportOf(std::exchange(m_current, node));
    if (reportOf(node)->Hidden || (left && left->Hidden))
        ShowFavoriteCopies();
    closeOthers(nullptr);
    SetNodeFocused(node);
}

void TReportList::choose(TNode *node)
{
    // Nodes are compared, not reports, so going from a favourite to its copy in the category
    // counts as a choice. Null and headings are ignored, and callers may pass whatever has the
    // focus.
    if (!reportOf(node) || node == m_current)
        return;
    makeCurrent(node);
    OnChosen(*reportOf(node));
}

// Choosing a report closes a category or hides a report. That waits for the click's end: else another row would slide under the pointer.
void TReportList::mousePressEvent(QMouseEvent *event)
{
    m_isPressed = true;
    TTree::mousePressEvent(event);
}

void TReportList::contextMenuEvent(QContextMenuEvent *event)
{
    // Must be found out before choose, which can move the rows under the pointer.
    const bool onReport = event->reason() == QContextMenuEvent::Keyboard || reportOf(Items().node(indexAt(event->pos())));
    m_isPressed = false; // the menu gets the release
    choose(GetNodeFocused());
    // The row may have moved, so the base class gets its present centre, while the menu still
    // opens at the global position of the click.
    QContextMenuEvent atCurrent(event->reason(), visualRect(currentIndex()).center(), event->globalPos());
    if (onReport)
        TTree::contextMenuEvent(&atCurrent);
}

void TReportList::mouseReleaseEvent(QMouseEvent *event)
{
    TTree::mouseReleaseEvent(event);
    m_isPressed = false;
    choose(GetNodeFocused());
}

void TReportList::FocusReport(const TOneReport &report, Place place)
{
    const bool asFavorite = place == Anywhere && report.IsFavorite;
    for (TNode *node : m_reports) {
        // Of a report's two nodes just one fits: the favourite's copy if it is a favourite and any
        // place will do, else that in the category.
        if (reportOf(node) == &report && (node->parent() == m_favorites) == asFavorite)
            makeCurrent(node);
    }
}

// Categories can't have the focus, so the arrows lead on into the closed ones.
void TReportList::keyPressEvent(QKeyEvent *event)
{
    const int step = event->key() == Qt::Key_Down ? 1 : event->key() == Qt::Key_Up ? -1 : 0;
    // Some platforms set the keypad modifier for plain arrows, so it doesn't count as one.
    if (!step || event->modifiers() & ~Qt::KeypadModifier)
        return TTree::keyPressEvent(event);
    // Passes over rows that aren't listed and stops at either end without wrapping. Focusing the
    // row found then chooses it through OnNodeFocus, even in a closed category.
    for (auto place = std::ranges::find(m_reports, m_current) - m_reports.begin() + step; place >= 0 && place < std::ssize(m_reports); place += step) {
        if (isListed(*m_reports[size_t(place)]))
            return SetNodeFocused(m_reports[size_t(place)]);
    }
}

} // namespace Pomvia
