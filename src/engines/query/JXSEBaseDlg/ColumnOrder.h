#pragma once
#include "zqdlgs/Dialogs.h"

namespace zqStSkinTree {
class TTree;
}

namespace JXSEBaseDlg {

// Which columns a report shows, and in what order; the first one stays as it is. OK changes the tree, whose header keeps the layout.
class TClmnOrderDlg : public zqdlgs::TdlgSimple3
{
public:
    explicit TClmnOrderDlg(zqStSkinTree::TTree &report);
    void accept() override;

private:
    struct TColumnInfo
    {
        int Index;
        QString Caption;
        bool Visible;
    };
    void fill(int focused);
    void move(int step);
    int place() const;

    zqStSkinTree::TTree &m_report, *m_list;
    QList<TColumnInfo> m_columns; // in their order on the screen
    QPushButton *m_up, *m_down;
};

} // namespace JXSEBaseDlg
