#pragma once
// What the submission tool keeps for a project, and what follows from it: which data are missing, which pages may go out.
#include "Announcetask/Engines.h"
#include "Announcetask/History.h"
#include "Announcetask/Sub_common.h"
#include "Pagelists/PageList.h"
#include "core/Sites.h"

namespace Announcetask {

std::shared_ptr<platform::Database> SubmissionDatabase(); // shared while anybody holds it

struct TSite
{
    TSite() = default;
    explicit TSite(const core::ISiteGeneric &project);
    int Id = -1;
    QString Url;
    bool IsDemo = false;
};

struct TSiteSettings
{
    QHash<QString, QString> Info{}; // by GeneralInfoNames
    TPageDetails Home{};            // for when only that is submitted
    bool OnlyMain = false;
    QStringList CheckedEngine{}; // also those that the engine data lack for a while
    QStringList ClosedNodes{}; // of the tree of directories
    int ReportFilterId = -4;
    bool ShowGroups = true;

    bool Chooses(const TSubData &engine) const { return engine.CanBeChosen() && CheckedEngine.contains(engine.SENAME); }
};

struct TPage
{
    int Id = 0; // 0: the home page of the settings
    TPagePath Path{};
    QString Address{};
    TPageDetails Details{};
};

// What the user has set in place of an engine's own rules.
struct TEngineSettings
{
    std::optional<bool> OnlyMain{}, CanResubmit{};
    std::optional<int> MaxVal{}, ResubmitVal{};
};

struct TRules
{
    bool OnlyMain = false, CanResubmit = true;
    int MaxVal = 0;      // pages a day
    int ResubmitVal = 0; // days; 0 lifts both limits
};
TRules DefaultRules(const TSubData &engine); // throws for a rule that is no number

struct TEngineSubmitState
{
    TDateTime LastDate = 0;
    int Pages = 0, Pending = 0, Today = 0, Ok = 0, Failed = 0;
    QList<TPage> Ready{}; // what a run that starts now sends
};

struct TMissingData
{
    bool General = false, Details = false;
    QList<TPage> Pages{}; // of the list, which lack details
    explicit operator bool() const { return General || Details; }
};

// Read at once and written through. A failed write throws and changes nothing. It belongs to one thread.
class TProjectData
{
public:
    explicit TProjectData(const TSite &site);
    const TSite Site;
    const QString HomeUrl;

    const TSiteSettings &Settings() const { return m_settings; }
    void WriteSiteSetting(const std::function<void(TSiteSettings &)> &change);

    const QList<TPage> &Pages() const { return m_pages; } // the checked ones, or else the home page
    const TPage *ListedHomePage() const; // also where the site has moved to https or "www."; none if only the home page is submitted
    void EnsureHomePage();
    void WritePageDetails(const QList<TPage> &pages);
    Pagelists::ListedPages ReadPageList() const; // all, with their whole addresses
    QStringList ImportPageList(const Pagelists::ListedPages &pages); // gives those that it has refused: they belong to other sites

    TRules RulesOf(const TSubData &engine) const;
    void WriteEngineSetting(const QStringList &engines, const TEngineSettings &changes);
    void ResetEngineRules(const QStringList &engines);

    TCliHistory &History() const; // read when it is first needed
    void ForgetHistory() { m_history.reset(); }

    QStringList RequiredDetails(const TEngineData &engines) const; // those of KeyWords that a chosen engine takes
    TMissingData FindMissingData(const TEngineData &engines) const;
    QString Obstacle(const TEngineData &engines) const; // why a run can't start; empty when it can
    TEngineSubmitState GetEngineSubmitState(const TSubData &engine) const;

private:
    void readPages();
    void readRules();

    const std::shared_ptr<platform::Database> m_database;
    TSiteSettings m_settings;
    QList<TPage> m_pages;
    QHash<QString, TEngineSettings> m_rules;
    mutable std::unique_ptr<TCliHistory> m_history;
};

QHash<int, QHash<QString, QString>> ReadGeneralInfos(); // of the projects that have any
void RemoveProjectData(int project);                    // with its kept answers

} // namespace Announcetask
