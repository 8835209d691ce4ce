/*
 * Drives a report job from the first checks to the archive entry, and leaves the loading, the
 * analysis and the report's contents to overridable methods. Execute() runs the stages in a fixed
 * order because each works on what the former left: the user's page decides whether there is a
 * comparison at all, the engine's answers yield the competitors, and these are loaded before the
 * analysis. Pages are held once in m_pages and shared by pointer between the keywords. A stop is
 * looked at between the stages and again while the report is written.
 */
#include "Gradecore/CompareThread.h"
#include "Gradecommon/ReportArchive.h"
#include "Gradecore/HtmlAnalyzer.h"
#include "Gradecore/ReportText.h"
#include "core/Log.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Responds.h"
#include "zqScanUtils/PageFetcher.h"
#include <QFileInfo>

using namespace Gradecommon;
using namespace Qt::StringLiterals;

namespace Gradecore {

static const QString EmptyBlock = u"EMPTY_BL"_s;

TCompareThread::TCompareThread(TReportKind kind) : Cache(platform::programFolder() + u'/' + _AnCacheFolder), m_kind(std::move(kind)) {}

QString TCompareThread::templateFile() const
{
    return platform::programFile(u"Templates/Analyzer/"_s + m_kind.TemplateFile);
}

QString TCompareThread::configFile() const
{
    return platform::programFile(u"DB/"_s + m_kind.ConfigFile);
}

// Called before anything is loaded, so that a run which could not end in a report makes no
// requests. A folder that doesn't respond is no proof that the local page is missing, so the run
// then goes on.
void TCompareThread::checkFiles() const
{
    if (LocalPage && platform::responds(QFileInfo(PageUrl).path()) && !QFileInfo::exists(PageUrl)) {
        Log(tr("Page to analyze '%1' is not found. Please specify another path.").arg(PageUrl), core::LogWarning);
        throw Abort();
    }
    const auto support = core::withLinks(tr("<a href=\"sendmgr://SupportRequest\">contact Sorvane Support Team</a>."));
    const auto repair = core::withLinks(tr("Please close Sorvane, open Vaultry (its backup tool) and run the \"Check and "
                              "optimize\" operation. If the error persists, try to restore your data files from backup. If the backup file is "
                              "too old and you want to avoid losing important data, please %1"), support);
    const auto need = [](const QString &file, const QString &message, const core::LogText &remedy) {
        if (!QFileInfo::exists(file))
            throw EMessageForLog(core::withLinks(message, file, remedy));
    };
    need(configFile(), tr("Reports configuration file '%1' is not found. %2"), repair);
    need(templateFile(), tr("Template '%1' is not found. To inform Sorvane about the problem, please %2"), support);
    need(StopWordsFile, tr("Stop word list '%1' is not found. %2"), repair);
}

void TCompareThread::Execute()
{
    checkFiles();
    QSet<QString> seen;
    // Rebuilds the list from its old contents: "Red  Shoes " and "red shoes" leave the single
    // entry "Red Shoes", in the spelling that came first.
    for (const QString &keyword : std::exchange(KeywordList, {}))
        if (const QString text = keyword.simplified(); !text.isEmpty() && !seen.contains(text.toLower())) {
            seen += text.toLower();
            KeywordList += text;
        }
    std::ranges::sort(Ranks);
    // Without keywords there is still one entry, so that two pages can be compared under index 0.
    m_results.resize(size_t(std::max<qsizetype>(KeywordList.size(), 1)));
    m_competitors.resize(m_results.size());
    Cache.ReadUserParams();
    Cache.RemoveOutdated();
    const QString keywords = KeywordList.join(u", "_s);
    SaveJobLogIfNeeded(u"<--- BEGIN LOG --->"_s);
    SaveJobLogIfNeeded(CompetitorUrl.isEmpty()
        ? u"The task started on %1 (compare URL - %2 to pages ranked  %3 on the search engine '%4' by keywords - %5)"_s
              .arg(JobLogTime(), PageUrl, RankText(), Engine.Name, keywords)
        : u"The task started on %1 (compare - %2 to - %3 by keyword(s) - %4)"_s.arg(JobLogTime(), PageUrl, CompetitorUrl, keywords));

    // The percentage is where a phase ends; it begins where the last one ended. After a stop no
    // further work starts, but Execute() still reaches its closing log lines.
    const auto phase = [this](int lastPercent, size_t steps, const auto &work) {
        if (IsStopped())
            return;
        beginPhase(lastPercent, qsizetype(steps));
        work();
    };
    // Has to be the first, as UserPage() is the front. A deque leaves its elements in place when
    // others are added at the end, and the page pointers held elsewhere rely on that.
    m_pages.push_back({PageUrl, LocalPage});
    phase(20, 1, [&] { Load({&UserPage()}); });
    // With an error here the report is written at once and tells of the error; the progress then
    // runs from 20 straight to 100.
    if (!UserPage().HasError()) {
        phase(40, 1, [&] { queryTopResults(); });
        const std::vector<TPageSource *> others = chooseCompetitors();
        phase(75, others.size(), [&] { Load(others); });
        phase(95, LoadedPages().size(), [&] {
            Post(OnAnalysing);
            warnOfUnread();
            Analyse();
        });
    }
    phase(100, 1, [&] { writeReport(); });
    SaveJobLogIfNeeded((IsStopped() ? u"Successful task termination on "_s : u"The task successfully finished on "_s) + JobLogTime());
    SaveJobLogIfNeeded(u"<--- END LOG --->\n"_s);
}

void TCompareThread::beginPhase(int lastPercent, qsizetype steps)
{
    m_phaseBegin = std::exchange(m_phaseEnd, lastPercent);
    // With no competitors the count would be 0, and Step() divides by it.
    m_phaseSteps = int(std::max<qsizetype>(steps, 1));
    // Step() counts up before it reports, so from -1 the call below posts the very beginning of
    // the phase.
    m_stepsDone = -1;
    Step();
}

void TCompareThread::Step()
{
    // From 40 to 75 in 5 steps, the second step gives 40 + 35 * 2 / 5 = 54. Surplus calls stay at
    // the phase's end.
    const int done = std::min(++m_stepsDone, m_phaseSteps);
    if (OnProgress)
        Post(std::bind_front(OnProgress, m_phaseBegin + (m_phaseEnd - m_phaseBegin) * done / m_phaseSteps));
}

void TCompareThread::Load(const std::vector<TPageSource *> &pages)
{
    FetchPages(*this, pages, {.PageOnly = true, .AskLogin = pages == std::vector{&UserPage()}, .OnPage = [this] { Step(); }});
}

// The answers replace m_results as a whole. They must follow KeywordList one by one, because
// chooseCompetitors() uses their index for m_competitors too. Without a question the empty answers
// made in Execute() remain.
void TCompareThread::queryTopResults()
{
    const TEngineQuestion question{Engine.Code, TEngineQuestion::Rankings, TEngineQuestion::List, KeywordList};
    if (Engine.IsGeneral() || KeywordList.isEmpty())
        return;
    // Who asked for ranks is told why there are none; an engine without rules fails by itself, without a request.
    if (!Ranks.isEmpty() || (ShowsOwnRank() && question.CanBeAsked()))
        m_results = AskEngine(*this, question);
}

// Has to come before Analyse(), which finds Canonical and Unread filled in. A page with a warning
// still takes part in the comparison.
void TCompareThread::warnOfUnread()
{
    for (TPageSource *page : LoadedPages()) {
        if (!page->Local)
            page->Canonical = THTMLAnaliser(*page).GetCanonical();
        const QString reason = zqScanUtils::WhyUnread({.Url = page->URL, .FinalUrl = page->LoadedURL, .Html = page->Source});
        if (reason.isEmpty())
            continue;
        page->Unread = tr("Only what the server sends at first was analyzed. %1").arg(reason);
        Log(u"%1: %2"_s.arg(platform::readableUrl(page->URL), page->Unread), core::LogWarning);
    }
}

// Returns just the pages that are new and must be loaded. A page that ranks for two keywords, or
// is the user's own, is entered for each keyword but loaded once. A rank without a link is passed
// over, so a keyword may have fewer competitors than there are Ranks.
std::vector<TPageSource *> TCompareThread::chooseCompetitors()
{
    std::vector<TPageSource *> added;
    const auto findOrAdd = [&](const QString &address) {
        const auto found = std::ranges::find_if(m_pages, [&](const TPageSource &page) { return page.IsAt(address); });
        return found != m_pages.end() ? &*found : added.emplace_back(&m_pages.emplace_back(TPageSource{address}));
    };
    for (size_t keyword = 0; keyword < m_results.size(); ++keyword) {
        if (!CompetitorUrl.isEmpty())
            m_competitors[keyword].push_back({findOrAdd(CompetitorUrl), 0});
        for (const int rank : std::as_const(Ranks))
            if (const QString address = m_results[keyword].LinkAt(rank); !address.isEmpty())
                m_competitors[keyword].push_back({findOrAdd(address), rank});
    }
    return added;
}

std::vector<TPageSource *> TCompareThread::LoadedPages()
{
    std::vector<TPageSource *> pages;
    for (TPageSource &page : m_pages)
        if (!page.HasError())
            pages.push_back(&page);
    return pages;
}

QString TCompareThread::RankText() const
{
    QStringList numbers;
    for (const int rank : Ranks)
        numbers += QString::number(rank);
    return numbers.join(u',');
}

// A failed engine is told of even if no ranks were asked for; missing competitors only if they
// were.
void TCompareThread::ShowNoCompetitors(TWideTemplateParser &parser, int keyword) const
{
    const TEngineAnswer &answer = EngineResults(keyword);
    const bool hasFailed = !answer.ErrorCode.isEmpty();
    parser.SetSelected(u"AL_EMPTY_MSG"_s, hasFailed || (!Ranks.isEmpty() && Competitors(keyword).empty()) ? u"EMPTY_MSG"_s : EmptyBlock);
    parser.SetSelected(u"AL_NO_LNK"_s, hasFailed ? u"NOLNK_ERR"_s : u"NO_LNK"_s);
    if (QStringList *variables = parser.GetBlocLocVarList(u"NOLNK_ERR"_s))
        *variables = {u"V_SE_ERRFILE="_s + ErrorHelpLink(answer.ErrorCode), u"V_SE_ERRTEXT="_s + HtmlEscape(answer.ErrorText)};
}

void TCompareThread::writeReport()
{
    const TPageSource &page = UserPage();
    const QString keywords = KeywordList.join(u", "_s);
    TTemplateParser parser;
    LoadReportConfig(parser, configFile());
    parser.TemplFileName = templateFile();
    parser.VariableList = {u"V_REPORT_TITLE="_s + HtmlEscape(ReportTitle()), u"V_PAGE_LINK="_s + PageCell(page, PageUrl),
                           u"V_KEYWORDS="_s + HtmlEscape(keywords), u"V_ERRFILE="_s + ErrorHelpLink(page.ErrorText),
                           u"V_ERRTEXT="_s + HtmlEscape(page.ErrorDetail)};
    // VariableList was assigned as a whole above, so whatever adds to it has to come later.
    FillCommonTemplateVariables(parser);
    parser.SetSelected(u"AL_KEYWORDS_PRESENT"_s, keywords.isEmpty() ? EmptyBlock : u"KEYWORDS_PRESENT"_s);
    if (page.HasError()) {
        parser.SetSelected(u"AL_ANALSITEERR"_s, LocalPage ? u"LOCALPAGEERROR"_s : u"ANALSITEERR"_s);
        parser.SetSelected(u"AL_DATA"_s, EmptyBlock);
    } else {
        FillReport(parser);
    }
    // Wraps the handler that FillReport() may have set, hence after it. Each request for data
    // passes the stop on to the parser, which can't see the job.
    parser.OnNeedData = [this, fill = std::move(parser.OnNeedData)](TWideTemplateParser &sender, TBloc &block) {
        sender.SetStopped(IsStopped());
        if (fill)
            fill(sender, block);
    };

    // Other windows, and other processes, number their reports by the same archive.
    platform::NamedMutex archives(u"MAX_MUTEX_ALLJOBS_READ_TPFILE"_s);
    // Waits in short turns so that a stop is noticed even while another holds the archive. Nothing
    // has been written by then.
    while (!archives.lock(std::chrono::milliseconds(50)))
        if (IsStopped())
            return;
    // The mutex is already locked, so the guard only takes over its release. It is held until the
    // entry is saved; otherwise two reports could get the same name.
    const std::lock_guard lock(archives, std::adopt_lock);
    TWideRepArcManager archive;
    SetArcMProp(archive, m_kind.Stream, ReportsFolder, m_kind.ArchiveFile);
    const QString name = archive.GetNextRepFileName();
    parser.OutFileName = ReportsFolder + name;
    try {
        // The stop is tested before the result, so that a template cut short by it isn't reported
        // as an error.
        const bool isWritten = parser.ParsTemplate() >= 0;
        if (IsStopped()) {
            QFile::remove(parser.OutFileName);
            return;
        }
        if (!isWritten)
            throw Exception(tr("The blocks of %1 don't fit its settings.").arg(parser.TemplFileName));
        // Entered only once the file is complete. Add() has set RepIndex, which is carried over
        // into the new value.
        TWideReportItem &item = archive.ReportItems.Add();
        item = {item.RepIndex, name, ReportTitle(), StartTime, u"default"_s, u"<default>"_s, StoredPage, keywords, {}};
        archive.SaveToDocFile(m_kind.ArchiveFile);
    } catch (const Exception &error) {
        // Half a report without an entry would stay in the folder for good.
        QFile::remove(parser.OutFileName);
        // The text of a template error may hold links and is passed on as markup; other texts go
        // in as plain ones.
        const bool isHtml = dynamic_cast<const ELoadTemplateException *>(&error);
        throw EMessageForLog(core::withLinks(u"%1: %2"_s, tr("Could not create the report"), isHtml ? core::withLinks(error.text()) : error.text()));
    }
    // The phase has one step, so this posts 100, ahead of OnReportReady.
    Step();
    if (OnReportReady)
        Post(std::bind_front(OnReportReady, parser.OutFileName));
}

} // namespace Gradecore
