// makedatabase SCRIPT DATABASE [UPDATE…]: makes the empty databases that ship. It goes without
// Application, which would fill the program folder of whoever builds.
#include "Vaultscript/ScriptExecutor.h"
#include "platform/system/Files.h"
#include <QFileInfo>
#include <cstdio>

int main(int count, char **argv)
{
    try {
        platform::prepareDatabaseEngine();
        const auto script = [&](int argument) { return QString::fromUtf8(platform::readFile(QFile::decodeName(argv[argument]))); };
        const QString target = QFile::decodeName(argv[2]), unfinished = target + ".new";
        QFile::remove(unfinished);
        platform::Database::create(unfinished);
        platform::Database(unfinished).executeScript(script(1));
        for (int i = 3; i < count; ++i) {
            Vaultscript::TdbmIBScriptExecutor executor(unfinished);
            const int next = executor.ReadRevision() + 1;
            if (QFileInfo(QFile::decodeName(argv[i])).baseName() != QString::number(next))
                throw Exception(QStringLiteral("%1 is out of turn: the next revision is %2").arg(argv[i]).arg(next));
            executor.RunUpdate(script(i), next);
        }
        // Whoever uses the computer may start what is installed.
        QFile::setPermissions(unfinished, QFile::ReadOwner | QFile::WriteOwner | QFile::ReadGroup | QFile::ReadOther);
        QFile::remove(target);
        QFile::rename(unfinished, target);
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
