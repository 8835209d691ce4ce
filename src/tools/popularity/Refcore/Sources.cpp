/*
 * Puts questions about back-links to the providers of UrlApiMgr() and turns the answers into plain
 * lists and maps. Question and answer share one tree of numbered stores: a method fills in targets
 * and options, Request::execute() runs the provider, and the method reads the results from the
 * same tree. ReadPages() instead hands on its pages through a callback while the provider is at
 * work. Failure and cancellation both end in ESourceFailed, with urCancelled as the code of the
 * latter.
 */
#include "Refcore/Sources.h"
#include "platform/objects/Text.h"
#include "zqScanUtils/UrlApi.h"

using namespace zqScanUtils;
using zqDataStore::IIdStore;

namespace Refcore {
namespace {

constexpr int longestLinkText = 252;

TLinkType linkType(const IIdStore &link)
{
    static const QMap<int, TLinkType> types{{lkText, ltText}, {lkImage, ltImage}, {lkMap, ltMap}, {lkObject, ltObject}, {lkFrame, ltFrame}};
    return types.value(link.GetValue(ukLinkKind).toInt(), ltNoLink);
}

QList<Ref<IIdStore>> childrenOf(const Ref<IIdStore> &store)
{
    QList<Ref<IIdStore>> children;
    for (const auto &[id, slot] : store->slots()) {
        if (slot.child)
            children += slot.child;
    }
    return children;
}

void addTargets(const Ref<IIdStore> &store, const TDezariScanRecord &record)
{
    for (int i = 0; i < record.PhraseIds.size(); ++i)
        store->SetValue(record.PhraseIds[i], record.PhraseUrl(i));
}

class Request
{
public:
    Request(int provider, const std::stop_token &stop) : m_provider(UrlApiMgr()->Provider(provider)), m_stop(stop)
    {
        if (!m_provider)
            throw ESourceFailed(tr("This source of back-links is not available."), urFailed);
        m_store->SetValue(ukStop, QVariant::fromValue(stop));
    }
    // Loads the source's settings first.
    Request(int source, int hostProjectId, const std::stop_token &stop) : Request(source == seWebmasterTools ? upWebmasterTools : upIndex, stop)
    {
        if (source == seWebmasterTools)
            m_store->SetValue(ukId, hostProjectId);
        execute(ucLoadSettings);
        if (source != seWebmasterTools)
            m_store->SetValue(ukIndex, source == seIndexFresh ? 1 : 2);
    }
    IIdStore *operator->() const { return m_store.get(); }

