#pragma once
// Pages that the online service has us load for it. It gets to see them, so it may name none of this computer or its network.
#include "platform/network/Http.h"
#include <stop_token>

namespace Termcore {

struct TServicePage
{
    int Code = 0; // the status; 0: nothing was loaded
    QByteArray Content{};
};

// With a body it is a POST. Throws for what mustn't be asked: other addresses than public ones by http or https, also after a
// redirection, and header lines with a line break.
TServicePage LoadPageForService(const QString &url, const QList<QByteArray> &headers, const QByteArray &body,
                                const std::shared_ptr<platform::CookieJar> &cookies, std::stop_token stop);

} // namespace Termcore
