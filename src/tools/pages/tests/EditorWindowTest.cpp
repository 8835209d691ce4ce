// The whole window of the page editor, used as a person does.
#include "Coreforms/Plugformbase.h"
#include "Gradecommon/AnData.h"
#include "Headedit/DataModule.h"
#include "Headedit/DetailsPage.h"
#include "SilentShare.h"
#include "WebServer.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Jobs.h"
#include "core/Sites.h"
#include "framework/contracts/Host.h"
#include "modal.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/threads/Messages.h"
#include "plugin.h"
#include "print.h"
#include "zqRobots/uRobotsDatamodule.h"
#include "zqSitemaps/uSitemapsDatamodule.h"
#include "zqSourceEdit/SourceEdit.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqie/Browser.h"
#include "zqwtool/Grammarengine.h"
#include <QAbstractButton>
#include <QApplication>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDir>
#include <QLineEdit>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMessageBox>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QSplitter>
#include <QTabBar>
#include <QTabWidget>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QVBoxLayout>
#include <gmock/gmock.h>

// Drives a real editor window inside an MDI area and checks what its controls show and what ends
// up on disk. SetUp writes three small pages into a temporary folder, stores them as project 7000
// and opens the window through CreatePluginForm; the tests then find controls by object name, send
// keys and clicks, let events run and read the files back. Stored settings, the remembered tab and
// the registered host outlive a test, so whoever changes them puts them back. Questions are modal
// and block the caller, so the timer that answers them has to run before the click or key that
// raises them.
extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context);

