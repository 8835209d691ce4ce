/*
 * Small free functions for text, file names and bytes; apart from compiled expressions nothing is
 * kept between calls. Lists are split in two ways: NumToken() and Token() go through tokens(),
 * which keeps an empty part at the end, while StrInList(), and TokenEval() without skipEmpty, go
 * through items(), which drops it. So "a,b," has three tokens but two items.
 */
#include "zqUtils/gvMisc.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/LockFile.h"
#include <QCoreApplication>
#include <QRegularExpression>
#include <QTemporaryFile>
#include <cerrno>
#include <cstring>

namespace zqUtils {
namespace {

QStringList tokens(QStringView text, QChar separator, bool merge)
{
    // Begins with one empty part, so even an empty text has one token. With merge only a separator
    // right after another is passed over: ",,a" still gives an empty part and then "a".
    QStringList found{QString()};
    QChar previous;
    for (QChar c : text) {
        if (c != separator)
            found.last() += c;
        else if (!merge || previous != separator)
            found.append(QString());
        previous = c;
    }
    return found;
}

// A separator at the end begins no item.
QStringList items(const QString &list, QChar separator)
{
    QStringList found = list.split(separator);
    // An empty list keeps its single empty item, so the result is never without items.
    if (found.size() > 1 && found.last().isEmpty())
        found.removeLast();
    return found;
}

// LibreOffice locks nothing, but notes beside the file who has it open, and on which computer. Asked to open that again, it would go on
// showing the old one. A note of this computer that a crash has left counts for nothing.
bool isInLibreOffice(const QFileInfo &file)
{
    QFile note(file.dir().filePath(QStringLiteral(".~lock.%1#").arg(file.fileName())));
    if (!file.exists() || !note.exists())
        return false;
    // The third field of the note is taken as the computer. Both names are cut at the first dot,
    // so "pc1.lan" and "pc1" count as the same.
    const auto isHere = [&] { return note.readAll().split(',').value(2).split('.').first() == QSysInfo::machineHostName().section(u'.', 0, 0).toUtf8(); };
    // A note that can't be read or that names another computer counts as open, as the processes
    // over there can't be looked up.
    if (!note.open(QIODevice::ReadOnly) || !isHere())
        return true;
    // Any running LibreOffice on this computer is enough; which file it has open isn't checked.
    // The kernel ends the name in comm with a line feed, so the comparison needs it.
    return std::ranges::any_of(QDir(QStringLiteral("/proc")).entryList({QStringLiteral("[0-9]*")}, QDir::Dirs), [](const QString &process) {
        QFile name(QStringLiteral("/proc/%1/comm").arg(process));
        return name.open(QIODevice::ReadOnly) && name.readAll() == "soffice.bin\n";
    });
}

} // namespace

QString Before(const QString &text, const QString &sub)
{
    // Without a match indexOf() gives -1, and left() with a negative length returns the whole
    // text.
    return text.left(text.indexOf(sub));
}

QString After(const QString &text, const QString &sub)
{
    const qsizetype at = text.indexOf(sub);
    return at < 0 ? QString() : text.mid(at + sub.size());
}

void SplitPos(const QString &text, const QString &separator, QString &left, QString &right)
{
    const QString whole = text; // which may be one of the results
    // An empty separator would be found at place 0 and send everything to the right; here it all
    // goes left instead.
    left = separator.isEmpty() ? whole : Before(whole, separator);
    right = separator.isEmpty() ? QString() : After(whole, separator);
}

int NumToken(QStringView text, QChar separator, bool merge)
{
    return int(tokens(text, separator, merge).size());
}

QString Token(QStringView text, QChar separator, int number, bool merge)
{
    // A number below 1 or past the last part gives an empty string.
    return tokens(text, separator, merge).value(number - 1);
}

bool TokenEval(const QString &text, QChar separator, const std::function<bool(const QString &)> &function, bool skipEmpty)
{
    // Splitting an empty text would yield one empty item, so it is caught first and the function
    // isn't called at all.
    const QStringList found = skipEmpty ? text.split(separator, Qt::SkipEmptyParts) : text.isEmpty() ? QStringList() : items(text, separator);
    return std::any_of(found.begin(), found.end(), function);
}

int StrInList(const QString &list, const QString &text, QChar separator)
{
    // The -1 of a failed search becomes 0. Letter case counts.
    return int(items(list, separator).indexOf(text)) + 1;
}

QString ZStr(int number, int width)
{
    const QString text = QString::number(number);
    if (text.size() > width)
        return text;
    // The sign comes on top of the width: ZStr(-5, 3) gives "-005".
    return number < 0 ? u'-' + text.mid(1).rightJustified(width, u'0') : text.rightJustified(width, u'0');
}

bool EnumFiles(const QString &mask, const std::function<bool(const QFileInfo &)> &function, QDir::Filters kinds)
{
    const QFileInfo wanted(mask);
    // Wildcards work in the last part of the mask only. The list is complete before the first
    // call, so the function may delete or rename what it gets.
    const QFileInfoList found = wanted.dir().entryInfoList({wanted.fileName()}, kinds | QDir::NoDotAndDotDot);
    return std::any_of(found.begin(), found.end(), function);
}

QString JustFileName(const QString &path)
{
    // Only the last extension goes: "a.tar.gz" gives "a.tar".
    return QFileInfo(path).completeBaseName();
}

bool ForceDeleteFile(const QString &fileName)
{
    // A missing file already fails at the permissions, so the answer is then false. If only the
    // removal fails, the file keeps its new permissions.
    return QFile::setPermissions(fileName, QFile::ReadOwner | QFile::WriteOwner) && QFile::remove(fileName);
}

QString TempPath()
{
    return QDir::tempPath() + u'/';
}

QString TempFileName()
{
    QTemporaryFile file(TempPath() + QLatin1StringView("tmpXXXXXX"));
    // Otherwise the file would be deleted when this function returns.
    file.setAutoRemove(false);
    if (!file.open())
        throw Exception(tr("Cannot write %1: %2").arg(file.fileTemplate(), file.errorString()));
    return file.fileName();
}

QString CorrectFileName(const QString &text)
{
    // A list of what is allowed: letters outside ASCII are replaced too, as are slashes.
    // "a/b:c?.txt" becomes "a b c .txt".
    static const QRegularExpression refused(QStringLiteral("[^A-Za-z0-9 @!#$%&'()+,\\-.=\\[\\]^_{}~]"));
    return QString(text).replace(refused, QStringLiteral(" "));
}

QString ExePath()
{
    return QCoreApplication::applicationDirPath() + u'/';
}

bool FileLocked(const QString &fileName)
{
    return platform::LockFile::isLocked(fileName) || isInLibreOffice(QFileInfo(fileName));
}

QString WinErrorToStr(int code)
{
    // The description is null for an unknown number, for which qt_error_string() would still
    // return some text.
    return strerrordesc_np(code) ? qt_error_string(code) : QString();
}

QString LastErrorToStr()
{
    // Call it right after the failure, as other library calls may change errno.
    return WinErrorToStr(errno);
}

QString ByteToHex(quint8 byte)
{
    return BufToHex(QByteArray(1, char(byte)));
}

QString BufToHex(const QByteArray &bytes)
{
    return QString::fromLatin1(bytes.toHex()).toUpper();
}

QByteArray HexToBuf(const QString &hex)
{
    // Takes whole pairs from the start, so a single digit at the end is dropped: "0AF" gives the
    // byte 0A. fromHex() alone would pad it at the front and give 00 AF.
    static const QRegularExpression pairs(QStringLiteral("^(?:[0-9A-Fa-f]{2})+"));
    static const QRegularExpression other(QStringLiteral("[^0-9A-Fa-f]"));
    return hex.contains(other) ? QByteArray() : QByteArray::fromHex(pairs.match(hex).captured().toLatin1());
}

} // namespace zqUtils
