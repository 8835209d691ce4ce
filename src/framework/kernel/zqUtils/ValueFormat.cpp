#include "zqUtils/ValueFormat.h"
#include "platform/Exception.h"
#include "platform/Text.h"
#include <QIODevice>
#include <QtEndian>
#include <cmath>

namespace zqUtils {

namespace {

constexpr double MSecsPerDay = 86'400'000;
const QDate FirstDay(1899, 12, 30);

template<class T>
void write(QIODevice &stream, T value)
{
    value = qToLittleEndian(value);
    if (stream.write(reinterpret_cast<const char *>(&value), sizeof value) != sizeof value)
        throw Exception(tr("Stream write error"));
}

template<class T>
T read(QIODevice &stream)
{
    T value;
    if (stream.read(reinterpret_cast<char *>(&value), sizeof value) != sizeof value)
        throw Exception(tr("Stream read error"));
    return qFromLittleEndian(value);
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
    default: return -value.typeId();
    }
}

void VariantToStream(const QVariant &value, QIODevice &stream)
{
    switch (const int type = StoredTypeOf(value)) {
    case EmptyValue:
    case NullValue: return;
    case SmallInt: return write(stream, value.value<qint16>());
    case Integer: return write(stream, value.value<qint32>());
    case Single: return write(stream, value.value<float>());
    case Double: return write(stream, value.value<double>());
    case Date: return write(stream, ToDays(value.toDateTime()));
    case WideText:
        for (const QChar c : value.toString())
            write(stream, c.unicode());
        return;
    case Boolean: return write(stream, qint16(value.toBool() ? -1 : 0));
    case ShortInt: return write(stream, value.value<qint8>());
    case Byte: return write(stream, value.value<quint8>());
    case Word: return write(stream, value.value<quint16>());
    case LongWord: return write(stream, value.value<quint32>());
    case Int64: return write(stream, value.value<qint64>());
    case Bytes:
        if (stream.write(value.toByteArray()) != value.toByteArray().size())
            throw Exception(tr("Stream write error"));
        return;
    default: throw Exception(tr("VariantToStream: unsupported type %1").arg(type));
    }
}

QVariant StreamToVariant(QIODevice &stream, int type)
{
    switch (type) {
    case EmptyValue: return {};
    case NullValue: return QVariant::fromValue(nullptr);
    case SmallInt: return QVariant::fromValue(read<qint16>(stream));
    case Integer: return read<qint32>(stream);
    case Single: return read<float>(stream);
    case Double: return read<double>(stream);
    case Currency: return double(read<qint64>(stream)) / 10000;
    case Date: return FromDays(read<double>(stream));
    case WideText: {
        QString text;
        while (stream.bytesAvailable() > 1)
            if (const auto c = read<char16_t>(stream))
                text += QChar(c);
            else
                break;
        return text;
    }
    case Boolean: return read<qint16>(stream) != 0;
    case ShortInt: return QVariant::fromValue(read<qint8>(stream));
    case Byte: return QVariant::fromValue(read<quint8>(stream));
    case Word: return QVariant::fromValue(read<quint16>(stream));
    case LongWord: return read<quint32>(stream);
    case Int64: return read<qint64>(stream);
    case NarrowText: return QString::fromUtf8(stream.readAll().constData()); // up to the first zero byte
    case Bytes: return stream.readAll();
    default: throw Exception(tr("StreamToVariant: unsupported type %1").arg(type));
    }
}

// Before the first day the time still counts forwards: -1.25 is six o'clock on the day before.
double ToDays(const QDateTime &moment)
{
    const double days = double(FirstDay.daysTo(moment.date()));
    const double time = moment.time().msecsSinceStartOfDay() / MSecsPerDay;
    return days < 0 ? days - time : days + time;
}

QDateTime FromDays(double days)
{
    if (!(std::abs(days) < 1e8))
        return {}; // damaged
    const double whole = std::trunc(days);
    const qint64 time = std::llround(std::abs(days - whole) * MSecsPerDay);
    const qint64 day = qint64(whole) + time / qint64(MSecsPerDay);
    return QDateTime(FirstDay.addDays(day), QTime::fromMSecsSinceStartOfDay(int(time % qint64(MSecsPerDay))));
}

} // namespace zqUtils
