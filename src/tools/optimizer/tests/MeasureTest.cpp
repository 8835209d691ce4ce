/*
 * Feeds small hand-written pages to the analyser and compares the answers with figures that can be
 * worked out by hand. measured() wraps a page, one keyword and an address into a TPageSource and
 * returns the values keyed by row name; tests about links, pictures or the canonical address ask
 * THTMLAnaliser directly. The density tests go through CountDensity(), whose phrase lists listed()
 * turns into one line of text. The tests share no state, so each can run alone.
 */
#include "Gradecore/HtmlAnalyzer.h"
#include "Gradecore/SeData.h"
#include <gmock/gmock.h>

using namespace Gradecore;

namespace {

// One keyword is asked for, so the first entry is the whole answer. On an empty Qt list value(0)
// yields a default entry, so a failed analysis shows up as missing values and not as a crash.
TAnalyseValues measured(const QString &html, const QString &keyword = "tea", const QString &url = "https://shop.test/")
{
    const TPageSource page{.URL = url, .Source = html, .RobotsTxt = QString()};
    return THTMLAnaliser(page).Analyse({keyword}, {TStopWords(TStopWords::ShippedFile())}).value(0);
}

// Entries keep the order of the list, so comparing the text checks the sorting as well. One entry
// reads "green 2 40.0", with the density rounded to one decimal.
std::string listed(const TDensityRList &list)
{
    QStringList texts;
    for (const TDensityResult &result : list)
        texts += QString("%1 %2 %3").arg(result.Phrase).arg(result.Quantity).arg(result.Density, 0, 'f', 1);
    return texts.join(", ").toStdString();
}

} // namespace

