#pragma once
#include "zqSitemaps/uSitemapsDatamodule.h"

namespace zqBase {
class TBaseThread;
}

namespace zqSitemaps {

// Asks the site for its pages: dates (where the server's are wanted), titles and descriptions. What it doesn't give stays; the
// pages that could not be read come back, with the reason. The jobs run in that group of the shared queue; when the thread is stopped,
// so are they.
QStringList ReadPages(std::vector<TPage> &pages, const QString &siteUrl, qintptr jobGroup, zqBase::TBaseThread &thread);

} // namespace zqSitemaps
