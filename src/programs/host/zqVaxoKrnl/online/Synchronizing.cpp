/*
 * Compares the stamps that come with a log-on with the stored ones and fetches what differs;
 * later, notices from the service start the same kinds of fetches. A notice leads to a request,
 * its answer is stored, and a confirmation goes back. Clients and monitoring are synchronised by
 * their own managers in background jobs, queued so that each manager has one run at a time. A
 * deletion that starts here takes a longer way: the service is asked first, and the local project
 * goes only when the notice of its deletion arrives.
 */
#include "zqVaxoKrnl/online/Synchronizing.h"
#include "Logbookmgr/Statistic.h"
#include "core/Corebase.h"
#include "core/StoredSettings.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/Monitoring.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/CommaText.h"
#include "zqUtils/uCompileTime.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/ServerSites.h"
#include "zqVaxoKrnl/projects/ProjectCommands.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QPointer>
#include <QScopedValueRollback>
#include <future>

namespace zqVaxoKrnl {

using namespace std::chrono_literals;

namespace {

QSet<int> deletionsAsked; // the service's numbers, once it has agreed

// What nobody deleted here stays: its results are nowhere else, and another user may have taken it away.
void deletedThere(int serverSite)
{
    const auto project = core::SiteManager()->ById(LinkedProject(serverSite));
    // remove() stands first, so the request is used up whatever the other two tests say. A locked
    // project is therefore kept, and gets the message below, even if its deletion was asked for
    // here.
    const bool deleteHere = deletionsAsked.remove(serverSite) && project && !IsSiteLocked(project->GetId());
    if (deleteHere)
        DeleteProjectLocal(project->GetId());
    ForgetServerSite(serverSite);
    if (project && !deleteHere)
        zqVaxoUtils::MessageToMeX("Main", project->GetId(),
            tr("%1 has been deleted at the Datacenter. Here it stays with all its results, until you delete it.").arg(platform::readableUrl(project->GetUrl())),
            core::LogWarning);
}

// Stores the stamp with the time, which each confirmation tells the service. A manager may have written its own.
void storeStamp(const QString &table, const QString &stamp)
{
    // Stamps that differ only in case count as equal; the row then keeps its earlier time.
    if (stamp.compare(GetHistoryStamp(table), Qt::CaseInsensitive) == 0)
        return;
    platform::Transaction transaction(ProjectsDatabase());
    transaction.run([&] {
        transaction.execute("UPDATE OR INSERT INTO KTB$HIST (TABLE_NAME, DATE_TIME, SRV_STAMP) VALUES (:TABLE_NAME, CURRENT_TIMESTAMP, :STAMP)",
                            table, stamp);
    });
}

// Has a manager synchronise itself, in the background and one run after the other: what is announced during a run gets its own.
class TSynchronizer : public QObject
{
public:
    using Work = std::function<bool(QString &text)>; // which becomes the manager's stamp

    // The session becomes the parent and so the owner. The status shows only while a run is at
    // work.
    TSynchronizer(TOnlineSession &session, const QString &kind, const QString &table, QWidget *status, Work work)
        : QObject(&session), m_session(session), m_table(table), m_status(status), m_work(std::move(work))
    {
        // CheckDataStamps finds the object by this name, and finished() confirms under it, so it
        // has to be the name of the notice too.
        setObjectName(kind);
        status->hide();
        session.OnNotice(kind, [this](const QString &ids) { Add({ids, true}); });
    }

    // Both members count in the comparison: "sync" from a log-on, which is not confirmed, and a
    // notice with the same text are two different runs.
    struct Run
    {
        QString text;
        bool confirm = false;
        bool operator==(const Run &) const = default;
    };
    void Add(const Run &run)
    {
        // Only waiting runs are compared. The one at work has already left the list, so the same
        // notice arriving now is queued again: the job may have read its data before the change.
        if (!m_waiting.contains(run))
            m_waiting += run;
        startNext();
    }

private:
    void startNext()
    {
        if (m_running || m_waiting.isEmpty())
            return;
        const Run run = m_waiting.takeFirst();
        m_running = true;
        m_status->show();
        // The job works on copies and doesn't touch this object, which can be deleted with the
        // session before the job ends.
        core::runJob(HostJobs, [work = m_work, table = m_table, asked = run.text](zqBase::TBaseThread &) {
            try {
                // Goes in as the notice's ids or "sync" and comes out as the stamp to store.
                QString text = asked;
                const bool succeeded = work(text);
                // After a failure the old stamp stays, so that a later log-on can still see the
                // difference.
                if (succeeded)
                    storeStamp(table, text);
                return succeeded;
            } catch (...) { // the main thread tells it
                platform::postMain([error = std::current_exception()] { std::rethrow_exception(error); });
                return false;
            }
        }, [self = QPointer(this), run](std::optional<bool> succeeded) {
            // The pointer is null if the session has gone meanwhile. A job without a result counts
            // as failed.
            if (self)
                self->finished(run, succeeded.value_or(false));
        });
    }

