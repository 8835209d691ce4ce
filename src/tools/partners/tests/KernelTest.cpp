/*
 * Exercises the kernel from two sides. Pure functions for addresses, texts and column layouts are
 * run through tables of inputs with their expected results. The database tests create
 * PartnerProject objects, change rows through kernel calls and read them back, sometimes with
 * plain SQL. A project lasts as long as its object, so the scope of a variable decides what exists
 * at a given moment. Sites are shared between projects, while status and notes belong to one
 * project's view of a site.
 */
#include "Allycore/Database.h"
#include "Allycore/DomainMasks.h"
#include "Allycore/KernelEvaluation.h"
#include "Allycore/KernelMail.h"
#include "Allycore/KernelPartners.h"
#include "Allycore/PartnerToolsUnit.h"
#include "Allycore/PartnerValidateURL.h"
#include "Allyscout/ColumnLayout.h"
#include "PartnerEngines.h"
#include "PartnerProject.h"
#include "core/Coreinst.h"
#include "print.h"
#include <future>
#include <gtest/gtest.h>

using namespace Allycore;
using JXSEPhrases::TPhrase;

TEST(Addresses, NameOneSite)
{
    const std::pair<QString, QString> cases[] = {{"A.test", "a.test"}, {"HTTPS://www.a.test/x/y", "a.test"}, {"a.test?x", "a.test"},
        {"me:secret@a.test#top", "a.test"}, {"https://a.test:443/", "a.test"}, {"a.test:8080/x", "a.test:8080"}, {"shop.a.test", "shop.a.test"},
        {"http://xn--e1afmkfd.test/", "пример.test"}, {"ПРИМЕР.test", "пример.test"}, {"/page", ""}, {"", ""}};
    for (const auto &[url, domain] : cases)
        EXPECT_EQ(NormalizeUrl(url, true), domain) << qPrintable(url);
    EXPECT_EQ(NormalizeUrl("HTTP://www.A.test/x?y", false), "www.A.test/x?y");
    EXPECT_EQ(GetUrlWithoutDomain("a.test"), "/");
}

TEST(Addresses, AreValidated)
{
    // A file name such as "Links.htm" looks like a host and has to be refused, while the same name
    // behind "a.test/" is an ordinary path. Port 70000 is refused because ports end at 65535.
    const std::pair<QString, TUrlCode> cases[] = {{"a.test", ucName}, {"https://me:pw@a.test:8443//x,y(1)+z?q=a b#top", ucName}, {"пример.рф/чай", ucName},
        {"हिन्दी.भारत", ucName}, {"192.168.0.1/x", ucNumber}, {"localhost", ucNumber}, {"ftp://a.test", ucScheme}, {"127.0.0.1", ucLoopback},
        {"-a.test", ucHost}, {"a-.test", ucHost}, {"a b.test", ucHost}, {"a..test", ucHost}, {"", ucHost}, {"me@a.test", ucHost}, {"Links.htm", ucHost}, {"a.test/links.htm", ucName},
        {"a.test:8x", ucPort}, {"a.test:70000", ucPort}, {"a.test/a b", ucPath}};
    for (const auto &[url, code] : cases) {
        EXPECT_EQ(ValidateURL(url), code) << qPrintable(url);
        // The sign of the code divides the results: UrlProblem has a text exactly for the negative
        // ones. A new TUrlCode must be put on the proper side of zero.
        EXPECT_EQ(UrlProblem(url).isEmpty(), code >= 0) << qPrintable(url);
    }
}

TEST(Addresses, AreIgnoredAndMasked)
{
    EXPECT_TRUE(IsIgnoredDomain("de.Wikipedia.org"));
    EXPECT_TRUE(IsIgnoredDomain("etsy.com")); // only the shipped list has it
    EXPECT_FALSE(IsIgnoredDomain("notwikipedia.org"));

    const TDomainMasks masks("WWW.a.test\r\n*.b.test, *forum*\nwww.*\nTHÉ.test\n*.xn--80adxhks.xn--p1ai");
    for (const QString domain : {"a.test", "a.test:81", "b.test", "x.b.test", "teaforum.org", "thé.test", "москва.рф"})
        EXPECT_TRUE(masks.MatchesAnyMask(domain)) << qPrintable(domain);
    for (const QString domain : {"x.a.test", "ab.test"})
        EXPECT_FALSE(masks.MatchesAnyMask(domain)) << qPrintable(domain);
    // A mask that can't be used, here an open bracket or an address with a scheme, is reported by
    // an exception instead of being skipped.
    EXPECT_THROW(TDomainMasks("[a"), Exception);
    EXPECT_THROW(TDomainMasks("http://a.test"), Exception);
}

