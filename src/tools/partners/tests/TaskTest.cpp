/*
 * Runs the scheduler's partner task in its three kinds, search, letters and link check, and shows
 * its settings page. The fixture starts the task, waits for it to stop and collects what it says
 * on two channels: the log of the task itself and the notifications meant for the user. The tests
 * mostly change the data or the servers between runs, since much of what matters, such as not
 * repeating a notification, shows only in the second or third run.
 */
#include "Allycore/KernelProfiles.h"
#include "Allycore/PartnerShedulerTaskUnit.h"
#include "PartnerEngines.h"
#include "PartnerPages.h"
#include "PostOffice.h"
#include "core/Coreinst.h"
#include "modal.h"
#include "platform/system/Registry.h"
#include "plugin.h"
#include "print.h"
#include "shoot.h"
#include "zqBase/uKernelConsts.h"
#include <QLabel>
#include <QPlainTextEdit>
#include <QVBoxLayout>
#include <gmock/gmock.h>

using namespace Allycore;
using testing::HasSubstr;

// Declared by hand because the form is reached through its exported C name. The linker does not
// compare parameters for such names, so a changed signature has to be changed here too.
extern "C" Ref<core::IPluginExtension> CreateTaskForm(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);

namespace {

// Presents a project to the task as a site of the host program. It keeps a copy of the project, so
// it does not depend on the fixture's lifetime.
struct Site : Object<core::ISiteGeneric>
{
    explicit Site(const Allyscout::TProject &project) : project(project) {}
    int GetId() const override { return project.GlobalId; }
    int GetServerId() const override { return 0; }
    QString GetUrl() const override { return project.Url; }
    QString GetDescription() const override { return {}; }
    QVariant Value(const QString &) const override { return {}; }
    const Allyscout::TProject project;
};

struct Task : testing::Test, PartnerPages
{
    // Starts the task and returns its exit code once it has stopped. The log is emptied first and
    // so covers one run, while told keeps growing until a test clears it. The function given as
    // meanwhile is called straight after the start, with the task still at work.
    int run(TPartnerTaskType type, const std::function<void()> &meanwhile = {})
    {
        log.clear();
        task->TaskConfig().TaskType = type;
        task->Start();
        if (meanwhile)
            meanwhile();
        // The wait keeps the event loop going, which the subscriptions need for delivery on the
        // main thread. After two minutes it gives up and the test fails.
        EXPECT_TRUE(QTest::qWaitFor([this] { return task->Status() == core::Stopped; }, 120000));
        return task->GetExitCode();
    }

    const Ref<TPartnerTask> task = Coreforms::makeOnMain<TPartnerTask>(std::make_shared<TestPlugin>("Partner"), std::make_shared<Site>(project));
    // The strings stand before the subscriptions that write to them: members are destroyed in
    // reverse order, so the subscriptions end first.
    std::string log;
    const core::Subscription messages{"task::message", [this](const auto &, int, const QVariant &item) {
        log += fromVariant<core::ILogItem>(item)->Record().text.toStdString() + '\n';
    }, core::MainThread, task};
    std::string told; // in the notification
    // Unlike the one above, this subscription names no sender and hears the messages of any
    // source.
    const core::Subscription notifications{"log::messages", [this](const auto &, int, const QVariant &item) {
        told += fromVariant<core::ILogItem>(item)->Record().text.toStdString() + '\n';
    }, core::MainThread};
};

} // namespace

TEST_F(Task, SearchesAndReadsWhatItFinds)
{
    PartnerEngines web;
    web.list(PartnerEngines::Alpha, "green tea", {web.site("leaf", "Leaf and Pot")});
    task->TaskConfig() = {.ActiveProfile = QString::number(web.profile(projectId, "Teas", {"green tea"}).Id), .ProfileName = "Teas"};
    // The task still knows the profile as "Teas", so it has to find it by its id for the search to
    // succeed.
    RenameProfile("Teas", "Green", projectId, -1);
    EXPECT_EQ(run(ttSearch), core::Fine) << log;
    EXPECT_EQ(SelectValue("SELECT TITLE FROM SITE WHERE SITE_DOMAIN = :SITE", {{"SITE", web.domain("leaf")}}), "Leaf and Pot");
    // Now the list breaks off at once; the log must name the keyword it was asked for.
    web.list(PartnerEngines::Alpha, "green tea", {}, 1);
    EXPECT_EQ(run(ttSearch), core::Failed);
    EXPECT_THAT(log, HasSubstr("green tea"));
}

