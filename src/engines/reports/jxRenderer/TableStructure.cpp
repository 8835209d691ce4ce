/*
 * Works out one list of columns for a whole table. The constructor passes the header and then each
 * row to add(), which appends ref_ids it hasn't met and raises the counts of those it has.
 */
#include "jxRenderer/TableStructure.h"

using zqxml::TXmlNode;

namespace jxRenderer {

TtableStructure::TtableStructure(const Ref<jxReport::IreportTree> &tree, const jxReport::IreportTree::Check &check)
{
    if (const auto header = tree->Header())
        add(header->GetNode());
    for (const TXmlNode row : tree->GetNode().Elements("row")) {
        if (check)
            check();
        add(row);
    }
}

void TtableStructure::add(TXmlNode row)
{
    // Rows mostly have their cells in one order, so that the next column is the one looked for.
    size_t next = 0;
    for (const TXmlNode cell : row.Elements("object")) {
        const QString id = cell.GetAttrValue("ref_id");
        // With columns a, b, c and a row of a, c: c is expected at b, the search finds index 2,
        // and the next guess is 3.
        if (next >= Columns.size() || Columns[next].id != id) {
            const auto found = std::find_if(Columns.begin(), Columns.end(), [&](const Column &column) { return column.id == id; });
            next = size_t(found - Columns.begin());
            // The index then equals the old size, which is where the new column lands.
            if (found == Columns.end())
                Columns.push_back({id});
        }
        Column &column = Columns[next++];
        column.levels = std::max(column.levels, cell.GetAttrValue("level").toInt());
        MaxLevel = std::max(MaxLevel, column.levels);

        int items = 0;
        bool grouped = false;
        for (const TXmlNode item : cell.Elements()) {
            items += !item.IsElement("rows");
            grouped = grouped || item.GetName().compare(QLatin1StringView("group"), Qt::CaseInsensitive) == 0;
        }
        // Nested tables were left out of the count, and a cell with a group doesn't change the
        // column's number.
        if (!grouped)
            column.items = std::max(column.items, items);
    }
}

} // namespace jxRenderer
