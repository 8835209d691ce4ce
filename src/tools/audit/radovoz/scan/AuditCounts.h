#pragma once
// All figures of an audit, for window, reports and dashboard alike.
#include "radovoz/scan/PageFlags.h"

namespace radovoz {

class IRadovozStorage;
struct TAuditOptions;

enum TRedirectKind { rkTemporary, rkPermanent, rkOther };
TRedirectKind RedirectKind(const TPage &redirect);

struct TAuditCounts
{
    using Optional = std::optional<int>; // none: the check was off, "Not checked"
    struct Kind
    {
        int internal = 0, external = 0;
        int total() const { return internal + external; }
        bool operator==(const Kind &) const = default;
    };

    int objects = 0, checked = 0;
    int pages = 0;  // checked web pages of the site
    int errors = 0; // broken links and anchors
    bool isCutOff = false; // no other site could be reached
    int internalChecked = 0;
    Optional externalChecked{};
    Kind html{}, images{}, audio{}, video{}, other{}; // of the checked objects

    int brokenLinks = 0, brokenInternal = 0;
    Optional brokenExternal{}, brokenAnchors{}, brokenInternalAnchors{}, brokenExternalAnchors{};

    // Pages.
    int slow = 0, small = 0, deep = 0;
    Optional old{}; // none: the server tells no page's date
    Optional missingTitles{}, longTitles{}, missingDescriptions{}, longDescriptions{}, missingKeywords{}, longKeywords{};
    Optional missingAlt{}, missingSizes{}, missingImageAttributes{};

    int redirects = 0;                      // of the site
    std::array<int, 3> redirectsByKind{};   // by TRedirectKind, also those of other sites

    bool operator==(const TAuditCounts &) const = default;
};

// One pass over the pages. `reference`: the options that they were scanned with.
TAuditCounts CountPages(const IRadovozStorage &storage, const TAuditOptions &reference);

} // namespace radovoz
