/*
 * Checks how the plugin manager lists tools from the registry, copes with broken entries and makes
 * objects from a tool's library only on demand. The set-up writes one good entry and six faulty or
 * unusable ones, starts listening to the log and only then makes the manager read them, so that
 * the messages from that reading are caught. The tests share this list, the messages and the
 * process, so what one of them loads or logs may still be there for the next.
 */
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "platform/objects/Exception.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include <QTemporaryDir>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// One good tool among others whose descriptor is damaged or whose library is gone; they are read at the first question.
class Plugins : public testing::Test
{
protected:
    static void SetUpTestSuite()
    {
        const QString key = zqBase::RegPluginsKey();
        platform::Registry::setValue(key, "toytool.so", toolFile());
        const struct
        {
            const char *name, *descriptor;
        } bad[] = {
            {"Torn", "<Plugin Name=\"Torn\"><Info><Extensions>"},
            {"Nameless", "<Plugin/>"},
            {"Strange", "<Plugin Name=\"Strange\"><Extension Name=\"IForm\" IID=\"none\"/></Plugin>"},
            {"Bare", nullptr},
            {"Online", "<Plugin Name=\"Online\" NeedsOnlineService=\"True\"/>"}, // whole, but there is no service
        };
        for (const auto &plugin : bad) {
            const QString path = folder().filePath(plugin.name);
            platform::Registry::setValue(key, QString(plugin.name).toLower() + ".so", path + ".so");
            // An empty file stands in for the library, so that the complaint is about the
            // descriptor and not about a library that is gone.
            QFile(path + ".so").open(QIODevice::WriteOnly);
            QFile descriptor(path + ".plugin.xml");
            if (plugin.descriptor && descriptor.open(QIODevice::WriteOnly))
                descriptor.write(plugin.descriptor);
        }
        platform::Registry::setValue(key, "gone.so", "/nowhere/Gone.so");
        s_log = std::make_unique<core::Subscription>("log::messages", [](const auto &, int, const QVariant &item) {
            s_errors.append(fromVariant<core::ILogItem>(item)->Record().text);
        });
        core::PluginManager()->Count();
    }
    static void TearDownTestSuite() { s_log.reset(); }

    static QTemporaryDir &folder()
    {
        static QTemporaryDir folder;
        return folder;
    }
    static QString toolFile() { return QDir::cleanPath(platform::libraryFolder() + "/../test-tools/Toytool.so"); }
    // Looks for the library among the files mapped into this process, which Linux lists in
    // /proc/self/maps; if that can't be opened, the answer is false.
    static bool isLoaded()
    {
        QFile maps("/proc/self/maps");
        return maps.open(QIODevice::ReadOnly) && maps.readAll().contains("/Toytool.so");
    }

    // Static, since the set-up runs before any fixture object exists and each test gets a new one.
    // Nothing clears it between tests.
    static inline QStringList s_errors;
    static inline std::unique_ptr<core::Subscription> s_log;
};

TEST_F(Plugins, AreListedWithoutBeingLoadedAndMadeWhenAskedFor)
{
    const auto toy = core::PluginManager()->ByName("TOYTOOL");
    ASSERT_TRUE(toy);
    EXPECT_FALSE(core::PluginManager()->ByName("Online"));
    const core::IPluginInfo &info = toy->Info();
    EXPECT_EQ(info.shortCaption, "Toy");
    EXPECT_EQ(info.groupNumber, 3);
    EXPECT_TRUE(info.site && info.site->siteDepended);
    EXPECT_EQ(info.site->filter, "STAT_ACTIVATED > 0");
    EXPECT_EQ(info.help->maxHelpContext, 7999);
    EXPECT_FALSE(info.Image("DEFAULT").pixmap(16).isNull());
    EXPECT_TRUE(info.Image("other").isNull());
    EXPECT_EQ(toy->Extension(core::IExportExtension::iid).Value("DataTypes"), "keywords");
    EXPECT_FALSE(toy->HasExtension(core::IJournalNoteForm::iid));
    EXPECT_EQ(core::PluginManager()->Extensions(core::IGarbageCollector::iid).count(toy), 1);
    // The answers above must come without the library. A copy still mapped from an earlier test
    // would fail this check.
    EXPECT_FALSE(isLoaded());

    auto collector = core::create<core::IGarbageCollector>(toy);
    ASSERT_TRUE(collector);
    EXPECT_TRUE(isLoaded());
    EXPECT_EQ(collector->GetPluginHelper(), toy);
    EXPECT_THAT(core::InstanceManager()->Instances(core::IGarbageCollector::iid), ElementsAre(collector));
    EXPECT_ANY_THROW(collector->CollectGarbage("0"));
    // This was the last lasting reference, so the list must be empty now; an instance manager that
    // kept its objects alive would fail here.
    collector.reset();
    EXPECT_TRUE(core::InstanceManager()->Instances().isEmpty());
}

