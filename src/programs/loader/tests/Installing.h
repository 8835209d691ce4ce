/*
 * Gives the loader's tests an installation of their own, the registry values that go with it and a
 * user for the boxes. Installing prepares and clears up around each test, and put(), files() and
 * core() are how tests write and read that state. RealLoader builds on it to start the built
 * loader as a separate process, with a script in place of the host.
 */
#pragma once
#include "Patchcommon/Installing.h"
#include "ProgramUpdate.h"
#include "Updatedriver/BoxUser.h"
#include "online/Edition.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include <QDirIterator>
#include <gmock/gmock.h>

// An installation at revision 1 that takes updates, and a user who answers every box.
struct Installing : testing::Test
{
    using Registry = platform::Registry;

    explicit Installing(Installation::Contents contents = Installation::EmptyFolders) : installation(contents)
    {
        Registry::setValue(zqBase::RegCoreKey(), "Revision", 1);
    }
    // Registry and updates folder outlast a test, so they are emptied here. The whole of "Test"
    // and of HKEY_LOCAL_MACHINE goes: a test may write below these without clearing up, but not
    // elsewhere.
    ~Installing() override
    {
        QDir(platform::programFile("Updates")).removeRecursively();
        for (const QString &key : {zqBase::RegCoreKey(), QString("Test"), QString("HKEY_LOCAL_MACHINE")})
            Registry::removeKey(key);
    }

    QString app(const QString &name) const { return installation.file(name); }
    // Makes the folders on the way and adds the permissions to those the file gets anyway.
    void put(const QString &name, const QByteArray &content, QFile::Permissions more = {}) const
    {
        QDir().mkpath(QFileInfo(app(name)).path());
        platform::writeFile(app(name), content);
        QFile::setPermissions(app(name), QFile::permissions(app(name)) | more);
    }
    // Each file below a folder: "bin/a=its content", with a * before the = when it can be run.
    QStringList files(const QString &folder = ".") const
    {
        QStringList lines;
        // Hidden files are included so that forgotten temporary files are seen.
        for (QDirIterator all(app(folder), QDir::Files | QDir::Hidden, QDirIterator::Subdirectories); all.hasNext();) {
            const QFileInfo file = all.nextFileInfo();
            lines += QDir(app(folder)).relativeFilePath(file.filePath()) + (file.isExecutable() ? "*=" : "=") + QString(platform::readFile(file.filePath()));
        }
        // The iterator promises no order, and the tests compare whole lists.
        lines.sort();
        return lines;
    }
    static QVariant core(const char *name) { return Registry::value(zqBase::RegCoreKey(), name); }

    const Installation installation;
    // The ending .invalid is reserved and never resolves, so no test can reach a real server by
    // mistake.
    const Edition edition{"[Service]\nAddress=http://updates.invalid" + ProgramUpdate().editionLines()};
    BoxUser user;
};

// What has been built, with a host that only says that it runs.
struct RealLoader : Installing
{
    RealLoader() : Installing(Installation::WhatIsBuilt)
    {
        // Renamed first, because put() writes to whatever has the name already.
        QFile::rename(app("bin/zqVaxoKrnl"), app("bin/real-host"));
        put("bin/zqVaxoKrnl", "#!/bin/sh\necho the host runs", QFile::ExeOwner);
    }

    // Its user presses Yes, and these buttons: see Updatedriver.cpp.
    void launch(QProcess &process, const QString &program, const QString &answers = {}, int killAt = 0) const
    {
        process.setEnvironment(QProcess::systemEnvironment() << "LD_PRELOAD=" + platform::libraryFolder() + "/../test-tools/Updatedriver.so"
                                                             << "UPDATE_ANSWERS=Yes," + answers << "UPDATE_KILL_AT=" + QString::number(killAt));
        process.start(app("bin/" + program), skipped + switches);
    }

    // Given at every start. A test adds its own to switches.
    QStringList skipped{"-skipdbident", "-skipemergency", "-skipdbm"}, switches;
};
