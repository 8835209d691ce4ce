#pragma once
// What an installation stores: little-endian and without padding; texts in UTF-8 and lists after their length.
#include "platform/objects/Interface.h"
#include <QtEndian>
#include <optional>

namespace Patchservice {

template<class T>
concept Number = std::is_integral_v<T> || std::is_enum_v<T>;

struct TWriter
{
    template<Number T>
    TWriter &operator<<(T number)
    {
        const auto stored = qToLittleEndian(quint64(number));
        bytes.append(reinterpret_cast<const char *>(&stored), sizeof(T));
        return *this;
    }
    TWriter &operator<<(const QByteArray &data);
    TWriter &operator<<(const QString &text) { return *this << text.toUtf8(); }
    TWriter &operator<<(const Guid &id);
    TWriter &operator<<(const QList<Guid> &ids);

    QByteArray bytes;
};

// Throws where the bytes end too early.
class TReader
{
public:
    explicit TReader(const QByteArray &bytes) : m_bytes(bytes) {}

    template<Number T>
    TReader &operator>>(T &number)
    {
        number = T(qFromLittleEndian<quint64>(Take(sizeof(T)).leftJustified(8, 0).constData()));
        return *this;
    }
    TReader &operator>>(QByteArray &data);
    TReader &operator>>(QString &text);
    TReader &operator>>(Guid &id);
    TReader &operator>>(QList<Guid> &ids);
    QByteArray Take(qsizetype count);

private:
    QByteArray m_bytes;
    qsizetype m_position = 0;
};

struct TransactionRecord
{
    Guid id;
    qint32 code = 0;
    Guid DataID;
};

// A stack of them; an empty one has no file. During a change the old file is NAME.bkp, and counts until that is deleted.
// The caller keeps others out.
class TRecordFile
{
public:
    explicit TRecordFile(const QString &name) : m_name(name), m_copy(name + ".bkp") {}

    std::optional<TransactionRecord> Last() const;
    void Append(const TransactionRecord &record) const;
    void RemoveLast() const;
    void Clear() const;

private:
    QByteArray read() const;
    void write(const QByteArray &records) const;

    const QString m_name, m_copy;
};

// A list of texts as the last record of a group of the history.
QStringList LoadList(const Guid &group);
void SaveList(const Guid &group, const QStringList &list);

} // namespace Patchservice
