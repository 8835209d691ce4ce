/*
 * Turns numbers, texts and IDs into bytes and back, and keeps stacks of fixed-size records in
 * files that survive a process being killed in the middle of a change. Reading a stack first
 * settles what an interrupted change has left, and both Append() and RemoveLast() read before they
 * write the whole stack anew. The list functions at the end build on the history, whose record
 * holds only the ID of a backed-up text.
 */
#include "Patchservice/Records.h"
#include "Patchservice/RetryFiles.h"
#include "Patchservice/UCommonUnit.h"
#include "zqUtils/CommaText.h"

namespace Patchservice {

// 16 bytes for the id, 4 for the code and 16 for the DataID.
constexpr qsizetype recordSize = 36;

TWriter &TWriter::operator<<(const QByteArray &data)
{
    (*this << quint32(data.size())).bytes += data;
    return *this;
}

TWriter &TWriter::operator<<(const Guid &id)
{
    // The first three parts are stored little-endian and the last eight bytes in reading order,
    // the usual layout of a GUID. A high half of 0x0011223344556677 becomes 33 22 11 00 55 44 77
    // 66.
    return *this << quint32(id.high >> 32) << quint16(id.high >> 16) << quint16(id.high) << qbswap(id.low);
}

TWriter &TWriter::operator<<(const QList<Guid> &ids)
{
    *this << quint32(ids.size());
    for (const Guid &id : ids)
        *this << id;
    return *this;
}

QByteArray TReader::Take(qsizetype count)
{
    // Compares with what is left instead of adding to the position, so that a huge count from a
    // damaged record can't overflow.
    if (count > m_bytes.size() - m_position)
        RaiseUpdateError(tr("A record of the update is damaged."), EUpdateError::Damaged);
    return m_bytes.sliced(std::exchange(m_position, m_position + count), count);
}

TReader &TReader::operator>>(QByteArray &data)
{
    quint32 size;
    *this >> size;
    data = Take(size);
    return *this;
}

TReader &TReader::operator>>(QString &text)
{
    QByteArray data;
    *this >> data;
    text = QString::fromUtf8(data);
    return *this;
}

TReader &TReader::operator>>(Guid &id)
{
    quint32 first;
    quint16 second, third;
    *this >> first >> second >> third >> id.low;
    id.high = quint64(first) << 32 | quint64(second) << 16 | third;
    id.low = qbswap(id.low);
    return *this;
}

TReader &TReader::operator>>(QList<Guid> &ids)
{
    quint32 count;
    // Appends to what the list already holds. A count that is too high ends in the exception of
    // Take().
    for (*this >> count; count; --count)
        *this >> ids.emplace_back();
    return *this;
}

QByteArray TRecordFile::read() const
{
    // A copy means that a change was cut short, and the main file may be missing or half written.
    // The old state wins: a copy with contents moves back, and an empty one says that there was no
    // file before.
    if (const auto copy = FindFile(m_copy)) {
        RetryDeleteFile(m_name);
        if (copy->size)
            RetryMoveFile(m_copy, m_name);
        else
            RetryDeleteFile(m_copy);
    }
    const QByteArray records = FindFile(m_name) ? TFile(m_name, TFile::Read).ReadRest() : QByteArray();
    if (records.size() % recordSize)
        RaiseUpdateError(tr("The file '%1' is damaged.").arg(m_name), EUpdateError::Damaged);
    return records;
}

void TRecordFile::write(const QByteArray &records) const
{
    // Needs read() to have run before, since Create fails on a copy that is still there.
    if (FindFile(m_name))
        RetryMoveFile(m_name, m_copy);
    else
        TFile(m_copy, TFile::Create).Commit();
    if (!records.isEmpty()) {
        TFile file(m_name, TFile::Create);
        file.Write(records);
        file.Commit();
    }
    // From here on the new state counts.
    RetryDeleteFile(m_copy);
}

std::optional<TransactionRecord> TRecordFile::Last() const
{
    const QByteArray records = read();
    if (records.isEmpty())
        return {};
    TransactionRecord record;
    TReader(records.last(recordSize)) >> record.id >> record.code >> record.DataID;
    return record;
}

void TRecordFile::Append(const TransactionRecord &record) const
{
    write((TWriter{read()} << record.id << record.code << record.DataID).bytes);
}

void TRecordFile::RemoveLast() const
{
    if (const QByteArray records = read(); !records.isEmpty())
        write(records.chopped(recordSize));
}

void TRecordFile::Clear() const
{
    // The copy goes last: without it, a half-written main file would pass for the stack.
    RetryDeleteFile(m_name);
    RetryDeleteFile(m_copy);
}

QStringList LoadList(const Guid &group)
{
    const auto last = Service<IUHistory>()->Get(group);
    return last ? zqUtils::SplitCommaText(Service<IUBackup>()->RestoreString(last->DataID)) : QStringList();
}

void SaveList(const Guid &group, const QStringList &list)
{
    // Puts a new record on top; older lists of the group stay below it.
    Service<IUHistory>()->Put(group, 0, Service<IUBackup>()->BackupString(zqUtils::CommaText(list)));
}

} // namespace Patchservice
