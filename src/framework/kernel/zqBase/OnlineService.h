#pragma once
#include "zqBase/uKernelConsts.h"

namespace zqBase {

// Whether the edition names a service. What needs one is absent otherwise; so is a plug-in with NeedsOnlineService="True".
inline bool HasOnlineService()
{
    return !ServiceAddress().isEmpty();
}

// What client and service have agreed on: values of these names in section `Service` of BIN/edition.ini. The keys scramble texts
// on the wire and hide nothing; what is stored goes through platform::protect().
enum ServiceKeyKind {
    Cookie,        // by which the service knows the desktop client
    PasswordKey,   // of the log-on's password and the tracking scripts
    TextKey,       // of pages' names and masks
    ClientsKey,    // of the addresses in a client update
    UserKey,       // of the account's own values
};
QByteArray ServiceKey(ServiceKeyKind kind);

} // namespace zqBase