// Goes through the obstacles in the order in which a user meets them: no addressees, no letters
// chosen, no mail server, then a letter sent and a wait for the next. Having nothing to send
// counts as success, while a missing setting counts as failure.
TEST_F(Task, SendsTheLettersThatAreDue)
{
    EXPECT_EQ(run(ttContact), core::Fine) << "all sites have had their letters";
    addAddressee(projectId, "a.test", "ann@a.test");
    EXPECT_EQ(run(ttContact), core::Failed);
    EXPECT_THAT(log, HasSubstr("choose the letters"));
    EXPECT_FALSE(task->IsValid());
    useCycle(projectId, 2);
    EXPECT_EQ(run(ttContact), core::Failed);
    EXPECT_EQ(log, "Mail transfer parameters required to send emails are missing\n");

    // From here on there is a mail server, and the same settings are valid.
    PostOffice post;
    EXPECT_TRUE(task->IsValid());
    EXPECT_EQ(run(ttContact), core::Fine) << log;
    EXPECT_EQ(log, "Letters sent: 1.\n");
    EXPECT_EQ(run(ttContact), core::Fine); // waiting is no failure
    EXPECT_EQ(log, "No sites for mailing\n");
    EXPECT_TRUE(task->IsValid());

    // After a week the second letter is due, but a restored backup may not know of letters sent
    // after it was made. Mailing is therefore held back until the user confirms, which
    // SetBackupChecked stands for.
    letDaysPass(projectId, 7);
    platform::Registry::setValue(zqBase::RegCoreKey(), "LastRestored", "2026-12-24 18:00");
    EXPECT_EQ(run(ttContact), core::Failed); // the letter may have gone out since
    EXPECT_THAT(told, HasSubstr("the backup of 24 Dec 2026 18:00"));
    EXPECT_EQ(BackupToCheck(OpenProject(0, "http://new.test/")), "") << "a project that was added after the restore";
    SetBackupChecked(projectId);
    addAddressee(projectId, "b.test", "unknown@b.test");
    // The second letter to a.test goes out and the one to b.test fails. The run fails, yet the
    // user must not read that none could be sent. In the next run b.test alone is due, so then the
    // notice is right. As told is not cleared, this order of checks matters.
    EXPECT_EQ(run(ttContact), core::Failed);
    EXPECT_THAT(log, HasSubstr("unknown@b.test, Message: Can't send email"));
    EXPECT_THAT(told, testing::Not(HasSubstr("None of the letters")));
    EXPECT_EQ(run(ttContact), core::Failed);
    EXPECT_THAT(told, HasSubstr("None of the letters to your partners could be sent.")) << log;
    EXPECT_EQ(post.all("subject"), (QStringList{"A link between our sites?", "My question about a link"}));
    // The registry value would outlive the test and hold back later mailings.
    platform::Registry::setValue(zqBase::RegCoreKey(), "LastRestored", "");
}

TEST_F(Task, ReviewsTheAgreements)
{
    EXPECT_EQ(run(ttLinksCheck), core::Failed);
    EXPECT_THAT(log, HasSubstr("add partnership agreements"));
    // Three ways to violate an agreement: the partner's page lacks the link, the user's own page
    // lacks the promised link back, or the partner links to a page of the user's that is missing.
    agree("first", pageWith("<a href='/'>Home</a>"));
    agree("second", goodPage(), [this](TAgreement &terms) { terms.Kind = akReciprocal, terms.MyCheck = true, terms.MyFrom = url("shop"); });
    agree("third", pageWith("<a href='SHOP/dead'>Good tea</a>"), [this](TAgreement &terms) { terms.PartnerTo = url("shop", "/dead"); });
    EXPECT_EQ(run(ttLinksCheck), core::Fine) << log; // a violation is a result
    EXPECT_THAT(log, HasSubstr("Agreements violated: 3."));
    EXPECT_THAT(told, HasSubstr("These partners' agreements are violated now: first"));
    EXPECT_THAT(told, HasSubstr(" (your own link)")) << "the second keeps his";
    EXPECT_THAT(told, HasSubstr(" (links to a page of yours that is missing)")) << "so does the third";
    told.clear();
    EXPECT_EQ(run(ttLinksCheck), core::Fine) << log;
    EXPECT_EQ(told, "") << "not every night";
    // A 503 is no result. The violation found before and after it is the same one, so it is not
    // announced again.
    server.set("/first", {.status = 503});
    run(ttLinksCheck);
    server.set("/first", pageWith("<a href='/'>Home</a>"));
    EXPECT_EQ(run(ttLinksCheck), core::Fine) << log;
    EXPECT_EQ(told, "") << "nor after one without an answer";
    // A review with a good result ends the old violation; the next one is news and is announced.
    server.set("/first", goodPage());
    review();
    server.set("/first", pageWith("<a href='/'>Home</a>"));
    EXPECT_EQ(run(ttLinksCheck), core::Fine) << log;
    EXPECT_THAT(told, HasSubstr("are violated now: first")) << "but again after the user has seen it mended";
    const auto cases = agreeOnAllCases();
    EXPECT_EQ(run(ttLinksCheck), core::Failed); // some servers don't tell
    for (const Case &each : cases)
        EXPECT_EQ(ratings(each.id), each.ratings + std::string("111111")) << each.host;
}

