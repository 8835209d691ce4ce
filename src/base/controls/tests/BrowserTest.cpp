/*
 * Drives the embedded browser much as a user would: tests load pages from temporary folders or a
 * local WebServer, click into the view, answer its dialogs, and check titles, requests and files.
 * Results arrive asynchronously, so a test waits for the loaded signal or polls with
 * QTest::qWaitFor, and many pages report back by changing their title. A modal dialog keeps the
 * code that opened it from returning, so a timer or an answer has to be prepared first. The
 * helpers isShown, clickUntil and choose bundle these steps. Saved logins, the URL handler and the
 * proxy settings are shared beyond one test, so tests that save a login remove it at their end.
 */
#include "SilentShare.h"
#include "WebServer.h"
#include "modal.h"
#include "print.h"
#include "core/Coreinst.h"
#include "core/Log.h"
#include "framework/contracts/Hubcfg.h"
#include "platform/network/Connection.h"
#include "platform/network/Http.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqie/Browser.h"
#include "zqie/PageViewer.h"
#include <QAbstractEventDispatcher>
#include <QAction>
#include <QDesktopServices>
#include <QDialog>
#include <QDialogButtonBox>
#include <QDir>
#include <QDropEvent>
#include <QFileDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMessageBox>
#include <QMimeData>
#include <QPrintDialog>
#include <QPrintPreviewWidget>
#include <QRadioButton>
#include <QRegularExpression>
#include <QSignalSpy>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <QTest>
#include <QTextBrowser>
#include <QTimer>
#include <QToolButton>
#include <gmock/gmock.h>

using zqie::BrowserView;

namespace {

// Keeps the number of environment variables from before the first test. googletest calls SetUp of
// a registered environment ahead of the tests, so a later count can be compared with one that no
// browser has influenced yet.
class Variables : public testing::Environment
{
public:
    static qsizetype count()
    {
        qsizetype all = 0;
        // The environ array ends with a null pointer, so the index of that pointer is the count:
        // with two variables, entries 0 and 1 are set, entry 2 is null and the result is 2.
        while (environ[all])
            ++all;
        return all;
    }
    static inline qsizetype s_atStart = 0;

private:
    void SetUp() override { s_atStart = count(); }
};
// Registration has to happen before the tests are run, which the initializer of a namespace-scope
// variable ensures. googletest takes ownership of the object, so nothing here may delete it.
const auto *const variables = testing::AddGlobalTestEnvironment(new Variables);

bool isShown(BrowserView &browser, const QString &address)
{
    // The spy must exist before the load starts, because wait() reports only signals that come
    // while it watches. The size matters too: tests click at fixed points such as (50, 50), which
    // must lie within the page. The result is false if nothing is loaded within 20 seconds.
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    browser.resize(400, 300);
    browser.show();
    browser.load(address);
    return loaded.wait(20000);
}

// Adding a variable can make the C library move the environ array while another thread reads it
// through getenv. An unchanged count shows that building a view added none on balance; a variable
// whose value was merely replaced would not be noticed.
TEST(Browser, StartsWithoutMovingTheVariablesThatOtherThreadsRead)
{
    const BrowserView browser;
    EXPECT_EQ(Variables::count(), Variables::s_atStart);
}

TEST(Browser, ShowsPagesAndKnowsWhatCanBeDone)
{
    WebServer server;
    server.set("/a.htm", {.lines = {"Content-Type: text/html"}, .body = "<title>One</title><a id=x href='b.htm'>b</a>"});
    server.set("/b.htm", {.lines = {"Content-Type: text/html"}, .body = "<title>Two</title>"});
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    browser.resize(400, 300);
    browser.show();
    // Before the first page there is nothing to print, so the command has to start out disabled.
    EXPECT_FALSE(browser.action(BrowserView::Print)->isEnabled());
    browser.load(server.url("/a.htm"));
    ASSERT_TRUE(loaded.wait(20000));
    EXPECT_TRUE(browser.action(BrowserView::Print)->isEnabled());
    EXPECT_EQ(browser.title(), "One");
    EXPECT_FALSE(browser.action(BrowserView::Back)->isEnabled());

    QString asked;
    // The handler fails with an exception instead of answering. The view must survive that, stay
    // on the first page and still emit loaded, so that whoever waits for the end of the navigation
    // isn't left waiting.
    browser.mayFollow = [&](const QString &address) -> bool { asked = address; throw std::runtime_error("no program opens it"); };
    browser.runScript("document.getElementById('x').click()");
    ASSERT_TRUE(loaded.wait(20000)); // without the other page
    EXPECT_TRUE(browser.action(BrowserView::Print)->isEnabled()) << "the page is still there";
    // The comma operator stores the address and then yields true, which lets the view follow the
    // link. The same click as before now leads to the second page.
    browser.mayFollow = [&](const QString &address) { return asked = address, true; };
    browser.runScript("document.getElementById('x').click()");
    ASSERT_TRUE(loaded.wait(20000));
    EXPECT_EQ(browser.title(), "Two");
    EXPECT_TRUE(asked.endsWith("b.htm"));
    EXPECT_TRUE(browser.action(BrowserView::Back)->isEnabled());

    ASSERT_EQ(browser.history(BrowserView::Back).size(), 1);
    EXPECT_EQ(browser.history(BrowserView::Back)[0].title, "One");
    // After following one link there is a page behind but none ahead, so a step of 1 must be
    // refused. The next line passes on the offset that the history entry itself carries, so the
    // test need not know how offsets are counted.
    EXPECT_FALSE(browser.travelTo(1));
    EXPECT_TRUE(browser.travelTo(browser.history(BrowserView::Back)[0].offset));
    ASSERT_TRUE(loaded.wait(20000));
    // Going back turns the page that was left into the one forward entry. Clearing the history
    // must then remove that entry although the page shown stays.
    ASSERT_EQ(browser.history(BrowserView::Forward).size(), 1);
    EXPECT_TRUE(browser.history(BrowserView::Forward)[0].address.endsWith("b.htm"));
    browser.clearHistory();
    EXPECT_TRUE(browser.history(BrowserView::Forward).isEmpty());
}

TEST(Browser, KeepsThePageWhenAFileIsDroppedBesideItsFields)
{
    QTemporaryDir folder;
    platform::writeFile(folder.filePath("form.htm"), "<title>Form</title><textarea>typed</textarea>");
    platform::writeFile(folder.filePath("logo.htm"), "<title>Logo</title>");
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    browser.resize(400, 300);
    browser.show();
    browser.load(folder.filePath("form.htm"));
    ASSERT_TRUE(loaded.wait(20000));
    QMimeData file;
    file.setUrls({QUrl::fromLocalFile(folder.filePath("logo.htm"))});
    // The drag is played by hand in the order Qt delivers it: enter, move, drop. The point at y =
    // 200 lies below the text area at the top of the page, so the file falls on bare page, where a
    // browser would by default open it in place of the form.
    QDragEnterEvent enter({50, 200}, Qt::CopyAction, &file, Qt::LeftButton, {});
    QApplication::sendEvent(browser.focusProxy(), &enter);
    ASSERT_TRUE(enter.isAccepted());
    QTest::qWait(200); // the page answers from its process
    QDragMoveEvent move({60, 200}, Qt::CopyAction, &file, Qt::LeftButton, {});
    QApplication::sendEvent(browser.focusProxy(), &move);
    QTest::qWait(200);
    QDropEvent drop({60, 200}, Qt::CopyAction, &file, Qt::LeftButton, {});
    QApplication::sendEvent(browser.focusProxy(), &drop);
    // Here a timeout is the wanted outcome: a loaded signal within the second would mean that
    // logo.htm had replaced the form and the text typed there. The title in the message tells
    // which page it was.
    EXPECT_FALSE(loaded.wait(1000)) << browser.title().toStdString();
}

// The copy may be that of a hacked site, downloaded to be looked at.
TEST(Browser, ShowsASitesCopyWithoutItsScripts)
{
    QTemporaryDir site;
    QDir(site.path()).mkdir("shop");
    // The picture has to be a real one, since its onload handler would not fire for a broken
    // image. The page thus tries to change its title in two ways, by the handler and by a script
    // element.
    QImage(30, 20, QImage::Format_RGB32).save(site.filePath("tea.png"));
    platform::writeFile(site.filePath("shop/a.htm"), "<title>Copy</title><img src=/tea.png onload=\"document.title = 'Script'\">"
                                                     "<a href=/shop/b.htm><div style='height: 90vh'>b</div></a><script>document.title = 'Script'</script>");
    platform::writeFile(site.filePath("shop/b.htm"), "<title>Next</title>");
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    // Links in the copy start at the root of the site, such as /shop/b.htm. The site folder tells
    // the view where that root lies, so the link means shop/b.htm in the temporary folder and not
    // a path from the root of the disk.
    browser.setSiteFolder(site.path());
    browser.resize(400, 300);
    browser.show();
    browser.load(site.filePath("shop/a.htm"));
    ASSERT_TRUE(loaded.wait(20000));
    EXPECT_EQ(browser.title(), "Copy");
    // Mouse events must reach the inner widget, which is the focus proxy of the view's own focus
    // proxy. Early clicks may be lost, so the wait below clicks again every 300 ms until the title
    // shows the next page.
    const auto click = [&] { QTest::mouseClick(browser.focusProxy()->focusProxy(), Qt::LeftButton, {}, {50, 80}); };
    EXPECT_TRUE(QTest::qWaitFor([&] { return click(), QTest::qWait(300), browser.title() == "Next"; }, 20000));
}

TEST(Browser, GoesOnWhileTheSitesShareIsAway)
{
    QTemporaryDir folder;
    platform::writeFile(folder.filePath("a.htm"), "<title>Copy</title>");
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    // A first page makes sure that the browser is up and running before the share is mounted, so
    // that the test measures the later load alone.
    browser.load("about:blank");
    ASSERT_TRUE(loaded.wait(20000));
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    // The page to load lies in the temporary folder and not in the site folder. A site folder that
    // doesn't answer must therefore neither block the load nor keep the page from being shown.
    browser.setSiteFolder("/mnt/site");
    browser.load(folder.filePath("a.htm"));
    EXPECT_TRUE(loaded.wait(20000));
    EXPECT_EQ(browser.title(), "Copy");
}

TEST(Browser, PreviewsPagesThatTheirServerHasYetToRun)
{
    QTemporaryDir site;
    // The PHP holds "->", whose ">" would end the "<?" part for an HTML parser, leaving the rest
    // of the code as text. Inside the title, "<?= $page->name ?>" would even be shown literally.
    // The expected title "Our shop" shows that each PHP part is cut out up to its "?>".
    platform::writeFile(site.filePath("a.php"), "<?php if ($page->isShop) { ?><title>Our shop<?= $page->name ?></title><?php }");
    zqie::PageViewer viewer;
    viewer.show();
    viewer.load(site.filePath("a.php"));
    // The viewer may not have created its BrowserView yet, so the search is repeated at each call
    // and an empty title is returned until there is one.
    const auto title = [&] { return viewer.findChild<BrowserView *>() ? viewer.findChild<BrowserView *>()->title() : QString(); };
    EXPECT_TRUE(QTest::qWaitFor([&] { return title() == "Our shop"; }, 20000)) << title();
}

TEST(Browser, TellsAlsoWithoutScriptsThatAPageCouldNotBeLoaded)
{
    // The temporary server lives only until the end of this statement. Its address stays well
    // formed, but nobody listens there any more, so the connection is refused. The title must then
    // name the address that failed.
    const QString address = std::make_unique<WebServer>()->url("/shop"); // that server is gone
    BrowserView browser;
    browser.makePreview();
    browser.load(address);
    EXPECT_TRUE(QTest::qWaitFor([&] { return browser.title().contains(address); }, 20000)) << browser.title();
}

TEST(Browser, StartsNoOtherPrograms)
{
    QTextBrowser desktop;
    QSignalSpy opened(&desktop, &QTextBrowser::anchorClicked);
    // Takes the place of the desktop for ssh addresses: Qt would call anchorClicked of this object
    // instead of starting a program. As that is a signal, the spy records each such call.
    QDesktopServices::setUrlHandler("ssh", &desktop, "anchorClicked");
    WebServer server;
    // The click handler sets the title to 1. This proves that the click reached the link; without
    // it, an empty spy could just mean that the page was not drawn yet and the click was lost.
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<a href='ssh://-oProxyCommand=x@host/' onclick='document.title = 1'>"
                                                                   "<div style='height: 90vh'>Our shop</div></a>"});
    BrowserView browser;
    ASSERT_TRUE(isShown(browser, server.url()));
    EXPECT_TRUE(QTest::qWaitFor([&] {
        QTest::mouseClick(browser.focusProxy()->focusProxy(), Qt::LeftButton, {}, {50, 50});
        QTest::qWait(200);
        return browser.title() == "1";
    }, 20000));
    // Gives a late call half a second to arrive, so that the check doesn't pass merely because it
    // came too early.
    opened.wait(500);
    EXPECT_TRUE(opened.isEmpty());
    // Handlers are registered for the whole application, while this one is a local object. It must
    // not stay registered after the test.
    QDesktopServices::unsetUrlHandler("ssh");
}

