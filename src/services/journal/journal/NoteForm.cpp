// The dialog in which a note is written or changed.
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "journal/Reports.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"

namespace journal {
namespace {

using namespace zqStSkinCtrls;

// Shows one note and changes it only on OK. A note with the id -1 is new; it alone can get the
// prefix of tool and project, by a check box whose state is remembered.
class TfmJournalNote : public zqdlgs::TdlgSimple3
{
public:
    explicit TfmJournalNote(const Ref<IJournalNote> &note) : TdlgSimple3(tr("Create Note"), independentTasks(), 15002), m_note(note)
    {
        const auto helper = journalHelper();
        const bool isNew = note->GetNoteId() == -1;
        const QString tool = helper->CaptionByPluginName(note->GetPluginName()), purpose = isNew ? tr("Create Note") : tr("Edit Note");
        const auto project = core::SiteManager()->ById(note->GetProjectId());
        // Two lines such as "Zarazi" and "Project 7", or the tool alone when the project isn't
        // found.
        m_prefix = project ? tool + '\n' + project->GetDescription() : tool;
        setWindowTitle("Sorvane " + tr("Journal") + " :: " + purpose);
        setWindowIcon(helper->GetIcon(isNew ? "JOURNAL_NOTE" : "JOURNAL_NOTE_ICON"));

        auto *picture = named("imPlugin", new QLabel);
        picture->setPixmap(helper->GetIcon(note->GetPluginName()).pixmap(16));
        auto *addInfo = named("cbAddInfo", new QCheckBox(tr("Begin each new Note with the name of current Project and active task (tab)")));
        m_memo->setTabChangesFocus(true);
        m_memo->setAccessibleName(tr("Note"));
        setContent(column({row({picture, grow(text(tr("Type a note for the current task. Notes are optional; they help you to "
                                                      "maintain important information about the tasks you run.")))}),
                           grow(m_memo), addInfo}));
        lblHeader()->setText((isNew ? tr("Create Note for %1 task") : tr("Edit Note for %1 task")).arg(tool));
        // Descriptions come from the user, and "<Site is absent>" has angle brackets; as rich text
        // they could be taken for markup.
        lblInfo()->setTextFormat(Qt::PlainText);
        if (note->GetProjectId() != NoProject)
            lblInfo()->setText(tr("Project: %1").arg(project ? project->GetDescription() : tr("<Site is absent>")));

        const auto enableOk = [this] { button(QDialogButtonBox::Ok)->setEnabled(!m_memo->document()->isEmpty()); };
        connect(m_memo, &QPlainTextEdit::textChanged, this, enableOk);
        button(QDialogButtonBox::Ok)->setShortcut(Qt::CTRL | Qt::Key_Return);
        // The order matters: filling the editor clears its modified flag, so the flag is set after
        // it. m_shown is read back from the editor, so that accept() compares texts with the same
        // kind of line breaks.
        setNoteText(note->GetText());
        m_memo->document()->setModified(isNew && !note->GetText().isEmpty()); // it couldn't be saved
        m_shown = noteText();
        // Called directly too, since an empty note may cause no change of text and OK would stay
        // enabled.
        enableOk();
        if (isNew) {
            // Connected before the box gets its stored state, so that a checked box adds the
            // prefix at once. The connection that stores the state follows after it, so opening
            // the dialog writes no setting.
            connect(addInfo, &QCheckBox::toggled, this, &TfmJournalNote::setPrefixed);
            addInfo->setChecked(JournalConfig::read().notes_add_info);
            connect(addInfo, &QCheckBox::toggled, this, [](bool on) { core::Storage()->Section(ConfigChannel)->Write("notes_add_info", on); });
        } else {
            addInfo->hide();
        }
        resize(560, 420);
        m_memo->setFocus();
    }

    void accept() override
    {
        if (noteText() != m_shown) // else it keeps its kind of line breaks
            m_note->SetText(noteText());
        QDialog::accept();
    }

    void reject() override
    {
        // Without consent the dialog stays open and the text is kept.
        if (zqdlgs::MayDrop(this, m_memo->document()->isModified()))
            TdlgSimple3::reject();
    }

private:
    QString noteText() const // toPlainText() would take the no-break spaces away
    {
        // The raw text separates paragraphs with U+2029 and lines with U+2028; both become '\n'.
        return m_memo->document()->toRawText().replace(QChar::ParagraphSeparator, '\n').replace(QChar::LineSeparator, '\n');
    }
    void setNoteText(const QString &text)
    {
        m_memo->setPlainText(text);
        // Typing goes on after the prefix.
        m_memo->moveCursor(QTextCursor::End);
    }
    void setPrefixed(bool wanted)
    {
        const QString typed = noteText().trimmed();
        // Nothing to do if the text is already as wanted, so a prefix that is there, in whatever
        // case, isn't added twice.
        if (typed.startsWith(m_prefix, Qt::CaseInsensitive) == wanted)
            return;
        const bool isTyped = m_memo->document()->isModified();
        // With the prefix "Zarazi\nShop", "Call back" becomes "Zarazi\nShop\n\nCall back", and
        // unchecking the box gives "Call back" again.
        setNoteText(wanted ? m_prefix + "\n\n" + typed : typed.mid(m_prefix.size()).trimmed());
        // Setting the text has cleared the flag. It is put back, so that a prefix alone doesn't
        // count as typed text when the dialog is cancelled.
        m_memo->document()->setModified(isTyped);
    }

    const Ref<IJournalNote> m_note;
    QString m_prefix, m_shown;
    QPlainTextEdit *m_memo = named("memNote", new QPlainTextEdit);
};

// Owns the dialog as a member, so closing only hides it and it goes when the form is released.
class TJournalNoteForm : public core::TPluginExtension<core::IJournalNoteForm, core::IForm>
{
public:
    TJournalNoteForm(const Ref<core::IPluginHelper> &helper, const Ref<IJournalNote> &note) : TPluginExtension(helper), m_dialog(note) {}
    void Show() override { m_dialog.show(); }
    int ShowModal() override { return m_dialog.exec(); }
    void Hide() override { m_dialog.hide(); }
    void Close() override { m_dialog.close(); }

private:
    TfmJournalNote m_dialog;
};

} // namespace
} // namespace journal

extern "C" Ref<core::IPluginExtension> CreateNoteForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    // The context has to be the note to edit; with anything else there is no form.
    const auto note = query<Logbookmgr::IJournalNote>(context);
    return note ? std::make_shared<journal::TJournalNoteForm>(helper, note) : nullptr;
}
