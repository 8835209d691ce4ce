/*
 * Keeps named filters in the scheduler database, lets the user edit them and tests tasks against
 * them. One table ties each flag of a filter to its column, caption and picture, and the dialog,
 * the reading and the writing all walk that table. The test itself is written out by hand, so a
 * new flag needs a member, a table entry, a database column and a condition in passes. Editing
 * changes only the filter in memory; saving it is a separate call.
 */
#include "scheduler/TaskFilter.h"
#include "Timetabstub/SchedulerDb.h"
#include "Timetabstub/TaskReports.h"
#include "platform/objects/Text.h"
#include "scheduler/SchedulerIcons.h"
#include "zqdlgs/Dialogs.h"

namespace scheduler {

using namespace Timetabstub;
using namespace zqStSkinCtrls;
using platform::Query, platform::Transaction;

namespace {

// The pointer to member lets one table entry serve every TaskFilter: filter.*flag.value reads or
// writes that flag in whichever filter is at hand. Group switches have no picture.
struct Flag
{
    const char *column;
    bool TaskFilter::*value;
    const char *caption, *picture = nullptr;
};
// The options count only while the switch in front of them is on.
struct Group
{
    Flag on;
    std::vector<Flag> options;
};

// Built once, at the first call. The order here is the order of the sheets and boxes in the
// dialog, and the column name serves as the object name of the box too.
const std::vector<Group> &groups()
{
    using F = TaskFilter;
    static const std::vector<Group> all{
        {{"bytaskstatus", &F::bytaskstatus, "Filter by task status"},
         {{"enabled", &F::enabled, "Enabled", "TASK_STOPPED"}, {"notenabled", &F::notenabled, "Not enabled", "TASK_DISABLED"}}},
        {{"byprocessstatus", &F::byprocessstatus, "Filter by process status"},
         {{"notrunning", &F::notrunning, "Not running", "TASK_STOPPED"}, {"running", &F::running, "Running", "TASK_RUNNING"},
          {"queued", &F::queued, "Queued", "TASK_QUEUED"}}},
        {{"bypublish", &F::bypublish, "Filter by report publishing"},
         {{"publish", &F::publish, "Publishing enabled", "PUBLISH"}, {"notpublish", &F::notpublish, "Publishing not enabled", "TASK_DISABLED"}}},
        {{"byresult", &F::byresult, "Filter by results"},
         {{"success", &F::success, "Successful", "TASK_DONE_OK"},
          {"additionalinfo", &F::additionalinfo, "With additional info", "TASK_DONE_WITH_INFO"},
          {"warnings", &F::warnings, "With warnings and errors", "TASK_DONE_ERROR"}, {"expired", &F::expired, "Expired tasks", "TASK_EXPIRED"},
          {"neverstarted", &F::neverstarted, "Tasks never started", "TASK_STOPPED"}}},
        {{"byemail", &F::byemail, "Filter by e-mail delivery"},
         {{"emailenabled", &F::emailenabled, "E-mail delivery enabled", "MAIL"},
          {"emailnotenabled", &F::emailnotenabled, "E-mail delivery not enabled", "TASK_DISABLED"}}},
    };
    return all;
}

// Visits the switches as well as the options, so reading and writing cover a filter completely.
void eachFlag(const std::function<void(const Flag &)> &visit)
{
    for (const Group &group : groups()) {
        visit(group.on);
        std::ranges::for_each(group.options, visit);
    }
}

// Works on a copy, edited, which the caller fetches after OK; cancelling leaves the caller's
// filter as it was.
class TfrmFilterEdit : public zqdlgs::TdlgSimple3
{
public:
    explicit TfrmFilterEdit(const TaskFilter &filter)
        : TdlgSimple3(tr("Filtered tasks settings"), tr("These filters define which data the report will contain"), 11006), edited(filter),
          m_wrong(named("lbWrong", text(tr("If a filter is enabled, at least one of its options should be checked"), "red")))
    {
        setWindowTitle(tr("Filter (%1)").arg(filter.name));
        QList<LayoutItem> left, right;
        for (const Group &each : groups()) {
            const auto on = each.on.value;
            // Without publishing installed its sheet is left out, unless the filter already uses
            // it: otherwise the user could not switch that condition off.
            if (on != &TaskFilter::bypublish || isPublishingInstalled() || filter.bypublish)
                (on == &TaskFilter::byresult || on == &TaskFilter::byemail ? right : left) << sheet(each);
        }
        m_wrong->hide();
        setContent(column({row({grow(column(left << stretch)), grow(column(right << stretch))}),
                           text(tr("A task is shown when it has one of the checked options in each filter that is enabled."), "hint_text"),
                           m_wrong}));
        setMinimumWidth(540);
    }

