#pragma once
#include <QString>

namespace platform {

// One spelling of an address, for comparing: "%c3%a9" becomes "%C3%A9" and "%7e" "~", while "%2F" is no slash.
QString withPlainEscapes(const QString &url);

} // namespace platform
