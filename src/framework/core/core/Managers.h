#pragma once
// The managers that are built in. Their constructors neither read anything nor ask for other managers.
#include "core/Plugins.h"

namespace platform {
class Database;
}

namespace core {

Ref<IInterface> makeDbStorage();
Ref<IInterface> makeEventManager();
Ref<IInterface> makeGlobalImageLists();
Ref<IInterface> makeInstanceManager();
Ref<IInterface> makeLogManager();
Ref<IInterface> makePluginManager();
Ref<IInterface> makeSiteManager(const Ref<IInterface> &events);

// A new extension joins the living ones, and its managers hear of it.
void addInstance(const Guid &extension, const Ref<IPluginExtension> &instance);
void logError(const QString &source, const QString &text);
// The database that the storage was configured with.
std::shared_ptr<platform::Database> projectsDatabase();

} // namespace core
