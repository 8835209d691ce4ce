#include "Vaultengine/Context.h"
#include "Vaultcommon/BackupList.h"
#include "Vaultcommon/OldBackup.h"
#include "Vaultengine/FileObjects.h"
#include "platform/objects/Text.h"

using namespace Qt::StringLiterals;

namespace Vaultengine {

constexpr int OldestRevision = 24;

int RevisionOf(jxFactory::IzqAttributes &archiveOrObject)
{
    return archiveOrObject.GetAttrValue("revision").toInt();
}

TdbmContext::TdbmContext(const Ref<IdbmConfig> &config, std::shared_ptr<TdbmTransactionLog> log, TdbmEventHandlers *events, Mode mode)
    : m_config(config), m_options(config->GetOptions()), m_log(std::move(log)), m_events(events), m_mode(mode)
{
}

QString TdbmContext::fileOf(const char *option) const
{
    const QString name = m_options->GetValue(option).toString();
    return name.isEmpty() ? name : ExpandPathMacros(name, m_options);
}

TdbmTransactionLog &TdbmContext::GetTransactionLog()
{
    if (!m_log) {
        const QString fileName = fileOf("transaction_log");
        if (fileName.isEmpty())
            throw Exception(tr("The name of the transaction log file is not specified"));
        m_log = std::make_shared<TdbmTransactionLog>(fileName);
    }
    return *m_log;
}

Ref<IzqArchive> TdbmContext::GetTemplates()
{
    if (!m_templates) {
        const QString fileName = fileOf("storage_templates");
        if (fileName.isEmpty())
            throw Exception(tr("The name of the template file is not specified"));
        if (!QFile::exists(fileName))
            throw Exception(tr("Cannot find the database template file \"%1\"!").arg(fileName));
        try {
            const auto templates = NewArchive(fileName, jxFactory::ReadOnly);
            std::ignore = RevisionOf(*templates); // reads its header
            m_templates = templates;
        } catch (const Exception &error) {
            throw Exception(error.text() + u'\n' + tr("Please delete it and start Sorvane again, which brings a new one."));
        }
    }
    return m_templates;
}

Ref<IzqArchive> TdbmContext::GetArchive()
{
    if (!m_archive)
        if (const QString fileName = fileOf("storage_backup"); !fileName.isEmpty())
            m_archive = m_mode == Write ? createBackup(fileName) : openBackup(fileName);
    return m_archive;
}

Ref<IzqArchive> TdbmContext::createBackup(const QString &fileName)
{
    const QFileInfo file(fileName);
    if (file.exists() && !file.isFile()) // the commit could never end
        throw Exception(tr("Error creating file %1. %2").arg(fileName, tr("Something that is no file has this name.")));
    CreateFolderOf(fileName);
    const QString unfinished = file.dir().filePath((file.suffix() == u"$$$" ? file.fileName() : file.completeBaseName()) + ".$$$");
    TdbmFile files(*this, *CreateOptions());
    TdbmTransactionLog &log = GetTransactionLog();
    log.BeginStep(Backup, u"FILE"_s);
    files.SafeDeleteFile(unfinished);
    log.AddAction(TdbmTransactionLog::Rollback, "delete_copies", {{"file", unfinished}});
    log.AddAction(TdbmTransactionLog::Commit, "move_file", {{"src", unfinished}, {"dst", fileName}});
    files.RecordUndoDelete(unfinished);
    TJXFileStream(unfinished, QIODevice::WriteOnly, *m_events).close(); // the archive keeps its permissions

    const auto archive = NewArchive(unfinished, jxFactory::ReadWrite);
    archive->BeginUpdate();
    if (const QString comment = m_options->GetValue("comment").toString(); !comment.isEmpty())
        archive->SetAttrValue("comment", comment);
    if (const QString password = m_options->GetValue("password").toString(); !password.isEmpty()) {
        archive->SetPassword(password.toUtf8());
        archive->SetAttrValue("encrypted", "-1");
    }
    archive->SetAttrValue("created", QDateTime::currentDateTime().toString(CreatedFormat));
    archive->SetAttrValue("revision", QString::number(RevisionOf(*GetTemplates())));
    return archive;
}

Ref<IzqArchive> TdbmContext::openBackup(QString fileName)
{
    if (!QFile::exists(fileName))
        throw Exception(tr("Cannot find the backup file \"%1\"!").arg(fileName));
    if (IsOldBackupFile(fileName)) {
        m_events->LogText(tr("Converting the backup to a new format\r\n"));
        if (!m_converted.open())
            throw Exception(tr("Error creating file %1. %2").arg(m_converted.fileTemplate(), m_converted.errorString()));
        const QString password = ConvertOldBackup(fileName, m_converted.fileName(), *m_config, *m_events, m_options->GetValue("password").toString());
        m_events->LogText(u"\r\n"_s);
        if (!password.isEmpty())
            m_options->SetValue("password", password);
        fileName = m_converted.fileName();
    }
    const auto archive = NewArchive(fileName, jxFactory::ReadOnly);
    const int revision = RevisionOf(*archive);
    const QString unsupported = tr("Sorvane version used for creating the backup file is no longer supported.");
    if (revision < OldestRevision)
        throw Exception(unsupported);
    if (revision > RevisionOf(*GetTemplates()))
        throw Exception(unsupported + u' ' + tr("It is newer than this one: please update Sorvane first."));
    if (archive->GetAttrValue("encrypted").toInt())
        unlock(*archive);
    m_options->SetValue("revision", revision);
    return archive;
}

void TdbmContext::unlock(IzqArchive &archive)
{
    m_events->LogText(tr("Checking backup password..."));
    const auto opens = [&](const QString &password) {
        archive.SetPassword(password.toUtf8());
        return archive.CheckPassword({});
    };
    const QString given = m_options->GetValue("password").toString();
    bool open = opens(given);
    for (int asked = 0; given.isEmpty() && !open && asked < 3; ++asked)
        open = opens(m_events->AskForPassword());
    if (!open)
        throw Exception(tr("Invalid password."));
    m_events->LogText(u"ok\r\n"_s);
}

void TdbmContext::FinishArchive()
{
    if (m_archive && m_mode == Write)
        m_archive->EndUpdate();
    ReleaseArchive();
}

void TdbmContext::ReleaseArchive()
{
    m_archive.reset();
}

bool TdbmContext::MarkProcessed(const QString &name)
{
    const qsizetype before = m_processed.size();
    m_processed.insert(name.toUpper());
    return m_processed.size() > before;
}

void TdbmContext::MarkGroup(const QString &group)
{
    if (!IsGroupMarked(group))
        m_options->SetValue("groups::processed", m_options->GetValue("groups::processed").toString() + u',' + group + u',');
}

bool TdbmContext::IsGroupMarked(const QString &group) const
{
    return group.isEmpty() || m_options->GetValue("groups::processed").toString().contains(u',' + group + u',');
}

} // namespace Vaultengine
