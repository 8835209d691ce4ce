/*
 * Turns what a tool has to say into events for the host: a text becomes a log item with the
 * present time and is posted on a named channel, with its task as the sender.
 */
#include "jxplugincommon/jxplugincommon.h"
#include "framework/contracts/Host.h"
#include "platform/objects/Text.h"

namespace jxplugincommon {

Ref<core::ILogItem> GetMessageForLog(const core::LogText &text, int kind, const QVariant &details)
{
    return core::CreateLogMessage(kind, text, QDateTime::currentDateTime(), details);
}

void EventChannelNotify(const QString &channel, const Ref<IInterface> &sender, int code, const QVariant &value)
{
    if (const auto events = core::EventManager()) // none while the process ends
        events->Channel(channel)->Post(sender, code, value);
}

void TellTask(const Ref<IInterface> &task, const core::LogText &text, int kind, const QVariant &details)
{
    // The item travels as the event's value; a listener gets it back with fromVariant().
    EventChannelNotify("task::message", task, kind, toVariant(GetMessageForLog(text, kind, details)));
}

QString StoppedText()
{
    // Decided at the time of the call, not when the task was stopped.
    return core::Host()->sessionEnds() ? tr("Cut off by the end of your session on this computer") : tr("Cancelled by user");
}

} // namespace jxplugincommon
