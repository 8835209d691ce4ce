// The statistics window. Whatever the user changes ends in showReport(), which shows what the cache has and asks the service for
// the rest.
#include "Coreforms/Plugformbase.h"
#include "platform/network/Urls.h"
#include "Pomvia/CampaignsForm.h"
#include "Pomvia/ReportChart.h"
#include "Pomvia/ReportControls.h"
#include "Pomvia/ReportList.h"
#include "Pomvia/ReportOutput.h"
#include "Pomvia/ReportTree.h"
#include "framework/contracts/HostMessages.h"
#include "jxaddctl/JXHtmlViewUnit.h"
#include "jxplugin/Jxpluginresstrunit.h"
#include "platform/objects/Text.h"
#include "zqBase/uHandlesList.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqEmail/ExportMail.h"
#include "zqExport/ExportSave.h"
#include "zqHtmlPreview/HtmlViewerPreview.h"
#include "zqSTDateFrame/uMonDate.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "zqVaxoCtrls/uReportMgr.h"
#include "zqVaxoCtrls/uVServ.h"
#include "zqVaxoNav/BackForward.h"
#include "zqcommon/uNoises.h"
#include "zqdlgs/frmTeach.h"
#include <QMenu>
#include <QShortcut>
#include <QStatusBar>
#include <QTextDocumentFragment>

using namespace Statcore;
using namespace zqStSkinCtrls;
using namespace std::chrono_literals;
using zqSTDateFrame::TDateTypePeriod, zqVaxoCtrls::ReportAction;

namespace Pomvia {
namespace {

// The outputs that StartUp() connects and showControls() enables or disables together.
constexpr ReportAction outputs[] = {ReportAction::Print, ReportAction::Preview, ReportAction::Export, ReportAction::Mail};
const QDate EarliestDate(2000, 1, 10);

// A step in the history: a report with the settings under which it was left. The report is held by
// reference, so the view's catalogue has to outlive the history; the form's destructor sees to
// that.
struct TVisited : zqVaxoNav::TPlace
{
    TVisited(const TOneReport &report, const TReportConfig &config) : Report(report), Config(config) {}
    QString caption() const override { return Report.Name; }
    QString toolTip() const override { return Report.Hint; }

    const TOneReport &Report;
    TReportConfig Config;
};

QLabel *plainLabel(const char *name, const char *style)
{
    auto *label = named(name, styled(style, new QLabel));
    // Selectors and summaries come from the report's data and mustn't be read as markup.
    label->setTextFormat(Qt::PlainText);
    // An ignored width keeps a long line from widening the window.
    label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    return label;
}

// The share is that of the splitter's first part.
void setShare(QSplitter *splitter, double share)
{
    // A splitter scales the sizes to the room it has, so their ratio is what counts: 0.7 gives
    // 7000 and 3000.
    splitter->setSizes({qRound(10'000 * share), qRound(10'000 * (1 - share))});
}

void takeShare(const QSplitter *splitter, double &share)
{
    const QList<int> sizes = splitter->sizes();
    // Sizes of 300 and 100 give 0.75. If both are 0, the divisor of 1 prevents a division by zero.
    share = sizes[0] / std::max(1.0, double(sizes[0] + sizes[1]));
}

// Ties the list, the period, the tables and the chart to m_view, which knows what is chosen. A
// choice changes m_view, showReport() draws what is cached, and startRequest() leads through
// sendRequest() to requestDone(), which comes back to showReport() when a new report is stored.
// m_shown is empty while there is no report to show. m_busy is set while an output runs, and holds
// back requests, reading the site again and closing.
class TPomviaForm : public Extend<Coreforms::TPluginForm, core::IProjectForm, core::IFormLayout>
{
public:
    using Extend::Extend;
    ~TPomviaForm() override;
    QSize sizeHint() const override { return {1000, 600}; }
    void StartUp() override;
    bool CloseQuery() override;
    void DeStartUp() override;
    void SetProject(const Ref<core::ISiteGeneric> &project) override;
    void SaveLayout(const Ref<core::InamedValues> &) override {}
    void ApplyLayout(const Ref<core::InamedValues> &values) override;

private:
    enum Tone { Information, Problem };

    QWidget *makeReportList();
    QWidget *makeReportArea();
    QWidget *makeStatusBar();
    std::optional<qintptr> takeMessage(const platform::Message &message);
    void readSiteAgain(bool transactionsChanged);

    void openReport(const TOneReport &report, const QString &extra = {});
    void showWith(const TOneReport &report, const TReportConfig &config);
    void showPeriod(TPeriod period, QDate date);
    void followLink(const QString &parameters);
    void setFavorite(bool favorite);
    void editCampaigns();
    void clearHistory();

    void showReport();
    void showCached();
    void forgetDisplay();
    void showControls();
    void showDateFrame();
    void updateCaption();
    void arrangeReportArea();
    void tell(const QString &text, Tone tone, const char *page = nullptr);

