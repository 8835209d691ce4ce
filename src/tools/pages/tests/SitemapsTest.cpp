/*
 * Checks the making of sitemap files from a stored list of pages, first through the data object
 * and GenerateSitemaps, then through the tab with its buttons, lists and questions. The tests for
 * the plain data save settings and pages, generate, and compare the files in a temporary folder
 * with what the database has recorded. The tests of the tab add a small web server, whose answers
 * decide what a generation learns about each page. Generation runs on while the event loop turns,
 * so these tests click, wait until it has ended and only then look at files, stored pages and log
 * messages. Modal dialogs block the click that opens them, which is why their answers are prepared
 * beforehand.
 */
#include "Coreforms/Plugform.h"
#include "SmallFiles.h"
#include "WebServer.h"
#include "core/Coreinst.h"
#include "core/Events.h"
#include "core/Jobs.h"
#include "core/Log.h"
#include "modal.h"
#include "platform/network/Connection.h"
#include "platform/system/Files.h"
#include "platform/threads/Messages.h"
#include "plugin.h"
#include "print.h"
#include "zqSitemaps/mapExportUnit.h"
#include "zqSitemaps/uSitemapGeneration.h"
#include "zqSitemaps/uSitemapSettings.h"
#include "zqSitemaps/uSitemapsFrame.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QAbstractItemView>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QRadioButton>
#include <QStatusBar>
#include <QTabWidget>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QVBoxLayout>
#include <gmock/gmock.h>

using namespace zqSitemaps;

namespace {

// Each test has its own site number and folder. Tests change m_settings and m_data freely, and
// generate carries both into the files.
class Sitemaps : public testing::Test
{
protected:
    Sitemaps()
    {
        // Shared by all tests of the fixture, so that the pages and sitemaps stored for one test
        // don't turn up in the next.
        static int site = 0;
        m_site = ++site;
        m_settings.folder = m_folder.path();
        m_settings.inROR = true;
    }
    // Settings are saved first, because GenerateSitemaps gets only the data object and the site's
    // number and so has to read them from there. The last argument forbids replacing files that
    // aren't its own. The returned list names such files, so an empty one means that nothing stood
    // in the way.
    void generate(const QString &siteUrl)
    {
        m_data.SaveSettings(m_site, m_settings);
        EXPECT_TRUE(GenerateSitemaps(m_data, m_site, siteUrl, false).isEmpty());
    }
    // Unifies the line ends, so that the expected texts can be written with \n whatever the file
    // on disk has.
    QByteArray file(const char *name) const { return platform::readFile(m_folder.filePath(name)).replace("\r\n", "\n"); }
    // Tells what the database has recorded, not what lies in the folder: each file name with the
    // number of its entries, such as "sitemap.xml 3".
    QStringList written() const
    {
        QStringList names;
        for (const TSitemap &sitemap : m_data.Sitemaps(m_site))
            names += sitemap.fileName + ' ' + QString::number(sitemap.counter);
        return names;
    }

