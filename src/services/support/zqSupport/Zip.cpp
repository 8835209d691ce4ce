/*
 * Packs files into one zip archive with libzip, replacing an archive already at that path. Adding
 * a file only registers it; the contents are read when zip_close writes the archive, so the files
 * must stay in place until then.
 */
#include "zqSupport/Zip.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QFileInfo>
#include <zip.h>

namespace zqSupport {

QString CreateZip(const QString &archive, const QStringList &files)
{
    std::unique_ptr<zip_t, decltype(&zip_discard)> zip(zip_open(QFile::encodeName(archive).constData(), ZIP_CREATE | ZIP_TRUNCATE, nullptr), zip_discard);
    const auto failure = [&] {
        return Exception(tr("Unable to build the error log archive and attach it to the report. Try again later. If the error persists, send "
                            "the error log to Sorvane Support with the help of your regular email program.")
                         + u' ' + (zip ? QString::fromUtf8(zip_strerror(zip.get())) : tr("Can not create file: ") + archive));
    };
    if (!zip)
        throw failure();
    QStringList names;
    for (const QString &file : files) {
        QString name = QFileInfo(file).fileName();
        // Three files called a.txt are stored as a.txt, 2_a.txt and 3_a.txt.
        for (int number = 2; names.contains(name); ++number)
            name = QString::number(number) + u'_' + QFileInfo(file).fileName();
        names += name;
        zip_source_t *const source = zip_source_file(zip.get(), QFile::encodeName(file).constData(), 0, 0);
        if (!source || zip_file_add(zip.get(), name.toUtf8().constData(), source, ZIP_FL_ENC_UTF_8) < 0) {
            // The archive owns a source only once adding it has succeeded; until then it must be
            // freed here. Null is allowed.
            zip_source_free(source);
            throw failure();
        }
    }
    if (zip_close(zip.get()) < 0)
        throw failure();
    zip.release(); // closing has freed it
    return archive;
}

} // namespace zqSupport
