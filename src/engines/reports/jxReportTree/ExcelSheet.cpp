/*
 * Writes a report into a worksheet, cell by cell. TvalueReader turns texts into typed values and
 * FormatOf() picks the format by type. TexcelSheet keeps a position in the sheet, gathers the
 * height of the current row, and notes the widths that texts, pictures and captions need.
 * newLine() has to close a row, and finish() comes last, because a text may run over columns whose
 * widths are known only then.
 */
#include "jxReportTree/ExcelSheet.h"
#include "jxRenderer/Tree.h"
#include "zqUtils/PatternFormat.h"
#include <QRegularExpression>
#include <cmath>

using XLSWritePackage::TBorder;
using XLSWritePackage::TFormat;
using XLSWritePackage::THorizontal;

namespace jxReportTree {

TvalueReader::TvalueReader(const QLocale &locale) : m_locale(locale)
{
    m_dates = {zqUtils::ShortDateFormat(locale), "yyyy-MM-dd"};
    m_times = {zqUtils::LongTimeFormat(locale), locale.timeFormat(QLocale::ShortFormat), "HH:mm", "HH:mm:ss"};
    for (const QString &day : m_dates) {
        // Two dates with four times each make eight patterns, with a single blank between date and
        // time.
        for (const QString &time : m_times)
            m_moments << day + ' ' + time;
    }
}

QVariant TvalueReader::read(const QString &text) const
{
    // A cheap test before the many patterns: digits, then up to twelve other characters, then a
    // digit. Times such as "12:30" pass as well.
    static const QRegularExpression date("^\\d+\\D{1,12}\\d", QRegularExpression::UseUnicodePropertiesOption);
    if (text.size() > 30)
        return text;
    QString number = zqUtils::PlainNumber(text, m_locale);
    if (number.isEmpty())
        number = zqUtils::PlainNumber(text, QLocale::c());
    // Whether there is a point decides the type, and with it the format later. Longer numbers go
    // on, and a plain row of 16 digits fails the date test and stays a text.
    if (!number.isEmpty() && std::abs(number.toDouble()) < 1e15) // Excel keeps 15 digits
        return number.contains('.') ? QVariant(number.toDouble()) : QVariant(number.toLongLong());
    if (!date.match(text).hasMatch())
        return text;
    for (const QString &pattern : m_dates) {
        if (const QDate day = m_locale.toDate(text, pattern); day.isValid())
            return day;
    }
    for (const QString &pattern : m_moments) {
        if (const QDateTime moment = m_locale.toDateTime(text, pattern); moment.isValid())
            return moment;
    }
    for (const QString &pattern : m_times) {
        if (const QTime time = m_locale.toTime(text, pattern); time.isValid())
            return time;
    }
    return text;
}

TFormat FormatOf(const QVariant &value)
{
    switch (value.typeId()) {
    case QMetaType::LongLong: return TFormat::Integer;
    case QMetaType::Double: {
        const double hundredths = value.toDouble() * 100;
        // 12.5 gives 1250 and two decimals are enough; 0.125 gives 12.5 and needs three. The
        // tolerance is for products like 0.07 * 100, which aren't quite whole.
        return std::abs(hundredths - std::round(hundredths)) < 1e-6 ? TFormat::Decimal : TFormat::Thousandths;
    }
    case QMetaType::QDate: return TFormat::Date;
    case QMetaType::QDateTime: return TFormat::DateTime;
    case QMetaType::QTime: return value.toTime().second() ? TFormat::ExactTime : TFormat::Time;
    // Texts end here, and writeCell() takes General to mean that the value is no number.
    default: return TFormat::General;
    }
}

TexcelSheet::TexcelSheet(TWorksheet &sheet, const QLocale &locale, const QString &styleSheet)
    : m_sheet(sheet), m_reader(locale), m_styles(styleSheet)
{
    sheet.setGridLines(false);
}

void TexcelSheet::newLine()
{
    // Nothing follows in this row, so its last text may run on to the last column.
    endText(-1);
    if (m_sheet.rowHeight(m_row) < m_height)
        m_sheet.setRowHeight(m_row, m_height);
    // What the row couldn't take is covered by the next rows at the heights they have. If 600 are
    // needed, the row holds 545 and the next ones 20 each, three more are used up.
    while ((m_height -= m_sheet.rowHeight(m_row)) > 0) // a picture that is higher than any row
        ++m_row;
    m_height = 0;
    m_column = 0;
    ++m_row;
}

// Replaces the whole style of the cells, moves past them and lets the row grow to the font's
// height. It notes no widths; that is up to the callers.
TRange TexcelSheet::write(const QVariant &value, const TCellStyle &style, int span)
{
    TRange cells = m_sheet.range(m_column, m_row, m_column + span - 1, m_row).restyle([&](TCellStyle &cell) { cell = style; });
    m_column += span;
    m_height = std::max(m_height, fontOf(style).height() + 4);
    return (span > 1 ? cells.merge() : cells).setValue(value);
}

// The text's width is not noted, so a long line doesn't widen the first column.
TRange TexcelSheet::writeLine(const QString &text, const QString &cssClass)
{
    const TRange cell = write(text, m_styles.style({cssClass, {}, "left"}), 1);
    newLine();
    return cell;
}

TRange TexcelSheet::writeCell(const QString &text, const Look &look, QVariant value)
{
    const int column = m_column;
    TCellStyle style = m_styles.style(look);
    if (!value.isValid())
        value = jxRenderer::MayBeFigure(look.align) ? m_reader.read(text) : QVariant(text);
    style.format = FormatOf(value);
    const bool isNumber = style.format != TFormat::General;
    // "2024" equals its value and is shown as it is; "2,024" doesn't and stays an integer with
    // thousands. The alignment below still treats both as numbers.
    if (style.format == TFormat::Integer && text.size() > 3 && text.size() < 10 && text == value.toString())
        style.format = TFormat::General; // a code or a year, without thousands
    if (isNumber && style.align == THorizontal::General)
        style.align = THorizontal::Right;
    // Away from a number that ends in the cell before. Numbers have no indent: LibreOffice drops it where only formats differ.
    style.indent = column > 0 && style.align <= THorizontal::Left;
    if (style.indent)
        style.align = THorizontal::Left;
    style.wrap = text.contains('\n');
    const TRange cell = write(value, style, 1);
    // Even an empty cell enters its column in m_widths, so that finish() sets its width and counts
    // it when looking for the last column.
    widen(column, 8);
    // Leaves before endText(): the text to the left may run over an empty cell.
    if (text.isEmpty())
        return cell;
    endText(column);
    const QFontMetrics &font = fontOf(style);
    const QSize size = style.wrap ? font.size(0, text) : QSize(font.horizontalAdvance(text), font.height());
    m_height = std::max(m_height, size.height() + 4);
    m_last = {column, -1, size.width() + 8 + 14 * (isNumber || style.indent)};
    // A number doesn't run on: where it has no room Excel shows none of it.
    if (isNumber || style.align > THorizontal::Left)
        endText(column + 1);
    return cell;
}

void TexcelSheet::writeCaption(const QString &text, const Look &look, int span)
{
    TCellStyle style = m_styles.style(look);
    style.wrap = true;
    // Has to come before write(), which moves m_column. The size is worked out in finish(), when
    // the columns have their widths.
    m_captions.push_back({m_row, m_column, span, text, fontOf(style)});
    write(text, style, span);
}

bool TexcelSheet::writePicture(const QByteArray &picture, Place place)
{
    endText(m_column);
    const QSize size = m_sheet.addPicture(m_column, m_row, picture);
    if (size.isEmpty())
        return false;
    m_height = std::max(m_height, size.height());
    // A picture over cells neither widens the column nor moves on, so cells can still be written
    // from the same place.
    if (place == InCell)
        widen(m_column++, size.width());
    return true;
}

// Call it before the row's cells are written, as it replaces their styles completely.
void TexcelSheet::fill(int columns, const Look &look)
{
    const TCellStyle &style = m_styles.style(look);
    m_sheet.range(0, m_row, columns - 1, m_row).restyle([&](TCellStyle &cell) { cell = style; });
}

void TexcelSheet::drawOutline(int firstRow, int lastRow, int columns, const Look &look)
{
    const auto borders = m_styles.style(look).borders;
    const auto draw = [&](TRange cells, XLSWritePackage::TSide side) {
        // Changes one side and keeps the rest of the style, so it belongs after the cells. Sides
        // without a line in the look are left as they are.
        if (const TBorder &border = borders[side]; border.line != XLSWritePackage::TLine::None)
            cells.restyle([&](TCellStyle &style) { style.borders[side] = border; });
    };
    draw(m_sheet.range(0, firstRow, columns - 1, firstRow), XLSWritePackage::TopSide);
    draw(m_sheet.range(0, lastRow, columns - 1, lastRow), XLSWritePackage::BottomSide);
    draw(m_sheet.range(0, firstRow, 0, lastRow), XLSWritePackage::LeftSide);
    draw(m_sheet.range(columns - 1, firstRow, columns - 1, lastRow), XLSWritePackage::RightSide);
}

const QFontMetrics &TexcelSheet::fontOf(const TCellStyle &style)
{
    const std::tuple key(style.fontName, style.fontSize, style.bold, style.italic);
    const auto known = m_fonts.find(key);
    if (known != m_fonts.end())
        return known->second;
    QFont font(style.fontName);
    // From points to pixels at 96 to the inch: 9 becomes 12.
    font.setPixelSize(style.fontSize * 96 / 72);
    font.setBold(style.bold);
    font.setItalic(style.italic);
    return m_fonts.emplace(key, QFontMetrics(font)).first->second;
}

// Settles the pending text. The end is the first column that it may not enter, or -1 for none;
// without a pending text nothing happens.
void TexcelSheet::endText(int end)
{
    if (m_last.column >= 0 && end == m_last.column + 1)
        widen(m_last.column, m_last.width);
    else if (m_last.column >= 0)
        m_texts.push_back({m_last.column, end, m_last.width});
    m_last = {};
}

int TexcelSheet::widthOf(int column) const
{
    const auto known = m_widths.find(column);
    return known == m_widths.end() ? m_sheet.columnWidth(column) : known->second;
}

int TexcelSheet::widthOf(int column, int end) const
{
    int sum = 0;
    for (; column < end; ++column)
        sum += widthOf(column);
    return sum;
}

void TexcelSheet::widen(int column, int width)
{
    int &known = m_widths[column];
    known = std::max(known, width);
}

void TexcelSheet::finish()
{
    const int last = m_widths.empty() ? 0 : m_widths.rbegin()->first;
    for (const Text &text : m_texts) {
        // What is missing goes to the last column the text can reach, or to its own if the end is
        // open. A text of 120 from column 1 up to 3, over widths of 50 and 40, lacks 30, so column
        // 2 becomes 70.
        const int room = widthOf(text.column, text.end < 0 ? last + 1 : text.end), column = text.end < 0 ? text.column : text.end - 1;
        if (text.width > room)
            m_widths[column] = widthOf(column) + text.width - room;
    }
    // After the texts, since the columns they widened may already be enough for a caption.
    for (const Caption &caption : m_captions)
        fit(caption);
    for (const auto &[column, width] : m_widths)
        m_sheet.setColumnWidth(column, width);
}

// A caption gets room for its longest word, or a little more, and the lines that it then takes.
void TexcelSheet::fit(const Caption &caption)
{
    // A short caption should fit on one line, but a long one asks for no more than 64 unless a
    // word needs it.
    int width = std::min(caption.font.horizontalAdvance(caption.text) + 8, 64);
    for (const QString &word : caption.text.split(' '))
        width = std::max(width, caption.font.horizontalAdvance(word) + 8);
    const int end = caption.column + caption.span;
    if (const int room = widthOf(caption.column, end); width > room) {
        int widest = end - 1;
        // The widest column takes the missing width, and among equals the one furthest right.
        for (int i = end - 2; i >= caption.column; --i)
            widest = widthOf(i) > widthOf(widest) ? i : widest;
        m_widths[widest] = widthOf(widest) + width - room;
    }
    // Slightly narrower than the cells, so that lines break here no later than in the sheet. The
    // height of 1000 is just ample room.
    const QRect room(0, 0, widthOf(caption.column, end) - 6, 1000);
    const int height = caption.font.boundingRect(room, Qt::TextWordWrap, caption.text).height() + 8;
    m_sheet.setRowHeight(caption.row, std::max({m_sheet.rowHeight(caption.row), height, 47}));
}

} // namespace jxReportTree
