#pragma once
#include <QStringList>
#include <functional>
#include <stop_token>

namespace JXSEHttpPageScan {

struct TMetaKeyword
{
    QString Text;
    int Pages = 0; // that name it
};

// Reads each page once, and with `followLinks` the pages of its site that it links to; adds the keywords of their META tags.
// `progress` is called before each page, `unread` gets those of the addresses that couldn't be read, and why, and
// how many of the pages behind the links; `lacksMuch` tells whether these are more than a few, or nothing was found where an error text may stand
// in a site's place. The number of keywords found; -1 when no page could be read.
int DoMetaKeywordScan(const QStringList &addresses, bool followLinks, QList<TMetaKeyword> &keywords,
                      const std::function<void(const QString &address)> &progress, std::stop_token stop, QStringList *unread = nullptr, bool *lacksMuch = nullptr);

} // namespace JXSEHttpPageScan
