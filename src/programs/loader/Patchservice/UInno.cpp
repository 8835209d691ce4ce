#include "Patchcommon/UpdateAnswer.h"
#include "Patchcommon/UpdateFolders.h"
#include "Patchservice/Records.h"
#include "Patchservice/RetryFiles.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/threads/Sync.h"
#include <mutex>

using Patchcommon::Crc32Of;

namespace Patchservice {
namespace {

// A header, and then a stream of records that is cut into blocks, each with its size and CRC.
class TUninstallLog
{
public:
    enum Extra : qint32 { PlainFile = 0, Server = 16, TypeLibrary = 64 };
    struct Deletion
    {
        QString path;
        qint32 extra;
    };

    explicit TUninstallLog(const QByteArray &bytes) : m_bytes(bytes)
    {
        require(m_bytes.size() >= HeaderSize && field(EndOffset) >= HeaderSize && field(EndOffset) <= m_bytes.size());
        m_bytes.truncate(field(EndOffset));
    }
    const QByteArray &Bytes() const { return m_bytes; }

    QList<Deletion> Deletions() const
    {
        const auto isSigned = [&](const QByteArray &signature) { return m_bytes.startsWith(signature.leftJustified(64, 0)); };
        require(field(HeaderCrc) == 0x11111111 || field(HeaderCrc) == Crc32Of(m_bytes.first(HeaderCrc)));
        require((isSigned("Inno Setup Uninstall Log (b)") || isSigned("Inno Setup Uninstall Log (b) 64-bit")) && qint32(field(FormatVersion)) <= version);
        QList<Deletion> found;
        TReader records(stream());
        for (qint32 left = qint32(field(NumRecs)); left > 0; --left) {
            quint16 type;
            qint32 extra;
            QByteArray data;
            records >> type >> extra >> data;
            if (type == deletesFile)
                found.append({firstString(TReader(data)), extra});
        }
        return found;
    }

    void Append(const QList<Deletion> &deletions)
    {
        TWriter records;
        for (const auto &[path, extra] : deletions)
            records << deletesFile << extra << asStrings(path.toUtf8());
        for (qsizetype at = 0; at < records.bytes.size(); at += blockSize) {
            const QByteArray block = records.bytes.mid(at, blockSize);
            m_bytes += (TWriter() << quint32(block.size()) << ~quint32(block.size()) << Crc32Of(block)).bytes + block;
        }
        require(field(NumRecs) + deletions.size() <= std::numeric_limits<qint32>::max() && m_bytes.size() <= std::numeric_limits<quint32>::max());
        if (!deletions.isEmpty())
            setField(FormatVersion, std::max(qint32(field(FormatVersion)), version));
        setField(NumRecs, field(NumRecs) + deletions.size());
        setField(EndOffset, m_bytes.size());
        setField(HeaderCrc, Crc32Of(m_bytes.first(HeaderCrc)));
    }

private:
    enum Offset { FormatVersion = 320, NumRecs = 324, EndOffset = 328, LogFlags = 332, HeaderCrc = 444, HeaderSize = 448 };
    static constexpr qint32 version = 45, blockSize = 4096, withoutCrcs = 2;
    static constexpr quint16 deletesFile = 130;
    static constexpr quint8 twoByteLength = 0xFD, fourByteLength = 0xFE, noMoreStrings = 0xFF;

    static void require(bool isSound)
    {
        if (!isSound)
            throw Exception(tr("The uninstall log is damaged."));
    }
    quint32 field(qsizetype offset) const { return qFromLittleEndian<quint32>(m_bytes.constData() + offset); }
    void setField(Offset offset, qint64 value) { qToLittleEndian(quint32(value), m_bytes.data() + offset); }

