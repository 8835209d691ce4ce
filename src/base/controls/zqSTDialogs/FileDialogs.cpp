/*
 * Shows the questions that come up while files are copied, deleted, renamed or selected, and the
 * progress window beside such work. The message boxes return the pressed button together with the
 * state of their "For all files" box. The text questions share askText(), which hands the text
 * back and adds it to the history only after OK. TFrm_Progress is fed by a worker through
 * platform::callMain(); a cancel only raises a flag there, which the worker has to look at.
 */
#include "zqSTDialogs/FileDialogs.h"
#include "platform/objects/Text.h"
#include "platform/threads/Messages.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqdlgs/Dialogs.h"
#include <QCloseEvent>
#include <QFontMetrics>
#include <QLocale>
#include <QProgressBar>

using namespace zqStSkinCtrls;

namespace zqSTDialogs {

namespace {

class FileQuestion : public QMessageBox
{
public:
    FileQuestion(Icon icon, const QString &caption, const QString &text, const QString &more, StandardButtons buttons, QWidget *parent)
        : QMessageBox(icon, caption, text + "\n\n" + more, buttons, parent)
    {
        setCheckBox(new QCheckBox(tr("For all files")));
    }
    // exec() returns either a standard button or the plain Accepted of closeEvent(), which is no
    // button's value and is therefore turned into Ok. The box for all files counts whichever way
    // the question ended.
    FileAnswer ask()
    {
        const auto pressed = StandardButton(exec());
        return {pressed == StandardButton(Accepted) ? Ok : pressed, checkBox()->isChecked()};
    }
    bool closeAnswersOk = false;

protected:
    // Without the flag, closing the window counts as the escape button. With it the caller can
    // tell closing (Ok) from the Escape key, which still presses the escape button.
    void closeEvent(QCloseEvent *event) override
    {
        if (!closeAnswersOk)
            return QMessageBox::closeEvent(event);
        event->accept();
        done(Accepted);
    }
};

// A combo box of what was entered before.
QComboBox *historyBox(const QString &text, const QStringList *history)
{
    auto box = new QComboBox;
    box->setEditable(true);
    box->setCompleter(nullptr); // it would make an earlier "images" of "Image"
    if (history)
        box->addItems(*history);
    // Has to come after addItems(), which puts the first entry of the history into an empty box.
    box->setCurrentText(text);
    box->lineEdit()->selectAll();
    return box;
}

// A text already in the list keeps its place there; only a new one goes to the front.
void remember(const QString &text, QStringList *history)
{
    if (history && !history->contains(text))
        history->prepend(text);
}

// Without a label there is no line above the field, and without forAll no box below it. `shown`
// may be the same string as `text`, as in TFrm_Filter(): it is read before the dialog runs, and
// `text` is written after it.
bool askText(QWidget *parent, QString &text, const QString &caption, const QString &label, const QString &shown, const QString &prompt,
    QStringList *history, bool *forAll = nullptr)
{
    QDialog dialog(parent);
    dialog.setWindowTitle(caption);
    dialog.setMinimumWidth(416);
    auto box = historyBox(text, history);
    box->setObjectName("edName");
    QList<LayoutItem> lines{field(prompt, box)};
    if (!label.isEmpty())
        lines.prepend(row({label, grow(zqStSkinCtrls::text(plain(shown), "bold"))}));
    if (forAll)
        lines.append(editor(*forAll, tr("For all files")));
    dialog.setLayout(dialogLayout(nullptr, column(lines),
        {stretch, zqdlgs::dialogButtons(&dialog, QDialogButtonBox::Ok | QDialogButtonBox::Cancel, 8000)}));
    box->setFocus();
    if (dialog.exec() != QDialog::Accepted)
        return false;
    text = box->currentText();
    remember(text, history);
    return true;
}

} // namespace

FileAnswer TFrm_ErrorRetry(QWidget *parent, const QString &item, const QString &error)
{
    FileQuestion box(QMessageBox::Critical, tr("Error"), item, error, QMessageBox::Retry | QMessageBox::Ignore | QMessageBox::Abort, parent);
    box.setDefaultButton(QMessageBox::Retry);
    box.setEscapeButton(QMessageBox::Ignore);
    box.closeAnswersOk = true;
    return box.ask();
}

FileAnswer TFrm_WarnDelete(QWidget *parent, const QString &path, const QString &why)
{
    FileQuestion box(QMessageBox::Warning, tr("Deleting"), path, why, QMessageBox::Yes | QMessageBox::Ignore | QMessageBox::Abort, parent);
    // Only the captions differ: callers still get Ignore for "Skip" and Abort for "Cancel". Enter
    // cancels the whole work, while Escape or closing the window skips this one file.
    box.button(QMessageBox::Ignore)->setText(tr("&Skip"));
    box.button(QMessageBox::Abort)->setText(tr("&Cancel"));
    box.setDefaultButton(QMessageBox::Abort);
    box.setEscapeButton(QMessageBox::Ignore);
    return box.ask();
}

OverwriteAnswer TFrm_FTPOverwrite(QWidget *parent, const QString &folder, const QString &name, const FileState &existing, const FileState &newOne, bool isChanged)
{
    const auto line = [](const QString &label, const FileState &file) {
        const QString date = file.date.isValid() ? QLocale().toString(file.date, QLocale::ShortFormat) : tr("date unknown");
        return tr("%1 %2 bytes, %3").arg(label, QLocale().toString(file.size), date);
    };
    // Compares date and time as they are written, without converting between zones. A missing date
    // is lower than any real one, so an existing file without a date isn't called the later one.
    const auto shown = [](const FileState &file) { return std::pair(file.date.date(), file.date.time()); }; // dates of a server have no zone
    const QString why = shown(existing) > shown(newOne) ? tr("The existing file was written later.") : tr("The existing file isn't as the last copy left it.");
    const QString changed = "\n\n" + why + u' ' + tr("Somebody may have changed it, or a copy broke off.");
    FileQuestion box(QMessageBox::Question, tr("Overwrite file(s)?"), tr("The file already exists:") + '\n' + name,
        folder + "\n\n" + line(tr("New:"), newOne) + '\n' + line(tr("Existing:"), existing) + (isChanged ? changed : QString()), {}, parent);
    auto overwrite = box.addButton(tr("&Overwrite"), QMessageBox::AcceptRole);
    auto skip = box.addButton(tr("&Skip"), QMessageBox::AcceptRole), resume = box.addButton(tr("&Resume"), QMessageBox::AcceptRole);
    box.addButton(QMessageBox::Cancel);
    // With 400 of 1000 bytes there is a rest to copy; at 1000 of 1000 there is none.
    resume->setEnabled(existing.size < newOne.size);
    box.setDefaultButton(isChanged ? skip : overwrite); // who answers for one file after the other by Enter would lose a colleague's work
    box.setEscapeButton(skip);
    box.exec();
    // Three of the buttons are the box's own and share a role, so the pressed one is told by its
    // pointer and not by the result of exec().
    const auto pressed = box.clickedButton();
    return {pressed == overwrite ? so_Overwrite : pressed == skip ? so_Skip : pressed == resume ? so_Resume : so_Cancel, box.checkBox()->isChecked()};
}

bool TFrm_Rename(QWidget *parent, QString &name, const QString &label, const QString &shown, const QString &caption, QStringList *history, bool *forAll)
{
    return askText(parent, name, caption, label, shown, tr("Name"), history, forAll);
}

bool TFrm_Filter(QWidget *parent, QString &mask, QStringList *history)
{
    return askText(parent, mask, tr("Filter settings"), tr("Current mask:"), mask, tr("Show file type(s)"), history);
}

bool TFrm_SelectMask(QWidget *parent, QString &mask)
{
    return askText(parent, mask, tr("Select files"), {}, {}, tr(" Select file mask"), nullptr);
}

bool TFrm_SelectedParam(QWidget *parent, TSelectParam &param, QStringList *history)
{
    // The fields work on a copy, so that Cancel leaves `param` alone. Dates not set yet start as
    // today, so that the date fields have something valid to show.
    TSelectParam edited = param;
    const QDate today = QDate::currentDate();
    if (!edited.startDate.isValid())
        edited.startDate = today;
    if (!edited.endDate.isValid())
        edited.endDate = today;
    QDialog dialog(parent);
    dialog.setWindowTitle(tr("Advanced file selection"));
    auto byDate = editor(edited.byDate, tr("Date of the files:"));
    const auto modes = radios(edited.betweenDates, {{tr("During previous:"), false}, {tr("Between:"), true}});
    auto days = editor(edited.days, 1, 9999);
    auto from = editor(edited.startDate), to = editor(edited.endDate);
    auto byType = editor(edited.byType, tr("File type(s) (e.g. *.htm)"));
    auto mask = historyBox(edited.mask, history);
    const auto enable = [=] {
        const bool between = modes[1]->isChecked();
        for (QRadioButton *mode : modes)
            mode->setEnabled(byDate->isChecked());
        days->setEnabled(byDate->isChecked() && !between);
        from->setEnabled(byDate->isChecked() && between);
        to->setEnabled(byDate->isChecked() && between);
        mask->setEnabled(byType->isChecked());
    };
    // The other radio button needs no connection: the two exclude each other, so modes[1] toggles
    // with every switch.
    for (QAbstractButton *each : QList<QAbstractButton *>{byDate, byType, modes[1]})
        QObject::connect(each, &QAbstractButton::toggled, &dialog, enable);
    // toggled comes only with a change, so the first state has to be set by hand.
    enable();
    auto indented = row({space(16), modes[0], days, QString(tr("day(s)")), stretch});
    auto between = row({space(16), modes[1], from, QString(tr("and")), to, stretch});
    dialog.setLayout(dialogLayout(nullptr, column({byDate, indented, between, space(8), byType, row({space(16), grow(mask)}), space(8),
        editor(edited.currentFolderOnly, tr("Current folder only")), editor(edited.emptyFolders, tr("Include empty folders"))}),
        {stretch, zqdlgs::dialogButtons(&dialog, QDialogButtonBox::Ok | QDialogButtonBox::Cancel, 8000)}));
    if (dialog.exec() != QDialog::Accepted)
        return false;
    remember(mask->currentText(), history);
    // Callers get dates that fit the choice: none without a date condition, and for the last days
    // a range counted back from today. With 7 days on the 15th it runs from the 8th to the 15th.
    if (!edited.byDate)
        edited.startDate = edited.endDate = {};
    else if (!edited.betweenDates)
        edited.endDate = today, edited.startDate = today.addDays(-edited.days);
    edited.mask = edited.byType ? mask->currentText() : "*.*";
    param = edited;
    return true;
}

TFrm_Progress::TFrm_Progress(QWidget *parent, const QString &caption, bool fileBar)
    : QDialog(parent), m_doing(new QLabel), m_file(styled("smalltext", new QLabel)), m_total(styled("smalltext", new QLabel)),
      m_fileBar(new QProgressBar), m_totalBar(new QProgressBar), m_cancel(button(tr("Cancel"), [this] { reject(); }))
{
    setWindowTitle(caption);
    setFixedWidth(448);
    m_doing->setTextFormat(Qt::PlainText);
    ignoreTyping(this); // the Enter that began the work doesn't stop it
    m_file->setVisible(fileBar);
    m_fileBar->setVisible(fileBar);
    setLayout(dialogLayout(nullptr, column({m_doing, m_file, m_fileBar, m_total, m_totalBar}), {stretch, m_cancel}));
}

void TFrm_Progress::tell(const QString &doing, const QString &file, const QString &total)
{
    // The lambda refers to the caller's strings, so it has to have run before tell() returns. A
    // long path loses its middle, so that its beginning and the file name stay readable.
    platform::callMain([&] {
        m_doing->setText(QFontMetrics(m_doing->font()).elidedText(doing, Qt::ElideMiddle, width() - 32));
        m_file->setText(file);
        m_total->setText(total);
    });
}

void TFrm_Progress::setProgress(int filePercent, int totalPercent)
{
    platform::callMain([&] {
        m_fileBar->setValue(filePercent);
        m_totalBar->setValue(totalPercent);
    });
}

// Reached by the button, by Escape and by closing the window. It doesn't call QDialog::reject(),
// so the window stays open until its owner closes it.
void TFrm_Progress::reject()
{
    // exchange() returns the former value, so a second cancel ends here and onCancel runs at most
    // once.
    if (m_cancelled.exchange(true))
        return;
    m_cancel->setText(tr("Interrupting..."));
    m_cancel->setEnabled(false);
    if (onCancel)
        onCancel();
}

} // namespace zqSTDialogs
