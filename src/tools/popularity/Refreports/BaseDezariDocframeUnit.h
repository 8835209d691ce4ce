#pragma once
// The base of the link tool's five pages: to what JXSEBaseDlg/BaseDocframe.h has, it adds the profiles with their editor, filters, and
// the scan. A page gives its builder, and is exported by the name that JXSEPlugs.xml has for it:
//
//     TSitesPage(TReportManagerFrame &manager)
//         : TBaseDezariDocframe(manager, scanLinkingSites, "DezariCompAdvAnReport", {.Views = {tr("Summary"), tr("Detail")}, .Best = false}) {}
//     std::shared_ptr<TReportThread> CreateNewBuildReportThread() override { return std::make_shared<TSitesBuilder>(Record(), Filter().Data); }
#include "JXSEBaseDlg/BaseDocframe.h"
#include "JXSEDlg/Profframes.h"
#include "Refcore/DezariScanUnit.h"

namespace Refreports {

class TBaseDezariDocframe : public JXSEBaseDlg::TBaseDocframe
{
public:
    // The name is that of its first page in Templates/Dezari, and begins those of its settings and columns.
    TBaseDezariDocframe(JXSEBaseDlg::TReportManagerFrame &manager, Refcore::TScanCode analysis, const QString &name, JXSEBaseDlg::TDocframeSetup setup);

    int ProfileId() const override { return m_profiles.ActiveId(); }
    void WantProfile(int id) override { m_wanted = id; }
    void ShowProfileManager() override { m_profiles.EditActive(); }
    void ErrorScan() override { m_scan->ShowErrors(); }
    bool CanPublish() const override;
    bool HasScanErrors() const override { return m_scan->HasErrors(); }
    bool MayRescanHelp() const override { return m_scan->MayRescanHelp(); }
    void Publish() override;

protected:
    const Refcore::TDezariScanRecord &Record() const { return m_scan->Record(); } // of the active profile
    const std::shared_ptr<Refcore::TDezariScan> &Scan() const { return m_scan; }
    virtual void DoReportDataChange() {} // Record() is another; its report is built next

    // Called in the constructor. The project's id completes the name of the group. `edit` shows the page's dialog for a filter's data, which are
    // empty in a new one; none: cancelled. Another or a changed filter is followed by a partial build.
    using TEditFilter = std::function<std::optional<QString>(const QString &caption, const QString &data)>;
    void UseFilters(const QString &group, const TEditFilter &edit);
    const JXSEDlg::TProfileRow &Filter() const { return m_filters->Active(); }

    void LoadProfiles() override;
    Ref<JXSEIntf::IJXSEScan> CreateScanner() override { return m_scan; }

private:
    void profileChanged();
    std::optional<int> editProfile(const JXSEDlg::TProfileRow &profile);

    const Refcore::TScanCode m_analysis;
    const std::shared_ptr<Refcore::TDezariScan> m_scan;
    JXSEDlg::TProfframe m_profiles;
    std::optional<JXSEDlg::TProfframe> m_filters;
    QString m_filterGroup;
    int m_wanted = 0;
};

} // namespace Refreports
