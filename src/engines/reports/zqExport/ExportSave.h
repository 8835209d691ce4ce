#pragma once
// Saves a report that a tool shows: the user chooses file and format, a worker writes it, and it is opened if the user wants.
//
//     const TExportSteps steps{
//         .OnExport = [this](TExportOptions &options) { // on the worker: writes what isn't made of the page
//             if (options.Format == CommaSeparated)
//                 writeCsv(options.TargetFile), options.IsWritten = true;
//         },
//         .OnAfterExport = [this] { unlock(); }}; // on the main thread, also after a failure
//     if (!SaveReport({.FileName = page, .Name = title, .Project = project}, {WebPage, WebArchive, CommaSeparated}, steps))
//         unlock();
#include "zqExport/Exporter.h"
#include <functional>

class QWidget;

namespace zqExport {

struct TExportFormat // or a tool's own
{
    int Id;
    const char *Filter;
    bool operator==(const TExportFormat &other) const { return Id == other.Id; }
};
inline constexpr TExportFormat WebPage{1, "Web Page, complete (*.html *.htm)"}, WebArchive{2, "Web Archive, single file (*.mht)"},
    CommaSeparated{3, "Comma-Separated Variable file (*.csv)"}, AdobePdf{4, "Adobe PDF file (*.pdf)"},
    ExcelSheet{5, "Microsoft Excel Sheet (*.xls)"};

struct TExportOptions
{
    TReportPage Report; // may get its Html only now
    TExportFormat Format;
    QString TargetFile;
    bool IsWritten = false;
};

struct TExportSteps
{
    std::function<void(TExportOptions &)> OnExport = {}; // Abort ends the export in silence, another exception is logged
    std::function<void()> OnAfterExport = {};
};

// False: cancelled, or there is no such page; nothing is called then. Main thread.
bool SaveReport(const TReportPage &report, const QList<TExportFormat> &formats = {WebPage, WebArchive},
                const TExportSteps &steps = {}, QWidget *window = nullptr);

} // namespace zqExport
