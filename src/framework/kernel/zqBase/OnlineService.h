#pragma once
#include "zqBase/uKernelConsts.h"
#include <QUrl>

namespace zqBase {

// Whether the edition names a real service. What needs one is offered only then.
inline bool HasOnlineService()
{
    const QString host = QUrl(ServiceAddress()).host();
    return !host.isEmpty() && !host.endsWith(QLatin1String(".example"));
}

} // namespace zqBase
