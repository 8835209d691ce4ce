/*
 * Shows what is known of one site in a modal window and renews it by workers in the background.
 * Each value label is registered with a function that gives its text; showValues() reads the
 * stored records again and asks these functions, so a worker has to store its finds for them to
 * appear. scan() and the button for the owner's data go through run(), which sets m_worker, and
 * showValues() relies on that pointer. The lists of keywords, competitors and letters are read
 * once, when the window is made.
 */
#include "Allyscout/SiteDetails.h"
#include "Allycore/KernelMail.h"
#include "Allycore/KernelProfiles.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allycore/ScanDetails.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqdlgs/Dialogs.h"
#include <QDesktopServices>

using namespace Allycore;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace Allyscout {
namespace {

constexpr int hcDetails = 17004;

TTree *newList(const char *name, std::vector<TColumn> columns, const QString &whenEmpty)
{
    auto list = named(name, new TTree);
    list->setColumns(std::move(columns));
    list->setEmptyText(whenEmpty);
    list->setIndentation(0);
    return list;
}

// The stretch under the lines takes up spare height, so that a short form stays at the top; a long
// one scrolls.
QLayout *sheetOf(const QList<FormLine> &lines)
{
    QFormLayout *values = form(lines);
    values->setHorizontalSpacing(24);
    values->setLabelAlignment(Qt::AlignLeft | Qt::AlignTop);
    return column({grow(group({}, grow(scrolling(column({values, stretch})))))});
}

// Shows the address in readable form, while the link keeps one with a scheme, which a browser
// needs.
TCell pageCell(const QString &url)
{
    return {.text = zqUTF::ReadableUrl(url), .link = WithScheme(url)};
}

class TSiteDetailsForm : public zqdlgs::TdlgSimple1
{
public:
    TSiteDetailsForm(int projectId, const QString &domain);

private:
    QLayout *evaluationPage();
    QLayout *contactPage();
    TTree *scores() const;
    TTree *mentions() const;
    TTree *letters() const;
    QLabel *valueLabel(const QString &name, std::function<QString()> value);
    void showValues();
    void scan(bool renews);
    void run(const std::shared_ptr<TPartnerWorker> &worker);

    const int m_project;
    const QString m_domain;
    TSiteInfo m_info;
    TContactInfo m_contact;
    QList<std::pair<QLabel *, std::function<QString()>>> m_values;
    QPushButton *const m_update = named("btnUpdate", zqStSkinCtrls::button(tr("&Update"), [this] { scan(true); }, "main/reload"));
    QPushButton *const m_errors = named("btnErrors", link(tr("&Errors"), [this] { m_worker->ShowError(); }, "main/notify/small/icon-error"));
    // Stays null if the owner's data isn't offered, so check it before use.
    QPushButton *m_askContact = nullptr;
    QLabel *const m_state = named("lblState", styled("hint_text", new QLabel(tr("Getting site info..."))));
    // The worker last started. Null until scan() is called at the end of the constructor;
    // showValues() and the Errors button use it unchecked.
    std::shared_ptr<TPartnerWorker> m_worker;
};

TSiteDetailsForm::TSiteDetailsForm(int projectId, const QString &domain)
    : TdlgSimple1(domain, SiteStatusToText(GetSiteStatus(projectId, domain)), hcDetails, QDialogButtonBox::Close), m_project(projectId), m_domain(domain)
{
    setObjectName("SiteDetailsForm");
    setWindowTitle(tr("Site details") + " - " + domain);
    QTabWidget *pages = named("TabControl", tabs({{tr("Evaluation"), evaluationPage()}, {tr("Keywords"), column({scores()})},
        {tr("Competitors"), column({mentions()})}, {tr("Letters"), column({letters()})}, {tr("Contact data"), contactPage()}}));
    QPushButton *open = zqStSkinCtrls::button(tr("Open in &browser"), [domain] { QDesktopServices::openUrl(QUrl(WithScheme(domain))); }, "main/open-in-browser");
    setContent(column({grow(pages)}), {m_update, open, m_state, m_errors});
    // Otherwise Enter could press one of these: in a dialog, push buttons are auto-default.
    for (QPushButton *each : {m_update, open, m_errors})
        each->setAutoDefault(false);
    pages->setFocus();
    resize(780, 560);
    zqUtils::storePlacement(this, PluginName + "\\UI\\SiteDetails");
    // Has to come last: it leads to showValues(), which fills the labels made above and sets the
    // state of the buttons.
    scan(false);
}

// The function is called at each showValues() for as long as the window lives, so it may use this
// and its members but hold no reference to a local object.
QLabel *TSiteDetailsForm::valueLabel(const QString &name, std::function<QString()> value)
{
    auto label = new QLabel;
    label->setObjectName(name);
    label->setTextFormat(Qt::PlainText); // strangers have written it
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    label->setWordWrap(true);
    label->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_values.append({label, std::move(value)});
    return label;
}

QLayout *TSiteDetailsForm::evaluationPage()
{
    // The lambda refers to the field itself, not to a copy, so it sees each new m_info that
    // showValues() assigns. Pass fields of m_info here; a temporary would be gone when the label
    // is filled.
    const auto of = [this](const QString &name, const QString &value) { return valueLabel(name, [&value] { return value; }); };
    QList<FormLine> lines{{tr("Title:"), of("lblTitle", m_info.Title)}, {tr("Description:"), of("lblDescription", m_info.Description)},
        {tr("Keywords:"), of("lblKeywords", m_info.Keywords)}, {tr("Links to other sites:"), of("lblOutbound", m_info.OutboundLinks)}};
    // A listing takes three lines, any other figure one. For the latter, figure.Shown points to
    // the field with the text, and the engine's name goes into the caption unless it is the
    // traffic rank.
    for (const TSiteFigure &figure : OfferedFigures()) {
        if (figure.Part == TSiteFigure::Listing) {
            lines += {{tr("Listed as:"), of("lblListing", m_info.Alexa.Name)}, {tr("Category:"), of("lblCategory", m_info.Alexa.Category)},
                {tr("Listed description:"), of("lblListed", m_info.Alexa.Description)}};
        } else {
            const QString caption = figure.Part == TSiteFigure::Rank ? tr("Traffic rank:")
                : (figure.Part == TSiteFigure::Backlinks ? tr("Pages that name it, by %1:") : tr("Pages indexed by %1:")).arg(GetSeName(figure.Engine));
            lines.append({caption, of(figure.Column, m_info.*figure.Shown)});
        }
    }
    lines.append({tr("Notes:"), of("lblNotes", m_info.Notes)});
    return sheetOf(lines);
}

QLayout *TSiteDetailsForm::contactPage()
{
    QList<FormLine> lines{{tr("E-mail addresses:"), valueLabel("lblEmails", [this] {
        QString known = GetEmailsForSite(m_domain);
        return known.isEmpty() ? tr("None are known. \"Find addresses\" in the letter window searches the site for them.") : known.replace(',', ", ");
    })}};
    if (TScanContactInfo::IsOffered()) {
        // Joins the fields that have a value: "Main St 1", "" and "York" give "Main St 1, York".
        // If all are empty the text is too, and showValues() puts "-" for it.
        const auto of = [this](const char *name, QList<QString TContactInfo::*> fields) {
            return valueLabel(name, [this, fields] {
                QStringList parts;
                for (const auto field : fields)
                    parts += m_contact.*field;
                parts.removeAll(QString());
                return parts.join(", ");
            });
        };
        using C = TContactInfo;
        // Both this button and Update are disabled while a worker runs, so neither takes m_worker
        // from a running one.
        m_askContact = named("btnContact", zqStSkinCtrls::button(tr("&Get the owner's data"), [this] { run(NewWorker<TScanContactInfo>(m_domain)); }));
        m_askContact->setAutoDefault(false);
        lines += {{tr("Owner:"), of("lblOwner", {&C::Owner})},
            {tr("Address:"), of("lblAddress", {&C::Address1, &C::Address2, &C::City, &C::State, &C::PostalCode, &C::Country})},
            {tr("Phone:"), of("lblPhone", {&C::Phone})}, {tr("Owner's e-mail:"), of("lblOwnerEmail", {&C::Email})}, {"", row({m_askContact, stretch})}};
    }
    return sheetOf(lines);
}

TTree *TSiteDetailsForm::scores() const
{
    TTree *list = newList("lstScores", {{.caption = tr("Keyword"), .width = 170}, {.caption = tr("Search engine")},
        {.caption = tr("Score"), .width = 70, .align = Qt::AlignRight, .toolTip = tr("100 for the first result; 0 if only an earlier search has found it")},
        {.caption = tr("Page"), .stretch = true}}, tr("No keyword of the current profile has led to this site."));
    // Each engine's name is looked up at its first row and reused for the further ones.
    QHash<int, QString> names;
    for (const TScoreRow &row : GetSeScoreReport(LoadProfile(m_project, GetActiveProfile(m_project)).value_or(TSearchProfile()).Id, m_domain)) {
        if (!names.contains(row.Engine))
            names[row.Engine] = GetSeName(row.Engine);
        list->add({row.Keyword, names[row.Engine], row.Score, pageCell(row.Url)});
    }
    return list;
}

TTree *TSiteDetailsForm::mentions() const
{
    TTree *list = newList("lstMentions", {{.caption = tr("Page"), .stretch = true}, {.caption = tr("Names these sites"), .stretch = true}},
        tr("No page of this site is known to name a competitor."));
    for (const auto &[page, competitors] : GetLinkingReport(m_project, m_domain))
        list->add({pageCell(page), QStringList(competitors.begin(), competitors.end()).join(", ")});
    return list;
}

TTree *TSiteDetailsForm::letters() const
{
    TTree *list = newList("lstLetters", {{.caption = tr("Sent"), .width = 190}, {.caption = tr("Template")}, {.caption = tr("Subject"), .stretch = true},
        {.caption = tr("To"), .stretch = true}}, tr("No emails sent"));
    for (const TSentLetter &letter : GetSentHistoryReport(m_project, m_domain)) {
        const QString date = letter.Date.toString("yyyy-MM-dd HH:mm");
        // The text may have "(not confirmed)" added, so the cell carries the date itself as its
        // value besides.
        list->add({TCell{.text = letter.Unconfirmed ? tr("%1 (not confirmed)").arg(date) : date, .value = letter.Date}, letter.TemplateName, letter.Subject, letter.EmailedTo});
    }
    return list;
}

void TSiteDetailsForm::showValues()
{
    m_info = GetSiteInfo(m_project, m_domain);
    m_contact = GetContactInfo(m_domain).value_or(TContactInfo());
    for (const auto &[label, value] : std::as_const(m_values)) {
        const QString shown = value();
        label->setText(shown.isEmpty() ? "-" : shown);
    }
    const bool runs = m_worker->IsRunning();
    m_state->setVisible(runs);
    m_errors->setVisible(!runs && m_worker->HasErrors());
    m_update->setEnabled(!runs);
    if (m_askContact)
        m_askContact->setEnabled(!runs);
}

// OnStored is connected before run() starts the worker, so that no stored part is missed and
// labels can fill in before the scan has ended.
void TSiteDetailsForm::scan(bool renews)
{
    const auto worker = NewWorker<TScanDetails>(m_domain, renews);
    connect(worker.get(), &TScanDetails::OnStored, this, &TSiteDetailsForm::showValues);
    run(worker);
}

// m_worker is set before anything else because showValues() reads its state. The last call shows
// at once what is stored already, and disables the buttons while the worker runs.
void TSiteDetailsForm::run(const std::shared_ptr<TPartnerWorker> &worker)
{
    m_worker = worker;
    connect(worker.get(), &TPartnerWorker::OnFinish, this, &TSiteDetailsForm::showValues);
    worker->Start();
    showValues();
}

} // namespace

void ShowSiteDetails(int projectId, const QString &domain, QWidget *owner)
{
    TSiteDetailsForm form(projectId, domain);
    // The flags are passed on so that it stays a window of its own above the owner's.
    if (owner)
        form.setParent(owner->window(), form.windowFlags());
    form.exec();
}

} // namespace Allyscout
