#pragma once
// Sitemap files out of a project's pages.
#include "zqSitemaps/uSitemapsDatamodule.h"

namespace zqSitemaps {

// Writes the types that the settings choose into their folder and keeps a copy of each file. What was written before an error
// stays. Without leave to replace files that aren't as they were generated last, it gives their names, if any, and changes nothing.
// Any thread.
[[nodiscard]] QStringList GenerateSitemaps(TSitemapDat &data, int site, const QString &siteUrl, bool replacesOthers);

QString HomePageAmong(const std::vector<TPage> &pages, const QString &projectUrl); // where the site has moved to, as from http to https
bool IsAsGenerated(const TSitemapDat &data, const TSitemap &file, const QString &folder);
void SaveToFile(const QString &fileName, const QByteArray &content); // compressed when it is called ….gz
QByteArray Time_ISO_8601(const QDateTime &time);

} // namespace zqSitemaps
