// The density report and the spider's view, as their reader sees them.
#include "Gradecore/DensityCompare.h"
#include "Gradecore/SEView.h"
#include "WebServer.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QRegularExpression>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace Gradecore;
using testing::HasSubstr;
using testing::Not;

namespace {

// Each test serves its own pages, runs a report job on them and compares the report as plain rows,
// so that changes of layout don't break it.
class WordReports : public testing::Test
{
protected:
    void serve(const QByteArray &path, const QByteArray &html) { m_server.set(path, {.lines = {"Content-Type: text/html"}, .body = html}); }
    QString written(TCompareThread &job)
    {
        // The folder is deleted on return, so the report is read into a string before that. Run is
        // called directly and has finished when the next line looks for the file.
        const QTemporaryDir folder;
        job.PageUrl = m_server.url("/green-tea.HTML");
        // The file's name is appended to this string as it is, hence the slash.
        job.ReportsFolder = folder.path() + u'/';
        job.Run();
        return QString::fromUtf8(platform::readFile(job.ReportsFolder + QDir(folder.path()).entryList({"*.htm"}).value(0)));
    }
    // A line for each row, bars between its cells, brackets around what is marked.
    static std::string rows(QString html)
    {
        // The order matters: line breaks of the source go first, so that those left mark the ends
        // of rows, and bars and brackets are put in before the remaining tags are removed.
        // Entities other than the space stay, so an escaped underscore is compared as it was
        // written.
        html.remove(u'\n').replace("</tr>", "\n").replace(QRegularExpression("</t[dh]><t[dh][^>]*>"), "|");
        html.replace(QRegularExpression("<b style[^>]*>(.*?)</b>"), "[\\1]").remove(QRegularExpression("<[^>]*>"));
        return html.replace("&nbsp;", " ").toStdString();
    }
    QString density(const TDensitySettings &settings, const char *competitor)
    {
        TKeywordDensityCompareThread job;
        job.Settings = settings;
        job.CompetitorUrl = m_server.url(competitor);
        return written(job);
    }

