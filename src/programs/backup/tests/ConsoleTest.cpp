// These tests run with what really ships, in homes of their own.
#include "Vault.h"
#include "Vaultcommon/CmdLine.h"
#include "Vaultengine/Manager.h"
#include "core/Coreinst.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqBase/uPrograms.h"
#include <QCoreApplication>
#include <QJsonDocument>
#include <QJsonObject>
#include <QProcess>
#include <csignal>
#include <sys/resource.h>

using platform::Registry;

// Tests the parser of the command line, the console program as a process of its own, the update of
// old databases to the present schema, and the manager that prepares a home. Home starts
// Vaultconsole in a temporary folder, and the tests judge it by its exit code, its output and the
// files it leaves. Helpers turn the rows and the schema of a database into text, so that two
// databases can be compared as strings. Within a test the order matters, since most steps start
// from what the ones before have left.
TEST(CommandLine, IsReadOrRefused)
{
    const struct
    {
        const char *line;
        int actions; // -1: refused
        // Without an option, only the actions are compared.
        const char *option = "", *value = "";
    } cases[] = {
        {"v B", Validate | Backup},
        {"r -u-", Restore},
        {"-u- o", Optimize | Update},
        {"g -logex /mw", Update | Reset},
        {"b -backup /Home/A.vfm", Backup, "storage_backup", "/Home/A.vfm"},
        {"b -r /Home -b A.vfm", Backup, "storage_backup", "/Home/A.vfm"},
        {"b -r /Home -b /Other/A.vfm", Backup, "storage_backup", "/Other/A.vfm"},
        {"r /p Secret", Restore | Update, "password", "Secret"},
        {"b -delc 3 /DELW 2", Backup, "delete_backups", "c=3;w=2"},
        {"b -delc 3", Backup, "splash::autoclose", "YES"},
        {"v -auto", Validate, "splash::autoclose", "YES"},
        {"-auto", 0, "splash::autoclose", ""},
        {"-s-", 0, "qdb_sign_guid", "Sorvane"},
        {"-sx", 0, "qdb_sign_guid", ""},
        {"Rollback", 0, "terminate_transaction", "-1"},
        {"r b", -1}, {"b r", -1}, {"r o", -1}, {"o r", -1}, {"r v", -1}, {"v r", -1}, {"r g", -1}, {"x", -1}, {"-", -1}, {"backup", -1}, {"-z", -1}, {"b -b", -1}, {"b -b -p x", -1},
        {"-delx 3", -1}, {"-delcc 3", -1}, {"commit rollback", -1}, {"x -?", -1}, {"b /mnt/a.vfm", -1},
    };
    for (const auto &c : cases) {
        // A refused line throws and leaves the -1 in place, which is what the table expects for
        // it.
        CommandLine command{-1, {}};
        const QString error = errorOf([&] { command = ParseCommandLine(QString(c.line).split(u' ')); });
        EXPECT_EQ(command.actions, c.actions) << c.line;
        EXPECT_EQ(error.startsWith("Bad command line!\r\nUSAGE: backup_tests <command>"), c.actions < 0) << c.line;
        // After a refusal there is no config to look into. The refused cases name no option, so
        // the first half of the condition ends the check before it is used.
        EXPECT_TRUE(!*c.option || command.config->GetOptions()->GetValue(c.option).toString() == c.value) << c.line;
    }
    // Here the request for help comes first; in the table, "x -?" is refused as a bad line.
    EXPECT_THROW(ParseCommandLine({"-?", "x"}), EUsage);
}

TEST(CommandLine, AnAutomaticBackupGetsAFreeName)
{
    // The default locale belongs to the whole process, so the tests after this one need the former
    // back.
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    QLocale::setDefault(QLocale("ar_EG")); // with own digits and invisible marks
    const QTemporaryDir folder;
    // Parses anew with each call, so the second call sees the file that was written in between.
    const auto name = [&] { return ParseCommandLine({"b", "-auto", "-r", folder.path()}).config->GetOptions()->GetValue("storage_backup").toString(); };
    const QString first = name();
    EXPECT_TRUE(first.startsWith(folder.filePath("sorvane_db_")) && QFileInfo(first).completeSuffix() == u"vfm") << qPrintable(first);
    // toLatin1() replaces what it can't hold by a question mark, so Arabic digits or direction
    // marks in the name would make the two differ.
    EXPECT_EQ(QString::fromLatin1(first.toLatin1()), first);
    writeFile(first, "");
    // chopped(4) takes off ".vfm", so the name expected is the first one with "_1" before its
    // suffix.
    EXPECT_EQ(name(), first.chopped(4) + "_1.vfm");
}

