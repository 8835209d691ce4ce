/*
 * Audits small local web sites while a folder tree stands in for the files behind them, and checks
 * which of those files the search lists as in use nowhere. The fixture fills the folder and also
 * serves its parent over FTP, so the same tree can be searched as the local path www or as /www on
 * the server. The scan tests choose the way in and the start folder with change(), call scan(),
 * and then read State, Files and Note from Orphans(). Several cases hold that nothing may be
 * listed when the scan can't have learned what the site uses.
 */
#include "Audit.h"
#include "FtpServer.h"
#include "SampleSite.h"
#include "SilentShare.h"
#include "modal.h"
#include "platform/system/Files.h"
#include "radovoz/Configurator.h"
#include "radovoz/scan/OrphanSearch.h"
#include "radovoz/window/FTPdirSelect.h"
#include <QListWidget>
#include <QTemporaryDir>
#include <QTreeWidget>

using namespace radovoz;

namespace {

// GoogleTest makes a new fixture for each test, so a test may add files, folders or FTP rules
// without leaving them to the next one.
class OrphanSearch : public testing::Test
{
protected:
    OrphanSearch()
    {
        // Besides pages that a sample site links to, the list has names that no page mentions but
        // that a server, browser or crawler asks for by itself, such as robots.txt or .htaccess.
        // FindsTheSameInAFolderAndOverFtp expects those to stay unlisted, so a name added here may
        // also have to go into its list of planted files.
        for (const QString path : {"index.html", "index.php", "about.html", "café menu.html", "old files/a b.zip", "old files/index.php", "store/6.html",
                                   "store/unused.html", "masters/good.txt", ".hidden", ".htaccess", "robots.txt", "favicon.ico",
                                   "android-chrome-192x192.png", "icons/icon-512.png", "sitemap.xml", "urllist.txt.gz", "ror.xml", "indexnow.txt", "wp-config.php", "llms.txt",
                                   ".well-known/security.txt", "404.html", "200.html", "_redirects"}) {
            // Some paths lie in subfolders, which must exist before the file can be written;
            // mkpath also succeeds where the folder is there already.
            QDir().mkpath(QFileInfo(www + path).path());
            platform::writeFile(www + path, "x");
        }
        // What is in use only through a link is in use.
        QFile::link("store", www + "deep");
        // Link targets are relative and are resolved from the folder that holds the link. Thus
        // /good.html on the site puts masters/good.txt in use, and /deep/6.html does the same for
        // store/6.html.
        QFile::link("masters/good.txt", www + "good.html");
        // This link is itself expected among the orphans, although the file that it leads to is in
        // use.
        QFile::link("index.html", www + "start.html");
        // Leads from www/old files back to www, so a search that follows links has to notice where
        // it has been or it would go round without end.
        QFile::link("..", www + "old files/circle");
    }

    // The FTP root is the folder above www, so "/www" here and the local path www mean the same
    // files. The port is known only once the server runs.
    TRadovozFtpOptions access() const { return {"127.0.0.1", QString::number(server.port()), "ann", "s3cret", "/www"}; }

    // The order of these members matters: www and server are initialised from root, and the server
    // is destroyed before the temporary folder is removed.
    const QTemporaryDir root;
    const QString www = root.filePath("www/");
    FtpServer server{root.path()};
};

} // namespace

TEST_F(OrphanSearch, EndsWhileTheFoldersShareIsAway)
{
    // Declared first, so that it is destroyed after the audit and the search that depend on it.
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    SampleSite sample;
    Audit audit(sample.url());
    TAuditOptions options;
    options.CheckOrphaned = osLocal;
    options.locStartDir = "/mnt/site";
    TOrphanedEnv search(audit->Storage(), options);
    // The search is called directly, without a scan. It has to end with an exception, because a
    // normal return with no files would look like a finished search that found no orphans.
    EXPECT_THROW(SearchOrphanedFiles(options, search, [] { return false; }), Exception);
}

TEST_F(OrphanSearch, IsSkippedWhereAScriptFillsTheSite)
{
    WebServer site;
    // The page has an empty element and a script but no link. The address about.html stands only
    // inside a function call in app.js, so the scan can't tell which files are in use.
    site.set("/", {.lines = {"Content-Type: text/html"}, .body = "<title>Tea</title><div id=root></div><script src=/app.js></script>"});
    site.set("/app.js", {.lines = {"Content-Type: text/javascript"}, .body = "show('about.html')"});
    Audit audit(site.url());
    audit.change([&](TAuditOptions &o) { o.CheckOrphaned = osLocal, o.locStartDir = www; });
    audit.scan();
    EXPECT_EQ(audit->Orphans().State, TOrphans::NotSearched);
    EXPECT_TRUE(audit->Orphans().Note.contains("a script fills the site"));
}

