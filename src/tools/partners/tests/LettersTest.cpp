/*
 * Runs the automatic mail cycle from end to end: sites with addresses go in, TAutoMailEngine or
 * TZQEMailSend sends the letters that are due, and the PostOffice fixture shows what arrived. Time
 * is moved by letDaysPass instead of waiting, so a test alternates between a run and seven days.
 * Much rests on one order: a letter is recorded in the history before it is sent, and the record
 * is taken back when the server refuses it. The rest covers filling in placeholders, working out
 * the state of a site, and the events that end a run early.
 */
#include "Allycore/AutoMailEngine.h"
#include "PartnerProject.h"
#include "PostOffice.h"
#include "WebServer.h"
#include "child.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QTest>
#include <gmock/gmock.h>

using namespace Allycore;
using testing::HasSubstr;

namespace {

using Engine = std::shared_ptr<TAutoMailEngine>;

// Returns while the engine is still at work, so that a test can stop it or look at the history in
// mid-send.
Engine started(int project)
{
    const Engine engine = NewWorker<TAutoMailEngine>(project);
    engine->Start();
    return engine;
}

// qWaitFor keeps the event loop turning while it waits, which a plain blocking wait would not.
// After two minutes the expectation fails, but the engine is returned all the same and may still
// be running.
Engine ended(const Engine &engine)
{
    EXPECT_TRUE(QTest::qWaitFor([&] { return !engine->IsRunning(); }, 120000));
    return engine;
}

// Members are built in order and destroyed in reverse, so the post office is there before the
// project and outlasts it. run() may be called repeatedly: each call makes a new engine, and what
// was sent before is known from the database alone.
struct Cycle : testing::Test
{
    Engine run() { return ended(started(project.Id)); }
    QList<TSentLetter> history(const QString &domain) const { return GetSentHistoryReport(project.Id, domain); }

    PostOffice post;
    const PartnerProject project;
};

} // namespace

TEST(Letters, GetTheirPlaceholdersFilled)
{
    // A value may itself contain a placeholder: the additional text brings in <PartnerDomain>,
    // which is filled too. Its line break becomes a space in the subject and <br> in HTML, where
    // the value is escaped as well. Unknown names such as <Other> stay untouched.
    const TTemplateVariables values{.MyProjectUrl = "http://a.test/?a&b", .MyAdditionalText = "<b>\nat <PartnerDomain>", .PartnerDomain = "b.test"};
    const TLetterText filled = TLetterText{"For <partnerdomain>: <MyCustomVariable>", "<MyProjectUrl> <Other>",
                                           "<a href=\"&lt;MyProjectUrl&gt;\">&lt;MYADDITIONALTEXT&gt;</a>"}.Filled(values);
    EXPECT_EQ(filled.Subject, "For b.test: <b> at b.test");
    EXPECT_EQ(filled.Body, "http://a.test/?a&b <Other>");
    EXPECT_EQ(filled.Html(), "<a href=\"http://a.test/?a&amp;b\">&lt;b&gt;<br>at b.test</a>");
    // An editor may put formatting inside a placeholder. The name is recognised across the tags,
    // the value goes where the name began, and the tags stay so that they remain balanced, hence
    // the empty <b></b>.
    EXPECT_EQ(CorrectMessageBody("&lt;<b><i>PartnerDomain</i></b>&gt; &lt;Partner<b>Domain&gt;</b> &lt;<b>Other</b>&gt;", values, tkHtml),
              "<b><i>b.test</i></b> b.test<b></b> &lt;<b>Other</b>&gt;");
    // Known names in whatever case, a lone "<", links, addresses and the single letter <x> are
    // passed over, so the first suspicious one is <Partner name>.
    EXPECT_EQ(UnknownPlaceholder({"<myemail>", "a<3 <http://a.test> <me@a.test> <PartnerDomain> <Partner name> <x>"}), "<Partner name>");
    // Placeholders in the style of other programs are reported too. The text around them holds
    // lookalikes that must not be: link markup, percent escapes, "[at]" and a footnote number.
    for (const QString name : {"[Your Name]", "{first_name}", "%name%"})
        EXPECT_EQ(UnknownPlaceholder({"Links", "[url]http://a.test/Gr%C3%BCn%20er[/url] [Tea](http://a.test) ann [at] a.test 5 % [1]\nDear " + name + ","}), name);
    EXPECT_EQ(UnknownPlaceholder({"Links", "Our code:\n<li><a href=\"http://a.test/\"><b>Tea</b></a><BR>\nGood teas"}), "");
    for (const TTemplate &shipped : GetTemplateForProject(0))
        EXPECT_EQ(UnknownPlaceholder(shipped), "");
    // A blank line becomes <p> and a single break <br>. The text is escaped first, so a typed <b>
    // is shown and not applied.
    EXPECT_EQ(TLetterText{.Body = "\"a\"\r\n\r\n<b>\nc"}.Html(), "<html><body>&quot;a&quot;<p>&lt;b&gt;<br>c</body></html>");
    EXPECT_EQ(MakeEmailList("info\n\nweb", "www.чай.рф:81"), "info@xn--80as4b.xn--p1ai,web@xn--80as4b.xn--p1ai");
    // Duplicates are found without regard to case and the first spelling stays; the empty entry is
    // dropped.
    EXPECT_EQ(SortCommaText("b@a.test, A@a.test,,B@a.test"), "A@a.test,b@a.test");
}

