#include "platform/objects/Exception.h"
#include "print.h"
#include "zqUtils/PatternFormat.h"
#include "zqUtils/ValueFormat.h"
#include <QScopeGuard>
#include <gmock/gmock.h>

using namespace zqUtils;

TEST(ValueFormat, StoresEachTypeAsItsBytes)
{
    const struct { QVariant value; int type; const char *hex; } cases[] = {
        {{}, EmptyValue, ""},
        {QVariant::fromValue(nullptr), NullValue, ""},
        {QVariant::fromValue(qint16(-2)), 2, "feff"},
        {0x01020304, 3, "04030201"},
        {0.5f, 4, "0000003f"},
        {0.5, 5, "000000000000e03f"},
        {QDateTime(QDate(1899, 12, 31), QTime(12, 0)), 7, "000000000000f83f"},
        {QDateTime(QDate(1899, 12, 29), QTime(6, 0)), 7, "000000000000f4bf"},
        {QDateTime(QDate(2024, 2, 29), QTime(23, 59, 59, 999)), 7, nullptr},
        {QString("a€"), 8, "6100ac20"},
        {true, 11, "ffff"},
        {QVariant::fromValue(qint8(-1)), 16, "ff"},
        {QVariant::fromValue(quint8(255)), 17, "ff"},
        {QVariant::fromValue(quint16(1)), 18, "0100"},
        {4000000000u, 19, "00286bee"},
        {qint64(-1), 20, "ffffffffffffffff"},
        {QByteArray("a\0b", 3), 0x2011, "610062"},
    };
    for (const auto &c : cases) {
        const QByteArray bytes = VariantToStream(c.value);
        EXPECT_EQ(StoredTypeOf(c.value), c.type);
        if (c.hex) {
            EXPECT_EQ(bytes.toHex(), c.hex) << c.type;
        }
        EXPECT_EQ(StreamToVariant(bytes, c.type), c.value) << c.type;
    }
}

TEST(ValueFormat, ReadsOtherTypesAndRefusesTheRest)
{
    EXPECT_EQ(StreamToVariant(QByteArray::fromHex("3930000000000000"), Currency), 1.2345);
    EXPECT_EQ(StreamToVariant(QByteArray("a\0b", 3), NarrowText), QVariant("a"));
    EXPECT_EQ(StreamToVariant(QByteArray("a\0\0\0b\0", 6), WideText), QVariant("a"));
    EXPECT_EQ(StreamToVariant(QByteArray::fromHex("00000100"), Boolean), false);
    EXPECT_THROW(StreamToVariant("abc", Integer), Exception);
    EXPECT_THROW(StreamToVariant("abc", 12), Exception);
    EXPECT_THROW(VariantToStream(QStringList{"a"}), Exception);
}

TEST(ValueFormat, ReadsMomentsWrittenByTheYearFirst)
{
    const struct { const char *text; QDateTime expected; } cases[] = {
        {"2026-03-09 14:05:07", QDateTime(QDate(2026, 3, 9), QTime(14, 5, 7))}, {" 2026-3-9  4:5 ", QDateTime(QDate(2026, 3, 9), QTime(4, 5))},
        {"2026-03-09", QDate(2026, 3, 9).startOfDay()}, {"2026-02-30", {}}, {"2026-03-09 24:00", {}}, {"26-03-09", {}}, {"2026-03-09x", {}}, {"", {}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(ReadMoment(c.text), c.expected) << c.text;
}

TEST(ValueFormat, KnowsDaysThatBeginAtOne)
{
    const QByteArray before = qgetenv("TZ");
    const auto restore = qScopeGuard([&] { before.isNull() ? qunsetenv("TZ") : qputenv("TZ", before); });
    qputenv("TZ", "Africa/Cairo"); // summer time began at midnight
    const QDateTime first = QDate(2010, 4, 30).startOfDay();
    ASSERT_EQ(first.time(), QTime(1, 0));
    EXPECT_EQ(ReadMoment("2010-04-30"), first);
    EXPECT_EQ(FromDays(ToDays(QDate(2010, 4, 29).startOfDay()) + 1), first);
    EXPECT_EQ(FormatDate("c", first, QLocale("en_GB")), "30/04/2010");
}