namespace {

// A project reduced to its id. Tests take m_site + 1 and m_site + 2 for other projects, which
// share this address and description, so only the id can keep their data apart.
class Site : public Object<core::ISiteGeneric>
{
public:
    explicit Site(int id) : m_id(id) {}
    int GetId() const override { return m_id; }
    int GetServerId() const override { return 0; }
    QString GetUrl() const override { return "http://a.test/"; }
    QString GetDescription() const override { return "A site"; }
    QVariant Value(const QString &) const override { return {}; }

private:
    const int m_id;
};

// Registered as "host" by the tests that close a window during a log-out. It has to be taken out
// again with an empty reference, or later tests would close their windows as if the session ended.
struct LoggingOut : Object<core::IHost>
{
    bool sessionEnds() override { return true; }
};

class EditorWindow : public testing::Test
{
protected:
    // The storage is shared by the whole program, so it is configured once, before the first test
    // opens data.
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
    void SetUp() override
    {
        std::vector<Headedit::ListedPage> pages;
        for (const char *name : {"a.html", "b.html", "c.html"}) {
            platform::writeFile(m_folder.filePath(name), "<title>Old</title><h1>First</h1><h2>Second</h2>");
            pages.push_back({m_folder.filePath(name)});
        }
        // The project has to be stored before openWindow, which shows what it finds there.
        Headedit::TmtDat data;
        data.open(m_site);
        data.setPages(m_folder.path(), "*.html", pages, {});
        zqRobots::TRoboDat robots;
        robots.Select(m_site);
        robots.params.importUrl = "http://a.test/robots.txt"; // that one was offered
        robots.Save();

        m_host.resize(1300, 800);
        m_host.setLayout(new QVBoxLayout);
        auto area = new QMdiArea;
        m_host.layout()->addWidget(area);
        // Shown and activated because the tests send keys to the focus widget, and there is none
        // without an active window.
        m_host.show();
        m_host.activateWindow();
        // Set before the form is created, so that the form gets a sub window of this area; the
        // tests close it through m_window->parentWidget().
        Coreforms::SetWindowArea(area);
        openWindow();
    }
    // Also called by tests that closed their window. It replaces m_form and m_window, so
    // references got from control() before the call must not be used after it.
    void openWindow()
    {
        m_form = query<core::IPluginForm>(CreatePluginForm(std::make_shared<TestPlugin>("Editor"), std::make_shared<Site>(m_site)));
        m_window = m_form->GetWindow();
        // With 1 ms, the work that waits for this timer is started well within the 100 ms pauses
        // of the tests.
        control<QTimer>("ChosenTimer").setInterval(1);
        QTest::qWait(100);
    }
    void TearDown() override
    {
        // Closing may raise a question about unsaved changes, and no timer of the test is left to
        // answer it. Tests therefore save, undo or discard what they typed before they end.
        m_window->parentWidget()->close();
        Coreforms::SetWindowArea(nullptr);
        // Closed windows are deleted later by the event loop, which doesn't run between tests, so
        // the deletion is carried out here while the area and the folder still exist.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    // The name has to belong to a child of just this class in the present window, because the
    // pointer is used without a check.
    template<class Control> Control &control(const char *name) { return *m_window->findChild<Control *>(QString::fromLatin1(name)); }
    void press(const QList<QKeySequence> &keys) // whoever has the keyboard
    {
        for (const QKeySequence &key : keys) {
            // The focus is asked for anew at each key, since one key may move it: F2 opens an
            // editor in a tree, and the next key has to go there.
            QTest::keySequence(QApplication::focusWidget(), key);
            QTest::qWait(100);
        }
    }
    // Gives what is on disk, not what the editor shows, so it proves that something was really
    // saved.
    QByteArray page(const char *name) const { return platform::readFile(m_folder.filePath(name)); }

    static constexpr int m_site = 7000;
    QTemporaryDir m_folder;
    QWidget m_host;
    Ref<core::IPluginForm> m_form;
    // Belongs to the form and is valid only until the window is closed and deleted.
    QWidget *m_window = nullptr;
};

} // namespace

TEST_F(EditorWindow, ChangesToAProjectWithoutPages)
{
    // Starts away from tab 0, so that 0 at the end can only come from the change of project.
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    query<core::IProjectForm>(m_form)->SetProject(std::make_shared<Site>(m_site + 1));
    EXPECT_TRUE(control<zqStSkinTree::TTree>("dbgrPages").Root()->children().empty());
    EXPECT_EQ(control<QTabBar>("pgcXMain").currentIndex(), 0) << "where pages are chosen";
}

TEST_F(EditorWindow, ShowsWherePagesLieThatWereImportedWithoutAFolder)
{
    Headedit::TmtDat data;
    data.open(m_site + 2);
    // An empty folder with one page given by its full path; column 1 then has to show that path as
    // it is.
    data.setPages({}, "*.html", {{m_folder.filePath("a.html")}}, {});
    query<core::IProjectForm>(m_form)->SetProject(std::make_shared<Site>(m_site + 2));
    EXPECT_EQ(control<zqStSkinTree::TTree>("dbgrPages").model()->index(0, 1).data(), m_folder.filePath("a.html"));
}

// The text is typed but the field isn't left, so the change of project has to store it by itself,
// and under page 0 of project 7000 rather than with the project that comes next.
TEST_F(EditorWindow, KeepsATypedKeywordWithItsOwnPage)
{
    auto &keyword = control<QLineEdit>("dbedKeyword1");
    keyword.setFocus();
    QTest::keyClicks(&keyword, "tea");
    query<core::IProjectForm>(m_form)->SetProject(std::make_shared<Site>(m_site + 1)); // as the list of projects does, which is a pop-up
    Headedit::TmtDat data;
    data.open(m_site);
    EXPECT_EQ(data.pages()[0].keywords[0], "tea");
}

TEST_F(EditorWindow, OffersTypedKeywordsWhoseRoomThePagesOwnTake)
{
    platform::writeFile(m_folder.filePath("a.html"), "<meta name=keywords content=pots>");
    // Sent by hand, this event stands for the user's return from another program, on which the
    // window looks at the files again.
    QEvent back(QEvent::WindowActivate);
    QApplication::sendEvent(m_window, &back);
    // The button below works on the page as loaded, so the new text has to be there first.
    EXPECT_TRUE(QTest::qWaitFor([this] { return control<QPlainTextEdit>("SynEdit1").toPlainText().contains("pots"); }));
    auto &keyword = control<QLineEdit>("dbedKeyword1");
    keyword.setFocus();
    keyword.selectAll();
    QTest::keyClicks(&keyword, "tea");
    control<QAbstractButton>("btnGetKeywords").click();
    // The page's own keyword takes the first field, and "tea", which had stood there, has to turn
    // up in the list instead of being lost.
    EXPECT_EQ(keyword.text(), "pots");
    EXPECT_EQ(control<QPlainTextEdit>("memKeywords").toPlainText(), "pots, tea");
}

TEST_F(EditorWindow, ShowsEndlessWordsOfABrokenIntoSiteAtOnce)
{
    // One word of 20,000 letters offers no blank at which a line could be broken, so the fields
    // have to break it at any letter.
    const QByteArray endless(20'000, 'x');
    platform::writeFile(m_folder.filePath("a.html"), "<meta name=keywords content=" + endless + "><meta name=description content=" + endless + '>');
    QEvent back(QEvent::WindowActivate);
    QApplication::sendEvent(m_window, &back);
    EXPECT_TRUE(QTest::qWaitFor([&] { return control<QPlainTextEdit>("SynEdit1").toPlainText().contains(endless); }));
    control<QAbstractButton>("btnGetKeywords").click();
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    EXPECT_TRUE(QTest::qWaitFor([&] { return control<QPlainTextEdit>("edDescription").toPlainText() == endless; }));
    for (const char *name : {"edDescription", "edKeywords", "memKeywords"})
        EXPECT_EQ(control<QPlainTextEdit>(name).wordWrapMode(), QTextOption::WrapAnywhere) << name; // else Qt takes minutes for longer ones
    control<QTabBar>("pgcXMain").setCurrentIndex(0); // where the next test begins
}

TEST_F(EditorWindow, OpensOnRobotsTxtAndSavesItByKey)
{
    // The window remembers this tab when it closes; the one opened next has to start there with
    // its controls in order.
    control<QTabWidget>("pgcXEditorial").setCurrentIndex(2);
    m_window->parentWidget()->close();
    // The first window has to be gone before the second opens, or two of them would work on the
    // same project.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    openWindow();
    EXPECT_EQ(control<QTabWidget>("pgcXEditorial").currentIndex(), 2);
    EXPECT_TRUE(control<QAbstractButton>("btnSpiderList").isEnabledTo(m_window));

    // Save goes to the focus widget, so the focus must lie within the robots.txt tab for the key
    // to mean that file.
    control<QAbstractButton>("cbWholeSite").setFocus();
    control<QAbstractButton>("cbWholeSite").click();
    press({QKeySequence::Save});
    EXPECT_THAT(page("robots.txt").toStdString(), testing::HasSubstr("Disallow: /")) << "what is shown is saved";
    control<QTabWidget>("pgcXEditorial").setCurrentIndex(0); // it is remembered
}

TEST_F(EditorWindow, ReplacesOnlyInThePageThatIsShown)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(5);
    // Presses "Find" and tells whether the dialog is up. The search field sits in a window of its
    // own, so that window's visibility is what counts.
    const auto find = [this] {
        control<QAbstractButton>("actContentFind").click();
        return control<QWidget>("cbSearchText").window()->isVisible();
    };
    // The search belongs to tab 5: leaving it for either tab has to hide the dialog, and coming
    // back lets the next round open it again.
    for (const int tab : {0, 1}) {
        EXPECT_TRUE(find());
        control<QTabBar>("pgcXMain").setCurrentIndex(tab);
        EXPECT_FALSE(control<QWidget>("cbSearchText").window()->isVisible());
        control<QTabBar>("pgcXMain").setCurrentIndex(5);
    }
    EXPECT_TRUE(find());
    Q_EMIT static_cast<Coreforms::TPluginForm *>(m_window)->OnPluginFormDeactivate(); // another tool is in front
    EXPECT_FALSE(control<QWidget>("cbSearchText").window()->isVisible());
    control<QTabBar>("pgcXMain").setCurrentIndex(0);
}

TEST_F(EditorWindow, ReplacesCodeOnlyForWhoWorksInTheSource)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(5);
    auto &source = control<zqSourceEdit::SourceEdit>("SynEdit1");
    source.setSource("<title>Tea</title><img src=tea.jpg>tea");
    // The focused widget decides what is searched: the preview stands for the text a visitor
    // reads, the source editor for all code. The focus is therefore set before the dialog opens,
    // and the caret goes to the start so that each call begins alike.
    const auto replaced = [&](const char *focused, const char *with, const char *text = "tea") {
        control<QWidget>(focused).setFocus();
        source.moveCursor(QTextCursor::Start);
        control<QAbstractButton>("actContentFind").click();
        control<QComboBox>("cbReplaceText").setEditText(with);
        control<QComboBox>("cbSearchText").setEditText(text);
        control<QWidget>("cbSearchText").window()->findChild<QAbstractButton *>("btnReplaceAll")->click();
        return source.source();
    };
    // From the preview, "Tea" in the title and the last "tea" change, as case is ignored, while
    // the file name tea.jpg stays.
    EXPECT_EQ(replaced("Viewer", "Teabag"), "<title>Teabag</title><img src=tea.jpg>Teabag");
    // From the source the file name changes too, and "Teabag" becomes "cupbag" because parts of
    // words count.
    EXPECT_EQ(replaced("SynEdit1", "cup"), "<title>cupbag</title><img src=cup.jpg>cupbag");
    source.setSource("<img alt=\"Our tea\" title='Our tea'>tea");
    // The new text is escaped only where its place needs it: the double quote within a
    // double-quoted value, the apostrophe within a single-quoted one, and neither in plain text.
    EXPECT_EQ(replaced("Viewer", "\"Ann's\""), "<img alt=\"Our &quot;Ann's&quot;\" title='Our \"Ann&#39;s\"'>\"Ann's\"");
    source.setSource("<img alt='Our &#39;tea&#39;' onclick=\"f('tea')\">");
    // Finds 'tea' written with entities as well as plainly, and each hit keeps its own spelling:
    // &#39; in alt, a bare apostrophe in the script.
    EXPECT_EQ(replaced("SynEdit1", "'cup'", "'tea'"), "<img alt='Our &#39;cup&#39;' onclick=\"f('cup')\">");
    // Declares the text unchanged, so that neither the change of tab nor the closing asks about
    // saving.
    source.document()->setModified(false);
    control<QTabBar>("pgcXMain").setCurrentIndex(0);
}

