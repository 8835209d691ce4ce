#pragma once
// The profile editor. Its library is loaded with the first call: callers name it under CALLS.
//
//     const auto result = Posiprofile::EditStoredProfile({.se = true, .keyword = true, .scan = true, .ScanFirst = true,
//         .Header = tr("Set up a profile to monitor your rankings"), .ProjectDb = project, .Report = -10111, .ProfileId = id});
//     if (result.changed)
//         reload();
//
// Main thread only. Errors of the databases are thrown.
#include "platform/system/Application.h"
#include "zqDataStore/uIdStore.h"
#include <QMap>

class QWidget;

namespace Posiprofile {

struct TProfEditOptions
{
    // The tabs: engines, keywords, competitors, scan rules, score, extra data (shown only when there is a service for it).
    bool se = false, keyword = false, competition = false, scan = false, score = false, stat = false;

    int SePluginId = -1659;   // whose engines are offered
    bool SeLocation = false;  // engines may be given locations
    bool SeOneSelect = false; // only one engine can be chosen
    int SeLocationId = 0;     // the location dialog of this engine opens at once
    bool Mirror = false;      // competitors have mirrors

    // What the scan rules offer beside the depth.
    bool ScanFirst = false, ScanDomain = false, ScanSubDomain = false, ScanAdverShow = false;
    bool SpecShow = false, SpecImage = false; // kinds of results; their icons

    QString Caption{}, Header{}, Info{};
    int HelpContext = 4019, ScanHelpContext = 4011;

    int ProjectGlobalId = 0; // the host's project, for its address and for imports
    int ProjectDb = 0;       // the position checker's own id of it
    int Report = 0, ProfileId = 0;
    QWidget *Owner = nullptr; // else the active window
};

struct TProfEditResult
{
    bool changed = false;              // OK was pressed and there is something new
    bool rescan = false;               // the scan rules of a profile that was set up before are different now
    QMap<QString, int> importedVisits; // of keywords that came from another tool
    int profileId = 0;                 // of a stored profile, also of one that OK has made
};

extern "C" {
// Edits a profile inside a document of the caller's, who stores it: the keywords, competitors and locations lie at its root.
TProfEditResult CreatePosiprofile(const Ref<zqDataStore::IIdStore> &profile, const TProfEditOptions &options);
// Edits the stored profile of ProjectDb, Report and ProfileId. OK writes only what the user has changed, into the document as it
// is by then, and tells the other windows. When there is no such profile, OK makes one called `newName`.
TProfEditResult EditPosiprofile(const TProfEditOptions &options, const QString &newName);
// Any thread: a little later the user edits the locations that a notice of the location check is about.
void SeLocationShow(const Ref<zqDataStore::IIdStore> &notice);
}

inline TProfEditResult EditProfile(const Ref<zqDataStore::IIdStore> &profile, const TProfEditOptions &options)
{
    return platform::exported<decltype(CreatePosiprofile)>("Posiprofile", "CreatePosiprofile")(profile, options);
}

inline TProfEditResult EditStoredProfile(const TProfEditOptions &options, const QString &newName = QStringLiteral("Profile1"))
{
    return platform::exported<decltype(EditPosiprofile)>("Posiprofile", "EditPosiprofile")(options, newName);
}

} // namespace Posiprofile
