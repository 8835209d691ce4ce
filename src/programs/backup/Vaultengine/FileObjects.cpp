/*
 * Carries files between the disk, the backup and the templates, and logs how to bring the former
 * state back. Execute gathers names for one mask at a time and hands the files that pass to
 * ProcessFile, which the subclasses fill in. Changes go through ReplaceFile, ReplaceFolder or
 * SafeDeleteFile; what undoes them is saved in the log before the old contents are touched, and
 * PerformAction later runs what was logged. Relative names depend on m_mask, which must be set
 * before they are asked for.
 */
#include "Vaultengine/FileObjects.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqExport/WrappedDataKBMT.h"
#include <QJsonDocument>
#include <QJsonObject>
#include <QUuid>
#include <cstdio>
#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace Vaultengine {

constexpr int FileStepTries = 3;
constexpr auto Undo = TdbmTransactionLog::Rollback, Finish = TdbmTransactionLog::Commit;

// The pieces carry this type instead of the entity's, so a search for the entity's files passes
// them by; Extract finds them by going on from the first object.
const QString FurtherPiece = u"MORE"_s; // of the object before it

// A part of a file, since no object of an archive holds more than 2 GB.
class TPiece : public QIODevice
{
public:
    // With a `longest` of 1 GB, a file of 2.5 GB gives pieces of 1, 1 and 0.5 GB. Reading goes on
    // from where seek puts it, so nobody else may move `file` meanwhile, and it must outlive the
    // piece.
    TPiece(QIODevice &file, qint64 from, qint64 longest) : m_file(file), m_size(std::min(longest, file.size() - from))
    {
        file.seek(from);
        open(ReadOnly | Unbuffered);
    }
    qint64 size() const override { return m_size; }

private:
    // Stops at the end of the piece though the file goes on: with 100 bytes left, a request for
    // 4096 reads 100, and the next one 0.
    qint64 readData(char *data, qint64 size) override { return m_file.read(data, std::min(size, m_size - pos())); }
    qint64 writeData(const char *, qint64) override { return -1; }

    QIODevice &m_file;
    const qint64 m_size;
};

static QByteArray native(const QString &file)
{
    return QFile::encodeName(file);
}

ArchiveObjects SelectObjects(const Ref<IzqArchive> &archive, const Attributes &attributes)
{
    ArchiveObjects found;
    for (auto object = archive ? archive->FindObject({}) : nullptr; object; object = object->Next()) {
        const auto has = [&](const auto &wanted) { return object->GetAttrValue(wanted.first).compare(wanted.second, Qt::CaseInsensitive) == 0; };
        if (std::all_of(attributes.keyValueBegin(), attributes.keyValueEnd(), has))
            found << object;
    }
    return found;
}

TdbmCustomFileObject::TdbmCustomFileObject(TdbmContext &context, const InamedValues &entity, const QString &typeName)
    : TdbmCustomObject(context, entity)
    , m_reinstallOnError(IsYes(entity.GetValue("reinstallOnError")))
    , m_group(entity.GetValue("group").toString())
    , m_typeName(typeName)
    , m_templateId(entity.GetValue("templateid").toString())
    , m_masks(FileMask::of(entity))
    , m_excluded(FileMask::of(entity, u"excludemask"_s))
{
}

// Archived names are added so that a file missing on the disk is handled too. One name may come
// from the disk, the backup and the templates at once, so MarkProcessed has to agree before it is
// worked on.
void TdbmCustomFileObject::Execute(int actions)
{
    LogText(tr("Processing %1 data\r\n").arg(m_name));
    for (const FileMask &mask : m_masks) {
        m_mask = mask;
        QStringList files = mask.files();
        if (actions & Restore)
            files << archivedFiles(FromBackup);
        if (actions & (Update | Restore | Validate | Optimize))
            files << archivedFiles(FromTemplates);
        for (const QString &file : files) {
            const auto excludes = [&](const FileMask &excluded) { return excluded.matches(file); };
            if (std::ranges::none_of(m_excluded, excludes) && m_context.MarkProcessed(file))
                ProcessFile(actions, file);
        }
    }
}

