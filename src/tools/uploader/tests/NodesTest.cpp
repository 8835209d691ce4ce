/*
 * Checks how files, folders and links of both sides become nodes of the two panels, and how moving
 * among them works. Local tests change the real disk and wait until the panel has followed, or
 * mount file systems that fail or don't answer, for which they need root and are skipped
 * otherwise. Server tests shape the replies with a handler, then connect and compare names, paths,
 * dates or states. Several of them keep a pointer to a node and compare it later, as a refresh
 * must not replace nodes that still have their file.
 */
#include "SilentShare.h"
#include "Site.h"
#include "platform/system/Responds.h"
#include <fcntl.h>
#include <sys/mount.h>

using namespace zqStSkinBaseControl;
using testing::HasSubstr;
using Nodes = Site;

TEST(FileNames, KeepTheirBytes)
{
    // Besides good UTF-8 there are Latin-1 bytes, an encoded surrogate, a byte order mark and a
    // stray continuation byte behind a whole character. A plain conversion would replace or drop
    // some of these, and the file could no longer be found by its name.
    for (const QByteArray bytes : {"plain", "стр\xF0\x9F\x92\x80", "caf\xE9.htm", "\xFF\xD0", "\xED\xB2\x80", "\xEF\xBB\xBFmark", "\xF0\x9F\x92\x80\x80"})
        EXPECT_EQ(BytesOf(TextOf(bytes)), bytes);
    // A bad byte must not spoil the characters before it.
    EXPECT_EQ(TextOf("стр\xE9").left(3), "стр");
}

TEST_F(Nodes, OfALocalFolderStayAndFollowTheDisk)
{
    put(local, {{"a.htm", "1"}, {"A.HTM", "22"}, {".git/", ""}, {"old", ""}, {"link", "-> .git"}});
    open();
    EXPECT_EQ(names(here()), ".. .git A.HTM a.htm link old");
    const TBaseFiles *const page = FindFromThisNode(here(), "A.HTM"), *const link = FindFromThisNode(here(), "link");
    // The extension is in small letters though the name isn't, so ".HTM" and ".htm" count as one
    // type.
    EXPECT_EQ(std::tuple(page->Path, page->Ext, page->FileSize), std::tuple(local.filePath("A.HTM"), ".htm", 2));
    // A link to a folder acts as a folder, and PathLink keeps the target as it is written in the
    // link.
    EXPECT_EQ(std::tuple(link->GetIsFolder(), link->Link, link->PathLink), std::tuple(true, fl_Sim, ".git"));
    EXPECT_TRUE(FindFromThisNode(here(), ".git")->GetState() & vsHidden);

    // A change right behind a refresh is shown as well.
    localTree.OnChangeNode = [&, once = true](TVirtualTree &, TVNode *, int, int flags) mutable {
        // Adds the file right after the first reading has ended, too late to be part of it.
        // Without the exchange every refresh would write again and so cause the next one.
        if (flags == (cnRead | cnAfter) && std::exchange(once, false))
            put(local, {{"later", ""}});
    };
    QFile::rename(local.filePath("old"), local.filePath("new"));
    EXPECT_TRUE(QTest::qWaitFor([&] { return names(here()) == ".. .git A.HTM a.htm later link new"; }, 20000));
    // The same node as before the refresh, not just one of the same name.
    EXPECT_EQ(FindFromThisNode(here(), "A.HTM"), page);

    put(local, {{"A.HTM", "edited in place"}});
    // The size goes from 2 to 15 though no name in the folder has changed.
    EXPECT_TRUE(QTest::qWaitFor([&] { return page->FileSize == 15; }, 20000));
}

