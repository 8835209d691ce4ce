/*
 * Runs the database layer against real files in a temporary folder: connections, transactions,
 * conversions, backups, damaged files, full disks and killed processes. The fixture makes one
 * database with an empty PAGES table for the suite and gives a test its own copy, already open, so
 * tests don't see one another's rows. Where a second process is needed, startChild runs a test of
 * the Child group, which gets the file's path through childArgument() and is left out of ordinary
 * runs by its DISABLED_ prefix. The last tests need no fixture: they cover left lock files and the
 * reading of SQL text.
 */
#include "SmallFiles.h"
#include "child.h"
#include "errors.h"
#include "platform/database/Database.h"
#include "platform/database/EngineLocks.h"
#include "platform/database/Sql.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QDir>
#include <QFile>
#include <QTemporaryDir>
#include <atomic>
#include <csignal>
#include <future>
#include <gmock/gmock.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <thread>

using namespace platform;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class DatabaseTest : public testing::Test
{
protected:
    static void SetUpTestSuite()
    {
        fresh = programFolder() + "/fresh.qdb"; // a copy is made faster
        Database::create(fresh);
        // The order of the columns counts: KeepsValuesOfEveryType inserts without naming them and
        // later reads by index, from 0 for ID to 8 for ISNEW.
        Database(fresh).executeScript("CREATE TABLE PAGES (ID INT NOT NULL PRIMARY KEY, URL VARCHAR(40), SIZE BIGINT,"
                                      " PRICE NUMERIC(15,2), RATE DOUBLE PRECISION, SEEN TIMESTAMP, BODY BLOB,"
                                      " NOTE BLOB SUB_TYPE TEXT, ISNEW BOOLEAN)");
    }
    void SetUp() override
    {
        // QFile::copy doesn't overwrite, so this relies on the test's folder being new and empty.
        QFile::copy(fresh, file);
        database.open(file);
    }
    // Counts in a transaction of its own, so it sees what others have committed and not what they
    // still hold open. That makes it the tests' measure of whether a commit or a rollback took
    // effect.
    int count()
    {
        Transaction transaction(database, Transaction::Read);
        Query query(transaction, "SELECT COUNT(*) FROM PAGES");
        query.execute();
        return query.integer(0);
    }

    inline static QString fresh;
    // Members are made in this order and destroyed in reverse: file needs the folder's path, and
    // database must be closed before the folder deletes its content.
    QTemporaryDir folder;
    // Letters outside ASCII send a path that needs encoding through the tests that use this file.
    QString file = folder.filePath("Größe.qdb");
    Database database;
};

// Overwrites a stretch of the file in place and leaves the rest. ReadWrite is needed, as WriteOnly
// alone would empty the file first. A failed ASSERT_TRUE leaves this function but not the test
// that called it.
void damage(const QString &fileName, qint64 from, qint64 length, char byte = 'x')
{
    QFile file(fileName);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(from));
    file.write(QByteArray(length, byte));
}

} // namespace

TEST_F(DatabaseTest, OpensAfterAnInterruptedCall)
{
    QFile::copy(fresh, file + "2");
    // Stands for an earlier system call that a signal interrupted. Opening must not take this old
    // value for a failure of its own.
    errno = EINTR;
    EXPECT_TRUE(Database(file + "2").isOpen());
}

