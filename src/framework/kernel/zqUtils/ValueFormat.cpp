/*
 * Converts variants to the bytes they are stored as and back, and dates to day numbers. The bytes
 * don't tell their type, so whoever stores them must keep the number from StoredTypeOf beside them
 * and hand it to StreamToVariant. Dates pass through ToDays and FromDays; FromDays and ReadMoment
 * both build their result with momentOf, so that hours skipped by summer time are treated alike.
 */
#include "zqUtils/ValueFormat.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QRegularExpression>
#include <QStringConverter>
#include <QtEndian>
#include <cmath>

namespace zqUtils {

namespace {

constexpr double MSecsPerDay = 86'400'000;
// Day 0 of the stored numbers. Another date here would shift all that has been stored.
const QDate FirstDay(1899, 12, 30);

template<class T>
QByteArray bytesOf(T value)
{
    // A fixed byte order keeps stored values readable on machines of either kind.
    value = qToLittleEndian(value);
    return QByteArray(reinterpret_cast<const char *>(&value), sizeof value);
}

template<class T>
T read(const QByteArray &bytes)
{
    // Too few bytes would be read past their end; surplus ones are ignored.
    if (bytes.size() < qsizetype(sizeof(T)))
        throw Exception(tr("Stream read error"));
    return qFromLittleEndian<T>(bytes.constData());
}

// What the clock leaves out when summer time begins, in some countries midnight, is told as that long after its beginning.
QDateTime momentOf(QDate date, QTime time, Qt::TimeSpec spec)
{
    const QDateTime moment(date, time, spec);
    if (moment.isValid() || !date.isValid())
        return moment;
    // Noon of the day before has the offset from before the change. If the clock jumps from 2:00
    // to 3:00, 2:30 is taken with the old offset and comes out as 3:30.
    const int before = QDateTime(date.addDays(-1), QTime(12, 0)).offsetFromUtc();
    return QDateTime(date, time, Qt::OffsetFromUTC, before).toLocalTime();
}

} // namespace

int StoredTypeOf(const QVariant &value)
{
    switch (value.typeId()) {
    case QMetaType::UnknownType: return EmptyValue;
    case QMetaType::Nullptr: return NullValue;
    case QMetaType::Short: return SmallInt;
    case QMetaType::Int: return Integer;
    case QMetaType::Float: return Single;
    case QMetaType::Double: return Double;
    case QMetaType::QDate:
    case QMetaType::QDateTime: return Date;
    case QMetaType::QString: return WideText;
    case QMetaType::Bool: return Boolean;
    case QMetaType::SChar: return ShortInt;
    case QMetaType::UChar: return Byte;
    case QMetaType::UShort: return Word;
    case QMetaType::UInt: return LongWord;
    case QMetaType::LongLong: return Int64;
    case QMetaType::QByteArray: return Bytes;
    // Negative, so that VariantToStream refuses it and can name Qt's type in its message.
    default: return -value.typeId();
    }
}

QByteArray VariantToStream(const QVariant &value)
{
    switch (const int type = StoredTypeOf(value)) {
    case EmptyValue:
    // Both are stored as no bytes at all; only the type tells them apart.
    case NullValue: return {};
    case SmallInt: return bytesOf(value.value<qint16>());
    case Integer: return bytesOf(value.value<qint32>());
    case Single: return bytesOf(value.value<float>());
    case Double: return bytesOf(value.value<double>());
    case Date: return bytesOf(ToDays(value.toDateTime()));
    case WideText: return QStringEncoder(QStringEncoder::Utf16LE)(value.toString());
    // True has all 16 bits set; the reader takes anything but 0 as true.
    case Boolean: return bytesOf(qint16(value.toBool() ? -1 : 0));
    case ShortInt: return bytesOf(value.value<qint8>());
    case Byte: return bytesOf(value.value<quint8>());
    case Word: return bytesOf(value.value<quint16>());
    case LongWord: return bytesOf(value.value<quint32>());
    case Int64: return bytesOf(value.value<qint64>());
    case Bytes: return value.toByteArray();
    default: throw Exception(tr("VariantToStream: unsupported type %1").arg(type));
    }
}

QVariant StreamToVariant(const QByteArray &bytes, int type)
{
    switch (type) {
    case EmptyValue: return {};
    case NullValue: return QVariant::fromValue(nullptr);
    // fromValue keeps the narrow type. A plain qint16 would become an int in the variant, and be
    // stored as Integer the next time.
    case SmallInt: return QVariant::fromValue(read<qint16>(bytes));
    case Integer: return read<qint32>(bytes);
    case Single: return read<float>(bytes);
    case Double: return read<double>(bytes);
    // Stored as whole ten-thousandths: 12345 is 1.2345. The result is a double, so it is stored as
    // Double from then on.
    case Currency: return double(read<qint64>(bytes)) / 10000;
    case Date: return FromDays(read<double>(bytes));
    case WideText: return QString(QStringDecoder(QStringDecoder::Utf16LE)(bytes)).section(QChar(0), 0, 0);
    case Boolean: return read<qint16>(bytes) != 0;
    case ShortInt: return QVariant::fromValue(read<qint8>(bytes));
    case Byte: return QVariant::fromValue(read<quint8>(bytes));
    case Word: return QVariant::fromValue(read<quint16>(bytes));
    case LongWord: return read<quint32>(bytes);
    case Int64: return read<qint64>(bytes);
    case NarrowText: return QString::fromUtf8(bytes.constData()); // up to the first zero byte
    case Bytes: return bytes;
    default: throw Exception(tr("StreamToVariant: unsupported type %1").arg(type));
    }
}

// Before the first day the time still counts forwards: -1.25 is six o'clock on the day before.
double ToDays(const QDateTime &moment)
{
    const double days = double(FirstDay.daysTo(moment.date()));
    const double time = moment.time().msecsSinceStartOfDay() / MSecsPerDay;
    // 18:00 on 1899-12-31 is 1 + 0.75 = 1.75; 6:00 on 1899-12-29 is -1 - 0.25 = -1.25.
    return days < 0 ? days - time : days + time;
}

QDateTime FromDays(double days, Qt::TimeSpec spec)
{
    // Written as a negation so that NaN, for which each comparison fails, is turned away as well.
    if (!(std::abs(days) < 1e8))
        return {}; // damaged
    // Cutting towards zero undoes ToDays on both sides of the first day: -1.25 gives day -1 and a
    // quarter of a day forwards.
    const double whole = std::trunc(days);
    const qint64 time = std::llround(std::abs(days - whole) * MSecsPerDay);
    // Rounding can fill a whole day, which QTime wouldn't accept: 1.9999999999 gives 86400000
    // milliseconds, which become day 2 at 0:00.
    const qint64 day = qint64(whole) + time / qint64(MSecsPerDay);
    return momentOf(FirstDay.addDays(day), QTime::fromMSecsSinceStartOfDay(int(time % qint64(MSecsPerDay))), spec);
}

// Qt's own reading by a pattern takes ten times as long, and reports read a date a cell.
QDateTime ReadMoment(const QString &text, Qt::TimeSpec spec)
{
    static const QRegularExpression pattern("^\\s*(\\d{4})-(\\d\\d?)-(\\d\\d?)(\\s+(\\d\\d?):(\\d\\d?)(:(\\d\\d?))?)?\\s*$");
    const auto found = pattern.match(text);
    const auto part = [&](int number) { return found.capturedView(number).toInt(); };
    // Groups that are absent read as 0, so a date alone means midnight and "7:05" has no seconds.
    // An hour such as 25 makes the time invalid, and a day such as February 30 yields an invalid
    // result through momentOf.
    const QTime time(part(5), part(6), part(8));
    return found.hasMatch() && time.isValid() ? momentOf(QDate(part(1), part(2), part(3)), time, spec) : QDateTime();
}

} // namespace zqUtils