TEST_F(EditorWindow, ShowsPagesAsABrowserDoesWhereNothingIsEdited)
{
    // Gives the title of the first visible browser, or an empty string when none is visible.
    const auto shown = [this] {
        for (const auto *browser : m_window->findChildren<zqie::BrowserView *>()) {
            if (browser->isVisible())
                return browser->title();
        }
        return QString();
    };
    // Loading takes its time at the first page, hence up to 20 seconds.
    EXPECT_TRUE(QTest::qWaitFor([&] { return shown() == "Old"; }, 20'000));
    EXPECT_FALSE(control<QWidget>("Viewer").isVisible());
    control<QTabBar>("pgcXMain").setCurrentIndex(5);
    EXPECT_TRUE(control<QWidget>("Viewer").isVisible());
    EXPECT_EQ(shown(), "");
    control<QTabBar>("pgcXMain").setCurrentIndex(0);
    // Without a wait: the browser was only hidden and still has its page.
    EXPECT_EQ(shown(), "Old");
}

TEST_F(EditorWindow, EditsInThePreviewOnlyWhereThePageCanBeSaved)
{
    // Types into the preview but looks into the source, so it also checks that an edit in the one
    // reaches the other.
    const auto typed = [this] {
        QTest::keyClicks(&control<QWidget>("Viewer"), "typed");
        return control<QPlainTextEdit>("SynEdit1").toPlainText().contains("typed");
    };
    EXPECT_FALSE(typed());
    control<QTabBar>("pgcXMain").setCurrentIndex(5);
    EXPECT_TRUE(typed());
    // Saved, or closing the window would ask about it.
    control<QAbstractButton>("btnSaveContent").click();
}

// It may be 10 MB in another program, and then takes a second each time.
TEST_F(EditorWindow, ReadsTheClipboardOnlyToPaste)
{
    // Clipboard content that counts how often its data is fetched. Its formats can be asked for
    // without that, which is enough to know whether pasting is possible.
    struct Copied : QMimeData
    {
        QStringList formats() const override { return {"text/plain"}; }
        // The comma counts the call first and then returns the text; read is mutable because the
        // method is const.
        QVariant retrieveData(const QString &, QMetaType) const override { return ++read, "pasted"; }
        mutable int read = 0;
    };
    const auto copied = new Copied;
    // The clipboard takes ownership, so the test keeps only a pointer for the counter and doesn't
    // delete it.
    QGuiApplication::clipboard()->setMimeData(copied);
    control<QTabBar>("pgcXMain").setCurrentIndex(5);
    auto &source = control<QPlainTextEdit>("SynEdit1");
    source.setFocus();
    // Each caret move makes the editor look again at which actions are possible, and that must not
    // fetch the data.
    press({Qt::Key_Right, Qt::Key_Right});
    EXPECT_EQ(copied->read, 0);
    control<QAbstractButton>("actContentPaste").click();
    EXPECT_TRUE(source.toPlainText().contains("pasted"));
    control<QAbstractButton>("btnSaveContent").click();
}

TEST_F(EditorWindow, AsksBeforeTheCompetitionTakesAnEditedPagesPlace)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(5);
    auto &source = control<QPlainTextEdit>("SynEdit1");
    source.setFocus();
    QTest::keyClicks(&source, "typed");
    bool asked = false;
    QTimer answer;
    // The click below returns only when the question is closed, so the answer has to come from a
    // timer running in the question's own event loop. As long as no message box is open the cast
    // gives null and nothing happens.
    answer.callOnTimeout([&] {
        if (const auto box = dynamic_cast<QMessageBox *>(QApplication::activeModalWidget())) {
            asked = true;
            box->button(QMessageBox::Cancel)->click();
        }
    });
    answer.start(20);
    // The button is found by its caption, as the user finds it.
    for (QAbstractButton *button : m_window->findChildren<QAbstractButton *>()) {
        if (button->text() == "Competition")
            button->click();
    }
    EXPECT_TRUE(asked);
    // After "Cancel" the typed text has to be still in the editor, which this save proves.
    control<QAbstractButton>("btnSaveContent").click();
    EXPECT_TRUE(page("a.html").contains("typed"));
}

TEST_F(EditorWindow, LeavesATemplatesMarkersAlone)
{
    zqSourceEdit::SourceEdit source;
    // Each marker has 7 characters, so "a" is at 7, "b" at 8, and the second marker begins at 9.
    source.setPlainText("<!---->ab<!---->"); // "ab" is the part that may be edited
    // The places 7 to 9 are open, both borders included, because the caret may stand there even
    // though a marker is its neighbour.
    source.setLocked([](int place) { return place < 7 || place > 9; });
    const auto pressAt = [&](int place, int key) {
        QTextCursor cursor = source.textCursor();
        cursor.setPosition(place);
        source.setTextCursor(cursor);
        QTest::keyClick(&source, Qt::Key(key));
    };
    // At 7 Backspace would take the ">" of the first marker, and at 9 Delete would take the "<" of
    // the second. Both borders are open to the caret, so the direction of the key has to be
    // considered too.
    pressAt(7, Qt::Key_Backspace);
    pressAt(9, Qt::Key_Delete);
    EXPECT_EQ(source.toPlainText(), "<!---->ab<!---->");
    // The same place 9, but this key takes "b", which lies inside the open part.
    pressAt(9, Qt::Key_Backspace);
    EXPECT_EQ(source.toPlainText(), "<!---->a<!---->");
}

TEST_F(EditorWindow, ShowsWhatAnotherProgramSaved)
{
    platform::writeFile(m_folder.filePath("a.html"), "<title>Newer</title>");
    QEvent back(QEvent::WindowActivate);
    QApplication::sendEvent(m_window, &back);
    // No wait lies between the event and this tab, so the title has to come from the new file at
    // once and not from what was read before.
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    EXPECT_EQ(control<QLineEdit>("edTitle").text(), "Newer");
}

TEST_F(EditorWindow, CountsWordFormsAsTheSettingsSay)
{
    // Puts the default settings back on every way out of the test, since they are stored and would
    // change how the following tests count.
    const auto restore = qScopeGuard([] {
        Gradecommon::WriteSettingsToDB({});
        Gradecommon::SubscribeGrammar();
    });
    Gradecommon::WriteSettingsToDB({.UseMorpho = false});
    // The settings count from the moment a window opens, so the present one is closed and another
    // opened after they are written.
    m_window->parentWidget()->close();
    openWindow(); // the first tool since the program's start
    EXPECT_FALSE(zqwtool::gUseMorpho());
}

TEST_F(EditorWindow, CountsNoKeywordsInAPageThatIsGone)
{
    control<QLineEdit>("dbedKeyword1").setFocus();
    QTest::keyClicks(&control<QLineEdit>("dbedKeyword1"), "old");
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    // The root node stays the same while its children come and go, so the pointer may be kept over
    // the changes below.
    const auto *counted = control<zqStSkinTree::TTree>("dbgrOptimization1").Root();
    EXPECT_EQ(counted->children().size(), 1u);
    // Without its page the keyword has nothing to be counted in, and its row must go rather than
    // keep the old figures.
    QFile::remove(m_folder.filePath("a.html"));
    QEvent back(QEvent::WindowActivate);
    QApplication::sendEvent(m_window, &back);
    EXPECT_TRUE(QTest::qWaitFor([&] { return counted->children().empty(); }));
}

TEST_F(EditorWindow, ShowsWhatAnotherToolSaved)
{
    QMdiArea &area = *m_host.findChild<QMdiArea *>();
    // Here the program keeps the focus and only the sub window changes, so no activation of the
    // whole window tells of the new file.
    area.addSubWindow(new QWidget)->show();
    // The other sub window has to become active first, or activating the editor again would be no
    // change.
    QTest::qWait(50);
    platform::writeFile(m_folder.filePath("a.html"), "<title>Newer</title>");
    area.setActiveSubWindow(static_cast<QMdiSubWindow *>(m_window->parentWidget()));
    EXPECT_TRUE(QTest::qWaitFor([this] { return control<QPlainTextEdit>("SynEdit1").toPlainText().contains("Newer"); }));
}

TEST_F(EditorWindow, SavesAPageToWhichTheDiskGaveAnotherTime)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(5);
    QTest::keyClicks(&control<QPlainTextEdit>("SynEdit1"), "typed");
    QFile file(m_folder.filePath("a.html"));
    // The bytes stay the same and only the time moves 90 seconds ahead, which must not be taken
    // for another program's edit.
    ASSERT_TRUE(file.open(QFile::ReadWrite) && file.setFileTime(QDateTime::currentDateTime().addSecs(90), QFile::FileModificationTime));
    file.close();
    QTimer refusal;
    // Closes any question, which counts as a refusal: if saving asked, the typed text would not
    // reach the file and the check would fail.
    refusal.callOnTimeout([] {
        if (QWidget *question = QApplication::activeModalWidget())
            question->close();
    });
    refusal.start(20);
    control<QAbstractButton>("btnSaveContent").click();
    EXPECT_TRUE(page("a.html").contains("typed"));
}

