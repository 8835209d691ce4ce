#include "zqVaxoUtils/OwnFiles.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Remember.h"
#include "platform/system/Responds.h"
#include "zqxml/Xml.h"
#include <QMimeDatabase>
#include <QUrl>

namespace zqVaxoUtils {

// Below the copies lies the whole path, so that pages find their pictures there. A copy of another machine is known by the same rest.
static QString copyOf(const QString &file)
{
    const QString folder = "Reports/Own/";
    return platform::programFile(folder + QDir::cleanPath(QFileInfo(file).absoluteFilePath()).section(folder, -1));
}

static QString placeOf(const QString &file)
{
    const QString copy = copyOf(file);
    const bool responds = platform::responds(file, std::chrono::seconds(2));
    return responds && (QFileInfo::exists(file) || !QFileInfo(copy).isFile()) ? file : copy;
}

// Whoever has made the page would get any other file with the reports. Browsers show more kinds of pictures than Qt.
static bool isPicture(const QString &file)
{
    return QFileInfo(file).isFile() && QMimeDatabase().mimeTypeForFile(file, QMimeDatabase::MatchContent).name().startsWith("image/");
}

QList<TReportPicture> ReportPictures(const QString &html, const QDir &folder)
{
    QList<TReportPicture> pictures;
    const QUrl page = QUrl::fromLocalFile(folder.absoluteFilePath("page"));
    const auto document = zqxml::THtmlDocument::CreateFromMemory(html.toUtf8(), "utf-8");
    const auto images = document.GetRootNode().EvalExpression("//img[@src]");
    for (const zqxml::TXmlNode image : images ? images.GetAsNodeSet() : zqxml::TXmlNodeSet()) { // a lone comment has no root
        const QString source = image.GetAttrValue("src");
        const QString file = placeOf(page.resolved(QUrl(QString(source).replace(u'\\', u'/'))).toLocalFile());
        if (isPicture(file)) {
            KeepReportFile(file);
            pictures.append({source, file});
        }
    }
    return pictures;
}

bool IsReportText(const QString &file)
{
    static const QStringList endings{"html", "htm", "xhtml", "shtml", "txt"};
    return endings.contains(QFileInfo(file).suffix(), Qt::CaseInsensitive);
}

// The setting may come from anybody's backup: a key, or the passwords of another program, would go out with each report.
static bool isForReports(const QString &file)
{
    return IsReportText(file) || isPicture(file) || QMimeDatabase().mimeTypeForFile(file, QMimeDatabase::MatchExtension).name().startsWith("image/");
}

void KeepReportFile(const QString &file)
{
    const QFileInfo chosen(file), copy(copyOf(file));
    const bool isKept = copy.size() == chosen.size() && copy.lastModified() >= chosen.lastModified();
    if (!chosen.isFile() || isKept || copy == chosen || !isForReports(file))
        return;
    QDir().mkpath(copy.path());
    platform::attempt([&] { platform::writeFile(copy.filePath(), platform::readFile(file)); }); // the settings are saved without it, too
}

QString ReportFile(const QString &file)
{
    const QString place = placeOf(file);
    KeepReportFile(place); // earlier versions made no copy, and the file may have changed since
    return QFileInfo(place).isFile() && !isForReports(place) ? place + '/' : place; // names no file, and yet tells which
}

QString KeptPicture(const QString &file)
{
    const QString copy = copyOf(file);
    return isPicture(copy) ? copy : QString();
}

} // namespace zqVaxoUtils