// A folder of its own in which the console program runs as a child process, and which is removed
// with the object.
class Home
{
public:
    // Returns as soon as the process is started, for tests that look at it while it waits. A limit
    // on the file size plays the full disk.
    std::unique_ptr<QProcess> start(const QStringList &arguments, rlim_t largestFile = RLIM_INFINITY) const
    {
        auto console = std::make_unique<QProcess>();
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        environment.insert("SORVANE_HOME", path);
        environment.remove("HOME"); // as services start it
        console->setProcessEnvironment(environment);
        console->setProcessChannelMode(QProcess::MergedChannels);
        // Runs in the child before the program is loaded, so the limit doesn't touch the tests
        // themselves.
        console->setChildProcessModifier([largestFile] {
            const rlimit limit{largestFile, largestFile};
            setrlimit(RLIMIT_FSIZE, &limit);
            // By default this signal would kill a process that writes beyond the limit. Ignored,
            // which lasts through exec, it lets the write fail with an error the program can
            // report.
            std::signal(SIGXFSZ, SIG_IGN);
        });
        console->start(QCoreApplication::applicationDirPath() + "/Vaultconsole", arguments);
        return console;
    }
    // Waits up to five minutes and keeps what was printed in output. A crash gives -1, to be told
    // from the program's own exit codes.
    int run(const QStringList &arguments, rlim_t largestFile = RLIM_INFINITY)
    {
        const auto console = start(arguments, largestFile);
        console->waitForFinished(300'000);
        output = QString::fromUtf8(console->readAll());
        return console->exitStatus() == QProcess::NormalExit ? console->exitCode() : -1;
    }
    QString file(const QString &name) const { return path + u'/' + name; }
    QJsonObject registry() const { return QJsonDocument::fromJson(readFile(file("registry.json"))).object(); }

    QTemporaryDir folder;
    // Set from folder, which must therefore be declared before it. A test may point it at another
    // home.
    QString path = folder.path(), output;
};

// The rows of each table are sorted, because a restored database may return them in another order.
// System tables and views are left out.
static QString allRows(const QString &file)
{
    QString all;
    Database database(file);
    const QString tables = "SELECT TRIM(RDB$RELATION_NAME) FROM RDB$RELATIONS WHERE RDB$SYSTEM_FLAG = 0 AND RDB$VIEW_BLR IS NULL ORDER BY 1";
    for (const QString &table : rowsOf(database, tables).split(u';')) {
        QStringList rows = rowsOf(database, u"SELECT * FROM \"%1\""_s.arg(table)).split(u';');
        rows.sort();
        all += table + u':' + rows.join(u';') + u'\n';
    }
    return all;
}

TEST(Console, MovesAllToAnotherHome)
{
    // The two homes differ in registry, files and rows, so that what the restore takes over can be
    // told from what it leaves.
    Home from, to;
    const QString core = zqBase::RegCoreKey(), backup = from.file("all.vfm");
    // The run is refused for want of a command, but it also sets the home up: the databases opened
    // further down exist after it.
    EXPECT_EQ(from.run({}), Refused);
    EXPECT_THAT(from.output, Has("error\nUSAGE: Vaultconsole"));
    writeFile(from.file("registry.json"), R"({"Software\\Sorvane\\Core": {"Revision": 1}, "Software\\Sorvane\\Core\\UI": {"DefFontName": "Serif"}})");
    // Of these values only Revision is to survive the restore. The others must go or be replaced,
    // as the comparison of the registry below shows.
    writeFile(to.file("registry.json"), R"({"Software\\Sorvane\\Core": {"Revision": 2, "DBRevision": 5000, "SchemaRevision": 100},
                                            "Software\\Sorvane\\User": {"Name": "Somebody"}})");
    writeFile(from.file("BIN/useragents.txt"), "Mine/1.0");
    writeFile(from.file("Templates/mine.css"), "/* mine */");
    QDir().mkpath(from.file("Locale/de/LC_MESSAGES"));
    for (const char *own : {"Templates/mine.svg", "Locale/de/LC_MESSAGES/report.mo"})
        writeFile(from.file(own), "mine");
    // A changed file of the program's own, unlike mine.css: it must not reach the other home.
    writeFile(from.file("Templates/default.css"), "/* of another version */");
    QDir().mkpath(from.file("Reports/Radovoz/2/Reports"));
    writeFile(from.file("Reports/Radovoz/2/Reports/Redirects.xml"), "<report/>");
    Database(from.file("DB/zqdatas.qdb")).executeScript("INSERT INTO FOLDERS (ID_FOLDER, DESCRIPTION) VALUES (77, 'Clients');");
    Database(from.file("DB/ROBOTS.QDB")).executeScript("INSERT INTO SITEPARAMS (ID, OTHERS) VALUES (1, 'User-agent: mine');");
    ASSERT_EQ(from.run({"v", "b", "-b", backup, "-p", "secret"}), 0) << qPrintable(from.output);

