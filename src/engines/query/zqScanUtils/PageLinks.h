#pragma once
// The links with which a web page leads to other pages, and what they say.
#include "zqScanUtils/UrlApi.h"

namespace zqScanUtils {

struct TPageLink
{
    QString Url; // whole
    TUrlLinkKind Kind = lkText;
    QString Text{}; // of a picture, map, object or frame what describes it
    bool operator==(const TPageLink &) const = default;
};

// The links in the order of the page, those with a web address that is wanted.
QList<TPageLink> FindPageLinks(const QString &html, const QString &pageUrl, const std::function<bool(const QString &url)> &isWanted);

} // namespace zqScanUtils
