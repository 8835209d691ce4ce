// Every control in every state, as the skin draws it, beside windows as people meet them:
//     build/bin/skinsheet sheet.png [skin]        QT_SCALE_FACTOR=2 for 200 %
#include "platform/system/Application.h"
#include "zqStSkinFactory/uSkinDraw_inst.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uBaseCtrls.h"
#include "zqStSkins/uSkinManager.h"
#include <QtWidgets>

using namespace zqStSkins;

namespace {

// Draws a widget as if the mouse or the keyboard were at it.
class InState : public zqStSkinFactory::TSkinStyle
{
public:
    // A flag in both sets ends up removed, since `removed` is applied last.
    explicit InState(State state, State removed = {}) : m_state(state), m_removed(removed) {}

    void drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const override
    {
        TSkinStyle::drawPrimitive(element, forced(option), painter, widget);
    }
    void drawControl(ControlElement element, const QStyleOption *option, QPainter *painter, const QWidget *widget) const override
    {
        TSkinStyle::drawControl(element, forced(option), painter, widget);
    }
    void drawComplexControl(ComplexControl control, const QStyleOptionComplex *option, QPainter *painter, const QWidget *widget) const override
    {
        // A complex control takes the hovered or pressed part from activeSubControls, which stays
        // empty without a real mouse. The slider and the upper spin button stand in for it; focus
        // alone selects no part.
        if (m_state & (State_MouseOver | State_Sunken) && (control == CC_ScrollBar || control == CC_SpinBox))
            const_cast<QStyleOptionComplex *>(option)->activeSubControls = control == CC_ScrollBar ? SC_ScrollBarSlider : SC_SpinBoxUp;
        // Called for its effect on the option. Its result is a plain QStyleOption, which the call
        // below couldn't take.
        forced(option);
        TSkinStyle::drawComplexControl(control, option, painter, widget);
    }

private:
    // Changes the caller's option in place instead of copying it, since a copy as QStyleOption
    // would cut off the fields of the derived type. Doing so twice with one option gives the same
    // state, so drawing functions that call each other through this style do no harm.
    const QStyleOption *forced(const QStyleOption *option) const
    {
        State &state = const_cast<QStyleOption *>(option)->state;
        state = (state | m_state) & ~m_removed;
        return option;
    }
    State m_state, m_removed;
};

// Tries the folders in order and takes the first match. Without these icons installed the result
// is a null icon, and the control is drawn without a picture.
QIcon picture(const char *name)
{
    for (const char *folder : {"actions", "places", "applets"}) {
        QFile file(QString("/usr/share/icons/breeze/%1/16/%2.svg").arg(folder, name));
        if (file.open(QIODevice::ReadOnly))
            return PictureFromSvg(file.readAll());
    }
    return {};
}

template<class T>
T *with(T *widget, const char *property, const QVariant &value)
{
    // A name that the class doesn't declare becomes a dynamic property. Returning the widget with
    // its own type lets the caller go on with calls such as setIcon().
    widget->setProperty(property, value);
    return widget;
}

// An empty `icon` means no picture; a null pointer isn't allowed, as its first character is read.
QWidget *button(const char *text, const char *skin = "", const char *icon = "")
{
    auto made = with(new QPushButton(text), "skin", skin);
    if (*icon)
        made->setIcon(picture(icon));
    return made;
}

QWidget *tab(const char *text, const char *skin, bool on)
{
    auto bar = with(new QTabBar, "skin", skin);
    bar->setDrawBase(false);
    bar->setExpanding(false);
    bar->addTab(text);
    // The only tab of a bar is its current one and would be drawn selected either way. The tab's
    // data carries the wish to dress(), which takes the selection away if it is false.
    bar->setTabData(0, on);
    return bar;
}

// Gives the widget and its present children a style that forces `state`. Call it when the widget
// is complete: a style set on a widget isn't passed on to its children, and ones added later would
// be drawn without the state.
void dress(QWidget *widget, QStyle::State state)
{
    const auto bar = qobject_cast<QTabBar *>(widget);
    auto style = new InState(state, bar && !bar->tabData(0).toBool() ? QStyle::State_Selected : QStyle::State_None);
    // setStyle() doesn't take ownership, so the widget is made the owner of the style.
    style->setParent(widget);
    widget->setStyle(style);
    for (QWidget *inner : widget->findChildren<QWidget *>())
        inner->setStyle(style);
}

// One cell serves two rows of the sheet: without its header it shows a table row, with it a column
// header. `on` means selected for the first and sorted for the second.
QWidget *table(bool header, bool on)
{
    auto view = new QTableWidget(1, 1);
    view->setFrameShape(QFrame::NoFrame);
    view->verticalHeader()->hide();
    view->setHorizontalHeaderLabels({"Position"});
    view->setItem(0, 0, new QTableWidgetItem("touring bikes"));
    view->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view->setColumnWidth(0, 104);
    // As wide as the column, so that with the scroll bars off nothing is cut off or left over at
    // the side.
    view->setFixedSize(104, header ? 28 : 24);
    if (!header)
        view->horizontalHeader()->hide();
    else if (on)
        view->horizontalHeader()->setSortIndicatorShown(true);
    if (!header && on) {
        view->selectAll();
        // Shows the selection as in a focused table. It survives because states() forces nothing
        // in the "Selected, on" column and so doesn't dress the table again.
        dress(view, QStyle::State_HasFocus);
    }
    return view;
}

using Make = std::function<QWidget *(bool on)>;

// The rows of the sheet, top to bottom. A function rather than a widget is stored, because every
// cell needs an instance of its own. `make` gets true only in the last column, and that cell is
// left out where `on` is false.
const struct
{
    const char *name;
    Make make;
    bool on; // has a state "selected, on"
} rows[] = {
    {"Button", [](bool) { return button("Options..."); }, false},
    {"Main button", [](bool) { return button("Start", "button green", "media-playback-start"); }, false},
    {"Stopping, deleting", [](bool) { return button("Stop", "button red", "media-playback-stop"); }, false},
    {"Button with menu", [](bool) {
         auto made = new QPushButton("History");
         // setMenu() doesn't take ownership either, hence the button as parent.
         made->setMenu(new QMenu(made));
         return made;
     }, false},
    {"Tool button", [](bool on) {
         auto made = new QToolButton;
         made->setAutoRaise(true);
         made->setText("Ranking");
         made->setIcon(picture("games-highscores"));
         made->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
         // Must precede setChecked(), which is ignored on a button that isn't checkable.
         made->setCheckable(true);
         made->setChecked(on);
         return made;
     }, true},
    {"Link", [](bool) {
         // main() addresses these links by their order, which follows the columns: 1 is hover, 2
         // pressed, 3 focus. Another TstCtrls placed earlier in the sheet would shift them.
         auto made = new TstCtrls("link", "link");
         made->SetCaption("Teach Me");
         return made;
     }, false},
    {"Check box", [](bool on) {
         auto made = new QCheckBox("Pages");
         made->setChecked(on);
         return made;
     }, true},
    {"Check box, mixed", [](bool) {
         auto made = new QCheckBox("Pages");
         // Also turns on the third state, so setTristate() isn't needed.
         made->setCheckState(Qt::PartiallyChecked);
         return made;
     }, false},
    {"Radio button", [](bool on) {
         auto made = new QRadioButton("Weekly");
         made->setChecked(on);
         return made;
     }, true},
    {"Edit", [](bool) { return new QLineEdit("panniers"); }, false},
    {"Drop-down list", [](bool) {
         auto made = new QComboBox;
         made->addItem("Weekly");
         return made;
     }, false},
    {"Spin edit", [](bool) {
         auto made = new QSpinBox;
         // Within the default range of 0 to 99; a larger value would be clipped unless the range
         // is set first.
         made->setValue(30);
         return made;
     }, false},
    {"Date edit", [](bool) {
         // A fixed date keeps the picture the same from day to day; it reads "12-26" in the format
         // below.
         auto made = new QDateEdit(QDate(2026, 12, 26));
         made->setDisplayFormat("MM-dd");
         made->setCalendarPopup(true);
         return made;
     }, false},
    {"Tab", [](bool on) { return tab("Sitemaps", "", on); }, true},
    {"Tab, second row", [](bool on) { return tab("Headings", "second", on); }, true},
    {"View switch", [](bool on) {
         auto made = new QPushButton("By page");
         made->setProperty("skin", "switch");
         made->setCheckable(true);
         made->setChecked(on);
         return made;
     }, true},
    {"Table row", [](bool on) { return table(false, on); }, true},
    {"Column header", [](bool on) { return table(true, on); }, true},
    {"Scroll bar", [](bool) {
         auto made = new QScrollBar(Qt::Vertical);
         made->setFixedHeight(30);
         // By Qt's usual formula the slider takes page / (range + page) of the groove, here 8 / 9,
         // so it nearly fills the short bar.
         made->setRange(0, 1);
         made->setPageStep(8);
         return made;
     }, false},
    {"Progress", [](bool) {
         auto made = new QProgressBar;
         made->setValue(45);
         made->setTextVisible(false);
         return made;
     }, false},
};

// Column 0 of the grid holds the names and row 0 the headings, so state n stands in column n + 1.
// The 20 rows need at least 24 + 20 * 40 = 824 pixels, which main()'s window height of 900 has to
// hold; mind that when adding rows.
QWidget *states()
{
    auto sheet = new QGroupBox;
    sheet->setFixedWidth(864);
    auto grid = new QGridLayout(sheet);
    grid->setContentsMargins(12, 0, 8, 0);
    grid->setSpacing(0);
    const char *const names[] = {"Normal", "Hover", "Pressed", "Focus", "Disabled", "Selected, on"};
    // Parallel to `names`. Pressed includes the mouse being over the control, as in a real click.
    // The last two are empty because setEnabled() and the argument of `make` produce those states.
    const QStyle::State forced[] = {{}, QStyle::State_MouseOver, QStyle::State_MouseOver | QStyle::State_Sunken,
        QStyle::State_HasFocus | QStyle::State_KeyboardFocusChange, {}, {}};
    for (int column = 0; column < 6; ++column) {
        grid->addWidget(with(new QLabel(names[column]), "style", "bold"), 0, column + 1);
        grid->setColumnMinimumWidth(column + 1, 116);
    }
    grid->setColumnMinimumWidth(0, 132);
    grid->setRowMinimumHeight(0, 24);
    int line = 1;
    for (const auto &row : rows) {
        grid->addWidget(with(new QLabel(row.name), "style", "gray_text"), line, 0);
        grid->setRowMinimumHeight(line, 40);
        for (int column = 0; column < 6; ++column) {
            if (column == 5 && !row.on)
                continue;
            QWidget *made = row.make(column == 5);
            // These would otherwise take widths of their own; 104 leaves a gap of 12 in a column
            // of 116. QAbstractSpinBox covers the date edit too.
            if (made->inherits("QLineEdit") || made->inherits("QComboBox") || made->inherits("QAbstractSpinBox") || made->inherits("QProgressBar"))
                made->setFixedWidth(104);
            // A tab bar is dressed even with no state to force, since dress() is also what takes
            // the selection from a tab that isn't on. Other widgets keep the application's style
            // in such columns.
            if (forced[column] || made->inherits("QTabBar"))
                dress(made, forced[column]);
            made->setEnabled(column != 4);
            // The alignment keeps each control at its natural size instead of stretching it over
            // the cell.
            grid->addWidget(made, line, column + 1, Qt::AlignLeft | Qt::AlignVCenter);
        }
        ++line;
    }
    return sheet;
}

QWidget *tree()
{
    auto made = new QTreeWidget;
    made->setHeaderHidden(true);
    made->setFrameShape(QFrame::NoFrame);
    const QIcon site = picture("globe"), folder = picture("folder");
    auto trade = new QTreeWidgetItem(made, {"Bike trade"});
    trade->setIcon(0, picture("folder-open"));
    for (const char *name : {"Adler Wheelworks", "Fennick", "Fennick Rentals", "Northmoor Frames"})
        (new QTreeWidgetItem(trade, {name}))->setIcon(0, site);
    for (const char *name : {"eCommerce sites", "Local services"}) {
        auto group = new QTreeWidgetItem(made, {name});
        group->setIcon(0, folder);
        // A child is what gives the collapsed group its expander.
        new QTreeWidgetItem(group, {"Site"});
    }
    trade->setExpanded(true);
    // The current item is also selected, and the branch opened above makes it visible.
    made->setCurrentItem(trade->child(1));
    return made;
}

QWidget *projects()
{
    auto all = new QGroupBox;
    auto column = new QVBoxLayout(all);
    auto search = new QLineEdit;
    search->setPlaceholderText("Search");
    search->addAction(picture("edit-find"), QLineEdit::LeadingPosition);
    column->addWidget(search);
    column->addWidget(tree());
    column->addWidget(button("Add Site", "", "list-add"), 0, Qt::AlignLeft);
    column->addWidget(new QCheckBox("Hide projects without active services"));
    return all;
}

// The picture of a window of its own.
QWidget *shot(QWidget *window)
{
    // Showing the window first has it polished and laid out before grab() paints it. The label
    // with the picture can then stand in a layout, which a popup menu or a dialog as a live window
    // could not.
    window->show();
    auto picture = new QLabel;
    picture->setPixmap(window->grab());
    window->hide();
    return picture;
}

QMenu *menu()
{
    auto made = new QMenu;
    made->addAction(picture("globe"), "Open this URL in browser");
    // Highlights the entry as if the mouse were on it, without the menu being used.
    made->setActiveAction(made->addAction(picture("view-history"), "View cached results"));
    made->addSeparator();
    made->addAction(picture("office-chart-line"), "Changes history");
    auto csv = made->addAction(picture("document-export"), "Export to CSV");
    csv->setShortcut(QKeySequence("Ctrl+E"));
    // One entry thus shows the icon, the shortcut and the text together in their disabled look.
    csv->setEnabled(false);
    made->addSeparator();
    auto summary = made->addAction("Show change summary");
    summary->setCheckable(true);
    summary->setChecked(true);
    made->addAction("Manage columns...");
    made->addMenu("More")->addAction("x");
    return made;
}

QWidget *progress()
{
    auto all = new QGroupBox("Generating report... Please wait.");
    auto row = new QHBoxLayout(all);
    auto bar = new QProgressBar;
    bar->setValue(64);
    row->addWidget(bar);
    row->addWidget(button("Stop"));
    return all;
}

} // namespace

