#pragma once
#include <QString>

namespace JXSEPars {

// Where the rank of a page or domain is asked for; empty while the knowledge base has no rules for it.
QString getPageRankUrl(const QString &address);

} // namespace JXSEPars
