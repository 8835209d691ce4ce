#pragma once
// What happens in a crawl, for handlers that a tool registers on the engine and switches on by name. Pages are named by their
// id: scanner.GetStorage()->Page(id).
//
// Names that the engine knows: StandardContinue (on from the start), ClearCheckState, DeleteChildrenUnchecked, DontLoadAnchor,
// SiteScannerAnalyse, SwitchOnStopNotPageHandler.
#include "Crawlopsintf/uContentBehaviors.h"
#include "Crawlopsintf/uScannerInterface.h"
#include "Fetchmgr/uFetchmgrIntf.h"
#include <atomic>

namespace scanner {

using Crawlopsintf::TBaseThread;
using Fetchmgr::TLoadRequest;
using Fetchmgr::TLoadResult;

class TBaseScannerHandler : public virtual Crawlobjects::THandler
{
public:
    virtual void OnScan(IScanner &) {}     // first in Start() and Continue(), as the next two on the caller's thread
    virtual void OnStart(IScanner &) {}
    virtual void OnContinue(IScanner &) {} // fills the start pages

    // The pages found on one page; -1: the start pages.
    virtual void OnAddPagesToScan(IScanner &, QList<int> & /*pages*/, int /*foundOn*/) {}

    virtual void OnStartJob(IScanner &, const QString & /*url*/, TBaseThread &) {}
    virtual void OnBeforeLoadExecute(IScanner &, TLoadRequest &, bool & /*load*/) {} // may change the request
    virtual void OnDispatchProcess(IScanner &, const QString & /*url*/, int & /*scheme*/) {} // which analysis: Crawlcommon::TScheme
    virtual void OnAnalyse(IScanner &, int /*page*/, int /*scheme*/, bool & /*done*/) {}     // in place of the engine's own
    virtual void OnFinishJob(IScanner &, int /*page*/, TBaseThread &) {} // also after failures

    // The control job's.
    virtual void OnControlJobBeforeRun(IScanner &, TBaseThread &) {}
    virtual void OnControlJobRun(IScanner &, TBaseThread &) {}
    virtual void OnControlJobTimeCount(IScanner &, TBaseThread &) {} // once a second
    virtual void OnControlJobEnded(IScanner &, TBaseThread &) {}     // the option "ScanStopped" tells how
    virtual void OnControlJobAfterRun(IScanner &, TBaseThread &) {}

    virtual void OnRecountDownLoadSize(IScanner &, int /*page*/) {}
};

// How the analysis of a page ended.
enum TExcode {
    exNone = 0,
    exFailure = 1,
    exStopped = 3,
    exNotLoaded = 4,
    exAnswered = 5,
    exInformational = 6,
    exNotQueued = 8, // the new pages
    exDeepLimit = 9,
    exLinksLimit = 10,
    exLoaderError = 11,
    exAnchorMissing = 12, // the address ends in "#"
    exNoSuchAnchor = 13,
    exPassed = 14,
    exBadSyntax = 15,
    exEndless = 16, // a calendar, say
    exRepeat = 17   // a page that was read under another query
};

class TBaseAnalyseContextHandler : public virtual Crawlobjects::THandler
{
public:
    virtual void OnStartAnalysingContent(IScanner &, int /*page*/, const TLoadResult &) {}
    virtual void OnIsContentAnalysable(IScanner &, int /*page*/, bool & /*analysable*/) {}
    virtual void OnProcessBody(IScanner &, int /*page*/, const TLoadResult &, Crawlopsintf::TPageContent &) {} // may change it
    virtual void OnScanDeepLimit(IScanner &, int /*page*/, bool & /*stop*/) {}
    virtual void OnScanLinksLimit(IScanner &, int /*page*/, bool & /*stop*/) {}
    virtual void OnBadUrlSyntax(IScanner &, int /*page*/, const QString & /*link*/) {} // it is left out
    virtual void OnFinishAnalysingContent(IScanner &, int /*page*/, TExcode, const TLoadResult &) {}
    // These tell of links that are checked without being read.
    virtual void OnStartAnalysingAnchContent(IScanner &, int /*page*/) {}
    virtual void OnStartAnalysingMailContent(IScanner &, int /*page*/) {} // not for a bare "mailto:"
    virtual void OnStartAnalysingFtpSyntax(IScanner &, int /*page*/) {}
    virtual void OnFinishAnalysingAnchContent(IScanner &, int /*page*/, TExcode) {}
    virtual void OnFinishAnalysingMailContent(IScanner &, int /*page*/, TExcode) {}
    virtual void OnFinishAnalysingFtpSyntax(IScanner &, int /*page*/, TExcode) {}
};

// Redirects within the site add the folder to which they lead to the engine's "Domains"; for TLoadRequest::handlers.
Ref<Fetchmgr::TBaseLoadContextHandler> CreateAutoDomainsHandler(const Ref<IScanner> &scanner);

// A redirect that logs out or deletes isn't followed: it is the page's answer.
class TOnlyReadingHandler : public Fetchmgr::TBaseLoadContextHandler
{
public:
    explicit TOnlyReadingHandler(const IScanner &scanner) : m_scanner(scanner) {}
    bool OnLocationChange(const TLoadRequest &, const QString &, QString &to) override
    {
        if (!m_scanner.IsOnlyRead(to))
            to.clear();
        return true;
    }

private:
    const IScanner &m_scanner;
};

// For what search engines and visitors get to see. The user's log-in would show more, such as his staff's pages; but where the start page
// wants it as well, all others are meant.
class TVisitorHandler : public TBaseScannerHandler
{
public:
    void OnControlJobBeforeRun(IScanner &scanner, TBaseThread &thread) override
    {
        m_isOpen = Fetchmgr::LoadManager()->Load({.url = scanner.GetSiteURL(), .thread = &thread, .onlyHead = true, .sentBy = Nobody}).code != 401;
    }
    void OnBeforeLoadExecute(IScanner &, TLoadRequest &request, bool &) override
    {
        if (m_isOpen)
            request.sentBy = Nobody;
    }

private:
    static inline const QString Nobody = QStringLiteral("file:///"); // of the site
    std::atomic<bool> m_isOpen = true;
};

} // namespace scanner
