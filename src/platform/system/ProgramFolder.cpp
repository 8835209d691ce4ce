#include "platform/system/ProgramFolder.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/IniFile.h"
#include "platform/system/LockFile.h"
#include <QCryptographicHash>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <filesystem>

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

// As sha1sum writes them.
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

// In one step, so that a start which is killed leaves no half files.
void copyOver(const QString &from, const QString &to)
{
    namespace fs = std::filesystem;
    const fs::path target(to.toStdU16String()), fresh(to.toStdU16String() + u".new");
    fs::create_directories(target.parent_path());
    fs::copy_file(from.toStdU16String(), fresh, fs::copy_options::overwrite_existing);
    fs::rename(fresh, target);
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

void updateProgramFolder(const QString &shipped)
{
    const QString folder = programFolder() + u'/', record = folder + QStringLiteral(".shipped");
    const QByteArray text = contents(shipped + QStringLiteral("/.shipped"));
    const QList<Sum> offered = sums(text);
    const auto isThere = [&](const Sum &file) { return QFile::exists(folder + file.path); };
    if (text.isEmpty() || (contents(record) == text && std::all_of(offered.begin(), offered.end(), isThere)))
        return;

    LockFile lock(folder + QStringLiteral(".shipped.lock"));
    lock.lock();
    const QByteArray last = contents(record);
    QMultiHash<QString, QByteArray> brought;
    for (const Sum &file : sums(last))
        brought.insert(file.path, file.sum);
    // Until all is copied either one may be there: a start that is killed here must not make it look like the user's own.
    writeFile(record, last + text);
    const bool isUpdatedFurther = contents(folder + QStringLiteral("DB/sekb.revision")).toInt()
        > IniFile(shipped + QStringLiteral("/BIN/revisions.ini")).value(QStringLiteral("Core"), QStringLiteral("DBRevision")).toInt();
    for (const Sum &file : offered) {
        const QString target = folder + file.path;
        // The search engines' rules and the support's answers are never the user's own, but a database file changes with each use.
        const bool isKnowledge = (file.path == u"DB/sekb.qdb" && !isUpdatedFurther) || file.path == u"DB/support.qdb";
        const auto isOurs = [&] { return isKnowledge || brought.contains(file.path, checksum(target)); };
        if (!isThere(file) || (brought.values(file.path) != QByteArrayList{file.sum} && isOurs()))
            copyOver(shipped + u'/' + file.path, target);
    }
    writeFile(record, text);
}

} // namespace platform
