// Removes what the page editor, the sitemaps and the editor of robots.txt keep of a deleted project. The site's own files stay.
#include "core/Corebase.h"
#include "core/Extensions.h"
#include "platform/database/Database.h"

namespace Headedit {
namespace {

// Each place is a table with its column, completed here to, say, "DELETE FROM URLS WHERE SITEID =
// :PROJECT". Only the number is bound, so the places must be fixed texts of the program.
void removeRows(const QString &owner, const QStringList &places, int project)
{
    platform::Database database = platform::openDatabase(owner);
    platform::Transaction transaction(database);
    transaction.run([&] {
        for (const QString &place : places)
            transaction.execute("DELETE FROM " + place + " = :PROJECT", project);
    });
}

class TGarbageCollector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    void CollectGarbage(const QString &text) override
    {
        // A text that is no number gives 0, and nothing is deleted for 0 or less.
        const int project = text.toInt();
        if (project <= 0)
            return;
        // Each owner has a transaction of its own, so the three removals don't succeed or fail as
        // one.
        removeRows("Headedit.dll", {"MT_PAGES WHERE SITEID", "MT_SELECTIONS WHERE SITEID", "SITEPARAMS WHERE SITE_ID"}, project);
        removeRows("zqRobots.bpl", {"CHECKED WHERE SITE_ID", "SITEPARAMS WHERE SITE_ID"}, project);
        removeRows("zqSitemaps.bpl", {"URLS WHERE SITEID", "SITEMAPS WHERE SITEID", "SETTINGS WHERE SITEID"}, project);
    }
};

} // namespace
} // namespace Headedit

// C linkage keeps the exported name unmangled, so that it can be looked up by name.
extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Headedit::TGarbageCollector>(helper);
}
