/*
 * Opens the dialog that edits a task, works in it as a user would and checks what reaches the job,
 * the database and the scheduler. EditTask() blocks while its dialog is open, so the steps are
 * passed in as functions that run inside it, with further dialogs nested in the same way. Where
 * storage matters, the test restarts and looks the job up by its number. The last test does the
 * same for the settings page, whose values must reach the engine and the desktop's autostart.
 */
#include "Coreforms/DSAMsg.h"
#include "core/Extensions.h"
#include "definitions.h"
#include "framework/contracts/SettingsPages.h"
#include "platform/system/Files.h"
#include "scheduler/SchedulerTaskForm.h"
#include "window.h"
#include <QTabWidget>

using namespace Timetabstub;
using toys::taskOf;
using testing::HasSubstr, testing::Not;

// Declared by hand because the test calls the plugin's entry point directly. With C linkage the
// linker doesn't compare parameters, so this has to be kept equal to the definition.
extern "C" Ref<core::IPluginExtension> CreatePluginConfigurator(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context);

namespace {

// Adds to the scheduling fixture what the tests of this dialog share: opening it, making a new
// task and reading its complaints.
class TaskDialog : public Scheduling
{
protected:
    // Runs work while the dialog is open and tells whether the edit was accepted. Work that never
    // presses OK therefore gives false.
    static bool edit(const Job &job, const std::function<void(QDialog &)> &work)
    {
        bool accepted = false;
        inDialog([&] { accepted = scheduler::EditTask(job); }, work);
        return accepted;
    }
    Job fresh() { return m_jobs->NewTaskDefinition(core::PluginManager()->ByName("Toy"), project()); }
    // Takes the last label in the bar, which holds the text. A hidden bar counts as no problem,
    // whatever its label still says.
    static std::string problems(QDialog &dialog)
    {
        const QWidget &bar = in(dialog, "Problems");
        return bar.isVisible() ? bar.findChildren<QLabel *>().last()->text().toStdString() : "";
    }
};

} // namespace

TEST_F(TaskDialog, SavesAWeeklyTaskWithItsMail)
{
    const int account = addAccount(25);
    const Job job = fresh();
    EXPECT_TRUE(edit(job, [](QDialog &dialog) {
        EXPECT_TRUE(in<QRadioButton>(dialog, "rbOneTime").isChecked());
        EXPECT_EQ(in<QTabWidget>(dialog, "tcTaskConfig").count(), 3) << "nobody to publish to";
        inDialog([&] { click(dialog, "btnChangeRecurring"); }, [](QDialog &recurrence) {
            click(recurrence, "rbWeekly");
            // Sunday is ticked beforehand, so this click clears it and leaves the week without a
            // day. OK must then keep the dialog open until Friday is chosen.
            click(recurrence, "cbSun");
            okButton(recurrence).click();
            EXPECT_TRUE(recurrence.isVisible()) << "without a day";
            shoot(recurrence, "recurrence");
            click(recurrence, "cbFri");
            okButton(recurrence).click();
        });
        // Longer than what is stored: 2000 of the 2500 characters are expected after the restart.
        in<QPlainTextEdit>(dialog, "memComments").insertPlainText(QString(2500, 'n'));
        shoot(dialog, "task");
        click(dialog, "stbNext");
        // Looks like markup and like a placeholder, yet it must be shown and stored as typed.
        in<QLineEdit>(dialog, "edToyName").setText("<b>%EMAIL_TO%");
        events();
        click(dialog, "stbNext");
        EXPECT_TRUE(in(dialog, "stPanelEmailing").isEnabled()) << "what is only published is made in the same way";
        click(dialog, "cbMail");
        // Typing addresses must be judged by the dialog alone. The counter shows that the tool
        // isn't asked to validate its own settings again for it.
        const int asked = toys::validations;
        in<QComboBox>(dialog, "edMailTo").setEditText("a@a.test, wrong");
        EXPECT_EQ(toys::validations, asked) << "which may take long";
        EXPECT_THAT(problems(dialog), HasSubstr("Invalid e-mail address"));
        EXPECT_FALSE(okButton(dialog).isEnabled());
        shoot(dialog, "task-mail");
        in<QComboBox>(dialog, "edMailTo").setEditText("a@a.test, b@a.test");
        in<QComboBox>(dialog, "cbHowToSend").setCurrentText("Attached .xls");
        inDialog([&] { click(dialog, "btnAddEmailCopy"); }, [](QDialog &copies) {
            in<QComboBox>(copies, "edCC").setEditText(" c@a.test;");
            in<QComboBox>(copies, "edBCC").setEditText("d@");
            okButton(copies).click();
            EXPECT_TRUE(copies.isVisible());
            shoot(copies, "copies");
            in<QComboBox>(copies, "edBCC").setEditText("d@a.test");
            okButton(copies).click();
        });
        EXPECT_THAT(pageText(dialog, "hvTaskSummary"), testing::AllOf(HasSubstr("Weekly (Fri), every week"), HasSubstr("<b>%EMAIL_TO%"),
                                                                      HasSubstr("Bcc: d@a.test"), Not(HasSubstr("Publishing"))));
        okButton(dialog).click();
    }));
    // The number is taken before the restart, because the job has to be found anew afterwards.
    const int id = job->JobId();
    restart();
    const Job saved = m_jobs->ByJobId(id);
    ASSERT_TRUE(saved);
    EXPECT_EQ(saved->NextRunDateTime().date.dayOfWeek(), Qt::Friday);
    EXPECT_EQ(saved->Comments().size(), 2000);
    EXPECT_EQ(taskOf(saved)->TaskConfig().name, "<b>%EMAIL_TO%");
    EXPECT_EQ(ReadJobMail(id), (JobMail{true, "a@a.test, b@a.test", "c@a.test", "d@a.test", "", "", HowToSend::AttachedXls, account}));

    // Opens the dialog only to read the line with the copies; nothing is confirmed, so the job
    // stays as it is.
    const auto copies = [&](const Job &other) {
        QString line;
        edit(other, [&](QDialog &dialog) { line = in<QLineEdit>(dialog, "edEmailCopy").text(); });
        return line;
    };
    EXPECT_EQ(copies(fresh()), "Cc: c@a.test, Bcc: d@a.test") << "remembered";
    EXPECT_EQ(copies(add("saved", "Toy", true)), "") << "nobody chose them for this one";
}

