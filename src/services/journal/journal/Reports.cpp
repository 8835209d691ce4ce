/*
 * Reads the journal's database into the rows of a report. prepareReport() makes a Reader, which
 * gathers the names of projects and tools at once; the function it returns later runs the query
 * for the report's type and shapes the records into folders, projects, tools or notes. Loops over
 * single jobs and notes end early on a stop request and return what they have so far.
 */
#include "journal/Reports.h"
#include "core/Coreinst.h"
#include "platform/objects/Text.h"
#include "platform/system/Remember.h"
#include "zqVaxoCtrls/uProjectTree.h"

namespace journal {

using platform::Query, platform::Transaction;

Ref<IJournalHelper> journalHelper()
{
    // The manager is obtained before the helper is looked up; a helper that isn't found then ends
    // in an exception, so callers get no null.
    core::Core()->Obtain("Logbookmgr");
    const auto helper = query<IJournalHelper>(core::Core()->Find("journal.helper"));
    if (!helper)
        throw Exception(tr("The journal's database cannot be opened."));
    return helper;
}

const QList<ReportKind> &reportKinds()
{
    static const std::pair task{tr("Task"), Field::Name}, spent{tr("Total time spent"), Field::Spent};
    // In the order of ReportType, because kindOf() takes element type - 1: Notes is 5 and stands
    // at index 4. The captions are translated once, at the first call.
    static const QList<ReportKind> kinds{
        {ProjectsOverview, tr("Projects Overview"), tr("This report displays the total time devoted to each project."), false,
         {{tr("Project"), Field::Name}, spent}},
        {Summary, tr("Summary"), tr("This report breaks down the working time of each project by task."), true, {task, spent}},
        {DetailsByTask, tr("Details by Task"), tr("This report shows when the work on each task was exactly started and finished."), true,
         {task, {tr("Start time"), Field::Start}, {tr("End time"), Field::End}, spent}},
        {TasksOverview, tr("Tasks Overview"), tr("This report shows time taken by each task for all projects."), false, {task, spent}},
        {Notes, tr("Notes"), tr("This report displays the notes created while working with certain tools."), true,
         {{tr("Date and time"), Field::Start}, {tr("Project"), Field::Project}, task, {tr("Note"), Field::Text}}},
    };
    return kinds;
}

QString independentTasks()
{
    return tr("Project-independent tasks");
}

QString FormatDuration(qint64 milliseconds)
{
    // For 3725 whole seconds the result is 1 h 2 m 5 s: 3725 / 3600 = 1, 3725 / 60 % 60 = 2, 3725
    // % 60 = 5. A time that comes to no whole second is told apart from no time at all.
    const qint64 seconds = wholeSeconds(milliseconds);
    return seconds >= 3600 ? tr("%1 h %2 m %3 s").arg(seconds / 3600).arg(seconds / 60 % 60).arg(seconds % 60)
        : seconds >= 60    ? tr("%1 m %2 s").arg(seconds / 60).arg(seconds % 60)
        : seconds          ? tr("%1 s").arg(seconds)
        : milliseconds     ? tr("< 1 s")
                           : tr("<no data>");
}

namespace {

class Reader
{
public:
    // The constructor collects what the later reading needs, so that operator() can be const and
    // work from these copies. The projects become a set because passes() looks one up for each
    // record.
    explicit Reader(const TJournalReportInfo &info) : m_info(info), m_wanted(info.projects.begin(), info.projects.end())
    {
        for (const auto &site : core::SiteManager()->Projects()) {
            const auto project = query<core::ISiteFolderInfo>(site);
            m_projects.append({project->GetId(), project->GetFolderId(), project->GetFolderDescription()});
        }
        const auto helper = journalHelper();
        m_factory = m_journal->GetNotesManager()->GetFactory();
        m_tracked = helper->GetPluginNames(IJournalHelper::Tracked);
        // These are row templates with a caption and a plugin name; the reading methods copy one
        // and fill in the times.
        for (const QString &name : helper->GetPluginNames(IJournalHelper::WithNotes))
            m_tools[name] = {.name = helper->CaptionByPluginName(name), .plugin = name};
    }