TEST(Browser, KeepsPagesFromAskingOnAndOn)
{
    WebServer server;
    // Each round asks once and raises the title by one, so a title of 21 means that the script has
    // asked 21 times. Were a question ever answered with yes, the counter would fall to -1000 and
    // the title would not exceed 20 in time.
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<script>let i = 0; const nag = () => {"
                                                                   "if (confirm('Delete all?')) i = -1000; document.title = ++i; setTimeout(nag, 1) }; nag()</script>"});
    int asked = 0;
    QTimer user;
    // Runs inside the event loop of the open dialog, where it counts the dialog and closes it,
    // which the page sees as a no. With over 20 questions asked and fewer than 5 dialogs counted,
    // the view must have answered the others itself.
    user.callOnTimeout([&] {
        if (QWidget *dialog = QApplication::activeModalWidget()) {
            ++asked;
            dialog->close();
        }
    });
    user.start(50);
    BrowserView browser;
    browser.resize(400, 300);
    browser.show();
    browser.load(server.url());
    EXPECT_TRUE(QTest::qWaitFor([&] { return browser.title().toInt() > 20; }, 20000));
    EXPECT_LT(asked, 5);
}

TEST(Browser, ShowsThePagesQuestionsAsTheyAreWritten)
{
    const QString text = "Tom & \"Jerry\"\n<b>2</b>";
    WebServer server;
    // The doubled backslash in the C++ literal reaches the script as \n, so the page's text has a
    // real line break and equals the text above. The script asks in three ways, and its title
    // joins the last two answers.
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<script>const text = 'Tom & \"Jerry\"\\n<b>2</b>'; setTimeout(() => {"
                                                                   "alert(text); document.title = confirm(text) + prompt(text, 'R&D') }, 500)</script>"});
    QStringList shown;
    QTimer user;
    user.callOnTimeout([&] {
        auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
        if (!dialog)
            return;
        // A label with a buddy treats & as the mark of a shortcut, so a literal one must be
        // doubled there. The expression undoes this for the comparison: "Tom && Jerry" becomes
        // "Tom & Jerry". Other labels show & as it is and are taken unchanged.
        for (const QLabel *label : dialog->findChildren<QLabel *>()) {
            static const QRegularExpression shortcut("&(.)");
            // With automatic detection, a label would take <b>2</b> for markup and show a bold 2.
            // Plain text has to be set explicitly for the page's words to appear as written.
            EXPECT_TRUE(label->text().isEmpty() || label->textFormat() == Qt::PlainText);
            if (!label->text().isEmpty())
                shown += label->buddy() ? label->text().replace(shortcut, "\\1") : label->text();
        }
        // Ok makes confirm return true and prompt return its default "R&D", hence the final title
        // "trueR&D". This also lets the script go on to its next question.
        dialog->findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok)->click();
    });
    user.start(50);
    BrowserView browser;
    browser.show();
    browser.load(server.url());
    EXPECT_TRUE(QTest::qWaitFor([&] { return browser.title() == "trueR&D"; }, 20000)) << qPrintable(browser.title());
    // One entry each for alert, confirm and prompt. Any further label with text in these dialogs
    // would show up here as an additional entry.
    EXPECT_EQ(shown, QStringList({text, text, text}));
}

