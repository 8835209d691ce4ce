/*
 * Keeps the journal's notes in JOB_NOTES and has the user edit them. A note's Add and Edit show
 * nothing themselves: they post a request on NotesChannel, which the notes manager's subscription
 * answers with the dialog. After OK the note is saved through IJournalNoteStore, and NoteChanged
 * goes out on the same channel. A text that comes with an event is saved without the dialog. The
 * id ties this together: -1 means not stored, and it decides whether saving inserts or updates.
 */
#include "Logbookmgr/Recording.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "platform/objects/Text.h"
#include <QApplication>
#include <QMessageBox>

namespace Logbookmgr {

namespace {

class TJournalNote : public Extend<TJournalIdent, IJournalNote, IJournalNoteStore>
{
public:
    explicit TJournalNote(const IJournalEventInfo &info) : Extend(info), m_created(info.GetTimeStamp().wall) {}
    TJournalNote(const QString &plugin, int project, TaskType type, const TimeStamp &created, const QString &text = {}, int id = -1)
        : Extend(plugin, project, type), m_created(created), m_text(text), m_id(id) {}

    int GetNoteId() const override { return m_id; }
    TimeStamp GetCreated() const override { return m_created; }
    QString GetText() const override { return m_text; }
    void SetText(const QString &text) override { m_text = text.isEmpty() ? m_text : text; }

    void Add() override
    {
        // A stored note would be updated by Save, not added.
        if (m_id != -1)
            throw Exception(tr("Note already present in DB"));
        post(EditNewNote);
    }
    void Edit() override
    {
        needStored();
        post(EditStoredNote);
    }
    void Delete() override
    {
        needStored();
        platform::execute(*JournalDatabase(), "DELETE FROM JOB_NOTES WHERE NOTE_ID = :ID", {{"ID", m_id}});
        // Reset only after the DELETE has succeeded; if that throws, the note still counts as
        // stored. From here on Save would insert it under a new id.
        m_id = -1;
        post(NoteChanged);
    }
    void Save() override
    {
        const auto database = JournalDatabase();
        if (m_id != -1) {
            // Only the text can change; tool, project and date stay as they were inserted.
            platform::execute(*database, "UPDATE JOB_NOTES SET NOTE_DATA = :TEXT WHERE NOTE_ID = :ID", {{"TEXT", m_text}, {"ID", m_id}});
        } else {
            const int id = nextId("GEN_NOTES_ID");
            // The time of creation is split into the day and the milliseconds within it, which
            // NoteFromRow joins again.
            platform::execute(*database,
                              "INSERT INTO JOB_NOTES (NOTE_ID, PROJECT_ID, PLUGIN_NAME, TASK_TYPE, CREATE_DATE, CREATE_TIME, NOTE_DATA)"
                              " VALUES (:ID, :PROJECT, :PLUGIN, :KIND, :D, :T, :TEXT)",
                              {{"ID", id}, {"PROJECT", GetProjectId()}, {"PLUGIN", GetPluginName()}, {"KIND", int(GetTaskType())},
                               {"D", m_created.day()}, {"T", m_created.milliseconds()}, {"TEXT", m_text}});
            m_id = id; // only now: a second try has to insert again
        }
        post(NoteChanged);
    }

private:
    void needStored() const
    {
        if (m_id == -1)
            throw Exception(tr("Note is absent in DB"));
    }
    void post(NoteEvent event) { core::EventManager()->Channel(NotesChannel)->Post(self(), event); }

    const TimeStamp m_created;
    QString m_text;
    int m_id = -1;
};

class TJournalNotesFactory : public Object<IJournalNotesFactory>
{
public:
    explicit TJournalNotesFactory(const Clock &clock) : m_clock(clock) {}

    Ref<IJournalNote> NoteFromEvent(const IJournalEventInfo &info) const override { return std::make_shared<TJournalNote>(info); }
    Ref<IJournalNote> NoteFromRow(const platform::Query &row) const override
    {
        // Columns are found by name, so the query may list them in any order but has to select all
        // seven used here.
        const auto number = [&](const char *name) { return row.integer(row.column(name)); };
        return std::make_shared<TJournalNote>(row.text(row.column("PLUGIN_NAME")), number("PROJECT_ID"), TaskType(number("TASK_TYPE")),
                                              TimeStamp::of(number("CREATE_DATE"), number("CREATE_TIME")),
                                              row.text(row.column("NOTE_DATA")), number("NOTE_ID"));
    }
    Ref<IJournalNote> NewNote(const Ref<core::IPluginHelper> &plugin, int project, TaskType type) const override
    {
        // The plugin must not be null. The note is dated now, by the wall clock.
        return std::make_shared<TJournalNote>(plugin->Info().name, project, type, m_clock().wall);
    }

private:
    const Clock m_clock;
};

// Has the user edit it in the dialog, until it is stored or given up.
void edit(const Ref<IJournalNote> &note)
{
    const auto plugin = core::PluginManager()->ByName("journal");
    const QString stored = note->GetText();
    // Each round makes a new form for the same note, so after a failed save the user gets the
    // dialog again instead of losing the text the note holds. Without the plugin or its form the
    // loop ends at once.
    while (const auto form = plugin ? core::create<core::IJournalNoteForm>(plugin, note) : nullptr) {
        if (form->ShowModal() != QDialog::Accepted)
            return note->SetText(stored);
        try {
            return query<IJournalNoteStore>(note)->Save();
        } catch (const Exception &error) {
            QMessageBox::critical(QApplication::activeWindow(), tr("Error"), tr("The note could not be saved.\n%1").arg(error.text()));
        }
    }
}

class TJournalNotesManager : public Object<IJournalNotesManager>
{
public:
    explicit TJournalNotesManager(const Clock &clock) : m_factory(std::make_shared<TJournalNotesFactory>(clock)) {}

    void NewNote(const IJournalEventInfo &info) override { m_factory->NoteFromEvent(info)->Add(); }
    void AddNote(const IJournalEventInfo &info) override
    {
        const auto note = m_factory->NoteFromEvent(info);
        // Saved right here, so an error reaches the caller instead of a message box.
        note->SetText(info.GetData().toString());
        query<IJournalNoteStore>(note)->Save();
    }
    Ref<IJournalNotesFactory> GetFactory() const override { return m_factory; }

private:
    const Ref<IJournalNotesFactory> m_factory;
    // Save posts NoteChanged on this very channel. Without the test for it, every saved note would
    // open the dialog again.
    const core::Subscription m_requests{NotesChannel, [](const auto &sender, int code, const QVariant &) {
        if (const auto note = query<IJournalNote>(sender); note && code != NoteChanged)
            edit(note);
    }};
};

} // namespace

Ref<IJournalNotesManager> CreateNotesManager(const Clock &clock)
{
    return std::make_shared<TJournalNotesManager>(clock);
}

} // namespace Logbookmgr
