#include "jxplugincommon/jxplugincommon.h"
#include "core/Coreinst.h"
#include "core/Logmessages.h"

namespace jxplugincommon {

Ref<core::ILogItem> GetMessageForLog(const QString &text, int kind, const QVariant &data)
{
    return core::CreateLogMessage(kind, text, QDateTime::currentDateTime(), data);
}

void EventChannelNotify(const QString &channel, const Ref<IInterface> &sender, int code, const QVariant &value)
{
    if (const auto events = core::EventManager()) // none while the process ends
        events->Channel(channel)->Post(sender, code, value);
}

} // namespace jxplugincommon
