/*
 * Provides the configuration page that sets how automatic submission paces its requests.
 * CreatePage() reads the stored settings into a member whose fields the controls edit, Save()
 * checks and writes that member, and Load() puts stored values back into the controls. Save() and
 * Load() do nothing while there is no page.
 */
#include "JXSECmn/HumanEmulation.h"
#include "core/Corebase.h"
#include "core/Extensions.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Blocks.h"

using namespace zqStSkinCtrls;
using JXSECmn::THumanEmulation;

namespace JXSECfg {

class TEmulationConfig : public core::TPluginExtension<core::IPluginConfigurator>
{
public:
    using TPluginExtension::TPluginExtension;

    QWidget *CreatePage(QWidget *owner) override
    {
        // Must precede the editors, which take their first values from these fields and stay tied
        // to them: Save() writes m_edited without asking the controls.
        m_edited = THumanEmulation::Read();
        m_types = radios(m_edited.Type, {{tr("&Off: send as fast as the engines answer"), THumanEmulation::Off},
                                         {tr("&Recommended: visit the engine's home page, and pause between pages"), THumanEmulation::Recommended},
                                         {tr("&Custom:"), THumanEmulation::Custom}});
        m_visit = named("cbVisitHomePages", editor(m_edited.VisitSEHomePagesBeforeSubmission, tr("&Visit the engine's home page before each submission")));
        m_pauses = named("cbRandomPauses", editor(m_edited.RandomPausesBetweenSubmission, tr("&Pause between submissions for")));
        m_least = named("sePauseMin", editor(m_edited.RandomPausesBetweenSubmissionMin, 0, 3600));
        m_most = named("sePauseMax", editor(m_edited.RandomPausesBetweenSubmissionMax, 0, 3600));
        m_least->setAccessibleName(tr("Shortest pause"));
        m_most->setAccessibleName(tr("Longest pause"));
        QWidget *custom = panel(column({m_visit, row({enables(m_pauses, {m_least, m_most}), m_least.data(), tr("to"), m_most.data(), tr("seconds"), stretch})}));
        custom->layout()->setContentsMargins(24, 0, 0, 0);
        // Ties the panel to the last radio button, so Custom must remain the last choice.
        enables(m_types.last(), {custom});
        QWidget *page = panel(column({group(tr("Automatic submission"), column({text(tr("How the Submission tool paces its requests to each search engine.")),
                                                                                m_types, custom})), stretch}));
        page->setParent(owner);
        page->setProperty("helpContext", 6015);
        return page;
    }

    void Save() override
    {
        // m_most stands for the whole page: it is null before CreatePage(), and QPointer clears it
        // when the box is destroyed. The plain pointers m_visit and m_pauses aren't cleared, so
        // they may be used only after this check.
        if (!m_most)
            return;
        // A disabled box isn't checked: 30 to 10 seconds is refused under Custom with pauses on,
        // but doesn't keep the user from saving Off.
        if (m_edited.RandomPausesBetweenSubmissionMax < m_edited.RandomPausesBetweenSubmissionMin && m_most->isEnabled()) {
            tellWrong(m_most, tr("The longest pause can't be shorter than the shortest one."));
            // Leaves before Write(), so the stored settings stay as they were.
            throw Abort();
        }
        m_edited.Write();
    }

    void Load(const QString &) override
    {
        if (!m_most)
            return;
        const THumanEmulation stored = THumanEmulation::Read();
        // The stored type is used as an index, so the buttons must keep the order of the enum's
        // values. An index out of range selects the first button, Off.
        m_types.value(stored.Type, m_types.first())->setChecked(true);
        m_visit->setChecked(stored.VisitSEHomePagesBeforeSubmission);
        m_pauses->setChecked(stored.RandomPausesBetweenSubmission);
        m_least->setValue(stored.RandomPausesBetweenSubmissionMin);
        m_most->setValue(stored.RandomPausesBetweenSubmissionMax);
    }

private:
    THumanEmulation m_edited;
    QList<QRadioButton *> m_types;
    QCheckBox *m_visit = nullptr, *m_pauses = nullptr;
    QPointer<QSpinBox> m_least, m_most;
};

} // namespace JXSECfg

// C linkage keeps the exported name plain, so that it can be looked up by name.
extern "C" Ref<core::IPluginExtension> CreatePluginConfigurator(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<JXSECfg::TEmulationConfig>(helper);
}
