/*
 * Writes a backup in an older file format byte by byte and checks that the engine can read,
 * convert and restore it. The fixture's constructor puts down the header, addEntry appends one
 * packed file to the same bytes and saves the backup anew, and the tests then run the engine on
 * the result. Two tests cover the conversion, with a password and with databases, and the last
 * covers an older table of backups. What goes into the program's own folder has to be removed by
 * hand, as the temporary folder doesn't hold it.
 */
#include "Vault.h"
#include "Vaultcommon/BackupList.h"
#include "jxFactory/uPackers.h"
#include "zqExport/WrappedDataKBMT.h"
#include "zqUtils/uTools.h"
#include <QDataStream>
#include <QtEndian>

class OldFormats : public Vault
{
protected:
    OldFormats()
    {
        writeFile(edition, "[Backup]\nOldKey=12345678\n");
        QDir().mkpath(root.filePath("out"));
        // Must precede the first number, as QDataStream is big-endian by default.
        stream.setByteOrder(QDataStream::LittleEndian);
        const QByteArray name = scrambled("Release"), comment = scrambled("Caf\xe9");
        // The length is given because a zero byte follows the seventh character, where a plain
        // literal would end.
        raw(QByteArray("KTB VFM\0........", 16));
        // 60 is read back as the revision and 39813.5 as the date: 39813 days after 30 December
        // 1899 is 31 December 2008, and the half is noon.
        stream << 900 << 60 << 39813.5 << 3 << 2 << int(name.size()) << int(comment.size()) << 1;
        raw("gap.." + name + comment + '.');
    }
    ~OldFormats() override { QFile::remove(edition); }

    // The key is the OldKey of edition.ini read backwards.
    static QByteArray scrambled(const QByteArray &text) { return zqUtils::XorEncode("87654321", text); }
    // Writes the bytes bare, where << would put their length first.
    void raw(const QByteArray &more) { stream.writeRawData(more.constData(), int(more.size())); }

    void addEntry(quint8 type, const QString &file, QByteArray contents, const QByteArray &password = {})
    {
        QBuffer source(&contents), packed;
        source.open(QIODevice::ReadOnly);
        packed.open(QIODevice::ReadWrite);
        jxFactory::Pack(source, packed);
        // The first 14 packed bytes are left out; the four at offset 2 go into the entry's header
        // instead.
        QByteArray block = packed.data().sliced(14);
        // Encryption comes after packing and works in place, so the size written below holds with
        // or without a password.
        if (!password.isEmpty())
            jxFactory::Rc4(password).apply(block.data(), block.size());
        const QByteArray name = scrambled(QString(file).replace(u'/', u'\\').toUtf8());
        stream << int(contents.size()) << qFromLittleEndian<quint32>(packed.data().constData() + 2) << int(block.size()) << int(name.size()) << 2
               << !password.isEmpty() << type << qint64(0);
        raw(name);
        if (type == 2) {
            raw(".....");
            stream << 1 << 2;
            raw("ABB");
        }
        raw("xx" + block);
        writeFile(backup, bytes);
    }

    const QString edition = platform::programFile("BIN/edition.ini");
    // Must stay above the stream, which is built with a pointer to it.
    QByteArray bytes;
    QDataStream stream{&bytes, QIODevice::WriteOnly};
};

TEST_F(OldFormats, ABackupIsConvertedWithTheRightPassword)
{
    configure(ListEntity);
    addEntry(1, data + "/words.lst", "from long ago", "secret");
    addEntry(3, "%COREPATH%/DB/unknown.qmt", "", "secret");
    const auto info = ReadBackupInfo(backup);
    ASSERT_TRUE(info);
    EXPECT_EQ(std::tie(info->comment, info->revision, info->date), std::tuple(u"Café"_s, u"60"_s, QDateTime({2008, 12, 31}, {12, 0})));
    EXPECT_TRUE(info->encrypted);

    // No handler is set yet, so the run has to fail instead of asking.
    EXPECT_THAT(errorOfRun(Restore), Has("incorrect password")) << "with nobody to ask";
    QStringList answers{"wrong", "secret"};
    int complaints = 0;
    handlers[AskForPasswordEvent] = [&](InamedValues &values) { values.SetValue("password", answers.takeFirst()); };
    handlers[DisplayMsgEvent] = [&](InamedValues &) { ++complaints; };
    EXPECT_EQ(errorOfRun(Restore), "");
    EXPECT_EQ(complaints, 1);
    EXPECT_EQ(readFile(list), "from long ago");
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm"));

    // Both answers are used up by now, so this run must fail before it asks for a password.
    writeFile(backup, bytes.chopped(1));
    EXPECT_THAT(errorOfRun(Restore), AllOf(Has("Error converting the backup file"), Has("Backup file is corrupted")));
}

