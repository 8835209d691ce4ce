/*
 * Fetches the home pages of domains by trying up to four forms of the address, one round for each
 * form. A round asks only for the domains that the one before left unreached, and a page goes to
 * the caller's callback once its domain is settled.
 */
#include "Allycore/HomePages.h"

using namespace zqScanUtils;

namespace Allycore {

void FetchHomePages(const QStringList &domains, std::stop_token stop, const TReadPage &read)
{
    constexpr int FirstConnectionFailure = 1000, TimedOut = 10060;
    const TFetchSettings settings = UserFetchSettings();
    QList<TFetchedPage> waiting; // with what the first try has brought
    for (int i = 0; i < domains.size(); ++i)
        waiting += TFetchedPage{.Index = i};
    for (const QString start : {"http://", "http://www.", "https://", "https://www."}) {
        const bool isFirst = start == "http://", isLast = start == "https://www.";
        QStringList urls;
        for (const TFetchedPage &site : std::as_const(waiting))
            urls += start + domains[site.Index] + '/';
        QList<TFetchedPage> unreached;
        FetchPages(urls, settings, stop, [&](TFetchedPage page) -> std::function<void()> {
            // The index counts within this round and is turned back into the domain's: if only
            // domain 7 is left, 0 becomes 7.
            const TFetchedPage &before = waiting.at(page.Index);
            page.Index = before.Index;
            if (page.Error.isEmpty())
                page.Error = WhatIsAskedFirst(page);
            const bool isAnswered = page.Code < FirstConnectionFailure;
            // When a later form fails too, the caller is told the first form's failure.
            const TFetchedPage &told = isFirst || isAnswered ? page : before;
            if (isLast || isAnswered || page.Code == TimedOut)
                return read(told);
            return [&unreached, told] { unreached += told; };
        });
        waiting = std::move(unreached);
    }
}

} // namespace Allycore
