/*
 * Tests the statistics core without its window, from report definitions and data packets to
 * finished tables, settings, stored state and campaign changes. Lines of an answer pass through
 * checked(), which completes them and has them checked against the report asked for, and tableOf()
 * goes on to build the first table. Many tests walk an array of cases that hold an input with its
 * expected result or a function that spoils a valid report. Where a test switches the default
 * locale or the time zone, a scope guard puts it back, so that the change doesn't leak into later
 * tests.
 */
#include "Statistics.h"
#include "errors.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace Statcore;
using testing::ElementsAre, testing::HasSubstr;

namespace {

using Lines = QMap<QString, QString>;

QString packet(const QStringList &fields, const QList<QStringList> &rows)
{
    return OnlineStatistics::packet(fields, rows);
}

// A definition that passes the checks, with all four periods switched on. Tests change only what
// they are about and leave the rest at its defaults.
TOneReport plainReport()
{
    TOneReport report;
    report.Periods = {true, true, true, true};
    return report;
}

// Takes the lines by value because it completes them. Unless a case brings its own service time,
// the service stands at 6 January 2008, 10:00.
TReportAnswer checked(Lines lines, const TStatReport &asked, const TSiteSettings &site = {})
{
    lines.insert("date_time_spider", lines.value("date_time_spider", "2008-01-06T10:00:00"));
    QStringList text;
    for (const auto &[name, value] : lines.asKeyValueRange())
        text += name + u'=' + value;
    return CheckAnswer(text, asked, site);
}

// Other tables of the answer are dropped; a legend shows only through its effect on the first one.
TReportTable tableOf(const Lines &lines, const TStatReport &asked = {plainReport()})
{
    return BuildReportTables(checked(lines, asked), asked, {}).first();
}

TEST(Definitions, AreChecked)
{
    // Each function changes just enough to reach one error. Neighbouring checks are told apart by
    // this: 4 ratio buttons give 116, while 3 pass that check and fail with 117, and only with a
    // default and a single name do they get to 114.
    const struct { int error; void (*spoil)(TOneReport &); } cases[] = {
        {100, [](TOneReport &r) { r.Periods = {}; }},
        {101, [](TOneReport &r) { r.DefaultPeriod = 4; }},
        {103, [](TOneReport &r) { r.Periods = {false, true}, r.DefaultPeriod = Day; }},
        {102, [](TOneReport &r) { r.ByBatch = r.ByTime = true; }},
        {104, [](TOneReport &r) { r.TableCount = 3; }},
        {105, [](TOneReport &r) { r.HasLegend = true; }},
        {106, [](TOneReport &r) { r.ByTime = r.FixedTime = true, r.FixedTimeKind = 4; }},
        {107, [](TOneReport &r) { r.Graph = true, r.GraphType = 5; }},
        {108, [](TOneReport &r) { r.Graph = r.GraphLineBar = true, r.GraphType = SummaryBar; }},
        {115, [](TOneReport &r) { r.ChartOn = true; }},
        {109, [](TOneReport &r) { r.TableOn = false; }},
        {110, [](TOneReport &r) { r.Transactions = 3; }},
        {116, [](TOneReport &r) { r.RatioButtons = 4; }},
        {117, [](TOneReport &r) { r.RatioButtons = 3; }},
        {112, [](TOneReport &r) { r.RatioButtons = 2, r.DefaultRatio = 1; }},
        {113, [](TOneReport &r) { r.RatioButtons = 1, r.DefaultRatio = 2; }},
        {114, [](TOneReport &r) { r.RatioButtons = 3, r.DefaultRatio = 2, r.RatioNames = "Percent"; }},
    };
    for (const auto &c : cases) {
        // A fresh report for each case, so that no damage carries over to the next.
        TOneReport report = plainReport();
        c.spoil(report);
        EXPECT_EQ(errorOf([&] { CheckReportDefinition(report); }), QString("internal error #%1").arg(c.error));
    }
}

TEST(Catalogue, ComesFromTheShippedReportsAndKeepsFavoritesOverAnUpdate)
{
    TStatDataModule data;
    const TCatalogue catalogue = data.LoadCatalogue();
    EXPECT_EQ(catalogue.Categories.size(), 10);
    EXPECT_EQ(catalogue.Reports.size(), ReadCatalogue(ShippedCatalogue()).Reports.size()); // no two have one id
    EXPECT_EQ(catalogue.ById(-2)->Name, "Traffic Summary");
    const int browsers = catalogue.ByCode("165")->Id;
    data.SetFavorite(browsers, true);

    // Changes the stored catalogue directly, as no method of the module would write an invalid
    // report.
    platform::Database database = platform::openDatabase("Pomvia.dll");
    platform::execute(database, "UPDATE REPORTPARAM SET NUMTABLES = 3 WHERE CODE = '165'");
    // Three tables give the same error 104 as in the test above, but here the message also says
    // where it occurred and names the report by its code.
    EXPECT_THAT(errorOf([&] { data.LoadCatalogue(); }).toStdString(), HasSubstr("report settings: internal error #104 (report code 16500)"));
    // A differing catalogue mark makes the next load take the shipped reports again. That it no
    // longer throws shows that the three tables were replaced, while the favourite set above is
    // kept.
    data.SetVar("Catalogue", "of an older version");
    EXPECT_TRUE(data.LoadCatalogue().ById(browsers)->IsFavorite);
    data.SetFavorite(browsers, false);
}

TEST(Packets, AreRead)
{
    // Halves in i4 go to the even neighbour, so 3.5 gives 4 and 2.5 gives 2. Type names ignore
    // case, text that is no number gives 0, and 5000000000 survives although it exceeds 32 bits. A
    // date may end in a one-digit day, and 09045 at the end of a dateTime is 9 seconds and 45
    // milliseconds. An empty string and the type bin.hex give an invalid value.
    const struct { const char *type, *text; QVariant value; } cases[] = {
        {"i4", "3.5", 4}, {"I4", "2.5", 2}, {"i4", "many", 0}, {"i4", "5000000000", 5'000'000'000ll}, {"r8", "-0.25", -0.25}, {"r8", "nan", 0},
        {"date", "2007031", QDate(2007, 3, 1)}, {"time", "08:05", QTime(8, 5)},
        {"dateTime", "20070315T08:05:09045", QDateTime({2007, 3, 15}, {8, 5, 9, 45})},
        {"string", "&lt; <ä>", "&lt; <ä>"}, {"string", "", {}}, {"bin.hex", "00", {}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(LoadDataPacket(packet({QString("a:") + c.type}, {{c.text}}))->Rows[0][0], c.value) << c.type << ' ' << c.text;
    // Names match without regard to case: the field Id finds its value in the attribute ID, and
    // the attribute x, which belongs to no field, is passed over.
    EXPECT_EQ(LoadDataPacket("<p><fields><field AttrName='Id' fieldtype='i4'/></fields><rowdata><row x='1' ID='7'/></rowdata></p>")->Rows[0][0], 7);
    // Empty text, missing row data, an empty field list and XML that breaks off all give a null
    // result instead of an exception.
    for (const char *none : {"", "<p><fields><FIELD attrname='a'/></fields></p>", "<p><fields/><rowdata/></p>", "<p><fields>"})
        EXPECT_FALSE(LoadDataPacket(none)) << none;
}

TEST(Answers, MustFitTheirReport)
{
    // February 2008 has 29 days, so 28 rows can't fill a by-time report of that month and lead to
    // #8.
    const QString one = packet({"a:string", "b:i4"}, {{"x", "1"}}), days28 = packet({"a:string"}, QList<QStringList>(28));
    // The lines are laid over a good answer and define, where it isn't null, alters the report
    // that was asked for. The two batch cases differ in how far they get: a limit of 0 is refused
    // itself with #4, while 50 passes and the check fails at the next value, which is absent and
    // so appears as empty brackets in #5.
    const struct { const char *error; Lines lines; void (*define)(TOneReport &); } cases[] = {
        {"#1.", {{"date_time_spider", "soon"}}, nullptr},
        {"#3.", {{"statistic_html_table_data", "<DATA"}}, nullptr},
        {"#2.", {}, [](TOneReport &r) { r.TableCount = 2; }},
        {"#4 (0).", {{"limit_records", "0"}}, [](TOneReport &r) { r.ByBatch = true; }},
        {"#5 ().", {{"limit_records", "50"}}, [](TOneReport &r) { r.ByBatch = true; }},
        {"#7.", {}, [](TOneReport &r) { r.Tendency = true; }},
        {"#8.", {{"statistic_html_table_data", days28}}, [](TOneReport &r) { r.ByTime = true; }},
        {"#9.", {{"statistic_html_all", "1"}}, nullptr},
    };
    for (const auto &c : cases) {
        TStatReport asked{plainReport(), {.Period = Month, .Date = {2008, 2, 10}}};
        if (c.define)
            c.define(asked.Report);
        Lines lines{{"statistic_html_table_data", one}};
        // Inserting a map replaces the keys that exist, so a case's own table data takes the place
        // of the good packet.
        lines.insert(c.lines);
        EXPECT_EQ(errorOf([&] { checked(lines, asked); }), QString("Pomvia internal error ") + c.error);
    }
}

TEST(Answers, AreCompleteOnceTheServiceIsPastThePeriod)
{
    // The service stands at Sunday, 6 January 2008, 10:00.
    const TReportAnswer answer = checked({{"statistic_html_table_data", packet({"a:string"}, {{"x"}})}}, {plainReport()});
    // The bias is in minutes and is taken off the service's time: with 660 it is still 23:00 on 5
    // January, so that day isn't over. The week of Wednesday, 2 January ends on Saturday the 5th
    // if weeks begin on Sunday, and is complete; if they begin on Monday it ends on the 6th, which
    // is still running.
    const struct { TPeriod period; QDate date; bool monday; int bias; bool full; } cases[] = {
        {Day, {2008, 1, 6}, true, 0, false}, {Day, {2008, 1, 5}, true, 0, true}, {Day, {2008, 1, 5}, true, 660, false},
        {Week, {2008, 1, 2}, false, 0, true}, {Week, {2008, 1, 2}, true, 0, false},
        {Month, {2007, 12, 31}, true, 0, true}, {Year, {2008, 1, 1}, true, 0, false},
    };
    for (const auto &c : cases)
        EXPECT_EQ(answer.IsFullData({.Period = c.period, .Date = c.date}, {.TzBias = c.bias, .MondayWeeks = c.monday}), c.full) << &c - cases;
}

TEST(Answers, StayFreshInTheHourThatAutumnRepeats)
{
    const QByteArray zone = qgetenv("TZ");
    // A null array means that TZ wasn't set at all, which differs from an empty value, so it is
    // unset again.
    const auto restore = qScopeGuard([&] { zone.isNull() ? qunsetenv("TZ") : qputenv("TZ", zone); });
    qputenv("TZ", "Europe/Berlin");
    // In Berlin the clock goes back on this day, and 2:30 comes twice, at 0:30 and at 1:30 UTC.
    const TShownReport shown{.Requested = QDateTime({2027, 10, 31}, {2, 30})};
    // 0:31 and 1:31 UTC both read 2:31 local time. Whichever 2:30 the request is taken for, the
    // report must count as fresh at both.
    for (const int hour : {0, 1})
        EXPECT_FALSE(shown.IsStale(QDateTime({2027, 10, 31}, {hour, 31}, Qt::UTC).toLocalTime())) << hour;
}

TEST(Tables, HaveCaptionsGroupsAndLinks)
{
    TOneReport report = plainReport();
    report.LinkTemplates = "\"First %s\"";
    // A backslash keeps a comma inside a caption. The six fields become four columns, because
    // HLink and rlink supply the links of the column before them; the empty caption belongs to
    // HLink, and d, left without a caption, falls back to its field name. The bolded lines count
    // from 1, so "2,4" means the rows "group" and "other".
    const TReportTable table = tableOf({{"statistic_html_table_caption", "Page\\, title,,Visits,Visits\\, %"}, {"bolded_lines", "2,4"},
        {"statistic_html_all", "1"}, {"statistic_html_table_data", packet({"a:string", "HLink:string", "b:i4", "c:r8", "d:string", "rlink:string"},
            {{"alone", "", "-5"}, {"group", "http://a.test/", "1234567"}, {"member", "", "3", "2.999", "more", "report=033a"}, {"other"}, {"Total", "", "9999999", "0"}})}},
        {report});
    QStringList columns, groups;
    for (const TTableColumn &column : table.Columns)
        columns += column.Caption + u'/' + column.Key;
    for (const TTableRow &row : table.Rows)
        groups += QString::number(row.Group);
    EXPECT_EQ(columns.join(u'|'), "Page, title/main|Visits/Visits|Visits, %/Visits%|d/d");
    // Group holds the index of the heading row, or -1. Only "member" has one: row 1. The bold rows
    // head groups themselves, and the total belongs to none although it follows a heading.
    EXPECT_EQ(groups.join(u' '), "-1 -1 1 -1 -1");
    EXPECT_EQ(table.Rows[1].Cells[0].Link, "http://a.test/");
    EXPECT_EQ(table.Rows[2].Cells[3].Link, "report=033a");
    EXPECT_EQ(table.Columns[3].LinkTip, "First %s");
    // The total of 9999999 is left out, or every other value would look small beside it.
    EXPECT_EQ(table.Columns[1].Largest, 1234567);
    EXPECT_EQ(CellText(table.Rows[0].Cells[1].Value), "-5");
    EXPECT_EQ(CellText(table.Rows[1].Cells[1].Value), "1,234,567");
    // Unlike CellText, the plain form has no thousands separators, but it still rounds to two
    // decimals: 2.999 becomes 3.00 below.
    EXPECT_EQ(PlainText(table.Rows[1].Cells[1].Value), "1234567");
    EXPECT_EQ(PlainText(table.Rows[2].Cells[2].Value), "3.00");
    // The total's 0 in this column is turned into no value at all.
    EXPECT_FALSE(table.Rows[4].Cells[2].Value.isValid());

    // The capture runs now, before the loop, and so holds the locale to go back to.
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    for (const char *language : {"ar_EG", "sv_SE"}) { // other digits, another minus
        QLocale::setDefault(QLocale(language));
        EXPECT_EQ(PlainText(table.Rows[0].Cells[1].Value), "-5") << language;
    }
}

TEST(Tables, ByTimeLeaveOutWhatWasNotCounted)
{
    TStatReport asked{plainReport(), {.Period = Day, .Date = {2009, 1, 3}}};
    asked.Report.ByTime = true;
    // The same values in every row: what differs between the cells below can only come from the
    // counted range.
    const auto steps = [](int count) { return packet({"t:string", "a:i4", "b:i4"}, QList<QStringList>(count, {"", "7", "8"})); };
    const TReportTable hours = tableOf({{"statistic_html_table_data", steps(24)}, {"min_stat_period", "-1,3,-1"}, {"max_stat_period", "-1,10"}}, asked);
    EXPECT_EQ(hours.Label(23), "23:00-24:00");
    EXPECT_EQ(hours.Rows[0].Cells[0].Hint, "Saturday, January 3 2009 (00:00-01:00)");
    QString counted;
    // Adds 1 if the first value column has a value and 2 if the second has one, giving a digit for
    // each hour.
    for (int row = 0; row < 12; ++row)
        counted += QString::number(hours.Rows[row].Cells[1].Value.isValid() + 2 * hours.Rows[row].Cells[2].Value.isValid());
    // The limits count hours from 1, and -1 sets none. The first value column starts at hour 3, so
    // rows 0 and 1 give 2, rows 2 to 9 give 3, and after hour 10 both columns are empty. The
    // maximum names no third entry, yet its 10 holds for the second value column too.
    EXPECT_EQ(counted, "223333333300");
    EXPECT_FALSE(hours.Opens);

    asked.Config.Period = Week;
    const TReportTable days = tableOf({{"statistic_html_table_data", steps(7)}}, asked);
    // The date asked for is a Saturday, and with default site settings its week begins on the
    // Sunday before, in the previous year.
    EXPECT_EQ(days.Rows[0].Start.date(), QDate(2008, 12, 28));
    EXPECT_TRUE(days.IsWeekend(days.Rows[0]) && !days.IsWeekend(days.Rows[1]));
    // A row of a weekly report can be opened as a day, while the rows of a day, checked above,
    // lead no further.
    EXPECT_EQ(days.Opens, Day);

    asked.Report.Graph = asked.Report.GraphSummary = true;
    // A summary graph needs data of its own, and the seven rows for the days don't stand in for
    // it.
    EXPECT_EQ(errorOf([&] { tableOf({{"statistic_html_table_data", steps(7)}}, asked); }), "No summary data to show in this report");
}

TEST(Tables, ShowHowLongSomethingTookToTheSecond)
{
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    // The written form must not follow the locale: 42 seconds keep their hours, minutes and
    // seconds in both languages.
    for (const QLocale::Language country : {QLocale::English, QLocale::German}) {
        QLocale::setDefault(country);
        EXPECT_EQ(CellText(QTime(0, 0, 42)), "0:00:42");
    }
}

TEST(Tables, ExplainPathsByTheirLegend)
{
    TOneReport report = plainReport();
    // With a legend the second table isn't shown as such but explains the numbers in the paths of
    // the first.
    report.TableCount = 2, report.HasLegend = true;
    const TReportTable table = tableOf({{"statistic_html_table_data", packet({"no:i4", "path:string"}, {{"1", "4 - 7 - 9"}})},
        {"statistic_html_table_data_sub_report_1", packet({"no:i4", "page:string"}, {{"4", "Home"}, {"9", "Cart"}})}}, {report});
    // Each step of the path gets a line. The legend has no entry for 7, so the bare number stays.
    // The label is the path and not the number in the first column.
    EXPECT_EQ(table.Rows[0].Cells[1].Hint, "4 - Home\n7\n9 - Cart");
    EXPECT_EQ(table.Label(0), "4 - 7 - 9");
}

TEST(Settings, FitTheReport)
{
    TOneReport report = plainReport();
    report.RatioButtons = 3, report.Graph = report.GraphByOneSeries = true, report.GraphType = PeriodBar;
    // Almost every field is out of range or contradicts another: both ratio buttons are pressed, a
    // coefficient is above 1, and the summary pie doesn't suit a graph by one series.
    TReportSettings settings{.NoRbTransaction = 4, .Rb1 = true, .Rb2 = true, .ChartOn = true, .TableCoef = 1.1, .ChartCoef = 1, .ChartType = SummaryPie};
    settings.Normalise(report);
    // Multiplying by 1. turns flags and enumerators into doubles, so that one matcher compares
    // them all. Of the two pressed buttons the second is released, and 1.1 falls back to 0.5 while
    // a coefficient of 1 stays.
    EXPECT_THAT(std::vector<double>({1. * settings.NoRbTransaction, 1. * settings.Rb2, 1. * settings.TableOn, settings.TableCoef, settings.ChartCoef,
                                     1. * settings.ChartType}), ElementsAre(0, false, false, 0.5, 1, PeriodBar));
    // Against a report without a graph the chart goes off and the table comes back on, so that
    // something remains to be shown.
    settings.Normalise(plainReport());
    EXPECT_TRUE(settings.TableOn && !settings.ChartOn && !settings.Rb1);
}

TEST(Store, MergesColumnSizesAndKnowsLongLinks)
{
    TStatDataModule data;
    data.SetColumnSize(1, 1, {{"Width_Visits", "60"}, {"Width_a=b, \"c\"", "120"}, {"Sort_Page", "1"}});
    // The second call is merged into the first: a new value replaces the old one, an empty one
    // removes its key, and a key that isn't mentioned stays. The odd key shows that separators and
    // quotes survive storing.
    data.SetColumnSize(1, 1, {{"Width_Visits", "80"}, {"Sort_Page", ""}});
    EXPECT_EQ(data.GetColumnSize(1, 1), (TColumnSizes{{"Width_Visits", "80"}, {"Width_a=b, \"c\"", "120"}}));
    const QString link(6000, u'ä');
    EXPECT_FALSE(data.IsClickedText(link));
    data.AddClickedText(link);
    // Of the 6000 characters the first 5000 are enough to recognise the link, and case doesn't
    // matter, not even for the umlaut.
    EXPECT_TRUE(data.IsClickedText(link.left(5000).toUpper()));
}

TEST(Campaigns, SendOnlyWhatHasChanged)
{
    const TCampaigns loaded{.Types = {{3, "Print"}, {7, "Search"}, {0, ""}}, .Campaigns = {{1, 3, "A", 2}, {2, 7, "B", 0}},
                            .Budgets = {{10, 1, "2026-9", 1000}, {11, 1, "2026-10", 0}, {12, 2, "2026-9", 5}, {13, 2, "2026-10", 123450}}};
    TCampaigns edited = loaded;
    EXPECT_EQ(ChangesOf(loaded, edited).Types + ChangesOf(loaded, edited).Campaigns + ChangesOf(loaded, edited).Budgets, "");
    EXPECT_THAT(loaded.Months(), ElementsAre(QDate(2026, 9, 1), QDate(2026, 10, 1)));
    // The new list drops type 3, renames 7 and adds 12; campaign 1, which used type 3, falls back
    // to type 0.
    edited.SetTypes({{7, "Search, paid"}, {12, "a\\b;"}});
    // Fills only what is empty: budget 11 takes the 1000 of September, but budget 13 keeps its own
    // 123450 against September's 5.
    edited.CopyBudgets({2026, 9, 1}, {2026, 10, 1});
    const TCampaignChanges changes = ChangesOf(loaded, edited);
    // Backslashes, and commas and semicolons inside a name, are escaped. An entry with only a
    // number, here 3, removes that type, and the empty type 0 isn't sent.
    EXPECT_EQ(changes.Types, R"(7,Search\\, paid;12,a\\b\\;;3;)");
    EXPECT_EQ(changes.Campaigns, "1,0,2;");
    // Amounts are held in hundredths and sent with two decimals, so 1000 goes out as 10.00.
    EXPECT_EQ(changes.Budgets, "11,10.00;");

    TCampaigns current = loaded; // another user has changed a budget, and added a type and a campaign
    current.Budgets[3].Hundredths = 7;
    // Takes the number that the edited copy has given to its own new type, which makes the two
    // collide in the merge.
    current.Types.prepend({12, "Radio"});
    current.Campaigns.append({3, 12, "C", 0});
    edited.Campaigns[1].Type = 12;
    // Replays the difference between loaded and edited on the current state, so whatever the user
    // didn't touch keeps the other user's value, such as 7 in budget 13.
    const TCampaigns both = WithChanges(current, loaded, edited);
    EXPECT_EQ(both.Budgets, QList<TBudget>({{10, 1, "2026-9", 1000}, {11, 1, "2026-10", 1000}, {12, 2, "2026-9", 5}, {13, 2, "2026-10", 7}}));
    EXPECT_EQ(both.Types, QList<TCampaignType>({{12, "Radio"}, {7, "Search, paid"}, {13, "a\\b;"}, {0, ""}}));
    // The user's new type moved from 12 to 13 to make room for "Radio". Campaign 2 has to follow
    // it to 13, while the other user's campaign 3 rightly stays with 12.
    EXPECT_EQ(both.Campaigns, QList<TCampaign>({{1, 0, "A", 2}, {2, 13, "B", 0}, {3, 12, "C", 0}}));
}

TEST(Campaigns, ReadTypedBudgetsInAnyLanguage)
{
    // Expected amounts are in hundredths. When both separators occur, the last one marks the
    // decimals in either language. A single one followed by two digits does so too, but before
    // three digits the locale decides: 1.234 is 123 in English and 123400 in German. A minus sign
    // is dropped, amounts stop at 1,000,000,000 hundredths, empty text means 0, and unreadable
    // text or infinity gives no value.
    const struct { const char *typed; std::optional<qint64> english, german; } cases[] = {
        {"1,234.5", 123450, 123450}, {"1.234,5", 123450, 123450}, {"10.50", 1050, 1050}, {"10,50", 1050, 1050}, {"1.234", 123, 123400},
        {"1 234", 123400, 123400}, {"1'234.50", 123450, 123450}, {"-50", 5000, 5000}, {"20000000", 1'000'000'000, 1'000'000'000}, {"€ 40", 4000, 4000}, {"", 0, 0}, {"much", {}, {}}, {"inf", {}, {}}};
    const auto restore = qScopeGuard([former = QLocale()] { QLocale::setDefault(former); });
    for (const auto &c : cases) {
        QLocale::setDefault(QLocale::English);
        EXPECT_EQ(TypedBudget(c.typed), c.english) << c.typed;
        // Spanish must read every case as German does, so both share one column of expectations.
        for (const QLocale::Language language : {QLocale::German, QLocale::Spanish}) {
            QLocale::setDefault(language);
            EXPECT_EQ(TypedBudget(c.typed), c.german) << c.typed << " in " << QLocale().name().toStdString();
        }
    }
}

} // namespace