TEST_F(Nodes, StayWhenADiskMountedAmongThemHasLostItsConnection)
{
    put(local, {{"a.htm", "1"}, {"server/", ""}});
    const QByteArray folder = BytesOf(local.filePath("server"));
    // Without this device the descriptor is -1, the mount fails and the test is skipped.
    const int connection = ::open("/dev/fuse", O_RDWR);
    const QByteArray options = "fd=" + QByteArray::number(connection) + ",rootmode=40000,user_id=0,group_id=0";
    const bool isMounted = !mount("server", folder.constData(), "fuse", 0, options.constData());
    // Closing the descriptor ends the connection while the mount stays, so any question about
    // "server" now fails. It has to come after mount(), which needs the open descriptor.
    close(connection);
    if (!isMounted)
        GTEST_SKIP() << "only root can mount";
    // Detaches the mount however the test ends, since the temporary folder can't be removed with
    // it inside.
    const auto unmount = qScopeGuard([&] { umount2(folder.constData(), MNT_DETACH); });
    open();
    EXPECT_EQ(names(here()), ".. a.htm server");
}

TEST_F(Nodes, AskNothingOfASharesServer)
{
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    // The link leads into the share. Finding out what its target is would mean waiting for the
    // server that is silent.
    put(local, {{"a.htm", "1"}, {"nas", "-> /mnt/site"}});
    EXPECT_TRUE(GoNodeFromPath(localRoot, local.path()));
    EXPECT_EQ(names(here()), ".. a.htm nas");
    ASSERT_TRUE(GoNodeFromPath(localRoot, "/"));
    EXPECT_TRUE(names(here()).contains(" mnt "));
    EXPECT_EQ(names(FindFromThisNode(localRoot->RootList[sv_VMyComp], "Network devices")), ".. /mnt");
    // Proves that the share was silent indeed; with one that answers, the checks above would show
    // nothing.
    EXPECT_FALSE(platform::responds("/mnt/site", std::chrono::milliseconds(50)));
}

TEST_F(Nodes, AreReadAgainThoughTheirShareIsAwayByNow)
{
    // The folder has to be open before the share covers it, so that the refresh is the first to
    // meet the silence.
    ASSERT_TRUE(GoNodeFromPath(localRoot, "/mnt"));
    const TVNode *const folder = here();
    const SilentShare share("fuse.gvfsd-fuse");
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    answers = {"OK"};
    RefreshFolder(here());
    EXPECT_THAT(asked, testing::ElementsAre("/mnt/ doesn't answer. The computer or disk that has it may be switched off."));
    EXPECT_EQ(here(), folder);
}

TEST_F(Nodes, LeadUpWhenTheirFolderIsGone)
{
    put(local, {{"50% #1/b/c/", ""}, {"stays", ""}});
    ASSERT_TRUE(GoNodeFromPath(localRoot, local.filePath("50% #1/./b/c/")));
    const TVNode *const deepest = here();
    // A wrong letter case, a way through a file and a relative path. None of them may move the
    // panel, which the step up from "deepest" shows next.
    for (const QString &nowhere : {local.filePath("50% #1/B"), local.filePath("stays/x"), QString("relative")})
        EXPECT_FALSE(GoNodeFromPath(localRoot, nowhere));
    // Going up returns the folder that was left, not the one that is open now.
    EXPECT_EQ(GoUpLevel(localTree), deepest);
    EXPECT_EQ(AsFile(here())->Path, local.filePath("50% #1/b/"));

    QDir(local.filePath("50% #1")).removeRecursively();
    // With "50% #1" gone, "b" and its parent are gone too, so the panel climbs to the nearest
    // folder that still exists.
    EXPECT_TRUE(QTest::qWaitFor([&] { return names(here()) == ".. stays"; }, 20000));

    ASSERT_TRUE(GoNodeFromPath(localRoot, "/"));
    EXPECT_FALSE(CanDelete(here()));
    // Above the root of the disk comes "My Computer", where no folder can be made.
    EXPECT_TRUE(Execute(FindFromThisNode(here(), "..")));
    EXPECT_EQ(here()->GetName(), "My Computer");
    EXPECT_FALSE(CanMakeFolder(here()));
    EXPECT_TRUE(FindFromThisNode(here(), QDir::homePath()));
}

