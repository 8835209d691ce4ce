// A project that the stand-in has statistics for.
#pragma once
#include "NewProject.h"
#include "Statcore/Catalogue.h"
#include "Statcore/StatView.h"
#include "core/Log.h"
#include "online/LoggedOn.h"
#include "online/Statistics.h"
#include "platform/system/Application.h"
#include "zqStSkins/uSkinManager.h"

inline void useSkin()
{
    // Being static, the skin is loaded once per process, however many suites call this.
    static const QString error = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
    if (!error.isEmpty())
        qFatal("%s", qPrintable(error));
}

// Server ids are 5000 above the local ones: project 7 becomes 5007, with the transaction rows 71
// and 72. Projects created one after another therefore have neighbouring server ids.
inline Ref<core::ISiteGeneric> newTrackedProject()
{
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    const int id = newProject()->GetId();
    platform::Database &projects = *core::projectsDatabase();
    const QVariantMap site{{"ID", id}};
    platform::execute(projects, "UPDATE SITES SET STAT_ACTIVATED = 1, W_DAY = 0, TZ_BIAS = 0 WHERE ID_SITE = :ID", site);
    platform::execute(projects, "INSERT INTO SERVERSITES (ID_SITE, SRV_ID_SITE) VALUES (:ID, 5000 + CAST(:ID AS INT))", site);
    for (int number = 1; const char *name : {"Order", "Sign-up"}) {
        platform::execute(projects, "INSERT INTO PTRANS (ID, SRV_ID_SITE, ID_TRAN, NAME) VALUES (:ID, :SITE, :NO, :NAME)",
                          {{"ID", id * 10 + number}, {"SITE", 5000 + id}, {"NO", number}, {"NAME", name}});
        ++number;
    }
    // The rows were changed directly in the database, so the event goes out before the site is
    // fetched.
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
    return core::SiteManager()->ById(id);
}

// The order of the members matters: the commands are added to the service, and the statistics use
// the reports.
struct TrackedSite
{
    const Ref<core::ISiteGeneric> project = newTrackedProject();
    LoggedOn service;
    const std::shared_ptr<OnlineReports> reports = addReportCommands(service);
    const std::shared_ptr<OnlineStatistics> statistics = addStatisticsCommands(service, Statcore::ShippedCatalogue(), reports.get());

    // Replaces the earlier lines, so an empty map clears them. One expression holds both steps, so
    // a guard returned by lock() lasts until the assignment is done.
    void answerWith(const QMap<QString, QString> &lines) { service.lock(), statistics->further = lines; }
    // Needs at least one request of that command, as the list must not be empty.
    OnlineRequest last(const QString &command = "get_stat") const { return service.requests(command).last(); }
};
