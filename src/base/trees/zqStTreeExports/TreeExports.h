#pragma once
// A tree as an HTML table or in a worksheet: its visible columns in their order, and all rows that aren't hidden, also those of
// closed groups. Any TTree will do: a tree table's, a TstVTree. Main thread only.
//
//     const QByteArray html = ustTreeExportHTM::ContentToHTMLAsUTF8(*tree, {.imageName = PicturesInto(folder), .urls = columnUrls});
#include "zqStSkinTree/uBaseVirtualTree.h"
#include <QLocale>
#include <QPoint>

namespace XLSWritePackage {
class TWorksheet;
}
namespace zqStSkinTree {
class TTree;
}

namespace zqStTreeExports {

using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

// Writes the picture and names its file; empty: no picture.
using TImageName = std::function<QString(const TNode &item, int column, const QIcon &picture)>;
TImageName PicturesInto(const QString &folder); // each once, as a PNG file; the names are without the folder

// Each may be left out. TstVTree::NodeOf() and ITreeTable::LocateItem() lead from an item to the tool's data.
struct TExportOptions
{
    Qt::Alignment alignment = Qt::AlignLeft; // of the table on its page
    std::function<void(bool &cancel, int total, int done)> progress = {}; // in rows
    TImageName imageName = {}; // without it there are no pictures
    QString folder = {};       // where a worksheet finds the files that imageName names
    // The address of a cell that is drawn as a link: what nodeUrl says, else urls[column] and the cell's text, else the cell's own.
    QStringList urls = {};
    std::function<void(const TNode &item, int column, QString &url)> nodeUrl = {};
    std::function<QString(const QString &text)> translator = {}; // for captions and cells with `translate`
    QLocale locale = {}; // in which its readers write numbers and dates
    std::function<void(const TNode &item, int column, QString &text)> cellText = {}; // may change what a cell says
};

namespace ustTreeExportHTM {

QByteArray ContentToHTMLAsUTF8(TTree &tree, const TExportOptions &options = {}); // a <table>; empty when cancelled
QString ContentToHTML(TTree &tree, const TExportOptions &options = {});          // the same without links

} // namespace ustTreeExportHTM

namespace ustTreeExportXLS {

// Writes from that cell on: the captions, then the rows below startNode, or all. The result is the column and the row after the block.
// Cancelling throws Abort, since a part of it has been written.
QPoint xlsExportLocalized(XLSWritePackage::TWorksheet &sheet, int column, int row, TTree &tree, const TExportOptions &options = {},
    const TNode *startNode = nullptr);
// The same without links; gives the next free row.
int xlsExport(XLSWritePackage::TWorksheet &sheet, int row, int column, TTree &tree, const TExportOptions &options = {},
    const TNode *root = nullptr);

} // namespace ustTreeExportXLS
} // namespace zqStTreeExports
