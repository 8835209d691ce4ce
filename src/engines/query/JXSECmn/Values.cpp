/*
 * Converts values between the forms in which they are stored, computed and shown. The Var
 * functions accept what can be converted, the var_ ones only the exact type; both fall back to the
 * caller's default instead of failing. Dates go through a 16-bit count of days from firstDay,
 * where 0 is kept for no date.
 */
#include "JXSECmn/Values.h"
#include "zqUtils/CRC32.h"

namespace JXSECmn {

static const QDate firstDay(2000, 1, 1);

int VarToInt(const QVariant &value, int missing)
{
    bool fits = false;
    const int number = value.toInt(&fits);
    return fits ? number : missing;
}

bool VarToBool(const QVariant &value, bool missing)
{
    // The text "2" gives true and "0" false, but "true" is no number and gives `missing`.
    return value.typeId() == QMetaType::Bool ? value.toBool() : VarToInt(value, missing) != 0;
}

QString VarToWide(const QVariant &value, const QString &missing)
{
    return value.canConvert<QString>() && !value.isNull() ? value.toString() : missing;
}

int var_int(const QVariant &value, int missing)
{
    return value.typeId() == QMetaType::Int ? value.toInt() : missing;
}

QString var_ansi(const QVariant &value, const QString &missing)
{
    return value.typeId() == QMetaType::QString ? value.toString() : missing;
}

bool TibStrToBool(const QString &text, bool missing)
{
    return text == u"1" || (missing && text != u"0");
}

quint16 DtToSmallDt(QDate date)
{
    const qint64 days = date.isValid() ? firstDay.daysTo(date) : 0;
    // firstDay itself and earlier days give 0, so 2000-01-02, as 1, is the earliest date that can
    // be kept; past 65535 days the result is 0 again.
    return days > 0 && days <= 0xFFFF ? quint16(days) : 0;
}

QDate SmallDtToDt(quint16 day)
{
    return day ? firstDay.addDays(day) : QDate();
}

QString SmallDtToStr(quint16 day)
{
    return day ? QLocale().toString(SmallDtToDt(day), QLocale::ShortFormat) : u"-"_qs;
}

quint32 CalcCRC32ForString(const QString &text)
{
    // CRC-32 starts with all bits set and inverts the result at the end.
    quint32 state = ~0u;
    zqUtils::CalcCRC32(text.toUtf8(), state);
    return ~state;
}

QString FormatAttr(int format, const QVariant &value, const QLocale &locale)
{
    switch (format) {
    case afDateTime:
        return value.toDateTime().toString(u"yyyy-MM-dd HH:mm:ss"_qs);
    case afShortDate:
        return locale.toString(value.toDate(), QLocale::ShortFormat);
    case afShortDateTime:
        return locale.toString(value.toDateTime(), QLocale::ShortFormat);
    case afLongDate:
        return locale.toString(value.toDate(), QLocale::LongFormat);
    case afMonthDay:
        return locale.toString(value.toDate(), u"MMM dd"_qs);
    case afBlankZero:
    case afDashZero:
    case afSpaceZero:
        // Text that is no number counts as 0 here too; negative numbers give an empty text in all
        // three formats.
        if (value.toLongLong() == 0)
            return format == afDashZero ? u"-"_qs : format == afSpaceZero ? u" "_qs : QString();
        return value.toLongLong() > 0 ? locale.toString(value.toLongLong()) : QString();
    default:
        return value.toString();
    }
}

} // namespace JXSECmn
