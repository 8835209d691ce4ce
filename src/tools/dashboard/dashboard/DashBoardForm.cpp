// The dashboard's window. There is never more than one.
#include "Coreforms/Plugformbase.h"
#include "core/Coreinst.h"
#include "dashboard/Catalogue.h"
#include "dashboard/Export.h"
#include "dashboard/Page.h"
#include "dashboard/ProfileDialog.h"
#include "dashboard/Task.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "platform/threads/Messages.h"
#include "zqBase/uKernelConsts.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqEmail/ExportMail.h"
#include "zqExport/ExportSave.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoCtrls/uReportMgr.h"
#include <QApplication>
#include <QElapsedTimer>
#include <QInputDialog>
#include <QMenu>
#include <QMessageBox>
#include <QTemporaryDir>
#include <QToolTip>

namespace dashboard {

using namespace zqStSkinCtrls;
using zqVaxoCtrls::ReportAction;

namespace {

QString registryKey()
{
    return zqBase::RegSorvaneRoot() + "\\DashBoard";
}

// Qt takes a single ampersand in a button or menu text as the mark of a shortcut letter. Doubled,
// it is shown: "R&D" is passed as "R&&D" and reads "R&D".
QString asCaption(QString name)
{
    return name.replace(u'&', "&&");
}

// Shows one profile at a time. showProfile alone replaces the page, the profile and the locks, so
// the three change together. Commands write to the store first and then show what was stored, by
// way of open or apply. Whatever the menu, the button, the links and the report actions start runs
// inside guarded.
class TDashBoardForm : public Coreforms::TPluginForm
{
public:
    TDashBoardForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &);
    QSize sizeHint() const override { return {1000, 600}; }
    void StartUp() override;
    // Showing no profile deletes the page and drops the project locks.
    void DeStartUp() override { showProfile({}); }

private:
    using Command = void (TDashBoardForm::*)();
    std::function<void()> guarded(std::function<void()> command);
    std::function<void()> guarded(Command command) { return guarded([this, command] { (this->*command)(); }); }

    void fillMenu();
    void open(int id);
    void showProfile(const std::optional<TDashboardProfile> &profile);
    QWidget *emptyPage();
    static QString smartRule() { return tr("Runs the tools only for blocks that have no data, or whose data is 21 days old"); }
    void showState();
    void pressButton();

    std::optional<QString> askName(QString name, const QString &own = {});
    // The flag is only handed on to AddProfileJobs, so it matters just for a periodic profile
    // whose tasks have changed.
    void apply(TDashboardProfile &profile, bool reschedules = true);
    bool makeProfile();
    void newProfile() { makeProfile(); }
    void editProfile();
    void renameProfile();
    void saveProfileAs();
    void deleteProfile();
    // Returns the id of the stored demo profile and leaves it to the caller to open it.
    int addDemoProfile();

    using Folder = std::shared_ptr<QTemporaryDir>;
    zqExport::TReportPage writePage(const Folder &folder, const QString &splash);
    void showOnPaper(void (*window)(const QString &fileName));
    void exportPage();
    void mailPage();
    // Needs a page; callers go through writePage first, which throws when there is none.
    bool isOfOneProject() const { return m_page->Projects().size() == 1; }

    TDataBase m_store;
    std::optional<TDashboardProfile> m_profile;
    // Kept for as long as the profile is shown; showProfile clears and refills the list.
    QList<Ref<core::ICapturedSiteLock>> m_locks;

