/*
 * Remembers which tools had windows, and on which projects, and opens them again later.
 * SaveLastSession() writes a "name=project" entry for each window, and the front one once more by
 * itself; lastTools() turns the entries back into plugins and projects. CheckResumeLastSession()
 * only posts the action, ResumeLastSession() does the asking and opening, and ReopenClosedTools()
 * opens from the same list without a question. They share s_wasOffered, which decides whether an
 * empty list may replace the stored one.
 */
#include "zqVaxoKrnl/tools/LastSession.h"
#include "Coreforms/DSAMsg.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/online/OnlineSession.h"
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include <QAbstractButton>
#include <QDialog>
#include <QListWidget>
#include <QRegularExpression>

using namespace zqStSkinCtrls;

namespace zqVaxoKrnl {

static const QString Dialog = QStringLiteral("confirmation_last_session");
static bool s_wasOffered = false; // else a log-out before the question, or while it waits, would forget those tools

static Ref<core::IDbParams> storage()
{
    return core::Storage()->Section("KERNEL");
}

void SaveLastSession()
{
    if (WithoutTools()) // the next full start offers the tools again
        return;
    QString session, front;
    for (const auto &window : core::PluginFormManager()->Helpers()) {
        const auto project = window->GetLock() ? window->GetLock()->GetSite() : nullptr;
        // -1 stands for no project, as it does in windowOf(), so a tool without one is written as
        // "name=-1".
        const QString tool = QStringLiteral("%1=%2").arg(window->GetForm()->GetPluginHelper()->Info().name).arg(project ? project->GetId() : -1);
        session += "\r\n" + tool;
        if (window->GetButton() && window->GetButton()->isChecked())
            front = tool;
    }
    // With no window open, the stored list is overwritten only if its tools have had their turn;
    // otherwise it is kept for the next start.
    if (session.isEmpty() && !s_wasOffered)
        return;
    storage()->Write("Last Session", session);
    storage()->Write("Last Tool", front);
}

bool CheckResumeLastSession()
{
    if (WithoutTools())
        return false;
    // Nothing to restore, or restoring switched off, counts as offered: a later save may then
    // store an empty list.
    s_wasOffered = !storage()->Read("Resume Last Session", true).toBool() || storage()->Read("Last Session", QString()).toString().isEmpty();
    if (!s_wasOffered)
        PostAction("acResumeLastSession");
    return !s_wasOffered;
}

struct Tool
{
    Ref<core::IPluginHelper> plugin;
    Ref<core::ISiteGeneric> project;
    bool inFront;

    QString caption() const
    {
        const QString &name = plugin->Info().shortCaption;
        return project ? name + " :: " + zqVaxoCtrls::ProjectCaptions()[project->GetId()] : name;
    }
};

static QList<Tool> lastTools()
{
    // Each entry is saved with a line break before it, so the text begins with a separator;
    // SkipEmptyParts drops the empty piece.
    static const QRegularExpression between("[,\\s]+");
    const QString front = storage()->Read("Last Tool", QString()).toString();
    QList<Tool> tools;
    for (const QString &entry : storage()->Read("Last Session", QString()).toString().split(between, Qt::SkipEmptyParts)) {
        const auto plugin = core::PluginManager()->ByName(entry.section(u'=', 0, 0));
        const bool isHidden = plugin == core::PluginManager()->ByName("journal") && !HostForm()->Command("acOpenJournal"); // it is damaged
        if (!plugin || isHidden || !plugin->HasExtension(core::IPluginForm::iid))
            continue;
        const auto project = core::SiteManager()->ById(entry.section(u'=', 1).toInt());
        // The front tool is found by comparing whole entries, name and project, as
        // SaveLastSession() wrote both from the same string. If its entry is dropped here, no tool
        // is marked.
        if (const auto &site = plugin->Info().site; project || !site || !site->siteDepended) // else it has been deleted since
            tools.append({plugin, project, entry == front});
    }
    return tools;
}

static Ref<core::IPluginFormHelper> windowOf(const Tool &tool)
{
    return core::PluginFormManager()->FindByProjectAndPlugin(tool.project ? tool.project->GetId() : -1, tool.plugin);
}

static void open(const QList<Tool> &tools)
{
    for (const Tool &tool : tools) {
        // Caught for each tool, so that one that fails doesn't keep the rest from opening.
        try {
            StartTool(tool.plugin, tool.project);
        } catch (const Exception &error) {
            AppException(error);
        }
    }
    // A second pass, so that the front tool is activated after all have been started. If it failed
    // to open, windowOf() finds nothing and the order stays as it is.
    for (const Tool &tool : tools) {
        if (const auto window = tool.inFront ? windowOf(tool) : nullptr)
            core::PluginFormManager()->ActivateForm(window->GetForm()->GetWindow());
    }
}

class TfrmLastSessionCfm : public QDialog
{
public:
    // Apart from QDialog's own results, 0 and 1, so that exec() can tell the third button from
    // "No".
    enum { Never = 1000 };

