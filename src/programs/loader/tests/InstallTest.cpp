/*
 * Runs the update engine inside the test process and checks what an update does to files and
 * registry, and that one which is refused or fails leaves them as they were. Install lays out a
 * small program, install() puts an update in place as if downloaded and sets the loader mode, and
 * run() calls the engine's exported entry. The mode and the updates folder outlive a call, so a
 * second run() without install() acts as the next start of the loader. BoxUser plays the person:
 * buttons holds the answers and told collects the texts of the boxes. expectAsBefore() is the
 * common check after a rollback.
 */
#include "Installing.h"
#include "Patchcommon/ProgressWindow.h"
#include "child.h"
#include "platform/objects/Exception.h"
#include "platform/threads/Messages.h"
#include "shoot.h"
#include "zqBase/uPrograms.h"
#include <QLabel>
#include <QPushButton>

using namespace Patchcommon;
using testing::_, testing::Contains, testing::ElementsAre, testing::IsEmpty;

namespace {

// Matches a text that has these words anywhere in it, so that a test can leave out paths and the
// rest of a message. It nests inside ElementsAre and AllOf.
MATCHER_P(Says, words, "")
{
    return arg.contains(words);
}

// Has something for each entry of everything() to replace, delete or overwrite. The snapshot is
// taken last in the constructor, when all files are there.
struct Install : Installing
{
    Install()
    {
        put("bin/tool", "old tool", QFile::ExeOwner);
        put("lib/a.so", "old a");
        put("lib/gone/deep/b.TMP", "b");
        put("lib/gone/c.txt", "c");
        Registry::setValue("Test\\Kept", "Flag", true);
        Registry::setValue("Test\\Old\\Inner", "List", QStringList{"x", "y"});
        before = files();
    }

    // One of each thing that an update can do.
    static ProgramUpdate everything()
    {
        // Entries lean on one another. "elsewhere" would delete the same a.so that "a" replaces,
        // so a.so survives only if OS=WinXP keeps that entry from applying. "settings" has
        // UPDATE_2 written above UPDATE_1. In the command texts a doubled quote stands for one
        // quote, and paths mix upper and lower case, as {APP}\BIN\Tool for bin/tool.
        return {.entries = {
                    {"tool", "new tool", "PATH={APP}\\BIN\\Tool"},
                    {"sub/second", "second", "UPDATE=Copy(\"{upd}\\sub\\second\", \"{app}/bin/second\")"},
                    {"a", ProgramUpdate::packed("new a, in blocks", 5), "PACK=1\nPATH={sys}\\a.so\nTIMESTAMP=132223968000000000\nPRIO=1"},
                    {"data", "new data", "PATH={app}\\share\\sorvane\\New\\data.txt"},
                    {"elsewhere", {}, "PATH={sys}\\a.so\nUPDATE=Delete()\nOS=WinXP"},
                    {"clean", {}, R"(UPDATE=Delete("{sys}\gone\*.tmp", "1", "true"))"},
                    {"settings", {}, R"(UPDATE_2=RegSetStringValue("HKCU", "\Test\Kept", "Flag", "{source_rev} ""to"" {target_rev}") DeleteRegKey("", "Test\Old")
UPDATE_1=RegSetDwordValue("hklm", "New\Key", "Number", "7") RegSetBinaryValue("", "Test\Kept", "Bytes", "1,2,300"))"},
                }};
    }
    // The content of the entry is itself the shell program that its UPDATE runs. It works in
    // {app}, so a relative name such as "never" in "touch never" becomes a file that files() would
    // list.
    static ProgramUpdate::Entry script(const QByteArray &name, const QByteArray &text, const QByteArray &more = {})
    {
        return {name, QByteArray("#!/bin/sh\n" + text), "UPDATE=Exec(\"\", \"\", \"{app}\")\n" + more};
    }

