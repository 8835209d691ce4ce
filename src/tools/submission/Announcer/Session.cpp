/*
 * Keeps the open project's data and its automatic run, and tells the pages what has changed.
 * Changes pass through Tell, which first drops the cached engine states and then emits the bits;
 * each page gathers the bits that it follows and rebuilds when it is visible. A run lives in
 * m_task from the start until its end has been handled on the main thread, and its two
 * subscriptions live as long. The functions at the end are shared by the pages.
 */
#include "Announcer/Session.h"
#include "platform/system/Application.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUtils/ValueFormat.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqcommon/uNoises.h"
#include <QMessageBox>

namespace Announcer {

// Begins with the data of an empty site, so that Data() has something to refer to before a project
// is opened.
TSession::TSession(const Ref<core::IPluginHelper> &helper) : m_helper(helper), m_data(std::make_unique<TProjectData>(TSite()))
{
    m_results.setSingleShot(true);
    connect(&m_results, &QTimer::timeout, this, [this] { Tell(HistoryChanged); });
    m_records = {RecordsChannel, [this](const auto &, int project, const QVariant &records) {
        if (project != m_data->Site.Id)
            return;
        m_data->History().Take(records.value<TCliHistory::Engines>());
        // Gathers records into one Tell: those arriving at 0, 100 and 300 ms are announced
        // together at 400. A running timer is not restarted, as a steady stream would then put off
        // the announcement again and again.
        if (!m_results.isActive())
            m_results.start(400);
    }};
    m_directories = {DirectoriesChannel, [this](auto &&...) {
        Own.Read();
        m_data->ForgetHistory(); // records may have been renamed
        Tell(DirectoriesChanged);
    }};
}

TSession::~TSession()
{
    // The subscriptions end before the task is stopped, so that its last messages do not reach a
    // session that is being destroyed.
    m_status.end();
    m_messages.end();
    StopAutoSubmission();
}

// Prepares the new data completely before it replaces the old. Without a project the data are
// those of an empty site. References obtained from Data() earlier are void afterwards.
void TSession::Open(const Ref<core::ISiteGeneric> &project)
{
    auto data = std::make_unique<TProjectData>(project ? TSite(*project) : TSite());
    if (project) {
        data->EnsureHomePage();
        // What was done by hand is kept with the site's address, and that may have changed.
        for (const QString &name : data->History().All().keys()) {
            const TSubData *engine = Knowledge.Find(name);
            // A name that the engine data know counts if that engine is manual; any other counts
            // if it is one of the user's own engines or groups.
            if (engine ? engine->IsManual() : Own.Find(name) || std::ranges::count(Own.Groups, name, &TUserGroup::Name))
                data->History().FollowSite(name, data->HomeUrl);
        }
    }
    m_project = project;
    m_data = std::move(data);
    // All bits are set, so every page rebuilds.
    Tell(~0);
}

void TSession::Tell(int changes)
{
    // Has to precede the signals, whose receivers ask for the states again. References from
    // GetEngineSubmitState end here.
    m_states.clear();
    if (changes & RunChanged)
        Q_EMIT runChanged();
    Q_EMIT changed(changes);
}

void TSession::LogSubmitMessage(const QString &text, int kind) const
{
    zqVaxoUtils::MessageToMeX(PluginName, m_data->Site.Id, text, kind);
}

// The pointers lead into Knowledge, which is constant, and hold as long as the session.
QList<const TSubData *> TSession::ChosenEngines() const
{
    QList<const TSubData *> chosen;
    for (const TSubData &engine : Knowledge.Engines) {
        if (m_data->Settings().Chooses(engine))
            chosen += &engine;
    }
    return chosen;
}

// Computes a state once and keeps it until the next Tell. Adding others to the map does not move
// it, so the reference holds until then.
const TEngineSubmitState &TSession::GetEngineSubmitState(const TSubData &engine)
{
    const auto known = m_states.find(engine.SENAME);
    return known != m_states.end() ? known->second : m_states.emplace(engine.SENAME, m_data->GetEngineSubmitState(engine)).first->second;
}

QString TSession::SubmissionSummary()
{
    qsizetype ok = 0, failed = 0, ready = 0;
    const QList<const TSubData *> engines = ChosenEngines();
    for (const TSubData *engine : engines) {
        const TEngineSubmitState &state = GetEngineSubmitState(*engine);
        ok += state.Ok, failed += state.Failed, ready += state.Ready.size();
    }
    return tr("SE - %1.  Submissions: OK - %2, failed - %3, ready - %4").arg(engines.size()).arg(ok).arg(failed).arg(ready);
}

// A manual submission is recorded under the home page's address. Its result is taken from the
// meaning of the status where that is known, and without a positive status only the comment is
// returned.
TStatistic TSession::ReadManualRecord(const QString &name) const
{
    TStatistic record = m_data->History().ReadStatistic(name, m_data->HomeUrl);
    if (const TManualStatus *status = Knowledge.FindStatus(record.Status))
        record.Result = status->Status;
    return record.Status > 0 ? record : TStatistic{.Comment = record.Comment};
}

QString TSession::StatusName(const TStatistic &record) const
{
    const TManualStatus *status = Knowledge.FindStatus(record.Status);
    return status ? tr(status->Description.toUtf8().constData()) : QString();
}

// Does nothing while a run exists. The subscriptions are in place before Start, so that no early
// message is lost.
void TSession::StartAutoSubmission()
{
    if (m_task)
        return;
    m_task = Coreforms::makeOnMain<TSubTask>(m_helper, m_project);
    // The session's own address serves as the name of the message channel, which keeps the runs of
    // several windows apart.
    m_task->TaskConfig() = {QString::number(quintptr(this)), true};
    m_messages = {"task::sub_messages_" + m_task->TaskConfig().ConfigStr, [this](const auto &, int code, const QVariant &text) { hear(code, text.toString()); }};
    // The time is taken here, before the start, so that tellFailure can tell this run's records
    // from older ones. The task is released before Tell, because the pages ask AutoRunning while
    // they rebuild.
    const auto ended = [this, begun = Now()] {
        m_status.end();
        m_messages.end();
        m_task.reset();
        m_results.stop();
        Q_EMIT statusText({});
        zqcommon::Noise(PluginName);
        Tell(HistoryChanged | RunChanged);
        tellFailure(begun);
    };
    m_status = {"task::status", [=, this](const auto &, int state, const auto &) {
        // Queued, since the handler would otherwise end the subscription that is calling it and
        // release the task that is still reporting.
        if (state == core::Stopped)
            QMetaObject::invokeMethod(this, ended, Qt::QueuedConnection);
    }, core::MainThread, m_task};
    Tell(RunChanged);
    Q_EMIT statusText(tr("Start submission to search engines"));
    m_task->Start();
}

// One reason is shown at once; the page with the engines' answers has them all.
void TSession::tellFailure(TDateTime since)
{
    for (const TSubData *engine : ChosenEngines()) {
        for (const auto &[url, record] : m_data->History().All().value(engine->SENAME).asKeyValueRange()) {
            // Skips what succeeded and what failed before this run began.
            if (record.Result || record.ADate < since)
                continue;
            if (const auto answer = LoadAnswer(m_data->Site.Id, engine->SENAME, url))
                return Q_EMIT notice(tr("%1 has not taken %2: %3").arg(engine->SENAME, zqUTF::ReadableUrl(url), answer->Summary));
        }
    }
}

// Only asks the task to stop. AutoRunning stays true until the Stopped state has been handled.
void TSession::StopAutoSubmission()
{
    if (m_task)
        m_task->Stop();
}

void TSession::hear(int code, const QString &text)
{
    if (code == StatusMessage) {
        Q_EMIT statusText(text);
    } else if (code == MissingDataMessage) {
        Q_EMIT dataMissing();
    } else if (code == NoticeMessage) {
        LogSubmitMessage(text, core::LogWarning);
        Q_EMIT notice(text);
    }
}

void TSession::SetManualRunning(bool running)
{
    m_manualRunning = running;
    Tell(RunChanged);
}

// ProjectChanged is followed whatever the page asks for. With follows at 44, a change of 96
// (HistoryChanged and RunChanged) leaves 96 & 45 = 32, so only the history counts. A hidden page
// keeps such bits until it is shown.
TSessionPage::TSessionPage(TSession &session, int helpContext, int follows) : m_session(session)
{
    setProperty("helpContext", helpContext);
    setContentsMargins(8, 8, 8, 4);
    connect(&session, &TSession::changed, this, [=, this](int changes) {
        m_missed |= changes & (follows | ProjectChanged);
        if (isVisible())
            catchUp();
    });
}

void TSessionPage::catchUp()
{
    // The bits are cleared before Rebuild runs, so that changes told meanwhile are kept for the
    // next time.
    if (m_missed)
        Rebuild(std::exchange(m_missed, 0));
}

TCell PageCell(const TPagePath &page, const QString &text)
{
    static const QList<QIcon> lock{zqStSkins::icon("main/list-manager/the-lock")};
    return {.text = zqUTF::ReadableUrl(text), .pictures = page.Form & TPagePath::Secure ? lock : QList<QIcon>()};
}

TCell DateCell(TDateTime date, const QString &none)
{
    return date ? TCell{.value = zqUtils::FromDays(date)} : TCell{.text = none};
}

// Without a date the result has no meaning: the cell shows "--" and is not red, even if result is
// false.
TCell ResultCell(TDateTime date, bool result)
{
    return {.text = !date ? "--" : result ? "OK" : "Failed", .style = date && !result ? "red" : "", .translate = true};
}

QString TemplateFile(const QString &name)
{
    return platform::programFile("Templates/Submitter/" + name);
}

bool Confirm(QWidget *page, const QString &question, bool isWarning)
{
    QMessageBox box(isWarning ? QMessageBox::Warning : QMessageBox::Question, isWarning ? tr("Warning!") : "Sorvane", question,
                    QMessageBox::Yes | QMessageBox::No, page);
    // A warning has No as its default, so that pressing Enter by habit does not confirm it.
    box.setDefaultButton(isWarning ? QMessageBox::No : QMessageBox::Yes);
    return box.exec() == QMessageBox::Yes;
}

} // namespace Announcer

#include "moc_Session.cpp"
