// The workbook's stream: the records of the binary Excel format, in a compound file.
#include "XLSWritePackage/Workbook.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "platform/system/Files.h"
#include <QCryptographicHash>
#include <QSet>
#include <QtEndian>
#include <bit>
#include <gsf/gsf.h>

namespace XLSWritePackage {

namespace {

// Longer data than recordLimit has to be split over several records.
constexpr int recordLimit = 8224, rowLimit = 65536;
constexpr int linkLimit = 65530, addressLimit = 2083; // what Excel opens

// A byte array to which little-endian numbers are appended in a chain. The functions named by a
// width keep just the low bits of what they are given.
struct Bytes : QByteArray
{
    template<class T>
    Bytes &add(T value)
    {
        value = qToLittleEndian(value);
        append(reinterpret_cast<const char *>(&value), sizeof value);
        return *this;
    }
    Bytes &u8(int value) { return add(quint8(value)); }
    Bytes &u16(int value) { return add(quint16(value)); }
    Bytes &u32(qint64 value) { return add(quint32(value)); }
    Bytes &f64(double value) { return add(std::bit_cast<quint64>(value)); }
    Bytes &raw(const QByteArray &bytes) { return append(bytes), *this; }
    Bytes &utf16(QStringView text)
    {
        for (const QChar c : text)
            u16(c.unicode());
        return *this;
    }
    // The count has one byte, so callers cut their texts first: sheet and font names have at most
    // 31 characters.
    Bytes &shortText(const QString &text) { return u8(int(text.size())).u8(1).utf16(text); }

    // The length is stored in 16 bits and isn't checked here; callers whose data can grow split it
    // themselves.
    void record(int id, const QByteArray &data) { u16(id).u16(int(data.size())).raw(data); }
    // The drawings' form of record: its length may need 32 bits.
    Bytes &shape(int version, int instance, int type, const QByteArray &data)
    {
        // Instance 75 with version 2 gives 0x4B2. Version 15 marks a container, whose data are
        // further shapes.
        return u16(instance << 4 | version).u16(type).u32(data.size()).raw(data);
    }
};

enum Record {
    Eof = 0x0A, Window1 = 0x3D, Continue = 0x3C, Font = 0x31, CodePage = 0x42, DateMode = 0x22, ObjectRecord = 0x5D, ColumnInfo = 0x7D,
    SheetOptions = 0x81, BoundSheet = 0x85, Palette = 0x92, PrintSetup = 0xA1, Xf = 0xE0, MergedCells = 0xE5, DrawingGroup = 0xEB, Drawing = 0xEC, SharedTexts = 0xFC,
    TextCell = 0xFD, Hyperlink = 0x1B8, Dimensions = 0x200, Blank = 0x201, NumberCell = 0x203, TruthCell = 0x205, RowRecord = 0x208,
    Window2 = 0x23E, StyleRecord = 0x293, NumberFormat = 0x41E, Bof = 0x809
};

constexpr QRgb standardPalette[] = {
    0x000000, 0xFFFFFF, 0xFF0000, 0x00FF00, 0x0000FF, 0xFFFF00, 0xFF00FF, 0x00FFFF, 0x800000, 0x008000, 0x000080, 0x808000, 0x800080, 0x008080,
    0xC0C0C0, 0x808080, 0x9999FF, 0x993366, 0xFFFFCC, 0xCCFFFF, 0x660066, 0xFF8080, 0x0066CC, 0xCCCCFF, 0x000080, 0xFF00FF, 0xFFFF00, 0x00FFFF,
    0x800080, 0x800000, 0x008080, 0x0000FF, 0x00CCFF, 0xCCFFFF, 0xCCFFCC, 0xFFFF99, 0x99CCFF, 0xFF99CC, 0xCC99FF, 0xFFCC99, 0x3366FF, 0x33CCCC,
    0x99CC00, 0xFFCC00, 0xFF9900, 0xFF6600, 0x666699, 0x969696, 0x003366, 0x339966, 0x003300, 0x333300, 0x993300, 0x993366, 0x333399, 0x333333};

// A workbook has 56 colours. Those that it uses take the places of standard ones; when there is no place left, the nearest serves.
class Colors
{
public:
    // Gives the number of a colour in the file, or the automatic one for a colour without opacity.
    // New colours fill the unused places from the end: the first one that isn't standard goes to
    // entry 55 and gets number 63.
    int index(QRgb color, int automatic)
    {
        if (!qAlpha(color))
            return automatic;
        color &= 0xFFFFFF;
        auto found = std::find(m_colors.begin(), m_colors.end(), color);
        if (found == m_colors.end()) {
            const auto place = std::find(m_used.rbegin(), m_used.rend(), false);
            if (place != m_used.rend()) {
                found = m_colors.begin() + (m_used.rend() - place - 1);
                *found = color;
            } else {
                found = std::min_element(m_colors.begin(), m_colors.end(), [&](QRgb a, QRgb b) { return distance(a, color) < distance(b, color); });
            }
        }
        // From here on the place can't be given to another colour, which would repaint what
        // already refers to it. A standard colour is protected only once it has been asked for.
        m_used[found - m_colors.begin()] = true;
        // The palette's entries are numbered from 8.
        return int(found - m_colors.begin()) + 8;
    }