    QTemporaryDir m_folder;
    TSitemapDat m_data;
    TSettings m_settings;
    int m_site;
};

TEST_F(Sitemaps, HoldThePagesByTheirDepth)
{
    m_data.ReplacePages(m_site, {{"http://a.test/b/c.html?x=1&copy=2"}, {"http://a.test/"}, {"http://a.test/left out", false}, {"http://a.test/\u00fc b"}});
    // Pages come in the order of their addresses, without the unchecked one. So pages[1] is
    // /b/c.html, although the sitemap puts it last for lying one folder deeper.
    std::vector<TPage> pages = m_data.Pages(m_site, true);
    ASSERT_EQ(pages.size(), 3);
    pages[0].modifiedMode = Fixed;
    pages[0].modified = QDateTime({2014, 5, 1}, {13, 5, 9});
    // Priorities are stored as steps from 0: 9 is written as 1.0, and the 4 of an untouched page
    // as 0.5.
    pages[0].priority = 9;
    // Has three traps: a text that looks like a placeholder must stay as it is, markup must be
    // escaped, and the control characters, which XML doesn't allow, must vanish.
    pages[0].title = "$URL$ <b>\x01\f'";
    pages[0].description = "Home & more";
    // A value with the mode Left is omitted from the file, so this page ends up with its address
    // alone.
    pages[1].frequencyMode = pages[1].modifiedMode = pages[1].priorityMode = Left;
    m_data.SaveParameters(pages);
    // Both calls are needed: the priority is stored with the parameters, the title with the
    // responses.
    m_data.SaveResponses(pages);
    generate("http://a.test/");

    EXPECT_EQ(written(), (QStringList{"sitemap.xml 3", "urllist.txt 3", "ror.xml 3", "sitemap.html 3"}));
    const QByteArray xml = file("sitemap.xml");
    // Starts at the first entry, as the head of the file isn't the subject here. The date is
    // formatted by the same function as in the program, because the zone it shows depends on the
    // computer.
    EXPECT_EQ(xml.mid(xml.indexOf("<url>")), "<url>\n  <loc>http://a.test/</loc>\n  <lastmod>" + Time_ISO_8601(pages[0].modified)
                                                 + "</lastmod>\n  <changefreq>weekly</changefreq>\n  <priority>1.0</priority>\n</url>\n"
                                                   "<url>\n  <loc>http://a.test/%C3%BC%20b</loc>\n  <changefreq>weekly</changefreq>\n"
                                                   "  <priority>0.5</priority>\n</url>\n"
                                                   "<url>\n  <loc>http://a.test/b/c.html?x=1&amp;copy=2</loc>\n</url>\n</urlset>");
    // The plain list holds the address with a bare "&", the XML and HTML files need it as &amp;.
    // Letters outside ASCII and blanks are percent-encoded in each of them.
    EXPECT_EQ(file("urllist.txt"), "http://a.test/\nhttp://a.test/%C3%BC%20b\nhttp://a.test/b/c.html?x=1&copy=2\n");
    EXPECT_THAT(file("ror.xml").toStdString(), testing::HasSubstr("  <description>Home &amp; more</description>\n<item>\n  <link>http://a.test/</link>\n"
                                                                  "  <title>$URL$ &lt;b&gt;&apos;</title>\n"));
    const QByteArray html = file("sitemap.html");
    // A page without a title is shown by its address, decoded for reading, while the link keeps
    // the encoded form. Pages are grouped under their folder, with the depth as the class of the
    // heading.
    EXPECT_EQ(html.mid(html.indexOf("<h2")), "<h2 class=\"level1\">/</h2>\n<ul>\n<li><a dir=\"auto\" href=\"http://a.test/\">$URL$ &lt;b&gt;&apos;</a></li>\n"
                                             "<li><a dir=\"auto\" href=\"http://a.test/%C3%BC%20b\">http://a.test/ü b</a></li>\n</ul>\n"
                                             "<h2 class=\"level2\">/b/</h2>\n<ul>\n<li><a dir=\"auto\" href=\"http://a.test/b/c.html?x=1&amp;copy=2\">"
                                             "http://a.test/b/c.html?x=1&amp;copy=2</a></li>\n</ul>\n</body>\n</html>");
}

TEST_F(Sitemaps, NameTheSiteWhereItsPagesAre)
{
    m_data.ReplacePages(m_site, {{"https://www.a.test/"}, {"https://www.a.test/b/c.html"}});
    generate("http://a.test/");
    EXPECT_TRUE(file("ror.xml").contains("<title>ROR Sitemap for https://www.a.test/</title>"));
    EXPECT_TRUE(file("sitemap.html").contains("<h2 class=\"level2\">/b/</h2>"));
    m_data.ReplacePages(m_site, {{"http://a.test/%C3%BC/"}, {"http://a.test/%c3%bc/b/c.html"}}); // as WordPress links to it
    // %C3 and %c3 are the same byte. The folder /b/ must be cut out correctly whichever spelling
    // the project or the page uses.
    for (const char *site : {"http://a.test/%C3%BC/", "http://a.test/%c3%bc/"}) {
        generate(site);
        EXPECT_TRUE(file("sitemap.html").contains(">/b/</h2>")) << site;
    }
}

TEST_F(Sitemaps, FollowASiteToAnotherServer)
{
    m_data.ReplacePages(m_site, {{"http://www.old.test/"}, {"http://old.test/b?c=1", false}});
    // Remembered for the last check: moving to another server has to change the addresses in
    // place, since new rows would lose the parameters of the pages.
    const int id = m_data.Pages(m_site, false)[0].id;
    m_data.FollowSite(m_site, "http://old.test/");
    EXPECT_EQ(m_data.PageItems(m_site)[1].url, "http://www.old.test/") << "the same server";
    // The change to https is followed, the way back to http isn't, so both rounds expect the same
    // addresses. Both pages then share one host, and the home page sorts first.
    for (const QString site : {"https://old.test/", "http://old.test/"}) { // the latter as a scan has found it
        m_data.FollowSite(m_site, site);
        EXPECT_EQ(m_data.PageItems(m_site)[0].url, "https://old.test/") << site.toStdString();
        EXPECT_EQ(m_data.PageItems(m_site)[1].url, "https://old.test/b?c=1") << site.toStdString();
    }
    m_data.FollowSite(m_site, "https://new.test/");
    EXPECT_EQ(m_data.PageItems(m_site)[0].url, "https://new.test/");
    // Only scheme and host are exchanged, path and query stay.
    EXPECT_EQ(m_data.PageItems(m_site)[1].url, "https://new.test/b?c=1");
    EXPECT_EQ(m_data.Pages(m_site, false)[0].id, id);
}

TEST_F(Sitemaps, AreSplitWhereSearchEnginesTakeNoMore)
{
    m_settings = {.inXML = 2, .inTXT = 1, .inHTML = false, .folder = m_folder.path()};
    QList<TPageItem> pages;
    // Fills the list up to the given count and generates. The numbers start at 100000, so all
    // addresses are equally long and sort in the order they were added. The list is kept between
    // calls, so it must be cleared before a change to shorter addresses.
    const auto add = [&](int count, const QString &rest = {}) {
        while (pages.size() < count)
            pages.append({"http://a.test/" + QString::number(100000 + pages.size()) + rest});
        m_data.ReplacePages(m_site, pages);
        generate("http://a.test");
    };
    add(6000, QString(1800, 'x'));
    // The limit here is the size. An address has 1820 characters and 2 for the line end, so
    // 10485760 / 1822 gives 5755 whole lines in the first list and leaves 245. An XML entry needs
    // more room around the address, hence 5481 and 519. The index counts files, not pages.
    EXPECT_EQ(written(), (QStringList{"sitemap1.xml.gz 5481", "sitemap2.xml.gz 519", "sitemap_index.xml.gz 2", "urllist1.txt 5755", "urllist2.txt 245"}));
    EXPECT_EQ(m_data.Settings(m_site)->balloonMode, 3);
    // Content gives the plain text even of files saved as .gz, so the limit holds before packing.
    for (const TSitemap &sitemap : m_data.Sitemaps(m_site))
        EXPECT_LE(m_data.Content(sitemap.id).size(), 10485760) << sitemap.fileName;
    EXPECT_THAT(m_data.Content(m_data.Sitemaps(m_site)[2].id).toStdString(), testing::HasSubstr("<loc>http://a.test/sitemap2.xml.gz</loc>"));

    pages.clear();
    // Exactly at the limit for the number of entries, so one file still suffices. The second files
    // of the earlier run must be gone from the folder, not just from the records.
    add(50000);
    EXPECT_EQ(written(), (QStringList{"sitemap1.xml.gz 50000", "sitemap_index.xml.gz 1", "urllist1.txt 50000"}));
    EXPECT_EQ(QDir(m_folder.path()).entryList(QDir::Files), (QStringList{"sitemap1.xml.gz", "sitemap_index.xml.gz", "urllist1.txt"}));
    // One page more calls for second files. The files in the folder are the program's own by now,
    // so generate must again get an empty list.
    add(50001); // asks nothing
}

TEST_F(Sitemaps, LeaveNoOtherFormOfAFileBehind)
{
    const auto files = [&] { return QDir(m_folder.path()).entryList({"*.xml*", "*.txt*"}, QDir::Files); };
    m_data.ReplacePages(m_site, {{"http://a.test/"}});
    // Has the name that a packed list would have, but the program never wrote it. It must outlast
    // all three runs.
    platform::writeFile(m_folder.filePath("urllist.txt.gz"), "the user's own");
    m_settings.inROR = false;
    generate("http://a.test/");
    m_settings.inXML = 2;
    generate("http://a.test/");
    // Changing inXML from plain to packed replaces sitemap.xml by sitemap.xml.gz, and the next
    // change goes back. Two forms side by side would leave an outdated one on the server.
    EXPECT_EQ(files(), (QStringList{"sitemap.xml.gz", "urllist.txt", "urllist.txt.gz"}));
    m_settings.inXML = 1;
    m_settings.inTXT = 0;
    generate("http://a.test/");
    // Switching a type off isn't a change of form: urllist.txt stays where it is.
    EXPECT_EQ(files(), (QStringList{"sitemap.xml", "urllist.txt", "urllist.txt.gz"}));
}

TEST_F(Sitemaps, LeaveTheUsersOwnFilesAlone)
{
    // Hides the fixture's generate, which takes any named file as a failure. Here the names are
    // the result to look at.
    const auto generate = [&](bool replacesOthers) { return GenerateSitemaps(m_data, m_site, "http://a.test/", replacesOthers); };
    m_data.SaveSettings(m_site, m_settings);
    m_data.ReplacePages(m_site, {{"http://a.test/"}});
    platform::writeFile(m_folder.filePath("sitemap.html"), "by hand");
    // One foreign file stops the whole run: its name is returned and none of the other files is
    // written either.
    EXPECT_EQ(generate(false), QStringList{"sitemap.html"});
    EXPECT_EQ(QDir(m_folder.path()).entryList(QDir::Files), QStringList{"sitemap.html"});
    EXPECT_EQ(file("sitemap.html"), "by hand");
    EXPECT_TRUE(generate(true).isEmpty());
    // Once replaced with leave, the file counts as the program's own, and the same call passes
    // without a question.
    EXPECT_TRUE(generate(false).isEmpty());
    // Being in the records isn't enough, the content must also be what was written last. The
    // records keep all four files although this run wrote none.
    platform::writeFile(m_folder.filePath("sitemap.xml"), "changed since");
    EXPECT_EQ(generate(false), QStringList{"sitemap.xml"});
    EXPECT_EQ(written().size(), 4);
}

TEST_F(Sitemaps, StayKnownWhenOneCantBeWritten)
{
    m_data.ReplacePages(m_site, {{"http://a.test/"}});
    generate("http://a.test/");
    const QStringList before = written();
    // A folder that has the name of the file makes writing fail. Replacing is allowed in the call
    // below, so that it gets past the question and as far as the writing.
    ASSERT_TRUE(QFile::remove(m_folder.filePath("urllist.txt")) && QDir(m_folder.path()).mkdir("urllist.txt"));
    EXPECT_THROW(std::ignore = GenerateSitemaps(m_data, m_site, "http://a.test/", true), Exception);
    // A failed run must leave the records of the last good one, or the program would no longer
    // know its own files.
    EXPECT_EQ(written(), before);
}

TEST_F(Sitemaps, KeepParametersOfPagesThatStay)
{
    m_data.ReplacePages(m_site, {{"http://a.test/"}, {"http://a.test/old"}, {"http://a.test/b"}});
    std::vector<TPage> pages = m_data.Pages(m_site, false);
    // Sorted by address, index 1 is /b, though it was given last.
    pages[1].priority = 0;
    m_data.SaveParameters(pages);
    // Paths differ by case, so /B is a new page with the usual 4, while /b keeps its 0. The
    // repeated /b counts once, /old disappears, and the unchecked home page isn't among the pages
    // below.
    m_data.ReplacePages(m_site, {{"http://a.test/B"}, {"http://a.test/b"}, {"http://a.test/", false}, {"http://a.test/b"}});
    pages = m_data.Pages(m_site, false);
    ASSERT_EQ(pages.size(), 2);
    EXPECT_EQ(pages[0].url, "http://a.test/B");
    EXPECT_EQ(pages[0].priority, 4);
    EXPECT_EQ(pages[1].priority, 0);
    const QList<TPageItem> items = ReadPageList(GetExportData(m_site)); // what the page-list manager gets, and gives back
    // The exported list also holds the unchecked page, so that the choice survives when the list
    // is given back.
    ASSERT_EQ(items.size(), 3);
    EXPECT_EQ(items[0].url, "http://a.test/");
    EXPECT_FALSE(items[0].checked);
    EXPECT_TRUE(items[1].checked);

    // Scheme and www differ from the stored address, but the path is the same, so /b keeps its
    // priority. /new has no forerunner and starts with 4.
    m_data.ReplacePages(m_site, {{"https://www.a.test/b"}, {"https://www.a.test/new"}}); // the site has moved
    pages = m_data.Pages(m_site, false);
    ASSERT_EQ(pages.size(), 2);
    EXPECT_EQ(pages[0].url, "https://www.a.test/b");
    EXPECT_EQ(pages[0].priority, 0);
    EXPECT_EQ(pages[1].priority, 4);
}

TEST(SitemapSettings, NameAWholeFolder)
{
    TSettings settings;
    settings.inROR = true;
    // Has to be set up before the call that opens the dialog. The relative folder is refused and
    // the dialog stays open, so the second folder can be entered in the same dialog and is the one
    // that is taken.
    inDialog("Sitemaps settings", [](QDialog &dialog) {
        for (const char *folder : {"green tea", "/srv/green tea"}) {
            control<QLineEdit>(dialog, "edFolder").setText(folder);
            press(dialog, QDialogButtonBox::Ok);
        }
    });
    EXPECT_TRUE(EditSitemapSettings(settings));
    EXPECT_EQ(settings.folder, "/srv/green tea");
}

TEST(SitemapDates, TellTheirZone)
{
    // Offsets are in seconds: 19800 is five and a half hours and becomes +05:30, -18000 becomes
    // -05:00. An offset of zero is written with a minus sign.
    const struct { int offset; const char *expected; } cases[] = {
        {0, "2014-05-01T13:05:09-00:00"}, {19800, "2014-05-01T13:05:09+05:30"}, {-18000, "2014-05-01T13:05:09-05:00"}};
    for (const auto &c : cases)
        EXPECT_EQ(Time_ISO_8601(QDateTime({2014, 5, 1}, {13, 5, 9}, Qt::OffsetFromUTC, c.offset)), c.expected);
}

// The tab as its user has it.
class SitemapTab : public Sitemaps
{
protected:
    // The server knows "/" and "/new" but not "/gone", whose stored title lets tests see whether a
    // failed reading spoils what was known. Only "/" tells a date, and its link to /other shows
    // whether links are followed. All data are saved before SetProject, which makes the tab load
    // them.
    SitemapTab()
    {
        m_server.set("/", {.lines = {"Content-Type: text/html", "Last-Modified: Thu, 01 May 2014 10:00:00 GMT"},
                           .body = "<title>Home</title><meta name=description content=First><a href=/other>x</a>"});
        m_server.set("/new", {.lines = {"Content-Type: text/html"}, .body = "<title>New</title>"});
        m_data.ReplacePages(m_site, {{m_server.url("/")}, {m_server.url("/gone")}, {m_server.url("/new")}});
        std::vector<TPage> pages = m_data.Pages(m_site, false);
        pages[1].title = "Was here";
        m_data.SaveResponses(pages);
        m_data.SaveSettings(m_site, m_settings);
        (new QVBoxLayout(&m_window))->addWidget(m_frame);
        m_frame->SetProject(m_site, "Test", m_server.url());
        m_window.show();
    }
    template<class Widget>
    Widget *find(const char *name) const
    {
        return m_window.findChild<Widget *>(name);
    }

