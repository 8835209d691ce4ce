/*
 * Checks the zqUTF conversions with tables of bytes and expected text, from signatures and code
 * pages to character references, URLs, whole HTML pages and plain text files. The suite's set-up
 * first puts the conversion tables beside the program. That data file, the registered engines and
 * the default locale are shared by the whole process, so a test that changes one of them restores
 * it or ends by setting the C locale.
 */
#include "platform/system/Application.h"
#include "print.h"
#include "zqUTF/BasicUTF.h"
#include "zqUTF/CodePages.h"
#include "zqUTF/Converting.h"
#include "zqUTF/EncodingHTML.h"
#include "zqUTF/EncodingUtils.h"
#include "zqUTF/TextFiles.h"
#include "zqUTF/WindowsUTF.h"
#include "zqUTF/utfImpl.h"
#include <QBuffer>
#include <gtest/gtest.h>

using namespace zqUTF;
using namespace Qt::StringLiterals;

// The tables that the build has just made.
class Encodings : public testing::Test
{
protected:
    // Runs once before the first test. QFile::copy makes no folders, so the folder comes first; it
    // does not overwrite either, so a CPData.dat already there stays.
    static void SetUpTestSuite()
    {
        QDir().mkpath(platform::programFolder() + u"/utf"_s);
        QFile::copy(platform::libraryFolder() + u"/../share/sorvane/utf/CPData.dat"_s,
                    platform::programFolder() + u"/utf/CPData.dat"_s);
    }
};

TEST_F(Encodings, SignatureOfBytesAndStreams)
{
    // The overloads differ on two bytes without a mark: an error as an array, merely unknown as a
    // stream. The stream must end up behind a mark, at 3 for UTF-8 or 2 for UTF-16, or back at 0.
    // A literal is split before A where the hex escape would take it for a further digit.
    const struct { QByteArray bytes; TSignature signature, ofStream; qint64 place; } cases[] = {
        {"", sgError, sgError, 0},
        {"A", sgError, sgError, 0},
        {"AB", sgError, sgUnknown, 0},
        {"ABC", sgUnknown, sgUnknown, 0},
        {"\xEF\xBB\xBF" "A", sgUTF8, sgUTF8, 3},
        {QByteArray("\xFF\xFE" "A\0", 4), sgUTF16LittleEndian, sgUTF16LittleEndian, 2},
        {QByteArray("\xFE\xFF\0A", 4), sgUTF16BigEndian, sgUTF16BigEndian, 2},
    };
    for (const auto &c : cases) {
        QBuffer stream;
        stream.setData(c.bytes);
        stream.open(QIODevice::ReadOnly);
        EXPECT_EQ(DetectSignature(c.bytes), c.signature) << c.bytes.toHex().data();
        EXPECT_EQ(DetectSignature(&stream), c.ofStream) << c.bytes.toHex().data();
        EXPECT_EQ(stream.pos(), c.place) << c.bytes.toHex().data();
    }
}

TEST_F(Encodings, StatisticalGuess)
{
    // Zeros in every second byte give away UTF-16 and its byte order. E9 74 E9 cannot be UTF-8,
    // because E9 needs continuation bytes behind it.
    const struct { QByteArray bytes; TStatisticCharset guess; } cases[] = {
        {QByteArray("A\0B\0", 4), scUtf16LE}, {QByteArray("\0A\0B", 4), scUtf16BE}, {"\xC3\xA9", scUtf8},
        {"", scUnknown}, {QByteArray("A\0\0", 3), scUnknown}, {"plain", scUnknown}, {"\xE9t\xE9", scUnknown},
    };
    for (const auto &c : cases)
        EXPECT_EQ(GetStatisticCharset(c.bytes), c.guess) << c.bytes.toHex().data();
}

