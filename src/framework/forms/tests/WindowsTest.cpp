#include "Coreforms/Plugformbase.h"
#include "Coreforms/STWindowProc.h"
#include "StandIn.h"
#include "core/Corebase.h"
#include "framework/contracts/Host.h"
#include "platform/objects/Exception.h"
#include "platform/threads/Messages.h"
#include "plugin.h"
#include "print.h"
#include "zqBase/BaseThread.h"
#include <QApplication>
#include <QDialog>
#include <QLabel>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMessageBox>
#include <QSessionManager>
#include <QTest>
#include <QTimer>
#include <QVBoxLayout>
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

QStringList calls;

// Extend adds IProjectForm to what the window answers for. The flags below choose how it behaves
// when it starts or is asked to close.
class Toy : public Extend<Coreforms::TPluginForm, core::IProjectForm>
{
public:
    Toy(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context) : Extend(helper, context)
    {
        (new QVBoxLayout(this))->addWidget(new QLabel("A toy"));
        connect(this, &TPluginForm::OnPluginFormActivate, [] { calls.append("active"); });
        connect(this, &TPluginForm::OnPluginFormDeactivate, [] { calls.append("inactive"); });
        connect(this, &TPluginForm::OnPluginFormTerminate, [] { calls.append("terminate"); });
    }
    ~Toy() override { calls.append("gone"); }
    void SetProject(const Ref<core::ISiteGeneric> &project) override { SetSiteGeneric(project); }
    void StartUp() override
    {
        // "start unseen" would match no expectation, so each "start" also shows that the window
        // was visible before its StartUp().
        calls.append(isVisible() ? "start" : "start unseen");
        if (fails)
            throw Exception("no toy today");
    }
    void DeStartUp() override { calls.append("end"); }
    bool CloseQuery() override
    {
        // Written before the exception, so that a question that fails is counted too.
        calls.append("may close?");
        if (fails)
            throw Exception("it can't be saved");
        // Goes before `busy`: a window with both flags refuses for good and doesn't ask to be
        // closed later.
        if (staysOpen)
            KeepHostOpen();
        else if (busy)
            closeWhenDone(notice);
        return !busy && !staysOpen;
    }
    // Static, since the window is made and started in one call and a test can't reach it in
    // between. SetUp() doesn't reset it, so a test that sets it has to.
    static inline bool fails = false;
    bool busy = false, staysOpen = false;
    std::shared_ptr<void> notice;
};

class Windows : public testing::Test
{
protected:
    void SetUp() override
    {
        m_host.resize(900, 600);
        m_host.setLayout(new QVBoxLayout);
        // The layout makes m_host the parent of the area, which is deleted with it.
        m_host.layout()->addWidget(m_area);
        m_host.show();
        Coreforms::SetWindowArea(m_area);
        calls.clear();
    }
    void TearDown() override
    {
        // Before m_host deletes the area. settle() then lets closed windows go while the area
        // still stands.
        Coreforms::SetWindowArea(nullptr);
        settle();
    }

    // Deferred deletions aren't left to processEvents() but sent by hand; the second round handles
    // what the destructors may have posted.
    static void settle()
    {
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        QCoreApplication::processEvents();
    }
    Ref<core::IPluginForm> open()
    {
        auto form = query<core::IPluginForm>(Coreforms::CreatePluginFormExtension<Toy>(m_helper, nullptr));
        settle();
        return form;
    }
    // Null once the window has closed, though the form itself can still be asked.
    static Toy *toy(const Ref<core::IPluginForm> &form) { return dynamic_cast<Toy *>(form->GetWindow()); }

    // What the host hears after a CanClose() that said no: that the tool stays, or that it has
    // closed after all.
    struct MainWindow : Object<core::IHost>
    {
        void toolRefused() override { calls.append("host stays"); }
        void toolClosed() override { calls.append("host goes on"); }
    };
    const StandIn<MainWindow> m_mainWindow{"host"};
    const Ref<core::IPluginHelper> m_helper = std::make_shared<TestPlugin>("Toy");
    QWidget m_host;
    QMdiArea *const m_area = new QMdiArea;
};

} // namespace

