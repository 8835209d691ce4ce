#pragma once
// The title and the meta tags in the files of pages. Any thread.
#include "Headedit/PageDocument.h"
#include <QStringList>
#include <array>
#include <functional>

namespace Headedit {

enum MetaTag {
    Title, Description, Keywords, Robots, Author, Email, Copyright, ContentType, RevisitAfter, Pragma, Distribution, Rating,
    Language, Refresh, Generator, Expires, MetaTagCount
};
const std::array<QString, MetaTagCount> &MetaTagNames(); // as they are written into pages: "Revisit-After"

struct PageMeta
{
    std::array<QString, MetaTagCount> values; // with characters in place of references
    std::array<bool, MetaTagCount> locked{};  // lies in a locked template region
};
PageMeta MetaOfText(const QString &text);
PageMeta AnalyzePageMeta(const QString &fileName); // read once until the file changes; throws when it can't be read

struct TagChange
{
    QString name; // "Revisit-After"
    QString tag;  // the new one, all of it; empty: it goes
};
// False when a locked region is in the way, or a page without a head is put together on the server: then nothing of it is done.
bool ApplyTagChange(QString &text, const TagChange &change, bool keepLocked);

struct MetaFailure
{
    QString fileName, tag;
    enum Reason { Locked, NoHead /* of its own */, NotWritten /* the log tells why */ } reason;
};
struct SaveMetaOptions
{
    int project = 0;         // for the log, which tells what couldn't be read or written
    KeepsLocked keepsLocked{}; // none: no
    std::function<bool(int page)> progress{}; // false ends it; pages are counted as they begin
    std::function<bool(const QString &fileName)> correctCharset{}; // it declares an unknown one; false ends it there as well
};
// Makes all changes in all pages, each named once; tells those that the pages didn't let happen.
std::vector<MetaFailure> SaveMeta(
    const QStringList &fileNames, const std::vector<TagChange> &changes, const SaveMetaOptions &options);

} // namespace Headedit
