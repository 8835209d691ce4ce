/*
 * Shows what the online service has measured, on two pages built on one base that sends requests
 * and gets their notices as window messages. The base listens only to the request in m_running, so
 * an aborted or replaced one can't change the view any more. The status page asks for the present
 * state on demand, or when it is seen again with an old answer. The reports page first shows what
 * the cache holds for the chosen report and period and, if that isn't recent enough, asks the
 * server after a short wait. m_quiet keeps the code's own changes to tree and calendar from
 * counting as the user's choice.
 */
#include "monitoring/ReportPages.h"
#include "Sessionxml/xmlPackages.h"
#include "core/Coreinst.h"
#include "core/NamedParams.h"
#include "jxReportOnline/Online.h"
#include "jxReportOnline/Periods.h"
#include "platform/objects/Text.h"
#include "zqSTDateFrame/uMonDate.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QScopedValueRollback>

using namespace zqStSkinCtrls;
using namespace zqSTDateFrame;
using jxReportOnline::PeriodNames, jxReportOnline::PeriodText, jxReportOnline::TPeriod, jxReportOnline::TimeZoneText, Sessionxml::TRequestNotice, Sessionxml::TRequestParams, Watchmgr::FindChild, zqStSkinTree::TCell,
    zqStSkinTree::TNode, zqxml::TXmlDocument, zqxml::TXmlNode;

