// Whole scans: what they find, and how they stop, go on and are kept.
#include "Audit.h"
#include "SampleSite.h"
#include "TlsServer.h"
#include "child.h"
#include "errors.h"
#include "platform/network/Logins.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include <QDir>
#include <QTemporaryDir>
#include <QTimer>

using namespace radovoz;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Compares addresses before flags, because the loop below runs over the expected ones and would
// pass over an address found in addition. The default is the sample site's full set of verdicts; a
// test that alters the site or the options passes its own edited copy instead.
void expectVerdicts(const SampleSite &sample, const Audit &audit, const SampleSite::Verdicts &expected = SampleSite::verdicts())
{
    const auto found = sample.verdictsOf(audit->Storage());
    EXPECT_EQ(found.keys(), expected.keys());
    // Flags are compared as strings of binary digits, so that a failure shows which bits differ.
    // An address that was not found is read as a default value and fails here too if flags were
    // expected of it.
    for (const auto &[address, flags] : expected.asKeyValueRange())
        EXPECT_EQ(QString::number(found.value(address), 2), QString::number(flags, 2)) << qPrintable(address);
}

// Counts the recorded requests whose path is exactly the given one, so /deep/1.html does not count
// /deep/10.html. Many callers use the number as a truth value, with 0 meaning that the server was
// not asked for the path.
int requestsFor(const WebServer &server, const QByteArray &path)
{
    // The list is fetched once and kept, since begin() and end() have to belong to the same list.
    const QList<WebRequest> requests = server.requests();
    return int(std::count_if(requests.begin(), requests.end(), [&](const WebRequest &request) { return request.path == path; }));
}

// Scans until the chain of deep pages is reached, and the silent server.
void startAndHang(SampleSite &sample, Audit &audit, TScanMode mode = TScanMode::New)
{
    // Set before the scan starts, because the handler below looks at it when a request comes in.
    // The two logs are emptied for a like reason: requests left from an earlier scan would satisfy
    // the wait at the end at once, and the scan would not yet be where the caller wants it.
    sample.silent = true;
    sample.external.forgetRequests();
    sample.server.forgetRequests();
    // Takes the place of the site's own page and stays after this function returns, hence the
    // reference to the sample and not to a local variable. It reads the flag anew for each
    // request: 10 minutes of delay while the site is silent, 0 after stop() has cleared it, so a
    // continued scan gets through without another registration.
    sample.server.serve("/deep/3.html", [&sample](const WebRequest &) {
        WebAnswer answer = SampleSite::html({SampleSite::links({"4.html"})});
        answer.delay = std::chrono::minutes(sample.silent ? 10 : 0);
        return answer;
    });
    // A failed ASSERT leaves just this function, not the test that called it, so the caller goes
    // on and its own expectations fail as well.
    ASSERT_TRUE(audit->StartScan(mode));
    // Both requests have to be seen before the caller may stop the scan: then the chain has been
    // followed as far as its third page, and the other server has been asked too. The wait keeps
    // the event loop running and gives up after 60 seconds.
    ASSERT_TRUE(QTest::qWaitFor([&] { return requestsFor(sample.external, "/silent") && requestsFor(sample.server, "/deep/3.html"); }, 60'000));
}

void stop(SampleSite &sample, Audit &audit)
{
    // The order matters. The flag is cleared after the wait, since a page asked for while the scan
    // is still winding down would otherwise be answered at once, and less would be left for a
    // continued scan than the tests count on.
    audit->Stop();
    audit.wait();
    sample.silent = false;
}

QStringList problemsOf(const Audit &audit, const QString &path)
{
    // A line names the page that has the problem, which need not be the page asked about: for
    // /images.html the lines begin with /a.png or /b.png. The order is that of
    // GetPageProblemTexts, and callers that use ElementsAre depend on it.
    QStringList lines;
    for (const TProblem &problem : GetPageProblemTexts(audit->Storage(), audit.page(path).ID))
        lines += audit->URLPresentation(audit->Storage().Page(problem.page)->URL) + u' ' + problem.text;
    return lines;
}

} // namespace

TEST(Scan, FindsEveryKindOfProblemAndKeepsIt)
{
    // The site is declared before the audit, here and in the other tests, so that it is destroyed
    // after it and its servers are still there when the audit goes.
    SampleSite sample;
    Audit audit(sample.url(""));
    EXPECT_TRUE(audit.scan().Succeeded());
    EXPECT_EQ(requestsFor(sample.server, "/error.html"), 2) << "an error that may pass is checked once more";
    EXPECT_EQ(requestsFor(sample.server, "/gone.html"), 1);
    // Taken once right after the scan, as the value that both passes of the loop below compare
    // with. The second pass thereby shows that the stored information equals the one in memory.
    const TScanInfo scan = audit->ScanInfo();
    EXPECT_GE(scan.Seconds, 1);
    EXPECT_EQ(scan.PagesCount, SampleSite::counts().pages);

    // The same expectations run twice. The call of open() at the end of the first pass makes the
    // second one look at what was stored, so a value that is right in memory but not written, or
    // read back wrongly, fails under the second label.
    for (const char *when : {"after the scan", "opened again, without having been closed"}) {
        SCOPED_TRACE(when);
        expectVerdicts(sample, audit);
        EXPECT_EQ(audit->Counts(), SampleSite::counts());
        EXPECT_EQ(audit->ScanInfo(), scan);
        // Both have to be false: a scan that came to its end is kept without a question to the
        // user, and leaves nothing to go on with.
        EXPECT_FALSE(audit->Modified() || audit->CanContinueScan());
        // The order is part of the expectation. An image with two faults, such as /c.png, has two
        // lines, one after the other.
        EXPECT_THAT(problemsOf(audit, "/images.html"), ElementsAre("/a.png ALT attribute missing", "/b.png HEIGHT/WIDTH attributes missing",
                                                                  "/c.png ALT attribute missing", "/c.png HEIGHT/WIDTH attributes missing"));
        EXPECT_THAT(problemsOf(audit, "/small.html"), ElementsAre("/gone.html Broken internal link"));
        EXPECT_THAT(problemsOf(audit, "/about"), ElementsAre("/about Missing META Keywords", "/about Missing META Description", "/about Missing Title"));
        // The parents are compared without regard to their order, unlike the components below,
        // where the page itself has to come first, then its style sheet, then the background
        // picture.
        EXPECT_THAT(audit->Storage().GetParents(audit.page("/gone.html").ID),
                    testing::UnorderedElementsAre(audit.page("/broken.html").ID, audit.page("/small.html").ID));
        EXPECT_THAT(audit->Storage().GetComponents(audit.page("/").ID),
                    ElementsAre(audit.page("/").ID, audit.page("/style.css").ID, audit.page("/ground.png").ID));
        // The weight of a page is its own size plus that of the things it loads: the style sheet's
        // size is read from its entry, and the remaining 300 bytes are written out as a number.
        EXPECT_EQ(audit.page("/").DownLoadSize, audit.page("/").SizeN + audit.page("/style.css").SizeN + 300);
        // The address of the site is cut off and the rest decoded for reading: %C3%A9 are the two
        // UTF-8 bytes of one letter, and %20 becomes a space.
        EXPECT_EQ(audit->URLPresentation(sample.url("/caf%C3%A9%20menu.html")), "/café menu.html");

        int errors = 0, warnings = 0;
        // The totals are added up over all kinds of problems, so the test fixes the sums and not
        // how they are grouped. The warnings add up as 6 + 3 + 4 single ones = 13, the errors as
        // 11 + 2 = 13.
        for (const TProblemTotals &totals : GetProblemTotals(audit->Storage())) {
            errors += totals.errors;
            warnings += totals.warnings;
        }
        EXPECT_EQ(errors, 13) << "11 links, and 2 pages that are broken themselves";
        EXPECT_EQ(warnings, 13) << "6 of titles and META, 3 images, slow, old, deep, the page that refreshes";
        audit.open();
    }
    EXPECT_THAT(audit.messages(), IsEmpty());
}

TEST(Scan, WhatIsNotCheckedIsNotZero)
{
    SampleSite sample;
    Audit audit(sample.url());
    // The checks are switched off before the scan, so nothing about them is gathered. Sizes are
    // still checked, but the pattern leaves out b.png and c.png, the two images of /images.html
    // without them. That is why missingSizes is compared with 0 further down, apart from the
    // counts of checks that did not run.
    audit.change([](TAuditOptions &o) {
        o.ScanCheckExt = o.ScanAnch = o.ScanCheckAlt = o.ScanCheckTitle = false;
        o.ExclMissSizes = QStringList{"*/[bc].png"};
    });
    audit.scan();
    EXPECT_THAT(sample.external.requests(), IsEmpty());
    // Switching the checks on afterwards must not make the counts claim a result: the scan did not
    // look, so the counts have to go by the options it ran with and not by those set now.
    audit.change([](TAuditOptions &o) { o.ScanCheckExt = o.ScanAnch = o.ScanCheckAlt = true; }); // too late for this scan
    const TAuditCounts counts = audit->Counts();
    EXPECT_EQ(counts.brokenExternal, 1) << "a mail address is checked without its server";
    EXPECT_FALSE(counts.externalChecked || counts.brokenAnchors || counts.missingAlt || counts.missingTitles);
    EXPECT_EQ(counts.missingSizes, 0);
}

TEST(Scan, PagesScannedAgainTellNothingOfOtherChecks)
{
    using Checks = void (*)(TAuditOptions &, bool);
    // Sets five options at once. A captureless lambda converts to the plain function pointer type
    // declared above.
    const Checks all = [](TAuditOptions &o, bool on) { o.ScanCheckExt = o.ScanAnch = o.ScanCheckAlt = o.ScanCheckSizes = o.ScanRedir = on; };
    // Both directions are needed: a first scan with the checks and a second look without them, and
    // the reverse. In either case the storage then holds three pages scanned under other options
    // than the rest.
    for (const bool wereOn : {true, false}) {
        SampleSite sample;
        Audit audit(sample.url());
        audit.change([&](TAuditOptions &o) { all(o, wereOn); });
        audit.scan();
        // The counts of the whole scan are the measure. After three pages were scanned with the
        // opposite options they have to be the same, since a number drawn from pages of which some
        // were checked and some were not would mean nothing.
        const TAuditCounts before = audit->Counts();
        audit.change([&](TAuditOptions &o) { all(o, !wereOn); });
        for (const QString page : {"/good.html", "/outside.html", "/images.html"})
            audit->MarkForRescan(audit.page(page).ID);
        audit.scan(TScanMode::Selected);
        const TAuditCounts after = audit->Counts();
        EXPECT_EQ(after.missingAlt, before.missingAlt) << wereOn;
        EXPECT_EQ(after.missingSizes, before.missingSizes) << wereOn;
        EXPECT_EQ(after.missingImageAttributes, before.missingImageAttributes) << wereOn;
        EXPECT_EQ(after.brokenAnchors, before.brokenAnchors) << wereOn;
        EXPECT_EQ(after.externalChecked, before.externalChecked) << wereOn;
        // With the checks on at first, the second look must not wipe out what the whole scan had
        // found. With them off at first, the page looked at again does carry its new finding,
        // although the totals above stay as they were.
        if (wereOn)
            expectVerdicts(sample, audit);
        else
            EXPECT_TRUE(audit.page("/images.html").QP & qpHoldsNoAlt) << "that page has been looked at";
    }
}

TEST(Scan, AMissingPageIsOneErrorWhateverPlacesInItAreLinked)
{
    WebServer server;
    // Four links, two results: the two places in gone.html share one missing page and make one
    // broken link, #nowhere is the one broken anchor, and the address that begins with #! is
    // counted as neither.
    server.set("/", SampleSite::html({SampleSite::links({"gone.html#start", "gone.html#end", "#nowhere", "#!/for-a-script"})}));
    server.set("/gone.html", {.status = 404, .lines = {"Content-Type: text/html"}, .body = "<p>Not here"});
    Audit audit(server.url());
    audit.scan();
    EXPECT_EQ(audit->Counts().brokenLinks, 1);
    EXPECT_EQ(audit->Counts().brokenAnchors, 1);
}

TEST(Scan, GoesAtThePaceOfAServerThatAsksForPatience)
{
    WebServer server;
    // Shared by the handlers and the timer, hence atomic. A request takes one off and is served if
    // the result is not below 0: with 2 allowed, the first two get 1 and 0 and their page, the
    // third gets -1 and the answer 429.
    std::atomic<int> allowed = 2; // each second
    QByteArrayList pages;
    for (const QByteArray page : {"a", "b", "c", "d", "e"}) {
        pages += page;
        server.serve('/' + page, [&](const WebRequest &) {
            return --allowed >= 0 ? SampleSite::html({}) : WebAnswer{.status = 429, .lines = {"Retry-After: 1"}};
        });
    }
    server.set("/members", {.status = 403});
    // The second request for the start page gets a 503, the first and later ones the page. The
    // counter sits behind a shared pointer because an atomic cannot be copied, while the handler
    // has to be; copies of the handler thus share one count.
    server.serve("/", [&, asked = std::make_shared<std::atomic<int>>()](const WebRequest &) {
        return ++*asked == 2 ? WebAnswer{.status = 503} : SampleSite::html({SampleSite::links(pages + QByteArrayList{"members"})});
    });
    QTimer clock;
    // The allowance is set, not added to. Requests refused in the meantime may have pushed it far
    // below 0, and they must not use up what is allowed next. The timer fires in the event loop of
    // this thread, which has to run during the scan.
    clock.callOnTimeout([&] { allowed = 2; });
    clock.start(900);
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    // The plain 403 of /members counts as a broken link. The five pages that were refused for a
    // time and the start page's single 503 do not.
    EXPECT_EQ(audit->Counts().brokenLinks, 1) << "that of the members' area";
}

TEST(Scan, TellsHowMuchOfTheSiteWasRefused)
{
    WebServer server;
    QByteArrayList pages;
    // Even numbers are refused, so 0, 2 and 4 make the 3 of the notice below. The header is what
    // sets these answers apart from the plain 403 in the test before, which counts as a broken
    // link.
    for (int i = 0; i < 6; ++i) {
        pages += QByteArray::number(i);
        server.set('/' + pages.last(), i % 2 ? SampleSite::html({}) : WebAnswer{.status = 403, .lines = {"cf-mitigated: challenge"}});
    }
    server.set("/", SampleSite::html({SampleSite::links(pages)}));
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    // Opened again before anything is read, so the notice and the counts have to come from what
    // was stored with the pages.
    audit.open();
    EXPECT_EQ(audit->Counts().brokenLinks, 0);
    EXPECT_EQ(audit->Notice(), "The server refused pages or files of the site to the scan: 3. They were not checked.");
    EXPECT_THAT(WhyNoOrphanedSearch(audit->Storage()).toStdString(), testing::HasSubstr("files in use would be listed"));
}

TEST(Scan, LeavesASmallServerTheTimeThatItNeeds)
{
    WebServer server;
    // The number of requests being answered at this moment. The handler holds its place for 20
    // milliseconds, so a scan that sends more than 5 at a time meets a failure.
    std::atomic<int> databases = 0;
    QByteArrayList pages;
    for (int i = 0; i < 60; ++i) {
        pages += QByteArray::number(i);
        // The count is raised before the wait and lowered after it, and a refused request holds a
        // place as long as a served one. Refusals come in two kinds, so that the scan has to cope
        // with both: odd pages answer 500, even ones send a single letter that is no HTTP at all.
        // The index is copied, since the loop variable is gone when requests arrive.
        server.serve('/' + pages.last(), [&, i](const WebRequest &) {
            const bool isOpened = ++databases <= 5;
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            --databases;
            return isOpened ? SampleSite::html({}) : i % 2 ? WebAnswer{.status = 500} : WebAnswer{.raw = "x"};
        });
    }
    server.set("/", SampleSite::html({SampleSite::links(pages)}));
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    // With 60 pages and 5 places, none counted as broken means that a page which failed under load
    // was asked for again until it got through.
    EXPECT_EQ(audit->Counts().brokenLinks, 0);
}

TEST(Scan, DoesNotWaitForHoursForAnotherSite)
{
    WebServer server, other;
    // One page per tick of 900 milliseconds would take the 20 links about 18 seconds. The scan is
    // expected to give up on some of them: fewer than 15 are checked, and those left over are not
    // called broken.
    std::atomic<int> allowed = 1; // each second
    QByteArrayList links;
    for (int i = 0; i < 20; ++i) {
        const QByteArray path = "/share/" + QByteArray::number(i);
        links += "http://localhost:" + QByteArray::number(other.port()) + path;
        other.serve(path, [&](const WebRequest &) {
            return --allowed >= 0 ? SampleSite::html({}) : WebAnswer{.status = 429, .lines = {"Retry-After: 1"}};
        });
    }
    server.set("/", SampleSite::html({SampleSite::links(links)}));
    QTimer clock;
    // Sets the allowance back to 1 whatever it has fallen to, so refusals in between do not add
    // up.
    clock.callOnTimeout([&] { allowed = 1; });
    clock.start(900);
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    EXPECT_EQ(audit->Counts().brokenExternal, 0);
    EXPECT_LT(audit->Counts().externalChecked, 15);
}

TEST(Scan, AnOutageDoesNotReplaceTheSavedOne)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.scan();
    // Kept to show after each failed scan below that the date and figures are still those of the
    // good one.
    const TScanInfo saved = audit->ScanInfo();
    // The targets of the redirects are set up before the start page is changed, so that each case
    // in the table meets an answer at the place it leads to.
    sample.server.set("/en/", {.status = 502});
    sample.server.set("/password", SampleSite::html({"Opening soon"}));
    sample.server.set("/log-in?next=%2F", SampleSite::html({SampleSite::links({"/lost-password", "/sign-up"})}));
    // These two lead back to the log-in page alone. Together the three form a small closed circle,
    // and reaching three pages must not pass for having reached the site.
    for (const char *other : {"/lost-password", "/sign-up"})
        sample.server.set(other, SampleSite::html({SampleSite::links({"/log-in?next=%2F"})}));
    const QString hotel = sample.externalUrl("/fine.html"); // whose network wants a log-in
    // Pairs of what the start page answers and a piece of text that the message to the user must
    // contain. They cover plain errors, redirects to an error, to itself, to another host and to a
    // closed page, a refresh in the page, and pages that stand in for the real one with status 200
    // or 202.
    const std::pair<WebAnswer, QString> starts[] = {
        {{.status = 502}, "502"}, {SampleSite::redirect(301, "/en/"), "502"}, {SampleSite::redirect(302, "/"), "too many redirects"}, {SampleSite::redirect(302, hotel.toUtf8()), hotel},
        {SampleSite::redirect(302, "/password"), "/password"}, // a shop that is closed for a while
        {SampleSite::redirect(302, "/log-in?next=%2F"), "/log-in"}, // as a new site that is still being built
        {SampleSite::html({"<meta http-equiv=refresh content='1; url=" + hotel.toUtf8() + "'>"}), hotel},
        {{.status = 202, .lines = {"Content-Type: text/html", "sg-captcha: challenge"}, .body = "<meta http-equiv=refresh content='0;/test'>"}, "only browsers"},
        {SampleSite::html({.body = "The requested URL was rejected. Your support ID is: 1", .title = "Request Rejected", .padding = 0}), "firewall"}};
    // In each round the scan must fail, say why, and leave verdicts, scan information and state as
    // they were saved. Opening again at the end lets the next case begin from the stored scan and
    // shows that the failure did not reach the disk.
    for (const auto &[start, told] : starts) {
        sample.server.set("/", start);
        EXPECT_TRUE(audit.scan().unreachable);
        EXPECT_TRUE(audit.messages().last().contains(told)) << qPrintable(audit.messages().last());
        expectVerdicts(sample, audit);
        EXPECT_EQ(audit->ScanInfo(), saved);
        EXPECT_FALSE(audit->Modified() || audit->IsPartial());
        audit.open();
    }

    // Marks a report as made from the saved scan and then deletes the stored pages. A failed scan
    // after that has no pages to go back to, and still must not drop the record of the report.
    audit->Datas().StoreReportBuildInfo(saved);
    TRadovozStorage::DeleteSiteData(audit->SiteID); // backups leave the pages out
    audit.open();
    EXPECT_TRUE(audit.scan().unreachable);
    EXPECT_TRUE(audit->Datas().HasReport(audit->ScanInfo().Date));

    // A redirect to a page of the same site without links is a success with 2 pages, the redirect
    // and its target. So few pages are worth a word, in the message as well as in the notice, and
    // the notice has to outlast opening the site again.
    sample.server.set("/", SampleSite::redirect(302, "/soon"));
    sample.server.set("/soon", SampleSite::html({"Opening soon"}));
    EXPECT_TRUE(audit.scan().Succeeded());
    EXPECT_TRUE(audit.messages().last().contains("Pages found: 2,")) << qPrintable(audit.messages().last());
    EXPECT_TRUE(audit->Notice().contains("Pages found: 2,")) << "in the reports";
    audit.open();
    EXPECT_TRUE(audit->Notice().contains("Pages found: 2,")) << "in those made on another day, too";

    // The start page and four others make 5 pages. The loop scans this site first and then a start
    // page without links, so the second scan finds 1 where the one before had 5, which are the two
    // numbers in the notice.
    const WebAnswer small = SampleSite::html({SampleSite::links({"/a/1", "/a/2", "/a/3", "/a/4"})});
    for (const char *page : {"/a/1", "/a/2", "/a/3", "/a/4"})
        sample.server.set(page, SampleSite::html({"Tea"}));
    for (const WebAnswer &start : {small, SampleSite::html({"Back soon"})}) {
        sample.server.set("/", start);
        audit.scan();
    }
    EXPECT_TRUE(audit->Notice().contains("Pages found: 1, and 5 "));
    // The same fall from 5 pages to 1 once more, this time through an exclusion in the options.
    // The notice has to stay empty, so the comparison must take the changed options into account
    // and not the numbers alone.
    sample.server.set("/", small);
    audit.scan();
    audit.change([](TAuditOptions &o) { o.Exclude += "*/a/*"; });
    audit.scan();
    audit.open();
    EXPECT_EQ(audit->ScanInfo().PagesCount, 1);
    EXPECT_EQ(audit->Notice(), "") << "the user wanted fewer pages";
}

