#include "zqVaxoKrnl/HostMessages.h"
#include "core/Coreinst.h"
#include "framework/contracts/SendManager.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqBase/OnlineService.h"
#include "zqVaxoKrnl/AsyncActions.h"
#include "zqVaxoKrnl/Help.h"
#include "zqVaxoKrnl/Main.h"
#include "zqVaxoKrnl/ToolWindows.h"
#include "zqVaxoKrnl/Tray.h"
#include "zqVaxoKrnl/uProjectsMgr.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqFileUtils/uFilesUtils.h"
#include <QApplication>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMessageBox>
#include <QTimer>
#include <QUrlQuery>

using namespace std::chrono_literals;

namespace zqVaxoKrnl {

static const char *const reportCommands[] = {"acPrint", "acPrintPreview", "acExport", "acMailTo", "acPublish"};

static QWidget *frontTool(const THostForm &form)
{
    const auto *place = form.WindowArea()->currentSubWindow();
    return place && place->isVisible() ? place->widget() : nullptr;
}

static void enableReportActions(const THostForm &form, int action, int bits)
{
    if (action >= 1 && action <= 5)
        return form.Command(reportCommands[action - 1])->setEnabled(bits & 0xFF);
    if (action != -1)
        return;
    if (bits == -1) {
        const QWidget *tool = frontTool(form);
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
                if (const QWidget *tool = frontTool(form))
                    platform::postMessage(platform::handleOf(tool), WM_REPORTCOMMAND, i + 1);
            });
        })->setEnabled(false);
    }
    form.Command("acPublish")->setVisible(zqBase::HasOnlineService());
}

// The numbers of a message box, as callers and callbacks know them.
static void showMessage(const std::unique_ptr<zqVaxoUtils::TMsgRec> &message, const THostForm &form)
{
    if (!message)
        return;
    constexpr auto icons = std::array{QMessageBox::NoIcon, QMessageBox::Critical, QMessageBox::Question, QMessageBox::Warning,
                                       QMessageBox::Information};
    const auto icon = icons[std::min(message->flags >> 4 & 0xF, 4)];
    if (!form.isVisible())
        return ShowBalloon(message->caption, message->text, icon);
    const QMap<QMessageBox::StandardButton, int> results{{QMessageBox::Ok, 1}, {QMessageBox::Cancel, 2}, {QMessageBox::Abort, 3},
                                                         {QMessageBox::Retry, 4}, {QMessageBox::Ignore, 5}, {QMessageBox::Yes, 6},
                                                         {QMessageBox::No, 7}};
    const QMessageBox::StandardButtons buttons[] = {
        QMessageBox::Ok,
        QMessageBox::Ok | QMessageBox::Cancel,
        QMessageBox::Abort | QMessageBox::Retry | QMessageBox::Ignore,
        QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
        QMessageBox::Yes | QMessageBox::No,
        QMessageBox::Retry | QMessageBox::Cancel,
    };
    QMessageBox box(icon, message->caption, message->text, buttons[std::min(message->flags & 0xF, 5)],
                    QApplication::activeWindow());
    const int result = results.value(QMessageBox::StandardButton(box.exec()));
    if (message->callback)
        message->callback(result, message->data);
}

static void setUpService(int service, int project)
{
    const QMap<int, QString> commands{{1001, "acStatWizard"}, {1002, "acMonitor"}, {1003, "acGAnalytics"}};
    if (!commands.contains(service) || project <= 0)
        return;
    if (HostForm()->Command(commands[service]))
        PostAction(commands[service], QString::number(project));
    else
        QMessageBox::information(QApplication::activeWindow(), tr("Information"), tr("The tool that sets this service up is not installed."));
}

void HandleHostMessages(THostForm &form)
{
    constexpr int WM_SERVICEACTION = 3055;
    // Of links: "action://HostForm/acActivateService?site_id=7&cmd=1001"
    form.AddCommand("acActivateService", {}, [](const QString &parameter) {
        const QUrlQuery values(parameter);
        setUpService(values.queryItemValue("cmd").toInt(), values.queryItemValue("site_id").toInt());
    });
    platform::handleMessages(&form, [&form](const platform::Message &message) -> std::optional<qintptr> {
        switch (message.id) {
        case WM_OPENPLUGINFORM: {
            const auto &request = *reinterpret_cast<const OpenWindowRequest *>(message.wParam);
            StartTool(core::PluginManager()->ByName(request.plugin), core::SiteManager()->ById(request.project));
            return 0;
        }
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
        case WM_CURRENTPROJECT:
            return CurrentProject();
        case WM_HELPCONTEXT:
            return OpenHelpContext(int(message.wParam));
        case WM_SERVICEACTION:
            setUpService(int(message.wParam), int(message.lParam));
            return 0;
        case WM_REPORTACTIONS:
            enableReportActions(form, int(message.wParam), int(message.lParam));
            return 0;
        case zqVaxoUtils::WM_SHOWMESSAGE:
            showMessage(std::unique_ptr<zqVaxoUtils::TMsgRec>(reinterpret_cast<zqVaxoUtils::TMsgRec *>(message.wParam)), form);
            return 0;
        case WM_HELPJUMP: {
            const auto *topic = reinterpret_cast<const QString *>(message.lParam);
            return message.wParam && OpenHelp(*reinterpret_cast<const QString *>(message.wParam), topic ? *topic : QString());
        }
        case WM_SHOWSETTINGSASYNC: {
            const std::unique_ptr<QString> page(reinterpret_cast<QString *>(message.lParam));
            return platform::sendMessage(message.window, WM_SHOWSETTINGS, message.wParam, qintptr(page.get()));
        }
        }
        return {};
    });
}

static QString after(const QString &link, const char *prefix)
{
    return link.startsWith(QLatin1String(prefix), Qt::CaseInsensitive) ? link.mid(qsizetype(qstrlen(prefix)), 260) : QString();
}

static void openSettings(const QString &page)
{
    const auto plugin = core::PluginManager()->ByName(page.section(u'/', 0, 0));
    const QString part = page.section(u'/', 1, 1);
    // The plug-in manager keeps its helpers for the whole run.
    platform::postMessage(zqVaxoUtils::MainFormHandle(), WM_SHOWSETTINGSASYNC, qintptr(plugin.get()),
                          part.isEmpty() ? 0 : qintptr(new QString(part)));
}

// Where no request can be sent, the Support Center may have the answer.
static void contactSupport(const QString &word)
{
    const QMap<QString, sendmgr::TRequest> requests{{"featurerequest", {sendmgr::FeatureRequest, 0}},
                                                    {"supportrequest", {sendmgr::SupportRequest, sendmgr::log_Kernel}},
                                                    {"problemsreport", {sendmgr::ProblemsReport, sendmgr::AllLogs}}};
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
        openSettings(page);
    else if (const QString word = after(link, "sendmgr://"); !word.isEmpty())
        contactSupport(word);
    else if (!after(link, "http://").isEmpty() || !after(link, "https://").isEmpty())
        zqFileUtils::OpenAssocBrowserNewWindow(link);
}

} // namespace zqVaxoKrnl
