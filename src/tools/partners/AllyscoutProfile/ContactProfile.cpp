/*
 * Lets the user edit a project's letter options and letter templates in one tabbed dialog and
 * stores both together on acceptance. Most fields write straight into m_options or m_mailboxes, to
 * which editor() ties them; the accounts and the additional text are collected in accept(). The
 * templates page keeps its own working list, and the text in its editor reaches that list when
 * Templates() is called. The boxes of the cycle refer to templates by id and are refilled from
 * that list at each change of tab. SaveCorrespondence() is called only after accept() has made its
 * checks.
 */
#include "AllyscoutProfile/ContactProfile.h"
#include "Allycore/Database.h"
#include "Allycore/KernelMail.h"
#include "AllyscoutProfile/LetterEditor.h"
#include "ZQEMailFindC/ZQEMailFindCmp.h"
#include "framework/contracts/Host.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QListWidget>
#include <QMessageBox>
#include <QTextEdit>

using namespace Allycore;
using namespace zqStSkinCtrls;

namespace AllyscoutProfile {
namespace {

// The list of templates beside the editor of the chosen one.
class TTemplatesPage : public QWidget
{
public:
    explicit TTemplatesPage(const QList<TTemplate> &templates);
    const QList<TTemplate> &Templates(); // with what has been typed
    std::pair<QWidget *, QString> ShowWrong(); // the field of a template that can't be sent so, and why
    // SetText() clears the document's modified mark with each choice, so choose() saves an earlier
    // one in m_isTyped.
    bool IsTyped() const { return m_isTyped || m_editor->BodyEdit()->document()->isModified(); }

private:
    void choose(int index);
    void add();
    void rename();
    void remove();
    std::optional<QString> askName(const QString &header, const QString &name);

