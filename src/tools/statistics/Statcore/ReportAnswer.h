#pragma once
// A report as the service delivers it, and as the cache keeps it.
#include "Sessionxml/Wire.h"
#include "Statcore/StatCommon.h"
#include "Statcore/StatTypes.h"

namespace Statcore {

struct TReportAnswer
{
    Sessionxml::TAnswer Lines;
    QList<TDataPacket> Tables{}; // one or two
    QDateTime ServiceTime{};     // up to which the service has data

    QString TableValue(int table, const QString &name) const { return Lines.Value(table ? name + "_sub_report_1" : name); }
    bool HasSummary(int table) const { return TableValue(table, "statistic_html_all") == u'1'; } // as its last row
    bool IsFullData(const TReportConfig &config, const TSiteSettings &site) const; // the period was over: asking again gives the same
};

// Reads its tables. Throws when it doesn't fit the report.
TReportAnswer CheckAnswer(const Sessionxml::TAnswer &lines, const TStatReport &asked, const TSiteSettings &site);

} // namespace Statcore
