// journalreports [PICTURE]
// The journal with a year of 200,000 records and 5,000 notes on 200 projects, and what it adds to the program's start.
#include "Coreforms/Plugformbase.h"
#include "Logbookmgr/JournalCommon.h"
#include "core/Coreinst.h"
#include "measure.h"
#include "platform/system/Application.h"
#include "zqSTDateFrame/uMonDate.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/uSkinManager.h"
#include <QtWidgets>

// Fills the journal over a connection of its own, with forced writes off to save time, and reopens
// the file at the end to turn them on again.
static void fill()
{
    const QString file = Logbookmgr::JournalDatabase()->file();
    platform::Database journal(file, {"forced_writes=0"});
    const QString first = QString::number(Logbookmgr::TimeStamp{QDate(QDate::currentDate().year() - 1, 1, 1)}.day());
    // Project, tool, kind, day and start time for row :I. Row 450 gets project 51, tool 450 / 200
    // = 2, so 'Editor', day first + 85 and a start at 180,000 ms. The last row starts at
    // 80,000,000 ms, still within the day's 86,400,000.
    const QString values = "MOD(:I, 200) + 1, TRIM(DECODE(MOD(:I / 200, 3), 0, 'Zarazi', 1, 'Radovoz', 'Editor')), 1, "
        + first + " + MOD(:I, 365), :I * 400";
    // Each record lasts less than 3,000,000 ms, or 50 minutes, so the latest end is below
    // 83,000,000 ms and start and finish share one date.
    repeat(journal, 200000, "INSERT INTO JOBS (PROJECT_ID, PLUGIN_NAME, TASK_TYPE, START_DATE, START_TIME, FINISH_DATE, FINISH_TIME)"
                             " VALUES (" + values + ", " + first + " + MOD(:I, 365), :I * 400 + MOD(:I * 7919, 3000000));");
    // The texts are 9 to 308 characters long.
    repeat(journal, 5000, "INSERT INTO JOB_NOTES VALUES (:I, " + values + ", RPAD('', MOD(:I * 37, 300) + 9, 'The client asks for more. '));");
    QStringList projects;
    for (int id = 1; id <= 200; ++id)
        projects << QString::number(id);
    platform::execute(journal, "INSERT INTO PROFILES VALUES (1, 'All clients', 0, -1, 'projects=" + projects.join(',') + "')");
    journal.close();
    journal.open(file, {"forced_writes=1"});
}

int main(int argc, char **argv)
{
    // Declared before everything else, so the directory is removed only after the application and
    // the databases in main are gone. The variable must be set before the application is made.
    const QTemporaryDir home;
    qputenv("SORVANE_HOME", home.path().toUtf8());
    platform::Application application(argc, argv);
    if (const QString problem = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !problem.isEmpty())
        qWarning("%s", qPrintable(problem));
    auto projects = platform::openDatabase("zqVaxoKrnl.dll");
    repeat(projects, 199, "INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION) VALUES (:I + 1, 1, 'Project ' || :I);");
    core::Storage()->Configure(projects.file());
    core::Storage()->Section("KERNEL")->Read("Resume Last Session"); // as the host does before
    fill();
    measure("the journal starts", [] { core::Core()->Obtain("Logbookmgr"); });

    QMdiArea area;
    Coreforms::SetWindowArea(&area);
    area.resize(1440, 780);
    area.show();
    QWidget *window = core::create<core::IPluginForm>(core::PluginManager()->ByName("journal"))->GetWindow();
    auto *calendar = window->findChild<zqSTDateFrame::Tfrm_MonDate *>();
    auto *list = window->findChild<zqStSkinTree::TTree *>("QuickNavigation"), *report = window->findChild<zqStSkinTree::TTree *>("trReport");
    auto *stop = window->findChild<QPushButton *>("btnStop");
    // Sleeps until events arrive, so the condition is tested again only after some have been
    // handled.
    const auto wait = [](const std::function<bool()> &isOver) {
        while (!isOver())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    };
    const auto isBuilt = [window] { return window->accessibleDescription().isEmpty(); };
    // Emits the timed signal itself, so that no delay of the tree gets into the measured time.
    const auto choose = [list](int index) {
        list->SetNodeFocused(list->Root()->children()[size_t(index)]);
        Q_EMIT list->OnNodeTimedFocus(list->GetNodeFocused());
    };
    // Last year is the one that fill() has written.
    calendar->SetSelectedYear(QDate::currentDate().addYears(-1));
    calendar->SetTypePeriod(zqSTDateFrame::tdYear);
    wait(isBuilt);

    // Index 2 comes last because the sorting, refreshing and stopping below work on the details it
    // leaves in the window. Pictures count from 1, so it is saved as ".3.png".
    for (const int index : {1, 0, 3, 4, 2}) {
        const QString name = list->Items().cell(*list->Root()->children()[size_t(index)], 0).text;
        measure(qPrintable(name), [&] {
            choose(index);
            wait(isBuilt);
        });
        if (argc > 1)
            area.grab().save(QString("%1.%2.png").arg(argv[1]).arg(index + 1));
    }
    measure("the details are sorted by time spent", [&] { report->Sort(3, zqStSkinTree::stDesc); });
    window->findChild<QPushButton *>("btnRefresh")->click();
    // A quick build may be over before the stop button is seen enabled, so either state ends the
    // wait, and stopping is measured only if there is something to stop.
    wait([&] { return stop->isEnabled() || isBuilt(); });
    if (argc > 1)
        area.grab().save(QString(argv[1]) + ".building.png");
    if (stop->isEnabled())
        measure("the details are stopped", [&] { stop->click(); });
    measure("the window closes", [&] { window->parentWidget()->close(); });
    // No event loop runs any more, so deferred deletions have to be sent by hand, before the
    // window area and the manager are taken away.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    Coreforms::SetWindowArea(nullptr);
    core::Core()->Register("Logbookmgr", {});
}
