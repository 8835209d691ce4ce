#pragma once
// The views of the keyword tool, and what a project's user has chosen for them.
#include <QString>
#include <array>

namespace Termcore {

inline const QString PluginName = QStringLiteral("Keywords");

enum TView { vwSuggestions = 11, vwSpy = 12, vwPomvia = 13, vwAnalytics = 14, vwSummary = 21, vwDetails = 22, vwPpc = 31 };
constexpr bool FindsKeywords(TView view) { return view < vwSummary; }
QString ViewName(TView view); // "vxs": the beginning of what it stores

enum TEngine { seGoogle = -1604, seYahoo = -1381, seLinks = -11107, seTrafficRank = -10299 };
enum TTool { toolRankings = -1659, toolLinks = -1658 }; // kinds of queries
enum TQueryMode { qmPlain = 0, qmLinkCount = 1, qmTitles = 3, qmExact = 4 };

enum TVisitsSource { vsNone, vsPomvia, vsAnalytics };
enum TSourceStatus { stFetched = 0, stNoAccess = 1, stNotFound = 2, stBelowMinimum = 8, stNoData = 9 }; // Pomvia knows 0, 2 and 8
enum TMatch { maExact, maPhrase, maBroad };

inline constexpr std::array KeywordCounts{500, 1000, 1500, 2000, 3000, 5000, 7000, 10000};
constexpr int SlotCount = 10; // natural results that can be looked at as competitors

struct TSourceOptions // of the suggestions from a statistics tool
{
    bool Rankings = false;
    int Count = 0;     // index in KeywordCounts
    int MinVisits = 4; // a keyword needs more
    int Status = stFetched; // of the last fetch
    bool operator==(const TSourceOptions &) const = default;
};

// Countries, languages and currencies are ids of TEstimatorLists; one that it lacks stands for the default.
struct TOptions
{
    bool Visits = true;
    TVisitsSource VisitsSource = vsNone; // none chosen: the one that the project has

    // The summary.
    bool Searches = true, Kei = true, Rankings = true, Pages = true, Titles = true, ExactMatch = false;
    int Country = 0;
    int VisitsCount = 0; // index in KeywordCounts

    // The competitors.
    std::array<bool, SlotCount> Slots{false, false, true, true, true};
    bool DetailsSearches = true, Links = true, TrafficRank = true;
    int DetailsEngine = seGoogle, DetailsCountry = 0;

    TSourceOptions Pomvia{}, Analytics{};
    TSourceOptions &Source(TVisitsSource source) { return source == vsPomvia ? Pomvia : Analytics; }
    const TSourceOptions &Source(TVisitsSource source) const { return source == vsPomvia ? Pomvia : Analytics; }

    // Paid clicks.
    bool PpcSearches = true, Cpc = true, DailyClicks = true, DailyCost = true, PpcCompetition = true, AdPosition = true;
    TMatch Match = maExact;
    int Currency = 0, PpcLanguage = 0, PpcCountry = 0;

    std::array<bool, 4> CheckedOnlyByView{};
    bool &CheckedOnly(TView view);
    bool CheckedOnly(TView view) const { return TOptions(*this).CheckedOnly(view); }

    // The stored form: 100 digits, each option at its place. What is too short to be one gives the defaults.
    static TOptions FromText(const QString &text);
    QString ToText() const;
    bool operator==(const TOptions &) const = default;
};

} // namespace Termcore
