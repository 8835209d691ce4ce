#pragma once
// What the host's dialogs have in common: a banner, the content, the buttons at the bottom.
//
//     setLayout(DialogLayout(new TBanner(tr("Confirmation"), tr("…")), column({…}), {stretch, okCancel(this)}));
#include "zqStSkinCtrls/Layouts.h"
#include <QDialog>
#include <QLineEdit>

namespace zqVaxoKrnl {

class TBanner : public QWidget
{
public:
    TBanner(const QString &header, const QString &information, const zqStSkinCtrls::LayoutItem &right = zqStSkinCtrls::space(0));
    void SetTexts(const QString &header, const QString &information);

private:
    QLabel *m_header, *m_information;
};

QLayout *DialogLayout(TBanner *banner, QLayout *content, const QList<zqStSkinCtrls::LayoutItem> &buttons);
void SetDialogWidth(QDialog &dialog, int width); // and the height that its texts need then
QPushButton *HelpButton(); // opens the topic of the dialog's property "helpContext"; hidden while the suite has no help

// A field with room for what is wrong with it, right below, until it is changed.
class TCheckedEdit : public QWidget
{
public:
    explicit TCheckedEdit(const char *name, int maximum);
    QLineEdit *Edit() const { return m_edit; }
    QString Text() const { return m_edit->text().trimmed(); }
    void ShowError(const QString &reason); // and leads the user there

private:
    QLineEdit *m_edit;
    QLabel *m_hint;
};

// Asks for a name until `check` finds nothing wrong with it, or the user cancels.
std::optional<QString> AskName(const QString &caption, const QString &prompt, const QString &proposal, int maximum,
                               const std::function<QString(const QString &)> &check);

bool Confirmed(const QString &question, QWidget *parent = nullptr); // Yes or No

} // namespace zqVaxoKrnl
