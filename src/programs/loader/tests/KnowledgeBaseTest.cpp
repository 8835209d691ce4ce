/*
 * Takes updates of the knowledge base from a local web server and merges them into the database,
 * each as a Download followed by an Install through DoDBUpdate(). KnowledgeUpdate makes and signs
 * what is offered, and publish() puts its files on the server and gives the answer that download()
 * then serves as the list. The tests check that Download changes nothing by itself, and that
 * refused or failed updates leave the database, the files and the registry alone. Database and
 * registry are shared by all tests, so the fixture puts them back.
 */
#include "KnowledgeUpdate.h"
#include "Patchlite/Patchlite.h"
#include "online/Edition.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include <QDir>

using namespace Patchlite;
using platform::programFile, platform::Registry;

namespace {

// The members depend on their order: edition needs the address of the server and the lines of
// update, and shipped and before have to be read while the database is still untouched.
struct KnowledgeBase : testing::Test
{
    KnowledgeBase() { Registry::setValue(zqBase::RegCoreKey(), "DBRevision", 998); }
    ~KnowledgeBase() override
    {
        QDir(programFile("Updates")).removeRecursively();
        QFile::remove(programFile("DB/New.txt"));
        platform::writeFile(programFile("DB/sekb.qdb"), shipped);
    }

    QByteArray publish(const KnowledgeUpdate &offered) { return offered.publish(server, "http://" + server.address().toUtf8()); }
    TResult download(const QByteArray &answer)
    {
        server.set("/cgi-bin/update81.pl", {.body = answer});
        return DoDBUpdate(Download, {});
    }
    // Looks at all three places that an update writes to: the variables in the database, the new
    // file and the revision in the registry.
    bool isUnchanged() const
    {
        return KnowledgeUpdate::installedVariables() == before && !QFile::exists(programFile("DB/New.txt"))
            && Registry::value(zqBase::RegCoreKey(), "DBRevision").toInt() == 998;
    }

    WebServer server;
    const KnowledgeUpdate update;
    const Edition edition{"[Service]\nAddress=" + server.url().toUtf8() + update.editionLines()};
    const QByteArray shipped = platform::readFile(programFile("DB/sekb.qdb"));
    const QStringList before = KnowledgeUpdate::installedVariables();
};

} // namespace

TEST_F(KnowledgeBase, IsDownloadedOnceAndMerged)
{
    const QByteArray answer = publish(update);
    Registry::setValue(zqBase::RegDefaultProfileKey(), "HTTP_UserAgent", "Browser/1"); // for web sites
    ASSERT_EQ(download(answer), Downloaded);
    EXPECT_THAT(server.requests().first().value("User-Agent").toStdString(), testing::HasSubstr("Sorvane Updater Lite"));
    // Removed at once, because the destructor doesn't know this value and it would reach other
    // tests.
    Registry::removeValue(zqBase::RegDefaultProfileKey(), "HTTP_UserAgent");
    EXPECT_TRUE(isUnchanged());
    ASSERT_EQ(download(answer), Downloaded);
    // The list is asked for each time, but the files only once: of the four requests two are for
    // the list, and the second download finds its files on disk.
    EXPECT_EQ(server.requests().size(), 4); // the list twice

    ASSERT_EQ(DoDBUpdate(Install, {}), Installed);
    // An ordinary merge changes the revision and keeps all other variables, unlike the full one
    // below, after which only those of the update are left.
    EXPECT_EQ(KnowledgeUpdate::installedVariables(), QStringList(before).replaceInStrings("DBRevision=998", "DBRevision=5000"));
    EXPECT_EQ(platform::readFile(programFile("DB/New.txt")), "new table");
    // The signature is still good, but revision 5000 is no longer newer than what is installed.
    EXPECT_EQ(download(answer), Aborted); // played again
    EXPECT_EQ(DoDBUpdate(Install, {}), NothingToInstall);

    ASSERT_EQ(download(publish({.revision = 5001, .mergeLines = "IsFullSynchronize=1\r\n"})), Downloaded);
    ASSERT_EQ(DoDBUpdate(Install, {}), Installed);
    EXPECT_EQ(KnowledgeUpdate::installedVariables(), QStringList{"DBRevision=5001"});
}

