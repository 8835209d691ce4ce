/*
 * Lets the user edit a category or a directory, or import directories from a text file. The two
 * edit functions open a dialog on a copy, which its fields change as the user types, so cancelling
 * leaves the caller's object alone and gives no id. The wizard saves by itself while it is still
 * open, whereas a category is saved once its dialog has closed. The import asks for a file and a
 * delimiter, leaves the parsing and storing to TUsersSE::Import, and then reports what was taken
 * and what was left out.
 */
#include "Announcer/DirectoryDialogs.h"
#include "Coreforms/DSAMsg.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "platform/system/Responds.h"
#include "zqStSkinCtrls/uStNotebook.h"
#include "zqUTF/TextFiles.h"
#include "zqUtils/Csv.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QFileDialog>

using namespace zqStSkinCtrls;

namespace Announcer {
namespace {

// Changes only the name in the group it is given; EditCategory trims and stores it. An id of 0
// means a new category and picks the other subtitle.
class TfrmEditSEGroup : public zqdlgs::TdlgSimple3
{
public:
    explicit TfrmEditSEGroup(TUserGroup &group)
        : TdlgSimple3(tr("Add Custom Category"), group.ID ? tr("Edit the custom category name present in your SE custom list")
                                                          : tr("Create a custom category that will be added to your custom SE list"), 6002)
    {
        setWindowTitle(tr("Add Custom Category"));
        QLineEdit *name = named("edCategoryName", editor(group.Name));
        name->setMaxLength(LongestName);
        setContent(column({field(tr("Enter new category &name"), name), stretch}));
        const auto check = [=, this] { button(QDialogButtonBox::Ok)->setEnabled(!name->text().trimmed().isEmpty()); };
        connect(name, &QLineEdit::textChanged, this, check);
        // textChanged doesn't come for the text already there, so the button gets its first state
        // here.
        check();
    }
};

// Leads through four steps that all write straight into m_entry. That object belongs to the caller
// and must outlive the dialog, which keeps references and pointers to its texts.
class TfrmEditSEWizard : public QDialog
{
public:
    TfrmEditSEWizard(TUsersSE &own, TUserSE &entry);
    void accept() override
    {
        // Trimmed only at the end, since trimming during typing would swallow the space between
        // two words. The descriptions stay as typed.
        for (QString *text : {&m_entry.Name, &m_entry.HomePage, &m_entry.SubmissionPage})
            *text = text->trimmed();
        // The id goes back into the caller's object, from which EditDirectory returns it.
        m_entry.ID = m_own.Save(m_entry); // a failure leaves the dialog open
        QDialog::accept();
    }
    void reject() override
    {
        // QDialog also sends Escape and the window's close button here, so these ask in the same
        // way as Cancel.
        if (zqdlgs::MayDropTexts(this))
            QDialog::reject();
    }

private:
    QPlainTextEdit *memo(const char *name, QString &text);
    QFormLayout *summary();
    void fillCategories();
    void entered();
    void check();

