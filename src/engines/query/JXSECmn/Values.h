#pragma once
// Small conversions, as stored values and reports of the query tools need them.
#include <QDate>
#include <QLocale>
#include <QVariant>

namespace JXSECmn {

// Numbers also from text; an empty or unfit value gives the default.
int VarToInt(const QVariant &value, int missing = 0);
bool VarToBool(const QVariant &value, bool missing = false);
QString VarToWide(const QVariant &value, const QString &missing = {});
// These convert nothing: a value of another type gives the default.
int var_int(const QVariant &value, int missing = 0);
QString var_ansi(const QVariant &value, const QString &missing = {});

inline QString TibBoolToStr(bool value) { return value ? QStringLiteral("1") : QStringLiteral("0"); }
bool TibStrToBool(const QString &text, bool missing); // "1" or "0"

// Days since 2000-01-01, as SEDATA keeps them; 0 is no date.
quint16 DtToSmallDt(QDate date);
QDate SmallDtToDt(quint16 day);
QString SmallDtToStr(quint16 day); // "-" for no date

quint32 CalcCRC32ForString(const QString &text); // of its UTF-8 bytes
inline QString CorrectMaxVarCharLength(const QString &text) { return text.left(2000); }

// The formats that report columns name by their numbers.
enum TAttrFormat {
    afDateTime = 0,     // 2026-12-26 09:15:00
    afShortDate = 1,    // these as the locale writes them
    afShortDateTime = 2,
    afLongDate = 3,
    afMonthDay = 4,     // Dec 26
    afBlankZero = 10,   // 1,234; nothing for 0 or less
    afDashZero = 11,    // "-" for 0
    afSpaceZero = 12    // " " for 0
};
QString FormatAttr(int format, const QVariant &value, const QLocale &locale = {});

} // namespace JXSECmn
