#include "Allyscout/ContactTab.h"
#include "Allycore/AutoMailEngine.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allyscout/LetterWindow.h"
#include "Allyscout/SiteList.h"
#include "AllyscoutProfile/ContactProfile.h"
#include "AllyscoutProfile/LetterEditor.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/TypedText.h"
#include <QMenu>

using namespace Allycore;
using namespace zqStSkinCtrls;
using namespace zqStSkinTree;
using ZQEMailFind::TZQEMailFindSiteStatus;

namespace Allyscout {
namespace {

void showDate(TCell &cell, const QDateTime &date)
{
    if (date.isValid())
        cell = {.value = date.date(), .toolTip = FormatLongDate(date)};
}

class TContactTab : public TPartnerTab
{
public:
    TContactTab();
    ~TContactTab() override;
    void Reload() override;
    QString StartCaption() const override { return current().status == ssAutomatic || IsBusy() ? tr("Send letters") : QString(); }
    TReportSource ReportSource() override;

private:
    struct Page
    {
        TSiteStatus status;
        const char *layoutKey;
        TSiteList *list = nullptr;
        QList<TMailingRow> rows{};
    };
    struct SiteState // in the cycle that runs or has just ended
    {
        QString text, picture;
    };

    const Page &current() const { return m_pages[size_t(m_views->current())]; }
    std::vector<TColumn> columnsOf(Page &page);
    QWidget *makePage(Page &page);
    void showState(const TMailingRow &site, TCell &cell) const;
    void describeCycle();
    void enableCommands();
    void write();
    void editAddresses();
    void editSettings();
    void DoStart() override;
    void follow(TAutoMailEngine &engine);
    void tellOutcome(const TAutoMailEngine &engine, TFinishCode code);

