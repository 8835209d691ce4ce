#pragma once
// Excel 97-2003 workbooks.
//
//     TWorkbook book;
//     TWorksheet &sheet = book.addSheet(tr("Rankings"));
//     sheet.cell(0, 2).setValue(1234).restyle([](TCellStyle &style) { style.bold = true; });
//     sheet.range(0, 3, 4, 3).merge().setValue("A text over five columns");
//     book.save(fileName);
//
// Columns and rows count from 0; widths, heights and pictures are measured in pixels of a 96 dpi screen. A sheet has 256 columns.
// It may have any number of rows: a file's sheets end at 65,536, so the rest goes on to sheets of its own.
#include <QColor>
#include <QDateTime>
#include <QHash>
#include <QSize>
#include <QString>
#include <QVariant>
#include <array>
#include <deque>
#include <functional>
#include <map>
#include <vector>

namespace XLSWritePackage {

enum class THorizontal : quint8 { General, Left, Center, Right, Justify = 5 };
enum class TLine : quint8 { None, Thin, Medium, Thick = 5 };
enum TSide { LeftSide, RightSide, TopSide, BottomSide };
// Excel's own number formats, and one of ours: it shows them as the reader's system is set.
enum class TFormat : quint8 { General = 0, Integer = 3, Decimal = 4, Date = 14, Time = 20, ExactTime = 21, DateTime = 22, Thousandths = 164 };

struct TBorder
{
    TLine line = TLine::None;
    QRgb color = 0; // without opacity: the window's text colour
    bool operator==(const TBorder &) const = default;
};

struct TCellStyle
{
    QString fontName = "Arial";
    int fontSize = 10; // points
    bool bold = false, italic = false, underline = false, strikeOut = false, wrap = false;
    bool literal = false; // set with a text that looks like a formula, so that editing the cell doesn't make it one
    QRgb color = 0, background = 0; // without opacity: automatic
    THorizontal align = THorizontal::General;
    quint8 indent = 0; // from the edge at which the text is aligned, in steps of about 9 pixels
    TFormat format = TFormat::General;
    std::array<TBorder, 4> borders; // by TSide
    bool operator==(const TCellStyle &) const = default;
};

class TWorkbook;
class TWorksheet;

// Cells of a sheet, as a handle that lives as long as its workbook.
class TRange
{
public:
    TRange(TWorksheet &sheet, int column, int row, int lastColumn, int lastRow);

    TRange merge(); // the cells become one, which shows the first one's value
    // A number, date, time, truth value or text. A text stays one, whatever it begins with; nothing leaves the cell empty.
    TRange setValue(const QVariant &value);
    QVariant value() const; // of the first cell
    TRange setLink(const QString &address);
    const TCellStyle &style() const; // of the first cell, until the next call that changes styles

    template<class Change>
    TRange restyle(Change &&change)
    {
        for (int row = m_row; row <= m_lastRow; ++row) {
            for (int column = m_column; column <= m_lastColumn; ++column) {
                TCellStyle style = TRange(m_sheet, column, row, column, row).style();
                change(style);
                setStyle(column, row, style);
            }
        }
        return *this;
    }

    int column() const { return m_column; }
    int row() const { return m_row; }

private:
    void setStyle(int column, int row, const TCellStyle &style);

    TWorksheet &m_sheet;
    int m_column, m_row, m_lastColumn, m_lastRow;
};

class TWorksheet
{
public:
    TWorksheet(TWorkbook &book, const QString &name) : m_book(book), m_name(name) {}
    TWorksheet(const TWorksheet &) = delete;

    void setName(const QString &name) { m_name = name; } // what Excel can't show in a name is changed when the book is saved
    void setGridLines(bool shown) { m_gridLines = shown; }

    TRange cell(int column, int row) { return {*this, column, row, column, row}; }
    TRange range(int column, int row, int lastColumn, int lastRow) { return {*this, column, row, lastColumn, lastRow}; }

    int columnWidth(int column) const;
    void setColumnWidth(int column, int pixels) { m_widths[column] = pixels; }
    int rowHeight(int row) const;
    void setRowHeight(int row, int pixels);

    // Puts a picture (any kind that Qt reads) with its corner on a cell and gives its size: none when it can't be read.
    QSize addPicture(int column, int row, const QByteArray &picture);

private:
    friend class TRange;
    friend class Writer;
    enum Kind : quint8 { Empty, Number, Truth, Text };
    struct Cell
    {
        double number = 0; // of a text: its index
        quint16 style = 0;
        Kind kind = Empty;
        bool used = false;
    };
    struct Row
    {
        std::vector<Cell> cells;
        int height = 0;
    };
    struct Merged
    {
        int column, row, lastColumn, lastRow;
    };
    struct Link
    {
        int column, row;
        QString address;
    };
    struct Picture
    {
        int column, row, blip;
    };
    Cell &at(int column, int row);
    const Cell *find(int column, int row) const;

    TWorkbook &m_book;
    QString m_name;
    bool m_gridLines = true;
    std::vector<Row> m_rows;
    std::map<int, int> m_widths;
    std::vector<Merged> m_merged;
    std::vector<Link> m_links;
    std::vector<Picture> m_pictures;
};

class TWorkbook
{
public:
    TWorkbook() { styleIndex({}); }
    TWorkbook(const TWorkbook &) = delete;

    TWorksheet &addSheet(const QString &name) { return m_sheets.emplace_back(*this, name); }
    // An older file stays until the new one is complete. What is called meanwhile may throw to cancel.
    void save(const QString &fileName, const std::function<void()> &meanwhile = [] {}) const;

private:
    friend class TRange;
    friend class TWorksheet;
    friend class Writer;
    struct Blip
    {
        QByteArray bytes;
        QSize size;
        bool jpeg;
        int uses = 0;
    };
    quint16 styleIndex(const TCellStyle &style);
    int textIndex(const QString &text);

    std::deque<TWorksheet> m_sheets;
    std::deque<TCellStyle> m_styles;
    QMultiHash<size_t, quint16> m_styleIndexes;
    std::vector<QString> m_texts;
    QHash<QString, int> m_textIndexes;
    std::vector<Blip> m_blips;
    QHash<QByteArray, int> m_blipIndexes; // by what the picture was added with
};

} // namespace XLSWritePackage