    WebServer m_server;
    // A small host window for the tab. While a generation runs it refuses to close, stops the
    // frame and closes by itself later. The widget "projects" is declared before the frame because
    // the frame gets a reference to it and disables it while generating.
    struct Editor : Coreforms::TPluginForm
    {
        using TPluginForm::TPluginForm;
        bool CloseQuery() override
        {
            if (!frame->Generating())
                return true;
            closeWhenDone();
            frame->Stop();
            return false;
        }
        QWidget projects;
        TFrameSitemaps *const frame = new TFrameSitemaps(*this, projects);
    } m_window{std::make_shared<TestPlugin>("Editor"), nullptr};
    // Initialised from m_window and therefore declared after it.
    TFrameSitemaps *const m_frame = m_window.frame;
};

TEST_F(SitemapTab, SavesWhatWasChosenForSeveralPages)
{
    auto *priority = find<QRadioButton>("rbtnPriorityOn");
    // The fields are filled some time after the window is shown. Choosing a value earlier could be
    // overwritten by the first page's own.
    ASSERT_TRUE(QTest::qWaitFor([&] { return priority->isChecked(); }, 20'000)) << "the first page's";
    find<QComboBox>("cbPriority")->setCurrentText("0.9");
    find<QPushButton>("btnSave")->click();
    // The text 0.9 is stored as step 8, one less than its tenths, and 0.8 below as 7.
    EXPECT_EQ(m_data.Pages(m_site, false)[0].priority, 8);
    EXPECT_FALSE(m_data.Pages(m_site, false)[0].modified.isValid()) << "the server hasn't told it yet";
    find<QPushButton>("btnSelectAll")->click();
    // The button lets go when several pages are selected, which here tells that the new selection
    // has arrived in the fields.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !priority->isChecked(); }, 20'000));
    priority->click();
    find<QComboBox>("cbPriority")->setCurrentText("0.8");
    find<QPushButton>("btnSave")->click();
    for (const TPage &page : m_data.Pages(m_site, false)) {
        EXPECT_EQ(page.priority, 7) << page.url;
        // Only the priority was chosen for all pages. The other modes must stay as they were and
        // not be overwritten by what the fields happen to show.
        EXPECT_EQ(page.modifiedMode, FromServer);
        EXPECT_EQ(page.frequencyMode, Written);
    }
}

TEST_F(SitemapTab, DeletesOneFileAfterTheOther)
{
    // Each file exists on disk and in the records, so that the tree can list it and the deletion
    // has something to remove.
    for (const char *name : {"sitemap1.xml", "sitemap2.xml", "sitemap3.xml"}) {
        platform::writeFile(m_folder.filePath(name), "x");
        m_data.PutSitemap(m_site, {.fileName = name}, "x");
    }
    answer("Sitemaps settings", QDialogButtonBox::Ok);
    find<QPushButton>("btnExploreOptions")->click();
    auto &tree = *find<zqStSkinTree::TTree>("SitemapsTree");
    // Relies on the deletion being the last action of the tree.
    QAction &remove = *tree.actions().constLast();
    EXPECT_FALSE(remove.isEnabled()) << "of a whole type";
    // The first level holds the types, the second the files. Deleting is possible only once a file
    // has the focus.
    tree.SetNodeFocused(tree.Root()->shown().front()->shown().front());
    for (const char *next : {"sitemap2.xml", "sitemap3.xml"}) {
        // The answer is prepared before the trigger, because the question blocks it. Afterwards
        // the focus must be on the next file, so the second round can delete without selecting
        // anything.
        answer({}, QDialogButtonBox::Yes);
        remove.trigger();
        EXPECT_EQ(tree.GetNodeFocused()->value(0).toString(), next);
    }
}

TEST_F(SitemapTab, NamesFilesOfAnotherProjectBeforeTheyAreUploaded)
{
    for (const char *name : {"sitemap.xml", "urllist.txt"}) {
        platform::writeFile(m_folder.filePath(name), "x");
        m_data.PutSitemap(m_site, {.fileName = name}, "x");
    }
    // The records still hold "x", so this file no longer matches them, while sitemap.xml does. The
    // question must end with this one name.
    platform::writeFile(m_folder.filePath("urllist.txt"), "another client's");
    answer("Sitemaps settings", QDialogButtonBox::Ok);
    find<QPushButton>("btnExploreOptions")->click();
    inDialog("Confirmation", [](QDialog &question) {
        EXPECT_TRUE(static_cast<QMessageBox &>(question).text().endsWith(":\n\nurllist.txt"));
        // Declining ends the matter before anything is uploaded.
        press(question, QDialogButtonBox::No);
    });
    find<QAbstractButton>("btnUpload")->click();
}

TEST_F(SitemapTab, ListsAddressesAsPeopleReadThem)
{
    // The address is stored percent-encoded, but the tree must show the decoded letters.
    m_data.ReplacePages(m_site, {{m_server.url("/%CF%81%CE%AF%CE%B3%CE%B1%CE%BD%CE%B7")}});
    m_frame->SetProject(m_site, "Test", m_server.url());
    auto &tree = *find<zqStSkinTree::TTree>("PageListTree");
    EXPECT_EQ(tree.Items().cell(*tree.Root()->shown().front(), 0).text, m_server.url("/ρίγανη"));
}

TEST_F(SitemapTab, ItsFieldsFitIntoHalfAScreen)
{
    EXPECT_LE(find<QWidget>("cbDateModification")->parentWidget()->minimumSizeHint().width(), 660) << "or they lie on each other";
}

TEST_F(SitemapTab, GeneratesFromWhatTheSiteTells)
{
    find<QPushButton>("btnGenerate")->click();
    // Checked right after the click, while the generation is still running. The widget is released
    // when it has ended.
    EXPECT_FALSE(m_window.projects.isEnabled()) << "another one would end it";
    ASSERT_TRUE(QTest::qWaitFor([&] { return !m_frame->Generating(); }, 10000));
    EXPECT_TRUE(m_window.projects.isEnabled());
    EXPECT_EQ(find<QTabWidget>("pgcSitemap")->currentIndex(), 1);
    EXPECT_EQ(written().size(), 4);
    const std::vector<TPage> pages = m_data.Pages(m_site, true);
    EXPECT_EQ(pages[0].title + pages[0].description, "HomeFirst");
    EXPECT_EQ(pages[0].modified.toUTC(), QDateTime({2014, 5, 1}, {10, 0}, Qt::UTC));
    // The server doesn't have this page, and a failed reading must not erase the stored title.
    EXPECT_EQ(pages[1].title, "Was here");
    EXPECT_FALSE(pages[2].modified.isValid()) << "the server tells none";
    EXPECT_EQ(file("sitemap.xml").count("<lastmod>"), 1);
    // The link on the home page leads to /other. Only pages of the list are read, so it must never
    // be asked for.
    for (const WebRequest &request : m_server.requests())
        EXPECT_NE(request.path, "/other");

    // What the user has made of one of them is replaced only with leave, and the site isn't read again for that.
    platform::writeFile(m_folder.filePath("sitemap.html"), "by hand");
    const auto scanned = [&] { // the preview loads pages as well
        return std::ranges::count_if(m_server.requests(), [](const WebRequest &request) { return !request.value("User-Agent").contains("QtWebEngine"); });
    };
    // The count for one full generation, taken as the measure for the two that follow.
    const auto requests = scanned();
    for (const auto answer : {QMessageBox::No, QMessageBox::Yes}) {
        bool answered = false;
        QTimer look;
        // The question comes at some moment during the generation, so a timer looks for it every
        // 20 ms. It works inside the question's own event loop, notes whether the file is named,
        // and presses the button of this round.
        QObject::connect(&look, &QTimer::timeout, &look, [&] {
            if (auto *question = qobject_cast<QMessageBox *>(QApplication::activeModalWidget())) {
                answered = question->text().contains("sitemap.html");
                EXPECT_EQ(file("sitemap.html"), "by hand");
                question->button(answer)->click();
            }
        });
        look.start(20);
        find<QTabWidget>("pgcSitemap")->setCurrentIndex(0);
        find<QPushButton>("btnGenerate")->click();
        // Waits for both: the question must have been seen and the run must be over. Only then
        // does the file show whether the answer was respected.
        ASSERT_TRUE(QTest::qWaitFor([&] { return answered && !m_frame->Generating(); }, 10000));
        EXPECT_EQ(file("sitemap.html") == "by hand", answer == QMessageBox::No);
    }
    // Three generations may need at most three times the requests of one. More would mean that a
    // question made the program read the site again.
    EXPECT_LE(scanned(), 3 * requests);

    find<QTabWidget>("pgcSitemap")->setCurrentIndex(0);
    // Gives the fields time to load the selected page before one of them is changed.
    QTest::qWait(300);
    find<QComboBox>("cbPriority")->setCurrentText("0.8");
    find<QPushButton>("btnSave")->click();
    const TPage home = m_data.Pages(m_site, false)[0];
    EXPECT_EQ(home.priority, 7);
    // Saving the priority must not lose the date that the server told during the generation.
    EXPECT_EQ(home.modified.date(), QDate(2014, 5, 1));

    answer("Sitemaps settings", QDialogButtonBox::Ok);
    find<QPushButton>("btnExploreOptions")->click();
    EXPECT_TRUE(m_frame->findChild<QStatusBar *>()->currentMessage().startsWith("Generated sitemaps will be saved to")) << "other files, perhaps elsewhere";
}

TEST_F(SitemapTab, AsksBeforeItFillsTheEmptyPlaceOfADisk)
{
    constexpr int otherClient = 1020;
    const QTemporaryDir otherFolder;
    m_data.ReplacePages(otherClient, {{m_server.url("/")}});
    m_data.SaveSettings(otherClient, {.folder = otherFolder.path()});
    // Recorded but never written to disk, so both folders are empty, as when another disk is
    // mounted at the same place.
    for (const int site : {m_site, otherClient})
        m_data.PutSitemap(site, {.type = mtTXT, .fileName = "urllist.txt"}, "http://a.test/");
    // The order matters. After the No the same folder must be asked about again, and the Yes for
    // it must not count for the other client's folder.
    const struct { int site; QMessageBox::StandardButton choice; } questions[] = {
        {m_site, QMessageBox::No}, {m_site, QMessageBox::Yes}, {otherClient, QMessageBox::No}};
    for (const auto &q : questions) {
        const QString folder = m_data.Settings(q.site)->folder;
        m_frame->SetProject(q.site, "Test", m_server.url());
        bool asked = false;
        // Runs as soon as the click below has opened the question and its event loop turns. A
        // failing ASSERT_TRUE leaves only this lambda, but "asked" then stays false and the test
        // fails all the same.
        QTimer::singleShot(0, &m_window, [&] {
            auto *question = qobject_cast<QMessageBox *>(QApplication::activeModalWidget());
            ASSERT_TRUE(question);
            asked = question->text().contains(folder);
            question->checkBox()->setChecked(true); // "No" settles nothing, and "Yes" is about this folder
            question->button(q.choice)->click();
        });
        find<QPushButton>("btnGenerate")->click();
        EXPECT_TRUE(asked) << q.site;
        ASSERT_TRUE(QTest::qWaitFor([&] { return !m_frame->Generating(); }, 10000));
        // Files may appear only after a Yes.
        EXPECT_EQ(QDir(folder).isEmpty(), q.choice == QMessageBox::No);
    }
}

TEST_F(SitemapTab, TellsWhichPagesTheSiteLacksOrClosesAndReadsTitlesForARorFileAlone)
{
    // The large-preview tag forbids nothing, the second one does, and its name and value are
    // written in mixed case. Each of the three closed pages is closed in another way: by a tag, by
    // robots.txt and by a header.
    m_server.set("/new", {.lines = {"Content-Type: text/html"},
                          .body = "<meta name=robots content=max-image-preview:large><meta name=Googlebot content='NoIndex, follow'><title>New</title>"});
    // The "$" ends the pattern, so only the home page is forbidden and not the whole site.
    m_server.set("/robots.txt", {.body = "User-agent: *\nDisallow: /$"});
    m_server.set("/test", {.lines = {"Content-Type: text/html", "X-Robots-Tag: noindex, nofollow"}, .body = "<title>Test</title>"});
    m_data.ReplacePages(m_site, {{m_server.url("/")}, {m_server.url("/busy")}, {m_server.url("/gone")}, {m_server.url("/new")}, {m_server.url("/staff")}, {m_server.url("/test")}});
    m_server.set("/busy", {.status = 504});
    // Answers properly once it gets a login, and the login is saved below. The page must
    // nevertheless be reported with 401, because visitors have no such login.
    m_server.serve("/staff", [](const WebRequest &request) {
        return request.value("Authorization").isEmpty() ? WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}} : WebAnswer{};
    });
    const platform::SavedLogin login{.server = m_server.url().chopped(1), .realm = "Staff", .user = "ann", .password = "tea"};
    platform::saveLogin(login);
    // Takes the login back even if a check ends the test early, since it would otherwise stay in
    // the store.
    const auto forget = qScopeGuard([&] { platform::removeLogin(login); });
    QString told;
    // Collects the texts of all log messages. "told" is declared first and so outlives the
    // subscription that writes to it.
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    m_data.SaveSettings(m_site, {.inXML = 0, .inTXT = 0, .inROR = true, .inHTML = false, .folder = m_folder.path()});
    std::vector<TPage> pages = m_data.Pages(m_site, false);
    // With the dates left out and only the ROR file wanted, titles remain the reason to read the
    // pages.
    for (TPage &page : pages)
        page.modifiedMode = Left;
    m_data.SaveParameters(pages);
    find<QPushButton>("btnGenerate")->click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !m_frame->Generating(); }, 10000));
    EXPECT_TRUE(file("ror.xml").contains("<title>Home</title>"));
    // Messages may arrive after the generation has ended, so each text is waited for. A page that
    // answers 404 is listed as missing, while the 504 is treated as passing and the page stays as
    // before.
    EXPECT_TRUE(QTest::qWaitFor([&] { return told.contains("list of pages:<br>" + m_server.url("/gone") + " (404"); }));
    EXPECT_TRUE(QTest::qWaitFor([&] { return told.contains("before:<br>" + m_server.url("/busy") + " (504"); }));
    EXPECT_TRUE(told.contains("/staff (401")) << "visitors and search engines can't read it";
    EXPECT_TRUE(QTest::qWaitFor([&] { return told.contains("list of pages:<br>" + m_server.url("/") + "<br>" + m_server.url("/new") + "<br>" + m_server.url("/test")); }));
    // Each page belongs in one report only: /new is closed to search engines but not missing.
    EXPECT_EQ(told.count("/new"), 1);
}

