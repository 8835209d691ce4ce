#pragma once
#include "zqSitemaps/uSitemapsDatamodule.h"

namespace zqBase {
class TBaseThread;
}

namespace zqSitemaps {

struct TDoubts // pages that a sitemap had better not name
{
    QStringList gone{};    // or moved; with the answer
    QStringList missing{}; // could not be read; with the reason
    QStringList closed{};  // to search engines
};

// Asks the site for its pages: dates (where the server's are wanted), titles and descriptions. What it doesn't give stays.
// The jobs run in that group of the shared queue; when the thread is stopped, so are they.
TDoubts ReadPages(std::vector<TPage> &pages, const QString &siteUrl, qintptr jobGroup, zqBase::TBaseThread &thread);

} // namespace zqSitemaps
