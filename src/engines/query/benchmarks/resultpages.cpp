// Holds the rules of data/engines against result pages.
//
//     resultpages read ENGINE PAGE   the addresses of the natural results, or "refused"; exit code 1 when the page isn't understood
//     resultpages show ENGINE PAGE   all that is read from it
//     resultpages time ENGINE PAGE   median and slowest of 50 rounds, in milliseconds; a page of 1 MB should take less than 50
//     resultpages                    the same for the sample pages of all engines, blown up to 300 KB with the scripts and boxes that
//                                    such pages are full of; each should take less than 10
//
// ENGINE is the name of a file in data/engines without its ending; it is read as it is now, without a build. A phrase behind the page
// turns on the checks that need it.
#include "JXSEJobCmn/KBWork.h"
#include "JXSEPars/Description.h"
#include "JXSEPars/Rules.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqUTF/EncodingHTML.h"
#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QStringDecoder>
#include <QTemporaryDir>
#include <cstdio>

using namespace JXSEPars;

// Browsers save pages in UTF-8, whatever these declare.
static QString readText(const QString &name)
{
    const QByteArray bytes = platform::readFile(name);
    QStringDecoder utf8(QStringDecoder::Utf8);
    if (const QString text = utf8(bytes); !utf8.hasError())
        return text;
    zqUTF::THtmlEncoding encoding(65001);
    encoding.HtmlPageToUnicode(bytes, 0);
    return encoding.GetUnicodeData();
}

static void print(const QString &line)
{
    std::puts(line.toUtf8().constData());
}

static QString filler(qsizetype size)
{
    QString text;
    for (int i = 0; text.size() < size; ++i) {
        text += QStringLiteral("<div class=\"box b%1\" data-id=\"%1\"><span class=\"sum\">About 12 things</span><a class=\"more\" "
                               "href=\"https://box.test/%1?a=1&amp;b=2\"><img src=\"data:image/gif;base64,R0lG\"></a></div>\n"
                               "<script nonce=\"x\">(function(){var m={'id%1':['a','<b>',3,null]};window.load(m);})();</script>\n").arg(i);
    }
    return text;
}

static void printTime(const QString &name, const TSERules &rules, const QString &html, const QString &phrase = {})
{
    std::vector<qint64> times(50);
    for (qint64 &time : times) {
        QElapsedTimer clock;
        clock.start();
        rules.parse(html, {.phrase = phrase}, "https://search.test/");
        time = clock.nsecsElapsed();
    }
    std::ranges::sort(times);
    std::printf("%-26s %6.2f %6.2f\n", qPrintable(name), double(times[25]) / 1e6, double(times.back()) / 1e6);
}

static void timeSamples()
{
    JXSEJobCmn::TJXSEKBWork engines;
    const QDir folder(QCoreApplication::applicationDirPath() + "/../fixtures/query_tests/engines");
    for (const QString &name : folder.entryList({"*.html"})) {
        QString html = readText(folder.filePath(name));
        const QStringList asked = readText(folder.filePath(name).replace(".html", ".txt")).section('\n', 0, 0).split(' ');
        const QString boxes = filler((300'000 - html.size()) / 2);
        const qsizetype body = html.indexOf("<body");
        html.insert(body < 0 ? 0 : html.indexOf('>', body) + 1, boxes);
        printTime(name, TSERules(engines.GetRules(asked[0].toInt(), asked[1].toInt(), 0).value_or("")), html + boxes);
    }
}

static void show(const TSEPage &page)
{
    print("total " + (page.data.Total || page.data.Results.isEmpty() ? QString::number(page.data.Total) : "unknown"));
    print(page.next ? "next " + page.nextPage.url + ' ' + QString::fromUtf8(page.nextPage.post) : QString("last page"));
    for (const JXSEJobCmn::TSEResult &result : page.data.Results) {
        const QString address = result.Url.isEmpty() ? "(hidden)" : result.SiteOnly ? result.Url + " (site only)" : result.Url;
        print(QString("%1 %2\n    %3\n    %4").arg(QChar(result.Kind), address, result.Title, result.Text));
    }
}

static void readPage(const QString &command, const QString &engine, const QString &fileName, const QString &phrase)
{
    const Description description = readDescription(QCoreApplication::applicationDirPath() + "/../engines/" + engine + ".txt");
    const TSERules rules(description.rulesOf(description.engines.first(), "-1659"));
    const QString html = readText(fileName);
    if (command == "time")
        return printTime(QFileInfo(fileName).fileName(), rules, html, phrase);
    const TSEPage page = rules.parse(html, {.phrase = phrase}, rules.request({}).url);
    if (page.refused)
        return print("refused");
    if (command == "show")
        return show(page);
    for (const JXSEJobCmn::TSEResult &result : page.data.Results) {
        if (result.Kind == 'n')
            print(result.Url);
    }
}

int main(int count, char **given)
{
    QTemporaryDir home;
    qputenv("SORVANE_HOME", home.path().toUtf8());
    platform::Application application(count, given, platform::Application::Console);
    const QStringList arguments = QCoreApplication::arguments().sliced(1);
    try {
        if (arguments.isEmpty())
            timeSamples();
        else if ((arguments.size() == 3 || arguments.size() == 4) && QStringList{"read", "show", "time"}.contains(arguments[0]))
            readPage(arguments[0], arguments[1], arguments[2], arguments.value(3));
        else
            throw Exception("Usage: resultpages [read|show|time ENGINE PAGE [PHRASE]]");
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
