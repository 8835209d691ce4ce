/*
 * Turns the stored pages of a scan into the figures of one TAuditCounts. CountPages pairs counters
 * with page filters in a table and applies it in a single pass over the storage, while
 * countChecked sorts the checked pages by content and redirect kind. A figure whose check was off
 * stays without a value, so that zero keeps meaning that nothing was found. After the pass some
 * optional figures are withdrawn again, because what the pass has seen shows that they would tell
 * nothing.
 */
#include "platform/network/Urls.h"
#include "radovoz/Configurator.h"
#include "radovoz/RadovozStorage.h"
#include "radovoz/scan/AuditCounts.h"
#include <QMimeDatabase>

namespace radovoz {

TRedirectKind RedirectKind(const TPage &redirect)
{
    // The code counts only if a server's answer set it; otherwise 0 stands in and leads to
    // rkOther, as 300 or 303 do.
    const int status = redirect.ErrorSource == Crawlopsintf::esAnswer ? redirect.RespCode : 0;
    return status == 302 || status == 307 ? rkTemporary : status == 301 || status == 308 ? rkPermanent : rkOther;
}

// What the server sends in place of a missing image is a page or nothing.
static bool isImage(const TPage &page)
{
    // Only a broken page is judged by its address too: a missing /img/logo.png answered with an
    // HTML page still counts as an image. The extension alone decides, no file is opened.
    const auto address = page.QP & qpBroken ? platform::splitUrl(page.URL) : std::nullopt;
    return page.ContMimeType == ctImage
        || (address && QMimeDatabase().mimeTypeForFile(address->path.toString(), QMimeDatabase::MatchExtension).name().startsWith("image/"));
}

static void countChecked(const TPage &page, TAuditCounts &counts)
{
    // A script may send an image, and a server a page in place of one: each counts once, or the shares would exceed 100 %.
    TAuditCounts::Kind &kind = isImage(page) ? counts.images
        : page.ContMimeType == ctAudio       ? counts.audio
        : page.ContMimeType == ctVideo       ? counts.video
        : page.QP & qpWebPage                ? counts.html
                                             : counts.other;
    ++(page.QP & qpInternal ? kind.internal : kind.external);
    if (page.QP & qpRedirect)
        ++counts.redirectsByKind[RedirectKind(page)];
}

TAuditCounts CountPages(const IRadovozStorage &storage, const TAuditOptions &reference)
{
    TAuditCounts c;
    struct Counter
    {
        int *count;
        TPageFilter filter;
    };
    // emplace makes the figure 0 and gives its address. With the check off the pointer is null,
    // the pass skips the counter, and the figure keeps no value.
    const auto when = [](bool on, TAuditCounts::Optional &count) { return on ? &count.emplace(0) : nullptr; };
    const auto content = [](quint64 flag) { return TPageFilter{.all = qpSitePage | flag, .none = qpBroken | qpRedirect}; };
    const TAuditOptions &o = reference;
    TPageFilter badImages = content(0);
    // A page that lacks both attributes counts once here but in both single figures, so this one
    // isn't their sum. With both checks off the filter goes unused, since its counter is null.
    badImages.any = (o.ScanCheckAlt ? qpHoldsNoAlt : 0) | (o.ScanCheckSizes ? qpHoldsNoSizes : 0);
    // The table points into c, so c must stay in place, and its optionals set, until the pass is
    // over.
    const Counter counters[] = {
        {&c.objects, {}},
        {&c.checked, {.checked = true}},
        {&c.pages, {.all = qpSitePage, .checked = true}},
        {&c.errors, {.any = qpBroken | qpBrokenAnchor}},
        {&c.internalChecked, {.all = qpInternal, .checked = true}},
        {when(o.ScanCheckExt, c.externalChecked), {.none = qpInternal, .checked = true}},
        {&c.brokenLinks, {.all = qpBroken}},
        {&c.brokenInternal, {.all = qpBroken | qpInternal}},
        {&c.brokenExternal.emplace(0), {.all = qpBroken, .none = qpInternal}},
        {when(o.ScanAnch, c.brokenAnchors), {.all = qpBrokenAnchor}},
        {when(o.ScanAnch, c.brokenInternalAnchors), {.all = qpBrokenAnchor | qpInternal}},
        {when(o.ScanAnch && o.ScanCheckExt, c.brokenExternalAnchors), {.all = qpBrokenAnchor, .none = qpInternal}},
        {&c.slow, content(qpSlow)},
        {&c.small, {.all = qpSitePage | qpSmall, .none = qpBroken}},
        {&c.deep, content(qpDeep)},
        {&c.old.emplace(0), content(qpOld)},
        {when(o.ScanCheckTitle, c.missingTitles), content(qpNoTitle)},
        {when(o.ScanCheckTitle, c.longTitles), content(qpLongTitle)},
        {when(o.ScanCheckDesc, c.missingDescriptions), content(qpNoDescription)},
        {when(o.ScanCheckDesc, c.longDescriptions), content(qpLongDescription)},
        {when(o.ScanCheckKW, c.missingKeywords), content(qpNoKeywords)},
        {when(o.ScanCheckKW, c.longKeywords), content(qpLongKeywords)},
        {when(o.ScanCheckAlt, c.missingAlt), content(qpHoldsNoAlt)},
        {when(o.ScanCheckSizes, c.missingSizes), content(qpHoldsNoSizes)},
        {when(o.ScanCheckAlt || o.ScanCheckSizes, c.missingImageAttributes), badImages},
        {&c.redirects, {.all = qpInternal | qpRedirect}},
    };
    bool hasDates = false;
    storage.ForEachPage([&](const TPage &page) {
        for (const Counter &counter : counters) {
            if (counter.count && counter.filter.Accepts(page))
                ++*counter.count;
        }
        if (IsChecked(page))
            countChecked(page, c);
        c.isCutOff |= IsCutOff(page);
        hasDates |= page.LastModified.isValid() && content(0).Accepts(page);
    });
    // Without a single dated page, 0 would claim that no page is old.
    if (!hasDates)
        c.old.reset();
    if (c.isCutOff)
        c.externalChecked = c.brokenExternalAnchors = {};
    // Must follow the cut-off step, which may just have cleared externalChecked. The table has
    // given brokenExternal a value, so reading it is valid: 2 broken mail addresses stay 2, while
    // 0 becomes none.
    if (!c.externalChecked && !*c.brokenExternal) // mail addresses are checked all the same
        c.brokenExternal.reset();
    return c;
}

} // namespace radovoz
