#pragma once
// The window of a test: a log of its steps, a verdict, Start and Stop. A test runs on the main thread, whose waits serve messages.
#include "framework/contracts/NetworkCheck.h"
#include "zqdlgs/Dialogs.h"
#include <stop_token>

class QProgressBar;

namespace zqHtmlPreview {
class HtmlView;
}

namespace zqConnect {

struct TCheckerTexts
{
    QString caption, info;
    QString before, testing, cancelling; // in the status line, as the next
    QString succeeded, failed, cancelled;
    QString cancelledLine; // of the log
    QString helpLink;
    QString settingsPage;
    int helpContext; // the next one tells what to do about a failure
};

class TCheckerForm : public zqdlgs::TdlgSimple1
{
protected:
    TCheckerForm(const TCheckerTexts &texts, const TCheckParams &params);

    virtual void Test(std::stop_token stop) = 0; // an Abort after the stop
    QString Advice;                              // set by the test as soon as it has failed
    QString Success;                             // HTML, for when it hasn't

    void BeginStep(const QString &text, int attempt = 1);
    void StepSucceeded() { log("OK<br>"); }
    void StepFailed(const QString &why);
    void LogLine(const QString &text);
    void SetProgress(int steps); // of three

    void showEvent(QShowEvent *event) override;
    void reject() override;

private:
    void log(const QString &html);
    void start();
    void showStatus(const QString &text, bool isAlert = false);

    const TCheckerTexts m_texts;
    bool m_startsByItself;
    std::optional<std::stop_source> m_running;
    QString m_template = "%LOG_MESSAGE%", m_log;
    zqHtmlPreview::HtmlView *m_view;
    QLabel *m_status;
    QProgressBar *m_progress;
    QPushButton *m_start, *m_stop, *m_link;
};

TCheckerForm *NewConnectChecker(const TCheckParams &params);
TCheckerForm *NewMailChecker(const TCheckParams &params);

} // namespace zqConnect
