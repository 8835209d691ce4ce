/*
 * Holds one site's crawl in memory and lets a database file follow it, so that the crawl seldom
 * waits for the disk. Ids of changed pages gather in `m_changed` and links in the packs of
 * `m_links`; both pass through `m_ready` into one long transaction, which SaveData() commits and
 * DiscardData() rolls back. The store's lock guards what is in memory, `m_writing` the way to the
 * file. Whatever runs SQL on the pages must write first, and read them again if the SQL may have
 * changed them.
 */
#include "Crawldbstore/uDBStorage.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawldbstore/LinkPacks.h"
#include "platform/database/Database.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include <QFile>
#include <QSet>
#include <QStringBuilder>
#include <malloc.h>

namespace Crawldbstore {

namespace {

using namespace Crawlstore;
using Crawlopsintf::TCheckState;
using platform::Query;

// Writes whole records.
template<class Record>
class Writer
{
public:
    // The SQL is built once and then executed for each record. The field list is kept by
    // reference, so it must outlive the writer.
    Writer(platform::Transaction &transaction, const char *verb, const QString &table, const std::vector<TField<Record>> &fields, int site)
        : m_fields(fields), m_query(transaction, sql(verb, table, fields))
    {
        // Bound here once for all records; write() binds from 1 on and leaves 0 alone.
        m_query.bind(0, site);
    }

    void write(const Record &record)
    {
        // Counts the stored fields only, in the order in which sql() names them. It is raised
        // before use: the first stored field gets 1, because 0 is the site.
        int parameter = 0;
        for (const auto &field : m_fields) {
            if (!field.isStored)
                continue;
            QVariant value = field.get(record);
            // Times go into the file as local time. Other values with a length are cut to it: with
            // a length of 3, "abcd" is written as "abc".
            if (value.userType() == QMetaType::QDateTime)
                value = value.toDateTime().toLocalTime();
            else if (field.length && !value.isNull())
                value = value.toString().left(field.length);
            const bool isEmpty = value.userType() == QMetaType::QString && value.toString().isEmpty(); // a blob less
            m_query.bind(++parameter, isEmpty ? QVariant() : value);
        }
        m_query.execute();
    }

private:
    // For the stored fields A and B this gives "... INTO T (SITE_ID, A, B) VALUES (?, ?, ?)". Each
    // name brings its own comma, as SITE_ID always stands before it.
    static QString sql(const char *verb, const QString &table, const std::vector<TField<Record>> &fields)
    {
        QString names, places;
        for (const auto &field : fields) {
            if (field.isStored) {
                names += u", " % QLatin1String(field.name);
                places += u", ?";
            }
        }
        return QLatin1String(verb) % u" INTO " % table % u" (SITE_ID" % names % u") VALUES (?" % places % u')';
    }