TEST_F(DatabaseTest, LingersForWhoAsksForTheSame)
{
    // Opens a connection, asks for one number and lets go of both. Nothing is committed, so what
    // the statement wrote is undone when the transaction is destroyed, just before the connection.
    const auto asked = [&](const QStringList &parameters, const QString &sql) {
        Database again(file, parameters);
        Transaction left(again); // ends with the connection's use
        return left.execute(sql).integer(0);
    };
    const QString connection = "SELECT CURRENT_CONNECTION FROM RDB$DATABASE", rows = "SELECT COUNT(*) FROM PAGES";
    database.close();
    // The engine numbers its connections, so getting the same number later proves that the
    // lingering one was used again, and another number that a new one was made.
    const int first = asked({"linger"}, connection);
    asked({"linger"}, "INSERT INTO PAGES (ID) VALUES (1) RETURNING ID");
    EXPECT_EQ(asked({"linger"}, rows), 0);
    EXPECT_EQ(asked({"linger"}, connection), first);
    // Other parameters make another connection, even for the same file.
    EXPECT_NE(asked({"linger", "num_buffers=100"}, connection), first);
    EXPECT_THAT(Database::check(file), testing::IsEmpty()) << "which nobody else may use";

    asked({"linger"}, rows);
    const QString other = folder.filePath("other.qdb");
    QFile::copy(fresh, other);
    Database(other).executeScript("INSERT INTO PAGES (ID) VALUES (1)");
    // Puts a database with one row in the place of the one that was just read. An answer of 0
    // would come from a connection that lingers on the old content.
    writeFile(file, readFile(other));
    EXPECT_EQ(asked({"linger"}, rows), 1);
}

TEST_F(DatabaseTest, LeavesSignalsToTheProgram)
{
    std::atomic<int> opened = 0;
    // Opens and closes the database over and over while the test's own thread changes the handler.
    // The jthread is declared after the counter, so it is stopped and joined before the counter
    // goes.
    std::jthread other([&](std::stop_token stop) {
        for (; !stop.stop_requested(); ++opened)
            Database opening(file);
    });
    auto current = SIG_DFL;
    for (const auto next : {SIG_IGN, SIG_DFL, SIG_IGN, SIG_DFL, SIG_IGN, SIG_DFL, SIG_IGN, SIG_DFL}) {
        // std::signal returns the handler that it replaces. Had an opening set one of its own,
        // that one would come back here instead of the one from the last round.
        EXPECT_EQ(std::signal(SIGTERM, next), current);
        current = next;
        // Two more are needed, as one may already be under way. With 5 counted, the sixth may have
        // begun before the handler was changed, but the seventh begins and ends after it.
        for (const int before = opened; opened < before + 2;)
            std::this_thread::yield();
    }
}

TEST_F(DatabaseTest, KeepsValuesOfEveryType)
{
    // More than 65535 bytes, so the length doesn't fit in 16 bits and the value can't pass as one
    // blob segment.
    const QByteArray body(200000, '\xFF');
    const QDateTime seen(QDate(1850, 2, 3), QTime(4, 5, 6, 789));
    // Keys are in capitals because parameter names are turned into capitals: :id in the statement
    // finds ID here. The values are chosen to be hard to keep: a size beyond 32 bits, a date
    // before 1970 with milliseconds, and text beyond Latin letters.
    const QVariantMap values{
        {"ID", 1},      {"URL", "http://Прим.test/€"},
        {"SIZE", qint64(1) << 40}, {"PRICE", 12.34}, {"RATE", 0.1},
        {"SEEN", seen}, {"BODY", body}, {"NOTE", "日本"},
        {"ISNEW", true},
    };
    execute(database, "INSERT INTO PAGES VALUES (:id, :url, :size, :price, :rate, :seen, :body, :note, :isnew)", values);
    Transaction transaction(database);
    Query query(transaction, "SELECT * FROM PAGES");
    ASSERT_TRUE(query.next());
    for (auto value = values.begin(); value != values.end(); ++value)
        EXPECT_EQ(query.value(value.key()), value.value()) << qPrintable(value.key());
    EXPECT_FALSE(query.next());

    // One name stands in six places and is given once.
    execute(database, "UPDATE PAGES SET URL = :N, SIZE = :N, PRICE = :N, SEEN = :N, BODY = :N, ISNEW = :N",
            {{"N", QVariant::fromValue(nullptr)}});
    // The query outlives the commit: once the transaction is started again, next() runs it afresh
    // and finds the updated row.
    transaction.commit();
    transaction.start();
    ASSERT_TRUE(query.next());
    // Columns 0, 4 and 7 (ID, RATE and NOTE) are left out because the update didn't touch them.
    for (const int column : {1, 2, 3, 5, 6, 8})
        EXPECT_EQ(query.value(column), QVariant::fromValue(nullptr)) << column;
}