TEST_F(TaskDialog, ChangesNothingWhenCancelledOrRunning)
{
    installClients();
    const Job job = add("before", "Toy", true);
    // Changes one thing in each place: the tool's own settings, the active state and publishing.
    // It doesn't press OK, so the caller decides how the edit ends.
    const auto change = [](QDialog &dialog) {
        in<QLineEdit>(dialog, "edToyName").setText("after");
        click(dialog, "cbActiveTask");
        click(dialog, "cbPublish");
        EXPECT_THAT(pageText(dialog, "hvTaskSummary"), HasSubstr("Ann, Bob"));
    };
    const auto isUnchanged = [&] { return taskOf(job)->TaskConfig().name == "before" && job->Enabled() && !job->Publishing(); };
    EXPECT_FALSE(edit(job, change));
    EXPECT_TRUE(isUnchanged());
    m_scheduler->RunNow(job, true);
    // A running task can't be changed: OK brings a message, and the job must keep its old values.
    edit(job, [&](QDialog &dialog) {
        change(dialog);
        inDialog([&] { okButton(dialog).click(); }, answer(QMessageBox::Ok));
    });
    EXPECT_TRUE(isUnchanged());
    m_scheduler->StopRunningTasks();
    events();
    EXPECT_TRUE(edit(job, [&](QDialog &dialog) { change(dialog), okButton(dialog).click(); }));
    // A task that isn't active has no next start, so saving clears that too.
    EXPECT_TRUE(job->Publishing() && !job->Enabled() && job->NextRunDateTime().isNull());
}

TEST_F(TaskDialog, TakesBackAnEditThatWasStoredInPart)
{
    const Job job = add("before", "Toy", true);
    edit(job, [&](QDialog &dialog) {
        in<QLineEdit>(dialog, "edToyName").setText("after");
        // The division by zero makes any write to JOBMAIL fail, and with it the saving of the mail
        // settings. The name, changed in the same edit, must then be taken back as well.
        platform::execute(SchedulerDatabase(), "CREATE TRIGGER NO_MAIL FOR JOBMAIL BEFORE INSERT OR UPDATE AS BEGIN POST_EVENT 1/0; END");
        inDialog([&] { okButton(dialog).click(); }, answer(QMessageBox::Ok));
        // Dropped while the dialog is still open, so that the trigger can't disturb anything after
        // this edit.
        platform::execute(SchedulerDatabase(), "DROP TRIGGER NO_MAIL");
    });
    const int id = job->JobId();
    // Only a restart shows what the database holds; the job in memory could have been reset
    // without it.
    restart();
    EXPECT_EQ(taskOf(m_jobs->ByJobId(id))->TaskConfig().name, "before");
}