TEST_F(EditorWindow, TellsThatTheDiskOfAnEditedPageIsAway)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(5);
    QTest::keyClicks(&control<QPlainTextEdit>("SynEdit1"), "typed");
    // Renaming the folder makes its paths vanish while the window still has the page open, as when
    // a disk is unplugged.
    const QString away = m_folder.path() + ".away";
    QStringList told;
    QTimer answer;
    answer.callOnTimeout([&] {
        if (const auto box = dynamic_cast<QMessageBox *>(QApplication::activeModalWidget())) {
            told += box->text();
            box->close();
        }
    });
    answer.start(20);
    ASSERT_TRUE(QDir().rename(m_folder.path(), away));
    control<QAbstractButton>("btnSaveContent").click();
    // Put back before the checks, so that the second save finds its place and the temporary folder
    // can be removed at the end.
    ASSERT_TRUE(QDir().rename(away, m_folder.path()));
    // One message and no more, though the save may fail at several steps; the text must then stay
    // in the editor for the next try.
    EXPECT_TRUE(told.size() == 1 && told[0].startsWith("Cannot write")) << qPrintable(told.join('\n'));
    control<QAbstractButton>("btnSaveContent").click();
    EXPECT_TRUE(page("a.html").contains("typed"));
}

TEST_F(EditorWindow, CanBeUsedWithoutTheMouse)
{
    auto &pages = control<zqStSkinTree::TTree>("dbgrPages");
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    control<QLineEdit>("edTitle").setFocus();
    // Set from the program while the field has the focus; the save by key must take it over
    // although the field is never left.
    control<QLineEdit>("edTitle").setText("New");
    press({QKeySequence::Save});
    EXPECT_TRUE(page("a.html").contains("<title>New</title>"));
    EXPECT_TRUE(control<QLineEdit>("edTitle").hasFocus());

    // The title field disappears with its tab, and without a new owner of the focus the keys would
    // go nowhere.
    control<QTabBar>("pgcXMain").setCurrentIndex(2);
    EXPECT_TRUE(pages.hasFocus()) << "the title isn't there any more";
    auto &headings = control<zqStSkinTree::TTree>("dbgrHeadings");
    headings.setFocus();
    // F2 opens an editor over the first heading. It takes the focus, so the letters go to the
    // focus widget and not to the tree.
    press({Qt::Key_F2});
    QTest::keyClicks(QApplication::focusWidget(), "Third");
    // Tab has to finish "Third" and open the next heading, so that both can be changed without
    // leaving the keyboard.
    press({Qt::Key_Tab});
    QTest::keyClicks(QApplication::focusWidget(), "Fourth");
    // The second editor is still open here; saving has to take in its text first.
    press({QKeySequence::Save});
    EXPECT_TRUE(page("a.html").contains("<h1>Third</h1><h2>Fourth</h2>")) << page("a.html").toStdString();
    EXPECT_TRUE(headings.hasFocus());
    // One undo takes back one heading: "Fourth" becomes "Second" again and "Third" stays.
    press({QKeySequence::Undo, QKeySequence::Save});
    EXPECT_TRUE(page("a.html").contains("<h1>Third</h1><h2>Second</h2>"));
}

TEST_F(EditorWindow, ChangesAHeadingWhereItStandsNow)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(2);
    auto &headings = control<zqStSkinTree::TTree>("dbgrHeadings");
    auto &preview = control<QWidget>("Viewer");
    preview.setFocus();
    // The word typed in the preview moves all code behind it, so a place remembered from when the
    // list was filled would now be wrong for the second heading.
    QTest::keyClicks(&preview, "Another");
    headings.setFocus();
    press({Qt::Key_Down, Qt::Key_F2});
    QTest::keyClicks(QApplication::focusWidget(), "Fourth");
    press({QKeySequence::Save});
    // Checks only from the end of the first heading on, as the caret's place in the preview
    // doesn't matter here.
    EXPECT_TRUE(page("a.html").contains("</h1><h2>Fourth</h2>")) << page("a.html").toStdString();
}

TEST_F(EditorWindow, TypesWhereTheCaretIsNotOverTheChosenHeading)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(2);
    auto &headings = control<zqStSkinTree::TTree>("dbgrHeadings");
    auto &preview = control<QAbstractScrollArea>("Viewer");
    headings.setFocus();
    // This editor stays open while the preview is clicked. Taking it over makes the first heading
    // 9 characters longer, from 5 to 14, and moves the second one along.
    press({Qt::Key_F2});
    QTest::keyClicks(QApplication::focusWidget(), "The longer one");
    // Below and right of all text, so the click puts the caret behind "Second", the last word.
    const QPoint end = preview.viewport()->rect().bottomRight();
    preview.setFocus(); // as the click does first
    QTest::mousePress(preview.viewport(), Qt::LeftButton, {}, end);
    // Lets waiting events run between press and release, as they would under a real finger; an
    // update of the preview may fall just in here.
    QTest::qWait(50);
    QTest::mouseRelease(preview.viewport(), Qt::LeftButton, {}, end);
    QTest::keyClicks(&preview, "ab");
    // Takes back "ab" as one step. The caret has to stay in the second heading, so that "c" gives
    // "Secondc".
    press({QKeySequence::Undo});
    QTest::keyClicks(&preview, "c");
    press({QKeySequence::Save});
    EXPECT_EQ(page("a.html"), "<title>Old</title><h1>The longer one</h1><h2>Secondc</h2>");
}

TEST_F(EditorWindow, SavesTagsWhileTheyAreTyped)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    const auto typeInto = [this](QWidget &field) {
        field.setFocus();
        // Two keys because the fields differ: the first reaches the end of a text of several
        // lines, the other the end of a single line.
        press({QKeySequence::MoveToEndOfDocument, Qt::Key_End});
        QTest::keyClicks(&field, " one");
        press({QKeySequence::Save});
        // Typing goes on right after a save. If that filled the field anew and moved the caret, "
        // two" would land in the wrong place.
        QTest::keyClicks(&field, " two");
        press({QKeySequence::Save});
    };
    typeInto(control<QLineEdit>("edTitle"));
    typeInto(control<QPlainTextEdit>("edDescription"));
    EXPECT_TRUE(page("a.html").contains("<title>Old one two</title>")) << page("a.html").toStdString();
    // The page had no description, so the tag is made by the first save and changed by the second;
    // the leading blank is kept.
    EXPECT_TRUE(page("a.html").contains("content=\" one two\"")) << page("a.html").toStdString();
}

