#include "print.h"
#include "zqBase/uDebugLogs.h"
#include "zqBase/uHandlesList.h"
#include "zqBase/StreamSearch.h"
#include "zqUtils/uTools.h"
#include <QTemporaryDir>
#include <QBuffer>
#include <gmock/gmock.h>

using namespace zqUtils;

TEST(Tools, TextsAreEncodedAndDecoded)
{
    EXPECT_EQ(StripScheme("abc://x/y"), "x/y");
    EXPECT_EQ(StripScheme("x/y"), "x/y");

    QByteArray every;
    for (int byte = 1; byte < 256; ++byte)
        every += char(byte);
    EXPECT_EQ(URLEncode("a b#'<>\r\n\x7F\xC3"), "a%20b%23%27%3C%3E%0D%0A%7F%C3");
    EXPECT_EQ(URLEncode("%&=?+\"~"), "%&=?+\"~");
    EXPECT_EQ(URLEncode("a b", true), "%61%20%62");
    EXPECT_EQ(URLDecode(URLEncode(every, true)), every);
    EXPECT_EQ(URLDecode("a+b%41%zz%00"), "a bA");
    EXPECT_EQ(URLDecode("a%4"), "a\x04");

    EXPECT_EQ(XorEncode("", "AB"), "4142");
    EXPECT_EQ(XorEncode("key", "Site 1"), "380c0d0e4548");
    EXPECT_EQ(XorDecode("key", "380c0d0e4548"), "Site 1");
    EXPECT_EQ(XorDecode("", "41zz4"), "A ");
}

TEST(Tools, RecentTextsComeFirst)
{
    QStringList list;
    for (const char *text : {"a", "b", "A", "c"})
        AddRecentString(list, text, 2);
    EXPECT_EQ(list, QStringList({"c", "a"}));
}

TEST(Tools, WindowsAreToldOnceEach)
{
    auto &list = zqBase::GroupsHandlesList();
    for (int handle : {5, 0, 3, 5, 4})
        list.AddHandle(handle);
    list.DeleteHandle(4);
    QList<int> called;
    list.ForEach([&](platform::Handle handle) {
        called.append(int(handle));
        list.DeleteHandle(handle);
        throw std::runtime_error("gone");
    });
    EXPECT_THAT(called, testing::ElementsAre(5, 3));
}

TEST(Tools, EventsAreAppendedToTheLog)
{
    QTemporaryDir folder;
    zqBase::TEventLog log;
    log.FileName = folder.filePath("event.log");
    log.WriteEventString("not enabled");
    EXPECT_FALSE(QFile::exists(log.FileName));
    log.Enabled = true;
    log.DateTimeFormat = "'at'";
    log.WriteEventString("send Login");
    log.WriteEventString("Disconnect");
    QFile file(log.FileName);
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    EXPECT_EQ(file.readAll(), "at send Login\r\nat Disconnect\r\n");
}

TEST(StreamSearch, FindsWhatLiesAcrossBlocks)
{
    for (const int blockSize : {1, 3, 4, 100}) {
        QBuffer stream;
        stream.setData("--BE--BEGIN.BEGIN--");
        stream.open(QIODevice::ReadOnly);
        EXPECT_EQ(zqBase::FindNext(stream, "BEGIN", blockSize), 6) << blockSize;
        EXPECT_EQ(stream.pos(), 11);
        EXPECT_EQ(zqBase::FindNext(stream, "BEGIN", blockSize), 12) << blockSize;
        EXPECT_EQ(zqBase::FindNext(stream, "BEGIN", blockSize), std::nullopt);
    }
}
