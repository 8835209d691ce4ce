#pragma once
// What the dashboard expects of a tool's IDashboardExtension.
//
// The tool's descriptor names its blocks in ReportIDs, and in Schedule when they are refreshed. Each request gets a new extension,
// since a cancel is for good. GetDataTime() and FillReport() come on a worker and touch no widget; their report's parameters have
// "project::localid" and "report::id".
//
// A chart fills the tables "columns" (column, title) and "main" (date and a value for each column; 30 days at most, the oldest
// first). What wasn't measured has no value, and is drawn as a gap. A list fills "table" (name, value, icon, indent); its icons
// are "+" fine, "-" an error, "?" a warning, " " unknown.
//
// GetDataTime() may give a day only, and is invalid without data. An empty WriteTaskConfig() means the task's defaults.
// GetOpenParams() reaches a new window as its project's named values, an open one through IFormLayout.
#include "core/Extensions.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

namespace core {

// GetDataTime() tells when the figures last changed, which a change of the tool's settings may do as well. With this parameter
// set it tells when they were last measured: where a search engine refused today, or the user stopped the scan, that was before
// today, so that a scheduled run doesn't take it for done.
inline constexpr char AsksForMeasuring[] = "dashboard::measured";

// FillReport() sets this parameter where the newest figures count results of an earlier day, since not all were asked for again, or a search
// engine has refused to answer: the first such day.
inline constexpr char CountsFrom[] = "dashboard::countsfrom";

// FillReport() sets this parameter where the newest figures lack results that no scan has got yet: their number.
inline constexpr char MissingResults[] = "dashboard::missing";

// FillReport() sets this parameter where a chart's line rises since more is counted, as keywords that were added: the last such day.
inline constexpr char CountsMoreSince[] = "dashboard::moresince";

// FillReport() sets this parameter to what else the reader has to know of the figures: "Top 10".
inline constexpr char Remark[] = "dashboard::remark";

// Thrown by FillReport(), and caught by type.
class ENoData : public Exception // the tool has yet to run for this project
{
public:
    explicit ENoData(const QString &text = {}) : Exception(text) {}
};
class ENotConfigured : public Exception // and can't before the user has set it up
{
public:
    explicit ENotConfigured(const QString &text = {}) : Exception(text) {}
};
class EProfileDeleted : public ENotConfigured // another one's figures would be false here
{
public:
    EProfileDeleted()
        : ENotConfigured(platform::tr("The profile that this report showed no longer exists. Please choose another one for it in the profile of the dashboard."))
    {
    }
};

} // namespace core
