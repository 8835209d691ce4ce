/*
 * Builds three modal questions, for the master password, guest access and the monitoring plan, on
 * one small dialog class that lays out the given lines and runs itself. The edits write into
 * variables of the asking function, so a result can be returned as soon as the dialog is accepted.
 * Cancelling gives an empty optional, and callers must treat that as "do nothing". Only the wish
 * to remember the password is kept between calls, in the registry.
 */
#include "zqVaxoKrnl/online/ServiceDialogs.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqDialogUtils/Validator.h"
#include "zqVaxoKrnl/Dialogs.h"
#include "zqVaxoKrnl/Main.h"
#include "zqdlgs/Dialogs.h"

namespace zqVaxoKrnl {

using namespace zqStSkinCtrls;

namespace {

class TServiceDialog : public zqdlgs::TdlgSimple3
{
public:
    TServiceDialog(const QString &header, const QString &info, int helpContext) : TdlgSimple3(header, info, helpContext) {}
    QPushButton *ok() const { return button(QDialogButtonBox::Ok); }

    bool ask(const QList<LayoutItem> &lines)
    {
        // The trailing stretch takes up spare height, so the lines stay together at the top.
        setContent(column(lines + QList<LayoutItem>{stretch}, 12));
        SetDialogWidth(*this, 480);
        QGuiApplication::setOverrideCursor(Qt::ArrowCursor); // the command that needs the answer may show a busy one
        // The guard takes the arrow cursor off again on each way out, also when exec() throws;
        // otherwise the override would stay on the application's stack.
        const auto restore = qScopeGuard(&QGuiApplication::restoreOverrideCursor);
        return exec();
    }
};

QLineEdit *masterEdit(QString &password)
{
    QLineEdit *edit = named("edMaster", editor(password));
    edit->setEchoMode(QLineEdit::Password);
    return edit;
}

QLayout *explained(QWidget *choice, const QString &note)
{
    // The indent of 23 puts the grey note below the caption of the choice, not below its box.
    return column({choice, row({space(23), grow(text(note, "gray_text"))})}, 2);
}

} // namespace

std::optional<TTypedMaster> AskMasterPassword(const std::function<void()> &forgotten)
{
    const QString key = UiKey() + "\\TfrmMaster";
    TTypedMaster typed{{}, platform::Registry::value(key, "chbSavePass", true).toBool()};
    TServiceDialog dialog(tr("Enter your Master Password"), tr("It will allow you to change any Pomvia settings."), 20007);
    QLineEdit *edit = masterEdit(typed.password);
    zqDialogUtils::needsFilled(dialog.ok(), {edit});
    QList<LayoutItem> below{named("chbSavePass", editor(typed.remember, tr("&Remember Master Password"))), stretch};
    if (forgotten)
        below += named("lbForgot", link(tr("Forgot password?"), forgotten));
    // Queued, so that the focus is set once the event loop of exec() runs; by then the edit has
    // been laid out in the dialog.
    QMetaObject::invokeMethod(edit, qOverload<>(&QWidget::setFocus), Qt::QueuedConnection);
    if (!dialog.ask({field(tr("Master Password"), edit), row(below)}))
        return {};
    // Reached after OK only, so a cancelled dialog leaves the remembered choice as it was.
    platform::remember(key, "chbSavePass", typed.remember);
    return typed;
}

std::optional<QString> ShowGuestPrompt()
{
    // Declared before the dialog, because the edit made by masterEdit() is bound to it.
    QString password;
    TServiceDialog dialog(tr("Pomvia activated by another user"), {}, 20007);
    dialog.setWindowTitle(tr("Pomvia already activated"));
    auto *viewer = named("cbViewer", new QCheckBox(tr("Activate viewer's access")));
    viewer->setChecked(true);
    // A click would clear the box, so it is set again at once: viewing is always part of the
    // answer.
    QObject::connect(viewer, &QCheckBox::clicked, viewer, [viewer] { viewer->setChecked(true); });
    QLineEdit *edit = masterEdit(password);
    auto *master = enables(named("cbMaster", new QCheckBox(tr("&Modify visitor tracking settings"))), {edit});
    // OK needs a password only while the master box is checked. Blanks count as empty here, but
    // the password is returned untrimmed.
    const auto check = [&] { dialog.ok()->setEnabled(!master->isChecked() || !edit->text().trimmed().isEmpty()); };
    QObject::connect(master, &QCheckBox::toggled, &dialog, check);
    QObject::connect(edit, &QLineEdit::textChanged, &dialog, check);
    const bool accepted = dialog.ask({
        text(tr("Sorvane detected that another user activated the Pomvia service for this website. \r\nYou have the following options:")),
        explained(viewer, tr("After launching the Pomvia tool and entering a password, if needed, you will be able to view available analytical "
                             "reports for this website.")),
        explained(master, tr("If you are webmaster or owner of this website, check this option and enter the Master password. Otherwise, you are "
                             "confined to viewing the reports without the ability to change the Pomvia settings.")),
        field(tr("Master Password"), edit),
    });
    // Cancel and OK without the master box both give none; the caller can't tell them apart.
    return accepted && master->isChecked() ? std::optional(password) : std::nullopt;
}

std::optional<bool> AskMonitoring(const QString &siteUrl, bool mayEnd)
{
    TServiceDialog dialog(tr("Monitoring plan"), plain(platform::readableUrl(siteUrl)), 20012);
    auto *off = named("rbNotActive", new QRadioButton(mayEnd ? tr("Not active") : tr("Not active. To deactivate the service please close\nthe Monitoring tool first.")));
    auto *on = named("rbActive", new QRadioButton(tr("Active")));
    // With mayEnd false, "Active" is the only choice left, and the caption of the other one says
    // why.
    off->setEnabled(mayEnd);
    on->setChecked(true); // also while it is off: who comes then wants it
    if (!dialog.ask({off, explained(on, tr("The Datacenter checks around the clock whether your website answers, and alerts you when it doesn't."))}))
        return {};
    return on->isChecked();
}

} // namespace zqVaxoKrnl
