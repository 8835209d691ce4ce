/*
 * Edits how a task's report is sent by e-mail. m_mail is a working copy: the constructor reads it,
 * the controls change it, and save() writes it back to the job. Edits end in update(), which
 * adjusts the controls and then calls m_changed, so that the owner can ask problems() again.
 * followTask() fits the page to the report that the task makes now. Addresses and subjects used
 * before are kept apart from the job in m_remembered, which is loaded and stored per plugin and
 * project.
 */
#include "scheduler/MailPage.h"
#include "Crawlcommon/ScannerConsts.h"
#include "Timetabstub/TaskReports.h"
#include "core/Coreinst.h"
#include "framework/contracts/EMail.h"
#include "framework/contracts/EmailAccounts.h"
#include "jxFactory/Data.h"
#include "framework/contracts/Renderers.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/SeveralReports.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include <QStandardItemModel>

namespace scheduler {

using namespace zqStSkinCtrls;
using Timetabstub::HowToSend;

namespace {

// The order must match the enum's values: fields() fills the box in this order, and offerForms()
// uses int(how) as the index of an entry.
constexpr HowToSend AllForms[] = {HowToSend::Embedded, HowToSend::AttachedMht, HowToSend::AttachedXls, HowToSend::AttachedCsv};

// True for an empty list too. That suits the optional copies, but problems() has to test the
// recipients for emptiness itself.
bool areValid(const QString &list)
{
    return std::ranges::all_of(zqVaxoUtils::SplitEMails(list), zqVaxoUtils::ValidateEMail);
}

QStringList items(const QString &commaText)
{
    QStringList all = Crawlcommon::SplitCommaText(commaText);
    all.removeIf([](const QString &item) { return item.trimmed().isEmpty(); });
    return all;
}

// The text is set after the items, because adding items to an empty box selects the first one and
// puts it in the edit line.
QComboBox *editableList(const char *name, const QStringList &offered, const QString &text)
{
    auto *box = named(name, new QComboBox);
    box->setEditable(true);
    box->setInsertPolicy(QComboBox::NoInsert);
    box->setCompleter(nullptr); // it would make a longer list of addresses out of the one that is typed
    box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    box->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    box->lineEdit()->setMaxLength(LongestText);
    box->addItems(offered);
    box->setEditText(text);
    return box;
}

// Null when there is no e-mail manager, so callers must check. A task without a project uses 0 as
// the project's id.
Ref<jxEMail::IjxEMailStorage> storageOf(const Timetabstub::ITaskDefinition &definition)
{
    const auto manager = core::manager<jxEMail::IjxEMailManager>("jxEMail");
    const auto site = definition.Site();
    return manager ? manager->CreateStorage(definition.PluginHelper()->Info().name, site ? site->GetId() : 0) : nullptr;
}

// Works on boxes that editCopies() creates and reads afterwards; it doesn't change m_mail itself,
// so cancelling needs no undo.
class TfrmEmailCopy : public zqdlgs::TdlgSimple3
{
public:
    TfrmEmailCopy(QComboBox *cc, QComboBox *bcc)
        : TdlgSimple3(tr("Add email addresses to send a report copy to"),
                      tr("Enter email addresses you want to send a copy and/or hidden copy of the report to. Use semicolon to "
                         "separate email addresses.")),
          m_boxes{cc, bcc}
    {
        setWindowTitle(tr("Add Copy"));
        const QString example = tr("(e.g. ann@example.com; bob@example.com)");
        setContent(column({field(tr("Cc:"), cc, example), field(tr("Bcc:"), bcc, example), stretch}, 12));
        resize(480, heightForWidth(480));
        for (QComboBox *box : m_boxes)
            connect(box->lineEdit(), &QLineEdit::editingFinished, this, [box] { tidy(*box); });
    }

