/*
 * Tests the client manager against the service of Agency: synchronising, sending changes, profiles
 * and how failures are handled. A test usually changes remote, calls Synchronize() or
 * RunFullSync(), and compares what stored() and the engine then hold. Changes go the other way in
 * two steps, RegisterClientChange() to work out the difference and SendClientChanges() to deliver
 * it, so other events can be placed between them. Setting remote->nextAnswer or service.next()
 * before a call makes that exchange go wrong. Registering an empty "clients" discards the manager,
 * so later checks see what was really saved.
 */
#include "Agency.h"
#include "Sessionxml/xmlPackages.h"
#include "errors.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QImage>
#include <QTemporaryDir>
#include <QTest>
#include <future>
#include <gmock/gmock.h>

using namespace Clientcore;
using namespace std::chrono_literals;

namespace {

struct Clients : Agency, testing::Test
{
    // Works out a change against the client as stored at this moment, without sending it. A test
    // can therefore let a synchronisation come in before the change is delivered.
    TClientChange changeOf(int serverId, const std::function<void(TClientViewer &)> &edit, TEditState state = TEditState::Edit) const
    {
        TClientViewer client = stored(serverId);
        edit(client);
        return RegisterClientChange(*manager()->GetEngine(), state, stored(serverId), client);
    }
    static TProfile teaProfile()
    {
        TProfile profile = CopyOfProfile(LoadContents(manager()->GetEngine()->Profile(DefaultProfileId)), "Чай & co");
        profile.company = "Tea agency";
        profile.language = "de";
        // The quote, semicolon and equals sign would upset a naive list of name=value pairs;
        // HaveTheirProfileOnASecondComputer checks that they survive.
        profile.serviceNames["pomvia"] = "Ann's; visits = all";
        profile.header = {"<img src='a.png'>", 1, "/home/ann/head.htm", {{"a.png", "first"}, {"b.png", "second"}}};
        return profile;
    }
    // The client has to be synchronised before it can be edited, and the profile uploaded before
    // its id can be assigned.
    int brandedClient() // with a profile of its own
    {
        const int ann = addAtService("Ann");
        manager()->RunFullSync();
        const int profile = manager()->UploadProfile(teaProfile());
        manager()->SendClientChanges(changeOf(ann, [&](TClientViewer &client) { client.profileId = profile; }));
        return ann;
    }

    QStringList told;
    // Declared after told, so the subscription ends before the list it writes to is destroyed.
    const core::Subscription changes{"clients::client_changes", [this](const auto &, int, const QVariant &text) { told += text.toString(); }};
};

// Builds an answer to a synchronisation by hand, for contents that remote wouldn't produce by
// itself.
QByteArray clientList(const QString &clients, const QString &status = "0")
{
    return QString("<data><body><clients>%1</clients></body><fault status='%2' message='No'/></data>").arg(clients, status).toUtf8();
}

} // namespace