TEST_F(DatabaseTest, ConvertsWhatIsBoundToTheColumnsType)
{
    Transaction transaction(database);
    Query insert(transaction, "INSERT INTO PAGES (ID, URL, PRICE, SEEN, NOTE) VALUES (:ID, :URL, :PRICE, :SEEN, :NOTE)"
                                             " RETURNING ID, URL, PRICE, SEEN, NOTE");
    // Each value has another type than its column: text for the number and the date, numbers for
    // the texts, a whole number for the price. RETURNING shows what was really stored.
    insert.bind(0, u"7").bind(1, 42).bind(2, 5).bind(3, u"2024-02-29 12:00").bind(4, 1.5).execute();
    EXPECT_EQ(insert.integer(0), 7);
    EXPECT_EQ(insert.text(1), "42");
    EXPECT_EQ(insert.real(2), 5.0);
    EXPECT_EQ(insert.dateTime(3), QDateTime(QDate(2024, 2, 29), QTime(12, 0)));
    EXPECT_EQ(insert.text(4), "1.5");
    // One character more than VARCHAR(40) holds is an error and isn't cut silently.
    EXPECT_THROW(insert.bind(0, 8).bind(1, QString(41, u'x')).execute(), DatabaseError);
    // Only the text is bound again; ID 8 and the other values stay from the failed call. The limit
    // counts characters, not bytes: 40 euro signs take 120 bytes in UTF-8.
    insert.bind(1, QString(40, u'€')).execute();
    EXPECT_EQ(insert.text(1), QString(40, u'€'));
    // The emoji takes two UTF-16 units, so the first two units of the text are the letter and half
    // a sign, and the half is dropped.
    insert.bind(0, 9).bind(1, QString("a😀").first(2)).execute();
    EXPECT_EQ(insert.text(1), "a") << "no half signs";

    Query find(transaction, "SELECT ID FROM PAGES WHERE URL = :URL");
    EXPECT_FALSE(find.bind(0, u"43").next());
    EXPECT_TRUE(find.bind(0, QString(40, u'€')).next());
    EXPECT_TRUE(find.bind(0, u"42").next()) << "binding starts anew";
    EXPECT_EQ(find.integer(0), 7);
}

TEST_F(DatabaseTest, TakesDatesThatItCannotHoldAsTheNearest)
{
    Transaction transaction(database);
    // UPDATE OR INSERT finds its row by the primary key, so the calls write row 1 over and over
    // instead of failing on a duplicate.
    const auto stored = [&](QDate date) {
        return transaction.execute("UPDATE OR INSERT INTO PAGES (ID, SEEN) VALUES (1, ?) RETURNING SEEN", QDateTime(date, QTime(1, 0))).dateTime(0);
    };
    // The day moves to the last one that the column can hold, while the hour stays.
    EXPECT_EQ(stored(QDate(10000, 1, 1)), QDateTime(QDate(9999, 12, 31), QTime(1, 0)));
    // Qt's calendar has no year 0, so this is the day just before the first that can be stored.
    EXPECT_EQ(stored(QDate(-1, 12, 31)), QDateTime(QDate(1, 1, 1), QTime(1, 0)));
    EXPECT_TRUE(stored(QDate()).isNull()) << "unknown";
}

TEST_F(DatabaseTest, TakesValuesInTheOrderOfTheParameters)
{
    Transaction transaction(database);
    // Two names fill four places. Values given in a row belong to the names by first appearance,
    // so 1 and "a" are used twice each and NOTE becomes "1a".
    const QString insert = "INSERT INTO PAGES (ID, URL, NOTE) VALUES (:ID, :URL, :ID || :URL) RETURNING NOTE";
    for (const int id : {1, 2})
        EXPECT_EQ(transaction.execute(insert, id, u"a").text(0), QString("%1a").arg(id));
    // With a map the names decide, and the order in which they are written doesn't matter.
    EXPECT_EQ(transaction.execute(insert, QVariantMap{{"URL", "b"}, {"ID", 3}}).text(0), "3b");
    // In SQL, joining text with null gives null, which text() hands out as an empty string.
    EXPECT_EQ(transaction.execute(insert, QVariantList{4, QVariant()}).text(0), QString());
    // Rows 1 and 2 have "a", row 3 has "b" and row 4 has null. Of those above 1 only row 2
    // matches, so 1 and 3 are left below 4.
    EXPECT_EQ(transaction.execute("DELETE FROM PAGES WHERE ID > :FIRST AND URL = :URL", 1, "a").affected(), 1);
    QList<int> left;
    for (Query page(transaction, "SELECT ID FROM PAGES WHERE ID < :LAST ORDER BY ID", 4); page.next();)
        left += page.integer(0);
    EXPECT_THAT(left, ElementsAre(1, 3));
}