TEST_F(OldFormats, DatabasesAreUpdatedMergedAndCopiedIntoTheNewFormat)
{
    const QString old = SignedSchema + "CREATE SEQUENCE IDS; CREATE TABLE DROPPED (A INT); INSERT INTO DROPPED VALUES (1);"
                                       "CREATE TABLE NOTES (TEXT VARCHAR(20) CHARACTER SET NONE, PRICE NUMERIC(18, 2), BODY BLOB SUB_TYPE TEXT);";
    // The hex text is "été chaud" in single bytes; the new column holds five characters, so "été
    // c" is left. The price has too many digits for a double, and the generator's value exceeds 32
    // bits.
    addEntry(2, data + "/notes.qdb", databaseBackup(old + "SET GENERATOR IDS TO 5000000000;"
                                                          "INSERT INTO NOTES VALUES (x'E974E9206368617564', 1234567890123456.78, 'long');"));
    addEntry(5, "%COREPATH%/DB/more.qdb", databaseBackup(old + "SET GENERATOR IDS TO 7; INSERT INTO NOTES VALUES ('more', NULL, NULL);"));
    EXPECT_EQ(errorOfRun(Restore), "Unable to find conversion data");
    EXPECT_EQ(state(), "saved|saved");

    addObject(templates, "Notes", {{"item_type", "SQL"}, {"filename", "Notes.QDB"}, {"revision", 2}}, "UPDATE NOTES SET BODY = BODY || 'er';");
    // The quoted name contains the separator itself and isn't in the backup, which must not stop
    // the merge.
    addObject(templates, "Notes", {{"item_type", "CONVERT"}, {"filename", "Notes.QDB"}, {"format", "firebird"}, {"revision", 70},
                                   {"mergewith", "\"no;ne.qdb\";more.qdb"}},
              "SET SQL DIALECT 3; CREATE DATABASE '%TgtDB%' USER 'SYSDBA';" + SignedSchema.toUtf8()
                  + "CREATE SEQUENCE IDS; CREATE TABLE NOTES (TEXT VARCHAR(5), PRICE NUMERIC(18, 2), BODY BLOB SUB_TYPE TEXT);\n"
                    "/***SORVANE DATA MIGRATION***/\nUPDATE NOTES SET PRICE = 1 WHERE PRICE IS NULL;");
    // This isn't valid SQL: it would fail if run, but the conversion already stands at revision
    // 70.
    addUpdate(70, "not run");
    addUpdate(71, "ALTER TABLE NOTES ADD STARS INT DEFAULT 5 NOT NULL;");
    ASSERT_EQ(errorOfRun(Restore | Update), "");
    EXPECT_EQ(rowsOf(database, "SELECT TEXT, CAST(PRICE AS VARCHAR(30)), BODY, STARS, GEN_ID(IDS, 0) FROM NOTES ORDER BY PRICE DESC"),
              u"été c,1234567890123456.78,longer,5,5000000000;more,1.00,,5,5000000000"_s);
    EXPECT_THAT(files(), ElementsAre("Notes.QDB", "Words.lst", "b.vfm"));
}

TEST_F(OldFormats, TheOldListIsTakenOverOnce)
{
    addEntry(1, list, "words");
    const QString table = platform::programFile("BIN/vfmfiles.mt");
    // The first row names the columns. One file listed doesn't exist and must be dropped.
    zqExport::KBMTSaveToFileEx(table, {{"filename", "filesize", "park"}, {{root.filePath("gone"), 1, false}, {backup, 1, true}}});
    const QList<BackupInfo> listed = LoadBackupList();
    ASSERT_EQ(listed.size(), 1);
    EXPECT_TRUE(listed[0].fileName == backup && listed[0].parked);
    DeleteBackupFile(backup);
    EXPECT_TRUE(LoadBackupList().isEmpty());
    QFile::remove(table);
}