    void execute(std::optional<TUrlCommand> command = {}) const
    {
        // Without a command the store stays as it is; ReadPages() sets none at all.
        if (command)
            m_store->SetValue(ukCommand, int(*command));
        // Lets a stop from another thread interrupt Execute(). If the stop has already come, the
        // callback runs right here and Execute() is skipped. The destructor waits for a Cancel()
        // still running on another thread, so `this` stays valid for it.
        const std::stop_callback cancel(m_stop, [this] { m_provider->Cancel(); });
        const bool isAnswered = !m_stop.stop_requested() && m_provider->Execute(m_store);
        if (m_stop.stop_requested()) // what has come may be a part only
            throw ESourceFailed({}, urCancelled);
        if (!isAnswered)
            throw ESourceFailed(m_store->GetValue(ukError).toString(), m_store->GetValue(ukResult).toInt());
    }

private:
    const Ref<IUrlApi> m_provider;
    const std::stop_token m_stop;
    const Ref<IIdStore> m_store = zqDataStore::IdStore_Create();
};

} // namespace

TSources::TSources(const TDezariScanRecord &record, int hostProjectId, bool hasWindow, std::stop_token stop)
    : m_record(record), m_hostProjectId(hostProjectId), m_hasWindow(hasWindow), m_stop(std::move(stop))
{
}

QMap<int, qint64> TSources::Counts(int source) const
{
    const Request request(source, m_hostProjectId, m_stop);
    if (source == seWebmasterTools)
        request->SetValue(ukSite, m_record.ProjectUrl);
    addTargets(request->GetChild(ukWork), m_record);
    request.execute(ucCounts);
    // A target without an item in the answer is missing from the map rather than 0.
    QMap<int, qint64> counts;
    for (const auto &item : childrenOf(request->GetChild(ukItems)))
        counts[item->GetValue(ukTargets).toInt()] = item->GetValue(ukCount).toLongLong();
    return counts;
}

QMap<int, QList<TStoredLink>> TSources::IndexLinks(int source) const
{
    const Request request(source, m_hostProjectId, m_stop);
    addTargets(request->GetChild(ukWork), m_record);
    request.execute(ucBackLinks);
    QMap<int, QList<TStoredLink>> links;
    for (const auto &item : childrenOf(request->GetChild(ukItems))) {
        // An item holds only the numbers of its URL and its text, which are looked up in tables
        // shared by all items. The default of -1 keeps a link without a text from being given text
        // 0.
        links[item->GetValue(ukTargets).toInt()].append(
            {request->GetChild(ukUrls)->GetChild(item->GetValue(ukUrls).toInt())->GetValue(ukUrl).toString(), linkType(*item),
             request->GetChild(ukTexts)->GetValue(item->GetValue(ukTexts, -1).toInt()).toString()});
    }
    return links;
}

QStringList TSources::WebmasterPages() const
{
    const Request request(seWebmasterTools, m_hostProjectId, m_stop);
    // For competitors the URLs of all targets go in as children of ukSite, otherwise the project's
    // own URL as its value.
    if (IsOfCompetitors(m_record.ReportCode))
        addTargets(request->GetChild(ukSite), m_record);
    else
        request->SetValue(ukSite, m_record.ProjectUrl);
    request->SetValue(ukEachPage, 0);
    request.execute(ucBackLinks);
    QStringList urls;
    // Here the URLs are values of the slots themselves, not of child stores as in IndexLinks().
    for (const auto &[number, slot] : request->GetChild(ukUrls)->slots())
        urls += slot.value.toString();
    return urls;
}

void TSources::ReadPages(const QStringList &urls, const std::function<void(int, const TReadPage &)> &take) const
{
    const Request request(upPageScanner, m_stop);
    addTargets(request->GetChild(ukTargets), m_record);
    // A page is numbered by its place in `urls`. The callback relies on getting that number back
    // as the item's id, to find the URL again.
    for (int i = 0; i < urls.size(); ++i)
        request->GetChild(ukWork)->SetValue(i, urls[i]);
    request->SetValue(ukEachPage, 1);
    request->SetValue(ukAskProxyLogin, int(m_hasWindow));
    // The callback holds `urls` and `take` by reference, so it may run only as long as this call
    // lasts. Pages already given to `take` stay given, even if execute() throws afterwards.
    request->SetValue(ukOnProgress, QVariant::fromValue(TUrlApiEvent([&](const Ref<IIdStore> &store) {
        const Ref<IIdStore> items = store->GetChild(ukProgress)->GetChild(ukWork);
        for (const auto &item : childrenOf(items)) {
            TReadPage page{item->GetValue(ukResult).toInt(), item->GetValue(ukPageError).toString(), item->GetValue(ukPageDetail).toString(),
                           item->GetValue(ukFoundUrl).toString()};
            for (const auto &link : childrenOf(item->GetChild(ukTargets))) {
                page.Links[link->GetValue(ukId).toInt()].append(
                    {urls[item->GetId()], linkType(*link), link->GetValue(ukTexts).toString().left(longestLinkText)});
            }
            take(item->GetId(), page);
        }
        // Emptied so that the next event doesn't bring the same pages once more.
        items->Clear();
    })));
    request.execute();
}

} // namespace Refcore
