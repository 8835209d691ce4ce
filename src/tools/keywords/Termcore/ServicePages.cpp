#include "Termcore/ServicePages.h"
#include "Crawlcfg/uConfObjIntf.h"
#include "Fetchmgr/uFetchmgrIntf.h"
#include "platform/network/HostLookup.h"
#include "platform/network/Urls.h"
#include "platform/objects/Text.h"
#include "zqBase/BaseThread.h"
#include <QUrl>

namespace Termcore {
namespace {

constexpr qint64 longestPage = 8 << 20;

class TAddressGuard : public Fetchmgr::TBaseLoadContextHandler
{
public:
    explicit TAddressGuard(std::stop_token stop) : m_stop(std::move(stop)) {}
    QString Refused;

    // Rewrites the address as it was understood here, so that the loader can't read another host out of it.
    bool Admits(QString &address)
    {
        const QUrl url(address);
        if ((url.scheme() == "http" || url.scheme() == "https") && url.isValid() && url.userInfo().isEmpty()) {
            const QStringList numbers = platform::lookUpHost(url.host(QUrl::FullyEncoded), QDeadlineTimer::Forever,
                                                             [this] { return m_stop.stop_requested(); }).addresses;
            if (std::ranges::all_of(numbers, platform::isPublicAddress)) {
                address = url.toString(QUrl::FullyEncoded);
                return !numbers.isEmpty();
            }
        }
        Refused = address;
        return false;
    }

    bool OnLocationChange(const Fetchmgr::TLoadRequest &, const QString &, QString &to) override { return Admits(to); }

private:
    const std::stop_token m_stop;
};

Fetchmgr::TLoadResult load(Fetchmgr::TLoadRequest request, std::stop_token stop)
{
    Fetchmgr::TLoadOptions options = Fetchmgr::LoadManager()->ReadOptions(*Crawlcfg::ConfigManager()->GetRoot());
    options.lines += {"Cache-Control: no-cache", "Referer: " + request.url.toLatin1()};
    options.stopSize = longestPage;
    options.askLogin = false;
    options.checkCertificate = true;
    options.cache.clear();
    request.options = std::make_shared<const Fetchmgr::TLoadOptions>(options);

    Fetchmgr::TLoadResult result;
    zqBase::TBaseThread thread; // the loader knows no other way to be stopped
    request.thread = &thread;
    thread.OnRun = [&](zqBase::TBaseThread &) {
        result = Fetchmgr::LoadManager()->Load(request);
        thread.Terminate();
    };
    thread.Start();
    const std::stop_callback stopping(stop, [&] { thread.Terminate(); });
    thread.WaitFor();
    return result;
}

} // namespace

TServicePage LoadPageForService(const QString &url, const QList<QByteArray> &headers, const QByteArray &body,
                                const std::shared_ptr<platform::CookieJar> &cookies, std::stop_token stop)
{
    if (std::ranges::any_of(headers, [](const QByteArray &line) { return line.contains('\r') || line.contains('\n'); }))
        throw Exception(tr("The online service has asked for a page with a damaged request."));
    const auto guard = std::make_shared<TAddressGuard>(stop);
    Fetchmgr::TLoadRequest request{.url = url, .lines = headers, .cookies = cookies, .handlers = {guard}, .sentBy = "online service"};
    if (!body.isEmpty())
        request.body = body;
    const Fetchmgr::TLoadResult result = guard->Admits(request.url) ? load(request, stop) : Fetchmgr::TLoadResult();
    if (!guard->Refused.isNull())
        throw Exception(tr("The online service has asked for \"%1\", which is no public web address.").arg(guard->Refused));
    return result.state == Fetchmgr::rsAnswered ? TServicePage{result.code, result.body} : TServicePage();
}

} // namespace Termcore