TEST_F(Encodings, CharsetNames)
{
    const struct { const char *name; int codePage; } cases[] = {
        {"UTF-8", 65001}, {"utf8", 65001}, {"Windows-1251", 1251}, {"Latin1", 28591}, {"x-sjis", 932}, {"", 0}, {"utf-9", 0},
    };
    for (const auto &c : cases)
        EXPECT_EQ(GetCodePage(QByteArrayView(c.name)), c.codePage) << c.name;
    EXPECT_EQ(GetCharsetName(1252), u"windows-1252"_s);
    EXPECT_EQ(GetCharsetName(1201), u"unicodefffe"_s);
    EXPECT_EQ(GetCharsetName(1), QString());
    EXPECT_EQ(GetDescription(1251), u"Cyrillic (Windows)"_s);
    const TWinCharsetInfo unknown(quint16(1));
    EXPECT_TRUE(unknown.GetErrorText().contains(u"(1)"));
    EXPECT_EQ(unknown.GetGDICharset(), 255);
}

TEST_F(Encodings, NativeTablesAgreeWithTheSystem)
{
    const QString text = u"Ärger: 15 €, “жизнь”, 東京, 서울, 中文 ?"_s;
    for (const quint16 codePage : {1250, 1251, 1252, 866, 932, 936, 949, 950, 28605, 37}) {
        const QByteArray bytes = UnicodeToString(text, codePage);
        // No listed code page holds every script of the text, so replacement is covered too.
        // Encoding is compared with the system by length alone, decoding in full. The last check
        // starts from bytes, because replaced characters cannot come back.
        EXPECT_EQ(bytes.size(), WinUnicodeToString(text, codePage).size()) << codePage;
        EXPECT_EQ(StringToUnicode(bytes, codePage), WinStringToUnicode(bytes, codePage)) << codePage;
        EXPECT_EQ(UnicodeToString(StringToUnicode(bytes, codePage), codePage), bytes) << codePage;
    }
    // 50220 changes sets by escape sequences, ESC $ B into the Japanese one and ESC ( B back to
    // ASCII. In 54936 the first character takes four bytes, 81 39 EF 31.
    const struct { int codePage; QByteArray bytes; QString text; } further[] = {
        {50220, "a\x1b$B%F%9%H\x1b(Bb", u"aテストb"_s}, {54936, "\x81" "9\xef" "1\xd6\xd0", u"㐂中"_s}, {950, "\x9d\xef\xa4\xa4", u"嘅中"_s}};
    for (const auto &c : further) {
        EXPECT_EQ(StringToUnicode(c.bytes, quint16(c.codePage)), c.text);
        EXPECT_EQ(UnicodeToString(c.text, quint16(c.codePage)), c.bytes);
    }
    EXPECT_EQ(EncodeAmpersand(u"テ😀"_s, 50220, true), u"テ&#128512;"_s);
    // The emoji is a surrogate pair but gives one question mark, in ASCII, so the encoder has to
    // leave the Japanese set and enter it again.
    EXPECT_EQ(UnicodeToString(u"テ😀ス"_s, 50220), "\x1b$B%F\x1b(B?\x1b$B%9\x1b(B");
    EXPECT_EQ(StringToUnicode("\x93quoted\x94", 28591), u"“quoted”"_s);
    EXPECT_EQ(StringToUnicode("\x8A\xBF\x8E", 932), u"漢\uFFFD"_s) << "a lone lead byte at the end";
    // In 932 a < cannot be the second byte of a character, so the lead byte is dropped and the tag
    // survives.
    EXPECT_EQ(StringToUnicode("\x8A<b>", 932), u"<b>"_s) << "a broken character before a tag";
}

