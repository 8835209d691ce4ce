/*
 * Runs a position check as a scheduled task. A stored task names its report by a negative kind
 * code, which reportOfKind turns into the report code that Select and the profile document take;
 * ZaraziTaskConfig goes the other way. On a start the chosen profile becomes a selection, a
 * TScaner works through it, and its callbacks bring progress, the exit code and the end back to
 * the task. The scanner is kept after the run, so that the report and the list of failures still
 * speak of what was scanned, until TaskTerminated drops it.
 */
#include "Posicore/scan/Task.h"
#include "JXSECmn/Debug.h"
#include "JXSECmn/Tools.h"
#include "JXSECmn/Values.h"
#include "Posicore/Garbage.h"
#include "Posicore/ScoreFormulaUnit.h"
#include "Posicore/reports/RankReports.h"
#include "Posicore/scan/Online.h"
#include "Posicore/scan/Scan.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"

using namespace JXSEBaseDlg;

namespace Posicore {
namespace {

// Stored tasks know the reports by other numbers than the profile document does.
const QMap<int, int> reportOfKind{{-10101, repMySite}, {-7102, repIndexed}, {-10102, repCompetitors},
                                  {-7002, repCompetitorsIndexed}, {-6002, repScore}, {-8002, repSnippets}};

void WriteStringToLog(const QString &text)
{
    static const JXSECmn::TDebug log("ZaraziTask");
    log.Debug(text);
}

// Each code here has to be a key of reportOfKind too: a lookup of an unknown one in that constant
// map yields 0 and no error, and 0 would then pass for a report.
QList<TTaskKind> taskKinds()
{
    return {{-10101, tr("Site rankings"), ReportIdOf(repMySite), "MySiteActiveProfileId", 101, {tr("Summary by SE"), tr("Summary by keyword"), tr("By SE"), tr("By keyword")}},
        {.Code = -7102, .Name = tr("Indexed pages"), .ReportId = ReportIdOf(repIndexed), .ProfileField = "IdxMySiteActiveProfileId", .Best = false},
        {-10102, tr("Competitors' rankings"), ReportIdOf(repCompetitors), "CompetitionActiveProfileId", 301, {tr("By SE"), tr("By keyword")}},
        {-7002, tr("Competitors' indexation"), ReportIdOf(repCompetitorsIndexed), "IdxCompActiveProfileId"},
        {-6002, tr("Ranking score"), ReportIdOf(repScore), "ScoreActiveProfileId", 501,
            {tr("Summary"), tr("Score by SE"), tr("Score by keyword"), tr("Details by SE"), tr("Details by keyword")}},
        {.Code = -8002, .Name = tr("SE result snippets"), .ProfileField = "SnippetProfileId", .Best = false}};
}

// What to collect comes as a pointer to a member, so one loop serves the Name of engines and the
// Text of phrases.
template<class Item>
QStringList textsOf(const QList<Item> &items, QString Item::*text)
{
    QStringList texts;
    for (const Item &item : items)
        texts += item.*text;
    return texts;
}

// Builds two descriptions side by side: counts becomes the one-line Short, info.Sections the full
// text. Three engines, 20 keywords and a depth of two pages give "SEs: 3, Keywords: 20, search in
// 2 pages." for the report of one's own site.
TProfileInfo describe(const TSelection &selection)
{
    const TNamedProfile &profile = selection.Profile;
    const int report = selection.Report;
    // Without keywords there is no search depth either, so this decides on the keyword section and
    // on the scan rules below.
    const bool hasKeywords = ReportToPluginId(report) != toolIndexation;
    const bool hasCompetitors = report == repCompetitors || report == repScore || report == repCompetitorsIndexed;
    const auto yesNo = [](bool on) { return on ? tr("yes") : tr("no"); };

    TProfileInfo info{.Name = profile.Name, .IsValid = !selection.EmptyProfile()};
    QStringList counts{tr("SEs: %1").arg(selection.Engines.size())};
    info.Sections.append({tr("Search engines:"), textsOf(selection.Engines, &TEngine::Name)});
    if (hasKeywords) {
        counts += tr("Keywords: %1").arg(selection.Keywords.size());
        info.Sections.append({tr("Keywords:"), textsOf(selection.Keywords, &TPhrase::Text)});
    }
    if (hasCompetitors) {
        counts += tr("Competition: %1").arg(selection.Competitors.size());
        info.Sections.append({tr("Competition:"), textsOf(selection.Competitors, &TPhrase::Text)});
    }
    if (hasKeywords) {
        const QString depth = profile.ByPages ? (profile.Pages == 1 ? tr("1 page") : tr("%1 pages").arg(profile.Pages)) : tr("%1 results").arg(profile.Results);
        counts += tr("search in %1").arg(depth);
        QStringList rules{tr("Search in %1").arg(depth)};
        if (!hasCompetitors)
            rules += tr("Stop scanning after first result found: %1").arg(yesNo(profile.FirstOnly));
        rules += tr("Include subdomains: %1").arg(yesNo(profile.Subdomains));
        info.Sections.append({tr("Scan rules:"), rules});
    }
    if (report == repMySite)
        info.Sections.append({tr("'Your' domains masks:"), profile.Mirrors});
    if (report == repScore)
        info.Sections.append({tr("Formula:"), {profile.Formula.isEmpty() ? DefaultScoreFormula : profile.Formula}});
    info.Short = counts.join(", ") + u'.';
    return info;
}

class TZaraziTaskScan : public TScanTask
{
public:
    TZaraziTaskScan(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project) : TScanTask(helper, project, taskKinds()) {}

