#pragma once
// The registry's keys that all share, and the names by which our processes find each other's events and mutexes.
#include <QString>

namespace zqBase {

// The product's key: `Root` in section `Registry` of BIN/edition.ini, else "Software\Sorvane". Read once.
const QString &RegSorvaneRoot();
inline constexpr auto &RegMainKey = RegSorvaneRoot, &RegPomviaRootKey = RegSorvaneRoot;

// Where messages send the user for help: `Email` in section `Support` of the same file.
QString SupportAddress();
// The address of the online service, while the registry names none: `Address` in section `Service`.
QString ServiceAddress();

QString RegCoreKey();
QString RegHostKey();
QString RegUserKey();
QString RegProfilesKey();
QString RegProjectsKey();
QString RegPluginsKey();
QString RegDefaultProfileKey();
QString RegEmergencyKey();

inline const QString REG_Host = QStringLiteral("Host"); // value under RegHostKey()

inline const QString EVENT_RESCAN = QStringLiteral("RESCAN {CFC3C081-1784-11D5-99B0-00C0DFF6C7D5}");
inline const QString EVENT_TERMINATE = QStringLiteral("TERMINATE {CFC3C082-1784-11D5-99B0-00C0DFF6C7D5}");

// Mutexes, held while that work is done.
inline const QString UpdateSignature = QStringLiteral("SORVANEDESK:UPDATE:{6D9E31F0-232D-41A3-ABE9-289D4FB78DB2}");
inline const QString DownloadSignature = QStringLiteral("SORVANEDESK:DOWNLOAD:{1C73D292-2108-41E7-8D41-2C9CE706E213}");
inline const QString DBUpdateSignature = QStringLiteral("SORVANEDESK:DBUPDATE:{5735C26D-EA67-49BA-BE35-D4EE6FB113CD}");
inline const QString CheckUpdateSignature = QStringLiteral("SORVANEDESK:CHECKUPDATES:{A52636FA-6717-4194-ACE5-121F302919DE}");

} // namespace zqBase