TEST(Scan, MendedLinksAreNoLostPages)
{
    WebServer server;
    // Only / and /a exist. The other five addresses are missing pages, and in the second half they
    // vanish because nothing links to them. The drop from seven addresses to two must not read as
    // a part of the site that was lost, as in the test before.
    server.set("/", SampleSite::html({SampleSite::links({"/a", "/a/1.html", "/a/2.html", "/a/3.html", "/a/4.html", "/a/5.html"})}));
    server.set("/a", SampleSite::html({"Tea"}));
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    EXPECT_EQ(audit->Counts().brokenLinks, 5);
    audit.open(); // as for a scheduled scan
    server.set("/", SampleSite::html({SampleSite::links({"/a"})}));
    EXPECT_TRUE(audit.scan().Succeeded());
    EXPECT_EQ(audit->Notice(), "");
}

TEST(Scan, SilentServerTimesOut)
{
    SampleSite sample;
    sample.silent = true;
    Audit audit(sample.externalUrl("/silent"));
    // The timeout is cut down so that the test need not sit through the default one.
    audit.change([](TAuditOptions &o) {
        o.Timeout = 1;
        o.ScanBadAfter = false;
    });
    const TScanOutcome outcome = audit.scan();
    EXPECT_TRUE(outcome.unreachable && !outcome.Succeeded());
    // Without an earlier scan to return to, the failed start page itself stays in the storage with
    // its code, and can be looked at.
    EXPECT_EQ(audit.page("/silent").RespCode, 10060);
    // value(0) gives an empty string for an empty list, so a missing message fails the expectation
    // and does not end the program.
    EXPECT_TRUE(audit.messages().value(0).startsWith("The start page could not be loaded: ")) << "though no last scan was kept";
}

