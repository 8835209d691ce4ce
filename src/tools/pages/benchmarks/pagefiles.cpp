// Work on 5,000 pages of a site: how long finding, replacing and changes of meta tags take, how soon they stop, and that each
// page is whole when the program is killed at any moment.  pagefiles [pages]
#include "Headedit/MetaTags.h"
#include "Headedit/Replace.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include <QDirIterator>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

using namespace Headedit;

// Builds pages whose bytes follow from their number alone, so main can work out again what a file
// should hold instead of keeping copies. Main times in turn a search without hits, a replacement,
// reading and writing of meta tags, and a replacement halted half way; each step takes the files
// as the one before left them. It then writes all pages afresh and forks children that swap "old
// name" and "new name" until they are killed. A file passes when it equals either the old or the
// new text as a whole.
static QByteArray page(int number)
{
    QByteArray text = "<html><head><meta charset=" + QByteArray(number % 2 ? "windows-1251" : "utf-8") + "><title>Page "
        + QByteArray::number(number) + "</title></head>\r\n<body>\r\n";
    for (int i = 0; i < 300; ++i)
        text += "<p class=\"text\">The old name of <a href=\"/p" + QByteArray::number(i) + ".html\">this shop</a>.</p>\r\n";
    return text + "</body></html>\r\n";
}

static void replaceAll(const QStringList &files, const QString &find, const QString &with)
{
    ReplaceInPages(files, {FindPattern(find, ExactMatch), with}, {}, [](const ReplaceResult &) { return true; });
}

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    const int count = argc > 1 ? atoi(argv[1]) : 5000;
    const QTemporaryDir folder;
    QStringList files;
    for (int i = 0; i < count; ++i) {
        files += folder.filePath(QString("%1.html").arg(i));
        platform::writeFile(files.back(), page(i));
    }
    QElapsedTimer timer;
    timer.start();
    replaceAll(files, "no such text", "");
    printf("%d pages of %lld KB: searched in %lld ms, ", count, page(1).size() / 1024, timer.restart());
    replaceAll(files, "old name", "new name");
    printf("replaced in %lld ms\n", timer.restart());
    for (const QString &file : files)
        AnalyzePageMeta(file);
    printf("Meta tags: read in %lld ms, ", timer.restart());
    SaveMeta(files, {{"Description", "<meta name=\"Description\" content=\"new\">"}}, {});
    printf("written in %lld ms\n", timer.restart());
    int pages = 0;
    // The clock restarts at each result, so elapsed() counts from the last one. With 5000 pages
    // the 2500th call returns false, which asks for the stop.
    ReplaceInPages(files, {FindPattern("new name", ExactMatch), "old name"}, {}, [&](const ReplaceResult &) {
        timer.restart();
        return ++pages < count / 2;
    });
    printf("Stopped %lld ms after the %dth page\n", timer.elapsed(), count / 2);
    // The meta tag and the half-done replacement would make every comparison below fail.
    for (int i = 0; i < count; ++i)
        platform::writeFile(files[i], page(i));

    int changed = 0, damaged = 0, left = 0;
    for (int round = 0; round < 20; ++round) {
        const pid_t child = fork();
        if (!child) {
            // Odd rounds turn the pages new and even ones turn them back, whatever mix the last
            // kill left.
            replaceAll(files, round % 2 ? "old name" : "new name", round % 2 ? "new name" : "old name");
            // Leaves without destructors or exit handlers, so the child neither deletes the folder
            // nor forks on.
            _exit(0);
        }
        // From 20 ms in round 0 to about 1.88 s in round 19.
        usleep(useconds_t(20'000 + round * 97'919));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        for (int i = 0; i < count; ++i) {
            const QByteArray found = platform::readFile(files[i]), old = page(i);
            const bool isNew = found == QByteArray(old).replace("old name", "new name");
            changed += isNew;
            damaged += !isNew && found != old;
        }
    }
    // What exceeds count are files that killed writes left behind.
    for (QDirIterator all(folder.path(), QDir::Files); all.hasNext(); all.next())
        ++left;
    printf("Killed 20 times: %d pages damaged (%d seen new), %d files left over\n", damaged, changed, left - count);
}
