#include "Adcampaigns/InfoPage.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqUtils/Placeholders.h"
#include <QAction>

using namespace zqStSkinCtrls;

namespace Adcampaigns {

static QString readTemplate(const QString &name)
{
    try {
        if (const QByteArray text = platform::readFile(TemplateFile("Html/" + name)); !text.isEmpty())
            return QString::fromUtf8(text);
    } catch (const Exception &) { // the page tells
    }
    return QString("<link rel='stylesheet' href='%TEMPLATE_PATH%/gui.css'><body class='message'><h1>%1</h1><p>%2</p></body>")
        .arg(QObject::tr("Template not found"), QObject::tr("The template for this info page is not found. Please update your Knowledge Base to fix the "
                                                            "problem. If this doesn't help, try to reinstall Sorvane."));
}

QString TemplateFile(const QString &name)
{
    return platform::programFile("Templates/Adcampaigns/" + name);
}

TInfoPage::TInfoPage(const Actions &actions)
    : m_page(named("InfoPage", new zqHtmlPreview::HtmlView)), m_add(named("rbAddAccount", new QRadioButton(tr("&Add an account dataset")))),
      m_goTo(named("rbGoToPage", new QRadioButton(tr("Go to &page")))), m_last(named("rbLastSession", new QRadioButton(tr("&Open the last session")))),
      m_pages(named("cbPages", new QComboBox)), m_session(named("lbLastSession", styled("hint_text", new QLabel)))
{
    m_page->setFrameShape(QFrame::NoFrame);
    m_page->setAccessibleName(tr("Info page"));
    m_add->setChecked(true);
    m_pages->setAccessibleName(tr("Page"));
    m_pages->setMinimumWidth(140);
    m_session->setTextFormat(Qt::PlainText);
    m_session->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    connect(m_pages, &QComboBox::activated, m_goTo, &QRadioButton::click);
    QPushButton *go = named("go", mainButton(tr("&Go"), [=, this] {
        if (m_goTo->isChecked())
            actions.goToPage(m_pages->currentIndex());
        else
            (m_add->isChecked() ? actions.createAccount : actions.openLastSession)->trigger();
    }));
    m_engineChoices = panel(column({m_add, row({m_goTo, m_pages, stretch}), row({m_last, grow(m_session)}), row({go, stretch})}));
    m_accountChoices = panel(row({named("login", mainButton(tr("&Log In to Account"), [=] { actions.logIn->trigger(); })), stretch,
                                  named("btnEdit", button(tr("Ed&it..."), [=] { actions.editAccount->trigger(); })),
                                  named("btnDelete", button(tr("&Delete"), [=] { actions.deleteAccount->trigger(); }))}));
    for (QWidget *choices : {m_engineChoices, m_accountChoices})
        choices->layout()->setContentsMargins(20, 12, 20, 12);
    auto line = skinned("line", new QWidget);
    line->setFixedHeight(1);
    setLayout(fill(column({grow(m_page), line, m_engineChoices, m_accountChoices}, 0)));
}

void TInfoPage::ShowInfoPage(const TSearchEngine &engine)
{
    showTemplate("_se.html", engine, {{"SE_INFO", engine.SeInfo}, {"COUNTRY", engine.Country.toHtmlEscaped()}, {"LANGUAGE", engine.Language.toHtmlEscaped()}});
    m_pages->clear();
    for (const TSearchEngine::Page &page : engine.Pages)
        m_pages->addItem(page.Description);
    m_pages->setCurrentIndex(m_pages->count() > 1 ? 1 : 0);
    m_pages->setEnabled(m_pages->count());
    m_goTo->setEnabled(m_pages->count());
    m_last->setEnabled(engine.HasSession());
    m_session->setText(engine.HasSession() ? u'"' + engine.Session.Title + u'"' : QString());
    m_add->setChecked(true);
    m_accountChoices->hide();
    m_engineChoices->show();
}

void TInfoPage::ShowInfoPage(const TAccount &account)
{
    const auto date = [](const QDateTime &time) { return time.isValid() ? QLocale().toString(time, QLocale::ShortFormat) : tr("n/a"); };
    showTemplate("_account.html", *account.Engine, {{"ACCOUNT_NAME", account.Description.toHtmlEscaped()}, {"LOGIN", account.Login.toHtmlEscaped()},
                                                    {"CREATE_DATE", date(account.CreatingDate)}, {"LAST_LOGIN_DATE", date(account.LastLoginDate)}});
    m_engineChoices->hide();
    m_accountChoices->show();
}

void TInfoPage::showTemplate(const QString &name, const TSearchEngine &engine, QMap<QString, QString> values)
{
    values.insert({{"TEMPLATE_PATH", platform::programFile("Templates").toHtmlEscaped()},
                   {"PPC_TEMPLATE_PATH", platform::programFile("Templates/Adcampaigns").toHtmlEscaped()},
                   {"SE_LOGO", TemplateFile(engine.SeLogoName).toHtmlEscaped()},
                   {"SE_NAME", engine.Name.toHtmlEscaped()},
                   {"LOGIN_URL", engine.LoginUrl().toHtmlEscaped()}});
    m_page->setHtml(zqUtils::FillPlaceholders(readTemplate(name), values), TemplateFile("Html"));
}

} // namespace Adcampaigns
