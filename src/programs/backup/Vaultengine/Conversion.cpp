#include "Vaultcommon/BackupList.h"
#include "Vaultcommon/Config.h"
#include "Vaultcommon/OldBackup.h"
#include "Vaultengine/Context.h"
#include "Vaultengine/Disk.h"
#include "jxFactory/uPackers.h"
#include "platform/objects/Text.h"
#include <QTemporaryDir>

using namespace Qt::StringLiterals;

namespace Vaultengine {
namespace {

struct Place
{
    QString group, name;
};

Place FindGroupForFile(const QString &file, IdbmConfig &config)
{
    for (int i = 0; i < config.GetEntityCount(); ++i)
        for (const FileMask &mask : FileMask::of(*config.GetEntity(i)))
            if (mask.matches(file))
                return {config.GetEntity(i)->GetValue("name").toString(), mask.relativeName(file)};
    const QString folder = ExpandPathMacros(u"%COREPATH%/DB"_s) + u'/';
    return {u"*OBSOLETE*"_s, file.startsWith(folder, Qt::CaseInsensitive) ? file.sliced(folder.size()) : file};
}

class Converter
{
public:
    Converter(const QString &oldFile, IdbmConfig &config, TdbmEventHandlers &events) : m_old(oldFile), m_config(config), m_events(events)
    {
        m_events.LogText(u"ok\r\n"_s);
        m_events.LogText(tr("Analyzing the backup file structure..."));
        while (const auto entry = m_old.next())
            m_entries << *entry;
        m_events.LogText(u"ok\r\n"_s);
    }

    bool isEncrypted() const { return std::ranges::any_of(m_entries, &OldBackup::Entry::encrypted); }

    // False: the password doesn't open it.
    bool repack(const QString &newFile, const QString &password)
    {
        QFile::resize(newFile, 0);
        const auto archive = NewArchive(newFile, jxFactory::ReadWrite);
        archive->BeginUpdate();
        archive->SetPassword(password.toUtf8());
        if (!password.isEmpty())
            archive->SetAttrValue("encrypted", "-1");
        archive->SetAttrValue("created", m_old.created.toString(CreatedFormat));
        archive->SetAttrValue("revision", QString::number(m_old.revision));
        archive->SetAttrValue("dbrevision", QString::number(m_old.dbRevision));
        archive->SetAttrValue("comment", m_old.comment);
        archive->SetAttrValue("revision_name", m_old.revisionName);
        const QTemporaryDir work;
        if (!work.isValid())
            throw Exception(tr("Error creating file %1. %2").arg(QDir::tempPath(), work.errorString()));
        for (int done = 0; const OldBackup::Entry &entry : m_entries) {
            const QString file = ExpandPathMacros(QString(entry.name).replace(u'\\', u'/'));
            m_events.LogText(tr("Repacking data entry \"%1\"...").arg(QFileInfo(file).fileName()));
            TJXFileStream data(work.filePath("entry"), QIODevice::ReadWrite, m_events);
            data.resize(0);
            try {
                m_old.UnpackOldBlock(entry, password, data);
            } catch (const jxFactory::EDamagedData &) {
                if (entry.encrypted)
                    return false;
                throw;
            }
            const Place place = FindGroupForFile(file, m_config);
            const auto object = archive->AddObject(place.group);
            object->SetAttrValue("item_type", entry.itemType);
            object->SetAttrValue("filename", place.name);
            data.seek(0);
            object->LoadFromStream(data);
            m_events.LogText(u"ok\r\n"_s);
            m_events.Progress(++done, int(m_entries.size()));
        }
        archive->EndUpdate();
        return true;
    }

private:
    OldBackup m_old;
    IdbmConfig &m_config;
    TdbmEventHandlers &m_events;
    QList<OldBackup::Entry> m_entries;
};

} // namespace

QString ConvertOldBackup(const QString &oldFile, const QString &newFile, IdbmConfig &config, TdbmEventHandlers &events, QString password)
{
    try {
        events.LogText(tr("Opening the backup file \"%1\"...").arg(QFileInfo(oldFile).fileName()));
        Converter converter(oldFile, config, events);
        const bool given = !password.isEmpty();
        for (;;) {
            if (!converter.isEncrypted())
                password.clear();
            else if (!given)
                password = events.AskForPassword();
            if (converter.repack(newFile, password))
                return password;
            const QString wrong = tr("Backup file is corrupted or incorrect password used");
            if (given || !events.IsHandled(AskForPasswordEvent))
                throw Exception(wrong);
            events.Fire(DisplayMsgEvent, {{"message", wrong}});
        }
    } catch (const Exception &error) {
        throw Exception(tr("Error converting the backup file \"%1\"\r\n%2").arg(oldFile, error.text()));
    }
}

} // namespace Vaultengine
