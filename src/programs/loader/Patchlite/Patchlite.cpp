/*
 * Downloads an update of the Knowledge Base and, in a separate call, installs it. The download
 * keeps the server's answer as dbupdate.lst and each file just as it came, both under Updates/DB;
 * the installation reads them back and checks them again before it changes anything. TUpdateList
 * makes the answer into a set of TDataFile, each of which knows how to fetch, check, keep and
 * install itself. The two halves share only that folder and the registry value DBLoaderMode, so
 * they can run in different processes.
 */
#include "Patchlite/Patchlite.h"
#include "Patchcommon/UpdateAnswer.h"
#include "Patchcommon/UpdateServer.h"
#include "Patchlite/jxdbupdate.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/uKernelConsts.h"
#include "zqUtils/CommaText.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QCryptographicHash>
#include <QDir>
#include <QTemporaryDir>
#include <QUrl>
#include <QtEndian>

using namespace Patchcommon;
using platform::Registry;

namespace Patchlite {
namespace {

const QString settingsSection = "revision.cfg";

QString updateFolder()
{
    return platform::programFile("Updates") + "/DB";
}

QString listFile()
{
    return updateFolder() + "/dbupdate.lst";
}

// Stored as numbers, so their order must stay. The program's own update resets the same value to
// 0.
enum LoaderMode { NothingWaits, Waits, WasBegun }; // a downloaded update, or one whose installation was cut off

// A missing value reads as 0, NothingWaits.
LoaderMode loaderMode()
{
    return LoaderMode(Registry::value(zqBase::RegCoreKey(), "DBLoaderMode", 0).toInt());
}

void setLoaderMode(LoaderMode mode)
{
    Registry::setValue(zqBase::RegCoreKey(), "DBLoaderMode", int(mode));
}

void tell(const core::LogText &text)
{
    zqVaxoUtils::MessageToMeX("KB Updater", -1, text, core::LogInformation | core::HidesByItself);
}

// A failure is only reported as a warning, and the update goes on. Unbuffered, so that the result
// of write already tells whether the line went out.
void writeRevisionLog(const QString &text)
{
    QFile log(platform::programFile("DB/revision.log"));
    const QByteArray line = (QDateTime::currentDateTime().toString("yyyy-MM-dd hh:mm:ss ") + text + "\r\n").toUtf8();
    if (!log.open(QIODevice::Append | QIODevice::Unbuffered) || log.write(line) != line.size())
        zqVaxoUtils::MessageToMeX("Sorvane", -1, tr("Error processing file 'revision.log': %1").arg(log.errorString()), core::LogWarning);
}

// A section of the list, named by the CRC-32 of the file as it is downloaded. So it is kept, too: what was made of it on this
// machine couldn't be checked again.
class TDataFile
{
public:
    // The section's name must be a hexadecimal number, such as 1A2B3C4D. A missing PackMethod
    // reads as 0, not packed; above 1 the section is refused, and with it the whole list.
    TDataFile(const platform::IniFile &list, const QString &section) : m_list(list), m_section(section)
    {
        bool isNumber = false;
        m_crc = section.toUInt(&isNumber, 16);
        if (!isNumber || value("PackMethod").toUInt() > 1)
            throw Exception(isNumber ? tr("unknown packaging method") : tr("general download error for %1").arg(section));
        m_target = FileInside(platform::programFolder(), value("FileName"));
    }

    // With the base address B/, a URL of x.bin gives B/x.bin, and an empty one gives B/ and the
    // section's name. One that contains "://" is taken as it is.
    QString Url() const
    {
        const QString url = value("URL");
        return url.contains(u"://") ? url : m_list.value(settingsSection, "BaseUrl") + (url.isEmpty() ? m_section : url);
    }
    // TUpdateList calls this for each file while it is built, so a section that names no Tools
    // makes the whole list fail.
    QStringList Plugins() const
    {
        const QStringList names = zqUtils::SplitCommaText(value("Plugins"));
        if (names.isEmpty())
            throw Exception(tr("dependent Tools for section '%1' not specified").arg(m_section));
        return names;
    }