TEST(Browser, APageBehindAnotherToolGetsNoAnswerByWhatIsTypedThere)
{
    WebServer server;
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<script>setTimeout(() => document.title = 'Stays ' + confirm('Log out?'))</script>"});
    QMdiArea area;
    // Created with new because the MDI area takes over the widgets put into it and deletes them
    // with itself. The other window is made active last, so that the page asks its question from
    // behind.
    auto *browser = new BrowserView;
    QMdiSubWindow *page = area.addSubWindow(browser), *other = area.addSubWindow(new QWidget);
    area.show();
    page->show();
    other->show();
    area.setActiveSubWindow(other);
    QTimer user;
    user.callOnTimeout([] {
        if (QWidget *question = QApplication::activeModalWidget()) {
            // The user is assumed to be typing in the other tool when the question comes up, and
            // Return must not be taken as consent. "Stays false" is the right result whether a
            // dialog appears and is closed or the view declines without one.
            QTest::keyClick(question, Qt::Key_Return);
            question->close();
        }
    });
    user.start(50);
    browser->load(server.url());
    EXPECT_TRUE(QTest::qWaitFor([&] { return browser->title().startsWith("Stays"); }, 20000));
    EXPECT_EQ(browser->title(), "Stays false");
}

// `act` answers the dialog that the command opens.
static void choose(const BrowserView &browser, BrowserView::Command command, const std::function<void(QDialog &)> &act)
{
    // The timer must run before the command is triggered, because trigger() returns only after the
    // dialog is closed. It is local to the call, so its connection and the references it captured
    // end together.
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&] {
        if (QWidget *dialog = QApplication::activeModalWidget()) {
            // Stopped before act is called, since act may wait in an event loop of its own; a
            // further tick would then enter it a second time for the same dialog. The cast is
            // unchecked, so the active modal widget must be a QDialog.
            timer.stop();
            act(static_cast<QDialog &>(*dialog));
        }
    });
    timer.start(20);
    browser.action(command)->trigger();
}

TEST(Browser, PreviewsAllPagesAfterSomeWerePrinted)
{
    QTemporaryDir folder;
    // Two paragraphs that each end their page and the word "End" make three pages, which is the
    // count expected of the preview further down.
    platform::writeFile(folder.filePath("a.htm"), QByteArray("<p style='break-after: page'>Page</p>").repeated(2) + "End");
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    browser.show();
    browser.load(folder.filePath("a.htm"));
    ASSERT_TRUE(loaded.wait(20000));
    const QString file = folder.filePath("out.pdf");
    choose(browser, BrowserView::Print, [&](QDialog &dialog) {
        // The names "printRange" and "filename" belong to widgets inside Qt's print dialog.
        // findChild returns null for an unknown name, so these lines depend on how that dialog is
        // built.
        dialog.findChild<QRadioButton *>("printRange")->click(); // from 1 to 1
        dialog.findChild<QLineEdit *>("filename")->setText(file);
        dialog.accept();
    });
    // Printing goes on after the dialog is closed. The preview becomes available again when it is
    // done, and only then is the file expected to be complete.
    ASSERT_TRUE(QTest::qWaitFor([&] { return browser.action(BrowserView::Preview)->isEnabled(); }, 20000));
    EXPECT_TRUE(platform::readFile(file).contains("%%EOF"));
    choose(browser, BrowserView::Preview, [&](QDialog &dialog) {
        const auto *pages = dialog.findChild<QPrintPreviewWidget *>();
        // The range of one page chosen for the print must not carry over: the preview has to lay
        // out 3 pages and not 1.
        EXPECT_TRUE(QTest::qWaitFor([&] { return pages->pageCount() == 3; }, 20000));
        dialog.reject();
    });
}

TEST(Browser, ProposesAPdfFileAlsoInThePreview)
{
    QTemporaryDir folder;
    // The slash in the title can't be part of a file name. It must become an underscore, so that
    // "Tea/Cups" is proposed as Tea_Cups.pdf and not as a file in a folder named Tea.
    platform::writeFile(folder.filePath("a.htm"), "<title>Tea/Cups</title>");
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    browser.show();
    browser.load(folder.filePath("a.htm"));
    ASSERT_TRUE(loaded.wait(20000));
    QString proposed;
    choose(browser, BrowserView::Preview, [&](QDialog &preview) {
        const auto *pages = preview.findChild<QPrintPreviewWidget *>();
        EXPECT_TRUE(QTest::qWaitFor([&] { return pages->pageCount() == 1; }, 20000));
        for (QToolButton *button : preview.findChildren<QToolButton *>()) {
            if (button->text() != "Landscape")
                continue;
            // Queued before the first click, as that click may run an event loop while the pages
            // are laid out anew. The second click then arrives in the middle of this work, and the
            // preview must cope with it.
            QTimer::singleShot(0, button, [button] { QTest::mouseClick(button, Qt::LeftButton); }); // while it is at work on the first click
            button->click();
        }
        // Must be queued before "Print" is triggered below, which returns only when the file
        // dialog is closed. The proposal is read and the dialog rejected, so nothing is written to
        // the home folder.
        QTimer::singleShot(0, [&] {
            auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
            proposed = dialog->findChild<QLineEdit *>("filename")->text();
            dialog->reject();
        });
        for (QAction *action : preview.findChildren<QAction *>()) {
            if (action->text() == "Print")
                action->trigger();
        }
        preview.reject();
    });
    EXPECT_EQ(proposed, QDir::home().filePath("Tea_Cups.pdf"));
}