TEST_F(EditorWindow, AsksAboutTagsWhileTheirPageIsStillChosen)
{
    auto &pages = control<zqStSkinTree::TTree>("dbgrPages");
    // The data of a node is the number of its page in the list, 0 for a.html.
    const auto chosen = [&] { return pages.GetNodeFocused()->data; };
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    control<QLineEdit>("edTitle").setFocus();
    control<QLineEdit>("edTitle").setText("New");
    QString question;
    QTimer answer;
    answer.callOnTimeout([&] {
        if (const auto box = dynamic_cast<QMessageBox *>(QApplication::activeModalWidget())) {
            question = box->text();
            // Checked while the question is open: the list must not have moved on yet, or the user
            // would be asked about one page and see another chosen.
            EXPECT_EQ(chosen(), 0);
            box->button(QMessageBox::Yes)->click();
        }
    });
    answer.start(20);
    pages.setFocus();
    press({Qt::Key_Down});
    // Compared only here, because the key returns once the question is answered and the pause
    // after it is over.
    EXPECT_EQ(question, "Save changes in " + m_folder.filePath("a.html") + "?");
    EXPECT_EQ(chosen(), 1);
    EXPECT_TRUE(page("a.html").contains("<title>New</title>"));
    EXPECT_TRUE(page("b.html").contains("<title>Old</title>"));
}

// The desktop waits for it, and for nothing later.
TEST_F(EditorWindow, AsksBeforeALogOutWhetherToSave)
{
    int questions = 0;
    QTimer timer;
    // Asks the window as a log-out would and answers its question, if there is one, with the given
    // button. mayAsk is what the window is told about whether questions are still allowed.
    const auto mayLogOut = [&](QMessageBox::StandardButton answer, bool mayAsk = true) {
        // Each callOnTimeout adds a connection, so the answer of the call before has to be dropped
        // first.
        timer.disconnect();
        timer.callOnTimeout([=, &questions] {
            if (const auto box = dynamic_cast<QMessageBox *>(QApplication::activeModalWidget()))
                ++questions, box->button(answer)->click();
        });
        timer.start(20);
        return dynamic_cast<Coreforms::TPluginForm &>(*m_window).SaveQuery([=] { return mayAsk; });
    };
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    EXPECT_TRUE(mayLogOut(QMessageBox::Cancel)) << "nothing is changed";
    control<QLineEdit>("edTitle").setText("New");
    // When questions are no longer allowed the log-out goes on and the change stays unsaved, as
    // the question two lines down shows.
    EXPECT_TRUE(mayLogOut(QMessageBox::Cancel, false));
    EXPECT_EQ(questions, 0);
    // The first of the two questions counted below; "Cancel" refuses the log-out and must not
    // touch the typed title.
    EXPECT_FALSE(mayLogOut(QMessageBox::Cancel));
    EXPECT_EQ(control<QLineEdit>("edTitle").text(), "New");
    EXPECT_TRUE(mayLogOut(QMessageBox::Yes));
    EXPECT_TRUE(page("a.html").contains("<title>New</title>"));
    EXPECT_TRUE(mayLogOut(QMessageBox::Cancel)) << "asked once";
    EXPECT_EQ(questions, 2);
}

// Its rules are stored, and a question would keep the other tools from saving until the desktop kills them all.
TEST_F(EditorWindow, AsksNothingAboutRobotsTxtWhenTheSessionEnds)
{
    control<QTabWidget>("pgcXEditorial").setCurrentIndex(2);
    control<QAbstractButton>("cbWholeSite").click();
    int questions = 0;
    QTimer timer;
    timer.callOnTimeout([&] {
        if (const auto box = dynamic_cast<QMessageBox *>(QApplication::activeModalWidget()))
            ++questions, box->button(QMessageBox::No)->click();
    });
    timer.start(20);
    // An ordinary close does ask, which proves that there is something to ask about. "No" lets the
    // window close but leaves the change in place for the next part.
    EXPECT_TRUE(dynamic_cast<Coreforms::TPluginForm &>(*m_window).CloseQuery());
    EXPECT_EQ(questions, 1);
    core::Core()->Register("host", query<IInterface>(std::make_shared<LoggingOut>()));
    // The same unsaved rules, but the host now says that the session ends, so the count has to
    // stay at 1.
    EXPECT_TRUE(m_window->parentWidget()->close());
    core::Core()->Register("host", {});
    EXPECT_EQ(questions, 1);
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    // TearDown needs an open window, and this one also resets the remembered tab.
    openWindow();
    control<QTabWidget>("pgcXEditorial").setCurrentIndex(0);
}

// So would the notice that a replacement still waits for its next answer.
TEST_F(EditorWindow, EndsAReplacementWhenTheSessionEnds)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(7);
    control<QPlainTextEdit>("edFindText").setPlainText("First");
    control<QPlainTextEdit>("edReplaceText").setPlainText("New");
    // Stops at the first find and waits for the user, so the replacement is still open in all that
    // follows.
    control<QAbstractButton>("btnStepByStepReplace").click();
    ASSERT_TRUE(QTest::qWaitFor([this] { return control<QWidget>("reReplacingAfter").isVisible(); }));
    int notices = 0;
    QTimer timer;
    timer.callOnTimeout([&] {
        if (QWidget *const box = QApplication::activeModalWidget())
            ++notices, box->close();
    });
    timer.start(20);
    // An ordinary close is refused with a notice while the replacement waits; closing the notice
    // doesn't end it.
    EXPECT_FALSE(dynamic_cast<Coreforms::TPluginForm &>(*m_window).CloseQuery());
    EXPECT_EQ(notices, 1);
    core::Core()->Register("host", query<IInterface>(std::make_shared<LoggingOut>()));
    EXPECT_TRUE(m_window->parentWidget()->close());
    core::Core()->Register("host", {});
    EXPECT_EQ(notices, 1);
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    // The find was never answered, so the page must be as it was.
    EXPECT_TRUE(page("a.html").contains("First"));
    openWindow();
    control<QTabBar>("pgcXMain").setCurrentIndex(0);
}

// Half of the site would stay as it was, and nobody would know.
TEST_F(EditorWindow, ReplacesAllBeforeTheSessionEnds)
{
    const auto queue = core::manager<core::IJobManager>("jobqueue");
    const core::JobGroup group = platform::handleOf(m_window);
    // Holds back the jobs of this window, named by its handle, so that the replacement is sure to
    // be unfinished when the window is closed.
    queue->Pause(group);
    control<QTabBar>("pgcXMain").setCurrentIndex(7);
    control<zqStSkinTree::TTree>("dbgrPages").selectAll();
    QTest::qWait(100);
    control<QPlainTextEdit>("edFindText").setPlainText("First");
    control<QPlainTextEdit>("edReplaceText").setPlainText("New");
    // Set up before the click, which blocks in the question; 100 ms later that box has to be the
    // active modal widget.
    QTimer::singleShot(100, [] { static_cast<QMessageBox *>(QApplication::activeModalWidget())->button(QMessageBox::Yes)->click(); });
    control<QAbstractButton>("btnReplaceAllGlobal").click();
    core::Core()->Register("host", query<IInterface>(std::make_shared<LoggingOut>()));
    // Becomes null when the window is deleted, which lets the test see the moment without touching
    // a dead pointer.
    const QPointer<QWidget> window(m_window);
    m_window->parentWidget()->close();
    // Carries out any deletion already ordered. The window has to survive this, as its jobs still
    // wait.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    queue->Resume(group);
    // Only after the jobs have run may the window go; the host keeps saying that the session ends
    // until then.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !window; }));
    core::Core()->Register("host", {});
    // The last of the three pages, so the jobs were not cut short.
    EXPECT_TRUE(page("c.html").contains("New"));
    openWindow();
    control<QTabBar>("pgcXMain").setCurrentIndex(0);
}

