#include "ZQEMailFindC/ZQEMailFindCmp.h"
#include "platform/objects/Exception.h"
#include "platform/system/Application.h"

namespace ZQEMailFindC {

Ref<IZQEMailFindScanner> TZQEMailFindCmp::engine() const
{
    const std::lock_guard lock(m_guard);
    if (!m_engine)
        m_engine = query<IZQEMailFindScanner>(platform::exported<decltype(GetTZQEObject)>("ZQEMailFind", "GetTZQEObject")());
    return m_engine;
}

TZQEMailFindCurrentStatus TZQEMailFindCmp::GetCurrentStatus() const
{
    const std::lock_guard lock(m_guard);
    return m_engine ? m_engine->GetCurrentStatus() : TZQEMailFindCurrentStatus::Idle;
}

TZQEMailFindProgressRecord TZQEMailFindCmp::Run(const TZQEMailFindConfig &config, std::stop_token stop)
{
    QString failure;
    TZQEMailFindEvents events = *this;
    events.OnShowMsgEvent = [&](const QString &message) { failure = message; };
    engine()->Start(config, events, false);
    const std::stop_callback passOn(stop, [this] { Stop(false); });
    engine()->Wait();
    if (!failure.isEmpty())
        throw Exception(failure);
    return ReadProgressData();
}

} // namespace ZQEMailFindC
