/*
 * Loads one project's pages and site settings into memory and writes changes back to the database.
 * Opening a project fills two cached page lists and the site settings, which the getters in the
 * header hand out. Small edits update the row and the cache together, while replacing a whole list
 * writes it in a transaction and then opens the project again. The editing lists, with their
 * unchecked entries, are read from the database on request and aren't cached. Open a project
 * first, since the queries use its number.
 */
#include "Headedit/DataModule.h"
#include "zqFileCtrls/ShellTree.h"
#include <ranges>

namespace Headedit {

using platform::Query;
using platform::Transaction;

// Own pages and competitors share one table and one generator. The value column tells them apart:
// a row with a FILENAME belongs to the first list, one with a URL to the second.
static const Pagelists::ListTable OwnPages{"MT_PAGES", "GEN_MT_PAGES_ID", "SITEID", "FILENAME", "ISCHECKED"};
static const Pagelists::ListTable Competitors{"MT_PAGES", "GEN_MT_PAGES_ID", "SITEID", "URL", "ISCHECKED"};
static const Pagelists::ListTable Selections{"MT_SELECTIONS", "GEN_MT_SELECTIONS_ID", "SITEID", "PATH", "CHECKED"};

TmtDat::TmtDat() : m_database(platform::openDatabase("Headedit.dll")) {}

void TmtDat::open(int project)
{
    m_project = project;
    // The caches are emptied before the check for project 0, so closing a project leaves no rows
    // of the last one behind.
    m_site = {};
    m_pages.clear();
    m_competitors.clear();
    if (!project)
        return;
    Transaction transaction(m_database);
    m_pages = read(transaction, false);
    m_competitors = read(transaction, true);
    if (Query query(transaction, "SELECT ROOT, PAGESFILTER, PROMPTDWMODE, DWMODE FROM SITEPARAMS WHERE SITE_ID = :SITE", project); query.next()) {
        m_site.root = query.text(0);
        // A null filter in the database keeps the default patterns from SiteParams, while an empty
        // one replaces them.
        if (!query.isNull(1))
            m_site.pagesFilter = query.text(1);
        m_site.promptDWMode = query.boolean(2);
        m_site.dwMode = query.boolean(3);
        return;
    }
    // Reached only when the site has no SITEPARAMS row yet; the filter and both mode flags then
    // keep their defaults.
    m_site.root = Pagelists::HomeFolder(project);
}

QString TmtDat::pagesFolder() const
{
    if (!m_site.root.isEmpty())
        return m_site.root;
    zqFileCtrls::FolderMarks files;
    for (const PageRow &page : m_pages)
        files.insert(page.fileName, true);
    return files.commonRoot();
}

// Sorted here: the engine would move whole rows of the longest possible names.
std::vector<PageRow> TmtDat::read(Transaction &transaction, bool competition) const
{
    // The column picks the list as well as the sort key. In SQL the comparison with '' is also not
    // true for NULL, so rows without a value in that column are left out.
    const QString column = competition ? "URL" : "FILENAME";
    Query query(transaction, QString("SELECT ID, FILENAME, URL, KEYWORD1, KEYWORD2, KEYWORD3, TEMPLATE FROM MT_PAGES"
                                     " WHERE SITEID = :SITE AND ISCHECKED = 1 AND %1 <> ''")
                                 .arg(column),
                m_project);
    std::vector<PageRow> rows;
    while (query.next())
        rows.push_back(
            {query.integer(0), query.text(1), query.text(2), {query.text(3), query.text(4), query.text(5)}, query.boolean(6)});
    std::ranges::sort(rows, {}, competition ? &PageRow::url : &PageRow::fileName);
    return rows;
}

void TmtDat::save(const PageRow &page)
{
    platform::execute(m_database,
        "UPDATE MT_PAGES SET KEYWORD1 = :K1, KEYWORD2 = :K2, KEYWORD3 = :K3, TEMPLATE = :TEMPLATE WHERE ID = :ID",
        {{"K1", page.keywords[0].left(80)}, {"K2", page.keywords[1].left(80)}, {"K3", page.keywords[2].left(80)},
            {"TEMPLATE", int(page.isTemplate)}, {"ID", page.id}});
    // Both caches are searched without stopping at the first hit, because a row with a file name
    // and a URL is in both.
    for (auto rows : {&m_pages, &m_competitors}) {
        if (const auto found = std::ranges::find(*rows, page.id, &PageRow::id); found != rows->end())
            *found = page;
    }
}

static void writeSite(Transaction &transaction, int project, const SiteParams &site)
{
    // MATCHING (ID) needs the ID of the site's existing row, which the inner SELECT looks up. If
    // the site has row 3, COALESCE gives 3 and that row is updated; if it has none, the generator
    // gives a new number and a row is inserted.
    transaction.execute("UPDATE OR INSERT INTO SITEPARAMS (ID, SITE_ID, ROOT, PAGESFILTER, PROMPTDWMODE, DWMODE) VALUES"
                        " (COALESCE((SELECT FIRST 1 ID FROM SITEPARAMS WHERE SITE_ID = :SITE), NEXT VALUE FOR GEN_SITEPARAMS_ID),"
                        " :SITE, :ROOT, :FILTER, :PROMPT, :MODE) MATCHING (ID)",
                        project, site.root, site.pagesFilter, site.promptDWMode, site.dwMode);
}

void TmtDat::saveSite(const SiteParams &site)
{
    Transaction transaction(m_database);
    transaction.run([&] { writeSite(transaction, m_project, site); });
    // Assigned after the write, so an exception from it leaves the cached settings as they were.
    m_site = site;
}

void TmtDat::removeCompetitor(int id)
{
    // The URL condition keeps a row that is only an own page from being deleted through this
    // method.
    platform::execute(m_database, "DELETE FROM MT_PAGES WHERE ID = :ID AND URL <> ''", {{"ID", id}});
    std::erase_if(m_competitors, [id](const PageRow &page) { return page.id == id; });
}

std::vector<ListedPage> TmtDat::listedPages(bool competition)
{
    Transaction transaction(m_database, Transaction::Read);
    return competition ? Competitors.read(transaction, m_project) : OwnPages.read(transaction, m_project, m_site.root);
}

std::vector<ListedPage> TmtDat::selections()
{
    Transaction transaction(m_database, Transaction::Read);
    return Selections.read(transaction, m_project);
}

Pagelists::PageList TmtDat::list(bool competition)
{
    if (!competition)
        return {listedPages(false), m_site.root, m_site.pagesFilter, selections()};
    Pagelists::PageList list{listedPages(true)};
    for (ListedPage &page : list.pages) {
        if (!page.value.contains("://"))
            page.value.prepend("http://");
    }
    return list;
}

void TmtDat::setPages(
    const QString &root, const QString &filter, const std::vector<ListedPage> &pages, const std::vector<ListedPage> &selections)
{
    // Starts from the current settings so that both mode flags survive; only the root and filter
    // are replaced.
    SiteParams site = m_site;
    site.root = root.endsWith(u'/') ? root.chopped(1) : root;
    site.pagesFilter = filter;
    Transaction transaction(m_database);
    transaction.run([&] {
        writeSite(transaction, m_project, site);
        Selections.store(transaction, m_project, selections);
        // Needs the old root as well as the new one, so m_site must stay untouched until open()
        // reads it again below.
        OwnPages.store(transaction, m_project, pages, m_site.root, site.root);
    });
    open(m_project);
}

void TmtDat::setCompetitors(const std::vector<ListedPage> &pages)
{
    Transaction transaction(m_database);
    transaction.run([&] { Competitors.store(transaction, m_project, pages); });
    open(m_project);
}

} // namespace Headedit