    QMenu *m_menu = named("MenuProfile", new QMenu);
    QPushButton *m_profiles = named("btnProfile", menuButton(tr("Profile"), m_menu));
    QPushButton *m_button = named("btnSmartRescan", mainButton({}, guarded(&TDashBoardForm::pressButton)));
    QStackedWidget *m_place = new QStackedWidget;
    TDashBoardReport *m_page = nullptr; // none while there is nothing to show
    // Runs from the last showState that found the queue busy; pressButton reads it to tell a wish
    // to cancel from a double click.
    QElapsedTimer m_busy;
    zqVaxoCtrls::TReportMgr *m_reports = new zqVaxoCtrls::TReportMgr(this);
};

TDashBoardForm::TDashBoardForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &) : TPluginForm(helper, {})
{
    setProperty("helpContext", 16005);
    m_profiles->setMinimumWidth(160);
    const auto caption = new QLabel(tr("Configure &profile: "));
    // The buddy gets the focus when the user presses the shortcut letter of the caption.
    caption->setBuddy(m_profiles);
    setLayout(column({row({stretch, caption, m_profiles}),
                      grow(named("MainGroupBox", group(tr("Get an overview of the most important tasks performed"), grow(m_place)))),
                      row({stretch, m_button, stretch})}));
    layout()->setContentsMargins(8, 8, 8, 8);

    m_reports->On(ReportAction::Print, guarded([this] { showOnPaper(zqHtmlPreview::HtmlPrint); }));
    m_reports->On(ReportAction::Preview, guarded([this] { showOnPaper(zqHtmlPreview::HtmlPreview); }));
    m_reports->On(ReportAction::Export, guarded(&TDashBoardForm::exportPage));
    m_reports->On(ReportAction::Mail, guarded(&TDashBoardForm::mailPage));
}

void TDashBoardForm::StartUp()
{
    // First an empty page and a filled menu, so that when loading the stored profile throws,
    // guarded reports it over a window that already has both.
    showProfile({});
    // Without a remembered id this asks for 0, and open falls back to the first profile there is.
    guarded([this] { open(platform::Registry::value(registryKey(), "Profile", 0).toInt()); })();
    m_button->setFocus();
}

// Ends a command's exceptions here, as they must not travel through Qt's event handling. Abort is
// a silent way out, which writePage uses when there is no page; an Exception is shown to the user.
// The QPointer turns null when the window is destroyed during the command, and the message box
// then simply has no parent.
std::function<void()> TDashBoardForm::guarded(std::function<void()> command)
{
    return [window = QPointer(this), command] {
        try {
            command();
        } catch (const Abort &) {
        } catch (const Exception &error) {
            QMessageBox::critical(window, tr("Error"), error.text()); // none: it was closed while a mail was being sent
        }
    };
}

void TDashBoardForm::fillMenu()
{
    for (QAction *action : m_menu->actions()) {
        m_menu->removeAction(action);
        // The old action lives on until control is back in the event loop. Without its name it
        // can't be found in place of the new action that is given the same one.
        action->setObjectName(QString());
        action->deleteLater(); // one of them may be at work
    }
    for (const auto &[id, name] : m_store.GetProfileList()) {
        // A click toggles a checkable item, so choosing the profile that is already shown would
        // leave it unchecked. Filling the menu again restores the mark without reloading the page.
        QAction *const item = m_menu->addAction(asCaption(name), this, guarded([this, id = id] { m_profile && m_profile->Id() == id ? fillMenu() : open(id); }));
        item->setCheckable(true);
        item->setChecked(m_profile && m_profile->Id() == id);
    }
    m_menu->addSeparator();
    const auto add = [this](const char *name, const QString &text, Command command) {
        // The other commands dereference m_profile, so without a profile only "New profile" can be
        // chosen.
        named(name, m_menu->addAction(text, this, guarded(command)))->setEnabled(m_profile || command == &TDashBoardForm::newProfile);
    };
    add("acEditProfile", tr("Edit profile..."), &TDashBoardForm::editProfile);
    add("acNewProfile", tr("New profile..."), &TDashBoardForm::newProfile);
    add("acRenameProfile", tr("Rename profile..."), &TDashBoardForm::renameProfile);
    add("acSaveProfileAs", tr("Save profile as..."), &TDashBoardForm::saveProfileAs);
    add("acDeleteProfile", tr("Delete profile..."), &TDashBoardForm::deleteProfile);
    m_profiles->setText(m_profile ? asCaption(m_profile->Name()) : tr("Profile"));
}

// The first one when there is no such.
void TDashBoardForm::open(int id)
{
    auto profile = m_store.LoadProfile(id);
    if (const auto all = m_store.GetProfileList(); !profile && !all.isEmpty())
        profile = m_store.LoadProfile(all.first().Id);
    showProfile(profile);
    // Remembers the profile that was found, not the id that was asked for: after a fallback this
    // is the first profile's id, or 0 when there are no profiles at all.
    platform::remember(registryKey(), "Profile", profile ? profile->Id() : 0);
}

