#pragma once
// The run that all reports share: ask the engine, load the user's page and then its competitors, analyse, write the report and
// enter it in its archive. A stopped run leaves nothing behind.
#include "Gradecommon/AnCache.h"
#include "Gradecore/EngineQuery.h"
#include "Gradecore/Fetching.h"
#include "Gradecore/SeData.h"
#include <deque>

namespace Gradecore {

struct TReportKind
{
    QString Stream, ArchiveFile, TemplateFile, ConfigFile; // "DensityReports", "….rpa", "DensityRep.html", "rdReports.cfg"
};

class TCompareThread : public TCustomJob
{
public:
    QString PageUrl;    // or the path of a local page
    bool LocalPage = false;
    QString StoredPage; // what the archive files the report under
    QStringList KeywordList;
    TSearchEngine Engine;
    QString CompetitorUrl; // this, or ranks, or neither
    QList<int> Ranks;      // of the pages to compare with, from 1 to 10
    QString ReportsFolder; // with its slash

    // On the main thread, before OnDestroy.
    std::function<void(int percent)> OnProgress;
    std::function<void()> OnAnalysing; // all is loaded
    std::function<void(const QString &file)> OnReportReady;

protected:
    explicit TCompareThread(TReportKind kind);

    virtual bool ShowsOwnRank() const { return false; } // the engine is asked also without Ranks
    // First for the user's page, then, if that is there, for all others. Here: the pages alone, with a Step() for each.
    virtual void Load(const std::vector<TPageSource *> &pages);
    virtual void Analyse() = 0; // when the user's page is there, as FillReport(). Has one Step() for each of LoadedPages()
    virtual void FillReport(Gradecommon::TWideTemplateParser &parser) = 0; // its settings and the frame's variables are there
    virtual QString ReportTitle() const = 0;                               // plain text

    struct TCompetitor
    {
        TPageSource *Page; // may be the user's own, or have an error
        int Rank;          // 0: CompetitorUrl
    };
    TPageSource &UserPage() { return m_pages.front(); }
    std::vector<TPageSource *> LoadedPages(); // those without an error, each once; the user's is the first
    const std::vector<TCompetitor> &Competitors(int keyword) const { return m_competitors.at(size_t(keyword)); } // 0 always exists
    const TEngineAnswer &EngineResults(int keyword) const { return m_results.at(size_t(keyword)); }
    QString EngineCaption() const { return Engine.IsGeneral() ? QString() : Engine.Name; }
    QString RankText() const; // "1,3"

    // Has the template's @noCompetitors@ tell that the engine failed, or that the ranks asked for gave no page.
    void ShowNoCompetitors(Gradecommon::TWideTemplateParser &parser, int keyword) const;
    void Step(); // any thread

    Gradecommon::TAnCache Cache; // with its user parameters; for the job's own thread

private:
    void Execute() final;
    void checkFiles() const;
    void queryTopResults();
    void warnOfUnread();
    std::vector<TPageSource *> chooseCompetitors();
    void writeReport();
    void beginPhase(int lastPercent, qsizetype steps);
    QString templateFile() const;
    QString configFile() const;

    const TReportKind m_kind;
    std::deque<TPageSource> m_pages;
    std::vector<TEngineAnswer> m_results;
    std::vector<std::vector<TCompetitor>> m_competitors;
    int m_phaseBegin = 0, m_phaseEnd = 0, m_phaseSteps = 1;
    std::atomic<int> m_stepsDone = 0;
};

} // namespace Gradecore
