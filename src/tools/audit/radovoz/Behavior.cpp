#include "radovoz/Behavior.h"
#include "Inspectcfg/AuditSettings.h"
#include "core/Coreinst.h"
#include "core/Logmessages.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uzqTools.h"

namespace radovoz {

void TFormBehavior::ShowMessage(const QString &html, int kind)
{
    zqVaxoUtils::MessageToMeX(Inspectcfg::PluginName, m_project, html, kind);
}

void TFormBehavior::OptionsPostponed()
{
    if (!m_quiet.hasExpired())
        return;
    m_quiet.setRemainingTime(2000);
    ShowMessage(tr("Scan is currently in progress. The new settings will not apply until the next scan."), core::LogWarning | core::HidesByItself);
}

void TScheduledBehavior::ShowMessage(const QString &html, int kind)
{
    if (const auto events = core::EventManager())
        events->Channel(QStringLiteral("task::message"))->Post(m_task.lock(), kind, toVariant(core::CreateLogMessage(kind, html)));
}

void TScheduledBehavior::SignalProgress(int percent)
{
    const auto task = m_task.lock();
    const auto events = core::EventManager();
    if (!task || !events)
        return;
    task->SetProgress(percent);
    events->Channel(QStringLiteral("task::process"))->Post(task, percent, QString());
}

} // namespace radovoz