TEST_F(Task, PausesAndStops)
{
    // The answer takes ten minutes and run waits for two, so Stop has to break off the request.
    // Going on after the pause leaves no line in the log.
    agree("silent", {.delay = std::chrono::minutes(10)});
    EXPECT_EQ(run(ttLinksCheck, [this] {
        task->Pause();
        EXPECT_EQ(task->Status(), core::Paused);
        task->Continue();
        EXPECT_EQ(task->Status(), core::Running);
        task->Stop();
    }), core::Failed);
    EXPECT_EQ(log, "Task paused\nCanceled by user\n");
}

TEST_F(Task, ItsPageChoosesTheKindAndTheProfile)
{
    // The name has a semicolon and quotes because the description separates its parts with
    // semicolons and quotes them. Inner quotes are doubled, so the name can be read back whole.
    TSearchProfile profile{.Id = CreateProfile("Green; \"tea\"", projectId, -1), .ProjectId = projectId, .SearchType = stKeywords};
    SaveProfile(profile);
    agree("blog", goodPage());
    QWidget window;
    window.setLayout(new QVBoxLayout);
    const auto form = query<core::ITaskForm>(CreateTaskForm(task->GetPluginHelper(), task));
    form->ShowConfigPage(&window, core::ITaskForm::Parameters, &window);
    window.resize(600, 440);
    window.show();
    // No kind or profile was set by the test: opening the page has chosen them.
    EXPECT_EQ(task->GetShortDescription(), R"("report=Search for potential partners";"profile=Green; ""tea""")");
    EXPECT_FALSE(task->IsValid()); // it has no keyword
    shoot(window, "task-page");
    EXPECT_EQ(run(ttSearch), core::Failed);

    control<QAbstractButton>(window, "RadioButtonCheckLinks").click();
    EXPECT_TRUE(task->IsValid());
    EXPECT_EQ(task->GetShortDescription(), R"("report=Check partnership terms")");
    // The handler is set up before the click, because the click returns only after the dialog has
    // closed.
    inDialog("Profile information", [](QDialog &dialog) {
        EXPECT_THAT(control<QPlainTextEdit>(dialog, "Memo").toPlainText().toStdString(), HasSubstr("Inbound links: 1\n"));
        dialog.reject();
    });
    control<QAbstractButton>(window, "ButtonInfo").click();
}

TEST_F(Task, TakesNoOtherProfileUnaskedForADeletedOne)
{
    // The last turn of the loop wins, so the task points to "Black". "Green" remains as the
    // profile that could wrongly be taken in its place.
    for (const char *name : {"Green", "Black"})
        task->TaskConfig() = {.ActiveProfile = QString::number(CreateProfile(name, projectId, -1)), .ProfileName = name};
    DeleteProfile("Black", projectId);
    // Builds a new page for each call, so the button shows what the page makes of the settings
    // when it opens.
    const auto shown = [this] {
        QWidget window;
        window.setLayout(new QVBoxLayout);
        const auto form = query<core::ITaskForm>(CreateTaskForm(task->GetPluginHelper(), task));
        form->ShowConfigPage(&window, core::ITaskForm::Parameters, &window);
        return control<QAbstractButton>(window, "btnProfile").text();
    };
    EXPECT_EQ(shown(), "deleted");
    EXPECT_EQ(task->TaskConfig().ProfileName, "Black");
    // A new profile of the same name is accepted, so the name serves where the id no longer leads
    // anywhere.
    CreateProfile("Black", projectId, -1);
    EXPECT_EQ(shown(), "Black");
}
