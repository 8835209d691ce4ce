// sitemaps URL PAGES [PICTURE]
// The sitemap generator alone in a window, with the pages URL/1.html to URL/PAGES.html. Presses "Generate" and tells how long all
// files take, and the longest time for which the window didn't answer. PICTURE.setup.png and PICTURE.view.png show both tabs.
#include "Coreforms/Plugform.h"
#include "platform/system/Application.h"
#include "plugin.h"
#include "zqSitemaps/uSitemapsDatamodule.h"
#include "zqSitemaps/uSitemapsFrame.h"
#include "zqStSkins/uSkinManager.h"
#include <QtWidgets>

namespace {

// Waits until the condition holds; gives the longest time between two looks at it.
template<class Condition>
qint64 wait(Condition condition, int least = 0)
{
    qint64 longest = 0;
    QElapsedTimer all, turn;
    all.start();
    turn.start();
    // With a condition that already holds, least alone decides: the loop then only keeps the
    // window alive for that many milliseconds.
    while (!condition() || all.elapsed() < least) {
        QCoreApplication::processEvents(QEventLoop::AllEvents);
        // A turn spans the event handling and the sleep before it, so one slow handler shows up
        // here as a long pause.
        longest = std::max(longest, turn.restart());
        QThread::msleep(1);
    }
    return longest;
}

} // namespace

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments();
    if (arguments.size() < 3) {
        std::fprintf(stderr, "sitemaps URL PAGES [PICTURE]\n");
        return 2;
    }
    // A skin that can't be loaded only gives a warning, and the measurement goes on without it.
    if (const QString problem = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !problem.isEmpty())
        qWarning("%s", qPrintable(problem));

    constexpr int project = 1;
    const QString site = arguments[1] + '/';
    const QString folder = QDir::tempPath() + "/sitemaps/";
    zqSitemaps::TSitemapDat data;
    // The site's own address is the first page and counts towards PAGES: with 3 the list is URL/,
    // URL/1.html and URL/2.html.
    QList<zqSitemaps::TPageItem> pages{{site}};
    for (int i = 1; i < arguments[2].toInt(); ++i)
        pages.append({site + QString::number(i) + ".html"});
    QElapsedTimer time;
    time.start();
    data.ReplacePages(project, pages);
    std::printf("%lld pages into the list: %lld ms\n", static_cast<long long>(pages.size()), static_cast<long long>(time.elapsed()));
    // Stored before the frame exists, so that SetProject below finds the pages and the target
    // folder.
    data.SaveSettings(project, {.inXML = 2, .inTXT = 1, .inROR = true, .inHTML = true, .folder = folder});

    Coreforms::TPluginForm window(std::make_shared<TestPlugin>("Editor"), {});
    auto layout = new QVBoxLayout(&window);
    layout->setContentsMargins(0, 0, 0, 0);
    QWidget projects;
    auto frame = new zqSitemaps::TFrameSitemaps(window, projects);
    layout->addWidget(frame);
    frame->SetProject(project, "Fennick", site);
    window.resize(1440, 725);
    time.start();
    window.show();
    std::printf("shown after %lld ms\n", static_cast<long long>(time.elapsed()));
    // Does nothing without a third argument; otherwise "shot" gives shot.setup.png and
    // shot.view.png.
    const auto picture = [&](const char *name) {
        if (arguments.size() > 3)
            window.grab().save(arguments[3] + name);
    };
    // Three seconds of events, so that late loading and painting are over before the picture and
    // don't count in the generation.
    wait([] { return true; }, 3000);
    picture(".setup.png");

    time.start();
    window.findChild<QPushButton *>("btnGenerate")->click();
    // The frame works on while events are handled here; its own flag tells the end, looked at
    // about once a millisecond.
    const qint64 longest = wait([&] { return !frame->Generating(); });
    std::printf("generated in %lld ms, longest pause of the window %lld ms\n", static_cast<long long>(time.elapsed()), static_cast<long long>(longest));
    // Gives the window half a second to show the result before it is grabbed.
    wait([] { return true; }, 500);
    picture(".view.png");
    for (const QFileInfo &file : QDir(folder).entryInfoList(QDir::Files))
        std::printf("%9lld %s\n", static_cast<long long>(file.size()), qPrintable(file.fileName()));
    return 0;
}
