#include "ZQEMailFindC/ZQEMailFindErrorDlg.h"
#include "core/Coreinst.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/SendManager.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqdlgs/Dialogs.h"

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using zqStSkinTree::TCell, zqStSkinTree::TNode, zqStSkinTree::TTree;

namespace ZQEMailFindC {
namespace {

class Tfrm_ErrorDetails : public zqdlgs::TdlgSimple1
{
public:
    explicit Tfrm_ErrorDetails(const TSiteError &site)
        : TdlgSimple1(tr("Error Details for ") + site.Site, tr("Detailed information about this error"), 0, QDialogButtonBox::Ok)
    {
        setWindowTitle(tr("Error Details"));
        const auto memo = [](const char *name, const QString &text) {
            const auto edit = named(name, new QPlainTextEdit(text));
            edit->setReadOnly(true);
            edit->setTabChangesFocus(true);
            return edit;
        };
        setContent(column({grow(field(tr("Error message:"), memo("MemoErrorMessage", site.Error.ErrorMessage))),
                           grow(field(tr("Connection settings:"), memo("MemoConnectionSettings", site.Error.ConnectionSettings)), 2)}));
        resize(560, 560);
    }
};

QString reportOf(const QList<TSiteError> &errors, const QString &pluginName)
{
    QString report = u"\r\nPlugin name: %1\r\n\r\n"_s.arg(pluginName);
    for (const auto &[site, error] : errors)
        report += u"E-mail's: %1\r\nError code: %2\r\nError message: %3\r\n\r\n"_s.arg(site, QString::number(error.Code), error.ErrorMessage);
    return report + u"\r\nConnection settings:\r\n"_s + errors.value(0).Error.ConnectionSettings;
}

class Tfrm_ShowError : public zqdlgs::TdlgSimple1
{
public:
    Tfrm_ShowError(const QString &header, const QList<TSiteError> &errors, const QString &pluginName)
        : TdlgSimple1(header, tr("Listed below are descriptions of the errors that happened"), 0, QDialogButtonBox::Ok | QDialogButtonBox::Help)
    {
        const auto tree = named("Tree", new TTree);
        tree->setColumns({{.caption = tr("Domain"), .width = 220},
                          {.caption = tr("Error code"), .width = 90, .align = Qt::AlignRight},
                          {.caption = tr("Error message"), .stretch = true}});
        for (qintptr index = 0; const auto &[site, error] : errors) {
            const QVariant code = error.Code > 0 ? error.Code : QVariant();
            tree->add({TCell{.text = site, .link = u"details"_s}, code, error.ErrorMessage.simplified()}, index++);
        }
        tree->setEmptyText(tr("There were no errors."));
        const auto showDetails = [errors](TNode *node) { Tfrm_ErrorDetails(errors[node->data]).exec(); };
        connect(tree, &TTree::OnNodeDblClick, this, showDetails);
        connect(tree, &TTree::OnNodeActiveExecute, this, showDetails);
        button(QDialogButtonBox::Help)->disconnect();
        connect(button(QDialogButtonBox::Help), &QPushButton::clicked, ShowErrorCodesHelp);

        QList<LayoutItem> support;
        if (const auto sender = core::manager<sendmgr::ISendManager>(u"sendmgr"_s); sender && sender->CanSend()) {
            support += named("btnSend", zqStSkinCtrls::button(tr("Report errors to Sorvane Support "), [=] {
                sender->SendRequest({.kind = sendmgr::ProblemsReport, .options = sendmgr::ShowSplash, .text = reportOf(errors, pluginName)});
            }));
        }
        setContent(column({grow(tree)}), support);
        resize(820, 440);
    }
};

} // namespace

QList<TSiteError> FailedSites(const TZQEMailFindProgressRecord &progress)
{
    QList<TSiteError> errors;
    for (int i = 0; i < progress.SiteData.size(); ++i) {
        if (progress.SiteData[i].Status == TZQEMailFindSiteStatus::Failed)
            errors += TSiteError{progress.SiteUrls[i], progress.SiteData[i].Error};
    }
    return errors;
}

bool ShowErrors(const QString &caption, const QString &header, const QList<TSiteError> &errors, const QString &pluginName)
{
    Tfrm_ShowError dialog(header, errors, pluginName);
    dialog.setWindowTitle(caption);
    return dialog.exec() == QDialog::Accepted;
}

bool ShowFindEmailErrorsDetail(const QList<TSiteError> &errors, const QString &pluginName)
{
    return ShowErrors(tr("E-mail scanning errors"), tr("Errors that occurred while scanning sites"), errors, pluginName);
}

void ShowErrorCodesHelp()
{
    core::Host()->openHelp("ErrorCodes.chm", "HTML/ErrorCodes.htm");
}

} // namespace ZQEMailFindC
