/*
 * Runs the dialog that takes new phrases or changes marks, descriptions and mirrors of given ones.
 * The constructor builds either the page with many lines or the one with a single name; the
 * pointers of the page that isn't built stay null, and the other methods tell the mode by them. On
 * OK, accept() has takeLines() or takeSingle() check the input and put the result into the phrase
 * list, and the dialog stays open if they refuse. Given phrases keep their text and order, which
 * callers may rely on to match results by index.
 */
#include "JXSEPhrases/uPhraseEdit.h"
#include "platform/objects/Text.h"
#include "zqdlgs/TypedText.h"
#include <QApplication>
#include <QKeyEvent>
#include <QTextBlock>

using namespace zqStSkinCtrls;

namespace JXSEPhrases {

static QString wrongAddress()
{
    return tr("The specified URL is incorrect. Please enter a valid URL.");
}

// Selects the first line that `normalize` refuses, and says so. False: there is none.
static bool tellWrongLine(QPlainTextEdit *lines, const std::function<QString(const QString &)> &normalize)
{
    for (QTextBlock line = lines->document()->begin(); line.isValid(); line = line.next()) {
        // Blank lines are passed over, so they are never reported as wrong.
        if (const QString text = line.text().trimmed(); text.isEmpty() || !normalize(text).isEmpty())
            continue;
        QTextCursor cursor(line);
        // Stops before the line break, so typing over the selection replaces just this line.
        cursor.movePosition(QTextCursor::EndOfBlock, QTextCursor::KeepAnchor);
        lines->setTextCursor(cursor);
        tellWrong(lines, wrongAddress());
        return true;
    }
    return false;
}

QPushButton *HelpLink(const QString &text, int helpContext)
{
    QPushButton *const button = link(text, {});
    button->setProperty("helpContext", helpContext);
    QObject::connect(button, &QPushButton::clicked, button, [button] {
        button->setFocus();
        // sendEvent delivers before it returns, so the event can live on the stack.
        QKeyEvent f1(QEvent::KeyPress, Qt::Key_F1, Qt::NoModifier); // the main window answers it for all windows
        QApplication::sendEvent(button, &f1);
    });
    return button;
}

namespace {

// Edits the mirrors and the subdomain choice of a copy of the site. The caller takes the copy over
// only after OK, so Cancel leaves its own phrase as it was.
class TMirrorsEditDlg : public zqdlgs::TdlgSimple3
{
public:
    TMirrorsEditDlg(const TPhrase &site, std::function<QString(const QString &)> normalize)
        : TdlgSimple3(tr("Site mirrors"), tr("Add or remove site mirrors of your competitors here"), 4124), Site(site),
          m_normalize(std::move(normalize)), m_lines(named("edMirrors", editor(Site.Mirrors)))
    {
        setWindowTitle(tr("Website mirror"));
        m_lines->setLineWrapMode(QPlainTextEdit::NoWrap);
        auto subdomains = named("chSubDomain", editor(Site.Subdomains, tr("Include &subdomains")));
        subdomains->setProperty("helpContext", 4123);
        setContent(column({
            subdomains,
            text(tr("Pages found on my.competitor.com will be reported as found on competitor.com."), "hint_text"),
            space(4),
            grow(field(tr("Competitors’ site &mirrors (domains and URLs, each on a new line):"), m_lines)),
            row({HelpLink(tr("More examples"), 4126), stretch}),
        }));
        m_lines->setFocus();
    }

    void accept() override
    {
        // All lines are checked before one is changed, so after a refusal the user finds the text
        // as typed.
        if (tellWrongLine(m_lines, m_normalize))
            return;
        for (QString &mirror : Site.Mirrors)
            mirror = m_normalize(mirror.trimmed());
        // Empty entries go, and then doubles: two spellings of an address become equal only once
        // they are normalized.
        Site.Mirrors.removeAll(QString());
        Site.Mirrors.removeDuplicates();
        TdlgSimple3::accept();
    }

