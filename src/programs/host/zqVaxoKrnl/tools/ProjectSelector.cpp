/*
 * Finds the project on which a tool is to start, and starts it. StartToolWithProject() lines up
 * the candidates by preference, drops those locked for the tool, and takes the first or proposes
 * it in TfrmSiteSelector. s_proposed brings in a project named through ProposeProject(), and
 * s_selector lets that function reach a dialog already open. Whether the dialog appears is one
 * stored setting, changed by its check box and by the command from AddSelectorSwitch().
 */
#include "zqVaxoKrnl/tools/ProjectSelector.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "Coreforms/DSAMsg.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqVaxoCtrls/uTreeFrame.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/CoreUse.h"
#include "zqVaxoKrnl/Dialogs.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include "zqdlgs/Dialogs.h"
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QMessageBox>
#include <QPointer>

namespace zqVaxoKrnl {

using namespace zqStSkinCtrls;
using core::IPluginHelper, core::ISiteGeneric;

static const QString Selector = "TfrmSiteSelector"; // its name in the registry
// 0 for none. It isn't used up by a start, but holds until the next ProposeProject().
static int s_proposed = 0;

class TfrmSiteSelector : public QDialog
{
public:
    TfrmSiteSelector(const Ref<IPluginHelper> &plugin, const Ref<ISiteGeneric> &demo, const Ref<ISiteGeneric> &last, int proposal);
    int Project() const;
    void Choose(int project);
    void done(int result) override;

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    QRadioButton *addChoice(const char *name, const QString &text, const Ref<ISiteGeneric> &project);
    void update();

