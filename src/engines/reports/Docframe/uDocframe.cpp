/*
 * Shows the answer to an online report as a table, a chart and a strip of batches, or a status
 * page in their place. ShowAnswer checks the answer for a fault, loadReport finds the definition
 * and restores the saved choices, BuildReport renders, and showViews settles what is visible. The
 * report's info, settings and built report belong together: loading fills them, and clear drops
 * them after saving the view. Events leave through a queue, so handlers run after the call that
 * raised them. GetOutputReport makes a separate report out of what is on show.
 */
#include "Docframe/Appearance.h"
#include "Docframe/ChartPanel.h"
#include "Docframe/Docframe.h"
#include "Docframe/ReportCtrls.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/NamedParams.h"
#include "framework/contracts/ReportHead.h"
#include "jxReportTree/Sources.h"
#include "platform/objects/Text.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoNav/BackForward.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqxml/XmlUtils.h"
#include <QActionGroup>
#include <QFile>
#include <QGuiApplication>
#include <QMenu>
#include <QPointer>

using namespace zqStSkinCtrls;
using jxReport::IjxReport, zqStSkinTree::TNode, zqStSkinTree::TTree, zqxml::TXmlDocument, zqxml::TXmlNode;

namespace Docframe {
namespace {

Ref<jxReport::IreportManager> reports()
{
    return core::manager<jxReport::IreportManager>("jxReport");
}

// Keeps the whole answer and its request, so going back needs no new fetch.
struct THistoryItem : zqVaxoNav::TPlace
{
    QString caption() const override { return text; }

    // AddHistory compares the key without regard to case, to tell whether a report is already the
    // current place.
    QString key, text;
    // Not read here, only handed back with history_click when the place is restored.
    QVariant params;
    TReportInfo info;
};

// A report that has the answer's values and the request's, and the answer's tables when they are wanted.
Ref<IjxReport> reportOf(const TReportInfo &info, const QString &id, bool withTables)
{
    const auto report = reports()->CreateReport(id);
    const auto params = report->GetData()->Params();
    const TXmlNode data = zqxml::xmlEvalFirstChild(info.Answer.GetRootNode(), u"body/report/data");
    // An attribute created_date becomes report::created_date, the name under which GetOutputReport
    // looks for it.
    for (auto attribute = data.GetAttributes(); attribute; attribute = attribute.GetNext())
        params->SetValue("report::" + attribute.GetName(), attribute.GetValue());
    // Copied after the answer's values, so the request wins where both have the same name.
    if (const auto list = query<core::IListParams>(info.Params)) {
        const QVariantMap values = list->Values();
        for (const auto &[name, value] : values.asKeyValueRange()) {
            if (!name.startsWith(u"sessionxml://")) // there are passwords among these
                params->SetValue(name, value);
        }
    }
    // Set last, so that neither source can change it; GetOutputReport may pass "tree" here instead
    // of the report's own id.
    params->SetValue("report::id", id);
    TXmlNode target = query<jxFactory::IXmlObject>(report->GetData())->GetNode();
    // Without tables the loop runs over an empty node. The tables are cloned because the answer
    // stays in m_info and in the history and serves again at the next build.
    for (const TXmlNode table : (withTables ? data : TXmlNode()).Elements("table"))
        target.AppendChild(table.Clone());
    return report;
}

// Looks in the clicked cell first, then through the row from the left, so a click beside the
// linked cell works too.
std::optional<TDocframeEvents::Link> linkAt(const TTree &tree, const TNode &row, int column)
{
    const auto linkOf = [&](int at) { return tree.Items().cell(row, at).link; };
    QString link = linkOf(column);
    for (int other = 0; link.isEmpty() && other < int(tree.Items().columns().size()); ++other)
        link = linkOf(other);
    // The first link found decides: if it is not a report link, the click has no values to give.
    if (!link.startsWith(jxReportTree::ReportLink))
        return {};
    TDocframeEvents::Link values;
    // "report=page&id=5" gives report = page and id = 5. Only the first "=" of a pair divides it,
    // so a value may contain more of them.
    for (const QString &pair : link.sliced(jxReportTree::ReportLink.size()).split(u'&', Qt::SkipEmptyParts))
        values.insert(pair.section(u'=', 0, 0), pair.section(u'=', 1));
    return values;
}

QAction *checkable(const char *name, const QString &text, const QString &picture, QObject *owner)
{
    auto *action = named(name, new QAction(picture.isEmpty() ? QIcon() : zqStSkins::icon(picture), text, owner));
    action->setCheckable(true);
    return action;
}

// The default action gives the button its text, icon and checked state and is triggered by a
// click, so the two can't disagree.
QToolButton *showing(QAction *action, QToolButton *made)
{
    made->setDefaultAction(action);
    made->setAutoRaise(true);
    made->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    return made;
}

// Tells before its children go, so that their state can be read.
struct TDocframeControl : QWidget
{
    // OnDestroy must be set by now, as calling an empty std::function throws; the constructor of
    // TDocframe sets it.
    ~TDocframeControl() override { OnDestroy(); }
    std::function<void()> OnDestroy;
};

// The plain widget pointers are to parts of m_control and end with it, so the methods that use
// them need it alive.
class TDocframe : public Object<IDocframe>
{
public:
    explicit TDocframe(const TDocframeOptions &options);
    // A parent widget may have deleted the control already; the QPointer is then null and nothing
    // happens. Otherwise the delete runs clear through OnDestroy, while the members of this object
    // still exist.
    ~TDocframe() override { delete m_control; }