TEST_F(Windows, OpenWorkAndClose)
{
    const auto form = open();
    EXPECT_THAT(calls, ElementsAre("start", "active"));
    const auto projectForm = query<core::IProjectForm>(form);
    ASSERT_TRUE(projectForm);
    EXPECT_TRUE(sameObject(projectForm, form));
    // The Toy doesn't have this interface, and the query says so with null.
    EXPECT_FALSE(query<core::IFormLayout>(form));

    calls.clear();
    // The parent is the frame in the area, so this is how the user closes it.
    toy(form)->parentWidget()->close();
    // No "gone" yet: the object outlives its closing until settle(), but its form already gives no
    // window and no further interfaces.
    EXPECT_THAT(calls, ElementsAre("may close?", "inactive", "terminate", "end"));
    EXPECT_FALSE(form->GetWindow());
    EXPECT_FALSE(query<core::IProjectForm>(form));
    EXPECT_TRUE(form->CanClose());
    settle();
    EXPECT_EQ(calls.last(), "gone");
    EXPECT_TRUE(m_area->subWindowList().isEmpty());
}

TEST_F(Windows, HearThatTheUserComesBackOnAnotherDay)
{
    const auto form = open();
    calls.clear();
    // Back on the same day, on another one, and on the same again. Only the middle round tells the
    // window that it is active; the last shows that the new day has been noted.
    for (const bool isAnotherDay : {false, true, false}) {
        if (isAnotherDay)
            m_area->setProperty("lastDay", QDate::currentDate().addDays(-1));
        Q_EMIT qApp->applicationStateChanged(Qt::ApplicationInactive);
        Q_EMIT qApp->applicationStateChanged(Qt::ApplicationActive);
    }
    EXPECT_THAT(calls, ElementsAre("active"));
}

TEST_F(Windows, ThatOpenTogetherAreActiveOneAfterAnother)
{
    // Without settle(), so the second window opens before the event loop has run. The first is
    // still told that it is active before the second starts.
    const auto first = Coreforms::CreatePluginFormExtension<Toy>(m_helper, nullptr);
    const auto second = open();
    EXPECT_THAT(calls, ElementsAre("start", "active", "start", "inactive", "active"));
}

TEST_F(Windows, LeaveTheUserWhereHeWasBefore)
{
    const auto first = open(), second = open(), third = open(), journal = open();
    auto *wide = new QLabel;
    wide->setMinimumWidth(2000);
    toy(second)->layout()->addWidget(wide);
    // The second is made the one before the journal. It has to come back when the journal closes,
    // rather than the third, which was opened right before it.
    m_area->setActiveSubWindow(static_cast<QMdiSubWindow *>(toy(second)->parentWidget()));
    m_area->setActiveSubWindow(static_cast<QMdiSubWindow *>(toy(journal)->parentWidget()));
    toy(journal)->parentWidget()->close();
    settle();
    EXPECT_EQ(m_area->currentSubWindow(), toy(second)->parentWidget());
    EXPECT_TRUE(toy(second)->parentWidget()->isMaximized());
    // The label asks for 2000 pixels where the host is 900 wide. The window must keep the width of
    // the viewport instead of growing with its content.
    EXPECT_EQ(toy(second)->parentWidget()->width(), m_area->viewport()->width()) << "what stands at the right stays in sight";
}

TEST_F(Windows, ThatFailToStartLeaveNothing)
{
    Toy::fails = true;
    EXPECT_THROW(open(), Exception);
    Toy::fails = false;
    // No "active" and no "end": a start that fails has to undo its own work. The exception skips
    // the settle() in open(), so the window was gone before it arrived here.
    EXPECT_THAT(calls, ElementsAre("start", "gone"));
    EXPECT_TRUE(m_area->subWindowList().isEmpty());
}

TEST_F(Windows, ThatFailToStartLeaveTheOthersAsTheyWere)
{
    const auto first = open(), second = open();
    Toy::fails = true;
    EXPECT_THROW(open(), Exception);
    Toy::fails = false;
    settle();
    // The failed window had been shown over the second, which must get back both its place as the
    // active one and its full size.
    EXPECT_EQ(m_area->currentSubWindow(), toy(second)->parentWidget());
    EXPECT_TRUE(toy(second)->parentWidget()->isMaximized());
}

TEST_F(Windows, HaveRoomForWorkWhenFirstRestored)
{
    for (int i = 0; i < 4; ++i) {
        // The form is dropped at once, and yet its window stays: it isn't owned by the reference.
        // So up to four windows stand in the area, and the place given to the newest must lie
        // inside it.
        QWidget *place = toy(open())->parentWidget();
        place->showNormal();
        settle();
        EXPECT_GT(place->width(), m_area->width() / 2);
        EXPECT_GT(place->height(), m_area->height() / 2);
        EXPECT_TRUE(m_area->viewport()->rect().contains(place->geometry()));
    }
}

