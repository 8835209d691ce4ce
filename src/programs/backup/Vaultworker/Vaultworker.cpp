// Vaultworker backup DATABASE FILE | restore FILE DATABASE | restorerows FILE DATABASE | check DATABASE
// The database engine can't be interrupted in these, and may crash on a damaged file: so they get a process of their own. It prints
// what went wrong and ends with 1, or with 2 when the data is damaged and another try is of no use.
#include "platform/database/Database.h"
#include <clocale>
#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

using platform::Database;

// A procedure may name a library as its "engine", which the database engine loads during the restore already, by way of "../" from any
// folder. None of its own has such a path, and nobody knows who has made the backup. So it finds this function before the system's.
extern "C" void *dlopen(const char *file, int mode) noexcept
{
    static const auto load = reinterpret_cast<void *(*)(const char *, int)>(dlsym(RTLD_NEXT, "dlopen"));
    return load(file && std::strstr(file, "/../") ? "/dev/null" : file, mode);
}

static int failed(const QString &text, bool damaged)
{
    std::fputs(text.toUtf8().constData(), stdout);
    return damaged ? 2 : 1;
}

static int run(int count, char **argv)
{
    std::setlocale(LC_ALL, "");
    umask(077);
    const auto is = [&](const char *command, int files) { return count == files + 2 && qstrcmp(argv[1], command) == 0; };
    const auto file = [&](int number) { return QFile::decodeName(argv[number + 1]); };
    try {
        platform::prepareDatabaseEngine();
        if (is("backup", 2))
            Database::backup(file(1), file(2));
        else if (is("restore", 2))
            Database::restore(file(1), file(2));
        else if (is("restorerows", 2))
            Database::restore(file(1), file(2), Database::RowsAlone);
        else if (!is("check", 1))
            return failed("This program is a part of the backup tool.\n", false);
        else if (const QStringList faults = Database::check(file(1)); !faults.isEmpty())
            return failed(faults.join(", "), true);
        return 0;
    } catch (const platform::DatabaseError &error) {
        return failed(error.text(), error.isDamage());
    } catch (const Exception &error) {
        return failed(error.text(), false);
    }
}

int main(int count, char **argv)
{
    const int result = run(count, argv);
    std::fflush(nullptr);
    _exit(result); // the engine's thread may outlive its work, and would crash when exit() frees the engine's memory
}
