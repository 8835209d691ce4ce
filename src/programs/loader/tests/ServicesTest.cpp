/*
 * Runs the services that make and undo an update's changes against real files, the registry and
 * the records on disk. The fixture holds the file service and the journal, and a test fetches any
 * other service it needs. Where a message box is expected, a test sets the answers in
 * `user.buttons` before the call and reads the texts from `user.told` after it. Undoing needs the
 * order seen here: first a checkpoint or a backup, then the change, then Rollback.
 */
#include "Installing.h"
#include "Patchservice/Records.h"
#include "Patchservice/RetryFiles.h"
#include "Patchservice/Interfaces.h"
#include "zqutil/zqutil.h"

using namespace Patchservice;
using Patchcommon::GetServiceDir, platform::readFile, platform::writeFile, testing::ElementsAre, testing::IsEmpty;

namespace {

struct Services : Installing
{
    const Ref<IUFile> file = Service<IUFile>();
    const Ref<IUTransactionLog> journal = Service<IUTransactionLog>();
    // `first` is fixed because its bytes are compared with a record on disk; `second` only has to
    // differ from it.
    const Guid first = Guid::parse(u"{00112233-4455-6677-8899-AABBCCDDEEFF}"), second = Guid::create();
};

} // namespace

// Each row offers a file to one that has version 2.9 and the time `then`. "2.10" must count as
// higher than "2.9", which a comparison as text would get wrong. Equal versions and equal times do
// not replace.
TEST_F(Services, ReplaceAFileByItsModeOfCopying)
{
    const struct { const char *what; int mode; const char *version; int days; const char *answer; bool replaces, asks; } cases[] = {
        {"always", -1, "1.0", -1, "", true, false},
        {"never", IUFile::Never, "3.0", 1, "", false, false},
        {"higher", IUFile::HigherVersion, "2.10", -1, "", true, false},
        {"the same version", IUFile::HigherVersion, "2.9", 1, "", false, false},
        {"later", IUFile::Later, "1.0", 1, "", true, false},
        {"the same time", IUFile::Later, "3.0", 0, "", false, false},
        {"lower, and wanted", IUFile::HigherVersionOrAsk, "1.0", 1, "Yes", true, true},
        {"older, and unwanted", IUFile::LaterOrAsk, "3.0", -1, "No", false, true},
    };
    // In ticks of 100 nanoseconds: 86,400 seconds times 10,000,000 make a day.
    constexpr qint64 day = 864'000'000'000, then = 150'000 * day;
    const QByteArray mark = "@(#)Sorvane version ";
    for (const auto &c : cases) {
        // The extra word keeps the two contents different even in the row with the same version,
        // so that equal contents afterwards prove a copy.
        put("there", mark + "2.9 there");
        put("offered", mark + c.version);
        RetrySetFileTime(app("there"), then);
        RetrySetFileTime(app("offered"), then + c.days * day);
        user.buttons = QStringList{c.answer};
        file->CopyFile(app("offered"), app("there"), c.mode);
        EXPECT_EQ(readFile(app("there")) == readFile(app("offered")), c.replaces) << c.what;
        // The exchange empties the list, so each row counts only its own boxes: one if it asks,
        // else none.
        EXPECT_EQ(std::exchange(user.told, {}).size(), c.asks) << c.what;
    }
}

TEST_F(Services, RetryUntilTheUserGivesUp)
{
    put("a", "a");
    user.buttons = QStringList{"Retry"};
    // A text is added before this runs. In the first box the size is 1 and nothing happens, so
    // Retry fails again; in the second it is 2, the folder is made and the next try succeeds. That
    // is why two equal texts are expected.
    user.onBox = [&](QMessageBox &) { user.told.size() < 2 || QDir().mkdir(app("missing")); };
    file->CopyFile(app("a"), app("missing/a"), IUFile::Always);
    EXPECT_EQ(readFile(app("missing/a")), "a");
    EXPECT_EQ(user.told, QStringList(2, "Cannot create '" + app("missing/a") + "'. Error: 'No such file or directory' (Error code: 2)."));

    // Without a wanted button the box gets OK or Cancel. The source "b" does not exist, so the
    // copy ends in an exception and "a" keeps its content.
    user.buttons.clear();
    try {
        file->CopyFile(app("b"), app("a"), IUFile::Always);
        ADD_FAILURE();
    } catch (const EUpdateError &error) {
        EXPECT_EQ(error.HResult(), 0x80040202);
    }
    EXPECT_EQ(readFile(app("a")), "a");
    EXPECT_TRUE(readFile(Patchcommon::GetUpdatesDir() + "/Log/update.log").contains(" Common Exception 2 No such file or directory\r\n"));
}

