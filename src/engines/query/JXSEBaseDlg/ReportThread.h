#pragma once
// One build of a report page: it reads and computes on a worker, then the main thread shows the result at once. The page keeps the
// builder for as long as its result is on the screen, so what the rows point to can be its members.
//
// A report is either a tree table, which BuildTree() makes, or a model of nodes, which FillReport() makes.
#include "JXSEBaseDlg/SummaryInfo.h"
#include "JXSECmn/Comparison.h"
#include <stop_token>

namespace JXSEDlg {
class TRootNode;
}
namespace PlotwiseImpl {
class TXChart;
}
namespace zqStSkinBaseControl {
class TstVTree;
class TVirtualTree;
}
namespace zqTreeTable {
class ITreeTable;
}

namespace JXSEBaseDlg {

// Why a report has no rows; each has its page.
enum TNoDataType {
    ndtByFilter,
    ndtFirstPhaseScan,
    ndtSecondPhaseScanBegin,
    ndtForThisReportType,
    ndtNotScan,
    ndtNothingFound,
    ndtNoPartnerFound,
    ndtCustomMessage
};

class TReportThread
{
public:
    TReportThread();
    virtual ~TReportThread();

    // Set by the page.
    bool Partial = false; // another view of the same data: GetDates() and MakeData() are left out
    bool ScanRunning = false;
    int SubType = 0; // the view
    JXSECmn::TComparison Comparison;
    std::stop_token Stop; // nobody wants the result any more

    // Known before MakeData(), which may know better.
    QList<QDate> Dates;
    JXSECmn::TComparedDays Compared;

    // The result.
    Ref<zqTreeTable::ITreeTable> Table;
    std::unique_ptr<zqStSkinBaseControl::TVirtualTree> NewTree;
    TChangeSummary Counters;
    TKindCounts Kinds{};
    TNoDataType NoDataType = ndtByFilter;
    QString CustomMessageFile; // below the program folder
    bool ShowReport = false;   // also without rows

    void Execute(const std::function<void(int percent)> &progress); // the worker's steps
    void Attach(zqStSkinBaseControl::TstVTree &tree);
    void Detach(zqStSkinBaseControl::TstVTree &tree);
    QString NoDataFile() const;
    virtual void BuildChart(PlotwiseImpl::TXChart &) {} // main thread, when the page has a chart

protected:
    // On the worker, in this order. They touch neither the page nor anything that its tree shows.
    virtual QList<QDate> GetDates() { return {}; } // with a scan, newest first
    virtual void MakeData() {}
    virtual void MakeReport() {}
    virtual void FillReport() {}
    JXSEDlg::TRootNode *NewRoot(); // makes NewTree

    // On the main thread: makes the Table, or the tree's columns for NewTree.
    virtual void BuildTree(zqStSkinBaseControl::TstVTree &tree) = 0;
};

// One part of "On the screen|In the report"; without a bar both are the whole text.
QString SplitReportText(const QString &text, bool first);

} // namespace JXSEBaseDlg
