/*
 * Tests how the manager synchronises, sends changes and recovers, against a simulated online
 * service. The fixture synchronises once, creates the project and forgets the requests so far, so
 * each test starts with known data and an empty request log. Tests then alter what the service
 * holds, delay or spoil its next answer, or tamper with the blocks in it, and compare the
 * project's services and contacts as short strings.
 */
#include "Monitored.h"
#include "errors.h"
#include <QTimer>
#include <future>

using namespace Watchmgr;
using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

struct MonitoringManager : Monitored
{
    MonitoringManager()
    {
        atService();
        EXPECT_TRUE(synchronize());
        project = manager->CreateProject(site);
        service.forgetRequests();
    }
    bool synchronize(QString text = "sync")
    {
        // The call runs on a second thread while this one polls until the manager is idle. It
        // writes the new stamp into text, which is therefore read only afterwards.
        auto result = std::async(std::launch::async, [&] { return query<ImonSynchronizer>(manager)->Synchronize(text); });
        soon([&] { return result.wait_for(0s) == std::future_status::ready && !manager->IsSyncActive(); });
        stamp = text;
        return result.get();
    }
    TmonAnswer send(TmonRequest request)
    {
        std::optional<TmonAnswer> answer;
        // Done writes to a local variable, so this method has to wait for the answer before it
        // returns.
        request.Done = [&](const TmonAnswer &given) { answer = given; };
        manager->SendRequest(*project, request);
        EXPECT_TRUE(soon([&] { return answer.has_value(); }));
        return *answer;
    }
    TClientServices with(const QMap<int, bool> &changes) const
    {
        // Returns the whole list, as a request takes it; types that aren't in changes keep their
        // state.
        TClientServices services = project->GetServices();
        for (TmonObject &each : services) {
            if (const int type = each.GetValue("sv_id").toInt(); changes.contains(type))
                each.SetValue("active", changes[type] ? "1" : "0");
        }
        return services;
    }
    QString active() const
    {
        QStringList found;
        // Gives type and port of the active services only, so "0:80" is type 0 on port 80.
        for (const TmonObject &each : project->GetServices())
            found += each.IsOn("active") ? QStringList(each.GetValue("sv_id") + u':' + each.GetValue("cs_port")) : QStringList();
        return found.join(u' ');
    }
    QString contacts() const
    {
        QStringList found;
        for (const TmonObject &each : project->GetLabels())
            found += each.GetValue("cl_Label") + (each.IsOn("master_label") ? "*" : "");
        // Sorted, so that the comparison doesn't depend on the order in which contacts arrive; the
        // star marks the master label.
        found.sort();
        return found.join(u' ');
    }
    static QString historyStamp()
    {
        platform::Database projects(core::Storage()->File());
        platform::Transaction transaction(projects);
        platform::Query row(transaction, "SELECT SRV_STAMP, DATE_TIME FROM KTB$HIST WHERE TABLE_NAME = 'MONDATA'");
        if (!row.next())
            return {};
        // The stamp is a hexadecimal count of seconds since 1970 and has to match the date beside
        // it: "3C" is 60, so 1970-01-01T00:01:00Z.
        EXPECT_EQ(row.dateTime(1).toString(Qt::ISODate) + 'Z', QDateTime::fromSecsSinceEpoch(row.text(0).toLongLong(nullptr, 16), Qt::UTC).toString(Qt::ISODate));
        return row.text(0);
    }
    void failBlocks(const QString &name, const QString &code)
    {
        // Name and code are copied, as the function is called long after this one has returned. It
        // spoils every answer until tamper is set again.
        monitoring->tamper = [=](OnlineElement &answer) {
            for (OnlineElement &block : answer.children) {
                if (block.name == name)
                    block.values.insert({{"errCode", code}, {"errMessage", "No <more> services"}});
            }
        };
    }

    Ref<ImonProject> project;
    QString stamp;
};

} // namespace

