/*
 * Checks how stored settings decide which sound is played and what the version report says, and
 * what file verbs do to the clipboard and the trash. The tests write settings through TZQStorage
 * or Registry, call the function and compare its answer. Within a test, later writes build on
 * earlier ones, so the order of the steps matters. The last test needs a running QGuiApplication,
 * as it reads the clipboard.
 */
#include "platform/system/Application.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqFileUtils/STItemProp.h"
#include "zqVaxoUtils/uStorage.h"
#include "zqcommon/SorvanedeskVersions.h"
#include "zqcommon/uNoises.h"
#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QUrl>
#include <gmock/gmock.h>

using platform::Registry;
using testing::ElementsAre;

TEST(Sounds, AreMutedUntilTheUserWantsThem)
{
    // With nothing stored a sound counts as muted. Both its own Mute and that of KERNEL must be
    // false before a file is returned.
    zqVaxoUtils::TZQStorage settings;
    EXPECT_FALSE(zqcommon::SoundFile("Radovoz"));
    settings.WriteVariant("Radovoz", "Mute", false);
    settings.WriteVariant("Radovoz", "WAV.File", "%COREPATH%\\Sounds\\done.wav");
    EXPECT_FALSE(zqcommon::SoundFile("Radovoz")) << "all are muted";
    settings.WriteVariant("KERNEL", "Mute", false);
    // %COREPATH% has become the program folder and the backslashes have become slashes.
    EXPECT_EQ(zqcommon::SoundFile("Radovoz"), platform::programFolder() + "/Sounds/done.wav");
    // Lifting the mute of KERNEL is not enough for a sound without settings of its own.
    EXPECT_FALSE(zqcommon::SoundFile("Posicore"));
    zqcommon::Noise("Radovoz"); // there is no such file, which is no failure
}

TEST(Report, TellsSettingsAsTheyAre)
{
    const QString core = zqBase::RegCoreKey(), backup = core + "\\Autobackup";
    EXPECT_THAT(zqcommon::GetSorvanedeskVersionsInfo(zqcommon::rsiSorvane),
                ElementsAre("--- Sorvane Information ---", "revision: -1", "dbrevision: -1", ""));

    Registry::setValue(backup, "AutoBackup", true);
    Registry::setValue(backup, "OnUpdate", false);
    Registry::setValue(backup, "Period", 3);
    // Three bytes with the values 1, 3 and 5, one for each day, shown as "weekly [1 3 5]" while
    // Period is 3.
    Registry::setValue(backup, "PeriodDOW", QByteArray("\1\3\5"));
    Registry::setValue(backup, "Operation", 1);
    EXPECT_THAT(zqcommon::GetSorvanedeskVersionsInfo(zqcommon::rsiDBM),
                ElementsAre("--- DB Maintenance Information ---", "Autobackup: on", "Backup before update: off",
                            "Periodically: weekly [1 3 5]", "Operation: remind", "Emergency repair: prompt", ""));

    // Only the keys written here change. Period 2 takes its number from PeriodDay, giving "every 4
    // days", and DelTypePeriod 1 turns the count of 30 into "30 weeks".
    Registry::setValue(backup, "Period", 2);
    Registry::setValue(backup, "PeriodDay", 4);
    Registry::setValue(backup, "Operation", 2);
    Registry::setValue(backup, "DelPeriods", true);
    Registry::setValue(backup, "DelPeriodsCount", 30);
    Registry::setValue(backup, "DelTypePeriod", 1);
    // Other lines may appear and order is ignored, unlike with ElementsAre.
    EXPECT_THAT(zqcommon::GetSorvanedeskVersionsInfo(zqcommon::rsiDBM),
                testing::IsSupersetOf({"Periodically: every 4 days", "Operation: check and backup", "Backup limit: off",
                                       "Backup olders: 30 weeks"}));

    Registry::setValue(zqBase::RegDefaultProfileKey(), "Autoupdate_DB", 0);
    EXPECT_THAT(zqcommon::GetSorvanedeskVersionsInfo(zqcommon::rsiAutoUpdate),
                ElementsAre("--- Autoupdate Information ---", "Autoupdate: on", "Action: notify before downloading",
                            "Autoupdate_DB: off", ""));
}

TEST(Report, KnowsTheSystem)
{
    // Joined by line breaks, so a part that begins with \n must begin a line, and " KB" must end
    // one.
    const QString report = zqcommon::GetSorvanedeskVersionsInfo(255).join('\n');
    for (const char *part : {"\nOS - ", "\nCPU - ", " KB\n", "\nCodepage - ", "\nBias = ", "\nlibQt6Core.so.6", "\nlibcurl.so.4", "\nUsername: "})
        EXPECT_TRUE(report.contains(part)) << part << " in\n" << report;
}

TEST(ItemVerbs, OfFiles)
{
    using zqFileUtils::PerformVerb;
    // The space and the percent sign are escaped in a URL, so a name that is encoded twice or not
    // decoded would fail the checks below.
    const QString file = platform::programFolder() + "/50% & more.txt";
    // The temporary QFile closes at the end of the statement and leaves an empty file.
    QFile(file).open(QIODevice::WriteOnly);
    EXPECT_TRUE(PerformVerb("cut", {file}));
    const QMimeData *cut = QGuiApplication::clipboard()->mimeData();
    EXPECT_EQ(cut->urls(), QList{QUrl::fromLocalFile(file)});
    EXPECT_TRUE(cut->data("x-special/gnome-copied-files").startsWith("cut\nfile:///"));
    // Has to come before the delete, which then uses Trash in the program folder, where the check
    // below looks; the variables stay changed for the rest of the process.
    for (const char *home : {"HOME", "XDG_DATA_HOME"}) // another disk would have a trash of its own
        qputenv(home, platform::programFolder().toUtf8());
    EXPECT_TRUE(PerformVerb("delete", {file}));
    EXPECT_FALSE(QFile::exists(file));
    EXPECT_TRUE(QFile::exists(platform::programFolder() + "/Trash/files/50% & more.txt"));
    // Three refusals: a file that is already gone, an unknown verb and an empty list.
    EXPECT_FALSE(PerformVerb("delete", {file}));
    EXPECT_FALSE(PerformVerb("explode", {file}));
    EXPECT_FALSE(PerformVerb("copy", {}));
}
