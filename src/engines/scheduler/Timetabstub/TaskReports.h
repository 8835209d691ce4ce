#pragma once
// The reports of a task, and who may get them.
#include "Timetabstub/Scheduler.h"
#include "framework/contracts/Clients.h"

namespace Timetabstub {

bool hasReports(const Ref<core::ITask> &task); // with its present settings
QStringList reportIds(const Ref<core::ITask> &task);

bool isPublishingInstalled(); // the client manager and the online service; loads nothing
using Clients = QList<Ref<clients::IClientViewer>>;
Clients allClients();
Clients permittedClients(const ITaskDefinition &definition); // to see the reports of its tool and project
QString namesOf(const Clients &clients); // "first, second"

} // namespace Timetabstub
