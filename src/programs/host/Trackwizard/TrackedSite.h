#pragma once
// What the wizard knows of its site, and all that it asks of the service. No widgets.
#include "Trackpages/PageWork.h"
#include "Trackpages/Settings.h"
#include "Trackwizard/Tracking.h"

namespace Trackwizard {

using namespace Trackpages;

class TTrackedSite
{
public:
    explicit TTrackedSite(const TWizardSetup &setup);

    int Project() const { return setup.project->GetId(); }
    int Id() const { return setup.project->GetServerId(); }
    bool IsActivated() const { return setup.project->Value("STAT_ACTIVATED").toInt() != 0; }
    TPlan CurrentPlan() const { return TPlan(setup.project->Value("STAT_PLAN").toInt()); }
    QString SentMaster() const { return m_stored.master; }
    QString UiKey() const;

    QVariant Stored(const char *name, const QVariant &missing = {}) const;
    void Store(const char *name, const QVariant &value) const; // an invalid one deletes it
    QString HomePage() const { return m_homePage; }
    QString HomeFolder() const;
    void SetHomePage(const QString &path); // of another local copy, which has to be scanned
    TScriptLocation ScriptLocation() const;
    QMap<QString, bool> LoadSelection() const; // folders, and whether they belong to the site
    void SaveSelection(const QMap<QString, bool> &selection) const;

    // They ask the service for what is missing. False is in the log.
    [[nodiscard]] bool LoadTrackingTemplates();
    void PrepareExternalScript();

    TPageList &Pages() { return *m_pages; }
    TPageIDStorage PageIDs() const;
    void RequestPageIDs(TPageIDStorage &pool, int count);

    void Activate();
    bool HasUnsent() const;
    bool Apply(); // false: there was nothing to send
    void SaveNames(TDataKind kind, const QList<TName> &names);
    void Send(const QString &command, const QString &data = {}, const QString &waitText = {}); // after the site's id

    const TWizardSetup setup;
    TScripts scripts;
    TSettings edited;
    QStringList changedPages; // that have to be uploaded
    bool codeChanged = false; // since the last summary

private:
    TSettings toSend() const;
    QString updateParams() const;
    QString stamps(std::initializer_list<TDataKind> kinds) const;

    TSettings m_stored;
    std::optional<TPageList> m_pages;
    QString m_homePage;
};

} // namespace Trackwizard