TEST(Letters, AreDueByTheCycle)
{
    // A step is due seven days after the one before; five are too few. With trash set, a finished
    // cycle gives the site the same seven days to answer before it is removed.
    const struct { const char *what; int cycle; bool trash; int sent, daysAgo; const char *state; } cases[] = {
        {"new", 2, false, 0, 0, "Pending email -'First letter'"},
        {"too early", 2, false, 1, 5, "Waiting for the next step"},
        {"on its day", 2, false, 1, 7, "Pending email -'Reminder'"},
        {"done", 2, false, 2, 7, "-"},
        {"done, and time to answer", 2, true, 2, 5, "Waiting for the next step"},
        {"no answer", 2, true, 2, 7, "Site will be removed"},
        {"the cycle was shortened", 1, true, 2, 7, "Site will be removed"},
        {"no cycle", 0, true, 0, 0, "-"},
    };
    for (const auto &c : cases) {
        const PartnerProject project;
        EXPECT_EQ(GetMailingStatus(project.Id), msNoSites);
        useCycle(project.Id, c.cycle, {.MoveToTrash = c.trash});
        const int site = project.add("a.test", ssAutomatic);
        // The letters all bear the name of the first template, so in the rows with two of them it
        // is their number that ends the cycle.
        for (int i = 0; i < c.sent; ++i)
            AddLetterToHistory(project.Id, site, "First letter", "x", "a@a.test");
        // The days pass before the two extra letters are added, which makes those the newest. If
        // they counted as steps, "on its day" would turn into "too early".
        letDaysPass(project.Id, c.daysAgo);
        AddLetterToHistory(project.Id, site, "", "By hand", "a@a.test"); // is no step
        AddLetterToHistory(project.Id, site, GetTemplateForProject(project.Id).last().Name, "", "a@a.test"); // neither: not of the cycle
        const TMailingRow row = GetAutomaticMailingReport(project.Id).value(0);
        EXPECT_EQ(row.StateText(), c.state) << c.what;
        // The extra letters are no steps, but they are still counted as letters.
        EXPECT_EQ(row.LetterCount, c.sent + 2) << c.what;
        // States up to csToTrash mean there is something to do, be it a letter or a removal. The
        // order of that enumeration matters here.
        EXPECT_EQ(GetMailingStatus(project.Id), row.State <= csToTrash ? msDue : msNotDue) << c.what;
    }
}