TEST_F(MonitoringManager, CompletesASiteFromTheCatalogue)
{
    EXPECT_EQ(stamp, monitoring->stamp());
    EXPECT_EQ(historyStamp(), stamp);
    EXPECT_EQ(project->GetServices().size(), 15);
    EXPECT_EQ(active(), "0:80 1:-1 2:-2 3:80");
    EXPECT_EQ(project->GetMinServiceTimeStart().date(), QDate::currentDate().addDays(-400));
    EXPECT_EQ(errorOf([&] { manager->CreateProject(site); }), "The project has already been created");

    atService().labels = {{12, {"label", {{"id_cntLabel", "12"}, {"cl_Label", "a"}}}}, {30, {"label", {{"id_cntLabel", "7"}, {"cl_Label", "b"}}}}};
    // Flags go to the types 0 to 3 and missing ones become "0": {"9", "1"} is stored as 9, 1, 0, 0
    // and has to give status 1, while 9 alone gives -1.
    const struct { QStringList flags; int status; } cases[] = {{{"0", "2", "7"}, 3}, {{"9"}, -1}, {{"9", "1"}, 1}, {{"8", "6"}, 4}, {{}, 0}};
    for (const auto &c : cases) {
        for (int type = 0; type < 4; ++type)
            atService().services[type].values["cs_flag"] = c.flags.value(type, "0");
        synchronize();
        EXPECT_EQ(project->GetServicesStatus(), c.status) << c.flags.join(u' ').toStdString();
    }
    EXPECT_EQ(contacts(), "a b*");
}

TEST_F(MonitoringManager, SendsChangesAndMergesTheAnswer)
{
    EXPECT_TRUE(send({.cntService = with({{2, false}, {8, true}})}).ServicesApplied);
    QStringList sent;
    for (const OnlineElement &item : lastRequest().child("cntService").children)
        sent += item["sv_id"] + u'/' + item["deleted"];
    // Of the 15 services five are sent: the active ones, the new 8, and 2, which goes as deleted
    // because it was switched off.
    EXPECT_EQ(sent.join(u' '), "0/0 1/0 2/1 3/0 8/0");
    EXPECT_EQ(active(), "0:80 1:-1 3:80 8:21");

    TClientLabels labels = project->GetLabels();
    for (const char *name : {"Bäcker", "Host"})
        labels += TmonObject(zqxml::TXmlDocument::CreateFromDoc("<label modified='1' cl_Label='" + QByteArray(name) + "'/>").GetRootNode());
    EXPECT_TRUE(send({.cntLabel = labels}).LabelsApplied);
    // The list also holds the owner's label, but only the two marked as modified are sent.
    EXPECT_EQ(lastRequest().child("cntLabel").children.size(), 2u);
    EXPECT_EQ(contacts(), "Bäcker Host Owner*");
    labels = project->GetLabels();
    // Index 2 is Host, the second of the labels added above, after the owner's.
    labels[2].SetValue("modified", "1");
    labels[2].SetValue("deleted", "1");
    send({.cntLabel = labels});
    EXPECT_EQ(contacts(), "Bäcker Owner*");

    // The first request only brings the flag into the project; the second then has to hold back
    // its change and send an empty block.
    monitoring->flag = "3";
    send({.cntService = with({})});
    EXPECT_FALSE(send({.cntService = with({{9, true}})}).ServicesApplied) << "the service is still at work";
    EXPECT_TRUE(lastRequest().child("cntService").children.empty());
}

TEST_F(MonitoringManager, QueuesWhatComesDuringASynchronisation)
{
    // The delay keeps the synchronisation running while the next calls come in.
    service.next("mntControl", {.delay = 200ms});
    // The project's own stamp in lower case must not start anything, so the comparison ignores
    // case; the other checksum below does start a synchronisation.
    manager->CheckAnswer({"s_mntControl_crc=" + stamp.toLower()});
    EXPECT_FALSE(manager->IsSyncActive());
    manager->CheckAnswer({"s_mntControl_crc=1"});
    manager->SendRequest(*project, {.cntService = with({{9, true}})});
    EXPECT_TRUE(synchronize("[cntService=s12:1,s13:2,s12:3][cntLabel=s12:5]"));
    EXPECT_EQ(active(), "0:80 1:-1 2:-2 3:80 9:25");
    QStringList asked;
    for (const OnlineElement &block : lastRequest().children)
        asked += block.name + block["id_site"];
    // Site 12 is named twice for cntService but gets one block, and the label block comes along in
    // the same request.
    EXPECT_EQ(asked.join(u' '), "CRC cntService12 cntService13 cntLabel12");
}

