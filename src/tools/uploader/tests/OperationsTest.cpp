/*
 * Copies, deletes, renames and changes attributes between a local folder and the test server's
 * folder, mostly in both directions with the same expectations. A test fills both sides, queues
 * the answers for the boxes to come, runs the operation and compares what is on disk and what was
 * asked. File dates matter throughout: the server lists March 1, 2005, so a local file dated
 * January or February counts as older and one just written as newer. What an upload recorded also
 * affects later copies, so the order of the steps within a test is part of it.
 */
#include "Site.h"

using testing::HasSubstr;
using Operations = Site;

static int modeOf(const QString &path)
{
    return int(std::filesystem::status(path.toStdString()).permissions());
}

// Returns nothing because ASSERT_TRUE needs a void function; on a failure it leaves this helper
// but not the test that called it.
static void writtenAt(const QDateTime &time, const QTemporaryDir &folder, const QStringList &names)
{
    for (const QString &name : names) {
        QFile file(folder.filePath(name));
        // ReadWrite keeps the contents, where WriteOnly alone would empty the file.
        ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.setFileTime(time, QFile::FileModificationTime));
    }
}

static void writtenOn(const QDate &day, const QTemporaryDir &folder, const QStringList &names)
{
    writtenAt(day.startOfDay(), folder, names);
}

TEST_F(Operations, CarryASiteUpAndDownAndDeleteIt)
{
    // Names that differ in case only, that look like escaped ones, that aren't valid UTF-8 or
    // begin with a dot; contents with mixed line ends, zeros or nothing; and a folder that is
    // empty. Each is something a careless transfer would change or leave out.
    const Files site{{"a.htm", "small"}, {"A.htm", "capital"}, {"50% #1/100%25 x.htm", "a\r\nb\n"}, {"стр/ок/пусто/", ""}, {"стр/0", ""},
                     {TextOf("caf\xE9/\xFF.bin"), QByteArray(600000, '\0')}, {".htaccess", "deny"}};
    put(local, site);
    // The same site must arrive unchanged whichever system the server claims to run.
    for (const char *system : {"215 UNIX", "215 Windows_NT"}) {
        server.intercept([=](Session &s) { return s.verb == "SYST" && s.say(system); });
        open();
        const int listings = server.heard("LIST");
        // Where letter case doesn't count, the second page would replace the first.
        answers = system[4] == 'W' ? QStringList{"Overwrite"} : QStringList();
        EXPECT_TRUE(upload());
        EXPECT_EQ(contents(remote), site);
        EXPECT_EQ(server.heard("LIST") - listings, 2) << "the target, and again for the panel";

        answers = {"Yes all"};
        // Emptied first, so that what is compared below can only have come from the server.
        DeleteFiles(all(here()), here(), &form);
        EXPECT_EQ(names(here()), "..");
        EXPECT_TRUE(download());
        EXPECT_EQ(contents(local), site);
        EXPECT_EQ(QFileInfo(local.filePath("a.htm")).lastModified().date(), QDate(2005, 3, 1)) << "as the server lists it";

        answers = {"Yes all"};
        DeleteFiles(all(there()), there(), &form);
        EXPECT_EQ(contents(remote), Files());
        ftp->Disconnect();
    }
    std::filesystem::remove_all(local.path().toStdString()); // Qt can't name them all
}

