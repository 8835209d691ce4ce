// The journal's window.
#include "Coreforms/Plugformbase.h"
#include "core/Coreinst.h"
#include "core/Fields.h"
#include "framework/contracts/Report.h"
#include "framework/contracts/ReportHead.h"
#include "journal/Profiles.h"
#include "journal/ReportTree.h"
#include "jxReportTree/Sources.h"
#include "platform/system/Application.h"
#include "platform/threads/Worker.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqSTDateFrame/uMonDate.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoCtrls/uJXReportMgr.h"
#include "zqVaxoNav/BackForward.h"
#include "zqdlgs/frmTeach.h"
#include <QActionGroup>
#include <QApplication>
#include <QClipboard>
#include <QMenu>
#include <QMessageBox>
#include <QScopedValueRollback>

namespace journal {
namespace {

using namespace zqStSkinCtrls;
using Profframe::IProfileItem, zqStSkinTree::TCell, zqStSkinTree::TNode, zqStSkinTree::TTree, zqSTDateFrame::Tfrm_MonDate, zqVaxoNav::TPlace;

constexpr char SettingsKey[] = "Journal\\UI";
constexpr int WM_JOURNALSPLASH = 0x402, WM_JOURNALHIDESPLASH = 0x403; // wParam of the first: its text, a QString

// A report as it was built.
struct TJournalHistoryData : TPlace
{
    TJournalReportInfo info;
    // renewReport() compares this with the report's last day to see whether more work may have
    // come in since.
    QDate built = QDate::currentDate();
    Ref<IProfileItem> profile; // these two only where the report filters
    QAction *task = nullptr;
    zqSTDateFrame::TDateTypePeriod period = zqSTDateFrame::tdDay;
    QString periodText;
    std::shared_ptr<const Rows> rows;
    // A fresh report starts with one default sort; buildReport() replaces it when the type stays
    // the same.
    ReportTree::Sorts sorts{{}};

    // The cast holds because built() is what adds to the history, and it adds a
    // TJournalHistoryData.
    static const TJournalHistoryData &of(const TPlace &place) { return static_cast<const TJournalHistoryData &>(place); }
    QString caption() const override
    {
        // The profile and the task are set together, so testing the one covers both. The tab parts
        // the name from the period.
        return kindOf(info.type).name + (profile ? " - " + profile->Name + " : " + task->iconText() : QString()) + '\t' + periodText;
    }
    bool isSame(const TPlace &place) const override
    {
        const TJournalHistoryData &other = of(place);
        // The rows, the sorting and the day of building don't count, so a report built again from
        // the same choices is the same place. Profiles and tasks are compared as objects, not by
        // name.
        return info.type == other.info.type && profile == other.profile && task == other.task && period == other.period
            && info.first == other.info.first;
    }
};
using Built = TJournalHistoryData;

// The controls hold the user's choices, and buildReport() freezes them in a TJournalHistoryData
// that waits in m_coming while a worker reads the rows. built() then moves it into the history,
// and showReport() shows it. So two reports can matter at once: shown() is the history's current
// one, m_coming the one on its way. Going back in the history, stopping and failing set the
// controls back to the shown report. Changes to the controls made by the program itself must
// happen with m_restoring set, or they would start builds.
class TfmJournal : public Coreforms::TPluginForm
{
public:
    TfmJournal(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &);
    QSize sizeHint() const override { return {1000, 600}; }
    QSize minimumSizeHint() const override { return TPluginForm::minimumSizeHint().expandedTo({660, 400}); }
    void StartUp() override;
    void DeStartUp() override;

private:
    // These are indexes into m_pages and must follow the order in which layOut() adds the widgets.
    enum Page { pgReports, pgWelcome, pgBuildReport, pgNoData };

    void layOut();
    void fillTaskMenu();
    void addNoteCommands();
    void listen();
    void connectProfiles();