TEST_F(Clients, FollowTheService)
{
    const int ann = addAtService("Ann"), bob = addAtService("Bob");
    // The text is both input and output: it carries the notice in and the stamp reached out.
    QString stamp = "sync";
    ASSERT_TRUE(manager()->Synchronize(stamp));
    EXPECT_EQ(stamp, QString::number(remote->stamp));
    ASSERT_EQ(manager()->GetClientCount(), 2);
    EXPECT_EQ(manager()->GetClient(0)->GetName(), "Ann");
    // Indexes run from 0 to 1 here; one past the end gives null.
    EXPECT_FALSE(manager()->GetClient(2));
    EXPECT_TRUE(manager()->FindClient(QString::number(bob))->HasPermission(tea->GetId(), "Zarazi"));
    EXPECT_FALSE(manager()->GetClient(0)->HasPermission(tea->GetId(), "Dezari"));
    EXPECT_FALSE(manager()->GetClient(0)->HasPermission(bikes->GetId(), "Zarazi"));

    remote->change(ann).fields["notes"] = "Zwei\nZeilen: ü";
    // The new sites replace the old ones, so access to the first project must vanish. The service
    // called "Unknown" is dropped on arrival.
    remote->change(ann).sites = {{bikes->GetServerId(), {{"Pomvia", {"active", "{V002}"}}, {"Unknown", {"active", ""}}}}};
    remote->clients.remove(bob);
    const int eve = addAtService("Eve");
    manager()->RunFullSync();
    // The repeated call finds nothing new and must stay silent: three synchronisations give just
    // two messages.
    manager()->RunFullSync();
    // In these messages + stands for a new client, - for a removed one and * for a changed one.
    EXPECT_EQ(told, QStringList({QString("+%1;+%2").arg(ann).arg(bob), QString("+%1;-%2;*%3").arg(eve).arg(bob).arg(ann)}));
    EXPECT_EQ(stored(ann).notes, "Zwei\nZeilen: ü");
    EXPECT_EQ(stored(ann).sites.keys(), QList{bikes->GetId()});
    EXPECT_EQ(stored(ann).sites[bikes->GetId()].All(), (QMap<QString, TServiceAccess>{{"Pomvia", {"active", "{V002}"}}}));

    // While this object is in effect the manager shows no clients and refuses to synchronise.
    const Edition offline("");
    EXPECT_EQ(manager()->GetClientCount(), 0);
    EXPECT_FALSE(manager()->Synchronize(stamp));
}

TEST_F(Clients, AreFetchedOnlyWhenAStampDiffers)
{
    // Adding a client raises the stamp by one to 999999991, which is 3B9AC9F7 in hexadecimal. The
    // cases below use both spellings.
    remote->stamp = 999999990;
    addAtService("Ann");
    manager()->RunFullSync();
    // Nine decimal digits and upper-case hexadecimal are recognised as the same stamp, while the
    // lower-case form counts as different and causes a fetch. Empty parts between separators do no
    // harm.
    const struct { const char *notice; bool needed; } cases[] = {
        {"", true}, {"sync", true}, {"ux:3B9AC9F7", false}, {"x:999999991;p:999999991", false}, {"x:3b9ac9f7", true}, {"x:1,p:3B9AC9F7", true},
        {"x:3B9AC9F7,,p:1", false}, {"x:3B9AC9F7;;p:1", false}, {"nothing", false}, {"b:4", true}};
    for (const auto &c : cases) {
        // Cleared for each case, because one earlier "sync" would make the later checks
        // meaningless.
        remote->asked.clear();
        QString text = c.notice;
        EXPECT_TRUE(manager()->Synchronize(text));
        // Whatever form the notice had, the stamp comes back in hexadecimal.
        EXPECT_EQ(text, "3B9AC9F7");
        EXPECT_EQ(remote->asked.contains("sync"), c.needed) << c.notice;
    }
    // A negative number wraps to 32 bits: -1 becomes FFFFFFFF.
    EXPECT_EQ(NormalizeStamp("-000000001"), "FFFFFFFF");
}

TEST_F(Clients, NeverGetAnotherSite)
{
    // This project has no id at the service, so it can be matched by its address alone.
    const auto other = newProject();
    // Of the three entries one has a known address, one an unknown address and one an unknown id;
    // just the first may be taken over. The second client, which has no details, is skipped.
    remote->nextAnswer["sync"] = clientList(QString("<client id='5' state='active' timestamp='3'><permitions>"
        "<project id='0' site='%1' service='Zarazi' state='active'/><project id='0' site='http://gone.test/' service='Dezari' state='active'/>"
        "<project id='77' service='Radovoz' state='active'/></permitions></client><client id='6'/>").arg(other->GetUrl()));
    manager()->RunFullSync();
    EXPECT_EQ(manager()->GetClientCount(), 1);
    EXPECT_EQ(stored(5).sites.keys(), QList{other->GetId()});
    EXPECT_EQ(stored(5).sites[other->GetId()].All().keys(), QStringList{"Zarazi"});
    EXPECT_EQ(stored(5).stamp, "") << "asked for again, since the projects may yet come";
}

