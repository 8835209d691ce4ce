// The real loader in a real installation, killed at moments spread over all that it does on the disk. UPDATE_KILLS=200 tries more of them.
#include "Installing.h"
#include "Patchcommon/FileVersion.h"
#include <QRandomGenerator>
#include <QRegularExpression>

using namespace Patchcommon;

namespace {

// Installs updates one after another in the same installation, so the state that one round leaves
// is the starting point of the next.
struct Interrupted : RealLoader
{
    ~Interrupted() override { QDir(platform::programFile("Many")).removeRecursively(); }

    // A killed loader counts as finished too, so the exit code is not looked at. All normal output
    // comes before all error output in the result, whatever the order in time.
    QString start(const QString &answers, int killAt = 0) const
    {
        QProcess loader;
        launch(loader, "Sorvane", answers, killAt);
        EXPECT_TRUE(loader.waitForFinished(300'000));
        return loader.readAllStandardOutput() + loader.readAllStandardError();
    }

    // Every file changes, one comes and one goes. From the first step to the last, a library that the loader needs is no library.
    ProgramUpdate updateTo(int revision, int count) const
    {
        const QByteArray number = QByteArray::number(revision);
        ProgramUpdate update{.revision = revision};
        // Has the same path as "library" at the end, and PRIO=1 brings it to the front.
        update.add({"broken", "no library", "PATH={sys}\\zqBase.so\nPRIO=1"});
        // Only/ is emptied before the copy, so it holds a single file named after the revision. A
        // second one there means that an old and a new state are mixed.
        update.add({"new", number, "UPDATE=Delete(\"{app}/share/sorvane/Many/Only/*\") Copy(\"{upd}/new\", \"{app}/share/sorvane/Many/Only/" + number + "\") "
                                   "RegSetDwordValue(\"HKCU\", \"Test\", \"Revision\", \"{target_rev}\")"});
        for (int i = 3; i < count; ++i)
            update.add({QByteArray::number(i), number, "PATH={app}/share/sorvane/Many/" + QByteArray::number(i)});
        // The last digit of the revision becomes the last part of the version, so revision 12
        // gives 1.0.0.2. expectWhollyAt() calculates it in the same way.
        update.add({"library", ProgramUpdate::withVersion(library, "1.0.0." + number.right(1)), "PATH={sys}\\zqBase.so"});
        return update;
    }
    // Compares everything that carries a revision: the files, the library, the value set by a
    // command of the update and the one kept by the engine. If any of them lags behind, the update
    // is neither old nor new.
    void expectWhollyAt(int revision, int count) const
    {
        QStringList expected{QString("Only/%1=%1").arg(revision)};
        for (int i = 3; i < count; ++i)
            expected += QString("%1=%2").arg(i).arg(revision);
        expected.sort();
        EXPECT_EQ(files("share/sorvane/Many"), expected);
        EXPECT_EQ(FileVersionOf(app("lib/zqBase.so")), TVersion({1, 0, 0, quint16(revision % 10)}));
        // New files are first written beside the old ones under such names, and none may be left
        // over.
        EXPECT_THAT(QDir(app("lib")).entryList(QDir::Files | QDir::Hidden).filter("sorvane-new"), testing::IsEmpty());
        EXPECT_EQ(Registry::value("Test", "Revision"), revision);
        EXPECT_EQ(core("Revision"), revision);
        EXPECT_EQ(platform::readFile(platform::programFile("Many/3")).toInt(), revision);
        EXPECT_FALSE(QFile::exists(GetUpdatesDir() + "/Libraries/lib"));
    }

    // Installs revisions 2 and 3 undisturbed to learn the number of steps, then kills one update
    // after another and checks after each that the next start has put things in order.
    void killAgainAndAgain(int count, int kills)
    {
        if (qEnvironmentVariableIsSet("UPDATE_KILLS"))
            kills = qEnvironmentVariableIntValue("UPDATE_KILLS");
        int installed = 2, steps = 0;
        for (; installed <= 3; ++installed) { // the second replaces files, as all that follow
            updateTo(installed, count).asDownloaded();
            SetLoaderMode(lmUpdate);
            const QString output = start("Continue");
            ASSERT_TRUE(output.contains("the host runs")) << output.toStdString();
            expectWhollyAt(installed, count);
            steps = QRegularExpression("steps: (\\d+)").match(output).captured(1).toInt();
        }
        // The loop ends at 4, while 3 is installed.
        --installed;
        // A fixed seed, so a failure comes back with the same moments as long as the number of
        // steps is the same.
        QRandomGenerator random(1);
        int rolledBack = 0;
        // Stops at the first failure, since each round relies on the revision that the last has
        // left.
        for (int kill = 0; kill < kills && !HasFailure(); ++kill) {
            updateTo(installed + 1, count).asDownloaded();
            SetLoaderMode(lmUpdate);
            // Divides the steps evenly among the kills and takes a random one from each share.
            // With 60 steps and 6 kills, the third kill falls between step 21 and step 30.
            const int moment = 1 + (kill * steps + random.bounded(steps)) / kills;
            const QString answer = kill % 2 ? "Rollback" : "Continue";
            QString output = start(answer, moment);
            if (kill % 4 >= 2) // and once more while it takes that up
                output += start(answer, 1 + random.bounded(answer == u"Rollback" ? moment : steps - moment + 1));
            output += "-- the next start\n" + start(answer);
            SCOPED_TRACE(QString("killed at step %1 of %2, then %3\n%4").arg(moment).arg(steps).arg(answer, output).toStdString());
            EXPECT_TRUE(output.section("-- the next start", 1).contains("the host runs"));
            EXPECT_FALSE(output.contains("Error:"));
            // The answer alone doesn't decide: killed before the first change or after the last,
            // the loader asks nothing and the new revision is installed. So the output tells which
            // state to expect.
            const bool goesBack = answer == u"Rollback" && output.contains("continue updating or roll back?");
            goesBack ? ++rolledBack : ++installed;
            expectWhollyAt(installed, count);
        }
        // Otherwise the kills could all have missed the part that can be undone, and the test
        // would pass without having tried it.
        EXPECT_GT(rolledBack, 0);
        RecordProperty("steps", steps);
        RecordProperty("rolledBack", rolledBack);
    }

    // Read before the first update replaces it. Every revision is made from these bytes, with only
    // the version changed.
    const QByteArray library = platform::readFile(app("lib/zqBase.so"));
};

} // namespace

// With few files the beginning and the end have their share of the moments.
TEST_F(Interrupted, AnUpdateEndsAllOldOrAllNew)
{
    // Of the six kills, numbered from 0, those with 1, 3 and 5 answer Rollback, and 2 and 3 are
    // followed by a second kill.
    killAgainAndAgain(4, 6);
}

// The long series, with --gtest_also_run_disabled_tests.
TEST_F(Interrupted, DISABLED_OneOf500FilesToo)
{
    killAgainAndAgain(500, 20);
}
