/*
 * Turns an id store, a tree of values and child stores under integer ids, into compact bytes and
 * back. The write functions fill an Output recursively; for reading, a Source hands out bytes and
 * remembers damage. It feeds either readBody, which fills a store, or the Reader of IdStoreView,
 * which fills a flat list of slots. IdStore_SaveToMem puts a header around the body and may
 * deflate it, and unwrapped takes that off again, accepting a bare body too. The hex, stream and
 * file functions build on these.
 */
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "zqDataStore/IdStoreView.h"
#include "zqDataStore/uIdStoreTools.h"
#include "zqUtils/CRC32.h"
#include "zqUtils/ValueFormat.h"
#include <QFile>
#include <QtEndian>
#include <bit>
#include <cmath>

// A body is a row of entries, each [width of the id, when it changes] content id, and BodyEnd. Contents begin with a tag;
// numbers are little-endian and as short as they can be.

namespace zqDataStore {

namespace {

// These values stand in saved data, so changing one makes older data unreadable. Some carry a
// width: Signed + 1 is a signed number of two bytes, Text + 0x10 a text whose length takes two
// bytes.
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

static_assert(Q_BYTE_ORDER == Q_LITTLE_ENDIAN, "texts are copied as they stand");

// Whole bytes for the bits in use: 255 takes 1, 256 takes 2. Zero would take none, so callers deal
// with zero and with empty contents first.
int unsignedWidth(quint64 value)
{
    return (std::bit_width(value) + 7) / 8;
}

// Negative numbers are folded onto positive ones by inverting their bits, and one bit is kept for
// the sign: 127 and -128 take 1 byte, 128 takes 2.
int signedWidth(qint64 value)
{
    return std::bit_width(quint64(value ^ (value >> 63))) / 8 + 1;
}

// Much faster than appending to a QByteArray, which checks for other owners each time.
class Output
{
public:
    qsizetype size() const { return m_at - m_bytes.constData(); }
    // Takes back what was written after an earlier size(); the writers use it to drop entries that
    // turn out to be empty.
    void truncate(qsizetype size) { m_at = m_bytes.data() + size; }
    // To be called last: it shortens the buffer, but m_end still tells the old room.
    QByteArray result()
    {
        m_bytes.truncate(size());
        return m_bytes;
    }

    void append(int byte)
    {
        makeRoom(1);
        *m_at++ = char(byte);
    }
    void append(const void *bytes, qsizetype length)
    {
        makeRoom(length);
        memcpy(m_at, bytes, size_t(length));
        m_at += length;
    }
    void appendNumber(quint64 number, int width)
    {
        // All eight bytes are written although only width of them count, so there must be room for
        // eight. The next append overwrites the surplus.
        makeRoom(sizeof number);
        qToLittleEndian(number, m_at);
        m_at += width;
    }

private:
    void makeRoom(qsizetype length)
    {
        if (m_end - m_at >= length)
            return;
        // Resizing may move the buffer, so both pointers are set anew from the count. Doubling
        // keeps the number of moves small.
        const qsizetype used = size();
        m_bytes.resize(2 * used + length + 256);
        m_at = m_bytes.data() + used;
        m_end = m_bytes.data() + m_bytes.size();
    }

