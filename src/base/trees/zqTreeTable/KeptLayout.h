#pragma once
// What the user has made of a table's columns, by their ids. It also holds columns that the table doesn't have just now.
#include "zqStSkinTree/uBaseVirtualTree.h"
#include <QMap>

namespace zqTreeTable {

struct KeptLayout
{
    QList<int> order;
    QMap<int, int> widths; // negative: hidden
    std::vector<zqStSkinTree::TSort> sorts;

    // The keys lie below the product's root. What can't be read is left out.
    static KeptLayout load(const QStringList &keys);
    void save(const QStringList &keys) const;
};

// The ids, and those of `others` that they lack, each behind the one that it follows there.
QList<int> joined(QList<int> ids, const QList<int> &others);

} // namespace zqTreeTable
