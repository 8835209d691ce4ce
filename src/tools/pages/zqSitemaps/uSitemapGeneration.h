#pragma once
// Sitemap files out of a project's pages.
#include "zqSitemaps/uSitemapsDatamodule.h"

namespace zqSitemaps {

// Writes the types that the settings choose into their folder and keeps a copy of each file. What was written before an error
// stays. Any thread.
void GenerateSitemaps(TSitemapDat &data, int site, const QString &siteUrl);

void SaveToFile(const QString &fileName, const QByteArray &content); // compressed when it is called ….gz
QByteArray Time_ISO_8601(const QDateTime &time);

} // namespace zqSitemaps