    // Unpacks only for the checks and drops the result. A bad download throws before anything is
    // written, and withRetries fetches it again.
    void Store(const QByteArray &downloaded) const
    {
        unpacked(downloaded);
        platform::writeFile(stored(), downloaded);
    }
    // None: it is missing, or not what the list says.
    std::optional<QByteArray> Load() const
    {
        try {
            return unpacked(platform::readFile(stored()));
        } catch (const Exception &) {
            // Removed, so that the next download fetches this file again while it keeps the good
            // ones.
            QFile::remove(stored());
            return {};
        }
    }

    // Takes the unpacked content from Load. A plain file replaces its target whole; with
    // DBUpdate=1 the content is a database backup, from which only the listed tables are brought
    // into the installed database.
    void Install(const QByteArray &content) const
    {
        if (value("DBUpdate").toInt() != 1) {
            QDir().mkpath(QFileInfo(m_target).path());
            return platform::writeFile(m_target, content);
        }
        // Declared before the two databases, so it is destroyed after them: they are done with its
        // files before the folder is deleted.
        const QTemporaryDir folder(updateFolder() + "/UnPacked/");
        platform::writeFile(folder.filePath("backup"), content);
        platform::Database::restore(folder.filePath("backup"), folder.filePath("new.qdb"));
        platform::Database source(folder.filePath("new.qdb")), installed(m_target);
        // The alternative list of tables, if there is one, replaces the usual one and isn't added
        // to it.
        const QString tables = value("TablesForUpdateAlternative").isEmpty() ? value("TablesForUpdate") : value("TablesForUpdateAlternative");
        TDBUpdate{zqUtils::SplitCommaText(tables), QVariant(value("IsFullSynchronize")).toBool(), value("SQLsBeforeUpdate"), value("SQLsDeleteConstraint"),
                  value("SQLsVerifyConstraint"), value("SQLsCreateConstraint"), value("SQLsAfterUpdate")}.DoDBSync(source, installed);
    }

private:
    QString value(const char *name) const { return m_list.value(m_section, name).trimmed(); }
    // Named by the number, not by the section's text: section 00ab12cd is kept as AB12CD.
    QString stored() const { return updateFolder() + "/UnPacked/" + QString::number(m_crc, 16).toUpper(); }

    void checkCrc(const QByteArray &bytes, quint32 expected) const
    {
        if (Crc32Of(bytes) != expected)
            throw Exception(tr("file '%1' has incorrect CRC (actual CRC is %2)").arg(m_section).arg(Crc32Of(bytes), 0, 16));
    }
    // Both checks are on the bytes as downloaded and come before unpacking, so nothing unverified
    // reaches qUncompress. A section without a SHA256 value is refused, since a digest has 32
    // bytes.
    QByteArray unpacked(const QByteArray &bytes) const
    {
        checkCrc(bytes, m_crc);
        if (QCryptographicHash::hash(bytes, QCryptographicHash::Sha256) != QByteArray::fromHex(value("SHA256").toLatin1()))
            throw Exception(tr("file '%1' is not the one that was signed").arg(m_section));
        if (!value("PackMethod").toInt())
            return bytes;
        // For an OrigSize of 1000 the four bytes put in front are 00 00 03 E8.
        const quint32 size = qToBigEndian(value("OrigSize").toUInt()); // which Qt wants before zlib's stream
        const QByteArray content = qUncompress(QByteArray(reinterpret_cast<const char *>(&size), sizeof size) + bytes);
        // qUncompress doesn't throw on bad data but returns an empty array, so its result needs a
        // check of its own.
        checkCrc(content, value("UnPackCRC").toUInt(nullptr, 16));
        return content;
    }

