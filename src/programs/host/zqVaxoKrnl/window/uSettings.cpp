/*
 * Gathers the settings of the program and its tools in one dialog, a tab for each. The constructor
 * adds only empty places; show() creates and loads a page when its tab is first opened, and save()
 * writes back just those that were loaded. Open() picks the tab to begin with and must come before
 * exec(). ShowSettings() does both and lets one dialog be open at a time.
 */
#include "zqVaxoKrnl/window/uSettings.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "framework/contracts/NetworkCheck.h"
#include "framework/contracts/SettingsPages.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqVaxoKrnl/Dialogs.h"
#include "zqVaxoKrnl/Main.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QMessageBox>
#include <QScopedValueRollback>
#include <QScreen>
#include <QTabBar>
#include <QTabWidget>

namespace zqVaxoKrnl {

using namespace zqStSkinCtrls;
using core::IPluginConfigurator, core::IPluginHelper;

static const QString GeneralSettings = "Settingshub";

// Enough to decide on the tab and the commands; show() fetches the module itself when the page is
// needed.
static bool hasGeneralSettings() // loads nothing
{
    return core::Core()->Find(GeneralSettings) || !platform::libraryFile(GeneralSettings).isEmpty();
}

class TfrmSettings : public QDialog
{
public:
    TfrmSettings();
    void Open(const Ref<IPluginHelper> &plugin, const QString &page); // of a tool, or of the program itself
    void accept() override;
    void reject() override
    {
        if (zqdlgs::MayDropTexts(this)) // as a header for all reports
            QDialog::reject();
    }

private:
    struct Page
    {
        Ref<IPluginHelper> plugin; // none: the program itself
        QWidget *place = nullptr, *widget = nullptr;
        Ref<IPluginConfigurator> configurator{};
        // Set at the first attempt, even a failed one, so a page is tried once per dialog.
        bool made = false;
        QString first{}; // of its own pages, when it is made
    };

    void add(const QString &caption, const Ref<IPluginHelper> &plugin);
    void show(int index);
    bool save();

