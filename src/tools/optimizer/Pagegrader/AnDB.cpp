/*
 * Reads and writes a project's pages and settings in the plugin's database. open has to come
 * first: it sets the project number that the queries by site use, along with the root and filter
 * of the local copies. A page's options travel through TPageRow::fields in both directions, so
 * page and save share one list of columns.
 */
#include "Pagegrader/AnDB.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"

namespace Pagegrader {

using platform::Query;
using platform::Transaction;

static const Pagelists::ListTable Selections{"SELECTIONS", "GEN_SELECTIONS_ID", "SITE_ID", "FPATH", "CHECKED"};

// Local copies and pages on the web share TPAGES; the last value picks the kind by IS_LOCAL.
static Pagelists::ListTable pagesTable(bool local)
{
    return {"TPAGES", "GEN_PAGES_ID", "SITE_ID", "FPAGE", "IS_CHECKED", "IS_LOCAL", local};
}

QString ReportFolder(int project)
{
    return platform::programFile("Reports") + QString("/Analyzer/%1/").arg(project);
}

// Bit i of the mask stands for Keywords[i]: mask 5 takes the first and the third, and a blank one
// is left out even if its bit is set.
QStringList TPageRow::keywords(int mask) const
{
    QStringList chosen;
    for (size_t i = 0; i < Keywords.size(); ++i) {
        if (const QString keyword = Keywords[i].trimmed(); mask >> i & 1 && !keyword.isEmpty())
            chosen += keyword;
    }
    return chosen;
}

TANDB::TANDB() : m_database(platform::openDatabase("Pagegrader.dll")) {}

void TANDB::open(int project)
{
    m_project = project;
    Transaction transaction(m_database, Transaction::Read);
    Query query(transaction, "SELECT FROOT, PAGESFILTER FROM SETTINGS WHERE SITE_ID = :SITE", project);
    const bool found = query.next();
    // A project without a SETTINGS row gets its home folder and the default patterns; a row with a
    // null filter still supplies its root.
    m_root = found ? query.text(0) : Pagelists::HomeFolder(project);
    m_filter = found && !query.isNull(1) ? query.text(1) : "*.html;*.htm;*.?html;*.?htm;*.asp?;*.php;*.jsp";
}

std::vector<TANDB::TListed> TANDB::checkedPages(bool local)
{
    Transaction transaction(m_database, Transaction::Read);
    std::vector<TListed> pages;
    for (Query query(transaction, "SELECT ID, FPAGE FROM TPAGES WHERE SITE_ID = :SITE AND IS_LOCAL = :LOCAL AND IS_CHECKED = 1",
                     m_project, local); query.next();)
        pages.push_back({query.integer(0), query.text(1)});
    // QString compares by character code, so "B.html" comes before "a.html".
    std::ranges::sort(pages, {}, &TListed::Page);
    return pages;
}

TPageRow TANDB::page(int id)
{
    Transaction transaction(m_database, Transaction::Read);
    Query query(transaction, "SELECT * FROM TPAGES WHERE ID = :ID", id);
    if (!query.next())
        throw Exception(tr("The page is no longer in the list."));
    TPageRow page;
    page.Id = id;
    page.Page = query.value("FPAGE").toString();
    // Each value is converted to the type of its member, and fields alone decides which columns
    // are taken from the row.
    page.fields([&]<class Value>(const char *column, Value &value) { value = query.value(column).value<Value>(); });
    return page;
}

// Taken by value because fields isn't const. The address isn't among the fields and stays as
// stored.
void TANDB::save(TPageRow page)
{
    QStringList columns;
    // arg replaces both marks, giving "KEYWORD1 = :KEYWORD1"; the second pass binds the values by
    // these names.
    page.fields([&](const char *column, const auto &) { columns += QString("%1 = :%1").arg(column); });
    Transaction transaction(m_database);
    transaction.run([&] {
        Query query(transaction, QString("UPDATE TPAGES SET %1 WHERE ID = :ID").arg(columns.join(", ")));
        page.fields([&](const char *column, const auto &value) { query.bind(QString(column), value); });
        query.bind("ID", page.Id).execute();
    });
}

Pagelists::PageList TANDB::list(bool local)
{
    Transaction transaction(m_database, Transaction::Read);
    if (!local)
        return {pagesTable(false).read(transaction, m_project)};
    return {pagesTable(true).read(transaction, m_project, m_root), m_root, m_filter, Selections.read(transaction, m_project)};
}

void TANDB::setList(bool local, const Pagelists::PageList &list)
{
    Transaction transaction(m_database);
    transaction.run([&] {
        if (!local)
            return pagesTable(false).store(transaction, m_project, list.pages);
        // COALESCE reuses the id of the project's row, so that row is updated; only a project
        // without one draws a new id.
        transaction.execute("UPDATE OR INSERT INTO SETTINGS (ID, SITE_ID, FROOT, PAGESFILTER) VALUES"
                            " (COALESCE((SELECT ID FROM SETTINGS WHERE SITE_ID = :SITE), NEXT VALUE FOR GEN_SETTINGS_ID), :SITE, :ROOT, :FILTER)",
                            m_project, list.root, list.filter);
        Selections.store(transaction, m_project, list.selections);
        // Gets the old root, still in m_root, beside the new one, so open must not run before
        // this.
        pagesTable(true).store(transaction, m_project, list.pages, m_root, list.root);
    });
    open(m_project);
}

// Local copies are left alone, as they are paths below the root and not addresses on a server.
void TANDB::followSite(const QString &siteUrl)
{
    Transaction transaction(m_database);
    transaction.run([&] { pagesTable(false).follow(transaction, m_project, siteUrl); });
}

std::optional<TDensityAreas> TANDB::densityAreas(int engine)
{
    Transaction transaction(m_database, Transaction::Read);
    Query query(transaction, "SELECT DENSITY_AREAS, DENS_MIN FROM DENSITYAREAS WHERE SITE_ID = :SITE AND SE = :SE", m_project, engine);
    if (!query.next())
        return {};
    return TDensityAreas{query.integer(0), query.real(1)};
}

void TANDB::setDensityAreas(int engine, const std::optional<TDensityAreas> &areas)
{
    Transaction transaction(m_database);
    transaction.run([&] {
        // Deleting first leaves one row at most for the engine. With no areas given that is the
        // whole job, and densityAreas then finds none.
        transaction.execute("DELETE FROM DENSITYAREAS WHERE SITE_ID = :SITE AND SE = :SE", m_project, engine);
        if (!areas)
            return;
        transaction.execute("INSERT INTO DENSITYAREAS VALUES (NEXT VALUE FOR GEN_DENSITYAREAS_ID, :SITE, :SE, :AREAS, :LEAST)",
                            m_project, engine, areas->Areas, areas->MinDensity);
    });
}

void TANDB::removeProject(int project)
{
    platform::execute(m_database, "EXECUTE PROCEDURE COLLECTGARBAGE_PROC (:SITE)", {{"SITE", project}});
}

} // namespace Pagegrader