    Rows operator()(std::stop_token stop) const
    {
        // Before the transaction opens, so that work still going on can be in the records it
        // reads.
        platform::attempt([this] { m_journal->SaveOpenRecords(); });
        const auto database = JournalDatabase();
        Transaction transaction(*database, Transaction::Read);
        switch (m_info.type) {
        case ProjectsOverview: return projects(timeOfProjects(transaction));
        case TasksOverview: return tools(timeOfTools(transaction));
        // byProject() expects the start in column 3 and the time in column 4. A sum has no start
        // of its own, hence the 0.
        case Summary: return byProject(jobs(transaction, QString("0, SUM(%1)").arg(SpentSql), " GROUP BY PROJECT_ID, PLUGIN_NAME, TASK_TYPE"), stop);
        // Days since the date's origin times 86400000, plus the milliseconds within the day, make
        // one number that can be sorted and added to.
        case DetailsByTask: return byProject(jobs(transaction, QString("START_DATE * 86400000 + START_TIME, ABS(%1)").arg(SpentSql)), stop);
        case Notes: return notes(transaction, stop);
        }
        return {};
    }

private:
    using Totals = QHash<QString, qint64>;

    Query inPeriod(Transaction &transaction, const QString &sql) const
    {
        Query query(transaction, sql);
        // Both ends are included, so a report on a single day has the same day in A and B. A
        // statement passed here must contain both names.
        query.bind("A", TimeStamp{m_info.first}.day()).bind("B", TimeStamp{m_info.last}.day());
        return query;
    }
    Query jobs(Transaction &transaction, const QString &columns, const QString &rest = {}) const
    {
        return inPeriod(transaction, "SELECT PROJECT_ID, PLUGIN_NAME, TASK_TYPE, " + columns + " FROM JOBS WHERE START_DATE BETWEEN :A AND :B" + rest);
    }
    // Agencies bill by these: an hour with several tools open is one hour, and the Scheduler's hours stand apart.
    Totals timeOfProjects(Transaction &transaction) const
    {
        Totals sums, counted;
        // The order by start is what makes the sum below right: it remembers just the latest
        // finish so far, not the gaps before it.
        Query query = inPeriod(transaction, "SELECT PROJECT_ID, START_DATE * 86400000 + START_TIME, FINISH_DATE * 86400000 + FINISH_TIME, TASK_TYPE "
                                            "FROM JOBS WHERE START_DATE BETWEEN :A AND :B ORDER BY 2");
        while (query.next()) {
            // The suffix gives the Scheduler a sum and a latest finish of its own. projects()
            // builds the same keys to look the sums up.
            const QString whose = query.text(0) + (query.integer(3) == Scheduled ? "s" : "");
            qint64 &until = counted[whose];
            // Adds the part after what is already counted. With 9:00 to 10:00 and then 9:30 to
            // 10:30, the second adds 30 minutes, 90 in total; one from 9:10 to 9:20 would end
            // before the counted time and adds 0.
            sums[whose] += std::max(0LL, query.large(2) - std::max(until, query.large(1)));
            until = std::max(until, query.large(2));
        }
        return sums;
    }
    Totals timeOfTools(Transaction &transaction) const
    {
        Totals sums;
        // Unlike timeOfProjects(), this adds up the records in full, so two tools open during the
        // same hour get an hour each.
        Query query = inPeriod(transaction, QString("SELECT PLUGIN_NAME, SUM(%1) FROM JOBS WHERE START_DATE BETWEEN :A AND :B GROUP BY 1").arg(SpentSql));
        while (query.next())
            sums[query.text(0)] = query.large(1);
        return sums;
    }
    // This isn't done in the query: a profile may have more projects than a list there can take.
    bool passes(int project, const QString &plugin) const
    {
        // An empty plugin name lets through the tools known to m_tools.
        return m_wanted.contains(project) && m_tools.contains(plugin) && (m_info.plugin.isEmpty() || plugin == m_info.plugin);
    }
    static void nameScheduler(Row &row) { row.name = tr("%1 (Scheduler)").arg(row.name); }
    Row projectRow(int id) const
    {
        // An id without a caption ends up as project-independent, which is why byProject() drops
        // deleted projects before it calls this.
        return m_names.contains(id) ? Row{Row::Project, m_names[id]} : Row{Row::Independent, independentTasks()};
    }

