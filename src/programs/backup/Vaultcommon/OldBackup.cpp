#include "Vaultcommon/OldBackup.h"
#include "jxFactory/uPackers.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/IniFile.h"
#include "zqUTF/Converting.h"
#include "zqUtils/ValueFormat.h"
#include "zqUtils/uTools.h"
#include <QDataStream>

using namespace Qt::StringLiterals;

namespace Vaultcommon {
namespace {

const QByteArray Magic("KTB VFM\0", 8);
constexpr quint16 Western = 1252;

[[noreturn]] void corrupted()
{
    throw Exception(tr("Backup file is corrupted"));
}

struct Numbers : QDataStream
{
    explicit Numbers(QIODevice &file) : QDataStream(&file) { setByteOrder(LittleEndian); }
    void check() const
    {
        if (status() != Ok)
            corrupted();
    }
};

// An entry's packed data, from the file's position on, decrypted on the way.
class Block : public QIODevice
{
public:
    Block(QFile &file, qint64 size) : m_file(file), m_left(size) { open(ReadOnly | Unbuffered); }
    bool isSequential() const override { return true; }
    std::optional<jxFactory::Rc4> cipher;

private:
    qint64 readData(char *data, qint64 size) override
    {
        const qint64 count = std::max<qint64>(0, m_file.read(data, std::min(size, m_left)));
        if (cipher)
            cipher->apply(data, count);
        m_left -= count;
        return count;
    }
    qint64 writeData(const char *, qint64) override { return -1; }

    QFile &m_file;
    qint64 m_left;
};

} // namespace

bool IsOldBackupFile(const QString &fileName)
{
    QFile file(fileName);
    return file.open(QIODevice::ReadOnly) && file.read(Magic.size()) == Magic;
}

QString FromOldText(const QByteArray &bytes)
{
    return bytes.isValidUtf8() ? QString::fromUtf8(bytes) : zqUTF::StringToUnicode(bytes, Western);
}

OldBackup::OldBackup(const QString &fileName) : m_file(fileName)
{
    if (!m_file.open(QIODevice::ReadOnly))
        throw Exception(tr("Error opening file %1. %2").arg(fileName, m_file.errorString()));
    if (m_file.read(Magic.size()) != Magic)
        corrupted();
    m_key = platform::IniFile(platform::programFile("BIN/edition.ini")).value("Backup", "OldKey").toLatin1();
    if (m_key.isEmpty())
        throw Exception(tr("This backup was made by an older version. To read it, its key has to stand as OldKey in the section Backup of BIN/edition.ini."));
    std::ranges::reverse(m_key);

    qint64 unused;
    double days;
    qint32 gapBefore, firstLength, nameLength, commentLength, gapBehind;
    Numbers header(m_file);
    header >> unused >> dbRevision >> revision >> days >> gapBefore >> firstLength >> nameLength >> commentLength >> gapBehind;
    header.check();
    if (days >= 0 && days < 1e6)
        created = zqUtils::FromDays(days);
    skip(gapBefore);
    skip(firstLength);
    revisionName = text(nameLength);
    comment = text(commentLength);
    skip(gapBehind);
    m_next = m_file.pos();
}

void OldBackup::skip(qint64 length)
{
    if (length < 0 || length > m_file.bytesAvailable())
        corrupted();
    m_file.seek(m_file.pos() + length);
}

QString OldBackup::text(qint32 length)
{
    if (length < 0 || length > m_file.bytesAvailable())
        corrupted();
    return FromOldText(zqUtils::XorDecode(m_key, m_file.read(length)));
}

std::optional<OldBackup::Entry> OldBackup::next()
{
    if (m_next >= m_file.size())
        return {};
    m_file.seek(m_next);
    Entry entry;
    qint32 nameLength, extraLength;
    quint8 type;
    qint64 unused;
    Numbers header(m_file);
    header >> entry.size >> entry.crc >> entry.packedSize >> nameLength >> extraLength >> entry.encrypted >> type >> unused;
    header.check();
    if (entry.size < 0)
        corrupted();
    entry.name = text(nameLength);
    entry.itemType = QStringList{{}, u"FILE"_s, u"QDB"_s, u"QMT"_s, {}, u"QDB"_s}.value(type);
    if (type == 2) {
        qint32 first, second;
        skip(5);
        header >> first >> second;
        header.check();
        skip(first);
        skip(second);
    }
    skip(extraLength);
    entry.position = m_file.pos();
    skip(entry.packedSize);
    m_next = m_file.pos();
    return entry;
}

void OldBackup::UnpackOldBlock(const Entry &entry, const QString &password, QIODevice &target)
{
    m_file.seek(entry.position);
    Block block(m_file, entry.packedSize);
    if (entry.encrypted)
        block.cipher.emplace(zqUTF::UnicodeToString(password, Western));
    const quint32 crc = entry.size ? jxFactory::UnpackLzma(block, target, entry.size) : 0;
    if (crc != entry.crc)
        throw Exception(tr("Invalid block CRC. The backup file is corrupt!"));
}

} // namespace Vaultcommon
