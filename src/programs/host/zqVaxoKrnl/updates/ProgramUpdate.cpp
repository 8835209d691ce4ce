/*
 * Decides whether a newer revision of the program is offered, asks the user and starts the loader
 * that downloads it. CheckSoftwareUpdate turns the server's answer into m_offer; offer shows the
 * question, stores the day of a refusal and calls startLoaderUpdate. Whatever isn't started stays
 * visible as a task bar button or, when critical, as a bar. The command, the button and the bar
 * all lead to the same offer.
 */
#include "zqVaxoKrnl/updates/ProgramUpdate.h"
#include "Patchcommon/Installing.h"
#include "Patchcommon/UpdateServer.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/OnlineSession.h"
#include "zqVaxoKrnl/updates/Updates.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QMessageBox>
#include <QProcess>

using namespace Patchcommon;
using platform::NamedMutex;

namespace zqVaxoKrnl {

static constexpr char Reminder[] = "UpdateReminder", Section[] = "UPDATE";

// The offer stored by an earlier check is read back, so the button can offer it before the server
// has answered again.
TProgramUpdate::TProgramUpdate(THostForm &form, TTaskBar &taskBar, const QString &loader)
    : QObject(&form), m_loader(loader), m_offer(TUpdateOffer::Read(Section))
{
    QAction *update = form.AddCommand("acUpdater", {.text = tr("Update Sorvane now")}, [this](const QString &) { offer(); });
    m_button = taskBar.AddStatus(zqStSkins::icon("main/reload"), tr("Update Sorvane"), nullptr, update);
    m_button->setObjectName("miUpdateBtn");
    m_button->setVisible(UpdateSettings().Autoupdate_soft && StoredDay(Reminder).isValid());
    m_criticalBar = NewCriticalUpdateBar(&form, [update] { update->trigger(); }, [this, &form] {
        QMessageBox box(QMessageBox::Information, tr("Information"), QStringList{m_offer.message, m_offer.description, m_offer.critical.value_or("")}.join("\n\n"),
                        QMessageBox::Ok, &form);
        box.exec();
    });
}

bool TProgramUpdate::IsPending()
{
    const TLoaderMode mode = GetLoaderMode();
    return mode == lmDownload || mode == lmUpdate || mode == lmUpdating;
}

bool TProgramUpdate::CheckSoftwareUpdate(const TUpdateAnswer &answer, bool manual)
{
    const bool isNewer = answer.Number("revision") > InstalledRevision(), isDownloading = NamedMutex::exists(zqBase::DownloadSignature);
    // Replaces the whole offer, so a critical text from an earlier answer doesn't linger.
    m_offer = {answer.Value("update_msg"), answer.Text("update_desc")};
    // Nothing is asked when there is no newer revision, when a download is running, or when
    // automatic updates are off and the user didn't start the check. In that last case the
    // reminder is still shown.
    if (!isNewer || isDownloading || (!manual && !UpdateSettings().Autoupdate_soft)) {
        StoreDay(Reminder, {});
        showReminder(isNewer && !isDownloading);
        return false;
    }
    if (answer.Number("critical") == 1) {
        m_offer.critical = answer.Text("critical_msg");
        OnlineSession()->Send("vs:lock", *m_offer.critical);
        OnlineSession()->Send("vs:close", *m_offer.critical);
    }
    // Written after the critical text is set, so that the text is stored too.
    m_offer.Write(Section);
    // An ordinary update is asked about once a day: after a refusal on Monday, further checks that
    // day only show the reminder, and Tuesday's asks again. Manual checks and critical updates
    // always ask.
    if (manual || IsCritical() || StoredDay(Reminder) != QDate::currentDate())
        return offer();
    showReminder(true);
    return false;
}

bool TProgramUpdate::offer()
{
    const QString leadText = tr("This update includes minor changes in Sorvane functionality, latest bugfixes and minor features/improvements suggested by our "
                                "customers.");
    const bool isWanted = ShowUpdateConfirm(m_offer, leadText, "UPDATE_SOFT_BMP", "Autoupdate");
    // Consent clears the day, refusal stores today. Refusing a critical update stores nothing.
    if (isWanted || !IsCritical())
        StoreDay(Reminder, isWanted ? QDate() : QDate::currentDate());
    // A download that is already running counts as started, and no second loader is launched.
    const bool isStarted = isWanted && (NamedMutex::exists(zqBase::DownloadSignature) || startLoaderUpdate());
    showReminder(!isStarted);
    return isStarted;
}

void TProgramUpdate::showReminder(bool shown)
{
    // At most one of the two is visible, depending on whether the offer is critical.
    m_button->setVisible(shown && !IsCritical());
    m_criticalBar->setVisible(shown && IsCritical());
}

bool TProgramUpdate::startLoaderUpdate()
{
    const TLoaderMode before = GetLoaderMode();
    SetLoaderMode(lmDownload);
    QProcess loader;
    loader.setProgram(m_loader);
    // The program's own arguments are passed on, without the first, which is its path.
    loader.setArguments(QStringList{"/quiet", "/downloadonly"} + QCoreApplication::arguments().mid(1));
    loader.setWorkingDirectory(platform::programFolder());
    if (loader.startDetached())
        return true;
    // Without this, IsPending would go on reporting an update that never began.
    SetLoaderMode(before);
    zqVaxoUtils::MessageToMeX("Main", -1, core::withLinks(tr("Unable to update Sorvane.<br/>%1<br/>To inform Sorvane team about the problem, please "
        "<a href=\"sendmgr://SupportRequest\">contact Sorvane Support&nbsp;Team</a>."), loader.errorString()), core::LogError);
    return false;
}

} // namespace zqVaxoKrnl
