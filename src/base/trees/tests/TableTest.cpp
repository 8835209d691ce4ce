/*
 * Checks tables made through ITreeTable and shown in a TTree, from finding rows by key to sorting,
 * hiding, check marks, kept layouts and painting. Most tests fill the fixture's table, bind it to
 * the tree and compare a one-line text of the shown rows, or the cells behind them, with what is
 * expected. Rows added or hidden after binding need Update before they are compared; sorting,
 * clearing and a cell's own painter take effect at once. Layout tests pass their state from one
 * table to the next through storage, so their steps can't be reordered.
 */
#include "core/Images.h"
#include "errors.h"
#include "platform/system/Registry.h"
#include "shown.h"
#include "zqBase/uKernelConsts.h"
#include "zqDataStore/uMultiMaps.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqTreeTable/uTreeSlices.h"
#include "zqTreeTable/uTreeTable.h"
#include <QScrollBar>

using namespace zqTreeTable;
using platform::Registry;

namespace {

// Shows a number as it stands and compares by difference: 5 and 2 give 3, so 5 stands later. The
// difference is cut to int, which suits the small numbers used here. The sort type is ignored, so
// a descending order has to come from outside the painter.
Ref<ITreeDraw> numbers()
{
    return CellDraw([](qintptr value, TCell &cell) { cell.value = value; }, [](qintptr a, qintptr b, TSortType) { return int(a - b); });
}

// Columns with the captions A, B, C … that show their numbers.
Ref<ITreeTable> tableOf(std::initializer_list<int> ids, const QString &layout = {})
{
    const auto table = TreeTable();
    table->SetLayout(layout);
    for (const int id : ids) {
        table->Columns().Add(id);
        // The caption follows the column's index, not its id: ids 0, 10 and 20 become A, B and C.
        table->Columns().SetCaption(QChar('A' + table->Columns().Index()));
        // The deepest row in these tests has three keys, {-7, 3, 3}, hence painters for levels 0
        // to 2.
        for (const int level : {0, 1, 2})
            table->SetDraw(level, id, numbers());
    }
    return table;
}

// Goes by the places on screen, not by column index, and skips hidden columns. Four columns in the
// order 0,3,2,1 with column 2 hidden give "ADB".
QString captions(const TTree &tree)
{
    QString text;
    for (int place = 0; place < tree.Header().count(); ++place)
        if (const int column = tree.Header().logicalIndex(place); !tree.isColumnHidden(column))
            text += tree.Items().columns()[size_t(column)].caption;
    return text;
}

class Table : public Skinned
{
protected:
    // Selects the row of these keys, making it and its missing parents, and puts its last key into
    // column 0. Without a value the cell of column -1 stays empty, which is not the same as 0 when
    // sorting. The row stays selected afterwards.
    void add(ITreeTable::TKeys keys, std::optional<int> value = {})
    {
        table->Row(keys);
        table->Cell(0).SetValue(std::rbegin(keys)[0]);
        if (value)
            table->Cell(-1).SetValue(*value);
    }
    // Declared before the table, so the table is destroyed first, while its tree still exists.
    TTree tree;
    Ref<ITreeTable> table = tableOf({0, -1});
};

TEST_F(Table, FindsRowsByTheirKeys)
{
    // Row selects the row either way and answers true when it had to make it. Making {-7, 3} also
    // makes -7, so asking for -7 next gives false.
    EXPECT_TRUE(table->Row(-7, 3));
    table->SetTag(99);
    EXPECT_FALSE(table->Row(-7));
    EXPECT_EQ(table->Cell(0).Value(), -7) << "a parent that came by itself";
    EXPECT_FALSE(table->Cell(-1).HasValue());
    EXPECT_TRUE(table->Row({-7, 3, 3}));
    EXPECT_EQ(table->Level(), 2);
    EXPECT_EQ(table->Key(0), -7);
    ASSERT_TRUE(table->Locate(-7, 3));
    EXPECT_EQ(table->Tag(), 99);
    // 3 is a key below -7 but not at the top level. The failed search leaves no row selected,
    // which the next check relies on.
    EXPECT_FALSE(table->Locate(3));
    EXPECT_EQ(errorOf([&] { table->Cell(0).SetValue(1); }), "No row of the table is selected.");
    EXPECT_EQ(errorOf([&] { table->SetDraw(0, 5, numbers()); }), "The table has no column 5.");
}

TEST_F(Table, SortsWithinParentsWithEmptyCellsLastAndEqualsAsAdded)
{
    add({1, 14}, 5), add({1, 11}), add({1, 13}, 2), add({1, 12}, 5), add({2, 21}, 1);
    table->Bind(&tree);
    EXPECT_EQ(shown(tree), "1(14 11 13 12) 2(21)");
    table->Sort(0);
    table->Sort(-1);
    // By value: 13 has 2, 14 and 12 both have 5, 11 has none. The sort by column 0 just before
    // would have put 12 ahead of 14, so equal rows go back to the order they were added in.
    EXPECT_EQ(shown(tree), "1(13 14 12 11) 2(21)");
    table->Sort(-1, true);
    // Descending is no plain reversal: 14 still comes before 12, and the empty 11 stays last.
    EXPECT_EQ(shown(tree), "1(14 12 13 11) 2(21)");
}

TEST_F(Table, UpdateSortsNewRowsInAndKeepsTheUsersPlace)
{
    // Even keys from 2 to 398 make 199 rows, enough to scroll, and leave odd keys free for a row
    // that must land between two others.
    for (int key = 2; key < 400; key += 2)
        add({1, key}, key);
    table->Bind(&tree);
    table->Sort(-1, true);
    tree.show();
    table->Locate(1, 200);
    tree.SetNodeFocused(table->Cell(0).Item());
    const int scrolled = tree.verticalScrollBar()->value();
    // With the view at the top, the later comparison of scroll positions would prove nothing.
    ASSERT_GT(scrolled, 0);

    // 397 belongs between 398 and 396, above the focused 200, so it could push the view along. Row
    // 5 is new at the top level and must come up expanded.
    add({1, 397}, 397), add({5, 1});
    table->Columns().Add(8);
    table->Update();
    // Lets work that was put off until the event loop run before focus and scrolling are compared.
    QCoreApplication::processEvents();
    EXPECT_TRUE(shown(tree).startsWith("1(398 397 396 ")) << shown(tree).toStdString();
    ASSERT_TRUE(table->LocateFocused());
    EXPECT_EQ(table->Key(1), 200);
    EXPECT_EQ(tree.getSelected(), std::vector{table->Cell(0).Item()});
    EXPECT_EQ(tree.verticalScrollBar()->value(), scrolled);
    table->Locate(5);
    EXPECT_TRUE(tree.isExpanded(tree.Items().index(table->Cell(0).Item())));
}

TEST_F(Table, HidesRowsWithThoseBelowThem)
{
    add({1, 11}), add({1, 12}), add({2, 21});
    table->Locate(2), table->SetVisible(false);
    table->Locate(1, 11), table->SetVisible(false);
    table->Bind(&tree);
    EXPECT_EQ(shown(tree), "1(12)");
    // Row {1, 11} is still the selected one, so it alone comes back; 2 stays hidden together with
    // its 21.
    table->SetVisible(true);
    table->Update();
    EXPECT_EQ(shown(tree), "1(11 12)");
}

TEST_F(Table, TablesAndTreesComeAndGoInAnyOrder)
{
    add({1});
    table->Bind(&tree);
    auto other = tableOf({0});
    other->Row(7), other->Cell(0).SetValue(7);
    // A tree shows one table at a time: the second table takes it over, and the first loses both
    // the tree and its nodes there. When the second goes, the tree is left empty and the first
    // does not return by itself.
    other->Bind(&tree);
    EXPECT_EQ(table->Tree(), nullptr);
    EXPECT_FALSE(table->Owns(tree.Root()->shown()[0]));
    EXPECT_EQ(shown(tree), "7");
    other.reset();
    EXPECT_EQ(shown(tree), "");

    auto passing = std::make_unique<TTree>();
    table->Bind(passing.get());
    // Here the tree goes first. The table must forget it, take an Update without a tree and still
    // have its row for the next one.
    passing.reset();
    table->Update();
    table->Bind(&tree);
    EXPECT_EQ(shown(tree), "1");
    table->Clear();
    EXPECT_EQ(shown(tree), "");
}

TEST_F(Table, HeaderSortsOnlyWhatCanBeCompared)
{
    // A painter without a comparison. The lower levels lose theirs too, so that nothing in this
    // column can be compared.
    table->SetDraw(0, -1, CellDraw([](qintptr, TCell &) {}));
    table->SetDraw(1, -1, {}), table->SetDraw(2, -1, {});
    add({2}, 1), add({1}, 2);
    table->Bind(&tree);
    // Sections count columns by index, so 1 is the column with id -1.
    Q_EMIT tree.Header().sectionClicked(1);
    EXPECT_TRUE(tree.Items().sorts().empty());
    Q_EMIT tree.Header().sectionClicked(0);
    add({0});
    table->Update();
    EXPECT_EQ(shown(tree), "0 1 2");
}

TEST_F(Table, CheckMarksOfAnyColumnAskTheHandler)
{
    QSet<qintptr> checked;
    // The painter reads the set through a reference, so a change made by the handler shows at the
    // next painting without touching the cell's value.
    table->SetDraw(0, -1, CellDraw([&](qintptr value, TCell &cell) { cell.check = checked.contains(value) ? Qt::Checked : Qt::Unchecked; }));
    table->SetOnCheck([&](ITreeItem &item, bool &on) {
        // Row 1 was added last, so key 2 here means that the table selected the clicked row before
        // asking.
        EXPECT_EQ(table->Key(0), 2);
        // The casts to void give both branches one type, as insert and remove return different
        // things.
        on ? void(checked.insert(item.Value())) : void(checked.remove(item.Value()));
    });
    add({2}, 20), add({1}, 10);
    table->Bind(&tree);
    tree.show();
    const QRect cell = tree.visualRect(tree.model()->index(0, 1));
    // 14 pixels from the cell's left edge is meant to hit the check mark. The click also focuses
    // the column, so the Space key below turns the same mark off.
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, {cell.left() + 14, cell.center().y()});
    EXPECT_EQ(checked, QSet<qintptr>{20});
    EXPECT_EQ(table->FocusedColumn(), -1);
    QTest::keyClick(&tree, Qt::Key_Space);
    EXPECT_TRUE(checked.isEmpty());
}

