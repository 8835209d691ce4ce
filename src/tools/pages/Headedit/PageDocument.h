#pragma once
// A page's file as text and back, and what stands in the text. Places are those in the text, from 0. Any thread.
#include "platform/objects/Exception.h"
#include <QString>
#include <functional>
#include <vector>

namespace Headedit {

struct PageText
{
    QString text;
    bool guessedCharset = false; // the page declares one that nobody knows; saving it declares the right one
};
void RequireFolder(const QString &fileName); // throws when its share is away: to touch the file would hold the thread
PageText LoadPage(const QString &fileName);  // throws when it can't be read
// Writes in the page's own character set, or the one that the text declares now. The file is either old or new, and what the text has in
// common with it keeps its bytes.
void SavePage(const QString &fileName, const QString &text);
// The same with the text as it is now in the file; nothing is written when `edit` says false or changes nothing.
void EditPage(const QString &fileName, const std::function<bool(PageText &page)> &edit, bool correctsCharset = true);
// Calls `work` for each on several threads, since disks take their time; false ends it. Throws what one of them threw.
void ForEachPage(int count, const std::function<bool(int page)> &work);
bool MayExist(const QString &fileName); // also when its share is away
// For the user, in the `catch` where a page can't be read or written and work goes on with others.
void LogPageError(int project, const QString &fileName);

struct TemplateRegion
{
    int from, to;
    bool locked;
};
using TemplateRegions = std::vector<TemplateRegion>; // the template, then its editable parts; none without a template
TemplateRegions FindTemplateRegions(const QString &text);
bool InLockedRegion(int place, const TemplateRegions &regions, int length = 0); // true when any of it is locked
// The Dreamweaver mode of a change of many pages: asked at each that has a template.
using KeepsLocked = std::function<bool()>;

struct PageDetail // a heading, image or link
{
    enum Kind { Heading, Image, TextLink, ImageLink, Area } kind;
    QString tag;         // as the page writes it: "h1"
    QString address;     // of the image or link
    QString text;        // that can be edited: of the heading or link, or the ALT text
    int place, length;   // of that text, an ALT text with its quotes
    QString before;      // comes in front of a new text: " alt=" when there is no ALT text yet
    bool locked = false; // in a locked region
};
struct PageAnalysis
{
    std::vector<PageDetail> headings, images, links;
    TemplateRegions regions;
};
PageAnalysis AnalysePage(const QString &text);

} // namespace Headedit
