// A file of 1 GB from nginx, cut three times on its way, beside curl's undisturbed download; and how soon Cancel takes.
#include "Patchcommon/UpdateFolders.h"
#include "Patchnet/Download.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Sha256.h"
#include "zqUtils/CRC32.h"
#include <QDir>
#include <QElapsedTimer>
#include <QProcess>
#include <QRandomGenerator>
#include <QTemporaryDir>
#include <netinet/in.h>
#include <sys/resource.h>
#include <unistd.h>

namespace {

constexpr qint64 size = 1 << 30;

int portOf(int socket, int (*ask)(int, sockaddr *, socklen_t *))
{
    sockaddr_in address{};
    socklen_t length = sizeof address;
    return ask(socket, reinterpret_cast<sockaddr *>(&address), &length) == 0 && address.sin_family == AF_INET ? ntohs(address.sin_port) : 0;
}

int freePort()
{
    const int probe = socket(AF_INET, SOCK_STREAM, 0);
    const auto closing = qScopeGuard([=] { close(probe); });
    listen(probe, 1);
    return portOf(probe, getsockname);
}

struct Line : Patchnet::IDownloadWatcher
{
    Line(int port, qint64 stopAt) : port(port), stopAt(stopAt) {}
    bool IsStopped() const override { return stopped.isValid(); }
    void ShowCaption(const QString &) override {}
    bool AskRetry(const QString &error) override { return std::puts(qPrintable(error)), false; }
    void ShowBytes(qint64 ofFile, qint64, qint64) override
    {
        if (ofFile > stopAt && !stopped.isValid())
            stopped.start();
        if (cuts == 3 || ofFile < (cuts + 1) * size / 4)
            return;
        ++cuts;
        for (int socket = 3; socket < 256; ++socket) {
            if (portOf(socket, getpeername) == port)
                shutdown(socket, SHUT_RDWR);
        }
    }

    int port, cuts = 0;
    qint64 stopAt;
    QElapsedTimer stopped;
};

} // namespace

int main(int argc, char **argv)
{
    const QTemporaryDir home;
    qputenv("SORVANE_HOME", home.path().toUtf8());
    const platform::Application application(argc, argv, platform::Application::Console);
    QFile source(home.filePath("large"));
    source.open(QIODevice::WriteOnly);
    for (std::vector<quint32> block(1 << 18); source.size() < size;) {
        QRandomGenerator::global()->fillRange(block.data(), qsizetype(block.size()));
        source.write(reinterpret_cast<const char *>(block.data()), 1 << 20);
    }
    source.close();
    sync();
    const int port = freePort();
    platform::writeFile(home.filePath("nginx.conf"), QString("daemon off; master_process off; pid pid; events {} http { access_log log; sendfile on; "
                                                             "server { listen 127.0.0.1:%1; root .; } }").arg(port).toUtf8());
    QProcess nginx;
    nginx.start("/usr/sbin/nginx", {"-p", home.path(), "-c", "nginx.conf", "-e", "errors"});
    const Patchnet::TWantedFile file{.url = QString("http://127.0.0.1:%1/large").arg(port), .target = Patchcommon::GetUpdatesDir() + "/large",
        .sha256 = platform::Sha256::ofFile(source.fileName()), .crc = zqUtils::CalcCRC32ForFile(source.fileName()), .size = size};

    bool isRight = true;
    for (int round = 0; round < 3; ++round) {
        QElapsedTimer clock;
        clock.start();
        isRight &= QProcess::execute("curl", {"-sf", "-o", home.filePath("by curl"), file.url}) == 0;
        const double curl = double(clock.elapsed()) / 1000;
        QFile::remove(home.filePath("by curl"));
        Line line(port, size);
        clock.start();
        isRight &= Patchnet::DownloadFile(file, line);
        const double ours = double(clock.elapsed()) / 1000;
        std::printf("curl %.2f s; ours, cut %d times and checked, %.2f s: %.2f times as long\n", curl, line.cuts, ours, ours / curl);
        QFile::remove(file.target);
    }
    Line line(port, size / 2);
    isRight &= !Patchnet::DownloadFile(file, line);
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    std::printf("Cancel takes %.3f s; %ld MB at most; nginx had %lld requests\n", double(line.stopped.elapsed()) / 1000, usage.ru_maxrss / 1024,
                platform::readFile(home.filePath("log")).count('\n'));
    nginx.terminate();
    nginx.waitForFinished();
    return !isRight;
}
