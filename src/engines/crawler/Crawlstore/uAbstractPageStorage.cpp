/*
 * Keeps the pages of a crawl in memory and finds them by address; derived classes store the links
 * and make the ids. An address goes through pageOf: first the cache of exact spellings, then
 * findOrAdd, which tries equivalent addresses and the normalized key before it adds a page. The
 * deque owns the pages, while the id map and the spelling cache point into it. A recursive lock
 * guards this state, and followSettings must run under it before a lookup, since the keys depend
 * on the scanner's case setting.
 */
#include "Crawlstore/uAbstractPageStorage.h"
#include "Crawlcfg/uConfObjs.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlobjects/uEquivalentList.h"
#include "Crawlstore/uRecordContext.h"
#include "platform/network/Escapes.h"
#include <QStringBuilder>
#include <thread>

namespace Crawlstore {

using namespace Crawlopsintf;
using namespace Crawlcommon;

// Scheme and host are put in upper case in both modes, user, password, path and body only when
// case does not matter: then /Docs and /docs give one key. `extra` keeps its case in both.
QString KeyText(const QString &url, const QByteArray &body, Qt::CaseSensitivity caseSensitivity)
{
    const QString plain = platform::withPlainEscapes(url);
    // An address that cannot be split counts as one long path, so it still gets a key. The parts
    // are views into `plain`, which must outlive them.
    const platform::UrlParts parts = platform::splitUrl(plain).value_or(platform::UrlParts{.path = plain});
    const QString rest = (parts.port < 0 ? plain : QString::number(parts.port)) % QString::fromUtf8(body); // "http://tel:+49..." has an invalid one
    const QString site = parts.scheme % parts.host, path = parts.user % parts.password % parts.path;
    if (caseSensitivity == Qt::CaseSensitive)
        return site.toUpper() % path % parts.extra % rest;
    return site.toUpper() % path.toUpper() % parts.extra % rest.toUpper();
}

// The content classes by which pages are sorted and counted.
static void classify(TPage &page)
{
    // The first prefix that fits wins, so a narrow type must stand before the wide one that would
    // swallow it: TEXT/HTML before TEXT/, APPLICATION/XHTML+XML before APPLICATION/.
    struct
    {
        QLatin1String type;
        int mime, sub;
    } static const classes[] = {
        {QLatin1String("TEXT/PLAIN"), 1, 1}, {QLatin1String("TEXT/HTML"), 1, 4}, {QLatin1String("TEXT/CSS"), 1, 5}, {QLatin1String("TEXT/"), 1, 0},
        {QLatin1String("IMAGE/"), 5, 0}, {QLatin1String("FTP:"), 101, 0}, {QLatin1String("MAILTO:"), 100, 0}, {QLatin1String("AUDIO/"), 6, 0},
        {QLatin1String("VIDEO/"), 7, 0}, {QLatin1String("APPLICATION/XHTML+XML"), 1, 4}, {QLatin1String("APPLICATION/"), 4, 7}, {QLatin1String("X-WORLD/"), 4, 7},
        {QLatin1String("MULTIPART/"), 2, 0}, {QLatin1String("MESSAGE/"), 3, 0}, {QLatin1String("MODEL/"), 8, 0}};
    const QString type = page.ContentTypeS.toUpper();
    page.ContMimeType = page.ContSubType = 0;
    for (const auto &one : classes) {
        if (type.startsWith(one.type)) {
            page.ContMimeType = one.mime;
            page.ContSubType = one.sub;
            break;
        }
    }
    // Without a slash the index is -1, and the whole text is searched.
    const QStringView subtype = QStringView(type).sliced(std::max<qsizetype>(0, type.indexOf(u'/')));
    if (page.ContMimeType == 1 && !page.ContSubType && subtype.contains(u"XML"))
        page.ContSubType = 6;
    // After the table text/javascript is 1 and 0, application/javascript 4 and 7; both become 4
    // and 8 unless IsAnchored holds for the address. HTML and CSS are kept out, so a script's name
    // in their parameters changes nothing.
    const bool mayBeScript = page.ContMimeType == 4 || (page.ContMimeType < 2 && page.ContSubType != 4 && page.ContSubType != 5);
    if (mayBeScript && (subtype.contains(u"JAVASCRIPT") || subtype.contains(u"VBSCRIPT")) && !IsAnchored(page.URL)) {
        page.ContMimeType = 4;
        page.ContSubType = 8;
    }
}

static Ref<Crawlcfg::ILinkedParams> optionsBelow(const Ref<IScanner> &scanner)
{
    return std::make_shared<Crawlcfg::TBaseLinkedParams>(scanner ? scanner->GetOptions() : nullptr);
}

// The scanner is kept weakly: it holds the store, and a strong pointer back would keep both alive.
TAbstractPageStorage::TAbstractPageStorage(const Ref<IScanner> &scanner) : Extend(optionsBelow(scanner)), m_scanner(scanner) {}

static size_t hashOf(const QString &text, size_t seed)
{
    return ::qHash(text, seed);
}

// Two hashes under complementary seeds stand in for the text, so the maps need not hold it. The
// seed is that of the running process, so a key means nothing outside it.
TAbstractPageStorage::TKey TAbstractPageStorage::key(const QString &url, const QByteArray &body) const
{
    const QString text = KeyText(url, body, m_case);
    const size_t seed = QHashSeed::globalSeed();
    return {hashOf(text, seed), hashOf(text, ~seed)};
}

// Without a scanner the last known settings stay in force.
void TAbstractPageStorage::followSettings()
{
    const auto scanner = GetScanner();
    if (!scanner)
        return;
    const auto equals = scanner->GetEqualList();
    const Qt::CaseSensitivity caseSensitivity = scanner->GetCaseSensitivity();
    if (equals == m_equals && caseSensitivity == m_case)
        return;
    m_equals = equals;
    // Another list of equivalents may lead a spelling to another page; the keys in `m_ids` do not
    // depend on the list and stay.
    m_spellings.clear();
    if (caseSensitivity == m_case)
        return;
    m_case = caseSensitivity;
    m_ids.clear();
    // With pages 3 and 8 under one key, 8 is entered first and 3 then replaces it.
    for (auto page = m_pages.rbegin(); page != m_pages.rend(); ++page) // the first of two keeps the address
        m_ids[key(page->URL, page->Body)] = page->ID;
}

// A page's links are entered in less time than it takes to fall asleep and be woken, so a thread first waits awake. Meanwhile it lets
// others run: with more threads than processors the one that holds the lock is often among them.
std::unique_lock<std::recursive_mutex> TAbstractPageStorage::guarded() const
{
    // A thread that already holds the recursive mutex can take it again, which lets the public
    // methods call each other.
    std::unique_lock lock(m_guard, std::try_to_lock);
    for (int tries = 0; !lock && tries < 300; ++tries) {
        std::this_thread::yield();
        lock.try_lock();
    }
    if (!lock)
        lock.lock();
    return lock;
}

// Takes no lock: the caller must hold it while using the pointer, which Forget would leave
// dangling.
const TPage *TAbstractPageStorage::Find(int id) const
{
    return m_places.value(id);
}

// The key is taken before the page is moved away. Growing a deque at its end leaves its elements
// where they are, and the pointers in `m_places` and `m_spellings` rely on that.
void TAbstractPageStorage::AddPage(TPage page)
{
    m_ids.insert(key(page.URL, page.Body), page.ID);
    m_pages.push_back(std::move(page));
    m_places[m_pages.back().ID] = &m_pages.back();
}

void TAbstractPageStorage::Forget()
{
    m_pages.clear();
    m_places.clear();
    m_ids.clear();
    m_spellings.clear();
}

// Hashes the address as written, without splitting it as `key` does. It reads no member, so
// AddLinks can call it before taking the lock.
TAbstractPageStorage::TKey TAbstractPageStorage::spellingKey(const QString &url, const QByteArray &body)
{
    const size_t seed = QHashSeed::globalSeed();
    return {hashOf(url, seed) ^ ::qHash(body, ~seed), hashOf(url, ~seed) ^ ::qHash(body, seed)};
}

TAbstractPageStorage::TSpelling TAbstractPageStorage::pageOf(TKey spelling, const QString &url, const QByteArray &body)
{
    // This reference points into the cache, so findOrAdd must not add to `m_spellings`.
    TSpelling &known = m_spellings[spelling];
    if (!known.page) {
        TPage *page = findOrAdd(url, body);
        known = {page, page->URL == url && page->Body == body};
    }
    return known;
}

TPage *TAbstractPageStorage::findOrAdd(const QString &url, const QByteArray &body)
{
    if (m_equals && m_equals->GetCount()) {
        for (const QString &equal : m_equals->GetEquals(url)) {
            if (const int id = m_ids.value(key(equal, body)))
                return m_places.value(id);
        }
    }
    // A new key is entered with 0, which means "no page yet", and filled in afterwards. So NewID
    // must not return 0, and neither it nor PageChanged may touch `m_ids`.
    int &id = m_ids[key(url, body)];
    if (!id) {
        id = NewID();
        m_places[id] = &m_pages.emplace_back(TPage{.ID = id, .URL = url, .Body = body});
        PageChanged(id);
    }
    return m_places.value(id);
}

int TAbstractPageStorage::InvokeUrlToScan(const QString &url, const QByteArray &body)
{
    const auto lock = guarded();
    followSettings();
    return pageOf(spellingKey(url, body), url, body).page->ID;
}

int TAbstractPageStorage::AddLink(TLink &link)
{
    AddLinks({&link, 1});
    return link.Target;
}

void TAbstractPageStorage::AddLinks(std::span<TLink> links, const TThen &then)
{
    const TStoreLink store = PrepareLinks(links);
    std::vector<TKey> spellings;
    spellings.reserve(links.size());
    for (const TLink &link : links)
        spellings.push_back(spellingKey(link.URL, link.Body));
    std::vector<const TPage *> targets;
    targets.reserve(links.size());

    const auto lock = guarded();
    followSettings();
    const bool isWatched = HasActiveHandlers();
    auto spelling = spellings.begin();
    for (TLink &link : links) {
        const TSpelling target = pageOf(*spelling++, link.URL, link.Body);
        link.Target = target.page->ID;
        // Drawn after pageOf, which may itself take an id for a new page, and right before this
        // link is stored.
        link.ID = NewLinkID();
        if (isWatched)
            Fire(&TBasePageStorageHandler::OnAddLink, *this, link);
        store(link, target.isOwn);
        targets.push_back(target.page);
    }
    if (then)
        then(targets);
}

// One link with Parent -1 is enough for a target: if there is one, its ID is returned and no other
// is stored. The lock spans search and addition, so two threads cannot both find none.
int TAbstractPageStorage::AddLinkToScan(TLink &link)
{
    const auto lock = guarded();
    const int target = InvokeUrlToScan(link.URL, link.Body);
    for (const int id : LinkIDs(Target, target)) {
        if (Link(id)->Parent == -1) {
            link.ID = id;
            return link.Target = target;
        }
    }
    link.Parent = -1;
    link.OrgURL = link.URL;
    return AddLink(link);
}

std::optional<TPage> TAbstractPageStorage::Page(int id) const
{
    const auto lock = guarded();
    const TPage *page = Find(id);
    return page ? std::optional(*page) : std::nullopt;
}

// The classes are worked out anew only if the content type has changed, and then replace what
// `change` wrote to them. PageChanged follows even if nothing differs.
bool TAbstractPageStorage::ChangePage(int id, const std::function<void(TPage &)> &change)
{
    const auto lock = guarded();
    TPage *page = m_places.value(id);
    if (!page)
        return false;
    const QString type = page->ContentTypeS;
    change(*page);
    if (page->ContentTypeS != type)
        classify(*page);
    PageChanged(id);
    return true;
}

// Only -1 gives null; other ids are not checked here.
Ref<IRecordContext> TAbstractPageStorage::GetRecord(int id)
{
    return id == -1 ? nullptr : std::make_shared<TRecordContext>(self<TAbstractPageStorage>(), id);
}

Ref<ILinkContext> TAbstractPageStorage::GetLinkContext(int id)
{
    return std::make_shared<TLinkContext>(self<TAbstractPageStorage>(), id);
}

QList<int> TAbstractPageStorage::GetAllPageIDs() const
{
    return PagesThat([](const TPage &) { return true; });
}

QList<int> TAbstractPageStorage::GetUncheckedPageIDs() const
{
    return PagesThat([](const TPage &page) { return page.CheckState == csNotChecked; });
}

QList<int> TAbstractPageStorage::GetCheckedPageIDs() const
{
    return PagesThat([](const TPage &page) { return page.CheckState == csChecked; });
}

int TAbstractPageStorage::GetPageCount() const
{
    const auto lock = guarded();
    return int(m_pages.size());
}

int TAbstractPageStorage::GetCheckedPageCount() const
{
    return int(GetCheckedPageIDs().size());
}

void TAbstractPageStorage::ClearPages()
{
    const auto lock = guarded();
    Forget();
}

void TAbstractPageStorage::ResetCheckStates()
{
    const auto lock = guarded();
    for (TPage &page : m_pages) {
        if (page.CheckState != csNotChecked && page.CheckState != csChecking && page.CheckState != csQueued)
            continue;
        const TPage fresh;
        // What a limit or an error has left out keeps its reason.
        if (page.CheckState != csNotChecked || !(page.ErrorSource & (esAnswer | esApplication | esRefused)))
            page.CondPhrase = fresh.CondPhrase;
        // Comes after the test above, which needs the old state.
        page.CheckState = fresh.CheckState;
        page.RespCode = page.ContMimeType = page.ContSubType = 0;
        page.ContentTypeS = page.ETag = page.SizeS = {};
        page.LastModified = page.ModDate = page.Expires = {};
        page.SizeN = 0;
        PageChanged(page.ID);
    }
}

// The pages themselves stay, and so do the links that checked pages have to them.
void TAbstractPageStorage::DeleteLinksOfUncheckedPages()
{
    const auto lock = guarded();
    for (const TPage &page : m_pages) {
        if (page.CheckState != csChecked)
            DeleteLinks(page.ID);
    }
}

} // namespace Crawlstore