TEST_F(EditorWindow, IsAtWorkWhileItMakesSitemaps)
{
    zqSitemaps::TSitemapDat data;
    data.ReplacePages(m_site, {{"http://a.test/"}});
    // Neither XML nor HTML is asked for, and the result goes into the test's own folder.
    data.SaveSettings(m_site, {.inXML = 0, .inHTML = false, .folder = m_folder.path()}); // needs no server
    const auto isBusy = [this] { return dynamic_cast<Coreforms::TPluginForm &>(*m_window).IsBusy(); };
    control<QTabWidget>("pgcXEditorial").setCurrentIndex(1);
    ASSERT_TRUE(QTest::qWaitFor([this] { return control<QAbstractButton>("btnGenerate").isEnabled(); }));
    EXPECT_FALSE(isBusy());
    control<QAbstractButton>("btnGenerate").click();
    // Looked at before any event has run, so the window has to count as busy from the click on.
    EXPECT_TRUE(isBusy()) << "who closes the program is asked";
    EXPECT_TRUE(QTest::qWaitFor([&] { return !isBusy(); }));
    control<QTabWidget>("pgcXEditorial").setCurrentIndex(0); // or the next window opens there
}

// Its OK shows all pages anew.
TEST_F(EditorWindow, AsksAboutTypedTagsBeforeItManagesTheList)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    control<QLineEdit>("edTitle").setText("New");
    // One answer for each press of the button: "Cancel" has to keep the list closed and the title
    // typed, "No" has to drop the title and go on.
    QList answers{QMessageBox::Cancel, QMessageBox::No};
    bool listOpened = false;
    QTimer timer;
    timer.callOnTimeout([&] {
        QWidget *shown = QApplication::activeModalWidget();
        if (const auto box = dynamic_cast<QMessageBox *>(shown); box && !answers.isEmpty())
            return box->button(answers.takeFirst())->click();
        // Whatever is modal and isn't a question with an answer left counts as the list, and is
        // closed so that the click can return.
        listOpened |= shown != nullptr;
        if (shown)
            shown->close();
    });
    timer.start(20);
    control<QAbstractButton>("btnManageMySite").click();
    EXPECT_FALSE(listOpened);
    EXPECT_EQ(control<QLineEdit>("edTitle").text(), "New");
    control<QAbstractButton>("btnManageMySite").click();
    EXPECT_TRUE(listOpened && answers.isEmpty());
    // "No" threw the typed title away, so the field shows the page's own again.
    EXPECT_EQ(control<QLineEdit>("edTitle").text(), "Old");
}

TEST_F(EditorWindow, AsksForWhatIsStillBeingTypedWhenItCloses)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(2);
    control<zqStSkinTree::TTree>("dbgrHeadings").setFocus();
    press({Qt::Key_F2});
    // The editor in the tree is left open, so the text is in no page yet when the window closes.
    // It has to count as a change, be asked about and be saved.
    QTest::keyClicks(QApplication::focusWidget(), "Typed");
    QTimer answer;
    answer.callOnTimeout([] {
        if (const auto box = dynamic_cast<QMessageBox *>(QApplication::activeModalWidget()))
            box->button(QMessageBox::Yes)->click();
    });
    answer.start(20);
    m_window->parentWidget()->close();
    EXPECT_TRUE(page("a.html").contains("<h1>Typed</h1>")) << page("a.html").toStdString();
}

TEST_F(EditorWindow, KeepsLockedRegionsOfPagesThatWereNeverOpened)
{
    // The template marks no region of this page as editable, so its author tag is locked along
    // with all the rest.
    const QByteArray locked = "<html><!-- InstanceBegin template=\"/t.dwt\" --><head><meta name=\"author\" content=\"A\"></head><!-- InstanceEnd --></html>";
    // Written after the window opened and never chosen alone, so only the save itself can notice
    // the template.
    platform::writeFile(m_folder.filePath("b.html"), locked);
    control<QTabBar>("pgcXMain").setCurrentIndex(6);
    control<zqStSkinTree::TTree>("dbgrPages").selectAll();
    QTest::qWait(100);
    QStringList asked;
    QTimer answer;
    answer.callOnTimeout([&] {
        const auto shown = QApplication::activeModalWidget();
        if (const auto box = dynamic_cast<QMessageBox *>(shown)) {
            asked += box->text();
            box->button(QMessageBox::Yes)->click();
        } else if (shown && shown->findChild<QWidget *>("FailedMetaTree")) {
            asked += "failed";
            shown->findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Close)->click();
        }
    });
    answer.start(20);
    control<QLineEdit>("edAuthor").setText("B");
    control<QLineEdit>("edAuthor").setFocus();
    press({QKeySequence::Save});
    EXPECT_TRUE(page("a.html").contains("content=\"B\"")) << page("a.html").toStdString();
    EXPECT_EQ(page("b.html"), locked);
    // First the question about the template, answered with "Yes", then the list of failures with
    // b.html in it. Asserted, because the next line reads the first entry.
    ASSERT_EQ(asked.size(), 2);
    EXPECT_TRUE(asked[0].endsWith("Enable the Dreamweaver compatibility mode?"));
}

TEST_F(EditorWindow, AsksAboutTemplatesWhenAnotherProjectDoesNot)
{
    Headedit::TmtDat data;
    data.open(m_site + 1);
    data.saveSite({.promptDWMode = false});
    // Turns the question off for the other project only. Opening and closing a window of it must
    // not carry that over to this one.
    const auto other = query<core::IPluginForm>(CreatePluginForm(std::make_shared<TestPlugin>("Editor"), std::make_shared<Site>(m_site + 1)));
    other->GetWindow()->parentWidget()->close();

    platform::writeFile(m_folder.filePath("b.html"), "<!-- InstanceBegin template=\"/t.dwt\" --><title>B</title><!-- InstanceEnd -->");
    bool asked = false;
    QTimer answer;
    answer.callOnTimeout([&] {
        if (auto *question = qobject_cast<QDialog *>(QApplication::activeModalWidget())) {
            asked = true;
            question->reject();
        }
    });
    answer.start(20);
    auto &pages = control<zqStSkinTree::TTree>("dbgrPages");
    // Choosing b.html opens it, and the marker in it has to raise the question.
    pages.SetNodeFocused(pages.Root()->children()[1]);
    QTest::qWait(200);
    EXPECT_TRUE(asked);
}