TEST(Browser, PrintsToTheEndAlsoWhenThePageIsLeftOrTheWindowClosed)
{
    QTemporaryDir folder;
    platform::writeFile(folder.filePath("a.htm"), "<title>First</title>Page");
    platform::writeFile(folder.filePath("b.htm"), "<title>Second</title>" + QByteArray("<p style='break-after: page'>Page</p>").repeated(2));
    auto browser = std::make_unique<BrowserView>();
    QSignalSpy loaded(browser.get(), &BrowserView::loaded);
    browser->show();
    browser->load(folder.filePath("a.htm"));
    ASSERT_TRUE(loaded.wait(60000));
    // Refers to the variable and not to the view, so after the view is replaced below the same
    // lambda prints from the new one.
    const auto print = [&](const QString &file) {
        choose(*browser, BrowserView::Print, [&](QDialog &dialog) {
            dialog.findChild<QLineEdit *>("filename")->setText(file);
            dialog.accept();
        });
    };
    // A PDF ends with the marker %%EOF, so a file that exists but is still being written doesn't
    // count as whole.
    const auto isWhole = [](const QString &file) { return QFile::exists(file) && platform::readFile(file).contains("%%EOF"); };
    const QString first = folder.filePath("a.pdf"), second = folder.filePath("b.pdf"), third = folder.filePath("c.pdf");
    print(first);
    // Stop, Reload and the load of another page would each disturb a print that still needs the
    // page. Once the second page can be printed, the first file must already be whole.
    for (const auto command : {BrowserView::Stop, BrowserView::Reload})
        browser->action(command)->trigger();
    browser->load(folder.filePath("b.htm"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return browser->title() == "Second" && browser->action(BrowserView::Print)->isEnabled(); }, 60000));
    EXPECT_TRUE(isWhole(first));
    print(second);
    // The new view is built first, and the assignment then destroys the old one with its print
    // unfinished. The file must still be completed, as the final check demands.
    browser = std::make_unique<BrowserView>(); // while the page still prepares it
    // The earlier spy watched the view that is now gone, so the new view needs its own.
    QSignalSpy again(browser.get(), &BrowserView::loaded);
    browser->show();
    browser->load(folder.filePath("b.htm"));
    ASSERT_TRUE(again.wait(60000));
    print(third);
    // This time no other view takes over, so the third print has to finish without any BrowserView
    // around.
    browser.reset();
    EXPECT_TRUE(QTest::qWaitFor([&] { return isWhole(second) && isWhole(third); }, 60000));
}

TEST(Browser, PrintsNoPageWhoseProcessHasEnded)
{
    QStringList told;
    // Collects the texts of log messages. The test uses the first one as the sign that the view
    // has noticed the end of the page's process.
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    const QTemporaryDir folder;
    const QString page = folder.filePath("a.htm"), paper = folder.filePath("a.pdf");
    platform::writeFile(page, "<title>Page</title>");
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    browser.show();
    browser.load(page);
    ASSERT_TRUE(loaded.wait(20000));
    choose(browser, BrowserView::Print, [&](QDialog &dialog) {
        // This special address of Chromium ends the process that renders the page. It is loaded
        // while the print dialog is open, so by the time the dialog is accepted there is no page
        // left to print.
        browser.load("chrome://kill");
        EXPECT_TRUE(QTest::qWaitFor([&] { return !told.isEmpty(); }, 20000));
        dialog.findChild<QLineEdit *>("filename")->setText(paper);
        dialog.accept();
    });
    // Nothing can be printed after the process has ended, but the view itself must remain usable:
    // loading the page again brings the command back.
    EXPECT_FALSE(browser.action(BrowserView::Print)->isEnabled());
    browser.load(page);
    ASSERT_TRUE(loaded.wait(20000));
    EXPECT_TRUE(browser.action(BrowserView::Print)->isEnabled());
}

// A page that isn't drawn yet takes no clicks.
void clickUntil(const BrowserView &browser, const std::function<bool()> &hasWorked)
{
    // Tests the condition before each click, so nothing is clicked once it holds. Up to 20 clicks
    // are made, each with a second to take effect. It returns quietly if none worked, so the
    // caller has to check. A slow page may get a second click, which is why some test pages drop
    // their handler at the first.
    for (int i = 0; i < 20 && !hasWorked(); ++i) {
        QTest::mouseClick(browser.focusProxy()->focusProxy(), Qt::LeftButton, {}, {50, 50});
        (void)QTest::qWaitFor(hasWorked, 1000);
    }
}

TEST(Browser, OpensThePopUpsThatTheUserAsksFor)
{
    WebServer server;
    // The page opens /advert by itself and /login on a click. The first must be blocked, hence no
    // dialog after loading. The login page posts its cookies to its opener, so the title "in
    // visit=1" proves both that the two pages are linked and that they share cookies.
    server.set("/", {.lines = {"Content-Type: text/html", "Set-Cookie: visit=1"},
                     .body = "<script>const pop = path => open(path, '', 'width=400,height=300'); pop('/advert');"
                             "onclick = () => { onclick = null; pop('/login') };"
                             "onmessage = event => { document.title = event.data; window.login = event.source; }</script>"});
    server.set("/login", {.lines = {"Content-Type: text/html"}, .body = "<script>opener.postMessage('in ' + document.cookie)</script>"});
    BrowserView browser;
    browser.keepToWeb();
    ASSERT_TRUE(isShown(browser, server.url()));
    const auto popUp = [&] { return browser.findChild<QDialog *>(); };
    EXPECT_FALSE(popUp());
    clickUntil(browser, [&] { return popUp() != nullptr; });
    ASSERT_TRUE(QTest::qWaitFor([&] { return browser.title() == "in visit=1"; }, 20000));
    EXPECT_EQ(browser.address(), server.url());
    // The window must show the address it stands on, as the user is to log in there and needs to
    // see whose page it is.
    EXPECT_TRUE(QTest::qWaitFor([&] { return popUp()->findChild<QLineEdit *>()->text() == server.url("/login"); }, 20000));
    // The second dialog is a child of the pop-up, so deleting the pop-up would delete it too. Both
    // are held by QPointer, which turns null when its object is gone, so the checks below never
    // touch a deleted dialog.
    const QPointer pop = popUp(), over = new QDialog(pop); // as a question of a tool that works meanwhile
    over->show();
    browser.runScript("login.close()");
    EXPECT_TRUE(QTest::qWaitFor([&] { return !pop || pop->isHidden(); }, 20000));
    QTest::qWait(100);
    // The page has closed its window, but the dialog above it must stay open and visible. Only
    // after that dialog is deleted may the pop-up go as well.
    EXPECT_TRUE(over && over->isVisible());
    delete over;
    EXPECT_TRUE(QTest::qWaitFor([&] { return !pop; }, 20000));
}

// For what waits that long.
void letFiveMinutesPass()
{
    // Sends the timer event by hand to timers with an interval of exactly 300,000 ms, which is 5 *
    // 60 * 1000. Only objects directly below the event dispatcher are reached. If the browser's
    // waiting time is changed, this does nothing, and the tests that rely on it no longer cover
    // the late case.
    const auto *timers = QAbstractEventDispatcher::instance();
    for (QObject *timer : timers->children()) {
        for (const auto &each : timers->registeredTimers(timer)) {
            QTimerEvent due(each.timerId);
            if (each.interval == 300'000)
                QCoreApplication::sendEvent(timer, &due);
        }
    }
}

TEST(Browser, PrintsWhenAPageAsksForIt)
{
    WebServer server;
    // Prints once when loaded and then asks again every 200 ms, so this page can supply the second
    // print that the test wants of it.
    server.set("/invoice", {.lines = {"Content-Type: text/html"}, .body = "<body onload='print(); setInterval(print, 200)'>Invoice"});
    // Three ways to ask: the page itself, a window with a page of its own, and a window that is
    // written, printed and closed at once. In the last case the window is closed by its script
    // while the print may still need it.
    for (const QByteArray script : {"print()", "window.open('/invoice')", "w = window.open(''); w.document.write('Invoice'); w.document.close(); w.print(); w.close()"}) {
        server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<body onclick=\"this.onclick = null; " + script + "\"><div style='height: 90vh'>Print"});
        const QTemporaryDir folder;
        BrowserView browser;
        int asked = 0;
        QTimer user;
        user.callOnTimeout([&] {
            if (auto *dialog = qobject_cast<QPrintDialog *>(QApplication::activeModalWidget())) {
                // Each dialog gets the next number, so the files are 1.pdf, 2.pdf and so on, and
                // no print overwrites an earlier one.
                dialog->findChild<QLineEdit *>("filename")->setText(folder.filePath("%1.pdf").arg(++asked));
                dialog->accept();
            }
        });
        user.start(50);
        ASSERT_TRUE(isShown(browser, server.url()));
        clickUntil(browser, [&] { return asked; });
        // Only the script that opens /invoice ends in this way, and only that page keeps asking.
        // For it the test wants 2 files, for the others 1.
        const int wanted = script.endsWith("/invoice')") ? 2 : 1;
        EXPECT_TRUE(QTest::qWaitFor([&] { return asked >= wanted; }, 60000));
        const auto isWhole = [&](int paper) {
            const QString file = folder.filePath(QString("%1.pdf").arg(paper));
            return QFile::exists(file) && platform::readFile(file).contains("%%EOF");
        };
        if (wanted == 2) // else both would be printed at once
            EXPECT_TRUE(QTest::qWaitFor([&] { return isWhole(1); }, 60000));
        letFiveMinutesPass(); // the first printer is gone
        // Closing must not cut off the print: the file still has to become whole, and the windows
        // have to be gone after it.
        for (QDialog *window : browser.findChildren<QDialog *>())
            window->close(); // the user does, while it is being printed
        EXPECT_TRUE(QTest::qWaitFor([&] { return isWhole(wanted); }, 60000)) << script.toStdString();
        EXPECT_TRUE(QTest::qWaitFor([&] { return !browser.findChild<QDialog *>(); }, 60000)) << script.toStdString();
    }
}

