#include "child.h"
#include "platform/objects/Exception.h"
#include "platform/threads/Listeners.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include <QAbstractEventDispatcher>
#include <QCoreApplication>
#include <QEventLoop>
#include <QTest>
#include <QTimer>
#include <gmock/gmock.h>
#include <thread>

using namespace platform;
using namespace std::chrono_literals;
using testing::ElementsAre;

TEST(Messages, ReachTheHandlersOfLivingWindowsInOrder)
{
    std::vector<int> seen;
    auto window = std::make_unique<QObject>();
    const Handle handle = handleOf(window.get());
    handleMessages(window.get(), [&](const Message &m) { return seen.push_back(m.id), m.wParam + m.lParam; });
    handleMessages(window.get(), [](const Message &m) { return m.id == 9 ? std::optional<qintptr>(-9) : std::nullopt; });

    EXPECT_EQ(sendMessage(handle, 1, 20, 3), 23);
    EXPECT_EQ(sendMessage(handle, 9, 20, 3), -9);
    std::jthread([&] {
        for (int id = 2; id < 5; ++id)
            EXPECT_TRUE(postMessage(handle, id, id));
    }).join();
    postMain([&] { seen.push_back(100); });
    EXPECT_THAT(seen, ElementsAre(1));
    QCoreApplication::processEvents();
    EXPECT_THAT(seen, ElementsAre(1, 2, 3, 4, 100));

    EXPECT_TRUE(postMessage(handle, 7));
    window.reset();
    EXPECT_FALSE(postMessage(handle, 8));
    EXPECT_EQ(sendMessage(handle, 8), 0);
    QCoreApplication::processEvents();
    EXPECT_EQ(seen.size(), 5u);
}

TEST(Messages, LetADialogSleepAboveAWaitThatIsOver)
{
    Event over(Event::Manual);
    int rounds = 0;
    QTimer::singleShot(0, qApp, [&] {
        over.set();
        QEventLoop dialog;
        const auto counted = QObject::connect(QAbstractEventDispatcher::instance(), &QAbstractEventDispatcher::awake, qApp, [&] { ++rounds; });
        QTimer::singleShot(200ms, &dialog, &QEventLoop::quit);
        dialog.exec();
        QObject::disconnect(counted);
    });
    EXPECT_TRUE(waitFor(over, 5s));
    EXPECT_GT(rounds, 0);
    EXPECT_LT(rounds, 20);
}

TEST(Messages, ThreadsThatSendToEachOtherAnswer)
{
    Event ready(Event::Manual), finish(Event::Manual);
    QObject window;
    Handle there = 0;
    handleMessages(&window, [&](const Message &m) { return m.wParam > 0 ? sendMessage(there, 1, m.wParam - 1) + 1 : 0; });
    std::jthread worker([&] {
        QObject own;
        handleMessages(&own, [&](const Message &m) { return m.wParam > 0 ? sendMessage(handleOf(&window), 1, m.wParam - 1) + 1 : 0; });
        there = handleOf(&own);
        ready.set();
        waitFor(finish, {}, Serve::Calls);
    });
    waitFor(ready);
    EXPECT_EQ(sendMessage(there, 1, 50), 50);
    finish.set();
}

TEST(Messages, OfThreadsComeAfterTheObjectsThatAreReady)
{
    Event ready(Event::Automatic), go(Event::Automatic), event(Event::Automatic);
    ThreadId id = 0;
    std::vector<int> seen;
    std::jthread worker([&] {
        id = currentThreadId();
        ready.set();
        waitFor(go, {}, Serve::Nothing);
        Waitable *const objects[] = {&event};
        while (seen.size() < 4) {
            const int result = waitFor(objects);
            seen.push_back(result == MessageWaits ? takeThreadMessage()->id : result);
        }
    });
    waitFor(ready);
    for (int message = 10; message < 13; ++message)
        EXPECT_TRUE(postThreadMessage(id, message));
    event.set();
    go.set();
    worker.join();
    EXPECT_THAT(seen, ElementsAre(0, 10, 11, 12));
    EXPECT_FALSE(postThreadMessage(id, 1));
}

TEST(Calls, RunOnTheMainThreadAndBringBackWhatTheyThrow)
{
    Event done(Event::Automatic);
    for (const Serve serve : {Serve::Calls, Serve::Messages}) {
        QString text;
        std::vector<int> order;
        std::jthread worker([&] {
            postMain([&] { order.push_back(1); });
            callMain([&] { order.push_back(isMainThread() ? 2 : -2); });
            try {
                callMain([] { throw Exception(QStringLiteral("from there")); });
            } catch (const Exception &error) {
                text = error.text();
            }
            done.set();
        });
        EXPECT_TRUE(waitFor(done, {}, serve));
        EXPECT_EQ(text, "from there");
        QCoreApplication::processEvents();
        if (serve == Serve::Calls)
            EXPECT_THAT(order, ElementsAre(2, 1)); // posted work waits until the main thread has its hands free
        else
            EXPECT_THAT(order, ElementsAre(1, 2));
    }
}

