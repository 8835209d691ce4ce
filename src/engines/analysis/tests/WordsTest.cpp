/*
 * Pins down how texts are cut into words, normalized, searched for phrases and measured, mostly by
 * tables of a text and the result expected for it. Phrase and text go through PrepareText() before
 * the counts that depend on spelling, while the tests of word forms and of the literal count pass
 * them raw. The choice of languages and the switch for word forms are global, so the test that
 * changes them has to put them back.
 */
#include "zqwtool/Uwordtool.h"
#include "zqwtool/Grammarengine.h"
#include "print.h"
#include <gtest/gtest.h>

using namespace zqwtool;
using namespace Qt::StringLiterals;

TEST(Words, AreSplitInAnyScript)
{
    const struct { const char *what; QString text; QStringList words; } cases[] = {
        {"punctuation", u"Red shoes, don't (wait)!"_s, {u"Red"_s, u"shoes"_s, u"don't"_s, u"wait"_s}},
        {"host and number", u"www.red-shoes.test 3.5"_s, {u"www"_s, u"red"_s, u"shoes"_s, u"test"_s, u"3.5"_s}},
        {"elisions", u"L'h\u00f4tel d\u2019un ami, O'Reilly's, we'll"_s,
         {u"L"_s, u"h\u00f4tel"_s, u"d"_s, u"un"_s, u"ami"_s, u"O"_s, u"Reilly's"_s, u"we'll"_s}},
        {"apostrophes within words", u"п'ять"_s, {u"п'ять"_s}},
        {"Cyrillic", u"Купить обувь"_s, {u"Купить"_s, u"обувь"_s}},
        {"Chinese", u"鞋子。"_s, {u"鞋"_s, u"子"_s}},
        {"none", u" - \U0001F600 "_s, {}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(GetWordList(c.text), c.words) << c.what;
}

TEST(Words, LongTextsAreSpelledAsShortOnes)
{
    // The pieces are sequences that normalization composes, takes apart or reorders, such as a
    // letter and the accent after it. If a long text were cut between the two, they would stay
    // apart, so the result is compared with Qt's own for the whole text.
    for (const QString piece : {"e\u0301", "\u1112\u1161\u11AB", "한국", "ｶﾞ", "\u0915\u093C\u094D", "ồ\u0323 ", "\U0001D15E\U0001D165"}) {
        for (const QString before : {"", "a", "ab"}) { // so that a piece of the work may end at each of its letters
            const QString text = before + piece.repeated(1500);
            for (const auto form : {QString::NormalizationForm_C, QString::NormalizationForm_KD})
                EXPECT_EQ(Normalized(text, form), text.normalized(form)) << piece.toStdString();
        }
    }
}

TEST(Words, PhrasesAreFoundAsWholeWords)
{
    // "count" is how often the phrase occurs, "repeats" how often it directly follows itself:
    // "shoes, shoes, shoes" gives 3 and 2. Another word, the end of a sentence or a "|" in between
    // means no repeat. Accents work one way: a phrase typed without them finds the accented word,
    // but "pêche" finds neither "Péché" nor "peche".
    const struct { const char *what; QString phrase, text; int count, repeats; } cases[] = {
        {"any case", u"red shoes"_s, u"Red Shoes and RED-SHOES"_s, 2, 0},
        {"part of a word", u"shoe"_s, u"shoebox horseshoe"_s, 0, 0},
        {"in a row", u"shoes"_s, u"shoes, shoes, shoes"_s, 3, 2},
        {"in the next sentence", u"shoes"_s, u"Red shoes. Shoes are|Shoes|shoes"_s, 4, 0},
        {"no phrase", u""_s, u"shoes"_s, 0, 0},
        {"two spellings of a letter", u"caf\u00e9"_s, u"Cafe\u0301 caf&eacute;"_s, 2, 1},
        {"after an article", u"h\u00f4tel"_s, u"L'h\u00f4tel, l\u2019H\u00f4tel"_s, 2, 0},
        {"apostrophes", u"don't"_s, u"Don\u2019t"_s, 1, 0},
        {"Ukrainian apostrophes", u"кав'ярня"_s, u"Кав\u02BCярня, кав\u2019ярня"_s, 2, 1},
        {"Russian without dots", u"зеленый чай"_s, u"Зелёный чай, ЗЕЛЕНЫЙ ЧАЙ"_s, 2, 1},
        {"typed without accents", u"fontanero malaga"_s, u"Fontanero Málaga, FONTANERO MÁLAGA"_s, 2, 1},
        {"in Polish", u"lodz"_s, u"Łódź"_s, 1, 0},
        {"in French", u"noel coeur"_s, u"Noël, cœur, NOËL CŒUR"_s, 2, 1},
        {"in Czech", u"domu"_s, u"domů"_s, 1, 0},
        {"in German", u"fussball"_s, u"Fußball, FUSSBALL"_s, 2, 1},
        {"with accents, where others are written", u"pêche"_s, u"Péché, peche"_s, 0, 0},
        {"umlauts are no accents", u"kuchen"_s, u"Küchen"_s, 0, 0},
        {"Greek without accents", u"γυναικεια παπούτσια"_s, u"Γυναικεία παπούτσια, ΓΥΝΑΙΚΕΙΑ ΠΑΠΟΥΤΣΙΑ"_s, 2, 1},
        {"Hebrew with marks and points", u"\u200Fצימר בצה\"ל"_s, u"צימר בצה״ל&rlm;, צִימֶר בצה\"ל"_s, 2, 1},
        {"Arabic as it is typed", u"احذية المدينه 15"_s, u"أحذية المدينة ١٥، أَحْذِيـــة المدينة 15"_s, 2, 0},
        {"Persian with half-spaces", u"گوشي های 15"_s, u"گوشی\u200Cهای ۱۵، گوشی های 15"_s, 2, 0},
        {"Thai between signs", u"ชาเขียว"_s, u"ร้านชาเขียว (ชาเขียว) ชาเขียว100บาท"_s, 3, 0},
        {"Thai brands", u"ลาบูบู้"_s, u"ขายลาบูบู้ราคาถูก ซื้อลาบูบู้"_s, 2, 0},
        {"Thai brands with another word", u"ลาบูบู้ ราคา"_s, u"ลาบูบู้ราคาถูก"_s, 1, 0},
        {"part of a Thai word", u"กา"_s, u"กาแฟ"_s, 0, 0},
        {"Thai as it is typed", u"น้ำแม่กรุงเทพ"_s, u"นํ้าเเม่กรุงเทพฯ"_s, 1, 0},
        {"Hindi as it is typed", u"हिंदी संख्या आंख कर्ज"_s, u"हिन्दी संख्\u200Dया आँख क़र्ज़"_s, 1, 0},
        {"Japanese widths", u"Tシャツ ガイド"_s, u"Ｔシャツ ｶﾞｲﾄﾞ"_s, 1, 0},
        {"Japanese loanwords", u"ギフト"_s, u"お茶ギフトセット、クリスマスギフト"_s, 2, 0},
        {"Japanese loanwords as they are typed", u"ウェブ\u3000デザイン"_s, u"ウェブデザイン会社、ウェブ デザイン"_s, 2, 0},
        {"part of a Japanese loanword", u"ライト"_s, u"フライト"_s, 0, 0},
        {"Turkish capitals", u"istanbul ışık"_s, u"İstanbul Işık, İSTANBUL IŞIK"_s, 2, 1},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(WordCount(PrepareText(c.phrase), PrepareText(c.text)), c.count) << c.what;
        // The text comes first here and the phrase second, the reverse of WordCount(). Both are
        // strings, so the compiler wouldn't notice a swap.
        EXPECT_EQ(CountKeyWordRepeat(PrepareText(c.text), PrepareText(c.phrase)), c.repeats) << c.what;
    }
}

TEST(Words, OtherFormsCountInTheChosenLanguages)
{
    // The same Russian pair stands here twice: "книги" counts as "книга" only once Russian is
    // among the languages. "Run, shoes" shows that every word of a phrase may take another form.
    const struct { QStringList languages; QString phrase, text; int on; } cases[] = {
        {{u"English"_s}, u"running shoe"_s, u"Run, shoes"_s, 1},
        {{u"English"_s}, u"книга"_s, u"книги"_s, 0},
        {{u"English"_s, u"Russian"_s}, u"книга"_s, u"книги"_s, 1},
        {{u"French"_s}, u"cheval"_s, u"chevaux"_s, 1},
        {{u"French"_s}, u"ecole"_s, u"écoles"_s, 1},
        {{u"Spanish"_s}, u"zapato"_s, u"zapatos"_s, 1},
    };
    for (const auto &c : cases) {
        SetDictionariesGlobal(c.languages);
        EXPECT_EQ(WordCount(c.phrase, c.text), c.on) << c.text.toStdString();
        // None of the texts has its phrase in the very same form, so without word forms the count
        // must fall to 0.
        SetUseMorphoGlobal(false);
        EXPECT_EQ(WordCount(c.phrase, c.text), 0) << c.text.toStdString();
        // The next case needs word forms again, as the switch outlives this one.
        SetUseMorphoGlobal(true);
    }
    // English alone is also what the engine starts with, so tests that run later find the usual
    // state.
    SetDictionariesGlobal({u"English"_s});
}

TEST(Words, TheLiteralCountKnowsNoOtherFormsAndOverlaps)
{
    EXPECT_EQ(WordCountOld(u"shoe"_s, u"Shoe, shoes, horseshoe"_s), 1);
    // The middle "tea" ends the first match and begins the second, hence 2 in a text of three
    // words.
    EXPECT_EQ(WordCountOld(u"tea tea"_s, u"tea tea, tea"_s), 2);
    EXPECT_EQ(WordCountOld(u"green tea"_s, u"green"_s), 0);
    EXPECT_EQ(WordCountOld({}, u"tea"_s), 0);
}

TEST(Words, AnExpressionNamesItsGroup)
{
    // The number is read only from a comment group at the very start that holds digits and is
    // closed. Anything else gives 0, such as the same group after "(a)" or one without its
    // bracket.
    const std::pair<const char *, int> cases[] = {{"(?#1)(a)", 1}, {"(?#12)a", 12}, {"(a)(?#1)", 0}, {"(?#x)", 0}, {"(?#3", 0}, {"", 0}};
    for (const auto &[expression, group] : cases)
        EXPECT_EQ(GetSubExpMatch(QString::fromUtf8(expression)), group) << expression;
}

TEST(Words, MeasuresATextAndThePartsOfAPage)
{
    const auto body = GetBodyParametersCore(u"red shoes for you"_s, u"red shoes"_s);
    EXPECT_EQ(body.words, 4);
    // The phrase covers two of the four words, which makes 50 percent.
    EXPECT_DOUBLE_EQ(body.density, 50);
    EXPECT_DOUBLE_EQ(body.prominence, 100);
    EXPECT_TRUE(body.atBegin && body.atEnd && !body.repeated);
    // Prominence falls the further the phrase stands from the start: 100 above for the first word,
    // 25 here for the last of four. An empty text gives 0 and no division by zero.
    EXPECT_DOUBLE_EQ(CalcProminence(u"one two three shoes"_s, u"shoes"_s), 25);
    EXPECT_DOUBLE_EQ(CalcProminence(u""_s, u"shoes"_s), 0);

    JXHtmlLib::TjxWideHTMLParser page;
    // The h3 inside the script must not count as a heading, nor the image without an alt as a
    // text. That leaves two headings, one of them with the phrase, and one image text that has it
    // three times.
    page.Parse(u"<h1>Shoes</h1><h2>Other</h2><a href=x>shoes shoes</a><img alt='shoes, shoes, shoes'><img><script><h3>1</h3></script>"_s);
    const auto headings = GetAllHeadingParametersCore(page, u"shoes"_s);
    EXPECT_EQ(headings.texts, 2);
    EXPECT_DOUBLE_EQ(headings.share, 50);
    EXPECT_TRUE(GetLinksParametersCore(page, u"shoes"_s).repeated);
    const auto images = GetALTParametersCore(page, u"shoes"_s);
    EXPECT_EQ(images.texts, 1);
    EXPECT_EQ(images.withPhraseThrice, 1);
    EXPECT_EQ(ExtractHeader1Text(page), u"Shoes"_s);
    // Comes last because it changes the tree that the checks above read.
    WideDeleteFromTree(page.Root, u"script");
    EXPECT_TRUE(page.Root.GetTags(u"script").empty());
}
