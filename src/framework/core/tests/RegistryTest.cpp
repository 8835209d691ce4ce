/*
 * Checks that the core's registry finds managers by name in any letter case, and that threads
 * asking at the same time for one that has yet to be made all get the same object.
 */
#include "core/Coreinst.h"
#include "platform/system/Application.h"
#include "print.h"
#include <gmock/gmock.h>
#include <thread>

namespace {

class INumber : public virtual IInterface
{
public:
    static constexpr Iid<INumber> iid{"{7B0D6D4C-52B5-4B0B-9A0E-0A3C1C1B7F11}"};
    virtual int number() const = 0;
};
class Number : public Object<INumber>
{
public:
    int number() const override { return 7; }
};

} // namespace

TEST(Registry, FindsWhatIsRegisteredInAnyLetterCase)
{
    core::Core()->Register("Numbers", std::make_shared<Number>());
    EXPECT_EQ(core::manager<INumber>("NUMBERS")->number(), 7);
    // Registering an empty reference takes the entry away, whatever letter case it was made with.
    core::Core()->Register("numbers", {});
    EXPECT_FALSE(core::Core()->Find("Numbers"));
    EXPECT_FALSE(core::manager<INumber>("Numbers"));
    EXPECT_FALSE(core::PluginFormManager());
}

// The tool's library also exports a manager; a full path serves as its name here.
TEST(Registry, MakesAManagerOnceWhoeverAsks)
{
    const QString name = platform::libraryFolder() + "/../test-tools/Toytool.so";
    // Sized before the threads start and not changed while they run: each thread writes only its
    // own element, so no lock is needed.
    std::vector<Ref<IInterface>> found(8);
    std::vector<std::thread> threads;
    for (auto &manager : found)
        threads.emplace_back([&] { manager = core::Core()->Obtain(name); });
    for (auto &thread : threads)
        thread.join();
    ASSERT_TRUE(found[0]);
    EXPECT_THAT(found, testing::Each(found[0]));
    EXPECT_EQ(core::Core()->Find(name), found[0]);
    core::Core()->Register(name, {});
}