    // Runs parallel to the rows of m_list: the same index means the same template in both, so
    // add() and remove() must change both.
    QList<TTemplate> m_templates;
    // m_shown is the index of the template in the editor, -1 for none. The first template added
    // gets id -1, the next -2, so none of them is 0, which listTemplates() uses for "(none)".
    int m_shown = -1, m_lastId = 0; // new ones count downwards
    bool m_isTyped = false;
    QListWidget *const m_list = named("lstTemplates", new QListWidget);
    TLetterEditor *const m_editor = new TLetterEditor(TLetterEditor::ForTemplate);
    QPushButton *const m_rename = named("btnRename", button(tr("Re&name..."), [this] { rename(); }));
    QPushButton *const m_delete = named("btnDelete", button(tr("&Delete"), [this] { remove(); }));
};

// Asks for a name and stays open until it is neither empty nor taken. When renaming, the caller
// must leave the present name out of the taken ones.
class TNameDialog : public zqdlgs::TdlgSimple3
{
public:
    TNameDialog(const QString &header, const QString &name, const QStringList &taken)
        : TdlgSimple3(header, tr("Only you see the name of a template.")), m_taken(taken)
    {
        m_edit->setMaxLength(MaxName);
        m_edit->setText(name);
        m_edit->selectAll();
        setContent(form({{tr("&Name:"), m_edit}}));
        m_edit->setFocus();
    }
    // Trims the ends and turns inner runs of blanks into one, so "  First   letter " becomes
    // "First letter". The checks and the caller both use this form, and a name of blanks alone
    // counts as empty.
    QString Name() const { return m_edit->text().simplified(); }
    void accept() override
    {
        if (Name().isEmpty())
            return tellWrong(m_edit, tr("Please enter a name."));
        // Case doesn't tell names apart: "first letter" is refused beside "First letter".
        if (m_taken.contains(Name(), Qt::CaseInsensitive))
            return tellWrong(m_edit, tr("Another template has this name."));
        TdlgSimple3::accept();
    }

private:
    const QStringList m_taken;
    QLineEdit *const m_edit = named("edName", new QLineEdit);
};

TTemplatesPage::TTemplatesPage(const QList<TTemplate> &templates) : m_templates(templates)
{
    for (const TTemplate &each : templates)
        m_list->addItem(each.Name);
    m_list->setAccessibleName(tr("Templates"));
    QPushButton *adder = named("btnAdd", button(tr("&Add..."), [this] { add(); }));
    setLayout(row({grow(column({grow(m_list), row({adder, m_rename, m_delete})})), space(8), grow(m_editor, 3)}));
    connect(m_list, &QListWidget::currentRowChanged, this, &TTemplatesPage::choose);
    // With no templates, setCurrentRow(0) finds no row and emits nothing, so this call is what
    // disables the editor and the two buttons. Otherwise the next line goes on to choose(0)
    // through the signal.
    choose(-1);
    m_list->setCurrentRow(0);
}

// Writes the editor's content back into the shown template first, so it isn't const. The result
// refers to the member itself and changes with later edits.
const QList<TTemplate> &TTemplatesPage::Templates()
{
    if (m_shown >= 0)
        static_cast<TLetterText &>(m_templates[m_shown]) = m_editor->Text();
    return m_templates;
}

// Stops at the first template that fails. A missing subject comes before a missing text, and an
// unknown placeholder is reported only when both are there. The pointer is null when all templates
// pass.
std::pair<QWidget *, QString> TTemplatesPage::ShowWrong()
{
    for (int i = 0; i < Templates().size(); ++i) {
        const TTemplate &each = m_templates[i];
        const bool hasSubject = !each.Subject.trimmed().isEmpty(), isComplete = hasSubject && !each.Body.trimmed().isEmpty();
        const QString unknown = UnknownPlaceholder(each);
        if (isComplete && unknown.isEmpty())
            continue;
        // Runs choose(), so the field returned below already shows the failing template.
        m_list->setCurrentRow(i);
        return {hasSubject ? static_cast<QWidget *>(m_editor->BodyEdit()) : m_editor->SubjectEdit(),
                isComplete ? tr("Partners would read %1 as it stands. \"Insert placeholder\" offers what can be filled in.").arg(plain(unknown))
                           : tr("A template needs a subject and a text.")};
    }
    return {};
}

// The order matters: the modified mark is read before SetText() clears it, and Templates() writes
// the old text back while m_shown still names the old template. Setting m_shown earlier would put
// that text into the newly chosen one. For index -1, value() yields an empty template, which
// empties the editor.
void TTemplatesPage::choose(int index)
{
    m_isTyped = IsTyped();
    m_editor->SetText(Templates().value(index));
    m_shown = index;
    // rename() and remove() index m_templates with m_shown unchecked; they rely on their buttons
    // being disabled while nothing is chosen.
    for (QWidget *each : QList<QWidget *>{m_editor, m_rename, m_delete})
        each->setEnabled(index >= 0);
}

// Gives nothing when the user cancels.
std::optional<QString> TTemplatesPage::askName(const QString &header, const QString &name)
{
    QStringList taken;
    for (const TTemplate &each : m_templates)
        taken += each.Name;
    // A template may keep its own name or change only its case, from "First" to "first" for
    // instance.
    taken.removeOne(name);
    TNameDialog dialog(header, name, taken);
    return dialog.exec() ? std::optional(dialog.Name()) : std::nullopt;
}

void TTemplatesPage::add()
{
    if (const auto name = askName(tr("New template"), {})) {
        // The template must be in the list before its row is chosen, as choose() looks it up by
        // the row's index.
        m_templates += TTemplate{{}, --m_lastId, *name};
        m_list->addItem(*name);
        m_list->setCurrentRow(m_list->count() - 1);
        m_editor->SubjectEdit()->setFocus();
    }
}

void TTemplatesPage::rename()
{
    if (const auto name = askName(tr("Rename template"), m_templates[m_shown].Name))
        m_list->currentItem()->setText(m_templates[m_shown].Name = *name);
}

void TTemplatesPage::remove()
{
    // Kept because m_shown becomes -1 as soon as the row is deselected.
    const int index = m_shown;
    const QString question = tr("Delete the template \"%1\"?").arg(m_templates[index].Name);
    if (!zqdlgs::MayLose(this, tr("Delete template"), question))
        return;
    // Deselecting first writes the editor back while the indexes still match. Later row changes
    // then find m_shown at -1 and can't write the deleted template's text into the one that moved
    // up.
    m_list->setCurrentRow(-1);
    m_templates.removeAt(index);
    // takeItem() hands the item over to the caller, who has to delete it.
    delete m_list->takeItem(index);
    // The next template moves into the place of the deleted one. Deleting row 2 of three leaves
    // two rows and chooses row 1; deleting the only one gives -1, so nothing is chosen.
    m_list->setCurrentRow(std::min(index, m_list->count() - 1));
}

class TContactProfileForm : public zqdlgs::TdlgSimple3
{
public:
    explicit TContactProfileForm(int projectId);
    void accept() override;
    void reject() override
    {
        // Text typed into a template is known to the templates page, whose editor is reloaded with
        // each choice. If there is none, MayDropTexts() decides.
        if (m_templates->IsTyped() ? zqdlgs::MayDrop(this, true) : zqdlgs::MayDropTexts(this))
            TdlgSimple3::reject();
    }

private:
    // These are used as tab indexes, so they must follow the order in which the constructor adds
    // the tabs.
    enum Page { CyclePage, TemplatesPage, SenderPage, AddressesPage };
    QLayout *cyclePage();
    QLayout *senderPage();
    QLayout *addressesPage();
    void listTemplates();
    void refuse(Page page, QWidget *field, const QString &why);

