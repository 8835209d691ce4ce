#pragma once
// Short forms of what tools tell the host.
#include "core/Log.h"

namespace jxplugincommon {

Ref<core::ILogItem> GetMessageForLog(const QString &text, int kind, const QVariant &data = {}); // for "task::message"
void EventChannelNotify(const QString &channel, const Ref<IInterface> &sender, int code, const QVariant &value = {});

} // namespace jxplugincommon
