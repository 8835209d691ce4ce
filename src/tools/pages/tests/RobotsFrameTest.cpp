// The robots.txt editor, used as a person does.
#include "Pagelists/PageList.h"
#include "SilentShare.h"
#include "WebServer.h"
#include "core/Coreinst.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqFileCtrls/ShellTree.h"
#include "zqRobots/RobotsText.h"
#include "zqRobots/uRobotsFrame.h"
#include "zqSitemaps/uSitemapsDatamodule.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqVaxoUtils/uStorage.h"
#include <QAbstractButton>
#include <QAction>
#include <QApplication>
#include <QCheckBox>
#include <QInputDialog>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QTabBar>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>

using namespace zqRobots;

namespace {

// Drives the frame through its controls, found by object name, with a temporary folder as the
// website. Rules are stored by SiteId and the file lies in the folder, so a test can call Init
// again to play a new start of the program. Questions open in modal loops, so their answers are
// prepared before the action that asks.
class RobotsEditor : public testing::Test
{
protected:
    RobotsEditor()
    {
        QDir(m_folder.path()).mkpath("admin/in");
        QDir(m_folder.path()).mkpath("shop");
        // Counts on across the tests of a run, so none begins with the rules that another one has
        // stored.
        static int site = 5000;
        m_frame.SiteId = ++site;
        TRoboDat data;
        data.Select(site);
        // Has to be saved before Init. Otherwise a folder without the file would bring the offer
        // to fetch it from the server, which only one test below wants.
        data.params.importUrl = "http://a.test/robots.txt"; // that one was offered
        data.Save();
        m_frame.SiteUrl = "http://a.test/";
        m_frame.Init();
    }
    void open()
    {
        control<QLineEdit>("edRoot").setText(m_folder.path());
        QTest::keyClick(&control<QLineEdit>("edRoot"), Qt::Key_Return);
    }
    template<class Control>
    Control &control(const char *name)
    {
        // Name and type must both fit a child of the frame, as the result is used without a look
        // at null.
        return *m_frame.findChild<Control *>(QString::fromLatin1(name));
    }
    void check(const QString &path, bool checked) { control<zqFileCtrls::TShellTree>("ShellTree").SetChecked(m_folder.filePath(path), checked); }
    QString text() { return control<QPlainTextEdit>("memRobotsTxt").toPlainText(); }
    // The next message box.
    void answer(QMessageBox::StandardButton button, const QString &expected)
    {
        // Looks every 20 ms, because the call that opens the box doesn't return before it is
        // closed. Two calls in a row answer two boxes one after the other.
        auto *look = new QTimer(&m_frame);
        QObject::connect(look, &QTimer::timeout, look, [=, this] {
            if (auto *box = qobject_cast<QMessageBox *>(QApplication::activeModalWidget())) {
                look->deleteLater();
                EXPECT_TRUE(box->text().startsWith(expected)) << box->text();
                m_answered = true;
                // Keeps which button Enter would press. Any default other than No is noted as Yes.
                m_onEnter = box->defaultButton() == box->button(QMessageBox::No) ? QMessageBox::No : QMessageBox::Yes;
                box->button(button)->click();
            }
        });
        // Reset here, so that m_answered speaks of the latest prepared answer only.
        m_answered = false;
        look->start(20);
    }

