/*
 * Builds the translated sentence that tells why a tool didn't start.
 */
#include "jxplugin/Jxpluginresstrunit.h"
#include "platform/objects/Text.h"

namespace jxplugin {

QString ResStrStartUpError(const QString &reason)
{
    return tr("The tool could not be started: %1").arg(reason);
}

} // namespace jxplugin
