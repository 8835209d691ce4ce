/*
 * Tests page loading and saving, page analysis and changes to meta tags against literal pages and
 * the exact bytes or text that must result. The file tests share a fixture whose helper sends raw
 * bytes through load, edit and save, so a wrong choice of character set shows up as a changed
 * byte. The analysis and tag tests mostly work on strings in memory, where results are offsets
 * into the page that a caller can use to replace text. Later tests join both halves by saving tag
 * changes to several files at once, and check how failures and exceptions reach the caller.
 */
#include "Headedit/MetaTags.h"
#include "SilentShare.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqSourceEdit/PageCharset.h"
#include "zqUTF/CodePageTable.h"
#include "zqUTF/Converting.h"
#include <QFile>
#include <QTemporaryDir>
#include <random>

using namespace Headedit;
using zqSourceEdit::PageCharset;

namespace {

// googletest builds a new fixture for each test, so a test starts with an empty folder of its own
// and cannot see files left by another.
class PageFiles : public testing::Test
{
protected:
    // Returns the raw bytes, not decoded text: a comparison of text would miss a page that was
    // rewritten in another character set.
    QByteArray saved() const { return platform::readFile(m_file); }
    // Sends a page through the whole cycle: bytes to disk, load as text, replace, save, bytes
    // back. All occurrences of the searched text are replaced, case-sensitively, so a test page
    // may hold it only where the edit is meant. That is why pages whose tags contain a small x are
    // edited at a capital X.
    QByteArray edited(const QByteArray &page, const QString &from, const QString &to)
    {
        platform::writeFile(m_file, page);
        const QString text = LoadPage(m_file).text;
        EXPECT_TRUE(text.contains(from)) << text;
        // The replacement is done on a copy because replace() changes its string in place and the
        // loaded text is const.
        SavePage(m_file, QString(text).replace(from, to));
        return saved();
    }