    // Must stay before the pointers, which are initialised from it. They start out equal, so the
    // first append makes room.
    QByteArray m_bytes;
    char *m_at = m_bytes.data(), *m_end = m_at;
};

// -1 to 15 take a single byte. 300 becomes 31 2C 01: two bytes, signed, lowest first.
void writeSigned(Output &out, qint64 value)
{
    if (value >= -1 && value < 16)
        return out.append(value < 0 ? MinusOne : int(value));
    out.append(Signed + signedWidth(value) - 1);
    out.appendNumber(quint64(value), signedWidth(value));
}

// Kept apart from signed numbers so that reading gives quint32 again; below 16 the tag is shared
// and reading gives int.
void writeUnsigned(Output &out, quint32 value)
{
    if (value < 16)
        return out.append(int(value));
    out.append(Unsigned + unsignedWidth(value) - 1);
    out.appendNumber(value, unsignedWidth(value));
}

// The tag tells the width of the length: 300 bytes have a length of two bytes, so Bytes becomes
// 0x61. The length must be from 1 to 0xFFFFFF, as wider ones have no tag; callers see to both.
void writeBytes(Output &out, Tag tag, const void *bytes, qsizetype length)
{
    const int width = unsignedWidth(quint64(length));
    out.append(tag + 0x10 * (width - 1));
    out.appendNumber(quint64(length), width);
    out.append(bytes, length);
}

void writeText(Output &out, QStringView text)
{
    text.truncate(std::min<qsizetype>(text.size(), 0xFFFFFE / 2)); // what a length of three bytes can tell
    if (text.isEmpty())
        out.append(NoText);
    else
        writeBytes(out, Text, text.utf16(), text.size() * 2);
}

void writeBody(Output &out, const IIdStore &store, int depth);

void writeChild(Output &out, const IIdStore &child, int depth)
{
    if (depth == MaxDepth)
        throw Exception(tr("The document is nested too deeply to be saved."));
    const qsizetype before = out.size();
    out.append(Child);
    writeBody(out, child, depth + 1);
    // Nothing followed the tag, so the child is empty and is left out altogether.
    if (out.size() == before + 1)
        out.truncate(before);
}

// Reads the value in place without converting it; the caller must have checked that the variant
// holds exactly this type.
template<class T>
const T &held(const QVariant &value)
{
    return *static_cast<const T *>(value.constData());
}

// Nothing for a value that the format doesn't know.
void writeValue(Output &out, const QVariant &value, int depth)
{
    switch (value.typeId()) {
    case QMetaType::Bool: return out.append(held<bool>(value) ? True : False);
    case QMetaType::Int: return writeSigned(out, held<int>(value));
    case QMetaType::SChar:
    case QMetaType::Short:
    case QMetaType::LongLong: return writeSigned(out, value.toLongLong());
    case QMetaType::UChar:
    case QMetaType::UShort:
    case QMetaType::UInt: return writeUnsigned(out, value.toUInt());
    case QMetaType::ULongLong:
        // A number beyond the range of qint64 turns negative here and is left out.
        if (value.toLongLong() >= 0)
            writeSigned(out, value.toLongLong());
        return;
    case QMetaType::Float:
        out.append(SingleReal);
        return out.appendNumber(std::bit_cast<quint32>(held<float>(value)), 4);
    case QMetaType::Double:
        out.append(DoubleReal);
        return out.appendNumber(std::bit_cast<quint64>(held<double>(value)), 8);
    case QMetaType::QDate:
    case QMetaType::QDateTime:
        out.append(Moment);
        return out.appendNumber(std::bit_cast<quint64>(zqUtils::ToDays(value.toDateTime())), 8);
    case QMetaType::QString: return writeText(out, held<QString>(value));
    case QMetaType::QByteArray:
        if (const auto &bytes = held<QByteArray>(value); bytes.isEmpty())
            out.append(NoBytes);
        else
            writeBytes(out, Bytes, bytes.data(), std::min<qsizetype>(bytes.size(), 0xFFFFFF));
        return;
    }
    if (const auto store = VarAsIdStore(value))
        writeChild(out, *store, depth);
}

// The id follows its content. 7 under id 5, then true under id 300, gives 07 05 F1 12 2C 01 E1,
// where F1 announces ids of two bytes.
void writeBody(Output &out, const IIdStore &store, int depth)
{
    const qsizetype begin = out.size();
    // Each body starts at width 1, nested ones too; both readers count on that.
    int width = 1;
    for (const auto &[id, slot] : store.slots()) {
        const qsizetype entry = out.size();
        const int idWidth = signedWidth(id);
        if (idWidth != width)
            out.append(IdWidth + idWidth - 1);
        const qsizetype content = out.size();
        if (slot.child)
            writeChild(out, *slot.child, depth);
        else
            writeValue(out, slot.value, depth);
        // No content was written, so the width tag goes as well. The width is taken over only
        // below, or it would differ from what the reader knows.
        if (out.size() == content) {
            out.truncate(entry);
            continue;
        }
        width = idWidth;
        out.appendNumber(quint64(id), width);
    }
    // An empty store has no end mark either; writeChild recognises it by that.
    if (out.size() > begin)
        out.append(BodyEnd);
}

// Damage sticks: after it, take gives null for whatever is asked, so readers may check late and
// still store nothing wrong.
struct Source
{
    const char *at, *end;
    bool damaged = false; // an unknown tag, or more was expected than is left

