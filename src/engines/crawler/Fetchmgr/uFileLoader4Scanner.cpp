// A site's copy in a local folder, answered as a server would.
#include "Crawlcommon/MasksAdv.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Crawlobjects/uCommonObjs.h"
#include "Fetchmgr/Loaders.h"
#include "platform/network/Urls.h"
#include "platform/objects/Exception.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include <QDir>
#include <QMimeDatabase>
#include <QStringBuilder>
#include <QUrl>

namespace Fetchmgr {

namespace {

// Pages, style sheets and scripts are known by the links that lead to them.
const QHash<QString, QByteArray> &contentTypes()
{
    static const QHash<QString, QByteArray> types{
        {"gif", "image/gif"}, {"jpg", "image/jpeg"}, {"jpeg", "image/jpeg"}, {"png", "image/png"}, {"zip", "application/zip"},
        {"exe", "application/octet-stream"}, {"swf", "application/x-shockwave-flash"}, {"doc", "application/msword"},
        {"rtf", "application/rtf"}, {"pdf", "application/pdf"}, {"wmv", "video/x-ms-wmv"}, {"ps", "application/postscript"},
        {"xls", "application/vnd.ms-excel"}, {"hlp", "application/winhlp"}, {"dvi", "application/x-dvi"}, {"gtar", "application/x-gtar"},
        {"gz", "application/x-gzip"}, {"js", "application/x-javascript"}, {"latex", "application/x-latex"}, {"mdb", "application/x-msaccess"},
        {"wmf", "application/x-msmetafile"}, {"wri", "application/x-mswrite"}, {"tar", "application/x-tar"}, {"tcl", "application/x-tcl"},
        {"tex", "application/x-tex"}, {"mid", "audio/mid"}, {"au", "audio/basic"}, {"snd", "audio/basic"}, {"rmi", "audio/mid"},
        {"mp3", "audio/mpeg"}, {"ra", "audio/x-pn-realaudio"}, {"ram", "audio/x-pn-realaudio"}, {"wav", "audio/x-wav"}, {"bmp", "image/bmp"},
        {"jpe", "image/jpeg"}, {"ico", "image/x-icon"}, {"mht", "message/rfc822"}, {"mhtml", "message/rfc822"}, {"nws", "message/rfc822"},
        {"css", "text/css"}, {"stm", "text/html"}, {"txt", "text/plain"}, {"mp2", "video/mpeg"}, {"mpa", "video/mpeg"}, {"mpe", "video/mpeg"},
        {"mpeg", "video/mpeg"}, {"mpg", "video/mpeg"}, {"mov", "video/quicktime"}, {"qt", "video/quicktime"}, {"avi", "video/x-msvideo"},
        {"vrml", "x-world/x-vrml"}, {"wrl", "x-world/x-vrml"}, {"xml", "text/xml"}, {"rpm", "application/x-redhat-package-manager"},
        {"deb", "application/x-debian-package"}, {"svg", "image/svg+xml"}, {"csv", "text/csv"}, {"ics", "text/calendar"},
        {"vcf", "text/vcard"}, {"json", "application/json"}};
    return types;
}

QByteArray typeByName(const TLoadOptions &options, const QFileInfo &file)
{
    for (const QString &line : options.contentTypes) {
        if (Crawlcommon::MatchesMaskAdvanced(file.fileName(), line.section(u'=', 0, 0), false))
            return line.section(u'=', 1).toLatin1();
    }
    if (!options.contentTypes.isEmpty())
        return {};
    if (const QByteArray usual = contentTypes().value(file.suffix().toLower()); !usual.isNull())
        return usual;
    const QMimeType type = QMimeDatabase().mimeTypeForFile(file.fileName(), QMimeDatabase::MatchExtension);
    return type.isDefault() || type.inherits("text/plain") ? QByteArray() : type.name().toLatin1(); // a program's text may give a page
}

QByteArray contentType(const TLoadRequest &request, const TLoadOptions &options, const QFileInfo &file)
{
    const auto any = [&](const auto &question) { return std::any_of(request.handlers.begin(), request.handlers.end(), question); };
    const auto isLinkedFrom = [&](const char *sources) {
        return any([&](const auto &handler) { return handler->OnIsContTypeApplicable(request, QString::fromLatin1(sources)); });
    };
    if (isLinkedFrom("LINK.STYLESHEET"))
        return "text/css";
    if (any([&](const auto &handler) { return handler->OnIsWebPage(request); }))
        return "text/html";
    if (isLinkedFrom("SCRIPT.SRC/SCRIPT.NOMODULE"))
        return "application/x-javascript";
    if (const QByteArray known = typeByName(options, file); !known.isNull())
        return known;
    const char *pages = "/A.HREF/IMG.LONGDESC/BLOCKQUOTE.CITE/INS.CITE/DEL.CITE/FRAME.SRC/FRAME.LONGDESC/IFRAME.SRC/IFRAME.LONGDESC/LAYER.SRC"
                        "/ILAYER.SRC/";
    return isLinkedFrom(pages) ? "text/html" : QByteArray();
}

void serveFile(const QFileInfo &file, const QByteArray &type, TLoadResult &result)
{
    if (!file.isReadable() && !QFile(file.filePath()).open(QIODevice::ReadOnly)) { // some shares don't tell rights that the user has
        result.head.lines = {"HTTP/1.0 403 Forbidden"};
        return;
    }
    result.head.lines = {"HTTP/1.0 200 OK"};
    if (!type.isNull())
        result.head.lines += "Content-type: " + type;
    if (type == "text/html" || type == "text/css" || type == "application/x-javascript")
        result.body = platform::readFile(file.filePath());
    result.head.lines += "Content-Length: " + QByteArray::number(file.size());
    result.head.lines += "Last-Modified: " + platform::httpDate(file.lastModified());
}

void serveFolder(const QDir &folder, const QByteArray &startType, const TLoadOptions &options, TLoadResult &result)
{
    if (const QString index = Crawlobjects::IndexPageIn(folder.path(), options.startFile); !index.isEmpty())
        return serveFile(QFileInfo(index), startType, result);
    if (!options.browseDirs) {
        result.head.lines = {"HTTP/1.0 403 Forbidden"};
        return;
    }
    QString page = u"<html><head><base href=\"" % result.location.toHtmlEscaped() % u"\"></head><body>";
    for (const QString &name : folder.entryList(QDir::AllEntries | QDir::NoDotAndDotDot))
        page += u"<a href=\"./" % QString::fromLatin1(QUrl::toPercentEncoding(name)) % u"\">" % name.toHtmlEscaped() % u"</a>";
    result.head.lines = {"HTTP/1.0 200 OK", "Content-type: text/html; charset=utf-8"};
    result.body = (page % u"</body></html>").toUtf8();
}

// Links in the pages lead anywhere; only what lies in the site's folder is opened.
bool isInside(const QFileInfo &file, const QString &folder)
{
    const QString root = QFileInfo(folder).canonicalFilePath(), path = file.canonicalFilePath();
    return folder.isEmpty() || path == root || (!root.isEmpty() && path.startsWith(root.endsWith(u'/') ? root : root % u'/'));
}

TLoadResult serve(const QString &url, const QString &path, const QByteArray &type, const TLoadOptions &options)
{
    TLoadResult result{.state = rsAnswered, .location = url, .time = QDateTime::currentDateTimeUtc()};
    const QFileInfo file(Crawlobjects::ServedFile(path, options.startFile));
    const QString folder = options.startDir.isEmpty() && !options.homePage.isEmpty() ? QFileInfo(options.homePage).path() : options.startDir;
    if (path.contains(QChar()) || !file.exists()) {
        if (!folder.isEmpty() && !QFileInfo::exists(folder)) // its disk has been pulled out: that says nothing of the page
            throw Exception(platform::noAnswer(folder));
        result.head.lines = {"HTTP/1.0 404 Not Found"};
    } else if (!isInside(file, folder)) {
        result.head.lines = {"HTTP/1.0 403 Forbidden"};
    } else if (file.isFile()) {
        serveFile(file, file.filePath() == path ? type : "text/html", result);
    } else if (path.endsWith(u'/')) {
        serveFolder(QDir(path), type, options, result);
    } else {
        result.location += u'/';
        result.head.lines = {"HTTP/1.0 301 Moved Permanently", "Location: " + result.location.toUtf8()};
    }
    result.code = result.head.status();
    result.text = QString::fromLatin1(result.head.lines[0].sliced(13));
    return result;
}

} // namespace

TLoadResult LoadFile(const TLoadRequest &request, const TLoadOptions &options)
{
    const auto parts = platform::splitUrl(request.url);
    const bool isAddress = parts && parts->scheme.startsWith(u"http", Qt::CaseInsensitive);
    QString path = isAddress ? Crawlobjects::URL2File(request.url.first(request.url.size() - parts->extra.size()), options.initialUrl, options.homePage)
                             : parts ? QUrl::fromPercentEncoding(parts->path.toUtf8()) : QString();
    for (const auto &handler : request.handlers)
        handler->OnGetFileNameFromURL(request, path);
    const QByteArray type = contentType(request, options, QFileInfo(path.endsWith(u'/') ? path + options.startFile : path));
    return platform::readFrom(QFileInfo(path).path(), [=, url = request.url] { return serve(url, path, type, options); });
}

} // namespace Fetchmgr
