#pragma once
// How often, how early and how densely the page's keywords stand in one of its texts.
#include "zqStSkinTree/TreeCtrl.h"
#include "zqwtool/Uwordtool.h"

namespace Headedit {

class KeywordTable : public zqStSkinTree::TTree
{
public:
    struct Row
    {
        QString keyword;
        double frequency = 0, prominence = 0, weight = 0;
        bool atBegin = false, atEnd = false, repeated = false;
    };
    // What the third column holds; whether the keyword is among the first and last words.
    enum Kind { Shares, Counts, WithPlaces };

    explicit KeywordTable(const QString &prominence = {}, Kind kind = Shares);
    bool setRows(const std::vector<Row> &rows); // true: a keyword follows itself
    bool count(const QStringList &keywords, const QString &text);
    QSize minimumSizeHint() const override;

private:
    std::vector<Row> m_rows;
};

// The mark of what lies in a page's template, as a column's only content.
void showLock(zqStSkinTree::TCell &cell, bool locked);
// "Keyword repeats!" with its mark, hidden at first.
QWidget *repeatsWarning(const QString &name);

} // namespace Headedit
