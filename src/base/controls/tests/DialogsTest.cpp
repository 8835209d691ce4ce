/*
 * Checks splashes, file dialogs, editors, balloons and other dialogs by working them as a user
 * would and comparing what comes back. A call that opens a modal dialog returns only once it is
 * closed, so a test queues its clicks first and they run in the event loop of the dialog. The
 * results are read after the call, from what it returns or from variables that were handed to it.
 * Windows that don't block are driven directly, and QTest::qWaitFor keeps events going until they
 * have caught up.
 */
#include "SilentShare.h"
#include "StandIn.h"
#include "framework/contracts/Host.h"
#include "jxFactory/Data.h"
#include "platform/system/Files.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include "zqDialogUtils/uFileDialogs.h"
#include "zqDialogUtils/uNotifyDlg.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqDialogUtils/uSplashForm.h"
#include "zqSTDialogs/FileDialogs.h"
#include "zqVaxoCtrls/uReportMgr.h"
#include "zqVaxoUtils/uzqTools.h"
#include "zqdlgs/Dialogs.h"
#include "zqdlgs/TypedText.h"
#include "zqdlgs/uGroupsEditor.h"
#include "zqdlgs/uModal.h"
#include <QApplication>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDateTimeEdit>
#include <QDropEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMessageBox>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSettings>
#include <QStandardPaths>
#include <QStandardItemModel>
#include <QTest>
#include <QTimer>
#include <QWindow>
#include <gmock/gmock.h>
#include <thread>

using namespace zqDialogUtils;
using namespace zqSTDialogs;

namespace {

// Does something in the dialog that the next call shows.
void inDialog(std::function<void(QWidget &)> act)
{
    // With no delay the timer still fires only when events are handled next, which is in the loop
    // of the dialog about to open. So it has to be queued right before the call that opens one: if
    // events ran earlier, there would be no modal widget to dereference, or a wrong one. What act
    // refers to has to live until then.
    QTimer::singleShot(0, [act] { act(*QApplication::activeModalWidget()); });
}
// Looks below the dialog at any depth and compares the texts without the & of their shortcuts.
// count goes down on matches alone: with 2, the first match compares 2 with 1 and leaves 1, and
// the second is clicked. It returns right after the click, since that may have closed the dialog
// and deleted its buttons.
template <class Button> void click(QWidget &dialog, const QString &text, int count = 1)
{
    for (Button *each : dialog.findChildren<Button *>()) {
        if (each->text().remove('&') == text && count-- == 1)
            return each->click();
    }
    ADD_FAILURE() << "no " << text.toStdString();
}

// Gives the splashes a visible parent, below which the tests look for the form.
class Splashes : public testing::Test
{
protected:
    Splashes() { window.show(); }
    // A missing form gives an empty text, so comparing with "" is how the tests below see that no
    // splash is left.
    QString shown() const
    {
        const auto form = window.findChild<QWidget *>("SplashForm");
        return form ? form->findChild<QLabel *>()->text() : QString();
    }

