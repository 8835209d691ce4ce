/*
 * Checks the job queue for order, pausing, cancelling, lent places and its end. Most tests use a
 * queue with one place, whose jobs note numbers in a shared vector, so the order of the numbers is
 * the order of the runs. The vector has no lock of its own: a test reads it after Counts has shown
 * the group empty, which passes through the queue's mutex. The last test lets several threads work
 * on a wider queue and has the jobs check themselves when they are destroyed.
 */
#include "core/Coreinst.h"
#include "core/Jobs.h"
#include "jobqueue/Queue.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include "zqBase/BaseThread.h"
#include <atomic>
#include <gmock/gmock.h>
#include <random>

using namespace std::chrono_literals;
using platform::Event;
using platform::Serve;
using platform::waitFor;
using testing::ElementsAre;
using zqBase::TBaseThread;

namespace {

// Notes its data at each step; does `work` in between.
class Job : public Object<core::IJob>
{
public:
    std::vector<int> &steps;
    std::function<void(TBaseThread &)> work;
    explicit Job(std::vector<int> &steps, std::function<void(TBaseThread &)> work = {}) : steps(steps), work(std::move(work)) {}
    void DoBeforeRun(TBaseThread &, const QVariant &data) override { note(data); }
    void DoRun(TBaseThread &thread, const QVariant &data) override
    {
        note(data);
        if (work)
            work(thread);
    }
    void DoAfterRun(TBaseThread &, const QVariant &data) override { note(data); }

private:
    // Steps without data leave no trace, so a job made by add() notes one number, in DoRun.
    void note(const QVariant &data)
    {
        if (data.isValid())
            steps.push_back(data.toInt());
    }
};

class JobQueue : public testing::Test
{
protected:
    Ref<core::IJobManager> queue = jobqueue::CreateQueue(1); // one at a time: what they note is in order
    std::vector<int> steps;

    QString add(int group, int note) { return queue->AddJob(group, std::make_shared<Job>(steps), {}, note); }
    // Paused jobs count too, so a group must be resumed or cancelled first, or this doesn't
    // return.
    void waitUntilEmpty(std::initializer_list<int> groups)
    {
        for (const int group : groups)
            while (queue->Counts(group).total)
                std::this_thread::sleep_for(1ms);
    }
};

} // namespace

TEST_F(JobQueue, GroupsTakeTurnsInTheOrderOfTheirTexts)
{
    // Pausing groups that don't exist yet makes their later jobs start paused, so all six are
    // queued before the first runs.
    for (const int group : {9, 10, 1911})
        queue->Pause(group);
    for (const int group : {9, 10, 1911}) {
        for (int i = 1; i <= 2; ++i)
            add(group, group * 10 + i);
        EXPECT_EQ(queue->Counts(group).total, 2);
    }
    std::this_thread::sleep_for(2ms);
    EXPECT_TRUE(steps.empty());
    // Frees the groups under one lock. 9 was added first and has the turn; after it the search
    // wraps to "10" and "1911", and then the second round begins.
    queue->Resume(0);
    waitUntilEmpty({9, 10, 1911});
    EXPECT_THAT(steps, ElementsAre(91, 101, 19111, 92, 102, 19112)); // from the group that was first
}

TEST_F(JobQueue, TellsTheEndAlsoOfAJobThatHasNoResult)
{
    // runJob has to use this queue, as the test pauses and cancels its jobs here.
    core::Core()->Register("jobqueue", queue);
    const auto unregister = qScopeGuard([] { core::Core()->Register("jobqueue", {}); });
    std::vector<std::optional<int>> ends;
    const auto run = [&](std::function<int(TBaseThread &)> work) {
        const size_t before = ends.size();
        core::runJob(1, work, [&](std::optional<int> end) { ends.push_back(end); });
        while (ends.size() == before)
            waitFor({}, 1ms);
    };
    run([](TBaseThread &) { return 7; });
    run([](TBaseThread &) -> int { throw Exception(QStringLiteral("broken")); });
    // The pause keeps the next job queued, so Cancel drops it before it begins. The queue then
    // calls none of its steps, not even DoAfterRun, and still its end must be told.
    queue->Pause(1);
    core::runJob(1, [](TBaseThread &) { return 8; }, [&](std::optional<int> end) { ends.push_back(end); });
    queue->Cancel(1); // before its turn
    while (ends.size() < 3)
        waitFor({}, 1ms);
    EXPECT_THAT(ends, ElementsAre(7, std::nullopt, std::nullopt));
}

