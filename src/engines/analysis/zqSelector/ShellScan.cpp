/*
 * Walks the checked files and folders depth first and reports what fits the kinds and masks. run()
 * takes the marks one by one, scanFolder() descends and report() filters and numbers. A stop
 * travels up as false through the nested calls, and "after" is still called then, though not when
 * an exception ends the walk.
 */
#include "zqSelector/ShellScan.h"
#include "platform/system/Responds.h"
#include <QDir>

namespace zqSelector {

// Marks and calls are kept by reference, so they must outlive the walk.
TShellScan::TShellScan(const zqFileCtrls::FolderMarks &marks, const QString &masks, int kinds, const ScanCalls &calls,
                       const std::function<bool()> &stopped)
    : m_marks(marks), m_masks(zqFileCtrls::FileMasks(masks)), m_kinds(kinds), m_calls(calls), m_stopped(stopped)
{
}

void TShellScan::run()
{
    if (m_calls.before)
        m_calls.before();
    for (auto mark = m_marks.cbegin(); mark != m_marks.cend() && !m_stopped(); ++mark) {
        if (!mark.value())
            continue;
        // Asked before QFileInfo touches the path; it throws when a share is away.
        platform::requireAnswer(mark.key());
        const QFileInfo item(mark.key());
        if (item.isFile())
            report(item);
        else if (!scanFolder(mark.key()))
            break;
    }
    if (m_calls.after)
        m_calls.after();
}

bool TShellScan::scanFolder(const QString &folder)
{
    const QFileInfo info(folder);
    // A missing or already visited folder returns true, since false would end the whole walk.
    if (!info.isDir() || m_seen.contains(info.canonicalFilePath()))
        return true;
    m_seen.insert(info.canonicalFilePath());
    report(info);
    for (const QFileInfo &item : QDir(folder).entryInfoList(QDir::Dirs | QDir::Files | QDir::NoDotAndDotDot, QDir::Name)) {
        if (m_stopped())
            return false;
        if (m_marks.contains(item.filePath())) // unchecked, or has its own turn
            continue;
        if (!item.isDir())
            report(item);
        else if (!scanFolder(item.filePath()))
            return false;
    }
    return true;
}

void TShellScan::report(const QFileInfo &item)
{
    const bool isFolder = item.isDir();
    // Masks apply to files only. The number grows just for what is reported, so it has no gaps.
    if (m_kinds & (isFolder ? Folders : Files) && (isFolder || m_masks.match(item.fileName()).hasMatch()))
        m_calls.found({item.filePath(), isFolder, ++m_count});
}

} // namespace zqSelector
