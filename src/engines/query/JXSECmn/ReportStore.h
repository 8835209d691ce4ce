#pragma once
// What a report's page, its builder and its dialogs know of project, profile and comparison, as values of their data store.
#include "JXSECmn/Comparison.h"
#include "zqDataStore/uData.h"

namespace JXSECmn {

using ReportStore = Ref<zqDataStore::IDataStore>;

inline int GetProjectServerId(const ReportStore &store) { return store->GetI32(u"ProjectServerId"_qs); }
inline int GetProjectGlobalId(const ReportStore &store) { return store->GetI32(u"ProjectGlobalId"_qs); } // the host's
inline int GetProjectLocalId(const ReportStore &store) { return store->GetI32(u"ProjectLocalId"_qs); }   // in SEDATA
inline QString GetProjectUrl(const ReportStore &store) { return store->GetWide(u"ProjectUrl"_qs); }
inline QString GetProjectDescription(const ReportStore &store) { return store->GetWide(u"ProjectDescription"_qs); }
inline QString GetPluginName(const ReportStore &store) { return store->GetWide(u"PluginName"_qs); }
inline int GetPluginCode(const ReportStore &store) { return store->GetI32(u"PluginCode"_qs); }
inline int GetReportCode(const ReportStore &store) { return store->GetI32(u"ReportCode"_qs); }
inline int GetProfileId(const ReportStore &store) { return store->GetI32(u"ProfileId"_qs); }
inline QStringList GetProfile(const ReportStore &store) { return store->GetValue(u"Profile"_qs).toStringList(); } // name=value

inline void SetProjectServerId(const ReportStore &store, int id) { store->SetValue(u"ProjectServerId"_qs, id); }
inline void SetProjectGlobalId(const ReportStore &store, int id) { store->SetValue(u"ProjectGlobalId"_qs, id); }
inline void SetProjectLocalId(const ReportStore &store, int id) { store->SetValue(u"ProjectLocalId"_qs, id); }
inline void SetProjectUrl(const ReportStore &store, const QString &url) { store->SetValue(u"ProjectUrl"_qs, url); }
inline void SetProjectDescription(const ReportStore &store, const QString &text) { store->SetValue(u"ProjectDescription"_qs, text); }
inline void SetPluginName(const ReportStore &store, const QString &name) { store->SetValue(u"PluginName"_qs, name); }
inline void SetPluginCode(const ReportStore &store, int code) { store->SetValue(u"PluginCode"_qs, code); }
inline void SetReportCode(const ReportStore &store, int code) { store->SetValue(u"ReportCode"_qs, code); }
inline void SetProfileId(const ReportStore &store, int id) { store->SetValue(u"ProfileId"_qs, id); }
inline void SetProfile(const ReportStore &store, const QStringList &lines) { store->SetValue(u"Profile"_qs, lines); }

QString GetProjectDomain(const ReportStore &store); // scheme and host

// The days with a scan, newest first.
inline QList<QDate> GetDates(const ReportStore &store) { return store->GetValue(u"Dates"_qs).value<QList<QDate>>(); }
inline void SetDates(const ReportStore &store, const QList<QDate> &days) { store->SetValue(u"Dates"_qs, QVariant::fromValue(days)); }
QDate GetLastDate(const ReportStore &store);
QDate GetCompDate(const ReportStore &store); // unless one is set, the scan before the last

// "CompareType", "BestPeriod", "LastDate" and "CompDate" together.
TComparedDays GetComparedDays(const ReportStore &store);
void SetComparedDays(const ReportStore &store, const TComparedDays &days);

} // namespace JXSECmn
