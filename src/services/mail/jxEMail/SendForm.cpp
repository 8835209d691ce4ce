/*
 * Shows the dialog in which the user fills in a report mail, and writes the answers back for the
 * sender and for the next time. The form starts from the caller's values, then the remembered
 * ones, and has the report rendered in the background whenever the chosen format needs another
 * renderer. While that runs, sending and changing files are blocked; a failure returns the form to
 * the last format that worked. EditMail runs the form and saves its content only after it was
 * accepted. The list's rows and the file list run in parallel, so a change to the files must be
 * followed by showFiles.
 */
#include "jxEMail/SendForm.h"
#include "Crawlcommon/ScannerConsts.h"
#include "core/Coreinst.h"
#include "jxEMail/EMailMapi.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "platform/system/Responds.h"
#include "platform/threads/Worker.h"
#include "zqFileUtils/STItemProp.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqUtils/uTools.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QFileDialog>
#include <QKeyEvent>
#include <QListWidget>
#include <QMenu>
#include <QMessageBox>
#include <QProgressBar>
#include <QShortcut>

using namespace zqStSkinCtrls;
using Crawlcommon::CommaText;
using Crawlcommon::SplitCommaText;

namespace jxEMail {
namespace {

// The values are the row numbers of the format box and the places in rendererOf's table, so all
// three must keep one order.
enum Format { EmbeddedHtml, AttachedMht, AttachedXls, AttachedCsv };

Guid rendererOf(int format)
{
    // Embedded and attached pages share a renderer, so switching between them needs no new
    // rendering.
    const Guid renderers[] = {jxReport::IreportRendererMHT::iid, jxReport::IreportRendererMHT::iid,
        jxReport::IreportRendererExcel::iid, jxReport::IreportRendererCSV::iid};
    return renderers[format];
}

QString sizeText(qint64 size)
{
    // Each limit belongs to the larger unit: 1023 is still given in bytes, 1024 as 1.0 kb, and
    // 1536 as 1.5 kb.
    return size < 1 << 10 ? QString::asprintf("%2.1f byte", double(size))
        : size < 1 << 20  ? QString::asprintf("%2.1f kb", double(size) / (1 << 10))
                          : QString::asprintf("%2.1f Mb", double(size) / (1 << 20));
}

qint64 fileSize(const Attachment &file)
{
    // The folder is asked first whether it responds, before the file itself is looked up. A file
    // that can't be found gives -1.
    return platform::responds(QFileInfo(file.fileName).path()) && QFileInfo::exists(file.fileName) ? QFileInfo(file.fileName).size() : -1;
}

// The order of the values is their rank. A missing value and an empty text count alike and let the
// next one have its turn.
QString firstOf(std::initializer_list<QVariant> values)
{
    for (const QVariant &value : values)
        if (!value.toString().isEmpty())
            return value.toString();
    return {};
}

QComboBox *recentBox(const char *name)
{
    auto box = named(name, new QComboBox);
    box->setEditable(true);
    box->setCompleter(nullptr);
    // What is typed doesn't join the list by itself; the lists grow in save, once the mail is
    // accepted.
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    return box;
}

void offer(QComboBox *box, const QStringList &texts, const QString &chosen)
{
    box->addItems(texts);
    // A text that isn't in the list gives -1, which selects nothing. The edit text comes
    // afterwards because a change of the index overwrites it.
    box->setCurrentIndex(int(texts.indexOf(chosen)));
    box->setEditText(chosen);
}

// The caller's named values are held by reference and must outlive the form. They are written in
// save alone, so a cancelled form leaves them as they were.
class TfrmSendEMail : public zqdlgs::TdlgSimple2
{
public:
    TfrmSendEMail(
        core::InamedValues &params, const AttachmentList &files, core::InamedValues &fields, const IjxEMail::Attachments &render);
    ~TfrmSendEMail() override;
    void save(AttachmentList &files);

protected:
    void accept() override;
    void reject() override
    {
        // Only an edited message text makes it ask: load fills the text in a way that leaves the
        // document unmodified, so an untouched form closes at once.
        if (zqdlgs::MayDrop(this, m_body->document()->isModified()))
            TdlgSimple2::reject();
    }
    void keyPressEvent(QKeyEvent *event) override;

private:
    LayoutItem addresses();
    LayoutItem message();
    QWidget *attachments();
    void addSendButton();
    void load();
    void loadAccounts();
    void chooseAccount();
    void chooseFormat();
    void rendered(const QStringList &files, const QString &error);
    void setBusy(bool busy);
    void showFiles();
    void enableActions();
    void addFiles();
    void deleteFiles(bool all);
    bool isValid(QComboBox *box, bool mandatory);
    QVariant param(const char *name) const { return m_params.GetValue(QStringLiteral("email::") + QLatin1StringView(name)); }
    QVariant remembered(const char *name) const
    {
        return m_fields.GetValue(QStringLiteral("emailstorage::") + QLatin1StringView(name));
    }
    qsizetype placeOf(const QString &receiver) const // -1: unknown
    {
        const auto isIt = [&](const QString &known) { return !known.compare(receiver, Qt::CaseInsensitive); };
        const auto found = std::ranges::find_if(m_receivers, isIt);
        return found == m_receivers.end() ? -1 : found - m_receivers.begin();
    }

