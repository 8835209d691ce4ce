/*
 * Writes the audit's reports into files, archives them, and loads them again for display. For
 * building, build() lets a TAuditReporter fill a TReportData and saves that into the site's report
 * folder; the public functions differ in which catalogue entries they choose and how they treat a
 * stopped thread. For display, LoadReport() reads a file twice: TShownRows first measures its
 * lists, then passes on the rows that fit. The files are the link between the two halves, so rows
 * have to be written with the PageID and ParentID that the reader counts by.
 */
#include "radovoz/reports/Reports.h"
#include "jxFactory/Data.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include "radovoz/AuditUtils.h"
#include "radovoz/reports/ReporterWrapper.h"
#include "zqBase/BaseThread.h"
#include "zqVaxoUtils/uStorage.h"
#include <QDirIterator>
#include <QScopeGuard>
#include <malloc.h>

namespace radovoz {

namespace {

// To be called inside a catch block, as it asks for the text of the current exception. The old
// file is deleted so that nobody takes it for the new result; if that fails too, a second message
// says that it may be out of date.
void ReportFailure(const TSite &site, const QString &caption, const QString &fileName)
{
    site.ShowMessage(tr("Building report '%1' failed. Try rebuilding the reports. In case the error repeats, please rescan the site.").arg(caption)
                         + u'\n' + platform::currentExceptionText(), core::LogError);
    if (!DeleteFiles({fileName})) {
        site.ShowMessage(tr("Report \"%1\" may be out of date and the old report cannot be replaced by the new one. Some files may be marked "
                            "read-only or are being used by another application. Try deleting the report file \"%2\" manually.")
                             .arg(caption, fileName), core::LogWarning);
    }
}

// Reports a failure itself and returns false for it. Nothing is written until the whole content is
// there, so an error in a builder leaves no half a file.
bool build(const TSite &site, const TReportEntry &report, bool isStopped)
{
    const QString folder = ReportFolderOf(site.SiteID), fileName = folder + u'/' + report.Template;
    // Without a valid scan date the report is dated now, and the "Scanned on:" line is left out.
    const QDateTime scanned = site.ScanInfo().Date;
    TReportData data;
    data.Params = {{"report::id", QStringLiteral("A%1").arg(report.ID)}, {"InternalRepName", report.Caption}, {"OutFileName", fileName},
                   {"site::url", site.InitialURL}, {"site::isunread", site.IsUnread()}, {"site::ispartial", site.IsPartial()},
                   {"project::localid", site.SiteID}, {"period::date", scanned.isValid() ? scanned : QDateTime::currentDateTime()}};
    if (scanned.isValid()) {
        data.Params["report::info_name_1"] = tr("Scanned on:");
        data.Params["report::info_value_1"] = scanned;
        data.Params["report::info_sformat_1"] = "d mmmm yyyy, hh:nn";
    }
    try {
        // A stopped build doesn't run the reporter at all: its file holds the parameters and this
        // message. A number that the reporter doesn't know writes no file and still counts as
        // success.
        if (isStopped)
            data.Params["message"] = tr("Report building process was interrupted");
        else if (!TAuditReporter(site, data).Build(report.ID))
            return true;
        QDir().mkpath(folder);
        data.SaveToFile(fileName);
        return true;
    } catch (...) {
        ReportFailure(site, report.Caption, fileName);
        return false;
    }
}

bool isOfDashboard(const TReportEntry &report)
{
    return report.Template == OverviewReport || report.Template == RedirectsReport;
}

// Keeps the subfolders: "sub/a.xml" below the source becomes "sub/a.xml" below the target. Files
// that the target already has under other names stay there.
void CopyFolderFiles(const QDir &source, const QDir &target)
{
    if (!source.exists())
        throw Exception(tr("There is no folder %1.").arg(source.path()));
    for (QDirIterator files(source.path(), QDir::Files, QDirIterator::Subdirectories); files.hasNext();) {
        const QString copy = target.filePath(source.relativeFilePath(files.next()));
        QDir().mkpath(QFileInfo(copy).path());
        platform::writeFile(copy, platform::readFile(files.filePath()));
    }
}

// Which rows of a file are shown. Those that belong to another, such as the pages that hold a broken link, are millions in a large
// site, and no browser shows that: then each list keeps its first rows, as many as the others do, and says how many more there
// are. So does a table whose attribute "shown" names a number.
class TShownRows
{
public:
    // The first pass over the file. It counts the detail rows for each parent and finds the pages
    // beyond a table's "shown" number. Page rows have to come before their details, since details
    // of a page already cut aren't counted. With shown="2" the room falls to 1, then 0, and the
    // third page makes it -1 and is cut.
    explicit TShownRows(const QString &fileName)
    {
        int room = 0;
        const auto row = [&](const QString &table, const QXmlStreamAttributes &values) {
            if (values.hasAttribute("ParentID") && !isCut(values))
                ++listOf(table, values).size;
            else if (!values.hasAttribute("ParentID") && values.hasAttribute("PageID") && --room < 0)
                m_cutPages += values.value("PageID").toInt();
        };
        ReadReportFile(fileName, row, [&](const QString &, const QXmlStreamAttributes &table) {
            // A table without "shown" gets room for INT_MAX pages, which is no limit in practice.
            room = table.hasAttribute("shown") ? table.value("shown").toInt() : INT_MAX;
        });
        const auto shownWith = [this](int length) {
            return std::accumulate(m_lists.cbegin(), m_lists.cend(), 0, [&](int sum, const TList &list) { return sum + std::min(list.size, length); });
        };
        // Shortens by a tenth until the sum fits. Lists of 20000 and 500 rows would show 10500 at
        // a length of 10000, but 9500 at 9000, so 9000 it is. The length stops at 1, since 0 would
        // empty the lists; with more lists than MaxDetailRows the sum stays above the limit.
        while (m_length > 1 && shownWith(m_length) > MaxDetailRows)
            m_length = m_length * 9 / 10;
    }