TEST_F(Nodes, OfAServerBeginWhereTheSettingsSay)
{
    put(remote, {{"home/ann/www/", ""}, {"var/site/", ""}});
    // Only sets the folder in which a login begins; returning false leaves the reply to the
    // server.
    server.intercept([](Session &s) {
        if (s.verb == "PASS")
            s.folder = "/home/ann";
        return false;
    });
    // "/" means the login folder here, not the server's root. "/www" doesn't exist at the root and
    // is therefore looked for below the login folder, while "/var/site" is taken as it stands.
    // What is missing opens the login folder, the one place among these without a way up.
    const struct { const char *start, *opened; bool canGoUp; } cases[] = {
        {"", "/home/ann/", false},        {"/", "/home/ann/", false},
        {"www", "/home/ann/www/", true},  {"/home/ann/www", "/home/ann/www/", true},
        {"/www", "/home/ann/www/", true}, {"missing", "/home/ann/", false},
        {"/var/site", "/var/site/", true},
    };
    for (const auto &c : cases) {
        ftp->FTPSettings.FTPStartDir = c.start;
        ASSERT_TRUE(ftp->Connect(true)) << c.start;
        EXPECT_EQ(AsFile(there())->Path, c.opened) << c.start;
        EXPECT_EQ(CanUpLevel(remoteTree), c.canGoUp) << c.start;
        const bool isMissing = c.start == QString("missing");
        EXPECT_EQ(ftp->MissingFolder(), isMissing ? "missing" : "");
        ftp->Disconnect();
        // Disconnecting stores the folder that was open as the next start. A missing one stays as
        // it was typed, so that it isn't lost.
        EXPECT_EQ(ftp->FTPSettings.FTPStartDir, isMissing ? "missing" : c.opened);
    }
}

TEST_F(Nodes, OfAServerAreListedAndLinksFollowed)
{
    put(remote, {{".cache/", ""}, {".profile", ""}, {"README", "abc"}, {"deep/er/x", ""}, {"to", "-> deep/er"}, {"tofile", "-> README"}, {"locked/", ""}});
    open();
    TVNode *const top = there();
    EXPECT_EQ(names(top), ".cache .profile README deep locked to tofile");
    EXPECT_TRUE(FindFromThisNode(top, ".cache")->GetState() & vsHidden);
    // A leading dot hides a folder but not a file.
    EXPECT_FALSE(FindFromThisNode(top, ".profile")->GetState() & vsHidden);
    // A lone dot stands for "no extension".
    EXPECT_EQ(FindFromThisNode(top, "README")->Ext, ".");
    EXPECT_FALSE(CanDelete(top));

    answers = {"OK"};
    for (const char *closed : {"README", "tofile", "locked"})
        EXPECT_FALSE(Execute(FindFromThisNode(top, closed))) << closed;
    // One box for three attempts: the file and the link to a file are turned down without asking
    // the server for a folder, and only "locked" brings its refusal.
    EXPECT_EQ(asked, QStringList{"550 No way."});
    EXPECT_TRUE(Execute(FindFromThisNode(top, "to")));
    // The path is that of the target, not "/to/", so "../.." leads from there to the root.
    EXPECT_EQ(AsFile(there())->Path, "/deep/er/");
    EXPECT_EQ(names(there()), ".. x");
    EXPECT_TRUE(GoNodeFromPath(there(), "../.."));
    EXPECT_EQ(there(), top);
}

