#pragma once
// Which columns of a list show, where and how wide, as the tool stores it: "1,-1,0,220; 2,0,1,80; ".
#include <QList>
#include <QString>

namespace zqStSkinTree {
class TTree;
}

namespace Allyscout {

struct TColumnsParams
{
    int Id = 0; // the first column is 1
    bool Visible = true;
    int Position = 0, Width = 150;
    bool operator==(const TColumnsParams &) const = default;
};

QList<TColumnsParams> GetColumns(const QString &layout);
QString SetColumns(const QList<TColumnsParams> &columns);
QList<TColumnsParams> GetVisibleColumns(const zqStSkinTree::TTree &tree);
void SetVisibleColumns(zqStSkinTree::TTree &tree, QList<TColumnsParams> columns); // passes over a layout of other columns

// After setColumns(): brings back what is stored under the key, and stores there what the user changes from now on.
void KeepLayout(zqStSkinTree::TTree &tree, const QString &key);

} // namespace Allyscout
