#pragma once
// A command as an HTTP request, and the answer's lines.
#include "Sessionxml/Wire.h"
#include "platform/network/Http.h"
#include "platform/threads/Sync.h"

namespace Sessionport {

struct TRequest
{
    QString command, data;
    bool post = false, secure = false, unattended = false;
};

class TTransport
{
public:
    // Waits, serving messages. None: aborted. Throws ESessionError when no answer with a status comes.
    std::optional<Sessionxml::TAnswer> Send(const TRequest &request, platform::Event &aborted);

private:
    platform::HttpRequest prepare(const TRequest &request) const;
    platform::HttpAnswer fetchInTurn(platform::HttpRequest request, platform::Event &aborted);

    const std::shared_ptr<platform::CookieJar> m_cookies = std::make_shared<platform::CookieJar>();
    platform::Semaphore m_turn{1}; // the service takes one request at a time, from its head to the answer's
};

} // namespace Sessionport
