/*
 * Lets the user edit one contact and its message texts, and writes them back only when all checks
 * have passed. The constructor fills the widgets from m_contact: the line edits are kept in
 * m_fields under their attributes, the messages in m_messages by kind. That kind is also the index
 * into MessageKinds and of the tab page, so the three must keep the same order. accept() runs
 * checkFields() and checkWeekReport(), then writeContact() moves everything into m_contact, where
 * the caller fetches it.
 */
#include "monitoring/ContactEdit.h"
#include "core/Coreinst.h"
#include "monitoring/Page.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/TypedText.h"
#include <QKeyEvent>
#include <QMessageBox>
#include <QMimeData>
#include <QRegularExpression>
#include <QSyntaxHighlighter>

using namespace zqStSkinCtrls;
using zqStSkinTree::TCell;

namespace monitoring {
namespace {

// Marks the tags that the online service fills in: whole words, in capitals.
class TUpperSynGeneralSyn : public QSyntaxHighlighter
{
public:
    // With the tags NAME and REPORT the pattern is \b(NAME|REPORT)\b: it finds the word in <NAME>,
    // but not in NAMES or name. The tags are not escaped, so they must be plain words.
    TUpperSynGeneralSyn(QTextDocument *document, const QStringList &tags) : QSyntaxHighlighter(document), m_tags("\\b(" + tags.join(u'|') + ")\\b") {}

private:
    void highlightBlock(const QString &line) override
    {
        QTextCharFormat format;
        format.setForeground(zqStSkins::SkinManager().getColor("ok"));
        format.setFontWeight(QFont::Bold);
        for (const auto &tag : m_tags.globalMatch(line))
            setFormat(int(tag.capturedStart()), int(tag.capturedLength()), format);
    }

