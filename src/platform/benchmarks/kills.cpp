// Kills a program that writes the projects or the search results, again and again, and counts what it had committed and is gone.
//     kills [rounds]
#include "platform/database/Database.h"
#include "platform/system/Application.h"
#include <QCoreApplication>
#include <QProcess>
#include <QRandomGenerator>
#include <QTemporaryDir>
#include <cstdio>
#include <thread>

using namespace platform;

namespace {

// Each transaction writes RowsAtOnce rows, numbered from 1 on; `count` finds those up to :N by their key.
constexpr int RowsAtOnce = 20;
// The index in this table is also the first argument of the writing process. Both statements take
// :NAME, so the same code can bind either.
const struct
{
    const char *file, *write, *count;
} Subjects[] = {
    {"DB/zqdatas.qdb",
     "INSERT INTO STORAGE (ID_SITE, GRP_NAME, VALUE_NAME, DATA) VALUES (1, 'kills', :NAME, RPAD('', 3000, 'x'))",
     "SELECT COUNT(*) FROM STORAGE WHERE GRP_NAME = 'kills' AND VALUE_NAME <= :NAME AND OCTET_LENGTH(DATA) = 3000"},
    {"DB/sedata.qdb", "EXECUTE PROCEDURE DOMAIN_ID(:NAME)", "SELECT COUNT(*) FROM SITEDOMAINCACHE WHERE SITEDOMAIN <= :NAME"},
};

// Eight digits with leading zeros make the order of the texts that of the numbers, which `<=
// :NAME` needs. Row 27 gives "00000027." and 200 times "b", since 27 % 26 is 1.
QString nameOf(int row)
{
    return QString::asprintf("%08d.", row) + QString(200, QChar(u'a' + row % 26));
}

// Runs until it is killed. The dot goes out only after commit() has returned, so each dot vouches
// for RowsAtOnce rows.
[[noreturn]] void write(const char *statement, const QString &file)
{
    Database database(file);
    Transaction transaction(database);
    Query query(transaction, statement);
    for (int row = 1;; ++row) {
        query.bind("NAME", nameOf(row)).execute();
        if (row % RowsAtOnce == 0) {
            transaction.commit();
            putchar('.');
            // Output to a pipe is buffered; without this the dots would die with the process and
            // the count come out too low.
            fflush(stdout);
            transaction.start();
        }
    }
}

// Starts this same program as the writer on a fresh copy, kills it, and compares the file with the
// dots it sent.
bool survivesAKill(int subject, const QString &file)
{
    QFile::remove(file);
    QFile::copy(programFile(Subjects[subject].file), file);
    QProcess writer;
    writer.start(QCoreApplication::applicationFilePath(), {QString::number(subject), file});
    // The first dot proves that the writer is past its start. The random wait of up to 50 ms then
    // lets the kill fall on different moments of a transaction.
    if (!writer.waitForReadyRead())
        throw Exception("The writer has committed nothing: " + QString::fromUtf8(writer.readAllStandardError()));
    std::this_thread::sleep_for(std::chrono::microseconds(QRandomGenerator::global()->bounded(50'000)));
    writer.kill();
    // Only after the end are all dots in the pipe and the file free. Three dots mean 60 rows.
    writer.waitForFinished();
    const int committed = int(writer.readAll().size()) * RowsAtOnce;
    try {
        Database database(file);
        Transaction transaction(database, Transaction::Read);
        Query query(transaction, Subjects[subject].count);
        const auto countUpTo = [&](int row) { return query.bind("NAME", nameOf(row)).next() ? query.integer(0) : -1; };
        // The rows told as committed must all be there, and the total must hold no part of a
        // transaction. After three dots 80 rows are fine, as the kill may fall between commit and
        // dot; 70 are not.
        return countUpTo(committed) == committed && countUpTo(99'999'999) % RowsAtOnce == 0;
    } catch (const DatabaseError &error) {
        puts(error.what());
        return false;
    }
}

} // namespace

int main(int count, char **arguments)
{
    std::optional<QTemporaryDir> home;
    // Only the counting process makes a home. The writer, which gets three arguments, inherits the
    // variable from it.
    if (count < 3)
        qputenv("SORVANE_HOME", home.emplace().path().toUtf8());
    const Application application(count, arguments, Application::Console);
    // write() never returns, so what follows runs in the counting process alone.
    if (count == 3)
        write(Subjects[atoi(arguments[1])].write, arguments[2]);
    const int rounds = count > 1 ? atoi(arguments[1]) : 800;
    int lost = 0;
    for (int subject = 0; subject < int(std::size(Subjects)); ++subject) {
        int damaged = 0;
        for (int round = 0; round < rounds; ++round)
            damaged += !survivesAKill(subject, home->filePath("killed.qdb"));
        printf("%s: rows lost in %d of %d kills\n", Subjects[subject].file, damaged, rounds);
        lost += damaged;
    }
    return lost > 0;
}
