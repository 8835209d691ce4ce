#pragma once
// One audited project, while the window or the scheduled task works on it.
//
//     TSite site(behavior, TPropertyContainer::Of(*project));
//     site.Open();                       // → behavior.SessionLoaded()
//     site.StartScan(TScanMode::New);    // → behavior.ScanEnded()
//     show(site.Counts(), site.Storage().GetProblemPages());
//     site.Close(true, [](bool saved) { … });
//
// It belongs to the main thread, and does what takes long in jobs. What is const may also be called by these.
#include "core/Coreinst.h"
#include "core/Jobs.h"
#include "radovoz/scan/OrphanSearch.h"
#include "radovoz/scan/AuditCounts.h"
#include "radovoz/Behavior.h"
#include "radovoz/Configurator.h"
#include "radovoz/Datas.h"
#include "radovoz/window/SiteTree.h"
#include <QElapsedTimer>
#include <QSet>

namespace platform {
class CookieJar;
}

namespace radovoz {

class TScanRun;
using zqBase::TBaseThread;

struct TScanRow
{
    int ID;
    TPageImage Image;
    QString URL, CondPhrase, ContentTypeS, Title;
    bool IsError;
};

struct TScanProgress
{
    TAuditCounts counts{};  // a moment old
    int checkedNow = 0;     // in this run
    bool isOffline = false; // no other site is found
    QList<TScanRow> rows{}; // that are new or have changed, each once
    enum TStep { Checking, SearchingOrphans, Finishing } step = Checking;
};

class TSite
{
public:
    // Reads nothing. Throws for an address that can't be scanned. The behaviour outlives it.
    TSite(TSiteBehavior &behavior, const TPropertyContainer &project);
    ~TSite(); // stops its work and waits for it; what is not saved is lost

    const int SiteID;
    const QString InitialURL;
    TConfig &Config() { return m_config; }
    const TConfig &Config() const { return m_config; }
    IScanner &Scanner() const { return *m_scanner; }
    void ShowMessage(const core::LogText &text, int kind) const { m_behavior.ShowMessage(text, kind); }
    void Alarm(const core::LogText &text) const { m_behavior.Alarm(text); }
    // An address as people read it: decoded, and within the site without its beginning unless "Show Full Path" is on.
    QString URLPresentation(const QString &url) const;

    TActivity Activity() const { return m_activity; }
    void Open(); // reads the options and the last saved scan
    bool IsOpen() const { return m_isOpen; }
    // Stops its work; then saves what is modified, if wanted. Forms that are not to be kept go. Not saved: the reason was logged.
    void Close(bool save, std::function<void(bool saved)> done);
    // After Close: frees its pages in a job, which for a large site would hold up the destructor. It isn't open any more.
    void Release(std::function<void()> done);
    // Other long work, as building reports. False: the site is busy. What `work` throws is logged; `done` follows in any case,
    // on the main thread, with the site idle.
    bool Run(TActivity activity, std::function<void(TBaseThread &)> work, std::function<void(bool succeeded)> done);
    void Stop(); // a scan, or Reporting; returns at once

    // All that follows needs the site open. While it isn't idle or Reporting, its pages may be locked for long.
    const IRadovozStorage &Storage() const { return *m_storage; }
    TDatas &Datas() const { return *m_datas; }
    TAuditCounts Counts() const;
    bool IsUnread() const; // no page was loaded
    QString Notice() const; // what the results lack, for everybody who reads them; mostly empty
    TScanInfo ScanInfo() const; // of the last scan; while one runs, its seconds go on
    TOrphans Orphans() const;

    // False: the site is busy. Throws, with nothing changed, when the options don't allow a scan. A completed scan is saved.
    bool StartScan(TScanMode mode);
    TScanProgress TakeProgress(); // for a timer; never waits for the crawler
    bool IsPartial() const; // the scan of the whole site didn't reach its end
    bool CanContinueScan() const { return goesOnWith(*m_config.Options()); }
    bool Modified() const { return m_modified; }
    bool StopPressed() const { return m_stopped; } // the last scan of this session didn't end
    void SaveSession(); // at once, on the caller's thread; throws

    // Reads the options again, as after the options dialog or TConfig::SaveLocalScanOptions(); stored pages are judged anew if
    // need be. The settings pages are followed without it.
    void OptionsChanged();

    // For TScanMode::Selected.
    void MarkForRescan(int page) { m_marks += page; }
    void UnmarkForRescan(int page) { m_marks -= page; }
    bool IsMarkedForRescan(int page) const { return m_marks.contains(page); }
    bool NoPagesMarked() const { return m_marks.isEmpty(); }

    // While it is idle.
    QList<TFormData> FormsOf(int page) const;
    bool HasNewForms() const; // a page with forms has none that was filled in
    std::optional<int> AddForm(int page, const TFormSubmission &submission); // its result's page, marked for rescan; none: a duplicate
    void SetFormKept(int id, bool keep);
    void DeleteForm(int id);

    // Walks the folders at the end of a scan that asks for it and has reached the whole site; on the scan's thread.
    std::function<decltype(SearchOrphanedFiles)> SearchOrphans = SearchOrphanedFiles;

private:
    friend class TScanRun;
    using Token = std::shared_ptr<void>; // the activity ends when the last copy goes
    Token begin(TActivity activity, std::function<void()> done);
    void end(const std::function<void()> &done);
    bool attempt(const std::function<void()> &work) const; // logs what it throws
    std::optional<QString> loadOptions(); // why not
    void loadSession();
    QList<TFormData> readSession();
    void returnToSaved();
    QDateTime olderScan() const;
    bool goesOnWith(const TAuditOptions &options) const;
    bool needsRecount() const;
    void recount();
    void findHome();
    bool dropUnkeptForms(); // these two: whether there were any
    bool deleteLinksWithoutForm();
    void markWaitingForms();
    void settingsChanged();

    TSiteBehavior &m_behavior;
    const Ref<core::IJobManager> m_jobs;
    std::unique_ptr<TDatas> m_datas;
    TConfig m_config;
    const Ref<IScanner> m_scanner;
    const std::shared_ptr<platform::CookieJar> m_cookies;
    std::unique_ptr<TRadovozStorage> m_storage;
    TForms m_forms;
    QSet<int> m_refused; // log-ins that the site has refused since the last new scan; for the scan alone

    mutable std::mutex m_guard; // of the next eight
    QString m_home; // before the short addresses: the folder of the initial URL, on the server that has most of the pages
    TScanInfo m_scan;
    QDateTime m_older; // see TScanState
    QString m_doubt; // likewise
    QElapsedTimer m_clock; // valid while a scan runs
    TOrphans m_orphans;
    std::optional<QSet<QString>> m_named; // the files that the pages of this scan name; none: unknown, or not wanted
    bool m_isPartial = false;
    std::shared_ptr<const TAuditOptions> m_begunWith; // of a partial scan; none: it can't go on. The reference follows rules that change

    std::atomic<bool> m_modified = false, m_stopped = false;
    std::atomic<bool> m_savedIsOwn = true; // else it is of the address that the project had before

    TActivity m_activity = TActivity::Idle;
    core::JobGroup m_group = 0; // of the present activity
    std::shared_ptr<TScanRun> m_run;
    bool m_isOpen = false, m_optionsWait = false;
    std::function<void()> m_close; // waits for the end of the activity
    QSet<int> m_marks;
    const std::shared_ptr<TSite *> m_self = std::make_shared<TSite *>(this); // for what is posted
    core::Subscription m_auditSettings, m_hostSettings;
};

} // namespace radovoz