    QTemporaryDir m_folder;
    // Initialised from m_folder, so it has to stay declared below it; members are set up in the
    // order of their declaration.
    const QString m_file = m_folder.filePath("page.html");
};

// Only the edited letter may change. Line ends, trailing blanks, byte order marks and even bytes
// that are invalid in the page's character set must come back as they were.
TEST_F(PageFiles, KeepTheBytesOfWhatIsNotEdited)
{
    // The lengths are passed explicitly because the text contains zero bytes, at which a plain C
    // string would end. The last pair, 16 04, is U+0416 in little-endian order, a letter outside
    // Latin-1.
    const QByteArray utf16 = QByteArray("\xFF\xFE", 2) + QByteArray("<\0p\0>\0x\0\x16\x04", 10);
    const struct { const char *what; QByteArray page, expected; } cases[] = {
        {"line ends of all kinds", "x\r\nb\nc\rd\r\n\r\n\n", "y\r\nb\nc\rd\r\n\r\n\n"},
        {"no last line end, trailing blanks", "x  \n\tb ", "y  \n\tb "},
        {"a mark", "\xEF\xBB\xBF<p>x\xC3\xA9", "\xEF\xBB\xBF<p>y\xC3\xA9"},
        {"one of a file that was joined to it, beside a slip", "<meta charset=utf-8>x\xE9 \xEF\xBB\xBF<h1>Teas,cups,pots</h1>",
            "<meta charset=utf-8>y\xE9 \xEF\xBB\xBF<h1>Teas,cups,pots</h1>"},
        {"UTF-8 that isn't declared", "x\xD0\x96", "y\xD0\x96"},
        {"another set that isn't declared", "x\x93quoted\x94 \xE9", "y\x93quoted\x94 \xE9"},
        {"the same in Russian", "<?php include 'head.php' ?><h1>x \xD6\xE2\xE5\xF2\xFB \xCC\xEE\xF1\xEA\xE2\xFB \x98</h1>",
            "<?php include 'head.php' ?><h1>y \xD6\xE2\xE5\xF2\xFB \xCC\xEE\xF1\xEA\xE2\xFB \x98</h1>"},
        {"a declared one", "<meta charset=windows-1251>x \xC6\x98\x88", "<meta charset=windows-1251>y \xC6\x98\x88"},
        {"bytes that the declared one lacks",
            "<meta charset=\"UTF-8\">x\xC3\xA9\xE9\xFF\xC0\x80\xED\xA0\x80 \xEE\xBE\x80\xE2\x82",
            "<meta charset=\"UTF-8\">y\xC3\xA9\xE9\xFF\xC0\x80\xED\xA0\x80 \xEE\xBE\x80\xE2\x82"},
        {"Latin-1 with quotes of Windows", "<META CHARSET='ISO-8859-1'>x \x93\x94\x81",
            "<META CHARSET='ISO-8859-1'>y \x93\x94\x81"},
        {"UTF-16", utf16, QByteArray(utf16).replace('x', 'y')},
    };
    // Percent encoding maps different bytes to different text, so the comparison stays exact while
    // a failure prints readable ASCII instead of raw bytes.
    for (const auto &c : cases)
        EXPECT_EQ(edited(c.page, "x", "y").toPercentEncoding(), c.expected.toPercentEncoding()) << c.what;
}

// Decoding and encoding again must give back identical bytes, whether or not the bytes mean
// anything in the declared set.
TEST_F(PageFiles, ComeBackFromEveryCharacterSet)
{
    // Pairs each lead byte from 1 to 255 with ten second bytes, which gives 255 * (20 + 1) = 5355
    // bytes. Zero is left out.
    QByteArray bytes;
    for (int lead = 1; lead < 256; ++lead) {
        // The second bytes include both good and bad ones for double-byte sets: 5C and 7E are
        // ASCII characters that can also end a Shift_JIS pair, while 20 and FF cannot, so the lead
        // byte before them is left without a partner.
        for (const int trail : {0x20, 0x40, 0x5C, 0x7E, 0x81, 0xA0, 0xA1, 0xC3, 0xFE, 0xFF})
            bytes.append(char(lead)).append(char(trail));
        bytes += '\n';
    }
    // Without angle brackets the bytes cannot form tags, so the meta tag put in front stays the
    // only markup that can declare a set.
    bytes.replace('>', ' ').replace('<', ' ');
    int known = 0;
    for (const zqUTF::CodePageRow &row : zqUTF::codePageTable()) {
        // Code pages 1200 and 1201 are UTF-16, which a page whose own declaration is written in
        // single ASCII bytes cannot be in.
        if (!row.names || !*row.names || row.codePage == 1200 || row.codePage == 1201)
            continue;
        // Declares the row's first name: the list is cut at the first blank, then at the first
        // comma.
        const QByteArray page = "<meta charset=\"" + QByteArray(row.names).split(' ').first().split(',').first() + "\">\n"
            + bytes;
        const PageCharset charset(page);
        // A guessed set says nothing about the row under test, so such rows are passed over and
        // not counted.
        if (charset.isGuessed())
            continue;
        ++known;
        // Compared inside EXPECT_TRUE so that a failure names the code page instead of printing
        // thousands of bytes.
        EXPECT_TRUE(charset.encode(charset.decode(page)) == page) << row.codePage << ' ' << row.names;
    }
    // Keeps the test from passing emptily if the loop should skip nearly all rows.
    EXPECT_GT(known, 50);
}

// A new character is written in the page's own set where that has it, and as an escape where it
// doesn't. Which escape depends on the place: a numeric reference in markup, a backslash escape in
// scripts and style sheets.
TEST_F(PageFiles, HoldNewCharactersAsTheirSetAllows)
{
    // 中 is U+4E2D, hence the reference 20013. The emoji U+1F600 gives one reference, 128512, in
    // markup, but the surrogate pair D83D DE00 in a script. In a style sheet it is padded to six
    // digits, 01F600, since a CSS escape ends after six and so cannot swallow a following digit.
    const struct { const char *what, *page; QString to; const char *expected; } cases[] = {
        {"there", "<meta charset=windows-1251>X", "Ж", "<meta charset=windows-1251>\xC6"},
        {"lacking", "<meta charset=windows-1251>X", "é中😀Ж?", "<meta charset=windows-1251>&#233;&#20013;&#128512;\xC6?"},
        {"Latin-1 has no euro", "<meta charset=iso-8859-1>X\xE9", "€é", "<meta charset=iso-8859-1>&#8364;\xE9\xE9"},
        {"Russian parts of pages, whose head another file has", "<h1>\xD6\xE2\xE5\xF2\xFB X</h1>", "Москвы", "<h1>\xD6\xE2\xE5\xF2\xFB \xCC\xEE\xF1\xEA\xE2\xFB</h1>"},
        {"in scripts and style sheets", "<meta charset=windows-1251><SCRIPT>'X'</SCRIPT>X<style>a:after{content:'X'}</style>", "Ж😀",
            "<meta charset=windows-1251><SCRIPT>'\xC6\\uD83D\\uDE00'</SCRIPT>\xC6&#128512;<style>a:after{content:'\xC6\\01F600'}</style>"},
        {"a page that declares nothing", "X", "Ж", "&#1046;"},
        {"the same in UTF-8", "\xC3\xA9X", "Ж", "\xC3\xA9\xD0\x96"},
        {"an unknown set becomes the right one", "<meta http-equiv=content-type content='text/html; charset=klingon'>\xC3\xA9X",
            "Ж", "<meta http-equiv=content-type content='text/html; charset=utf-8'>\xC3\xA9\xD0\x96"},
        {"a misspelt one", "<meta charset=win-1250>\xB3 X", "ł", "<meta charset=windows-1250>\xB3 \xB3"},
        {"the same for other files, whose letters this one lacks", "<meta charset=win-1251>X", "Ж", "<meta charset=windows-1251>\xC6"},
        {"UTF-8 that declares another set", "<meta charset=iso-8859-1>\xC3\xBC\xE2\x82\xAC X", "öł", "<meta charset=iso-8859-1>\xC3\xBC\xE2\x82\xAC \xC3\xB6\xC5\x82"},
        {"what only looks like that", "<meta charset=windows-1250>SP\xD3\xA3KA X", "Ł", "<meta charset=windows-1250>SP\xD3\xA3KA \xA3"},
        {"an unknown Russian one", "<meta charset=ansi>\xD6\xE2\xE5\xF2\xFB X", "Москвы", "<meta charset=windows-1251>\xD6\xE2\xE5\xF2\xFB \xCC\xEE\xF1\xEA\xE2\xFB"},
    };
    // The cases also settle which set wins. An unknown or misspelt name is corrected in the tag
    // itself, but a known name stays even when the bytes are UTF-8. One pair that happens to be
    // valid UTF-8 isn't enough to overrule the declaration: D3 A3 in the windows-1250 page remains
    // ÓŁ, and the new Ł is saved as A3.
    for (const auto &c : cases) {
        EXPECT_EQ(edited(c.page, "X", c.to).toPercentEncoding(), QByteArray(c.expected).toPercentEncoding()) << c.what;
    }
    // A declaration filled in by server code names no set that could be read, and it must not be
    // corrected like an unknown name.
    EXPECT_EQ(edited("<meta charset=\"<?php bloginfo( 'charset' ); ?>\" />X", "X", "y"), "<meta charset=\"<?php bloginfo( 'charset' ); ?>\" />y");
    // Here é is already UTF-8 in the file, so Ж is saved as D0 96 while the placeholder stays.
    EXPECT_EQ(edited("<meta charset={{ charset }}>\xC3\xA9X", "X", "Ж"), "<meta charset={{ charset }}>\xC3\xA9\xD0\x96");
    // Editing the declaration converts the rest of the page: the letter stored as C6 in
    // windows-1251 has to become D0 96.
    EXPECT_EQ(edited("<meta charset=windows-1251>\xC6", "windows-1251", "utf-8"), "<meta charset=utf-8>\xD0\x96");
    EXPECT_EQ(edited("Xkla\xFEik", "X", "<meta charset=iso-8859-9>"), "<meta charset=iso-8859-9>kla\xFEik") << "what the page was written in";
    // The default locale belongs to the whole process, so it is put back however the test ends.
    // The capture is initialised here, before the first setDefault(), and so holds the former
    // locale.
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    // For pages that declare nothing, the guess has to suit the user's language.
    QLocale::setDefault(QLocale::Japanese);
    // The same words in Shift_JIS and in EUC-JP. Both must be recognised before the new
    // declaration turns them into UTF-8, which is why one expected text serves for both.
    for (const char *page : {"X\x83\x5c\x83\x74\x83\x40\x81\x5b\x82\xc6\x88\xd6\x8e\x71", "X\xa5\xbd\xa5\xd5\xa5\xa1\xa1\xbc\xa4\xc8\xb0\xd8\xbb\xd2"})
        EXPECT_EQ(edited(page, "X", "<meta charset=utf-8>"), "<meta charset=utf-8>ソファーと椅子");
    // With a Turkish locale the byte FE has to be read as ş; in Latin-1 it would be þ.
    QLocale::setDefault(QLocale::Turkish);
    EXPECT_EQ(edited("Xkla\xFEik", "X", "<meta charset=utf-8>"), "<meta charset=utf-8>klaşik");
    // The tag inside the script's string must not decide the set. ISO-8859-1 has no arrow, so
    // following it could not give the arrow's plain UTF-8 bytes that are expected here.
    const QByteArray script = "write('<meta charset=iso-8859-1>') // é";
    const PageCharset charset(script, false);
    EXPECT_EQ(charset.encode(charset.decode(script) + "→"), script + "→");
}

// Covers quoted, unquoted, empty and missing attributes in tags of either case, and checks that
// the reported places can really be used for edits.
TEST(PageAnalysis, FindsWhatCanBeEdited)
{
    const QString page = "<H1>One <b>bold</b></h1><!-- <h2>no</h2> --><a href='a.html?x=1'> text </a>"
                         "<a href=b.html> <img src=\"i/b.gif\" alt='say \"b\"' /> </a><img src=c.png /><IMG ALT=plain SRC=d.png>"
                         "<img alt src=e.png><area href=f.html><h3></h3><script>document.write('<h1>no</h1>')</script>";
    const PageAnalysis found = AnalysePage(page);
    // Flattens the details to one line each, as tag, address and text, so that one comparison
    // covers number, order and content.
    const auto texts = [](const std::vector<PageDetail> &details) {
        QStringList all;
        for (const PageDetail &each : details)
            all << each.tag + '|' + each.address + '|' + each.text;
        return all.join('\n');
    };
    // The headings in the comment and in the script are left out, the empty h3 is kept. Tag names
    // keep the page's spelling and texts keep their inner markup.
    EXPECT_EQ(texts(found.headings), "H1||One <b>bold</b>\nh3||");
    EXPECT_EQ(texts(found.images), "img|i/b.gif|say \"b\"\nimg|c.png|\nIMG|d.png|plain\nimg|e.png|");
    // A link that holds just an image is listed under the image's tag, with the link's address and
    // the image's alt text.
    EXPECT_EQ(texts(found.links), "a|a.html?x=1| text \nimg|b.html|say \"b\"\narea|f.html|");

    QString changed = page;
    // Goes from the last image to the first, because a replacement shifts what follows it and
    // would make later places wrong. The member before supplies what the tag lacks ahead of the
    // value, so an image without alt gains the whole attribute and a bare alt gains its equals
    // sign.
    for (size_t i = found.images.size(); i-- > 0;)
        changed.replace(found.images[i].place, found.images[i].length, found.images[i].before + "\"" + QString::number(i) + '"');
    EXPECT_EQ(changed.section("b.html> ", 1).section("<area", 0, 0),
        "<img src=\"i/b.gif\" alt=\"0\" /> </a><img src=c.png alt=\"1\" /><IMG ALT=\"2\" SRC=d.png><img alt=\"3\" src=e.png>");
}

// Server code and template marks are skipped as units: quotes, brackets and tags within them must
// neither end an attribute nor be taken for headings or links.
TEST(PageAnalysis, LeavesTheServersCodeAlone)
{
    // PHP code ends at its closing mark, but not at one inside a string, a block comment or a
    // heredoc, and an apostrophe in a comment opens no string. Code that is never closed runs to
    // the end of the page. In ASP the apostrophe itself starts a comment. The regular expression
    // in the script case only resembles an opening mark and must not hide the heading after it.
    const struct { const char *what, *page, *texts; } cases[] = {
        {"quotes in quotes", "<a href=\"<?= $row[\"url\"] ?>\">Our <b>tips</b></a>", "Our <b>tips</b>"},
        {"an arrow", "<?php if ($page->d) { echo \"<h1>no</h1>\"; } ?><h1>yes</h1>", "yes"},
        {"an end in a string", "<?php echo '<?xml version=\"1.0\"?>'; echo '<h1>no</h1>' ?><h1>yes</h1>", "yes"},
        {"and no other", "<h1>yes</h1><?php echo '<?xml version=\"1.0\"?>'; echo '<h1>no</h1>';", "yes"},
        {"an apostrophe in a comment", "<?php // don't\n# it's\n/* isn't ?> */ ?><h1>yes</h1><?php // '", "yes"},
        {"a long text", "<?php echo <<<EOT\n<h1>don't</h1> ?>\n  EOT;\n ?><h1>yes</h1>", "yes"},
        {"ASP", "<% If a > b Then ' don't\n %><h1 <%= x %>>yes <%= \"a\" %></h1>", "yes <%= \"a\" %>"},
        {"templates", "{% if a > b %}<h1{{ x(\"y\") }}>yes</h1>{% endif %}", "yes"},
        {"templates' comments", "{# <h1>no</h1> #}{{-- <h1>{{ no }}</h1> --}}{% comment %}<h1>no</h1>{% endcomment %}<style>@media print{#a{top:0}}</style><h1>yes</h1>", "yes"},
        {"XML", "<?xml version=\"1.0\"?><h1>yes</h1>", "yes"},
        {"what only looks so", "<script>f(/<?b/,{{a}, 1)</script><h1>yes</h1><p>}}", "yes"},
        {"longer names", "<a href=x>Our <abbr title=t>SEO</abbr> tips</a><a href=y><article><p>A</article></A >",
            "Our <abbr title=t>SEO</abbr> tips|<article><p>A</article>"},
    };
    for (const auto &c : cases) {
        const PageAnalysis found = AnalysePage(c.page);
        QStringList texts;
        for (const auto *list : {&found.headings, &found.links}) {
            for (const PageDetail &each : *list)
                texts += each.text;
        }
        EXPECT_EQ(texts.join('|'), c.texts) << c.what;
    }
    const QString page = "<img src=\"<?= $a[\"b\"] ?>\" <?php echo $more ?>><img src=a alt='<?= $a['b'] ?>'>";
    const PageAnalysis found = AnalysePage(page);
    ASSERT_EQ(found.images.size(), 2u);
    EXPECT_EQ(found.images[0].address, "<?= $a[\"b\"] ?>");
    // The first image has no alt, so its place is where one can be inserted: behind the PHP code
    // in the tag, directly ahead of the bracket that closes it.
    EXPECT_EQ(found.images[0].place, page.indexOf("><img"));
    EXPECT_EQ(found.images[1].text, "<?= $a['b'] ?>");
}

// A page made from a template, whose one editable part holds the title. The description and the
// body lie outside of it and are locked. Tests below search for its literal pieces, such as the
// title Old and the line end after it, so a change here affects them too.
constexpr char Template[] = "<html><!-- InstanceBegin template=\"/t.dwt\" --><head>"
                            "<!-- InstanceBeginEditable name=\"doctitle\" -->\n"
                            "<title>Old</title>\n<!-- InstanceEndEditable --><meta name=\"description\" content=\"d\">\n</head>"
                            "<body>fixed</body><!-- InstanceEnd --></html>";

// Feeds random heaps of tag fragments to the analysis and to the tag changes. Reported ranges must
// stay within the page, since callers replace text by them.
TEST(PageAnalysis, StaysInsideOfBrokenPages)
{
    const QStringList pieces{"<", ">", "<a href=", "<img src=", " alt", "=", "\"", "'", "/", "</a", "<h1", "</h1>",
        "<meta name=", " content=", "<title", "</title>", "<!--", "-->", "x", " ", "\n", "<script>",
        "<!-- InstanceBegin template=", "<!-- InstanceEnd -->", "\uEF99"};
    // A fixed seed with a plain remainder gives the same pages on each run and platform. The
    // standard's distributions may differ between libraries, which would make a failure hard to
    // repeat.
    std::mt19937 random(7);
    int details = 0;
    for (int round = 0; round < 20000; ++round) {
        QString page;
        for (int i = 0; i < 14; ++i)
            page += pieces[int(random() % size_t(pieces.size()))];
        const PageAnalysis found = AnalysePage(page);
        for (const auto *list : {&found.headings, &found.images, &found.links}) {
            for (const PageDetail &each : *list) {
                ++details;
                // A place of 0 is wrong as well, because the opening of a tag has to come before
                // anything that can be edited in it.
                ASSERT_TRUE(each.place > 0 && each.length >= 0 && each.place + each.length <= page.size()) << page;
                ASSERT_TRUE(page.mid(each.place, each.length).contains(each.text)) << page;
            }
        }
        // The html tag in front gives the change a document to work on; a mere fragment may be
        // refused, and then the assertion would fail for no good reason.
        QString changed = "<html>" + page;
        ASSERT_TRUE(ApplyTagChange(changed, {"Description", "<meta name=\"Description\" content=\"new\">"}, false));
        // The result is ignored because a random page may lock its title. The call only has to
        // return.
        ApplyTagChange(changed, {"Title", ""}, true);
    }
    // Shows that the random pages did produce headings, images and links, so the checks in the
    // loop were reached.
    EXPECT_GT(details, 1000);
}

TEST(PageAnalysis, KnowsLockedRegions)
{
    const QString page = Template;
    const TemplateRegions regions = FindTemplateRegions(page);
    // Looks up the text's first occurrence and asks about its whole length. The text must occur in
    // the page, as indexOf() would otherwise pass on -1.
    const auto locked = [&](const QString &text) { return InLockedRegion(int(page.indexOf(text)), regions, int(text.size())); };
    EXPECT_FALSE(locked("<title>Old</title>"));
    EXPECT_TRUE(locked("<meta"));
    // A range that starts in the editable part but reaches into the mark that ends it counts as
    // locked.
    EXPECT_TRUE(locked("</title>\n<!-- Inst"));
    // What stands ahead of the mark that begins the template isn't locked.
    EXPECT_FALSE(locked("<html"));
    EXPECT_FALSE(InLockedRegion(int(page.indexOf("\n<!-- InstanceEndE") + 1), regions)); // a cursor at the part's end
    EXPECT_TRUE(InLockedRegion(int(page.indexOf("fixed")), regions));
    // Editable marks alone, without the one that begins a template, make no regions.
    EXPECT_TRUE(FindTemplateRegions("<!-- InstanceBeginEditable name=\"a\" -->a<!-- InstanceEndEditable -->").empty());
}

// Names match in either case but only in full, so description-short isn't the description. Of two
// descriptions the first counts, and a tag in a comment doesn't.
TEST(MetaTags, AreReadAsThePageMeansThem)
{
    const PageMeta meta = MetaOfText("<title>A &amp; B&apos;s &#1046;</title><!-- <meta name=author content=no> -->"
        "<META NAME='Keywords' CONTENT=a,b><meta content=\"x > y\" name=\"description\"><meta name=description content=second>"
        "<meta name=description-short content=s><meta http-equiv=Refresh content='5;url=next.htm'><meta charset=utf-8>");
    // A charset attribute alone is reported in the long form of the Content-Type header.
    EXPECT_EQ(meta.values[ContentType], "text/html; charset=utf-8");
    EXPECT_EQ(meta.values[Title], "A & B's Ж");
    EXPECT_EQ(meta.values[Description], "x > y");
    EXPECT_EQ(meta.values[Keywords], "a,b");
    EXPECT_EQ(meta.values[Refresh], "5;url=next.htm");
    EXPECT_EQ(meta.values[Author], "");
    EXPECT_TRUE(MetaOfText(Template).locked[Description]);
    EXPECT_FALSE(MetaOfText(Template).locked[Title]);
}

// Each case applies one change to a page and compares the whole text, so that damage outside the
// tag is noticed too. An empty tag means removal.
TEST(MetaTags, ChangeInPlace)
{
    const char name[] = "Description", tag[] = "<meta name=\"Description\" content=\"new\">";
    // A new meta tag goes behind the last one in the head, or else to the head's start, where a
    // new title goes in any case. It takes over the line ends, the indent and the closing slash in
    // use. Meta tags in the body, in noscript or between server conditions don't count as that
    // last one. Doubles are removed, but not when code chooses between them: then just the first
    // is changed, since the other belongs to another branch.
    const struct { const char *what, *name, *tag, *page, *expected; } cases[] = {
        {"replaced", name, tag, "<head>\n  <meta name='description' content='a > b'>\n</head>",
            "<head>\n  <meta name=\"Description\" content=\"new\">\n</head>"},
        {"closed as before", name, tag, "<meta name=description content=a />", "<meta name=\"Description\" content=\"new\"/>"},
        {"its other attributes stay", name, tag, "<meta name=description property='og:description' lang content='a' />",
            "<meta property=\"og:description\" lang name=\"Description\" content=\"new\"/>"},
        {"a title's as well", "Title", "<title>n</title>", "<title data-x=\"<?= $x['a'] ?>\">o</title>", "<title data-x=\"<?= $x['a'] ?>\">n</title>"},
        {"others with a longer name stay", name, tag, "<meta name=description-short content=a><meta name=description content=b>",
            "<meta name=description-short content=a><meta name=\"Description\" content=\"new\">"},
        {"doubles go", name, tag, "<meta name=description content=a>\r\n\t<meta name=description content=b>\r\n<p>",
            "<meta name=\"Description\" content=\"new\">\r\n<p>"},
        {"behind the last one", name, tag, "<head>\n  <meta charset=utf-8>\n  <title>t</title>\n</head>",
            "<head>\n  <meta charset=utf-8>\n  <meta name=\"Description\" content=\"new\">\n  <title>t</title>\n</head>"},
        {"in the head", name, tag, "<head>\r\n <title>t</title><br/>",
            "<head>\r\n <meta name=\"Description\" content=\"new\"/>\r\n <title>t</title><br/>"},
        {"in one line", name, tag, "<head><title>t</title></head>",
            "<head><meta name=\"Description\" content=\"new\"><title>t</title></head>"},
        {"no head", name, tag, "<html>\n<body>",
            "<html>\n<head>\n<meta name=\"Description\" content=\"new\">\n</head>\n\n<body>"},
        {"no html", name, tag, "<!doctype html>\n<p>x",
            "<!doctype html>\n<html>\n<head>\n<meta name=\"Description\" content=\"new\">\n</head>\n<body>\n<p>x</body></html>"},
        {"no html, and a comment before its type", name, tag, "<!-- Home -->\n<!doctype html>\n<p>x",
            "<!-- Home -->\n<!doctype html>\n<html>\n<head>\n<meta name=\"Description\" content=\"new\">\n</head>\n<body>\n<p>x</body></html>"},
        {"not into the body", name, tag, "<head><title>t</title></head><body><meta charset=\"utf-8\"><b>pasted</b>",
            "<head><meta name=\"Description\" content=\"new\"><title>t</title></head><body><meta charset=\"utf-8\"><b>pasted</b>"},
        {"removed with its line", name, "", "<head>\n  <meta name=description content=a>\n  <title>t</title>",
            "<head>\n  <title>t</title>"},
        {"nothing to remove", name, "", "<p>", "<p>"},
        {"title", "Title", "<title>n</title>", "<head><TITLE>o\n</TITLE >\n<svg><title>s</title>",
            "<head><title>n</title>\n<svg><title>s</title>"},
        {"no title", "Title", "<title>n</title>", "<head>\n<meta charset=x></head>",
            "<head>\n<title>n</title>\n<meta charset=x></head>"},
        {"a charset alone", "Content-Type", "<meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\">",
            "<meta charset='koi8-r'/>", "<meta http-equiv=\"Content-Type\" content=\"text/html; charset=utf-8\"/>"},
        {"not into code", name, tag, "<head><?php if ($p->d) { echo \"<meta name='keywords' content='$p->d'>\"; } ?></head>",
            "<head><meta name=\"Description\" content=\"new\"><?php if ($p->d) { echo \"<meta name='keywords' content='$p->d'>\"; } ?></head>"},
        {"not where code decides", name, tag, "<head>\n<meta charset=\"<?= $set ?>\">\n<? if ($found) { ?><meta name=robots content=none><? } ?>",
            "<head>\n<meta charset=\"<?= $set ?>\">\n<meta name=\"Description\" content=\"new\">\n<? if ($found) { ?><meta name=robots content=none><? } ?>"},
        {"one of two that code chooses from", name, tag, "<% If a Then %><meta name=description content=a><% Else %><meta name=description content=b><% End If %>",
            "<% If a Then %><meta name=\"Description\" content=\"new\"><% Else %><meta name=description content=b><% End If %>"},
        {"with code in it", name, tag, "<meta name=description content=\"<?php echo $row[\"desc\"]; ?>\">",
            "<meta name=\"Description\" content=\"new\">"},
        {"not into <noscript>", name, tag, "<head><title>t</title><noscript><meta http-equiv=refresh content=0></noscript>",
            "<head><meta name=\"Description\" content=\"new\"><title>t</title><noscript><meta http-equiv=refresh content=0></noscript>"},
        {"not a drawing's title", "Title", "<title>n</title>", "<head></head><svg><title>logo</title></svg>",
            "<head><title>n</title></head><svg><title>logo</title></svg>"},
        {"not the title for others", "Title", "", "<meta name=\"title\" content=\"a\"><title>b</title>", "<meta name=\"title\" content=\"a\">"},
        {"the second title with the first", "Title", "", "<head><title>a</title>\n<meta name=x content=y>\n<title>b</title>", "<head>\n<meta name=x content=y>\n"},
        {"a tag in a comment isn't one", name, "", "<!-- <meta name=description content=a> -->",
            "<!-- <meta name=description content=a> -->"},
    };
    for (const auto &c : cases) {
        QString text = c.page;
        // True is expected even when there is nothing to remove: the page is then already as
        // wanted.
        EXPECT_TRUE(ApplyTagChange(text, {c.name, c.tag}, false)) << c.what;
        EXPECT_EQ(text, c.expected) << c.what;
    }
}

// With true as the last argument locked regions are respected: the new tag goes behind the title
// within the editable part, not behind the description, which is the last meta tag but locked.
TEST(MetaTags, ComeIntoThePartOfATemplateThatIsThePages)
{
    const QString tag = "<meta name=\"Author\" content=\"A\">";
    QString text = Template;
    EXPECT_TRUE(ApplyTagChange(text, {"Author", tag}, true));
    EXPECT_EQ(text, QString(Template).replace("</title>\n", "</title>\n" + tag + "\n"));
    text = "<!-- InstanceBegin template=\"/t.dwt\" --><head><title>t</title></head><!-- InstanceEnd -->";
    // This template has no editable part, so there is no place for the tag and the change is
    // refused.
    EXPECT_FALSE(ApplyTagChange(text, {"Author", tag}, true));
}

// These pages are fragments, or get their head from an include, a layout or front matter. Wrapping
// them in html and head tags would give the finished page a second head or push front matter from
// the top, so the change must fail and leave the text alone.
TEST(MetaTags, AreNotPutAroundWhatIsIncluded)
{
    for (const QString page : {"<?php include \"header.php\"; ?><p>x", "<!--#include virtual=\"/head.html\"--><p>x", "{% extends \"a\" %}<p>x",
             "---\ntitle: Tea\n---\n<p>x", "+++\r\n+++\r\n<p>x", "@extends('app')\n@section('main')\n<p>x",
             "<!-- wp:template-part {\"slug\":\"header\"} /-->\n<p>x", "<ul><li><a href=/>Home</a></ul>", "google-site-verification: google12ab.html"}) {
        QString text = page;
        EXPECT_FALSE(ApplyTagChange(text, {"Title", "<title>n</title>"}, false));
        EXPECT_EQ(text, page);
    }
    // Entities are decoded in the title's own text but not within PHP code, where the same
    // characters are part of the program.
    EXPECT_EQ(MetaOfText("<title>A &amp; <?php echo \"&amp;\" ?></title>").values[Title], "A & <?php echo \"&amp;\" ?>");
    EXPECT_EQ(MetaOfText("<title>A &lt;?php tag</title>").values[Title], "A &lt;?php tag") << "it would become code when the title is edited";
}

// One call covers several files, and trouble with one file or tag must not keep the others from
// being saved.
TEST_F(PageFiles, GetTheirMetaTagsSaved)
{
    platform::writeFile(m_file, Template);
    const QString other = m_folder.filePath("other.html"), unknown = m_folder.filePath("unknown.html");
    platform::writeFile(other, "<meta charset=windows-1251><title>\xC6</title>");
    platform::writeFile(unknown, "<meta charset=klingon><title>k</title>");
    const std::vector<TagChange> changes{{"Title", "<title>Ё中</title>"}, {"Description", ""}};
    int asked = 0;
    // The comma operator counts the question and then answers false, so the page with the unknown
    // set must stay unchanged.
    const auto failures = SaveMeta({m_folder.filePath("missing.html"), m_file, other, m_folder.path(), unknown}, changes,
        {.keepsLocked = [] { return true; }, .correctCharset = [&](const QString &) { return ++asked, false; }});
    // An assertion rather than an expectation, since the lines below index into the list. The
    // template's locked description comes first although the missing page stands ahead of it in
    // the call.
    ASSERT_EQ(failures.size(), 3u);
    EXPECT_EQ(failures[0].fileName + failures[0].tag, m_file + "Description");
    EXPECT_EQ(failures[0].reason, MetaFailure::Locked);
    EXPECT_EQ(failures[2].reason, MetaFailure::NotWritten);
    // The title is saved although the description of the same page was refused. The page is plain
    // ASCII and declares nothing, so both characters become references.
    EXPECT_EQ(saved(), QByteArray(Template).replace("Old", "&#1025;&#20013;"));
    // windows-1251 has Ё, as A8, but not 中, so only the second needs a reference.
    EXPECT_EQ(platform::readFile(other), "<meta charset=windows-1251><title>\xA8&#20013;</title>");
    EXPECT_EQ(platform::readFile(unknown), "<meta charset=klingon><title>k</title>");
    EXPECT_EQ(asked, 1);
    EXPECT_EQ(AnalyzePageMeta(m_file).values[Title], "Ё中");
}

TEST_F(PageFiles, AreGivenUpWhileTheirShareIsAway)
{
    // A named object, so that it lives until the end of the test and not just for one statement.
    const SilentShare share;
    // Mounting needs rights that a normal test run lacks, so the test is then skipped instead of
    // failing.
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    const auto failures = SaveMeta({"/mnt/a.html", "/mnt/b.html"}, {{"Title", "<title>x</title>"}}, {});
    ASSERT_EQ(failures.size(), 2u);
    EXPECT_EQ(failures[0].reason, MetaFailure::NotWritten);
    // Saving a single page throws, whereas SaveMeta turns the same trouble into an entry for each
    // file.
    EXPECT_THROW(SavePage("/mnt/a.html", "x"), Exception);
}

// An exception from the work has to reach the caller of ForEachPage, whether it arises in the
// calling thread or in another one.
TEST(PageThreads, HandOnWhatGoesWrong)
{
    for (const bool inOwn : {true, false}) {
        const auto own = std::this_thread::get_id();
        std::atomic<bool> thrown = false;
        const auto work = [&](int) {
            // Only a thread of the wanted kind gets as far as exchange(), and only the first of
            // those finds false there, so one exception is thrown per round.
            if ((std::this_thread::get_id() == own) == inOwn && !thrown.exchange(true))
                throw std::bad_alloc();
            // The others wait until it has been thrown; otherwise they could finish all eight
            // pages before a thread of the wanted kind got one. This relies on ForEachPage using
            // both the calling thread and at least one more, or the loop would not end.
            while (!thrown)
                std::this_thread::yield();
            return true;
        };
        EXPECT_THROW(ForEachPage(8, work), std::bad_alloc);
    }
}

} // namespace
