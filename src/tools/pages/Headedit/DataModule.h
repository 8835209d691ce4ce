#pragma once
// The pages that the user chose to work on, by project: his own and his competitors'. Main thread only.
#include "Pagelists/PageList.h"
#include <array>
#include <vector>

namespace Headedit {

struct PageRow
{
    int id = 0;
    QString fileName; // of an own page, below the root: "/about/index.html"
    QString url;      // of a competitor's one
    std::array<QString, 3> keywords;
    bool isTemplate = false; // has template regions
};

struct SiteParams
{
    QString root; // folder of the site's files
    QString pagesFilter = "*.html;*.htm;*.?html;*.?htm;*.asp;*.php";
    bool promptDWMode = true, dwMode = false;
};

using Pagelists::ListedPage;

class TmtDat
{
public:
    TmtDat();

    void open(int project); // 0: none
    int project() const { return m_project; }
    const std::vector<PageRow> &pages() const { return m_pages; }
    const std::vector<PageRow> &competitors() const { return m_competitors; }
    const SiteParams &site() const { return m_site; }
    QString pagesFolder() const; // which holds them all, also those of an imported list, whose site has no root

    void save(const PageRow &page); // its keywords and template mark
    void saveSite(const SiteParams &site);
    void removeCompetitor(int id);

    // The whole lists, with what isn't checked. Pages that stay keep their keywords; those that aren't listed any more go.
    std::vector<ListedPage> listedPages(bool competition);
    std::vector<ListedPage> selections();
    Pagelists::PageList list(bool competition);
    void setPages(const QString &root, const QString &filter, const std::vector<ListedPage> &pages,
        const std::vector<ListedPage> &selections);
    void setCompetitors(const std::vector<ListedPage> &pages);

private:
    std::vector<PageRow> read(platform::Transaction &transaction, bool competition) const;

    platform::Database m_database;
    int m_project = 0;
    std::vector<PageRow> m_pages, m_competitors;
    SiteParams m_site;
};

} // namespace Headedit