// Prominence is the mean share of the text from each find to the end. The body has 17 words and
// the phrase starts at words 1, 4, 10 and 16, which leaves 17, 14, 8 and 2 words: 41 / 4 / 17 =
// 60.3%. Density counts both words of the phrase: 4 * 2 / 17 = 47.1%.
TEST(Figures, EqualACountByHand)
{
    // The body: "Green tea / Buy green tea or Matcha here / Brewing / green tea guide / Partner / Mail / Cheap green teas".
    TAnalyseValues values = measured(R"(<html><head><meta charset=utf-8><title>The green tea shop</title>
<meta name=description content="Fresh green tea &amp; pots"><meta name=keywords content="matcha, green tea">
<meta name=robots content=noarchive><meta http-equiv=refresh content=30><script src=a.js></script><style>p { margin: 0 }</style></head>
<body><!-- green tea list --><h1>Green tea</h1><p>Buy <b><strong>green</strong> tea</b> or <u>M</u>atcha here</p><h2>Brewing</h2>
<a href="/guide#top">green tea guide</a> <a href="https://other.test/">Partner</a> <a href="mailto:a@b.test">Mail</a><a name=end></a>
<img src=a.png alt="Green tea cup"><img src=b.png alt=""><img src=c.png alt=Pot><form></form>
<p><font color=green>Cheap green teas</font></p><script type="application/ld+json">{"name": "green tea"}</script></body></html>)",
                                     "\"Green tea\"", "https://shop.test/green_tea.html");
    // The page sets small traps: nested b and strong make one bold find, the ld+json block is no
    // JavaScript, and the empty alt is not counted. The mailto link and the bare anchor are not
    // among the 2 links, yet "Mail" is one of the 5 words of link text, hence 2 / 5 = 40%.
    const QMap<QString, QString> expected{
        {"GEN_ROBOTS_ALLOW", TI2_NO}, {"MROB_ROBOTS_@TTL@", TAG_PRESENT}, {"MROB_NOINDEX", TI2_NO}, {"MROB_NONE", TI2_NO},
        {"MROB_NOFOLLOW", TI2_NO}, {"MROB_NOARCHIVE", TI2_YES}, {"MRF_REFRESH_@TTL@", TAG_PRESENT}, {"MRF_SPEED", "30"},
        {"MRF_REDIRECT", TI2_NO}, {"GEN_PAGESIZE", "0.0"}, {"GEN_LASTMDATE", TIT_NOTFND}, {"GEN_BGCOLTEXT", TI2_NO}, {"GEN_TINYPRES", TI2_NO},
        {"GEN_KWREPETIT", TI2_NO}, {"GEN_USESFRM", TI2_NO}, {"GEN_USESCONTR", TI2_YES}, {"GEN_EXT_JAVA", TI2_YES}, {"GEN_INT_JAVA", TI2_NO},
        {"GEN_EXT_VB", TI2_NO}, {"GEN_INT_VB", TI2_NO}, {"PAGE_URL_KWASPART", TI2_YES}, {"PAGE_URL_KEASSEPPART", TI2_NO},
        {"TTL_TITLE_@TTL@", "<small>The green tea shop</small>"}, {"TTL_PRESENTS", TI2_YES}, {"TTL_NUMBER", "1"}, {"TTL_FIRST", TI2_YES},
        {"TTL_NUMCHAR", "18"}, {"TTL_NWORDS", "4"}, {"TTL_STOPWORDS", TI2_YES}, {"TTL_KWFRQ", "1"}, {"TTL_KWLACKS", TI2_NO}, {"TTL_KWDENS", "50.0%"}, {"TTL_KWPROM", "75.0%"},
        {"MDS_DESCRIP_@TTL@", "<small>Fresh green tea &amp; pots</small>"}, {"MDS_NUMBEROF", "1"}, {"MDS_NUMCHAR", "22"}, {"MDS_NUMWORDS", "4"},
        {"MDS_STOPWORDS", TI2_NO}, {"MDS_KWFRQ", "1"}, {"MDS_KWLACKS", TI2_NO}, {"MDS_KWDENS", "50.0%"}, {"MDS_KWPROM", "75.0%"},
        {"MKW_KEYWORDS_@TTL@", "<small>matcha, green tea</small>"}, {"MKW_NUMBEROF", "1"}, {"MKW_NUMCHAR", "17"}, {"MKW_NUMWORDS", "3"},
        {"MKW_STOPWORDS", TI2_NO}, {"MKW_KWFRQ", "1"}, {"MKW_KWDENS", "66.7%"}, {"MKW_KWPROM", "66.7%"},
        {"BOD_NUMWORDS", "17"}, {"BOD_KWFRQ", "4"}, {"BOD_KWLACKS", TI2_NO}, {"BOD_KWDENS", "47.1%"}, {"BOD_KWPROM", "60.3%"}, {"BOD_KWBEGIN", TI2_YES},
        {"BOD_KWEND", TI2_YES}, {"BOD_NUMBOLD", "1"}, {"BOD_NUMUNDER", "0"}, {"BOD_NUMCOLOR", "1"},
        {"HE2_HEADER2_@TTL@", "<small>Green tea</small>"}, {"HE2_TAGNUM", "1"}, {"HE2_KWFRQ", "1"}, {"HE2_KWLACKS", TI2_NO}, {"HE2_KWDENS", "100.0%"}, {"HE2_KWPROM", "100.0%"},
        {"HEA_NUMHEADINGS", "2"}, {"HEA_NUMKWHEAD", "50.0%"}, {"HEA_KWFRQ", "1"}, {"HEA_KWDENS", "66.7%"},
        {"LNK_COUNT", "2"}, {"LNK_EXTCOUNT", "1"}, {"LNTT_WITHKW", "1"}, {"LNTT_KWFRQ", "1"}, {"LNTT_KWDENS", "40.0%"},
        {"IMG_NUMALT", "2"}, {"IMG_WITHKW", "1"}, {"IMG_KWNUM3", "0"}, {"IMG_KWFRQ", "1"}, {"IMG_KWDENS", "50.0%"},
        {"COM_COMMENTS_@TTL@", "<small>green tea list</small>"}, {"COM_NUMWORDS", "3"}, {"COM_KWFRQ", "1"}, {"COM_KWDENS", "66.7%"},
    };
    TdmSeData rules({});
    rules.HideOffPageParameters();
    for (const TParameter &row : rules.Parameters) {
        // Works both ways: a measured row needs an entry above and a row of another type must have
        // none, so a new measured row fails here until its value is added.
        EXPECT_EQ(expected.contains(row.ParId), row.ParType == TParameter::Measured) << qPrintable(row.ParId);
        // take() removes the value, so what is left after the loop belongs to no row. On the const
        // map operator[] gives an empty text for an unknown row and adds nothing, so a row that is
        // not measured must have no value either.
        EXPECT_EQ(values.take(row.ParId).toStdString(), expected[row.ParId].toStdString()) << qPrintable(row.ParId);
    }
    EXPECT_EQ(values.keys().join(' ').toStdString(), "") << "values without a row";
}