TEST_F(DatabaseTest, RollsBackWhatWasNotCommitted)
{
    const QString insert = "INSERT INTO PAGES (ID) VALUES (:ID)";
    {
        // Leaves the block without a commit, and the destructor has to undo the insert.
        Transaction transaction(database);
        Query(transaction, insert).bind(0, 1).execute();
    }
    EXPECT_EQ(count(), 0);
    Transaction transaction(database);
    Query query(transaction, insert);
    query.bind(0, 1).execute();
    // Commits row 1 but keeps the transaction going, so the same query can insert row 2 without a
    // new start.
    transaction.commitRetaining();
    query.bind(0, 2).execute();
    // Closing ends the transaction that is still open and drops row 2. The Transaction object
    // lives on and must know that it is no longer active.
    database.close();
    EXPECT_FALSE(transaction.isActive());
    database.open(file);
    EXPECT_EQ(count(), 1);
}

TEST_F(DatabaseTest, TellsAConflictFromOtherErrors)
{
    execute(database, "INSERT INTO PAGES (ID) VALUES (1)");
    Transaction late(database);
    // Reading makes sure that the late transaction has begun before the other one changes the row.
    Query(late, "SELECT ID FROM PAGES").next();
    execute(database, "UPDATE PAGES SET SIZE = 1");
    // Runs a statement that must fail and tells how its error is classed. If nothing is thrown,
    // the test fails, whatever is returned.
    const auto isConflict = [&](const char *sql) {
        try {
            Query(late, QString::fromLatin1(sql)).execute();
        } catch (const DatabaseError &error) {
            return error.isConflict();
        }
        ADD_FAILURE() << sql;
        return false;
    };
    // Row 1 was changed and committed after the late transaction began, so its own update clashes.
    // The next two fail for a duplicate key and an unknown column, where trying again wouldn't
    // help.
    EXPECT_TRUE(isConflict("UPDATE PAGES SET SIZE = 2"));
    EXPECT_FALSE(isConflict("INSERT INTO PAGES (ID) VALUES (1)"));
    EXPECT_FALSE(isConflict("SELECT NOTHING"));
}

TEST_F(DatabaseTest, RestoresItsBackup)
{
    execute(database, "INSERT INTO PAGES (ID) VALUES (1)");
    const QString archive = folder.filePath("a.fbk"), copy = folder.filePath("copy.qdb");
    Database::backup(file, archive);
    Database::restore(archive, copy);
    // The mask covers the rights of the group and of others.
    EXPECT_EQ(QFile::permissions(copy) & 0x77, 0) << "its owner's only";
    EXPECT_THAT(errorOf([&] { Database::restore(archive, copy); }).toStdString(), HasSubstr("copy.qdb exists already"));
    database.open(copy);
    EXPECT_EQ(count(), 1);
    // Spoils the start of the archive. The error must then name the archive, and no half-made
    // database may stay behind.
    damage(archive, 0, 1000);
    const QString spoilt = folder.filePath("spoilt.qdb");
    EXPECT_THAT(errorOf([&] { Database::restore(archive, spoilt); }).toStdString(), HasSubstr(archive.toStdString()));
    EXPECT_FALSE(QFile::exists(spoilt));
    database.close();
    EXPECT_EQ(Database::check(copy), QStringList());
}

