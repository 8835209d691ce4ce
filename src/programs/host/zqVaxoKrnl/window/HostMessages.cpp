/*
 * Connects the main window with the tools and with the links in messages. Tools call THost,
 * registered as "host", which answers at once or posts a message or command to the main window;
 * AnswerRequests handles those messages. Texts for the user wait in a list under a mutex and are
 * shown one for each queued call. The report commands go the other way: the window posts the
 * chosen number to the front tool, and the tool's answer decides which of them are enabled.
 */
#include "zqVaxoKrnl/window/HostMessages.h"
#include "core/Corethreads.h"
#include "framework/contracts/Host.h"
#include "framework/contracts/SendManager.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqBase/OnlineService.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/window/Help.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/tools/ToolWindows.h"
#include "zqVaxoKrnl/window/Tray.h"
#include "zqVaxoKrnl/projects/uProjectsMgr.h"
#include "zqVaxoKrnl/window/uSettings.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqFileUtils/uFilesUtils.h"
#include <QApplication>
#include <QMessageBox>
#include <QTimer>
#include <QUrlQuery>

using namespace std::chrono_literals;

namespace zqVaxoKrnl {

// The order is a contract: entry i has the look i in AddReportCommands, goes to the tool as number
// i + 1 and is bit i of the tool's answer.
static const char *const reportCommands[] = {"acPrint", "acPrintPreview", "acExport", "acMailTo", "acPublish"};

// An action from 1 to 5 switches that one command, on if the low byte of bits isn't 0: action 3
// with bits 1 enables acExport. Action -1 sets all five at once, and other numbers change nothing.
static void enableReportActions(const THostForm &form, int action, int bits)
{
    if (action >= 1 && action <= 5)
        return form.Command(reportCommands[action - 1])->setEnabled(bits & 0xFF);
    if (action != -1)
        return;
    // Bits of -1 mean that the front tool is to be asked; without a tool all commands go off. An
    // answer of 5, binary 101, enables acPrint and acExport and disables the rest.
    if (bits == -1) {
        const QWidget *tool = form.FrontTool();
        bits = tool ? int(platform::sendMessage(platform::handleOf(tool), WM_QUERYREPORTACTIONS)) : 0;
    }
    for (int i = 0; i < 5; ++i)
        form.Command(reportCommands[i])->setEnabled(bits >> i & 1);
}

void AddReportCommands(THostForm &form)
{
    const struct { const char *text, *picture; } looks[] = {
        {"Print", "main/edit/print"}, {"Print Preview", "main/edit/preview"},
        {"Export", "main/export"},    {"Mail To...", "main/mail-to"},
        {"Publish...", ""},
    };
    for (int i = 0; i < 5; ++i) {
        form.AddCommand(reportCommands[i], {.text = tr(looks[i].text), .picture = looks[i].picture,
                                              .shortcut = i ? QKeySequence() : QKeySequence(QKeySequence::Print)}, [&form, i](const QString &) {
            // Building a large report takes long: first the window is painted where the menu was.
            QTimer::singleShot(50ms, &form, [&form, i] {
                // The tool is looked up when the timer fires, not at the click, as it may have
                // been closed or changed in between.
                if (const QWidget *tool = form.FrontTool())
                    platform::postMessage(platform::handleOf(tool), WM_REPORTCOMMAND, i + 1);
            });
        })->setEnabled(false);
    }
    form.Command("acPublish")->setVisible(zqBase::HasOnlineService());
}

// One text for the user. If accepted is set, it is run when the user confirms the box with OK.
struct TMsgRec
{
    QString text, caption;
    core::LogKind kind;
    std::function<void()> accepted;
    bool operator==(const TMsgRec &other) const
    {
        // Functions can't be compared, so a message with an action equals no other, and none of
        // these is dropped as a repetition. Without actions, "Disk full" and "disk full" of the
        // same kind and caption are equal.
        return !accepted && !other.accepted && kind == other.kind && text.compare(other.text, Qt::CaseInsensitive) == 0
            && caption.compare(other.caption, Qt::CaseInsensitive) == 0;
    }
};

static void showMessage(const TMsgRec &message)
{
    const auto icon = message.kind == core::LogError ? QMessageBox::Critical : message.kind == core::LogWarning ? QMessageBox::Warning : QMessageBox::Information;
    if (!HostForm()->isVisible())
        return ShowBalloon(message.caption, message.text, icon);
    // Cancel is offered only where there is an action to refuse.
    const auto buttons = message.accepted ? QMessageBox::Ok | QMessageBox::Cancel : QMessageBox::Ok;
    QMessageBox box(icon, message.caption, message.text, buttons, QApplication::activeWindow());
    zqStSkinCtrls::ignoreTyping(&box);
    if (box.exec() == QMessageBox::Ok && message.accepted)
        message.accepted();
}

static void setUpService(core::Service service, int project)
{
    // This map also limits what a link may ask for: its number is cast to Service unchecked, and a
    // value without an entry here is ignored, as is a project of 0 or less.
    const QMap<core::Service, QString> commands{
        {core::Service::Pomvia, "acStatWizard"}, {core::Service::Monitoring, "acMonitor"}, {core::Service::Analytics, "acGAnalytics"}};
    if (!commands.contains(service) || project <= 0)
        return;
    // The command is missing if its tool isn't installed; then the user gets a message instead.
    if (HostForm()->Command(commands[service]))
        PostAction(commands[service], QString::number(project));
    else
        zqVaxoUtils::ShowMessageAsync(tr("The tool that sets this service up is not installed."), tr("Information"), core::LogInformation);
}

// What tools see of the main window. It holds the form by reference, so the form must outlive it.
class THost : public Object<core::IHost>
{
public:
    explicit THost(THostForm &form) : m_form(form) {}