TEST_F(Windows, TellTheClosingHostHowItGoesOn)
{
    const auto form = open();
    calls.clear();
    toy(form)->staysOpen = true;
    // KeepHostOpen() makes this a lasting refusal, and the host is told that it stays.
    EXPECT_FALSE(form->CanClose());
    settle();
    EXPECT_THAT(calls, ElementsAre("may close?", "host stays"));

    calls.clear();
    toy(form)->staysOpen = false;
    Toy::fails = true;
    // An exception from CloseQuery() counts as a no and has the same result.
    EXPECT_FALSE(form->CanClose());
    Toy::fails = false;
    settle();
    EXPECT_THAT(calls, ElementsAre("may close?", "host stays"));

    calls.clear();
    toy(form)->busy = true;
    // With closeWhenDone() the host isn't told "host stays", as the list below shows: the answer
    // is still to come.
    EXPECT_FALSE(form->CanClose());
    toy(form)->busy = false;
    toy(form)->close(); // its work has ended
    settle();
    // Asked once by the host and once by close(). The host hears that it can go on when the window
    // has ended, before the object is deleted.
    EXPECT_THAT(calls, ElementsAre("may close?", "may close?", "inactive", "terminate", "end", "host goes on", "gone"));
    EXPECT_TRUE(m_area->subWindowList().isEmpty());

    const auto another = open();
    calls.clear();
    EXPECT_TRUE(another->CanClose());
    settle();
    // CanClose() has said yes itself, so there is nothing to tell the host later.
    EXPECT_FALSE(calls.contains("host goes on"));
}

TEST_F(Windows, CloseWhenTheirWorkIsDone)
{
    const auto form = open();
    const auto finish = [&] {
        toy(form)->busy = false;
        toy(form)->workDone();
        settle();
    };
    // workDone() closes nothing unless a CloseQuery() has called closeWhenDone() before.
    finish(); // nobody wants it closed
    ASSERT_TRUE(form->GetWindow());

    toy(form)->busy = true;
    const std::weak_ptr<void> notice = toy(form)->notice = std::make_shared<int>();
    toy(form)->parentWidget()->close();
    // Now only the window still holds the notice, so the weak pointer shows how long it keeps it.
    toy(form)->notice.reset();
    EXPECT_TRUE(toy(form)->isClosing());
    EXPECT_FALSE(notice.expired());
    // The work ends, CloseQuery() is asked again and now refuses for good: the wish to close is
    // dropped, and the notice with it.
    toy(form)->staysOpen = true; // what it did can't be saved, say
    finish();
    ASSERT_TRUE(form->GetWindow());
    EXPECT_FALSE(toy(form)->isClosing());
    EXPECT_TRUE(notice.expired());

    toy(form)->staysOpen = false;
    toy(form)->busy = true;
    toy(form)->parentWidget()->close();
    finish();
    EXPECT_FALSE(form->GetWindow());
    EXPECT_TRUE(m_area->subWindowList().isEmpty()); // no empty frame
}

TEST_F(Windows, CloseWhenTheirDialogIsAnswered)
{
    for (const bool overMainWindow : {false, true}) {
        const auto form = open();
        toy(form)->busy = true;
        toy(form)->parentWidget()->close();
        QEventLoop loop;
        // The box runs an event loop of its own, in which the next shot fires. So the work ends
        // while this function still waits for the box, and the window must outlast it.
        QTimer::singleShot(0, [&] {
            QMessageBox::warning(overMainWindow ? m_area->window() : toy(form), "Warning", "You can't view details while the task is running.");
            EXPECT_TRUE(form->GetWindow()) << overMainWindow;
            loop.quit();
        });
        QTimer::singleShot(0, [&] {
            toy(form)->busy = false;
            toy(form)->workDone();
            // The box stays for 100 ms after workDone(), time enough for a window that doesn't
            // wait for it to vanish.
            QTimer::singleShot(100, [&] { QApplication::activeModalWidget()->close(); });
        });
        loop.exec();
        // Once the box is answered, the window closes by itself.
        EXPECT_TRUE(QTest::qWaitFor([&] { return !form->GetWindow(); })) << overMainWindow;
    }
}

