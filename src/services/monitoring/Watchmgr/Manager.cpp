/*
 * Keeps track of the open projects and passes requests to the online service one at a time through
 * a queue. SendRequest and CheckAnswer leave the sending to a job, Synchronize does it in its own
 * thread and waits. Whichever thread is in sendAll takes all that is queued, and each result goes
 * to the main thread, where finish reloads the projects, calls the requester and tells of the
 * change. A request that was pushed must reach finish exactly once, or IsSyncActive never becomes
 * false again.
 */
#include "Sessionxml/Wire.h"
#include "Watchmgr/Project.h"
#include "Watchmgr/Store.h"
#include "Watchmgr/Synchronization.h"
#include "core/Corebase.h"
#include "core/Jobs.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include <QCoreApplication>
#include <deque>

namespace Watchmgr {
namespace {

class TmonManager : public core::TBaseManager<ImonManager, ImonSynchronizer>
{
public:
    TmonManager()
    {
        // The lambda has its own copy of the stop source. Copies share their state, so it works
        // even if the manager is gone by then.
        QObject::connect(qApp, &QCoreApplication::aboutToQuit, qApp, [quitting = m_quitting] { quitting.request_stop(); });
    }

    Ref<ImonProject> CreateProject(const Ref<core::ISiteGeneric> &site) override
    {
        // The map doesn't keep projects alive. Once the last owner lets go of one, lock() gives
        // null and the site can get a new project.
        if (FindProject(site->GetServerId()))
            throw Exception(tr("The project has already been created"));
        const auto project = std::make_shared<TmonProject>(site);
        m_projects[site->GetServerId()] = project;
        return project;
    }
    Ref<ImonProject> FindProject(int serverId) const override { return m_projects.value(serverId).lock(); }
    bool IsSyncActive() const override { return m_unfinished > 0; }

    void SendRequest(const ImonProject &project, const TmonRequest &request) override
    {
        // Whether services are sent is decided now, as the status may be another when the answer
        // comes. The project is held weakly, so an answer for one that was closed is dropped.
        const auto done = [alive = m_projects.value(project.GetSite()->GetServerId()), tell = request.Done,
                           sendsServices = project.GetServicesStatus() == 0](TmonAnswer answer) {
            answer.ServicesApplied &= sendsServices;
            if (const auto held = alive.lock(); held && tell)
                tell(answer);
        };
        const auto queued = std::make_shared<Queued>(RequestFor(project, request), project.GetSite()->GetId(), request.stop, done);
        // Set only after the object exists, because the callback needs a pointer to it. That
        // pointer is weak, or the request would own itself. The callback runs in whatever thread
        // asks for the stop, so it only posts to the main thread.
        queued->onStop.emplace(request.stop, [manager = held(), stopped = std::weak_ptr(queued)] {
            platform::postMain([=] { manager->withdraw(stopped.lock()); });
        });
        sendInBackground(queued);
    }

    void CheckAnswer(const QStringList &lines) override
    {
        const QString stamp = Sessionxml::TAnswer(lines).Value("s_mntControl_crc");
        // An unchanged stamp means there is nothing to fetch. The case of its hexadecimal digits
        // doesn't matter.
        if (!stamp.isEmpty() && stamp.compare(ReadServerStamp(), Qt::CaseInsensitive) != 0)
            sendInBackground(std::make_shared<Queued>(RequestForChanges("sync")));
    }

    bool Synchronize(QString &text) override
    {
        const auto queued = std::make_shared<Queued>(RequestForChanges(text));
        push(queued);
        sendAll(); // here: this may be the only worker that the queue of jobs has
        // If another thread is already sending, sendAll() has returned at once and that thread
        // sends this request too. Calls are served meanwhile.
        platform::waitFor(queued->ended, {}, platform::Serve::Calls);
        if (queued->succeeded)
            text = ReadServerStamp();
        return queued->succeeded;
    }

private:
    struct Queued
    {
        using Done = std::function<void(const TmonAnswer &)>;
        explicit Queued(const TmonObject &request, int project = -1, std::stop_token stop = {}, Done done = {})
            : request(request), project(project), stop(std::move(stop)), done(std::move(done))
        {
        }

