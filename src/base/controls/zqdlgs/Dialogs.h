#pragma once
// The dialogs that those of the tools derive from.
//
//     class TAddSiteDlg : public zqdlgs::TdlgSimple3
//     {
//     public:
//         TAddSiteDlg() : TdlgSimple3(tr("New website"), tr("Enter its address."), 20310) { setContent(form({…})); }
//     };
//
// A mistake belongs in accept(): tellWrong(field, why) and return, so that the dialog stays open with all that was typed.
#include "zqStSkinCtrls/Blocks.h"
#include <QDialog>

namespace zqdlgs {

// A banner, the content, and buttons below. A help context of 0 has no Help button.
class TdlgSimple1 : public QDialog
{
public:
    int exec() override; // brings the program to the front

    // Adds "Don't show this again". Once the user has accepted with it, exec() accepts without showing the dialog. Before setContent().
    void setDSAIdent(const QString &ident);

protected:
    TdlgSimple1(const QString &header, const QString &info, int helpContext, QDialogButtonBox::StandardButtons buttons);

    void setContent(const zqStSkinCtrls::LayoutItem &content);
    void setContent(const zqStSkinCtrls::LayoutItem &content, const QList<zqStSkinCtrls::LayoutItem> &left); // beside the buttons
    QLabel *lblHeader() const { return findChild<QLabel *>("lblHeader"); }
    QLabel *lblInfo() const { return findChild<QLabel *>("lblInfo"); }
    QPushButton *button(QDialogButtonBox::StandardButton which) const { return m_buttons->button(which); }

private:
    QWidget *m_banner;
    QDialogButtonBox *m_buttons;
    QCheckBox *m_never = nullptr;
    QString m_ident;
};

// Cancel and Help.
class TdlgSimple2 : public TdlgSimple1
{
protected:
    TdlgSimple2(const QString &header, const QString &info, int helpContext = 0)
        : TdlgSimple1(header, info, helpContext, QDialogButtonBox::Cancel) {}
};

// OK, Cancel and Help.
class TdlgSimple3 : public TdlgSimple1
{
protected:
    TdlgSimple3(const QString &header, const QString &info, int helpContext = 0)
        : TdlgSimple1(header, info, helpContext, QDialogButtonBox::Ok | QDialogButtonBox::Cancel) {}
};

// A message with controls of its own below "Show details". For one with texts only take QMessageBox.
class TdlgDetails1 : public QDialog
{
public:
    // `picture` is one of Pictures.h: "main/large/question".
    TdlgDetails1(const QString &picture, const QString &header, const QString &description, QDialogButtonBox *buttons, QWidget *details,
        const QString &switcherText = {}); // "Show details"

    bool DetailsShowing() const { return m_switcher->isChecked(); }
    void ShowDetails(bool show = true) { m_switcher->setChecked(show); }
    void HideDetails() { ShowDetails(false); }
    void ToggleDetails() { m_switcher->toggle(); }

private:
    QCheckBox *m_switcher;
};

// Buttons that do what they do everywhere; the first one is the main button.
QDialogButtonBox *dialogButtons(QDialog *dialog, QDialogButtonBox::StandardButtons buttons, int helpContext = 0);

// A page of HTML with a Close button. Links open in the browser. Throws when the file can't be read.
void ShowHTMLViewer(const QString &folder, const QString &fileName, const QString &caption, const QString &header, const QString &info);

} // namespace zqdlgs
