#include "jxReportTree/ExcelSheet.h"
#include <QRegularExpression>

using XLSWritePackage::TBorder;
using XLSWritePackage::TFormat;

namespace jxReportTree {

TvalueReader::TvalueReader(const QLocale &locale) : m_locale(locale)
{
    QString date = locale.dateFormat(QLocale::ShortFormat);
    if (!date.contains("yyyy"))
        date.replace("yy", "yyyy");
    m_dates = {date, "yyyy-MM-dd"};
    m_times = {locale.timeFormat(QLocale::LongFormat).remove('t').trimmed(), locale.timeFormat(QLocale::ShortFormat), "HH:mm", "HH:mm:ss"};
    for (const QString &day : m_dates) {
        for (const QString &time : m_times)
            m_moments << day + ' ' + time;
    }
}

QVariant TvalueReader::read(const QString &text, TFormat &format) const
{
    static const QRegularExpression number("^-?\\d[\\d\\s.,'’]*$"), leadingZero("^-?0\\d"), date("^\\d+\\D{1,12}\\d");
    constexpr double exact = 1e15; // Excel keeps 15 digits
    format = TFormat::General;
    if (text.isEmpty() || text.size() > 30 || !(text[0].isDigit() || text[0] == '-'))
        return text;
    if (number.match(text).hasMatch() && !leadingZero.match(text).hasMatch()) {
        bool ok = false;
        const qint64 whole = m_locale.toLongLong(text, &ok);
        if (ok) {
            format = std::abs(whole) < exact ? TFormat::Integer : TFormat::General;
            return format == TFormat::Integer ? QVariant(whole) : QVariant(text);
        }
        double decimal = m_locale.toDouble(text, &ok);
        if (!ok)
            decimal = text.toDouble(&ok);
        if (ok && std::abs(decimal) < exact) {
            format = TFormat::Decimal;
            return decimal;
        }
    }
    if (!date.match(text).hasMatch())
        return text;
    for (const QString &pattern : m_dates) {
        if (const QDate day = m_locale.toDate(text, pattern); day.isValid()) {
            format = TFormat::Date;
            return day;
        }
    }
    for (const QString &pattern : m_moments) {
        if (const QDateTime moment = m_locale.toDateTime(text, pattern); moment.isValid()) {
            format = TFormat::DateTime;
            return moment;
        }
    }
    for (const QString &pattern : m_times) {
        if (const QTime time = m_locale.toTime(text, pattern); time.isValid()) {
            format = TFormat::Time;
            return time;
        }
    }
    return text;
}

TexcelSheet::TexcelSheet(TWorksheet &sheet, const QLocale &locale, const QString &styleSheet)
    : m_sheet(sheet), m_reader(locale), m_styles(styleSheet)
{
    sheet.setGridLines(false);
}

void TexcelSheet::newLine()
{
    if (m_last.column >= 0)
        m_lastOfRows.push_back(m_last);
    m_last = {};
    m_column = 0;
    ++m_row;
}

TRange TexcelSheet::write(const QVariant &value, const TCellStyle &style, int span)
{
    TRange cells = m_sheet.range(m_column, m_row, m_column + span - 1, m_row).restyle([&](TCellStyle &cell) { cell = style; });
    m_column += span;
    return (span > 1 ? cells.merge() : cells).setValue(value);
}

TRange TexcelSheet::writeLine(const QString &text, const QString &cssClass)
{
    const TRange cell = write(text, m_styles.style({cssClass, {}, "left"}), 1);
    newLine();
    return cell;
}

int TexcelSheet::writeCaption(const QString &text, const Look &look, int span)
{
    TCellStyle style = m_styles.style(look);
    style.wrap = true;
    write(text, style, span);
    m_sheet.setRowHeight(m_row, 47); // for two or three lines
    return textWidth(text, style);
}

TRange TexcelSheet::writeCell(const QString &text, const Look &look, int span)
{
    const int column = m_column;
    TCellStyle style = m_styles.style(look);
    const QVariant value = m_reader.read(text, style.format);
    const TRange cell = write(value, style, span);
    if (span == 1)
        widen(column, 8);
    if (text.isEmpty())
        return cell;
    takeWidth();
    m_last = {column, textWidth(text, style)};
    // A number doesn't run on: where it has no room Excel shows none of it.
    if (style.format != TFormat::General || style.align > XLSWritePackage::THorizontal::Left)
        takeWidth();
    return cell;
}

bool TexcelSheet::writePicture(const QByteArray &picture, Place place)
{
    takeWidth();
    const QSize size = m_sheet.addPicture(m_column, m_row, picture);
    if (size.isEmpty())
        return false;
    if (m_sheet.rowHeight(m_row) < size.height())
        m_sheet.setRowHeight(m_row, size.height());
    if (place == InCell)
        widen(m_column++, size.width());
    return true;
}

void TexcelSheet::fill(int columns, const Look &look)
{
    const TCellStyle &style = m_styles.style(look);
    m_sheet.range(0, m_row, columns - 1, m_row).restyle([&](TCellStyle &cell) { cell = style; });
}

int TexcelSheet::widthOf(int column) const
{
    return m_widths.value(column, m_sheet.columnWidth(column));
}

void TexcelSheet::widen(int column, int width)
{
    m_widths[column] = std::max(m_widths.value(column), width);
}

void TexcelSheet::fitCaption(int column, int span, int width)
{
    const int last = column + span - 1;
    int sum = 0, widest = column;
    for (int i = column; i <= last; ++i) {
        sum += widthOf(i);
        if (widthOf(i) > widthOf(widest) || (i == last && widthOf(i) == widthOf(widest)))
            widest = i;
    }
    if (sum < width)
        m_widths[widest] = widthOf(widest) + width - sum;
}

void TexcelSheet::takeWidth()
{
    if (m_last.column >= 0)
        widen(m_last.column, m_last.width);
    m_last = {};
}

void TexcelSheet::drawOutline(int firstRow, int lastRow, int columns, const Look &look)
{
    const auto borders = m_styles.style(look).borders;
    const auto draw = [&](TRange cells, XLSWritePackage::TSide side) {
        if (const TBorder &border = borders[side]; border.line != XLSWritePackage::TLine::None)
            cells.restyle([&](TCellStyle &style) { style.borders[side] = border; });
    };
    draw(m_sheet.range(0, firstRow, columns - 1, firstRow), XLSWritePackage::TopSide);
    draw(m_sheet.range(0, lastRow, columns - 1, lastRow), XLSWritePackage::BottomSide);
    draw(m_sheet.range(0, firstRow, 0, lastRow), XLSWritePackage::LeftSide);
    draw(m_sheet.range(columns - 1, firstRow, columns - 1, lastRow), XLSWritePackage::RightSide);
}

int TexcelSheet::textWidth(const QString &text, const TCellStyle &style)
{
    const QString key = QString("%1 %2 %3 %4").arg(style.fontName).arg(style.fontSize).arg(style.bold).arg(style.italic);
    auto metrics = m_fonts.constFind(key);
    if (metrics == m_fonts.constEnd()) {
        QFont font(style.fontName);
        font.setPixelSize(style.fontSize * 96 / 72);
        font.setBold(style.bold);
        font.setItalic(style.italic);
        metrics = m_fonts.insert(key, QFontMetrics(font));
    }
    return metrics->horizontalAdvance(text) + 8;
}

void TexcelSheet::finish()
{
    int end = 0;
    for (const int column : m_widths.keys())
        end = std::max(end, column + 1);
    for (const Text &text : m_lastOfRows) {
        int room = 0;
        for (int column = text.column; column < end; ++column)
            room += widthOf(column);
        if (text.width > room)
            m_widths[text.column] = widthOf(text.column) + text.width - room;
    }
    for (const auto &[column, width] : m_widths.asKeyValueRange())
        m_sheet.setColumnWidth(column, width);
}

} // namespace jxReportTree
