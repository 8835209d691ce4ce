// Starting and closing the program, and what happens after an export.
#include "Coreforms/DSAMsg.h"
#include "Settingshub/Pages.h"
#include "core/Coreinst.h"
#include "core/Forms.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Layouts.h"

namespace Settingshub {

using namespace zqStSkinCtrls;

namespace {

const QString Question = QStringLiteral("confirmation_last_session"); // asked by the main window
const QString FullPath = QStringLiteral("Show Full Path");

class TOtherPage : public TSettingsPage
{
public:
    TOtherPage()
    {
        const auto how = radios(m_ask, {{tr("Always &ask me before restoring the last session"), true},
                                        {tr("Automatically restore my &previous session without asking me"), false}});
        auto *restore = named("cbRestore", editor(m_restore, tr("&Restore tools from my previous session on start")));
        enables(restore, {how.begin(), how.end()});
        auto *tray = named("cbTray", editor(m_tray, tr("&Minimize to system tray when you close Sorvane")));
        auto *open = named("cbOpen", editor(m_open, tr("Automatically &open the exported report")));
        QList<LayoutItem> tools;
        for (const auto &tool : ToolsWith("ShowFullPath")) {
            bool &full = m_fullPaths[tool->Info().name] = core::Storage()->Section(tool->Info().name)->Read(FullPath, false).toBool();
            tools += editor(full, tool->Info().shortCaption);
        }
        QGroupBox *paths = named("grFullPaths", group(tr("Show full paths in the following tools:"), column(tools)));
        setLayout(column({group(tr("Program"), column({tray, restore, row({space(24), how, stretch})})),
                          group(tr("Reports"), column({open})), paths, stretch}));
        paths->setHidden(tools.isEmpty());
    }
    void Save() override
    {
        Store("MinimizeOnClose", m_tray);
        if (m_open != Stored("OpenExportedReport", false)) // until it is chosen, each kind of export has a default of its own
            Store("OpenExportedReport", m_open);
        core::Storage()->Section("KERNEL")->Write("Resume Last Session", m_restore);
        Coreforms::DSAIdentsSetState(Question, m_ask);
        for (const auto &[tool, full] : m_fullPaths)
            core::Storage()->Section(tool)->Write(FullPath, full);
    }

private:
    bool m_tray = Stored("MinimizeOnClose", false), m_open = Stored("OpenExportedReport", false);
    bool m_restore = core::Storage()->Section("KERNEL")->Read("Resume Last Session", true).toBool();
    bool m_ask = Coreforms::DSAIdentsGetState(Question);
    std::map<QString, bool> m_fullPaths; // by tool
};

} // namespace

QList<Ref<core::IPluginHelper>> ToolsWith(const QString &attribute)
{
    QList<Ref<core::IPluginHelper>> tools = core::PluginManager()->Extensions(core::IPluginForm::iid);
    tools.removeIf([&](const auto &tool) { return !tool->Extension(core::IPluginForm::iid).Flag(attribute); });
    std::ranges::sort(tools, {}, [](const auto &tool) { return tool->Info().shortCaption; });
    return tools;
}

TSettingsPage *NewOtherPage()
{
    return new TOtherPage;
}

} // namespace Settingshub
