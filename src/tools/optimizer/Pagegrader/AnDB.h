#pragma once
// What the analyser keeps of a project. Every change is stored at once, wholly or not at all; a failure throws.
#include "Pagelists/KeywordFields.h"
#include "Pagelists/PageList.h"

namespace Pagegrader {

inline const QString PluginName = QStringLiteral("Optimization");
constexpr int LongestKeyword = 1200;

enum TCompareType { ctNone, ctCompetitor, ctRanked };

struct TComparison
{
    int Type = ctNone;
    QString Competitors; // one a line, the latest first
};

// Engines are places in the rule base's list. Masks are written with one more bit above their last.
struct TPageRow
{
    int Id = 0;
    QString Page; // an address, or a path below the root
    Pagelists::Keywords Keywords;
    QString KeywordList;

    int AdviceKeywords = 1, AdviceEngine = 0, AdviceRanks = 1;
    TComparison AdviceComparison;
    bool OffPage = false, Theme = true;

    int DensityLengths = 15, DensityEngine = 0, DensityRank = 0; // 0 is the first rank
    TComparison DensityComparison;

    int ViewEngine = 0;
    bool Highlight = true, ExactPhrase = true;

    QStringList keywords(int mask = ~0) const; // trimmed, without the empty ones
    void fields(auto &&field)
    {
        field("KEYWORD1", Keywords[0]);
        field("KEYWORD2", Keywords[1]);
        field("KEYWORD3", Keywords[2]);
        field("KWRD_LST", KeywordList);
        field("OKWRD_BITMASK", AdviceKeywords);
        field("OSEARCH_ENGINE", AdviceEngine);
        field("OCOMPARE_TYPE", AdviceComparison.Type);
        field("OCOMPETITORS_LST", AdviceComparison.Competitors);
        field("OLEADERS_BITMASK", AdviceRanks);
        field("OANALYZE_OFFTHEPAGE", OffPage);
        field("OANALYZE_THEME", Theme);
        field("DWORD_BITMASK", DensityLengths);
        field("DSEARCH_ENGINE", DensityEngine);
        field("DCOMPARE_TYPE", DensityComparison.Type);
        field("DCOMPETITORS_LST", DensityComparison.Competitors);
        field("DLEADER", DensityRank);
        field("SSEARCH_ENGINE", ViewEngine);
        field("SHIGHLIGHT_KEYWORDS", Highlight);
        field("SEXACT_PHRASE", ExactPhrase);
    }
};

struct TDensityAreas
{
    int Areas = 0;
    double MinDensity = 0;
    bool operator==(const TDensityAreas &) const = default;
};

class TANDB
{
public:
    TANDB();

    void open(int project);
    int project() const { return m_project; }
    const QString &root() const { return m_root; } // of the local copies

    struct TListed
    {
        int Id;
        QString Page;
    };
    std::vector<TListed> checkedPages(bool local); // sorted
    TPageRow page(int id);
    void save(TPageRow page);

    // The list, with the pages that aren't checked. Those that stay keep their keywords and settings.
    Pagelists::PageList list(bool local);
    void setList(bool local, const Pagelists::PageList &list);
    void followSite(const QString &siteUrl); // to the server that it has moved to

    std::optional<TDensityAreas> densityAreas(int engine); // none: the engine's defaults
    void setDensityAreas(int engine, const std::optional<TDensityAreas> &areas);

    void removeProject(int project);

private:
    platform::Database m_database;
    int m_project = 0;
    QString m_root, m_filter;
};

QString ReportFolder(int project); // with its slash

} // namespace Pagegrader
