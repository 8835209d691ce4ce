// The text of pages after their scripts ran, by the program that does so.
#include "WebServer.h"
#include "platform/Application.h"
#include "platform/Files.h"
#include "print.h"
#include <QCoreApplication>
#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <gmock/gmock.h>

namespace {

QByteArray utf16(const QString &text)
{
    return QByteArray(reinterpret_cast<const char *>(text.utf16()), text.size() * 2);
}

// None: no file was written.
std::optional<QString> grab(QStringList arguments)
{
    const QString output = platform::programFolder() + "/Grabbed Text";
    QFile::remove(output);
    QProcess program;
    program.start(QCoreApplication::applicationDirPath() + "/Pagegrab", arguments << "-output=" + output);
    EXPECT_TRUE(program.waitForFinished());
    EXPECT_EQ(program.exitCode(), 0);
    if (!QFile::exists(output))
        return {};
    const QByteArray bytes = platform::readFile(output);
    return QString(reinterpret_cast<const QChar *>(bytes.constData()), bytes.size() / 2);
}

} // namespace

TEST(Pagegrab, WaitsForTheTextThatScriptsWrite)
{
    WebServer server;
    server.set("/Page", {.lines = {"Content-Type: text/html; charset=utf-8"},
                         .body = "<p id=a>Old</p><script>setTimeout(() => a.innerText = 'Größe 12', 300)</script>"});
    EXPECT_EQ(grab({"-URL=" + server.url("/Page"), "-mask=Größe \\d+", "-timeout=60"}), "Größe 12");
}

TEST(Pagegrab, ShowsAGivenPageUnderItsAddress)
{
    const QString input = platform::programFolder() + "/Input";
    platform::writeFile(input, utf16("<p>Grüße von <script>document.write(location.pathname)</script></p>"));
    EXPECT_EQ(grab({"-url=http://a.test/Dir/Page", "-input=" + input, "-timeout=60"}), "Grüße von /Dir/Page");
}

TEST(Pagegrab, GivesUpInTime)
{
    WebServer server;
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<p>Text<script>setTimeout(() => { for (;;); }, 100)</script>"});
    QElapsedTimer timer;
    timer.start();
    EXPECT_EQ(grab({"-url=" + server.url("/"), "-mask=never", "-timeout=1"}), std::nullopt);
    EXPECT_LT(timer.elapsed(), 10'000);
    EXPECT_EQ(grab({"-url=file:///etc/passwd", "-timeout=10"}), std::nullopt);
}
