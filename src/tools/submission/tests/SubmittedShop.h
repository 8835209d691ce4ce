/*
 * Gives a test a project of its own in the database and a local server for the site and for the
 * engines, runs the task on it and gathers what came out. A test usually calls setEngines, then
 * fillIn, then run, and letDaysPass between runs makes pages due again. The table of engines is a
 * file that the whole program reads, so it is changed in place and put back by the destructor.
 */
#pragma once
// A site on a local server, with complete data, and engines on another one in place of those that ship.
#include "Announcetask/Sub_task.h"
#include "WebServer.h"
#include "core/Coreinst.h"
#include "core/Events.h"
#include "core/Log.h"
#include "core/Managers.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "plugin.h"
#include "zqExport/WrappedDataKBMT.h"
#include "zqStSkins/uSkinManager.h"
#include <QEventLoop>

struct SubmittedShop
{
    using Entry = QVariantMap;

    SubmittedShop()
    {
        core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
        // A test that wants the emulation has to write its own setting after the shop is built.
        JXSECmn::THumanEmulation{JXSECmn::THumanEmulation::Off}.Write();
        [[maybe_unused]] static const QString skinError = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
        // Counts on from 901 over all shops of the process, so that one test's history isn't found
        // under another's site.
        static int last = 900;
        platform::Database &projects = *core::projectsDatabase();
        platform::execute(projects, "INSERT INTO SITES (ID_SITE, ID_FOLDER, URL, DESCRIPTION) VALUES (:ID, (SELECT MIN(ID_FOLDER) FROM FOLDERS), :URL, 'Tea')",
                          {{"ID", ++last}, {"URL", "http://" + site.address()}});
        // The row went straight into the database, so the change is announced before the site is
        // asked for by its id.
        core::EventManager()->Channel("projects::changed")->Post({}, 0);
        project = core::SiteManager()->ById(last);
    }
    ~SubmittedShop() { platform::writeFile(table, shipped); }

    Announcetask::TProjectData data() const { return Announcetask::TProjectData(Announcetask::TSite(*project)); }

    // The shipped entries stay, with IndexNow's endpoint on the local server.
    void setEngines(const QList<Entry> &entries)
    {
        // Starts from the shipped table again, so that a second call replaces the entries of the
        // first instead of adding to them.
        platform::writeFile(table, shipped);
        zqExport::MemoryTable rows;
        zqExport::KBMTLoadFromFileEx(table, rows);
        rows.rows.first()[rows.indexOf(u"RegURL")] = engines.url("/indexnow");
        for (Entry entry : entries) {
            entry["UsesInSubmiter"] = true;
            QVariantList &row = rows.rows.emplaceBack();
            // A row needs a value for each field in the table's order; those the entry doesn't
            // name become null.
            for (const QString &field : std::as_const(rows.fields))
                row += entry.value(field, QVariant::fromValue(nullptr));
        }
        zqExport::KBMTSaveToFileEx(table, rows);
    }
    // Sets the server's answer as well as returning the entry, so calling it again brings back a
    // prompt "Thank you". The engine "A" is asked at /A?u= with the page's address, and "Thank" in
    // the answer confirms it.
    Entry plainEngine(const QString &name, const QString &rules = "10000,0,30,0,0,0,0,0,0")
    {
        engines.set('/' + name.toUtf8(), {.body = "Thank you"});
        return {{"SENAME", name}, {"RegURL", engines.url(u'/' + name)}, {"RegMask", R"(TMGET?u="Url")"}, {"RegConfirmStr", "Thank"}, {"RegRules", rules}};
    }

    // Without pages only the home page is submitted.
    void fillIn(const QStringList &chosen, int pages = 0)
    {
        auto stored = data();
        // Replaces the settings as a whole, so what an earlier call chose is gone. With no pages
        // the flag for the home page alone is set.
        stored.WriteSiteSetting([&](Announcetask::TSiteSettings &settings) {
            settings = {{{"Email", "ann@tea.test"}, {"Contact", "Ann Lee"}, {"Phone", "1"}, {"Organization", "Tea & Co"}, {"Country", "Kenya"},
                         {"City", "Kericho"}, {"Category", "Food and Drink"}, {"Subcategory", "Drinks"}},
                        {"Зелёный чай", "Loose teas", "tea, green tea"}, pages == 0, chosen};
        });
        Pagelists::ListedPages list;
        for (int i = 0; i < pages; ++i)
            list.push_back({site.url(QString("/p%1").arg(i))});
        stored.ImportPageList(list);
        QList<Announcetask::TPage> rows = stored.Pages();
        // The pages have no texts of their own; reading them from the live page keeps that from
        // being an obstacle.
        for (Announcetask::TPage &page : rows)
            page.Details.AutoPopulate = true;
        stored.WritePageDetails(rows);
    }

    struct Run
    {
        int exitCode;
        QString log;
        bool isQuiet; // no report, and no alarm
    };
    // Makes a new task on each call and returns when it has stopped. The subscriptions are limited
    // to this task.
    Run run(const std::function<void(core::ITask &)> &meanwhile = {})
    {
        const auto task = Coreforms::makeOnMain<Announcetask::TSubTask>(std::make_shared<TestPlugin>("Submission"), project);
        QEventLoop running;
        QString log;
        const core::Subscription status("task::status", [&](const auto &, int state, const auto &) {
            // The task may stop before exec() is reached. A queued quit waits for the loop, while
            // a direct one would be lost and the test would hang.
            if (state == core::Stopped)
                QMetaObject::invokeMethod(&running, "quit", Qt::QueuedConnection);
        }, core::MainThread, task);
        const core::Subscription messages("task::message", [&](const auto &, int, const QVariant &item) {
            log += fromVariant<core::ILogItem>(item)->Record().text + u'\n';
        }, core::MainThread, task);
        task->Start();
        // Runs before the loop does, so a function that waits for something has to handle events
        // itself, as QTest::qWaitFor does.
        if (meanwhile)
            meanwhile(*task);
        running.exec();
        return {task->GetExitCode(), log, task->GetNeedToStop()};
    }

    void letDaysPass(double days) const
    {
        // Makes the history older instead of changing the clock. The cast keeps fractions such as
        // 0.499, and a negative number moves the records into the future.
        execute(*database, "UPDATE HISTORY SET ADATE = ADATE - CAST(:DAYS AS DOUBLE PRECISION) WHERE SITE_ID = :SITE", {{"DAYS", days}, {"SITE", project->GetId()}});
    }

    WebServer site, engines;
    Ref<core::ISiteGeneric> project;
    const std::shared_ptr<platform::Database> database = Announcetask::SubmissionDatabase();
    const QString table = platform::programFile("DB/SeData.qmt");
    // Read before any test changes the table. It must stay below the path, as members are
    // initialised in the order they are declared.
    const QByteArray shipped = platform::readFile(table);
};
