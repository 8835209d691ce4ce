/*
 * Runs the storage against its database: values are written by project, group and name, read back,
 * deleted and rolled back. The last test puts core's settings functions on top and lets two
 * writers meet at one row. Settings is the sample structure they save and load through its fields
 * method.
 */
#include "core/StoredSettings.h"
#include "print.h"
#include "zqVaxoUtils/uStorage.h"
#include <gmock/gmock.h>
#include <future>

using zqVaxoUtils::TZQStorage;

namespace {

struct Settings
{
    int depth = 3;
    QString mask{};
    // Pairs each stored name with its member, so one list serves both loading and saving.
    void fields(auto &&field)
    {
        field("Depth", depth);
        field("Mask", mask);
    }
};

} // namespace

TEST(Storage, KeepsValuesByProjectGroupAndName)
{
    TZQStorage storage;
    EXPECT_EQ(storage.ReadVariant("Test", "Value", 5), 5);
    const int global = storage.WriteVariant("Test", "Value", "Größe €");
    const int own = storage.WriteVariant(1, "Test", "Value", 7, global);
    // The record is given itself as parent here, which is why it is listed as its own child below.
    EXPECT_EQ(storage.WriteVariant(1, "Test", "Value", 8, own), own) << "written again it is the same one";
    EXPECT_EQ(storage.ReadVariant("Test", "Value"), "Größe €");
    EXPECT_EQ(storage.ReadVariant("Test", "Value", {}, zqUtils::NarrowText), "Größe €");
    EXPECT_EQ(storage.ReadVariant(1, "Test", "Value", 0, zqUtils::Boolean), true);
    EXPECT_EQ(storage.Find(1, "Test", "Value")->parent, own);
    EXPECT_EQ(storage.GetChildrenIDs(own), QList<int>{own});
    EXPECT_EQ(storage.FindByID(own)->value(), 8);
    EXPECT_EQ(storage.FindByID(own)->site, 1);

    // A null value is still a record: reading gives the default, but ReadStream gives empty bytes
    // and not nullopt.
    EXPECT_TRUE(storage.WriteVariant("Test", "Value", QVariant::fromValue(nullptr)));
    EXPECT_EQ(storage.ReadVariant("Test", "Value", "empty"), "empty");
    EXPECT_EQ(storage.ReadStream("Test", "Value"), QByteArray());
    EXPECT_EQ(storage.ReadStream("Test", "Nothing"), std::nullopt);
    EXPECT_THROW(storage.WriteVariant("Test", "Value", QStringList()), Exception);
    EXPECT_FALSE(storage.WriteVariant(QString(300, u'x'), "Value", 1)) << "the column takes 250 characters";
}

TEST(Storage, DeletesWhatMatches)
{
    TZQStorage storage;
    for (const int site : {0, 1, 2})
        storage.WriteVariant(site, "Gone", "Value", 1);
    EXPECT_FALSE(storage.Delete({}));
    // A null site is a condition like another one, whereas a filter without conditions is refused.
    EXPECT_TRUE(storage.Delete({.site = QVariant::fromValue(nullptr)}));
    EXPECT_TRUE(storage.Delete({.site = 1, .group = "Gone"}));
    EXPECT_EQ(storage.ReadVariant(1, "Gone", "Value"), QVariant());
    EXPECT_EQ(storage.ReadVariant(2, "Gone", "Value"), 1);
    // Without a site the filter reaches across projects, so the value of project 2 goes too.
    EXPECT_TRUE(storage.Delete({.group = "Gone", .name = "Value"}));
    EXPECT_EQ(storage.ReadVariant(2, "Gone", "Value"), QVariant());
    EXPECT_EQ(storage.ReadVariant("Gone", "Value"), QVariant());
}

TEST(Storage, LeavesTheCallersTransactionToTheCaller)
{
    TZQStorage storage;
    storage.GetTransaction().start();
    storage.WriteVariant("Mine", "Value", 1);
    EXPECT_EQ(storage.ReadVariant("Mine", "Value"), 1);
    // Had WriteVariant committed by itself, the value would survive this.
    storage.GetTransaction().rollback();
    EXPECT_EQ(storage.ReadVariant("Mine", "Value"), QVariant());
}

TEST(Storage, SavesSettingsThatSomebodyElseIsChanging)
{
    const auto saveOne = [](int project) {
        TZQStorage storage;
        storage.GetTransaction().run([&] { ASSERT_TRUE(storage.WriteVariant(project, "Shared", "Depth", 5)); });
    };
    for (const int project : {0, 1}) {
        core::saveSettings(Settings(), project, "Shared");
        TZQStorage other;
        other.GetTransaction().start();
        // This uncommitted change holds the row, so the thread below has to wait for it.
        ASSERT_TRUE(other.WriteVariant(project, "Shared", "Depth", 4));
        auto saving = std::async(std::launch::async, [&] {
            saveOne(project);
            core::saveSettings(Settings{5, "*.htm"}, project, "Shared");
        });
        // Not an ASSERT: returning here would leave the transaction open while the future's
        // destructor waits for the blocked thread.
        EXPECT_EQ(saving.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
        other.GetTransaction().commit();
        EXPECT_NO_THROW(saving.get());

        Settings settings;
        core::loadSettings(settings, project, "Shared");
        EXPECT_EQ(settings.depth, 5);
        EXPECT_EQ(settings.mask, "*.htm");
        // An empty value takes the entry out of the group, so Depth alone is left.
        core::WriteGroups(project, {{"Shared", {{"Mask", {}}}}});
        EXPECT_EQ(core::ReadGroup(project, "Shared"), (QVariantMap{{"Depth", 5}}));
    }
}
