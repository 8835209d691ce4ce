// The plan, the passwords, custom tracking and the advanced settings.
#include "Coreforms/DSAMsg.h"
#include "Trackwizard/Dialogs.h"
#include "Trackwizard/WizardPages.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/StatCache.h"
#include "platform/network/Urls.h"
#include "platform/system/Application.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include <QButtonGroup>
#include <QClipboard>
#include <QFileInfo>
#include <QGuiApplication>

namespace Trackwizard {

using namespace zqStSkinCtrls;

namespace {

// Sets an explanation or a field in from the left, beneath the button or box it belongs to.
QLayout *indented(const LayoutItem &item)
{
    return row({space(23), grow(item)});
}

// Chooses the service plan in m_site.edited and can end the service. A viewer who does not own the
// site gets just the current plan and two notices.
class TPlanPage : public TWizardPage
{
public:
    explicit TPlanPage(IWizard &wizard) : TWizardPage(wizard)
    {
        if (m_site.setup.viewer) {
            setLayout(column({m_current, notice(Notice::Information, tr("You must be the owner of this site to set or change the Service Plan ")),
                              notice(Notice::Information, tr("You must be the owner of this site to Deactivate the Pomvia Service")), stretch}, 12));
            // m_todo and m_deactivate stay null on this path, so code that runs for a viewer has
            // to keep off them, as Reload() does.
            return;
        }
        auto *plans = new QButtonGroup(this);
        // Makes a radio button whose id in the group is the plan itself, so the toggle signal can
        // be cast straight back to TPlan. It is checked before the signal is connected, which
        // keeps choose() from running while the page is being built.
        const auto plan = [&](const char *name, TPlan which, const QString &explanation) {
            auto *radio = named(name, new QRadioButton(planName(which)));
            plans->addButton(radio, which);
            radio->setChecked(m_site.edited.plan == which);
            return column({radio, indented(text(explanation, "gray_text"))}, 2);
        };
        QLayout *power = plan("rbPower", PowerPlan, tr("Visitors, visits and page views; where they come from, and what they look at."));
        QLayout *commerce = plan("rbEcommerce", CommercePlan, tr("The same, and transactions, revenues and the return on your ad campaigns."));
        // The signal comes twice for a switch, once for the button going off and once for the one
        // going on. Only the latter names the new plan.
        connect(plans, &QButtonGroup::idToggled, this, [this](int chosen, bool on) { on ? choose(TPlan(chosen)) : void(); });
        // No button has the id NoPlan, so focus then falls to PowerPlan. This counts on NoPlan
        // being the lower value.
        setFocusProxy(plans->button(std::max(m_site.edited.plan, PowerPlan)));
        m_deactivate = named("btnDeactivate", stopButton(tr("Deactivate Pomvia"), [this] { deactivate(); }));
        m_todo = named("htmlUnactiveService",
                       notice(Notice::Warning, tr("To complete the activation, you will need to insert the tracking code into the pages of your site.")));
        setLayout(column({
            m_todo,
            group(tr("Service plan"), {column({power, commerce}, 12),
                                       row({grow(m_current), link(tr("Terms of use"), [this] { m_site.setup.gotoUrl("pomvia_terms"); })})}),
            group(tr("Deactivation"), row({grow(text(tr("Ends the tracking of this website, and removes the code from its local pages."))), m_deactivate})),
            stretch}, 12));
    }

    void Reload() override
    {
        m_current->setText(m_site.IsActivated() ? tr("Current plan:  %1").arg(planName(m_site.CurrentPlan())) : QString());
        if (m_site.setup.viewer)
            return;
        // Without the plugin the site counts as not in use. While the tool has it locked,
        // deactivation is barred and the tooltip says what to do.
        const auto tool = core::PluginManager()->ByName("pomvia");
        const bool inUse = tool && zqVaxoCtrls::IsSiteLockedByPlugin(m_site.Project(), tool);
        m_todo->setVisible(!m_site.IsActivated());
        m_deactivate->setEnabled(m_site.IsActivated() && !inUse);
        m_deactivate->setToolTip(inUse ? tr("Close the Pomvia tool first.") : QString());
    }
    // This is what the Next button asks: a plan has to be chosen, unless the service is already
    // active.
    bool IsComplete() const override { return m_site.edited.plan != NoPlan || m_site.IsActivated(); }

private:
    // Whatever is not PowerPlan gets the eCommerce name, NoPlan included, so callers ask only for
    // the plan of a radio button or of an activated site.
    static QString planName(TPlan plan) { return plan == PowerPlan ? tr("Power reporting") : tr("eCommerce reporting"); }

