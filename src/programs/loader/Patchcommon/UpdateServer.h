#pragma once
// Where updates come from, and where they may go.
#include "platform/network/Connection.h"
#include <functional>

namespace Patchcommon {

QString UpdateUrl(const QString &query); // "type=check&revision=3"
platform::Connection UpdateConnection();

// The body of a whole answer 200. Throws the reason; an Abort when `stopped` has ended it. Without a user agent it asks as the updater.
QByteArray Get(const QString &url, const std::function<bool()> &stopped, const QString &userAgent = {});

// The file that an update calls "\DB\a.qmt". Throws when that would lie outside the folder, or be reached through a link.
QString FileInside(const QString &folder, const QString &name);

int InstalledRevision();
int InstalledDBRevision();
bool IsDownloadPromptOff(); // the user has chosen automatic downloads

} // namespace Patchcommon