    const std::vector<TField<Record>> &m_fields;
    Query m_query;
};

// The fields that others follow from are not read.
template<class Record>
QString columns(const std::vector<TField<Record>> &fields)
{
    // Must choose the same fields in the same order as readRecord(), which knows the columns by
    // their position alone.
    QStringList names;
    for (const auto &field : fields) {
        if (field.set)
            names += QString::fromLatin1(field.name);
    }
    return names.join(u", ");
}

template<class Record>
Record readRecord(const Query &row, const std::vector<TField<Record>> &fields)
{
    Record record;
    // Moves on only for fields that can be set. If it counted the others too, every later value
    // would land in the wrong field.
    int column = 0;
    for (const auto &field : fields) {
        if (field.set)
            field.set(record, row.value(column++));
    }
    return record;
}

QString databaseFile(const QString &name)
{
    // A missing file is copied under another name and renamed when it is complete. A program that
    // ends during the copy thus leaves no half database under the name that the next start looks
    // for.
    const QString file = platform::programFile(u"DB/Scanner_" % name % u".qdb");
    if (!QFile::exists(file)) {
        const QString unfinished = file % u".new";
        // QFile::copy() doesn't overwrite, so the rest of an earlier attempt would make every
        // later one fail.
        QFile::remove(unfinished);
        const bool isCopied = QFile::copy(platform::libraryFolder() % u"/../share/sorvane/DB/Scanner_radovoz.qdb", unfinished);
        QFile::setPermissions(unfinished, QFile::ReadOwner | QFile::WriteOwner); // what ships may be read by all; some disks know no rights
        if (!isCopied || !QFile::rename(unfinished, file))
            throw Exception(tr("Cannot create the file %1.").arg(file));
    }
    return file;
}

constexpr size_t batch = 10; // packs of links, with which the finished pages are written

class TPageStorage : public Extend<TAbstractPageStorage, IInternalDBPageStorage>
{
public:
    // The members depend on each other in this order: the file must exist before it is opened, the
    // transaction needs the database, and the links need the transaction.
    TPageStorage(const QString &name, int site, const Ref<IScanner> &scanner)
        : Extend(scanner), m_site(site), m_database(databaseFile(name), {"forced_writes=0", "num_buffers=2048"}), m_transaction(m_database),
          m_links(m_transaction, site, [this] { return NewID(); })
    {
        // packLinkRows() adds to the links that are loaded here, and endChecks() goes through the
        // pages that load() brings, so neither can come earlier.
        m_links.load();
        packLinkRows();
        load();
        endChecks();
    }

    // What is ready for the file is written without the store's lock, by one thread at a time.
    void AddLinks(std::span<TLink> links, const TThen &then) override
    {
        // The count is taken in the callback, but writing starts only after the base method has
        // returned. The callback is therefore passed on even if the caller gave none.
        size_t packs = 0;
        TAbstractPageStorage::AddLinks(links, [&](const auto &targets) {
            if (then)
                then(targets);
            packs = m_links.fullPacks();
        });
        // Other threads may fill packs during the write, hence the loop: if 12 are full again it
        // writes once more, with 3 it ends. writeReady() gives 0 when another thread writes or
        // when writing failed, which ends the loop too.
        while (packs >= batch)
            packs = writeReady();
    }

    std::optional<TLink> Link(int id) const override
    {
        const std::scoped_lock lock(m_guard, m_writing);
        // A failed write may have left packs in `m_ready`. Now they are in the file, so the search
        // needn't know of any that are on their way.
        writePacks(false);
        auto link = m_links.link(id);
        // stored() empties the address and body of a link that equal those of its target; here
        // they come back. If the target isn't found, the address stays empty.
        const TPage *target = link && link->URL.isEmpty() ? Find(link->Target) : nullptr;
        if (target) {
            link->URL = target->URL;
            link->Body = target->Body;
        }
        return link;
    }
    std::vector<TLink> LinksFrom(int page) const override
    {
        const std::lock_guard lock(m_guard);
        std::vector<TLink> links;
        m_links.forEach(Parent, page, [&](const TLink &link) { links.push_back(link); });
        return links;
    }

    bool HtmlPageCountExceeds(int count) const override
    {
        const std::lock_guard lock(m_guard);
        int found = 0;
        // Stops as soon as the answer is known: with a count of 2, at the third HTML page. -1
        // means no limit, so nothing exceeds it.
        return count != -1 && std::any_of(m_pages.begin(), m_pages.end(), [&](const TPage &page) {
            return page.ContMimeType == 1 && page.ContSubType == 4 && ++found > count;
        });
    }
    QList<int> GetFlaggedPageIDs() const override
    {
        const quint64 flags = Crawlcommon::qpshl(6) | Crawlcommon::qpshl(7);
        // Both flags must be set, so the masked value is compared with the mask itself and not
        // with 0.
        return PagesThat([&](const TPage &page) { return page.CheckState == Crawlopsintf::csChecked && (page.QP & flags) == flags; });
    }

