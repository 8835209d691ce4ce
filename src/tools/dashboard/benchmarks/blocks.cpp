// A dashboard of 150 blocks with 30 days each: how fast it stands, fills and scrolls, and what it keeps after many changes of profile.
#include "Shop.h"
#include "measure.h"
#include <QElapsedTimer>
#include <QMenu>
#include <QRegularExpression>
#include <QScrollArea>
#include <QScrollBar>

// Takes the first number after "name:" in Linux's own record of this process, and 0 if there is
// none. VmRSS is given in kB there, which is why the callers divide by 1024 to print MB.
static int ofProcess(const QString &name)
{
    QFile status("/proc/self/status");
    status.open(QIODevice::ReadOnly);
    return QRegularExpression(name + ":\\s*(\\d+)").match(QString::fromLatin1(status.readAll())).captured(1).toInt();
}

int main(int argc, char **argv)
{
    const OwnHome home;
    const platform::Application application(argc, argv);
    shop::install(10);
    shop::meter->days = 30;
    shop::profile("Small", {11}, {"dash_a10"});
    QStringList reports;
    // The four reports take turns, so 15 entries hold four each of the first three and three of
    // dash_a10. With the ten projects of the profile this makes 150 blocks.
    for (int i = 0; i < 15; ++i)
        reports += QStringList{"dash_SiteRankings", "dash_Competitors", "dash_InboundLinks", "dash_a10"}[i % 4];
    auto large = shop::profile("Large", {11, 12, 13, 14, 15, 16, 17, 18, 19, 20}, reports);
    for (int level = 0; const auto &report : large.Reports()) // else the rows would share their copies in the cache
        report.GetParams()->SetValue("top_level", ++level);
    dashboard::TDataBase().SaveProfile(large);

    QMdiArea area;
    Coreforms::SetWindowArea(&area);
    area.resize(1440, 900);
    area.show();
    QWidget *window = query<core::IPluginForm>(CreatePluginForm(core::PluginManager()->ByName("DashBoard"), {}))->GetWindow();
    window->showMaximized();
    // Waits until the button no longer offers to cancel. The deferred deletions have to be sent by
    // hand, because processEvents() leaves them alone when no event loop runs; replaced views
    // would otherwise pile up and spoil the memory figures.
    const auto settle = [&] {
        for (const auto &button = *window->findChild<QPushButton *>("btnSmartRescan"); button.text() == "Cancel";)
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    };
    const auto choose = [&](int profile) { window->findChild<QMenu *>("MenuProfile")->actions()[profile]->trigger(); };
    settle();
    const int before = ofProcess("VmRSS");

    QElapsedTimer clock;
    // Going back to the first profile makes the next choice a real change each time. The first
    // round leaves its copies in the cache for the second. The clock isn't restarted, so the time
    // to fill includes the time to stand.
    for (const char *source : {"the tool", "the cache"}) {
        choose(0);
        settle();
        clock.start();
        choose(1);
        QCoreApplication::processEvents();
        // Paints at once, so that the first picture counts in the time to stand.
        window->repaint();
        const qint64 stands = clock.elapsed();
        settle();
        std::printf("stands in %lld ms (goal 300), filled from %s in %lld ms (goals 3000, 1500)\n", stands, source, clock.elapsed());
    }

    QScrollBar *bar = window->findChild<QScrollArea *>("HTMLViewerAllReport")->verticalScrollBar();
    int pictures = 0;
    for (clock.start(); bar->value() < bar->maximum(); ++pictures) {
        bar->setValue(bar->value() + 20);
        QCoreApplication::processEvents();
    }
    std::printf("scrolls at %.0f pictures a second (goal 60), adds %d MB (goal 150)\n", pictures * 1000.0 / double(clock.elapsed()),
                (ofProcess("VmRSS") - before) / 1024);

    for (int change = 1; change <= 50; ++change) {
        // Odd changes choose action 0 and even ones action 1, so both printed figures, after 2 and
        // after 50, are taken with the same profile open and can be compared.
        choose((change + 1) % 2);
        settle();
        if (change == 2 || change == 50)
            std::printf("after %d changes of profile: %d MB, %d threads\n", change, ofProcess("VmRSS") / 1024, ofProcess("Threads"));
    }
    window->parentWidget()->close();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}
