#include "Vaultcommon/BackupList.h"
#include "Vaultengine/Databases.h"
#include "platform/objects/Text.h"
#include "zqBase/uKernelConsts.h"

using namespace Qt::StringLiterals;
using zqxml::TXmlNode;

namespace Vaultengine {
namespace {

std::unique_ptr<TdbmCustomObject> CreateObject(const QString &typeName, TdbmContext &context, const InamedValues &entity)
{
    const QString type = typeName.toUpper();
    if (type == u"FILE")
        return std::make_unique<TdbmFile>(context, entity);
    if (type == u"FOLDER")
        return std::make_unique<TdbmFolder>(context, entity);
    if (type == u"QDB")
        return std::make_unique<TdbmDatabaseFile>(context, entity);
    if (type == u"QMT")
        return std::make_unique<TdbmQMT>(context, entity);
    if (type == u"SETTINGS")
        return std::make_unique<TdbmSettings>(context, entity);
    if (type == u"REGVALUE")
        return NewRegistryValue(context, entity);
    throw Exception(tr("The current version of Vaultry does not support the object type \"%1\".").arg(typeName));
}

class TvaultryEngine : public Object<Ivaultry>
{
public:
    void AddEventHandler(const QString &eventName, const Ref<IdbmEventHandler> &handler) override { m_events.Add(eventName, handler); }
    int Estimate(int, const Ref<IdbmConfig> &) override { return -1; }
    Outcome Run(int actions, const Ref<IdbmConfig> &config) override;

    void BeginTransaction(const QString &logFileName) override
    {
        if (m_log)
            throw Exception(tr("No nested transaction allowed"));
        m_log = std::make_shared<TdbmTransactionLog>(ExpandPathMacros(logFileName));
    }
    void Rollback(const Ref<IdbmConfig> &config) override
    {
        TdbmContext context(config, std::exchange(m_log, {}), &m_events);
        finish(context, TdbmTransactionLog::Rollback);
    }
    void Commit(const Ref<IdbmConfig> &config) override
    {
        TdbmContext context(config, std::exchange(m_log, {}), &m_events);
        finish(context, TdbmTransactionLog::Commit);
    }

private:
    Outcome attempt(int actions, const Ref<IdbmConfig> &config);
    void logHeader(int actions, TdbmContext &context);
    void executeEntities(int actions, IdbmConfig &config, TdbmContext &context);
    void finish(TdbmContext &context, TdbmTransactionLog::List list);
    void listBackup(const Ref<InamedValues> &options);