void TDashBoardForm::showProfile(const std::optional<TDashboardProfile> &profile)
{
    // The member is cleared before the page dies, so nothing that runs during its destruction can
    // reach it through m_page. Deleting the page also takes it out of m_place, which leaves only
    // an empty page to be found by the next lines.
    delete std::exchange(m_page, nullptr);
    if (QWidget *const former = m_place->currentWidget()) {
        m_place->removeWidget(former);
        former->deleteLater(); // its link may be at work
    }
    // The former profile's locks go before new ones are captured, so a project that is in both
    // profiles is captured afresh.
    m_locks.clear();
    m_profile = profile;
    fillMenu(); // first: a page that can't be shown leaves no commands for the former profile
    if (profile && !profile->Sites().isEmpty() && !profile->Reports().isEmpty()) {
        const auto forms = core::PluginFormManager();
        for (const auto &project : profile->Sites()) {
            // A project for which Capture returns nothing is still shown; it just has no entry in
            // m_locks.
            if (const auto lock = core::SiteManager()->Locks()->Capture(project, GetPluginHelper(), core::IPluginForm::iid)) {
                lock->SetHolder(forms ? forms->FindByWindow(this) : nullptr);
                m_locks += lock;
            }
        }
        m_page = named("DashHTMLViewer1", new TDashBoardReport(*profile));
        // Set after the page is built, so a change during its construction isn't reported. The
        // showState at the end makes up for that.
        m_page->Queue().OnBusyChanged = [this] { showState(); };
    }
    m_place->addWidget(m_page ? m_page : emptyPage());
    showState();
}

// The page shown when there is no profile, or one without projects or reports. Its link "dashdemo"
// opens the demo profile; "dashdemonew" lets the user make a profile, which stays the one shown,
// and then stores the demo profile beside it.
QWidget *TDashBoardForm::emptyPage()
{
    const auto page = zqxml::THtmlDocument::CreateFromFile(TemplateFile("NotConfigured.htm"), "utf-8");
    // Without a demo project there is nothing to build a demo profile from, so the part of the
    // page that offers it is cut out.
    if (auto demo = page.GetRootNode().EvalSingleNode("//*[@aid='demo']"); demo && !DemoProject())
        demo.Free();
    const auto view = named("HTMLViewerLoad", new zqHtmlPreview::HtmlView([this](const QString &link) {
        guarded([&] {
            if (link.compare(u"dashdemo", Qt::CaseInsensitive) == 0) {
                open(addDemoProfile());
            } else if (link.compare(u"dashdemonew", Qt::CaseInsensitive) == 0 && makeProfile()) {
                addDemoProfile();
                // makeProfile filled the menu before the demo profile was stored, so it has to be
                // filled once more to list it.
                fillMenu();
            }
        })();
    }));
    view->setFrameShape(QFrame::NoFrame);
    view->setHtml(QString::fromUtf8(page.SaveToDoc()), TemplateFile({}));
    return view;
}

// Derives the button, the profile menu and the report actions from two facts: whether there is a
// page and whether its queue is busy. It keeps no state of its own but the clock, so it can be
// called at any time, and must be called after either fact changes.
void TDashBoardForm::showState()
{
    const bool isBusy = m_page && m_page->Queue().IsBusy();
    if (isBusy)
        m_busy.start();
    m_button->setText(isBusy ? tr("Cancel") : m_page ? tr("Smart Rescan") : tr("Configure"));
    m_button->setToolTip(isBusy || !m_page ? QString() : smartRule());
    m_button->setIcon(zqStSkins::icon(QString("main/colored-buttons/") + (isBusy ? "stop" : m_page ? "refresh" : "configure")));
    skinned(isBusy ? "button red" : "button green", m_button);
    // The commands in this menu replace or delete the page, so they are out of reach while its
    // queue is at work.
    m_profiles->setEnabled(!isBusy);
    for (const ReportAction action : {ReportAction::Print, ReportAction::Preview, ReportAction::Export, ReportAction::Mail})
        m_reports->SetEnabled(action, m_page && !isBusy);
}

// The button has three meanings, in step with the captions that showState gives it. With a
// double-click interval of 500 ms, a click 200 ms after the queue became busy goes to
// SmartRescanAll again, and one after 600 ms cancels. Without a page, a profile that lacks
// projects or reports is opened for editing, and with no profile a new one is made.
void TDashBoardForm::pressButton()
{
    if (!m_page)
        m_profile ? editProfile() : newProfile();
    else if (m_page->Queue().IsBusy() && m_busy.elapsed() >= QApplication::doubleClickInterval()) // else the click was meant for "Smart Rescan"
        m_page->Queue().CancelAll();
    else {
        m_page->SmartRescanAll();
        // Else nothing answers the click when all is recent. It stands beside the button, which may now cancel.
        QToolTip::showText(m_button->mapToGlobal(QPoint(m_button->width(), -m_button->height() / 2)), smartRule(), m_button);
    }
}

