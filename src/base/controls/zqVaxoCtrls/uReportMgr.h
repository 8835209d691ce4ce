#pragma once
// The main window's report commands for a tool window: it says which it offers, and is called when the user chooses one.
//
//     m_reports = new TReportMgr(this);
//     m_reports->On(ReportAction::Print, [this] { report()->Print(); });
//     m_reports->SetEnabled(ReportAction::Print, hasData);
#include <QObject>
#include <array>
#include <functional>

class QWidget;

namespace zqVaxoCtrls {

enum class ReportAction { Print = 1, Preview, Export, Mail, Publish };

class TReportMgr : public QObject
{
public:
    explicit TReportMgr(QWidget *window); // which owns it

    void On(ReportAction action, std::function<void()> call) { m_calls[int(action) - 1] = std::move(call); }
    void SetEnabled(ReportAction action, bool enabled);

protected:
    bool eventFilter(QObject *, QEvent *event) override;

private:
    QWidget *m_window;
    std::array<std::function<void()>, 5> m_calls;
    int m_enabled = 0; // a bit for each
};

} // namespace zqVaxoCtrls