TEST_F(Clients, OnlyGainSitesWhileTheirStampStays)
{
    const int ann = addAtService("Ann");
    manager()->RunFullSync();
    // The answer repeats the stamp already stored. Its inactive state and the empty first project
    // must therefore be ignored, while the access to another project is added.
    remote->nextAnswer["sync"] = clientList(QString("<client id='%1' state='inactive' timestamp='%2'><permitions><project id='%3' state='empty'/>"
        "<project id='%4' service='Dezari' state='active'/></permitions></client>").arg(ann).arg(stored(ann).stamp).arg(tea->GetServerId()).arg(bikes->GetServerId()));
    manager()->RunFullSync();
    EXPECT_TRUE(stored(ann).IsActive());
    EXPECT_TRUE(stored(ann).HasPermission(tea->GetId(), "Zarazi"));
    EXPECT_TRUE(stored(ann).HasPermission(bikes->GetId(), "Dezari"));
}

TEST_F(Clients, LoseTheSitesOfDeletedProjects)
{
    const int ann = addAtService("Ann");
    manager()->RunFullSync();
    platform::Database database(core::Storage()->File());
    platform::execute(database, "DELETE FROM SITES WHERE ID_SITE = :ID", {{"ID", tea->GetId()}});
    // The row was deleted behind the program's back; this event is what tells the manager to drop
    // the site, without any synchronisation.
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
    EXPECT_TRUE(stored(ann).sites.isEmpty());
}

TEST_F(Clients, HaveTheirPasswordsProtected)
{
    const int ann = addAtService("Ann");
    manager()->RunFullSync();
    platform::Database database = platform::openDatabase("clients.dll");
    {
        // The inner block ends the transaction before the column is updated below.
        platform::Transaction transaction(database);
        platform::Query row(transaction, "SELECT PASSW FROM CLIENTS");
        ASSERT_TRUE(row.next());
        EXPECT_FALSE(row.text(0).contains("secret"));
    }
    // A value without the prefix is read as it stands, as an unprotected password. A protected one
    // that can't be opened here gives no password rather than its raw text.
    for (const auto &[column, read] : {std::pair("plain-1", "plain-1"), std::pair("protected:b3RoZXJz", "")}) {
        platform::execute(database, "UPDATE CLIENTS SET PASSW = :TEXT", {{"TEXT", column}});
        // Without a new manager the password would still come from memory and not from the altered
        // column.
        core::Core()->Register("clients", {});
        EXPECT_EQ(stored(ann).password, read);
    }
    // Nothing has changed at the service since the last synchronisation; the unreadable password
    // alone causes the fetch.
    manager()->RunFullSync();
    EXPECT_EQ(stored(ann).password, "secret-Ann") << "one that another computer has protected is fetched again";
}

