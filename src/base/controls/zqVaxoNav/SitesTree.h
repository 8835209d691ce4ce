#pragma once
// All projects below their folders, each with a check box. Its menu checks, unchecks, expands and collapses all.
// OnNodeCheck tells of each change by the user.
#include "zqStSkinTree/TreeCtrl.h"

namespace zqVaxoNav {

class TSitesTree : public zqStSkinTree::TTree
{
public:
    explicit TSitesTree(const QList<int> &checked); // ids; those of no project are skipped

    int Limit = 0;                    // of checked projects: further ones stay unchecked. 0: none
    std::function<void()> OnRefused;  // once for a click that went beyond it

    QList<int> Checked() const; // from top to bottom
    void CheckAll(bool checked); // as by the user
    void ShowCheckedOnly(bool only); // hides what is unchecked now

private:
    void keepLimit();

    std::vector<zqStSkinTree::TNode *> m_projects;
    QList<int> m_accepted; // what was checked before the user's last change
    bool m_checkedOnly = false;
};

} // namespace zqVaxoNav