    // Tidies again, so that the check doesn't depend on editingFinished having come first. The
    // first invalid list ends the method before QDialog::accept(), and the dialog stays open.
    // Empty lists pass.
    void accept() override
    {
        for (QComboBox *box : m_boxes) {
            tidy(*box);
            if (!areValid(box->currentText()))
                return tellWrong(box, tr("Invalid e-mail address"));
        }
        QDialog::accept();
    }

private:
    // Removes outer spaces and then one semicolon at the end: "ann; bob; " becomes "ann; bob".
    static void tidy(QComboBox &box)
    {
        const QString list = box.currentText().trimmed();
        box.setEditText(list.endsWith(';') ? list.chopped(1) : list);
    }

    const std::array<QComboBox *, 2> m_boxes;
};

} // namespace

MailPage::MailPage(const Definition &definition, std::function<void()> changed)
    : m_definition(definition), m_changed(std::move(changed)),
      m_mail(Timetabstub::ReadJobMail(definition->JobId()).value_or(Timetabstub::JobMail())),
      m_remembered(core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues())
{
    // Loaded first, since the defaults below come from the remembered values. Without a storage
    // those are empty.
    if (const auto storage = storageOf(*definition))
        storage->LoadFields(*m_remembered);
    if (m_mail.recipients.isEmpty())
        m_mail.recipients = remembered("LastReceiverEMail");
    if (const auto several = query<core::ISeveralReports>(definition->Task()))
        m_reportCount = several->ReportCount();
    // Embedded sends one mail for each report, so a task with 5 reports would send 5; attached,
    // they share one. A task that already has mailing enabled keeps its form.
    if (m_reportCount > 1 && !m_mail.enable && m_mail.howToSend == HowToSend::Embedded)
        m_mail.howToSend = HowToSend::AttachedMht;
    if (!definition->JobId()) { // a saved task would send copies to people whom nobody chose for it
        m_mail.cc = remembered("LastCC");
        m_mail.bcc = remembered("LastBCC");
    }

    m_enable = named("cbMail", editor(m_mail.enable, tr("Send an email with the report:")));
    m_noReport = text(tr("With its present parameters this task makes no report."), "hint_text");
    m_toolPanel = named("stPanelEmailing", new QWidget);
    m_fields = panel(fill(fields()));
    setLayout(column({m_enable, m_noReport, grow(m_fields), m_toolPanel}));
    connect(m_enable, &QCheckBox::toggled, this, [this](bool on) {
        if (const auto manager = on ? core::manager<jxEMail::IjxEMailManager>("jxEMail") : nullptr)
            manager->NewEMail()->OfferSettings(); // a notification's link couldn't be clicked while this dialog is open
        update();
    });
    // Accounts can change while the page is open. update() follows the refill because problems()
    // depends on the selected account.
    m_accountChanges = core::Subscription("accounts::accounts_changes", [this](const auto &, int, const QVariant &) {
        fillMailAccounts();
        update();
    });
    // No update() here, so the constructor never calls m_changed. The fields get their state when
    // followTask() or an edit calls update().
    fillMailAccounts();
}

QLayout *MailPage::fields()
{
    Choices<HowToSend> forms;
    for (const HowToSend how : AllForms)
        forms.append({captionOf(how), how});
    m_forms = named("cbHowToSend", choice(m_mail.howToSend, forms));
    m_forms->setMinimumWidth(180);
    connect(m_forms, &QComboBox::currentIndexChanged, this, &MailPage::update);
    m_accounts = named("cbMailAccounts", new QComboBox);
    m_accounts->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    // activated comes from the user alone. Clearing and refilling the box in fillMailAccounts()
    // therefore leaves m_mail.account as it was.
    connect(m_accounts, &QComboBox::activated, this, [this] {
        m_mail.account = m_accounts->currentData().toInt();
        update();
    });
    m_copies = named("edEmailCopy", new QLineEdit);
    m_copies->setReadOnly(true);
    m_copies->setPlaceholderText(tr("Click \"Cc:\" to add addresses"));
    auto *addCopy = named("btnAddEmailCopy", button(tr("Cc:"), [this] { editCopies(); }));
    // Otherwise Enter in a field of the dialog could press this button instead of the default one.
    addCopy->setAutoDefault(false);
    m_body = named("memMailBody", memo(m_mail.body));
    m_mailCount = named("lbMailCount", text({}, "hint_text"));
    return form({
        {tr("How to send the report:"), row({m_forms, grow(m_mailCount)})},
        {tr("Account:"), m_accounts},
        {tr("To:"), recentBox("edMailTo", "ReceiverEMail", m_mail.recipients)},
        {tr("Copy:"), row({grow(m_copies), addCopy})},
        {tr("Subject:"), recentBox("edMailSubject", "SubjectList", m_mail.subject)},
        {tr("Message body:"), m_body},
    });
}

// The lambda keeps a reference to value, which must live as long as the box; fields() passes
// members of m_mail.
QComboBox *MailPage::recentBox(const char *name, const char *list, QString &value)
{
    QComboBox *box = editableList(name, items(remembered(list)), value);
    // Connected after the box is filled, or the first offered item would overwrite the value
    // before the real text is set.
    connect(box, &QComboBox::editTextChanged, this, [this, &value](const QString &text) {
        value = text.trimmed();
        update();
    });
    return box;
}

void MailPage::fillMailAccounts()
{
    m_accounts->clear();
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    if (!accounts)
        return;
    for (int i = 0; i < accounts->Count(); ++i) {
        const auto account = accounts->Item(i);
        const auto values = account->Get();
        const QString server = QString("%1 (%2:%3)").arg(values.Address, values.Server, QString::number(values.Port));
        m_accounts->addItem(values.Name.isEmpty() ? server : values.Name, account->ID());
    }
    // An account of -1 means that none was chosen yet, so the default one is taken and becomes
    // part of m_mail.
    if (const auto standard = accounts->GetDefault(); standard && m_mail.account == -1)
        m_mail.account = standard->ID();
    // If the chosen account is gone, findData() gives -1 and nothing is selected. problems() then
    // asks for a choice, while m_mail keeps the old id.
    m_accounts->setCurrentIndex(m_accounts->findData(m_mail.account));
}

void MailPage::followTask()
{
    const auto task = m_definition->Task();
    // The first report's id stands for the task; it is empty when the task makes no report.
    const QString id = Timetabstub::hasReports(task) ? Timetabstub::reportIds(task).value(0) : QString();
    m_enable->setEnabled(!id.isEmpty());
    m_noReport->setVisible(id.isEmpty());
    m_toolPanel->setEnabled(!id.isEmpty()); // the report is mailed, published, or both
    allow(*m_enable, !id.isEmpty(), m_isWithheld);
    // The forms are looked up again when the report changes, as that means creating the report. An
    // empty id never reaches the exchange, so a task that loses its report and gets the same one
    // back needs no new lookup.
    if (!id.isEmpty() && std::exchange(m_reportId, id) != id)
        offerForms(id);
    update();
}

// Disables the forms that the report can't be rendered in. Forms found before an exception still
// count. If none is found, all entries are disabled but the chosen form stays.
void MailPage::offerForms(const QString &reportId)
{
    QList<HowToSend> offered;
    try {
        const auto manager = core::manager<jxReport::IreportManager>("jxReport");
        const auto report = manager ? manager->CreateReport(reportId) : nullptr;
        for (const HowToSend how : AllForms) {
            const auto renderer = report ? query<jxReport::IreportRenderer>(report->GetRenderer(rendererOf(how))) : nullptr;
            if (renderer && renderer->CanRender())
                offered << how;
        }
    } catch (const Exception &) { // a run will tell what is wrong with the report
    }
    // The cast relies on the model that QComboBox creates by default, a QStandardItemModel.
    for (const HowToSend how : AllForms)
        static_cast<QStandardItemModel *>(m_forms->model())->item(int(how))->setEnabled(offered.contains(how));
    // For example, if Embedded is chosen and the report renders just as Xls and Csv, AttachedXls
    // is selected.
    if (!offered.isEmpty() && !offered.contains(m_mail.howToSend))
        m_forms->setCurrentIndex(int(offered.first()));
}

void MailPage::editCopies()
{
    QComboBox *cc = editableList("edCC", items(remembered("CC")), m_mail.cc);
    QComboBox *bcc = editableList("edBCC", items(remembered("BCC")), m_mail.bcc);
    TfrmEmailCopy dialog(cc, bcc);
    if (dialog.exec() != QDialog::Accepted)
        return;
    // The remembered addresses are stored as soon as the dialog is accepted, whereas m_mail
    // reaches the job in save().
    remember("CC", "LastCC", m_mail.cc = cc->currentText());
    remember("BCC", "LastBCC", m_mail.bcc = bcc->currentText());
    saveRemembered();
    update();
    m_copies->setFocus(); // Enter leads on
}

// Brings the controls into line with m_mail and tells the owner last, when their state is
// complete. It hides QWidget::update(), so calling it on this class is not a request to repaint.
void MailPage::update()
{
    m_fields->setEnabled(m_mail.enable);
    const bool embedded = m_mail.howToSend == HowToSend::Embedded;
    m_body->setEnabled(!embedded);
    m_body->setPlaceholderText(embedded ? tr("The report is the message. To write one of your own, send the report attached.") : QString());
    if (m_reportCount > 1)
        m_mailCount->setText((embedded ? tr("%1 mails, one for each report") : tr("%1 reports in one mail")).arg(m_reportCount));
    QStringList copies;
    if (!m_mail.cc.isEmpty())
        copies << tr("Cc: ") + m_mail.cc;
    if (!m_mail.bcc.isEmpty())
        copies << tr("Bcc: ") + m_mail.bcc;
    m_copies->setText(copies.join(", "));
    // Shows the start of a long list, since setText() leaves the cursor at the end.
    m_copies->setCursorPosition(0);
    m_changed();
}

QString MailPage::accountText() const
{
    return m_accounts->currentText();
}

// A task that doesn't send mail has no problems here, whatever its fields contain.
QStringList MailPage::problems() const
{
    QStringList problems;
    if (m_mail.enable && m_accounts->currentIndex() < 0)
        problems << (m_accounts->count() ? tr("Choose the account that sends the report.")
                                         : tr("There is no e-mail account. Add one under Maintenance > Settings > General > Mail transfer."));
    if (m_mail.enable && (zqVaxoUtils::SplitEMails(m_mail.recipients).isEmpty() || !areValid(m_mail.recipients)))
        problems << tr("Invalid e-mail address");
    return problems;
}

// The settings are written even when mailing is off, so they aren't lost, but then nothing is
// added to the remembered values. JobId() is asked now because it is 0 in the constructor for a
// task not yet saved.
void MailPage::save()
{
    WriteJobMail(m_definition->JobId(), m_mail);
    if (!m_mail.enable)
        return;
    remember("ReceiverEMail", "LastReceiverEMail", m_mail.recipients);
    remember("SubjectList", "Subject", m_mail.subject);
    saveRemembered();
}

QString MailPage::remembered(const char *name) const
{
    return m_remembered->GetValue(QString("emailstorage::") + name).toString();
}

// The list gains values that are new and not empty, at its end: "a,b" stays the same for "b" and
// becomes "a,b,c" for "c". The last value is replaced in any case, so an emptied Cc is remembered
// as empty.
void MailPage::remember(const char *list, const char *last, const QString &value)
{
    if (QStringList known = Crawlcommon::SplitCommaText(remembered(list)); !value.isEmpty() && !known.contains(value))
        m_remembered->SetValue(QString("emailstorage::") + list, Crawlcommon::CommaText(known << value));
    m_remembered->SetValue(QString("emailstorage::") + last, value);
}

void MailPage::saveRemembered()
{
    if (const auto storage = storageOf(*m_definition))
        storage->SaveFields(*m_remembered);
}

} // namespace scheduler