TEST_F(Encodings, EnginesAndTheirFailures)
{
    // One byte is half a UTF-16 unit. The free function answers this with an empty string; the
    // manager, further down, throws for the same input.
    EXPECT_EQ(StringToUnicode("A", 1200), QString());
    EXPECT_TRUE(ValidateCodePage(1200, "nobody"));
    EXPECT_EQ(StringToUnicode("A", 1251, "nobody"), QString());
    // UTF-7 puts base64 between + and -; BDY holds the bits of 0436, which is ж.
    EXPECT_EQ(StringToUnicode("+BDY-", 65000), u"ж"_s);
    EXPECT_EQ(Utf8ToUnicode("\xEF\xBB\xBF" "A"), u"\uFEFFA"_s);
    EXPECT_THROW(StringToUnicode("", 7), ECodePageNotSupports);
    EXPECT_THROW(ConvertManager().StringToUnicode("A", 1200), EConvertException);
    // Two callbacks may stay empty. Engine names ignore case, and the registry is shared, hence
    // the removal at the end.
    const auto upper = [](QByteArrayView text, quint16) { return QString::fromLatin1(text).toUpper(); };
    ConvertEngine().RegisterEngine("Upper", {upper, {}, {}});
    EXPECT_EQ(StringToUnicode("a", 1252, "uPPER"), u"A"_s);
    ConvertEngine().UnregisterEngine("upper");
    EXPECT_FALSE(ConvertEngine().EngineExists("UPPER"));
}

TEST_F(Encodings, DataFileOfAnotherSizeIsRefused)
{
    const QString path = platform::programFolder() + u"/utf/CPData.dat"_s;
    EXPECT_EQ(QFileInfo(path).size(), 11'988'570);
    QFile::rename(path, path + u".kept"_s);
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.resize(11'988'571));
    // A manager made after the exchange meets the wrong-sized file, and without its tables even
    // 1252 counts as unsupported.
    const TConvertManager manager;
    EXPECT_THROW(manager.StringToUnicode("", 1252), ECodePageNotSupports);
    // The substitute has to go first, because QFile::rename does not overwrite.
    file.remove();
    QFile::rename(path + u".kept"_s, path);
}

TEST_F(Encodings, CharacterReferences)
{
    // Decoding is a single pass, so &amp;lt; ends as &lt; and goes no further. Names are
    // case-sensitive; unknown, empty or overflowing references stay as text. 146 is read as a
    // windows-1252 byte and gives ’. Some names count without a semicolon, but not before a letter
    // or an equals sign, which keeps &copy=2 in a query whole.
    const struct { QString text, decoded; } cases[] = {
        {u"&lt;b&gt;"_s, u"<b>"_s}, {u"&#65;&#x42;"_s, u"AB"_s}, {u"&&amp;"_s, u"&&"_s}, {u"&amp;lt;"_s, u"&lt;"_s},
        {u"&LT; &nosuch; & &#65535; &#xFFFFFFFFF; &#; &"_s, u"&LT; &nosuch; & &#65535; &#xFFFFFFFFF; &#; &"_s},
        {u"&#128512;"_s, u"😀"_s}, {u"&apos;&ccaron;&commat;"_s, u"'č@"_s}, {u"&#146;&#x80; &#129;"_s, u"’€ \u0081"_s},
        {u"a&nbspb&nbsp c&#39s &copy 2020 &#x27"_s, u"a&nbspb\u00A0 c's © 2020 '"_s},
        {u"?a=1&copy=2&regs&alpha&reg"_s, u"?a=1&copy=2&regs&alpha®"_s},
    };
    for (const auto &c : cases)
        EXPECT_EQ(DecodeAmpersand(c.text), c.decoded) << c.text.toStdString();
    // What 1251 can hold stays. Other characters become a name if there is one, else a number: for
    // 一 that is 19968, or hexadecimal 4E00 when the flag is false.
    EXPECT_EQ(EncodeAmpersand(u"é ж € ? 😀 一"_s, 1251, true), u"&eacute; ж € ? &#128512; &#19968;"_s);
    EXPECT_EQ(EntityCode(u"Eacute"), 201);
    EXPECT_EQ(EntityCode(u"EACUTE"), 0xFFFF);
    EXPECT_EQ(EncodeAmpersand(u"é 一"_s, 20127, false), u"&eacute; &#x4E00;"_s);
}

