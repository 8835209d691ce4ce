#pragma once
// Keeps the browser engine to the proxy of the user's settings. The engine knows one for all addresses but this computer's: so exceptions
// don't count, and a proxy script is asked once.
#include "core/Events.h"
#include "platform/network/Logins.h"
#include "platform/threads/Worker.h"
#include <QAuthenticator>
#include <QNetworkProxy>

namespace zqie {

class EngineProxy : public QObject
{
    Q_OBJECT

public:
    static EngineProxy &instance(); // main thread; made before the engine starts

    // What a page has answered the proxy.
    struct LogIn
    {
        int reading = 0;
        std::optional<platform::HttpLogin> sent{};
    };
    // Answers a proxy that asks for a log-in: it has refused the last one.
    void answer(const QString &host, QAuthenticator &question, LogIn &last) const;

Q_SIGNALS:
    void changed(); // pages that are open don't know yet

private:
    EngineProxy();
    void readSettings();
    void use(const QUrl &proxy);

    int m_readings = 0;
    QNetworkProxy m_proxy; // with its log-in, which the engine would send over and over
    std::unique_ptr<platform::Worker> m_asking;
    const core::Subscription m_settings{"hubcfg::changes", [this](auto &&...) { readSettings(); }};
};

} // namespace zqie
