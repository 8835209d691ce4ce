/*
 * Runs the notification manager with its windows and its database, and checks what becomes of
 * logged messages. Messages go in through tell() and come out in the balloon, the docked message
 * window, the history dialog or the MESSAGES table, which shown() and count() help to read. The
 * fixture starts a manager before a test and shuts it down afterwards, with the table emptied at
 * both ends.
 */
#include "core/Coreinst.h"
#include "notify/Templates.h"
#include "framework/contracts/Notifications.h"
#include "platform/database/Database.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include "zqDialogUtils/uNotifyDlg.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QApplication>
#include <QDockWidget>
#include <QMenu>
#include <QMessageBox>
#include <QPushButton>
#include <QTabWidget>
#include <QTest>
#include <QTimer>
#include <gmock/gmock.h>

using zqDialogUtils::THintNotifyDialog;
using zqHtmlPreview::HtmlView;
using zqStSkinTree::TTree;

namespace {

class Notifications : public testing::Test
{
protected:
    static void SetUpTestSuite() { core::Storage()->Configure(platform::openDatabase("zqVaxoKrnl.dll").file()); }
    void SetUp() override
    {
        m_manager = core::manager<ntfmgr::INotifyManager>("ntfmgr");
        ASSERT_TRUE(m_manager);
        // Options are set before Apply, which creates the windows. The message window is later
        // looked for inside m_dock, whose handle is passed here.
        m_manager->SetValue("option://mex.parent", platform::handleOf(&m_dock));
        m_manager->SetValue("option://form.def_width", 330);
        m_manager->SetValue("option://form.def_height", 180);
        m_manager->SetValue("option://form.timeout", 1);
        m_manager->SetValue("option://form.losstime", 0);
        m_manager->Apply();
        // The balloon is searched for among the top-level widgets, so a message has to bring it up
        // first. Hiding it and emptying the table then removes the traces of that message.
        tell("first", core::LogError);
        for (QWidget *each : QApplication::topLevelWidgets()) {
            if (auto *balloon = dynamic_cast<THintNotifyDialog *>(each))
                m_balloon = balloon;
        }
        ASSERT_TRUE(m_balloon);
        m_balloon->Hide();
        // History() writes the waiting "first" before the statement runs, so it is deleted too and
        // doesn't turn up in a later count.
        platform::execute(m_manager->History(), "DELETE FROM MESSAGES");
    }
    void TearDown() override
    {
        // This has to come before Shutdown, which closes the database.
        platform::execute(m_manager->History(), "DELETE FROM MESSAGES");
        m_manager->Shutdown();
        core::Core()->Register("ntfmgr", {});
    }

    // A project of -1 stands for none.
    static void tell(const QString &text, int kind, int project = -1, const QString &source = "Editor")
    {
        core::LogManager()->Add({.source = source, .projectId = project, .text = text, .kind = kind});
    }
    QString shown() const
    {
        // Selecting everything gives the text without its markup. A hidden balloon yields an empty
        // string, so comparing with a text also proves that the balloon is visible.
        auto *view = m_balloon->findChild<HtmlView *>();
        view->selectAll();
        return m_balloon->IsShowing() ? view->selectedText().trimmed() : QString();
    }
    int count(const QString &table = "MESSAGES") const
    {
        // History() writes what is waiting, so the count needn't wait for the timer.
        platform::Transaction transaction(m_manager->History(), platform::Transaction::Read);
        platform::Query rows(transaction, "SELECT COUNT(*) FROM " + table);
        rows.next();
        return rows.integer(0);
    }