TEST_F(Encodings, AddressesAreReadable)
{
    // Escapes are resolved where they form UTF-8, which %FC alone does not. In 100%%20wool the
    // first % lacks two hex digits and is kept, while %20 becomes a space. Punycode is turned back
    // in the host but not in the query.
    const QString cases[][2] = {{u"http://a.test/gr%C3%BCner%20tee?q=%D1%87%D0%B0%D0%B9"_s, u"http://a.test/grüner tee?q=чай"_s},
        {u"/m%FCller.html"_s, u"/m%FCller.html"_s}, {u"/100%.html"_s, u"/100%.html"_s}, {u"/x"_s, u"/x"_s},
        {u"?q=100%%20wool&n=5%&p=%C3%A4"_s, u"?q=100% wool&n=5%&p=ä"_s},
        {u"http://www.xn--mller-kva.test/%C3%A4?xn--mller-kva"_s, u"http://www.müller.test/ä?xn--mller-kva"_s}};
    for (const auto &[url, readable] : cases)
        EXPECT_EQ(ReadableUrl(url), readable) << qPrintable(url);
}

static QByteArray page(const QByteArray &head, const QByteArray &body = "plain")
{
    return "<!DOCTYPE html><html><head><title>T</title>" + head + "</head><body>" + body + "</body></html>";
}

TEST_F(Encodings, CodePageOfAPage)
{
    const QByteArray cyrillic = page("<meta http-equiv=\"Content-Type\" content=\"text/html; charset=windows-1251\">");
    // Well-formed UTF-8 alone does not overrule a declaration: D3 A3 could be one UTF-8 letter,
    // yet the page stays 1250, where these bytes are ÓŁ. A tag that can be read byte by byte
    // cannot be in UTF-16, so that name leads to 65001. Declarations within comments, scripts and
    // attribute values do not count. In the last row the search has to stop at the end of the
    // data, inside the tag.
    const struct { const char *what; QByteArray page; int codePage; } cases[] = {
        {"content-type meta", cyrillic, 1251},
        {"attributes in the other order", page("<META content='text/html;charset=koi8-r' HTTP-EQUIV=Content-Type>"), 20866},
        {"meta charset", page("<meta charset=\"UTF-8\"/>"), 65001},
        {"UTF-8 that declares another set", page("<meta charset=iso-8859-1>", "Gr\xC3\xBC\xC3\x9F" "e"), 65001},
        {"with letters that this one lacks", page("<meta charset=iso-8859-1>", u"чай"_s.toUtf8()), 65001},
        {"the same in Japan", page("<meta charset=shift_jis>", u"お茶と"_s.toUtf8()), 65001},
        {"what only looks like that", page("<meta charset=windows-1250>", "SP\xD3\xA3KA"), 1250},
        {"mark against declaration", "\xEF\xBB\xBF" + cyrillic, 65001},
        {"nothing", page(""), 28591},
        {"nothing, but UTF-8", page("", "Gr\xC3\xBC\xC3\x9F" "e \xF0\x9F\x98\x80"), 65001},
        {"nothing, and not UTF-8", page("", "\xAB Gr\xFC\xDF" "e \xE9 \xBB"), 28591},
        {"unknown name", page("<meta charset=\"utf-9\">"), 28591},
        {"read byte by byte, so not UTF-16", page("<meta charset=\"utf-16\">"), 65001},
        {"another name of it", page("<meta charset=unicode>"), 65001},
        {"no quotes", "<meta charset=windows-1251>", 1251},
        {"a further name that browsers know", "<meta charset=x-gbk>", 936},
        {"Hong Kong", "<meta charset=Big5-HKSCS>", 951},
        {"Romanian", "<meta charset=iso-8859-16>", 28606},
        {"single quotes, further attributes", "<head lang=\"ru\"><meta id=a charset=' koi8-r ' name=b>", 20866},
        {"in a comment", "<!-- <meta charset=koi8-r> --><meta charset=windows-1251>", 1251},
        {"behind the shortest comment", "<!--><meta charset=koi8-r><!-- -->", 20866},
        {"in an attribute", "<link title='<meta charset=koi8-r>'><meta/charset=windows-1251>", 1251},
        {"in a script", "<script>a = '<meta charset=koi8-r>'</script><meta charset=windows-1251>", 1251},
        {"content without its header", "<meta content='text/html; charset=koi8-r'><meta charset=windows-1251>", 1251},
        {"XHTML", "<?xml version='1.0' encoding='windows-1251'?><html>", 1251},
        {"its tag counts more", "<?xml version='1.0' encoding='windows-1251'?><meta charset=koi8-r>", 20866},
        {"the first known name", "<meta charset=x><meta charset=koi8-r charset=utf-8><meta http-equiv=content-type content='charset=utf-8'>", 20866},
        {"UTF-16LE without a mark", CopyBufferToAnsi(QString::fromLatin1(cyrillic)), 1200},
        {"UTF-16BE without a mark", CopyBufferToAnsi(FUnicodeChangeEndian(QString::fromLatin1(cyrillic))), 1201},
        {"cut off within the tag", "<html><head><meta http-equiv=content-type content=\"text/html; charset=", 28591},
    };
    for (const auto &c : cases)
        EXPECT_EQ(GetHtmlCodePage(c.page), c.codePage) << c.what;
}

