/*
 * Keeps the crawl of a project at hand and answers questions about its pages and links. The links
 * are read from the store once, then a handler adds each new one, and both ways fill two tables,
 * by parent and by target. The store's lock guards these tables too; methods that hold it call
 * others that take it again, so it must be recursive. Whatever deletes links changes the store and
 * the tables under one lock, or the two would disagree. At the end is an index that compares files
 * by simplified addresses.
 */
#include "radovoz/RadovozStorage.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawldbstore/uDBStorage.h"
#include "Crawlstore/uAbstractPageStorage.h"
#include "platform/database/Database.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include "radovoz/AuditUtils.h"
#include <QFile>
#include <QSet>
#include <QUrl>

namespace radovoz {

using Crawldbstore::IInternalDBPageStorage;

namespace {

const QString StoreName = QStringLiteral("radovoz"), LinkHandler = QStringLiteral("AddLinkPropHandler");

// Keeps the order in which each page is first met: targets 5, 7, 5 give 5, 7. As -1 counts as seen
// from the start, the link to the start page adds no parent.
QList<int> distinct(const QList<TLinkInfo> &links, int TLinkInfo::*end)
{
    QList<int> pages;
    QSet<int> seen{-1};
    for (const TLinkInfo &link : links) {
        if (!seen.contains(link.*end)) {
            seen += link.*end;
            pages += link.*end;
        }
    }
    return pages;
}

} // namespace

// Both keys cover the address and the posted data, so two submissions of a form to one address
// differ. Callers choose whether capitals matter.
TUrlKeys ComputeUrlKeys(const QString &url, const QByteArray &post)
{
    return {platform::md5Text(Crawlstore::KeyText(url, post, Qt::CaseSensitive)), platform::md5Text(Crawlstore::KeyText(url, post, Qt::CaseInsensitive))};
}

// Find() is dereferenced unchecked because the ids come from the same store under the same lock.
// The visitor runs under it as well and should be quick.
void IRadovozStorage::ForEachPage(const std::function<void(const TPage &)> &visit) const
{
    IPageStorage &store = Store();
    const auto lock = store.Lock();
    for (const int id : store.GetAllPageIDs())
        visit(*store.Find(id));
}

QList<TPage> IRadovozStorage::Pages(const QList<int> &ids) const
{
    const auto lock = Store().Lock();
    QList<TPage> pages;
    pages.reserve(ids.size());
    for (const int id : ids) {
        // Unknown ids are left out, so the result can be shorter than the list and its positions
        // need not match.
        if (const TPage *page = Store().Find(id))
            pages += *page;
    }
    return pages;
}

QList<int> IRadovozStorage::Select(const TPageFilter &filter) const
{
    QList<int> ids;
    ForEachPage([&](const TPage &page) {
        if (filter.Accepts(page))
            ids += page.ID;
    });
    return ids;
}

QList<int> IRadovozStorage::GetChildren(int page) const
{
    return distinct(GetOutLinks(page), &TLinkInfo::Target);
}

QList<int> IRadovozStorage::GetParents(int page) const
{
    return distinct(GetInLinks(page), &TLinkInfo::Parent);
}

QList<int> IRadovozStorage::GetSources(int page) const
{
    const auto lock = Store().Lock();
    QList<int> sources = GetParents(page);
    QSet<int> met(sources.begin(), sources.end());
    // The list grows while it is walked, which follows chains of redirects. If 4 links to the page
    // and is a redirect to which 2 and 3 link, the result is 4, 2, 3. The set of met pages ends
    // loops.
    for (qsizetype i = 0; i < sources.size(); ++i) {
        const TPage *source = Store().Find(sources[i]);
        for (const int parent : source && IsRedirected(*source) ? GetParents(source->ID) : QList<int>()) {
            if (!met.contains(parent))
                sources += parent;
            met += parent;
        }
    }
    return sources;
}

// Follows the first link of each redirect, at most 20 times, so that a loop of redirects ends. The
// pointer is into the store, hence the caller's lock.
const TPage *IRadovozStorage::BehindRedirects(const TPage *page) const
{
    constexpr int most = 20;
    for (int steps = 0; page && IsRedirected(*page) && steps < most; ++steps) {
        const QList<TLinkInfo> links = GetOutLinks(page->ID);
        page = links.isEmpty() ? nullptr : Store().Find(links.first().Target);
    }
    return page;
}

QList<int> IRadovozStorage::GetComponents(int page) const
{
    const auto lock = Store().Lock();
    QList<int> components{page};
    QSet<int> met{page};
    for (qsizetype i = 0; i < components.size(); ++i) {
        const QList<TLinkInfo> links = GetOutLinks(components[i]);
        for (const TLinkInfo &link : links) {
            // The redirect of the page itself, at index 0, is not followed, but that of a
            // component is: for an image that redirects, the picture behind it is loaded too.
            const bool isLoaded = link.Embeds || (link.IsRedirect() && i > 0);
            if (!isLoaded || met.contains(link.Target) || !Store().Find(link.Target))
                continue;
            met += link.Target;
            components += link.Target;
        }
    }
    return components;
}

QList<TLinkInfo> IRadovozStorage::GetImageProblemLinks(int page) const
{
    QList<TLinkInfo> links = GetOutLinks(page);
    links.removeIf([](const TLinkInfo &link) { return !(link.QP & (qpNoAlt | qpNoSizes)); });
    return links;
}

QList<int> IRadovozStorage::GetBadPages() const
{
    using namespace Crawlcommon;
    return Select({.condition = [](const TPage &page) {
        // The response code counts only where the answer was the error; for an error of another
        // source it is taken as 0.
        const int status = page.ErrorSource == Crawlopsintf::esAnswer ? page.RespCode : 0;
        const bool mayPass = page.ErrorSource == Crawlopsintf::esLoader || status >= 500 || platform::AsksForPatience(status) || status == 408 || status == 407
            || (status == 401 && page.Body.isNull()); // else a form's password is wrong
        return mayPass && (GetScheme(page.URL) == scHttp || GetScheme(page.URL) == scHttps);
    }});
}

// Puts each link that the crawler adds into the tables of the storage, to which it holds a plain
// reference.
struct TRadovozStorage::TAddLinkPropHandler : Crawlopsintf::TBasePageStorageHandler
{
    explicit TAddLinkPropHandler(TRadovozStorage &storage) : storage(storage) {}
    void OnAddLink(IPageStorage &, TLink &link) override
    {
        // The flags go into the link itself before it is copied, so the crawler's link and the one
        // in the tables agree.
        if (storage.m_flagsOf)
            link.QP |= storage.m_flagsOf(link);
        storage.add(link.ID, link.Parent, link.Target, link.QP, link.Source);
    }

