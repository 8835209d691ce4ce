/*
 * Drives threads through their whole life: started, run round by round, stopped, waited for, ended
 * by an exception or freed by themselves. A thread built without an id calls OnRun again and again
 * until it is stopped, while one built with a thread id and set to suspend works once for each
 * Start and posts a message to that thread. The callbacks write to locals of the tests, so a test
 * waits for the thread before it reads the results.
 */
#include "platform/objects/Exception.h"
#include "print.h"
#include "zqBase/BaseThread.h"
#include <QCoreApplication>
#include <gmock/gmock.h>

using namespace std::chrono_literals;
using platform::Event;
using platform::Serve;
using platform::waitFor;
using testing::ElementsAre;
using zqBase::TBaseThread;

TEST(BaseThread, RunsUntilStoppedAndEnds)
{
    std::vector<int> steps;
    bool ended = false;
    Event busy(Event::Manual);
    TBaseThread thread;
    thread.OnBeforeRun = [&](auto &) { steps.push_back(1); };
    thread.OnRun = [&](TBaseThread &t) {
        steps.push_back(2);
        // The list holds 1, 2, 2 in the second round. The thread then stays here until Stop sets
        // BrakeEvent, so the number of rounds doesn't depend on timing.
        if (steps.size() == 3) {
            busy.set();
            waitFor(t.BrakeEvent, {}, Serve::Calls);
        }
    };
    thread.OnAfterRun = [&](TBaseThread &t) { steps.push_back(t.ReturnValue = 3); };
    thread.OnTerminate = [&](auto &) { ended = platform::isMainThread(); };
    EXPECT_TRUE(thread.GetSuspended());
    EXPECT_EQ(thread.WaitFor(), 0); // nothing runs yet
    thread.Start();
    EXPECT_FALSE(thread.GetStopped());
    waitFor(busy);
    thread.Stop();
    EXPECT_EQ(thread.WaitFor(), 3);
    EXPECT_TRUE(thread.GetFinished());
    EXPECT_TRUE(ended);
    EXPECT_THAT(steps, ElementsAre(1, 2, 2, 3));
}

TEST(BaseThread, PooledRunsOnceForEachStartAndReportsOnce)
{
    std::atomic<int> runs = 0;
    TBaseThread thread(platform::currentThreadId());
    thread.StopMode = zqBase::smSuspend;
    thread.OnRun = [&](auto &) { ++runs; };
    for (int i = 1; i <= 300; ++i) {
        thread.Start();
        if (i % 3 == 0)
            thread.Stop(); // perhaps before the work begins: that is reported too
        std::optional<platform::Message> done;
        while (!(done = platform::takeThreadMessage()))
            std::this_thread::yield();
        EXPECT_EQ(done->id, zqBase::WM_JOBDONE);
        EXPECT_EQ(done->wParam, thread.GetHandle());
    }
    thread.WaitFor();
    EXPECT_TRUE(thread.GetSuspended());
    EXPECT_TRUE(thread.GetStopped());
    EXPECT_FALSE(platform::takeThreadMessage());
    // Of 300 starts, 100 are followed by Stop and may end before OnRun; the other 200 must run.
    EXPECT_GE(runs, 200);
}

TEST(BaseThread, EndsByAnException)
{
    QString seen;
    TBaseThread thread(platform::currentThreadId());
    // Nobody calls Stop here: what the synchronized call throws has to reach the worker and end
    // it.
    thread.OnRun = [](auto &) { TBaseThread::Synchronize([] { throw Exception(QStringLiteral("no paper")); }); };
    thread.OnException = [&](TBaseThread &, const QString &error) { seen = error; };
    thread.Start();
    thread.WaitFor();
    EXPECT_TRUE(thread.GetFinished());
    EXPECT_EQ(thread.LastErrorMessage, "no paper");
    EXPECT_EQ(seen, "no paper");
    EXPECT_TRUE(platform::takeThreadMessage());
}

TEST(BaseThread, CallsAreServedWhileTheMainThreadWaitsForIt)
{
    std::vector<int> order;
    TBaseThread thread, other;
    thread.OnRun = [&](TBaseThread &t) {
        // Posted first but run last: WaitFor serves the calls that a thread waits for, and this
        // one stays queued until processEvents.
        TBaseThread::AsyncPost([&] { order.push_back(3); });
        TBaseThread::Synchronize([&] { order.push_back(1); });
        TBaseThread::SyncPost([&] {
            other.WaitFor(); // which waits for a call of its own
            order.push_back(2);
        });
        t.Stop();
    };
    other.OnRun = [&](TBaseThread &t) {
        TBaseThread::SyncPost([] {});
        t.Stop();
    };
    other.Start();
    thread.Start();
    thread.WaitFor();
    EXPECT_THAT(order, ElementsAre(1, 2));
    QCoreApplication::processEvents();
    EXPECT_THAT(order, ElementsAre(1, 2, 3));
}

TEST(BaseThread, CanFreeItself)
{
    Event gone(Event::Manual);
    struct Thread : TBaseThread
    {
        // Lives outside the object, which is deleted by the time the test looks at it.
        Event &gone;
        explicit Thread(Event &event) : gone(event) { FreeOnTerminate = true; }
        ~Thread() override { gone.set(); }
        void Run() override { Stop(); }
    };
    (new Thread(gone))->Start();
    EXPECT_TRUE(waitFor(gone, 10s));
}
