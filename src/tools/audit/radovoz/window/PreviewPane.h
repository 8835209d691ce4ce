#pragma once
// A page of the site in a real browser. There the user can also fill in its forms, which the next scan then sends.
#include "radovoz/Site.h"
#include <QWidget>

class QGroupBox;
class QLineEdit;

namespace zqie {
class BrowserView;
}
namespace zqStSkinTree {
class TTree;
}

namespace radovoz {

class TPreviewPane : public QWidget
{
    Q_OBJECT

public:
    explicit TPreviewPane(TSite &site);

    void ShowPage(int page, bool catchesForms); // -1: none
    void Stop();

Q_SIGNALS:
    void FormsChanged(); // and with them the site's pages and marks
    void Progress(int percent);

private:
    void makeBrowser();
    void makeFormList();
    QString addressOf(const TPage &page) const;
    void load(const QString &address);
    void loadWanted();
    void addForm(const TFormSubmission &submission);
    void showForms();
    void changeSelectedForms(const std::function<void(int form)> &change);

    TSite &m_site;
    int m_page = -1;
    bool m_catchesForms = false;
    QString m_wanted; // until the browser has it
    QList<TFormData> m_forms;
    QGroupBox *m_sheet;
    QLineEdit *m_address;
    QWidget *m_buttons, *m_browserPlace;
    zqie::BrowserView *m_browser = nullptr; // with the first page: it is slow to start
    zqStSkinTree::TTree *m_formList;
};

} // namespace radovoz
