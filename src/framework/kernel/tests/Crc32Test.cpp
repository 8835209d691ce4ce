/*
 * Checks the usual CRC-32 of a stream, read from its position to its end, and a running state that
 * starts at zero and takes text in pieces.
 */
#include "print.h"
#include "zqUtils/CRC32.h"
#include <QBuffer>
#include <gtest/gtest.h>

TEST(Crc32, IsTheUsualOneOrStartsAtZero)
{
    QByteArray digits("123456789");
    QBuffer stream(&digits);
    stream.open(QIODevice::ReadOnly);
    EXPECT_EQ(zqUtils::CalcCRC32ForStream(stream), 0xCBF43926);
    EXPECT_EQ(zqUtils::CalcCRC32ForStream(stream), 0u); // at its end

    quint32 state = 0;
    zqUtils::CalcCRC32("a", state);
    zqUtils::CalcCRC32({}, state);
    zqUtils::CalcCRC32("bc", state);
    EXPECT_EQ(state, 0xCA6598D0);
    EXPECT_EQ(zqUtils::CalcCRC32ForFile("/nowhere"), ~0u);
}