    const QRegularExpression m_tags;
};

// One line, which unlike a QLineEdit can have a highlighter.
class TSubjectEdit : public QPlainTextEdit
{
public:
    TSubjectEdit()
    {
        setLineWrapMode(NoWrap);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        setFixedHeight(QLineEdit().sizeHint().height());
    }

private:
    void keyPressEvent(QKeyEvent *event) override
    {
        // An ignored key goes on to the parent, so Enter reaches the dialog instead of starting a
        // second line.
        event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter ? event->ignore() : QPlainTextEdit::keyPressEvent(event);
    }
    // Pasted line breaks become blanks, so "Site\nis down" arrives as "Site is down"; the key
    // filter above does not see pasted text.
    void insertFromMimeData(const QMimeData *source) override { insertPlainText(source->text().simplified()); }
};

// The setting is written as soon as the hint is given, so it comes once for these settings, not
// once for each contact.
void tellOfSpamAct()
{
    const auto settings = core::Storage()->Section(PluginName);
    if (settings->Read("RemoveAllSignsShow").toBool())
        return;
    settings->Write("RemoveAllSignsShow", true);
    zqVaxoUtils::MessageToMeX(PluginName, -1, QObject::tr("To have your reports compliant with the CAN-SPAM Act requirements, please insert your company’s "
                                                          "physical address and contact details under the REPORT tag."),
                              core::LogWarning | core::HidesByItself);
}

} // namespace

TfmContactEdit::TfmContactEdit(const TmonObject &contact, bool hasBasicServices)
    : TdlgSimple3(tr("Contact preferences"), tr("Enter the contact information and choose the reports and notifications to send to this contact"), 9002),
      m_contact(contact), m_hasBasicServices(hasBasicServices)
{
    setWindowTitle(tr("Contact preferences"));
    QLayout *fields = form({
        {tr("&Contact:"), row({addField("edLabel", "cl_Label"), grow(text(tr("e.g. Hosting company"), "hint_text"))})},
        {tr("&Name of Recipient:"), row({addField("edName", "cl_Name"), grow(text(tr("e.g., John Smith (to be used instead of the &lt;NAME&gt; tag)"), "hint_text"))})},
        {tr("E-mail &to:"), row({addField("edEmail", "cl_Email"), stretch})},
        {tr("E-mail &from:"), row({addField("edReplyEmail", "cl_EmailReplay"), stretch})},
    });

    // Must exist before the loop below, as addMessage() puts it on the page of the weekly report.
    m_noSigns = named("cbRemoveSorvaneInfo", new QCheckBox(tr("Remove all signs of Sorvane from the report")));
    m_noSigns->setChecked(Receives(contact, "cl_noSorvane"));
    // Connected after setChecked(), so that merely opening a contact which has this set does not
    // bring the hint.
    connect(m_noSigns, &QCheckBox::toggled, this, [](bool on) { on ? tellOfSpamAct() : void(); });
    QList<Tab> pages;
    QList<LayoutItem> boxes;
    // addMessage() appends to m_messages, so the kinds must be added in ascending order, and only
    // after the call is m_messages[kind] there.
    for (int kind = 0; kind < int(MessageKinds.size()); ++kind) {
        pages += {tr(MessageKinds[kind].Caption), addMessage(kind)};
        boxes << m_messages[kind].wanted << space(6);
    }
    m_templates = named("pcTemplates", secondTabs(pages));
    m_tags = named("KeywordsTree", new zqStSkinTree::TTree);
    m_tags->setColumns({{.caption = tr("TAGS"), .width = 110, .sortable = false}, {.caption = tr("Description"), .stretch = true, .sortable = false}});
    m_tags->setIndentation(0);
    // showTags() writes into m_tags, which therefore has to be made first. The pages were added
    // before this connection, so the tags of the first one are shown by hand.
    connect(m_templates, &QTabWidget::currentChanged, this, &TfmContactEdit::showTags);
    showTags(0);
    QSplitter *texts = split(Qt::Horizontal, {m_templates, m_tags});
    texts->setChildrenCollapsible(false);
    texts->setSizes({690, 370});

    QPushButton *restore = named("btnRestoreDefault", zqStSkinCtrls::button(tr("&Restore Default"), [this] {
        QStringList own;
        for (int kind = 0; kind < m_messages.size(); ++kind) {
            const TMessageTemplate original = m_defaults.Template(kind);
            const auto &[wanted, subject, body] = m_messages[kind];
            // Compared with all runs of white space reduced to one blank, so an added empty line
            // does not count as the user's own text, but a changed word does.
            if ((subject->toPlainText() + u'\n' + body->toPlainText()).simplified() != (original.Subject + u'\n' + original.Body).simplified())
                own += wanted->text();
        }
        if (!own.isEmpty() && !zqdlgs::MayLose(this, tr("Confirmation"), tr("Do you want to replace your own texts of these messages?"), own))
            return;
        // Replaces the texts of all kinds, not just of the open page; the check boxes and the
        // contact's fields stay.
        for (int kind = 0; kind < m_messages.size(); ++kind)
            showTemplate(kind, m_defaults.Template(kind));
    }));
    m_applyAll = named("btnApllyAll", zqStSkinCtrls::button(tr("&Apply all message templates to all contacts")));
    m_applyAll->setCheckable(true); // it happens with OK
    setContent(column({
        fields,
        group(tr("Send these reports and notifications:"), row(boxes << stretch)),
        grow(group(tr("Message templates (you can customize all messages using the TAGS from the list below)"), grow(texts))),
    }), {restore, m_applyAll});
    resize(1100, 700);
    m_fields["cl_Label"]->setFocus();
}

// Entering the field in m_fields is all that writeContact() needs to save it under the same
// attribute.
QLineEdit *TfmContactEdit::addField(const char *name, const char *attribute)
{
    QLineEdit *field = m_fields[attribute] = named(name, new QLineEdit(m_contact.GetValue(attribute)));
    field->setFixedWidth(320);
    return field;
}

QLayout *TfmContactEdit::addMessage(int kind)
{
    const Message message{named(MessageKinds[kind].Box, new QCheckBox(tr(MessageKinds[kind].Caption))), new TSubjectEdit, new QPlainTextEdit};
    // Before showTemplate(), which takes its editors from this list.
    m_messages += message;
    message.wanted->setChecked(Receives(m_contact, MessageKinds[kind].Switch));
    message.subject->setObjectName(QString("edSubject%1").arg(kind));
    message.body->setObjectName(QString("edBody%1").arg(kind));
    message.body->setAccessibleName(tr("Message"));
    QFont font("Courier New");
    font.setStyleHint(QFont::Monospace);
    font.setPixelSize(13);
    for (QPlainTextEdit *editor : {message.subject, message.body}) {
        editor->setFont(font);
        editor->setTabChangesFocus(true);
        // The document owns its highlighter, so nobody has to delete it.
        new TUpperSynGeneralSyn(editor->document(), m_defaults.Tags(kind));
    }
    showTemplate(kind, ReadTemplate(m_contact, kind));
    QVBoxLayout *page = column({form({{tr("Subject:"), message.subject}}), grow(message.body)});
    if (kind == WeekReport)
        page->addWidget(m_noSigns);
    return page;
}

void TfmContactEdit::showTemplate(int kind, const TMessageTemplate &message)
{
    // setPlainText() passes by both filters of TSubjectEdit, so a stored line break has to be
    // removed here.
    m_messages[kind].subject->setPlainText(message.Subject.simplified());
    m_messages[kind].body->setPlainText(message.Body);
}

void TfmContactEdit::showTags(int kind)
{
    m_tags->Clear();
    for (const QString &tag : m_defaults.Tags(kind))
        m_tags->add({TCell{.text = tag, .style = "green_bold"}, m_defaults.Description(tag)});
}

// A tag in angle brackets, as the dialog's own hint writes it, is no markup.
QString TfmContactEdit::bodyOf(int kind) const
{
    QString body = m_messages[kind].body->toPlainText();
    // Has to come before WithoutMarkup(), which would take <NAME> for an element and drop it.
    // "Dear <NAME>" thus becomes "Dear NAME".
    for (const QString &tag : m_defaults.Tags(kind))
        body.replace(u'<' + tag + u'>', tag);
    return WithoutMarkup(body);
}

bool TfmContactEdit::checkFields()
{
    const auto isGiven = [](const QString &value) { return !value.isEmpty(); };
    const struct { const char *attribute; bool (*passes)(const QString &); const char *problem; } checks[] = {
        {"cl_Label", isGiven, "Contact name is missing"},
        {"cl_Name", isGiven, "Name of recipient is missing"},
        {"cl_Email", zqVaxoUtils::ValidateEMail, "Email address is invalid or missing"},
        {"cl_EmailReplay", zqVaxoUtils::ValidateEMail, "Email address is invalid or missing"},
    };
    // Stops at the first failure, in the order of the table, so the user is told of one field at a
    // time. Blanks alone count as missing.
    const auto failed = std::ranges::find_if(checks, [this](const auto &check) { return !check.passes(m_fields[check.attribute]->text().trimmed()); });
    if (failed != std::end(checks))
        tellWrong(m_fields[failed->attribute], tr(failed->problem));
    return failed == std::end(checks);
}

bool TfmContactEdit::checkWeekReport()
{
    const Message &report = m_messages[WeekReport];
    if (!report.wanted->isChecked())
        return true;
    // Looks at the body as it would be stored, so <REPORT> is accepted like REPORT, while REPORTS
    // is not.
    if (!bodyOf(WeekReport).contains(QRegularExpression("\\bREPORT\\b"))) {
        QMessageBox::critical(this, tr("Error"), tr("The \"Weekly monitoring report\" template is missing the REPORT tag.\r\nIf you choose to send Weekly "
            "monitoring reports, you must include this\r\ntag. Please revise your template and make sure it is present there."));
        m_templates->setCurrentIndex(WeekReport);
        report.body->setFocus();
        return false;
    }
    if (m_hasBasicServices)
        return true;
    const auto answer = QMessageBox::warning(this, tr("Monitoring service warning"), tr("You have chosen to send weekly monitoring reports to this\r\n"
        "contact. This requires basic services (DNS lookup, host ping,\r\nHTTP connect, download time) to be monitored.\r\n\r\nDo you want to enable "
        "monitoring of the basic services?\r\n\r\nIf you press \"No\", weekly reports will not be sent to this contact."),
        QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel);
    // Yes keeps the report and asks the caller to switch the services on. No clears the box, and
    // the dialog still closes, without the report. Cancel changes nothing and keeps the dialog
    // open. The box must be set here, before writeContact() reads it.
    m_servicesOn = answer == QMessageBox::Yes;
    report.wanted->setChecked(answer != QMessageBox::No);
    return answer != QMessageBox::Cancel;
}

void TfmContactEdit::writeContact()
{
    for (const auto &[attribute, field] : m_fields.asKeyValueRange())
        m_contact.SetValue(attribute, field->text().trimmed());
    // The switches belong to this child, not to the contact's own element, so it is made if the
    // contact has none.
    zqxml::TXmlNode service = m_contact.GetNode().FirstElement("service");
    if (!service)
        service = m_contact.GetNode().AppendElement("service");
    service.SetAttrValue("cl_noSorvane", m_noSigns->isChecked() ? "1" : "0");
    for (int kind = 0; kind < m_messages.size(); ++kind) {
        const Message &message = m_messages[kind];
        service.SetAttrValue(MessageKinds[kind].Switch, message.wanted->isChecked() ? "1" : "0");
        // Written for unchecked messages too, so their texts are not lost while they are switched
        // off.
        WriteTemplate(m_contact, kind, {message.subject->toPlainText(), bodyOf(kind)});
    }
    // RequestFor() sends only contacts with this mark; without it the edit would not reach the
    // online service.
    m_contact.SetValue("modified", "1");
}

// Nothing is written until both checks pass, so a refused OK leaves m_contact as it was. The
// question about services comes last, when the fields are known to be valid.
void TfmContactEdit::accept()
{
    if (!checkFields() || !checkWeekReport())
        return;
    writeContact();
    TdlgSimple3::accept();
}

void TfmContactEdit::reject()
{
    if (zqdlgs::MayDropTexts(this))
        TdlgSimple3::reject();
}

} // namespace monitoring
