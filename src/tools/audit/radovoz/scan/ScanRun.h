#pragma once
// One scan of a site from its start to its end, the same for window and task: what the audit does on the crawler's events.
#include "radovoz/Site.h"
#include "radovoz/scan/PageRules.h"
#include "scanner/uScannerHandler.h"

namespace radovoz {

class TScanRun : public scanner::TBaseScannerHandler, public scanner::TBaseAnalyseContextHandler, public std::enable_shared_from_this<TScanRun>
{
public:
    // The main thread. Throws for options that allow no scan.
    TScanRun(TSite &site, TScanMode mode, const QSet<int> &marked);
    void Start(TSite::Token token, core::JobGroup group);
    void Stop();
    TScanProgress TakeProgress();
    void Detach(); // after its end
    const TScanOutcome &Outcome() const { return m_outcome; }

private:
    void OnContinue(IScanner &) override;
    void OnControlJobBeforeRun(IScanner &, TBaseThread &) override;
    void OnControlJobTimeCount(IScanner &, TBaseThread &) override;
    void OnControlJobEnded(IScanner &, TBaseThread &thread) override;
    void OnControlJobAfterRun(IScanner &, TBaseThread &thread) override;
    void OnAddPagesToScan(IScanner &, QList<int> &pages, int foundOn) override;
    void OnBeforeLoadExecute(IScanner &, scanner::TLoadRequest &request, bool &) override;
    void OnFinishJob(IScanner &, int page, TBaseThread &thread) override;

    void OnIsContentAnalysable(IScanner &, int page, bool &analysable) override;
    void OnScanDeepLimit(IScanner &, int page, bool &stop) override { stop = !m_chosen.contains(page); }
    void OnScanLinksLimit(IScanner &, int page, bool &stop) override { stop = !m_chosen.contains(page); }
    void OnFinishAnalysingContent(IScanner &, int page, scanner::TExcode excode, const scanner::TLoadResult &) override;

    void prepare();
    void attempt(const std::function<void()> &work);
    void requeue(const QList<int> &pages, Crawlopsintf::TCheckState state);
    bool mayAskOtherSite(int page);
    void noteOtherSite(const Crawlopsintf::TPage &page);
    void scanAgain(const QList<int> &pages, TBaseThread &thread);
    void logIn(TBaseThread &thread);
    void readBehindForms(TBaseThread &thread);
    void scanUnaskedPages(TBaseThread &thread);
    void rescanBadPages(TBaseThread &thread);
    void bePatient(const Fetchmgr::HttpHead &refusal);
    void waitForServers(const TBaseThread &thread) const;
    Fetchmgr::TLoadResult visit(const QString &url, const std::shared_ptr<platform::CookieJar> &cookies, TBaseThread &thread,
                                const TFormData *form = nullptr) const;
    std::optional<TPage> startPage() const;
    bool leadsOn(const std::optional<TPage> &page) const; // to others of the site than the start page
    void leaveUnanswered(TBaseThread &thread);
    void findNotice(TBaseThread &thread);
    void findEndlessRedirects(TBaseThread &thread);
    void leaveRefused();
    void leaveOtherSites();
    void judge(bool isStopped);
    void searchOrphans(TBaseThread &thread);
    void dropLinkedOrphans();
    QString whereStartLeads() const;
    void warnOfCertificate();
    void noteNamedFiles(const TPage &page, const QByteArray &body);
    bool hasLostPages() const;
    void warnOfLostPages();
    void doubt(const QString &text, const QString &reason = {});
    void finish();
    void keep();
    bool isWhole() const { return m_outcome.mode == TScanMode::New || m_outcome.mode == TScanMode::Continue; } // not only some pages
    void tell(const QList<int> &pages);
    void count();
    void setStep(TScanProgress::TStep step);

    TSite &m_site;
    IScanner &m_scanner;
    TRadovozStorage &m_storage;
    const std::shared_ptr<const TAuditOptions> m_options;
    const QDateTime m_date;
    const TPageRules m_rules;
    std::optional<TPage> m_start; // as the scan before had read it, or at its end a whole one
    bool m_hasLedOn = false;      // to other pages of the site
    QSet<int> m_chosen; // to be scanned again, whatever the limits say; set while no page is read
    TScanOutcome m_outcome;
    TSite::Token m_token;
    std::atomic<int> m_failedPages = 0;
    bool m_isCutOff = false; // the site went away during the scan
    QString m_notice;        // why the start page tells that the site isn't shown
    int m_pagesBefore = 0;   // by the saved scan, if that is like this one

    mutable std::mutex m_guard; // of what follows
    bool m_hasBegun = false, m_stopWanted = false;
    TScanProgress m_progress;
    QHash<int, qsizetype> m_rowOf;
    QDeadlineTimer m_patience; // that servers have asked for
    QSet<QString> m_unknownSites; // other sites whose hosts weren't found
    bool m_hasOtherSites = false; // at least one has answered
    unsigned m_doubted = 0;       // pages of other sites met since none was found
    QList<int> m_unasked;         // those of them that weren't tried
    QSet<int> m_closed;           // pages that only browsers may see
    QSet<int> m_answers;          // pages that have just answered a form
    QString m_failure;            // of the first failed page
    QString m_shownAt;            // the start page, where redirects are followed silently
    QDeadlineTimer m_nextCount;
};

} // namespace radovoz
