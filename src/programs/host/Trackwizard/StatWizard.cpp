/*
 * Builds the wizard dialog around one tracked site and steers its pages. Pages change the site's
 * edited settings directly and talk back through IWizard: Changed() works out afresh which tabs
 * and buttons are open, and Run() carries out work that may fail, shows the error and reloads the
 * current page. Next activates the service when leaving the password tab, and Apply sends the
 * changes and leads to the finish page. A refresh announced from outside waits until no command is
 * running, because pages hold references to the rows it would replace.
 */
#include "Trackwizard/StatWizard.h"
#include "Trackwizard/WizardPages.h"
#include "framework/contracts/HostMessages.h"
#include "framework/contracts/Session.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqBase/uHandlesList.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include "zqdlgs/frmTeach.h"
#include <QApplication>
#include <QMessageBox>
#include <QScopedValueRollback>
#include <QTabBar>
#include <QTimer>

namespace Trackwizard {

using namespace zqStSkinCtrls;

bool TWizardPage::confirmed(const QString &question) const
{
    return zqdlgs::MayLose(window(), tr("Confirmation"), question);
}

// Tells the user itself when the templates cannot be had, so a caller only has to stop on false.
bool TWizardPage::hasTemplates() const
{
    const bool loaded = m_site.LoadTrackingTemplates();
    if (!loaded)
        QMessageBox::critical(window(), tr("Error"), tr("Sorvane cannot get your Pomvia tracking code from the Datacenter."));
    return loaded;
}

namespace {

// The values are tab positions, so the constructor has to add the pages in this order. Comparisons
// count on it too: tabs from pgFinish on are shown only while current, and Next ends at pgDox.
enum Page { pgPlan, pgPass, pgPages, pgNames, pgEcommerce, pgFilters, pgDox, pgFinish, pgAdvanced };

// Reports what Apply has done. Its text is set by Tell(), not by entering the tab.
class TFinishPage : public TWizardPage
{
public:
    TFinishPage(IWizard &wizard, const Action &upload) : TWizardPage(wizard)
    {
        m_upload = named("btnQuickUpload", button(tr("Quick Upload"), upload, "main/plugins/uploader"));
        setLayout(column({grow(m_view), row({stretch, m_upload})}));
    }

    void Tell(bool sent)
    {
        QString html = "<p>" + tr("You have made no changes to Pomvia settings.");
        // Changed page code outranks sent settings, since the user still has files to upload.
        // Resetting the flag here also lets Apply go grey until something changes again.
        if (std::exchange(m_site.codeChanged, false))
            html = modified();
        else if (sent)
            html = "<p><b>" + tr("You have made changes to Pomvia settings.") + "</b><p>" + tr("Sorvane has successfully applied all changes");
        m_view->setHtml("<link rel=stylesheet href='" + zqVaxoUtils::GetUICSSFilename(true) + "'><body style='margin: 16px'>" + html);
        // The button calls setup.upload, so it appears only if there is such a function and the
        // site has a home page.
        m_upload->setVisible(m_site.setup.upload && !m_site.HomePage().isEmpty());
    }

private:
    QString modified() const
    {
        // Works on a copy, so the site's own list keeps its order and repeats.
        QStringList pages = m_site.changedPages;
        pages.sort();
        pages.removeDuplicates();
        // The names are joined with line feeds, escaped, and only then given <br>; the other way
        // round the tags themselves would be escaped and shown as text.
        return "<p><b>" + tr("You have changed Web analysis options for some pages.") + "</b><br>" + tr("Sorvane has applied all changes you have made.")
            + "<p>" + tr("The file 'sorvane.js' with the tracking code must be in the \"%1\" directory of your website. If it isn't, upload it from %2 to %1")
                           .arg(m_site.ScriptLocation().folder.toHtmlEscaped(), (m_site.HomeFolder() + u'/' + ExternalScript).toHtmlEscaped())
            + "<p><b>" + tr("Don't forget to upload all changed Web pages to your server or host:") + "</b><br>"
            + pages.join(u'\n').toHtmlEscaped().replace(u'\n', "<br>");
    }