    QDockWidget m_dock;
    Ref<ntfmgr::INotifyManager> m_manager;
    THintNotifyDialog *m_balloon = nullptr;
};

TEST_F(Notifications, QueueBehindTheBalloon)
{
    tell("one", core::LogError);
    tell("two", core::LogWarning);
    tell("three", core::LogInformation);
    // The text differs from "one" in case alone and takes its place at the end: two, three, ONE.
    // That is why three calls of Hide empty the queue below.
    tell("ONE", core::LogError);
    EXPECT_EQ(shown(), "ONE");
    EXPECT_EQ(m_balloon->windowTitle(), "Sorvane: Error");
    m_balloon->OnNavigate(-1);
    EXPECT_EQ(shown(), "three");
    // Hiding drops "three" from the middle of the queue; the newer neighbour follows, and after
    // that one the older "two".
    m_balloon->Hide();
    EXPECT_EQ(shown(), "ONE") << "the next one";
    m_balloon->Hide();
    EXPECT_EQ(shown(), "two");
    m_balloon->Hide();
    EXPECT_FALSE(m_balloon->IsShowing());

    tell("four", core::LogError);
    tell("five", core::LogError);
    // Closing all drops the queue as well, so neither "four" nor "five" comes back once "six" is
    // hidden.
    m_manager->RunEvent("events://form.close_all");
    EXPECT_FALSE(m_balloon->IsShowing());
    tell("six", core::LogError);
    m_balloon->Hide();
    EXPECT_FALSE(m_balloon->IsShowing());
}

TEST_F(Notifications, NameTheirProject)
{
    // The database must hold at least one site.
    const auto site = core::SiteManager()->Projects().value(0);
    tell("Not found", core::LogWarning);
    // The same text for a project is a message of its own and doesn't replace the one without a
    // project.
    tell("Not found", core::LogWarning, site->GetId());
    EXPECT_EQ(shown(), site->GetDescription() + "\nNot found");
    m_balloon->Hide();
    EXPECT_EQ(shown(), "Not found") << "that of no project";
    m_balloon->Hide();
}

TEST_F(Notifications, FadeAndStayForTheNextOne)
{
    tell("old", core::LogInformation | core::HidesByItself);
    // A balloon that fades leaves its message in the queue, unlike Hide: "old" returns when "new"
    // is hidden.
    EXPECT_TRUE(QTest::qWaitFor([&] { return !m_balloon->IsShowing(); }));
    tell("new", core::LogInformation);
    EXPECT_EQ(shown(), "new");
    m_balloon->Hide();
    EXPECT_EQ(shown(), "old");
}

TEST_F(Notifications, SendLinksToTheHost)
{
    QStringList links;
    const core::Subscription host("ui.notify.forms", [&](const auto &sender, int code, const QVariant &link) {
        links << QString("%1 %2 %3").arg(query<core::ILogItem>(sender)->Record().text).arg(code).arg(link.toString());
        // Logged from within the click, this becomes the newest message while "goes" is still
        // being handled. The click must remove "goes" and not the message that has just arrived.
        tell("meanwhile", core::LogError);
    });
    tell("stays", core::LogError);
    tell("goes", core::LogWarning | core::GoesWhenClicked);
    m_balloon->OnUrlClick("settings://General/mail transfer");
    EXPECT_THAT(links, testing::ElementsAre("goes 10 settings://General/mail transfer"));
    EXPECT_EQ(shown(), "meanwhile");
    m_balloon->Hide();
    EXPECT_EQ(shown(), "stays");
}

TEST_F(Notifications, HaveTemplates)
{
    const auto templates = query<notify::IMessageTemplateFormatter>(core::Core()->Find("notify.templates"));
    ASSERT_TRUE(templates);
    EXPECT_TRUE(templates->FormatTemplate("connection.test", {"100%s"}).startsWith("Connection error: 100%s.<br>"));
    EXPECT_EQ(templates->FormatTemplate("unknown", {"x"}), "");
    // The wrapper is a second interface of the same object.
    const auto wrapper = query<core::IMessageTemplateWrapper>(templates);
    EXPECT_EQ(wrapper->WrapInTemplate("unknown", "x"), "x");
    EXPECT_TRUE(wrapper->WrapInTemplate("connection.test", "Timeout. Try again.").startsWith("Connection error: Timeout. Try again.<br>"));
}

TEST_F(Notifications, FillTheMessageWindow)
{
    const int project = core::SiteManager()->Projects().value(0)->GetId();
    tell("about a project", core::MessageWindow, project);
    tell("about <b>none</b>", core::MessageWindow);
    tell("later", core::MessageWindow);
    tell("another tool", core::MessageWindow, -1, "Ranking");
    EXPECT_FALSE(m_balloon->IsShowing());
    EXPECT_TRUE(m_dock.isVisible());
    const auto *tabs = m_dock.findChild<QTabWidget *>();
    // The messages came from two sources, "Editor" and "Ranking", and each has its tab; the latest
    // one is in front.
    ASSERT_EQ(tabs->count(), 2);
    EXPECT_EQ(tabs->tabText(tabs->currentIndex()), "Ranking");

    auto *sites = tabs->widget(0)->findChild<TTree *>();
    auto *view = tabs->widget(0)->findChild<HtmlView *>();
    // The view fills with a delay, so everything is selected anew at each look until the awaited
    // text is there, for 30 seconds at most. Line breaks become single spaces.
    const auto lines = [&](const char *awaited) {
        (void)QTest::qWaitFor([&] { return view->selectAll(), view->selectedText().contains(awaited); }, 30'000);
        return view->selectedText().simplified().toStdString();
    };
    // The newest message stands first, and the tags around "none" are gone.
    EXPECT_THAT(lines("later"), testing::ContainsRegex("[0-9. :]+ \\[Error\\] later .*about none"));
    EXPECT_TRUE(sites->isHidden());
    // Focusing the project's node narrows the view to its messages.
    sites->SetNodeFocused(sites->Root()->shown()[0]);
    EXPECT_THAT(lines("about a project"), testing::AllOf(testing::HasSubstr("about a project"), testing::Not(testing::HasSubstr("later"))));
}

// Does something with the dialog that opens, and closes it.
void withDialog(const std::function<void(QDialog &)> &work)
{
    // Must be called before the dialog opens: the opening call blocks, and the timer fires in the
    // dialog's own event loop. The work is copied because this function has returned by then.
    QTimer::singleShot(0, qApp, [work] {
        auto *dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
        ASSERT_TRUE(dialog);
        work(*dialog);
        dialog->close();
    });
}

TEST_F(Notifications, WaitForTheNextWriteWhenOneFails)
{
    platform::Database &history = m_manager->History();
    platform::execute(history, "CREATE EXCEPTION FULL_DISK 'full'");
    platform::execute(history, "CREATE TRIGGER FAILS FOR MESSAGES BEFORE INSERT AS BEGIN EXCEPTION FULL_DISK; END");
    tell("one", core::LogWarning);
    EXPECT_ANY_THROW(m_manager->History());
    // The reference from above is used here, since another History() would try to write "one"
    // again and throw while the trigger exists.
    platform::execute(history, "DROP TRIGGER FAILS");
    tell("two", core::LogWarning);
    EXPECT_EQ(count(), 2);
}

TEST_F(Notifications, AreKeptWhileTheClockIsAhead)
{
    m_manager->SetValue("option://keep.olders", 30);
    for (const int daysAgo : {365, 1}) { // the last one before, and then the next day
        tell("earlier", core::LogWarning);
        // History() has stored "earlier" under today's date, and the update then moves every row
        // back, those of the previous round included.
        platform::execute(m_manager->History(), QString("UPDATE MESSAGES SET CREATE_DATE = CREATE_DATE - %1").arg(daysAgo));
        tell("now", core::LogWarning);
        // In the first round the gap of 365 days doesn't count as age, so both rows stay. In the
        // second the rows are 366, 1, 1 and 0 days old; measured from yesterday, the first is past
        // 30 days and goes.
        EXPECT_EQ(count(), daysAgo == 1 ? 3 : 2);
    }
}

TEST_F(Notifications, AreKept)
{
    m_manager->SetValue("option://messages.limit", 3);
    for (const char *text : {"one", "two", "<b>bold</b> and plain", "four"})
        tell(text, core::LogWarning);
    tell("not for the history", core::MessageWindow);
    // Four warnings less the oldest, "one"; the message for the window isn't stored.
    EXPECT_EQ(count(), 3);

    withDialog([&](QDialog &history) {
        auto *list = history.findChild<TTree *>();
        const auto text = [&](int row) { return list->model()->index(row, 0).data().toString(); };
        EXPECT_TRUE(list->isVisible());
        EXPECT_EQ(text(0), "four");
        EXPECT_EQ(text(1), "bold and plain");
        // Rows 0 and 2 are "four" and "two", so "bold and plain" is what remains.
        list->setSelected({list->Root()->shown()[0], list->Root()->shown()[2]});
        for (QAction *action : history.actions())
            action->trigger();
        EXPECT_EQ(list->model()->rowCount(), 1);
        EXPECT_EQ(count(), 1);

        auto *clear = history.findChild<QPushButton *>("btnClear");
        for (const auto answer : {QMessageBox::No, QMessageBox::Yes}) {
            // The answer is arranged before the click, which blocks on the question. The
            // comparisons below take the bool as a number: one row after No, none after Yes.
            withDialog([&](QDialog &question) { dynamic_cast<QMessageBox &>(question).button(answer)->click(); });
            clear->click();
            EXPECT_EQ(count(), answer == QMessageBox::No);
            EXPECT_EQ(clear->isEnabled(), answer == QMessageBox::No);
        }
    });
    // Opens the dialog, in which the work arranged above is done.
    m_manager->RunEvent("events://history.show");
}

} // namespace
