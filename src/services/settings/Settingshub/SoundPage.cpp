// What is heard when a tool has finished its work.
#include "Settingshub/Pages.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqcommon/uNoises.h"
#include <QGridLayout>

namespace Settingshub {

using namespace zqStSkinCtrls;

namespace {

// Every editor works on an entry of m_sounds or on m_on; the storage is written only in Save.
class TSoundPage : public TSettingsPage
{
public:
    TSoundPage()
    {
        auto grid = new QGridLayout;
        QList<QCheckBox *> boxes; // of the tools
        for (const auto &tool : ToolsWith("Sound")) {
            // The storage says "Mute" where the page says enabled, so the value is turned round
            // here and again in Save. A missing value counts as muted.
            const auto stored = core::Storage()->Section(tool->Info().name);
            // The editors and the play button keep references to this entry. That works because a
            // std::map leaves its elements in place when others are added; a container that moves
            // them would break it.
            Sound &sound = m_sounds[tool->Info().name] = {!stored->Read("Mute", true).toBool(),
                                                          stored->Read("WAV.File").toString().replace("%COREPATH%", platform::programFolder())};
            QLineEdit *file = zqDialogUtils::fileEdit(sound.file, tr("Sounds (*.wav *.ogg *.oga);;All files (*)"));
            file->setPlaceholderText(tr("The desktop's own sound"));
            file->setAccessibleName(tr("File") + ": " + tool->Info().shortCaption);
            // Reads the file at the click, so it plays the present choice even before it is saved.
            QWidget *play = toolButton("main/colored-buttons/start", tr("Play now"), [&sound] { zqcommon::PlaySoundFromFile(sound.file); });
            QCheckBox *enabled = enables(editor(sound.enabled, tool->Info().shortCaption), {file, play});
            enabled->setObjectName("cbSound" + tool->Info().name);
            boxes += enabled;
            // Taken once for all three widgets, since adding the first one raises the count.
            const int line = grid->rowCount();
            for (int place = 0; QWidget *each : std::initializer_list<QWidget *>{enabled, file, play})
                grid->addWidget(each, line, place++);
        }
        QWidget *tools = group(tr("Feature"), grid);
        auto *on = enables(named("cbSounds", editor(m_on, tr("&Play a sound when Sorvane completes a task"))), {tools});
        // Listens to clicked, not toggled, so only the user's own click selects tools. If at least
        // one is already chosen, the selection stays as it is.
        connect(on, &QCheckBox::clicked, this, [boxes](bool wanted) { // at first no tool is chosen, and nothing would be heard
            if (wanted && std::ranges::none_of(boxes, &QCheckBox::isChecked))
                std::ranges::for_each(boxes, [](QCheckBox *box) { box->setChecked(true); });
        });
        setLayout(column({on, tools, stretch}));
    }

    void Save() override
    {
        core::Storage()->Section("KERNEL")->Write("Mute", !m_on);
        // Written also when all sounds are off, so each tool's choice is there again when they are
        // turned on.
        for (const auto &[tool, sound] : m_sounds) {
            core::Storage()->Section(tool)->Write("Mute", !sound.enabled);
            core::Storage()->Section(tool)->Write("WAV.File", sound.file);
        }
    }

private:
    struct Sound
    {
        bool enabled;
        QString file;
    };
    bool m_on = !core::Storage()->Section("KERNEL")->Read("Mute", true).toBool();
    std::map<QString, Sound> m_sounds; // by tool
};

} // namespace

TSettingsPage *NewSoundPage()
{
    return new TSoundPage;
}

} // namespace Settingshub
