/*
 * Shows a modal dialog with four pages that edits a profile in place. Projects, reports and report
 * options go into the profile as soon as they are changed, while the schedule and the check boxes
 * are written only on accept; a cancel undoes nothing, so a caller who wants the former state back
 * has to pass a copy. The trees know reports by index: the offered ones in the catalogue, the
 * other two in the profile's list. As additions and removals shift the latter, showReports()
 * rebuilds all three trees after each. Accepting checks the whole, decides whether the scheduler's
 * jobs must be made anew, and then calls Store.
 */
#include "dashboard/ProfileDialog.h"
#include "Timetabstub/RecurrenceEditor.h"
#include "Timetabstub/Schedulerutils.h"
#include "dashboard/BlockData.h"
#include "dashboard/Catalogue.h"
#include "dashboard/Task.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkins/Pictures.h"
#include "zqVaxoNav/SitesTree.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include <QMessageBox>

namespace dashboard {

using namespace zqStSkinCtrls;
using zqStSkinTree::TCell, zqStSkinTree::TNode, zqStSkinTree::TTree;

namespace {

// Reports below their groups; each is known by its index in the caller's list.
class TReportTree : public TTree
{
public:
    // A group's node has -1 as its data, a report's node its index; the rest of the dialog tells
    // them apart by data >= 0.
    explicit TReportTree(bool withCustomNames)
    {
        std::vector<zqStSkinTree::TColumn> columns{{.caption = tr("Sorvane tool / Report"), .stretch = true, .sortable = false}};
        if (withCustomNames)
            columns.push_back({.caption = tr("Custom name"), .width = 110, .sortable = false});
        setColumns(columns);
    }

    void Reset()
    {
        // The map points to nodes that Clear() removes, so both have to be emptied together.
        m_groups.clear();
        Clear();
    }
    TNode *Add(const TReportPlace &place, qsizetype index, const QString &customName = {})
    {
        TNode *parent = Root();
        for (const TNamed &group : place.Groups) {
            // The reference writes a new group straight into the map, so that the next report of
            // that group finds it. The key is the id alone, without the parent, so group ids have
            // to differ across the entire tree.
            TNode *&node = m_groups[group.Id];
            if (!node)
                node = parent->add({TCell{.text = group.Name, .pictures = {zqStSkins::icon("main/folders/2state/folder")}}}, -1);
            parent = node;
        }
        return parent->add({TCell{.text = place.Report.Name, .pictures = {zqStSkins::icon("main/mimetypes/file3")}}, customName}, index);
    }
    void Show(const QList<TReportProfile> &reports)
    {
        Reset();
        for (qsizetype i = 0; i < reports.size(); ++i)
            Add(reports[i].Place(), i, reports[i].CustomName());
        expandAll();
    }
    // Selecting a group with the reports 3 and 4 together with report 4 itself gives 3 and 4 once
    // each. Without that, adding would put a report in twice and removing would free its node
    // twice.
    QList<qsizetype> Selected() const // with all in the selected groups, each once
    {
        QList<qsizetype> indexes;
        for (const TNode *node : getSelected())
            collect(*node, indexes);
        return indexes;
    }

private:
    static void collect(const TNode &node, QList<qsizetype> &indexes)
    {
        if (node.data >= 0 && !indexes.contains(node.data))
            indexes += node.data;
        for (const TNode *child : node.shown())
            collect(*child, indexes);
    }