TEST_F(Table, KeepsTheLayoutAlsoOfColumnsThatAreAway)
{
    // The layout names two places, one on each line. The tables that follow share the second,
    // through which widths, order, visibility and sorting reach them.
    table = tableOf({0, 10, 20, 30}, "Kept\\Own\nKept\\General");
    table->Bind(&tree);
    tree.Header().resizeSection(3, 222);
    tree.Sort(3, stDesc);
    table->Columns().Locate(20), table->Columns().SetVisible(false);
    tree.Header().setOrders("0,3,2,1,");
    table->Update();
    EXPECT_EQ(captions(tree), "ADB");
    table->Bind(nullptr);

    // This table lacks 20 and 30, and its 15 has the index that 20 had before. What was kept for
    // the absent columns must survive, and 15 must not be taken for 20.
    table = tableOf({0, 10, 15}, "Kept\\Another\nKept\\General");
    table->Bind(&tree);
    tree.Header().resizeSection(1, 111);
    table->Bind(nullptr);

    table = tableOf({0, 10, 20, 30, 40}, "Kept\\General");
    table->Columns().Locate(20);
    EXPECT_FALSE(table->Columns().Visible());
    table->Bind(&tree);
    table->SortSaved();
    // C is still hidden, and the new column E stands right after D, its neighbour in the table.
    EXPECT_EQ(captions(tree), "ADEB");
    EXPECT_EQ(tree.columnWidth(1), 111);
    EXPECT_EQ(tree.columnWidth(3), 222);
    EXPECT_EQ(tree.Header().getSortColumn(3), stDesc);
}