// The page has its name in Punycode, the first link has it in Unicode and the second with www in
// front, so x.test alone is external.
TEST(Figures, LinksMayWriteTheSitesNameInEachWay)
{
    const auto values = measured("<a href='https://müller.test/a'>a</a><a href='https://www.xn--mller-kva.test/b'>b</a><a href='https://x.test/'>c</a>", "tea",
                                 "https://xn--mller-kva.test/");
    EXPECT_EQ(values["LNK_EXTCOUNT"], "1");
    // Neither http for https nor the www makes another page, so Home points back to this one and
    // drops out of the list.
    const TPageSource page{.URL = "https://shop.test/", .Source = "<a href=http://www.shop.test>Home</a><a href=https://www.shop.test/tea>Tea</a>"};
    EXPECT_EQ(THTMLAnaliser(page).GetSiteLinks(), QStringList("https://www.shop.test/tea")) << "the page itself is none that it links to";
}

TEST(Figures, TellInWhichZoneAPageWasChanged)
{
    // Moved to the zone of the machine, and the expected text is built from the same object, so
    // the test holds wherever it runs.
    const QDateTime changed = QDateTime({2026, 6, 1}, {8, 0}, Qt::UTC).toLocalTime();
    const TPageSource page{.URL = "https://shop.test/", .Source = "tea", .ModifiedDate = changed};
    const TAnalyseValues values = THTMLAnaliser(page).Analyse({"tea"}, {TStopWords(TStopWords::ShippedFile())}).value(0);
    EXPECT_EQ(values["GEN_LASTMDATE"].toStdString(), (changed.toString("yyyy-MM-dd HH:mm:ss ") + changed.timeZoneAbbreviation()).toStdString());
}

// A relative address is resolved against the page, and canonical may be one of several words in
// rel. The third link differs just in scheme, www and the last slash, so it is the page itself and
// the answer is empty.
TEST(Canonical, IsToldWhenItIsAnotherPage)
{
    const struct { const char *link, *told; } cases[] = {
        {"<link rel=canonical href='/teas'>", "https://shop.test/teas"},
        {"<link rel='canonical nofollow' href=https://staging.test/sale/tea>", "https://staging.test/sale/tea"},
        {"<link rel=canonical href='http://www.shop.test/sale/tea/'>", ""},
        {"<link rel=alternate href='/de/tea'>", ""},
    };
    for (const auto &c : cases) {
        const TPageSource page{.URL = "https://shop.test/sale/tea", .Source = c.link};
        EXPECT_EQ(THTMLAnaliser(page).GetCanonical(), c.told) << c.link;
    }
}

