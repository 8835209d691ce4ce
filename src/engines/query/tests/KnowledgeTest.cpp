/*
 * Checks what is known about the search engines: which engine serves which purpose, the variables,
 * and the rules that write a request and read the answer. The tests go through TJXSEKBWork and,
 * where they need certain rows, change the SEKB or SEDATA database directly and empty the table
 * again at the end. Rules come as text from GetRules, become a TSERules, give the address for a
 * question, and read a saved page into a TSEPage, which is compared with a text file.
 */
#include "JXSEJobCmn/KBWork.h"
#include "JXSEPars/Rules.h"
#include "fixtures.h"
#include "print.h"
#include <QDir>
#include <gmock/gmock.h>

using namespace JXSEJobCmn;
using testing::ElementsAre;

namespace {

TEST(Knowledge, KeepsGroupsOfEngines)
{
    TJXSEKBWork engines;
    const int group = engines.AddValuesToCacheId({-1604, -2501, -1381, -7});
    // They come back in ascending order, whatever the order they were added in: -2501 moves ahead
    // of -1604.
    EXPECT_THAT(engines.GetValuesFromCacheId(group), ElementsAre(-2501, -1604, -1381, -7));
    // Narrows the group itself, so its number stays valid: -2501 and -7 don't serve -1662 and drop
    // out.
    engines.CheckSEExistsIds(group, -1662, true);
    EXPECT_THAT(engines.GetValuesFromCacheId(group), ElementsAre(-1604, -1381));

    // One icon is there already, so the two engines' icons are appended as 1 and 2. ImageIndex
    // counts from the start of the whole list, not of the group.
    QList<QIcon> images{QIcon()};
    const QList<TSEInfo> infos = engines.GetDescriptionsForCacheIdGroup(group, &images);
    ASSERT_EQ(infos.size(), 2);
    EXPECT_EQ(infos[0].Name, "Google");
    EXPECT_EQ(infos[1].GroupName, "Yahoo!");
    EXPECT_EQ(infos[1].ImageIndex, 2);
    ASSERT_EQ(images.size(), 3);
    EXPECT_FALSE(images[2].pixmap(16).isNull());
    engines.DeleteValuesFromCacheId(group);
    EXPECT_THAT(engines.GetValuesFromCacheId(group), ElementsAre());
}

TEST(Knowledge, LeavesOutWhatIsOnlyForTests)
{
    TJXSEKBWork engines;
    platform::Database database = platform::openDatabase("SEKB");
    // The row marks -1415 as being for tests only. The last argument of both checks below decides
    // whether such engines are left out.
    execute(database, "UPDATE OR INSERT INTO DESCRIPTION_DEBUG VALUES (-1415, 1)");
    EXPECT_TRUE(engines.ChecSEExistsId(-1415, -1659, false));
    EXPECT_FALSE(engines.ChecSEExistsId(-1415, -1659, true));
    const int group = engines.AddValuesToCacheId({-1604, -1415});
    engines.CheckSEExistsIds(group, -1659, true);
    EXPECT_THAT(engines.GetValuesFromCacheId(group), ElementsAre(-1604));
    execute(database, "DELETE FROM DESCRIPTION_DEBUG");
}

TEST(Knowledge, PrefersTheUsersValues)
{
    TJXSEKBWork engines;
    EXPECT_GE(engines.GetVarValue("DBRevision").toInt(), 491);
    EXPECT_NE(engines.GetVarValue("SettingsUnknownKeyword"), "");
    EXPECT_EQ(engines.GetVarValue("none"), "");
    platform::Database user = platform::openDatabase("SEDATA");
    // The same object has already returned the supplied value above, so it mustn't hold on to its
    // first answer.
    execute(user, "INSERT INTO VARS VALUES ('SettingsUnknownKeyword', 'mine')");
    EXPECT_EQ(engines.GetVarValue("SettingsUnknownKeyword"), "mine");
    execute(user, "DELETE FROM VARS");
}

// A pair is checked against the rules that it really uses: one for -1664 against the engine's
// rules for -1659, one for -1661 against those for -1659 and for -1658. The left joins keep pairs
// without rules or a name in the result, where inner joins would silently drop them.
TEST(Knowledge, HasRulesForWhateverItOffers)
{
    platform::Database database = platform::openDatabase("SEKB");
    platform::Transaction transaction(database, platform::Transaction::Read);
    // Some tools are asked as another one, the partner search as one of two. Callers take names from -1659, but for links and partners.
    platform::Query offered(transaction, "SELECT P.SE_ID, P.SEPLUGIN_ID, Q.RULES, N.NAME, R.SE_ID FROM SE_SEPLUGIN P "
        "LEFT JOIN SE_QUERY Q ON Q.SE_ID = P.SE_ID "
        "AND (Q.SEPLUGIN_ID = DECODE(P.SEPLUGIN_ID, -1664, -1659, -1661, -1659, -1665, -1662, P.SEPLUGIN_ID) "
        "OR (P.SEPLUGIN_ID = -1661 AND Q.SEPLUGIN_ID = -1658)) "
        "LEFT JOIN DESCRIPTION_NAME N ON N.ID = P.SE_ID LEFT JOIN SE_SEPLUGIN R ON R.SE_ID = P.SE_ID AND R.SEPLUGIN_ID = -1659");
    int count = 0;
    for (; offered.next(); ++count) {
        const std::string what = std::to_string(offered.integer(0)) + " for " + std::to_string(offered.integer(1));
        EXPECT_NO_THROW(JXSEPars::TSERules{offered.text(2)}) << what;
        EXPECT_NE(offered.text(3), "") << what;
        EXPECT_TRUE(!offered.isNull(4) || offered.integer(1) == -1658 || offered.integer(1) == -1661) << what;
    }
    // With an empty result the loop would check nothing and the test would pass.
    EXPECT_GT(count, 100);
}

// Writes a page in the form of the .txt files. A question about cookies or a refusal ends the text
// at once, as there are no results to list then.
QString described(const JXSEPars::TSEPage &page, const JXSEPars::TSEQuestion &question)
{
    if (const auto &no = page.declining; !no.url.isEmpty())
        return "asks about cookies: " + no.url + ' ' + QString::fromUtf8(no.post) + '\n';
    if (page.refused)
        return "refused\n";
    QStringList lines;
    if (!question.location.isEmpty() && page.data.LocationState == lsApplied)
        lines += "located";
    lines += QString("total %1").arg(page.data.Total);
    if (page.next)
        lines += ("next " + page.nextPage.url + ' ' + QString::fromUtf8(page.nextPage.post)).trimmed();
    for (const TSEResult &result : page.data.Results) {
        // Empty parts go, so a result without a title reads "kind address | text" with no gap
        // between two bars.
        QStringList parts{QString(QChar(result.Kind)) + ' ' + result.Url + (result.SiteOnly ? " (site)" : ""), result.Title, result.Text};
        parts.removeAll("");
        lines += parts.join(" | ");
    }
    return lines.join('\n') + '\n';
}

QString readFile(const QString &name)
{
    QFile file(name);
    // ASSERT_TRUE can't be used in a function that returns a value. A file that doesn't open is
    // reported here and then reads as empty.
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << name;
    return QString::fromUtf8(file.readAll());
}

// A page of each engine, x.html, and beside it in x.txt who is asked what, with which location, and what has to be read.
TEST(Knowledge, ReadsThePagesOfItsEngines)
{
    TJXSEKBWork engines;
    const QDir folder(fixture("engines"));
    const QStringList pages = folder.entryList({"*.html"});
    EXPECT_FALSE(pages.isEmpty());
    for (const QString &name : pages) {
        const QString html = readFile(folder.filePath(name)), expected = readFile(folder.filePath(name).replace(".html", ".txt"));
        // The first line holds the engine, the purpose and perhaps a location, parted by single
        // blanks. The location may be missing, hence value(2), which then gives an empty string.
        const QStringList asked = expected.section('\n', 0, 0).split(' ');
        const JXSEPars::TSERules rules(engines.GetRules(asked[0].toInt(), asked[1].toInt(), 0).value_or(""));
        const JXSEPars::TSEQuestion question{.phrase = "green tea", .location = asked.value(2)};
        EXPECT_EQ(described(rules.parse(html, question, rules.request(question).url), question), expected.section('\n', 1)) << name;
    }
}

TEST(Knowledge, AsksForMentionsOnOtherSitesAndReadsThemAsResults)
{
    TJXSEKBWork engines;
    for (const auto &[engine, page] : {std::pair(-11107, "google"), {-11108, "bing"}, {-11109, "yahoo"}, {-11110, "yandex"}, {-11111, "mojeek"}}) {
        const JXSEPars::TSERules rules(engines.GetRules(engine, -1658, 2).value());
        const QString url = rules.request({.phrase = "www.shop.test/a&b"}).url;
        EXPECT_THAT(url.toStdString(), testing::HasSubstr("=%22shop.test%2Fa%26b%22%20-site%3Ashop.test")) << page;
        // The quoted name is the readable one, müller.test, while site: keeps the xn-- form.
        EXPECT_THAT(rules.request({.phrase = "www.xn--mller-kva.test"}).url.toStdString(),
                    testing::HasSubstr("=%22m%C3%BCller.test%22%20-site%3Axn--mller-kva.test")) << "as people write it";
        const JXSEPars::TSEPage read = rules.parse(readFile(fixture(QString("engines/%1.html").arg(page))), {}, url);
        EXPECT_EQ(read.data.Total > 0, engine != -11109) << page << " (Yahoo! doesn't tell it)";
        EXPECT_FALSE(read.data.Results.isEmpty()) << page;
        EXPECT_FALSE(engines.ChecSEExistsId(engine, -1659, false)) << page;
    }
}

TEST(Knowledge, AsksInTheEditionsLanguage)
{
    TJXSEKBWork engines;
    // Each engine takes the language its own way, by a parameter or by its host name, but the
    // Accept-Language line is the same for all three.
    for (const auto &[engine, parameter] : {std::pair(-2105, "mkt=de-DE"), std::pair(-2011, "hl=de-DE&gl=de"), std::pair(-2205, "//de.")}) {
        const JXSEPars::TSERequest request = JXSEPars::TSERules(engines.GetRules(engine, -1659, 0).value()).request({});
        EXPECT_THAT(request.url.toStdString(), testing::HasSubstr(parameter));
        EXPECT_THAT(request.lines, ElementsAre("Accept-Language: de-DE"));
    }
}

} // namespace
