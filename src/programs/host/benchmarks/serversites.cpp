// How long the online service's list of 2,000 projects takes to be read and applied: when all are new, and when all are known.
#include "core/Coreinst.h"
#include "platform/system/Application.h"
#include "zqVaxoKrnl/online/ServerSites.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <cstdio>
#include <ctime>

int main(int argc, char **argv)
{
    const QTemporaryDir home;
    // Both folders are redirected before the application object is made, so the run works on an
    // empty home that goes with the temporary folder.
    qputenv("SORVANE_HOME", home.path().toUtf8());
    qputenv("XDG_CONFIG_HOME", home.path().toUtf8());
    platform::Application application(argc, argv, platform::Application::Console);
    zqVaxoKrnl::OpenProjects();

    constexpr int count = 2000;
    QString text = QString("RECC=%1\nsync=yes\ns_sites_crc=1\n").arg(count);
    for (int i = 1; i <= count; ++i) {
        text += QString("id_site_%1=%1\nsite_url_%1=http://site%1.test/\ndescription_%1=Site %1\nid_group_%1=1\nstat_action_%1=1\nstat_plan_%1=1\n"
                        "stat_user_%1=0\nmain_page_%1=2f\nguest_password_%1=guest\ntz_bias_%1=60\nurl_masks_%1=1:2a\nstat_active_date_%1=46000\n").arg(i);
    }
    // The same text is applied twice. The first pass has to create the projects, the second finds
    // them all.
    for (const char *what : {"new", "known"}) {
        QElapsedTimer timer;
        timer.start();
        // Processor time leaves out waiting, so the gap to the elapsed time shows mostly disk
        // work. Both are read after Projects(), which is therefore measured too.
        const std::clock_t start = std::clock();
        zqVaxoKrnl::ApplySites(Sessionxml::TAnswer::SplitLines(text));
        const qsizetype projects = core::SiteManager()->Projects().size();
        std::printf("%d %s projects: %lld ms (processor %ld ms); %lld are there\n", count, what, timer.elapsed(),
                    (std::clock() - start) * 1000 / CLOCKS_PER_SEC, qint64(projects));
    }
}