// Words are found inflected, without their accents or in a compound, but not merely because the
// letters occur: shop is not in workshop, nor reis in Preis. A keyword in quotes is one phrase, so
// the "in" before Bristol makes the whole of it missing.
TEST(Figures, TellWhichWordsOfTheKeywordAreMissing)
{
    // Rows without a language get an empty lang attribute. The language decides which small words
    // may be absent: de and à are not missed in a French page, but both are when the same title is
    // marked as English.
    const struct { const char *keyword, *title, *missing, *language = ""; } cases[] = {
        {"bike repair bristol", "Bike Repairs in Bristol", ""},
        {"the best bristol bike repair", "Repair of bikes | Bristol", "best"},
        {"\"bike repair bristol\"", "Bike repair in Bristol", "bike repair bristol"},
        {"reparation velo & e-bike", "Réparation de vélos, e-bikes", ""},
        {"fahrradreparatur kraków art", "Fahrradreparaturen w Krakowie, Arten", "art"},
        {"자전거 부산", "부산에서 자전거를 사는 법", ""},
        {"fußpflege", "Fusspflege", ""},
        {"横浜 自転車修理", "横浜の自転車修理店", ""},
        {"カラス", "ガラス", "カラス"},
        {"the who", "The Kinks", "who"},
        {"bike repair near me", "Bike repair in Bristol", ""},
        {"schuhe für kinder", "Kinder und ihre Schuhe", "", "de-AT"},
        {"location de voiture à nice", "Location voitures Nice", "", "fr"},
        {"location de voiture à nice", "Location voitures Nice", "de, à", "en"},
        {"l'école d'anglais", "École : anglais intensif", "", "fr"},
        {"webdesign ebike", "Web Design for your E-Bike", ""},
        {"fahrräder für damen", "Das Fahrrad der Dame", "", "de"},
        {"fahrrad bad miete", "Fahrradwerkstatt, Badsanierung und Wohnungsmiete", "", "de"},
        {"schuhe reis", "Schule, Preis", "schuhe, reis", "de"},
        {"стоматология в москва", "Стоматологии - Москвы", "", "ru"},
        {"서울 맛집", "서울맛집 추천", "", "ko"},
        {"شاي أخضر", "الشاي الأخضر", "", "ar"},
        {"شاي أخضر", "كشاي أخضر", "", "ar"},
        {"תה ירוק", "התה הירוק", "", "he"},
        {"תה ירוק", "אתה ירוק", "תה", "he"},
        {"restaurang i stockholm", "Restauranger Stockholm", "", "sv"},
        {"bike shop", "Bikes and a workshop", "shop", "en"},
        {"tea store studio", "The story of our tea, and a study", "store, studio", "en-GB"},
        {"dress stores designer lenses potatoes", "Store of designs: dresses, potato and lens", "", "en"},
        {"visa usa wifi", "Visa questions? Give us a call, or use our Wi-Fi", "usa", "en"},
    };
    for (const auto &c : cases) {
        const QString missing = c.missing;
        const auto values = measured(QString("<html lang='%1'><title>%2</title>").arg(c.language, c.title), c.keyword);
        // Missing words are listed in the order and spelling of the keyword, with a comma and a
        // blank between them.
        EXPECT_EQ(values["TTL_KWLACKS"], missing.isEmpty() ? TI2_NO : TI2_YES + "<small>" + missing + "</small>") << c.keyword;
    }
}

// A keyword can match as separate words in their order or merely anywhere in the address. Run
// together (zoltyplaszcz), in another order (bristol/bike-repair) or inflected (yubki for юбка),
// it counts for the second figure alone.
TEST(Figures, FindTheKeywordInTheAddressAsAddressesAreSpelled)
{
    // Several spellings must be accepted: ü as ue, ß as ss, й as j or y, and Cyrillic in percent
    // encoding. The Teeküche row shows that the host is searched as well as the path.
    const struct { const char *keyword, *address; bool asWords, anywhere; } cases[] = {
        {"Küchen München", "https://shop.test/kuechen-muenchen/", true, true},
        {"hôtel", "https://shop.test/hotels/hotel.html", true, true},
        {"İstanbul ışık", "https://shop.test/istanbul-isik", true, true},
        {"żółty płaszcz", "https://shop.test/zoltyplaszcz", false, true},
        {"gießkannen für büros", "https://shop.test/giesskannen-fuer-bueros", true, true},
        {"hüte", "https://shop.test/hose", false, false},
        {"bike repair bristol", "https://shop.test/bristol/bike-repair", false, true},
        {"зелёный чай", "https://shop.test/zelenyj-chaj/", true, true},
        {"зелёный чай", "https://shop.test/zeleniy-chay-optom/", true, true},
        {"зелёный чай", "https://shop.test/%D0%B7%D0%B5%D0%BB%D1%91%D0%BD%D1%8B%D0%B9-%D1%87%D0%B0%D0%B9", true, true},
        {"щенки хаски питомник", "https://shop.test/pitomnik/schenki-khaski", false, true},
        {"Teeküche", "https://teeküche.test/", true, true},
        {"юбка", "https://shop.test/yubki/", false, true},
        {"чайник", "https://shop.test/chashki/", false, false},
    };
    for (const auto &c : cases) {
        const auto values = measured("", c.keyword, c.address);
        EXPECT_EQ(values["PAGE_URL_KEASSEPPART"], c.asWords ? TI2_YES : TI2_NO) << c.keyword;
        EXPECT_EQ(values["PAGE_URL_KWASPART"], c.anywhere ? TI2_YES : TI2_NO) << c.keyword;
    }
}

