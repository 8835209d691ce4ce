/*
 * Lets the user choose the language of a project's reports, or offers a link to enable
 * localization while that is off. The constructor builds both panels and reload() shows one of
 * them, again after the link's command has run. Nothing is stored until the owner calls Save().
 */
#include "zqVaxoKrnl/projects/ReportLanguage.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QLabel>

namespace zqVaxoKrnl {

using namespace zqStSkinCtrls;

TReportLanguage::TReportLanguage(int project)
    : m_project(project), m_languages(named("cbLanguage", new QComboBox)),
      m_choice(panel(fill(field(tr("&Language of exported and emailed reports"), m_languages)))),
      m_disabled(text(tr("Report localization is not enabled.") + " <a href=\"acLanguageSettings\">" + tr("Enable") + "</a>", "gray_text",
                      [this](const QString &command) {
                          HostForm()->RunCommand(command);
                          reload();
                      }))
{
    for (const auto &[name, code] : zqVaxoUtils::ReportLanguages())
        m_languages->addItem(name, code);
    setLayout(fill(column({m_choice, m_disabled})));
    reload();
    // isHidden() is asked because isVisible() is still false before the window is shown. With
    // neither the choice nor a command behind the link, the widget would be of no use.
    if (m_choice->isHidden() && !(HostForm() && HostForm()->Command("acLanguageSettings")))
        hide();
}

void TReportLanguage::reload()
{
    const bool on = ReadProjectValue(0, "reports.localization", false).toBool();
    m_choice->setVisible(on);
    m_disabled->setVisible(!on);
    const QVariant standard = ReadProjectValue(0, "reports.locale.default", "en");
    // A language that isn't in the list gives index -1, which Save() then skips.
    m_languages->setCurrentIndex(m_languages->findData(m_project ? ReadProjectValue(m_project, "reports.locale", standard) : standard));
}

void TReportLanguage::Save(int project) const
{
    if (m_languages->currentIndex() >= 0 && ReadProjectValue(0, "reports.localization", false).toBool())
        WriteProjectValue(project, "reports.locale", m_languages->currentData());
}

} // namespace zqVaxoKrnl
