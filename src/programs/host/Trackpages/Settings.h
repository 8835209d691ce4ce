#pragma once
// A site's settings at the service, and the parameters that send them there.
#include "Trackpages/Exclusions.h"
#include <QTimeZone>

namespace platform {
class Database;
}

namespace Trackpages {

enum TPlan { NoPlan, PowerPlan, CommercePlan };

struct TSettings
{
    TPlan plan = NoPlan;
    bool shared = false;
    QString guestPassword{}, commercePassword{}; // empty: none is asked for
    QString master{}, mainPage{};
    TIPAddressFilter filter{};
};
TSettings StoredSettings(platform::Database &database, int project); // but for the master password

// Both follow the project's ids. The second is empty when nothing has changed.
QString ActivationParams(const TSettings &settings, const QString &siteUrl, const QString &checkStamp);
QString UpdateParams(const TSettings &stored, const TSettings &edited);

struct TZoneDescriptor
{
    int bias = 9999; // minutes from its standard time to UTC
    QString info{};  // when its clocks change, as ten numbers
};
TZoneDescriptor DescribeZone(const QTimeZone &zone, const QDateTime &now = QDateTime::currentDateTimeUtc());

struct TUrlMask
{
    enum Rule { Exclude = -1, None, Include };
    QString mask{};
    Rule rule = None;

    bool IsComplete() const { return rule != None && !mask.trimmed().isEmpty(); }
};
QList<TUrlMask> LoadURLMasks(platform::Database &database, int site);
QList<TUrlMask> DefaultMasks(const QString &siteUrl); // the site's own first
QString MaskParams(const QList<TUrlMask> &masks);     // for "set_urls"

} // namespace Trackpages