TEST_F(Plugins, ThatAreDamagedGiveOneMessageEachAndLeaveTheOthersAlone)
{
    EXPECT_THAT(s_errors.filter("Torn.plugin.xml"), testing::SizeIs(1));
    EXPECT_THAT(s_errors.filter("Nameless.plugin.xml"), testing::SizeIs(1));
    EXPECT_THAT(s_errors.filter("Strange.plugin.xml"), testing::SizeIs(1));
    EXPECT_THAT(s_errors.filter("Bare.plugin.xml"), testing::SizeIs(1));
    EXPECT_THAT(s_errors.filter("/nowhere/Gone.so"), testing::SizeIs(1));
    // Torn, Nameless, Strange, Bare and Gone make five; Online is left out without a message.
    // Anything else logged before this test would count too.
    EXPECT_EQ(s_errors.size(), 5);
    EXPECT_FALSE(core::PluginManager()->ByName("Torn"));
}

TEST_F(Plugins, NameWhatIsMissing)
{
    const auto toy = core::PluginManager()->ByName("Toytool");
    const auto error = [&](const Guid &extension) {
        try {
            toy->CreateExtension(extension);
        } catch (const Exception &error) {
            return error.text().toStdString();
        }
        return std::string();
    };
    EXPECT_THAT(error(core::IForm::iid), HasSubstr("CreateFormExtension"));
    EXPECT_THAT(error(core::IExportExtension::iid), HasSubstr("Missinglibrary"));
    // An interface that the tool doesn't offer gives an empty reference, not an exception like the
    // two above.
    EXPECT_FALSE(toy->CreateExtension(core::IJournalNoteForm::iid));
}

TEST_F(Plugins, MayBeMadeByClassId)
{
    const auto toy = core::PluginManager()->ByName("Toytool");
    const auto configurator = core::create<core::IPluginConfigurator>(toy);
    ASSERT_TRUE(configurator);
    // Configurator is constructed without a helper, so this holds only if SetHelper() was called
    // on it afterwards.
    EXPECT_EQ(configurator->GetPluginHelper(), toy);
}

TEST_F(Plugins, AreReportedToTheManagersOfTheirInterface)
{
    const auto toy = core::PluginManager()->ByName("Toytool");
    const auto manager = std::make_shared<core::TExtensionManager>(core::IGarbageCollector::iid);
    core::RegisterExtensionManager(manager);
    const auto collector = core::create<core::IGarbageCollector>(toy);
    EXPECT_EQ(manager->GetCount(), 1);
    EXPECT_EQ(manager->Get(0), collector);
    core::UnregisterExtensionManager(manager);
    // The first collector is still alive, so the count stays at 1 because the new one isn't
    // reported, not because one came as another went.
    const auto another = core::create<core::IGarbageCollector>(toy);
    EXPECT_EQ(manager->GetCount(), 1);
}

TEST_F(Plugins, ShareTheirPictures)
{
    const auto toy = core::PluginManager()->ByName("Toytool");
    // There is no list of that name yet. This -1 must not be remembered, as the same question
    // gives 1 below.
    EXPECT_EQ(toy->Info().ImageIndex("default"), -1);
    const auto list = std::make_shared<core::ImageList>();
    // The blank icon takes index 0, so the tool's picture must get 1. Asking again gives 1 and
    // leaves the count at 2, since the picture is added only once.
    list->add(QIcon());
    core::GlobalImageLists()->Register("DEFAULT", list);
    EXPECT_EQ(toy->Info().ImageIndex("default"), 1);
    EXPECT_EQ(toy->Info().ImageIndex("default"), 1);
    EXPECT_EQ(toy->Info().ImageIndex("other"), -1);
    EXPECT_EQ(list->count(), 2);
}

} // namespace