    // First a wrong password, then the right one: the failed try must not keep the second from
    // working.
    EXPECT_EQ(to.run({"r", "-b", backup, "-p", "wrong"}), Failed);
    EXPECT_THAT(to.output, Has("error\nInvalid password."));
    ASSERT_EQ(to.run({"r", "-b", backup, "-p", "secret"}), 0) << qPrintable(to.output);
    // These two are expected to be reinstalled, yet the loop below finds their rows equal as well.
    EXPECT_THAT(to.output, AllOf(Has("reinstalling the database \"secache\""), Has("reinstalling the database \"Scanner_radovoz\"")));
    // The name filter ignores case, so MT.QDB and ROBOTS.QDB are compared too.
    const QStringList databases = QDir(from.file("DB")).entryList({"*.qdb"});
    for (const QString &name : databases) {
        EXPECT_EQ(allRows(to.file("DB/" + name)), allRows(from.file("DB/" + name))) << qPrintable(name);
        EXPECT_TRUE(to.output.contains(u"the database \"%1\""_s.arg(QFileInfo(name).baseName()))) << qPrintable(name);
    }
    // Nothing may be missing, and no temporary file may be left behind.
    EXPECT_EQ(QDir(to.file("DB")).entryList(), QDir(from.file("DB")).entryList());
    EXPECT_EQ(readFile(to.file("BIN/useragents.txt")), "Mine/1.0");
    EXPECT_EQ(readFile(to.file("Templates/mine.css")), "/* mine */");
    for (const char *own : {"Templates/mine.svg", "Locale/de/LC_MESSAGES/report.mo"})
        EXPECT_EQ(readFile(to.file(own)), "mine") << own;
    EXPECT_NE(readFile(to.file("Templates/default.css")), "/* of another version */");
    EXPECT_EQ(readFile(to.file("Reports/Radovoz/2/Reports/Redirects.xml")), "<report/>");
    // DBRevision must follow the restored knowledge base, not the 5000 that this registry held
    // before.
    const int knowledge = rowsOf(to.file("DB/sekb.qdb"), "SELECT VARVALUE FROM VARS WHERE VARNAME = 'DBRevision'").toInt();
    // The archive's own time of creation, which the restore is to note in the registry twice.
    const QString made = NewArchive(backup, jxFactory::ReadOnly)->GetAttrValue("created");
    EXPECT_EQ(to.registry(), (QJsonObject{{core, QJsonObject{{"Revision", 2}, {"DBRevision", knowledge}, {"RestoredBackup", made}, {"LastRestored", made}}},
                                          {core + "\\UI", QJsonObject{{"DefFontName", "Serif"}}}}));
    EXPECT_THAT(QString::fromUtf8(readFile(to.file("DB/Vaultry/Vaultconsole.log"))), Has(" Password: Yes\r\n"));

