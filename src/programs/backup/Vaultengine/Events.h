#pragma once
#include "Vaultcommon/Vaultry.h"
#include <QElapsedTimer>

namespace Vaultengine {

using namespace Vaultcommon;

// No Exception: nothing that tries again or reinstalls after a failure may take it for one.
class EAbortedByUser : public std::exception
{
public:
    const char *what() const noexcept override { return "Aborted by the user"; }
};

// The engine's only way to the user.
class TdbmEventHandlers
{
public:
    void Add(const QString &eventName, const Ref<IdbmEventHandler> &handler) { m_handlers[eventName] << handler; }
    bool IsHandled(const QString &eventName) const { return m_handlers.contains(eventName); }
    // Gives the values with the answers. The first cancel throws EAbortedByUser; later ones are for the caller to see.
    Ref<InamedValues> Fire(const QString &eventName, const QVariantMap &values = {});

    void LogText(const QString &message, bool isError = false) { Fire(LogTextEvent, {{"message", message}, {"iserror", isError}}); }
    void Progress(int done, int total);
    void Pulse(); // often during long work: the chance to cancel it
    QString AskForPassword(); // empty when there is nobody to ask

    // For what must not stop halfway: until the guard ends, neither a cancel nor a failure of a handler is thrown.
    [[nodiscard]] auto Unstoppable()
    {
        return qScopeGuard([this, before = std::exchange(m_unstoppable, true)] { m_unstoppable = before; });
    }

private:
    QHash<QString, QList<Ref<IdbmEventHandler>>> m_handlers;
    bool m_aborted = false, m_unstoppable = false;
    int m_position = 0;
    QElapsedTimer m_sinceProgress;
};

} // namespace Vaultengine
