// The stand-in for the online service, with sample data, to try the suite by hand. It is never installed.
//     onlineservice [address under which a proxy shows it]
// It prints the lines for BIN/edition.ini, and obeys lines of its input:
//     add ID ADDRESS | delete ID | many COUNT | news | notify TEXT | expire | requests | quit
//     next COMMAND STATUS [MESSAGE] | late COMMAND SECONDS | cut COMMAND | huge COMMAND | garble COMMAND    (its next answer)
//     hits (of tracked pages) | script (a new tracking code, which outdates the old one)
//     limit (the daily one of the keywords is reached) | captcha FILE | page ADDRESS (what the estimator asks for first)
#include "fixtures.h"
#include "online/Account.h"
#include "online/Clients.h"
#include "online/Keywords.h"
#include "online/Monitoring.h"
#include "online/News.h"
#include "online/Projects.h"
#include "online/Reports.h"
#include "online/Rotation.h"
#include "online/Statistics.h"
#include "online/Support.h"
#include "online/Tracking.h"
#include "online/Upload.h"
#include <QFile>
#include <fstream>
#include <iostream>

int main(int argc, char **argv)
{
    OnlineService service;
    addAccountCommands(service);
    const auto projects = addProjectCommands(service);
    projects->sites[101] = {{"site_url", "http://www.tea.example/"}, {"description", "Tea shop"}};
    projects->sites[102] = {{"site_url", "http://demo.example/"}, {"description", "Demo"}, {"stat_action", "4"}, {"stat_user", "1"}};
    addNewsCommands(service, {
        {"Welcome to the Datacenter", "2026.11.2.9.30.0", "<h2>Welcome</h2><p>Your projects are now kept in step on all your computers.</p>"},
        {"Maintenance on Sunday", "2026.12.20.16.0.0", "<h2>Maintenance</h2><p>From 6 to 7 UTC. <a href=\"settings://General\">Settings</a></p>"},
    });
    addSupportCommands(service, [](const QByteArray &packed) { // gunzip reads it
        std::ofstream("support-request.eml.gz", std::ios::binary) << packed.toStdString();
        std::cout << "support-request.eml.gz" << std::endl;
    });
    // Further groups of commands:
    const auto keywords = addKeywordCommands(service);
    keywords->phrases = {{"tea", "1220000", "5400000000"}, {"green tea", "301000", "92000000"}, {"oolong", "74000", "8100000"},
        {"tea shop", "22200", "610000000"}, {"green tea from japan", "880", "41000"}, {"teapot", "40500", "97000000"}, {"tea & b&b", "5", ""}};
    const auto tracking = addTrackingCommands(service, projects);
    addProjectUpload(service);
    addRotationCommands(service);
    const auto reports = addReportCommands(service);
    addMonitoringCommands(service, reports);
    reports->keywords = {{"green tea", 412}, {"oolong", 97}, {"tea shop", 31}, {"teapot", 2}};
    QFile catalogue(fixture("online.xml"));
    catalogue.open(QIODevice::ReadOnly);
    addStatisticsCommands(service, catalogue.readAll(), reports.get());
    addClientCommands(service, projects, reports);

    std::cout << service.edition(QString::fromLocal8Bit(argc > 1 ? argv[1] : "")).constData() << "; listens at " << qPrintable(service.url())
              << ", for " << qPrintable(service.user) << " with " << qPrintable(service.password) << std::endl;
    for (std::string text; std::getline(std::cin, text);) {
        const QString line = QString::fromStdString(text).simplified(), order = line.section(u' ', 0, 0), id = line.section(u' ', 1, 1);
        const auto locked = service.lock();
        if (order == "add") {
            projects->sites[id.toInt()] = {{"site_url", line.section(u' ', 2)}};
            ++projects->stamp;
            service.notify("sites=" + id);
        } else if (order == "delete") {
            projects->sites.remove(id.toInt());
            ++projects->stamp;
            service.notify("sites=d" + id);
        } else if (order == "many") { // in place of all others
            projects->sites.clear();
            ++projects->stamp;
            for (int n = 1; n <= id.toInt(); ++n)
                projects->sites[1000 + n] = {{"site_url", QString("http://site%1.edition%2.example/").arg(n).arg(projects->stamp)}};
        } else if (order == "news") {
            service.notify("\"news=1,2\"");
        } else if (order == "notify") {
            service.notify(line.section(u' ', 1));
        } else if (order == "expire") {
            service.endSession();
        } else if (order == "next") {
            service.next(id, {.status = line.section(u' ', 2, 2).toInt(), .message = line.section(u' ', 3), .sleep = 1});
        } else if (order == "hits") {
            for (const auto &hit : std::as_const(tracking->hits))
                std::cout << "site " << hit.site << ", page " << hit.page << ": " << qPrintable(hit.name) << std::endl;
        } else if (order == "script") {
            tracking->minVersion = ++tracking->codeVersion;
            service.notify("get_script=" + QString::number(tracking->codeVersion));
        } else if (order == "limit") {
            keywords->locked = true;
        } else if (order == "captcha") {
            std::ifstream picture(id.toStdString(), std::ios::binary);
            keywords->captcha = QByteArray::fromStdString({std::istreambuf_iterator<char>(picture), {}});
        } else if (order == "page") {
            keywords->pageUrl = id;
        } else if (order == "late") {
            service.next(id, {.delay = std::chrono::seconds(line.section(u' ', 2).toInt())});
        } else if (order == "cut") {
            service.next(id, {.cutAfter = 60});
        } else if (order == "huge") {
            service.next(id, {.body = "SessionStatus=0\r\nfiller=" + QByteArray(70 << 20, 'x')});
        } else if (order == "garble") {
            service.next(id, {.body = QByteArray::fromHex("1f8b08ff00c328").repeated(40)});
        } else if (order == "requests") {
            std::cout << qPrintable(service.commands()) << std::endl;
        } else if (order == "quit") {
            return 0;
        } else {
            std::cerr << "What is \"" << text << "\"?" << std::endl;
        }
    }
    pause(); // without input it serves until it is ended
}