TEST_F(Clients, AreMadeChangedSuspendedAndDeleted)
{
    const TClientViewer made{.name = "Tea & <Co>", .login = "tea", .password = "пароль-1", .notes = "a\nb"};
    manager()->SendClientChanges(RegisterClientChange(*manager()->GetEngine(), TEditState::New, {}, made));
    const int id = remote->clients.firstKey();
    EXPECT_EQ(remote->clients[id].fields["password"], made.password);
    EXPECT_EQ(remote->clients[id].fields["notes"], "a\nb");

    manager()->SendClientChanges(changeOf(id, [&](TClientViewer &client) {
        client.sites[tea->GetId()].SetAccess("Pomvia", {Active, "{V002}"});
        // The service doesn't know this project yet, so sending the change has to create it there
        // first, as the next checks show.
        client.sites[local->GetId()].SetAccess("Zarazi", {Active, "offline"});
    }));
    EXPECT_EQ(remote->clients[id].sites[tea->GetServerId()]["Pomvia"].reports, "{V002}");
    EXPECT_EQ(projects->sites.last()["site_url"], local->GetUrl());
    EXPECT_EQ(remote->clients[id].sites[projects->sites.lastKey()]["Zarazi"].state, "active");

    remote->asked.clear();
    // A site without any access concerns this computer only: it is stored and nothing is sent.
    manager()->SendClientChanges(changeOf(id, [&](TClientViewer &client) { client.sites[bikes->GetId()]; }));
    EXPECT_TRUE(remote->asked.isEmpty());
    EXPECT_EQ(stored(id).sites.size(), 3);

    manager()->SendClientChanges(changeOf(id, [&](TClientViewer &client) { client.sites.remove(tea->GetId()); }));
    // Suspending is sent as a change of state and leaves the remaining site in place at the
    // service.
    manager()->SendClientChanges(changeOf(id, [](TClientViewer &client) { client.state = Inactive; }, TEditState::StateChange));
    EXPECT_EQ(remote->clients[id].sites.size(), 1);
    EXPECT_EQ(remote->clients[id].fields["state"], "inactive");
    EXPECT_FALSE(stored(id).IsActive());
    EXPECT_FALSE(manager()->GetClient(0)->HasPermission(local->GetId(), "Zarazi")) << "who is suspended sees no report";
    // Sending takes over the new stamp, so the next synchronisation doesn't see this client as out
    // of date.
    EXPECT_EQ(stored(id).stamp, QString::number(remote->clients[id].stamp));

    manager()->SendClientChanges(changeOf(id, [](TClientViewer &) {}, TEditState::Delete));
    EXPECT_TRUE(remote->clients.isEmpty());
    EXPECT_EQ(manager()->GetClientCount(), 0);
    // Each step is told once, including the site that was stored without being sent.
    EXPECT_EQ(told.join(u' '), QString("+%1 *%1 *%1 *%1 *%1 -%1").arg(id));
}

TEST_F(Clients, HaveTheirChangesTold)
{
    const auto fourth = sharedProject(), fifth = sharedProject();
    // The states before and after are built by hand to cover, between them, a site without access,
    // a lost site, a lost service, altered reports, a new service and a new site without access.
    TClientViewer before{.id = 1, .serverId = "5", .name = "Ann", .login = "ann"};
    before.sites[local->GetId()];
    before.sites[tea->GetId()].SetAccess("Zarazi", {Active, "offline"});
    before.sites[bikes->GetId()].SetAccess("Dezari", {Active, "offline"});
    before.sites[bikes->GetId()].SetAccess("Pomvia", {Active, "{V002}"});
    const auto engine = manager()->GetEngine();
    // Comparing a client with itself must give neither an upload nor any text.
    const TClientChange none = RegisterClientChange(*engine, TEditState::Edit, before, before);
    EXPECT_FALSE(none.uploadNeeded);
    EXPECT_TRUE(none.texts.isEmpty());

    TClientViewer client{.id = 1, .serverId = "5", .name = "Ann", .login = "anna", .password = "secret"};
    client.sites[bikes->GetId()].SetAccess("Pomvia", {Active, "{V003}"});
    client.sites[fourth->GetId()].SetAccess("Monitoring", {Active, "{mup}", true});
    client.sites[fifth->GetId()];
    const TClientChange change = RegisterClientChange(*engine, TEditState::Edit, before, client);
    // The new password is mentioned but not shown. Removed sites come in two paragraphs, because
    // the warning about lost reports applies just to the one that had access.
    EXPECT_EQ(change.texts.join(u'\n'), QString("Login changed\n\tfrom ann\n\tto   anna\n\nPassword changed\n\n"
        "Sites added to the Client Sites list:\n\t%4\n\t%5\n\nSites deleted from the Client Sites list:\n\t%1\n\n"
        "Sites deleted from the Client Sites list:\n\t%2\nImportant! Access to all reports for this site(s) will be deactivated!\n\n"
        "Monitoring service activated for the sites:\n\t%4; permissions granted to view all reports\n\n"
        "Dezari service deactivated for:\n\t%3\nImportant! Access to the reports of this service will be deactivated for this site(s).\n\n"
        "Site %3 : permissions have changed\r\nto view reports of the following services :\n\tPomvia")
        .arg(local->GetUrl(), tea->GetUrl(), bikes->GetUrl(), fourth->GetUrl(), fifth->GetUrl()));
    // The project unknown to the service is sent as -1. The new site without access doesn't appear
    // at all, since the service has nothing to store for it.
    EXPECT_THAT(change.package.SaveToDoc().toStdString(), testing::HasSubstr(QString(
        R"(<client id="5" login="anna" password="secret"><permitions><project site="-1" state="delete" permition=""/>)"
        R"(<project site="%1" state="delete" permition=""/><project site="%2" service="Dezari" state="inactive"/>)"
        R"(<project site="%2" service="Pomvia" state="active" permition="{V003}"/><project site="%3" service="Monitoring" state="active" permition="{mup}"/>)"
        "</permitions>").arg(tea->GetServerId()).arg(bikes->GetServerId()).arg(fourth->GetServerId()).toStdString()));
    EXPECT_TRUE(UpdateParameters(change.package).endsWith("&RECC=4&pr=0"));
}