TEST_F(Operations, KeepNamesThatOnlyWindowsRefuses)
{
    // Both ":" and "?" are ordinary characters on Unix, and mail folders and saved web pages do
    // use them.
    const Files account{{"mail/1609459200.M1P2.a:2,S", "Hello"}, {"www/tea.php?id=2", "Tea"}};
    put(local, account);
    open();
    EXPECT_TRUE(upload());
    EXPECT_EQ(contents(remote), account);
    answers = {"Yes all"};
    DeleteFiles(all(here()), here(), &form);
    EXPECT_TRUE(download());
    EXPECT_EQ(contents(local), account);
    ftp->Disconnect();

    server.intercept([](Session &s) { return s.verb == "SYST" && s.say("215 Windows_NT"); });
    open();
    answers = {"OK all"}; // one question, however many there are
    EXPECT_TRUE(upload());
    // The two files from the first upload are still there under their own names, and the two
    // renamed ones join them.
    EXPECT_EQ(contents(remote).size(), 4);
    EXPECT_EQ(contents(remote)["mail/1609459200.M1P2.a_2,S"] + contents(remote)["www/tea.php_id=2"], "HelloTea");
}

TEST_F(Operations, AskAboutWhatExists)
{
    // 5 + 5 + 3 + 3 + 3 bytes make the 19 that DoneSize must reach, whether a file was sent or
    // skipped.
    const Files source{{"d/1", "whole"}, {"d/2", "whole"}, {"d/3", "new"}, {"d/4", "new"}, {"d/5", "new"}};
    const Files target{{"d/1", "WH"}, {"d/2", "W"}, {"d/3", "older"}, {"d/4", "older"}};
    // An answer for all files holds for one kind of question. "1" and "2" are shorter on the
    // target and could be resumed; "3" and "4" are longer there, so they are asked about
    // separately. That is why the first case needs "Overwrite all" twice, and why "Resume all" is
    // followed by single answers. "5" exists nowhere yet, but after "Cancel" it isn't copied
    // either.
    const struct { QStringList answers; Files result; bool succeeds; } cases[] = {
        {{"Overwrite all", "Overwrite all"}, source, true},
        {{"Resume all", "Skip", "Overwrite", "OK"}, // "WH" isn't what the page begins with
         {{"d/1", "whole"}, {"d/2", "whole"}, {"d/3", "older"}, {"d/4", "new"}, {"d/5", "new"}}, true},
        {{"Skip all", "Cancel", "OK"}, target, false},
    };
    for (const bool uploads : {true, false}) {
        const QTemporaryDir &from = uploads ? local : remote, &to = uploads ? remote : local;
        for (const auto &c : cases) {
            put(from, source);
            // Clears what the previous case has left, or "5" would exist already.
            QDir(to.filePath("d")).removeRecursively();
            put(to, target);
            if (uploads)
                writtenOn(QDate::currentDate().addDays(-1), to, {"d/2"}); // so no beginning
            else
                writtenOn({2005, 2, 1}, to, target.keys());
            open();
            RefreshFolder(here());
            const auto VT = ScanSelectedFolders(&form, all(uploads ? here() : there()), {}, false);
            // Sorted by name, so that the questions come in the order of the answers.
            VT->Compare = [](TVNode &a, TVNode &b, int &, int &) { return a.GetName().compare(b.GetName()); };
            VT->Sort(VT->GetRoot(), true, zqStSkinTree::stASC);
            answers = c.answers;
            EXPECT_EQ(CopyFiles(*VT, uploads ? there() : here(), &form), c.succeeds);
            EXPECT_EQ(contents(to), c.result) << uploads;
            // No answer may be left over, which would mean that a question wasn't asked.
            EXPECT_EQ(answers, QStringList());
            EXPECT_EQ(asked.last().contains("/3\" was skipped"), c.result["d/3"] == "older" && c.succeeds) << asked.last();
            if (c.succeeds) {
                EXPECT_EQ(VT->DoneSize, 19);
            }
            ftp->Disconnect();
        }
    }
}

