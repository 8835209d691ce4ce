#pragma once
// What all HTTP requests of the process have in common. Any thread.

namespace platform {

// Off: running requests end as stopped within a second, and new ones at once.
void SetHTTPEngineOnline(bool online);

// Connections that were made and that couldn't be, since the start. One that stays open counts once.
int GetCountSocketConnectGood();
int GetCountSocketConnectFail();

} // namespace platform