    // Stores the plan, moves the eCommerce password along with it, and for an active site tells
    // what the switch means. Messages come last, after Changed() has brought the tabs and buttons
    // up to date.
    void choose(TPlan plan)
    {
        m_site.edited.plan = plan;
        QString &password = m_site.edited.commercePassword;
        // The smaller plan carries no eCommerce password, so it is parked in the page. With "abc"
        // set, going to Power empties the setting and keeps "abc"; going back restores it. A
        // password that is already set is not overwritten.
        if (plan == PowerPlan && !password.isEmpty())
            m_commercePassword = std::exchange(password, {});
        else if (plan == CommercePlan && password.isEmpty())
            password = std::exchange(m_commercePassword, {});
        m_wizard.Changed();
        // Before activation there is no plan in force to compare with, so nothing needs
        // explaining.
        if (!m_site.IsActivated())
            return;
        // Less and greater rely on the order of the TPlan values, with CommercePlan above
        // PowerPlan.
        if (plan < m_site.CurrentPlan()) {
            Coreforms::DSAMessage("plan_decrease", QMessageBox::Information, tr("Information"),
                tr("All changes will take effect next month. \r\nUntil then you will get all benefits of the current service plan"),
                QMessageBox::Ok, QMessageBox::Ok, window());
        } else if (plan > m_site.CurrentPlan() && m_site.Pages().transactions.isEmpty()) {
            // Asked only while the site has no transaction types at all. OK sends the request
            // through Run(), which shows a failure to the user.
            const auto pressed = Coreforms::DSAMessage("plan_increase", QMessageBox::Question, tr("Confirmation"),
                tr("You are about to switch to the eCommerce service plan.\r\nAs a result you will have access to the advanced features such as ad "
                   "campaigns and revenues analysis.\r\nPress OK to confirm and wait for a few moments while Sorvane is applying changes"),
                QMessageBox::Ok | QMessageBox::Cancel, QMessageBox::Ok, window());
            if (pressed == QMessageBox::Ok)
                m_wizard.Run([this] { m_site.Send("ptrans", "&default=1"); });
        }
    }

    void deactivate()
    {
        // If Send() throws, Abandon() is not reached and the wizard stays open with the error
        // shown. After success the dialog is hidden, so Run() leaves out its usual reload.
        if (confirmed(tr("Do you really want to deactivate Pomvia for this website?\r\n(Deactivation leads to the loss of all traffic reports "
                         "collected over time!)")))
            m_wizard.Run([this] { m_site.Send("deactive_stat"), m_wizard.Abandon(); });
    }

    QLabel *m_current = named("lbCurrentPlan", text({}, "bold"));
    // Both are made only for the owner of the site.
    QWidget *m_todo = nullptr, *m_deactivate = nullptr;
    QString m_commercePassword; // for the way back to that plan
};

// A password line with a button that shows its text in the clear for as long as it is pressed.
class TPasswordField : public QWidget
{
public:
    explicit TPasswordField(const char *name) : edit(named(name, new QLineEdit)), m_view(toolButton("main/view-password", tr("View password")))
    {
        edit->setEchoMode(QLineEdit::Password);
        m_view->setCheckable(true);
        connect(m_view, &QToolButton::toggled, this, [this](bool on) { edit->setEchoMode(on ? QLineEdit::Normal : QLineEdit::Password); });
        setLayout(fill(row({grow(edit), m_view})));
        setFocusProxy(edit);
    }
    // Closing the field also releases the view button, whose signal switches the line back to
    // hidden characters. A password is therefore not left readable in a disabled field.
    void Open(bool open)
    {
        setEnabled(open);
        m_view->setChecked(m_view->isChecked() && open);
    }