    ReportType chosenType() const;
    // Null while the history is empty, so callers test it or run just after a report was added or
    // restored.
    Built *shown() const { return static_cast<Built *>(m_history->Current()); }
    void chooseTask(QAction *task);
    void reportFocused();
    void buildReport();
    void renewReport();
    void built(Rows &&rows, const QString &error);
    void lockControls();
    void endBuild();
    void stop();
    void restoreControls();
    void showReport();
    void updateControls();
    void forgetHistory();
    void noteChanged(const Ref<IJournalNote> &note);
    Ref<IInterface> reportManagerGetReport() const;

    // Declared before m_history, whose initializer already uses it.
    const Ref<IJournalHelper> m_journal = journalHelper();
    const Ref<Profframe::IProfframe> m_profiles = core::manager<Profframe::IProfframeFactory>("Profframe")->CreateFrame();
    TTree *m_navigation = named("QuickNavigation", new TTree);
    Tfrm_MonDate *m_calendar = named("mdCalendar", new Tfrm_MonDate);
    ReportTree *m_tree = named("trReport", new ReportTree);
    zqVaxoNav::TBackForward *m_history = new zqVaxoNav::TBackForward(m_journal->GetIcon("REPORT"));
    QStackedWidget *m_pages = named("stNotebook", new QStackedWidget);
    QLabel *m_title = named("lbReport", styled("bold", new QLabel));
    NoticeBar *m_failure = named("pnFailure", notice(Notice::Error, {}));
    QPushButton *m_refresh = named("btnRefresh", button(tr("Refresh"), [this] { buildReport(); }, "main/reload"));
    QPushButton *m_stop = named("btnStop", stopButton(tr("Stop"), [this] { stop(); }, "main/stop3"));
    QPushButton *m_taskButton = named("btnSelectTask", menuButton({}, new QMenu));
    QMenu *m_otherTasks = nullptr, *m_notesMenu = named("pmNotes", new QMenu(this));
    QAction *m_task = nullptr, *m_allTasks = nullptr;
    zqVaxoCtrls::TjxReportMgr *m_reports = new zqVaxoCtrls::TjxReportMgr(this, [this] { return reportManagerGetReport(); });

