/*
 * Tries reading, writing and reachability on the real file system. Pages must be replaced
 * completely or not at all and keep their rights and group, while paths that give no answer or
 * have no end must be given up. Tests work in temporary folders, and some also mount something
 * over /mnt or a folder. Those that need root skip themselves when they can't have it.
 */
#include "SilentShare.h"
#include "SmallFiles.h"
#include "platform/objects/Exception.h"
#include "platform/system/Files.h"
#include "platform/system/Remember.h"
#include "print.h"
#include <QDir>
#include <QScopeGuard>
#include <QTemporaryDir>
#include <grp.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

using namespace platform;

TEST(Files, AreReplacedInPlace)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("page.html"), link = folder.filePath("link.html");
    writeFile(file, "old");
    const auto rights = QFile::ReadOwner | QFile::WriteOwner | QFile::ReadGroup;
    QFile::setPermissions(file, rights);
    QFile::link("page.html", link);
    const QByteArray server = QByteArray::fromHex("02000000" "01000600ffffffff" "0200040021000000" "04000000ffffffff" "10000400ffffffff" "20000000ffffffff");
    const QByteArray path = file.toLocal8Bit();
    // Remembers whether the disk took the access list; if it didn't, reading the list back below
    // must fail with -1.
    const bool hasLists = !setxattr(path.constData(), "system.posix_acl_access", server.constData(), size_t(server.size()), 0); // not every disk
    QFile(folder.filePath(".page.html.sorvane-new")).open(QFile::WriteOnly); // left by a killed program

    // Writes through the link: the page behind it must change and the link must stay a link.
    writeFile(link, "new");
    EXPECT_EQ(readFile(file), "new");
    EXPECT_TRUE(QFileInfo(link).isSymLink());
    // The mask leaves out the 0x0700 bits, which tell what the current user may do and not what is
    // set for the owner, group and others.
    EXPECT_EQ(QFile::permissions(file) & QFile::Permissions(0x7077), rights);
    EXPECT_EQ(getxattr(path.constData(), "system.posix_acl_access", nullptr, 0), hasLists ? server.size() : -1);
    // Hidden files are listed too, so the leftover with the leading dot must be gone.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files | QDir::Hidden), (QStringList{"link.html", "page.html"}));
    // 255 bytes is the usual limit for a name on Linux, so nothing can be added to this one to
    // name a temporary file beside it.
    const QString longest = folder.filePath(QString(255, u'x'));
    writeFile(longest, "page");
    EXPECT_EQ(readFile(longest), "page");
    EXPECT_THROW(writeFile(folder.path(), "new"), Exception);
    EXPECT_THROW(writeFile(folder.filePath("missing/page.html"), "new"), Exception);
}

TEST(Files, AreWrittenByAColleagueAndKeepTheirGroup)
{
    if (geteuid())
        GTEST_SKIP() << "only root can be a colleague";
    constexpr gid_t webmasters = 2000;
    // In the first folder a colleague may make new files, in the second only change existing ones.
    // The page must be written both ways.
    for (const mode_t ofFolder : {0777, 0755}) {
        const QTemporaryDir folder;
        const QString file = folder.filePath("page.html");
        writeFile(file, "old one");
        ASSERT_EQ(chmod(folder.path().toLocal8Bit().constData(), ofFolder), 0);
        ASSERT_EQ(chown(file.toLocal8Bit().constData(), 1000, webmasters), 0);
        ASSERT_EQ(chmod(file.toLocal8Bit().constData(), 0660), 0);
        // Giving up root can't be taken back, so it happens in a process of its own.
        const pid_t colleague = fork();
        if (!colleague) {
            // The user comes last, since without root the groups could no longer be changed.
            if (!setgroups(1, &webmasters) && !setgid(1001) && !setuid(1001))
                attempt([&] { writeFile(file, "new"); });
            // Leaves without destructors, which would delete the folder that the parent still
            // needs, and without running further tests.
            _exit(0);
        }
        waitpid(colleague, nullptr, 0);
        EXPECT_EQ(readFile(file), "new") << ofFolder;
        EXPECT_EQ(QFileInfo(file).groupId(), webmasters) << ofFolder;
    }
}

