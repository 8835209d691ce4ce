#pragma once
// Below a report while it is scanned: how far each query of the present stage is, or each linking page.
#include "Refcore/DezariScanUnit.h"
#include <QGroupBox>
#include <QTimer>

class QLabel;

namespace zqStSkinTree {
struct TColumn;
class TTree;
}

namespace Refreports {

class TScanPanel : public QGroupBox
{
public:
    explicit TScanPanel(const std::shared_ptr<const Refcore::TDezariScan> &scan);

    void Begin(); // a stage, or its rescan
    void End();

private:
    int addQueries(std::vector<zqStSkinTree::TColumn> &columns); // these give the number of rows
    int addRanks(std::vector<zqStSkinTree::TColumn> &columns);
    int addPages(std::vector<zqStSkinTree::TColumn> &columns);

    const std::shared_ptr<const Refcore::TDezariScan> m_scan;
    zqStSkinTree::TTree *const m_tree;
    QLabel *const m_status;
    QTimer m_refresh;
    QList<Refcore::TScanItem> m_pages;
    QString m_layout; // under which the stage's columns are kept; empty between stages
};

} // namespace Refreports
