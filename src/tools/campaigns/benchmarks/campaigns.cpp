// The PPC window with 200 accounts, and two of them logged in at once at a local log-in of two steps.
#include "Provider.h"
#include "measure.h"
#include "platform/system/Application.h"

// Times the window's opening and two log-ins, then reloads both consoles to see that each still
// greets its own user. The exit code is nonzero if a browser was started by the mere opening or an
// account wasn't logged in as itself; the times don't affect it.
int main(int argc, char **argv)
{
    const OwnHome home;
    const platform::Application application(argc, argv);
    Provider provider;
    provider.addAccounts();
    // Together with the provider's two users these make 200.
    repeat(provider.database, 198, "INSERT INTO NOTES VALUES (1000 + :I, 'Budget of client ' || :I);"
                                   "INSERT INTO ACCOUNTS VALUES (1000 + :I, 0, 1000 + :I, 'Client ' || :I, 'client' || :I, '', LOCALTIMESTAMP, NULL);");

    std::optional<PpcWindow> window;
    measure("opens with 200 accounts (goal 500)", [&] { window.emplace(); });
    const qsizetype browsers = window->findChildren<Adcampaigns::TConsole *>().size();
    std::printf("browsers started: %lld (goal 0)\n", browsers);
    bool isEachItself = true;
    measure("first log-in, with the browser's start", [&] { isEachItself &= window->logIn("anna"); });
    measure("second log-in", [&] { isEachItself &= window->logIn("boris"); });
    for (const QString account : {"anna", "boris"}) {
        window->focus(account);
        // The title is emptied so that shows() can't be satisfied by the page from before the
        // reload.
        window->script("document.title = ''; location.reload()");
        isEachItself &= window->shows("Campaigns of " + account);
    }
    std::printf("each is logged in as itself: %s\n", isEachItself ? "yes" : "NO");
    return browsers || !isEachItself;
}