    zqHtmlPreview::HtmlView *m_view = named("htmlFinish", new zqHtmlPreview::HtmlView);
    QPushButton *m_upload;
};

// The site is a base, since it has to outlive the widgets.
struct TSiteHolder
{
    TTrackedSite m_site;
};

// Hands itself to the pages as their IWizard. That base is private, so only the dialog's own code
// can pass it on.
class TfrmStatWizard : TSiteHolder, public QDialog, IWizard
{
public:
    explicit TfrmStatWizard(const TWizardSetup &setup)
        : TSiteHolder{TTrackedSite(setup)}, QDialog(QApplication::activeModalWidget() ? QApplication::activeModalWidget() : QApplication::activeWindow())
    {
        setWindowTitle(QString("%1  -  [%2 :: %3]").arg(tr("Pomvia Configuration Wizard"), setup.project->GetDescription(),
                                                            platform::readableUrl(setup.project->GetUrl())));
        // Needed before entered() shows a page and before the check at the end for missing
        // templates.
        m_site.scripts = ReadScripts();
        addPage("pgPlan", PlanPage(*this), tr("Plan"), tr("Pomvia service plan"), 20007);
        addPage("pgPass", PasswordPage(*this), tr("Password"), tr("Passwords"), 20007);
        addPage("pgPages", LocalCopyPage(*this), tr("Pages"), tr("Web pages to be tracked"), 20008);
        addPage("pgNames", NamesPage(*this), tr("Names && groups"), tr("Customized Page Names and Content Groups"), 20009);
        addPage("pgEcommerce", CommercePage(*this), tr("eCommerce"), tr("Transactions and revenues used in eCommerce analysis"), 20010);
        addPage("pgFilters", ExclusionsPage(*this), tr("Exclusions"), tr("Exclusions"), 20011);
        addPage("pgDox", CustomTrackingPage(*this), tr("Custom tracking"), tr("Custom tracking"), 20015);
        addPage("pgFinish", new TFinishPage(*this, [this] { quickUpload(); }), tr("Review"), tr("Review changed Pomvia settings"), 20002);
        addPage("pgAdvanced", AdvancedPage(*this), tr("Advanced"), tr("Advanced settings"), 20014);

        m_banner = banner(tr("Pomvia service plan"), {}, link(tr("Video Guide on Pomvia Configuration Wizard"), [] { zqdlgs::ShowTeachMe("vid_haw"); }, "main/teach me"));
        QWidget *advanced = named("lnkAdvanced", link(tr("Advanced..."), [this] { go(pgAdvanced); }));
        m_previous = named("btnBack", button(tr("Previous"), [this] { go(m_tabs->currentIndex() - 1); }));
        m_next = named("btnNext", button(tr("Next"), [this] { next(); }));
        m_apply = named("btnApply", button(tr("&Apply"), [this] { apply(); }));
        QLayout *content = column({m_tabs});
        setLayout(dialogLayout(m_banner, content, {advanced, stretch, m_previous, m_next, m_apply, zqdlgs::dialogButtons(this, QDialogButtonBox::Close, 20002)}));
        content->setContentsMargins(0, 6, 0, 0);
        // Dialog buttons take the Enter key by themselves when focused. Switching that off for all
        // of them leaves Enter to Next.
        for (QPushButton *each : findChildren<QPushButton *>())
            each->setAutoDefault(false), each->setDefault(false);
        m_next->setDefault(true);
        resize(900, 620);
        zqUtils::storePlacement(this, "Core\\UI\\TfrmStatWizard");

        // Connected only now, because adding the first tab already signals a change, and entered()
        // needs the banner and the buttons.
        connect(m_tabs, &QTabWidget::currentChanged, this, &TfrmStatWizard::entered);
        zqBase::GroupsHandlesList().AddHandle(platform::handleOf(this));
        // An empty result leaves other messages to the normal handling. A refresh is noted first
        // and done at once only if catchUp() finds no command running.
        platform::handleMessages(this, [this](const platform::Message &message) -> std::optional<qintptr> {
            if (message.id != zqVaxoKrnl::WM_REFRESHPGROUPS)
                return {};
            m_outdated = true;
            catchUp();
            return 0;
        });
        // Called by hand, as the first tab became current before the signal was connected.
        entered();
        page()->focusProxy() ? page()->setFocus() : m_next->setFocus();
        // Put off until the event loop runs, so that fetching and a possible error box do not hold
        // up the constructor.
        if (!m_site.scripts.IsWhole())
            QTimer::singleShot(0, this, [this] { Run([this] { std::ignore = m_site.LoadTrackingTemplates(); }); });
    }
    ~TfrmStatWizard() override
    {
        zqBase::GroupsHandlesList().DeleteHandle(platform::handleOf(this));
        // The tabs are destroyed by the base class, and a change signalled then would call
        // entered() on a dialog that is already partly gone.
        disconnect(m_tabs, nullptr, this, nullptr);
    }

