#pragma once
#include "Vaultengine/Events.h"
#include "Vaultengine/TransactionLog.h"
#include "jxFactory/Archive.h"
#include <QSet>
#include <QTemporaryFile>

namespace Vaultengine {

using jxFactory::IzqArchive;
using jxFactory::IzqArchiveObject;

// What the data objects share during one run, commit or rollback. Log and archives are opened when they are first asked for.
class TdbmContext
{
public:
    enum Mode { Read, Write }; // the backup
    TdbmContext(const Ref<IdbmConfig> &config, std::shared_ptr<TdbmTransactionLog> log, TdbmEventHandlers *events, Mode mode = Read);

    InamedValues &GetOptions() const { return *m_options; }
    TdbmEventHandlers &GetEventHandlers() const { return *m_events; }
    TdbmTransactionLog &GetTransactionLog();
    Ref<IzqArchive> GetTemplates();
    // None when the run names no backup. A new one gets its name by the commit, in a step of the log of its own.
    Ref<IzqArchive> GetArchive();
    void FinishArchive(); // a new one is complete only after this
    void ReleaseArchive();

    [[nodiscard]] bool MarkProcessed(const QString &name); // false: it has been already

    // Databases that were restored or reinstalled take the registry values of their group along.
    void MarkGroup(const QString &group);
    bool IsGroupMarked(const QString &group) const;

    std::shared_ptr<class TdbmWorker> worker; // for the next command, unless something has gone wrong in it

private:
    QString fileOf(const char *option) const;
    Ref<IzqArchive> createBackup(const QString &fileName);
    Ref<IzqArchive> openBackup(QString fileName);
    void unlock(IzqArchive &archive);

    Ref<IdbmConfig> m_config;
    Ref<InamedValues> m_options;
    std::shared_ptr<TdbmTransactionLog> m_log;
    TdbmEventHandlers *m_events;
    Mode m_mode;
    QTemporaryFile m_converted;
    Ref<IzqArchive> m_archive, m_templates;
    QSet<QString> m_processed;
};

int RevisionOf(jxFactory::IzqAttributes &archiveOrObject);

// Repacks a backup of the old format. Tries `password` first and asks for others; gives the one that the new file has.
QString ConvertOldBackup(const QString &oldFile, const QString &newFile, IdbmConfig &config, TdbmEventHandlers &events, QString password);

} // namespace Vaultengine
