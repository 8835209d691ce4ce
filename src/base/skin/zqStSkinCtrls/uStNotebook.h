#pragma once
// The pages of a wizard, one after the other, with its banner and buttons.
//
//     m_wizard = new TstWizardNotebook(this, {
//         {tr("Step 1"), tr("Enter details for a new website"), column({field(tr("Website address"), editor(m_address)), …})},
//         {tr("Step 2"), tr("Check and confirm details you provided"), …},
//     });
//     m_wizard->mayChange = [this](int page) { return page == 0 || checkAddress(); };
//     setLayout(m_wizard->dialogLayout({button(tr("&Help"), [this] { help(); })}));
//
// The last page's Next accepts the dialog. currentChanged(int) tells that a page is shown. Pages without steps (settings, views
// behind tabs) are `pages` and `tabs` in Blocks.h.
#include "zqStSkinCtrls/Layouts.h"
#include <QStackedWidget>

namespace zqStSkinCtrls {

class TstWizardNotebook : public QStackedWidget
{
public:
    struct Page
    {
        QString header, info;
        LayoutItem content;
    };
    TstWizardNotebook(QDialog *dialog, const QList<Page> &pages, const QString &finish = {}); // "Finish"

    // The whole dialog. Further buttons stand after Cancel.
    QVBoxLayout *dialogLayout(const QList<LayoutItem> &buttons = {});

    bool isLastPage() const { return currentIndex() == count() - 1; }
    void next();
    void back();
    QPushButton *btnNext() const { return m_next; }

    std::function<bool(int page)> mayChange; // asked by Next and Previous before that page is shown

private:
    void go(int page);
    void showPage();

    QDialog *m_dialog;
    QList<std::pair<QString, QString>> m_captions;
    QString m_finish;
    QWidget *m_banner, *m_steps;
    QPushButton *m_back, *m_next;
};

} // namespace zqStSkinCtrls
