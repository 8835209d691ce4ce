/*
 * Checks the small helpers for mail addresses, style files, FTP options and thread priority. The
 * address tests run over tables and print the entry that fails. The style test is a sequence: each
 * expectation rests on the registry value and the files that the steps before it have left.
 */
#include "platform/network/Ftp.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "platform/threads/Priority.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqVaxoUtils/FtpOptions.h"
#include "zqVaxoUtils/uzqTools.h"
#include <QDir>
#include <gmock/gmock.h>
#include <thread>

using namespace zqVaxoUtils;

TEST(KernelTools, TellRightMailAddresses)
{
    // A domain may hold letters beyond ASCII, the part before the @ may not. A percent sign needs
    // both its digits: "%2F" passes, "%2" fails.
    const struct { const char *address; bool valid; } cases[] = {
        {"a@b.test", true},      {"A.b-c+d%2F@x-y.b1.test", true}, {"me@127.0.0.1", true}, {"me@host", true}, {"a..b@c.test", false},
        {"a@b.1test", false},    {" a@b.test", false},            {"a@b.test\n", false}, {".a@b.test", false}, {"a%2@b.test", false},
        {"a@b-.test", false}, {"info@müller.de", true},   {"müller@b.test", false},    {"a@b@c.test", false},           {"", false},
    };
    for (const auto &c : cases)
        EXPECT_EQ(ValidateEMail(c.address), c.valid) << c.address;
}

TEST(KernelTools, SplitMailAddresses)
{
    // Blanks separate plain entries, yet words before an address in angle brackets are its name
    // and go. Without brackets, "Ann" stays as an entry of its own.
    const struct { const char *list; QStringList addresses; } cases[] = {
        {"a@a.test; b@b.test,c@c.test d@d.test", {"a@a.test", "b@b.test", "c@c.test", "d@d.test"}},
        {"Herr Rose <a@a.test>; \"Lee, Ann\" <b@b.test>, <c@c.test>", {"a@a.test", "b@b.test", "c@c.test"}},
        {"a@a.test Ann <b@b.test>", {"a@a.test", "b@b.test"}},
        {"a@a.test\u00A0, b@b.test", {"a@a.test", "b@b.test"}},
        {"Ann a@a.test", {"Ann", "a@a.test"}},
        {"M\u00FCller, Ann <a@a.test>; 'b@b.test' <b@b.test>", {"a@a.test", "b@b.test"}},
        {"aa.test, Bob <b@b.test>", {"aa.test", "b@b.test"}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(SplitEMails(c.list), c.addresses) << c.list;
}

TEST(KernelTools, FindTheChosenStyle)
{
    const QString templates = platform::programFile("Templates") + "/";
    EXPECT_EQ(GetCSSFilename(), templates + "default.css");
    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "Style", "blue sky.css");
    EXPECT_EQ(GetCSSFilename(), templates + "default.css"); // it was deleted
    QDir().mkpath(templates);
    platform::writeFile(templates + "blue sky.css", "");
    EXPECT_EQ(GetCSSFilename(), templates + "blue sky.css");
    EXPECT_TRUE(GetCSSFilename(true).endsWith("/blue%20sky.css"));
    // The file must exist, or the fallback below would prove no more than that a file wasn't
    // found.
    platform::writeFile(platform::programFile("private.txt"), "");
    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "Style", "../private.txt"); // of a backup that somebody has sent
    EXPECT_EQ(GetCSSFilename(), templates + "default.css");
}

TEST(FtpOptions, MayBeCopiedWithBlanks)
{
    platform::FtpClient client;
    // The scheme goes from the host as well as the blanks.
    zqVaxoUtils::ApplyFtpOptions(client, {.Host_Name = " ftp://a.test ", .Host_Port = "2121 ", .User_Name = "ann "});
    EXPECT_EQ(client.host, "a.test");
    EXPECT_EQ(client.port, 2121);
    EXPECT_EQ(client.user, "ann");
}

TEST(Priority, IsTheThreadsOwn)
{
    const auto before = platform::GetPriority();
    // Joined before the last check, so a priority shared by the whole process would show there.
    std::jthread([] {
        EXPECT_TRUE(platform::SetPriority(platform::tpIdle));
        EXPECT_EQ(platform::GetPriority(), platform::tpIdle);
    }).join();
    EXPECT_EQ(platform::GetPriority(), before);
}