TEST_F(JobQueue, AJobThatWaitsForAnotherLeavesItsPlace)
{
    queue->AddJob(1, std::make_shared<Job>(steps, [&](TBaseThread &) {
        // The queue has one place and this job holds it, so without lending it group 2 couldn't
        // start. The limit of 10 s turns such a standstill into a failed test.
        const auto place = queue->LendPlace();
        for (const int note : {2, 3}) { // side by side they would be in any order
            add(2, note);
            for (const auto end = std::chrono::steady_clock::now() + 10s; queue->Counts(2).total && std::chrono::steady_clock::now() < end;)
                std::this_thread::sleep_for(1ms);
        }
        steps.push_back(1);
    }));
    waitUntilEmpty({1, 2});
    // Two worker threads exist by now, but the lent place is back, so one at most is busy and 4
    // comes before 5.
    add(1, 4);
    add(1, 5);
    waitUntilEmpty({1});
    EXPECT_THAT(steps, ElementsAre(2, 3, 1, 4, 5));
}

TEST_F(JobQueue, StepsComeInOrderAndTheLastAlsoAfterAnError)
{
    // 2 is noted before the work throws, and 3 must follow all the same. 4, 5 and 6 show that the
    // worker outlives the error.
    queue->AddJob(1, std::make_shared<Job>(steps, [](auto &) { throw Exception(QStringLiteral("broken")); }), 1, 2, 3);
    queue->AddJob(1, std::make_shared<Job>(steps), 4, 5, 6);
    waitUntilEmpty({1});
    EXPECT_THAT(steps, ElementsAre(1, 2, 3, 4, 5, 6));
}

TEST_F(JobQueue, PausedGroupsKeepTheirJobs)
{
    queue->Pause(1);
    queue->Pause(2);
    const QString second = (add(1, 1), add(1, 2));
    add(1, 3);
    // Group 1 has three jobs, so this drops the remembered pause of group 2 as well, and 4 starts
    // at once. Jobs 1 and 3 stay paused: the total of 2 below.
    queue->Resume(1, second); // one of several: no group counts as paused any more, but its other jobs stay so
    add(2, 4);
    waitUntilEmpty({2});
    EXPECT_THAT(steps, testing::UnorderedElementsAre(2, 4));
    EXPECT_EQ(queue->Counts(1).total, 2);
    queue->Resume(1);
    waitUntilEmpty({1});
    EXPECT_EQ(steps.size(), 4u);
}

TEST_F(JobQueue, CancelledGroupsStopAndRefuseJobsUntilTheyAreEmpty)
{
    Event started(Event::Manual), finish(Event::Manual);
    const auto work = [&](TBaseThread &thread) {
        started.set();
        // Cancel stops the thread, which ends this wait and makes GetStopped() give 1. Waiting for
        // finish then keeps the group cancelled but not empty while the test looks at it.
        waitFor(thread.BrakeEvent);
        steps.push_back(thread.GetStopped());
        waitFor(finish);
    };
    queue->AddJob(7, std::make_shared<Job>(steps, work));
    waitFor(started);
    add(7, 100);
    add(8, 8);
    EXPECT_EQ(queue->Counts(7).total, 2);
    // Removes 100 from the queue and leaves the running job; group 8 isn't touched and runs
    // afterwards on the same worker.
    queue->Cancel(7);
    const core::JobCounts counts = queue->Counts(7);
    EXPECT_EQ(counts.total, 1);
    EXPECT_EQ(counts.running, 1);
    EXPECT_TRUE(add(7, 101).isEmpty());
    finish.set();
    waitUntilEmpty({7, 8});
    // Group 7 was removed when its last job ended, so this makes a fresh one that isn't cancelled.
    EXPECT_FALSE(add(7, 9).isEmpty());
    waitUntilEmpty({7});
    EXPECT_THAT(steps, ElementsAre(1, 8, 9));
}