TEST_F(EditorWindow, AsksAboutTemplatesNoMoreOnceThatIsSettledWithNo)
{
    platform::writeFile(m_folder.filePath("b.html"), "<!-- InstanceBegin template=\"/t.dwt\" --><title>B</title><!-- InstanceEnd -->");
    int asked = 0;
    QTimer answer;
    answer.callOnTimeout([&] {
        if (const auto box = qobject_cast<QMessageBox *>(QApplication::activeModalWidget())) {
            ++asked;
            // The tick settles the question for good, and "No" must be remembered just as "Yes"
            // would be.
            box->checkBox()->setChecked(true);
            box->button(QMessageBox::No)->click();
        }
    });
    answer.start(20);
    auto &pages = control<zqStSkinTree::TTree>("dbgrPages");
    // b.html, away from it, and b.html again: the second visit is the one that must not ask, so
    // the count stays at 1.
    for (const int page : {1, 0, 1}) {
        pages.SetNodeFocused(pages.Root()->children()[size_t(page)]);
        QTest::qWait(200);
    }
    EXPECT_EQ(asked, 1);
    Headedit::TmtDat data;
    data.open(m_site);
    // Stores the site with its root alone, which sets the rest, and so the settled question, back
    // to the defaults.
    data.saveSite({.root = data.site().root}); // the other tests are asked
}

TEST_F(EditorWindow, AsksNothingWhileTheUserIsInAnotherTool)
{
    platform::writeFile(m_folder.filePath("b.html"), "<!-- InstanceBegin template=\"/t.dwt\" --><title>B</title><!-- InstanceEnd -->");
    control<QTabBar>("pgcXMain").setCurrentIndex(6);
    control<zqStSkinTree::TTree>("dbgrPages").selectAll();
    QTest::qWait(100);
    auto *area = m_host.findChild<QMdiArea *>();
    auto *editor = static_cast<QMdiSubWindow *>(m_window->parentWidget());
    QMdiSubWindow *other = area->addSubWindow(new QWidget);
    other->show();
    area->setActiveSubWindow(editor);
    control<QLineEdit>("edAuthor").setText("B");
    control<QLineEdit>("edAuthor").setFocus();

    int askedBehind = 0, asked = 0;
    QTimer answer;
    answer.callOnTimeout([&] {
        if (auto *shown = qobject_cast<QDialog *>(QApplication::activeModalWidget())) {
            // Tells the questions apart by the sub window that is current when they appear: behind
            // the other tool or in front of the user.
            ++(area->currentSubWindow() == editor ? asked : askedBehind);
            shown->reject();
        }
    });
    answer.start(20);
    // Puts the other tool in front as soon as events run during the save, and the editor again
    // after half a second. The save has to hold its question back until then.
    QTimer::singleShot(0, area, [=] { area->setActiveSubWindow(other); });
    QTimer::singleShot(500, area, [=] { area->setActiveSubWindow(editor); });
    press({QKeySequence::Save});
    EXPECT_EQ(askedBehind, 0);
    EXPECT_GT(asked, 0);
    delete other;
}

TEST_F(EditorWindow, TellsOfAMissingCompetitorWhenTheUserIsBack)
{
    WebServer rival;
    // The answer comes half a second late, so that the other tool is in front by then.
    rival.set("/", {.status = 404, .delay = std::chrono::milliseconds(500)});
    Headedit::TmtDat data;
    data.open(m_site);
    data.setCompetitors({{rival.url("/")}});
    // The same project again, which makes the window read the competitors just stored.
    query<core::IProjectForm>(m_form)->SetProject(std::make_shared<Site>(m_site));
    auto *area = m_host.findChild<QMdiArea *>();
    auto *editor = static_cast<QMdiSubWindow *>(m_window->parentWidget());
    control<QAbstractButton>("rbtnCompetitorsSettings").click();
    QMdiSubWindow *other = area->addSubWindow(new QWidget);
    other->show();
    area->setActiveSubWindow(other);

    int toldBehind = 0, told = 0;
    QString text;
    QTimer answer;
    answer.callOnTimeout([&] {
        if (auto *shown = qobject_cast<QMessageBox *>(QApplication::activeModalWidget())) {
            text = shown->text();
            ++(area->currentSubWindow() == editor ? told : toldBehind);
            shown->reject();
        }
    });
    answer.start(20);
    // Longer than the delay of 500 ms, so the failure is known by now and only its message is
    // outstanding.
    QTest::qWait(1500);
    // One request: waiting for the user must not mean asking the server again.
    EXPECT_EQ(rival.requests().size(), 1);
    area->setActiveSubWindow(editor);
    EXPECT_TRUE(QTest::qWaitFor([&] { return told == 1; }));
    EXPECT_EQ(toldBehind, 0);
    EXPECT_TRUE(text.endsWith("\nNot Found")) << text;
    delete other;
}

TEST_F(EditorWindow, ShowsNoLogInAsACompetitorsPage)
{
    WebServer rival;
    rival.set("/hotel", {.body = "<title>Hotel</title>"});
    rival.set("/consent/", {.body = "<title>Cookies?</title>"});
    Headedit::TmtDat data;
    data.open(m_site);
    data.setCompetitors({{rival.url("/")}});
    query<core::IProjectForm>(m_form)->SetProject(std::make_shared<Site>(m_site));
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    QString told;
    QTimer answer;
    answer.callOnTimeout([&] {
        if (auto *shown = qobject_cast<QMessageBox *>(QApplication::activeModalWidget())) {
            told = shown->text();
            shown->reject();
        }
    });
    answer.start(20);
    // Sets what the competitor's address answers, then goes to the user's own pages and back,
    // which makes the window fetch it anew.
    const auto shows = [&](const WebAnswer &page, const auto &isThere) {
        rival.set("/", page);
        control<QAbstractButton>("rbtnPagesSettings").click();
        control<QAbstractButton>("rbtnCompetitorsSettings").click();
        return QTest::qWaitFor(isThere);
    };
    const auto title = [&] { return control<QLineEdit>("edTitle").text(); };
    // A redirect to another path of the same host may be a consent or log-in page, so it is
    // reported and its title is not shown.
    EXPECT_TRUE(shows({.status = 302, .lines = {"Location: /consent/"}}, [&] { return told.contains("/consent/"); }));
    EXPECT_EQ(title(), "");
    // The same server under another host name. Such a redirect looks like a move of the whole site
    // and is followed.
    const QByteArray hotel = "Location: " + rival.url("/hotel").replace("127.0.0.1", "localhost").toUtf8();
    EXPECT_TRUE(shows({.status = 302, .lines = {hotel}}, [&] { return title() == "Hotel"; })); // it may have moved there
    // It is asked anew. Copied as it stands, this title would be code in the user's page.
    EXPECT_TRUE(shows({.body = "<title>Tea <?=run()?></title>"}, [&] { return title() == "Tea &lt;?=run()?>"; })) << title();
}