TEST(Scan, StoppedOneGoesOnAfterClosingOrIsDropped)
{
    SampleSite sample;
    Audit audit(sample.url());
    startAndHang(sample, audit);
    // A second start while the first scan runs is turned down by its return value and leaves the
    // running scan alone.
    EXPECT_FALSE(audit->StartScan(TScanMode::New)) << "one thing at a time";
    const auto isKnownError = [](const TScanRow &row) { return row.URL.endsWith("/gone.html") && row.IsError; };
    // Progress is gathered over repeated calls, since one call need not bring all the rows. The
    // wait ends when the missing page has shown up as an error, so the part of the scan that is
    // kept holds at least that finding.
    QList<TScanRow> rows;
    EXPECT_TRUE(QTest::qWaitFor([&] {
        rows += audit->TakeProgress().rows;
        return std::ranges::any_of(rows, isKnownError);
    }, 60'000));
    EXPECT_EQ(rows.value(0).URL, sample.url());
    stop(sample, audit);
    EXPECT_TRUE(audit.outcome.stopped && audit->Modified() && audit->StopPressed() && audit->CanContinueScan());

    // Kept on closing, the stopped scan can be continued after opening. The second half of the
    // test closes with false in the middle of a scan, and the scan before it comes back.
    audit.reopen(true);
    ASSERT_TRUE(audit->CanContinueScan());
    // The continued scan is made to hang and is stopped once more, so that a scan with two
    // interruptions is covered. Its progress has to show the known error again, though the page
    // was read in the first part.
    startAndHang(sample, audit, TScanMode::Continue);
    EXPECT_TRUE(std::ranges::any_of(audit->TakeProgress().rows, isKnownError));
    stop(sample, audit);
    // Emptied right before the last stretch, so the count of 0 below speaks of that stretch alone:
    // a page read in an earlier part is not fetched again.
    sample.server.forgetRequests();
    EXPECT_TRUE(audit.scan(TScanMode::Continue).Succeeded());
    EXPECT_EQ(requestsFor(sample.server, "/deep/1.html"), 0); // read before the pages that it leads to
    expectVerdicts(sample, audit);

    // The new scan that follows is thrown away while it runs. The report mark has to outlive it,
    // because the results on which the report rests are in force again.
    audit->Datas().StoreReportBuildInfo(audit->ScanInfo());
    startAndHang(sample, audit);
    audit.reopen(false); // in the middle of the scan
    expectVerdicts(sample, audit);
    EXPECT_FALSE(audit->CanContinueScan());
    EXPECT_TRUE(audit->Datas().HasReport(audit->ScanInfo().Date)) << "the reports of the scan before are good still";
}

TEST(Scan, AStoppedOneGoesOnAfterSomePagesWereScannedAgain)
{
    SampleSite sample;
    Audit audit(sample.url());
    startAndHang(sample, audit);
    stop(sample, audit);
    // The first round works on the scan as it was just stopped, the second on the same scan after
    // it was saved by reopen(true). Scanning one page again must not turn the rest into a finished
    // scan, nor save it unasked: in the first round it is still modified, in the second it is not.
    for (const bool isSaved : {false, true}) {
        audit->MarkForRescan(audit.page("/good.html").ID);
        EXPECT_TRUE(audit.scan(TScanMode::Selected).Succeeded());
        EXPECT_TRUE(audit->IsPartial() && audit->CanContinueScan()) << isSaved;
        EXPECT_EQ(audit->StopPressed() && audit->Modified(), !isSaved) << "whether it is kept is for the user to say";
        audit.reopen(true);
    }
    EXPECT_TRUE(audit.scan(TScanMode::Continue).Succeeded());
    expectVerdicts(sample, audit);
    EXPECT_FALSE(audit->IsPartial());

    startAndHang(sample, audit);
    stop(sample, audit);
    // Marks the pages that the stopped scan knew of but had not checked. Scanning these must also
    // take in what they lead to, such as the pages behind /deep/3.html, for the verdicts to be
    // complete and nothing to be left.
    for (const TPage &page : audit->Storage().Pages(audit->Storage().Select({.condition = [](const TPage &page) { return !IsChecked(page); }})))
        audit->MarkForRescan(page.ID);
    audit.scan(TScanMode::Selected);
    expectVerdicts(sample, audit);
    EXPECT_FALSE(audit->IsPartial()) << "nothing is left";
}

struct Outage : testing::TestWithParam<int>
{
    // Another server, on a port of its own, to which answer() leads for statuses without a case of
    // their own, such as 302.
    Outage() { hotel.set("/", SampleSite::html({"Please log in"})); }
    WebServer hotel;
    // What the server answers during an outage, decided by the status under test. 202 is told by
    // its header, 200 by its text, 301, 303 and 307 by the place on the same server they lead to,
    // and 302 by leading to the other one. The Location line is also sent with 502, 407, 403 and
    // 200, which are no redirects.
    WebAnswer answer(const WebRequest &request) const
    {
        return {.status = GetParam(), .lines = {GetParam() == 202   ? "sg-captcha: challenge"
                                                : GetParam() == 307 ? "Location: /password"
                                                : GetParam() == 303 ? "Location: /notice"
                                                : GetParam() == 301 ? "Location: /login?next=" + request.path
                                                                    : "Location: http://localhost:" + QByteArray::number(hotel.port()) + "/"},
                .body = "<title>Request Rejected</title>Your support ID is: 1"};
    }
};
// Of the server or the proxy, a firewall shuts the scan out or tests for a browser, the hotel's network or the site wants another log-in, or the
// shop is closed for a while.
INSTANTIATE_TEST_SUITE_P(Scan, Outage, testing::Values(502, 407, 403, 202, 200, 301, 302, 303, 307));

TEST_P(Outage, InTheMiddleIsNoFaultOfThePages)
{
    WebServer server;
    std::atomic<bool> isDown = false;
    // The handler fixes its answer before it marks the server as down, so the page registered as
    // last is still served whole and the outage begins with the next request. Links and flag are
    // copied, since the arguments are gone when requests come; the state is shared by reference.
    const auto serve = [&](const QByteArray &path, const QByteArrayList &links, bool isLast) {
        server.serve(path, [this, &isDown, links, isLast](const WebRequest &request) {
            const WebAnswer page = isDown ? answer(request) : SampleSite::html({SampleSite::links(links)});
            isDown = isDown || isLast;
            return page;
        });
    };
    serve("/", {"a"}, false);
    serve("/a", {"b", "gone"}, true);
    serve("/b", {}, false);
    // These targets are registered without the switch, so they answer in the same way before,
    // during and after the outage.
    server.set("/password", SampleSite::html({"Opening soon"}));
    server.set("/notice", SampleSite::html({"Back soon"}));
    server.set("/login", SampleSite::html({"Please log in"}));
    Audit audit(server.url());
    // The new scan breaks off after /a, and the continued one meets the outage from its beginning.
    // Neither may blame a page: the one broken link is /gone, which has no handler and is missing
    // whether the site is down or not.
    for (const TScanMode mode : {TScanMode::New, TScanMode::Continue}) {
        EXPECT_TRUE(audit.scan(mode).unreachable);
        EXPECT_TRUE(audit->CanContinueScan() && audit->Modified()) << "whether it is kept is for the user to say";
        EXPECT_EQ(audit->Counts().brokenLinks, 1) << "only the missing page";
    }
    // Registered anew without the flag, because the first version of /a would take the server down
    // again if the scan asked for it once more.
    serve("/a", {"b", "gone"}, false);
    isDown = false;
    EXPECT_TRUE(audit.scan(TScanMode::Continue).Succeeded());
    EXPECT_TRUE(IsChecked(audit.page("/b")) && !audit->IsPartial());
    // The four are /, /a, /b and /gone. The places to which the outage redirected must not stay in
    // the storage as pages of the site.
    EXPECT_EQ(audit->Storage().GetCount({}), 4) << "the site has no link to the log-in";
}

TEST_P(Outage, LosesNoPageThatWasToBeScannedAgain)
{
    WebServer server;
    std::atomic<bool> isDown = false;
    const auto serve = [&](const QByteArray &path, const QByteArrayList &links) {
        server.serve(path, [this, &isDown, links](const WebRequest &request) {
            return isDown ? answer(request) : SampleSite::html({SampleSite::links(links)});
        });
    };
    // The start page is a fixed redirect and works during the outage as well. It is /en/ behind it
    // that fails, so the scan has to look at where the start page ends and not at its first
    // answer.
    server.set("/", SampleSite::redirect(302, "/en/"));
    serve("/en/", {"/a"});
    serve("/a", {"b"});
    serve("/b", {});
    server.set("/password", SampleSite::html({"Opening soon"}));
    server.set("/notice", SampleSite::html({"Back soon"}));
    server.set("/login", SampleSite::html({"Please log in"}));
    Audit audit(server.url());
    audit.scan();
    // All known pages lose their checked state through the marks, so in the outage nothing can be
    // confirmed. The marks have to survive the failed scan, or the continued one would not come to
    // /b.
    for (const QString path : {"/", "/en/", "/a", "/b"}) // as with a broken link in all pages' footer
        audit->MarkForRescan(audit.page(path).ID);
    isDown = true;
    EXPECT_TRUE(audit.scan(TScanMode::Selected).unreachable);
    EXPECT_EQ(audit->Counts().brokenLinks, 0);
    isDown = false;
    EXPECT_TRUE(audit.scan(TScanMode::Continue).Succeeded());
    EXPECT_TRUE(IsChecked(audit.page("/b")) && !audit->IsPartial());
}

TEST(Scan, ADatabaseThatFailsInTheMiddleIsNoFaultOfThePages)
{
    WebServer server;
    // The first says that the database text is sent now, the second that a visit to /a brings this
    // about. They are apart so that one scan can run undisturbed first, and the failure can be
    // armed again later.
    std::atomic<bool> isDown = false, fails = false;
    const auto serve = [&](const QByteArray &path, const WebAnswer &page) {
        // The failing site still answers with the default status, so only the text tells that
        // something is wrong. Path and page are copied into the handler, as the references would
        // be gone. The answer is chosen before the state changes, so /a itself is still served
        // properly.
        server.serve(path, [&, path, page](const WebRequest &) {
            const WebAnswer answer = isDown ? WebAnswer{.lines = {"Content-Type: text/html"}, .body = "Could not connect: Too many connections"} : page;
            isDown = isDown || (fails && path == "/a");
            return answer;
        });
    };
    serve("/", SampleSite::html({SampleSite::links({"a"})}));
    serve("/a", SampleSite::html({SampleSite::links({"b", "c", "gone"}) + "<img src=a.png>"}));
    serve("/b", SampleSite::html({SampleSite::links({"d"})}));
    serve("/c", SampleSite::html({}));
    serve("/d", SampleSite::html({}));
    serve("/gone", {.status = 404});
    serve("/a.png", SampleSite::file("image/png", 200));
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    // The counts of the undisturbed scan, with /gone as its one broken link. They are compared
    // twice: after the first disturbed scan was dropped, and after the last one was finished.
    const TAuditCounts found = audit->Counts();
    EXPECT_EQ(found.brokenLinks, 1);
    fails = true;
    EXPECT_TRUE(audit.scan().unreachable);
    EXPECT_TRUE(audit.messages().last().startsWith("The start page doesn't show the site: ")) << qPrintable(audit.messages().last());
    audit.reopen(false);
    EXPECT_EQ(audit->Counts(), found) << "the last scan";
    // The server is up again for the new scan but the failure is still armed, so /a takes it down
    // in the middle. The continued scan then finds it down from the start.
    isDown = false;
    for (const TScanMode mode : {TScanMode::New, TScanMode::Continue}) {
        EXPECT_TRUE(audit.scan(mode).unreachable);
        EXPECT_TRUE(audit->CanContinueScan() && audit->Modified()) << "whether it is kept is for the user to say";
        // The database text has no title. A page that got it must be left unjudged, or it would
        // appear here as a page that lacks one.
        EXPECT_EQ(audit->Counts().missingTitles, 0);
    }
    isDown = fails = false;
    EXPECT_TRUE(audit.scan(TScanMode::Continue).Succeeded());
    EXPECT_EQ(audit->Counts(), found);
}

TEST(Scan, ASiteThatIsDownOrClosedMendsNoLink)
{
    WebServer server;
    // With 0 the site works. Any other value is sent as the status of each page, with a text whose
    // link leads to a log-in and not to the pages that the site has.
    std::atomic<int> down = 0; // or the status of all answers
    std::atomic<bool> isMended = false;
    const auto serve = [&](const QByteArray &path, const QByteArrayList &links, const QByteArrayList &mended) {
        // While the site works, a second switch chooses between the links with the dead ones and
        // those after mending. Both lists are copied into the handler, the switches are read anew
        // for each request.
        server.serve(path, [&, links, mended](const WebRequest &) {
            return down ? WebAnswer{.status = down, .lines = {"Content-Type: text/html", "WWW-Authenticate: Basic realm=\"a\""}, .body = "<h1>Back in a minute</h1><a href=/wp-login.php>Log in</a>"}
                          : SampleSite::html({SampleSite::links(isMended ? mended : links)});
        });
    };
    serve("/", {"a", "b"}, {"a", "b"});
    serve("/a", {"lost"}, {}); // its only link
    serve("/b", {"gone"}, {});
    for (const char *path : {"/gone", "/lost"})
        server.serve(path, [&](const WebRequest &) { return WebAnswer{.status = down ? int(down) : 404}; });
    Audit audit(server.url());
    audit.scan();
    const TAuditCounts found = audit->Counts();
    EXPECT_EQ(found.brokenLinks, 2);
    for (const auto &[mode, status] : {std::pair(TScanMode::Bad, 200), {TScanMode::Selected, 200}, {TScanMode::Bad, 401}, {TScanMode::Bad, 200}}) {
        down = status;
        audit->MarkForRescan(audit.page("/a").ID);
        EXPECT_TRUE(audit.scan(mode).unreachable);
        EXPECT_TRUE(audit.messages().last().contains("results of the last scan were kept")) << qPrintable(audit.messages().last());
        EXPECT_EQ(audit->Counts(), found);
        EXPECT_FALSE(audit->Modified() || audit->IsPartial());
    }
    // Now the site works and the dead links are really gone. The same mode that left the results
    // alone before has to bring the count to 0.
    down = 0;
    isMended = true;
    EXPECT_TRUE(audit.scan(TScanMode::Bad).Succeeded());
    EXPECT_EQ(audit->Counts().brokenLinks, 0);
}

TEST(Scan, TakesNoNetworksLogInForWhereOtherSitesLead)
{
    WebServer server, other, hotel;
    hotel.set("/", SampleSite::html({"Please log in"}));
    const auto address = [](const WebServer &site) { return "http://localhost:" + QByteArray::number(site.port()) + "/"; };
    const WebAnswer logIn = SampleSite::redirect(302, address(hotel)), start = SampleSite::html({SampleSite::links({"a", address(other)})});
    other.set("/", logIn);
    server.set("/a", logIn);
    // exchange() returns the old value, so the first visitor gets the page and later ones are sent
    // to the log-in. The scan can thus notice that the start page has changed, and must then drop
    // the redirects that it noted for /a and the other site.
    server.serve("/", [&, isFirst = std::make_shared<std::atomic<bool>>(true)](const WebRequest &) { return isFirst->exchange(false) ? start : logIn; });
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().unreachable);
    EXPECT_TRUE(audit->Storage().GetRedirectPages().isEmpty());
}

TEST(Scan, OfAShopThatKeepsTheCountryIsWhole)
{
    WebServer server, german;
    german.set("/", SampleSite::html({"Willkommen"}));
    const QByteArray away = "Location: http://localhost:" + QByteArray::number(german.port()) + "/";
    // Without a cookie the start page is shown, with one it leads to the other server. /de sets
    // the cookie, so once the scan has been there, another look at the start page resembles an
    // outage although the site is working.
    server.serve("/", [&](const WebRequest &request) {
        return request.value("Cookie").isEmpty() ? SampleSite::html({SampleSite::links({"de"})}) : WebAnswer{.status = 302, .lines = {away}};
    });
    server.set("/de", {.status = 302, .lines = {away, "Set-Cookie: country=de"}});
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    EXPECT_TRUE(IsChecked(audit.page("/de")) && !audit->IsPartial());
}

TEST(Scan, OfSomePagesTellsHowOldTheOthersAre)
{
    WebServer server;
    server.serve("/", [](const WebRequest &) { return SampleSite::html({SampleSite::links({"a"})}); });
    server.serve("/a", [](const WebRequest &) { return SampleSite::html({}); });
    Audit audit(server.url());
    audit.scan();
    // Gives the stored scan another date, by which the notice is to be recognised. The site is
    // then opened again so that this date is the one in use.
    audit->Datas().SaveSession({.Scan = {.Date = QDateTime(QDate(2026, 3, 1), QTime(12, 0)), .Seconds = 1}});
    audit.open();
    EXPECT_EQ(audit->Notice(), "");
    // Two rounds, because after the first the newest pages are of today. The notice has to go on
    // naming the date of the whole scan, not that of the last partial one. A full scan ends it.
    for (int again = 0; again < 2; ++again) {
        audit->MarkForRescan(audit.page("/a").ID);
        audit.scan(TScanMode::Selected);
        audit.open();
        EXPECT_TRUE(audit->Notice().contains(QLocale().toString(QDate(2026, 3, 1), QLocale::ShortFormat))) << audit->Notice().toStdString();
    }
    audit.scan();
    EXPECT_EQ(audit->Notice(), "");
}

TEST(Scan, WithoutAConnectionBlamesNoOtherSite)
{
    WebServer server, one, other;
    const auto outside = [](const WebServer &site, const QByteArray &path) { return "http://localhost:" + QByteArray::number(site.port()) + path; };
    server.set("/", SampleSite::html({SampleSite::links({outside(one, "/"), outside(other, "/#place"), "gone.html", "file:///c:/tea.html"})}));
    // The answer is no HTTP, so both sites count as not reached. One link to the second carries a
    // place in the page, which must not be counted as a broken anchor either.
    for (WebServer *silent : {&one, &other})
        silent->set("/", {.raw = "-"});
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    // The second round reads the stored results. Checked are 3 addresses: the start page, the
    // missing page and the local file, the last being judged without a connection.
    for (int visit = 0; visit < 2; ++visit) {
        const TAuditCounts counts = audit->Counts();
        EXPECT_EQ(counts.errors, 2) << "the missing page, and the link to a local file";
        EXPECT_EQ(counts.checked, 3) << "no other site's, nor places in them";
        EXPECT_EQ(counts.brokenExternal, 1) << "the file";
        EXPECT_FALSE(counts.externalChecked || counts.brokenExternalAnchors);
        EXPECT_EQ(audit->Notice(), "No other site could be reached, so the links to other sites were not checked.");
        audit.open();
    }
    // As soon as one other site answers, the connection is known to work. The silence of the
    // remaining one is then its own fault, and the broken external links go from 1 to 2, the file
    // included.
    one.set("/", SampleSite::html({}));
    audit.scan(TScanMode::Bad);
    EXPECT_EQ(audit->Counts().brokenExternal, 2) << "now it is the other's fault as well";
    EXPECT_EQ(audit->Notice(), "");
}

TEST(Scan, AStartPageThatIsAskedAgainHasItsLinksOnce)
{
    WebServer server;
    // The start page leads to /en/, that links /home, and this leads back to the start page. A
    // scan that asks for the start page again at this point must replace its outgoing link and not
    // add a second one.
    server.set("/", {.status = 302, .lines = {"Location: /en/"}});
    server.set("/en/", SampleSite::html({SampleSite::links({"/home"})}));
    server.set("/home", {.status = 301, .lines = {"Location: /"}});
    Audit audit(server.url());
    audit.scan();
    EXPECT_EQ(audit->Storage().GetOutLinks(audit.page("/").ID).size(), 1);
    EXPECT_EQ(audit->Storage().GetInLinks(audit.page("/en/").ID).size(), 1);
}

// Many small sites link to nobody else but social networks and some friends.
TEST(Scan, SitesThatRefuseProgramsProveTheConnection)
{
    WebServer server, refusing, one, other;
    QByteArrayList links;
    // All three are silent at first and one is changed after the loop. Its 403 counts as a sign of
    // life: the scan got through to somebody, so the two silent sites are broken links, while the
    // refusing one is not.
    for (WebServer *site : {&refusing, &one, &other}) {
        site->set("/", {.raw = "-"});
        links += "http://localhost:" + QByteArray::number(site->port()) + '/';
    }
    refusing.set("/", {.status = 403});
    server.set("/", SampleSite::html({SampleSite::links(links)}));
    Audit audit(server.url());
    audit.scan();
    EXPECT_EQ(audit->Counts().brokenExternal, 2);
    EXPECT_EQ(audit->Notice(), "");
}

TEST(Scan, ClaimsNothingOfAPageThatAScriptFills)
{
    WebServer server;
    // Three links make two pages, as the one with #prices is a place in the first. No such place
    // is in the page as it was sent, and it is not reported, since the script may add it.
    server.set("/", SampleSite::html({SampleSite::links({"app", "app#prices", "app?photo=a.png"})}));
    // The server sends the same page for the icon as well. What was meant to be a picture is a web
    // page, so the icon is a broken link even though its status is a success.
    for (const QByteArray address : {"/app", "/app?photo=a.png", "/icon.svg"})
        server.set(address, {.lines = {"Content-Type: text/html"},
                             .body = "<link rel=icon href=icon.svg><link rel=modulepreload href=part.js><div id=root></div><script src=app.js></script>"});
    for (const QByteArray script : {"/app.js", "/part.js"})
        server.set(script, {.lines = {"Content-Type: text/javascript"}, .body = QByteArray(1000, ' ')});
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    for (int visit = 0; visit < 2; ++visit) {
        EXPECT_THAT(problemsOf(audit, "/app"), ElementsAre("/icon.svg Broken internal link")) << "it gets the app as well";
        EXPECT_EQ(audit->Counts().brokenAnchors, 0);
        EXPECT_EQ(audit->Notice(), "Pages that a script fills in the visitor's browser: 2. Their texts and links could not be checked.");
        // The two scripts of 1000 bytes count towards the weight, the one that is run and the one
        // that is preloaded. The page sent for the icon does not.
        EXPECT_EQ(audit.page("/app").DownLoadSize, audit.page("/app").SizeN + 2000);
        audit.open();
    }
}

TEST(Scan, APageInPlaceOfAPictureOrAScriptIsABrokenLink)
{
    WebServer server;
    // The three gone files are answered with a page and are broken. The two own ones are declared
    // as pages too, but hold a picture and a script. As the tag says how a file is used, the scan
    // has to look at the content and not at the declared type alone.
    const QByteArray parts = "<img src=gone.jpg alt=Tea width=1 height=1><img src=own.gif alt=Tea width=1 height=1><script src=gone.js></script><script src=own.js></script>"
                             "<link rel=StyleSheet href=gone.css>";
    server.set("/", SampleSite::html({SampleSite::links({"wiki/File:tea.jpg"}) + parts}));
    // The first address ends like a picture but is linked as a page and really is one, so it must
    // not be counted. With the other three this gives the 3 broken links below.
    for (const QByteArray address : {"/wiki/File:tea.jpg", "/gone.jpg", "/gone.js", "/gone.css"})
        server.set(address, SampleSite::html({"<link rel=canonical href='/wiki/File:tea.jpg'><h1>Nothing here</h1>"}));
    server.set("/own.gif", {.lines = {"Content-Type: text/html"}, .body = "GIF89a"}); // browsers take them as they are meant
    server.set("/own.js", {.lines = {"Content-Type: text/html"}, .body = "let tea = '<p>';"});
    Audit audit(server.url());
    audit.scan();
    EXPECT_THAT(problemsOf(audit, "/"), testing::IsSupersetOf({"/gone.jpg Broken internal link", "/gone.js Broken internal link"}));
    EXPECT_EQ(audit->Counts().brokenLinks, 3);
}

TEST(Scan, BlamesNoOtherSiteForARefusalOfTheProxyAFilterOrOfPrograms)
{
    WebServer server, other;
    const QByteArray outside = "http://localhost:" + QByteArray::number(other.port());
    QByteArrayList tested; // with status 200
    // Eight pages that stand in for the wanted one with a status of success. Each goes by
    // different marks in its title, text, scripts or forms, and none may be counted as checked or
    // as broken.
    for (const QByteArray page : {"<title>Request Rejected</title>Your support ID is: 1", "<title>Client Challenge</title><script src=/_fs-ch-1/a.js></script>",
                                  "<title>Pardon Our Interruption...</title>Are you a bot?",
                                  "<script src='/_Incapsula_Resource?1'></script><iframe src='/_Incapsula_Resource?2'>Request unsuccessful.</iframe>",
                                  "<link rel=stylesheet href='/.within.website/x/xess/xess.css?1'><h1>Making sure you're not a bot!</h1><script src=a.js></script>",
                                  "<title>One moment, please...</title><form action=/z0><input type=hidden name=wsidchk></form><script>go()</script>",
                                  "<title>You are being redirected...</title><script>sucuri_cloudproxy_js=''</script>",
                                  "<form action='/errors/validateCaptcha'>Continue shopping</form>"}) {
        // The number in the address is the length of the list so far, beginning with 0. The next
        // line cuts the host off again to get the path under which the page is registered.
        tested += outside + "/tested" + QByteArray::number(tested.size());
        other.set(tested.last().sliced(outside.size()), {.lines = {"Content-Type: text/html"}, .body = page});
    }
    // Of all these links three are counted as checked: /good, the missing /gone and the picture.
    // The refusals differ in their status or in a header, and the address on blocked.test is
    // neither checked nor broken.
    server.set("/", SampleSite::html({SampleSite::links(QByteArrayList{outside + "/good", outside + "/gone", outside + "/refused", outside + "/company",
                                                         outside + "/guarded", outside + "/puzzle", outside + "/busy",
                                                         outside + "/friends", outside + "/reviews", outside + "/airline",
                                                         outside + "/insurer", outside + "/books", outside + "/forum", outside + "/school",
                                                         outside + "/photo.jpg", "http://blocked.test/ad.js", "log-in"} + tested)}));
    server.set("/log-in", {.status = 403, .lines = {"cf-mitigated: challenge"}});
    other.set("/good", SampleSite::html({}));
    other.set("/refused", {.status = 407});
    other.set("/company", {.status = 999});
    other.set("/guarded", {.status = 403, .lines = {"cf-mitigated: challenge"}});
    other.set("/puzzle", {.status = 405, .lines = {"x-amzn-waf-action: captcha"}});
    other.set("/busy", {.status = 429});
    other.set("/friends", {.status = 400, .lines = {"x-fb-debug: a+b=="}});
    other.set("/reviews", {.status = 403, .lines = {"x-datadome: protected"}});
    other.set("/airline", {.status = 403, .lines = {"Server: AkamaiGHost"}});
    other.set("/insurer", {.status = 403, .lines = {"X-Iinfo: 10-1-0 0NNN RT(1 0) q(0 -1 -1 -1) r(0 -1) B10(4,289,0)"}});
    other.set("/books", {.status = 503, .lines = {"x-amz-rid: A1B2C3"}});
    other.set("/forum", {.status = 403});
    other.set("/school", {.status = 406});
    // Here a 403 does count as broken, unlike the one of /forum: the type is XML and the text has
    // the error form of a storage service.
    other.set("/photo.jpg", {.status = 403, .lines = {"Content-Type: application/xml"}, .body = "<Error><Code>AccessDenied</Code></Error>"});
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    EXPECT_EQ(audit->Counts().brokenExternal, 2) << "the missing page, and the picture that a storage service doesn't have";
    EXPECT_EQ(audit->Counts().brokenInternal, 0) << "whose visitors are let in";
    EXPECT_EQ(audit->Counts().externalChecked, 3);
    EXPECT_EQ(WhyNoOrphanedSearch(audit->Storage()), "");
    EXPECT_EQ(audit->Notice(), "The server refused pages or files of the site to the scan: 1. They were not checked.");
    EXPECT_FALSE(audit->CanContinueScan());
    // The proxy lets the scan through now. A scan of bad links has to include the addresses that
    // were left unchecked, and so 3 becomes 4.
    other.set("/refused", SampleSite::html({}));
    audit.open();
    audit.scan(TScanMode::Bad);
    EXPECT_EQ(audit->Counts().externalChecked, 4);
}

TEST(Scan, ChecksAllOtherSitesThoughTheFirstAreGone)
{
    WebServer server, other;
    QByteArrayList gone, later;
    // Twelve names that cannot be resolved, as .invalid is reserved, and twelve addresses on a
    // running server that has no such pages. The second dozen stands on a page that comes a second
    // late, after the first have had time to fail. Giving up on other sites by then would miss
    // them; 12 + 12 make the 24 below.
    for (int i = 0; i < 12; ++i) {
        gone += "http://gone" + QByteArray::number(i) + ".invalid/";
        later += "http://localhost:" + QByteArray::number(other.port()) + "/" + QByteArray::number(i);
    }
    server.set("/", SampleSite::html({SampleSite::links(gone + QByteArrayList{"later.html"})}));
    WebAnswer late = SampleSite::html({SampleSite::links(later)});
    late.delay = std::chrono::seconds(1);
    server.set("/later.html", late);
    Audit audit(server.url());
    audit.change([](TAuditOptions &options) { options.ScanBadAfter = false; });
    EXPECT_TRUE(audit.scan().Succeeded());
    EXPECT_EQ(audit->Counts().brokenExternal, 24);
    EXPECT_EQ(audit->Notice(), "");
}

TEST(Scan, OfAnotherAddressIsNotThisSites)
{
    SampleSite sample, other;
    Audit audit(sample.url());
    audit.scan();
    {
        // The same project number with another address. The stored scan belongs to the old
        // address, so nothing of it may be shown, and closing with the wish to keep must not write
        // an empty scan over it. The inner block ends this audit before the first one opens the
        // project again.
        Audit moved(other.url(), audit->SiteID);
        EXPECT_EQ(moved->Counts().objects, 0);
        EXPECT_FALSE(moved->ScanInfo().Date.isValid() || moved->Modified());
        moved.reopen(true);
    }
    audit.open();
    expectVerdicts(sample, audit);

    other.server.set("/", {.status = 503});
    // The failed scan of the new address has no earlier results of its own to fall back on, so the
    // broken start page itself is what is shown.
    Audit moved(other.url(), audit->SiteID);
    EXPECT_TRUE(moved.scan().unreachable);
    EXPECT_EQ(moved->Counts().brokenLinks, 1) << "there are no results to return to";
}

TEST(Scan, StopsBeforeItHasBegun)
{
    SampleSite sample;
    sample.silent = true;
    Audit audit(sample.url());
    // Stopped right after the start, when there may be nothing to show yet. It still has to count
    // as a stopped scan that can be continued, and the continued one has to arrive at the full
    // result.
    audit->StartScan(TScanMode::New);
    stop(sample, audit);
    EXPECT_TRUE(audit.outcome.stopped);
    audit.scan(TScanMode::Continue);
    expectVerdicts(sample, audit);

    // Now a finished scan is there. The stopped one has gathered nothing, so keeping it on closing
    // must leave the finished one in place.
    audit->StartScan(TScanMode::New);
    stop(sample, audit);
    audit.reopen(true);
    expectVerdicts(sample, audit); // there is nothing to keep in their place
}

TEST(Scan, ScheduledOneReportsToTheScheduler)
{
    QStringList log;
    // Collects the messages of the task as their kind and their text. It is declared before the
    // task and therefore still listens while that is being destroyed.
    const core::Subscription messages("task::message", [&](const auto &, int kind, const QVariant &item) {
        log += QString::number(kind) + u' ' + fromVariant<core::ILogItem>(item)->Record().text;
    });
    struct Task : TScheduledBehavior
    {
        Task() : TScheduledBehavior(nullptr) {}
        // The scan is started from here, so opening the site sets everything off, as in a run
        // without a user. The search for orphaned files is switched on first because the message
        // about skipping it is expected.
        void SessionLoaded(bool) override
        {
            site.Config().SaveSiteAndFtpOptions({.CheckOrphaned = osLocal}, {});
            site.StartScan(TScanMode::New);
        }
        void ScanEnded(const TScanOutcome &ended) override { outcome = ended; }

        // The members are in this order for a reason: the site takes the address of the server
        // when it is built, so the server has to exist by then. It also reports to the outcome,
        // which has to be there before it and go after it.
        WebServer emptyServer;
        std::optional<TScanOutcome> outcome;
        TSite site{*this, {Audit::newProject(), emptyServer.url()}};
    } task;
    task.site.Open();
    // The outcome and the two messages arrive independently, so both are waited for. The expected
    // order is the skipped search first and the failed start page second.
    ASSERT_TRUE(QTest::qWaitFor([&] { return task.outcome && log.size() > 1; }, 60'000));
    EXPECT_TRUE(task.outcome->unreachable);
    EXPECT_THAT(log, ElementsAre("3 The search for orphaned files was skipped: the initial page could not be loaded.",
                                 "65539 The start page could not be loaded: 404 Not Found"));
}

TEST(Scan, ChangedLimitsEndTheOfferToContinue)
{
    // Two changes touch which pages belong to the scan, its depth and the exclusions, and end the
    // offer. The other two touch how a page is judged and leave it. Each sort is tried once while
    // the scan runs and once after it was stopped.
    const struct
    {
        const char *what;
        void (*change)(TAuditOptions &);
        bool whileScanning, continues;
    } cases[] = {
        {"depth, during the scan", [](TAuditOptions &o) { o.ScanDeep = 3; }, true, false},
        {"title, during the scan", [](TAuditOptions &o) { o.MaxLenTitle = 3; }, true, true},
        {"exclusions, afterwards", [](TAuditOptions &o) { o.Exclude += "*.png"; }, false, false},
        {"ALT, afterwards", [](TAuditOptions &o) { o.ScanCheckAlt = false; }, false, true},
    };
    for (const auto &c : cases) {
        SampleSite sample;
        Audit audit(sample.url());
        startAndHang(sample, audit);
        if (c.whileScanning)
            audit.change(c.change);
        stop(sample, audit);
        if (!c.whileScanning)
            audit.change(c.change);
        EXPECT_EQ(audit->CanContinueScan(), c.continues) << c.what;
        EXPECT_TRUE(audit->IsPartial()) << c.what;
        // A change made during the scan is put off, one made afterwards is not: the counter is 1
        // in the first two cases and 0 in the others.
        EXPECT_EQ(audit.postponed, int(c.whileScanning)) << c.what;
        EXPECT_FALSE(audit.page("/").QP & qpLongTitle) << c.what;
        // Back to the options with which the scan began. The offer returns, so it has to come from
        // a comparison of the present options with those of the scan, not from a mark set by the
        // change.
        audit.change([](TAuditOptions &o) { o = {}; });
        EXPECT_TRUE(audit->CanContinueScan()) << c.what << ", and taken back";
    }
}

TEST(Scan, MendedPagesAreScannedAgain)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.scan();
    auto expected = SampleSite::verdicts();

    // Three repairs: the missing page exists, the missing place exists, and the page with bad
    // outside links now has a single one. The scan of bad links has to fetch the pages that held
    // the errors, but not /images.html, whose faults are of another kind.
    sample.server.set("/gone.html", SampleSite::html({}));
    sample.server.set("/good.html", SampleSite::html({"<p id=here><p id=nowhere>"}));
    sample.server.set("/outside.html", SampleSite::html({SampleSite::links({"mailto:nobody"})}));
    sample.server.forgetRequests();
    audit.scan(TScanMode::Bad);
    EXPECT_EQ(requestsFor(sample.server, "/images.html"), 0);
    // Nothing but the old version of /outside.html linked to these, so they leave the results
    // together with their errors.
    for (const char *unlinked : {"ext:/gone.html", "ext:/silent", "mailto:me@a.test"})
        expected.remove(unlinked);
    expected["/gone.html"] = qpSitePage;
    expected["/small.html"] = qpSitePage | qpSmall;
    expected["/good.html#nowhere"] = qpInternal | qpAnchor;
    expectVerdicts(sample, audit, expected);

    // The second half scans chosen pages. What they no longer link to disappears, what they still
    // link to stays, and the marks are gone when the scan has ended.
    sample.server.set("/broken.html", SampleSite::html({SampleSite::links({"members.html"})}));
    sample.server.set("/images.html", SampleSite::html({"<img src=a.png width=1 height=1>"}));
    sample.server.set("/away", SampleSite::html({}));
    for (const QString path : {"/broken.html", "/images.html", "/away"})
        audit->MarkForRescan(audit.page(path).ID);
    audit.scan(TScanMode::Selected);
    EXPECT_TRUE(audit->NoPagesMarked());
    for (const QString path : {"/error.html", "/secret/", "/gone.png"}) // nothing links there any more
        expected.remove(path);
    expected["/broken.html"] = expected["/members.html"] = expected["/away"] = qpSitePage;
    expected["/images.html"] = qpSitePage | qpHoldsBadImage | qpHoldsNoAlt;
    expectVerdicts(sample, audit, expected);
    audit.open();
    expectVerdicts(sample, audit, expected);
    // The links of a page scanned again are replaced as a whole. Were the old ones kept, the
    // pictures that have been taken out would still be counted here.
    EXPECT_EQ(audit->Storage().GetOutLinks(audit.page("/images.html").ID).size(), 1);
}

// Most dead links lead to the missing page by way of "https:" or "www".
TEST(Scan, ADeadLinkBehindARedirectIsMendedInThePageThatHoldsIt)
{
    WebServer server;
    // Builds pages by hand, so that they hold the given text and nothing that the sample site's
    // own builder may add.
    const auto page = [](const QByteArray &body) { return WebAnswer{.lines = {"Content-Type: text/html"}, .body = body}; };
    server.set("/", page("<a href=/a>a</a>"));
    server.set("/a", page("<a href=/old>old</a>"));
    server.set("/old", {.status = 301, .lines = {"Location: /older"}});
    server.set("/older", {.status = 302, .lines = {"Location: /gone"}});
    Audit audit(server.url());
    audit.scan();
    EXPECT_EQ(audit->Counts().brokenLinks, 1);
    // The way back runs through both redirects to the page that has the link, nearest first. The
    // user can change that page, so the problem is listed there under the final address and not
    // under /old.
    EXPECT_THAT(audit->Storage().GetSources(audit.page("/gone").ID),
                ElementsAre(audit.page("/older").ID, audit.page("/old").ID, audit.page("/a").ID));
    EXPECT_THAT(problemsOf(audit, "/a"), testing::Contains("/gone Broken internal link"));

    // With the link gone, the scan of bad links has to fetch /a, though the dead address is three
    // steps behind it. The whole chain then falls away, and of the five objects / and /a are left.
    server.set("/a", page("no link"));
    audit.scan(TScanMode::Bad);
    EXPECT_EQ(audit->Counts().brokenLinks, 0);
    EXPECT_EQ(audit->Counts().redirects, 0);
    EXPECT_EQ(audit->Counts().objects, 2);
}

TEST(Scan, SelectedPagesDoNotLiftTheLimitForOthers)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.change([](TAuditOptions &o) {
        o.ScanLimit = Inspectcfg::slDepth;
        o.ScanDeep = 2;
    });
    audit.scan();
    // Beyond the limit a page is not even entered in the storage, for which -1 stands here. The
    // last page within reach is entered, with the limit as the reason why it was not checked.
    ASSERT_EQ(audit.page("/deep/3.html").ID, -1);
    EXPECT_EQ(audit.page("/deep/2.html").CondPhrase, "Not checked - Reached 2 clicks away from initial URL");
    EXPECT_TRUE(audit->Notice().contains("left out a part of the site")) << "else a client takes it for free of errors";
    // Choosing a page by hand lifts the limit for that page. Pages further on must not slip in
    // through its links, so /deep/4.html is still unknown afterwards.
    audit->MarkForRescan(audit.page("/deep/2.html").ID);
    audit.scan(TScanMode::Selected);
    EXPECT_TRUE(IsChecked(audit.page("/deep/2.html")));
    EXPECT_EQ(audit.page("/deep/4.html").ID, -1);
    audit.change([](TAuditOptions &o) { o.ScanLimit = Inspectcfg::slEntireSite; });
    // The limit is gone from the options, but scans of bad or chosen pages do not visit what was
    // left out, so the notice has to stay. The new scan, last in the list, is the one that ends
    // it.
    for (const TScanMode mode : {TScanMode::Bad, TScanMode::Selected, TScanMode::New}) {
        audit->MarkForRescan(audit.page("/good.html").ID);
        audit.scan(mode);
        EXPECT_EQ(audit->Notice().contains("left out a part of the site"), mode != TScanMode::New) << int(mode);
    }
}

TEST(Scan, ChangedRulesJudgeTheStoredPagesAnew)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.scan();
    audit->Datas().StoreReportBuildInfo(audit->ScanInfo());
    // The timeout has no bearing on verdicts or reports, so nothing is counted anew and the report
    // stays good. The help option in the next step changes what a report holds and makes it
    // outdated.
    audit.change([](TAuditOptions &o) { o.Timeout = 30; });
    EXPECT_EQ(audit.recounts, 0);
    EXPECT_TRUE(audit->Datas().HasReport(audit->ScanInfo().Date));
    audit.change([](TAuditOptions &o) { o.repIncludeHelp = false; });
    EXPECT_FALSE(audit->Datas().HasReport(audit->ScanInfo().Date)) << "they have the help topics in them";
    audit->Datas().StoreReportBuildInfo(audit->ScanInfo());

    sample.server.forgetRequests();
    // Five rules change in one go after the log was emptied, and the new verdicts have to come
    // from the stored pages without a request. From the change of the help option on there are two
    // recounts in all, so this bundle does not cause one for each rule.
    audit.change([](TAuditOptions &o) {
        o.WebPagesExt += ".aspx";
        o.DeepPage = 4;
        o.ScanCheckKW = false;
        o.SlowPageSize = 4000;
        o.Domains = QStringList{"localhost/fine*"};
    });
    auto expected = SampleSite::verdicts();
    // The lines follow the new rules: the page in depth 5 is now too deep, the keyword checks are
    // off, the limit for slow pages is higher, and the address that falls under the site's own
    // domains is judged as a page of the site, title included.
    expected["/deep/5.html"] |= qpDeep;
    expected["/about"] &= ~qpNoKeywords; // and it is a web page still
    expected["/long.html"] &= ~qpLongKeywords;
    expected["/slow.html"] &= ~qpSlow;
    expected["ext:/fine.html"] = qpSitePage | qpNoTitle;
    expected["ext:/fine.html#nowhere"] |= qpInternal;
    expectVerdicts(sample, audit, expected);
    EXPECT_EQ(audit.recounts, 2);
    EXPECT_FALSE(audit->Datas().HasReport(audit->ScanInfo().Date));
    audit.open();
    expectVerdicts(sample, audit, expected);

    // The options are written past the open session, so nothing is recounted at this moment.
    // open() has to notice that the stored verdicts were made under other rules and judge the
    // pages anew, again without asking the server.
    audit->Config().SaveSiteAndFtpOptions({.ScanCheckAlt = true, .ScanCheckKW = true}, {}); // as if it were closed meanwhile
    Inspectcfg::Record2Registry({});
    audit.open();
    expectVerdicts(sample, audit);
    EXPECT_THAT(sample.server.requests(), IsEmpty());
}

