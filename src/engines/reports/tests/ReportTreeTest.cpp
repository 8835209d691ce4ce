/*
 * Sends trees through the report engine and checks what comes out in each form. A tree is handed
 * to a data source, Fill writes it into the data of a report, and the renderers turn that into a
 * tree again, a CSV file or a workbook. The definitions must be written before the report that
 * uses them is made, and Fill must run before a renderer does. The default locale is state shared
 * with the whole process, so the tests that change it put it back through a scope guard.
 */
#include "WorkbookReader.h"
#include "definitions.h"
#include "framework/contracts/Renderers.h"
#include "jxReportTree/Sources.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqStSkinTree/CellExport.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include <QScopeGuard>
#include <gmock/gmock.h>

using namespace jxReport;
using namespace testing_reports;
using jxReportTree::IreportDataSourceTree;
using jxReportTree::IrenderedReportTree;
using zqStSkinTree::TCell;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace {

// Recurses through the shown rows only, so filtered rows are left out and sorting shows in the
// order. Each row is bracketed and its children follow the last cell without a separator: "it's"
// with three empty cells and a child "a" begins "[it's|||[a".
QString shown(const TTree &tree, const TNode &parent)
{
    QString text;
    for (const TNode *node : parent.shown()) {
        QStringList cells;
        for (int column = 0; column < int(tree.Items().columns().size()); ++column) {
            const TCell cell = tree.Items().cell(*node, column);
            cells << cell.text + (cell.link.isEmpty() ? QString() : " -> " + cell.link);
        }
        text += '[' + cells.join('|') + shown(tree, *node) + ']';
    }
    return text;
}

} // namespace

TEST(ReportTree, TakesATreeAsItIsSeenAndShowsItAgain)
{
    // Two colours, because equal pictures are expected to be stored once: red is used by two rows
    // and green by one, which makes two images and not three.
    QPixmap red(16, 16), green(16, 16);
    red.fill(Qt::red);
    green.fill(Qt::green);
    TTree tree;
    // The hidden column must not reach the report, while the two columns with the same caption
    // must stay apart. Five columns therefore come back as four cells a row.
    tree.setColumns({{.caption = "Keyword", .stretch = true}, {.caption = "Hidden", .visible = false}, {.caption = "Position"},
                     {.caption = "Position", .align = Qt::AlignRight}, {.caption = "Seen"}});
    TNode *engine = tree.add({"it's"});
    // The third cell has no text of its own, so its value and change are what is shown: 4321, up
    // by 3, reads "4321 (▲3)".
    engine->add({TCell{.text = "b", .pictures = {red, green}, .link = "http://b.test"}, "secret",
                 TCell{.value = 4321, .change = {.kind = zqStSkinTree::TChange::Up, .by = 3}}});
    // This link must be dropped on the way: the row comes back as plain "a", whereas the http link
    // of "b" survives.
    engine->add({TCell{.text = "a", .pictures = {red}, .link = "javascript://%0aalert(1)"}, "secret", 7.5, "second", QDate(2026, 12, 5)});
    engine->add({"c", "", "", "", QDateTime(QDate(2026, 12, 5), QTime(14, 5, 9))});
    engine->add({"filtered"});
    tree.Items().setFilter([](const TNode &row) { return row.value(0).toString() != "filtered"; });
    // The rows were added as b, a, c, so the expected a, b, c shows that the report takes the
    // sorted order.
    tree.Sort(0);

    writeDefinitions({{"r", "<transform/><render><tree render:from='tree'/></render>"}});
    const auto report = newReport("r");
    const auto source = core::manager<IreportManager>("jxReport")->DataSource<IreportDataSourceTree>();
    source->SetTree(tree);
    source->Fill(report->GetData());
    // Filling again must not add the pictures a second time.
    source->Fill(report->GetData());
    int images = 0;
    for (auto row = report->GetData()->Table("report_images")->FirstRow(); row; row = row->NextRow())
        ++images;
    EXPECT_EQ(images, 2) << "each once";

    // Added after SetTree, yet expected in the next Fill, so the source has to read the tree as it
    // is at that moment. The sorting still holds: "found" comes out before "it's", which was there
    // first.
    tree.add({TCell{.text = "found", .translate = true}});
    source->Fill(report->GetData());
    // A cell marked for translation is written as a script expression, not as plain text, so that
    // the wording is looked up when the report is rendered. The single match also shows that the
    // third Fill left no doubles.
    EXPECT_THAT(query<jxFactory::IXmlObject>(report->GetData())->GetNode().EvalExpression("//text[@render_nodetext=\": _('found')\"]").GetAsNodeSet(),
                testing::SizeIs(1));

    TTree copy;
    query<IrenderedReportTree>(report->Renderer<IreportRendererTree>()->Render())->ShowIn(copy);
    EXPECT_EQ(shown(copy, *copy.Root()), "[found|||][it's|||[a|7.5|second|2026-12-05][b -> http://b.test|4321 (▲3)||][c|||2026-12-05 14:05]]");
}