// Whether neighbours are separate words depends on what they hold: tea and from stay apart without
// a blank between the tags, while G and reen must be joined for the keyword to be found.
TEST(Figures, TakeElementsSideBySideForBoxes)
{
    // Two elements that each say green tea are 2 finds but no repetition; the same words within
    // one span are. A heading is also part of the body, so both areas are named then. The alt text
    // of a picture counts as text of its heading.
    const struct { const char *heading, *found, *repeats; } cases[] = {
        {"<span>Green tea</span><span>from Uji</span>", "1", "TI2_NO"},
        {"<span>Green tea</span> <span>Green tea from Uji</span>", "2", "TI2_NO"},
        {"<em>Green tea</em> <b>Green tea from Uji</b>", "2", "TI2_NO"},
        {"<span>Green tea green tea</span>", "2", "TI2_YES<small>Body, Headings</small>"},
        {"<span>G</span><span>reen</span> <span>te</span><span>a</span>", "1", "TI2_NO"},
        {"<a href=/><img src=logo.svg alt='The Green Tea Shop'></a>", "1", "TI2_NO"},
    };
    for (const auto &c : cases) {
        const auto values = measured(QString("<h1>%1</h1>").arg(c.heading), "green tea");
        EXPECT_EQ(values["HE2_KWFRQ"], c.found) << c.heading;
        EXPECT_EQ(values["GEN_KWREPETIT"], c.repeats) << c.heading;
    }
}

TEST(Figures, CountPicturesOnceThatLoadLate)
{
    // The first picture is a placeholder with a data address and the noscript element after it
    // holds the real one, so the two count as one; pot.jpg is the second.
    const auto values = measured("<img alt=Tea src=data:,><noscript><img alt=Tea src=tea.jpg></noscript><img alt=Tea src=pot.jpg>", "tea");
    EXPECT_EQ(values["IMG_NUMALT"], "2");
    // Here the picture in front has a real address, so the one inside the noscript element must
    // not take its place.
    const TPageSource counted{.URL = "https://shop.test/", .Source = "<img src=pot.jpg><noscript><img src=//counter.test/1.gif></noscript>"};
    EXPECT_EQ(THTMLAnaliser(counted).GetImageList().at(0).Address, "pot.jpg");
}