TEST(Scan, LimitsOfPagesCountFromTheirExactValue)
{
    WebServer server;
    // Gives a page of exactly the wanted size: the bare page is measured first and the rest is
    // filled up. If the bare one had 200 bytes, 5120 would need a padding of 4920.
    const auto sized = [](int bytes) { return SampleSite::html({.padding = bytes - int(SampleSite::html({.padding = 0}).body.size())}); };
    // Pairs on both sides of a limit. Titles go up to 55, counted as seen: spaces at the ends do
    // not count, an accented letter of two bytes is one, a Thai letter with its marks is one, a
    // wide character is two, so 28 of these make 56. In the description the line break and nine
    // spaces shrink to one: 100 + 1 + 59 = 160. Keywords go up to 75, small begins below 5120
    // bytes.
    const struct
    {
        QByteArray path;
        WebAnswer answer;
        quint64 flags;
    } cases[] = {
        {"/title55", SampleSite::html({.title = " " + QByteArray("é").repeated(55) + " "}), 0},
        {"/title56", SampleSite::html({.title = QByteArray(56, 't')}), qpLongTitle},
        {"/thai", SampleSite::html({.title = QByteArray("ที่").repeated(55)}), 0},
        {"/wide", SampleSite::html({.title = QByteArray("茶").repeated(28)}), qpLongTitle},
        {"/lines160", SampleSite::html({.description = QByteArray(100, 'd') + '\n' + QByteArray(9, ' ') + QByteArray(59, 'd')}), 0},
        {"/words75", SampleSite::html({.keywords = QByteArray("word,").repeated(75)}), 0},
        {"/words76", SampleSite::html({.keywords = QByteArray("w,").repeated(76)}), qpLongKeywords},
        {"/5120", sized(5120), 0},
        {"/5119", sized(5119), qpSmall},
        {"/8192", sized(8192), 0},
        {"/8193", sized(8193), qpSlow},
        {"/button", SampleSite::html({"<form><input type=submit></form>"}), 0},
        {"/field", SampleSite::html({"<form><input name=q></form>"}), qpForm},
    };
    QByteArrayList paths;
    for (const auto &c : cases) {
        server.set(c.path, c.answer);
        paths += c.path;
    }
    server.set("/", SampleSite::html({SampleSite::links(paths)}));
    Audit audit(server.url());
    // The limit for slow pages is given in units of 1024 bytes: 8 × 1024 = 8192 is still within it
    // and 8193 is not. With the second option a form needs a field to fill in, so the one with
    // just a button is not flagged.
    audit.change([](TAuditOptions &o) {
        o.SlowPageSize = 8;
        o.frmRealInput = true;
    });
    audit.scan();
    for (const auto &c : cases)
        EXPECT_EQ(audit.page(QString::fromLatin1(c.path)).QP, qpSitePage | c.flags) << c.path.constData();
}