    void ClearPages() override
    {
        const std::scoped_lock lock(m_guard, m_writing);
        // Forgets what waits for the file as well, or the next write would put the deleted pages
        // back.
        drop();
        m_links.clear();
        malloc_trim(0); // or the next crawl's memory would come on top
        // Belongs to the open transaction: SaveData() makes it last, and DiscardData() brings the
        // pages back.
        m_transaction.execute("DELETE FROM WEBPAGES WHERE SITE_ID = :SITE", m_site);
    }
    void SaveData() override
    {
        const std::scoped_lock lock(m_guard, m_writing);
        // If this throws, nothing is committed and the transaction stays open. After the commit a
        // new one starts at once, since every other method counts on a running transaction.
        writeAll();
        m_transaction.commit();
        m_transaction.start();
    }
    void DiscardData() override
    {
        const std::scoped_lock lock(m_guard, m_writing);
        // What is in memory goes first, then the file returns to its last commit, and only then is
        // it read again. The saved state may hold pages that were being checked at that time, so
        // endChecks() follows here too.
        drop();
        m_transaction.rollback();
        m_transaction.start();
        m_links.load();
        load();
        endChecks();
    }

    QList<int> LinkIDs(TEnd end, int page) const override
    {
        QList<int> ids;
        m_links.forEach(end, page, [&](const TLink &link) { ids += link.ID; });
        return ids;
    }
    QList<int> LinkedPages(TEnd end, int page) const override
    {
        // The set gives each page once and in ascending order, however many links lead there. -1
        // stands for no page and is taken out.
        std::set<int> pages;
        m_links.forEach(end, page, [&](const TLink &link) { pages.insert(end == Parent ? link.Target : link.Parent); });
        pages.erase(-1);
        return {pages.begin(), pages.end()};
    }
    void DeleteLinks(int parent) override
    {
        // The ids are collected before the first removal, so that no link is removed from a list
        // that is just being walked.
        for (const int id : LinkIDs(Parent, parent))
            m_links.remove(id);
    }
    void DeleteLink(int id) override
    {
        const std::lock_guard lock(m_guard);
        m_links.remove(id);
    }
    void ForEachLink(const LinkPacks::Visit &visit) override
    {
        const std::lock_guard lock(m_guard);
        m_links.forEach(visit);
    }
    bool ChangeLink(int id, const std::function<void(TLink &)> &change) override
    {
        const std::scoped_lock lock(m_guard, m_writing);
        // Writes unfinished packs too, so that the link to be changed is no longer in one that
        // still grows.
        writePacks(true);
        auto link = Link(id);
        if (!link)
            return false;
        // Link() has filled in what the target tells, so the callback sees the whole link.
        // stored() then takes out again what still equals the target; an address that the callback
        // changed is kept.
        change(*link);
        m_links.change(stored(*link));
        return true;
    }

    // The page with all that it embeds, each thing once, also behind redirects.
    qint64 DownloadSize(const TPage &page) const override
    {
        const auto scanner = GetScanner();
        // Without a scanner no tag counts as embedding, and the result is the size of the page
        // alone.
        const QStringList embedding = scanner ? scanner->GetResourceTags() : QStringList();
        qint64 size = page.SizeN;
        // Starts with the page itself, which together with the check below ends circles. A page of
        // 10 KB that shows one picture of 5 KB twice has 15 KB.
        QSet<int> counted{page.ID};
        for (QList<int> open{page.ID}; !open.isEmpty();) {
            m_links.forEach(Parent, open.takeLast(), [&](const TLink &link) {
                // A link without a source, such as a redirect, counts only behind an embedded
                // thing. If the page itself has one, it leads to another page and not to a part of
                // this one.
                const bool isLoaded = link.Source.isEmpty() ? link.Parent != page.ID : embedding.contains(QLatin1StringView(link.Source), Qt::CaseInsensitive);
                const TPage *target = isLoaded ? Find(link.Target) : nullptr;
                if (!target || target->CheckState != Crawlopsintf::csChecked || counted.contains(target->ID))
                    return;
                counted += target->ID;
                open += target->ID;
                size += target->SizeN;
            });
        }
        return size;
    }

