/*
 * Builds the settings widget for a dashboard block of the position checker and maps block ids to
 * report codes. CreateEditor finds the block and the project through the named values it is given,
 * and the widget writes every choice straight back into that object, so there is no apply step.
 * The profiles come from the project's store. When none of them has engines, a notice with a link
 * to create one takes the place of the form, and the list is read again after the dialog call.
 */
#include "Posidash/uEditor.h"
#include "Posicore/Garbage.h"
#include "Posicore/ProjectStore.h"
#include "Posiprofile/Posiprofile.h"
#include "core/Coreinst.h"
#include "zqStSkinCtrls/Blocks.h"

using namespace Qt::StringLiterals;
using namespace zqStSkinCtrls;
using namespace Posicore;

namespace Posidash {
namespace {

struct TBlock
{
    QString id;
    int report;
};
// Editors keep a reference into this table, so its entries must outlive them, which static storage
// ensures.
const TBlock blocks[] = {{u"dash_SiteRankings"_s, repMySite}, {u"dash_Competitors"_s, repCompetitors}, {u"dash_Score"_s, repScore}};

class TZaraziEditor : public QWidget
{
public:
    TZaraziEditor(QWidget *parent, const TBlock &block, const Ref<core::ISiteGeneric> &site, const Ref<core::InamedValues> &values)
        : QWidget(parent), m_block(block), m_site(site), m_store(site->GetUrl()), m_values(values), m_profiles(named("btnProfile", new QComboBox))
    {
        auto project = named("lblProject", text(plain(site->GetDescription()), "bold"));
        m_profiles->setMinimumWidth(240);
        QFormLayout *const lines = form({{tr("&Profile name"), m_profiles}});
        if (block.report == repCompetitors)
            lines->addRow(tr("&Top level"), topLevel());
        m_choice = panel(fill(lines));
        m_none = named("lblNoProfile", notice(Notice::Warning, tr("No profile created. Please <a href='create'>create a profile</a>"), [this] { createProfile(); }));
        setLayout(fill(column({project, m_choice, m_none})));
        RememberSite(site->GetId(), site->GetUrl());
        fillProfiles();
        // The signal activated fires on the user's pick and not when fillProfiles clears and
        // refills the box, so a refill can't overwrite the stored id with a passing one.
        connect(m_profiles, &QComboBox::activated, this, [this] { m_values->SetValue(u"profile::id"_s, m_profiles->currentData()); });
    }

private:
    QComboBox *topLevel()
    {
        auto levels = named("btnTop", new QComboBox);
        for (const int level : {5, 10, 20, 30})
            levels->addItem(tr("Top %1").arg(level), level);
        // A stored 20 is found at index 2. An unset or unlisted level gives -1, which max turns
        // into 0, that is Top 5.
        levels->setCurrentIndex(std::max(0, levels->findData(m_values->GetValue(u"top_level"_s).toInt())));
        const auto keep = [this, levels] { m_values->SetValue(u"top_level"_s, levels->currentData()); };
        connect(levels, &QComboBox::currentIndexChanged, this, keep);
        // The level was set before the signal was connected, so it is written once by hand;
        // otherwise an untouched default would be missing from the block's values.
        keep();
        return levels;
    }

    void fillProfiles()
    {
        QList<TNamedProfile> profiles = m_store.ProfileLoad().Profiles(m_block.report);
        // When none has engines yet, the first is set up rather than another one made.
        m_emptyProfile = profiles.isEmpty() ? 0 : profiles.first().Id;
        profiles.removeIf([](const TNamedProfile &profile) { return profile.Engines.isEmpty(); });
        int chosen = m_values->GetValue(u"profile::id"_s).toInt();
        // A stored id without a usable profile is replaced with the first usable one in stored
        // order, before the sort by name. With no usable profile the stored id is left alone.
        if (!profiles.isEmpty() && std::ranges::find(profiles, chosen, &TNamedProfile::Id) == profiles.end())
            m_values->SetValue(u"profile::id"_s, chosen = profiles.first().Id);
        std::ranges::stable_sort(profiles, [](const auto &a, const auto &b) { return a.Name.localeAwareCompare(b.Name) < 0; });
        m_profiles->clear();
        for (const TNamedProfile &profile : std::as_const(profiles))
            m_profiles->addItem(profile.Name, profile.Id);
        m_profiles->setCurrentIndex(m_profiles->findData(chosen));
        m_choice->setVisible(!profiles.isEmpty());
        m_none->setVisible(profiles.isEmpty());
    }

    void createProfile()
    {
        const bool mySite = m_block.report == repMySite;
        Posiprofile::EditStoredProfile({
            .se = true, .keyword = true, .competition = !mySite, .scan = true, .score = m_block.report == repScore,
            .ScanFirst = true, .ScanDomain = true, .SpecShow = true,
            .Header = tr("Set up a profile to monitor your rankings"),
            .Info = tr("Set up or edit a ranking profile to be run when you check your rankings"),
            .ScanHelpContext = mySite ? 4011 : 4012,
            .ProjectGlobalId = m_site->GetId(), .ProjectDb = m_store.Id(), .Report = m_block.report, .ProfileId = m_emptyProfile, .Owner = this});
        // Reads the store afresh, so a profile that now has engines swaps the notice for the form.
        fillProfiles();
    }

    const TBlock &m_block;
    const Ref<core::ISiteGeneric> m_site;
    const TProjectStore m_store;
    const Ref<core::InamedValues> m_values;
    int m_emptyProfile = 0;
    QComboBox *m_profiles;
    QWidget *m_choice, *m_none;
};

} // namespace

int ReportOfBlock(const QString &id)
{
    const auto block = std::ranges::find(blocks, id, &TBlock::id);
    return block == std::end(blocks) ? 0 : block->report;
}

QWidget *CreateEditor(QWidget *parent, const Ref<core::InamedValues> &values)
{
    const auto block = std::ranges::find(blocks, values->GetValue(u"report::id"_s).toString(), &TBlock::id);
    const auto site = core::SiteManager()->ById(values->GetValue(u"project::localid"_s).toInt());
    return site && block != std::end(blocks) ? new TZaraziEditor(parent, *block, site, values) : nullptr;
}

} // namespace Posidash
