/*
 * Two modal dialogs: one edits the addresses stored for a site, the other writes a letter to it.
 * The letter window compares its fields with the last saved draft and with the text a template
 * produced, and so knows when something could be lost. Searching for addresses and sending run in
 * a worker, one at a time; run starts it, locks the fields and calls back when it finishes. The
 * draft is stored before sending and removed only once a partner's letter is sent.
 */
#include "Allyscout/LetterWindow.h"
#include "Allycore/AutoMailEngine.h"
#include "AllyscoutProfile/LetterEditor.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "zqUtils/CommaText.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QKeyEvent>
#include <QMessageBox>
#include <QTextEdit>

using namespace Allycore;
using namespace AllyscoutProfile;
using namespace zqStSkinCtrls;

namespace Allyscout {
namespace {

// Gives the message for the first bad address, or an empty text if there is none. An empty list
// passes too, so callers that need an address must check for that themselves.
QString problemOf(const QStringList &addresses)
{
    for (const QString &address : addresses) {
        if (!zqVaxoUtils::ValidateEMail(address))
            return tr("\"%1\" is no e-mail address.").arg(address);
        if (WithoutExcluded(address).isEmpty())
            return tr("\"%1\" is on your list of addresses that must never be used.").arg(address);
    }
    return {};
}

class TAddressesDialog : public zqdlgs::TdlgSimple3
{
public:
    explicit TAddressesDialog(const QString &domain)
        : TdlgSimple3(tr("E-mail addresses"), tr("Letters to %1 go to all of these. Without any, the site will be searched for them.").arg(domain), 17023),
          m_domain(domain)
    {
        m_edit->setPlaceholderText(tr("Addresses, separated by commas"));
        m_edit->setMinimumWidth(440);
        setContent(form({{tr("&Addresses:"), m_edit}}));
        m_edit->setFocus();
    }
    void accept() override
    {
        const QStringList addresses = zqVaxoUtils::SplitEMails(m_edit->text());
        // Returning without the inherited accept keeps the dialog open for correction. An empty
        // list is no problem here and may be stored.
        if (const QString problem = problemOf(addresses); !problem.isEmpty())
            return tellWrong(m_edit, problem);
        SetEmailsForSite(m_domain, zqUtils::CommaText(addresses)); // a failure leaves the dialog open
        TdlgSimple3::accept();
    }

private:
    const QString m_domain;
    // Must stay below m_domain: members are initialised in the order of their declaration, and
    // this one reads it.
    QLineEdit *const m_edit = named("edAddresses", new QLineEdit(zqUtils::SplitCommaText(GetEmailsForSite(m_domain)).join(", ")));
};

class TLetterWindow : public zqdlgs::TdlgSimple3
{
public:
    TLetterWindow(int projectId, const TSiteRow &site);
    void accept() override; // sends
    void reject() override;

private:
    void keyPressEvent(QKeyEvent *event) override
    {
        // QDialog answers Enter by pressing its default button, so the key is dropped before it
        // gets there.
        if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter) // in a field it sends nothing
            TdlgSimple3::keyPressEvent(event);
    }
    TEmailDraft draft() const { return {m_editor->Text(), m_account->Id(), m_to->text().trimmed()}; }
    QStringList addressees() const { return zqVaxoUtils::SplitEMails(m_to->text()); }
    QStringList partners() const; // the addressees but the user; none: he tries how the letter looks
    TTemplateVariables variables() const;
    void chooseByDraft();
    void chooseTemplate();
    void applyTemplate();
    void findAddresses();
    void saveDraft();
    bool isComplete();
    void sent();
    void run(const std::shared_ptr<TPartnerWorker> &worker, const QString &activity, const Action &finished);
    bool isBusy() const { return m_worker && m_worker->IsRunning(); }
    void showBusy();

    // The order of these members matters. The templates and the draft are loaded by project and
    // site, and the account box and the address field further down start from the loaded draft.
    const int m_project;
    const TSiteRow m_site;
    const QList<TTemplate> m_templates = GetTemplateForProject(m_project);
    TEmailDraft m_saved = GetEmailDraft(m_project, m_site.SiteId);
    TLetterText m_untouched; // as the template has made it
    int m_chosen = 0;        // in the list of templates
    std::shared_ptr<TPartnerWorker> m_worker;

