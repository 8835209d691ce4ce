#include "zqVaxoKrnl/Dialogs.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqVaxoKrnl/window/Help.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QFileInfo>
#include <QLineEdit>
#include <QMessageBox>
#include <QTabWidget>

namespace zqVaxoKrnl {

using namespace zqStSkinCtrls;

void SetDialogWidth(QDialog &dialog, int width)
{
    dialog.setFixedWidth(width);
    dialog.resize(width, dialog.layout()->totalHeightForWidth(width));
}

QPushButton *HelpButton()
{
    auto *help = named("btnHelp", button(tr("&Help")));
    QObject::connect(help, &QPushButton::clicked, help, [help] {
        const auto *tabs = help->window()->findChild<QTabWidget *>(); // the topic of the page that is shown, if it has one
        const QWidget *page = tabs ? tabs->currentWidget()->findChild<QWidget *>() : nullptr;
        OpenHelpContext(HelpContextOf(page ? page : help)) || OpenHelpContext(HostHelp);
    });
    help->setAutoDefault(false);
    if (!QFileInfo::exists(platform::programFile("Help/main.chm")))
        help->hide();
    return help;
}

std::optional<QString> AskName(const QString &caption, const QString &prompt, const QString &proposal, int maximum,
                               const std::function<QString(const QString &)> &check)
{
    QDialog dialog(QApplication::activeWindow());
    dialog.setWindowTitle(caption);
    auto *name = named("edName", new QLineEdit(proposal));
    name->setMaxLength(maximum);
    name->selectAll();
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, [&] {
        if (const QString reason = check(name->text().trimmed()); !reason.isEmpty())
            tellWrong(name, reason);
        else
            dialog.accept();
    });
    dialog.setLayout(column({field(prompt, name), stretch, buttons}, 16));
    dialog.layout()->setContentsMargins(16, 16, 16, 12);
    SetDialogWidth(dialog, 416);
    return dialog.exec() ? std::optional(name->text().trimmed()) : std::nullopt;
}

bool Confirmed(const QString &question, QMessageBox::StandardButton onEnter)
{
    return QMessageBox::question(QApplication::activeWindow(), tr("Confirmation"), question, QMessageBox::Yes | QMessageBox::No, onEnter) == QMessageBox::Yes;
}

} // namespace zqVaxoKrnl
