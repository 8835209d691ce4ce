// Servers that break down, fall silent or lie.
#include "Site.h"
#include <csignal>
#include <sys/resource.h>

using testing::HasSubstr;
using Hostile = Site;

// Builds one line as a DOS-style server lists it. A file gets the size 4, which is the length of
// the "evil" that the first test delivers.
static QByteArray dosLine(const QByteArray &name, bool isFolder)
{
    return "01-15-05  10:30AM  " + QByteArray(isFolder ? "<DIR>" : "4") + "  " + name + "\r\n";
}

TEST_F(Hostile, NamesLeadNowhereOutsideTheTarget)
{
    put(local, {{"in/target/", ""}});
    // A handler that returns true has answered the command itself; on false the test server goes
    // on as usual. Here CWD agrees to any folder and notes it, so that LIST can tell the root from
    // what lies below. The root offers names that climb up, start with a slash or end in "..", and
    // any other folder holds one file, "child".
    server.intercept([](Session &s) {
        if (s.verb == "CWD")
            return s.folder = s.argument, s.say("250 There");
        if (s.verb == "LIST")
            return s.deliver(s.folder != "/" ? dosLine("child", false)
                                             : dosLine("..", true) + dosLine("../a", true) + dosLine("../b", true) + dosLine("/c", false)
                                     + "-rw-r--r-- 1 a b 4 Mar 1 2005 x/..\r\n");
        return s.verb == "RETR" && s.deliver("evil");
    });
    open();
    ASSERT_TRUE(GoNodeFromPath(localRoot, local.filePath("in/target")));
    // The boxes take these answers in turn. ".." is no better as a new name, so it takes a second
    // one, "safe", to go on, and "/c" is stored as "_c". Both files end up below in/target.
    answers = {"Cancel", "=..", "OK", "=safe", "OK", "OK"};
    EXPECT_FALSE(download());
    EXPECT_EQ(contents(local), (Files{{"in/target/safe/child", "evil"}, {"in/target/_c", "evil"}}));
    EXPECT_THAT(asked.last().toStdString(), HasSubstr("../a/: Invalid file name"));

    answers = {"Ignore all", "OK"};
    // Names like these must not reach the server in a delete command, as it would apply them
    // outside the folder that is shown.
    DeleteFiles(all(there()), there(), &form);
    EXPECT_EQ(server.heard("DELE") + server.heard("RMD"), 0);
}

TEST_F(Hostile, WhatHasNoEndIsEnded)
{
    put(remote, {{"d/", ""}});
    open();
    // The first listing sends blocks of 20000 lines, 500000 bytes each, until sending fails
    // because the client has hung up. In the second, each folder holds two more, so the tree has
    // no bottom. In the third, a link leads back to its own folder. The last is no listing at all.
    const struct { std::function<bool(Session &)> list; QStringList answers; const char *told; } cases[] = {
        {[](Session &s) { return s.transfer([&] { for (const QByteArray lines = dosLine("x", false).repeated(20000); Session::send(s.data, lines);) {} }); },
         {"Abort", "OK"}, "no end"},
        {[](Session &s) { return s.deliver(dosLine("a", true) + dosLine("b", true)); }, {"OK"}, "too deep"},
        {[](Session &s) { return s.deliver("lrwxrwxrwx 1 a b 1 Mar 1 2005 again -> .\r\n"); }, {"OK"}, "Too many links"},
        {[](Session &s) { return s.deliver("what\r\nis this\r\n"); }, {"Abort", "OK"}, "unknown form"},
    };
    for (const auto &c : cases) {
        server.intercept([list = c.list](Session &s) {
            return s.verb == "CWD" ? s.folder = s.argument, s.say("250 There") : s.verb == "LIST" && list(s);
        });
        answers = c.answers;
        EXPECT_FALSE(download());
        EXPECT_THAT(asked.last().toStdString(), HasSubstr(c.told));
    }
}