TEST_F(Clients, KeepWhatASynchronisationBroughtDuringAnEdit)
{
    const int ann = addAtService("Ann");
    manager()->RunFullSync();
    // Worked out before the synchronisation below, so it knows nothing of the newer notes or the
    // third service.
    const TClientChange change = changeOf(ann, [&](TClientViewer &client) { client.sites[tea->GetId()].SetAccess("Dezari", {Active, "offline"}); });
    remote->change(ann).fields["notes"] = "From the other computer";
    remote->change(ann).sites[tea->GetServerId()]["Radovoz"] = {"active", "offline"};
    manager()->RunFullSync();
    // What is delivered is the difference and not the whole client; sending the old copy would
    // undo what just came in.
    manager()->SendClientChanges(change);
    const TClientViewer here = stored(ann);
    EXPECT_EQ(here.notes, "From the other computer");
    forgetAll();
    manager()->RunFullSync();
    // Starting from nothing gives what the service holds, and it must agree with the merged
    // result: the original service, the one added here and the one added elsewhere, three in all.
    EXPECT_EQ(here.sites, stored(ann).sites);
    EXPECT_EQ(here.sites[tea->GetId()].All().size(), 3);
}

TEST_F(Clients, AreExchangedOneAtATime)
{
    const int ann = addAtService("Ann");
    manager()->RunFullSync();
    const TClientChange change = changeOf(ann, [](TClientViewer &client) { client.notes = "Newer"; });
    remote->change(ann).fields["notes"] = "Older";
    service.forgetRequests();
    // The delay keeps the synchronisation under way long enough for the change to be sent in the
    // middle of it.
    service.next("viewer", {.delay = 300ms});
    auto worker = std::async(std::launch::async, [] {
        QString text = "sync";
        return manager()->Synchronize(text);
    });
    // Waits until the request has reached the service; otherwise the change might be sent before
    // the synchronisation has begun.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !service.requests().isEmpty(); }, 20000));
    manager()->SendClientChanges(change);
    EXPECT_TRUE(worker.get());
    // Had the two overlapped, the late answer could have put "Older" back over the new notes.
    EXPECT_EQ(stored(ann).notes, "Newer");
    EXPECT_EQ(remote->asked.last(), "update");
}

