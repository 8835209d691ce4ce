// 100,000 empty jobs in 20 groups: how long the queue takes, and whether they start in turn.
#include "jobqueue/Queue.h"
#include "platform/system/Application.h"
#include "platform/threads/Sync.h"
#include "zqBase/BaseThread.h"
#include <algorithm>
#include <atomic>
#include <cstdio>

namespace {

constexpr int Jobs = 100000, Groups = 20;

// Jobs on several threads share this. Only the counters are atomic, so started needs its full size
// before the first job runs.
struct Run
{
    std::vector<int> started;
    std::atomic<int> begun = 0, ended = 0;
    platform::Event done{platform::Event::Manual};
};

class Job : public Object<core::IJob>
{
public:
    explicit Job(Run &run) : m_run(run) {}
    void DoRun(zqBase::TBaseThread &, const QVariant &group) override
    {
        // The counter gives each job an index of its own, so no two write to the same element and
        // no lock is needed.
        m_run.started[m_run.begun++] = group.toInt();
        // Only the job that brings the count to 100,000 sets the event.
        if (++m_run.ended == Jobs)
            m_run.done.set();
    }

private:
    Run &m_run;
};

bool measure(int capacity)
{
    const auto queue = jobqueue::CreateQueue(capacity);
    Run run;
    run.started.resize(Jobs);
    const auto job = std::make_shared<Job>(run);
    std::vector<int> turns(Groups);
    for (int group = 1; group <= Groups; ++group) {
        // Held back until all jobs are added, so that adding and running can be timed apart.
        queue->Pause(group);
        turns[group - 1] = group;
    }
    // Sorted as texts the groups are 1, 10 to 19, 2, 20, 3 and so on: counted from 0, job 11 is of
    // group 2 and job 21 of group 10 again.
    std::sort(turns.begin(), turns.end(), [](int a, int b) { return std::to_string(a) < std::to_string(b); });

    const auto begin = std::chrono::steady_clock::now();
    for (int i = 0; i < Jobs; ++i)
        queue->AddJob(turns[i % Groups], job, {}, turns[i % Groups]);
    const auto added = std::chrono::steady_clock::now();
    queue->Resume(0);
    waitFor(run.done);
    const auto end = std::chrono::steady_clock::now();

    int inTurn = 0;
    for (int i = 0; i < Jobs; ++i)
        inTurn += run.started[i] == turns[i % Groups];
    const auto seconds = [](auto time) { return std::chrono::duration<double>(time).count(); };
    std::printf("%2d at once: added in %.3f s, run in %.3f s", capacity, seconds(added - begin), seconds(end - added));
    if (capacity == 1) // side by side, threads overtake each other between the start and the note of it
        std::printf(", %d of %d in turn", inTurn, Jobs);
    std::printf("\n");
    return capacity > 1 || inTurn == Jobs;
}

} // namespace

int main(int argc, char **argv)
{
    const platform::Application application(argc, argv, platform::Application::Console);
    bool good = true;
    for (const int capacity : {1, 8, 60})
        good = measure(capacity) && good;
    return good ? 0 : 1;
}
