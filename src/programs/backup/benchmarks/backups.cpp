// backups [MEGABYTES]: the backup tool against `gbak | xz -1` (packages firebird3.0-utils, xz-utils), how soon a cancel acts, and
// the identity check. It needs four times that much room in the temporary folder.
#include "Vaultcommon/Config.h"
#include "Vaultcommon/Signatures.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QProcess>
#include <QRandomGenerator>
#include <QTemporaryDir>
#include <cstdio>
#include <sys/resource.h>

using namespace Qt::StringLiterals;
using namespace Vaultcommon;
using platform::programFile;

// Fills a database with random words in a temporary home and prints how long its backup and
// restore take, beside gbak with xz, how long the identity check takes and how soon a cancelled
// run has ended. The steps in main build on each other: later ones need the files of earlier ones,
// such as large.cfg and b.vfm, and the moments of the cancels are parts of the times measured
// before. A command or check that fails throws, and the program ends with 1.
static double seconds(const std::function<void()> &work)
{
    QElapsedTimer timer;
    timer.start();
    work();
    return double(timer.elapsed()) / 1000;
}

// With pipefail a failing gbak counts even when the xz after it succeeds; without it, the time of
// a broken pipe would be printed as a result. The time includes the start of bash.
static double shell(const QString &command)
{
    return seconds([&] {
        if (QProcess::execute("bash", {"-eo", "pipefail", "-c", "cd \"$SORVANE_HOME\"; " + command}) != 0)
            throw Exception("Failed: " + command);
    });
}

// Rows like those of result pages.
static void fill(const QString &file, qint64 bytes)
{
    // The fixed seed gives the same rows each time, so that runs can be compared.
    QRandomGenerator random(1);
    QStringList words(5000);
    for (QString &word : words)
        for (int length = random.bounded(3, 10); length > 0; --length)
            word += QChar('a' + random.bounded(26));
    // The inner bounded() draws a limit for the outer one, so words with a low index come up far
    // more often. As in real text, some words are frequent, which matters for the compression.
    const auto text = [&](int count, char16_t between) {
        QString made;
        while (count--)
            made += words[random.bounded(random.bounded(5000) + 1)] + between;
        return made;
    };
    platform::Database::create(file);
    platform::Database database(file, {"forced_writes=0"});
    database.executeScript("CREATE EXCEPTION IDENT '{00000000-0000-0000-0000-000000000000}';"
                           "CREATE TABLE RESULTS (ID INT NOT NULL PRIMARY KEY, URL VARCHAR(200), SNIPPET VARCHAR(700));");
    platform::Transaction transaction(database);
    platform::Query insert(transaction, "INSERT INTO RESULTS VALUES (?, ?, ?)");
    // The size is looked at only before each thousandth row, since asking for it every time would
    // slow the filling. The file may therefore grow somewhat beyond the limit.
    for (int id = 0; id % 1000 || QFileInfo(file).size() < bytes; ++id)
        insert.bind(0, id).bind(1, QString("https://" + text(5, u'/'))).bind(2, text(60, u' ')).execute();
    transaction.commit();
}

static void measureIdentityCheck()
{
    const QString folder = programFile("DB");
    // Fills the folder up to 20 databases: with 8 there, it adds Scanner_8 to Scanner_19. With 20
    // or more it copies nothing.
    for (int i = int(QDir(folder).entryList({"*.qdb"}).size()); i < 20; ++i)
        QFile::copy(folder + "/MT.QDB", folder + u"/Scanner_%1.qdb"_s.arg(i));
    // Measured twice, because the first check may have work to do that later ones are spared.
    for (const char *which : {"first", "later"})
        std::printf("identity check of %d databases, %s: %.2f s\n", int(QDir(folder).entryList({"*.qdb"}).size()), which, seconds([] {
            if (!CheckDbSignature())
                throw Exception("The signatures are wrong");
        }));
}

// How long the engine takes to stop when it is told to after so many seconds.
static void measureCancel(const char *what, int actions, double after)
{
    const auto config = CreateStandardConfig(programFile("large.cfg"));
    config->GetOptions()->SetValue("storage_backup", programFile("b.vfm"));
    const auto engine = NewVaultryEngine();
    // The engine is told with its first progress event after this moment. The time printed counts
    // from the moment itself, so it includes the wait for that event.
    const auto askedFor = std::chrono::steady_clock::now() + std::chrono::duration<double>(after);
    engine->AddEventHandler(ProgressEvent, MakeEventHandler([&](InamedValues &values) {
        values.SetValue(CancelValue, std::chrono::steady_clock::now() >= askedFor);
    }));
    Outcome outcome;
    const double took = seconds([&] { outcome = engine->Run(actions, config); });
    // A run that ended before the cancel has nothing to measure, and the output says so.
    if (outcome.exitCode == Cancelled)
        std::printf("cancel of %s after %.1f s: rolled back %.2f s later\n", what, after, took - after);
    else
        std::printf("cancel of %s after %.1f s: it had ended\n", what, after);
}

int main(int argc, char **argv)
try {
    // The variable has to be set before the application is made, and the folder, declared first,
    // is removed last.
    const QTemporaryDir home;
    qputenv("SORVANE_HOME", home.path().toUtf8());
    const platform::Application application(argc, argv, platform::Application::Console);
    std::setvbuf(stdout, nullptr, _IOLBF, 0);
    measureIdentityCheck();

    const int megabytes = QCoreApplication::arguments().value(1, "1024").toInt();
    fill(programFile("large.qdb"), qint64(megabytes) << 20);
    platform::writeFile(programFile("large.cfg"), R"(<BODY><ENTITY TYPE="QDB" NAME="large" FILEMASK="%COREPATH%/large.qdb" FORMAT="firebird"/></BODY>)");
    const QString console = u"'%1/Vaultconsole' -c large.cfg -b b.vfm >/dev/null "_s.arg(QCoreApplication::applicationDirPath());
    const double backup = shell(console + u'b'), restore = shell(console + u'r');
    rusage usage;
    // Read before gbak starts, so that the largest child is one of our own. Linux gives ru_maxrss
    // in kilobytes, hence the shift to megabytes.
    getrusage(RUSAGE_CHILDREN, &usage);
    std::printf("%d MB: backup %.1f s, restore %.1f s, file %lld MB, largest process %ld MB\n", megabytes, backup, restore,
                QFileInfo(programFile("b.vfm")).size() >> 20, usage.ru_maxrss >> 10);

    const double theirBackup = shell("gbak -b -g -user SYSDBA large.qdb stdout | xz -1 > b.xz");
    const double theirRestore = shell("xz -dc b.xz | gbak -c -user SYSDBA stdin copy.qdb; rm copy.qdb");
    std::printf("gbak with xz -1: backup %.1f s, restore %.1f s, file %lld MB; we take %.2f times that\n", theirBackup, theirRestore,
                QFileInfo(programFile("b.xz")).size() >> 20, (backup + restore) / (theirBackup + theirRestore));

    measureCancel("a check", Validate, 0.3);
    // After a backup of 40 seconds, these cancels come at 2 and at 12 seconds.
    for (const double part : {0.05, 0.3})
        measureCancel("a backup", Backup, backup * part);
    for (const double part : {0.1, 0.7})
        measureCancel("a restore", Restore, restore * part);
} catch (const Exception &error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