    void Select(const QString &sql, const QVariantMap &parameters, const std::function<void(const Query &)> &row) override
    {
        const std::scoped_lock lock(m_guard, m_writing);
        // The query sees only the file, so what is still in memory must go there first. The
        // callback runs while both locks are held.
        writeAll();
        for (Query query(m_transaction, sql, parameters); query.next();)
            row(query);
    }
    void Execute(const QString &sql, const QVariantMap &parameters) override
    {
        const std::scoped_lock lock(m_guard, m_writing);
        // First the file gets all changes, so that the SQL works on the present state; afterwards
        // the pages are read again, because it may have changed them. Links aren't, so the SQL
        // must leave them alone.
        writeAll();
        m_transaction.execute(sql, parameters);
        drop();
        load();
    }

protected:
    int NewID() override
    {
        // Both are 0 at the start, so the first call fetches a block. If the generator then stands
        // at 5000, the block is 4001 to 5000: `m_endId` becomes 5001 and `m_nextId` 4001.
        if (m_nextId == m_endId) {
            constexpr int many = 1'000; // each audit of each site leaves some unused, and after 2 billion there are no more
            platform::Transaction own(m_database); // another thread may just be writing in the other one
            m_endId = own.execute(u"SELECT GEN_ID(IDGENERATOR, " % QString::number(many) % u") FROM RDB$DATABASE").integer(0) + 1;
            m_nextId = m_endId - many;
        }
        return m_nextId++;
    }
    int NewLinkID() override { return m_links.nextId(); }
    TStoreLink PrepareLinks(std::span<const TLink> links) override
    {
        // The texts are packed ahead, without the address, which leaves little to do for the
        // returned function. It must be called once for each link and in the same order, as it
        // takes the texts from the front.
        QList<QByteArray> texts;
        for (const TLink &link : links)
            texts += LinkPacks::textsOfLink(link, false);
        return [this, texts = std::move(texts)](const TLink &link, bool isSpeltAsTarget) mutable {
            // Taken also when it isn't used, or the next link would get the text of this one.
            const QByteArray withoutAddress = texts.takeFirst();
            m_links.add(link, isSpeltAsTarget ? withoutAddress : LinkPacks::textsOfLink(link));
        };
    }
    // Notes the id alone. The page is read when it is written, so many changes between two writes
    // cost one record.
    void PageChanged(int id) override { m_changed += id; }

private:
    TLink stored(TLink link) const // without what its target tells
    {
        // The counterpart of Link(). Address and body must both equal the target's; a link that is
        // spelt otherwise keeps both.
        const TPage *target = Find(link.Target);
        if (target && target->URL == link.URL && target->Body == link.Body) {
            link.URL = {};
            link.Body = {};
        }
        return link;
    }
    // Files of revision 1 have a row for each link.
    void packLinkRows()
    {
        Query rows(m_transaction, u"SELECT " % columns(LinkFields()) % u" FROM LINKS WHERE SITE_ID = :SITE ORDER BY MEMBERID", m_site);
        if (!rows.next())
            return;
        // next() already stands on the first row.
        do {
            const TLink link = readRecord(rows, LinkFields());
            m_links.add(link, LinkPacks::textsOfLink(link));
            // Writes on the way, so that a large old file needn't fit into memory as a whole.
            if (m_links.fullPacks() >= batch)
                writePacks(false);
        } while (rows.next());
        rows.close();
        m_transaction.execute("DELETE FROM LINKS WHERE SITE_ID = :SITE", m_site);
        // Commits the packs together with the deletion. If the program ends before this, the file
        // still has its rows and no packs, and the next start begins anew.
        SaveData();
    }
    void load()
    {
        for (Query page(m_transaction, u"SELECT " % columns(PageFields()) % u" FROM WEBPAGES WHERE SITE_ID = :SITE ORDER BY MEMBERID",
                        m_site); page.next();)
            AddPage(readRecord(page, PageFields()));
    }
    // Nobody works on them any more: the program was killed, or the crawl went back to its last save.
    void endChecks()
    {
        for (TPage &page : m_pages) {
            if (page.CheckState == Crawlopsintf::csChecking || page.CheckState == Crawlopsintf::csQueued) {
                page.CheckState = Crawlopsintf::csNotChecked;
                // Without this the file would keep the old state.
                m_changed += page.ID;
            }
        }
    }
    void drop()
    {
        // The three belong together: pages left in `m_ready` would still be written, and ids left
        // in `m_changed` would have no page.
        Forget();
        m_changed.clear();
        m_ready = {};
    }

