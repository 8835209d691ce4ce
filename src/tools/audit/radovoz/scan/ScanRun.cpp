#include "radovoz/scan/ScanRun.h"
#include "Crawlcommon/ScannerConsts.h"
#include "platform/network/HostLookup.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Memory.h"
#include "platform/system/Responds.h"
#include "radovoz/AuditUtils.h"
#include "scanner/uScanner.h"
#include "zqBase/BaseThread.h"
#include "zqScanUtils/PageFetcher.h"
#include "zqUTF/EncodingHTML.h"
#include <QFileInfo>
#include <bit>

namespace radovoz {

using namespace Crawlopsintf;
using namespace std::chrono_literals;
using scanner::TLoadRequest;

namespace {

const QString HandlerName = QStringLiteral("RadovozScannerHandler");

// A local folder has no content types: endings and the links that lead to a file tell them.
class TLocalFileHandler : public Fetchmgr::TBaseLoadContextHandler
{
public:
    TLocalFileHandler(const IScanner &scanner, const IRadovozStorage &storage) : m_scanner(scanner), m_storage(storage) {}

    bool OnIsWebPage(const TLoadRequest &request) override
    {
        const QString file = request.url.section(u'?', 0, 0);
        return file.endsWith(u'/') || m_scanner.IsWebPageExt(file) || request.url == m_scanner.GetSiteURL();
    }
    bool OnIsContTypeApplicable(const TLoadRequest &request, const QString &linkSources) override
    {
        const QStringList sources = linkSources.split(u'/', Qt::SkipEmptyParts);
        const QList<TLinkInfo> links = m_storage.GetInLinks(request.page);
        return std::any_of(links.begin(), links.end(), [&](const TLinkInfo &link) { return sources.contains(QLatin1String(link.Source)); });
    }

private:
    const IScanner &m_scanner;
    const IRadovozStorage &m_storage;
};

void sendAsForm(TLoadRequest &request, const TFormData &form)
{
    for (const QString &line : form.Headers.split(u'\n')) {
        if (line.contains(u':'))
            request.lines += line.simplified().toUtf8();
    }
    if (!form.HasSecrets())
        return;
    request.url = form.SentURL;
    if (request.body)
        request.body = form.SentPost;
    auto options = std::make_shared<Fetchmgr::TLoadOptions>(*request.options);
    options->cache.clear(); // it would keep the address
    options->checkCertificate = true; // which may hold the password
    request.options = options;
}

// Pages that are scanned again join the results of the others, so they get all checks that those had.
std::shared_ptr<const TAuditOptions> optionsOf(const TConfig &config, TScanMode mode)
{
    auto options = std::make_shared<TAuditOptions>(*config.Options());
    if (mode != TScanMode::New) {
        for (const auto check : ScanChecks)
            (*options).*check |= (*config.Reference()).*check;
    }
    return options;
}

bool asksForPatience(const TPage &page)
{
    return page.ErrorSource == esAnswer && platform::AsksForPatience(page.RespCode);
}

} // namespace

TScanRun::TScanRun(TSite &site, TScanMode mode, const QSet<int> &marked)
    : m_site(site), m_scanner(site.Scanner()), m_storage(*site.m_storage), m_options(optionsOf(site.Config(), mode)),
      m_date(FromFileDate(ToFileDate(QDateTime::currentDateTime()))), m_rules(m_options, m_scanner, m_date),
      m_chosen(mode == TScanMode::Selected ? marked : QSet<int>()), m_outcome{.mode = mode}
{
    if (m_options->IsLocalScan)
        platform::requireAnswer(m_options->LSHomePage);
    if (m_options->IsLocalScan && !QFileInfo(m_options->LSHomePage).isFile())
        throw Exception(tr("Please select the local copy of your Home page"));
    ApplyScanOptions(*m_options, *m_scanner.GetOptions());
    m_scanner.GetSiteURL(); // reads the masks
}

void TScanRun::Start(TSite::Token token, core::JobGroup group)
{
    m_token = std::move(token);
    m_scanner.RegisterHandler(HandlerName, shared_from_this());
    m_scanner.SwitchHandler(HandlerName, true);
    core::runJob(group, [this](TBaseThread &) {
        const bool hasStarted = m_site.attempt([this] {
            prepare();
            m_outcome.mode == TScanMode::New ? m_scanner.Start() : m_scanner.Continue();
        });
        if (hasStarted)
            return;
        m_outcome.failed = true;
        finish();
    });
}

void TScanRun::Detach()
{
    m_scanner.SwitchHandler(HandlerName, false);
    m_scanner.RegisterHandler(HandlerName, std::make_shared<TBaseScannerHandler>());
    m_storage.SetLinkRules({});
}

// The queue drops a job that is cancelled before it runs, and then nobody would hear of the end.
void TScanRun::Stop()
{
    std::unique_lock lock(m_guard);
    m_stopWanted = true;
    if (!m_hasBegun)
        return;
    lock.unlock();
    m_scanner.Stop();
}

void TScanRun::OnControlJobBeforeRun(IScanner &, TBaseThread &thread)
{
    std::unique_lock lock(m_guard);
    m_hasBegun = true;
    const bool isOver = m_stopWanted;
    lock.unlock();
    if (isOver)
        return m_scanner.Stop();
    if (m_outcome.mode != TScanMode::New)
        attempt([&] { logIn(thread); });
}

// The session may have ended since the last scan, and the pages would become those that a stranger sees.
void TScanRun::logIn(TBaseThread &thread)
{
    const auto &cookies = m_site.m_cookies;
    if (!m_options->frmUseExist || m_options->IsLocalScan || !cookies->enabled)
        return;
    for (const TFormData &form : m_site.m_forms.All()) {
        const auto isAnswer = [&](const TPage &page) { return page.URL == form.AbsURL && page.Body == form.Post; };
        const QList<int> answers = m_storage.Select({.checked = true, .condition = isAnswer});
        if (m_outcome.mode == TScanMode::Continue) // it was stopped before it came to what lies behind them
            m_answers += QSet<int>(answers.begin(), answers.end());
        if (!form.HasSecrets() || m_site.m_refused.contains(form.ID) || thread.GetStopped())
            continue;
        const auto asking = visit(form.ParentURL, cookies, thread); // gives the cookie that goes with it
        if (!asking.ok() || !form.IsWantedBy(asking.body)) // it knows us still
            continue;
        m_site.m_forms.TakeTokens({.URL = form.ParentURL, .Body = form.ParentBody}, asking.body);
        if (answers.isEmpty()) // the scan itself will send it
            continue;
        const TFormData fresh = m_site.m_forms.FindByTarget(form.AbsURL, form.Post).value_or(form);
        const auto answer = visit(form.AbsURL, cookies, thread, &fresh);
        const bool isThere = answer.state == Fetchmgr::rsAnswered && answer.code < 500;
        if (isThere && (!answer.ok() || form.IsWantedBy(answer.body))) // many sites lock out who comes with a wrong password again and again
            m_site.m_refused += form.ID;
    }
}

void TScanRun::prepare()
{
    const bool isNew = m_outcome.mode == TScanMode::New;
    if (m_site.m_savedIsOwn && !m_options->IsLocalScan && ReachesTheSame(*m_options, *m_site.Config().Reference())) {
        const TScanInfo saved = m_site.m_datas->LoadSession().Scan;
        m_pagesBefore = saved.PagesCount;
        if (m_site.ScanInfo().Date == saved.Date) // its pages are still here; dead links that are mended by now are no lost pages
            m_pagesBefore -= m_storage.GetCount({.all = qpSitePage | qpBroken, .checked = true});
    }
    m_site.m_modified = true;
    TAuditOptions reference = *m_options;
    if (!isNew) { // of the other pages we don't know what other checks would find
        const auto then = m_site.Config().Reference();
        for (const auto check : ScanChecks)
            reference.*check = (*then).*check;
        reference.IsLocalScan |= then->IsLocalScan;
        if (reference.ScanLimit == Inspectcfg::slEntireSite) // what limits left out is still missing
            std::tie(reference.ScanLimit, reference.ScanDeep, reference.ScanLinks) = std::tie(then->ScanLimit, then->ScanDeep, then->ScanLinks);
    }
    m_site.Config().SetReference(reference);
    m_site.m_cookies->enabled = !m_options->IgnoreCookies;
    m_storage.SetLinkRules([this](const TLink &link) { return m_rules.ClassifyLink(link); });
    if (isNew) {
        m_site.m_cookies->clear();
        m_site.m_refused.clear();
        m_storage.ForgetLinks();
        if (m_options->frmClear)
            m_site.m_forms.Assign({});
    }
    m_scanner.GetOptions()->SetValue(QStringLiteral("IsLoggedIn"), std::ranges::any_of(m_site.m_forms.All(), &TFormData::HasSecrets));
    const std::lock_guard lock(m_site.m_guard);
    if (isNew || !m_site.m_older.isValid())
        m_site.m_older = isNew ? QDateTime() : m_site.m_scan.Date;
    m_site.m_scan = {.Date = m_date, .Seconds = isNew ? 0 : m_site.m_scan.Seconds};
    m_site.m_doubt.clear();
    m_site.m_clock.start();
    if (isNew) {
        m_site.m_orphans = {};
        m_site.m_named = m_options->CheckOrphaned != osNone ? std::optional(QSet<QString>()) : std::nullopt;
    }
    if (isNew || !m_site.m_isPartial)
        m_site.m_begunWith = isNew ? m_options : m_site.Config().Options();
}

void TScanRun::OnContinue(IScanner &)
{
    m_start = startPage();
    IPageStorage &store = m_storage.Store();
    store.ResetCheckStates();
    if (m_outcome.mode == TScanMode::Continue) {
        m_storage.DeleteLinksOfUncheckedPages();
        tell(m_storage.GetBrokenPages());
        return m_scanner.SetStartPages(store.GetUncheckedPageIDs());
    }
    m_hasLedOn = leadsOn(m_start);
    const auto isUnknown = [](const TPage &page) { return IsCutOff(page) || IsRefused(page) || (!IsChecked(page) && page.ErrorSource == esApplication); };
    if (m_outcome.mode == TScanMode::Bad) { // most broken links are mended in the pages that hold them
        for (const int page : m_storage.GetBrokenPages() + m_storage.GetParentsOfBrokenPages() + m_storage.Select({.condition = isUnknown}))
            m_chosen += page;
    }
    for (const TPage &page : m_storage.Pages(m_chosen.values())) {
        if (Crawlcommon::IsAnchored(page.URL)) // is mended in its page
            m_chosen += store.InvokeUrlToScan(Crawlcommon::CutAnchor(page.URL));
    }
    QList<int> pages = m_chosen.values();
    std::sort(pages.begin(), pages.end());
    requeue(pages, csNotChecked);
    m_scanner.SetStartPages(pages);
}

// Nothing of the last answer stays, neither a redirect nor a link.
void TScanRun::requeue(const QList<int> &pages, TCheckState state)
{
    const auto lock = m_storage.Store().Lock();
    for (const int id : pages) {
        m_storage.Store().ChangePage(id, [&](TPage &page) {
            page = {.ID = page.ID, .URL = page.URL, .Body = page.Body, .CheckState = state, .Deep = page.Deep, .QP = page.QP & qpInternal};
        });
    }
    m_storage.DeleteLinksOfUncheckedPages();
}

void TScanRun::OnAddPagesToScan(IScanner &, QList<int> &pages, int foundOn)
{
    if (foundOn == -1) // start pages, which the crawler may ask again
        m_storage.DeleteLinksOfUncheckedPages();
    tell(pages);
}

void TScanRun::OnBeforeLoadExecute(IScanner &, TLoadRequest &request, bool &load)
{
    tell({request.page});
    if (!m_scanner.IsSiteURL(request.url) && !mayAskOtherSite(request.page)) {
        load = false;
        return;
    }
    if (request.scheme == Crawlcommon::scFile)
        request.handlers.push_back(std::make_shared<TLocalFileHandler>(m_scanner, m_storage));
    else if (const auto form = m_site.m_forms.FindByTarget(request.url, request.body.value_or(QByteArray()))) {
        sendAsForm(request, *form);
        const std::lock_guard lock(m_guard);
        m_answers += request.page;
    }
}

// Without a connection, looking for each other site in vain would take longer than the whole audit. Ever fewer are still tried.
bool TScanRun::mayAskOtherSite(int page)
{
    constexpr int enough = 10;
    const std::lock_guard lock(m_guard);
    m_progress.isOffline = !m_hasOtherSites && m_unknownSites.size() >= enough;
    if (!m_progress.isOffline)
        return true;
    if (std::has_single_bit(++m_doubted))
        return true;
    m_unasked += page;
    return false;
}

void TScanRun::noteOtherSite(const TPage &page)
{
    const std::lock_guard lock(m_guard);
    if (page.ErrorSource == esAnswer)
        m_hasOtherSites = true;
    else if (page.ErrorSource == esLoader && platform::isUnknownHost(page.RespCode))
        m_unknownSites += SiteNameOf(page.URL).toString();
}

void TScanRun::OnIsContentAnalysable(IScanner &, int id, bool &analysable)
{
    if (analysable || !m_options->AllowScanScript)
        return;
    const auto page = m_storage.Page(id);
    analysable = page && page->ContMimeType == ctApplication && page->ContSubType == stScript;
}

void TScanRun::OnFinishAnalysingContent(IScanner &, int id, scanner::TExcode excode, const scanner::TLoadResult &result)
{
    if ((excode == scanner::exFailure || result.state == Fetchmgr::rsException) && !m_failedPages++) {
        const std::lock_guard lock(m_guard);
        m_failure = result.text;
    }
    const TPage page = m_storage.Page(id).value_or(TPage());
    if (result.ok())
        m_site.m_forms.TakeTokens(page, result.body);
    if (result.ok() && page.QP & qpInternal && m_options->CheckOrphaned != osNone)
        noteNamedFiles(page, result.body);
    if (!m_options->ScanRedir && !m_options->IsLocalScan && page.URL == m_options->InitialURL) {
        const std::lock_guard lock(m_guard);
        m_shownAt = result.location;
    }
    const bool isForbidden = result.code == 403 || result.code == 406; // to programs: nobody links to what no visitor may see
    const bool isMissing = result.head.value("Content-Type").contains("/xml"); // storage services forbid also what they don't have
    const bool isClosed = isForbidden && !isMissing && !m_scanner.IsSiteURL(page.URL);
    if (isClosed || platform::AdmitsOnlyBrowsers(result.head)) { // what a visitor sees remains unknown
        const std::lock_guard lock(m_guard);
        m_closed += id;
    }
    if (platform::AsksForPatience(result.code))
        bePatient(result.head);
}

// Networks that deliver a site's pictures from the site put its paths behind their own host, or behind the site's.
void TScanRun::noteNamedFiles(const TPage &page, const QByteArray &body)
{
    QSet<QString> files;
    for (const QString &url : FilesNamedIn(body, page.URL, m_site.InitialURL)) {
        if (m_scanner.IsSiteURL(url)) {
            files += url;
            continue;
        }
        for (qsizetype first = 3, last = std::max<qsizetype>(url.count(u'/') - 1, first); first <= last; ++first)
            files += platform::resolveUrl(m_site.InitialURL, u'/' + url.section(u'/', int(first))).value_or(QString());
    }
    const std::lock_guard lock(m_site.m_guard);
    if (m_site.m_named)
        m_site.m_named->unite(files);
}

void TScanRun::bePatient(const Fetchmgr::HttpHead &refusal)
{
    const QDeadlineTimer patience(platform::PauseAskedBy(refusal));
    const std::lock_guard lock(m_guard);
    m_patience = std::max(m_patience, patience);
}

void TScanRun::OnFinishJob(IScanner &, int id, TBaseThread &thread)
{
    TPage page = m_storage.Page(id).value_or(TPage());
    const QList<TFormData> forms = IsChecked(page) ? m_site.m_forms.Of(page) : QList<TFormData>();
    if (!forms.isEmpty() && !page.CustomAttr.contains(u"FORMREALINPUT")) // the log-in is gone once it lets us in; the user finds his entry there
        page.CustomAttr += ",FORMLINKS=PRESENT,FORMREALINPUT=YES";
    const quint64 flags = m_rules.Classify(page);
    if (!(flags & qpInternal))
        noteOtherSite(page);
    m_storage.Store().ChangePage(id, [&](TPage &stored) {
        if (stored.CheckState != page.CheckState) // it is being read again
            return;
        stored.QP = flags;
        if (!forms.isEmpty())
            stored.CustomAttr = page.CustomAttr;
    });
    QList<int> results;
    // Only now: the page of a form gives the cookie that goes with it. A local copy has no server to answer.
    if (m_options->frmUseExist && !m_options->IsLocalScan && !(flags & qpBroken)) {
        for (const TFormData &form : forms)
            AddFormLink(m_scanner, m_storage, id, form, results);
        m_scanner.AddPagesToScan(results, &thread);
    }
    tell(results << id);
    {
        const std::lock_guard lock(m_guard);
        m_progress.checkedNow += IsChecked(page);
    }
    count();
}

// A shop can have more combinations of its filters than any memory holds, each with a page.
void TScanRun::OnControlJobTimeCount(IScanner &, TBaseThread &)
{
    count();
    if (m_outcome.tooLarge || !platform::takesLastMemory())
        return;
    m_outcome.tooLarge = true;
    m_site.ShowMessage(tr("The scan was stopped, since this computer has no memory left for more pages. Perhaps the site is a shop "
                          "with one for each combination of its filters. An exclusion in the options leaves these out."), core::LogError);
    m_scanner.Stop();
}

void TScanRun::OnControlJobEnded(IScanner &, TBaseThread &thread)
{
    if (!thread.GetStopped())
        attempt([&] { readBehindForms(thread); });
    if (m_options->ScanBadAfter && m_outcome.mode != TScanMode::Selected && !thread.GetStopped())
        attempt([&] { rescanBadPages(thread); });
    if (!thread.GetStopped())
        attempt([&] { scanUnaskedPages(thread); });
    if (!m_options->IsLocalScan && !thread.GetStopped())
        attempt([&] { leaveUnanswered(thread); });
    if (!m_options->IsLocalScan && !m_isCutOff && !thread.GetStopped())
        attempt([&] { findNotice(thread); });
    if (!m_options->IsLocalScan && !m_isCutOff && !thread.GetStopped())
        attempt([&] { findEndlessRedirects(thread); });
}

void TScanRun::scanAgain(const QList<int> &pages, TBaseThread &thread)
{
    requeue(pages, csQueued);
    m_scanner.AddPagesToScan(pages, &thread);
    while (m_site.m_jobs->Counts(m_scanner.GetJobID()).total > 1)
        platform::waitFor(std::span<platform::Waitable *const>(), 5ms, platform::Serve::Calls);
}

// A log-in mostly leads back to the page that wanted it. That was read too early, as by a stranger, and so were others that led to the log-in.
void TScanRun::readBehindForms(TBaseThread &thread)
{
    std::unique_lock lock(m_guard);
    const QSet<int> answers = std::exchange(m_answers, {});
    lock.unlock();
    if (answers.isEmpty())
        return;
    const auto addressOf = [this](int id) { return m_storage.Page(id).value_or(TPage()).URL.section(u'?', 0, 0); };
    QSet<QString> logins;
    QSet<int> pages;
    for (const int answer : answers) {
        logins += addressOf(answer); // the log-in's own page, where a box on the start page sends the same
        for (const TLinkInfo &link : m_storage.GetInLinks(answer)) {
            if (!qstrcmp(link.Source, FormSource))
                logins += addressOf(link.Parent);
        }
        for (const TLinkInfo &link : m_storage.GetOutLinks(answer)) {
            if (link.IsRedirect())
                pages += link.Target;
        }
    }
    for (const int id : m_storage.Select({.all = qpInternal | qpRedirect, .checked = true})) {
        const QList<TLinkInfo> links = m_storage.GetOutLinks(id);
        if (std::ranges::any_of(links, [&](const TLinkInfo &link) { return link.IsRedirect() && logins.contains(addressOf(link.Target)); }))
            pages += id;
    }
    pages -= answers;
    pages.removeIf([this](int id) {
        const TPage page = m_storage.Page(id).value_or(TPage());
        return !(page.QP & qpInternal) || !page.Body.isNull(); // a message isn't sent twice, nor a wrong password
    });
    if (pages.isEmpty())
        return;
    m_chosen += pages;
    scanAgain(pages.values(), thread);
}

// The connection has come back, or the first sites were gone by chance.
void TScanRun::scanUnaskedPages(TBaseThread &thread)
{
    std::unique_lock lock(m_guard);
    if (!m_hasOtherSites || m_unasked.isEmpty())
        return;
    const QList<int> pages = std::exchange(m_unasked, {});
    lock.unlock();
    scanAgain(pages, thread);
}

// Once; but a server that asks for patience lets only some pages through each time. Another site's wouldn't be worth hours, where each page
// has a link to share or edit it there.
void TScanRun::rescanBadPages(TBaseThread &thread)
{
    constexpr int mostElsewhere = 3;
    QList<int> pages = m_storage.GetBadPages();
    bool goesOn = !pages.isEmpty();
    for (int round = 1; goesOn; ++round) {
        const QList<int> refused = m_storage.Select({.condition = asksForPatience});
        waitForServers(thread);
        scanAgain(pages, thread);
        pages = m_storage.Select({.all = round < mostElsewhere ? 0 : qpInternal, .condition = asksForPatience});
        goesOn = !pages.isEmpty() && !thread.GetStopped() && !std::ranges::all_of(m_storage.Pages(refused), asksForPatience);
    }
}

void TScanRun::waitForServers(const TBaseThread &thread) const
{
    const auto isOver = [this] {
        const std::lock_guard lock(m_guard);
        return m_patience.hasExpired();
    };
    while (!isOver() && !thread.GetStopped())
        platform::waitFor(std::span<platform::Waitable *const>(), 50ms, platform::Serve::Calls);
}

// Follows redirects, as a browser does, but gets no log-in of another site to which they lead.
Fetchmgr::TLoadResult TScanRun::visit(const QString &url, const std::shared_ptr<platform::CookieJar> &cookies, TBaseThread &thread,
                                      const TFormData *form) const
{
    auto options = std::make_shared<Fetchmgr::TLoadOptions>(Fetchmgr::LoadManager()->ReadOptions(*m_scanner.GetOptions()));
    options->cache.clear();
    options->redirects = Fetchmgr::TLoadOptions().redirects;
    TLoadRequest request{.url = url, .cookies = cookies, .thread = &thread, .options = options,
                         .handlers = {std::make_shared<scanner::TOnlyReadingHandler>(m_scanner)}, .sentBy = url};
    if (form) {
        if (!form->Post.isNull())
            request.body = form->Post;
        sendAsForm(request, *form);
    }
    return Fetchmgr::LoadManager()->Load(request);
}

// What visitors get at the site's address, if that was read.
std::optional<TPage> TScanRun::startPage() const
{
    const auto lock = m_storage.Store().Lock();
    const TPage *page = m_storage.BehindRedirects(m_storage.Store().Find(m_storage.GetChildren(-1).value(0, -1)));
    return page && IsChecked(*page) ? std::optional(*page) : std::nullopt;
}

bool TScanRun::leadsOn(const std::optional<TPage> &page) const
{
    const auto isFurther = [this](const TLinkInfo &link) {
        const TPageFilter other{.all = qpSitePage, .none = qpBroken | qpAnchor, .checked = true};
        const TPage target = m_storage.Page(link.Target).value_or(TPage());
        return !qstrcmp(link.Source, "A.HREF") && link.Target != m_start->ID && other.Accepts(target) && zqScanUtils::LeadsVisitorsOn(target.URL);
    };
    return page && std::ranges::any_of(m_storage.GetOutLinks(page->ID), isFurther);
}

// What a site doesn't answer because it has gone, or since its firewall shuts the scan out, isn't broken: it waits for the scan to go on.
// So does what a proxy no longer lets through, or a public network that sends everybody to its log-in again, as does a shop that was closed
// meanwhile to the page that asks for its password, or to a notice.
void TScanRun::leaveUnanswered(TBaseThread &thread)
{
    const auto ask = [&](const std::shared_ptr<platform::CookieJar> &cookies) { return visit(m_site.InitialURL, cookies, thread); };
    const auto before = m_start ? m_start : startPage();
    QList<int> away = m_storage.Select({.all = qpInternal | qpRedirect, .checked = true});
    std::optional<Fetchmgr::TLoadResult> home;
    if (!away.isEmpty() && before && !(before->QP & (qpBroken | qpRedirect)))
        home = ask(m_site.m_cookies);
    std::optional<QString> notice;
    const bool wasGate = before && !zqScanUtils::WhatIsAskedFirst({.Url = m_site.InitialURL, .FinalUrl = before->URL}).isEmpty(); // the log-in is sent by now
    if (home && !wasGate && platform::canonicalUrl(home->location) != platform::canonicalUrl(before->URL))
        notice = home->location;
    const auto isGate = [&](const QString &url, const QString &asked) {
        return m_scanner.IsSiteURL(url) && (url == notice || !zqScanUtils::WhatIsAskedFirst({.Url = asked, .FinalUrl = url}).isEmpty());
    };
    const auto isForbidden = [](const TPage &page) { return page.ErrorSource == esAnswer && page.RespCode == 403; };
    QList<int> pages = m_storage.GetBadPages() + m_storage.Select({.condition = isForbidden});
    pages.removeIf([this](int id) { return !(m_storage.Page(id).value_or(TPage()).QP & qpInternal); });
    QSet<int> gates; // such as "/login?next=/tea" for each page
    away.removeIf([&](int id) {
        const QString asked = m_storage.Page(id).value_or(TPage()).URL;
        return std::ranges::any_of(m_storage.GetOutLinks(id), [&](const TLinkInfo &link) {
            const TPage target = m_storage.Page(link.Target).value_or(TPage());
            if (!link.IsRedirect() || !(target.QP & qpInternal))
                return false;
            if (isGate(target.URL, asked))
                gates += target.ID;
            return !gates.contains(target.ID);
        });
    });
    const QList<int> read = m_storage.Select({.all = qpSitePage, .none = qpBroken | qpRedirect, .checked = true});
    if ((pages + away).isEmpty() || (read.isEmpty() && !m_start))
        return;
    auto start = home ? *home : ask(m_site.m_cookies);
    if (platform::IsTooMuch(start.head)) { // the scan has just asked for many pages
        bePatient(start.head);
        waitForServers(thread);
        start = ask(m_site.m_cookies);
    }
    const bool isShutOut = (start.code == 403 || platform::AsksForPatience(start.code)) && before && !(before->QP & qpBroken);
    const auto leadsAway = [&](const Fetchmgr::TLoadResult &answer, const QString &asked) {
        return (answer.ok() || answer.location == notice) && (!m_scanner.IsSiteURL(answer.location) || isGate(answer.location, asked));
    };
    const auto isAskedEverywhere = [&] { // not only on the start page
        const auto other = std::ranges::find_if(read, [&](int id) { return !gates.contains(id); });
        if (other == read.end())
            return notice.has_value();
        const QString url = m_storage.Page(*other).value_or(TPage()).URL;
        return leadsAway(visit(url, m_site.m_cookies, thread), url);
    };
    // Some shops send who has once looked at another country there from then on.
    const bool isSentAway = leadsAway(start, m_site.InitialURL) && leadsAway(ask(std::make_shared<platform::CookieJar>()), m_site.InitialURL)
        && (!isGate(start.location, m_site.InitialURL) || isAskedEverywhere());
    const bool isDown = start.state == Fetchmgr::rsFailed
        || (start.state == Fetchmgr::rsAnswered && (start.code >= 500 || start.code == 407 || isShutOut));
    m_isCutOff = isSentAway || (isDown && !pages.isEmpty());
    if (!m_isCutOff)
        return;
    for (const int id : isSentAway ? m_storage.Select({.all = qpRedirect, .none = qpInternal, .checked = true}) : QList<int>()) {
        const QList<TLinkInfo> links = m_storage.GetOutLinks(id);
        if (!links.isEmpty() && SiteNameOf(m_storage.Page(links[0].Target).value_or(TPage()).URL) == SiteNameOf(start.location))
            away += id; // other sites lead there as well
    }
    if (!isSentAway)
        return requeue(pages, csNotChecked);
    requeue(pages + away + gates.values(), csNotChecked);
    gates.removeIf([this](int id) { return !m_storage.GetInLinks(id).isEmpty(); });
    m_storage.DeletePages(gates.values());
}

// While its database is down, a site may answer each address with an error text and status 200. That mends no link. Whatever leads nowhere may
// be this text, and waits for a whole scan to go on.
void TScanRun::findNotice(TBaseThread &thread)
{
    if (isWhole()) {
        m_start = startPage();
        m_hasLedOn = leadsOn(m_start);
    }
    if (!m_hasLedOn)
        return;
    const auto noticeIn = [&](const Fetchmgr::TLoadResult &answer) {
        const QString html = zqUTF::PageToUnicode(answer.body, answer.head.charset());
        const bool leadsOnByScript = m_options->AllowScanScript && html.contains(u"javascript:", Qt::CaseInsensitive); // as "openPage('/tea')"
        if (!answer.ok() || leadsOnByScript)
            return QString();
        return zqScanUtils::WhyNotice({.Url = m_start->URL, .FinalUrl = answer.location, .Html = html}, [&](const QString &url) { return m_scanner.IsSiteURL(url); });
    };
    const auto answer = visit(m_start->URL, m_site.m_cookies, thread);
    const bool isClosed = answer.code == 401; // since, and the user has declined to log in
    const QString reason = isClosed ? answer.text : noticeIn(answer);
    // Who has logged in may get an application without links there, but strangers still see the site.
    if (reason.isEmpty() || (!isClosed && noticeIn(visit(m_start->URL, std::make_shared<platform::CookieJar>(), thread)).isEmpty()))
        return;
    m_notice = tr("The start page doesn't show the site: %1").arg(reason);
    if (!isWhole())
        return;
    m_isCutOff = true;
    m_site.ShowMessage(m_notice, core::LogWarning | core::HidesByItself);
    QList<int> pages = m_storage.Select({.all = qpSitePage, .none = qpBroken | qpRedirect, .checked = true});
    pages.removeIf([this](int id) { return leadsOn(m_storage.Page(id)); });
    requeue(pages, csNotChecked);
}

// No visitor sees a page whose redirects lead back to it, unless a cookie that he got on the way lets him through.
void TScanRun::findEndlessRedirects(TBaseThread &thread)
{
    std::unique_lock lock = m_storage.Store().Lock();
    const QList<int> pages = m_storage.Select({.all = qpInternal | qpRedirect, .none = qpBroken, .checked = true, .condition = [this](const TPage &page) {
        const TPage *end = IsRedirected(page) && page.Body.isNull() ? m_storage.BehindRedirects(&page) : nullptr;
        return end && IsRedirected(*end);
    }});
    lock.unlock();
    for (const TPage &page : m_storage.Pages(pages)) {
        if (thread.GetStopped())
            return;
        const auto answer = visit(page.URL, m_site.m_cookies, thread);
        if (answer.state != Fetchmgr::rsAnswered || answer.code < 300 || answer.code > 399)
            continue;
        m_storage.Store().ChangePage(page.ID, [](TPage &changed) {
            changed.QP &= ~qpRedirect;
            changed.ErrorSource = esLoader;
            changed.CondPhrase += tr(" (too many redirects)");
        });
    }
}

void TScanRun::OnControlJobAfterRun(IScanner &, TBaseThread &thread)
{
    setStep(TScanProgress::Finishing);
    m_outcome.stopped = thread.GetStopped();
    if (m_failedPages) {
        m_outcome.failed = true;
        m_site.ShowMessage(tr("Pages that could not be checked because of an internal error: %1.").arg(m_failedPages.load()) + u'\n' + m_failure, core::LogError);
    }
    attempt([&] { judge(m_outcome.stopped || m_isCutOff); });
    if (isWhole() && !m_outcome.stopped && !m_isCutOff && m_options->CheckOrphaned != osNone) {
        attempt([&] { searchOrphans(thread); });
        m_outcome.stopped = thread.GetStopped();
    } else {
        attempt([&] { dropLinkedOrphans(); });
    }
    finish();
}

// A mended page or a filled form may lead to files that the last search didn't find in use.
void TScanRun::dropLinkedOrphans()
{
    TOrphans orphans = m_site.Orphans();
    if (orphans.Files.isEmpty())
        return;
    const TOrphanedEnv search(m_storage, *m_options, m_site.m_named.value_or(QSet<QString>()));
    orphans.Files.removeIf([&](const TOrphan &file) { return search.IsInUse(file.URL); });
    const std::lock_guard lock(m_site.m_guard);
    m_site.m_orphans = orphans;
}

// Without a connection no link to another site works, and none refuses the scan either. A single one that is gone is no sign of that, nor are
// links to local files, or with a port that can't be.
void TScanRun::leaveOtherSites()
{
    const auto outside = [this](int source) {
        return m_storage.Select({.none = qpInternal, .checked = true, .condition = [=](const TPage &page) {
            return page.ErrorSource == source && scanner::WhyNobodyOpens(page.URL).isEmpty();
        }});
    };
    const QList<int> failed = outside(esLoader) + outside(esAnchor) + m_unasked;
    QSet<QString> sites;
    for (const TPage &page : m_storage.Pages(failed))
        sites += SiteNameOf(page.URL).toString();
    if (sites.size() < 2 || m_hasOtherSites || !outside(esAnswer).isEmpty())
        return;
    for (const int id : failed) {
        m_storage.Store().ChangePage(id, [](TPage &page) {
            page.CheckState = csNotChecked;
            page.ErrorSource = esLoader;
        });
    }
}

// Where the proxy refuses its log-in, a filter blocks advertisements, or the company's name server leads to an inner address, the other site
// was never asked; and some tell a program nothing, however long it waits. The site itself may test for a browser before its log-in or its
// checkout.
void TScanRun::leaveRefused()
{
    constexpr int blocked = 10049;
    const bool isRead = m_storage.GetCount({.all = qpSitePage, .none = qpBroken | qpRedirect, .checked = true});
    const QList<int> refused = m_storage.Select({.none = isRead ? 0 : qpInternal, .checked = true, .condition = [this](const TPage &page) {
        return (page.ErrorSource == esLoader && page.RespCode == blocked) || asksForPatience(page)
            || (page.ErrorSource == esAnswer && (page.RespCode == 407 || (page.RespCode >= 400 && m_closed.contains(page.ID))));
    }});
    for (const int id : refused) {
        m_storage.Store().ChangePage(id, [](TPage &page) {
            page.CheckState = csNotChecked;
            page.ErrorSource = esRefused;
        });
    }
}

void TScanRun::judge(bool isStopped)
{
    leaveRefused();
    leaveOtherSites();
    m_storage.Store().ResetCheckStates();
    m_storage.DeleteLinksOfUncheckedPages();
    if (!isStopped && m_outcome.mode != TScanMode::New) { // a broken link that was taken out of its pages is mended; other sites leave with theirs
        const TPageFilter gone{.condition = [this](const TPage &page) {
            return (page.QP & (qpBroken | qpAnchor | qpRedirect) || !(page.QP & qpInternal)) && m_storage.GetInLinks(page.ID).isEmpty();
        }};
        for (QList<int> pages = m_storage.Select(gone); !pages.isEmpty(); pages = m_storage.Select(gone)) // one may have led to the next
            m_storage.DeletePages(pages);
    }
    m_rules.Recount(m_storage);
}

void TScanRun::searchOrphans(TBaseThread &thread)
{
    const auto keep = [this](const TOrphans &orphans) {
        const std::lock_guard lock(m_site.m_guard);
        m_site.m_orphans = orphans;
    };
    const bool isWhole = m_site.m_named && !hasLostPages();
    const QString obstacle = whereStartLeads().isEmpty() ? WhyNoOrphanedSearch(m_storage, isWhole)
        : tr("The search for orphaned files was skipped: the site's address only leads elsewhere, so files in use would be listed.");
    keep({.Note = obstacle});
    if (!obstacle.isEmpty())
        return m_site.ShowMessage(obstacle, core::LogWarning);
    std::unique_lock lock(m_guard);
    m_nextCount = {};
    lock.unlock();
    count(); // the window shows these figures until the search ends, which may take minutes
    setStep(TScanProgress::SearchingOrphans);
    try {
        TOrphanedEnv search(m_storage, *m_options, *m_site.m_named);
        m_site.SearchOrphans(*m_options, search, [&] { return thread.GetStopped(); });
        if (search.Result.Files.removeIf([this](const TOrphan &file) { return !m_scanner.IsSiteURL(file.URL); })) // as the site in another language
            search.Result.AddNote(tr("Files beside the folder of the project's address were left out, since the scan doesn't tell who uses them."));
        if (!thread.GetStopped())
            keep(search.Result);
    } catch (const Exception &error) { // the scan itself is good
        keep({TOrphans::Failed, error.text()});
        m_site.ShowMessage(error.text(), core::LogError);
    }
    setStep(TScanProgress::Finishing);
}

// Empty: into the site.
QString TScanRun::whereStartLeads() const
{
    std::unique_lock guard(m_guard);
    QString shownAt = m_shownAt;
    guard.unlock();
    const auto lock = m_storage.Store().Lock();
    const TPage *start = m_storage.Store().Find(m_storage.GetChildren(-1).value(0, -1));
    const bool isReported = start && start->QP & qpRedirect;
    if (!start || (!isReported && shownAt.isEmpty()))
        return {};
    const bool isOthers = !isReported && !m_scanner.IsSiteURL(shownAt); // what stands as the start page
    const bool isAnswered = m_storage.GetCount({.all = qpInternal, .none = qpRedirect, .checked = true}) > isOthers;
    if (const TPage *shown = isReported ? m_storage.BehindRedirects(start) : nullptr)
        shownAt = shown->URL;
    const int pages = m_storage.GetCount({.all = qpSitePage, .none = qpRedirect, .checked = true});
    // All that a shop shows while it is closed. A log-in also has pages for those who have lost their password, or have none yet.
    const bool isShut = (pages == 1 || pages < m_pagesBefore / 3) && !zqScanUtils::WhatIsAskedFirst({.Url = start->URL, .FinalUrl = shownAt}).isEmpty();
    return isAnswered && !isShut ? QString() : isReported ? start->CondPhrase : shownAt;
}

// The scan reads such a site all the same, but what its visitors see is a warning.
void TScanRun::warnOfCertificate()
{
    const QString home = m_site.m_home + u'/';
    if (m_options->IsLocalScan || !home.startsWith(u"https:"))
        return;
    auto options = std::make_shared<Fetchmgr::TLoadOptions>(Fetchmgr::LoadManager()->ReadOptions(*m_scanner.GetOptions()));
    options->checkCertificate = true;
    options->longest = 10s;
    const auto answer = Fetchmgr::LoadManager()->Load({.url = home, .options = options, .onlyHead = true, .sentBy = home});
    if (answer.state == Fetchmgr::rsCertificate)
        doubt(tr("Browsers may warn visitors of this site, since its certificate can't be verified."), u'\n' + answer.text);
}

// A notice such as "Opening soon" or a log-in looks like a site of a few pages, and its reports find no fault.
bool TScanRun::hasLostPages() const
{
    return m_site.Counts().pages * 3 < m_pagesBefore;
}

void TScanRun::warnOfLostPages()
{
    if (hasLostPages())
        doubt(tr("Pages found: %1, and %2 by the scan before. Perhaps visitors see a notice in place of the site.")
                  .arg(m_site.ScanInfo().PagesCount).arg(m_pagesBefore));
}

// The clients' reports tell it, too.
void TScanRun::doubt(const QString &text, const QString &reason)
{
    m_site.Alarm(text + reason);
    const std::lock_guard lock(m_site.m_guard);
    m_site.m_doubt = (m_site.m_doubt + u' ' + text).trimmed();
}

void TScanRun::finish()
{
    const TAuditCounts counts = m_site.Counts();
    const bool isNoneLoaded = counts.brokenLinks && !m_storage.GetCount({.none = qpBroken | qpRedirect, .checked = true});
    m_outcome.unreachable = !m_outcome.stopped && (m_isCutOff || isNoneLoaded || !m_notice.isEmpty() || !whereStartLeads().isEmpty());
    attempt([this] {
        m_site.findHome();
        if (!m_outcome.stopped && !m_outcome.unreachable)
            warnOfCertificate();
    });
    const int seconds = m_site.ScanInfo().Seconds;
    {
        const std::lock_guard lock(m_site.m_guard);
        m_site.m_clock.invalidate();
        m_site.m_scan.Seconds = std::max(seconds, 1);
        m_site.m_scan.PagesCount = counts.pages;
    }
    const bool hasEnded = !m_outcome.stopped && !m_outcome.failed && !m_isCutOff;
    if (!hasEnded || isWhole() || counts.checked == counts.objects) { // some pages scanned again don't make it whole
        const std::lock_guard lock(m_site.m_guard);
        m_site.m_isPartial = m_site.m_stopped = !hasEnded;
    }
    if (counts.isCutOff && !m_site.IsPartial())
        m_site.ShowMessage(m_site.Notice(), core::LogWarning | core::HidesByItself);
    if (!m_site.m_stopped) // that may be worse than the saved one
        attempt([this] { keep(); });
    const TSite::Token token = std::move(m_token); // this run may be gone once that is
}

// An outage of some minutes doesn't replace the last good scan. Of that a restored backup has only the reports.
void TScanRun::keep()
{
    if (!m_outcome.unreachable) {
        warnOfLostPages();
        return m_site.SaveSession();
    }
    const auto hasReports = [this] { return m_site.m_datas->HasReport(m_site.m_datas->LoadSession().Scan.Date); };
    const QString elsewhere = whereStartLeads(), reason = m_storage.Pages(m_storage.GetBrokenPages()).value(0).CondPhrase;
    QString told = !m_notice.isEmpty() ? m_notice
        : elsewhere.isEmpty() ? tr("The start page could not be loaded: %1").arg(reason.trimmed())
        : tr("The address of this project only leads elsewhere, and no page of the site was found: %1\nMany public networks do so until you have "
             "logged in there with a web browser. If the site has moved, create a project for its new address, or add the new host to the internal "
             "URLs in the options.").arg(elsewhere);
    if (m_site.m_savedIsOwn && (TRadovozStorage::HasSavedPages(m_site.SiteID) || hasReports())) {
        m_site.returnToSaved();
        told += u'\n' + tr("The results of the last scan were kept.");
    } else {
        m_site.SaveSession();
    }
    m_site.ShowMessage(told, elsewhere.isEmpty() ? core::LogWarning | core::HidesByItself : core::LogError);
}

void TScanRun::attempt(const std::function<void()> &work)
{
    if (!m_site.attempt(work))
        m_outcome.failed = true;
}

void TScanRun::tell(const QList<int> &ids)
{
    const QList<TPage> pages = m_storage.Pages(ids);
    const std::lock_guard lock(m_guard);
    for (const TPage &page : pages) {
        const TScanRow row{page.ID, GetPageImageIndex(page), page.URL, page.CondPhrase, page.ContentTypeS, page.Title,
                           bool(page.QP & (qpBroken | qpBrokenAnchor))};
        if (const auto known = m_rowOf.constFind(page.ID); known != m_rowOf.cend()) {
            m_progress.rows[*known] = row;
        } else {
            m_rowOf[page.ID] = m_progress.rows.size();
            m_progress.rows += row;
        }
    }
}

void TScanRun::count()
{
    std::unique_lock lock(m_guard);
    if (!m_nextCount.hasExpired())
        return;
    m_nextCount = QDeadlineTimer::Forever;
    lock.unlock();
    auto storeLock = m_storage.Store().Lock();
    QElapsedTimer cost;
    cost.start();
    const TAuditCounts counts = m_site.Counts();
    storeLock.unlock();
    lock.lock();
    m_progress.counts = counts;
    m_nextCount.setRemainingTime(std::clamp<qint64>(cost.elapsed() * 50, 200, 2000)); // it keeps the crawler waiting
    lock.unlock();
    m_site.m_behavior.SignalProgress(counts.objects ? int(qint64(counts.checked) * 100 / counts.objects) : 0);
}

void TScanRun::setStep(TScanProgress::TStep step)
{
    const std::lock_guard lock(m_guard);
    m_progress.step = step;
}

TScanProgress TScanRun::TakeProgress()
{
    const std::lock_guard lock(m_guard);
    TScanProgress progress = m_progress;
    m_progress.rows.clear();
    m_rowOf.clear();
    return progress;
}

} // namespace radovoz