TEST_F(Windows, OpenLikeTheFirstAndWhereTheyWere)
{
    const auto place = [](const Ref<core::IPluginForm> &form) { return form->GetWindow()->parentWidget(); };
    const auto first = open();
    EXPECT_TRUE(place(first)->isMaximized());
    const auto second = open();
    // With nothing else to go by, a new window is maximised like the one already open.
    EXPECT_TRUE(place(second)->isMaximized());
    EXPECT_TRUE(first->CanClose());

    place(second)->showNormal();
    place(second)->setGeometry(40, 30, 500, 300);
    settle();
    const auto third = open();
    // The second is the only one open and no longer maximised, so the third isn't either.
    EXPECT_FALSE(place(third)->isMaximized());
    EXPECT_TRUE(third->CanClose());
    settle();
    // Closed last, so its place is the one that is kept. The fourth opens with no other window to
    // follow and gets exactly that rectangle.
    EXPECT_TRUE(second->CanClose());
    settle();
    const auto fourth = open();
    EXPECT_FALSE(place(fourth)->isMaximized());
    EXPECT_EQ(place(fourth)->geometry(), QRect(40, 30, 500, 300));
    fourth->CanClose();
}

TEST_F(Windows, AreAsLargeAgainAfterClosingInTheTray)
{
    const auto first = open();
    first->GetWindow()->parentWidget()->showMaximized();
    const auto second = open();
    // The windows now close while they can't be seen. That they were maximised has to be
    // remembered all the same, or the next one would open small.
    m_host.hide();
    EXPECT_TRUE(second->CanClose() && first->CanClose());
    settle();
    m_host.show();
    const auto next = open();
    EXPECT_TRUE(next->GetWindow()->parentWidget()->isMaximized());
    next->CanClose();
}

TEST_F(Windows, MinimisedAreOnlyOnTheTaskBar)
{
    const auto first = open(), second = open();
    QWidget *place = second->GetWindow()->parentWidget();
    place->showMinimized();
    settle();
    // Minimising hides the frame and leaves no minimised state behind, so no small title bar stays
    // in the area.
    EXPECT_FALSE(place->isVisible());
    EXPECT_FALSE(place->isMinimized());
    // Activated and shown again, the window comes back with its content.
    m_area->setActiveSubWindow(qobject_cast<QMdiSubWindow *>(place));
    place->show();
    settle();
    EXPECT_TRUE(second->GetWindow()->isVisible());

    place->showMaximized();
    settle();
    place->showMinimized();
    settle();
    EXPECT_FALSE(place->isVisible());
    EXPECT_TRUE(place->isMaximized()) << "when it comes back";
    first->CanClose();
    second->CanClose();
}

TEST_F(Windows, WaitForAThreadBehindADialog)
{
    const auto form = open();
    // Only a part of the tool, so STShowModal() has to find the window by going up through the
    // parents.
    QLabel part(toy(form));
    for (const bool cancelled : {false, true}) {
        QDialog dialog;
        bool wasClosedToTheUser = false;
        zqBase::TBaseThread thread;
        // Uncancelled, the work ends by itself and the watch accepts the dialog. Cancelled, the
        // worker rejects the dialog and waits until STShowModal() tells it to stop; the dialog is
        // then shown again, and so the window is still disabled when the worker looks.
        thread.OnRun = [&](zqBase::TBaseThread &self) {
            if (cancelled) {
                self.Synchronize([&] { dialog.reject(); });
                platform::waitFor(self.BrakeEvent);
            }
            self.Synchronize([&] { wasClosedToTheUser = !toy(form)->isEnabled(); });
            self.Stop();
        };
        // The user's first answer counts: Rejected stays the result although the dialog shown
        // again ends with Accepted.
        EXPECT_EQ(Coreforms::STShowModal(&dialog, &part, &thread), cancelled ? QDialog::Rejected : QDialog::Accepted);
        EXPECT_TRUE(wasClosedToTheUser);
        EXPECT_TRUE(toy(form)->isEnabled());
    }
    // A parent deletes its children, and this one lives on the stack.
    part.setParent(nullptr);
    form->CanClose();
}

TEST_F(Windows, AskWhileTheOthersStayUsable)
{
    const auto form = open(), other = open();
    m_area->setActiveSubWindow(qobject_cast<QMdiSubWindow *>(toy(form)->parentWidget()));
    settle();
    calls.clear();
    QDialog dialog;
    bool came = false;
    // Runs inside the dialog's event loop, while ShowModalOnlyForm() below is still waiting.
    QTimer::singleShot(0, &dialog, [&] {
        came = dialog.isVisible() && dialog.isEnabled() && !toy(form)->isEnabled() && toy(other)->isEnabled();
        // The frame can't be closed either while the window waits for its dialog.
        EXPECT_FALSE(toy(form)->parentWidget()->close());

        m_area->setActiveSubWindow(qobject_cast<QMdiSubWindow *>(toy(other)->parentWidget()));
        settle();
        EXPECT_FALSE(dialog.isVisible()) << "it belongs to the other window";
        m_area->setActiveSubWindow(qobject_cast<QMdiSubWindow *>(toy(form)->parentWidget()));
        settle();
        EXPECT_TRUE(dialog.isVisible());
        dialog.done(7);
    });
    // The number given to done() comes back unchanged, as from exec().
    EXPECT_EQ(toy(form)->ShowModalOnlyForm(&dialog), 7);
    EXPECT_TRUE(came);
    EXPECT_TRUE(toy(form)->isEnabled());
    EXPECT_TRUE(form->CanClose());
    other->CanClose();
}

