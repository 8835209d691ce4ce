/*
 * Collects a page and its files in memory and writes them out in one step. AddFile() picks a free
 * name and returns the address that the page has to use; once Html is set, Save() writes either
 * the page with a folder beside it or a single MIME archive. The names given by AddFile() tie the
 * two together: they are file names in a folder and content IDs in an archive.
 */
#include "zqExport/ExportPage.h"
#include "platform/network/Mime.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Remember.h"
#include <QBuffer>
#include <QDateTime>
#include <QDir>
#include <QRandomGenerator>
#include <QUrl>

namespace zqExport {
namespace {

// The headers come without a final line break; it is added here, with the empty line that ends
// them.
void writePart(QIODevice &file, const QByteArray &headers, const QByteArray &data)
{
    file.write(headers + "\r\nContent-Transfer-Encoding: base64\r\n\r\n");
    platform::writeBase64(file, data);
}

} // namespace

TExportPage::TExportPage(Form form, const QString &fileName) : m_form(form), m_fileName(QFileInfo(fileName).absoluteFilePath()) {}

// Drops only the last suffix: Links.htm gives Links_files, and a.b.htm gives a.b_files.
QString TExportPage::folder() const
{
    return QFileInfo(m_fileName).completeBaseName() + QStringLiteral("_files");
}

QString TExportPage::AddFile(const QString &name, const QByteArray &data)
{
    // Turned round so that a path with backslashes also gives its last part as the name on systems
    // where a backslash is an ordinary character.
    const QFileInfo file(QString(name).replace(u'\\', u'/'));
    const QString suffix = file.suffix().isEmpty() ? QStringLiteral(".png") : u'.' + file.suffix();
    QString own = file.fileName();
    if (own.isEmpty() || std::any_of(own.begin(), own.end(), [](QChar c) { return c.unicode() > 0xFF || c < u' '; }))
        own = QStringLiteral("image") + suffix; // some systems couldn't open it
    else if (file.suffix().isEmpty())
        own += suffix;
    // Outside a folder the name goes into headers and addresses as it stands, so it is reduced to
    // plain characters: "my logo.png" becomes "myx20logo.png".
    if (m_form != Folder)
        own = QString::fromLatin1(QUrl::toPercentEncoding(own)).replace(u'%', u'x');
    // Ignores case, because Logo.png and logo.png would be one file on some file systems.
    const auto isTaken = [this](const QString &one) {
        const auto isSame = [&](const File &other) { return other.name.compare(one, Qt::CaseInsensitive) == 0; };
        return std::any_of(Files.begin(), Files.end(), isSame);
    };
    // A taken name is replaced by a number: the second logo.png becomes 00000001.png, and the
    // count goes on until a name is free.
    for (int number = 1; isTaken(own); ++number)
        own = QStringLiteral("%1").arg(number, 8, 10, QChar(u'0')) + suffix;
    Files.append({own, data});
    switch (m_form) {
    case Folder:
        // Only the address is encoded, the file keeps its plain name. The slash is exempt, as it
        // has to go on separating folder and file.
        return QString::fromLatin1(QUrl::toPercentEncoding(folder() + u'/' + own, "/"));
    case Archive:
        return QStringLiteral("cid:") + own;
    case Memory:
        break;
    }
    return own;
}

QStringList TExportPage::Save() const
{
    if (m_form == Archive) {
        saveArchive();
        return {m_fileName};
    }
    const QDir place = QFileInfo(m_fileName).dir();
    QStringList written, made{m_fileName};
    QList<File> replaced;
    // Must be noted before mkpath, so that a failure removes only a folder that was made here.
    const bool hadFolder = place.exists(folder());
    try {
        if (!place.mkpath(Files.isEmpty() ? QStringLiteral(".") : folder()))
            throw Exception(tr("Cannot make the folder %1").arg(place.filePath(folder())));
        for (const File &file : Files) {
            const QString path = place.filePath(folder() + u'/' + file.name);
            // The old content is read before it is overwritten, as the handler below can restore
            // it only from memory. Files that are new are listed apart and simply deleted.
            if (QFile::exists(path))
                replaced << File{path, platform::readFile(path)};
            else
                written << path;
            platform::writeFile(path, file.data);
            made << path;
        }
        // The page comes last, so a failure among its files leaves the old page untouched.
        platform::writeFile(m_fileName, Html);
    } catch (...) {
        for (const QString &path : written)
            QFile::remove(path);
        // Each restore is tried on its own, so that one that fails doesn't keep the others from
        // being put back.
        for (const File &old : std::as_const(replaced)) // the old page shows them
            platform::attempt([&] { platform::writeFile(old.name, old.data); });
        // rmdir takes only an empty folder, so whatever else has got in there stays.
        if (!hadFolder)
            QDir(place).rmdir(folder());
        throw;
    }
    return made;
}

void TExportPage::saveArchive() const
{
    QBuffer archive;
    archive.open(QIODevice::WriteOnly);
    // Base64 has no underscore, so a boundary that begins with "=_" can't turn up inside a part's
    // data.
    const QByteArray boundary = "=_" + QByteArray::number(QRandomGenerator::system()->generate64(), 16);
    const QByteArray next = "--" + boundary + "\r\n";
    archive.write("From: <Saved by Sorvane>\r\n"
                  "Date: " + QDateTime::currentDateTime().toString(Qt::RFC2822Date).toLatin1() + "\r\n"
                  "Subject: " + platform::mimeText(Subject) + "\r\n"
                  "MIME-Version: 1.0\r\nX-Mailer: Sorvane\r\n"
                  "Content-Type: multipart/related; type=\"text/html\";\r\n\tboundary=\"" + boundary + "\"\r\n\r\n");
    writePart(archive, next + "Content-Type: text/html; charset=\"utf-8\"", Html);
    for (const File &file : Files) {
        // The Content-ID must be the very name that AddFile gave after "cid:", or the page won't
        // find its picture.
        const QByteArray name = file.name.toLatin1();
        const QByteArray type = DocumentToContentType(file.name) + "; name=\"" + name + '"';
        writePart(archive, next + "Content-Type: " + type + "\r\nContent-ID: <" + name + '>', file.data);
    }
    archive.write("--" + boundary + "--\r\n");
    // Everything was built in the buffer first, so an error on the way there leaves the target as
    // it was.
    platform::writeFile(m_fileName, archive.data());
}

// Goes by the suffix alone, in either case; one that isn't listed counts as plain binary data.
QByteArray DocumentToContentType(const QString &fileName)
{
    static const QHash<QString, QByteArray> types{
        {"htm", "text/html"}, {"html", "text/html"}, {"gif", "image/gif"}, {"bmp", "image/bmp"}, {"jpg", "image/jpeg"},
        {"jpeg", "image/jpeg"},
        {"png", "image/png"}, {"svg", "image/svg+xml"}, {"css", "text/css"}, {"txt", "text/plain"}, {"js", "text/javascript"}};
    return types.value(QFileInfo(fileName).suffix().toLower(), "application/octet-stream");
}

} // namespace zqExport
