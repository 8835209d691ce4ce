/*
 * Plays the user of the send dialog and checks what the mail, the next dialog and the log make of
 * it. show() arranges the user's steps, then opens the modal dialog, which calls render() for the
 * report files; a test may afterwards look at the parameters or call Send(). The storage is
 * configured once for the suite, and forms remember input from one mail to the next, so the order
 * of the forms within a test matters. The fixture supplies an account and a temporary folder.
 */
#include "MailServer.h"
#include "SilentShare.h"
#include "core/Coreinst.h"
#include "core/Log.h"
#include "framework/contracts/EMail.h"
#include "framework/contracts/EmailAccounts.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/threads/Messages.h"
#include "modal.h"
#include "print.h"
#include "zqVaxoUtils/uStorage.h"
#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QDialog>
#include <QDir>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPlainTextEdit>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolButton>

using namespace jxEMail;
using namespace jxReport;

namespace {

struct SendForm : testing::Test
{
    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
    SendForm()
    {
        // Without a server Send() throws, so a test that really sends has to set the account
        // again.
        account->Set(
            {.Name = "Office", .SenderName = "Ann", .Address = "ann@a.test", .Server = {}, .UserName = {}, .Password = {}});
        platform::writeFile(folder.filePath("added.txt"), QByteArray(1536, 'x'));
    }
    ~SendForm() override { account->Delete(); }

    Ref<IjxEMail> newMail()
    {
        const auto mail = core::manager<IjxEMailManager>("jxEMail")->NewEMail();
        // The caller and the project are part of the key under which texts are remembered:
        // "LastTextsradovoz" and site 12 in a test below.
        mail->GetParams()->SetValue("email::callerplugin", "radovoz");
        mail->GetParams()->SetValue("email::projectid", -1);
        return mail;
    }
    // Renders as the report engine does.
    QStringList render(const Guid &format)
    {
        // Noted before the exception, so that failed requests are in the list too.
        asked << format;
        if (format == IreportRendererExcel::iid)
            throw Exception("No table");
        // Whatever isn't MHT becomes a CSV file.
        const QString name = folder.filePath(format == IreportRendererMHT::iid ? "report.mht" : "report.csv");
        // Ten bytes, which the attachment list shows as "10.0 byte".
        platform::writeFile(name, "0123456789");
        // With further files the report consists of several, which changes how the form treats the
        // text.
        return QStringList(name) + further;
    }
    bool show(const Ref<IjxEMail> &mail, const std::function<void(QDialog *)> &user)
    {
        // The timer is set first because ShowDialog blocks; it fires in the dialog's event loop,
        // while the captured references are still valid. The result of show() is true after
        // sending and false after a rejected form.
        QTimer::singleShot(0, qApp, [&] { user(qobject_cast<QDialog *>(QApplication::activeModalWidget())); });
        return mail->ShowDialog([this](const Guid &format) { return render(format); });
    }
    static void waitUntilRendered(QDialog *form)
    {
        // The format box is disabled while the report is being made, so its return marks the
        // moment when the attachments can be read.
        ASSERT_TRUE(QTest::qWaitFor([&] { return form->findChild<QComboBox *>("cbFormat")->isEnabled(); }));
    }

    // Members are set up before the constructor's body, which already uses the account and the
    // folder.
    const Ref<jxEMailAccounts::IjxEmailAccount> account =
        core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts")->NewAccount();
    const QTemporaryDir folder;
    QList<Guid> asked;
    QStringList further; // files of the report
};

} // namespace

TEST_F(SendForm, FollowsTheDefaultAccountUntilAnotherIsChosen)
{
    const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts");
    const auto other = accounts->NewAccount();
    // Deletes the second account even if the test is left early.
    const auto restore = qScopeGuard([&] { other->Delete(); });
    // Opens a form, checks which account it offers, and sends with the chosen one.
    const auto send = [&](const Ref<jxEMailAccounts::IjxEmailAccount> &offered, const Ref<jxEMailAccounts::IjxEmailAccount> &chosen) {
        EXPECT_TRUE(show(newMail(), [&](QDialog *form) {
            waitUntilRendered(form);
            const auto list = form->findChild<QComboBox *>("cbAccounts");
            EXPECT_EQ(list->currentData(), offered->ID());
            list->setCurrentIndex(list->findData(chosen->ID()));
            form->findChild<QComboBox *>("cbTo")->setEditText("bob@c.test");
            form->findChild<QAbstractButton *>("btnSend")->click();
        }));
    };
    accounts->SetDefault(account);
    // Sending with the default account isn't a choice against it, so the next form follows when
    // the default changes to the other.
    send(account, account);
    accounts->SetDefault(other);
    // Here the chosen account differs from the default, and it is offered next time although the
    // default is still the other.
    send(other, account);
    send(account, account);
}

