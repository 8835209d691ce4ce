#pragma once
// Downloads a new knowledge base into Updates/DB, and installs it from there while the host runs. What the publisher has signed is
// checked before each of the two. Failures are told in the host's log.
//
//     platform::exported<decltype(DoDBUpdate)>("Patchlite", "DoDBUpdate")(Patchlite::Download, {.stopped = …})
#include <QStringList>
#include <functional>

namespace Patchlite {

enum TMode { Download, Install };
enum TResult { Downloaded = 1, Installed = 0, Failed = -1, NothingToInstall = -3, Aborted = -4 }; // the last also: nothing is new

struct TCall
{
    std::function<bool()> stopped{}; // ends a download
    std::function<void(int percent)> progress{};
};

struct TWaitingUpdate
{
    QString Name, Description;
    QStringList DependentTools; // that must rest meanwhile, by their plug-ins' names; or "all", or "none"
};

} // namespace Patchlite

extern "C" {
Patchlite::TResult DoDBUpdate(Patchlite::TMode mode, const Patchlite::TCall &call); // on a worker
bool GetWaitingUpdate(Patchlite::TWaitingUpdate &update);                           // false: no download is complete and sound
}