    QList<std::pair<QString, int>> Profiles(int code) override
    {
        const QList<TNamedProfile> profiles = document().Profiles(reportOfKind[code]);
        QList<std::pair<QString, int>> names;
        // This also holds for an empty list. One profile with an engine is enough to have them all
        // listed, those without engines included.
        if (std::ranges::all_of(profiles, [](const TNamedProfile &profile) { return profile.Engines.isEmpty(); }))
            return names;
        for (const TNamedProfile &profile : profiles)
            names.append({profile.Name, profile.Id});
        return names;
    }

    QString ProfileDatabase() const override { return u"zarazi"_qs; }

    TProfileInfo GetProfileDescriptions() override { return describe(selection()); }

    // A mark below 65536 is returned as it is, with -1 as the fallback; higher ones move down to
    // start at 256. So 3 stays 3, and 65539 becomes 259.
    int ProfileMark(int code, int id) override
    {
        constexpr int FirstStoredPicture = 65536, FirstPicture = 256; // colours are numbered alike
        const TProfileDocument stored = document();
        const int mark = JXSECmn::VarToInt(Profile_Init(stored.Root(), reportOfKind[code])->GetChild(id)->GetValue(field::Mark), -1);
        return mark < FirstStoredPicture ? mark : mark - FirstStoredPicture + FirstPicture;
    }

private:
    // An empty document stands in when the task has no site or no project is found for its
    // address, so callers need no check of their own.
    TProfileDocument document() const
    {
        const auto store = GetSite() ? TProjectStore::Find(GetSite()->GetUrl()) : std::nullopt;
        return store ? store->ProfileLoad() : TProfileDocument();
    }

    // A task that never had a profile chosen runs the report's current one; one whose profile was deleted runs none.
    TSelection selection()
    {
        // Id 0 is how the configuration says that no profile was chosen. It must become nullopt
        // here, or Select would look for a profile numbered 0.
        const int profile = TaskConfig().ProfileId();
        return Select(document(), reportOfKind[TaskConfig().Kind().Code], profile ? std::optional(profile) : std::nullopt);
    }

    QString AbsentDataText() const override
    {
        return tr("The data required to start the ranking check is missing. Please configure the profile in the Ranking tool, "
                  "or choose another one in the task's settings.");
    }

