#pragma once
// Numbers of the messages that reach the main window, its tool windows and their project boxes. Who wants something of the main
// window asks core::Host() (framework/contracts/Host.h).
namespace zqVaxoKrnl {

enum HostMessage {
    // Sent to the main window.
    WM_LOGON = 3004,             // 1: it has logged on
    WM_FORGOTPASSWORD = 3010,    // asks the online service for the account's
    WM_FORGOTMASTER = 3017,      // wParam: a site of the online service, which then mails its master password
    WM_SHOWTIPS = 3024,          // once a run
    WM_INSTALLPENDINGKB = 3025,  // a knowledge base that has been downloaded
    WM_CLOSEABORT = 3027,        // a tool refuses to close: the program stays open
    WM_CLOSECONTINUE = 3028,     // or has closed
    WM_NEWPROJECT = 3032,
    WM_PROJECTMANAGER = 3033,
    WM_REPORTACTIONS = 3039,     // wParam: number of a report command, lParam: 0 or 1; wParam -1, lParam: a bit for each, -1: ask the tool
    WM_UPDATECHECK = 3041,       // wParam 1: the user asks, and is told the result
    WM_SCHEDULERACTIVATE = 3051, // wParam 1: as its settings say; 0: as it was after that
    WM_ISCLOSING = 3053,         // 1: the user's session ends, so ask no questions
    WM_SERVICEACTION = 3055,     // wParam: a core::Service to set up, lParam: for which project
    WM_SHOWKBPROGRESS = 3059,    // of the installation that runs, whose end it waits for

    // Sent to tool windows.
    WM_REFRESHPGROUPS = 3021,     // to zqBase::GroupsHandlesList(); wParam: the Trackwizard::TDataKind that the service has changed
    WM_REPORTCOMMAND = 3038,      // to the one in front: 1 print, 2 preview, 3 export, 4 mail, 5 publish
    WM_QUERYREPORTACTIONS = 3040, // a bit for each of these that it offers

    // Sent to zqBase::ProjectsHandlesList().
    WM_PROJECTSCHANGED = 3016,       // wParam: zqBase::TProjectsUpdateFlags
    WM_PRJBOXOPTIONSCHANGED = 3036,
};

} // namespace zqVaxoKrnl
