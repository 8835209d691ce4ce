// The HTML parser and libxml2's on the same pages of 8 to 30 KB, in bytes of UTF-8 a second. Both build a whole tree; the second
// pair also reads the address and text of every link. Before them: finding out a page's encoding and converting it.
#include "JXHtmlLib/JXWideHTMLParser.h"
#include "zqUTF/EncodingHTML.h"
#include <benchmark/benchmark.h>
#include <libxml/HTMLparser.h>
#include <random>

// Makes up 200 pages from numbered seeds and times each contender on all of them. The pages are
// built once and shared, so the contenders read the same bytes. Each benchmark hands measure a
// function for one page, and measure does the looping and the counting of bytes. Whatever that
// function does, freeing a tree included, is part of the measured time.
static QByteArray page(unsigned seed)
{
    std::mt19937 random(seed);
    // A plain remainder gives 0 to count - 1. It is slightly uneven, which doesn't matter for test
    // text.
    const auto upTo = [&](int count) { return int(random() % unsigned(count)); };
    // Mixes plain ASCII with characters of several bytes and a reference, so that decoding has
    // more than the simplest case to deal with.
    static const char *const words[] = {
        "search", "the", "garden", "of", "marketing", "a", "position", "in", "Gr\u00FC\u00DFe", "and", "travel", "for",
        "\xE2\x80\x9Cquoted\xE2\x80\x9D", "&amp;", "2026", "to", "hotel", "with",
    };
    const auto text = [&](int count) {
        QByteArray result;
        for (int i = 0; i < count; ++i)
            result.append(words[upTo(std::size(words))]).append(' ');
        return result;
    };
    const auto number = [&](int count) { return QByteArray::number(upTo(count)); };
    QByteArray html = "<!DOCTYPE html>\n<html lang=\"en\">\n<head>\n  <meta charset=\"utf-8\">\n  <title>" + text(6)
        + "</title>\n"
        "  <meta name=\"description\" content=\"" + text(20) + "\">\n  <link rel=\"stylesheet\" href=\"/css/main.css?v=12\">\n"
        "  <style>.nav > li { color: #333; } /* menu */</style>\n"
        "  <script>window.data = window.data || []; function track(){ data.push(arguments); } track('js', new Date());</script>\n"
        "</head>\n<body class=\"home page\">\n<!-- navigation -->\n<ul class=\"nav\" id=\"menu\">\n";
    for (int i = 0; i < 20; ++i)
        html += "  <li class=\"item\"><a href=\"/section/" + number(1000) + ".html\">" + text(2) + "</a></li>\n";
    html += "</ul>\n";
    // Aims at 8,000 to 29,999 bytes. The loop adds whole articles until that is reached, so a page
    // ends up a little longer.
    const int size = 8'000 + upTo(22'000);
    while (html.size() < size) {
        html += "<div class=\"article teaser\" data-id=\"" + number(100'000) + "\">\n  <h2>" + text(5) + "</h2>\n";
        html += "  <p>" + text(30) + "<a href=\"http://www.example.test/path/" + number(100'000) + "?a=1&amp;b=2\" title=\"";
        html += text(3) + "\">" + text(3);
        html += "</a> " + text(20) + "<br>\n  <strong>" + text(2) + "</strong></p>\n  <img src=\"/images/" + number(1000);
        html += ".jpg\" width=\"320\" height=\"200\" alt=\"" + text(3) + "\" />\n</div>\n";
    }
    return html + "</body>\n</html>\n";
}

static const std::vector<QByteArray> &pages()
{
    // Built on the first call and kept until the program ends.
    static const auto all = [] {
        std::vector<QByteArray> made;
        for (unsigned i = 0; i < 200; ++i)
            made.push_back(page(i));
        return made;
    }();
    return all;
}

template<class Parse>
static void measure(benchmark::State &state, Parse parse)
{
    qint64 bytes = 0;
    // This first use of pages() also builds them, before the timed loop begins.
    for (const QByteArray &page : pages())
        bytes += page.size();
    // One iteration is a pass over all pages, not a single page.
    for (auto _ : state) {
        for (const QByteArray &page : pages())
            parse(page);
    }
    // The size of one pass times the number of passes: pages of 19,000 bytes on average would make
    // 3.8 MB an iteration.
    state.SetBytesProcessed(int64_t(state.iterations()) * bytes);
}

static void suiteTree(benchmark::State &state)
{
    JXHtmlLib::TjxWideHTMLParser parser;
    measure(state, [&](const QByteArray &page) {
        // Converting to UTF-16 is timed on purpose as part of the work, since libxml2 starts from
        // the bytes too. Each Parse ends the life of the previous page's nodes.
        parser.Parse(QString::fromUtf8(page));
        // Keeps the compiler from dropping work whose result nobody uses.
        benchmark::DoNotOptimize(parser.Root.FirstChild());
    });
}

static htmlDocPtr libxmlDocument(const QByteArray &page)
{
    // Naming the encoding spares libxml2 from finding it out. The options make it carry on after
    // errors, keep silent and stay off the network. The caller owns the document and must free it
    // with xmlFreeDoc.
    return htmlReadMemory(page.data(), int(page.size()), nullptr, "UTF-8",
                          HTML_PARSE_RECOVER | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_NONET | HTML_PARSE_COMPACT);
}

static void libxmlTree(benchmark::State &state)
{
    measure(state, [](const QByteArray &page) { xmlFreeDoc(libxmlDocument(page)); });
}

static void suiteLinks(benchmark::State &state)
{
    JXHtmlLib::TjxWideHTMLParser parser;
    measure(state, [&](const QByteArray &page) {
        parser.Parse(QString::fromUtf8(page));
        for (const auto *link : parser.Root.GetTags(u"a")) {
            // Copies the address into a string of its own, as xmlGetProp does on the other side.
            benchmark::DoNotOptimize(link->GetParam(u"href").toString());
            benchmark::DoNotOptimize(link->GetPCData());
        }
    });
}

static void readLinks(xmlNodePtr node)
{
    // Loops over siblings and recurses only into children, so the stack grows with the depth of
    // the page and not with its length.
    for (; node; node = node->next) {
        if (node->type == XML_ELEMENT_NODE && xmlStrEqual(node->name, BAD_CAST "a")) {
            // Both calls return copies that belong to the caller, hence the xmlFree around them.
            xmlFree(xmlGetProp(node, BAD_CAST "href"));
            xmlFree(xmlNodeGetContent(node));
        }
        readLinks(node->children);
    }
}

static void libxmlLinks(benchmark::State &state)
{
    measure(state, [](const QByteArray &page) {
        const htmlDocPtr document = libxmlDocument(page);
        readLinks(xmlDocGetRootElement(document));
        // The nodes belong to the document, so it can go only after the links are read.
        xmlFreeDoc(document);
    });
}

static void suiteDecoding(benchmark::State &state)
{
    zqUTF::THtmlEncoding encoding(1252);
    // Counted in the same input bytes as the others, so the figures compare directly.
    measure(state, [&](const QByteArray &page) { encoding.HtmlPageToUnicode(page); });
}

BENCHMARK(suiteDecoding);
BENCHMARK(suiteTree);
BENCHMARK(libxmlTree);
BENCHMARK(suiteLinks);
BENCHMARK(libxmlLinks);
BENCHMARK_MAIN();
