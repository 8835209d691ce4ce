#include "Vaultengine/Events.h"
#include "Vaultcommon/Config.h"

namespace Vaultengine {

Ref<InamedValues> TdbmEventHandlers::Fire(const QString &eventName, const QVariantMap &values)
{
    const auto bag = CreateOptions(values);
    for (const auto &handler : m_handlers.value(eventName)) {
        try {
            handler->Handle(bag);
        } catch (const Exception &) {
            if (!m_unstoppable)
                throw;
            bag->SetValue(CancelValue, true);
        }
        if (bag->GetValue(CancelValue).toBool() && !m_unstoppable && !std::exchange(m_aborted, true))
            throw EAbortedByUser();
    }
    return bag;
}

void TdbmEventHandlers::Progress(int done, int total)
{
    m_position = total > 0 ? qRound(100.0 * done / total) : 100;
    m_sinceProgress.invalidate();
    Pulse();
}

void TdbmEventHandlers::Pulse()
{
    if (m_sinceProgress.isValid() && !m_sinceProgress.hasExpired(100))
        return;
    m_sinceProgress.start();
    Fire(ProgressEvent, {{"position", m_position}});
}

QString TdbmEventHandlers::AskForPassword()
{
    const auto answer = Fire(AskForPasswordEvent);
    if (answer->GetValue(CancelValue).toBool())
        throw EAbortedByUser();
    return answer->GetValue("password").toString();
}

} // namespace Vaultengine
