#include "platform/script/Script.h"
#include "print.h"
#include <QDateTime>
#include <QElapsedTimer>
#include <gtest/gtest.h>
#include <thread>

using namespace platform;
using namespace std::chrono_literals;

namespace {

TEST(Script, ValuesGoInAndOut)
{
    Script script;
    const QVariantMap map{{"list", QVariantList{1, 2.5, true, "ä", QVariant::fromValue(nullptr)}}, {"none", QVariant()}};
    script.set("map", map);
    EXPECT_EQ(script.evaluate("map"), QVariant(map));
    EXPECT_EQ(script.evaluate("new Date(1000)"), QVariant(QDateTime::fromMSecsSinceEpoch(1000)));
    EXPECT_EQ(script.evaluate("var a = 6; a * 7"), QVariant(42));
    EXPECT_EQ(script.text("[1, 0.1 + 0.2, 'x']"), u"1,0.30000000000000004,x");
    EXPECT_EQ(script.text("undefined"), u"undefined");
    script.evaluate("function twice(x) { return x + x; }");
    EXPECT_EQ(script.call("twice", {"ab"}), QVariant("abab"));
    EXPECT_TRUE(script.has("a"));
    script.remove("map");
    EXPECT_FALSE(script.has("map"));
    EXPECT_FALSE(Script().has("a"));
    EXPECT_THROW(script.evaluate("a = []; a[0] = a; a"), ScriptError);
}

TEST(Script, SeesObjectsOfOurs)
{
    QString text;
    int number = 0;
    Script script;
    ScriptObject child;
    child.property("Name", [] { return "child"; });
    script.set("utils", ScriptObject()
        .field("cArg1", text)
        .field("nArg1", number)
        .property("Upper", [&] { return text.toUpper(); })
        .method("Child", [&](const QVariantList &) { return QVariant::fromValue(child); })
        .method("Join", [](const QVariantList &values) { return values[0].toString() + values[1].toString(); }));
    script.setFunction("plus", [](const QVariantList &values) { return values[0].toInt() + values[1].toInt(); });
    EXPECT_EQ(script.text("utils.carg1 = 'x'; utils.NARG1 = 5; utils.upper + utils.cArg1 + utils.child().name + plus(2, 3)"), u"Xxchild5");
    EXPECT_EQ(text, u"x");
    EXPECT_EQ(number, 5);
    EXPECT_EQ(script.text("var join = utils.JOIN; join('a', 1)"), u"a1");
    EXPECT_EQ(script.text("utils.missing"), u"undefined");
    EXPECT_THROW(script.evaluate("utils.Upper = 1"), Exception);
}

TEST(Script, Fails)
{
    Script script;
    try {
        script.evaluate("1;\nnowhere.x");
        ADD_FAILURE();
    } catch (const ScriptError &error) {
        EXPECT_EQ(error.text(), u"Notice type: Error\nMessage: ReferenceError: nowhere is not defined\nLine: 2");
    }
    EXPECT_THROW(script.evaluate("1 +"), ScriptError);
    EXPECT_THROW(script.evaluate("throw 'x'"), ScriptError);
    EXPECT_THROW(script.call("missing"), ScriptError);

    script.setFunction("stop", [](const QVariantList &) -> QVariant { throw Abort(); });
    EXPECT_THROW(script.evaluate("stop()"), Abort);
    EXPECT_EQ(script.text("try { stop(); } catch (e) { 'caught' }"), u"caught");
    EXPECT_THROW(script.evaluate("try { stop(); } catch (e) { throw Error('other') }"), ScriptError);

    QElapsedTimer timer;
    timer.start();
    script.timeLimit = 100ms;
    EXPECT_THROW(script.evaluate("for (;;) {}"), ScriptError);
    EXPECT_LT(timer.elapsed(), 2000);
    EXPECT_EQ(script.text("1"), u"1");

    script.timeLimit = {};
    std::thread stopper([&] {
        std::this_thread::sleep_for(50ms);
        script.stop();
    });
    EXPECT_THROW(script.evaluate("for (;;) {}"), Abort);
    EXPECT_THROW(script.evaluate("1"), Abort);
    stopper.join();
}

TEST(Script, ObjectsGoWithTheEngine)
{
    const auto held = std::make_shared<int>(1);
    {
        Script script;
        script.set("a", ScriptObject().property("X", [held] { return *held; }));
        script.evaluate("var b = a; a.x");
        EXPECT_GT(held.use_count(), 1);
    }
    EXPECT_EQ(held.use_count(), 1);
    std::thread([] { EXPECT_EQ(Script().text("1 + 1"), u"2"); }).join();
}

} // namespace
