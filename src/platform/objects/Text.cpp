/*
 * Looks up interface texts in the message catalogue with gettext.
 */
#include "platform/objects/Text.h"
#include <libintl.h>

namespace platform {

QString tr(const char *text)
{
    // For an empty text gettext would return the catalogue's header.
    return QString::fromUtf8(*text ? dgettext("sorvane", text) : text);
}

} // namespace platform