// "For all files" is meant for older ones, not for a colleague's later work on the server, nor for one's own here.
TEST_F(Operations, AskAnewAboutWhatWasChangedLater)
{
    // "17.90" and "19.90" have the same length, so the size can't tell that the price has changed.
    // "z" is the same on both sides and must not be asked about.
    const Files older{{"a", "older"}, {"b", "older"}}, newOnes{{"a", "mine"}, {"b", "mine"}};
    const Files changed{{"price", "17.90"}, {"text", "theirs"}}, before{{"price", "19.90"}, {"text", "old"}}, copied{{"z", "same"}};
    // Takes the first map by value, so the constants stay as they are, and lets later entries
    // replace earlier ones.
    const auto all = [](Files files, const Files &more, const Files &others) { return files.insert(more), files.insert(others), files; };
    server.intercept([](Session &s) { return s.verb == "SIZE" && s.say("502 Not implemented"); });
    for (const bool uploads : {true, false}) {
        const QTemporaryDir &from = uploads ? local : remote, &to = uploads ? remote : local;
        put(from, all(newOnes, before, copied));
        put(to, all(older, changed, copied));
        // Makes "price" and "text" later on the target in both directions. For an upload the local
        // ones go back to February, before the server's March. For a download the local ones stay
        // as just written, and "a" and "b" go back instead.
        writtenOn({2005, 2, 1}, local, uploads ? all(before, copied, {}).keys() : older.keys()); // the server's are of March
        open();
        asked.clear();
        // The first answer covers "a" and "b". The two changed files are asked about again and
        // kept, and the last box reports them as skipped.
        answers = {"Overwrite all", "Skip", "Skip", "OK"};
        EXPECT_TRUE(uploads ? upload() : download());
        EXPECT_EQ(contents(to), all(newOnes, changed, copied)) << uploads;
        EXPECT_TRUE(asked.value(1).contains("written later")) << asked.value(1);
        ftp->Disconnect();
    }
}

// A colleague's new price is lost as well when the user changes something else later.
TEST_F(Operations, AskAnewAboutWhatWasChangedSinceTheLastCopy)
{
    for (const bool uploads : {true, false}) {
        const QTemporaryDir &from = uploads ? local : remote, &to = uploads ? remote : local;
        const Files before{{"a", "old"}, {"b", "old"}}, mine{{"a", "my edit"}, {"b", "my edit"}}, theirs{{"b", "their price"}};
        put(local, before);
        writtenOn({2005, 1, 1}, local, before.keys());
        open();
        // This copy is what the later question refers to: it leaves a record of how both sides
        // were.
        EXPECT_TRUE(upload());
        put(to, theirs);
        // On the server, 20 seconds ahead makes the time differ for certain from that of the
        // upload. The local file is dated February, still before the server's March, so comparing
        // the two dates alone wouldn't show the change.
        writtenAt(uploads ? QDateTime::currentDateTime().addSecs(20) : QDate(2005, 2, 1).startOfDay(), to, theirs.keys());
        put(from, mine); // the server lists March 2005
        RefreshFolder(there());
        asked.clear();
        answers = {"Overwrite all", "Skip", "OK"};
        EXPECT_TRUE(uploads ? upload() : download());
        EXPECT_EQ(contents(to), (Files{{"a", "my edit"}, {"b", "their price"}})) << uploads;
        EXPECT_TRUE(asked.value(1).contains("isn't as the last copy left it")) << asked.value(1);
        ftp->Disconnect();
        // Both sides start empty in the second direction.
        for (const QTemporaryDir *side : {&local, &remote})
            EXPECT_TRUE(QFile::remove(side->filePath("a")) && QFile::remove(side->filePath("b")));
    }
}

// "Skip" for all files doesn't hold for one that holds more now.
TEST_F(Operations, TellWhoseWorkALongerFileWouldReplace)
{
    put(local, {{"a", "old"}, {"b", "old"}});
    writtenOn({2005, 1, 1}, local, {"a", "b"});
    open();
    EXPECT_TRUE(upload());
    put(remote, {{"b", "theirs"}});
    // Moved ahead so that the change can't fall into the same moment as the upload before it.
    writtenAt(QDateTime::currentDateTime().addSecs(20), remote, {"b"});
    // "b" now has 14 bytes here and 6 on the server, as if an upload had broken off. It was
    // somebody's edit, and the question must say so.
    put(local, {{"a", "new"}, {"b", "my longer text"}});
    RefreshFolder(there());
    asked.clear();
    answers = {"Skip all", "Skip", "OK"};
    EXPECT_TRUE(upload());
    EXPECT_TRUE(asked.value(1).contains("isn't as the last copy left it")) << asked.value(1);
}