int main(int argc, char **argv)
{
    platform::Application application(argc, argv);
    const QStringList arguments = QCoreApplication::arguments();
    // The skin has to be loaded before the widgets are built, because shot() paints the menu and
    // the question while the layout is still being filled. A failure gives only a warning: the
    // sheet is drawn anyway and the exit code doesn't tell.
    const QString problem = SkinManager().LoadSkin(arguments.value(2, platform::programFile("Themes/Le5.stSkin")));
    if (!problem.isEmpty())
        qWarning("%s", qPrintable(problem));

    QWidget window;
    auto halves = new QHBoxLayout(&window);
    halves->setSpacing(16);
    halves->addWidget(states(), 0, Qt::AlignTop);
    auto right = new QGridLayout;
    right->setSpacing(16);
    halves->addLayout(right, 1);
    // Spans three rows so that the menu and the address field can stand beside it in column 1; the
    // parts below use both columns.
    right->addWidget(projects(), 0, 0, 3, 1);
    right->addWidget(shot(menu()), 0, 1, Qt::AlignTop);
    right->addWidget(with(new QLineEdit("https://www.fennick.example/"), "skin", "wrong"), 1, 1);
    right->addWidget(progress(), 3, 0, 1, 2);
    auto question = new QMessageBox(QMessageBox::Question, "Confirmation", "Do you want to close Sorvane?", QMessageBox::Yes | QMessageBox::No);
    question->setDefaultButton(QMessageBox::Yes);
    // Shown through shot() and not with exec(), which would wait for an answer.
    right->addWidget(shot(question), 4, 0, 1, 2);
    auto tabs = new QTabWidget;
    auto text = new QPlainTextEdit("Source text\nof a page");
    auto page = new QWidget;
    (new QVBoxLayout(page))->addWidget(text);
    tabs->addTab(page, "Sitemaps");
    tabs->addTab(new QSlider(Qt::Horizontal), "Robots.txt");
    tabs->addTab(new QWidget, "Log");
    right->addWidget(tabs, 5, 0, 1, 2);
    // The tabs take the height that is left, so the parts above keep theirs.
    right->setRowStretch(5, 1);
    // Of the 1440 pixels the states take 864 and the gap 16, which leaves 560 less the margins for
    // the right half.
    window.resize(1440, 900);
    window.show();
    // Lets the layout and the first painting happen, so that the links have their final places
    // before mouse positions are computed from them.
    QCoreApplication::processEvents();
    // Links are no control of Qt's, so they need a real mouse and focus.
    const auto links = window.findChildren<TstCtrls *>();
    for (int i = 1; i < 3; ++i)
        for (const auto type : {QEvent::MouseMove, i == 1 ? QEvent::None : QEvent::MouseButtonPress}) {
            QMouseEvent mouse(type, QPointF(20, 10), links[i]->mapToGlobal(QPointF(20, 10)), Qt::LeftButton, Qt::LeftButton, {});
            QCoreApplication::sendEvent(links[i], &mouse);
        }
    // A widget has the focus only while its window is active, so activation is asked for first;
    // the events processed below deliver both before the picture is taken.
    window.activateWindow();
    links[3]->setFocus();
    QCoreApplication::processEvents();
    // The exit code is 1 if the picture can't be saved. The suffix of the file name decides its
    // format.
    return window.grab().save(arguments.value(1, "sheet.png")) ? 0 : 1;
}