TEST_F(Hostile, AFailedListingOverwritesNothing)
{
    put(local, {{"d/page", "new"}});
    put(remote, {{"d/page", "old"}});
    open();
    for (const QByteArray end : {"450 Busy", "426 Broken", "226 Transfer done (but failed to open directory).", "226 Output truncated to 0 matches"}) {
        // The second digit picks the way to fail: "450" has a 5 and is said in place of a listing,
        // while "426" and "226" follow an empty one. Even a 226 can mean failure, so its text
        // counts too. Taking the folder for empty would overwrite the page unasked.
        server.intercept([=](Session &s) { return s.verb == "LIST" && s.folder == "/d" && (end[1] == '5' ? s.say(end) : s.deliver({}, end)); });
        answers = {"Ignore", "OK"};
        EXPECT_FALSE(upload());
        EXPECT_THAT(asked.last().toStdString(), HasSubstr("d/page: " + end.toStdString()));
        EXPECT_EQ(contents(remote)["d/page"], "old");
    }
}

TEST_F(Hostile, AFolderThatIsListedInPartIsShownAndFilled)
{
    put(local, {{"b", "new"}, {"c", "new"}});
    put(remote, {{"d/a", "old"}, {"d/b", "old"}});
    open();
    // "b" is on the server too, but the listing leaves it out and admits that only in its closing
    // reply.
    server.intercept([](Session &s) {
        return s.verb == "LIST" && s.folder == "/d" && s.deliver("-rw-r--r-- 1 0 0 3 Jan 15 10:30 a\r\n", "226 Output truncated to 1 matches");
    });
    answers = {"OK"};
    EXPECT_TRUE(GoNodeFromPath(there(), "d"));
    EXPECT_EQ(names(there()), ".. a");
    EXPECT_THAT(asked.last().toStdString(), HasSubstr("only the first 1 items"));
    // The skip is for "b": it has to be asked about although the panel doesn't show it. "c" is new
    // and goes up without a question.
    answers = {"Skip", "OK"};
    EXPECT_TRUE(upload());
    EXPECT_EQ(contents(remote), (Files{{"d/a", "old"}, {"d/b", "old"}, {"d/c", "new"}}));
    answers = {"Ignore", "OK"};
    GoNodeFromPath(there(), "/");
    EXPECT_FALSE(download()) << "some are missing";
    EXPECT_EQ(contents(local)["d/a"], "old");
    ASSERT_TRUE(GoNodeFromPath(there(), "d"));
    // The first call tries "b", which exists unseen, and gives up at "Ignore". The second takes
    // "=e" and succeeds.
    answers = {"=b", "Ignore", "=e"};
    for (int i = 0; i < 2; ++i)
        Rename(FindFromThisNode(there(), "a"), &form);
    EXPECT_EQ(contents(remote), (Files{{"d/b", "old"}, {"d/c", "new"}, {"d/e", "old"}}));
    server.intercept([](Session &s) { return s.verb == "LIST" && s.say("450 Busy"); });
    answers = {"OK"};
    RefreshFolder(there());
    EXPECT_THAT(asked.last().toStdString(), HasSubstr("Busy"));
}

