#include "jxReportTree/ExcelSheet.h"
#include "print.h"
#include <QBuffer>
#include <QImage>

using namespace jxReportTree;
using namespace XLSWritePackage;

namespace {

QString told(const TCellStyle &style)
{
    QString text = QString("%1 %2").arg(style.fontName).arg(style.fontSize);
    for (const auto &[on, name] : {std::pair(style.bold, " bold"), {style.italic, " italic"}, {style.underline, " underline"}, {style.strikeOut, " strike"}})
        text += on ? name : "";
    if (style.color)
        text += " " + QColor(style.color).name();
    if (style.background)
        text += " on " + QColor(style.background).name();
    for (const TSide side : {TopSide, RightSide, BottomSide, LeftSide}) {
        if (const TBorder &border = style.borders[side]; border.line != TLine::None)
            text += QString(" %1%2%3").arg("LRTB"[side]).arg(int(border.line)).arg(border.color ? QColor(border.color).name() : "");
    }
    return text;
}

} // namespace

TEST(CellStyles, FollowCss)
{
    const struct { const char *css, *expected; } cases[] = {
        {"font-size: 150%", "Arial 13"},
        {"font-size: 12px", "Arial 10"},
        {"font-size: 20", "Arial 10"},
        {"font-size: x-large", "Arial 12"},
        {"font: italic 600 24px/30px 'Open Sans', sans-serif", "Open Sans 22 bold italic"},
        {"font-family: monospace; font-weight: 400", "Courier 10"},
        {"color: #f00; background: url(x.png) #00ff00; text-decoration: underline", "Arial 10 underline #ff0000 on #00ff00"},
        {"border-top: 1px solid #ff0000", "Arial 10 T1#ff0000"},
        {"border-width: thin thick", "Arial 10 T1 R5 B1 L5"},
        {"border: 2px solid rgb(1, 2, 3); border-bottom: none; border-left-color: #040506", "Arial 10 T2#010203 R2#010203 L2#040506"},
        {"border-radius: 4px; border-collapse: collapse", "Arial 10"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(told(TcellStyles(QString(".x { %1 }").arg(c.css)).style({"x"})), c.expected) << c.css;
    TcellStyles styles(".a, .b { font-weight: bold; color: #111111 } .b { color: #222222 }");
    EXPECT_EQ(told(styles.style({"a b", "font-style: italic"})), "Arial 10 bold italic #222222");
}

TEST(CellValues, AreReadAsTheirReadersWriteThem)
{
    const struct { const char *locale, *text; QVariant value; TFormat format; } cases[] = {
        {"en_US", "1,234", 1234, TFormat::Integer},
        {"en_US", "-0.5", -0.5, TFormat::Decimal},
        {"en_US", "0", 0, TFormat::Integer},
        {"en_US", "1,2,3", "1,2,3", TFormat::General},
        {"en_US", "1e5", "1e5", TFormat::General},
        {"en_US", "3d", "3d", TFormat::General},
        {"en_US", "1/2", "1/2", TFormat::General},
        {"en_US", "192.168.0.1", "192.168.0.1", TFormat::General},
        {"en_US", "1234567890123456789", "1234567890123456789", TFormat::General},
        {"en_US", "12/5/2026", QDate(2026, 12, 5), TFormat::Date},
        {"en_US", "12/5/2026 1:30:00 PM", QDateTime(QDate(2026, 12, 5), QTime(13, 30)), TFormat::DateTime},
        {"de_DE", "1.234,5", 1234.5, TFormat::Decimal},
        {"de_DE", "3.5", 3.5, TFormat::Decimal},
        {"de_DE", "05.12.2026", QDate(2026, 12, 5), TFormat::Date},
        {"ru_RU", "1\u00a0234", 1234, TFormat::Integer},
        {"ru_RU", "2026-12-05 13:30", QDateTime(QDate(2026, 12, 5), QTime(13, 30)), TFormat::DateTime},
        {"fr_FR", "13:30", QTime(13, 30), TFormat::Time},
        {"en_US", "0.003", 0.003, TFormat::Thousandths},
        {"ar_EG", "١٢٬٣٤٥", 12345, TFormat::Integer},
        {"ar_EG", "\u061c-١٬٢٣٤٫٥٦", -1234.56, TFormat::Decimal},
        {"ar_EG", "٤\u200f/٣\u200f/٢٠٢٦", QDate(2026, 3, 4), TFormat::Date},
        {"fa_IR", "\u200e−۱٬۲۳۴٫۵۶", -1234.56, TFormat::Decimal},
        {"fa_IR", "۲۰۲۶/۳/۴", QDate(2026, 3, 4), TFormat::Date},
    };
    for (const auto &c : cases) {
        const QVariant value = TvalueReader(QLocale(c.locale)).read(c.text);
        EXPECT_EQ(value.toString(), c.value.toString()) << c.locale << ' ' << c.text;
        EXPECT_EQ(FormatOf(value), c.format) << c.locale << ' ' << c.text;
    }
}

TEST(ExcelSheet, SeparatesThousandsWhereTheReportDoes)
{
    TWorkbook book;
    TexcelSheet sheet(book.addSheet("x"), QLocale("en_US"), {});
    for (const auto &[text, format] : {std::pair("10060", TFormat::General), {"10,060", TFormat::Integer}}) {
        const TRange cell = sheet.writeCell(text, {.align = "right"});
        EXPECT_EQ(cell.value(), QVariant(10060.0)) << text;
        EXPECT_EQ(cell.style().format, format) << text;
        EXPECT_EQ(cell.style().align, THorizontal::Right) << text;
    }
}

TEST(ExcelSheet, GivesColumnsTheRoomTheyNeed)
{
    TWorkbook book;
    TWorksheet &page = book.addSheet("x");
    TexcelSheet sheet(page, QLocale::c(), {});
    const QString longText(100, 'm');
    sheet.writeCaption("Some words", {}, 1);
    sheet.writeCaption("Incomprehensibilities", {}, 1);
    sheet.newLine();
    for (const QString &text : {QString("a"), QString("b"), QString("123456789")})
        sheet.writeCell(text, {});
    sheet.newLine();
    sheet.writeLine(longText, {});
    sheet.finish();
    EXPECT_LE(page.columnWidth(0), 64) << "the line runs on over the others, the caption has two lines";
    EXPECT_GT(page.columnWidth(1), 100) << "no word is cut";
    EXPECT_GT(page.columnWidth(2), 60);
    EXPECT_LT(page.columnWidth(2), 110);
    EXPECT_GE(page.rowHeight(0), 47);

    const int row = sheet.row();
    QBuffer high;
    QImage(10, 600, QImage::Format_RGB32).save(&high, "png");
    sheet.writePicture(high.data(), TexcelSheet::OverCells);
    sheet.newLine();
    EXPECT_EQ(page.rowHeight(row), 546) << "Excel has no higher one";
    EXPECT_EQ(sheet.row(), row + 5) << "what follows stands below the picture";
}