    QWidget *GetControl() override { return m_control; }
    TDocframeEvents &Events() override { return m_events; }

    int GetProjectId() const override { return m_appearance.GetProjectId(); }
    void SetProjectId(int project) override
    {
        if (project == GetProjectId())
            return;
        // Before the switch, because clearing saves the view into settings that were taken from
        // the old project.
        ClearView(true);
        m_appearance.SetProjectId(project);
    }
    TXmlNode GetExternalSettings(bool ofProject) override
    {
        // The project's settings can be had at any time, the report's only while one is loaded;
        // otherwise the node is empty.
        return ofProject || m_info ? Child(ofProject ? m_appearance.Root() : m_settings, "external_settings") : TXmlNode();
    }

    bool ShowAnswer(const QString &reportId, const TXmlDocument &answer, const Ref<core::INamedParams> &request) override;
    void BuildReport() override;
    // Goes further than clear: it also puts up the empty page and tells the listener. The history
    // survives unless asked otherwise.
    void ClearView(bool clearHistory) override
    {
        clear();
        ShowNoCachePage();
        raise(&TDocframeEvents::changing_view);
        if (clearHistory)
            ClearHistory();
    }
    void ShowResultPage() override
    {
        // Without a report this falls back on the last status page, such as the error that
        // ShowAnswer has just put there.
        m_pages->setCurrentWidget(m_info ? static_cast<QWidget *>(m_reportPage) : m_status);
        // After the page is chosen, since IsReportVisible looks at the current page.
        m_views->setEnabled(IsReportVisible());
    }
    void ShowNoCachePage() override { showStatusPage(tr("No cached report found"), refreshHint()); }
    void ShowLoadingPage(bool clearFirst) override
    {
        // Without clearFirst a loaded report stays in view while the new data is on its way.
        if (isEmptyAfter(clearFirst))
            showStatusPage(tr("Loading report."), tr("Requesting data from server. Please wait..."));
    }
    void ShowAbortedPage(bool clearFirst) override
    {
        if (isEmptyAfter(clearFirst))
            showStatusPage(tr("Aborted by user"), refreshHint());
    }
    void ShowNoDataPage(bool clearFirst) override
    {
        // Called for its clearing alone. This page covers even a loaded report, and ShowResultPage
        // can bring that back.
        isEmptyAfter(clearFirst);
        showStatusPage(tr("No data has been loaded"), tr("Click <a href=\"Docframe::refresh\">'Refresh'</a> or press \r\n<span "
                                                         "class=\"txtoblique\">'F5'</span> to retry synchronization with the server."));
    }

