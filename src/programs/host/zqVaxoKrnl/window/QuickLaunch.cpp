/*
 * Builds a start window over the main one and decides when it comes up by itself. AddQuickLaunch()
 * ties it to the start button, to two commands and to the opening and closing of tool forms;
 * quickLaunch() makes a new window whenever the last one is gone or hidden. The window is left in
 * two ways: choose() accepts, runs what was picked and then asks for the window again, while
 * reject() records that the user closed it. s_state carries that from one window to the next, and
 * ShowQuickLaunchAgain() reads it together with the stored mode.
 */
#include "zqVaxoKrnl/window/QuickLaunch.h"
#include "core/Corebase.h"
#include "core/Corethreads.h"
#include "platform/objects/Text.h"
#include "platform/system/Registry.h"
#include "platform/system/Remember.h"
#include "zqBase/OnlineService.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/tools/ProjectSelector.h"
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include "zqVaxoKrnl/window/Borderless.h"
#include "zqVaxoKrnl/window/Menus.h"
#include "zqVaxoKrnl/window/TaskBar.h"
#include "zqVaxoKrnl/window/Tray.h"
#include <QApplication>
#include <QEnterEvent>
#include <QGridLayout>
#include <QLabel>
#include <QMenu>
#include <QPointer>
#include <QStyle>

using namespace zqStSkinCtrls;

namespace zqVaxoKrnl {

// Projects whose STAT_ACTIVATED has this value do not count as the user's own when the first focus
// is chosen.
constexpr int DemoProject = 4;

// Outlives the window. Only Shown lets it open by itself, and it is the starting value, so the
// first opening needs no click. ClosedByUser lasts until quickLaunch() opens the window again;
// ToolOpened goes back to Shown when the last tool form is gone.
static enum { Shown, ClosedByUser, ToolOpened } s_state = Shown;

bool QuickLaunchMode()
{
    return platform::Registry::value(UiKey(), "QuickLaunchMode", true).toBool();
}

// Not modal: what the user does in the main window closes it, as Escape does, and then does its work.
class TfrmQuickLaunch : public TBorderless
{
public:
    explicit TfrmQuickLaunch(QWidget *parent);
    ~TfrmQuickLaunch() override;
    void reject() override;

protected:
    bool eventFilter(QObject *object, QEvent *event) override;

private:
    QToolButton *button(const QIcon &picture, const QString &text, const QString &title, const QString &hint,
                        std::function<void()> choice);
    void follow(QWidget *button, QEvent *event); // tells what the one under the mouse is for
    void addCommand(QGridLayout &grid, int row, int column, const char *name, const QString &title, const QString &hint = {});
    void addTools(QGridLayout &grid);
    void choose(std::function<void()> chosen);
    void showHint(const QString &title, const QString &text);