    // OK with an invalid choice keeps the dialog open and shows the warning.
    void accept() override { isValid() ? QDialog::accept() : m_wrong->show(); }

    TaskFilter edited;

private:
    QCheckBox *box(const Flag &flag)
    {
        QCheckBox *made = named(flag.column, editor(edited.*flag.value, tr(flag.caption)));
        if (flag.picture)
            made->setIcon(picture(flag.picture));
        // The warning can only disappear here, once the choice has become valid. It doesn't come
        // up while the user is still ticking boxes, but waits for the next OK.
        connect(made, &QCheckBox::toggled, this, [this] { m_wrong->setVisible(m_wrong->isVisible() && !isValid()); });
        return made;
    }

    QWidget *sheet(const Group &each)
    {
        QCheckBox *on = styled("bold", box(each.on));
        QList<LayoutItem> options;
        for (const Flag &flag : each.options) {
            options << box(flag);
            enables(on, {options.last().widget()});
        }
        return group({}, {row({on}), column(options)});
    }

    // A group that is on without any option would let no task through. With byresult on and its
    // five options off, for instance, passes is false for every task.
    bool isValid() const
    {
        const auto isOn = [this](const Flag &flag) { return edited.*flag.value; };
        return std::ranges::all_of(groups(), [&](const Group &each) { return !isOn(each.on) || std::ranges::any_of(each.options, isOn); });
    }

    QLabel *m_wrong;
};

} // namespace

// The groups are joined by "and", the options within one by "or". The set of mailing jobs is
// looked at only when byemail is on, so callers may pass an empty one otherwise.
bool TaskFilter::passes(const ITaskDefinition &definition, const QSet<int> &mailingJobs) const
{
    const int status = DecodeTaskStatus(definition), result = definition.LastExitCode();
    const bool isFailure = result == core::Failed || result == core::FailedOrCancelled;
    // Everything that isn't running falls under notrunning, queued tasks included, while queued
    // alone picks just those. An exit code of 0 counts as never started.
    return (!bytaskstatus || (definition.Enabled() ? enabled : notenabled))
        && (!byprocessstatus || (status == core::Running ? running : notrunning) || (queued && status == StatusQueued))
        && (!bypublish || (definition.Publishing() ? publish : notpublish))
        && (!byresult || (success && result == core::Fine) || (additionalinfo && result == core::WithRemarks) || (warnings && isFailure)
            || (expired && status == StatusExpired) || (neverstarted && !result))
        && (!byemail || (mailingJobs.contains(definition.JobId()) ? emailenabled : emailnotenabled));
}

// The statement asks for no order, so callers must not rely on one.
QList<TaskFilter> readFilters()
{
    Transaction transaction(SchedulerDatabase(), Transaction::Read);
    Query query(transaction, "SELECT * FROM SCHEDFILTER");
    QList<TaskFilter> filters;
    while (query.next()) {
        // Fills the first three members by position, so id, grouporder and name must stay at the
        // head of TaskFilter in this order.
        TaskFilter filter{query.value("ID").toInt(), query.value("GROUPORDER").toInt(), query.value("NAME").toString()};
        eachFlag([&](const Flag &flag) { filter.*flag.value = query.boolean(query.column(flag.column)); });
        filters << filter;
    }
    return filters;
}

// RDB$DATABASE has exactly one row, so the generator advances once. Firebird generators stand
// outside transactions: a number fetched for a filter that is never saved isn't given out again.
int newFilterId()
{
    Transaction transaction(SchedulerDatabase());
    return transaction.execute("SELECT GEN_ID(GEN_SCHEDFILTER_ID, 1) FROM RDB$DATABASE").integer(0);
}

void writeFilter(const TaskFilter &filter)
{
    QVariantMap values{{"id", filter.id}, {"grouporder", filter.grouporder}, {"name", filter.name}};
    eachFlag([&](const Flag &flag) { values[flag.column] = int(filter.*flag.value); });
    // The map's sorted keys supply both lists, so names and parameters stay in step:
    // (additionalinfo, byemail, ...) goes with (:additionalinfo, :byemail, ...). Without a
    // MATCHING clause Firebird uses the primary key to choose between update and insert.
    const QStringList columns = values.keys();
    platform::execute(SchedulerDatabase(), "UPDATE OR INSERT INTO SCHEDFILTER (" + columns.join(", ") + ") VALUES (:" + columns.join(", :") + ')',
                      values);
}

void deleteFilter(int id)
{
    platform::execute(SchedulerDatabase(), "DELETE FROM SCHEDFILTER WHERE ID = :ID", {{"ID", id}});
}

bool EditFilter(TaskFilter &filter)
{
    TfrmFilterEdit dialog(filter);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    filter = dialog.edited;
    return true;
}

} // namespace scheduler