TEST(Addresses, AreBlockedOnlyByRulesForSpiders)
{
    // Directive names ignore case, paths don't, so "/Links" leaves links.html open. The longer
    // rule wins: "Allow: /links" beats "Disallow: /". In the last case bingbot has a group of its
    // own, shared with another agent line, and that group replaces the one for "*".
    const std::pair<QString, bool> cases[] = {{"User-agent: *\nDISALLOW: /links", true}, {"User-agent: *\nDisallow: /Links", false},
        {"User-agent: Badbot\nDisallow: /", false}, {"User-agent: bingbot\nDisallow: /", true}, {"User-agent: *\nDisallow: /\nAllow: /links", false},
        {"User-agent: *\nDisallow: /\n\nUser-agent: Googlebot\nUser-agent: bingbot\nAllow: /", false}};
    for (const auto &[robots, blocked] : cases)
        EXPECT_EQ(BlockedByRobotsTxt("a.test/links.html", robots), blocked) << qPrintable(robots);
}

TEST(Texts, AreCleanedAndSearched)
{
    EXPECT_EQ(CleanText(" <b>Tea</b>\t&amp;\n more "), "Tea & more");
    // The words of a phrase may stand in any order and case with others between them, but they
    // must match whole words, which is why "teapots" doesn't contain "tea" below. Arabic articles
    // are passed over, and Japanese is found although its text has no spaces.
    EXPECT_TRUE(KeywordsExistsInStr("Tea, GREEN and fresh", "green tea"));
    EXPECT_TRUE(KeywordsExistsInStr("الشاي الأخضر", "شاي أخضر")) << "with its articles";
    EXPECT_TRUE(KeywordsExistsInStr("東京のウェブデザイン会社", "ウェブ デザイン"));
    for (const auto &[text, phrase] : {std::pair("Green teapots", "green tea"), {"אתה ירוק", "תה ירוק"}})
        EXPECT_FALSE(KeywordsExistsInStr(text, phrase)) << text;
}

TEST(Layouts, AreReadAsWritten)
{
    using namespace Allyscout;
    const QList<TColumnsParams> columns{{1, true, 1, 220}, {2, false, 0, 80}};
    EXPECT_EQ(SetColumns(columns), "1,-1,1,220; 2,0,0,80; ");
    EXPECT_EQ(GetColumns(SetColumns(columns)), columns);
    // Damaged layouts still give usable columns: "3,x,y" keeps its id and gets true, 0 and the
    // width 150 for what can't be read, while the lone "4" yields no column.
    EXPECT_EQ(GetColumns("3,x,y; 4"), QList({TColumnsParams{3, true, 0, 150}}));
}

TEST(Projects, SurviveANewAddress)
{
    const PartnerProject project;
    PartnerEngines::profile(project.Id, "Teas", {}, {"leaf.test"});
    PartnerSetActive(project.Id, "friend.test", project.add("friend.test", ssPartner));
    QStringList told;
    // The subscription collects log texts by reference, so told has to be declared before it and
    // outlive it.
    const core::Subscription log("log::messages", [&](const auto &, int, const QVariant &item) { told += fromVariant<core::ILogItem>(item)->Record().text; });
    // The first address is the project's present one, the second moves it, the third repeats the
    // move. AddProject returns false in the three cases because the project already exists, and
    // only the real move may be logged.
    for (const QString url : {"https://tea.test/", "https://new.test/", "https://new.test/"})
        EXPECT_FALSE(AddProject(project.GlobalId, url));
    // Gives queued log messages the chance to arrive before they are counted.
    QCoreApplication::processEvents();
    ASSERT_EQ(told.size(), 1) << "partners still link to the former domain";
    EXPECT_TRUE(told[0].contains("from tea.test to new.test")) << qPrintable(told[0]);
    EXPECT_EQ(GetProjectID("https://new.test/"), project.Id);
    // The project's own domain stands among the competitors and has followed the move, so tea.test
    // is no longer listed.
    EXPECT_EQ(GetProfileInfo(project.Id, "Teas")->Competitors, "leaf.test\r\nnew.test\r\n");
}

