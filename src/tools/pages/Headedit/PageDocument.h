#pragma once
// A page's file as text and back, and what stands in the text. Places are those in the text, from 0. Any thread.
#include <QString>
#include <vector>

namespace Headedit {

struct PageText
{
    QString text;
    bool guessedCharset = false; // the page declares none that is known
};
PageText LoadPage(const QString &fileName); // throws when it can't be read
// In the page's own character set; the file is either old or new.
void SavePage(const QString &fileName, const QString &text);

struct TemplateRegion
{
    int from, to;
    bool locked;
};
using TemplateRegions = std::vector<TemplateRegion>;
TemplateRegions FindTemplateRegions(const QString &text);
bool InLockedRegion(int place, const TemplateRegions &regions);

struct PageDetail // a heading, image or link
{
    enum Kind { Heading, Image, TextLink, ImageLink, Area } kind;
    QString tag;         // "H1"
    QString address;     // of the image or link
    QString text;        // that can be edited: of the heading or link, or the ALT text
    int place, length;   // of that text, an ALT text with its quotes; length -1: there is no alt attribute, it belongs here
    bool locked = false; // in a locked region
};
struct PageAnalysis
{
    std::vector<PageDetail> headings, images, links;
    TemplateRegions regions;
};
PageAnalysis AnalysePage(const QString &text);

} // namespace Headedit
