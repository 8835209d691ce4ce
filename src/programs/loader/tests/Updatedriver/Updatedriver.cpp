// For LD_PRELOAD. It links nothing of ours, so that the loader gets the libraries that it would get alone.
//     UPDATE_ANSWERS=Yes,Continue   the buttons to press; each box is printed as "box: text". Whoever asks for a password gets "secret"
//     UPDATE_KILL_AT=17             the process is killed before its 17th step on the disk. Else it prints "steps: number"
#include "Updatedriver/BoxUser.h"
#include <QLineEdit>
#include <csignal>
#include <cstring>
#include <dlfcn.h>
#include <unistd.h>

namespace {

std::atomic<int> steps;

template<class... Arguments>
int counted(const char *function, Arguments... arguments)
{
    static const int last = qEnvironmentVariableIntValue("UPDATE_KILL_AT");
    if (++steps == last)
        raise(SIGKILL);
    return reinterpret_cast<int (*)(Arguments...)>(dlsym(RTLD_NEXT, function))(arguments...);
}

void print(const QString &line)
{
    std::puts(qPrintable(line));
    std::fflush(stdout);
}

void begin()
{
    QMetaObject::invokeMethod(QCoreApplication::instance(), [] {
        const auto user = new BoxUser;
        user->buttons = qEnvironmentVariable("UPDATE_ANSWERS").split(u',');
        user->onBox = [](QMessageBox &box) { print("box: " + box.text().simplified()); };
        user->timer.callOnTimeout([] {
            const auto dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
            if (const auto password = dialog ? dialog->findChild<QLineEdit *>("edPassword") : nullptr) {
                print("box: " + dialog->windowTitle());
                password->setText("secret");
                dialog->accept();
            }
        });
    }, Qt::QueuedConnection);
    qAddPostRoutine([] { print("steps: " + QString::number(steps)); });
}

} // namespace

Q_COREAPP_STARTUP_FUNCTION(begin)

extern "C" {
int fsync(int file) { return counted("fsync", file); }
int rename(const char *from, const char *to) noexcept { return counted("rename", from, to); }
int unlink(const char *name) noexcept { return counted("unlink", name); }
int rmdir(const char *name) noexcept { return counted("rmdir", name); }

// The host here is a line of shell, for which all of Qt would be loaded.
int execv(const char *program, char *const arguments[]) noexcept
{
    if (std::strstr(program, "/zqVaxoKrnl"))
        unsetenv("LD_PRELOAD");
    return execve(program, arguments, environ);
}
}