TEST_F(EditorWindow, KeepsTypedTagsThatCouldNotBeWritten)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(6);
    bool told = false;
    QTimer answer;
    answer.callOnTimeout([&] {
        const auto shown = QApplication::activeModalWidget();
        if (shown && shown->findChild<QWidget *>("FailedMetaTree")) {
            told = true;
            shown->findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Close)->click();
        } else if (const auto box = dynamic_cast<QMessageBox *>(shown)) {
            box->button(QMessageBox::No)->click(); // when others are chosen, and at the end
        }
    });
    answer.start(20);
    auto &author = control<QLineEdit>("edAuthor");
    // Saves by whichever button of this name is visible, as more than one may have it, then checks
    // that the failure was told and the text is still in its field.
    const auto staysTyped = [&] {
        told = false;
        author.setText("Typed");
        for (const auto button : m_window->findChildren<QAbstractButton *>("actSaveMeta")) {
            if (button->isVisible())
                button->click();
        }
        return told && author.text() == "Typed";
    };
    // A page without a head offers no place for the tag. It has to stay byte for byte as it was.
    const QByteArray whole = page("a.html"), menu = "<ul><li>Home</ul>";
    platform::writeFile(m_folder.filePath("a.html"), menu);
    EXPECT_TRUE(staysTyped()) << "where there is no head";
    EXPECT_EQ(page("a.html"), menu);
    platform::writeFile(m_folder.filePath("a.html"), whole);

    control<zqStSkinTree::TTree>("dbgrPages").selectAll();
    QTest::qWait(100);
    QFile::remove(m_folder.filePath("b.html"));
    // A folder by that name makes the write fail even for a user who may write everything.
    QDir(m_folder.path()).mkdir("b.html"); // which nobody can write
    EXPECT_TRUE(staysTyped());
    // One page that fails must not keep the others from being written.
    EXPECT_TRUE(page("a.html").contains("content=\"Typed\""));
    // Closed here and not in TearDown, as the typed author is still unsaved and the timer that
    // answers "No" ends with this test.
    m_window->parentWidget()->close();
}

TEST_F(EditorWindow, AsksBeforeAllPagesGetOneTitle)
{
    const QByteArray other = "<title>Other</title>";
    platform::writeFile(m_folder.filePath("b.html"), other);
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    auto &pages = control<zqStSkinTree::TTree>("dbgrPages");
    pages.selectAll();
    // The hint appears once the titles of all chosen pages are read and found to differ; a save
    // before that would prove nothing.
    ASSERT_TRUE(QTest::qWaitFor([&] { return control<QLineEdit>("edTitle").placeholderText().contains("not the same"); }, 20'000));
    for (const auto answer : {QDialogButtonBox::No, QDialogButtonBox::Yes}) {
        control<QLineEdit>("edTitle").setText("New");
        bool asked = false;
        // Set up before the click, to handle the dialog that the click opens. The leading :: picks
        // the helper for dialogs, since the fixture's own press sends keys.
        inDialog({}, [&](QDialog &question) {
            asked = static_cast<QMessageBox &>(question).text().contains("can't be undone");
            ::press(question, answer);
        });
        control<QAbstractButton>("actSaveMeta").click();
        EXPECT_TRUE(asked);
        // Holds for both answers: after "No" the page is still the old one, after "Yes" it no
        // longer is.
        EXPECT_EQ(page("b.html") == other, answer == QDialogButtonBox::No);
    }
    control<QLineEdit>("edTitle").setText("Newest");
    // Return presses the default button, which therefore must not be "Yes" where so much would be
    // overwritten.
    inDialog({}, [](QDialog &question) { QTest::keyClick(&question, Qt::Key_Return); });
    QTest::keyClick(&pages, Qt::Key_Down);
    EXPECT_FALSE(page("b.html").contains("Newest")) << "an Enter by habit";
    // The title is still typed in after the refusal, so it is given up here, or TearDown would be
    // asked about it.
    inDialog({}, [](QDialog &question) { ::press(question, QDialogButtonBox::No); });
    QTest::keyClick(&pages, Qt::Key_Down);
}

TEST_F(EditorWindow, KeepsTypedTagsWhenTheFolderHasVanished)
{
    control<QTabBar>("pgcXMain").setCurrentIndex(6);
    control<QLineEdit>("edAuthor").setText("Typed");
    control<QLineEdit>("edAuthor").setFocus();
    ASSERT_TRUE(m_folder.remove());
    // No timer answers during this save, so the failure has to be told without a modal question,
    // and the typed text has to stay.
    press({QKeySequence::Save});
    EXPECT_EQ(control<QLineEdit>("edAuthor").text(), "Typed");
    QTimer answer;
    answer.callOnTimeout([] {
        if (const auto box = dynamic_cast<QMessageBox *>(QApplication::activeModalWidget()))
            box->button(QMessageBox::No)->click();
    });
    answer.start(20);
    m_window->parentWidget()->close();
}

// As the main window's "Stop" does while other tools keep the queue busy.
TEST_F(EditorWindow, GoesOnWhenItsWorkIsDroppedFromTheQueue)
{
    const auto queue = core::manager<core::IJobManager>("jobqueue");
    const core::JobGroup group = platform::handleOf(m_window);
    // While paused the queue starts nothing for this window, so its jobs can only be dropped by
    // the Cancel below.
    queue->Pause(group);
    QTimer stop;
    stop.callOnTimeout([&] {
        if (const auto box = dynamic_cast<QMessageBox *>(QApplication::activeModalWidget()))
            box->button(QMessageBox::Yes)->click();
        // Repeated every 50 ms, since the window adds jobs at moments the test can't know.
        queue->Cancel(group);
    });
    stop.start(50);
    auto &pages = control<zqStSkinTree::TTree>("dbgrPages");
    control<QTabBar>("pgcXMain").setCurrentIndex(1);
    pages.selectAll();
    // Several pages can be edited together only when all their tags are known. With the reading
    // dropped, the choice has to fall back to one page rather than wait for ever.
    EXPECT_TRUE(QTest::qWaitFor([&] { return pages.getSelected().size() == 1; })) << "the others' tags are unknown";

    control<QTabBar>("pgcXMain").setCurrentIndex(7);
    control<QPlainTextEdit>("edFindText").setPlainText("Old");
    auto &replace = control<QAbstractButton>("btnReplaceAllGlobal");
    replace.click();
    // The button comes back only when the window considers the replacement over, so a dropped job
    // has to end it as a finished one does.
    EXPECT_TRUE(QTest::qWaitFor([&] { return replace.isEnabled(); }));
    EXPECT_TRUE(page("a.html").contains("Old"));
    stop.stop();
    // The queue outlives the test, and the timer is stopped first so that nothing more is
    // cancelled.
    queue->Resume(group);
}

TEST(DetailsPage, ShowsAddressesAsText)
{
    Headedit::DetailsPage page(Headedit::DetailsPage::Images);
    page.show({.images = {{.kind = Headedit::PageDetail::Image, .address = "data:image/svg+xml,<svg/>", .place = 0, .length = 0}}});
    const QAbstractItemModel &list = *(*page.findChild<QSplitter *>()).findChild<zqStSkinTree::TTree *>()->model();
    // The tooltip is rich text because of the span, so the "<" of an address has to be escaped, or
    // Qt would take part of it for a tag.
    EXPECT_EQ(list.index(0, 2).data(Qt::ToolTipRole), "<span>data:image/svg+xml,&lt;svg/&gt;</span>");
}

TEST_F(EditorWindow, OpensWhileImportedPagesLieOnASilentShare)
{
    Headedit::TmtDat data;
    data.open(m_site);
    data.setPages({}, "*.html", {{"/mnt/a.html"}}, {}); // an imported list has no folder of its own
    // The window of SetUp has to be gone before the share is there, so that only the opening below
    // meets it.
    m_window->parentWidget()->close();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    openWindow();
    // The list has to show the stored page although its disk gives no answer.
    EXPECT_EQ(control<zqStSkinTree::TTree>("dbgrPages").Root()->shown().size(), 1u);
}