TEST(Projects, OpenWhileASearchWrites)
{
    const PartnerProject project;
    const QString url = GetProjectUrl(project.Id);
    // Declared outside the callback on purpose. The destructor of a future from std::async waits
    // for its thread, so inside the callback a blocked OpenProject would hang the test instead of
    // failing after 20 seconds.
    std::future<int> opened;
    Write([&] {
        opened = std::async(std::launch::async, [&] { return OpenProject(project.GlobalId, url); });
        EXPECT_EQ(opened.wait_for(std::chrono::seconds(20)), std::future_status::ready);
    });
    EXPECT_EQ(opened.get(), project.Id);
}

TEST(Projects, ShareSitesButNotTheirStanding)
{
    const PartnerProject stays("http://one.test/");
    {
        // The inner scope ends this project, and the checks behind it look at what is left.
        const PartnerProject goes("http://two.test/");
        // Both spellings normalise to shared.test, so the two projects must get the same site id.
        EXPECT_EQ(goes.add("http://WWW.shared.test/x", ssPartner), stays.add("shared.test"));
        goes.add("alone.test");
        SetSiteNotes(goes.Id, "shared.test", "Заметка");
        SaveFilter(goes.Id, {.Name = "Mine"});
        // Adding a site the project already has must not reset its status: it stays ssPartner.
        AddSite(goes.Id, "shared.test", ssNotReviewed, false, false);
        EXPECT_EQ(GetSiteStatus(goes.Id, "shared.test"), ssPartner);
        EXPECT_EQ(GetSiteInfo(goes.Id, "shared.test").Notes, "Заметка");
        EXPECT_EQ(GetSiteInfo(stays.Id, "shared.test").Notes, "");
        // alone.test exists, but only in the other project. Writing notes for it here has to throw
        // rather than lose them silently.
        EXPECT_THROW(SetSiteNotes(stays.Id, "alone.test", "lost"), Exception);
    }
    // A site goes with the last project that holds it. shared.test survives here because stays
    // still has it, and disappears when it is deleted there too.
    EXPECT_THROW(GetSiteId("alone.test"), Exception);
    EXPECT_EQ(SelectValue("SELECT COUNT(*) FROM FILTER_VIEW").toInt(), 3);
    DeleteSite(stays.Id, GetSiteId("shared.test"));
    EXPECT_THROW(GetSiteId("shared.test"), Exception);
}

TEST(Sites, TakeTheirLettersAndAgreementsAlong)
{
    const PartnerProject mine, other("http://other.test/");
    for (const PartnerProject *project : {&mine, &other}) {
        AddLetterToHistory(project->Id, project->add("shared.test", ssPartner), {}, "Hello", "ann@shared.test");
        AddAgreement(project->Id, "shared.test");
    }
    DeleteSite(mine.Id, GetSiteId("shared.test"));
    // The table name is joined into the text because SQL parameters can stand for values only, not
    // for names.
    for (const QString table : {"LETTER", "AGREEMENT"})
        EXPECT_EQ(SelectIds("SELECT ID_PROJECT FROM " + table + " WHERE ID_SITE = :S", {{"S", GetSiteId("shared.test")}}), QList{other.Id});
}

TEST(Sites, ChangeTogetherOrNotAtAll)
{
    const PartnerProject project;
    project.add("a.test", ssPartner);
    ExecSql("UPDATE PROJECT_SITE SET ACTIVE_PARTNER = 1 WHERE ID_PROJECT = :P", {{"P", project.Id}});
    // The known site comes first, so its change has to be rolled back when the unknown one throws.
    EXPECT_THROW(ChangeStatus({"a.test", "unknown.test"}, ssTrash, project.Id), Exception);
    EXPECT_EQ(GetSiteStatus(project.Id, "a.test"), ssPartner);
    ChangeStatus({"a.test"}, ssPostponed, project.Id);
    // Leaving the partner status also clears ACTIVE_PARTNER, which was set by hand above.
    EXPECT_EQ(SelectIds("SELECT ACTIVE_PARTNER FROM PROJECT_SITE WHERE ID_PROJECT = :P", {{"P", project.Id}}), QList{0});
}