    // Complete only after the last call of index().
    Bytes palette() const
    {
        Bytes data;
        data.u16(int(m_colors.size()));
        for (const QRgb color : m_colors)
            data.u8(qRed(color)).u8(qGreen(color)).u8(qBlue(color)).u8(0);
        return data;
    }

private:
    static int distance(QRgb a, QRgb b)
    {
        const int red = qRed(a) - qRed(b), green = qGreen(a) - qGreen(b), blue = qBlue(a) - qBlue(b);
        return red * red + green * green + blue * blue;
    }

    std::array<QRgb, 56> m_colors = std::to_array(standardPalette);
    std::array<bool, 56> m_used{};
};

} // namespace

// Builds the file in two steps. The constructor turns the sheets into parts, which settles their
// names, shape numbers and records; stream() then writes the globals, which need those names and
// numbers, and puts the parts behind them. The workbook and the callback are held by reference and
// must outlive the writer.
class Writer
{
public:
    Writer(const TWorkbook &book, const std::function<void()> &meanwhile) : m_book(book), m_meanwhile(meanwhile)
    {
        for (const TWorksheet &sheet : book.m_sheets) {
            // A sheet without rows still becomes a part. One with 70,000 rows becomes two,
            // starting at rows 0 and 65,536.
            const int rows = std::max(1, int(sheet.m_rows.size()));
            for (int first = 0; first < rows; first += rowLimit)
                addPart(sheet, first);
        }
    }

    QByteArray stream()
    {
        Bytes result = globals();
        for (size_t i = 0; i < m_parts.size(); ++i) {
            // Where a part begins is known only now, so the zero that globals() left in its sheet
            // entry is overwritten. The globals stand at the start of the result, so places in
            // them are still right.
            qToLittleEndian(quint32(result.size()), result.data() + m_parts[i].offsetPlace);
            result.raw(m_parts[i].records);
        }
        return result;
    }

private:
    // The records are finished when addPart() returns; offsetPlace is set later, by globals().
    struct Part // what becomes a sheet of the file
    {
        QString name;
        Bytes records;
        int shapes = 0; // with the group that holds them
        qsizetype offsetPlace = 0;
    };

    void addPart(const TWorksheet &sheet, int first);
    QString partName(const QString &wanted, int number);
    void addCells(Bytes &out, const TWorksheet &sheet, int first, int last) const;
    void addPictures(Part &part, const TWorksheet &sheet, int first);
    void addMerged(Bytes &out, const TWorksheet &sheet, int first, int last) const;
    void addLinks(Bytes &out, const TWorksheet &sheet, int first, int last) const;

    Bytes globals();
    void addStyles(Bytes &out);
    void addPictureData(Bytes &out) const;
    void addTexts(Bytes &out) const;