TEST(Browser, KeepsWhatIsTypedWhenThePageOpensAnother)
{
    // Four ways to open a page beside the form: a link with a target, a script, and two windows
    // that first show their own text and move to /terms half a second later. In none of them may
    // the new page replace the form and what is typed there.
    for (const QByteArray link : {"<a href=/terms target=_blank>", "<a onclick=\"window.open('/terms')\">",
                                  "<a onclick=\"let w = window.open('/wait'); w.document.write('<title>Wait</title>Wait'); setTimeout(() => { w.location = '/terms' }, 500)\">",
                                  "<a onclick=\"let w = window.open(''); w.document.write('<title>Wait</title>Wait'); setTimeout(() => { w.location = '/terms' }, 500)\">"}) {
        WebServer server;
        server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<title>Form</title>" + link + "<div style='height: 90vh'>Terms</div></a><input value=typed>"});
        // The input handler copies the field's value into the title. A title of "tea.test"
        // therefore proves that the field was filled and that the page was told of it by an input
        // event.
        server.set("/terms", {.lines = {"Content-Type: text/html"}, .body = "<title>Terms</title><input name=site oninput='document.title = value'>"});
        BrowserView browser;
        browser.keepToWeb();
        // Returns a value for the field named "site" and nothing for others, so the form's own
        // nameless input keeps its text.
        browser.watchForms([](const BrowserView::FormField &field) { return field.name == "site" ? std::optional<QString>("tea.test") : std::nullopt; });
        ASSERT_TRUE(isShown(browser, server.url()));
        const auto title = [&] { return browser.findChild<QDialog *>() ? browser.findChild<QDialog *>()->windowTitle() : QString(); };
        clickUntil(browser, [&] { return browser.findChild<QDialog *>() != nullptr; });
        EXPECT_TRUE(QTest::qWaitFor([&] { return title() == "tea.test"; }, 20000)) << title() << ": its fields are filled as well";
        EXPECT_EQ(browser.title(), "Form") << link.toStdString();
    }
}

TEST(Browser, APageThatIsJustLookedAtMayWriteIntoAWindow)
{
    WebServer server;
    // The window has no address of its own, just what its opener writes into it. It must appear
    // with the title "Wait", while the page that opened it keeps "Shop".
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<title>Shop</title><div style='height: 90vh' onclick=\"window.open('').document.write('<title>Wait</title>Wait')\">"});
    BrowserView browser;
    browser.mayFollow = [](const QString &) { return true; };
    ASSERT_TRUE(isShown(browser, server.url()));
    clickUntil(browser, [&] { return browser.findChild<QDialog *>(); });
    EXPECT_TRUE(QTest::qWaitFor([&] { return browser.findChild<QDialog *>() && browser.findChild<QDialog *>()->windowTitle() == "Wait"; }, 20000));
    EXPECT_EQ(browser.title(), "Shop");
}

TEST(Browser, ShowsWhatAPageWritesIntoAWindow)
{
    // A form without an action reports the address of its document, and a written document takes
    // over that of its opener. The title should thus be "visit=1" followed by the server's
    // address, which shows that cookies and address are those of the opening page.
    const QByteArray form = "<form></form><script>setInterval(() => { document.title = document.cookie + document.forms[0].action }, 100)<\\/script>";
    // The delays in milliseconds place the writing at different moments: within the click itself,
    // or soon or long after the window was opened. Whatever stage the window has reached by then,
    // it must not lose the text.
    for (const auto &[delay, written] : {std::pair(0, form), {5, "<title>Late</title>"}, {30, "<title>Late</title>"}, {300, "<title>Late</title>"}}) {
        WebServer server;
        // The text goes into a JavaScript string in single quotes inside an attribute in double
        // quotes. It must therefore hold neither kind of quote, or the handler would break off.
        server.set("/", {.lines = {"Content-Type: text/html", "Set-Cookie: visit=1"},
                         .body = "<div style='height: 90vh' onclick=\"const w = window.open(''), write = () => w.document.write('" + written + "');"
                                 + (delay ? "setTimeout(write, " + QByteArray::number(delay) + ")" : "write()") + "\">"});
        BrowserView browser;
        ASSERT_TRUE(isShown(browser, server.url()));
        clickUntil(browser, [&] { return browser.findChild<QDialog *>(); });
        const QDialog *window = browser.findChild<QDialog *>();
        const QString title = delay ? "Late" : "visit=1" + server.url();
        EXPECT_TRUE(QTest::qWaitFor([&] { return window->isVisible() && window->windowTitle() == title; }, 20000)) << delay << window->windowTitle();
    }
}

TEST(Browser, AWindowMayCloseBeforeItsDownloadComes)
{
    WebServer server;
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<body onclick=\"window.open('/report')\"><div style='height: 90vh'>Report"});
    // The window starts a download and closes itself after 100 ms, while the file is held back for
    // 400 ms. The question where to save it thus comes when the window that asked for the file has
    // already closed itself.
    server.set("/report", {.lines = {"Content-Type: text/html"}, .body = "<a download href=/a.csv>Save</a><script>document.links[0].click(); setTimeout(close, 100)</script>"});
    server.set("/a.csv", {.body = "Clicks", .delay = std::chrono::milliseconds(400)});
    bool isAsked = false;
    QTimer user;
    user.callOnTimeout([&] {
        if (const auto dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget())) {
            isAsked = true;
            dialog->reject();
        }
    });
    user.start(50);
    BrowserView browser;
    browser.saveDownloads();
    ASSERT_TRUE(isShown(browser, server.url()));
    clickUntil(browser, [&] { return isAsked; });
    EXPECT_TRUE(isAsked);
}

