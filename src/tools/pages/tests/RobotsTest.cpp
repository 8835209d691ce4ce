/*
 * Checks how robots.txt rules and settings are stored per site, turned into text, imported from
 * text, fetched from the web and compared with the file on disk. Each fixture test works on its
 * own site number and temporary folder, changes a data object and then reads the outcome as text,
 * as a list of rules or through a second object that loads the same site. The imports also return
 * a log, and an empty log means that nothing was rejected. The last test writes the generated
 * texts to files and lets Python's own parser judge them, so that reader and writer aren't checked
 * by their own logic alone.
 */
#include "WebServer.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqRobots/RobotsText.h"
#include "zqVaxoUtils/uStorage.h"
#include <QProcess>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace zqRobots;

namespace {

// Gives each test a site number and a root folder of its own. The root matters: without one the
// generated text is empty, as WriteARecordForEachSpider shows at its end.
class Robots : public testing::Test
{
protected:
    Robots()
    {
        // The counter outlives the single fixture, so the first test gets site 1, the next one
        // site 2. Stored rules stay in the database under their site, and a repeated number would
        // let one test see the rules of another.
        static int site = 0;
        m_data.Select(m_site = ++site);
        m_data.params.root = m_folder.path();
    }
    // Looks up the id by the exact agent name, case included. A missing spider throws, which fails
    // the test at once instead of letting it go on with a wrong id.
    int spider(QStringView agent) const
    {
        for (const Spider &spider : m_data.Spiders()) {
            if (spider.agent == agent)
                return spider.id;
        }
        throw Exception("No such spider: " + agent.toString());
    }
    // Builds the text anew at each call from the current state of m_data, so changes that were
    // made without Save are included.
    QString text() const { return BuildRobotsTxt(m_data, m_data.Shown()).text; }

