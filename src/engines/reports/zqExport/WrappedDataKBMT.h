#pragma once
// Memory tables and their files (.qmt).
#include "platform/objects/Exception.h"
#include <QDateTime>
#include <QVariant>
#include <functional>

namespace zqExport {

// Values are integers, numbers, Booleans, texts, bytes, date-times or Null.
struct MemoryTable
{
    QStringList fields;
    QList<QVariantList> rows;

    int indexOf(QStringView field) const; // without regard to letter case; -1: none
    QVariant value(int row, QStringView field) const;
};

struct TableHeader
{
    quint16 version = 0; // of the file: 0x0200, 0 when there is nothing but the table
    quint16 dataVersion = 0;
    QDateTime timeStamp;
    quint16 blockVersion = 0;
    QByteArray block; // whatever the writer wants to keep with the table
};

class EDataCRCError : public Exception
{
    using Exception::Exception;
};

QByteArray SavePacketKBMT(const MemoryTable &table, const TableHeader &header = {}); // what its file holds
quint32 CalcCRC32forKBMT(const MemoryTable &table);                                   // tells whether it has changed
void KBMTSaveToFileEx(const QString &fileName, const MemoryTable &table, const TableHeader &header = {});

enum Definitions { OwnFields, StoredFields }; // fill the table's own fields, or take those of the file
// False when it is no such file, or `wanted` says no; the table then stays as it was, as when this throws.
bool KBMTLoadFromFileEx(const QString &fileName, MemoryTable &table, Definitions definitions = StoredFields,
                        const std::function<bool(const TableHeader &)> &wanted = {});
bool LoadKBMT(const QByteArray &packet, MemoryTable &table, Definitions definitions = StoredFields,
              const std::function<bool(const TableHeader &)> &wanted = {});

} // namespace zqExport