TEST_F(SendForm, KeepsWhatWasTyped)
{
    const auto mail = newMail();
    EXPECT_TRUE(show(mail, [&](QDialog *form) {
        EXPECT_LT(form->minimumSizeHint().height(), 600) << "Send is in reach on a small notebook";
        waitUntilRendered(form);
        const auto list = form->findChild<QListWidget *>("lvAttachments");
        EXPECT_EQ(list->item(0)->text(), "report.mht (10.0 byte)");
        EXPECT_FALSE(form->findChild<QAbstractButton *>("btnDeleteAll")->isEnabled()) << "the report stays";
        // Index 3 is CSV and index 2 is Excel, as the list of requested formats confirms below.
        form->findChild<QComboBox *>("cbFormat")->setCurrentIndex(3);
        waitUntilRendered(form);
        EXPECT_EQ(list->item(0)->text(), "report.csv (10.0 byte)");
        // The new file has replaced the first one instead of joining it.
        EXPECT_EQ(list->count(), 1);
        // Arranged before the change of format that brings up the error, since the message box
        // would wait for an answer.
        answer("Error", QDialogButtonBox::Ok); // "No table"
        form->findChild<QComboBox *>("cbFormat")->setCurrentIndex(2);
        waitUntilRendered(form);
        EXPECT_EQ(form->findChild<QComboBox *>("cbFormat")->currentIndex(), 3) << "as the file that is still there";
        const auto to = form->findChild<QComboBox *>("cbTo");
        // An empty field is refused, and so is a list in which one entry is no address, even
        // beside a good one.
        for (const char *wrong : {"", "bob@c.test, nobody"}) {
            to->setEditText(wrong);
            form->findChild<QAbstractButton *>("btnSend")->click();
            EXPECT_TRUE(form->isVisible()) << wrong;
        }
        to->setEditText("bob@c.test");
        QTest::keyClick(to, Qt::Key_Return);
        EXPECT_TRUE(form->isVisible()) << "the letter isn't written yet";
        form->findChild<QComboBox *>("cbCC")->setEditText("carl@c.test; dora@c.test"); // as the scheduler asks for them
        form->findChild<QLineEdit *>("edName")->setText("Bob");
        form->findChild<QComboBox *>("cbSubject")->setEditText("Links, August");
        form->findChild<QPlainTextEdit *>("memBody")->setPlainText("Hello\nBob");
        form->findChild<QAbstractButton *>("btnSend")->click();
    }));
    // Three requests in all: going back to CSV after the failed Excel file doesn't render the
    // report again.
    EXPECT_EQ(asked, QList<Guid>({IreportRendererMHT::iid, IreportRendererCSV::iid, IreportRendererExcel::iid}));
    const auto params = mail->GetParams();
    EXPECT_EQ(params->GetValue("email::to"), "bob@c.test");
    EXPECT_EQ(params->GetValue("email::Embedded"), false);
    EXPECT_EQ(params->GetValue("email::account_id"), account->ID());
    EXPECT_THROW(mail->Send(), EEMailSendException) << "the account has no server";

    const auto again = newMail();
    // The address in another case still finds the name that was sent with it.
    again->GetParams()->SetValue("email::to", "Bob@C.test");
    EXPECT_TRUE(show(again, [&](QDialog *form) {
        waitUntilRendered(form);
        EXPECT_EQ(form->findChild<QLineEdit *>("edName")->text(), "Bob");
        form->findChild<QAbstractButton *>("btnSend")->click();
    }));
    EXPECT_FALSE(show(newMail(), [&](QDialog *form) {
        // Both spellings of the address share one entry, and the later one is kept.
        EXPECT_EQ(form->findChild<QComboBox *>("cbTo")->count(), 1);
        EXPECT_EQ(form->findChild<QComboBox *>("cbTo")->currentText(), "Bob@C.test");
        EXPECT_EQ(form->findChild<QLineEdit *>("edName")->text(), "Bob");
        EXPECT_EQ(form->findChild<QComboBox *>("cbSubject")->currentText(), "Links, August");
        EXPECT_EQ(form->findChild<QPlainTextEdit *>("memBody")->toPlainText(), "Hello\nBob");
        // An edit makes the form ask before it closes. After No it stays open, after Yes it closes
        // and show() returns false.
        form->findChild<QPlainTextEdit *>("memBody")->insertPlainText("!");
        answer("Confirmation", QDialogButtonBox::No);
        form->reject();
        EXPECT_TRUE(form->isVisible());
        answer("Confirmation", QDialogButtonBox::Yes);
        form->reject(); // while the report is being made
    }));
}