// Hidden means that the text has the colour of what surely lies behind it. Where a picture, a
// gradient, a variable or a sheet that is not there could change that background, the rows expect
// no report.
TEST(HiddenText, IsReportedOnlyWhereItIsSure)
{
    // Colours compare after conversion: rgb(300 0 0) is held at 255 and so equals rgb(100%,0%,0%),
    // and snow is #fffafa. Doubt about other rules does not matter where one rule sets both
    // colours. For sizes, 2pt is 2 * 96 / 72 = 2.7 pixels and is reported, while 4px is not, so
    // the limit lies between them.
    const struct { const char *what, *css, *body; bool hidden, tiny = false; } cases[] = {
        {"white on the default", "", "<p style='color:#FFF'>x</p>", true},
        {"by attributes", "", "<table bgcolor=ff0000><tr><td><font color=red>x</font></table>", true},
        {"inherited, in three spellings", "div { background: rgb(100%,0%,0%) } p { color: rgb(300 0 0); background: transparent }", "<div><p><b>x</b></div>", true},
        {"a list and several classes", "h1, .a.b { color: snow; background: #fffafa }", "<p class='b  c a'>x</p>", true},
        {"one class of two", ".a.b { color: white }", "<p class=a>x</p>", false},
        {"not a child", "div > b { color: white }", "<div><p><b>x</b></p></div>", false},
        {"the more specific wins", "#i { color: black } p.a { color: white }", "<p id=i class=a>x</p>", false},
        {"the important wins", "p { color: white !important }", "<p style=color:black>x</p>", true},
        {"in a comment", "/**\n p { color: white }\n*/", "<p>x</p>", false},
        {"after a string and an at-rule", "@font-face { src: url('a};') } p { color: white }", "<p>x</p>", true},
        {"on a picture", "div { background: #fff url(a.png) } p { color: #fff }", "<div><p>x</p></div>", false},
        {"on a gradient", "div { background-image: linear-gradient(red, blue); color: #fff }", "<div>x</div>", false},
        {"on a variable", "div { background: var(--dark); color: #fff }", "<div>x</div>", false},
        {"on a tint", "div { background: rgba(255,255,255,.1); color: #fff }", "<div>x</div>", false},
        {"above a picture", "img { position: absolute } h1 { color: #fff }", "<div><img src=a><h1>x</h1></div>", false},
        {"in one cell with a picture", ".a > * { grid-area: 1/1 } h1 { color: #fff }", "<div class=a><img src=a><h1>x</h1></div>", false},
        {"the same by its row", "img, h1 { grid-row: 1; grid-column: 1 } h1 { color: #fff }", "<div><img src=a><h1>x</h1></div>", false},
        {"drawn up onto a picture", "h1 { color: #fff; margin-top: -3em }", "<div><img src=a><h1>x</h1></div>", false},
        {"the same in short", "h1 { color: #fff; margin: -3em auto 0 }", "<div><img src=a><h1>x</h1></div>", false},
        {"on a film behind the page", "video { position: fixed } h1 { color: #fff }", "<video src=a></video><h1>x</h1>", false},
        {"below a fixed bar", "nav { position: fixed } h1 { color: #fff }", "<nav></nav><h1>x</h1>", true},
        {"on a picture that loads late", "div { background: #fff; color: #fff }", "<div data-bg=a.jpg>x</div>", false},
        {"in a menu for telephones", "nav { display: none; color: #fff } .open { display: block; background: #000 }", "<nav><b>x</b></nav>", false},
        {"in a notice that waits", "", "<p hidden style=color:#fff>x</p>", false},
        {"a background by an unknown selector", "[data-dark] { background: #000 } p { color: #fff }", "<p data-dark>x</p>", false},
        {"a background by the screen", "@media (min-width: 1px) { p { background: #000 } } p { color: #fff }", "<p>x</p>", false},
        {"a sheet that is missing", "@import 'gone.css'; p { color: #fff }", "<p>x</p>", false},
        {"a sheet that a handler applies late", "", "<link rel=preload as=style href=late.css onload=\"this.rel='stylesheet'\"><p style=color:#fff>x</p>", false},
        {"in doubt, but in one rule", "[data-dark] { background: #000 } p { color: #eee; background: #eee }", "<p>x</p>", true},
        {"links, scripts and signs", "p { color: #fff }", "<p><a href=/>x</a><script>x</script>&nbsp;|</p>", false},
        {"tiny", ".a { font: 2pt/1 serif }", "<p class=a>x</p>", false, true},
        {"a button with an icon", ".a { font-size: 0 }", "<button class=a>Next</button>", false},
        {"no size at all", "", "<p style='font-size:0'>x</p>", false, true},
        {"small enough", "p { font-size: 4px } b { font-size: 2em }", "<p>x<b>y</b></p>", false},
        {"no blanks between boxes", "ul { font-size: 0 } li { font-size: 14px }", "<ul> <li>x</li> </ul>", false},
    };
    for (const auto &c : cases) {
        const TAnalyseValues values = measured(QString("<style>%1</style><body>%2").arg(c.css, c.body));
        EXPECT_EQ(values["GEN_BGCOLTEXT"] != TI2_NO, c.hidden) << c.what;
        EXPECT_EQ(values["GEN_TINYPRES"] != TI2_NO, c.tiny) << c.what;
    }
}

// Asks just for an answer, not for right figures: what fails here is a crash or a run without end.
TEST(Pages, OfAnyShapeAreMeasured)
{
    const QString deep = "<style>" + QString("div ").repeated(40) + "p b { color: #fff }" + QString("@media all{").repeated(3000) + "</style>";
    // The divs are not closed, so they nest 30,000 deep, and code that calls itself once per level
    // could run out of stack. The last page has declarations that lack a property or a value.
    for (const QString &html : {QString(), deep + QString("<div>tea ").repeated(30000), QString("<a href=x><h1><b>tea").repeated(10000),
                                QString("<svg><noscript><title>").repeated(5000), QString("<p style='color:;font-size:px;:;color:rgb()'>x")})
        EXPECT_TRUE(measured(html).contains("BOD_NUMWORDS"));
}