TEST_F(KnowledgeBase, IsRefusedUnlessItIsThePublishers)
{
    const QByteArray good = publish(update);
    // "Sprung" is as long as "Spring", so the length doesn't give the change away. "With more"
    // adds a line behind the signature, where it isn't covered by it. The last one is properly
    // signed and refused for its path alone.
    const std::pair<const char *, QByteArray> answers[] = {
        {"changed", QByteArray(good).replace("Spring", "Sprung")},
        {"without its CRC", QByteArray(good).replace("smessage=1", "revision_crc=skip")},
        {"with more", good + "Message=Buy\r\n"},
        {"unsigned", good.left(good.indexOf("signature="))},
        {"foreign key", publish({.key = QByteArray(32, 'x')})},
        {"outside", publish({.tableName = "\\DB\\..\\..\\New.txt"})},
    };
    for (const auto &[what, answer] : answers) {
        EXPECT_EQ(download(answer), Failed) << what;
        // A refused answer must not leave anything behind that a later Install would take.
        EXPECT_EQ(DoDBUpdate(Install, {}), NothingToInstall) << what;
    }
    // Published again, because the cases above have used the same server. The list is right this
    // time and only the file behind it is wrong.
    const QByteArray answer = publish(update);
    server.set("/files/table", {.body = "other"});
    EXPECT_EQ(download(answer), Failed);
    EXPECT_EQ(DoDBUpdate(Install, {}), NothingToInstall);
    EXPECT_TRUE(isUnchanged());
}

TEST_F(KnowledgeBase, IsCheckedAgainOnDisk)
{
    const QByteArray answer = publish(update);
    // The unpacked table is named after the CRC of its compressed data. mid(4) takes away the
    // length that qCompress() puts before it, which isn't part of the zlib stream.
    for (const QString &file : {programFile("Updates") + "/DB/dbupdate.lst", programFile("Updates") + "/DB/UnPacked/" + update.crc(qCompress(update.table).mid(4))}) {
        ASSERT_EQ(download(answer), Downloaded);
        // One byte is exchanged and the length stays the same. Each round downloads again, since
        // this spoils what was there.
        platform::writeFile(file, platform::readFile(file).replace(3, 1, "#"));
        EXPECT_LT(DoDBUpdate(Install, {}), 0) << file.toStdString();
        EXPECT_TRUE(isUnchanged());
    }
}

TEST_F(KnowledgeBase, StaysAsItWasWhenTheMergeFails)
{
    // The query finds a row only when the merge has set the revision to 5000, and finding one
    // counts as a failure. So the merge has been done at that point and has to be taken back.
    ASSERT_EQ(download(publish({.mergeLines = "SQLsVerifyConstraint=SELECT 1 FROM VARS WHERE VARVALUE = '5000'\r\n"})), Downloaded);
    EXPECT_EQ(DoDBUpdate(Install, {}), Failed);
    EXPECT_TRUE(isUnchanged());
}

TEST_F(KnowledgeBase, IsBegunOnceMoreWhenTheProgramWasKilled)
{
    // The progress call looks from within the installation, as a start would after a kill at that
    // moment. At first the update is still waiting; with DBLoaderMode at 2 beforehand it isn't
    // offered another time.
    for (const bool next : {true, false}) { // what a start would find after that
        ASSERT_EQ(download(publish(update)), Downloaded);
        if (!next)
            Registry::setValue(zqBase::RegCoreKey(), "DBLoaderMode", 2);
        TWaitingUpdate waiting;
        EXPECT_EQ(DoDBUpdate(Install, {.progress = [&](int) { EXPECT_EQ(GetWaitingUpdate(waiting), next); }}), Installed);
        EXPECT_FALSE(GetWaitingUpdate(waiting));
        // Without this the second round would be refused, as 5000 is installed by then.
        Registry::setValue(zqBase::RegCoreKey(), "DBRevision", 998);
    }
}