TEST_F(Cycle, SendsEachLetterOnceAndInOrder)
{
    // 600 a minute makes 100 ms between letters, so three letters need two pauses, the 200 ms
    // measured below.
    TEmailOptions options{.Templates = {-1, -2, -3}, .MoveToTrash = true, .AdditionalInfo = {"Green, \"black\"", "& white"}, .PerMinute = 600};
    // The line with a single dot would end an SMTP message if it were sent as it is, so it has to
    // arrive intact.
    SaveCorrespondence(project.Id, options, {{{"Привет <PartnerDomain>", "你好 <PartnerDomain> 😀\n.\n<MyAdditionalText>"}, -1, "a-1"},
                                             {{"مرحبا", "Two, <MyEmailName> <MyEmail>"}, -2, "a-2"},
                                             {{"Three", "Plain", "<b>Ü &lt;PartnerDomain&gt;</b><img src=\"/etc/passwd\">"}, -3, "a-3"}});
    addAddressee(project.Id, "b.test", "z@b.test,a@b.test,Z@b.test");
    addAddressee(project.Id, "чай.test", "ann@tea.test");
    addAddressee(project.Id, "a.test", "a@a.test");
    addAddressee(project.Id, "blank.test", " ");
    addAddressee(project.Id, "by-hand.test", "a@by-hand.test");
    SetSiteStatus(project.Id, "by-hand.test", ssPersonal);
    for (int round = 0; round < 3; ++round) {
        QElapsedTimer clock;
        clock.start();
        EXPECT_EQ(run()->SentCount(), 3);
        EXPECT_GE(clock.elapsed(), 200); // two pauses
        // A second run on the same day must find nothing due.
        EXPECT_EQ(run()->Outcome(), msNotDue);
        letDaysPass(project.Id, 7);
        options = GetEmailOptions(project.Id);
        // HTML is switched on after the first round, so mails 0 to 2 are plain and the later ones
        // carry an HTML part.
        options.HtmlFormat = true;
        SetEmailOptions(project.Id, options);
    }
    // Seven days after the third letter this run sends nothing more, but moves the sites without
    // an answer to the trash. blank.test got no letter and therefore stays.
    EXPECT_EQ(run()->Outcome(), msNotDue);
    EXPECT_EQ(GetSiteStatus(project.Id, "a.test"), ssTrash);
    EXPECT_EQ(GetSiteStatus(project.Id, "blank.test"), ssAutomatic);
    EXPECT_EQ(history("b.test").value(2).TemplateName, "a-3");
    EXPECT_FALSE(history("b.test").value(2).Unconfirmed);

    // The order is that of the domains, not the one in which the sites were added.
    const QStringList round{"a@a.test", "a@b.test,z@b.test", "ann@tea.test"};
    ASSERT_EQ(post.all("to"), round + round + round);
    EXPECT_EQ(post.mails()[2], (PostOffice::Mail{{"to", "ann@tea.test"}, {"from", "Jörg <me@tea.test>"}, {"subject", "Привет чай.test"},
                                                 {"plain", "你好 чай.test 😀\r\n.\r\nGreen, \"black\"\r\n& white"}}));
    EXPECT_EQ(post.all("subject")[3], "مرحبا");
    EXPECT_EQ(post.all("html")[3], "<html><body dir=\"auto\">Two, Jörg me@tea.test</body></html>");
    // Index 7 is the second letter of the third round: 3 + 3 + 1. Its template has HTML of its
    // own, which is used instead of a converted body, and the image source is passed on as
    // written.
    EXPECT_EQ(post.mails()[7], (PostOffice::Mail{{"to", round[1]}, {"from", "Jörg <me@tea.test>"}, {"subject", "Three"}, {"plain", "Plain"},
                                                 {"html", "<b>Ü b.test</b><img src=\"/etc/passwd\">"}}));
}

TEST_F(Cycle, FindsAddressesFirst)
{
    WebServer web;
    // The three sites share one server and port, and the handler tells them apart by the Host
    // header. c answers 503, so nothing is known about its addresses.
    web.serve("/", [](const WebRequest &request) {
        return WebAnswer{.status = request.value("Host").startsWith("c.") ? 503 : 200, .body = "ann@a.localhost"};
    });
    useCycle(project.Id, 1, {.UsePredefined = true, .PredefinedEmails = "info", .RateLimited = false});
    for (const char *name : {"a", "b", "c"})
        project.add(QString("%1.localhost:%2").arg(name).arg(web.port()), ssAutomatic);
    const Engine engine = run();
    EXPECT_EQ(post.all("to"), (QStringList{"ann@a.localhost", "info@b.localhost"})); // nothing is guessed of a site that wasn't read
    EXPECT_EQ(engine->Messages().filter("Can't get email").size(), 2);
    EXPECT_EQ(GetDomainWithoutEmail(project.Id).size(), 1);
}

