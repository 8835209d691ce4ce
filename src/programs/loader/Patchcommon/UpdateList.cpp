/*
 * Turns a signed answer into the sorted entries that apply to this system, keeps it on disk
 * between download and installation, and checks the downloaded files against it. The constructor
 * checks the signature before it parses anything, and Kept goes through the same constructor, so a
 * list read back is checked anew. Keep comes before Kept, and CheckDownload when the files are
 * there. MatchSystemVersions decides by the kernel's version which sections count.
 */
#include "Patchcommon/UpdateList.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchcommon/UpdateServer.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Sha256.h"
#include "zqUtils/CommaText.h"
#include <QDir>
#include <QVersionNumber>

namespace Patchcommon {
namespace {

const QString settingsSection = "revision.cfg";

QString answerPath()
{
    return GetUpdatesDir() + "/update.answer";
}

// "5.1", ">=5.10", "5.1-6.1.9999"
bool matchesItem(const QString &item, const TSystemVersion &running)
{
    // Parts that are not written stay 0: "5.1" is 5.1.0 and doesn't match a running 5.1.3.
    // "5.1-6.1.9999" fills both versions and takes in 6.1.20.
    TSystemVersion versions[2]{};
    size_t part = 0;
    bool isRange = false, less = false, greater = false, equal = false;
    for (const QChar c : item) {
        int &number = versions[isRange][part];
        if (c >= u'0' && c <= u'9') {
            // Throws on a number too large for an int, such as 2147483648, before it could
            // overflow.
            if (qMulOverflow(number, 10, &number) || qAddOverflow(number, c.digitValue(), &number))
                throw Exception(tr("'%1' is no version").arg(item));
        } else if (c == u'.') {
            part = std::min<size_t>(part + 1, 2);
        } else if (c == u'-') {
            isRange = true;
            // The upper bound starts again at its major number.
            part = 0;
        }
        less |= c == u'<';
        greater |= c == u'>';
        equal |= c == u'=';
    }
    const TSystemVersion &first = versions[0];
    // A bare version means equality; a range or a sign sets its own condition.
    equal |= !isRange && !less && !greater;
    return (isRange && first <= running && running <= versions[1]) || (greater && running > first) || (less && running < first) || (equal && running == first);
}

bool MatchVersionList(const QString &list, const TSystemVersion &running)
{
    // These two words stand for the whole list. The comparison is exact, and MatchSystemVersions
    // has put the text in lower case.
    if (list == u"any" || list == u"skip")
        return list == u"any";
    return std::ranges::any_of(zqUtils::SplitCommaText(list), [&](const QString &item) { return matchesItem(item, running); });
}

bool appliesHere(const platform::IniFile &list, const QString &section)
{
    // A kernel called "6.1.0-13-amd64" counts as 6.1.0, since parsing stops at the first text that
    // is no number.
    const QVersionNumber kernel = QVersionNumber::fromString(QSysInfo::kernelVersion());
    const QStringList systems = zqUtils::SplitCommaText(list.value(section, "OS"));
    // An empty OS means that the section is for all systems.
    return (systems.isEmpty() || systems.contains(u"Linux", Qt::CaseInsensitive))
        && MatchSystemVersions(list.value(section, "OSIncludeVersion"), list.value(section, "OSExcludeVersion"),
                               {kernel.majorVersion(), kernel.minorVersion(), kernel.microVersion()});
}

QString downloadedFile(const QString &name)
{
    // Names in the updates folder that a listed file must not take, or a download could replace
    // the kept answer or the updater's own files. Just the first step of the path is compared, so
    // "log/a.txt" is refused as well.
    static const QStringList ours{"update.lst", "update.answer", "update.ini", "Log", "DB", "Partials", "Patchengine", "Patchservice", "Libraries"};
    const QString folder = GetUpdatesDir(), file = FileInside(folder, name);
    if (name.startsWith(u'/') || name.startsWith(u'\\') || name.contains(u':')
        || ours.contains(file.sliced(folder.size() + 1).section(u'/', 0, 0), Qt::CaseInsensitive))
        throw Exception(tr("'%1' is no name of a file").arg(name));
    return file;
}

TUPBasicAction readEntry(const platform::IniFile &list, const QString &section)
{
    const auto value = [&](const QString &name) { return list.value(section, name).trimmed(); };
    const auto commands = [&](const QString &name) {
        QString joined = value(name);
        // UPDATE_MSG passes this filter too, but the loop takes numbered names alone. UPDATE=a,
        // UPDATE_2=c and UPDATE_1=b give "a b c": the number decides the order, and gaps do no
        // harm.
        const QStringList there = list.names(section).filter(name + u'_', Qt::CaseInsensitive);
        for (int n = 1; n <= 100 && !there.isEmpty(); ++n) {
            if (const QString key = name + u'_' + QString::number(n); there.contains(key, Qt::CaseInsensitive) && !value(key).isEmpty())
                joined += u' ' + value(key);
        }
        return joined;
    };
    // A knowledge base is signed with the same key.
    if (!value("FileName").isEmpty())
        throw Exception(tr("the list of update files is not that of a program update"));
    bool hasCrc = false;
    // Text that is no hexadecimal number and the value FFFFFFFF both leave the entry without a
    // CRC.
    const quint32 crc = value("CRC").toUInt(&hasCrc, 16);
    TUPBasicAction entry{.Name = section, .URL = value("URL"), .PACK = value("PACK").toInt(), .PRIO = value("PRIO").toInt(),
                         .UPDATE_MSG = value("UPDATE_MSG"), .PATH = value("PATH"), .UpdateCommands = commands("UPDATE"),
                         .RestoreCommands = commands("RESTORE"), .TIMESTAMP = value("TIMESTAMP").toLongLong(), .Info_URL = value("Info_URL"),
                         .Msg = value("Msg"), .SIZE = value("SIZE").toLongLong(), .CRC = hasCrc && crc != ~0u ? std::optional(crc) : std::nullopt,
                         .SHA256 = QByteArray::fromHex(value("SHA256").toLatin1()), .File = {}};
    if (!entry.URL.isEmpty()) {
        entry.File = downloadedFile(section);
        // 64 hexadecimal digits give the 32 bytes. IsDownloaded compares with them, so an entry
        // with an address can't do without.
        if (entry.SHA256.size() != 32)
            throw Exception(tr("the list of update files has no SHA256 for '%1'").arg(section));
    }
    return entry;
}

} // namespace

bool MatchSystemVersions(const QString &include, const QString &exclude, const TSystemVersion &running)
{
    const auto ourPart = [](const QString &value, const QString &empty) {
        // What counts is the text after the first semicolon: "10.0;>=5.10" gives ">=5.10". If
        // nothing is there, include falls back to "any" and exclude to "skip", so a section
        // without limits applies.
        const QString part = value.section(u';', 1).trimmed().toLower();
        return part.isEmpty() ? empty : part;
    };
    return MatchVersionList(ourPart(include, "any"), running) && !MatchVersionList(ourPart(exclude, "skip"), running);
}

QString GetUpdateListPath()
{
    return GetUpdatesDir() + "/update.lst";
}

bool TUPBasicAction::IsDownloaded() const
{
    // Reads and hashes the whole file at each call. An entry without an address has no File, so
    // CheckDownload looks at URL first.
    return QFileInfo(File).isFile() && platform::Sha256::ofFile(File) == SHA256;
}

TUpdateList::TUpdateList(const TUpdateAnswer &answer) : m_answer(answer.Bytes()), m_block(answer.CheckedBlock())
{
    const auto list = platform::IniFile::fromText(QString::fromUtf8(m_block));
    Revision = list.value(settingsSection, "revision").toInt();
    RevisionName = list.value(settingsSection, "revision_name").trimmed();
    // QVariant takes an empty text, "0" and "false" as false and any other text as true, even
    // "no".
    Debug = QVariant(list.value(settingsSection, "debug").trimmed()).toBool();
    for (const QString &section : list.sections()) {
        // compare() gives 0 for the settings, which are no entry. Sections for other systems are
        // not read, so a mistake in them doesn't throw.
        if (section.compare(settingsSection, Qt::CaseInsensitive) && appliesHere(list, section))
            m_entries += readEntry(list, section);
    }
    // Stable, so PRIO 1, 5, 5 becomes 5, 5, 1 with the two fives in the order of the list.
    std::ranges::stable_sort(m_entries, std::greater(), &TUPBasicAction::PRIO);
}

void TUpdateList::Keep() const
{
    platform::writeFile(answerPath(), m_answer);
    platform::writeFile(GetUpdateListPath(), m_block);
}

TUpdateList TUpdateList::Kept()
{
    TUpdateList kept{TUpdateAnswer(platform::readFile(answerPath()))};
    // Byte for byte: update.lst must be the very block that the kept answer signs, or an edited or
    // half-replaced pair would be accepted.
    if (kept.m_block != platform::readFile(GetUpdateListPath()))
        throw Exception(tr("the list of update files is not signed by the publisher of Sorvane"));
    return kept;
}

void TUpdateList::Discard()
{
    QFile::remove(GetUpdateListPath());
    QFile::remove(answerPath());
}

void TUpdateList::CheckDownload() const
{
    // An equal revision is refused too: with 12 installed, 13 is the lowest that passes.
    if (Revision <= InstalledRevision())
        throw Exception(tr("revision %1 is not newer than the installed one").arg(Revision));
    for (const TUPBasicAction &entry : m_entries) {
        if (!entry.URL.isEmpty() && !entry.IsDownloaded())
            throw Exception(tr("file '%1' is not the one that was signed").arg(entry.Name));
    }
}

} // namespace Patchcommon
