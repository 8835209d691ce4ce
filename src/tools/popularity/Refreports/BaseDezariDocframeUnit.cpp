/*
 * Joins a report page to its profiles, its optional filters and its scan. The constructor connects
 * the profile control to the editor and to profileChanged(), which asks the scan whether the
 * active profile can be scanned and passes that on to the base page. LoadProfiles() starts the
 * filters, then the profiles. The scan object is shared through the slot that LastScan() gives, so
 * a page made later can find the same one.
 */
#include "Refreports/BaseDezariDocframeUnit.h"
#include "Crawlcommon/ScannerConsts.h"
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSECmn/Common.h"
#include "JXSECmn/Tools.h"
#include "Refprofile/uRefprofile.h"
#include "Refviews/Refviews.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/Report.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqBase/OnlineService.h"

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using JXSEDlg::TProfileRow;

namespace Refreports {

// Overwrites these fields and leaves the page's own, such as its views. "DezariMySiteReport" gives
// "DezariMySiteReportSettings", "DezariMySiteReportTreeSettings" and
// "Templates/Dezari/DezariMySiteReport.htm".
static TDocframeSetup completed(TDocframeSetup setup, Refcore::TScanCode analysis, const QString &name)
{
    setup.ReportKind = analysis;
    setup.HelpContext = Refprofile::HelpContextOf(analysis);
    setup.SettingsName = name + "Settings";
    setup.ColumnsName = name + "TreeSettings";
    setup.NoDataPage = "Templates/Dezari/" + name + ".htm";
    setup.SummaryCaption = tr("Links change summary:");
    return setup;
}

static std::shared_ptr<Refcore::TDezariScan> madeOnce(std::shared_ptr<void> &scan)
{
    // Fills the caller's slot at first use. The cast below isn't checked, so nothing but a
    // TDezariScan may be put into that slot.
    if (!scan)
        scan = std::make_shared<Refcore::TDezariScan>(true);
    return std::static_pointer_cast<Refcore::TDezariScan>(scan);
}

TBaseDezariDocframe::TBaseDezariDocframe(TReportManagerFrame &manager, Refcore::TScanCode analysis, const QString &name, TDocframeSetup setup)
    : TBaseDocframe(manager, completed(std::move(setup), analysis, name)), m_analysis(analysis), m_scan(madeOnce(LastScan()))
{
    SetProfileControl(m_profiles.Control());
    m_profiles.OnEdit = std::bind_front(&TBaseDezariDocframe::editProfile, this);
    m_profiles.OnAfterProfileChange = [this] { profileChanged(); };
    // A hidden page, or one that is scanning, isn't reloaded here; it stays outdated until a later
    // activation finds it visible and idle.
    connect(&Plugin(), &TBaseForm::OnPluginFormActivate, this, [this] {
        if (isVisible() && !IsScanning() && m_profiles.IsOutdated())
            LoadProfiles();
    });
}

void TBaseDezariDocframe::UseFilters(const QString &group, const TEditFilter &edit)
{
    m_filterGroup = group;
    // Filter() dereferences this optional, so a page that doesn't call UseFilters() must not call
    // Filter().
    m_filters.emplace(JXSEDlg::TProfframe::Filters);
    // `edit` is copied because the handler outlives this call. The row comes by value: a cancelled
    // dialog returns before anything is stored.
    m_filters->OnEdit = [this, edit](TProfileRow filter) -> std::optional<int> {
        const auto data = edit(tr("Filter (%1)").arg(filter.Name), filter.Data);
        if (!data)
            return {};
        filter.Data = *data;
        return m_filters->Store(filter);
    };
    m_filters->OnAfterProfileChange = [this] { BuildReportPartial(); };
    SetFilterControl(m_filters->Control());
}

bool TBaseDezariDocframe::CanPublish() const
{
    return zqBase::HasOnlineService() && query<clients::IPublishableReport>(NewJXReport(Refcore::ReportIdOf(m_analysis)));
}

void TBaseDezariDocframe::Publish()
{
    // An empty row stands in on pages without filters. Shown() is dereferenced below, so a report
    // must be there.
    const TProfileRow filter = m_filters ? Filter() : TProfileRow();
    platform::exported<decltype(PublicReport)>("Refviews", "PublicReport")(NewJXReport(Refcore::ReportIdOf(m_analysis)), GetProjectGlobalId(Store),
        {Record(), m_profiles.Active().Name, Shown()->Comparison, SubType(), filter.Name, filter.Data});
}

void TBaseDezariDocframe::LoadProfiles()
{
    // Filters come first, since a page's builder may read Filter() as soon as a profile is active.
    // The project's id keeps projects apart: group "X" in project 7 is "X7".
    if (m_filters)
        m_filters->StartUp(m_filterGroup + QString::number(GetProjectLocalId(Store)));
    // The wanted profile is used once; later loads pass 0.
    m_profiles.StartUp(ProfileGroupOf(Store).Name(), std::exchange(m_wanted, 0));
    profileChanged();
}

void TBaseDezariDocframe::profileChanged()
{
    const bool canScan = m_scan->CheckDataPresent(Crawlcommon::SplitCommaText(m_profiles.Active().Data));
    // The page adapts to the new Record() before the base hears of the change.
    DoReportDataChange();
    ProfileChanged(m_profiles.Active().Name, canScan, Record().HasReport());
}

std::optional<int> TBaseDezariDocframe::editProfile(const TProfileRow &profile)
{
    // CreateRefprofile() throws when reading fails. The message is shown here and none is
    // returned, which means the same as a cancelled dialog: nothing has changed.
    try {
        return Refprofile::CreateRefprofile({.Analysis = m_analysis, .ProjectGlobalId = GetProjectGlobalId(Store), .ProjectUrl = Plugin().GetProjectUrl(),
                                             .Profile = profile, .Owner = this});
    } catch (const Exception &error) {
        MexFatalError(Store, tr("Error opening profile: %1.").arg(profile.Name) + u' ' + error.text());
        return {};
    }
}

} // namespace Refreports
