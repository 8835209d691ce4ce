/*
 * Checks which columns TtableStructure finds in a tree of rows, how many items and levels each
 * has, and the deepest level.
 */
#include "jxRenderer/TableStructure.h"
#include "jxRenderer/Tree.h"
#include "print.h"

using namespace jxRenderer;
using zqxml::TXmlDocument;

TEST(TableLayout, TellsColumnsSpansAndLevels)
{
    const auto document = std::make_shared<TXmlDocument>(TXmlDocument::CreateFromDoc(
        "<rows><header><object ref_id='a'/><object ref_id='b'/></header>"
        "<row><object ref_id='a' level='1'/><object ref_id='b'><text/><image/><rows/></object></row>"
        "<row><object ref_id='b'><text/><Group/><text/></object><object ref_id='c'><text/></object><object ref_id='a' level='3'/></row>"
        "</rows>"));
    const TtableStructure layout(std::make_shared<TreportTree>(document->GetRootNode(), document));
    QString columns;
    for (const auto &column : layout.Columns)
        columns += QString("%1 %2 %3; ").arg(column.id).arg(column.items).arg(column.levels);
    // Neither the nested rows nor the Group raise b above 2 items, and level 3 in the last row
    // decides for a.
    EXPECT_EQ(columns, "a 1 3; b 2 1; c 1 1; ");
    EXPECT_EQ(layout.MaxLevel, 3);
}
