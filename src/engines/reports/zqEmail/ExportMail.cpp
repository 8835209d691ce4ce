/*
 * Packs a report into a single web archive in a temporary folder and sends it as a mail.
 * SendReport lets the user edit the mail in a dialog and remembers the subject, while SendError
 * goes straight to the support address from the default account. Both check that there is a page,
 * then hand their mail parameters to send(), which packs, asks about missing files, attaches and
 * sends.
 */
#include "zqEmail/ExportMail.h"
#include "core/Coreinst.h"
#include "framework/contracts/EMail.h"
#include "framework/contracts/EmailAccounts.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "zqBase/uKernelConsts.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqFileUtils/uFilesUtils.h"
#include "framework/contracts/Host.h"
#include "zqVaxoUtils/uStorage.h"
#include <QMessageBox>
#include <QTemporaryDir>

using zqExport::TExportPage;
using zqExport::TReportPage;

namespace zqEmail {
namespace {

bool hasPage(const TReportPage &report)
{
    return !report.Html.isEmpty() || QFileInfo(report.FileName).isFile();
}

// True goes on with the mail. The user is asked only when something is missing, and OK then
// accepts the mail without those files.
bool mayLack(const QStringList &files, QWidget *window)
{
    if (files.isEmpty())
        return true;
    const QString text = tr("The report can't be emailed correctly. Cannot open the following files:") + u'\n' + files.join(u'\n');
    return QMessageBox::critical(window, tr("Error"), text, QMessageBox::Ok | QMessageBox::Cancel) == QMessageBox::Ok;
}

enum class Ask { Nothing, Receiver };

bool send(const TReportPage &report, const QVariantMap &params, Ask ask, QWidget *window)
{
    const auto manager = core::manager<jxEMail::IjxEMailManager>("jxEMail");
    const auto mail = manager ? manager->NewEMail() : nullptr;
    if (!mail)
        throw Exception(tr("Unable to create an email."));
    // The callers' names go in with a prefix: "body" becomes "email::body".
    for (auto param = params.begin(); param != params.end(); ++param)
        mail->GetParams()->SetValue(QStringLiteral("email::") + param.key(), param.value());
    mail->GetParams()->SetValue("email::AutoAuthenticateUI", true);
    mail->GetParams()->SetValue("email::JXReport", false);
    // The user's own subject is for this report alone.
    const QString usual = params["subject"].toString(), subjects = QStringLiteral("RememberLastSubject") + params["callerplugin"].toString();
    if (ask == Ask::Receiver)
        mail->GetParams()->SetValue("email::subject", zqVaxoUtils::TZQStorage().ReadVariant(report.Project, subjects, usual, usual));

    // The folder goes with its archive when this function returns, so it has to be declared out
    // here, where it outlasts Send.
    const QTemporaryDir folder;
    TExportPage page(TExportPage::Archive, folder.filePath(zqFileUtils::SafeFileName(report.Name) + QStringLiteral(".mht")));
    std::optional<zqDialogUtils::Splash> splash(std::in_place, tr("Generating report... Please wait."), window);
    const QStringList missing = PackReport(report, page);
    // Closed by hand, so that it doesn't stand over the question that may follow.
    splash.reset();
    if (!mayLack(missing, window))
        return false;
    // With no dialog the archive is written and attached at once. Otherwise the dialog gets a
    // callback that writes it on demand, and page must live until the dialog is closed.
    if (ask == Ask::Nothing)
        mail->AddAttachment(page.Save().first());
    else if (!mail->ShowDialog([&](const Guid &) { return page.Save(); }))
        return false;
    else if (report.Project > 0)
        zqVaxoUtils::TZQStorage().WriteVariant(report.Project, subjects, usual, mail->GetParams()->GetValue("email::subject"));
    const zqDialogUtils::MailSplash sending(window);
    return mail->Send(sending.stopToken());
}

// Null when there is no account manager or the user declines. After the settings were shown the
// loop looks again, so the question returns until there is a default account, the user says no, or
// showSettings gives false.
Ref<jxEMailAccounts::IjxEmailAccount> defaultAccount(QWidget *window)
{
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    while (accounts && !accounts->GetDefault()) {
        const QString question = tr("You have not specified a default e-mail account.\r\nIt must be done if you want to send "
                                    "report.\r\nWould you like to do it now?");
        if (QMessageBox::critical(window, tr("Error"), question, QMessageBox::Yes | QMessageBox::No) != QMessageBox::Yes)
            return {};
        if (!core::Host()->showSettings({}, "mail transfer"))
            break;
    }
    return accounts ? accounts->GetDefault() : nullptr;
}

} // namespace

bool SendReport(const TReportPage &report, const QString &plugin, QWidget *window, const TLetter &letter)
{
    const QVariantMap params{{"callerplugin", plugin}, {"projectid", QString::number(report.Project)},
                             {"subject", letter.Subject.isEmpty() ? report.Name : letter.Subject}, {"body", letter.Body}};
    // The page is checked first, so a missing one gives false before a mail manager is needed.
    return hasPage(report) && send(report, params, Ask::Receiver, window);
}

bool SendError(const TReportPage &report, QWidget *window)
{
    // Address and page are tested before the account, so that the user isn't asked to set one up
    // for a mail that can't be made.
    const auto account = !zqBase::SupportAddress().isEmpty() && hasPage(report) ? defaultAccount(window) : nullptr;
    if (!account)
        return false;
    const QVariantMap params{{"callerplugin", "mailto"}, {"projectid", -1}, {"account_id", account->ID()},
                             {"subject", report.Name}, {"to", zqBase::SupportAddress()}, {"toname", tr("Sorvane Support")}};
    return send(report, params, Ask::Nothing, window);
}

} // namespace zqEmail
