/*
 * Reads the edition's settings from an ini file, with a fallback for each, and builds the registry
 * keys from its root. All values go through edition(), which opens the file anew on each call;
 * only the root is kept.
 */
#include "zqBase/uKernelConsts.h"
#include "platform/system/Application.h"
#include "platform/system/IniFile.h"
#include "zqBase/Updates.h"

namespace zqBase {

static QString edition(const char *section, const char *name, const char *missing)
{
    return platform::IniFile(platform::programFile(QStringLiteral("BIN/edition.ini")))
        .value(QString::fromLatin1(section), QString::fromLatin1(name), QString::fromLatin1(missing));
}

const QString &RegSorvaneRoot()
{
    // Kept for the life of the process, so all keys stay under one root even if the file changes.
    static const QString root = edition("Registry", "Root", "Software\\Sorvane");
    return root;
}

QString SupportAddress()
{
    return edition("Support", "Email", "");
}

QString ServiceAddress()
{
    return edition("Service", "Address", "");
}

QByteArray UpdateKey()
{
    // Empty when the file names none, and then TakesUpdates() is false.
    return QByteArray::fromBase64(edition("Update", "PublicKey", "").toLatin1());
}

QByteArray ServiceKey(ServiceKeyKind kind)
{
    // In the order of ServiceKeyKind, whose values are the indexes here; a new kind needs its name
    // at the same place.
    const char *const names[] = {"Cookie", "PasswordKey", "TextKey", "ClientsKey", "UserKey"};
    return edition("Service", names[kind], kind == ClientsKey ? "vorpin" : "").toUtf8();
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
