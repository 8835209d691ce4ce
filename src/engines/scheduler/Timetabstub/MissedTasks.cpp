/*
 * Finds the jobs whose time has passed, lets the user decide about each and carries the decisions
 * out. missedTasks() pairs each due job with a proposed action, the dialog shows one row for each
 * pair, tasks() reads the choices back, and applyActions() queues, moves or disables the jobs. An
 * action's number is its place in the list of names plus one, so the enum and the names have to
 * change together.
 */
#include "Timetabstub/MissedTasks.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Remember.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/Focus.h"
#include "zqUtils/ValueFormat.h"
#include "zqVaxoCtrls/uProjectTree.h"
#include <QHeaderView>
#include <QPushButton>
#include <QTableWidget>
#include <QTimer>

using namespace zqStSkinCtrls;

namespace Timetabstub {

QStringList missedActionNames()
{
    return {tr("Run now (recommended)"), tr("Run with next scheduled"), tr("Adjust next run time"), tr("Deactivate")};
}

QList<MissedTask> missedTasks(const IScheduleManager &jobs, const SchedulerConfig &config, bool fromBackup)
{
    const auto actionFor = [&](const ITaskDefinition &definition) {
        // A configured number outside the range becomes the nearest action: 0 gives RunNow, 9
        // gives Deactivate.
        if (!fromBackup)
            return MissedAction(qBound(1, config.default_action, 4));
        // The single run of a one-time job may already have happened, and a new date would repeat
        // it. A repeating job just goes on with its next time.
        return definition.GetSchedule().freqType == Once ? MissedAction::Deactivate : MissedAction::AdjustNextRun;
    };
    QList<MissedTask> missed;
    for (const auto &definition : definitions(jobs)) {
        if (isDue(*definition))
            missed.append({definition, actionFor(*definition)});
    }
    return missed;
}

// SetEnabled() computes the next run from the schedule, which is enough for a repeating job. A
// one-time job needs a new date first and keeps its time of day: at 15:00, one for 18:00 moves to
// today and one for 9:00 to tomorrow.
static void adjustNextRun(ITaskDefinition &definition)
{
    Schedule schedule = definition.GetSchedule();
    if (schedule.freqType == Once) {
        const TimeStamp now = TimeStamp::now();
        schedule.activeStart.date = schedule.activeStart.time > now.time ? now.date : now.date.addDays(1);
        definition.SetSchedule(schedule);
    }
    definition.SetEnabled(true);
}

void applyActions(const QList<MissedTask> &missed, IScheduler &scheduler)
{
    // The earliest coming run of the enabled jobs that aren't due; with others at 14:00 and 16:00
    // it is 14:00. It is found before the first action, so that jobs moved below don't count as
    // the next scheduled one. Null when there is none.
    TimeStamp next;
    for (const auto &definition : definitions(*scheduler.ScheduleManager())) {
        const TimeStamp other = definition->NextRunDateTime();
        if (definition->Enabled() && !isDue(*definition) && !other.isNull() && (next.isNull() || other < next))
            next = other;
    }
    for (const auto &[definition, action] : missed) {
        if (!isDue(*definition)) // somebody has run or changed it while the window was open
            continue;
        // With no other run to join, the job runs now; setting a null time would disable it
        // instead.
        if (action == MissedAction::RunNow || (action == MissedAction::RunWithNext && next.isNull())) {
            // This only puts it into the run queue. Nothing was set on the definition here, so the
            // Save() below is skipped.
            scheduler.RunNow(definition, false);
            continue;
        }
        // Moves this one run; the schedule itself stays as it was.
        if (action == MissedAction::RunWithNext)
            definition->SetNextRunDateTime(next);
        else if (action == MissedAction::AdjustNextRun)
            adjustNextRun(*definition);
        else
            definition->SetEnabled(false);
        definition->Save();
    }
    // Posted once after the whole list, even if each job in it was skipped.
    core::EventManager()->Channel("task::expired-updated")->Post({}, 0);
}

MissedTasksDialog::MissedTasksDialog(const QList<MissedTask> &missed, const QString &backup, QWidget *parent)
    : QDialog(parent), m_missed(missed), m_table(new QTableWidget(int(missed.size()), 4))
{
    setWindowTitle(tr("Missed Tasks"));
    setProperty("helpContext", 11105);
    m_table->setObjectName("MissedTasks");
    m_table->setHorizontalHeaderLabels({tr("Task"), tr("Project"), tr("Missed"), tr("Action")});
    m_table->verticalHeader()->hide();
    m_table->setSelectionMode(QTableWidget::NoSelection);
    m_table->setEditTriggers(QTableWidget::NoEditTriggers);
    QStringList names = missedActionNames();
    // After a restore, running now may send a report twice, so it isn't called recommended.
    if (!backup.isEmpty())
        names[0] = tr("Run now");
    const QHash<int, QString> projects = zqVaxoCtrls::ProjectCaptions();
    for (int row = 0; row < missed.size(); ++row) {
        ITaskDefinition &definition = *missed[row].definition;
        const auto &tool = definition.PluginHelper()->Info();
        const auto site = definition.Site();
        const TimeStamp time = definition.NextRunDateTime();
        QString what = tool.longCaption;
        // Task() throws if the tool can't make its task; the row then keeps the tool's caption
        // from the line above.
        platform::attempt([&] { what = taskText(*definition.Task()); }); // one that can't be read tells so when it runs
        m_table->setItem(row, 0, new QTableWidgetItem(tool.Image("default"), what));
        m_table->item(row, 0)->setToolTip(tool.longCaption);
        m_table->setItem(row, 1, new QTableWidgetItem(site ? projects[site->GetId()] : QString()));
        m_table->setItem(row, 2, new QTableWidgetItem(TimeStampToStr(time)));
        auto *actions = new QComboBox;
        actions->addItems(names);
        // Actions count from 1 and entries from 0, so AdjustNextRun, 3, is entry 2. tasks() adds
        // the one again.
        actions->setCurrentIndex(int(missed[row].action) - 1);
        m_table->setCellWidget(row, 3, actions);
    }
    m_table->resizeColumnsToContents();
    // There is no cell widget when the list is empty.
    if (const QWidget *actions = m_table->cellWidget(0, 3))
        m_table->setColumnWidth(3, actions->sizeHint().width() + 24);
    for (const int column : {0, 1})
        m_table->horizontalHeader()->setSectionResizeMode(column, QHeaderView::Stretch);

    auto *forAll = named("ActionForAll", new QComboBox);
    forAll->addItems(names);
    forAll->setPlaceholderText(tr("Choose for all"));
    forAll->setCurrentIndex(-1);
    connect(forAll, &QComboBox::activated, this, [this](int action) {
        // Searches the table only, so this box for all isn't among those it sets.
        for (QComboBox *actions : m_table->findChildren<QComboBox *>())
            actions->setCurrentIndex(action);
    });
    auto *buttons = okCancel(this);
    buttons->button(QDialogButtonBox::Cancel)->setText(tr("Leave Scheduler Off")); // no task would start by itself
    const QString why = backup.isEmpty() ? tr("The time of these tasks passed while the scheduler was off.")
                                         : tr("Your data is that of the backup of %1. These tasks may have run since, and clients may have their reports.")
                                               .arg(QLocale().toString(zqUtils::ReadMoment(backup, Qt::UTC), QLocale::ShortFormat));
    setLayout(dialogLayout(nullptr, column({text(why + tr(" What shall become of them?\nWithout an answer within ten minutes, the actions below are taken.")),
                                            grow(m_table)}),
                           {forAll, stretch, buttons}));
    resize(780, 320);
    ignoreTyping(this);

    // A computer that starts by itself, as after a power cut at night, has nobody who would answer, and reports to clients to send.
    auto *unanswered = named("Unanswered", new QTimer(this));
    // Running out of time counts as OK. Since a choice stops the timer, tasks() then returns the
    // actions that were proposed.
    unanswered->callOnTimeout(this, &QDialog::accept);
    unanswered->start(std::chrono::minutes(10));
    // Has to come after setLayout(), which makes the table and the box for all children of the
    // dialog; before that they wouldn't be found here. The signal comes from a user's choice and
    // not from setCurrentIndex(), so the first choice ends the countdown for good.
    for (const QComboBox *actions : findChildren<QComboBox *>())
        connect(actions, &QComboBox::activated, unanswered, &QTimer::stop);
}

QList<MissedTask> MissedTasksDialog::tasks() const
{
    QList<MissedTask> tasks = m_missed;
    // Row and list index are the same because the table is filled in the order of m_missed and
    // never sorted. Sorting it would give actions to the wrong jobs.
    for (int row = 0; row < tasks.size(); ++row)
        tasks[row].action = MissedAction(static_cast<QComboBox *>(m_table->cellWidget(row, 3))->currentIndex() + 1);
    return tasks;
}

} // namespace Timetabstub