TEST(Files, WithoutAnEndAreNotRead)
{
    const QTemporaryDir folder;
    const QString pipe = folder.filePath("pipe");
    ASSERT_EQ(mkfifo(pipe.toLocal8Bit().constData(), 0600), 0);
    // Nobody writes to the pipe, so plain opening would wait, and /dev/zero gives bytes without
    // end.
    for (const QString &endless : {pipe, QString("/dev/zero")})
        EXPECT_THROW(readFile(endless), Exception) << endless;
}

TEST(Files, StayAsTheyWereWhenOnlyAPartCanBeWritten)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath("page.html");
    writeFile(file, "old");
    // Both sizes exceed the limit of 5000 bytes, so a beginning could be written but not the rest.
    for (const int size : {10'000, 100'000}) {
        const SmallFiles full(5000);
        EXPECT_THROW(writeFile(file, QByteArray(size, 'n')), Exception) << size;
    }
    EXPECT_EQ(readFile(file), "old");
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files | QDir::Hidden), QStringList("page.html"));
}

TEST(Files, OfAShareThatIsAwayAreGivenUpTogether)
{
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    // A wait for each of the hundred folders in turn would make the test a hundred times as long.
    for (int folder = 0; folder < 100; ++folder)
        EXPECT_FALSE(responds(QStringLiteral("/mnt/%1/page.html").arg(folder)));
}

TEST(Files, OfAShareWhoseFoldersAreOnlyRememberedAreAway)
{
    SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    share.remember();
    EXPECT_FALSE(responds(QStringLiteral("/mnt")));
}

TEST(Files, OfAShareThatFallsSilentAreGivenUp)
{
    const SilentShare share;
    const QTemporaryDir aside;
    const QByteArray elsewhere = aside.path().toLocal8Bit();
    // Moves the silent share aside and puts a working one in its place, so that /mnt answers at
    // first.
    if (!share.isMounted || mount("/mnt", elsewhere.constData(), nullptr, MS_MOVE, nullptr) || mount("share", "/mnt", "tmpfs", 0, nullptr))
        GTEST_SKIP() << "only root can mount";
    const auto over = qScopeGuard([&] {
        umount2("/mnt", MNT_DETACH);
        umount2(elsewhere.constData(), MNT_DETACH); // still there where a busy computer has given up before it began to read
    });
    // Brings the silent share back over /mnt just before looking, so it falls silent in the middle
    // of the reading. The path is copied because the reading may still run when the test has gone
    // on.
    const auto read = [elsewhere] {
        mount(elsewhere.constData(), "/mnt", nullptr, MS_MOVE, nullptr);
        return QFileInfo::exists(QStringLiteral("/mnt/page.html"));
    };
    EXPECT_THROW(readFrom(QStringLiteral("/mnt"), read), Exception);
}

TEST(Files, OfADiskThatIsOutAreAway)
{
    const QTemporaryDir folder;
    const QString disk = folder.filePath("disk"), table = folder.filePath("fstab");
    const QByteArray point = disk.toLocal8Bit();
    QDir().mkdir(disk);
    writeFile(table, "LABEL=site " + point + " ext4 nofail,user 0 2\n");
    // A mount namespace of its own, made private, keeps the changed fstab and the mounts below
    // from the rest of the system.
    if (unshare(CLONE_NEWNS) || mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr)
        || mount(table.toLocal8Bit().constData(), "/etc/fstab", nullptr, MS_BIND, nullptr))
        GTEST_SKIP() << "only root can mount";
    // The table lists the disk but nothing is mounted there, so it and what lies below are away. A
    // folder beside it responds even though it doesn't exist.
    EXPECT_FALSE(responds(disk));
    EXPECT_FALSE(responds(disk + "/sitemaps/"));
    EXPECT_TRUE(responds(folder.filePath("sitemaps")));
    ASSERT_EQ(mount("none", point.constData(), "tmpfs", 0, nullptr), 0);
    EXPECT_TRUE(responds(disk + "/sitemaps/"));
    umount(point.constData());
    // With something in it, the bare folder counts as in use, though the disk is still not
    // mounted.
    QDir().mkdir(disk + "/www");
    EXPECT_TRUE(responds(disk + "/sitemaps/")) << "used as a folder";
    umount2("/etc/fstab", MNT_DETACH);
}