// The server lists March in any case: its clock may show another zone.
TEST_F(Operations, AskAnewAboutWhatIsNewerThanARestoredBackup)
{
    // The last copy was of a file dated February 1. One from February 2 is simply newer work. One
    // from January 1 is older than what was sent before, so the server's copy counts as the later
    // one.
    const struct { QDate written; bool isBackup; } cases[] = {{{2005, 2, 2}, false}, {{2005, 1, 1}, true}};
    for (const auto &c : cases) {
        put(local, {{"a", "last week's work"}});
        writtenOn({2005, 2, 1}, local, {"a"});
        // Without the file of the previous case the first upload has nothing to ask.
        std::filesystem::remove(remote.filePath("a").toStdString());
        open();
        EXPECT_TRUE(upload());
        put(local, {{"a", "another version"}});
        writtenOn(c.written, local, {"a"});
        asked.clear();
        answers = {"Overwrite"};
        EXPECT_TRUE(upload());
        EXPECT_EQ(asked.value(0).contains("written later"), c.isBackup) << asked.value(0);
        ftp->Disconnect();
    }
}

TEST_F(Operations, SendNoPageThatIsThereAlready)
{
    // Same contents under different dates, so that only comparing the bytes can show that there is
    // nothing to send.
    const Files site{{"a", "same"}, {"b", "same"}, {"c", "same"}};
    put(local, site);
    put(remote, site);
    writtenOn({2005, 2, 1}, local, site.keys());
    std::atomic<int> loaded, sent;
    // Counts and returns false, so the server still does its work. A comparison adds 1 when it
    // holds and 0 otherwise.
    server.intercept([&](Session &s) { return loaded += s.verb == "RETR", sent += s.verb == "STOR", false; });
    // To overwrite, all three pages are loaded for comparison and found equal. To skip, just one
    // is loaded.
    const struct { QStringList answers; int loaded; } cases[] = {{{"Overwrite all"}, 3}, {{"Skip all", "OK"}, 1}}; // before the first question
    for (const auto &c : cases) {
        loaded = sent = 0;
        open();
        answers = c.answers;
        EXPECT_TRUE(upload());
        EXPECT_EQ(loaded, c.loaded);
        EXPECT_EQ(sent, 0);
        ftp->Disconnect();
    }
}

TEST_F(Operations, MoveNothingAgainThatNobodyHasChanged)
{
    put(local, {{"page", "same"}, {"photo", QByteArray(100000, 'x')}});
    open();
    EXPECT_TRUE(upload());
    std::atomic<int> moved = 0;
    // Installed after the first upload, so that its transfers aren't counted. Loading a page to
    // compare it counts as moving too: the record of the last copy has to be enough.
    server.intercept([&](Session &s) { return moved += s.verb == "RETR" || s.verb == "STOR", false; });
    for (const bool uploads : {true, false}) {
        answers = {"Overwrite all"};
        EXPECT_TRUE(uploads ? upload() : download());
        EXPECT_EQ(moved, 0) << uploads;
    }
}

TEST_F(Operations, SendWhatWasEditedSinceItWasFound)
{
    put(local, {{"style.css", "a {}"}});
    put(remote, {{"style.css", "a {}"}});
    writtenOn({2005, 2, 1}, local, {"style.css"});
    open();
    // The scan notes 4 bytes. The edit below makes them 9 before the copy begins, so question and
    // transfer must go by the file as it is then, not by the scan.
    const auto found = ScanSelectedFolders(&form, all(here()), {}, false);
    put(local, {{"style.css", "a {} b {}"}});
    answers = {"Overwrite"};
    EXPECT_TRUE(CopyFiles(*found, there(), &form));
    EXPECT_EQ(contents(remote)["style.css"], "a {} b {}");
    EXPECT_THAT(asked.value(0).toStdString(), HasSubstr("New: 9 bytes"));
}