TEST_F(Clients, DoNotKeepTheProgramFromEnding)
{
    // Creates the manager on this thread, before the worker asks for it.
    manager();
    service.forgetRequests();
    service.next("viewer", {.delay = 5s});
    auto worker = std::async(std::launch::async, [] {
        QString text = "sync";
        return manager()->Synchronize(text);
    });
    ASSERT_TRUE(QTest::qWaitFor([&] { return !service.requests().isEmpty(); }, 20000));
    // Invoked by name because the signal is private to the application class and can't be emitted
    // directly.
    QMetaObject::invokeMethod(qApp, "aboutToQuit");
    // The answer would take 5 seconds, so finishing within 3 shows that the wait was broken off.
    EXPECT_TRUE(QTest::qWaitFor([&] { return worker.wait_for(0s) == std::future_status::ready; }, 3000));
    EXPECT_FALSE(worker.get());
}

TEST_F(Clients, StayAsTheyWereWhenAnExchangeFails)
{
    const int ann = brandedClient();
    manager()->RunFullSync();
    const auto before = manager()->GetEngine();
    const TProfile profile = before->profiles.last();
    const QByteArray archive = platform::readFile(ProfileFile(profile.outerName));
    // Runs an action that must raise an error, then discards the manager and compares what is read
    // back: clients, profiles, the "x" stamp and the archive file. A partial save would show up in
    // one of them.
    const auto expectUnchanged = [&](const QString &what, const std::function<void()> &action) {
        EXPECT_NE(errorOf(action), "") << qPrintable(what);
        core::Core()->Register("clients", {});
        const auto after = manager()->GetEngine();
        EXPECT_TRUE(after->clients == before->clients && after->profiles == before->profiles) << qPrintable(what);
        EXPECT_EQ(after->stamps["x"], before->stamps["x"]) << qPrintable(what);
        EXPECT_EQ(platform::readFile(ProfileFile(profile.outerName)), archive) << qPrintable(what);
    };
    const auto synchronise = [] { manager()->RunFullSync(); };
    const auto update = [&] { manager()->SendClientChanges(changeOf(ann, [](TClientViewer &client) { client.notes = "New"; })); };
    const auto upload = [&] {
        TProfile changed = LoadContents(profile);
        changed.about = "New";
        manager()->UploadProfile(changed);
    };
    const auto withdraw = [&] { manager()->DeleteProfile(profile.id); };
    // Giving a client another profile goes through the same "setBinary" exchange as uploading and
    // withdrawing one.
    const auto assign = [&] { manager()->SendClientChanges(changeOf(ann, [](TClientViewer &client) { client.profileId = 0; })); };
    // One synchronisation makes several requests, so it is listed once for each kind that can
    // fail.
    const std::pair<QString, std::function<void()>> exchanges[] = {{"sync", synchronise}, {"queued", synchronise}, {"routed", synchronise},
        {"route", synchronise}, {"update", update}, {"setBinary", upload}, {"setBinary", withdraw}, {"setBinary", assign}};
    // A proper fault, a fault whose code is no number, an answer without any result, and XML that
    // breaks off. Each action meets all four.
    const QByteArray answers[] = {"<data><fault status='4' message='No'><error code='4' message='No'/></fault></data>",
        "<data><fault status='abc'><error code='abc'/></fault></data>", "<data/>", "<data><fau"};
    // With equal stamps the synchronisation would have no reason to ask for the parts that are to
    // fail.
    ++remote->stamp;
    for (const auto &[kind, action] : exchanges) {
        for (const QByteArray &answer : answers) {
            remote->nextAnswer[kind] = answer;
            expectUnchanged(kind + QString::fromUtf8(answer), action);
        }
    }
    remote->nextAnswer["setBinary"] = OnlineReports::package("<objects><object id='x' ts='9'/></objects>");
    expectUnchanged("an id that is no number", upload);
    // The answer is well formed and reports success, but doesn't mention the client that was sent,
    // so the update can't count as received.
    remote->nextAnswer["update"] = clientList({});
    expectUnchanged("no receipt", update);
    // A newer profile stamp is needed to make the synchronisation request the archive. This comes
    // late because it leaves the service ahead for the rest of the test.
    ++remote->profiles.last().stamp;
    remote->nextAnswer["data"] = answers[0];
    expectUnchanged("data", synchronise);
    for (const OnlineTrouble &trouble : {OnlineTrouble{.status = 5}, {.cutAfter = 80}, {.wrongChecksums = true}}) {
        service.next("viewer", trouble);
        expectUnchanged("trouble", update);
    }
}

