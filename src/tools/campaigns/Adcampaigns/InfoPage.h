#pragma once
// What an engine or account shows while it doesn't browse: a page made from a template, and its choices below.
#include "Adcampaigns/ppcData.h"
#include <QWidget>

class QComboBox;
class QLabel;
class QRadioButton;

namespace zqHtmlPreview {
class HtmlView;
}

namespace Adcampaigns {

QString TemplateFile(const QString &name); // in the tool's folder of templates

class TInfoPage : public QWidget
{
public:
    struct Actions
    {
        QAction *createAccount, *openLastSession, *logIn, *editAccount, *deleteAccount;
        std::function<void(int index)> goToPage;
    };
    explicit TInfoPage(const Actions &actions);

    void ShowInfoPage(const TSearchEngine &engine);
    void ShowInfoPage(const TAccount &account);

private:
    void showTemplate(const QString &name, const TSearchEngine &engine, QMap<QString, QString> values);

    zqHtmlPreview::HtmlView *const m_page;
    QRadioButton *const m_add, *const m_goTo, *const m_last;
    QComboBox *const m_pages;
    QLabel *const m_session;
    QWidget *m_engineChoices, *m_accountChoices;
};

} // namespace Adcampaigns