    // The first holds the values of this mail, the second those remembered from one mail to the
    // next.
    core::InamedValues &m_params, &m_fields;
    const IjxEMail::Attachments m_render;
    // In the order of the list's rows, which serve as indexes here.
    AttachmentList m_files;
    QStringList m_receivers, m_names; // a name each
    bool m_byProgram = false;
    Guid m_rendered;       // the form in which the report's files were made, or are being made
    int m_lastFormat = -1; // the choice that gave the present ones
    bool m_busy = false;
    std::unique_ptr<platform::Worker> m_rendering;

    QComboBox *m_account = named("cbAccounts", new QComboBox), *m_to = recentBox("cbTo"), *m_cc = recentBox("cbCC");
    QComboBox *m_subject = recentBox("cbSubject"), *m_format = named("cbFormat", new QComboBox);
    QLabel *m_accountInfo = named("lblAccount", text({}, "hint_text"));
    QLineEdit *m_name = named("edName", new QLineEdit);
    QPlainTextEdit *m_body = named("memBody", new QPlainTextEdit);
    QStackedWidget *m_bodyPlace = new QStackedWidget;
    QLabel *m_sizes = new QLabel;
    QListWidget *m_list = named("lvAttachments", new QListWidget);
    QProgressBar *m_gauge = new QProgressBar;
    QPushButton *m_add, *m_delete, *m_deleteAll;
    QToolButton *m_send;
};

TfrmSendEMail::TfrmSendEMail(
    core::InamedValues &params, const AttachmentList &files, core::InamedValues &fields, const IjxEMail::Attachments &render)
    : TdlgSimple2(tr("E-mail preferences"), tr("Fill in the fields below to send the report by e-mail.")), m_params(params),
      m_fields(fields), m_render(render), m_files(files)
{
    setWindowTitle(tr("Send report by e-mail"));
    setProperty("helpContext", 28000);
    setContent(scrolling(column({addresses(), grow(message())}, 12), {16, 16, 16, 16}), // in a low window
        {styled("hint_text", new QLabel(tr("Fields marked by the asterisk are mandatory")))});
    addSendButton();
    // The files handed in count as the report's: the user can't delete them, and a new rendering
    // replaces them.
    for (Attachment &file : m_files)
        file.isReport = true;
    load();
    // Without a function to render with, the format can't be changed, as no files could be made
    // for another one.
    m_format->setEnabled(bool(m_render));
    // Connected after load and then called once by hand, so that filling the form starts no
    // rendering, and the first one begins with the final settings.
    connect(m_format, &QComboBox::currentIndexChanged, this, &TfrmSendEMail::chooseFormat);
    chooseFormat();
    resize(640, 740);
    m_to->setFocus();
    zqUtils::storePlacement(this, "jxemail\\UI");
}

// The caller's function may still run, with what the caller gave it.
TfrmSendEMail::~TfrmSendEMail()
{
    // The worker uses the form and its m_render, so it has to end before the members are
    // destroyed.
    if (m_rendering)
        m_rendering->wait({}, platform::Serve::Messages);
}

LayoutItem TfrmSendEMail::addresses()
{
    // Setting the name by code clears its modified mark, so picking a receiver from the list also
    // gives up a name typed before.
    connect(m_to, &QComboBox::activated, this, [this](int index) { m_name->setText(m_names.value(index)); });
    connect(m_to, &QComboBox::editTextChanged, this, [this](const QString &to) {
        // An address that isn't known has the place -1, for which the list of names gives an empty
        // text.
        if (!m_name->isModified()) // else another receiver would be called by the last one's name
            m_name->setText(m_names.value(placeOf(to)));
    });
    m_cc->setToolTip(tr("List of comma-separated e-mail addresses"));
    return group(tr("Sending Info"), column({
        field(tr("Use this &account to send the email:"), m_account), m_accountInfo,
        row({grow(field(tr("&To: *"), m_to)), grow(field(tr("Recipient &name:"), m_name))}),
        field(tr("&CC:"), m_cc),
    }));
}

LayoutItem TfrmSendEMail::message()
{
    m_format->addItems({tr("Embedded .html"), tr("Attached .mht"), tr("Attached .xls"), tr("Attached .csv")});
    // The text is page 0 and the notice page 1; showFiles uses the outcome of its condition as the
    // page number.
    m_bodyPlace->addWidget(m_body);
    const QString embedded = tr("Since the report is embedded into the message body, \r\nthe \"Message text\" field is "
                                "disabled.\r\nIf you want to edit message body, please \r\nselect another file format below.");
    m_bodyPlace->addWidget(panel(column({text(embedded), stretch}), "notice"));
    m_body->setMinimumHeight(120);
    for (QWidget *each : std::initializer_list<QWidget *>{m_bodyPlace, m_list}) // they take what is left, else all would scroll
        each->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
    return group(tr("Message"), column({
        field(tr("&Subject:"), m_subject),
        grow(row({grow(m_bodyPlace, 3), grow(attachments(), 2)})),
        field(tr("&File format of the generated report:"), m_format),
    }));
}

QWidget *TfrmSendEMail::attachments()
{
    m_list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    copiesSelected(m_list);
    m_list->setMinimumHeight(60);
    // An empty range makes the gauge move without showing a share, as the length of a rendering
    // isn't known.
    m_gauge->setRange(0, 0);
    m_gauge->hide();
    m_add = named("btnAdd", zqStSkinCtrls::button(tr("Add File..."), [this] { addFiles(); }));
    m_delete = named("btnDelete", zqStSkinCtrls::button(tr("Delete"), [this] { deleteFiles(false); }));
    m_deleteAll = named("btnDeleteAll", zqStSkinCtrls::button(tr("Delete All"), [this] { deleteFiles(true); }));
    // Otherwise Enter in a field could press one of these buttons.
    for (QPushButton *each : {m_add, m_delete, m_deleteAll})
        each->setAutoDefault(false);
    connect(m_list, &QListWidget::itemSelectionChanged, this, &TfrmSendEMail::enableActions);
    connect(m_list, &QListWidget::itemActivated, this, [this](QListWidgetItem *item) {
        zqFileUtils::PerformDefaultAction({m_files[m_list->row(item)].fileName});
    });
    // These keys work while the list has the focus, so Delete still edits text in the fields. They
    // click the buttons, and a disabled button ignores that.
    connect(new QShortcut(Qt::Key_Insert, m_list, nullptr, nullptr, Qt::WidgetShortcut), &QShortcut::activated, m_add,
        &QPushButton::click);
    connect(new QShortcut(Qt::Key_Delete, m_list, nullptr, nullptr, Qt::WidgetShortcut), &QShortcut::activated, m_delete,
        &QPushButton::click);
    return panel(column({m_sizes, grow(m_list), m_gauge, row({m_add, m_delete, m_deleteAll, stretch})}));
}

void TfrmSendEMail::addSendButton()
{
    auto menu = new QMenu(this);
    menu->addAction(tr("Send email message"), this, [this] { accept(); });
    menu->addAction(tr("Send email message with your email program (using MAPI)"), this, [this] {
        // Asked before the form closes, so that the user can still send by an account when no mail
        // program is found.
        const MailProgram program = CheckMapiClient();
        if (program != MailProgram::Ready) {
            QMessageBox::warning(this, tr("Warning"),
                program == MailProgram::NoneChosen
                    ? tr("Unable to locate required data needed to send the message. No message was sent.")
                    : tr("Sorvane has not found any email program that is used as a default mail client.\r\n"
                         "This makes it impossible for Sorvane to send messages via MAPI protocol.\r\n"
                         "Please set your email client that supports MAPI as default."));
            return;
        }
        // With a wrong address this leaves the form open and its result unaccepted, hence the look
        // at the result afterwards.
        accept();
        m_byProgram = result() == Accepted; // else it is sent as the user chooses next
    });
    m_send = skinned("button green", named("btnSend", splitButton(tr("Send"), {}, menu)));
    findChild<QDialogButtonBox *>()->addButton(m_send, QDialogButtonBox::AcceptRole);
    button(QDialogButtonBox::Cancel)->setAutoDefault(false);
}

void TfrmSendEMail::load()
{
    // Lowering the maximum cuts off the rows beyond it, so other reports are left with the
    // embedded and the attached page.
    if (!param("JXReport").toBool())
        m_format->setMaxCount(2);
    loadAccounts();
    m_receivers = SplitCommaText(remembered("ReceiverEMail").toString());
    m_names = SplitCommaText(remembered("ReceiverName").toString());
    const QString to = firstOf({param("to"), remembered("LastReceiverEMail")});
    // The caller's receiver may be a new one. It gets an empty name at the same place, so that
    // both lists stay in step.
    if (!to.isEmpty() && placeOf(to) < 0) {
        m_receivers.prepend(to);
        m_names.prepend(QString());
    }
    // The two lists are stored separately and may differ in length; missing names become empty,
    // surplus ones are dropped.
    m_names.resize(m_receivers.size());
    offer(m_to, m_receivers, to);
    m_name->setText(firstOf({param("toname"), m_names.value(placeOf(to))}));
    offer(m_cc, SplitCommaText(remembered("CC").toString()), firstOf({param("cc"), remembered("LastCC")}));
    offer(m_subject, SplitCommaText(remembered("SubjectList").toString()),
          firstOf({param("subject"), remembered("Subject"), remembered("DefaultSubject")}));
    m_body->setPlainText(firstOf({param("body"), remembered("Body"), remembered("DefaultBody")}));
}

void TfrmSendEMail::loadAccounts()
{
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    for (int i = 0; i < accounts->Count(); ++i)
        m_account->addItem(accounts->Item(i)->Get().Name, accounts->Item(i)->ID());
    const auto standard = accounts->GetDefault();
    // From the weakest wish to the strongest, each one found overriding the one before: with 3 as
    // the default, 5 remembered and 7 asked for, 7 is chosen, or 5 if there is no account 7. An id
    // that isn't in the box changes nothing.
    for (const int id : {standard ? standard->ID() : -1, remembered("AccountID").toInt(), param("account_id").toInt()})
        if (const int index = m_account->findData(id); index >= 0)
            m_account->setCurrentIndex(index);
    // Connected after the choice is made and called once by hand, so the line below the box is
    // filled even if the index never changed.
    connect(m_account, &QComboBox::currentIndexChanged, this, &TfrmSendEMail::chooseAccount);
    chooseAccount();
}

void TfrmSendEMail::chooseAccount()
{
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    const auto account = accounts->ById(m_account->currentData().toInt());
    const jxEMailAccounts::EmailAccount own = account ? account->Get() : jxEMailAccounts::EmailAccount();
    // Escaped because the label could take the angle brackets around the address for tags and hide
    // it.
    m_accountInfo->setText(
        tr("Email will be sent from <%1> (Sender name: <%2>)").arg(own.Address, own.SenderName).toHtmlEscaped());
}

void TfrmSendEMail::chooseFormat()
{
    showFiles();
    const Guid renderer = rendererOf(m_format->currentIndex());
    // Nothing has to be made if the files already come from this renderer. This is also where the
    // call ends that rendered causes when it puts the old format back.
    if (!m_render || renderer == m_rendered) {
        m_lastFormat = m_format->currentIndex();
        return;
    }
    // Noted before the work begins; rendered takes it back if that fails.
    m_rendered = renderer;
    setBusy(true);
    m_rendering = platform::inBackground(this, [this, renderer](platform::Worker &) { return m_render(renderer); },
                                  [this](const QStringList &files, const QString &error) { rendered(files, error); });
}

void TfrmSendEMail::rendered(const QStringList &files, const QString &error)
{
    // The old report files go only when new ones have come, so a rendering without a result leaves
    // the form with what it had. Files added by the user stay in either case.
    if (!files.isEmpty()) {
        m_files.removeIf([](const Attachment &file) { return file.isReport; });
        // Each goes to the front, before the user's files, so several report files end up in
        // reverse order.
        for (const QString &file : files)
            m_files.prepend({file, true});
    }
    setBusy(false);
    showFiles();
    if (error.isEmpty()) {
        m_lastFormat = m_format->currentIndex();
        return;
    }
    // Must precede the change of the index, which calls chooseFormat: if .xls fails after .mht
    // worked, m_rendered is the .mht renderer again, and the return to row 1 starts no new
    // rendering. After a failed first rendering it is empty, so that another choice tries anew.
    m_rendered = m_lastFormat < 0 ? Guid() : rendererOf(m_lastFormat); // the files are still those
    if (m_lastFormat >= 0)
        m_format->setCurrentIndex(m_lastFormat);
    // The form may be off the screen by the time the result comes, and then no box is shown.
    if (isVisible())
        QMessageBox::critical(this, tr("Error"), error);
}

void TfrmSendEMail::setBusy(bool busy)
{
    m_busy = busy;
    m_gauge->setVisible(busy);
    if (busy)
        m_sizes->setText(tr("Generating report..."));
    // The text fields stay usable, so the user can go on writing while the report is made.
    for (QWidget *each : {static_cast<QWidget *>(m_format), static_cast<QWidget *>(m_send), static_cast<QWidget *>(m_list)})
        each->setEnabled(!busy);
    enableActions();
}

// Builds the rows anew from m_files, in the same order, and settles which page the message shows.
// The selection is lost with the old rows, so the buttons are updated at the end.
void TfrmSendEMail::showFiles()
{
    // Beside further files an embedded report is attached, and the text is sent: nobody shall send one unseen.
    m_bodyPlace->setCurrentIndex(m_format->currentIndex() == EmbeddedHtml && m_files.size() < 2);
    m_list->clear();
    qint64 sum = 0;
    for (const Attachment &file : std::as_const(m_files)) {
        const qint64 size = fileSize(file);
        sum += size;
        // Both texts go in with one call, so that a file name containing %2 isn't filled in by the
        // second.
        m_list->addItem(QStringLiteral("%1 (%2)").arg(QFileInfo(file.fileName).fileName(), sizeText(size)));
        m_list->item(m_list->count() - 1)->setToolTip(file.fileName);
    }
    m_sizes->setText(tr("Attached files (%1)").arg(sizeText(sum)));
    enableActions();
}

void TfrmSendEMail::enableActions()
{
    // The report's own files can't be deleted: a selection of nothing else leaves Delete disabled,
    // and without any added file Delete All is disabled too.
    const auto isAdded = [this](int row) { return !m_files[row].isReport; };
    bool anyChosen = false, any = false;
    for (int row = 0; row < m_list->count(); ++row) {
        any |= isAdded(row);
        anyChosen |= isAdded(row) && m_list->item(row)->isSelected();
    }
    m_add->setEnabled(!m_busy);
    m_delete->setEnabled(!m_busy && anyChosen);
    m_deleteAll->setEnabled(!m_busy && any);
}

void TfrmSendEMail::addFiles()
{
    // The files get no report mark, so they can be deleted and survive a new rendering. A file
    // that is already listed isn't added again, and a cancelled dialog gives no files.
    for (const QString &file : QFileDialog::getOpenFileNames(this, tr("Attach files..."), platform::documentsStart(), tr("All files") + " (*)"))
        AddOnce(m_files, {file});
    showFiles();
}

void TfrmSendEMail::deleteFiles(bool all)
{
    // Goes from the last row up because the list keeps its old rows until showFiles. With rows 1
    // and 2 chosen, removing 2 first leaves 1 in its place; the other way round, row 2 would point
    // to the wrong file.
    for (int row = m_list->count() - 1; row >= 0; --row)
        if (!m_files[row].isReport && (all || m_list->item(row)->isSelected()))
            m_files.removeAt(row);
    showFiles();
}

bool TfrmSendEMail::isValid(QComboBox *box, bool mandatory)
{
    const QStringList entries = zqVaxoUtils::SplitEMails(box->currentText());
    const auto wrong = std::find_if_not(entries.begin(), entries.end(), zqVaxoUtils::ValidateEMail);
    // An empty field is wrong only where an address is mandatory, which is so for the receiver but
    // not for the copies.
    if (wrong == entries.end() && !(mandatory && entries.isEmpty()))
        return true;
    // Names the first wrong entry; an empty mandatory field has none to name.
    const QString entry = wrong == entries.end() ? QString() : QStringLiteral("\r\n<%1>").arg(*wrong);
    tellWrong(box, tr("Invalid e-mail address") + entry);
    return false;
}

void TfrmSendEMail::accept()
{
    // Both ways of sending come through here. The receiver is checked first, so one message
    // appears at a time, and a failed check leaves the form open.
    if (!m_busy && isValid(m_to, true) && isValid(m_cc, false))
        TdlgSimple2::accept();
}

void TfrmSendEMail::keyPressEvent(QKeyEvent *event)
{
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // Enter doesn't reach the base class, so it can't close the form from a field by accident.
    if (!enter)
        TdlgSimple2::keyPressEvent(event);
    else if (m_send->hasFocus()) // in a field it sends nothing
        accept();
}

void TfrmSendEMail::save(AttachmentList &files)
{
    // Taken before the lists of receivers change below, as these texts go into both sets of
    // values.
    const QString to = m_to->currentText(), cc = m_cc->currentText();
    const QString subject = m_subject->currentText(), body = m_body->toPlainText();
    const std::pair<const char *, QVariant> params[] = {{"account_id", m_account->currentData()}, {"to", to},
        {"toname", m_name->text()}, {"cc", cc}, {"subject", subject}, {"body", body},
        {"Embedded", m_format->currentIndex() == EmbeddedHtml}, {"SendViaMapi", m_byProgram}};
    // These are what SendBySmtp and SendByMapi read under the same names.
    for (const auto &[name, value] : params)
        m_params.SetValue(QStringLiteral("email::") + QLatin1StringView(name), value);
    files = m_files;

    if (!to.isEmpty()) {
        // Looked up while the receivers still have their old order. The name moves to the front as
        // its address does: with receivers a, b and names A, B, sending to b as C gives b, a and
        // C, A.
        if (const qsizetype known = placeOf(to); known >= 0)
            m_names.removeAt(known);
        m_names.prepend(m_name->text());
        zqUtils::AddRecentString(m_receivers, to);
        // The receivers' list decides the length, so names without an address fall off the end.
        m_names.resize(m_receivers.size());
    }
    // Starts from the stored list and not from the box; an empty text adds no entry to it.
    const auto recent = [this](const char *name, const QString &text) {
        QStringList list = SplitCommaText(remembered(name).toString());
        if (!text.isEmpty())
            zqUtils::AddRecentString(list, text);
        return CommaText(list);
    };
    const auto standard = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts")->GetDefault();
    // The default account is remembered as -1, which loadAccounts doesn't find in the box. So the
    // next form follows the default even if the user has set another one by then.
    const int account = m_account->currentData().toInt(), chosen = standard && standard->ID() == account ? -1 : account;
    const std::pair<const char *, QVariant> fields[] = {
        {"AccountID", chosen}, {"ReceiverEMail", CommaText(m_receivers)}, {"ReceiverName", CommaText(m_names)},
        {"CC", recent("CC", cc)}, {"SubjectList", recent("SubjectList", subject)}, {"LastReceiverEMail", to}, {"LastCC", cc},
        {"Body", body}, {"Subject", subject}};
    for (const auto &[name, value] : fields)
        m_fields.SetValue(QStringLiteral("emailstorage::") + QLatin1StringView(name), value);
}

} // namespace

// If it returns false, the form has written nothing to the values or the files. The function to
// render with must stay usable until this returns, as the form's destructor waits for a rendering
// that still runs.
bool EditMail(core::InamedValues &params, AttachmentList &files, core::InamedValues &fields, const IjxEMail::Attachments &render)
{
    TfrmSendEMail form(params, files, fields, render);
    if (form.exec() != QDialog::Accepted)
        return false;
    form.save(files);
    return true;
}

} // namespace jxEMail
