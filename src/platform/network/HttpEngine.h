#pragma once
// What all HTTP requests of the process have in common. Any thread.
#include "platform/network/Http.h"

namespace platform {

// Whose certificates are trusted in place of the system's: a file of them, a folder with hashed names. Both empty: the system's.
struct HttpAuthorities
{
    QString file{}, folder{};
};
HttpAnswer fetch(const HttpRequest &request, const HttpAuthorities &trusted);

// "999 Request denied" and the like, or a firewall's test that only a browser's scripts pass. `fetch` answers 403 where that came
// as if it were the page.
bool AdmitsOnlyBrowsers(const HttpHead &head);

// For how long a server wants to be left alone, by its "Retry-After"; a minute at most.
std::chrono::seconds PauseAskedBy(const HttpHead &head);
// Such a status tells of too many requests, whatever the page. 430 is that of Shopify, 508 that of many shared hosts: their sites serve 20
// visitors at once.
bool AsksForPatience(int status);
// Such a status, or failure to connect, doesn't say that there is no page for visitors: 403 is also what a wall against robots answers.
bool MayBeThere(int status);
// Too many requests, or so it may be: many servers say 503 unless they are told otherwise. With a long pause it is an outage.
bool IsTooMuch(const HttpHead &head);

// Off: running requests end as stopped within a second, and new ones at once.
void SetHTTPEngineOnline(bool online);

// Connections that were made and that couldn't be, since the start. One that stays open counts once.
int GetCountSocketConnectGood();
int GetCountSocketConnectFail();

} // namespace platform
