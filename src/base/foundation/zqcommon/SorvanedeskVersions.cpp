/*
 * Gathers a text report about the computer and this installation, as a list of lines.
 * GetSorvanedeskVersionsInfo() takes a set of section bits and calls a function for each one asked
 * for, which returns a heading and its lines. These come from system files, Qt's system queries
 * and the registry at the time of the call. Values that can't be found don't stop the report: they
 * show as blanks, as 0, as -1 or as a default.
 */
#include "zqcommon/SorvanedeskVersions.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"
#include "zqFileUtils/STItemProp.h"
#include <QDateTime>
#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QLibraryInfo>
#include <QLocale>
#include <QSysInfo>
#include <QTimeZone>
#include <langinfo.h>

namespace zqcommon {

namespace {

using platform::Registry;

// By default -1 marks a missing entry; in QStringList::value() it is out of range and gives an
// empty text, where [] must not be used.
int number(const QString &key, const char *name, int missing = -1)
{
    return Registry::value(key, name, missing).toInt();
}

// Files of "name : value" lines, the first of each name.
QString systemValue(const QString &fileName, const QString &name)
{
    QFile file(fileName);
    if (!file.open(QIODevice::ReadOnly))
        return {};
    for (const QString &line : QString::fromUtf8(file.readAll()).split(u'\n')) {
        // Everything after the first colon is the value, so further colons stay in it.
        if (line.section(u':', 0, 0).trimmed() == name)
            return line.section(u':', 1).trimmed();
    }
    return {};
}

QStringList general()
{
    // As systemValue() stops at the first match, these are the values of the first processor
    // listed; a name that isn't there leaves a gap in the line.
    const auto cpu = [](const char *name) { return systemValue("/proc/cpuinfo", name); };
    // A line like "MemTotal: 16384256 kB" gives "16384256 kB" and then 16384256; without the line
    // it is 0.
    const qint64 memory = systemValue("/proc/meminfo", "MemTotal").section(u' ', 0, 0).toLongLong();
    return {"--- General System Information ---",
            "OS - " + QSysInfo::prettyProductName(),
            "OS Version - " + QSysInfo::productVersion(),
            "OS Build - " + QSysInfo::kernelVersion(),
            QStringLiteral("Desktop - %1 (%2)").arg(qEnvironmentVariable("XDG_CURRENT_DESKTOP"), qEnvironmentVariable("XDG_SESSION_TYPE")),
            QStringLiteral("CPU - %1 Family %2 Model %3 Stepping %4 %5 ~%6 MHz")
                .arg(QSysInfo::currentCpuArchitecture(), cpu("cpu family"), cpu("model"), cpu("stepping"), cpu("vendor_id"))
                .arg(qRound(cpu("cpu MHz").toDouble())),
            "Memory Available - " + QLocale(QLocale::English).toString(memory) + " KB"};
}

QStringList locale()
{
    const QLocale system = QLocale::system();
    const QTimeZone zone = QTimeZone::systemTimeZone();
    const QDateTime now = QDateTime::currentDateTime();
    // Bias is what must be added to local time to get UTC, in minutes: two hours ahead is an
    // offset of 7200 seconds and gives -120. The offset is that of now, summer time included.
    return {"--- System Locale Information ---", "Language - " + QLocale::languageToString(system.language()),
            "Country - " + QLocale::territoryToString(system.territory()),
            "Codepage - " + QString::fromLatin1(nl_langinfo(CODESET)),
            QStringLiteral("Bias = %1  %2").arg(-zone.offsetFromUtc(now) / 60).arg(QString::fromUtf8(zone.id()))};
}

// Those of the system that we depend on most. Some load with their first use only.
QStringList libraries()
{
    const QDir folder(QLibraryInfo::path(QLibraryInfo::LibrariesPath));
    QStringList lines{"--- Other Library Information ---"};
    // Only real files count: a name such as libcurl.so.4 is usually a link, and its target is
    // listed instead. A library that isn't in this folder gives no line.
    for (const QString name : {"libc", "libQt6Core", "libQt6WebEngineCore", "libfbclient", "libcurl", "libssl", "libxml2"}) {
        for (const QFileInfo &file : folder.entryInfoList({name + ".so.*"}, QDir::Files | QDir::NoSymLinks))
            lines += file.fileName() + " : " + QLocale().toString(file.lastModified(), QLocale::ShortFormat);
    }
    return lines;
}

QStringList revisions(bool withLoader)
{
    const QString core = zqBase::RegCoreKey();
    QStringList lines{"--- Sorvane Information ---"};
    const auto add = [&](const char *name) { lines += QStringLiteral("%1: %2").arg(name).arg(number(core, name)); };
    add("revision");
    add("dbrevision");
    if (withLoader) {
        add("loadermode");
        add("dbloadermode");
        lines += "old_revision: " + Registry::value(core, "old_revision").toString();
    }
    return lines;
}

// An unknown or missing period gives an empty text, so the line in backup() ends after its label.
QString period(const QString &key)
{
    switch (number(key, "Period")) {
    case 1:
        return "daily";
    case 2:
        return QStringLiteral("every %1 days").arg(number(key, "PeriodDay"));
    // Each byte is the number of a day: the bytes 1, 3 and 5 give "weekly [1 3 5]".
    case 3: {
        QStringList days;
        for (const char day : Registry::value(key, "PeriodDOW").toByteArray())
            days += QString::number(uchar(day));
        return "weekly [" + days.join(u' ') + ']';
    }
    case 4:
        return QStringLiteral("monthly (%1 day of the month)").arg(number(key, "PeriodDOM"));
    default:
        return {};
    }
}

QStringList backup()
{
    const QString key = zqBase::RegCoreKey() + "\\Autobackup";
    const QStringList onOff{"off", "on"};
    QStringList lines{"Autobackup: " + onOff.value(number(key, "AutoBackup"))};
    // Only 0 ends the list here; a missing entry is -1, leaves the state blank and goes on.
    if (number(key, "AutoBackup") == 0)
        return lines;
    const int operation = number(key, "Operation");
    lines += "Backup before update: " + onOff.value(number(key, "OnUpdate"));
    lines += "Periodically: " + period(key);
    lines += "Operation: " + QStringList{"", "remind", "check and backup", "check and repair"}.value(operation);
    // The limits are shown for "check and backup" alone.
    if (operation != 2)
        return lines;
    // Only 1 switches a limit on; a missing entry shows as off.
    const bool byCount = number(key, "DelFiles") == 1, byAge = number(key, "DelPeriods") == 1;
    lines += "Backup limit: " + (byCount ? QStringLiteral("%1 file(s)").arg(number(key, "DelFilesCount")) : "off");
    lines += "Backup olders: "
        + (byAge ? QStringLiteral("%1 %2").arg(number(key, "DelPeriodsCount")).arg(
               QStringList{"days", "weeks", "month"}.value(number(key, "DelTypePeriod")))
                 : "off");
    return lines;
}

QStringList databases()
{
    // A missing entry counts as 2, "prompt".
    const int repair = number(zqBase::RegEmergencyKey(), "Action", 2);
    return QStringList{"--- DB Maintenance Information ---"} + backup()
        + QStringList{"Emergency repair: " + QStringList{"don't check", "auto check", "prompt"}.value(repair)};
}

QStringList updates()
{
    QStringList lines{"--- Autoupdate Information ---"};
    for (const char *name : {"Autoupdate", "Autoupdate_DB"}) {
        // Without entries an update shows as on, with "notify before downloading": state is 1 and
        // action 0 then. An action out of range leaves its text blank.
        const int state = number(zqBase::RegDefaultProfileKey(), name, 1);
        lines += QStringLiteral("%1: %2").arg(name, QStringList{"off", "on"}.value(state));
        const int action = number(zqBase::RegCoreKey() + "\\UI\\" + name, "DontShow", 0);
        if (state == 1)
            lines += "Action: " + QStringList{"notify before downloading", "automatically download"}.value(action);
    }
    return lines;
}

} // namespace

QStringList GetSorvanedeskVersionsInfo(int sections)
{
    QStringList report;
    // The function behind `lines` is called only for a section asked for, so the others cost no
    // reading. An empty line closes each section; their order is that of the calls below, not that
    // of the bits.
    const auto add = [&](int section, auto &&lines) {
        if (sections & section)
            report += lines() + QStringList{""};
    };
    add(rsiGeneral, general);
    add(rsiLocale, locale);
    add(rsiIE, [] {
        return QStringList{"--- Browser Information ---",
                           "Browser - " + zqFileUtils::DefaultApplication("x-scheme-handler/https")};
    });
    add(rsiDLL, libraries);
    // The loader's lines appear only if the database section is asked for as well.
    add(rsiSorvane, [&] { return revisions(sections & rsiDBM); });
    add(rsiSorvaneUser, [] {
        return QStringList{"--- Sorvane User Information ---",
                           "Username: " + Registry::value(zqBase::RegUserKey(), "Username").toString()};
    });
    add(rsiDBM, databases);
    add(rsiAutoUpdate, updates);
    return report;
}

} // namespace zqcommon