TEST_F(SitemapTab, CallsNoPageGoneWhileAllLeadToALogIn)
{
    const QString ofHotel = QString(m_server.url("/login?to=/robots.txt")).replace("127.0.0.1", "localhost");
    m_server.set("/login?to=/robots.txt", {.status = 511, .body = "Welcome to our hotel"});
    m_server.set("/robots.txt", {.status = 302, .lines = {"Location: " + ofHotel.toUtf8()}});
    // Generates and expects the page among those kept as before, with its 302, and no word of
    // missing pages. Collector and subscription are new for each call, so messages of an earlier
    // round can't satisfy a later one.
    const auto callsNoneGone = [&](const QString &page) {
        QString told;
        const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
        find<QPushButton>("btnGenerate")->click();
        ASSERT_TRUE(QTest::qWaitFor([&] { return !m_frame->Generating(); }, 10000));
        EXPECT_TRUE(QTest::qWaitFor([&] { return told.contains("before:<br>" + m_server.url(page) + " (302"); })) << told.toStdString();
        EXPECT_FALSE(told.contains("gone or moved"));
    };
    // The first round leads to another host, robots.txt included. The second stays on the site and
    // has a readable robots.txt, yet each page is sent to a different address because its own path
    // is appended.
    for (const QByteArray &logIn : {ofHotel.toUtf8(), QByteArray("/password?from=")}) { // a shop that isn't open yet
        for (const QByteArray path : {"/", "/gone", "/new"})
            m_server.set(path, {.status = 302, .lines = {"Location: " + logIn + path}});
        callsNoneGone("/");
        m_server.set("/robots.txt", {.body = "User-agent: *"});
    }
    m_server.set("/", {.body = "Tea"});
    // Now the home page answers and only the others are redirected. A notice that turns up in the
    // middle of a reading must not make them count as moved either.
    for (const char *notice : {"/password", "/maintenance.html"}) { // while its pages are read
        m_server.set("/gone", {.status = 302, .lines = {QByteArray("Location: ") + notice}});
        callsNoneGone("/gone");
    }
}

