#pragma once
// The pages that the user chose to work on, by project: his own and his competitors'. Main thread only.
#include "platform/Database.h"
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

class TmtDat
{
public:
    TmtDat();

    void open(int project); // 0: none
    const std::vector<PageRow> &pages() const { return m_pages; }
    const std::vector<PageRow> &competitors() const { return m_competitors; }
    const SiteParams &site() const { return m_site; }

    void save(const PageRow &page); // its keywords and template mark
    void saveSite(const SiteParams &site);
    void removeCompetitor(int id);

private:
    platform::Database m_database;
    int m_project = 0;
    std::vector<PageRow> m_pages, m_competitors;
    SiteParams m_site;
};

} // namespace Headedit
