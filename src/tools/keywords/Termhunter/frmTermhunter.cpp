// The keyword tool's window. Its views share their controls: switchView() moves these to the view's page, refreshView() shows its
// rows, and showState() says what can be done.
#include "Coreforms/Plugformbase.h"
#include "JXSECmn/Engines.h"
#include "JXSEDialogs/ShowErrors.h"
#include "Posicore/scan/uVisitorAct.h"
#include "Termcore/Export.h"
#include "Termcore/Lists.h"
#include "Termhunter/BasketMenus.h"
#include "Termhunter/Dialogs.h"
#include "Termhunter/KeywordList.h"
#include "Termhunter/Report.h"
#include "Termhunter/frmAnalyzeOptions.h"
#include "core/Events.h"
#include "core/Fields.h"
#include "framework/contracts/Host.h"
#include "platform/system/Application.h"
#include "platform/threads/Worker.h"
#include "zqBase/OnlineService.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkins/Pictures.h"
#include "zqUtils/uPropertyStorage.h"
#include "zqVaxoCtrls/uJXReportMgr.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqcommon/uNoises.h"
#include "zqdlgs/frmTeach.h"
#include <QApplication>
#include <QClipboard>
#include <QMenu>
#include <QTabBar>

namespace Termhunter {

using namespace Termcore;
using namespace zqStSkinCtrls;
using zqStSkinTree::TTree;
using zqVaxoCtrls::ReportAction;

namespace {

// Root of the settings this window keeps: the open views and the splitter are stored under it, and
// a list with a layout name adds that, so the basket's list uses Termhunter\UI\BasketTable.
const QString UiKey = QStringLiteral("Termhunter\\UI");

// One row per view. The table drives makeTabs() and both sheets, so a new view gets its page and
// its list from its row here; FindsKeywords() decides which step it belongs to.
struct TViewInfo
{
    // Page and Tree become object names. A null Layout gives the list an empty settings key. A
    // view with NeedsService gets neither page nor list without the online service, so look it up
    // in m_pages before using it.
    TView View;
    const char *Tab, *Page, *Tree, *Layout;
    int HelpContext;
    bool NeedsService;
};
// The order of the rows is the order of the tabs within their step. Tab texts are only marked for
// translation here; makeTabs() translates them.
constexpr TViewInfo Views[] = {
    {vwSuggestions, QT_TR_NOOP("Get Suggestions"), "pgGetSuggestions", "SuggestTickerTree", nullptr, 1010, true},
    {vwSpy, QT_TR_NOOP("Spy on competitors"), "pgSpyCompetitors", "SpyTickerTree", nullptr, 1011, false},
    {vwPomvia, QT_TR_NOOP("Suggestions from Pomvia"), "pgSuggestionsPomvia", "PomviaTickerTree", nullptr, 1012, true},
    {vwAnalytics, QT_TR_NOOP("Suggestions from Google Analytics"), "pgSuggestionsAnalytics", "AnalyticsTickerTree", nullptr, 1019, true},
    {vwSummary, QT_TR_NOOP("Summary"), "pgAnalizeVaxoSummary", "AnalyzeVaxoSTree", "VaxoSummaryTable", 1013, false},
    {vwDetails, QT_TR_NOOP("Competitor details"), "pgAnalizeVaxoCompetitor", "AnalyzeVaxoDTree", "VaxoDetailsTable", 1015, false},
    {vwPpc, QT_TR_NOOP("3. Analyze PPC competition"), "pgAnalizePPC", "AnalyzePPCTree", "PPCTable", 1017, true},
};

struct TOpenViews // of the first two steps, and the one in front
{
    // These defaults stand when nothing is stored yet.
    TView Find = vwSuggestions, Seo = vwSummary, Front = vwSuggestions;
    // Gives each member its name in the settings. Changing a name loses the choice that users have
    // stored under it.
    void fields(auto &&field)
    {
        field("FindKeywordsView", Find);
        field("AnalyzeView", Seo);
        field("View", Front);
    }
};

void ShowHelpTopic(const QString &name)
{
    core::Host()->openHelp("terms.chm", name + ".htm");
}

// StartUp() builds the controls once, and SetProject() then opens the data and shows the first
// view. m_run works on m_dat and reports through callbacks; refreshView() turns the result into a
// new m_data for the lists, and showState() enables what the new state allows. m_data is null
// until the first refreshView(), which other methods take as the sign that the window isn't ready.
class TTermhunterForm : public Extend<Coreforms::TPluginForm, core::IProjectForm, core::IHostLinkWindow>
{
public:
    using Extend::Extend;
    ~TTermhunterForm() override;
    void StartUp() override;
    bool CloseQuery() override;
    void DeStartUp() override;
    void SetProject(const Ref<core::ISiteGeneric> &project) override;

private:
    using TCondition = std::function<bool()>;

    void makeTabs();
    QPushButton *makeBasketButton(const char *name);
    QPushButton *makeErrorsButton(const char *name);
    NoticeBar *makeRescanNote(const char *name);
    QWidget *makeSuggestionsSheet();
    QWidget *makeBasketSheet();
    QWidget *makeAnalysisSheet();
    TKeywordList *makeList(TKeywordList::TRows rows, const char *name, const char *layout, TView view);
    void addListCommands(TKeywordList &list, TKeywordList::TRows rows, TView view);
    QAction *command(const char *name, const QString &text, Action run, TCondition isPossible, const QKeySequence &keys = {});
    QPushButton *buttonFor(const char *name, QAction *action, QPushButton *made = button({}));
    void listen();

    void dropUnwantedVisits();
    // A tab holds a wrapper whose first layout item is the view's page, so the page is looked up
    // one level down. This suits the two inner tab widgets; the first two tabs of m_steps wrap
    // those instead, which is why switchView() goes by the index there.
    TView viewOf(const QTabWidget &tabs) const { return m_pages.key(tabs.currentWidget()->layout()->itemAt(0)->widget()); }
    bool hasSearchBox() const { return m_view == vwSuggestions || m_view == vwSpy; }
    // The view must have a page, as a view left out of m_pages has no list either.
    TKeywordList &list() const { return *m_lists[m_view]; }
    // The list with the basket's keywords: in the first step the one beside the suggestions, in
    // the later steps the view's own list.
    TKeywordList &basketList() const { return FindsKeywords(m_view) ? *m_basket : list(); }
    void switchView();
    void refreshView();
    void showPanels();
    void showDays();
    QString suggestionsHint() const;
    void showState();
    void showSearchBox();
    void saveSearchBox();
    void showSuggestionsOfText();
    void follow(const QString &link);

    bool isIdle() const { return !m_run->IsRunning(); }
    bool canSearch() const;
    void start(const Action &run);
    void finished(const TRunOutcome &outcome);
    void tellOwnKeywords(int found);
    void check(const QList<int> &keywords, bool checked);
    void checkAll(bool checked);
    void editOptions();
    void addSelectionToBasket();
    void searchPhraseWith(int engine);

