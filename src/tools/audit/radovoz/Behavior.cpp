/*
 * Passes what a site has to tell on to its owner: the host's log for a window, the scheduler for a
 * task. The task is held weakly and locked anew for each call, so a site neither keeps its task
 * alive nor uses one that is gone.
 */
#include "radovoz/Behavior.h"
#include "Inspectcfg/AuditSettings.h"
#include "core/Coreinst.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uzqTools.h"

namespace radovoz {

void TFormBehavior::ShowMessage(const core::LogText &text, int kind)
{
    zqVaxoUtils::MessageToMeX(Inspectcfg::PluginName, m_project, text, kind);
}

void TFormBehavior::OptionsPostponed()
{
    // A new timer has already expired, so the first call shows the message. Calls in the next two
    // seconds are dropped and don't prolong the pause.
    if (!m_quiet.hasExpired())
        return;
    m_quiet.setRemainingTime(2000);
    ShowMessage(tr("Scan is currently in progress. The new settings will not apply until the next scan."), core::LogWarning | core::HidesByItself);
}

void TScheduledBehavior::ShowMessage(const core::LogText &text, int kind)
{
    jxplugincommon::TellTask(m_task.lock(), text, kind + 1); // the scheduler counts from fatal errors
}

void TScheduledBehavior::Alarm(const core::LogText &text)
{
    TSiteBehavior::Alarm(text);
    if (const auto task = m_task.lock())
        zqVaxoUtils::MessageToMeX(Inspectcfg::PluginName, task->GetSite()->GetId(), text, core::LogWarning);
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