TEST_F(OrphanSearch, IsSkippedWhileTheSiteIsClosed)
{
    WebServer site;
    // The start page leads to a page that uses just one file of the folder. Were the search to go
    // on, the rest of the shop's files would be listed although they are needed once it opens.
    site.set("/", SampleSite::redirect(302, "/password"));
    site.set("/password", SampleSite::html({"Opening soon <img src=/icons/icon-512.png>"}));
    site.set("/icons/icon-512.png", {.lines = {"Content-Type: image/png"}, .body = "x"});
    Audit audit(site.url());
    audit.change([&](TAuditOptions &o) { o.CheckOrphaned = osLocal, o.locStartDir = www; });
    audit.scan();
    EXPECT_EQ(audit->Orphans().State, TOrphans::NotSearched);
    EXPECT_EQ(audit->Orphans().Files.size(), 0) << "all are in use";
}

TEST_F(OrphanSearch, IsSkippedWhileANoticeStandsInPlaceOfTheSite)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.change([&](TAuditOptions &o) { o.CheckOrphaned = osLocal, o.locStartDir = www; });
    audit.scan();
    EXPECT_EQ(audit->Orphans().State, TOrphans::Done);
    // The first scan has ended as Done with its own list. After the front page is replaced, the
    // second scan must not only skip the search but also drop the files found before.
    sample.server.set("/", SampleSite::html({"Back soon <img src=/old%20files/a%20b.zip>"}));
    audit.scan();
    EXPECT_EQ(audit->Orphans().State, TOrphans::NotSearched);
    EXPECT_EQ(audit->Orphans().Files.size(), 0) << "all are in use";
}

TEST_F(OrphanSearch, NamesPagesThatOnlyButtonsAndScriptsOpen)
{
    WebServer site;
    site.set("/", SampleSite::html({SampleSite::links({"store/6.html"}) + "<script src=menu.js></script>"}));
    // Unlike the site that a script fills, this one has a link of its own, so the search does take
    // place. The link that menu.js writes isn't seen, hence Note has to name /about.html as a
    // possible false find.
    site.set("/menu.js", {.lines = {"Content-Type: text/javascript"}, .body = "document.write('<a href=\"about.html\">About</a>')"});
    site.set("/store/6.html", SampleSite::html({}));
    Audit audit(site.url());
    audit.change([&](TAuditOptions &o) { o.CheckOrphaned = osLocal, o.locStartDir = www; });
    audit.scan();
    EXPECT_TRUE(audit->Orphans().Note.contains("hasn't read them. What they alone use is listed, too: " + site.url("/about.html"))) << qPrintable(audit->Orphans().Note);
}

// One of its pages still links to the old address.
TEST_F(OrphanSearch, KnowsTheFilesOfASiteThatHasMoved)
{
    WebServer before, now;
    const QByteArray host = "http://localhost:" + QByteArray::number(now.port());
    for (const QByteArray path : {"/", "/about.html"})
        before.set(path, SampleSite::redirect(301, host + path));
    // /store/6.html is linked only at the new address and has no redirect at the old one. It must
    // still count as in use, which works only if files are compared by path across both hosts.
    now.set("/", SampleSite::html({SampleSite::links({before.url("/about.html").toUtf8(), "/store/6.html"})}));
    for (const QByteArray path : {"/about.html", "/store/6.html"})
        now.set(path, SampleSite::html({SampleSite::links({"/"})}));
    Audit audit(before.url());
    audit.change([&](TAuditOptions &o) { o.CheckOrphaned = osLocal, o.locStartDir = www, o.Domains = QStringList{"localhost/*"}; });
    audit.scan();
    EXPECT_EQ(audit->Orphans().State, TOrphans::Done);
    // Orphans carry the address that the audit started from, so the old server's address is the
    // one to look for. The count is 0 or more and is read as a yes or no.
    const auto isListed = [&](const char *path) { return std::ranges::count(audit->Orphans().Files, before.url(path), &TOrphan::URL); };
    EXPECT_TRUE(isListed("/store/unused.html"));
    EXPECT_FALSE(isListed("/store/6.html"));
}

// The site in another language lies beside it, and isn't scanned.
TEST_F(OrphanSearch, JudgesNoFilesBesideTheProjectsFolder)
{
    WebServer site;
    site.set("/store/", SampleSite::html({SampleSite::links({"6.html"})}));
    site.set("/store/6.html", SampleSite::html({}));
    Audit audit(site.url("/store/"));
    audit.change([&](TAuditOptions &o) {
        // The cast assigns just the FTP part of the options and leaves the others as they are.
        static_cast<TRadovozFtpOptions &>(o) = access();
        o.CheckOrphaned = osFtp, o.ftpCheckAll = false, o.ftpStartFrom = site.url("/");
    });
    audit.scan();
    // The FTP folder matches the root of the site while the project is /store/, so files such as
    // robots.txt and about.html are out of its reach. The size is 1 because the fixture writes a
    // single "x" into each file.
    EXPECT_THAT(audit->Orphans().Files, testing::ElementsAre(TOrphan{site.url("/store/unused.html"), 1}));
    EXPECT_TRUE(audit->Orphans().Note.contains("beside the folder"));
}