TEST_F(Hostile, RetryFinishesADownloadAndTheOldFileStaysWholeTillThen)
{
    put(remote, {{"new", "0123456789"}, {"old", "0123456789"}});
    put(local, {{"old", "the old one"}});
    open();
    std::atomic<bool> down = false;
    std::atomic<int> count = 0;
    // Every other RETR, starting with the first, sends "ABCD" without a closing reply and hangs
    // up. From then on any command is cut off until "down" is cleared. "ABCD" differs from the
    // real beginning, so the result shows which bytes were kept.
    server.intercept([&](Session &s) {
        if (s.verb == "RETR" && count++ % 2 == 0)
            return down = true, s.deliver("ABCD", {}), s.hangUp();
        return down && s.hangUp();
    });
    QList<Files> seen;
    beforeAnswer = [&] {
        seen += contents(local);
        // At the first question the server stays down, so that retry fails as well. From the
        // second on it is up again.
        down = seen.size() == 1; // the first retry comes too early
    };
    answers = {"Retry", "Retry", "Overwrite", "Retry"};
    EXPECT_TRUE(download());
    // "new" was continued from byte 4, hence "ABCD456789". "old" has broken off by now too, yet
    // its former contents are still in place; later it is loaded from its start.
    EXPECT_EQ(seen.last(), (Files{{"new", "ABCD456789"}, {"old", "the old one"}}));
    EXPECT_EQ(contents(local), (Files{{"new", "ABCD456789"}, {"old", "0123456789"}}));
    EXPECT_TRUE(ftp->GetConnected());
    EXPECT_EQ(ftp->GetFTPState(), sfIdle);
    // The handler refers to variables of this test, so it has to go before they do.
    server.intercept({});
}

TEST_F(Hostile, AServerThatContinuesNothingGetsTheWholeFile)
{
    put(local, {{"page", "0123456789"}});
    put(remote, {{"page", "0123"}});
    open();
    // Appending to the "0123" that is there fails, so the retry has to send the page from its
    // beginning.
    server.intercept([](Session &s) { return s.verb == "APPE" && s.say("451 page: Append/Restart not permitted, try again"); });
    answers = {"Resume", "Retry"};
    EXPECT_TRUE(upload());
    EXPECT_EQ(contents(remote), (Files{{"page", "0123456789"}}));
}

TEST_F(Hostile, AFullDiskAndARefusedFolderAreAskedAbout)
{
    put(local, {{"d/page", "0123456789"}});
    open();
    // Takes in the whole upload but keeps 4 bytes of it, as a disk does that fills up on the way.
    const auto full = [this](Session &s) {
        return s.verb == "STOR" && s.transfer([&] { put(remote, {{"d/page", FtpServer::receive(s.data).left(4)}}); }, "452 Disk full");
    };
    server.intercept([](Session &s) { return s.verb == "MKD" && s.say("550 Denied"); });
    // The first question is about the refused folder. Replacing the handler before it is answered
    // lets the retry make the folder, and then the page meets the full disk.
    beforeAnswer = [&] { server.intercept(full); };
    answers = {"Retry", "Ignore", "OK"};
    EXPECT_FALSE(upload());
    EXPECT_THAT(asked.last().toStdString(), testing::AllOf(HasSubstr("\"/d/page\" was cut off"), HasSubstr("452 Disk full")));

    // The disk is still full at the first question, with two answers left, and has room at the
    // second, so that the retry gets through.
    beforeAnswer = [&] { server.intercept(answers.size() == 2 ? full : std::function<bool(Session &)>()); };
    answers = {"Overwrite", "Retry"};
    EXPECT_TRUE(upload());
    EXPECT_EQ(contents(remote), contents(local));
}

TEST_F(Hostile, AFullLocalDiskLeavesTheOldFile)
{
    put(remote, {{"large", QByteArray(3 << 20, 'x')}});
    put(local, {{"large", "old"}});
    open();
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit is lowered, to 2 MiB for a file of 3 MiB. With the hard limit unchanged
    // it can be raised again.
    const rlimit small{2 << 20, usual.rlim_max};
    // By default this signal ends the process. Ignored, it lets the write fail with an error that
    // the download can report.
    signal(SIGXFSZ, SIG_IGN);
    beforeAnswer = [&] {
        EXPECT_EQ(contents(local), (Files{{"large", "old"}}));
        setrlimit(RLIMIT_FSIZE, answers.size() == 2 ? &small : &usual);
    };
    answers = {"Overwrite", "Retry"};
    EXPECT_TRUE(download());
    // Needed in case the second question didn't come; the limit would otherwise hold for the tests
    // that follow.
    setrlimit(RLIMIT_FSIZE, &usual);
    EXPECT_THAT(asked.last().toStdString(), HasSubstr("Cannot write"));
    // Compared outside EXPECT_EQ, which would print megabytes on a failure.
    EXPECT_TRUE(contents(local) == contents(remote));
}

