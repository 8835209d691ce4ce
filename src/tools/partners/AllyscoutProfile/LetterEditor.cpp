/*
 * Turns a letter into an editable document and back, and offers the mail accounts to choose from.
 * SetText() fills the editor and picks the format by whether the letter has HTML; Text() walks the
 * document and builds the plain text and simple HTML side by side. The format box decides whether
 * the HTML is handed out and whether the buttons for bold, italic and links can be used. Switching
 * to plain text removes the formatting but keeps the addresses of links as text.
 */
#include "AllyscoutProfile/LetterEditor.h"
#include "Allycore/PartnerToolsUnit.h"
#include "core/Coreinst.h"
#include "framework/contracts/EMail.h"
#include "platform/network/SafeAddress.h"
#include "zqdlgs/Dialogs.h"
#include <QMenu>
#include <QShortcut>
#include <QTextBlock>
#include <QTextEdit>

using namespace Allycore;
using namespace zqStSkinCtrls;

namespace AllyscoutProfile {
namespace {

// Qt's own HTML would carry this machine's fonts into the mail.
void writeBody(const QTextDocument &document, QString &plain, QString &html)
{
    bool isLost = true; // a blank that comes next, as HTML shows none at a line's beginning, and one of several
    // Turns blanks that HTML would swallow into no-break spaces: of two blanks between words the
    // second is replaced, and a tab counts as four. The flag outlives the call, so a blank at the
    // start of a bold piece is seen to follow one that ended the piece before.
    const auto withBlanks = [&isLost](QString text) {
        for (QChar &c : text.replace('\t', "    ")) {
            if (c == ' ' && isLost)
                c = QChar::Nbsp;
            isLost = c == ' ' || c == '\n';
        }
        return text;
    };
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
        // Line breaks go between blocks, so the text neither begins nor ends with an extra one.
        if (block != document.begin()) {
            plain += '\n';
            html += "<br>";
            isLost = true;
        }
        // The step to the next piece is taken below, where linkGoesOn is worked out.
        for (auto piece = block.begin(); !piece.atEnd();) {
            const QTextCharFormat format = piece.fragment().charFormat();
            // A line break inside a block is stored as a line separator.
            const QString text = piece.fragment().text().replace(QChar::LineSeparator, u'\n'), address = format.anchorHref();
            // Escaping comes before the tags are put in, or they would be escaped as well.
            QString marked = HtmlEscape(withBlanks(text)).replace('\n', "<br>");
            if (format.fontWeight() > QFont::Normal)
                marked = "<b>" + marked + "</b>";
            if (format.fontItalic())
                marked = "<i>" + marked + "</i>";
            html += address.isEmpty() ? marked : "<a href=\"" + HtmlEscape(address) + "\">" + marked + "</a>";
            plain += text;
            // A link that is partly bold consists of several pieces; its address may follow only
            // the last of them.
            const bool linkGoesOn = !(++piece).atEnd() && piece.fragment().charFormat().anchorHref() == address;
            // Link text such as "our site" gets its address in brackets behind it. Text that
            // already ends with the address, not counting "mailto:", isn't given it twice.
            if (!address.isEmpty() && !linkGoesOn && !plain.endsWith(QString(address).remove("mailto:")))
                plain += " (" + address + ')';
        }
    }
}

// Address is both the initial value and the result, with a scheme added where the user left it
// out.
class TLinkDialog : public zqdlgs::TdlgSimple3
{
public:
    explicit TLinkDialog(const QString &address) : TdlgSimple3(tr("Link"), tr("Leave the address empty to remove a link.")), Address(address)
    {
        m_edit = named("edAddress", editor(Address, "https://"));
        setContent(form({{tr("&Address:"), m_edit}}));
        m_edit->setFocus();
    }
    void accept() override
    {
        const QString typed = Address.trimmed();
        const bool isComplete = typed.isEmpty() || typed.startsWith('<') || platform::IsSafeAddress(typed); // "<": a placeholder
        // An address that came with a scheme but didn't pass is refused here, not given a second
        // scheme.
        if (!isComplete && (typed.contains("://") || !QUrl(WithScheme(typed)).isValid()))
            return tellWrong(m_edit, tr("Please enter a web address."));
        // A slash speaks for a web address, so "host/@name" isn't taken for a mailbox.
        const bool isMail = typed.contains('@') && !typed.contains('/');
        Address = isComplete ? typed : isMail ? "mailto:" + typed : WithScheme(typed);
        TdlgSimple3::accept();
    }

