#pragma once
// What the submission's window and its task both know: the names of a site's details, page addresses, and texts.
#include "platform/network/Connection.h"
#include <QStringList>
#include <optional>
#include <stop_token>

namespace Announcetask {

// The names of values in engines' scripts, and of their columns.
inline const QStringList PageDetailNames{"Title", "Description", "KeyWords"};
inline const QStringList RequiredInfoNames{"Email", "Contact", "Phone", "Organization", "Country", "City", "Category", "Subcategory"};
inline const QStringList GeneralInfoNames = RequiredInfoNames + QStringList{"ZIP", "State"};
inline const QStringList KeyWords = PageDetailNames + GeneralInfoNames;

struct TPageDetails
{
    QString Title{}, Description{}, KeyWords{};
    bool AutoPopulate = false; // they are read from the page when it is submitted

    bool Lacks(const QStringList &required) const;
    void TakeFilled(const TPageDetails &tags); // those of its texts that aren't empty
};
inline constexpr std::array PageDetailTexts{&TPageDetails::Title, &TPageDetails::Description, &TPageDetails::KeyWords};

struct TLiveDetails : TPageDetails
{
    size_t Shown = 0; // the hash of what its visitors read
};
// The title and META tags of the live page. Throws with the reason when it can't be had, an Abort after the stop.
TLiveDetails PopulateUrlTags(std::stop_token stop, bool interactive, const QString &url, const platform::Connection &connection);

// A page of a site, by its path below the site's address: "/" is the home page.
struct TPagePath
{
    enum Forms { Secure = 1, OtherWww = 2 }; // "www." stands before the page's host or the site's, but not before both

    QString Url = "/";
    int Form = 0;
};
QString BuildFullUrl(const QString &siteUrl, const TPagePath &page);
TPagePath HomePagePath(const QString &siteUrl);
inline QString HomePageUrl(const QString &siteUrl) { return BuildFullUrl(siteUrl, HomePagePath(siteUrl)); }
std::optional<TPagePath> RemoveBase(const QString &url, const QString &siteUrl); // none: it is no page of that site

QString NotPassByRules();
QString DemoNotSubmittable();
QString GeneralFieldsNotFilled();
QString PagesFieldsNotFilled();
QString SENotSelected();

} // namespace Announcetask