    // Points into m_info, so it must not be kept beyond the next clear, which ShowAnswer also
    // does.
    const TReportInfo *GetReportInfo() const override { return m_info ? &*m_info : nullptr; }
    bool IsReportVisible() const override { return m_info && m_pages->currentWidget() == m_reportPage; }
    bool IsChartBuilt() const override { return m_chart->IsBuilt(); }
    bool IsChartVisible() const override { return IsChartBuilt() && m_showChart->isChecked(); }
    // isHidden asks for the tree's own setting, so the answer does not depend on the window or the
    // page being on screen.
    bool IsTableVisible() const override { return !m_tree->isHidden(); }
    bool IsLegendVisible() const override { return IsChartBuilt() && m_chart->acShowLegend->isChecked(); }
    Ref<IjxReport> GetOutputReport() override;

    void SetTransactions(TXmlNode list) override { m_transaction->SetTransactions(list); }
    int GetTransactionId() const override { return m_transaction->CurrentId; }
    int GetRatioId() const override { return m_ratio->CurrentId; }

    void AddHistory(const QString &key, const QString &caption, const QVariant &params) override
    {
        // The cast holds because places are added only below, and those are THistoryItem.
        const auto *current = static_cast<THistoryItem *>(m_history->Current());
        // A hidden history collects nothing, and showing the current key again adds no second
        // place.
        if (!m_info || m_history->isHidden() || (current && current->key.compare(key, Qt::CaseInsensitive) == 0))
            return;
        const auto item = std::make_shared<THistoryItem>();
        item->key = key;
        item->text = caption;
        item->params = params;
        // A copy, as m_info is reset by the next clear.
        item->info = *m_info;
        m_history->Add(item);
    }
    void ClearHistory() override { m_history->Clear(); }

private:
    // The address in the link must match the one that the handler of m_status compares with.
    static QString refreshHint() { return tr("Click <a href=\"Docframe::refresh\">'Refresh'</a> or press 'F5' to get report."); }
    QWidget *controlPanel();
    QWidget *viewButtons();
    TTree *newTree(const char *name, std::function<void(const TDocframeEvents::Link &)> TDocframeEvents::*event);
    void loadReport(const TReportInfo &info);
    void showStatusPage(const QString &text, const QString &descriptionHtml);
    void showViews();
    void saveView();
    void clear();
    bool isEmptyAfter(bool clearFirst)
    {
        if (clearFirst)
            clear();
        return !m_info;
    }

    // The values are copied into the call, as the originals may be gone when it runs. The handler
    // is looked up only then, so one set in the meantime still gets the event. With m_control as
    // context, Qt drops waiting calls when the control is deleted, so none reaches a dead frame.
    template<class Event, class... Values>
    void raise(Event TDocframeEvents::*event, const Values &...values)
    {
        const auto call = [=, this] {
            // A copy, so a handler may replace itself in Events() while it runs.
            if (const Event handler = m_events.*event)
                handler(values...);
        };
        QMetaObject::invokeMethod(m_control, call, Qt::QueuedConnection);
    }

