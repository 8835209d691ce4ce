#pragma once
// The audit's verdicts: bits of TPage::QP and TLink::QP. They are stored, and the first is the record's property "pp_qp_001".
#include "Crawlopsintf/uScannerInterface.h"

namespace radovoz {

using Crawlopsintf::TLink;
using Crawlopsintf::TPage;

constexpr quint64 Flag(int number) { return quint64(1) << (number - 1); }

constexpr quint64 qpDeep = Flag(1), qpSmall = Flag(2), qpNew = Flag(3), qpOld = Flag(4), qpSlow = Flag(5);
constexpr quint64 qpWebPage = Flag(6);  // HTML, an address with the ending of a web page, or the initial one
constexpr quint64 qpInternal = Flag(7), qpRedirect = Flag(8); // set by the crawler
constexpr quint64 qpNoAlt = Flag(9), qpNoSizes = Flag(10);    // of links to images
constexpr quint64 qpHoldsBroken = Flag(11);                   // any of the last three
constexpr quint64 qpHoldsNoAlt = Flag(12), qpHoldsNoSizes = Flag(13);
constexpr quint64 qpAnchor = Flag(14); // a place in a page
constexpr quint64 qpBroken = Flag(15), qpBrokenAnchor = Flag(16);
constexpr quint64 qpHoldsBadImage = Flag(17); // 12 or 13
constexpr quint64 qpLongTitle = Flag(18), qpNoTitle = Flag(19);
constexpr quint64 qpLongDescription = Flag(20), qpNoDescription = Flag(21);
constexpr quint64 qpLongKeywords = Flag(22), qpNoKeywords = Flag(23);
constexpr quint64 qpForm = Flag(24);
constexpr quint64 qpHoldsBrokenInternal = Flag(25), qpHoldsBrokenExternal = Flag(26), qpHoldsBrokenAnchor = Flag(27);
static_assert(qpInternal == Crawlopsintf::qpPageOfSite && qpRedirect == Crawlopsintf::qpRedirects);

constexpr quint64 qpSitePage = qpWebPage | qpInternal; // both
constexpr quint64 qpMetadataSet = qpLongTitle | qpNoTitle | qpLongDescription | qpNoDescription | qpLongKeywords | qpNoKeywords;
constexpr quint64 qpPageLinkMask = qpHoldsBroken | qpHoldsBadImage | qpHoldsNoAlt | qpHoldsNoSizes | qpHoldsBrokenInternal
    | qpHoldsBrokenExternal | qpHoldsBrokenAnchor;
constexpr quint64 qpProblemMask = qpBroken | qpBrokenAnchor | qpHoldsBadImage | qpHoldsBroken | qpRedirect | qpMetadataSet | qpDeep | qpOld | qpSlow;
constexpr quint64 qpWarningSet = qpPageLinkMask | qpMetadataSet | qpDeep | qpOld | qpSlow;

// TPage::ContMimeType; and ContSubType, of text and applications.
enum TContentClass { ctText = 1, ctMultipart, ctMessage, ctApplication, ctImage, ctAudio, ctVideo, ctModel, ctMailto = 100, ctFtp };
enum TContentSubclass { stPlain = 1, stHtml = 4, stStyle, stXml, stScript = 8 };

inline bool IsChecked(const TPage &page) { return page.CheckState == Crawlopsintf::csChecked; }
// No other site answered, which is the connection's fault and not the link's.
inline bool IsCutOff(const TPage &page) { return !IsChecked(page) && page.ErrorSource == Crawlopsintf::esLoader; }
// By a server that may let its visitors in.
inline bool IsRefused(const TPage &page) { return !IsChecked(page) && page.ErrorSource == Crawlopsintf::esRefused; }
inline bool IsRedirected(const TPage &page) { return page.QP & qpRedirect && page.RespCode >= 300; } // not by the page's own text
inline bool IsHtml(const TPage &page) { return page.ContMimeType == ctText && page.ContSubType == stHtml; }

// A description of pages, to list or count them: {.all = qpSitePage | qpSlow, .none = qpBroken | qpRedirect}.
struct TPageFilter
{
    quint64 all = 0, any = 0, none = 0; // of these flags
    bool checked = false;               // only checked ones
    std::function<bool(const TPage &)> condition{};

    bool Accepts(const TPage &page) const
    {
        return (page.QP & all) == all && (!any || page.QP & any) && !(page.QP & none) && (!checked || IsChecked(page))
            && (!condition || condition(page));
    }
};

} // namespace radovoz