TEST(Scan, BothKindsOfScriptMasksFindAddresses)
{
    WebServer server;
    // Addresses stand in a link that runs a script, in a script file and in a script within the
    // page. Apart from the page about tea they do not exist, and being reported as broken is the
    // proof that they were found.
    server.set("/", SampleSite::html({"<a href=\"javascript:open('/tea.html')\">Tea</a><script src=menu.js></script><script>go('run.dll?x=1', 'https://127.0.0.1:1/sale')</script>"}));
    server.set("/menu.js", {.lines = {"Content-Type: text/javascript"}, .body = "open(\"hidden.html\")"});
    server.set("/tea.html", SampleSite::html({"Tea"}));
    // Both ways of searching have to find the addresses with a known ending. The complete address
    // without one is found by the advanced way alone, so its count has to equal the flag: 0 or 1.
    for (const bool advanced : {false, true}) {
        Audit audit(server.url());
        audit.change([&](TAuditOptions &o) {
            o.AllowScanScript = true;
            o.ScriptAdvanced = advanced;
            o.ScriptSearchAdv[0].prepend("(?g)");
        });
        EXPECT_TRUE(audit.scan().Succeeded()) << "its start page leads on by a script alone";
        EXPECT_TRUE(audit.page("/hidden.html").QP & qpBroken) << advanced;
        EXPECT_TRUE(audit.page("/run.dll?x=1").QP & qpBroken) << advanced;
        const auto isSale = [](const TPage &page) { return page.URL == "https://127.0.0.1:1/sale"; };
        EXPECT_EQ(audit->Storage().GetCount({.condition = isSale}), advanced) << "which has no ending";
    }
}