    // Either may be null; update() then disables its choice.
    const Ref<ISiteGeneric> m_demo, m_last;
    zqVaxoCtrls::TTreeFrame *m_list;
    QRadioButton *m_demoChoice, *m_lastChoice, *m_listChoice;
    QCheckBox *m_never;
    QDialogButtonBox *m_buttons;
};

// The dialog lives on the stack of StartToolWithProject(); this turns null when it is destroyed.
static QPointer<TfrmSiteSelector> s_selector;

// A "&" in a caption would mark a shortcut key, so "Tom & Co" is passed as "Tom && Co". It is
// doubled after the text has been shortened, so the cut can't split a pair.
TfrmSiteSelector::TfrmSiteSelector(const Ref<IPluginHelper> &plugin, const Ref<ISiteGeneric> &demo, const Ref<ISiteGeneric> &last, int proposal)
    : QDialog(HostForm()), m_demo(demo), m_last(last), m_list(new zqVaxoCtrls::TTreeFrame(plugin, false)),
      m_demoChoice(named("rbDemo", new QRadioButton(tr("&Demo project") + tr(" (an empty example)")))),
      m_lastChoice(named("rbLast", new QRadioButton(tr("&Project last opened:") + ' '
          + (last ? fontMetrics().elidedText(zqVaxoCtrls::ProjectCaptions()[last->GetId()], Qt::ElideRight, 400).replace('&', "&&") : tr("none"))))),
      m_listChoice(named("rbList", new QRadioButton(tr("&Select from list:")))), m_never(named("cbNever", new QCheckBox(tr("Don't show again")))),
      m_buttons(okCancel(this))
{
    s_selector = this;
    setWindowTitle(tr("Project Selector"));
    setProperty("helpContext", 20030);
    const auto projects = core::SiteManager()->Projects();
    QLabel *held = named("lbHeld", text(tr("Projects on which a scheduled task of this tool is at work are not listed."), "hint_text"));
    // The note is shown only if at least one project is locked for this tool.
    held->setHidden(std::ranges::none_of(projects, [&](const auto &project) {
        return zqVaxoCtrls::IsSiteLockedByExtention(project->GetId(), plugin, core::IPluginForm::iid);
    }));
    setLayout(dialogLayout(banner(tr("%1 for...").arg(plugin->Info().longCaption), tr("Choose a project.")),
                           column({m_demoChoice, m_lastChoice, m_listChoice, grow(m_list), held}), {m_never, stretch, m_buttons, HelpButton()}));
    setMinimumSize(440, 364);
    resize(448, 560);
    m_list->SetProject(proposal);
    // Needed before the choice is made, since stands() goes by what is enabled. It also relies on
    // that to use the project without a null check.
    update();
    const auto stands = [proposal](const QRadioButton *choice, const Ref<ISiteGeneric> &project) {
        return choice->isEnabled() && project->GetId() == proposal;
    };
    (stands(m_demoChoice, demo) ? m_demoChoice : stands(m_lastChoice, last) ? m_lastChoice : m_listChoice)->setChecked(true);
    // Once more, as the OK button depends on the checked choice and the toggled signals aren't
    // connected yet.
    update();
    for (const QRadioButton *choice : {m_demoChoice, m_lastChoice, m_listChoice})
        connect(choice, &QRadioButton::toggled, this, [this] { update(); });
    connect(m_list, &zqVaxoCtrls::TTreeFrame::Changed, this, [this] {
        // The list takes over the choice only while the user is working in it. A change that comes
        // with the focus elsewhere leaves the chosen button alone, and only the enabled states are
        // refreshed.
        if (m_list->isAncestorOf(focusWidget()))
            m_listChoice->setChecked(true);
        update();
    });
    connect(m_list, &zqVaxoCtrls::TTreeFrame::Chosen, m_listChoice, [this] { m_listChoice->setChecked(true); });
    connect(m_list, &zqVaxoCtrls::TTreeFrame::Accepted, this, [this] {
        // Before accept(), so that Project() answers from the list and not from another choice.
        m_listChoice->setChecked(true);
        accept();
    });
}

// Hides QWidget::update() and paints nothing: it brings the choices and OK into line with the
// list. To be called after each change of either.
void TfrmSiteSelector::update()
{
    m_demoChoice->setEnabled(m_demo && m_list->Lists(m_demo->GetId()));
    m_lastChoice->setEnabled(m_last && m_list->Lists(m_last->GetId()));
    m_buttons->button(QDialogButtonBox::Ok)->setEnabled(Project() > 0);
}

// A choice can stay checked after update() has disabled it, when the list no longer has its
// project. The answer is then 0, as for a missing project, and OK is disabled.
int TfrmSiteSelector::Project() const
{
    if (m_listChoice->isChecked())
        return m_list->Project();
    const QRadioButton *choice = m_demoChoice->isChecked() ? m_demoChoice : m_lastChoice;
    const auto &project = m_demoChoice->isChecked() ? m_demo : m_last;
    return choice->isEnabled() && project ? project->GetId() : 0;
}

void TfrmSiteSelector::Choose(int project)
{
    // Without this, a project that the list doesn't show would be selected there.
    if (!m_list->Lists(project)) // the user has searched for another
        return;
    m_list->SetProject(project);
    m_listChoice->setChecked(true);
    // So that Enter takes the proposed project at once.
    m_buttons->button(QDialogButtonBox::Ok)->setFocus();
}

void TfrmSiteSelector::done(int result)
{
    // accept() and reject() both end here, and only OK stores the wish: a cancelled dialog appears
    // again. The command's check mark is cleared with it, so that both show the same.
    if (result == Accepted && m_never->isChecked()) {
        Coreforms::DSAIdentsSetState(Selector, false);
        HostForm()->Command("miShowSiteSel")->setChecked(false);
    }
    QDialog::done(result);
}

// Who types a project's name at once looks for it. Unheard, it would be followed by Enter, which opens another one.
void TfrmSiteSelector::keyPressEvent(QKeyEvent *event)
{
    const QString typed = event->text();
    // Enter, Esc and a space go to QDialog, and so do keys with Ctrl or Alt; thus closing and
    // shortcuts keep working. The check for empty text comes first, as typed[0] needs a character.
    if (typed.trimmed().isEmpty() || !typed[0].isPrint() || event->modifiers() & (Qt::ControlModifier | Qt::AltModifier))
        return QDialog::keyPressEvent(event);
    m_list->Search(typed);
}

// The tool's tasks work on every project.
static void showThatAllAreTaken(const Ref<IPluginHelper> &plugin, const Ref<ISiteGeneric> &last)
{
    // Not null here: the one caller has returned before if the tool has no site information.
    const core::PluginSite &site = *plugin->Info().site;
    if (!site.notExistsMsg.isEmpty())
        zqdlgs::ShowHTMLViewer(platform::programFolder(), platform::programFile(site.notExistsMsg), plugin->Info().longCaption,
                               site.notExistsMsgHeader, site.notExistsMsgInfo);
    else
        StartTool(plugin, last); // tells it
}

Ref<ISiteGeneric> ProjectInFront()
{
    // Null if no tool is in front or its window shows no project.
    const auto window = core::PluginFormManager()->FindByWindow(HostForm()->FrontTool());
    return window ? window->GetForm()->GetSite() : nullptr;
}

void StartToolWithProject(const Ref<IPluginHelper> &plugin)
{
    if (HostForm()->IsClosing())
        return;
    const auto &site = plugin->Info().site;
    // A tool that needs no project starts without one, and without a question.
    if (!site || !site->siteDepended)
        return StartTool(plugin, {});
    const auto projects = core::SiteManager()->Projects();
    if (projects.isEmpty()) {
        QMessageBox::information(HostForm(), "Sorvane", tr("You must add a site to your Sorvane Projects to start this task"));
        return HostForm()->RunCommand("acSiteAdd");
    }
    const auto last = core::SiteManager()->ById(ReadToolLastProject({}));
    const auto isDemo = [](const auto &project) { return project->Value("STAT_ACTIVATED").toInt() == 4; }; // the service may add its own
    // In order of preference: the proposed project, the one in front, the last one, then the rest.
    // Repeated ones do no harm, as only the first is used; an id without a project gives null and
    // is dropped below.
    auto wanted = QList{core::SiteManager()->ById(s_proposed), ProjectInFront(), last} + projects;
    wanted.removeIf([&](const auto &project) { // where the tool has a window, that comes forward
        return !project || zqVaxoCtrls::IsSiteLockedByExtention(project->GetId(), plugin, core::IPluginForm::iid);
    });
    // There is at least one project, so an empty list means that each is locked for this tool.
    if (wanted.isEmpty())
        return showThatAllAreTaken(plugin, last ? last : projects.last());
    // Stable, so the preference survives within both groups: demo, A, B becomes A, B, demo, and A
    // is proposed. A demo project comes first only if nothing else is left.
    std::stable_partition(wanted.begin(), wanted.end(), std::not_fn(isDemo)); // which is for those who have nothing else
    auto proposal = wanted.first();
    const auto demo = std::find_if(projects.begin(), projects.end(), isDemo);
    // With one project, or with the selector switched off, the first candidate is taken unasked.
    if (projects.size() > 1 && Coreforms::DSAIdentsGetState(Selector)) {
        // The demo is sought among all projects, also the locked ones; the dialog disables it if
        // its list doesn't have it.
        TfrmSiteSelector selector(plugin, demo == projects.end() ? nullptr : *demo, last, proposal->GetId());
        if (!selector.exec())
            return;
        // Looked up by the chosen number, which is above 0 because OK is disabled otherwise.
        proposal = core::SiteManager()->ById(selector.Project());
    }
    StartTool(plugin, proposal);
}

void ProposeProject(int project)
{
    s_proposed = project;
    // Queued, so the choice is made when control is back in the event loop. If the dialog is
    // destroyed before that, Qt drops the call. 0 only clears the proposal.
    if (project && s_selector) // whose list hears of a new one first
        QMetaObject::invokeMethod(s_selector, [project] { s_selector->Choose(project); }, Qt::QueuedConnection);
}

void AddSelectorSwitch(THostForm &form)
{
    QAction *shown = form.AddCommand("miShowSiteSel", {.text = tr("Project selector on tool start")}, [](const QString &) {});
    shown->setCheckable(true);
    // Set before the signal is connected, so that showing the stored state doesn't write it again.
    shown->setChecked(Coreforms::DSAIdentsGetState(Selector));
    QObject::connect(shown, &QAction::toggled, &form, [](bool on) { Coreforms::DSAIdentsSetState(Selector, on); });
}

} // namespace zqVaxoKrnl
