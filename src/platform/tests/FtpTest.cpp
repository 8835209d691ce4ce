#include "FtpServer.h"
#include "platform/network/Ftp.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace platform;

TEST(Ftp, ListingsAreRead)
{
    const struct { const char *line, *expected; } cases[] = {
        {"total 14", "none"},
        {"+i1234.5678,m1000000000,r,s42,\tindex.html\r", "index.html|||file|42|2001-09-09 01:46"},
        {"+i1234.5678,r,", "none"},
        {"-rw-r--r--   1 owner group   1234 Jan 15 10:30 a b -> c.html", "a b -> c.html||rw-r--r--|file|1234|2026-01-15 10:30"},
        {"-rw-r--r--+ 12 may 5368709120 Dec 31  9:05 /pub/Mar 1 2005 x", "Mar 1 2005 x||rw-r--r--|file|5368709120|2025-12-31 09:05"},
        {"-rw-r--r-- 1 owner group 1 Jun 2 00:30 a", "a||rw-r--r--|file|1|2026-06-02 00:30"}, // where the server is, it is tomorrow
        {"-rw-r--r-- 1 owner group 1 Jun 3 00:30 a", "a||rw-r--r--|file|1|2025-06-03 00:30"},
        {"drwxr-xr-x 2 owner group 512 Mar 1 2005 pub", "pub||rwxr-xr-x|folder|512|2005-03-01 00:00"},
        {"lrwxrwxrwx 1 0 0 11 Feb 30 2005 www -> /var/htdocs", "www|/var/htdocs|rwxrwxrwx|folderfile|11|"},
        {"-rw-r--r-- 1 owner group ? Jan 15 2004 a", "a||rw-r--r--|file|-1|2004-01-15 00:00"},
        {"-rw-r--r-- 1 owner group 1 Jan 15 soon a", "none"},
        {"01-15-05  12:05AM  <DIR>  my images", "my images|||folder|0|2005-01-15 00:05"},
        {"12-31-1999  12:15PM  1024 a.txt", "a.txt|||file|1024|1999-12-31 12:15"},
        {"CORE.DIR;1  1  8-SEP-1996 16:09 [SYSTEM]", "CORE|||folder|0|1996-09-08 16:09"},
    };
    for (const auto &c : cases) {
        const auto e = FtpParse(c.line, FtpPadding(c.line), QDate(2026, 6, 1));
        const QByteArray got = !e ? "none" : QByteArrayList{e->Name, e->Link, e->Mode, QByteArray(e->TryCwd ? "folder" : "") + (e->TryRetr ? "file" : ""),
                                                            QByteArray::number(e->Size), e->MTime.toString("yyyy-MM-dd hh:mm").toLatin1()}.join('|');
        EXPECT_EQ(got, c.expected) << c.line;
    }
    const QByteArray padded = "-rw-r--r-- 1 a b 1 Jan 15 10:30   a", name = "-rw-r--r-- 1 a b 1 Jan 15 10:30    b";
    EXPECT_EQ(FtpParse(name, FtpPadding("total 2\r\n" + name + "\r\n" + padded))->Name, " b") << "a blank of its own";
}

TEST(Ftp, PortsAreReadInAnyDigits)
{
    for (const auto &[typed, port] : {std::pair("2121", 2121), {"۲۱۲۱", 2121}, {"ftp", 21}})
        EXPECT_EQ(platform::ftpPort(typed), port) << typed;
}

