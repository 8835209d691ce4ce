/*
 * Runs the life of one audited site: opening its saved session, scanning, recounting after a
 * change of rules, handling filled-in forms, saving and closing. One activity goes on at a time;
 * begin() marks it, and when the last copy of its token is dropped, end() runs on the main thread
 * and takes up a waiting close or change of options. Work runs in jobs, so results that other
 * threads read, such as the scan's data and the home address, are under m_guard. The saved options
 * of the last scan, the reference, decide whether it can go on or must be recounted.
 */
#include "radovoz/Site.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/network/Escapes.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "radovoz/AuditUtils.h"
#include "radovoz/reports/Reports.h"
#include "radovoz/scan/ScanRun.h"
#include "scanner/uScanner.h"
#include "zqBase/BaseThread.h"
#include "zqUTF/EncodingUtils.h"
#include <QDir>

namespace radovoz {

using namespace Crawlcommon;
using namespace std::chrono_literals;

namespace {

bool isWeb(QStringView url)
{
    return GetScheme(url) == scHttp || GetScheme(url) == scHttps;
}

// "https://www.a.test", of a web address.
QString serverOf(const QString &url)
{
    // With no slash after the host the search gives -1, and left(-1) returns the whole address.
    return url.left(url.indexOf(u'/', url.indexOf(u"//") + 2));
}

// Called while the members are being initialised, so a bad address throws and no site comes into
// being.
QString initialUrlOf(const QString &url)
{
    const QString canonical = platform::canonicalUrl(url.trimmed());
    auto parts = platform::splitUrl(canonical);
    if (!parts || !isWeb(canonical) || parts->host.isEmpty() || parts->port < 0)
        throw Exception(tr("Incorrect initial URL. Ensure the URL begins with 'http://'.\nThe URL may have incorrect syntax."));
    if (parts->path.isEmpty())
        parts->path = u"/";
    return platform::joinUrl(*parts);
}

} // namespace

TSite::TSite(TSiteBehavior &behavior, const TPropertyContainer &project)
    : SiteID(project.ID), InitialURL(initialUrlOf(project.URL)), m_behavior(behavior),
      m_jobs(core::manager<core::IJobManager>(QStringLiteral("jobqueue"))), m_config(SiteID, InitialURL),
      m_scanner(scanner::CreateScanner(m_config.GetScanParams())), m_cookies(std::make_shared<platform::CookieJar>()),
      m_auditSettings(Inspectcfg::SettingsChannel, [this](const auto &, int, const QVariant &) { settingsChanged(); }),
      m_hostSettings(QStringLiteral("hubcfg::changes"), [this](const auto &, int, const QVariant &) { settingsChanged(); })
{
    QDir().mkpath(ReportFolderOf(SiteID));
    QDir().mkpath(ReportRootOf(SiteID) + "/History");
    // The scanner's jobs get a group of their own, which the destructor waits for besides that of
    // the present activity.
    m_scanner->SetJobID(core::newJobGroup());
    for (const QString handler : {"SwitchOnStopNotPageHandler", "SiteScannerAnalyse", "DontLoadAnchor"})
        m_scanner->SwitchHandler(handler, true);
    m_scanner->SwitchHandler(QStringLiteral("StandardContinue"), false); // the run knows which pages have links to lose
    m_scanner->GetOptions()->SetValue(QStringLiteral("CookManager"), QVariant::fromValue(m_cookies));
    m_scanner->GetOptions()->SetValue(QStringLiteral("nophttp_AuthenticationUI"), m_behavior.MayAskForLogins());
}

// m_self is cleared first, so an end() that is still posted finds no site. Then the settings stop
// reporting, since calls are served during the wait below.
TSite::~TSite()
{
    *m_self = nullptr;
    m_auditSettings.end();
    m_hostSettings.end();
    Stop();
    // A job may be waiting for a call to the main thread, so calls are served here; merely
    // sleeping could wait forever. The storage is released only when no job is left.
    while ((m_group && m_jobs->Counts(m_group).total) || m_jobs->Counts(m_scanner->GetJobID()).total)
        platform::waitFor(std::span<platform::Waitable *const>(), 2ms, platform::Serve::Calls);
    if (m_run)
        m_run->Detach();
    m_scanner->ReleaseStorage();
}

QString TSite::URLPresentation(const QString &url) const
{
    const bool isShort = !m_config.Options()->ShowFullPath;
    std::unique_lock lock(m_guard);
    // The lock covers only the copying of m_home, which a job may be replacing.
    const QString home = platform::withPlainEscapes(m_home);
    lock.unlock();
    const QString plain = platform::withPlainEscapes(url);
    return zqUTF::ReadableUrl(isShort && plain.startsWith(home) && QStringView(plain).sliced(home.size()).startsWith(u'/') ? plain.sliced(home.size()) : plain);
}

// Finds the server on which most of the site's good pages lie, as a start address often redirects,
// for example from http to https.
void TSite::findHome()
{
    const QString own = serverOf(InitialURL);
    QHash<QString, int> pages;
    m_storage->ForEachPage([&](const TPage &page) {
        if ((page.QP & qpSitePage) == qpSitePage && !(page.QP & (qpRedirect | qpBroken)) && isWeb(page.URL))
            ++pages[serverOf(page.URL)];
    });
    QString server = own;
    for (const auto &[other, count] : pages.asKeyValueRange()) {
        // Only a greater count wins, so the server of the initial address stays when counts are
        // equal. Servers of another site name are ignored.
        if (count > pages.value(server) && SiteNameOf(other) == SiteNameOf(own))
            server = other;
    }
    const std::lock_guard lock(m_guard);
    m_home = server + InitialURL.first(InitialURL.lastIndexOf(u'/', InitialURL.indexOf(u'?'))).sliced(own.size());
}

// Keeps exceptions from leaving a job. Abort means that the user already knows or need not know,
// so it is silent; others are shown. Both give false.
bool TSite::attempt(const std::function<void()> &work) const
{
    try {
        work();
        return true;
    } catch (const Abort &) {
    } catch (...) {
        ShowMessage(core::withLinks(tr("Unexpected error. Please restart Radovoz. If the error persists, please "
                       "<a href=\"sendmgr://SupportRequest\">contact Sorvane Support Team</a>.") + "<br />%1",
                                    platform::currentExceptionText()), core::LogError);
    }
    return false;
}

TSite::Token TSite::begin(TActivity activity, std::function<void()> done)
{
    m_activity = activity;
    m_group = core::newJobGroup();
    // This runs when the last copy of the token goes, on whatever thread that is, so end() is
    // posted to the main thread. The shared m_self tells there whether the site still exists.
    return Token(this, [self = m_self, done = std::move(done)](void *) {
        platform::postMain([self, done] {
            if (*self)
                (*self)->end(done);
        });
    });
}

// Whatever is called here may destroy the site.
void TSite::end(const std::function<void()> &done)
{
    // A copy, because m_self itself is gone once a callback has destroyed the site.
    const auto self = m_self;
    // Idle is set before the callbacks, so that they can begin the next activity.
    m_activity = TActivity::Idle;
    m_behavior.ActivityChanged(m_activity);
    if (*self && done)
        done();
    if (!*self)
        return;
    // exchange() empties m_close before the call, because Close() stores itself there again when
    // done() has begun something new. A waiting close goes before waiting options.
    if (m_close) // also stops what has just been begun
        std::exchange(m_close, {})();
    else if (std::exchange(m_optionsWait, false))
        OptionsChanged();
}

// Returns false and calls nothing when another activity is going on. Otherwise work runs in a job
// and done later on the main thread, with false if the work threw or was stopped.
bool TSite::Run(TActivity activity, std::function<void(TBaseThread &)> work, std::function<void(bool)> done)
{
    if (m_activity != TActivity::Idle)
        return false;
    const auto succeeded = std::make_shared<bool>(false);
    const Token token = begin(activity, [succeeded, done = std::move(done)] {
        if (done)
            done(*succeeded);
    });
    // The job holds a copy of the token, so the activity lasts until the job is gone, and the
    // result is written before done reads it.
    core::runJob(m_group, [this, token, succeeded, work = std::move(work)](TBaseThread &thread) {
        *succeeded = attempt([&] { work(thread); }) && !thread.GetStopped();
    });
    m_behavior.ActivityChanged(activity);
    return true;
}

// Only scans and reports can be stopped. Reading, saving and recounting run to their end.
void TSite::Stop()
{
    if (m_activity == TActivity::Scanning)
        m_run->Stop();
    else if (m_activity == TActivity::Reporting)
        m_jobs->Cancel(m_group);
}

// Gives the text of the error, or nothing when all was read.
std::optional<QString> TSite::loadOptions()
{
    std::optional<QString> failure;
    try {
        m_config.LoadAll();
    } catch (const Exception &error) {
        failure = error.text();
        ShowMessage(tr("Configuration read error. Check your settings in the project Options dialog window. Some of them may be different "
                       "from those you have made."), core::LogError);
    }
    // This is also done after a failure, so the scanner follows what m_config then holds. Callers
    // that must not act on such options check the result.
    ApplyScanOptions(*m_config.Options(), *m_scanner->GetOptions());
    return failure;
}

void TSite::Open()
{
    if (m_isOpen)
        return;
    Run(TActivity::Reading, [this](TBaseThread &) { loadSession(); }, [this](bool succeeded) {
        m_isOpen = succeeded;
        if (m_isOpen)
            markWaitingForms();
        m_behavior.SessionLoaded(succeeded);
    });
}

void TSite::loadSession()
{
    const bool hasOptions = !loadOptions();
    try {
        m_datas = std::make_unique<TDatas>(SiteID);
        m_storage = std::make_unique<TRadovozStorage>(SiteID, m_scanner);
    } catch (const Exception &error) {
        ShowMessage(error.text(), core::LogError);
        // The error has just been shown, and Abort makes the activity fail without a second
        // message.
        throw Abort();
    }
    m_scanner->GetOptions()->SetValue(QStringLiteral("Storage"), toVariant(query<IPageStorage>(&m_storage->Store())));
    m_forms.Assign(readSession());
    // Dropping forms and recounting follow the options, and with unreadable ones they could delete
    // or change what the user wanted to keep.
    if (!hasOptions)
        return;
    attempt([this] { // the site is of use without these
        if (dropUnkeptForms()) // of a program that was killed
            SaveSession();
        if (needsRecount())
            recount();
    });
}

// All that was saved with the pages. Gives the forms, which serve on when only the scan is read again.
QList<TFormData> TSite::readSession()
{
    TSessionData session = m_datas->LoadSession();
    const TScanState state = m_config.LoadReference();
    const auto reference = m_config.Reference();
    // The initial address may have been changed to another site since the scan. The saved pages
    // are then not of this site and are cleared from the store, links first.
    m_savedIsOwn = SiteNameOf(reference->InitialURL) == SiteNameOf(InitialURL);
    if (!m_savedIsOwn) { // this site has yet to be scanned
        m_storage->ForgetLinks();
        m_storage->Store().ClearPages();
        session = {};
    }
    {
        // The window may ask for these while a job sets them, so they change together under the
        // lock.
        const std::lock_guard lock(m_guard);
        m_scan = session.Scan;
        m_older = m_savedIsOwn ? state.Older : QDateTime();
        m_doubt = m_savedIsOwn ? state.Doubt : QString();
        m_orphans = session.Orphans;
        m_isPartial = state.End != ReachedItsEnd && m_storage->Store().GetPageCount();
        m_begunWith = state.End == MayGoOn ? reference : nullptr;
    }
    // Called after the block because findHome() takes m_guard itself.
    findHome();
    return session.Forms;
}

// The saved forms that readSession() returns are left unused, so those in memory stay as they are.
void TSite::returnToSaved()
{
    m_storage->Discard();
    readSession();
    // m_modified must be false before recount(), which saves its result only then.
    m_stopped = m_modified = false;
    if (needsRecount())
        recount();
}

// Pages go first, then the session, then the reference with the state of the scan. If one throws,
// m_modified stays true and the data still counts as unsaved.
void TSite::SaveSession()
{
    m_storage->Store().SaveData();
    m_datas->SaveSession({ScanInfo(), m_forms.All(), Orphans()});
    TScanState state{!IsPartial() ? ReachedItsEnd : goesOnWith(*m_config.Reference()) ? MayGoOn : StoppedForGood, olderScan()};
    {
        const std::lock_guard lock(m_guard);
        state.Doubt = m_doubt;
    }
    m_config.FlushReference(state);
    m_modified = false;
    m_savedIsOwn = true;
    BuildDashboardReports(*this);
}

bool TSite::IsPartial() const
{
    const std::lock_guard lock(m_guard);
    return m_isPartial;
}

// A scan can go on only if it was stopped, was saved or begun as one that may, and the given
// options reach the same pages as those it began with.
bool TSite::goesOnWith(const TAuditOptions &options) const
{
    const std::lock_guard lock(m_guard);
    return m_isPartial && m_begunWith && ReachesTheSame(options, *m_begunWith);
}

// While something runs, this only stops it and leaves itself in m_close, and end() calls it again.
// The site is Idle by then, unless a callback has begun something.
void TSite::Close(bool save, std::function<void(bool)> done)
{
    if (m_activity != TActivity::Idle) {
        m_close = [this, save, done = std::move(done)] { Close(save, done); };
        return Stop();
    }
    Run(TActivity::Saving, [this, save](TBaseThread &) {
        if (!m_isOpen)
            return;
        // One that was stopped before its first page would replace the last good scan.
        const bool hasBegun = !m_stopped || (m_storage->Store().GetPageCount() && !IsUnread()), isDropped = m_modified && !(save && hasBegun);
        // Only when the reports were built from the dropped scan are the saved data read again and
        // the reports rebuilt. Otherwise what is saved needs no change.
        if (isDropped && m_datas->HasReport(ScanInfo().Date)) { // the dashboard would go on showing them
            returnToSaved();
            BuildDashboardReports(*this);
        } else if (!isDropped && (dropUnkeptForms() || m_modified)) {
            // In the condition dropUnkeptForms() stands before m_modified, so the forms are
            // dropped even when a save is due anyway.
            SaveSession();
        }
    }, std::move(done));
}

// The site must be idle, or Run refuses and done is never called. done must not be empty.
void TSite::Release(std::function<void()> done)
{
    m_isOpen = false;
    Run(TActivity::Saving, [this](TBaseThread &) {
        // The scanner lets go of the store before the storage that owns the link tables is
        // destroyed.
        m_scanner->ReleaseStorage();
        m_storage.reset();
        m_datas.reset();
    }, [done = std::move(done)](bool) { done(); });
}

// Counts by the options of the scan, not the present ones, so the numbers fit the flags on the
// pages.
TAuditCounts TSite::Counts() const
{
    return CountPages(*m_storage, *m_config.Reference());
}

// True when there are pages but no internal one was read without being broken or a redirect. An
// empty store gives false.
bool TSite::IsUnread() const
{
    return m_storage->Store().GetPageCount() && !m_storage->GetCount({.all = qpInternal, .none = qpBroken | qpRedirect, .checked = true});
}

// Gathers all that limits the meaning of the results into one text, which is empty when nothing
// does. If no page was read, that alone is told.
QString TSite::Notice() const
{
    if (IsUnread())
        return tr("No page of the site was loaded. Whether it has errors isn't known.");
    QStringList notices;
    if (m_config.Reference()->IsLocalScan && m_storage->Store().GetPageCount())
        notices += tr("The local copy of the site was scanned, not the site on its server.");
    if (const int incomplete = m_storage->GetCount({.all = qpSitePage, .checked = true, .condition = Crawlopsintf::IsCompletedByServer}))
        notices += tr("Pages to which the server's code adds something, such as a title or menu: %1. What it adds could not be checked.").arg(incomplete);
    if (const int unread = m_storage->GetCount({.all = qpSitePage, .checked = true, .condition = Crawlopsintf::IsFilledByScript}))
        notices += tr("Pages that a script fills in the visitor's browser: %1. Their texts and links could not be checked.").arg(unread);
    if (const int refused = m_storage->GetCount({.all = qpInternal, .condition = IsRefused}))
        notices += tr("The server refused pages or files of the site to the scan: %1. They were not checked.").arg(refused);
    // A scan that was stopped while only the search for orphans was left gets its own sentence, as
    // its pages are complete. Of this and the next two sentences at most one appears.
    const bool lacksOrphans = m_config.Reference()->CheckOrphaned != osNone && Orphans().State == TOrphans::NotSearched;
    if (IsPartial() && lacksOrphans && WhyNoOrphanedSearch(*m_storage).isEmpty())
        notices += tr("The search for orphaned files was stopped before its end.");
    else if (IsPartial())
        notices += tr("The scan was stopped before its end. Its results cover only a part of the site.");
    else if (Counts().isCutOff)
        notices += tr("No other site could be reached, so the links to other sites were not checked.");
    // Refused pages are left out here, as they have their own sentence above.
    const auto isLeft = [](const TPage &page) { return !IsChecked(page) && !IsRefused(page) && page.ErrorSource != Crawlopsintf::esApplication; };
    if (!IsPartial() && m_config.Reference()->ScanLimit != Inspectcfg::slEntireSite && m_storage->GetCount({.all = qpInternal, .condition = isLeft}))
        notices += tr("The scan limits in the options left out a part of the site. It was not checked.");
    // Only days are compared: an older scan of the same day as the last one gives no notice.
    if (const QDate older = olderScan().date(); older.isValid() && older != ScanInfo().Date.date())
        notices += tr("Only some pages have been scanned since %1. The other results are of that day.").arg(QLocale().toString(older, QLocale::ShortFormat));
    const std::lock_guard lock(m_guard);
    return (notices.join(u' ') + u' ' + m_doubt).trimmed();
}

QDateTime TSite::olderScan() const
{
    const std::lock_guard lock(m_guard);
    return m_older;
}

TScanInfo TSite::ScanInfo() const
{
    const std::lock_guard lock(m_guard);
    TScanInfo scan = m_scan;
    // m_scan holds the seconds of the earlier parts, and a running clock is added to the copy
    // only: 90 saved seconds and 30500 ms give 120.
    if (m_clock.isValid())
        scan.Seconds += int(m_clock.elapsed() / 1000);
    return scan;
}

TOrphans TSite::Orphans() const
{
    const std::lock_guard lock(m_guard);
    return m_orphans;
}

// Gives false when the site is busy or not open, and throws when the options can't be read. What
// happens later is told through ScanEnded.
bool TSite::StartScan(TScanMode mode)
{
    if (m_activity != TActivity::Idle || !m_isOpen)
        return false;
    if (const auto failure = loadOptions()) // the defaults would scan what the user has excluded
        throw Exception(tr("The scan cannot start: its options could not be read.") + u' ' + *failure);
    // Without pages there is nothing to continue or to scan again, so any mode becomes a new scan.
    if (!m_storage->Store().GetPageCount() || (mode == TScanMode::Continue && !CanContinueScan()))
        mode = TScanMode::New;
    const auto run = std::make_shared<TScanRun>(*this, mode, m_marks);
    // m_run is set before the activity becomes Scanning, since Stop() relies on it then.
    m_run = run;
    m_marks.clear();
    run->Start(begin(TActivity::Scanning, [this] {
        // The local reference keeps the run alive until ScanEnded returns, even if that call
        // destroys the site.
        const auto ended = std::exchange(m_run, {});
        ended->Detach();
        m_behavior.ScanEnded(ended->Outcome());
    }), m_group);
    m_behavior.ActivityChanged(m_activity);
    return true;
}

TScanProgress TSite::TakeProgress()
{
    return m_run ? m_run->TakeProgress() : TScanProgress();
}

// During a scan only m_config is read again. loadOptions() would also hand the new options to the
// scanner in the middle of its work.
void TSite::settingsChanged()
{
    if (m_activity != TActivity::Scanning)
        return OptionsChanged();
    attempt([this] { m_config.LoadAll(); }); // the scan has its own; these tell whether it may be continued
    m_behavior.OptionsPostponed();
}

void TSite::OptionsChanged()
{
    if (m_activity != TActivity::Idle) {
        // One flag is enough for several changes, because end() then reads all the options afresh.
        m_optionsWait = true;
        return;
    }
    const bool isRead = !loadOptions();
    m_behavior.OptionsChanged();
    if (isRead && m_isOpen && needsRecount())
        Run(TActivity::Recounting, [this](TBaseThread &) { recount(); }, [this](bool) { m_behavior.Recounted(); });
}

// Puts the present rules into the options of the scan and compares. A change in other options,
// such as what to reach, doesn't call for a recount.
bool TSite::needsRecount() const
{
    const auto then = m_config.Reference();
    return m_storage->Store().GetPageCount() && WithRulesOf(*m_config.Options(), *then) != *then;
}

void TSite::recount()
{
    TAuditOptions options = WithRulesOf(*m_config.Options(), *m_config.Reference());
    // The reports go out of date before any page changes, so a recount that fails halfway leaves
    // none that claim to be current.
    m_datas->ForgetReports();
    TPageRules(std::make_shared<TAuditOptions>(options), *m_scanner, ScanInfo().Date).Recount(*m_storage);
    m_config.SetReference(options);
    {
        // Counted after SetReference(), as Counts() uses the reference, and before the lock, which
        // then covers only the assignment.
        const int pages = Counts().pages;
        const std::lock_guard lock(m_guard);
        m_scan.PagesCount = pages;
    }
    // exchange() tells whether there were unsaved changes before. If so, the recount stays unsaved
    // with them; if not, it is saved at once.
    if (!m_modified.exchange(true)) // whether a stopped scan is kept is for the user to say
        SaveSession();
}

QList<TFormData> TSite::FormsOf(int page) const
{
    const auto found = m_storage->Page(page);
    return found ? m_forms.Of(*found) : QList<TFormData>();
}

// True if some page with a form has no filled-in submission yet.
bool TSite::HasNewForms() const
{
    return m_storage->GetCount({.all = qpForm, .condition = [this](const TPage &page) { return m_forms.Of(page).isEmpty(); }});
}

// Gives the id of the page that the form leads to, or nothing when m_forms doesn't take the
// submission; the crawl then stays as it was.
std::optional<int> TSite::AddForm(int page, const TFormSubmission &submission)
{
    const auto parent = m_storage->Page(page);
    if (!parent || !IsChecked(*parent) || !isWeb(submission.URL))
        throw Exception(tr("This form cannot be added to the scan."));
    const auto form = m_forms.Add(*parent, submission, m_config.Options()->frmSave);
    if (!form)
        return {};
    // This comes before the new link is added, so links are only checked against the forms that
    // are there now.
    deleteLinksWithoutForm(); // of a log-in that it replaces
    QList<int> fresh;
    const int result = AddFormLink(*m_scanner, *m_storage, page, *form, fresh);
    m_storage->Store().ResetCheckStates(); // the crawler took it for queued
    MarkForRescan(result);
    m_modified = true;
    return result;
}

// Marks the results of forms that were filled in after the saved scan. One that was stopped asks for them when it goes on.
void TSite::markWaitingForms()
{
    for (const TLinkInfo &link : IsPartial() ? QList<TLinkInfo>() : m_storage->GetFormLinks()) {
        const auto result = m_storage->Page(link.Target);
        // Not checked and without an error means that the result was never asked for. One that
        // failed is not marked again.
        if (result && !IsChecked(*result) && result->ErrorSource == Crawlopsintf::esNone)
            MarkForRescan(result->ID);
    }
}

void TSite::SetFormKept(int id, bool keep)
{
    m_forms.SetKept(id, keep);
    m_modified = true;
}

void TSite::DeleteForm(int id)
{
    // An unknown id changes nothing, so the session doesn't count as modified.
    if (!m_forms.Take(id))
        return;
    m_modified = true;
    deleteLinksWithoutForm();
}

// With saving switched off, a form also goes once a form link in the crawl leads to its result.
// One without such a link stays if it is to be kept.
bool TSite::dropUnkeptForms()
{
    const bool save = m_config.Options()->frmSave;
    bool isDropped = false;
    for (const TFormData &form : m_forms.All()) {
        if (!form.Keep || (!save && m_storage->FindLinkByKeys(ComputeUrlKeys(form.AbsURL, form.Post))))
            isDropped = m_forms.Take(form.ID).has_value();
    }
    // deleteLinksWithoutForm() stands first, so it runs whatever isDropped says.
    return deleteLinksWithoutForm() || isDropped;
}

// Deletes the links for which no form of the parent page leads to the target. Here the keys
// without case are compared, so a difference in capitals alone doesn't cost a link.
bool TSite::deleteLinksWithoutForm()
{
    bool isDeleted = false;
    for (const TLinkInfo &link : m_storage->GetFormLinks()) {
        const QList<TFormData> forms = FormsOf(link.Parent);
        const TPage target = m_storage->Page(link.Target).value_or(TPage());
        const auto leadsThere = [&](const TFormData &form) {
            return ComputeUrlKeys(form.AbsURL, form.Post).caseInsensitive == ComputeUrlKeys(target.URL, target.Body).caseInsensitive;
        };
        if (std::none_of(forms.begin(), forms.end(), leadsThere)) {
            // The loop walks over a copy of the links, so deleting one doesn't disturb it. The
            // target goes too if no other link leads there.
            m_storage->DeleteLink(link);
            isDeleted = true;
        }
    }
    // Pages may have gone with their links, and the next scan must not be given marks for them.
    m_marks.removeIf([this](int page) { return !m_storage->Page(page); });
    return isDeleted;
}

} // namespace radovoz
