#pragma once
// Short forms of what tools tell the host.
#include "core/Logmessages.h"

namespace jxplugincommon {

Ref<core::ILogItem> GetMessageForLog(const core::LogText &text, int kind, const QVariant &details = {});
void EventChannelNotify(const QString &channel, const Ref<IInterface> &sender, int code, const QVariant &value = {});
// Writes into the log of a scheduled task. Any thread.
void TellTask(const Ref<IInterface> &task, const core::LogText &text, int kind, const QVariant &details = {});
QString StoppedText(); // who has stopped it. Any thread

} // namespace jxplugincommon
