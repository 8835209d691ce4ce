/*
 * Removes what the journal holds about a project: its records, its notes and its number in the
 * profiles, all in one transaction, so that a failure can't leave the profiles naming a project
 * whose records are gone.
 */
#include "Logbookmgr/JournalCommon.h"
#include "core/Corebase.h"
#include "core/Extensions.h"
#include "journal/Profiles.h"

namespace journal {
namespace {

class TJournalGarbageCollector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    void CollectGarbage(const QString &project) override
    {
        bool isNumber = false;
        const int id = project.toInt(&isNumber);
        // NoProject marks work that belongs to no project; those records must not go with a
        // project's garbage.
        if (!isNumber || id == Logbookmgr::NoProject)
            return;
        const auto database = Logbookmgr::JournalDatabase();
        platform::Transaction transaction(*database);
        transaction.run([&] {
            for (const QString table : {"JOBS", "JOB_NOTES"})
                transaction.execute("DELETE FROM " + table + " WHERE PROJECT_ID = :ID", id);
            ForgetProject(transaction, id);
        });
    }
};

} // namespace
} // namespace journal

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<journal::TJournalGarbageCollector>(helper);
}