    const TDocframeOptions m_options;
    TDocframeEvents m_events;
    TFrameAppearance m_appearance;
    // Empty means that no report is loaded; many methods decide by this alone.
    std::optional<TReportInfo> m_info;
    TXmlNode m_settings;     // of that report
    Ref<IjxReport> m_report; // made of it
    // Made before the constructor's body, which needs it as context for connections and as owner
    // of actions.
    const QPointer<TDocframeControl> m_control = new TDocframeControl;
    QStackedWidget *m_pages;
    QWidget *m_reportPage, *m_views, *m_campaigns;
    zqHtmlPreview::HtmlView *m_status;
    QSplitter *m_splitter;
    TTree *m_tree, *m_batches;
    TChartPanel *m_chart;
    QAction *m_showTree, *m_showChart, *m_graph, *m_pie;
    zqVaxoNav::TBackForward *m_history;
    TRatioControl *m_ratio;
    TTransactionControl *m_transaction;
};

TDocframe::TDocframe(const TDocframeOptions &options) : m_options(options), m_appearance(options.group_name)
{
    m_tree = newTree("ReportTree", &TDocframeEvents::report_linkclick);
    m_tree->Header().setSorted(options.report_sort);
    m_batches = newTree("BatchesTree", &TDocframeEvents::batches_linkclick);
    m_batches->setHeaderHidden(true);
    m_batches->setIndentation(0);
    m_batches->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    m_chart = named("pnChart", new TChartPanel);
    m_splitter = named("Splitter", split(Qt::Vertical, {m_tree, m_chart}));
    // Neither part can be dragged down to nothing; hiding is left to the view buttons.
    m_splitter->setChildrenCollapsible(false);
    m_splitter->setStretchFactor(0, 1);
    m_splitter->setStretchFactor(1, 1);
    // Only dragging emits this signal, setSizes does not. So the default height that showViews may
    // choose is never stored as the user's wish.
    QObject::connect(m_splitter, &QSplitter::splitterMoved, m_control, [this] {
        m_settings.SetAttrValue("chart_height", QString::number(m_splitter->sizes()[1]));
    });
    m_reportPage = named("pgReport", panel(fill(column({grow(m_splitter), m_batches}, 0))));
    m_status = named("viewError", new zqHtmlPreview::HtmlView([this](const QString &link) {
        if (link.compare(u"Docframe::refresh", Qt::CaseInsensitive) == 0)
            raise(&TDocframeEvents::refresh_linkclick);
    }));
    m_pages = named("Notebook", new QStackedWidget);
    m_pages->addWidget(m_reportPage);
    m_pages->addWidget(m_status);

    // Needs m_chart, whose legend action goes into the menu of the chart button.
    QWidget *controls = controlPanel();
    m_control->setLayout(fill(column({controls, grow(m_pages)}, 0)));
    m_control->OnDestroy = [this] { clear(); };
    // The controls exist even when hidden: the filters still hold the current ids and the actions
    // still decide which views show.
    if (options.hide_controlpanel)
        controls->hide();
    // There is nothing to save yet; this just hides the parts that need a report.
    clear();
    ShowNoCachePage();
}

QWidget *TDocframe::controlPanel()
{
    m_history = named("pnHistory", new zqVaxoNav::TBackForward(zqStSkins::icon("main/mimetypes/file2")));
    m_history->Limit = m_options.history_limit;
    m_history->NearestFirst = true;
    m_history->OnRestore = [this](zqVaxoNav::TPlace &place) {
        const auto &item = static_cast<THistoryItem &>(place);
        ShowAnswer(item.info.ReportId, item.info.Answer, item.info.Params);
        // ShowAnswer loads a report but leaves the current page alone, so the report has to be
        // brought to the front here.
        ShowResultPage();
        raise(&TDocframeEvents::history_click, item.params);
    };
    m_campaigns = named("btnCampaigns", button(tr("Campaigns"), [this] { raise(&TDocframeEvents::campaigns); }, "pomvia/campaign-types"));
    m_ratio = named("RatioToolbar", new TRatioControl);
    m_ratio->OnChange = [this] { raise(&TDocframeEvents::ratio_change); };
    m_transaction = named("pnTransaction", new TTransactionControl);
    m_transaction->OnChange = [this] { raise(&TDocframeEvents::transaction_change); };
    m_views = viewButtons();

    QWidget *controls = named("pnControl", panel(row({m_history, m_campaigns, space(8), m_ratio, stretch, m_transaction, m_views})));
    controls->layout()->setContentsMargins(8, 4, 8, 4);
    // Hiding the panel would not change isHidden of the history itself, which AddHistory asks, so
    // both options are applied to it.
    m_history->setHidden(m_options.hide_history || m_options.hide_controlpanel);
    return controls;
}

QWidget *TDocframe::viewButtons()
{
    m_showTree = checkable("acShowTree", tr("Table"), "main/view-table", m_control);
    m_showChart = checkable("acShowChart", tr("Chart"), "main/view-chart", m_control);
    for (QAction *view : {m_showTree, m_showChart}) {
        // triggered comes from the user, not from setChecked, so restoring the saved flags in
        // loadReport does not run this.
        QObject::connect(view, &QAction::triggered, m_control, [this] {
            // With only the chart on, switching it off brings the table back; with only the table
            // on, a click on its button is undone.
            if (!m_showChart->isChecked())
                m_showTree->setChecked(true); // one of them stays
            showViews();
            raise(&TDocframeEvents::changing_view);
        });
    }
    m_graph = checkable("acChartSwitchToGraph", tr("Graph"), {}, m_control);
    m_pie = checkable("acChartSwitchToPie", tr("Pie"), {}, m_control);
    auto *modes = new QActionGroup(m_control);
    modes->addAction(m_graph);
    modes->addAction(m_pie);
    // The group lets one mode be checked at a time. BuildReport checks the right one without
    // getting here, as setChecked does not trigger.
    QObject::connect(modes, &QActionGroup::triggered, m_control, [this] { m_chart->SetPie(m_pie->isChecked()); });

    auto *menu = new QMenu;
    menu->addActions(modes->actions());
    menu->addSeparator();
    menu->addAction(m_chart->acShowLegend);
    QToolButton *chart = named("btnChart", showing(m_showChart, splitButton({}, {}, menu)));
    QWidget *views = named("pnReportViewControl", panel(fill(row({named("btnTable", showing(m_showTree, toolButton({}, {}))), chart}))));
    return views;
}

TTree *TDocframe::newTree(const char *name, std::function<void(const TDocframeEvents::Link &)> TDocframeEvents::*event)
{
    auto *tree = named(name, new TTree);
    // The link is read at the click and its values travel with the event, because the row may be
    // gone when the handler runs.
    const auto follow = [=, this](const TNode *row, int column) {
        if (const auto link = linkAt(*tree, *row, column))
            raise(event, *link);
    };
    QObject::connect(tree, &TTree::OnNodeClick, m_control, follow);
    QObject::connect(tree, &TTree::OnNodeDblClick, m_control, [follow](const TNode *row, int column) {
        if (!QGuiApplication::mouseButtons()) // Enter; a first click has done it already
            follow(row, column);
    });
    return tree;
}

// Returns false only for an empty answer; a fault reported by the server still counts as shown.
// Other failures leave an empty frame with the message on the status page, and the exception goes
// on to the caller.
bool TDocframe::ShowAnswer(const QString &reportId, const TXmlDocument &answer, const Ref<core::INamedParams> &request)
{
    // A missing request becomes an empty set of parameters, so loadReport can use them without
    // asking.
    const TReportInfo info{reportId, answer, request ? request : core::NewNamedParams()}; // they may be those that go now
    clear();
    if (!info.Answer)
        return false;
    raise(&TDocframeEvents::changing_view);
    try {
        // toInt gives 0 for a code that is absent or not a number, and that means no fault. The
        // details are escaped here because showStatusPage takes its second text as HTML.
        if (const TXmlNode error = zqxml::xmlEvalFirstChild(info.Answer.GetRootNode(), u"fault/error"); error.GetAttrValue("code").toInt())
            showStatusPage(error.GetAttrValue("message"), error.GetAttrValue("details").toHtmlEscaped());
        else
            loadReport(info);
    } catch (...) {
        // loadReport may have failed after setting m_info; this takes the half-loaded report away.
        clear();
        showStatusPage(tr("Unknown error"), platform::currentExceptionText().toHtmlEscaped());
        throw;
    }
    return true;
}

void TDocframe::loadReport(const TReportInfo &info)
{
    const auto definitions = info.Params->GetValue("sessionxml://request_doc").value<TXmlDocument>();
    const TXmlNode definition = definitions.GetRootNode().EvalSingleNode(zqxml::xmlfmt(u"//reports/report[@id=\"%s\"]", {info.ReportId}));
    // Thrown before m_info is set, so the clearing in ShowAnswer has no view to save.
    if (!definition)
        throw Exception(tr("The online report %1 is not defined.").arg(info.ReportId));
    m_settings = m_appearance.Report(info.ReportId);
    // Has to precede BuildReport, which does nothing without it.
    m_info = info;
    for (TReportControl *filter : std::initializer_list<TReportControl *>{m_ratio, m_transaction}) {
        // Loaded first, so that Init already finds the saved choice in CurrentId.
        filter->LoadState(m_settings);
        filter->Init(definition);
    }
    m_campaigns->setVisible(ReadFlag(zqxml::xmlEvalFirstChild(definition, u"ctrls/campaigns"), "enabled", false));
    // A report without saved flags starts with both table and chart.
    m_showChart->setChecked(ReadFlag(m_settings, "chart_visible", true));
    m_showTree->setChecked(ReadFlag(m_settings, "table_visible", true));
    // m_info shares these parameters, and reportOf copies them into the report, so the ratio must
    // be there before building.
    info.Params->SetValue("ratio", m_ratio->CurrentId);
    BuildReport();
}

// Makes a new report from the kept answer each time, so it can be called again without fetching;
// without a report it does nothing.
void TDocframe::BuildReport()
{
    if (!m_info)
        return;
    m_report = reportOf(*m_info, m_info->ReportId, true);
    m_report->GetData()->Params()->SetValue("report::language", "en");
    const auto renderer = m_report->Renderer<jxReport::IreportRendererTree>();
    query<jxReportTree::IrenderedReportTree>(renderer->Render())->ShowIn(*m_tree);
    m_batches->setVisible(renderer->CanRender("batches"));
    if (!m_batches->isHidden()) {
        query<jxReportTree::IrenderedReportTree>(renderer->Render("batches"))->ShowIn(*m_batches);
        // Exactly one row high: a row of 20 with a frame of 1 gives 22. Without rows the hint is
        // -1, hence the lower bound of 0.
        m_batches->setFixedHeight(std::max(m_batches->sizeHintForRow(0), 0) + 2 * m_batches->frameWidth());
    }
    m_chart->Build(m_report, m_settings);
    (m_chart->IsPie() ? m_pie : m_graph)->setChecked(true);
    // Last, because it depends on whether the chart has been built.
    showViews();
}

void TDocframe::showViews()
{
    m_views->setVisible(IsChartBuilt());
    m_chart->setVisible(IsChartVisible());
    // Without a visible chart the table shows whatever its button says, so the page is never
    // blank.
    m_tree->setVisible(m_showTree->isChecked() || !IsChartVisible());
    const int whole = m_pages->height(), wanted = m_settings.GetAttrValue("chart_height").toInt();
    // With a height of 600, a saved 200 gives 400 and 200. A saved 560 would leave the table less
    // than 50, so both get 300, as they do when nothing is saved.
    const int chart = wanted > 0 && wanted < whole - 50 ? wanted : whole / 2;
    m_splitter->setSizes({whole - chart, chart});
}

void TDocframe::saveView()
{
    m_ratio->SaveState(m_settings);
    m_transaction->SaveState(m_settings);
    // Without a chart the view buttons were hidden, so their state is no choice of the user and
    // the stored flags stay.
    if (!IsChartBuilt())
        return;
    WriteFlag(m_settings, "table_visible", m_showTree->isChecked());
    WriteFlag(m_settings, "chart_visible", m_showChart->isChecked());
}

void TDocframe::clear()
{
    // Before anything is dropped: saveView needs m_settings and asks whether the chart is built.
    if (m_info)
        saveView();
    m_chart->Clear();
    m_info.reset();
    m_report.reset();
    m_settings = TXmlNode();
    for (TTree *tree : {m_tree, m_batches}) {
        tree->Clear();
        tree->setColumns({});
    }
    // Those that the next report needs are shown again while it loads; the current page is left to
    // the caller.
    for (QWidget *part : std::initializer_list<QWidget *>{m_batches, m_chart, m_views, m_campaigns, m_ratio, m_transaction})
        part->hide();
}

// Gives nothing without a report.
Ref<IjxReport> TDocframe::GetOutputReport()
{
    if (!m_info)
        return {};
    // With report_sort the output is a "tree" report that takes its rows from the tree widget
    // alone; otherwise it has the report's own id and the answer's tables too.
    const auto output = reportOf(*m_info, m_options.report_sort ? "tree" : m_info->ReportId, !m_options.report_sort);
    const auto params = output->GetData()->Params();
    // reportOf copies only what the answer and the request hold, so these come from the report
    // already built.
    for (const char *name : {"report::fullname", "report::description", "report::plugin"})
        params->SetValue(name, m_report->GetData()->Params()->GetValue(name).toString());
    params->SetValue("tree::hidden", IsTableVisible() ? "False" : "True");
    params->SetValue("xChart::hidden", IsChartVisible() ? "False" : "True");
    if (const QDateTime fetched = params->GetValue("report::created_date").toDateTime(); fetched.isValid()) // the period may have lasted then
        jxReport::AddFact(*params, "Refreshed on:", fetched);
    const auto table = reports()->DataSource<jxReportTree::IreportDataSourceTree>();
    table->SetTree(*m_tree);
    table->Fill(output->GetData());
    if (IsChartVisible())
        m_chart->AddTo(*output);
    return output;
}

// The text is plain and escaped here. The description goes in as HTML, so callers must escape what
// is not their own markup.
void TDocframe::showStatusPage(const QString &text, const QString &descriptionHtml)
{
    const QString file = platform::programFile("Templates/Docframe/_stub.html");
    // Without the template the page just names the missing file, and the replacements below find
    // nothing to fill.
    QString page = QFile::exists(file) ? QString::fromUtf8(platform::readFile(file))
                                       : "<font color=\"#FF0000\">" + tr("template %1 is missing").arg(file.toHtmlEscaped()) + "</font>";
    page.replace("%ZUZ_UI_CSS_STYLE_FILE%", zqVaxoUtils::GetUICSSFilename(true), Qt::CaseInsensitive);
    page.replace("%ERROR_TEXT%", text.toHtmlEscaped(), Qt::CaseInsensitive).replace("%ERROR_DESCRIPTION%", descriptionHtml, Qt::CaseInsensitive);
    m_status->setHtml(page, platform::programFile("Templates/Docframe"));
    m_pages->setCurrentWidget(m_status);
    // They stay disabled until ShowResultPage brings a report to the front.
    m_views->setEnabled(false);
}

class TDocframeFactory : public core::TBaseManager<IDocframeFactory>
{
public:
    Ref<IDocframe> CreateFrame(const TDocframeOptions &options) override { return std::make_shared<TDocframe>(options); }
};

} // namespace
} // namespace Docframe

// C linkage keeps the symbol's name plain, so it can be found by name in the library.
extern "C" Ref<IInterface> CreateManager()
{
    return query<IInterface>(std::make_shared<Docframe::TDocframeFactory>());
}