// Asks until the name is usable or the user cancels, which returns nothing. A name that is taken
// is refused unless it equals own, the name that a renamed profile already has.
std::optional<QString> TDashBoardForm::askName(QString name, const QString &own)
{
    constexpr int longest = 100;
    for (;;) {
        // Proposes the first free number: with Profile1 and Profile2 taken it offers Profile3. It
        // runs again when the user has emptied the field, since the outer loop then comes round
        // with an empty name.
        for (int i = 1; name.isEmpty(); ++i) {
            if (const QString proposed = tr("Profile%1").arg(i); !m_store.ProfileNameExists(proposed))
                name = proposed;
        }
        bool isGiven = false;
        // Trimmed and cut before the check below, so the name that is compared is the very one
        // that gets returned.
        name = QInputDialog::getText(this, tr("Profile"), tr("Create new profile"), QLineEdit::Normal, name, &isGiven).trimmed().left(longest);
        if (!isGiven)
            return {};
        if (name != own && m_store.ProfileNameExists(name))
            QMessageBox::warning(this, tr("Profile"), tr("This name already exists"));
        else if (!name.isEmpty())
            return name;
    }
}

// Brings the jobs of a saved profile up to date, and shows it.
void TDashBoardForm::apply(TDashboardProfile &profile, bool reschedules)
{
    if (profile.TasksChanged()) {
        // Old jobs are dealt with before new ones are added. A profile that is no longer periodic
        // gets this step alone.
        RemoveProfileJobs(profile, profile.IsPeriodic() ? profile.SiteIds() : QList<int>());
        try {
            if (profile.IsPeriodic())
                AddProfileJobs(profile, reschedules);
        } catch (const Exception &) {
            // The flag for changed tasks is still set here, because it is cleared only after all
            // jobs were added. The profile is opened before the exception goes on, so the window
            // already shows it when guarded reports the error.
            m_store.SaveProfile(profile); // it has to know the jobs that it got
            open(profile.Id());
            throw;
        }
        profile.SetTasksChanged(false);
        m_store.SaveProfile(profile);
    }
    // Posted after the last save, so listeners that read the store find the new state.
    core::EventManager()->Channel("task::dashboard")->Post({}, 0);
    open(profile.Id());
}

bool TDashBoardForm::makeProfile()
{
    TDashboardProfile profile;
    const auto name = askName({});
    // The callback and apply share the one profile object: what the dialog changes in it is what
    // gets inserted, and apply then works on the same object. When no name is given, the dialog
    // isn't opened at all.
    if (!name || !EditDashboardProfile(profile, *name, this, [&] { m_store.InsertProfile(*name, profile); }))
        return false;
    apply(profile);
    return true;
}

void TDashBoardForm::editProfile()
{
    // The dialog works on a clone, so giving it up leaves the shown profile as it was. The
    // untouched m_profile also serves afterwards to see whether the schedule is a different one.
    if (TDashboardProfile edited = m_profile->Clone(); EditDashboardProfile(edited, edited.Name(), this, [&] { m_store.SaveProfile(edited); }))
        apply(edited, m_profile->TasksChanged() || edited.GetSchedule() != m_profile->GetSchedule()); // it may have failed before
}

void TDashBoardForm::renameProfile()
{
    // Its present name is passed twice: as the text to start from, and as the one taken name that
    // is accepted.
    if (const auto name = askName(m_profile->Name(), m_profile->Name())) {
        // A new name changes neither jobs nor blocks, so the page stays and only the menu and the
        // listeners are told.
        m_store.SaveProfile(*m_profile, *name);
        fillMenu();
        core::EventManager()->Channel("task::dashboard")->Post({}, 0);
    }
}

void TDashBoardForm::saveProfileAs()
{
    // Here the present name is only the starting text. Confirming it unchanged brings the warning,
    // since the original keeps that name.
    if (const auto name = askName(m_profile->Name())) {
        TDashboardProfile copy = m_profile->CloneAsNew();
        m_store.InsertProfile(*name, copy);
        apply(copy);
    }
}