    // Declared before the editor pointer, because the editor's initializer reads it and members
    // are initialized in the order of declaration.
    TPhrase Site;

private:
    const std::function<QString(const QString &)> m_normalize;
    QPlainTextEdit *m_lines;
};

} // namespace

// value(0) gives a default phrase when there is none to edit, so the single page can always fill
// its fields from it.
TPhraseEditForm::TPhraseEditForm(const TPhraseEditConfig &config, const TPhrases &edited)
    : TdlgSimple3(config.Header, config.Info, config.HelpContext), m_config(config), m_editing(!edited.isEmpty()), m_phrases(edited),
      m_single(edited.value(0))
{
    setWindowTitle(config.Caption);
    // Must come before the focus and the first updateControls(), which use the widgets the page
    // creates.
    QLayout *const page = config.MultiEdit ? linesPage() : singlePage();
    auto marks = named("ImgSelect", new TImgSelect([this](int mark) { m_lines ? m_lines->MarkSelectedLines(mark) : m_name->SetImage(mark); }));
    setContent(column({grow(page), field(tr("Pick color to mark items:"), marks)}, 12));
    lblInfo()->setVisible(!config.Info.isEmpty());
    (m_lines ? m_lines : m_editing && config.ShowDescription ? findChild<QWidget *>("DescriptionEdit") : m_name)->setFocus();
    updateControls();
}

QLayout *TPhraseEditForm::linesPage()
{
    m_lines = named("MultiEdit", new TMultiImgEdit(m_config.AreAddresses ? zqUtils::Texts::Addresses : zqUtils::Texts::Phrases));
    m_lines->setMinimumHeight(220);
    m_lines->LoadLines(m_phrases);
    if (m_editing) {
        m_lines->setReadOnly(true);
        // Has to follow setReadOnly, which sets these flags itself and would leave out selecting
        // by keyboard.
        m_lines->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
        m_lines->selectAll(); // one click marks them all
    }
    connect(m_lines, &QPlainTextEdit::textChanged, this, &TPhraseEditForm::updateControls);
    return field(m_config.NameText.isEmpty() ? tr("Phrases:") : m_config.NameText, m_lines);
}

QLayout *TPhraseEditForm::singlePage()
{
    m_name = named("NameEdit", new TImgEdit);
    m_name->setText(m_single.Text);
    m_name->SetImage(m_single.Mark);
    // An existing phrase keeps its text, since its history hangs on it; only what is around the
    // name can change.
    m_name->setReadOnly(m_editing);
    connect(m_name, &QLineEdit::textChanged, this, &TPhraseEditForm::updateControls);
    QVBoxLayout *const name = field(m_config.NameText.isEmpty() ? tr("Name:") : m_config.NameText, m_name);
    // The label is kept so that updateControls() can colour it.
    m_nameLabel = name->itemAt(0)->widget();
    QList<LayoutItem> items{name};
    if (m_config.ShowDescription)
        items += field(tr("&Description:"), named("DescriptionEdit", editor(m_single.Description)));
    if (m_config.Mirror) {
        m_mirrors = named("lbMirrors", link({}, [this] { editMirrors(); }));
        items += row({m_mirrors, stretch});
    }
    return column(items, 12);
}

// Needs the page with many lines; without MultiEdit there is no editor to append to.
void TPhraseEditForm::AddLines(const QString &lines)
{
    const bool isTyped = m_lines->document()->isModified();
    m_lines->appendPlainText(m_lines->TextsOf(lines));
    // Appending sets the modified flag, so its old value is put back: imported lines alone don't
    // make reject() ask, while what the user typed earlier still does.
    m_lines->document()->setModified(isTyped);
}

void TPhraseEditForm::editMirrors()
{
    TMirrorsEditDlg dialog(m_single, [this](const QString &text) { return normalized(text); });
    // The whole phrase is replaced, but the dialog changed only mirrors and subdomains, and a
    // newly typed name is still in its field until takeSingle() reads it.
    if (dialog.exec())
        m_single = dialog.Site;
    updateControls();
}

void TPhraseEditForm::updateControls()
{
    const bool hasLines = m_lines && m_lines->blockCount() > 1; // a crawl brings thousands, one by one
    // The block count is at hand, while toPlainText() builds the whole text anew; doing that for
    // each of thousands of appended lines would grow with the square of their number.
    button(QDialogButtonBox::Ok)->setEnabled(hasLines || !(m_lines ? m_lines->toPlainText() : m_name->text()).trimmed().isEmpty());
    // A name that isn't blank but normalizes to nothing turns the label red. OK stays enabled, and
    // takeSingle() then explains what is wrong.
    if (m_name)
        styled(!m_name->text().trimmed().isEmpty() && normalized(m_name->text().trimmed()).isEmpty() ? "red" : "bold", m_nameLabel);
    if (m_mirrors)
        m_mirrors->setText(m_single.Mirrors.isEmpty() ? tr("Site mirrors ...") : tr("Site mirrors (%1)...").arg(m_single.Mirrors.size()));
}

QString TPhraseEditForm::normalized(const QString &text) const
{
    return m_config.Normalize ? m_config.Normalize(text) : text;
}

// Puts the lines into the phrase list; false keeps the dialog open. When editing, only marks are
// taken over, because the editor shows the phrases sorted and each text once, while the result
// must match the given list entry by entry.
bool TPhraseEditForm::takeLines()
{
    const TPhrases lines = m_lines->StoreLines();
    if (m_editing) {
        QHash<QString, int> marks;
        for (const TPhrase &line : lines)
            marks[line.Text] = line.Mark;
        for (TPhrase &phrase : m_phrases)
            phrase.Mark = marks.value(phrase.Text, phrase.Mark);
        return true;
    }
    // Without Normalize every text is accepted, so plain phrases are never refused.
    if (m_config.Normalize && tellWrongLine(m_lines, m_config.Normalize))
        return false;
    m_phrases = lines;
    for (TPhrase &phrase : m_phrases)
        phrase.Text = normalized(phrase.Text);
    return true;
}

bool TPhraseEditForm::takeSingle()
{
    // When editing, the stored text is used as it is and isn't normalized again, so it can't turn
    // into another phrase.
    if (!m_editing)
        m_single.Text = normalized(m_name->text().trimmed());
    if (m_single.Text.isEmpty()) {
        tellWrong(m_name, wrongAddress());
        return false;
    }
    m_single.Description = m_single.Description.trimmed();
    m_single.Mark = m_name->Image();
    // The rest of the given phrase, such as Id, State and Checked, goes back with it.
    m_phrases = {m_single};
    return true;
}

void TPhraseEditForm::accept()
{
    if (m_lines ? takeLines() : takeSingle())
        TdlgSimple3::accept();
}

void TPhraseEditForm::reject()
{
    const bool isList = m_lines && !m_editing && m_lines->blockCount() > 1; // a single phrase is soon typed again
    // Lines that only came through AddLines are dropped without a question, as they left the
    // document unmodified.
    if (zqdlgs::MayDrop(this, isList && m_lines->document()->isModified()))
        TdlgSimple3::reject();
}

} // namespace JXSEPhrases