TEST_F(SitemapTab, KeepsWhatItKnowsWhileEachPageIsAnErrorText)
{
    QString told;
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    // Runs a whole generation and returns the titles stored afterwards, in the order of the pages.
    const auto titles = [&] {
        find<QPushButton>("btnGenerate")->click();
        EXPECT_TRUE(QTest::qWaitFor([&] { return !m_frame->Generating(); }, 10000));
        QStringList all;
        for (const TPage &page : m_data.Pages(m_site, true))
            all += page.title;
        return all;
    };
    const auto answerAllWith = [&](const QByteArray &body) {
        for (const char *path : {"/", "/gone", "/new"})
            m_server.set(path, {.lines = {"Content-Type: text/html"}, .body = body});
    };
    const QStringList known{"Home", "Was here", "New"};
    EXPECT_EQ(titles(), known);
    // All pages answer with status 200 and the same text. Its links lead only to itself, to the
    // home page and to a log-in, which marks it as an error text, so the known titles must stay.
    answerAllWith("<title>Database error</title><a href=#content>Skip</a>Please <a href=/>try</a> later or <a href=/wp-login.php>log in</a>");
    EXPECT_EQ(titles(), known);
    EXPECT_TRUE(QTest::qWaitFor([&] { return told.contains("before:<br>" + m_server.url("/") + " (It leads to no other page"); })) << told.toStdString();
    told.clear();
    // Emptying the list forgets the pages with their titles, so the loop starts without any
    // knowledge.
    m_data.ReplacePages(m_site, {});
    m_data.ReplacePages(m_site, {{m_server.url("/")}, {m_server.url("/gone")}, {m_server.url("/new")}});
    // These pages lead nowhere either, but they load a script, so their text is taken as real. The
    // repeated title must cause no suspicion, and the new one in the last round must replace it.
    for (const char *title : {"Tea shop", "Tea shop", "Teas and cups"}) {
        answerAllWith("<title>" + QByteArray(title) + "</title><div id=app><a href=/>Reload</a></div><script src=/app.js></script>");
        EXPECT_EQ(titles(), QStringList(3, title)) << "where scripts fill the pages";
    }
    // Leaves time for late messages, as their absence means nothing before they could have
    // arrived.
    QTest::qWait(100);
    EXPECT_FALSE(told.contains("It leads to no other page"));
}

