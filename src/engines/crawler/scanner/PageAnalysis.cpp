/*
 * Loads one page, records what its server answered and turns its links into further pages to
 * check. run() leads through it: analyse() chooses the way by the loader's result, readAnswer()
 * and readBody() fill in the facts, readLinks() collects links, and store() writes outcome and
 * links together before new pages are queued. All steps work on m_page, a copy of the stored page,
 * and on m_found, the links so far. The stored page can change meanwhile, so its depth and flags
 * are taken over before the copy replaces it. Each step returns a TExcode, and only exAnswered
 * lets the links be kept.
 */
#include "scanner/PageAnalysis.h"
#include "Crawlcommon/ScannerConsts.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "platform/objects/Text.h"
#include "zqBase/BaseThread.h"
#include "zqUTF/CodePages.h"
#include "zqUTF/ServerCode.h"
#include <QLocale>
#include <QRegularExpression>

namespace scanner {

using namespace Crawlcommon;
using namespace Crawlopsintf;

namespace {

constexpr int longestChain = 2500; // 50,000 products, 20 a page, with nothing but links to the next page

// The same but for numbers and parameters.
bool isSameShape(QStringView a, QStringView b)
{
    // Skips digits and gives the next character, or a null one at the end of the path, which "?"
    // and "#" also mark.
    const auto next = [](QStringView url, qsizetype &i) {
        while (i < url.size() && url[i] >= u'0' && url[i] <= u'9')
            ++i;
        return i < url.size() && url[i] != u'?' && url[i] != u'#' ? url[i++] : QChar();
    };
    // "/cal/2024/5?x=1" and "/cal/2023/12" both read as "/cal//" and are the same; "/page" ends
    // where "/page/2" has another slash, so these differ.
    for (qsizetype i = 0, k = 0;;) {
        const QChar c = next(a, i);
        if (c != next(b, k))
            return false;
        if (c.isNull())
            return true;
    }
}

bool isFileOfPages(const QString &url)
{
    // The ending has to stand before the question mark: "/a.png?v=2" is a file, "/view?f=a.png"
    // isn't.
    static const QRegularExpression ending(QStringLiteral(R"(^[^?]*\.(?:png|jpe?g|gif|svg|webp|avif|ico|css|m?js|json|webmanifest|woff2?|ttf|mp4|pdf)(?:\?|$))"),
                                           QRegularExpression::CaseInsensitiveOption);
    return url.contains(ending);
}

// A link of a visitor's may well lead to a page about a picture.
bool isPartOfPages(IPageStorage &store, int page)
{
    // One such link is enough. A link that the store no longer has counts as an empty one and
    // matches nothing.
    return std::ranges::any_of(store.GetRecord(page)->GetInLinkIDs(), [&](int id) {
        const TLink link = store.Link(id).value_or(TLink());
        return link.Source.startsWith("IMG.SRC") // also "IMG.SRCSET"
            || link.Source == "SCRIPT.SRC" || CommaTextValue(link.HtmlAttr, u"rel").contains(u"stylesheet", Qt::CaseInsensitive);
    });
}

// Calendars lead to the next month for ever. A large site has as many pages of one shape, but not each behind the last.
bool endsLongChain(IPageStorage &store, int id)
{
    // Find() gives pointers into the store, so the lock is held for the whole walk.
    const auto lock = store.Lock();
    const TPage *page = store.Find(id);
    // Each step of the walk goes to a page of smaller depth, so a page less deep than this can't
    // have enough pages before it. This spares nearly all pages the walk.
    if (!page || page->Deep < longestChain)
        return false;
    for (int steps = 0; steps < longestChain; ++steps) {
        const TPage *before = nullptr;
        for (const int parent : store.GetRecord(page->ID)->GetParentPageIDs()) {
            const TPage *found = store.Find(parent);
            // The smaller depth also keeps the walk from going round in circles between pages that
            // link to each other.
            if (found && found->Deep < page->Deep && isSameShape(found->URL, page->URL)) {
                before = found;
                break;
            }
        }
        if (!before)
            return false;
        page = before;
    }
    return true;
}

// A local copy's page as it lies there: what its server writes in place of the code is unknown. Whether there is some.
bool parseCopy(const TPage &page, const QByteArray &body, const TParseSettings &settings, TPageContent &content)
{
    // MarkupOf() gets this character to mark where code was; the checks below find the gaps by it.
    constexpr QLatin1Char code('\x1A');
    // Scripts and manuals hold templates, too, as "{{ price }}", drawings "<?xpacket", and WordPress' pages "<!-- #content -->". They are whole.
    static const QRegularExpression serverCode(R"(<\?(?!xml|xpacket)|<%|\{%|<!--\s*#(include|echo|exec)\b)", QRegularExpression::CaseInsensitiveOption);
    // Latin-1 turns each byte into one character and back, so the page's own character set
    // survives the detour.
    const QString text = QString::fromLatin1(body);
    ParseContent(page, zqUTF::MarkupOf(text, code).toLatin1(), settings, content);
    // Code that the pattern leaves out still counts when it left a gap in the title or the meta
    // data. Has to be found out before the marks are removed below.
    const bool lacksCode = text.contains(serverCode) || content.Title.contains(code) || content.Meta.join(QString()).contains(code);
    for (TLinkStructure &link : content.Links) { // of "tea.php?id=<?= $id ?>" the file is known
        // Of "tea.php?id=" with a gap behind it all 11 known characters stay. A gap in the path
        // leaves no "?" or "#" before it, so that link keeps its mark and is dropped below.
        // Without a gap left(-1) gives the whole address.
        if (const QString known = link.URL.left(link.URL.indexOf(code)); known.contains(u'?') || known.contains(u'#'))
            link.URL = known;
    }
    std::erase_if(content.Links, [&](const TLinkStructure &link) { return link.URL.contains(code); });
    // An empty base makes baseOf() fall back on the page's own address.
    if (content.Base.contains(code))
        content.Base.clear();
    content.Title.remove(code);
    content.Meta.replaceInStrings(QString(code), QString());
    return lacksCode;
}

} // namespace

// m_page is a copy, so the steps may change it without the store's lock until writeFacts() or
// writeOutcome() puts it back.
PageAnalysis::PageAnalysis(TSiteScanner &scanner, IPageStorage &store, const TPage &page, TBaseThread &thread)
    : m_scanner(scanner), m_store(store), m_thread(thread), m_settings(scanner.settings()), m_page(page)
{
}

void PageAnalysis::run()
{
    // Changes only the stored page, not m_page; writeFacts() therefore takes the state over from
    // the store and doesn't undo this.
    m_store.ChangePage(m_page.ID, [phrase = tr("Checking...")](TPage &p) {
        p.CheckState = csChecking;
        p.CondPhrase = phrase;
    });
    TExcode excode = exFailure;
    QList<int> pages;
    try {
        m_result = m_scanner.load(m_page, m_thread);
        // Many servers promise more than they send. Browsers show what came.
        if (m_result.state == Fetchmgr::rsFailed && m_result.head.status() && !m_result.body.isEmpty()) {
            // Kept for the phrase, and as a sign that the body is incomplete, so that
            // canBeAskedAgain() won't have it compared with others.
            m_brokeOff = QStringLiteral(" - ") + m_result.text;
            m_result.state = Fetchmgr::rsAnswered;
            m_result.code = m_result.head.status();
        }
        // Within the try block, so a handler that throws ends the page as a failure, too.
        m_scanner.Fire(&TBaseAnalyseContextHandler::OnStartAnalysingContent, m_scanner, m_page.ID, m_result);
        excode = analyse();
        pages = store(excode);
    } catch (...) {
        m_result.text = platform::currentExceptionText();
        qWarning("%s: %s", qPrintable(m_page.URL), qPrintable(m_result.text));
        excode = exFailure;
        // With exFailure store() drops the links found so far, and the page doesn't stay in the
        // state "checking".
        pages = store(excode);
    }
    // Queued only after store(), so that whoever takes one of these pages finds it and the link to
    // it in the store.
    if (!pages.isEmpty()) {
        m_scanner.Fire(&TBaseScannerHandler::OnAddPagesToScan, m_scanner, pages, m_page.ID);
        // The page itself is already stored by now; the changed code only reaches the handlers
        // below. An earlier reason for stopping isn't overwritten.
        if (!m_scanner.AddPagesToScan(pages, &m_thread) && excode == exAnswered)
            excode = exNotQueued;
    }
    m_scanner.Fire(&TBaseAnalyseContextHandler::OnFinishAnalysingContent, m_scanner, m_page.ID, excode, m_result);
}

TExcode PageAnalysis::analyse()
{
    if (m_thread.GetStopped())
        return exStopped;
    // All states without an answer or a loader's error end as exNotLoaded; setOutcome() looks at
    // the state again to tell an abort from an exception.
    switch (m_result.state) {
    case Fetchmgr::rsAnswered:
        return readAnswer();
    case Fetchmgr::rsFailed:
    case Fetchmgr::rsCertificate:
    case Fetchmgr::rsTls:
        m_page.RespCode = m_result.code;
        m_page.CondPhrase = tr("Local error: %1").arg(m_result.text.trimmed());
        // Tells readers of RespCode that the number comes from the loader and isn't a status.
        m_page.ErrorSource = esLoader;
        return exLoaderError;
    default:
        return exNotLoaded;
    }
}

// Takes the facts from the head for any status, then decides by the status whether there is a body
// worth reading. Only readBody() looks into it, so links on an error page aren't followed.
TExcode PageAnalysis::readAnswer()
{
    const platform::HttpHead &head = m_result.head;
    const int status = m_result.code;
    const QString numbered = QStringLiteral("%1 %2").arg(status).arg(m_result.text);

    m_page.ErrorSource = esAnswer;
    m_page.RespCode = status;
    m_page.ContentTypeS = QString::fromLatin1(head.value("Content-Type"));
    m_page.CondPhrase = status >= 200 && status < 300 ? QStringLiteral(" OK") + m_brokeOff : m_result.text;
    m_page.LastModified = m_page.ModDate = m_result.modified();
    m_page.Expires = platform::readHttpDate(head.value("Expires")).value_or(QDateTime());
    m_page.ETag = QString::fromLatin1(head.value("ETag"));
    constexpr qint64 most = qint64(1) << 50; // sums of what servers claim stay numbers
    // A missing or unreadable length becomes 0, and the size is then that of the body.
    const qint64 length = std::min(head.value("Content-Length").toLongLong(), most), loaded = m_result.body.size();
    // A page that comes compressed has as much text as ever. Of other files it counts what they take to load.
    const bool isPackedPage = !head.value("Content-Encoding").isEmpty() && m_page.ContentTypeS.contains(u"html", Qt::CaseInsensitive);
    // A packed page that claims 12,000 bytes and unpacks to 60,000 counts 60,000; a picture that
    // claims 12,000 counts 12,000.
    m_page.SizeN = m_page.DownLoadSize = length <= 0 ? loaded : isPackedPage ? std::max(length, loaded) : length;
    m_page.SizeS = QLocale().toString(m_page.SizeN);

    if (status >= 400 && status < 600) {
        // The type is that of the error page and not of what the link asked for.
        m_page.ContentTypeS.clear();
        m_page.CondPhrase = numbered;
    } else if (status >= 100 && status < 200) {
        m_page.CondPhrase = numbered;
        return exInformational;
    } else if (status >= 300 && status < 400) {
        const QString target = head.location();
        // 304 says that nothing changed and leads nowhere. A redirect without a target ends as a
        // plain answer.
        if (status != 304 && !target.isEmpty())
            addRedirect(m_page.URL, target);
    } else {
        // Also reached by numbers outside 100 to 599, which some servers make up.
        return readBody();
    }
    return exAnswered;
}

// Serves both the Location of a 3xx answer and a META.REFRESH in a page, which is why the base is
// handed in.
void PageAnalysis::addRedirect(const QString &base, const QString &target)
{
    constexpr int most = 20; // in a row, as browsers do
    // Flag and phrase are set before the target is judged, so the user also sees a target that
    // can't be followed.
    m_page.QP |= qpRedirects;
    m_page.CondPhrase = QStringLiteral("%1 %2 --> %3").arg(QString::number(m_result.code), m_page.CondPhrase, target);
    const auto url = m_settings->pageUrl(base, target);
    if (!url)
        return m_scanner.Fire(&TBaseAnalyseContextHandler::OnBadUrlSyntax, m_scanner, m_page.ID, target);
    const bool ofSite = m_settings->isSiteUrl(*url);
    // Held from the count of redirects until the decision, so that the chain before this page
    // doesn't change in between.
    const auto lock = m_store.Lock();
    // With 20 redirects before this page the target isn't added, which ends a chain that would
    // otherwise run on.
    if (m_scanner.redirectsBefore(m_page.ID) >= most)
        m_page.CondPhrase += tr(" (too many redirects)");
    else if (ofSite || m_settings->checkExternal)
        m_found.add(*m_settings, {.Parent = m_page.ID, .URL = *url, .OrgURL = target}, {ofSite, true});
}

// The store knows what class of content that is, and handlers read the page from there.
void PageAnalysis::writeFacts()
{
    // Held over the change and the look at its result, so that both concern the same version of
    // the page.
    const auto lock = m_store.Lock();
    m_store.ChangePage(m_page.ID, [this](TPage &p) {
        // What others may have changed while the page was loading is taken over first, as the
        // assignment below replaces the whole stored page. Flags are joined, so none gets lost.
        m_page.Deep = p.Deep;
        m_page.WaitedAnchors = p.WaitedAnchors;
        m_page.CheckState = p.CheckState;
        m_page.QP |= p.QP;
        p = m_page;
    });
    if (const TPage *stored = m_store.Find(m_page.ID)) {
        m_page.ContMimeType = stored->ContMimeType;
        m_page.ContSubType = stored->ContSubType;
    }
}

TExcode PageAnalysis::readBody()
{
    // An empty page may still lead on by its head; what is made of that goes through the same
    // parser as any body.
    if (m_result.body.isEmpty())
        m_result.body = JXHtmlLib::PageOfRefresh(m_result.head);
    if (m_page.ContentTypeS.isEmpty()) {
        // Only a server that names no type is second-guessed, and the first 1000 bytes are enough
        // for that.
        const QByteArray start = m_result.body.left(1000).toLower();
        if (start.contains("<html") || start.contains("<!doctype html"))
            m_page.ContentTypeS = QStringLiteral("text/html");
    }
    // Has to come before the next test, which needs the content class that the store works out.
    writeFacts();
    // Either the class or the user's list of endings will do. Handlers get the result before it is
    // used and may change it.
    bool analysable = (m_page.ContMimeType == 1 && (m_page.ContSubType == 4 || m_page.ContSubType == 5)) || m_settings->isWebPageExt(m_page.URL);
    m_scanner.Fire(&TBaseAnalyseContextHandler::OnIsContentAnalysable, m_scanner, m_page.ID, analysable);
    if (!analysable || m_result.body.isEmpty())
        return exAnswered;

    // The character set from the head is where the parser starts; what it leaves here is stored
    // with the page and later used to encode queries of its links.
    TPageContent content{.CodePage = zqUTF::GetCodePage(m_result.head.charset())};
    const bool isCopy = isWebPage() && m_settings->isLocal(m_page.URL);
    const bool lacksCode = isCopy && parseCopy(m_page, m_result.body, m_settings->parse, content);
    if (!isCopy)
        ParseContent(m_page, m_result.body, m_settings->parse, content);
    m_scanner.Fire(&TBaseAnalyseContextHandler::OnProcessBody, m_scanner, m_page.ID, m_result, content);
    // Some servers send the app, or a page that says sorry, for any address; others call their pictures and scripts pages.
    const auto isSorry = [this] { return m_result.body.left(100).trimmed().startsWith('<') && isPartOfPages(m_store, m_page.ID); }; // reads all links to it
    // "/logo.png" that an IMG.SRC names and that comes as "<!doctype html>" becomes a 404. The
    // costly look at all links comes last and is skipped if a script fills the page. Title and
    // links of the substitute page aren't taken over.
    if (isFileOfPages(m_page.URL) && m_settings->isSiteUrl(m_page.URL) && (content.IsFilledByScript || isSorry())) {
        m_page.RespCode = 404;
        m_page.ContentTypeS.clear();
        m_page.CondPhrase = tr("404 Not Found - The server sends a page in place of the file");
        return exAnswered;
    }
    m_page.Title = content.Title;
    m_page.Meta = CommaText(content.Meta);
    m_page.Anchors = CommaText(content.Anchors);
    m_page.CodePage = content.CodePage;
    QStringList marks = SplitCommaText(m_page.CustomAttr);
    // Marks of an earlier check go and foreign ones stay. Without this a page that is read again
    // would gather the same marks twice, or keep one that no longer holds.
    marks.removeIf([](const QString &mark) {
        return mark.startsWith(u"FORMLINKS=") || mark.startsWith(u"FORMREALINPUT=") || mark == FilledByScript || mark == CompletedByServer;
    });
    if (lacksCode)
        marks += CompletedByServer;
    if (content.IsFilledByScript) {
        marks += FilledByScript;
        m_page.CondPhrase += tr(" - Filled by a script");
    }
    if (content.HasForm)
        marks += QStringLiteral("FORMLINKS=PRESENT");
    if (content.HasRealInput)
        marks += QStringLiteral("FORMREALINPUT=YES");
    m_page.CustomAttr = CommaText(marks);
    return readLinks(content);
}

// Tests from cheap to costly whether the links may be followed, then collects them. Any result but
// exAnswered makes store() drop them all.
TExcode PageAnalysis::readLinks(TPageContent &content)
{
    if (m_thread.GetStopped())
        return exStopped;
    // Pages of other sites are checked themselves, but their links aren't followed.
    if (!m_settings->isSiteUrl(m_page.URL) || !m_settings->scanChildren)
        return exAnswered;
    // Handlers may clear this to go on beyond the limit; if none does, the limit holds.
    bool stop = true;
    // With a limit of 3 a page at depth 3 is loaded but its links aren't followed, while one at
    // depth 2 still leads on.
    if (m_settings->limitDeep >= 0 && !m_settings->selectedOnly && m_page.Deep >= m_settings->limitDeep) {
        m_scanner.Fire(&TBaseAnalyseContextHandler::OnScanDeepLimit, m_scanner, m_page.ID, stop);
        if (stop)
            return exDeepLimit;
    }
    // Set again, because a handler may have cleared it for the depth.
    stop = true;
    if (m_settings->limitLinks >= 0 && !m_settings->selectedOnly && m_store.HtmlPageCountExceeds(m_settings->limitLinks)) {
        m_scanner.Fire(&TBaseAnalyseContextHandler::OnScanLinksLimit, m_scanner, m_page.ID, stop);
        if (stop)
            return exLinksLimit;
    }
    // The depth in the copy is compared first, so that the store isn't locked for ordinary pages.
    if (m_page.Deep >= longestChain && !m_settings->selectedOnly && endsLongChain(m_store, m_page.ID))
        return exEndless;
    // Must come before the links are moved out of the content, since earlierAddress() reads them.
    if (const QString earlier = canBeAskedAgain() ? earlierAddress(content) : QString(); !earlier.isEmpty()) {
        m_page.CondPhrase += tr(" - Same page as %1").arg(earlier);
        return exRepeat;
    }
    const QString base = baseOf(content);
    m_found.links.reserve(content.Links.size());
    TLinks found = std::move(content.Links);
    // Goes in rounds: addresses that addLink() finds inside the scripts of one round are the links
    // of the next, until a round finds none.
    while (!found.empty()) {
        TLinks more; // addresses in addresses of scripts
        for (const TLinkStructure &link : found) {
            if (link.Src != "META.REFRESH")
                addLink(base, link, more);
            else if (m_settings->pageUrl(base, link.URL) != m_page.URL) // news pages load themselves again
                addRedirect(base, link.URL);
        }
        found = std::move(more);
    }
    // Only now, as it compares the queries of all links of the page with each other.
    dropSessions();
    return m_thread.GetStopped() ? exStopped : exAnswered;
}

bool PageAnalysis::canBeAskedAgain() const
{
    // ask() sends nothing but an address, so a page that needs a body can't be asked for in the
    // same way. A body that broke off can't be compared, and a local copy has no server that might
    // answer differently.
    return isWebPage() && m_page.Body.isNull() && m_brokeOff.isEmpty() && !m_settings->isLocal(m_page.URL);
}

std::optional<QByteArray> PageAnalysis::ask(const QString &url)
{
    // Loads under the page's own ID but stores nothing, so these trial requests leave no trace
    // among the pages. Anything but a proper answer gives none.
    const TLoadResult result = m_scanner.load({.ID = m_page.ID, .URL = url}, m_thread);
    return result.ok() ? std::optional(result.body) : std::nullopt;
}

QString PageAnalysis::earlierAddress(const TPageContent &content)
{
    const QString earlier = m_scanner.repeats().earlierAddress(m_page.URL, m_result.body);
    const bool leadsOn = content.Base.isEmpty() && std::ranges::any_of(content.Links, [](const TLinkStructure &link) {
        return link.Src == "A.HREF" && !link.URL.isEmpty() && !QStringView(u"/?#").contains(link.URL[0]) && !link.URL.contains(u':');
    });
    return earlier.isEmpty() && leadsOn
        ? m_scanner.repeats().earlierFolder(m_page.URL, m_result.body, [this](const QString &url) { return ask(url); }) : earlier;
}

void PageAnalysis::dropSessions()
{
    QStringList queries;
    // links and kinds run in parallel: the same index belongs to the same link in both.
    for (size_t i = 0; i < m_found.links.size(); ++i) {
        const TLink &link = m_found.links[i];
        if (m_found.kinds[i].ofSite && link.Source == "A.HREF" && link.URL.contains(u'?'))
            queries += link.URL;
    }
    // A page that can't be asked again teaches nothing new, but its links are still cleaned below
    // with what other pages taught.
    if (canBeAskedAgain()) {
        m_scanner.repeats().findSessions(m_page.URL, m_result.body, queries, [this](const QString &url) { return ask(url); });
    }
    for (size_t i = 0; i < m_found.links.size(); ++i) {
        if (m_found.kinds[i].ofSite)
            m_found.links[i].URL = m_scanner.repeats().withoutSessions(m_found.links[i].URL);
    }
}

QString PageAnalysis::baseOf(const TPageContent &content) const
{
    const QString url = m_result.location.isEmpty() ? m_page.URL : m_result.location;
    if (m_page.ContMimeType == 4 && m_page.ContSubType == 8) { // a script's addresses count from the page that includes it
        // If several pages include the script, the first one counts. Without any the script's own
        // base is used.
        const QList<int> parents = m_store.GetRecord(m_page.ID)->GetParentPageIDs();
        if (const auto parent = parents.isEmpty() ? std::nullopt : m_store.Page(parents.first()))
            return parent->URL;
    }
    // The base in a page may itself be relative, so it is resolved first; one that can't be
    // resolved is ignored.
    return content.Base.isEmpty() ? url : platform::resolveUrl(url, content.Base).value_or(url);
}

void PageAnalysis::addLink(const QString &base, const TLinkStructure &link, TLinks &more)
{
    // Only a web page has a character set that browsers use for queries; elsewhere it is UTF-8.
    auto url = m_settings->pageUrl(base, link.URL, isWebPage() ? quint16(m_page.CodePage) : 65001);
    const auto parts = url ? platform::splitUrl(*url) : std::nullopt;
    if (!parts)
        return m_scanner.Fire(&TBaseAnalyseContextHandler::OnBadUrlSyntax, m_scanner, m_page.ID, link.URL);
    const TScheme scheme = SchemeNumber(parts->scheme);
    if (scheme == scUnknown) {
        // Of "javascript:open('b.html')" the 11 characters of scheme and colon are cut, and
        // "open('b.html')" is searched. Other unknown schemes are dropped without a report.
        if (m_settings->parse.scanScripts && parts->scheme.endsWith(u"script", Qt::CaseInsensitive))
            FindScriptLinks(url->sliced(parts->scheme.size() + 1), m_settings->parse, more);
        return;
    }
    const bool ofSite = m_settings->isSiteUrl(*parts);
    // A mail address belongs to no site, so it is checked even if other sites aren't, unless only
    // links to pages are wanted.
    const bool wanted = ofSite || m_settings->checkExternal || (scheme == scMailto && !m_settings->parse.onlyPageLinks);
    if (!wanted)
        return;
    if (!m_settings->isUrlAllowed(*url)) {
        // Only that place in the page isn't wanted; there may be no other link to the page.
        url = CutAnchor(*url);
        // A link without an anchor is unchanged by the cut and fails the second test again. A link
        // into the page itself would add nothing.
        if (*url == m_page.URL || !m_settings->isUrlAllowed(*url))
            return;
    }
    m_found.add(*m_settings, {.Parent = m_page.ID, .URL = *url, .OrgURL = link.URL, .Source = link.Src, .HtmlAttr = link.HtmlAttr,
        .CustomAttr = link.CustomAttr}, {.ofSite = ofSite});
}

// Turns the code into what the user sees. Whatever isn't named below stays checked, such as loader
// errors and repeats.
void PageAnalysis::setOutcome(TExcode excode)
{
    const auto leave = [this](const QString &phrase, int errorSource) {
        m_page.CheckState = csNotChecked;
        m_page.CondPhrase = phrase;
        m_page.ErrorSource = errorSource;
    };
    const QString notChecked = tr("Not checked");
    m_page.CheckState = csChecked;
    // The state is looked at before the plain exNotLoaded cases further down, which would
    // otherwise swallow exceptions and aborts.
    if (excode == exFailure || (excode == exNotLoaded && m_result.state == Fetchmgr::rsException))
        leave(tr("Unknown application error"), esApplication);
    else if (excode == exStopped || (excode == exNotLoaded && m_result.state == Fetchmgr::rsAborted))
        leave(tr("Aborted by user"), esStopped);
    else if (excode == exNotLoaded && !m_settings->isOnlyRead(m_page.URL))
        leave(notChecked + tr(" - This link logs out, deletes or sends something"), esApplication);
    else if (excode == exNotLoaded)
        leave(notChecked, esNone);
    else if (excode == exDeepLimit)
        leave(notChecked + tr(" - Reached %1 clicks away from initial URL").arg(m_settings->limitDeep), m_page.ErrorSource);
    else if (excode == exLinksLimit)
        leave(notChecked + tr(" - Reached maximal limit of links to scan"), m_page.ErrorSource);
    else if (excode == exEndless)
        leave(notChecked + tr(" - Reached the end of %1 pages that each led to the next").arg(longestChain), m_page.ErrorSource);
}

// All at once: whoever saves the store meanwhile gets the page with its links or without.
QList<int> PageAnalysis::store(TExcode excode)
{
    setOutcome(excode);
    // Also clears links gathered before an exception or a stop, so no page is left with half of
    // its links.
    if (excode != exAnswered)
        m_found = {};
    QList<int> pages;
    // The targets are known only inside this call, so the pages to queue and the outcome of this
    // page are settled there, too.
    m_store.AddLinks(m_found.links, [&](const auto &targets) {
        m_scanner.reachTargets(m_store, m_page.ID, m_found, targets, pages);
        writeOutcome(excode, pages);
    });
    return pages;
}

void PageAnalysis::writeOutcome(TExcode excode, QList<int> &pages)
{
    // Copies the final state into the store, after taking over what changed there, and adds to the
    // pages to queue.
    m_store.ChangePage(m_page.ID, [&](TPage &p) {
        m_page.Deep = p.Deep;
        m_page.QP |= p.QP;
        if (m_settings->scanAnchors) {
            // Links to places in this page have waited for its anchors, which checkAnchor() needs.
            // They are read from the stored page, as more may have come since the copy was made,
            // and have to be taken before it is overwritten.
            for (const QString &anchored : SplitCommaText(p.WaitedAnchors))
                pages += anchored.toInt();
        }
        m_page.WaitedAnchors.clear();
        // Found on a shorter way while it was read.
        if (excode == exDeepLimit && p.Deep < m_settings->limitDeep) {
            // With a limit of 3 the page was read at depth 3 and left; if the store now has it at
            // depth 2, its links count after all. It is queued once more, and the new state keeps
            // it from being left unchecked below.
            m_page.CheckState = csQueued;
            pages += p.ID;
        }
        p = m_page;
    });
    // Comes after the change, so that the scanner finds the final state in the store.
    if (m_page.CheckState == csNotChecked)
        m_scanner.leaveUnchecked(m_page.ID);
}

} // namespace scanner
