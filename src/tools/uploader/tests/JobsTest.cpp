/*
 * Runs a copy job from the job panel against the test server, stops it in the middle of a file and
 * finishes it in a second run. Progress is read from the rows of the panel's list, while the main
 * connection has to stay idle. The steps build on each other: the second run needs the half file
 * that the first one left.
 */
#include "Site.h"
#include "zqSTDriveFrame/uPostJobFrame.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QPlainTextEdit>

using Jobs = Site;

TEST_F(Jobs, RunOnTheirOwnConnectionAndShowTheirFiles)
{
    put(remote, {{"a", "done"}, {"b", "half"}, {"c", "waits"}, {"d", ""}});
    open();
    const auto VT = CreateVTListCopy(all(there()), true), other = CreateVTListCopy(all(here()) + all(there()), true);
    zqSTDriveFrame::TTfrm_BasePostJob panel;
    auto &start = control<QPushButton>(panel, "btnStart"), &cancel = control<QPushButton>(panel, "btnCancel");
    const auto rows = [&list = control<zqStSkinTree::TTree>(panel, "List")] {
        QStringList texts;
        for (const zqStSkinTree::TNode *row : list.Root()->children())
            texts += list.Items().cell(*row, 3).text;
        return texts.join(u' ');
    };
    EXPECT_FALSE(start.isEnabled() || cancel.isEnabled());
    panel.Jobs().AddJob(_CopyFiles, *other, here());
    zqSTFilesJobs::TBaseFilesJob *const job = panel.Jobs().AddJob(_CopyFiles, *VT, here());
    EXPECT_EQ(panel.Jobs().FindJobFromVT(VT.get()), job);
    EXPECT_EQ(job->GetName(), local.path() + u'/');
    // Two calls of AddJob, but a single row.
    EXPECT_EQ(rows(), "0%");
    job->Cancel(); // before its start: nothing

    // Sends 2 of the 4 bytes of "b" and no end, which holds the job there until it is cancelled.
    server.intercept([](Session &s) { return s.verb == "RETR" && s.argument == "/b" && s.say("150 Slowly") && Session::send(s.data, "ha"); });
    start.click();
    // 4 bytes of "a" and 2 of "b" are 6 of 13, so 46%.
    EXPECT_TRUE(QTest::qWaitFor([&] { return rows() == "46% Done 50% wait... Skip"; }, 20000)) << rows().toStdString();
    EXPECT_EQ(ftp->GetFTPState(), sfIdle);
    cancel.click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return start.isEnabled(); }, 20000));
    EXPECT_TRUE(control<QPlainTextEdit>(panel, "ListBox").toPlainText().contains("/b\" was cut off"));

    server.intercept({});
    answers = {"Skip", "Resume"};
    start.click();
    ASSERT_TRUE(QTest::qWaitFor([&] { return start.isEnabled(); }, 20000));
    EXPECT_EQ(contents(local), contents(remote));
    EXPECT_EQ(rows(), "100% Done Done Done Skip");
    EXPECT_FALSE(FTPRootOf(VT->GetRoot())->GetConnected());
    // The panel logged in once and the job once for each run.
    EXPECT_EQ(server.heard("USER"), 3);
}
