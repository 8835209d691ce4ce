/*
 * Turns memory tables into bytes and back. Saving serialises the table first, because the header
 * in front of it holds the size and checksum of that data. Loading goes through find(), which
 * tells the kinds of files apart and cuts out the data, then check() for the checksum and parsed()
 * for the fields and rows. The caller's table is changed only after all of these have succeeded.
 */
#include "zqExport/WrappedDataKBMT.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqBase/uKernelConsts.h"
#include "zqUtils/CRC32.h"
#include <QDataStream>

namespace zqExport {
namespace {

// The lengths are given because the literals contain zero bytes, at which a QByteArray would
// otherwise end.
const QByteArray signature("KTB KBMT\0\0", 10);
const QByteArray tableSignature("TPF0\3\xfb\0", 7);
constexpr quint16 writtenVersion = 0x0200;
// The header's bytes: signature 10, version 2, offset 4, checksum 4, size 4, data version 2, time
// 4, day 4, block version 2, block size 4. A new header field changes this sum.
constexpr quint32 headerSize = 40, unchecked = ~0u;

// Reading and writing must agree on byte order and stream version, so both constructors set them
// here.
struct Stream : QDataStream
{
    explicit Stream(const QByteArray &bytes) : QDataStream(bytes) { setup(); }
    Stream(QByteArray *bytes, QIODevice::OpenMode mode) : QDataStream(bytes, mode) { setup(); }

private:
    void setup()
    {
        setByteOrder(LittleEndian);
        setVersion(Qt_6_0);
    }
};

// These numbers are stored in files, so existing ones must keep their values.
enum ValueType : quint8 { Null, False, True, Integer, Number, Text, Bytes, Moment };

// Writes a type byte, then the value. Integers are widened to 64 bits and floats to double, so an
// int comes back as qint64, and a date as a date-time at midnight. Types without a case become
// Null.
void write(QDataStream &stream, const QVariant &value)
{
    switch (value.typeId()) {
    case QMetaType::Bool:
        stream << quint8(value.toBool() ? True : False);
        break;
    case QMetaType::Short:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
        stream << quint8(Integer) << value.toLongLong();
        break;
    case QMetaType::Float:
    case QMetaType::Double:
        stream << quint8(Number) << value.toDouble();
        break;
    case QMetaType::QString:
        stream << quint8(Text) << value.toString().toUtf8();
        break;
    case QMetaType::QByteArray:
        stream << quint8(Bytes) << value.toByteArray();
        break;
    case QMetaType::QDate:
    case QMetaType::QDateTime:
        stream << quint8(Moment) << value.toDateTime().date().toJulianDay() << qint32(value.toDateTime().time().msecsSinceStartOfDay());
        break;
    default:
        stream << quint8(Null);
    }
}

template<class T>
T read(QDataStream &stream)
{
    T value{};
    stream >> value;
    return value;
}

// Past the end of the data the type byte reads as 0, which is Null; the stream's status tells the
// difference, and parsed() tests it. An unknown type sets that status itself.
QVariant readValue(QDataStream &stream)
{
    switch (read<quint8>(stream)) {
    case Null:
        return QVariant::fromValue(nullptr);
    case False:
        return false;
    case True:
        return true;
    case Integer:
        return read<qint64>(stream);
    case Number:
        return read<double>(stream);
    case Text:
        return QString::fromUtf8(read<QByteArray>(stream));
    case Bytes:
        return read<QByteArray>(stream);
    case Moment: {
        // Read in a statement of its own, since C++ doesn't fix the order in which two arguments
        // are evaluated.
        const QDate date = QDate::fromJulianDay(read<qint64>(stream));
        return QDateTime(date, QTime::fromMSecsSinceStartOfDay(read<qint32>(stream)));
    }
    default:
        stream.setStatus(QDataStream::ReadCorruptData);
        return {};
    }
}

QByteArray serialised(const MemoryTable &table)
{
    QByteArray bytes = tableSignature;
    // Append makes the stream begin after the signature instead of writing over it.
    Stream stream(&bytes, QIODevice::WriteOnly | QIODevice::Append);
    stream << quint32(table.fields.size()) << quint32(table.rows.size());
    for (const QString &field : table.fields)
        stream << field.toUtf8();
    // Each row gets exactly as many values as there are fields: missing ones are written as Null,
    // surplus ones are dropped.
    for (const QVariantList &row : table.rows)
        for (int i = 0; i < table.fields.size(); ++i)
            write(stream, row.value(i));
    return bytes;
}

MemoryTable parsed(const QByteArray &bytes)
{
    Stream stream(bytes);
    stream.skipRawData(int(tableSignature.size()));
    const quint32 fieldCount = read<quint32>(stream), rowCount = read<quint32>(stream);
    MemoryTable table;
    for (quint32 i = 0; i < fieldCount && stream.status() == QDataStream::Ok; ++i)
        table.fields << QString::fromUtf8(read<QByteArray>(stream));
    // Rows without fields take no bytes, so the stream would never run out and a wrong count could
    // add billions of empty rows.
    for (quint32 i = 0; i < rowCount && fieldCount && stream.status() == QDataStream::Ok; ++i) {
        QVariantList row;
        for (quint32 field = 0; field < fieldCount && stream.status() == QDataStream::Ok; ++field)
            row << readValue(stream);
        table.rows << row;
    }
    if (!bytes.startsWith(tableSignature) || stream.status() != QDataStream::Ok)
        throw Exception(tr("The table is damaged"));
    return table;
}

struct FoundTable
{
    TableHeader header;
    quint32 crc = unchecked;
    QByteArray data;
};

// None when it is another kind of file.
std::optional<FoundTable> find(const QByteArray &file)
{
    if (file.startsWith(tableSignature))
        return FoundTable{{}, unchecked, file};
    // The tenth byte of the signature isn't compared.
    if (!file.startsWith(signature.first(9)))
        return {};
    FoundTable found;
    Stream stream(file);
    stream.skipRawData(int(signature.size()));
    // For older versions, which store no size, this maximum makes mid() below take everything up
    // to the end.
    quint32 dataOffset, dataSize = ~0u;
    stream >> found.header.version >> dataOffset >> found.crc;
    if (found.header.version == writtenVersion) {
        qint32 time, day;
        quint32 blockSize;
        stream >> dataSize >> found.header.dataVersion >> time >> day >> found.header.blockVersion >> blockSize;
        // Day 1 is 1 January 0001, hence the -1 here and the +1 in SavePacketKBMT(). A header
        // saved without a time stamp comes back as midnight of that day.
        found.header.timeStamp = QDateTime(QDate(1, 1, 1).addDays(day - 1), QTime::fromMSecsSinceStartOfDay(time));
        found.header.block = file.mid(headerSize, blockSize);
    } else if (found.header.version >= 0x0102 && found.header.version <= 0x0109) {
        // In these versions the checksum is the second number after the offset and replaces the
        // one just read. Other versions 0x01xx, such as 0x0100, keep the first.
        stream >> found.crc;
    } else if (found.header.version >> 8 != 1) {
        return {};
    }
    if (stream.status() != QDataStream::Ok)
        throw Exception(tr("The table is damaged"));
    // mid() gives fewer bytes, or none, when the file is too short; check() or parsed() then
    // throws.
    found.data = file.mid(dataOffset, dataSize);
    return found;
}

quint32 crcOf(const QByteArray &data)
{
    quint32 crc = ~0u;
    zqUtils::CalcCRC32(data, crc);
    return ~crc;
}

// Data without a checksum passes here, which leaves parsed() to find any damage.
void check(const FoundTable &found)
{
    if (found.crc == unchecked || found.crc == crcOf(found.data))
        return;
    const QString support = zqBase::SupportAddress();
    throw EDataCRCError(support.isEmpty() ? tr("CRC error.") : tr("CRC error. If the problem persists, please contact our Support team (%1).").arg(support));
}

} // namespace

// Of fields that differ only in letter case, the first is found.
int MemoryTable::indexOf(QStringView field) const
{
    for (int i = 0; i < fields.size(); ++i)
        if (fields[i].compare(field, Qt::CaseInsensitive) == 0)
            return i;
    return -1;
}

// A row or field that doesn't exist gives an invalid QVariant, as QList::value() also accepts -1.
QVariant MemoryTable::value(int row, QStringView field) const
{
    return rows.value(row).value(indexOf(field));
}

// The same checksum that SavePacketKBMT() stores. The header has no part in it, but the order of
// fields and the type of values do: an integer 1 and a number 1.0 differ.
quint32 CalcCRC32forKBMT(const MemoryTable &table)
{
    return crcOf(serialised(table));
}

void KBMTSaveToFileEx(const QString &fileName, const MemoryTable &table, const TableHeader &header)
{
    platform::writeFile(fileName, SavePacketKBMT(table, header));
}

QByteArray SavePacketKBMT(const MemoryTable &table, const TableHeader &header)
{
    const QByteArray data = serialised(table);
    QByteArray file = signature;
    Stream stream(&file, QIODevice::WriteOnly | QIODevice::Append);
    // The version in `header` is ignored. With a block of 5 bytes the data begins at 45.
    stream << writtenVersion << headerSize + quint32(header.block.size()) << crcOf(data) << quint32(data.size()) << header.dataVersion
           << qint32(header.timeStamp.time().msecsSinceStartOfDay()) << qint32(QDate(1, 1, 1).daysTo(header.timeStamp.date()) + 1)
           << header.blockVersion << quint32(header.block.size());
    return file + header.block + data;
}

bool KBMTLoadFromFileEx(const QString &fileName, MemoryTable &table, Definitions definitions,
                        const std::function<bool(const TableHeader &)> &wanted)
{
    return LoadKBMT(platform::readFile(fileName), table, definitions, wanted);
}

bool LoadKBMT(const QByteArray &packet, MemoryTable &table, Definitions definitions, const std::function<bool(const TableHeader &)> &wanted)
{
    const auto found = find(packet);
    // `wanted` is asked before the checksum is calculated, so an unwanted file gives false even
    // when its data is damaged.
    if (!found || (wanted && !wanted(found->header)))
        return false;
    check(*found);
    MemoryTable stored = parsed(found->data);
    if (definitions == StoredFields) {
        table = std::move(stored);
        return true;
    }
    // Values are matched by field name. With own fields A and B and stored ones b and C, each row
    // holds an invalid value and b; C is dropped.
    table.rows.clear();
    for (int row = 0; row < stored.rows.size(); ++row) {
        table.rows.emplaceBack();
        for (const QString &field : table.fields)
            table.rows.last() << stored.value(row, field);
    }
    return true;
}

} // namespace zqExport
