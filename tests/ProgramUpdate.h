/*
 * Builds an update in memory from entries and components, and makes the answer text anew from the
 * current fields at each call. The answer nests its checks: each file has its checksums, the inner
 * list has one of its own, and a signature covers all before it. Set the fields first, therefore,
 * and publish or save afterwards. An installation is a temporary folder that the process is told
 * to use as its own until the object ends.
 */
#pragma once
// A program update as its publisher packs and signs it, and an installation to try it on.
//
//     ProgramUpdate update{.revision = 2};
//     update.add({.name = "a", .content = "new", .lines = "PATH={app}\\share\\sorvane\\a.txt"});
//     update.publish(server);     // or saveFiles() and answer() for another server, or asDownloaded()
#include "Patchcommon/UpdateFolders.h"
#include "Patchcommon/UpdateList.h"
#include "WebServer.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Sha256.h"
#include "platform/system/Signature.h"
#include <QCoreApplication>
#include <QDataStream>
#include <QDir>
#include <QProcess>
#include <QTemporaryDir>
#include <gtest/gtest.h>

struct ProgramUpdate
{
    struct Entry
    {
        QByteArray name;
        std::optional<QByteArray> content{}; // none: it has no file
        QByteArray lines{};                  // further keys, between "\n"
    };
    struct Component
    {
        QByteArray name, content, version; // "PATCHNET"
    };

    void add(const Entry &entry) { entries += entry; }
    // Carries the public half of the key that answer() signs with, so it has to be asked for after
    // a change of key.
    QByteArray editionLines() const { return "\n[Update]\nPublicKey=" + platform::publicKeyOf(key).toBase64() + '\n'; }

    // For an entry with PACK=1.
    static QByteArray packed(const QByteArray &content, qsizetype blockSize = 1 << 20)
    {
        QByteArray bytes;
        QDataStream out(&bytes, QIODevice::WriteOnly);
        out.setByteOrder(QDataStream::LittleEndian);
        // Rounds up: 2.5 MiB in blocks of 1 MiB give 3. Empty content still gets one block.
        const qsizetype blocks = std::max<qsizetype>(1, (content.size() + blockSize - 1) / blockSize);
        const qint64 time = 132'223'104'000'000'000; // the first moment of 2020
        out << qint32(blocks) << qint32(0) << time << time << time;
        // The stream writes each block's length before its bytes. mid(4) drops the length that
        // qCompress() puts in front and leaves the bare zlib data. For empty content qCompress()
        // gives nothing but that length, so fixed bytes take its place.
        for (qsizetype i = 0; i < blocks; ++i)
            out << (content.isEmpty() ? QByteArray::fromHex("789c030000000001") : qCompress(content.mid(i * blockSize, blockSize)).mid(4));
        return bytes;
    }
    // One of our programs or libraries as a later one: "1.0.0.7", as long as the version that it has.
    static QByteArray withVersion(QByteArray file, const QByteArray &version)
    {
        const QByteArray mark = "@(#)Sorvane version ";
        return file.replace(mark + QCoreApplication::applicationVersion().toLatin1() + ".0", mark + version);
    }

