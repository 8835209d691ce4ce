#pragma once
// What report pages and history dialogs do with their trees, whether these show a tree table or a model of nodes.
#include "zqStSkinTree/TreeCtrl.h"

namespace JXSEDlg {

using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

bool CheckReportTreeData(TTree &tree); // it shows a row

// Quick navigation: an entry for each top row.
void BuildNavigationTree(TTree &list, TTree &tree, QLabel &total);
void JumpTo(TTree &tree, const TNode &entry);

// Where the reader is, to come back there when the rows have been made anew.
struct TTreePlace
{
    QPoint Scrolled;
    QStringList Focused; // the first cells of its row and those above it
    int Row = 0, Column = 0;
    QSet<QStringList> Turned; // the groups, named in the same way, that the reader has opened or closed
};
TTreePlace GetTreePlace(TTree &tree);
void SetTreePlace(TTree &tree, const TTreePlace &place);

// "Width_Date=100,Sort_Date=1,Visible_Date=1,…"; what fits no column is skipped.
QString GetTreeColumnsSettings(const TTree &tree);
void SetTreeColumnsSettings(TTree &tree, const QString &text);
void ShowAllTreeColumns(TTree &tree);

// The visible columns in their order, with their captions: UTF-8, and for the user's spreadsheet.
QByteArray TreeToCSV(TTree &tree);

} // namespace JXSEDlg
