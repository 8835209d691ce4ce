/*
 * Runs the analyser's jobs on threads of their own and reports their end, spreads a job's work
 * over the shared queue, and fills in what its reports have in common. A running job passes from
 * its thread into Execute, logs what that throws, and then posts OnDestroy to the main thread.
 * Stopping rests on a flag that loops poll and an event that wakes waits, both set by Cancel.
 * RunSubJobs waits on that event too, so a stop also drops what is still queued.
 */
#include "Gradecore/Jobs.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Gradecore/Density.h"
#include "Gradecore/ReportText.h"
#include "platform/network/Http.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqBase/uDebugLogs.h"
#include "zqExport/Branding.h"
#include "zqUTF/EncodingHTML.h"
#include "zqUtils/PatternFormat.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDir>
#include <QUrl>

using namespace Qt::StringLiterals;

namespace Gradecore {

void SaveJobLogIfNeeded(const QString &line)
{
    static zqBase::TEventLog log;
    // Runs once, at the first line logged. Without the switch the && ends early, so no Debug
    // folder is created and the log stays disabled.
    [[maybe_unused]] static const bool isSetUp = [] {
        log.FileName = platform::programFolder() + u"/Debug/Pagegrader.log"_s;
        return log.Enabled = platform::hasSwitch(u"joblog"_s) && QDir().mkpath(QFileInfo(log.FileName).path());
    }();
    log.WriteEventString(line);
}

void LogJobStep(const QString &what)
{
    SaveJobLogIfNeeded(what + u" on "_s + JobLogTime());
}

QString JobLogTime(const QDateTime &time)
{
    return time.toLocalTime().toString(u"yyyy-MM-dd HH:mm:ss");
}

TJobThread::TJobThread() : Cookies(std::make_shared<platform::CookieJar>()) {}

TJobThread::~TJobThread() = default;

void TJobThread::Run()
{
    try {
        Execute();
    } catch (const Abort &) {
    } catch (const EMessageForLog &error) {
        // This text is HTML already, so it takes its own way into the log; the handler must stand
        // before the general one.
        Log(core::withLinks(error.text()), core::LogError);
    } catch (...) {
        Log(platform::currentExceptionText(), core::LogError);
    }
    // Posted, not called: OnDestroy may delete the TRunningJob, whose destructor waits for this
    // very thread.
    Post(OnDestroy);
}

void TJobThread::Cancel()
{
    // The flag goes first, so that a thread woken by the event finds IsStopped() true.
    m_cancelled = true;
    m_stop.set();
}

void TJobThread::Log(const core::LogText &text, int kind, const QString &data) const
{
    SaveJobLogIfNeeded(text.html);
    zqVaxoUtils::MessageToMeX(LogSource, ProjectId, text, kind, data);
}

void TJobThread::Post(std::function<void()> call) const
{
    if (!call)
        return;
    // Holds only a weak reference, checked when the call's turn comes, so a job deleted meanwhile
    // isn't touched.
    zqBase::TBaseThread::AsyncPost([call = std::move(call), alive = std::weak_ptr(m_alive)] {
        if (!alive.expired())
            call();
    });
}

void TJobThread::RunSubJobs(int count, const TSubJob &work)
{
    constexpr int MostAtOnce = 8; // often they all ask one server
    if (count <= 0 || IsStopped())
        return;
    const auto queue = zqVaxoUtils::GetJobManager();
    if (!queue)
        throw Exception(tr("The job queue is missing"));

    const core::JobGroup group = core::newJobGroup();
    std::atomic<int> next = 0, done = 0;
    std::exception_ptr failure;
    std::once_flag failed;
    // Each runner draws the next index until none is left, so no index is done twice. With a count
    // of 20, eight runners share 0 to 19; with 3, there are three runners.
    const auto takeTurns = [&](zqBase::TBaseThread &worker) {
        for (int index; !IsStopped() && (index = next++) < count;) {
            try {
                work(index, worker);
            } catch (...) {
                // Only the first failure is kept. The other indexes still get their turn, and the
                // failed one counts as done.
                std::call_once(failed, [&] { failure = std::current_exception(); });
            }
            // Leaves before counting, so that done stays below count and the job is cancelled at
            // the end.
            if (worker.GetStopped())
                return;
            ++done;
        }
    };
    // The last job to go tells so, whether it has run or was dropped.
    const auto allGone = std::make_shared<platform::Event>(platform::Event::Manual);
    {
        // The deleter runs even for a null pointer, once the last copy is gone. The block gives up
        // this function's own copy; otherwise the event would never be set.
        const std::shared_ptr<void> token(nullptr, [allGone](void *) { allGone->set(); });
        for (int i = 0; i < std::min(count, MostAtOnce); ++i)
            core::runJob(group, [&takeTurns, token](zqBase::TBaseThread &worker) { takeTurns(worker); });
    }
    platform::Waitable *const ends[] = {allGone.get(), &m_stop};
    // 0 stands for allGone, the first in the list. After a stop the wait must still go on until
    // the runners are gone, because they use this function's locals by reference.
    if (platform::waitFor(ends, {}, platform::Serve::Calls) != 0) {
        queue->Cancel(group);
        platform::waitFor(*allGone, {}, platform::Serve::Calls);
    }
    if (done < count)
        Cancel(); // the queue itself was emptied
    if (failure)
        std::rethrow_exception(failure);
}

TRunningJob::TRunningJob(std::unique_ptr<TJobThread> job) : m_job(std::move(job))
{
    // Set before Start(), so that the thread finds it.
    m_thread.OnRun = [this](zqBase::TBaseThread &thread) {
        m_job->Run();
        thread.Terminate();
    };
    m_thread.Start();
}

TRunningJob::~TRunningJob()
{
    // Cancelling first wakes a job that waits for its sub-jobs; otherwise the wait below could
    // last until all of them were done.
    m_job->Cancel();
    m_thread.TerminateAndWaitFor();
}

TCustomJob::TCustomJob() : StyleSheetFile(zqVaxoUtils::GetCSSFilename()), StopWordsFile(TStopWords::ShippedFile())
{
    const auto settings = Crawlcfg::ConfigManager();
    if (!settings)
        return;
    const auto root = settings->GetRoot();
    if (root->GetValue(u"Rpt_Logo_Enabled"_s).toBool())
        LogoFile = root->GetValue(u"Rpt_Logo"_s).toString();
}

// Gives an empty text for a file that can't be opened, so a missing style sheet doesn't stop the
// report.
static QString textOfFile(const QString &fileName)
{
    QFile file(fileName);
    return !fileName.isEmpty() && file.open(QIODevice::ReadOnly) ? zqUTF::PageToUnicode(file.readAll()) : QString();
}

void TCustomJob::FillCommonTemplateVariables(Gradecommon::TWideTemplateParser &parser)
{
    // Taken once, so that all the times in the report agree.
    StartTime = QDateTime::currentDateTime();
    // The style goes into the report, which thus looks the same wherever it is sent.
    const QString header = zqExport::BrandingText(u"Header"_s).trimmed(), footer = zqExport::BrandingText(u"Footer"_s).trimmed();
    const bool hasLogo = QFileInfo(LogoFile).isFile();
    parser.VariableList += {u"ZUZ_CURDATA="_s + StartTime.toString(u"yyyy-MM-dd"),
                            u"ZUZ_CURTIME="_s + StartTime.toString(u"HH:mm"),
                            u"V_CREATED_ON="_s + zqUtils::FormatDate(u"d mmmm yyyy, hh:nn"_s, StartTime),
                            u"%LogoFile%="_s + HtmlEscape(QUrl::fromLocalFile(LogoFile).toString(QUrl::FullyEncoded)),
                            u"V_RES_URL="_s + PageLinkCell(SiteUrl, SiteUrl),
                            u"%ZUZ_CSS_STYLE%="_s + textOfFile(StyleSheetFile),
                            u"%ReportTopTitle%="_s + header,
                            u"%ReportBottomTitle%="_s + footer};
    // Selects either the block itself or the empty one: without a logo, AL_LOGO_PRESENT gets
    // EMPTY_BL.
    const auto show = [&](const QString &block, bool wanted) { parser.SetSelected(u"AL_"_s + block, wanted ? block : u"EMPTY_BL"_s); };
    show(u"LOGO_PRESENT"_s, hasLogo);
    show(u"HEADER_PRESENT"_s, hasLogo || !header.isEmpty());
    show(u"FOOTER_PRESENT"_s, !footer.isEmpty());
    show(u"SITE_PRESENT"_s, !SiteUrl.isEmpty());
}

} // namespace Gradecore