TEST_F(SendForm, ShowsTheTextAndTheNameThatItSends)
{
    // Project 12 keeps these forms apart from those with -1 in the other tests.
    const auto mail = [this] {
        const auto made = newMail();
        made->GetParams()->SetValue("email::projectid", 12);
        return made;
    };
    EXPECT_TRUE(show(mail(), [&](QDialog *form) {
        waitUntilRendered(form);
        EXPECT_FALSE(form->findChild<QPlainTextEdit *>("memBody")->isVisible()) << "the report is the text";
        form->findChild<QComboBox *>("cbTo")->setEditText("ann@c.test");
        form->findChild<QLineEdit *>("edName")->setText("Ann");
        // The box is hidden, but its text is remembered for "For you" and is offered again below.
        form->findChild<QPlainTextEdit *>("memBody")->setPlainText("Don't tell Bob");
        form->findChild<QComboBox *>("cbSubject")->setEditText("For you");
        form->findChild<QAbstractButton *>("btnSend")->click();
    }));
    // From here on the report has two files, so the text box is shown and its content can be
    // compared.
    further << folder.filePath("added.txt");
    const auto second = mail();
    EXPECT_TRUE(show(second, [&](QDialog *form) {
        waitUntilRendered(form);
        EXPECT_EQ(form->findChild<QComboBox *>("cbSubject")->currentText(), "For you");
        EXPECT_TRUE(form->findChild<QPlainTextEdit *>("memBody")->isVisible()) << "beside several files it is sent";
        EXPECT_EQ(form->findChild<QLineEdit *>("edName")->text(), "Ann");
        // The form has opened with Ann's address and name. With another address her name must not
        // be sent along, so the parameter ends up empty.
        form->findChild<QComboBox *>("cbTo")->setEditText("bob@c.test");
        form->findChild<QAbstractButton *>("btnSend")->click();
    }));
    EXPECT_EQ(second->GetParams()->GetValue("email::toname"), "");
    // Returns the text that the form offers for a subject, then sends with the next text in its
    // place. A call therefore reads what the previous one with the same subject has left.
    const auto textOf = [&](const char *subject, const char *next) {
        QString text;
        const auto report = mail();
        report->GetParams()->SetValue("email::subject", subject);
        EXPECT_TRUE(show(report, [&](QDialog *form) {
            waitUntilRendered(form);
            const auto body = form->findChild<QPlainTextEdit *>("memBody");
            text = body->toPlainText();
            body->setPlainText(next);
            form->findChild<QAbstractButton *>("btnSend")->click();
        }));
        return text;
    };
    EXPECT_EQ(textOf("Rankings", "Well done"), "") << "what was typed for another report";
    EXPECT_EQ(textOf("For you", "Hush"), "Don't tell Bob");
    EXPECT_EQ(textOf("Rankings", ""), "Well done");
    EXPECT_EQ(textOf("For you", ""), "Hush");
    EXPECT_EQ(textOf("Rankings", ""), "") << "it was deleted";
    // The two texts are filled in again, with "For you" sent last, so the common fields loaded
    // below come from that form.
    textOf("Rankings", "Well done");
    textOf("For you", "Hush");
    const auto storage = core::manager<IjxEMailManager>("jxEMail")->CreateStorage("radovoz", 12); // as the scheduler uses it
    const auto fields = newMail()->GetParams();
    storage->LoadFields(*fields);
    // The subject alone is changed, so the common fields now name "Rankings" while the rest comes
    // from "For you".
    fields->SetValue("emailstorage::Subject", "Rankings");
    storage->SaveFields(*fields);
    // The report's own text has to win over the common fields, which carry the same subject.
    EXPECT_EQ(textOf("Rankings", "Well done"), "Well done") << "a scheduled task has the same subject";
    // Without an entry of its own, the report falls back on the common fields. The form sent just
    // before has left "Rankings" and "Well done" there.
    zqVaxoUtils::TZQStorage().Delete({.site = 12, .group = "LastTextsradovoz", .name = "Rankings"});
    EXPECT_EQ(textOf("Rankings", ""), "Well done") << "it was sent before each report had its own text";
}

TEST_F(SendForm, IsFollowedByTheWordThatTheMailIsSent)
{
    const MailServer server;
    // A server on this machine takes the mail, so Send() can succeed here.
    account->Set({.Name = "Office", .SenderName = "Ann", .Address = "ann@a.test", .Server = "127.0.0.1", .Port = server.port(),
                  .UserName = {}, .Password = {}});
    QStringList told;
    const core::Subscription subscription("log::messages", [&](const auto &, int, const QVariant &item) {
        told << fromVariant<core::ILogItem>(item)->Record().text;
    }, core::PosterThread);
    const auto mail = newMail();
    EXPECT_TRUE(show(mail, [&](QDialog *form) {
        waitUntilRendered(form);
        form->findChild<QComboBox *>("cbTo")->setEditText("bob@c.test");
        form->findChild<QComboBox *>("cbSubject")->setEditText("Links");
        form->findChild<QAbstractButton *>("btnSend")->click();
    }));
    // The dialog itself sends nothing; the message comes with Send().
    EXPECT_TRUE(told.isEmpty());
    EXPECT_TRUE(mail->Send());
    EXPECT_EQ(told.size(), 1);
    EXPECT_TRUE(told.value(0).contains("bob@c.test"));
}

