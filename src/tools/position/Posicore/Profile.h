#pragma once
// A project's profile document: its keywords, competitors, engine locations and filters, and for each report the named profiles
// that choose among them. TProjectStore reads and changes the stored one.
//
//     store.ProfileChange([](TProfileDocument &document) {
//         TNamedProfile profile = document.EnsureProfile(repMySite);
//         profile.Keywords += document.PutKeyword({.Text = "green tea"});
//         document.PutProfile(repMySite, profile);
//     });
#include "JXSECmn/ResultKinds.h"
#include "Posicore/Filter.h"
#include "zqDataStore/uIdStore.h"
#include <QMap>
#include <optional>

namespace Posicore {

enum TReportCode {
    repMySite = -10111,
    repCompetitors = -10112,
    repScore = -6012,
    repIndexed = -7112,
    repCompetitorsIndexed = -7012,
    repSnippets = -8012
};

enum TToolId { toolRankings = -1659, toolIndexation = -1662, toolSnippets = -1664 }; // which engines are offered for a report
int ReportToPluginId(int report);
QString ReportName(int report); // "My rankings"
QString ReportKey(int report);  // of the registry; a project's id after it gives that of the page's settings

// Ids in the document, for those who work on it as an id store.
namespace field {
enum Root { ProjectId = -1, Keywords = -3, Competitors = -4, Locations = -10, Reports = -13, Filters = -14, NextIds = -18 };
enum Entry { Text = -6, Active = -7, Mark = -12, DisplayName = -15, Subdomains = -109, Mirrors = -110 };
enum Location { LocationEngine = 0, LocationText = 1, LocationCaption = 2, LocationHasResults = 5 };
enum Report { CurrentProfile = -8, NextProfile = -18 };
enum Profile { ChangeTime = -17, SelectedEngines = -101, SelectedKeywords = -102, SelectedCompetitors = -103, EngineWeights = -111, PositionWeights = -112 };
} // namespace field

struct TPhrase // a keyword, or a competitor's site
{
    int Id = 0; // 0: not in the document yet
    QString Text{};
    int Mark = -1; // its picture, see ImageToLocal()
    bool Active = true;
    // Competitors only.
    QString Name{};
    bool Subdomains = true;
    QStringList Mirrors{};

    const QString &Caption() const { return Name.isEmpty() ? Text : Name; }
    bool operator==(const TPhrase &) const = default;
};

struct TLocation // an engine as it answers from a place; its id stands wherever an engine's does
{
    int Id = 0; // 0: not in the document yet
    int Engine = 0;
    QString Text{}, Caption{};
    bool HasResults = false;
    bool operator==(const TLocation &) const = default;
};

using JXSECmn::TKindMask;
using enum JXSECmn::TSpecialResults;

struct TNamedProfile
{
    int Id = 0; // 0: not in the document yet
    QString Name{};
    QList<int> Engines{}; // below 0 engines, above locations
    QList<int> Keywords{}, Competitors{};

    bool ByPages = true; // the depth of a scan: so many result pages, else so many results
    int Pages = 3, Results = 30;
    bool FirstOnly = true;  // a site's best result alone counts, and ends the query
    bool Subdomains = true; // of the own site
    QStringList Mirrors{};  // further addresses of the own site

    int SpecialResults = srOrdinaryOnly;
    int CountedKinds = -1, MarkedKinds = -1; // as the user ticked them; ask SpecShow() and SpecImage()

    QMap<int, int> EngineWeights{}, PositionWeights{}; // empty: the built-in ones
    QString Formula{};                                 // the same
    bool CumulativeRanges = true;
    bool SnippetOption = false, SnippetDrawing = false;
    bool MonthlySearches = false, ShowVisits = false, StatisticsVisits = false, AnalyticsVisits = false;

    TKindMask SpecShow() const;  // the kinds that count in positions
    TKindMask SpecImage() const; // those that are marked with their picture
    int PagesPerQuery() const { return ByPages ? Pages : (Results + 9) / 10; } // for estimates
    bool operator==(const TNamedProfile &) const = default;
};

// Copies share the document; Clone() makes one to edit. Lists come in the order of their ids. Put…() adds what has no id yet and
// gives the id; fields that the structs don't know stay as they are. No id is ever used again: results are stored under them.
class TProfileDocument
{
public:
    explicit TProfileDocument(Ref<zqDataStore::IIdStore> root = zqDataStore::IdStore_Create());
    const Ref<zqDataStore::IIdStore> &Root() const { return m_root; }
    TProfileDocument Clone() const { return TProfileDocument(m_root->Clone()); }

    QList<TPhrase> Keywords() const;
    QList<TPhrase> Competitors() const;
    QList<TLocation> Locations() const;
    int PutKeyword(const TPhrase &keyword);
    int PutCompetitor(const TPhrase &competitor);
    int PutLocation(const TLocation &location);
    // Removes it from every named profile, too.
    void RemoveKeyword(int id);
    void RemoveLocation(int id);

    QList<TNamedProfile> Profiles(int report) const;
    std::optional<TNamedProfile> Profile(int report, int id) const;
    std::optional<TNamedProfile> CurrentProfile(int report) const; // the chosen one, else the first
    TNamedProfile EnsureProfile(int report);                       // the same; without any it adds "Profile1"
    int PutProfile(int report, const TNamedProfile &profile);
    void SetCurrentProfile(int report, int id);
    void RemoveProfile(int report, int id);

    void NoteChange(int selection, int id); // of a keyword or competitor: the reports of the profiles that have it change

    QList<TRankFilter> Filters() const; // the built-in ones, then the user's
    int PutFilter(const TRankFilter &filter);

    // Gives new keywords and competitors their ids, of at least the given number. Without it the document counts by itself; the
    // store sets it, because indexed pages and snippets are kept under these ids without their project.
    std::function<int(int least)> NewPhraseId;
    void KeepNextIds(); // before it is saved: id stores forget how far they have counted

private:
    int putPhrase(int list, TPhrase phrase);

    Ref<zqDataStore::IIdStore> m_root;
};

Ref<zqDataStore::IIdStore> Profile_Init(const Ref<zqDataStore::IIdStore> &document, int report); // the report's list of profiles
Ref<zqDataStore::IIdStore> Profile_Default(const Ref<zqDataStore::IIdStore> &profiles);          // none in an empty list
TNamedProfile ReadProfile(const Ref<zqDataStore::IIdStore> &stored);
void WriteProfile(const Ref<zqDataStore::IIdStore> &stored, const TNamedProfile &profile);

} // namespace Posicore
