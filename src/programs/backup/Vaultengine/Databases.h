#pragma once
#include "Vaultengine/FileObjects.h"
#include "Vaultscript/ScriptExecutor.h"
#include <QUuid>

namespace Vaultengine {

// "QDB". A backup holds what the database engine's own backup writes, so gbak can read it.
class TdbmDatabaseFile : public TdbmCustomFileObject
{
public:
    TdbmDatabaseFile(TdbmContext &context, const InamedValues &entity);
    void RestoreObject(const QString &file, IzqArchiveObject &object, Source source);

private:
    ArchiveObjects templatesOf(const QString &file, const QString &type);
    void ProcessFile(int actions, const QString &file) override;
    void update(const QString &file);
    void backUp(const QString &file, const QString &copy, bool intoArchive);
    void optimize(const QString &file, const QString &copy);
    Ref<IzqArchiveObject> findInBackup(const QString &file);
    void reinstall(const QString &file);
    void takeRows(const QString &file, const QString &rows, const QString &fresh);
    void convert(const QString &file, const QString &old, const QString &fresh);
    void updateOld(const QString &old, const QString &name);
    void sign(const QString &file);

    const QString m_format, m_restoreFrom;
    const bool m_reinstallAlways;
};

// The database engine's part of that work. It reads the files of both formats, "" and "firebird".
class TdbmFirebirdDatabase
{
public:
    // Messages, and scripts that ask for the database's folder, mean `liveFile`, whichever copy of it is worked on.
    TdbmFirebirdDatabase(TdbmDatabaseFile &owner, const QString &liveFile) : m_owner(owner), m_liveFile(liveFile) {}

    void Validate(const QString &file);
    void Backup(const QString &file, const QString &backup);
    void Restore(const QString &file, const QString &backup);
    void RestoreRows(const QString &file, const QString &backup); // of a stranger's: nothing in it runs
    int ReadRevision(const QString &file);
    void TakeRows(const QString &file, const QString &source, ArchiveObjects later); // into an empty one of the same revision
    void UpdateByScript(const QString &file, ArchiveObjects scripts); // those that are newer than the file
    void Sign(const QString &file, QUuid identity);
    // Makes the target by the conversion's script, and fills it with the rows of all sources.
    void Migrate(const QString &target, const QStringList &sources, const ArchiveObjects &conversion);

private:
    void runWorker(const QStringList &command, const QString &made, const QString &failure);
    void allowJava(Vaultscript::TdbmIBScriptExecutor &executor);
    QString name() const { return QFileInfo(m_liveFile).fileName(); }

    TdbmDatabaseFile &m_owner;
    QString m_liveFile;
};

QUuid SigningIdentity(TdbmContext &context); // the installation's, unless the option "qdb_sign_guid" is a GUID

} // namespace Vaultengine
