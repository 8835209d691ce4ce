/*
 * Shows one report of a profile and keeps it up to date while settings change or a scan runs.
 * Requests end in build(), which runs a builder on a worker thread; built() then takes over on the
 * main thread and show() puts the builder in place of the former one as m_shown. One build runs at
 * a time, and m_next remembers what was asked for meanwhile. Scan events are queued to the main
 * thread and start m_rebuild, so the report follows the scan. Nothing is built before StartUp, and
 * DeStartUp ends the worker before it takes off the shown report.
 */
#include "JXSEBaseDlg/BaseDocframe.h"
#include "JXSEBaseDlg/BaseForm.h"
#include "JXSEBaseDlg/ColumnOrder.h"
#include "JXSEBaseDlg/CompFrame.h"
#include "JXSEBaseDlg/ReportManager.h"
#include "JXSEBaseDlg/StoredSettings.h"
#include "JXSECmn/Common.h"
#include "JXSECmn/Projects.h"
#include "JXSECmn/ReportStore.h"
#include "JXSECmn/Tools.h"
#include "JXSEDlg/TreeCommon.h"
#include "core/Coreinst.h"
#include "core/Fields.h"
#include "core/Log.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "jxReportTree/Sources.h"
#include "zqStSkins/Pictures.h"
#include <QMenu>
#include <QMessageBox>
#include <QScopedValueRollback>
#include <QStyle>