TEST(Sites, KeepTheHigherFigure)
{
    const PartnerProject project;
    project.add("a.test");
    // The last argument tells whether a lower figure may replace a higher one. With false, 7 is
    // refused after 65536 and the call returns false; with true, further down, it is taken.
    EXPECT_TRUE(SetTrafficRank("a.test", 65536, false));
    EXPECT_FALSE(SetTrafficRank("a.test", 7, false));
    // Five thousand million doesn't fit an int, so the figure is held at INT_MAX instead of
    // wrapping round.
    EXPECT_TRUE(SetBacklinksGoogle("a.test", 5'000'000'000));
    SetSiteMetaInfo("a.test", "Old", "", "", 4);
    // Without the last argument the stored link count of 4 stays. The title of 3000 letters is cut
    // to MaxLine.
    SetSiteMetaInfo("a.test", QString(3000, u'я'), "", "");
    const TSiteInfo info = GetSiteInfo(project.Id, "a.test");
    EXPECT_EQ(QStringList({info.TrafficRank, info.BacklinksGoogle, info.OutboundLinks, info.PageRank}), QStringList({FormatCount(65536), FormatCount(INT_MAX), "4", "-"}));
    EXPECT_EQ(info.Title.size(), MaxLine);
    EXPECT_TRUE(SetTrafficRank("a.test", 7, true));
    EXPECT_THROW(SetPageRank("unknown.test", 1, false), Exception);
    DeleteSiteInfo("a.test");
    EXPECT_EQ(GetSiteInfo(project.Id, "a.test").Title, "-");
}

TEST(Profiles, AreEditedAndCopied)
{
    const PartnerProject project, other("http://other.test/");
    PartnerEngines::profile(other.Id, "Teas", {"coffee"});
    TSearchProfile teas = PartnerEngines::profile(project.Id, "Teas", {"green", "black", "white"}, {"leaf.test"});
    // One keyword is deleted, one unchecked and one left alone. The copy therefore holds two
    // keywords, but info lists only the checked "white".
    teas.Keywords[0].State = TPhrase::Deleted;
    teas.Keywords[1].Checked = false;
    teas.Competitors[0] = {.Text = "leaf.test", .Description = "Лист", .Mark = 3, .Id = teas.Competitors[0].Id, .State = TPhrase::Changed};
    SaveProfile(teas);
    SaveProfileAs("Teas", "Copy", -1, project.Id);
    // The copy is read after its source has gone, so it must have rows of its own. The profile of
    // the same name in the other project has to stay, as the last check shows.
    DeleteProfile("Teas", project.Id);

    const TProfileInfo info = *GetProfileInfo(project.Id, "Copy");
    EXPECT_EQ(info.Keywords, "white\r\n");
    EXPECT_TRUE(info.Summary.endsWith("SEs: 3, Keywords: 1, Competitors: 2"));
    TSearchProfile copy = *LoadProfile(project.Id, "Copy");
    EXPECT_EQ(copy.Keywords.size(), 2);
    EXPECT_EQ(copy.Competitors[0].Description, "Лист");
    EXPECT_TRUE(IsProfileValid(project.Id, "Copy"));
    // "white" was the last checked keyword. A profile without a checked keyword isn't valid, even
    // though it still has two.
    copy.Keywords[1].Checked = false;
    SaveProfile(copy);
    EXPECT_FALSE(IsProfileValid(project.Id, "Copy"));
    EXPECT_TRUE(IsProfileValid(other.Id, "Teas"));
}

TEST(Engines, FollowTheKnowledgeBase)
{
    // Both calls run before the queries, which read the tables as these leave them. Only
    // membership is checked, so additional engines don't break the test.
    CheckSEList();
    CheckSeIndexList();
    const QList<int> engines = SelectIds("SELECT ID FROM SE");
    EXPECT_TRUE(engines.contains(-1604) && engines.contains(-11107));
    EXPECT_TRUE(SelectIds("SELECT ID FROM INDEXSE").contains(-1415));
    EXPECT_EQ(GetSeName(-1415), "Bing");
}