// Stop words go before phrases are formed, so phrases reach across them: the body reads green tea
// green tea pot. Density is the count over the number of phrases of that length, 2 / 5 = 40% for
// tea and, with 4 pairs, 2 / 4 = 50% for green tea.
TEST(Density, CountsPhrasesWithoutStopWords)
{
    const TPageSource page{.URL = "http://a.test/", .Source = "<title>Tea</title><h1>Green tea</h1>and the <a href=https://b.test/>green TEA,</a> "
                                                              "<a href='javascript:x'>pot</a>"};
    const TStopWords stopWords(TStopWords::ShippedFile());
    // The first number has a bit for each area, the second one for each phrase length, so 15 asks
    // for one to four words. Lists are indexed by length minus one: [3] holds the phrases of four
    // words.
    const TPageDensity all = *CountDensity(page, {1023, 15, 30}, stopWords);
    EXPECT_EQ(listed(all.Areas[daBody][0]), "green 2 40.0, tea 2 40.0, pot 1 20.0");
    EXPECT_EQ(listed(all.Areas[daBody][1]), "green tea 2 50.0");
    EXPECT_EQ(listed(all.Areas[daBody][3]), "green tea green tea 1 50.0, tea green tea pot 1 50.0");
    EXPECT_EQ(listed(all.Areas[daLinks][2]), "green tea pot 1 100.0");
    EXPECT_EQ(listed(all.Areas[daInboundLinks][0]), "green 1 50.0, tea 1 50.0");
    EXPECT_EQ(listed(all.Areas[daTitle][1]), "");
    // Each word counts once, whatever areas it lies in: 1 in the title and 7 in the body, stop
    // words included.
    EXPECT_EQ(all.TotalWordCount, 8);
    EXPECT_EQ(all.StopWordCount, 2);

    // With 2 as the second number just pairs are listed, so [0] stays empty. The total is 2 words
    // of the heading and 3 of the links; those of the inbound links are not added again.
    const TPageDensity some = *CountDensity(page, {1 << daHeadings | 1 << daLinks | 1 << daInboundLinks, 2, 0}, stopWords);
    EXPECT_EQ(listed(some.Areas[daHeadings][0]), "");
    EXPECT_EQ(listed(some.Areas[daHeadings][1]), "green tea 1 100.0");
    EXPECT_EQ(some.TotalWordCount, 5);
    // The callback tells whether to stop; it says yes, so the result is empty and not a partial
    // count.
    EXPECT_FALSE(CountDensity(page, {1023, 15, 0}, stopWords, [] { return true; }));

    // Without the three small words 3 entries of 33.3% remain. Inflected forms stay apart, and
    // equal counts keep the order of the text: by alphabet китай would come first.
    const TPageSource russian{.URL = "http://a.test/", .Source = "<html lang=ru-RU><title>Чай из Китая и в Китай</title>"};
    EXPECT_EQ(listed(CountDensity(russian, {1023, 1, 0}, stopWords)->Areas[daTitle][0]), "чай 1 33.3, китая 1 33.3, китай 1 33.3");
}

TEST(Density, CountsTurkishWordsWithTheirCapitals)
{
    const TPageSource page{.URL = "http://a.test/", .Source = "<title>İstanbul, istanbul, Işık, ışık</title>"};
    EXPECT_EQ(listed(CountDensity(page, {1023, 1, 0}, {})->Areas[daTitle][0]), "istanbul 2 50.0, ışık 2 50.0");
}

TEST(Density, TakesFiftyWordsFromEachEnd)
{
    // Of these 101 words the middle one is the 51st from either end, so a limit one too high would
    // bring it into both lists.
    const TPageSource page{.URL = "http://a.test/", .Source = QString("first ").repeated(50) + "middle " + QString("last ").repeated(50)};
    const TPageDensity density = *CountDensity(page, {1023, 1, 0}, {});
    EXPECT_EQ(listed(density.Areas[daFirstWords][0]), "first 50 100.0");
    EXPECT_EQ(listed(density.Areas[daLastWords][0]), "last 50 100.0");
}
