/*
 * Holds a workbook in memory while it is being filled. Ranges are handles that write through to
 * their sheet, whose rows and cells grow when they are first touched. Cells hold small indexes:
 * texts, styles and pictures are stored once in the workbook and found again through hashes.
 * Indexes are given out in the order of adding and stay valid, since nothing is removed; the
 * writer relies on that order when it numbers the records.
 */
#include "XLSWritePackage/Workbook.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QBuffer>
#include <QImageReader>
#include <cmath>
#include <optional>

namespace XLSWritePackage {

namespace {

constexpr int columnCount = 256, styleCount = 4000, textLength = 32767;

// Has to use no field that the comparison of styles ignores, or equal styles would be stored
// twice.
size_t qHash(const TCellStyle &style)
{
    size_t hash = qHashMulti(0, style.fontName, style.fontSize, style.bold, style.italic, style.underline, style.strikeOut, style.wrap,
                             style.literal, style.color, style.background, int(style.align), style.indent, int(style.format));
    for (const TBorder &border : style.borders)
        hash = qHashMulti(hash, int(border.line), border.color);
    return hash;
}

// Days since the end of 1899. Excel takes 1900 for a leap year, so its earlier days differ by one and none comes before them.
std::optional<double> dayNumber(const QDate &date)
{
    // 1 January 1900 is 2 days on and gives 1, 28 February gives 59, 1 March gives 61; 60 is the
    // day that didn't exist. An invalid date counts 0 days and so has no number.
    const qint64 days = QDate(1899, 12, 30).daysTo(date);
    return days > 60 ? std::optional<double>(days) : days > 1 ? std::optional<double>(days - 1) : std::nullopt;
}

double dayPart(const QTime &time)
{
    // A fraction of the day: 18:00 is 0.75.
    return time.msecsSinceStartOfDay() / 86400000.0;
}

// What isn't a number to Excel is written as text.
std::optional<double> numberOf(const QVariant &value)
{
    switch (value.typeId()) {
    case QMetaType::QDate:
        return dayNumber(value.toDate());
    case QMetaType::QTime:
        return dayPart(value.toTime());
    case QMetaType::QDateTime:
        if (const auto day = dayNumber(value.toDateTime().date()))
            return *day + dayPart(value.toDateTime().time());
        return {};
    case QMetaType::Bool:
    case QMetaType::Int:
    case QMetaType::UInt:
    case QMetaType::LongLong:
    case QMetaType::ULongLong:
    case QMetaType::Double:
    case QMetaType::Float:
        // Infinity and NaN have no form in a number cell.
        if (const double number = value.toDouble(); std::isfinite(number))
            return number;
        return {};
    default:
        return {};
    }
}

} // namespace

TRange::TRange(TWorksheet &sheet, int column, int row, int lastColumn, int lastRow)
    : m_sheet(sheet), m_column(column), m_row(row), m_lastColumn(lastColumn), m_lastRow(lastRow)
{
    // Rows have no upper limit here, as the writer splits long sheets. The message counts columns
    // from 1.
    if (column < 0 || row < 0 || lastColumn >= columnCount)
        throw Exception(tr("An Excel sheet has no column %1.").arg((column < 0 ? column : lastColumn) + 1));
}

TRange TRange::merge()
{
    if (m_lastColumn > m_column || m_lastRow > m_row) {
        m_sheet.m_merged.push_back({m_column, m_row, m_lastColumn, m_lastRow});
        // Makes the sheet reach to the range's last row, as merged ranges are cut at the last row
        // when written.
        m_sheet.at(m_lastColumn, m_lastRow);
    }
    return *this;
}

// The value goes to the first cell, but a change of the literal mark restyles the whole range.
TRange TRange::setValue(const QVariant &value)
{
    auto &cell = m_sheet.at(m_column, m_row);
    bool literal = false;
    if (const auto number = numberOf(value)) {
        cell.kind = value.typeId() == QMetaType::Bool ? TWorksheet::Truth : TWorksheet::Number;
        cell.number = *number;
    } else {
        const QString text = value.toString().replace("\r\n", "\n").left(textLength);
        cell.kind = text.isEmpty() ? TWorksheet::Empty : TWorksheet::Text;
        // A double holds the index exactly.
        cell.number = m_sheet.m_book.textIndex(text);
        literal = !text.isEmpty() && QStringView(u"=+-@").contains(text.front());
    }
    // The text "-5" gets the mark, the number -5 loses it. The cell reference above must not be
    // used after this, as restyling may make the rows grow.
    if (style().literal != literal)
        restyle([&](TCellStyle &style) { style.literal = literal; });
    return *this;
}

// Dates and times come back as the day numbers they were stored as.
QVariant TRange::value() const
{
    const auto *cell = m_sheet.find(m_column, m_row);
    if (!cell || cell->kind == TWorksheet::Empty)
        return {};
    if (cell->kind == TWorksheet::Text)
        return m_sheet.m_book.m_texts[size_t(cell->number)];
    return cell->kind == TWorksheet::Truth ? QVariant(cell->number != 0) : QVariant(cell->number);
}

TRange TRange::setLink(const QString &address)
{
    // Creates the cell, so that the linked row exists in the sheet.
    m_sheet.at(m_column, m_row);
    m_sheet.m_links.push_back({m_column, m_row, address});
    return *this;
}

const TCellStyle &TRange::style() const
{
    const auto *cell = m_sheet.find(m_column, m_row);
    // A cell that doesn't exist yet has style 0, the default one that the workbook's constructor
    // enters first.
    return m_sheet.m_book.m_styles[cell ? cell->style : 0];
}

void TRange::setStyle(int column, int row, const TCellStyle &style)
{
    m_sheet.at(column, row).style = m_sheet.m_book.styleIndex(style);
}

int TWorksheet::columnWidth(int column) const
{
    const auto found = m_widths.find(column);
    return found == m_widths.end() ? 64 : found->second;
}

int TWorksheet::rowHeight(int row) const
{
    if (row >= int(m_rows.size()))
        return 17;
    // A height of 0 means none was set: the largest font decides, 20 points giving 34 pixels.
    if (m_rows[row].height)
        return m_rows[row].height;
    int size = 10;
    for (const Cell &cell : m_rows[row].cells)
        size = std::max(size, m_book.m_styles[cell.style].fontSize);
    return size * 17 / 10;
}

void TWorksheet::setRowHeight(int row, int pixels)
{
    if (row >= int(m_rows.size()))
        m_rows.resize(row + 1);
    m_rows[row].height = std::min(pixels, 546); // Excel's highest
}

// The reference holds until the row or the sheet grows. Cells that were only added to fill up stay
// unused and aren't written.
TWorksheet::Cell &TWorksheet::at(int column, int row)
{
    if (row >= int(m_rows.size()))
        m_rows.resize(row + 1);
    auto &cells = m_rows[row].cells;
    if (column >= int(cells.size()))
        cells.resize(column + 1);
    cells[column].used = true;
    return cells[column];
}

const TWorksheet::Cell *TWorksheet::find(int column, int row) const
{
    return row < int(m_rows.size()) && column < int(m_rows[row].cells.size()) ? &m_rows[row].cells[column] : nullptr;
}

// A picture that was added before, byte for byte, is stored once and its uses are counted.
QSize TWorksheet::addPicture(int column, int row, const QByteArray &picture)
{
    auto known = m_book.m_blipIndexes.constFind(picture);
    if (known == m_book.m_blipIndexes.constEnd()) {
        QBuffer source;
        source.setData(picture);
        QImageReader reader(&source);
        const QByteArray format = reader.format();
        const QImage image = reader.read();
        if (image.isNull())
            return {};
        // At 192 dpi the density is 2, so 400 pixels are shown as 200.
        const int density = std::max(1, qRound(image.dotsPerMeterX() * 0.0254 / 96)); // charts have more pixels than they take
        TWorkbook::Blip blip{picture, image.size() / density, format == "jpeg"};
        // PNG and JPEG go into the file as they are; other kinds are turned into PNG.
        if (format != "png" && format != "jpeg") {
            QBuffer png(&blip.bytes);
            png.open(QIODevice::WriteOnly | QIODevice::Truncate);
            image.save(&png, "png");
        }
        known = m_book.m_blipIndexes.insert(picture, int(m_book.m_blips.size()));
        m_book.m_blips.push_back(blip);
    }
    m_pictures.push_back({column, row, *known});
    ++m_book.m_blips[*known].uses;
    return m_book.m_blips[*known].size;
}

int TWorkbook::textIndex(const QString &text)
{
    const auto known = m_textIndexes.constFind(text);
    if (known != m_textIndexes.constEnd())
        return *known;
    m_texts.push_back(text);
    return *m_textIndexes.insert(text, int(m_texts.size() - 1));
}

// Excel opens no file with more styles than it knows: cells beyond them keep at least their number format.
quint16 TWorkbook::styleIndex(const TCellStyle &style)
{
    const size_t hash = qHash(style);
    // Different styles may share a hash, so a match is confirmed by comparing.
    for (auto found = m_styleIndexes.constFind(hash); found != m_styleIndexes.constEnd() && found.key() == hash; ++found) {
        if (m_styles[*found] == style)
            return *found;
    }
    if (m_styles.size() == styleCount) {
        const auto similar = std::find_if(m_styles.begin(), m_styles.end(), [&](auto &some) { return some.format == style.format; });
        return similar == m_styles.end() ? 0 : quint16(similar - m_styles.begin());
    }
    m_styleIndexes.insert(hash, quint16(m_styles.size()));
    m_styles.push_back(style);
    return quint16(m_styles.size() - 1);
}

} // namespace XLSWritePackage