    QHash<QString, TNode *> m_groups;
};

// The time of day is the scheduler's usual one at the moment when the retrieval is switched on.
Timetabstub::Schedule scheduleOf(const TDashboardProfile &profile)
{
    Timetabstub::Schedule schedule = profile.GetSchedule();
    // A profile that has no start yet begins today.
    if (schedule.activeStart.isNull())
        schedule.activeStart.date = QDate::currentDate();
    // A periodic profile keeps the time that it has stored.
    if (!profile.IsPeriodic())
        schedule.activeStart.time = QTime::fromMSecsSinceStartOfDay(Timetabstub::SchedulerConfig::read().start_at);
    return schedule;
}

class TdlgDashBoard : public zqdlgs::TdlgSimple3
{
public:
    TdlgDashBoard(TDashboardProfile &profile, const QString &name);
    // Has to be set before the dialog runs, since accept() calls it without a check.
    std::function<void()> Store;

private:
    // In the order of the tabs, because the values serve as page indexes and as offsets of the
    // help contexts, from 16001 for Projects to 16004 for Scheduling.
    enum Page { Projects, Reports, Options, Scheduling };
    QLayout *projectsPage();
    QLayout *reportsPage();
    QLayout *optionsPage();
    QLayout *schedulingPage();
    void takeProjects();
    void showReports();
    void addReports(const QList<qsizetype> &indexes);
    void removeReports(const QList<qsizetype> &indexes);
    void showOptions(const TNode *node);
    QWidget *optionEditors(const TReportProfile &report) const;
    bool refuse(const QString &why, Page page);
    bool isComplete();
    void accept() override;
    void reject() override
    {
        // Compared with the lists taken at the opening. The question is asked only when they
        // differ.
        const bool isChanged = m_profile.SiteIds() != m_formerProjects || m_profile.Reports() != m_formerReports;
        if (!isChanged || zqdlgs::MayLose(this, tr("Confirmation"), tr("Do you want to cancel %1?").arg(tr("your changes"))))
            TdlgSimple3::reject();
    }

    // Stands first because the members below are initialized from it in the order of declaration;
    // m_projects in turn needs m_formerProjects.
    TDashboardProfile &m_profile;
    const QList<TReportPlace> m_catalogue = Catalogue();
    const QList<int> m_formerProjects = m_profile.SiteIds();
    const QList<TReportProfile> m_formerReports = m_profile.Reports();
    // The check boxes are bound to these by editor(), and accept() writes them to the profile.
    bool m_isPeriodic = m_profile.IsPeriodic(), m_checkedOnly = false, m_unusedOnly = true;
    Timetabstub::Schedule m_formerSchedule;

