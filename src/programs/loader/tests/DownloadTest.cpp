#include "Patchcommon/UpdateServer.h"
#include "Patchnet/DownloadWindow.h"
#include "Patchnet/Patchnet.h"
#include "ProgramUpdate.h"
#include "framework/contracts/UpdaterTest.h"
#include "modal.h"
#include "online/Edition.h"
#include "platform/system/Registry.h"
#include "platform/threads/Pipe.h"
#include "print.h"
#include "shoot.h"
#include "zqBase/uKernelConsts.h"
#include <QCryptographicHash>
#include <QLabel>
#include <QProgressBar>
#include <gmock/gmock.h>

using namespace Patchnet;
using namespace std::chrono_literals;
using platform::programFile, platform::readFile, platform::Registry, testing::ElementsAre, testing::HasSubstr;

namespace {

struct Downloading : testing::Test, IDownloadWatcher
{
    Downloading() { Registry::setValue(zqBase::RegCoreKey(), "Revision", 1); }
    ~Downloading() override { QDir(programFile("Updates")).removeRecursively(); }

    bool IsStopped() const override { return false; }
    void ShowCaption(const QString &) override {}
    void ShowBytes(qint64, qint64, qint64) override {}
    bool AskRetry(const QString &error) override { return asked.push_back(error.toStdString()), false; }

    // The server gives these answers in turn, and the last one again and again.
    bool download(const QList<WebAnswer> &answers)
    {
        server.serve("/a", [answers, next = std::make_shared<std::atomic<qsizetype>>()](const WebRequest &) { return answers.value((*next)++, answers.last()); });
        return DownloadFile({.url = server.url("/a%20b/../a"), .target = target, .sha256 = QCryptographicHash::hash(whole, QCryptographicHash::Sha256)}, *this);
    }
    std::vector<std::string> ranges() const
    {
        std::vector<std::string> all;
        for (const WebRequest &request : server.requests())
            all.push_back((request.value("Range") + request.value("If-Range")).toStdString());
        return all;
    }
    WebAnswer cutAfter(qsizetype bytes, const QByteArray &tag = "v1") const
    {
        return {.lines = {"Accept-Ranges: bytes", "ETag: " + tag}, .body = whole, .breakAfter = bytes};
    }
    WebAnswer from(qsizetype start, qsizetype breakAfter = -1) const
    {
        return {.status = 206, .lines = {"Content-Range: bytes " + QByteArray::number(start) + "-9/10"}, .body = whole.mid(start), .breakAfter = breakAfter};
    }

    // The result, and the message that ends it.
    std::pair<int, std::string> run(QDialogButtonBox::StandardButton pressed = QDialogButtonBox::Ok)
    {
        QString said;
        QTimer user;
        user.callOnTimeout([&] {
            if (const auto box = qobject_cast<QMessageBox *>(QApplication::activeModalWidget()))
                said = box->text(), press(*box, pressed);
        });
        user.start(1);
        const int result = InitUpdateNet();
        return {result, said.toStdString()};
    }

    WebServer server;
    ProgramUpdate update{.entries = {{"one", "1111"}, {"in/two", "22"}, {"command"}}};
    const Installation installation{Installation::EmptyFolders};
    const Edition edition{"[Service]\nAddress=" + server.url().toUtf8() + update.editionLines()};
    const QByteArray whole = "0123456789";
    const QString target = programFile("Updates/a");
    std::vector<std::string> asked;
};

} // namespace

TEST_F(Downloading, GoesOnWhereItWasCut)
{
    ASSERT_TRUE(download({cutAfter(2), from(2, 1), from(3, 1), from(4, 1), from(5)}));
    EXPECT_EQ(readFile(target), whole);
    EXPECT_THAT(ranges(), ElementsAre("", "bytes=2-v1", "bytes=3-v1", "bytes=4-v1", "bytes=5-v1"));
    EXPECT_THAT(QDir(programFile("Updates/Partials")).entryList(QDir::Files), ElementsAre("partials.ini"));
}

TEST_F(Downloading, AppendsOnlyWhatContinuesTheFile)
{
    EXPECT_FALSE(download({cutAfter(4), {.status = 503, .lines = {"Accept-Ranges: bytes"}, .body = "Busy"}}));
    EXPECT_THAT(asked, ElementsAre(HasSubstr("(#503)")));
    EXPECT_FALSE(download({cutAfter(6, "v2"), from(2)})); // a later run, in which the range is ignored, and then wrong
    EXPECT_FALSE(QFile::exists(target));
    EXPECT_TRUE(download({cutAfter(10)}));
    EXPECT_THAT(ranges(), ElementsAre("", "bytes=4-v1", "bytes=4-v1", "bytes=6-v2", ""));
}

TEST_F(Downloading, AsksAfterThreeWrongFiles)
{
    EXPECT_FALSE(download({{.body = "0123456780"}}));
    EXPECT_THAT(asked, ElementsAre(HasSubstr("not the file that was signed")));
    EXPECT_EQ(server.requests().size(), 3);
    EXPECT_FALSE(QFile::exists(target));
}