    TfrmLastSessionCfm(const QList<Tool> &tools, QWidget *parent) : QDialog(parent)
    {
        setWindowTitle(tr("Confirmation"));
        setProperty("helpContext", 20201);
        setMinimumSize(380, 240);
        // Room for 3 to 12 rows: 5 tools give a height of 324, and 20 tools stop at 492 and
        // scroll.
        resize(488, 204 + 24 * std::clamp(int(tools.size()), 3, 12));
        // The rows are added in the order of the tools, as isChosen() takes a tool's index for its
        // row.
        for (const Tool &tool : tools)
            (new QListWidgetItem(tool.plugin->Info().Image("default"), tool.caption(), m_tools))->setCheckState(Qt::Checked);
        auto *question = new QLabel;
        question->setPixmap(zqStSkins::icon("main/large/question").pixmap(32));
        question->setAlignment(Qt::AlignTop);
        auto *yes = named("btYes", button(tr("Yes"), [this] { accept(); })), *no = named("btNo", button(tr("No"), [this] { reject(); }));
        auto *never = named("btNever", button(tr("Never restore"), [this] { done(Never); }));
        // "Always" and "never" exclude each other.
        connect(m_always, &QCheckBox::toggled, never, &QWidget::setDisabled);
        setLayout(dialogLayout(nullptr, row({question, space(8), grow(column({
            text(tr("Do you want to restore tools that were open on last exit?"), "bold"),
            text(tr("Some tools were open when you last left Sorvane.\r\nYou can select the tools that you want to restore:")),
            grow(m_tools), m_always}))}), {stretch, yes, no, never}));
        yes->setDefault(true);
    }

    bool isChosen(int tool) const { return m_tools->item(tool)->checkState() == Qt::Checked; }
    bool always() const { return m_always->isChecked(); }

private:
    QListWidget *const m_tools = named("clBox", new QListWidget);
    QCheckBox *const m_always = named("cbAuto", new QCheckBox(tr("Always restore tools without asking me")));
};

bool ResumeLastSession()
{
    s_wasOffered = true;
    QList<Tool> tools = lastTools();
    if (tools.isEmpty())
        return false;
    const bool asks = Coreforms::DSAIdentsGetState(Dialog);
    if (asks) {
        TfrmLastSessionCfm dialog(tools, HostForm());
        const int result = dialog.exec();
        // If the program is ending while the question is open, the answer wasn't the user's. The
        // flag is taken back, so that SaveLastSession() with no windows leaves the stored tools
        // alone.
        s_wasOffered = !platform::isEnding();
        if (result == TfrmLastSessionCfm::Never)
            storage()->Write("Resume Last Session", false);
        // True after a refusal too, because the result tells that the user was asked, not that
        // tools were opened.
        if (result != QDialog::Accepted)
            return true;
        // False switches the question off: from the next time on, all the stored tools open
        // without it.
        Coreforms::DSAIdentsSetState(Dialog, !dialog.always());
        // Backwards, since a removal shifts only the later tools, whose rows have been read
        // already. Forwards, the indexes would no longer fit the rows.
        for (int i = int(tools.size()) - 1; i >= 0; --i) {
            if (!dialog.isChosen(i))
                tools.removeAt(i);
        }
    }
    open(tools);
    return asks;
}

void ReopenClosedTools()
{
    const QList<Tool> tools = WithoutTools() ? QList<Tool>() : lastTools();
    // If each tool still has its window, nothing is touched, and the window in front stays there.
    if (std::ranges::any_of(tools, std::not_fn(windowOf)))
        open(tools);
}

} // namespace zqVaxoKrnl
