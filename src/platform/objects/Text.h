#pragma once
#include <QString>

namespace platform {

// An interface text in the user's language. Inside a QObject its own tr() gives the same.
QString tr(const char *text);

} // namespace platform

using platform::tr;