    int currentProject() override
    {
        // The lambda writes to a local variable, so this relies on callMain returning only when
        // the lambda has run.
        int project = 0;
        platform::callMain([&] { project = CurrentProject(); });
        return project;
    }
    void tell(const QString &text, const QString &caption, core::LogKind kind, std::function<void()> accepted) override
    {
        // Guards the test and the append together, or two threads could both add the same text.
        const std::lock_guard lock(m_guard);
        const TMsgRec message{text, caption, kind, std::move(accepted)};
        // Only messages still waiting count as repetitions. Once showNext has taken one out, the
        // same text can be queued again, even while its box is open.
        if (m_waiting.contains(message))
            return;
        m_waiting.append(message);
        // Each appended message queues one showNext, so takeFirst there finds the list filled.
        // Queue a call without a message, or take out a message elsewhere, and that no longer
        // holds.
        core::AsyncPost([host = self<THost>()] { host->showNext(); });
    }

    QWidget *window() override { return &m_form; }
    bool openHelp(const QString &book, const QString &page) override { return OpenHelp(book, page); }
    bool openHelp(int context) override { return OpenHelpContext(context); }
    bool showSettings(const QString &plugin, const QString &page) override { return ShowSettings(plugin, page); }
    void openTool(const QString &plugin, int project) override
    {
        StartTool(core::PluginManager()->ByName(plugin), core::SiteManager()->ById(project));
    }
    void addProject() override { PostAction("acSiteAdd"); }
    void setUp(core::Service service, int project) override { setUpService(service, project); }
    void checkForUpdates() override { post(WM_UPDATECHECK, 1); }

    // The two -1 reach enableReportActions as "all commands" and "ask the front tool".
    void reportCommandsChanged() override { post(WM_REPORTACTIONS, -1, -1); }
    bool sessionEnds() override { return m_form.SessionEnds(); }
    bool isClosing() override { return m_form.HasAgreedToClose(); }
    void toolRefused() override { post(WM_CLOSEABORT); }
    void toolClosed() override { post(WM_CLOSECONTINUE); }

private:
    // The window goes on when the caller has ended.
    void post(HostMessage message, qintptr wParam = 0, qintptr lParam = 0) { platform::postMessage(platform::handleOf(&m_form), message, wParam, lParam); }
    void showNext()
    {
        std::unique_lock lock(m_guard);
        const TMsgRec message = m_waiting.takeFirst();
        // Unlocked before the box opens, because the box runs an event loop of its own: a tell or
        // showNext called from there would wait forever for the mutex.
        lock.unlock();
        // The main window may be gone by the time the queued call runs.
        if (HostForm())
            showMessage(message);
    }

