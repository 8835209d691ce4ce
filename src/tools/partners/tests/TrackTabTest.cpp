// The tabs "Track partner links" and "Summary", and the dialogs of the agreements.
#include "Allycore/Database.h"
#include "Allyscout/TrackTab.h"
#include "PartnerPages.h"
#include "XSvxPack/SvxCharts.h"
#include "core/Coreinst.h"
#include "core/Dashboard.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "modal.h"
#include "plugin.h"
#include "print.h"
#include "shoot.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <gmock/gmock.h>

using namespace Allycore;
using namespace Allyscout;
using namespace zqStSkinTree;
using testing::ElementsAre;
using zqStSkinCtrls::ViewSwitch;

// With C linkage the parameter types are not part of the linked name, so this declaration must be
// kept equal to the definition by hand.
extern "C" Ref<core::IPluginExtension> CreateDashboardExtension(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);

namespace {

// Turns the rows on show into text, one line for each row with the chosen cells joined by bars.
// Rows that a filter or a closed group hides are left out.
QStringList linesOf(const TTree &list, std::initializer_list<int> columns)
{
    QStringList lines;
    for (const TNode *row : list.Root()->shown()) {
        QStringList cells;
        for (const int column : columns) {
            const TCell cell = list.Items().cell(*row, column);
            cells += (cell.text.isEmpty() ? cell.value.toString() : cell.text).section(".localhost", 0, 0);
        }
        lines += cells.join(" | ");
    }
    return lines;
}

struct TrackTab : testing::Test, PartnerPages
{
    // The tab stores its filter, grouping and active page as parameters that outlast it. Without
    // this reset the next test would open with the choices made in the last one.
    ~TrackTab() override
    {
        for (const char *key : {"ThirdFilterId", "ThirdGroupByDomain", "ThirdActivePage", "SummaryFilter"})
            SetParameter(key, {});
    }

