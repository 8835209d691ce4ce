// Trees as the tools show them:
//     build/bin/treesheet sheet.png        QT_SCALE_FACTOR=2 for 200 %
#include "platform/system/Application.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include <QtWidgets>

using namespace zqStSkins;
using namespace zqStSkinTree;

namespace {

// Shows each kind of cell side by side: text with a picture, plain numbers, links and a value with
// its change. Cells stand in the order of the columns, so a column put in between needs a cell at
// the same place in each row below.
TTree *rankings()
{
    const auto tree = new TTree;
    tree->setColumns({
        {.caption = "Search engine / Keyword", .width = 205},
        {.caption = "Google monthly searches", .align = Qt::AlignRight, .sum = true},
        {.caption = "Competition", .width = 104, .align = Qt::AlignRight},
        {.caption = "Web pages", .width = 318},
        {.caption = "Position", .width = 116},
        {.caption = "Results page", .stretch = true},
    });
    for (const char *engine : {"Google", "Bing"}) {
        TNode *group = tree->add({TCell{.text = engine, .pictures = {icon("main/mimetypes/site")}}});
        const struct { const char *word; int searches; qint64 pages; const char *page; int position; TChange change; } rows[] = {
            {"touring bikes", 9900, 48200000, "touring/", 4, {TChange::Up, 3}},
            {"bike panniers", 8100, 21700000, "panniers/", 6, {TChange::Down, 1}},
            {"waterproof panniers", 5400, 6340000, "panniers/dry/", 2, {}},
            {"bike fitting", 14800, 90600000, "workshop/fitting-of-bikes/for-riders/", 18, {TChange::Removed, 0}},
            {"kids touring bike", 880, 5030000, "kids/", 11, {TChange::Added, 0}},
        };
        for (const auto &row : rows) {
            const QString page = QString("https://www.fennick.example/") + row.page;
            // The last cell is worked out by integer division: position 4 gives page 1, positions
            // 11 and 18 give page 2.
            group->add({row.word, row.searches, row.pages, TCell{.text = page, .link = page},
                TCell{.value = row.position, .change = row.change}, row.position / 10 + 1});
        }
        group->setOpen(true);
    }
    // Comes after the loop because it walks to the first row of the first group, "touring bikes"
    // under Google. Without rows the index would run past the end.
    tree->SetNodeFocused(tree->Root()->children()[0]->children()[0]);
    return tree;
}

TTree *pages()
{
    const auto tree = new TTree;
    tree->setRootIsDecorated(false);
    tree->setIndentation(0);
    tree->setChecks(true);
    tree->setColumns({{.caption = "URL", .stretch = true}, {.caption = "Status", .width = 80, .align = Qt::AlignRight}});
    TNode *group = tree->add({"All warnings"});
    for (const char *page : {"", "about/", "about/team/", "frames/touring/", "guides/choosing-panniers/for-a-long-tour/"})
        group->add({TCell{.text = QString("https://www.fennick.example/") + page, .pictures = {icon("main/mimetypes/file2")}},
            TCell{.pictures = {icon("main/large/stop"), icon("main/large/exclamation")}}});
    group->setOpen(true);
    // One of the five rows is checked, "about/", so both states of the box are in the picture,
    // under a group whose children differ.
    group->children()[1]->setCheck(Qt::Checked);
    return tree;
}

TTree *files()
{
    const auto tree = new TTree;
    tree->setColumns({{.caption = "Name", .stretch = true}, {.caption = "Size", .width = 80, .align = Qt::AlignRight}});
    const auto named = [](const char *name, const char *picture) { return TCell{.text = name, .pictures = {icon(picture)}}; };
    TNode *folder = tree->add({named("guides", "main/folders/2state/folder")});
    // add() returns the node it made, so the chained call puts dry.html inside "panniers" and not
    // next to it. Only the outer folder is opened below.
    folder->add({named("panniers", "main/folders/2state/folder")})->add({named("dry.html", "main/mimetypes/file2"), 1204});
    folder->add({named("index.html", "main/mimetypes/file2"), 9120});
    folder->setOpen(true);
    tree->add({named("index.html", "main/mimetypes/file2"), 38204});
    tree->setEnabled(true);
    // Sorting by the name column comes last, when both levels are filled.
    tree->Sort(0);
    return tree;
}

TTree *snippets()
{
    const auto tree = new TTree;
    tree->setRowAutoHeight(true);
    tree->setColumns({
        {.caption = "Date", .width = 90},
        {.caption = "Snippet", .stretch = true},
        {.caption = "Visits", .width = 160, .align = Qt::AlignRight},
    });
    // The divisor is a floating-point number on purpose: the bars become 1.0, 0.5 and about 0.06.
    // With integers the last two would be 0.
    for (const int visits : {120, 60, 7})
        tree->add({QDate(2026, 12, 22), TCell{.text = "How to choose panniers", .below = "Two rear panniers carry a tent, a stove and "
            "clothes for a week. We show what fits, what stays dry and what it weighs."}, TCell{.value = visits, .bar = visits / 120.0}});
    return tree;
}

TTree *empty()
{
    const auto tree = new TTree;
    tree->setColumns({{.caption = "Keyword", .stretch = true}, {.caption = "Searches", .align = Qt::AlignRight}});
    tree->setEmptyText("This site has no keywords yet. <a href=\"add\">Add keywords</a>");
    return tree;
}

} // namespace

// The application object has to exist before the first widget, and the skin is loaded before the
// trees are built, since they ask for its icons. A skin that can't be loaded ends the program with
// its message.
int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    if (const QString problem = SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !problem.isEmpty())
        qFatal("%s", qPrintable(problem));
    QWidget window;
    const auto grid = new QGridLayout(&window);
    // The grid hands the trees to the window as children, so the window deletes them when main()
    // returns. The wide trees span all three columns.
    grid->addWidget(rankings(), 0, 0, 1, 3);
    grid->addWidget(pages(), 1, 0);
    grid->addWidget(files(), 1, 1);
    grid->addWidget(empty(), 1, 2);
    grid->addWidget(snippets(), 2, 0, 1, 3);
    window.resize(1060, 900);
    window.show();
    // The timer can only fire once exec() runs, which gives the window 200 ms to be laid out and
    // painted. The lambda may hold references because main() doesn't return before the loop has
    // ended.
    QTimer::singleShot(200, [&] {
        window.grab().save(argc > 1 ? argv[1] : "trees.png");
        QCoreApplication::quit();
    });
    return QApplication::exec();
}