    // Escape and the window's close button end up here too, so unsent changes are asked about on
    // those ways out as well.
    void reject() override
    {
        if (mayClose())
            QDialog::reject();
    }

private:
    TTrackedSite &Site() override { return m_site; }
    // Calls done() and not reject(), which would ask mayClose() and be refused while a command
    // runs.
    void Abandon() override { done(Rejected); }

    void Changed() override
    {
        const int index = m_tabs->currentIndex();
        const bool active = m_site.IsActivated();
        // Before activation only the plan is open, joined by the password tab once a plan is
        // chosen. Finish and Advanced are open just while they are the current tab.
        for (int tab = pgPass; tab <= pgAdvanced; ++tab)
            m_tabs->setTabEnabled(tab, tab >= pgFinish ? tab == index : active || (tab == pgPass && m_site.edited.plan != NoPlan));
        m_previous->setEnabled(index > pgPlan && index != pgAdvanced);
        // On pgDox there is no further step; the finish page behind it is reached by Apply.
        m_next->setEnabled(index < pgDox && page()->IsComplete());
        m_apply->setEnabled(active && index != pgFinish && hasMaster() && (m_site.codeChanged || m_site.HasUnsent()));
    }

    // Returns whether the work ended without an Exception. The inner block reopens the widgets and
    // restores m_running before the page is reloaded. Calls may be nested: the rollback restores
    // the earlier value, so the outer command still counts as running.
    bool Run(const std::function<void()> &work) override
    {
        bool succeeded = false;
        {
            const QScopedValueRollback running(m_running, true);
            const zqDialogUtils::Closed closed({m_tabs, m_next->parentWidget(), m_banner->findChild<QPushButton *>()});
            try {
                work();
                succeeded = true;
            } catch (const Exception &error) {
                tell(error);
            }
        }
        // If catchUp() has loaded the rows, its own Run() has already reloaded the page. After
        // Abandon() the dialog is hidden and nothing is refreshed.
        if (isVisible() && !catchUp())
            page()->Reload(), Changed();
        return succeeded;
    }

    void tell(const Exception &error)
    {
        const auto *numbered = dynamic_cast<const zqVaxoCtrls::ESessionError *>(&error);
        // An abort or a session error marked as silent needs no message.
        if (dynamic_cast<const Abort *>(&error) || (numbered && (numbered->number() == zqVaxoCtrls::ssAborted || numbered->number() == zqVaxoCtrls::ssSilentError)))
            return;
        QMessageBox box(QMessageBox::Critical, tr("Error"), error.text(), QMessageBox::Ok, isVisible() ? this : parentWidget());
        box.exec();
    }

    // Takes over what the service has changed, unless a command holds the rows.
    bool catchUp()
    {
        // The order matters: m_outdated is cleared only when the reload can really happen. During
        // a command or while hidden it stays set, and the Run() that is ending picks it up.
        if (m_running || !isVisible() || !std::exchange(m_outdated, false))
            return false;
        Run([this] { m_site.Pages().Load(); });
        return true;
    }

    void addPage(const char *name, TWizardPage *page, const QString &tab, const QString &header, int helpContext)
    {
        named(name, page)->setProperty("helpContext", helpContext);
        // Requires that the page has set its layout in its constructor.
        page->layout()->setContentsMargins(16, 12, 16, 12);
        // The tooltip also stores the header, which entered() copies into the banner.
        m_tabs->setTabToolTip(m_tabs->addTab(page, tab), header);
    }

    // The cast holds because addPage() is the one place that adds tabs and takes nothing but a
    // TWizardPage.
    TWizardPage *page() const { return static_cast<TWizardPage *>(m_tabs->currentWidget()); }
    bool hasMaster() const { return !m_site.edited.master.trimmed().isEmpty(); }