TEST_F(Operations, SendWhatWasSavedDuringTheLastUpload)
{
    put(local, {{"price", "17.90"}});
    writtenOn({2005, 2, 1}, local, {"price"});
    open();
    server.intercept([this](Session &s) {
        // Replaces the file while its first upload is under way. The new one has the same length
        // and another content, and the rename puts it there in one step.
        if (s.verb == "STOR" && server.heard("STOR") == 1) { // as editors do
            put(local, {{"new", "19.90"}});
            EXPECT_FALSE(std::rename(qPrintable(local.filePath("new")), qPrintable(local.filePath("price"))));
        }
        return false;
    });
    EXPECT_TRUE(upload());
    RefreshFolder(there());
    answers = {"Overwrite"};
    // The first upload must not be recorded as having sent the new contents, or this one would
    // take "19.90" for sent already.
    EXPECT_TRUE(upload());
    EXPECT_EQ(contents(remote)["price"], "19.90");
}

TEST_F(Operations, AskAboutHiddenFilesThatNoListingTells)
{
    put(local, {{".htaccess", "new"}});
    put(remote, {{".htaccess", "older"}});
    // The listing succeeds but is empty, as with servers that keep dot files to themselves. Taking
    // that for a free name would replace the file unasked.
    server.intercept([](Session &s) { return s.verb == "LIST" && s.deliver({}); });
    open();
    answers = {"Skip", "OK"};
    EXPECT_TRUE(upload());
    EXPECT_EQ(contents(remote), (Files{{".htaccess", "older"}}));
}

TEST_F(Operations, ResumeNoPageWhoseSizeTheServerKeepsToItself)
{
    put(local, {{"page", "whole"}});
    put(remote, {{"page", "WH"}}); // an old one
    // Without SIZE it can't be confirmed how much is there. Sending just the rest behind "WH"
    // would give "WHole", so the whole page is sent in spite of "Resume".
    server.intercept([](Session &s) { return s.verb == "SIZE" && s.say("502 Not implemented"); });
    open();
    answers = {"Resume"};
    EXPECT_TRUE(upload());
    EXPECT_EQ(contents(remote), (Files{{"page", "whole"}}));
}

TEST_F(Operations, AskAboutFilesOfAServerThatTakesOptionsForNames)
{
    put(local, {{"page", "new"}});
    put(remote, {{"page", "older"}});
    for (const bool refuses : {false, true}) {
        // Such a server looks for a file called "-a": one refuses, the other returns an empty
        // list. In both cases the page is seen only if the folder is listed again without the
        // option.
        server.intercept([refuses](Session &s) { return s.verb == "LIST" && s.argument == "-a" && (refuses ? s.say("550 -a: No such file") : s.deliver({})); });
        open();
        EXPECT_EQ(names(there()), "page");
        answers = {"Skip", "OK"};
        EXPECT_TRUE(upload());
        EXPECT_EQ(contents(remote), (Files{{"page", "older"}}));
        ftp->Disconnect();
    }
}