TEST(Calls, ThatTimeOutRunLater)
{
    bool ran = false;
    std::jthread([&] { EXPECT_FALSE(callMain([&] { ran = true; }, 5ms)); }).join();
    EXPECT_FALSE(ran);
    QCoreApplication::processEvents();
    EXPECT_TRUE(ran);
}

TEST(Calls, InTurnWaitForTheOneThatShowsADialogButNotForAMainThreadThatWaits)
{
    std::vector<int> order;
    Event second(Event::Automatic), third(Event::Automatic), done(Event::Automatic);
    std::jthread worker([&] {
        callMainInTurn([&] {
            second.set();
            std::this_thread::sleep_for(20ms);
            QCoreApplication::processEvents(); // as a dialog does
            order.push_back(1);
            third.set();
            waitFor(done); // for the thread that calls in turn
            order.push_back(4);
        });
    });
    std::jthread other([&] {
        waitFor(second);
        callMainInTurn([&] { order.push_back(2); });
        waitFor(third);
        callMainInTurn([&] { order.push_back(3); });
        done.set();
    });
    while (order.size() < 4)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_THAT(order, ElementsAre(1, 2, 3, 4));
}

TEST(Waiting, TakesTheFirstThatIsReady)
{
    Event manual(Event::Manual), automatic(Event::Automatic, true);
    Semaphore semaphore(2);
    Waitable *const objects[] = {&manual, &automatic, &semaphore};
    for (const Serve serve : {Serve::Nothing, Serve::Calls, Serve::Messages}) {
        automatic.set();
        semaphore.release();
        EXPECT_EQ(waitFor(objects, {}, serve), 1);
        EXPECT_EQ(waitFor(objects, {}, serve), 2);
        manual.set();
        EXPECT_EQ(waitFor(objects, {}, serve), 0);
        EXPECT_EQ(waitFor(objects, {}, serve), 0);
        manual.reset();
        EXPECT_FALSE(waitFor(automatic, 0ms, serve));
        const auto start = std::chrono::steady_clock::now();
        EXPECT_FALSE(waitFor(automatic, 30ms, serve));
        EXPECT_GE(std::chrono::steady_clock::now() - start, 30ms);
        std::jthread setter([&] {
            std::this_thread::sleep_for(10ms);
            automatic.set();
        });
        EXPECT_TRUE(waitFor(automatic, 10s, serve));
    }
}

TEST(Waiting, KeepsWindowsAlive)
{
    bool timer = false;
    QTimer::singleShot(5ms, [&] { timer = true; });
    Event never(Event::Manual);
    EXPECT_FALSE(waitFor(never, 20ms, Serve::Calls));
    EXPECT_FALSE(timer);
    EXPECT_FALSE(waitFor(never, 20ms));
    EXPECT_TRUE(timer);

    bool stopped = false; // by a click, say
    QTimer::singleShot(5ms, [&] { stopped = true; });
    Event always(Event::Manual, true);
    for (const auto end = std::chrono::steady_clock::now() + 10s; !stopped && std::chrono::steady_clock::now() < end;)
        waitFor(always);
    EXPECT_TRUE(stopped);
}

TEST(Events, OfOneNameAreOne)
{
    EXPECT_FALSE(Event::open(QStringLiteral("a")));
    Event event(Event::Manual, false, QStringLiteral("a"));
    Event(Event::Automatic, true, QStringLiteral("a"));
    EXPECT_FALSE(event.isSet());
    Event::open(QStringLiteral("a"))->set();
    EXPECT_TRUE(event.isSet());
}

namespace {

Event sharedEvent()
{
    return Event(Event::Automatic, false, QStringLiteral("shared"), Event::Folder);
}

} // namespace

TEST(Child, DISABLED_Broadcasts)
{
    EXPECT_TRUE(hasListeners());
    broadcast(QStringLiteral("other"), 1, 2);
    broadcast(QStringLiteral("SORVANE"), 3, -4);
    sharedEvent().set();
}

TEST(Events, AndBroadcastsReachOtherProcesses)
{
    Event event = sharedEvent();
    QObject window;
    std::vector<qintptr> seen;
    listen(&window, QStringLiteral("SORVANE"), [&](qintptr wParam, qintptr lParam) { seen = {wParam, lParam}; });
    EXPECT_FALSE(hasListeners()) << "oneself";
    broadcast(QStringLiteral("SORVANE"), 5, 6);
    const auto child = startChild(QStringLiteral("Broadcasts"));
    EXPECT_TRUE(waitFor(event, 60s));
    EXPECT_TRUE(succeeded(child));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !seen.empty(); }, 60'000));
    EXPECT_THAT(seen, ElementsAre(3, -4));
}