    static int run() { return platform::exported<int()>("Patchengine", "InitUpdateEngine")(); }
    // The order matters: the update has to be on disk and the mode set before the engine is
    // called, for it takes no arguments and finds its work through these two.
    static int install(const ProgramUpdate &update)
    {
        update.asDownloaded();
        SetLoaderMode(lmUpdate);
        return run();
    }
    // Looked up at each use, because the engine makes the window itself and hands out no pointer
    // to it. Call it only while the engine is at work: with no such window the whole test program
    // ends.
    static TProgressWindow &window()
    {
        for (QWidget *each : QApplication::topLevelWidgets()) {
            if (const auto found = dynamic_cast<TProgressWindow *>(each))
                return *found;
        }
        qFatal("There is no progress window");
    }
    // Pass what tells one round of a loop from another, since it is printed with each failure.
    void expectAsBefore(const char *what = "") const
    {
        // This compares names, contents and the right to run, hidden files included, so a
        // temporary file left behind fails here too.
        EXPECT_EQ(files(), before) << what;
        EXPECT_EQ(core("Revision"), 1) << what;
        // The type is checked and not just the value: everything() overwrites this flag with a
        // string, and a rollback that put back "true" as text would otherwise go unnoticed.
        EXPECT_EQ(Registry::value("Test\\Kept", "Flag").typeId(), QMetaType::Bool) << what;
        EXPECT_EQ(Registry::valueNames("Test\\Kept"), QStringList{"Flag"}) << what;
        EXPECT_EQ(Registry::value("Test\\Old\\Inner", "List"), QStringList({"x", "y"})) << what;
        // The update creates this key, so undoing it means that the key goes, not only its value.
        EXPECT_FALSE(Registry::exists("HKEY_LOCAL_MACHINE\\New")) << what;
        EXPECT_EQ(GetLoaderMode(), lmRolledBack) << what;
    }

    // Sorted lines from files(). A test that adds files of its own has to take it again before it
    // installs.
    QStringList before;
};

} // namespace

