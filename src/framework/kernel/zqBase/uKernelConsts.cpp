#include "zqBase/uKernelConsts.h"
#include "platform/Application.h"
#include "platform/IniFile.h"

namespace zqBase {

const QString &RegSorvaneRoot()
{
    static const QString root = platform::IniFile(platform::programFile(QStringLiteral("BIN/edition.ini")))
                                    .value(QStringLiteral("Registry"), QStringLiteral("Root"), QStringLiteral("Software\\Sorvane"));
    return root;
}

QString RegCoreKey() { return RegSorvaneRoot() + QStringLiteral("\\Core"); }
QString RegHostKey() { return RegSorvaneRoot() + QStringLiteral("\\Host"); }
QString RegUserKey() { return RegSorvaneRoot() + QStringLiteral("\\User"); }
QString RegProfilesKey() { return RegSorvaneRoot() + QStringLiteral("\\Profiles"); }
QString RegProjectsKey() { return RegSorvaneRoot() + QStringLiteral("\\Projects"); }
QString RegPluginsKey() { return RegSorvaneRoot() + QStringLiteral("\\Plugins"); }
QString RegDefaultProfileKey() { return RegProfilesKey() + QStringLiteral("\\default"); }
QString RegEmergencyKey() { return RegCoreKey() + QStringLiteral("\\Emergency"); }

} // namespace zqBase
