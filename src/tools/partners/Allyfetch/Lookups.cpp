#include "Allyfetch/Lookups.h"
#include "JXSEDialogs/ShowErrors.h"
#include "JXSEJobCmn/KBWork.h"
#include "platform/threads/Sync.h"
#include <QRegularExpression>

using namespace JXSEJobCmn;

namespace Allyfetch {

TCountLookup::TCountLookup(int toolId, int mode, bool interactive)
{
    m_start.ToolId = toolId;
    m_start.Mode = mode;
    m_start.NormalizeUrls = true;
    m_start.Interactive = interactive;
}

bool TCountLookup::canAsk(int engine)
{
    if (!m_canAsk.contains(engine))
        m_canAsk[engine] = TJXSEKBWork().GetRules(engine, m_start.ToolId, m_start.Mode).has_value();
    return m_canAsk[engine];
}

void TCountLookup::AddURL(int id, const QString &url, const QList<int> &engines)
{
    static const QRegularExpression scheme(QStringLiteral("^https?://"), QRegularExpression::CaseInsensitiveOption);
    const QString phrase = url.trimmed().remove(scheme);
    for (const int engine : engines) {
        if (phrase.isEmpty() || !canAsk(engine))
            continue;
        m_ids[phrase].insert(id);
        if (!m_start.SeIds.contains(engine))
            m_start.SeIds += engine;
    }
}

void TCountLookup::Execute(const std::stop_token &stop)
{
    for (const auto &[phrase, ids] : m_ids)
        m_start.Phrases += phrase;

    platform::Event finished(platform::Event::Manual);
    std::exception_ptr failure;
    QString trouble;
    const auto forEachId = [&](int phraseIndex, const auto &tell) {
        try {
            const QString &phrase = m_start.Phrases.at(phraseIndex);
            for (const int id : m_ids.at(phrase))
                tell(id, phrase);
        } catch (...) {
            failure = std::current_exception();
            Stop();
        }
    };
    m_job.OnReceivePage = [&](qintptr, int, const TSEWorkProgressRecord &, const TSEDataRecord &page, bool &) {
        if (OnCount)
            forEachId(page.PhraseIndex, [&](int id, const QString &phrase) { OnCount(id, page.SeId, page.Total, phrase); });
    };
    m_job.OnProgress = [&](qintptr, int task, const TSEWorkProgressRecord &progress) {
        if (const TSEWorkProgressDetailRecord detail = progress.Details.value(task); detail.State == tsFailed) {
            m_hasErrors = true;
            if (OnError)
                forEachId(detail.PhraseIndex, OnError);
        }
        WaitWhileSuspended(); // holds the run's only thread, and so its next question
    };
    m_job.OnTimeProgress = [&](qintptr, const TSEWorkProgressRecord &progress) {
        if (OnTimeProgress)
            OnTimeProgress({qRound(progress.Percent), progress.TimeLeft, progress.StatusText});
    };
    m_job.OnShowMsg = [&](qintptr, const QString &text) { trouble = text; };
    m_job.OnFinish = [&](qintptr) { finished.set(); };

    m_job.Start(m_start);
    {
        const std::stop_callback wake(stop, [&] { finished.set(); });
        platform::waitFor(finished, {}, platform::Serve::Nothing);
    }
    m_job.Stop(true);
    if (failure)
        std::rethrow_exception(failure);
    const auto tasks = m_job.GetJXSEJobInterface()->ReadProgress().Details;
    const bool allTried = !tasks.isEmpty() && std::ranges::all_of(tasks, [](const auto &task) { return task.State >= tsDone; });
    if (!allTried && !trouble.isEmpty() && !stop.stop_requested())
        throw Exception(trouble);
}

void TCountLookup::ShowError() const
{
    if (HasErrors())
        JXSEDialogs::SEShowErrorsDetail(m_job.GetJXSEJobInterface(), ToolName);
}

bool TGetRank::CanAsk()
{
    return TJXSEKBWork().GetRules(Engine, -1658, 0).has_value();
}

} // namespace Allyfetch
