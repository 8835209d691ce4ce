// Every control with sample data, skinned, in one window; with a FILE it is saved as a picture instead of shown:
//     build/bin/gallery [FILE]
#include "jxaddctl/JXHtmlViewUnit.h"
#include "jxaddctl/TibColorMemo.h"
#include "platform/system/Application.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqFileCtrls/ShellTree.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinCtrls/uStNotebook.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include "zqctrls/ATCheckedComboBox.h"
#include "zqctrls/uSTComboEdits.h"
#include <QtWidgets>

using namespace zqStSkinCtrls;
using namespace zqStSkinTree;

namespace {

// Offered twice in fields(), as a drop-down and as radio buttons, both from this one table and
// both for sample.period.
enum class Period { Day, Week, Month };
const Choices<Period> periods{{"Daily", Period::Day}, {"Weekly", Period::Week}, {"Monthly", Period::Month}};

// The values behind the controls. The one instance is global, so it outlives the window that main
// builds from it.
struct Sample
{
    int depth = 30;
    double priority = 0.8;
    bool robots = true;
    QString address = "https://www.fennick.example/", map = "/home/ines/sitemap.xml", folder = "/home/ines";
    QStringList words{"panniers", "touring bikes"};
    QDate date{2026, 12, 26};
    QTime time{9, 30};
    QDateTime next{{2027, 1, 4}, {8, 0}};
    Period period = Period::Week;
} sample;

// Makes a new menu at each call, without a parent; table() gives its own menu one.
QMenu *menu()
{
    auto made = new QMenu;
    made->addAction("Changes history");
    made->addAction("Export to CSV");
    return made;
}

QWidget *fields()
{
    // The type of the variable picks the editor: a number, a date, a time, a list of words or,
    // with a caption, a check box. An & marks the letter that reaches the field from the keyboard.
    return group("Fields", {
        form({
            {"&Depth:", editor(sample.depth)},
            {"&Priority:", editor(sample.priority, 0, 1, 1)},
            {"&Every:", choice(sample.period, periods)},
            {"D&ate:", row({editor(sample.date), QString("and time"), editor(sample.time)})},
            {"&Next scan:", editor(sample.next)},
            {"", editor(sample.robots, "Obey &robots.txt")},
        }),
        column({
            field("Website address", editor(sample.address), "(e.g. My Superstore)"),
            field("Keywords", editor(sample.words)),
            radios(sample.period, periods),
        }),
    });
}

QWidget *buttons()
{
    // The stretch at the end of a row takes the spare width, so that the buttons keep to the left
    // at their own size.
    return group("Buttons", {
        row({button("Options..."), mainButton("Start", {}, "main/colored-buttons/start"), stopButton("Stop", {}, "main/colored-buttons/stop"),
            toolButton("main/edit/delete", "Delete"), stretch}),
        row({menuButton("History", menu()), splitButton("New site", [] {}, menu(), "main/add"), link("Teach Me", [] {}), stretch}),
        row({viewSwitch({"By SE", "By keyword", "By page"}), stretch}),
        row({toolSwitch({{"Warnings", "main/warnings"}, {"Pages", "main/mimetypes/site"}, {"Slow", "radovoz/categories/slow"}}), stretch}),
    });
}

QWidget *dropDowns()
{
    auto engines = new zqctrls::TATCheckedComboBox;
    // Only Bing starts with a B and stays unchecked, so the field shows a partial choice.
    for (const char *name : {"Google", "Bing", "Yahoo!"})
        engines->AddChecked(name, *name != 'B');
    auto tree = new QTreeWidget;
    tree->setHeaderHidden(true);
    for (const char *name : {"Adler Wheelworks", "Fennick", "Fennick Rentals"})
        new QTreeWidgetItem(tree, {name});
    // main finds the field by this name to open its popup for the second picture.
    auto project = named("project", new zqctrls::TSTDropDownEdit(tree));
    project->SetText("Fennick", zqStSkins::icon("main/mimetypes/site"));
    // The field shows any widget in its popup and can't know when a row is chosen, so the text is
    // set and the popup closed here. With the field as the context, the connection ends when it is
    // destroyed.
    QObject::connect(tree, &QTreeWidget::itemActivated, project, [project](QTreeWidgetItem *chosen) {
        project->SetText(chosen->text(0), zqStSkins::icon("main/mimetypes/site"));
        project->ClosePopup(true);
    });
    auto done = new QProgressBar;
    done->setValue(64);
    return group("Drop-down fields, values", form({
        {"Search engines:", engines}, {"Project:", project}, {"File:", zqDialogUtils::fileEdit(sample.map)},
        {"Folder:", zqDialogUtils::folderEdit(sample.folder)}, {"Speed:", new QSlider(Qt::Horizontal)}, {"Report:", done}}));
}

QWidget *notices()
{
    // One notice of each kind; the first can also be closed and the second offers a link.
    return panel(column({
        notice(Notice::Warning, "Click Start to re-run this report because some keywords/SEs were not scanned.")->closable(),
        notice(Notice::Error, "Errors during scanning.")->offer("Details", [] {}),
        notice(Notice::Success, "7 sites were imported successfully."),
        notice(Notice::Information, "Scheduler active, 2 tasks running"),
    }));
}

QWidget *table()
{
    auto table = new TTree;
    table->setColumns({{.caption = "Keyword", .stretch = true, .editable = true},
        {.caption = "Engine", .width = 88, .editable = true, .choices = {"Google", "Bing", "Yahoo!"}}, {.caption = "Position", .width = 88}});
    table->setChecks(true);
    table->setSelectionMode(QTreeView::ExtendedSelection);
    // Rows of one group have to stand together, since the loop below compares only with the group
    // before. Bags, Bags, Bikes, Bikes, Saddles makes three groups; a further Bags at the end
    // would make a fourth.
    const struct { const char *group, *word; int position; TChange change; } rows[] = {
        {"Bags", "bike panniers", 6, {TChange::Down, 1}}, {"Bags", "handlebar bag", 9, {}}, {"Bikes", "touring bikes", 4, {TChange::Up, 3}},
        {"Bikes", "folding bike", 17, {}}, {"Saddles", "leather saddle", 11, {TChange::Added, 0}}};
    TNode *group = nullptr;
    for (const auto &row : rows) {
        if (!group || group->value(0) != QVariant(row.group))
            group = table->add({row.group});
        group->add({row.word, "Google", TCell{.value = row.position, .change = row.change}});
        // Opens Bags and Bikes by their first letter and leaves Saddles closed, so that both
        // states are seen.
        group->setOpen(*row.group == 'B');
    }
    // The second row of the first group, "handlebar bag" in the order above. Fewer groups or rows
    // would make these indexes run out.
    table->SetNodeFocused(table->Root()->children()[0]->children()[1]);
    QMenu *rowMenu = menu();
    // setParent without flags would turn the menu from a popup into a plain child widget. As a
    // child it is deleted with the table.
    rowMenu->setParent(table, rowMenu->windowFlags());
    table->setNodePopupMenu(rowMenu);
    // Written in full because the local variable group hides the function.
    return zqStSkinCtrls::group("Keywords", table);
}

QWidget *views()
{
    auto list = new QListWidget;
    emptyText(list, "Please <a href='add'>add pages</a> to the list");
    // The rail switches the pages beside it: three entries, three pages, of which only the first
    // has content here.
    auto views = rail({{"Properties", "main/mimetypes/site"}, {"Children", "main/navigate/next"}, {"Preview", "main/edit/preview"}});
    return panel(row({views, grow(pages(views, {group("List of pages", {grow(list), row({button("Select All"), stretch})}), new QWidget, new QWidget}))}));
}

QWidget *tabbed()
{
    // Collected in a loop first, since column() takes its items as a list.
    QList<LayoutItem> lines;
    for (const char *name : {"Titles", "Headings", "Pictures", "Links", "Frames", "Scripts"})
        lines += new QCheckBox(name);
    return tabs({
        {"Web Pages", secondTabs({{"Setup", column({group("My site", scrolling(column(lines)))})}, {"Meta tags", new QWidget}})},
        {"Sitemaps", new QWidget},
        {"Robots.txt", new QWidget},
    });
}

QWidget *pagesAndFolders()
{
    auto folders = new zqFileCtrls::TShellTree;
    folders->SetRootDir(platform::programFolder());
    // RootDir() is read back for the marks, so the root has to be set before.
    folders->SetMarks({{folders->RootDir() + "/Templates", true}});
    auto page = new jxaddctl::TJXHTMLViewer;
    page->setHtml("<h2>Search engine visibility</h2><p>Your site was found by <b>3 of 5</b> search engines. <a href='a://scan'>Scan again</a> or "
                  "read <a href='a://more'>more</a>.</p><ul><li>Add pages to the list<li>Check the links that are broken</ul>");
    auto words = new jxaddctl::TTibColorMemo;
    words->setPlainText("touring bikes\npanniers\nlocks");
    // The words and the texts in the lines above have to be the same, as marks are found by the
    // whole line.
    words->SetColorByWord("touring bikes", "#17607D");
    words->SetColorByWord("panniers", "#C97E00");
    words->SetImageByWord("locks", zqStSkins::icon("main/success"));
    auto rolled = group("Filter", column({new QLineEdit}));
    // Shows the group in its closed state, as an open one is seen in the other groups.
    rollUp(rolled, true);
    return split(Qt::Vertical, {group("Folders", folders), group("Result", page), group("Shown in the chart", words),
        column({rolled, skinned("plain", group("This report shows the positions", text("Found: 4, <a href='x'>hide them</a>", "", [](const QString &) {})))})});
}

QWidget *wizard()
{
    auto dialog = new QDialog;
    // A QDialog is a window of its own by default; as a plain widget it can stand in the layout of
    // the gallery.
    dialog->setWindowFlags(Qt::Widget);
    // The field is named edAddress so that main can find it and show an error beside it.
    auto pages = new TstWizardNotebook(dialog, {
        {"Step 1", "Enter details for a new website",
            column({field("Website address", named("edAddress", editor(sample.address))), field("Folder", new QListWidget)})},
        {"Step 2", "Check and confirm details you provided", column({text("Before pressing Finish")})},
    });
    pages->dialogLayout({button("Help")});
    return dialog;
}

} // namespace

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    // A skin that can't be loaded is only a warning; the gallery then goes on without it.
    if (const QString problem = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !problem.isEmpty())
        qWarning("%s", qPrintable(problem));
    QWidget window;
    // Kept in a variable, since main looks for the address field in it after the window is shown.
    QWidget *shown = wizard();
    window.setLayout(row({
        grow(column({fields(), grow(table())})),
        grow(column({buttons(), notices(), dropDowns(), grow(tabbed())})),
        grow(column({grow(views()), grow(shown)})),
        grow(pagesAndFolders()),
    }));
    window.resize(1880, 960);
    window.show();
    // Without a file the window stays open for use; the rest is only for the pictures.
    if (argc < 2)
        return platform::Application::run();
    // Events are handled after each step, so that the layout is done before the error is placed
    // and the popup is there before it is grabbed.
    QCoreApplication::processEvents();
    tellWrong(shown->findChild<QWidget *>("edAddress"), "This website is already in your Projects");
    QCoreApplication::processEvents();
    const QString file = QCoreApplication::arguments().at(1);
    auto project = window.findChild<zqctrls::TSTDropDownEdit *>("project");
    project->OpenPopup();
    QCoreApplication::processEvents();
    // A popup is a window of its own and isn't part of window.grab(), so it gets its own picture:
    // for a.png that is a.png.popup.png.
    const bool saved = QApplication::activePopupWidget()->grab().save(file + ".popup.png");
    project->ClosePopup(false);
    // If the popup couldn't be saved, the window isn't saved either and the result is 1.
    return saved && window.grab().save(file) ? 0 : 1;
}