TEST_F(Encodings, PageIsReadRewrittenAndWritten)
{
    THtmlEncoding encoding(1252);
    const QByteArray declaration = "<meta http-equiv=content-type content='text/html; charset=windows-1251'>";
    encoding.HtmlPageToUnicode("\xEF\xBB\xBF" + page(declaration, "\xD0\xB6"));
    EXPECT_EQ(encoding.GetCodePage(), 65001);
    EXPECT_TRUE(encoding.GetUnicodeData().contains(u"charset=utf-8") && encoding.GetUnicodeData().contains(u"ж"));

    // E6 is ж in windows-1251. The zero between the letters must survive, and writing in the same
    // code page must give identical bytes.
    const QByteArray cyrillic = page(declaration, QByteArray("\xE6\0\xE6", 3));
    encoding.HtmlPageToUnicode(cyrillic);
    QBuffer file;
    file.open(QIODevice::ReadWrite);
    encoding.UnicodeToHtmlPage(&file);
    EXPECT_EQ(file.data(), cyrillic);
    file.buffer().clear();
    // 1252 lacks ж, so it goes out as its decimal number 1078. The 15 bytes are two references of
    // 7 with the zero between them.
    encoding.UnicodeToHtmlPage(&file, 1252, eaDecimal);
    EXPECT_TRUE(file.data().contains(QByteArray("&#1078;\0&#1078;", 15)) && file.data().contains("charset=windows-1252"));
    EXPECT_TRUE(encoding.GetUnicodeData().contains(u"windows-1251")) << "the held text keeps its declaration";
    EXPECT_TRUE(encoding.GetCodePageData(65001).contains("charset=utf-8"));

    // Writing reports an unsupported code page through the error text and drops the held text,
    // whereas reading throws, as the last line shows.
    encoding.UnicodeToHtmlPage(&file, 7);
    EXPECT_EQ(encoding.GetErrorText(), u"Error writing to OutputStream: Codepage 7 is not supported."_s);
    EXPECT_EQ(encoding.GetUnicodeData(), QString());
    EXPECT_THROW(encoding.HtmlPageToUnicode("A", 7), ECodePageNotSupports);
}

