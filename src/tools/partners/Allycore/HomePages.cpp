#include "Allycore/HomePages.h"

using namespace zqScanUtils;

namespace Allycore {

void FetchHomePages(const QStringList &domains, std::stop_token stop, const TReadPage &read)
{
    constexpr int FirstConnectionFailure = 1000, TimedOut = 10060;
    const TFetchSettings settings = UserFetchSettings();
    QStringList urls;
    for (const QString &domain : domains)
        urls += "http://" + domain + '/';
    QList<TFetchedPage> unreached;
    FetchPages(urls, settings, stop, [&](const TFetchedPage &page) -> std::function<void()> {
        if (page.Code >= FirstConnectionFailure && page.Code != TimedOut)
            return [&unreached, page] { unreached += page; };
        return read(page);
    });

    urls.clear();
    for (const TFetchedPage &page : std::as_const(unreached))
        urls += "http://www." + domains[page.Index] + '/';
    FetchPages(urls, settings, stop, [&](TFetchedPage page) {
        const TFetchedPage &first = unreached.at(page.Index);
        page.Index = first.Index;
        return read(page.Error.isEmpty() ? page : first);
    });
}

} // namespace Allycore
