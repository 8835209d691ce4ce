// Reading result pages of 300 KB with the rules that ship: the sample pages of all engines, blown up with the scripts and boxes
// that such pages are full of. Prints the median and the slowest of 50 rounds, in milliseconds; a page should take less than 10.
#include "JXSEJobCmn/KBWork.h"
#include "JXSEPars/Rules.h"
#include "platform/system/Application.h"
#include <QCoreApplication>
#include <QDir>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <cstdio>

static QString readFile(const QString &name)
{
    QFile file(name);
    return file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()) : QString();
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

int main(int count, char **arguments)
{
    QTemporaryDir home;
    qputenv("SORVANE_HOME", home.path().toUtf8());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    platform::Application application(count, arguments);
    JXSEJobCmn::TJXSEKBWork engines;
    const QDir folder(QCoreApplication::applicationDirPath() + "/../fixtures/query_tests/engines");
    for (const QString &name : folder.entryList({"*.html"})) {
        QString html = readFile(folder.filePath(name));
        const QStringList asked = readFile(folder.filePath(name).replace(".html", ".txt")).section('\n', 0, 0).split(' ');
        const JXSEPars::TSERules rules(engines.GetRules(asked[0].toInt(), asked[1].toInt(), 0).value_or(""));
        const QString boxes = filler((300'000 - html.size()) / 2);
        const qsizetype body = html.indexOf("<body");
        html.insert(body < 0 ? 0 : html.indexOf('>', body) + 1, boxes);
        html += boxes;
        std::vector<qint64> times(50);
        for (qint64 &time : times) {
            QElapsedTimer clock;
            clock.start();
            rules.parse(html, {.phrase = "x", .location = asked.value(2)}, "https://search.test/");
            time = clock.nsecsElapsed();
        }
        std::ranges::sort(times);
        std::printf("%-26s %6.2f %6.2f\n", qPrintable(name), double(times[25]) / 1e6, double(times.back()) / 1e6);
    }
}
