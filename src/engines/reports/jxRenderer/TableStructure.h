#pragma once
#include "jxReport/Model.h"

namespace jxRenderer {

// The columns of a table that is laid out as one: those of its header, then what its rows have besides.
class TtableStructure
{
public:
    struct Column
    {
        QString id;
        int items = 1; // the most that one cell holds beside each other
        int levels = 1; // how far its cells are indented, by their "level"
    };
    explicit TtableStructure(const Ref<jxReport::IreportTree> &tree, const jxReport::IreportTree::Check &check = {});

    std::vector<Column> Columns;
    int MaxLevel = 1; // of all cells

private:
    void add(zqxml::TXmlNode row);
};

} // namespace jxRenderer
