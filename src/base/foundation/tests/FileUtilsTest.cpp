/*
 * Tests file masks, the walk over a folder tree and the making of safe names and paths. The walk
 * runs on a real temporary tree with hidden files and links, because what matters there is that
 * deleting stays inside the tree.
 */
#include "print.h"
#include "zqFileUtils/uFilesUtils.h"
#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

using namespace zqFileUtils;

TEST(FileUtils, MatchesMasks)
{
    // Matching is case-sensitive and covers the whole name. As in DOS, *.* also takes names
    // without a dot, and a dot at the mask's end may match nothing.
    const struct { const char *mask, *name; bool matches; } cases[] = {
        {"*.txt", "a.txt", true},     {"*.txt", "a.TXT", false}, {"*.txt", "a.txt.txt", true}, {"*.*", "readme", true},
        {"abc.", "abc", true},        {"?", "", false},          {"?", "ab", false},           {"*", "ab", true},
        {"a*b*c", "aXbYbZc", true},   {"a*b*c", "aXbYb", false}, {"", "a", false},             {"*.htm?", "x.html", true},
    };
    for (const auto &c : cases)
        EXPECT_EQ(FileMatches(QString::fromLatin1(c.mask), QString::fromLatin1(c.name)), c.matches) << c.mask << " " << c.name;
}

TEST(FileUtils, DeletingNeverFollowsLinks)
{
    QTemporaryDir root;
    const QDir dir(root.path());
    const auto touch = [&](const char *name) { EXPECT_TRUE(QFile(dir.filePath(QLatin1String(name))).open(QIODevice::WriteOnly)); };
    dir.mkpath(QStringLiteral("outside"));
    dir.mkpath(QStringLiteral("tree/Sub/empty"));
    for (const char *name : {"outside/kept", "tree/Sub/a", "tree/.hidden"})
        touch(name);
    QFile::link(dir.filePath(QStringLiteral("outside")), dir.filePath(QStringLiteral("tree/Sub/link")));
    QFile::link(QStringLiteral("/nowhere"), dir.filePath(QStringLiteral("tree/broken")));

    const QString tree = dir.filePath(QStringLiteral("tree"));
    // QFileInfo::isDir follows links, so without the isSymLink test the link to outside would be
    // treated as a folder. rmdir takes empty folders alone, so the walk must hand over the
    // contents before their folder.
    EXPECT_TRUE(forEachFiles(QStringLiteral("*.*"), tree, [](const QFileInfo &entry) {
        return entry.isDir() && !entry.isSymLink() ? QDir().rmdir(entry.filePath()) : QFile::remove(entry.filePath());
    }));
    // QDir lists broken links under System, so that flag is needed to notice one left behind.
    EXPECT_TRUE(QDir(tree).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot));
    EXPECT_TRUE(dir.exists(QStringLiteral("outside/kept")));
    EXPECT_TRUE(IsBelow(dir.filePath(QStringLiteral("tree/../outside/kept")), dir.filePath(QStringLiteral("outside"))));
    QFile::link(dir.filePath(QStringLiteral("outside/kept")), dir.filePath(QStringLiteral("tree/link")));
    // A link is judged by its target, and a folder is not below itself.
    for (const char *name : {"tree/link", "tree", "tree/missing", "outside/kept"})
        EXPECT_FALSE(IsBelow(dir.filePath(QLatin1String(name)), tree)) << name;
    EXPECT_FALSE(forEachFiles(QStringLiteral("*"), dir.filePath(QStringLiteral("missing")), [](const QFileInfo &) { return true; }));
}

TEST(FileUtils, MakesPathsAndNames)
{
    EXPECT_EQ(SafeFileName(QStringLiteral("a:b?c.txt")), "a_b_c.txt");
    // Backslashes count as separators, and the leading one does not make the path absolute.
    EXPECT_EQ(GetPathRelativeTo(QStringLiteral("/home/site"), QStringLiteral("\\sub\\..\\f.txt")), "/home/site/f.txt");
    EXPECT_EQ(PathEscape(QStringLiteral("/My files/a#b%20.css")), "/My%20files/a%23b%2520.css");
}