TEST_F(Encodings, PagesFromTheWeb)
{
    // The second argument is the charset the server named. A signature overrides it; without a
    // name the bytes are judged, and D0 96 is recognised as UTF-8.
    EXPECT_EQ(PageToUnicode("\xEF\xBB\xBF\xD0\x96", "windows-1251"), u"Ж"_s) << "a server says the same of all its pages";
    EXPECT_EQ(PageToUnicode("\xC6", "windows-1251"), u"Ж"_s);
    EXPECT_EQ(PageToUnicode("\xD0\x96"), u"Ж"_s);
    EXPECT_EQ(PageToUnicode("\x80"), u"€"_s);
    EXPECT_EQ(PageToUnicode("<b>\x97\xCE\x92\x83\x92\xCA\x94\xCC</b>"), u"<b>緑茶通販</b>"_s) << "declares nothing, as many an old page";
    EXPECT_EQ(PageToUnicode("<a>", "iso-2022-kr"), u"<a>"_s) << "unknown";
}

TEST_F(Encodings, PagesThatNameNoCharacterSetAreReadInTheComputersLanguage)
{
    // Each text has to come back with nothing but its bytes and the locale to go by. The locale is
    // a hint, not a verdict: Polish ś is 9C in 1250 but B6 in 28592, and French on a Polish or
    // Czech computer must still be read as 1252.
    const struct { const char *locale; quint16 codePage; QString text; } cases[] = {
        {"pl_PL", 1250, u"<p>Świeże kwiaty, kąpiel, buty męskie</p>"_s},
        {"pl_PL", 28592, u"<p>Świeże kwiaty, kąpiel, buty męskie</p>"_s},
        {"cs_CZ", 1250, u"<p>Příští šaty, žluťoučký kůň, košile</p>"_s},
        {"cs_CZ", 28592, u"<p>Příští šaty, žluťoučký kůň, košile</p>"_s},
        {"cs_CZ", 1252, u"<p>L’été à Nîmes: thé, crêpes, 20 m³, où ça ?</p>"_s},
        {"pl_PL", 1252, u"<p>¿Mañana? 1ª y 2º piso, más café</p>"_s},
        {"hu_HU", 1250, u"<p>Tükörfúró gép, bő fűszerek</p>"_s},
        {"lt_LT", 1257, u"<p>Žalioji arbata, ąžuolas, šiaurė</p>"_s},
        {"lt_LT", 1252, u"<p>L’été à Nîmes</p>"_s},
        {"tr_TR", 1254, u"<p>Ağaç, şapka ve ışık</p>"_s},
        {"tr_TR", 1252, u"<p>Crème brûlée – Straße, señor</p>"_s},
        {"de_DE", 1252, u"<p>Grüße aus Köln</p>"_s},
        {"ja_JP", 932, u"<p>京都の緑茶とお菓子の店です。ギフトにも</p>"_s},
        {"ja_JP", GetCodePage(u"euc-jp"), u"<p>京都の緑茶とお菓子の店です。ギフトにも</p>"_s},
    };
    for (const auto &c : cases) {
        QLocale::setDefault(QLocale(QLatin1StringView(c.locale)));
        EXPECT_EQ(PageToUnicode(UnicodeToString(c.text, c.codePage)), c.text) << c.locale << ' ' << c.codePage;
    }
    QLocale::setDefault(QLocale::c());
}

TEST_F(Encodings, DefaultAndStatistics)
{
    // A meta tag whose name is utf-8 declares nothing. Though the body is valid UTF-8, the
    // constructor's default of 1252 holds until guessing is switched on.
    const QByteArray undeclared = page("<meta name=utf-8>", "Gr\xC3\xBC\xC3\x9F" "e");
    THtmlEncoding encoding(1252);
    encoding.HtmlPageToUnicode(undeclared);
    EXPECT_EQ(encoding.GetCodePage(), 1252);
    encoding.SetUsesStatUnicode(true);
    encoding.HtmlPageToUnicode(undeclared);
    EXPECT_EQ(encoding.GetCodePage(), 65001);
}