TEST(Scan, LocalCopyIsReadInPlaceOfTheServer)
{
    // The folder's own name contains %20 as three plain characters. Decoding the whole path, and
    // not just the part that comes from an address, would look for a folder that is not there.
    const QTemporaryDir folder(QDir::tempPath() + "/My%20Site"); // its name isn't encoded, addresses are
    QDir(folder.path()).mkdir("docs");
    // Two links are dead: gone.html here and gone.png in the style sheet, a file without an ending
    // that is known as one by the link to it. The address with %25 has to be decoded once to find
    // the file with a percent sign in its name.
    platform::writeFile(folder.filePath("index.html"), "<link rel=stylesheet href=look><a href=docs/>Docs</a><a href=gone.html>Gone</a><a href='100%25 tea.html'>Tea</a>");
    platform::writeFile(folder.filePath("100% tea.html"), "Tea");
    platform::writeFile(folder.filePath("look"), "p { background: url(gone.png) }");
    platform::writeFile(folder.filePath("docs/index.html"), "<title>Docs</title><a href='../index.html#none'>Up</a>");
    // The start address may or may not name the file. In both cases the copy has to be read as the
    // same site, and the link back to index.html with a missing place gives the one broken anchor.
    for (const QString url : {"http://site.test/", "http://site.test/index.html"}) {
        Audit audit(url);
        audit->Config().SaveLocalScanOptions(true, "");
        EXPECT_EQ(errorOf([&] { audit->StartScan(TScanMode::New); }), "Please select the local copy of your Home page");
        // The spaces around the path are as a user may paste them and have to be cut off.
        audit->Config().SaveLocalScanOptions(true, " " + folder.filePath("index.html") + " ");
        EXPECT_TRUE(audit.scan().Succeeded());
        EXPECT_EQ(audit.page("/docs/").Title, "Docs");
        EXPECT_EQ(audit->Counts().brokenLinks, 2);
        EXPECT_EQ(audit->Counts().brokenAnchors, 1);

        // The form's address is on the server, which is not asked while a copy is read. The form
        // therefore adds no broken link, but it is kept for later.
        ASSERT_TRUE(audit->AddForm(audit.page("/docs/").ID, {"http://site.test/enter", "user=ann"}));
        audit.scan();
        EXPECT_EQ(audit->Counts().brokenLinks, 2) << "nothing there could answer a form";
        EXPECT_EQ(audit->FormsOf(audit.page("/docs/").ID).size(), 1);

        const QString notice = "The local copy of the site was scanned, not the site on its server.";
        EXPECT_EQ(audit->Notice(), notice);
        // Now the server is to be read, but just for one page. The others still come from the
        // copy, so the notice has to remain at the beginning of the text, also after closing and
        // opening.
        audit->Config().SaveLocalScanOptions(false, {});
        audit->MarkForRescan(audit.page("/docs/").ID);
        audit.scan(TScanMode::Selected);
        audit.reopen(true);
        EXPECT_TRUE(audit->Notice().startsWith(notice)) << "of most pages";
    }
}

TEST(Scan, OfALocalCopyDoesNotKnowWhatTheServersCodeAdds)
{
    const QTemporaryDir folder;
    // The code holds an apostrophe and a > within a string, neither of which may end it early. An
    // address that is code as a whole cannot be followed, while item.php?id= still names a file
    // that can be read.
    platform::writeFile(folder.filePath("index.php"),
                        "<?php $title = \"It's > tea\"; include 'menu.php' ?><base href='<?= BASE ?>'><title><?= $title ?> | Tea</title>"
                        "<a href='tea.php#prices'>Tea</a><?php foreach ($all as $one): ?><a href='<?= $one->url ?>'>x</a>"
                        "<a href='item.php?id=<?= $one->id ?>'>x</a><?php endforeach ?><a href=gone.php>Gone</a>");
    platform::writeFile(folder.filePath("tea.php"), "<?php include 'menu.php' ?><a href='static.html'>x</a>");
    platform::writeFile(folder.filePath("static.html"), "<p>Tea<script type=text/template>{{ price }}</script><!-- #content -->");
    platform::writeFile(folder.filePath("item.php"), "<title>Item</title>");
    Audit audit("http://site.test/");
    audit.change([](TAuditOptions &o) { o.CheckOrphaned = osLocal; });
    audit->Config().SaveLocalScanOptions(true, folder.filePath("index.php"));
    // The search must not be started here, as a page named in the included menu cannot be seen.
    // Being called at all is the failure.
    audit->SearchOrphans = [](auto &...) { ADD_FAILURE() << "the menu's pages would be orphaned"; };
    audit.scan();
    const TAuditCounts counts = audit->Counts();
    EXPECT_EQ(audit.page("/").Title.trimmed(), "| Tea");
    // Five pages: the start page, tea.php, static.html, item.php and the missing gone.php, which
    // is the one broken link. The place #prices may come from the included file, so no anchor is
    // broken. A missing title is held against static.html alone, and the two files without code
    // are the small ones.
    EXPECT_EQ(std::tuple(counts.pages, counts.brokenLinks, counts.brokenAnchors, counts.missingTitles, counts.small), std::tuple(5, 1, 0, 1, 2));
    EXPECT_TRUE(audit->Notice().contains("the server's code adds something, such as a title or menu: 2.")) << qPrintable(audit->Notice());
}

TEST(Scan, FollowsTheSiteToItsNameWithWww)
{
    WebServer server;
    const QString port = QString::number(server.port()), www = "http://www.localhost:" + port;
    // One server plays both names and decides by the Host header. Without www the start page leads
    // to the one with it, where the pages are.
    server.serve("/", [&](const WebRequest &request) {
        return request.value("Host").startsWith("www.") ? SampleSite::html({SampleSite::links({"good.html", "more.html", "gone.html"})})
                                                        : SampleSite::redirect(301, www.toLatin1() + "/");
    });
    for (const char *page : {"/good.html", "/more.html"})
        server.set(page, SampleSite::html({}));
    Audit audit("http://localhost:" + port);
    // The redirect is counted or not as the option says. In both rounds the links under the new
    // name have to be treated as the site's own: one broken internal link and no external one.
    for (const bool reportsRedirects : {true, false}) {
        audit.change([&](TAuditOptions &o) { o.ScanRedir = reportsRedirects; });
        audit.scan();
        EXPECT_EQ(audit->Counts().brokenInternal, 1);
        EXPECT_EQ(audit->Counts().redirects, reportsRedirects);
        EXPECT_EQ(audit->Counts().externalChecked, 0);
        // Addresses are shortened against the name to which the site led. The name without www is
        // then a different address and is shown in full.
        EXPECT_EQ(audit->URLPresentation(www + "/a%20b"), "/a b");
        EXPECT_EQ(audit->URLPresentation("http://localhost:" + port + "/"), "http://localhost:" + port + "/") << "it is another address";
        audit.open();
    }
    EXPECT_EQ(Audit("http://a.test/café/")->URLPresentation("http://a.test/caf%c3%a9/menu"), "/menu") << "as WordPress spells it";
}

TEST(Scan, SaysWhenTheSiteHasMoved)
{
    WebServer server;
    // The same server under another host name. As the redirect ends at a certain page there, the
    // scan does not follow it as the site's new name but stops, with one message that holds the
    // new address.
    server.set("/", SampleSite::redirect(301, "http://localhost:" + QByteArray::number(server.port()) + "/new.html"));
    server.set("/new.html", SampleSite::html({}));
    for (const bool reportsRedirects : {true, false}) {
        Audit audit(server.url());
        audit.change([&](TAuditOptions &o) { o.ScanRedir = reportsRedirects; });
        EXPECT_TRUE(audit.scan().unreachable);
        EXPECT_THAT(audit.messages(), ElementsAre(testing::ResultOf([](const QString &text) { return text.contains("/new.html"); }, true)));
    }
}

TEST(Scan, SaysThatBrowsersWarnOfTheSite)
{
    TlsServer server;
    Audit audit("https://127.0.0.1:" + QString::number(server.serve({"-www"}))); // which its certificate doesn't name
    audit.scan();
    EXPECT_EQ(audit->Counts().pages, 1);
    EXPECT_THAT(audit.messages(), ElementsAre(testing::ResultOf([](const QString &text) { return text.contains("certificate"); }, true)));
    EXPECT_TRUE(audit->Notice().contains("certificate")) << "a scheduled report goes to the client";

    // The last list names the field whose value is secret. In the storage the value is replaced by
    // asterisks, so the result has to be looked up under the masked address.
    audit->AddForm(audit.page("/").ID, {audit->InitialURL + "ask?password=s3cret", {}, {}, {"password"}});
    audit.scan(TScanMode::Selected);
    EXPECT_EQ(audit.page("/ask?password=********").RespCode, 1002) << "whoever sits in the line gets no password";
}

TEST(Scan, ARedirectThatACookieEndsIsNotBroken)
{
    WebServer server;
    server.set("/", SampleSite::html({SampleSite::links({"members"})}));
    // Without a cookie this leads to /welcome, which leads back and sets one. A scan that gives up
    // at the first repeated address would call it an endless redirect; asking again with the
    // cookie gets the page.
    server.serve("/members", [](const WebRequest &request) {
        return request.value("Cookie").isEmpty() ? SampleSite::redirect(302, "/welcome") : SampleSite::html({});
    });
    server.set("/welcome", {.status = 302, .lines = {"Location: /members", "Set-Cookie: seen=1"}});
    Audit audit(server.url());
    audit.scan();
    EXPECT_EQ(audit->Counts().brokenLinks, 0);
}

TEST(Scan, AStrangersRedirectDeletesNothing)
{
    WebServer server, stranger;
    server.set("/", SampleSite::html({SampleSite::links({"partner"})}));
    server.set("/partner", SampleSite::redirect(302, stranger.url().toUtf8()));
    // The first time the stranger sends the scan back to /partner, which looks like a loop and
    // makes the scan ask there again. By then the count is 2 and the answer points to an address
    // that deletes something. The scan must not take that step on its own site at a stranger's
    // word.
    stranger.serve("/", [&](const WebRequest &) { // looks endless at first
        return SampleSite::redirect(302, server.url(requestsFor(server, "/partner") == 1 ? "/partner" : "/users?action=delete").toUtf8());
    });
    Audit audit(server.url());
    audit.scan();
    EXPECT_EQ(requestsFor(server, "/partner"), 2);
    EXPECT_FALSE(requestsFor(server, "/users?action=delete"));
}

TEST(Scan, TheTextOfARedirectIsNotJudgedAsAPage)
{
    WebServer server;
    server.set("/", SampleSite::html({SampleSite::links({"moved"})}));
    // The body of the redirect is a web page without a title. None of the flags for missing things
    // may be set, as a visitor does not get to see this text.
    server.set("/moved", {.status = 301, .lines = {"Location: /", "Content-Type: text/html"}, .body = "<h1>Moved</h1>"});
    Audit audit(server.url());
    audit.scan();
    EXPECT_EQ(audit.page("/moved").QP, qpSitePage | qpRedirect);
}

TEST(Scan, PagesWeighAlsoWhatStandsBehindRedirectsInStylesAndDrawings)
{
    WebServer server;
    // Four ways in which a page can load something: a picture behind two redirects, a background
    // within a style attribute, a drawing used by its part #cart, and a picture that leads to
    // itself. The last one must neither hang the sum nor add to it.
    const WebAnswer page = SampleSite::html({"<img src=moved.png><p style='background: url(ground.png)'><svg><use href='icons.svg#cart'/></svg><img src=loop>"});
    server.set("/", page);
    server.set("/moved.png", SampleSite::redirect(301, "/again.png"));
    server.set("/again.png", SampleSite::redirect(302, "/huge.png"));
    server.set("/huge.png", SampleSite::file("image/png", 3 << 20));
    server.set("/ground.png", SampleSite::file("image/png", 500));
    server.set("/icons.svg", SampleSite::file("image/svg+xml", 70));
    server.set("/loop", SampleSite::redirect(302, "/loop"));
    Audit audit(server.url());
    audit.scan();
    const TPage start = audit.page("/");
    // The page's own bytes, 3 × 1048576 = 3145728 for the picture at the end of the redirects, 500
    // for the background and 70 for the drawing.
    EXPECT_EQ(start.DownLoadSize, page.body.size() + (3 << 20) + 500 + 70);
    EXPECT_TRUE(start.QP & qpSlow);
    EXPECT_TRUE(audit->Storage().GetComponents(start.ID).contains(audit.page("/huge.png").ID));
    EXPECT_EQ(audit.page("/moved.png").DownLoadSize, 0) << "a redirect itself loads nothing more";
}

TEST(Scan, LinksToLocalFilesAreBrokenWhateverTheDiskHolds)
{
    const QTemporaryDir folder;
    platform::writeFile(folder.filePath("private.html"), "<title>Private</title>");
    const QByteArray there = folder.filePath("private.html").toUtf8(), absent = folder.filePath("absent.html").toUtf8();
    WebServer server;
    // One file exists and one does not, the third address names a host, and the fourth is reached
    // by a redirect. The query at the end of that redirect makes it an address of its own, so 4
    // are counted and not 3.
    server.set("/", SampleSite::html({SampleSite::links({"file://" + there, "file://" + absent, "file://127.0.0.1" + there, "away"})}));
    server.set("/away", SampleSite::redirect(302, "file://" + there + "?redirected"));
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    EXPECT_EQ(audit->Counts().brokenLinks, 4);
    for (const TPage &page : audit->Storage().Pages(audit->Storage().GetBrokenPages())) {
        EXPECT_EQ(page.CondPhrase, "Local error: Visitors cannot open a link to a local file") << qPrintable(page.URL);
        // The file that exists does have a title. An empty one here shows that the scan has not
        // read it.
        EXPECT_EQ(page.Title, "");
    }
}

TEST(Scan, LinksWithoutAValidPortAreBrokenAndEndNoScan)
{
    WebServer server;
    // What follows the colon is read as a port and is none. The two telephone numbers differ there
    // alone and still have to count as two links. The fourth link arrives by a redirect at port
    // 99999, above the highest possible 65535.
    const QByteArrayList links{"http://tel:+49301234567", "http://tel:+49307654321", "http://javascript:void(0)", "away"}; // as some editors complete them
    server.set("/", SampleSite::html({SampleSite::links(links)}));
    server.set("/away", SampleSite::redirect(302, "http://a.test:99999/"));
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    EXPECT_EQ(audit->Counts().brokenLinks, links.size());
    for (const TPage &page : audit->Storage().Pages(audit->Storage().GetBrokenPages()))
        EXPECT_EQ(page.CondPhrase, "Local error: Visitors cannot open this address, since its port is not valid") << qPrintable(page.URL);
}

