#pragma once
// Whether a search result belongs to a site: by host and folder, whatever the scheme, with or without "www.".
#include "zqScanUtils/UrlParse.h"

namespace zqScanUtils {

// Results are parsed with uoResult.
class TSiteTest
{
public:
    TSiteTest(const QStringList &addresses, bool subdomains); // its address, then its mirrors
    const TUrlParse &Address() const { return m_patterns.first(); }

    bool Owns(TUrlParse url) const;
    bool SharesHost(const TUrlParse &url) const; // a site may be one folder of a host
    // For a result of which only the host is known: throws when it may or may not be the site's.
    void ExpectClear(const TUrlParse &host) const;

private:
    QList<TUrlParse> m_patterns;
    TUrlEntryFlag m_reach;
};

} // namespace zqScanUtils
