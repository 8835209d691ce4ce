#pragma once
// How the host's dialogs are built: a banner with a header and a line of information, the content, the buttons at the bottom.
#include <QDialog>

class QBoxLayout;
class QLabel;
class QLineEdit;
class QPushButton;

namespace zqVaxoKrnl {

class TDialog : public QDialog
{
public:
    TDialog(const QString &caption, QWidget *parent);
    void SetBanner(const QString &header, const QString &information);

    QBoxLayout *Banner() const { return m_banner; }   // what is added stands at its right
    QBoxLayout *Content() const { return m_content; } // from top to bottom
    QBoxLayout *Buttons() const { return m_buttons; } // what is added stands at the right
    QPushButton *AddButton(const char *name, const QString &text);
    QPushButton *AddMainButton(const char *name, const QString &text); // the one that Enter presses
    void AddCancel(const QString &text);
    void AddHelp(int context); // while the suite has help

private:
    QLabel *m_header, *m_information;
    QBoxLayout *m_banner, *m_content, *m_buttons;
};

QLabel *StyledLabel(const QString &text, const char *style); // a text style of the skin
// A label above its field, which the label's mnemonic goes to.
void AddField(QBoxLayout *layout, const QString &label, QWidget *field);

// Marks a field as wrong, with the reason right below it, until it is changed.
class TFieldError
{
public:
    explicit TFieldError(QLineEdit *field);
    QWidget *Hint() const; // for the line below the field
    void Show(const QString &reason);
    void Hide();

private:
    QLineEdit *m_field;
    QLabel *m_hint;
};

} // namespace zqVaxoKrnl
