// The XML layer beside libxml2 called directly, on a document of 50 MB.
#include "zqxml/Xml.h"
#include <benchmark/benchmark.h>
#include <libxml/parser.h>

using namespace zqxml;

namespace {

// Built on the first call and kept until the program ends, so the benchmarks all work on the same
// bytes.
const QByteArray &text()
{
    static const QByteArray text = [] {
        QByteArray text = "<data><rows ref_id=\"links\">\n";
        // The size is checked before a row is added, so the text passes 50,000,000 bytes by one
        // row at most, plus the closing tags.
        for (int i = 0; text.size() < 50'000'000; ++i) {
            const QByteArray number = QByteArray::number(i);
            text += "  <row><object ref_id=\"url\" t=\"c\" value=\"http://site.test/page" + number + ".html\"/><object ref_id=\"rank\" t=\"n\" value=\""
                + number + "\"/>Link text &amp; more</row>\n";
        }
        return text + "</rows></data>";
    }();
    return text;
}

void parseDirectly(benchmark::State &state)
{
    // The tree belongs to the caller, so each pass frees it and the time covers both building and
    // freeing.
    for (auto _ : state)
        xmlFreeDoc(xmlReadMemory(text().constData(), int(text().size()), nullptr, nullptr, XML_PARSE_NOBLANKS | XML_PARSE_NOENT));
}

void parse(benchmark::State &state)
{
    // The returned document is a temporary that goes at the end of the statement, so its
    // destruction is timed here too.
    for (auto _ : state)
        TXmlDocument::CreateFromDoc(text());
}

void saveDirectly(benchmark::State &state)
{
    // Parsed once ahead of the loop, which keeps parsing out of the measured time.
    xmlDocPtr document = xmlReadMemory(text().constData(), int(text().size()), nullptr, nullptr, XML_PARSE_NOBLANKS | XML_PARSE_NOENT);
    for (auto _ : state) {
        xmlChar *memory;
        int size;
        // libxml2 allocates a new buffer on each call; without the xmlFree below, every pass would
        // leak a whole document.
        xmlDocDumpMemoryEnc(document, &memory, &size, "UTF-8");
        xmlFree(memory);
    }
    xmlFreeDoc(document);
}

void save(benchmark::State &state)
{
    const TXmlDocument document = TXmlDocument::CreateFromDoc(text());
    for (auto _ : state)
        document.SaveToDoc();
}

void readDirectly(benchmark::State &state)
{
    xmlDocPtr document = xmlReadMemory(text().constData(), int(text().size()), nullptr, nullptr, XML_PARSE_NOBLANKS | XML_PARSE_NOENT);
    for (auto _ : state) {
        qsizetype length = 0;
        // From data to rows to the first row; blank nodes between rows were dropped by
        // XML_PARSE_NOBLANKS.
        for (xmlNodePtr row = xmlDocGetRootElement(document)->children->children; row; row = row->next)
            for (xmlNodePtr object = row->children; object; object = object->next) {
                // xmlStrcmp gives 0 for equal names, so this skips whatever is not an object
                // element, such as the text that ends each row.
                if (object->type != XML_ELEMENT_NODE || xmlStrcmp(object->name, BAD_CAST "object"))
                    continue;
                // xmlGetProp returns a copy, which has to be freed after it is converted.
                xmlChar *value = xmlGetProp(object, BAD_CAST "value");
                length += QString::fromUtf8(reinterpret_cast<char *>(value)).size();
                xmlFree(value);
            }
        // Makes the sum count as used, so the compiler cannot drop the walk.
        benchmark::DoNotOptimize(length);
    }
    xmlFreeDoc(document);
}

void read(benchmark::State &state)
{
    const TXmlDocument document = TXmlDocument::CreateFromDoc(text());
    for (auto _ : state) {
        qsizetype length = 0;
        for (TXmlNode row : document.GetRootNode().GetChildren().Elements("row"))
            for (TXmlNode object : row.Elements("object"))
                length += object.GetAttrValue("value").size();
        benchmark::DoNotOptimize(length);
    }
}

BENCHMARK(parseDirectly)->Unit(benchmark::kMillisecond);
BENCHMARK(parse)->Unit(benchmark::kMillisecond);
BENCHMARK(saveDirectly)->Unit(benchmark::kMillisecond);
BENCHMARK(save)->Unit(benchmark::kMillisecond);
BENCHMARK(readDirectly)->Unit(benchmark::kMillisecond);
BENCHMARK(read)->Unit(benchmark::kMillisecond);

} // namespace

// Stands outside the unnamed namespace because it defines main.
BENCHMARK_MAIN();