    // The delay before sending counts as well, so the button offers Stop and a second start is
    // refused from the first moment.
    bool isRequesting() const { return m_newReportTimer.isActive() || m_job.IsRunning(); }
    void startRequest();
    void sendRequest();
    void stopRequest();
    void requestDone(const TReportResult &result);
    void showRequestState();

    void output(ReportAction action);
    void exportPage(const zqExport::TReportPage &page, std::shared_ptr<void> busy);
    std::shared_ptr<void> beBusy();

    std::optional<TStatView> m_view;
    std::optional<TShownReport> m_shown;
    // Report, period, date, batch and transaction of the last filling, by which showCached()
    // recognizes the same report.
    std::tuple<int, TPeriod, QDate, int, int> m_lastFilled;
    // Set when the service answers that the site is invalid. It disables the list and the controls
    // until a site is selected or read again.
    bool m_isSiteInvalid = false;
    TRequestJob m_job;
    zqVaxoCtrls::TSessionport m_session;
    QTimer m_newReportTimer{this}; // so that walking through the list asks for no report but the last
    QTimer m_dayExpiredTimer;
    QDate m_today = QDate::currentDate();

    std::list<TReportFiles> m_files; // viewers may still read them
    std::optional<zqDialogUtils::Closed> m_busy;
    // Holds one call: a later one takes the place of an earlier one.
    std::function<void()> m_afterBusy;