TEST_F(Operations, TakeWhatIsFilteredAndChecked)
{
    put(local, {{"a/x.htm", "12"}, {"a/y.htm", "345"}, {"a/z.gif", ""}, {"b/c/z.gif", ""}, {"empty/", ""}});
    open();
    answers = {"OK"};
    // Folders have to pass the filter, as what they hold is reached through them. With emptyFolder
    // off, those without a matching file are left out, here "b" and "empty".
    const auto VT = ScanSelectedFolders(&form, all(here()), [](const TVNode &node, bool &emptyFolder) {
        emptyFolder = false;
        return AsFile(&node)->GetIsFolder() || AsFile(&node)->Ext == ".htm";
    }, true);
    // 2 + 3 bytes in the two pages of "a".
    EXPECT_EQ(asked, QStringList{"5 bytes in 2 file(s)\n in 1 directory"});
    // Unchecked after the count was shown, "y.htm" must not be copied any more.
    VT->Check(FindFromThisNode(VT->GetRoot()->GetFirstChild(), "y.htm"), zqStSkinBaseControl::caUncheck);
    EXPECT_TRUE(CopyFiles(*VT, there(), &form));
    EXPECT_EQ(contents(remote), (Files{{"a/x.htm", "12"}}));
    EXPECT_EQ(names(there()), "a");
    // The entry that leads up is nothing to copy, so there is no list at all.
    EXPECT_FALSE(CreateVTListCopy({FindFromThisNode(here(), "..")}));
}

TEST_F(Operations, FollowLinksOnlyToCopyAndNeverInACircle)
{
    // "shared/back" leads to the folder whose link leads here, so following both would go round
    // without end. "self" and "up" below do it within a single step.
    const Files shared{{"shared/x", "x"}, {"shared/back", "-> ../site"}};
    for (const bool uploads : {true, false}) {
        const QTemporaryDir &from = uploads ? local : remote, &to = uploads ? remote : local;
        put(from, shared);
        put(from, {{"site/to", "-> ../shared"}, {"site/file", "-> ../shared/x"}, {"site/self", "-> ."}, {"site/up", "-> .."}});
        if (uploads)
            put(from, {{"site/system", "-> /sys"}});
        open();
        TVNode *const source = uploads ? here() : there(), *const target = uploads ? there() : here();
        EXPECT_TRUE(CopyFiles({FindFromThisNode(source, "site")}, target, &form));
        // The links arrive as the real folder and file they lead to, and those that close a circle
        // are left out.
        EXPECT_EQ(contents(to), (Files{{"site/to/x", "x"}, {"site/file", "x"}}));

        const int mode = modeOf(from.filePath("shared/x"));
        SetAttribute({FindFromThisNode(source, "site")}, source, &form, {.attributes = uploads ? "R" : "rwx------", .subfolders = true});
        // Attributes go down into subfolders but not through links, so the file outside the folder
        // stays as it was.
        EXPECT_EQ(modeOf(from.filePath("shared/x")), mode);
        answers = uploads ? QStringList{"Yes", "Yes"} : QStringList{"Yes"};
        DeleteFiles({FindFromThisNode(source, "site")}, source, &form);
        // Deleting removes the links themselves. Their targets, "shared/back" included, are all
        // still there.
        EXPECT_EQ(contents(from), shared);
        ftp->Disconnect();
        for (const QString &folder : {from.filePath("shared"), to.filePath("site")})
            std::filesystem::remove_all(folder.toStdString());
    }
}

TEST_F(Operations, DeleteOnlyWhatIsConfirmed)
{
    put(local, {{"a/kept", ""}, {"a/gone", ""}, {"b/x", ""}, {"c", ""}, {"d/x", ""}, {"e", ""}});
    chmod(qPrintable(local.filePath("a/kept")), 0444);
    open();
    // "Yes" is for folder "a", the first "Skip" for the read-only file in it and the second for
    // "b". "c" goes without a question of its own, and "Cancel" at "d" also spares "e", which
    // comes after it.
    answers = {"Yes", "Skip", "Skip", "Cancel"};
    DeleteFiles(all(here()), here(), &form);
    EXPECT_EQ(contents(local).keys(), (QStringList{"a/kept", "b/x", "d/x", "e"}));
    EXPECT_THAT(asked.value(1).toStdString(), HasSubstr("This file is marked \"Read Only\"!"));
}