TEST_F(DatabaseTest, NamesADamagedFileAndKeepsIt)
{
    {
        Transaction transaction(database);
        Query insert(transaction, "INSERT INTO PAGES (ID, NOTE) VALUES (:ID, :NOTE)");
        // About two million characters spread over many pages, so that the cases below have pages
        // of rows to spoil.
        for (int i = 0; i < 1000; ++i)
            insert.bind(0, i).bind(1, QString(2000, u'x')).execute();
        transaction.commit();
    }
    database.close();
    const QString whole = folder.filePath("whole.qdb");
    QFile::copy(file, whole);
    // Offsets are multiples of the page size, 16384. Dividing and multiplying by it rounds down to
    // the start of a page: text found at 40000 lies in the page that starts at 32768.
    const struct { const char *what; std::function<void()> spoil; } cases[] = {
        {"no database at all", [&] { damage(file, 0, 4096); }},
        {"cut off", [&] { QFile::resize(file, 16384 * 3); }},
        {"pages overwritten", [&] { damage(file, 16384, QFile(file).size() - 16384); }},
        {"by what seems encrypted", [&] { damage(file, 16384, QFile(file).size() - 16384, '\xA5'); }},
        {"without its character sets", [&] { damage(file, readFile(file).indexOf("COLL-VERSION") / 16384 * 16384, 16384, '\0'); }},
        {"empty", [&] { QFile::resize(file, 0); }},
    };
    for (const auto &c : cases) {
        // QFile::copy wouldn't replace the file that the last case spoiled.
        QFile::remove(file);
        QFile::copy(whole, file);
        c.spoil();
        const QByteArray before = readFile(file);
        // Damage may show on opening, on starting or only while rows are read. All of it happens
        // inside the lambda, so the message must be the same wherever it comes up.
        const QString error = errorOf([&] {
            Database damaged(file);
            Transaction transaction(damaged, Transaction::Read);
            Query query(transaction, "SELECT * FROM PAGES");
            while (query.next()) {}
        });
        EXPECT_THAT(error.toStdString(), HasSubstr("The database " + file.toStdString() + " is damaged")) << c.what;
        EXPECT_EQ(error.count(file), 1) << c.what;
        // The size shows that the file was neither removed nor made anew.
        EXPECT_EQ(readFile(file).size(), before.size()) << c.what;
    }
    // A long run of x is found in a page that holds notes, and that whole page is overwritten.
    damage(whole, readFile(whole).lastIndexOf(QByteArray(1500, 'x')) / 16384 * 16384, 16384); // a page of rows
    // With true, check mends what it reports, so the second call finds nothing more.
    EXPECT_FALSE(Database::check(whole, true).isEmpty());
    EXPECT_TRUE(Database::check(whole).isEmpty()) << "mended";
    EXPECT_THAT(errorOf([&] { Database::create(whole); }).toStdString(), HasSubstr("exists already"));
}

namespace {

constexpr int Rounds = 20;

// Writes one row that the other writers want too and one that is its own. Callers must keep their
// first IDs at least Rounds apart. Conflicts aren't caught here, so execute has to get over them
// itself.
void countInDatabase(Database &database, int firstId)
{
    for (int i = 0; i < Rounds; ++i) {
        // The database does the adding, so no writer works from a value that it read earlier.
        execute(database, "UPDATE PAGES SET SIZE = SIZE + 1 WHERE ID = 0");
        execute(database, "INSERT INTO PAGES (ID) VALUES (:ID)", {{"ID", firstId + i}});
    }
}

} // namespace

TEST(Child, DISABLED_CountsInDatabase)
{
    Database database(childArgument());
    countInDatabase(database, 1000);
}

