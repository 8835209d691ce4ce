// How long an online report of 10,000 rows takes from the request to the painted frame, with its table and its chart.
#include "Docframe/Docframe.h"
#include "Sessionxml/Requests.h"
#include "core/NamedParams.h"
#include "definitions.h"
#include "measure.h"
#include "online/LoggedOn.h"
#include "online/Reports.h"
#include "zqStSkins/uSkinManager.h"
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QWidget>
#include <cstdio>
#include <ctime>

int main(int argc, char **argv)
{
    // Declared before the application, so it is in place when that starts and goes only after it
    // has ended.
    const OwnHome home;
    platform::Application application(argc, argv);
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    if (const QString error = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !error.isEmpty())
        qFatal("%s", qPrintable(error));
    // Table and chart draw on the same rows, "shown", which are made from the table "main" of the
    // answer. The chart has bars for the views and a line for the visitors.
    testing_reports::writeDefinitions({{"pages", R"(<transform><rows ref_id="shown"><row transform:from="main">
            <object ref_id="Page" transform:value="page"><link transform:value="page" transform:rlink="link"/></object>
            <object ref_id="Views" transform:value="views"/><object ref_id="Visitors" transform:value="visitors"/></row></rows></transform>
        <render><tree render:from="shown"/><xChart render:from="shown"><xlabels object="Page"/>
            <series type="Bar" object="Views"/><series type="Line" object="Visitors"/></xChart></render>)"}});

    constexpr int count = 10'000;
    QString rows;
    // The values fall quickly: row 0 has 90000 views and 30000 visitors, row 9 has 9000 and 3000,
    // the last one 9 and 3.
    for (int i = 0; i < count; ++i)
        rows += QString("<row page='/tea/%1.html' link='report=page&amp;id=%1' views='%2' visitors='%3'/>").arg(i).arg(90'000 / (i + 1)).arg(30'000 / (i + 1));
    LoggedOn service;
    // Holds rows by reference, so rows must outlive the service's use of this command.
    addReportCommands(service)->data["pages"] = [&](const auto &) { return "<data><table ref_id='main'>" + rows.toUtf8() + "</table></data>"; };
    const auto menu = zqxml::TXmlDocument::CreateFromDoc(
        "<menu><reports><report id='pages'><request command='getReport'><param name='report' value='pages'/></request></report></reports></menu>");
    const auto frame = core::manager<Docframe::IDocframeFactory>("Docframe")->CreateFrame({});
    frame->GetControl()->resize(1200, 800);
    frame->GetControl()->show();

    // Both passes send the same request to the same frame, so the second also includes clearing
    // the first report.
    for (const char *what : {"from the service", "from the cache"}) {
        QElapsedTimer timer;
        timer.start();
        // Counts processor time of the whole process, while the timer counts real time; waiting
        // shows up only in the latter.
        const std::clock_t start = std::clock();
        const auto request = core::NewNamedParams({{"report_id", "pages"}, {"sessionxml://request_doc", QVariant::fromValue(menu)},
                                                   {"sessionxml://command", "mntView"}, {"sessionxml://report_block", "monData"}});
        const auto answer = Sessionxml::FetchReport(request).Find("monData");
        const qint64 fetched = timer.elapsed();
        frame->ShowAnswer("pages", answer, request);
        frame->ShowResultPage();
        const qint64 built = timer.elapsed();
        // Painting and the frame's queued events wait for the event loop; without this the last
        // figure would leave them out.
        QCoreApplication::processEvents();
        std::printf("%d rows %s: fetched after %lld ms, built after %lld, painted after %lld (processor %ld ms)\n", count, what, fetched, built,
                    timer.elapsed(), (std::clock() - start) * 1000 / CLOCKS_PER_SEC);
    }
    // Fails when no chart came up, since the times would then be for less work.
    return frame->IsChartVisible() ? 0 : 1;
}
