// makedatabase SCRIPT DATABASE: makes the empty databases that ship. It goes without Application, which
// would fill the program folder of whoever builds.
#include "platform/database/Database.h"
#include <QFile>
#include <cstdio>

int main(int, char **argv)
{
    try {
        platform::prepareDatabaseEngine();
        QFile script(QFile::decodeName(argv[1]));
        const QString target = QFile::decodeName(argv[2]), unfinished = target + ".new";
        if (!script.open(QIODevice::ReadOnly))
            throw Exception(script.fileName() + ": " + script.errorString());
        QFile::remove(unfinished);
        platform::Database::create(unfinished);
        platform::Database(unfinished).executeScript(QString::fromUtf8(script.readAll()));
        QFile::remove(target);
        QFile::rename(unfinished, target);
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