    const char *take(qsizetype count) // null: damaged
    {
        damaged = damaged || end - at < count;
        if (damaged)
            return nullptr;
        at += count;
        return at - count;
    }
};

// The width must be at most 8; the bytes not copied stay zero.
quint64 unsignedNumber(const char *bytes, int width)
{
    quint64 number = 0;
    memcpy(&number, bytes, size_t(width));
    return qFromLittleEndian(number);
}

qint64 signedNumber(const char *bytes, int width)
{
    // Shifting up and back down spreads the sign bit: FF with width 1 becomes -1.
    const int unused = 64 - 8 * width;
    return qint64(unsignedNumber(bytes, width) << unused) >> unused;
}

double extendedNumber(const char *bytes)
{
    const int exponent = int(unsignedNumber(bytes + 8, 2));
    // The first eight bytes are a whole number with 63 binary places, hence the 63 beside the
    // bias. For 1.0 they are 2^63 and the exponent is 16383, which gives 2^63 * 2^-63.
    const double number = std::ldexp(double(unsignedNumber(bytes, 8)), (exponent & 0x7FFF) - 16383 - 63);
    return exponent & 0x8000 ? -number : number;
}

QVariant readNumber(Source &source, int tag)
{
    const int width = (tag & 0xF) + 1;
    const char *bytes = source.take(width);
    // Widths above 8 give no value, but their bytes have been taken, so the id behind them is
    // still found.
    if (!bytes || width > 8)
        return {};
    if (tag >= Signed)
        return width > 4 ? QVariant(signedNumber(bytes, width)) : QVariant(int(signedNumber(bytes, width)));
    if (width <= 4)
        return quint32(unsignedNumber(bytes, width));
    // Eight bytes count only if the highest is 1 to 127, so that the number stays positive as
    // qint64.
    return width < 8 || qint8(bytes[7]) > 0 ? QVariant(qint64(unsignedNumber(bytes, width))) : QVariant();
}

QVariant readBytes(Source &source, int tag)
{
    const int width = (tag >> 4) - 4;
    const char *bytes = source.take(width);
    const auto length = bytes ? qsizetype(unsignedNumber(bytes, width)) : 0;
    bytes = source.take(length);
    // Unknown content gives no value, but it has been skipped by its length and reading goes on
    // behind it.
    if (!bytes || (tag & 0xF) == (Unknown & 0xF))
        return {};
    if ((tag & 0xF) == (Bytes & 0xF))
        return QByteArray(bytes, length);
    QString text(length / 2, Qt::Uninitialized);
    memcpy(text.data(), bytes, size_t(text.size()) * 2);
    return text;
}

// Some known tags have no value.
QVariant readValue(Source &source, uchar tag)
{
    const auto read = [&](int width, auto convert) {
        const char *bytes = source.take(width);
        return bytes ? QVariant(convert(bytes)) : QVariant();
    };
    if (tag < 0x10)
        return int(tag);
    if (tag >= Unsigned && tag < Signed + 0x10)
        return readNumber(source, tag);
    if (tag >= Unknown && tag < 0x80 && (tag & 0xF) <= (Text & 0xF))
        return readBytes(source, tag);
    switch (tag) {
    case MinusOne: return -1;
    case False: return false;
    case True: return true;
    case NoBytes: return QByteArray("");
    case NoText: return QString("");
    case OneChar: return read(1, [](const char *bytes) { return QByteArray(bytes, 1); });
    case TwoBytes: return read(2, [](const char *bytes) { return quint32(unsignedNumber(bytes, 2)); });
    // Comes back as double, so a float changes its type when saved and loaded.
    case SingleReal: return read(4, [](const char *bytes) { return double(qFromLittleEndian<float>(bytes)); });
    case DoubleReal: return read(8, [](const char *bytes) { return qFromLittleEndian<double>(bytes); });
    case ExtendedReal:
    case Amount: return read(10, extendedNumber);
    case Moment: return read(8, [](const char *bytes) { return zqUtils::FromDays(qFromLittleEndian<double>(bytes)); });
    }
    // Without knowing the tag there is no telling how long its content is, so nothing behind it
    // can be read.
    source.damaged = true;
    return {};
}

// Stops where the data is damaged; what was read until then stays.
void readBody(Source &source, IIdStore &store, int depth)
{
    int width = 1;
    while (const char *next = source.take(1)) {
        const uchar tag = uchar(*next);
        if (tag == BodyEnd)
            return;
        if (tag >= IdWidth && tag < IdWidth + 4) {
            width = tag - IdWidth + 1;
        } else if (tag == Child && depth < MaxDepth) {
            // The id comes after the child, so a child damaged inside never gets one and is
            // dropped whole. At MaxDepth the tag goes to readValue instead, which takes it for
            // damage.
            auto child = IdStore_Create();
            readBody(source, *child, depth + 1);
            if (const char *id = source.take(width))
                store.SetChild(int(signedNumber(id, width)), std::move(child));
        } else {
            QVariant value = readValue(source, tag);
            // Taken even if there is no value, or the next entry would begin at the wrong byte.
            const char *id = source.take(width);
            if (id && value.isValid())
                store.SetValue(int(signedNumber(id, width)), std::move(value));
        }
    }
}

constexpr char Signature[] = "IDS"; // and a byte for the version
// Three letters, the version and three numbers of four bytes make 16; the length of the inflated
// body makes 20.
constexpr int HeaderSize = 16, DeflatedHeaderSize = 20;

// The members stand in the order of the saved bytes and are copied as one block.
struct Header
{
    quint32 tag, totalLength, checksum, bodyLength; // the last one only before a deflated body
};

Header headerOf(QByteArrayView bytes)
{
    Header header{};
    // The caller must have checked for 16 bytes. If there are no more, bodyLength stays 0.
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
    // qUncompress wants the length in front, high byte first, and reserves memory by it: 100
    // packed bytes can ask for 103200 at most.
    qToBigEndian(quint32(std::min<quint64>(length, quint64(packed.size()) * 1032)), framed.data());
    return qUncompress(framed.append(packed));
}

// What stands behind the header, if there is one.
struct Unwrapped
{
    QByteArray body; // a reference to the saved bytes, unless they were deflated
    TIdStoreInfo info{};
    bool isIntact = true;
};

Unwrapped unwrapped(QByteArrayView bytes)
{
    // Without the signature or with another version, all the bytes are taken as a bare body, with
    // default info and no checksum to fail.
    const int version = bytes.size() >= HeaderSize && bytes.startsWith(Signature) ? bytes[3] : -1;
    if (version != 0 && version != 1)
        return {QByteArray::fromRawData(bytes.data(), bytes.size())};
    const Header header = headerOf(bytes);
    const qsizetype headerSize = version ? DeflatedHeaderSize : HeaderSize;
    // Data after the stated length is ignored, and a stated length beyond the data is cut to it.
    const auto length = std::min<qsizetype>(header.totalLength, bytes.size());
    const QByteArrayView body = length > headerSize ? bytes.sliced(headerSize, length - headerSize) : QByteArrayView();
    // The version byte goes straight into the flags, and a checksum of 0 means that none was
    // saved. It covers the body as stored, so a deflated one is checked without inflating it.
    return {version ? inflated(body, header.bodyLength) : QByteArray::fromRawData(body.data(), body.size()),
            {int(header.tag), version | (header.checksum ? TIdStoreInfo::Checksum : 0)},
            !header.checksum || header.checksum == checksumOf(body)};
}

} // namespace

// Lists the tree in one vector, each slot followed directly by all that it contains. Adding
// m_inside + 1 to a slot's index therefore leads to its next sibling.
class IdStoreView::Reader
{
public:
    Source source;
    std::vector<Slot> &slots;

