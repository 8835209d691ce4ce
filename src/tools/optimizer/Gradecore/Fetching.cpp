/*
 * Fetches pages with their robots.txt and style sheets, the pages that links lead to, and the
 * keywords of a single page. Web addresses go through Loader::load(), while local files are read
 * directly; failures to load a page end up in its error fields instead of being thrown.
 * FetchPages() first loads the pages in parallel and then fetches style sheets in rounds, since a
 * sheet may import others. Besides the data, the functions work out whether a result may be kept:
 * a file that is surely absent doesn't prevent that, one that may come later does.
 */
#include "Gradecore/Fetching.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Fetchmgr/uFetchmgrIntf.h"
#include "Gradecore/HtmlAnalyzer.h"
#include "JXHtmlLib/JXGetRefs.h"
#include "core/Log.h"
#include "platform/network/HostLookup.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqScanUtils/PageFetcher.h"
#include "zqUTF/EncodingHTML.h"
#include "zqUTF/ServerCode.h"
#include <QFileInfo>
#include <QUrl>

using namespace Fetchmgr;
using namespace Qt::StringLiterals;
using zqBase::TBaseThread;

namespace Gradecore {

namespace {

constexpr qint64 Largest = 16 << 20;
constexpr int MostStyleSheets = 100, DeepestImport = 5; // of one page

// Throws for a folder or a file above the limit before a byte is read. A path that doesn't exist
// passes this check and is left to readFile().
QByteArray readLocalFile(const QString &path)
{
    return platform::readFrom(QFileInfo(path).path(), [path] {
        const QFileInfo file(path);
        if (file.exists() && (!file.isFile() || file.size() > Largest))
            throw Exception(tr("%1 is no file of up to 16 MB").arg(path));
        return platform::readFile(path);
    });
}

// Ends the load of a film or an archive at its head.
struct OnlyWebPages : TBaseLoadContextHandler
{
    // Outlives the load, so that download() can tell an unwanted type from a page that grew too
    // large.
    QByteArray otherType;

    // A head without a type leaves otherType empty and the load goes on. Answers other than 200
    // aren't judged here, so that their code is what gets reported.
    bool OnHeaderEnd(const TLoadRequest &, const TLoadResult &soFar) override
    {
        const QByteArray type = soFar.head.value("Content-Type").toLower();
        if (soFar.head.status() == 200 && !type.contains("html"))
            otherType = type;
        return otherType.isEmpty();
    }
};

struct RetryLog : TBaseLoadContextHandler
{
    bool OnHttpRetry(const TLoadRequest &request, int attempts) override
    {
        SaveJobLogIfNeeded(u"%1: start retry - %2 at %3"_s.arg(request.url, QString::number(attempts + 1), JobLogTime()));
        return true;
    }
};

// One loader serves many sub-jobs at once. They share its options, so whatever changes these has
// to happen before the first load.
class Loader
{
public:
    explicit Loader(const TJobThread &job, bool askLogin = false);
    void askSilentServersOnce() { m_options->connection.retries = 1; }
    void loadPage(TPageSource &page, TBaseThread &worker, const QString &sentBy = {}) const;
    std::optional<QString> robotsTxt(const QString &pageAddress, TBaseThread &worker) const;
    std::optional<QString> styleSheet(const QString &address, const TPageSource &ofPage, TBaseThread &worker, bool &isGone) const;

private:
    TLoadResult load(const QString &address, TBaseThread &worker, std::vector<Ref<TBaseLoadContextHandler>> handlers = {},
                     const QString &sentBy = {}) const;
    void download(TPageSource &page, TBaseThread &worker, const QString &sentBy) const;