TEST_F(TaskDialog, SavesATaskThatHasFallenDueMeanwhile)
{
    m_scheduler->SetActive(true);
    const TimeStamp now = TimeStamp::now();
    const Job job = add("before", "Toy", true);
    // Starts tomorrow, so the task isn't due when the dialog opens.
    job->SetSchedule({.freqType = Once, .activeStart = {now.date.addDays(1), now.time}});
    job->SetEnabled(true);
    EXPECT_TRUE(edit(job, [&](QDialog &dialog) {
        in<QLineEdit>(dialog, "edToyName").setText("after");
        // Plays the start that comes while the dialog is open: the next run moves to today and the
        // job is queued. Saving must not work out the next run anew, which would give tomorrow and
        // lose this start.
        job->SetNextRunDateTime({now.date, {}});
        m_scheduler->RunNow(job, false);
        events();
        EXPECT_TRUE(job->IsQueued());
        okButton(dialog).click();
    }));
    EXPECT_EQ(taskOf(job)->TaskConfig().name, "after");
    EXPECT_TRUE(job->IsQueued() && job->Enabled());
    EXPECT_EQ(job->NextRunDateTime().date, now.date) << "this start isn't passed over";

    // Switching the task off must also take it out of the queue, or it would still run once.
    EXPECT_TRUE(edit(job, [&](QDialog &dialog) {
        click(dialog, "cbActiveTask");
        okButton(dialog).click();
    }));
    EXPECT_FALSE(job->IsQueued() || job->Enabled());

    job->SetEnabled(true);
    // The schedule's single start was yesterday, while the next run is first set to tomorrow and
    // then falls due during the edit. A start in the past would normally be a problem, but it must
    // not block OK when the task is being switched off.
    job->SetSchedule({.freqType = Once, .activeStart = {now.date.addDays(-1), now.time}}); // it has no later start
    job->SetNextRunDateTime({now.date.addDays(1), now.time});
    EXPECT_TRUE(edit(job, [&](QDialog &dialog) {
        job->SetNextRunDateTime({now.date, {}});
        click(dialog, "cbActiveTask");
        okButton(dialog).click();
    })) << "it can be kept from starting";
    EXPECT_FALSE(job->Enabled());
}

TEST_F(TaskDialog, TellsWhyATaskCannotRun)
{
    edit(fresh(), [](QDialog &dialog) {
        EXPECT_EQ(problems(dialog), "");
        in<QDateEdit>(dialog, "dtOneTime").setDate({2020, 1, 1});
        in<QLineEdit>(dialog, "edToyName").clear();
        // The tool's own complaint comes through the event loop, so it is there only after this.
        // Both problems must then be listed, the schedule's first.
        events();
        EXPECT_THAT(problems(dialog), HasSubstr("unavailable period of time.<br>Toys need a name."));
        EXPECT_EQ(in<QLabel>(dialog, "lbEstimatedNextRunTimeValue").text(), "Never");
        EXPECT_FALSE(okButton(dialog).isEnabled());
        // A recurring task has later starts, so the complaint about the past date must go although
        // that date is still set.
        click(dialog, "rbRecurring");
        EXPECT_EQ(in<QLineEdit>(dialog, "memRecurring").text(), "Daily, every 1 day(s)");
        EXPECT_THAT(problems(dialog), Not(HasSubstr("unavailable")));
        EXPECT_THAT(in<QLabel>(dialog, "lbEstimatedNextRunTimeValue").text().toStdString(), HasSubstr("(the Scheduler is off)"));
        // This click switches the task off, and the estimate has to follow at once.
        click(dialog, "cbActiveTask");
        EXPECT_EQ(in<QLabel>(dialog, "lbEstimatedNextRunTimeValue").text(), "Never");
    });
}

TEST_F(TaskDialog, LeavesNothingBehindThatFollowsTheSettings)
{
    // This tool's settings make EditTask() throw. The half-built dialog must be destroyed on the
    // way out, so no widget with the name of its account list may be left in the application.
    EXPECT_THROW(scheduler::EditTask(add("broken", "Toy", true)), Exception);
    EXPECT_TRUE(std::ranges::none_of(QApplication::allWidgets(), [](const QWidget *widget) { return widget->objectName() == "cbMailAccounts"; }))
        << "its dialog has gone";
}

TEST_F(TaskDialog, OffersOnlyWhatTheReportHas)
{
    const Job job = add("table", "Toy", true);
    taskOf(job)->TaskConfig().reports = "table";
    // The stored format is .mht, but the definition below renders csv and nothing else. The dialog
    // must therefore offer .csv instead of keeping a choice that can't be made.
    WriteJobMail(job->JobId(), {.enable = true, .recipients = "a@a.test", .howToSend = HowToSend::AttachedMht, .account = addAccount(25)});
    testing_reports::writeDefinitions({{"table", "<transform/><render><csv/></render>"}});
    edit(job, [&](QDialog &dialog) {
        EXPECT_EQ(in<QComboBox>(dialog, "cbHowToSend").currentText(), "Attached .csv");
        // The dialog asks again whether there is a report when the tool's settings change, so each
        // switch here is followed by a new text and events().
        job->Task()->SetCanPublish(false);
        in<QLineEdit>(dialog, "edToyName").setText("no report");
        events();
        EXPECT_FALSE(in<QCheckBox>(dialog, "cbMail").isChecked() || in(dialog, "cbMail").isEnabled());
        job->Task()->SetCanPublish(true);
        in<QLineEdit>(dialog, "edToyName").setText("table");
        events();
        // The tick was taken away by the lack of a report, not by the user, so it returns with the
        // report.
        EXPECT_TRUE(in<QCheckBox>(dialog, "cbMail").isChecked()) << "nobody has switched it off";
    });
    // The definitions outlast this test, so the shipped ones are put back for those that follow.
    testing_reports::useShippedDefinitions();
}