TEST_F(SitemapTab, TellsThatSearchEnginesKnowAnotherFile)
{
    QString told;
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    // Form 1 writes sitemap.xml, form 2 sitemap.xml.gz. Neither the first run nor its repetition
    // changes a name, so the message may come only with the third.
    for (const int form : {1, 1, 2}) {
        EXPECT_FALSE(told.contains("is now"));
        m_data.SaveSettings(m_site, {.inXML = form, .inTXT = 0, .inHTML = false, .folder = m_folder.path()});
        find<QPushButton>("btnGenerate")->click();
        ASSERT_TRUE(QTest::qWaitFor([&] { return !m_frame->Generating(); }, 10000));
    }
    EXPECT_TRUE(QTest::qWaitFor([&] { return told.contains("is now sitemap.xml.gz"); }));
}

TEST_F(SitemapTab, TakesItsFolderAlongToAnotherComputer)
{
    const QByteArray home = qgetenv("HOME");
    // Set up before the variable is changed, so that HOME is restored however the test ends. Later
    // tests in the same process depend on it.
    const auto back = qScopeGuard([&] { qputenv("HOME", home); });
    qputenv("HOME", m_folder.path().toUtf8());
    const QString place = "/Documents/My Sorvane Projects/Sitemaps/Tea & Coffee/";
    // A folder below the program's usual place is moved to the home of the present user. Another
    // folder of the old home isn't recognisable as such and stays as stored.
    const struct { QString stored, expected; } cases[] = {
        {"/home/of/ann" + place, m_folder.path() + place}, {"/home/of/ann/sitemaps", "/home/of/ann/sitemaps"}};
    for (int site = 1000; const auto &c : cases) {
        m_data.SaveSettings(++site, {.folder = c.stored});
        m_data.PutSitemap(site, {.type = mtTXT, .fileName = "urllist.txt"}, "http://a.test/");
        // The usual place lies four folders below HOME, so this name would lead back up to HOME
        // itself. The check after the loop makes sure that nothing was written there.
        m_data.PutSitemap(site, {.type = mtTXT, .fileName = "../../../../a.desktop"}, "[Desktop Entry]"); // of a stranger's backup
        m_frame->SetProject(site, "Test", m_server.url());
        EXPECT_EQ(m_data.Settings(site)->folder, c.expected);
    }
    EXPECT_FALSE(QFile::exists(m_folder.filePath("a.desktop")));
    // SetProject has written the recorded file into the moved folder.
    EXPECT_EQ(platform::readFile(m_folder.path() + place + "urllist.txt"), "http://a.test/") << "Quick Upload looks for it there";
}