    TAccountBox *const m_account = named("cbAccount", new TAccountBox(m_saved.Account));
    QLineEdit *const m_to = named("edTo", new QLineEdit(m_saved.EmailTo));
    QComboBox *const m_template = named("cbTemplate", new QComboBox);
    // The handler needs a worker. Only the message in findAddresses offers the link, and by then
    // run has set one.
    NoticeBar *const m_notice = named("Notice", notice(Notice::Information, {}, [this] { m_worker->ShowError(); }));
    QPushButton *const m_find = named("btnFind", zqStSkinCtrls::button(tr("&Find addresses"), [this] { findAddresses(); }));
    QPushButton *const m_save = named("btnSaveDraft", zqStSkinCtrls::button(tr("Save &draft"), [this] { saveDraft(); }));
    TLetterEditor *const m_editor = new TLetterEditor(TLetterEditor::ForLetter,
        {{tr("&Account:"), m_account}, {tr("&To:"), row({grow(m_to), m_find})}, {tr("T&emplate:"), m_template}});
};

TLetterWindow::TLetterWindow(int projectId, const TSiteRow &site)
    : TdlgSimple3(tr("Letter to %1").arg(site.Domain), tr("Write your own letter, or begin with a template."), 17022), m_project(projectId), m_site(site)
{
    m_template->addItem(tr("(none)"));
    for (const TTemplate &each : m_templates)
        m_template->addItem(each.Name);
    m_editor->SetText(m_saved);
    // Read back from the fields, which may hold the text in another form than the database.
    // Otherwise reject could ask about a letter nobody has touched.
    m_saved = draft();
    chooseByDraft();
    m_to->setPlaceholderText(tr("Addresses, separated by commas"));
    setContent(column({m_notice, grow(m_editor)}), {m_save});
    m_notice->hide();
    button(QDialogButtonBox::Ok)->setText(tr("&Send"));
    connect(m_template, &QComboBox::activated, this, &TLetterWindow::chooseTemplate);
    // A letter that was edited keeps its text. With no template chosen, applyTemplate does
    // nothing.
    connect(m_account, &QComboBox::activated, this, [this] {
        if (m_editor->Text() == m_untouched) // it is signed by the other account
            applyTemplate();
    });
    m_to->setFocus();
    resize(780, 660);
}

TTemplateVariables TLetterWindow::variables() const
{
    TTemplateVariables values = GetTemlateVariables(m_project, false);
    values.UseAccount(m_account->Id());
    values.PartnerDomain = m_site.Domain;
    return values;
}

QStringList TLetterWindow::partners() const
{
    QStringList partners = addressees();
    const auto accounts = GetEmailAccountManager();
    // Without an account manager the loop doesn't run, and all addresses count as partners. Own
    // addresses are matched regardless of case.
    for (int i = 0; accounts && i < accounts->Count(); ++i)
        partners.removeIf([own = accounts->Item(i)->Get().Address](const QString &each) { return !each.compare(own, Qt::CaseInsensitive); });
    return partners;
}

// A draft stays its template's letter, or the cycle would send that one again. The subject tells which it was.
void TLetterWindow::chooseByDraft()
{
    // Draft and templates are filled with the same values before their subjects are compared, so a
    // placeholder in one and its value in the other still match.
    const auto subjectOf = [values = variables()](const TLetterText &text) { return text.Filled(values).Subject; };
    const auto found = std::ranges::find(m_templates, subjectOf(m_saved), subjectOf);
    // The first match wins, and a draft without a subject matches nothing. Entry 0 is "(none)", so
    // the template at position 2 is entry 3. Setting the index from code doesn't emit activated,
    // so the draft's text is not replaced by the template.
    if (!m_saved.Subject.isEmpty() && found != m_templates.end())
        m_template->setCurrentIndex(m_chosen = int(found - m_templates.begin()) + 1);
}

void TLetterWindow::chooseTemplate()
{
    const TLetterText text = m_editor->Text();
    // Asks only if a real template was picked and the present text is neither blank nor just as
    // the last template left it. On refusal the box goes back to m_chosen, which still names the
    // former choice.
    if (m_template->currentIndex() > 0 && text != m_untouched && !(text.Subject + text.Body).trimmed().isEmpty()
        && !zqdlgs::MayLose(this, tr("Template"), tr("Replace what you have written by the template?")))
        return m_template->setCurrentIndex(m_chosen);
    m_chosen = m_template->currentIndex();
    applyTemplate();
}

void TLetterWindow::applyTemplate()
{
    if (m_chosen == 0)
        return;
    TTemplateVariables values = variables();
    // -1 means that no account is chosen. Each placeholder is given itself as its value, so it
    // outlasts this filling and is still there for the one in accept.
    if (values.AccountId == -1) { // they are filled in when it is sent
        values.MyEmailName = "<MyEmailName>";
        values.MyEmail = "<MyEmail>";
    }
    m_editor->SetText(m_templates[m_chosen - 1].Filled(values));
    // Taken from the editor, not from the template, because later comparisons are made with what
    // the editor returns.
    m_untouched = m_editor->Text();
}

void TLetterWindow::run(const std::shared_ptr<TPartnerWorker> &worker, const QString &activity, const Action &finished)
{
    m_worker = worker;
    // Connected before Start, so that even a quick finish is noticed. The notice is hidden before
    // the callback runs, which lets the callback show a message of its own.
    connect(worker.get(), &TPartnerWorker::OnFinish, this, [this, finished] {
        m_notice->hide();
        showBusy();
        finished();
    });
    worker->Start();
    m_notice->tell(Notice::Information, activity);
    showBusy();
}

void TLetterWindow::showBusy()
{
    // During work the letter can be neither changed, saved nor sent, and Cancel turns into Stop.
    // The focus goes to a control that is usable in the new state.
    for (QWidget *each : QList<QWidget *>{m_editor, m_save, button(QDialogButtonBox::Ok)})
        each->setEnabled(!isBusy());
    button(QDialogButtonBox::Cancel)->setText(isBusy() ? tr("Stop") : tr("Cancel"));
    (isBusy() ? static_cast<QWidget *>(button(QDialogButtonBox::Cancel)) : m_to)->setFocus();
}

void TLetterWindow::findAddresses()
{
    const auto search = NewWorker<TAddressSearch>(m_project, m_site.Domain);
    // The callback gets a bare pointer, as the worker's own connection keeps it: a shared one
    // would make the worker hold itself alive. m_worker owns it meanwhile.
    run(search, tr("Searching %1 for addresses...").arg(plain(m_site.Domain)), [this, search = search.get()] {
        // What was found is added to the addresses already typed. Of the errors, the notice shows
        // only the first line of the first message.
        m_to->setText(WithAddresses(addressees(), search->Result().EMails).join(", "));
        if (search->HasErrors())
            m_notice->tell(Notice::Warning, plain(search->Messages().value(0).section("\r\n", 0, 0)) + tr(" <a href='errors'>Details</a>"));
    });
}

void TLetterWindow::saveDraft()
{
    SetEmailDraft(m_project, m_site.SiteId, draft());
    // Closes directly. Going through reject would ask about the draft again, because m_saved has
    // not been updated.
    done(Rejected);
}

// Stops at the first thing missing and points at its field. The account comes last, since asking
// for it may open the mail settings; if they are confirmed, the box is loaded again and the
// account is looked up once more.
bool TLetterWindow::isComplete()
{
    const auto refuse = [](QWidget *field, const QString &why) {
        tellWrong(field, why);
        return false;
    };
    if (addressees().isEmpty())
        return refuse(m_to, tr("Please enter an address, or press \"Find addresses\"."));
    if (const QString problem = problemOf(addressees()); !problem.isEmpty())
        return refuse(m_to, problem);
    if (draft().Subject.trimmed().isEmpty())
        return refuse(m_editor->SubjectEdit(), tr("Please enter a subject."));
    if (draft().Body.trimmed().isEmpty())
        return refuse(m_editor->BodyEdit(), tr("The letter is empty."));
    if (variables().AccountId != -1)
        return true;
    if (OfferMailSettings())
        m_account->Load(-1);
    return variables().AccountId != -1 || refuse(m_account, tr("Please choose the account to send from."));
}

void TLetterWindow::accept()
{
    if (isBusy() || !isComplete())
        return;
    SetEmailDraft(m_project, m_site.SiteId, m_saved = draft()); // whatever happens, the text isn't lost
    const TTemplateVariables values = variables();
    // The placeholders get their final values here, while the stored draft keeps them. No template
    // gives an empty name, and the last value is true if the letter goes to the user's own
    // addresses only.
    const TLetter letter{values.AccountId, m_site.SiteId, m_site.Domain, m_chosen ? m_template->currentText() : QString(),
                         addressees().join(','), m_saved.Filled(values), m_saved.BodyHtml.has_value(), {}, partners().isEmpty()};
    run(NewWorker<TLetterSender>(m_project, letter), tr("Sending the letter..."), [this] { sent(); });
}

void TLetterWindow::sent()
{
    // The cast holds because only accept passes this callback, together with a TLetterSender.
    const TLetterStatus status = static_cast<TLetterSender &>(*m_worker).Status();
    const QString reason = plain(m_worker->Messages().join(' '));
    if (status == lsSent) {
        // A trial to oneself keeps the draft, as the real letter is still to be sent.
        if (!partners().isEmpty())
            DeleteEmailDraft(m_project, m_site.SiteId);
        if (GetEmailsForSite(m_site.Domain).isEmpty()) // the next letter goes there too
            SetEmailsForSite(m_site.Domain, zqUtils::CommaText(partners()));
        done(Accepted);
    } else if (status == lsUnconfirmed || status == lsSending) {
        m_notice->tell(Notice::Warning, reason);
    } else {
        m_notice->tell(Notice::Error, tr("The letter was not sent, and is kept as a draft. %1").arg(reason));
    }
}

void TLetterWindow::reject()
{
    // While a worker runs, this only stops it; the window remains, and a second press can close
    // it.
    if (isBusy())
        return m_worker->Stop();
    if (draft() != m_saved) {
        // When the application is ending nobody is asked, and changes are saved. Discard passes
        // both checks and closes the window.
        const auto answer = platform::isEnding() ? QMessageBox::Save : QMessageBox::question(this, tr("Draft"), tr("Save the letter as a draft?"),
                                                                           QMessageBox::Save | QMessageBox::Discard | QMessageBox::Cancel);
        if (answer == QMessageBox::Save)
            return saveDraft();
        if (answer == QMessageBox::Cancel)
            return;
    }
    TdlgSimple3::reject();
}

} // namespace

void WriteLetter(int projectId, const TSiteRow &site)
{
    // Must come before the window is made, which loads its templates on construction.
    CopyShippedTemplates(projectId);
    TLetterWindow(projectId, site).exec();
}

bool EditAddresses(const QString &domain)
{
    return TAddressesDialog(domain).exec();
}

} // namespace Allyscout