    QTabWidget *m_pages;
    zqVaxoNav::TSitesTree *m_projects = named("TreeProjects", new zqVaxoNav::TSitesTree(m_formerProjects));
    TReportTree *m_offered = named("TreeReport", new TReportTree(false));
    TReportTree *m_added = named("TreeReportDashBoard", new TReportTree(true));
    TReportTree *m_configured = named("TreeRepOptions", new TReportTree(true));
    QLineEdit *m_customName = named("txtCustomName", new QLineEdit);
    QScrollArea *m_options = named("ScrollReportOptions", new QScrollArea);
    Timetabstub::RecurrenceEditor *m_schedule;
};

TdlgDashBoard::TdlgDashBoard(TDashboardProfile &profile, const QString &name)
    : TdlgSimple3(tr("Set up a profile to work with Sorvane Dashboard"), tr("Configure reports and settings to feed data into Dashboard"), 16000),
      m_profile(profile)
{
    setWindowTitle(tr("Profile Manager"));
    const auto params = profile.GetParams();
    // Both are read before the pages are made, as their check boxes start with these values. A new
    // profile has neither: the first then is off, while the second is on, because an empty text is
    // not "0".
    m_checkedOnly = params->GetValue("checkbox::CheckedOnly").toInt();
    m_unusedOnly = params->GetValue("checkbox::NotUseDashBoard").toString() != u"0";
    m_pages = named("pages", tabs({{tr("Manage projects"), projectsPage()}, {tr("Manage reports"), reportsPage()},
                                   {tr("Configure reports"), optionsPage()}, {tr("Report scheduling"), schedulingPage()}}));
    for (int page = Projects; page <= Scheduling; ++page)
        m_pages->widget(page)->setProperty("helpContext", 16001 + page);
    connect(m_pages, &QTabWidget::currentChanged, this, [this](int page) {
        if (page == Options) // the projects may be others now
            showOptions(m_configured->GetNodeFocused());
    });
    const auto title = named("lblProfile", new QLabel(tr("Profile: ") + name));
    title->setTextFormat(Qt::PlainText);
    setContent(m_pages, {title});
    // Needs the finished pages, whose buttons it sets by sending the selection signals.
    showReports();
    resize(920, 620);
    m_projects->setFocus();
}

QLayout *TdlgDashBoard::projectsPage()
{
    m_projects->Limit = MostProjects;
    // The text spells out the number in MostProjects, so the two have to be changed together.
    m_projects->OnRefused = [this] { refuse(tr("Cannot add more than 10 projects to the Dashboard profile."), Projects); };
    m_projects->ShowCheckedOnly(m_checkedOnly);
    connect(m_projects, &TTree::OnNodeCheck, this, [this] { takeProjects(); });
    QCheckBox *const filter = named("cbCheckedOnly", editor(m_checkedOnly, tr("Show checked only")));
    connect(filter, &QCheckBox::toggled, m_projects, &zqVaxoNav::TSitesTree::ShowCheckedOnly);
    return column({tr("Select projects to be presented as report blocks in Dashboard under the current profile:"), grow(m_projects), filter});
}

void TdlgDashBoard::takeProjects()
{
    // Only the differences are applied. Removing and adding all projects again would be simpler
    // but would delete their options in each report, which RemoveSite() takes away. For the same
    // reason a project that is unchecked and checked again starts with fresh options.
    const QList<int> checked = m_projects->Checked(), before = m_profile.SiteIds();
    for (const int project : before) {
        if (!checked.contains(project))
            m_profile.RemoveSite(project);
    }
    for (const int project : checked) {
        if (!before.contains(project))
            m_profile.AddSite(project);
    }
}

QLayout *TdlgDashBoard::reportsPage()
{
    QPushButton *const add = named("btnAdd", zqStSkinCtrls::button(tr("Add to Dashboard >"), [this] { addReports(m_offered->Selected()); }));
    QPushButton *const remove = named("btnRemove", zqStSkinCtrls::button(tr("< Remove from Dashboard"), [this] { removeReports(m_added->Selected()); }));
    // Both sides work alike: a selection enables the button, and a double click on a report
    // presses it. A group has no index and does not react to the double click.
    for (const auto &[tree, act] : {std::pair{m_offered, add}, {m_added, remove}}) {
        tree->setSelectionMode(QAbstractItemView::ExtendedSelection);
        act->setEnabled(false);
        connect(tree, &TTree::OnNodeSelected, act, [tree = tree, act = act] { act->setEnabled(!tree->getSelected().empty()); });
        // Queued: the row goes with it.
        connect(tree, &TTree::OnNodeDblClick, act, [act = act](const TNode *node) {
            if (node->data >= 0)
                QMetaObject::invokeMethod(act, &QPushButton::click, Qt::QueuedConnection);
        });
    }
    m_offered->setAccessibleName(tr("All available reports"));
    m_added->setAccessibleName(tr("Added to Dashboard"));
    m_offered->setEmptyText(tr("There are no more reports to add."));
    m_added->setEmptyText(tr("Select reports at the left and add them."));
    QCheckBox *const filter = named("cbUnusedOnly", editor(m_unusedOnly, tr("Show only those which are not used in Dashboard")));
    connect(filter, &QCheckBox::toggled, this, [this] { showReports(); });
    return column({tr("Select reports to be presented in Dashboard under the current profile:"),
                   grow(row({grow(column({tr("All available reports:"), m_offered}), 4), column({stretch, add, remove, stretch}),
                             grow(column({tr("Added to Dashboard:"), m_added}), 5)})),
                   filter});
}

// Has to follow each change of the profile's reports, since the nodes of m_added and m_configured
// hold indexes into that list.
void TdlgDashBoard::showReports()
{
    const QList<TReportProfile> reports = m_profile.Reports();
    m_offered->Reset();
    for (qsizetype i = 0; i < m_catalogue.size(); ++i) {
        // Compares the report's id only. With the filter off, a report in use is offered again and
        // can be added a second time, for example under another custom name.
        const auto isIt = [&](const TReportProfile &report) { return report.Place().Report.Id == m_catalogue[i].Report.Id; };
        if (!m_unusedOnly || std::ranges::none_of(reports, isIt))
            m_offered->Add(m_catalogue[i], i);
    }
    // Opens the first level only, while the trees of added reports are expanded fully.
    for (TNode *tool : m_offered->Root()->children())
        tool->setOpen(true);
    m_added->Show(reports);
    m_configured->Show(reports);
    // Sent by hand so that both buttons are set again for the rebuilt trees.
    for (TTree *tree : {m_offered, m_added})
        Q_EMIT tree->OnNodeSelected();
}

// The indexes refer to the catalogue, which does not change while reports are added.
void TdlgDashBoard::addReports(const QList<qsizetype> &indexes)
{
    for (const qsizetype index : indexes)
        m_profile.AddReport(m_catalogue[index]);
    showReports();
    m_offered->setFocus();
}

void TdlgDashBoard::removeReports(const QList<qsizetype> &indexes)
{
    showOptions(nullptr); // its editors write into the report
    // Taken once before the loop: the indexes belong to this list, and a new call after the first
    // removal would count differently. Removing 1 and 2 of four reports would then hit 1 and the
    // former 3.
    const QList<TReportProfile> reports = m_profile.Reports();
    // Empties the tree first, so that no node refers to a report that is gone.
    m_configured->Reset();
    for (const qsizetype index : indexes)
        m_profile.RemoveReport(reports[index]);
    showReports();
    m_added->setFocus();
}

QLayout *TdlgDashBoard::optionsPage()
{
    m_configured->setAccessibleName(tr("Reports"));
    m_configured->setEmptyText(tr("Add reports on the page \"Manage reports\" first."));
    m_customName->setMaxLength(40);
    m_customName->setPlaceholderText(tr("Enter custom name for the report"));
    m_options->setWidgetResizable(true);
    connect(m_configured, &TTree::OnNodeFocus, this, [this](const TNode *node) { showOptions(node); });
    // The signal comes from typing and not from setText(), so filling the field in showOptions()
    // writes nothing back. The field is enabled only while a report has the focus, which is why
    // the node is used without a check.
    connect(m_customName, &QLineEdit::textEdited, this, [this](const QString &name) {
        TNode *const node = m_configured->GetNodeFocused();
        m_profile.Reports()[node->data].GetParams()->SetValue("CustomName", name);
        node->setValue(1, name);
        // Only the other tree is rebuilt. In this one the cell is changed in place, since a
        // rebuild would take the focus from the report being named.
        m_added->Show(m_profile.Reports());
    });
    return column({tr("Configure reports for selected projects to be presented in Dashboard:"),
                   grow(row({grow(m_configured), grow(column({field(tr("&Custom name:"), m_customName, tr("(max. 40 symbols)")), grow(m_options)}))}))});
}

// Shows the editors of the focused report, or a page of text: one when a group or nothing is
// focused, another when the tool has no options.
void TdlgDashBoard::showOptions(const TNode *node)
{
    const bool isReport = node && node->data >= 0;
    m_customName->setEnabled(isReport);
    m_customName->setText(isReport ? node->value(1).toString() : QString());
    QWidget *shown = isReport ? optionEditors(m_profile.Reports()[node->data]) : nullptr;
    if (!shown) {
        const auto page = named("HTMLViewer1", new zqHtmlPreview::HtmlView);
        page->setFrameShape(QFrame::NoFrame);
        page->LoadFromFile(TemplateFile(isReport ? "configuration_is_not_required.htm" : "select_report.htm"));
        shown = page;
    }
    // The scroll area takes ownership and deletes the widget that it showed before, along with its
    // editors.
    m_options->setWidget(shown);
}

// The options for all projects, then those for each. None: the tool has none.
QWidget *TdlgDashBoard::optionEditors(const TReportProfile &report) const
{
    // Held here until it is handed over, so that it is deleted when there turn out to be no
    // options.
    std::unique_ptr<QWidget> all(panel(column({}, 16)));
    try {
        const auto extension = TDashboardBlockData(report, 0).Extension();
        // Project 0 stands for the options common to all. With the projects 4 and 9 the loop runs
        // for 0, 4 and 9, and makes up to three editors.
        for (const int project : QList{0} + m_profile.SiteIds()) {
            const auto values = project ? report.GetBlockParams(project) : report.GetParams();
            if (!extension->HasOptions(values))
                continue;
            QWidget *const holder = panel(fill(column({})));
            all->layout()->addWidget(holder);
            extension->CreateOptionsEditor(holder, values);
        }
    } catch (const Exception &error) {
        // The message goes below the editors that were made before the failure, and these stay
        // usable.
        all->layout()->addWidget(notice(Notice::Error, plain(error.text())));
    }
    // Has to be asked before the stretch is added, which would count as an item.
    if (!all->layout()->count())
        return nullptr;
    all->layout()->setContentsMargins(12, 12, 12, 12);
    static_cast<QBoxLayout *>(all->layout())->addStretch();
    return all.release();
}

QLayout *TdlgDashBoard::schedulingPage()
{
    m_schedule = named("ScheduleTaskDef", new Timetabstub::RecurrenceEditor(scheduleOf(m_profile), Timetabstub::RecurrenceEditor::DateOnly));
    // Taken back from the editor and not from the profile, so that accept() compares two schedules
    // that both came out of the editor.
    m_formerSchedule = m_schedule->schedule();
    const QString when = tr("The data is retrieved at %1, while Sorvane is running and the Dashboard window is closed.")
                             .arg(m_formerSchedule.activeStart.time.toString("hh:mm"));
    return column({enables(named("CheckBoxAuto", editor(m_isPeriodic, tr("Automatically retrieve data for Dashboard"))), {m_schedule}),
                   m_schedule, text(when, "hint_text"), stretch});
}

// Turns to the page in question before the message, so that the user sees what it is about. The
// result is false for isComplete() to pass on.
bool TdlgDashBoard::refuse(const QString &why, Page page)
{
    m_pages->setCurrentIndex(page);
    QMessageBox::critical(this, tr("Error"), why);
    return false;
}

bool TdlgDashBoard::isComplete()
{
    const qsizetype projects = m_profile.SiteIds().size(), reports = m_profile.Reports().size();
    if (!projects)
        return refuse(tr("No sites are selected"), Projects);
    if (!reports)
        return refuse(tr("No reports are selected"), Reports);
    // Each report makes a block for each project: 10 projects with 15 reports give 150 and pass,
    // with 16 they give 160 and are refused. The text repeats the number in MostBlocks.
    if (projects * reports > MostBlocks)
        return refuse(tr("Cannot add more than 150 reports to the Dashboard profile."), Reports);
    // A schedule that is not valid matters only when the retrieval is switched on.
    if (m_isPeriodic && !m_schedule->IsValid()) {
        m_pages->setCurrentIndex(Scheduling);
        return false;
    }
    return true;
}

void TdlgDashBoard::accept()
{
    if (!isComplete())
        return;
    // Has to be found before the new values are written below, as it compares with those in the
    // profile. Jobs change when the retrieval is switched on or off or, while it is on, when the
    // schedule or the set of projects differs. The order of projects does not count: 3, 5 and 5, 3
    // are the same. Changes of the reports alone leave the jobs as they are.
    const bool jobsChange = m_isPeriodic != m_profile.IsPeriodic()
        || (m_isPeriodic && (m_schedule->schedule() != m_formerSchedule || !std::ranges::is_permutation(m_profile.SiteIds(), m_formerProjects)));
    try {
        // Asked before anything is written here, so that a refusal leaves the stored schedule and
        // settings untouched and the dialog open.
        if (jobsChange)
            CheckJobsAtRest(m_profile);
    } catch (const Exception &error) {
        refuse(error.text(), Scheduling);
        return;
    }
    // A flag that is already set stays set. This also covers a second attempt after Store failed,
    // when the profile holds the new values and the comparison above may find no difference.
    m_profile.SetTasksChanged(jobsChange || m_profile.TasksChanged());
    // With the retrieval switched off the editor may hold an invalid schedule; then the profile
    // keeps its former one.
    if (m_schedule->IsValid())
        m_profile.SetSchedule(m_schedule->schedule());
    const auto params = m_profile.GetParams();
    params->SetValue("IsPeriodicity", m_isPeriodic);
    params->SetValue("checkbox::CheckedOnly", int(m_checkedOnly));
    params->SetValue("checkbox::NotUseDashBoard", int(m_unusedOnly));
    Store(); // a failure leaves the dialog open
    TdlgSimple3::accept();
}

} // namespace

// True only after the store has succeeded. On false the profile may still have been changed, as
// the pages write into it directly.
bool EditDashboardProfile(TDashboardProfile &profile, const QString &name, QWidget *window, const std::function<void()> &store)
{
    TdlgDashBoard dialog(profile, name);
    dialog.Store = store;
    // The flags are passed on because setParent() without them would turn the dialog into a plain
    // child widget inside the window.
    dialog.setParent(window, dialog.windowFlags());
    return dialog.exec() == QDialog::Accepted;
}

} // namespace dashboard