    QLabel *m_hint = new QLabel;
};

TfrmQuickLaunch::TfrmQuickLaunch(QWidget *parent) : TBorderless(parent)
{
    setWindowFlag(Qt::Tool); // so the main window's shortcuts work
    // Each opening builds a new window, so icons, hints and enabled states are read afresh from
    // the commands.
    setAttribute(Qt::WA_DeleteOnClose);
    // On the application, the filter sees the events of the main window as well as those of the
    // buttons here. Qt takes it off when this object is destroyed.
    qApp->installEventFilter(this);
    setWindowTitle(tr("Quick Launch"));
    setProperty("skin", "white panel");
    setProperty("helpContext", 20200);
    setMinimumSize(740, 460);

    auto *title = new QLabel(tr("Sorvane"));
    title->setProperty("style", "dialog_header_text");
    // Both variants go through choose(), which leaves s_state at Shown. After "Minimize" the
    // request to show the window again comes to nothing, as quickLaunch() does not open over a
    // hidden main window; once that is back, the window may return.
    auto *quit = IsMinimizeOnClose() ? button({}, tr("Minimize"), tr("Minimize"), tr("Sorvane goes on in the background."), HideToTray)
                                     : button({}, tr("Exit"), tr("Exit Sorvane"), {}, [] { PostAction("acExit"); });
    quit->setObjectName("btHelp");
    quit->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    auto *close = button(style()->standardIcon(QStyle::SP_TitleBarCloseButton), {}, tr("Close Quick Launch"), {}, {});
    close->setObjectName("btClose");
    // Wired to reject() and given no choice of its own: choose() would accept, and the window
    // would come back at once.
    connect(close, &QToolButton::clicked, this, &QDialog::reject);
    auto *head = row({title, stretch, quit, close});
    head->setContentsMargins(16, 12, 12, 8);

    auto *grid = new QGridLayout;
    grid->setContentsMargins(12, 0, 12, 12);
    grid->setSpacing(4);
    // Rows 0 and 1 hold commands, row 2 the line, and the tools follow from row 3, all in the same
    // four columns. A command the form lacks leaves its cell empty.
    addCommand(*grid, 0, 0, "acSiteAdd", tr("Add New Site"),
               tr("Add your website to Sorvane Projects. By doing so, you don't need to type its URL every time you perform a "
                  "new task with "
                  "Sorvane - you will simply select the URL from the list."));
    addCommand(*grid, 1, 0, "acShowRes", tr("Project Manager"),
               tr("Use Project Manager to manage all your Sorvane Projects (websites): add new websites or delete those you no "
                  "longer run, %1and perform other management functions.")
                   .arg(zqBase::HasOnlineService() ? tr("change Pomvia and Monitoring settings, ") : QString()));
    addCommand(*grid, 0, 1, "acDashboard", tr("Dashboard"));
    addCommand(*grid, 1, 1, "acClientMgr", tr("Client Manager"));
    addCommand(*grid, 0, 2, "acViewScheduledTasks", tr("Scheduler"));
    addCommand(*grid, 1, 2, "acOpenJournal", tr("Journal"));
    addCommand(*grid, 0, 3, "acSettings", tr("Settings"),
               tr("Configure the global application settings (Internet connection settings, automatic updates, human emulation "
                  "options, report "
                  "color scheme etc.) as well as some general settings for Sorvane tools."));
    addCommand(*grid, 1, 3, "acAccount", tr("My Account"), tr("Your name, password and services at the online service."));
    auto *line = new QFrame;
    line->setFrameShape(QFrame::HLine);
    grid->addWidget(line, 2, 0, 1, 4);
    addTools(*grid);

    auto *links = new QLabel;
    // The link's address is the command's name, which linkActivated hands back for RunCommand(). A
    // command that the form lacks gets no link.
    for (const auto &[name, text] : {std::pair("acSupportCenter", tr("Support Center")),
                                     std::pair("acTeachMe", tr("Sorvane: Video Tour")), std::pair("acHelpTopics", tr("Help"))}) {
        if (HostForm()->Command(name))
            links->setText(links->text() + QStringLiteral("<p><a href=\"%1\">%2</a></p>").arg(name, text));
    }
    connect(links, &QLabel::linkActivated, this,
            [this](const QString &name) { choose([name] { HostForm()->RunCommand(name); }); });
    m_hint->setWordWrap(true);
    m_hint->setAlignment(Qt::AlignTop);
    auto *strip = row({grow(m_hint), space(24), links});
    strip->setContentsMargins(16, 8, 16, 8); // so that a title and three lines fit
    auto *below = panel(strip, "dialog buttons");
    below->setFixedHeight(93);
    showHint({}, {});

    auto *all = column({head, grid, stretch, below}, 0);
    all->setContentsMargins(1, 1, 1, 1);
    setLayout(all);
    // Item 0 exists even if no command was added, because the line is always in the grid.
    grid->itemAt(0)->widget()->setFocus(); // or Enter would be "Exit"

    // Without a project of one's own there is one thing to do.
    const auto projects = core::SiteManager()->Projects();
    // True for an empty list too, so a user with no projects at all is also led to "Add New Site".
    const bool none = std::all_of(projects.begin(), projects.end(),
                                  [](const auto &project) { return project->Value("STAT_ACTIVATED").toInt() == DemoProject; });
    if (auto *add = findChild<QToolButton *>("acSiteAdd"); add && none)
        add->setFocus(Qt::TabFocusReason);
}

// Dialogs that came up over it belong to those who wait for them, perhaps still after they have closed.
TfrmQuickLaunch::~TfrmQuickLaunch()
{
    // Qt deletes the children with their parent, so child windows move to the main window first.
    // Passing their flags keeps them windows; without these, setParent() would turn them into
    // plain widgets inside it.
    for (QWidget *child : findChildren<QWidget *>(Qt::FindDirectChildrenOnly)) {
        if (child->isWindow())
            child->setParent(parentWidget(), child->windowFlags());
    }
}

// The title and hint are stored as properties, where follow() finds them; they also mark the
// widget as one that has a hint. Without a text the button is a small icon of fixed size,
// otherwise it fills the width of its cell. An empty choice connects nothing and leaves the click
// to the caller.
QToolButton *TfrmQuickLaunch::button(const QIcon &picture, const QString &text, const QString &title, const QString &hint,
                                     std::function<void()> choice)
{
    auto *made = new QToolButton;
    made->setAutoRaise(true);
    made->setSizePolicy(text.isEmpty() ? QSizePolicy::Fixed : QSizePolicy::Expanding, QSizePolicy::Fixed);
    made->setIcon(picture);
    made->setText(text);
    made->setAccessibleName(title);
    made->setToolButtonStyle(text.isEmpty() ? Qt::ToolButtonIconOnly : Qt::ToolButtonTextBesideIcon);
    made->setProperty("title", title);
    made->setProperty("hint", hint);
    if (choice)
        connect(made, &QToolButton::clicked, this, [this, choice] { choose(choice); });
    return made;
}

void TfrmQuickLaunch::addCommand(QGridLayout &grid, int row, int column, const char *name, const QString &title,
                                 const QString &hint)
{
    const QAction *command = HostForm()->Command(name);
    if (!command)
        return;
    // The action's icon and state are copied once, and later changes do not reach the button. The
    // lambda keeps only the pointer to the name, which must therefore outlive the window: pass a
    // string literal.
    auto *made = button(command->icon(), title, title, hint.isEmpty() ? command->toolTip() : hint,
                        [name] { HostForm()->RunCommand(name); });
    made->setObjectName(name);
    made->setEnabled(command->isEnabled());
    grid.addWidget(made, row, column);
}

void TfrmQuickLaunch::addTools(QGridLayout &grid)
{
    // The next free row of each column. The second tool of group 2, for example, goes to row 4,
    // column 1.
    int rows[4] = {3, 3, 3, 3};
    for (const auto &tool : core::PluginManager()->Extensions(core::IPluginForm::iid, core::SortPluginByGroupAndName)) {
        const core::IPluginInfo &info = tool->Info();
        // Groups outside 1 to 4 have no column, and would index past the ends of rows.
        if (info.groupNumber < 1 || info.groupNumber > 4)
            continue;
        auto *made =
            button(info.Image("default"), info.longCaption, info.longCaption, info.hint, [tool] { StartToolWithProject(tool); });
        made->setObjectName(info.name);
        grid.addWidget(made, rows[info.groupNumber - 1]++, info.groupNumber - 1);
    }
    // Equal shares, so a column with few or no tools stays as wide as the others.
    for (int column = 0; column < 4; ++column)
        grid.setColumnStretch(column, 1);
}

// The window closes first and the choice runs later from the queue, so a dialog that it opens does
// not lie over this window. The posted function must not use this object, which may be deleted by
// then. If the choice opened a tool, the last call does nothing.
void TfrmQuickLaunch::choose(std::function<void()> chosen)
{
    accept();
    core::AsyncPost([chosen = std::move(chosen)] {
        chosen();
        ShowQuickLaunchAgain();
    });
}

// Escape, the close button and actions in the main window all end here, but accept() does not.
// That difference is what keeps the window closed after the user has dismissed it.
void TfrmQuickLaunch::reject()
{
    s_state = ClosedByUser;
    TBorderless::reject();
}

// Shortcut is needed beside KeyPress because Qt sends it to the action and not to a widget. Close
// covers the closing of the main window.
static bool isAction(QEvent::Type type)
{
    return type == QEvent::MouseButtonPress || type == QEvent::KeyPress || type == QEvent::Shortcut || type == QEvent::Close;
}

bool TfrmQuickLaunch::eventFilter(QObject *object, QEvent *event)
{
    // Shortcut events go to a QAction, which is no widget, so there the object's parent is
    // compared with the main window instead. Events of other windows, such as a dialog's, close
    // nothing.
    auto *widget = qobject_cast<QWidget *>(object);
    if (widget && widget->window() == this)
        follow(widget, event);
    else if (isVisible() && isAction(event->type()) && (widget ? widget->window() == parent() : object->parent() == parent()))
        reject();
    // The event goes on to its receiver, so the click that closes this window still does its work.
    return false;
}

void TfrmQuickLaunch::follow(QWidget *button, QEvent *event)
{
    // Labels, frames and the window itself come by here too, and have no title.
    if (!button->property("title").isValid())
        return;
    // Qt numbers the mouse 0, Tab 1 and Backtab 2. Focus that comes for later reasons, such as the
    // window becoming active, leaves the hint as it is.
    const bool tabbed = event->type() == QEvent::FocusIn && static_cast<QFocusEvent *>(event)->reason() <= Qt::BacktabFocusReason;
    if (event->type() == QEvent::Enter || tabbed)
        showHint(button->property("title").toString(), button->property("hint").toString());
    else if (event->type() == QEvent::Leave)
        showHint({}, {});
}

void TfrmQuickLaunch::showHint(const QString &title, const QString &text)
{
    // An empty title stands for the general text. The inner call has a title, so it goes no
    // deeper.
    if (title.isEmpty()) {
        return showHint(tr("Sorvane Professional Suite"),
                        tr("Sorvane is the most efficient desktop software for your website optimization for top 10 search "
                           "engine rankings, link "
                           "popularity building, and website traffic and conversion analysis."));
    }
    // The label shows rich text, so both parts are escaped and an & or < appears as typed. Both
    // are filled in by one arg() call, so a %2 inside the title is not replaced.
    m_hint->setText(QStringLiteral("<b>%1</b><br>%2").arg(title.toHtmlEscaped(), text.toHtmlEscaped()));
}

static bool toolsAreOpen()
{
    return !core::PluginFormManager()->Helpers().isEmpty();
}

void ShowQuickLaunchAgain()
{
    // These are the conditions for opening by itself. The start button does not come this way, so
    // it works even after ClosedByUser.
    if (QuickLaunchMode() && s_state == Shown && !toolsAreOpen() && !HostForm()->IsClosing())
        PostAction("acQuickLaunch");
}

static void quickLaunch()
{
    // Tested here as well, because the command can also be started directly. Under a modal dialog
    // the window could not be used.
    if (HostForm()->IsClosing() || HostForm()->isHidden() || HostForm()->isMinimized() || QApplication::activeModalWidget())
        return;
    // The pointer clears itself when the window is deleted. One that is still visible is only
    // brought to the front.
    static QPointer<TfrmQuickLaunch> window;
    if (!window || window->isHidden()) // that one is about to go
        window = new TfrmQuickLaunch(HostForm());
    // Opening it by hand also lifts an earlier ClosedByUser.
    s_state = Shown;
    window->show();
    window->activateWindow();
}

static void showStyle(QToolButton &start)
{
    const bool quick = QuickLaunchMode();
    start.setText(quick ? tr("Quick Launch") : tr("Start"));
    start.setToolTip(quick ? QString() : tr("Click here to begin"));
    // Without a menu a press gives a plain click, which AddQuickLaunch() handles; with one,
    // InstantPopup opens it at once.
    start.setMenu(quick ? nullptr : Menu("miFeatures"));
    start.setPopupMode(quick ? QToolButton::DelayedPopup : QToolButton::InstantPopup);
    // Names the style one would switch to, not the current one. The command must be added before
    // the first call here.
    HostForm()
        ->Command("miToggleQuickLaunch")
        ->setText(quick ? tr("Switch to Classic Style") : tr("Switch to Quick Launch style"));
}

void AddQuickLaunch(THostForm &form, TTaskBar &taskBar)
{
    QToolButton *start = taskBar.StartButton();
    QAction *open = form.AddCommand("acQuickLaunch", {.text = tr("Quick Launch")}, [](const QString &) { quickLaunch(); });
    // The connection stays in both styles, so the mode is read at each click.
    QObject::connect(start, &QToolButton::clicked, open, [open] {
        if (QuickLaunchMode())
            open->trigger();
    });
    form.AddCommand("miToggleQuickLaunch", {}, [start](const QString &) {
        // Stored before the rest, because showStyle() and the click handler read the mode again.
        // The new style then shows itself at once, as a window or as a menu.
        platform::remember(UiKey(), "QuickLaunchMode", !QuickLaunchMode());
        showStyle(*start);
        QuickLaunchMode() ? start->click() : start->showMenu();
    });
    showStyle(*start);

    // Static, so that it outlives this call.
    static core::Subscription windows;
    windows = core::Subscription(core::CHANNEL_CTX_PLUGIN_FORM_UI, [](const auto &, int event, const QVariant &) {
        if (event == core::FormOpened && s_state == Shown)
            s_state = ToolOpened;
        // With two tools open, closing the first ends here. Closing the second turns ToolOpened
        // back into Shown and asks for the window; ClosedByUser stays as it is.
        if (event != core::FormGone || toolsAreOpen())
            return;
        if (s_state == ToolOpened)
            s_state = Shown;
        ShowQuickLaunchAgain();
    });
}

} // namespace zqVaxoKrnl
