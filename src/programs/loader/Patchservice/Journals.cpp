// The transaction log and the history.
#include "Patchcommon/UpdateFolders.h"
#include "Patchservice/Records.h"
#include "Patchservice/UCommonUnit.h"
#include "platform/threads/Sync.h"
#include <mutex>

namespace Patchservice {
namespace {

// A check point is an ordinary record that carries the journal's own class ID and code 0. The same
// ID with another code is not one.
template<class I>
bool isCheckPoint(const TransactionRecord &record)
{
    return record.id == ClassOf<I> && record.code == 0;
}

class TUTransactionLog : public Object<IUTransactionLog>
{
public:
    void Put(const Guid &undoingClass, int code, const Guid &dataId) override
    {
        const Trace trace("UTransactionLog", "Put", undoingClass, code, dataId);
        // TRecordFile does no locking, and even its read() may rename or delete files, so the
        // whole change is made under the lock.
        const std::lock_guard lock(m_mutex);
        journal().Append({undoingClass, code, dataId});
    }

    void PutCheckPoint(const Guid &checkPointId) override
    {
        const Trace trace("UTransactionLog", "PutCheckPoint", checkPointId);
        // Put() takes the lock, so none is taken here.
        Put(ClassOf<IUTransactionLog>, 0, checkPointId);
    }

    Guid Rollback(bool onlyToCheckPoint) override
    {
        Trace trace("UTransactionLog", "Rollback", onlyToCheckPoint);
        const std::lock_guard lock(m_mutex);
        const TRecordFile file = journal();
        // With the records A, check point C, B and D, Rollback(true) undoes D and B and returns C,
        // which stays. Rollback(false) undoes D and B, drops C, undoes A and returns the default
        // Guid.
        while (const auto record = file.Last()) {
            if (!isCheckPoint<IUTransactionLog>(*record))
                undo(*record);
            else if (onlyToCheckPoint)
                return trace.Result(record->DataID);
            // The record goes only after its change has been undone. If undoing throws or the
            // process dies before this, the next Rollback() meets the same record again, which is
            // why a participant must bear being called twice.
            file.RemoveLast();
        }
        return trace.Result(Guid());
    }

private:
    static TRecordFile journal() { return TRecordFile(Patchcommon::GetServiceDir() + "/update.prt"); }
    static void undo(const TransactionRecord &record)
    {
        // The record's ID names the class that can undo the change. If that class lacks
        // IUCanRollback, the error leaves the record on the stack.
        const auto participant = query<IUCanRollback>(platform::createObject(record.id));
        if (!participant)
            RaiseUpdateError(tr("The class %1 can undo nothing.").arg(record.id.toString()), EUpdateError::Damaged);
        participant->Rollback(record.code, record.DataID);
    }

    platform::NamedMutex m_mutex{classId};
};

// Each group is a stack in a file of its own, named after the group's ID, while one mutex serves
// them all.
class TUHistory : public Object<IUHistory>
{
public:
    void Put(const Guid &group, int code, const Guid &dataId) override
    {
        const Trace trace("UHistory", "Put", group, code, dataId);
        const std::lock_guard lock(m_mutex);
        fileOf(group).Append({group, code, dataId});
    }

    void PutCheckPoint(const Guid &group, const Guid &checkPointId) override
    {
        const Trace trace("UHistory", "Put", group, checkPointId);
        const std::lock_guard lock(m_mutex);
        // The group is known from the file name, so the ID field is free to mark the check point.
        fileOf(group).Append({ClassOf<IUHistory>, 0, checkPointId});
    }

    std::optional<Record> Get(const Guid &group) override
    {
        Trace trace("UHistory", "Get", group);
        const std::lock_guard lock(m_mutex);
        const auto last = fileOf(group).Last();
        if (!last)
            return {};
        return Record{trace.Result(last->code), trace.Result(last->DataID), trace.Result(isCheckPoint<IUHistory>(*last))};
    }

    void DeleteLastRecord(const Guid &group) override
    {
        const Trace trace("UHistory", "DeleteLastRecord", group);
        const std::lock_guard lock(m_mutex);
        fileOf(group).RemoveLast();
    }

    // Only the records go; the backup data that their IDs refer to is not touched here.
    void ClearAll(const Guid &group) override
    {
        const Trace trace("UHistory", "ClearAll", group);
        const std::lock_guard lock(m_mutex);
        fileOf(group).Clear();
    }

private:
    static TRecordFile fileOf(const Guid &group) { return TRecordFile(Patchcommon::GetServiceDir() + "/History/" + group.toString()); }

    platform::NamedMutex m_mutex{classId};
};

// A log record with this class is simply dropped by a rollback, as undoing it succeeds without
// doing anything.
class TUCanRollback : public Object<IUCanRollback>
{
public:
    void Rollback(int, const Guid &) override {}
};

const platform::ClassEntry entries[] = {Serves<IUTransactionLog, TUTransactionLog>(), Serves<IUHistory, TUHistory>(), Serves<IUCanRollback, TUCanRollback>()};

} // namespace
} // namespace Patchservice
