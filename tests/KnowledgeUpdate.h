/*
 * Builds a signed update in memory and serves its two files from a test's web server. publish()
 * makes a small database, backs it up, packs the table, and describes both in a list with
 * checksums, which it then signs. editionLines() gives the public key that belongs to that
 * signature, and installedVariables() reads the program's own database to show what has arrived
 * there. Set the fields before calling publish(), which uses their values at that moment.
 */
#pragma once
// A knowledge base as its publisher offers it: a new value in the search engines' database, and a packed table.
#include "WebServer.h"
#include "platform/database/Database.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Signature.h"
#include "zqUtils/CRC32.h"
#include <QCryptographicHash>
#include <QTemporaryDir>

struct KnowledgeUpdate
{
    // As upper-case hexadecimal without leading zeros: 0x0000AB12 gives "AB12".
    static QByteArray crc(const QByteArray &bytes)
    {
        quint32 state = ~0u;
        zqUtils::CalcCRC32(bytes, state);
        return QByteArray::number(~state, 16).toUpper();
    }

    // The newline in front keeps the section on a line of its own when it is appended to other
    // text.
    QByteArray editionLines() const { return "\n[Update]\nPublicKey=" + platform::publicKeyOf(key).toBase64() + '\n'; }

    // Puts its files on the server, and gives the answer that lists them.
    QByteArray publish(WebServer &server, const QByteArray &baseUrl) const
    {
        const QTemporaryDir folder;
        platform::Database::create(folder.filePath("kb.qdb"));
        // A temporary object, gone at the end of the statement and so before the backup begins.
        platform::Database(folder.filePath("kb.qdb")).executeScript(QString("CREATE TABLE VARS (VARNAME VARCHAR(250) NOT NULL PRIMARY KEY, VARVALUE VARCHAR(8000));"
                                                                            "INSERT INTO VARS VALUES ('DBRevision', '%1');").arg(revision));
        platform::Database::backup(folder.filePath("kb.qdb"), folder.filePath("kb.backup"));
        // Serves the bytes and returns the start of their section, headed by the checksum of what
        // is downloaded. The caller adds the remaining lines directly behind it.
        const auto section = [&](const QByteArray &path, const QByteArray &bytes) {
            server.set("/files/" + path, {.body = bytes});
            return QByteArray('[' + crc(bytes) + "]\r\nURL=" + path + "\r\nPlugins=Zarazi\r\nSHA256="
                              + QCryptographicHash::hash(bytes, QCryptographicHash::Sha256).toHex() + "\r\n");
        };
        // The mergeLines belong to the database's section because they stand before the table's
        // heading. qCompress() puts four bytes of length in front of the zlib data; they are cut
        // off, and the length goes into OrigSize instead, 9 for "new table". UnPackCRC is that of
        // the unpacked table, unlike the heading's.
        const QByteArray list = "[revision.cfg]\r\nRevision=0\r\nDBRevision=" + QByteArray::number(revision) + "\r\nrevision_name=Spring\r\nBaseUrl=" + baseUrl
            + "/files/\r\n" + section("kb", platform::readFile(folder.filePath("kb.backup"))) + "FileName=\\DB\\sekb.qdb\r\nDBUpdate=1\r\nTablesForUpdate=vars\r\n"
            + mergeLines + section("table", qCompress(table).mid(4)) + "FileName=" + tableName + "\r\nPackMethod=1\r\nOrigSize=" + QByteArray::number(table.size())
            + "\r\nUnPackCRC=" + crc(table) + "\r\n";
        // The checksum covers only the list between the markers, the signature everything before
        // its own line. So a change to the list has to be made before both are computed.
        const QByteArray answer = "smessage=1\r\nrevision_crc=" + crc(list) + "\r\n---BEGIN_DATA---\r\n" + list + "---END_DATA---\r\n";
        return answer + "signature=" + platform::sign(answer, key).toBase64() + "\r\n";
    }

    // One "name=value" for each row, such as "DBRevision=5000", in no particular order.
    static QStringList installedVariables()
    {
        platform::Database database(platform::programFile("DB/sekb.qdb"));
        platform::Transaction transaction(database);
        QStringList lines;
        for (platform::Query rows(transaction, "SELECT VARNAME || '=' || VARVALUE FROM VARS"); rows.next();)
            lines += rows.text(0);
        return lines;
    }

    // The private key. Changing it after editionLines() was used leaves a public key that no
    // longer fits the signature.
    QByteArray key = QByteArray(32, 'k');
    int revision = 5000;
    // Each of the mergeLines needs its own "\r\n", or the table's heading would be joined to the
    // last one.
    QByteArray table = "new table", tableName = "\\db\\New.txt", mergeLines{};
};