    QLineEdit *const edit;

private:
    QToolButton *m_view;
};

// Edits the master password and the two optional ones for sharing. take() copies all widgets into
// m_site.edited after a user's change, and enable() then derives from the boxes which fields are
// open.
class TPasswordPage : public TWizardPage
{
public:
    explicit TPasswordPage(IWizard &wizard) : TWizardPage(wizard)
    {
        const TSettings &settings = m_site.edited;
        // Filling the widgets here does not reach take(), because the signals are connected at the
        // end of the constructor. Connected earlier, half-filled fields would overwrite the
        // settings.
        m_master->edit->setText(m_kept);
        m_master->edit->setAccessibleName(tr("Master Password"));
        m_share->setChecked(settings.shared);
        for (const auto &[box, field, password] : {std::tuple(m_useGuest, m_guest, settings.guestPassword), {m_useCommerce, m_commerce, settings.commercePassword}}) {
            box->setChecked(!password.isEmpty());
            field->edit->setText(password);
            // Drops the shortcut mark, so "&Guest password" is read out as "Guest password".
            field->edit->setAccessibleName(box->text().remove(u'&'));
        }
        QWidget *own = panel(fill(column({
            group(tr("Master Password"), column({
                text(tr("It protects these settings, and opens all reports of this website.")),
                row({grow(m_master), m_change, stretch})})),
            group(tr("Sharing"), column({
                m_share,
                indented(text(tr("Other users of Sorvane who add this website to their projects can then read its reports."), "gray_text")),
                indented(row({grow(column({m_useGuest, m_guest})), space(8), grow(column({m_useCommerce, m_commerce}))}))}))}, 12)));
        QVBoxLayout *all = column({own}, 12);
        // The fields are hidden rather than left out, so Reload() and IsComplete() need no
        // separate path for a viewer.
        if (m_site.setup.viewer) {
            own->hide();
            all->addWidget(notice(Notice::Information, tr("You must be the owner of this site to set or change Master Password.")));
            all->addWidget(notice(Notice::Information, tr("You must be the owner of this site to share Web analysis for this Site with other users of "
                                                          "Sorvane, e.g. your colleagues.")));
        }
        all->addStretch(1);
        setLayout(all);
        setFocusProxy(m_master);

        // The button is a switch: pressed means the master password is being changed, and its
        // caption then reads Cancel.
        m_change->setCheckable(true);
        // Releasing the button puts back the master password last sent. take() is called
        // explicitly because setText() emits nothing if the text is the same, and enable() has to
        // run either way. Focus comes after it, since a disabled field cannot take focus.
        connect(m_change, &QPushButton::clicked, this, [this](bool open) {
            if (!open)
                m_master->edit->setText(m_kept);
            take();
            open ? m_master->setFocus() : void();
        });
        // clicked comes from the user only, whereas toggled would also answer the setChecked()
        // calls inside take() and call it again.
        for (QCheckBox *box : {m_share, m_useGuest, m_useCommerce})
            connect(box, &QCheckBox::clicked, this, &TPasswordPage::take);
        for (TPasswordField *field : {m_master, m_guest, m_commerce})
            connect(field->edit, &QLineEdit::textChanged, this, &TPasswordPage::take);
    }

    void Reload() override
    {
        // A different sent password means that the change has gone through, so the new one becomes
        // the value Cancel returns to and the button is released.
        if (m_kept != m_site.SentMaster()) {
            m_kept = m_site.SentMaster();
            m_change->setChecked(false);
        }
        m_change->setVisible(m_site.IsActivated());
        // The plan page may have removed or restored this password in the meantime, so the box
        // follows the setting. A box ticked with nothing typed is unticked here too.
        m_useCommerce->setChecked(!m_site.edited.commercePassword.isEmpty());
        enable();
    }

    bool IsComplete() const override
    {
        // A ticked box promises a password, so an empty field behind it holds back the Next
        // button.
        const auto lacks = [](const QCheckBox *box, const TPasswordField *field) { return box->isChecked() && field->edit->text().isEmpty(); };
        return !m_site.edited.master.trimmed().isEmpty() && !lacks(m_useGuest, m_guest) && !lacks(m_useCommerce, m_commerce);
    }

private:
    // Before activation the master field is open without pressing Change. The eCommerce box needs
    // both sharing and the eCommerce plan, and each password field follows its own box.
    void enable()
    {
        m_change->setText(m_change->isChecked() ? tr("Cancel") : tr("Change"));
        m_master->Open(m_change->isChecked() || !m_site.IsActivated());
        m_useGuest->setEnabled(m_share->isChecked());
        m_useCommerce->setEnabled(m_share->isChecked() && m_site.edited.plan == CommercePlan);
        m_guest->Open(m_useGuest->isChecked());
        m_commerce->Open(m_useCommerce->isChecked());
    }

