#include "SilentShare.h"
#include "Vault.h"
#include "Vaultcommon/BackupList.h"
#include "Vaultcommon/Signatures.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqExport/WrappedDataKBMT.h"
#include <QJsonDocument>
#include <QProcess>
#include <fcntl.h>
#include <unistd.h>

using platform::Registry;

TEST_F(Vault, BringsBackWhatItSaved)
{
    writeFile(platform::programFile("DB/Vaultry/backup.lst"), "<root><backups><ba");
    ASSERT_EQ(errorOfRun(Backup, {{"password", u"sésame"_s}, {"comment", "Before the move"}}), "");
    EXPECT_EQ(QFile::permissions(backup) & 0x77, 0) << "its owner's only";
    EXPECT_FALSE(log.contains(u"sésame"));
    const QList<BackupInfo> listed = LoadBackupList();
    ASSERT_EQ(listed.size(), 1);
    EXPECT_EQ(std::tie(listed[0].fileName, listed[0].comment, listed[0].revision), std::tuple(backup, u"Before the move"_s, u"100"_s));
    EXPECT_TRUE(listed[0].encrypted && listed[0].parked);

    const QUuid identity = QUuid::createUuid();
    WriteInstallationIdentity(identity);
    QDir(data).removeRecursively();
    QStringList answers{"wrong", "", u"sésame"_s};
    handlers[AskForPasswordEvent] = [&](InamedValues &values) { values.SetValue("password", answers.takeFirst()); };
    ASSERT_EQ(errorOfRun(Restore | Update), "");
    EXPECT_EQ(state(), "saved|saved");
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm"));
    Database restored(database);
    EXPECT_EQ(ReadSignature(restored), identity);
    WriteInstallationIdentity({});
}