TEST_F(OrphanSearch, FindsTheSameInAFolderAndOverFtp)
{
    SampleSite sample;
    Audit audit(sample.url());
    // Options stay set from one call to the next, so the order of the searches below matters: a
    // call that changes nothing repeats the FTP search before it. Addresses are cut to the part
    // after the site's root.
    const auto search = [&](const std::function<void(TAuditOptions &)> &change) {
        audit.change(change);
        audit.scan();
        QStringList found;
        for (const TOrphan &file : audit->Orphans().Files)
            found += file.URL.mid(sample.url("/").size());
        return found;
    };
    // Lists are compared in order, so the search has to return its finds sorted by their
    // percent-encoded addresses.
    const QStringList planted{".hidden", "old%20files/a%20b.zip", "old%20files/index.php", "start.html", "store/unused.html"};
    EXPECT_EQ(search([&](TAuditOptions &o) { o.CheckOrphaned = osLocal, o.locStartDir = www; }), planted);
    EXPECT_TRUE(audit->Orphans().Note.endsWith("another site: old files"));

    // A folder that can't be entered may not end the search: it is named in Note, while State is
    // still Done and the other finds stay the same.
    QDir(www).mkdir("locked");
    EXPECT_EQ(search([&](TAuditOptions &o) { o.CheckOrphaned = osFtp, static_cast<TRadovozFtpOptions &>(o) = access(); }), planted);
    EXPECT_EQ(audit->Orphans().State, TOrphans::Done);
    EXPECT_TRUE(audit->Orphans().Note.contains("skipped: " + sample.url("/locked") + ". "));

    server.intercept([this](FtpServer::Session &session) { // names a folder as it was asked for, links and all
        if (session.verb != "CWD" || session.argument.endsWith("/locked") || !QFileInfo(root.path() + session.argument).isDir())
            return false;
        // cleanPath works on the text alone and doesn't resolve links. Going through circle gives
        // "/www/old files/circle", not "/www", so the search can't rely on the reported name to
        // see that it has come back.
        session.folder = QDir::cleanPath(session.argument).toUtf8();
        return session.say("250 There");
    });
    EXPECT_EQ(search([](TAuditOptions &) {}), planted);
    server.intercept({});

    platform::writeFile(root.filePath("index.html"), "another site of the same customer");
    // In both folders the files don't match the addresses of the site. Listing them would call a
    // whole foreign tree orphaned, so the search has to fail with an empty list.
    for (const char *folder : {"/missing", "/" /* which holds the site's */}) {
        EXPECT_EQ(search([&](TAuditOptions &o) { o.FTPStartDir = folder; }), QStringList()) << folder;
        EXPECT_EQ(audit->Orphans().State, TOrphans::Failed);
    }
    search([](TAuditOptions &o) { o.Pass = "wrong"; });
    EXPECT_EQ(audit->Orphans().Note, "Unable to connect to FTP server to search for orphaned files. 530 Login incorrect.");
}

TEST_F(OrphanSearch, TheStartFolderIsChosenOnTheServer)
{
    // SelectFtpFolder doesn't return until its dialog closes, so a timer plays the user. Each tick
    // looks at which dialog is open and in what state, and takes at most the next step.
    QTimer user;
    TRadovozFtpOptions start = access();
    // Nothing is expected to answer at this port, which forces the way through the connection
    // settings.
    start.Host_Port = "1";
    QObject::connect(&user, &QTimer::timeout, [this] {
        const auto dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
        if (const auto host = dialog ? dialog->findChild<QLineEdit *>("edHost") : nullptr) {
            host->setText("127.0.0.1:" + access().Host_Port);
            // setText() doesn't emit editingFinished, which a user would cause by leaving the
            // field.
            Q_EMIT host->editingFinished();
            return press(*dialog, QDialogButtonBox::Ok);
        }
        if (!dialog || !control(*dialog, "DirTree").isEnabled())
            return;
        // The click waits until this slot has returned. A modal dialog opened inside the slot
        // would keep the timer from ticking again, and nobody would fill it in.
        if (!control<QTreeWidget>(*dialog, "DirTree").topLevelItemCount()) // nobody answers there
            return QTimer::singleShot(0, &control<QPushButton>(*dialog, "btnCfg"), &QPushButton::click);
        auto &view = control<QListWidget>(*dialog, "DirView");
        if (const auto found = view.findItems("old files", Qt::MatchExactly); !found.isEmpty()) {
            view.setCurrentItem(found[0]);
            dialog->activateWindow();
            view.setFocus();
            // Focus may arrive late. Without it the key would go astray, so the step is tried
            // again at the next tick.
            if (view.hasFocus())
                QTest::keyClick(&view, Qt::Key_Return);
        } else if (!view.findItems("circle   -> ..", Qt::MatchExactly).isEmpty()) {
            press(*dialog, QDialogButtonBox::Ok);
        }
    });
    user.start(5);
    // An empty result turns into default options, so a cancelled dialog fails the comparison
    // instead of reading a missing value.
    EXPECT_EQ(SelectFtpFolder(start).value_or(TRadovozFtpOptions()).FTPStartDir, "/www/old files");
}
