#include "platform/Exception.h"
#include "platform/Text.h"
#include "zqDataStore/uIdStoreTools.h"
#include "zqUtils/CRC32.h"
#include "zqUtils/ValueFormat.h"
#include <QSaveFile>
#include <QtEndian>
#include <bit>
#include <cmath>

// A body is a row of entries, each [width of the id, when it changes] content id, and BodyEnd. Contents begin with a tag;
// numbers are little-endian and as short as they can be.

namespace zqDataStore {

namespace {

enum Tag : uchar {
    MinusOne = 0x10, // 0x00 to 0x0F are the numbers themselves
    False = 0x11,
    True = 0x12,
    OneChar = 0x14,
    TwoBytes = 0x15,
    NoBytes = 0x16,
    NoText = 0x17,
    Unsigned = 0x20, // plus the width less one, as Signed
    Signed = 0x30,
    SingleReal = 0x40,
    DoubleReal = 0x41,
    ExtendedReal = 0x42,
    Amount = 0x43,
    Moment = 0x44,
    Unknown = 0x50, // this and the next two: 0x5_, 0x6_, 0x7_ by the width of the length
    Bytes = 0x51,
    Text = 0x52,
    Child = 0xE0,
    BodyEnd = 0xE1,
    IdWidth = 0xF0,
};

// Deeper documents are refused in both directions: no real one comes near, and a damaged one must not exhaust the stack.
constexpr int MaxDepth = 1000;

int unsignedWidth(quint64 value)
{
    return (std::bit_width(value) + 7) / 8;
}

int signedWidth(qint64 value)
{
    return std::bit_width(quint64(value ^ (value >> 63))) / 8 + 1;
}

void write(QByteArray &out, int tag, quint64 number, int width)
{
    char bytes[9] = {char(tag)};
    qToLittleEndian(number, bytes + 1);
    out.append(bytes, 1 + width);
}

void writeSigned(QByteArray &out, qint64 value)
{
    if (value >= -1 && value < 16)
        out.append(value < 0 ? char(MinusOne) : char(value));
    else
        write(out, Signed + signedWidth(value) - 1, quint64(value), signedWidth(value));
}

void writeUnsigned(QByteArray &out, quint32 value)
{
    if (value < 16)
        out.append(char(value));
    else
        write(out, Unsigned + unsignedWidth(value) - 1, value, unsignedWidth(value));
}

void writeBytes(QByteArray &out, Tag tag, const char *bytes, qsizetype length)
{
    const int width = unsignedWidth(quint64(length));
    write(out, tag + 0x10 * (width - 1), quint64(length), width);
    out.append(bytes, length);
}

void writeText(QByteArray &out, QString text)
{
    text.truncate(0xFFFFFE / 2); // what a length of three bytes can tell
    if constexpr (Q_BYTE_ORDER == Q_BIG_ENDIAN)
        qToLittleEndian<char16_t>(text.utf16(), text.size(), text.data());
    if (text.isEmpty())
        out.append(char(NoText));
    else
        writeBytes(out, Text, reinterpret_cast<const char *>(text.utf16()), text.size() * 2);
}

void writeBody(QByteArray &out, const IIdStore &store, int depth);

void writeChild(QByteArray &out, const IIdStore &child, int depth)
{
    if (depth == MaxDepth)
        throw Exception(tr("The document is nested too deeply to be saved."));
    const qsizetype before = out.size();
    out.append(char(Child));
    writeBody(out, child, depth + 1);
    if (out.size() == before + 1)
        out.truncate(before);
}

// Nothing for a value that the format doesn't know.
void writeValue(QByteArray &out, const QVariant &value, int depth)
{
    switch (value.typeId()) {
    case QMetaType::Bool: out.append(value.toBool() ? char(True) : char(False)); break;
    case QMetaType::SChar:
    case QMetaType::Short:
    case QMetaType::Int:
    case QMetaType::LongLong: writeSigned(out, value.toLongLong()); break;
    case QMetaType::UChar:
    case QMetaType::UShort:
    case QMetaType::UInt: writeUnsigned(out, value.toUInt()); break;
    case QMetaType::ULongLong:
        if (value.toLongLong() >= 0)
            writeSigned(out, value.toLongLong());
        break;
    case QMetaType::Float: write(out, SingleReal, std::bit_cast<quint32>(value.toFloat()), 4); break;
    case QMetaType::Double: write(out, DoubleReal, std::bit_cast<quint64>(value.toDouble()), 8); break;
    case QMetaType::QDate:
    case QMetaType::QDateTime: write(out, Moment, std::bit_cast<quint64>(zqUtils::ToDays(value.toDateTime())), 8); break;
    case QMetaType::QString: writeText(out, value.toString()); break;
    case QMetaType::QByteArray:
        if (const QByteArray bytes = value.toByteArray(); bytes.isEmpty())
            out.append(char(NoBytes));
        else
            writeBytes(out, Bytes, bytes.data(), std::min<qsizetype>(bytes.size(), 0xFFFFFF));
        break;
    default:
        if (const auto store = VarAsIdStore(value))
            writeChild(out, *store, depth);
    }
}

void writeBody(QByteArray &out, const IIdStore &store, int depth)
{
    const qsizetype begin = out.size();
    int width = 1;
    for (const auto &[id, slot] : store.slots()) {
        const qsizetype entry = out.size();
        const int idWidth = signedWidth(id);
        if (idWidth != width)
            out.append(char(IdWidth + idWidth - 1));
        const qsizetype content = out.size();
        if (slot.child)
            writeChild(out, *slot.child, depth);
        else
            writeValue(out, slot.value, depth);
        if (out.size() == content) {
            out.truncate(entry);
            continue;
        }
        width = idWidth;
        const quint32 bytes = qToLittleEndian(quint32(id));
        out.append(reinterpret_cast<const char *>(&bytes), width);
    }
    if (out.size() > begin)
        out.append(char(BodyEnd));
}

struct Source
{
    const char *at, *end;

