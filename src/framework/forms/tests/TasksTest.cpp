/*
 * Takes a small task through its runs and compares what happened, in order, with what should have.
 * Scan writes its hooks into `calls`, and two subscriptions add the states and log messages that
 * the base posts, so one list shows how both interleave. Work that comes from another thread
 * appears there after processEvents(). Settings, their pages and the text for a stopped task are
 * tested as well.
 */
#include "Coreforms/Tasksbase.h"
#include "framework/contracts/Host.h"
#include "jxplugincommon/jxplugincommon.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include <QCoreApplication>
#include <gmock/gmock.h>
#include <thread>

using testing::ElementsAre;

namespace {

struct Settings
{
    enum Mode { Quick, Full };
    int depth = 3;
    Mode mode = Quick;
    QString address = "home";
    // The names are the keys that writeFields() looks for, so a renamed one no longer finds its
    // value.
    void fields(auto &&field)
    {
        field("Depth", depth);
        field("Mode", mode);
        field("Address", address);
    }
};

QStringList calls; // hooks and posted states, in their order

class Scan : public Coreforms::TTask<Settings>
{
public:
    using TTask::TTask;
    ~Scan() override { calls.append("gone"); }
    void TaskStart() override
    {
        // Written before the throw, so a failed start shows its hook too.
        calls.append("start");
        if (TaskConfig().address.isEmpty())
            throw Exception("nowhere to go");
    }
    void TaskStop() override { calls.append("stop"); }
    void TaskPause() override { calls.append("pause"); }
    void TaskContinue() override { calls.append("continue"); }
    void TaskTerminated() override
    {
        EXPECT_TRUE(query<core::ITask>(self<core::ITask>())); // still whole
        calls.append("terminated");
    }
    QString GetShortDescription() override { return "report=scan"; }
};

class Tasks : public testing::Test
{
protected:
    void SetUp() override
    {
        // Needed for every test: the task of the one before writes "gone" when its fixture is
        // destroyed.
        calls.clear();
        // With the deleter of makeOnMain(), without which a dropped task would get neither its
        // stop nor its "terminated".
        m_task = Coreforms::makeOnMain<Scan>(nullptr, nullptr);
        m_state = core::Subscription("task::status", [](const auto &, int state, const QVariant &) {
            calls.append(QString::number(state));
        });
        m_message = core::Subscription("task::message", [](const auto &task, int kind, const QVariant &item) {
            EXPECT_TRUE(query<core::ITask>(task));
            calls.append(QString("%1: %2").arg(kind).arg(fromVariant<core::ILogItem>(item)->Record().text));
        });
    }

    Ref<Scan> m_task;
    core::Subscription m_state, m_message;
};

} // namespace

TEST_F(Tasks, GoThroughTheirStates)
{
    // On a task that hasn't started these three leave no trace, and neither does the second
    // Start() below.
    m_task->Stop();
    m_task->Pause();
    m_task->Continue();
    m_task->Start();
    m_task->Start();
    m_task->StateChanged(core::Running);
    m_task->Pause();
    m_task->StateChanged(core::Paused);
    m_task->Continue();
    m_task->Stop();
    m_task->Stop();
    m_task->SetExitCode(core::FailedOrCancelled);
    m_task->StateChanged(core::Stopped);
    m_task->StateChanged(core::Running); // a job that was late
    // Starting 1, running 3, pausing 5, paused 6, continuing 4, stopping 2, stopped 0. A pending
    // state comes before its hook, and the late Running after 0 is dropped.
    EXPECT_THAT(calls, ElementsAre("1", "start", "3", "5", "pause", "6", "4", "continue", "2", "stop", "0"));
    EXPECT_EQ(m_task->GetExitCode(), core::FailedOrCancelled);

    calls.clear();
    // The run has already stopped, so the first call terminates it at once; the second finds no
    // run to terminate.
    m_task->Shutdown();
    m_task->Shutdown();
    EXPECT_THAT(calls, ElementsAre("terminated"));
    m_task->Start();
    EXPECT_EQ(m_task->GetExitCode(), 0);
}

TEST_F(Tasks, ThatCannotStartSayWhy)
{
    m_task->TaskConfig().address.clear();
    m_task->Start();
    // The first "1" is the state StartPending, the one before the text is the kind LogError. There
    // is no "stop", since the base reports the end itself.
    EXPECT_THAT(calls, ElementsAre("1", "start", "1: nowhere to go", "0"));
    EXPECT_EQ(m_task->GetExitCode(), core::FailedOrCancelled);
}

