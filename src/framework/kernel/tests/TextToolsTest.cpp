/*
 * Runs the text tools over inputs and the exact results expected, from splitting, padding, hex
 * digits and line wrapping to files, locks and CSV. The later tests follow lists on their way in
 * and out: SplitCsvLine and CsvLine handle single lines, AddressList reads addresses with their
 * names, and CsvAsCopied turns a file into text from which TextColumn takes the wanted column. The
 * loops add the input or a few words on the case to the failure message, as one check serves a
 * whole table. Two tests touch the disk, in the temporary folder and in a folder of their own.
 */
#include "platform/objects/Exception.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqUtils/Csv.h"
#include "zqUtils/STStringUtils.h"
#include "zqUtils/gvMisc.h"
#include <QProcess>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace zqUtils;

namespace {

TEST(TextTools, CountAndTakeTokens)
{
    // Tokens are counted from 1, and an empty text still has one. Merging joins neighbouring
    // delimiters but doesn't drop those at the ends: ,a, keeps an empty token before and behind a,
    // so three in all.
    const struct { const char *text; bool merge; QStringList expected; } cases[] = {
        {"", false, {""}},
        {"a,,b", false, {"a", "", "b"}},
        {"a,,b", true, {"a", "b"}},
        {",a,", true, {"", "a", ""}},
    };
    for (const auto &c : cases) {
        const QString text = c.text;
        EXPECT_EQ(NumToken(text, u',', c.merge), c.expected.size()) << c.text;
        // Goes one past the end: there value(i) gives an empty string, which Token must give as
        // well instead of failing.
        for (int i = 0; i <= c.expected.size(); ++i)
            EXPECT_EQ(Token(text, u',', i + 1, c.merge), c.expected.value(i)) << c.text << i;
    }
}

TEST(TextTools, PassTokensUntilOneIsTaken)
{
    // A delimiter at the end opens no further token here, unlike in Token: a,,b, passes a, an
    // empty one and b. An empty text passes nothing, so the callback isn't called at all.
    const struct { const char *text; bool skip; QStringList expected; } cases[] = {
        {"a,,b,", false, {"a", "", "b"}},
        {"a,,b,", true, {"a", "b"}},
        {"", false, {}},
        {"a,stop,b", false, {"a", "stop"}},
    };
    for (const auto &c : cases) {
        QStringList passed;
        // Notes the token before it decides, so the one that stops the walk is in the list and b
        // behind it isn't.
        const auto take = [&](const QString &token) { passed << token; return token == "stop"; };
        const bool taken = TokenEval(c.text, u',', take, c.skip);
        // The result says whether the callback took a token, not whether there were any.
        EXPECT_EQ(taken, passed.contains("stop"));
        EXPECT_EQ(passed, c.expected) << c.text;
    }
    // Positions count from 1, and 0 means not found. Case matters, and an empty list holds one
    // empty item, which is found at 1.
    EXPECT_EQ(StrInList("x;y", "y", u';'), 2);
    EXPECT_EQ(StrInList("x;y", "Y", u';'), 0);
    EXPECT_EQ(StrInList("", "", u';'), 1);
}

TEST(TextTools, CutAndPad)
{
    QString text = "a::b::c", right;
    // text is both the source and the place for the left part, so the right part mustn't be taken
    // from it once it is overwritten. The cut is at the first separator; the second stays in b::c.
    SplitPos(text, "::", text, right);
    EXPECT_EQ(text + "|" + right, "a|b::c");
    EXPECT_EQ(Before("abc", "x") + After("abc", "x") + After("abc", ""), "abcabc");
    // The width counts digits, not the minus: -5 becomes -005. A number that is longer, such as
    // 12345, isn't cut.
    EXPECT_EQ(ZStr(7, 3) + ZStr(-5, 3) + ZStr(12345, 3), "007-00512345");
    // Each of the three forbidden characters becomes a space rather than nothing, so a/b doesn't
    // turn into ab.
    EXPECT_EQ(CorrectFileName("a/b:c?.txt"), "a b c .txt");
    EXPECT_EQ(GetToken("b", "<b x>"), 4);
    // 0 means that the tag doesn't open the text, though it stands further on.
    EXPECT_EQ(GetToken("b", "b <b>"), 0);
    EXPECT_EQ(GetCloseToken(4, "<b x/>"), 1);
    // Goes there and back, so the spelling that BoolToStr uses may change as long as StrToBool
    // reads it. A word such as yes throws instead of counting as false.
    EXPECT_TRUE(StrToBool(BoolToStr(true)));
    EXPECT_THROW(StrToBool("yes"), Exception);
}

TEST(TextTools, WriteBytesAsDigits)
{
    // The length is given because the first byte is zero, where a C string would end. Digits are
    // written in capitals, and small ones are read as well.
    EXPECT_EQ(BufToHex(QByteArray("\0\xff", 2)), "00FF");
    EXPECT_EQ(HexToBuf("00ff"), QByteArray("\0\xff", 2));
    // Joined, the three give one byte: 0a is 10, the newline. A digit without its partner is
    // dropped, and 0g gives nothing instead of a wrong byte.
    EXPECT_EQ(HexToBuf("0g") + HexToBuf("0") + HexToBuf("0a0"), "\n");
}

TEST(TextTools, WrapLines)
{
    // A break goes behind a space, which stays at the end of its line. A word longer than the
    // column isn't cut. A break that is already there starts the count anew: a|bbb ccc is broken
    // once more, behind bbb and not before it.
    const struct { const char *line; int column; const char *expected; } cases[] = {
        {"aaa bbb ccc", 5, "aaa |bbb |ccc"},
        {"aaa bbb ccc", 20, "aaa bbb ccc"},
        {"aaabbbccc d", 5, "aaabbbccc d"},
        {"a|bbb ccc", 5, "a|bbb |ccc"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(WrapText(c.line, "|", " ", c.column), c.expected) << c.line;
}

TEST(TextTools, FindAndDeleteFiles)
{
    // TempFileName also creates the file: the lines below find it and delete it without writing it
    // first.
    const QString name = TempFileName();
    EXPECT_TRUE(name.startsWith(TempPath() + "tmp"));
    // Takes away the right to write, which must neither look like a lock nor keep ForceDeleteFile
    // from its work.
    QFile::setPermissions(name, QFile::ReadOwner);
    // The folder may hold other files that begin with tmp, so the mask alone proves nothing; the
    // full path does. EnumFiles is true once the callback takes a file.
    const auto isIt = [&](const QFileInfo &file) { return file.filePath() == name; };
    EXPECT_TRUE(EnumFiles(TempPath() + "tmp*", isIt));
    EXPECT_FALSE(FileLocked(name));
    EXPECT_TRUE(ForceDeleteFile(name));
    // The file is gone by now, and deleting nothing counts as a failure.
    EXPECT_FALSE(ForceDeleteFile(name));
    EXPECT_FALSE(EnumFiles(TempPath() + "tmp*", isIt));
    // Drops the folder and only the last extension; the dot in the folder's name plays no part.
    EXPECT_EQ(JustFileName("/a.b/c.d.e"), "c.d");
    EXPECT_EQ(WinErrorToStr(123456), "");
}

TEST(TextTools, LibreOfficesNoteOfAFileCountsUntilACrash)
{
    const QTemporaryDir folder;
    const QString name = folder.filePath("a.xls");
    platform::writeFile(name, "");
    // A note by this computer counts only while LibreOffice runs here. pidof ends with 0 if it
    // finds the process, so the second case expects whatever is true on the machine that runs the
    // test.
    const bool isRunning = QProcess::execute("pidof", {"soffice.bin"}) == 0; // here, now
    // The notes name a user, computer, time and profile, divided by commas. %1 becomes this
    // computer's name: with -of-ann behind it that is another computer, whose programs can't be
    // seen from here, so its note counts; with .lan it is this one with its domain. Comparing only
    // the beginnings of the names would mix up the two.
    const struct { const char *what, *note; bool isLocked; } cases[] = {
        {"a colleague's", ",ann,%1-of-ann,28.12.2026 22:10,file:///home/ann/.config/libreoffice/4;", true},
        {"left by a crash", ",ann,%1.lan,28.12.2026 22:10,file:///home/ann/.config/libreoffice/4;", isRunning}};
    for (const auto &c : cases) {
        // LibreOffice keeps its note beside the document, under the document's name between
        // .~lock. and #.
        platform::writeFile(folder.filePath(".~lock.a.xls#"), QString(c.note).arg(QSysInfo::machineHostName()).toUtf8());
        EXPECT_EQ(FileLocked(name), c.isLocked) << c.what;
    }
}

TEST(CsvLines, AreSplit)
{
    // Delimiters at the end count: a;;b; has four fields. Within quotes a doubled quote stands for
    // one, and a delimiter is plain text. What follows the closing quote up to the next delimiter
    // is dropped, and quotes that never end reach to the end of the line.
    const struct { const char *what, *line; QStringList fields; } cases[] = {
        {"plain", "a;b", {"a", "b"}},
        {"empty ones", "a;;b;", {"a", "", "b", ""}},
        {"a delimiter and quotes inside", R"(a;"b;""c""";d)", {"a", "b;\"c\"", "d"}},
        {"more after the quotes", R"("a" x;b)", {"a", "b"}},
        {"no end of the quotes", R"(a;"b)", {"a", "b"}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(zqUtils::SplitCsvLine(c.line, u';'), c.fields) << c.what;
}

TEST(AddressLists, AreReadAsPeopleWriteThem)
{
    // The chosen delimiter is a wish that the text can overrule: with a comma chosen, lines
    // divided by semicolons are still split there. The address column is found by its contents,
    // behind names, numbers, dates or mail addresses. Ranks such as 5 aren't names, yet 24 below
    // the caption Name is one. Where both columns hold addresses, usualColumn decides: 1 takes the
    // second as the address and the first as its name.
    const struct { const char *what, *file; char chosen; const char *last; int usualColumn = 0; } cases[] = {
        {"as chosen", "a.test;Tea, cups\nb.test;b, c", ';', "b.test|b, c"}, {"addresses alone", "a.test\r\nb.test\r\n", '|', "b.test|"},
        {"from another country", "a.test\nc.test;Cups, pots\nb.test;Tea", ',', "b.test|Tea"}, {"with tabs", "a.test\tTea, cups", ';', "a.test|Tea, cups"},
        {"below a title", "Clients, 2026\na.test;Tea\nb.test;Cups", ';', "b.test|Cups"},
        {"behind their names", "Client;Town;Website\nSt. Ann;York;a.test\n ; ;\nDr.Bob;;https://b.test/?a=1", ';', "https://b.test/?a=1|Dr.Bob"},
        {"none", "Client;Website\nAnn;a.test\nBob;", ';', "|Bob"}, {"of the company", "intranet;Ours", ';', "intranet|Ours"},
        {"one without a name", "Ann\ta.test\n\tb.test", ';', "b.test|"}, {"named after them", "dir.test;https://dir.test/add", ';', "https://dir.test/add|dir.test", 1},
        {"numbered", "No.,Name,Website\n1,Tea,a.test\n2,24,b.test", ',', "b.test|24"}, {"beside an empty column", ";a.test;Tea\n;b.test;Cups", ';', "b.test|Cups"},
        {"with their ranks", "a.test;3\nb.test;5", ';', "b.test|"}, {"behind mail addresses", "ann@a.test;a.test;Tea\nbob@b.test;b.test;Cups", ';', "b.test|Cups"}, {"behind dates", "2026-01-05;Tea;a.test\n05/02/26;24;b.test\n6.2.2026;Cups;c.test", ';', "c.test|Cups"}};
    for (const auto &c : cases) {
        // Only the last row is compared, which needs a list that isn't empty. A row without an
        // address still counts, as Bob shows with nothing before the bar.
        const zqUtils::TListedAddress last = zqUtils::AddressList(c.file, QLatin1Char(c.chosen), c.usualColumn).last();
        EXPECT_EQ(last.Address + '|' + last.Name, c.last) << c.what;
    }
}

TEST(CsvLines, RunNoFormulasAndKeepFigures)
{
    // Spreadsheets take a leading =, +, - or @ for a formula, and an apostrophe before it keeps it
    // text. Signed figures stay as they are, with a point or a comma and with a percent sign, as
    // does a lone sign; +7-900 would be calculated, so it gets the apostrophe.
    const struct { const char *text, *field; } cases[] = {
        {"=1+1", "'=1+1"}, {"+7-900", "'+7-900"}, {"-1+2%", "'-1+2%"}, {"@a", "'@a"}, {"-2.5", "-2.5"}, {"-32 %", "-32 %"}, {"+1,7%", "+1,7%"}, {"+", "+"}, {"-", "-"}};
    for (const auto &c : cases) {
        EXPECT_EQ(zqUtils::CsvLine({c.text}, QLocale("de")), '"' + QByteArray(c.field) + "\"\r\n") << c.text;
        // The apostrophe is taken off again in reading, so a text survives the way out and back.
        EXPECT_EQ(zqUtils::SplitCsvLine(c.field, u';'), QStringList(c.text)) << "read again";
    }
}

TEST(CsvLines, AreDividedAsSpreadsheetsOfTheCountryDo)
{
    // The delimiter can't be told from the decimal sign alone: Swiss German writes decimals with a
    // point, as English does, and still gets the semicolon.
    const std::pair<const char *, const char *> cases[] = {{"en_US", "\"a\",\"b\"\r\n"}, {"de_DE", "\"a\";\"b\"\r\n"}, {"de_CH", "\"a\";\"b\"\r\n"}};
    for (const auto &[locale, line] : cases)
        EXPECT_EQ(zqUtils::CsvLine({"a", "b"}, QLocale(locale)), line) << locale;
    const QLocale arabic("ar_EG");
    // The locale writes the date with Arabic digits and marks of direction; the field has to hold
    // plain digits and slashes.
    EXPECT_EQ(zqUtils::CsvLine({arabic.toString(QDate(2026, 12, 31), QLocale::ShortFormat)}, arabic), "\"31/12/2026\"\r\n") << "no spreadsheet knows its marks";
}

TEST(CopiedRows, BecomeTheirTexts)
{
    // Invisible marks go, but the half-space in the Persian word is part of its spelling and
    // stays. Bullets are taken off a list of several lines, while a lone line with a dash, or
    // lines where one dash is the minus of -5, are left as they are. The bulleted list keeps its
    // own line ends, carriage returns included; a column taken from rows comes joined by plain
    // newlines.
    const struct { const char *what, *copied, *texts; } cases[] = {
        {"addresses below captions", "Page URL\tSize\nhttp://a.test/1\t15", "http://a.test/1"},
        {"addresses alone", "a.test\t5\nhttp://a.test/1\t15", "a.test\nhttp://a.test/1"},
        {"a letter's list", " • green tea\r\n • oolong, red\r\n", "green tea\r\noolong, red\r\n"},
        {"marks of Hebrew, but not Persian's half-space", "\u200Fצימר\u200F\n\u202Bגליל\u202C\nزعفران\u200Cها", "צימר\nגליל\nزعفران\u200Cها"},
        {"what can't be seen", "http://a.test/1\u200B\n\uFEFFhttp://a.test/2", "http://a.test/1\nhttp://a.test/2"},
        {"a piece of a line", " - green tea", " - green tea"},
        {"what only has a dash", "- green tea\n-5 degrees", "- green tea\n-5 degrees"},
        {"keywords, the first without a page", "tea\t-\t\ngreen tea\t3\thttp://a.test/", "tea\ngreen tea"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(zqUtils::TextColumn(c.copied), c.texts) << c.what;
}

TEST(CsvFiles, BecomeTheirTexts)
{
    // One delimiter between the captions and 16,382 behind them make 16,384 fields, as many
    // columns as a sheet can have.
    const std::string coloured(16'382, ';'); // a whole row of a spreadsheet
    // Has to outlive the table, which keeps only the pointer from c_str.
    const std::string wide = "Keyword;Volume" + coloured + "\ntea;5" + coloured;
    // Known captions point to the column; without them its contents do. In Tee;grüner Tee;1.300
    // and Tee;4711 Tee;20 the first column repeats a group and the third holds figures, so the
    // second is taken, 4711 Tee included. Titles above the captions, totals below the rows and
    // phrases such as (not provided) are left out. Marks go where a column names the match type:
    // [oolong] becomes oolong, while a list of quoted phrases alone keeps its quotes.
    const struct { const char *what, *file, *texts; Texts wanted = Texts::Phrases; } cases[] = {
        {"keywords with figures", "Top queries,Clicks,CTR\r\ngreen tea,12,3.5%\r\noolong,0,-\r\n", "green tea\noolong"},
        {"quoted, as we write them", "\"Keyword\";\"Google\"\r\n\"tea, green\";\"1.234\"\r\n\"oolong\";\"-\"\r\n", "tea, green\noolong"},
        {"keywords alone, as we write them", "\"Keywords\"\r\n\"road bikes\"\r\n\"tyres, \"\"cheap\"\"\"\r\n", "road bikes\ntyres, \"cheap\""},
        {"and typed by hand", "Keywords\n\"loose leaf\" tea\noolong", "\"loose leaf\" tea\noolong"},
        {"keywords without a figure", "\"Keyword\",\"Bing\"\r\n\"tea\",\"-\"\r\n", "tea"},
        {"figures without captions", "green tea;1.000;0,5\noolong;;1,5", "green tea\noolong"},
        {"behind their numbers", "1,tea\n2,oolong", "tea\noolong"},
        {"pages with commas", "/tea,1\n/tea,2", "/tea,1\n/tea,2"},
        {"exact phrases", "\"green tea\"\n\"oolong\"", "\"green tea\"\n\"oolong\""},
        {"with tabs, below a title", "Keywords 2026-12-28\r\nMay 1, 2025 - April 30, 2026\r\nKeyword\tCurrency\tSearches\tBid\r\n"
                                     "tea, green\tEUR\t500\t0.4\r\noolong\tEUR\t\t\r\n", "tea, green\noolong"},
        {"with commas, below a title", "Search terms report\n\"May 1, 2026 - May 31, 2026\"\nSearch term,Match type,Currency,Clicks\n"
                                       "green tea,Broad,EUR,12\noolong,Exact,EUR,0\n", "green tea\noolong"},
        {"below a title that is a caption, too", "Search terms\nAll time\nSearch term,Match type,Currency,Clicks\ngreen tea,Broad,EUR,12\noolong,Exact,EUR,0\n", "green tea\noolong"},
        {"keywords behind their state", "Keyword status,Keyword,Clicks\nEnabled,green tea,12\nPaused,2027,3", "green tea\n2027"},
        {"of a French account", "Rapport\nToute la période\nÉtat du mot clé,Mot clé,Devise,Clics\nActivé,thé vert,EUR,12\nActivé,oolong,EUR,3", "thé vert\noolong"},
        {"pages of Google Analytics", "# ----------\n# Pages and screens\n# Account: Tea\n# ----------\n# \n# All Users\n# Start date: 20260101\n"
                                      "Page path,Views,Time\n/,12,1.5\n(not set),4,0\n/tea,3,0.5\n", "/\n\n/tea", Texts::Addresses},
        {"with marks of their match type", "Search keyword report\nAll time\nKeyword status,Keyword,Match type,Clicks\nEnabled,\"\"\"green tea\"\"\",Phrase,12\n"
                                          "Enabled,[oolong],Exact,3\nEnabled,red [rooibos],Broad,3\nEnabled,+black +tea c++,Broad,3", "green tea\noolong\nred [rooibos]\nblack tea c++"},
        {"behind their addresses", "Page,Keyword,Clicks\nhttp://a.test/1,green tea,12\nhttp://a.test/2,2027,3", "green tea\n2027"},
        {"addresses before their keywords", "Page,Keyword,Clicks\nhttp://a.test/1,green tea,12\nhttp://a.test/2,oolong,3", "http://a.test/1\nhttp://a.test/2", Texts::Addresses},
        {"below a wider caption, as in our workbooks", "Ranking Analysis,,,\nKeyword,,,Google\n,green tea,,4\n,oolong,,12\n", "green tea\noolong"},
        {"addresses of our rankings", "\"Keyword\",\"Google\",\"Web page\"\r\n\"Cups\",,\r\n\"red cups\",\"4\",\"http://a.test/1\"\r\n", "http://a.test/1", Texts::Addresses},
        {"addresses behind their titles", "\"Title\",\"URL\",\"Code\"\n\"Tea, green\",\"http://a.test/\",\"200\"\n\"Cups\",\"http://a.test/b\",\"404\"",
         "http://a.test/\nhttp://a.test/b", Texts::Addresses},
        {"addresses with titles alone", "URL;Title\r\nhttp://a.test/;Tea, green\r\nhttp://a.test/b;Cups\r\n", "http://a.test/\nhttp://a.test/b", Texts::Addresses},
        {"some without http", "www.a.test;Tea\nhttps://b.test;Cups\nc.test;Pots", "www.a.test\nhttps://b.test\nc.test", Texts::Addresses},
        {"with a space behind it", "Page;Visits\r\nhttps://a.test/;12\r\nwww.a.test/tea ;3\r\n /cups;1\r\n", "https://a.test/\nwww.a.test/tea \n /cups", Texts::Addresses},
        {"the first without http", "www.a.test\tTea\nhttps://b.test\tCups", "www.a.test\nhttps://b.test", Texts::Addresses},
        {"all without http", "Name;Mail;Site\nTea;ann@tea.test;www.a.test\nCups;bob@cups.test;b.test/shop", "www.a.test\nb.test/shop", Texts::Addresses},
        {"below their caption, without http", "URL\r\nwww.a.test/tea\r\n/cups\r\n", "www.a.test/tea\r\n/cups\r\n", Texts::Addresses},
        {"a mask first", "*tea*\nhttp://a.test/", "*tea*\nhttp://a.test/", Texts::Addresses},
        {"without captions", "http://a.test/;Tea\nhttp://a.test/b;Cups", "http://a.test/\nhttp://a.test/b", Texts::Addresses},
        {"addresses with semicolons", "http://a.test/;jsessionid=1\nhttp://a.test/b;jsessionid=1", "http://a.test/;jsessionid=1\nhttp://a.test/b;jsessionid=1", Texts::Addresses},
        {"a spreadsheet's mark of its delimiter", "sep=;\r\nKeyword;Volume\r\ngreen tea;1.300\r\noolong;\r\n", "green tea\noolong"},
        {"a title in a spreadsheet", "Tea shop;;\r\n;;\r\nKeyword;Volume;CPC\r\ngreen tea;1300;0,45\r\n;;\r\noolong;20;\r\n", "green tea\noolong"},
        {"with groups alone", "Keyword;Group\r\ngreen tea;Tea\r\noolong;Tea\r\n", "green tea\noolong"},
        {"below their caption", "Keywords\r\ntea, green\r\noolong\r\n", "tea, green\noolong"},
        {"with notes of two lines", "Keyword;Note;Volume\r\ngreen tea;\"first\nsecond\";1300\r\noolong;;20\r\n", "green tea\noolong"},
        {"with inches", "Keyword;Volume\n5\" pot;100\noolong;5", "5\" pot\noolong"},
        {"above totals", "Search terms report\nAll time\nSearch term,Match type,Currency,Clicks\ngreen tea,Broad,EUR,12\noolong,Exact,EUR,0\n"
                         "Total: Search terms, --,EUR,12\nTotal: Account, --,EUR,14\n", "green tea\noolong"},
        {"of Microsoft Advertising, above its copyright", "\"Report Name: Keywords\"\r\n\"Rows: 2\"\r\n\r\n\"Account name\",\"Campaign\",\"Keyword\",\"Clicks\"\r\n"
                         "\"Shop\",\"Teas\",\"green tea\",\"1,200\"\r\n\"Shop\",\"Teas\",\"oolong\",\"3\"\r\n\r\n\"©2026 Microsoft Corporation. All rights reserved. \"\r\n", "green tea\noolong"},
        {"among campaigns, ads and excluded words, as Google Ads Editor writes them", "Campaign\tAd Group\tKeyword\tCriterion Type\tHeadline 1\r\nTeas\t\t\t\t\r\n"
                         "Teas\tGreen\tgreen tea\tPhrase\t\r\nTeas\tGreen\t+black +tea\tBroad\t\r\nTeas\tGreen\tfree\tNegative Broad\t\r\nTeas\tGreen\t\t\tBuy tea\r\n", "green tea\nblack tea"},
        {"of Amazon Ads, behind dates and campaigns", "Start Date,Currency,Campaign Name,Customer Search Term,Clicks\n\"Dec 01, 2026\",EUR,Teas,green tea,3\n\"Dec 01, 2026\",EUR,Teas,oolong,1", "green tea\noolong"},
        {"of Google Trends, in two parts", "Category: All categories\n\nTOP\ngreen tea,100\noolong,40\n\nRISING\nmatcha,Breakout\nsencha,+300%\n", "green tea\noolong\nmatcha\nsencha"},
        {"behind what they are made of", "Modifier Type,Modifier,Suggestion,Language\nQuestions,are,are teas healthy,en\nQuestions,can,can tea expire,en\n", "are teas healthy\ncan tea expire"},
        {"of Yandex Direct, behind campaigns", "Кампания;Фраза;Клики\nЧай;зелёный чай;3\nЧай;улун;1", "зелёный чай\nулун"},
        {"in Greek, beside their groups alone", "Κατηγορία;Λέξη-κλειδί\nΠαπούτσια;γυναικεία παπούτσια\nΤσάντες;δερμάτινη τσάντα", "γυναικεία παπούτσια\nδερμάτινη τσάντα"},
        {"hidden by the engines", "Search term,Sessions\n(not provided),400\ngreen tea (loose),12\n(not set),3", "green tea (loose)"},
        {"a line of nothing at the end", "Query,Clicks\r\ngreen tea,12\r\noolong,3\r\n\r\n", "green tea\noolong"},
        {"below a caption with a space behind it", "Campaign;Keyword ;Clicks\r\nTeas;green tea;12\r\nTeas;oolong;3\r\n", "green tea\noolong"},
        {"below a customer's own caption", "Seite;Ziel-Keyword (DE);Klicks\nTees;grüner Tee;12\nTees;oolong;3\n", "grüner Tee\noolong"},
        {"beside an empty column", "Keyword;\r\ngreen tea;\r\n;\r\noolong;\r\n", "green tea\noolong"},
        {"beside thousands of them", wide.c_str(), "tea"},
        {"alone beside empty columns", "\"tea, green\";;\r\noolong;;\r\n", "\"tea, green\"\noolong"},
        {"with notes on the first of many, as Excel writes them", "Keyword;Volume;Note\na;1;new\nb;1;\nc;1;\nd;1;\ne;1;\nf;1;\ng;1;\nh;1;\ni;1;\nj;1;\nk;1;\nl;1\nm\n",
         "a\nb\nc\nd\ne\nf\ng\nh\ni\nj\nk\nl\nm"},
        {"behind their country", "Land;Suchanfrage;Klicks\nDeutschland;grüner Tee;12\nDeutschland;oolong;3\n", "grüner Tee\noolong"},
        {"behind their group, without figures", "Grupa;Słowo kluczowe;Konkurencja\nHerbata;zielona herbata;Niska\nHerbata;oolong;Niska\n", "zielona herbata\noolong"},
        {"below a rank tracker's notes", "Project:,a.test\nCreated 2026-12-01\n\nKeyword,Google,Volume\ngreen tea,3,1300\noolong,-,20\n", "green tea\noolong"},
        {"of a crawler, with descriptions of two lines", "\"Address\",\"Code\",\"Description\"\n\"http://a.test/\",\"200\",\"Tea,\nand cups\"\n\"http://a.test/b\",\"404\",\"\"\n",
         "http://a.test/\nhttp://a.test/b", Texts::Addresses},
        {"with a quote that doesn't end", "Keyword;Volume;Size\npot;100;\"5 inch\ncup;5;3\n\"jug\";4;2", "pot\ncup\njug"},
        {"a list, some of it with commas", "tea\ncups, red\npots, 3", "tea\ncups, red\npots, 3"},
        {"a list with decimals", "Hantel\nHantel 2,5 kg\nHantel 2,5", "Hantel\nHantel 2,5 kg\nHantel 2,5"},
        {"prices without captions", "green tea;0,45\noolong;1,20", "green tea\noolong"},
        {"a list that begins with decimals", "A 1,1\nA 1,2\nA 1,3\nA 1,4\nA 1,5\nA 1,6\nA 1,7\nA 1,8\nA 1,9\nA 2,1\nA 2,2\nA", "A 1,1\nA 1,2\nA 1,3\nA 1,4\nA 1,5\nA 1,6\nA 1,7\nA 1,8\nA 1,9\nA 2,1\nA 2,2\nA"},
        {"a list of nothing but decimals", "Matratze 1,40\nMatratze 1,60\n", "Matratze 1,40\nMatratze 1,60\n"},
        {"with tabs and quotes", "\"#\"\t\"Keyword\"\t\"Country\"\t\"CPC\"\r\n1\t\"tea, green\"\t\"gb\"\t0.8\r\n2\t\"oolong\"\t\"gb\"\t\r\n", "tea, green\noolong"},
        {"addresses behind their numbers", "No,URL,Code\n1,http://a.test/,200\n2,http://a.test/b,404", "http://a.test/\nhttp://a.test/b"},
        {"addresses with commas", "http://a.test/tea,all\nhttp://a.test/cup,2", "http://a.test/tea,all\nhttp://a.test/cup,2"},
        {"an XML sitemap", "<?xml version=\"1.0\"?>\n<urlset xmlns=\"http://www.sitemaps.org/schemas/sitemap/0.9\"><url>\n<loc>http://a.test/?a=1&amp;b=2</loc>\n"
                           "<image:image><image:loc>http://a.test/1.png</image:loc></image:image></url><url><loc>\nhttp://a.test/2,3 </loc></url></urlset>",
         "http://a.test/?a=1&b=2\nhttp://a.test/2,3"},
        {"a sitemap whose addresses stand in CDATA", "<urlset xmlns=\"http://www.sitemaps.org/schemas/sitemap/0.9\"><url><loc>\n  <![CDATA[http://a.test/?a=1&b=2]]>\n</loc></url></urlset>",
         "http://a.test/?a=1&b=2"},
        {"a sitemap as blogs write it", "<urlset xmlns=\"http://www.sitemaps.org/schemas/sitemap/0.9\"><url><loc>http://a.test/l&apos;the?a=1&#038;b=2</loc></url>"
                                        "<url><loc>http://a.test/?a=1&b=2</loc></url></urlset>", "http://a.test/l'the?a=1&b=2\nhttp://a.test/?a=1&b=2"},
        {"an index of sitemaps", "<sitemapindex xmlns=\"http://www.sitemaps.org/schemas/sitemap/0.9\"><sitemap><loc>http://a.test/1.xml</loc></sitemap></sitemapindex>", ""},
        {"behind their group, below captions that nobody knows", "Cluster;Begriff;Volumen\nTee;grüner Tee;1.300\nTee;4711 Tee;20\nTassen;rote Tasse;5\n", "grüner Tee\n4711 Tee\nrote Tasse"},
        {"beside their group alone", "green tea;Tea\noolong;Tea\nred cup;Cups\n", "green tea\noolong\nred cup"},
        {"copied behind their group", "Tea\tgreen tea\nTea\toolong\n", "green tea\noolong"},
        {"in rows of other widths, by a slip or as Excel writes them", "Keyword,Note\na,new\nb,\nc,red,\nd,\ne,\nf,\ng,\nh,\ni,\nj,\nk,\nl,\nm\nn\n", "a\nb\nc\nd\ne\nf\ng\nh\ni\nj\nk\nl\nm\nn"},
        {"addresses in rows of other widths", "Page,Title\nhttp://a.test/1,Tea\nhttp://a.test/2\nhttp://a.test/3,Pots, red\n", "http://a.test/1\nhttp://a.test/2\nhttp://a.test/3", Texts::Addresses},
        {"a list with commas, one of them a caption elsewhere", "seo\nkeywords, seo\nlinks", "seo\nkeywords, seo\nlinks"},
        {"lists with another caption", "seo,keywords,google\nlinks,ranking", "seo,keywords,google\nlinks,ranking"},
        {"below notes in columns", "Keywords,500\nCreated,2026-12-01\nKeyword,Google,Volume\ntea,3,10\noolong,4\n", "tea\noolong"},
        {"below a customer's notes in a spreadsheet", "Kunde:;Müller;\nStand:;12/2026;\nKeyword;Volumen;Prio\ngrüner Tee;1300;1\noolong;20;2\n", "grüner Tee\noolong"},
        {"among others, what is a caption elsewhere", "seo;100\nkeywords;50\nlinks;3\n", "seo\nkeywords\nlinks"},
        {"beside texts with semicolons", "\"Address\",\"Title\",\"Keyword\"\n\"http://a.test/\",\"Tea; green\",\"green tea\"\n\"http://a.test/b\",\"Cups; red\",\"red cup\"\n"
                                          "\"http://a.test/c\",\"Pots; new\",\"pot\"\n", "green tea\nred cup\npot"},
        {"beside an empty column, copied", "\tSuchanfrage\n\tgreen tea\n\toolong\n", "green tea\noolong"},
        {"before or behind their pages alone", "http://a.test/1\tgreen tea\nhttp://a.test/2\t4711\nhttp://a.test/3\toolong\n", "green tea\n4711\noolong"},
        {"before their pages, with commas", "green tea,http://a.test/1\n4711,\noolong,http://a.test/3\n", "green tea\n4711\noolong"},
        {"pages behind their titles, with commas", "Tea,http://a.test/1\n\"Cups, red\",http://a.test/2\n", "http://a.test/1\nhttp://a.test/2", Texts::Addresses},
        {"pages two to a line, none of which is lost", "Tea, http://a.test/de, http://a.test/en\nCups, http://a.test/de/c, http://a.test/en/c",
         "Tea, http://a.test/de, http://a.test/en\nCups, http://a.test/de/c, http://a.test/en/c", Texts::Addresses},
        {"with figures and pages, without captions", "green tea,http://a.test/1,12\n24/7 tea,http://a.test/2,3\n", "green tea\n24/7 tea"},
        {"a list, some of it with bullets", "• green tea\noolong\n ▪ matcha", "green tea\noolong\nmatcha"},
        {"a numbered list", "1. green tea\n2. oolong\n3. matcha", "green tea\noolong\nmatcha"},
        {"what begins with numbers", "1. fc köln\n1. liga\n2. liga", "1. fc köln\n1. liga\n2. liga"},
        {"of a chat, with what it says around them", "Here are **your** keywords:\n\n| Keyword | Volume |\r\n|:---|---:|\r\n| **green tea** | 1,300 |\r\n| oolong | 20 |\r\n\n"
                                                      "## More\n| Keyword | Volume |\n|---|---|\n| matcha | high |\n\nShall I group them?", "green tea\noolong\nmatcha"},
        {"a chat's list", "Here are your keywords:\n\n### Teas\n- **green tea**\n- oolong\n\n**Cups:**\n- red cup", "\ngreen tea\noolong\n\nred cup"},
        {"a chat's numbered list", "Your keywords:\n1. green tea\n2. oolong\n3. matcha\nShall I group them? 😊", "green tea\noolong\nmatcha"},
        {"of a chat, in one column", "| Keyword |\n|---|\n| green tea |\n| oolong |", "green tea\noolong"},
        {"a list with commas", "tea, oolong\nteapot, 3 cups", "tea, oolong\nteapot, 3 cups"},
        {"lines", "tea\noolong 2", "tea\noolong 2"},
    };
    // Both calls get the same wanted kind, as the first already chooses by it. Nothing may be lost
    // where commas don't make columns: the list of tea, of cups, red and of pots, 3 comes back
    // whole, and so does Hantel 2,5, whose comma is a decimal one. In a sitemap only the loc of a
    // page counts, not that of an image, and an index of other sitemaps gives an empty text.
    for (const auto &c : cases)
        EXPECT_EQ(TextColumn(CsvAsCopied(c.file, c.wanted), c.wanted), c.texts) << c.what;
}

} // namespace