TEST_F(TaskDialog, LeadsToTheFirstMailAccount)
{
    // Deletes the first account until none is left, as the list gets shorter with each step.
    for (const auto accounts = core::manager<jxEMailAccounts::IjxEmailAccountManager>("jxEMailAccounts"); accounts->Count();)
        accounts->Item(0)->Delete();
    edit(fresh(), [](QDialog &dialog) {
        // Without an account, ticking the mail box asks a question. Answering "No" leaves the
        // problem standing in the bar.
        inDialog([&] { click(dialog, "cbMail"); }, answer(QMessageBox::No));
        EXPECT_THAT(problems(dialog), HasSubstr("There is no e-mail account"));
    });
}

TEST_F(TaskDialog, KeepsAMultiTaskRecurring)
{
    const Job job = add("profile", "Multi", true);
    // Gives the multi task a single start, which its dialog doesn't offer. Saving must turn it
    // into a daily one and keep the time, 7:30, although the date has long passed.
    job->SetSchedule({.freqType = Once, .activeStart = {{2020, 1, 1}, {7, 30}}});
    edit(job, [](QDialog &dialog) {
        EXPECT_FALSE(dialog.findChild<QTabWidget *>() || in(dialog, "cbActiveTask").isEnabled() || in(dialog, "rbOneTime").isEnabled());
        shoot(dialog, "multitask");
        okButton(dialog).click();
    });
    EXPECT_EQ(job->GetSchedule().freqType, Daily);
    EXPECT_EQ(job->NextRunDateTime().time, QTime(7, 30));
}

TEST_F(TaskDialog, SettingsReachTheEngineAndTheDesktop)
{
    // The file goes below XDG_CONFIG_HOME, so this variable has to be set for the test.
    const QString entry = qEnvironmentVariable("XDG_CONFIG_HOME") + "/autostart/sorvane.desktop";
    // Declared before owner and so destroyed after it: the page, a child of owner, goes first.
    const auto settings = query<core::IPluginConfigurator>(CreatePluginConfigurator({}, {}));
    QWidget owner;
    QWidget &page = *settings->CreatePage(&owner);
    owner.setLayout(zqStSkinCtrls::column({&page}));
    owner.resize(688, 440);
    settings->Load();
    dynamic_cast<core::ISettingsPages &>(page).open("general");
    owner.show();
    EXPECT_TRUE(in(page, "cbWindowsStartup").isVisible());
    shoot(owner, "settings");
    // Each click flips a box: autostart goes on, the other two go off, as the checks after Save()
    // show.
    for (const char *box : {"cbWindowsStartup", "cbClearFilters", "cbShowExpiredTasks"})
        click(page, box);
    // Zero allows no task at all, so even a start by hand must be turned down with LimitReached.
    in<QSpinBox>(page, "edConcurrentActivities").setValue(0);
    in<QTimeEdit>(page, "dtStartAt").setTime({6, 15});
    settings->Save();
    EXPECT_EQ(m_scheduler->RunNow(add("task"), true), IScheduler::LimitReached);
    EXPECT_EQ(fresh()->GetSchedule().activeStart.time, QTime(6, 15));
    EXPECT_EQ(SchedulerConfig::read().show_expired, 0);
    EXPECT_FALSE(Coreforms::DSAIdentsGetState("scheduler_auto_reset_filter"));
    // Each part of the command is in quotes, since a path may contain blanks. The data folder is
    // passed through env, because the desktop starts the program without this process's
    // environment.
    EXPECT_THAT(platform::readFile(entry).toStdString(), testing::ContainsRegex("\nExec=\"env\" \"SORVANE_HOME=/[^\"]+\" \"/[^\"]+\" -hidetotray\n"));

    // Loads what was just saved, so the same clicks now flip the boxes back. Switching autostart
    // off must remove the file, not merely change it.
    settings->Load();
    for (const char *box : {"cbWindowsStartup", "cbClearFilters"})
        click(page, box);
    settings->Save();
    EXPECT_FALSE(QFile::exists(entry));
}