    QWidget *m_all = nullptr;
    zqVaxoCtrls::TProjectsBox *m_projects;
    zqVaxoCtrls::TReportMgr *m_outputs;
    TReportList *m_list;
    zqSTDateFrame::Tfrm_MonDate *m_dates;
    QPushButton *m_refresh;
    zqVaxoNav::TBackForward *m_history;
    TReportControls *m_controls;
    QGroupBox *m_reportBox;
    QStackedWidget *m_pages;
    jxaddctl::TJXHTMLViewer *m_statusPage;
    QLabel *m_header, *m_footer, *m_status, *m_state;
    QSplitter *m_tablesSplitter, *m_chartSplitter;
    QList<TReportTree *> m_tables;
    TReportChart *m_chart;
    QWidget *m_gauge;
};

TPomviaForm::~TPomviaForm()
{
    // Undoes the registration in StartUp(), so that the lists don't keep the handle of a window
    // that is gone.
    zqBase::GroupsHandlesList().DeleteHandle(platform::handleOf(this));
    zqBase::ProjectsHandlesList().DeleteHandle(platform::handleOf(this));
    // It was given m_all, so it has to go before m_all is deleted.
    m_busy.reset();
    delete m_all; // before the view, which its parts show
}

void TPomviaForm::StartUp()
{
    // Thrown before a widget is made, so m_all stays null, which DeStartUp() checks.
    if (!GetSiteGeneric())
        throw Exception(tr("Choose a Site"));
    m_view.emplace();
    // The list, the controls and the chart are built on the view, so the site is selected before
    // them.
    m_view->SelectProject(GetSiteGeneric());

    QSplitter *both = named("ReportSanSplitter", split(Qt::Horizontal, {makeReportList(), grow(makeReportArea())}));
    both->setSizes({260, 1000});
    QVBoxLayout *page = column({both});
    page->setContentsMargins(8, 8, 8, 8);
    QTabWidget *strip = named("TBXPageControl", tabs({{tr("Traffic Reports"), page}}));
    zqdlgs::addTeachMe(*strip, "Pomvia");
    m_all = strip;
    setLayout(fill(column({grow(m_all), makeStatusBar()}, 0)));

    m_projects = new zqVaxoCtrls::TProjectsBox(*this);
    m_outputs = new zqVaxoCtrls::TReportMgr(this);
    for (const ReportAction action : outputs)
        m_outputs->On(action, [this, action] { output(action); });
    // Unlike the button, F5 doesn't stop a running request, since startRequest() then returns at
    // once.
    new QShortcut(Qt::Key_F5, this, [this] { startRequest(); });
    m_newReportTimer.setObjectName("NewReportTimer");
    m_newReportTimer.setSingleShot(true);
    m_newReportTimer.setInterval(500ms);
    m_newReportTimer.callOnTimeout(this, &TPomviaForm::sendRequest);
    m_dayExpiredTimer.callOnTimeout(this, [this] {
        // The exchange gives back the old date while m_today takes the new one. The two differ
        // once after midnight, and then today becomes selectable.
        if (std::exchange(m_today, QDate::currentDate()) != QDate::currentDate())
            m_dates->SetMaxDate(m_today);
    });
    m_dayExpiredTimer.start(1s);
    platform::handleMessages(this, [this](const platform::Message &message) { return takeMessage(message); });
    zqBase::GroupsHandlesList().AddHandle(platform::handleOf(this));
    zqBase::ProjectsHandlesList().AddHandle(platform::handleOf(this));
    // A window that is restored at the start is there before the host has logged on.
    m_session.OnLogin = [this] { m_shown || isRequesting() ? void() : showReport(); };
    // Connecting comes after OnLogin is set, so that a login reported at once isn't missed.
    m_session.Connect();

    // A site object that also carries named values chooses the report and the period by them.
    // Otherwise the view's own report is opened.
    if (const auto values = query<core::InamedValues>(GetSiteGeneric())) {
        ApplyLayout(values);
    } else {
        m_list->FocusReport(m_view->Report(), TReportList::Anywhere);
        openReport(m_view->Report());
    }
    m_list->setFocus();
}

QWidget *TPomviaForm::makeReportList()
{
    m_list = named("ReportstVTree", new TReportList(m_view->Catalogue));
    m_list->OnChosen = [this](const TOneReport &report) { openReport(report); };
    auto *menu = new QMenu(m_list);
    QAction *add = named("AddToFavoritesAction", menu->addAction(zqStSkins::icon("main/favourite"), tr("Add to Favorites"), this, [this] { setFavorite(true); }));
    QAction *remove = named("DeleteFromFavoritesAction", menu->addAction(tr("Delete from Favorites"), this, [this] { setFavorite(false); }));
    // The state is worked out when the menu opens, since the report and its place among the
    // favorites change in between.
    connect(menu, &QMenu::aboutToShow, this, [=, this] {
        const TOneReport &report = m_view->Report();
        add->setEnabled(!report.Hidden && !report.IsFavorite);
        remove->setEnabled(!report.Hidden && report.IsFavorite);
    });
    m_list->setNodePopupMenu(menu);

    m_dates = named("DateFrame", new zqSTDateFrame::Tfrm_MonDate);
    m_dates->SetMinDate(EarliestDate);
    m_dates->SetMaxDate(m_today);
    connect(m_dates, &zqSTDateFrame::Tfrm_MonDate::DateChange, this, [this](QDate start) {
        // The date frame's kinds of period lie tdDay above those of TPeriod. The offset is taken
        // off here and added again in showDateFrame().
        const auto period = TPeriod(m_dates->GetTypePeriod() - zqSTDateFrame::tdDay);
        const QDate date = m_view->Config.Date; // another kind of period stays around it
        // The date is kept if the new period contains it. From the 15th, a change to months
        // reports the 1st as the start; the 15th stays, so a change back to days shows the 15th
        // again.
        showPeriod(period, m_view->Site().PeriodStart(period, date) == start ? date : start);
    });
    m_refresh = named("RefreshAbortTBXButton", mainButton(tr("Refresh"), [this] {
        // A stop goes through requestDone() like other outcomes, so that it is told and the
        // controls are brought up to date.
        isRequesting() ? requestDone({TReportResult::AbortedByUser}) : startRequest();
    }));
    QGroupBox *box = named("CategoryReportSTExGroupBox", group(tr("Reports"), {grow(m_list), column({m_dates, m_refresh})}));
    box->setMaximumWidth(360);
    return box;
}

QWidget *TPomviaForm::makeReportArea()
{
    m_history = named("History", new zqVaxoNav::TBackForward(zqStSkins::icon("main/view-table")));
    m_history->NearestFirst = true;
    m_history->findChild<QWidget *>("btnPrevious")->setToolTip(tr("View previous report"));
    m_history->findChild<QWidget *>("btnForward")->setToolTip(tr("View next report"));
    // The settings may have changed since the report was opened, so the place being left takes the
    // present ones.
    m_history->OnSaveState = [this](zqVaxoNav::TPlace &left) { static_cast<TVisited &>(left).Config = m_view->Config; };
    m_history->OnRestore = [this](zqVaxoNav::TPlace &place) {
        const auto &visited = static_cast<TVisited &>(place);
        m_list->FocusReport(visited.Report, TReportList::InCategory);
        // openReport() would add another place to the history; going back or forward mustn't.
        showWith(visited.Report, visited.Config);
    };
    m_controls = named("ButtonPanel", new TReportControls(*m_view, m_history));
    m_controls->OnOtherData = [this] { showReport(); };
    m_controls->OnOtherAreas = [this] { arrangeReportArea(); };
    m_controls->OnOtherChart = [this] { m_chart->Show(m_shown->Tables.first()), m_chart->Animate(); };
    m_controls->OnCampaigns = [this] { editCampaigns(); };

    for (const char *name : {"Data1stVTree", "Data2stVTree"}) {
        // The number is worked out before the table is added, so the sizes 0 and 1 give the tables
        // 1 and 2.
        TReportTree *table = m_tables.emplace_back(named(name, new TReportTree(m_view->Data, int(m_tables.size()) + 1)));
        table->OnReportLink = [this](const QString &parameters) { followLink(parameters); };
        // A step that would lead past today ends at today.
        table->OnTimeStep = [this](TPeriod period, QDate date) { showPeriod(period, std::min(date, m_today)); };
        table->OnResetOrder = [this] { std::ranges::for_each(m_tables, &TReportTree::ResetOrder); };
    }
    m_chart = new TReportChart(*m_view);
    m_chart->OnLookChanged = [this] { arrangeReportArea(); };
    m_tablesSplitter = named("TablesSanSplitter", split(Qt::Vertical, {grow(m_tables[0]), grow(m_tables[1])}));
    m_chartSplitter = named("TableChartSanSplitter", split(Qt::Vertical, {grow(m_tablesSplitter), grow(m_chart)}));
    // The signal comes from dragging and not from setSizes(), so arrangeReportArea() doesn't write
    // its own rounding back into the settings.
    connect(m_tablesSplitter, &QSplitter::splitterMoved, this, [this] { takeShare(m_tablesSplitter, m_view->Settings.TableCoef); });
    connect(m_chartSplitter, &QSplitter::splitterMoved, this, [this] { takeShare(m_chartSplitter, m_view->Settings.ChartCoef); });
    m_header = plainLabel("HeaderPanel", "bold");
    m_footer = plainLabel("FooterPanel", "gray_text");
    for (QLabel *line : {m_header, m_footer})
        line->setContentsMargins(12, 6, 12, 6);
    QVBoxLayout *report = fill(column({m_header, grow(m_chartSplitter), m_footer}, 0));

    m_statusPage = named("StatusHTMLViewer", new jxaddctl::TJXHTMLViewer([this](const QString &) { startRequest(); }));
    m_statusPage->setFrameShape(QFrame::NoFrame);
    m_pages = new QStackedWidget;
    // The order matters: showControls() uses page 0 without a report and page 1 with one.
    m_pages->addWidget(m_statusPage);
    m_pages->addWidget(named("ReportPanel", panel(report)));
    return m_reportBox = named("ReportSTExGroupBox", group(tr("Report"), {m_controls, grow(m_pages)}));
}

QWidget *TPomviaForm::makeStatusBar()
{
    auto *bar = named("TBXStatusBar", new QStatusBar);
    bar->setSizeGripEnabled(false);
    bar->addWidget(m_status = plainLabel("lbStatus", "status"), 1);
    QHBoxLayout *busy = row({named("GaugeProgress", gauge(80)), styled("status", new QLabel(tr("Requesting data...")))});
    busy->setContentsMargins(8, 0, 0, 0);
    bar->addPermanentWidget(m_gauge = panel(busy));
    m_gauge->setToolTip(tr("Retrieving report from the server. Please wait..."));
    bar->addPermanentWidget(m_state = named("lbState", styled("status", new QLabel)));
    return bar;
}

bool TPomviaForm::CloseQuery()
{
    // The window can't close while an output runs. The notice stays with closeWhenDone(), and the
    // end of beBusy() calls workDone(). isClosing() keeps a second attempt from asking again.
    if (m_busy && !isClosing())
        closeWhenDone(std::make_shared<zqDialogUtils::Splash>(tr("Closing Pomvia... Please wait."), this));
    return !m_busy;
}

void TPomviaForm::DeStartUp()
{
    if (!m_all) // it didn't get as far
        return;
    DebugLog("PomviaFormDeStartUp");
    // Stopped first, so that no answer is drawn into a window that is being taken down.
    stopRequest();
    forgetDisplay();
    m_view->SaveLastView();
    m_chart->SaveLegendPlace();
}

std::optional<qintptr> TPomviaForm::takeMessage(const platform::Message &message)
{
    // The groups message reads the report again in any case, the projects message only if the
    // site's settings matter to it. Changes of folders and other messages give no result.
    if (message.id == zqVaxoKrnl::WM_REFRESHPGROUPS)
        readSiteAgain(true);
    else if (message.id == zqVaxoKrnl::WM_PROJECTSCHANGED && message.wParam != zqBase::pufFolders)
        readSiteAgain(false);
    else
        return {};
    return 0;
}

void TPomviaForm::readSiteAgain(bool transactionsChanged)
{
    if (m_busy) { // what is being printed stays as it is
        // Several messages may come during an output and one call is kept, so it asks for the full
        // reading, which serves both kinds.
        m_afterBusy = [this] { readSiteAgain(true); };
        return;
    }
    DebugLog(transactionsChanged ? "WMRefreshGroupList" : "ProjectsTreeXRefresh");
    // These are the settings for which a report has to be shown anew. If they stay the same, a new
    // description or address needs no more than the caption.
    const auto basis = [this] { return std::tuple(m_view->Site().ServerId, m_view->Site().State, m_view->Site().TzBias, m_view->Site().MondayWeeks); };
    const auto before = basis();
    m_view->ReadSite();
    updateCaption();
    if (!transactionsChanged && basis() == before)
        return;
    m_isSiteInvalid = false;
    m_view->Config.Batch = 0;
    showReport();
    // Earlier places hold settings from before the change, so the history starts again with the
    // present report.
    clearHistory();
}

void TPomviaForm::SetProject(const Ref<core::ISiteGeneric> &project)
{
    // Stopped before the site changes, or an answer for the old project could be taken for the new
    // one.
    stopRequest();
    SetSiteGeneric(project);
    m_view->SelectProject(project);
    m_isSiteInvalid = false;
    // Extra holds the parameters of a link followed in the old project's report. They don't fit
    // another project, so the first report is opened instead; without them the same report stays.
    const TOneReport &report = m_view->Config.Extra.isEmpty() ? m_view->Report() : *m_view->Catalogue.ById(FirstReport);
    if (&report != &m_view->Report())
        m_list->FocusReport(report, TReportList::Anywhere);
    openReport(report);
    clearHistory();
}

void TPomviaForm::ApplyLayout(const Ref<core::InamedValues> &values)
{
    // The view mustn't change while its report is being written.
    if (m_busy)
        return;
    const TOneReport *report = m_view->Catalogue.ByCode(values->GetValue("report::pomvia_id").toString());
    // An unknown code and a hidden report both lead to the first report.
    if (!report || report->Hidden)
        report = m_view->Catalogue.ById(FirstReport);
    if (auto *left = static_cast<TVisited *>(m_history->Current()))
        left->Config = m_view->Config;
    const QDate from = values->GetValue("date::from").toDate();
    // A date outside the range moves to its nearest end: 1 May 1999 becomes 10 January 2000, and a
    // day ahead becomes today. A missing or unreadable date means today.
    const TReportConfig config{.Period = jxReportOnline::PeriodByName(values->GetValue("period").toString()),
                               .Date = from.isValid() ? std::clamp(from, EarliestDate, m_today) : m_today};
    m_list->FocusReport(*report, TReportList::Anywhere);
    m_history->Add(std::make_shared<TVisited>(*report, config));
    // The old report is let go while the view still describes it. showWith() keeps the same order.
    forgetDisplay();
    m_view->Open(*report, config);
    // What the dashboard's block counts, and how.
    if (const QVariant transaction = values->GetValue("page_trans"); !transaction.isNull())
        m_view->ChooseTransaction(transaction.toInt());
    // A ratio counts only for a report that offers the buttons: 0 chooses the second, another
    // number the first.
    if (const QVariant ratio = values->GetValue("ratio"); report->RatioButtons && !ratio.isNull())
        m_view->ChooseRatio(ratio.toInt() ? 1 : 2);
    showReport();
}

void TPomviaForm::openReport(const TOneReport &report, const QString &extra)
{
    // Read before Add(), which makes the new place the current one. It is null if the history is
    // empty.
    auto *left = static_cast<TVisited *>(m_history->Current());
    if (left)
        left->Config = m_view->Config;
    // Period, date and transaction go along to the next report; settings not named here start at
    // their defaults.
    const TReportConfig config{.Period = m_view->Config.Period, .Date = m_view->Config.Date, .Transaction = m_view->Config.Transaction, .Extra = extra};
    m_history->Add(std::make_shared<TVisited>(report, config));
    if (!m_shown) // there is nothing to come back to
        m_history->RemoveIf([left](const zqVaxoNav::TPlace &place) { return &place == left; });
    showWith(report, config);
}

void TPomviaForm::showWith(const TOneReport &report, const TReportConfig &config)
{
    forgetDisplay();
    m_view->Open(report, config);
    showReport();
}

void TPomviaForm::clearHistory()
{
    m_history->Clear();
    m_history->Add(std::make_shared<TVisited>(m_view->Report(), m_view->Config));
}

void TPomviaForm::showPeriod(TPeriod period, QDate date)
{
    m_view->Config.Period = period;
    m_view->Config.Date = date;
    m_view->Config.Batch = 0;
    showReport();
}

void TPomviaForm::followLink(const QString &parameters)
{
    const QStringList pairs = parameters.split(u'&');
    // The name of the parameter is compared without regard to case. A link without a known report
    // does nothing; otherwise the whole text goes along as Extra, not just the code.
    const auto code = std::ranges::find_if(pairs, [](const QString &pair) { return pair.startsWith("report=", Qt::CaseInsensitive); });
    if (const TOneReport *report = code == pairs.end() ? nullptr : m_view->Catalogue.ByCode(code->section(u'=', 1))) {
        m_list->FocusReport(*report, TReportList::InCategory);
        openReport(*report, parameters);
    }
}

void TPomviaForm::setFavorite(bool favorite)
{
    m_view->SetFavorite(favorite);
    m_list->ShowFavoriteCopies();
    // The copies among the favorites have just been rebuilt, so the report is focused again.
    m_list->FocusReport(m_view->Report(), TReportList::InCategory);
}

void TPomviaForm::editCampaigns()
{
    // An answer could otherwise arrive while the dialog is open and redraw the window behind it.
    if (isRequesting())
        requestDone({TReportResult::AbortedByUser});
    if (EditCampaigns(*m_view, this)) {
        m_view->ReadSite();
        showReport();
    }
}

void TPomviaForm::showReport()
{
    // A request still under way belongs to the former choice.
    stopRequest();
    try {
        forgetDisplay();
        showCached();
    } catch (const Exception &error) {
        // showCached() may have set m_shown before it failed. Without this, showControls() would
        // turn to a report that is only partly filled in.
        m_shown.reset();
        const QString html = tr("Unable to load report \"%1\" for the site \"%2\", date %3: %4.<br />\r\nTo inform Sorvane about the problem, please %5.")
            .arg(m_view->Report().Code, m_view->Site().Url.toHtmlEscaped(), CellText(m_view->Config.Date), error.text().toHtmlEscaped(), SupportLink());
        PostToLog(core::withLinks(html), core::LogError);
        // The message is built as HTML for the log's links; the status line gets the same words
        // without the tags.
        tell(QTextDocumentFragment::fromHtml(html).toPlainText(), Problem, "ErrorLoadReportFromCache.htm");
    }
    showControls();
}

void TPomviaForm::showCached()
{
    m_shown = m_view->Load();
    const bool isLogged = m_session.IsLogged();
    // With a login the missing report is requested at once. Without one the user is told, and
    // OnLogin leads back to showReport() later.
    if (!m_shown && isLogged)
        return startRequest();
    if (!m_shown)
        return tell(tr("No cached report found! Click 'Refresh' or press F5 to obtain it from server."), Problem, "NotFoundInCache1.htm");

    const TOneReport &report = m_view->Report();
    const TReportConfig &config = m_view->Config;
    const decltype(m_lastFilled) filled{report.Id, config.Period, config.Date, config.Batch, config.Transaction};
    // Stores the new key and compares the old one with it, so that the tables are told whether
    // this is the same report again.
    const bool isSame = std::exchange(m_lastFilled, filled) == filled;
    for (int i = 0; i < m_shown->Tables.size(); ++i)
        m_tables[i]->Show(report, m_shown->Tables[i], isSame);
    if (report.Graph)
        m_chart->Show(m_shown->Tables.first());
    m_header->setText((m_shown->SelectorName + u' ' + m_shown->Selector).trimmed());
    m_footer->setText(m_shown->Summary);
    for (QLabel *line : {m_header, m_footer})
        line->setHidden(line->text().isEmpty());
    // Comes after the chart is filled, since the tables take over its palette here.
    arrangeReportArea();
    if (config.ChartOn)
        m_chart->Animate();

    tell((m_shown->IsFullData ? tr("Report was last refreshed on %1. This report does not need any update from the server.")
                              : tr("Report was last refreshed on %1. Click 'Refresh' or press F5 to get updated reports."))
             .arg(CellText(m_shown->Requested)), Information);
    // A stale report stays in view while a newer one is requested. This comes last, so that the
    // request's message replaces the one above.
    if (isLogged && m_shown->IsStale(QDateTime::currentDateTime()))
        startRequest();
}

void TPomviaForm::forgetDisplay()
{
    m_shown.reset();
    m_chart->Forget();
    std::ranges::for_each(m_tables, &TReportTree::Forget);
}

void TPomviaForm::showControls()
{
    // Without this the keyboard would go on to whatever follows the tables, and not return with the next report.
    const bool hasKeyboard = m_pages->isAncestorOf(focusWidget());
    const int page = m_shown.has_value();
    // The focus moves only when the page changes, and only if it was within the pages, so typing
    // elsewhere isn't interrupted.
    if (page != m_pages->currentIndex()) {
        m_pages->setCurrentIndex(page);
        if (hasKeyboard)
            (m_shown ? static_cast<QWidget *>(m_tables.first()) : m_statusPage)->setFocus();
    }
    m_controls->Show(m_shown ? &*m_shown : nullptr);
    m_controls->setEnabled(!m_isSiteInvalid);
    m_list->setEnabled(!m_isSiteInvalid);
    for (const ReportAction action : outputs)
        m_outputs->SetEnabled(action, m_shown && !m_busy);
    showDateFrame();
    showRequestState();
    updateCaption();
}

void TPomviaForm::showDateFrame()
{
    // A DateChange from these setters would lead through showPeriod() back to showReport() and
    // here again.
    const QSignalBlocker ours(m_dates);
    const QDate date = m_view->Config.Date;
    m_dates->SetIsStartWeekMonday(m_view->Site().MondayWeeks);
    // Each kind of period gets the same date, so that changing from one to another stays around
    // it.
    m_dates->SetSelectedDay(date);
    m_dates->SetSelectedWeek(date);
    m_dates->SetSelectedMonth(date);
    m_dates->SetSelectedYear(date);
    m_dates->SetTypePeriod(TDateTypePeriod(int(m_view->Config.Period) + zqSTDateFrame::tdDay));
    for (const int period : {Day, Week, Month, Year})
        m_dates->PeriodAction(TDateTypePeriod(period + zqSTDateFrame::tdDay))->setEnabled(m_view->Report().Periods[size_t(period)]);
}

void TPomviaForm::updateCaption()
{
    const TSiteSettings &site = m_view->Site();
    const QString name = m_view->Report().Name;
    setWindowTitle(QStringList{GetPluginHelper()->Info().shortCaption, site.Description, platform::readableUrl(site.Url), name}.join(" :: "));
    // In a group box's title an ampersand marks a shortcut key; doubled, it is shown as itself.
    m_reportBox->setTitle(QString(name).replace(u'&', "&&"));
    const QList<std::pair<QString, QString>> states{{tr("active/running"), tr("Displaying real-time traffic reports")},
        {tr("active/running/show data from cache"), tr("Displaying cached traffic reports")},
        {tr("active/not running/show data from cache"), tr("Displaying previously generated reports")}};
    // States count from 1. For a state outside the list, such as 0 or 4, value() gives an empty
    // pair, and the label is hidden.
    const auto [text, hint] = states.value(site.State - 1);
    m_state->setText(text);
    m_state->setToolTip(hint);
    m_state->setHidden(text.isEmpty());
}

void TPomviaForm::arrangeReportArea()
{
    for (TReportTree *table : std::as_const(m_tables)) {
        table->Palette = m_chart->Palette();
        table->repaintCells();
    }
    m_tables[1]->setVisible(m_view->Report().TableCount > 1);
    m_tablesSplitter->setVisible(m_view->Config.TableOn);
    m_chart->setVisible(m_view->Config.ChartOn);
    // The shares come from the settings, so a part that was hidden gets its old share back.
    setShare(m_tablesSplitter, m_view->Settings.TableCoef);
    setShare(m_chartSplitter, m_view->Settings.ChartCoef);
}

void TPomviaForm::tell(const QString &text, Tone tone, const char *page)
{
    // The report that stays in view is no younger for it.
    const QString age = tone == Problem && m_shown ? u' ' + tr("Report was last refreshed on %1.").arg(CellText(m_shown->Requested)) : QString();
    // The status bar has one line, so line breaks and repeated blanks are reduced.
    m_status->setText(text.simplified() + age);
    styled(tone == Problem ? "status_problem" : "status", m_status);
    if (page)
        m_statusPage->JXLoadFromFile(TemplateFile(page));
}

void TPomviaForm::startRequest()
{
    // A second start changes nothing, and none is made during an output, whose report it could
    // replace.
    if (isRequesting() || m_busy)
        return;
    // Nothing is sent yet. If another report is chosen within the half second, showReport() stops
    // the timer and this request is dropped.
    m_newReportTimer.start();
    tell(tr("Retrieving report from the server. Please wait..."), Information, "NotFoundInCache2.htm");
    showRequestState();
}

void TPomviaForm::sendRequest()
{
    // Without a transaction to choose, there is nothing to ask for; the outcome is reported
    // without a request.
    if (m_view->Report().Transactions && m_view->TransactionChoices().isEmpty())
        return requestDone({TReportResult::NoInformation});
    // The request gets copies, so what the user changes in the view meanwhile doesn't reach it.
    m_job.Start<TReportResult>([account = m_view->Account, asked = m_view->Asked()](std::stop_token stop) { return RequestReport(account, asked, stop); },
                               [this](const TReportResult &result) { requestDone(result); });
}

void TPomviaForm::stopRequest()
{
    if (isRequesting())
        DebugLog("Stop");
    // The request may still be in its delay or already running, so both are ended.
    m_newReportTimer.stop();
    m_job.Stop();
}

void TPomviaForm::showRequestState()
{
    m_gauge->setVisible(isRequesting());
    m_refresh->setText(isRequesting() ? tr("Stop") : tr("Refresh"));
    skinned(isRequesting() ? "button red" : "button green", m_refresh);
}

void TPomviaForm::requestDone(const TReportResult &result)
{
    // isRequesting() has to be false before the controls are shown, or the button would still
    // offer Stop.
    stopRequest();
    m_isSiteInvalid = result.Outcome == TReportResult::InvalidSite;
    switch (result.Outcome) {
    case TReportResult::Stored:
        zqcommon::Noise("Pomvia");
        // Returns here because showReport() ends in showControls() itself.
        return showReport();
    case TReportResult::AbortedByServer: tell(result.Message, Problem, "NoDataReasonAbortedByServer.htm"); break;
    case TReportResult::AbortedByUser: tell(tr("Aborted by user."), Problem, "NoDataReasonAbortedByUser.htm"); break;
    case TReportResult::RequestError: tell(tr("Unable to load report from server."), Problem, "NoDataReasonReqError.htm"); break;
    case TReportResult::NoDataForPeriod:
        tell(tr("No data available for this period. Please, check if the date you entered is correct."), Problem, "NoDataReason1.htm");
        break;
    case TReportResult::NoTransaction: tell(tr("There is no transaction to display this report."), Problem, "NoDataReason2.htm"); break;
    case TReportResult::InvalidSite:
        // Other failures leave an earlier report in view; an invalid site takes it away. It goes
        // before tell(), which would add the old report's age to the message.
        forgetDisplay();
        tell(tr("Statistics for this Web site are unavailable or this site was deleted. Please select another Web site."), Problem, "InvalidSite.htm");
        m_view->ForgetSite();
        // The list of projects opens only if the user is in this window, so that it doesn't
        // interrupt work in another.
        if (m_projects->isVisible() && isActiveWindow())
            m_projects->OpenPopup();
        break;
    default: tell(tr("There is no information to create the report for this period."), Problem, "NoDataReason0.htm");
    }
    showControls();
}

// Until the result goes, the report stays as it is.
std::shared_ptr<void> TPomviaForm::beBusy()
{
    // An answer would replace the report that is about to be written.
    if (isRequesting())
        requestDone({TReportResult::AbortedByUser});
    m_busy.emplace(QList<QWidget *>{m_all, m_projects});
    showControls();
    // The pointer itself is null and what counts is its deleter, which runs when the last copy
    // goes. The window stays busy for as long as someone holds one, and may be destroyed before
    // that, hence the QPointer.
    return {nullptr, [window = QPointer(this)](void *) {
        if (!window)
            return;
        window->m_busy.reset();
        // m_busy is already empty, so the outputs are enabled again.
        window->showControls();
        if (const auto next = std::exchange(window->m_afterBusy, {}))
            QMetaObject::invokeMethod(window, next, Qt::QueuedConnection);
        window->workDone();
    }};
}

void TPomviaForm::output(ReportAction action)
{
    if (!m_shown || m_busy)
        return;
    // For printing, preview and mail it is held until this method ends; an export takes it over
    // and keeps it until the file is saved.
    std::shared_ptr<void> busy = beBusy();
    const bool onPaper = action == ReportAction::Print || action == ReportAction::Preview;
    zqExport::TReportPage page{.Name = m_view->Report().Name, .Project = m_view->Site().ProjectId};
    {
        // The notice ends with this block, before a preview or a dialog comes up.
        const zqDialogUtils::Splash splash(action == ReportAction::Preview ? tr("Preparing report preview... Please wait.")
            : onPaper ? tr("Preparing to print report... Please wait.") : tr("Generating report... Please wait."), this);
        const QByteArray chart = m_view->Config.ChartOn ? m_chart->Picture(onPaper ? XSvxPack::IXSvxChart::ForPrinting : XSvxPack::IXSvxChart::ForScreen) : QByteArray();
        // Just as many tables are passed as the report has, since the second may be unused. The
        // chart is empty if it is switched off.
        page.FileName = m_files.emplace_back(TReportContent{*m_view, *m_shown, m_tables.first(m_shown->Tables.size()), chart}).WritePage();
    }
    if (action == ReportAction::Export)
        exportPage(page, std::move(busy));
    else if (action == ReportAction::Mail)
        zqEmail::SendReport(page, GetPluginHelper()->Info().name, this);
    else
        (action == ReportAction::Print ? zqHtmlPreview::HtmlPrint : zqHtmlPreview::HtmlPreview)(page.FileName);
}

void TPomviaForm::exportPage(const zqExport::TReportPage &page, std::shared_ptr<void> busy)
{
    using namespace zqExport;
    struct TSaving // a worker may hold it last, so it is emptied on the main thread
    {
        std::shared_ptr<void> busy;
        std::optional<zqDialogUtils::Splash> splash;
    };
    const auto saving = std::make_shared<TSaving>();
    saving->busy = std::move(busy);
    const auto write = [saving, window = QPointer(this)](TExportOptions &options) {
        // The window may be destroyed before the export gets here; the exception then ends the
        // writing.
        if (!window)
            throw Abort();
        saving->splash.emplace(tr("Report is being saved... Please wait."), window);
        // These two formats are written here from the report's data. The web formats are left to
        // SaveReport().
        options.IsWritten = options.Format == CommaSeparated || options.Format == ExcelSheet;
        // The last files are those that output() has just made; while m_busy is set, it adds no
        // others.
        if (options.IsWritten)
            std::invoke(options.Format == ExcelSheet ? &TReportFiles::WriteWorkbook : &TReportFiles::WriteCsv, window->m_files.back(), options.TargetFile);
    };
    // The notice and the window belong to the main thread, so the writing is passed there. The
    // options go by reference, which needs callMain() to wait for its end. Afterwards the notice
    // and the busy state are dropped explicitly, even if a copy of the saving data still exists.
    SaveReport(page, {WebPage, WebArchive, CommaSeparated, ExcelSheet},
               {.OnExport = [write](TExportOptions &options) { platform::callMain([&] { write(options); }); },
                .OnAfterExport = [saving] { saving->splash.reset(), saving->busy.reset(); }}, this);
}

} // namespace
} // namespace Pomvia

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    try {
        return Coreforms::CreatePluginFormExtension<Pomvia::TPomviaForm>(helper, context);
    } catch (const Exception &error) {
        // The text is escaped before the link is put in, or the link's own markup would be escaped
        // too. The phrase replaced has to occur word for word in the translated message; otherwise
        // the text stays without a link.
        QString html = jxplugin::ResStrStartUpError(error.text()).toHtmlEscaped();
        PostToLog(core::withLinks(html.replace(tr("contact Sorvane Support Team"), SupportLink())), core::MessageWindow);
        // A failed start is told in the message window, and the caller gets an empty reference
        // instead of an exception.
        return {};
    }
}
