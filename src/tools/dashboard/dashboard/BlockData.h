#pragma once
// One report of a profile for one project, and its way to the tool that feeds it. It keeps a copy of the block's options, so it
// may go to a worker. Each request takes a new one, since a cancel is for good.
#include "core/Dashboard.h"
#include "dashboard/Profile.h"
#include <mutex>

namespace jxReport {
class IjxReport;
}

namespace dashboard {

enum class TRescan {
    Always,
    Smart,    // unless the cache has a recent copy of the tool's newest data
    Scheduled // unless the tool has measured today
};

class TDashboardBlockData
{
public:
    TDashboardBlockData(const TReportProfile &report, int project);

    const QString Guid; // of the report's profile
    const int Project;
    const Ref<core::IPluginHelper> Tool; // none when it isn't installed

    // On a worker. They throw what the tool throws; after CancelData() Abort.
    Ref<jxReport::IjxReport> GetData();
    std::optional<QByteArray> PrepareRescan(TRescan mode); // the settings of the tool's task; none: it needn't run

    void CancelData();
    void DropCached() const;
    void OpenInTool();
    QString TitleAddition(); // what the tool says of the options: "March 2026"

    Ref<core::IDashboardExtension> Extension(); // throws without one

private:
    QString attribute(const char *name) const;
    bool isCached() const;
    QVariantMap cacheKey() const;
    Ref<core::InamedValues> newValues() const;
    Ref<jxReport::IjxReport> newReport() const;
    Ref<jxReport::IjxReport> fromCache(const QDateTime &newest) const;
    void store(jxReport::IjxReport &report) const;
    bool isCurrent(TRescan mode);

    QVariantMap m_params;
    std::mutex m_guard; // of what follows
    Ref<core::IDashboardExtension> m_extension;
    bool m_cancelled = false;
};

} // namespace dashboard
