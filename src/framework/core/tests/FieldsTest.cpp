/*
 * Checks that a settings struct saved to the registry loads back equal, and that a value of the
 * wrong type leaves the default.
 */
#include "core/Fields.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include <QDate>
#include <gtest/gtest.h>

namespace {

enum class Period { Week, Month };
struct Settings
{
    int depth = 3;
    bool robots = true;
    double delay = 0.5;
    Period period = Period::Week;
    QDate last;
    QStringList masks{"*.html"};

    // One list serves saving and loading, so renaming a text here loses the value stored under the
    // old one.
    void fields(auto &&field)
    {
        field("Depth", depth);
        field("Robots", robots);
        field("Delay", delay);
        field("Period", period);
        field("Last", last);
        field("Masks", masks);
    }
};

} // namespace

TEST(Fields, ComeBackFromTheRegistry)
{
    // Each value differs from its default, so a field that isn't loaded shows. "a,b" and "" test
    // that list entries keep commas and emptiness.
    core::saveSettings(Settings{7, false, 1.25, Period::Month, QDate(2026, 8, 1), {"a,b", ""}}, "Test\\Crawl");
    platform::Registry::setValue(zqBase::RegSorvaneRoot() + "\\Test\\Crawl", "Depth", "deep");
    Settings settings;
    core::loadSettings(settings, "Test\\Crawl");
    EXPECT_EQ(settings.depth, 3) << "what doesn't fit counts as missing";
    EXPECT_FALSE(settings.robots);
    EXPECT_EQ(settings.delay, 1.25);
    EXPECT_EQ(settings.period, Period::Month);
    EXPECT_EQ(settings.last, QDate(2026, 8, 1));
    EXPECT_EQ(settings.masks, (QStringList{"a,b", ""}));
}
