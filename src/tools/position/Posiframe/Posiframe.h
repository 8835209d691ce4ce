#pragma once
// The pages on which a profile's engines, keywords and competitors are chosen: tabs of the profile editor, and steps of the wizard
// for a new site, which gets the functions below by their names.
#include "zqDataStore/uIdStore.h"
#include <QWidget>

namespace Posicore {
class TProfileDocument;
}

namespace Posiframe {

struct TSetupParams
{
    Ref<zqDataStore::IIdStore> Profile{}; // inside its document; only read. None: a new one of a new project
    int ProjectGlobalId = -1;
    int ProjectDb = 0, Report = 0, ProfileId = 0; // for notices about its locations
    std::function<QString()> SiteUrl{};

    int SePluginId = -1659;
    bool Locations = false, OneEngine = false;
    bool Mirrors = false;
};

// Main thread only. It belongs to its parent.
class TSetupFrame : public QWidget
{
public:
    // Writes the choice into the profile and what is new or changed into the lists of its document. That needn't be the document
    // which was read: entries that it has gained meanwhile stay, and equal texts become one entry.
    virtual void Save(Posicore::TProfileDocument &document, const Ref<zqDataStore::IIdStore> &profile) = 0;

    virtual QStringList CheckedNames() const = 0;
    virtual bool CheckedOnly() const = 0;
    virtual void SetCheckedOnly(bool only) = 0;
    virtual bool HasTyped() const { return false; } // see JXSEPhrases::TPhraseFrame
    virtual QMap<QString, int> ImportedVisits() const { return {}; } // of keywords that came from another tool
    virtual bool EditLocations(int /*engine*/) { return false; }     // true: the user has confirmed

    std::function<void()> OnChange;

protected:
    void changed() const
    {
        if (OnChange)
            OnChange();
    }
};

extern "C" {
TSetupFrame *NewSesFrame(const TSetupParams &params);
TSetupFrame *NewKeywordsFrame(const TSetupParams &params);
TSetupFrame *NewSitiesFrame(const TSetupParams &params);

// Adds a profile with what the pages hold to the site's rankings, as the current one. With `runReport` the position checker scans
// it when its window opens next.
void NewProfileQuery(int hostProjectId, const QString &siteUrl, const QList<TSetupFrame *> &pages, bool runReport);
}

} // namespace Posiframe
