#pragma once
// Shows the rows of one of the journal's reports.
#include "journal/Reports.h"
#include "zqStSkinTree/TreeCtrl.h"

namespace journal {

class ReportTree : public zqStSkinTree::TTree
{
public:
    using Sorts = std::vector<zqStSkinTree::TSort>;

    ReportTree();
    void showRows(ReportType type, const std::shared_ptr<const Rows> &rows, const Sorts &sorts);
    Ref<IJournalNote> focusedNote() const; // or none

private:
    zqStSkinTree::TCell cellOf(const zqStSkinTree::TNode &node, Field field) const;

    const Ref<IJournalHelper> m_helper = journalHelper();
    std::shared_ptr<const Rows> m_rows; // the nodes point into them
};

} // namespace journal
