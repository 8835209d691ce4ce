/*
 * Lets the user choose a target for a report and writes it on a worker thread. SaveReport() asks
 * in the dialog on the calling thread, then starts the worker, where run() gives the tool's own
 * step the first chance and falls back to write(). When the worker ends, the tool's closing step
 * is called and the file is opened if that was wanted. Options and result are shared between both
 * sides, as SaveReport() has returned long before.
 */
#include "zqExport/ExportSave.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqBase/BaseThread.h"
#include "zqExport/SaveDlgEx.h"
#include "zqFileUtils/uFilesUtils.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QCheckBox>
#include <QDesktopServices>
#include <QMessageBox>
#include <QUrl>

namespace zqExport {
namespace {

// Fills in format, target and the wish to open the file. False means cancelled, with the options
// unchanged.
bool askTarget(TExportOptions &options, const QList<TExportFormat> &formats, bool &open, QWidget *window)
{
    TSaveDialogEx dialog(tr("Save Report"), options.Report.Project, window);
    QStringList filters;
    for (const TExportFormat &format : formats)
        filters << tr(format.Filter);
    dialog.setNameFilters(filters);
    dialog.selectFile(zqFileUtils::SafeFileName(options.Report.Name).replace(u' ', u'_'));
    if (dialog.exec() != QDialog::Accepted)
        return false;
    open = dialog.CheckBox().isChecked();
    // The filters were added in the order of formats, so the index of one fits the other; an index
    // out of range gives the first format.
    options.Format = formats.value(dialog.FilterIndex(), formats.first());
    options.TargetFile = dialog.FileName();
    if (options.Report.Name.isEmpty())
        options.Report.Name = QFileInfo(options.TargetFile).completeBaseName();
    return true;
}

// A report without a project, number 0, is logged under -1.
void log(const TExportOptions &options, const core::LogText &text)
{
    zqVaxoUtils::MessageToMeX(QStringLiteral("Main"), options.Report.Project ? options.Report.Project : -1, text, core::LogError);
}

void write(const TExportOptions &options)
{
    // Only the two page formats are made here. For another one OnExport must have written the file
    // and set IsWritten, or the export ends with this error.
    if (options.Format != WebPage && options.Format != WebArchive)
        throw Exception(tr("Error exporting the report to the specified format"));
    TExportPage page(options.Format == WebPage ? TExportPage::Folder : TExportPage::Archive, options.TargetFile);
    // Packing comes before the target is touched, so a report that can't be read leaves the old
    // file and its permissions alone.
    const QStringList missing = PackReport(options.Report, page);
    // The user has agreed to replace it.
    QFile old(options.TargetFile);
    if (old.exists() && !QFileInfo(old).isWritable() && !old.setPermissions(old.permissions() | QFile::WriteOwner))
        throw Exception(tr("Cannot save file. The file may be marked read-only"));
    page.Save();
    // Missing files are only logged; the export still counts as done.
    if (!missing.isEmpty())
        log(options, tr("The report could not be exported correctly. Cannot open the following files:\n") + missing.join(u'\n'));
}

// Catches whatever is thrown, so that no exception leaves the worker. OnExport gets the options
// themselves and may still change them, for example fill in the Html that write() then packs.
bool run(TExportOptions &options, const TExportSteps &steps)
{
    try {
        if (steps.OnExport)
            steps.OnExport(options);
        if (!options.IsWritten)
            write(options);
        return true;
    } catch (const Abort &) {
    } catch (...) {
        log(options, platform::currentExceptionText());
    }
    return false;
}

} // namespace

bool SaveReport(const TReportPage &report, const QList<TExportFormat> &formats, const TExportSteps &steps, QWidget *window)
{
    // With an OnExport step the page needn't exist yet, as that step may still make it.
    if (report.Html.isEmpty() && !steps.OnExport && !QFileInfo(report.FileName).isFile())
        return false;
    // Takes the first format as a start, so formats must not be empty.
    const auto options = std::make_shared<TExportOptions>(TExportOptions{report, formats.first(), {}});
    bool open = false;
    try {
        if (!askTarget(*options, formats, open, window))
            return false;
    } catch (const Exception &error) {
        QMessageBox::critical(window, tr("Error"), error.text());
        return false;
    }
    // Shared, because the lambdas below need it after this function has returned. It stays false
    // unless run() gets to its end.
    const auto isDone = std::make_shared<bool>(false);
    const auto worker = new zqBase::TBaseThread;
    worker->FreeOnTerminate = true;
    worker->OnRun = [=](zqBase::TBaseThread &thread) {
        *isDone = run(*options, steps);
        thread.Terminate();
    };
    // The closing step runs whether or not the export worked, and before the file is opened.
    worker->OnTerminate = [=](zqBase::TBaseThread &) {
        if (steps.OnAfterExport)
            steps.OnAfterExport();
        if (*isDone && open)
            QDesktopServices::openUrl(QUrl::fromLocalFile(options->TargetFile));
    };
    worker->Start();
    // True says only that the worker has started; how it ended shows in the log.
    return true;
}

} // namespace zqExport
