// A tree table, a node tree and both calendars:
//     build/bin/tablesheet FOLDER      writes tables.png, and the table as table.html and table.xls. QT_SCALE_FACTOR=2 for 200 %
//     build/bin/tablesheet             stays open, to try them
#include "XLSWritePackage/Workbook.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqSTDateFrame/uMonDate.h"
#include "zqStCalendar/uSelectedDate.h"
#include "zqStSkinBaseControl/uVTree.h"
#include "zqStSkinCtrls/Layouts.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/SliceStyleFactory.h"
#include "zqStSkins/uSkinManager.h"
#include "zqStTreeExports/TreeExports.h"
#include "zqTreeTable/uTreeSlices.h"
#include "zqTreeTable/uTreeTable.h"
#include <QtWidgets>

using namespace zqStSkinBaseControl;
using namespace zqStSkinCtrls;
using namespace zqStSkins;
using namespace zqTreeTable;

namespace {

// The sample data. Table cells carry an index into this array, and painters and comparisons look
// the rest up. Two keywords look like an HTML tag and a formula, so the exported files show what
// becomes of such texts.
struct Hit
{
    const char *keyword;
    int mark, searches;
    const char *page;
    int position;
    TChange change;
    // The one field that changes at run time, through the check boxes of the table.
    bool watched;
} hits[] = {
    {"touring bikes", 0, 9900, "touring/", 4, {TChange::Up, 3}, true},
    {"bike panniers", 5, 8100, "panniers/", 6, {TChange::Down, 1}, false},
    {"<b>", 261, 0, "panniers/dry/", 2, {}, false},
    {"=1+1", 257, 14800, "workshop/fitting-of-bikes/for-riders/", 11, {TChange::Added}, true},
};

// CreateSlices adds the single text slice that FillSlices then fetches as slice 0, so the two must
// agree on the number of slices.
class TSearchesDraw : public Object<ITreeDraw, ITreeCompare>
{
    void CreateSlices(qintptr, TSlices &slices) override { slices.Add(SliceText()); }
    void FillSlices(qintptr hit, TSlices &slices) override { SetSliceInt(*slices.GetSlice(0), hits[hit].searches, zeroDash, tfRight); }
    int Compare(qintptr a, qintptr b, TSortType) override { return hits[a].searches - hits[b].searches; }
};

// Three months side by side, in the header too.
class TMonthsDraw : public Object<ITreeDraw>
{
public:
    explicit TMonthsDraw(bool header) : m_header(header) {}

private:
    // Adds its slices while filling, having no CreateSlices of its own. In the header the first
    // argument is not used as an index, since the months' names do not come from hits.
    void FillSlices(qintptr hit, TSlices &slices) override
    {
        for (int month = 10; month <= 12; ++month) {
            TSlice &slice = slices.Add(SliceText());
            slice.Width = 40;
            SetSliceStylePtr(slice, getStyle(m_header ? "header" : "text"));
            // December shows the position itself and each earlier month one more: position 4 gives
            // 6, 5 and 4.
            SetSliceText(slice, m_header ? QLocale().monthName(month, QLocale::ShortFormat) : QString::number(hits[hit].position + 12 - month), tfRight);
        }
    }
    bool m_header;
};

// Builds the columns first and the rows after them, because the row loop runs over the columns
// that exist by then. The caller binds the finished table to a tree.
Ref<ITreeTable> rankings()
{
    const auto table = TreeTable();
    const auto add = [&](const QString &caption, int width, const Ref<ITreeDraw> &painter) {
        ITreeColum &columns = table->Columns();
        // The id is the number of columns so far, so ids run from 0 to 5 in the order of the calls
        // below. The setters after it apply to the column just added.
        columns.Add(columns.Count());
        columns.SetCaption(caption);
        columns.SetWidth(width);
        columns.SetOrder(columns.Id());
        // Keywords lie on level 1, below their search engine.
        table->SetDraw(1, columns.Id(), painter);
    };
    add("Search engine / Keyword", 205, CellDraw(
        [](qintptr hit, TCell &cell) { cell.text = hits[hit].keyword, cell.pictures = {LocalImage(hits[hit].mark)}; },
        [](qintptr a, qintptr b, TSortType) { return qstrcmp(hits[a].keyword, hits[b].keyword); }));
    // Rows of level 0 are the search engines: id 0 is Google, any other Bing. They get a painter
    // in the first column only.
    table->SetDraw(0, 0, CellDraw([](qintptr id, TCell &cell) { cell.text = id ? "Bing" : "Google", cell.pictures = {icon("main/mimetypes/site")}; }));
    add("~(Google monthly searches)~ (US)", 150, std::make_shared<TSearchesDraw>());
    add("Web pages", 300, CellDraw([](qintptr hit, TCell &cell) { cell.text = cell.link = QString("https://www.fennick.example/") + hits[hit].page; }));
    // Applies to the column added last, so it must stand before the next add.
    table->Columns().SetFill(ITreeColum::fillShare);
    add("Position", 100, CellDraw([](qintptr hit, TCell &cell) { cell.value = hits[hit].position, cell.change = hits[hit].change; },
        [](qintptr a, qintptr b, TSortType) { return hits[a].position - hits[b].position; }));
    add("Months", 100, std::make_shared<TMonthsDraw>(false));
    // Also bound to the column added last. The header gets a painter of its own, which writes the
    // months' names above the three numbers.
    table->Columns().SetHeaderDraw(std::make_shared<TMonthsDraw>(true));
    add("Watch", 70, CellDraw([](qintptr hit, TCell &cell) { cell.check = hits[hit].watched ? Qt::Checked : Qt::Unchecked, cell.align = Qt::AlignHCenter; }));
    // A keyword stands under both engines with the same index, so a tick in one row changes the
    // data behind both.
    table->SetOnCheck([](ITreeItem &item, bool &checked) { hits[item.Value()].watched = checked; });
    for (const int engine : {0, 1}) {
        for (int hit = 0; hit < int(std::size(hits)); ++hit) {
            table->Row(engine, hit);
            // Each cell gets the keyword's index and not its content. Row must come first, as Cell
            // refers to the row it selected.
            for (int column = 0; column < table->Columns().Count(); ++column)
                table->Cell(column).SetValue(hit);
        }
    }
    return table;
}

// A cell of column 1 that computes its content from the count alone whenever it is filled.
class TCountCell : public TSubVNode
{
public:
    TCountCell(TBaseVNode *row, int count) : TSubVNode(row, 1), m_count(count) {}
    // The counts are multiples of 131. 262 leaves a remainder of 1 and rises by 262 / 40 = 6; 393
    // is divisible by 3 and shows no change, as does the last row of the second group.
    void FillSlicesInfo(TCell &cell) override { cell.value = m_count, cell.change = {m_count % 3 ? TChange::Up : TChange::None, m_count / 40}; }

private:
    int m_count;
};

// Fills the caller's model and returns a new control showing it. The control refers to the model
// without owning it, so the caller has to keep the model alive.
TstVTree *nodes(TVirtualTree &model)
{
    // Hidden, the root takes no row and the sites stand at the top; it must be expanded for them
    // to be seen.
    model.CreateRoot<TVNode>()->SetState(vsExpanded | vsHidden);
    int count = 0;
    for (const char *site : {"www.fennick.example", "www.rival.example"}) {
        const auto group = new TBaseVNode(model.GetRoot());
        group->SetName(site);
        group->SetState(vsExpanded);
        for (const char *engine : {"Google", "Bing", "Yahoo!"}) {
            const auto row = new TBaseVNode(group);
            row->SetName(engine);
            // Uses the count before this row's 131 is added: 0, 131, 262 and so on, even and odd
            // in turn, so the boxes alternate.
            row->SetState(count % 2 ? vsChecked : vsUnchecked);
            new TCountCell(row, count += 131);
        }
    }
    const auto tree = new TstVTree;
    tree->GetTitles(0).AddColumn("Site / Search engine", 200).SetAutoSize(1);
    tree->GetTitles(0).AddColumn("Indexed pages", 130);
    tree->SetVT(&model);
    return tree;
}

// Offers the Tuesdays from 6 October to 22 December 2026; both ends are Tuesdays themselves. The
// steps add or take seven days without looking at the ends, so they keep to Tuesdays only when
// they start from one.
class TTuesdays : public Object<zqStCalendar::IDateFilter>
{
    bool testDate(QDate date) const override { return date.dayOfWeek() == Qt::Tuesday; }
    QDate StartDate() const override { return {2026, 10, 6}; }
    QDate FinishDate() const override { return {2026, 12, 22}; }
    QDate calcNextDate(QDate date) const override { return date.addDays(7); }
    QDate calcPrevDate(QDate date) const override { return date.addDays(-7); }
};

// Both exports share one set of options, so the page and the workbook are made with the same
// picture names and folder.
void exportTable(TTree &tree, const QString &folder)
{
    const zqStTreeExports::TExportOptions options{.imageName = zqStTreeExports::PicturesInto(folder), .folder = folder};
    // The charset is declared ahead of the table's markup, since the bytes that follow are UTF-8.
    platform::writeFile(folder + "/table.html", "<!DOCTYPE html><meta charset=\"utf-8\">" + zqStTreeExports::ustTreeExportHTM::ContentToHTMLAsUTF8(tree, options));
    XLSWritePackage::TWorkbook book;
    zqStTreeExports::ustTreeExportXLS::xlsExportLocalized(book.addSheet("Rankings"), 0, 0, tree, options);
    book.save(folder + "/table.xls");
}

} // namespace

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    // LoadSkin returns the problem as text and an empty string on success. Without the skin the
    // program stops before any window is made.
    if (const QString problem = SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !problem.isEmpty())
        qFatal("%s", qPrintable(problem));
    const auto table = rankings();
    const auto tree = new TTree;
    table->Bind(tree);
    // Column 3 is the position, whose painter brings its own comparison.
    table->Sort(3);
    // Selects Google's row of hit 0 by its keys, wherever the sorting has put it, so that Cell(0)
    // below belongs to it.
    table->Locate(0, 0);
    tree->SetNodeFocused(table->Cell(0).Item());

    const auto days = new zqStCalendar::Tfrm_SelectedDate;
    days->getICalendar()->getDayPeriod()->setFilter(std::make_shared<TTuesdays>());
    // A Tuesday, so the filter set just before accepts it.
    days->getICalendar()->setCurrentDate({2026, 12, 15});
    QList<LayoutItem> periods;
    for (const auto kind : {zqSTDateFrame::tdDay, zqSTDateFrame::tdWeek, zqSTDateFrame::tdMonth}) {
        const auto period = new zqSTDateFrame::Tfrm_MonDate;
        period->SetMaxDate({2026, 12, 22});
        period->SetTypePeriod(kind);
        // The month's frame is the one that does not offer years.
        period->PeriodAction(zqSTDateFrame::tdYear)->setEnabled(kind != zqSTDateFrame::tdMonth);
        periods << period << stretch;
    }

    // Declared before the window and so destroyed after it: the node tree inside the window still
    // refers to this model.
    TVirtualTree model;
    QWidget window;
    window.setLayout(column({grow(tree), row({grow(nodes(model)), days, column(periods)})}));
    window.resize(1060, 600);
    window.show();
    // The delay lets the event loop lay out and paint the window before it is grabbed. The objects
    // captured by reference live on because exec() below keeps main running; the folder is copied.
    if (argc > 1)
        QTimer::singleShot(200, [&, folder = QString::fromLocal8Bit(argv[1])] {
            exportTable(*tree, folder);
            window.grab().save(folder + "/tables.png");
            QCoreApplication::quit();
        });
    return QApplication::exec();
}