TEST_F(Operations, TellThatAnAbortLeavesOutTheRest)
{
    put(local, {{"a", "new"}, {"b", "new"}, {"c", "new"}});
    server.intercept([](Session &s) { return s.verb == "STOR" && s.argument.endsWith("b") && s.say("550 Denied"); });
    for (const bool aborts : {true, false}) {
        open();
        answers = {aborts ? "Abort" : "Ignore", "OK"};
        // Named one by one, so that "b" fails with one file before it and one behind it.
        EXPECT_FALSE(CopyFiles({FindFromThisNode(here(), "a"), FindFromThisNode(here(), "b"), FindFromThisNode(here(), "c")}, there(), &form));
        EXPECT_EQ(contents(remote), (aborts ? Files{{"a", "new"}} : Files{{"a", "new"}, {"c", "new"}}));
        EXPECT_THAT(asked.last().toStdString(), HasSubstr("/b: "));
        // After "Ignore" the rest was still copied, so the report must not claim a stop.
        EXPECT_EQ(asked.last().contains("stopped before the end"), aborts) << asked.last();
        ftp->Disconnect();
        // The second round should send "a" without being asked about it.
        QFile::remove(remote.filePath("a"));
    }
}

TEST_F(Operations, DeleteNothingAfterAnAbortedScan)
{
    const Files site{{"a", ""}, {"locked/x", ""}};
    put(remote, site);
    open();
    // The folder "locked" can't be read. Giving up there must spare "a" as well, although it was
    // found before.
    answers = {"Abort", "OK"};
    DeleteFiles(all(there()), there(), &form);
    EXPECT_EQ(contents(remote), site);
}

TEST_F(Operations, ChangeOnlyTheChosenAttributes)
{
    for (const QTemporaryDir *side : {&local, &remote}) {
        put(*side, {{"d/inner", ""}, {"f", ""}});
        chmod(qPrintable(side->filePath("f")), 0640);
        chmod(qPrintable(side->filePath("d/inner")), 0604);
        chmod(qPrintable(side->filePath("d")), 0750);
    }
    const auto modes = [](const QTemporaryDir &side) { return QList{modeOf(side.filePath("d")), modeOf(side.filePath("d/inner")), modeOf(side.filePath("f"))}; };
    open();
    // A question mark leaves a right as it is. "d" goes from rwxr-x--- to rwxrw---x, which is
    // 0761, and "f" from 0640 to 0661. Without subfolders "inner" keeps its 0604.
    SetAttribute(all(there()), there(), &form, {.attributes = "????w-??x"});
    EXPECT_EQ(modes(remote), (QList{0761, 0604, 0661}));
    EXPECT_EQ(FindFromThisNode(there(), "f")->Rights, "rw-rw---x");
    SetAttribute(all(there()), there(), &form, {.attributes = "???r-?---", .subfolders = true});
    EXPECT_EQ(modes(remote), (QList{0740, 0640, 0640}));
    // With subfolders included, a folder gets the right to enter wherever it gets the right to
    // read: "d" becomes 0755 while the files get the 0644 that was asked for.
    SetAttribute(all(there()), there(), &form, {.attributes = "rw-r--r--", .subfolders = true});
    EXPECT_EQ(modes(remote), (QList{0755, 0644, 0644})) << "the whole site would be closed";
    SetAttribute(all(there()), there(), &form, {.attributes = "rwxr--r--", .subfolders = true});
    EXPECT_EQ(modes(remote), (QList{0755, 0744, 0744})) << "to its visitors";
    SetAttribute({FindFromThisNode(there(), "d")}, there(), &form, {.attributes = "rwxr-xr--"});
    EXPECT_EQ(modes(remote), (QList{0754, 0744, 0744})) << "a single folder may be closed";

    const QDateTime date(QDate(2020, 7, 1), QTime(12, 30));
    SetAttribute(all(here()), here(), &form, {.attributes = "R", .newDate = date});
    // "R" takes away the right to write and leaves the others: 0750 becomes 0550 and 0640 becomes
    // 0440.
    EXPECT_EQ(modes(local), (QList{0550, 0604, 0440}));
    EXPECT_EQ(QFileInfo(local.filePath("f")).lastModified(), date);
    // The minus gives the right to write back to the owner alone, which restores both modes
    // exactly.
    SetAttribute(all(here()), here(), &form, {.attributes = "-"});
    EXPECT_EQ(modes(local), (QList{0750, 0604, 0640}));

    server.intercept([](Session &s) { return s.verb == "SITE" && s.say("500 Unknown"); });
    answers = {"Ignore all", "OK"};
    SetAttribute(all(there()), there(), &form, {.attributes = "rwxrwxrwx"});
    // One "Ignore all" covers both failures, but the report still names each of them.
    EXPECT_THAT(asked.last().toStdString(), HasSubstr("/d/: 500 Unknown\n/f: 500 Unknown"));
}

