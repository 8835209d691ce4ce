#include "zqdlgs/SettingsPages.h"
#include "platform/threads/Messages.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QTreeWidget>

namespace zqdlgs {

using namespace zqStSkinCtrls;

constexpr int WM_SHOWSETTINGSPAGE = 3013; // lParam: the page's name, a QString

TSettingsPages::TSettingsPages(QWidget *parent, QWidget *belowNames)
    : QWidget(parent), m_tree(named("NavTree", new QTreeWidget)), m_pages(named("Pages", new QStackedWidget))
{
    m_tree->setHeaderHidden(true);
    m_tree->setRootIsDecorated(false);
    m_tree->setItemsExpandable(false);
    m_tree->setFixedWidth(184);
    QVBoxLayout *names = column({grow(m_tree)});
    if (belowNames)
        names->addWidget(belowNames);
    setLayout(row({names, space(8), grow(m_pages)}));
    layout()->setContentsMargins({});
    connect(m_tree, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem *item) {
        if (item)
            m_pages->setCurrentIndex(item->data(0, Qt::UserRole).toInt());
    });
    platform::handleMessages(this, [this](const platform::Message &message) -> std::optional<qintptr> {
        if (message.id != WM_SHOWSETTINGSPAGE || !message.lParam)
            return {};
        for (auto *item : m_tree->findItems(*reinterpret_cast<const QString *>(message.lParam), Qt::MatchFixedString | Qt::MatchRecursive))
            m_tree->setCurrentItem(item);
        return 1;
    });
}

void TSettingsPages::add(const QString &name, QLayout *page)
{
    QTreeWidgetItem *first = m_tree->topLevelItem(0);
    auto *item = first ? new QTreeWidgetItem(first, {name}) : new QTreeWidgetItem(m_tree, {name});
    QScrollArea *area = scrolling(page);
    area->widget()->layout()->setContentsMargins({});
    item->setData(0, Qt::UserRole, m_pages->addWidget(area));
    m_tree->expandAll();
    if (first)
        return;
    QFont bold = item->font(0);
    bold.setBold(true);
    item->setFont(0, bold);
    m_tree->setCurrentItem(item);
}

void TSettingsPages::clear()
{
    m_tree->clear();
    while (m_pages->count())
        delete m_pages->widget(0);
}

} // namespace zqdlgs