    // The second pass, which needs the same file in the same order, as it compares the rows taken
    // so far with the sizes counted before.
    void Add(jxFactory::IjxTable &target, const QString &table, const QXmlStreamAttributes &values)
    {
        if (isCut(values)) {
            // One line stands for the cut pages of the whole file, at the place of the first of
            // them; their other rows are dropped silently.
            if (!std::exchange(m_hasToldOfCut, true))
                addRest(target, values, m_cutPages.size());
            return;
        }
        if (values.hasAttribute("ParentID")) {
            TList &list = listOf(table, values);
            // A list that is too long by a single row is shown whole, because a line "and 1 more"
            // would take the same space. Otherwise the line comes with the list's last row: of
            // 20000 rows at a length of 9000 it says 11000 more.
            if (++list.taken > m_length && list.size > m_length + 1) {
                if (list.taken == list.size)
                    addRest(target, values, list.size - m_length);
                return;
            }
        }
        const auto row = target.AddRow();
        for (const QXmlStreamAttribute &value : values)
            row->SetValue(value.name().toString(), value.value().toString());
    }

private:
    // The size comes from the first pass, taken grows in the second.
    struct TList
    {
        int size = 0, taken = 0;
    };
    // The table is part of the key, so a page with details in two tables has two separate lists. A
    // new list starts with zeros.
    TList &listOf(const QString &table, const QXmlStreamAttributes &row) { return m_lists[{table, row.value("ParentID").toInt()}]; }

    bool isCut(const QXmlStreamAttributes &row) const // the page, or the one that the row belongs to
    {
        const QStringView page = row.hasAttribute("ParentID") ? row.value("ParentID") : row.value("PageID");
        // A row with neither id, such as the total, is kept.
        return !page.isEmpty() && m_cutPages.contains(page.toInt());
    }

    // Takes a dropped row as its pattern: the text goes into the columns with "URL" in their name,
    // and ParentID is kept so that the line stays under its parent. Other columns are left unset.
    static void addRest(jxFactory::IjxTable &target, const QXmlStreamAttributes &oneOfThem, qsizetype count)
    {
        const auto row = target.AddRow();
        for (const QXmlStreamAttribute &value : oneOfThem) {
            if (value.name() == u"ParentID")
                row->SetValue("ParentID", value.value().toString());
            else if (value.name().contains(u"URL"))
                row->SetValue(value.name().toString(), tr("… and %1 more").arg(QLocale().toString(count)));
        }
    }

