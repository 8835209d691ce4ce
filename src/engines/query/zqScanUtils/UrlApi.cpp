/*
 * Scans pages for links to given targets, and keeps the makers of the back-link providers by
 * number. Execute() reads targets and addresses from the request and hands the addresses to
 * FetchPages(). For each page pageItem() builds a result on a loading thread; a returned function
 * then files it under ukProgress on the thread that called Execute(). Result and error text go
 * back into the same request.
 */
#include "zqScanUtils/UrlApi.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/PageFetcher.h"
#include "zqScanUtils/PageLinks.h"
#include "zqScanUtils/UrlParse.h"
#include <mutex>

using zqDataStore::IdStore_Create, zqDataStore::IIdStore;

namespace zqScanUtils {
namespace {

using Targets = QMap<int, TUrlParse>;

TUrlParse parsed(const QString &url)
{
    TUrlParse record;
    UrlParse(record, url, uoResult | uoQuery); // other sites write non-Latin letters either way
    return record;
}

Ref<IIdStore> pageItem(const TFetchedPage &page, const Targets &targets)
{
    const Ref<IIdStore> item = IdStore_Create();
    item->SetValue(ukPageUrl, page.Url);
    item->SetValue(ukFoundUrl, page.FinalUrl);
    item->SetValue(ukResult, page.Code);
    item->SetValue(ukPageError, page.Error);
    item->SetValue(ukPageDetail, page.Detail);
    // Of an address that redirects to a target's site, that site's own links would be read.
    const QString asked = GetSiteDomain(page.Url), arrived = GetSiteDomain(page.FinalUrl);
    // The targets that a link falls under. When "a.example" has redirected to "b.example", links
    // to a target on "b.example" don't count, but those to other targets do. A page that stayed on
    // its own site may link to a target there.
    const auto targetsOf = [&](const QString &url) {
        const TUrlParse link = parsed(url);
        QList<int> ids;
        for (const auto &[id, target] : targets.asKeyValueRange()) {
            if (UrlEntry(link, target, ueSameHost) && (asked == arrived || arrived != target.Host))
                ids += id;
        }
        return ids;
    };
    const QList<TPageLink> links = FindPageLinks(page.Html, page.FinalUrl, [&](const QString &url) { return !targetsOf(url).isEmpty(); });
    // Only a page that came without error and has no link to a target gets this detail. It tells
    // whether the lack of links can be believed.
    if (links.isEmpty() && page.Error.isEmpty()) {
        const auto leadsOn = [&](const QString &url) { return GetSiteDomain(url) == arrived && LeadsVisitorsOn(url); };
        const auto isRead = [](const TPageLink &link) { return link.Kind != lkFrame; }; // a frame holds what hasn't been read
        item->SetValue(ukPageDetail, WhyUnread(page, std::ranges::any_of(FindPageLinks(page.Html, page.FinalUrl, leadsOn), isRead)));
    }
    for (const TPageLink &link : links) {
        // One link may fall under several targets, as when one is a folder of another, and gets a
        // child for each.
        for (const int id : targetsOf(link.Url)) {
            const Ref<IIdStore> found = item->GetChild(ukTargets)->AddChild();
            found->SetValue(ukId, id);
            found->SetValue(ukTexts, link.Text);
            found->SetValue(ukLinkKind, int(link.Kind));
        }
    }
    return item;
}

// Each page's item has the id that its address has in ukWork.
class TPageScanner : public Object<IUrlApi>
{
public:
    bool Execute(const Ref<IIdStore> &request) override
    {
        // If the stop has already been requested, the callback runs at once, before the scan
        // starts. Its destructor ends the connection, so a later stop no longer reaches this
        // object.
        const std::stop_callback passOn(request->GetValue(ukStop).value<std::stop_token>(), [this] { Cancel(); });
        try {
            scan(request);
            // A stop isn't an exception: what was read before it stays in the request. As m_stop
            // is not renewed, a scanner once cancelled stays cancelled.
            request->SetValue(ukResult, int(m_stop.stop_requested() ? urCancelled : urDone));
        } catch (...) {
            request->SetValue(ukResult, int(urFailed));
            request->SetValue(ukError, platform::currentExceptionText());
        }
        return request->GetValue(ukResult).toInt() >= 0;
    }
    void Cancel() override { m_stop.request_stop(); }
    Ref<IIdStore> Settings() const override { return IdStore_Create(); }

private:
    void scan(const Ref<IIdStore> &request)
    {
        Targets targets;
        for (const auto &[id, slot] : request->GetChild(ukTargets)->slots())
            targets[id] = parsed(slot.value.toString());
        // Ids and urls keep the same order, so that a page's Index leads back to its id.
        const QList<int> ids = request->GetChild(ukWork)->GetIds();
        QStringList urls;
        for (const int id : ids)
            urls += request->GetChild(ukWork)->GetValue(id).toString();
        const auto tell = request->GetValue(ukEachPage).toInt() ? request->GetValue(ukOnProgress).value<TUrlApiEvent>() : nullptr;
        const Ref<IIdStore> progress = request->GetChild(ukProgress);
        // Drops what an earlier run with this request has left.
        progress->Clear();
        progress->SetValue(ukTotal, int(urls.size()));
        int done = 0;
        TFetchSettings settings = UserFetchSettings();
        settings.AskProxyLogin = request->GetValue(ukAskProxyLogin).toInt();
        FetchPages(urls, settings, m_stop.get_token(), [&](const TFetchedPage &page) {
            // The captures are evaluated on the loading thread, so the parsing runs in parallel.
            // The body runs on the caller's thread, which is why progress and done need no lock.
            // Id and item are held by value because they must outlive the outer call.
            return [&, id = ids[page.Index], item = pageItem(page, targets)] {
                progress->GetChild(ukWork)->SetChild(id, item);
                progress->SetValue(ukDone, ++done);
                // The state gets to 3 only with the last address; after a stop before that it
                // stays at 1.
                progress->SetValue(ukState, done == urls.size() ? 3 : 1);
                if (tell)
                    tell(request);
            };
        });
    }

    std::stop_source m_stop;
};

class TUrlApiMgr : public Object<IUrlApiMgr>
{
public:
    Ref<IUrlApi> Provider(int number) const override
    {
        // The lock is held while the maker runs. A maker must not call the manager itself, since
        // std::mutex can't be locked twice by one thread.
        const std::lock_guard lock(m_guard);
        const auto make = m_providers.value(number);
        // A number without a maker yields an empty function, and so no provider.
        return make ? make() : nullptr;
    }
    void SetProvider(int number, std::function<Ref<IUrlApi>()> make) override
    {
        const std::lock_guard lock(m_guard);
        m_providers[number] = std::move(make);
    }

private:
    mutable std::mutex m_guard;
    QMap<int, std::function<Ref<IUrlApi>()>> m_providers{{upPageScanner, [] { return std::make_shared<TPageScanner>(); }}};
};

} // namespace

Ref<IUrlApiMgr> UrlApiMgr()
{
    // Made at the first call, which C++ guards against threads arriving together, and then shared
    // by all callers.
    static const auto manager = std::make_shared<TUrlApiMgr>();
    return manager;
}

} // namespace zqScanUtils
