#include "platform/system/Links.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include <QApplication>
#include <QDeadlineTimer>
#include <QDesktopServices>
#include <QFileInfo>
#include <QMessageBox>
#include <QMimeDatabase>
#include <QProcess>
#include <QStandardPaths>
#include <QUrl>
#include <unistd.h>

namespace platform {

static void tellUnopened(const QUrl &url)
{
    auto box = new QMessageBox(QMessageBox::Warning, QCoreApplication::applicationName(),
                               tr("No program on this computer opens this:\n%1\n\nInstall a program for such files; for help and web pages, a web browser.")
                                   .arg(url.isLocalFile() ? url.toLocalFile() : url.toDisplayString()), QMessageBox::Ok, QApplication::activeWindow());
    box->setAttribute(Qt::WA_DeleteOnClose);
    box->open();
}

// Some desktops run a program when asked to open it, and a stranger's backup may bring one along with a link to it.
static bool isProgram(const QString &file)
{
    if (!responds(file))
        return false;
    const QMimeType type = QMimeDatabase().mimeTypeForFile(file);
    return std::ranges::any_of(
        QStringList{"x-executable", "x-sharedlib", "x-pie-executable", "x-desktop", "x-shellscript", "x-java-archive", "java-archive",
                    "x-ms-dos-executable", "x-msdownload", "vnd.microsoft.portable-executable", "x-msi"},
        [&](const QString &kind) { return type.inherits("application/" + kind); });
}

class Links : public QObject
{
    Q_OBJECT
public:
    explicit Links(QObject *owner) : QObject(owner)
    {
        for (const char *scheme : Schemes)
            QDesktopServices::setUrlHandler(scheme, this, "open");
    }
    ~Links() override
    {
        for (const char *scheme : Schemes)
            QDesktopServices::unsetUrlHandler(scheme);
    }

    Q_INVOKABLE void open(const QUrl &link)
    {
        const QString file = link.toLocalFile();
        const QUrl url = link.isLocalFile() && isProgram(file) ? QUrl::fromLocalFile(QFileInfo(file).path()) : link;
        const QString opener = QStandardPaths::findExecutable("xdg-open");
        if (opener.isEmpty()) {
            if (!QDesktopServices::openUrl(url)) // from here that is Qt's own, which knows some browsers
                tellUnopened(url);
            return;
        }
        auto process = new QProcess; // without an owner: the browser may outlive this program
        letOutlive(*process);
        // A browser that wasn't open yet may end with it, much later and with any code.
        connect(process, &QProcess::finished, this, [process, url, start = QDeadlineTimer(30'000)](int code) {
            process->deleteLater();
            if (code != 0 && !start.hasExpired())
                tellUnopened(url);
        });
        process->start(opener, {QString::fromLatin1(url.toEncoded())});
    }

private:
    static constexpr const char *Schemes[] = {"file", "http", "https", "mailto"};
};

void letOutlive(QProcess &program)
{
    program.setChildProcessModifier([] {
        setsid();
        close_range(3, ~0U, CLOSE_RANGE_CLOEXEC); // the database engine's files would stay open and locked as long as a browser runs
    });
    program.setProcessChannelMode(QProcess::ForwardedChannels);
    program.setStandardInputFile(QProcess::nullDevice());
}

void watchLinks(QObject *owner)
{
    new Links(owner);
}

} // namespace platform

#include "Links.moc"