    // Under both locks.
    template<class Condition>
    void takePages(Condition condition)
    {
        // Copies each page that fits and takes its id out; the others wait for a later write.
        // Because of the copy a crawl may change the page during the write, which only notes its
        // id again.
        m_changed.removeIf([&](int id) {
            const TPage *page = Find(id);
            if (!page || !condition(*page))
                return false;
            m_ready.pages.push_back(*page);
            return true;
        });
    }
    // Appends, so that packs left by a failed write go first.
    void takePacks(bool all) const { std::ranges::move(m_links.takePacks(all), std::back_inserter(m_ready.packs)); }
    void writePacks(bool all) const
    {
        takePacks(all);
        write();
    }
    void writeAll()
    {
        // Unlike writeReady(), takes pages in any state and unfinished packs too. The caller holds
        // both locks.
        takePages([](const TPage &) { return true; });
        writePacks(true);
        m_links.writeChanges();
    }

    // Gives the number of packs that are full again.
    size_t writeReady()
    {
        std::unique_lock writing(m_writing, std::defer_lock);
        {
            const auto lock = guarded();
            // Looks again, since another thread may have taken the packs meanwhile. It only tries
            // for `m_writing`: a thread that finds someone writing goes back to its crawl.
            if (m_links.fullPacks() < batch || !writing.try_lock())
                return 0;
            takePacks(false);
            takePages([](const TPage &page) { return page.CheckState == Crawlopsintf::csChecked; }); // the others will change soon
        }
        try {
            write();
        } catch (const Exception &) {
            return 0; // the crawl goes on with all in memory; saving tries again, and tells
        }
        // Released before the store's lock is taken, which keeps the rule stated at `m_writing`.
        writing.unlock();
        const auto lock = guarded();
        return m_links.fullPacks();
    }
    void write() const // under `m_writing`
    {
        // Each one is removed only after it has been written, so an exception leaves it at the
        // front for the next attempt.
        for (; !m_ready.packs.empty(); m_ready.packs.pop_front())
            m_links.write(m_ready.packs.front());
        if (m_ready.pages.empty())
            return;
        // The row of a page that is already in the file is replaced, so a page can be written as
        // often as it changes.
        Writer writer(m_transaction, "UPDATE OR INSERT", "WEBPAGES", PageFields(), m_site);
        for (; !m_ready.pages.empty(); m_ready.pages.pop_front())
            writer.write(m_ready.pages.front());
    }

    const int m_site;
    // The order of these three matters: they are built from top to bottom and destroyed from
    // bottom to top, so the database outlives its transaction, and that the links.
    platform::Database m_database;
    mutable platform::Transaction m_transaction;
    mutable LinkPacks m_links;
    // The next id to give out and the one behind the last of the block; equal when the block is
    // used up.
    int m_nextId = 0, m_endId = 0;
    QSet<int> m_changed; // pages that are not yet written

    // Recursive, because ChangeLink() holds it while Link() takes it again.
    mutable std::recursive_mutex m_writing; // of the file; who holds it doesn't wait for the store's lock
    struct
    {
        std::deque<LinkPacks::Full> packs;
        std::deque<TPage> pages;
    } mutable m_ready; // to be written
};

} // namespace

Ref<IPageStorage> CreateDBPageStorage(const QString &name, int siteId, const Ref<IScanner> &scanner)
{
    try {
        return std::make_shared<TPageStorage>(name, siteId, scanner);
    } catch (const Exception &error) {
        throw Exception(tr("Unable to initialize the scanner database. To inform Sorvane about the problem, please contact Sorvane Support Team.")
                        % u' ' % error.text());
    }
}

} // namespace Crawldbstore
