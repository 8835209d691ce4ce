#pragma once
// The title and the meta tags in the files of pages. Any thread.
#include "Headedit/MetaEditor.h"
#include <array>
#include <functional>

namespace Headedit {

struct PageMeta
{
    std::array<QString, MetaTagCount> values; // as they stand in the page
    std::array<bool, MetaTagCount> locked{};  // lies in a locked template region
};
PageMeta AnalysePageMeta(const QString &text);
PageMeta AnalyzePageMeta(const QString &fileName); // read once until the file changes; throws when it can't be read

struct MetaFailure
{
    QString fileName, tag;
};
// Makes all changes in all pages; what fails for a page as a whole is logged. `progress` gets the page's index; false ends it there.
std::vector<MetaFailure> SaveMeta(const QStringList &fileNames, const std::vector<TagChange> &changes, bool keepLocked,
    const std::function<bool(int page)> &progress);

} // namespace Headedit
