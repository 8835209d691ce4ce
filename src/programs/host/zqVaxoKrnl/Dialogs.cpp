#include "zqVaxoKrnl/Dialogs.h"
#include "platform/Application.h"
#include "platform/Text.h"
#include "zqVaxoKrnl/Help.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QFileInfo>
#include <QLabel>
#include <QMessageBox>

namespace zqVaxoKrnl {

using namespace zqStSkinCtrls;

TBanner::TBanner(const QString &header, const QString &information, const LayoutItem &right)
    : m_header(styled("dialog_header_text", new QLabel(header))), m_information(styled("dialog_info_text", new QLabel(information)))
{
    setProperty("skin", "dialog banner");
    QLayout *content = row({grow(column({m_header, m_information}, 0)), right});
    content->setContentsMargins(16, 8, 16, 8);
    setLayout(content);
}

void TBanner::SetTexts(const QString &header, const QString &information)
{
    m_header->setText(header);
    m_information->setText(information);
}

QLayout *DialogLayout(TBanner *banner, QLayout *content, const QList<LayoutItem> &buttons)
{
    content->setContentsMargins(16, 16, 16, 16);
    QLayout *strip = row(buttons);
    strip->setContentsMargins(16, 12, 16, 12);
    QLayout *all = column({banner, grow(content), panel(strip, "dialog buttons")}, 0);
    all->setContentsMargins({});
    return all;
}

void SetDialogWidth(QDialog &dialog, int width)
{
    dialog.setFixedWidth(width);
    dialog.resize(width, dialog.layout()->totalHeightForWidth(width));
}

QPushButton *HelpButton()
{
    auto *help = named("btnHelp", button(tr("&Help")));
    QObject::connect(help, &QPushButton::clicked, help, [help] { OpenHelpContext(HelpContextOf(help)); });
    help->setAutoDefault(false);
    help->setVisible(QFileInfo::exists(platform::programFile("Help/main.chm")));
    return help;
}

TCheckedEdit::TCheckedEdit(const char *name, int maximum) : m_edit(named(name, new QLineEdit)), m_hint(new QLabel)
{
    m_edit->setMaxLength(maximum);
    m_hint->setProperty("skin", "hint");
    m_hint->setWordWrap(true);
    m_hint->setContentsMargins(8, 4, 8, 4);
    m_hint->hide();
    setLayout(column({m_edit, m_hint}, 4));
    layout()->setContentsMargins({});
    setFocusProxy(m_edit);
    QObject::connect(m_edit, &QLineEdit::textChanged, this, [this] {
        m_hint->hide();
        m_edit->setProperty("skin", {});
    });
}

void TCheckedEdit::ShowError(const QString &reason)
{
    m_hint->setText(reason);
    m_hint->show();
    m_edit->setProperty("skin", "wrong");
    m_edit->setFocus();
    QApplication::beep();
}

std::optional<QString> AskName(const QString &caption, const QString &prompt, const QString &proposal, int maximum,
                               const std::function<QString(const QString &)> &check)
{
    QDialog dialog(QApplication::activeWindow());
    dialog.setWindowTitle(caption);
    auto *name = new TCheckedEdit("edName", maximum);
    name->Edit()->setText(proposal);
    name->Edit()->selectAll();
    auto *buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, [&] {
        if (const QString reason = check(name->Text()); !reason.isEmpty())
            name->ShowError(reason);
        else
            dialog.accept();
    });
    dialog.setLayout(column({field(prompt, name), stretch, buttons}, 16));
    dialog.layout()->setContentsMargins(16, 16, 16, 12);
    SetDialogWidth(dialog, 416);
    return dialog.exec() ? std::optional(name->Text()) : std::nullopt;
}

bool Confirmed(const QString &question, QWidget *parent)
{
    return QMessageBox::question(parent ? parent : QApplication::activeWindow(), tr("Confirmation"), question) == QMessageBox::Yes;
}

} // namespace zqVaxoKrnl