namespace monitoring {
namespace {

QString PeriodName(int type)
{
    // A type outside the list gives "day", so a damaged saved number does no harm.
    return PeriodNames.value(type - tdDay, "day");
}

int PeriodType(const QString &name)
{
    // An unknown name has index -1, which is raised to 0 and so gives tdDay.
    return tdDay + int(std::max<qsizetype>(PeriodNames.indexOf(name.toLower()), 0));
}

// Copies all groups but only the reports of this plugin. fillTree() picks the groups it needs, and
// newRequest() sends the whole menu along with each request.
TXmlDocument reportMenu()
{
    TXmlDocument menu = TXmlDocument::Create();
    menu.SetRootNode(TXmlNode::Create("menu"));
    const TXmlNode all = core::manager<jxReport::IreportManager>("jxReport")->GetReportNode({}).FirstElement("reportmenu");
    menu.GetRootNode().AppendChild(all.FirstElement("groups").Clone());
    TXmlNode reports = menu.GetRootNode().AppendElement("reports");
    for (const TXmlNode report : all.FirstElement("reports").Elements("report")) {
        if (report.GetAttrValue("plugin") == PluginName)
            reports.AppendChild(report.Clone());
    }
    return menu;
}

QDateTime fetched(const TRequestParams &request)
{
    return request->GetValue("report::created_date").toDateTime();
}

} // namespace

TFramePage::TFramePage(const Ref<core::ISiteGeneric> &site, const Docframe::TDocframeOptions &options)
    : m_site(site), m_menu(reportMenu()), m_frame(core::manager<Docframe::IDocframeFactory>("Docframe")->CreateFrame(options)),
      m_sender(Sessionxml::NewRequestSender(platform::handleOf(this)))
{
    m_frame->SetProjectId(site->GetId());
    m_frame->Events().refresh_linkclick = [this] { Refresh(); };
    platform::handleMessages(this, [this](const platform::Message &message) -> std::optional<qintptr> {
        // The tag tells the sender's notices from other messages of the same number; whatever
        // doesn't match is left unhandled by the empty result.
        if (message.id != Sessionxml::WM_REQUESTNOTICE || message.wParam != Sessionxml::RequestNoticeTag)
            return {};
        take(*reinterpret_cast<const TRequestNotice *>(message.lParam));
        return 0;
    });
}

QString TFramePage::Activity() const
{
    return isBusy() ? tr("Requesting data...") : QString();
}

TRequestParams TFramePage::newRequest(const QString &report, const QVariantMap &values) const
{
    QVariantMap all{{"sessionxml://request_doc", QVariant::fromValue(m_menu)}, {"sessionxml://command", "mntView"},
                    {"sessionxml://report_block", "monData"}, {"report_id", report}, {"report::plugin", PluginName},
                    {"id_site", m_site->GetServerId()}, {"project::localid", m_site->GetId()}, {"site::url", m_site->GetUrl()}};
    // Inserted last, so a value of the caller replaces a common one of the same name.
    all.insert(values);
    return core::NewNamedParams(all);
}

void TFramePage::send(const TRequestParams &request)
{
    m_frame->ShowLoadingPage(true);
    // m_running is set before Send is entered, so a notice that comes during the call is already
    // recognised by take().
    m_sender->Send(m_running = request);
}

void TFramePage::abort()
{
    // Forgotten first: a notice that comes while Abort runs no longer matches and is dropped by
    // take().
    m_running.reset();
    query<Sessionxml::IXmlRequestAbort>(m_sender)->Abort();
}

// Serves answers from the server and from the cache alike. When the frame throws or has loaded no
// report, answerShown() isn't called, so nothing unusable gets into the history.
void TFramePage::showAnswer(const TRequestParams &request, const TXmlDocument &answer)
{
    try {
        m_frame->ShowAnswer(request->GetValue("report_id").toString(), answer, request);
    } catch (const Exception &) { // the frame tells it
        return;
    }
    m_frame->ShowResultPage();
    if (m_frame->IsReportLoaded())
        answerShown(request);
}

void TFramePage::take(const TRequestNotice &notice)
{
    if (notice.request != m_running)
        return;
    const auto outcome = [&](const char *name) { return notice.request->GetValue(QString("sessionxml://") + name); };
    if (notice.state == TRequestNotice::Data) {
        showAnswer(notice.request, notice.blocks->Find("monData"));
        Manager()->CheckAnswer(outcome("server.answer").toStringList());
    } else if (notice.state == TRequestNotice::Finished) {
        // Cleared before finished(), because the pages look at isBusy() there to choose their
        // button and to tell their activity. The outcome is still read from the notice's own
        // request.
        m_running.reset();
        const bool failed = outcome("transport_error").toBool();
        if (failed) {
            m_frame->ShowNoDataPage(true);
            Sessionxml::LogSessionError(PluginName, m_site->GetId(), {outcome("error_code").toInt(), outcome("error_message").toString()});
        }
        finished(!failed);
    }
}

TStatusPage::TStatusPage(const Ref<core::ISiteGeneric> &site) : TFramePage(site, {.hide_controlpanel = true})
{
    setObjectName("pgStatus");
    setProperty("helpContext", 9003);
    setLayout(fill(column({grow(group(tr("Status of services being monitored"), {
        grow(m_frame->GetControl()),
        row({stretch, named("acGetCurrentStatus", mainButton(tr("&Refresh"), [this] { Refresh(); }, "main/reload"))}),
    }))})));
}

// "OK" from this morning says nothing of a site that may be down by now.
bool TStatusPage::event(QEvent *event)
{
    const auto *shown = m_frame->GetReportInfo();
    const bool isSeen = event->type() == QEvent::Show || event->type() == QEvent::WindowActivate;
    // Without a report there is nothing to renew. One fetched 301 seconds ago is asked for again,
    // one fetched 300 seconds ago isn't. Show and WindowActivate may follow each other closely;
    // ask() ignores the second while the first request runs.
    if (isSeen && shown && fetched(shown->Params).secsTo(QDateTime::currentDateTime()) > 5 * 60)
        ask(true);
    return TFramePage::event(event);
}

void TStatusPage::ask(bool unattended)
{
    if (isBusy())
        return;
    send(newRequest("mlast", {{"date", QDate::currentDate().toString(Qt::ISODate)}, {"timezone", TimeZoneText(QDateTime::currentDateTime())},
                              {"sessionxml://no_cache", true}, {"sessionxml://unattended", unattended}}));
    OnChange();
}

void TStatusPage::finished(bool succeeded)
{
    // Listeners already find Activity() empty here. OnFinished has no default and must be set
    // before the first request ends, since calling an empty std::function throws.
    OnChange();
    OnFinished(succeeded);
}

TReportsPage::TReportsPage(const Ref<Watchmgr::ImonProject> &project)
    : TFramePage(project->GetSite(), {.group_name = PluginName}), m_project(project), m_tree(named("NavigationTree", new zqStSkinTree::TTree)),
      m_calendar(named("Calendar", new Tfrm_MonDate)), m_timer(named("ReportTimer", new QTimer(this)))
{
    setObjectName("pgReports");
    setProperty("helpContext", 9004);
    fillTree();
    m_calendar->EndToday();
    // W_DAY counts from 0 and Qt's days from 1: 6 + 1 is Qt::Sunday, so only 6 keeps the week from
    // starting on Monday.
    m_calendar->SetIsStartWeekMonday(m_site->Value("W_DAY").toInt() + 1 != Qt::Sunday); // as on the dashboard
    m_refresh = named("acRefreshReport", mainButton(tr("&Refresh"), [this] { Refresh(); }, "main/reload"));
    m_cancel = named("acCancelRequest", stopButton(tr("&Stop"), [this] { cancel(); }, "main/stop3"));
    QGroupBox *menu = group(tr("Reports"), {grow(m_tree), column({m_calendar, m_refresh, m_cancel})});
    menu->setFixedWidth(320);
    m_sheet = named("gbReports", group(tr("Report"), grow(m_frame->GetControl())));
    setLayout(fill(row({menu, grow(m_sheet)})));

    // Who walks through reports or periods asks only for the one at which they stay.
    m_timer->setSingleShot(true);
    m_timer->setInterval(2000);
    m_timer->callOnTimeout(this, [this] { start(); });
    connect(m_calendar, &Tfrm_MonDate::DateChange, this, &TReportsPage::startSoon);
    const auto choose = [this](TNode *row) {
        // A click that also moves the focus gets here twice. The second time the row is m_current,
        // and either the wait or a request runs or a report is loaded, so nothing starts anew.
        // With none of these, after a stop for instance, a click on the same row asks again.
        if (!m_quiet && row && row->parent() && (row != m_current || !(isBusy() || m_frame->IsReportLoaded()))) {
            makeCurrent(row);
            startSoon();
        }
    };
    connect(m_tree, &zqStSkinTree::TTree::OnNodeFocus, this, choose);
    connect(m_tree, &zqStSkinTree::TTree::OnNodeClick, this, choose);

    Docframe::TDocframeEvents &events = m_frame->Events();
    // Changes parameters of the report on view and builds it again from the answer it has, without
    // a new request. Before a report is shown it does nothing.
    const auto rebuildWith = [this](const Docframe::TDocframeEvents::Link &values) {
        if (const auto *shown = m_frame->GetReportInfo()) {
            for (const auto &[name, value] : values.asKeyValueRange())
                shown->Params->SetValue(name, value);
            m_frame->BuildReport();
        }
    };
    events.batches_linkclick = rebuildWith;
    events.ratio_change = [=, this] { rebuildWith({{"ratio", QString::number(m_frame->GetRatioId())}}); };
    events.report_linkclick = [this](const auto &link) { FollowLink(link); };
    events.history_click = [this](const QVariant &period) {
        // The wait and the request belong to the choice that is being left; their answer would
        // replace the report taken from the history.
        m_timer->stop();
        abort();
        setPeriod(period.value<TmonHistoryInfo>());
        if (const auto *shown = m_frame->GetReportInfo())
            makeCurrent(rowOf(shown->ReportId));
        showBusy();
    };
    ShowProject();
}

void TReportsPage::fillTree()
{
    m_tree->setColumns({{.caption = tr("Reports"), .stretch = true}});
    m_tree->setHeaderHidden(true);
    m_tree->setItemsExpandable(false);
    m_tree->setRootIsDecorated(false);
    const auto add = [this](TNode *parent, TXmlNode entry, const char *picture) {
        // A row carries the index of its entry as data: the first entry is put at 0 and its row
        // gets 1 - 1 = 0. The list must therefore only grow, and in step with the rows.
        m_entries += entry;
        const TCell cell{.text = entry.GetAttrValue("name"), .pictures = {zqStSkins::icon(picture)}, .toolTip = entry.GetAttrValue("description")};
        return parent->add({cell}, m_entries.size() - 1);
    };
    for (const TXmlNode group : m_menu.GetRootNode().FirstElement("groups").Elements("group")) {
        if (group.GetAttrValue("group") != u"monitoring")
            continue;
        TNode *row = add(m_tree->Root(), group, "main/folders/folder-opened");
        for (const TXmlNode report : m_menu.GetRootNode().FirstElement("reports").Elements("report")) {
            // A report marked not_visible gets no row, so rowOf() doesn't find it and ShowReport()
            // answers false for it.
            if (report.GetAttrValue("group") == group.GetAttrValue("id") && !report.AttributeExists("not_visible"))
                add(row, report, "main/mimetypes/file3");
        }
        row->setCanFocus(false);
        row->setOpen(true);
    }
}

void TReportsPage::ShowProject()
{
    // Comes at the end of the constructor too, as it needs the tree filled and the calendar, title
    // box and buttons made. It leaves m_current set, on which currentReport() relies.
    const QScopedValueRollback quietly(m_quiet, true);
    m_frame->ClearHistory();
    m_calendar->SetMinDate(m_project->GetMinServiceTimeStart().date());
    QStringList monitored;
    for (const Watchmgr::TmonObject &service : m_project->GetServices()) {
        if (!service.GetValue("id_cntService").isEmpty())
            monitored += service.GetValue("sv_id");
    }
    // The tree keeps this filter after the method has returned, so the list of monitored services
    // is captured by value. A report whose request names no sv_id is offered whatever is
    // monitored.
    const auto isOffered = [this, monitored](const TNode &row) {
        const TXmlNode entry = m_entries[row.data], service = FindChild(entry.FirstElement("request"), "param", "name", "sv_id");
        return entry.IsElement("report") && (!service || monitored.contains(service.GetAttrValue("value")));
    };
    m_tree->Items().setFilter(isOffered);
    if (!m_current || !isOffered(*m_current)) {
        // The chosen report's service is no longer monitored, or nothing was chosen yet. What was
        // under way for it is dropped before the first offered report takes its place.
        m_timer->stop();
        abort();
        m_frame->ClearView(false);
        m_current = m_tree->Root()->shown().front()->shown().front(); // some need no service
    }
    makeCurrent(m_current);
    showBusy();
}

TNode *TReportsPage::rowOf(const QString &report) const
{
    for (const TNode *group : m_tree->Root()->children()) {
        for (TNode *row : group->children()) {
            if (m_entries[row->data].GetAttrValue("id") == report)
                return row;
        }
    }
    return nullptr;
}

TXmlNode TReportsPage::currentReport() const
{
    return m_entries[m_current->data];
}

void TReportsPage::makeCurrent(TNode *row)
{
    // Focusing the row would otherwise call the choose handler. The former value comes back at the
    // end, so a caller that is quiet itself stays so.
    const QScopedValueRollback quietly(m_quiet, true);
    m_tree->SetNodeFocused(m_current = row);
    m_sheet->setTitle(currentReport().GetAttrValue("name"));
}

void TReportsPage::setPeriod(const TmonHistoryInfo &period)
{
    // Quiet, as each change of the calendar would lead to startSoon(). A type out of range is
    // clamped to day or year, and an invalid date becomes today.
    const QScopedValueRollback quietly(m_quiet, true);
    m_calendar->SetTypePeriod(TDateTypePeriod(std::clamp<int>(period.PeriodType, tdDay, tdYear)));
    m_calendar->SetDateStart(period.Date.isValid() ? period.Date : QDate::currentDate());
}

TRequestParams TReportsPage::reportRequest() const
{
    // DateEnd is the first day after the period: with 2024-06-01 there, date_to is 2024-05-31
    // 23:59:59. The time zone below is that at the start of the period, not today's, which can
    // differ by summer time.
    const QString first = m_calendar->DateStart().toString(Qt::ISODate), last = m_calendar->DateEnd().addDays(-1).toString(Qt::ISODate);
    return newRequest(currentReport().GetAttrValue("id"),
                      {{"date", first}, {"date_from", first + " 00:00:00"}, {"date_to", last + " 23:59:59"},
                       {"timezone", TimeZoneText(m_calendar->DateStart().startOfDay())}, {"period", PeriodName(m_calendar->GetTypePeriod())},
                       {"period::text", m_calendar->Text()}});
}

bool TReportsPage::showCached()
{
    // Whatever was asked before is given up first, so that no late answer covers the one shown
    // here.
    m_timer->stop();
    abort();
    const TRequestParams request = reportRequest();
    request->SetValue("sessionxml://only_cache", true);
    const TXmlDocument answer = Sessionxml::FetchReport(request).Find("monData");
    answer ? showAnswer(request, answer) : m_frame->ClearView(false);
    showBusy();
    // Remembers that an older answer is on view, to which cancel() and a failed request can
    // return.
    m_isKept = bool(answer);
    // True means that nobody needs to ask the server. An answer for the running week that is 10
    // minutes old is good enough; at 45 minutes, 2700 of the allowed 1800 seconds, it is shown but
    // false has the caller fetch a new one.
    return answer && (isWhole(fetched(request)) || fetched(request).secsTo(QDateTime::currentDateTime()) < 30 * 60);
}

// What was fetched while its period lasted lacks the rest, however long ago that was.
bool TReportsPage::isWhole(const QDateTime &fetched) const
{
    // Measured against the period now in the calendar, so the time passed in has to be that of an
    // answer for this period.
    return fetched >= jxReportOnline::WholeSince(m_calendar->DateEnd());
}

void TReportsPage::startSoon()
{
    // showCached() has already stopped the timer and the request, so each new choice begins its
    // two seconds afresh.
    if (m_quiet || showCached())
        return;
    m_frame->ShowLoadingPage(false);
    m_timer->start();
    showBusy();
}

void TReportsPage::start()
{
    // Refresh() and ShowReport() come here without waiting; a timer still running would send the
    // same request a second time.
    m_timer->stop();
    const TRequestParams request = reportRequest();
    request->SetValue("sessionxml://ignore_cache", true);
    request->SetValue("sessionxml://unattended", m_isKept); // who is offline may go on looking at it
    send(request);
    showBusy();
}

void TReportsPage::Refresh()
{
    // Asks the base only: a request under way blocks the refresh, but a mere wait doesn't and is
    // cut short by start().
    if (TFramePage::isBusy())
        return;
    m_isKept = false; // else a failure wouldn't be seen
    start();
}

void TReportsPage::finished(bool succeeded)
{
    // After a failure take() has put up the page without data; if there was an older answer, it is
    // fetched from the cache again to replace it.
    succeeded || !m_isKept ? showBusy() : void(showCached());
}

void TReportsPage::cancel()
{
    // showCached() stops the timer and aborts by itself, then brings the older answer back instead
    // of the page for a stopped request.
    if (m_isKept)
        return void(showCached());
    m_timer->stop();
    abort();
    m_frame->ShowAbortedPage(true);
    showBusy();
}

bool TReportsPage::ShowReport(const QString &report, const QString &period, QDate date, bool onlyCache)
{
    TNode *row = rowOf(report);
    if (!row)
        return false;
    // Period and row are both set before showCached(), which builds its request from them. The
    // server is asked at once, without the wait, as a link or a caller names exactly one report.
    // True says only that the report exists, not that an answer came.
    setPeriod({PeriodType(period), date});
    makeCurrent(row);
    if (!showCached() && !onlyCache)
        start();
    return true;
}

bool TReportsPage::FollowLink(const Docframe::TDocframeEvents::Link &link)
{
    // The first 10 characters cut off a time: "2024-05-01 00:00:00" gives 2024-05-01. A missing
    // date or period ends up as today or a day.
    return ShowReport(link["report"], link["report::period"], QDate::fromString(link["report::date"].left(10), Qt::ISODate), false);
}

void TReportsPage::answerShown(const TRequestParams &request)
{
    // The period is read from the request, so the entry describes what was answered, and
    // history_click gets it back to set the calendar.
    const TmonHistoryInfo period{PeriodType(request->GetValue("period").toString()), request->GetValue("date").toDate()};
    m_frame->AddHistory(request->GetValue("sessionxml://request_hash").toString(),
                        QString("%1\t(%2)").arg(currentReport().GetAttrValue("name"), PeriodText(TPeriod(period.PeriodType - tdDay), period.Date)), QVariant::fromValue(period));
}

void TReportsPage::showBusy()
{
    // Has to be called after each change of the timer or the running request, since both buttons
    // and the listeners follow isBusy().
    ShowOneOf(isBusy() ? m_cancel : m_refresh, isBusy() ? m_refresh : m_cancel);
    OnChange();
}

TReportsPage::Line TReportsPage::RefreshedLine() const
{
    const auto *shown = m_frame->GetReportInfo();
    if (!shown)
        return {};
    const QString when = QLocale().toString(fetched(shown->Params), QLocale::ShortFormat);
    if (isWhole(fetched(shown->Params)))
        return {tr("Report was last refreshed on %1. This report does not need any update from server.").arg(when)};
    return {tr("Report was last refreshed on %1. Click \"Refresh\" or press F5 to get updated reports.").arg(when), "red"};
}

void TReportsPage::LoadState(TXmlNode state)
{
    // Only the cache is asked, so restoring a state sends nothing to the server. If the saved
    // report is gone, the choice made by ShowProject() stays.
    ShowReport(state.GetAttrValue("LastReport"), PeriodName(state.GetAttrValue("TypePeriod").toInt()),
               QDate::fromString(state.GetAttrValue("SelectedPeriod").left(10), Qt::ISODate), true);
}

void TReportsPage::SaveState(TXmlNode state) const
{
    state.SetAttrValue("TypePeriod", QString::number(m_calendar->GetTypePeriod()));
    // The time is added for the stored form only; LoadState() cuts it off again.
    state.SetAttrValue("SelectedPeriod", m_calendar->DateStart().toString(Qt::ISODate) + " 00:00:00");
    state.SetAttrValue("LastReport", currentReport().GetAttrValue("id"));
}

} // namespace monitoring