    // Reads the content of the slot that was added last.
    void readBody(int depth)
    {
        // An index and not a reference, since the vector grows while the children are read.
        const size_t parent = slots.size() - 1;
        int width = 1;
        while (const char *next = source.take(1)) {
            const uchar tag = uchar(*next);
            if (tag == BodyEnd)
                break;
            if (tag >= IdWidth && tag < IdWidth + 4) {
                width = tag - IdWidth + 1;
                continue;
            }
            const size_t place = slots.size();
            slots.emplace_back();
            if (tag == Child && depth < MaxDepth)
                readBody(depth + 1);
            else
                readContent(slots[place], tag);
            if (const char *id = source.take(width))
                slots[place].m_id = width == 1 ? qint8(*id) : int(signedNumber(id, width));
        }
        // Counts descendants of all levels: a root holding a value and a child with two values has
        // 4 inside, the child 2.
        slots[parent].m_inside = int(slots.size() - parent - 1);
    }

private:
    void readContent(Slot &slot, uchar tag)
    {
        // Numbers and texts are read here without a QVariant, as a view is meant to be cheap; the
        // rest goes through readValue.
        if (tag < MinusOne) {
            slot.m_number = tag;
        } else if (tag >= Signed && tag < Signed + 8) {
            if (const char *bytes = source.take(tag - Signed + 1))
                slot.m_number = signedNumber(bytes, tag - Signed + 1);
        } else if (tag == Text || tag == Text + 0x10 || tag == Text + 0x20) {
            const int width = (tag >> 4) - 4;
            const char *bytes = source.take(width);
            // For a text, m_number is the length in bytes and m_text points into the body, so
            // nothing is copied until text() is called.
            slot.m_number = bytes ? qint64(unsignedNumber(bytes, width)) : 0;
            slot.m_text = source.take(slot.m_number);
        } else if (const QVariant value = readValue(source, tag); tag < SingleReal && value.typeId() != QMetaType::QByteArray) {
            // Reals, moments and bytes are read past without leaving a number, which keeps the
            // source in step.
            slot.m_number = value.toLongLong();
        }
    }
};

IdStoreView::IdStoreView(QByteArrayView saved)
{
    const Unwrapped content = unwrapped(saved);
    // Slots point into this, so it must live as long as they do. Unless the body was deflated it
    // refers to the caller's bytes, which must then outlive the view.
    m_inflated = content.body;
    m_slots.reserve(size_t(m_inflated.size()) / 2 + 1); // no entry is shorter
    m_slots.emplace_back();
    Reader reader{{m_inflated.cbegin(), m_inflated.cend()}, m_slots};
    reader.readBody(0);
    m_isWhole = content.isIntact && !reader.source.damaged;
    // Damaged data shows as an empty root rather than as half a tree.
    if (!m_isWhole)
        m_slots.front().m_inside = 0;
}

QString IdStoreView::Slot::text() const
{
    if (!m_text)
        return {};
    // Copied bytewise, as a text may begin at an odd address.
    QString text(m_number / 2, Qt::Uninitialized);
    memcpy(text.data(), m_text, size_t(text.size()) * 2);
    return text;
}

QByteArray IdStore_ToStr(const Ref<IIdStore> &store)
{
    Output out;
    writeBody(out, *store, 0);
    return out.result();
}

bool IdStore_FromStr(const Ref<IIdStore> &store, QByteArrayView bytes)
{
    // The old content goes first, so after a failure the store holds what could be read, not what
    // it held before.
    store->Clear();
    Source source{bytes.begin(), bytes.end()};
    readBody(source, *store, 0);
    return !source.damaged;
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
    // An odd count is taken as a last byte that lost its leading zero: "ABC" is read as AB 0C.
    if (digits.size() % 2)
        digits.insert(digits.size() - 1, '0');
    return IdStore_FromStr(store, QByteArray::fromHex(digits));
}

QByteArray IdStore_SaveToMem(const Ref<IIdStore> &store, const TIdStoreInfo &info)
{
    QByteArray body = IdStore_ToStr(store);
    // An empty store is saved as no bytes at all, without a header.
    if (body.isEmpty())
        return body;
    const bool deflate = info.flags & TIdStoreInfo::Deflate;
    const qsizetype headerSize = deflate ? DeflatedHeaderSize : HeaderSize;
    const auto bodyLength = quint32(body.size());
    // Drops the length that qCompress puts in front; the header has it as bodyLength, and inflated
    // puts it back.
    if (deflate)
        body = qCompress(body, info.flags & TIdStoreInfo::Smallest ? 9 : 5).sliced(4);
    // The total length includes the header: a plain body of 3 bytes gives 19.
    Header header{quint32(info.tag), quint32(headerSize + body.size()),
        info.flags & TIdStoreInfo::Checksum ? checksumOf(body) : 0, bodyLength};
    qToLittleEndian<quint32>(&header, 4, &header);
    QByteArray bytes(Signature, 3);
    bytes.reserve(headerSize + body.size());
    // The flag is the version byte. Taking headerSize - 4 bytes leaves bodyLength out unless the
    // body is deflated.
    bytes.append(char(deflate)).append(reinterpret_cast<const char *>(&header), headerSize - 4);
    return bytes.append(body);
}

bool IdStore_LoadFromMem(const Ref<IIdStore> &store, QByteArrayView bytes, TIdStoreInfo *info)
{
    const Unwrapped content = unwrapped(bytes);
    if (info)
        *info = content.info;
    // The store is filled even when the checksum is wrong; the result alone tells of it.
    return IdStore_FromStr(store, content.body) && content.isIntact;
}

void IdStore_SaveToStream(const Ref<IIdStore> &store, QIODevice &stream, const TIdStoreInfo &info)
{
    const QByteArray bytes = IdStore_SaveToMem(store, info);
    if (stream.write(bytes) != bytes.size())
        throw Exception(stream.errorString());
}

bool IdStore_LoadFromStream(const Ref<IIdStore> &store, QIODevice &stream, TIdStoreInfo *info)
{
    // Peeking leaves the position alone, so the header is read again together with the body. What
    // follows the stated length stays in the stream for the caller.
    const QByteArray bytes = stream.peek(HeaderSize);
    if (bytes.size() == HeaderSize && bytes.startsWith(Signature) && (bytes[3] == 0 || bytes[3] == 1)) {
        const auto length = std::min<qint64>(headerOf(bytes).totalLength, stream.bytesAvailable());
        return IdStore_LoadFromMem(store, stream.read(length), info);
    }
    // Data without a header has no length, so everything from the very start of the stream is
    // taken, wherever the stream stood.
    stream.seek(0);
    return IdStore_LoadFromMem(store, stream.readAll(), info);
}

void IdStore_SaveToFile(const Ref<IIdStore> &store, const QString &fileName, const TIdStoreInfo &info)
{
    platform::writeFile(fileName, IdStore_SaveToMem(store, info));
}

bool IdStore_LoadFromFile(const Ref<IIdStore> &store, const QString &fileName, TIdStoreInfo *info)
{
    // If there is no such file, the store and info are left as they were.
    return QFile::exists(fileName) && IdStore_LoadFromMem(store, platform::readFile(fileName), info);
}

} // namespace zqDataStore