TEST(Ftp, FilesTravelAndFailuresAreTold)
{
    const QTemporaryDir remote, local;
    QDir(remote.path()).mkdir("a b");
    FtpServer server(remote.path());
    FtpClient client;
    client.host = "127.0.0.1";
    client.port = server.port();
    client.user = "ann";
    client.password = "wrong";
    QStringList lines;
    client.onLine = [&](const QString &line) { lines += line; };
    EXPECT_FALSE(client.open());
    EXPECT_EQ(client.replyText(), "530 Login incorrect.");
    client.password = "s3cret";
    ASSERT_TRUE(client.open() && client.changeFolder("a b"));
    int keepsAlive = 0;
    socklen_t size = sizeof keepsAlive;
    EXPECT_TRUE(!getsockopt(client.socket(), SOL_SOCKET, SO_KEEPALIVE, &keepsAlive, &size) && keepsAlive);
    EXPECT_FALSE(client.changeFolder("missing"));
    EXPECT_EQ(client.replyCode(), 550);
    EXPECT_FALSE(client.changeFolder("x\r\nDELE y"));
    EXPECT_FALSE(client.command({"SITE CHMOD 644 x"}));
    server.intercept([](FtpServer::Session &s) { return s.verb == "RNFR" && s.say("550 The file is locked"); });
    EXPECT_FALSE(client.command({"RNFR a", "RNTO b"}));
    EXPECT_EQ(client.replyText(), "550 The file is locked");
    server.intercept({});
    EXPECT_EQ(client.folder(), "/a b");
    EXPECT_EQ(lines.count("230 Welcome"), 1) << "a refusal ends no connection";

    const QString file = local.filePath("page");
    const QByteArray name = file.toUtf8();
    writeFile(file, "one\ntwo");
    ASSERT_TRUE(client.upload(name, "50% #1.htm"));
    EXPECT_EQ(readFile(remote.filePath("a b/50% #1.htm")), "one\ntwo");
    EXPECT_TRUE(client.list().value_or("").contains(" 50% #1.htm"));
    writeFile(file, "ONE");
    EXPECT_FALSE(client.download("missing", name));
    EXPECT_EQ(readFile(file), "ONE");
    EXPECT_TRUE(client.download("/a b/50% #1.htm", name, 3));
    EXPECT_EQ(readFile(file), "ONE\ntwo");
    EXPECT_TRUE(client.download("50% #1.htm", name));
    EXPECT_EQ(readFile(file), "one\ntwo");

    writeFile(file, "ONE\nTWO three");
    EXPECT_TRUE(client.upload(name, "/a b/50% #1.htm", 7));
    EXPECT_EQ(readFile(remote.filePath("a b/50% #1.htm")), "one\ntwo three");
    EXPECT_EQ(client.size("50% #1.htm"), 13);

    writeFile(file, QByteArray(2 << 20, 'x'));
    server.intercept([&](FtpServer::Session &s) {
        return s.verb == "STOR" && s.transfer([&] { writeFile(remote.filePath("a b/long"), FtpServer::receive(s.data).first(1 << 20)); });
    });
    EXPECT_FALSE(client.upload(name, "long"));
    EXPECT_EQ(client.replyText(), "Only 1048576 of 2097152 bytes have arrived. A firewall may cut off long files.");
    EXPECT_TRUE(client.uploadBegan() && client.upload(name, "long", 1 << 20));
    EXPECT_EQ(client.size("long"), 2 << 20);
    server.intercept({});

    // A new connection whose first transfer had a whole path still lists the folder that is asked for.
    client.close();
    EXPECT_FALSE(client.isOpen());
    EXPECT_TRUE(client.download("/a b/50% #1.htm", name));
    EXPECT_TRUE(client.isOpen());
    EXPECT_TRUE(client.listOf("/a b", false).value_or("").contains(" 50% #1.htm"));
    client.close();
    EXPECT_TRUE(client.download("/a b/50% #1.htm", name));
    EXPECT_EQ(client.size("/a b/50% #1.htm"), 13);
    EXPECT_TRUE(!client.listOf("/missing", false) && client.replyCode() == 550) << client.replyCode();

    server.intercept([](FtpServer::Session &s) {
        return s.verb == "EPSV" ? s.say("229 Passive (|||1|)") : s.verb == "PASV" && s.say("227 Passive (127,0,0,1,0,1)"); // where nobody listens
    });
    EXPECT_FALSE(client.list() || client.replyText().contains("firewall")) << "which has let files pass before";
    ASSERT_TRUE(client.open());
    EXPECT_TRUE(!client.list() && client.replyText().contains("firewall")) << client.replyText();

    server.intercept([](FtpServer::Session &s) { return s.verb == "RNFR" && s.hangUp(); });
    EXPECT_FALSE(client.command({"RNFR a"}));
    EXPECT_EQ(client.replyText(), "The server has closed the connection.");

    client.abort();
    EXPECT_FALSE(client.list());
    EXPECT_EQ(lines.count("> OPTS UTF8 ON"), lines.count("230 Welcome"));
    EXPECT_TRUE(lines.contains("> PASS *Hidden*"));
    EXPECT_FALSE(lines.join(u' ').contains("s3cret") || lines.join(u' ').contains("DELE"));
}