    // Takes ownership of the tab. The argument is built before reset destroys the previous tab, so
    // for a moment both exist. The data is loaded last, when the project is set and the tab has
    // its size.
    void open(TPartnerTab *made)
    {
        tab.reset(made);
        tab->SetProject(project);
        tab->resize(1280, 680);
        tab->show();
        tab->Reload();
    }
    void waitForReview() const
    {
        // Without this check a review that did not start would look like one that had finished. A
        // failed ASSERT leaves only this function, and the test itself goes on.
        ASSERT_TRUE(tab->IsBusy());
        ASSERT_TRUE(QTest::qWaitFor([this] { return !tab->IsBusy(); }, 60'000));
    }
    TTree &list(const char *name = "lstAgreements") const { return control<TTree>(*tab, name); }
    // The position in the list of texts serves as the index of the row, as both come from the same
    // rows. The host has to be on show: indexOf gives -1 for a missing one, which is no valid
    // index.
    void choose(const QString &host) const { list().SetNodeFocused(list().Root()->shown()[linesOf(list(), {0}).indexOf(host)]); }

    std::unique_ptr<TPartnerTab> tab;
};

TEST_F(TrackTab, TellsWhatIsWrongWithEachLink)
{
    agreeOnAllCases();
    // The good page has one outbound link, so a limit of 0 makes an otherwise kept agreement fail
    // on this term alone.
    agree("crowded", goodPage(), [](TAgreement &terms) { terms.CheckLinksCnt = true, terms.MaxLinks = 0; });
    // A partner without an agreement; the expected rows below do not contain it.
    project.add("idle.test", ssPartner);
    open(NewTrackTab());
    EXPECT_THAT(linesOf(list(), {1, 2}), testing::Each("Unknown | Not reviewed yet."));
    EXPECT_EQ(tab->ReportSource().ReportId, "tree");
    tab->Start();
    waitForReview();
    // The second column gives the verdict and the third its reason. A page that could not be read
    // is Unknown rather than a violation, while a page known to be gone counts as a gross one.
    EXPECT_THAT(linesOf(list(), {0, 1, 2}), ElementsAre(
        "app | Unknown | The partner's page was not read.",
        "busy | Unknown | The site's robots.txt was not read.",
        "crowded | Violation | Outbound links on the page: 1, agreed at most 0.",
        "denied | Gross violation | The page is there for visitors, but not for Googlebot.",
        "forbidden | Unknown | The partner's page was not read.",
        "gone | Gross violation | The partner's page is gone.",
        "guarded | Unknown | Can't be told for Googlebot.",
        "hidden | Violation | The link is missing, or a term is not kept, for Googlebot.",
        "kept | OK | All terms are kept.",
        "moved | Violation | robots.txt shuts spiders out of the page.",
        "mute | Unknown | The partner's page was not read.",
        "nofollow | Violation | The link or its whole page is marked nofollow, sponsored or ugc.",
        "picture | Violation | The link is of the type image instead of text.",
        "removed | Gross violation | The partner's page has no working link to http://shop",
        "secure | OK | All terms are kept.",
        "shut | Violation | robots.txt shuts spiders out of the page.",
        "text | Violation | The link says \"A shop\" instead of \"good TEA\"."));
    EXPECT_TRUE(list().Items().cell(*list().Root()->shown().front(), 2).translate) << "a client reads it, too";

    // For this host the agents disagree, so the details must show which of them finds no link.
    choose("hidden");
    shoot(*tab, "track");
    EXPECT_EQ(linesOf(list("lstCriteria"), {0, 1}).first(), "User agents | Violation");
    EXPECT_THAT(linesOf(list("lstLinks"), {0, 1}),
        ElementsAre("Default browser | http://shop", "Googlebot | No link was found", "Bingbot | http://shop", "Phone | http://shop"));
    auto &chart = control<XSvxPack::TXSvxVisualChart>(*tab, "Chart").Chart();
    ASSERT_EQ(chart.SeriesCount(), 3);
    // The five Unknown results are left out of the total: of 17 agreements 12 have a verdict, 2
    // OK, 7 violations and 3 gross ones. The 7 violations make 58.3 %, shown as 58.
    EXPECT_EQ(chart.Series(1).points.at(0).y, 58) << "7 of 12";
    EXPECT_EQ(tab->ReportSource().ReportId, "TreeAndChart");

    ASSERT_TRUE(tab->HasErrors());
    // Handlers are nested like the dialogs: the inner one must be in place before the button is
    // clicked, since the click does not return while its dialog is open.
    inDialog("Errors while checking agreements", [](QDialog &dialog) {
        shoot(dialog, "track-errors");
        inDialog("Partners", [](QDialog &pages) { pages.reject(); });
        control<QPushButton>(dialog, "btnDetails1").click();
        dialog.reject();
    });
    tab->ShowErrors();
}

TEST_F(TrackTab, ReviewsWhatIsSelectedOrShown)
{
    agree("a", goodPage());
    agree("b", goodPage());
    // A second agreement with the same host gives the group "b" one good and one bad result.
    agree("b", {.status = 404});
    agree("c", goodPage());
    open(NewTrackTab());
    // Grouped by domain, a row stands for all agreements of its host. Reviewing the row "b" covers
    // both of them, and the group shows the worse result, while "a" and "c" stay unreviewed.
    control<ViewSwitch>(*tab, "swGrouping").button(1)->click();
    choose("b");
    control<QPushButton>(*tab, "btnReviewSelected").click();
    waitForReview();
    EXPECT_THAT(linesOf(list(), {0, 1}), ElementsAre("a | Unknown", "b | Gross violation", "c | Unknown"));
    control<QTabWidget>(*tab, "tabDetails").setCurrentIndex(1);
    list().SetNodeFocused(list().GetNodeFocused()->children().back());
    shoot(*tab, "track-domains");

    // The filter is stored, so the tab opened next starts with it and leaves out "b", which has a
    // result by now.
    control<QComboBox>(*tab, "cbFilter").setCurrentText("Unknown");
    open(NewTrackTab());
    EXPECT_THAT(linesOf(list(), {0}), ElementsAre("a", "c"));
    // The record of requests is emptied so that the count below covers this review only. Start
    // reviews what the filter shows, so "b" must not be asked. Afterwards "a" and "c" have results
    // too and the list is empty.
    server.forgetRequests();
    tab->Start();
    waitForReview();
    EXPECT_EQ(std::ranges::count(server.requests(), "/b", &WebRequest::path), 0);
    EXPECT_THAT(linesOf(list(), {0}), ElementsAre());
}

TEST_F(TrackTab, LeadsFromANewPartnerToItsAgreement)
{
    project.add("blog.test", ssPartner);
    open(NewTrackTab());
    tab->resize(1280, 500); // as its window, which takes its size after it is shown
    // The new size reaches the splitter only when the pending events have been handled.
    QCoreApplication::processEvents();
    EXPECT_NEAR(tab->findChild<QSplitter *>()->sizes().last(), 200, 10);
    shoot(*tab, "track-empty");
    // Four dialogs open one from another, and each handler prepares the next before it clicks. The
    // inner ones have to close first, or the outer click would not return.
    inDialog("Agreement manager", [](QDialog &manager) {
        inDialog("New agreement", [](QDialog &editor) {
            inDialog("User agents", [](QDialog &agents) {
                EXPECT_FALSE(control(agents, "btnDelete").isEnabled());
                inDialog("New user agent", [](QDialog &agent) {
                    control<QLineEdit>(agent, "edName").setText("Duck");
                    control<QLineEdit>(agent, "edIdentity").setText("DuckDuckBot/1.1");
                    press(agent, QDialogButtonBox::Ok);
                });
                control<QPushButton>(agents, "btnAdd").click();
                shoot(agents, "user-agents");
                agents.reject();
            });
            control<QPushButton>(editor, "btnAgents").click();
            // The new agent stands at the end of the list; checking it makes it the last one in
            // the stored agreement, where it is looked up below.
            control<TTree>(editor, "lstAgents").Root()->children().back()->setCheck(Qt::Checked);
            control<QCheckBox>(editor, "cbSecondary").click();
            control<QComboBox>(editor, "cbLinkText").setCurrentText("Has the words");
            control<TTree>(editor, "lstEngines").Root()->children().front()->setCheck(Qt::Checked);
            shoot(editor, "agreement");
            // The first address is refused for its scheme. The second is accepted, spaces and all,
            // but the editor stays open because the words for the link text are still missing.
            for (const auto &[name, text] : {std::pair("edPartnerFrom", "ftp://blog.test/"), {"edPartnerFrom", " blog.test/%D1%87%D0%B0%D0%B9?page=2 "}}) {
                control<QLineEdit>(editor, name).setText(text);
                press(editor, QDialogButtonBox::Ok);
                ASSERT_TRUE(editor.isVisible()) << "a wrong address, then no words";
            }
            control<QLineEdit>(editor, "edLinkText").setText("tea");
            press(editor, QDialogButtonBox::Ok);
        });
        control<QPushButton>(manager, "btnAdd").click();
        shoot(manager, "agreement-manager");
        manager.reject();
    });
    tab->Start();
    // The address is stored without its outer spaces and shown decoded, so %D1%87%D0%B0%D0%B9
    // reads as чай.
    EXPECT_THAT(linesOf(list(), {0, 3, 4}), ElementsAre("blog.test | Reciprocal | blog.test/чай?page=2"));
    const TjxPartnerAgreement agreement = stored(GetCheckedAgreements(projectId).at(0));
    EXPECT_EQ(agreement.Terms.LinkKeywords, "tea");
    EXPECT_EQ(agreement.IndexEngines.size(), 1);
    EXPECT_EQ(agreement.CheckData.last().Agent.PrettyName, "Duck");
    // The agent was added to the list of agents, not just to this agreement, so it is deleted by
    // its own id.
    DelUserAgent(agreement.CheckData.last().Agent.Id);

    // The inner handler copies act, so it does not depend on the reference still being valid when
    // the dialog opens.
    const auto inManager = [this](const std::function<void(QDialog &)> &act) {
        inDialog("Agreement manager", [=](QDialog &manager) {
            act(manager);
            manager.reject();
        });
        control<QPushButton>(*tab, "btnAgreements").click();
    };
    // The space key clears the agreement's check mark. It still exists but no longer counts, so
    // the partner is shown without agreements and the status line says 0.
    inManager([](QDialog &manager) { QTest::keyClick(&control(manager, "lstAgreements"), Qt::Key_Space); });
    EXPECT_THAT(linesOf(list(), {1}), ElementsAre("No agreements"));
    EXPECT_TRUE(tab->StatusText().startsWith("Partner domains: 1, Agreements: 0")) << "as the list has them";
    // Deleting the partner has to take its agreements along, including the one that is not
    // checked; hence the load with All at the end.
    inManager([](QDialog &manager) {
        QTest::keyClick(&control(manager, "lstPartners"), Qt::Key_Space);
        answer("Partners", QDialogButtonBox::Yes);
        control<QPushButton>(manager, "btnDelete").click();
    });
    EXPECT_FALSE(PartnerIs(projectId));
    EXPECT_TRUE(TjxPartnerAgreements::Load(projectId, TjxPartnerAgreements::All).Agreements.empty());
}

TEST_F(TrackTab, AClickOnTheResultShowsTheWorstFirst)
{
    agree("kept", goodPage());
    project.add("idle.test", ssPartner);
    // An active partner is listed even without an agreement. That row must rank below the
    // unreviewed one when the list is sorted by result.
    PartnerSetActive(projectId, "idle.test", true);
    open(NewTrackTab());
    list().Sort(1, stDesc);
    EXPECT_THAT(linesOf(list(), {1}), ElementsAre("Unknown", "No agreements"));
}

// After a deletion the focus has to go to the row that takes the deleted one's place. Of rows 0 to
// 3, deleting twice from row 1 removes 1 and then 2. If the focus jumped to the top, row 0 would
// be lost instead.
TEST_F(TrackTab, DeletingAgreementsStaysInItsPlace)
{
    for (int i = 0; i < 4; ++i)
        agree("b", goodPage());
    const auto ids = [this] {
        QList<int> all;
        for (const TjxPartnerAgreement &each : TjxPartnerAgreements::Load(projectId, TjxPartnerAgreements::All).Agreements)
            all += each.Id;
        return all;
    };
    const QList<int> before = ids();
    open(NewTrackTab());
    inDialog("Agreement manager", [](QDialog &manager) {
        auto &agreements = control<TTree>(manager, "lstAgreements");
        agreements.SetNodeFocused(agreements.Root()->shown()[1]);
        for (int i = 0; i < 2; ++i) {
            // The answer to the question is prepared anew in each turn, before the click that
            // raises it.
            answer("Partners", QDialogButtonBox::Yes);
            control<QPushButton>(manager, "btnDelete").click();
        }
        manager.reject();
    });
    control<QPushButton>(*tab, "btnAgreements").click();
    EXPECT_THAT(ids(), ElementsAre(before[0], before[3]));
}

TEST_F(TrackTab, FeedsTheDashboard)
{
    const auto feed = query<core::IDashboardExtension>(CreateDashboardExtension(std::make_shared<TestPlugin>("Partner"), {}));
    const auto newReport = [this] {
        const auto report = core::manager<jxReport::IreportManager>("jxReport")->CreateReport("partners_01");
        // The report is given the GlobalId, whereas the queries on the agreements use the Id; the
        // two must not be mixed up.
        report->GetData()->Params()->SetValue("project::localid", project.GlobalId);
        return report;
    };
    // No agreements and no results are different errors: the first asks for settings, the second
    // for a review.
    EXPECT_THROW(feed->FillReport(newReport()), core::ENotConfigured);
    agree("a", goodPage());
    agree("b", {.status = 404});
    agree("c", {.status = 403});
    EXPECT_THROW(feed->FillReport(newReport()), core::ENoData);
    EXPECT_FALSE(feed->GetDataTime(newReport()).isValid());

    review();
    const auto report = newReport();
    feed->FillReport(report);
    EXPECT_TRUE(feed->GetDataTime(report).isValid());
    report->GetData()->Params()->SetValue(core::AsksForMeasuring, true);
    EXPECT_EQ(feed->GetDataTime(report).date(), QDate::currentDate());
    // One result is moved two days back. When a measurement is asked for, the oldest result
    // decides the date, so a single old one makes the report out of date.
    ExecSql("UPDATE CHECKDATA SET SCAN_DATE = SCAN_DATE - 2 WHERE ID_AGREEMENT = :ID", {{"ID", GetCheckedAgreements(project.Id).first()}});
    EXPECT_LT(feed->GetDataTime(report).date(), QDate::currentDate()) << "a scheduled refresh would take all for reviewed";
    // Asking for the time does not change a report that is already filled. CountsFrom appears only
    // in the one filled afterwards, with the day of the oldest result.
    EXPECT_FALSE(report->GetData()->Params()->GetValue(core::CountsFrom).toDate().isValid());
    const auto later = newReport();
    feed->FillReport(later);
    EXPECT_EQ(later->GetData()->Params()->GetValue(core::CountsFrom).toDate(), QDate::currentDate().addDays(-2));
    ExecSql("UPDATE CHECKDATA SET SCAN_DATE = CURRENT_TIMESTAMP");
    agree("d", goodPage());
    EXPECT_FALSE(feed->GetDataTime(report).isValid()) << "the new one waits for its first review";
    // The report was filled when there were three agreements: "a" is kept, "b" is gone and the 403
    // of "c" tells nothing. One of the two known results makes 50 %, and the unknown one adds the
    // remark to the category.
    EXPECT_EQ(report->GetData()->Table("main")->FirstRow()->GetValue("col_3").toInt(), 50);
    EXPECT_TRUE(report->GetData()->Table("main")->FirstRow()->GetValue("category").toString().endsWith(" (incomplete)")) << "one result is unknown";
}

TEST_F(TrackTab, HasASummaryBesideIt)
{
    agree("a", goodPage());
    project.add("later.test", ssPostponed);
    // A site with the default status is neither partner nor postponed, so the summary leaves it
    // out.
    project.add("new.test");
    review();
    open(NewSummaryTab());
    shoot(*tab, "summary");
    EXPECT_THAT(linesOf(list("lstSummary"), {0, 1, 2, 5}), ElementsAre("a | Partner | 0 | Yes", "later.test | Postponed | 0 | "));
    EXPECT_EQ(control<QLabel>(*tab, "lbDates").text().count("never"), 2);
    // The buttons carry the kinds as their ids, so the choice does not depend on their order on
    // screen.
    control<ViewSwitch>(*tab, "swKind").button(skPostponed)->click();
    EXPECT_THAT(linesOf(list("lstSummary"), {0}), ElementsAre("later.test"));
}

} // namespace