    // What was restored is this home's; what is copied in is not.
    writeFile(to.file("empty.cfg"), "<BODY/>");
    // This configuration names no entities, so the runs below are decided by the identity check
    // that comes first.
    const QStringList onlyCheck{"b", "-c", to.file("empty.cfg")};
    QFile::resize(to.file("DB/secache.qdb"), 10'000);
    EXPECT_EQ(to.run(onlyCheck), 0) << "a damaged cache keeps nobody from the repair: " << qPrintable(to.output);
    writeFile(to.file("DB/sekb.qdb"), readFile(from.file("DB/sekb.qdb")));
    EXPECT_EQ(to.run(onlyCheck), 0) << "its publisher uses the knowledge base, too: " << qPrintable(to.output);
    // The same file was accepted in its own home. Copied here, it carries the signature of the
    // other one.
    writeFile(to.file("DB/MT.QDB"), readFile(from.file("DB/MT.QDB")));
    EXPECT_EQ(to.run(onlyCheck), Refused);
    EXPECT_THAT(to.output, AllOf(Has("MT.QDB contains an incorrect signature"), Has("Invalid DB signature. Operation aborted.")));
    // The signature is kept in this exception, so dropping it leaves the database unsigned rather
    // than wrongly signed.
    Database(to.file("DB/MT.QDB")).executeScript("DROP EXCEPTION IDENT");
    EXPECT_EQ(to.run(onlyCheck), Refused);
    EXPECT_THAT(to.output, Has("MT.QDB is not signed"));
    // Comes last, because a file cut to 10,000 bytes can't be opened for further changes.
    QFile::resize(to.file("DB/MT.QDB"), 10'000);
    EXPECT_EQ(to.run(onlyCheck), Refused);
    EXPECT_THAT(to.output, Has("db_damaged.htm"));
}

TEST(Console, GivesUpOnAFullDisk)
{
    Home home;
    // With nothing to roll back, this only sets the home up.
    ASSERT_EQ(home.run({"rollback"}), 0);
    writeFile(home.file("lists.cfg"), R"(<BODY><ENTITY TYPE="FILE" NAME="Lists" FILEMASK="%COREPATH%\DB\*.lst"/></BODY>)");
    // A mebibyte of one letter packs well, so the backup is small, while the restored file of
    // 1,048,576 bytes goes beyond the limit of 500,000 set below.
    writeFile(home.file("DB/large.lst"), QByteArray(1 << 20, 'a'));
    ASSERT_EQ(home.run({"b", "-i", "-b", home.file("b.vfm"), "-c", home.file("lists.cfg")}), 0);
    // Other content than in the backup, so that the check below can tell whether the failed
    // restore has left the present file alone.
    writeFile(home.file("DB/large.lst"), "now");
    const QStringList before = QDir(home.file("DB")).entryList();
    EXPECT_EQ(home.run({"r", "-b", home.file("b.vfm"), "-c", home.file("lists.cfg")}, 500'000), Failed);
    EXPECT_THAT(home.output, Has("Error writing to file"));
    EXPECT_EQ(readFile(home.file("DB/large.lst")), "now");
    EXPECT_EQ(QDir(home.file("DB")).entryList(), before);
}

TEST(Console, WhatLacksRoomIsNotTakenForDamage)
{
    Home home;
    ASSERT_EQ(home.run({"rollback"}), 0);
    const QString scans = home.file("DB/Scanner_radovoz.qdb");
    // Taken before the rows are added: the database as installed fits, but 500 rows of 8000
    // characters, about 4 million, don't.
    const rlim_t limit = rlim_t(QFileInfo(scans).size()) + 500'000;
    Database(scans).executeScript("SET TERM ^ ; EXECUTE BLOCK AS DECLARE I INT = 0; BEGIN WHILE (I < 500) DO BEGIN I = I + 1;"
                                  "INSERT INTO WEBPAGES (MEMBERID, BODY) VALUES (:I, LPAD('', 8000, UUID_TO_CHAR(GEN_UUID()))); END END^");
    writeFile(home.file("scans.cfg"), R"(<BODY><ENTITY TYPE="QDB" NAME="Scanner" FILEMASK="%COREPATH%\DB\Scanner_*.qdb" FORMAT="firebird"
        TEMPLATEID="Scanner_radovoz.qdb" REINSTALLONERROR="YES"/></BODY>)");
    // REINSTALLONERROR allows a damaged database to be replaced by its template. Had the lack of
    // room been taken for damage, the 500 rows would be gone.
    EXPECT_EQ(home.run({"o", "-i", "-c", home.file("scans.cfg")}, limit), Failed) << qPrintable(home.output);
    EXPECT_EQ(rowsOf(scans, "SELECT COUNT(*) FROM WEBPAGES"), "500");
    // The same run without the limit has to succeed, which shows that the failure did no harm.
    EXPECT_EQ(home.run({"o", "-i", "-c", home.file("scans.cfg")}), 0) << qPrintable(home.output);
    EXPECT_EQ(rowsOf(scans, "SELECT COUNT(*) FROM WEBPAGES"), "500");
}

TEST(Console, WaitsForTheHost)
{
    Home home;
    // The host is played by this process, so the console has to work in the same home.
    home.path = platform::programFolder();
    platform::NamedMutex host(zqBase::HostSignature);
    host.lock();
    // A bad command line is refused at once, without waiting for the host.
    EXPECT_EQ(home.run({}), Refused);
    // With this switch the rollback doesn't wait, although the mutex is still locked.
    EXPECT_EQ(home.run({"rollback", "-mw"}), 0);
    const auto console = home.start({"rollback"});
    // The first output is the message that it waits, so the process is known to have got that far.
    ASSERT_TRUE(console->waitForReadyRead());
    EXPECT_THAT(QString::fromUtf8(console->readAll()), Has("Sorvane is running."));
    {
        // While this one waits, a second backup of the same kind is refused. One with a file name
        // of its own may wait beside it.
        const auto lastNight = home.start({"b"});
        ASSERT_TRUE(lastNight->waitForReadyRead());
        EXPECT_EQ(home.run({"b"}), Refused);
        EXPECT_THAT(home.output, Has("already waits"));
        const auto otherDisk = home.start({"b", "-b", "/media/usb/week.vfm"});
        ASSERT_TRUE(otherDisk->waitForReadyRead());
        EXPECT_THAT(QString::fromUtf8(otherDisk->readAll()), Has("Please close it"));
        // Both waiting backups are killed, or they would begin once the host's mutex is free.
        otherDisk->kill();
        otherDisk->waitForFinished();
        lastNight->kill();
        lastNight->waitForFinished();
    }
    // Releases the rollback started above, which must now go on by itself and end.
    host.unlock();
    ASSERT_TRUE(console->waitForFinished());
    EXPECT_THAT(QString::fromUtf8(console->readAll()), Has("Rolling back"));
}

// One entry for each column, with type, subtype and length, in a fixed order. Names of domains are
// left out, so only what they define is compared. Computed columns are missing, as fill() couldn't
// insert into them.
static QString schemaOf(const QString &file)
{
    return rowsOf(file, "SELECT TRIM(C.RDB$RELATION_NAME), TRIM(C.RDB$FIELD_NAME), F.RDB$FIELD_TYPE, COALESCE(F.RDB$FIELD_SUB_TYPE, 0), F.RDB$FIELD_LENGTH"
                        " FROM RDB$RELATION_FIELDS C JOIN RDB$FIELDS F ON F.RDB$FIELD_NAME = C.RDB$FIELD_SOURCE"
                        " JOIN RDB$RELATIONS T ON T.RDB$RELATION_NAME = C.RDB$RELATION_NAME"
                        " WHERE C.RDB$SYSTEM_FLAG = 0 AND T.RDB$VIEW_BLR IS NULL AND F.RDB$COMPUTED_BLR IS NULL ORDER BY 1, 2");
}

// A row for each table, with 2 in all columns: so it refers to the others.
static QMap<QString, QString> fill(const QString &file)
{
    QMap<QString, QStringList> columns, values;
    for (const QString &line : schemaOf(file).split(u';')) {
        const QStringList column = line.split(u',');
        columns[column[0]] << u"\"%1\""_s.arg(column[1]);
        // In Firebird 12 is a date and 35 a timestamp, neither of which can be made from '2'.
        const bool isTime = column[2] == u"12" || column[2] == u"35";
        values[column[0]] << (isTime ? "'2026-02-02'" : "'2'");
    }
    Database database(file);
    QStringList waiting = columns.keys();
    // A table that refers to another can be filled only after it. If A needs B and B needs C, the
    // first pass fills C, the second B and the third A, so as many passes as tables are enough
    // unless the references form a circle.
    for (qsizetype tries = waiting.size(); tries > 0 && !waiting.isEmpty(); --tries) {
        waiting.removeIf([&](const QString &table) {
            const QString insert = u"INSERT INTO %1 (%2) VALUES (%3)"_s.arg(table, columns[table].join(u','), values[table].join(u','));
            // An insert without an error returns true, which takes the table off the list.
            return errorOf([&] { platform::execute(database, insert); }).isEmpty();
        });
    }
    EXPECT_THAT(waiting, ElementsAre()) << qPrintable(file);
    QMap<QString, QString> queries;
    for (const auto &[table, names] : columns.asKeyValueRange())
        queries[table] = u"SELECT %1 FROM %2"_s.arg(names.join(u','), table);
    // The columns are named one by one, so that those an update adds later don't change the
    // result.
    return queries;
}

TEST_F(Vault, ShippedDatabasesOfAnyAgeReachTodaysSchemaWithTheirData)
{
    const QVariantMap shipped{{"storage_templates", platform::programFile("DB/Vaultry/Vaultconsole.dat")}};
    const auto archive = NewArchive(shipped.first().toString(), jxFactory::ReadOnly);
    QByteArray entities;
    QMap<QString, QMap<QString, QString>> queries;
    for (auto first = archive->FindObject({}); first; first = first->Next()) {
        // An archive may hold several items; only those marked as FIRST are unpacked and filled
        // here.
        if (first->GetAttrValue("item_type") != u"FIRST")
            continue;
        const QString name = first->GetAttrValue("filename");
        first->SaveToFile(data + u'/' + name);
        queries[name] = fill(data + u'/' + name);
        entities += uR"(<ENTITY TYPE="QDB" NAME="%1" FILEMASK="@/%2" FORMAT="firebird"/>)"_s.arg(first->GetAttrValue("storage_objid"), name).toUtf8();
    }
    // Without this, an archive that yields nothing would let the test pass with nothing compared.
    ASSERT_GE(queries.size(), 7);
    configure(entities);
    const auto rows = [&] {
        QStringList all;
        for (const auto &[name, tables] : queries.asKeyValueRange()) {
            Database database(data + u'/' + name);
            for (const QString &query : tables)
                all << name + u": "_s + rowsOf(database, query);
        }
        return all;
    };
    const QStringList before = rows();
    // Made while the databases still have their old schema, so that the second round below has to
    // update them once more after the restore.
    ASSERT_EQ(errorOfRun(Backup, shipped), "");
    for (const int actions : {int(Update), Restore | Update}) {
        ASSERT_EQ(errorOfRun(actions, shipped), "");
        EXPECT_EQ(rows(), before) << actions;
        // The databases installed with the program serve as the model of today's schema.
        for (const QString &name : queries.keys())
            EXPECT_EQ(schemaOf(data + u'/' + name), schemaOf(platform::programFile("DB/" + name))) << qPrintable(name);
    }
}

TEST(Manager, UpdatesAHomeOnceForEachBuild)
{
    const auto manager = core::manager<Vaultengine::IVaultryManager>("Vaultengine");
    const QString robots = platform::programFile("DB/ROBOTS.QDB"), revision = "SELECT * FROM GETSVXREVISION";
    // Makes a database look old by giving its revision as 1, after running the statements passed
    // in.
    const auto turnBack = [&](const QString &more) {
        Database(robots).executeScript(more + "SET TERM ^ ; RECREATE PROCEDURE GETSVXREVISION RETURNS (SVXREVISION INTEGER) AS "
                                              "BEGIN SVXREVISION = 1; SUSPEND; END^");
    };
    Database(robots).executeScript("INSERT INTO SITEPARAMS (ID) VALUES (7)");
    for (const char *column : {"", "ALTER TABLE SITEPARAMS DROP OTHERS;"}) {
        turnBack(column);
        // The first round pretends that an older build was here last, the second a newer one,
        // which has also lost a column. Both have to lead to an update.
        Registry::setValue(zqBase::RegCoreKey(), "SchemaRevision", *column ? 5000 : 0); // of an older and a newer build
        int told = 0;
        manager->PrepareData([&] { ++told; });
        EXPECT_EQ(told, 1);
        // The comma followed by nothing is an empty OTHERS: the column is back, and row 7 has
        // stayed.
        EXPECT_EQ(rowsOf(robots, "SELECT ID, OTHERS FROM SITEPARAMS"), "7,");
        EXPECT_NE(rowsOf(robots, revision), "1");
    }
    // The database looks old again, but the registry already holds this build's revision.
    // PrepareData must trust that and open nothing, so the 1 stays.
    turnBack({});
    manager->PrepareData([] { ADD_FAILURE() << "a usual start opens nothing"; });
    EXPECT_EQ(rowsOf(robots, revision), "1");

    // No such database exists yet. That its revision can be read afterwards shows that the run has
    // made it.
    const QString made = platform::programFile("DB/Scanner_other.qdb");
    manager->RunSelected(Optimize, CreateOptions({{"name", "Scanner"}}), CreateOptions({{"filemask", made}}));
    EXPECT_NE(rowsOf(made, revision), "");
    EXPECT_THAT(errorOf([&] { manager->RunSelected(Backup, {}, {}); }), Has("not specified"));
}