    const int m_project;
    // Must stay declared before the account boxes and m_mailboxes, whose initialisers read it.
    TEmailOptions m_options;
    QStringList m_mailboxes;
    TTemplatesPage *const m_templates;
    std::array<QComboBox *, 3> m_steps{};
    TAccountBox *const m_personal = named("cbAccountPersonal", new TAccountBox(m_options.AccountPersonal));
    TAccountBox *const m_automatic = named("cbAccountAutomatic", new TAccountBox(m_options.AccountAutomatic));
    // Stays null when there was an account as the dialog opened.
    QLabel *m_noAccount = nullptr;
    QPlainTextEdit *m_mailboxesEdit = nullptr, *m_additional = nullptr;
    QTabWidget *m_pages;
};

TContactProfileForm::TContactProfileForm(int projectId)
    : TdlgSimple3(tr("Correspondence settings"), tr("Choose which letters your partners get, from whom, and how their addresses are found."), 17024),
      m_project(projectId), m_options(GetEmailOptions(projectId)), m_mailboxes(m_options.PredefinedEmails.split('\n', Qt::SkipEmptyParts)),
      m_templates(new TTemplatesPage(GetTemplateForProject(projectId)))
{
    m_pages = named("pgcSettings", tabs({{tr("Automatic cycle"), cyclePage()}, {tr("Templates"), m_templates}, {tr("Sender"), senderPage()},
                                         {tr("Address search"), addressesPage()}}));
    // This page is a widget with a layout of its own, so it takes over the margins of the first
    // page to line up with it.
    m_templates->layout()->setContentsMargins(m_pages->widget(CyclePage)->layout()->contentsMargins());
    connect(m_pages, &QTabWidget::currentChanged, this, &TContactProfileForm::listTemplates);
    // The signal comes with a change of tab, so the first filling needs its own call.
    listTemplates();
    setContent(column({grow(m_pages)}));
    // Tab moves on from these fields instead of being typed. This comes after setContent(), when
    // the pages belong to the dialog and findChildren() reaches them.
    for (QPlainTextEdit *lines : findChildren<QPlainTextEdit *>())
        lines->setTabChangesFocus(true);
    resize(900, 660);
}

QLayout *TContactProfileForm::cyclePage()
{
    for (size_t step = 0; step < m_steps.size(); ++step) {
        QComboBox *box = m_steps[step] = new QComboBox;
        box->setObjectName(QString("cbTemplate%1").arg(step + 1));
        box->setMinimumWidth(280);
        // activated() comes only from the user. With currentIndexChanged(), clearing and refilling
        // the box in listTemplates() would overwrite the chosen template.
        connect(box, &QComboBox::activated, this, [=, this] { m_options.Templates[step] = box->currentData().toInt(); });
    }
    QSpinBox *rate = named("edPerMinute", editor(m_options.PerMinute, 1, 600));
    rate->setAccessibleName(tr("Letters a minute"));
    return column({
        group(tr("Letters of the cycle"), form({
            {tr("&First letter:"), row({m_steps[0], stretch})},
            {tr("&Second letter:"), row({m_steps[1], stretch})},
            {tr("&Third letter:"), row({m_steps[2], stretch})},
            {tr("&Days between letters:"), row({named("edPeriod", editor(m_options.CyclePeriod, 1, 365)), stretch})},
            {"", named("cbTrash", editor(m_options.MoveToTrash, tr("&Move a site to the trash when as many days have passed after its last letter")))},
        })),
        group(tr("Sending"), column({
            named("cbHtml", editor(m_options.HtmlFormat, tr("Send the letters as HTM&L, not as plain text"))),
            row({enables(named("cbLimit", editor(m_options.RateLimited, tr("S&end at most"))), {rate}), rate, tr("letters a minute"), stretch}),
        })),
        stretch,
    });
}

QLayout *TContactProfileForm::senderPage()
{
    QList<LayoutItem> accounts{form({{tr("For &personal letters:"), m_personal}, {tr("For the &automatic cycle:"), m_automatic}})};
    // Load() puts the entry for the default account first, so a count of 1 means that no account
    // follows it.
    if (m_personal->count() == 1) {
        m_noAccount = text(tr("You have no mail account yet. <a href='add'>Add one</a>"), "", [this](const QString &) {
            core::Host()->showSettings({}, "mail transfer");
            // Id() is read before Load() clears the box, so the choice survives the reloading.
            m_personal->Load(m_personal->Id());
            m_automatic->Load(m_automatic->Id());
            m_noAccount->setVisible(m_personal->count() == 1);
        });
        accounts += m_noAccount;
    }
    m_additional = named("edAdditional", new QPlainTextEdit(m_options.AdditionalInfo.join('\n')));
    m_additional->setTabChangesFocus(true);
    return column({
        group(tr("Mail accounts"), column(accounts)),
        grow(group(tr("Additional text"), grow(field(tr("&What the placeholder \"My additional text\" stands for in templates:"),
                                                     m_additional)))),
    });
}

QLayout *TContactProfileForm::addressesPage()
{
    QSpinBox *pages = named("edPages", editor(m_options.ScanDepth, 0, 1000));
    pages->setSpecialValueText(tr("0: sites aren't read"));
    QList<FormLine> lines{
        {tr("&Pages to read of a site:"), row({pages, stretch})},
        {tr("&Addresses to keep of a site:"), row({named("edMaxEmails", editor(m_options.MaxEmails, 1, 20)), stretch})},
        {"", named("cbOwnDomain", editor(m_options.ExactSearch, tr("Only addresses at the site's &own domain")))}};
    // An option whose lookup isn't offered gets no box, and its loaded value is saved again
    // unchanged.
    const ZQEMailFind::TLookups lookups = ZQEMailFindC::TZQEMailFindCmp().Lookups();
    if (lookups.SiteDetails)
        lines += FormLine{"", named("cbSiteDetails", editor(m_options.UseAlexa, tr("Also ask the &site-details service")))};
    if (lookups.Whois)
        lines += FormLine{"", named("cbWhois", editor(m_options.UseWhois, tr("Also ask the Internet &registries")))};
    m_mailboxesEdit = named("edMailboxes", editor(m_mailboxes));
    m_mailboxesEdit->setPlaceholderText(tr("One name a line, such as webmaster or info"));
    m_mailboxesEdit->setAccessibleName(tr("Mailboxes"));
    QCheckBox *guess = named("cbPredefined", editor(m_options.UsePredefined, tr("Write to these &mailboxes at the site's domain:")));
    return column({group(tr("Where addresses are found"), form(lines)),
                   grow(group(tr("When a site tells no address"), grow(column({enables(guess, {m_mailboxesEdit}), grow(m_mailboxesEdit)}))))});
}

// Templates may have been added, renamed or deleted on their page, so the boxes are rebuilt while
// m_options keeps the chosen ids.
void TContactProfileForm::listTemplates()
{
    for (size_t step = 0; step < m_steps.size(); ++step) {
        QComboBox *box = m_steps[step];
        box->clear();
        box->addItem(tr("(none)"), 0);
        for (const TTemplate &each : m_templates->Templates())
            box->addItem(each.Name, each.Id);
        // findData() gives -1 for an id that isn't in the list, and max() turns that into row 0,
        // "(none)".
        box->setCurrentIndex(std::max(0, box->findData(m_options.Templates[step])));
    }
}

// The page is opened first, so that the field is visible when it is marked.
void TContactProfileForm::refuse(Page page, QWidget *field, const QString &why)
{
    m_pages->setCurrentIndex(page);
    tellWrong(field, why);
}

void TContactProfileForm::accept()
{
    if (const auto [field, why] = m_templates->ShowWrong(); field)
        return refuse(TemplatesPage, field, why);
    // Names may be parted by lines, commas or blanks: "webmaster, info" becomes the two names
    // webmaster and info.
    const QStringList names = m_mailboxes.join(' ').replace(',', ' ').simplified().split(' ', Qt::SkipEmptyParts);
    // The name is tested as part of a complete address, for which any domain will do.
    const auto isName = [](const QString &name) { return zqVaxoUtils::ValidateEMail(name + "@a.test"); };
    // The names are checked only if they are to be used. The test for an empty list is needed
    // because all_of() is true for one.
    if (m_options.UsePredefined && (names.isEmpty() || !std::ranges::all_of(names, isName)))
        return refuse(AddressesPage, m_mailboxesEdit, tr("Please enter what stands before the @, such as webmaster or info."));
    m_options.PredefinedEmails = names.join('\n');
    m_options.AdditionalInfo = m_additional->toPlainText().split('\n');
    m_options.AccountPersonal = m_personal->Id();
    m_options.AccountAutomatic = m_automatic->Id();
    // The steps may hold negative ids of templates added in this dialog, which mean something only
    // together with the list passed beside them.
    SaveCorrespondence(m_project, m_options, m_templates->Templates());
    TdlgSimple3::accept();
}

} // namespace

bool ContactProfile(int projectId)
{
    // Must come before the form, whose constructor reads the project's templates. It happens even
    // if the user then cancels.
    CopyShippedTemplates(projectId);
    return TContactProfileForm(projectId).exec() == QDialog::Accepted;
}

} // namespace AllyscoutProfile
