/*
 * Pairs a tree with a stack of pages: each item holds the index of its page under Qt::UserRole,
 * and a change of the current item shows that page. All ways to a page, by click, open() or
 * openPageOf(), therefore go through the tree's current item.
 */
#include "zqVaxoNav/SettingsPages.h"
#include <QTreeWidget>

namespace zqVaxoNav {

using namespace zqStSkinCtrls;

TSettingsPages::TSettingsPages(QWidget *parent)
    : QWidget(parent), m_tree(named("NavTree", new QTreeWidget)), m_pages(named("Pages", new QStackedWidget))
{
    m_tree->setAccessibleName(tr("Pages"));
    m_tree->setHeaderHidden(true);
    m_tree->setRootIsDecorated(false);
    m_tree->setItemsExpandable(false);
    m_tree->setFixedWidth(184);
    setLayout(fill(row({m_tree, space(8), grow(m_pages)})));
    setFocusProxy(m_tree);
    connect(m_tree, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem *item) {
        // There is no current item once the tree is emptied.
        if (!item)
            return;
        m_pages->setCurrentIndex(item->data(0, Qt::UserRole).toInt());
        // Help belongs to the tree as a whole, so the property changes with the item; an item
        // without one clears it.
        m_tree->setProperty("helpContext", item->data(0, HelpContext));
    });
}

QTreeWidgetItem *TSettingsPages::add(const QString &name, QLayout *page, QTreeWidgetItem *above)
{
    auto *item = above ? new QTreeWidgetItem(above, {name}) : new QTreeWidgetItem(m_tree, {name});
    QScrollArea *area = scrolling(page, {});
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    // The stored index stays right because pages are only appended, or removed all together by
    // clear().
    item->setData(0, Qt::UserRole, m_pages->addWidget(area));
    m_tree->expandAll();
    // Has to follow setData: the change of item reads the page's index at once.
    if (!m_tree->currentItem())
        m_tree->setCurrentItem(item);
    return item;
}

QTreeWidgetItem *TSettingsPages::addOverview(const QString &name, const QList<LayoutItem> &texts)
{
    QTreeWidgetItem *item = add(name, column(QList<LayoutItem>{text(name, "dialog_header_text")} << texts << stretch));
    QFont bold = item->font(0);
    bold.setBold(true);
    item->setFont(0, bold);
    return item;
}

void TSettingsPages::clear()
{
    m_tree->clear();
    // A deleted page leaves the stack by itself, so the count falls to 0.
    while (m_pages->count())
        delete m_pages->widget(0);
}

void TSettingsPages::open(const QString &name)
{
    // Compares without regard to case, at all levels. The first match wins; without one the page
    // stays.
    if (QTreeWidgetItem *item = m_tree->findItems(name, Qt::MatchFixedString | Qt::MatchRecursive).value(0))
        m_tree->setCurrentItem(item);
}

void TSettingsPages::openPageOf(const QWidget *control)
{
    for (QTreeWidgetItemIterator item(m_tree); *item; ++item) {
        // The item's widget is the scroll area around the page, so a control at any depth in it is
        // found.
        if (m_pages->widget((*item)->data(0, Qt::UserRole).toInt())->isAncestorOf(control))
            return m_tree->setCurrentItem(*item);
    }
}

} // namespace zqVaxoNav