    TRadovozStorage &storage;
};

TRadovozStorage::TRadovozStorage(int project, const Ref<IScanner> &scanner)
    : m_store(Crawldbstore::CreateDBPageStorage(StoreName, project, scanner)), m_embedding(scanner->GetResourceTags())
{
    // Saved links come in here and later ones through the handler, which is switched on only
    // afterwards.
    readLinks();
    m_store->RegisterHandler(LinkHandler, std::make_shared<TAddLinkPropHandler>(*this));
    m_store->SwitchHandler(LinkHandler, true);
}

TRadovozStorage::~TRadovozStorage()
{
    // The store is shared and can outlive this object, and the handler would then write to tables
    // that are gone.
    m_store->SwitchHandler(LinkHandler, false);
}

void TRadovozStorage::DeleteSiteData(int project)
{
    const QString file = platform::programFile("DB/Scanner_" + StoreName + ".qdb");
    if (!QFile::exists(file))
        return;
    platform::Database database(file);
    platform::Transaction transaction(database);
    transaction.run([&] {
        // One transaction covers the three tables, so a failure can't leave links of pages that
        // are deleted.
        for (const QString table : {"WEBPAGES", "LINKPACKS", "LINKS"})
            transaction.execute("DELETE FROM " + table + " WHERE SITE_ID = ?", project);
    });
}

// One checked page that is neither broken nor an anchor nor a redirect is enough, so the query
// stops at the first row.
bool TRadovozStorage::HasSavedPages(int project)
{
    platform::Database database(platform::programFile("DB/Scanner_" + StoreName + ".qdb"));
    platform::Transaction transaction(database, platform::Transaction::Read);
    platform::Query loaded(transaction, "SELECT FIRST 1 MEMBERID FROM WEBPAGES"
                                        " WHERE SITE_ID = :SITE AND CHECKSTATE = :CHECKED AND BIN_AND(QP, :OTHERS) = 0",
                           project, Crawlopsintf::csChecked, qpBroken | qpAnchor | qpRedirect);
    return loaded.next();
}

QList<TLinkInfo> TRadovozStorage::GetOutLinks(int page) const
{
    // The list is returned by value, so the caller can go on using it after the lock is released
    // and the tables have changed.
    const auto lock = m_store->Lock();
    return m_from.value(page);
}

QList<TLinkInfo> TRadovozStorage::GetInLinks(int page) const
{
    const auto lock = m_store->Lock();
    return m_to.value(page);
}

QList<TLinkInfo> TRadovozStorage::GetFormLinks() const
{
    const auto lock = m_store->Lock();
    QList<TLinkInfo> found;
    const auto source = m_sources.find(QByteArray(FormSource));
    if (source == m_sources.end())
        return found;
    // Pointers are compared, not texts: each link's Source points to the one key in m_sources that
    // has its text.
    for (const QList<TLinkInfo> &links : m_from)
        std::copy_if(links.begin(), links.end(), std::back_inserter(found), [&](const TLinkInfo &link) { return link.Source == source.key().constData(); });
    return found;
}

// Compares both keys, so the case of the address matters here. A link whose target the store
// doesn't know is passed over.
std::optional<TLinkInfo> TRadovozStorage::FindLinkByKeys(const TUrlKeys &keys) const
{
    const auto lock = m_store->Lock();
    for (const TLinkInfo &link : GetFormLinks()) {
        if (const TPage *target = m_store->Find(link.Target); target && ComputeUrlKeys(target->URL, target->Body) == keys)
            return link;
    }
    return {};
}

void TRadovozStorage::SetLinkRules(std::function<quint64(const TLink &)> flagsOf)
{
    const auto lock = m_store->Lock();
    m_flagsOf = std::move(flagsOf);
}

// The text of a source is stored once, and whether it embeds is worked out only when it is first
// met.
void TRadovozStorage::add(int id, int parent, int target, quint64 flags, const QByteArray &source)
{
    auto known = m_sources.constFind(source);
    if (known == m_sources.cend())
        known = m_sources.insert(source, m_embedding.contains(QString::fromLatin1(source), Qt::CaseInsensitive));
    // Only the low 16 bits of the flags are kept, so a flag that questions about links need must
    // fit into them.
    const TLinkInfo link{id, parent, target, quint16(flags), *known, known.key().constData()};
    m_from[parent] += link;
    m_to[target] += link;
}

void TRadovozStorage::readLinks()
{
    query<IInternalDBPageStorage>(m_store)->ForEachLink([this](const TLink &link) { add(link.ID, link.Parent, link.Target, link.QP, link.Source); });
}

// Each link stands in both tables, so both are searched. Lists may end up empty, which reads the
// same as no entry.
void TRadovozStorage::forget(const std::function<bool(const TLinkInfo &)> &condition)
{
    for (auto *links : {&m_from, &m_to}) {
        for (QList<TLinkInfo> &some : *links)
            some.removeIf(condition);
    }
}

// m_sources stays, because copies of links that were given out still point to its keys.
void TRadovozStorage::ForgetLinks()
{
    const auto lock = m_store->Lock();
    m_from.clear();
    m_to.clear();
}

void TRadovozStorage::Discard()
{
    const auto lock = m_store->Lock();
    // The tables are emptied before they are read again, or each saved link would stand in them
    // twice.
    ForgetLinks();
    m_store->DiscardData();
    readLinks();
}

void TRadovozStorage::DeleteLinksOfUncheckedPages()
{
    const auto lock = m_store->Lock();
    QSet<int> parents;
    // The parents are gathered first and their links deleted afterwards, so nothing is deleted
    // during the walk over the pages.
    ForEachPage([&](const TPage &page) {
        if (!IsChecked(page) && !m_from.value(page.ID).isEmpty())
            parents += page.ID;
    });
    for (const int parent : std::as_const(parents))
        m_store->GetRecord(parent)->DeleteChildLinks();
    if (!parents.isEmpty())
        forget([&](const TLinkInfo &link) { return parents.contains(link.Parent); });
}

void TRadovozStorage::DeleteLink(const TLinkInfo &link)
{
    const auto lock = m_store->Lock();
    query<IInternalDBPageStorage>(m_store)->DeleteLink(link.ID);
    forget([&](const TLinkInfo &other) { return other.ID == link.ID; });
    // The link must be out of the tables by now, or it would count as one that still leads to the
    // target.
    if (GetInLinks(link.Target).isEmpty())
        DeletePages({link.Target});
}

// Deletes the rows in portions: 3000 pages take three statements, of 1400, 1400 and 200 numbers.
// Links from the pages go too; links to them are not looked for.
void TRadovozStorage::DeletePages(const QList<int> &pages)
{
    constexpr qsizetype most = 1400; // values in a list that the database takes
    if (pages.isEmpty())
        return;
    const auto lock = m_store->Lock();
    for (qsizetype first = 0; first < pages.size(); first += most) {
        QStringList numbers;
        for (const int page : pages.mid(first, most)) {
            m_store->GetRecord(page)->DeleteChildLinks();
            numbers += QString::number(page);
        }
        query<IInternalDBPageStorage>(m_store)->Execute("DELETE FROM WEBPAGES WHERE MEMBERID IN (" + numbers.join(u',') + ")", {});
    }
    // forget() walks through all links, so it is called once for all portions and with a set.
    const QSet<int> gone(pages.begin(), pages.end());
    forget([&](const TLinkInfo &link) { return gone.contains(link.Parent); });
}

static QString fileKey(const QString &url)
{
    const auto parts = platform::splitUrl(url);
    if (!parts)
        return url;
    QString path = parts->path.isEmpty() ? QStringLiteral("/") : QUrl::fromPercentEncoding(parts->path.toUtf8());
    // WordPress makes "tea-300x200.jpg" of "tea.jpg", and pages use the one that fits.
    static const QRegularExpression pictureSize(QStringLiteral(R"(-(\d+x\d+|scaled)(?=\.\w+$))"));
    // Decoding comes first, so that an escaped and a plain spelling meet, then the size is cut and
    // the case folded: "/Shop/Tea%20Pot-300x200.jpg" on a.test gives "a.test/shop/tea pot.jpg".
    // The extension is only looked at, not removed.
    return platform::withoutWww(parts->host).toString().toLower() + path.remove(pictureSize).toCaseFolded();
}

static QString withoutHost(const QString &key)
{
    // A host has no slash, so the first one begins the path. A key without any slash comes back
    // whole, as mid(-1) gives the full text.
    return key.mid(key.indexOf(u'/'));
}

TUrlIndex::TUrlIndex(const IRadovozStorage &storage)
{
    storage.ForEachPage([this](const TPage &page) {
        const QString key = fileKey(page.URL);
        m_files += key;
        if (page.QP & qpInternal) // the hosts of a site, such as before and after it has moved, show the same files
            m_files += withoutHost(key);
    });
}

// Only paths are stored here, since all the addresses are of one site and its host tells nothing.
TUrlIndex::TUrlIndex(const QSet<QString> &urls)
{
    for (const QString &url : urls)
        m_files += withoutHost(fileKey(url));
}

// Tries the key with its host, then the path alone. Pages of other sites were stored only with
// their host, so their paths alone don't match.
bool TUrlIndex::Contains(const QString &url) const
{
    const QString key = fileKey(url);
    return m_files.contains(key) || m_files.contains(withoutHost(key));
}

} // namespace radovoz