TEST_F(SitemapTab, KeepsClientsOfOneNameApart)
{
    // The first project takes the plain name. The second finds it in use and gets its host added,
    // so the order of the two is part of the test.
    for (const auto &[site, folder] : {std::pair(1010, "/Sitemaps/Shop/"), std::pair(1011, "/Sitemaps/Shop 1011.test/")}) {
        m_frame->SetProject(site, "Shop", QString("https://%1.test/").arg(site));
        EXPECT_TRUE(m_data.Settings(site)->folder.endsWith(folder)) << m_data.Settings(site)->folder.toStdString();
    }
}

TEST_F(SitemapTab, TellsWhereTheSitemapOfASitesFolderBelongs)
{
    // The place follows from the path of the address: a site that lives in /en/ needs its files
    // there and not in the root directory.
    for (const auto &[address, place] : {std::pair("https://inn.test/en/", " into /en/"), std::pair("https://inn.test/", " into root directory")}) {
        m_frame->SetProject(m_site, "Inn", address);
        EXPECT_TRUE(find<QLabel>("lblPlace")->text().endsWith(place)) << address;
    }
}

TEST_F(SitemapTab, ClosesItsWindowWhenTheStoppedGenerationHasEnded)
{
    // Keeps the generation busy far longer than the waits below last. The window can close in time
    // only if stopping really cuts the request short.
    m_server.set("/new", {.delay = std::chrono::seconds(20)});
    find<QPushButton>("btnGenerate")->click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !m_server.requests().isEmpty(); }));
    // The first attempt is refused, and the generation still counts as running. The window must
    // then close by itself without a second call.
    EXPECT_FALSE(m_window.close());
    EXPECT_TRUE(m_frame->Generating());
    ASSERT_TRUE(QTest::qWaitFor([&] { return !m_window.isVisible(); }));
    // A stopped generation records no files, not even those for which the pages had already been
    // read.
    EXPECT_TRUE(written().isEmpty());
}

