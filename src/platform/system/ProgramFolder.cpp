#include "platform/system/ProgramFolder.h"
#include "platform/database/Database.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/IniFile.h"
#include "platform/system/LockFile.h"
#include "platform/system/Registry.h"
#include "platform/system/WriteAll.h"
#include <QCryptographicHash>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <QRegularExpression>
#include <QScopeGuard>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

// Below the part of the path that exists as it is written, each name is looked up without regard to case.
QString foundWithoutCase(const QString &path)
{
    if (QFileInfo::exists(path) || path.isEmpty() || path == QLatin1String("/"))
        return path;
    const qsizetype slash = path.lastIndexOf(u'/');
    const QString folder = foundWithoutCase(path.left(slash));
    const QString name = path.mid(slash + 1);
    for (const QString &entry : QDir(folder + u'/').entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot)) {
        if (entry.compare(name, Qt::CaseInsensitive) == 0)
            return folder + u'/' + entry;
    }
    return folder + u'/' + name;
}

QByteArray contents(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

struct Sum
{
    QByteArray sum;
    QString path;
};

// The sums in a list as sha1sum writes it.
QList<Sum> sums(const QByteArray &text)
{
    QList<Sum> list;
    for (const QByteArray &line : text.split('\n')) {
        if (line.size() > 42)
            list.append({line.left(40), QString::fromUtf8(line.mid(42))});
    }
    return list;
}

QByteArray checksum(const QString &path)
{
    QFile file(path);
    QCryptographicHash hash(QCryptographicHash::Sha1);
    return file.open(QIODevice::ReadOnly) && hash.addData(&file) ? hash.result().toHex() : QByteArray();
}

// The copy is for this user's eyes only, whoever may read what ships.
void copyFile(const QString &from, const QString &to)
{
    std::filesystem::create_directories(QFileInfo(to).filesystemAbsolutePath());
    QFile source(from), target(to);
    if (!source.open(QIODevice::ReadOnly | QIODevice::Unbuffered))
        throw Exception(tr("Cannot read %1: %2").arg(from, source.errorString()));
    bool isWritten = target.open(QIODevice::WriteOnly | QIODevice::Unbuffered, QFile::ReadOwner | QFile::WriteOwner);
    // By hand, since on some encrypted disks the system can't copy between files.
    char part[64 << 10];
    for (qint64 size; isWritten && (size = source.read(part, sizeof part)) > 0;)
        isWritten = writeAll(target, {part, size});
    if (!isWritten)
        throw Exception(tr("Cannot write %1: %2").arg(to, target.errorString()));
    if (source.error())
        throw Exception(tr("Cannot read %1: %2").arg(from, source.errorString()));
}

// Data that was copied with sudo, or used by root, belongs to somebody else, and the first file that is opened would only say "Permission denied".
void requireRights(const QString &file)
{
    if (!eaccess(QFile::encodeName(file).constData(), R_OK | W_OK) || errno != EACCES)
        return;
    const QString folder = u'\'' + QFileInfo(programFolder()).canonicalFilePath().replace(u'\'', QLatin1String("'\\''")) + u'\'';
    throw Exception(tr("Sorvane may not use your data: %1 belongs to another user or is write-protected. Perhaps it was copied from another "
                       "computer, or used with sudo. To get it back, enter these two lines in a terminal:\n\nsudo chown -R %2 %3\nchmod -R u+rwX %3")
                        .arg(file, QString::number(geteuid()), folder));
}

// Neither what ships as knowledge nor what is made anew by itself.
bool holdsWork(const QString &path)
{
    static const QRegularExpression databases(QStringLiteral("^DB/(?!sekb|support|Scanner_|.*cache).*\\.qdb$"), QRegularExpression::CaseInsensitiveOption);
    return databases.match(path).hasMatch();
}

} // namespace

QString programFolder()
{
    static const QString folder = [] {
        const QString own = qEnvironmentVariable("SORVANE_HOME");
        return QDir::cleanPath(own.isEmpty() ? QDir::homePath() + QStringLiteral("/.local/share/sorvane") : QDir::current().absoluteFilePath(own));
    }();
    return folder;
}

QString pipesFolder()
{
    static const QString folder = [] {
        const QByteArray trial = QFile::encodeName(programFolder() + QStringLiteral("/.pipe"));
        const bool takesPipes = !mkfifo(trial.constData(), 0600) || (errno != EPERM && errno != EOPNOTSUPP);
        unlink(trial.constData());
        return takesPipes ? programFolder()
                          : qEnvironmentVariable("FIREBIRD_LOCK") + u'/' + md5Text(QFileInfo(programFolder()).canonicalFilePath());
    }();
    return folder;
}

QString programFile(const QString &path)
{
    const QString wanted = QDir::isAbsolutePath(path) ? path : programFolder() + u'/' + path;
    return foundWithoutCase(QDir::cleanPath(QString(wanted).replace(u'\\', u'/')));
}