    bool m_restoring = true;         // the program sets the controls: nothing is built
    std::shared_ptr<Built> m_coming; // is being built
    QTimer m_patience;               // until a build shows: most are over before anybody could use Stop
    // Set while the controls are locked; updateControls() takes the page and the state of Stop
    // from it.
    std::optional<zqDialogUtils::Closed> m_locked;
    std::optional<zqDialogUtils::Splash> m_splash;
    std::vector<core::Subscription> m_listeners;
    // The last member, so it is destroyed before those its callback uses.
    std::unique_ptr<platform::Worker> m_builder;
};

TfmJournal::TfmJournal(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &) : TPluginForm(helper, {})
{
    setProperty("helpContext", 15001);
    m_navigation->setColumns({{.caption = tr("Reports"), .stretch = true}});
    m_navigation->setAccessibleName(tr("Reports"));
    m_navigation->setHeaderHidden(true);
    m_navigation->setRootIsDecorated(false);
    for (const ReportKind &kind : reportKinds())
        m_navigation->add({TCell{.text = kind.name, .pictures = {m_journal->GetIcon("REPORT")}, .toolTip = kind.description}}, kind.id);
    m_calendar->SetMinDate(QDate(2000, 12, 31));
    m_calendar->EndToday();
    layOut();
    fillTaskMenu();
    addNoteCommands();
    connectProfiles();

    // Moving through the list just adjusts the controls at once; building is left to the timed
    // signal below.
    connect(m_navigation, &TTree::OnNodeFocus, this, [this] { reportFocused(); });
    connect(m_navigation, &TTree::OnNodeTimedFocus, this, [this] {
        // Compared with the report on its way, if there is one, so that focusing the same type
        // again doesn't start its build anew. This also covers the focus that restoreControls()
        // sets.
        const Built *latest = m_coming ? m_coming.get() : shown();
        if (!latest || latest->info.type != chosenType())
            buildReport();
    });
    connect(m_calendar, &Tfrm_MonDate::DateChange, this, [this] { buildReport(); });
    connect(this, &TPluginForm::OnPluginFormActivate, this, &TfmJournal::renewReport);
    m_history->Limit = 15;
    // The sorting lives in the tree while a report is shown, so it has to be saved before another
    // place takes over.
    m_history->OnSaveState = [this](TPlace &) { shown()->sorts = m_tree->Items().sorts(); };
    m_history->OnRestore = [this](TPlace &) {
        // First of all, else a build still running would later replace the report just gone back
        // to.
        endBuild();
        m_failure->hide();
        restoreControls();
        showReport();
        // Last, because it looks at the report now shown and may build it again if its period
        // wasn't over.
        renewReport();
    };
    m_patience.setSingleShot(true);
    m_patience.setInterval(150);
    connect(&m_patience, &QTimer::timeout, this, &TfmJournal::lockControls);
    listen();
}

void TfmJournal::listen()
{
    // An empty result leaves a message to others; 0 marks it as handled.
    platform::handleMessages(this, [this](const platform::Message &message) -> std::optional<qintptr> {
        if (message.id == WM_JOURNALHIDESPLASH)
            m_splash.reset();
        else if (message.id != WM_JOURNALSPLASH)
            return {};
        else if (!m_splash && message.wParam)
            m_splash.emplace(*reinterpret_cast<const QString *>(message.wParam), this);
        return 0;
    });
    m_listeners.emplace_back(NotesChannel, [this](const auto &sender, int code, const QVariant &) {
        if (code == NoteChanged)
            noteChanged(query<IJournalNote>(sender));
    });
    m_listeners.emplace_back("projects::overpatched", [this](const auto &, int, const QVariant &) {
        // In this order, since clearing the history first would lose the sorting. The new build
        // survives forgetHistory(), which doesn't touch m_coming.
        buildReport(); // takes over the sorting
        forgetHistory();
    });
}

void TfmJournal::layOut()
{
    m_pages->addWidget(m_tree);
    // The tree is page 0; these three follow as pgWelcome, pgBuildReport and pgNoData.
    for (const char *name : {"_startpage.html", "_buildingreport.html", "_nodata.html"}) {
        auto *page = new zqHtmlPreview::HtmlView;
        m_pages->addWidget(page);
        page->LoadFromFile(platform::programFile(QString("Templates/Journal/") + name));
    }
    m_tree->setFrameShape(QFrame::NoFrame);
    m_failure->hide();
    m_refresh->setShortcut(Qt::Key_F5);
    m_stop->setShortcut(Qt::Key_Escape);
    m_title->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred); // in a narrow window the list tells it
    m_taskButton->setMinimumWidth(110);
    m_profiles->GetControl()->setMinimumWidth(110);
    QGroupBox *reports = group(tr("Reports"), {grow(m_navigation), column({m_calendar, row({grow(m_refresh), m_stop})})});
    reports->setFixedWidth(300);
    QLayout *top = row({m_history, space(4), grow(m_title), m_profiles->GetControl(), m_taskButton, space(4),
                        zqdlgs::teachMeLink("Journal")});
    setLayout(row({reports, grow(column({m_failure, grow(group({}, {top, grow(m_pages)}))}))}));
}

void TfmJournal::fillTaskMenu()
{
    QMenu *menu = m_taskButton->menu();
    auto *tasks = new QActionGroup(this);
    const auto add = [&](QMenu *to, const QString &name) {
        const QString caption = name.isEmpty() ? tr("All Tasks") : m_journal->CaptionByPluginName(name);
        // A doubled ampersand shows as one in a menu, where a single one would mark a shortcut
        // letter. The icon text below keeps the plain caption for titles and exports.
        QAction *task = tasks->addAction(to->addAction(m_journal->GetIcon(name.isEmpty() ? "JOURNAL" : name), QString(caption).replace('&', "&&")));
        task->setIconText(caption);
        // The empty name of All Tasks goes unchanged into the report's info, where it means no
        // filter by tool.
        task->setData(name);
        task->setCheckable(true);
        return task;
    };
    const QStringList tracked = m_journal->GetPluginNames(IJournalHelper::Tracked);
    for (const QString &name : tracked)
        add(menu, name);
    menu->addSeparator();
    m_otherTasks = menu->addMenu(tr("Other Tasks"));
    for (const QString &name : m_journal->GetPluginNames(IJournalHelper::WithNotes)) {
        // Tools that have notes but no tracked time make sense in the notes report alone, so they
        // get a submenu that the other reports hide.
        if (!tracked.contains(name))
            add(m_otherTasks, name);
    }
    // Lets the submenu's own entry carry a check mark when the chosen task is inside it.
    m_otherTasks->menuAction()->setCheckable(true);
    m_otherTasks->setEnabled(!m_otherTasks->isEmpty());
    menu->addSeparator();
    // After the submenu exists, because chooseTask() looks into it. From here on m_task is set.
    chooseTask(m_allTasks = add(menu, {}));
    // Sent when the user picks an entry, not by setChecked(), so restoring a task doesn't start a
    // build.
    connect(tasks, &QActionGroup::triggered, this, [this](QAction *task) {
        chooseTask(task);
        buildReport();
    });
}

void TfmJournal::addNoteCommands()
{
    const auto add = [this](const char *name, const QString &text, const char *picture, const QKeySequence &keys, auto work) {
        QAction *command = named(name, m_notesMenu->addAction(zqStSkins::icon(picture), text, keys, this, [this, work] {
            // The note is looked up when the command runs, and held until the work is done even if
            // its node is removed meanwhile.
            if (const auto note = m_tree->focusedNote())
                work(*note);
        }));
        // The keys work while the tree itself has the focus, so Delete and Copy keep their usual
        // meaning in other controls. For this the command must also be among the tree's actions.
        command->setShortcutContext(Qt::WidgetShortcut);
        m_tree->addAction(command);
        return command;
    };
    QAction *edit = add("acNoteEdit", tr("Open/Edit note"), "plugin/Journal/JOURNAL_NOTE_ICON", Qt::Key_F2, [](IJournalNote &note) { note.Edit(); });
    add("acNoteDelete", tr("Delete note"), "main/edit/delete", Qt::Key_Delete, [this](IJournalNote &note) {
        if (QMessageBox::question(this, tr("Confirm"), tr("Do you want to delete the selected note(s)?"), QMessageBox::Ok | QMessageBox::Cancel,
                                  QMessageBox::Cancel) == QMessageBox::Ok)
            note.Delete();
    });
    m_notesMenu->addSeparator();
    add("acCopyToClipBoard", tr("Copy note to Clipboard"), "editor/copy", QKeySequence::Copy,
        [](IJournalNote &note) { QApplication::clipboard()->setText(note.GetText()); });
    // Going through the action means that a double click does nothing in reports for which
    // showReport() disabled it.
    connect(m_tree, &TTree::OnNodeDblClick, edit, &QAction::trigger);
}

void TfmJournal::connectProfiles()
{
    m_profiles->Settings.DefCaption = tr("Profiles");
    for (const auto &[use, header] : {std::pair{"create", tr("Create new profile")}, {"rename", tr("Rename profile")}, {"saveas", tr("Save profile")}}) {
        // Gives keys such as \\data\create\caption, one set of texts for each of the three
        // dialogs.
        const QString key = QString(R"(\\data\%1\)").arg(use);
        m_profiles->Params.insert({{key + "caption", tr("Profile")}, {key + "header", header}, {key + "info", ""}, {key + "helpcontext", 15001}});
    }
    const auto giveId = [](IProfileItem &profile) { profile.Id = QString::number(nextId("GEN_PROFILE_ID")); };
    m_profiles->Events = {
        .OnChangeProfile = [this] { buildReport(); },
        .OnEditProfile = [this](IProfileItem &profile) {
            const bool saved = EditProfile(profile, this);
            // A change to another profile doesn't concern the report on screen.
            if (saved && profile.Id == m_profiles->GetActiveId())
                buildReport();
            return saved;
        },
        .OnCreateProfile = giveId,
        .OnRenameProfile = SaveProfile,
        .OnSaveProfileAs = [giveId](IProfileItem &profile) {
            // The new id comes first, so the copy is saved beside the profile it was made from and
            // not over it.
            giveId(profile);
            SaveProfile(profile);
        },
        .OnDeleteProfile = [this](IProfileItem &profile) {
            DeleteProfile(profile);
            // The running build may be for the profile that goes.
            endBuild();
            const auto usesIt = [&](const auto &place) { return Built::of(*place).profile.get() == &profile; };
            // Kept reports point to their profile, and restoring one would try to make the deleted
            // profile active. The history is also dropped when the list counts just this one.
            if (m_profiles->ProfileCount() == 1 || std::ranges::any_of(m_history->Places(), usesIt))
                forgetHistory();
        }};
}

void TfmJournal::StartUp()
{
    const QVariantMap settings = core::readValues(SettingsKey);
    // m_restoring is still true, so setting up the period, the profile and the report starts no
    // builds; a single one follows at the end.
    m_calendar->setProperty("TypePeriod", settings.value("mdCalendar.TypePeriod").toInt());
    LoadProfiles(*m_profiles);
    // Needs the loaded profiles to find the saved one; -1 stands for none saved.
    m_profiles->Initialize(settings.value("ActiveProfile", -1).toString());
    m_navigation->SetNodeFocused(m_navigation->Root()->children().front());
    m_restoring = false;
    buildReport();
    (m_coming ? static_cast<QWidget *>(m_navigation) : m_profiles->GetControl())->setFocus();
}

void TfmJournal::DeStartUp()
{
    // New builds are barred first, then the notices that could ask for one are ended, and then the
    // running one. Only after that are the settings written.
    m_restoring = true;
    m_listeners.clear();
    endBuild();
    m_builder = {};
    core::writeValues(SettingsKey, {{"ActiveProfile", m_profiles->ProfileCount() ? m_profiles->GetActiveId().toInt() : -1},
                                    {"mdCalendar.TypePeriod", int(m_calendar->GetTypePeriod())}});
}

ReportType TfmJournal::chosenType() const
{
    const TNode *node = m_navigation->GetNodeFocused();
    // The constructor stored the kind's id as the node's data.
    return node ? ReportType(node->data) : ProjectsOverview;
}

void TfmJournal::chooseTask(QAction *task)
{
    // Sets the task and its looks without building; a caller that wants a new report calls
    // buildReport() itself.
    m_task = task;
    task->setChecked(true);
    m_otherTasks->menuAction()->setChecked(m_otherTasks->actions().contains(task));
    m_taskButton->setText(task->text());
    m_taskButton->setIcon(task->icon());
}

void TfmJournal::reportFocused()
{
    // The submenu is hidden outside the notes report, so a task chosen there would go on filtering
    // without being offered.
    if (chosenType() != Notes && m_otherTasks->actions().contains(m_task))
        chooseTask(m_allTasks);
    updateControls();
}

// A build that still runs gives way to the new one.
void TfmJournal::buildReport()
{
    if (m_restoring)
        return;
    m_failure->hide();
    // Empties m_coming before the worker is let go, so nothing of the old build is taken for the
    // new one.
    endBuild();
    m_builder = {};
    // Without a profile even the reports that don't filter aren't built, and updateControls()
    // shows the welcome page.
    if (const auto profile = m_profiles->GetActiveProfile()) {
        // Kept in the report on screen, for going back to it and for the new one below.
        if (shown())
            shown()->sorts = m_tree->Items().sorts();
        const auto report = std::make_shared<Built>();
        // The calendar's end is the day after the period: a week from the 5th has the 12th as its
        // end, and its last day is the 11th.
        report->info = {chosenType(), m_calendar->DateStart(), m_calendar->DateEnd().addDays(-1)};
        report->period = m_calendar->GetTypePeriod();
        report->periodText = m_calendar->Text();
        // For the other reports the profile stays null, which the caption, the history and the
        // exports take as not filtered.
        if (kindOf(chosenType()).filters) {
            report->profile = profile;
            report->task = m_task;
            report->info.projects = projectsOf(*profile);
            report->info.plugin = m_task->data().toString();
        }
        // Sorts hold column numbers, which mean the same columns only within one type.
        if (shown() && shown()->info.type == report->info.type)
            report->sorts = shown()->sorts;
        // prepareReport() runs here, before the worker starts; the worker gets its result and the
        // stop token.
        m_builder = platform::inBackground(this, [read = prepareReport(report->info)](platform::Worker &worker) { return read(worker.stopToken()); },
                                    [this](Rows &&rows, const QString &error) { built(std::move(rows), error); });
        // Set after the worker is started, so an exception from prepareReport() leaves no build
        // marked as running.
        m_coming = report;
        m_patience.start();
    }
    updateControls();
}

// Else Friday's bill for this week would have the hours of Monday, when the window was opened. New notes tell of themselves.
void TfmJournal::renewReport()
{
    // A week ending on Sunday the 11th and built on Friday the 9th is built again; built on Monday
    // the 12th, it stays, as its period is over.
    if (!m_coming && shown() && shown()->info.type != Notes && shown()->info.last >= shown()->built)
        buildReport();
}

void TfmJournal::built(Rows &&rows, const QString &error)
{
    if (!error.isEmpty()) {
        m_failure->tell(Notice::Error, tr("The report could not be built: %1").arg(plain(error)));
        // The message is already up, so stop() doesn't put its own in its place.
        return stop();
    }
    // Holds the report, because endBuild() empties m_coming. It must be in the history before
    // showReport(), which shows the current place.
    const auto report = m_coming;
    report->rows = std::make_shared<const Rows>(std::move(rows));
    endBuild();
    m_history->Add(report);
    showReport();
}

void TfmJournal::lockControls()
{
    // Called by m_patience, so a build of under 150 ms leaves the controls alone. updateControls()
    // then enables Stop, which couldn't take the focus before that.
    m_locked.emplace(QList<QWidget *>{m_navigation, m_calendar, m_refresh, m_history, m_taskButton, m_profiles->GetControl(), m_tree});
    updateControls();
    passFocus(m_stop);
}

// What it may still deliver is dropped.
void TfmJournal::endBuild()
{
    // Can be called with no build running: each step then changes nothing.
    m_coming.reset();
    if (m_builder)
        m_builder->stop();
    // Else the timer could still lock the controls for a build that is over.
    m_patience.stop();
    if (m_locked)
        m_pages->setCurrentIndex(pgReports); // the keyboard may return there
    m_locked.reset();
}

void TfmJournal::stop()
{
    endBuild();
    // Going back to the shown report's choices keeps the controls and the tree in agreement. With
    // no report yet there is nothing to go back to, and a notice tells how to get one.
    if (shown())
        restoreControls();
    else if (m_failure->isHidden())
        m_failure->tell(Notice::Information, tr("The report was stopped. Click Refresh to build it."));
    updateControls();
}

// Sets them back to what the shown report was built with.
void TfmJournal::restoreControls()
{
    // Setting the controls sends the same signals as a user's change; this keeps buildReport()
    // from acting on them and puts the former value back at the end.
    const QScopedValueRollback restoring(m_restoring, true);
    const Built &report = *shown();
    // The nodes were added in the order of reportKinds(), so type - 1 is the position.
    m_navigation->SetNodeFocused(m_navigation->Root()->children()[report.info.type - 1]);
    m_calendar->SetTypePeriod(report.period);
    m_calendar->SetDateStart(report.info.first);
    // Reports that don't filter have neither, and leave the present profile and task as they are.
    if (report.profile) {
        m_profiles->SetActiveId(report.profile->Id);
        chooseTask(report.task);
    }
}

void TfmJournal::showReport()
{
    const Built &report = *shown();
    m_tree->showRows(report.info.type, report.rows, report.sorts);
    m_tree->setNodePopupMenu(report.info.type == Notes ? m_notesMenu : nullptr);
    // The commands are also the tree's own actions, so hiding the menu alone would leave their
    // keys working.
    for (QAction *command : m_notesMenu->actions())
        command->setEnabled(report.info.type == Notes);
    updateControls();
}

void TfmJournal::updateControls()
{
    const bool hasProfile = bool(m_profiles->GetActiveProfile()), filters = kindOf(chosenType()).filters;
    const bool isEmpty = shown() && m_tree->Root()->children().empty();
    // The first that applies wins: no profile, then a locked build, then an empty report. A build
    // that hasn't locked the controls yet leaves the old report in view.
    const Page page = !hasProfile ? pgWelcome : m_locked ? pgBuildReport : isEmpty ? pgNoData : pgReports;
    m_pages->setCurrentIndex(page);
    m_title->setText(hasProfile ? kindOf(chosenType()).name : QString());
    setAccessibleDescription(m_coming ? tr("Building the report…") : QString());
    m_stop->setEnabled(bool(m_locked));
    // While locked, the controls must stay disabled; their states are set once the lock is gone.
    if (!m_locked) {
        m_navigation->setEnabled(hasProfile);
        m_calendar->setEnabled(hasProfile);
        m_refresh->setEnabled(hasProfile);
        m_taskButton->setEnabled(hasProfile && filters);
        // Stays usable without a profile, as the first one has to be created there.
        m_profiles->GetControl()->setEnabled(!hasProfile || filters);
    }
    m_otherTasks->menuAction()->setVisible(chosenType() == Notes);
    using enum zqVaxoCtrls::ReportAction;
    // What is printed or sent is the tree, so it must be the page in view and hold a report.
    for (const auto action : {Print, Preview, Export, Mail})
        m_reports->SetEnabled(action, page == pgReports && shown());
}

void TfmJournal::forgetHistory()
{
    m_history->Clear();
    // The nodes go with the history, so the tree doesn't show a report that shown() no longer
    // knows.
    m_tree->Clear();
    updateControls();
}

void TfmJournal::noteChanged(const Ref<IJournalNote> &note)
{
    // Other notes reports in the history may hold the note as it was.
    m_history->RemoveIf([](const TPlace &place) { return Built::of(place).info.type == Notes; });
    const bool isFocused = note == m_tree->focusedNote();
    // The id -1 marks a deleted note, as in ReportTree::showRows().
    if (isFocused && note->GetNoteId() == -1)
        m_tree->GetNodeFocused()->remove(); // at once: the next command may come before a new report does
    else if (isFocused)
        m_tree->repaintCells();
    // For the focused note the change to the tree is enough, unless a build is running that may
    // have read the note earlier. Otherwise the notes report is built again, and other types need
    // nothing.
    if (!isFocused || m_coming) {
        if (chosenType() == Notes)
            buildReport();
        return;
    }
    // Removing the last note brings up the page for an empty report.
    updateControls();
}

Ref<IInterface> TfmJournal::reportManagerGetReport() const
{
    const auto engine = core::manager<jxReport::IreportManager>("jxReport");
    const auto source = engine ? engine->DataSource<jxReportTree::IreportDataSourceTree>() : nullptr;
    // Gives an empty result when the report engine or its tree source isn't there, or no report is
    // shown.
    if (!source || !shown())
        return {};
    const auto report = engine->CreateReport("tree");
    // The source is given the tree before it fills the data, so the output is made from the tree
    // on screen.
    source->SetTree(*m_tree);
    source->Fill(report->GetData());
    const auto values = report->GetData()->Params();
    values->SetValue("report::description", kindOf(shown()->info.type).description);
    values->SetValue("report::fullname", kindOf(shown()->info.type).name);
    // Under this name the mail dialog remembers receivers: those of a client's profile aren't offered another's work.
    values->SetValue("report::plugin", GetPluginHelper()->Info().name + (shown()->profile ? shown()->profile->Id : QString()));
    values->SetValue("period::text", shown()->periodText);
    // Only filtered reports name a profile and a task; the two are set together.
    if (shown()->profile) {
        jxReport::AddFact(*values, "Profile:", shown()->profile->Name);
        jxReport::AddFact(*values, "Task:", shown()->task->iconText());
    }
    return report;
}

} // namespace
} // namespace journal

// C linkage keeps the name unmangled, so the plugin's entry can be looked up by it.
extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<journal::TfmJournal>(helper, context);
}