TEST_F(MonitoringManager, StopsRequestsThatRunOrWait)
{
    // With ten minutes of delay only the stop can end this request within the test.
    service.next("mntControl", {.delay = 600s});
    std::stop_source running, waiting;
    manager->SendRequest(*project, {.mnFill = true, .stop = running.get_token()});
    ASSERT_TRUE(soon([&] { return service.commands() == "mntControl"; }));
    // The timer fires once send() is waiting, so the stop hits a request that is already in the
    // queue behind the running one.
    QTimer::singleShot(0, [&] { waiting.request_stop(); });
    EXPECT_FALSE(send({.mnAlert = "5", .stop = waiting.get_token()}).Succeeded);
    running.request_stop();
    EXPECT_TRUE(soon([&] { return !manager->IsSyncActive(); }));
    EXPECT_TRUE(monitoring->alerted.isEmpty());
    EXPECT_EQ(logged(), "");
}

TEST_F(MonitoringManager, GoesOnWhenWhoHasAskedFails)
{
    // The exception leaves the caller's own handler; the manager has to become idle all the same
    // and take the next synchronisation.
    manager->SendRequest(*project, {.mnFill = true, .Done = [](const TmonAnswer &) { throw Exception("The disk is full"); }});
    EXPECT_TRUE(soon([&] { return !manager->IsSyncActive(); }));
    EXPECT_TRUE(synchronize());
}

TEST_F(MonitoringManager, KeepsItsDataWhenAnExchangeFails)
{
    const QString before = stamp;
    // Makes the service differ from the project: if a failed exchange were merged even in part,
    // type 1 would vanish from active().
    atService().services.remove(1);
    for (const OnlineTrouble &trouble : {OnlineTrouble{.status = 5, .message = "Later"}, {.cutAfter = 200}, {.wrongChecksums = true}}) {
        service.next("mntControl", trouble);
        EXPECT_FALSE(synchronize());
        EXPECT_EQ(active(), "0:80 1:-1 2:-2 3:80");
        EXPECT_EQ(historyStamp(), before);
    }
    failBlocks("cntService", "5");
    EXPECT_FALSE(send({.cntService = with({{8, true}})}).ServicesApplied);
    // The message contains angle brackets, so this also checks that the log escapes them.
    EXPECT_THAT(logged().toStdString(), HasSubstr("No &lt;more&gt; services"));
    EXPECT_EQ(active(), "0:80 1:-1 2:-2 3:80");
    // Only the answer was spoilt; the service had taken the list sent above. That is why 8 arrives
    // now and 1, removed at the start, is back.
    monitoring->tamper = {};
    EXPECT_TRUE(synchronize());
    EXPECT_EQ(active(), "0:80 1:-1 2:-2 3:80 8:21") << "what was not stored comes again";
}

TEST_F(MonitoringManager, RepeatsTwiceAtMostAndNeverAnAlert)
{
    const auto without = [this](const QString &name) {
        service.forgetRequests();
        monitoring->tamper = [=](OnlineElement &answer) { std::erase_if(answer.children, [&](const auto &block) { return block.name == name; }); };
    };
    without("mnFill");
    const TmonAnswer answer = send({.mnSpeed = {"0", "1", "7"}, .mnFill = true});
    // One request and two repeats, as the block for mnFill stays missing.
    EXPECT_EQ(service.commands(), "mntControl mntControl mntControl");
    // The speed answer came the first time, so the repeats no longer ask for it.
    EXPECT_EQ(lastRequest().children.size(), 2u);
    EXPECT_FALSE(answer.Succeeded || answer.mnFill);
    EXPECT_EQ(answer.mnSpeed.value().GetNode().EvalExpression("host").GetAsNodeSet().size(), 2) << "those of the catalogue";

    without("mnAlert");
    send({.mnAlert = "5"});
    // One entry means one delivery: repeating the request could alert the contact again, so the
    // missing confirmation is only logged.
    EXPECT_EQ(monitoring->alerted, QList{5});
    EXPECT_THAT(logged().toStdString(), HasSubstr("has not confirmed"));

    // Empties the log, so that the three requests counted below belong to this case alone.
    service.forgetRequests();
    failBlocks("cntService", "98");
    EXPECT_FALSE(send({.cntService = with({{8, true}})}).Succeeded);
    EXPECT_EQ(service.commands(), "mntControl mntControl mntControl");
    // The last repeat carries no services any more, so the change isn't sent again with it.
    EXPECT_TRUE(lastRequest().child("cntService").children.empty());
}
