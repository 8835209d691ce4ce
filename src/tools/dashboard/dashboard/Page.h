#pragma once
// A profile in the window: a fixed line of projects, and below it for each report a title and a row of blocks.
#include "core/Events.h"
#include "dashboard/ReportQueue.h"
#include <QWidget>

class QLabel;
class QScrollArea;

namespace dashboard {

class TBlockView;

class TDashBoardReport : public QWidget
{
public:
    explicit TDashBoardReport(const TDashboardProfile &profile); // which has projects and reports; it begins to fill itself

    TReportQueue &Queue() { return m_queue; }
    const QList<Ref<core::ISiteGeneric>> &Projects() const { return m_projects; }
    void SmartRescanAll();
    QStringList TitleAdditions() const { return m_additions; } // of each report

private:
    bool eventFilter(QObject *watched, QEvent *event) override;
    QWidget *titleRow(int row, const TReportProfile &report);
    void nameReport(int row);
    void beginPeriods();
    void nameProjects();
    void placeLegend(int row);

    TReportQueue m_queue;
    const QList<Ref<core::ISiteGeneric>> m_projects;
    QStringList m_additions;
    QWidget *m_header; // lies in a strip that cuts it off, and moves sideways with the blocks
    QScrollArea *m_area;
    QList<QLabel *> m_names, m_titles, m_legends;
    QList<TBlockView *> m_views;
    core::Subscription m_projectChanges;
};

} // namespace dashboard