// Only what the mask allows: a backup can't put other files into its folder, let alone elsewhere.
QStringList TdbmCustomFileObject::archivedFiles(Source source)
{
    QStringList files;
    for (const auto &object : SelectObjects(archive(source), {{"storage_objid", m_name}, {"item_type", m_typeName}})) {
        QString name = object->GetAttrValue("filename");
        // With a template id, one template stands in for a file of another name. Say the id is
        // "blank" and the pattern "users.dat": the object "blank" is listed as "users.dat". A
        // pattern with wildcards gives no such name, so the object keeps its own.
        if (source == FromTemplates && !m_templateId.isEmpty()) {
            if (name.compare(m_templateId, Qt::CaseInsensitive) != 0)
                continue;
            if (!m_mask.hasWildcards())
                name = m_mask.pattern;
        }
        if (name.isEmpty())
            continue;
        if (const QString file = jxFactory::PathInFolder(m_mask.folder, name); m_mask.matches(file))
            files << platform::programFile(m_mask.hasWildcards() || name.contains(u'/') ? file : m_mask.folder + m_mask.pattern);
    }
    return files;
}

// The first object with this name, or null. Unless a template id replaces it, the name is relative
// to m_mask, so one path may give different results under different masks.
Ref<IzqArchiveObject> TdbmCustomFileObject::FindArchiveObject(Source source, const QString &file)
{
    const QString name = source == FromTemplates ? TemplateName(file) : RelativeName(file);
    return SelectObjects(archive(source), {{"storage_objid", m_name}, {"item_type", m_typeName}, {"filename", name}}).value(0);
}

Ref<IzqArchiveObject> TdbmCustomFileObject::AddToArchive(const QString &file, const QString &source)
{
    const auto backup = m_context.GetArchive();
    if (!backup)
        throw Exception(tr("Unable to add the file \"%1\" to the backup archive!").arg(file));
    const QVariant shorter = m_context.GetOptions().GetValue("largest_object");
    const qint64 longest = shorter.isValid() ? shorter.toLongLong() : 1 << 30; // packing may make it longer
    const auto add = [&](const QString &type, qint64 from) {
        const auto object = backup->AddObject(m_name);
        object->SetAttrValue("item_type", type);
        object->SetAttrValue("filename", RelativeName(file));
        RunWithRetry([&] {
            TJXFileStream data(source, QIODevice::ReadOnly, events());
            TPiece piece(data, from, longest);
            object->LoadFromStream(piece);
        });
        return object;
    };
    // Added even for an empty file, which would otherwise be missing from the backup.
    const auto object = add(m_typeName, 0);
    // With pieces of 1 GB, a file of exactly 1 GB needs no more of them, and one byte more gives a
    // second object. They must directly follow the first, as Extract reads on only until another
    // type comes.
    for (qint64 from = longest; from < QFileInfo(source).size(); from += longest)
        add(FurtherPiece, from);
    return object;
}

void TdbmCustomFileObject::Extract(IzqArchiveObject &object, const QString &file)
{
    // A failure in a later piece starts again with the first one.
    RunWithRetry([&] {
        TJXFileStream data(file, QIODevice::WriteOnly, events());
        object.SaveToStream(data);
        for (auto next = object.Next(); next && next->GetAttrValue("item_type") == FurtherPiece; next = next->Next()) {
            data.seek(data.size());
            next->SaveToStream(data);
        }
    });
}

// Logs that the file will be kept under the other name; true when the caller has to put it there, in one step.
bool TdbmCustomFileObject::setAside(const QString &file, const QString &kept)
{
    // The first state is already in the log, as old contents or as a file that wasn't there. On a
    // second change the present contents are only an intermediate state, and setting them aside
    // would overwrite the first.
    if (log().HasAction(Undo, "move_file", {{"dst", file}}) || log().HasAction(Undo, "delete_file", {{"file", file}}))
        return false;
    if (!QFile::exists(file)) {
        // There are no old contents, so undoing means deleting what the caller is about to make.
        RecordUndoDelete(file);
        return false;
    }
    deleteFileWithRetry(kept); // or a rollback could take somebody's old copy for ours
    // Saved before `kept` exists. After a kill in between, the undo finds no `kept` and leaves the
    // file alone, which is still the old one.
    log().AddAction(Undo, "move_file", {{"src", kept}, {"dst", file}});
    log().AddAction(Finish, "delete_file", {{"file", kept}});
    log().Save();
    return true;
}

