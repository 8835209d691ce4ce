/*
 * Turns a site's settings into the parameter strings the statistics service takes, and reads the
 * stored ones from the local database. StoredSettings gives the saved state; UpdateParams compares
 * it with an edited copy and writes just the differences, while ActivationParams writes its set in
 * any case, along with this machine's time zone. URL masks take a path of their own: LoadURLMasks
 * or DefaultMasks supplies an ordered list, and MaskParams encodes it. Nothing is kept between
 * calls.
 */
#include "Trackpages/Settings.h"
#include "Trackpages/PageList.h"
#include "platform/database/Database.h"
#include "platform/network/Urls.h"
#include "platform/system/Registry.h"
#include "zqBase/OnlineService.h"
#include "zqUtils/uTools.h"
#include <QLocale>

namespace Trackpages {

using Sessionxml::TParams;

static QString scrambled(const QString &text)
{
    return QString::fromLatin1(zqUtils::XorEncode(zqBase::ServiceKey(zqBase::UserKey), text.toUtf8()));
}

// These three travel together: UpdateParams compares the whole string, so a change to one password
// sends the lock and both passwords again.
static QString sharing(const TSettings &settings)
{
    return TParams().Add("locked_stat", settings.shared ? "n" : "y").Add("guest_password", scrambled(settings.guestPassword))
        .Add("commerce_pass", scrambled(settings.commercePassword));
}

// Without a row for the site the defaults come back: no plan, not shared. A missing lock counts as
// locked, and a plan number out of range is clamped, so 7 would become CommercePlan.
TSettings StoredSettings(platform::Database &database, int project)
{
    platform::Transaction transaction(database, platform::Transaction::Read);
    platform::Query site(transaction, "SELECT STAT_PLAN, COALESCE(STAT_LOCK, 1), GUEST_PASS, COMMERCE_PASS, MAIN_PAGE, IP_FILTER FROM SITES WHERE ID_SITE = :SITE",
                         project);
    if (!site.next())
        return {};
    const auto plan = TPlan(std::clamp<int>(site.integer(0), NoPlan, CommercePlan));
    const bool shared = !site.boolean(1);
    // Passwords are stored protected and in base64. They are read for a shared site alone, and one
    // that cannot be unprotected comes back empty, just like one that was never set.
    const auto secret = [&](int column) {
        const QByteArray stored = QByteArray::fromBase64(site.bytes(column));
        return shared && !stored.isEmpty() ? QString::fromUtf8(platform::unprotect(stored).value_or(QByteArray())) : QString();
    };
    return {.plan = plan, .shared = shared, .guestPassword = secret(2), .commercePassword = plan == CommercePlan ? secret(3) : QString(),
            .mainPage = site.text(4), .filter = TIPAddressFilter(site.text(5))};
}

QString ActivationParams(const TSettings &settings, const QString &siteUrl, const QString &checkStamp)
{
    const TZoneDescriptor zone = DescribeZone(QTimeZone::systemTimeZone());
    // Monday is sent as 0 and Sunday as 6, so a locale whose week begins on Saturday is sent as 6
    // too.
    const int weekStart = QLocale().firstDayOfWeek() == Qt::Monday ? 0 : 6; // the statistics know Monday and Sunday alone
    return TParams().AddLiteral(sharing(settings)).Add("tz_bias", zone.bias).Add("tz_info", zone.info).Add("new_master", scrambled(settings.master))
        .Add("site_url", siteUrl).Add("stat_plan", settings.plan).Add("check_stamp", checkStamp).Add("w_day", weekStart);
}

QString UpdateParams(const TSettings &stored, const TSettings &edited)
{
    TParams params;
    if (sharing(edited) != sharing(stored))
        params.AddLiteral(sharing(edited));
    if (!edited.mainPage.isEmpty() && edited.mainPage != stored.mainPage)
        params.Add("main_page", scrambled(edited.mainPage));
    if (!edited.filter.SameFilter(stored.filter.GetFilter()))
        params.Add("ip_filter", edited.filter.GetFilter());
    // StoredSettings leaves the master password empty, so against its result any password typed in
    // counts as changed.
    if (edited.master != stored.master)
        params.Add("new_master", scrambled(edited.master));
    if (edited.plan != stored.plan)
        params.Add("stat_plan", edited.plan);
    return params;
}

TZoneDescriptor DescribeZone(const QTimeZone &zone, const QDateTime &now)
{
    if (!zone.isValid())
        return {};
    const auto changes = zone.transitions(now, now.addMonths(13)); // in some years the last Sunday comes a week later
    if (changes.size() < 2)
        return {-zone.offsetFromUtc(now) / 60, "0,0,0,0,0,0,0,0,0,0"};
    // The change to the smaller offset begins standard time, whichever of the two comes first, so
    // zones south of the equator work as well.
    const auto [winter, summer] = std::minmax(changes[0], changes[1], [](const auto &a, const auto &b) { return a.offsetFromUtc < b.offsetFromUtc; });
    // The month, which of its weekdays (5: the last), the weekday from Sunday on, and the hour, by the clock before the change.
    const auto moment = [](const QDateTime &utc, int offsetBefore) {
        const QDateTime clock = utc.toOffsetFromUtc(offsetBefore);
        const QDate day = clock.date();
        // October 25 gives 5, since 25 + 7 is more than 31; October 24 gives (24 + 6) / 7 = 4.
        const int week = day.day() + 7 > day.daysInMonth() ? 5 : (day.day() + 6) / 7;
        return QString::asprintf("%d,%d,%d,%d", day.month(), week, day.dayOfWeek() % 7, clock.time().hour());
    };
    // For Central Europe the bias is -60 and the text "0,10,5,0,3,-60,3,5,0,2": back on the last
    // Sunday of October at 3, forward on the last Sunday of March at 2.
    return {-winter.offsetFromUtc / 60, QString("0,%1,%2,%3").arg(moment(winter.atUtc, summer.offsetFromUtc))
                                            .arg((winter.offsetFromUtc - summer.offsetFromUtc) / 60).arg(moment(summer.atUtc, winter.offsetFromUtc))};
}

QList<TUrlMask> LoadURLMasks(platform::Database &database, int site)
{
    platform::Transaction transaction(database, platform::Transaction::Read);
    QList<TUrlMask> masks;
    for (platform::Query query(transaction, "SELECT MASK, RULE FROM URLMASKS WHERE SRV_ID_SITE = :SITE ORDER BY POS", site); query.next();)
        masks += {query.text(0), TUrlMask::Rule(std::clamp(query.integer(1), -1, 1))};
    return masks;
}

QList<TUrlMask> DefaultMasks(const QString &siteUrl)
{
    QString own = zqUtils::StripScheme(siteUrl.toLower());
    if (own.endsWith(u'/'))
        own.chop(1);
    const QString bare = platform::withoutWww(own).toString();
    QList<TUrlMask> masks{{own + "/*", TUrlMask::Include}};
    if (bare != own)
        masks += {bare + "/*", TUrlMask::Include};
    return masks << TUrlMask{"*." + bare + "/*", TUrlMask::Include};
}

// Incomplete masks are skipped, and RECC counts the entries actually written, not the masks passed
// in. An excluding mask starts with "-1:", an including one with "1:".
QString MaskParams(const QList<TUrlMask> &masks)
{
    QStringList entries;
    for (const TUrlMask &each : masks) {
        if (each.IsComplete())
            entries += QString::number(each.rule) + u':' + ScrambledText(each.mask.trimmed().toLower());
    }
    return TParams().Add("url_masks", entries.join(u',')).Add("RECC", entries.size());
}

} // namespace Trackpages
