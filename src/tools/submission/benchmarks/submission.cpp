// 5,000 pages to 5 engines on a local server, with the window open; a stop; and a history of 100,000 rows.
#include "Announcer/Submit1.h"
#include "SubmittedShop.h"
#include "measure.h"
#include <QAbstractButton>
#include <QApplication>
#include <QLabel>
#include <QTabWidget>
#include <sys/resource.h>

using namespace std::chrono_literals;

int main(int argc, char **argv)
{
    // Declared first, so it is there before the application starts and is destroyed after it.
    const OwnHome home;
    const platform::Application application(argc, argv);
    SubmittedShop shop;
    const QStringList names{"A", "B", "C", "D", "E"};
    QList<SubmittedShop::Entry> engines;
    for (const QString &name : names)
        engines += shop.plainEngine(name);
    shop.setEngines(engines);
    // 5 engines with 5,000 pages each make 25,000 submissions.
    shop.fillIn(names, 5000);

    std::optional<Announcer::TSubmit> window;
    // Handling the events and repainting at once puts the drawing inside the time that is
    // measured, instead of leaving it for a later turn.
    const auto showTab = [&](int section, int page = 1) {
        window->findChild<QTabWidget *>("pgcXAutoSubmission")->setCurrentIndex(page);
        window->findChild<QTabWidget *>("pgcXMain")->setCurrentIndex(section);
        QCoreApplication::processEvents();
        window->repaint();
    };
    const auto open = [&] {
        window.emplace(std::make_shared<TestPlugin>("Submission"), shop.project);
        window->resize(1440, 900);
        window->show();
        window->StartUp();
        showTab(1);
    };
    const auto button = [&](const char *name) { return window->findChild<QAbstractButton *>(name); };
    qint64 longestPause = 0;
    const auto waitWhile = [&](const std::function<bool()> &holds) {
        // Wakes the loop about every 10 ms. Without it a quiet spell would count as a pause, and
        // the condition wouldn't be looked at again until some other event came.
        QTimer pulse;
        pulse.start(10ms);
        QElapsedTimer turn;
        // restart() returns the length of the turn just ended, so the maximum is the longest time
        // the window didn't respond.
        for (turn.start(); holds(); longestPause = std::max(longestPause, turn.restart())) {
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
            shop.engines.forgetRequests(); // which would count as the tool's memory
        }
    };
    // isVisible() is false under a hidden parent too, so the button's tab has to stay in front
    // during a run.
    const auto isRunning = [&] { return !button("acSubmit")->isVisible(); };

    open();
    QElapsedTimer clock;
    clock.start();
    button("acSubmit")->click();
    waitWhile(isRunning);
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    std::printf("%s\nin %.1f s (goal 60), %ld MB (goal 300), longest pause %lld ms (goal 200)\n", qPrintable(window->findChild<QLabel *>("lbSection")->text()),
                double(clock.elapsed()) / 1000, usage.ru_maxrss / 1024, longestPause);

    shop.letDaysPass(31);
    // An answer that takes ten minutes leaves requests open, which the stop then has to break off.
    shop.engines.set("/A", {.delay = 600s});
    open();
    button("acSubmit")->click();
    clock.start();
    waitWhile([&] { return clock.elapsed() < 2000; });
    clock.start();
    button("acSubmitStop")->click();
    waitWhile(isRunning);
    std::printf("stopped in %lld ms (goal 1000)\n", clock.elapsed());

    window.reset();
    // Each pass doubles the rows, 25,000 to 50,000 to 100,000. The endings keep the addresses
    // apart: a page gets "a", then both of these get "b".
    for (const char *more : {"a", "b"}) {
        execute(*shop.database, QString("INSERT INTO HISTORY (SITE_ID, NAME, URL, RESULT, ADATE, STYPE, STATUS)"
                                        " SELECT SITE_ID, NAME, URL || '%1', RESULT, ADATE, STYPE, STATUS FROM HISTORY").arg(more));
    }
    clock.start();
    open();
    const qint64 opened = clock.restart();
    showTab(1, 2);
    const qint64 responses = clock.restart();
    showTab(3);
    std::printf("100,000 records: the window opens in %lld ms, the responses in %lld ms, the reports in %lld ms (goal 2000)\n", opened, responses,
                clock.elapsed());
}