    QHash<std::pair<QString, int>, TList> m_lists;
    // How many rows a list may show, the same for each list.
    int m_length = MaxDetailRows;
    QSet<int> m_cutPages;
    bool m_hasToldOfCut = false;
};

} // namespace

// A stop doesn't end the loop: the remaining reports are overwritten with the message of the
// interruption, so that old and new ones don't mix unnoticed. Abort follows after that.
bool BuildReports(const TSite &site, TBaseThread &thread)
{
    // Forgotten first and recorded again at the end, so a build that is interrupted doesn't pass
    // for a finished one.
    site.Datas().ForgetReports();
    bool areWhole = true;
    for (const TReportEntry &report : LoadReportCatalogue()) {
        const bool isStopped = thread.GetStopped();
        // The &= calls build() even after a failure, so one bad report doesn't hold up the rest.
        if (report.Level == 1 && !(isStopped && isOfDashboard(report))) // which would lose what the saved scan has given it
            areWhole &= build(site, report, isStopped);
    }
    if (thread.GetStopped())
        throw Abort();
    site.Datas().StoreReportBuildInfo(site.ScanInfo());
    return areWhole;
}

// The thread is asked just once, before the start; a stop during the build has no effect here.
bool BuildReport(const TSite &site, const TReportEntry &report, TBaseThread &thread)
{
    if (thread.GetStopped())
        throw Abort();
    return build(site, report, false);
}

// The results can be ignored, as build() has already told of a failure. The record of built
// reports isn't touched, since the others may still be missing.
void BuildDashboardReports(const TSite &site)
{
    for (const TReportEntry &report : LoadReportCatalogue()) {
        if (isOfDashboard(report))
            build(site, report, false);
    }
}

bool ArchiveReports(const TSite &site)
{
    const TScanInfo scan = site.ScanInfo();
    // Reports are archived just when they belong to the present scan, as the history entry carries
    // that scan's date.
    if (!scan.Date.isValid() || !site.Datas().HasReport(scan.Date)) {
        site.ShowMessage(tr("Reports cannot be archived. Try rebuilding them. If the problem persists, please rescan the site."), core::LogWarning);
        return false;
    }
    const QString folder = site.Datas().HistoryFolder({scan});
    // isNew is settled here, before the copying creates the folder. A failure thus removes a
    // folder that this call made, but leaves an archive that was there before.
    auto unlisted = qScopeGuard([&, isNew = !QFileInfo::exists(folder)] { // a disk that is full would stay so
        if (isNew)
            QDir(folder).removeRecursively();
    });
    try {
        CopyFolderFiles(ReportFolderOf(site.SiteID), folder);
    } catch (const Exception &error) {
        site.ShowMessage(tr("Report saving error. Some reports may be marked read-only or in use by another application. Check this and "
                            "retry to save the reports. Please also make sure you have enough free space on your hard drive.")
                             + u'\n' + error.text(), core::LogError);
        return false;
    }
    site.Datas().StoreHistory(scan);
    // Comes after StoreHistory(), so that a folder without an entry in the history is removed as
    // well if that call throws.
    unlisted.dismiss();
    return true;
}

Ref<jxReport::IjxReport> OpenReport(const QString &fileName)
{
    malloc_trim(0); // each worker would keep the memory of the last report that it rendered
    // The type of the report is known from the file alone: its "report::id", such as "A40", is
    // read before the rows are loaded.
    const auto report = core::manager<jxReport::IreportManager>("jxReport")->CreateReport(ReadReportFile(fileName, {})["report::id"].toString());
    LoadReport(*report, fileName);
    return report;
}

void LoadReport(jxReport::IjxReport &report, const QString &fileName)
{
    const auto data = report.GetData();
    // Has to be complete before the rows are read below, as it decides how many of them each list
    // may show.
    TShownRows shown(fileName);
    Ref<jxFactory::IjxTable> table;
    const QVariantMap params = ReadReportFile(fileName,
        [&](const QString &id, const QXmlStreamAttributes &row) {
            // Rows belong to the table announced last; one that came before the first table would
            // be dropped.
            if (table)
                shown.Add(*table, id, row);
        },
        [&](const QString &id, const QXmlStreamAttributes &attributes) {
            table = data->Table(id);
            for (const QXmlStreamAttribute &attribute : attributes)
                table->SetValue(attribute.name().toString(), attribute.value().toString());
        });
    for (const auto &[name, value] : params.asKeyValueRange())
        data->Params()->SetValue(name, value);
    // Set after the file's own parameters, so the user's present setting wins over a value of that
    // name in the file. Without a stored setting it is false.
    data->Params()->SetValue("report::localize", zqVaxoUtils::TZQStorage().ReadVariant("KERNEL", "reports.localization", false).toBool());
}

} // namespace radovoz
