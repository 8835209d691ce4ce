#include "Sessionxml/Commands.h"
#include "Statistics.h"
#include "core/Extensions.h"
#include "framework/contracts/StatCache.h"
#include "modal.h"
#include "print.h"
#include "zqUtils/uTools.h"
#include "zqVaxoUtils/uStorage.h"
#include <QCheckBox>
#include <QLineEdit>
#include <gmock/gmock.h>

using namespace Statcore;
using testing::HasSubstr;

// Declared by hand, so it must match the definition: with C linkage a difference in the parameters
// would still link.
extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);

namespace {

struct Requests : testing::Test, TrackedSite
{
    Requests()
    {
        view.SelectProject(project);
        open("003");
    }
    // The code must be in the catalogue, as the pointer is dereferenced unchecked. Unless a test
    // changes it, the date is a Wednesday in mid-February 2025.
    void open(const char *code, TPeriod period = Week) { view.Open(*view.Catalogue.ByCode(code), {.Period = period, .Date = {2025, 2, 12}}), view.Load(); }
    // Gives the outcome alone; a stored report reaches the view only through a later Load.
    int request() { return RequestReport(view.Account, view.Asked()).Outcome; }
    // Returns what was logged since the fixture was built, so in a loop the messages of earlier
    // rounds are still included.
    std::string logged() const { return core::LogManager()->Text().mid(logBefore).toStdString(); }
    QString storedPassword(const char *kind) const { return jxReportOnline::TStatisticsStore().LoadPasswords(project->GetId()).value(kind); }
    // Runs next after Ok is pressed, so a nested call puts its handler in place for the dialog
    // that follows, not for this one.
    static void enterPassword(const QString &password, bool remember = true, std::function<void()> next = [] {})
    {
        inDialog("", [=](QDialog &dialog) {
            control<QLineEdit>(dialog, "PasswordEdit").setText(password);
            control<QCheckBox>(dialog, "SavePasswordTBXCheckBox").setChecked(remember);
            press(dialog, QDialogButtonBox::Ok);
            next();
        });
    }

