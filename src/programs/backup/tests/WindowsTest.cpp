/*
 * Drives the real windows the way a user would and checks what they do to files, options and the
 * list of backups. A modal window blocks the test that opens it, so the actions on it are always
 * arranged beforehand: inDialog handles the expected dialog, while the fixture's timer deals with
 * message boxes, password prompts and finished operations. What the timer saw is collected in
 * lists, which the tests compare afterwards together with LastExitCode.
 */
#include "Vault.h"
#include "Vaultcommon/BackupList.h"
#include "Vaultwin/Vaultwin.h"
#include "Vaultwin/Windows.h"
#include "modal.h"
#include "platform/system/Registry.h"
#include "zqBase/Autobackup.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QAction>
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <filesystem>

namespace {

// The tests fill answers and passwords before they act; the timer takes from the front and records
// into questions, results and toldWrong.
class VaultWindows : public Vault
{
protected:
    VaultWindows()
    {
        // The user: answers questions and prompts from the lists, and closes each operation that has ended.
        QObject::connect(&user, &QTimer::timeout, [this] {
            QWidget *top = QApplication::activeModalWidget();
            if (const auto box = qobject_cast<QMessageBox *>(top)) {
                // The text is read first, as the click ends the box.
                questions << box->text();
                // With no answer left the box gets Ok. An answer must be one of the box's own
                // buttons.
                box->button(answers.isEmpty() ? QMessageBox::Ok : answers.takeFirst())->click();
            } else if (top && top->objectName() == u"frmOperation") {
                // The button reads "Close" only once the operation has ended; until then the next
                // tick looks again.
                if (control<QPushButton>(*top, "btnCancel").text() != u"Close")
                    return;
                results << control<QLabel>(*top, "lblOperation").text() + u'|' + control<QLabel>(*top, "lblAction").text();
                control<QPushButton>(*top, "btnCancel").click();
            } else if (top && top->windowTitle() == Vaultwin::Title() && top->findChild<QLineEdit *>("edPassword")) {
                // With no password left the prompt is cancelled.
                const QString password = passwords.isEmpty() ? QString() : passwords.takeFirst();
                // Tells whether this prompt complains about the password before it, so there is
                // one entry per prompt.
                toldWrong << control<QLabel>(*top, "lblWrong").isVisible();
                control<QLineEdit>(*top, "edPassword").setText(password);
                press(*static_cast<QDialog *>(top), password.isEmpty() ? QDialogButtonBox::Cancel : QDialogButtonBox::Ok);
            }
        });
        user.start(5);
    }

    // Shows the restore window, lets act work in it and then closes it. The dialog's actions have
    // to be set up before the window is shown, because that call returns only after the close.
    void inRestoreWindow(const std::function<void(QDialog &)> &act)
    {
        inDialog("Sorvane Vaultry - Restore", [&](QDialog &dialog) {
            act(dialog);
            press(dialog, QDialogButtonBox::Close);
        });
        Vaultwin::ShowRestoreWindow(config());
    }

    QTimer user;
    QList<QMessageBox::StandardButton> answers;
    QStringList questions, passwords, results;
    QList<bool> toldWrong;
};

} // namespace

TEST_F(VaultWindows, ABackupWithoutAWholePathIsFoundAgain)
{
    // One plain name, one with a percent sign that is no macro, and one with a leading space and a
    // subfolder. The last must give "%BACKUPS%/2026/monday.vfm".
    for (const QString name : {"monday", "before 50% off", " 2026/monday"}) {
        inDialog("Sorvane Vaultry - Create", [&](QDialog &dialog) {
            control<QLineEdit>(dialog, "edFileName").setText("2026/");
            press(dialog, QDialogButtonBox::Ok);
            EXPECT_TRUE(dialog.isVisible()) << "a folder is no file name";
            control<QLineEdit>(dialog, "edFileName").setText(name);
            press(dialog, QDialogButtonBox::Ok);
        });
        // Without a path in the options the dialog has to supply one.
        const auto asking = config({{"storage_backup", ""}});
        EXPECT_TRUE(Vaultwin::ShowMakeBackupDialog(asking));
        EXPECT_EQ(asking->GetOptions()->GetValue("storage_backup").toString(), ExpandPathMacros("%BACKUPS%/" + name.trimmed() + ".vfm"));
    }
}