TEST_F(SitemapTab, ClosesItsWindowWhenTheDiskFailsMeanwhile)
{
    m_server.set("/new", {.delay = std::chrono::seconds(20)});
    find<QPushButton>("btnGenerate")->click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !m_server.requests().isEmpty(); }));
    // Created only after the first request was seen, so the trouble begins in the middle of the
    // run, and it lasts until the test ends. The window must close nevertheless.
    const SmallFiles broken(0);
    EXPECT_FALSE(m_window.close());
    EXPECT_TRUE(QTest::qWaitFor([&] { return !m_window.isVisible(); }));
}

TEST_F(SitemapTab, StopsWhileItsCrawlStillWaitsInTheQueue)
{
    const auto queue = core::manager<core::IJobManager>("jobqueue");
    // Has to be the same number that the tab uses for its jobs, the negative handle of its first
    // child widget. Otherwise the pause wouldn't hold the crawl back.
    const core::JobGroup crawl = -platform::handleOf(m_frame->findChild<QWidget *>({}, Qt::FindDirectChildrenOnly));
    queue->Pause(crawl);
    find<QPushButton>("btnGenerate")->click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return queue->Counts(crawl).total > 0; }));
    // The job has been queued but can't have started. Stopping must not wait for it to run, or the
    // tab would go on generating for as long as the queue is paused.
    m_frame->Stop();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !m_frame->Generating(); }));
    // The queue is shared through the manager, so the pause is lifted again.
    queue->Resume(crawl);
}

} // namespace
