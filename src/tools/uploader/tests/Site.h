// A local folder and an FTP server, each as a panel's tree, and a user who answers what he is asked.
#pragma once
#include "FtpServer.h"
#include "modal.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqSTFilesCommon/FileNames.h"
#include "zqSTFilesCommon/uFTPFilesClasses.h"
#include "zqSTFilesCommon/uFilesWorks.h"
#include "zqStSkins/uSkinManager.h"
#include <QCheckBox>
#include <QComboBox>
#include <QTemporaryDir>
#include <QTest>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>

using namespace zqSTFilesCommon;
using Session = FtpServer::Session;
using Files = QMap<QString, QByteArray>; // by their paths; folders end with "/", and "-> x" is a link

inline void put(const QTemporaryDir &folder, const Files &files)
{
    for (const auto &[name, bytes] : files.asKeyValueRange()) {
        const std::filesystem::path path = BytesOf(folder.path() + u'/' + name).toStdString();
        create_directories(path.parent_path());
        if (bytes.startsWith("-> "))
            std::filesystem::create_symlink(bytes.mid(3).toStdString(), path);
        else if (!name.endsWith(u'/'))
            std::ofstream(path) << bytes.toStdString();
    }
}

inline Files contents(const QTemporaryDir &folder) // with only the empty folders
{
    Files files;
    for (const auto &each : std::filesystem::recursive_directory_iterator(folder.path().toStdString())) {
        const QString name = TextOf(each.path().c_str()).mid(folder.path().size() + 1);
        if (each.is_symlink())
            files[name] = "-> " + QByteArray(read_symlink(each).c_str());
        else if (each.is_regular_file())
            files[name] = QByteArray::fromStdString((std::stringstream() << std::ifstream(each.path()).rdbuf()).str());
        else if (each.is_directory() && is_empty(each.path()))
            files[name + u'/'] = {};
    }
    return files;
}

inline QString names(const TVNode *folder)
{
    QStringList all;
    for (const TVNode *child = folder->GetFirstChild(); child; child = child->GetNextSibling())
        all += child->GetName();
    all.sort();
    return all.join(u' ');
}

class Site : public testing::Test
{
protected:
    Site()
    {
        if (zqStSkins::SkinManager().getSkinPath().isEmpty()) {
            EXPECT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
        }
        localRoot->AddLocalRoots();
        static_cast<zqVaxoUtils::TFtpOptions &>(ftp->FTPSettings) = {"127.0.0.1", QString::number(server.port()), "ann", "s3cret"};
        form.resize(700, 400);
        m_user.callOnTimeout([this] { respond(); });
        m_user.start(2);
    }
    ~Site() override { EXPECT_EQ(answers, QStringList()) << "were never asked for"; }

    void open() // for somebody who has copied nothing yet
    {
        QFile::remove(platform::programFile("Cache/Uploader/copies.txt"));
        ASSERT_TRUE(GoNodeFromPath(localRoot, local.path()));
        ASSERT_TRUE(ftp->Connect(true)) << ftp->GetError_string().toStdString();
    }
    TVNode *here() const { return localTree.GetFocusedNode(); }
    TVNode *there() const { return remoteTree.GetFocusedNode(); }
    static TSelection all(TVNode *folder)
    {
        TSelection nodes;
        for (TVNode *child = folder->GetFirstChild(); child; child = child->GetNextSibling())
            nodes += child;
        std::ranges::sort(nodes, {}, &TVNode::GetName);
        return nodes;
    }
    bool upload() { return CopyFiles(all(here()), there(), &form); }
    bool download() { return CopyFiles(all(there()), here(), &form); }

    const QTemporaryDir local, remote;
    FtpServer server{remote.path()};
    QWidget form;
    TFilesVirtualTree localTree, remoteTree;
    TRootFiles *const localRoot = localTree.CreateRoot<TRootFiles>();
    TRootFTPFiles *const ftp = remoteTree.CreateRoot<TRootFTPFiles>();

    QStringList answers; // a button for each dialog to come: "Skip", "Skip all" ticks the box, "=name" is entered
    QStringList asked;   // the texts of the message boxes
    std::function<void()> beforeAnswer;

private:
    void respond()
    {
        const auto dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
        if (!dialog)
            return;
        const auto box = qobject_cast<QMessageBox *>(dialog);
        asked += box ? box->text() : dialog->windowTitle();
        if (beforeAnswer)
            beforeAnswer();
        QString answer = answers.isEmpty() ? QString() : answers.takeFirst();
        if (const auto all = dialog->findChild<QCheckBox *>(); all && answer.endsWith(" all")) {
            all->setChecked(true);
            answer.chop(4);
        }
        if (const auto name = dialog->findChild<QComboBox *>("edName"); name && answer.startsWith(u'=')) {
            name->setCurrentText(answer.mid(1));
            answer = "OK";
        }
        for (QPushButton *button : dialog->findChildren<QPushButton *>()) {
            if (button->text().remove(u'&') == answer && button->isEnabled())
                return button->click();
        }
        ADD_FAILURE() << "no answer \"" << answer.toStdString() << "\" to: " << asked.last().toStdString();
        CancelProgress(&form);
        dialog->done(QMessageBox::Abort);
    }

    QTimer m_user;
};
