#pragma once
// The main window. Whatever it can do is a command, a QAction with its designed name:
//
//     HostForm()->AddCommand("acSiteAdd", {.text = tr("New site"), .picture = "main/site-new", .shortcut = QKeySequence("Ctrl+N")},
//                            [](const QString &) { addSite(); });
//
// Menus.cpp says by these names what stands in which menu and bar; what nobody has added is left out there. Links and other
// parts run a command by its name, with a text: RunCommand("acZaraziStart", "7").
#include "core/Coreinst.h"
#include "core/Jobs.h"
#include "zqDialogUtils/uSplashFactory.h"
#include <QGuiApplication>
#include <QMainWindow>
#include <QTimer>
#include <atomic>
#include <functional>

class QActionGroup;
class QMdiArea;

namespace Timetabstub {
class IScheduler;
}

namespace zqVaxoKrnl {

class TBar;
class TMessagesLog;
class TOnlineSession;
class TServices;
class TTaskBar;
class TToolWindows;

struct TCommand
{
    QString text{}, hint{};
    QString picture{}; // of the skin: "main/site-new"
    QKeySequence shortcut{};
    std::function<bool()> enabled{}; // asked when a menu opens, another tool comes forward, and by UpdateCommands()
};
using CommandHandler = std::function<void(const QString &parameter)>;

class THostForm : public QMainWindow
{
    Q_OBJECT
public:
    THostForm();
    ~THostForm() override; // closes for good, without asking, what close() hasn't closed

    QAction *AddCommand(const QString &name, const TCommand &command, CommandHandler handler);
    QAction *AddSwitch(const QString &name, const QString &text, bool on = true); // kept from one run to the next
    QAction *Command(const QString &name) const; // none when nobody has added it
    void RunCommand(const QString &name, const QString &parameter = {}); // unless it is disabled
    void UpdateCommands();

    QMdiArea *WindowArea() const { return m_area; }
    QWidget *FrontTool() const; // none while all are put away
    void StartServices(); // in the event loop, since it may ask: once the window is painted, or hidden
    void ResumeScheduler(); // now, or when the closing is called off
    bool IsClosing() const { return m_closeStage != NotClosing; }
    bool HasAgreedToClose() const { return m_closeStage > Confirming; }
    bool MayLogOut(const std::function<bool()> &mayAsk); // false: the user stays, to save something
    bool SessionEnds() const { return m_sessionEnds && IsClosing(); } // the user's on this computer

Q_SIGNALS:
    void Closed(); // for good

protected:
    void resizeEvent(QResizeEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void closeEvent(QCloseEvent *event) override;

private:
    void addCommands();
    void buildBars();
    void addBarSwitch(QToolBar &bar, const char *name);
    void fitBars();
    void restoreLayout();
    void saveLayout();
    void firstPainted();

    // Each step may have to wait: for a tool that ends its work, then for the scheduler's tasks.
    enum CloseStage { NotClosing, Confirming, AskingTools, ToolDeferred, WaitingForScheduler, ReadyToClose };
    bool confirmClosing();
    bool goOnClosing();
    void continueClosing();
    void abortClosing();
    void tellMailing(Timetabstub::IScheduler &running);

    struct Entry
    {
        std::function<bool()> enabled;
        CommandHandler handler;
    };
    QHash<const QAction *, Entry> m_commands;
    QActionGroup *m_whileOpen; // all of them but those that a closing window still offers
    QMdiArea *m_area;
    TMessagesLog *m_log;
    TTaskBar *m_taskBar;
    TToolWindows *m_tools;
    std::unique_ptr<TServices> m_services;
    std::unique_ptr<TOnlineSession> m_online; // none without a service
    TBar *m_wizards, *m_help, *m_features;
    core::Subscription m_schedulerStatus, m_links;
    std::atomic<CloseStage> m_closeStage = NotClosing;
    QTimer m_mailIsSlow;
    std::optional<zqDialogUtils::Splash> m_mailing;
    std::atomic<bool> m_sessionEnds = false;
    bool m_resumeScheduler = false; // when the closing is called off
    bool m_wasPainted = false;
};

class BusyCursor
{
public:
    BusyCursor() { QGuiApplication::setOverrideCursor(Qt::BusyCursor); }
    ~BusyCursor() { QGuiApplication::restoreOverrideCursor(); }
    BusyCursor(const BusyCursor &) = delete;
    BusyCursor &operator=(const BusyCursor &) = delete;
};

constexpr core::JobGroup HostJobs = 1911; // of the program itself, which waits for them at its end

THostForm *HostForm(); // none before it is made and after its end
QString UiKey();       // of the registry: what the user has arranged
bool WithoutTools();   // started with -noplugins

} // namespace zqVaxoKrnl
