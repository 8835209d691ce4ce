#pragma once
// What both kinds of export take from a tree.
#include "zqStTreeExports/TreeExports.h"
#include <QColor>

namespace zqStTreeExports {

struct ExportedCell
{
    QString text;      // with its check mark and what stands below it
    QVariant value;    // a number or date, when that is what the text says
    QString day;       // of an earlier number: "(9 Mar 2026)"
    QString change;    // "(▲3)"
    QColor changeColor;
    QString url;
    QStringList pictures;
    QColor color;      // invalid for the usual one
    bool bold = false;
    Qt::Alignment align;
};

class Content
{
public:
    Content(TTree &tree, const TExportOptions &options, bool withLinks, const TNode *start = nullptr);

    struct Row
    {
        const TNode *node;
        int level;
    };
    std::vector<int> columns; // the visible ones, from left to right
    std::vector<Row> rows;

    const zqStSkinTree::TColumn &column(int index) const;
    QString caption(int column) const;
    ExportedCell cell(const TNode &node, int column) const;
    bool hasChanges(int column) const;
    [[nodiscard]] bool goOn(size_t done) const; // tells the progress

private:
    void collect(const TNode &parent, int level);
    QString urlOf(const TNode &node, int column, const zqStSkinTree::TCell &cell) const;

    const TTree &m_tree;
    const TExportOptions &m_options;
    const bool m_withLinks;
};

} // namespace zqStTreeExports
