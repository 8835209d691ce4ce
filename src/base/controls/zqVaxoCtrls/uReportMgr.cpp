#include "zqVaxoCtrls/uReportMgr.h"
#include "core/Coreinst.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/HostMessages.h"
#include "platform/threads/Messages.h"
#include <QEvent>
#include <QWidget>

using namespace zqVaxoKrnl;

namespace zqVaxoCtrls {

TReportMgr::TReportMgr(QWidget *window) : QObject(window), m_window(window)
{
    window->installEventFilter(this);
    platform::handleMessages(window, [this](const platform::Message &message) -> std::optional<qintptr> {
        if (message.id == WM_QUERYREPORTACTIONS)
            return m_enabled;
        if (message.id != WM_REPORTCOMMAND)
            return {};
        const int action = int(message.wParam) - 1;
        const bool isOffered = action >= 0 && action < 5 && m_enabled & 1 << action; // the report may have gone since the user chose
        const auto call = isOffered ? m_calls[action] : nullptr; // the window may close before its mail is sent
        if (call)
            call();
        return 0;
    });
}

void TReportMgr::SetEnabled(ReportAction action, bool enabled)
{
    if (action == ReportAction::Mail && enabled)
        enabled = core::Core()->Obtain("jxEMail") != nullptr; // nothing else sends it
    const int bit = 1 << (int(action) - 1);
    const int now = enabled ? m_enabled | bit : m_enabled & ~bit;
    if (std::exchange(m_enabled, now) != now)
        core::Host()->reportCommandsChanged();
}

bool TReportMgr::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::Show || event->type() == QEvent::Hide)
        core::Host()->reportCommandsChanged();
    return false;
}

} // namespace zqVaxoCtrls