    void take()
    {
        // Has to come first, as the passwords below are read according to these boxes. With
        // sharing switched off both are unticked and both passwords are stored empty, but the
        // typed text stays in the disabled fields and counts again once the box is ticked.
        for (QCheckBox *box : {m_useGuest, m_useCommerce})
            box->setChecked(box->isChecked() && m_share->isChecked());
        TSettings &settings = m_site.edited;
        settings.master = m_master->edit->text();
        settings.shared = m_share->isChecked();
        settings.guestPassword = m_useGuest->isChecked() ? m_guest->edit->text() : QString();
        settings.commercePassword = m_useCommerce->isChecked() ? m_commerce->edit->text() : QString();
        enable();
        m_wizard.Changed();
    }

    QString m_kept = m_site.SentMaster();
    TPasswordField *m_master = new TPasswordField("edNewMaster");
    QPushButton *m_change = named("btnChangeMaster", button({}));
    QCheckBox *m_share = named("cbShare", new QCheckBox(tr("&Share statistics for this website")));
    QCheckBox *m_useGuest = named("cbGuestPass", new QCheckBox(tr("&Guest password")));
    TPasswordField *m_guest = new TPasswordField("edGuestPass");
    QCheckBox *m_useCommerce = named("cbCommercePass", new QCheckBox(tr("&eCommerce password")));
    TPasswordField *m_commerce = new TPasswordField("edCommercePass");
};

// Shows help texts on tracking beyond plain pages, and ready-made download code with the site's id
// filled in.
class TCustomTrackingPage : public TWizardPage
{
public:
    explicit TCustomTrackingPage(IWizard &wizard) : TWizardPage(wizard)
    {
        const auto example = [] { core::Host()->openHelp(20006); };
        // Elements of a braced list are evaluated from left to right, so the snippets enter
        // m_snippets as HTTP, FTP, HTTPS. Reload() fills them by position and depends on that
        // order.
        m_sheets = secondTabs({
            {tr("Downloads"), column({grow(advice("downtrack")), form({snippet("HTTP"), snippet("FTP"), snippet("HTTPS")})})},
            {tr("Ad campaigns"), column({advice("campaigns")})},
            {tr("DynaTracking"), column({grow(advice("dynatrack")), row({button(tr("View PHP-based example"), example), stretch})})},
            {tr("Load balancing"), column({advice("loadbalancing")})},
        });
        setLayout(column({m_sheets}));
    }

    void Reload() override
    {
        const TScripts &scripts = m_site.scripts;
        // Each code is a copy, so replacing the placeholder leaves the template in m_site.scripts
        // intact for the next call.
        for (qsizetype index = 0; QString code : {scripts.downloadHttp, scripts.downloadFtp, scripts.downloadHttps}) {
            m_snippets[index]->setText(code.replace("$SITE_ID$", QString::number(m_site.Id())));
            // Moves the cursor to the start, so that a long code shows its beginning instead of
            // its end.
            m_snippets[index++]->home(false);
        }
        m_sheets->setCurrentIndex(0);
    }

private:
    static QWidget *advice(const QString &name)
    {
        auto *view = new zqHtmlPreview::HtmlView;
        // Without the file the view simply stays empty.
        if (const QString file = platform::programFile("Templates/kernel/hwct_" + name + ".htm"); QFileInfo::exists(file))
            view->LoadFromFile(file);
        return view;
    }

    FormLine snippet(const QString &scheme)
    {
        QLineEdit *code = m_snippets.emplace_back(new QLineEdit);
        code->setObjectName("edDownload" + scheme);
        code->setAccessibleName(scheme);
        code->setReadOnly(true);
        // The text is read when the button is pressed, so what gets copied is the code with the id
        // that Reload() put in.
        return {scheme + u':', row({grow(code), button(tr("Copy to clipboard"), [code] { QGuiApplication::clipboard()->setText(code->text()); })})};
    }

