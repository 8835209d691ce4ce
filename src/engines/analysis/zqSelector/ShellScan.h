#pragma once
#include "zqFileCtrls/ShellTree.h"
#include "zqSelector/ShellSelect.h"
#include <QSet>

class QFileInfo;

namespace zqSelector {

// One walk over what is checked.
class TShellScan
{
public:
    enum Kind { Files = 1, Folders = 2 };
    TShellScan(const zqFileCtrls::FolderMarks &marks, const QString &masks, int kinds, const ScanCalls &calls,
               const std::function<bool()> &stopped);
    void run();

private:
    bool scanFolder(const QString &folder); // false: stopped
    void report(const QFileInfo &item);

    const zqFileCtrls::FolderMarks &m_marks;
    const QRegularExpression m_masks;
    const int m_kinds;
    const ScanCalls &m_calls;
    const std::function<bool()> m_stopped;
    QSet<QString> m_seen; // folders without links in their path: a link may lead back up
    unsigned m_count = 0;
};

} // namespace zqSelector
