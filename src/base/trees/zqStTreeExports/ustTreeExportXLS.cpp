/*
 * Writes the content of a tree into a worksheet, captions first and the rows below them. Both
 * entry points build a Content and pass it to writeBlock(), which maps the tree's columns to the
 * sheet's and leaves values, styles and pictures to a SheetWriter. The result tells the caller
 * where the block ends, so that something else can follow it. When Content::goOn() refuses, an
 * Abort is thrown, and nothing here takes back the cells written by then.
 */
#include "XLSWritePackage/Workbook.h"
#include "platform/objects/Exception.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStTreeExports/Content.h"
#include <QBuffer>
#include <QDir>
#include <QPainter>

using namespace XLSWritePackage;

namespace zqStTreeExports::ustTreeExportXLS {

namespace {

constexpr int pictureRoom = 18, indentOfPicture = 2, indentOfLevel = 2, deepestIndent = 15, changeWidth = 56, letterWidth = 8;

THorizontal sideOf(Qt::Alignment align)
{
    return align & Qt::AlignRight ? THorizontal::Right : align & Qt::AlignHCenter ? THorizontal::Center : THorizontal::Left;
}

TFormat formatOf(const QVariant &value)
{
    // Dates are told by their type, numbers by their fraction: 12.0 becomes Integer and 12.5
    // General. Without a valid value the format is General too.
    if (value.typeId() == QMetaType::QDate || value.typeId() == QMetaType::QDateTime)
        return value.typeId() == QMetaType::QDate ? TFormat::Date : TFormat::DateTime;
    return value.isValid() && value.toDouble() == std::trunc(value.toDouble()) ? TFormat::Integer : TFormat::General;
}

class SheetWriter
{
public:
    SheetWriter(TWorksheet &sheet, const TExportOptions &options) : m_sheet(sheet), m_folder(options.folder) {}

    void writeCaption(TRange range, const QString &caption, Qt::Alignment align)
    {
        range.setValue(caption).restyle([&](TCellStyle &style) {
            style.bold = true;
            style.align = sideOf(align);
            style.borders[BottomSide].line = TLine::Thin;
        });
    }

    void writeCell(TRange range, const ExportedCell &cell, int level)
    {
        // The typed value goes before the text, so that a number or date stays one in the sheet. A
        // cell with neither gets an invalid QVariant, not an empty string.
        range.setValue(cell.value.isValid() ? cell.value : cell.text.isEmpty() ? QVariant() : cell.text);
        if (!cell.url.isEmpty())
            range.setLink(cell.url);
        // The picture comes before the style, since the indent below makes room for it only if it
        // was really added.
        const bool pictured = !cell.pictures.isEmpty() && m_sheet.addPicture(range.column(), range.row(), strip(cell.pictures, level)).isValid();
        range.restyle([&](TCellStyle &style) {
            style.bold = cell.bold;
            style.underline = !cell.url.isEmpty();
            style.wrap = cell.text.contains(u'\n');
            style.color = cell.color.isValid() ? cell.color.rgba() : 0;
            style.align = sideOf(cell.align);
            style.format = formatOf(cell.value);
            // Only cells on the left are indented. Level 3 with two pictures gives 3 * 2 + 2 * 2 =
            // 10; level 7 with one would give 16 and is held at 15.
            if (style.align == THorizontal::Left)
                style.indent = quint8(qMin(deepestIndent, level * indentOfLevel + (pictured ? int(cell.pictures.size()) * indentOfPicture : 0)));
        });
    }

private:
    // A sheet's pictures begin at a cell's corner, so those of a cell become one, with the row's indent before them.
    const QByteArray &strip(const QStringList &names, int level)
    {
        // Rows with the same pictures at the same level share one PNG. The entry starts empty and
        // is filled below. The reference that is returned points into the hash, so it holds only
        // until another entry is added.
        QByteArray &png = m_strips[{names, level}];
        if (!png.isEmpty())
            return png;
        // One picture at level 2 makes an image 3 * 18 = 54 wide. It is painted at x = 36, and the
        // transparent part before it is the indent.
        QImage image((level + int(names.size())) * pictureRoom, 16, QImage::Format_ARGB32_Premultiplied);
        image.fill(Qt::transparent);
        QPainter painter(&image);
        for (const QString &name : names)
            painter.drawImage(QRect(level++ * pictureRoom, 0, 16, 16), QImage(m_folder.filePath(name)));
        // save() reads the image below, so painting on it has to be finished.
        painter.end();
        QBuffer buffer(&png);
        image.save(&buffer, "png");
        return png;
    }

    TWorksheet &m_sheet;
    const QDir m_folder;
    QHash<std::pair<QStringList, int>, QByteArray> m_strips;
};

QPoint writeBlock(TWorksheet &sheet, QPoint corner, const TTree &tree, const Content &content, const TExportOptions &options)
{
    SheetWriter writer(sheet, options);
    // A change or day stands in a column of its own, so that the number beside it stays one.
    std::vector<int> starts{corner.x()};
    // starts[i] becomes the sheet column of the i-th tree column, and the last entry the first
    // free one. From column 2, with changes only in the second of three columns, it holds 2, 3, 5
    // and 6.
    for (const int column : content.columns) {
        const int x = starts.back(), last = x + content.hasChanges(column);
        TRange caption = sheet.range(x, corner.y(), last, corner.y());
        writer.writeCaption(last > x ? caption.merge() : caption, content.caption(column), content.column(column).align);
        const int width = qMax(tree.columnWidth(column), int(content.caption(column).size()) * letterWidth);
        // The width only ever grows, so a block doesn't narrow the columns of another one on the
        // same sheet. Where a change column stands beside, the value gives up room for it: 200
        // becomes 144.
        sheet.setColumnWidth(x, qMax(sheet.columnWidth(x), width - (last - x) * changeWidth));
        starts.push_back(last + 1);
    }
    int y = corner.y() + 1;
    size_t done = 0;
    for (const auto &[node, level] : content.rows) {
        if (!content.goOn(done++))
            throw Abort();
        for (size_t i = 0; i < content.columns.size(); ++i) {
            const ExportedCell cell = content.cell(*node, content.columns[i]);
            writer.writeCell(sheet.cell(starts[i], y), cell, i ? 0 : level);
            // Change and day share the neighbouring cell. Trimming removes the blank between them
            // when one is missing, and leaves nothing to write when both are. Only a change brings
            // a color along.
            if (const QString beside = QString(cell.change + u' ' + cell.day).trimmed(); !beside.isEmpty())
                sheet.cell(starts[i] + 1, y).setValue(beside).restyle([&](TCellStyle &style) { style.color = cell.change.isEmpty() ? 0 : cell.changeColor.rgba(); });
        }
        ++y;
    }
    // Asked again after the last row, so that a refusal during that row isn't taken for a finished
    // block.
    if (!content.goOn(done))
        throw Abort();
    // y already stands one below the last row, and the last start one behind the last column.
    return {starts.back(), y};
}

} // namespace

QPoint xlsExportLocalized(TWorksheet &sheet, int column, int row, TTree &tree, const TExportOptions &options, const TNode *startNode)
{
    return writeBlock(sheet, {column, row}, tree, Content(tree, options, true, startNode), options);
}

int xlsExport(TWorksheet &sheet, int row, int column, TTree &tree, const TExportOptions &options, const TNode *root)
{
    return writeBlock(sheet, {column, row}, tree, Content(tree, options, false, root), options).y();
}

} // namespace zqStTreeExports::ustTreeExportXLS