TEST_F(Table, DamagedLayoutGivesTheUsualOne)
{
    const QString key = zqBase::RegSorvaneRoot() + "\\Damaged";
    // An entry that is no number, an empty one, one too big for int and a repeated one; none may
    // lose or double a column.
    Registry::setValue(key, "ReportTree_Order", "x,,99999999999,0,0");
    // Negative, zero, the least int, empty, without an id and far too wide: the columns all end at
    // 100.
    Registry::setValue(key, "ReportTree_Width", "0=-100,1=0,2=-2147483648,3=,=4,3=70000");
    Registry::setValue(key, "ReportTree_Sort", QByteArray("\1\2"));
    table = tableOf({0, 1, 2, 3}, "Damaged");
    table->Columns().SetOrder(-1);
    table->Bind(&tree);
    table->SortSaved();
    EXPECT_EQ(captions(tree), "ADBC");
    for (int column = 0; column < 4; ++column)
        EXPECT_EQ(tree.columnWidth(column), 100);
    EXPECT_EQ(tree.Header().getSortColumn(0), stASC);
}

TEST_F(Table, ColumnsShareTheWidthByPercent)
{
    for (const auto &[id, percent] : {std::pair(0, 25), {-1, 75}}) {
        table->Columns().Locate(id);
        table->Columns().SetFill(ITreeColum::fillPercent);
        table->Columns().SetWidth(percent);
    }
    table->Bind(&tree);
    tree.resize(800, 200);
    tree.show();
    // A quarter may be rounded, hence the tolerance of 1, but together the two columns must fill
    // the viewport to the pixel.
    EXPECT_NEAR(tree.columnWidth(0), tree.viewport()->width() / 4, 1);
    EXPECT_EQ(tree.columnWidth(0) + tree.columnWidth(1), tree.viewport()->width());
}