TEST(Browser, AsksBeforeWhatIsTypedOnAPageGoesWithItsWindow)
{
    WebServer server;
    // A click opens a page made of the title "More" and a copy of this very script element, so the
    // new window has the same handlers: it asks before it is left, and it changes its title at the
    // first key.
    server.set("/", {.lines = {"Content-Type: text/html"},
                     .body = "<title>Ad</title><script>onbeforeunload = () => 'typed'; onkeydown = () => document.title = 'Typed'; onclick = () => "
                             "open(URL.createObjectURL(new Blob([`<title>More</title>${document.scripts[0].outerHTML}`], {type: 'text/html'})))</script>"});
    BrowserView browser;
    browser.keepToWeb();
    ASSERT_TRUE(isShown(browser, server.url()));
    EXPECT_TRUE(browser.mayGo()) << "nobody has touched it";

    clickUntil(browser, [&] { return browser.findChild<QDialog *>(); });
    const QPointer pop = browser.findChild<QDialog *>();
    ASSERT_TRUE(QTest::qWaitFor([&] { return pop->windowTitle() == "More"; }, 20000));
    // The answer has to be prepared before the call that asks, since that call returns only when
    // the question is answered. The click above counts as touching the page, so mayGo now asks,
    // and No must keep the page.
    answer("Confirmation", QDialogButtonBox::No);
    EXPECT_FALSE(browser.mayGo());
    // Given a callback that returns false, mayGo agrees although no answer has been prepared for a
    // question.
    EXPECT_TRUE(browser.mayGo([] { return false; }));

    // The key is typed again until the page reacts, as the window may not take keys yet. From then
    // on the window holds something that the user has entered.
    ASSERT_TRUE(QTest::qWaitFor([&] {
        QTest::keyClick(pop->childAt(pop->rect().center()), Qt::Key_A);
        return pop->windowTitle() == "Typed";
    }, 20000));
    answer("Confirmation", QDialogButtonBox::No);
    pop->close();
    // After No the window must be both alive and visible; a window that was merely hidden would
    // also have lost the text for the user.
    ASSERT_TRUE(pop && pop->isVisible());
    answer("Confirmation", QDialogButtonBox::Yes);
    pop->close();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !pop; }, 20000));

    clickUntil(browser, [&] { return browser.findChild<QDialog *>(); });
    // One Yes is prepared, for the page and its window together. After that consent the window has
    // to disappear as well.
    answer("Confirmation", QDialogButtonBox::Yes);
    EXPECT_TRUE(browser.mayGo());
    EXPECT_TRUE(QTest::qWaitFor([&] { return !browser.findChild<QDialog *>(); }, 5000)) << "it would ask again";
}

TEST(Browser, LeavesNoEmptyWindowForAMailAddress)
{
    WebServer server;
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<a href='mailto:ann@tea.test' target=_blank onclick='document.title = 1'><div style='height: 90vh'>Write to us</div></a>"});
    BrowserView browser;
    browser.keepToWeb();
    ASSERT_TRUE(isShown(browser, server.url()));
    clickUntil(browser, [&] { return browser.title() == "1"; });
    // Gives a window time to open. Without this pause, the check below could succeed at once,
    // before a window had even appeared.
    QTest::qWait(500);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !browser.findChild<QDialog *>(); }, 5000));
}

TEST(Browser, ShowsNoOtherPageInPlaceOfADownload)
{
    WebServer server;
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<title>Our shop</title>"});
    server.set("/prices", {.status = 302, .lines = {"Location: /prices.pdf"}});
    server.set("/prices.pdf", {.lines = {"Content-Type: application/pdf"}, .body = "%PDF-1.4"});
    BrowserView browser;
    browser.makePreview();
    browser.show();
    // The address /prices redirects to a PDF, and the message must name the file at the end of the
    // redirect. Loading the shop again afterwards shows that the refused download leaves the view
    // in working order.
    for (const auto &[path, title] : {std::pair("/", "Our shop"), {"/prices", "prices.pdf is no web page"}, {"/", "Our shop"}}) {
        browser.load(server.url(path));
        // The structured binding is copied into a capture of its own, because compilers have
        // differed in whether a lambda may capture such a name directly.
        EXPECT_TRUE(QTest::qWaitFor([&, title = title] { return browser.title().contains(title); }, 20000)) << path << browser.title();
    }
}