TEST_F(Clients, RepeatASynchronisationThatFailed)
{
    addAtService("Ann");
    // The clients arrive normally, and a later part of the same synchronisation fails.
    remote->nextAnswer["routed"] = OnlineReports::fault(4, "Busy");
    const QString notice = QString("up:%1").arg(remote->stamp);
    QString text = notice;
    EXPECT_FALSE(manager()->Synchronize(text));
    // The notice is returned unchanged after a failure, so the caller can pass the same text
    // again.
    EXPECT_EQ(text, notice);
    EXPECT_EQ(told.size(), 1) << "the client has come all the same";
    remote->asked.clear();
    EXPECT_TRUE(manager()->Synchronize(text));
    // The part that failed is asked for once more although the client is already here.
    EXPECT_TRUE(remote->asked.contains("routed"));
}

TEST_F(Clients, HaveTheirProfileOnASecondComputer)
{
    const int ann = brandedClient();
    const TProfile first = LoadContents(manager()->GetEngine()->profiles.last());
    EXPECT_EQ(first.header, teaProfile().header);
    EXPECT_EQ(first.serviceNames, teaProfile().serviceNames);
    // The picture comes from the default profile, from which this one was copied.
    EXPECT_EQ(QImage::fromData(first.splash.data).size(), QSize(480, 280));
    forgetAll();
    manager()->RunFullSync();
    EXPECT_EQ(stored(ann).profileId, first.id);
    // The comparison includes the contents of the archive, and the id is the same as on the first
    // computer.
    EXPECT_TRUE(LoadContents(manager()->GetEngine()->Profile(first.id)) == first);

    manager()->RenameProfile(first.id, "Green");
    remote->asked.clear();
    manager()->RunFullSync();
    // After a rename the archive here is already the newest, so it must not be downloaded again.
    EXPECT_FALSE(remote->asked.contains("data"));
    EXPECT_EQ(LoadContents(manager()->GetEngine()->Profile(first.id)).innerName, "Green");

    // Deleting a profile first has to move its clients to the default one, both here and at the
    // service.
    manager()->DeleteProfile(first.id);
    EXPECT_EQ(stored(ann).profileId, DefaultProfileId);
    EXPECT_EQ(remote->clients[ann].fields["profile"], "default");
    EXPECT_TRUE(remote->profiles.isEmpty());
    EXPECT_FALSE(QFile::exists(ProfileFile(first.outerName)));
}

TEST_F(Clients, LoseAProfileOnlyWhenTheServiceHasNone)
{
    const int ann = brandedClient();
    const TProfile profile = manager()->GetEngine()->profiles.last();
    // Answers with the same profile and stamp, so just the size given decides what happens to it.
    const auto listed = [&](const char *size) {
        return OnlineReports::package(QString("<objects><object id='%1' ts='%2' %3/></objects>").arg(profile.id).arg(profile.stamp, size).toUtf8());
    };
    // Without a size the entry says nothing about the contents, and the profile stays.
    remote->nextAnswer["queued"] = listed("");
    manager()->RunFullSync();
    EXPECT_EQ(stored(ann).profileId, profile.id);

    QFile::remove(ProfileFile(profile.outerName));
    // A missing file is noticed when the profiles are read anew; the next synchronisation then
    // fetches it although the stamp is the same.
    core::Core()->Register("clients", {});
    EXPECT_TRUE(manager()->GetEngine()->HasProfileFault());
    manager()->RunFullSync();
    EXPECT_FALSE(manager()->GetEngine()->HasProfileFault());

    // A size of 0 means that the service has no contents any more: the client falls back to the
    // default and the file is removed.
    remote->nextAnswer["queued"] = listed("size='0'");
    manager()->RunFullSync();
    EXPECT_EQ(stored(ann).profileId, DefaultProfileId);
    EXPECT_FALSE(QFile::exists(ProfileFile(profile.outerName)));
}