    TdbmEventHandlers m_events;
    std::shared_ptr<TdbmTransactionLog> m_log; // after BeginTransaction()
};

Outcome TvaultryEngine::Run(int actions, const Ref<IdbmConfig> &config)
{
    if (config->GetEntityCount() == 0)
        return {};
    const Outcome outcome = attempt(actions, config);
    const auto options = config->GetOptions();
    if (outcome.exitCode != Failed || !(actions & Restore) || !IsYes(options->GetValue("installation_mode")))
        return outcome;

    // An installation goes on with the data that is there.
    {
        const auto unstoppable = m_events.Unstoppable();
        const QString message = tr("Sorvane can't restore the data files from backup. The backup file seems to be either corrupted or "
                                   "incompatible with the current version of Sorvane. Please try to restore the data files after the "
                                   "installation is complete.");
        const QString support = zqBase::SupportAddress();
        m_events.Fire(DisplayMsgEvent,
                      {{"message", support.isEmpty() ? message : message + tr(" If the operation fails again, please contact %1").arg(support)}});
    }
    const auto putBack = qScopeGuard([&, name = options->GetValue("storage_backup")] { options->SetValue("storage_backup", name); });
    options->SetValue("storage_backup", QString());
    return attempt(Optimize | Update, config);
}

Outcome TvaultryEngine::attempt(int actions, const Ref<IdbmConfig> &config)
{
    TdbmContext context(config, m_log, &m_events, actions & Backup ? TdbmContext::Write : TdbmContext::Read);
    const bool commits = !m_log && !IsYes(context.GetOptions().GetValue("continious_transaction"));
    if (context.GetTransactionLog().IsCommitting())
        finish(context, TdbmTransactionLog::Commit);
    Outcome outcome;
    try {
        logHeader(actions, context);
        executeEntities(actions, *config, context);
        context.FinishArchive();
        if (commits)
            finish(context, TdbmTransactionLog::Commit);
    } catch (const EAbortedByUser &) {
        outcome = {Cancelled, tr("Aborted by the user")};
    } catch (...) {
        outcome = {Failed, platform::currentExceptionText()};
    }
    context.ReleaseArchive();

    const auto unstoppable = m_events.Unstoppable();
    if (outcome.exitCode == Succeeded) {
        if (commits && actions & Backup)
            listBackup(config->GetOptions());
    } else if (!m_log) {
        m_events.LogText(outcome.exitCode == Cancelled ? outcome.error + "\r\n" : tr("error\r\n%1\r\n").arg(outcome.error), true);
        if (!context.GetTransactionLog().IsCommitting()) // else the next start finishes it
            finish(context, TdbmTransactionLog::Rollback);
    }
    return outcome;
}

void TvaultryEngine::logHeader(int actions, TdbmContext &context)
{
    QStringList letters;
    for (const auto &[action, letter] : {std::pair(Validate, "v"), {Optimize, "o"}, {Backup, "b"}, {Restore, "r"}, {Update, "u"}, {Reset, "g"}})
        if (actions & action)
            letters << letter;
    m_events.LogText(QString(68, u'-') + "\r\n");
    m_events.LogText(tr("Performing actions: %1\r\n").arg(letters.join(u' ')));
    const QString backup = context.GetOptions().GetValue("storage_backup").toString();
    if (actions & (Backup | Restore) && !backup.isEmpty())
        m_events.LogText(tr("Backup file name: %1\r\n").arg(ExpandPathMacros(backup)));
    if (!context.GetOptions().GetValue("password").toString().isEmpty())
        m_events.LogText(tr("Password: Yes\r\n"));
    m_events.LogText(tr("Vaultry revision: %1\r\n").arg(RevisionOf(*context.GetTemplates())));
    if (!(actions & (Backup | Restore)))
        return;
    const auto archive = context.GetArchive();
    if (!archive) // a restore would replace each database by an empty one
        throw Exception(tr("The name of the backup file is not specified"));
    if (actions & Restore)
        m_events.LogText(tr("Backup file revision: %1\r\n").arg(RevisionOf(*archive)));
}

void TvaultryEngine::executeEntities(int actions, IdbmConfig &config, TdbmContext &context)
{
    const int count = config.GetEntityCount();
    m_events.Progress(0, count);
    for (int index = 0; index < count; ++index) {
        const auto entity = config.GetEntity(index);
        const QString type = entity->GetValue("type").toString();
        const auto object = CreateObject(type, context, *entity);
        // The step is saved with its first action: a run that changes nothing writes nothing.
        const auto step = CreateXmlOptions(context.GetTransactionLog().BeginStep(actions, type));
        for (int i = 0; i < entity->GetCount(); ++i)
            step->SetValue(entity->GetName(i), entity->GetItem(i));
        object->Execute(actions);
        m_events.Progress(index + 1, count);
    }
}

void TvaultryEngine::finish(TdbmContext &context, TdbmTransactionLog::List list)
{
    const auto unstoppable = m_events.Unstoppable();
    TdbmTransactionLog &log = context.GetTransactionLog();
    const bool commit = list == TdbmTransactionLog::Commit || log.IsCommitting();
    m_events.LogText(commit ? tr("Committing the Vaultry transaction...") : tr("Rolling back the Vaultry transaction..."));
    const int total = log.Start(commit ? TdbmTransactionLog::Commit : TdbmTransactionLog::Rollback);
    int done = 0;
    const auto progress = [&] { m_events.Progress(commit ? done : total - done, total); };
    progress();
    while (const TXmlNode step = log.NextStep()) {
        while (const TXmlNode action = log.NextAction()) {
            CreateObject(step.GetAttrValue("log_object_id"), context, *CreateXmlOptions(step))->PerformAction(action);
            ++done;
            progress();
        }
    }
    m_events.LogText(u"ok\r\n"_s);
    context.GetOptions().SetValue("groups::processed", QString());
}

// The backup is good whatever happens here.
void TvaultryEngine::listBackup(const Ref<InamedValues> &options)
{
    try {
        AddBackupToList(options);
        ApplyDeletePolicy(options, [this](const QString &text) { m_events.LogText(text); });
    } catch (const Exception &error) {
        m_events.LogText(tr("The backup has been made, but the list of backups can't be kept: %1\r\n").arg(error.text()));
    }
}

} // namespace
} // namespace Vaultengine

extern "C" Ref<Vaultcommon::Ivaultry> CreateEngine()
{
    return std::make_shared<Vaultengine::TvaultryEngine>();
}