void TdbmCustomFileObject::SaveLiveFile(const QString &file)
{
    if (setAside(file, file + ".bak"))
        copyFile(file, file + ".bak");
}

// Until the last rename the file holds its old contents, and `make` may read them, as RestoreFile
// does for growing files. If `make` throws, the file hasn't been touched.
void TdbmCustomFileObject::ReplaceFile(const QString &file, const std::function<void(const QString &)> &make)
{
    CreateFolderOf(file);
    const QString fresh = file + ".$$$", kept = file + ".bak";
    RecordUndoDelete(fresh);
    deleteFileWithRetry(fresh);
    auto removal = qScopeGuard([&] { QFile::remove(fresh); }); // a failure isn't always rolled back
    make(fresh);
    // The contents have to be on the disk before the name points to them, or a power failure could
    // leave the name with an empty file.
    platform::syncToDisk(fresh);
    // The old contents don't change, so a second name keeps them. The first one is never free: a starting program would fill it.
    if (setAside(file, kept) && link(native(file).constData(), native(kept).constData()) != 0)
        copyFile(file, kept);
    // Not every file system has hard links, hence the copy above. This rename takes the name away
    // from the old contents; they live on only under `kept`, if they were set aside.
    moveFileWithRetry(fresh, file);
}

void TdbmCustomFileObject::ReplaceFolder(const QString &path, const std::function<void(const QString &)> &fill)
{
    CreateFolderOf(path + u'/');
    const QString folder = QFileInfo(path).canonicalFilePath(); // it may be a link to another disk
    const QString fresh = folder + ".$$$", kept = folder + ".$$$.bak";
    log().AddAction(Undo, "delete_folder", {{"folder", fresh}});
    log().Save();
    deleteFolder(fresh);
    CreateFolderOf(fresh + u'/');
    fill(fresh);
    platform::syncFileSystem(fresh);
    // Only the first replacement sets the old folder aside. On a second one the folder is the
    // result of the first, and moveFolder below deletes it.
    if (!log().HasAction(Undo, "move_folder", {{"dst", folder}})) {
        deleteFolder(kept);
        log().AddAction(Undo, "move_folder", {{"src", kept}, {"dst", folder}});
        log().AddAction(Finish, "delete_folder", {{"folder", kept}});
        log().Save();
        moveFolder(folder, kept);
    }
    moveFolder(fresh, folder);
}

void TdbmCustomFileObject::SafeDeleteFile(const QString &file)
{
    if (!QFile::exists(file))
        return;
    // When setAside says no, the log already covers the first state, so the present file can go
    // for good. A renamed one is deleted by the commit.
    if (setAside(file, file + ".del"))
        moveFileWithRetry(file, file + ".del");
    else
        deleteFileWithRetry(file);
}

void TdbmCustomFileObject::RecordUndoDelete(const QString &file)
{
    log().AddAction(Undo, "delete_file", {{"file", file}});
    log().Save();
}

TdbmCustomFileObject::TempFile::TempFile(TdbmCustomFileObject &owner, const QString &neighbour)
    : m_log(owner.log()), m_folder(QFileInfo(neighbour).dir().filePath("tmp" + QUuid::createUuid().toString(QUuid::Id128)))
{
    // An entry for a folder under "delete_file" works because std::remove also removes an empty
    // folder. RecordUndoDelete saves both entries, before mkdir makes anything.
    m_log.AddAction(Undo, "delete_file", {{"file", m_folder}});
    owner.RecordUndoDelete(name());
    if (mkdir(native(m_folder).constData(), 0700) != 0)
        throw Exception(tr("Error creating file %1. %2").arg(m_folder, qt_error_string(errno)));
}

