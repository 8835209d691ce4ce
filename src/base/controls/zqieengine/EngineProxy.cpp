#include "zqieengine/EngineProxy.h"
#include "platform/network/Proxies.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include <QCoreApplication>
#include <QPointer>
#include <QUrl>

namespace zqie {

using platform::Connection;

EngineProxy &EngineProxy::instance()
{
    static const QPointer<EngineProxy> proxy = new EngineProxy;
    return *proxy;
}

EngineProxy::EngineProxy()
{
    setParent(qApp);
    readSettings();
}

// Where only one is set it is for both.
static QUrl proxyOf(Connection connection, const std::function<bool()> &stopped = {})
{
    connection.bypass.clear();
    for (const char *address : {"https://example.com/", "http://example.com/"}) {
        const QByteArray proxy = platform::proxiesFor(address, connection, stopped).first();
        if (!proxy.isEmpty())
            return QUrl::fromEncoded(proxy.contains("://") ? proxy : "http://" + proxy);
    }
    return {};
}

void EngineProxy::readSettings()
{
    ++m_readings;
    m_asking.reset();
    const QString profile = zqBase::RegDefaultProfileKey();
    const Connection connection = platform::readConnection(profile);
    if (connection.proxyMode == Connection::Browser && platform::followsDesktop(platform::Registry::value(profile, "Proxy_Name").toString())) {
        // The engine reads the desktop's settings itself.
        m_proxy = {};
        if (!QNetworkProxyFactory::usesSystemConfiguration()) {
            QNetworkProxyFactory::setUseSystemConfiguration(true);
            Q_EMIT changed();
        }
    } else if (!connection.detect && !connection.useScript) {
        use(proxyOf(connection));
    } else { // a script takes its time
        m_asking = platform::inBackground(this,
            [connection](platform::Worker &worker) { return proxyOf(connection, [&] { return worker.isStopped(); }); },
            [this](const QUrl &proxy, const QString &) { use(proxy); });
    }
}

void EngineProxy::use(const QUrl &proxy)
{
    const auto type = proxy.isEmpty()         ? QNetworkProxy::NoProxy
        : proxy.scheme().startsWith(u"socks") ? QNetworkProxy::Socks5Proxy
                                              : QNetworkProxy::HttpProxy;
    QString host = proxy.host();
    if (host.isEmpty() && !proxy.isEmpty())
        host = "255.255.255.255"; // a mistyped address: nobody answers there. Without any host the engine would end the program
    const QNetworkProxy withoutLogIn(type, host, quint16(proxy.port(1080)));
    m_proxy = withoutLogIn;
    m_proxy.setUser(proxy.userName(QUrl::FullyDecoded));
    m_proxy.setPassword(proxy.password(QUrl::FullyDecoded));
    if (!QNetworkProxyFactory::usesSystemConfiguration() && withoutLogIn == QNetworkProxy::applicationProxy())
        return;
    QNetworkProxy::setApplicationProxy(withoutLogIn);
    Q_EMIT changed();
}

void EngineProxy::answer(const QString &host, QAuthenticator &question, LogIn &last) const
{
    if (last.reading != m_readings)
        last = {m_readings};
    const QString server = "http://" + (m_proxy.hostName().isEmpty() ? host : m_proxy.hostName() + ':' + QString::number(m_proxy.port()));
    if (!last.sent && !m_proxy.user().isEmpty())
        last.sent = {platform::HttpLogin::Basic, m_proxy.user().toUtf8(), m_proxy.password().toUtf8()};
    else
        last.sent = platform::findLogin({.proxy = true, .server = server, .realm = question.realm()}, last.sent, true);
    if (!last.sent)
        return;
    question.setUser(QString::fromUtf8(last.sent->user));
    question.setPassword(QString::fromUtf8(last.sent->password));
}

} // namespace zqie

#include "moc_EngineProxy.cpp"
