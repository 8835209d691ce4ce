#pragma once
// From where one engine is asked, and the dialog in which the user says so.
#include "JXSEJobCmn/Job.h"
#include "Posicore/Profile.h"

namespace Posiframe {

struct TEngineLocations
{
    bool Default = true;                   // also without any location
    QList<Posicore::TLocation> Locations{}; // known by their texts, in any letter case
    bool operator==(const TEngineLocations &) const = default;

    QString Caption(const QString &engineName) const; // "Google (2 locations)"
    QList<JXSEJobCmn::TSELocation> AddedSince(const TEngineLocations &before) const;
};

// By engine id. A profile remembers the locations of an engine that isn't checked, for the day it is checked again.
struct TEngineChoice
{
    bool Checked = false;
    TEngineLocations From{};
};
QMap<int, TEngineChoice> ReadEngines(const Ref<zqDataStore::IIdStore> &profile);
// Locations stay in the document, with their results, also when no profile selects them.
void WriteEngines(const Ref<zqDataStore::IIdStore> &profile, const QMap<int, TEngineChoice> &engines);

// False: cancelled, and nothing has changed.
[[nodiscard]] bool EditSeLocations(int engine, TEngineLocations &locations);

} // namespace Posiframe