    TUsersSE &m_own;
    TUserSE &m_entry;
    QComboBox *const m_category = named("cbCategory", new QComboBox);
    QLabel *const m_taken = text(tr("There is a directory or engine of this name already."), "red");
    // Each label of the last step with the text it shows. The pointers lead into m_entry, so
    // entered() finds the current values there.
    QList<std::pair<QLabel *, const QString *>> m_summary;
    TstWizardNotebook *m_steps;
};

TfrmEditSEWizard::TfrmEditSEWizard(TUsersSE &own, TUserSE &entry) : QDialog(QApplication::activeWindow()), m_own(own), m_entry(entry)
{
    setWindowTitle(tr("Search Engine/Directory Wizard"));
    const auto line = [this](const char *name, QString &text, int longest) {
        QLineEdit *edit = named(name, editor(text));
        // Set before check is connected: cutting a longer text may emit textChanged, and check()
        // uses m_steps, which doesn't exist yet.
        edit->setMaxLength(longest);
        connect(edit, &QLineEdit::textChanged, this, &TfrmEditSEWizard::check);
        return edit;
    };
    const auto mandatory = [](const QString &label, QWidget *edit) {
        QLabel *red = styled("red", new QLabel(label));
        red->setBuddy(edit);
        return column({red, edit}, 4);
    };
    const auto addCategory = [this] {
        // The empty group has the id 0 and so makes a new category. If the user cancels, value_or
        // keeps the category chosen before.
        m_entry.Category = EditCategory(m_own, {}).value_or(m_entry.Category);
        fillCategories();
    };
    m_steps = new TstWizardNotebook(this, {
        {tr("Step 1"), tr("Enter a name for the new directory / SE"),
         column({mandatory(tr("&Directory / SE name:"), line("edName", entry.Name, LongestName)), m_taken, field(tr("Select &category:"), m_category),
                 row({named("lnkAddNew", link(tr("Add new"), addCategory)), stretch}), stretch,
                 text(tr("Note: fields marked in red are mandatory."), "hint_text")})},
        {tr("Step 2"), tr("Enter descriptions for the information page"),
         column({field(tr("&General:"), memo("memGeneral", entry.GeneralInfo)), field(tr("&Cost:"), memo("memCost", entry.CostInfo)),
                 field(tr("&Tips on submission procedure:"), memo("memTips", entry.TipsInfo))})},
        {tr("Step 3"), tr("Specify the submission page URL"),
         column({field(tr("H&ome page URL:"), line("edHomePage", entry.HomePage, 2048)),
                 mandatory(tr("&Submission page URL:"), line("edSubmissionPage", entry.SubmissionPage, 2048)), stretch})},
        {tr("Step 4"), tr("Check and confirm the details you provided"),
         column({summary(), stretch,
                 text(tr("Before pressing Finish, make sure you entered the right Web address and description for the new search engine"), "bold"),
                 text(tr("You may later change the settings for this search engine by right-clicking it and choosing 'Edit selected'."))})},
    });
    m_steps->dialogLayout({zqdlgs::dialogButtons(this, QDialogButtonBox::NoButton, 6002)});
    connect(m_steps, &QStackedWidget::currentChanged, this, &TfrmEditSEWizard::entered);
    // activated comes only from the user's choice. currentIndexChanged would also fire while
    // fillCategories clears and refills the box, and would overwrite the category.
    connect(m_category, &QComboBox::activated, this, [this] { m_entry.Category = m_category->currentData().toInt(); });
    fillCategories();
    // The first step is current from the start and brings no currentChanged that the dialog could
    // hear, so its state is set by hand.
    entered();
    resize(560, 460);
}

QPlainTextEdit *TfrmEditSEWizard::memo(const char *name, QString &text)
{
    auto edit = named(name, new QPlainTextEdit(text));
    edit->setTabChangesFocus(true);
    // text is a member of the caller's entry, captured by reference, so each keystroke lands
    // there.
    connect(edit, &QPlainTextEdit::textChanged, this, [edit, &text] { text = edit->toPlainText(); });
    return edit;
}

QFormLayout *TfrmEditSEWizard::summary()
{
    QList<FormLine> lines;
    for (const auto &[label, value] : {std::pair{tr("Resource name:"), &m_entry.Name}, {tr("General:"), &m_entry.GeneralInfo}, {tr("Cost:"), &m_entry.CostInfo},
                                       {tr("Tips:"), &m_entry.TipsInfo}, {tr("Home page:"), &m_entry.HomePage}, {tr("Submission page:"), &m_entry.SubmissionPage}}) {
        m_summary.append({text({}), value});
        // Otherwise a description with tags in it could be shown as formatted text.
        m_summary.last().first->setTextFormat(Qt::PlainText);
        m_summary.last().first->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
        lines += {label, m_summary.last().first};
    }
    return form(lines);
}

void TfrmEditSEWizard::fillCategories()
{
    m_category->clear();
    for (const TUserGroup &group : std::as_const(m_own.Groups))
        m_category->addItem(group.Name, group.ID);
    // For a category that isn't in the list findData gives -1. The box is then blank, but m_entry
    // keeps its value until the user chooses another.
    m_category->setCurrentIndex(m_category->findData(m_entry.Category));
}

void TfrmEditSEWizard::entered()
{
    // For display only: simplified() turns line breaks into single spaces, and 200 characters keep
    // the page small. The entry itself isn't shortened.
    for (const auto &[label, value] : std::as_const(m_summary))
        label->setText(value->isEmpty() ? tr("n/a") : value->simplified().left(200));
    check();
    // The focus goes to a line edit if the step has one, else to a memo as in step 2, else to the
    // Next button as in step 4, which has only labels.
    QWidget *first = m_steps->currentWidget()->findChild<QLineEdit *>();
    first = first ? first : m_steps->currentWidget()->findChild<QPlainTextEdit *>();
    (first ? first : m_steps->btnNext())->setFocus();
}

void TfrmEditSEWizard::check()
{
    // Compared as accept() will store it, so "Tea " counts as "Tea". The entry's own id keeps its
    // present name from being reported as taken.
    const bool isFree = m_own.IsNameFree(m_entry.Name.trimmed(), m_entry.ID);
    m_taken->setVisible(!isFree);
    // Steps count from 0. The name is needed everywhere, the submission address only from index 2
    // on, the step where it is entered; before that a missing address must not block the way to
    // its field.
    m_steps->btnNext()->setEnabled(isFree && !m_entry.Name.trimmed().isEmpty()
                                   && (m_steps->currentIndex() < 2 || !m_entry.SubmissionPage.trimmed().isEmpty()));
}

class TfrmImportDlg : public zqdlgs::TdlgSimple1
{
public:
    TfrmImportDlg(const QString &fileName, int count, const QStringList &leftOut) : TdlgSimple1(tr("Results of the import procedure"), {}, 0, QDialogButtonBox::Ok)
    {
        setWindowTitle(tr("Import"));
        QList<LayoutItem> lines{text(tr("Import from file %1 has been completed.").arg(plain(fileName))),
                                notice(count ? Notice::Success : Notice::Warning, tr("%1 resource(s) were imported successfully.").arg(count))};
        // With 35 lines left out the text says 35 but lists the first 20, so that the window
        // doesn't outgrow the screen.
        if (!leftOut.isEmpty())
            lines += text(tr("%1 line(s) have no address and were left out:").arg(leftOut.size()) + plain(u'\n' + leftOut.mid(0, 20).join(u'\n')));
        setContent(column(lines));
    }
};

} // namespace

std::optional<int> EditDirectory(TUsersSE &own, const TUserSE &entry)
{
    TUserSE edited = entry;
    return TfrmEditSEWizard(own, edited).exec() ? std::optional(edited.ID) : std::nullopt;
}

std::optional<int> EditCategory(TUsersSE &own, const TUserGroup &group)
{
    TUserGroup edited = group;
    // Save runs only after OK, and an exception from it reaches the caller when the dialog is
    // already closed.
    return TfrmEditSEGroup(edited).exec() ? std::optional(own.Save(TUserGroup{edited.ID, edited.Name.trimmed()})) : std::nullopt;
}

void ImportDirectories(QWidget *window, TUsersSE &own, int category)
{
    Coreforms::DSAMessage("ManualSubImportCSVInformation", QMessageBox::Information, "Sorvane",
        tr("Only TXT and CSV files can be imported. Each resource begins a new line: its name, a delimiter, and the address of its submission page.\n\n"
           "Tea Directory,https://tea.example/add\nTown Guide,https://guide.example/suggest\n\n"
           "The delimiter may be a comma, a semicolon, a tab or another symbol: choose it in the next window. A name that contains the delimiter "
           "must be enclosed in double quotes."), QMessageBox::Ok, QMessageBox::Ok, window);

    QFileDialog dialog(window, tr("Import sites from file"), platform::dialogStart(), tr("Text files (*.csv *.txt);;All files (*)"));
    dialog.setOption(QFileDialog::DontUseNativeDialog); // which has no room for the delimiter
    dialog.setFileMode(QFileDialog::ExistingFile);
    auto delimiter = named("cbDelimiter", new QComboBox);
    delimiter->setEditable(true);
    delimiter->addItems({",", ";"});
    delimiter->setCurrentText(zqUtils::CsvDelimiter());
    auto tab = named("cbTAB", new QCheckBox(tr("Use TAB as delimiter")));
    QObject::connect(tab, &QCheckBox::toggled, delimiter, &QWidget::setDisabled);
    // Qt's own file dialog lays out its widgets in a grid. The cast relies on that, and so on the
    // option set above.
    auto grid = static_cast<QGridLayout *>(dialog.layout());
    grid->addWidget(new QLabel(tr("Field delimiter:")), grid->rowCount(), 0);
    // The label has just added a row, so the last row is now rowCount() - 1. With 4 rows before,
    // the label goes to row 4, the count becomes 5, and the controls land in row 4 beside it.
    grid->addLayout(row({delimiter, tab, stretch}), grid->rowCount() - 1, 1);
    if (!dialog.exec())
        return;
    const QString file = dialog.selectedFiles().first();
    // Only the first character counts. The added semicolon makes sure there is one: an empty field
    // gives ";", while "|" becomes "|;" and gives "|".
    const QChar chosen = tab->isChecked() ? QChar(u'\t') : QString(delimiter->currentText().trimmed() + u';').at(0);
    QStringList leftOut;
    const int count = own.Import(zqUTF::TextOfFile(platform::readFile(file)), chosen, category, leftOut);
    TfrmImportDlg(file, count, leftOut).exec();
}

} // namespace Announcer
