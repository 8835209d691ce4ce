#pragma once
// What other deliverables ask of the main window (zqVaxoUtils::MainFormHandle()). Texts travel as `const QString *` and are sent,
// not posted, unless the message says that it takes them over.
#include <QString>

namespace zqVaxoKrnl {

enum HostMessage {
    WM_FORGOTPASSWORD = 3010,     // asks the online service for the account's
    WM_SHOWSETTINGS = 3012,       // wParam: an IPluginHelper * or 0, lParam: a page
    WM_FORGOTMASTER = 3017,       // wParam: a site of the online service, which then mails its master password
    WM_SHOWTIPS = 3024,           // once a run
    WM_INSTALLPENDINGKB = 3025,   // a knowledge base that has been downloaded
    WM_CLOSEABORT = 3027,         // from tool windows: the program stays open
    WM_CLOSECONTINUE = 3028,      // or: this one is done
    WM_OPENPLUGINFORM = 3031,     // wParam: an OpenWindowRequest *
    WM_NEWPROJECT = 3032,
    WM_PROJECTMANAGER = 3033,
    WM_REPORTCOMMAND = 3038,      // to the front tool window: 1 print, 2 preview, 3 export, 4 mail, 5 publish
    WM_REPORTACTIONS = 3039,      // wParam: such a number, lParam: 0 or 1; wParam -1, lParam: a bit for each, -1: ask the tool
    WM_QUERYREPORTACTIONS = 3040, // to the front tool window: its bits
    WM_UPDATECHECK = 3041,        // wParam 1: the user asks, and is told the result
    WM_GETDATABASE = 3043,        // gives the platform::Database * of the projects
    WM_SETTINGSFORWARD = 3045,    // lParam: a platform::Transaction **, where an open settings dialog puts its own and answers 1
    WM_HELPJUMP = 3049,           // wParam: a help file, lParam: a topic in it or 0
    WM_SCHEDULERACTIVATE = 3051,  // wParam 1: as its settings say; 0: as it was after that
    WM_ISCLOSING = 3053,          // 1: the user's session ends, so ask no questions
    WM_SHOWSETTINGSASYNC = 3056,  // like 3012, posted; the text is a `new QString` that the main window deletes
    WM_SHOWKBPROGRESS = 3059,     // of the installation that runs, whose end it waits for
    WM_CURRENTPROJECT = 3070,     // gives the id of the selected one
    WM_HELPCONTEXT = 3071,        // wParam: opens the topic of that number
    WM_QUERYATWORK = 3072,        // to a tool window: 1 when its end would cut off work, without a question of its own
};

struct OpenWindowRequest
{
    int project = -1;
    QString plugin;
};

} // namespace zqVaxoKrnl
