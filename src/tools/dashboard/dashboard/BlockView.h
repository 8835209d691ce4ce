#pragma once
// One block of the page: its chart, its table or why it has neither; below that what is being done for it, and the way to its tool.
#include "dashboard/ReportQueue.h"
#include <QWidget>

class QLabel;
class QProgressBar;

namespace dashboard {

class TBlockView : public QWidget
{
public:
    TBlockView(const TBlockReport &block, std::function<void()> rescan); // the block has to stay where it is

    void ShowState();
    void ShowContent();
    void ShowLegend(bool shown);

private:
    void resizeEvent(QResizeEvent *event) override;
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }
    QWidget *newContent();
    void openInTool();
    void arrange();

    const TBlockReport &m_block;
    const std::function<void()> m_rescan;
    QWidget *m_content = nullptr, *m_link;
    QLabel *m_status;
    QProgressBar *m_progress = nullptr;
    int m_contentHeight;
};

} // namespace dashboard