    void finished(const Run &run, bool succeeded)
    {
        m_running = false;
        m_status->hide();
        // This has to be asked before startNext(), which takes a run out of the list. If "5" is
        // announced again while "5" is at work, the first run isn't confirmed and the second
        // confirms for both.
        const bool again = m_waiting.contains(run);
        startNext();
        // What is confirmed is the text of the notice, not the stamp that the work made of its
        // copy.
        if (succeeded && run.confirm && !again && m_session.IsLogged())
            m_session.Confirm(objectName(), run.text, m_table, 0);
    }

    TOnlineSession &m_session;
    const QString m_table;
    QWidget *m_status;
    const Work m_work;
    QList<Run> m_waiting;
    bool m_running = false;
};

template<class Manager>
void addSynchronizer(TOnlineSession &session, const char *manager, const char *kind, const char *table, TTaskBar &taskBar,
                     const QString &caption, const QString &hint)
{
    // A manager that is neither loaded nor present as a file gets no status and no synchronizer;
    // CheckDataStamps then finds nothing under its kind.
    if (!core::Core()->Find(manager) && platform::libraryFile(manager).isEmpty())
        return;
    QToolButton *status = taskBar.AddStatus(zqStSkins::icon("main/reload"), caption, nullptr, nullptr);
    status->setToolTip(hint);
    // The manager is looked up inside the job, at each run. If it can't be had, the run fails and
    // stores no stamp.
    new TSynchronizer(session, kind, table, status, [manager](QString &text) {
        const auto found = core::manager<Manager>(manager);
        return found && found->Synchronize(text);
    });
}

// An empty stamp counts as changed: if the service names none, the data are fetched rather than
// taken to be current.
bool isStampChanged(const QString &stamp, const char *table)
{
    return stamp.isEmpty() || stamp.compare(GetHistoryStamp(table), Qt::CaseInsensitive) != 0;
}

// The stamp is two hexadecimal numbers, compared in order: "1F:A" is (31, 10), which is newer than
// a stored (31, 9) but not than (32, 0). A part that can't be read becomes -1 and so ranks below
// any real number. Unlike isStampChanged, an older stamp from the service changes nothing.
bool isBlockChanged(const QString &stamp, const char *table)
{
    const auto part = [&](int index) {
        bool isNumber = false;
        const qint64 number = stamp.section(u':', index, index).toLongLong(&isNumber, 16);
        return isNumber ? number : -1;
    };
    return stamp.isEmpty() || HistoryTimeStamp(table) < std::pair(part(0), part(1));
}

void ImportCountries(const TAnswer &answer)
{
    const QString name = answer.Value("country_list"), crc = answer.Value("Data_Crc");
    if (name.isEmpty() || crc.isEmpty())
        return;
    const auto list = answer.Block(name, crc, answer.Value("data_encoding"));
    if (!list)
        return zqVaxoUtils::MessageToMeX("Main", -1, tr("Sorvane cannot get Countries list from the Datacenter."), core::LogError);
    // The list and its stamp are written in one call. The checksum is hexadecimal and kept as a
    // signed number, so "1A" becomes 26 and "FFFFFFFF" becomes -1.
    core::WriteGroups(0, {{"KERNEL", {{"Countries List", *list}, {"Countries List/Stamp", int(crc.toUInt(nullptr, 16))}}}});
}

Ref<Logbookmgr::IJournalStatistic> journalStatistic()
{
    const auto source = core::manager<Logbookmgr::IJournalStatisticSource>("Logbookmgr");
    return source ? source->NewStatistic() : nullptr;
}

// The request is a letter, then "week:4" or "week:4:force". False: there is nothing to send.
bool DoDumpJournal(TOnlineSession &session, const QString &request, const QString &confirmation)
{
    using Logbookmgr::IJournalStatistic;
    const auto word = [&](int index) { return request.mid(1).section(u':', index, index).trimmed(); };
    // An unknown period gives 0, as does a count that is no number; either ends in false before a
    // statistic is created. "xweek:4:force" gives Weekly, 4 and Force.
    const int days = QHash<QString, int>{{"day", IJournalStatistic::Daily}, {"week", IJournalStatistic::Weekly}, {"month", IJournalStatistic::Monthly}}.value(word(0));
    const int count = word(1).toInt(), force = word(2).compare(u"force", Qt::CaseInsensitive) == 0 ? IJournalStatistic::Force : 0;
    const auto statistic = days && count > 0 ? journalStatistic() : nullptr;
    if (!statistic)
        return false;
    platform::Event computed(platform::Event::Manual);
    auto work = std::async(std::launch::async, [&] {
        // Sets the event even if Compute throws; otherwise the wait below would not end. The
        // exception then comes out of work.get().
        const auto tell = qScopeGuard([&] { computed.set(); });
        return statistic->Compute(days | force, count);
    });
    platform::waitFor(computed);
    const QString dump = work.get();
    if (dump.isEmpty())
        return false;
    // The confirmation travels with the dump, so no separate one is sent here. The break point is
    // only handed over: it is stored when the service returns it in its answer.
    session.Send("dump_journal /POST", TParams().Add("period_type", word(0)).Add("period_count", count)
        .Add("sites_count", core::SiteManager()->Projects().size()).Add("BLOCKS", "DUMP_JOURNAL").AddLiteral(confirmation)
        .AddLiteral(Sessionxml::FormatDataBlock(dump.toUtf8(), "DUMP_JOURNAL"))
        .Add("dump_breakpoint", QString::fromLatin1(statistic->GetBreakPoint().toUtf8().toBase64())));
    return true;
}

void addSites(TOnlineSession &session)
{
    session.OnLogOn(CheckDataStamps);
    session.OnAnswer("sites", [&session](const TAnswer &answer) {
        if (!answer.Has("RECC"))
            return;
        // Applied before it is confirmed, so an exception here leaves the answer unconfirmed.
        ApplySites(answer);
        session.Confirm("sites", answer.Value("IDsConfirm"), "SITES");
    });
    session.OnNotice("sites", [&session](const QString &value) {
        const TNoticeIds ids(value);
        // A deletion is a letter and the service's number, such as "d101"; mid(1) leaves 101.
        // Deletions are carried out and confirmed at once, while changes need a request and are
        // confirmed with its answer.
        for (const QString &id : ids.deletions)
            deletedThere(id.mid(1).trimmed().toInt());
        if (!ids.deletions.isEmpty())
            session.Confirm("sites", zqUtils::CommaText(ids.deletions), "SITES", ids.changes.size());
        if (ids.changes.isEmpty())
            return;
        session.RemovePending("sites");
        session.Send("sites", TParams().Add("ids", zqUtils::CommaText(ids.changes)));
    });
}

void addCountries(TOnlineSession &session)
{
    session.OnNotice("get_countries", [&session](const QString &ids) {
        if (ids.isEmpty())
            return;
        session.RemovePending("get_countries");
        session.Send("get_countries", TParams().Add("ids", ids).Add("FileVersion", zqUtils::FileVersionString()));
    });
    session.OnAnswer("get_countries", [&session](const TAnswer &answer) {
        ImportCountries(answer);
        session.Confirm("get_countries", answer);
    });
}

void addJournal(TOnlineSession &session)
{
    session.OnNotice("dump_journal", [&session](const QString &value) {
        session.RemovePending("dump_journal");
        // Only the first request of a notice is carried out.
        const QString request = TNoticeIds(value).changes.value(0);
        const QString confirmation = TParams().Add("ids", request).Add("q", 0).Add("qq", session.PendingCount());
        // With nothing to send, the bare confirmation goes out instead, so the service gets a
        // reply either way.
        if (!request.isEmpty() && !DoDumpJournal(session, request, confirmation))
            session.Send("confirm", "&data=dump_journal&" + confirmation);
    });
    session.OnAnswer("dump_journal", [&session](const TAnswer &answer) {
        const QString point = QString::fromUtf8(QByteArray::fromBase64(answer.Value("dump_breakpoint").toLatin1()));
        // The statistic that computed the dump is no longer at hand, so a new one stores the
        // point.
        if (const auto statistic = point.isEmpty() ? nullptr : journalStatistic())
            statistic->SetBreakPoint(point);
        session.Confirm("dump_journal", answer);
    });
}

} // namespace

void DeleteProjectOnServer(int serverSite)
{
    // The number is noted only once the service answers. Without an answer, a later notice of the
    // deletion finds no request and deletedThere() keeps the project.
    OnlineSession()->OnAnswer("delete_res", [serverSite](const TAnswer &) { deletionsAsked += serverSite; });
    OnlineSession()->SendAndWait("delete_res", TParams().Add("id_site", serverSite));
}

void CheckDataStamps(const TAnswer &answer)
{
    static bool running = false; // a session that closes meanwhile brings another log-on
    if (running)
        return;
    // Resets the flag on every way out, exceptions included; otherwise later log-ons would be
    // ignored.
    const QScopedValueRollback guard(running, true);
    TOnlineSession &session = *OnlineSession();
    const struct { const char *stamp, *table; StampKind kind; } blocks[] = {
        {"pgroups_crc", "PGROUPS", GroupStamp}, {"ptrans_crc", "PTRANS", TransactionStamp}, {"pages_crc", "REMOTEPAGES", PageStamp}};
    for (const auto &block : blocks) {
        if (isBlockChanged(answer.Value(block.stamp), block.table))
            DeleteStamps(block.kind); // so each site's are fetched in full
    }
    if (isStampChanged(answer.Value("s_sites_crc"), "SITES") || LacksPasswords()) {
        const zqDialogUtils::Splash splash(tr("Sorvane is updating your Projects... Please wait."), tr("Cancel"), [&session] { session.Abort(); }, HostForm());
        session.Send("sites");
    }
    // They come after the projects, to which their data belong.
    const struct { const char *stamp, *table, *kind; } managers[] = {{"s_mntcontrol_crc", "MONDATA", "mntControl"}, {"s_clients_crc", "CLIENTS", "clients"}};
    for (const auto &manager : managers) {
        // The class has no Q_OBJECT, so it can't be searched for by type. The cast relies on no
        // other child of the session having one of these names.
        auto *synchronizer = static_cast<TSynchronizer *>(session.findChild<QObject *>(manager.kind));
        // Nothing was announced, so this run is not confirmed.
        if (synchronizer && isStampChanged(answer.Value(manager.stamp), manager.table))
            synchronizer->Add({"sync"});
    }
}

QString ClientsSharingList(int project)
{
    const auto manager = core::manager<clients::IClientManager>("clients");
    const auto tools = core::PluginManager()->Extensions(core::IPluginExtension::iid, core::SortPluginByGroupAndName);
    QString list;
    // Without the client manager the loop doesn't start and the list stays empty.
    for (int i = 0; manager && i < manager->GetClientCount(); ++i) {
        const auto client = manager->GetClient(i);
        QStringList captions;
        for (const auto &tool : tools) {
            if (client && client->HasPermission(project, tool->Info().name))
                captions += tool->Info().shortCaption;
        }
        // A client who may see none of the tools gets no line. Names and captions are escaped
        // because the result is HTML.
        if (!captions.isEmpty())
            list += QString("%1 (%2)<br>").arg(client->GetName().toHtmlEscaped(), captions.join(", ").toHtmlEscaped());
    }
    return list;
}

void AddSynchronizing(TOnlineSession &session, TTaskBar &taskBar)
{
    addSites(session);
    addCountries(session);
    addJournal(session);
    addSynchronizer<clients::IClientManager>(session, "clients", "clients", "CLIENTS", taskBar, tr("Clients synchronize"),
                                             tr("Synchronizing Client Manager data with server"));
    // The manager's name and its kind differ here. Kind and table have to match the entries in
    // CheckDataStamps, or a log-on would not find this synchronizer or would compare another
    // table's stamp.
    addSynchronizer<Watchmgr::ImonSynchronizer>(session, "Watchmgr", "mntControl", "MONDATA", taskBar, tr("Monitoring synchronize"),
                                                tr("Synchronizing Monitoring data with server"));
}

} // namespace zqVaxoKrnl
