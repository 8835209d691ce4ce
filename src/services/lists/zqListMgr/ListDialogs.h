#pragma once
#include "core/NamedValues.h"
#include <QStringList>
#include <functional>
#include <optional>

namespace zqListMgr {

// A parameter of the caller's, or what it is without one.
template<class T>
T Param(core::InamedValues &params, const char *name, const T &missing)
{
    const QVariant value = params.GetValue(QString::fromLatin1(name));
    return value.isNull() ? missing : value.value<T>();
}

// Lines that the user may change; the caller checks them. None: cancelled.
std::optional<QStringList> AddManually(core::InamedValues &params, const QStringList &lines);

struct TScanChoice
{
    QString url{};
    int level = 1; // of links; 0: the whole site
    bool obeyRobots = true;
};
struct TScanOffer
{
    bool otherSites = true, robots = false; // what can be changed besides the level
    std::function<std::optional<QString>(const QString &url)> check{}; // as it will be used; none: invalid
};
bool EditScan(core::InamedValues &params, TScanChoice &choice, const TScanOffer &offer); // false: cancelled

void PreviewPage(const QString &address, const QString &siteFolder); // in a window of its own, until that is closed

} // namespace zqListMgr
