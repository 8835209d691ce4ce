/*
 * Builds the tree of settings pages and saves them together. LoadSettings creates all pages anew
 * under their groups, and add notes each one in m_settings, the list that SaveSettings goes
 * through. Saving first asks every page, then saves them in the order in which they were added,
 * and at last TellChangedSettings brings the configuration up to date and announces the change.
 */
#include "Settingshub/uGenSetBox.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "framework/contracts/Hubcfg.h"
#include "core/Corebase.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqBase/Updates.h"
#include <QTreeWidget>

namespace Settingshub {

using namespace zqStSkinCtrls;

TGenSettingsBox::TGenSettingsBox(QWidget *parent) : TSettingsPages(parent)
{
    setProperty("helpContext", 25000);
}

// Puts the page into the tree under its group and into m_settings; a page left out of that list
// would be shown but never saved.
void TGenSettingsBox::add(const QString &name, TSettingsPage *page, QTreeWidgetItem *group, int helpContext)
{
    // Made from the translated caption, so it differs between languages; "Color scheme" becomes
    // color_scheme.
    page->setObjectName(name.toLower().replace(u' ', u'_'));
    // The help number is set on the page and below on its tree item too.
    page->setProperty("helpContext", helpContext);
    fill(page->layout());
    TSettingsPages::add(name, column({grow(page)}), group)->setData(0, HelpContext, helpContext);
    m_settings += page;
}

void TGenSettingsBox::LoadSettings()
{
    clear();
    // The list holds plain pointers to the pages of the last loading, so it must be emptied
    // together with the tree.
    m_settings.clear();

    auto *connections = addOverview(tr("Connections"), {
        text(tr("How Sorvane reaches the Internet, and the e-mail accounts that it sends reports and letters with."))});
    add(tr("General"), NewLimitsPage(), connections, 25001);
    add(tr("HTTP"), NewHttpPage(), connections, 25001);
    add(tr("Proxy"), NewProxyPage(), connections, 25001);
    // A copy taken at this point, so it holds just General, HTTP and Proxy. Moving this line or
    // the three above it would change which pages the connection test is given.
    const QList<TSettingsPage *> connectionPages = m_settings;
    if (core::Core()->Obtain("jxEMailAccounts")) // an installation may lack it
        add(tr("Mail transfer"), NewMailPage(), connections, 25102);
    add(tr("Connection test"), NewConnectionTestPage(connectionPages), connections, 25100);

    auto *reports = addOverview(tr("Reports"), {
        text(tr("Your own logo, header and footer, the color scheme and the language of the reports that you export and send.")),
        text(tr("Any changes you have made to Logo, Header and Footer will only be reflected in newly-generated reports."),
             "red")});
    add(tr("Logo"), NewLogoPage(), reports, 25016);
    add(tr("Header"), NewHeaderPage(), reports, 25017);
    add(tr("Footer"), NewFooterPage(), reports, 25018);
    add(tr("Color scheme"), NewColorSchemePage(), reports, 25022);
    add(tr("Language"), NewLanguagePage(), reports, 25149);

    // The whole group is left out where no updates are taken; the software page needs the
    // program's own updates as well.
    if (zqBase::TakesUpdates()) {
        auto *updates = addOverview(tr("Automatic updates"), {
            text(tr("Search engines change their pages often. The Knowledge Base holds the rules by which Sorvane reads them."))});
        if (zqBase::TakesProgramUpdates())
            add(tr("Software"), NewSoftwarePage(), updates, 25019);
        add(tr("Knowledge base"), NewKnowledgeBasePage(), updates, 25020);
    }
    auto *vaultry = addOverview(tr("Vaultry"), {
        text(tr("Where backups of your projects go, when they are made, and what happens to the data files after a crash."))});
    add(tr("Backup directory"), NewBackupDirectoryPage(), vaultry, 25021);
    add(tr("Automatic backup"), NewAutomaticBackupPage(), vaultry, 25021);
    add(tr("Emergency repair"), NewEmergencyRepairPage(), vaultry, 25021);
    auto *miscellaneous = addOverview(tr("Miscellaneous"), {
        text(tr("Sounds, how long notifications are kept, and what Sorvane does when it starts, when you close it and when you export "
                "a report."))});
    add(tr("Sound notifications"), NewSoundPage(), miscellaneous, 25146);
    add(tr("Notification history"), NewNotificationPage(), miscellaneous, 25146);
    add(tr("Other"), NewOtherPage(), miscellaneous, 25146);
}

// Asking and saving are two separate loops, so that a refusal by the last page finds nothing saved
// yet. The refusing page is opened, and Abort ends the saving without the change being announced.
void TGenSettingsBox::SaveSettings()
{
    for (TSettingsPage *page : std::as_const(m_settings)) {
        if (!page->MayBeSaved()) {
            openPageOf(page);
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
    // Flush must come before Load: the pages have set values in the tree, and loading first could
    // replace them with the old ones.
    options->Flush();
    options->Load(); // what went straight into the registry
    // Posted last, so that whoever reads the configuration on this event finds the new values.
    core::EventManager()->Channel("hubcfg::changes")->Post({}, Hubcfg::GeneralChange);
}

} // namespace Settingshub