TEST_F(VaultWindows, BackUpWithAPasswordAndRestore)
{
    inDialog("Sorvane Vaultry - Create", [&](QDialog &dialog) {
        control<QLineEdit>(dialog, "edFileName").setText(backup);
        // The tags must come back as plain characters.
        control<QPlainTextEdit>(dialog, "mComments").setPlainText("before <b>May</b>");
        control<QCheckBox>(dialog, "cbUsePassword").click();
        control<QLineEdit>(dialog, "edPassword").setText("тайна");
        // The second field is still empty, so this press must not close the dialog.
        press(dialog, QDialogButtonBox::Ok);
        EXPECT_TRUE(dialog.isVisible()) << "the passwords differ";
        control<QLineEdit>(dialog, "edPassword2").setText("тайна");
        press(dialog, QDialogButtonBox::Ok);
    });
    const auto asking = config({{"storage_backup", ""}});
    Vaultwin::RunOperation(Backup, asking);
    ASSERT_THAT(results, ElementsAre(AllOf(Has("Data backup finished"), Has("out/b.vfm"))));
    // The password must not stay in the options after the run.
    EXPECT_EQ(asking->GetOptions()->GetValue("password").toString(), "");
    ASSERT_EQ(LoadBackupList().size(), 1);
    EXPECT_EQ(LoadBackupList()[0].comment, "before <b>May</b>");
    EXPECT_TRUE(LoadBackupList()[0].encrypted);

    // Makes the current data differ from the backup, so that a restore can be seen in state().
    setData("later");
    results.clear();
    inRestoreWindow([&](QDialog &dialog) {
        // The click returns when the question, the prompts and the operation are over, so the
        // state read after it is final.
        const auto restore = [&](QMessageBox::StandardButton answer) {
            answers = {answer};
            control<QPushButton>(dialog, "btnRestore").click();
            return state();
        };
        EXPECT_EQ(restore(QMessageBox::No), "later|later");
        EXPECT_EQ(restore(QMessageBox::Yes), "later|later") << "the prompt was cancelled";
        EXPECT_EQ(Vaultwin::LastExitCode, Cancelled);
        // The wrong one leads to a second prompt within the same restore.
        passwords = {"wrong", "тайна"};
        EXPECT_EQ(restore(QMessageBox::Yes), "saved|saved");
    });
    // Only two results, since answering No starts no operation.
    EXPECT_THAT(results, ElementsAre(Has("Task aborted by user"), Has("Data files successfully restored")));
    // Three prompts: the cancelled one, the first of the last restore, and the one after the wrong
    // password.
    EXPECT_THAT(toldWrong, ElementsAre(false, false, true));
}

TEST_F(VaultWindows, WhoOnlyLooksHasMadeNoBackup)
{
    inDialog("Sorvane Vaultry", [](QDialog &dialog) { press(dialog, QDialogButtonBox::Close); });
    // Set to another value first, so that Cancelled can only come from the window.
    Vaultwin::LastExitCode = Succeeded;
    Vaultwin::ShowMainWindow(config());
    EXPECT_EQ(Vaultwin::LastExitCode, Cancelled);
}

TEST_F(VaultWindows, AnUnattendedRunAsksNothingAndLeavesItsErrorToTheHost)
{
    const auto quiet = config({{"splash::autoclose", true}});
    zqBase::TellAtStart("The database is damaged."); // before it was restored
    Vaultwin::RunOperation(Validate, quiet);
    EXPECT_THAT(results, ElementsAre());
    EXPECT_EQ(Vaultwin::LastExitCode, Succeeded);
    // The earlier message must be gone after a run that succeeded.
    EXPECT_EQ(zqBase::TakeToldAtStart(), "");

    // A device is no folder, so no file can be made below it.
    quiet->GetOptions()->SetValue("storage_backup", "/dev/full/none.vfm");
    Vaultwin::RunOperation(Backup, quiet);
    EXPECT_THAT(results + questions, ElementsAre());
    EXPECT_EQ(Vaultwin::LastExitCode, Failed);
    EXPECT_THAT(zqBase::TakeToldAtStart(), Has("/dev/full"));
}

