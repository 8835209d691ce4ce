// A tree table of 200,000 rows, then a tree of 500,000 rows and 12 columns beside the class library's own view and model with the same data:
//     build/bin/trees
#include "platform/system/Application.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/uSkinManager.h"
#include "zqTreeTable/uTreeTable.h"
#include <QElapsedTimer>
#include <QScrollBar>
#include <QStandardItemModel>
#include <QtWidgets>
#include <malloc.h>
#include <unistd.h>

using namespace zqStSkinTree;

namespace {

constexpr int rows = 500'000, columns = 12;

QVariant valueAt(int row, int column)
{
    // Unsigned arithmetic wraps without harm, and the shift leaves 24 bits, so each run gets the
    // same data. Row 0, column 1 gives 40503 >> 8 = 158.
    const unsigned number = (unsigned(row) * 2654435761u + unsigned(column) * 40503u) >> 8;
    // Columns 0, 3, 6 and 9 hold texts, the others numbers below 100,000.
    return column % 3 ? QVariant(int(number % 100'000)) : QVariant(QString("https://www.fennick.example/%1/").arg(number));
}

double megabytes()
{
    // Large blocks are mapped apart from the heap and counted in hblkhd, so both figures are
    // needed.
    const auto info = mallinfo2();
    return double(info.uordblks + info.hblkhd) / (1 << 20);
}

// One line of the printed table: the constructor prints its name and notes the memory in use, each
// call times a step and adds a figure, and memory() ends the line with the growth since then.
class Times
{
public:
    explicit Times(const char *what) : m_before(megabytes()) { std::printf("%-28s", what); }
    void memory() { std::printf("%6.0f MB\n", megabytes() - m_before); }
    template<class Step>
    void operator()(Step step)
    {
        QElapsedTimer time;
        time.start();
        step();
        std::printf("%9.1f", double(time.nsecsElapsed()) / 1e6);
        // The line has no end yet, so without this a figure could stay in the buffer while the
        // next long step runs.
        std::fflush(stdout);
    }

private:
    double m_before;
};

// Paints into one picture for all, since memory for a new one each time would cost more than what is measured.
void paint(QTreeView &view)
{
    static QPixmap picture(1200, 800);
    view.render(&picture);
}

// Takes the sorting as a function so that a tree table, a TTree and Qt's own view go through the
// same steps. The caller has timed the filling before; the steps here follow the order of the
// printed headings.
void measure(Times &times, QTreeView &view, const std::function<void(int)> &sort)
{
    times([&] {
        view.resize(1200, 800);
        view.show();
        // Showing and resizing post events; handling them here puts their cost into this figure.
        QCoreApplication::processEvents();
        paint(view);
    });
    times([&] {
        for (int i = 0; i < 500; ++i) {
            // The product is taken in 64 bits: a maximum of 10,000,000 times 499 would not fit an
            // int. The last step stops just short of the end.
            view.verticalScrollBar()->setValue(int(qint64(view.verticalScrollBar()->maximum()) * i / 500));
            paint(view);
        }
    });
    // Column 1 holds numbers and column 0 texts, the order of the headings.
    for (const int column : {1, 0})
        times([&] {
            sort(column);
            paint(view);
        });
    times.memory();
}

// With rowsOfGroup 0 the table is flat; otherwise that many rows share a parent.
void measureTable(const char *what, int rowsOfGroup)
{
    using namespace zqTreeTable;
    constexpr int tableRows = 200'000;
    // Text cells hold a row number that indexes this list, so the four text columns show the same
    // texts. The drawing functions refer to it, and being declared before the tree it outlives it.
    std::vector<QString> texts;
    for (int i = 0; i < tableRows; ++i)
        texts.push_back(valueAt(i, 0).toString());
    // The numbers lie between 0 and 99,999, so their difference fits an int.
    const auto number = CellDraw([](qintptr value, TCell &cell) { cell.value = value; }, [](qintptr a, qintptr b, TSortType) { return int(a - b); });
    const auto text = CellDraw([&](qintptr row, TCell &cell) { cell.text = texts[size_t(row)]; },
        [&](qintptr a, qintptr b, TSortType) { return CompareText(texts[size_t(a)], texts[size_t(b)]); });
    Times times(what);
    TTree tree;
    const auto table = TreeTable();
    // Makes a row the current one, to which the following Cell calls apply. In groups of 10, row
    // 25 is reached as group 2, row 25.
    const auto select = [&](int row) { rowsOfGroup ? table->Row(row / rowsOfGroup, row) : table->Row(row); };
    times([&] {
        for (int k = 0; k < columns; ++k) {
            table->Columns().Add(k);
            // Rows lie on level 0 in the flat table and on level 1 in groups, so both levels get
            // the drawing.
            for (const int level : {0, 1})
                table->SetDraw(level, k, k % 3 ? number : text);
        }
        for (int i = 0; i < tableRows; ++i) {
            select(i);
            for (int k = 0; k < columns; ++k)
                table->Cell(k).SetValue(k % 3 ? valueAt(i, k).toInt() : i);
        }
        table->Bind(&tree);
    });
    measure(times, tree, [&](int column) { table->Sort(column); });
    Times change("  100 cells, Update, drawing");
    change([&] {
        for (int i = 0; i < 100; ++i) {
            // The last row touched is 99 * 1999 = 197,901, still within the table, so existing
            // rows change and none is added.
            select(i * 1999);
            table->Cell(1).SetValue(i);
        }
        table->Update();
    });
    // What Update has left to the event loop is timed as a second figure. No memory() follows,
    // hence the line end printed by hand.
    change([&] { QCoreApplication::processEvents(); });
    std::printf("\n");
}

} // namespace

int main(int argc, char **argv)
{
    // Qt reads this when the application is constructed, so it has to come first.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    platform::Application application(argc, argv);
    (void)zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
    std::printf("milliseconds                     fill     open 500 pages  numbers    texts   memory\n");
    measureTable("Tree table", 0);
    measureTable("Tree table, groups of 10", 10);
    std::vector<TColumn> captions(columns);
    for (int i = 0; i < columns; ++i)
        captions[size_t(i)] = {.caption = QString("Column %1").arg(i), .width = 100};
    {
        // Each of these blocks destroys its tree before the next Times notes the memory in use.
        Times times("TTree with values");
        TTree tree;
        tree.setColumns(captions);
        times([&] {
            for (int i = 0; i < rows; ++i) {
                QVariantList values;
                values.reserve(columns);
                for (int k = 0; k < columns; ++k)
                    values << valueAt(i, k);
                tree.add(values);
            }
        });
        measure(times, tree, [&](int column) { tree.Sort(column); });
    }
    {
        // Nothing is stored per cell: the value is computed from the row's number when asked for.
        // The column is captured by value because the function outlives the loop.
        for (int i = 0; i < columns; ++i)
            captions[size_t(i)].fill = [i](const TNode &row, TCell &cell) { cell.value = valueAt(int(row.data), i); };
        Times times("TTree over the tool's data");
        TTree tree;
        tree.setColumns(captions);
        times([&] { tree.addRows(rows); });
        measure(times, tree, [&](int column) { tree.Sort(column); });
    }
    {
        Times times("QStandardItemModel");
        QTreeView view;
        const auto model = new QStandardItemModel; // it would take minutes to go
        // Spares the view from asking every row for its height.
        view.setUniformRowHeights(true);
        times([&] {
            for (int i = 0; i < rows; ++i) {
                QList<QStandardItem *> items;
                for (int k = 0; k < columns; ++k) {
                    items << new QStandardItem;
                    // Set as a QVariant, a number stays a number and is sorted as one; the item's
                    // text constructor would make it a string.
                    items.last()->setData(valueAt(i, k), Qt::DisplayRole);
                }
                model->appendRow(items);
            }
            // Attached after the filling, so the view does not have to follow each appended row.
            view.setModel(model);
        });
        measure(times, view, [&](int column) { model->sort(column); });
    }
    std::fflush(stdout);
    // Ends the process without running destructors, and without flushing stdio, which is why the
    // line before does it.
    _exit(0);
}