    QList<Page> m_pages;
    QTabWidget *m_tabs;
};

static bool s_isOpen = false;

TfrmSettings::TfrmSettings() : QDialog(QApplication::activeWindow()), m_tabs(named("Tabs", new QTabWidget))
{
    setWindowTitle(tr("Sorvane :: Settings"));
    setProperty("helpContext", 20003);
    // Comes first, so it is the tab that Open() falls back to.
    if (hasGeneralSettings())
        add(tr("General"), nullptr);
    for (const auto &plugin : core::PluginManager()->Extensions(IPluginConfigurator::iid))
        add(plugin->Info().shortCaption, plugin);
    auto *buttons = okCancel(this);
    auto *apply = named("btnApply", button(tr("Appl&y"), [this] { save(); }));
    apply->setAutoDefault(false);
    setLayout(dialogLayout(banner(tr("Settings"), tr("Configure your Internet connection and change advanced settings for Sorvane tools.")),
                           column({grow(m_tabs)}), {stretch, buttons, apply, HelpButton()}));
    setMinimumSize(630, 506);
    // The tabs' width plus 40, at least 760 and within the screen: 900 gives 940 on a wide one.
    // The inner max keeps the upper limit from falling below the lower, which std::clamp does not
    // allow.
    resize(std::clamp(m_tabs->tabBar()->sizeHint().width() + 40, 760, std::max(760, screen()->availableSize().width() - 40)), 600);
    // Connected after the tabs are added. The first addTab() already changes the current tab, and
    // would load that page even if another is wanted.
    connect(m_tabs, &QTabWidget::currentChanged, this, &TfrmSettings::show);
}

void TfrmSettings::add(const QString &caption, const Ref<IPluginHelper> &plugin)
{
    auto *place = panel(column({}));
    m_pages.append({plugin, place});
    m_tabs->addTab(place, caption);
}

void TfrmSettings::Open(const Ref<IPluginHelper> &plugin, const QString &page)
{
    // An empty plugin finds the General page, whose entry has none. If nothing matches, the first
    // tab opens and the page name is dropped.
    const auto found = std::ranges::find(m_pages, plugin, &Page::plugin);
    const int index = found == m_pages.end() ? 0 : int(found - m_pages.begin());
    if (found != m_pages.end())
        found->first = page;
    m_tabs->setCurrentIndex(index);
    // Called directly, since setCurrentIndex() sends no signal when the tab is already current. If
    // it did, the page is made by now and this returns at once.
    show(index);
}

void TfrmSettings::show(int index)
{
    // Qt reports -1 when there is no current tab.
    if (index < 0 || std::exchange(m_pages[index].made, true))
        return;
    const BusyCursor busy;
    Page &page = m_pages[index];
    try {
        page.configurator = page.plugin ? core::create<IPluginConfigurator>(page.plugin) : core::manager<IPluginConfigurator>(GeneralSettings);
        if (!page.configurator)
            throw Exception(tr("This task has no general settings. To configure site properties, you must run the task first"));
        page.widget = page.configurator->CreatePage(page.place);
        page.place->layout()->addWidget(page.widget);
        page.configurator->Load();
    } catch (const Exception &error) {
        // Without a configurator save() passes this page over. The half-made widget goes, and the
        // reason stands in its place; the other tabs still work.
        page.configurator.reset();
        delete std::exchange(page.widget, nullptr);
        auto *failure = named("lblPageFailed", notice(Notice::Warning, plain(error.text())));
        failure->setAccessibleDescription(error.text());
        page.place->layout()->addWidget(failure);
        page.place->layout()->setAlignment(Qt::AlignTop);
        return;
    }
    if (auto *pages = dynamic_cast<core::ISettingsPages *>(page.widget))
        pages->open(page.first);
    page.widget->setFocus();
}

// False: a page could not be saved. It is shown then, and keeps what was entered.
bool TfrmSettings::save()
{
    // Goes in tab order and stops at the first failure, so the pages before it are already saved.
    // Tabs that were never opened have no configurator and are left out.
    for (int i = 0; i < m_pages.size(); ++i) {
        try {
            const BusyCursor busy;
            if (m_pages[i].configurator)
                m_pages[i].configurator->Save();
        } catch (const Exception &error) {
            m_tabs->setCurrentIndex(i);
            if (!dynamic_cast<const Abort *>(&error)) // or the page has told the reason
                QMessageBox::critical(this, tr("Error"), error.text());
            return false;
        }
    }
    // After "Apply" the dialog stays open, so its fields start again as unmodified. A failed save
    // returns earlier and leaves the marks.
    for (QLineEdit *field : findChildren<QLineEdit *>())
        field->setModified(false);
    return true;
}

void TfrmSettings::accept()
{
    // If a page fails, the dialog stays open on it.
    if (save())
        QDialog::accept();
}

bool ShowSettings(const QString &plugin, const QString &page)
{
    // A second call during exec() gets the same answer as a cancelled dialog.
    if (s_isOpen)
        return false;
    // Resets the flag on every way out, exceptions included.
    const QScopedValueRollback isOpen(s_isOpen, true);
    TfrmSettings dialog;
    dialog.Open(core::PluginManager()->ByName(plugin), page);
    return dialog.exec() == QDialog::Accepted;
}

void AddSettingsCommands(THostForm &form)
{
    const bool general = hasGeneralSettings();
    // With nothing to configure, none of the commands below are added.
    if (!general && core::PluginManager()->Extensions(IPluginConfigurator::iid).isEmpty())
        return;
    form.AddCommand("acSettings", {.text = tr("&Settings"), .picture = "main/colored-buttons/configure"},
                    [](const QString &) { ShowSettings(); });
    const auto addPage = [&form](const char *name, const QString &text, const QString &page) {
        // The command runs long after this function has returned, so it holds its own copy of the
        // page name.
        form.AddCommand(name, {.text = text}, [page](const QString &) { ShowSettings({}, page); });
    };
    if (general) {
        addPage("acConnectionSettings", tr("Connection Settings"), "connections");
        addPage("acLanguageSettings", tr("Enable"), "language");
    }
    form.AddCommand("acCheckConnection", {.text = tr("Check connection")}, [](const QString &) {
        // Does nothing if the manager is not there.
        if (const auto tests = core::manager<zqConnect::INetworkCheckMgr>("zqConnect"))
            tests->CreateChecker(zqConnect::ConnectionTest, {.ShowLink = true})->ShowModal();
    });
}

} // namespace zqVaxoKrnl