// Paints a value as a picture, a number and a text in a row. The order in CreateSlices fixes the
// indexes used by FillSlices, so the two must change together.
class TPositionDraw : public Object<ITreeDraw, ITreeHint>
{
    void CreateSlices(qintptr, TSlices &slices) override
    {
        slices.Add(SliceDib()), slices.Add(SliceText()), slices.Add(SliceText());
    }
    void FillSlices(qintptr value, TSlices &slices) override
    {
        SetSliceDib(*slices.GetSlice(0), LocalImage(int(value)));
        SetSliceInt(*slices.GetSlice(1), int(value), zeroDash, tfRight);
        SetSliceStylePtr(*slices.GetSlice(1), zqStSkins::getStyle("gray_text"));
        SetSliceText(*slices.GetSlice(2), value == 16 ? " (new)" : "");
    }
    QString Hint(qintptr value) override { return QString("Position %1").arg(value); }
};

TEST_F(Table, SlicesBecomeCellsThatReportsCanRead)
{
    table->SetDraw(0, -1, std::make_shared<TPositionDraw>());
    add({1}, 3), add({2}, 0), add({3}, 16), add({4});
    table->Bind(&tree);
    const auto cell = [&](int row) { return tree.Items().cell(*tree.Root()->shown()[size_t(row)], 1); };
    // Rows are unsorted, so place 0 is key 1. With no second text, its slices come down to a plain
    // cell with value, picture and style, and none are kept.
    EXPECT_EQ(cell(0).value, 3);
    EXPECT_EQ(cell(0).pictures.size(), 1);
    EXPECT_EQ(cell(0).style, "gray_text");
    EXPECT_EQ(cell(0).toolTip, "Position 3");
    EXPECT_FALSE(cell(0).slices);
    EXPECT_EQ(tree.Items().columns()[1].align, Qt::AlignRight);
    EXPECT_EQ(cell(1).text, "-");
    // Two texts don't fit one plain value: the cell gets the joined text for reports and keeps its
    // slices for painting, with the picture among them.
    EXPECT_EQ(cell(2).text, "16 (new)");
    EXPECT_TRUE(cell(2).slices && cell(2).pictures.isEmpty());
    EXPECT_EQ(cell(3).text + cell(3).toolTip, "");

    // A cell's own painter goes before the column's, and an empty one gives the column's back. As
    // a date, 3 is 2 January 1900, counted from 30 December 1899.
    table->Locate(1), table->Cell(-1).SetDraw(DateDraw());
    EXPECT_EQ(cell(0).value, QDate(1900, 1, 2));
    table->Cell(-1).SetDraw({});
    EXPECT_EQ(cell(0).value, 3);
}

TEST(TableTexts, StandInTheOrderOfTheUsersLanguage)
{
    // The default locale belongs to the whole process, so it is put back for later tests, after
    // join has ended the thread that uses it.
    const QLocale before;
    QLocale::setDefault(QLocale(QLocale::German));
    std::thread([] { // each has its own order, made when it is first asked
        QStringList texts{"Zebra", "https://a.test/c", "https://a.test/B", "https://a.test/\u00e4", "\u00c4rzte", "apfel"};
        std::ranges::sort(texts, [](const QString &a, const QString &b) { return CompareText(a, b) < 0; });
        EXPECT_EQ(texts.join(' '), "apfel \u00c4rzte https://a.test/\u00e4 https://a.test/B https://a.test/c Zebra");
        EXPECT_EQ(CompareText(u"HTTPS://a.test/X", u"https://a.test/x"), 0);
    }).join();
    QLocale::setDefault(before);
}

TEST_F(Table, MapPaintersShowNamesWithTheirMarks)
{
    const auto rows = std::make_shared<zqDataStore::TIntMultiMap>();
    rows->Add(1), rows->SetValue(9, "Zebra"), rows->SetValue(13, 256);
    rows->Add(2), rows->SetValue(9, "apple");
    table->SetDraw(0, 0, MMapPhraseDraw(rows, "text"));
    add({1}), add({2});
    table->Bind(&tree);
    table->SortSaved();
    // Going by letter codes, "Zebra" would come first, as capitals precede small letters.
    EXPECT_EQ(shown(tree), "apple Zebra");
    EXPECT_EQ(tree.Items().cell(*tree.Root()->shown()[0], 0).pictures.size(), 0);
    EXPECT_EQ(tree.Items().cell(*tree.Root()->shown()[1], 0).pictures.size(), 1);
    // The map was last placed on row 2. Sorting and painting read both rows and must leave it
    // there.
    EXPECT_EQ(rows->GetId(), 2);
}

} // namespace
