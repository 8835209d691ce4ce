#include "JXSEJobCmn/KBWork.h"
#include "JXSEPars/Rules.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace JXSEJobCmn;
using testing::ElementsAre;

namespace {

TEST(Knowledge, KeepsGroupsOfEngines)
{
    TJXSEKBWork engines;
    const int group = engines.AddValuesToCacheId({-1604, -2501, -1381, -7});
    EXPECT_THAT(engines.GetValuesFromCacheId(group), ElementsAre(-2501, -1604, -1381, -7));
    engines.CheckSEExistsIds(group, -1662, true);
    EXPECT_THAT(engines.GetValuesFromCacheId(group), ElementsAre(-1604, -1381));

    QList<QIcon> images{QIcon()};
    const QList<TSEInfo> infos = engines.GetDescriptionsForCacheIdGroup(group, &images);
    ASSERT_EQ(infos.size(), 2);
    EXPECT_EQ(infos[0].Name, "Google");
    EXPECT_EQ(infos[1].GroupName, "Yahoo!");
    EXPECT_EQ(infos[1].ImageIndex, 2);
    ASSERT_EQ(images.size(), 3);
    EXPECT_FALSE(images[2].pixmap(16).isNull());
    engines.DeleteValuesFromCacheId(group);
    EXPECT_THAT(engines.GetValuesFromCacheId(group), ElementsAre());
}

TEST(Knowledge, LeavesOutWhatIsOnlyForTests)
{
    TJXSEKBWork engines;
    platform::Database database = platform::openDatabase("SEKB");
    execute(database, "UPDATE OR INSERT INTO DESCRIPTION_DEBUG VALUES (-1415, 1)");
    EXPECT_TRUE(engines.ChecSEExistsId(-1415, -1659, false));
    EXPECT_FALSE(engines.ChecSEExistsId(-1415, -1659, true));
    const int group = engines.AddValuesToCacheId({-1604, -1415});
    engines.CheckSEExistsIds(group, -1659, true);
    EXPECT_THAT(engines.GetValuesFromCacheId(group), ElementsAre(-1604));
    execute(database, "DELETE FROM DESCRIPTION_DEBUG");
}

TEST(Knowledge, PrefersTheUsersValues)
{
    TJXSEKBWork engines;
    EXPECT_GE(engines.GetVarValue("DBRevision").toInt(), 491);
    EXPECT_NE(engines.GetVarValue("SettingsUnknownKeyword"), "");
    EXPECT_EQ(engines.GetVarValue("none"), "");
    platform::Database user = platform::openDatabase("SEDATA");
    execute(user, "INSERT INTO VARS VALUES ('SettingsUnknownKeyword', 'mine')");
    EXPECT_EQ(engines.GetVarValue("SettingsUnknownKeyword"), "mine");
    execute(user, "DELETE FROM VARS");
}

// Tools that are asked as another one, see data/engines/README.md.
int askedAs(int toolId)
{
    return toolId == -1664 || toolId == -1661 ? -1659 : toolId == -1665 ? -1662 : toolId;
}

TEST(Knowledge, HasRulesForWhateverItOffers)
{
    TJXSEKBWork engines;
    platform::Database database = platform::openDatabase("SEKB");
    platform::Transaction transaction(database, platform::Transaction::Read);
    platform::Query offered(transaction, "SELECT SE_ID, SEPLUGIN_ID FROM SE_SEPLUGIN");
    while (offered.next()) {
        const int id = offered.integer(0), tool = offered.integer(1);
        const std::optional<QString> rules = engines.GetRules(id, askedAs(tool), 7);
        ASSERT_TRUE(rules) << id << " for " << tool;
        EXPECT_NO_THROW(JXSEPars::TSERules{*rules}) << id << " for " << tool;
        EXPECT_TRUE(engines.ChecSEExistsId(id, -1659, false)) << id << ": callers take the names from there";
        EXPECT_NE(engines.GetDescriptionsForSEId(id).value_or(TSEInfo()).Name, "");
    }
}

} // namespace
