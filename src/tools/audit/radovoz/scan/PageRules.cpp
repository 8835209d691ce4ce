/*
 * Judges pages and links against the audit options and stores the verdicts as flag bits. One page
 * is judged from its own record alone, and an image link from its attributes and address. A
 * recount goes over the whole store: it first refreshes what these verdicts rest on, then hands
 * the problems of images and link targets on to the pages that hold them, and only at the end
 * writes the flags. Until then they are kept in a hash by page ID, since a page can gain flags
 * from others before or after its own turn.
 */
#include "radovoz/scan/PageRules.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/objects/Text.h"
#include "radovoz/AuditUtils.h"
#include "radovoz/RadovozStorage.h"
#include "zqwtool/Uwordtool.h"
#include <QSet>
#include <QUrl>

namespace radovoz {

using namespace Crawlcommon;
using namespace Crawlopsintf;

namespace {

// They share RespCode with the status codes of servers, so ErrorSource must tell which of the two
// a number is.
enum { respPassed = 1, respNoAnchor = 2, respBadSyntax = 4 }; // of links that are checked without being loaded

// A server's answer counts as good from 200 to 399, so 304 passes and 404 doesn't. Anchors end in
// false here, because Classify gives them a flag of their own.
bool isBroken(const TPage &page)
{
    switch (page.ErrorSource) {
    case esLoader: return true;
    case esAnswer: return page.RespCode < 200 || page.RespCode > 399;
    case esMailto:
    case esFtp: return page.RespCode == respBadSyntax;
    }
    return false;
}

// Gives one of the two flags or 0. The limit itself is still allowed: with 70, a measure of 70
// passes and 71 is too long.
quint64 classifyMetaLength(const QString &text, int limit, bool inCharacters, quint64 tooLong, quint64 missing)
{
    const QString shown = text.simplified(); // many are broken into indented lines
    if (shown.isEmpty())
        return missing;
    return (inCharacters ? zqwtool::GetWidth(shown) : CountWords(shown)) > limit ? tooLong : 0;
}

void setFlags(IPageStorage &store, const TPage &page, quint64 flags)
{
    if (page.QP != flags) // what is changed is written
        store.ChangePage(page.ID, [&](TPage &changed) { changed.QP = flags; });
}

// The crawler looks for an anchor once, in the answer to its address. A browser takes it along redirects; documents other than
// HTML have places that we can't see; a missing page is a broken link, once; and a page that was scanned again may have gained or
// lost some.
class TAnchorJudge
{
public:
    explicit TAnchorJudge(const IRadovozStorage &storage) : m_storage(storage), m_store(storage.Store()) {}

    void judge(const TPage &anchored)
    {
        const QString anchor = GetAnchor(anchored.URL);
        if (anchor.isEmpty())
            return;
        // The anchor is sought in the page where the redirects end, not in the one that the link
        // names.
        const TPage *page = m_storage.BehindRedirects(m_store.Find(m_store.InvokeUrlToScan(CutAnchor(anchored.URL))));
        const bool isRead = page && IsChecked(*page) && IsHtml(*page) && page->RespCode < 300 && !isBroken(*page)
            && !IsFilledByScript(*page) && !IsCompletedByServer(*page);
        // Pages may write the name either way: "caf%C3%A9" in the address also finds "café".
        const bool isThere = isRead && (has(*page, anchor) || has(*page, QUrl::fromPercentEncoding(anchor.toUtf8())));
        // Only a page that was read and lacks the name fails the anchor; where nothing certain can
        // be said, it passes as not checked.
        const bool passes = isThere || !isRead || NeedsNoPlace(anchor);
        const QString phrase = isThere ? QStringLiteral(" OK") : passes ? tr("Not checked") : tr("Anchor does not exist");
        if (phrase == anchored.CondPhrase)
            return;
        m_store.ChangePage(anchored.ID, [&](TPage &changed) {
            changed.RespCode = passes ? respPassed : respNoAnchor;
            changed.CondPhrase = phrase;
        });
    }

private:
    bool has(const TPage &page, const QString &anchor)
    {
        auto known = m_anchors.find(page.ID);
        if (known == m_anchors.end()) {
            const QStringList names = SplitCommaText(page.Anchors);
            known = m_anchors.insert(page.ID, {names.begin(), names.end()});
        }
        return known->contains(anchor);
    }

