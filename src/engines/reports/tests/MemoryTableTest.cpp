/*
 * Checks that tables saved by KBMTSaveToFileEx can be read back, byte layout and older layouts
 * included. The tests save a table, cut up or alter its bytes, and load the result from the same
 * file. Loading has two ways to fail: it returns false for a file it doesn't accept and throws for
 * a damaged one.
 */
#include "platform/system/Files.h"
#include "print.h"
#include "zqExport/WrappedDataKBMT.h"
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace zqExport;

namespace {

class MemoryTables : public testing::Test
{
protected:
    MemoryTable loaded(const QByteArray &bytes) const
    {
        // Replaces the file that was saved before, so a test must have read its bytes already.
        platform::writeFile(m_file, bytes);
        MemoryTable table;
        EXPECT_TRUE(KBMTLoadFromFileEx(m_file, table));
        return table;
    }

    const MemoryTable m_table{{"ID", "Name", "Ok", "Rate", "Icon", "Day"},
                              {{5, QStringLiteral("\u0416"), true, 0.5, QByteArray("\0x", 2), QDateTime(QDate(2007, 11, 23), QTime(14, 5, 9, 7))},
                               {-1, QVariant::fromValue(nullptr), false, 0.0, QByteArray(), QDate(2007, 11, 23).startOfDay()}}};
    // Must stand before m_file, whose initial value needs the folder.
    QTemporaryDir m_folder;
    const QString m_file = m_folder.filePath("a.qmt");
};

TEST_F(MemoryTables, AreReadBack)
{
    KBMTSaveToFileEx(m_file, m_table);
    const MemoryTable table = loaded(platform::readFile(m_file));
    EXPECT_EQ(table.fields, m_table.fields);
    EXPECT_EQ(table.rows, m_table.rows);
    EXPECT_EQ(table.value(0, u"rate"), 0.5);
    EXPECT_FALSE(table.value(0, u"none").isValid());

    // With OwnFields the table keeps its columns, finds them regardless of case, and loses its old
    // row.
    MemoryTable own{{"name", "More"}, {{1, 2}}};
    EXPECT_TRUE(KBMTLoadFromFileEx(m_file, own, OwnFields));
    EXPECT_EQ(own.rows.size(), 2);
    EXPECT_EQ(own.rows[0][0], QStringLiteral("\u0416"));
}

TEST_F(MemoryTables, HaveAHeader)
{
    TableHeader header;
    header.dataVersion = 0x0102;
    header.timeStamp = QDateTime(QDate(1, 1, 2), QTime(0, 0, 1));
    header.blockVersion = 3;
    header.block = "block";
    KBMTSaveToFileEx(m_file, {{"a"}, {}}, header);
    const QByteArray file = platform::readFile(m_file);
    // The last four bytes are 45 in little-endian order, the place where the data starts.
    EXPECT_EQ(file.first(16).toHex(), "4b5442204b424d54" "0000" "0002" "2d000000");
    // The timestamp is split: one second is stored as 1000 milliseconds, and 2 January of year 1
    // as day 2.
    EXPECT_EQ(file.sliced(20, 25).toHex(), "14000000" "0201" "e8030000" "02000000" "0300" "05000000" "626c6f636b");
    EXPECT_EQ(file.sliced(45, 7).toHex(), "54504630" "03fb00");

    MemoryTable table;
    // Despite its name, returning false stops the loading. It does so only if time and block were
    // read back correctly.
    const auto refuse = [&](const TableHeader &found) { return found.timeStamp != header.timeStamp || found.block != "block"; };
    EXPECT_FALSE(KBMTLoadFromFileEx(m_file, table, StoredFields, refuse));
    EXPECT_TRUE(table.fields.isEmpty());
}

TEST_F(MemoryTables, OlderFilesAreRead)
{
    KBMTSaveToFileEx(m_file, m_table);
    const QByteArray file = platform::readFile(m_file), data = file.sliced(40), crc = file.sliced(16, 4), start = file.first(10);
    EXPECT_EQ(loaded(data).rows, m_table.rows);
    // The offset covers everything before the data: 10 + 2 + 4 + 4 is 20, or 14 in hexadecimal;
    // four more bytes below make it 18.
    EXPECT_EQ(loaded(start + QByteArray::fromHex("0001" "14000000") + crc + data).rows, m_table.rows);
    EXPECT_EQ(loaded(start + QByteArray::fromHex("0201" "18000000" "00000000") + crc + data).rows, m_table.rows);
}

TEST_F(MemoryTables, DamagedFilesAreRefused)
{
    KBMTSaveToFileEx(m_file, m_table);
    const QByteArray file = platform::readFile(m_file);
    MemoryTable table{{"kept"}, {{1}}};
    // Too short, of another kind, or with an unknown version: these return false.
    for (const QByteArray &bytes : {file.first(5), QByteArray("other"), QByteArray(file).replace(10, 2, "\0\3", 2)}) {
        platform::writeFile(m_file, bytes);
        EXPECT_FALSE(KBMTLoadFromFileEx(m_file, table));
    }
    // These are recognised but cut off or altered, so they throw. The table must keep its old row
    // either way.
    for (const QByteArray &bytes : {file.chopped(1), file.first(30), QByteArray(file).replace(60, 1, "?"), file.sliced(40).chopped(3)}) {
        platform::writeFile(m_file, bytes);
        EXPECT_THROW(KBMTLoadFromFileEx(m_file, table), Exception) << bytes.size();
    }
    EXPECT_EQ(table.rows, QList<QVariantList>{{1}});
    try {
        platform::writeFile(m_file, file.chopped(1));
        KBMTLoadFromFileEx(m_file, table);
    } catch (const EDataCRCError &error) {
        EXPECT_EQ(error.text(), "CRC error.");
    }
}

} // namespace