    QWidget window;
};

TEST(TypedText, ALimitDropsOnlyWhatIsTyped)
{
    // The limit is 5. "Tea" has room for two more, so pasting "123" at 1 keeps "12" and gives
    // "T12ea". The nine characters of "Green tea" are set by the program and stay whole, but
    // nothing can be added to them.
    const struct { const char *what, *text; int at; const char *typed, *expected; } cases[] = {
        {"room left", "Tea", 3, "!", "Tea!"}, {"full", "Green", 5, "!", "Green"}, {"pasted in the middle", "Tea", 1, "123", "T12ea"},
        {"too long before", "Green tea", 5, "!", "Green tea"}};
    for (const auto &c : cases) {
        QPlainTextEdit memo;
        zqdlgs::LimitLength(&memo, 5);
        memo.setPlainText(c.text);
        QTextCursor cursor = memo.textCursor();
        cursor.setPosition(c.at);
        memo.setTextCursor(cursor);
        QApplication::clipboard()->setText(c.typed);
        memo.paste();
        EXPECT_EQ(memo.toPlainText(), c.expected) << c.what;
        // The field must be marked as wrong exactly when something was dropped. "Tea!" has 4 = 3 +
        // 1 characters and isn't marked; "T12ea" has 5, less than 3 + 3, and is.
        EXPECT_EQ(memo.property("skin") == "wrong", memo.toPlainText().size() < QString(c.text).size() + QString(c.typed).size()) << c.what;
        // The cut paste has to be one step of the undo history, or a single undo would leave a
        // part of it behind.
        memo.undo();
        EXPECT_EQ(memo.toPlainText(), c.text) << c.what;
        memo.insertPlainText(c.typed);
        memo.undo();
        EXPECT_TRUE(memo.toPlainText().endsWith(QString(c.text).mid(c.at))) << "an undo drops no other text: " << c.what;
    }
}

TEST(TypedText, EnterLosesNothing)
{
    const QStringList names{"tea", "green tea", "pots", "cups", "kettles", "spoons", "trays"};
    // Up to five names are listed and the rest is counted: seven names give five lines and "2
    // more". Without names the question stands alone.
    for (const auto &[count, shown] : {std::pair(0, "Delete?"), {2, "Delete?\n\ntea\ngreen tea"}, {7, "Delete?\n\ntea\ngreen tea\npots\ncups\nkettles\n... and 2 more."}}) {
        QString asked;
        QTimer::singleShot(0, [&] {
            QWidget *question = QApplication::activeModalWidget();
            asked = static_cast<QMessageBox *>(question)->text();
            QTest::keyClick(question, Qt::Key_Return);
        });
        // Return presses the default button, so a false result shows that the default is the
        // answer that deletes nothing.
        EXPECT_FALSE(zqdlgs::MayLose(nullptr, "Keywords", "Delete?", names.first(count)));
        EXPECT_EQ(asked, shown);
    }
}

TEST(TypedText, AHugeWordIsBrokenAnywhere)
{
    QPlainTextEdit memo;
    // Also when another text follows a huge one, which would be laid out by words first.
    QObject::connect(&memo, &QPlainTextEdit::textChanged, [&] { EXPECT_EQ(memo.wordWrapMode(), QTextOption::WrapAnywhere); });
    // The first text has no place to break at, the second has 20,000 spaces. The handler above
    // runs during the change and the check below after it, so for the second text the mode has to
    // be WrapAnywhere while the text is set and may go back to words only afterwards.
    for (const auto &[text, mode] : {std::pair(QString(20'000, u'x'), QTextOption::WrapAnywhere), {QString("Tea ").repeated(20'000), QTextOption::WrapAtWordBoundaryOrAnywhere}}) {
        zqdlgs::ShowStored(&memo, text);
        EXPECT_EQ(memo.wordWrapMode(), mode);
        EXPECT_EQ(memo.toPlainText(), text);
    }
}

TEST_F(Splashes, TheLastOneIsShownAndGivesWayToTheOthers)
{
    // The two ids are made in this order, so inner is the later one and covers outer.
    quint32 outer = ShowSplashDef("outer", &window), inner = ShowSplashDef("inner", &window);
    EXPECT_EQ(shown(), "inner");
    // A covered splash takes a new text without coming to the front. The text shows up once
    // ShowSplash brings that splash back under the same id.
    EXPECT_TRUE(SetMessageSplash(outer, "changed"));
    EXPECT_EQ(shown(), "inner");
    EXPECT_EQ(ShowSplash(outer), outer);
    EXPECT_EQ(shown(), "changed");
    // HideSplash takes the id by reference and sets it to 0, so a second call with the same
    // variable finds nothing to hide and returns false. The splash below then shows again.
    EXPECT_TRUE(HideSplash(outer));
    EXPECT_EQ(outer, 0u);
    EXPECT_FALSE(HideSplash(outer));
    EXPECT_EQ(shown(), "inner");
    EXPECT_TRUE(HideSplash(inner));
    EXPECT_EQ(shown(), "");
    EXPECT_FALSE(SetMessageSplash(7777, "x"));
}

TEST_F(Splashes, TheHandlerOfTheButtonMayHideIt)
{
    quint32 splash = 0, clicked = 0;
    // The handler refers to the variable and not to its value, because the id is known only after
    // ShowSplashDef has returned.
    splash = ShowSplashDef("text", "Stop", [&](quint32 id) { clicked = id, HideSplash(splash); }, &window);
    // A copy for the comparison below, as hiding sets splash to 0.
    const quint32 id = splash;
    QTest::keyClick(window.findChild<QPushButton *>(), Qt::Key_Space); // still typed for what began the work
    EXPECT_EQ(clicked, 0u);
    click<QPushButton>(window, "Stop");
    EXPECT_EQ(clicked, id);
    EXPECT_EQ(shown(), "");
}

// It is the active window once the user has clicked on it.
TEST_F(Splashes, ADialogThatWasOpenedFromOneOutlivesIt)
{
    quint32 splash = ShowSplashDef("text");
    ASSERT_TRUE(QTest::qWaitFor([] { return QApplication::activeWindow() && QApplication::activeWindow()->objectName() == "SplashForm"; }));
    // Qt deletes children along with their parent, so hiding the splash would take this dialog
    // with it unless it is detached or kept first. The QPointer becomes null on deletion, which
    // makes the check below possible.
    const QPointer dialog = new QDialog(QApplication::activeWindow());
    dialog->show();
    HideSplash(splash);
    EXPECT_TRUE(dialog && dialog->isVisible());
    delete dialog;
}

TEST_F(Splashes, WorkersChangeTheText)
{
    Splash splash("before", &window);
    // Widgets may be touched only in the GUI thread, so the text has to get there through events.
    // They are handled by the wait, which therefore comes before the join.
    std::thread worker([&] { splash.setText("after"); });
    EXPECT_TRUE(QTest::qWaitFor([&] { return shown() == "after"; }));
    worker.join();
}

TEST_F(Splashes, AreReachedThroughTheDataFactory)
{
    const auto factory = core::manager<jxFactory::IjxSplashFactory>("jxFactory");
    ASSERT_TRUE(factory);
    // NewSplash is given no parent, while shown() looks only below this window. The splash has to
    // find it as the active one, so the test must wait until it is.
    window.activateWindow();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    auto splash = factory->NewSplash("loading");
    splash->SetText("nearly done");
    EXPECT_EQ(shown(), "nearly done");
    // The splash lives as long as the pointer: letting go of it hides the form.
    splash.reset();
    EXPECT_EQ(shown(), "");
}

TEST(Closed, ReturnsTheKeyboardOnlyIfItWasTakenAndNobodyWentOnElsewhere)
{
    // The values are indexes into fields, and their order counts: those below Other lie in the
    // first tool, the rest in the second.
    enum Field { Shut, Beside, Other, Another };
    // Where the keyboard is before the closing, where it goes meanwhile and where it has to be at
    // the end. In "taken" it is in the closed part and must come back to it; in "gone to another
    // tool" it began there too, but the user has moved on and must not be pulled back.
    const struct { const char *what; Field before, meanwhile, after; } cases[] = {
        {"taken", Shut, Shut, Shut}, {"gone to another tool", Shut, Other, Other}, {"at work in another tool", Other, Another, Another},
        {"at work beside it", Beside, Beside, Beside}};
    for (const auto &c : cases) {
        QMdiArea area;
        auto *tool = new QWidget, *shut = new QWidget(tool), *other = new QWidget;
        QLineEdit *const fields[] = {new QLineEdit(shut), new QLineEdit(tool), new QLineEdit(other), new QLineEdit(other)};
        for (QWidget *each : {tool, other})
            area.addSubWindow(each)->show();
        area.show();
        const auto go = [&](Field to) {
            // addSubWindow wraps a widget in a QMdiSubWindow, which becomes its parent and belongs
            // to the area. That makes the cast valid and deletes the tools with the area.
            area.setActiveSubWindow(static_cast<QMdiSubWindow *>((to < Other ? tool : other)->parentWidget()));
            fields[to]->setFocus();
        };
        ASSERT_TRUE(QTest::qWaitForWindowActive(&area));
        go(c.before);
        {
            // The part is disabled for the life of this object, and Qt takes the focus from a
            // widget that gets disabled. The end of the block opens it again and decides about the
            // focus, so the check has to stand behind the block.
            const Closed closed({shut});
            EXPECT_FALSE(fields[Shut]->isEnabled());
            if (c.meanwhile != c.before)
                go(c.meanwhile);
        }
        EXPECT_TRUE(fields[c.after]->hasFocus()) << c.what;
    }
}

TEST(FileDialogs, PermissionsAreReadAndWritten)
{
    // In the text, s and t count as executable and become x, while S and T mean the bit without
    // execution and become a dash. "rw" is filled up to nine characters. A question mark stands
    // for a permission that is left as each file has it.
    const struct { const char *what, *before, *after; bool folder, several, subfolders; const char *chosen = nullptr; } cases[] = {
        {"special bits are executable", "rwsr-sr-t", "rwxr-xr-x", false, false, false},
        {"and capital ones aren't", "rwSr-Sr-T", "rw-r--r--", false, false, false},
        {"a short text is padded", "rw", "rw-------", false, false, false},
        {"what several files have stays", "", "?????????", false, true, false},
        {"so it does below a folder", "rwxr-xr-x", "?????????", true, false, true},
        {"but for what was chosen first", "rwxr-xr-x", "?-???????", true, false, true, "Write"},
    };
    for (const auto &c : cases) {
        FileAttributes file{.attributes = c.before, .folder = c.folder, .several = c.several};
        inDialog([&](QWidget &dialog) {
            if (c.chosen)
                click<QCheckBox>(dialog, c.chosen);
            if (c.subfolders)
                click<QCheckBox>(dialog, "Process subfolder(s)");
            click<QPushButton>(dialog, "OK");
        });
        EXPECT_TRUE(TFrm_FTPAttr(nullptr, file));
        EXPECT_EQ(file.attributes, c.after) << c.what;
        EXPECT_EQ(file.subfolders, c.subfolders) << c.what;
    }
}

TEST(FileDialogs, ADateIsOnlyChangedByTheUser)
{
    for (const bool change : {false, true}) {
        FileAttributes file{.attributes = "R-H-", .date = QDateTime(QDate(2020, 1, 2), QTime(3, 4, 5))};
        inDialog([&](QWidget &dialog) {
            click<QCheckBox>(dialog, "Read only");
            // newDate stays empty unless the field was edited, so a caller can tell a date to be
            // set from one to be left alone.
            if (change)
                dialog.findChild<QDateTimeEdit *>("edDate")->setDate(QDate(2021, 1, 2));
            click<QPushButton>(dialog, "OK");
        });
        EXPECT_TRUE(TFrm_LocalAttr(nullptr, file));
        EXPECT_EQ(file.attributes, "-");
        EXPECT_EQ(file.newDate.has_value(), change);
    }
    // A dash stands for a flag that isn't set, and a text may be shorter than the four characters
    // written here.
    EXPECT_EQ(FileAttrToStr(3), "R-H-");
    EXPECT_EQ(StrToFileAttr(u"-A"), 32u);
}

TEST(FileDialogs, NamesAreRememberedOnce)
{
    QStringList history{"old"};
    // "new" goes in front of "old". Entering "old" afterwards neither adds it again nor moves it,
    // so the list is the same after both rounds. The proposed "draft" isn't remembered.
    for (const char *entered : {"new", "old"}) {
        QString name = "draft";
        inDialog([&](QWidget &dialog) {
            EXPECT_EQ(dialog.findChild<QComboBox *>("edName")->currentText(), "draft");
            dialog.findChild<QComboBox *>("edName")->setCurrentText(entered);
            click<QPushButton>(dialog, "OK");
        });
        EXPECT_TRUE(TFrm_Rename(nullptr, name, "Rename", "file", "Rename file", &history));
        EXPECT_EQ(name, entered);
    }
    EXPECT_EQ(history, QStringList({"new", "old"}));
}

TEST(FileDialogs, AHugeMaskLeavesTheButtonsOnTheScreen)
{
    QString mask(30'000, u'x');
    inDialog([&](QWidget &dialog) {
        // The mask of 30,000 characters must not stretch the dialog, and it must come back uncut.
        EXPECT_LT(dialog.height(), 500);
        click<QPushButton>(dialog, "OK");
    });
    EXPECT_TRUE(TFrm_Filter(nullptr, mask));
    EXPECT_EQ(mask.size(), 30'000);
}

TEST(FileDialogs, AFolderIsNoLongerThanCanBeStored)
{
    QString folder;
    // The edit writes into folder as its text changes, so folder is declared first and outlives
    // it.
    const std::unique_ptr<QLineEdit> edit(zqDialogUtils::folderEdit(folder));
    edit->insert(QString(9000, u'x')); // pasted by mistake
    EXPECT_EQ(folder.size(), 4000);
}

TEST(FileDialogs, BeginElsewhereWhenTheFilesShareIsAway)
{
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    QString file = "/mnt/site/index.html", begun;
    // Stands in for the file dialog: it notes where that would begin and returns an empty text, as
    // if nothing was chosen. The file must then keep its old value.
    const std::unique_ptr<QLineEdit> edit(zqDialogUtils::dialogEdit(file, {}, [&](const QString &now) { return begun = now, QString(); }));
    edit->actions().front()->trigger();
    EXPECT_EQ(begun, QDir::homePath());
    EXPECT_EQ(file, "/mnt/site/index.html");
    // This is where the file dialog of Qt keeps its last folder. The temporary object writes the
    // setting out when it is destroyed at the end of the statement, before dialogStart() is asked.
    QSettings(QSettings::UserScope, "QtProject").setValue("FileDialog/lastVisited", "file:///mnt/site");
    EXPECT_EQ(platform::dialogStart(), QDir::homePath()) << "where the last dialog was";
    QFile places(QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation) + "/user-dirs.dirs");
    // A documents folder on the share and one that doesn't exist both have to give way to the home
    // folder.
    for (const char *documents : {"/mnt/site", "/never/made"}) {
        platform::writeFile(places.fileName(), QByteArray("XDG_DOCUMENTS_DIR=\"") + documents + "\"\n");
        EXPECT_EQ(platform::documentsStart(), QDir::homePath()) << documents;
    }
    // Removed so that later tests don't get the made-up documents folder.
    places.remove();
}

TEST(FileDialogs, AFolderCopiedInAFileManagerIsPastedAsItsPath)
{
    QString folder;
    const std::unique_ptr<QLineEdit> edit(zqDialogUtils::folderEdit(folder));
    auto copied = new QMimeData;
    // The blank and the percent sign are encoded in a URL, so the path is right only if the edit
    // decodes it and doesn't take the URL as text.
    copied->setUrls({QUrl::fromLocalFile("/home/ann/My site 100%")});
    // The clipboard takes over the object, hence the bare new.
    QApplication::clipboard()->setMimeData(copied);
    edit->paste();
    QApplication::processEvents();
    EXPECT_EQ(folder, "/home/ann/My site 100%");

    edit->clear();
    // The tilde has to become the home folder while typing goes on. Events are handled between
    // "ma" and "ps", so a replacement that comes late or moves the cursor would show in the
    // result.
    edit->insert("~/"); // else a folder of that name would be made
    edit->insert("ma");
    QApplication::processEvents();
    edit->insert("ps");
    EXPECT_EQ(folder, QDir::homePath() + "/maps");
}

TEST(FileDialogs, AFolderDraggedFromAFileManagerReplacesTheOldOne)
{
    QString folder = "/home/ann/old";
    const std::unique_ptr<QLineEdit> edit(zqDialogUtils::folderEdit(folder));
    QMimeData dragged;
    // There are two folders but one field: the first is taken.
    dragged.setUrls({QUrl::fromLocalFile("/home/ann/My site 100%"), QUrl::fromLocalFile("/home/ann/notes")});
    // text() makes a text out of the URLs when none is set. Storing it makes the drag carry both
    // forms, and the edit has to prefer the URLs and replace its old text instead of inserting
    // into it.
    dragged.setText(dragged.text());
    QDragEnterEvent enter({5, 5}, Qt::CopyAction, &dragged, Qt::LeftButton, {});
    QApplication::sendEvent(edit.get(), &enter);
    QDropEvent drop({5, 5}, Qt::CopyAction, &dragged, Qt::LeftButton, {});
    QApplication::sendEvent(edit.get(), &drop);
    QApplication::processEvents();
    EXPECT_EQ(folder, "/home/ann/My site 100%");
}

TEST(FileDialogs, OnlyAShorterFileIsResumed)
{
    // The new file has 20 bytes. With 10 there is something left to append and Resume is the
    // answer. With 20 there isn't, so Resume must leave the dialog open, and Skip has to be
    // clicked to end it.
    for (const auto &[existing, answer] : {std::pair(10, so_Resume), std::pair(20, so_Skip)}) {
        inDialog([&, existing = existing](QWidget &dialog) {
            click<QCheckBox>(dialog, "For all files");
            click<QPushButton>(dialog, "Resume");
            if (existing == 20)
                click<QPushButton>(dialog, "Skip");
        });
        const auto result = TFrm_FTPOverwrite(nullptr, "/", "a", {.size = existing}, {.size = 20});
        EXPECT_EQ(result.answer, answer);
        EXPECT_TRUE(result.forAll);
    }
    // Closing the window without pressing a button counts as Ok, not as a wish to try again.
    inDialog([](QWidget &dialog) { dialog.close(); });
    EXPECT_EQ(TFrm_ErrorRetry(nullptr, "a", "failed").button, QMessageBox::Ok);
}

TEST(FileDialogs, EnterReplacesNoFileThatSomebodyHasChanged)
{
    // Return presses the default button, which overwrites as a rule but skips once the file is
    // known to have changed.
    for (const auto &[isChanged, answer] : {std::pair(false, so_Overwrite), std::pair(true, so_Skip)}) {
        inDialog([](QWidget &dialog) { QTest::keyClick(&dialog, Qt::Key_Return); });
        EXPECT_EQ(TFrm_FTPOverwrite(nullptr, "/", "a", {.size = 10}, {.size = 20}, isChanged).answer, answer);
    }
}

// Has the ident under which the choice not to be shown again is remembered, so a new object knows
// what an earlier one was told.
class Tip : public zqdlgs::TdlgSimple3
{
public:
    Tip() : TdlgSimple3("Tip", "Once is enough.") { setDSAIdent("TestTip"), setContent(new QLabel("Text")); }
};

TEST(BaseDialogs, AreSettledForGoodByAccepting)
{
    int shown = 0;
    // Cancel forgets the ticked box, so the second round shows the dialog again. OK keeps it, and
    // the third exec() returns as accepted without showing anything: shown ends at 2.
    for (const char *button : {"Cancel", "OK", "OK"}) {
        Tip tip;
        // The tip is the context of the timer, so the timer goes with it. In the third round no
        // dialog opens, and without the context the call would come later, with references to a
        // tip that has gone.
        QTimer::singleShot(0, &tip, [&] {
            ++shown;
            click<QCheckBox>(tip, "Don't show this again");
            click<QPushButton>(tip, button);
        });
        EXPECT_EQ(tip.exec(), QString(button) == "OK");
    }
    EXPECT_EQ(shown, 2);
}

TEST(GroupsEditor, DropsNewRowsWithoutAName)
{
    QStandardItemModel groups;
    groups.appendRow(new QStandardItem("Shops"));
    inDialog([&](QWidget &dialog) {
        auto list = dialog.findChild<QListView *>("Grid");
        EXPECT_FALSE(dialog.findChildren<QPushButton *>().isEmpty());
        // New opens an editor inside the list and Return ends it. The row with the blank name has
        // to be dropped, which leaves "Shops" and "Partners".
        for (const char *name : {"Partners", "   "}) {
            click<QPushButton>(dialog, "New");
            auto edit = list->viewport()->findChild<QLineEdit *>();
            ASSERT_TRUE(edit);
            QTest::keyClicks(edit, name);
            QTest::keyClick(edit, Qt::Key_Return);
            // Views delete a finished editor through the event loop. Without this pause the next
            // search might find the old one.
            QTest::qWait(1);
        }
        click<QPushButton>(dialog, "OK");
    });
    EXPECT_TRUE(zqdlgs::ExecuteGroupsEditor(nullptr, &groups, "Groups"));
    ASSERT_EQ(groups.rowCount(), 2);
    EXPECT_EQ(groups.item(1)->text(), "Partners");
}

TEST(GroupsEditor, RemovesTheCurrentRow)
{
    QStandardItemModel groups;
    for (const char *group : {"Directories", "Partners", "Shops"})
        groups.appendRow(new QStandardItem(group));
    inDialog([&](QWidget &dialog) {
        const auto agree = [](QWidget &question) { click<QPushButton>(question, "Yes"); };
        // Wait first and queue the answer afterwards: waiting handles events, so an answer queued
        // before it would look for "Yes" in the editor itself.
        ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
        // The question opens inside the key press, so its answer has to be queued before. The
        // first round removes "Directories", which makes "Partners" the current row for the
        // button.
        inDialog(agree);
        QTest::keyClick(dialog.findChild<QListView *>("Grid"), Qt::Key_Delete);
        inDialog(agree);
        click<QPushButton>(dialog, "Delete");
        click<QPushButton>(dialog, "OK");
    });
    EXPECT_TRUE(zqdlgs::ExecuteGroupsEditor(nullptr, &groups, "Groups"));
    ASSERT_EQ(groups.rowCount(), 1);
    EXPECT_EQ(groups.item(0)->text(), "Shops");
}

TEST(GroupsEditor, DeletesTheNewRowAndNoOther)
{
    QStandardItemModel groups;
    groups.appendRow(new QStandardItem("Shops"));
    inDialog([&](QWidget &dialog) {
        ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
        click<QPushButton>(dialog, "New");
        const auto buttons = dialog.findChildren<QPushButton *>();
        QPushButton *const remove = *std::ranges::find(buttons, "&Delete", &QPushButton::text);
        // Press and release are sent apart because the press may take the focus from the editor of
        // the new row. If that row were dropped at this moment for lack of a name, the release
        // would delete "Shops" instead.
        QTest::mousePress(remove, Qt::LeftButton);
        QApplication::processEvents();
        inDialog([](QWidget &question) { click<QPushButton>(question, "Yes"); });
        QTest::mouseRelease(remove, Qt::LeftButton);
        click<QPushButton>(dialog, "OK");
    });
    EXPECT_TRUE(zqdlgs::ExecuteGroupsEditor(nullptr, &groups, "Groups"));
    ASSERT_EQ(groups.rowCount(), 1);
    EXPECT_EQ(groups.item(0)->text(), "Shops");
}

TEST(FakeModals, LeaveWhatWasDisabledDisabled)
{
    QWidget open, closed;
    auto gone = std::make_unique<QWidget>();
    for (QWidget *each : {&open, &closed, gone.get()})
        each->show();
    closed.setEnabled(false);
    // Disables the open windows and returns what is needed to undo it. Finishing must pass over a
    // window that was deleted meanwhile and must not enable one that was disabled before.
    auto modal = zqdlgs::FakeModalStart();
    EXPECT_FALSE(open.isEnabled());
    gone.reset();
    zqdlgs::FakeModalFinish(modal);
    EXPECT_TRUE(open.isEnabled());
    EXPECT_FALSE(closed.isEnabled());
}

TEST(ReportMgr, SpeaksWithTheMainWindow)
{
    struct MainWindow : Object<core::IHost>
    {
        void reportCommandsChanged() override { ++changes; }
        int changes = 0;
    };
    const StandIn<MainWindow> main("host");
    QWidget tool;
    int printed = 0;
    auto reports = new zqVaxoCtrls::TReportMgr(&tool);
    reports->On(zqVaxoCtrls::ReportAction::Print, [&] { ++printed; });
    reports->SetEnabled(zqVaxoCtrls::ReportAction::Print, true);
    // Setting the same state again is no change, so the main window hears of it once.
    reports->SetEnabled(zqVaxoCtrls::ReportAction::Print, true);
    EXPECT_EQ(main->changes, 1);
    core::Core()->Register("jxEMail", std::make_shared<Object<IInterface>>());
    reports->SetEnabled(zqVaxoCtrls::ReportAction::Mail, true);
    core::Core()->Register("jxEMail", {});
    // The commands depend on whether the tool is visible, so showing and hiding it are reported
    // too. Along with the enabling of Mail they bring the count from 1 to 4.
    tool.show();
    tool.hide();
    EXPECT_EQ(main->changes, 4);
    const auto handle = platform::handleOf(&tool);
    EXPECT_EQ(platform::sendMessage(handle, 3040), 9);
    // 1 is Print, the one action with a handler so far. The others must be passed over without
    // harm.
    for (const int action : {1, 2, 0, 77})
        platform::sendMessage(handle, 3038, action);
    EXPECT_EQ(printed, 1);
    reports->SetEnabled(zqVaxoCtrls::ReportAction::Print, false);
    platform::sendMessage(handle, 3038, 1);
    EXPECT_EQ(printed, 1) << "its report has gone since the user chose";

    auto held = std::make_shared<int>();
    const std::weak_ptr isHeld = held;
    // The handler deletes the manager that is calling it. held belongs to the handler, so isHeld
    // would have expired if the handler had been destroyed along with the manager while still
    // running.
    reports->On(zqVaxoCtrls::ReportAction::Mail, [&, held = std::move(held)] { // the window may close before the mail is sent
        delete reports;
        EXPECT_FALSE(isHeld.expired());
    });
    platform::sendMessage(handle, 3038, 4);
}

TEST(Balloons, StayWhenTheirOwnerRefuses)
{
    THintNotifyDialog balloon;
    bool mayClose = false;
    int closed = 0;
    balloon.OnCloseQuery = [&] { return mayClose; };
    balloon.OnClose = [&] { ++closed; };
    balloon.Show();
    balloon.HideTimed(std::chrono::milliseconds(1));
    QTest::qWait(30);
    EXPECT_TRUE(balloon.IsShowing());
    // The refused hiding may have begun to fade the balloon, so it must become opaque again.
    EXPECT_TRUE(QTest::qWaitFor([&] { return balloon.windowOpacity() == 1; }));
    mayClose = true;
    balloon.HideTimed(std::chrono::milliseconds(1));
    EXPECT_TRUE(QTest::qWaitFor([&] { return closed == 1; }));
    EXPECT_FALSE(balloon.IsShowing());
    mayClose = false;
    balloon.Show();
    // Closing the window itself doesn't depend on OnCloseQuery, as HideTimed does: mayClose is
    // false here and close() still has to succeed.
    EXPECT_TRUE(balloon.windowHandle()->close()) << "the end of the program does so, and would be called off";
}

TEST(Balloons, CanBeClickedWhileDialogsAreOpen)
{
    THintNotifyDialog balloon;
    int turned = 0;
    balloon.OnNavigate = [&](int) { ++turned; };
    balloon.setMessages(1, 3);
    const auto answers = [&] {
        const int before = turned;
        const QWidget *arrow = balloon.findChild<QToolButton *>();
        // Clicks are repeated until one arrives, since the balloon may need some events before it
        // is free of a new dialog. They go to the window and not to the button, so that they are
        // held up by modal dialogs as real ones are.
        return QTest::qWaitFor([&] {
            QTest::mouseClick(balloon.windowHandle(), Qt::LeftButton, {}, arrow->mapTo(&balloon, arrow->rect().center()));
            return turned > before;
        });
    };
    // show() doesn't block, even for a modal dialog, so the test can go on while they are open.
    QDialog first, second;
    first.setModal(true);
    second.setModal(true);
    first.show();
    balloon.Show();
    EXPECT_TRUE(answers()) << "one that was there";
    second.show();
    EXPECT_TRUE(answers()) << "one that comes";
    second.hide();
    EXPECT_TRUE(answers()) << "the one below it";

    // Qt doesn't block a window whose transient parent is the modal dialog, so the balloon has to
    // attach itself to the topmost one. It can't do so with a dialog that is its own child, as
    // each would then belong to the other, so it must have no parent meanwhile.
    QDialog own(&balloon);
    own.setModal(true);
    own.show();
    EXPECT_TRUE(QTest::qWaitFor([&] { return balloon.windowHandle()->transientParent() != first.windowHandle(); }));
    EXPECT_EQ(balloon.windowHandle()->transientParent(), nullptr) << "it can't belong to its own dialog";
    own.hide();
    EXPECT_TRUE(answers());
}

TEST(Balloons, LeaveTheButtonsOfDialogsFree)
{
    THintNotifyDialog balloon;
    balloon.Show();
    const QRect corner = balloon.geometry();
    QDialog dialog;
    dialog.setModal(true);
    // The dialog reaches 10 pixels below the balloon and its lowest 40 have to stay free, so the
    // balloon must rise by more than 30.
    dialog.setGeometry(corner.adjusted(-200, -100, 10, 10));
    dialog.show();
    const auto leavesThemFree = [&] { return balloon.geometry().bottom() < dialog.geometry().bottom() - 40; };
    EXPECT_TRUE(QTest::qWaitFor(leavesThemFree));
    // Showing it again must not put it back into the corner while the dialog is there.
    balloon.Show();
    QTest::qWait(0);
    EXPECT_TRUE(leavesThemFree()) << "with the next message";
    dialog.hide();
    EXPECT_TRUE(QTest::qWaitFor([&] { return balloon.geometry() == corner; }));
}

TEST(Balloons, RollUpWhereTheyStand)
{
    THintNotifyDialog balloon;
    balloon.Show();
    const QRect whole = balloon.geometry();
    balloon.RollUp(true);
    EXPECT_LT(balloon.height(), 50);
    // The lower edge stays in place, so the balloon shrinks towards the bottom and grows upwards
    // again to its old geometry.
    EXPECT_EQ(balloon.geometry().bottomLeft(), whole.bottomLeft());
    balloon.RollUp(false);
    EXPECT_EQ(balloon.geometry(), whole);
}

TEST(Balloons, SlideOutOfTheirCorner)
{
    THintNotifyDialog balloon;
    balloon.setAnimate(nmScrollVertical);
    balloon.Show();
    // It starts with a single row of pixels at its lower edge. An empty mask means none at all, so
    // the whole balloon is visible at the end.
    EXPECT_EQ(balloon.mask().boundingRect(), QRect(0, balloon.height() - 1, balloon.width(), 1));
    EXPECT_TRUE(QTest::qWaitFor([&] { return balloon.mask().isEmpty(); }));
}

TEST(Balloons, WaitWhileTheUserIsInAnotherProgram)
{
    QWidget window;
    window.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    THintNotifyDialog balloon;
    Q_EMIT qGuiApp->applicationStateChanged(Qt::ApplicationInactive); // the test's desktop has no other program
    balloon.Show();
    // A balloon that waits counts as showing though it isn't visible, and it can be hidden like a
    // visible one, without appearing first.
    EXPECT_TRUE(balloon.IsShowing());
    EXPECT_FALSE(balloon.isVisible());
    balloon.Hide();
    EXPECT_FALSE(balloon.IsShowing());
    int ticks = 0;
    balloon.OnTimer = [&] { ++ticks; };
    balloon.Show();
    // The timer is started while the balloon waits but must not tick until it has appeared, or its
    // time might run out unseen.
    balloon.StartTimer(std::chrono::milliseconds(1));
    QTest::qWait(30);
    EXPECT_EQ(ticks, 0) << "nobody has seen it yet";
    Q_EMIT qGuiApp->applicationStateChanged(Qt::ApplicationActive);
    EXPECT_TRUE(balloon.isVisible());
    EXPECT_TRUE(QTest::qWaitFor([&] { return ticks > 0; }));

    balloon.Hide();
    // With no window of the program visible, waiting for the user to come back could last forever,
    // so the balloon must appear although the program is inactive.
    window.hide();
    Q_EMIT qGuiApp->applicationStateChanged(Qt::ApplicationInactive);
    balloon.Show();
    EXPECT_TRUE(balloon.isVisible()) << "from the tray";
}

TEST(Logo, GoesWithTheFirstWindow)
{
    const QPointer<QLabel> logo = ShowLogoSplashForm({}, {480, 280});
    QCoreApplication::processEvents();
    ASSERT_TRUE(logo && logo->isVisible());
    QWidget window;
    window.show();
    // The pointer becomes null only on deletion, so this waits for the logo to be destroyed and
    // not just hidden.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !logo; }));
}

} // namespace
