/*
 * Turns the flag bits of a page into a picture, into texts and into counts of errors and warnings.
 * The tables pair bits with texts, and textsOf walks them, so their order is the order in which
 * the user reads the texts. Functions that take just a page look at its own flags, while those
 * that take the storage also follow its links to name or count what is broken behind them.
 */
#include "radovoz/window/SiteTree.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/objects/Text.h"
#include "radovoz/RadovozStorage.h"

namespace radovoz {

namespace {

struct TFlagText
{
    quint64 flag;
    // Marked for translation here and translated in textsOf, at the time of use.
    const char *text;
};

constexpr TFlagText warnings[] = {
    {qpRedirect, QT_TR_NOOP("Redirect")},
    {qpNoKeywords, QT_TR_NOOP("Missing META Keywords")},
    {qpLongKeywords, QT_TR_NOOP("META Keywords too long")},
    {qpNoDescription, QT_TR_NOOP("Missing META Description")},
    {qpLongDescription, QT_TR_NOOP("META Description too long")},
    {qpNoTitle, QT_TR_NOOP("Missing Title")},
    {qpLongTitle, QT_TR_NOOP("Title too long")},
    {qpSlow, QT_TR_NOOP("Slow page")},
    {qpOld, QT_TR_NOOP("Old page")},
    {qpDeep, QT_TR_NOOP("Deep page")},
};
// The bits behind the table above, for testing and counting. A warning added to one must be added
// to the other, or a page would have a text without being counted, or the reverse.
constexpr quint64 qpOwnWarnings = qpRedirect | qpMetadataSet | qpSlow | qpOld | qpDeep;

// These are matched against the flags of a link, not of a page: the same image may have its ALT
// text in one place and lack it in another.
constexpr TFlagText imageAttributes[] = {
    {qpNoAlt, QT_TR_NOOP("ALT attribute missing")},
    {qpNoSizes, QT_TR_NOOP("HEIGHT/WIDTH attributes missing")},
};

constexpr TFlagText heldProblems[] = {
    {qpHoldsBroken, QT_TR_NOOP("Page with broken links")},
    {qpHoldsNoAlt, QT_TR_NOOP("Page with missing ALT image attribute")},
    {qpHoldsNoSizes, QT_TR_NOOP("Page with missing HEIGHT/WIDTH image attributes")},
};

// Tells broken internal links, external links and anchors apart, where the table above has one
// text for them. Redirects are left out.
constexpr TFlagText summary[] = {
    {qpHoldsBrokenInternal, QT_TR_NOOP("Broken internal links")},
    {qpHoldsBrokenExternal, QT_TR_NOOP("Broken external links")},
    {qpHoldsBrokenAnchor, QT_TR_NOOP("Broken anchors")},
    {qpNoTitle, QT_TR_NOOP("Title: missing")},
    {qpLongTitle, QT_TR_NOOP("Title: too long")},
    {qpNoDescription, QT_TR_NOOP("META Description: missing")},
    {qpLongDescription, QT_TR_NOOP("META Description: too long")},
    {qpNoKeywords, QT_TR_NOOP("META Keywords: missing")},
    {qpLongKeywords, QT_TR_NOOP("META Keywords: too long")},
    {qpHoldsNoAlt, QT_TR_NOOP("Image attribute ALT: missing")},
    {qpHoldsNoSizes, QT_TR_NOOP("Image attributes HEIGHT/WIDTH: missing")},
    {qpSlow, QT_TR_NOOP("Slow page")},
    {qpOld, QT_TR_NOOP("Old page")},
    {qpDeep, QT_TR_NOOP("Deep page")},
};

QStringList textsOf(quint64 flags, std::span<const TFlagText> table)
{
    QStringList texts;
    for (const TFlagText &row : table) {
        // One common bit is enough, so a row may also stand for a group of flags.
        if (flags & row.flag)
            texts += tr(row.text);
    }
    return texts;
}

// The broken pages that it links to, also by way of redirects, each once.
QList<const TPage *> brokenChildren(const IRadovozStorage &storage, const TPage &page)
{
    QList<const TPage *> broken;
    // Pages without the flag skip the search through their links.
    for (const int id : page.QP & qpHoldsBroken ? storage.GetChildren(page.ID) : QList<int>()) {
        const TPage *child = storage.BehindRedirects(storage.Store().Find(id));
        // If two links lead through different redirects to the same broken page, it is listed
        // once. A page that leads back to itself is left out.
        if (child && child->ID != page.ID && child->QP & (qpBroken | qpBrokenAnchor) && !broken.contains(child))
            broken += child;
    }
    return broken;
}

} // namespace

// The first match wins: being checked, anchor, not yet checked, broken, redirect, and only then
// the kind of content. A broken image over HTTPS therefore gets piSecureBroken, not piSecureImage.
TPageImage GetPageImageIndex(const TPage &page)
{
    const bool isSecure = Crawlcommon::GetScheme(page.URL) == Crawlcommon::scHttps;
    const auto either = [&](TPageImage plain, TPageImage secure) { return isSecure ? secure : plain; };
    if (page.CheckState & Crawlopsintf::csChecking)
        return piChecking;
    if (Crawlcommon::IsAnchored(page.URL))
        return either(piAnchor, piSecureAnchor);
    if (page.CheckState & Crawlopsintf::csNotChecked)
        return either(piUnknown, piSecureUnknown);
    if (page.QP & qpBroken)
        return either(piBroken, piSecureBroken);
    if (page.QP & qpRedirect)
        return either(piRedirect, piSecureRedirect);
    // The subtype counts for text alone. Text of another subtype is not in the second switch
    // either, and ends as unknown.
    switch (page.ContMimeType == ctText ? page.ContSubType : 0) {
    case stHtml: return either(piPage, piSecurePage);
    case stPlain: return either(piText, piSecureText);
    case stXml: return either(piXml, piSecureXml);
    case stStyle: return either(piStyle, piSecureStyle);
    }
    switch (page.ContMimeType) {
    case ctImage: return either(piImage, piSecureImage);
    case ctFtp: return piFtp;
    case ctMailto: return piMail;
    case ctVideo: return either(piVideo, piSecureVideo);
    case ctAudio: return either(piAudio, piSecureAudio);
    case ctMultipart:
    case ctMessage:
    case ctApplication:
    case ctModel: return either(piApplication, piSecureApplication);
    }
    return either(piUnknown, piSecureUnknown);
}

TProblemKinds GetPageProblemKinds(const TPage &page)
{
    return {bool(page.QP & (qpHoldsBroken | qpBroken | qpBrokenAnchor)), bool(page.QP & (qpOwnWarnings | qpHoldsBadImage))};
}

QStringList GetPageProblemHints(const TPage &page)
{
    return GetDezaRirorText(page) + textsOf(page.QP, heldProblems) + GetPageWarningText(page);
}

QStringList GetDezaRirorText(const TPage &page)
{
    QStringList texts;
    // The two flags are independent, so a page can yield two texts.
    if (page.QP & qpBroken)
        texts += page.QP & qpInternal ? tr("Broken internal link") : tr("Broken external link");
    if (page.QP & qpBrokenAnchor)
        texts += tr("Broken anchor");
    return texts;
}

QStringList GetPageWarningText(const TPage &page)
{
    return textsOf(page.QP, warnings);
}

QStringList GetImageAttributeText(quint64 linkFlags)
{
    return textsOf(linkFlags, imageAttributes);
}

QStringList GetPageSummaryText(const TPage &page)
{
    return textsOf(page.QP, summary);
}

QList<TProblem> GetPageProblemTexts(const IRadovozStorage &storage, int id)
{
    // Held until the return, because page and the broken children are pointers into the store.
    const auto lock = storage.Store().Lock();
    QList<TProblem> problems;
    const auto add = [&](int about, TProblem::Place place, bool isError, const QStringList &texts) {
        // One entry for each text: a link whose target is broken in two ways appears twice, while
        // GetProblemTotals counts that target once.
        for (const QString &text : texts)
            problems += {about, place, isError, text};
    };
    const TPage *page = storage.Store().Find(id);
    if (!page)
        return problems;
    add(id, TProblem::Own, true, GetDezaRirorText(*page));
    add(id, TProblem::Own, false, GetPageWarningText(*page));
    for (const TPage *child : brokenChildren(storage, *page))
        add(child->ID, TProblem::Link, true, GetDezaRirorText(*child));
    for (const TLinkInfo &link : storage.GetImageProblemLinks(id))
        add(link.Target, TProblem::Image, false, GetImageAttributeText(link.QP));
    return problems;
}

QList<TProblemTotals> GetProblemTotals(const IRadovozStorage &storage)
{
    const TPageFilter filter{.all = qpSitePage, .any = qpProblemMask, .checked = true};
    QList<TProblemTotals> totals;
    storage.ForEachPage([&](const TPage &page) {
        if (!filter.Accepts(page))
            return;
        // Errors are the page itself, if broken, plus the distinct broken pages it links to.
        const qsizetype errors = bool(page.QP & qpBroken) + brokenChildren(storage, page).size();
        const qsizetype images = page.QP & qpHoldsBadImage ? storage.GetImageProblemLinks(page.ID).size() : 0;
        // Each set bit is one warning: a slow page without a title that has three faulty images
        // gets 2 + 3 = 5.
        totals += {page.ID, int(errors), std::popcount(page.QP & qpOwnWarnings) + int(images)};
    });
    return totals;
}

} // namespace radovoz
