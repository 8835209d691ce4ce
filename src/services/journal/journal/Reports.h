#pragma once
// The journal's five reports as plain rows, which a worker can read.
#include "Logbookmgr/JournalCommon.h"
#include <stop_token>

namespace journal {

using namespace Logbookmgr;

Ref<IJournalHelper> journalHelper(); // throws when the journal isn't ready

enum ReportType { ProjectsOverview = 1, Summary, DetailsByTask, TasksOverview, Notes };
enum class Field { Name, Project, Spent, Start, End, Text };

struct ReportKind
{
    ReportType id;
    QString name, description;
    bool filters; // by profile and tool
    QList<std::pair<QString, Field>> columns;
};
const QList<ReportKind> &reportKinds();
inline const ReportKind &kindOf(ReportType type) { return reportKinds()[type - 1]; }

struct TJournalReportInfo
{
    ReportType type = ProjectsOverview;
    QDate first{}, last{}; // a record counts for the day on which it began
    QList<int> projects{}; // these two only where the report filters
    QString plugin{};      // empty: all
};

struct Row
{
    enum Kind { Folder, Project, Independent, Tool } kind = Tool;
    QString name{}, plugin{};
    qint64 start = 0, spent = -1; // milliseconds; groups have neither
    QString project{};            // of a note; empty when it has none
    Ref<IJournalNote> note{};
    std::vector<Row> children{};
};
using Rows = std::vector<Row>;

// Takes the names of projects and tools on the main thread; the result reads the rows on any.
std::function<Rows(std::stop_token)> prepareReport(const TJournalReportInfo &info);

QString FormatDuration(qint64 milliseconds);
QString independentTasks();

} // namespace journal
