/*
 * Exports one small tree to HTML and to the cells of a workbook and checks texts, links, numbers,
 * column order and cancelling. The fixture builds the tree and a set of options, which the tests
 * use as they are or change. Its cells hold texts that HTML or a spreadsheet could misread, so the
 * tests also show that such texts arrive as plain content.
 */
#include "XLSWritePackage/Workbook.h"
#include "errors.h"
#include "shown.h"
#include "zqStSkins/Pictures.h"
#include "zqStTreeExports/TreeExports.h"
#include <QTemporaryDir>
#include <QTextDocumentFragment>

using namespace zqStSkinTree;
using namespace zqStTreeExports;
using testing::HasSubstr;
using testing::Not;

namespace {

class Export : public Skinned
{
protected:
    Export()
    {
        tree.setColumns({{.caption = "Keyword", .translate = true}, {.caption = "Secret", .visible = false}, {.caption = "Page"},
            {.caption = "Position"}});
        // The exports are expected to contain the rows below it all the same.
        group = tree.add({TCell{.text = "Google", .pictures = {zqStSkins::icon("main/date")}}, "hidden"}); // and closed
        group->add({"<b>", "hidden", TCell{.text = "a.test/?x=\"1\"&y", .style = "link"}, TCell{.value = 1234, .change = {TChange::Up, 3}}});
        // Text and value differ here on purpose: the dash must be exported and not the 0.
        group->add({"=1+1", "hidden", TCell{.text = "trap", .link = "javascript:alert(1)"}, TCell{.text = "-", .value = 0}});
        // Column numbers from left to right: Keyword, Position, Page, and the hidden Secret last.
        tree.Header().setOrders("0,3,2,1,");
        options.imageName = PicturesInto(options.folder = folder.path());
        options.translator = [](const QString &text) { return text.toUpper(); };
        // Supplies an address just for cells without a link of their own, so the cell "trap" keeps
        // its javascript link and the exporter has to deal with it.
        options.nodeUrl = [this](const TNode &item, int column, QString &url) {
            if (const TCell cell = tree.Items().cell(item, column); cell.link.isEmpty())
                url = "https://" + cell.text;
        };
    }
    TTree tree;
    TNode *group;
    QTemporaryDir folder;
    TExportOptions options;
};

TEST_F(Export, HtmlSaysWhatTheTreeHolds)
{
    const QString html = QString::fromUtf8(ustTreeExportHTM::ContentToHTMLAsUTF8(tree, options));
    // Pictures turn into replacement characters in plain text and are removed. Only the Keyword
    // caption is in capitals, because its column alone is marked for translation, and nothing of
    // the hidden column appears.
    EXPECT_EQ(QTextDocumentFragment::fromHtml(html).toPlainText().remove(QChar::ObjectReplacementCharacter).simplified(),
        "KEYWORD Position Page Google <b> " + QLocale().toString(1234) + " (▲3) a.test/?x=\"1\"&y =1+1 - trap");
    EXPECT_THAT(html.toStdString(), HasSubstr("<a href=\"https://a.test/?x=&quot;1&quot;&amp;y\">"));
    EXPECT_THAT(html.toStdString(), Not(HasSubstr("javascript")));
    // The folder starts empty, so the single file is the group's picture, and the page must refer
    // to it by that name.
    const QStringList files = QDir(folder.path()).entryList(QDir::Files);
    ASSERT_EQ(files.size(), 1);
    EXPECT_TRUE(html.contains("src=\"" + files.first()));
    EXPECT_FALSE(ustTreeExportHTM::ContentToHTML(tree, options).contains("<a "));
    EXPECT_TRUE(ustTreeExportHTM::ContentToHTMLAsUTF8(tree, {.urls = {"", "", "http://"}}).contains("href=\"http://trap\""));
}

TEST_F(Export, ReadersOfAnotherLanguageGetTheirNumbersAndDates)
{
    // The default locale holds for the whole process; the guard puts it back however the test
    // ends.
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    QLocale::setDefault(QLocale("de_DE"));
    // The cells' texts are written the German way, while the reader of the export gets English
    // ones.
    options.locale = QLocale("en_US");
    const QDate day(2026, 3, 9);
    tree.add({"Links", {}, QDate(2026, 12, 5), TCell{.value = 1234567, .change = {TChange::Up, 1000}}});
    // The two decimals of the text must survive: 2,50 becomes 2.50 and not 2.5.
    tree.add({"Share", {}, {}, TCell{.text = "2,50", .value = 2.5}});
    tree.add({"Old", {}, {}, TCell{.text = "2.000 (09.03.26)", .value = 2000, .day = day}});
    // With no value to format, the dash stays and only the date is rewritten.
    tree.add({"None", {}, {}, TCell{.text = "- (09.03.26)", .day = day}});
    tree.add({"Snippet", {}, {}, TCell{.text = "4 (09.03.26)", .value = 4, .day = day, .below = "Good tea"}});
    const QString html = QString::fromUtf8(ustTreeExportHTM::ContentToHTMLAsUTF8(tree, options));
    EXPECT_THAT(QTextDocumentFragment::fromHtml(html).toPlainText().simplified().toStdString(), HasSubstr("Links 1,234,567 (▲1,000) 12/5/26 Share 2.50 Old 2,000 (3/9/26) None - (3/9/26) Snippet 4 (3/9/26) Good tea"));
}

TEST_F(Export, SheetsGetNumbersAsNumbers)
{
    XLSWritePackage::TWorkbook book;
    auto &sheet = book.addSheet("Tree");
    // This call takes the column first and then the row. Four columns from 1 and four rows from 2
    // are filled, and the point returned is the first free one, (5, 6).
    EXPECT_EQ(ustTreeExportXLS::xlsExportLocalized(sheet, 1, 2, tree, options), QPoint(5, 6));
    // Position takes two sheet columns, one for the number and one for its change, so three
    // visible columns make four.
    const QList<QVariantList> expected{{"KEYWORD", "Position", {}, "Page"}, {"Google", {}, {}, {}},
        {"<b>", 1234.0, "(▲3)", "a.test/?x=\"1\"&y"}, {"=1+1", "-", {}, "trap"}};
    for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 4; ++column) {
            const QVariant value = sheet.cell(1 + column, 2 + row).value();
            // The types are compared too, as QVariant may convert and find a text equal to a
            // number.
            EXPECT_TRUE(value == expected[row][column] && value.typeId() == expected[row][column].typeId()) << row << ' ' << column;
        }
    // The row of "=1+1", which must be kept as text and not become a formula.
    EXPECT_TRUE(sheet.cell(1, 5).style().literal);
    TTree counts;
    counts.setColumns({{.caption = "Links"}});
    counts.add({TCell{.text = "2000 (9 Mar 2026)", .value = 2000, .day = QDate(2026, 3, 9)}});
    // Here the row comes before the column: the caption goes to row 30 and the data to row 31.
    ustTreeExportXLS::xlsExport(sheet, 30, 0, counts);
    EXPECT_EQ(sheet.cell(0, 31).value(), 2000.0);
    EXPECT_EQ(sheet.cell(1, 31).value(), "(9 Mar 2026)") << "as old as the number";
    EXPECT_GT(sheet.cell(1, 5).style().indent, 0);
    // Given a group, it returns the first free row: three rows are written from 10 on.
    EXPECT_EQ(ustTreeExportXLS::xlsExport(sheet, 10, 0, tree, {}, group), 13);
    // The tree needs four columns, and a sheet of this format ends at column 255.
    EXPECT_THAT(errorOf([&] { ustTreeExportXLS::xlsExport(sheet, 20, 254, tree); }).toStdString(), HasSubstr("has no column"));
}

TEST_F(Export, CanBeCancelled)
{
    // Cancels only if the total is 3, the group and its two rows, so the test also fixes what is
    // counted. HTML then comes back empty, whereas the workbook export throws.
    options.progress = [](bool &cancel, int total, int) { cancel = total == 3; };
    EXPECT_EQ(ustTreeExportHTM::ContentToHTMLAsUTF8(tree, options), "");
    XLSWritePackage::TWorkbook book;
    EXPECT_THROW(ustTreeExportXLS::xlsExportLocalized(book.addSheet("Tree"), 0, 0, tree, options), Abort);
}

} // namespace