TEST(ReportTree, SaysTheSameInEveryForm)
{
    const QLocale former;
    // The guard also runs when the ASSERT below leaves the test early.
    const auto restore = qScopeGuard([&] { QLocale::setDefault(former); });
    QLocale::setDefault(QLocale("de_DE"));
    TTree tree;
    tree.setColumns({{.caption = "Keyword"}, {.caption = "KEI", .align = Qt::AlignRight}});
    // In German "1.500" reads as a number, but here it is a name and must stay text. The second
    // cell shows fewer digits than its value has: the workbook is expected to hold 0.003 as shown,
    // not 0.0032.
    tree.add({"1.500", TCell{.text = "0,003", .value = 0.0032, .change = {.kind = zqStSkinTree::TChange::Up, .by = 1234}}});
    tree.add({"2024", TCell{.text = "1,234", .value = 1.23412}});
    // A number with a day is split on export: 2000 stays a number and the day goes into the next
    // column. The row below has a day but no value, so its text stays in one cell.
    tree.add({"old", TCell{.text = "2.000 (09.03.26)", .value = 2000, .day = QDate(2026, 3, 9)}});
    tree.add({"snippet", TCell{.text = "4 (09.03.26)", .day = QDate(2026, 3, 9), .below = "Good tea"}});
    writeDefinitions({{"r", "<transform/><render><csv render:from='tree'/><excel><data render:from='tree'/></excel><tree render:from='tree'/></render>"}});
    const auto report = newReport("r");
    report->GetData()->Params()->SetValue("report::localize", true);
    // The user is German and the readers are English, so the two conventions can be told apart in
    // the output.
    report->GetData()->Params()->SetValue("report::language", "en");
    const auto source = core::manager<IreportManager>("jxReport")->DataSource<IreportDataSourceTree>();
    source->SetTree(tree);
    source->Fill(report->GetData());

    const QString csv = platform::programFolder() + "/tree.csv", book = platform::programFolder() + "/tree.xls";
    for (const auto &[renderer, fileName] : {std::pair(query<IreportRendererFile>(report->Renderer<IreportRendererCSV>()), csv),
                                             {query<IreportRendererFile>(report->Renderer<IreportRendererExcel>()), book}}) {
        renderer->SetFileName(fileName);
        renderer->Render();
    }
    // The CSV file keeps the user's German forms, such as "▲1.234" and "09.03.26", and starts with
    // the UTF-8 byte order mark. The line below a text is joined to it by a space here, but by a
    // line break in the workbook.
    EXPECT_EQ(platform::readFile(csv), "\xEF\xBB\xBF\"Keyword\";\"KEI\";\r\n\"1.500\";\"0,003\";\"(▲1.234)\"\r\n\"2024\";\"1,234\";\r\n"
                                       "\"old\";\"2000\";\"(09.03.26)\"\r\n\"snippet\";\"4 (09.03.26) Good tea\";\r\n");
    const ReadSheet sheet = WorkbookReader::read(book).at(0);
    // The other rows are found relative to this one, so the test does not depend on how many lines
    // stand above the data.
    const auto name = std::ranges::find_if(sheet.cells, [](const auto &cell) { return cell.value == "1.500"; });
    ASSERT_NE(name, sheet.cells.end());
    const int row = name.key().first;
    // Here the column comes first and the row second, the reverse of the key, whose first part is
    // the row.
    EXPECT_EQ(sheet.value(1, row), 0.003);
    EXPECT_TRUE(std::ranges::any_of(sheet.cells, [](const auto &cell) { return cell.value == "(▲1,234)"; })) << "as the report's readers write it";
    EXPECT_EQ(sheet.value(0, row + 1), "2024");
    EXPECT_EQ(sheet.value(1, row + 1), 1.234);
    EXPECT_EQ(sheet.value(1, row + 2), 2000.0);
    EXPECT_EQ(sheet.value(2, row + 2).toString(), "(9 Mar 2026)");
    EXPECT_EQ(sheet.value(1, row + 3).toString(), "4 (9 Mar 2026)\nGood tea");

    TTree copy; // which is exported in its turn
    query<IrenderedReportTree>(report->Renderer<IreportRendererTree>()->Render())->ShowIn(copy);
    // "1.500" and "2024" look like numbers, so the copied tree must still know them as text.
    for (const TNode *node : copy.Root()->shown())
        EXPECT_EQ(zqStSkinTree::ShownNumber(copy.Items().cell(*node, 0)), "") << "a name";
}

TEST(ReportTree, IsWrittenAsItsReadersWrite)
{
    const QLocale former;
    const auto restore = qScopeGuard([&] { QLocale::setDefault(former); });
    writeDefinitions({{"r", "<transform/>"}});
    // A report in the user's own language follows the user's region: "en" gives a British user
    // 05/12/2026. A region named in the language wins over that, as "en_US" does. English for a
    // German user has no region to go by, so the month is spelled out and day and month cannot be
    // confused.
    const struct { const char *user, *language, *expected; } cases[] = {
        {"en_GB", "en", "05/12/2026 1,234"}, {"en_GB", "de", "05.12.26 1.234"}, {"en_GB", "en_US", "12/5/26 1,234"}, {"de_DE", "en", "5 Dec 2026 1,234"}};
    for (const auto &c : cases) {
        QLocale::setDefault(QLocale(QLatin1StringView(c.user)));
        const auto report = newReport("r");
        report->GetData()->Params()->SetValue("report::localize", true);
        report->GetData()->Params()->SetValue("report::language", c.language);
        const QLocale readers = processor(report)->GetLocale();
        EXPECT_EQ(readers.toString(QDate(2026, 12, 5), QLocale::ShortFormat) + u' ' + readers.toString(1234), c.expected) << c.user;
    }
}
