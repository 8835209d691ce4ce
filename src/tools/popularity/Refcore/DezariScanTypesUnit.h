#pragma once
// The link tool's five analyses and what they ask: codes, engines and sources, and a profile as scans and reports read it.
#include "JXSECmn/SeData.h"

namespace Refcore {

constexpr int toolLinks = -1658, toolRanks = -1660; // in the knowledge base

// What scans and tasks call the analyses.
enum TScanCode { scanMySite = -10001, scanCompetitors = -10002, scanLinkingPages = -10003, scanLinkTexts = -6001, scanLinkingSites = -6102 };
// What tabs, a page's ReportCode and the groups of profiles call them.
enum TTabCode { tabMySite = -10011, tabCompetitors = -10012, tabLinkingPages = -10013, tabLinkTexts = -6011, tabLinkingSites = -6112 };
constexpr TTabCode TabOfScan(TScanCode scan) { return TTabCode(scan - 10); }

constexpr bool IsCountScan(TScanCode scan) { return scan == scanMySite || scan == scanCompetitors; }
constexpr bool IsOfCompetitors(TScanCode scan) { return scan == scanCompetitors || scan == scanLinkingSites; }
int PhraseKindOf(TScanCode scan);   // ptOwnPage or ptLinkCompetitor
QString ReportIdOf(TScanCode scan); // "LK01"

// What may stand among a profile's engines besides search engines.
constexpr int sePageRank = -10240, seTrafficRank = -10299;
constexpr int seIndexHistoric = -11051, seIndexFresh = -11054, seWebmasterTools = -11059;
constexpr bool SeIsRank(int id) { return id == sePageRank || id == seTrafficRank; }
constexpr bool IsUrlApi(int id) { return id == seIndexHistoric || id == seIndexFresh || id == seWebmasterTools; }
QString SourceName(int id);
bool CanAskRank(int id);   // the knowledge base has rules for it
bool CanAskSource(int id); // there is a provider for it

// Counts as DEZARIRESULTCOUNT keeps them: those beyond 31 bits in thousands.
qint32 Int64to32(qint64 count);
qint64 Int32to64(qint32 stored);

enum TLinkTextScanPhase { ltspSE, ltspPage }; // engines and sources are asked; the pages that they have named are read

// ---- profiles: lines of name=value, with "SEsChecked", "URLsChecked" and "DBDomainFilter"

int DezariProjectId(const QString &projectUrl); // in SEDATA; adds a new one
JXSECmn::TProfileGroup ProfileGroupOf(int projectId, TScanCode scan);
QString GetProfileParam(const QStringList &profile, const QString &path); // "a\\b": b in the comma text that is the value of a
bool IsSiteMask(const QString &text); // what may stand in "DBDomainFilter" and in a filter: "forum.example.com", "*.example.com"
QStringList IgnoredSites(const QStringList &profile); // those masks
void SetProfileParam(QStringList &profile, const QString &name, const QString &value);
void NoteProfileChange(QStringList &profile); // now: the dashboard doesn't keep what it has shown of it

// The engines that can be chosen: those that answer link queries, and those switched on below the key "Dezari\SeDebug". Ascending.
QList<int> LinkEngineIds();
// Those of a profile's "SEsChecked" that are engines, ranks or sources, by id; its withdrawn engines only when it has no others, for their
// stored results. Their pictures are added to the list.
QList<JXSECmn::TJXSEDescription> GetSeIds3(const QString &checked, QList<QIcon> *images = nullptr);

// What a profile asks for. A value: scans, builders and dialogs each keep a copy.
struct TDezariScanRecord
{
    TScanCode ReportCode = scanMySite;
    int ProjectId = 0; // in SEDATA
    QString ProjectUrl{};
    QList<int> SeIds{}, PhraseIds{}; // ascending; the engines with ranks and sources, the project's pages or competitors
    // These are in the order of the ids. A phrase's Name is its path or address, its Text the user's description, its DisplayName
    // that or the readable name.
    QList<JXSECmn::TJXSEDescription> SeDescriptions{}, PhraseDescriptions{};
    QList<QIcon> SeImages{};       // of both
    QHash<int, int> PhraseMarks{}; // by id, of those that have one
    QStringList DomainFilter{};    // masks of linking domains that aren't shown
    bool IsWithdrawn = false;      // none of its engines can be asked any more

    bool HasReport() const;
    bool IsDataPresent() const { return !IsWithdrawn && HasReport(); } // there is something to ask, and somebody to answer
    QList<int> LinkSourceIds() const;   // SeIds without the ranks
    QString PhraseUrl(int index) const; // the whole address
    QString PhraseText(int index) const; // without scheme, as engines are asked
};

// Leaves out what doesn't exist any more. Main thread.
TDezariScanRecord ReadScanRecord(TScanCode scan, int projectId, const QString &projectUrl, const QStringList &profile);

} // namespace Refcore