TEST_F(JobQueue, EndsWhileJobsCallTheMainThread)
{
    Event started(Event::Manual);
    queue->AddJob(1, std::make_shared<Job>(steps, [&](TBaseThread &thread) {
        started.set();
        waitFor(thread.BrakeEvent, {}, Serve::Nothing);
        // Needs the main thread, which is inside the queue's destructor by then; if that didn't
        // serve calls, both would wait for each other. Job 2 is cancelled in the queue and notes
        // nothing.
        TBaseThread::SyncPost([&] { steps.push_back(1); });
    }));
    add(1, 2);
    waitFor(started);
    queue.reset();
    EXPECT_THAT(steps, ElementsAre(1));
}

TEST_F(JobQueue, IsSharedByName)
{
    // The name is matched without regard to case.
    const auto shared = core::manager<core::IJobManager>(QStringLiteral("jobqueue"));
    ASSERT_TRUE(shared);
    EXPECT_TRUE(sameObject(shared, core::manager<core::IJobManager>(QStringLiteral("JobQueue"))));
}

// Threads add, pause and cancel as it comes: each accepted job runs once or not at all, and nothing stays behind.
TEST(Jobs, SurviveAnyOrderOfOperations)
{
    // Static, because a local class can't use the function's automatic variables.
    static std::atomic<int> living;
    struct Counted : Object<core::IJob>
    {
        std::atomic<int> runs = 0, ends = 0;
        Counted() { ++living; }
        ~Counted() override
        {
            // A job removed before its turn ends with 0 runs and 0 ends, one that ran with 1 and
            // 1.
            EXPECT_LE(runs, 1);
            EXPECT_LE(runs, ends);
            EXPECT_LE(ends, 1);
            --living;
        }
        void DoRun(TBaseThread &, const QVariant &) override { ++runs; }
        void DoAfterRun(TBaseThread &, const QVariant &) override { ++ends; }
    };
    for (unsigned round = 0; round < 20; ++round) {
        const bool cancelled = round % 2; // else all that isn't cancelled on the way runs to its end
        // Declared before the threads, so these are joined before it goes, even when an assertion
        // leaves early.
        const auto queue = jobqueue::CreateQueue(4);
        std::vector<std::jthread> threads;
        for (unsigned i = 0; i < 3; ++i) {
            // Each thread has a seed of its own, 3, 4 and 5 in round 1, so its choices repeat from
            // run to run though the interleaving doesn't.
            threads.emplace_back([&queue, cancelled, seed = round * 3 + i] {
                std::mt19937 random(seed);
                for (int step = 0; step < 300; ++step) {
                    const int group = int(random() % 4) + 1;
                    // 35 of 40 values add a job. Cancelling a single job is kept to the cancelled
                    // rounds, since its neighbours stay queued and the group empties only through
                    // a full Cancel.
                    const int what = int(random() % 40);
                    const QString id = what > 4 ? queue->AddJob(group, std::make_shared<Counted>()) : QString();
                    if (what == 0)
                        queue->Cancel(random() % 4 ? group : 0);
                    else if (what == 1)
                        queue->Pause(group);
                    else if (what == 2)
                        queue->Resume(0);
                    else if (what == 5)
                        queue->Pause(group, id);
                    else if (what == 6 && cancelled)
                        queue->Cancel(group, id); // its neighbours never start
                }
            });
        }
        // Joins the threads, so no later Pause can undo the Resume, which the wait below depends
        // on.
        threads.clear();
        queue->Resume(0);
        if (cancelled)
            queue->Cancel(0);
        for (int group = 1; group <= 4; ++group) {
            const auto end = std::chrono::steady_clock::now() + 20s;
            while (queue->Counts(group).total) {
                ASSERT_LT(std::chrono::steady_clock::now(), end) << "round " << round;
                std::this_thread::yield();
            }
        }
    }
    EXPECT_EQ(living, 0);
}
