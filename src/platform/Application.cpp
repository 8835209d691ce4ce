/*
 * Sets up Qt for a program and finds the program's files, libraries and exports. Application makes
 * either a plain QCoreApplication or a Program, whose notify() stops exceptions of event handlers.
 * programFile() and libraryFile() both rely on foundWithoutCase(), and libraryExport() builds on
 * libraryFile(). The two folders are worked out once and then stay. hasSwitch() needs a living
 * Application, because it reads Qt's arguments.
 */
#include "platform/Application.h"
#include "platform/Database.h"
#include "platform/Exception.h"
#include "platform/Text.h"
#include <QApplication>
#include <QDir>
#include <QFileInfo>
#include <QLibrary>
#include <cstdio>
#include <dlfcn.h>

namespace platform {

namespace {

// Catches exceptions around each single event, since Qt's event loop can't carry them through.
// Abort ends a handler without any message.
class Program : public QApplication
{
public:
    using QApplication::QApplication;
    Application *owner = nullptr;
    bool notify(QObject *receiver, QEvent *event) override
    {
        try {
            return QApplication::notify(receiver, event);
        } catch (const Abort &) {
        } catch (...) {
            const QString text = currentExceptionText();
            if (owner->notify)
                owner->notify(text);
            else
                std::fprintf(stderr, "%s\n", qPrintable(text));
        }
        // An event whose handler threw counts as handled.
        return true;
    }
};

// Below the part of the path that exists as it is written, each name is looked up without regard to case.
QString foundWithoutCase(const QString &path)
{
    // The path must be absolute, as each step cuts at a slash. For "/Foo" the part before it is
    // empty, which ends the recursion and stands for the root.
    if (QFileInfo::exists(path) || path.isEmpty() || path == QLatin1String("/"))
        return path;
    const qsizetype slash = path.lastIndexOf(u'/');
    const QString folder = foundWithoutCase(path.left(slash));
    const QString name = path.mid(slash + 1);
    for (const QString &entry : QDir(folder + u'/').entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot)) {
        if (entry.compare(name, Qt::CaseInsensitive) == 0)
            return folder + u'/' + entry;
    }
    // Without a match the name keeps its spelling, so the result can also name a file still to be
    // made.
    return folder + u'/' + name;
}

} // namespace

class Application::Private
{
public:
    std::unique_ptr<QCoreApplication> program;
};

Application::Application(int &argc, char **argv, Kind kind) : d(std::make_unique<Private>())
{
    prepareDatabaseEngine();
    if (kind == Console) {
        d->program = std::make_unique<QCoreApplication>(argc, argv);
    } else {
        auto program = std::make_unique<Program>(argc, argv);
        // The owner has to be set here, while the pointer still has the type Program, and before a
        // handler can throw.
        program->owner = this;
        d->program = std::move(program);
    }
}

Application::~Application() = default;

int Application::run()
{
    return QCoreApplication::exec();
}

QString programFolder()
{
    static const QString folder = [] {
        const QString own = qEnvironmentVariable("SORVANE_HOME");
        return QDir::cleanPath(own.isEmpty() ? QDir::homePath() + QStringLiteral("/.local/share/sorvane") : own);
    }();
    return folder;
}

QString libraryFolder()
{
    static const QString folder = [] {
        Dl_info info;
        // Finds the file that holds this very function, be it a library or the program;
        // canonicalPath() then follows links.
        dladdr(reinterpret_cast<void *>(&libraryFolder), &info);
        return QFileInfo(QString::fromLocal8Bit(info.dli_fname)).canonicalPath();
    }();
    return folder;
}

QString programFile(const QString &path)
{
    QString wanted = QString(path).replace(u'\\', u'/');
    if (!QDir::isAbsolutePath(wanted))
        wanted = programFolder() + u'/' + wanted;
    // Absolute paths get here too; they only skip the program folder.
    wanted = QDir::cleanPath(wanted);
    return QFileInfo::exists(wanted) ? wanted : foundWithoutCase(wanted);
}

QString libraryFile(const QString &name)
{
    // An absolute name is returned unchecked, so a missing file shows up only on loading.
    if (QDir::isAbsolutePath(name))
        return name;
    const QString file = foundWithoutCase(libraryFolder() + u'/' + name + QStringLiteral(".so"));
    // foundWithoutCase() returns a path even for a missing file, hence the check.
    return QFileInfo::exists(file) ? file : QString();
}

bool hasSwitch(const QString &name)
{
    // Leaves out the program's own path, which may begin with a slash too.
    const QStringList arguments = QCoreApplication::arguments().mid(1);
    return std::any_of(arguments.begin(), arguments.end(), [&](QStringView argument) {
        return (argument.startsWith(u'-') || argument.startsWith(u'/')) && argument.mid(1).compare(name, Qt::CaseInsensitive) == 0;
    });
}

void *libraryExport(const QString &library, const char *name)
{
    const QString file = libraryFile(library);
    if (file.isEmpty())
        throw Exception(tr("The library %1 is missing in %2").arg(library, libraryFolder()));
    QLibrary loaded(file);
    // Resolving everything now makes an unresolved symbol fail in load() and not at some later
    // call. The library stays loaded, so the returned address remains valid after `loaded` is
    // gone.
    loaded.setLoadHints(QLibrary::ResolveAllSymbolsHint | QLibrary::PreventUnloadHint);
    if (!loaded.load())
        throw Exception(tr("Cannot load the library %1: %2").arg(file, loaded.errorString()));
    // The look-up also finds exports of the libraries that this one links.
    void *found = reinterpret_cast<void *>(loaded.resolve(name));
    Dl_info info;
    // Both paths are made canonical, so a library reached through a link still compares equal.
    if (!found || !dladdr(found, &info)
        || QFileInfo(QString::fromLocal8Bit(info.dli_fname)).canonicalFilePath() != QFileInfo(file).canonicalFilePath())
        throw Exception(tr("The library %1 has no export %2").arg(file, QString::fromLatin1(name)));
    return found;
}

} // namespace platform
