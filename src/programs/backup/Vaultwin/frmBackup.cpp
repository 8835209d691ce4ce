#include "Vaultcommon/Config.h"
#include "Vaultwin/Windows.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqdlgs/Dialogs.h"
#include <QFileDialog>

using namespace zqStSkinCtrls;

namespace Vaultwin {
namespace {

class TfrmMakeBackup : public zqdlgs::TdlgSimple3
{
public:
    explicit TfrmMakeBackup(const Ref<core::InamedValues> &options)
        : TdlgSimple3(tr("Create Backup"), tr("Set up location, comment and password for the backup file"), BackupHelp),
          m_options(options), m_fileName(options->GetValue("storage_backup").toString()),
          m_password(options->GetValue("password").toString()), m_confirmation(m_password), m_protect(!m_password.isEmpty())
    {
        setWindowTitle(tr("Sorvane Vaultry - Create Backup"));
        if (m_fileName.isEmpty())
            m_fileName = Vaultcommon::DefaultBackupFileName();
        edFileName = named("edFileName", zqDialogUtils::dialogEdit(m_fileName, tr("Browse"), [this](const QString &now) { return browse(now); }));
        connect(edFileName, &QLineEdit::textChanged, this,
            [this](const QString &name) { button(QDialogButtonBox::Ok)->setEnabled(!name.trimmed().isEmpty()); });
        mComments->setPlaceholderText(tr("Enter your comments here..."));
        mComments->setLineWrapMode(QPlainTextEdit::NoWrap);
        mComments->setTabChangesFocus(true);
        mComments->setMaximumHeight(89);
        const auto protect = named("cbUsePassword", editor(m_protect, tr("Protect with password")));
        edPassword = named("edPassword", editor(m_password));
        const auto again = named("edPassword2", editor(m_confirmation));
        for (QLineEdit *edit : {edPassword, again})
            edit->setEchoMode(QLineEdit::Password);
        const auto passwords = panel(form({{tr("Password"), edPassword}, {tr("Confirm password"), again}}));
        setContent(column({
            field(tr("File name:"), edFileName),
            text(tr("It's recommended to create backup files outside of Sorvane directory as it will be deleted during uninstallation."), "hint_text"),
            field(tr("Comment:"), mComments),
            enables(protect, {passwords}),
            passwords,
        }));
        setMinimumWidth(540);
        edFileName->setFocus();
    }

    void accept() override
    {
        const auto agreed = [](const QString &question) {
            return Ask(QMessageBox::Warning, tr("Warning"), question, QMessageBox::Yes | QMessageBox::No, QMessageBox::No) == QMessageBox::Yes;
        };
        if (QFileInfo(m_fileName.trimmed()).fileName().isEmpty()) // in a folder it would be a hidden file
            return tellWrong(edFileName, tr("No file name specified"));
        if (QDir::isRelativePath(m_fileName.trimmed()) && !m_fileName.trimmed().startsWith(u'%')) // or it would lie wherever the program was started
            edFileName->setText(Vaultcommon::ExpandPathMacros("%BACKUPS%/" + m_fileName.trimmed()));
        if (!m_fileName.trimmed().endsWith(".vfm", Qt::CaseInsensitive)) // the restore window finds no others
            edFileName->setText(m_fileName.trimmed() + ".vfm");
        if (QFile::exists(Vaultcommon::ExpandPathMacros(m_fileName)) && !agreed(tr("File \"%1\" already exists. Do you want to replace it?").arg(m_fileName)))
            return edFileName->setFocus();
        if (m_protect && m_password != m_confirmation)
            return tellWrong(edPassword, tr("Please type matching passwords in both fields"));
        if (m_protect && m_password.isEmpty()
            && !agreed(tr("If you leave the password field empty, your backup file will not be protected by encryption.\r\nProceed?")))
            return edPassword->setFocus();
        m_options->SetValue("storage_backup", m_fileName);
        m_options->SetValue("comment", mComments->toPlainText());
        m_options->SetValue("password", m_protect ? m_password : QString());
        TdlgSimple3::accept();
    }

private:
    QString browse(const QString &now)
    {
        QFileDialog dialog(this, {}, now, tr("Sorvane backup file (*.vfm)"));
        dialog.setAcceptMode(QFileDialog::AcceptSave);
        dialog.setOption(QFileDialog::DontConfirmOverwrite); // OK asks
        dialog.setDefaultSuffix("vfm");
        return dialog.exec() == Accepted ? dialog.selectedFiles().value(0) : QString();
    }

    Ref<core::InamedValues> m_options;
    QString m_fileName, m_password, m_confirmation;
    bool m_protect;
    QLineEdit *edFileName, *edPassword;
    QPlainTextEdit *mComments = named("mComments", new QPlainTextEdit);
};

} // namespace

bool ShowMakeBackupDialog(const Config &config)
{
    return TfrmMakeBackup(config->GetOptions()).exec() == QDialog::Accepted;
}

} // namespace Vaultwin
