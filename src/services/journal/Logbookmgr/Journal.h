#pragma once
// The journal records how long tools work on projects, and keeps notes. It learns of both by events:
//
//     const auto journal = core::manager<Logbookmgr::IJournal>("Logbookmgr");
//     if (journal->AllowsNotes(window))
//         core::EventManager()->Channel(Logbookmgr::JournalChannel)->Post(window, Logbookmgr::NoteRequested);
//
// A tool takes part by `JournalTracking` or `AllowJournalNotes` at the window or task in its descriptor.
#include "Logbookmgr/Statistic.h"
#include "Timetabstub/Scheduler.h"

namespace platform {
class Query;
}

namespace Logbookmgr {

using Timetabstub::TimeStamp;

// These events come from an extension. While it is active the manager posts each again, with the IJournalEventInfo as value; when it is
// switched off, RecordFinish with each IJournalTask.
inline constexpr char JournalChannel[] = "journal::channel";
enum JournalEvent { RecordStart = 1, RecordFinish = 2, NoteRequested = 100, NoteGiven = 101 };

inline constexpr char NotesChannel[] = "journal::notes"; // from the note
enum NoteEvent { EditNewNote = 700, EditStoredNote = 701, NoteChanged = 702 }; // the last: it has been saved or deleted

inline constexpr char ConfigChannel[] = "journal.config"; // also the section of the settings
enum ConfigEvent { Activated = 200, Deactivated = 201, ConfigChanged = 1000, TimeSettings = 1001 };

enum TaskType { UnknownTask, Manual, Scheduled };
constexpr int NoProject = -1;

// The wall clock dates a record. Its length comes from a clock that nobody sets and that stands while the machine sleeps.
struct Moment
{
    TimeStamp wall;
    qint64 steady = 0; // milliseconds
};

class IJournalEventInfo : public virtual IInterface
{
public:
    static constexpr Iid<IJournalEventInfo> iid{"{FFEF36B1-C4AF-4409-AB2C-63299C24EF42}"};
    virtual Ref<core::IPluginHelper> GetPluginHelper() const = 0;
    virtual Guid GetExtensionIID() const = 0;
    virtual Ref<core::ISiteGeneric> GetSite() const = 0; // or none
    virtual Moment GetTimeStamp() const = 0;
    virtual QVariant GetData() const = 0;
    virtual TaskType GetKind() const = 0;
};

// The tools that take part. Registered as "journal.helper"; names ignore letter case. Any thread, but for the pictures.
class IJournalHelper : public virtual IInterface
{
public:
    static constexpr Iid<IJournalHelper> iid{"{78C91C91-9B94-4E13-8571-D29186F5EBA2}"};
    enum Kind { Tracked = 1, WithNotes = 2 }; // the tracked ones have notes as well
    virtual QString PluginNameByCaption(const QString &caption) const = 0; // these two: empty when unknown
    virtual QString CaptionByPluginName(const QString &name) const = 0;
    // The index in the list "journal.images" of a tool's picture, or of one of the journal's own, such as "REPORT". -1 when unknown.
    virtual int ImageIndex(const QString &name) const = 0;
    virtual int ImageIndexByCaption(const QString &caption) const = 0;
    virtual QIcon GetIcon(const QString &name) const = 0;
    virtual QStringList GetPluginNames(Kind kind) const = 0; // sorted
    virtual bool IsExtensionRegistered(const Ref<core::IPluginExtension> &extension, Kind kind) const = 0;
    virtual bool IsEventRegistered(const IJournalEventInfo &info, Kind kind) const = 0;
};

// Whose record or note it is.
class IJournalIdent : public virtual IInterface
{
public:
    static constexpr Iid<IJournalIdent> iid{"{758E91DF-2EB5-4E85-BE2A-388D555F52AB}"};
    virtual QString GetPluginName() const = 0;
    virtual int GetProjectId() const = 0; // or NoProject
    virtual TaskType GetTaskType() const = 0;
};

// An open record.
class IJournalTask : public virtual IJournalIdent
{
public:
    static constexpr Iid<IJournalTask> iid{"{66E257B1-53BA-4349-B0D7-B7E94DAE2C1A}"};
    virtual void Finish(const Moment &now) = 0; // writes it as long as it is by now, if that is long enough
    virtual TimeStamp GetStartTime() const = 0;
};

// One open record at most for a tool, project and kind of work. Any thread.
class IJournalTaskManager : public virtual IInterface
{
public:
    static constexpr Iid<IJournalTaskManager> iid{"{4B1203ED-204D-4E92-A014-F7186D8444B2}"};
    virtual void StartTask(const IJournalEventInfo &info) = 0; // the first start stands
    virtual void FinishTask(const IJournalEventInfo &info) = 0;
    virtual void FinishAll(const Moment &now) = 0;
    virtual void SaveAll(const Moment &now) = 0; // they go on, and a program that is killed doesn't lose them whole
    virtual Ref<IJournalTask> FindTask(const IJournalEventInfo &info) const = 0;
    virtual bool IsTaskRunning(const IJournalEventInfo &info) const = 0;
    virtual QList<Ref<IJournalTask>> GetTasks() const = 0;
};

class IJournalNote : public virtual IJournalIdent
{
public:
    static constexpr Iid<IJournalNote> iid{"{ABAAD362-2A01-4FE7-B1D4-8F25ACA6BE5D}"};
    virtual int GetNoteId() const = 0; // -1 while it isn't stored
    virtual TimeStamp GetCreated() const = 0;
    virtual QString GetText() const = 0;
    virtual void SetText(const QString &text) = 0; // an empty one changes nothing
    virtual void Add() = 0;                        // these two show the dialog, and store it after OK
    virtual void Edit() = 0;
    virtual void Delete() = 0;
};

// Offered by every note.
class IJournalNoteStore : public virtual IInterface
{
public:
    static constexpr Iid<IJournalNoteStore> iid{"{5DA95A92-1F91-4E05-89C7-5C4421F3830A}"};
    virtual void Save() = 0;
};

class IJournalNotesFactory : public virtual IInterface
{
public:
    static constexpr Iid<IJournalNotesFactory> iid{"{BFB49CF3-329F-4B31-A26E-2F1DD041B64C}"};
    virtual Ref<IJournalNote> NoteFromEvent(const IJournalEventInfo &info) const = 0;
    virtual Ref<IJournalNote> NoteFromRow(const platform::Query &row) const = 0; // of JOB_NOTES
    virtual Ref<IJournalNote> NewNote(const Ref<core::IPluginHelper> &plugin, int project, TaskType type) const = 0;
};

class IJournalNotesManager : public virtual IInterface
{
public:
    static constexpr Iid<IJournalNotesManager> iid{"{39EC95FA-6203-46BB-8AAC-FC1E328683EB}"};
    virtual void NewNote(const IJournalEventInfo &info) = 0; // by the dialog
    virtual void AddNote(const IJournalEventInfo &info) = 0; // the event's data is the text
    virtual Ref<IJournalNotesFactory> GetFactory() const = 0;
};

class IJournal : public virtual IInterface
{
public:
    static constexpr Iid<IJournal> iid{"{E431B94A-F070-44F5-ACC4-6B5EB776ECF6}"};
    virtual bool GetActive() const = 0;
    virtual void SetActive(bool active) = 0; // false finishes the open records
    virtual bool IsReady() const = 0;        // false: its database can't be used, and it has no managers
    virtual bool IsTracked(const Ref<core::IPluginExtension> &extension) const = 0;
    virtual bool AllowsNotes(const Ref<core::IPluginExtension> &extension) const = 0;
    virtual Ref<IJournalTaskManager> GetTaskManager() const = 0;
    virtual Ref<IJournalNotesManager> GetNotesManager() const = 0;
};

// The same, for who reads the journal.
class IJournalAccess : public virtual IJournal
{
public:
    static constexpr Iid<IJournalAccess> iid{"{7F86BF91-3ABE-40A4-AE6B-ED0D569C2CF8}"};
    virtual void SaveOpenRecords() = 0; // as long as they are by now; any thread
};

} // namespace Logbookmgr
