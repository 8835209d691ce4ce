/*
 * Keeps a reader's place and column layout in a report tree, fills its quick navigation and writes
 * it out as CSV. Rows are recognised by the text of their first cell and columns by their caption,
 * not by pointers, so that what was noted before a rebuild can be applied to the new rows.
 * GetTreePlace is therefore called before the rows are made anew and SetTreePlace after it; the
 * two functions for column settings pair up in the same way through a text.
 */
#include "JXSEDlg/TreeCommon.h"
#include "Crawlcommon/ScannerConsts.h"
#include "zqStSkinTree/CellExport.h"
#include "zqUtils/Csv.h"
#include <QLabel>
#include <QScrollBar>

using namespace zqStSkinTree;

namespace JXSEDlg {

static QString nameOf(const TTree &tree, const TNode &row)
{
    return tree.Items().cell(row, 0).text;
}

// Rows may have the same name: the one at its former place is asked first.
static TNode *findChild(const TTree &tree, const TNode &parent, const QString &name, int place = 0)
{
    const auto rows = parent.shown();
    // With the same name at 0 and 3, place 3 finds the second one. If the row has moved, the first
    // of that name is taken. A negative place becomes a huge size_t and fails the test of the
    // range.
    if (size_t(place) < rows.size() && nameOf(tree, *rows[place]) == name)
        return rows[place];
    const auto found = std::ranges::find_if(rows, [&](const TNode *row) { return nameOf(tree, *row) == name; });
    return found == rows.end() ? nullptr : *found;
}

bool CheckReportTreeData(TTree &tree)
{
    return !tree.Root()->shown().empty();
}

void BuildNavigationTree(TTree &list, TTree &tree, QLabel &total)
{
    const TTree::TUpdate update(list);
    list.Clear();
    for (const TNode *row : tree.Root()->shown()) {
        const TCell cell = tree.Items().cell(*row, 0);
        list.add({TCell{.text = cell.text, .pictures = cell.pictures}});
    }
    total.setNum(int(tree.Root()->shown().size()));
}

void JumpTo(TTree &tree, const TNode &entry)
{
    // The list keeps no link to the rows, so the entry's text is looked up; of top rows with the
    // same name the first gets the focus.
    if (TNode *row = findChild(tree, *tree.Root(), entry.value(0).value<TCell>().text))
        tree.SetNodeFocused(row);
}

// At first top groups are open, and those within them closed.
static bool isTurned(const TNode &group)
{
    // So a top group counts as turned when it is closed, a deeper one when it is open.
    return group.isOpen() != (group.level() == 0);
}

static void forGroups(const TNode &parent, const std::function<void(TNode &group)> &visit)
{
    for (TNode *row : parent.shown()) {
        if (!row->children().empty()) {
            // A group is visited before the groups within it; rows without children are passed
            // over.
            visit(*row);
            forGroups(*row, visit);
        }
    }
}

static QStringList pathOf(const TTree &tree, const TNode *row)
{
    QStringList path;
    // Without a focused row the path stays empty, and SetTreePlace then leaves the current row
    // alone.
    for (; row; row = row->parent())
        path.prepend(nameOf(tree, *row));
    return path;
}

TTreePlace GetTreePlace(TTree &tree)
{
    TTreePlace place{{tree.horizontalScrollBar()->value(), tree.verticalScrollBar()->value()}, pathOf(tree, tree.GetNodeFocused()),
        tree.currentIndex().row(), tree.currentIndex().column(), {}};
    if (tree.itemsExpandable())
        forGroups(*tree.Root(), [&](const TNode &group) {
            // Only departures from the first state are noted, so groups that appear with a rebuild
            // start as usual.
            if (isTurned(group))
                place.Turned += pathOf(tree, &group);
        });
    return place;
}

void SetTreePlace(TTree &tree, const TTreePlace &place)
{
    // When nothing was turned, the groups stay as they were made.
    if (!place.Turned.isEmpty())
        forGroups(*tree.Root(), [&](TNode &group) {
            // Turns just the groups whose state differs from the noted one, in either direction,
            // so that applying the same place twice changes nothing more.
            if (isTurned(group) != place.Turned.contains(pathOf(tree, &group)))
                group.setOpen(!group.isOpen());
        });
    TNode *row = tree.Root();
    // Row is the place of the focused row among its siblings, so it helps at the last level only.
    // A name that is gone ends the search; the scrolling below is still restored.
    for (qsizetype level = 0; row && level < place.Focused.size(); ++level)
        row = findChild(tree, *row, place.Focused[level], level + 1 == place.Focused.size() ? place.Row : 0);
    // The new tree may have fewer columns than the old one.
    if (row && row != tree.Root())
        tree.setCurrentIndex(tree.Items().index(row, qMin(place.Column, tree.Header().count() - 1)));
    if (!place.Scrolled.isNull())
        tree.doItemsLayout(); // gives the scroll bars their range
    // Comes last, since setting the current index can itself scroll the view.
    tree.horizontalScrollBar()->setValue(place.Scrolled.x());
    tree.verticalScrollBar()->setValue(place.Scrolled.y());
}

// Competitors may have the same description, and so their columns the same caption.
static QStringList columnNames(const TTree &tree)
{
    QStringList names;
    for (const TColumn &column : tree.Items().columns()) {
        QString name = column.caption;
        // Three columns "Site" become "Site", "Site*" and "Site**", so each has settings of its
        // own. Which one gets which name depends on their order in the model.
        while (names.contains(name))
            name += u'*';
        names += name;
    }
    return names;
}

QString GetTreeColumnsSettings(const TTree &tree)
{
    const QStringList names = columnNames(tree);
    const TCustomHeader &header = tree.Header();
    QStringList pairs;
    for (int i = 0; i < header.count(); ++i) {
        const auto add = [&](const char *name, int value) {
            pairs += name + names[i] + u'=' + QString::number(value);
        };
        add("Width_", header.sectionSize(i));
        add("Sort_", header.getSortColumn(i));
        add("Visible_", !header.isSectionHidden(i));
        // Places are written once columns have been moved; without them SetTreeColumnsSettings
        // leaves the order alone.
        if (header.sectionsMoved())
            add("Place_", header.visualIndex(i));
    }
    return Crawlcommon::CommaText(pairs);
}

void SetTreeColumnsSettings(TTree &tree, const QString &text)
{
    QHash<QString, int> values;
    for (const QString &pair : Crawlcommon::SplitCommaText(text)) {
        bool isNumber = false;
        // The last "=" parts name from number, so a caption may hold one: "Width_a=b=100" gives
        // 100 for "Width_a=b". A pair without a number is skipped.
        if (const int value = pair.section(u'=', -1).toInt(&isNumber); isNumber)
            values.insert(pair.section(u'=', 0, -2), value);
    }
    TCustomHeader &header = tree.Header();
    const QStringList names = columnNames(tree);
    QMultiMap<int, int> places;
    for (int i = 0; i < header.count(); ++i) {
        if (const int width = values.value("Width_" + names[i]); width > 0)
            header.resizeSection(i, width);
        if (const int sort = values.value("Sort_" + names[i]); sort == stASC || sort == stDesc)
            header.setSortColumn(i, TSortType(sort));
        // The default of -1 tells a missing setting from a stored 0, which hides the column. The
        // first column, which names the rows, isn't hidden by this.
        if (const int visible = values.value("Visible_" + names[i], -1); i > 0 && visible >= 0)
            header.setSectionHidden(i, !visible);
        // Sorted by place, and a multimap because a text may give two columns the same one.
        if (const int place = values.value("Place_" + names[i]); i > 0 && place > 0)
            places.insert(place, i);
    }
    // Filled from the left, so a move doesn't disturb the columns already placed. Saved places 2
    // and 5 become 1 and 2: gaps close up, and columns without a saved place end up behind.
    for (int place = 1; const int column : std::as_const(places))
        header.moveSection(header.visualIndex(column), place++);
}

void ShowAllTreeColumns(TTree &tree)
{
    for (int i = 0; i < tree.Header().count(); ++i)
        tree.Header().showSection(i);
}

QByteArray TreeToCSV(TTree &tree)
{
    std::vector<const TNode *> rows;
    // The lambda gets itself as an argument in order to recurse. Each row is followed by the rows
    // below it.
    const auto collect = [&](const auto &self, const TNode &parent) -> void {
        for (const TNode *row : parent.shown()) {
            rows.push_back(row);
            self(self, *row);
        }
    };
    collect(collect, *tree.Root());
    const auto besideOf = [](TCell &cell) {
        const QString day = TakeDay(cell);
        return QString(TextOfChange(cell.change) + u' ' + day).trimmed();
    };
    QList<std::pair<int, bool>> columns; // and whether changes and days stand in one of their own behind it
    QStringList fields;
    for (int place = 0; place < tree.Header().count(); ++place) {
        // The loop goes by the places on the screen, while cells and captions are found by the
        // column's own number.
        const int column = tree.Header().logicalIndex(place);
        if (tree.isColumnHidden(column))
            continue;
        // One row with a change or a day is enough for the extra column, which then stands in each
        // line.
        const bool changes = std::ranges::any_of(rows, [&](const TNode *row) {
            TCell cell = tree.Items().cell(*row, column);
            return !besideOf(cell).isEmpty();
        });
        columns.append({column, changes});
        fields += tree.Items().columns()[size_t(column)].caption;
        // Adds an empty caption for the extra column if there is one, as the flag counts as 0 or
        // 1.
        fields.resize(fields.size() + changes);
    }
    QByteArray lines = zqUtils::CsvLine(fields);
    for (const TNode *row : rows) {
        fields.clear();
        for (const auto &[column, changes] : std::as_const(columns)) {
            TCell cell = tree.Items().cell(*row, column);
            // besideOf gets the cell itself and may change it, so it runs before the number and
            // the text are read.
            const QString beside = besideOf(cell), number = ShownNumber(cell);
            fields += number.isEmpty() ? cell.text.trimmed() : zqUtils::CsvNumber(number);
            if (!cell.below.isEmpty())
                fields.last() += u'\n' + cell.below;
            // Added even when empty, or the later fields of this line would slip under the wrong
            // captions.
            if (changes)
                fields += beside;
        }
        lines += zqUtils::CsvLine(fields);
    }
    return lines;
}

} // namespace JXSEDlg