    // The check for an empty profile comes before anything is created or changed, so a throw
    // leaves no half-made scan behind. The callbacks are all in place before Start(), since the
    // first progress may come right after it.
    void TaskStart() override
    {
        const TSelection selected = selection();
        if (selected.EmptyProfile())
            throw Exception(AbsentDataText());
        WriteStringToLog(QString("%1 of %2: %3").arg(TaskConfig().Kind().Name, GetSite()->GetUrl(), describe(selected).Short));
        RememberSite(GetSite()->GetId(), GetSite()->GetUrl());
        m_scan = std::make_unique<TScaner>(TProjectStore(GetSite()->GetUrl()), selected);
        ReportToTask(*m_scan, self());
        // The handler that is already there is kept in tell and called after the percentage is
        // set, so this must follow whatever installs it. The product is formed before the
        // division: 3 of 8 gives 37, where 3 / 8 would give 0. No tasks count as 0 percent.
        m_scan->OnProgress = [this, tell = m_scan->OnProgress](const TScanProgress &progress) {
            SetProgress(progress.Tasks ? progress.Done * 100 / progress.Tasks : 0);
            tell(progress);
        };
        // The task is held weakly, as a strong reference would make the task and its scanner keep
        // each other alive. The plain scan pointer refers to the very object that holds this
        // callback.
        m_scan->OnFinish = [weak = std::weak_ptr(self<TTaskBase>()), scan = m_scan.get(), project = GetSite()->GetId()] {
            OfferVisits(scan->Selection(), project);
            // soStopped passes unchanged. Any other end without stored results becomes a failure
            // below, whatever the scanner itself reports.
            int outcome = scan->Outcome();
            // Its report would show an earlier day as if it were news, and none is mailed after such an end.
            if (outcome != soStopped && !scan->HasStored()) {
                if (scan->Results().isEmpty()) // else the reason was told
                    scan->OnMessage(tr("None of the queries was answered, so there are no new results."));
                outcome = core::FailedOrCancelled;
            }
            WriteStringToLog(QString("%1 has ended with %2").arg(scan->Store().SiteUrl()).arg(outcome));
            // The task's state is changed on the main thread, and the task may be gone by then,
            // hence lock(). The exit code goes in before Stopped is announced, so that whoever
            // reacts to the state finds it.
            platform::postMain([weak, outcome] {
                if (const auto task = weak.lock()) {
                    task->SetExitCode(outcome);
                    task->StateChanged(core::Stopped);
                }
            });
        };
        AddMetricsWork(*m_scan, GetSite()->GetId(), true);
        m_scan->Start();
        // The user closed one notice of the page for what the former scan lacked; the other one asks for this scan.
        for (const char *notice : {"\\absent", "\\rescan"})
            JXSECmn::reg_Delete(ReportKey(selected.Report) + QString::number(GetSite()->GetId()) + notice, QString::number(selected.Profile.Id));
        StateChanged(core::Running);
    }

    // Only asks for the end; the state Stopped comes from the OnFinish handler. A stop without a
    // scan does nothing.
    void TaskStop() override
    {
        if (m_scan)
            m_scan->Stop();
    }

    // Needs a scanner, so this and TaskContinue belong between TaskStart and TaskTerminated.
    void TaskPause() override
    {
        m_scan->Pause();
        StateChanged(core::Paused);
    }

    void TaskContinue() override
    {
        m_scan->Resume();
        StateChanged(core::Running);
    }

    void TaskInterrogate() override
    {
        // Sends the present figures through the same handler as during the scan, so the percentage
        // is set again as well.
        if (m_scan)
            m_scan->OnProgress(m_scan->Progress());
    }

    void TaskTerminated() override { m_scan.reset(); }

    void DoFillReport(jxReport::IjxReport &report) override
    {
        // While the scanner exists, the report is filled for the selection that was scanned, even
        // if the profile has been edited since. Without one, it is filled for the profile as it is
        // stored now.
        const TSelection selected = m_scan ? m_scan->Selection() : selection();
        const TProjectStore store(GetSite()->GetUrl());
        Posicore::FillReport(report, store, selected, TaskConfig().Comparison(), TaskConfig().View());
    }

    QStringList Failures() const override
    {
        // Stays empty without a scanner, so the reasons have to be fetched before TaskTerminated.
        QStringList reasons;
        for (const TQueryError &error : m_scan ? m_scan->Errors() : QList<TQueryError>())
            reasons += u"%1: %2"_qs.arg(error.Engine.Name, error.Message);
        return reasons;
    }

    std::unique_ptr<TScaner> m_scan; // from a run's start until its reports are made
};

} // namespace

Ref<TScanTask> CreateZaraziTask(const Ref<core::IPluginHelper> &helper, const Ref<core::ISiteGeneric> &project)
{
    return Coreforms::makeOnMain<TZaraziTaskScan>(helper, project);
}

TScanTaskConfig ZaraziTaskConfig(int report, int profileId)
{
    TScanTaskConfig config(taskKinds());
    // key() searches the map by value, so a report may stand there under one code only: repScore
    // gives -6002. The kind is set first, because the next line stores the profile under the code
    // of that kind.
    config.SetReportCode(reportOfKind.key(report));
    config.SetProfileId(config.Kind().Code, profileId);
    return config;
}

} // namespace Posicore