TdbmCustomFileObject::TempFile::~TempFile()
{
    QFile::remove(name());
    // The entries go only when the folder is gone; otherwise a rollback still has to clear it
    // away.
    if (QDir().rmdir(m_folder))
        for (const QString &path : {name(), m_folder})
            m_log.RemoveActions(Undo, "delete_file", {{"file", path}});
}

// Serves rollback and commit alike. A step whose source or file is missing does nothing, so a list
// that was broken off can be run again from its start.
void TdbmCustomFileObject::PerformAction(zqxml::TXmlNode action)
{
    if (action.IsElement("delete_file")) {
        deleteFileWithRetry(action.GetAttrValue("file"));
    } else if (action.IsElement("move_file")) {
        moveFileWithRetry(action.GetAttrValue("src"), action.GetAttrValue("dst"));
    } else if (action.IsElement("delete_folder")) {
        deleteFolder(action.GetAttrValue("folder"));
    } else if (action.IsElement("move_folder")) {
        moveFolder(action.GetAttrValue("src"), action.GetAttrValue("dst"));
    } else if (action.IsElement("delete_copies")) { // in which an archive is written until it is complete
        const QFileInfo archive(action.GetAttrValue("file"));
        // The copies have the archive's name, a dot and six more characters: "a.bak.x1Y2z3"
        // without its last six is "a.bak.", which matches. The archive "a.bak" itself doesn't.
        for (const QString &name : archive.dir().entryList(QDir::Files | QDir::Hidden))
            if (name.size() > 6 && name.chopped(6) == archive.fileName() + u'.')
                deleteFileWithRetry(archive.dir().filePath(name));
    }
}

// The target is whole or missing.
void TdbmCustomFileObject::copyFile(const QString &source, const QString &target)
{
    const QString unfinished = target + ".$$$";
    RecordUndoDelete(unfinished);
    RunWithRetry([&] {
        try {
            TJXFileStream from(source, QIODevice::ReadOnly, events()), to(unfinished, QIODevice::WriteOnly, events());
            from.CopyTo(to);
            to.setPermissions(from.permissions());
            platform::syncToDisk(unfinished);
        } catch (const Exception &error) {
            throw Exception(tr("Error copying the file \"%1\" to \"%2\". %3").arg(source, target, error.text()));
        }
    }, FileStepTries);
    moveFileWithRetry(unfinished, target);
}

void TdbmCustomFileObject::deleteFileWithRetry(const QString &file)
{
    RunWithRetry([&] {
        // exists() follows a link and is false when its target is missing, hence the second
        // question. std::remove takes away the link, not what it leads to. A missing file counts
        // as deleted.
        if (const QFileInfo info(file); (info.exists() || info.isSymLink()) && std::remove(native(file).constData()) != 0)
            throw Exception(tr("Error deleting the file \"%1\". %2").arg(file, qt_error_string(errno)));
    }, FileStepTries);
}

// Both names are always in one folder.
void TdbmCustomFileObject::moveFileWithRetry(const QString &source, const QString &target)
{
    // An undo may come before the source was made or after it was moved back; either way there is
    // nothing to do.
    if (!QFile::exists(source))
        return;
    RunWithRetry([&] {
        if (std::rename(native(source).constData(), native(target).constData()) != 0)
            throw Exception(tr("Error renaming the file \"%1\" to \"%2\". %3").arg(source, target, qt_error_string(errno)));
    }, FileStepTries);
    // So it is when a rollback comes after ReplaceFile has made the link but before its last
    // rename.
    deleteFileWithRetry(source); // it stays when both were names of one file
    platform::syncToDisk(QFileInfo(target).path());
}

void TdbmCustomFileObject::deleteFolder(const QString &folder)
{
    if (!QFileInfo(folder).isDir()) // for QDir an empty name is the current folder
        return;
    RunWithRetry([&] {
        if (!QDir(folder).removeRecursively())
            throw Exception(tr("Error deleting the folder \"%1\".").arg(folder));
    }, FileStepTries);
}