    QByteArray stream() const
    {
        QByteArray all;
        for (qsizetype at = HeaderSize; at < m_bytes.size(); at += 12 + field(at)) {
            require(at + 12 <= m_bytes.size() && field(at) <= blockSize && field(at + 4) == ~field(at) && at + 12 + field(at) <= m_bytes.size());
            const QByteArray block = m_bytes.sliced(at + 12, field(at));
            require(field(LogFlags) & withoutCrcs || Crc32Of(block) == field(at + 8));
            all += block;
        }
        return all;
    }

    static QString firstString(TReader data)
    {
        quint8 mark;
        data >> mark;
        quint32 length = mark == noMoreStrings ? 0 : mark;
        if (mark == twoByteLength)
            length = qFromLittleEndian<quint16>(data.Take(2).constData());
        else if (mark == fourByteLength)
            data >> length;
        return QString::fromUtf8(data.Take(length));
    }
    static QByteArray asStrings(const QByteArray &text)
    {
        TWriter length;
        if (text.size() < twoByteLength)
            length << quint8(text.size());
        else if (text.size() <= 0xFFFF)
            length << twoByteLength << quint16(text.size());
        else
            length << fourByteLength << quint32(text.size());
        return length.bytes + text + char(noMoreStrings);
    }

    QByteArray m_bytes;
};

const Guid fileGroup = Guid::parse(u"{74FDFE03-B649-4E6D-B46D-258E8E1DE17E}"), comGroup = Guid::parse(u"{39C9DB97-4FB6-4503-B370-6F7FA902A17D}");

void drop(QStringList &list, const QString &path)
{
    list.removeIf([&](const QString &each) { return !each.compare(path, Qt::CaseInsensitive); });
}

class TUInno : public Object<IUInno>
{
public:
    void AddFile(const QString &fileName) override { add("AddFile", fileGroup, fileName); }
    void AddCOM(const QString &fileName) override { add("AddCOM", comGroup, fileName); }
    QStringList GetFileList() override { return LoadList(fileGroup); }
    QStringList GetCOMList() override { return LoadList(comGroup); }

    void ProcessInno() override
    {
        const Trace trace("UInno", "ProcessInno");
        const std::lock_guard lock(m_mutex);
        const QString name = Patchcommon::PathInside(Patchcommon::InstallationFolder(), "Uninstall/unins000.dat");
        const std::optional<TFileInfo> there = FindFile(name);
        if (!there)
            return;
        TUninstallLog log(TFile(name, TFile::Read).ReadRest());
        QStringList files = GetFileList(), servers = GetCOMList();
        for (const QString &server : servers)
            drop(files, server);
        deleteDuplicatesInLists(log, files, servers);

        QList<TUninstallLog::Deletion> added;
        for (const QString &file : files)
            added.append({file, TUninstallLog::PlainFile});
        for (const QString &server : servers)
            added.append({server, TUninstallLog::Server});
        log.Append(added);
        TFile file(name, TFile::Replace);
        file.Write(log.Bytes());
        file.SetMode(there->mode);
        file.Commit();
    }

private:
    void add(const char *operation, const Guid &group, const QString &path)
    {
        const Trace trace("UInno", operation, path);
        const std::lock_guard lock(m_mutex);
        if (QStringList list = LoadList(group); !list.contains(path, Qt::CaseInsensitive))
            SaveList(group, list << path);
    }

    static void deleteDuplicatesInLists(const TUninstallLog &log, QStringList &files, QStringList &servers)
    {
        try {
            for (const auto &[path, extra] : log.Deletions()) {
                const bool isServer = extra == TUninstallLog::Server || extra == TUninstallLog::TypeLibrary;
                if (isServer)
                    drop(servers, path);
                if (isServer || extra == TUninstallLog::PlainFile)
                    drop(files, path);
            }
        } catch (const Exception &error) {
            WriteTrace("UInno", "Exception", "Inno unins000 1_2" + error.text());
        }
    }

    platform::NamedMutex m_mutex{classId};
};

const auto entry = Serves<IUInno, TUInno>();

} // namespace
} // namespace Patchservice