TEST_F(Encodings, TextFilesOfWindowsInAnyLanguage)
{
    // Several rows pair a locale with a foreign script, such as Cyrillic on a Polish computer. A
    // new row needs a text that its code page holds in full, or the round trip cannot succeed.
    const struct { const char *locale; quint16 codePage; QString text; } cases[] = {
        {"pl_PL", 1250, u"buty męskie\nżółte buty\nświeże kwiaty\nkąpiel"_s},
        {"pl_PL", 1251, u"Фраза;Keyword\nремонт iPhone 15;120\nстоматология;http://shop.test/"_s},
        {"pl_PL", 1251, u"белый чай\nпуэр\nбилеты спб"_s},
        {"pl_PL", 1251, u"купить ЧайМаркет\nЧайМаркет цены"_s},
        {"pl_PL", 932, u"日本茶\n煎茶　通販\nほうじ茶\nＡＢＣ コーヒー"_s},
        {"pl_PL", 1255, u"מלון בטבריה\nחדרים\nhotel Tiberias"_s},
        {"de_DE", 874, u"คีย์เวิร์ด\nชาเขียว\nโรงแรม กรุงเทพ\niPhone ราคา"_s},
        {"pl_PL", 1253, u"ξενοδοχείο αθήνα"_s},
        {"pl_PL", 1253, u"ξενοδοχεια αθηνα\nφθηνα εισιτηρια\nΠΡΑΣΙΝΟ ΤΣΑΙ"_s},
        {"pl_PL", 1253, u"φωτογράφος γάμου θεσσαλονίκη\nδιακόσμηση"_s},
        {"cs_CZ", 1250, u"příští šaty\nžluťoučký kůň"_s},
        {"fr_FR", 1252, u"l’hôtel d’été\nœuvre – créée\nélève"_s},
        {"en_US", 1252, u"Zürich\ncafé"_s},
        {"fr_FR", 1252, u"location à Lyon\nvoyage à Rome"_s},
        {"en_US", 1252, u"o que é seo\nflights under 50 €"_s},
        {"en_US", 1252, u"bars €€, hotels €€€"_s},
        {"de_DE", 1252, u"Škoda Ersatzteile"_s},
        {"de_DE", 10000, u"grüner Tee\nMöbel für Küchen\nweiße Schränke"_s},
        {"de_DE", 850, u"grüner Tee\nMöbel für Küchen\nweiße Schränke"_s},
        {"fr_FR", 850, u"thé vert\ncrème brûlée"_s},
        {"fr_FR", 10000, u"thé vert\nvoyage à Rome\nhôtel d’été"_s},
        {"tr_TR", 1254, u"ağaç\nşapka"_s},
        {"ja_JP", 932, u"Tシャツ"_s},
        {"ru_RU", 1251, u"купить iPhoneы"_s},
        {"ru_RU", 1252, u"Zürich\ncafé"_s},
        {"ar_EG", 1256, u"فندق دبي\nشقق للايجار"_s},
        {"zh_CN", 936, u"绿茶\n红茶 北京"_s},
    };
    for (const auto &c : cases) {
        QLocale::setDefault(QLocale(QLatin1StringView(c.locale)));
        EXPECT_EQ(TextOfFile(UnicodeToString(c.text, c.codePage)), c.text) << c.locale << ' ' << c.codePage;
    }
    QLocale::setDefault(QLocale::c());
    EXPECT_EQ(TextOfFile("Keyword;Searches\rgreen tea;12\r"), u"Keyword;Searches\ngreen tea;12\n"_s) << "of a Mac";
    // C3 opens a two-byte letter whose second byte is missing. The file still counts as UTF-8, and
    // just the stump is replaced.
    EXPECT_EQ(TextOfFile("Gr\xC3\xBCner Tee, k\xC3\xBChl\nM\xC3"), u"Grüner Tee, kühl\nM\uFFFD"_s) << "a letter was cut";
}