TEST(Scan, NoRedirectTakesALogInToAnotherSite)
{
    WebServer server, shop;
    shop.serve("/orders", [](const WebRequest &) { return WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}}; });
    const QString orders = QString("http://localhost:%1/orders").arg(shop.port());
    // The first three sections between slashes are the scheme, an empty one and the host with its
    // port, so /orders is cut off. The login thus fits the shop and its realm exactly, and would
    // be sent if the scan let a redirect ask for it.
    const platform::SavedLogin login{.server = orders.section(u'/', 0, 2), .realm = "Staff", .user = "ann", .password = "tea"};
    platform::saveLogin(login);
    server.set("/", SampleSite::html({SampleSite::links({"a"})}));
    server.set("/b", SampleSite::redirect(302, "/a"));
    // The first request leads to /b, which leads back here, and later ones lead to the shop. The
    // shop is reached in the second attempt at a supposed loop, a different way than the plain
    // first redirect.
    server.serve("/a", [&, isKnown = std::make_shared<std::atomic<bool>>()](const WebRequest &) { // leads on once it counts as a loop
        return SampleSite::redirect(302, isKnown->exchange(true) ? orders.toUtf8() : "/b");
    });
    Audit audit(server.url());
    audit.scan();
    // Taken back before the expectations, since a saved login would outlast this test.
    platform::removeLogin(login);
    // Without this line the loop below would also pass if the shop had not been asked at all.
    EXPECT_GT(requestsFor(shop, "/orders"), 0);
    for (const WebRequest &request : shop.requests())
        EXPECT_EQ(request.value("Authorization"), "");
}

TEST(Scan, RefusesWhatCannotBeScanned)
{
    TFormBehavior behavior(1);
    for (const QString url : {"", "ftp://a.test/", "http://", "http://a.test:port/"})
        EXPECT_TRUE(errorOf([&] { TSite(behavior, {1, url}); }).startsWith("Incorrect initial URL")) << qPrintable(url);
    // An address that is turned down must not leave a report folder behind.
    EXPECT_FALSE(QFile::exists(ReportRootOf(1)));

    Audit audit("http://a.test/");
    // The database is pointed at a place where it cannot be opened, and the error has to name that
    // file. The default is restored at once, as the next step is to fail over its unclosed mask
    // and not over the storage.
    core::Storage()->Configure("/gone.qdb");
    EXPECT_TRUE(errorOf([&] { audit->StartScan(TScanMode::New); }).contains("/gone.qdb")) << "the reason, such as a full disk";
    core::Storage()->Configure({});
    audit.change([](TAuditOptions &o) { o.Include = QStringList{"[a"}; });
    EXPECT_NE(errorOf([&] { audit->StartScan(TScanMode::New); }), "");
    // A start that failed must not leave the audit looking busy, or no further scan could be
    // started.
    EXPECT_EQ(audit->Activity(), TActivity::Idle);
}

TEST(Scan, ErrorAtItsEndIsNoSuccess)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.change([](TAuditOptions &o) { o.CheckOrphaned = osLocal; });
    // The exception arises after the pages have been scanned, in the search at the end. It has to
    // be caught and told as a message, and the scan counts as failed though its pages are there.
    audit->SearchOrphans = [](auto &...) { throw std::bad_alloc(); };
    EXPECT_TRUE(audit.scan().failed);
    EXPECT_TRUE(audit->Modified()) << "it doesn't replace the saved scan by itself";
    EXPECT_TRUE(audit.messages().value(0).startsWith("Unexpected error"));
}

TEST(Scan, TellsTheReasonOfAnInternalError)
{
    SampleSite sample;
    Audit audit(sample.url());
    // A line break in a header cannot be sent. The option is set past the usual dialogs, to see
    // that the text of an error inside the scan gets through to the user.
    audit->Scanner().GetOptions()->SetValue("http_Accept", "two\nlines");
    EXPECT_TRUE(audit.scan().failed);
    EXPECT_TRUE(audit.messages().value(0).contains("A line of the request has a line break")) << qPrintable(audit.messages().join(u'|'));
}

// Not a test by itself: the prefix keeps it out of normal runs, and LastSavedOneSurvivesAKill
// starts it in a process of its own. The argument is the address, a space and the number of the
// project, so the address must not contain a space.
TEST(Child, DISABLED_ScansUntilKilled)
{
    Audit audit(childArgument().section(u' ', 0, 0), childArgument().section(u' ', 1).toInt());
    audit.scan();
}