    const TWorkbook &m_book;
    const std::function<void()> &m_meanwhile;
    std::vector<Part> m_parts;
    QSet<QString> m_names;
    // Starts at 1, so the first sheet with pictures numbers its shapes from 1024.
    int m_shapeBlocks = 1; // shapes are numbered in blocks of 1024, each belonging to one sheet
};

// The type is 5 for the globals and 0x10 for a sheet.
static Bytes bof(int type)
{
    return Bytes().u16(0x0600).u16(type).u16(0x0DBB).u16(1996).u32(0).u32(6);
}

void Writer::addPart(const TWorksheet &sheet, int first)
{
    // For a sheet without rows this is -1: the loops over rows don't run and the dimensions say 0
    // rows.
    const int last = std::min(first + rowLimit, int(sheet.m_rows.size())) - 1;
    Part &part = m_parts.emplace_back();
    part.name = partName(sheet.m_name, first / rowLimit);
    Bytes &out = part.records;
    out.record(Bof, bof(0x10));
    out.record(SheetOptions, Bytes().u16(0x5C1)); // printed as wide as the page
    out.record(PrintSetup, Bytes().u16(0).u16(100).u16(1).u16(1).u16(0).u16(4).u16(0).u16(0).f64(0.5).f64(0.5).u16(1));
    // Widths are stored in 256ths of a character that is 7 pixels wide: 64 pixels give 2340. The
    // limit is 255 characters.
    for (const auto &[column, pixels] : sheet.m_widths)
        out.record(ColumnInfo, Bytes().u16(column).u16(column).u16(std::min(pixels * 256 / 7, 0xFF00)).u16(15).u16(2).u16(0));
    addCells(out, sheet, first, last);
    addPictures(part, sheet, first);
    // The part has been added already, so a size of 1 means the first; it alone is selected when
    // the file opens.
    const bool isFirst = m_parts.size() == 1;
    out.record(Window2, Bytes().u16(0x00B4 | (sheet.m_gridLines ? 2 : 0) | (isFirst ? 0x600 : 0)).u16(0).u16(0).u32(64).u16(0).u16(0).u32(0));
    addMerged(out, sheet, first, last);
    addLinks(out, sheet, first, last);
    out.record(Eof, {});
}

// Excel wants a name of its own for each sheet, up to 31 characters, without some of them.
QString Writer::partName(const QString &wanted, int number)
{
    QString clean;
    for (const QChar c : wanted.simplified())
        clean += QStringView(u"[]:*?/\\'").contains(c) ? QChar('-') : c;
    if (clean.isEmpty())
        clean = tr("Sheet");
    // Tries numbers until the name is free, ignoring case: a second sheet "A" becomes "A (2)". The
    // further parts of a long sheet begin with their own number, so part 1 is tried as "(2)" at
    // once.
    for (;; ++number) {
        const QString suffix = number ? QString(" (%1)").arg(number + 1) : QString();
        // The suffix counts towards the 31 characters: " (2)" leaves 27 for the name.
        const QString name = clean.left(31 - suffix.size()).trimmed() + suffix;
        if (!m_names.contains(name.toLower())) {
            m_names.insert(name.toLower());
            return name;
        }
    }
}

// Writes rows in blocks of 32, first the records of the rows and then those of their cells. Row
// numbers in the file begin again at 0 in each part.
void Writer::addCells(Bytes &out, const TWorksheet &sheet, int first, int last) const
{
    size_t columns = 0;
    for (int row = first; row <= last; ++row)
        columns = std::max(columns, sheet.m_rows[row].cells.size());
    out.record(Dimensions, Bytes().u32(0).u32(last - first + 1).u16(0).u16(int(columns)).u16(0));

    for (int block = first; block <= last; block += 32) {
        // Called once a block, so that a long save can show progress or be cancelled by an
        // exception.
        m_meanwhile();
        const int end = std::min(block + 31, last);
        for (int row = block; row <= end; ++row) {
            const bool fixed = sheet.m_rows[row].height;
            // A pixel is 15 twips: 17 pixels give 255. The limit of 8190 is 546 pixels, which a
            // large font could exceed.
            const int twips = std::min(sheet.rowHeight(row) * 15, 8190);
            out.record(RowRecord, Bytes().u16(row - first).u16(0).u16(int(sheet.m_rows[row].cells.size())).u16(twips).u32(0)
                                      .u16(fixed ? 0x140 : 0x100).u16(15));
        }
        for (int row = block; row <= end; ++row) {
            for (int column = 0; const auto &cell : sheet.m_rows[row].cells) {
                // The cell styles follow 15 general ones that addStyles() writes first, so style 0
                // is number 15. The column is counted here, before unused cells are skipped, or
                // the cells behind a gap would move to the left.
                const Bytes place = Bytes().u16(row - first).u16(column++).u16(cell.style + 15);
                if (!cell.used)
                    continue;
                if (cell.kind == TWorksheet::Empty)
                    out.record(Blank, place);
                else if (cell.kind == TWorksheet::Number)
                    out.record(NumberCell, Bytes(place).f64(cell.number));
                else if (cell.kind == TWorksheet::Truth)
                    out.record(TruthCell, Bytes(place).u8(cell.number != 0).u8(0));
                else
                    out.record(TextCell, Bytes(place).u32(qint64(cell.number)));
            }
        }
    }
}

// Where a picture ends: the row or column, and how far into it in parts of its size.
template<class Size>
static std::pair<int, int> pictureEnd(int start, int pixels, int limit, int parts, Size &&size)
{
    // With columns of 64 pixels, a width of 100 from column 0 passes one column and leaves 36: the
    // end is column 1, at 36 * 1024 / 64 = 576. At the limit the rest may be larger than the cell,
    // so the part is capped; a hidden cell of size 0 must not divide.
    int index = start;
    while (pixels >= size(index) && index < limit) {
        pixels -= size(index);
        ++index;
    }
    return {index, std::min(parts - 1, pixels * parts / std::max(1, size(index)))};
}

// Writes the drawing of one part. Its shapes are a group, which takes the first number, and the
// pictures, numbered on from there.
void Writer::addPictures(Part &part, const TWorksheet &sheet, int first)
{
    std::vector<TWorksheet::Picture> pictures;
    for (const auto &picture : sheet.m_pictures) {
        if (picture.row >= first && picture.row < first + rowLimit)
            pictures.push_back(picture);
    }
    if (pictures.empty())
        return;
    part.shapes = int(pictures.size()) + 1;
    const int firstId = m_shapeBlocks * 1024;
    // Reserves whole blocks: 3 shapes take one, 1024 take two. addPictureData() has to list the
    // same number of blocks for the part.
    m_shapeBlocks += part.shapes / 1024 + 1;

    std::vector<Bytes> shapes;
    for (const auto &picture : pictures) {
        const QSize size = m_book.m_blips[picture.blip].size;
        const auto [column, x] = pictureEnd(picture.column, size.width(), 255, 1024, [&](int i) { return sheet.columnWidth(i); });
        // A picture ends at the last row of its part at the latest; it isn't continued on the next
        // sheet.
        const auto [row, y] = pictureEnd(picture.row, size.height(), first + rowLimit - 1, 256, [&](int i) { return sheet.rowHeight(i); });
        Bytes shape;
        shape.shape(2, 75, 0xF00A, Bytes().u32(firstId + qint64(shapes.size()) + 1).u32(0xA00));
        // Pictures are numbered from 1 in the order of the workbook's list, in which
        // addPictureData() writes them.
        shape.shape(3, 2, 0xF00B, Bytes().u16(0x4104).u32(picture.blip + 1).u16(0x01FF).u32(0x80000));
        shape.shape(0, 0, 0xF010, Bytes().u16(2).u16(picture.column).u16(0).u16(picture.row - first).u16(0).u16(column).u16(x).u16(row - first).u16(y));
        shape.shape(0, 0, 0xF011, {});
        shapes.push_back(Bytes().shape(15, 0, 0xF004, shape));
    }

    Bytes group = Bytes().shape(15, 0, 0xF004, Bytes().shape(1, 0, 0xF009, QByteArray(16, 0)).shape(2, 0, 0xF00A, Bytes().u32(firstId).u32(5)));
    // The containers' lengths cover the shapes of the whole part, though their bytes are spread
    // over several records. So the lengths are added up before the first record is written.
    qint64 length = group.size();
    for (const Bytes &shape : shapes)
        length += shape.size();
    Bytes drawing;
    // The number of parts so far is this sheet's number from 1, the same that addPictureData()
    // writes with its blocks.
    drawing.shape(0, int(m_parts.size()), 0xF008, Bytes().u32(part.shapes).u32(firstId + part.shapes - 1));
    // Written by hand, because shape() would state the length of the group alone.
    drawing.u16(15).u16(0xF003).u32(length).raw(group);
    drawing = Bytes().u16(15).u16(0xF002).u32(drawing.size() + length - group.size()).raw(drawing);
    for (int id = 1; const Bytes &shape : shapes) {
        // The first record begins with the heads of the containers, the later ones hold just their
        // shape. An object record has to follow each shape before the next drawing record.
        part.records.record(Drawing, drawing.raw(shape));
        drawing.clear();
        part.records.record(ObjectRecord, Bytes().u16(0x15).u16(18).u16(8).u16(id++).u16(0x6011).raw(QByteArray(12, 0)).u16(7).u16(2).u16(0xFFFF)
                                              .u16(8).u16(2).u16(1).u32(0));
    }
}

void Writer::addMerged(Bytes &out, const TWorksheet &sheet, int first, int last) const
{
    Bytes ranges;
    int count = 0;
    const auto write = [&] {
        if (count)
            out.record(MergedCells, Bytes().u16(count).raw(ranges));
        ranges.clear();
        count = 0;
    };
    for (const auto &merged : sheet.m_merged) {
        if (merged.lastRow < first || merged.row > last)
            continue;
        // A range over the border of two parts is cut: rows 65,530 to 65,540 become 65,530 to
        // 65,535 in the first and 0 to 4 in the second.
        ranges.u16(std::max(merged.row, first) - first).u16(std::min(merged.lastRow, last) - first).u16(merged.column).u16(merged.lastColumn);
        // A range takes 8 bytes, so 1000 of them and their count make 8002, which fits into one
        // record.
        if (++count == 1000)
            write();
    }
    write();
}

void Writer::addLinks(Bytes &out, const TWorksheet &sheet, int first, int last) const
{
    static const QByteArray link = QByteArray::fromHex("d0c9ea79f9bace118c8200aa004ba90b"), url = QByteArray::fromHex("e0c9ea79f9bace118c8200aa004ba90b");
    for (int count = 0; const auto &[column, row, address] : sheet.m_links) {
        // The order of the conditions matters: a link is counted only if it lies in this part and
        // its address isn't too long. Links over a limit are left out, while their cells keep
        // their text.
        if (row < first || row > last || address.size() > addressLimit || ++count > linkLimit)
            continue;
        // The length is in bytes and includes the closing zero: 10 characters give 22.
        out.record(Hyperlink, Bytes().u16(row - first).u16(row - first).u16(column).u16(column).raw(link).u32(2).u32(3)
                                  .raw(url).u32(address.size() * 2 + 2).utf16(address).u16(0));
    }
}

// Runs after all parts are built, since it lists their names and the shapes they have numbered.
Bytes Writer::globals()
{
    Bytes out;
    out.record(Bof, bof(5));
    out.record(CodePage, Bytes().u16(1200));
    out.record(Window1, Bytes().u16(0).u16(0).u16(0x4000).u16(0x2800).u16(0x38).u16(0).u16(0).u16(1).u16(600));
    out.record(DateMode, Bytes().u16(0));
    addStyles(out);
    for (Part &part : m_parts) {
        // Skips the record's id and length, two bytes each, to the four bytes that stream() fills
        // in.
        part.offsetPlace = out.size() + 4;
        out.record(BoundSheet, Bytes().u32(0).u16(0).shortText(part.name));
    }
    addPictureData(out);
    addTexts(out);
    out.record(Eof, {});
    return out;
}

// Fonts come before formats in the file, but are found while the formats are made; so the formats
// wait in a buffer. The palette comes last, when the styles have taken their colours.
void Writer::addStyles(Bytes &out)
{
    Colors colors;
    // Four fonts are expected, and there is none with the number 4.
    std::vector<Bytes> fonts;
    // Equal fonts are stored once; after 500, further ones fall back to the first. As number 4 is
    // left out, the fourth font is number 3 and the fifth is number 5. Sizes are in twentieths of
    // a point: 10 points give 200.
    const auto fontIndex = [&](const TCellStyle &style) {
        const Bytes font = Bytes().u16(style.fontSize * 20).u16((style.italic ? 2 : 0) | (style.strikeOut ? 8 : 0))
                               .u16(colors.index(style.color, 0x7FFF)).u16(style.bold ? 700 : 400).u16(0).u8(style.underline).u8(0).u8(1).u8(0)
                               .shortText(style.fontName.left(31));
        size_t index = size_t(std::find(fonts.begin(), fonts.end(), font) - fonts.begin());
        if (index == fonts.size() && index < 500)
            fonts.push_back(font);
        else if (index == fonts.size())
            index = 0;
        return int(index < 4 ? index : index + 1);
    };
    Bytes formats;
    // These 15 come before the cell styles and are why addCells() adds 15 to a style's index.
    for (int i = 0; i < 15; ++i)
        formats.record(Xf, Bytes().u16(0).u16(0).u16(0xFFF5).u8(0x20).u8(0).u8(0).u8(0).u32(0).u32(0).u16(0x20C0));
    for (const TCellStyle &style : m_book.m_styles) {
        const auto line = [&](TSide side) { return int(style.borders[side].line); };
        // A side without a line asks for no colour, so it takes no place in the palette.
        const auto color = [&](TSide side) { return line(side) ? colors.index(style.borders[side].color, 64) : 0; };
        const int fill = colors.index(style.background, 64);
        // A background that isn't automatic needs the solid pattern, bit 26, to be seen.
        formats.record(Xf, Bytes().u16(fontIndex(style)).u16(int(style.format)).u16(style.literal ? 9 : 1)
                               .u8(int(style.align) | (style.wrap ? 8 : 0) | 0x10).u8(0).u8(style.indent).u8(0xFC)
                               .u32(line(LeftSide) | line(RightSide) << 4 | line(TopSide) << 8 | line(BottomSide) << 12 | color(LeftSide) << 16
                                    | color(RightSide) << 23)
                               .u32(color(TopSide) | color(BottomSide) << 7 | (fill == 64 ? 0 : 1 << 26)).u16(fill | 65 << 7));
    }
    // The workbook has at least its default style, so there is a first font to repeat.
    while (fonts.size() < 4)
        fonts.push_back(fonts.front());
    for (const Bytes &font : fonts)
        out.record(Font, font);
    const QString thousandths = QStringLiteral("#,##0.000");
    out.record(NumberFormat, Bytes().u16(int(TFormat::Thousandths)).u16(int(thousandths.size())).u8(1).utf16(thousandths));
    out.raw(formats);
    out.record(StyleRecord, Bytes().u16(0x8000).u8(0).u8(0xFF));
    out.record(Palette, colors.palette());
}

void Writer::addPictureData(Bytes &out) const
{
    if (m_book.m_blips.empty())
        return;
    Bytes blocks, blips;
    int blockCount = 0, shapeCount = 0, drawingCount = 0;
    for (int sheet = 1; const Part &part : m_parts) {
        // Counts down by 1024 and goes on at 0, so that 1024 shapes give a full block and an empty
        // one, just as many as addPictures() reserved.
        for (int rest = part.shapes; part.shapes && rest >= 0; rest -= 1024, ++blockCount)
            blocks.u32(sheet).u32(std::min(rest, 1024));
        shapeCount += part.shapes;
        drawingCount += part.shapes > 0;
        ++sheet;
    }
    for (const auto &blip : m_book.m_blips) {
        // The hash serves as the picture's identity and is stored both in its entry and in front
        // of its bytes.
        const QByteArray id = QCryptographicHash::hash(blip.bytes, QCryptographicHash::Md5);
        const int type = blip.jpeg ? 5 : 6;
        const Bytes picture = Bytes().shape(0, blip.jpeg ? 0x46A : 0x6E0, blip.jpeg ? 0xF01D : 0xF01E, Bytes().raw(id).u8(0xFF).raw(blip.bytes));
        blips.shape(2, type, 0xF007, Bytes().u8(type).u8(type).raw(id).u16(0xFF).u32(picture.size()).u32(blip.uses).u32(0).u32(0).raw(picture));
    }
    Bytes group;
    // The first number lies above those of the shapes, as m_shapeBlocks is the next free block by
    // now.
    group.shape(0, 0, 0xF006, Bytes().u32(m_shapeBlocks * 1024).u32(blockCount + 1).u32(shapeCount).u32(drawingCount).raw(blocks));
    group.shape(15, int(m_book.m_blips.size()), 0xF001, blips);
    group.shape(3, 3, 0xF00B, Bytes().u16(0xBF).u32(0x80008).u16(0x181).u32(0x8000041).u16(0x1C0).u32(0x8000040));
    group.shape(0, 4, 0xF11E, Bytes().u32(0x800000D).u32(0x800000C).u32(0x8000017).u32(0x100000F7));
    const Bytes all = Bytes().shape(15, 0, 0xF000, group);
    // Excel itself begins a second such record before it goes on with continued ones.
    for (qsizetype i = 0; i < all.size(); i += recordLimit)
        out.record(i / recordLimit < 2 ? DrawingGroup : Continue, all.mid(i, recordLimit));
}

// A text may be cut between two characters; its rest then begins with the mark of its kind again.
void Writer::addTexts(Bytes &out) const
{
    // The table begins with two counts: the cells that show a text, and the different texts. Cells
    // refer to a text by its index, so the texts must be written in the order of the workbook's
    // list.
    qint64 uses = 0;
    for (const TWorksheet &sheet : m_book.m_sheets) {
        for (const auto &row : sheet.m_rows)
            uses += std::count_if(row.cells.begin(), row.cells.end(), [](auto &cell) { return cell.kind == TWorksheet::Text; });
    }
    int id = SharedTexts;
    Bytes data = Bytes().u32(uses).u32(qint64(m_book.m_texts.size()));
    // The first record has the table's own id, the following ones continue it.
    const auto flush = [&] {
        out.record(id, data);
        id = Continue;
        data.clear();
    };
    for (const QString &text : m_book.m_texts) {
        // A text whose characters all fit into one byte is stored with one byte each, another with
        // two throughout.
        const bool wide = std::any_of(text.begin(), text.end(), [](QChar c) { return c.unicode() > 0xFF; });
        // Keeps the three bytes of a text's head together, with room for one character behind
        // them.
        if (data.size() + 5 > recordLimit)
            flush();
        data.u16(int(text.size())).u8(wide);
        for (const QChar c : text) {
            // Two bytes are asked for even if the character needs one, so a character is never cut
            // in half.
            if (data.size() + 2 > recordLimit) {
                flush();
                data.u8(wide);
            }
            wide ? data.u16(c.unicode()) : data.u8(c.unicode());
        }
    }
    flush();
}

// Builds the whole file in memory before the disk is touched. The callback runs while no library
// object is held: during the writer's work and again after the release. It may therefore throw
// without leaking them or changing an older file.
void TWorkbook::save(const QString &fileName, const std::function<void()> &meanwhile) const
{
    if (m_sheets.empty())
        throw Exception(tr("The workbook has no sheet."));
    const QByteArray stream = Writer(*this, meanwhile).stream();
    // Initializes the library once, at the first save.
    static const bool ready = (gsf_init(), true);
    (void)ready;
    GsfOutput *const file = gsf_output_memory_new();
    GsfOutfile *const compound = gsf_outfile_msole_new(file);
    GsfOutput *const workbook = gsf_outfile_new_child(compound, "Workbook", false);
    // The stream has to be closed before the compound file, whose closing completes the bytes in
    // memory.
    const bool written = gsf_output_write(workbook, size_t(stream.size()), reinterpret_cast<const guint8 *>(stream.constData()))
                         && gsf_output_close(workbook) && gsf_output_close(GSF_OUTPUT(compound));
    // A copy, because the memory belongs to the output object that is released below.
    const QByteArray bytes(reinterpret_cast<const char *>(gsf_output_memory_get_bytes(GSF_OUTPUT_MEMORY(file))), gsf_output_size(file));
    g_object_unref(workbook);
    g_object_unref(compound);
    g_object_unref(file);
    // Checked after the release, so that the exception leaves nothing behind.
    if (!written)
        throw Exception(tr("Cannot write %1: %2").arg(fileName, tr("the workbook is too large")));
    meanwhile();
    platform::writeFile(fileName, bytes);
}

} // namespace XLSWritePackage
