// Follows an update from the host's wish for it to the new host, through all the processes that hand it on to each other.
#include "Installing.h"
#include "Patchcommon/Components.h"
#include "platform/network/Connection.h"
#include "zqBase/Autobackup.h"
#include <QTest>

using namespace Patchcommon;
using testing::ElementsAre, testing::HasSubstr;

namespace {

// Each test sets the loader's mode, starts a program and reads the boxes that all the processes
// print into one file.
struct WholeUpdate : RealLoader
{
    // The updates write this file among the program's own, where it would stay for the next test.
    ~WholeUpdate() override { QFile::remove(platform::programFile("news.txt")); }

    // What the user reads, until the host runs.
    std::vector<std::string> run(const QString &program, const QString &answers = {}) const
    {
        const QString output = app("output");
        // Emptied, because a second run in the same test would otherwise find the line "the host
        // runs" of the first one at once.
        platform::writeFile(output, {});
        QProcess first;
        first.setProcessChannelMode(QProcess::MergedChannels); // a pipe would close with the first process
        first.setStandardOutputFile(output, QIODevice::Append);
        launch(first, program, answers);
        // The first process may end long before the update does, so the wait is for the host's
        // line and not for that process.
        EXPECT_TRUE(QTest::qWaitFor([&] { return platform::readFile(output).contains("the host runs"); }, 120'000));
        first.waitForFinished();
        std::vector<std::string> boxes;
        for (const QString &line : QString(platform::readFile(output)).split(u'\n').filter("box: "))
            boxes.push_back(line.toStdString());
        return boxes;
    }

    WebServer server;
    const Edition served{"[Service]\nAddress=" + server.url().toUtf8() + ProgramUpdate().editionLines()};
};

} // namespace

TEST_F(WholeUpdate, RenewsTheUpdaterAndThenTheProgram)
{
    const QMap<QByteArray, QString> files{{"PATCHSERVICE", "lib/Patchservice.so"}, {"PATCHENGINE", "lib/Patchengine.so"}, {"PATCHNET", "lib/Patchnet.so"},
                                          {"SORVANE", "bin/Sorvane"}};
    QMap<QByteArray, QByteArray> built;
    // Read before any update, since the first pass replaces these files and the second builds on
    // them again.
    for (const QByteArray &name : files.keys())
        built[name] = platform::readFile(app(files[name]));
    switches = {"/quiet", "/downloadonly"};

    // A new loader starts the new downloader; without one the old loader has to.
    for (int revision = 2; const QByteArrayList &renewed : {files.keys(), QByteArrayList{"PATCHNET"}}) {
        const QByteArray number = QByteArray::number(revision), version = "1.0.0." + number;
        ProgramUpdate update{.revision = revision, .entries = {{"news", number, "PATH={app}/share/sorvane/news.txt"}}};
        for (const QByteArray &name : renewed)
            update.components += {name, ProgramUpdate::withVersion(built[name], version), version};
        update.publish(server);
        // The server keeps counting through both passes, so the requests so far are subtracted
        // below.
        const size_t asked = server.requests().size();
        SetLoaderMode(lmDownload);

        ASSERT_THAT(run("Sorvane"), ElementsAre(HasSubstr("install them now?"), HasSubstr("Update is complete.")));
        // Compared inside EXPECT_TRUE, so a failure prints the component's name and not a whole
        // library.
        for (const ProgramUpdate::Component &component : update.components)
            EXPECT_TRUE(platform::readFile(app(files[component.name])) == component.content) << component.name.constData();
        EXPECT_FALSE(QFile::exists(WaitingFile(PATCHNET)) || QFile::exists(WaitingFile(SORVANE)));
        EXPECT_EQ(server.requests().size() - asked, 2 + update.files().size()); // the answer twice, each file once
        EXPECT_EQ(platform::readFile(platform::programFile("news.txt")), number);
        EXPECT_EQ(core("Revision"), revision++);
        EXPECT_EQ(GetLoaderMode(), lmNormal);
    }
}

TEST_F(WholeUpdate, IsFinishedBeforeAHostThatIsStartedAloneRuns)
{
    // The script fails once: without the file "again" it creates it and exits with 253, and the
    // next time it finds it and exits with 0.
    ProgramUpdate{.entries = {{"once", "#!/bin/sh\ntest -e again && exit 0; touch again; exit 253", "UPDATE=Exec(\"\", \"\", \"{app}\")"}}}.asDownloaded();
    SetLoaderMode(lmUpdate);
    QProcess stopped;
    launch(stopped, "Sorvane");
    ASSERT_TRUE(stopped.waitForFinished(120'000));
    // The stopped update has to leave this mode behind, as it is what makes the next start offer
    // to continue.
    ASSERT_EQ(GetLoaderMode(), lmUpdating);

    // Starts the host directly and not the loader's name; the unfinished update must still come
    // first.
    EXPECT_THAT(run("real-host", "Continue"), ElementsAre(HasSubstr("continue updating or roll back?"), HasSubstr("Update is complete.")));
    EXPECT_EQ(core("Revision"), 2);
}

TEST_F(WholeUpdate, ThatFailedBeforeItsFirstChangeKeepsNobodyOut)
{
    SetLoaderMode(lmCritical);
    QProcess told;
    launch(told, "Sorvane");
    ASSERT_TRUE(told.waitForFinished(120'000));
    EXPECT_THAT(told.readAllStandardOutput().toStdString(), HasSubstr("box: This update generated a critical error"));
    // The error is told once. The second start shows no box and reaches the host.
    EXPECT_THAT(run("Sorvane"), ElementsAre());
}

TEST_F(WholeUpdate, AsksForTheProxysPassword)
{
    const QByteArray address = "http://" + server.address().toUtf8();
    const auto behindLogin = [](const WebAnswer &page) {
        return [page](const WebRequest &request) {
            // The user name is empty and the password is the one that the preloaded driver types.
            const bool isKnown = request.value("Proxy-Authorization") == "Basic " + QByteArray(":secret").toBase64();
            return isKnown ? page : WebAnswer{.status = 407, .lines = {"Proxy-Authenticate: Basic realm=\"Office\""}};
        };
    };
    const ProgramUpdate update{.entries = {{"news", "2", "PATH={app}/share/sorvane/news.txt"}}};
    server.serve(address + "/cgi-bin/update81.pl", behindLogin({.body = update.answer(address)}));
    server.serve(address + "/files/news", behindLogin({.body = "2"}));
    Registry::setValue(zqBase::RegDefaultProfileKey(), "Proxy_Mode", platform::Connection::Manual);
    Registry::setValue(zqBase::RegDefaultProfileKey(), "HTTP_Proxy", server.address());
    // Removes the proxy however the test ends; otherwise later tests would still be sent to this
    // server.
    const auto direct = qScopeGuard([] { Registry::removeKey(zqBase::RegDefaultProfileKey()); });
    switches = {"/quiet", "/downloadonly"};
    SetLoaderMode(lmDownload);
    // The password is asked for once, though several requests need it.
    EXPECT_THAT(run("Sorvane"), ElementsAre("box: Enter Network Password", HasSubstr("install them now?"), HasSubstr("Update is complete.")));
}

TEST_F(WholeUpdate, RollsBackABackupThatWasKilledBeforeItBegins)
{
    ProgramUpdate{.entries = {{"news", "2", "PATH={app}/share/sorvane/news.txt"}}}.asDownloaded();
    const QString log = platform::programFile("DB/Vaultry/Vaultconsole.tl");
    // Stands in for the backup tool. Called to back up, it creates the log and kills itself, as if
    // cut off; called with "rollback", it removes the log.
    put("bin/VaultconsoleW", QString("#!/bin/sh\necho \"box: $*\"\n[ $1 = rollback ] && rm '%1' || { touch '%1'; kill -9 $$; }").arg(log).toUtf8(), QFile::ExeOwner);
    zqBase::TAutobackup{.AutoBackup = true, .OnStart = false, .OnUpdate = true, .Operation = zqBase::TAutobackup::CheckAndOptimize}.Write();
    const auto none = qScopeGuard([] { Registry::removeKey(zqBase::AutobackupKey()); });
    // This switch would leave out the backup, which is what this test is about.
    skipped.removeOne("-skipdbm");
    SetLoaderMode(lmUpdate);
    // The order matters: the cut-off backup is rolled back before the update goes on to its end.
    EXPECT_THAT(run("Sorvane"), ElementsAre(HasSubstr("latest version?"), "box: v o -mu -md -auto", "box: rollback -mu -md",
                                            HasSubstr("Update is complete.")));
    // The failed backup does not stop the update, but it is kept to be told at the next start.
    EXPECT_TRUE(zqBase::TakeToldAtStart().contains("ended before it was done"));
}