    TStatView view;
    // Set after the base has made the project but before the constructor body runs, so messages
    // from opening the first report count as logged.
    const qsizetype logBefore = core::LogManager()->Text().size();
};

// Asks the service directly and builds the tables from the raw lines, for each period that a
// report allows. The first table must have a column, and a row too if that column links to
// reports.
TEST_F(Requests, FitEveryReportInEachOfItsPeriods)
{
    for (const TOneReport &report : view.Catalogue.Reports) {
        for (const TPeriod period : {Day, Week, Month, Year}) {
            if (!report.Periods[period])
                continue;
            SCOPED_TRACE(qPrintable(report.Code + u' ' + jxReportOnline::PeriodNames[period]));
            const TStatReport asked{report, {.Period = period, .Date = {2024, 2, 12}}};
            const auto lines = Sessionxml::Ask("get_stat", "&report=" + report.Code + "&period=" + jxReportOnline::PeriodNames[period] + "&date_year=2024&date_month=2&date_day=12");
            const TReportTable table = BuildReportTables(CheckAnswer(lines, asked, view.Site()), asked, view.Site()).first();
            if (table.Columns[0].Links == TTableColumn::ReportLinks) {
                // Takes the code out of the link: report=234a&of=tea gives report=234a up to the
                // ampersand, then 234a after the equals sign.
                const TOneReport *details = view.Catalogue.ByCode(table.Rows[0].Cells[0].Link.section(u'&', 0, 0).section(u'=', 1));
                EXPECT_TRUE(details && details->Hidden && table.Columns[0].LinkTip.contains("%s"));
            }
        }
    }
}

TEST_F(Requests, TellAllThatShapesTheReport)
{
    platform::Database projects(core::Storage()->File());
    // The ampersand in this value, like the one in the selector below, would split the request
    // into wrong fields if it were sent unescaped.
    platform::execute(projects, "INSERT INTO STAMPS VALUES (:SITE, 3, :DATA)",
        {{"SITE", project->GetServerId()}, {"DATA", QString::fromLatin1(zqUtils::XorEncode(OnlineService::userKey, "7:a&b"))}});
    view.ReadSite();
    ASSERT_EQ(request(), TReportResult::Stored);
    open("234a", Month);
    view.ChooseTransaction(2);
    view.Config.Batch = 3;
    view.Config.Extra = "report=234a&of=tea%20%26%20cake";
    EXPECT_FALSE(view.Load());
    ASSERT_EQ(request(), TReportResult::Stored);
    const QString site = QString::number(project->GetServerId());
    auto fields = last().fields;
    fields.removeIf([](auto field) { return QStringList{"client", "command", "lang", "language"}.contains(field.key()); });
    EXPECT_EQ(fields, (QMap<QString, QString>{{"id_site", site}, {"date_day", "12"}, {"date_month", "2"}, {"date_year", "2025"}, {"period", "month"},
        {"batch", "3"}, {"report", "234a"}, {"of", "tea & cake"}, {"page_trans", "2"}, {"stamp_ptrans", "7:a&b"}, {"stat_all_site_data_id", "a1"},
        {"stat_current_site_data_id", "s" + site}, {"ref_scheme", "3"}, {"DBVersion", "1"}, {"DBRevision", "2"}}));

    // The 28th lies in the same month as the 12th, so the report just stored is found without a
    // new request.
    view.Config.Date = {2025, 2, 28};
    EXPECT_EQ(view.Load()->Selector, "tea & cake");
    view.ChooseTransaction(1);
    EXPECT_FALSE(view.Load());
    // The week of this report was stored by the first request, and the transaction chosen since
    // must not hide it.
    open("003"); // which has no transactions
    EXPECT_TRUE(view.Load());
}

TEST_F(Requests, EndWithAReason)
{
    // Each case holds the answer's extra lines, a fault of the service, the expected outcome and a
    // text for the log. Markup is logged escaped, and status 12 appears in hexadecimal as 0x0C. An
    // empty log text matches anything, so those cases check the outcome alone.
    const struct { QMap<QString, QString> lines; OnlineTrouble trouble; int outcome; const char *log; } cases[] = {
        {{{"data_empty_reason", "2"}, {"StatWarningMessage", "<b>Over quota"}}, {}, 2, "&lt;b&gt;Over quota"},
        {{{"statistic_html_table_data", ""}}, {}, 0, ""},
        {{{"data_empty_reason", "7"}}, {}, -1, "Error retrieving report: \"Wrong data received. Reason unknown.\" (&amp;id_site="},
        {{{"stat_pm", "3"}}, {}, -1, "Incorrect password type 3"},
        {{{"date_time_spider", ""}}, {}, -1, "Pomvia internal error #1."},
        {{}, {.status = 12, .message = "Busy"}, -1, "Busy (Code=0x0C)"},
        {{}, {.cutAfter = 200}, -1, ""},
        {{}, {.body = QByteArray::fromHex("1f8b08ff00c328")}, -1, ""},
    };
    for (const auto &c : cases) {
        answerWith(c.lines);
        service.next("get_stat", c.trouble);
        EXPECT_EQ(request(), c.outcome) << &c - cases;
        EXPECT_THAT(logged(), HasSubstr(c.log));
        // Holds for the outcomes 2 and 0 as well: neither leaves a report to load.
        EXPECT_FALSE(view.Load());
    }
    service.next("get_stat", {.status = 55, .message = "Maintenance", .sleep = 5});
    const TReportResult locked = RequestReport(view.Account, view.Asked());
    EXPECT_EQ(locked.Outcome, TReportResult::AbortedByServer);
    EXPECT_THAT(locked.Message.toStdString(), HasSubstr("Maintenance"));
}

TEST_F(Requests, LetTheServiceChangeRowsAndNoMore)
{
    // Sends a harmless insert ahead of the statement under test, which makes it visible whether a
    // refusal also undoes what came before it.
    const auto runs = [&](const QString &second) {
        answerWith({{"stat_sqls", OnlineStatistics::packet({"sql:string"}, {{"insert into VARS values ('Told', 'yes')"}, {second}})}});
        return request() == TReportResult::Stored;
    };
    for (const char *refused : {"DROP TABLE PWD", "/* UPDATE */ ALTER TABLE PWD ADD X INT", "EXECUTE BLOCK AS BEGIN END", "COMMIT", "DELETE FROM NOWHERE",
                                "SELECT * FROM VARS FOR UPDATE", "EXECUTE PROCEDURE SETVAR_PROC('a', 'b')", "DELETE FROM VARS; DROP TABLE PWD"}) {
        EXPECT_FALSE(runs(refused)) << refused;
        EXPECT_FALSE(view.Load());
        // The insert alone would have left 'yes' here, so the statements take effect together or
        // not at all.
        EXPECT_EQ(view.Data.GetVar("Told"), "");
    }
    // A leading comment doesn't matter when the statement itself is allowed. The value shows that
    // the update ran after the insert.
    EXPECT_TRUE(runs("/* amended */ UPDATE VARS SET VARVALUE = 'twice' WHERE VARNAME = 'Told'"));
    EXPECT_EQ(view.Data.GetVar("Told"), "twice");
}

TEST_F(Requests, AskForPasswords)
{
    statistics->passwords = {{"guest", "güest"}, {"ecommerce", "shop"}};
    // Three dialogs follow one another: the shop password is accepted but not remembered, a wrong
    // one is refused, and the right one is remembered in its place.
    enterPassword("shop", false, [] { enterPassword("wrong", true, [] { enterPassword("güest"); }); });
    EXPECT_EQ(request(), TReportResult::Stored);
    EXPECT_EQ(storedPassword("guest") + u'/' + storedPassword("ecommerce"), "güest/");

    statistics->given.remove("guest"); // the stored one goes without a question
    service.forgetRequests();
    EXPECT_EQ(request(), TReportResult::Stored);
    // The first request is turned down for want of the password, the second carries the stored
    // one.
    EXPECT_EQ(service.commands(), "get_stat get_stat");

    // This line stays in the answers, so the stored password fails too. After two requests the
    // user is asked, and Cancel ends it.
    answerWith({{"stat_pg", "1"}}); // but not for ever
    service.forgetRequests();
    answer("", QDialogButtonBox::Cancel);
    EXPECT_EQ(request(), TReportResult::AbortedByUser);
    EXPECT_EQ(service.commands(), "get_stat get_stat");
    // Covers the whole test: neither a wrong password nor a cancelled question is logged.
    EXPECT_EQ(logged(), "");
}

TEST_F(Requests, AreForgottenWithTheSitesStatistics)
{
    const auto fill = [&] {
        jxReportOnline::TStatisticsStore().SavePassword(*project, "master", "m");
        view.Data.SaveCampaigns(view.Site().CacheId, *RequestCampaigns(view.Account, {}));
        ASSERT_EQ(request(), TReportResult::Stored);
    };
    // Joins three signs of life: whether the report loads, the password, and the number of
    // budgets. "1m5" means all are there, "00" that all are gone.
    const auto kept = [&] {
        return QString::number(bool(view.Load())) + storedPassword("master") + QString::number(view.Data.LoadCampaigns(view.Site().CacheId).Budgets.size());
    };
    fill();
    // Reading the site again must not drop anything as long as its activation date is unchanged.
    view.ReadSite();
    EXPECT_EQ(kept(), "1m5");
    const auto collector = CreateGarbageCollector({}, {});
    // Clears the reports only; password and campaigns stay.
    query<Pomvia::IStatCacheCleaner>(collector)->ClearCache(QString::number(project->GetId()));
    EXPECT_EQ(kept(), "0m5");

    fill();
    // A different activation date makes the next ReadSite drop reports, password and campaigns
    // together.
    zqVaxoUtils::TZQStorage().WriteVariant(project->GetId(), "KERNEL/Pomvia", "stat_active_date", 46000);
    view.ReadSite();
    EXPECT_EQ(kept(), "00");

    fill();
    query<core::IGarbageCollector>(collector)->CollectGarbage(QString::number(project->GetId()));
    EXPECT_EQ(kept(), "00");
}

TEST_F(Requests, OfALastingPeriodGetStale)
{
    view.Config.Date = QDate::currentDate().addDays(-1);
    view.Config.Period = Day;
    // The data ends at 23:00, an hour before the day does, so the report is still incomplete and
    // can get stale.
    answerWith({{"date_time_spider", view.Config.Date.toString(Qt::ISODate) + "T23:00:00"}});
    ASSERT_EQ(request(), TReportResult::Stored);
    const TShownReport shown = *view.Load();
    // The limit is half an hour: 1800 seconds are still fresh, 1801 are not.
    EXPECT_FALSE(shown.IsStale(shown.Requested.addSecs(1800)));
    EXPECT_TRUE(shown.IsStale(shown.Requested.addSecs(1801)));
    EXPECT_TRUE(shown.IsStale(shown.Requested.addDays(-9))) << "the clock was ahead";
    answerWith({});
    ASSERT_EQ(request(), TReportResult::Stored);
    // The same day, now without the early end, stays fresh even nine days later.
    EXPECT_FALSE(view.Load()->IsStale(shown.Requested.addDays(9)));
    open("241", Month);
    ASSERT_EQ(request(), TReportResult::Stored);
    EXPECT_TRUE(view.Load()->IsStale(shown.Requested.addDays(9))) << "others may have entered the budgets";
}

} // namespace
