#pragma once
// Backups of older versions, which begin with "KTB VFM". Their texts are scrambled with `OldKey` of section `Backup` in
// BIN/edition.ini.
#include "platform/objects/Exception.h"
#include <QDateTime>
#include <QFile>
#include <optional>

namespace Vaultcommon {

bool IsOldBackupFile(const QString &fileName);
QString FromOldText(const QByteArray &bytes); // UTF-8 where it is that, else the Western code page

class OldBackup
{
public:
    struct Entry
    {
        QString name, itemType;
        bool encrypted;
        qint32 size, packedSize;
        quint32 crc;
        qint64 position; // of its data
    };

    explicit OldBackup(const QString &fileName); // reads the header
    int dbRevision = 0, revision = 0;
    QDateTime created;
    QString revisionName, comment;

    std::optional<Entry> next();
    // Throws jxFactory::EDamagedData for data that can't be decoded, as after a wrong password.
    void UnpackOldBlock(const Entry &entry, const QString &password, QIODevice &target);

private:
    void skip(qint64 length);
    QString text(qint32 length);

    QFile m_file;
    QByteArray m_key;
    qint64 m_next = 0;
};

} // namespace Vaultcommon