TEST_F(Cycle, NeverUsesExcludedAddresses)
{
    // The list is a real file beside the program, which would affect the tests that follow, so it
    // is removed at the end.
    const QString list = platform::programFile("DB/exclude_emails.lst");
    // Entries come as people paste them: links, names with an address in brackets, invisible
    // direction marks, quotes, mailto with a subject, wildcards, and two addresses joined by a
    // slash.
    platform::writeFile(list, "http://www.e.test/\r\nAnn Lee <Ann@a.test>, \u202Ainfo@b.localhost\u202C\n@d.test\r\n*@f.test\n\"gus@g.test\";\"test\"\nmailto:hal@h.test?subject=No.\n@m\u00FCller.test"
                              "\n*@*.n.test\nE-Mail:kim@k.test/lou@k.test");
    WebServer web;
    web.set("/", {.body = "Welcome"});
    useCycle(project.Id, 1, {.UsePredefined = true, .PredefinedEmails = "info", .RateLimited = false});
    addAddressee(project.Id, "a.test", "ann@a.test,bob@a.test");
    // The page names no address, so "info" would be put before the host, and exactly that address
    // is excluded.
    project.add(QString("b.localhost:%1").arg(web.port()), ssAutomatic);
    addAddressee(project.Id, "c.test", "ann@a.test");
    addAddressee(project.Id, "d.test", "info@D.test,cy@e.test,dee@f.test,gus@g.test,hal@h.test,ivy@xn--mller-kva.test,jo@blog.f.test,info@n.test,kim@k.test,lou@k.test"); // whole domains, as people write them
    EXPECT_EQ(GetAutomaticMailingReport(project.Id).value(2).StateText(), "-") << "the question before sending would name it";
    run();
    // Exclusion works on addresses, not sites: a.test loses Ann but is still written to through
    // Bob.
    EXPECT_EQ(post.all("to"), QStringList("bob@a.test"));
    QFile::remove(list);
}

TEST_F(Cycle, WritesToTheOwnerOfSeveralSitesForOneOfThem)
{
    useCycle(project.Id, 2);
    // blog.tea.test comes first in the order of domains and gets the letter. tea.test then has to
    // wait, since the address is compared without case, and herbs.test is reached through Bob
    // alone.
    addAddressee(project.Id, "tea.test", "ann@tea.test");
    addAddressee(project.Id, "blog.tea.test", "Ann@tea.test");
    addAddressee(project.Id, "herbs.test", "ann@tea.test,bob@herbs.test");
    EXPECT_EQ(run()->SentCount(), 2);
    EXPECT_EQ(post.all("to"), (QStringList{"Ann@tea.test", "bob@herbs.test"}));
    EXPECT_EQ(GetAutomaticMailingReport(project.Id).value(2).StateText(), "Same address as blog.tea.test");
    // Taken out so that its own reminder can't make the project due in the checks below.
    SetSiteStatus(project.Id, "herbs.test", ssTrash);
    letDaysPass(project.Id, 7);
    // As a partner, tea.test holds back the reminder to blog.tea.test, which has the same owner.
    // Back on automatic the reminder is due again. With the blog in the trash, tea.test must not
    // start a cycle of its own.
    for (const auto &[site, status] : {std::pair("tea.test", ssPartner), {"tea.test", ssAutomatic}, {"blog.tea.test", ssTrash}}) { // she has answered
        SetSiteStatus(project.Id, site, status);
        EXPECT_EQ(GetMailingStatus(project.Id), status == ssAutomatic ? msDue : msNotDue) << site;
    }
}

