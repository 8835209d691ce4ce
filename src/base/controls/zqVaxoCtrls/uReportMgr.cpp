#include "zqVaxoCtrls/uReportMgr.h"
#include "core/Coreinst.h"
#include "framework/contracts/HostMessages.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QEvent>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QWidget>

using namespace zqVaxoKrnl;

namespace zqVaxoCtrls {

static void tellHost(qintptr action, qintptr state)
{
    platform::postMessage(zqVaxoUtils::MainFormHandle(), WM_REPORTACTIONS, action, state);
}

static bool isActive(const QWidget *window)
{
    const auto place = qobject_cast<QMdiSubWindow *>(window->parentWidget());
    return place && place->mdiArea() && place->mdiArea()->currentSubWindow() == place;
}

TReportMgr::TReportMgr(QWidget *window) : QObject(window), m_window(window)
{
    window->installEventFilter(this);
    platform::handleMessages(window, [this](const platform::Message &message) -> std::optional<qintptr> {
        if (message.id == WM_QUERYREPORTACTIONS)
            return m_enabled;
        if (message.id != WM_REPORTCOMMAND)
            return {};
        if (message.wParam >= 1 && message.wParam <= 5 && m_calls[message.wParam - 1])
            m_calls[message.wParam - 1]();
        return 0;
    });
}

void TReportMgr::SetEnabled(ReportAction action, bool enabled)
{
    if (action == ReportAction::Mail && enabled)
        enabled = core::Core()->Obtain("jxEMail") != nullptr; // nothing else sends it
    const int bit = 1 << (int(action) - 1);
    m_enabled = enabled ? m_enabled | bit : m_enabled & ~bit;
    if (isActive(m_window))
        tellHost(int(action), enabled);
}

bool TReportMgr::eventFilter(QObject *, QEvent *event)
{
    if (event->type() == QEvent::Show || event->type() == QEvent::Hide)
        tellHost(-1, -1); // the window now in front is asked
    return false;
}

} // namespace zqVaxoCtrls
