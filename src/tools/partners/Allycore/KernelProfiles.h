#pragma once
// Search profiles, what they have found, and the filters of the list. Any thread.
#include "JXSEJobCmn/Records.h"
#include "JXSEPhrases/Phrases.h"
#include <set>

namespace Allycore {

enum TSearchType { stUnsaved = 0, stKeywords = 1, stCompetitors = 2, stBoth = 3 }; // two bits

struct TNamedRow // a profile or filter in its selector
{
    int Id = 0;
    QString Name{};
    int Image = -1;
    bool Shipped = false;
};

// ---- profiles

struct TSearchProfile
{
    int Id = 0, ProjectId = 0;
    QString Name{};
    int SearchType = stUnsaved;
    int ScanDepth = 2, Filtering = 2; // 1 minimal to 3 maximal
    QString Masks{};                  // of the domains that it passes over
    bool GetPR = true, GetTR = true;
    QList<int> Engines{};
    // All of the project, its own checked. The project's own site isn't among the competitors, though every profile looks for it.
    JXSEPhrases::TPhrases Keywords{}, Competitors{};
};
int DepthToResultCount(int scanDepth); // asked of an engine for a keyword
int DepthToSiteLimit(int filtering);   // listed of each kind of search

QList<TNamedRow> ReadProfilesList(int projectId);
int CreateProfile(const QString &name, int projectId, int image);
void RenameProfile(const QString &oldName, const QString &newName, int projectId, int image);
void DeleteProfile(const QString &name, int projectId);
int SaveProfileAs(const QString &sourceName, const QString &newName, int image, int projectId);
void DeleteUnsavedProfiles(int projectId);

std::optional<TSearchProfile> LoadProfile(int projectId, const QString &name);
void SaveProfile(const TSearchProfile &profile); // adds, changes and deletes the project's phrases by their State
JXSEPhrases::TPhrase OwnCompetitor(int projectId); // with the address that the project has now

bool ProjectHasProfile(int projectId);
bool IsProfileValid(int projectId, const QString &name); // has an engine, and phrases for each of its modes
struct TProfileInfo // as texts, an item a line
{
    QString Summary{}, Engines{}, Keywords{}, Competitors{}, Parameters{}, Masks{};
};
std::optional<TProfileInfo> GetProfileInfo(int projectId, const QString &name);

// One mode of a profile: each phrase is asked of each engine.
struct TSearchPlan
{
    QList<int> Engines{};
    JXSEPhrases::TPhrases Phrases{};
};
TSearchPlan PlanOf(const TSearchProfile &profile, TSearchType mode); // empty when the profile hasn't that mode

using TSearchProgressMap = QMap<QString, QMap<QString, JXSEJobCmn::TSETaskState>>; // by phrase and name of the engine
TSearchProgressMap PrepareSearchProgressMap(const TSearchProfile &profile);

// ---- results

bool IsResultForProfile(int projectId, const QString &name); // it has found a site that nobody has reviewed
QStringList GetFindedDomainsForProfile(int projectId, const QString &name);
QStringList GetDomainsWithoutMeta(int projectId, const QString &name); // of those, the ones to be reviewed whose home page is unread

struct TScoreRow
{
    QString Keyword;
    int Engine, Score;
    QString Url;
};
QList<TScoreRow> GetSeScoreReport(int profileId, const QString &domain); // by keyword, the best first
std::map<QString, std::set<QString>> GetLinkingReport(int projectId, const QString &domain); // the competitors that each page names

// ---- filters

struct TViewFilter
{
    int Id = 0; // 0: not stored yet
    QString Name{};
    int Image = -1;
    int SearchType = stBoth;
    int LinksNumber = 1; // competitors that a site has to name at least
    bool CountOwnSite = false, Include = false, Exclude = false;
    QString MaskInclude{}, MaskExclude{};
};
QList<TNamedRow> ReadFiltersList(int projectId); // the shipped ones first
std::optional<TViewFilter> LoadFilter(int projectId, const QString &name);
int SaveFilter(int projectId, const TViewFilter &filter); // gives its id
void DeleteFilter(int projectId, int filterId);

} // namespace Allycore
