/*
 * Walks folders, matches names against masks, and builds or checks paths. The walk lowers the case
 * of mask and name before it calls FileMatches, which itself compares exactly, so other callers
 * must do the same if case shouldn't matter.
 */
#include "zqFileUtils/uFilesUtils.h"
#include <QDesktopServices>
#include <QDir>
#include <QUrl>

namespace zqFileUtils {

bool forEachFiles(const QString &mask, const QString &folder, const std::function<bool(const QFileInfo &)> &callback)
{
    const QDir directory(folder);
    if (!directory.exists() || !QFileInfo(folder).isReadable())
        return false;
    const QString wanted = mask.toLower();
    // The list is complete before the first callback, so deleting entries doesn't disturb the
    // loop.
    for (const QFileInfo &entry : directory.entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot)) {
        if (!FileMatches(wanted, entry.fileName().toLower()))
            continue;
        if (!entry.isSymLink() && entry.isDir() && !forEachFiles(mask, entry.filePath(), callback))
            return false;
        if (!callback(entry))
            return false;
    }
    return true;
}

bool FileMatches(QStringView mask, QStringView name)
{
    // After a mismatch the last star takes one character more.
    qsizetype m = 0, n = 0, star = -1, taken = 0;
    // With "*ab" and "aab", the star first takes nothing and "b" fails at the second "a". The star
    // then takes one "a", and the rest matches.
    while (n < name.size()) {
        if (m < mask.size() && mask[m] == u'*') {
            star = m++;
            taken = n;
        } else if (m < mask.size() && (mask[m] == u'?' || mask[m] == name[n])) {
            ++m;
            ++n;
        } else if (star >= 0) {
            m = star + 1;
            n = ++taken;
        } else {
            return false;
        }
    }
    // What is left of the mask may stand for nothing. For "readme", "*.*" still has ".*" left here
    // and so matches.
    while (m < mask.size() && (mask[m] == u'*' || mask[m] == u'.'))
        ++m;
    return m == mask.size() && !mask.isEmpty() && !name.isEmpty();
}

QStringList MasksOf(const QString &typed)
{
    if (typed.isEmpty()) // behind the last semicolon
        return {};
    const bool isMask = std::ranges::any_of(typed, [](QChar c) { return QStringView(u"*?[").contains(c); });
    // The truth value serves as the number of characters to skip: 1 for ".php", 0 for "php", so
    // both give "*.php".
    return isMask ? QStringList{typed} : QStringList{typed, "*." + typed.sliced(typed.startsWith(u'.'))};
}

QString SafeFileName(const QString &name)
{
    QString safe = name;
    for (QChar &c : safe) {
        // Replaces one for one, so different names can become equal: "a:b" and "a?b" both give
        // "a_b".
        if (c < u' ' || QStringView(u"\\/:*?\"<>|").contains(c))
            c = u'_';
    }
    return safe;
}

QString GetPathRelativeTo(const QString &base, const QString &path)
{
    return QDir::cleanPath(QString(base + u'/' + path).replace(u'\\', u'/'));
}

bool IsBelow(const QString &file, const QString &folder)
{
    const QString place = QFileInfo(folder).canonicalFilePath();
    // The slash keeps "/a/bc" from counting as below "/a/b". A missing folder has no canonical
    // path and gives false.
    return !place.isEmpty() && QFileInfo(file).canonicalFilePath().startsWith(place + u'/');
}

QString PathEscape(const QString &path)
{
    return QUrl::fromLocalFile(path).path(QUrl::FullyEncoded);
}

bool OpenAssocBrowserNewWindow(const QString &url)
{
    return QDesktopServices::openUrl(QUrl::fromUserInput(url));
}

} // namespace zqFileUtils
