/*
 * Puts a question to one search engine and blocks until the query has finished or the job is
 * stopped. Pages of results arrive through a callback, which adds links and totals to the answer
 * of their phrase. Afterwards the state of each phrase is looked up, and those that weren't
 * completed get an error code and text beside whatever had arrived.
 */
#include "Gradecore/EngineQuery.h"
#include "Gradecore/PageSource.h"
#include "JXSEJobCmn/Job.h"
#include "JXSEJobCmn/KBWork.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"

using namespace JXSEJobCmn;
using namespace Qt::StringLiterals;

namespace Gradecore {

bool TEngineQuestion::CanBeAsked() const
{
    return Engine != 0 && TJXSEKBWork().GetRules(Engine, ToolId, What);
}

// An empty address is returned as it is and still takes its place among the links, so that
// LinkAt() finds the right rank.
static QString addressOf(const TSEResult &result)
{
    const QString address = result.SiteOnly ? QString() : result.Url.trimmed();
    return platform::isWebUrl(address) || address.isEmpty() ? address : u"http://"_s + address;
}

std::vector<TEngineAnswer> AskEngine(TJobThread &job, const TEngineQuestion &question)
{
    TSEWorkStartData start;
    start.ToolId = question.ToolId;
    start.Mode = question.What;
    start.SeIds = {question.Engine};
    start.Phrases = question.Phrases;
    start.ByPages = false;
    start.Results = question.Results;
    start.NaturalOnly = true;

    std::vector<TEngineAnswer> answers(size_t(question.Phrases.size()));
    QString trouble = tr("The search engine wasn't asked.");
    platform::Event finished(platform::Event::Manual);
    // Declared after the variables its callbacks refer to, so it is destroyed before them.
    TJXSEJobCmp query;
    query.OnReceivePage = [&](qintptr, int, const TSEWorkProgressRecord &progress, const TSEDataRecord &page, bool &stop) {
        TEngineAnswer &answer = answers.at(size_t(page.PhraseIndex));
        for (const TSEResult &result : page.Results)
            answer.Links += addressOf(result);
        // A total of 0 beside links leaves Total unset, while 0 without links is taken as a true
        // 0. Otherwise the largest figure wins: a page that tells 8 but brings the tenth link
        // gives 10.
        if (page.Total || answer.Links.isEmpty()) // else 0 only says that it isn't told
            answer.Total = std::max({answer.Total.value_or(0), page.Total, qint64(answer.Links.size())});
        stop = question.IsEnough && question.IsEnough(answer.Links, page.PhraseIndex);
        const QString engine = progress.SeNames.value(0), phrase = question.Phrases[page.PhraseIndex];
        if (question.ToolId == TEngineQuestion::Rankings)
            return LogJobStep(u"Retrieving page from %1 by phrase %2"_s.arg(engine, phrase));
        if (page.Page == 1)
            LogJobStep(u"Retrieving ext link count from %1 for link: %2 = %3"_s
                              .arg(engine, phrase, answer.Total ? QString::number(*answer.Total) : u"unknown"_s));
        if (question.What == TEngineQuestion::CountAndList)
            LogJobStep(u"Retrieving back links from %1 for link: %2 Page: %3"_s.arg(engine, phrase, QString::number(page.Page)));
    };
    query.OnShowMsg = [&](qintptr, const QString &text) { trouble = text; };
    query.OnFinish = [&](qintptr) { finished.set(); };
    query.Start(start);
    // A stop of the job ends the wait too; the query itself is then stopped below, before its
    // progress is read.
    platform::Waitable *const ends[] = {&finished, &job.StopEvent()};
    platform::waitFor(ends, {}, platform::Serve::Calls);
    query.Stop(true);

    const TSEWorkProgressRecord progress = query.GetJXSEJobInterface()->ReadProgress();
    for (size_t phrase = 0; phrase < answers.size(); ++phrase) {
        const auto task = progress.Details.value(QuickFindSEProgressDetail(question.Engine, int(phrase), progress));
        if (task.State == tsDone)
            continue;
        // A code other than 0 and 200 is passed on. Without one, a failed task gets "0" and a task
        // that never came to an end gets OtherError, with the last message shown or, if none was,
        // the text set at the start.
        answers[phrase].ErrorCode = task.ErrorCode && task.ErrorCode != 200 ? QString::number(task.ErrorCode) : task.State == tsFailed ? u"0"_s : OtherError;
        answers[phrase].ErrorText = task.State == tsFailed ? task.ErrorMessage : trouble;
    }
    return answers;
}

} // namespace Gradecore