    const TJobThread &m_job;
    const Ref<ILoadManager> m_manager = LoadManager();
    const std::shared_ptr<TLoadOptions> m_options = std::make_shared<TLoadOptions>();
};

Loader::Loader(const TJobThread &job, bool askLogin) : m_job(job)
{
    if (!m_manager)
        throw Exception(tr("The load manager is missing"));
    // Of the stored options the connection settings alone are used. The user agent of the job is
    // set after them, or they would overwrite it.
    if (const auto settings = Crawlcfg::ConfigManager())
        m_options->connection = m_manager->ReadOptions(*settings->GetRoot()).connection;
    if (!job.UserAgent.isEmpty())
        m_options->connection.userAgent = job.UserAgent;
    m_options->lines = {"Cache-Control: no-cache"};
    m_options->stopSize = Largest;
    // The limit for a whole load is three minutes, or the timeout if that is longer: with a
    // timeout of five minutes it is five.
    m_options->longest = std::max<std::chrono::milliseconds>(std::chrono::minutes(3), m_options->connection.timeout);
    m_options->askLogin = askLogin;
}

TLoadResult Loader::load(const QString &address, TBaseThread &worker, std::vector<Ref<TBaseLoadContextHandler>> handlers,
                         const QString &sentBy) const
{
    // The manager would read files too, and many of these addresses come from strangers.
    const QString scheme = address.section(u':', 0, 0).toLower();
    if (scheme != u"http" && scheme != u"https")
        return {.text = tr("This is no web address.")};
    handlers.push_back(std::make_shared<RetryLog>());
    // Without a sender the address names itself, except where a login may be asked for; there the
    // sender stays empty.
    TLoadResult result = m_manager->Load({.url = platform::canonicalUrl(address), .cookies = m_job.Cookies, .thread = &worker,
                                          .options = m_options, .handlers = std::move(handlers),
                                          .sentBy = sentBy.isEmpty() && !m_options->askLogin ? address : sentBy});
    LogJobStep(result.ok() ? u"Retrieved page from %1 - %2 bytes"_s.arg(address, QString::number(result.body.size()))
                           : u"Could not retrieve %1 - %2 %3"_s.arg(address, QString::number(result.code), result.text));
    return result;
}

// Sets either the error fields or the source with what belongs to it. The unwanted type is asked
// about first, because an aborted load is otherwise reported as too large.
void Loader::download(TPageSource &page, TBaseThread &worker, const QString &sentBy) const
{
    const auto filter = std::make_shared<OnlyWebPages>();
    const TLoadResult result = load(page.URL, worker, {filter}, sentBy);
    page.LoadedURL = result.location.isEmpty() ? page.URL : result.location;
    if (!filter->otherType.isEmpty()) {
        page.ErrorText = NoWebPageError;
        page.ErrorDetail = tr("This is no web page, but %1.").arg(QString::fromLatin1(filter->otherType));
    } else if (result.state == rsAborted) {
        page.ErrorText = TooLargeError;
        page.ErrorDetail = tr("The page is larger than 16 MB.");
    } else if (result.state != rsAnswered || result.code != 200) {
        // Without a code the error is OtherError. A server's answer is shown with its code, as in
        // "404 Not Found", any other failure by its text alone.
        page.ErrorText = result.code ? QString::number(result.code) : OtherError;
        page.ErrorDetail = result.state == rsAnswered ? u"%1 %2"_s.arg(page.ErrorText, result.text).trimmed() : result.text;
    } else if (const QString gate = zqScanUtils::WhatIsAskedFirst({.Url = page.URL, .FinalUrl = page.LoadedURL}); !gate.isEmpty()) {
        // Even an answer of 200 counts as an error if WhatIsAskedFirst() returns a text for the
        // address asked for and the one reached.
        page.ErrorText = OtherError;
        page.ErrorDetail = gate;
    } else {
        page.Source = zqUTF::PageToUnicode(result.body, result.head.charset());
        // Measured in bytes of the body, not in characters of the converted text: 1536 bytes give
        // 1.5.
        page.SourceSizeKB = double(result.body.size()) / 1024;
        page.ModifiedDate = result.modified();
        page.RobotsHeader = JXHtmlLib::RobotsHeader(result.head);
    }
}

// Exceptions end here and become the error of this page, so one unreadable file doesn't end the
// work on the others.
void Loader::loadPage(TPageSource &page, TBaseThread &worker, const QString &sentBy) const
{
    try {
        if (!page.Local)
            return download(page, worker, sentBy);
        const QByteArray bytes = readLocalFile(page.URL);
        page.LoadedURL = page.URL;
        const QString text = zqUTF::PageToUnicode(bytes);
        page.Source = zqUTF::MarkupOf(text, u' ');
        // If MarkupOf() has altered the text, the report has to say that the visitor's page may
        // differ from the file.
        if (page.Source != text)
            page.Unread = tr("This is the file as it stands here. What the server adds to it is missing in this report.");
        page.SourceSizeKB = double(bytes.size()) / 1024;
        page.ModifiedDate = QFileInfo(page.URL).lastModified();
    } catch (const Exception &error) {
        page.ErrorText = page.Local ? MAD_LOCAL_PAGE_ERROR : OtherError;
        page.ErrorDetail = error.text();
    }
}

// A server that is only busy may have the file.
bool hasNone(const TLoadResult &result)
{
    // So 404 and 410 mean that there is no such file, whereas 429 and 503 leave it open.
    return result.state == rsAnswered && result.code >= 400 && result.code < 500 && result.code != 429;
}

// An empty text means that the site has no robots.txt; none means that it couldn't be found out.
// Callers must keep the two apart.
std::optional<QString> Loader::robotsTxt(const QString &pageAddress, TBaseThread &worker) const
{
    const TLoadResult result = load(platform::resolveUrl(pageAddress, u"/robots.txt").value_or(QString()), worker);
    if (result.ok())
        return QString::fromUtf8(result.body);
    return hasNone(result) ? std::optional(QString()) : std::nullopt;
}

std::optional<QString> Loader::styleSheet(const QString &address, const TPageSource &ofPage, TBaseThread &worker, bool &isGone) const
{
    // Files are read for local pages alone. A file address named by a page from the web goes on to
    // load(), which turns it down.
    if (const QUrl url(address); ofPage.Local && url.isLocalFile()) {
        try {
            return QString::fromUtf8(readLocalFile(url.toLocalFile()));
        } catch (const Exception &) {
            return {};
        }
    }
    // The path of a local page isn't passed on as the sender; load() then puts the address of the
    // sheet in its place.
    const TLoadResult result = load(address, worker, {}, ofPage.Local ? QString() : ofPage.LoadedURL);
    isGone = hasNone(result) || result.state == rsFailed; // a dead server would hold each analysis for minutes
    return result.ok() ? std::optional(QString::fromUtf8(result.body)) : std::nullopt;
}

// Fetches in rounds, since only a sheet that has come tells what it imports.
void fetchStyleSheets(TJobThread &job, std::vector<TPageSource *> pages)
{
    Loader loader(job);
    loader.askSilentServersOnce(); // a page may name one that has long been dead
    struct Sheet
    {
        TPageSource *page;
        QString address;
        std::optional<QString> text{};
        bool isGone = false;
    };
    // Remembers what was asked for on behalf of each page, over all rounds. That keeps failed
    // sheets and sheets that import each other from being fetched again, and the limit of 100
    // holds for the page, not for a round.
    std::map<TPageSource *, QSet<QString>> asked;
    bool isTold = false; // one warning will do
    for (int round = 0; round < DeepestImport && !pages.empty(); ++round) {
        // Sized beforehand so that each sub-job fills its own place and nothing moves while they
        // run.
        std::vector<QStringList> missing(pages.size());
        job.RunSubJobs(int(pages.size()), [&](int i, TBaseThread &) { missing[size_t(i)] = THTMLAnaliser(*pages[size_t(i)]).GetStyleSheetLinks(); });
        std::vector<Sheet> sheets;
        for (size_t i = 0; i < pages.size(); ++i)
            for (const QString &address : std::as_const(missing[i]))
                if (QSet<QString> &its = asked[pages[i]]; its.size() < MostStyleSheets && !its.contains(address)) {
                    its += address;
                    sheets.push_back({pages[i], address});
                }
        // The sub-jobs write to their own sheet only. Several sheets can belong to one page, so
        // the pages are changed afterwards, in the loop below.
        job.RunSubJobs(int(sheets.size()), [&](int i, TBaseThread &worker) {
            Sheet &sheet = sheets[size_t(i)];
            sheet.text = loader.styleSheet(sheet.address, *sheet.page, worker, sheet.isGone);
        });
        pages.clear();
        for (const Sheet &sheet : sheets) {
            // The exchange stands last so that the warning is used up only when it is really
            // given.
            if (!sheet.text && platform::isWebUrl(sheet.address) && !job.IsStopped() && !std::exchange(isTold, true)) {
                job.Log(tr("HTTP Get request failed! Check your internet connection and ensure that the page \"%1\" is available via your "
                           "browser.").arg(sheet.address), core::LogWarning);
            }
            // One sheet with an open outcome clears the flag, and later ones can't set it again: a
            // 404 leaves it as it was, a 503 clears it.
            sheet.page->KeepRobotsCSS &= sheet.text || sheet.isGone;
            if (!sheet.text)
                continue;
            sheet.page->ExternalCSS[sheet.address] = *sheet.text;
            // The next round takes only pages with a sheet that may import others. Sheets of one
            // page lie next to each other, so comparing with the last page is enough to avoid
            // duplicates.
            if (sheet.text->contains(u"@import", Qt::CaseInsensitive) && (pages.empty() || pages.back() != sheet.page))
                pages.push_back(sheet.page);
        }
    }
}

} // namespace

void FetchPages(TJobThread &job, const std::vector<TPageSource *> &pages, const TFetchOptions &options)
{
    // Only the pages themselves may ask for a login; robots.txt and style sheets go through a
    // loader that doesn't.
    const Loader forPages(job, options.AskLogin), loader(job);
    // Depends on HasError(), so it must be asked after the page was loaded. A page whose source
    // came from the cache can still need the rest.
    const auto needsMore = [&](const TPageSource *page) { return !options.PageOnly && !page->HasError() && !page->RobotsCSSFromCache; };
    job.RunSubJobs(int(pages.size()), [&](int index, TBaseThread &worker) {
        TPageSource &page = *pages[size_t(index)];
        if (!page.SourceFromCache)
            forPages.loadPage(page, worker);
        if (needsMore(&page) && !page.Local && !job.IsStopped())
            page.RobotsTxt = loader.robotsTxt(page.LoadedURL, worker);
        if (options.OnPage)
            options.OnPage();
    });
    // Asked again once the sub-jobs are done, so pages that failed to load drop out here.
    std::vector<TPageSource *> styled;
    std::ranges::copy_if(pages, std::back_inserter(styled), needsMore);
    fetchStyleSheets(job, styled);
}

// Returns the pages that could be read, in the order of the addresses; the others leave an entry
// without an address, which is removed at the end. The result is to be kept if more pages were
// read than may answer another time: 6 read and 3 busy says yes, 2 read and 3 busy says no, and so
// does nothing read at all.
TLinkedPages FetchLinkedPages(TJobThread &job, const QStringList &addresses, const TPageSource &readFor, bool &keep)
{
    const Loader loader(job);
    TLinkedPages pages(size_t(addresses.size()));
    // Counted by several sub-jobs at once, hence atomic.
    std::atomic<size_t> mayAnswer = 0;
    job.RunSubJobs(int(addresses.size()), [&](int index, TBaseThread &worker) {
        TPageSource page{addresses[index]};
        loader.loadPage(page, worker, readFor.LoadedURL);
        // An error text that is no number gives 0 and so isn't counted as a page that may answer
        // later.
        const int error = page.ErrorText.toInt();
        // Many old links come from sites that are gone. Without a connection the name server can't say so.
        mayAnswer += error == 429 || error == platform::SilentNameServer || (error >= 500 && !platform::isUnknownHost(error));
        if (!page.HasError() && !job.IsStopped() && !JXHtmlLib::IsFilledByScript(page.Source)) // what such a page is about is unknown
            pages[size_t(index)] = THTMLAnaliser(page).AsLinkedPage(readFor);
    });
    std::erase_if(pages, [](const TLinkedPage &page) { return page.URL.isEmpty(); });
    keep = mayAnswer < pages.size();
    return pages;
}

// Logs why there are no keywords, or hands them to OnKeywords. Nothing is reported after a stop.
void TGetKeywordsFromPageThread::Execute()
{
    TPageSource page{PageAddress, LocalFile};
    FetchPages(*this, {&page}, {.PageOnly = true, .AskLogin = true});
    if (IsStopped())
        return;
    if (page.HasError() && LocalFile)
        return Log(tr("The local page is not accessible at the moment. It may be used by another process or file does not exist."),
                   core::LogError);
    if (page.HasError()) {
        const int code = page.ErrorText.toInt();
        // For an answer such as 404 download() has already put the code into the detail; from 1000
        // on it is added here.
        const QString detail = code >= 1000 ? page.ErrorText + u' ' + page.ErrorDetail : page.ErrorDetail;
        const QString text = tr("Could not retrieve your page. HTTP error code: %1").arg(detail);
        return code >= 1000 ? Log(text, core::LogError | core::GoesWhenClicked, u"connection.test"_s) : Log(text, core::LogWarning);
    }
    const QString keywords = THTMLAnaliser(page).GetKeywords();
    // The posted call holds its own copies of the handler and the keywords, so it doesn't depend
    // on the local variables here.
    if (keywords.isEmpty())
        Log(tr("Your page does not have a META Keywords tag"), core::LogWarning);
    else if (OnKeywords)
        Post(std::bind_front(OnKeywords, keywords));
}

} // namespace Gradecore