QString libraryFile(const QString &name)
{
    if (QDir::isAbsolutePath(name))
        return name;
    const QString file = foundWithoutCase(libraryFolder() + u'/' + name + QStringLiteral(".so"));
    return QFileInfo::exists(file) ? file : QString();
}

QStringList updateProgramFolder(const QString &shipped)
{
    for (const QString &moved : {programFolder(), programFile(QStringLiteral("DB"))}) { // to another disk, which isn't there now
        if (const QFileInfo link(moved); link.isSymLink() && !link.exists())
            throw Exception(tr("The folder %1 is gone. Perhaps its drive was removed, or its network isn't connected.").arg(link.symLinkTarget()));
    }
    // A new one is for this user's eyes only: not every file in it has such rights of its own.
    QDir().mkpath(QFileInfo(programFolder()).path());
    mkdir(QFile::encodeName(programFolder()).constData(), S_IRWXU);
    const QString folder = programFolder() + u'/', record = folder + QStringLiteral(".shipped");
    const QByteArray text = contents(shipped + QStringLiteral("/.shipped"));
    const QList<Sum> offered = sums(text);
    const auto isThere = [&](const Sum &file) { return QFile::exists(folder + file.path); };
    for (const QString &own : {programFolder(), folder + QStringLiteral("registry.json"), folder + QStringLiteral("DB")})
        requireRights(own);
    for (const Sum &file : offered) {
        if (file.path.startsWith(u"DB/"))
            requireRights(folder + file.path);
    }
    if (text.isEmpty() || (contents(record) == text && std::all_of(offered.begin(), offered.end(), isThere)))
        return {};

    LockFile lock(folder + QStringLiteral(".shipped.lock"));
    lock.lock();
    const QByteArray last = contents(record), unfinished = "unfinished\n";
    QMultiHash<QString, QByteArray> brought;
    for (const Sum &file : sums(last))
        brought.insert(file.path, file.sum);
    const QString core = QStringLiteral("Software\\Sorvane\\Core"), revision = QStringLiteral("DBRevision");
    if (!QFile::exists(folder + QStringLiteral("DB/sekb.qdb"))) // or the shipped rules would count as the updated ones
        Registry::removeValue(core, revision);
    const bool isUpdatedFurther = Registry::value(core, revision).toInt()
        > IniFile(shipped + QStringLiteral("/BIN/revisions.ini")).value(QStringLiteral("Core"), revision).toInt();
    QStringList copied, lost;
    const auto copyOf = [](const QString &target) { return QString(target + QStringLiteral(".new")); };
    const auto removal = qScopeGuard([&] { // after a failure, which mostly is a full disk
        for (const QString &target : std::as_const(copied))
            QFile::remove(copyOf(target));
    });
    for (const Sum &file : offered) {
        const QString target = folder + file.path;
        // The engines' rules and the support's answers are never the user's own, but a database file changes with each use.
        const bool isRules = file.path == u"DB/sekb.qdb" || file.path.endsWith(QLatin1StringView(".qmt"));
        const bool isKnowledge = (isRules && !isUpdatedFurther) || file.path == u"DB/support.qdb";
        const auto isOurs = [&] { return isKnowledge || brought.contains(file.path, checksum(target)); };
        if (isThere(file) && (brought.values(file.path) == QByteArrayList{file.sum} || !isOurs()))
            continue;
        if (!isThere(file) && brought.contains(file.path) && !last.endsWith(unfinished) && holdsWork(file.path))
            lost += target;
        copied += target;
        copyFile(shipped + u'/' + file.path, copyOf(target));
    }
    // Neither a kill nor a power failure leaves half a file: they get their names when all are on the disk.
    if (!copied.isEmpty())
        syncFileSystem(folder);
    // Until all have them either one may be there: a start that is cut off here must not make it look like the user's own.
    writeFile(record, last + text + unfinished);
    for (const QString &target : std::as_const(copied))
        std::filesystem::rename(copyOf(target).toStdU16String(), target.toStdU16String());
    writeFile(record, text);
    return lost;
}

void passUsedNumbers(const QString &file)
{
    const qint64 minutes = QDateTime::currentSecsSinceEpoch() / 60; // since 1970: nobody has entered that much
    Database database(file);
    Transaction transaction(database);
    for (Query generator(transaction, "SELECT TRIM(RDB$GENERATOR_NAME) FROM RDB$GENERATORS WHERE COALESCE(RDB$SYSTEM_FLAG, 0) = 0"); generator.next();)
        transaction.execute(QString("SELECT GEN_ID(%1, CAST(:MINUTES AS BIGINT)) FROM RDB$DATABASE").arg(generator.text(0)), minutes);
    transaction.commit();
}

} // namespace platform
