#include "print.h"
#include "platform/system/Application.h"
#include "platform/system/IniFile.h"
#include <QFile>
#include <gtest/gtest.h>

using platform::IniFile;

TEST(IniFile, KeepsTextsAndOrder)
{
    const QString path = platform::programFolder() + QStringLiteral("/x.ini");
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write("lost=1\r\n[S]\r\nRoot=Software\\Sorvane, \"x\" %20 = y \r\n;c=3\r\n\r\nalone\r\n[T]\r\n");
    file.close();

    IniFile ini(path);
    EXPECT_EQ(ini.toText(), "[S]\nRoot=Software\\Sorvane, \"x\" %20 = y \nalone\n\n[T]\n\n");
    EXPECT_EQ(ini.value(QStringLiteral("s"), QStringLiteral("ROOT")), "Software\\Sorvane, \"x\" %20 = y ");
    EXPECT_EQ(ini.value(QStringLiteral("T"), QStringLiteral("Root"), QStringLiteral("none")), "none");
    ini.setValue(QStringLiteral("U"), QStringLiteral("k"), QStringLiteral("v"));
    ini.setValue(QStringLiteral("s"), QStringLiteral("root"), QStringLiteral("5"));
    ini.removeValue(QStringLiteral("S"), QStringLiteral("ALONE"));
    ini.removeSection(QStringLiteral("t"));
    ini.save();
    EXPECT_EQ(IniFile(path).toText(), "[S]\nRoot=5\n\n[U]\nk=v\n\n");
}
