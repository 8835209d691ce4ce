#include "zqConnect/CheckerForm.h"
#include "core/Corebase.h"
#include "framework/contracts/Host.h"
#include "platform/objects/Exception.h"
#include "platform/system/Application.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QFile>
#include <QProgressBar>
#include <QScrollBar>
#include <QTimer>

using namespace zqStSkinCtrls;

namespace zqConnect {

static QString templateFolder()
{
    return platform::programFile("Templates/zqConnect");
}

static QString stamped(const QString &text)
{
    return QTime::currentTime().toString("hh:mm:ss ") + text.toHtmlEscaped();
}

TCheckerForm::TCheckerForm(const TCheckerTexts &texts, const TCheckParams &params)
    : TdlgSimple1(texts.caption, texts.info, texts.helpContext, QDialogButtonBox::Close), m_texts(texts), m_startsByItself(params.StartTest),
      m_view(named("LogViewer", new zqHtmlPreview::HtmlView([](const QString &context) {
          core::Host()->openHelp(context.toInt());
      }))),
      m_status(named("lblStatus", text({}))), m_progress(new QProgressBar),
      m_start(named("btnStart", zqStSkinCtrls::button(tr("&Start test"), [this] { start(); }))),
      m_stop(named("btnStop", stopButton(tr("S&top"), [this] {
          m_running->request_stop();
          m_stop->setEnabled(false);
          showStatus(m_texts.cancelling);
      }))),
      m_link(link(tr("Connection Settings"), [this] {
          core::Host()->showSettings({}, m_texts.settingsPage);
      }))
{
    setWindowTitle(texts.caption);
    if (QFile page(templateFolder() + "/connection-test.htm"); page.open(QIODevice::ReadOnly))
        m_template = QString::fromUtf8(page.readAll());
    m_progress->setRange(0, 3);
    m_progress->setTextVisible(false);
    setContent(column({m_status, m_progress, grow(m_view)}), {m_start, m_stop, m_link});
    m_link->setVisible(params.ShowLink);
    m_stop->setEnabled(false);
    showStatus(texts.before);
    resize(620, 460);
}

void TCheckerForm::showEvent(QShowEvent *event)
{
    TdlgSimple1::showEvent(event);
    if (std::exchange(m_startsByItself, false))
        QTimer::singleShot(0, this, &TCheckerForm::start);
}

void TCheckerForm::reject()
{
    if (m_running)
        m_stop->click();
    else
        TdlgSimple1::reject();
}

void TCheckerForm::start()
{
    const auto showRunning = [this](bool is) {
        for (QWidget *each : {m_start, m_link, button(QDialogButtonBox::Close)})
            each->setEnabled(!is);
        m_stop->setEnabled(is);
        (is ? m_stop : button(QDialogButtonBox::Close))->setFocus();
    };
    const std::stop_token stop = m_running.emplace().get_token();
    showRunning(true);
    showStatus(m_texts.testing);
    m_log.clear();
    Advice.clear();
    SetProgress(0);
    try {
        Test(stop);
    } catch (const Abort &) {
    } catch (const Exception &error) {
        Advice = error.text();
    }
    const QString advice = Advice.isEmpty()
        ? QString()
        : QString("<br>%1<br><br><a href=\"%2\">%3</a>").arg(Advice.toHtmlEscaped(), QString::number(m_texts.helpContext + 1), m_texts.helpLink);
    if (stop.stop_requested()) {
        log("<br>" + stamped(m_texts.cancelledLine) + "<br>" + advice);
        showStatus(m_texts.cancelled, true);
        SetProgress(0);
    } else {
        LogLine(tr("Done"));
        log(advice.isEmpty() ? "<br>" + Success : advice);
        showStatus(advice.isEmpty() ? m_texts.succeeded : m_texts.failed, !advice.isEmpty());
    }
    m_running.reset();
    showRunning(false);
}

void TCheckerForm::showStatus(const QString &text, bool isAlert)
{
    m_status->setText(text);
    styled(isAlert ? "red_alert" : "text", m_status)->update();
}

void TCheckerForm::log(const QString &html)
{
    m_log += html;
    m_view->setHtml(QString(m_template).replace("%ZUZ_UI_CSS_STYLE_FILE%", zqVaxoUtils::GetUICSSFilename(true), Qt::CaseInsensitive)
                        .replace("%LOG_MESSAGE%", m_log, Qt::CaseInsensitive), templateFolder());
    m_view->verticalScrollBar()->triggerAction(QAbstractSlider::SliderToMaximum);
}

void TCheckerForm::LogLine(const QString &text)
{
    log(stamped(text) + "<br>");
}

void TCheckerForm::BeginStep(const QString &text, int attempt)
{
    log(stamped(text) + (attempt > 1 ? tr(", attempt %1...").arg(attempt) + u' ' : "... "));
}

void TCheckerForm::StepFailed(const QString &why)
{
    log("<span class=\"reddish\">" + tr("failed") + "</span><br>");
    LogLine(why);
}

void TCheckerForm::SetProgress(int steps)
{
    m_progress->setValue(steps);
}

namespace {

class TChecker : public Object<INetworkChecker>
{
public:
    explicit TChecker(TCheckerForm *form) : m_form(form) {}
    ~TChecker() override { delete m_form; }
    void Show() override { m_form->show(); }
    int ShowModal() override { return m_form->exec(); }
    void Hide() override { m_form->hide(); }
    void Close() override { m_form->close(); }

private:
    const QPointer<TCheckerForm> m_form;
};

class TNetworkCheckMgr : public core::TBaseManager<INetworkCheckMgr>
{
public:
    Ref<INetworkChecker> CreateChecker(TCheckKind kind, const TCheckParams &params) override
    {
        return std::make_shared<TChecker>(kind == MailTest ? NewMailChecker(params) : NewConnectChecker(params));
    }
};

} // namespace
} // namespace zqConnect

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<zqConnect::TNetworkCheckMgr>();
}
