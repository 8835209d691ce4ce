#pragma once
#include "Vaultengine/Context.h"

namespace Vaultengine {

// Data that was found corrupt: another try is of no use.
class EKVError : public Exception
{
    using Exception::Exception;
};

// Does the work of a run for one entity of the configuration. Before it changes anything it saves in the log how to undo that.
class TdbmCustomObject
{
public:
    TdbmCustomObject(TdbmContext &context, const InamedValues &entity) : m_context(context), m_name(entity.GetValue("name").toString()) {}
    virtual ~TdbmCustomObject() = default;

    virtual void Execute(int actions) = 0;
    virtual void PerformAction(zqxml::TXmlNode action) = 0; // one that it has written into the log, in this or an earlier process

    TdbmContext &context() const { return m_context; }
    TdbmEventHandlers &events() const { return m_context.GetEventHandlers(); }
    void LogText(const QString &message) const { events().LogText(message); }
    void LogOk() const { LogText(QStringLiteral("ok\r\n")); }

    // After a failure the user is asked whether to try again. With nobody to ask, three more tries are made.
    void RunWithRetry(const std::function<void()> &step, int silentTries = 0) const; // those after each yes

protected:
    TdbmTransactionLog &log() const { return m_context.GetTransactionLog(); }

    TdbmContext &m_context;
    const QString m_name;
};

std::unique_ptr<TdbmCustomObject> NewRegistryValue(TdbmContext &context, const InamedValues &entity);

} // namespace Vaultengine
