#pragma once
// The backup engine as its front ends see it.
//
//     const auto config = CreateStandardConfig();
//     config->GetOptions()->SetValue("storage_backup", DefaultBackupFileName());
//     const auto engine = NewVaultryEngine();
//     engine->AddEventHandler(LogTextEvent, std::make_shared<TdbmTextLogEventHandler>());
//     const Outcome outcome = engine->Run(Validate | Backup, config);
//
// An engine serves one use. It works in the caller's thread and calls the handlers there.
#include "core/NamedValues.h"
#include "platform/objects/Exception.h"

namespace Vaultcommon {

using core::InamedValues;

enum Action { Backup = 1, Restore = 2, Optimize = 4, Update = 8, Reset = 16, Validate = 32 }; // b r o u g v

enum ExitCode { Succeeded = 0, Failed = 100, Cancelled = 253, Refused = 255 };
struct Outcome
{
    ExitCode exitCode = Succeeded;
    QString error{}; // it has been logged
};

inline const QString LogTextEvent = QStringLiteral("event::logText");               // "message" with its own line ends, "iserror"
inline const QString DisplayMsgEvent = QStringLiteral("event::displayMsg");         // "message"
inline const QString ProgressEvent = QStringLiteral("event::progress");             // "position" in percent; repeated during long work
inline const QString AskForRetryEvent = QStringLiteral("event::askForRetry");       // "message"; to cancel is to say no
inline const QString AskForPasswordEvent = QStringLiteral("event::askForPassword"); // answered in "password"
// Any handler may set this to true: the run stops and is rolled back. A commit or rollback that has begun goes on.
inline const QString CancelValue = QStringLiteral("event::cancel");

class IdbmEventHandler : public virtual IInterface
{
public:
    static constexpr Iid<IdbmEventHandler> iid{"{18190002-AA97-4369-8E22-EF726B8CC454}"};
    virtual void Handle(const Ref<InamedValues> &values) = 0;
};
Ref<IdbmEventHandler> MakeEventHandler(std::function<void(InamedValues &values)> handle);

// The groups of data to work on, and the options of the run. Changes stay in memory; names ignore letter case.
class IdbmConfig : public virtual IInterface
{
public:
    static constexpr Iid<IdbmConfig> iid{"{18190001-AA97-4369-8E22-EF726B8CC454}"};
    virtual Ref<InamedValues> GetOptions() = 0;
    virtual int GetEntityCount() = 0;
    virtual Ref<InamedValues> GetEntity(int index) = 0; // none out of range
};

class IdbmConfigEdit : public virtual IInterface
{
public:
    static constexpr Iid<IdbmConfigEdit> iid{"{75A61BE6-293A-4E97-9BC7-6266AF747875}"};
    virtual void DeleteEntity(int index) = 0; // its values can't be used any more
};

class Ivaultry : public virtual IInterface
{
public:
    static constexpr Iid<Ivaultry> iid{"{18190003-AA97-4369-8E22-EF726B8CC454}"};
    virtual void AddEventHandler(const QString &eventName, const Ref<IdbmEventHandler> &handler) = 0;
    virtual int Estimate(int actions, const Ref<IdbmConfig> &config) = 0; // -1: unknown
    // All or nothing. Throws only when what it has begun can't be rolled back.
    virtual Outcome Run(int actions, const Ref<IdbmConfig> &config) = 0;
    // From now on runs neither commit nor roll back nor log their failure, until one of the next two is called.
    virtual void BeginTransaction(const QString &logFileName) = 0;
    // They also end what a killed program has left. A commit that had begun is finished, whichever is called.
    virtual void Rollback(const Ref<IdbmConfig> &config) = 0;
    virtual void Commit(const Ref<IdbmConfig> &config) = 0;
};

Ref<Ivaultry> NewVaultryEngine(); // loads the library Vaultengine

} // namespace Vaultcommon