TEST(Browser, SavesDownloadsWhereTheUserWantsThem)
{
    WebServer server;
    server.set("/", {.lines = {"Content-Type: text/html"}, .body = "<title>Reports</title>"});
    // The server proposes a name that climbs two folders up and starts with a dot. The proposal
    // expected below is "_report.csv" in the download folder: the path is dropped and the dot
    // replaced, so the file is neither misplaced nor hidden.
    server.set("/report.csv", {.lines = {"Content-Disposition: attachment; filename=\"../../.report.csv\""}, .body = "Clicks,Cost\n7,4.20\n"});
    // Ends after 300,000 of 500,000 bytes. In pieces of 10,000 with 20 ms between them this takes
    // about 30 * 20 = 600 ms, time in which the dialogs can be answered while the download is
    // under way.
    server.set("/broken.csv", {.lines = {"Content-Disposition: attachment"}, .body = QByteArray(500'000, 'x'), .breakAfter = 300'000,
                               .pause = std::chrono::milliseconds(20), .piece = 10'000});
    const QTemporaryDir folder;
    const QString file = folder.filePath("clicks of May.csv");
    QStringList proposed, told;
    QTimer user;
    user.callOnTimeout([&] {
        if (const auto dialog = qobject_cast<QFileDialog *>(QApplication::activeModalWidget())) {
            proposed += dialog->selectedFiles().value(0);
            dialog->findChild<QLineEdit *>()->setText(file);
            // Called directly, accept() would not return while the question about overwriting is
            // open, and this callback would be stuck in it. Queued, it lets the callback return,
            // so that a later tick can find the question and press Yes.
            QMetaObject::invokeMethod(dialog, "accept", Qt::QueuedConnection); // it may ask whether to overwrite
        } else if (const auto question = qobject_cast<QMessageBox *>(QApplication::activeModalWidget())) {
            question->button(QMessageBox::Yes)->click();
        }
    });
    user.start(50);
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    BrowserView browser, other;
    browser.saveDownloads();
    // Only one of the views has been told to save downloads. The other goes first and must not
    // ask, so a single proposal is expected in the end. Both have to stay on "Reports", although
    // loaded is also emitted for the address that turns out to be a file.
    for (BrowserView *each : {&other, &browser}) {
        QSignalSpy loaded(each, &BrowserView::loaded);
        each->show();
        each->load(server.url());
        ASSERT_TRUE(loaded.wait(20000));
        each->load(server.url("/report.csv"));
        ASSERT_TRUE(loaded.wait(20000));
        EXPECT_EQ(each->title(), "Reports");
    }
    ASSERT_TRUE(QTest::qWaitFor([&] { return told.size() == 1; }, 20000));
    const QDir downloads(QStandardPaths::writableLocation(QStandardPaths::DownloadLocation));
    EXPECT_EQ(proposed, QStringList((downloads.exists() ? downloads : QDir::home()).filePath("_report.csv"))) << "not where the server wants it";
    EXPECT_EQ(platform::readFile(file), "Clicks,Cost\n7,4.20\n");

    browser.runScript("navigator.permissions.query({name: 'clipboard-write'}).then(answer => { document.title = answer.state })");
    EXPECT_TRUE(QTest::qWaitFor([&] { return browser.title() == "granted"; }, 20000)) << "for buttons 'Copy'";

    browser.load(server.url("/broken.csv"));
    // The first message was about the saved report; the second must tell of the failure.
    ASSERT_TRUE(QTest::qWaitFor([&] { return told.size() == 2; }, 20000));
    EXPECT_THAT(told[1].toStdString(), testing::HasSubstr("could not be saved"));
    QTest::qWait(500);
    // Two proposals for two downloads: the failed one was not offered again. The file chosen for
    // both still has the first report in it, so an incomplete download must not touch the existing
    // file.
    EXPECT_EQ(proposed.size(), 2);
    EXPECT_EQ(platform::readFile(file), "Clicks,Cost\n7,4.20\n");
}

TEST(Browser, ShowsKeptPagesWithoutTheirScripts)
{
    WebServer server;
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    // Several things here could change the page: a title for browsers without scripts that stands
    // first, a refresh to /elsewhere, a load handler and a script. The long comment at the end
    // makes the page about 3 MB, which must be shown as well.
    browser.showPage("<noscript><title>No scripts</title></noscript><title>Kept</title><meta http-equiv=refresh content='0;url=/elsewhere'>"
                     "<body onload='document.title = 1'><script>document.title = 2</script><img src=tea.png><!--" + QString(3'000'000, 'x'),
                     server.url("/search"));
    ASSERT_TRUE(loaded.wait(20000));
    loaded.wait(300); // time to go elsewhere
    EXPECT_EQ(browser.title(), "Kept");
    const auto requests = server.requests();
    // The single request is for the picture: tea.png beside /search is /tea.png. This shows that
    // relative addresses are resolved against the given one, and that neither that page nor
    // /elsewhere is fetched.
    ASSERT_EQ(requests.size(), 1);
    EXPECT_EQ(requests[0].path, "/tea.png");
}

TEST(Browser, KeepsAPageWhoseLinksOpenElsewhere)
{
    BrowserView browser;
    QString opened;
    // Stores the address and returns false, so the caller may open the link elsewhere while the
    // view stays where it is. The link has a target of its own, and that way must be asked about
    // too.
    browser.mayFollow = [&](const QString &address) { return opened = address, false; };
    browser.resize(400, 300);
    browser.show();
    browser.showPage("<title>Kept</title><a href=https://tea.test/ target=_blank><div style='height: 90vh'>Tea</div></a>", "http://search.test/");
    ASSERT_TRUE(QTest::qWaitFor([&] { return browser.title() == "Kept"; }, 20000));
    clickUntil(browser, [&] { return !opened.isEmpty(); });
    EXPECT_EQ(opened, "https://tea.test/");
    QTest::qWait(300);
    EXPECT_EQ(browser.title(), "Kept");
}

TEST(Browser, FollowsTheProxyOfTheSettings)
{
    WebServer proxy;
    proxy.serve("http://shop.test/", [](const WebRequest &request) -> WebAnswer {
        const QByteArray login = request.value("Proxy-Authorization");
        if (login != "Basic YW5uYTp0ZWE=")
            return {.status = 407, .lines = {"Proxy-Authenticate: Basic realm=\"Office\""}, .body = "Who are you?"};
        return {.lines = {"Content-Type: text/html"}, .body = "<title>Tea shop</title>"};
    });
    // Both values are written before the change is posted, so that whoever reacts to the message
    // finds mode and address matching. The test leaves the mode at Direct when it ends.
    const auto choose = [](int mode, const QString &address) {
        platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "Proxy_Mode", mode);
        platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "HTTP_Proxy", address);
        core::EventManager()->Channel("hubcfg::changes")->Post({}, Hubcfg::GeneralChange);
    };
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    // The browser is started before the settings change, so they have to reach one that is already
    // running.
    browser.load("about:blank");
    ASSERT_TRUE(loaded.wait(20000));

    // An address with a blank in it is unusable. The load must still end with a loaded signal and
    // must not show the shop.
    choose(platform::Connection::Manual, "proxy .test:8080"); // mistyped
    browser.load("http://shop.test/");
    ASSERT_TRUE(loaded.wait(20000));
    EXPECT_NE(browser.title(), "Tea shop");

    choose(platform::Connection::Manual, "anna:tea@" + proxy.address());
    browser.load("http://shop.test/");
    ASSERT_TRUE(loaded.wait(20000));
    EXPECT_EQ(browser.title(), "Tea shop");

    choose(platform::Connection::Direct, {});
    // Earlier requests are forgotten, so what the proxy has received below came after the switch
    // to a direct connection. The shop exists only behind the proxy, so this load fails, but it
    // has to end all the same.
    proxy.forgetRequests();
    browser.load("http://shop.test/");
    ASSERT_TRUE(loaded.wait(20000));
    for (const WebRequest &request : proxy.requests())
        EXPECT_THAT(request.path.toStdString(), testing::HasSubstr("favicon")) << "the first page's picture may be late, but nothing else";
}

TEST(Browser, TriesOnlyTheKnownLogInAndOnce)
{
    // The last number is how many requests may carry a login that the server rejects, over both
    // loads of a case. For "old" it is 1: the first load tries it, and the second must not try it
    // again.
    const struct { const char *what, *password, *title; int refused; } cases[] = {
        {"none is known", nullptr, "Members only", 0},
        {"refused", "old", "Members only", 1},
        {"accepted", "new", "Our teas", 0},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        WebServer server;
        const QByteArray accepted = "Basic " + QByteArray("ann:new").toBase64();
        server.serve("/members", [&](const WebRequest &request) {
            if (request.value("Authorization") == accepted)
                return WebAnswer{.lines = {"Content-Type: text/html"}, .body = "<title>Our teas</title>"};
            return WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Club\"", "Content-Type: text/html"},
                             .body = "<title>Members only</title>"};
        });
        // The saved server is the address without its last character, the closing slash. The realm
        // must match the one in the server's challenge for the login to belong to it.
        const platform::SavedLogin login{.server = server.url().chopped(1), .realm = "Club", .user = "ann", .password = c.password};
        if (c.password)
            platform::saveLogin(login);
        BrowserView browser;
        QSignalSpy loaded(&browser, &BrowserView::loaded);
        for (int i = 0; i < 2; ++i) {
            browser.load(server.url("/members"));
            ASSERT_TRUE(loaded.wait(20000));
            EXPECT_EQ(browser.title(), c.title);
        }
        platform::removeLogin(login);
        // Counts the requests whose Authorization is neither empty nor the accepted one, that is,
        // those sent with a wrong login.
        EXPECT_EQ(std::ranges::count_if(server.requests(), [&](const WebRequest &request) {
            return !QList<QByteArray>{"", accepted}.contains(request.value("Authorization"));
        }), c.refused);
    }
}

TEST(Browser, GivesNoLogInToWhatAStrangersPageHolds)
{
    WebServer shop, stranger;
    const auto guarded = [](const WebRequest &request) {
        return request.value("Authorization").isEmpty() ? WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}} : WebAnswer{};
    };
    for (const char *path : {"/orders", "/delete", "/delete.png"})
        shop.serve(path, guarded);
    // The page embeds two addresses of the shop, a frame and a picture. Both answer 401, so the
    // browser is asked for a login while a stranger's page is the one on show.
    stranger.set("/", {.lines = {"Content-Type: text/html"}, .body = "<title>Prize</title><iframe src='" + shop.url("/delete").toUtf8() + "'></iframe><img src='"
                                                                         + shop.url("/delete.png").toUtf8() + "'>"});
    const platform::SavedLogin login{.server = shop.url().chopped(1), .realm = "Staff", .user = "ann", .password = "tea"};
    platform::saveLogin(login);
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    browser.load(stranger.url().replace("127.0.0.1", "localhost"));
    ASSERT_TRUE(loaded.wait(20000));
    EXPECT_EQ(browser.title(), "Prize");
    // Without any request to the shop, the loop below would check nothing and pass.
    EXPECT_FALSE(shop.requests().empty());
    for (const WebRequest &request : shop.requests())
        EXPECT_EQ(request.value("Authorization"), "") << request.path.toStdString();
    // The counterpart: opened directly, the shop gets the saved login. This shows that the login
    // was usable all along and was held back above on purpose.
    browser.load(shop.url("/orders"));
    ASSERT_TRUE(loaded.wait(20000));
    EXPECT_NE(shop.requests().back().value("Authorization"), "");
    platform::removeLogin(login);
}