    platform::IniFile m_list;
    QString m_section, m_target;
    quint32 m_crc;
};

// Built alike from the server's answer and from the stored file, so both go through CheckedList
// and the same refusals. It keeps the answer itself, whose bytes are what gets stored.
struct TUpdateList
{
    explicit TUpdateList(const TUpdateAnswer &given) : answer(given), list(given.CheckedList()), revision(given.Number("DBRevision", -1))
    {
        if (revision < 0 || answer.Number("Revision") < 0)
            throw Exception(tr("Sorvane Data Center didn't return the list of update files for Knowledge Base"));
        for (const QString &section : list.sections()) {
            if (section.compare(settingsSection, Qt::CaseInsensitive) && !list.value(section, "FileName").isEmpty())
                tools += files.emplace_back(list, section).Plugins();
        }
        tools.removeDuplicates();
    }
    // With Knowledge Base 40 and program revision 12 installed, an answer of 41 for revision 12 is
    // new. 40 isn't, nor is 41 for revision 13, which needs a newer program first.
    bool IsNew() const { return revision > InstalledDBRevision() && answer.Number("Revision") <= InstalledRevision(); }

    TUpdateAnswer answer;
    platform::IniFile list;
    int revision;
    std::vector<TDataFile> files;
    QStringList tools;
};

// None when there is none. One that fails its check is removed.
std::optional<TUpdateList> storedList()
{
    if (!QFile::exists(listFile()))
        return {};
    // Acts on an exception and on a list that is no longer new; only a usable one is kept by the
    // dismissal below.
    auto remove = qScopeGuard([] { QFile::remove(listFile()); });
    TUpdateList update{TUpdateAnswer(platform::readFile(listFile()))};
    if (!update.IsNew())
        return {};
    remove.dismiss();
    return update;
}

// The number counts tries, not repeats: with 3, work is called three times at most, and with 1 or
// 0 once. The last failure goes to the caller, and Abort ends it at once.
template<class Work>
auto withRetries(Work work)
{
    for (int left = UpdateConnection().retries;; --left) {
        try {
            return work();
        } catch (const Abort &) {
            throw;
        } catch (const Exception &) {
            if (left <= 1)
                throw;
        }
    }
}

void tellProgress(const TCall &call, size_t done, size_t all)
{
    if (call.progress)
        call.progress(int(done * 100 / all));
}

TResult download(const TCall &call)
{
    QDir().mkpath(updateFolder() + "/UnPacked");
    // Before the old list and files are replaced, so that a download which is cut off isn't
    // offered for installing.
    setLoaderMode(NothingWaits);
    const QString url = UpdateUrl(QString("type=db&revision=%1&dbrevision=%2&revision_crc=ffffffff").arg(InstalledRevision()).arg(InstalledDBRevision()));
    const std::optional<TUpdateList> update = withRetries([&] {
        const TUpdateAnswer answer(Get(url, call.stopped));
        try {
            // Inside the retries, so an answer that can't be read is asked for again. An smessage
            // of 2 means that there is no update.
            return answer.Value("smessage") == u"2" ? std::nullopt : std::optional(TUpdateList(answer));
        } catch (const Exception &error) { // it may be a proxy's page
            const QString data = QString::fromUtf8(answer.Bytes().left(1000)).simplified().left(200);
            throw Exception(tr("%1 (URL: %2. Data: %3)").arg(error.text(), QUrl(url).toString(QUrl::RemovePassword), data));
        }
    });
    if (!update || !update->IsNew()) {
        tell(update ? tr("You have the latest version of Sorvane Knowledge Base.") : tr("Your Knowledge Base is currently up-to-date. It doesn't need any updates."));
        return Aborted;
    }
    // Stored byte for byte, as storedList has to check it again later.
    platform::writeFile(listFile(), update->answer.Bytes());
    for (size_t done = 0; const TDataFile &file : update->files) {
        // A file that is still there from an earlier download and passes its checks isn't fetched
        // again.
        if (!file.Load())
            withRetries([&] { file.Store(Get(platform::withTimestamp(file.Url()), call.stopped)); });
        tellProgress(call, ++done, update->files.size());
    }
    // Only now is each file of the list in place and checked.
    setLoaderMode(Waits);
    return Downloaded;
}

TResult install(const TCall &call)
{
    // Waits becomes WasBegun, and if the program ends during the installation, the next call finds
    // that and sets NothingWaits for its second try. If that ends the program too, the update is
    // no longer offered.
    setLoaderMode(loaderMode() == Waits ? WasBegun : NothingWaits); // begun twice at most: it may be what ends the program
    const auto over = qScopeGuard([] { platform::remember(zqBase::RegCoreKey(), "DBLoaderMode", int(NothingWaits)); });
    const std::optional<TUpdateList> update = storedList();
    if (!update)
        return NothingToInstall;
    // All files are loaded and checked before the first is installed, so one that is missing or
    // damaged leaves the installation as it was.
    QList<QByteArray> contents;
    for (const TDataFile &file : update->files) {
        const std::optional<QByteArray> content = file.Load();
        if (!content)
            return NothingToInstall;
        contents += *content;
    }
    // Put together before DBRevision changes, so the closing line in the log still names the
    // revision it started from.
    const QString revisions = QString("from %1 to %2 (revision %3)").arg(InstalledDBRevision()).arg(update->revision).arg(InstalledRevision());
    writeRevisionLog("DBUpdate: starting data files update " + revisions);
    for (size_t done = 0; const TDataFile &file : update->files) {
        file.Install(contents[qsizetype(done)]);
        tellProgress(call, ++done, update->files.size());
    }
    // Last, so that an update that was cut off is offered again.
    Registry::setValue(zqBase::RegCoreKey(), "DBRevision", update->revision);
    Registry::setValue(zqBase::RegCoreKey(), "revision_name", update->answer.Value("revision_name"));
    // After the new revision is recorded: until then the list and its files are needed to install
    // once more.
    QDir(updateFolder()).removeRecursively();
    writeRevisionLog("DBUpdate: finished updating data files " + revisions);
    if (const QString message = update->answer.Value("Message"); !message.isEmpty())
        tell(core::withLinks(message));
    return Installed;
}

} // namespace
} // namespace Patchlite

