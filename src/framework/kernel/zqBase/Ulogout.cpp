/*
 * Appends an XML element for each reported exception to a log and puts long logs aside. Registered
 * callbacks sit in one map by number, and each report calls them in the order of their
 * registration.
 */
#include "zqBase/Ulogout.h"
#include "platform/objects/Exception.h"
#include "platform/system/Application.h"
#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QMap>

namespace zqBase {

static QMap<int, ExternalInfo> &infos()
{
    static QMap<int, ExternalInfo> all;
    return all;
}

int RegisterExternalInfo(ExternalInfo info)
{
    static int last = 0;
    infos().insert(++last, std::move(info));
    return last;
}

void UnregisterExternalInfo(int id)
{
    infos().remove(id);
}

QString ExceptionLogFile()
{
    return platform::programFolder() + "/LOG/exceptions.log";
}

void RotateLog()
{
    const QString log = ExceptionLogFile();
    // A missing log has size 0 and is left alone like a short one.
    if (platform::hasSwitch("logex") || QFile(log).size() <= 1024 * 1024)
        return;
    // QFile::rename() doesn't overwrite, so the oldest goes first and the rest follow from the
    // back.
    QFile::remove(log + ".3");
    for (const auto &[from, to] : {std::pair(".2", ".3"), {".1", ".2"}, {"", ".1"}})
        QFile::rename(log + from, log + to);
}

void CreateReport(const QString &text)
{
    QString report = QStringLiteral("<Exception Time=\"%1\">\r\n  <Text>%2</Text>\r\n")
                         .arg(QDateTime::currentDateTime().toString(Qt::ISODate), text.toHtmlEscaped());
    for (const auto &info : infos()) {
        // A callback that throws leaves its error as an XML comment, and the others still report.
        try {
            report += info() + "\r\n";
        } catch (...) {
            report += "  <!-- " + platform::currentExceptionText().toHtmlEscaped() + " -->\r\n";
        }
    }
    report += "</Exception>\r\n";
    QDir().mkpath(platform::programFolder() + "/LOG");
    QFile file(ExceptionLogFile());
    if (file.open(QIODevice::Append))
        file.write(report.toUtf8());
}

} // namespace zqBase
