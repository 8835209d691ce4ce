/*
 * Checks how a report tree reads its rows, cells and header from XML. table() parses a small text
 * into a tree, and listed() walks its rows and joins the values of one column, so that a whole
 * tree can be compared with one string. The last test follows nested rows as SubTree brings them
 * up to a chosen depth.
 */
#include "jxRenderer/Tree.h"
#include "print.h"

using namespace jxRenderer;
using zqxml::TXmlDocument;

namespace {

std::shared_ptr<TreportTree> table(const char *text)
{
    const auto document = std::make_shared<TXmlDocument>(TXmlDocument::CreateFromDoc(text));
    return std::make_shared<TreportTree>(document->GetRootNode(), document);
}

// A row without the column gives "-", while a cell with no value gives an empty string.
QString listed(const Ref<IreportTree> &tree, const char *column = "a")
{
    QStringList values;
    for (auto row = tree->FirstRow(); row; row = row->Next()) {
        const auto cell = row->ObjectByRef(column);
        values << (cell ? cell->Value() : QStringLiteral("-"));
    }
    return values.join(u' ');
}

} // namespace

TEST(ReportTree, GivesRowsCellsAndWhatStandsInThem)
{
    // The document lives as long as anything taken from it.
    Ref<IreportRow> row = table("<rows ref_id='t'><row level='1'><object ref_id=\"it's\" value='x' class='bold'><text value='1'/>"
                                "<rows><row><object ref_id='a' value='below'/></row></rows><link value='2'/></object>"
                                "<object ref_id='b' value='y'/></row></rows>")->FirstRow();
    EXPECT_EQ(row->ByName("level"), "1");
    EXPECT_FALSE(row->Next());
    EXPECT_FALSE(row->ObjectByRef("c"));
    const auto cell = row->ObjectByRef("it's");
    ASSERT_TRUE(cell);
    // From here the cell alone has to keep the document alive.
    row.reset();
    EXPECT_EQ(cell->Value(), "x");
    EXPECT_EQ(cell->ByName("class"), "bold");
    // The text and the link count as items; the nested rows between them are found through Trees()
    // instead.
    ASSERT_EQ(cell->Items().size(), 2);
    EXPECT_EQ(cell->Items()[1]->NodeName(), "link");
    ASSERT_EQ(cell->Trees().size(), 1);
    EXPECT_EQ(listed(cell->Trees()[0]), "below");
    EXPECT_EQ(cell->Next()->Value(), "y");
}

TEST(ReportTree, MakesItsHeaderFromTheFirstRow)
{
    const auto tree = table("<rows><row><object ref_id='a' width='50%' align='right'/><object ref_id='b'/></row></rows>");
    const auto a = tree->Header()->FirstObject(), b = a->Next();
    EXPECT_EQ(a->ByName("ref_id") + a->ByName("width") + a->ByName("align"), "a50%right");
    // A column for which the row gives no width gets "auto".
    EXPECT_EQ(b->ByName("ref_id") + b->ByName("width"), "bauto");
    EXPECT_FALSE(table("<rows/>")->Header());
    EXPECT_EQ(listed(tree), "");
}

TEST(ReportTree, MovesRowsUpToOneLevel)
{
    const auto tree = table("<rows><row><object ref_id='a' value='1'><rows>"
                            "<row><object ref_id='a' value='1.1'><rows><row><object ref_id='a' value='1.1.1'/></row></rows></object></row>"
                            "<row><object ref_id='a' value='1.2'/></row></rows></object></row>"
                            "<row><object ref_id='a' value='2'/></row></rows>");
    EXPECT_EQ(listed(tree->SubTree(1)), "1 2");
    // Nested rows come right behind the row that holds them: 1.1 and 1.2 stand between 1 and 2,
    // and 1.1.1, one level deeper, is left out.
    EXPECT_EQ(listed(tree->SubTree(2)), "1 1.1 1.2 2");
    EXPECT_EQ(listed(tree->SubTree(0x7FFFFFFF)), "1 1.1 1.1.1 1.2 2");
    // Making the subtrees must leave the tree itself as it was.
    EXPECT_EQ(listed(tree), "1 2");
    EXPECT_EQ(tree->SubTree(2), tree->SubTree(2));
}
