// The scheduled task's page of settings, and the exports of both.
#include "Allycore/Database.h"
#include "Allycore/KernelMail.h"
#include "Allycore/KernelPartners.h"
#include "Allycore/KernelProfiles.h"
#include "Allycore/PartnerShedulerTaskUnit.h"
#include "core/Coreinst.h"
#include "framework/contracts/Profframe.h"
#include "platform/objects/Text.h"
#include "zqdlgs/Dialogs.h"

using namespace Allycore;
using namespace zqStSkinCtrls;

namespace Allyscout {
namespace {

// What the chosen task would do: Short goes under the radio buttons of the form, Header and Lines
// into the dialog behind "More info".
struct TTaskSummary
{
    QString Short{}, Header{};
    QStringList Lines{};
};

TTaskSummary searchSummary(int project, const QString &profile)
{
    // A profile that no longer exists gives an empty info: the summary then names no search mode,
    // and engines, rules and masks stand as captions without content.
    const TProfileInfo info = GetProfileInfo(project, profile).value_or(TProfileInfo());
    QStringList lines{tr("Search modes: ")};
    if (!info.Keywords.isEmpty())
        lines += tr("Keyword search mode");
    if (!info.Competitors.isEmpty())
        lines += tr("Competitors' backlinks mode");
    // Puts a blank line, the caption and the items as three entries. Items of several lines may
    // stay one entry, as the dialog joins the entries with line breaks anyway.
    const auto add = [&](const QString &caption, const QString &items) { lines += {"", caption, items.trimmed()}; };
    add(tr("Search engines: "), info.Engines);
    if (!info.Keywords.isEmpty())
        add(tr("Keywords: "), info.Keywords);
    if (!info.Competitors.isEmpty())
        add(tr("Competitors: "), info.Competitors);
    add(tr("Scan rules: "), info.Parameters);
    add(tr("Exclude domains masks: "), info.Masks);
    return {info.Summary, tr("Profile Summary: 1. Search for partners"), lines};
}

// Describes the account that automatic letters are sent from; an AccountId of -1 after UseAccount
// stands for none.
TTaskSummary contactSummary(int project)
{
    TTemplateVariables sender;
    sender.UseAccount(GetEmailOptions(project).AccountAutomatic);
    const QString account = tr("Account: %1").arg(sender.AccountId == -1 ? tr("none") : sender.AccountName);
    // The remark needs both conditions: without cycle templates there is no next cycle to wait
    // for. It is added to the short text, and the dialog shows the account without it.
    const bool waits = GetMailingStatus(project) == msNotDue && !GetCycleTemplates(project).isEmpty();
    const QString remark = waits ? '\n' + tr("The time for the next automatic correspondence cycle has not come yet.") : QString();
    return {account + remark, tr("Profile Summary: 2. Contact partners"), {account, tr("Email: %1, Name: %2").arg(sender.MyEmail, sender.MyEmailName)}};
}

TTaskSummary linksSummary(int project)
{
    const TPartnersSummary partners = GetPartnersSummary(project);
    QStringList lines = QStringList{tr("Partner domains to track links on:")} + partners.Domains + QStringList{"", tr("Agreements to check:")};
    // The captions are matched to the counts by position, so they must keep the order of the
    // agreement kinds and be no fewer than the counts.
    const QString kinds[] = {tr("Reciprocal links: "), tr("Inbound links: "), tr("Outbound links: "), tr("No partnership: ")};
    for (size_t kind = 0; kind < partners.Agreements.size(); ++kind)
        lines += kinds[kind] + QString::number(partners.Agreements[kind]);
    return {partners.Summary, tr("Profile Summary: 3. Track partner links"), lines};
}

class TPartnerSchedulerInfoForm : public zqdlgs::TdlgSimple2
{
public:
    explicit TPartnerSchedulerInfoForm(const TTaskSummary &summary)
        : TdlgSimple2(tr("Profile information"), tr("The tool will run with the following parameters"), 17030)
    {
        const auto memo = named("Memo", new QPlainTextEdit(summary.Lines.join('\n')));
        memo->setReadOnly(true);
        setContent(column({grow(field(summary.Header, memo))}));
        resize(520, 480);
    }
};

// Edits the task's configuration in place: m_config is a reference, and the radio buttons and the
// profile picker write to it directly. Both ways end in updateSummary, which redraws the text and
// reports the change through DataModified.
class TPartnerTaskConfigForm : public Coreforms::TTaskConfigForm
{
public:
    explicit TPartnerTaskConfigForm(const Ref<core::ITask> &task);

private:
    void readProfiles();
    void profileChanged();
    TTaskSummary summary() const;
    void updateSummary();