TEST_F(Cycle, TakesBackWhatIsRefused)
{
    useCycle(project.Id, 2);
    addAddressee(project.Id, "a.test", "unknown@a.test");
    addAddressee(project.Id, "b.test", "spam@b.test");
    // One of two recipients is refused, yet the letter counts as sent; repeating it would reach Cy
    // twice.
    addAddressee(project.Id, "c.test", "cy@c.test,unknown@c.test"); // whom it reaches gets it once
    const Engine engine = run();
    EXPECT_THAT(engine->Messages().value(0).toStdString(), HasSubstr("550 No such mailbox"));
    EXPECT_EQ(engine->Messages().filter("554 Not wanted").size(), 2); // it was tried again
    // The record made before sending has been taken back, so the letter is due again once the
    // address is corrected.
    EXPECT_TRUE(history("a.test").isEmpty());
    EXPECT_TRUE(history("b.test").isEmpty());
    SetEmailsForSite("a.test", "ann@a.test");
    SetEmailsForSite("b.test", "bob@b.test");
    EXPECT_FALSE(run()->HasErrors());
    EXPECT_EQ(post.all("to"), (QStringList{"cy@c.test", "ann@a.test", "bob@b.test"}));
}

TEST_F(Cycle, EndsWithTheFirstRefusedLogin)
{
    const auto account = GetEmailAccountManager()->GetDefault();
    jxEMailAccounts::EmailAccount expired = account->Get();
    expired.AuthFlags = jxEMailAccounts::ServerNeedsLogin;
    expired.UserName = "me";
    account->Set(expired);
    useCycle(project.Id, 1);
    addAddressee(project.Id, "a.test", "ann@a.test");
    addAddressee(project.Id, "b.test", "bob@b.test");
    const Engine engine = run();
    // Two sites were due but there is one message and one login attempt: a refused login would
    // fail for the next letter as well.
    EXPECT_EQ(engine->Messages().size(), 1);
    EXPECT_THAT(engine->Messages().value(0).toStdString(), HasSubstr("isn't known on this computer"));
    EXPECT_EQ(post.all("refused"), QStringList{"me"});
    EXPECT_TRUE(history("a.test").isEmpty());
}

TEST_F(Cycle, EndsWhereTheAccountHasSentEnough)
{
    useCycle(project.Id, 1);
    // The local part tells the post office how to behave. "full" concerns one mailbox and the run
    // goes on to Ann; the first "limit" concerns the account and ends it, so d.test and e.test are
    // not tried.
    for (const QString address : {"full@a.test", "ann@b.test", "limit@c.test", "limit@d.test", "bob@e.test"})
        addAddressee(project.Id, address.section('@', 1), address);
    const Engine engine = run();
    EXPECT_EQ(engine->Messages().size(), 2) << "to go on may have it locked";
    EXPECT_THAT(engine->Messages().value(1).toStdString(), HasSubstr("per hour"));
    EXPECT_EQ(post.all("to"), QStringList{"ann@b.test"});
    EXPECT_TRUE(history("c.test").isEmpty());
}

TEST_F(Cycle, EndsWhereTheMailServerIsNotReached)
{
    const auto account = GetEmailAccountManager()->GetDefault();
    jxEMailAccounts::EmailAccount blocked = account->Get();
    // Sets a port on which the connection fails. Three failures end the run, so two of the five
    // sites are left for later.
    blocked.Port = 1;
    account->Set(blocked);
    useCycle(project.Id, 1);
    for (const QString site : {"a.test", "b.test", "c.test", "d.test", "e.test"})
        addAddressee(project.Id, site, "ann@" + site);
    EXPECT_EQ(run()->Messages().size(), 3) << "each may take a minute";
    EXPECT_TRUE(history("a.test").isEmpty() && history("c.test").isEmpty());
}

TEST_F(Cycle, EndsWhereTheMailServerHangsUp)
{
    useCycle(project.Id, 1);
    for (const QString site : {"a.test", "b.test", "c.test", "d.test"})
        addAddressee(project.Id, site, "busy@" + site);
    // The server is reached here but breaks off. The same limit of three applies, and the fourth
    // site isn't tried.
    EXPECT_EQ(run()->Messages().size(), 3);
    EXPECT_TRUE(history("a.test").isEmpty());
}