TEST_F(Nodes, OfAServerShowTheirDatesByOurClock)
{
    const QByteArray zoneBefore = qgetenv("TZ");
    const auto moveTo = [](const QByteArray &zone) {
        // An empty value stands for a variable that wasn't set, so restoring it removes TZ again.
        // tzset() makes the C library take over the change.
        zone.isEmpty() ? qunsetenv("TZ") : qputenv("TZ", zone);
        tzset();
    };
    // In this notation the sign is reversed: "UTC-3" lies three hours east, so 11:20 here is 08:20
    // in UTC.
    moveTo("UTC-3");
    // Two days back, the file is recent enough for a listing with a time instead of a year, and
    // not in the future in any of the zones.
    const QDateTime written(QDate::currentDate().addDays(-2), QTime(11, 20));
    const auto stamp = [](const QDateTime &time) { return time.toString("yyyyMMddhhmmss").toLatin1(); };
    enum { Exactly, ByMdtm, ByItsOwnClock, Never };
    for (const int tells : {Exactly, ByMdtm, ByItsOwnClock, Never}) {
        for (const int zone : {-9, 0, 3, 11}) {
            // What the server's own clock showed. For zone -9 it is 23:20 on the day before, which
            // is why the day is compared as well.
            const QDateTime listed = written.toOffsetFromUtc(zone * 3600);
            server.intercept([=](Session &s) {
                // The answers differ in what can be trusted: MLST states UTC, MDTM may state UTC
                // or the server's own time, and the last kind answers neither. LIST shows the
                // server's own time throughout.
                if (s.verb == "MLST" && tells == Exactly)
                    return s.say("250-Here\r\n type=file;modify=" + stamp(written.toUTC()) + "; /page\r\n250 End");
                if (s.verb == "MDTM" && tells != Never)
                    return s.say("213 " + stamp(tells == ByItsOwnClock ? listed : written.toUTC()));
                return s.verb == "LIST" && s.deliver(QLocale::c().toString(listed, "'-rw-r--r-- 1 a b 1 'MMM d hh:mm' page\r\n'").toLatin1());
            });
            ASSERT_TRUE(ftp->Connect(true));
            // The offset can be worked out from MLST, or from an MDTM that differs from the
            // listing. Otherwise the listed time is shown unchanged.
            const bool isKnown = tells == Exactly || (tells == ByMdtm && zone); // in GMT both answers would be the same by its own clock
            EXPECT_EQ(AsFile(FindFromThisNode(there(), "page"))->FileDate.toString("d hh:mm"), (isKnown ? written : listed).toString("d hh:mm"))
                << tells << ", " << zone;
            ftp->Disconnect();
        }
    }
    moveTo(zoneBefore);
}

TEST_F(Nodes, TellTheStateOfTheConnection)
{
    QList<TSTFTPState> states;
    QStringList log;
    ftp->OnChangeState = [&](TSTFTPState state) { states += state; };
    ftp->FTPLogs.OnLines = [&](const QStringList &lines) { log += lines; };
    // The last one is no FTP reply at all but the greeting of an SSH server, and must lead to the
    // same advice.
    for (const char *refusal : {"530 Non-anonymous sessions must use encryption.", "503 Use AUTH first.", "SSH-2.0-OpenSSH_9.2p1"}) {
        states.clear();
        server.intercept([=](Session &s) { return s.verb == "USER" && s.say(refusal); });
        EXPECT_FALSE(ftp->Connect(true));
        EXPECT_THAT(ftp->GetError_string().toStdString(), HasSubstr("demands an encrypted connection")) << refusal;
    }

    server.intercept({});
    // After a second without work the connection has to send NOOP by itself.
    ftp->FTPSettings.SendCommandTime = 1;
    ASSERT_TRUE(ftp->Connect(true));
    EXPECT_TRUE(QTest::qWaitFor([&] { return log.contains("> NOOP") && log.last() == "200 Fine"; }, 20000));
    ftp->Disconnect();
    // Without these commands nothing is sent any more, so the loss must be noticed from the closed
    // connection alone.
    ftp->FTPSettings.SendCommand = false;
    ASSERT_TRUE(ftp->Connect(true));
    server.hangUp();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !ftp->GetConnected(); }, 20000));
    // The first two are from the last refusal, as the list is cleared before each one. Then come a
    // connection with its disconnect and one that the server ended.
    EXPECT_EQ(states, (QList{sfConnect, sfLostConnect, sfConnect, sfIdle, sfDisconnect, sfIdle, sfConnect, sfIdle, sfLostConnect}));

    const QByteArray file = platform::readFile(platform::programFile("LOG/Uploader.log"));
    EXPECT_TRUE(file.contains("> PASS *Hidden*"));
    EXPECT_FALSE(file.contains("s3cret") || log.join(u' ').contains("s3cret"));
    ftp->FTPLogs.OnLines = {};
}
