#pragma once
// The base of all six report pages: to what JXSEBaseDlg/BaseDocframe.h has, it adds the project's profiles with their selector and
// editor. The pages whose scan is TScaner take RankDocframe.h.
#include "JXSEBaseDlg/BaseDocframe.h"
#include "Posicore/Selector.h"
#include "Posiprofile/Posiprofile.h"
#include "core/Events.h"

namespace Posicore {

class TRotaguardButton;

struct TZaraziSetup
{
    JXSEBaseDlg::TDocframeSetup Page; // its SettingsName is a key of the registry: "Zarazi\\Reports\\MySiteRate\\"
    Posiprofile::TProfEditOptions Editor{}; // project, report, profile and the page's help context are filled in
    QStringList ViewIds{}; // what the report engine calls the views: "_by_se"
};

class TBaseZaraziDocframe : public JXSEBaseDlg::TBaseDocframe
{
public:
    TBaseZaraziDocframe(JXSEBaseDlg::TReportManagerFrame &manager, const TZaraziSetup &setup);

    int ProfileId() const override { return m_selection.Profile.Id; }
    void WantProfile(int id) override { m_wanted = id; }
    void ShowProfileManager() override;
    void StartScan() override;
    void DeStartUp() override;
    Ref<jxReport::IjxReport> CreateJXReport() override;
    bool CanPublish() const override;
    void Publish() override;

protected:
    virtual void DoReportDataChange() {} // another profile, or one that has changed; Selection() is the new one
    virtual void DocumentChanged(const TProfileDocument &) {} // also when the selection is the same
    virtual void ProfileEdited(const Posiprofile::TProfEditResult &) {}
    virtual TRankFilter ShownFilter() const { return {.Id = TRankFilter::AllResults}; }
    virtual void DoStartScan() { TBaseDocframe::StartScan(); }

    const TProjectStore &Project() const { return *m_project; }
    const TSelection &Selection() const { return m_selection; }
    QString Ui() const; // the key of this page's settings for this project
    QString ColumnsKey(const QString &view = {}) const { return UiParam(Setup().SettingsName, view); }
    // A bar that the user can close, profile by profile; `name` is the subkey of Ui() that remembers it.
    QWidget *AddProfileNotice(const char *control, const QString &text, const QString &name);
    bool ProfileFlag(const QString &name, bool missing) const;
    void SetProfileFlag(int profile, const QString &name, bool on) const;
    void RefreshLater();

    void LoadProfiles() override;
    void ReportShown() override;
    void DoAdditionalEnableDisableSomeControls(bool enable) override;
    QString TreeTableName() const override;
    JXSEBaseDlg::TViewSettings LoadSettings() const override;
    void SaveSettings(const JXSEBaseDlg::TViewSettings &settings) const override;

private:
    void refresh(bool always);
    void choose(int profile);
    std::optional<int> editProfile(int id, const QString &name);

    const TZaraziSetup m_setup;
    std::optional<TProjectStore> m_project;
    TSelection m_selection;
    TSelector m_profiles{TSelector::Profiles};
    QWidget *m_rescan;
    TRotaguardButton *m_rotation;
    int m_wanted = 0;
    bool m_autoScan = false;
    QTimer m_refresh;
    core::Subscription m_changes;
};

} // namespace Posicore
