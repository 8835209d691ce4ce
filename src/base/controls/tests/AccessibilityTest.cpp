// What a reader of the screen tells of the controls.
#include "jxaddctl/JXHtmlViewUnit.h"
#include "jxaddctl/TibColorMemo.h"
#include "print.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqFileCtrls/ShellTree.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqctrls/ATCheckedComboBox.h"
#include "zqctrls/uSTComboEdits.h"
#include <QAccessible>
#include <QListWidget>
#include <QMenu>
#include <QSlider>
#include <gmock/gmock.h>

using namespace zqStSkinCtrls;

namespace {

// Asks Qt's accessibility interface, which is where a screen reader gets the name, and not the
// widget's own properties.
QString nameOf(QWidget *widget)
{
    return QAccessible::queryAccessibleInterface(widget)->text(QAccessible::Name);
}

TEST(Accessibility, EveryControlThatTakesKeysHasANameAndARole)
{
    // Declared before the window and so destroyed after it: the editors never outlive the
    // variables they were made for.
    int depth = 3;
    double priority = 0.5;
    bool robots = true;
    QString address, file;
    QStringList words;
    QDate date = QDate::currentDate();
    QTime time(8, 0);
    // One of each control in a single window, which owns them all. A new kind of control is tested
    // by adding it here.
    const std::unique_ptr<QWidget> window(panel(column({
        group("Fields", {
            form({{"&Depth:", editor(depth)}, {"&Priority:", editor(priority)}, {"", editor(robots, "Obey &robots.txt")}, {"Day:", editor(date)},
                {"Time:", editor(time)}, {"File:", zqDialogUtils::fileEdit(file)}, {"Engines:", new zqctrls::TATCheckedComboBox},
                {"Project:", new zqctrls::TSTDropDownEdit(new QListWidget)}, {"Speed:", new QSlider}}),
            column({field("Address", editor(address)), field("Words", editor(words)), field("Chosen", new QListWidget), radios(depth, {{"Three", 3}})}),
        }),
        row({button("Options"), toolButton("main/edit/delete", "Delete"), menuButton("History", new QMenu), splitButton("New", {}, new QMenu), link("Teach Me", [] {})}),
        row({viewSwitch({"By SE"}), toolSwitch({{"Warnings", {}}}), rail({{"Properties", {}}})}),
        notice(Notice::Warning, "Some <a href='x'>keywords</a>")->offer("Details", {})->closable(),
        tabs({{"Web Pages", secondTabs({{"Setup", scrolling(column({new QCheckBox("Titles")}))}})}}),
        group("Keywords", new zqStSkinTree::TTree),
        group("Folders", column({new zqFileCtrls::TShellTree})),
        group("Result", new jxaddctl::TJXHTMLViewer),
        group("Chart", new jxaddctl::TTibColorMemo),
    })));
    int controls = 0;
    for (QWidget *widget : window->findChildren<QWidget *>()) {
        // Leaves out what Tab doesn't reach, what hands its focus to another widget, and what is
        // hidden, such as a closed tab. The window is never shown, so isVisible() would be false
        // for each of them; isVisibleTo() tells whether they would be seen with it.
        if (!(widget->focusPolicy() & Qt::TabFocus) || widget->focusProxy() || !widget->isVisibleTo(window.get()))
            continue;
        ++controls;
        // EXPECT goes on after a failure, so one run lists each nameless control by its class.
        EXPECT_FALSE(nameOf(widget).isEmpty()) << widget->metaObject()->className();
        EXPECT_NE(QAccessible::queryAccessibleInterface(widget)->role(), QAccessible::NoRole) << widget->metaObject()->className();
    }
    // Without a lower bound the test would pass even if the filter above skipped everything.
    EXPECT_GE(controls, 30);
}

TEST(Accessibility, AListIsCalledAsItsLabelOrSheet)
{
    // One list has a label of its own, the other only the title of the group around it. The & of
    // the label is a keyboard mark and must not be read out.
    auto labelled = new QListWidget, inSheet = new QListWidget;
    const std::unique_ptr<QWidget> sheet(group("Pages", {field("&Chosen", labelled), grow(inSheet)}));
    EXPECT_EQ(nameOf(labelled), "Chosen");
    EXPECT_EQ(nameOf(inSheet), "Pages");
}

TEST(Accessibility, AListOfChecksTellsAllThatAreChecked)
{
    auto engines = new zqctrls::TATCheckedComboBox;
    for (const char *name : {"Google", "Bing", "Yahoo!"})
        engines->AddChecked(name, *name != 'B');
    const std::unique_ptr<QWidget> window(panel(form({{"Engines:", engines}})));
    // The name is the label as it stands, with its colon. The checked entries belong in the
    // description, where Bing is missing because its B leaves it unchecked.
    EXPECT_EQ(nameOf(engines), "Engines:");
    EXPECT_EQ(QAccessible::queryAccessibleInterface(engines)->text(QAccessible::Description), "Google,Yahoo!");
}

} // namespace
