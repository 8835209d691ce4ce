/*
 * Checks who gets an event, on which thread and when, and how log text is escaped. The tests act
 * as the main thread: what they post themselves reaches main-thread handlers at once, while posts
 * from a std::thread wait until processEvents runs. Threads are joined before results are
 * compared, so the plain lists need no lock.
 */
#include "core/Coreinst.h"
#include "core/Corethreads.h"
#include "core/Logmessages.h"
#include "print.h"
#include <QCoreApplication>
#include <gmock/gmock.h>
#include <thread>

using testing::ElementsAre;

namespace {

// Posts on the calling thread, so a test picks the posting thread by where it calls this.
void post(const char *channel, int code, const Ref<IInterface> &sender = {}, const QVariant &value = {})
{
    core::EventManager()->Channel(channel)->Post(sender, code, value);
}

class Thing : public Object<IInterface>
{
};

} // namespace

TEST(Events, ReachWorkersAndTheMainThread)
{
    QList<int> direct, main;
    const auto mainThread = std::this_thread::get_id();
    const core::Subscription a("test::a", [&](const auto &, int code, const QVariant &) { direct.append(code); },
                               core::PosterThread);
    const core::Subscription b("test::a", [&](const auto &, int code, const QVariant &) {
        EXPECT_EQ(std::this_thread::get_id(), mainThread);
        main.append(code);
    });
    std::thread([] {
        for (int code = 1; code <= 3; ++code)
            post("test::a", code);
    }).join();
    EXPECT_THAT(direct, ElementsAre(1, 2, 3));
    EXPECT_TRUE(main.isEmpty());
    // Overtakes 1 to 3, which are still queued for the main thread; hence 4, 1, 2, 3 below.
    post("test::a", 4);
    EXPECT_THAT(main, ElementsAre(4));
    QCoreApplication::processEvents();
    EXPECT_THAT(main, ElementsAre(4, 1, 2, 3));
}

TEST(Events, OfOneSenderOnlyAndNoneAfterTheEnd)
{
    const auto wanted = std::make_shared<Thing>(), other = std::make_shared<Thing>();
    QList<int> codes;
    core::Subscription subscription("test::b", [&](const auto &, int code, const QVariant &) { codes.append(code); },
                                    core::MainThread, wanted);
    // 1 has another sender and 2 has none, so both are filtered out. 3 arrives at once, and 4 is
    // still queued when the subscription ends.
    post("test::b", 1, other);
    post("test::b", 2);
    post("test::b", 3, wanted);
    std::thread([&] { post("test::b", 4, wanted); }).join();
    subscription.end();
    QCoreApplication::processEvents(); // the queued one must find nobody
    EXPECT_THAT(codes, ElementsAre(3));
}

TEST(Events, GoOnAfterAFailureAndWhileListenersComeAndGo)
{
    QStringList calls;
    core::Subscription first, second, third;
    first = core::Subscription("test::c", [&](const auto &, int code, const QVariant &) {
        calls.append(QString("first %1").arg(code));
        // The closure goes on using its captures after this, so ending a subscription must neither
        // destroy the running handler nor wait for it.
        first.end(); // inside its own handler
        third = core::Subscription("test::c", [&](const auto &, int code, const QVariant &) {
            calls.append(QString("third %1").arg(code));
        });
        throw std::runtime_error("lost & found");
    });
    second = core::Subscription("test::c", [&](const auto &, int code, const QVariant &) {
        calls.append(QString("second %1").arg(code));
        if (code == 1)
            post("test::c", 2);
    });
    // "first" throws, yet "second" still gets 1 and posts 2 from inside its handler. By then
    // "first" is gone and "third" listens; it missed 1 because it came after that post had begun.
    post("test::c", 1);
    EXPECT_THAT(calls, ElementsAre("first 1", "second 1", "second 2", "third 2"));
    EXPECT_TRUE(core::LogManager()->Text().contains("lost &amp; found"));
}

TEST(LogText, TakesMarkupOnlyWhereItIsMeant)
{
    // Plain text is escaped, and "\r\n" becomes a single break.
    EXPECT_EQ(core::LogText("<b> & Co\r\nlate").html, "&lt;b&gt; &amp; Co<br>late");
    EXPECT_EQ(core::withLinks("100% <a href='x'>here</a>").html, "100% <a href='x'>here</a>");
    // The "%2" that comes in with the first argument must not be replaced in turn. A plain string
    // is escaped as an argument, while one made by withLinks keeps its markup.
    EXPECT_EQ(core::withLinks("<b>%2</b>: %1", QString("%2 <i>"), core::withLinks("<u>")).html, "<b><u></b>: %2 &lt;i&gt;");
}

TEST(Events, LetNobodyRunOnceTheyAreDetached)
{
    std::atomic<bool> inside = false, gone = false, late = false;
    auto subscription = std::make_unique<core::Subscription>(
        "test::d",
        [&](const auto &, int, const QVariant &) {
            // The sleep keeps the handler inside while the main thread detaches it. If reset()
            // returned without waiting, gone would be set before the handler reads it, and late
            // would become true.
            inside = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            late = late || gone;
        },
        core::PosterThread);
    std::thread worker([] {
        for (int i = 0; i < 20; ++i)
            post("test::d", i);
    });
    while (!inside)
        std::this_thread::yield();
    subscription.reset();
    gone = true;
    worker.join();
    EXPECT_FALSE(late);
}

TEST(Corethreads, PostsInOrderAfterTheCurrentEvent)
{
    QList<int> order;
    core::AsyncPost([&] {
        // Posted while 1 is handled, when 2 is already queued, so it comes last. The second
        // processEvents takes it if the first leaves it for later.
        core::AsyncPost([&] { order.append(3); });
        order.append(1);
    });
    core::AsyncPost([&] { order.append(2); });
    EXPECT_TRUE(order.isEmpty());
    QCoreApplication::processEvents();
    QCoreApplication::processEvents();
    EXPECT_THAT(order, ElementsAre(1, 2, 3));
}
