#pragma once
// Fills a sheet from left to right and from top to bottom, and gives its columns the widths that their texts need.
#include "jxReportTree/CssStyles.h"
#include <QFontMetrics>
#include <QLocale>

namespace jxReportTree {

using XLSWritePackage::TRange;
using XLSWritePackage::TWorksheet;

// Texts that are numbers, dates or times to readers of that locale become values. What would lose characters on the way, such
// as "007" or "+3", stays a text.
class TvalueReader
{
public:
    explicit TvalueReader(const QLocale &locale);
    QVariant read(const QString &text) const;

private:
    QLocale m_locale;
    QStringList m_dates, m_moments, m_times;
};

XLSWritePackage::TFormat FormatOf(const QVariant &value);

class TexcelSheet
{
public:
    using Look = TcellStyles::Look;
    TexcelSheet(TWorksheet &sheet, const QLocale &locale, const QString &styleSheet);

    int column() const { return m_column; }
    int row() const { return m_row; }
    void setColumn(int column) { m_column = column; }
    void newLine();

    // A line of text that may run over all columns.
    TRange writeLine(const QString &text, const QString &cssClass);
    TRange writeCell(const QString &text, const Look &look, QVariant value = {}); // without a value it may be read from the text
    void writeCaption(const QString &text, const Look &look, int span);
    // The row becomes as high as the picture, and a cell's column as wide. False when it can't be read.
    enum Place { InCell, OverCells };
    bool writePicture(const QByteArray &picture, Place place = InCell);

    void fill(int columns, const Look &look); // from the row's start
    void drawOutline(int firstRow, int lastRow, int columns, const Look &look);
    void finish(); // gives the columns their widths

private:
    // A text that may run on over empty cells, up to the next one that isn't or, with no end, up to the last column.
    struct Text
    {
        int column = -1, end = -1, width = 0;
    };
    struct Caption
    {
        int row, column, span;
        QString text;
        QFontMetrics font;
    };
    TRange write(const QVariant &value, const TCellStyle &style, int span);
    const QFontMetrics &fontOf(const TCellStyle &style);
    void endText(int end);
    int widthOf(int column) const;
    int widthOf(int column, int end) const;
    void widen(int column, int width);
    void fit(const Caption &caption);

    TWorksheet &m_sheet;
    TvalueReader m_reader;
    TcellStyles m_styles;
    std::map<std::tuple<QString, int, bool, bool>, QFontMetrics> m_fonts;
    int m_column = 0, m_row = 0, m_height = 0;
    std::map<int, int> m_widths;
    Text m_last;
    std::vector<Text> m_texts;
    std::vector<Caption> m_captions;
};

} // namespace jxReportTree
