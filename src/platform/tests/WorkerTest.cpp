#include "platform/threads/Worker.h"
#include "print.h"
#include <QCoreApplication>
#include <QTest>
#include <gtest/gtest.h>

using namespace platform;
using namespace std::chrono_literals;

TEST(Worker, PausesStopsAndTellsWhatItsWorkThrew)
{
    std::atomic<int> steps = 0;
    const auto work = [&](Worker &worker) {
        while (worker.sleep(1ms))
            ++steps;
        throw Exception("Torn off");
    };
    Worker worker;
    worker.pause();
    worker.start(work);
    EXPECT_FALSE(worker.wait(20ms));
    EXPECT_EQ(steps, 0);
    worker.pause(false);
    EXPECT_TRUE(QTest::qWaitFor([&] { return steps > 3; }));
    worker.pause();
    QTest::qWait(20); // for the step that was under way
    const int paused = steps;
    QTest::qWait(50);
    EXPECT_EQ(steps, paused);
    worker.pause(false);
    EXPECT_TRUE(QTest::qWaitFor([&] { return steps > paused; }));
    EXPECT_EQ(worker.error(), "");
    worker.pause();
    worker.stop();
    EXPECT_TRUE(worker.wait(5s));
    EXPECT_EQ(worker.error(), "Torn off");
    EXPECT_THROW(worker.finish(), Exception);
}

TEST(Worker, IsServedWhileItsOwnerWaitsForItsEnd)
{
    bool called = false;
    {
        Worker worker([&](Worker &self) {
            while (self.proceed())
                std::this_thread::sleep_for(1ms);
            callMain([&] { called = isMainThread(); });
        });
    }
    EXPECT_TRUE(called);
}

TEST(Worker, BringsItsResultToTheMainThreadWhileSomebodyWantsIt)
{
    QString told;
    const auto take = [&](int number, const QString &error) { told = isMainThread() ? QString::number(number) + error : "elsewhere"; };
    const auto outcome = [&](auto &&meanwhile, bool fails = false) {
        told = "nothing";
        auto owner = std::make_unique<QObject>();
        auto worker = inBackground(owner.get(), [&](Worker &) { return fails ? throw Exception(": no line") : 7; }, take);
        worker->wait();
        meanwhile(owner, worker);
        QCoreApplication::processEvents();
        return told;
    };
    EXPECT_EQ(outcome([](auto &, auto &) {}), "7");
    EXPECT_EQ(outcome([](auto &, auto &) {}, true), "0: no line");
    EXPECT_EQ(outcome([](auto &, auto &worker) { worker->stop(); }), "nothing");
    EXPECT_EQ(outcome([](auto &, auto &worker) { worker.reset(); }), "nothing");
    EXPECT_EQ(outcome([](auto &owner, auto &) { owner.reset(); }), "nothing");
}