using namespace JXSECmn;
using namespace JXSEJobCmn;
using namespace zqStSkinCtrls;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace JXSEBaseDlg {

// The first is the shortest pause before a rebuild that follows a scan. The second is how long a
// full build may run before a waiting message appears.
constexpr int LeastRebuildInterval = 3000, LongestSilence = 1000; // ms

static QWidget *line()
{
    auto made = skinned("line", new QWidget);
    made->setFixedHeight(1);
    return made;
}

// A strip of the sheet, with a line towards the report.
static QWidget *strip(QBoxLayout *items, Qt::Edge report, int margin = 8)
{
    items->setContentsMargins(10, margin, 10, margin);
    // The parameter names the side on which the report lies: with TopEdge the report is above, so
    // the line comes first.
    auto all = fill(column(report == Qt::TopEdge ? QList<LayoutItem>{line(), items} : QList<LayoutItem>{items, line()}, 0));
    return panel(all);
}

TBaseDocframe::TBaseDocframe(TReportManagerFrame &manager, const TDocframeSetup &setup)
    : m_manager(manager), m_setup(setup), m_compare(named("Compare", new TCompFrame)), m_view(new TReportView("report")),
      m_failure(named("pnFailure", notice(Notice::Error, {}))),
      m_withdrawn(named("pnWithdrawn", notice(Notice::Warning, tr("The knowledge base no longer offers this profile's search engines. "
                                                                  "Its results are kept. Press 'Configure' to choose others."))))
{
    Store = zqDataStore::CreateDataStore();
    // A context of 0 becomes an invalid QVariant, which leaves the property unset.
    setProperty("helpContext", setup.HelpContext ? QVariant(setup.HelpContext) : QVariant());
    // The chart has to be made before m_data takes its pointer below.
    if (setup.Chart)
        m_view->ChartCreate();
    m_compare->AllowBest(setup.Best);
    m_compare->OnChange = [this] {
        m_settings.Comparison = m_compare->Choice();
        storeSettings();
        BuildReportFull();
    };
    // During a scan the report alone is rebuilt. Otherwise the manager loads its data anew, which
    // also helps when the profile could not be opened.
    m_failure->offer(tr("Try again"), [this] { m_scanning ? BuildReportFull() : m_manager.FillData(); });
    m_failure->hide();
    m_withdrawn->hide();
    m_bar = row({stretch, m_compare, m_view->Switches()});
    m_bar->setSpacing(12);
    m_notices = fill(column({m_failure, m_withdrawn}, 0));

    m_sheet = named("ReportSTExGroupBox", skinned("plain", new QGroupBox));
    // A braced list is evaluated from left to right, so the report, the summary and the bottom bar
    // are made in this order.
    m_sheet->setLayout(fill(column({strip(m_bar, Qt::BottomEdge), m_notices, grow(makeReport()), makeSummary(), makeBottomBar()}, 0)));
    setLayout(fill(column({m_sheet})));
    // This needs the summary action and the history menu, which makeSummary and makeBottomBar have
    // made above.
    makeMenus();

    m_data.Tree = &m_view->Tree();
    m_data.Chart = m_view->Chart();
    m_data.SelectorName = tr("Profile:");
    m_data.SummaryCaption = m_summary->Caption();
    // The profile, days and filter are read when the text is asked for, so it fits the report
    // shown at that moment.
    m_data.Compare = [this](const TLocalize &language) { return GetCompareRepHtml(language, m_data.SelectorValue, GetComparedDays(Store), FilterName(), NotScanned()); };

    m_rebuild.setSingleShot(true);
    // Calls build and not BuildReportFull, so a build that is still running is not cancelled but
    // followed by another.
    connect(&m_rebuild, &QTimer::timeout, this, [this] { build(FullBuild); });
    m_buildIsLong.setSingleShot(true);
    connect(&m_buildIsLong, &QTimer::timeout, this,
        [this] { m_waiting.emplace(m_shown ? tr("Updating report... Please wait.") : tr("Preparing report... Please wait."), &Plugin()); });
}

TBaseDocframe::~TBaseDocframe()
{
    // Named with its class because a destructor no longer reaches overrides of derived classes. It
    // does nothing if the frame was shut down before.
    TBaseDocframe::DeStartUp();
}

// ---- its controls

QWidget *TBaseDocframe::makeReport()
{
    TTree &tree = m_view->Tree();
    // Details are refused during a scan, but a frame without history actions has none to refuse
    // and handles the double click itself.
    connect(&tree, &TTree::OnNodeDblClick, this, [this] { m_scanning && !m_historyActions.isEmpty() ? ShowSubReportWarning() : ReportDblClick(); });
    // Hidden columns count in no summary.
    auto recount = new QTimer(this);
    // With no interval set it fires on the next pass of the event loop, so hiding several columns
    // at once leads to one rebuild.
    recount->setSingleShot(true);
    connect(recount, &QTimer::timeout, this, &TBaseDocframe::BuildReportPartial);
    // A width of 0 before or after means that a column was shown or hidden; plain resizing changes
    // no sums. Changes made by show and takeOff are ignored through m_showing, or they would ask
    // for a rebuild each time.
    connect(&tree.Header(), &QHeaderView::sectionResized, this, [this, recount](int, int before, int now) {
        if (m_shown && !m_showing && (!before || !now))
            recount->start();
    });

    m_navigation = named("NavigationstVTree", new TTree);
    m_navigation->setColumns({{.caption = tr("Jump to:"), .stretch = true}});
    const bool isDescending = core::readValues("Core\\UI").value("NavigationSort").toInt() == zqStSkinTree::stDesc;
    m_navigation->Sort(0, isDescending ? zqStSkinTree::stDesc : zqStSkinTree::stASC);
    connect(&m_navigation->Header(), &zqStSkinTree::TCustomHeader::Adjusted, this,
        [this] { core::writeValues("Core\\UI", {{"NavigationSort", int(m_navigation->Header().getSortColumn(0))}}); });
    // Filling or clearing the list moves its focus too, and that must not make the report jump.
    connect(m_navigation, &TTree::OnNodeFocus, this, [this](TNode *entry) {
        if (entry && !m_showing)
            JXSEDlg::JumpTo(m_view->Tree(), *entry);
    });
    m_total = named("TotalLabel", new QLabel("0"));
    QWidget *navigation = group(tr("Quick navigation:"), {grow(m_navigation), row({tr("Total:"), m_total, stretch})});

    // Holds the report alone until SetScanPanel adds a second part below it. The stretch factor
    // gives extra height to the report.
    m_above = named("ScanSplitter", split(Qt::Vertical, {m_view}));
    m_above->setStretchFactor(0, 1);
    m_beside = named("PavSplitter", split(Qt::Horizontal, {named("NavigationSTExGroupBox", navigation), m_above}));
    m_beside->setStretchFactor(1, 1);
    navigation->setVisible(core::readValues("Core\\UI").value("QuickPanel").toBool());
    // Kept in memory only; the next storeSettings writes it. Writing here would happen at each
    // step of a drag.
    connect(m_beside, &QSplitter::splitterMoved, this, [this](int place) { m_settings.NavigationWidth = place; });
    connect(m_above, &QSplitter::splitterMoved, this, [this] { m_settings.ScanPanelHeight = m_scanPanel->height(); });
    return m_beside;
}

QWidget *TBaseDocframe::makeSummary()
{
    m_summary = named("Summary", new TChangeSummaryFrame(m_setup.SummaryCaption));
    m_showSummary = named("aSumShow", new QAction(tr("Show change summary"), this));
    m_showSummary->setCheckable(true);
    // The signal triggered comes from the user or trigger(), not from setChecked, so
    // updateControls can set the check mark without ending up here again.
    connect(m_showSummary, &QAction::triggered, this, [this](bool on) {
        m_settings.ShowSummary = on;
        storeSettings();
        updateControls();
    });
    // Triggering the checkable action flips it. The button is seen only while the action is on, so
    // this switches it off, with the same storing and updating as the menu.
    QToolButton *close = named("btSumClose", toolButton({}, tr("Hide changes panel"), [this] { m_showSummary->trigger(); }));
    close->setIcon(style()->standardIcon(QStyle::SP_TitleBarCloseButton));
    m_summaryBar = named("pnSum", strip(row({grow(m_summary), close}), Qt::TopEdge, 3));
    m_summaryBar->hide();
    return m_summaryBar;
}

QWidget *TBaseDocframe::makeBottomBar()
{
    m_historyMenu = named("mnHistory", new QMenu);
    // The class name makes the button run the first history action even if a derived frame handles
    // double clicks in its own way.
    m_history = named("btnHistory", splitButton(tr("History"), [this] { TBaseDocframe::ReportDblClick(); }, m_historyMenu));
    // The button stays where it is when errors appear beside it.
    m_scanControls = fill(row({stretch}));
    QWidget *errors = panel(m_scanControls);
    // Ignored makes the layout disregard the width that the error text would like to have.
    errors->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    auto bar = m_bottom = row({stretch, grow(errors), m_history});
    if (m_setup.Views.size() > 1) {
        m_views = named("Tab", viewSwitch(m_setup.Views));
        bar->insertWidget(0, m_views);
        connect(m_views, &ViewSwitch::changed, this, [this](int view) {
            // The new view is stored in any case, and the old one is compared with it. Choosing
            // the current view again therefore neither stores nor builds.
            if (std::exchange(m_settings.View, view) == view)
                return;
            storeSettings();
            BuildReportPartial();
        });
    }
    return named("pnBottom", strip(bar, Qt::TopEdge));
}

static void listColumns(QMenu &menu, TTree &tree)
{
    menu.clear();
    // Goes by the place on screen, so the menu follows the order into which the user has moved the
    // columns. The action needs the logical index, which stays the same when columns move.
    for (int place = 0; place < tree.Header().count(); ++place) {
        const int column = tree.Header().logicalIndex(place);
        // A single & would mark a shortcut letter in the menu and vanish, so "A & B" is passed on
        // as "A && B".
        QAction *entry = menu.addAction(QString(tree.Items().columns()[size_t(column)].caption).replace(u'&', "&&"), &tree,
            [&tree, column](bool on) { tree.setColumnHidden(column, !on); });
        entry->setCheckable(true);
        entry->setChecked(!tree.isColumnHidden(column));
        // The first column cannot be hidden.
        entry->setEnabled(column > 0);
    }
}

void TBaseDocframe::makeMenus()
{
    QMenu &menu = m_view->Menu();
    // Without a name for its columns a frame offers the dialog; with one it gets the submenu, and
    // storeColumns keeps the choice under that name.
    if (m_setup.ColumnsName.isEmpty()) {
        named("aColumn", menu.addAction(tr("Manage columns..."), this, [this] { TClmnOrderDlg(m_view->Tree()).exec(); }));
    } else {
        QMenu *columns = named("ColumnsTBXSubmenuItem", menu.addMenu(tr("Columns")));
        connect(columns, &QMenu::aboutToShow, this, [this, columns] { listColumns(*columns, m_view->Tree()); });
    }
    menu.addSeparator();
    // Marks the place for AddHistoryAction, which inserts before it. The actions thus appear in
    // the order in which they were added, ahead of the summary action.
    m_menuEnd = menu.addSeparator();
    m_historyEnd = m_historyMenu->addSeparator();
    for (QMenu *each : {&menu, m_historyMenu}) {
        each->addAction(m_showSummary);
        // The conditions may depend on the selected row, so the actions are checked again whenever
        // a menu opens.
        connect(each, &QMenu::aboutToShow, this, &TBaseDocframe::updateControls);
    }
}

// Adds the action to the context menu and to the history menu. The first one added is also what a
// double click and the history button run, so the order of calls matters. An empty text makes a
// separator, and an empty isPossible sets no condition beyond those in updateControls.
QAction *TBaseDocframe::AddHistoryAction(const QString &text, const std::function<void()> &run, const QString &picture,
    const std::function<bool()> &isPossible)
{
    auto action = new QAction(zqStSkins::icon(picture), text, this);
    action->setSeparator(text.isEmpty());
    if (run)
        connect(action, &QAction::triggered, this, run);
    m_view->Menu().insertAction(m_menuEnd, action);
    m_historyMenu->insertAction(m_historyEnd, action);
    m_historyActions.append({action, isPossible});
    return action;
}

void TBaseDocframe::ReportDblClick()
{
    // The selection may have changed since the last update, so the enabled state is renewed before
    // it is relied on.
    updateControls();
    if (!m_historyActions.isEmpty() && m_historyActions.first().first->isEnabled())
        m_historyActions.first().first->trigger();
}

void TBaseDocframe::SetProfileControl(QWidget *selector)
{
    selector->setMinimumWidth(120);
    auto label = named("lbProf", styled("gray_text", new QLabel(tr("Configure profile:"))));
    label->setBuddy(selector);
    // Label and selector share a panel, so updateControls can disable both at once during a scan.
    m_profiles = named("ProfilePanel", panel(fill(row({label, selector}))));
    m_bar->insertWidget(m_bar->indexOf(m_compare), m_profiles);
}

void TBaseDocframe::SetFilterControl(QWidget *selector)
{
    selector->setMinimumWidth(120);
    m_bar->insertWidget(0, selector);
}

void TBaseDocframe::SetHistoryCaption(const QString &text)
{
    static_cast<QToolButton *>(m_history)->setText(text);
}

void TBaseDocframe::AddBottomControl(QWidget *control)
{
    m_bottom->insertWidget(m_bottom->indexOf(m_history), control);
}

void TBaseDocframe::AddNotice(QWidget *notice)
{
    m_notices->addWidget(notice);
    // Stays hidden until its owner has something to tell.
    notice->hide();
}

void TBaseDocframe::SetScanPanel(QWidget *panel)
{
    m_scanPanel = panel;
    m_above->addWidget(panel);
    // Appears with a scan; setScanning shows it and gives it its height.
    panel->hide();
}

void TBaseDocframe::PlaceScanControls(QWidget *button, QWidget *errors)
{
    // The button goes to the left of the error strip. The errors go before the stretch in that
    // strip, so they start right beside the button.
    m_bottom->insertWidget(m_bottom->indexOf(m_scanControls->parentWidget()), button);
    m_scanControls->insertWidget(0, errors);
}

void TBaseDocframe::updateControls()
{
    // A page may be shown in place of the report, for instance when there is no data, and then
    // nothing can be printed, compared or opened even though a builder is in place.
    const bool hasReport = m_shown && m_view->ShowsReport();
    m_summaryBar->setVisible(hasReport && m_settings.ShowSummary && !m_summary->IsEmpty());
    m_showSummary->setChecked(m_settings.ShowSummary);
    m_history->setVisible(!m_historyActions.isEmpty());
    m_history->setEnabled(hasReport && !m_scanning);
    for (const auto &[action, isPossible] : std::as_const(m_historyActions))
        action->setEnabled(hasReport && !m_scanning && (!isPossible || isPossible()));
    if (m_profiles)
        m_profiles->setEnabled(!m_scanning);
    // Depends on the profile having results, not on the report being visible. A view without data
    // shows a page instead, and the user must still be able to leave it.
    if (m_views)
        m_views->setEnabled(m_hasReport);
    m_view->Switches()->setEnabled(hasReport);
    Plugin().EnableDisableAllReportAction(hasReport);
}

// Tab follows the picture, whenever the controls were made.
static void orderTabs(const QLayout &layout, QWidget *&last)
{
    for (int i = 0; i < layout.count(); ++i) {
        QWidget *widget = layout.itemAt(i)->widget();
        // Widgets with a layout and nested layouts are walked in depth. The variable last is
        // passed by reference, so the chain goes on from one level to the next.
        if (const QLayout *inner = widget ? widget->layout() : layout.itemAt(i)->layout()) {
            orderTabs(*inner, last);
        } else if (widget) {
            // A widget without a layout of its own, such as a splitter, may still hold others, so
            // its children are taken in as well.
            for (QWidget *each : QList{widget} + widget->findChildren<QWidget *>()) {
                // Left out are widgets that take no focus, those that hand it to a proxy, and
                // those in a window of their own such as menus.
                if (each->focusPolicy() == Qt::NoFocus || each->focusProxy() || each->window() != widget->window())
                    continue;
                if (last)
                    QWidget::setTabOrder(last, each);
                last = each;
            }
        }
    }
}

// ---- start and end

TBaseForm &TBaseDocframe::Plugin() const
{
    return m_manager.Window();
}

std::shared_ptr<void> &TBaseDocframe::LastScan() const
{
    // The entry belongs to the manager, not to this frame. The first access creates it empty.
    return m_manager.LastScans[m_setup.SettingsName];
}

void TBaseDocframe::StartUp(const std::shared_ptr<TFib> &database)
{
    // A frame may have no scanner; the rest of the start is the same.
    m_scanner = CreateScanner();
    if (m_scanner) {
        // The callbacks have to be in place before Init hands the connector to the scanner.
        connectScan();
        m_scanner->Init(&m_connector);
        m_scanner->StartUp();
    }
    TJXSEFrame::StartUp(database);
    QWidget *last = nullptr;
    // Comes last, when the controls added by derived frames and the manager are in the layout.
    orderTabs(*m_manager.layout(), last);
}

void TBaseDocframe::DeStartUp()
{
    if (!Started())
        return;
    TJXSEFrame::DeStartUp();
    m_rebuild.stop();
    // The worker is asked to stop before it is let go, so it need not finish its report. A call of
    // built that is still queued finds no worker and returns.
    CancelBuild();
    m_worker.reset();
    endWaiting();
    m_buildLock.reset();
    if (const auto scanner = std::exchange(m_scanner, {}))
        scanner->DeStartUp();
    // Has to come before m_hasProject is cleared, or nothing would be written.
    storeSettings();
    m_hasProject = false;
    // Stores the columns, so the shown builder must still be in place here.
    takeOff();
    Plugin().SetMainReportData({});
    Plugin().SetBuildReportProgress(false, 0, 0);
}

void TBaseDocframe::SetReportTitles(const QString &name, const QString &description, const QString &)
{
    m_data.Caption = SplitReportText(name, true);
    m_data.Title = SplitReportText(name, false);
    m_data.GroupCaption = SplitReportText(description, true);
    m_data.Description = SplitReportText(description, false);
    m_sheet->setTitle(m_data.GroupCaption);
    m_view->Tree().setAccessibleName(m_data.Caption);
}

void TBaseDocframe::ReportDataChange(int pluginId, int reportId)
{
    storeSettings(); // still the former project's
    TBaseForm &plugin = Plugin();
    Store->Clear();
    SetPluginName(Store, m_manager.Tool().PluginName);
    SetPluginCode(Store, pluginId);
    SetReportCode(Store, reportId);
    SetProjectServerId(Store, plugin.GetServerProjectId());
    SetProjectGlobalId(Store, plugin.GetLocalProjectId());
    SetProjectLocalId(Store, plugin.GetMyProjectId());
    SetProjectUrl(Store, plugin.GetProjectUrl());
    SetProjectDescription(Store, plugin.GetProjectDescription());
    try {
        applySettings();
        LoadProfiles();
    } catch (const Exception &error) {
        // First brings the frame into the state without a profile. It also enables the whole
        // sheet, so setUsable(false) has to come after it.
        ProfileChanged({}, false, false);
        setUsable(false);
        m_view->ShowReport(); // empty: nobody knows whether there is something to configure
        plugin.SetMainStatusText({});
        fail(tr("Error opening profile: %1.").arg(error.text()));
    }
}

void TBaseDocframe::setUsable(bool usable)
{
    // The failure notice stays enabled, or its button to try again could not be pressed.
    for (QWidget *part : m_sheet->findChildren<QWidget *>(Qt::FindDirectChildrenOnly))
        part->setEnabled(usable || part == m_failure);
}

void TBaseDocframe::ProfileChanged(const QString &name, bool canScan, bool hasReport)
{
    setUsable(true);
    // A build for the former profile must not be shown under the new name, and its report goes
    // before the name changes.
    CancelBuild();
    takeOff();
    m_failure->hide();
    // Results without the ability to scan mean that the profile has lost its search engines.
    m_withdrawn->setVisible(hasReport && !canScan);
    m_hasReport = hasReport;
    m_data.SelectorValue = name;
    Store->SetValue("ProfileName", name);
    SetProfileId(Store, ProfileId());
    // The dates are known once a report has been built; show passes them on then.
    m_compare->Init({}, m_settings.Comparison);
    HasScanErrors() ? m_manager.ShowErrorLabelButton() : m_manager.HideErrorLabelButton();
    m_manager.ShowWebBrowser(!canScan, m_setup.NoDataPage);
    // Stays until show or fail replaces it.
    if (hasReport)
        m_view->ShowPage("Templates/BuildingReport.htm");
    Plugin().SetMainStatusText(canScan ? QString() : GetConfigureStatusString());
    updateControls();
    // Does nothing when the profile has no results, since build checks m_hasReport.
    BuildReportFull();
}

// ---- settings

TViewSettings TBaseDocframe::LoadSettings() const
{
    const TStoredSettings stored(m_setup.SettingsName);
    TViewSettings settings;
    stored.Read("TabIndex", settings.View);
    stored.Read("ShowTree", settings.Panes.ShowTree);
    stored.Read("ShowChart", settings.Panes.ShowChart);
    stored.Read("ChartHeight", settings.Panes.ChartHeight);
    stored.Read("ShowSummary", settings.ShowSummary);
    stored.Read("ScanPanelHeight", settings.ScanPanelHeight);
    stored.Read("NavigationSTExGroupBoxWidth", settings.NavigationWidth);
    settings.Comparison = StoredComparison(stored.Text("CompareType"), stored.Text("BestPeriod").toInt(), stored.Text("CompDate").toInt());
    return settings;
}

void TBaseDocframe::SaveSettings(const TViewSettings &settings) const
{
    TStoredSettings(m_setup.SettingsName).Write({{"TabIndex", settings.View}, {"ShowTree", settings.Panes.ShowTree},
        {"ShowChart", settings.Panes.ShowChart}, {"ChartHeight", settings.Panes.ChartHeight}, {"ShowSummary", settings.ShowSummary},
        {"ScanPanelHeight", settings.ScanPanelHeight}, {"NavigationSTExGroupBoxWidth", settings.NavigationWidth},
        {"CompareType", CompareTypeName(settings.Comparison.Mode)}, {"BestPeriod", settings.Comparison.Period},
        {"CompDate", DayNumber(settings.Comparison.Day)}});
}

TComparison StoredComparison(const QString &type, int period, int day)
{
    const QString name = type.trimmed().toLower();
    const TReportCmp mode = GetCompareType(name);
    // An unknown or empty name must not switch the comparison off, so when the lookup gives
    // rcNone, only the stored word "none" is believed. " None " is trimmed and lowered and stays
    // rcNone, while an empty text that gives rcNone becomes rcPrev.
    return {mode == rcNone && name != "none" ? rcPrev : mode, period, DateOfDay(day)};
}

void TBaseDocframe::applySettings()
{
    // If loading throws, the flag stays off, and storeSettings will not write half-loaded values
    // over the stored ones.
    m_hasProject = false;
    m_settings = LoadSettings();
    m_hasProject = true;
    // A stored view may no longer exist: 3 with two views becomes 0. Without views the result is 0
    // as well.
    if (m_settings.View < 0 || m_settings.View >= m_setup.Views.size())
        m_settings.View = 0;
    if (m_settings.Comparison.Mode == rcBest && !m_setup.Best)
        m_settings.Comparison.Mode = rcPrev;
    // m_settings.View already has this value, so a change signal from the switch would find
    // nothing new and start no build.
    if (m_views)
        m_views->setCurrent(m_settings.View);
    m_view->SetState(m_settings.Panes);
    m_beside->setSizes({m_settings.NavigationWidth, width()});
}

void TBaseDocframe::storeSettings()
{
    if (!m_hasProject)
        return;
    // The panes are not tracked as they change, so their state is fetched just before writing.
    m_settings.Panes = m_view->State();
    try {
        SaveSettings(m_settings);
    } catch (const Exception &error) { // no reason to keep the user from going on
        MexUnError(error.text());
    }
}

QString TBaseDocframe::columnsKey() const
{
    // Views have different columns, so each gets a key of its own: the name "Cols" and view 1 give
    // "Cols1". With views, m_shown must be set, as both callers see to.
    return m_setup.ColumnsName + (m_setup.Views.isEmpty() ? QString() : QString::number(m_shown->SubType));
}

void TBaseDocframe::storeColumns()
{
    if (!m_shown || m_setup.ColumnsName.isEmpty())
        return;
    try {
        // Compared with what show read back from the tree, so columns that the user left alone are
        // not written.
        if (const QString columns = JXSEDlg::GetTreeColumnsSettings(m_view->Tree()); columns != m_columns)
            WriteDataStoreStr(columnsKey(), columns);
    } catch (const Exception &error) {
        MexUnError(error.text());
    }
}

QString TBaseDocframe::UiParam(const QString &prefix, const QString &name) const
{
    return getUiParam(prefix, GetProjectGlobalId(Store), ProfileId(), name);
}

// ---- building

void TBaseDocframe::BuildReportFull()
{
    // A running build is told to stop but not waited for. build then notes the new request in
    // m_next, and built starts it when the old worker is done.
    CancelBuild();
    build(FullBuild);
}

void TBaseDocframe::BuildReportPartial()
{
    // Does not cancel: a full build that is running goes on, and this one follows it.
    build(PartialBuild);
}

void TBaseDocframe::CancelBuild()
{
    // Forgets the waiting request too, or built would start it after the stop. The worker itself
    // stays until built collects it.
    m_next = NoBuild;
    m_stop.request_stop();
    m_buildIsLong.stop();
}

std::shared_ptr<TReportThread> TBaseDocframe::newBuilder(bool partial)
{
    const auto builder = CreateNewBuildReportThread();
    builder->Partial = partial;
    builder->ScanRunning = m_scanning;
    builder->SubType = m_settings.View;
    builder->Comparison = m_settings.Comparison;
    // A partial build keeps the dates of the shown report, so m_shown must not be null here. A
    // full one finds them itself.
    if (partial) {
        builder->Dates = m_shown->Dates;
        builder->Compared = m_shown->Compared;
    }
    return builder;
}

void TBaseDocframe::build(Build kind)
{
    if (!m_hasReport || !Started() || Plugin().isClosing())
        return;
    if (m_worker) {
        // Relies on the order of the values: a waiting partial build gives way to a full one, but
        // a full one is not replaced by a partial one.
        m_next = qMax(m_next, kind);
        return;
    }
    // Without a shown report, or after a full build has failed, there is nothing to build on, and
    // a partial request becomes a full one.
    const auto builder = newBuilder(kind == PartialBuild && m_shown && !m_isOutdated);
    // A new source is needed because a stop once requested cannot be taken back, and the new
    // builder would stop at once.
    m_stop = {};
    builder->Stop = m_stop.get_token();
    // During a scan the window stays free and no message appears, since rebuilds come again and
    // again. Partial builds do not lock either.
    if (!builder->Partial && !m_scanning) {
        m_buildLock = Plugin().Lock();
        m_buildIsLong.start(LongestSilence);
    }
    m_buildTime.start();
    // The builder is let go of on the main thread only: it may hold controls' models.
    m_building = builder;
    m_worker = std::make_unique<platform::Worker>([this, builder = builder.get(), &window = Plugin()](platform::Worker &) {
        // The guard sends the message however Execute ends, by an exception too. Queued, it runs
        // built on the main thread.
        const auto tell = qScopeGuard([this] { QMetaObject::invokeMethod(this, &TBaseDocframe::built, Qt::QueuedConnection); });
        builder->Execute([&](int percent) { window.SetBuildReportProgress(!builder->Partial, 100, percent); });
    });
}

void TBaseDocframe::built()
{
    // The frame was shut down while the message was on its way.
    if (!m_worker)
        return;
    if (!m_buildLock && !m_scanning && Plugin().IsBusy()) // the rows that are shown are being printed or saved
        return QTimer::singleShot(100, this, &TBaseDocframe::built);
    // The message is sent from inside the worker, which may still be finishing. Its error is read
    // after the wait.
    m_worker->wait({}, platform::Serve::Nothing);
    QString error = std::exchange(m_worker, {})->error();
    // The members are emptied before show runs and before the next build fills them again.
    const auto builder = std::exchange(m_building, {});
    const auto lock = std::exchange(m_buildLock, {}); // lasts into the next build, if there is one
    endWaiting();
    Plugin().SetBuildReportProgress(false, 0, 0);
    // A stopped build is neither shown nor are its errors reported, as something newer has
    // replaced it.
    if (!builder->Stop.stop_requested()) {
        try {
            if (error.isEmpty())
                show(builder);
        } catch (const Exception &failure) {
            error = failure.text();
        }
        // Marks the shown rows as old after a failed full build, so the next partial request
        // builds fully. A partial build leaves the mark alone.
        if (!builder->Partial)
            m_isOutdated = !error.isEmpty();
        if (!error.isEmpty())
            fail(tr("Error building report: %1.").arg(error));
        // Following a scan takes half the time at most.
        m_rebuild.setInterval(qMax(LeastRebuildInterval, int(m_buildTime.elapsed())));
    }
    if (const Build next = std::exchange(m_next, NoBuild))
        build(next);
}

void TBaseDocframe::endWaiting()
{
    m_buildIsLong.stop();
    m_waiting.reset();
}

void TBaseDocframe::BuildReportNow()
{
    if (!m_shown)
        return;
    // Works on the calling thread and returns when the new rows are shown. An exception from the
    // builder reaches the caller.
    const auto builder = newBuilder(true);
    builder->Execute([](int) {});
    show(builder);
}

void TBaseDocframe::takeOff()
{
    const QScopedValueRollback showing(m_showing, true);
    m_navigation->Clear();
    // Has to come before Detach, while the tree still has its columns and m_shown still gives
    // their key.
    storeColumns();
    if (const auto shown = std::exchange(m_shown, {}))
        shown->Detach(m_view->Tree());
}

void TBaseDocframe::show(const std::shared_ptr<TReportThread> &builder)
{
    const QScopedValueRollback showing(m_showing, true);
    auto &tree = m_view->Tree();
    // The scroll place and selection make sense only within the same view. They are read before
    // takeOff empties the tree.
    const bool sameView = m_shown && m_shown->SubType == builder->SubType;
    const JXSEDlg::TTreePlace place = sameView ? JXSEDlg::GetTreePlace(tree) : JXSEDlg::TTreePlace();
    takeOff();
    SetDates(Store, builder->Dates);
    SetComparedDays(Store, builder->Compared);
    builder->Attach(tree);
    // Set before the columns are read, since columnsKey asks it for the view.
    m_shown = builder;
    if (!m_setup.ColumnsName.isEmpty()) {
        JXSEDlg::SetTreeColumnsSettings(tree, ReadDataStoreStr(columnsKey()));
        // Read back from the tree instead of keeping the stored text, so a mere difference in form
        // does not count as a change by the user.
        m_columns = JXSEDlg::GetTreeColumnsSettings(tree);
    }
    m_failure->hide();
    if (builder->ShowReport || JXSEDlg::CheckReportTreeData(tree))
        m_view->ShowReport();
    else
        m_view->ShowPage(builder->NoDataFile());
    JXSEDlg::SetTreePlace(tree, place);
    // Skipped while the panel is switched off. isVisibleTo asks about the panel itself, even if
    // the whole frame is not on screen.
    if (m_navigation->isVisibleTo(this))
        JXSEDlg::BuildNavigationTree(*m_navigation, tree, *m_total);
    if (m_setup.Chart)
        m_view->BuildChart([&](PlotwiseImpl::TXChart &chart) { builder->BuildChart(chart); }, !builder->Partial && !m_scanning);
    m_compare->Init(builder->Dates, m_settings.Comparison);
    // Sets the date in m_data before ShowSummary hands m_data to the window.
    GetLastScanDt();
    ShowSummary(builder->Counters, builder->Kinds);
    ReportShown();
}

void TBaseDocframe::fail(const QString &error)
{
    m_failure->tell(Notice::Error, plain(error));
    if (m_shown)
        GetLastScanDt(); // no longer "Scanning..."
    else if (m_hasReport)
        m_view->ShowReport(); // and no longer "Building report"
    updateControls();
    MexFatalError(Store, error);
}

bool TBaseDocframe::ReportLock(const std::function<void(std::stop_token)> &work)
{
    const auto lock = Plugin().Lock();
    const zqDialogUtils::Splash splash(tr("Updating report... Please wait."), &Plugin());
    // Declared after the lock and the splash, so on leaving it is destroyed before them.
    platform::Worker worker([&](platform::Worker &self) { work(self.stopToken()); });
    // Messages are served during the wait, so the window stays alive and can be closed. Closing is
    // noticed within about 100 ms.
    while (!worker.wait(std::chrono::milliseconds(100), platform::Serve::Messages)) {
        if (Plugin().isClosing())
            return false;
    }
    if (!worker.error().isEmpty())
        fail(tr("Error building report: %1.").arg(worker.error()));
    return worker.error().isEmpty() && !Plugin().isClosing();
}

void TBaseDocframe::ShowSummary(const TChangeSummary &summary, const TKindCounts &kinds)
{
    m_data.Summary = summary;
    m_kinds = kinds;
    m_summary->Show(summary, kinds);
    Plugin().SetMainReportData(m_data);
    updateControls();
}

int TBaseDocframe::GetLastScanDt()
{
    // Without a report the days are invalid, and the status becomes "Last scan date: -". During a
    // scan the status text is left alone.
    const TComparedDays days = m_shown ? m_shown->Compared : TComparedDays();
    m_data.LastScanDate = days.Last;
    if (!m_scanning)
        Plugin().SetMainStatusText(days.Last.isValid() ? GetCompareRepStatus(days) : GetLastScanFormatDt().arg("-"));
    return DayNumber(days.Last);
}

// ---- scanning

void TBaseDocframe::connectScan()
{
    TBaseForm *window = &Plugin();
    m_connector.OnGetProjectData = [this](JXSEIntf::TScanProjectData &project) {
        // Read from the store when the scanner asks, so it gets the project that is open at that
        // time.
        project = {GetProjectGlobalId(Store), GetProjectLocalId(Store), m_setup.ReportKind, Plugin().GetProjectUrl(), GetProjectDescription(Store)};
    };
    m_connector.OnTimeProgress = std::bind_front(&TBaseForm::SetReqProgress, window);
    m_connector.OnShowMsg = [window](const QString &text) { window->ShowMsg(text, core::LogError); };
    m_connector.OnScanProgress = [this](const TJXSEJobCmpProgressEventData &data) { DoScanProgress(data); };
    m_connector.OnFinish = [this] { EndScan(); };
}

void TBaseDocframe::DoScanProgress(const TJXSEJobCmpProgressEventData &data)
{
    // The record is copied, because the event data may be gone when the queued call runs. A task
    // number outside the list, such as -1, is ignored.
    if (data.Task >= 0 && data.Task < data.Progress.Details.size())
        QMetaObject::invokeMethod(this, [this, task = data.Progress.Details[data.Task]] { ScanTaskChanged(task); }, Qt::QueuedConnection);
}

void TBaseDocframe::ScanTaskChanged(const TSEWorkProgressDetailRecord &task)
{
    if (task.State == tsFailed)
        m_manager.ShowErrorLabelButton();
    // A timer that is already running is not started anew, or a steady flow of finished tasks
    // would put the rebuild off again and again.
    if ((task.State == tsDone || task.State == tsFailed) && m_scanning && !m_rebuild.isActive())
        m_rebuild.start();
}

void TBaseDocframe::StartScan()
{
    // If the scanner throws, the frame does not switch to scanning.
    m_scanner->Start();
    BeginScan();
}

void TBaseDocframe::RescanErrors()
{
    m_scanner->RescanErrors();
    BeginScan();
}

void TBaseDocframe::StartNextPhase()
{
    m_scanner->StartNextPhase();
    BeginScan();
}

void TBaseDocframe::StopScan()
{
    m_scanner->Stop(false); // OnFinish tells when all that was found is stored
}

void TBaseDocframe::setScanning(bool scanning)
{
    m_scanning = scanning;
    Store->SetValue("IsScanning", scanning);
    // A rebuild left over from the former state is dropped.
    m_rebuild.stop();
    if (m_scanPanel) {
        m_scanPanel->setVisible(scanning);
        // The panel gets at most half: with 300 wanted and 400 in all, both parts get 200.
        const int height = qMin(m_settings.ScanPanelHeight, m_above->height() / 2);
        m_above->setSizes({m_above->height() - height, height});
    }
    updateControls();
    DoAdditionalEnableDisableSomeControls(!scanning);
}

void TBaseDocframe::BeginScan()
{
    setScanning(true);
    // An earlier slow build may have left a longer pause. The scan state is set before the build,
    // so that the build does not lock the window.
    m_rebuild.setInterval(LeastRebuildInterval);
    BuildReportFull();
}

void TBaseDocframe::EndScan()
{
    QMetaObject::invokeMethod(this, [this] {
        // A second finish, or one that arrives after the state was reset, has no effect.
        if (!m_scanning)
            return;
        setScanning(false);
        m_manager.FinishScan();
    }, Qt::QueuedConnection);
}

void TBaseDocframe::ShowSubReportWarning()
{
    QMessageBox::warning(this, tr("Warning"), tr("You can't view details while the task is running."));
}

QString TBaseDocframe::GetStartCaption()
{
    return tr("Start");
}

QString TBaseDocframe::GetLastScanFormatDt()
{
    return tr("Last scan date: %1");
}

QString TBaseDocframe::GetConfigureStatusString()
{
    return tr("Not ready for scanning. Press 'Configure' to enter required data.");
}

// ---- the report for a client

Ref<jxReport::IjxReport> TBaseDocframe::CreateJXReport()
{
    // An empty reference means that this frame has no report for clients.
    if (m_setup.ReportId.isEmpty())
        return {};
    const auto manager = core::manager<jxReport::IreportManager>("jxReport");
    if (!manager)
        throw Exception(tr("The report engine is not installed."));
    // A chart that the user has switched off is left out of the report too.
    const bool hasChart = m_view->Chart() && !m_view->Chart()->isHidden();
    const auto report = manager->CreateReport(m_setup.ReportId);
    const auto params = report->GetData()->Params();
    params->SetValue("report::localize", ReportsLocalization());
    params->SetValue("report::fullname", m_setup.FullName);
    params->SetValue("report::description", m_data.Description);
    // The caption on screen ends in a colon, which a title does not need.
    params->SetValue("report::summary_title", QString(m_data.SummaryCaption).remove(u':'));
    params->SetValue("project::localid", GetProjectGlobalId(Store));
    SetCompareRepInfo(*params, m_data.SelectorValue, GetComparedDays(Store), FilterName(), NotScanned());
    params->SetValue("tree::hidden", m_view->Tree().isHidden()); // but a CSV file has nothing else
    const auto tree = manager->DataSource<jxReportTree::IreportDataSourceTree>();
    // Held in a variable so that the rows last until FillAs has read them.
    const auto rows = ReportTree();
    tree->SetTree(*rows);
    tree->FillAs(report->GetData(), TreeTableName());
    if (hasChart) {
        params->SetValue("xChart::visible_series", true);
        const auto source = manager->DataSource<jxReportTree::IreportDataSourceChart>();
        source->SetChart(m_view->Chart()->Chart(), {});
        source->Fill(report->GetData());
    }
    return report;
}

} // namespace JXSEBaseDlg
