/*
 * Checks the project list against a real database file, the locks that keep a tool from taking a
 * project twice, and the stored settings. The tests change the tables directly, behind the site
 * manager's back, and then watch which changes it announces and whether objects handed out earlier
 * follow. The database is configured once for the suite, so rows and settings written by one test
 * remain for the next.
 */
#include "core/Coreinst.h"
#include "platform/database/Database.h"
#include "platform/system/Application.h"
#include "plugin.h"
#include "print.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::UnorderedElementsAre;

namespace {

// The projects of a new installation, in the test's own program folder.
class Projects : public testing::Test
{
protected:
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
    void SetUp() override
    {
        m_listener = core::Subscription("projects::overpatched", [this](const auto &, int, const QVariant &value) {
            m_changes.append(value.value<core::ProjectChanges>());
        });
    }

    void execute(const QString &sql)
    {
        platform::Database database(core::Storage()->File());
        platform::execute(database, sql);
    }
    // Callers look at m_changes right after this, so the manager has to have read the tables and
    // announced the changes by the time Post() returns.
    void tellAndRead() { core::EventManager()->Channel("projects::changed")->Post({}, 0); }
    static QStringList names()
    {
        QStringList names;
        for (const auto &project : core::SiteManager()->Projects())
            names.append(query<core::ISiteFolderInfo>(project)->GetFolderDescription() + "/" + project->GetDescription());
        return names;
    }

    // Declared before the listener and therefore destroyed after it, so the callback can't append
    // to a list that is gone.
    core::ProjectChanges m_changes;
    core::Subscription m_listener;
};

} // namespace

TEST_F(Projects, AreAlwaysAsTheDatabaseHasThem)
{
    const QStringList before = names();
    execute("INSERT INTO FOLDERS VALUES (90, 'Agency', 0)");
    execute("INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION, URL, W_DAY) VALUES (901, 90, 'shop', 'shop.test', 6)");
    execute("INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION, URL) VALUES (902, 90, 'Blog', 'blog.test')");
    // An unknown number has to make the manager read the tables again. That reading finds 902 as
    // well, so both are announced though only 901 was asked for.
    const auto shop = core::SiteManager()->ById(901); // nobody has told of it yet
    ASSERT_TRUE(shop);
    using Change = core::ProjectChange;
    EXPECT_THAT(m_changes, UnorderedElementsAre(Change{901, Change::New}, Change{902, Change::New}));
    // Blog was inserted second but comes first: the order is by name, not by number or insertion.
    EXPECT_EQ(names(), QStringList({"Agency/Blog", "Agency/shop"}) + before);
    EXPECT_EQ(shop->GetUrl(), "shop.test");
    EXPECT_EQ(shop->GetServerId(), 0);
    EXPECT_EQ(shop->Value("w_day").toInt(), 6);
    EXPECT_TRUE(shop->Value("MONITOR").isNull());
    EXPECT_TRUE(shop->Value("no such column").isNull());

    m_changes.clear();
    execute("UPDATE SITES SET DESCRIPTION = 'Store' WHERE ID_SITE = 901");
    execute("DELETE FROM SITES WHERE ID_SITE = 902");
    tellAndRead();
    EXPECT_THAT(m_changes, UnorderedElementsAre(Change{901, Change::Changed}, Change{902, Change::Deleted}));
    // The object obtained before the update must show the new name itself, since callers keep such
    // references; the next check makes sure that it wasn't replaced.
    EXPECT_EQ(shop->GetDescription(), "Store");
    EXPECT_EQ(core::SiteManager()->ById(901), shop);
    EXPECT_FALSE(core::SiteManager()->ById(902));
    EXPECT_FALSE(core::SiteManager()->ById(-1));
}

TEST_F(Projects, AreTakenOnceByEachTool)
{
    const auto project = core::SiteManager()->Projects().value(0);
    ASSERT_TRUE(project);
    const auto audit = std::make_shared<TestPlugin>("Audit"), links = std::make_shared<TestPlugin>("Links");
    const auto locks = core::SiteManager()->Locks();
    auto window = locks->Capture(project, audit, core::IPluginForm::iid);
    ASSERT_TRUE(window);
    EXPECT_FALSE(locks->Capture(project, audit, core::IProjectForm::iid));
    // A different tool may take the same project. Nobody keeps this lock, so it ends with the
    // statement, and Held() finds none for that tool below.
    EXPECT_TRUE(locks->Capture(project, links, core::IPluginForm::iid));
    EXPECT_EQ(locks->Held(project, audit), window);
    EXPECT_FALSE(locks->Held(project, links));
    window->SetHolder(project);
    EXPECT_EQ(window->GetHolder(), query<IInterface>(project));
    window.reset();
    EXPECT_FALSE(locks->Held(project, audit));
    EXPECT_TRUE(locks->Capture(project, audit, core::IPluginForm::iid));
}

TEST_F(Projects, StandBesideTheSettings)
{
    const auto section = core::Storage()->Section("KERNEL");
    EXPECT_EQ(section->Read("Mute", true), true);
    // Each value must come back equal, also false and the empty text, which a careless test for
    // "nothing stored" would replace by the fallback "none".
    for (const QVariant &value : {QVariant(false), QVariant("a\u00df\u4e2d"), QVariant(QString()), QVariant(7), QVariant(0.5)}) {
        section->Write("Mute", value);
        EXPECT_EQ(core::Storage()->Section("KERNEL")->Read("Mute", "none"), value) << value.toString().toStdString();
    }
    EXPECT_FALSE(core::Storage()->Section("OTHER")->Read("Mute").isValid());
}
