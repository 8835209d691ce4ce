#include "Allycore/CheckAgreement.h"
#include "Allycore/ErrorsForm.h"
#include "Allycore/PartnerToolsUnit.h"
#include "framework/contracts/Hubcfg.h"
#include "platform/network/HttpEngine.h"
#include "platform/network/Urls.h"
#include "zqScanUtils/UrlParse.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqwtool/PageText.h"
#include <QRegularExpression>
#include <QUrl>

using namespace Allyfetch;
using namespace zqScanUtils;

namespace Allycore {
namespace {

constexpr int MostLinks = 500; // of one page: a hostile one could have a hundred thousand

// A refusal, a busy or a silent server says nothing of the page.
TFact exists(const TFetchedPage &page)
{
    return page.Error.isEmpty() ? Yes : page.Code == 404 || page.Code == 410 ? No : Unknown;
}

bool hasAnswered(const TFetchedPage &page)
{
    return page.Code >= 200 && page.Code < 1000;
}

bool isViolated(const TjxPartnerAgreement &agreement)
{
    return agreement.Worst() >= rViolation;
}

// Then it is my own page or link that fails.
bool isKeptByPartner(TjxPartnerAgreement agreement)
{
    agreement.Criteria[cMyPage] = agreement.Criteria[cMyLink] = rNotApplicable;
    return !isViolated(agreement);
}

// Scheme, "www.", case, a last slash, "index.html" and the marks of blogs and advertisements make no other page.
QString pageKey(const QString &url)
{
    return WithoutStartPage(UrlNormW(WithScheme(WithoutSource(url.trimmed())), uoAddress, upPage | upNoWww | upNoLastSlash).toLower());
}

// What its visitors read; a page that isn't there is like no other.
QString shownBy(const TFetchedPage &page)
{
    if (exists(page) != Yes)
        return page.Url;
    JXHtmlLib::TjxWideHTMLParser parser;
    parser.Parse(page.Html);
    return zqwtool::RawText(parser.Root);
}

// Where a link leads that goes through a counter: "/out?url=https%3A%2F%2Fshop.test%2F". A button that shares a page is no link to it.
QString behindCounter(const QString &url)
{
    static const QRegularExpression next(R"(^\w+://[^/]+/(?!([^?]*/)?(share\w*|sharing|intent|submit|pin)[/?.]).*?[?&](?:\w+=)?(?<page>https?(:|%3A)[^&#]*))",
                                         QRegularExpression::CaseInsensitiveOption);
    return QUrl::fromPercentEncoding(next.match(url).captured(u"page").toUtf8());
}

// A page's own site gets no log-in either: with one, a link may act, as "Delete" beside each entry of a list.
QString senderOf(const jxHtmlAnalyzer::TPageRef &ref, const TAgreement &terms, bool isMyPage)
{
    const QString from = WithScheme(isMyPage ? terms.MyFrom : terms.PartnerFrom);
    const bool isOwn = isMyPage ? ref.IsInbound : QUrl(ref.Url).host() == QUrl(from).host(); // mine also with another "www."
    return isOwn ? "file:///" : from;
}

bool isUsualCounter(const QString &url)
{
    static const QRegularExpression counter(R"(/(go|goto|out|outbound|exit|visit|away|link|redir|redirect|recommends|refer|click|jump)(\.\w+)?([/?]|$))"
                                            R"(|[?&](do=go|task=(weblink\.go|visit))(&|$))", QRegularExpression::CaseInsensitiveOption);
    return GetSiteUrlAfterDomain(url).contains(counter);
}

// Whether a page that fails may still send visitors on: a usual counter, or any page of a site that is silent or has had too many requests.
bool mayLeadOn(const TFetchedPage &page)
{
    constexpr int timedOut = 10060;
    return page.Code == timedOut || platform::IsTooMuch(page.Head) || isUsualCounter(page.Url);
}

// The site to which a whole site has moved for good, or itself. Log-ins and maintenance send visitors on only for now, hotels' networks do so
// or to a private address, and a shop that has become a page at a social network doesn't own the others there.
QString siteNow(QString url, const std::stop_token &stop)
{
    constexpr int mostSteps = 5, privateAddress = 10013, privateName = 10049;
    QString before = url;
    for (int step = 0; step < mostSteps && platform::isWebUrl(url); ++step) {
        const platform::HttpAnswer answer = platform::fetch({.url = url, .connection = Hubcfg::UserConnection(), .total = std::chrono::seconds(20),
            .maxBody = 0, .redirects = 0, .askLogin = false, .sentBy = step ? before : "file:///", .stopped = [&] { return stop.stop_requested(); }});
        if (answer.error == privateAddress || answer.error == privateName)
            return GetSiteDomain(before);
        const int status = answer.head.status();
        const QString next = platform::resolveUrl(url, answer.head.location()).value_or(QString());
        const bool isForGood = (status == 301 || status == 308) && platform::isWebUrl(next) && GetSiteUrlAfterDomain(next) == u"/";
        if (status / 100 != 3 || (GetSiteDomain(next) != GetSiteDomain(url) && !isForGood))
            break;
        before = std::exchange(url, next);
    }
    return GetSiteDomain(url);
}

} // namespace

TCheckAgreement::TCheckAgreement(TjxPartnerAgreements agreements, bool interactive)
    : m_projectId(agreements.ProjectId), m_agreements(std::move(agreements.Agreements)), m_rank(interactive), m_index(interactive)
{
    std::erase_if(m_agreements, [](const TjxPartnerAgreement &agreement) { return agreement.Hidden; });
    connectParts();
}

void TCheckAgreement::SetAgreementId(const QList<int> &ids)
{
    if (!ids.isEmpty())
        std::erase_if(m_agreements, [&](const TjxPartnerAgreement &agreement) { return !ids.contains(agreement.Id); });
}

void TCheckAgreement::connectParts()
{
    for (jxIPartnerProcess *part : parts()) {
        part->OnTimeProgress = [this, part](const TTimeProgress &progress) { tellProgress(*part, progress); };
        connect(this, &TPartnerWorker::OnSuspend, this, [part] { part->Suspend(); });
        connect(this, &TPartnerWorker::OnResume, this, [part] { part->Resume(); });
    }
    for (TSimplyScanner *loader : {&m_pages, &m_scanner}) {
        loader->OnPage = loader->OnError = [this](int row, const TFetchedPage &page) { receive(m_rows[row], page); };
        loader->AcceptError = [this](const TFetchedPage &page, const TPageRequest &) {
            const std::lock_guard lock(m_results);
            return m_failed.contains(page.Url);
        };
    }
    m_rank.OnCount = [this](int place, int, qint64 rank, const QString &) {
        const std::lock_guard lock(m_results);
        touch(place).CheckData.first().TrafficRank = int(std::min<qint64>(rank, INT_MAX));
    };
    m_index.OnCount = [this](int place, int engineId, qint64 count, const QString &) {
        const std::lock_guard lock(m_results);
        for (TjxPartnerAgreementIndexSe &engine : touch(place).IndexEngines) {
            if (engine.EngineId == engineId)
                engine.PagesCount = int(std::min<qint64>(count, INT_MAX));
        }
    };
    m_rank.OnError = [this](int, const QString &phrase) { Message(tr("Error get rank") + ' ' + phrase); };
    m_index.OnError = [this](int, const QString &phrase) { Message(tr("Error get index") + ' ' + phrase); };
}

void TCheckAgreement::initialize(size_t place)
{
    TjxPartnerAgreement &agreement = m_agreements[place];
    const TAgreement &terms = agreement.Terms;
    if (agreement.Worst() < rUnknown)
        m_keptBefore.insert(agreement.Id);
    agreement.ResetCheckResults();
    if (terms.HasMyLink() && !terms.MyFrom.isEmpty())
        addRow(m_pages, {TRow::MyPage, place}, {terms.MyFrom});
    if (!terms.HasPartnerLink() || terms.PartnerFrom.isEmpty())
        return;
    for (qsizetype agent = 0; agent < (terms.CheckAgents ? agreement.CheckData.size() : 1); ++agent)
        addRow(m_pages, {TRow::PartnerPage, place, agent}, {terms.PartnerFrom, agent ? agreement.CheckData[agent].Agent.Name : QString()});
    m_rank.AddURL(int(place), terms.PartnerFrom);
    if (terms.CheckSecondary) {
        for (const TjxPartnerAgreementIndexSe &engine : std::as_const(agreement.IndexEngines))
            m_index.AddURL(int(place), terms.PartnerFrom, {engine.EngineId});
    }
}

void TCheckAgreement::Execute()
{
    m_projectUrl = GetProjectUrl(m_projectId);
    for (size_t place = 0; place < m_agreements.size(); ++place)
        initialize(place);
    for (const jxIPartnerProcess *part : parts()) {
        if (part->Count() > 0 || part == &m_scanner)
            m_progress[part] = {};
    }
    const std::stop_callback passOn(StopToken(), [this] { std::ranges::for_each(parts(), &jxIPartnerProcess::Stop); });
    const auto wait = [this](jxIPartnerProcess &part) {
        try {
            part.Wait();
        } catch (...) { // what the others have found is still worth keeping
            Message(platform::currentExceptionText());
        }
    };
    m_rank.Start();
    m_index.Start();
    m_mySiteNow = siteNow(WithScheme(m_projectUrl), StopToken());
    m_pages.Start();
    wait(m_pages);
    for (const auto &[place, page] : std::exchange(m_myPages, {})) { // now that it is known which partners have moved
        const std::lock_guard lock(m_results);
        checkMyUrl(place, page);
    }
    m_scanner.Start();
    wait(m_scanner);
    wait(m_index);
    wait(m_rank);

    leaveUnreached();
    std::ranges::for_each(m_agreements, &TjxPartnerAgreement::Recalculate);
    std::erase_if(m_agreements, [this](const TjxPartnerAgreement &agreement) {
        const bool isOpen = agreement.Worst() == rUnknown || std::ranges::count(agreement.Links, Unknown, &TjxPartnerLink::Broken);
        return !agreement.Default().ScanDate.isValid() || (IsStopped() && isOpen);
    });
    try {
        SaveCheckResults(m_projectId, m_agreements);
    } catch (const Exception &error) {
        Message(tr("The results of the review could not be saved: %1").arg(error.text()));
        Post([this] { m_isSaved = false; });
    }
    if (!IsStopped())
        Progress(100);
}

// Without a connection no site answers. Many public networks show their own page in place of any other, some at the address that was asked for,
// and let no encrypted one through.
void TCheckAgreement::leaveUnreached()
{
    std::set<QString> asked;
    for (const auto &[end, sites] : m_sitesByEnd)
        asked.insert(sites.begin(), sites.end());
    m_sitesByEnd.erase(QString());
    const QString end = m_sitesByEnd.empty() ? QString() : m_sitesByEnd.begin()->first;
    const bool isOnePage = m_sitesByEnd.size() > 1 && m_shown.size() == 1;
    const bool isReached = !isOnePage && (m_sitesByEnd.size() > 1 || asked.contains(end));
    const auto hasLinks = [](const TjxPartnerAgreement &agreement) {
        return std::ranges::any_of(agreement.Links, [](const TjxPartnerLink &link) { return link.AgentId >= 0; });
    };
    if (isReached || asked.size() < 2 || std::ranges::any_of(m_agreements, hasLinks))
        return;
    std::ranges::for_each(m_agreements, &TjxPartnerAgreement::ResetCheckResults);
    Message((end.isEmpty() ? tr("None of the sites has answered, as without a connection to the Internet.")
             : isOnePage ? tr("All sites show the same page. Many public networks do so until you have logged in there with a web browser.")
                         : tr("All pages lead to %1. Many public networks do so until you have logged in there with a web browser.").arg(end))
            + u' ' + tr("The earlier results were kept."));
}

void TCheckAgreement::addRow(TSimplyScanner &loader, const TRow &row, const TPageRequest &request)
{
    loader.AddItem(int(m_rows.size()), request);
    m_rows.push_back(row);
}

TjxPartnerAgreement &TCheckAgreement::touch(size_t place)
{
    const QDateTime now = QDateTime::currentDateTime();
    for (TjxPartnerCheckData &seen : m_agreements[place].CheckData)
        seen.ScanDate = now;
    return m_agreements[place];
}

void TCheckAgreement::receive(TRow row, const TFetchedPage &page)
{
    const std::lock_guard lock(m_results);
    TjxPartnerAgreement &agreement = touch(row.Agreement);
    const TFact found = exists(page);
    const bool isElsewhere = !page.FinalUrl.isEmpty() && GetSiteDomain(page.FinalUrl) != GetSiteDomain(page.Url);
    // Most of a page's links have nothing to do with the agreement, whatever they answer.
    const bool isOnMyPage = row.IsDetour && agreement.Links[row.Index].MyLink;
    const auto leads = [&](const QString &url) { return leadsThere(row.Agreement, isOnMyPage, url); };
    const bool isRight = row.IsDetour && (leads(page.FinalUrl) || std::ranges::any_of(page.Passed, leads)); // the agreed page may lead on to "/en/"
    const QString &from = isOnMyPage ? agreement.Terms.MyFrom : agreement.Terms.PartnerFrom;
    const bool isOthers = row.IsDetour && row.Page.isEmpty()
        && (GetSiteDomain(page.Url) != GetSiteDomain(WithScheme(from)) || !mayLeadOn(page) || (isElsewhere && !isRight)
            || (!isOnMyPage && !HasAgreedText(agreement.Terms, agreement.Links[row.Index].LinkText)));
    if (found == Unknown && !isOthers && m_failed.insert(row.IsDetour ? GetSiteDomain(page.Url) : page.Url).second)
        Message(tr("Error get page") + QString(" %1: %2").arg(platform::readableUrl(page.Url), page.Error));
    switch (row.What) {
    case TRow::MyPage:
        m_myPages.emplace_back(row.Agreement, page);
        return;
    case TRow::PartnerPage:
        return checkHisUrl(row.Agreement, row.Index, page);
    case TRow::LinkTarget:
        agreement.Links[row.Index].Broken = found == Unknown ? Unknown : TFact(found == No);
        if (row.IsDetour && (row.Page.isEmpty() ? (found != Unknown || isOthers) && !isRight
                                                : hasAnswered(page) && pageKey(page.FinalUrl) != pageKey(row.Page)))
            agreement.Links[row.Index] = {.AgentId = -1, .Broken = No}; // nobody's: it isn't stored
        return;
    case TRow::RobotsTxt:
        agreement.CheckData.first().CloakRobots = found == Yes ? TFact(BlockedByRobotsTxt(row.Page, page.Html)) : found;
        return;
    }
}

std::optional<jxHtmlAnalyzer::TPageAnalysis> TCheckAgreement::read(size_t place, const TFetchedPage &page, const TjxPartnerLink &like, TFact &isThere)
{
    isThere = exists(page);
    m_sitesByEnd[hasAnswered(page) ? GetSiteDomain(page.FinalUrl) : QString()].insert(GetSiteDomain(page.Url));
    if (hasAnswered(page))
        m_shown.insert(qHash(shownBy(page)));
    const QString mySite = GetSiteDomain(WithScheme(m_projectUrl));
    const QString end = GetSiteDomain(page.FinalUrl);
    if (!like.MyLink && (end == mySite || end == m_mySiteNow) && GetSiteDomain(page.Url) != end)
        isThere = end == mySite ? No : Unknown; // it only leads to mine, which links to itself; or all lead there, as in a hotel's network
    if (isThere != Yes)
        return {};
    const auto analysis = jxHtmlAnalyzer::Analyze(page.Html, page.FinalUrl, page.Head);
    const QString other = like.MyLink ? GetSiteDomain(WithScheme(m_agreements[place].PartnerDomain)) : mySite;
    const auto leadsOn = [&](const jxHtmlAnalyzer::TPageRef &ref) { // a frame of its own site holds what hasn't been read
        return ((ref.IsInbound && ref.Type != JXHtmlLib::trFrame) || GetSiteDomain(ref.Url) == other) && LeadsVisitorsOn(ref.Url);
    };
    const QString reason = addLinks(place, analysis, like) ? QString() : WhyUnread(page, std::ranges::any_of(analysis.Refs, leadsOn));
    if (reason.isEmpty())
        return analysis;
    isThere = Unknown;
    if (m_failed.insert(page.Url).second)
        Message(tr("The links of %1 could not be checked.").arg(platform::readableUrl(page.Url)) + u' ' + reason);
    return {};
}

void TCheckAgreement::checkMyUrl(size_t place, const TFetchedPage &page)
{
    read(place, page, {.MyLink = true}, m_agreements[place].CheckData.first().MyPageIs);
}

void TCheckAgreement::checkHisUrl(size_t place, qsizetype agent, const TFetchedPage &page)
{
    TjxPartnerCheckData &seen = m_agreements[place].CheckData[agent];
    if (const auto analysis = read(place, page, {.AgentId = seen.Agent.Id}, seen.PartnerPageIs)) {
        seen.PartnerPageTitle = analysis->Title;
        seen.OutboundLinks = analysis->OutboundCount();
        if (const QString site = GetSiteDomain(page.FinalUrl); site != GetSiteDomain(page.Url))
            m_movedTo[place] = site;
    }
    // The file of the host where the page really lies, once that has answered.
    if (agent == 0 && hasAnswered(page) && m_agreements[place].Terms.CheckRobots) {
        addRow(m_scanner, {.What = TRow::RobotsTxt, .Agreement = place, .Page = page.FinalUrl},
            {.Url = platform::resolveUrl(page.FinalUrl, u"/robots.txt").value_or(QString()), .Wanted = TPageRequest::TextFile});
    }
}

// Those that lead where they should; false: none.
bool TCheckAgreement::addLinks(size_t place, const jxHtmlAnalyzer::TPageAnalysis &page, const TjxPartnerLink &like)
{
    TjxPartnerAgreement &agreement = m_agreements[place];
    const QString &target = like.MyLink ? agreement.Terms.MyTo : agreement.Terms.PartnerTo;
    static const QRegularExpression partnersName("(?<=[?&])(?:ref|from|source|src|via|partner)=[^&#]*"); // "ref=blog24" could be a product, too
    int count = 0;
    for (const jxHtmlAnalyzer::TPageRef &ref : page.Refs) {
        const bool mayLeadThere = !target.isEmpty() || !ref.IsInbound;
        const QString next = behindCounter(ref.Url);
        const auto leads = [&](const QString &url) { return leadsThere(place, like.MyLink, url); };
        const bool isDirect = mayLeadThere && (leads(ref.Url) || leads(QString(ref.Url).replace(partnersName, "ref=")));
        if ((!isDirect && (next.isEmpty() || !leads(next))) || ++count > MostLinks)
            continue;
        // As from a local file: it gets no log-in, but the user's site may lie in his own network. What only names it could be his router there.
        const QString sentBy = isDirect ? "file:///" : senderOf(ref, agreement.Terms, like.MyLink);
        addRow(m_scanner, {TRow::LinkTarget, place, agreement.Links.size()}, {.Url = ref.Url, .Wanted = TPageRequest::Answer, .SentBy = sentBy});
        agreement.Links += {like.AgentId, ref.Url, ref.Text, TLinkType(ltText + int(ref.Type)), TFact(ref.Nofollow), like.MyLink};
    }
    if (count == 0)
        addDetours(place, page, like, target);
    return count > 0;
}

// A page of mine as it was called before my whole site has moved: partners may link to either address.
QString TCheckAgreement::beforeMove(const QString &url) const
{
    const QString project = WithScheme(m_projectUrl), site = GetSiteDomain(WithScheme(url));
    return site == m_mySiteNow && site != GetSiteDomain(project) ? platform::resolveUrl(project, GetSiteUrlAfterDomain(url)).value_or(url) : url;
}

// To the agreed page; without one anywhere on the site, which may have moved.
bool TCheckAgreement::leadsThere(size_t place, bool isMyLink, const QString &url) const
{
    const TjxPartnerAgreement &agreement = m_agreements[place];
    const QString &target = isMyLink ? agreement.Terms.MyTo : agreement.Terms.PartnerTo;
    const auto keyOf = [&](const QString &each) { return (target.isEmpty() ? GetSiteDomain : pageKey)(isMyLink ? each : beforeMove(each)); };
    const QString key = keyOf(url), wanted = keyOf(!target.isEmpty() ? target : WithScheme(isMyLink ? agreement.PartnerDomain : m_projectUrl));
    return key == wanted || (isMyLink && target.isEmpty() && key == m_movedTo.value(place, wanted));
}

// Many sites send their visitors on by pages of their own, such as "/go/shop" or "/links/17". Pages move, as the start page to "/en/": then the one
// that is linked leads to the agreed one, or this to that. My whole site may have moved, too, and its former address lead to the new one. Only the
// answers tell, so all links are asked.
void TCheckAgreement::addDetours(size_t place, const jxHtmlAnalyzer::TPageAnalysis &page, const TjxPartnerLink &like, const QString &target)
{
    const TAgreement &terms = m_agreements[place].Terms;
    auto &links = m_agreements[place].Links;
    std::set<QString> asked; // a directory has several links for each of its sites: at the picture, the title and "Visit"
    for (const jxHtmlAnalyzer::TPageRef &ref : page.Refs) {
        if (asked.size() == MostLinks && !asked.contains(ref.Url))
            continue;
        asked.insert(ref.Url);
        const bool isSameSite = !target.isEmpty() && GetSiteDomain(beforeMove(ref.Url)) == GetSiteDomain(WithScheme(beforeMove(target)));
        // As in addLinks(): only the user's site may lie in his own network. The name servers of a partner's could send us to the router there.
        const QString sentBy = isSameSite ? "file:///" : senderOf(ref, terms, like.MyLink);
        const auto wanted = isUsualCounter(ref.Url) ? TPageRequest::WebPage : TPageRequest::Answer; // simple ones are pages with a refresh tag
        const auto add = [&](const QString &url, const QString &end) {
            addRow(m_scanner, {.What = TRow::LinkTarget, .Agreement = place, .Index = links.size(), .Page = end, .IsDetour = true},
                {.Url = url, .Wanted = wanted, .SentBy = sentBy});
            links += {like.AgentId, ref.Url, ref.Text, TLinkType(ltText + int(ref.Type)), TFact(ref.Nofollow), like.MyLink};
        };
        add(ref.Url, isSameSite ? target : QString());
        if (isSameSite)
            add(target, ref.Url);
    }
}

void TCheckAgreement::tellProgress(const jxIPartnerProcess &part, const TTimeProgress &progress)
{
    const std::lock_guard lock(m_results);
    const int before = std::exchange(m_progress[&part], progress).Percent;
    if (progress.Percent == before && m_told.isValid() && !m_told.hasExpired(100))
        return;
    m_told.start();
    int sum = 0;
    const TTimeProgress *slowest = &progress;
    for (const auto &[whose, each] : m_progress) {
        sum += each.Percent;
        if (each.TimeLeft > slowest->TimeLeft)
            slowest = &each;
    }
    Progress(sum / int(m_progress.size()), slowest->Text, slowest->TimeLeft);
}

qsizetype TCheckAgreement::ViolatedCount() const
{
    return std::ranges::count_if(m_agreements, isViolated);
}

QStringList TCheckAgreement::TakeNewlyViolated()
{
    const QString group = QStringLiteral("Partners"), name = QStringLiteral("violations.told");
    zqVaxoUtils::TZQStorage storage;
    QStringList told = storage.ReadVariant(m_projectId, group, name).toString().split(u',', Qt::SkipEmptyParts), domains;
    for (const TjxPartnerAgreement &agreement : m_agreements) {
        const QString id = QString::number(agreement.Id);
        if (m_keptBefore.contains(agreement.Id)) // as the user has seen in a review of his own
            told.removeOne(id);
        if (isViolated(agreement) && !told.contains(id)) {
            told += id;
            const TjxPartnerLink *const link = agreement.BestPartnerLink(0);
            const QString whose = link && link->Broken == Yes ? tr("%1 (links to a page of yours that is missing)")
                : isKeptByPartner(agreement) ? tr("%1 (your own link)") : QStringLiteral("%1");
            domains += whose.arg(agreement.PartnerDomain);
        } else if (agreement.Worst() < rUnknown) { // a page that didn't answer has mended nothing
            told.removeOne(id);
        }
    }
    storage.WriteVariant(m_projectId, group, name, told.join(u','));
    domains.removeDuplicates();
    return domains;
}

void TCheckAgreement::ShowError()
{
    if (!m_isSaved || std::ranges::none_of(parts(), &jxIPartnerProcess::HasErrors))
        return TPartnerWorker::ShowError();
    const auto line = [](const jxIPartnerProcess &part) { return part.HasErrors() ? TShowErrors([&part] { part.ShowError(); }) : TShowErrors(); };
    TPartnerErrorCheckAgreementsForm form{.Pages = line(m_pages), .Links = line(m_scanner), .Indexed = line(m_index)};
    if (TGetRank::CanAsk())
        form.Rank = line(m_rank);
    form.ShowModal();
}

} // namespace Allycore
