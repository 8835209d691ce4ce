/*
 * Builds workbooks with the writer, saves them to a temporary file and compares what
 * WorkbookReader finds in it. The tests thus see the file and not the writer's own objects. They
 * cover values, styles, links, pictures and what happens at the limits of the format: long texts,
 * too many rows, columns and styles.
 */
#include "WorkbookReader.h"
#include "XLSWritePackage/Workbook.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include <QBuffer>
#include <QImage>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace XLSWritePackage;

namespace {

// The folder and its file are gone on return, so the result has to hold all that the tests look
// at.
std::vector<ReadSheet> saved(const TWorkbook &book)
{
    const QTemporaryDir folder;
    book.save(folder.filePath("x.xls"));
    return WorkbookReader::read(folder.filePath("x.xls"));
}

// Encodes a plain red image in memory, so that no image files are needed.
QByteArray picture(const char *format, QSize size)
{
    QImage image(size, QImage::Format_RGB32);
    image.fill(Qt::red);
    QByteArray bytes;
    QBuffer buffer(&bytes);
    image.save(&buffer, format);
    return bytes;
}

} // namespace

TEST(Workbook, KeepsEachKindOfValue)
{
    const QString longText = QString("строка ").repeated(3000);
    // Dates are expected as day numbers with the time as a fraction: 1900-01-01 is 1, and 6:00
    // adds 0.25 to 46382. What has no such number, like a day in 1812 or NaN, is expected as text.
    const struct { const char *what; QVariant value, expected; } cases[] = {
        {"integer", 1234, 1234.0},
        {"large integer", 123456789012ll, 123456789012.0},
        {"decimal", -3.25, -3.25},
        {"truth", true, true},
        {"date", QDate(2026, 12, 26), 46382.0},
        {"date and time", QDateTime(QDate(2026, 12, 26), QTime(6, 0)), 46382.25},
        {"time", QTime(18, 0), 0.75},
        {"first day", QDate(1900, 1, 1), 1.0},
        {"a day before Excel's first", QDate(1812, 6, 24), "1812-06-24"},
        {"no number", std::nan(""), "nan"},
        {"formula", "=HYPERLINK(\"http://a.test\")", "=HYPERLINK(\"http://a.test\")"},
        {"scripts", "Ωμέγα 東京 עברית 😀", "Ωμέγα 東京 עברית 😀"},
        {"text longer than a record", longText, longText},
        {"two lines", "a\r\nb", "a\nb"},
        {"nothing", {}, {}},
    };
    TWorkbook book;
    TWorksheet &sheet = book.addSheet("Values");
    // Rows follow the order of the table, and the loop that reads them back counts in the same
    // way.
    for (int row = 0; const auto &c : cases)
        sheet.cell(1, row++).setValue(c.value);
    // The texts of a workbook stand in records of 8 KB, cut anywhere.
    for (int row = 0; row < 2000; ++row)
        sheet.cell(2, row).setValue(QString(row % 2 ? "ячейка %1" : "cell é %1").arg(row));

    const ReadSheet read = saved(book).at(0);
    for (int row = 0; const auto &c : cases)
        EXPECT_EQ(read.value(1, row++), c.expected) << c.what;
    // ASSERT stops at the first wrong text; one bad cut could otherwise report up to 2000
    // failures.
    for (int row = 0; row < 2000; ++row)
        ASSERT_EQ(read.value(2, row), QString(row % 2 ? "ячейка %1" : "cell é %1").arg(row));
    EXPECT_EQ(read.formulas, 0);
    // The key is row, then column, the reverse of cell(). Row 10 is the "formula" entry, so an
    // entry added above it in the table moves this number.
    EXPECT_TRUE(read.cells[std::pair(10, 1)].literal) << "editing the cell must not make it a formula";
}