TEST(Scan, LastSavedOneSurvivesAKill)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.scan();
    const TScanInfo saved = audit->ScanInfo();
    sample.silent = true;
    // Emptied so that the wait below sees a request of the child and not one of the finished scan.
    // The servers live in this process, so they keep answering and counting when the child is
    // killed.
    sample.external.forgetRequests();
    const auto child = startChild("ScansUntilKilled", sample.url() + u' ' + QString::number(audit->SiteID));
    ASSERT_TRUE(QTest::qWaitFor([&] { return requestsFor(sample.external, "/silent"); }, 60'000));
    child->kill();
    child->waitForFinished();
    // The child worked on the same project and was killed without a chance to clean up. What it
    // had gathered must not have touched the saved scan.
    audit.open();
    expectVerdicts(sample, audit);
    EXPECT_EQ(audit->ScanInfo(), saved);
}

TEST(Forms, HideWhatIsNowKnownForASecretWhenFilledInAgain)
{
    TForms forms;
    const TFormSubmission login{"http://a.test/enter", "user=ann&hash=12", {}, {"hash"}};
    // The same submission first without a secret field, so its value is stored readable, and then
    // with one. The second is not a duplicate, as it brings the news that the field is secret; it
    // replaces the first, and the value is masked.
    forms.Add({}, {login.URL, login.Post}, true);
    ASSERT_TRUE(forms.Add({}, login, true));
    EXPECT_FALSE(forms.Add({}, login, true)) << "a duplicate";
    ASSERT_EQ(forms.All().size(), 1);
    EXPECT_EQ(forms.All()[0].Post, "user=ann&hash=********");
}

TEST(Forms, OpenPagesToTheScanWithoutLeavingPasswords)
{
    SampleSite sample;
    sample.server.set("/ask", SampleSite::redirect(301, "/ask/?password=s3cret"));
    sample.server.set("/ask/", SampleSite::html({SampleSite::links({"#top"})}));
    // Two projects with the same address, to show at the end that a form deleted or dropped in one
    // is not lost in the other.
    Audit audit(sample.url()), other(sample.url());
    const TFormSubmission login{sample.url("/enter"), "user=ann&password=s3cret", {}, {"password"}};
    // In each project the form is first given with a wrong password and then with the right one.
    // The second has to be accepted, though both look alike once masked, and it takes the place of
    // the first, so one form is left.
    for (Audit *each : {&other, &audit}) {
        each->scan();
        const int page = each->page("/login.html").ID;
        EXPECT_TRUE((*each)->HasNewForms());
        (*each)->AddForm(page, {login.URL, "user=ann&password=wrong", {}, {"password"}});
        EXPECT_TRUE((*each)->AddForm(page, login));
        EXPECT_FALSE((*each)->AddForm(page, login)) << "a duplicate";
        EXPECT_FALSE((*each)->HasNewForms());
        ASSERT_EQ((*each)->FormsOf(page).size(), 1);
        EXPECT_EQ((*each)->FormsOf(page)[0].Post, "user=ann&password=********");
        (*each)->AddForm(each->page("/").ID, {sample.url("/ask?password=s3cret"), {}, {}, {"password"}});
        // The forms just added are to be sent by a scan of the selected pages, without a full
        // scan, and the page for members has to be open after it.
        each->scan(TScanMode::Selected);
        EXPECT_TRUE(IsChecked(each->page("/members.html")));
    }
    EXPECT_EQ(audit.page("/user/logout").CondPhrase, "Not checked - This link logs out, deletes or sends something");
    EXPECT_FALSE(requestsFor(sample.server, "/user/logout"));

    audit.reopen(true);
    audit.scan();
    EXPECT_TRUE(IsChecked(audit.page("/members.html"))) << "the saved form is used";
    // The files themselves are searched. The name of the user has to be in them, which shows that
    // the form was written there, and the password must not be found in its plain form.
    for (const QString file : {"DB/radovoz.qdb", "DB/Scanner_radovoz.qdb"}) {
        const QByteArray bytes = platform::readFile(platform::programFile(file));
        EXPECT_TRUE(bytes.contains("user=ann") && !bytes.contains("s3cret")) << qPrintable(file);
    }

    // A form that is not kept still serves in the scans of this session. After closing and opening
    // it is gone together with the page it led to, and the site's form counts as new again.
    audit->SetFormKept(audit->FormsOf(audit.page("/login.html").ID)[0].ID, false);
    audit.scan();
    EXPECT_NE(audit.page("/enter").ID, -1) << "it serves until the site is closed";
    audit.reopen(true);
    EXPECT_EQ(audit.page("/enter").ID, -1);
    EXPECT_TRUE(audit->HasNewForms());
    other.open();
    ASSERT_NE(other.page("/enter").ID, -1) << "another project of the same address keeps its own";
    other->DeleteForm(other->FormsOf(other.page("/login.html").ID)[0].ID);
    EXPECT_EQ(other.page("/enter").ID, -1);
}

TEST(Forms, OpenThePageThatWantedTheLogin)
{
    // The log-in form carries a hidden token, and a second form has a field of the same name with
    // another value. The token has to be taken from the form that is being sent, not from the
    // first or last field of that name.
    const QByteArray login = "<form method=post action=/enter><input type=hidden name='the key' value=TOKEN><input name=user>"
                             "<input type=password name=password></form><form action=/news><input type=hidden name='the key' value=12345678></form>";
    const QByteArray change = "<form method=post action=/change><input type=password name=new_password></form>";
    // In one round the wanted page itself shows the log-in, in the other it leads to a page for
    // it. The answer to a refused log-in and the length of the token differ with it.
    for (const bool isInPage : {false, true}) { // as of many shops
        WebServer server;
        // Visitors are numbered from 10000001 on, so a number has the eight digits that numberIn()
        // reads. The other variable holds the number of the visitor who is logged in, with 0 for
        // nobody.
        std::atomic<int> visitors = 10'000'000, member = 0;
        std::atomic<bool> isSlow = false, isChanged = false;
        // Reads the eight characters after the name. In an empty text, such as a missing cookie,
        // there is nothing to read and the result is 0, which the callers take for an unknown
        // visitor.
        const auto numberIn = [](const QByteArray &text, const QByteArray &name) { return text.mid(text.indexOf(name) + name.size(), 8).toInt(); };
        const auto visitorOf = [=](const WebRequest &request) { return numberIn(request.value("Cookie"), "visitor="); };
        // Greets an unknown visitor with a new number as a cookie and writes the same number into
        // the token. In one of the two rounds a tail follows that depends on it: 10000001 gives 40
        // + 1 = 41 letters, so the token differs in length from visitor to visitor.
        const auto page = [&, visitorOf](const WebRequest &request, const QByteArray &body) { // a token serves only who got it
            const int known = visitorOf(request);
            const QByteArray visitor = QByteArray::number(known ? known : ++visitors);
            const QByteArray rest(isInPage ? 40 + visitor.toInt() % 10 : 0, 'x');
            WebAnswer answer = SampleSite::html({QByteArray(body).replace("TOKEN", visitor + rest)});
            answer.lines += "Set-Cookie: visitor=" + visitor;
            return answer;
        };
        const auto serve = [&](const QByteArray &path, const QByteArrayList &links) {
            server.serve(path, [=, &member](const WebRequest &request) {
                // The first condition is needed because an unknown visitor is 0 as well, and would
                // pass for a member while nobody is logged in.
                const bool isMember = member && visitorOf(request) == member;
                return isMember || path == "/" ? page(request, SampleSite::links(links) + (isMember ? change : ""))
                    : isInPage || path == "/login" ? page(request, login) : SampleSite::redirect(302, "/login?next=" + path);
            });
        };
        serve("/", {"/account", "/orders", "/slow"});
        serve("/account", {"/profile"});
        serve("/orders", {"/orders/1"});
        serve("/orders/1", {"/gone"});
        serve("/profile", {"/"});
        server.serve("/slow", [&](const WebRequest &) { return WebAnswer{.delay = std::chrono::minutes(isSlow ? 10 : 0)}; });
        serve("/login", {"/"});
        // Accepts a log-in just from a visitor who has a cookie and sends the token made for it;
        // otherwise it answers 419. A token copied from an earlier visit is thus worthless. After
        // the password was changed, it shows the form again in place of letting anybody in.
        server.serve("/enter", [&](const WebRequest &request) {
            if (isChanged) {
                WebAnswer refusal = page(request, login);
                refusal.status = isInPage ? 401 : 200;
                return refusal;
            }
            if (!visitorOf(request) || numberIn(request.body, "the+key=") != visitorOf(request))
                return WebAnswer{.status = 419};
            member = visitorOf(request);
            return SampleSite::redirect(302, "/account");
        });
        Audit audit(server.url());
        audit.scan();
        const QString form = isInPage ? "/account" : "/login?next=/account";
        // A form whose answer leads to the page with the log-in. Sending the log-in later must not
        // send this one along a second time.
        server.set("/send", SampleSite::redirect(302, form.toLatin1()));
        audit->AddForm(audit.page("/").ID, {server.url("/send"), "text=hello"});
        audit.scan(TScanMode::Selected);
        // The number 10000000 was not given to anybody, since the counter is raised before its
        // first use. The scan can get in only if it fetches the form again and puts the fresh
        // token in the place of this one.
        const QByteArray token = "the+key=10000000" + QByteArray(isInPage ? 40 : 0, 'x');
        EXPECT_TRUE(audit->AddForm(audit.page(form).ID, {server.url("/enter"), token + "&user=ann&password=s3cret", {}, {"password"}}));
        // For the last mode a new scan is started, held up by the slow page and stopped after the
        // log-in was sent. The log is emptied before that, so the single request for /enter covers
        // both parts: the continued scan goes on as the same visitor.
        for (const TScanMode mode : {TScanMode::Selected, TScanMode::New, TScanMode::Continue}) {
            server.forgetRequests();
            if (mode == TScanMode::Continue) {
                isSlow = true;
                audit->StartScan(TScanMode::New);
                EXPECT_TRUE(QTest::qWaitFor([&] { return requestsFor(server, "/enter") && IsChecked(audit.page("/enter")); }, 60'000));
                audit->Stop();
                audit.wait();
                isSlow = false;
            }
            audit.scan(mode);
            EXPECT_EQ(requestsFor(server, "/enter"), 1);
            EXPECT_FALSE(mode == TScanMode::Selected && requestsFor(server, "/send")) << "nobody gets a message twice";
            EXPECT_TRUE(IsChecked(audit.page("/profile"))) << int(mode);
            EXPECT_TRUE(isInPage || IsChecked(audit.page("/orders/1")));
            EXPECT_THAT(audit->Storage().GetFormPages(), testing::Contains(audit.page(form).ID)) << "where the user finds what he has entered";
        }
        // Forgets who is logged in, as a server does after some time, and scans one page behind
        // the log-in again. The scan has to notice that it is a stranger now and log in anew.
        const auto scanAccount = [&] {
            member = 0; // a night later
            audit->MarkForRescan(audit.page("/account").ID);
            audit.scan(TScanMode::Selected);
        };
        for (const bool isClosed : {false, true}) {
            if (isClosed)
                audit.reopen(true);
            scanAccount();
            // /account was read as a member again. Had the log-in form been stored in its place,
            // the link to the profile would be gone.
            EXPECT_EQ(audit->Storage().GetInLinks(audit.page("/profile").ID).size(), 1);
        }
        // From here on the password is refused. Three scans follow, two of one page and a full
        // one, but the log-in is sent twice in all, so after repeated refusals the scan stops
        // trying.
        isChanged = true;
        server.forgetRequests();
        scanAccount();
        scanAccount();
        audit.scan();
        EXPECT_EQ(requestsFor(server, "/enter"), 2) << "a wrong password again and again locks the user out";
        // Entering the new password replaces the old form though its token differs as well.
        // Otherwise the old one would go on being sent.
        audit->AddForm(audit.page(form).ID, {server.url("/enter"), "the+key=20000000&user=ann&password=new", {}, {"password"}});
        EXPECT_EQ(audit->FormsOf(audit.page(form).ID).size(), 1) << "so does the old one beside it";
    }
}

// A server that knows its members by a cookie, which any request for /enter sets. The given
// address is where the log-in leads to.
struct MembersSite : WebServer // what it shows to who has logged in
{
    explicit MembersSite(const QByteArray &afterLogin)
    {
        set("/enter", {.status = 302, .lines = {"Location: " + afterLogin, "Set-Cookie: member=1"}});
    }
    // Registers both answers for one path and decides by the cookie of the request. The answers
    // are copied into the handler, which outlives the arguments.
    void show(const QByteArray &path, const WebAnswer &strangers, const WebAnswer &members)
    {
        serve(path, [=](const WebRequest &request) { return request.value("Cookie").contains("member") ? members : strangers; });
    }
};

TEST(Forms, MayOpenAnApplicationThatScriptsFill)
{
    MembersSite server("/app");
    server.set("/tea", SampleSite::html({SampleSite::links({"/"})}));
    // The start page changes its nature with the log-in: strangers see a page with a form, members
    // are led to the application. The scan must not take this for an outage or a closed site,
    // although the application has no links that could be followed.
    server.show("/", SampleSite::html({"<form method=post action=/enter><input name=user><input type=password name=password></form>" + SampleSite::links({"/tea"})}),
                SampleSite::redirect(302, "/app"));
    server.show("/app", SampleSite::redirect(302, "/"), SampleSite::html({"<div id=app><img src=/logo.png></div><script src=/app.js></script>"}));
    Audit audit(server.url());
    EXPECT_TRUE(audit.scan().Succeeded());
    audit->AddForm(audit.page("/").ID, {server.url("/enter"), "user=ann&password=s3cret", {}, {"password"}});
    // The last two modes start with the form already known. They have to log in by themselves, and
    // end as complete scans.
    for (const TScanMode mode : {TScanMode::Selected, TScanMode::New, TScanMode::Bad}) {
        EXPECT_TRUE(audit.scan(mode).Succeeded() && !audit->IsPartial()) << int(mode) << ' ' << qPrintable(audit.messages().value(0));
        EXPECT_TRUE(IsChecked(audit.page("/app")));
    }
}

TEST(Forms, OpenASiteThatIsClosedToStrangers)
{
    MembersSite server("/");
    server.set("/forgot", SampleSite::html({"Your address?"}));
    // Strangers are led to the log-in from each page shown to members alone, and members are led
    // away from it. After the log-in the page that held the form is a redirect, and the start page
    // is no longer one.
    server.show("/", SampleSite::redirect(302, "/login?next=/"), SampleSite::html({SampleSite::links({"/tea"})}));
    server.show("/tea", SampleSite::redirect(302, "/login?next=/tea"), SampleSite::html({SampleSite::links({"/"})}));
    server.show("/login?next=/", SampleSite::html({"<form method=post action=/enter><input type=password name=password></form>" + SampleSite::links({"/forgot"})}),
                SampleSite::redirect(302, "/"));
    Audit audit(server.url());
    audit.scan();
    audit->AddForm(audit.page("/login?next=/").ID, {server.url("/enter"), "password=s3cret", {}, {"password"}});
    EXPECT_TRUE(audit.scan(TScanMode::Selected).Succeeded() && !audit->IsPartial()) << "its start page has taken the place of the log-in";
    EXPECT_TRUE(IsChecked(audit.page("/tea")));
}

TEST(Forms, OpenThePagesThatLeadToAnotherLogin)
{
    WebServer server;
    std::atomic<bool> isMember = false;
    const QByteArray box = "<form method=post action=/login><input name=user><input type=password name=password></form>";
    server.set("/", SampleSite::html({box + SampleSite::links({"/orders"})}));
    server.serve("/orders", [&](const WebRequest &) {
        return isMember ? SampleSite::html({SampleSite::links({"/orders/1"})}) : SampleSite::redirect(302, "/login?next=/orders");
    });
    server.serve("/login", [&](const WebRequest &request) {
        // Any POST logs in, for all visitors at once, so no cookie is needed here. The same path
        // shows the form to a plain request.
        isMember = isMember || request.method == "POST";
        return isMember ? SampleSite::redirect(302, "/") : SampleSite::html({box});
    });
    Audit audit(server.url());
    audit.scan();
    // The form on the start page is sent to /login, while /orders had led to /login?next=/orders.
    // The scan has to see that these belong together and read /orders again, or the page behind it
    // would stay unknown.
    audit->AddForm(audit.page("/").ID, {server.url("/login"), "user=ann&password=s3cret", {}, {"password"}});
    audit.scan(TScanMode::Selected);
    EXPECT_NE(audit.page("/orders/1").ID, -1);
}

TEST(Forms, WaitForTheNextScanWithoutMakingTheLastOnePartial)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.scan();
    // AddForm() gives back the page that will hold the answer, or nothing. With -1 in that case
    // the expectations below fail without the test breaking off.
    const int result = audit->AddForm(audit.page("/login.html").ID, {sample.url("/enter"), "user=ann"}).value_or(-1);
    for (const char *when : {"at once", "opened again"}) {
        EXPECT_TRUE(audit->IsMarkedForRescan(result)) << when;
        // The waiting page is marked, but the finished scan still counts as whole, so no offer to
        // continue appears. Deleting the form takes the mark away again.
        EXPECT_FALSE(audit->IsPartial() || audit->CanContinueScan()) << when;
        audit.reopen(true);
    }
    audit->DeleteForm(audit->FormsOf(audit.page("/login.html").ID).value(0).ID);
    EXPECT_TRUE(audit->NoPagesMarked());
}

TEST(Forms, PasswordsAreMaskedWhereverTheyStand)
{
    const QByteArray parts = "--b\r\nContent-Disposition: form-data; name=\"my key\"\r\n\r\n%1\r\n--b--\r\n";
    TForms forms;
    // The name with a space appears as my+key in the address and has to be recognised as the
    // secret field. The other name is the end of the first and must keep its value. The body stays
    // null, which tells a form sent in the address from one with an empty body.
    const auto query = forms.Add({}, {"http://a.test/in?my+key=abc&key=1", {}, {}, {"my key"}}, true);
    EXPECT_EQ(query->AbsURL, "http://a.test/in?my+key=********&key=1");
    EXPECT_TRUE(query->Post.isNull());
    // The value runs over a line break up to the boundary, and all of it has to go: masking one
    // line would leave the rest of the secret.
    const auto multipart = forms.Add({}, {"http://a.test/in", QByteArray(parts).replace("%1", "a\r\nb"), {}, {"my key"}}, true);
    EXPECT_EQ(multipart->Post, QByteArray(parts).replace("%1", "********"));
}

TEST(Orphans, AreNoFilesWhoseLinksTheScanPassesOver)
{
    SampleSite sample;
    Audit audit(sample.url());
    // The mask to include takes a.png and b.png out of the exclusion of pictures again. Links to
    // c.png were not followed, so nothing can be said about that file. a.png is in use, and this
    // leaves /deep/b.png as the one orphan.
    audit.change([](TAuditOptions &o) {
        o.CheckOrphaned = osLocal;
        o.Exclude = QStringList{"*.png"};
        o.Include = QStringList{"*/[ab].png"};
    });
    audit->SearchOrphans = [&](const TAuditOptions &, TOrphanedEnv &search, const auto &) {
        for (const QString path : {"/a.png", "/c.png", "/deep/b.png"})
            search.CheckFile(sample.url(path), 1);
    };
    audit.scan();
    EXPECT_THAT(audit->Orphans().Files, ElementsAre(TOrphan{sample.url("/deep/b.png"), 1}));
}

TEST(Orphans, AreNoFilesThatThePagesUseInOtherWays)
{
    WebServer site;
    // The page names its files in ways other than plain links: a form's action, a script, an
    // address in an event handler, and a picture whose real address stands encoded in a query. One
    // link differs from its file in upper and lower case.
    site.set("/", SampleSite::html({SampleSite::links({"/team/", "/Menu.HTML"}) + "<form action=\"send.php\"><input name=q></form><script src=js/main.js></script>"
                                    "<button onclick=\"location.href='offer.html'\">Offer</button><img src=\"/_next/image?url=%2Fimg%2Fc.jpg&amp;w=64\">"}));
    for (const QByteArray path : {"/team/", "/Menu.HTML"})
        site.set(path, SampleSite::html({}));
    // The script imports another one and names two pictures: one with a size in its name, for
    // which the original /img/a.jpg is in use, and one on another host, whose path ends like that
    // of the file.
    site.set("/js/main.js", {.lines = {"Content-Type: text/javascript"}, .body = "import './parts.js'; show(\"img/a-300x200.jpg\", \"https://cdn.test/shop.test/img/b.jpg 2x\")"});
    Audit audit(site.url());
    audit.change([](TAuditOptions &o) { o.CheckOrphaned = osLocal; });
    audit->SearchOrphans = [&](const TAuditOptions &, TOrphanedEnv &search, const auto &) {
        // The last of these shares its name with the file that the form uses but lies in another
        // folder. It is the one orphan, so a name alone must not be enough to count as used.
        for (const QString path : {"/team.php", "/menu.html", "/send.php", "/offer.html", "/js/parts.js", "/img/a.jpg", "/img/b.jpg", "/img/c.jpg", "/old/send.php"})
            search.CheckFile(site.url(path), 1);
    };
    audit.scan();
    EXPECT_THAT(audit->Orphans().Files, ElementsAre(TOrphan{site.url("/old/send.php"), 1}));
    TAuditOptions options = *audit->Config().Options();
    EXPECT_EQ(DoubtOfOrphans(audit->Storage(), options), "");
    // With a part of the site excluded, files may be used on pages that were not read. The search
    // still has its result, but a doubt about it is told.
    options.Exclude += "*/shop/*";
    EXPECT_NE(DoubtOfOrphans(audit->Storage(), options), "") << "pictures of the shop are perhaps elsewhere";
}

TEST(Orphans, AreSearchedOnlyAfterAScanOfTheWholeSite)
{
    SampleSite sample;
    Audit audit(sample.url());
    audit.change([](TAuditOptions &o) {
        o.CheckOrphaned = osLocal;
        o.ExclMissOrphaned = QStringList{"*/drafts/*"};
    });
    // Stands in for the walk over the files. Of the six, one is the start page by its file name,
    // one differs in how its letter is encoded, one is under the mask of drafts and one is linked;
    // two are left. The size of 5 × 2^30 bytes does not fit into 32 bits and shows that it is kept
    // whole.
    const auto walk = [&](const TAuditOptions &, TOrphanedEnv &search, const auto &) {
        for (const QString path : {"/index.html", "/deep/index.html", "/caf%c3%a9%20menu.html", "/Better.html", "/drafts/a.html", "/deep/6.html"})
            search.CheckFile(sample.url(path), qint64(5) << 30);
    };
    audit->SearchOrphans = walk;
    audit.scan();
    audit.open();
    EXPECT_EQ(audit->Orphans().State, TOrphans::Done);
    EXPECT_THAT(audit->Orphans().Files, ElementsAre(TOrphan{sample.url("/deep/index.html"), qint64(5) << 30}, TOrphan{sample.url("/Better.html"), qint64(5) << 30}));

    // The missing page now exists and links one of the two orphans, so scanning the bad links has
    // to shorten the list as well.
    sample.server.set("/gone.html", SampleSite::html({SampleSite::links({"Better.html"})}));
    audit.scan(TScanMode::Bad);
    EXPECT_THAT(audit->Orphans().Files, ElementsAre(TOrphan{sample.url("/deep/index.html"), qint64(5) << 30})) << "a mended page links the other";

    // An error in the search is kept as the state and note of the search, with the text of the
    // exception.
    audit->SearchOrphans = [](auto &...) { throw Exception("No way in."); };
    audit.scan();
    EXPECT_EQ(audit->Orphans().State, TOrphans::Failed);
    EXPECT_EQ(audit->Orphans().Note, "No way in.");

    // Plays a search that does not end by itself. Stop() is handed over to the thread of the
    // application object, and the loop runs until the search is told of it. If the scan did not
    // pass the stop on, this test would hang.
    audit->SearchOrphans = [&](const TAuditOptions &, TOrphanedEnv &, const std::function<bool()> &stopped) {
        QMetaObject::invokeMethod(qApp, [&] { audit->Stop(); });
        while (!stopped())
            QThread::msleep(1);
    };
    EXPECT_TRUE(audit.scan().stopped);
    EXPECT_EQ(audit->Notice(), "The search for orphaned files was stopped before its end.");
    audit->SearchOrphans = walk;
    // The pages were done when the search was stopped, so continuing has to make up for the search
    // and clear the notice.
    audit.scan(TScanMode::Continue);
    EXPECT_EQ(audit->Orphans().State, TOrphans::Done);
    EXPECT_EQ(audit->Notice(), "");

    // With a depth limit again, pages that use a file may lie beyond it. The search is left out,
    // the note says why, and the list from the scan before must not remain.
    audit.change([](TAuditOptions &o) {
        o.ScanLimit = Inspectcfg::slDepth;
        o.ScanDeep = 3;
    });
    audit.scan();
    EXPECT_EQ(audit->Orphans().State, TOrphans::NotSearched);
    EXPECT_TRUE(audit->Orphans().Note.contains("did not reach the whole site"));
    EXPECT_THAT(audit->Orphans().Files, IsEmpty());
}