TEST_F(Services, DeleteByMaskAndFollowNoLink)
{
    const QTemporaryDir outside;
    writeFile(outside.filePath("precious"), "");
    // Names without a dot, hidden names and nested ones must all fall under the mask *.*, and it
    // is given with a backslash and a capital X for the folder x.
    for (const char *name : {"x/noextension", "x/.hidden", "x/y/z/a.b"})
        put(name, name, QFile::ExeOwner);
    QDir().mkdir(app("x/empty"));
    QFile::link(outside.path(), app("lib/link"));
    const QStringList before = files();

    // The checkpoint comes before the deletions, since Rollback goes back to it and returns its
    // id.
    journal->PutCheckPoint(first);
    file->DeleteFilesLogged({app("X\\*.*"), true, true, true});
    file->DeleteFilesLogged({app("lib/*"), true, true, true});
    EXPECT_FALSE(QFile::exists(app("x")));
    EXPECT_EQ(journal->Rollback(true), first);
    EXPECT_EQ(files(), before);
    // files() lists no empty folders, so the comparison above would not notice if this one were
    // missing.
    EXPECT_TRUE(QFileInfo(app("x/empty")).isDir());

    // Without the second argument only files go, and the folders stay.
    EXPECT_EQ(ClearDir(qPrintable(app("x")), false), 1);
    EXPECT_TRUE(QFileInfo(app("x/y/z")).isDir());
    EXPECT_EQ(ClearDir(qPrintable(app("lib")), true), 1);
    // The folder itself went with the call before, and a missing folder gives 0.
    EXPECT_EQ(ClearDir(qPrintable(app("lib")), true), 0);
    EXPECT_THAT(files(), IsEmpty());
    EXPECT_TRUE(QFile::exists(outside.filePath("precious")));
}

TEST_F(Services, KeepRecordsThroughAChangeThatWasCutOff)
{
    const auto history = Service<IUHistory>();
    const QString name = GetServiceDir() + "/History/" + first.toString();
    history->Put(first, -2, first);
    // The first three groups of the id are stored with their lowest byte first, so 00112233
    // becomes 33 22 11 00, and the other eight bytes keep their order. The code -2 follows as FE
    // FF FF FF.
    const QByteArray id = QByteArray::fromHex("33221100554477668899AABBCCDDEEFF");
    ASSERT_EQ(readFile(name), id + "\xFE\xFF\xFF\xFF" + id);

    // Leaves what a cut-off change leaves: the good records under .bkp and a torn file under the
    // proper name.
    QFile::rename(name, name + ".bkp");
    writeFile(name, "torn");
    history->PutCheckPoint(first, second);
    EXPECT_TRUE(history->Get(first)->ThisIsCheckPoint);
    // With the checkpoint taken off, the record -2 shows again, so the change was built on the
    // backup and not on the torn text.
    history->DeleteLastRecord(first);
    EXPECT_EQ(history->Get(first)->code, -2);

    writeFile(name + ".bkp", ""); // there was none before
    EXPECT_FALSE(history->Get(first));
    // Torn text with no backup to fall back on must throw, and not pass for a missing record.
    writeFile(name, "torn");
    EXPECT_THROW(history->Get(first), EUpdateError);
}

TEST_F(Services, KeepARecordThatCannotBeUndone)
{
    const auto backup = Service<IUBackup>();
    put("a", "old");
    backup->BackupFilesLogged({app("a")});
    put("a", "new");
    journal->Put(ClassOf<IUFile>, 1, backup->BackupString("of another kind"));
    journal->Put(ClassOf<IUCanRollback>, 7, second);
    // The last record is undone first and fails. It has to stay in the journal, so the second try
    // meets the same error instead of skipping to older records.
    for (int tries = 0; tries < 2; ++tries)
        EXPECT_THROW(journal->Rollback(false), EUpdateError);
    EXPECT_EQ(user.told, QStringList(2, "Internal error #6."));

    // Takes the failing record off by hand. The backup string of another kind below it must not
    // stop the rollback from reaching the backup of "a".
    TRecordFile(GetServiceDir() + "/update.prt").RemoveLast();
    journal->Rollback(false);
    EXPECT_EQ(readFile(app("a")), "old");
    EXPECT_FALSE(QFile::exists(GetServiceDir() + "/update.prt"));
}

