#include "Headedit/DataModule.h"
#include "zqVaxoUtils/uStorage.h"
#include <QFileInfo>
#include <QHash>
#include <ranges>

namespace Headedit {

using platform::Query;
using platform::Transaction;

TmtDat::TmtDat() : m_database(platform::openDatabase("Headedit.dll")) {}

static QString homeFolder(int project)
{
    const QFileInfo page(zqVaxoUtils::TZQStorage().ReadVariant(project, "KERNEL/Pomvia", "HomePage").toString());
    return page.isDir() ? page.filePath() : page.isFile() ? page.path() : QString();
}

void TmtDat::open(int project)
{
    m_project = project;
    m_site = {};
    m_pages.clear();
    m_competitors.clear();
    if (!project)
        return;
    Transaction transaction(m_database);
    m_pages = read(transaction, false);
    m_competitors = read(transaction, true);
    Query query(transaction, "SELECT ROOT, PAGESFILTER, PROMPTDWMODE, DWMODE FROM SITEPARAMS WHERE SITE_ID = :SITE");
    if (query.bind("SITE", project).next()) {
        m_site.root = query.text(0);
        if (!query.isNull(1))
            m_site.pagesFilter = query.text(1);
        m_site.promptDWMode = query.boolean(2);
        m_site.dwMode = query.boolean(3);
        return;
    }
    m_site.root = homeFolder(project);
}

std::vector<PageRow> TmtDat::read(Transaction &transaction, bool competition) const
{
    const QString column = competition ? "URL" : "FILENAME";
    Query query(transaction, QString("SELECT ID, FILENAME, URL, KEYWORD1, KEYWORD2, KEYWORD3, TEMPLATE FROM MT_PAGES"
                                     " WHERE SITEID = :SITE AND ISCHECKED = 1 AND %1 <> '' ORDER BY %1").arg(column));
    query.bind("SITE", m_project);
    std::vector<PageRow> rows;
    while (query.next())
        rows.push_back(
            {query.integer(0), query.text(1), query.text(2), {query.text(3), query.text(4), query.text(5)}, query.boolean(6)});
    return rows;
}

void TmtDat::save(const PageRow &page)
{
    platform::execute(m_database,
        "UPDATE MT_PAGES SET KEYWORD1 = :K1, KEYWORD2 = :K2, KEYWORD3 = :K3, TEMPLATE = :TEMPLATE WHERE ID = :ID",
        {{"K1", page.keywords[0].left(80)}, {"K2", page.keywords[1].left(80)}, {"K3", page.keywords[2].left(80)},
            {"TEMPLATE", int(page.isTemplate)}, {"ID", page.id}});
    for (auto rows : {&m_pages, &m_competitors}) {
        if (const auto found = std::ranges::find(*rows, page.id, &PageRow::id); found != rows->end())
            *found = page;
    }
}

static void writeSite(Transaction &transaction, int project, const SiteParams &site)
{
    Query query(transaction,
        "UPDATE OR INSERT INTO SITEPARAMS (ID, SITE_ID, ROOT, PAGESFILTER, PROMPTDWMODE, DWMODE) VALUES"
        " (COALESCE((SELECT FIRST 1 ID FROM SITEPARAMS WHERE SITE_ID = :SITE), NEXT VALUE FOR GEN_SITEPARAMS_ID),"
        " :SITE, :ROOT, :FILTER, :PROMPT, :MODE) MATCHING (ID)");
    query.bind("SITE", project).bind("ROOT", site.root).bind("FILTER", site.pagesFilter);
    query.bind("PROMPT", site.promptDWMode).bind("MODE", site.dwMode).execute();
}

void TmtDat::saveSite(const SiteParams &site)
{
    Transaction transaction(m_database);
    transaction.run([&] { writeSite(transaction, m_project, site); });
    m_site = site;
}

void TmtDat::removeCompetitor(int id)
{
    platform::execute(m_database, "DELETE FROM MT_PAGES WHERE ID = :ID AND URL <> ''", {{"ID", id}});
    std::erase_if(m_competitors, [id](const PageRow &page) { return page.id == id; });
}

static std::vector<ListedPage> readList(platform::Database &database, const QString &sql, int project, const QString &root)
{
    std::vector<ListedPage> pages;
    Transaction transaction(database, Transaction::Read);
    Query query(transaction, sql);
    query.bind("SITE", project);
    while (query.next())
        pages.push_back({root + query.text(0).trimmed(), query.boolean(1)});
    return pages;
}

std::vector<ListedPage> TmtDat::listedPages(bool competition)
{
    const QString column = competition ? "URL" : "FILENAME";
    return readList(m_database,
        QString("SELECT %1, ISCHECKED FROM MT_PAGES WHERE SITEID = :SITE AND %1 <> '' ORDER BY %1").arg(column), m_project,
        competition ? QString() : m_site.root);
}

std::vector<ListedPage> TmtDat::selections()
{
    return readList(m_database, "SELECT PATH, CHECKED FROM MT_SELECTIONS WHERE SITEID = :SITE ORDER BY PATH", m_project, {});
}

// Rows that stay keep their id, so their keywords too.
void TmtDat::store(Transaction &transaction, const char *column, const std::vector<ListedPage> &pages)
{
    struct Known
    {
        int id;
        bool checked;
    };
    QHash<QString, Known> known;
    Query query(transaction, QString("SELECT ID, %1, ISCHECKED FROM MT_PAGES WHERE SITEID = :SITE AND %1 <> ''").arg(column));
    query.bind("SITE", m_project);
    while (query.next())
        known.insert(query.text(1), {query.integer(0), query.boolean(2)});

    Query insert(transaction, QString("INSERT INTO MT_PAGES (ID, SITEID, %1, ISCHECKED) VALUES (NEXT VALUE FOR GEN_MT_PAGES_ID,"
                                      " :SITE, :PAGE, :CHECKED)").arg(column));
    Query update(transaction, "UPDATE MT_PAGES SET ISCHECKED = :CHECKED WHERE ID = :ID");
    Query remove(transaction, "DELETE FROM MT_PAGES WHERE ID = :ID");
    QHash<QString, bool> done;
    for (const ListedPage &page : pages) {
        if (page.value.isEmpty() || done.contains(page.value))
            continue;
        done.insert(page.value, true);
        const auto old = known.constFind(page.value);
        if (old == known.cend())
            insert.bind("SITE", m_project).bind("PAGE", page.value).bind("CHECKED", page.checked).execute();
        else if (old->checked != page.checked)
            update.bind("CHECKED", page.checked).bind("ID", old->id).execute();
        known.remove(page.value);
    }
    for (const Known &gone : known)
        remove.bind("ID", gone.id).execute();
}

void TmtDat::setPages(
    const QString &root, const QString &filter, const std::vector<ListedPage> &pages, const std::vector<ListedPage> &selections)
{
    SiteParams site = m_site;
    site.root = root.endsWith(u'/') ? root.chopped(1) : root;
    site.pagesFilter = filter;
    std::vector<ListedPage> below;
    for (const ListedPage &page : pages) {
        if (page.value.startsWith(site.root + u'/'))
            below.push_back({page.value.mid(site.root.size()), page.checked});
    }
    Transaction transaction(m_database);
    transaction.run([&] {
        writeSite(transaction, m_project, site);
        Query(transaction, "DELETE FROM MT_SELECTIONS WHERE SITEID = :SITE").bind("SITE", m_project).execute();
        Query insert(transaction,
            "INSERT INTO MT_SELECTIONS (ID, SITEID, PATH, CHECKED) VALUES (NEXT VALUE FOR GEN_MT_SELECTIONS_ID,"
            " :SITE, :PATH, :CHECKED)");
        for (const ListedPage &each : selections) {
            if (!each.value.isEmpty())
                insert.bind("SITE", m_project).bind("PATH", each.value).bind("CHECKED", each.checked).execute();
        }
        store(transaction, "FILENAME", below);
    });
    open(m_project);
}

void TmtDat::setCompetitors(const std::vector<ListedPage> &pages)
{
    Transaction transaction(m_database);
    transaction.run([&] { store(transaction, "URL", pages); });
    open(m_project);
}

} // namespace Headedit