TEST_F(DatabaseTest, WritersAtOnceLoseNothing)
{
    execute(database, "INSERT INTO PAGES (ID, SIZE) VALUES (0, 0)");
    const auto child = startChild("CountsInDatabase", file);
    std::thread thread([&] { countInDatabase(database, 2000); }); // shares the connection
    countInDatabase(database, 3000);
    thread.join();
    EXPECT_TRUE(succeeded(child));
    // Three writers with 20 rounds each add 60 rows to the first one, and the shared row must have
    // been raised 60 times.
    EXPECT_EQ(count(), 3 * Rounds + 1);
    Transaction transaction(database);
    Query size(transaction, "SELECT SIZE FROM PAGES WHERE ID = 0");
    ASSERT_TRUE(size.next());
    EXPECT_EQ(size.integer(0), 3 * Rounds);
}

TEST(Child, DISABLED_WritesToDatabaseUntilKilled)
{
    Database database(childArgument());
    Transaction transaction(database);
    Query insert(transaction, "INSERT INTO PAGES (ID, BODY) VALUES (:ID, :BODY)");
    Query update(transaction, "UPDATE PAGES SET SIZE = :SIZE WHERE ID = 0");
    // Starts at 1 because row 0 holds the count. After each commit SIZE equals the number of rows
    // above 0, which is what the test checks after the kill.
    for (int i = 1;; ++i) {
        insert.bind(0, i).bind(1, QByteArray(50000, 'x')).execute();
        update.bind(0, i).execute();
        transaction.commit();
        puts("committed");
        // Output to a pipe is buffered, and without the flush the waiting test wouldn't learn of
        // the commit in time.
        fflush(stdout);
        transaction.start();
    }
}

// The engine's lock table isn't safe from a kill while other processes use it; alone, the next one makes it anew.
TEST_F(DatabaseTest, SurvivesAKilledWriter)
{
    execute(database, "INSERT INTO PAGES (ID, SIZE) VALUES (0, 0)");
    for (int round = 0; round < 2; ++round) {
        // Leaves the writer alone with the file, so that its kill can't harm a lock table that
        // this process uses.
        database.close();
        const auto writer = startChild("WritesToDatabaseUntilKilled", file);
        // Output may arrive in pieces, so it is gathered and counted as a whole.
        for (QByteArray told; told.count("committed") < 5; told += writer->readAllStandardOutput())
            ASSERT_TRUE(writer->waitForReadyRead()) << told.toStdString();
        // The rounds wait 0 and 1700 microseconds, so that the kill can hit different moments of a
        // transaction.
        std::this_thread::sleep_for(std::chrono::microseconds(1700 * round));
        writer->kill();
        writer->waitForFinished();

        database.open(file);
        {
            Transaction transaction(database, Transaction::Read);
            Query query(transaction, "SELECT SIZE, (SELECT COUNT(*) FROM PAGES WHERE ID > 0) FROM PAGES WHERE ID = 0");
            ASSERT_TRUE(query.next());
            // A line is printed only after its commit, so the five that were read must have
            // survived. More may have been committed before the kill.
            EXPECT_GE(query.integer(0), 5);
            EXPECT_EQ(query.integer(0), query.integer(1)) << "half a transaction";
        }
        // The next writer starts again at ID 1 and would run into the rows of this round.
        execute(database, "UPDATE PAGES SET SIZE = 0");
        execute(database, "DELETE FROM PAGES WHERE ID > 0");
    }
    database.close();
    EXPECT_EQ(Database::check(file), QStringList());
}