TEST(Workbook, KeepsStylesRangesLinksAndWidths)
{
    TWorkbook book;
    TWorksheet &sheet = book.addSheet("Report [1/2]: first");
    // Brackets, slash and colon become dashes, after which the two names differ in case only. That
    // counts as equal, so the second gets a number.
    book.addSheet("report -1-2-- FIRST");
    sheet.range(0, 0, 2, 0).merge().setValue("Title").restyle([](TCellStyle &style) {
        style.bold = true;
        style.color = 0xFFFFFFFF;
        style.background = 0xFF006699;
        style.align = THorizontal::Center;
        style.borders[BottomSide] = {TLine::Thick, 0xFF123456};
    });
    sheet.cell(1, 1).setValue(QDate(2026, 1, 2)).restyle([](TCellStyle &style) { style.format = TFormat::Date; }).setLink("http://a.test/ü");
    sheet.setColumnWidth(1, 200);

    const auto sheets = saved(book);
    const ReadSheet &read = sheets.at(0);
    EXPECT_EQ(read.name, "Report -1-2-- first");
    EXPECT_EQ(sheets.at(1).name, "report -1-2-- FIRST (2)");
    EXPECT_THAT(read.merged, testing::ElementsAre(std::array{0, 0, 0, 2}));
    // The style must be on all three cells of the merged range, not just on the first one that
    // shows the text.
    for (int column = 0; column < 3; ++column) {
        const auto cell = read.cells.value({0, column});
        EXPECT_TRUE(cell.bold);
        EXPECT_EQ(cell.color, 0xFFFFFFFF);
        EXPECT_EQ(cell.background, 0xFF006699);
        EXPECT_EQ(cell.align, 2);
        // One hexadecimal digit per side: the thick bottom line is the 5, the sides without a line
        // are 0.
        EXPECT_EQ(cell.borders, 0x5000u);
    }
    EXPECT_EQ(read.cells.value({1, 1}).format, 14);
    EXPECT_EQ(read.cells.value({1, 1}).link, "http://a.test/ü");
    EXPECT_EQ(read.widths.value(1), 200);
}

TEST(Workbook, GoesOnWithFurtherSheets)
{
    TWorkbook book;
    TWorksheet &sheet = book.addSheet("Pages");
    sheet.cell(0, 65535).setValue("last");
    // A sheet has rows 0 to 65535, so row 65536 becomes row 0 of a further sheet and takes its
    // link along. Columns have no such way out: 256 throws.
    sheet.cell(0, 65536).setValue("next").setLink("http://next.test");
    const auto sheets = saved(book);
    ASSERT_EQ(sheets.size(), 2u);
    EXPECT_EQ(sheets[0].value(0, 65535), "last");
    EXPECT_EQ(sheets[1].name, "Pages (2)");
    EXPECT_EQ(sheets[1].value(0, 0), "next");
    EXPECT_EQ(sheets[1].cells.value({0, 0}).link, "http://next.test");
    EXPECT_THROW(sheet.cell(256, 0), Exception);
}

TEST(Workbook, HoldsPictures)
{
    TWorkbook book;
    TWorksheet &sheet = book.addSheet("Pictures");
    EXPECT_EQ(sheet.addPicture(0, 0, picture("png", {30, 20})), QSize(30, 20));
    EXPECT_EQ(sheet.addPicture(0, 9, picture("bmp", {300, 200})), QSize(300, 200));
    // Refused bytes give an empty size and add nothing, so two pictures are counted below.
    EXPECT_EQ(sheet.addPicture(0, 9, "no picture"), QSize());
    EXPECT_EQ(saved(book).at(0).pictures, 2);
}

// More styles, fonts and colours than the format has room for still make a file that opens.
TEST(Workbook, StaysWithinTheLimitsOfStyles)
{
    TWorkbook book;
    TWorksheet &sheet = book.addSheet("Colours");
    for (int row = 0; row < 5000; ++row)
        sheet.cell(0, row).setValue(row).restyle([&](TCellStyle &style) {
            // The largest value, 4999 * 77 = 384923, fits in the 24 bits of a colour, so all 5000
            // rows ask for different ones.
            style.color = 0xFF000000 | QRgb(row * 77);
            style.format = TFormat::Integer;
        });
    const ReadSheet read = saved(book).at(0);
    EXPECT_EQ(read.value(0, 4999), 4999.0);
    // Colours may be given up, the number format may not.
    EXPECT_EQ(read.cells.value({4999, 0}).format, 3);
}