TEST_F(Tasks, AreTerminatedOnceHoweverTheyEnd)
{
    m_task->Start();
    m_task->Shutdown();
    // Nothing is terminated yet: Shutdown() has asked for the stop, but the run still has to
    // report it.
    EXPECT_THAT(calls, ElementsAre("1", "start", "2", "stop"));
    std::thread([&] { m_task->StateChanged(core::Stopped); }).join();
    QCoreApplication::processEvents();
    EXPECT_THAT(calls.mid(4), ElementsAre("0", "terminated"));

    calls.clear();
    m_task->Start();
    std::thread([&] { m_task.reset(); }).join(); // the last reference, on a worker
    // On the worker the deleter has only posted itself, so no hook has run there.
    EXPECT_THAT(calls, ElementsAre("1", "start"));
    QCoreApplication::processEvents();
    // No "0" this time: Scan doesn't report its stop, and the deleter doesn't wait for that.
    EXPECT_THAT(calls.mid(2), ElementsAre("2", "stop", "terminated", "gone"));
}

TEST_F(Tasks, KeepTheirSettings)
{
    const Ref<core::ITask> task = m_task;
    core::taskConfig<Settings>(task) = {7, Settings::Full, "a;b"};
    // TTask::Object() gives null for a type other than its Settings.
    EXPECT_THROW(core::taskConfig<QString>(task), std::bad_cast);
    const QByteArray saved = query<core::ITaskConfig>(task)->Save();
    // Back to depth 3, so that the 7 below can only come from the saved bytes.
    core::taskConfig<Settings>(task) = {};
    query<core::ITaskConfig>(task)->Load(saved);
    // Bytes that can't be read leave the settings as they are.
    query<core::ITaskConfig>(task)->Load("damaged");
    EXPECT_EQ(m_task->TaskConfig().depth, 7);
    EXPECT_EQ(m_task->TaskConfig().mode, Settings::Full);
    EXPECT_EQ(m_task->TaskConfig().address, "a;b");

    // Read field by field: "many" is no number and leaves 7, the unknown name is passed over, and
    // Mode still becomes 0, which is Quick.
    core::writeFields(m_task->TaskConfig(), {{"Depth", "many"}, {"Unknown", 1}, {"Mode", 0}});
    EXPECT_EQ(m_task->TaskConfig().depth, 7);
    EXPECT_EQ(m_task->TaskConfig().mode, Settings::Quick);
}

TEST_F(Tasks, ShowTheirPages)
{
    class Page : public Coreforms::TTaskConfigForm
    {
    public:
        using TTaskConfigForm::TTaskConfigForm;
        void deepen()
        {
            ++GetTaskConfig<Settings>().depth;
            DataModified();
        }
    };
    QWidget dialog, place(&dialog);
    int messages = 0;
    platform::handleMessages(&dialog, [&](const platform::Message &message) -> std::optional<qintptr> {
        // 2026 is WM_TASKCONFIGCHANGED.
        messages += message.id == 2026;
        return {};
    });
    auto form = query<core::ITaskForm>(Coreforms::CreateTaskFormBase<Page>(nullptr, m_task));
    form->ShowConfigPage(&place, core::ITaskForm::Mail, &dialog); // it has none
    // A layout would count as a child too, so the call has returned before making one.
    EXPECT_TRUE(place.children().isEmpty());
    form->ShowConfigPage(&place, core::ITaskForm::Parameters, &dialog);
    // A local class can't have Q_OBJECT, so the page is found as a plain QWidget and cast by its
    // C++ type.
    auto *page = dynamic_cast<Page *>(place.findChild<QWidget *>());
    ASSERT_TRUE(page);
    page->deepen();
    // DataModified() posts its message, which arrives only here.
    QCoreApplication::processEvents();
    EXPECT_EQ(messages, 1);
    EXPECT_EQ(m_task->TaskConfig().depth, 4);
    form->ShowConfigPage(nullptr, core::ITaskForm::Parameters, nullptr);
    // The page has left the widget but lives on until the form deletes it.
    EXPECT_FALSE(place.findChild<QWidget *>());
}

TEST(TaskLog, TellsWhoHasStoppedATask)
{
    EXPECT_EQ(jxplugincommon::StoppedText(), "Cancelled by user");
    struct LoggingOut : Object<core::IHost>
    {
        bool sessionEnds() override { return true; }
    };
    core::Core()->Register("host", query<IInterface>(std::make_shared<LoggingOut>()));
    EXPECT_FALSE(jxplugincommon::StoppedText().contains("user"));
    // Taken out again, or later tests would find a session that ends.
    core::Core()->Register("host", {});
}
