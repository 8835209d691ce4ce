// The text of pages after their scripts ran, by the program that does so.
#include "WebServer.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QCoreApplication>
#include <QFile>
#include <QProcess>
#include <QTemporaryDir>
#include <future>
#include <gmock/gmock.h>

namespace {

// Two bytes for each UTF-16 unit in the machine's own byte order, with no byte order mark; grab
// reads the output back the same way. The bytes are copied, so a temporary text may be passed.
QByteArray utf16(const QString &text)
{
    return QByteArray(reinterpret_cast<const char *>(text.utf16()), text.size() * 2);
}

// None: no file was written.
std::optional<QString> grab(const QStringList &arguments)
{
    // The folder is removed on return, so the output has to be read before that.
    const QTemporaryDir folder;
    const QString output = folder.filePath("Grabbed Text");
    QProcess program;
    program.setProcessChannelMode(QProcess::ForwardedErrorChannel); // it tells what went wrong
    program.start(QCoreApplication::applicationDirPath() + "/Pagegrab", arguments + QStringList("-output=" + output));
    EXPECT_TRUE(program.waitForFinished(100'000)); // a browser takes its time to start, and much of it on a busy machine
    // A page that gives no text still ends with 0; only the missing file tells it apart.
    EXPECT_EQ(program.exitCode(), 0);
    if (!QFile::exists(output))
        return {};
    const QByteArray bytes = platform::readFile(output);
    return QString(reinterpret_cast<const QChar *>(bytes.constData()), bytes.size() / 2);
}

} // namespace

TEST(Pagegrab, GivesTheTextThatScriptsWriteInTime)
{
    WebServer server;
    // "Old" doesn't match the mask "Größe \d+", so the program has to wait about 300 ms for the
    // script to replace it.
    server.set("/Page", {.lines = {"Content-Type: text/html; charset=utf-8"},
                         .body = "<p id=a>Old</p><script>setTimeout(() => a.innerText = 'Größe 12', 300)</script>"});
    // The loop blocks the page after 100 ms, so the program must end by its own timeout, without
    // help from the page.
    server.set("/busy", {.lines = {"Content-Type: text/html"}, .body = "<p>Text<script>setTimeout(() => { for (;;); }, 100)</script>"});
    server.set("/Map", {.lines = {"Content-Type: text/html"},
                        .body = "<p id=a></p><script>if (document.createElement('canvas').getContext('webgl')) a.innerText = 'Shown'</script>"});
    // The server plays the proxy here: it answers for a foreign address, and with 407 until the
    // log-in arrives.
    server.serve("http://b.test/", [](const WebRequest &request) {
        if (request.value("Proxy-Authorization") == "Basic " + QByteArray("me:secret").toBase64())
            return WebAnswer{.lines = {"Content-Type: text/html"}, .body = "Through"};
        return WebAnswer{.status = 407, .lines = {"Proxy-Authenticate: Basic realm=\"P\""}};
    });
    // Set before any thread or program starts, since the programs inherit the environment as it is
    // when they are started.
    qputenv("PROXY_LOGIN", "me:secret");
    const QString input = platform::programFolder() + "/Input";
    // The script writes the path of its page, so "/Dir/Page" in the result shows that the file was
    // loaded under the given address.
    platform::writeFile(input, utf16("<p>Grüße von <script>document.write(location.pathname)</script></p>"));
    // An empty expected value means that no output file may appear. "-URL" and "-url" are both
    // used, so option names have to work in either case.
    const struct { const char *what; QStringList arguments; std::optional<QString> expected; } cases[] = {
        {"a text that comes later", {"-URL=" + server.url("/Page"), "-mask=Größe \\d+", "-timeout=60"}, "Größe 12"},
        {"a given page under its address", {"-url=http://a.test/Dir/Page", "-input=" + input, "-timeout=60"}, "Grüße von /Dir/Page"},
        {"a script without end", {"-url=" + server.url("/busy"), "-mask=never", "-timeout=1"}, {}},
        {"a proxy that asks for a log-in", {"-url=http://b.test/", "-proxy=" + server.address(), "-mask=T", "-timeout=60"}, "Through"},
        {"a page with maps", {"-url=" + server.url("/Map"), "-mask=\\w", "-timeout=60"}, "Shown"},
        {"a file", {"-url=file:///etc/passwd", "-timeout=10"}, {}},
    };
    std::vector<std::future<std::optional<QString>>> texts;
    // The programs run side by side, so their start-up times don't add up; async copies the
    // arguments for its thread.
    for (const auto &c : cases)
        texts.push_back(std::async(std::launch::async, grab, c.arguments));
    // Each get waits for its own program, and the order of the futures is that of the cases.
    for (size_t i = 0; i < texts.size(); ++i)
        EXPECT_EQ(texts[i].get(), cases[i].expected) << cases[i].what;
}
