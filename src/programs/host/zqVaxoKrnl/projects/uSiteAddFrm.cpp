/*
 * Shows an existing project's properties and lets the user change its folder, description and
 * report language; the address and the server's ID are read-only. ShowSiteProperties looks the
 * project up and runs the dialog, whose accept writes the row through ChangeProjects and then
 * saves the language. The service links leave by another way: they close the dialog with reject,
 * which drops unsaved edits, and post their command for the project.
 */
#include "zqVaxoKrnl/projects/uSiteAddFrm.h"
#include "core/Coreinst.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/Dialogs.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/Synchronizing.h"
#include "zqVaxoKrnl/projects/ReportLanguage.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>

namespace zqVaxoKrnl {

using namespace zqStSkinCtrls;

class TfrmSiteProperties : public QDialog
{
public:
    explicit TfrmSiteProperties(const Ref<core::ISiteGeneric> &project);
    void accept() override;

private:
    LayoutItem services();

    const Ref<core::ISiteGeneric> m_project;
    QComboBox *m_folder;
    QLineEdit *m_description;
    TReportLanguage *m_language;
};

// Read-only and not disabled, so the text can still be selected and copied. The cursor goes to the
// start, because a long address would otherwise show its end.
static QLineEdit *fixed(const char *name, const QString &text)
{
    auto *edit = named(name, new QLineEdit(text));
    edit->setReadOnly(true);
    edit->setProperty("style", "gray_text");
    edit->setCursorPosition(0);
    return edit;
}

TfrmSiteProperties::TfrmSiteProperties(const Ref<core::ISiteGeneric> &project)
    : QDialog(QApplication::activeWindow()), m_project(project), m_folder(named("cbFolder", new QComboBox)),
      m_description(named("edDescription", new QLineEdit(project->GetDescription()))), m_language(new TReportLanguage(project->GetId()))
{
    setWindowTitle(tr("Website Properties"));
    setProperty("helpContext", 20016);
    for (const TFolder &folder : ReadFolders())
        m_folder->addItem(zqStSkins::icon("main/folders/folder-closed"), folder.name, folder.id);
    m_folder->setCurrentIndex(m_folder->findData(project->Value("ID_FOLDER").toInt()));
    m_description->setMaxLength(MaxSiteDescription);
    auto *buttons = okCancel(this);
    // A description of blanks alone turns OK off, since accept trims the text and would store an
    // empty one.
    connect(m_description, &QLineEdit::textChanged, this, [buttons](const QString &text) {
        buttons->button(QDialogButtonBox::Ok)->setEnabled(!text.trimmed().isEmpty());
    });
    QList<LayoutItem> lines{
        field(tr("&Folder"), m_folder),
        field(tr("&Web address"), fixed("edAddress", platform::readableUrl(project->GetUrl()))),
        field(tr("&Description"), m_description),
    };
    // Projects without a server ID above 0 get no such row.
    if (project->GetServerId() > 0)
        lines += field(tr("&ID"), fixed("edId", QString::number(project->GetServerId())));
    lines += {m_language, services()};
    setLayout(dialogLayout(banner(tr("Website Properties"), tr("Change Folder and Description for this website.")), column(lines, 12),
                           {stretch, buttons, HelpButton()}));
    SetDialogWidth(*this, 448);
    m_description->setFocus();
}

// What the suite offers for a project, each with a link that closes the dialog and sets it up.
LayoutItem TfrmSiteProperties::services()
{
    const auto on = [this](const char *column) { return m_project->Value(column).toInt() > 0; };
    QStringList lines;
    // Adds a line for each command the host has, "not active" when the state is empty. The result
    // is true only for a service that is there and has a state, so the callers add plan details
    // just for those.
    const auto offer = [&](const char *command, const QString &name, const QString &state) {
        const bool isThere = HostForm()->Command(command);
        if (isThere)
            lines += QString("<a href=\"%1\">%2</a>: %3").arg(command, name, state.isEmpty() ? tr("not active") : state);
        return isThere && !state.isEmpty();
    };
    // Without a row all three stay empty, and traffic analysis is then listed as not active. The
    // inner braces end the read transaction before the lines are put together.
    QString tracking, trackingPlan, monitoringPlan;
    {
        platform::Transaction transaction(ProjectsDatabase(), platform::Transaction::Read);
        if (platform::Query row(transaction, "SELECT STAT_ACT_DESC, STAT_PLAN_DESC, MON_DESC FROM VIEWPROJECTS_DESC WHERE ID_SITE = :SITE",
                                m_project->GetId()); row.next())
            tracking = row.text(0).trimmed(), trackingPlan = row.text(1).trimmed(), monitoringPlan = row.text(2).trimmed();
    }
    if (offer("acStatWizard", tr("Pomvia traffic analysis"), tracking)) {
        lines += tr("Pomvia Plan: %1<br>Pomvia Access Mode: %2")
                     .arg(trackingPlan.isEmpty() ? tr("unknown") : trackingPlan,
                          OwnsTracking(*m_project) ? tr("owner (view reports and modify Pomvia settings)") : tr("non-owner"));
    }
    if (offer("acMonitor", tr("Website monitoring"), on("MONITOR") ? tr("active") : QString()))
        lines += tr("Monitoring Plan: %1").arg(monitoringPlan);
    if (offer("acClientMgr", tr("Report sharing"), on("CLIENTS") ? tr("active") : QString())) {
        // The list is expected to end with a line break tag, whose four characters are cut off so
        // that no blank line follows the last client.
        if (const QString clients = ClientsSharingList(m_project->GetId()); !clients.isEmpty())
            lines += tr("Reports are shared with the following clients:<br>%1").arg(clients.chopped(qstrlen("<br>")));
    }
    // The constructor puts the result into its column in any case, so an item without height
    // stands in when there is nothing to list.
    if (lines.isEmpty())
        return space(0);
    // The callback receives the link's target, which offer has set to the command's name. The
    // dialog is closed first, so the command doesn't start underneath it.
    return field(tr("Service status"), text(lines.join("<br>"), "", [this](const QString &command) {
        reject();
        PostAction(command, QString::number(m_project->GetId()));
    }));
}

void TfrmSiteProperties::accept()
{
    // If this throws, the language isn't saved and the dialog isn't accepted, as both come after
    // it.
    ChangeProjects(zqBase::pufSites, [&](platform::Transaction &transaction) {
        transaction.execute("UPDATE SITES SET ID_FOLDER = :FOLDER, DESCRIPTION = :DESCRIPTION WHERE ID_SITE = :SITE",
                            m_folder->currentData().toInt(), m_description->text().trimmed(), m_project->GetId());
    });
    m_language->Save(m_project->GetId());
    QDialog::accept();
}

void ShowSiteProperties(int project)
{
    // A number that yields no project shows nothing.
    if (const auto site = core::SiteManager()->ById(project))
        TfrmSiteProperties(site).exec();
}

} // namespace zqVaxoKrnl