    Rows projects(const Totals &sums) const
    {
        const auto add = [&](Rows &to, int id) {
            // The project gets its row even with no time; the Scheduler's row follows it only when
            // there is some.
            to.push_back(projectRow(id));
            to.back().spent = sums.value(QString::number(id));
            if (const qint64 scheduled = sums.value(QString::number(id) + 's')) {
                nameScheduler(to.emplace_back(projectRow(id)));
                to.back().spent = scheduled;
            }
        };
        Rows rows;
        // Positions and not references, since rows moves its elements as it grows.
        QHash<int, size_t> folders;
        for (const Project &project : m_projects) {
            if (!folders.contains(project.folder)) {
                folders[project.folder] = rows.size();
                rows.push_back({Row::Folder, project.folderName});
            }
            add(rows[folders[project.folder]].children, project.id);
        }
        // Work without a project belongs to no folder and comes last, at the top level.
        add(rows, NoProject);
        return rows;
    }

    Rows tools(const Totals &sums) const
    {
        Rows rows;
        for (const QString &name : m_tracked)
            rows.emplace_back(m_tools[name]).spent = sums.value(name);
        return rows;
    }

    Rows byProject(Query query, const std::stop_token &stop) const
    {
        Rows rows;
        QHash<int, size_t> groups;
        while (!stop.stop_requested() && query.next()) {
            const QString plugin = query.text(1);
            const int project = query.integer(0);
            const bool isDeleted = project != NoProject && !m_names.contains(project); // its records go after it
            if (isDeleted || !passes(project, plugin))
                continue;
            // A group is made at its first record that passes, so projects without such records
            // don't appear.
            if (!groups.contains(project)) {
                groups[project] = rows.size();
                rows.push_back(projectRow(project));
            }
            Row &row = rows[groups[project]].children.emplace_back(m_tools[plugin]);
            row.start = query.large(3);
            row.spent = query.large(4);
            if (query.integer(2) == Scheduled)
                nameScheduler(row);
        }
        for (Row &group : rows)
            std::ranges::stable_sort(group.children, {}, &Row::start);
        return rows;
    }

    Rows notes(Transaction &transaction, const std::stop_token &stop) const
    {
        Rows rows;
        Query query = inPeriod(transaction, "SELECT * FROM JOB_NOTES WHERE CREATE_DATE BETWEEN :A AND :B ORDER BY CREATE_DATE, CREATE_TIME, PLUGIN_NAME");
        while (!stop.stop_requested() && query.next()) {
            // The factory takes the whole record, hence the asterisk in the query.
            const auto note = m_factory->NoteFromRow(query);
            if (!passes(note->GetProjectId(), note->GetPluginName()))
                continue;
            Row &row = rows.emplace_back(m_tools[note->GetPluginName()]);
            row.start = millisecondsOf(note->GetCreated());
            // Empty both without a project and for one that is gone. Notes of a deleted project
            // are kept if the profile still lists it, and the tree tells the two cases apart by
            // the note's project id.
            row.project = m_names.value(note->GetProjectId());
            row.note = note;
        }
        return rows;
    }

    struct Project
    {
        int id, folder;
        QString folderName;
    };
    TJournalReportInfo m_info;
    QSet<int> m_wanted;
    QList<Project> m_projects;
    // The texts come from here, while m_projects gives the order and the folders.
    const QHash<int, QString> m_names = zqVaxoCtrls::ProjectCaptions();
    const Ref<IJournalAccess> m_journal = core::manager<IJournalAccess>("Logbookmgr");
    Ref<IJournalNotesFactory> m_factory;
    QStringList m_tracked;
    QHash<QString, Row> m_tools;
};

} // namespace

std::function<Rows(std::stop_token)> prepareReport(const TJournalReportInfo &info)
{
    // Made in the caller's thread, so a journal that isn't ready throws here and not in the
    // worker.
    return Reader(info);
}

} // namespace journal
