#pragma once
// What a block shows: made on a worker, then the main thread's.
#include "XSvxPack/SvxCharts.h"
#include "dashboard/BlockData.h"

namespace dashboard {

struct TBlockContent
{
    enum { Waiting, Report, NoData, NotConfigured, Error } Kind = Waiting;
    QString Message = {}; // plain text: why there is no report

    // A report is a chart, or else what the body of a page holds.
    std::shared_ptr<XSvxPack::TXSvxChart> Chart = {};
    QString Html = {};
    QMap<QString, QByteArray> Pictures = {}; // by their addresses in it
    QDate Day = {};                          // of figures that don't tell it themselves
    QDate CountsFrom = {};                   // see core::CountsFrom
    int MissingResults = 0;                  // see core::MissingResults
    QDate CountsMoreSince = {};              // see core::CountsMoreSince
    QString Remark = {};                     // see core::Remark
};

TBlockContent LoadContent(TDashboardBlockData &block); // never throws

QString BlockText(const char *state); // of Answer.xml
QString TextInPlaceOf(const TBlockContent &content); // of a report that isn't there; plain
QString AgeOf(const TBlockContent &content); // "Top 10. As of 20 December 2025", and what is missing; for most of today's nothing

} // namespace dashboard
