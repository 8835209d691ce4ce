#include "Settingshub/uGenSetBox.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "framework/contracts/Hubcfg.h"
#include "core/Corebase.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqBase/Updates.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QTreeWidget>

namespace Settingshub {

using namespace zqStSkinCtrls;

constexpr int WM_SETTINGSPAGE = 3013; // lParam: the page's name, a QString
constexpr int HelpContextRole = Qt::UserRole + 1;

TGenSettingsBox::TGenSettingsBox(QWidget *parent)
    : QWidget(parent), m_tree(named("NavTree", new QTreeWidget)), m_pages(named("Pages", new QStackedWidget))
{
    setProperty("helpContext", 25000);
    m_tree->setHeaderHidden(true);
    m_tree->setRootIsDecorated(false);
    m_tree->setItemsExpandable(false);
    m_tree->setFixedWidth(184);
    auto *layout = row({m_tree, grow(m_pages)});
    layout->setContentsMargins({});
    layout->setSpacing(16);
    setLayout(layout);
    connect(m_tree, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem *item) {
        if (!item)
            return;
        m_pages->setCurrentIndex(item->data(0, Qt::UserRole).toInt());
        m_tree->setProperty("helpContext", item->data(0, HelpContextRole)); // the focus stays in the tree
    });
    platform::handleMessages(this, [this](const platform::Message &message) -> std::optional<qintptr> {
        if (message.id != WM_SETTINGSPAGE || !message.lParam)
            return {};
        Open(*reinterpret_cast<const QString *>(message.lParam));
        return 1;
    });
}

QTreeWidgetItem *TGenSettingsBox::add(const QString &name, QWidget *page, QTreeWidgetItem *group)
{
    auto *item = new QTreeWidgetItem({name});
    group ? group->addChild(item) : m_tree->addTopLevelItem(item);
    page->setObjectName(name.toLower().replace(u' ', u'_'));
    page->layout()->setContentsMargins({});
    auto *area = scrolling(column({grow(page)})); // the dialog may be low
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAsNeeded);
    area->widget()->layout()->setContentsMargins({});
    item->setData(0, Qt::UserRole, m_pages->addWidget(area));
    item->setData(0, HelpContextRole, page->property("helpContext"));
    if (auto *settings = dynamic_cast<TSettingsPage *>(page))
        m_settings += settings;
    return item;
}

QTreeWidgetItem *TGenSettingsBox::addGroup(const QString &name, const QList<QLabel *> &texts)
{
    QList<LayoutItem> lines{text(name, "dialog_header_text")};
    for (QLabel *each : texts)
        lines += each;
    QTreeWidgetItem *item = add(name, panel(column(lines << stretch)));
    QFont font = item->font(0);
    font.setBold(true);
    item->setFont(0, font);
    return item;
}

void TGenSettingsBox::LoadSettings()
{
    m_tree->clear();
    m_settings.clear();
    while (m_pages->count())
        delete m_pages->widget(0);

    auto *connections = addGroup(tr("Connections"), {
        text(tr("How Sorvane reaches the Internet, and the e-mail accounts that it sends reports and letters with."))});
    add(tr("General"), NewLimitsPage(), connections);
    add(tr("HTTP"), NewHttpPage(), connections);
    add(tr("Proxy"), NewProxyPage(), connections);
    const QList<TSettingsPage *> connectionPages = m_settings;
    add(tr("Mail transfer"), NewMailPage(), connections);
    add(tr("Connection test"), NewConnectionTestPage(connectionPages), connections);

    auto *reports = addGroup(tr("Reports"), {
        text(tr("Your own logo, header and footer, the color scheme and the language of the reports that you export and send.")),
        text(tr("Any changes you have made to Logo, Header and Footer will only be reflected in newly-generated reports."),
             "red")});
    add(tr("Logo"), NewLogoPage(), reports);
    add(tr("Header"), NewHeaderPage(), reports);
    add(tr("Footer"), NewFooterPage(), reports);
    add(tr("Color scheme"), NewColorSchemePage(), reports);
    add(tr("Language"), NewLanguagePage(), reports);

    if (zqBase::TakesUpdates()) {
        auto *updates = addGroup(tr("Automatic updates"), {
            text(tr("Search engines change their pages often. The Knowledge Base holds the rules by which Sorvane reads them."))});
        if (zqBase::TakesProgramUpdates())
            add(tr("Software"), NewSoftwarePage(), updates);
        add(tr("Knowledge base"), NewKnowledgeBasePage(), updates);
    }
    auto *vaultry = addGroup(tr("Vaultry"), {
        text(tr("Where backups of your projects go, when they are made, and what happens to the data files after a crash."))});
    add(tr("Backup directory"), NewBackupDirectoryPage(), vaultry);
    add(tr("Automatic backup"), NewAutomaticBackupPage(), vaultry);
    add(tr("Emergency repair"), NewEmergencyRepairPage(), vaultry);
    auto *miscellaneous = addGroup(tr("Miscellaneous"), {
        text(tr("Sounds, how long notifications are kept, and what Sorvane does when it starts, when you close it and when you export "
                "a report."))});
    add(tr("Sound notifications"), NewSoundPage(), miscellaneous);
    add(tr("Notification history"), NewNotificationPage(), miscellaneous);
    add(tr("Other"), NewOtherPage(), miscellaneous);

    m_tree->expandAll();
    m_tree->setCurrentItem(m_tree->topLevelItem(0));
}

void TGenSettingsBox::SaveSettings()
{
    for (TSettingsPage *page : std::as_const(m_settings)) {
        if (!page->MayBeSaved()) {
            Open(page->objectName().replace(u'_', u' '));
            throw Abort();
        }
    }
    for (TSettingsPage *page : std::as_const(m_settings))
        page->Save();
    TellChangedSettings();
}

void TellChangedSettings()
{
    const auto options = Crawlcfg::ConfigManager()->GetRoot();
    options->Flush();
    options->Load(); // what went straight into the registry
    core::EventManager()->Channel("hubcfg::changes")->Post({}, Hubcfg::GeneralChange);
}

void TGenSettingsBox::Open(const QString &page)
{
    const auto found = m_tree->findItems(page, Qt::MatchFixedString | Qt::MatchRecursive);
    if (!found.isEmpty())
        m_tree->setCurrentItem(found[0]);
}

} // namespace Settingshub