    THostForm &m_form;
    std::mutex m_guard; // of the next one
    QList<TMsgRec> m_waiting;
};

void AnswerRequests(THostForm &form)
{
    core::Core()->Register("host", query<IInterface>(std::make_shared<THost>(form)));
    // The command of links: "action://HostForm/acActivateService?site_id=7&cmd=1001"
    form.AddCommand("acActivateService", {}, [](const QString &parameter) {
        // With "site_id=7&cmd=1001" this gives service 1001 and project 7. A missing or unreadable
        // value becomes 0, and setUpService ignores project 0.
        const QUrlQuery values(parameter);
        setUpService(core::Service(values.queryItemValue("cmd").toInt()), values.queryItemValue("site_id").toInt());
    });
    platform::handleMessages(&form, [&form](const platform::Message &message) -> std::optional<qintptr> {
        switch (message.id) {
        case WM_NEWPROJECT:
            form.RunCommand("acSiteAdd");
            return 0;
        case WM_PROJECTMANAGER:
            form.RunCommand("acShowRes");
            return 0;
        case WM_FORGOTPASSWORD:
            form.RunCommand("acForgotPass");
            return 0;
        case WM_SHOWTIPS:
            ShowTips();
            return 0;
        case WM_SERVICEACTION:
            setUpService(core::Service(message.wParam), int(message.lParam));
            return 0;
        case WM_REPORTACTIONS:
            enableReportActions(form, int(message.wParam), int(message.lParam));
            return 0;
        }
        // An empty result tells a message not listed above from an answered one, which gives 0.
        return {};
    });
}

// What follows the prefix, at most 260 characters; the case of the prefix doesn't matter. An empty
// result means either another prefix or nothing behind it, and OpenHostLink treats both alike.
static QString after(const QString &link, const char *prefix)
{
    return link.startsWith(QLatin1String(prefix), Qt::CaseInsensitive) ? link.mid(qsizetype(qstrlen(prefix)), 260) : QString();
}

// Where no request can be sent, the Support Center may have the answer.
static void contactSupport(const QString &word)
{
    const QMap<QString, sendmgr::TRequest> requests{{"featurerequest", {sendmgr::FeatureRequest, 0}},
                                                    {"supportrequest", {sendmgr::SupportRequest, sendmgr::log_Kernel}},
                                                    {"problemsreport", {sendmgr::ProblemsReport, sendmgr::AllLogs}}};
    // The keys above are in lower case, so "SupportRequest" is found only after toLower.
    const auto request = requests.constFind(word.toLower());
    if (request == requests.constEnd())
        return;
    if (const auto sender = core::manager<sendmgr::ISendManager>("sendmgr"); sender && sender->CanSend())
        sender->SendRequest(*request);
    else
        PostAction("acSupportCenter");
}

void OpenHostLink(const QString &link)
{
    if (const QString action = after(link, "action://HostForm"); action.size() > 1)
        PostAction(action.mid(1).section(u'?', 0, 0), action.section(u'?', 1, 1));
    else if (const QString page = after(link, "settings://"); !page.isEmpty())
        core::AsyncPost([page] { ShowSettings(page.section(u'/', 0, 0), page.section(u'/', 1, 1)); });
    else if (const QString word = after(link, "sendmgr://"); !word.isEmpty())
        contactSupport(word);
    else if (!after(link, "http://").isEmpty() || !after(link, "https://").isEmpty())
        zqFileUtils::OpenAssocBrowserNewWindow(link);
}

} // namespace zqVaxoKrnl
