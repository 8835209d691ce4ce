// schedulemap [PICTURE]
// The scheduler's window with 1,000 projects, 3,000 tasks and 100,000 sessions, and with a run that tells 10,000 messages.
#include "Coreforms/Plugformbase.h"
#include "Timetabstub/SchedulerDb.h"
#include "ToyTasks.h"
#include "measure.h"
#include "platform/system/Application.h"
#include "zqStSkins/uSkinManager.h"
#include <QtWidgets>
#include <thread>

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context);

static void fill()
{
    auto projects = platform::openDatabase("zqVaxoKrnl.dll");
    repeat(projects, 999, "INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION, URL)"
                          " VALUES (:I + 1, 1, 'Project ' || :I, 'http://www.site' || :I || '.test/');");
    const QString today = QString::number(Timetabstub::TimeStamp::now().day());
    auto &scheduler = Timetabstub::SchedulerDatabase();
    repeat(scheduler, 3000,
           "INSERT INTO JOBS (JOB_ID, SITE_ID, PLUGIN_NAME, LAST_EXIT_CODE)"
           " VALUES (GEN_ID(GEN_JOB_ID, 1), MOD(:I, 1000) + 1, TRIM(DECODE(MOD(:I / 700, 4), 0, 'Ranking', 1, 'Links', 2, 'Radovoz', 'Ranking')), MOD(:I, 5));"
           "INSERT INTO JOBSCHEDULES (JOB_ID, ENABLED, FREQ_TYPE, FREQ_INTERVAL, ACTIVE_START_DATE, ACTIVE_START_TIME, NEXT_RUN_DATE, NEXT_RUN_TIME)"
           " VALUES (:I, SIGN(MOD(:I, 7)), 4, 1, " + today + ", 0, SIGN(MOD(:I, 7)) * (" + today + " + 1), 0);");
    repeat(scheduler, 100000,
           "INSERT INTO JOBSESSIONS (SESSION_ID, SCHEDULE_ID, START_DATE, START_TIME, END_DATE, END_TIME, EXIT_CODE, SEND_RESULT, DESCRIPTION)"
           " VALUES (GEN_ID(GEN_SESSION_ID, 1), MOD(:I, 3000) + 1, " + today + " - 40 + :I / 3000, :I * 500, " + today
           + " - 40 + :I / 3000, :I * 600, MOD(:I, 4) + 1, MOD(:I, 2) * 2, 'My rankings, Main keywords');");
}

static void followMessages(const QWidget &window, const Ref<Timetabstub::IScheduler> &scheduler)
{
    const auto job = scheduler->ScheduleManager()->ByIndex(0);
    auto *sessions = window.findChild<QTreeView *>("trSessions"), *details = window.findChild<QTreeView *>("trDetails");
    scheduler->RunNow(job, true);
    while (sessions->model()->rowCount() <= 100000)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    sessions->setCurrentIndex(sessions->model()->index(0, 0));
    QCoreApplication::processEvents();
    std::jthread worker([task = toys::taskOf(job)] {
        for (int i = 0; i < 10000; ++i) {
            task->say(4, QString("Page <b>%1</b> has been read.").arg(i));
            QThread::usleep(300);
        }
    });
    qint64 longest = 0;
    QElapsedTimer all, turn;
    for (all.start(); details->model()->rowCount() < 10000; QThread::msleep(1)) {
        turn.start();
        QCoreApplication::processEvents();
        longest = std::max(longest, turn.elapsed());
    }
    std::printf("%-44s %5lld ms, longest pause %lld ms\n", "10,000 messages stored and shown", all.elapsed(), longest);
}

int main(int argc, char **argv)
{
    const QTemporaryDir home;
    qputenv("SORVANE_HOME", home.path().toUtf8());
    platform::Application application(argc, argv);
    if (const QString problem = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !problem.isEmpty())
        qWarning("%s", qPrintable(problem));
    fill();
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    core::Core()->Register("plugmgr", std::make_shared<toys::Plugins>(QStringList{"Ranking", "Links", "Radovoz", "Submission", "Multi"}));
    core::SiteManager()->Projects();
    QMdiArea area;
    Coreforms::SetWindowArea(&area);
    area.resize(1440, 780);
    area.show();

    Ref<Timetabstub::IScheduler> scheduler;
    QWidget *window = nullptr;
    measure("the engine reads 3,000 tasks", [&] { scheduler = core::manager<Timetabstub::IScheduler>("Timetabler"); });
    measure("the window opens", [&] {
        window = query<core::IPluginForm>(CreatePluginForm(std::make_shared<TestPlugin>("Scheduler"), {}))->GetWindow();
    });
    const auto shoot = [&](const char *name) { argc > 1 && area.grab().save(QString(argv[1]) + name); };
    const auto search = [&](const char *text) {
        auto *field = window->findChild<QLineEdit *>("edFilter");
        field->setText(text);
        Q_EMIT field->returnPressed();
    };
    shoot(".map.png");
    measure("a search that leaves 111 projects", [&] { search("site7"); });
    measure("a search that leaves all", [&] { search("project"); });
    measure("a filter", [&] {
        QMenu *filters = window->findChild<QPushButton *>("btnProfile")->menu();
        Q_EMIT filters->aboutToShow();
        filters->actions()[2]->trigger();
    });
    measure("extended info, with all tasks made", [&] { window->findChild<QCheckBox *>("cbShowExtended")->click(); });
    measure("a search with extended info", [&] { search("proj"); });
    measure("all tasks are selected", [&] { window->findChild<QAction *>("cmSelectAll")->trigger(); });
    measure("a search with all selected", [&] { search("pro"); });
    measure("100,000 sessions are listed", [&] { window->findChild<QTabWidget *>("pcMenu")->setCurrentIndex(1); });
    followMessages(*window, scheduler);
    shoot(".history.png");

    delete window->parentWidget();
    Coreforms::SetWindowArea(nullptr);
    scheduler->StopRunningTasks();
    QCoreApplication::processEvents();
    scheduler->Shutdown();
    core::Core()->Register("Timetabler", {});
}