// After the update each entry has left its trace, and a second one on top shows that revisions are
// carried on from one to the next.
TEST_F(Install, DoesWhatTheListSaysAndClearsUp)
{
    ASSERT_EQ(install(everything()), UpdateInstalled);
    EXPECT_THAT(user.told, IsEmpty());
    // The list is complete and sorted, so a file too many fails as well. The * shows that both
    // programs in bin can be run. b.TMP is gone though the pattern says *.tmp, and c.txt beside it
    // stays. The two lines given by Says are files that the engine writes itself.
    EXPECT_THAT(files(), ElementsAre("bin/second*=second", "bin/tool*=new tool", "lib/a.so=new a, in blocks", "lib/gone/c.txt=c", Says("  New/data.txt\n"),
                                     Says("Revision=2"), "share/sorvane/New/data.txt=new data"));
    // The folder had only b.TMP in it and goes with that file.
    EXPECT_FALSE(QFile::exists(app("lib/gone/deep")));
    // TIMESTAMP counts steps of 100 ns from the year 1601: 13222396800 seconds, less the
    // 11644473600 up to 1970, are 1577923200, which is 2 January 2020 at 0:00 UTC.
    EXPECT_EQ(QFileInfo(app("lib/a.so")).lastModified(), QDate(2020, 1, 2).startOfDay(Qt::UTC));
    EXPECT_EQ(Registry::value("Test\\Kept", "Flag"), "1 \"to\" 2");
    // Only the low byte of each number is kept: 300 is 0x12C and becomes 0x2C.
    EXPECT_EQ(Registry::value("Test\\Kept", "Bytes"), QByteArray("\1\2\x2C"));
    EXPECT_EQ(Registry::value("HKEY_LOCAL_MACHINE\\New\\Key", "Number"), 7);
    EXPECT_FALSE(Registry::exists("Test\\Old"));
    EXPECT_EQ(GetLoaderMode(), lmNormal);
    // All that was downloaded or unpacked is cleared away after a success; the log stays.
    EXPECT_EQ(QDir(GetUpdatesDir()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList{"Log"});

    // From 2 straight to 5: a revision needn't be the next one, only a newer one. The old
    // revisions are collected in order, here "1,2".
    ASSERT_EQ(install({.revision = 5, .name = "Autumn"}), UpdateInstalled);
    EXPECT_EQ(QVariantList({core("Revision"), core("revision_name"), core("old_revision")}), QVariantList({5, "Autumn", "1,2"}));
}

TEST_F(Install, UndoesEverythingWhenAStepFails)
{
    // The notes are kept outside the installation, where neither the rollback nor the comparison
    // of files touches them.
    const QTemporaryDir notes;
    // Makes a RESTORE command that writes down its name and what lib/a.so holds at that moment.
    // The notes thus tell both the order of the undoing and how far it had come.
    const auto noting = [&](const QByteArray &text) {
        return QByteArray("RESTORE=Exec(\"/bin/sh\", \"-c \"\"echo " + text + " $(cat lib/a.so) >> " + notes.filePath("order").toUtf8() + "\"\"\", \"{app}\")");
    };
    ProgramUpdate update = everything();
    // PRIO=9 puts this step ahead of "a" with its PRIO=1, so it is undone after a.so.
    update.add({"first", {}, "PRIO=9\nUPDATE=Delete(\"{app}\\nothing\")\n" + noting("first")});
    update.add(script("failing", "exit 1", noting("last")));
    // This one comes after the failure. It is not run, and so its RESTORE must not be run either.
    update.add(script("never", "touch never", noting("never")));
    user.onBox = [](QMessageBox &box) { shoot(box, "install-failed"), shoot(window(), "install-rolled-back"); };

    ASSERT_EQ(install(update), UpdateRolledBack);
    EXPECT_THAT(user.told, ElementsAre(Says("will roll back to the previous state"), "The update has been rolled back."));
    expectAsBefore();
    // Undoing goes backwards and begins with the failed step itself: its command still sees the
    // new a.so, while that of the first step sees the old one again.
    EXPECT_EQ(platform::readFile(notes.filePath("order")), "last new a, in blocks\nfirst old a\n");
}

TEST_F(Install, RollsBackPastARestoreCommandThatAlwaysFails)
{
    ProgramUpdate update = everything();
    update.add(script("failing", "exit 1", "RESTORE=Exec(\"/bin/false\")"));
    // No leaves the rollback unfinished: the mode stays at lmUpdating, and the next start has to
    // take it up.
    user.buttons = {"No"};
    ASSERT_EQ(install(update), UpdatePending);
    // exchange() empties the list, so that the next check sees only the boxes that come after
    // this.
    EXPECT_THAT(std::exchange(user.told, {}), ElementsAre(Says("will roll back"), testing::AllOf(Says("/bin/false"), Says("without this step?"))));
    EXPECT_EQ(GetLoaderMode(), lmUpdating);

    user.buttons = {"Yes"};
    // The same command fails again and the question comes back. With Yes this one step is left out
    // and all the others are still undone.
    EXPECT_EQ(run(), UpdateRolledBack);
    EXPECT_THAT(user.told, ElementsAre(Says("rollback process was interrupted"), Says("without this step?"), "The update has been rolled back."));
    expectAsBefore();
}

// Not even root can write beside a file whose name is nearly too long.
TEST_F(Install, RollsBackPastAFileThatCannotBeReplaced)
{
    // A file name on Linux has at most 255 bytes, so 250 leave five for whatever is added to make
    // the name of a file beside it.
    const QByteArray name(250, 'n');
    QFile::copy(app("lib/a.so"), app("short"));
    ASSERT_TRUE(QFile::rename(app("short"), app(name)));
    // Taken again, because the snapshot of the constructor doesn't know the long name.
    before = files();
    ProgramUpdate update = everything();
    update.add({"x", "new", "PATH={app}/" + name});
    EXPECT_EQ(install(update), UpdateRolledBack);
    EXPECT_THAT(user.told, ElementsAre(Says("Cannot create"), Says("will roll back"), _));
    expectAsBefore();
}

TEST_F(Install, RefusesWhatIsNotThePublishersBeforeAnyChange)
{
    ProgramUpdate update = everything();
    // With PRIO=9 this would be the first to run. If the engine did any step before its checks
    // were complete, the file "ran" would show up in expectAsBefore().
    update.add(script("run", "touch ran", "PRIO=9"));
    // Changes one bit in the middle of a file. The length stays, so only a check of the content
    // can notice it.
    const auto flip = [](const char *name) {
        QByteArray bytes = platform::readFile(GetUpdatesDir() + '/' + name);
        bytes[bytes.size() / 2] = char(bytes[bytes.size() / 2] ^ 1);
        platform::writeFile(GetUpdatesDir() + '/' + name, bytes);
    };
    // Puts an answer and the list cut out of it straight into the updates folder. The two agree
    // with each other, so the refusal has to come from the key, the revision or the kind of update
    // and not from a mismatch.
    const auto keepUnchecked = [](const ProgramUpdate &other) {
        const QByteArray answer = other.answer();
        platform::writeFile(GetUpdatesDir() + "/update.answer", answer);
        platform::writeFile(GetUpdateListPath(), answer.left(answer.indexOf("---END_DATA")).mid(answer.indexOf("[revision.cfg]")));
    };
    const std::pair<const char *, std::function<void()>> cases[] = {
        {"not signed", [&] { flip("update.answer"); }},
        {"not signed", [&] { flip("update.lst"); }},
        {"not the one that was signed", [&] { flip("data"); }},
        {"not the one that was signed", [&] { QFile::remove(GetUpdatesDir() + "/a"); }},
        {"not signed", [&] { keepUnchecked({.key = QByteArray(32, 'x'), .entries = update.entries}); }},
        {"not newer", [&] { keepUnchecked({.revision = 1, .entries = update.entries}); }},
        {"not that of a program update", [&] { keepUnchecked({.entries = {{"1A2B", "", "FileName=\\DB\\sekb.qdb"}}}); }},
    };
    for (const auto &[reason, spoil] : cases) {
        // Each round begins with a whole update, since the last one was spoilt. install() can't be
        // used here: the spoiling has to come between the download and the run.
        update.asDownloaded();
        spoil();
        SetLoaderMode(lmUpdate);
        EXPECT_EQ(run(), UpdateRolledBack) << reason;
        // Just one box: as nothing was begun, nothing is said about rolling back, though the
        // result and the mode are those of a rollback.
        EXPECT_THAT(std::exchange(user.told, {}), ElementsAre(Says(reason)));
        expectAsBefore(reason);
    }
}

// The unsound entry is added behind all of everything(), and still no earlier step may have been
// done. So every command, RESTORE included, has to be read and checked before the first is carried
// out.
TEST_F(Install, RefusesUnsoundCommandsBeforeAnyChange)
{
    const QTemporaryDir outside;
    // files() lists files and doesn't follow links to folders, so this link needn't be in the
    // snapshot.
    QFile::link(outside.path(), app("link"));
    // Some near misses: if the unset variable became empty, the pattern would be {app}\\* and
    // match the program's own files; lib\..\..\x climbs one folder above {app}; {app}2 begins with
    // the same letters but is a neighbour. Contents written {} and "" differ too, for a QByteArray
    // is null in the one case and only empty in the other.
    const std::pair<const char *, ProgramUpdate::Entry> cases[] = {
        {"is no command", {"x", "", R"(UPDATE=Delete("{app}\x") Erase("{app}\y"))"}},
        {"is no command", {"x", "", R"(RESTORE=Delete("{app}\x") and so on)"}},
        {"is not set", {"x", {}, R"(UPDATE=Delete("{app}\%NO_SUCH_VARIABLE%\*", "1"))"}},
        {"outside", {"x", "", R"(PATH={app}\lib\..\..\x)"}},
        {"outside", {"x", "", R"(PATH={app}\link\x)"}},
        {"outside", {"x", "", "PATH=" + outside.filePath("x").toUtf8()}},
        {"outside", {"x", "", "PATH={app}2\\x"}},
        {"outside", {"x", {}, R"(UPDATE=Delete("no such file"))"}},
        {"registry key", {"x", {}, R"(UPDATE=DeleteRegKey("HKCU", "\"))"}},
        {"Internal error #7.", {"x", {}, "PATH={app}\\x"}},
        {"Cannot decompress", {"x", ProgramUpdate::packed("cut short").chopped(1), "PACK=1"}},
        {"unknown packaging", {"x", "", "PACK=2"}},
    };
    for (const auto &[reason, entry] : cases) {
        ProgramUpdate update = everything();
        update.add(entry);
        EXPECT_EQ(install(update), UpdateRolledBack) << reason;
        EXPECT_THAT(std::exchange(user.told, {}), ElementsAre(testing::AllOf(Says(reason), Says("Nothing has been changed."))));
        expectAsBefore(reason);
    }
}

TEST_F(Install, CanBeStoppedAndTakenUpAgain)
{
    // It waits until the user has tried to close the window.
    const QTemporaryDir notes;
    ProgramUpdate update = everything();
    // Stands third, behind "tool" and ahead of "data", so a stop here finds one file replaced and
    // another still to come. Each run adds one byte to "runs", then waits for "closed" and removes
    // it, which makes the script ready for the next round.
    update.entries.insert(2, script("waiting", "cd " + notes.path().toUtf8() + "; echo >> runs; until rm closed 2> /dev/null; do sleep 0.01; done",
                                    "UPDATE_MSG=Converting the reports"));
    QTimer closer;
    // Works from the event loop while install() is still busy, and waits for the message so that
    // the close falls into the waiting step.
    closer.callOnTimeout([&] {
        if (window().lbUpdateMsg->text() == "Converting the reports" && window().CancelButton->isEnabled()) {
            // Stopped before close(), as the question it raises may run an event loop in which the
            // timer would fire once more.
            closer.stop();
            shoot(window(), "install-progress");
            EXPECT_FALSE(window().close());
            EXPECT_EQ(window().CancelButton->text(), "Interrupting...");
            // Lets the script end. The interruption takes effect after the step and doesn't break
            // it off.
            platform::writeFile(notes.filePath("closed"), "");
        }
    });
    // Leaves an update half done. "Yes" answers the question about cancelling, and next is kept
    // for the question that the following run() asks.
    const auto stopInTheMiddle = [&](const char *next) {
        closer.start(1);
        user.buttons = QStringList{"Yes", next};
        ASSERT_EQ(install(update), UpdatePending);
        EXPECT_EQ(GetLoaderMode(), lmUpdating);
        EXPECT_THAT(files(), Contains("bin/tool*=new tool"));
        EXPECT_THAT(std::exchange(user.told, {}), ElementsAre("Do you want to cancel this update?"));
    };

    stopInTheMiddle("Rollback");
    user.onBox = [](QMessageBox &box) { shoot(box, "install-" + box.windowTitle()); };
    EXPECT_EQ(run(), UpdateRolledBack);
    user.onBox = {};
    EXPECT_THAT(std::exchange(user.told, {}), ElementsAre(Says("continue updating or roll back?"), _));
    expectAsBefore();

    // The user wants to go on, but a file that is needed for it is gone. The update is then
    // undone, which works without the download.
    for (const char *spoilt : {"data", "update.lst"}) {
        stopInTheMiddle("Continue");
        QFile::remove(GetUpdatesDir() + '/' + spoilt);
        EXPECT_EQ(run(), UpdateRolledBack);
        EXPECT_THAT(std::exchange(user.told, {}), ElementsAre(_, Says("will roll back"), _));
        expectAsBefore(spoilt);
    }

    stopInTheMiddle("Continue");
    // The unpacked copy is changed while "data" is still to be installed. The right content
    // arrives all the same, so the engine doesn't rely on what it unpacked before the stop.
    platform::writeFile(GetUpdatesDir() + "/Patchengine/data", "changed after it was unpacked");
    EXPECT_EQ(run(), UpdateInstalled);
    EXPECT_THAT(files(), Contains("share/sorvane/New/data.txt=new data"));
    // Four stops gave four runs. A step that was finished before the stop is not repeated on
    // continuing.
    EXPECT_EQ(platform::readFile(notes.filePath("runs")).size(), 4); // once for each
}

TEST_F(Install, GoesOnUnaskedAfterAProgramHasWantedARestart)
{
    // Exit code 254 asks for a restart. The step is then run a second time, finds its file "again"
    // and ends with 0.
    ASSERT_EQ(install({.entries = {script("driver", "test -e again && exit 0; touch again; exit 254")}}), UpdatePending);
    EXPECT_EQ(run(), UpdateInstalled);
    EXPECT_THAT(user.told, ElementsAre(Says("restart your computer")));
}

TEST_F(Install, RollsBackALibraryThatDoesNotLoad)
{
    const QByteArray sound = platform::readFile(platform::libraryFile("zqutil"));
    // The sound library comes first and is registered, so the rollback has a library to take back
    // as well as a broken one to replace.
    EXPECT_EQ(install({.entries = {{"new", sound, "PATH={sys}\\new.so\nUPDATE=ReReg()"}, {"a", "broken", "PATH={sys}\\a.so\nUPDATE=Copy() Reg()"}}}), UpdateRolledBack);
    EXPECT_THAT(user.told, ElementsAre(Says("Cannot load library '" + app("lib/a.so")), _, _));
    expectAsBefore();
    // The sound one alone installs, which shows that the failure above came from a.so.
    EXPECT_EQ(install({.entries = {{"new", sound, "PATH={sys}\\new.so\nUPDATE=ReReg()"}}}), UpdateInstalled);
}

// A part for a second process and no test by itself, hence disabled: the test below starts it by
// name.
TEST(Child, DISABLED_PlaysTheHost)
{
    platform::NamedMutex running(zqBase::HostSignature);
    running.lock();
    QEventLoop loop;
    // The loop ends with 1 for the right request and with 0 for another, which exec() returns. A
    // wrong request therefore fails this test, and the parent sees that in the exit code.
    platform::listen(&loop, zqBase::HostSignature, [&](qintptr request, qintptr) { loop.exit(request == zqBase::EndForUpdate); });
    // Printed only when the lock is held and the listener is in place, since the parent begins at
    // this word. Output to a pipe is buffered, so without the flush it would wait forever.
    std::puts("listening");
    std::fflush(stdout);
    EXPECT_TRUE(loop.exec());
}

TEST_F(Install, AsksTheHostToEnd)
{
    const auto host = startChild("PlaysTheHost");
    // The word may arrive in pieces, so the output is gathered until it is complete.
    for (QByteArray output; !output.contains("listening"); output += host->readAllStandardOutput())
        ASSERT_TRUE(host->waitForReadyRead(120'000));
    EXPECT_EQ(install(everything()), UpdateInstalled);
    host->waitForFinished(); // unless it has already
    EXPECT_EQ(host->exitCode(), 0);
}

TEST_F(Install, TellsThePublisherItsTasks)
{
    ASSERT_EQ(install({.settingsLines = "debug=1", .entries = {{"x", "", "UPDATE_MSG=Hello\nUPDATE=RegSetBinaryValue(\"\", \"Test\", \"B\", \"1,300\")"}}}), UpdateInstalled);
    // 2147483649 is 0x80000001, the number of HKEY_CURRENT_USER, and 300 is cut to 0x2C as in the
    // registry itself. The last, empty item comes from the line end that closes the file.
    EXPECT_THAT(QString(platform::readFile(GetUpdatesDir() + "/Log/update.tsk")).split("\r\n"),
                ElementsAre(_, "ProgressMsg=Hello", "Step=0", "Logged=1", "RegSetBinaryValue RootKey=2147483649 KeyName=Test ValueName=B Value= 0x1 0x2C", _, ""));
    // With debug=1 the downloaded files stay, while after an ordinary update only Log is left.
    EXPECT_TRUE(QFile::exists(GetUpdatesDir() + "/x"));
}

TEST(UpdateLists, ApplyToSomeKernels)
{
    // Checked against kernel 6.1.18. What stands before the semicolon doesn't count here: ">=7.0"
    // alone still applies. A bare version must match in full, so 6.1 is not 6.1.18, but 6.1.18 is
    // greater than 6.1. One match in a list with commas is enough, and a match in exclude
    // overrules include.
    const struct { const char *include, *exclude; bool applies; } cases[] = {
        {"", "", true},           {">=7.0", "", true},         {";6.1", "", false},     {";6.1.18", "", true},  {"4.10;5.1-6.1.9999", "", true},
        {";<6.1.18", "", false},  {";<=6.1.18", "", true},     {";5.4, >6", "", true},  {"", ";>6.1", false},   {"", ";<5.1", true},
        {";SKIP", "", false},     {"", ";any", false},
    };
    for (const auto &c : cases)
        EXPECT_EQ(MatchSystemVersions(c.include, c.exclude, {6, 1, 18}), c.applies) << c.include << " but " << c.exclude;
    // The number doesn't fit into 32 bits and is reported, not cut to some smaller version.
    EXPECT_THROW(MatchSystemVersions(";99999999999", "", {6, 1, 18}), Exception);
}