    // Its files lie at baseUrl/files/NAME.
    QByteArray answer(const QByteArray &baseUrl = "http://updates.invalid") const
    {
        // An entry passes no prefix and gets CRC=; a component passes its name and a dot and gets
        // PATCHNET.CRC=.
        const auto checks = [](const QByteArray &prefix, const QByteArray &bytes) {
            platform::Sha256 hash;
            hash.add(bytes);
            return QByteArray(prefix + "CRC=" + crc(bytes) + "\r\n" + prefix + "SIZE=" + QByteArray::number(bytes.size()) + "\r\n" + prefix + "SHA256="
                              + hash.result().toHex() + "\r\n");
        };
        // Takes text with bare "\n", as "\r\n" would become "\r\r\n". Empty text gives one blank
        // line.
        const auto asLines = [](QByteArray lines) { return QByteArray(lines.replace("\n", "\r\n") + "\r\n"); };
        QByteArray list = "[revision.cfg]\r\nrevision=" + QByteArray::number(revision) + "\r\nrevision_name=" + name + "\r\n" + asLines(settingsLines);
        for (const Entry &entry : entries) {
            list += '[' + entry.name + "]\r\n" + asLines(entry.lines);
            if (entry.content)
                list += "URL=" + baseUrl + "/files/" + entry.name + "\r\n" + checks("", *entry.content);
        }
        // The checksum covers the list without its markers, so the list has to be complete by
        // here.
        QByteArray text = asLines(headLines) + "revision=" + QByteArray::number(revision) + "\r\nrevision_crc=" + crc(list) + "\r\n";
        for (const auto &[component, content, version] : components)
            text += component + '=' + baseUrl + "/files/" + component + "\r\n" + component + ".VER=" + version + "\r\n" + checks(component + '.', content);
        text += "---BEGIN_DATA---\r\n" + list + "---END_DATA---\r\n";
        // The signature covers everything up to the line break after the end marker, but not its
        // own line.
        return text + "signature=" + platform::sign(text, key).toBase64() + "\r\n";
    }

    QMap<QByteArray, QByteArray> files() const
    {
        QMap<QByteArray, QByteArray> all;
        for (const Entry &entry : entries) {
            if (entry.content)
                all[entry.name] = *entry.content;
        }
        for (const Component &component : components)
            all[component.name] = component.content;
        return all;
    }
    void saveFiles(const QString &folder) const
    {
        const QMap<QByteArray, QByteArray> all = files();
        for (const auto &[file, content] : all.asKeyValueRange()) {
            // A name may hold folders, which have to exist before the file can be written.
            QDir().mkpath(QFileInfo(folder + '/' + file).path());
            platform::writeFile(folder + '/' + file, content);
        }
    }
    void publish(WebServer &server) const
    {
        const QMap<QByteArray, QByteArray> all = files();
        for (const auto &[file, content] : all.asKeyValueRange())
            server.set("/files/" + file, {.body = content});
        // The answer is built with this server's address, so that its URL lines lead back to the
        // files set above.
        server.set("/cgi-bin/update81.pl", {.body = answer("http://" + server.address().toUtf8())});
    }
    void asDownloaded() const
    {
        // The answer keeps its default address under .invalid, a domain that doesn't resolve, so
        // the files have to be in the folder already.
        saveFiles(Patchcommon::GetUpdatesDir());
        Patchcommon::TUpdateList(Patchcommon::TUpdateAnswer(answer())).Keep();
    }

    static QByteArray crc(const QByteArray &bytes) { return QByteArray::number(Patchcommon::Crc32Of(bytes), 16).toUpper().rightJustified(8, '0'); }

    QByteArray key = QByteArray(32, 'k');
    int revision = 2;
    QByteArray name = "Summer", headLines{}, settingsLines{}; // more of the answer, and of [revision.cfg]
    QList<Entry> entries{};
    QList<Component> components{};
};

// While it lives, the test's own process takes it for its installation too.
class Installation
{
public:
    enum Contents { EmptyFolders, WhatIsBuilt };
    explicit Installation(Contents contents = WhatIsBuilt)
    {
        for (const char *folder : {"bin", "lib", "share/sorvane"})
            QDir().mkpath(file(folder));
        if (contents == WhatIsBuilt) {
            QProcess cmake;
            // Waits without a time limit. A failed install marks the test as failed but lets it go
            // on.
            cmake.start("cmake", {"--install", platform::libraryFolder() + "/..", "--prefix", folder()});
            EXPECT_TRUE(cmake.waitForFinished(-1) && cmake.exitCode() == 0) << cmake.readAllStandardError().toStdString();
        }
        Patchcommon::SetInstallationFolder(folder());
    }
    // Runs before m_folder deletes the files. It clears the setting and doesn't restore an earlier
    // one, so two installations mustn't overlap.
    ~Installation() { Patchcommon::SetInstallationFolder({}); }

    QString folder() const { return m_folder.path(); }
    QString file(const QString &name) const { return m_folder.filePath(name); }

private:
    QTemporaryDir m_folder;
};