    QString Address;

private:
    QLineEdit *m_edit;
};

} // namespace

TLetterEditor::TLetterEditor(Use use, QList<FormLine> linesAbove)
    : m_subject(named("edSubject", new QLineEdit)), m_body(named("edBody", new QTextEdit)), m_format(named("cbFormat", new QComboBox))
{
    m_format->addItems({tr("Plain text"), tr("HTML")});
    // Pasted text arrives without its formatting, of which writeBody() could carry only bold,
    // italic and links.
    m_body->setAcceptRichText(false);
    m_body->setTabChangesFocus(true);
    m_body->setAccessibleName(tr("Text of the letter"));
    const auto tool = [](const char *name, const char *picture, const QString &tip, const QKeySequence &key, Action action) {
        QToolButton *made = named(name, toolButton(picture, tip + " (" + key.toString() + ')', std::move(action)));
        connect(new QShortcut(key, made), &QShortcut::activated, made, &QToolButton::click); // its own would miss what is typed at once
        // A click must not take the focus from the text that is being formatted.
        made->setFocusPolicy(Qt::NoFocus);
        return made;
    };
    m_bold = tool("btnBold", "editor/bold", tr("Bold"), QKeySequence::Bold,
                  [this] { m_body->setFontWeight(m_body->fontWeight() > QFont::Normal ? QFont::Normal : QFont::Bold); });
    m_italic = tool("btnItalic", "editor/italic", tr("Italic"), QKeySequence::Italic, [this] { m_body->setFontItalic(!m_body->fontItalic()); });
    m_link = tool("btnLink", "editor/link", tr("Link"), Qt::CTRL | Qt::Key_L, [this] { insertLink(); });
    m_bold->setCheckable(true);
    m_italic->setCheckable(true);

    QList<LayoutItem> tools{m_format, m_bold, m_italic, m_link, stretch};
    if (use == ForTemplate)
        tools += placeholderButton();
    linesAbove += {{tr("S&ubject:"), m_subject}, {tr("F&ormat:"), row(tools)}};
    setLayout(fill(column({form(linesAbove), grow(m_body)})));
    // activated() comes only from the user, so SetText() can set the format without changeFormat()
    // rewriting the text. showState() has to follow both, hence the other signal.
    connect(m_format, &QComboBox::activated, this, &TLetterEditor::changeFormat);
    connect(m_format, &QComboBox::currentIndexChanged, this, &TLetterEditor::showState);
    connect(m_body, &QTextEdit::currentCharFormatChanged, this, &TLetterEditor::showState);
    showState();
}

QWidget *TLetterEditor::placeholderButton()
{
    const std::pair<const char *, QString> placeholders[] = {
        {"<PartnerDomain>", tr("The partner's domain")}, {"<MyProjectUrl>", tr("My site's address")},
        {"<MyProjectDescription>", tr("My project's description")}, {"<MyEmailName>", tr("My name")},
        {"<MyEmail>", tr("My e-mail address")}, {"<MyAdditionalText>", tr("My additional text")}};
    const auto menu = new QMenu;
    for (const auto &[name, meaning] : placeholders) {
        menu->addAction(meaning + '\t' + name, this, [this, name = QString(name)] {
            // The menu is a popup of its own, so the editor's window still knows which field was
            // in use. Anything but the subject means the body.
            if (window()->focusWidget() == m_subject)
                return m_subject->insert(name);
            m_body->insertPlainText(name);
            m_body->setFocus();
        });
    }
    QPushButton *opener = named("btnPlaceholder", menuButton(tr("Insert &placeholder"), menu));
    opener->setFocusPolicy(Qt::TabFocus); // the field that it is for keeps the focus
    return opener;
}

