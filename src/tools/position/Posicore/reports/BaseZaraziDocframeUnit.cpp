/*
 * Ties a report's page to the profiles of its project: it keeps the current selection, starts
 * scans, stores the view settings and makes the client's report. Changes of profiles, whether made
 * here or announced on the profile channel, are written to the project first and then lead to
 * RefreshLater(). refresh() reads the project again and has the report rebuilt if the selection
 * has become another one. LoadProfiles() has to run before that, as it creates the project that
 * the refresh reads from.
 */
#include "Posicore/reports/BaseZaraziDocframeUnit.h"
#include "JXSECmn/Common.h"
#include "JXSECmn/ReportStore.h"
#include "JXSECmn/Tools.h"
#include "Posicore/Garbage.h"
#include "Posicore/reports/MainForm.h"
#include "Posicore/reports/RankReports.h"
#include "Posicore/scan/Rotaguard.h"
#include "core/Dashboard.h"
#include "core/Fields.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "zqStSkinCtrls/Blocks.h"
#include <QApplication>
#include <QMessageBox>

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace zqStSkinCtrls;

namespace Posicore {

TBaseZaraziDocframe::TBaseZaraziDocframe(TReportManagerFrame &manager, const TZaraziSetup &setup)
    : TBaseDocframe(manager, setup.Page), m_setup(setup),
      m_rescan(AddProfileNotice("pnRescan", tr("Because you have modified the scan rules we recommend that you re-run the report."), "rescan")),
      m_rotation(new TRotaguardButton)
{
    AddBottomControl(m_rotation);
    m_rotation->hide(); // for as long as the query engine has no way to use that service
    m_rotation->IsScanning = [this] { return IsScanning(); };
    SetProfileControl(m_profiles.Control());
    m_profiles.OnChoose = [this](int id) { choose(id); };
    m_profiles.OnEdit = [this](int id, const QString &name) { return editProfile(id, name); };
    // Single shot, so that a burst of changes ends in one refresh.
    m_refresh.setSingleShot(true);
    connect(&m_refresh, &QTimer::timeout, this, [this] { refresh(false); });
    // Listens to changes of all sites and picks out those of its own, whatever the case of the
    // address. Before LoadProfiles() there is no project, and the messages pass by.
    m_changes = {ProfileChannel, [this](const auto &, int, const QVariant &site) {
                     if (m_project && !site.toString().compare(m_project->SiteUrl(), Qt::CaseInsensitive))
                         RefreshLater();
                 }};
}

void TBaseZaraziDocframe::DeStartUp()
{
    // The subscription ends before the timer stops; the other way round a late message could start
    // it again.
    m_changes.end();
    m_refresh.stop();
    TBaseDocframe::DeStartUp();
}

// ---- profiles

void TBaseZaraziDocframe::LoadProfiles()
{
    const int report = GetReportCode(Store);
    // A refresh that is still due would repeat what refresh(true) does below.
    m_refresh.stop();
    m_project.emplace(GetProjectUrl(Store));
    RememberSite(GetProjectGlobalId(Store), GetProjectUrl(Store));
    m_selection = {};
    // A profile asked for from elsewhere is used once. If the report no longer has it, the current
    // one stays.
    if (const int wanted = std::exchange(m_wanted, 0)) {
        m_project->ProfileChange([&](TProfileDocument &document) {
            if (document.Profile(report, wanted))
                document.SetCurrentProfile(report, wanted);
        });
    }
    refresh(true);
    const auto manager = dynamic_cast<TZaraziReportManagerFrame *>(&Manager());
    // The request for a scan is taken from the manager before the profile is looked at, so an
    // empty profile uses it up as well. ReportShown() acts on the result.
    m_autoScan = manager && manager->TakeAutoScan(report) && !m_selection.EmptyProfile();
}

void TBaseZaraziDocframe::RefreshLater()
{
    // Starting a running timer restarts it, so several calls before the next turn of the event
    // loop make one refresh, and a wait of 300 ms is cut short.
    m_refresh.start(0);
}

// With always set, the report is rebuilt even if the selection is the same, and an open dialog
// doesn't hold it up. Otherwise it tries again every 300 ms until dialogs, popups and the plugin's
// work are over. A running scan stops both.
void TBaseZaraziDocframe::refresh(bool always)
{
    if (IsScanning()) // its end asks again
        return;
    // An open dialog may be showing the report's data, or they are being printed.
    if (!always && (QApplication::activeModalWidget() || QApplication::activePopupWidget() || Plugin().IsBusy()))
        return m_refresh.start(300);
    const int report = GetReportCode(Store);
    const TProfileDocument document = m_project->ProfileLoad();
    // The former selection is kept for the comparison below, which spares rebuilding the report
    // when something else in the document has changed.
    const TSelection before = std::exchange(m_selection, Select(document, report));
    m_profiles.Fill(*m_project, document, report, ProfileId());
    m_rescan->setVisible(!m_selection.IsWithdrawn && ProfileFlag("rescan", false));
    DocumentChanged(document);
    if (always || before != m_selection) {
        DoReportDataChange();
        ProfileChanged(m_selection.Profile.Name, !m_selection.EmptyProfile(), m_selection.HasReport());
    }
    m_rotation->SetScan(GetProjectGlobalId(Store), m_selection);
}

void TBaseZaraziDocframe::choose(int profile)
{
    // Writes the choice and leaves the selection alone; the refresh then reads it from the project
    // like a change made elsewhere.
    m_project->ProfileChange([&](TProfileDocument &document) { document.SetCurrentProfile(GetReportCode(Store), profile); });
    RefreshLater();
}

void TBaseZaraziDocframe::ShowProfileManager()
{
    // Without a profile the id is 0 and the editor gets a name to begin with. Nothing is chosen if
    // the editor changed nothing or failed.
    if (const auto id = editProfile(ProfileId(), ProfileId() ? m_selection.Profile.Name : tr("Profile1")))
        choose(*id);
}

std::optional<int> TBaseZaraziDocframe::editProfile(int id, const QString &name)
{
    Posiprofile::TProfEditOptions options = m_setup.Editor;
    options.Report = GetReportCode(Store);
    options.SePluginId = ReportToPluginId(options.Report);
    options.ProjectGlobalId = GetProjectGlobalId(Store);
    options.ProjectDb = GetProjectLocalId(Store);
    options.ProfileId = id;
    options.Owner = this;
    auto lock = Plugin().Lock(); // the window can be used before the editor is through: an activation that was begun there waits for its answer
    try {
        const auto result = Posiprofile::EditStoredProfile(options, name);
        // Released as soon as the editor is through, before its result is acted on. After an
        // exception this line is skipped, and the lock lasts until the message about the error is
        // closed.
        lock.reset();
        if (!result.changed)
            return {};
        // The flag belongs to the profile that the editor returns, which need not be the one it
        // was opened with.
        if (result.rescan)
            SetProfileFlag(result.profileId, "rescan", true);
        ProfileEdited(result);
        return result.profileId;
    } catch (const Exception &error) {
        MexFatalError(Store, tr("Error opening profile: %1.").arg(name) + u' ' + error.text());
        return {};
    }
}

// ---- notices

QWidget *TBaseZaraziDocframe::AddProfileNotice(const char *control, const QString &text, const QString &name)
{
    NoticeBar *bar = named(control, notice(Notice::Warning, text)->closable());
    // The id is asked for at the click, so closing the notice clears the flag of the profile that
    // is current then, not of the one when the bar was made.
    connect(bar->findChild<QToolButton *>(), &QToolButton::clicked, this, [this, name] { SetProfileFlag(ProfileId(), name, false); });
    AddNotice(bar);
    return bar;
}

bool TBaseZaraziDocframe::ProfileFlag(const QString &name, bool missing) const
{
    // Each flag has a group of its own under the project's settings, with the profile's id as the
    // key. What was never stored reads as the given default.
    return core::readValues(Ui() + u'\\' + name).value(QString::number(ProfileId()), missing).toBool();
}

void TBaseZaraziDocframe::SetProfileFlag(int profile, const QString &name, bool on) const
{
    core::writeValues(Ui() + u'\\' + name, {{QString::number(profile), on}});
}

// ---- scanning

void TBaseZaraziDocframe::ReportShown()
{
    // The wish is cleared as it is read, so showing the page again starts no second scan. The call
    // is queued to let the showing finish first.
    if (std::exchange(m_autoScan, false))
        QMetaObject::invokeMethod(this, [this] { Manager().StartScan(); }, Qt::QueuedConnection);
}

void TBaseZaraziDocframe::StartScan()
{
    // Refused before anything is touched, so the project and the flag stay as they were.
    if (!m_rotation->MayScan())
        throw Abort();
    m_project.emplace(Plugin().GetProjectUrl()); // its site may have moved
    DoStartScan();
    // Reached only if the start hasn't thrown; after a failed start the advice to scan again
    // remains.
    SetProfileFlag(ProfileId(), "rescan", false);
    m_rescan->hide();
}

void TBaseZaraziDocframe::DoAdditionalEnableDisableSomeControls(bool enable)
{
    // refresh() gives up while a scan runs; when the controls are enabled again, what was missed
    // is caught up on.
    if (enable)
        RefreshLater();
}

// ---- settings

QString TBaseZaraziDocframe::Ui() const
{
    // The project's id is part of the name, so each project has settings of its own: project 12
    // adds "12" to the page's name.
    return Setup().SettingsName + QString::number(GetProjectGlobalId(Store));
}

TViewSettings TBaseZaraziDocframe::LoadSettings() const
{
    const QVariantMap stored = core::readValues(Ui());
    TViewSettings settings;
    core::writeFields(settings, stored);
    // The comparison is kept under three keys of its own beside the plain fields. SaveSettings()
    // writes the same three names, so a change to one needs the other.
    settings.Comparison = StoredComparison(stored["compare_type"].toString(), stored["best_period"].toInt(), stored["comp_date"].toInt());
    return settings;
}

void TBaseZaraziDocframe::SaveSettings(const TViewSettings &settings) const
{
    QVariantMap values = core::readFields(settings);
    values.insert({{"compare_type", CompareTypeName(settings.Comparison.Mode)}, {"best_period", settings.Comparison.Period},
        {"comp_date", DayNumber(settings.Comparison.Day)}});
    core::writeValues(Ui(), values);
}

// ---- the report for a client

QString TBaseZaraziDocframe::TreeTableName() const
{
    // The view's number is an index in ViewIds, so a page that sets them needs one for each of its
    // views.
    return m_setup.ViewIds.isEmpty() ? TBaseDocframe::TreeTableName() : ComparisonId(Shown()->Compared.Mode) + m_setup.ViewIds[Shown()->SubType];
}

Ref<jxReport::IjxReport> TBaseZaraziDocframe::CreateJXReport()
{
    const auto report = TBaseDocframe::CreateJXReport();
    if (!report)
        return report;
    const auto data = report->GetData();
    if (!m_setup.ViewIds.isEmpty()) {
        const auto options = data->Table("mail_options")->AddRow();
        options->SetValue("info", ComparisonId(Shown()->Compared.Mode));
        options->SetValue("data", TreeTableName());
    }
    const TChangeSummary &changes = Summary();
    const auto values = TRankSummary{changes.Found, changes.Up, changes.Down, changes.Added, changes.Removed, SummaryKinds()}.ReportValues();
    // A page with views gets the row even without numbers; it then holds the id alone.
    if (!values.isEmpty() || !m_setup.ViewIds.isEmpty()) {
        const auto summary = data->Table("summary")->AddRow();
        summary->SetValue("id", TreeTableName());
        for (const auto &[name, count] : values)
            summary->SetValue(name, count);
    }
    return report;
}

bool TBaseZaraziDocframe::CanPublish() const
{
    return IsPublishable(m_selection.Report);
}

void TBaseZaraziDocframe::Publish()
{
    // Loads data of its own for all views, with the comparison that is on screen, instead of
    // reusing what the page shows.
    TPublicData data(Project(), m_selection, Shown()->Comparison, TPublicData::AllViews);
    try {
        // Loads under the report lock, which hands in the token to stop it; if it gives false,
        // nothing is published.
        if (ReportLock([&data](std::stop_token stop) { data.GetData(stop); }))
            PublicReport(NewJXReport(ReportIdOf(m_selection.Report)), GetProjectGlobalId(Store), data, SubType(), ShownFilter());
    } catch (const core::ENoData &nothing) {
        QMessageBox::warning(this, tr("Publish"), nothing.text());
    }
}

} // namespace Posicore