    std::array<Page, 3> m_pages{{{ssPersonal, "PersonalCorrespondenceColumns"}, {ssAutomatic, "AutoCorrespondenceColumns"},
                                 {ssPostponed, "PostponedCorrespondenceColumns"}}};
    Page &m_automatic = m_pages[1];
    QHash<QString, SiteState> m_states; // by domain
    int m_shownProject = 0;
    ViewSwitch *const m_views = named("Pages", viewSwitch({tr("Personal correspondence"), tr("Automatic correspondence"), tr("Postponed")}));
    NoticeBar *const m_cycle = named("Cycle", notice(Notice::Information, {}, [this] { editSettings(); }));
    NoticeBar *const m_outcome = named("Outcome", notice(Notice::Information, {}, [this] { ShowErrors(); })->closable());
    QPushButton *const m_settings = named("btnSettings", button(tr("Correspondence &settings..."), [this] { editSettings(); }));
    QAction *const m_write = new QAction(tr("Write lette&r..."), this);
    QPushButton *const m_writer = named("btnWrite", button(m_write->text(), [this] { write(); }, "main/mail-to"));
    QAction *const m_addresses = new QAction(tr("E-mail &addresses..."), this);
    QPushButton *const m_addressEditor = named("btnAddresses", button(m_addresses->text(), [this] { editAddresses(); }));
    QTimer m_refresh;
};

TContactTab::TContactTab()
{
    setProperty("helpContext", 17020);
    QList<LayoutItem> lists, buttons;
    for (Page &page : m_pages) {
        lists += makePage(page);
        buttons += page.list->Buttons();
    }
    setLayout(column({grow(group(tr("This report shows the sites that you write to, and the letters that they have had"),
        {row({m_views, stretch, m_settings}), grow(pages(m_views, lists)), row({m_writer, m_addressEditor, stretch, pages(m_views, buttons)})}))}));
    connect(m_write, &QAction::triggered, this, &TContactTab::write);
    connect(m_addresses, &QAction::triggered, this, &TContactTab::editAddresses);
    m_outcome->hide();
    m_views->setCurrent(std::clamp(GetParameter("MailingActivePage").toInt(), 0, 2));
    connect(m_views, &ViewSwitch::changed, this, [this](int page) {
        SetParameter("MailingActivePage", QString::number(page));
        Reload();
    });
    connect(this, &TPartnerTab::OnChanged, this, &TContactTab::enableCommands);
    m_refresh.setSingleShot(true);
    m_refresh.setInterval(500);
    connect(&m_refresh, &QTimer::timeout, this, &TContactTab::Reload);
}

TContactTab::~TContactTab()
{
    StopAndWait();
    for (const Page &page : m_pages)
        page.list->Clear(); // they outlive their rows
}

std::vector<TColumn> TContactTab::columnsOf(Page &page)
{
    const auto of = [&page](const QString &caption, int width, const std::function<void(const TMailingRow &, TCell &)> &fill) {
        return TColumn{.caption = caption, .width = width, .fill = [&page, fill](const TNode &row, TCell &cell) { fill(page.rows[row.data], cell); },
                       .translate = true};
    };
    std::vector<TColumn> columns{page.list->DomainColumn()};
    if (page.status == ssAutomatic) {
        columns.push_back(of(tr("State"), 210, [this](const TMailingRow &site, TCell &cell) { showState(site, cell); }));
        columns.push_back(of(tr("Next step"), 100, [](const TMailingRow &site, TCell &cell) { showDate(cell, site.NextStep); }));
    } else {
        columns.push_back(of(tr("Draft"), 80, [](const TMailingRow &site, TCell &cell) {
            if (site.HasDraft)
                cell = {.text = tr("Draft"), .pictures = {zqStSkins::icon("main/edit/edit")}, .translate = true};
        }));
    }
    columns.push_back(of(tr("Addresses"), 220, [](const TMailingRow &site, TCell &cell) { cell.text = QString(site.Emails).replace(",", ", "); }));
    columns.push_back(of(tr("Letters"), 70, [](const TMailingRow &site, TCell &cell) { cell.value = site.LetterCount; }));
    columns.back().align = Qt::AlignRight;
    columns.push_back(of(tr("Last letter"), 120, [](const TMailingRow &site, TCell &cell) {
        cell = {.text = site.LastLetterText(), .style = site.LetterCount ? "" : "gray_text", .translate = !site.LetterCount};
    }));
    columns.push_back(of(tr("Sent on"), 100, [](const TMailingRow &site, TCell &cell) { showDate(cell, site.Last.Date); }));
    columns.push_back(page.list->NotesColumn());
    return columns;
}

QWidget *TContactTab::makePage(Page &page)
{
    TSiteList *list = page.list = new TSiteList(*this, [&page](const TNode &row) { return &page.rows[row.data]; });
    list->setObjectName(QString("lstSites%1").arg(page.status));
    list->SetColumns(page.layoutKey, columnsOf(page));
    list->setEmptyText(page.status == ssPostponed
        ? tr("No site is postponed. Move a site here when you want to come back to it later.")
        : tr("There are no sites here yet. Select some in \"Search for partners\" and move them to \"%1\".").arg(SiteStatusToText(page.status)));
    list->setFrameShape(QFrame::NoFrame);
    list->Menu().insertAction(list->Menu().actions().first(), page.status == ssAutomatic ? m_addresses : m_write);
    connect(list, &TTree::OnNodeSelected, this, &TContactTab::enableCommands);
    if (page.status != ssAutomatic) {
        list->OnOpen = [this] { write(); };
        return list;
    }
    QLayout *notices = column({m_cycle, m_outcome});
    notices->setContentsMargins(10, 8, 10, 8);
    const auto holder = new QWidget;
    holder->setLayout(fill(column({notices, grow(list)}, 0)));
    holder->setProperty("helpContext", 17023);
    return holder;
}

void TContactTab::enableCommands()
{
    m_settings->setEnabled(!IsBusy());
    m_write->setEnabled(current().list->SelectedSites().size() == 1);
    m_writer->setEnabled(m_write->isEnabled());
    m_writer->setVisible(current().status != ssAutomatic);
    m_addresses->setEnabled(m_write->isEnabled() && !IsBusy());
    m_addressEditor->setEnabled(m_addresses->isEnabled());
    m_addressEditor->setVisible(current().status == ssAutomatic);
    setFocusProxy(current().list);
}

void TContactTab::showState(const TMailingRow &site, TCell &cell) const
{
    if (const auto state = m_states.constFind(site.Domain); state != m_states.constEnd())
        cell = {.text = state->text, .pictures = {zqStSkins::icon("ranking/changes/" + state->picture)}};
    else
        cell.text = site.StateText();
}

void TContactTab::Reload()
{
    if (std::exchange(m_shownProject, Project().Id) != Project().Id)
        m_outcome->hide();
    if (!IsBusy() && m_outcome->isHidden())
        m_states.clear();
    Page &page = m_pages[size_t(m_views->current())];
    const QList<TMailingRow> rows =
        page.status == ssAutomatic ? GetAutomaticMailingReport(Project().Id) : GetPersonalMailingReport(Project().Id, page.status == ssPostponed);
    page.list->Refill([&] {
        page.rows = rows;
        page.list->addRows(int(rows.size()));
    });
    describeCycle();
    SetStatusText(tr("Sites: %1").arg(FormatCount(rows.size())));
}

void TContactTab::describeCycle()
{
    QStringList names;
    for (const TTemplate &step : GetCycleTemplates(Project().Id))
        names += "<b>" + step.Name.toHtmlEscaped() + "</b>";
    const QString period = QString::number(GetEmailOptions(Project().Id).CyclePeriod);
    if (names.isEmpty())
        m_cycle->tell(Notice::Warning, tr("Nothing is sent until you <a href='settings'>choose the letters of the cycle</a>."));
    else if (names.size() == 1)
        m_cycle->tell(Notice::Information, tr("Each site gets one letter: %1.").arg(names.first()));
    else
        m_cycle->tell(Notice::Information, tr("Each site gets %1. Days between the letters: %2. When a site answers, move it to another group, "
                                              "or it gets the next letter.").arg(names.join(tr(", then ")), period));
}

TReportSource TContactTab::ReportSource()
{
    const char *const titles[] = {"Personal correspondence", "Automatic correspondence", "Postponed"};
    return {.Tree = current().list, .Title = titles[m_views->current()], .Description = "The sites of this group, and the letters that they have had"};
}

void TContactTab::write()
{
    if (const auto sites = current().list->SelectedSites(); sites.size() == 1) {
        WriteLetter(Project().Id, sites.first());
        Reload();
    }
}

void TContactTab::editAddresses()
{
    if (const auto sites = current().list->SelectedSites(); sites.size() == 1 && EditAddresses(sites.first().Domain))
        Reload();
}

void TContactTab::editSettings()
{
    if (!IsBusy() && AllyscoutProfile::ContactProfile(Project().Id))
        Reload();
}

void TContactTab::DoStart()
{
    m_outcome->hide();
    Reload();
    if (m_automatic.rows.isEmpty())
        return m_outcome->tell(Notice::Warning, tr("The data required to send bulk mail are missing. Please add sites to the \"Automatic correspondence\" group."));
    if (GetCycleTemplates(Project().Id).isEmpty())
        return editSettings();
    if (GetTemlateVariables(Project().Id, true).AccountId == -1 && !AllyscoutProfile::OfferMailSettings())
        return;
    QStringList due;
    for (const TMailingRow &site : std::as_const(m_automatic.rows)) {
        if (site.State == csPending)
            due += site.Domain;
    }
    const QString backup = BackupToCheck(Project().Id);
    const QString question = (backup.isEmpty() ? QString() : tr("Your data is that of the backup of %1, so some may have had their letter since. ").arg(backup))
        + tr("The letters that are due to these sites go out from %1, and can't be taken back. Send them?")
              .arg(GetTemlateVariables(Project().Id, true).MyEmail);
    if (!due.isEmpty() && !zqdlgs::MayLose(this, ToolCaption, question, due))
        return;
    SetBackupChecked(Project().Id);
    const auto engine = NewWorker<TAutoMailEngine>(Project().Id, due);
    follow(*engine);
    Run(engine, [this, engine = engine.get()](TFinishCode code) {
        m_states.removeIf([](const auto &state) { return state.value().picture != "error"; });
        tellOutcome(*engine, code);
        Reload();
    });
}

void TContactTab::follow(TAutoMailEngine &engine)
{
    const auto show = [this](const QString &domain, const SiteState &state) {
        if (state.text.isEmpty())
            m_states.remove(domain);
        else
            m_states[domain] = state;
        m_automatic.list->repaintCells();
        if (!m_refresh.isActive())
            m_refresh.start();
    };
    connect(&engine, &TAutoMailEngine::OnSiteAddresses, this, [show](const QString &domain, TZQEMailFindSiteStatus status) {
        show(domain, status == TZQEMailFindSiteStatus::Running ? SiteState{tr("Searching for addresses..."), "scan"}
                     : status == TZQEMailFindSiteStatus::Failed ? SiteState{tr("Can't get email"), "error"} : SiteState());
    });
    connect(&engine, &TAutoMailEngine::OnSiteLetter, this, [show](const QString &domain, TLetterStatus status) {
        const SiteState states[] = {{}, {tr("Sending..."), "update"}, {tr("Sent"), "check"}, {tr("Can't send email"), "error"},
                                    {tr("Sent, but not confirmed"), "error"}};
        show(domain, states[status]);
    });
}

void TContactTab::tellOutcome(const TAutoMailEngine &engine, TFinishCode code)
{
    QString told = tr("Letters sent: %1.").arg(FormatCount(engine.SentCount()));
    if (engine.Outcome() == msNoAccount)
        told = tr("Mail transfer parameters required to send emails are missing") + tr(". Please choose an account in the correspondence settings.");
    else if (code == fcStopped)
        told = tr("Stopped.") + ' ' + told;
    else if (engine.Outcome() == msNotDue && !engine.HasErrors())
        told = tr("No letter is due today.");
    if (engine.HasErrors())
        told += tr(" There were <a href='errors'>errors</a>.");
    m_outcome->tell(engine.HasErrors() || engine.Outcome() == msNoAccount ? Notice::Warning
                    : engine.SentCount() && code == fcDone                ? Notice::Success : Notice::Information, told);
}

} // namespace

TPartnerTab *NewContactTab()
{
    return new TContactTab;
}

} // namespace Allyscout
