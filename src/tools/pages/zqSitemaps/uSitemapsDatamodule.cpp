/*
 * Stores and reads what the sitemap generator knows of a site, in the tables SETTINGS, URLS and
 * SITEMAPS. Readers return plain structs, so callers can change pages in memory and give them
 * back, to be written by ID. SaveParameters and SaveResponses write different columns of a page,
 * except for the modification time, which both write: the later call wins. ReplacePages keeps the
 * row of a page that stays or has moved, since its parameters live there.
 */
#include "zqSitemaps/uSitemapsDatamodule.h"
#include "Pagelists/PageList.h"
#include "zqScanUtils/UrlParse.h"
#include <QHash>
#include <QRegularExpression>
#include <QSet>
#include <algorithm>

using platform::Query;
using platform::Transaction;

namespace zqSitemaps {

TSitemapDat::TSitemapDat() : m_database(platform::openDatabase("zqSitemaps.bpl")) {}

std::optional<TSettings> TSitemapDat::Settings(int site) const
{
    Transaction transaction(m_database, Transaction::Read);
    // Of several rows the one with the lowest ID counts. No row gives an empty optional, by which
    // callers tell a new site from one with settings.
    Query query(transaction, "SELECT INXML, INTXT, INROR, INHTML, FOLDER, BALLOONMODE FROM SETTINGS WHERE SITEID = :SITE ORDER BY ID", site);
    if (!query.next())
        return {};
    return TSettings{.inXML = query.integer(0), .inTXT = query.integer(1), .inROR = query.integer(2) > 0, .inHTML = query.integer(3) > 0,
                     .folder = query.text(4), .balloonMode = query.integer(5)};
}

void TSitemapDat::SaveSettings(int site, const TSettings &settings)
{
    // Both statements use the same parameter names, so one lambda can bind either. It tells
    // whether a row was touched.
    const auto save = [&](Transaction &transaction, const QString &sql) {
        Query query(transaction, sql);
        query.bind("INXML", settings.inXML).bind("INTXT", settings.inTXT).bind("INROR", settings.inROR).bind("INHTML", settings.inHTML);
        query.bind("FOLDER", settings.folder).bind("BALLOON", settings.balloonMode).bind("SITE", site).execute();
        return query.affected() > 0;
    };
    Transaction transaction(m_database);
    transaction.run([&] {
        // An update that touches no row means that the site has none yet, so one is inserted in
        // the same transaction.
        if (!save(transaction, "UPDATE SETTINGS SET INXML = :INXML, INTXT = :INTXT, INROR = :INROR, INHTML = :INHTML, FOLDER = :FOLDER,"
                               " BALLOONMODE = :BALLOON WHERE SITEID = :SITE"))
            save(transaction, "INSERT INTO SETTINGS (ID, SITEID, INXML, INTXT, INROR, INHTML, FOLDER, BALLOONMODE)"
                              " VALUES (NEXT VALUE FOR GEN_SETTINGS_ID, :SITE, :INXML, :INTXT, :INROR, :INHTML, :FOLDER, :BALLOON)");
    });
}

bool TSitemapDat::IsTaken(const QString &folder) const
{
    Transaction transaction(m_database, Transaction::Read);
    // Compares the path as text: "/a/Shop" and "/a/Shop/" are two folders here. A site's own row
    // counts as well, so ask before saving it.
    return Query(transaction, "SELECT ID FROM SETTINGS WHERE FOLDER = :FOLDER", folder).next();
}

static QVariant orNull(const QDateTime &time)
{
    // An invalid time is stored as NULL, which keeps "unknown" apart from a real date.
    return time.isValid() ? time : QVariant();
}

// Sorted here: the engine would move whole rows of the longest possible addresses.
std::vector<TPage> TSitemapDat::Pages(int site, bool withTexts) const
{
    std::vector<TPage> pages;
    Transaction transaction(m_database, Transaction::Read);
    // The texts come last, so that columns 0 to 8 keep their numbers with and without them.
    for (Query query(transaction, "SELECT ID, URL, LEVEL, FREQ_CHANGES_MODE, FREQ_CHANGES_VALUE, TIME_MODIFICATION_MODE,"
                                  " TIME_MODIFICATION_VALUE, PRIORITY_MODE, PRIORITY_VALUE"
                         + QString(withTexts ? ", TITLE, DESCRIPTION" : "") + " FROM URLS WHERE SITEID = :SITE AND CHECKED = 1",
                     site); query.next();) {
        // Numbers out of range are moved to the nearest end: a frequency of 9 becomes 6, a
        // priority of -1 becomes 0.
        pages.push_back({.id = query.integer(0), .url = query.text(1), .level = query.integer(2), .frequencyMode = query.integer(3),
                         .frequency = std::clamp(query.integer(4), 0, 6), .modifiedMode = query.integer(5),
                         .modified = query.dateTime(6), .priorityMode = query.integer(7), .priority = std::clamp(query.integer(8), 0, 9)});
        // Pages read without texts have empty ones. They mustn't go to SaveResponses, which would
        // write these over the stored titles and descriptions.
        if (withTexts) {
            pages.back().title = query.text(9);
            pages.back().description = query.text(10);
        }
    }
    std::ranges::sort(pages, {}, &TPage::url);
    return pages;
}

void TSitemapDat::SaveParameters(const std::vector<TPage> &pages)
{
    Transaction transaction(m_database);
    transaction.run([&] {
        // One statement serves all the pages. Values are bound by position, counted from 0 in the
        // order of the question marks.
        Query query(transaction, "UPDATE URLS SET FREQ_CHANGES_MODE = ?, FREQ_CHANGES_VALUE = ?, TIME_MODIFICATION_MODE = ?,"
                                 " TIME_MODIFICATION_VALUE = ?, PRIORITY_MODE = ?, PRIORITY_VALUE = ? WHERE ID = ?");
        for (const TPage &page : pages)
            query.bind(0, page.frequencyMode).bind(1, page.frequency).bind(2, page.modifiedMode).bind(3, orNull(page.modified))
                .bind(4, page.priorityMode).bind(5, page.priority).bind(6, page.id).execute();
    });
}

void TSitemapDat::SaveResponses(const std::vector<TPage> &pages, const std::function<bool()> &isStopped)
{
    Transaction transaction(m_database);
    transaction.run([&] {
        Query query(transaction, "UPDATE URLS SET TIME_MODIFICATION_VALUE = ?, TITLE = ?, DESCRIPTION = ? WHERE ID = ?");
        for (const TPage &page : pages) {
            // Leaves the loop but not the transaction, so the pages written before the stop are
            // kept. The function is tested first because the default one is empty, and calling
            // that would throw.
            if (isStopped && isStopped())
                break;
            query.bind(0, orNull(page.modified)).bind(1, page.title).bind(2, page.description).bind(3, page.id).execute();
        }
    });
}

QList<TPageItem> TSitemapDat::PageItems(int site) const
{
    QList<TPageItem> items;
    Transaction transaction(m_database, Transaction::Read);
    for (Query query(transaction, "SELECT URL, CHECKED FROM URLS WHERE SITEID = :SITE", site); query.next();)
        items.append({query.text(0), query.boolean(1)});
    std::ranges::sort(items, {}, &TPageItem::url);
    return items;
}

// Slashes after the scheme's: the home page has one.
static int levelOf(const QString &url)
{
    // After the scheme, "host/" counts 1 and "host/a/b" counts 2. Without "://" indexOf gives -1,
    // and counting starts at the third character.
    return int(QStringView(url).mid(url.indexOf(QStringLiteral("://")) + 3).count(u'/'));
}

void TSitemapDat::FollowSite(int site, const QString &siteUrl)
{
    const Pagelists::ListTable pages{"URLS", "GEN_URLS_ID", "SITEID", "URL", "CHECKED"};
    Transaction transaction(m_database);
    transaction.run([&] { pages.follow(transaction, site, siteUrl); });
}

// Makes the stored list equal to the given one, in one transaction. The rows are read into a hash,
// each address takes its row out of it, and what is left there at the end is deleted. An empty
// list therefore deletes all the site's pages.
void TSitemapDat::ReplacePages(int site, const QList<TPageItem> &items)
{
    Transaction transaction(m_database);
    transaction.run([&] {
        struct Stored
        {
            int id = 0;
            bool checked = false;
        };
        QHash<QString, Stored> old;
        for (Query existing(transaction, "SELECT URL, ID, CHECKED FROM URLS WHERE SITEID = :SITE", site); existing.next();)
            old.insert(existing.text(0), {existing.integer(1), existing.boolean(2)});
        QHash<QString, bool> checked; // the last mark of an address counts
        for (const TPageItem &item : items)
            checked[item.url] = item.checked;
        // New addresses are matched with vanished ones. The result leads from the new address to
        // the old one, whose row is then renamed instead of being deleted and added again without
        // its parameters.
        const QSet<QString> now(checked.keyBegin(), checked.keyEnd()), then(old.keyBegin(), old.keyEnd());
        const auto moved = zqScanUtils::FindMovedPages((now - then).values(), (then - now).values());

        const TPage defaults;
        Query add(transaction, "INSERT INTO URLS (ID, SITEID, URL, CHECKED, LEVEL, FREQ_CHANGES_MODE, FREQ_CHANGES_VALUE,"
                               " TIME_MODIFICATION_MODE, PRIORITY_MODE, PRIORITY_VALUE)"
                               " VALUES (NEXT VALUE FOR GEN_URLS_ID, ?, ?, ?, ?, ?, ?, ?, ?, ?)");
        Query mark(transaction, "UPDATE URLS SET URL = ?, CHECKED = ? WHERE ID = ?");
        for (const TPageItem &item : items) {
            // An address is erased once it is handled, so a repeated one is skipped. With a
            // checked, b, then a unchecked, the first a is stored unchecked and the last one does
            // nothing.
            const auto found = checked.find(item.url);
            if (found == checked.end())
                continue;
            const QString before = moved.value(item.url, item.url);
            // Taking the row out also spares it from the deletion below. If there is none, take()
            // gives an ID of 0, which stands for a new page.
            const Stored stored = old.take(before);
            // A row is written only when its address or mark differs, so saving an unchanged list
            // updates nothing.
            if (stored.id && (before != item.url || stored.checked != *found))
                mark.bind(0, item.url).bind(1, *found).bind(2, stored.id).execute();
            else if (!stored.id)
                add.bind(0, site).bind(1, item.url).bind(2, *found).bind(3, levelOf(item.url)).bind(4, defaults.frequencyMode)
                    .bind(5, defaults.frequency).bind(6, defaults.modifiedMode).bind(7, defaults.priorityMode).bind(8, defaults.priority)
                    .execute();
            checked.erase(found);
        }
        Query remove(transaction, "DELETE FROM URLS WHERE ID = ?");
        // Left over are the rows whose address is no longer listed and wasn't matched with a new
        // one.
        for (const Stored &stored : std::as_const(old))
            remove.bind(0, stored.id).execute();
    });
}

std::vector<TSitemap> TSitemapDat::Sitemaps(int site) const
{
    // A restored backup may be anybody's, and missing files are written again: none of another name, let alone elsewhere.
    static const QRegularExpression ours(QStringLiteral("^(?:sitemap|urllist|ror)\\w*\\.(?:xml|txt|html)(?:\\.gz)?$"));
    std::vector<TSitemap> sitemaps;
    Transaction transaction(m_database, Transaction::Read);
    for (Query query(transaction, "SELECT ID, MAPTYPE, FILENAME, COUNTER FROM SITEMAPS WHERE SITEID = :SITE ORDER BY MAPTYPE, FILENAME",
                     site); query.next();) {
        // "ror.xml" and "sitemap2.xml.gz" pass; "index.html" and "../sitemap.xml" don't. Such rows
        // are left out of the result but stay in the table.
        if (query.text(2).contains(ours))
            sitemaps.push_back({query.integer(0), TMapType(query.integer(1)), query.text(2), query.integer(3)});
    }
    return sitemaps;
}

QString TSitemapDat::XmlSitemap(int site) const
{
    QString name;
    for (const TSitemap &file : Sitemaps(site)) {
        // Files come in order of name, and each XML one replaces the last until an index is found.
        // Of sitemap1.xml, sitemap2.xml and sitemap_index.xml the index remains; a single file is
        // its own answer, and without XML files the name is empty.
        if (file.type == mtXML && !name.startsWith(u"sitemap_index"))
            name = file.fileName;
    }
    return name;
}

QByteArray TSitemapDat::Content(int sitemap) const
{
    Transaction transaction(m_database, Transaction::Read);
    Query query(transaction, "SELECT CONTENT FROM SITEMAPS WHERE ID = :ID", sitemap);
    // An unknown ID gives an empty array, just as an empty file does.
    return query.next() ? query.bytes(0) : QByteArray();
}

void TSitemapDat::PutSitemap(int site, const TSitemap &sitemap, const QByteArray &content)
{
    // The ID in the given struct isn't used. The row gets a new number even when it replaces one,
    // so IDs that were read before no longer hold for it.
    platform::execute(m_database, "UPDATE OR INSERT INTO SITEMAPS (ID, SITEID, MAPTYPE, FILENAME, COUNTER, CONTENT)"
                                  " VALUES (NEXT VALUE FOR GEN_SITEMAPS_ID, :SITE, :TYPE, :NAME, :COUNTER, :CONTENT) MATCHING (SITEID, FILENAME)",
                      {{"SITE", site}, {"TYPE", int(sitemap.type)}, {"NAME", sitemap.fileName}, {"COUNTER", sitemap.counter},
                       {"CONTENT", content}});
}

void TSitemapDat::DeleteSitemap(int sitemap)
{
    platform::execute(m_database, "DELETE FROM SITEMAPS WHERE ID = :ID", {{"ID", sitemap}});
}

} // namespace zqSitemaps