TEST_F(Services, SweepWhatWasLeftForLater)
{
    const QTemporaryDir outside;
    const auto garbage = Service<IUGarbage>();
    for (const char *name : {"a", "b/c", "kept"})
        put(name, "");
    for (const char *key : {"Test\\With blank", "Test\\Whole key"})
        Registry::setValue(key, "A value", 1);
    garbage->PutFile(app("a"));
    // This folder lies outside the app folder and must survive, while "b" goes together with its
    // content.
    garbage->PutDirectory(outside.path());
    garbage->PutDirectory(app("b"));
    garbage->PutRegKey(HKEY_CURRENT_USER, "Test\\Whole key");
    garbage->PutRegKeyValue(HKEY_CURRENT_USER, "Test\\With blank", "A value");
    garbage->Garbage();
    EXPECT_THAT(files(), ElementsAre("kept="));
    EXPECT_TRUE(QFile::exists(outside.path()));
    // Removing a value leaves its key in place; only the key that was put in as a whole
    // disappears.
    EXPECT_EQ(Registry::subkeys("Test"), QStringList{"With blank"});
    EXPECT_THAT(Registry::valueNames("Test\\With blank"), IsEmpty());
}

TEST_F(Services, StorePermanentMacrosOnly)
{
    const auto macros = Service<IUMacro>();
    macros->SetMacro("{a}", "x=1, \"y\"", true);
    macros->SetMacro("{b}", "permanent", true);
    // Names ignore case, so this temporary value hides the permanent one of {b}.
    macros->SetMacro("{B}", "temporary", false);
    EXPECT_EQ(macros->GetMacro("{A}"), "x=1, \"y\"");
    // Permanent macros live in this folder and are gone with it, while the temporary value is
    // still found.
    DeleteDirTree(GetServiceDir());
    EXPECT_FALSE(macros->MacroExists("{a}"));
    EXPECT_EQ(macros->GetMacro("{b}"), "temporary");
    macros->DelMacro("{b}");
    EXPECT_FALSE(macros->MacroExists("{b}"));
}

TEST_F(Services, AddEachFileToAnUninstallLogOnce)
{
    // 320 bytes of text and 124 of numbers, with the 4 bytes added below, make 448, the end of the
    // log that the header itself names. What follows that offset does not belong to the log.
    const QByteArray header = QByteArray("Inno Setup Uninstall Log (b)").leftJustified(320, 0) + (TWriter() << 40 << 0 << 448 << 0).bytes.leftJustified(124, 0);
    put("Uninstall/unins000.dat", header + "\x11\x11\x11\x11" + "beyond its end");
    const auto inno = Service<IUInno>();
    // Longer than a block of 4096 bytes, so its record has to run on into the next one.
    const QByteArray longName(5000, 'n');
    inno->AddFile("/x.so");
    inno->AddCOM("/X.so");
    inno->AddFile(longName);
    inno->ProcessInno();
    const QByteArray log = readFile(app("Uninstall/unins000.dat"));
    // Two records, because /x.so and /X.so count as one file, and an end that equals the file's
    // size, so the old text beyond it is gone.
    EXPECT_EQ(log.mid(320, 12), (TWriter() << 45 << 2 << quint32(log.size())).bytes);
    EXPECT_EQ(log.mid(448, 8), (TWriter() << 4096 << ~4096).bytes);
    // The record's data has 0x138c = 5004 bytes: the mark fd, two bytes of length (0x1388 = 5000),
    // the name and a closing ff. A short name has a single byte of length, as in the next line: 1
    // + 5 + 1 = 7.
    EXPECT_EQ(log.mid(460, 14).toHex(' '), "82 00 00 00 00 00 8c 13 00 00 fd 88 13 6e");
    EXPECT_EQ(log.right(17), QByteArray::fromHex("82 00 10000000 07000000 05") + "/X.so\xFF");

    // A second run has nothing new to add and must leave the log as it is, byte for byte.
    inno->ProcessInno();
    EXPECT_EQ(readFile(app("Uninstall/unins000.dat")), log);
}

TEST_F(Services, UnpackNothingToAnEmptyFile)
{
    put("packed", ProgramUpdate::packed(""));
    RetryDecompressFile(app("packed"), app("empty"));
    EXPECT_EQ(readFile(app("empty")), "");
    // The unpacked file has a fixed time, not the moment of unpacking.
    EXPECT_EQ(QFileInfo(app("empty")).lastModified(), QDate(2020, 1, 1).startOfDay(Qt::UTC));
}

TEST(Setup, EncodesTexts)
{
    // The text comes from strdup, so free() has to release it, not delete.
    const std::unique_ptr<char, void (*)(void *)> encoded(MimeEncodeString("abcd"), std::free);
    EXPECT_STREQ(encoded.get(), "YWJjZA==");
}