void TLetterEditor::SetText(const TLetterText &text)
{
    m_subject->setText(text.Subject);
    m_format->setCurrentIndex(text.BodyHtml.has_value());
    // Clears what the previous letter left as the current format, before the new text comes in.
    m_body->setCurrentCharFormat({});
    if (text.BodyHtml)
        m_body->setHtml(*text.BodyHtml);
    else
        m_body->document()->setPlainText(text.Body);
    // Loading isn't typing: TTemplatesPage::IsTyped() relies on this mark.
    m_body->document()->setModified(false);
    m_body->moveCursor(QTextCursor::Start);
}

// The plain text is filled in for both formats. BodyHtml is set only for HTML, and SetText()
// recognises the format by that.
TLetterText TLetterEditor::Text() const
{
    QString plain, html;
    writeBody(*m_body->document(), plain, html);
    return {m_subject->text(), plain, isHtml() ? std::optional<QString>("<html><body>" + html + "</body></html>") : std::nullopt};
}

void TLetterEditor::changeFormat()
{
    if (isHtml())
        return;
    // Taken before the formatting goes, as it contains the addresses of the links.
    const QString plain = Text().Body;
    QTextCursor all(m_body->document());
    all.select(QTextCursor::Document);
    // Replacing the text through a cursor keeps the undo history, which setPlainText() would
    // clear.
    all.insertText(plain, {});
    m_body->setCurrentCharFormat({});
}

void TLetterEditor::insertLink()
{
    QTextCursor cursor = m_body->textCursor();
    TLinkDialog dialog(cursor.charFormat().anchorHref());
    if (!dialog.exec())
        return;
    // The format at the cursor without its link; bold and italic stay.
    QTextCharFormat plain = cursor.charFormat();
    for (const int property : {QTextFormat::IsAnchor, QTextFormat::AnchorHref, QTextFormat::TextUnderlineStyle, QTextFormat::ForegroundBrush})
        plain.clearProperty(property);
    // With an empty address this remains equal to plain, and so applying it to a selection removes
    // the link.
    QTextCharFormat link = plain;
    if (!dialog.Address.isEmpty()) {
        link.setAnchor(true);
        link.setAnchorHref(dialog.Address);
        link.setFontUnderline(true);
        link.setForeground(palette().link());
    }
    if (cursor.hasSelection())
        cursor.setCharFormat(link);
    else
        cursor.insertText(QString(dialog.Address).remove("mailto:"), link);
    // Drops the selection and goes behind the link, where typing continues.
    cursor.setPosition(cursor.selectionEnd());
    m_body->setTextCursor(cursor);
    m_body->setCurrentCharFormat(plain); // for what is typed next
    m_body->setFocus();
}

void TLetterEditor::showState()
{
    for (QWidget *tool : {m_bold, m_italic, m_link})
        tool->setEnabled(isHtml());
    m_bold->setChecked(m_body->fontWeight() > QFont::Normal);
    m_italic->setChecked(m_body->fontItalic());
}

TAccountBox::TAccountBox(int id)
{
    setMinimumWidth(380);
    Load(id);
}

// The first entry has id -1 and stands for the default account. Without an account manager it is
// the only one.
void TAccountBox::Load(int id)
{
    clear();
    const auto accounts = GetEmailAccountManager();
    const auto standard = accounts ? accounts->GetDefault() : nullptr;
    addItem(standard ? tr("Default account (%1)").arg(standard->Get().Address) : tr("No account is chosen"), -1);
    for (int i = 0; accounts && i < accounts->Count(); ++i) {
        const jxEMailAccounts::EmailAccount account = accounts->Item(i)->Get();
        addItem(account.Name.isEmpty() ? account.Address : account.Name + " (" + account.Address + ')', accounts->Item(i)->ID());
    }
    // An id that no longer exists falls back to the first entry, after which Id() returns -1.
    setCurrentIndex(std::max(0, findData(id)));
}

bool OfferMailSettings()
{
    const auto mail = core::manager<jxEMail::IjxEMailManager>("jxEMail");
    // False as well when the mail component isn't there.
    return mail && mail->NewEMail()->OfferSettings();
}

} // namespace AllyscoutProfile
