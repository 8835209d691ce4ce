/*
 * Checks that the registry keys are built below the root named in the edition's INI file.
 */
#include "print.h"
#include "platform/system/Application.h"
#include "platform/system/IniFile.h"
#include "zqBase/uKernelConsts.h"
#include <QDir>
#include <gtest/gtest.h>

TEST(KernelConsts, KeysStandBelowTheEditionsRoot)
{
    QDir(platform::programFolder()).mkpath(QStringLiteral("BIN"));
    platform::IniFile edition(platform::programFolder() + QStringLiteral("/BIN/Edition.ini"));
    edition.setValue(QStringLiteral("Registry"), QStringLiteral("Root"), QStringLiteral("Software\\Other"));
    // Must be on disk before the first key is asked for, as the root is read from this file.
    edition.save();
    EXPECT_EQ(zqBase::RegMainKey(), "Software\\Other");
    EXPECT_EQ(zqBase::RegEmergencyKey(), "Software\\Other\\Core\\Emergency");
    EXPECT_EQ(zqBase::RegDefaultProfileKey(), "Software\\Other\\Profiles\\default");
}