TEST(Browser, GivesNoLogInToAWindowThatAStrangersPageOpens)
{
    WebServer shop, stranger;
    shop.serve("/delete", [](const WebRequest &request) {
        return request.value("Authorization").isEmpty() ? WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}} : WebAnswer{};
    });
    for (WebServer *server : {&shop, &stranger})
        server->set("/", {.lines = {"Content-Type: text/html"},
                          .body = "<a target=_blank href='" + shop.url("/delete").toUtf8() + "'><div style='height: 90vh'>Your prize</div></a>"});
    const platform::SavedLogin login{.server = shop.url().chopped(1), .realm = "Staff", .user = "ann", .password = "tea"};
    platform::saveLogin(login);
    const auto sent = [&] { return std::ranges::count_if(shop.requests(), [](const WebRequest &request) { return !request.value("Authorization").isEmpty(); }); };
    const QString strange = stranger.url().replace("127.0.0.1", "localhost");
    // In these two cases the main page is the shop's own, but the click lands in a frame that
    // holds the stranger's page. What counts must be who opens the window, not the address of the
    // page around it.
    shop.set("/ad", {.lines = {"Content-Type: text/html"}, .body = "<iframe width=400 height=300 src='" + strange.toUtf8() + "'>"}); // beside its own
    shop.set("/sandbox", {.lines = {"Content-Type: text/html"}, .body = "<iframe sandbox=allow-popups width=400 height=300 src='" + strange.toUtf8() + "'>"});
    // The shop's own page must come last. Requests with a login are counted over all cases, so
    // after the one case in which the login is due, a further case could no longer expect none.
    const struct { QString opener; bool isPreview; } cases[] = {{strange, false}, {strange, true}, {shop.url("/ad"), false}, {shop.url("/sandbox"), false}, {shop.url(), false}};
    for (const auto &[opener, isPreview] : cases) {
        BrowserView browser;
        if (isPreview)
            browser.makePreview();
        ASSERT_TRUE(isShown(browser, opener));
        const auto asked = [&] { return std::ranges::count(shop.requests(), "/delete", &WebRequest::path); };
        // The count is taken when the lambda is created, before the first click, so requests of
        // earlier cases don't end the clicking.
        clickUntil(browser, [&, before = asked()] { return asked() > before; });
        const bool isOwn = opener == shop.url();
        // A login that is due gets 20 seconds to arrive. For the other cases the wait should run
        // out, so half a second is spent on each.
        EXPECT_EQ(QTest::qWaitFor([&] { return sent() > 0; }, isOwn ? 20000 : 500), isOwn) << isPreview;
    }
    platform::removeLogin(login);
}

TEST(Browser, KeepsAnAdvertisementOutOfThePageAroundIt)
{
    WebServer shop, stranger;
    shop.set("/", {.lines = {"Content-Type: text/html"}, .body = "<iframe width=400 height=300 src='" + stranger.url().replace("127.0.0.1", "localhost").toUtf8() + "'>"});
    // The advertisement writes a script into an empty window. That script asks for /delete at its
    // own origin, which must be that of the advertisement and not that of the shop whose page
    // surrounds it.
    stranger.set("/", {.lines = {"Content-Type: text/html"},
                       .body = "<body onclick=\"window.open('').document.write('<script>fetch(origin + `/delete`)</script>')\"><div style='height: 90vh'>"});
    BrowserView browser;
    ASSERT_TRUE(isShown(browser, shop.url()));
    const auto asked = [](const WebServer &server) { return std::ranges::count(server.requests(), "/delete", &WebRequest::path); };
    clickUntil(browser, [&] { return asked(stranger) + asked(shop) > 1; }); // it is written, and then loaded
    EXPECT_EQ(asked(shop), 0);
}

TEST(Browser, LeavesItToOthersHowTheySendALogIn)
{
    WebServer server;
    // Asks for a digest, in which the password itself is not sent. The server accepts any header
    // of that kind, as the test is about the method the browser picks and not about the digest's
    // value.
    server.serve("/members", [](const WebRequest &request) {
        if (request.value("Authorization").startsWith("Digest "))
            return WebAnswer{.lines = {"Content-Type: text/html"}, .body = "<title>Our teas</title>"};
        return WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Digest realm=\"Club\", nonce=\"1\""}};
    });
    const platform::SavedLogin login{.server = server.url().chopped(1), .realm = "Club", .user = "ann", .password = "secret"};
    platform::saveLogin(login);
    BrowserView browser;
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    browser.load(server.url("/members"));
    ASSERT_TRUE(loaded.wait(20000));
    EXPECT_EQ(browser.title(), "Our teas");
    // The program's own fetch must manage the same login without the browser, and the loop below
    // covers its requests too.
    EXPECT_EQ(platform::fetch({.url = server.url("/members")}).status, 200);
    platform::removeLogin(login);
    for (const WebRequest &request : server.requests())
        EXPECT_FALSE(request.value("Authorization").startsWith("Basic ")) << "in the clear";
}

TEST(Browser, CatchesAFormInAFrame)
{
    WebServer server, stranger;
    // A stranger's frame submits its form every 10 ms. These submissions must not be caught in
    // place of the login form, whose address and fields are compared below.
    stranger.set("/ad", {.body = "<html><form method=post action=/collect><input name=a></form><script>setInterval(() => document.forms[0].submit(), 10)</script>"});
    server.set("/", {.body = "<html><iframe src='about:blank'></iframe><iframe src='/login'></iframe><iframe src='" + stranger.url("/ad").toUtf8() + "'></iframe>"});
    server.set("/login", {.body = "<html><form method=post action=/enter><input name=user value=ann><input type=password name=word value=x>"
                                  "<input type=password name=pin value=7><input type=hidden name=md5password value=9></form>"});
    BrowserView browser;
    std::optional<BrowserView::Submission> caught;
    browser.catchForms([&](const BrowserView::Submission &form) { caught = form; });
    QSignalSpy loaded(&browser, &BrowserView::loaded);
    browser.load(server.url());
    ASSERT_TRUE(loaded.wait(20000));
    // The frame at index 1 is the login. Its pin field is turned into plain text first, as pages
    // do to show a password, and must still be listed among the password fields. The constant
    // stays defined for the script that is run later.
    browser.runScript("const form = frames[1].document.forms[0]; form.pin.type = 'text'; new frames[1].FormData(form); setTimeout(() => form.requestSubmit(), 300)");
    ASSERT_TRUE(QTest::qWaitFor([&] { return caught.has_value(); }, 20000));
    EXPECT_EQ(caught->address, server.url("/enter"));
    EXPECT_EQ(caught->body, "user=ann&word=x&pin=7&md5password=9");
    EXPECT_EQ(caught->passwordFields, (QStringList{"word", "pin", "md5password"})) << "also one that the page shows, and its hash";
    caught.reset();
    // The form's action is now a script, which sets the real address and calls submit(). That
    // method fires no submit event, so catching the form must not depend on the event alone.
    browser.runScript("frames[1].send = () => (form.action = '/enter', form.submit()); form.action = 'javascript:send()'; form.requestSubmit()");
    EXPECT_TRUE(QTest::qWaitFor([&] { return caught.has_value(); }, 20000)) << "also where a script sends it on";
    // A caught form is handed to the callback instead of being sent, so the server must not have
    // seen /enter.
    for (const WebRequest &request : server.requests())
        EXPECT_NE(request.path, "/enter");
}

} // namespace
