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
        return true;
    }
};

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
        dladdr(reinterpret_cast<void *>(&libraryFolder), &info);
        return QFileInfo(QString::fromLocal8Bit(info.dli_fname)).canonicalPath();
    }();
    return folder;
}

} // namespace platform
