#pragma once
// The last line of the audit's window: the scan's figures, a gauge, and a sentence.
#include "radovoz/Site.h"
#include <QStatusBar>

class QLabel;
class QProgressBar;

namespace radovoz {

class TAuditStatusBar : public QStatusBar
{
public:
    TAuditStatusBar();

    void ShowCounters(const TSite &site); // of the last scan; the site is open and no scan runs
    void ShowProgress(int seconds, const TScanProgress &progress, TScanMode mode);
    void ClearCounters();
    void ShowGauge(const QString &text, int percent = -1); // -1: nobody knows
    void HideGauge();
    void ShowStatusText(const QString &text);

private:
    enum Counter { Time, Pages, Objects, Checked, Errors, Orphaned };
    void tell(Counter counter, const QString &text);
    void showCounts(int seconds, const TAuditCounts &counts);

    std::array<QLabel *, Orphaned + 1> m_counters;
    QWidget *m_gauge;
    QProgressBar *m_progress;
    QLabel *m_gaugeText, *m_text;
};

QString ConnectionModeText(const TSite &site); // "Checking links (no proxy)"

} // namespace radovoz