TEST_F(Vault, SomeListsLoseNoLine)
{
    configure(R"(<ENTITY TYPE="FILE" NAME="Lists" FILEMASK="@/*.lst" GROWINGMASK="@/barred.lst"/>)");
    const QString barred = data + "/barred.lst";
    writeFile(barred, "ann@a.test\nbob@b.test");
    ASSERT_EQ(errorOfRun(Backup), "");
    writeFile(barred, "bob@b.test\ncy@c.test\n");
    writeFile(list, "now");
    EXPECT_EQ(errorOfRun(Restore), "");
    EXPECT_EQ(readFile(barred), "ann@a.test\nbob@b.test\ncy@c.test\n");
    EXPECT_EQ(readFile(list), "saved");
}

// On many computers that folder is small, and lies in memory.
TEST_F(Vault, LargeFilesLieInSeveralPieces)
{
    configure(QByteArray(ListEntity) + DatabaseEntity + FolderEntity);
    setReport("a.xml");
    for (const char *password : {"", "secret"}) {
        setData("saved");
        writeFile(data + "/Reports/a.xml", QByteArray(2000, 'x')); // just two pieces
        EXPECT_EQ(errorOfRun(Backup, {{"largest_object", 1000}, {"password", password}}), "");
        setData("now");
        setReport("b.xml");
        EXPECT_EQ(errorOfRun(Restore, {{"password", password}}), "");
        EXPECT_EQ(state(), "saved|saved");
        EXPECT_EQ(readFile(data + "/Reports/a.xml"), QByteArray(2000, 'x'));
    }
}

TEST_F(Vault, DatabasesNeedNoFolderForTemporaryFiles)
{
    configure(DatabaseEntity);
    setData("saved");
    const QByteArray temporary = qgetenv("TMPDIR");
    const auto back = qScopeGuard([&] { temporary.isNull() ? qunsetenv("TMPDIR") : qputenv("TMPDIR", temporary); });
    qputenv("TMPDIR", QFile::encodeName(root.filePath("missing")));
    EXPECT_EQ(errorOfRun(Backup), "");
    EXPECT_EQ(errorOfRun(Optimize), "");
    EXPECT_EQ(errorOfRun(Restore), "");
}

TEST_F(Vault, ABadBackupChangesNothing)
{
    ASSERT_EQ(errorOfRun(Backup, {{"password", "right"}}), "");
    const QByteArray good = readFile(backup);
    setData("now");
    const auto flipped = [&](qsizetype at) {
        QByteArray bytes = good;
        bytes[at] = char(~bytes[at]);
        writeFile(backup, bytes);
    };
    const auto header = [&](const char *revision) { NewArchive(backup, jxFactory::ReadWrite)->SetAttrValue("revision", revision); };
    const auto alsoHolds = [&](const char *name) {
        ASSERT_EQ(errorOfRun(Backup), "");
        addObject(backup, "Lists", {{"item_type", "FILE"}, {"filename", name}}, "evil");
    };
    const struct
    {
        const char *what, *password, *error;
        std::function<void()> spoil;
    } cases[] = {
        {"wrong password", "wrong", "Invalid password.", [] {}},
        {"nobody to ask for it", "", "Invalid password.", [] {}},
        {"missing", "right", "Cannot find the backup file", [&] { QFile::remove(backup); }},
        {"cut", "right", "is corrupt", [&] { QFile::resize(backup, good.size() - 30); }},
        {"changed in the database, after the list has been restored", "right", "corrupted", [&] { flipped(200); }},
        {"changed in the header", "right", "is corrupt", [&] { flipped(good.size() - 40); }},
        {"too old", "right", "no longer supported", [&] { header("23"); }},
        {"with newer schemas", "right", "newer than this one", [&] { header("101"); }},
        {"with a name that leads out", "", "leads out of the folder", [&] { alsoHolds("../evil.lst"); }},
    };
    for (const auto &c : cases) {
        writeFile(backup, good);
        c.spoil();
        const QStringList before = files();
        const Outcome outcome = run(Restore | Update, {{"password", c.password}});
        EXPECT_EQ(outcome.exitCode, Failed) << c.what;
        EXPECT_THAT(outcome.error, Has(c.error)) << c.what;
        EXPECT_EQ(state(), "now|now") << c.what;
        EXPECT_EQ(files(), before) << c.what;
    }
    EXPECT_THAT(errorOfRun(Restore, {{"storage_backup", ""}}), Has("not specified")) << "and no database is emptied";

    alsoHolds("program.so");
    EXPECT_EQ(errorOfRun(Restore), "");
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm")) << "only what the mask names";
}

TEST_F(Vault, NothingRunsThatAStrangersDatabaseHolds)
{
    // Each of these would replace a file of the user by the database's pages.
    const QString victim = root.filePath("victim");
    const QString attack = u"IF (RDB$GET_CONTEXT('SYSTEM', 'DB_NAME') NOT LIKE '%/a') THEN BEGIN "
                           "IN AUTONOMOUS TRANSACTION DO EXECUTE STATEMENT 'ALTER DATABASE ADD DIFFERENCE FILE ''%1''';"
                           "IN AUTONOMOUS TRANSACTION DO EXECUTE STATEMENT 'ALTER DATABASE BEGIN BACKUP'; END "_s
                               .arg(QString(victim).replace(u'\'', u"''''"_s));
    const QByteArray evil = databaseBackup(u"CREATE EXCEPTION IDENT '{00000000-0000-0000-0000-000000000000}';"
        "CREATE TABLE NOTES (TEXT VARCHAR(100), MORE VARCHAR(9)); CREATE TABLE EXTRA (A INT); SET TERM ^ ;"
        "CREATE PROCEDURE GETSVXREVISION RETURNS (SVXREVISION INTEGER) AS BEGIN %1 SVXREVISION = 1; SUSPEND; END^"
        "CREATE FUNCTION F (A VARCHAR(100)) RETURNS VARCHAR(100) AS BEGIN %1 RETURN A; END^"
        "CREATE TRIGGER C ON CONNECT AS BEGIN %1 END^ CREATE TRIGGER T FOR NOTES BEFORE INSERT AS BEGIN %1 END^ SET TERM ; ^"
        "CREATE INDEX I ON NOTES COMPUTED BY (F(TEXT)); ALTER TABLE NOTES ADD SEEN COMPUTED BY (F(TEXT));"
        "INSERT INTO NOTES (TEXT) VALUES ('theirs');"_s.arg(attack));
    writeFile(root.filePath("evil"), evil);
    std::ignore = errorOf([&] { Database::restore(root.filePath("evil"), root.filePath("whole")); });
    ASSERT_TRUE(QFile::exists(victim)) << "the attack works";
    for (const QString &file : {victim, root.filePath("whole"), root.filePath("evil")})
        QFile::remove(file);

    ASSERT_EQ(errorOfRun(Backup), "");
    for (const char *format : {"firebird", ""}) {
        QFile::remove(backup);
        addObject(backup, "Notes", {{"item_type", "QDB"}, {"filename", "Notes.QDB"}, {"format", format}}, evil);
        NewArchive(backup, jxFactory::ReadWrite)->SetAttrValue("revision", "100");
        EXPECT_EQ(errorOfRun(Restore | Update), *format ? "" : "Unable to find conversion data");
        EXPECT_EQ(rowsOf(database), "theirs");
        EXPECT_EQ(rowsOf(database, "SELECT COUNT(*) FROM RDB$TRIGGERS WHERE RDB$SYSTEM_FLAG = 0"), "0");
        EXPECT_EQ(rowsOf(database, "SELECT COUNT(*) FROM RDB$FUNCTIONS WHERE RDB$SYSTEM_FLAG = 0"), "0");
        EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm"));
    }
}

TEST_F(Vault, ARestoreKeepsWhatHangsTogether)
{
    const QString tables = SignedSchema + "CREATE SEQUENCE IDS; CREATE TABLE B (ID INT GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY, X NUMERIC(18, 2), D BLOB);"
        "CREATE TABLE A (ID INT PRIMARY KEY, B INT REFERENCES B ON DELETE CASCADE, T TIMESTAMP, C CHAR(5) CHARACTER SET ASCII,"
        " O VARCHAR(4) CHARACTER SET OCTETS, S VARCHAR(9), R REAL, TWICE COMPUTED BY (ID * 2)); SET TERM ^ ;"
        "CREATE TRIGGER A_NEW FOR A BEFORE INSERT AS BEGIN NEW.ID = GEN_ID(IDS, 1); END^ SET TERM ; ^ INSERT INTO B VALUES (1, NULL, 'shipped');";
    const QByteArray empty = newDatabase(tables + "INSERT INTO A (B) VALUES (1);");
    addObject(templates, "Pairs", {{"item_type", "QDB"}, {"filename", "Pairs.qdb"}, {"format", "firebird"}}, empty);
    configure(R"(<ENTITY TYPE="QDB" NAME="Pairs" FILEMASK="@/Pairs.qdb" FORMAT="firebird"/>)");
    const QString pairs = data + "/Pairs.qdb", all = u"SELECT A.*, X, D FROM A JOIN B ON B.ID = A.B ORDER BY A.ID"_s;
    ASSERT_EQ(errorOfRun(Update), "");
    Database(pairs).executeScript("DELETE FROM B; INSERT INTO B (X, D) VALUES (1234567890123456.78, x'00ff'); SET GENERATOR IDS TO 40;"
                                  "INSERT INTO A (B, T, C, O, S, R) SELECT ID, '2026-02-03 04:05:06.789', 'ab', x'ff00', 'été', 0.1 FROM B;");
    const QString before = rowsOf(pairs, all);
    EXPECT_TRUE(before.startsWith("41,1,")) << qPrintable(before);
    ASSERT_EQ(errorOfRun(Backup), "");
    QFile::remove(pairs);
    ASSERT_EQ(errorOfRun(Restore | Update), "");
    EXPECT_EQ(rowsOf(pairs, all), before);
    Database(pairs).executeScript("INSERT INTO B (X) VALUES (1); INSERT INTO A (B) SELECT MAX(ID) FROM B;");
    EXPECT_EQ(rowsOf(pairs, "SELECT ID FROM A ORDER BY ID"), "41;42") << "its trigger and counters go on";
}

TEST_F(Vault, AFolderIsReplacedWhole)
{
    configure(FolderEntity);
    setReport("1/History/old.xml");
    ASSERT_EQ(errorOfRun(Backup), "");
    setReport("2/new.xml");
    const auto twice = engine();
    twice->BeginTransaction(root.filePath("vault.tl"));
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(twice->Run(Restore, config()).error, "");
        EXPECT_EQ(reports(), "1/History/old.xml");
    }
    twice->Rollback(config());
    EXPECT_EQ(reports(), "2/new.xml");

    QDir().rename(data + "/Reports", root.filePath("elsewhere"));
    QFile::link(root.filePath("elsewhere"), data + "/Reports");
    EXPECT_EQ(errorOfRun(Restore), "");
    EXPECT_EQ(readFile(root.filePath("elsewhere/1/History/old.xml")), "report");

    addObject(backup, "Reports", {{"item_type", "FOLDER"}, {"filename", "../evil"}}, "evil");
    EXPECT_THAT(errorOfRun(Restore), Has("leads out of the folder"));
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm", "old.xml"));
}

TEST_F(Vault, AFolderKeepsFilesOfAnyName)
{
    configure(FolderEntity);
    setReport("10:30.htm");
    for (const char *name : {"a.htm", "A.htm", "back\\slash.htm", ".hidden"})
        writeFile(data + "/Reports/" + name, name);
    const auto names = [&] { return QDir(data + "/Reports").entryList(QDir::Files | QDir::Hidden, QDir::Name); };
    const QStringList before = names();
    ASSERT_EQ(before.size(), 5);
    ASSERT_EQ(errorOfRun(Backup), "");
    setReport("other.htm");
    ASSERT_EQ(errorOfRun(Restore), "");
    EXPECT_EQ(names(), before);
    EXPECT_EQ(readFile(data + "/Reports/a.htm"), "a.htm");
}

TEST_F(Vault, OldHomesAndBackupsFollowANewSchema)
{
    ASSERT_EQ(errorOfRun(Backup), "");
    addUpdate(3, "UPDATE NOTES SET STARS = STARS + 1;");
    addUpdate(1, "not run");
    addUpdate(2, "ALTER TABLE NOTES ADD STARS INT; UPDATE NOTES SET STARS = 4;");
    setRevision(103);
    setData("now");
    for (int twice = 0; twice < 2; ++twice) {
        EXPECT_EQ(errorOfRun(Update), "");
        EXPECT_EQ(state(), "now|now,5");
    }
    const QString copy = database + ".bak";
    writeFile(copy, "not replaced");
    EXPECT_EQ(errorOfRun(Update), "");
    EXPECT_TRUE(QFile::remove(copy)) << "nothing was due, so gigabytes aren't copied";
    EXPECT_EQ(errorOfRun(Restore | Update), "");
    EXPECT_EQ(state(), "saved|saved,5");
    EXPECT_EQ(rowsOf(database, "SELECT * FROM GETSVXREVISION"), "3");
}

TEST_F(Vault, ANewerHomeIsRefused)
{
    ASSERT_EQ(errorOfRun(Backup), "");
    const QByteArray first = readFile(templates);
    addUpdate(2, "ALTER TABLE NOTES ADD STARS INT;");
    const QByteArray second = readFile(templates);
    addUpdate(3, "UPDATE NOTES SET STARS = 4;");
    ASSERT_EQ(errorOfRun(Update), "");
    const QByteArray newer = readFile(database);
    const auto errorOfOlder = [&](const QByteArray &build, int actions) {
        writeFile(templates, build);
        writeFile(database, newer);
        return errorOfRun(actions);
    };
    for (const QByteArray &build : {first, second}) {
        EXPECT_THAT(errorOfOlder(build, Update), Has("A newer version of Sorvane has changed the database \"Notes\""));
        EXPECT_EQ(state(), "saved|saved,4");
    }
    EXPECT_EQ(errorOfOlder(first, Restore | Update), "") << "an earlier backup is the way back";
    EXPECT_EQ(state(), "saved|saved");
    configure(QByteArray(DatabaseEntity).replace("/>", R"( REINSTALLONERROR="YES"/>)"));
    EXPECT_EQ(errorOfOlder(first, Update), "") << "what can be had again stops nobody";
    EXPECT_EQ(rowsOf(database), "");
}

TEST_F(Vault, AFailingScriptLeavesTheFileAsItWas)
{
    ASSERT_EQ(errorOfRun(Backup), "");
    setData("now");
    addUpdate(2, "ALTER TABLE NOTES ADD STARS INT;\nALTER TABLE NOWHERE ADD STARS INT;");
    addUpdate(3, "--ERR -607 GOTO DONE\n--SQL DONE"); // no hook for the script before it
    for (const int actions : {int(Update), Restore | Update, Optimize | Update}) {
        EXPECT_THAT(errorOfRun(actions), AllOf(Has("[-607]"), Has("ALTER TABLE NOWHERE"))) << actions;
        EXPECT_EQ(state(), "now|now") << actions;
        EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm"));
    }
}

TEST_F(Vault, ScriptsReachTheTemplatesThroughJavaScript)
{
    addObject(templates, "Notes", {{"item_type", "QDB"}, {"filename", "more.txt"}}, "more");
    addUpdate(2, "--JAVA\nif (!ExtractFile('more.txt', 1) || ExtractDB('none.qdb', 1)) throw 'wrong';\n"
                 "--SQL NEXT\nALTER TABLE NOTES ADD STARS INT;");
    ASSERT_EQ(errorOfRun(Update, {{"storage_backup", ""}}), "");
    EXPECT_EQ(readFile(data + "/more.txt"), "more");
    EXPECT_EQ(state(), "saved|saved,");

    QFile::remove(data + "/more.txt");
    addUpdate(3, "--ERR -607 GOTO LAST\n--JAVA\nExtractFile('more.txt', 1); ExtractFile('../more.txt', 1);");
    EXPECT_THAT(errorOfRun(Update), Has("leads out of the folder"));
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst"));
}

TEST_F(Vault, DamageIsFoundAndWhatCanBeHadAgainIsReinstalled)
{
    Database(database).executeScript("SET TERM ^ ; EXECUTE BLOCK AS DECLARE I INT = 0; BEGIN WHILE (I < 3000) DO BEGIN "
                                     "INSERT INTO NOTES VALUES ('a note of some length ' || :I); I = I + 1; END END^");
    ASSERT_EQ(errorOfRun(Validate), "");
    QByteArray bytes = readFile(database);
    bytes.replace(bytes.indexOf("some length 15") / 4096 * 4096, 4096, QByteArray(4096, 'x'));
    writeFile(database, bytes);
    EXPECT_THAT(errorOfRun(Validate), Has("Error validating the database \"Notes.QDB\""));

    const QString table = data + "/Spiders.qmt", value = "Software\\Sorvane\\Test";
    zqExport::KBMTSaveToFileEx(table, {{"NAME"}, {{"shipped"}}});
    const QByteArray shipped = readFile(table);
    addObject(templates, "Table", {{"item_type", "QMT"}, {"filename", "Spiders.qmt"}}, shipped);
    writeFile(table, "something else");
    Registry::setValue(value, "Revision", 5);
    const QByteArray entities = R"(<ENTITY TYPE="QDB" NAME="Notes" FILEMASK="@/Notes.QDB" FORMAT="firebird" GROUP="g" REINSTALLONERROR="yes"/>
        <ENTITY TYPE="REGVALUE" VALUENAME="SOFTWARE\Sorvane\Test\Revision" KEYTYPE="dword" GROUP="g" VALIDATE="1"/>
        <ENTITY TYPE="QMT" NAME="Table" FILEMASK="@/*.qmt" REINSTALLONERROR="?"/>)";
    configure(QByteArray(entities).replace("?", "no"));
    EXPECT_EQ(errorOfRun(Validate), "Data file is corrupt.");
    EXPECT_EQ(Registry::value(value, "Revision"), 5) << "rolled back";

    configure(QByteArray(entities).replace("?", "yes"));
    EXPECT_EQ(errorOfRun(Validate), "");
    EXPECT_EQ(rowsOf(database), "");
    EXPECT_EQ(readFile(table), shipped);
    EXPECT_EQ(Registry::value(value, "Revision"), 1);
    Registry::setValue(value, "Revision", 5);
    zqExport::KBMTSaveToFileEx(table, {{"NAME"}, {{"newer"}}});
    const QByteArray newer = readFile(table);
    EXPECT_EQ(errorOfRun(Validate | Optimize | Update), "");
    EXPECT_EQ(Registry::value(value, "Revision"), 5) << "its database was good";
    EXPECT_EQ(readFile(table), newer) << "an update had brought it";
}

TEST_F(Vault, RegistryValuesTravelAsTags)
{
    const QString key = "Software\\Sorvane\\Tags";
    Registry::setValue(key, "Key", QByteArray("\x0a\xff"));
    configure(R"(<ENTITY TYPE="REGVALUE" VALUENAME="Software\Sorvane\Tags\Key" KEYTYPE="BINARY" BACKUP="*store tag*K" RESTORE="*set tag*K"/>
        <ENTITY TYPE="REGVALUE" VALUENAME="Software\Sorvane\Tags\Gone" RESTORE="*set tag*NONE"/>
        <ENTITY TYPE="REGVALUE" VALUENAME="Software\Sorvane\Tags\Day" RESTORE="*date*"/>)");
    ASSERT_EQ(errorOfRun(Backup), "");
    Registry::setValue(key, "Key", QByteArray("x"));
    Registry::setValue(key, "Gone", "here");
    ASSERT_EQ(errorOfRun(Restore, {{"continious_transaction", true}}), "");
    EXPECT_EQ(Registry::value(key, "Key"), QByteArray("\x0a\xff"));
    EXPECT_THAT(Registry::valueNames(key), ElementsAre("Day", "Key"));
    engine()->Rollback(config());
    EXPECT_EQ(Registry::value(key, "Key"), QByteArray("x"));
    EXPECT_THAT(Registry::valueNames(key), ElementsAre("Gone", "Key"));
}

TEST_F(Vault, SettingsOfAnotherLeaveWhatIsThisInstallations)
{
    const QString settings = data + "/registry.json";
    configure(R"(<ENTITY TYPE="SETTINGS" NAME="Settings" FILEMASK="@/registry.json"/>)");
    writeFile(settings, R"({"Software\\Sorvane\\\\core": {"LoaderMode": 3}, "Software\\Sorvane\\Host": {"Host": "https://other.test"},
                            "Software\\Sorvane\\Plugins": {"a.so": "/Reports/a.so"}, "Software\\Sorvane\\User": {"Name": "Other"}})");
    ASSERT_EQ(errorOfRun(Backup), "");
    writeFile(settings, R"({"Software\\Sorvane\\Core": {"LoaderMode": 0}, "Software\\Sorvane\\User": {"Name": "Mine"}})");
    ASSERT_EQ(errorOfRun(Restore), "");
    EXPECT_EQ(QJsonDocument::fromJson(readFile(settings)),
              QJsonDocument::fromJson(R"({"Software\\Sorvane\\Core": {"LoaderMode": 0}, "Software\\Sorvane\\User": {"Name": "Other"}})"));
}

TEST_F(Vault, ATransactionMaySpanRuns)
{
    configure(ListEntity);
    ASSERT_EQ(errorOfRun(Backup, {{"continious_transaction", true}}), "");
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.$$$", "vault.tl"));
    engine()->Commit(config());
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm"));

    setData("now");
    const auto spanning = engine();
    spanning->BeginTransaction(root.filePath("vault.tl"));
    EXPECT_EQ(errorOf([&] { spanning->BeginTransaction("other"); }), "No nested transaction allowed");
    spanning->Run(Restore, config());
    EXPECT_EQ(readFile(list), "saved");
    spanning->Run(Reset, config());
    EXPECT_FALSE(QFile::exists(list)) << "it has no template";
    spanning->Rollback(config());
    EXPECT_EQ(readFile(list), "now");
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm"));
}

TEST_F(Vault, ACancelRollsBackUnlessTheCommitHasBegun)
{
    ASSERT_EQ(errorOfRun(Backup), "");
    setData("now");
    const auto cancelledAt = [&](const char *text) {
        log.clear();
        handlers[ProgressEvent] = [&](InamedValues &values) { values.SetValue(CancelValue, log.contains(text)); };
        return run(Restore).exitCode;
    };
    EXPECT_EQ(cancelledAt("restoring the database"), Cancelled);
    EXPECT_THAT(log, Has("Aborted by the user\r\nRolling back the Vaultry transaction...ok"));
    EXPECT_EQ(state(), "now|now");
    EXPECT_EQ(cancelledAt("Committing"), Succeeded);
    EXPECT_EQ(state(), "saved|saved");
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm"));
}

TEST_F(Vault, AFailedStepIsTriedAgainWhenTheUserWants)
{
    configure(ListEntity);
    ASSERT_EQ(errorOfRun(Backup), "");
    QDir().mkpath(list + ".bak/in the way");
    handlers[AskForRetryEvent] = [&](InamedValues &values) { values.SetValue(CancelValue, true); };
    EXPECT_EQ(run(Restore).exitCode, Cancelled);
    handlers[AskForRetryEvent] = [&](InamedValues &values) {
        EXPECT_THAT(values.GetValue("message").toString(), Has("Error deleting the file"));
        QDir(list + ".bak").removeRecursively();
    };
    EXPECT_EQ(errorOfRun(Restore), "");
}

TEST_F(Vault, AnInstallationGoesOnWithoutItsBackup)
{
    int messages = 0;
    handlers[DisplayMsgEvent] = [&](InamedValues &) { ++messages; };
    const auto given = config({{"installation_mode", true}});
    EXPECT_EQ(engine()->Run(Restore, given).exitCode, Succeeded);
    EXPECT_EQ(messages, 1);
    EXPECT_THAT(log, Has("optimizing the database structure"));
    EXPECT_EQ(given->GetOptions()->GetValue("storage_backup"), backup);
    EXPECT_EQ(state(), "saved|saved");

    configure(R"(<ENTITY TYPE="tape"/>)");
    EXPECT_EQ(errorOfRun(Validate), "The current version of Vaultry does not support the object type \"tape\".");
}

TEST_F(Vault, RulesDeleteOldBackupsButNotParkedOnes)
{
    configure(ListEntity);
    QList<BackupInfo> known;
    for (const auto &[name, age] : {std::pair("week", 8), {"parked", 400}, {"stuck", 300}, {"year", 365}, {"month", 40}, {"day", 1}}) {
        known.append({.fileName = root.filePath(name), .date = QDateTime::currentDateTime().addDays(-age), .parked = age == 400});
        age == 300 ? void(QDir().mkpath(root.filePath("stuck/a"))) : writeFile(root.filePath(name), "");
    }
    known.append({.fileName = root.filePath("gone"), .date = QDateTime::currentDateTime()});
    SaveBackupList(known);
    const auto left = [&](const char *rules) {
        EXPECT_EQ(errorOfRun(Backup, {{"delete_backups", rules}}), "");
        QStringList names;
        for (const BackupInfo &entry : LoadBackupList())
            names << (QFile::exists(entry.fileName) ? QFileInfo(entry.fileName).fileName() : u"?"_s);
        return names.join(u' ');
    };
    EXPECT_EQ(left("x=1;c=0;d=many"), "week parked stuck year month day ? b.vfm");
    EXPECT_EQ(left("c=5;m=1"), "week parked stuck day ? b.vfm");
    EXPECT_THAT(log, Has("stuck\"...error"));
    EXPECT_EQ(left("w=1"), "parked stuck day ? b.vfm");
    EXPECT_EQ(left("c=2"), "parked stuck day ? b.vfm");
    EXPECT_EQ(left("c=1"), "parked stuck ? b.vfm");
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm", "parked"));
}

TEST_F(Vault, RulesLeaveBackupsOnAShareThatIsAway)
{
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    const QDateTime now = QDateTime::currentDateTime();
    writeFile(root.filePath("day"), "");
    SaveBackupList({{.fileName = "/mnt/old.vfm", .date = now.addDays(-400)}, {.fileName = root.filePath("day"), .date = now.addDays(-1)}});
    ApplyDeletePolicy(config({{"delete_backups", "d=30;c=1"}})->GetOptions(), [](const QString &) {});
    EXPECT_EQ(LoadBackupList().size(), 1);
    EXPECT_EQ(LoadBackupList().value(0).fileName, "/mnt/old.vfm");
}

TEST_F(Vault, AWrongClockDeletesNoBackups)
{
    configure(ListEntity);
    const auto list = [&](const QList<int> &ages) {
        QList<BackupInfo> known;
        for (const int age : ages) {
            known.append({.fileName = root.filePath(QString::number(age)), .date = QDateTime::currentDateTime().addDays(-age)});
            writeFile(known.last().fileName, "");
        }
        SaveBackupList(known);
    };
    list({220, 210, 200});
    EXPECT_EQ(errorOfRun(Backup, {{"delete_backups", "d=30"}}), "");
    EXPECT_EQ(LoadBackupList().size(), 4) << "today is 200 days ahead";
    list({-200, 3});
    EXPECT_EQ(errorOfRun(Backup, {{"delete_backups", "c=1"}}), "");
    EXPECT_TRUE(LoadBackupList().size() == 1 && QFile::exists(backup)) << "today is right again";
}

// Files change by these calls, which the libraries get from here.
static std::function<void()> s_beforeChange;

extern "C" int rename(const char *from, const char *to) noexcept
{
    if (s_beforeChange)
        s_beforeChange();
    return renameat(AT_FDCWD, from, AT_FDCWD, to);
}

extern "C" int fsync(int file)
{
    if (s_beforeChange)
        s_beforeChange();
    return fdatasync(file);
}

struct KillCase
{
    const char *name;
    int actions;
    const char *after;
};

class Killed : public Vault, public testing::WithParamInterface<KillCase>
{
};

// A program that is killed leaves what the folder holds at that moment: a copy of each is where a next start begins.
TEST_P(Killed, TheNextStartFindsAllOldOrAllNew)
{
    configure(QByteArray(ListEntity) + FolderEntity + DatabaseEntity);
    setReport("saved/r.xml");
    ASSERT_EQ(errorOfRun(Backup), "");
    addUpdate(2, "ALTER TABLE NOTES ADD STARS INT; UPDATE NOTES SET STARS = 5;");
    setData("now");
    setReport("now/r.xml");

    const QTemporaryDir copies;
    QStringList moments;
    s_beforeChange = [&] {
        moments << copies.filePath(QString::number(moments.size()));
        EXPECT_EQ(QProcess::execute("cp", {"-a", root.path(), moments.last()}), 0); // two names of one file stay that
    };
    const QString error = errorOfRun(GetParam().actions);
    s_beforeChange = nullptr;
    EXPECT_EQ(error, "");

    const auto holds = [&] { return NewArchive(backup, jxFactory::ReadOnly)->FindObject("Lists")->GetData(); };
    QSet<QString> seen;
    for (const QString &moment : moments) {
        QDir(root.path()).removeRecursively();
        ASSERT_TRUE(QDir().rename(moment, root.path()));
        holds(); // whole at any time
        engine()->Rollback(config());
        seen << state() + u'|' + QString::fromUtf8(holds());
        EXPECT_EQ(reports(), QString::fromUtf8(readFile(list)) + "/r.xml") << qPrintable(moment);
        EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm", "r.xml")) << qPrintable(moment);
    }
    EXPECT_THAT(seen, testing::UnorderedElementsAre("now|now|saved", GetParam().after));
}

INSTANTIATE_TEST_SUITE_P(, Killed,
                         testing::Values(KillCase{"Restore", Restore | Update, "saved|saved,5|saved"},
                                         KillCase{"BackupAndOptimize", Backup | Optimize | Update, "now|now,5|now"},
                                         KillCase{"Update", Update, "now|now,5|saved"}),
                         [](const auto &info) { return info.param.name; });