    // Read once, since it decides which pages, lists and buttons are built at all.
    const bool m_online = zqBase::HasOnlineService();
    // Declared ahead of the run and the menus, which are built on it, so that it is destroyed
    // after them.
    std::unique_ptr<TDat> m_dat;
    std::unique_ptr<TRun> m_run;
    std::unique_ptr<TBasketMenus> m_menus;
    std::unique_ptr<platform::Worker> m_readingDays;
    std::shared_ptr<const TViewData> m_data; // of the view
    // A view that needs no service, so its page exists in any case. switchView() sets the real
    // one.
    TView m_view = vwSpy;
    THighlight m_highlight;
    // Views whose note about changed scan rules is due. A view leaves the set when it is searched
    // or analyzed again or its note is closed; another basket empties the set.
    QSet<TView> m_rulesChanged; // since their last run
    // Id of the basket at the last refreshView(), to notice that another one has been chosen.
    int m_shownBasket = 0;
    // Negative when no page could be read, 0 when pages had no keywords; 1 also serves as the
    // neutral value that start() and showSuggestionsOfText() set.
    int m_found = 1;            // see TRunOutcome
    QString m_reading;          // the page that the run is at
    bool m_hasOtherBaskets = false, m_alertClosed = false;

    QTabWidget *m_steps = nullptr, *m_findTabs = nullptr, *m_seoTabs = nullptr;
    QMap<TView, QWidget *> m_pages;
    QMap<TView, TKeywordList *> m_lists;
    TKeywordList *m_basket = nullptr;
    QSplitter *m_findSheets = nullptr;
    QWidget *m_analysisSheet = nullptr;
    QStackedWidget *m_suggestionLists = nullptr, *m_analysisLists = nullptr;
    QComboBox *m_searchBox = nullptr;
    QLabel *m_statisticsInfo = nullptr, *m_tickerTotal = nullptr, *m_basketTotal = nullptr, *m_days = nullptr;
    QAbstractButton *m_search = nullptr, *m_stopSearch = nullptr, *m_analyze = nullptr, *m_stopAnalysis = nullptr;
    QList<QPushButton *> m_basketButtons, m_errorButtons;
    QList<NoticeBar *> m_rescanNotes;
    NoticeBar *m_alert = nullptr, *m_spyNote = nullptr;
    QCheckBox *m_checkedOnly = nullptr;
    // Controls without a command of their own that showState() disables during a run.
    QList<QWidget *> m_idleOnly;
    // Each command with the condition that showState() asks to enable or disable it. A condition
    // must therefore hold up in any view, not just in the one its button belongs to.
    QList<std::pair<QAction *, TCondition>> m_commands;
    QAction *m_options = nullptr, *m_toBasket = nullptr, *m_refresh = nullptr, *m_checkAll = nullptr, *m_uncheckAll = nullptr;
    // Becomes null by itself when the dialog is deleted, so finished() can delete it without
    // asking whether it is still there.
    QPointer<QDialog> m_captcha;
    zqVaxoCtrls::TjxReportMgr *m_reports = nullptr;
    QTimer m_typed, m_rowsChanged, m_cellsChanged; // many changes in a row are shown once
    core::Subscription m_configListener, m_notifyListener;
};

// The base class would delete the child widgets only after this class's members are gone, so the
// tabs, and with them the lists, go first.
TTermhunterForm::~TTermhunterForm()
{
    delete m_steps; // its lists show what the members hold
}

void TTermhunterForm::StartUp()
{
    setProperty("helpContext", 1001);
    setMinimumSize(400, 300);
    // The site gives the project's id and address that SetProject() opens, so nothing is built
    // without it.
    if (!GetSiteGeneric())
        throw Exception(tr("Choose a Site"));
    // The failure is logged with the site's id and then passed on, which ends the start with
    // m_data still null; DeStartUp() relies on that.
    try {
        m_dat = std::make_unique<TDat>();
    } catch (const Exception &error) {
        zqVaxoUtils::MessageToMeX(PluginName, GetSiteGeneric()->GetId(), error.text(), core::LogError);
        throw;
    }
    m_run = std::make_unique<TRun>(*m_dat);
    m_menus = std::make_unique<TBasketMenus>(*this, *m_dat);
    if (m_online)
        m_highlight = THighlight::Read();

    // m_refresh and m_options come before the sheets, because the basket's menu, the search bar
    // and the analysis sheet put these very actions into their controls.
    m_refresh = command("acRefreshBasket", tr("Refresh keyword data in basket"), [this] { start([this] { m_run->RefreshBasket(m_view); }); },
        [this] { return isIdle() && !m_dat->Keywords().isEmpty(); });
    m_options = command("acAnalyzeOptions", tr("Options..."), [this] { editOptions(); }, [this] { return isIdle(); });
    // Fills m_pages, from which the two sheets learn which lists to make.
    makeTabs();
    m_findSheets = named("splitter", split(Qt::Horizontal, {grow(makeSuggestionsSheet()), grow(makeBasketSheet())}));
    m_findSheets->setSizes({10000, 10000}); // halves
    // Gives F5 to the whole splitter, so it works from the suggestions as well as from the basket.
    m_findSheets->addAction(m_toBasket);
    m_analysisSheet = makeAnalysisSheet();
    // Both sheets get a first home on views that need no service and so have a page in any case.
    // switchView() moves them from there.
    m_pages[vwSpy]->layout()->addWidget(m_findSheets);
    m_pages[vwSummary]->layout()->addWidget(m_analysisSheet);
    // Comes after the even split, so that a stored position replaces it.
    zqUtils::restoreControls(this, UiKey, {"splitter"});

    // The function runs when a report is wanted, so it takes the data and the list of the view in
    // front at that moment.
    m_reports = new zqVaxoCtrls::TjxReportMgr(this, [this] { return NewViewReport(*m_data, basketList().Tree()); });
    const auto projects = named("ProjectsTreeX", new zqVaxoCtrls::TProjectsBox(*this));
    m_idleOnly << projects;
    // Another project would change the data under a run, so the change is refused until the run
    // has ended.
    connect(projects, &zqVaxoCtrls::TProjectsBox::OnChangingProject, this, [this](int, bool &allow) { allow = isIdle(); });
    listen();
    // Comes last, as it runs the first switchView(), which needs the pages, the lists and the
    // timers that listen() has set up.
    SetProject(GetSiteGeneric());
    (hasSearchBox() ? static_cast<QWidget *>(m_searchBox) : list().currentWidget())->setFocus();
}

void TTermhunterForm::makeTabs()
{
    QList<Tab> finding, seo, steps;
    for (const TViewInfo &info : Views) {
        // Without the service the page is left out altogether, and with it the list that a sheet
        // would make for it.
        if (info.NeedsService && !m_online)
            continue;
        // The page starts empty. The controls come with the sheet that switchView() puts into it.
        QWidget *page = m_pages[info.View] = named(info.Page, panel(column({})));
        page->layout()->setContentsMargins(8, 8, 8, 8);
        page->setProperty("helpContext", info.HelpContext);
        (FindsKeywords(info.View) ? finding : info.View == vwPpc ? steps : seo).append({tr(info.Tab), page});
    }
    m_findTabs = named("pgcFindKeywords", secondTabs(finding));
    m_seoTabs = named("pgcAnalyzeVaxo", secondTabs(seo));
    // The PPC page is appended as the third step and exists only with the online service.
    m_steps = named("pgcXMain", tabs(QList<Tab>{{tr("1. Find keywords"), m_findTabs}, {tr("2. Analyze SEO competition"), m_seoTabs}} + steps));
    zqdlgs::addTeachMe(*m_steps, PluginName);
    setLayout(fill(column({m_steps})));

    TOpenViews open;
    core::loadSettings(open, UiKey);
    // A stored view may have no page now, such as vwPomvia without the service; its tab widget
    // then stays on its first tab.
    for (const TView view : {open.Find, open.Seo}) {
        if (const QWidget *page = m_pages.value(view))
            (FindsKeywords(view) ? m_findTabs : m_seoTabs)->setCurrentWidget(page->parentWidget());
    }
    // A stored vwDetails gives index 1, as the inner tab was chosen above. Index 2 exists only
    // with the PPC page; without it QTabWidget ignores the call and the first step stays in front.
    m_steps->setCurrentIndex(FindsKeywords(open.Front) ? 0 : open.Front == vwPpc ? 2 : 1);
    // Connected after the stored tabs are chosen, because switchView() would need sheets that
    // don't exist yet.
    for (QTabWidget *each : {m_steps, m_findTabs, m_seoTabs}) {
        connect(each, &QTabWidget::currentChanged, this, [this] {
            // Has to come before switchView(): m_view is still the view being left, and the box
            // still holds its text.
            RunOrTell(this, [this] { saveSearchBox(); });
            RunOrTell(this, [this] { switchView(); });
        });
    }
}

// Makes an action that is a child of the window, so that follow() can find it by name. The
// condition isn't asked here but in each showState(); whatever a condition depends on must lead to
// such a call when it changes.
QAction *TTermhunterForm::command(const char *name, const QString &text, Action run, TCondition isPossible, const QKeySequence &keys)
{
    const auto action = named(name, new QAction(text, this));
    action->setShortcut(keys);
    // The keys work only while the focus is within a widget that the action was added to. That
    // lets Ctrl+A mean "select all" in one list and "check all" in another.
    action->setShortcutContext(Qt::WidgetWithChildrenShortcut);
    connect(action, &QAction::triggered, this, [this, run = std::move(run)] { RunOrTell(this, run); });
    m_commands.append({action, std::move(isPossible)});
    return action;
}

// Text and tooltip are copied once, so the action's status tip must be set before this call. The
// enabled state is followed through the signal; both start enabled, and the first showState() sets
// them right.
QPushButton *TTermhunterForm::buttonFor(const char *name, QAction *action, QPushButton *made)
{
    made->setText(action->text());
    made->setToolTip(action->statusTip());
    connect(made, &QPushButton::clicked, action, &QAction::trigger);
    connect(action, &QAction::enabledChanged, made, &QWidget::setEnabled);
    return named(name, made);
}

// The commands that a list shares with others must exist by now: m_toBasket for suggestions,
// m_checkAll and m_uncheckAll for analysis, m_refresh for the basket.
TKeywordList *TTermhunterForm::makeList(TKeywordList::TRows rows, const char *name, const char *layout, TView view)
{
    const auto made = new TKeywordList(rows, name, layout ? UiKey + u'\\' + layout : QString(), *m_run, [this](const QString &link) { follow(link); });
    addListCommands(*made, rows, view);
    made->OnCheck = [this](const QList<int> &keywords, bool checked) { RunOrTell(this, [&] { check(keywords, checked); }); };
    // A selection changes which commands are possible and the counts below the lists.
    connect(&made->Tree(), &TTree::OnNodeSelected, this, &TTermhunterForm::showState);
    // QAction::trigger() does nothing while the action is disabled, so a double click during a run
    // is ignored.
    if (rows == TKeywordList::Suggestions)
        connect(&made->Tree(), &TTree::OnNodeDblClick, m_toBasket, &QAction::trigger);
    if (rows == TKeywordList::Analysis)
        made->Tree().setEmptyText(tr("No keyword of this basket is checked."));
    return made;
}

// Fills the context menu for the kind of rows. The commands made here are made anew for each list
// and share their object names between lists, while m_checkAll, m_toBasket and the like are one
// action for all their lists.
void TTermhunterForm::addListCommands(TKeywordList &list, TKeywordList::TRows rows, TView view)
{
    const auto menu = named(rows == TKeywordList::Suggestions ? "TermhunterResultPopupMenu" : "KeyListPopupMenu", new QMenu(&list));
    const auto add = [&](QAction *action) {
        menu->addAction(action);
        list.Tree().addAction(action); // for its keys
    };
    const auto always = [] { return true; };
    // The selection is read when a command runs or a condition is asked, not when the menu is
    // built.
    const auto selected = [&list] { return list.SelectedKeywords(); };
    const auto hasSelection = [&list] { return list.HasSelection(); };
    const auto canChange = [=, this] { return isIdle() && hasSelection(); };

    if (rows == TKeywordList::Analysis) {
        add(m_checkAll);
        add(m_uncheckAll);
    } else {
        // Returns the action for one of the two copy commands. It reads m_data when it runs, so it
        // copies the figures that the lists show then.
        const auto copy = [=, this](bool allColumns) {
            return [=, this] { QApplication::clipboard()->setText(ClipboardText(*m_data, selected(), allColumns)); };
        };
        add(command("acSelectAll", tr("Select all phrases"), [&list] { list.Tree().selectAll(); }, always, Qt::CTRL | Qt::Key_A));
        add(command("acCopyToClipboardAll", tr("Copy all columns to clipboard"), copy(true), hasSelection, Qt::CTRL | Qt::Key_C));
        add(command("acCopyToClipboardPhrases", tr("Copy phrases to clipboard"), copy(false), hasSelection, Qt::CTRL | Qt::Key_K));
    }
    menu->addSeparator();
    if (rows == TKeywordList::Suggestions) {
        // Goes into the menu alone, since the splitter already provides its key.
        menu->addAction(m_toBasket);
        QMenu *engines = named("tbxSEmenu", menu->addMenu(tr("Search this phrase with")));
        // Filled again each time it opens, so it offers the engines known at that moment.
        connect(engines, &QMenu::aboutToShow, this, [this, engines] {
            engines->clear();
            QList<QIcon> pictures;
            // The call also fills pictures, and each engine's ImageIndex refers to that list.
            for (const auto &engine : JXSECmn::GetSEIds(toolRankings, QList<int>{seGoogle, seYahoo}, pictures))
                engines->addAction(pictures.value(engine.ImageIndex), engine.Name, [this, id = engine.Id] { RunOrTell(this, [&] { searchPhraseWith(id); }); });
        });
        // A submenu has no command of its own, so its menu action is registered to be enabled with
        // the others.
        m_commands.append({engines->menuAction(), hasSelection});
    } else {
        // Two submenus that differ only in whether the keywords are moved. They need a second
        // basket as well as a selection.
        for (const bool move : {false, true})
            m_commands.append({menu->addMenu(m_menus->NewTransferMenu(move, view, selected)), [=, this] { return canChange() && m_hasOtherBaskets; }});
        add(command("acDeleteKeyword", tr("Delete"), [=, this] { m_menus->Delete(selected()); }, canChange, Qt::Key_Delete));
    }
    if (rows == TKeywordList::Basket) {
        menu->addSeparator();
        add(command("acAddKeywords", tr("Add keywords to basket"), [this] { m_menus->AddManually(); }, [this] { return isIdle(); }));
        if (m_online)
            add(m_refresh);
    }
    menu->addSeparator();
    const QString topic = rows == TKeywordList::Analysis ? "AnalyzeCompetition" : "FindKeywords";
    add(command("acExplain", tr("Explain these figures"), [topic] { ShowHelpTopic(topic); }, always));
    list.Tree().setNodePopupMenu(menu);
}

// Each sheet has such a button. Both are kept in m_basketButtons, so that refreshView() can write
// the basket's name on them.
QPushButton *TTermhunterForm::makeBasketButton(const char *name)
{
    QPushButton *made = named(name, menuButton({}, m_menus->NewProfileMenu()));
    m_basketButtons << made;
    m_idleOnly << made;
    return made;
}

QPushButton *TTermhunterForm::makeErrorsButton(const char *name)
{
    const auto show = [this] { JXSEDialogs::SEShowErrorsDetail(m_run->QueryJobs(), PluginName); };
    QPushButton *made = named(name, stopButton(tr("Errors during scanning"), show, "ranking/changes/error"));
    made->setToolTip(tr("Errors during analyzing. Press this button for details"));
    return m_errorButtons.emplaceBack(made);
}

NoticeBar *TTermhunterForm::makeRescanNote(const char *name)
{
    NoticeBar *made = named(name, notice(Notice::Information, tr("The scan rules have changed. Run the report again to update its figures."))->closable());
    // Closing the note also takes the view out of m_rulesChanged; otherwise the next showState()
    // would bring the note back. Other views keep theirs.
    connect(made->findChild<QToolButton *>(), &QToolButton::clicked, this, [this] { m_rulesChanged.remove(m_view); });
    return m_rescanNotes.emplaceBack(made);
}

QWidget *TTermhunterForm::makeSuggestionsSheet()
{
    m_searchBox = named("Edit1", new QComboBox);
    m_searchBox->setEditable(true);
    // The entries come from the stored inputs in showSearchBox(), so the box must not add typed
    // text itself on Enter.
    m_searchBox->setInsertPolicy(QComboBox::NoInsert);
    m_searchBox->setCompleter(nullptr);
    m_searchBox->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_searchBox->setAccessibleName(tr("Enter a search keyword or phrase"));
    m_statisticsInfo = named("lbSuggestPomvia",
        text(tr("The list below shows how effectively visitors were brought to your site by your keywords for the last 30 days.")));

    // Serves all finding views: m_view tells the run where to search, and the text counts where
    // the box is shown.
    QAction *request = command("acRequest", tr("Search"), [this] {
        // A pending showSuggestionsOfText() would otherwise come after the start and could reset
        // m_found once the search has set it.
        m_typed.stop();
        start([this] { m_run->Search(m_view, m_searchBox->currentText()); });
        // Fills the box again from the inputs as they stand after the search was started.
        showSearchBox();
    }, [this] { return canSearch(); });
    const QString picture = "main/colored-buttons/search";
    m_search = buttonFor("btnStart", request, mainButton({}, {}, picture));
    m_stopSearch = named("btnStop", stopButton(tr("Stop"), [this] { m_run->Cancel(); }, "main/colored-buttons/stop"));
    // Queued, so the line edit has finished with the key before the search refills and disables
    // the box.
    connect(m_searchBox->lineEdit(), &QLineEdit::returnPressed, request, &QAction::trigger, Qt::QueuedConnection);
    // Each change restarts the timer, so the lookup waits for a pause in typing, while the Search
    // button follows the text at once. showSearchBox() blocks this signal when it fills the box
    // itself.
    connect(m_searchBox, &QComboBox::editTextChanged, this, [this] {
        m_typed.start();
        showState();
    });
    // The box and the text about statistics share the row; switchView() shows one of them.
    QList<LayoutItem> top{grow(m_searchBox), grow(m_statisticsInfo), m_search, m_stopSearch};
    if (m_online) { // its options are all about the service
        const auto menu = named("FindKeywordsMenu", new QMenu);
        menu->addAction(m_options);
        QPushButton *more = named("btnStartCombo", menuButton({}, menu, "main/colored-buttons/configure"));
        more->setToolTip(m_options->text());
        top << more;
    }

    // Has to be made before the lists below, whose menus and double clicks use it.
    m_toBasket = command("acCopySelectedToPivot", tr("Copy phrases to Basket"), [this] { addSelectionToBasket(); },
        [this] { return isIdle() && FindsKeywords(m_view) && list().HasSelection(); }, Qt::Key_F5);
    m_toBasket->setStatusTip(tr("Add selection to Basket (F5)"));
    m_suggestionLists = named("pnlTickerTree", new QStackedWidget);
    // m_pages has a view only if it can be used, so the lists are made for just those.
    for (const TViewInfo &info : Views) {
        if (m_pages.contains(info.View) && FindsKeywords(info.View))
            m_suggestionLists->addWidget(m_lists[info.View] = makeList(TKeywordList::Suggestions, info.Tree, info.Layout, info.View));
    }
    // Starts without text; showPanels() writes and shows it.
    m_spyNote = named("pnSpyFailed", notice(Notice::Warning, {}));
    m_tickerTotal = named("lbTickerTotal", styled("hint_text", new QLabel));
    QPushButton *toBasket = buttonFor("btnCopyToReport", m_toBasket, button({}, {}, "main/navigate/next"));
    // Replaces the text that buttonFor() took from the action, which stays as it is in the menu.
    toBasket->setText(tr("Add selection to Basket"));
    return group({}, {row(top), grow(panel(fill(column({makeRescanNote("pnSuggestionsInfo"), m_spyNote, grow(m_suggestionLists)}, 0)))),
                      row({m_tickerTotal, stretch, makeErrorsButton("btnShowSearchError"), toBasket})});
}

QWidget *TTermhunterForm::makeBasketSheet()
{
    QPushButton *add = named("btnImportFrom", menuButton(tr("Add keywords"), m_menus->NewImportFromMenu(), "main/add"));
    m_idleOnly << add;
    QList<LayoutItem> top{tr("Basket:"), makeBasketButton("ProfileMenuButton")};
    if (m_online) {
        QToolButton *refresh = named("imgRefreshBasket", toolButton({}, {}));
        m_refresh->setIcon(zqStSkins::icon("main/colored-buttons/refresh"));
        refresh->setDefaultAction(m_refresh);
        top << refresh;
    }
    // This one list stands beside the suggestions of all finding views. The view given here
    // reaches only its transfer menus.
    m_basket = named("pnlBasketTree", makeList(TKeywordList::Basket, "BasketTree", "BasketTable", vwSpy));
    m_basketTotal = named("lbBasketTotal", styled("hint_text", new QLabel));
    m_basketTotal->setMinimumHeight(add->sizeHint().height()); // as high as the bar beside it
    return group({}, {row(top << stretch << add), grow(m_basket), row({m_basketTotal, stretch})});
}

QWidget *TTermhunterForm::makeAnalysisSheet()
{
    // A run reads what is checked, so checking and analyzing wait for it to end, and an empty
    // basket offers neither.
    const auto canCheck = [this] { return isIdle() && !m_dat->Keywords().isEmpty(); };
    // These two are made before the lists, as each analysis list puts the same pair into its menu.
    m_checkAll = command("acSelectAnalyzeAll", tr("Check All"), [this] { checkAll(true); }, canCheck, Qt::CTRL | Qt::Key_A);
    m_checkAll->setStatusTip(tr("Check all phrases"));
    m_uncheckAll = command("acDeselectAnalyzeAll", tr("Uncheck All"), [this] { checkAll(false); }, canCheck);
    m_uncheckAll->setStatusTip(tr("Uncheck all phrases"));
    QAction *analyze = command("acAnalyze", tr("Analyze"), [this] { start([this] { m_run->Analyze(m_view); }); }, canCheck);
    analyze->setStatusTip(tr("Press Analyze to get advanced analysis of competition for the selected keywords"));
    m_analyze = buttonFor("btnAnalyze", analyze, mainButton({}, {}, "main/colored-buttons/start"));
    m_stopAnalysis = named("btnAnalyzeStop", stopButton(tr("Stop"), [this] { m_run->Stop(); }, "main/colored-buttons/stop"));

    m_days = named("lbDays", styled("hint_text", new QLabel));
    m_checkedOnly = named("cbShowSelectedOnly", new QCheckBox(tr("Show checked only")));
    m_idleOnly << m_checkedOnly;
    // clicked comes from the user alone, unlike toggled, so the setChecked() in showState()
    // doesn't lead back here.
    connect(m_checkedOnly, &QCheckBox::clicked, this, [this](bool checked) {
        TOptions options = m_dat->Options();
        options.CheckedOnly(m_view) = checked;
        RunOrTell(this, [&] { m_dat->SetOptions(options); });
        // Runs whether or not the options could be stored, and showState() then sets the box to
        // what they really say.
        refreshView();
    });
    m_alert = named("pnAlert",
        notice(Notice::Warning, tr("You have selected more than 30 keywords, the competitor analysis may take some time to complete."))->closable());
    // One flag for all views and baskets: once closed, the warning stays away as long as the
    // window lives.
    connect(m_alert->findChild<QToolButton *>(), &QToolButton::clicked, this, [this] { m_alertClosed = true; });
    m_analysisLists = new QStackedWidget;
    for (const TViewInfo &info : Views) {
        if (m_pages.contains(info.View) && !FindsKeywords(info.View))
            m_analysisLists->addWidget(m_lists[info.View] = makeList(TKeywordList::Analysis, info.Tree, info.Layout, info.View));
    }

    const auto side = [](const QList<LayoutItem> &items) { // equal shares keep the button in the middle
        QWidget *made = panel(fill(row(items)));
        // With their size hints ignored, the two sides share the space evenly however wide their
        // buttons are.
        made->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        return grow(made);
    };
    return group({}, {
        row({tr("Basket:"), makeBasketButton("btnAnalyzeBasket"), m_days, stretch, m_checkedOnly}),
        grow(panel(fill(column({makeRescanNote("pnInfo"), m_alert, grow(m_analysisLists)}, 0)))),
        row({side({buttonFor("btnCheckAll", m_checkAll), buttonFor("btnUncheckAll", m_uncheckAll), stretch}), m_analyze, m_stopAnalysis,
             side({stretch, makeErrorsButton("btnShowAnalyzeError"), buttonFor("btnAnalyzeOptions", m_options)})})});
}

// Connects the timers, the run, the menus and the host's messages to the window. Has to come
// before the first view is shown, as that may start or stop the timers.
void TTermhunterForm::listen()
{
    // Sets up a timer and returns the function that starts it. That function leaves a running
    // timer alone, so a steady stream of changes is still shown: with a delay of 200, changes at
    // 0, 50 and 150 ms appear together at 200 ms.
    const auto delayed = [this](QTimer &timer, int delay, Action show) {
        timer.setSingleShot(true);
        timer.setInterval(delay);
        timer.callOnTimeout(this, [=, this] { RunOrTell(this, show); });
        return [&timer] {
            if (!timer.isActive())
                timer.start();
        };
    };
    // The returned function isn't used here. The search box starts this timer directly and so
    // restarts it: keys at 0, 150 and 300 ms lead to one lookup at 500 ms.
    delayed(m_typed, 200, [this] { showSuggestionsOfText(); });
    m_run->OnRowsChanged = delayed(m_rowsChanged, 200, [this] { refreshView(); });
    // The rows are the same and only their figures are new, so the lists are repainted instead of
    // getting new data. In the analysis views both calls reach the same list.
    m_run->OnCellsChanged = delayed(m_cellsChanged, 100, [this] {
        list().Repaint();
        basketList().Repaint();
        showState();
    });
    m_run->OnProgress = [this](const QString &address) {
        m_reading = address;
        showPanels();
    };
    m_run->OnFailure = [this](const QString &text) {
        // Queued, so the callback returns to the run before the message opens.
        QMetaObject::invokeMethod(this, [=, this] {
            askInFront(this, [=, this] { ShowMessage(this, QMessageBox::Warning, text); });
        }, Qt::QueuedConnection);
    };
    m_run->OnCaptcha = [this](const QByteArray &picture, const auto &answer) {
        askInFront(this, [=, this] {
            // The run may have ended before the question gets its turn, and then nobody waits for
            // the answer.
            if (!isIdle())
                m_captcha = ShowCaptchaDialog(this, picture, answer);
        });
    };
    m_run->OnFinish = [this](const TRunOutcome &outcome) { finished(outcome); };

    m_menus->OnChanged = [this] { refreshView(); };
    // Goes through the action, so its condition holds here too: nothing happens while a run is on
    // or the basket is empty.
    m_menus->OnRefreshWanted = [this] { m_refresh->trigger(); };
    m_menus->OnOwnKeywordsWanted = [this] { RunOrTell(this, [this] { start([this] { m_run->ImportOwnKeywords(); }); }); };

    m_configListener = core::Subscription(ConfigChannel, [this](const auto &, int, const QVariant &) {
        m_highlight = THighlight::Read();
        refreshView();
    });
    m_notifyListener = core::Subscription("notify.services", [this](const auto &, int code, const QVariant &) {
        constexpr int VisitorOfferAnswered = -1976;
        // The answer may mean that the column of visits isn't wanted, so the options are changed
        // before the view is shown again. The codes 1 to 3 only refresh it, which reads the
        // services anew.
        if (code == VisitorOfferAnswered)
            dropUnwantedVisits();
        if (code == VisitorOfferAnswered || (code >= 1 && code <= 3))
            refreshView();
    });
}

void TTermhunterForm::SetProject(const Ref<core::ISiteGeneric> &project)
{
    // On the first call nothing has been shown and no project is open, so there is nothing to
    // save. Later the text is saved while its project is still the open one.
    if (m_data)
        saveSearchBox();
    // Comes before SetSiteGeneric(), so that the window keeps its former site if the project can't
    // be opened.
    m_dat->OpenProject(project->GetId(), project->GetUrl());
    SetSiteGeneric(project);
    // Needs the project's id and options, and comes before the view is built from those options.
    dropUnwantedVisits();
    switchView();
}

// Who has no source of visits, and has declined the offer of one, doesn't want their column.
void TTermhunterForm::dropUnwantedVisits()
{
    const TServices services = TServices::Of(m_dat->ProjectId());
    TOptions options = m_dat->Options();
    // std::exchange() clears Visits in the local copy and returns its old value, so Posicore is
    // asked only while the column is on. If it says no, the copy is dropped and the stored options
    // stay as they were.
    if (services.Online && !services.Pomvia && !services.Analytics && std::exchange(options.Visits, false)
        && platform::exported<decltype(Posicore::VisitorInfoIgnore)>("Posicore", "VisitorInfoIgnore")())
        m_dat->SetOptions(options);
}

// Returns true only when no run is on. With a run it asks the user, cancels and returns false;
// finished() then completes the closing. A further attempt meanwhile gets false without a second
// question.
bool TTermhunterForm::CloseQuery()
{
    if (isIdle() || isClosing())
        return isIdle();
    // No question is asked when the session ends; the run is cancelled straight away.
    if (!core::Host()->sessionEnds()
        && !ShowMessage(this, QMessageBox::Question, windowTitle() + "\n\n" + tr("Are you sure you want to cancel the request?"))) {
        KeepHostOpen();
        return false;
    }
    if (isIdle()) // it has ended meanwhile
        return true;
    // Marked before the cancel, because finished() looks at isClosing(), and the run might end
    // within Cancel().
    closeWhenDone();
    m_run->Cancel();
    return false;
}

void TTermhunterForm::DeStartUp()
{
    // Nothing may refresh the window from here on, so the subscriptions and timers end before
    // anything is saved.
    m_configListener.end();
    m_notifyListener.end();
    for (QTimer *timer : {&m_typed, &m_rowsChanged, &m_cellsChanged})
        timer->stop();
    // The start failed before the first view was shown, so the tabs may not exist and the settings
    // must not be overwritten.
    if (!m_data)
        return;
    core::saveSettings(TOpenViews{viewOf(*m_findTabs), viewOf(*m_seoTabs), m_view}, UiKey);
    zqUtils::saveControls(this, UiKey, {"splitter"});
    saveSearchBox();
}

// Derives the view from the tabs and brings the shared controls to it. m_view is set first, as
// list() and hasSearchBox() depend on it. The box is filled before showSuggestionsOfText(), which
// looks up its text and ends with refreshView().
void TTermhunterForm::switchView()
{
    const int step = m_steps->currentIndex();
    m_view = step == 0 ? viewOf(*m_findTabs) : step == 1 ? viewOf(*m_seoTabs) : vwPpc;
    const bool finds = FindsKeywords(m_view);
    // Adding the sheet to another page's layout also takes it away from the page it was on.
    m_pages[m_view]->layout()->addWidget(finds ? m_findSheets : m_analysisSheet);
    (finds ? m_suggestionLists : m_analysisLists)->setCurrentWidget(&list());
    m_searchBox->setVisible(hasSearchBox());
    m_statisticsInfo->setVisible(!hasSearchBox());
    showSearchBox();
    showSuggestionsOfText();
}

void TTermhunterForm::showSearchBox()
{
    // Filling the box would otherwise count as typing and start the lookup timer.
    const QSignalBlocker blocker(m_searchBox);
    const TSearchInputs &inputs = m_dat->Inputs();
    const bool spies = m_view == vwSpy;
    m_searchBox->clear();
    // The box stays empty in the views that don't show it, so their search key is built with an
    // empty text.
    if (!hasSearchBox())
        return;
    m_searchBox->addItems(spies ? inputs.RecentDomains : inputs.RecentKeywords);
    // Stored domains without a dot, such as "shoes", are left out, and the placeholder shows
    // instead; "shoes.com" is filled in.
    m_searchBox->setEditText(!spies ? inputs.LastKeywords : inputs.LastDomains.contains(u'.') ? inputs.LastDomains : QString());
    m_searchBox->lineEdit()->setPlaceholderText(spies ? tr("Enter domain(s) of your competitor(s) to search for keywords") : tr("Enter your keyword here"));
}

// Stores the text for the view in m_view, which must still be the one it was typed in.
void TTermhunterForm::saveSearchBox()
{
    TSearchInputs inputs = m_dat->Inputs();
    const QString typed = m_searchBox->currentText();
    // The text is put into the copy and compared with what was there, so the inputs are written
    // only if it has changed. Views without the box change nothing.
    if (hasSearchBox() && std::exchange(m_view == vwSpy ? inputs.LastDomains : inputs.LastKeywords, typed) != typed)
        m_dat->SetInputs(inputs);
}

// What an earlier search for this text has found is shown without asking again.
void TTermhunterForm::showSuggestionsOfText()
{
    // Also called directly by switchView(), when a lookup from typing may still be pending.
    m_typed.stop();
    m_found = 1;
    // During a run the suggestions belong to that run and must not be replaced by earlier ones.
    if (FindsKeywords(m_view) && isIdle())
        m_dat->ShowSuggestions(SearchKey(m_view, m_searchBox->currentText(), m_dat->ProjectId()));
    refreshView();
}

// Shows the present state of m_dat in full: data, lists, days, basket names, hint pages and
// commands. Whatever changes keywords, options or the basket ends with this call, unless just
// cells or checks have changed.
void TTermhunterForm::refreshView()
{
    // This call shows the changes that a pending timer was waiting to show.
    m_rowsChanged.stop();
    // The notes about changed rules concern the figures of the former basket.
    if (std::exchange(m_shownBasket, m_dat->Basket().Id) != m_dat->Basket().Id)
        m_rulesChanged.clear();
    // Made anew instead of altered. Both lists of the first step get the same object, so
    // suggestions and basket show one state.
    m_data = std::make_shared<TViewData>(*m_dat, m_view);
    list().Show(m_data, m_highlight);
    if (FindsKeywords(m_view))
        m_basket->Show(m_data, m_highlight);
    showDays();
    m_hasOtherBaskets = m_dat->Baskets().size() > 1;
    for (QPushButton *chooser : std::as_const(m_basketButtons))
        chooser->setText(MenuText(m_dat->Basket().Name));
    showPanels();
    showState();
}

// Figures stay until they are asked for again.
void TTermhunterForm::showDays()
{
    // The finding views don't show this label. A run is still changing the figures, and finished()
    // comes back here through refreshView().
    if (FindsKeywords(m_view) || !isIdle())
        return;
    const QString source = m_view == vwDetails ? tr("Results on %1. ").arg(EngineName(m_data->Engine)) : QString();
    const auto show = [this, source](const std::pair<QDate, QDate> &found, const QString &) {
        const auto &[oldest, newest] = found;
        const auto text = [](QDate day) { return QLocale().toString(day, QLocale::ShortFormat); };
        // Without a valid day the text is just the source. One and the same day gives "Analyzed
        // on" with that day; otherwise the newest day is followed by the oldest.
        const QString days = !newest.isValid() ? QString() : oldest == newest ? tr("Analyzed on %1").arg(text(newest))
                                                                              : tr("Analyzed on %1, oldest figures of %2").arg(text(newest), text(oldest));
        m_days->setText(source + days);
    };
    // What is to be read is taken from m_data here, in the window's thread; the worker doesn't
    // touch m_data, which refreshView() may replace meanwhile.
    m_readingDays = platform::inBackground(this, [read = m_data->Days()](platform::Worker &worker) { return read(worker.stopToken()); }, show);
}

// Returns the name of the hint page for the suggestions, or an empty string when the list itself
// is to be seen.
QString TTermhunterForm::suggestionsHint() const
{
    const bool isEmpty = m_dat->Suggestions().isEmpty();
    // A status listed in pages has its page shown even when the list has suggestions. For other
    // statuses the given page appears only if the list is empty.
    const auto byStatus = [&](const TSourceOptions &source, const char *empty, const QMap<int, QString> &pages) {
        return pages.value(source.Status, isEmpty ? empty : "");
    };
    if (m_view == vwPomvia) {
        if (!m_data->Services.Pomvia)
            return "PomviaNotActive.htm";
        return byStatus(m_data->Options.Pomvia, "Suggestions_from_Pomvia_left_panel_empty.html",
            {{stNotFound, "SuggestionsFromPomvia_NoStatistics.html"}, {stBelowMinimum, "SuggestionsFromPomvia_NoDataToShow.html"}});
    }
    if (m_view == vwAnalytics) {
        if (!m_data->Services.Analytics)
            return "SuggestionsFromGAnalyticsNoAccess.htm";
        return byStatus(m_data->Options.Analytics, "SuggestionsFromGAnalytics_Empty.html",
            {{stNoAccess, "SuggestionsFromGAnalyticsNoAccess.htm"}, {stNotFound, "SuggestionsFromGAnalyticsDomainNotFound.htm"},
             {stBelowMinimum, "SuggestionsFromGAnalytics_NoDataToShow.html"}, {stNoData, "SuggestionsFromGAnalytics_NoStatistics.html"}});
    }
    if (!isEmpty)
        return {};
    if (m_view == vwSuggestions)
        return "Get_suggestions_left_panel_empty.html";
    // An m_found of -1 gives the page ending in WrongURL, 0 the one in NoMeta, and 1 the one in
    // empty.
    return QString("Spy_on_competitors_left_panel_%1.html").arg(m_found < 0 ? "WrongURL" : m_found == 0 ? "NoMeta" : "empty");
}

void TTermhunterForm::showPanels()
{
    const bool isEmpty = m_dat->Keywords().isEmpty();
    if (!FindsKeywords(m_view))
        return list().ShowHintPanel(isEmpty ? "Analyze_competition_empty.html" : "");
    const QString loading = "Get_suggestions_left_panel_loading.html";
    // Texts that take the place of these marks in a hint page. m_reading changes with OnProgress,
    // which calls this method again.
    const QMap<QString, QString> values{{"<%SEARCH_DOMAIN%>", m_dat->ProjectUrl()}, {"<%ADDITIONAL_COMMENTS%>", m_reading}};
    const TRunKind run = m_run->Kind();
    // The loading page stays only until the search has a new list; from then on the rows are shown
    // as they come in.
    list().ShowHintPanel(run == rkSearch && !m_run->HasNewList() ? loading : suggestionsHint(), values);
    m_basket->ShowHintPanel(run == rkRefresh || run == rkOwnKeywords ? loading : isEmpty ? "Find_keywords_Basket_empty.html" : "", values);

    m_spyNote->tell(Notice::Warning, m_found < 0 ? tr("No page could be read. These are the keywords of the last search.")
                                                 : tr("No META keywords were found now. These are the keywords of the last search."));
    // Tells that the rows are older than the last search. When there are none, the hint page gives
    // the reason instead.
    m_spyNote->setVisible(m_view == vwSpy && m_found <= 0 && !m_dat->Suggestions().isEmpty());
}

// Asked in the analysis views too, where the result doesn't matter because the button is out of
// sight. A text of spaces alone isn't enough to search for.
bool TTermhunterForm::canSearch() const
{
    if (hasSearchBox())
        return isIdle() && !m_searchBox->currentText().trimmed().isEmpty();
    return isIdle() && (m_view == vwPomvia ? m_data->Services.Pomvia : m_data->Services.Analytics);
}

void TTermhunterForm::showState()
{
    // The list and search box signals may come while the window is still being built.
    if (!m_data)
        return;
    const bool idle = isIdle(), finds = FindsKeywords(m_view);
    // The keyboard goes from a button to the one that takes its place.
    QAbstractButton *go = finds ? m_search : m_analyze, *stop = finds ? m_stopSearch : m_stopAnalysis;
    // Taken before anything is shown or hidden, since hiding or disabling a focused widget moves
    // the focus. isHidden() is true for Stop only until the first call after a start, so the focus
    // is moved once.
    const bool wasStop = idle && stop->hasFocus(), becomesStop = !idle && stop->isHidden();
    // The buttons of both sheets change together, so the sheet that is out of sight is right when
    // it is brought back.
    for (QAbstractButton *each : {m_stopSearch, m_stopAnalysis})
        each->setVisible(!idle);
    // Done while Stop is visible and the start button not yet hidden, and only if the focus is in
    // this window, so it isn't taken from another one.
    if (becomesStop && isAncestorOf(QApplication::focusWidget()))
        stop->setFocus();
    for (QAbstractButton *each : {m_search, m_analyze})
        each->setVisible(idle);
    for (const auto &[action, isPossible] : std::as_const(m_commands))
        action->setEnabled(isPossible());
    for (QWidget *control : std::as_const(m_idleOnly))
        control->setEnabled(idle);
    // During a run only the current tabs stay enabled, so m_view is still the view that the run
    // was started for when it ends.
    for (const QTabWidget *each : {m_steps, m_findTabs, m_seoTabs}) {
        for (int tab = 0; tab < each->count(); ++tab)
            each->tabBar()->setTabEnabled(tab, idle || tab == each->currentIndex());
    }
    m_searchBox->setEnabled(idle);
    // Waits until here because a button takes the focus only once it is visible and enabled, and
    // the loop over the commands enables it.
    if (wasStop)
        go->setFocus();

    for (QPushButton *errors : std::as_const(m_errorButtons)) {
        errors->setVisible(m_run->HasErrors());
        errors->setEnabled(idle);
    }
    for (NoticeBar *note : std::as_const(m_rescanNotes))
        note->setVisible(m_rulesChanged.contains(m_view));
    const auto &keywords = m_dat->Keywords();
    if (finds) {
        m_tickerTotal->setText(tr("Keywords found: %1. Selected: %2").arg(m_dat->Suggestions().size()).arg(list().SelectedKeywords().size()));
        m_basketTotal->setText(tr("Keywords in current basket: %1. Selected: %2").arg(keywords.size()).arg(m_basket->SelectedKeywords().size()));
    } else {
        constexpr int ManyKeywords = 30;
        const auto isChecked = [this](const TKeyword &keyword) { return m_dat->IsChecked(m_view, keyword.Id); };
        // With 30 checked keywords the warning stays away; with 31 it appears.
        m_alert->setVisible(!m_alertClosed && std::ranges::count_if(keywords, isChecked) > ManyKeywords);
        m_checkedOnly->setChecked(m_dat->Options().CheckedOnly(m_view));
    }
    for (const ReportAction action : {ReportAction::Print, ReportAction::Preview, ReportAction::Export, ReportAction::Mail})
        m_reports->SetEnabled(action, idle && !keywords.isEmpty());
}

// Links of the hint pages: to the host, to the first step, or to a command by its name.
void TTermhunterForm::follow(const QString &link)
{
    // The project's id takes the place of %d, so for project 12 a link ending in "=%d" ends in
    // "=12". Other links name a command's action; they are ignored during a run, and a disabled
    // action ignores the trigger.
    if (link.startsWith(u"action:"))
        FollowHostLink(QString(link).replace("%d", QString::number(m_dat->ProjectId())));
    else if (link == u"pgFindKeywords")
        m_steps->setCurrentIndex(0);
    else if (QAction *action = findChild<QAction *>(link); action && isIdle())
        QMetaObject::invokeMethod(action, &QAction::trigger, Qt::QueuedConnection); // it may replace the page
}

// The way into each run. If run() throws, the lines after it are skipped and the window keeps its
// former state.
void TTermhunterForm::start(const Action &run)
{
    m_dat->SetProjectUrl(GetSiteGeneric()->GetUrl()); // else a site that has moved would be found nowhere
    run();
    m_found = 1;
    m_reading.clear();
    // The kind is known only after run(). A search or an analysis brings figures found with the
    // new rules; a refresh of the basket or an import leaves the note.
    if (m_run->Kind() == rkSearch || m_run->Kind() == rkAnalysis)
        m_rulesChanged.remove(m_view);
    refreshView();
}

void TTermhunterForm::finished(const TRunOutcome &outcome)
{
    delete m_captcha;
    // CloseQuery() has put off the closing until now, and a window about to go needs no refresh or
    // message.
    if (isClosing())
        return workDone();
    // A stopped search tells nothing about what there was to find, so the neutral 1 from start()
    // stays.
    if (outcome.Kind == rkSearch && !outcome.Stopped)
        m_found = outcome.Found;
    refreshView();
    if (outcome.Stopped)
        return;
    if (outcome.Kind == rkOwnKeywords) {
        // Queued like the failure message, so the run's callback has returned before the message
        // opens.
        QMetaObject::invokeMethod(this, [this, found = outcome.Found] {
            askInFront(this, [=, this] { tellOwnKeywords(found); });
        }, Qt::QueuedConnection);
        return;
    }
    if (m_view != vwDetails)
        zqcommon::Noise(PluginName);
    // Reached after a search or a refresh of the basket that wasn't stopped; an import has
    // returned above. The services are those that refreshView() has just read. The function is
    // looked up in Posicore by name, so name and declaration must agree.
    if (const TServices &has = m_data->Services; outcome.Kind != rkAnalysis && has.Online && !has.Pomvia && !has.Analytics)
        platform::exported<decltype(Posicore::VisitorInfo)>("Posicore", "VisitorInfo")(m_dat->ProjectId(), "termhunter");
}

// A positive number is the count of imported keywords, 0 means that the tag had none, and a
// negative number stands for a failed connection.
void TTermhunterForm::tellOwnKeywords(int found)
{
    TellTooLong(this, *m_dat);
    if (found > 0) {
        ShowMessage(this, QMessageBox::Information, tr("%1 keyword(s) imported successfully.").arg(found), tr("Import completed"));
        return;
    }
    const QString why = found ? tr("Connection error. Please check your Internet connection and make sure "
                                   "that your antivirus/firewall software doesn't block Sorvane.")
                              : tr("No keywords found in the META Keywords tag.");
    ShowMessage(this, found ? QMessageBox::Critical : QMessageBox::Warning, tr("Keyword import failed:") + u'\n' + why, tr("Import failed"));
}

void TTermhunterForm::check(const QList<int> &keywords, bool checked)
{
    if (!isIdle())
        return;
    m_dat->SetChecked(m_view, keywords, checked);
    // Unchecked rows leave a list that shows checked ones only. Just these rows are hidden,
    // without building the whole view anew. Checking a keyword needs nothing here, as its row is
    // already visible.
    if (!checked && m_dat->Options().CheckedOnly(m_view)) {
        list().HideRows(keywords);
        showDays();
    }
    showState();
}

void TTermhunterForm::checkAll(bool checked)
{
    m_dat->SetAllChecked(m_view, checked);
    // Here all rows may come or go, so the view is built anew; otherwise the same rows only need
    // their boxes painted again.
    if (m_dat->Options().CheckedOnly(m_view))
        return refreshView();
    list().Tree().repaintCells();
    showState();
}

void TTermhunterForm::editOptions()
{
    if (EditAnalyzeOptions(this, *m_dat, m_view))
        m_rulesChanged += m_view;
    // Needed whatever the answer was, as the dialog for the scan rules stores its changes even if
    // the options themselves are cancelled.
    refreshView();
}

void TTermhunterForm::addSelectionToBasket()
{
    CopyToBasket(*m_dat, *m_data, list().SelectedKeywords());
    refreshView();
}

void TTermhunterForm::searchPhraseWith(int engine)
{
    const QList<int> selected = list().SelectedKeywords();
    // A larger selection isn't refused: after the message, the first MostBrowserWindows phrases
    // are opened.
    if (selected.size() > MostBrowserWindows) {
        ShowMessage(this, QMessageBox::Information, tr("Sorvane does not open more than %1 browser windows to protect your IP from being banned by %2.")
            .arg(MostBrowserWindows).arg(EngineName(engine)));
    }
    for (const int id : selected.mid(0, MostBrowserWindows)) {
        // An id that no longer has a keyword is skipped.
        if (const TKeyword *keyword = m_dat->Find(id))
            OpenInBrowser(ResultPageAddress(engine, keyword->Phrase));
    }
}

} // namespace
} // namespace Termhunter

// extern "C" keeps the name unmangled, so that it can be found by name in the built module.
extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<Termhunter::TTermhunterForm>(helper, context);
}

// Needs no window: the context is ignored and the export works from the helper alone.
extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return Termcore::NewExportExtension(helper);
}