    void go(int index)
    {
        // Finish and Advanced are hidden and disabled until current, so they have to be opened
        // before the switch. The switch itself leads to entered().
        m_tabs->setTabVisible(index, true);
        m_tabs->setTabEnabled(index, true);
        m_tabs->setCurrentIndex(index);
        if (page()->focusProxy())
            page()->setFocus();
    }

    void entered()
    {
        const int index = m_tabs->currentIndex();
        // Hides the two extra tabs again as soon as the user has left them.
        for (const int extra : {pgFinish, pgAdvanced})
            m_tabs->setTabVisible(extra, extra == index);
        m_banner->findChild<QLabel *>("lblHeader")->setText(m_tabs->tabToolTip(index));
        setProperty("helpContext", page()->property("helpContext"));
        // Reload comes first, since it may alter widgets that IsComplete() looks at, such as the
        // boxes of the password page.
        page()->Reload();
        Changed();
    }

    void next()
    {
        // Leaving the password tab for the first time starts the service. If that fails, Run() has
        // shown the error, the site is still not activated, and the second check keeps the user on
        // this tab.
        if (m_tabs->currentIndex() == pgPass && !m_site.IsActivated())
            Run([this] { m_site.Activate(); });
        if (m_tabs->currentIndex() != pgPass || m_site.IsActivated())
            go(m_tabs->currentIndex() + 1);
    }

    // Returns true only when the changes went through, which mayClose() relies on before it lets
    // the dialog go.
    bool apply()
    {
        m_tabs->tabBar()->setFocus(); // which ends the editing of a cell
        bool sent = false;
        if (!hasMaster())
            QMessageBox::critical(this, tr("Error"), tr("The password field mustn't be blank."));
        if (!hasMaster() || !Run([&] { sent = m_site.Apply(); }))
            return false;
        // Told before the switch, so the page has its text when it appears and codeChanged is
        // already reset when the buttons are worked out.
        static_cast<TFinishPage *>(m_tabs->widget(pgFinish))->Tell(sent);
        go(pgFinish);
        return true;
    }

    bool mayClose()
    {
        // Work in progress still uses the dialog and the site.
        if (m_running)
            return false;
        // Ends the editing of a cell, so that its value counts in the check for unsent changes.
        m_tabs->tabBar()->setFocus();
        if (!m_site.HasUnsent())
            return true;
        const auto pressed = QMessageBox::question(this, tr("Confirmation"),
            tr("You have made changes to the Pomvia settings. If you don't apply these changes, they won't be reflected in Pomvia reports\r\n\r\n"
               "Do you want to apply changes now?"), QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel);
        // Refusing to apply does not throw the edits away: the pages are saved and a mark is
        // stored. The dialog closes even if this fails.
        if (pressed == QMessageBox::No)
            Run([this] { m_site.Pages().SavePages(), m_site.Store("UnsavedDatas", true); });
        // Cancel keeps the dialog open, and so does Yes if applying fails.
        return pressed == QMessageBox::No || (pressed == QMessageBox::Yes && apply());
    }

    void quickUpload()
    {
        if (QMessageBox::question(this, tr("Confirmation"), tr("Would you like to close Pomvia Configuration Wizard and \r\nupload the modified pages through FTP?"))
                == QMessageBox::Yes && mayClose()) {
            // mayClose() has asked already, so the dialog is ended without a second question. The
            // upload starts after that, with the site still there because hiding the dialog does
            // not delete it.
            Abandon();
            m_site.setup.upload(m_site.HomeFolder());
        }
    }

    // Made before the constructor body, which adds the pages to it.
    QTabWidget *m_tabs = named("Notebook", tabs({}));
    QWidget *m_banner;
    QPushButton *m_previous, *m_next, *m_apply;
    // The first bars reloading and closing during a command; the second remembers a refresh that
    // has not been carried out yet.
    bool m_running = false, m_outdated = false;
};

} // namespace

// The caller owns the dialog and has to show it.
std::unique_ptr<QDialog> CreateStatWizard(const TWizardSetup &setup)
{
    return std::make_unique<TfrmStatWizard>(setup);
}

} // namespace Trackwizard