TEST_F(Clients, MarkProfilesThatCannotBeRead)
{
    const QByteArray whole = WriteProfileArchive(teaProfile());
    // The first archive is cut in half, the second has a name that leads out of the profile
    // folder, and the third is good.
    remote->profiles = {{1, {"torn", whole.left(whole.size() / 2), 1}}, {2, {"../outside", whole, 1}}, {3, {"whole", whole, 1}}};
    manager()->RunFullSync();
    const auto profiles = manager()->GetEngine()->profiles;
    // One bad profile doesn't stop the others from being taken over.
    EXPECT_TRUE(profiles[1].notValid && profiles[2].notValid && !profiles[3].notValid);
    EXPECT_EQ(profiles[1].innerName, "<corrupted profile>");
    // The listing shows that the torn archive wasn't saved either.
    EXPECT_EQ(QDir(platform::programFolder() + "/DB/ClientManager").entryList(QDir::Files), QStringList{"whole.dat"});
    EXPECT_FALSE(QFile::exists(platform::programFolder() + "/DB/outside.dat"));

    // The stamp isn't raised, so being marked as unreadable is what makes the profile be fetched
    // again.
    remote->profiles[1].archive = whole;
    manager()->RunFullSync();
    EXPECT_EQ(manager()->GetEngine()->profiles[1].innerName, "Чай & co");
}

TEST(Profiles, TakeOnlyPicturesAlong)
{
    const QTemporaryDir folder;
    QImage(4, 4, QImage::Format_RGB32).save(folder.filePath("our logo.png"));
    // It has the extension of a picture but the content of a text, and must be left out.
    platform::writeFile(folder.filePath("secret.png"), "root:x:0:0");
    const QString whole = "file://" + folder.filePath("our%20logo.png");
    const QString html = "<img src='our logo.png'><IMG SRC='our logo.png'><img src='secret.png'><img src='/etc/passwd'><img src='gone.png'>"
                         "<img src='http://a.test/our logo.png'><img src='" + whole + "'>";
    // The keys are the sources as written in the HTML, since the pages refer to them that way. The
    // repeated logo appears once, its full file address counts as a second key, and the web
    // address isn't followed.
    EXPECT_EQ(PicturesOf(html, folder.filePath("head.htm")).keys(), QStringList({whole, "our logo.png"}));
    EXPECT_TRUE(PicturesOf({}, folder.filePath("head.htm")).isEmpty());
}

TEST_F(Clients, KeepTheirLanguages)
{
    manager()->RefreshLanguages();
    // The failed refresh must neither raise an error nor empty the list saved by the first one.
    remote->nextAnswer["getLanguageList"] = OnlineReports::fault(4, "Busy");
    manager()->RefreshLanguages();
    core::Core()->Register("clients", {});
    EXPECT_EQ(manager()->GetEngine()->languages, (TLanguages{{"def", "User default"}, {"de", "Deutsch"}, {"en", "English"}, {"fr", "Français"}}));
}

TEST_F(Clients, AreNamedByAPublishedReport)
{
    addAtService("Ann");
    // Without sites this client has no access to the project and must not be named by the report.
    remote->change(addAtService("Bob")).sites.clear();
    manager()->RunFullSync();
    const auto report = core::manager<jxReport::IreportManager>("jxReport")->CreateReport("RK12");
    // The report finds its clients through the local id of the project, not the one at the
    // service.
    report->GetData()->Params()->SetValue("project::localid", tea->GetId());
    EXPECT_EQ(query<clients::IPublishableReport>(report)->Publish(false), "Ann");
}