TEST_F(Downloading, BringsEachFileOfTheListOnce)
{
    update.publish(server);
    EXPECT_EQ(run(), std::pair(int(Downloaded), std::string()));
    EXPECT_NO_THROW(Patchcommon::TUpdateList::Kept().CheckDownload());
    platform::writeFile(programFile("Updates/one"), "1112");
    EXPECT_EQ(run().first, Downloaded);
    EXPECT_EQ(readFile(programFile("Updates/one")), "1111");
    EXPECT_EQ(server.requests().size(), 3 + 2);
}

TEST_F(Downloading, RefusesWhatThePublisherHasNotSigned)
{
    update.components = {{"PATCHENGINE", "@(#)Sorvane version 9.0.0.0", "9.0.0.0"}};
    update.publish(server);
    const QByteArray base = "http://" + server.address().toUtf8(), good = update.answer(base);
    ProgramUpdate foreign = update, older = update;
    foreign.key.fill('f');
    older.revision = 1;
    const struct { QByteArray answer; int result; const char *said; } cases[] = {
        {QByteArray(good).replace("9.0.0.0", "9.0.0.1"), Failed, "not signed"},
        {QByteArray(good).replace("[one]", "[One]"), Failed, "not signed"},
        {foreign.answer(base), Failed, "not signed"},
        {older.answer(base), UpToDate, "latest version"},
        {"revision=3\r\n" + older.answer(base), Failed, "not signed"},
        {"<html>", Failed, "didn't return the list"},
    };
    for (const auto &c : cases) {
        server.set("/cgi-bin/update81.pl", {.body = c.answer});
        EXPECT_THAT(run(), testing::Pair(c.result, HasSubstr(c.said)));
    }
    EXPECT_EQ(server.requests().size(), std::size(cases));

    server.set("/cgi-bin/update81.pl", {.body = good});
    server.set("/files/PATCHENGINE", {.body = "@(#)Sorvane version 9.0.0.0!"});
    EXPECT_THAT(run(QDialogButtonBox::Cancel), testing::Pair(Left, HasSubstr("not the file that was signed")));
    EXPECT_TRUE(QDir(installation.file("lib")).isEmpty());
}

TEST_F(Downloading, TakesNewerPartsOfTheUpdaterFirst)
{
    const auto file = [](const QByteArray &version) { return QByteArray("@(#)Sorvane version " + version + '\0'); };
    for (const QString name : {"Patchservice", "Patchengine", "Patchnet"})
        platform::writeFile(installation.file("lib/" + name + ".so"), file("2.0.0.0"));
    update.components = {{"PATCHSERVICE", file("1.9.0.0"), "1.9.0.0"}, {"PATCHENGINE", file("2.0.0.1"), "2.0.0.1"}, {"PATCHNET", file("3.0.0.0"), "3.0.0.0"}};
    update.publish(server);
    EXPECT_EQ(run().first, Again);
    EXPECT_EQ(readFile(installation.file("lib/Patchservice.so")), file("2.0.0.0"));
    EXPECT_EQ(readFile(installation.file("lib/Patchengine.so")), file("2.0.0.1"));
    EXPECT_EQ(readFile(installation.file("lib/Patchnet.so")), file("2.0.0.0"));
    EXPECT_EQ(readFile(installation.file("lib/Patchnet.$$$")), file("3.0.0.0"));
    EXPECT_FALSE(QFile::exists(programFile("Updates/one")));
}

TEST_F(Downloading, IsCancelledInItsWindow)
{
    update.entries = {{"large", QByteArray(100'000, 'x'), "Msg=The crawler"}};
    update.publish(server);
    server.set("/files/large", {.lines = {"Accept-Ranges: bytes"}, .body = *update.entries[0].content, .pause = 60s, .piece = 25'000});
    QTimer user;
    user.callOnTimeout([&] {
        const auto window = dynamic_cast<TfrmProgress *>(QApplication::activeWindow());
        if (!window || window->findChild<QProgressBar *>()->value() != 25)
            return;
        user.stop();
        shoot(*window, "download");
        EXPECT_EQ(window->StepLabel->text(), "The crawler");
        answer("Sorvane Updater", QDialogButtonBox::Yes);
        window->CancelButton->click();
    });
    user.start(10);
    EXPECT_EQ(InitUpdateNet(), Left);
    EXPECT_EQ(QFileInfo(programFile("Updates/Partials/large.part")).size(), 25'000);
}

TEST_F(Downloading, TellsTheConnectionTestEachAttempt)
{
    EXPECT_EQ(CheckNet(), NoPipe);
    platform::PipeServer pipe(CheckPipe);
    const auto told = [&] {
        QStringList texts;
        while (const auto text = pipe.read())
            texts += text->section(u'#', -1);
        return texts.join(u',');
    };
    EXPECT_EQ(CheckNet(), NoAnswer);
    EXPECT_EQ(told(), "0,1,2,3");
    server.set("/cgi-bin/update81.pl?type=install&revision=1", {.body = "Sorvan"});
    EXPECT_EQ(CheckNet(), WrongAnswer);
    server.set("/cgi-bin/update81.pl?type=install&revision=1", {.body = "Sorvane"});
    EXPECT_EQ(CheckNet(), Reached);
    EXPECT_EQ(told(), "Server failure. Please try again later,OK");
}