TEST_F(VaultWindows, FoundBackupsStayUntilTheUserDeletesThem)
{
    platform::Registry::setValue(zqBase::AutobackupKey(), "BackupHome", root.path());
    // Removes the setting even if an ASSERT leaves the test early.
    const auto back = qScopeGuard([] { platform::Registry::removeValue(zqBase::AutobackupKey(), "BackupHome"); });
    ASSERT_EQ(run(Backup, {{"delete_backups", "c=5"}}).error, "");
    // In the first pass the list knows the backup from the run above and it stays unparked. The
    // list is then emptied, so the second pass finds an unknown file, which gets parked.
    for (const bool parked : {false, true}) {
        inRestoreWindow([](QDialog &dialog) {
            answer("Folders for scanning", QDialogButtonBox::Ok);
            control<QPushButton>(dialog, "btnFind").click();
        });
        const auto listed = LoadBackupList();
        ASSERT_EQ(listed.size(), 1);
        EXPECT_EQ(listed[0].fileName, backup);
        EXPECT_EQ(listed[0].parked, parked) << "only one that the list knows keeps its mark";
        SaveBackupList({});
    }
    EXPECT_THAT(questions, ElementsAre());
    const QString cut = root.filePath("newer.vfm");
    // A copy that lacks its last 100 bytes must be reported by name.
    writeFile(cut, readFile(backup).chopped(100));
    inRestoreWindow([](QDialog &dialog) {
        answer("Folders for scanning", QDialogButtonBox::Ok);
        control<QPushButton>(dialog, "btnFind").click();
    });
    EXPECT_THAT(questions, ElementsAre(Has(qPrintable(cut))));
    QFile::remove(cut);

    constexpr int many = 10000;
    // Hard links give thousands of valid backups without copying any data.
    for (int i = 0; i < many; ++i)
        std::filesystem::create_hard_link(backup.toStdString(), root.filePath(QString("%1.vfm").arg(i)).toStdString());
    inRestoreWindow([](QDialog &dialog) {
        answer("Folders for scanning", QDialogButtonBox::Ok);
        auto &find = control<QPushButton>(dialog, "btnFind");
        QTimer leaving;
        // The button is disabled while the search runs, so the first tick that finds it so closes
        // the window in the middle of the search.
        leaving.callOnTimeout([&] { find.isEnabled() ? void() : dialog.reject(); });
        leaving.start(1);
        find.click();
    });
    EXPECT_LT(LoadBackupList().size(), many) << "a closed window doesn't search on";
}

TEST_F(VaultWindows, BackupsAreParkedAndDeleted)
{
    // The stuck one is a folder, which can't be removed as a file.
    const QString older = root.filePath("older.vfm"), newer = root.filePath("newer.vfm"), stuck = root.filePath("Data");
    writeFile(older, "x");
    writeFile(newer, "x");
    const auto day = [](int number) { return QDate(2026, 1, number).startOfDay(); };
    // Deliberately out of order: the newest is last in the list but must be the one selected in
    // the window.
    SaveBackupList({{older, day(2)}, {stuck, day(1)}, {newer, day(10)}});
    inRestoreWindow([&](QDialog &dialog) {
        control<QAction>(dialog, "actTogglePark").trigger();
        EXPECT_TRUE(LoadBackupList()[2].parked) << "the newest has the focus";
        answers = {QMessageBox::Yes, QMessageBox::Yes, QMessageBox::Yes};
        for (int i = 0; i < 3; ++i)
            control<QPushButton>(dialog, "btnDelete").click();
    });
    // Three clicks give four messages. The last one names the folder that couldn't be deleted, and
    // as the answers are used up it gets Ok.
    EXPECT_THAT(questions, ElementsAre(Has("newer.vfm"), Has("older.vfm"), Has("Delete the backup file"), Has("Data")));
    EXPECT_FALSE(QFile::exists(older) || QFile::exists(newer));
    EXPECT_EQ(LoadBackupList().size(), 1) << "what can't be deleted stays";
}

TEST(VaultWindowsEntry, NeedsAnActionWithoutACommandLine)
{
    EXPECT_EQ(errorOf([] { VAULTRY(0, false); }), "Invalid parameters: no Vaultry action requested");
}