        const TmonObject request;
        const int project;
        const std::stop_token stop;
        const Done done;
        std::optional<std::stop_callback<std::function<void()>>> onStop;
        bool succeeded = false;
        platform::Event ended{platform::Event::Manual};
    };

    std::shared_ptr<TmonManager> held() { return std::dynamic_pointer_cast<TmonManager>(self<ImonManager>()); }

    void push(const std::shared_ptr<Queued> &queued)
    {
        // Counted before it can be seen in the queue, so a quick sender can't finish it first.
        ++m_unfinished;
        platform::postMain([manager = held()] { manager->tellSyncChanged(); });
        const std::lock_guard lock(m_mutex);
        m_queue.push_back(queued);
    }

    void sendInBackground(const std::shared_ptr<Queued> &queued)
    {
        push(queued);
        core::runJob(core::JobGroup(this), [manager = held()](zqBase::TBaseThread &) { manager->sendAll(); });
    }

    // One that is stopped before its turn doesn't wait for it.
    void withdraw(const std::shared_ptr<Queued> &queued)
    {
        std::unique_lock lock(m_mutex);
        // Either this removes the request or sendAll has already taken it. In that case nothing is
        // erased and send finishes it. A null pointer matches nothing.
        const bool waited = std::erase(m_queue, queued);
        lock.unlock();
        if (waited)
            finish(*queued, {});
    }

    // Whoever comes first sends all that is there, and all that comes meanwhile.
    void sendAll()
    {
        std::unique_lock lock(m_mutex);
        if (std::exchange(m_sending, true))
            return;
        while (!m_queue.empty()) {
            const auto queued = m_queue.front();
            m_queue.pop_front();
            // Unlocked while sending, so that others can add requests or withdraw them.
            lock.unlock();
            send(queued);
            lock.lock();
        }
        // Cleared under the same lock that saw the empty queue. Otherwise a request pushed in
        // between would find a sender that no longer looks.
        m_sending = false;
    }

    void send(const std::shared_ptr<Queued> &queued)
    {
        std::stop_source stop;
        const auto passOn = [&] { stop.request_stop(); };
        // Joins the two reasons to stop into one token. If one is there already, nothing is sent,
        // but the empty result still goes through finish.
        const std::stop_callback byCaller(queued->stop, passOn), byQuitting(m_quitting.get_token(), passOn);
        const TSyncResult result = stop.stop_requested() ? TSyncResult() : RunRequest(queued->request, queued->project, stop.get_token());
        // Set before the event, as Synchronize reads it right after waiting.
        queued->succeeded = result.Answer.Succeeded;
        platform::postMain([manager = held(), queued, result] { manager->finish(*queued, result); });
        queued->ended.set();
    }

    void finish(const Queued &queued, const TSyncResult &result)
    {
        --m_unfinished;
        std::exception_ptr failure;
        try {
            // keys() is a copy, so a listener called by Reload may create projects. A changed
            // catalogue concerns all of them, otherwise only the changed sites are reloaded.
            for (const int site : m_projects.keys()) {
                if (const auto project = m_projects[site].lock(); project && (result.CatalogueChanged || result.ChangedSites.contains(site)))
                    project->Reload();
            }
        } catch (...) { // somebody waits all the same
            failure = std::current_exception();
        }
        if (queued.done)
            queued.done(result.Answer);
        tellSyncChanged();
        // Only now, after the requester and the listeners have been told.
        if (failure)
            std::rethrow_exception(failure);
    }

    void tellSyncChanged() const
    {
        for (const auto &each : m_projects.values()) {
            if (const auto project = each.lock(); project && project->Events().SyncChanged)
                project->Events().SyncChanged();
        }
    }

    QMap<int, std::weak_ptr<TmonProject>> m_projects; // by the service's ids; of the main thread
    std::atomic<int> m_unfinished = 0;
    std::stop_source m_quitting;
    std::mutex m_mutex; // of the next two
    std::deque<std::shared_ptr<Queued>> m_queue;
    bool m_sending = false;
};

} // namespace
} // namespace Watchmgr

extern "C" Ref<IInterface> CreateManager()
{
    return query<IInterface>(std::make_shared<Watchmgr::TmonManager>());
}
