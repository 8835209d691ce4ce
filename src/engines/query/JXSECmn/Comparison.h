#pragma once
// What a report compares its last scan with: the choice of days, and how captions, headers and hints put it.
//
//     const TComparedDays days = DatesCheck(storedDays, {.Mode = rcBest, .Period = 3});
//     status->setText(GetCompareRepStatus(days));
#include "JXSECmn/Localize.h"
#include <QDate>

namespace core {
class InamedValues;
}

namespace JXSECmn {

// Days since 1899-12-30, as documents and report values keep them; 0 is no date.
int DayNumber(QDate day);
QDate DateOfDay(int number);
QString FormatDateShort(QDate day, const QLocale &locale = {}); // "-" for no date

enum TReportCmp { rcPrev, rcNone, rcDate, rcBest };
TReportCmp GetCompareType(const QString &name); // "prev", "comp", "best"; all else is rcNone
QString CompareTypeName(TReportCmp mode);

struct TComparison // what the user asks for
{
    TReportCmp Mode = rcPrev;
    int Period = 0; // of rcBest: -1 this year; 1, 3 or 6 calendar months; 0 ever
    QDate Day{};    // of rcDate
    bool operator==(const TComparison &) const = default;
};

struct TComparedDays // what the stored days make of it
{
    TReportCmp Mode = rcNone;
    int Period = 0;
    QDate Last{}, Compared{}; // without a scan neither, with a single one no second
    QDate PeriodStart{};      // none: ever
    bool HasEarlier = false;  // where the compared day has no result, an earlier one is compared
    bool operator==(const TComparedDays &) const = default;
};

// The days come newest first. With fewer than two nothing is compared; a chosen day that is gone gives way to the previous one.
TComparedDays DatesCheck(const QList<QDate> &days, const TComparison &wanted, QDate today = QDate::currentDate());
QDate GetMinPeriodDate(QDate day, int period); // where the period begins; none for ever

QString BestPeriodName(int period);                    // "Best of this year"
QString GetShortCompareStr(const TComparedDays &days); // "Previous scan", the day, "Best scan ever"
QString ComparedBarsTitle(const TComparedDays &days);   // "Previous scan", "5 Mar 2026 scan", "Best scan"
QString GetCompareRepStatus(const TComparedDays &days);
// The head of a printed report, and the same as values of the report engine. `filter`: the name of the one that has left out rows.
QString GetCompareRepHtml(const TLocalize &language, const QString &profileName, const TComparedDays &days, const QString &filter = {},
    const QString &notScanned = {});
void SetCompareRepInfo(core::InamedValues &values, const QString &profileName, const TComparedDays &days, const QString &filter = {},
    const QString &notScanned = {});

// Hints of cells: a line about the scan compared with (for rcBest the best one), then one about the last.
struct THintScan
{
    QString Day{}, Value{}, Page{}; // as they are shown
};
QString GetPosCompareHint(const TComparedDays &days, const THintScan &last, const THintScan &compared);
QString GetIndexCompareHint(const TComparedDays &days, const THintScan &last, const THintScan &compared);
QString GetLinkCompareHint(const TComparedDays &days, const THintScan &last, const THintScan &compared);
// These two leave the first line out when its day is empty or "-".
QString GetRankCompareHint(const TComparedDays &days, const THintScan &last, const THintScan &compared);
QString GetValueCompareHint(const TComparedDays &days, const QString &valueName, const THintScan &last, const THintScan &compared);
QString GetCompareHint(const TComparedDays &days, const THintScan &last, const THintScan &compared); // no line for rcBest

} // namespace JXSECmn