    const char *take(qsizetype count) // null: the data ends before
    {
        if (end - at < count)
            return nullptr;
        at += count;
        return at - count;
    }
};

quint64 unsignedNumber(const char *bytes, int width)
{
    quint64 number = 0;
    memcpy(&number, bytes, size_t(width));
    return qFromLittleEndian(number);
}

qint64 signedNumber(const char *bytes, int width)
{
    const int unused = 64 - 8 * width;
    return qint64(unsignedNumber(bytes, width) << unused) >> unused;
}

double extendedNumber(const char *bytes)
{
    const int exponent = int(unsignedNumber(bytes + 8, 2));
    const double number = std::ldexp(double(unsignedNumber(bytes, 8)), (exponent & 0x7FFF) - 16383 - 63);
    return exponent & 0x8000 ? -number : number;
}

bool readNumber(Source &source, int tag, QVariant &value)
{
    const int width = (tag & 0xF) + 1;
    const char *bytes = source.take(width);
    if (!bytes)
        return false;
    if (width > 8)
        return true;
    if (tag >= Signed)
        value = width > 4 ? QVariant(signedNumber(bytes, width)) : QVariant(int(signedNumber(bytes, width)));
    else if (width <= 4)
        value = quint32(unsignedNumber(bytes, width));
    else if (width < 8 || qint8(bytes[7]) > 0)
        value = qint64(unsignedNumber(bytes, width));
    return true;
}

bool readBytes(Source &source, int tag, QVariant &value)
{
    const int width = (tag >> 4) - 4;
    const char *bytes = source.take(width);
    const auto length = bytes ? qsizetype(unsignedNumber(bytes, width)) : 0;
    if (!bytes || !(bytes = source.take(length)))
        return false;
    if ((tag & 0xF) == (Bytes & 0xF)) {
        value = QByteArray(bytes, length);
    } else if ((tag & 0xF) == (Text & 0xF)) {
        QString text(length / 2, Qt::Uninitialized);
        qFromLittleEndian<char16_t>(bytes, text.size(), text.data());
        value = text;
    }
    return true;
}

// False: cut, or an unknown tag. Some tags are known but have no value; it stays invalid then.
bool readValue(Source &source, uchar tag, QVariant &value)
{
    const auto read = [&](int width, auto convert) {
        const char *bytes = source.take(width);
        if (bytes)
            value = convert(bytes);
        return bytes != nullptr;
    };
    switch (tag) {
    case MinusOne: value = -1; return true;
    case False: value = false; return true;
    case True: value = true; return true;
    case NoBytes: value = QByteArray(""); return true;
    case NoText: value = QString(""); return true;
    case OneChar: return read(1, [](const char *bytes) { return QByteArray(bytes, 1); });
    case TwoBytes: return read(2, [](const char *bytes) { return quint32(unsignedNumber(bytes, 2)); });
    case SingleReal: return read(4, [](const char *bytes) { return double(qFromLittleEndian<float>(bytes)); });
    case DoubleReal: return read(8, [](const char *bytes) { return qFromLittleEndian<double>(bytes); });
    case ExtendedReal:
    case Amount: return read(10, extendedNumber);
    case Moment: return read(8, [](const char *bytes) { return zqUtils::FromDays(qFromLittleEndian<double>(bytes)); });
    }
    if (tag < 0x10) {
        value = int(tag);
        return true;
    }
    if (tag >= Unsigned && tag < Signed + 0x10)
        return readNumber(source, tag, value);
    return tag >= Unknown && tag < 0x80 && (tag & 0xF) <= (Text & 0xF) && readBytes(source, tag, value);
}

// False: the data ended before the body did, or an unknown tag came. What was read until then stays.
bool readBody(Source &source, IIdStore &store, int depth)
{
    int width = 1;
    while (const char *next = source.take(1)) {
        const uchar tag = uchar(*next);
        if (tag == BodyEnd)
            return true;
        if (tag >= IdWidth && tag < IdWidth + 4) {
            width = tag - IdWidth + 1;
            continue;
        }
        const auto child = tag == Child && depth < MaxDepth ? IdStore_Create() : nullptr;
        QVariant value;
        if (child ? !readBody(source, *child, depth + 1) : !readValue(source, tag, value))
            return false;
        const char *id = source.take(width);
        if (!id)
            return false;
        if (child)
            store.SetChild(int(signedNumber(id, width)), child);
        else if (value.isValid())
            store.SetValue(int(signedNumber(id, width)), std::move(value));
    }
    return false;
}

constexpr char Signature[] = "IDS"; // and a byte for the version
constexpr int HeaderSize = 16, DeflatedHeaderSize = 20;

struct Header
{
    quint32 tag, totalLength, checksum, bodyLength; // the last one only before a deflated body
};

Header headerOf(QByteArrayView bytes)
{
    Header header{};
    memcpy(&header, bytes.data() + 4, size_t(std::min<qsizetype>(bytes.size(), DeflatedHeaderSize) - 4));
    qFromLittleEndian<quint32>(&header, 4, &header);
    return header;
}

quint32 checksumOf(QByteArrayView bytes)
{
    quint32 state = 0;
    zqUtils::CalcCRC32(bytes, state);
    return state;
}

QByteArray inflated(QByteArrayView packed, quint32 length)
{
    // Nothing inflates to more than 1032 times its size: a larger length is a lie.
    QByteArray framed(4, Qt::Uninitialized);
    qToBigEndian(quint32(std::min<quint64>(length, quint64(packed.size()) * 1032)), framed.data());
    return qUncompress(framed.append(packed));
}

} // namespace

QByteArray IdStore_ToStr(const Ref<IIdStore> &store)
{
    QByteArray bytes;
    writeBody(bytes, *store, 0);
    return bytes;
}

bool IdStore_FromStr(const Ref<IIdStore> &store, QByteArrayView bytes)
{
    store->Clear();
    Source source{bytes.begin(), bytes.end()};
    return readBody(source, *store, 0);
}

QString IdStore_ToHex(const Ref<IIdStore> &store)
{
    return QString::fromLatin1(IdStore_ToStr(store).toHex().toUpper());
}

bool IdStore_FromHex(const Ref<IIdStore> &store, QStringView text)
{
    QByteArray digits;
    for (const QChar c : text)
        if (c < u'\x80' && isxdigit(c.unicode()))
            digits.append(char(c.unicode()));
    if (digits.size() % 2)
        digits.insert(digits.size() - 1, '0');
    return IdStore_FromStr(store, QByteArray::fromHex(digits));
}

QByteArray IdStore_SaveToMem(const Ref<IIdStore> &store, const TIdStoreInfo &info)
{
    QByteArray body = IdStore_ToStr(store);
    if (body.isEmpty())
        return body;
    const bool deflate = info.flags & TIdStoreInfo::Deflate;
    const qsizetype headerSize = deflate ? DeflatedHeaderSize : HeaderSize;
    const auto bodyLength = quint32(body.size());
    if (deflate)
        body = qCompress(body, info.flags & TIdStoreInfo::Smallest ? 9 : 5).sliced(4);
    Header header{quint32(info.tag), quint32(headerSize + body.size()),
        info.flags & TIdStoreInfo::Checksum ? checksumOf(body) : 0, bodyLength};
    qToLittleEndian<quint32>(&header, 4, &header);
    QByteArray bytes(Signature, 3);
    bytes.reserve(headerSize + body.size());
    bytes.append(char(deflate)).append(reinterpret_cast<const char *>(&header), headerSize - 4);
    return bytes.append(body);
}

bool IdStore_LoadFromMem(const Ref<IIdStore> &store, QByteArrayView bytes, TIdStoreInfo *info)
{
    if (info)
        *info = {};
    const int version = bytes.size() >= HeaderSize && bytes.startsWith(Signature) ? bytes[3] : -1;
    if (version != 0 && version != 1)
        return IdStore_FromStr(store, bytes);
    const Header header = headerOf(bytes);
    if (info)
        *info = {int(header.tag), version | (header.checksum ? TIdStoreInfo::Checksum : 0)};
    const qsizetype headerSize = version ? DeflatedHeaderSize : HeaderSize;
    const auto length = std::min<qsizetype>(header.totalLength, bytes.size());
    const QByteArrayView body = length > headerSize ? bytes.sliced(headerSize, length - headerSize) : QByteArrayView();
    const bool whole = IdStore_FromStr(store, version ? inflated(body, header.bodyLength) : body);
    return whole && (!header.checksum || header.checksum == checksumOf(body));
}

void IdStore_SaveToStream(const Ref<IIdStore> &store, QIODevice &stream, const TIdStoreInfo &info)
{
    const QByteArray bytes = IdStore_SaveToMem(store, info);
    if (stream.write(bytes) != bytes.size())
        throw Exception(stream.errorString());
}

bool IdStore_LoadFromStream(const Ref<IIdStore> &store, QIODevice &stream, TIdStoreInfo *info)
{
    const QByteArray bytes = stream.peek(HeaderSize);
    if (bytes.size() == HeaderSize && bytes.startsWith(Signature) && (bytes[3] == 0 || bytes[3] == 1)) {
        const auto length = std::min<qint64>(headerOf(bytes).totalLength, stream.bytesAvailable());
        return IdStore_LoadFromMem(store, stream.read(length), info);
    }
    stream.seek(0);
    return IdStore_LoadFromMem(store, stream.readAll(), info);
}

void IdStore_SaveToFile(const Ref<IIdStore> &store, const QString &fileName, const TIdStoreInfo &info)
{
    QSaveFile file(fileName);
    const bool open = file.open(QIODevice::WriteOnly);
    if (open)
        IdStore_SaveToStream(store, file, info);
    if (!open || !file.commit())
        throw Exception(tr("Cannot write %1: %2").arg(fileName, file.errorString()));
}

bool IdStore_LoadFromFile(const Ref<IIdStore> &store, const QString &fileName, TIdStoreInfo *info)
{
    QFile file(fileName);
    if (!file.exists())
        return false;
    if (!file.open(QIODevice::ReadOnly))
        throw Exception(tr("Cannot read %1: %2").arg(fileName, file.errorString()));
    return IdStore_LoadFromStream(store, file, info);
}

} // namespace zqDataStore