TEST_F(Cycle, StoppedInMidSendCountsOnlyWhatMayHaveArrived)
{
    useCycle(project.Id, 1);
    addAddressee(project.Id, "a.test", "slow@a.test");
    addAddressee(project.Id, "b.test", "bob@b.test");
    Engine engine = started(project.Id);
    // The record appears before the server has accepted the letter, so this is the moment in
    // mid-send. Stopping now has to remove it again.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !history("a.test").isEmpty(); }, 60000));
    engine->Stop();
    EXPECT_FALSE(ended(engine)->HasErrors());
    EXPECT_TRUE(history("a.test").isEmpty());

    SetEmailsForSite("a.test", "silent@a.test");
    engine = started(project.Id);
    // This time the wait is for the letter itself: the server has it but sends no confirmation. It
    // may have arrived, so it must stay in the history, marked as not confirmed, and the next run
    // writes to Bob only.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !post.mails().isEmpty(); }, 60000));
    engine->Stop();
    EXPECT_TRUE(ended(engine)->HasErrors());
    EXPECT_EQ(engine->SentCount(), 1) << "its message says that it counts";
    run();
    EXPECT_EQ(post.all("to"), (QStringList{"silent@a.test", "bob@b.test"}));
    EXPECT_EQ(GetAutomaticMailingReport(project.Id)[0].LastLetterText(), "First letter (not confirmed)");
}

// The DISABLED_ prefix keeps this out of a normal run. The test below starts it in a process of
// its own, with the project id as argument, in order to kill it.
TEST(Child, DISABLED_RunsTheCycle)
{
    ended(started(childArgument().toInt()));
}

TEST_F(Cycle, KilledInMidSendRepeatsNothing)
{
    useCycle(project.Id, 1);
    addAddressee(project.Id, "a.test", "ann@a.test");
    addAddressee(project.Id, "b.test", "silent@b.test");
    addAddressee(project.Id, "c.test", "cy@c.test");
    const auto child = startChild("RunsTheCycle", QString::number(project.Id));
    // With the second mail the child is waiting for a confirmation. Being killed, it can't tidy
    // up, so only the record written beforehand keeps the next run from repeating that letter.
    ASSERT_TRUE(QTest::qWaitFor([&] { return post.mails().size() == 2; }, 120000));
    child->kill();
    child->waitForFinished();
    run();
    EXPECT_EQ(post.all("to"), (QStringList{"ann@a.test", "silent@b.test", "cy@c.test"}));
    EXPECT_TRUE(history("b.test").value(0).Unconfirmed);
}

TEST_F(Cycle, PassesOverLettersThatAreNoLongerDue)
{
    useCycle(project.Id, 2);
    for (const QString name : {"a", "b", "c", "d"})
        addAddressee(project.Id, name + ".test", "x@" + name + ".test");
    TZQEMailSendConfig config;
    // The config is a picture of four due letters. What changes afterwards must be noticed while
    // sending: a.test is in the trash, b.test already has its letter and d.test is excluded, which
    // leaves c.test.
    ASSERT_EQ(ConfigureSendEmailConfig(project.Id, config), msDue);
    SetSiteStatus(project.Id, "a.test", ssTrash);
    AddLetterToHistory(project.Id, GetSiteId("b.test"), "First letter", {}, {}); // by another cycle
    const QString excluded = platform::programFile("DB/exclude_emails.lst");
    platform::writeFile(excluded, "@d.test");
    // The callback is asked to wait and returns whether to go on; answering true at once saves the
    // pause.
    TZQEMailSend sender(project.Id, {}, [](auto) { return true; });
    sender.OnProgress = [](auto...) {};
    sender.Start(config);
    EXPECT_EQ(post.all("to"), QStringList{"x@c.test"});
    QFile::remove(excluded);
}