TEST_F(DatabaseTest, IsRefusedWhereAFullDiskHasNoRoomForItsLocks)
{
    database.close();
    {
        // The limit ends with the block. The same call must then succeed, so the refused attempt
        // may leave nothing in the way.
        const SmallFiles full(500'000);
        EXPECT_THROW(database.open(file), DatabaseError);
    }
    database.open(file);
    EXPECT_EQ(count(), 0);
}

TEST_F(DatabaseTest, KeepsNobodyWaitingAfterAFailedWrite)
{
    Database second(file);
    Transaction writing(database);
    // Adds one row in a run of the same transaction object, which must stay usable after a failed
    // run.
    const auto add = [&](int id) { writing.run([&] { writing.execute("INSERT INTO PAGES (ID) VALUES (:ID)", id); }); };
    add(1);
    {
        const SmallFiles full(20'000);
        EXPECT_THROW(add(2), DatabaseError);
    }
    execute(second, "INSERT INTO PAGES (ID) VALUES (3)"); // would have waited for ever
    // A connection made after the failure must be able to write as well; this one lives until the
    // end of the statement.
    execute(*std::make_unique<Database>(file), "INSERT INTO PAGES (ID) VALUES (4)");
    add(5);
    // Rows 1, 3, 4 and 5; the failed row 2 is missing.
    EXPECT_EQ(count(), 4);
}

TEST_F(DatabaseTest, ReadsOnAfterAnImportThatFilledTheDisk)
{
    // Inserts everything in one run, so a failure at any row must undo the earlier ones too. The
    // 3000 rows of 3000 bytes make 9 million bytes, far more than either limit leaves room for.
    const auto import = [&](int last) {
        Transaction writing(database);
        writing.run([&] {
            for (int id = 1; id <= last; ++id)
                writing.execute("INSERT INTO PAGES (ID, BODY) VALUES (:ID, :BODY)", id, QByteArray(3000, char(id)));
        });
    };
    for (const int room : {1'000'000, 2'000'000}) {
        {
            // Measured anew in each round, as the failed import may have made the file longer.
            const SmallFiles full(rlim_t(QFileInfo(file).size() + room));
            EXPECT_THROW(import(3000), DatabaseError);
        }
        EXPECT_EQ(count(), 0);
    }
    import(3);
    // The IDs start at 1 again, so rows left from a failed import would have stopped this one as
    // duplicates.
    EXPECT_EQ(count(), 3);
}

TEST_F(DatabaseTest, IsReadWhileOneImportAfterTheOtherFailsOnAFullDisk)
{
    Database second(file);
    {
        // The limit is the present size, so the file can't grow at all.
        const SmallFiles full(rlim_t(QFileInfo(file).size()));
        // 500 rows carry 300000 bytes and 30 carry 18000, so the import fails with much and with
        // little written, and must give the same reason.
        for (const int last : {500, 30, 500, 30}) {
            Transaction writing(database);
            const auto import = [&] {
                for (int id = 1; id <= last; ++id)
                    writing.execute("INSERT INTO PAGES (ID, BODY) VALUES (:ID, :BODY)", id, QByteArray(600, 'x'));
            };
            EXPECT_THAT(errorOf([&] { writing.run(import); }).toStdString(), testing::EndsWith(": No space left on device")) << "halfway";
            // The other connection reads between the failures and must neither wait nor see any of
            // the rows.
            EXPECT_EQ(Transaction(second, Transaction::Read).execute("SELECT COUNT(*) FROM PAGES").integer(0), 0);
        }
    }
    second.close();
    database.close();
    EXPECT_EQ(Database::check(file), QStringList());
}

TEST(LockFiles, OfKilledProcessesGoWhenNoOtherRuns)
{
    const QTemporaryDir folder;
    const QStringList files{"fb12_monitor_1", "fb12_trace", "fb_init", "fb_lock_1", "fb_trace_A", "others"};
    for (const QString &name : files)
        writeFile(folder.filePath(name), "");
    // Tries the removal and lists what it spared, sorted by name like the list above.
    const auto left = [&] {
        removeLeftLockFiles(folder.path());
        return QDir(folder.path()).entryList(QDir::Files, QDir::Name);
    };
    {
        QFile running(folder.filePath("fb12_trace"));
        // Holds one file as a running process would. A flock belongs to the open file and not to
        // the process, so the removal meets it even from here. One file in use keeps all of them.
        ASSERT_TRUE(running.open(QFile::ReadWrite) && flock(running.handle(), LOCK_SH) == 0);
        EXPECT_EQ(left(), files);
    }
    // The lock went with the file's closing. What stays is fb_init, despite its similar name, and
    // the file that has nothing to do with locks.
    EXPECT_THAT(left(), ElementsAre("fb_init", "others"));
}

TEST(Child, DISABLED_MakesADatabaseAndStops)
{
    Database::create(childArgument());
    // Stays alive but stopped, so whatever it still holds after making the database isn't let go.
    raise(SIGSTOP);
}

TEST_F(DatabaseTest, IsMadeWithoutWaitingForWhoMadeAnother)
{
    const auto child = startChild("MakesADatabaseAndStops", folder.filePath("other.qdb"));
    siginfo_t stopped;
    // Waits until the child has really stopped. WNOWAIT leaves the news in place, so QProcess can
    // still collect it.
    waitid(P_PID, id_t(child->processId()), &stopped, WSTOPPED | WNOWAIT);
    // Runs on a thread of its own, so that waiting for it can be given up after 20 seconds.
    const auto made = std::async(std::launch::async, [&] { Database::create(folder.filePath("new.qdb")); });
    EXPECT_EQ(made.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    // Must come before the end of the test: the future's destructor waits for the creation, which
    // could itself be waiting for the stopped child.
    child->kill();
    child->waitForFinished();
}

TEST_F(DatabaseTest, IsFoundByTheConnectionFile)
{
    const QString fileName = programFolder() + "/BIN/qdb.ini";
    QDir().mkpath(programFolder() + "/BIN");
    QFile::copy(file, programFolder() + "/Pages.QDB");
    // Section, file name and request differ in case from what is on the disk, and the path has a
    // backslash. [Pages.dll] must still be found for "pages.DLL", and its database as Pages.QDB.
    const QByteArray good = "[Default]\nDBParams=user_name=SYSDBA\n"
                            "[Pages.dll]\nDBName=%CorePath%\\pages.qdb\n[Lost]\nDBName=lost.qdb\n";
    const auto write = [&](const QByteArray &text) {
        QFile ini(fileName);
        ASSERT_TRUE(ini.open(QIODevice::WriteOnly));
        ini.write(text);
    };
    write(good);
    EXPECT_EQ(openDatabase("pages.DLL").file(), programFolder() + "/Pages.QDB");
    // The section exists but its database doesn't; the message has to name the file where the
    // entry can be corrected.
    EXPECT_THAT(errorOf([] { openDatabase("lost"); }).toStdString(), HasSubstr(fileName.toStdString()));
    // Bytes of 0x80 alone are neither sections nor valid UTF-8.
    write(QByteArray(good).fill('\x80'));
    EXPECT_THAT(errorOf([] { openDatabase("Pages.dll"); }).toStdString(), HasSubstr(fileName.toStdString()));
}

TEST(Sql, PutsQuestionMarksForNames)
{
    // Colons in quotes and comments are no parameters, and names are gathered in capitals. Within
    // a procedure's body a colon marks a variable, so that text stays as it is; a block has
    // parameters only in its head, before AS.
    const struct { const char *sql, *expected; QStringList names; } cases[] = {
        {"SELECT ':A' FROM T /* :B */ WHERE X = :a AND Y=:B_1 -- :C", "SELECT ':A' FROM T /* :B */ WHERE X = ? AND Y=? -- :C",
         {"A", "B_1"}},
        {"CREATE PROCEDURE P AS BEGIN X = :Y; END", "CREATE PROCEDURE P AS BEGIN X = :Y; END", {}},
        {"EXECUTE BLOCK (A INT = :A) AS BEGIN B = :A; END", "EXECUTE BLOCK (A INT = ?) AS BEGIN B = :A; END", {"A"}},
    };
    for (const auto &c : cases) {
        QStringList names;
        EXPECT_EQ(positionalSql(QString::fromLatin1(c.sql), names), QString::fromLatin1(c.expected));
        EXPECT_EQ(names, c.names) << c.sql;
    }
}

TEST(Sql, PartsScripts)
{
    // The semicolon in quotes ends nothing, and neither does the one before the comment while ^ is
    // the terminator. COMMIT and SET TERM aren't handed out, a leading comment is dropped, an
    // inner one stays, and the last statement needs no terminator.
    EXPECT_THAT(scriptStatements("-- a; b\nA ';'; COMMIT;\nSET TERM ^ ;\nB; -- it's\nC^ SET TERM ; ^\n D"),
                ElementsAre("A ';'", "B; -- it's\nC", "D"));
}