TEST_F(Windows, LetTheEndOfTheProgramCancelTheirDialogs)
{
    struct Dialog : QDialog
    {
        bool stays = false;
        // Stands for a dialog that doesn't let itself be cancelled.
        void reject() override { stays ? void() : QDialog::reject(); }
    };
    const auto form = open(), other = open();
    {
        Dialog first, second;
        QTimer::singleShot(0, &first, [&] {
            // The second dialog's loop runs inside the first one's, so the code of `form` can go
            // on only when `other` has its answer.
            QTimer::singleShot(0, &second, [&] {
                calls.clear();
                second.stays = true;
                // Although `form` is the one to close, the dialog of `other` has to be cancelled
                // as well, and it refuses. So the host is told to stay.
                EXPECT_FALSE(form->CanClose());
                settle();
                EXPECT_THAT(calls, ElementsAre("host stays")) << "the host waits no longer";
                second.stays = false;
                // Now both dialogs give way, but the answer is still no: the functions that show
                // them haven't returned. The window closes by itself afterwards.
                EXPECT_FALSE(form->CanClose()) << "not while its code waits for the dialog";
            });
            EXPECT_EQ(toy(other)->ShowModalOnlyForm(&second), QDialog::Rejected);
        });
        EXPECT_EQ(toy(form)->ShowModalOnlyForm(&first), QDialog::Rejected);
        // Still there until settle() below, when the dialogs on the stack are gone.
        EXPECT_TRUE(form->GetWindow());
    }
    settle();
    EXPECT_FALSE(form->GetWindow());
    EXPECT_TRUE(calls.contains("host goes on"));
    other->CanClose();
}

TEST_F(Windows, LetALogOutCancelTheirHiddenDialogs)
{
    const auto form = open(), other = open();
    {
        QDialog dialog;
        QTimer::singleShot(0, &dialog, [&] {
            m_area->setActiveSubWindow(qobject_cast<QMdiSubWindow *>(toy(form)->parentWidget()));
            settle();
            EXPECT_FALSE(dialog.isVisible());
            Q_EMIT qApp->commitDataRequest(static_cast<QSessionManager &>(static_cast<QObject &>(*qApp))); // nobody here asks it anything
        });
        // If nothing cancels the dialog, it is accepted after 3 seconds: the test then fails
        // instead of hanging.
        QTimer::singleShot(3000, &dialog, &QDialog::accept);
        EXPECT_EQ(toy(other)->ShowModalOnlyForm(&dialog), QDialog::Rejected);
    }
    EXPECT_TRUE(other->CanClose());
    form->CanClose();
}

TEST_F(Windows, LetTheEndOfTheProgramCancelWhatAnAnsweredDialogWaitsFor)
{
    const auto form = open(), other = open();
    {
        QDialog first, second;
        QTimer::singleShot(0, &first, [&] {
            QTimer::singleShot(0, &second, [&] {
                m_area->setActiveSubWindow(qobject_cast<QMdiSubWindow *>(toy(form)->parentWidget()));
                settle();
                EXPECT_FALSE(second.isVisible());
                // The first dialog has its answer, but its ShowModalOnlyForm() can't return before
                // the loop of the second, which lies above it, has ended.
                first.accept();
                settle();
                EXPECT_TRUE(second.isVisible()) << "the user sees what is still to be answered";
                // So the second is cancelled, though it belongs to the other window. The first
                // keeps its Accepted, and `form` closes once its code has returned.
                EXPECT_FALSE(form->CanClose()) << "its code goes on after the other window's";
            });
            QTimer::singleShot(3000, &second, &QDialog::accept);
            EXPECT_EQ(toy(other)->ShowModalOnlyForm(&second), QDialog::Rejected);
        });
        EXPECT_EQ(toy(form)->ShowModalOnlyForm(&first), QDialog::Accepted);
    }
    settle();
    EXPECT_FALSE(form->GetWindow());
    other->CanClose();
}