using namespace Patchlite;

// Abort ends quietly; other failures are shown to the user with a link to support and come back as
// Failed.
TResult DoDBUpdate(TMode mode, const TCall &call)
{
    try {
        return mode == Download ? download(call) : install(call);
    } catch (const Abort &) {
        return Aborted;
    } catch (const Exception &error) {
        const QString text = mode == Download
            ? tr("An error occurred while downloading update files: %1. Try again and if the problem persists, please "
                 "<a href=\"sendmgr://SupportRequest\">contact Sorvane Support Team</a>.")
            : tr("An error occurred while updating files: %1. Please <a href=\"sendmgr://SupportRequest\">contact Sorvane Support</a> to inform our team "
                 "about this problem.");
        zqVaxoUtils::MessageToMeX("Sorvane", -1, core::withLinks(text, error.text()), core::LogError);
        return Failed;
    }
}

// Fills update only when it returns true. If nothing waits, the list isn't even read; if no file
// names its Tools, "all" stands for them.
bool GetWaitingUpdate(TWaitingUpdate &update)
{
    try {
        const auto stored = loaderMode() != NothingWaits ? storedList() : std::nullopt;
        if (stored)
            update = {stored->answer.Value("revision_name"), stored->answer.Text("DBupdate_desc"), stored->tools.isEmpty() ? QStringList{"all"} : stored->tools};
        return stored.has_value();
    } catch (const Exception &) { // it has been removed, and is offered again
        return false;
    }
}
