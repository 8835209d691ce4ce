/*
 * Runs the backup engine for callers that bring no front end of their own. RunSelected is the
 * core: holding a named mutex, it builds a config, narrows it to the wanted entities, rolls back
 * what an interrupted run has left and only then starts the actions. On the main thread Run hands
 * over to the window module, elsewhere it goes through RunSelected without a filter. PrepareData
 * uses RunSelected twice, first just to recover and then, if the stored revision differs, to
 * update the schemas.
 */
#include "Vaultengine/Manager.h"
#include "Vaultcommon/Config.h"
#include "Vaultcommon/TextLog.h"
#include "Vaultengine/Context.h"
#include "core/Corebase.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "platform/threads/Messages.h"
#include "platform/threads/Sync.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"

using namespace std::chrono_literals;

namespace Vaultengine {
namespace {

void selectEntities(const Ref<IdbmConfig> &config, const Ref<InamedValues> &filter, const Ref<InamedValues> &values)
{
    // Counts down so that deleting an entity doesn't shift those still to be visited.
    for (int index = config->GetEntityCount() - 1; index >= 0; --index) {
        const auto entity = config->GetEntity(index);
        bool kept = true;
        // Values are compared as texts, and before the new ones are set, so the filter sees what
        // the config said. Without a filter every entity stays.
        for (int i = 0; filter && i < filter->GetCount(); ++i)
            kept &= entity->GetValue(filter->GetName(i)).toString() == filter->GetItem(i).toString();
        for (int i = 0; values && i < values->GetCount(); ++i)
            entity->SetValue(values->GetName(i), values->GetItem(i));
        if (!kept)
            query<IdbmConfigEdit>(config)->DeleteEntity(index);
    }
}

Ref<Ivaultry> loggingEngine()
{
    const auto engine = NewVaultryEngine();
    engine->AddEventHandler(LogTextEvent, std::make_shared<TdbmTextLogEventHandler>());
    return engine;
}

class TvaultryManager : public core::TBaseManager<IVaultryManager>
{
public:
    void Run(int actions) override
    {
        if (!platform::isMainThread())
            return RunSelected(actions, {}, {});
        if (platform::libraryFile("Vaultwin").isEmpty())
            throw Exception(tr("Cannot load module %1").arg("Vaultwin"));
        platform::exported<bool(int, bool)>("Vaultwin", "VAULTRY")(actions, false);
    }

    void RunSelected(int actions, const Ref<InamedValues> &filter, const Ref<InamedValues> &values) override
    {
        // A log that is there while the backup tool runs is no leftover.
        platform::NamedMutex vaultry(zqBase::VaultrySignature);
        if (!vaultry.lock(3s))
            throw Exception(tr("Sorvane Vaultry is running. Please close it and try again."));
        const auto config = CreateStandardConfig();
        selectEntities(config, filter, values);
        if (HasPendingTransaction(config))
            loggingEngine()->Rollback(config);
        // With no actions the call has only recovered, which is all that PrepareData wants from
        // its first call.
        if (!actions)
            return;
        if (const Outcome outcome = loggingEngine()->Run(actions, config); outcome.exitCode != Succeeded)
            throw Exception(outcome.error);
    }

    void PrepareData(const std::function<void()> &beforeUpdate) override
    {
        RunSelected(0, {}, {}); // this may bring other settings back
        const int revision = RevisionOf(*TdbmContext(CreateStandardConfig(), {}, {}).GetTemplates());
        if (revision == platform::Registry::value(zqBase::RegCoreKey(), "SchemaRevision", 0).toInt())
            return;
        // An older build that is refused here has already brought its unused databases: the newer one has to look again.
        platform::Registry::removeValue(zqBase::RegCoreKey(), "SchemaRevision");
        // If the callback or the update throws, the stored revision stays missing, so the next
        // start tries again. It is written only after the update has succeeded.
        beforeUpdate();
        RunSelected(Update, {}, {});
        platform::Registry::setValue(zqBase::RegCoreKey(), "SchemaRevision", revision);
    }
};

} // namespace
} // namespace Vaultengine

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<Vaultengine::TvaultryManager>();
}