    const IRadovozStorage &m_storage;
    IPageStorage &m_store;
    // By page ID, so that a page with many anchored links has its names split only once. It lives
    // as long as one recount.
    QHash<int, QSet<QString>> m_anchors;
};

// Components that are not in the store or not checked count as 0, so the sum can be lower than
// what a visitor loads.
qint64 downloadSize(const IRadovozStorage &storage, const TPage &page)
{
    qint64 size = 0;
    const QList<int> components = storage.GetComponents(page.ID);
    for (const int id : components) {
        const TPage *component = storage.Store().Find(id);
        size += component && IsChecked(*component) ? component->SizeN : 0;
    }
    return size;
}

// The links carry their flags already, from ClassifyLink. One image without ALT is enough for
// qpHoldsBadImage and qpHoldsNoAlt together.
quint64 heldImageProblems(const IRadovozStorage &storage, const TPage &page)
{
    quint64 flags = 0;
    const QList<TLinkInfo> links = storage.GetOutLinks(page.ID);
    for (const TLinkInfo &link : links)
        flags |= link.QP;
    if (!(flags & (qpNoAlt | qpNoSizes)) || page.QP & qpRedirect || !IsChecked(page))
        return 0;
    return qpHoldsBadImage | (flags & qpNoAlt ? qpHoldsNoAlt : 0) | (flags & qpNoSizes ? qpHoldsNoSizes : 0);
}

void markLinkProblemPages(const IRadovozStorage &storage, QHash<int, quint64> &flags)
{
    storage.ForEachPage([&](const TPage &page) {
        // Adds instead of assigning, as a target visited earlier may have put its problem here
        // already.
        const quint64 own = flags[page.ID] |= heldImageProblems(storage, page);
        if (!(own & (qpBroken | qpBrokenAnchor)))
            return;
        // The anchor is asked first, since an anchored address can be internal as well. The flags
        // set on parents are not among those tested above, so a problem climbs one level and no
        // further.
        const quint64 kind = own & qpBrokenAnchor ? qpHoldsBrokenAnchor : own & qpInternal ? qpHoldsBrokenInternal : qpHoldsBrokenExternal;
        for (const int parent : storage.GetSources(page.ID))
            flags[parent] |= qpHoldsBroken | kind;
    });
}

} // namespace

// The masks are read through the member, because the parameter has been moved from by then;
// m_options must therefore stay declared before them. The scanner is only referenced and has to
// outlive the rules.
TPageRules::TPageRules(std::shared_ptr<const TAuditOptions> options, const IScanner &scanner, const QDateTime &scanDate)
    : m_options(std::move(options)), m_scanner(scanner), m_scanDate(scanDate.toUTC()),
      m_altExclusions(ReadUrlMasks(m_options->ExclMissAttr, m_options->CaseSens)),
      m_sizeExclusions(ReadUrlMasks(m_options->ExclMissSizes, m_options->CaseSens))
{
}

quint64 TPageRules::Classify(const TPage &page) const
{
    // Earlier verdicts are dropped here, including those that come from links, which only Recount
    // puts back.
    quint64 flags = page.QP & qpInternal;
    if (!IsChecked(page))
        return flags;
    if (page.ErrorSource == esAnchor)
        return flags | qpAnchor | (page.RespCode == respNoAnchor ? qpBrokenAnchor : 0);
    flags |= (page.QP & qpRedirect) | (isBroken(page) ? qpBroken : 0);
    if (page.ErrorSource == esMailto || page.ErrorSource == esFtp)
        return flags;
    if (IsHtml(page) || m_scanner.IsWebPageExt(page.URL) || page.URL == m_options->InitialURL)
        flags |= qpWebPage;
    if ((flags & qpSitePage) != qpSitePage)
        return flags;
    if (page.DownLoadSize > m_options->SlowPageSize * qint64(1024))
        flags |= qpSlow;
    // The few words that servers send with a redirect are seen by nobody.
    return IsHtml(page) && page.ErrorSource == esAnswer && page.RespCode < 300 ? flags | classifyPageProperties(page) : flags;
}

quint64 TPageRules::classifyPageProperties(const TPage &page) const
{
    const TAuditOptions &o = *m_options;
    quint64 flags = 0;
    if (o.ScanCheckTitle)
        flags |= classifyMetaLength(page.Title, o.MaxLenTitle, o.LenTitleInChar, qpLongTitle, qpNoTitle);
    if (o.ScanCheckDesc)
        flags |= classifyMetaLength(CommaTextValue(page.Meta, u"Description"), o.MaxLenDesc, o.LenDescInChar, qpLongDescription, qpNoDescription);
    if (o.ScanCheckKW)
        flags |= classifyMetaLength(CommaTextValue(page.Meta, u"Keywords"), o.MaxLenKW, o.LenKWInChar, qpLongKeywords, qpNoKeywords);
    // Only the flags for missing texts are taken back; one that is there and too long remains so.
    if (IsFilledByScript(page) || IsCompletedByServer(page)) // which may write them, too
        flags &= ~(qpNoTitle | qpNoDescription | qpNoKeywords);
    if (page.Deep > o.DeepPage)
        flags |= qpDeep;
    if (page.SizeN < o.SmallPage * 1024 && !IsCompletedByServer(page))
        flags |= qpSmall;
    if (page.LastModified.isValid()) {
        const double days = double(page.LastModified.secsTo(m_scanDate)) / 86400;
        // NewPage counts weeks and OldPage months of 30 days: with 2 and 6, a page is new below 14
        // days and old above 180. A date after the scan gives negative days.
        flags |= (days < o.NewPage * 7 ? qpNew : 0) | (days > o.OldPage * 30 ? qpOld : 0);
    }
    // The texts must match those that TScanRun::OnFinishJob appends.
    if (page.CustomAttr.contains(o.frmRealInput ? QStringView(u"FORMREALINPUT=YES") : QStringView(u"FORMLINKS=PRESENT")))
        flags |= qpForm;
    return flags;
}

quint64 TPageRules::ClassifyLink(const TLink &link) const
{
    if (link.Source != "IMG.SRC" || IsAnchored(link.URL)) // the latter repeats the link to the image itself
        return 0;
    const auto lacks = [&](QStringView attribute) { return CommaTextValue(link.HtmlAttr, attribute).isEmpty(); };
    const bool noAlt = m_options->ScanCheckAlt && lacks(u"ALT") && !MatchesAny(link.URL, m_altExclusions);
    // One missing dimension is enough, while a mask that fits the image's address exempts it.
    const bool noSizes = m_options->ScanCheckSizes && (lacks(u"WIDTH") || lacks(u"HEIGHT")) && !MatchesAny(link.URL, m_sizeExclusions);
    return (noAlt ? qpNoAlt : 0) | (noSizes ? qpNoSizes : 0);
}

void TPageRules::Recount(const IRadovozStorage &storage) const
{
    IPageStorage &store = storage.Store();
    const auto lock = store.Lock();
    TAnchorJudge anchors(storage);
    QHash<int, quint64> flags;
    storage.ForEachPage([&](const TPage &page) {
        // Comes first, since changed options can move a page into the site or out of it, and the
        // steps below depend on that.
        setFlags(store, page, m_scanner.IsSiteURL(page.URL) ? page.QP | qpInternal : page.QP & ~qpInternal);
        if (IsChecked(page) && page.ErrorSource == esAnchor) {
            anchors.judge(page);
        } else if (IsChecked(page) && page.QP & qpInternal) {
            if (const qint64 size = downloadSize(storage, page); size != page.DownLoadSize)
                store.ChangePage(page.ID, [&](TPage &changed) { changed.DownLoadSize = size; });
        }
        // Has to follow the steps above, because it reads the response code and download size that
        // they may change.
        flags[page.ID] = Classify(page);
    });
    markLinkProblemPages(storage, flags);
    storage.ForEachPage([&](const TPage &page) { setFlags(store, page, flags.value(page.ID)); });
}

} // namespace radovoz