TEST_F(SendForm, OffersTablesOnlyOfReportsThatHaveThem)
{
    const auto mail = newMail();
    // Without this report type two formats remain, where other tests pick up to index 3.
    mail->GetParams()->SetValue("email::JXReport", false);
    show(mail, [&](QDialog *form) {
        EXPECT_EQ(form->findChild<QComboBox *>("cbFormat")->count(), 2);
        form->reject();
    });
}

TEST_F(SendForm, LetsTheMailProgramRunOn)
{
    const QString starter = folder.filePath("xdg-email"), alive = folder.filePath("alive");
    platform::writeFile(starter, "#!/bin/sh\n(sleep 0.5; echo A warning >&2; echo >" + alive.toLocal8Bit() + ") &\n");
    // It must be executable to be started.
    QFile::setPermissions(starter, QFile::ReadOwner | QFile::ExeOwner);
    const QByteArray path = qgetenv("PATH");
    // The folder goes to the front, so that this script is found before an installed one.
    qputenv("PATH", folder.path().toLocal8Bit() + ':' + path);
    const auto mail = newMail();
    mail->GetParams()->SetValue("email::SendViaMapi", true);
    EXPECT_TRUE(mail->Send({}));
    // The starter has already been launched, so the old path can return before the child is done.
    qputenv("PATH", path);
    EXPECT_TRUE(QTest::qWaitFor([&] { return QFile::exists(alive); }, 60'000));
}

TEST_F(SendForm, SendsAsTheUserChoseLast)
{
    const QString asked = folder.filePath("xdg-mime");
    // Whatever is asked, the script names mail.desktop as the default program; the entry of that
    // name lies in the "applications" folder below the data directory set further down.
    platform::writeFile(asked, "#!/bin/sh\necho mail.desktop\n");
    QFile::setPermissions(asked, QFile::ReadOwner | QFile::ExeOwner);
    QDir(folder.path()).mkdir("applications");
    platform::writeFile(folder.filePath("applications/mail.desktop"), "[Desktop Entry]\n");
    const QByteArray path = qgetenv("PATH"), data = qgetenv("XDG_DATA_DIRS");
    qputenv("PATH", folder.path().toLocal8Bit() + ':' + path);
    qputenv("XDG_DATA_DIRS", folder.path().toLocal8Bit());

    // The first round tries the mail program with a wrong address, is refused, and then uses the
    // plain button: the refused attempt must not count as a choice. The second round sends by the
    // program.
    for (const bool again : {false, true}) {
        const auto mail = newMail();
        EXPECT_TRUE(show(mail, [&](QDialog *form) {
            waitUntilRendered(form);
            const auto to = form->findChild<QComboBox *>("cbTo");
            const auto byProgram = form->findChild<QToolButton *>("btnSend")->menu()->actions().at(1);
            to->setEditText("nobody");
            byProgram->trigger();
            EXPECT_TRUE(form->isVisible());
            to->setEditText("bob@c.test");
            again ? byProgram->trigger() : form->findChild<QToolButton *>("btnSend")->click();
        }));
        EXPECT_EQ(mail->GetParams()->GetValue("email::SendViaMapi"), again);
    }
    qputenv("PATH", path);
    // An unset variable reads as null, unlike an empty one, and has to be removed again instead of
    // being set to nothing.
    data.isNull() ? qunsetenv("XDG_DATA_DIRS") : qputenv("XDG_DATA_DIRS", data);
}

TEST_F(SendForm, DoesNotWaitForAnAttachmentOnAShareThatIsAway)
{
    const SilentShare share;
    // Mounting needs root, so the test is skipped for other users.
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    const auto mail = newMail();
    // The file lies on the share that doesn't answer; the form must open, render and close all the
    // same.
    mail->AddAttachment("/mnt/plan.pdf");
    EXPECT_TRUE(show(mail, [](QDialog *form) {
        waitUntilRendered(form);
        form->findChild<QComboBox *>("cbTo")->setEditText("bob@c.test");
        form->findChild<QAbstractButton *>("btnSend")->click();
    }));
    mail->AddAttachment("/mnt/plan.pdf"); // the dialog has put the report in its place
    try {
        // Has to fail with an error that names the folder, neither hanging nor leaving the
        // attachment out.
        mail->Send();
        ADD_FAILURE() << "sent without the file";
    } catch (const Exception &error) {
        EXPECT_TRUE(error.text().contains("/mnt")) << error.text().toStdString();
    }
}