void TdbmCustomFileObject::moveFolder(const QString &source, const QString &target)
{
    // Asked before the target is deleted. If an undo runs a second time, the source has already
    // become the folder again, and deleting that would lose everything.
    if (!QFile::exists(source))
        return;
    deleteFolder(target);
    moveFileWithRetry(source, target);
}

TdbmFile::TdbmFile(TdbmContext &context, const InamedValues &entity, const QString &typeName)
    : TdbmCustomFileObject(context, entity, typeName), m_minRevision(entity.GetValue("MinRev").toInt()), m_growing(FileMask::of(entity, u"growingmask"_s))
{
}

void TdbmFile::ProcessFile(int actions, const QString &file)
{
    if (actions & Backup && QFile::exists(file)) {
        LogText(tr("  adding \"%1\" to the archive...").arg(ShortName(file)));
        AddToArchive(file, file);
        LogOk();
    }
    // Reset wins over Restore, and leaves the template's file, or none if there is no template.
    if (actions & Reset) {
        if (!RestoreFile(file, FromTemplates)) {
            LogText(tr("  deleting \"%1\"...").arg(ShortName(file)));
            SafeDeleteFile(file);
            LogOk();
        }
    } else if (actions & Restore) {
        // With a MinRev of 120, the backup's file is taken while the option "revision" is 119, and
        // the template's from 120 on. Without MinRev the revision doesn't matter. The template
        // also serves when the backup lacks the file.
        const bool wanted = m_minRevision == 0 || m_context.GetOptions().GetValue("revision").toInt() < m_minRevision;
        if (!wanted || !RestoreFile(file, FromBackup))
            RestoreFile(file, FromTemplates);
    }
    if (actions & Update && !QFile::exists(file)) // a sound one may be newer than this build's
        RestoreFile(file, FromTemplates);
}

bool TdbmFile::RestoreFile(const QString &file, Source source)
{
    const auto object = FindArchiveObject(source, file);
    if (!object)
        return false;
    LogText((source == FromTemplates ? tr("  reinstalling \"%1\"...") : tr("  restoring \"%1\" from the archive...")).arg(ShortName(file)));
    ReplaceFile(file, [&](const QString &fresh) {
        Extract(*object, fresh);
        if (!QFile::exists(file) || std::ranges::none_of(m_growing, [&](const FileMask &mask) { return mask.matches(file); }))
            return;
        QByteArrayList lines = platform::readFile(fresh).split('\n');
        // Lines that only the present file has go to the end: restored a, b and present b, c give
        // a, b, c. `file` still has its old contents here, since ReplaceFile renames only after
        // this.
        for (const QByteArray &line : platform::readFile(file).split('\n')) {
            if (!lines.contains(line))
                lines += line;
        }
        platform::writeFile(fresh, lines.join('\n'));
    });
    LogOk();
    if (source == FromTemplates)
        m_context.MarkGroup(m_group);
    return true;
}

void TdbmQMT::ProcessFile(int actions, const QString &file)
{
    try {
        if (actions & Validate)
            validateDataFile(file);
    } catch (const Exception &error) {
        // The file from the templates replaces the bad one before the rest runs, so that a backup
        // takes the new one. Without a template the first error goes on to the caller.
        if (!m_reinstallOnError)
            throw;
        LogText(tr("error\r\n%1\r\n").arg(error.text()));
        if (!RestoreFile(file, FromTemplates))
            throw;
    }
    TdbmFile::ProcessFile(actions, file);
}

void TdbmQMT::validateDataFile(const QString &file)
{
    LogText(tr("  validating the data file \"%1\"...").arg(RelativeName(file)));
    RunWithRetry([&] {
        zqExport::MemoryTable table;
        try {
            if (zqExport::KBMTLoadFromFileEx(file, table))
                return;
        } catch (const zqExport::EDataCRCError &) {
        }
        throw EKVError(tr("Data file is corrupt."));
    });
    LogOk();
}