TEST_F(Cycle, SharesTheRateOfItsAccountWithOtherProjects)
{
    const PartnerProject other("http://cups.test/");
    for (const int id : {project.Id, other.Id}) {
        useCycle(id, 1, {.PerMinute = 6});
        addAddressee(id, "a.test", "ann@a.test");
        TZQEMailSendConfig config;
        ASSERT_EQ(ConfigureSendEmailConfig(id, config), msDue);
        // Six a minute means ten seconds between letters. The callback refuses any real wait, so
        // the second project gives up when it has to queue behind the first. A rate kept per
        // project would let both letters out.
        TZQEMailSend sender(id, {}, [](auto time) { return time.count() == 0; });
        sender.OnProgress = [](auto...) {};
        sender.Start(config);
    }
    EXPECT_EQ(post.all("to").size(), 1);
}

TEST_F(Cycle, RepeatsNoLetterWhoseTemplateIsRenamedMeanwhile)
{
    useCycle(project.Id, 2);
    addAddressee(project.Id, "a.test", "ann@a.test");
    TZQEMailSendConfig config;
    ASSERT_EQ(ConfigureSendEmailConfig(project.Id, config), msDue);
    QList<TTemplate> templates = GetTemplateForProject(project.Id);
    // Renamed after the config was made, so the sender still works with the letter as it was
    // prepared. The sent letter must count for the renamed template, or the first step would be
    // due again.
    templates[0].Name = "Hello";
    SaveCorrespondence(project.Id, GetEmailOptions(project.Id), templates);
    TZQEMailSend sender(project.Id, {}, [](auto) { return true; });
    sender.OnProgress = [](auto...) {};
    sender.Start(config);
    EXPECT_EQ(GetAutomaticMailingReport(project.Id).value(0).StateText(), "Waiting for the next step");
}

TEST_F(Cycle, GoesOnBehindTheLastLetterByHand)
{
    useCycle(project.Id, 3);
    // Only one letter is in the history, but its name sets the position: after "Reminder" the
    // third step follows and the first is not made up for.
    for (const auto &[had, next] : {std::pair("Reminder", "Pending email -'Last letter'"), {"Last letter", "-"}}) {
        addAddressee(project.Id, "a.test", "ann@a.test");
        AddLetterToHistory(project.Id, GetSiteId("a.test"), had, {}, "ann@a.test");
        letDaysPass(project.Id, 7);
        EXPECT_EQ(GetAutomaticMailingReport(project.Id).value(0).StateText(), next);
        // Deleting the site clears its history, so the second pass starts afresh.
        DeleteSite(project.Id, GetSiteId("a.test"));
    }
}

TEST_F(Cycle, BeginsAnewWithACorrectedAddress)
{
    useCycle(project.Id, 2);
    addAddressee(project.Id, "a.test", "ann@a.test");
    run();
    letDaysPass(project.Id, 7);
    for (const auto &[addresses, next] : {std::pair("ANN@a.test,info@a.test", "Reminder"), {"office@a.test", "First letter"}}) {
        SetEmailsForSite("a.test", addresses);
        SaveCorrespondence(project.Id, GetEmailOptions(project.Id), GetTemplateForProject(project.Id));
        EXPECT_EQ(GetAutomaticMailingReport(project.Id).value(0).NextTemplate, next) << addresses;
    }
    EXPECT_EQ(run()->SentCount(), 1);
    // The letter to the former address stays in the history beside the new one.
    EXPECT_EQ(history("a.test").size(), 2);
}

TEST_F(Cycle, SendsNothingThatItCannotRecord)
{
    useCycle(project.Id, 1);
    addAddressee(project.Id, "a.test", "ann@a.test");
    // Makes the insert into LETTER fail, as a full disk would. Since the record comes first, no
    // mail may leave.
    ExecSql("CREATE TRIGGER FULL_DISK FOR LETTER BEFORE INSERT AS BEGIN EXCEPTION IDENT; END");
    EXPECT_TRUE(run()->HasErrors());
    // The trigger would block the letters of later tests. The check above is an EXPECT, so this
    // line is reached even when it fails.
    ExecSql("DROP TRIGGER FULL_DISK");
    EXPECT_TRUE(post.mails().isEmpty());
}