TEST_F(Operations, TellThatALinkHasNoAttributes)
{
    for (const QTemporaryDir *side : {&local, &remote})
        put(*side, {{"link", "-> ../elsewhere"}});
    open();
    for (TVNode *const folder : {here(), there()}) {
        answers = {"Ignore", "OK"};
        SetAttribute(all(folder), folder, &form, {.attributes = "R"});
        EXPECT_THAT(asked.last().toStdString(), HasSubstr("/link: A link has no attributes of its own."));
    }
}

TEST_F(Operations, MakeFoldersAndRenameButReplaceNothing)
{
    put(local, {{"a", "1"}, {"b", "2"}});
    put(remote, {{"a", "1"}, {"b", "2"}});
    open();
    for (TVNode *folder : {here(), there()}) {
        // "../out" is refused and asked for again. The second request for "50% #1" returns the
        // folder that is there. "b" exists, so that rename is given up, and "B" is accepted as a
        // different name.
        answers = {"=../out", "OK", "=50% #1", "=50% #1", "=b", "Ignore", "=B"};
        const TBaseFiles *const made = MakeFolder(folder, "New folder", &form);
        ASSERT_TRUE(made);
        EXPECT_EQ(MakeFolder(folder, "New folder", &form), made);
        EXPECT_FALSE(Rename(FindFromThisNode(folder, "a"), &form));
        EXPECT_THAT(asked.last().toStdString(), HasSubstr("exists already"));
        const TBaseFiles *const renamed = Rename(FindFromThisNode(folder, "a"), &form);
        EXPECT_EQ(renamed, FindFromThisNode(folder, "B"));
        EXPECT_EQ(contents(folder == here() ? local : remote), (Files{{"50% #1/", ""}, {"B", "1"}, {"b", "2"}}));
    }
    // The line break would end the command and turn the rest of the name into a second one, which
    // must not reach the server.
    answers = {"=x\r\nDELE b", "Ignore"};
    EXPECT_FALSE(MakeFolder(there(), "", &form));
    EXPECT_EQ(server.heard("DELE"), 0);
}

TEST_F(Operations, ChangeTheCaseOfANameWhereBothAreOne)
{
    put(local, {{"Index.html", "1"}});
    const auto path = [&](const char *name) { return QFile::encodeName(local.filePath(name)); };
    // Two hard links stand for one file that answers to both names. On a disk that ignores case
    // the second name exists already, which serves as well.
    ASSERT_TRUE(!link(path("Index.html").constData(), path("index.html").constData()) || errno == EEXIST); // as a USB stick finds it by either name
    open();
    answers = {"=index.html"};
    // The new name is found on disk, but it is the same file, so it must not count as one that
    // exists already.
    EXPECT_TRUE(Rename(FindFromThisNode(here(), "Index.html"), &form));
}