void TDashBoardForm::deleteProfile()
{
    // Cancel is the default button, so pressing Enter by reflex deletes nothing.
    if (QMessageBox::question(this, tr("Profile"), tr("Do you really want to delete the profile?"), QMessageBox::Ok | QMessageBox::Cancel,
                              QMessageBox::Cancel) != QMessageBox::Ok)
        return;
    // The jobs are removed while the profile is still stored and at hand. Afterwards open falls
    // back to the first profile left, or to the empty page.
    RemoveProfileJobs(*m_profile);
    m_store.DeleteProfile(m_profile->Id());
    core::EventManager()->Channel("task::dashboard")->Post({}, 0);
    open(0);
}

int TDashBoardForm::addDemoProfile()
{
    const QString name = tr("Demo profile");
    // Looked up by name, so using the link again returns the stored profile instead of adding
    // another. This comes before the search for the project, so a stored demo profile is still
    // found when the demo project is gone.
    for (const auto &stored : m_store.GetProfileList()) {
        if (stored.Name == name)
            return stored.Id;
    }
    const auto project = DemoProject();
    if (!project)
        throw Exception(tr("Cannot open demo profile as the demo project was deleted by user."));
    TDashboardProfile profile = DemoProfile(*project);
    m_store.InsertProfile(name, profile);
    return profile.Id();
}

// Writes the page into the folder and returns its main file. QTemporaryDir deletes its files with
// the last owner of the pointer, so the caller must hold on to the folder until the file is no
// longer needed.
zqExport::TReportPage TDashBoardForm::writePage(const Folder &folder, const QString &splash)
{
    if (!m_page)
        throw Abort();
    const zqDialogUtils::Splash wait(splash, this);
    zqExport::TExportPage page(zqExport::TExportPage::Folder, folder->filePath("index.htm"));
    Export(m_profile->Name(), m_page->Projects(), m_page->Queue().Blocks(), m_page->TitleAdditions(), page);
    // The page gets a project only when it covers exactly one; 0 stands for several.
    return {.FileName = page.Save().first(), .Name = tr("Performance Summary"), .Project = isOfOneProject() ? m_page->Projects().first()->GetId() : 0};
}

void TDashBoardForm::showOnPaper(void (*window)(const QString &fileName))
{
    const auto folder = std::make_shared<QTemporaryDir>();
    // The folder goes when this method returns, so the window function has to be done with the
    // file by then.
    window(writePage(folder, tr("Generating report... Please wait.")).FileName);
}

void TDashBoardForm::exportPage()
{
    // The lambda owns the folder, so the files last as long as a copy of the lambda does. The page
    // is made of widgets, so callMain takes the work to the main thread. The form may have been
    // closed since the export began, which the QPointer tells, and Abort then ends it.
    const auto write = [self = QPointer(this), folder = std::make_shared<QTemporaryDir>()](zqExport::TExportOptions &options) {
        platform::callMain([&] {
            if (!self)
                throw Abort();
            options.Report = self->writePage(folder, tr("Report is being saved... Please wait."));
        });
    };
    zqExport::SaveReport({.Name = tr("Performance Summary")}, {zqExport::WebPage, zqExport::WebArchive}, {.OnExport = write}, this);
}

void TDashBoardForm::mailPage()
{
    const auto folder = std::make_shared<QTemporaryDir>();
    // Comes first because it throws when there is no page, which the following uses of the page
    // and the profile rely on. The folder is a local that outlives the call to SendReport.
    const zqExport::TReportPage page = writePage(folder, tr("Generating report... Please wait."));
    // Several projects may be several clients': who gets the reports of the first isn't offered theirs. Each profile has its own receivers.
    zqEmail::SendReport(page, isOfOneProject() ? "DashBoard" : QString("DashBoard%1").arg(m_profile->Id()), this,
                        {.Subject = tr("Overview of the most important tasks performed on your project"),
                         .Body = tr("Hello,\r\n\r\nWe’ve analyzed the most important parameters needed to evaluate your site’s performance. "
                                    "Please find attached the report summarizing the progress of your site over time.")});
}

} // namespace
} // namespace dashboard

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreateOnlyPluginForm<dashboard::TDashBoardForm>(helper, context);
}
