/*
 * Runs one report build in steps and hands its result to a tree view. Execute() checks Stop before
 * each of its last two steps, while Attach() shows either Table or NewTree, with Table preferred.
 * The tree gets only a bare pointer to NewTree, so Detach() has to come before the builder goes.
 */
#include "JXSEBaseDlg/ReportThread.h"
#include "JXSEDlg/ReportNodes.h"
#include "zqStSkinBaseControl/uVTree.h"
#include "zqTreeTable/uTreeTable.h"

using namespace zqStSkinBaseControl;

namespace JXSEBaseDlg {

TReportThread::TReportThread() = default;
TReportThread::~TReportThread() = default;

void TReportThread::Execute(const std::function<void(int percent)> &progress)
{
    if (!Partial) {
        Dates = GetDates();
        Compared = JXSECmn::DatesCheck(Dates, Comparison);
        progress(10);
        MakeData();
    }
    progress(60);
    if (!Stop.stop_requested())
        MakeReport();
    progress(80);
    if (!Stop.stop_requested())
        FillReport();
}

JXSEDlg::TRootNode *TReportThread::NewRoot()
{
    NewTree = std::make_unique<TVirtualTree>();
    return NewTree->CreateRoot<JXSEDlg::TRootNode>();
}

void TReportThread::Attach(TstVTree &tree)
{
    BuildTree(tree);
    if (Table) {
        Table->Bind(&tree);
    } else if (NewTree) {
        tree.SetVT(NewTree.get());
        tree.UpdateTree();
    }
}

void TReportThread::Detach(TstVTree &tree)
{
    if (Table)
        Table->Bind(nullptr);
    else if (NewTree)
        tree.SetVT(nullptr);
    tree.Clear();
}

QString TReportThread::NoDataFile() const
{
    if (NoDataType == ndtCustomMessage)
        return CustomMessageFile;
    // The enum's value is part of the file name: ndtNotScan is 4 and gives
    // Templates/JXSENoData4.htm.
    return NoDataType == ndtByFilter ? QString("Templates/JXSENoFilter.htm") : QString("Templates/JXSENoData%1.htm").arg(NoDataType);
}

QString SplitReportText(const QString &text, bool first)
{
    // Only the first bar splits: "a|b|c" gives "a" and "b|c".
    const qsizetype bar = text.indexOf(u'|');
    return bar < 0 ? text : first ? text.left(bar) : text.mid(bar + 1);
}

} // namespace JXSEBaseDlg
