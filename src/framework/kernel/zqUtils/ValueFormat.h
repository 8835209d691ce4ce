#pragma once
// How settings are stored: a type code and the value's bytes, little-endian.
#include <QDateTime>
#include <QVariant>

namespace zqUtils {

enum StoredType {
    EmptyValue = 0,
    NullValue = 1,
    SmallInt = 2,
    Integer = 3,
    Single = 4,
    Double = 5,
    Currency = 6, // ten-thousandths; read as a double
    Date = 7,     // days since 1899-12-30
    WideText = 8, // UTF-16
    Boolean = 11,
    ShortInt = 16,
    Byte = 17,
    Word = 18,
    LongWord = 19,
    Int64 = 20,
    NarrowText = 256, // UTF-8
    Bytes = 0x2011,
};

int StoredTypeOf(const QVariant &value); // for types that can't be stored a code that VariantToStream() refuses
QByteArray VariantToStream(const QVariant &value);
QVariant StreamToVariant(const QByteArray &bytes, int type);

// Days since 1899-12-30 with the time as their fraction, as many formats and protocols write moments. Qt::UTC for a moment that is only
// shown: it has also the hour that the local clock skips in spring.
double ToDays(const QDateTime &moment);
QDateTime FromDays(double days, Qt::TimeSpec spec = Qt::LocalTime);

QDateTime ReadMoment(const QString &text, Qt::TimeSpec spec = Qt::LocalTime); // "2026-03-09 14:05:00", also without the seconds or the time; else an invalid one

} // namespace zqUtils
