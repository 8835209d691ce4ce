// Does what it reads: backup DATABASE FILE | restore FILE DATABASE | restorerows FILE DATABASE | check DATABASE
// The database engine can't be interrupted in these, and may crash on a damaged file: so they get a process of their own. A zero byte ends
// each word, and another one the command. The answer ends with one too: 0, or 1 and what went wrong, or 2 and that when the data is damaged
// and another try is of no use.
#include "platform/database/Database.h"
#include <clocale>
#include <cstdio>
#include <cstring>
#include <dlfcn.h>
#include <iostream>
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

static QByteArray failed(const QString &text, bool damaged)
{
    return (damaged ? '2' : '1') + text.toUtf8();
}

static QByteArray run(const QByteArrayList &words)
{
    const auto is = [&](const char *command, int files) { return words.size() == files + 1 && words[0] == command; };
    const auto file = [&](int number) { return QFile::decodeName(words[number]); };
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
        return "0";
    } catch (const platform::DatabaseError &error) {
        return failed(error.text(), error.isDamage());
    } catch (const Exception &error) {
        return failed(error.text(), false);
    }
}

int main()
{
    std::setlocale(LC_ALL, "");
    umask(077);
    QByteArrayList words;
    for (std::string word; std::getline(std::cin, word, '\0');) {
        if (word.empty()) {
            const QByteArray answer = run(std::exchange(words, {}));
            std::fwrite(answer.constData(), 1, size_t(answer.size()) + 1, stdout);
            std::fflush(stdout);
        } else {
            words += QByteArray::fromStdString(word);
        }
    }
    _exit(0); // the engine's thread may outlive its work, and would crash when exit() frees the engine's memory
}
