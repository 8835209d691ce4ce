/*
 * Builds the surroundings of a monitoring test: a local web server, a project in the database that
 * points at it, and a logged-on service with report and monitoring commands. Declaration order
 * matters, as the project needs the server's address and the commands need the service.
 */
#pragma once
// A project that the stand-in monitors.
#include "NewProject.h"
#include "Watchmgr/Watchmgr.h"
#include "online/LoggedOn.h"
#include "online/Monitoring.h"
#include "platform/system/Application.h"
#include "print.h"
#include <QTest>
#include <gmock/gmock.h>

// The server id is the local id plus 1000, so 7 gives 1007, and a mix-up of the two shows.
inline Ref<core::ISiteGeneric> projectAt(const QString &url, bool monitored)
{
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    const int id = newProject()->GetId();
    platform::Database &projects = *core::projectsDatabase();
    platform::execute(projects, "UPDATE SITES SET URL = :URL, MONITOR = :MONITOR WHERE ID_SITE = :ID", {{"ID", id}, {"URL", url}, {"MONITOR", int(monitored)}});
    platform::execute(projects, "INSERT INTO SERVERSITES (ID_SITE, SRV_ID_SITE) VALUES (:ID, :SERVER)", {{"ID", id}, {"SERVER", id + 1000}});
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
    return core::SiteManager()->ById(id);
}

inline bool soon(const std::function<bool()> &condition)
{
    return QTest::qWaitFor(condition, 30'000);
}

struct Monitored : testing::Test
{
    // The body runs before the members go, so a running synchronisation still has its service
    // while it ends.
    ~Monitored() override { EXPECT_TRUE(soon([this] { return !manager->IsSyncActive(); })); }

    OnlineMonitoring::Site &atService() { return monitoring->site(site->GetServerId()); }
    OnlineElement lastRequest() const { return OnlineElement::read(service.requests("mntControl").last().block("monData")); }
    QString logged() const { return core::LogManager()->Text().mid(logBefore); }

    WebServer web;
    const Ref<core::ISiteGeneric> site = projectAt(web.url(), true);
    LoggedOn service;
    const std::shared_ptr<OnlineReports> reports = addReportCommands(service);
    const std::shared_ptr<OnlineMonitoring> monitoring = addMonitoringCommands(service, reports);
    const Ref<Watchmgr::ImonManager> manager = core::manager<Watchmgr::ImonManager>("Watchmgr");
    // Declared last, so logged() leaves out what the setup itself wrote.
    const qsizetype logBefore = core::LogManager()->Text().size();
};
