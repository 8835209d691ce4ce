#include "zqVaxoKrnl/Main.h"
#include "Coreforms/Plugformbase.h"
#include "platform/Text.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoKrnl/Bars.h"
#include "zqVaxoKrnl/Menus.h"
#include "zqVaxoKrnl/PlugFormMgr.h"
#include "zqVaxoKrnl/ProjectCommands.h"
#include "zqVaxoKrnl/TaskBar.h"
#include "zqVaxoKrnl/ToolWindows.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QMdiArea>
#include <QChildEvent>
#include <QHBoxLayout>
#include <QMenuBar>

namespace zqVaxoKrnl {

static THostForm *s_form;

// Where the tools' project boxes put themselves.
class ProjectPlace : public QWidget
{
public:
    ProjectPlace()
    {
        setFixedWidth(320);
        (new QHBoxLayout(this))->setContentsMargins({});
        zqVaxoUtils::ProjectBoxPlacement() = this;
    }
    ~ProjectPlace() override { zqVaxoUtils::ProjectBoxPlacement() = nullptr; }

protected:
    void childEvent(QChildEvent *event) override
    {
        if (auto *box = qobject_cast<QWidget *>(event->child()); box && event->added())
            layout()->addWidget(box);
    }
};

THostForm *HostForm()
{
    return s_form;
}

THostForm::THostForm() : m_area(new QMdiArea)
{
    s_form = this;
    zqVaxoUtils::MainFormHandle() = platform::handleOf(this);
    setWindowTitle("Sorvane");
    setWindowIcon(zqStSkins::icon("main/program"));
    setMinimumSize(250, 150);
    resize(800, 600);
    setCentralWidget(m_area);
    Coreforms::SetWindowArea(m_area);

    RegisterFormManager();
    m_taskBar = new TTaskBar;
    m_tools = new TToolWindows(*this, *m_taskBar);
    m_tools->AddCommands();
    AddCommand("acExit", {.text = tr("&Exit"), .hint = tr("Exit Sorvane")}, [this](const QString &) { close(); });
    AddProjectCommands(*this);
    BuildMenus(*this);
    buildBars();
    UpdateCommands();
}

void THostForm::buildBars()
{
    const auto add = [this](TBar *bar, const char *name) {
        bar->setObjectName(name);
        addToolBar(bar);
        return bar;
    };
    m_wizards = add(new TBar(tr("Wizards")), "MainToolBar");
    FillBar(*m_wizards, *this);
    m_wizards->addWidget(new ProjectPlace);
    m_help = add(new TBar(tr("Help"), TBar::ImageOnly), "HelpToolbar");
    auto *space = new QWidget;
    space->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_help->addWidget(space);
    FillBar(*m_help, *this);
    addToolBarBreak();
    m_features = add(new TBar(tr("Features")), "PluginsBar");
    const auto features = m_tools->Features();
    m_features->addActions(features);
    menuBar()->findChild<QMenu *>("miFeatures")->addActions(features);
    addToolBar(Qt::BottomToolBarArea, m_taskBar);
}

void THostForm::fitBars()
{
    m_help->Fit(width());
    m_wizards->Fit(width() - m_help->WidthWithTexts());
    m_features->Fit(width());
}

void THostForm::resizeEvent(QResizeEvent *event)
{
    QMainWindow::resizeEvent(event);
    fitBars();
}

THostForm::~THostForm()
{
    UnregisterFormManager();
    Coreforms::SetWindowArea(nullptr);
    zqVaxoUtils::MainFormHandle() = 0;
    s_form = nullptr;
}

QAction *THostForm::AddCommand(const QString &name, const TCommand &command, CommandHandler handler)
{
    auto *action = new QAction(command.text, this);
    action->setObjectName(name);
    action->setToolTip(command.hint.isEmpty() ? QString(command.text).remove(u'&') : command.hint);
    action->setShortcut(command.shortcut);
    if (!command.picture.isEmpty())
        action->setIcon(zqStSkins::icon(command.picture));
    addAction(action); // so its shortcut works without a menu
    m_commands.insert(action, {command.enabled, handler});
    connect(action, &QAction::triggered, this, [handler] { handler({}); });
    return action;
}

QAction *THostForm::Command(const QString &name) const
{
    return findChild<QAction *>(name, Qt::FindDirectChildrenOnly);
}

void THostForm::RunCommand(const QString &name, const QString &parameter)
{
    UpdateCommands();
    if (const QAction *command = Command(name); command && command->isEnabled())
        m_commands[command].handler(parameter);
}

void THostForm::UpdateCommands()
{
    for (QAction *action : actions()) {
        if (const auto &enabled = m_commands[action].enabled)
            action->setEnabled(enabled());
    }
}

} // namespace zqVaxoKrnl

#include "moc_Main.cpp"
