#pragma once
#include <QString>
#include <QStringList>
#include <functional>
#include <memory>

class QCoreApplication;

namespace platform {

// Opens every main(), those of tests included: the program folder gets what ships, the database engine its environment, Qt's
// tr() our translations. It goes first and lives until the end; objects that need Qt are made after it. When the program can't
// work at all, it tells why and ends the process.
class Application
{
public:
    enum Kind { Console, Windows };
    Application(int &argc, char **argv, Kind kind = Windows);
    ~Application();

    static int run(); // the event loop; SIGTERM and SIGINT close the windows and end it

    // Shows an exception of an event handler, after which the program goes on; always on the main thread. Without one it is
    // printed.
    std::function<void(const QString &text)> notify;

private:
    std::unique_ptr<QCoreApplication> m_program;
};

bool isEnding(); // a signal asked the program to end, or the desktop while a dialog was open: no question gets an answer any more

// The user's own folder: $SORVANE_HOME, else ~/.local/share/sorvane; no slash at the end.
QString programFolder();
// An existing file or folder below it, looked up without regard to case and with either slash; a missing one keeps its spelling.
QString programFile(const QString &path);
// Where the deliverables' libraries lie, and the file of one of them, found without regard to case; empty when there is none.
QString libraryFolder();
QString libraryFile(const QString &name);

// A switch of the command line, with "-" or "/" before it and in any letter case.
bool hasSwitch(const QString &name);

// An export of a library of ours, loaded for good on the first call. Throws when library or export is missing.
void *libraryExport(const QString &library, const char *name);
template<class Function>
Function *exported(const QString &library, const char *name)
{
    return reinterpret_cast<Function *>(libraryExport(library, name));
}

} // namespace platform
