#pragma once
// How fast the beginning of a page comes to this computer, from the request to its last byte.
#include "platform/network/Connection.h"
#include <stop_token>

namespace monitoring {

struct TAnswerRec
{
    qint64 Bytes = 0;
    double Speed = 0; // bytes a second
    QString Error{};  // why there is no speed, or that it is another site's
};

struct THTTPSpeed
{
    TAnswerRec Run(std::stop_token stop = {}) const; // on any thread

    QString Address;
    platform::Connection Connection{};
    qint64 SizeLimit = 20480;
    std::chrono::milliseconds Timeout = std::chrono::seconds(20);
};

} // namespace monitoring