    // Declared first, so the connection is open before the other members are initialised and is
    // released after them.
    const std::shared_ptr<platform::Database> m_connection = OpenConnection();
    TPartnerTaskConfig &m_config = GetTaskConfig<TPartnerTaskConfig>();
    const int m_project = ProjectOfTask(*GetTask());
    const Ref<Profframe::IProfframe> m_profiles = core::manager<Profframe::IProfframeFactory>("Profframe")->CreateFrame();
    QLabel *const m_summary = named("lblSummary", text({}));
};

TPartnerTaskConfigForm::TPartnerTaskConfigForm(const Ref<core::ITask> &task) : TTaskConfigForm(task)
{
    const QList<QRadioButton *> kinds = radioButtons(
        {tr("1. Search for partners"), tr("2. Contact partners (automatic correspondence cycle)"), tr("3. Track partner links")},
        m_config.TaskType, [this](int kind) {
            m_config.TaskType = TPartnerTaskType(kind);
            updateSummary();
        });
    // Profile and account texts are free text; as plain text, a "<" in them is shown and not taken
    // for markup.
    m_summary->setTextFormat(Qt::PlainText);
    QPushButton *info = named("ButtonInfo", button(tr("More info"), [this] { TPartnerSchedulerInfoForm(summary()).exec(); }));
    setLayout(fill(column({
        group(tr("Run Partners:"), {
            column({row({named("RadioButtonSearch", kinds[0]), stretch, tr("profile:"), m_profiles->GetControl()}),
                    named("RadioButtonContacts", kinds[1]), named("RadioButtonCheckLinks", kinds[2])}),
            row({grow(m_summary), info})}),
        stretch,
    })));
    readProfiles();
    // The picker's change handler was not yet set while readProfiles chose the profile, so the
    // configuration and the summary are brought up to date here.
    profileChanged();
}

// Fills the picker and finds the task's profile, by id first and then by name. If a task kept id
// 12 and the name "Shoes", and the profile was deleted and made again as 15, FindById fails for 12
// and the namesake 15 is chosen.
void TPartnerTaskConfigForm::readProfiles()
{
    m_profiles->Settings.ActionVisible = {};
    QString namesake; // made anew after the task's own was deleted, it is what the task would run with
    for (const TNamedRow &stored : ReadProfilesList(m_project)) {
        const auto profile = m_profiles->NewItem();
        *profile = {QString::number(stored.Id), stored.Name, {{"image", stored.Image}}};
        if (stored.Name == m_config.ProfileName)
            namesake = profile->Id;
    }
    m_profiles->Settings.DefCaption = m_profiles->ProfileCount() ? tr("deleted") : tr("No profiles found");
    const QString active = m_profiles->FindById(m_config.ActiveProfile) ? m_config.ActiveProfile : namesake;
    m_profiles->Initialize(active);
    // If the profile is gone and has no namesake, active is empty and is still set, so that the
    // task does not silently take over another profile.
    if (!m_config.ActiveProfile.isEmpty()) // else a new task, which begins with the first one
        m_profiles->SetActiveId(active);
    // Set last, so that the selections made above do not write to the configuration.
    m_profiles->Events.OnChangeProfile = [this] { profileChanged(); };
}

void TPartnerTaskConfigForm::profileChanged()
{
    // With no active profile the stored id and name stay as they are, so opening the form does not
    // erase which profile the task was meant for.
    if (const auto profile = m_profiles->GetActiveProfile()) {
        m_config.ActiveProfile = profile->Id;
        m_config.ProfileName = profile->Name;
    }
    updateSummary();
}

TTaskSummary TPartnerTaskConfigForm::summary() const
{
    // The search is looked up by name and not by id. Any type other than search and contact is
    // described as link tracking.
    return m_config.TaskType == ttSearch ? searchSummary(m_project, m_config.ProfileName)
        : m_config.TaskType == ttContact ? contactSummary(m_project) : linksSummary(m_project);
}

void TPartnerTaskConfigForm::updateSummary()
{
    // The picker matters to the search alone, so it is disabled for the other two types and when
    // there is nothing to pick.
    m_profiles->GetControl()->setEnabled(m_profiles->ProfileCount() > 0 && m_config.TaskType == ttSearch);
    m_summary->setText(summary().Short);
    DataModified();
}

} // namespace
} // namespace Allyscout

// C linkage keeps the exported name unmangled, so that it can be found by name. The context is the
// site here, whereas CreateTaskForm gets the task itself.
extern "C" Ref<core::IPluginExtension> CreateTask(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::makeOnMain<TPartnerTask>(helper, query<core::ISiteGeneric>(context));
}

extern "C" Ref<core::IPluginExtension> CreateTaskForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreateTaskFormBase<Allyscout::TPartnerTaskConfigForm>(helper, query<core::ITask>(context));
}