// The time-out is an hour, so only the cancel ends these.
TEST_F(Hostile, SilenceIsCancelledInEveryPhase)
{
    put(local, {{"up/page", "1"}});
    put(remote, {{"down/page", "1"}});
    ftp->FTPSettings.TimeOut = 3600;
    // Makes the server leave one command without a reply, or with afterData let the data pass and
    // hold back just the closing reply. Returning true keeps the server from answering by itself.
    const auto silentAt = [&](const QByteArray &verb, bool afterData, const std::function<void()> &cancel) {
        server.intercept([=, this](Session &s) {
            if (s.verb != verb)
                return false;
            if (afterData)
                s.transfer([&] { verb == "STOR" ? void(FtpServer::receive(s.data)) : void(Session::send(s.data, "1")); }, {});
            // The silence is for one command; what the client sends after the cancel is answered
            // again.
            server.intercept({});
            // The handler's thread need not be the form's, so the timer is started by way of the
            // form's event loop. The 50 ms let the client get into its wait first.
            QMetaObject::invokeMethod(&form, [=, this] { QTimer::singleShot(50, &form, cancel); }, Qt::QueuedConnection);
            return true;
        });
    };
    for (const char *verb : {"USER", "SYST", "LIST"}) {
        silentAt(verb, false, [&] { ftp->Cancel(); });
        EXPECT_FALSE(ftp->Connect(true));
        EXPECT_EQ(ftp->GetError_string(), "! Canceled") << verb;
    }
    open();
    // Where a file was on its way, with RETR and STOR, a report follows that wants its "OK". The
    // other phases are expected to end without a box.
    const struct { const char *verb; bool afterData, uploads; QStringList answers; } cases[] = {
        {"CWD", false, false, {}}, {"LIST", true, false, {}},     {"EPSV", false, false, {}}, {"RETR", true, false, {"OK"}},
        {"MKD", false, true, {}},  {"STOR", true, true, {"OK"}},
    };
    for (const auto &c : cases) {
        silentAt(c.verb, c.afterData, [&] { EXPECT_TRUE(CancelProgress(&form)); });
        answers = c.answers;
        EXPECT_FALSE(c.uploads ? CopyFiles({FindFromThisNode(here(), "up")}, there(), &form) : download()) << c.verb;
        EXPECT_EQ(ftp->GetFTPState(), sfIdle) << c.verb;
    }

    // Closing in the middle of a transfer must end the wait too, but leaves the state at
    // sfClosePlugin, not sfIdle.
    silentAt("STOR", false, [&] { ftp->TryClose(); });
    EXPECT_FALSE(CopyFiles({FindFromThisNode(here(), "up")}, there(), &form));
    EXPECT_EQ(ftp->GetFTPState(), sfClosePlugin);
}

TEST_F(Hostile, TheFormIsClosedToInputOnlyDuringTheWork)
{
    put(local, {{"page", QByteArray(5000, 'x')}});
    open();
    const QPushButton on("On", &form);
    QPushButton off("Off", &form);
    off.setEnabled(false);
    server.intercept([](Session &s) { return s.verb == "STOR" && s.say("550 Denied"); });
    // With two answers left the work is still going on and the button must be off. With one left
    // it is the final report, and the button must be on again.
    beforeAnswer = [&] { EXPECT_EQ(on.isEnabled(), answers.size() == 1); };
    answers = {"Ignore", "OK"};
    EXPECT_FALSE(upload());
    // The server refused the page before taking any of it, so there is no partial file to warn
    // about.
    EXPECT_FALSE(asked.last().contains("cut off"));
    EXPECT_TRUE(on.isEnabled());
    EXPECT_FALSE(off.isEnabled());
}