    QList<QLineEdit *> m_snippets;
    QTabWidget *m_sheets;
};

class TAdvancedPage : public TWizardPage
{
public:
    explicit TAdvancedPage(IWizard &wizard) : TWizardPage(wizard)
    {
        const core::ISiteGeneric &project = *m_site.setup.project;
        QLabel *reset = text({});
        // The site description is free text and could contain markup, which a label would
        // otherwise interpret.
        reset->setTextFormat(Qt::PlainText);
        // Both values go into one arg() call, so a "%2" inside the description is not mistaken for
        // the second placeholder.
        reset->setText(tr("If for some reason you want to reset statistics for \r\n%1 (%2) \r\nand start analyzing your traffic from the word go, press "
                          "Reset stats and confirm your decision.").arg(project.GetDescription(), platform::readableUrl(project.GetUrl())));
        QPushButton *path = named("btnJSLocation", button(tr("Path to sorvane.js"), [this] { editLocation(); }));
        for (QPushButton *each : {m_masks, path, m_reset})
            each->setMinimumWidth(160);
        setLayout(column({
            group(tr("URL Masks and Rules"), row({grow(text(tr("Tell which addresses belong to this website: its other domains, for example."))), m_masks})),
            group(tr("External script"), row({grow(text(tr("Tracked pages load sorvane.js from the root of your website, unless you name another place."))), path})),
            group(tr("Reset statistics"), row({grow(reset), m_reset})),
            stretch}, 12));
    }

    void Reload() override
    {
        // Both commands work on data of an active service and belong to the owner. The button for
        // the script path is not governed here.
        for (QPushButton *each : {m_masks, m_reset})
            each->setEnabled(m_site.IsActivated() && !m_site.setup.viewer);
    }

private:
    // Edits the address masks and sends them at once. If sending fails, the edited list is kept in
    // m_unsent and offered again next time instead of the stored one, so the work is not lost.
    void editMasks()
    {
        const QList<TUrlMask> shown = m_unsent.isEmpty() ? LoadURLMasks(m_site.setup.database, m_site.Id()) : m_unsent;
        const auto masks = EditURLMasks(shown, m_site.setup.project->GetUrl(), !m_unsent.isEmpty());
        // Remembered before sending, and cleared only after Run() reports success. Cancelling the
        // editor empties it as well, so the next opening loads the stored masks again.
        m_unsent = masks.value_or(QList<TUrlMask>());
        if (masks && m_wizard.Run([&] { m_site.Send("set_urls /POST", MaskParams(*masks), tr("Saving changes to the Datacenter.")); }))
            m_unsent.clear();
    }

    void editLocation()
    {
        // No value means the user cancelled, and nothing is stored then.
        if (const auto location = EditScriptLocation(m_site.ScriptLocation().folder, m_site.setup.project->GetUrl()))
            m_wizard.Run([&] { m_site.Store("External JS Location", *location); });
    }

    void resetStatistics()
    {
        if (!confirmed(tr("Do you really want to reset your statistics?\r\nAll traffic analysis data collected up to date will be lost")))
            return;
        // The local cache goes first and the request to the service second, both in one Run(), so
        // an error while clearing keeps the request from being sent. Without the plugin there is
        // no cleaner and only the request is made.
        m_wizard.Run([this] {
            const auto tool = core::PluginManager()->ByName("pomvia");
            if (const auto cleaner = query<Pomvia::IStatCacheCleaner>(tool ? tool->CreateExtension(core::IGarbageCollector::iid) : nullptr))
                cleaner->ClearCache(QString::number(m_site.Project()));
            m_site.Send("reset_stats");
        });
    }

    // Masks the user confirmed but the service has not taken yet; lives as long as the page.
    QList<TUrlMask> m_unsent;
    QPushButton *m_masks = named("btnURLMasks", button(tr("URL Masks"), [this] { editMasks(); }));
    QPushButton *m_reset = named("btnResetStats", stopButton(tr("Reset Stats"), [this] { resetStatistics(); }));
};

} // namespace

TWizardPage *PlanPage(IWizard &wizard)
{
    return new TPlanPage(wizard);
}

TWizardPage *PasswordPage(IWizard &wizard)
{
    return new TPasswordPage(wizard);
}

TWizardPage *CustomTrackingPage(IWizard &wizard)
{
    return new TCustomTrackingPage(wizard);
}

TWizardPage *AdvancedPage(IWizard &wizard)
{
    return new TAdvancedPage(wizard);
}

} // namespace Trackwizard
