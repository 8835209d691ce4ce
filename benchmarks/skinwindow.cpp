// The main window's kinds of bars and sheets, made of Qt's own widgets in the skin, and what pops up:
//     build/bin/skinwindow FOLDER
#include "platform/Application.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include <QtWidgets>

namespace {

// Builds a sample main window and several popups in the skin and saves each as a PNG. This
// function reads icons out of the skin, so main loads the skin before it makes a bar, table or
// tree. The other builders return widgets that main puts into the window, and save shows a widget,
// handles its events and grabs it. The window is saved twice, with its inner window maximized and
// then as a smaller one beside a dock, so the order of steps in main decides what each picture
// shows.
QIcon picture(const QString &name)
{
    return zqStSkins::PictureFromSvg(zqStSkins::SkinManager().ReadFile("image/UI/" + name + ".svg"));
}

// The first name is both the title of the bar and its first button, so names must not be empty. An
// empty string among them becomes a separator, and all buttons share one icon.
QToolBar *bar(QMainWindow &window, const QStringList &names, const QString &icon)
{
    auto made = window.addToolBar(names[0]);
    made->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    made->setMovable(false);
    for (const QString &name : names)
        name.isEmpty() ? made->addSeparator() : made->addAction(picture(icon), name);
    return made;
}

// The layout makes content a child of the box, which then deletes it; without margins the content
// reaches the frame.
QWidget *sheet(const QString &title, QWidget *content)
{
    auto box = new QGroupBox(title);
    auto column = new QVBoxLayout(box);
    column->setContentsMargins(0, 0, 0, 0);
    column->addWidget(content);
    return box;
}

QWidget *table()
{
    auto made = new QTableWidget(30, 3);
    made->setFrameShape(QFrame::NoFrame);
    made->verticalHeader()->hide();
    made->setHorizontalHeaderLabels({"Errors and Warnings", "URL", "Site ID"});
    made->setSelectionBehavior(QAbstractItemView::SelectRows);
    made->horizontalHeader()->setStretchLastSection(true);
    for (int row = 0; row < 30; ++row) {
        made->setItem(row, 0, new QTableWidgetItem(picture("main/mimetypes/site"), "Missing META Description"));
        made->setItem(row, 1, new QTableWidgetItem("https://www.fennick.example/guides/choosing-panniers/"));
        // Kept as text, but 4000 to 4029 all have four digits, so sorting as text gives the order
        // of the numbers.
        made->setItem(row, 2, new QTableWidgetItem(QString::number(4000 + row)));
        made->item(row, 2)->setTextAlignment(Qt::AlignRight | Qt::AlignVCenter);
    }
    made->selectRow(3);
    // Turned on only after filling: a sorted table moves a row as soon as an item is set, and the
    // row's next cells would land elsewhere.
    made->setSortingEnabled(true);
    return made;
}

QWidget *tree()
{
    auto made = new QTreeWidget;
    made->setFrameShape(QFrame::NoFrame);
    made->setHeaderLabels({"URL", "Status"});
    for (const char *group : {"All warnings", "Old pages"}) {
        // Constructing an item with a parent also inserts it there, and the parent owns it.
        auto parent = new QTreeWidgetItem(made, {group});
        for (int i = 0; i < 12; ++i) {
            auto item = new QTreeWidgetItem(parent, {QString("https://www.fennick.example/%1/").arg(i), "Broken"});
            // Checks items 0, 3, 6 and 9, four of the twelve in each group.
            item->setCheckState(0, i % 3 ? Qt::Unchecked : Qt::Checked);
            item->setIcon(0, picture("main/mimetypes/site"));
        }
    }
    made->expandAll();
    // The fifth page under "All warnings"; it exists only once the loops have run.
    made->setCurrentItem(made->topLevelItem(0)->child(4));
    return made;
}

QWidget *tool()
{
    auto tabs = new QTabWidget;
    // The inner window takes its title from the widget it holds.
    tabs->setWindowTitle("Radovoz :: Fennick");
    auto page = new QWidget;
    auto column = new QVBoxLayout(page);
    auto halves = new QSplitter;
    halves->addWidget(sheet("List of pages", tree()));
    halves->addWidget(sheet("Properties, errors and warnings", table()));
    column->addWidget(halves);
    auto row = new QHBoxLayout;
    column->addLayout(row);
    row->addWidget(new QCheckBox("Local scanning"));
    // This stretch and the one after the button share the spare width, which keeps Scan between
    // the check box on the left and the options on the right.
    row->addStretch();
    auto scan = new QPushButton(picture("main/colored-buttons/start"), "Scan");
    scan->setProperty("skin", "button green");
    row->addWidget(scan);
    row->addStretch();
    row->addWidget(new QPushButton("Options..."));
    tabs->addTab(page, "1. Check Site Quality");
    tabs->addTab(new QWidget, "2. View Reports");
    tabs->addTab(new QWidget, "3. Report History");
    return tabs;
}

// Falls back to the current folder when the program got no argument. The widget stays shown
// afterwards.
void save(QWidget &widget, const QString &name)
{
    widget.show();
    QCoreApplication::processEvents();
    widget.grab().save(QCoreApplication::arguments().value(1, ".") + '/' + name + ".png");
}

} // namespace

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    if (const QString problem = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")); !problem.isEmpty())
        qWarning("%s", qPrintable(problem));
    QMainWindow window;
    for (const char *name : {"File", "View", "Features", "Window", "Help"})
        window.menuBar()->addMenu(name)->addAction("Something");
    // bar returns the toolbar so that a combo box can be added behind its buttons.
    bar(window, {"New site", "Projects", "Dashboard", "Clients"}, "main/folders/folder-closed")->addWidget(new QComboBox);
    // Puts the next toolbar on a line of its own.
    window.addToolBarBreak();
    bar(window, {"Keywords", "Optimization", "Editor", "", "Submission", "Partners", "", "Ranking", "Links"}, "main/edit/edit");
    auto area = new QMdiArea;
    window.setCentralWidget(area);
    area->addSubWindow(tool())->showMaximized();
    window.statusBar()->addWidget(new QLabel("00:04:12"));
    window.statusBar()->addWidget(new QLabel("Pages: 412"));
    window.resize(1440, 900);
    save(window, "main");

    // Leaves the maximized state first, so that the size set next applies to the normal window.
    area->activeSubWindow()->showNormal();
    area->activeSubWindow()->resize(900, 500);
    auto dock = new QDockWidget("Notes");
    dock->setWidget(new QTextEdit("Text"));
    window.addDockWidget(Qt::RightDockWidgetArea, dock);
    save(window, "windows");

    QMenu menu;
    menu.addAction(picture("main/edit/edit"), "Open this URL in browser");
    menu.addAction("Export to CSV")->setShortcut(QKeySequence("Ctrl+E"));
    menu.addSeparator();
    menu.addMenu("More")->addAction("x");
    // popup returns at once, whereas exec would wait for a choice before the picture could be
    // taken.
    menu.popup({});
    save(menu, "menu");

    QMessageBox box(QMessageBox::Question, "Confirmation", "Do you want to close Sorvane?", QMessageBox::Yes | QMessageBox::No);
    // Shown by save and not run with exec, so nobody has to answer it.
    save(box, "message");
    QCalendarWidget calendar;
    save(calendar, "calendar");
    QComboBox combo;
    combo.addItems({"Daily", "Weekly", "Monthly"});
    combo.show();
    combo.showPopup();
    // The open list is a window of its own, so a grab of the combo box would not contain it.
    save(*combo.view()->window(), "combo");
    QFileDialog files(nullptr, "Open", "/usr");
    // The system's own dialog is not drawn by Qt and could not be grabbed; the option must be set
    // before the dialog is shown.
    files.setOption(QFileDialog::DontUseNativeDialog);
    save(files, "files");
    QToolTip::showText({10, 10}, "Double click to see competition history", &window);
    QCoreApplication::processEvents();
    // Qt gives no access to the label that showText creates, so it is looked up by class name
    // among the top-level windows.
    for (QWidget *tip : QApplication::topLevelWidgets())
        if (tip->inherits("QTipLabel"))
            save(*tip, "tip");
}