    QTemporaryDir m_folder;
    TFrameRobots m_frame{nullptr};
    bool m_answered = false;
    QMessageBox::StandardButton m_onEnter = QMessageBox::NoButton;
};

TEST_F(RobotsEditor, BeginsInTheFolderOfThePages)
{
    m_frame.SiteFolder = m_folder.path(); // chosen after the first look
    // Init ran in the constructor, when no folder was known, so the refresh has to pick it up.
    m_frame.RefreshShellTree();
    EXPECT_EQ(control<QLineEdit>("edRoot").text(), m_folder.path());
    check("shop", true);
    EXPECT_TRUE(text().contains("Disallow: /shop/"));
}

TEST_F(RobotsEditor, TellsWhereTheFileOfAProjectInAFolderIsRead)
{
    EXPECT_TRUE(control<QLabel>("lbPlace").isHidden());
    m_frame.SiteUrl = "http://a.test/shop/";
    m_frame.Init();
    EXPECT_FALSE(control<QLabel>("lbPlace").isHidden());
    // Spiders read robots.txt only at the root of a host, so the label names that place and not
    // the folder of the project.
    EXPECT_TRUE(control<QLabel>("lbPlace").text().contains("http://a.test/robots.txt"));
}

TEST_F(RobotsEditor, AsksBeforeItReplacesAFileThatTheUserDidNotImport)
{
    const QByteArray theirs = "User-agent: *\nDisallow: /secret/\n";
    platform::writeFile(m_folder.filePath("robots.txt"), theirs);
    answer(QMessageBox::No, "There is already a file");
    open();
    EXPECT_TRUE(m_answered);
    // Declining the import leaves the editor with rules that differ from the file, so there is
    // something to save.
    EXPECT_TRUE(control<QAbstractButton>("btnSave").isEnabled()) << "in place of theirs";
    check("shop", true);
    answer(QMessageBox::No, "robots.txt was changed by another program");
    control<QAbstractButton>("btnSave").click();
    EXPECT_TRUE(m_answered);
    EXPECT_EQ(m_onEnter, QMessageBox::No);
    // Saving asks a second time although the import was declined: No there only meant not to read
    // the file, not to overwrite it.
    EXPECT_EQ(platform::readFile(m_folder.filePath("robots.txt")), theirs);
    // Two boxes follow each other, first whether to save and then whether to upload. m_onEnter
    // afterwards belongs to the second.
    answer(QMessageBox::No, "The contents of 'Robots.txt' were changed.");
    answer(QMessageBox::No, "Are you sure you want to upload");
    control<QAbstractButton>("btnQuickUpload").click();
    EXPECT_EQ(m_onEnter, QMessageBox::No) << "another client's, perhaps";
    answer(QMessageBox::Yes, "robots.txt was changed by another program");
    control<QAbstractButton>("btnSave").click();
    check("admin", true);
    // After the first save the file is the editor's own. No answer is prepared here, so an
    // unexpected box would stay open and hold up the test.
    control<QAbstractButton>("btnSave").click(); // asks nothing
    EXPECT_FALSE(m_frame.Dirty());
}

TEST_F(RobotsEditor, SavesOnceInPlaceOfADeclinedFileThatSaysTheSame)
{
    open();
    control<QAbstractButton>("btnSave").click();
    // The new number has no stored rules, so its text is the default and equals the file that the
    // first project wrote.
    m_frame.SiteId += 1000; // another project for the same site
    m_frame.Init();
    answer(QMessageBox::No, "There is already a file");
    open();
    EXPECT_TRUE(m_answered);
    // Equal text doesn't make the file this project's own, so saving asks once more. After that
    // there is nothing left to save.
    answer(QMessageBox::Yes, "robots.txt was changed by another program");
    control<QAbstractButton>("btnSave").click();
    EXPECT_TRUE(m_answered);
    EXPECT_FALSE(control<QAbstractButton>("btnSave").isEnabled());
}

TEST_F(RobotsEditor, OpensThoughTheSitesShareIsAway)
{
    // Stands for a network folder whose server is gone. Reading from it must end in a log line, an
    // empty home folder or an exception, not in an endless wait.
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    control<QLineEdit>("edRoot").setText("/mnt/site");
    QTest::keyClick(&control<QLineEdit>("edRoot"), Qt::Key_Return);
    EXPECT_TRUE(core::LogManager()->Text().contains("/mnt/site doesn't answer."));
    zqVaxoUtils::TZQStorage().WriteVariant(72, "KERNEL/Pomvia", "HomePage", "/mnt/site");
    EXPECT_EQ(Pagelists::HomeFolder(72), "");
    TRoboDat data;
    data.params.root = "/mnt/site";
    EXPECT_THROW(SaveRobotsTxt(data, "x"), Exception);
}

TEST_F(RobotsEditor, MakesRulesOfCheckedFolders)
{
    EXPECT_EQ(text(), "");
    // A folder that doesn't exist: leaving the field puts the last valid value back, here none,
    // whereas Return below keeps the wrong text and marks it.
    control<QLineEdit>("edRoot").setText("/elsewhere");
    Q_EMIT control<QLineEdit>("edRoot").editingFinished(); // left without Enter
    EXPECT_EQ(control<QLineEdit>("edRoot").text(), "");
    control<QLineEdit>("edRoot").setText("green tea");
    QTest::keyClick(&control<QLineEdit>("edRoot"), Qt::Key_Return);
    QApplication::processEvents();
    EXPECT_EQ(control<QLineEdit>("edRoot").property("skin").toString(), "wrong") << "and tells why beside it";
    // Far longer than a path can be. Nothing is expected of it except that the editor survives and
    // takes the real folder afterwards.
    control<QLineEdit>("edRoot").setText('/' + QString(9000, u'x')); // as if a text had been pasted
    QTest::keyClick(&control<QLineEdit>("edRoot"), Qt::Key_Return);
    open();
    EXPECT_FALSE(m_frame.Dirty());

    check("admin/in", true);
    // The parent covers its child, so one line for /admin/ remains of the two checked folders.
    check("admin", true);
    EXPECT_EQ(text(), "# All spiders\nUser-agent: *\nDisallow: /admin/\n\n");
    // The second tab is for Allow. It has marks of its own, so the folder checked for Disallow
    // isn't marked here.
    control<QTabBar>("stTabShellMode").setCurrentIndex(1);
    EXPECT_TRUE(control<zqFileCtrls::TShellTree>("ShellTree").Marks().isEmpty());
    answer(QMessageBox::Ok, "You cannot use the Allow directive");
    // An Allow for the very folder that is disallowed is refused and the mark taken back. The
    // folder within it may be allowed, as the next check shows.
    check("admin", true);
    EXPECT_TRUE(m_answered);
    EXPECT_TRUE(control<zqFileCtrls::TShellTree>("ShellTree").Marks().isEmpty());
    check("admin/in", true);
    control<QTabBar>("stTabShellMode").setCurrentIndex(0);
    control<QCheckBox>("cbWholeSite").click();
    // Blocking the whole site takes the place of the line for /admin/, while the exception stays
    // and is written before it.
    EXPECT_EQ(text(), "# All spiders\nUser-agent: *\nAllow: /admin/in/\nDisallow: /\n\n");

    EXPECT_TRUE(m_frame.Dirty());
    control<QAbstractButton>("btnSave").click();
    EXPECT_FALSE(m_frame.Dirty());
    // The file is written with carriage returns and line feeds, the editor shows line feeds only.
    // The last comparison in this test evens that out.
    EXPECT_TRUE(platform::readFile(m_folder.filePath("robots.txt")).endsWith("Disallow: /\r\n\r\n"));
    m_frame.RefreshShellTree(); // asks nothing

    control<QCheckBox>("cbWholeSite").click();
    // Uploading sends the file on disk, so unsaved rules are offered for saving first. Yes writes
    // them, even though the upload itself is then declined.
    answer(QMessageBox::Yes, "The contents of 'Robots.txt' were changed.");
    answer(QMessageBox::No, "Are you sure you want to upload");
    control<QAbstractButton>("btnQuickUpload").click();
    EXPECT_EQ(platform::readFile(m_folder.filePath("robots.txt")).replace("\r\n", "\n"), text().toUtf8());
}

TEST_F(RobotsEditor, SavesAndUploadsRulesWhoseFileWasNeverWritten)
{
    open();
    check("shop", true);
    // Init loads the stored rules anew. Dirty is then false, as nothing was changed since, so only
    // the comparison with the file can tell that a save is still due.
    const auto comesBack = [&] { // after a program that was killed
        m_frame.Init();
        EXPECT_FALSE(m_frame.Dirty());
        return control<QAbstractButton>("btnSave").isEnabled();
    };
    EXPECT_TRUE(comesBack());
    control<QAbstractButton>("btnSave").click();
    EXPECT_FALSE(comesBack());
    check("admin", true);
    EXPECT_TRUE(comesBack());
    // The question comes although Dirty was false after the last Init, since the file lacks the
    // rule for admin.
    answer(QMessageBox::Yes, "The contents of 'Robots.txt' were changed.");
    answer(QMessageBox::No, "Are you sure you want to upload");
    control<QAbstractButton>("btnQuickUpload").click();
    EXPECT_TRUE(platform::readFile(m_folder.filePath("robots.txt")).contains("/admin/"));
}

TEST_F(RobotsEditor, SavesAFileThatAllowsEverything)
{
    auto &save = control<QAbstractButton>("btnSave");
    EXPECT_FALSE(save.isEnabled()) << "without a folder";
    open();
    // The default rules count as no change, and yet they can be saved: a folder without the file
    // is reason enough.
    EXPECT_FALSE(m_frame.Dirty());
    save.click();
    EXPECT_TRUE(platform::readFile(m_folder.filePath("robots.txt")).contains("Disallow:\r\n"));
    EXPECT_FALSE(save.isEnabled());
}

TEST_F(RobotsEditor, TakesAFileThatIsThere)
{
    platform::writeFile(m_folder.filePath("robots.txt"), "User-agent: bingbot\nDisallow: /shop");
    answer(QMessageBox::Yes, "There is already a file called 'robots.txt'");
    open();
    EXPECT_TRUE(m_answered);
    // The import adds the group for all spiders that the file lacked, and writes the name of the
    // spider in its usual form. The path stays as it was, without a slash at the end.
    EXPECT_EQ(text(), "# All spiders\nUser-agent: *\nDisallow:\n\n# Bing\nUser-agent: Bingbot\nDisallow: /shop\n\n");
    auto &spiders = control<zqStSkinTree::TTree>("SpidersTree");
    // The second row is Bing's. Focusing it selects its part of the text and makes the tree show
    // and change the marks of that spider.
    spiders.SetNodeFocused(spiders.Root()->shown()[1]);
    EXPECT_TRUE(control<QPlainTextEdit>("memRobotsTxt").textCursor().selectedText().startsWith("# Bing"));
    EXPECT_TRUE(control<zqFileCtrls::TShellTree>("ShellTree").Marks().isChecked(m_folder.filePath("shop")));
    check("shop", false);
    // Unchecking the folder also removes a rule written without the final slash. The empty
    // Disallow keeps the group valid.
    EXPECT_TRUE(text().endsWith("Bingbot\nDisallow:\n\n")) << text();
}

TEST_F(RobotsEditor, LeavesAnImportedFileInTheUsersForm)
{
    const QString file = m_folder.filePath("robots.txt");
    // Loads the stored rules again and tells whether they differ from the file.
    const auto offersToSave = [&] { // the next day
        m_frame.Init();
        return control<QAbstractButton>("btnSave").isEnabled();
    };
    platform::writeFile(file, "# Ours\nuser-agent: *\nDisallow: /shop/ # closed\nSitemap: http://a.test/s.xml\n");
    answer(QMessageBox::Yes, "There is already a file called 'robots.txt'");
    open();
    EXPECT_TRUE(m_answered);
    // The rules are compared by what they say. The file's own comments and its lower-case
    // 'user-agent' differ from what the editor would write, but are no reason to offer a save.
    EXPECT_FALSE(offersToSave());
    check("admin", true);
    EXPECT_TRUE(offersToSave());
    // Taking the change back leads to the rules of the file again, so the offer ends.
    check("admin", false);
    EXPECT_FALSE(offersToSave());
    QFile::remove(file);
    EXPECT_TRUE(offersToSave());

    // An empty folder in the old place is what remains when a disk isn't mounted. Writing there
    // would put the file where the website isn't, so the editor asks first.
    ASSERT_TRUE(QDir(m_folder.path()).removeRecursively() && QDir().mkpath(m_folder.path())); // as when its disk is out
    answer(QMessageBox::No, "The files of your website are no longer in");
    control<QAbstractButton>("btnSave").click();
    EXPECT_TRUE(m_answered);
    EXPECT_FALSE(QFile::exists(file));
}

TEST_F(RobotsEditor, AsksBeforeItReplacesWhatAnotherProgramHasWritten)
{
    open();
    check("shop", true);
    // The byte FC is the letter ü in Latin-1 and not valid UTF-8. The escape ends before the r,
    // which is no hexadecimal digit.
    const QByteArray theirs = "User-agent: *\nDisallow: /f\xFCr/\n";
    platform::writeFile(m_folder.filePath("robots.txt"), theirs);
    answer(QMessageBox::No, "robots.txt was changed by another program");
    control<QAbstractButton>("btnSave").click();
    EXPECT_TRUE(m_answered);
    // Declining keeps the rules unsaved and the other program's file untouched, so nothing of
    // either is lost.
    EXPECT_TRUE(m_frame.Dirty());
    EXPECT_EQ(platform::readFile(m_folder.filePath("robots.txt")), theirs);
    // The refresh notices the foreign file and offers it. Accepting replaces the rules and makes
    // the file known, so the save after it has no reason to ask.
    answer(QMessageBox::Yes, "There is already a file");
    m_frame.RefreshShellTree();
    EXPECT_EQ(text(), QString::fromUtf8("# All spiders\nUser-agent: *\nDisallow: /für/\n\n"));
    control<QAbstractButton>("btnSave").click(); // asks nothing
    EXPECT_FALSE(m_frame.Dirty());
}

TEST_F(RobotsEditor, OffersTheGeneratedSitemapAndKeepsNoneOfACancelledDialog)
{
    open();
    QString offered = "http://a.test/sitemap.xml", typed;
    const auto add = [&](QDialog::DialogCode code) {
        // The inner lambda copies the two texts as they are at this moment and runs once the
        // dialog's modal loop has started.
        QTimer::singleShot(0, [=] {
            auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
            EXPECT_EQ(dialog->findChild<QPlainTextEdit *>("memSM")->toPlainText(), offered);
            dialog->findChild<QCheckBox *>("cbIncludeSM")->click();
            dialog->findChild<QPlainTextEdit *>("memSM")->setPlainText(typed);
            dialog->done(code);
        });
        control<QAbstractButton>("lbAddSitemap").click();
        TRoboDat kept;
        // Read back from storage and not from the frame, so a cancelled dialog that stored
        // something would be noticed.
        kept.Select(m_frame.SiteId);
        return kept.params.sitemaps;
    };
    EXPECT_EQ(add(QDialog::Rejected), "");
    // When there is an index, it is offered in place of the two parts that it stands for.
    for (const char *name : {"sitemap1.xml.gz", "sitemap2.xml.gz", "sitemap_index.xml.gz"})
        zqSitemaps::TSitemapDat().PutSitemap(m_frame.SiteId, {.fileName = name}, {});
    for (const QString page : {"https://www.a.test/", "https://www.a.test/nl/", "http://a.test/"}) { // the site has moved
        zqSitemaps::TSitemapDat().ReplacePages(m_frame.SiteId, {{page}});
        // Scheme and host come from the stored pages, not from SiteUrl. Parts 0 to 2 between the
        // slashes are the scheme, nothing and the host, so the folder nl is dropped.
        offered = page.section('/', 0, 2) + "/sitemap_index.xml.gz";
        EXPECT_EQ(add(QDialog::Rejected), "");
    }
    // One line of each kind that people type: complete, a file name, a path from the root, and a
    // host without a scheme. The middle two are completed with the address of the site, the last
    // gets only a scheme.
    typed = offered + "\nnews.xml\n/tea/map.xml\nwww.a.test/shop.xml";
    const QString whole = offered + "\nhttp://a.test/news.xml\nhttp://a.test/tea/map.xml\nhttp://www.a.test/shop.xml";
    EXPECT_EQ(add(QDialog::Accepted), whole);
    EXPECT_TRUE(text().endsWith("Sitemap: http://www.a.test/shop.xml\n"));
}

TEST_F(RobotsEditor, MovesSitemapsWithTheirSite)
{
    // The second host merely begins with the same letters as the site's. It belongs to someone
    // else and must keep its address when the site moves.
    platform::writeFile(m_folder.filePath("robots.txt"), "User-agent: *\nDisallow:\n\nSitemap: http://a.test/s.xml\nSitemap: http://a.test.uk/s.xml\n");
    // Any text begins with an empty one, so this accepts whatever the box says.
    answer(QMessageBox::Yes, "");
    open();
    EXPECT_TRUE(m_answered);
    control<QAbstractButton>("btnSave").click();
    EXPECT_FALSE(control<QAbstractButton>("btnSave").isEnabled());
    m_frame.SiteUrl = "https://b.test/";
    m_frame.Init();
    EXPECT_TRUE(text().endsWith("\nSitemap: https://b.test/s.xml\nSitemap: http://a.test.uk/s.xml\n")) << text().toStdString();
    EXPECT_TRUE(control<QAbstractButton>("btnSave").isEnabled()) << "the file still names the old address";
}

TEST_F(RobotsEditor, ListsTheChosenSpiders)
{
    const auto choose = [this](QDialog::DialogCode code) {
        QTimer::singleShot(0, [code] {
            auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
            auto &spiders = *dialog->findChild<zqStSkinTree::TTree *>();
            // The same first row is toggled each time, so the second accepted dialog takes out the
            // spider that the first one put in.
            spiders.SetNodeFocused(spiders.Root()->shown().front());
            QTest::keyClick(&spiders, Qt::Key_Space);
            dialog->done(code);
        });
        control<QAbstractButton>("btnSpiderList").click();
        return control<zqStSkinTree::TTree>("SpidersTree").Root()->shown().size();
    };
    EXPECT_EQ(choose(QDialog::Rejected), 1u); // that for all spiders
    EXPECT_EQ(choose(QDialog::Accepted), 2u);
    EXPECT_EQ(choose(QDialog::Accepted), 1u);
}

TEST_F(RobotsEditor, OffersTheOneThatOnlyTheServerHas)
{
    WebServer server;
    server.set("/robots.txt?", {.body = "User-agent: *\nDisallow: /x"});
    // Below the numbers that the fixture hands out, so no import address is stored for it and the
    // offer does come.
    m_frame.SiteId = 4999;
    m_frame.SiteUrl = server.url("/");
    m_frame.Init();
    answer(QMessageBox::Yes, "This folder has no robots.txt");
    // The dialog for the address follows the message box, at a time that isn't known, so this one
    // polls as well and accepts the address already filled in.
    QTimer accept;
    QObject::connect(&accept, &QTimer::timeout, &accept, [] {
        if (auto *dialog = qobject_cast<QInputDialog *>(QApplication::activeModalWidget()))
            dialog->accept();
    });
    accept.start(20);
    open();
    // The file arrives from the server after open() has returned, so the text has to be waited
    // for.
    EXPECT_TRUE(QTest::qWaitFor([&] { return text().contains("Disallow: /x\n"); })) << text().toStdString();
    EXPECT_TRUE(m_answered);
    m_frame.RefreshShellTree(); // asks nothing
}

TEST_F(RobotsEditor, FetchesThatOfASite)
{
    open();
    WebServer server;
    server.set("/robots.txt?", {.body = "User-agent: *\nDisallow: /x"});
    const auto fetch = [&](const QString &address) {
        // The dialog opens within trigger() and blocks it, so its answer has to be under way
        // before. If the question before it is declined there is no dialog, and the cast finds
        // nothing to fill in.
        QTimer::singleShot(50, [address] {
            if (auto *dialog = qobject_cast<QInputDialog *>(QApplication::activeModalWidget())) {
                dialog->setTextValue(address);
                dialog->accept();
            }
        });
        for (QAction *action : m_frame.findChildren<QAction *>()) {
            if (action->text() == "Web Host")
                action->trigger();
        }
    };
    check("shop", true);
    // The rule for shop isn't saved yet and an import would lose it, hence the question with No as
    // its default.
    answer(QMessageBox::No, "The import replaces the rules that are shown here");
    fetch(server.url("/"));
    EXPECT_TRUE(m_answered);
    EXPECT_EQ(m_onEnter, QMessageBox::No);
    EXPECT_TRUE(text().contains("Disallow: /shop/\n"));
    QTest::qWait(100); // the address that wasn't asked for mustn't reach a later question
    // With the rules on disk nothing can be lost, so the next fetch goes through unasked.
    control<QAbstractButton>("btnSave").click();
    fetch(server.url("/")); // asks nothing
    EXPECT_TRUE(QTest::qWaitFor([&] { return text().contains("Disallow: /x\n"); }));
    control<QAbstractButton>("btnSave").click();
    server.set("/empty/robots.txt?", {});
    server.set("/guarded/robots.txt?", {.status = 403});
    // Four failures with different messages: an empty file, a refusal by the server, a port where
    // no one is expected to listen, and an address of over 10,000 characters that the server
    // doesn't know. For the third only the beginning is compared, as the rest depends on the
    // system.
    for (const auto &[address, told] : {std::pair(server.url("/empty/"), "This robots.txt is empty"),
                                        std::pair(server.url("/guarded/"), "Robots.txt could not be read: 403 Forbidden"),
                                        std::pair(QString("http://localhost:1/"), "Robots.txt could not be read: "),
                                        std::pair(server.url("/gone/") + QString(10'000, u'x'), "Robots.txt not found")}) {
        answer(QMessageBox::Ok, told);
        fetch(address);
        EXPECT_TRUE(QTest::qWaitFor([&] { return m_answered; }));
    }
    // A failed import changes nothing: the rules of the last good one are still there.
    EXPECT_TRUE(text().contains("Disallow: /x\n"));
}

} // namespace