    // Must stay above m_file: members are initialised in the order of their declaration, and
    // m_file asks this folder for its path.
    QTemporaryDir m_folder;
    const QString m_file = m_folder.filePath("robots.txt");
    TRoboDat m_data;
    int m_site;
};

TEST_F(Robots, KeepsSettingsAndRulesOfEachProject)
{
    m_data.params.selected = {spider(u"Googlebot")};
    m_data.params.sitemaps = "";
    m_data.params.crc32 = -5;
    m_data.Save();
    // Comes after Save on purpose. The second object below still finds the rule, so Check has to
    // store it by itself.
    ASSERT_TRUE(m_data.Check({0, "\\a\\", false}, true));

    TRoboDat again;
    // A site number that no fixture reaches stands for a project without any data. Loading it
    // first also proves that nothing of it is left in the object when the real site is selected
    // next.
    again.Select(m_site + 1000);
    EXPECT_TRUE(again.Rules().isEmpty());
    EXPECT_TRUE(again.params.sitemaps.isNull());
    again.Select(m_site);
    EXPECT_EQ(again.params.root, m_folder.path());
    EXPECT_EQ(again.params.selected, m_data.params.selected);
    // A setting that was stored has to come back as not null, while importUrl, which was never
    // set, stays null. The two states must not be mixed up on the way through the database.
    EXPECT_FALSE(again.params.sitemaps.isNull());
    EXPECT_TRUE(again.params.importUrl.isNull());
    EXPECT_EQ(again.params.crc32, -5);
    EXPECT_EQ(again.Rules(), m_data.Rules());
}

TEST_F(Robots, StartInTheFolderOfTheHomePage)
{
    // Only a home page whose folder exists yields a root. The folder "gone" was never created, so
    // that case expects no root, as does a project without a home page.
    const struct { QString page, root; } cases[] = {
        {m_folder.filePath("index.html"), m_folder.path()},
        {m_folder.filePath("gone/index.html"), ""},
        {"", ""},
    };
    // Needs the id of a project that really exists in the other database. The inner block closes
    // query, transaction and database before the loop writes the home page.
    int site = 0;
    {
        platform::Database projects = platform::openDatabase("zqVaxoKrnl.dll");
        platform::Transaction transaction(projects);
        platform::Query first(transaction, "SELECT FIRST 1 ID_SITE FROM SITES");
        ASSERT_TRUE(first.next());
        site = first.integer(0);
    }
    platform::Database robots = platform::openDatabase("zqRobots.bpl");
    for (const auto &c : cases) {
        ASSERT_TRUE(zqVaxoUtils::TZQStorage().WriteVariant(site, "KERNEL/Pomvia", "HomePage", c.page));
        // Stored parameters would win over the home page. With the table emptied, Select has to
        // work out the root afresh in each round.
        platform::execute(robots, "DELETE FROM SITEPARAMS");
        m_data.Select(site);
        EXPECT_EQ(m_data.params.root, c.root) << c.page;
    }
}

TEST_F(Robots, WriteARecordForEachSpider)
{
    const int google = spider(u"Googlebot");
    m_data.params.selected = {google};
    m_data.params.includeSitemaps = true;
    m_data.params.sitemaps = "http://a.test/1.xml\r\n\r\nhttp://a.test/2.xml";
    ASSERT_TRUE(m_data.Check({google, "\\", false}, true));
    // The path holds characters that need care in the file: backslashes become slashes, "#"
    // becomes %23 and the blank %20, which gives /c%23%201/x.html. An unescaped "#" would start a
    // comment there.
    ASSERT_TRUE(m_data.Check({google, "\\c# 1\\x.html", true}, true));
    const RobotsTxt robots = BuildRobotsTxt(m_data, m_data.Shown());
    EXPECT_EQ(robots.text, "# All spiders\nUser-agent: *\nDisallow:\n\n"
                           "# Google\nUser-agent: Googlebot\nAllow: /c%23%201/x.html\nDisallow: /\n\n"
                           "Sitemap: http://a.test/1.xml\nSitemap: http://a.test/2.xml\n");
    // Records cover the two spiders only, the Sitemap lines belong to none. Start and length are
    // positions in the text, so cutting it at the second record must give the part that begins
    // with its heading.
    ASSERT_EQ(robots.records.size(), 2);
    EXPECT_TRUE(robots.text.mid(robots.records[1].start, robots.records[1].length).startsWith("# Google\n"));
    m_data.params.root.clear();
    EXPECT_EQ(text(), "");
}

TEST_F(Robots, KeepTheRecordOfASpiderThatHasLeftTheList)
{
    const int google = spider(u"Googlebot");
    m_data.params.selected = {google};
    m_data.Save();
    ASSERT_TRUE(m_data.Check({google, "\\a\\", false}, true));
    platform::Database robots = platform::openDatabase("zqRobots.bpl");
    // Renames the id directly in the database, in the selection and in the rules alike, as if the
    // list of spiders no longer had it. Select then reloads both. The record survives with its
    // rule, but its heading falls back from "Google" to the agent's name.
    platform::execute(robots, QString("UPDATE SITEPARAMS SET SELECTED = REPLACE(SELECTED, '%1', '9999')").arg(google));
    platform::execute(robots, QString("UPDATE CHECKED SET SPIDER_ID = 9999 WHERE SPIDER_ID = %1").arg(google));
    m_data.Select(m_site);
    EXPECT_EQ(text(), "# All spiders\nUser-agent: *\nDisallow:\n\n# Googlebot\nUser-agent: Googlebot\nDisallow: /a/\n\n");
}

TEST_F(Robots, FollowTheBoxesOfTheFolderTree)
{
    ASSERT_TRUE(m_data.Check({0, "\\a\\b\\", false}, true));
    ASSERT_TRUE(m_data.Check({0, "\\a\\c.html", true}, true));
    ASSERT_TRUE(m_data.Check({1, "\\a\\b\\", false}, true));
    // Check tells whether it changed anything. The folder already has a forbidding rule for spider
    // 0, so neither adding the opposite rule nor removing it, which isn't there, has an effect.
    EXPECT_FALSE(m_data.Check({0, "\\a\\b\\", true}, true));
    EXPECT_FALSE(m_data.Check({0, "\\a\\b\\", true}, false));
    ASSERT_TRUE(m_data.Check({0, "\\a\\", false}, true));
    EXPECT_EQ(m_data.Rules(), (QList<Rule>{{0, "\\a\\c.html", true}, {1, "\\a\\b\\", false}, {0, "\\a\\", false}}));
    ASSERT_TRUE(m_data.Check({0, "\\a\\", false}, false));
    EXPECT_EQ(m_data.Rules().size(), 2);

    const Rule disallow{0, "\\a", false}, allow{0, "\\a", true};
    m_data.ReplaceRules({disallow, allow}); // as an imported text may have them
    EXPECT_TRUE(m_data.Check({0, "\\a\\", false}, false));
    EXPECT_EQ(m_data.Rules(), QList{allow});

    // The root itself becomes a single separator, and folders get one at their end. /site2/a
    // merely begins with the same letters as /site and lies outside it, so it has no rule.
    // FileOfRule goes the opposite way and drops the last separator.
    EXPECT_EQ(RuleOfFile("/site", "/site", true), "\\");
    EXPECT_EQ(RuleOfFile("/site/", "/site/a/b", true), "\\a\\b\\");
    EXPECT_EQ(RuleOfFile("/site", "/site2/a", false), "");
    EXPECT_EQ(FileOfRule("/site/", "\\a\\b\\"), "/site/a/b");
}

TEST_F(Robots, ImportWhatTheyUnderstandAndTellTheRest)
{
    const QString log = ImportRobotsTxt(m_data, "Disallow: /lost\r\nuser-agent: GOOGLEBOT # all of it\r\nUser-Agent : Bingbot\r\n"
                                                "disallow:/not/on/disk/\nDisallow:\nCrawl-delay: 10\nDislike: /y\nContent-Signal: ai-train=no\n"
                                                "Sitemap: http://a.test/s.xml\n"
                                                "sitemap: http://A.test/s.xml\nUser-agent: nobody\nCrawl-delay: 5\nAllow: /x");
    EXPECT_EQ(log, "Syntax errors:\r\nLine 6: \"Dislike: /y\"\r\n\r\n"
                   "Unknown user-agent:\r\nLine 0: \" /lost\"\r\n");
    EXPECT_EQ(text(), "# All spiders\nUser-agent: *\nDisallow:\n\n"
                      "# Google\nUser-agent: Googlebot\nContent-Signal: ai-train=no\nCrawl-delay: 10\nDisallow: /not/on/disk/\n\n"
                      "# Bing\nUser-agent: Bingbot\nContent-Signal: ai-train=no\nCrawl-delay: 10\nDisallow: /not/on/disk/\n\n"
                      "User-agent: nobody\nCrawl-delay: 5\nAllow: /x\n\nSitemap: http://a.test/s.xml\n");
    TRoboDat again;
    again.Select(m_site);
    // Compares what follows the last "/disk/": the record of the unlisted agent and the Sitemap
    // line. Both must have been stored by the import, as the second object knows only the
    // database.
    EXPECT_EQ(BuildRobotsTxt(again, again.Shown()).text.section("/disk/", -1), text().section("/disk/", -1));

    const QList<Rule> rules = m_data.Rules();
    // A text without a single usable line is reported and must not wipe the rules there are. The
    // comparison below also covers building the text with a root that doesn't exist.
    EXPECT_EQ(ImportRobotsTxt(m_data, "<html>\nSitemap of our shop"), "Syntax errors:\r\nLine 0: \"<html>\"\r\nLine 1: \"Sitemap of our shop\"\r\n\r\n");
    m_data.params.root = "/nowhere";
    text();
    EXPECT_EQ(m_data.Rules(), rules);

    const QString address(4000, u'a');
    // The message shows the slash and 99 letters, 100 characters in all, before the dots. Only the
    // long rule is refused. The next one is taken, and it replaces the rules of the earlier
    // import, hence exactly one.
    EXPECT_EQ(ImportRobotsTxt(m_data, "User-agent: *\nAllow: /" + address + "\nDisallow: /b"),
              "Too long:\r\nLine 1: \"/" + address.left(99) + "…\"\r\n\r\n");
    ASSERT_EQ(m_data.Rules().size(), 1);
    EXPECT_EQ(m_data.Rules()[0].path, "\\b");
}

TEST_F(Robots, KeepApartWhatACrawlDelayDoes)
{
    // A Crawl-delay ends the list of agents just as a rule does. Otherwise the next User-agent
    // line would join the group above it, and "nobody" and Bingbot would share delays and rules
    // that aren't theirs.
    EXPECT_EQ(ImportRobotsTxt(m_data, "User-agent: *\nCrawl-delay: 10\n\nUser-agent: nobody\nCrawl-delay: 5\n\nUser-agent: Bingbot\nDisallow: /"), "");
    EXPECT_EQ(text(), "# All spiders\nUser-agent: *\nCrawl-delay: 10\nDisallow:\n\n# Bing\nUser-agent: Bingbot\nDisallow: /\n\n"
                      "User-agent: nobody\nCrawl-delay: 5\nDisallow: \n\n");
}

TEST_F(Robots, AskBeforeTheyTakeAFileMadeElsewhere)
{
    // Follows one file through its states: none yet, made by someone else, written by the program,
    // then changed by hand. Each foreign content is announced once, so the second call in a row
    // returns nothing.
    EXPECT_EQ(ChangedOutside(m_data), "");
    platform::writeFile(m_file, "User-agent: *\n");
    EXPECT_THAT(ChangedOutside(m_data).toStdString(), testing::StartsWith("There is already a file"));
    EXPECT_EQ(ChangedOutside(m_data), "");
    SaveRobotsTxt(m_data, text());
    // The text is built with \n but saved with \r\n. The check after it must nevertheless take the
    // file for the program's own.
    EXPECT_EQ(platform::readFile(m_file), "# All spiders\r\nUser-agent: *\r\nDisallow:\r\n\r\n");
    EXPECT_EQ(ChangedOutside(m_data), "");
    platform::writeFile(m_file, "");
    EXPECT_THAT(ChangedOutside(m_data).toStdString(), testing::StartsWith("The file 'robots.txt' was changed"));
}

TEST_F(Robots, AnnounceOnlySitemapsThatTheFileOrTheUserNames)
{
    m_data.params.sitemaps = "http://a.test/off.xml";
    std::ignore = ImportRobotsTxt(m_data, "Sitemap: http://a.test/1.xml\nSitemap: http://a.test/2.xml");
    // The first import drops the address that was set before. The second one adds to those that an
    // import has brought, so the order of the two calls matters.
    EXPECT_EQ(m_data.params.sitemaps, "http://a.test/1.xml\nhttp://a.test/2.xml");
    std::ignore = ImportRobotsTxt(m_data, "Sitemap: http://a.test/3.xml");
    EXPECT_EQ(m_data.params.sitemaps, "http://a.test/1.xml\nhttp://a.test/2.xml\nhttp://a.test/3.xml");
}

TEST(RobotsOfTheWeb, AreFoundAndFetched)
{
    // Blanks around the address are cut, a missing scheme becomes http, and robots.txt is added
    // unless it is already there.
    EXPECT_EQ(WebAddress(" a.test "), "http://a.test/robots.txt");
    EXPECT_EQ(WebAddress("https://a.test/"), "https://a.test/robots.txt");
    EXPECT_EQ(WebAddress("a.test/robots.txt"), "http://a.test/robots.txt");

    WebServer server;
    server.set("/robots.txt?", {.body = "User-agent: *"});
    EXPECT_EQ(DownloadFromUrl(WebAddress(server.url("/")), nullptr), "User-agent: *");
    // No file at the address and an address that can't be loaded both give an empty text, in
    // contrast to the exceptions below.
    EXPECT_EQ(DownloadFromUrl(server.url("/a/robots.txt"), nullptr), "");
    EXPECT_EQ(DownloadFromUrl("nothing://robots.txt", nullptr), "");
    server.set("/robots.txt?", {.body = "\n<!doctype html><div id=app></div>"});
    EXPECT_THROW(DownloadFromUrl(server.url("/robots.txt"), nullptr), Exception) << "the site's database may be down";
    server.set("/robots.txt?", {.status = 302, .lines = {"Location: " + server.url("/").replace("127.0.0.1", "localhost").toUtf8()}});
    server.set("/", {.body = "<p>Welcome to our hotel"});
    EXPECT_THROW(DownloadFromUrl(server.url("/robots.txt"), nullptr), Exception) << "whether there is one isn't known";
}

TEST_F(Robots, AreReadAlikeByAnotherParser)
{
    const QString python = QStandardPaths::findExecutable("python3");
    if (python.isEmpty())
        GTEST_SKIP() << "python3 is not installed";
    // In each case a text is imported, written out again by the program, and then the agent asks
    // for the address. "allowed" is what the other parser must answer, so a rule lost or misplaced
    // on the way shows up as a wrong answer.
    const struct { const char *what, *imported, *agent, *address; bool allowed; } cases[] = {
        {"no rules", "User-agent: *\nDisallow:", "Bingbot", "/a", true},
        {"whole site", "User-agent: *\nDisallow: /", "Bingbot", "/a", false},
        {"folder", "User-agent: *\nDisallow: /a/", "Bingbot", "/a/b.html", false},
        {"beside the folder", "User-agent: *\nDisallow: /a/", "Bingbot", "/ab.html", true},
        {"allowed inside a forbidden folder", "User-agent: *\nDisallow: /a/\nAllow: /a/b/", "Bingbot", "/a/b/c", true},
        {"forbidden inside an allowed folder", "User-agent: *\nAllow: /a/\nDisallow: /a/b/", "Bingbot", "/a/b/c", false},
        {"own record counts alone", "User-agent: *\nDisallow: /\n\nUser-agent: Bingbot\nDisallow: /a", "Bingbot", "/b", true},
        {"own record without rules", "User-agent: *\nDisallow: /\n\nUser-agent: Bingbot\nDisallow:", "Bingbot", "/b", true},
        {"not named", "User-agent: *\nDisallow: /a\n\nUser-agent: Bingbot\nDisallow:", "Googlebot", "/a", false},
        {"first of a group", "User-agent: googlebot\nuser-agent: bingbot\ndisallow: /a", "Googlebot", "/a", false},
        {"second of a group", "User-agent: googlebot\nuser-agent: bingbot\ndisallow: /a", "Bingbot", "/a", false},
        {"family", "User-agent: googlebot\nDisallow: /a", "Googlebot-Image", "/a", false},
        {"not in our list", "User-agent: *\nDisallow: /\n\nUser-agent: bingbot\nUser-agent: Own bot\nDisallow: /a", "Own bot", "/b", true},
        {"not in our list, forbidden", "User-agent: Own bot\nDisallow: /a\n\nUser-agent: *\nDisallow:", "Own bot", "/a", false},
        {"a forgotten colon", "User-agent: *\nDisallow: /a\n\nUser-agent bingbot\nDisallow: /", "Googlebot", "/b", true},
        {"forgotten in a rule", "User-agent: *\nDisallow /a", "Googlebot", "/a", false},
        {"a usual slip", "User-agent: *\nDissalow: /a", "Googlebot", "/a", false},
        {"a blank for the hyphen", "User-agent: *\nDisallow: /a\n\nUser agent: bingbot\nDisallow: /", "Bingbot", "/b", false},
        {"outside the group", "User-agent: googlebot\nuser-agent: bingbot\ndisallow: /a", "Slurp", "/a", true},
        {"number sign in a name", "User-agent: *\nDisallow: /c%23/", "Bingbot", "/c%23/x", false},
        {"nothing cut at the number sign", "User-agent: *\nDisallow: /c%23/", "Bingbot", "/cx", true},
        {"blank in a name", "User-agent: *\nDisallow: /my%20files/", "Bingbot", "/my%20files/x", false},
        {"a star before the slash, as blogs write it", "User-agent: *\nDisallow: */feed/", "Bingbot", "/feed/", false},
        {"other letters", "User-agent: *\nDisallow: /\u00fc/", "Bingbot", "/%C3%BC/x", false},
    };
    // With -c the script finds its arguments from sys.argv[1] on. The same iterator taken three
    // times cuts them into file, agent and address, so one process answers all cases.
    QStringList arguments{"-c", "import sys, urllib.robotparser\n"
                                "for file, agent, address in zip(*[iter(sys.argv[1:])] * 3):\n"
                                "    parser = urllib.robotparser.RobotFileParser()\n"
                                "    parser.parse(open(file, encoding='utf-8').read().splitlines())\n"
                                "    print(int(parser.can_fetch(agent, 'http://a.test' + address)))\n"};
    for (const auto &c : cases) {
        EXPECT_EQ(ImportRobotsTxt(m_data, QString::fromUtf8(c.imported)), "") << c.what;
        for (const QStringView agent : {u"Googlebot", u"Googlebot-Image", u"Bingbot", u"Slurp"}) { // to be chosen frees none from what all may not read
            if (!m_data.params.selected.contains(spider(agent)))
                m_data.params.selected << spider(agent);
        }
        // The count of arguments makes unique names: it starts at 2 and grows by 3 with each case,
        // which gives files "2", "5", "8" and so on.
        const QString file = m_folder.filePath(QString::number(arguments.size()));
        platform::writeFile(file, text().toUtf8());
        arguments << file << c.agent << c.address;
    }
    QProcess process;
    process.start(python, arguments);
    ASSERT_TRUE(process.waitForFinished());
    const QList<QByteArray> answers = process.readAllStandardOutput().split('\n');
    // Each answer ends with a line break, so splitting leaves one empty piece after the last.
    // Fewer pieces mean that the script failed, and its error output is shown.
    ASSERT_EQ(answers.size(), std::size(cases) + 1) << process.readAllStandardError().toStdString();
    for (size_t i = 0; i < std::size(cases); ++i)
        EXPECT_EQ(answers[i], cases[i].allowed ? "1" : "0") << cases[i].what;
}

} // namespace
