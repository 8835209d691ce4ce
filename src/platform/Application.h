#pragma once
#include <QString>
#include <QStringList>
#include <functional>
#include <memory>

class QCoreApplication;

namespace platform {

// Opens every main(), those of tests included: program folder, the database engine's environment, signals, fonts, translation.
// It goes first and lives until the end; objects that need Qt are made after it.
class Application
{
public:
    enum Kind { Console, Windows };
    Application(int &argc, char **argv, Kind kind = Windows);
    ~Application();

    int run(); // the event loop; an exception that reaches it goes to `notify` and the program goes on

    // Shows an exception of an event handler; without one it is printed.
    std::function<void(const QString &text)> notify;

private:
    class Private;
    std::unique_ptr<Private> d;
};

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

// Objects made by class id, from the library registered for it.
//     static const platform::ClassEntry entry("{…}", [] { return std::make_shared<Thing>(); });   in the library
} // namespace platform
