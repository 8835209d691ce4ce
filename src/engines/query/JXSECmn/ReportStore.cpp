#include "JXSECmn/ReportStore.h"

namespace JXSECmn {

QString GetProjectDomain(const ReportStore &store)
{
    const QString url = GetProjectUrl(store);
    const qsizetype host = url.indexOf(u"//");
    return host < 0 ? url : url.left(url.indexOf(u'/', host + 2));
}

QDate GetLastDate(const ReportStore &store)
{
    return DateOfDay(store->GetI32(u"LastDate"_qs));
}

QDate GetCompDate(const ReportStore &store)
{
    const int chosen = store->GetI32(u"CompDate"_qs);
    return chosen ? DateOfDay(chosen) : GetDates(store).value(1);
}

TComparedDays GetComparedDays(const ReportStore &store)
{
    const int period = store->GetI32(u"BestPeriod"_qs);
    return {GetCompareType(store->GetWide(u"CompareType"_qs)), period, GetLastDate(store), GetCompDate(store),
            GetMinPeriodDate(QDate::currentDate(), period), store->GetI32(u"HasEarlier"_qs) != 0};
}

void SetComparedDays(const ReportStore &store, const TComparedDays &days)
{
    store->SetValue(u"CompareType"_qs, CompareTypeName(days.Mode));
    store->SetValue(u"BestPeriod"_qs, days.Period);
    store->SetValue(u"LastDate"_qs, DayNumber(days.Last));
    store->SetValue(u"CompDate"_qs, DayNumber(days.Compared));
    store->SetValue(u"HasEarlier"_qs, int(days.HasEarlier));
}

} // namespace JXSECmn