TdbmFolder::TdbmFolder(TdbmContext &context, const InamedValues &entity) : TdbmCustomFileObject(context, entity, u"FOLDER"_s)
{
    const QList<FileMask> masks = FileMask::of(entity);
    if (masks.size() != 1 || masks[0].pattern != u"*" || !masks[0].scanSubdirs) // a restore would delete what no backup holds
        throw Exception(tr("The mask of \"%1\" must name all files of one folder and its subfolders.").arg(m_name));
    m_mask = masks[0];
}

// Letter case and all characters count in its names: the files come from anywhere, and one that is left out would be lost.
void TdbmFolder::Execute(int actions)
{
    if (actions & Backup) {
        LogText(tr("Processing %1 data\r\n").arg(m_name));
        for (const QString &file : m_mask.files())
            ProcessFile(Backup, file);
    }
    if (!(actions & Restore))
        return;
    LogText(tr("Restoring %1 data from the archive...").arg(m_name));
    ReplaceFolder(m_mask.folder.chopped(1), [&](const QString &fresh) {
        for (const auto &object : SelectObjects(m_context.GetArchive(), {{"storage_objid", m_name}, {"item_type", "FOLDER"}})) {
            // cleanPath resolves the dots first: "a/../b" stays inside, while "../b" lands beside
            // `fresh` and ends the restore before the live folder is moved.
            const QString name = object->GetAttrValue("filename"), file = QDir::cleanPath(fresh + u'/' + name);
            if (!file.startsWith(fresh + u'/'))
                throw Exception(tr("The archive holds an object whose name leads out of the folder: %1").arg(name));
            CreateFolderOf(file);
            Extract(*object, file);
        }
    });
    LogOk();
}

void TdbmSettings::ProcessFile(int actions, const QString &file)
{
    // Only the Backup bit goes on: for the others the base class would replace the whole file, and
    // with it the keys that belong to this installation.
    TdbmFile::ProcessFile(actions & Backup, file);
    if (actions & Reset) {
        LogText(tr("  reinstalling \"%1\"...").arg(ShortName(file)));
        replaceSettings(file, "{}");
    } else if (const auto object = actions & Restore ? FindArchiveObject(FromBackup, file) : nullptr) {
        LogText(tr("  restoring \"%1\" from the archive...").arg(ShortName(file)));
        replaceSettings(file, object->GetData());
    }
}

void TdbmSettings::replaceSettings(const QString &file, const QByteArray &others)
{
    const QJsonDocument document = QJsonDocument::fromJson(others);
    if (!document.isObject())
        throw EKVError(tr("Data file is corrupt."));
    // The identity, the revisions, the last exit, where backups go, who gets the password of the online service, and which libraries run as
    // tools: a backup may be anybody's. How the user has arranged the windows, in Core\UI, travels.
    const QStringList ownKeys{zqBase::RegCoreKey(), zqBase::RegEmergencyKey(), zqBase::RegCoreKey() + "\\Autobackup", zqBase::RegHostKey(),
                              zqBase::RegPluginsKey()};
    // Held until the file has been replaced, so that no change falls between reading the present
    // keys and writing them back.
    const platform::Registry::Transaction noOtherWriter;
    const QJsonObject now = QFile::exists(file) ? QJsonDocument::fromJson(platform::readFile(file)).object() : QJsonObject();
    QJsonObject keys = document.object();
    // The whole key is compared, so a subkey of an own key isn't own unless it is listed itself.
    const auto isOwn = [&](const QString &key) { // also with a doubled backslash, which the registry reads as one
        return ownKeys.contains(key.split(u'\\', Qt::SkipEmptyParts).join(u'\\'), Qt::CaseInsensitive);
    };
    // First the own keys of the backup go, then those of this installation come in. An own key
    // that only the backup has is thus dropped, not taken over.
    for (const QString &key : keys.keys())
        if (isOwn(key))
            keys.remove(key);
    for (const QString &key : now.keys())
        if (isOwn(key))
            keys.insert(key, now.value(key));
    ReplaceFile(file, [&](const QString &fresh) { TJXFileStream(fresh, QIODevice::WriteOnly, events()).write(QJsonDocument(keys).toJson()); });
    LogOk();
}

} // namespace Vaultengine