    WebServer m_server;
};

TEST_F(WordReports, SetsTwoPagesPhrasesSideBySide)
{
    serve("/green-tea.HTML", "<title>Green tea and green cups</title>");
    // A word with an underscore in capitals must come out as the page's own text, with the
    // underscore escaped.
    serve("/other", "<title>DEN_BODY</title>");
    // Bit n - 1 of Lengths asks for phrases of n words, so 0b0011 gives one and two.
    const std::string report = rows(density({.Areas = 1 << daTitle | 1 << daBody, .Lengths = 0b0011}, "/other"));
    EXPECT_THAT(report, HasSubstr("/green-tea.HTML|5|1\n"));
    // "and" is left out, so four words count and "green" makes 2 of 4, 50 %. They form three pairs
    // of 33.3 % each, among them "tea green", which reaches across the missing word.
    EXPECT_THAT(report, HasSubstr("A. Title\nOne word\nYour page|Quantity|Density|Competitor|Quantity|Density\n"
                                  "green|2|50.0 %|den&#95;body|1|100.0 %\ntea|1|25.0 %| | | \ncups|1|25.0 %| | | \n"
                                  "Two words\nYour page|Quantity|Density|Competitor|Quantity|Density\n"
                                  "green tea|1|33.3 %| | | \ntea green|1|33.3 %| | | \ngreen cups|1|33.3 %| | | \n"
                                  "B. Body\nOne word\nNone found.\nTwo words\nNone found.\n"));
}

TEST_F(WordReports, WritesPhrasesAsTheirLanguageDoes)
{
    serve("/green-tea.HTML", "<meta charset=utf-8><title>日本茶 ABC コーヒー豆</title>");
    serve("/other", "<title>x</title>");
    // Asks for two, three and four words. Each ideograph counts as a word and is joined to the
    // next without a space, while a space stays beside Latin letters.
    const std::string report = rows(density({.Areas = 1 << daTitle, .Lengths = 0b1110}, "/other"));
    for (const char *phrase : {"日本|", "茶 abc|", "日本茶|", "abc コーヒー豆|"})
        EXPECT_THAT(report, HasSubstr(phrase));
}

TEST_F(WordReports, ShowsThePageAloneBesideADeadCompetitor)
{
    serve("/green-tea.HTML", "<title>Tea</title>");
    // The default locale belongs to the whole process, so it is restored for the tests that
    // follow.
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    QLocale::setDefault(QLocale("de_DE"));
    // Nothing is served at /gone, so the server answers 404. The report must still appear, with
    // the page's own columns alone and the decimal comma of the locale.
    const std::string report = rows(density({.Areas = 1 << daTitle, .Lengths = 1}, "/gone"));
    EXPECT_THAT(report, HasSubstr("/gone|Error 404|Error 404\n"));
    EXPECT_THAT(report, HasSubstr("Phrase|Quantity|Density\ntea|1|100,0 %\n"));
}

TEST_F(WordReports, TakesACompetitorFromTheCacheOnlyForTheSameSettings)
{
    serve("/green-tea.HTML", "<title>Tea</title>");
    serve("/cached", "<title>Old cups</title>");
    // This run only fills the cache. The page then changes, so the words in a later report tell
    // whether it was read again.
    density({.Areas = 1 << daTitle, .Lengths = 0b01}, "/cached");
    serve("/cached", "<title>New cups</title>");
    EXPECT_THAT(rows(density({.Areas = 1 << daTitle, .Lengths = 0b01}, "/cached")), HasSubstr("|old|1|"));
    // Other lengths are other settings, so the cached result doesn't serve and the new page is
    // read.
    EXPECT_THAT(rows(density({.Areas = 1 << daTitle, .Lengths = 0b11}, "/cached")), HasSubstr("|new cups|1|"));
}

TEST_F(WordReports, TellWhereAPageHasLed)
{
    serve("/green-tea.HTML", "<title>Tea</title>");
    serve("/new", "<title>Cups</title>");
    m_server.set("/old", {.status = 301, .lines = {"Location: /new"}});
    // The second round takes the competitor from the cache, where the note on the redirect must
    // have been kept too.
    for (const char *from : {"the web", "the cache"}) {
        const std::string report = rows(density({.Areas = 1 << daTitle, .Lengths = 1}, "/old"));
        EXPECT_THAT(report, HasSubstr("/oldIt redirects to " + m_server.url("/new").toStdString() + ".|1|0\n")) << from;
        // The first and the last occurrence are the same, so the note stands there exactly once.
        EXPECT_EQ(report.find("redirects"), report.rfind("redirects")) << from;
    }
}

TEST_F(WordReports, TellEachTimeWhatACompetitorsPageLacks)
{
    serve("/green-tea.HTML", "<title>Tea</title>");
    serve("/sale/tea", "<link rel=canonical href=/new>");
    serve("/app", "<title>Cups</title><div id=root></div><script src=app.js></script>");
    // Each page is compared twice, since a note given only when the page is first read would be
    // missing from the second report.
    for (const char *run : {"first", "second"}) {
        EXPECT_THAT(rows(density({.Areas = 1 << daTitle, .Lengths = 1}, "/sale/tea")), HasSubstr("Its canonical link names " + m_server.url("/new").toStdString())) << run;
        EXPECT_THAT(rows(density({.Areas = 1 << daTitle, .Lengths = 1}, "/app")), HasSubstr("A script fills the page")) << run;
    }
}

TEST_F(WordReports, ShowsWhatASpiderReads)
{
    serve("/green-tea.HTML", "<title>The Green Tea</title><p>A cup of tea, SE_URL <a href='action://x?%3Cscript%3E'></a><img src=a.png alt='Green ウェブデザイン'>");
    TSEViewThread job;
    job.Engine.ViewFlags = 125;
    job.UserAgent = "Spider";
    // The second keyword contains a word that the view leaves out, and the third has a space that
    // the page lacks. Both must be marked all the same.
    job.KeywordList = {"green tea", "cup of tea", "ウェブ デザイン"};
    job.HighlightKeywords = true;
    const QString report = written(job);
    EXPECT_THAT(rows(report), HasSubstr("A. Head tags\n1. Title\n[Green Tea]\n2. META Description\nNo text found.\n"
                                        "B. All visible text\n[cup tea] SE&#95;URL\n"
                                        "C. Links\nAddress|Link text\naction://x?&lt;script&gt;| \n"
                                        "D. Image ALTs\nImage|Image ALTs\na.png|Green [ウェブデザイン]\nE. Page address\n"));
    EXPECT_THAT(rows(report), HasSubstr(" [green tea]\n"));
    // The address is shown as text only: a link with this scheme must not become one that can be
    // clicked in the report.
    EXPECT_THAT(report.toStdString(), Not(HasSubstr("href=\"action")));
    EXPECT_EQ(m_server.requests().front().value("User-Agent"), "Spider");
}

TEST_F(WordReports, MarksKeywords)
{
    // With exact set, a phrase is marked only as a whole; otherwise each of its words is marked
    // too. "teapot" is never marked, as it merely begins with "tea".
    const struct
    {
        const char *what;
        // One inner list for each keyword. An empty one is a keyword that had nothing but stop
        // words, and it must match nothing.
        QList<QStringList> keywords;
        bool exact;
        const char *marked;
    } cases[] = {
        {"whole phrases", {{"green", "tea"}}, true, "[Green tea] pots green teapot tea"},
        {"any word", {{"green", "tea"}}, false, "[Green tea] pots [green] teapot [tea]"},
        {"the longer first", {{"tea"}, {"tea", "pots"}}, true, "Green [tea pots] green teapot [tea]"},
        {"only stop words", {{}}, false, "Green tea pots green teapot tea"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(rows(SuperColorKW({"Green", "tea", "pots", "green", "teapot", "tea"}, c.keywords, c.exact)), c.marked) << c.what;
}

} // namespace
