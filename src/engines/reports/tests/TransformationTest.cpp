/*
 * Runs small transformations and checks the tables, script results and errors they give, then how
 * single values are formatted. A test writes its definitions, makes a report, gets a processor for
 * it and asks that for a table or for the value of a script. The definitions must be written
 * before the report is made, and input data must be in place before the processor is asked for a
 * table. Most tables are compared as one line of text, with rows parted by a bar and cells written
 * as name=value.
 */
#include "definitions.h"
#include "jxReport/Format.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "print.h"
#include <QElapsedTimer>
#include <gmock/gmock.h>
#include <thread>

using namespace jxReport;
using namespace testing_reports;
using testing::HasSubstr;

namespace {

// The gaps are deliberate: site "b" has no name, site "c" has no pages, page 2 has no links and
// page 3 has an empty size. The address of page 2 holds a quote and a semicolon, which also have a
// meaning in conditions and scripts.
constexpr const char Data[] = R"(
    <table ref_id="pages">
        <row id="1" site="a" url="/one" status="200" size="1234.5"/>
        <row id="2" site="b" url="/it's; two" status="404" size="-3"/>
        <row id="3" site="a" url="/three" status="404" size=""/>
    </table>
    <table ref_id="sites"><row site="a" name="Alpha"/><row site="c" name="Gamma"/></table>
    <table ref_id="links"><row page="1" to="x"/><row page="1" to="y"/><row page="3" to="z"/></table>
    <table ref_id="users"><row url="/it's; two" user="Ann"/></table>)";

// The table "t" that a transformation makes of that data.
QString made(const QString &rows, const QString &more = {})
{
    // The shared tables come first, so the rows under test can use them as sources.
    writeDefinitions({{"r", QString("<transform>") + Data + more + rows + "</transform>"}});
    return listed(processor(newReport("r"))->GetTable("t"));
}

// Returns a text even when nothing is thrown, so a missing error fails the comparison with a
// readable message.
QString failure(const std::function<void()> &action)
{
    try {
        action();
    } catch (const Exception &error) {
        return error.text();
    }
    return "nothing thrown";
}

} // namespace

// The sign before a joined table decides what happens to rows. With "-" a row without a match is
// dropped, so page 2 goes as its site is unknown. With "*" there is one row for each match, and
// page 2 stays without the joined cell. With no sign only the first match is used: Alpha gets page
// 1 and not page 3.
TEST(Transformation, WritesARowForEachSourceRow)
{
    // In the expressions, page 2 gives 2*2 plus the 10 characters of its address, 14. The parts of
    // a condition are separated by semicolons and must all hold, and text is compared without
    // regard to case: site 'A' finds "a", and together with the id above 1 only page 3 is left. A
    // repeat count that is no number gives no rows. The text "false" counts as false, as "0" does.
    // An empty value stays empty when formatted and does not become 0.00.
    const struct { const char *what, *row, *expected; } cases[] = {
        {"chosen cells", "<row transform:FROM='pages' transform:OBJECTS='id;status'/>", "id=1 status=200|id=2 status=404|id=3 status=404"},
        {"computed cells", "<row transform:FROM='pages'><object ref_id='n' transform:value='id'/></row>", "n=1|n=2|n=3"},
        {"expressions", "<row transform:FROM='pages'><object ref_id='n' transform:value=':$[id]*2+$[url].length'/></row>", "n=6|n=14|n=12"},
        {"by index", "<row transform:FROM='pages' transform:WHERE=\"status='404'\" transform:OBJECTS='id'/>", "id=2|id=3"},
        {"by script", "<row transform:FROM='pages' transform:WHERE=\":$[id]>1; site='A'\" transform:OBJECTS='id'/>", "id=3"},
        {"a semicolon in a key", "<row transform:FROM='pages' transform:JOIN='-users(url)'><object ref_id='u' transform:value='user'/></row>", "u=Ann"},
        {"first of each group", "<row transform:FROM='pages' transform:GROUPBY='site' transform:OBJECTS='id'/>", "id=1|id=2"},
        {"required join", "<row transform:FROM='pages' transform:JOIN='-sites(site)' transform:OBJECTS='id;name'/>",
         "id=1 name=Alpha|id=3 name=Alpha"},
        {"each joined row", "<row transform:FROM='pages' transform:JOIN='*links(page=id)' transform:OBJECTS='id;to'/>",
         "id=1 to=x|id=1 to=y|id=2|id=3 to=z"},
        {"all cells once", "<row transform:FROM='sites' transform:JOIN='pages(site)' transform:OBJECTS='*'/>",
         "site=a name=Alpha id=1 url=/one status=200 size=1234.5|site=c name=Gamma"},
        {"a key that nobody has", "<row transform:FROM='sites' transform:JOIN='links(page=missing)' transform:OBJECTS='site'/>", "site=a|site=c"},
        {"repeated", "<row transform:REPEAT='3'><object ref_id='n' value='x'/></row><row transform:REPEAT='many'/>", "n=x|n=x|n=x"},
        {"left out", "<row transform:IF=\":'' + false\"/><row transform:IF='0'/>", ""},
        {"formats", "<row transform:FROM='pages'><object ref_id='s' transform:value='%.2 size'/></row>", "s=1,234.50|s=-3.00|s="},
    };
    for (const auto &c : cases)
        EXPECT_EQ(made(QString("<rows ref_id='t'>") + c.row + "</rows>"), c.expected) << c.what;
}

TEST(Transformation, NestedTablesSeeTheRowAround)
{
    // The inner table uses the names of the outer one on purpose. In "site=site" the left side is
    // the column of the pages and the right side comes from the row around, so Alpha gets the two
    // pages of site "a" and Gamma none. A quoted class is taken as text, while an unquoted value
    // names a cell.
    writeDefinitions({{"r", QString("<transform>") + Data + R"(
        <rows ref_id="t"><row transform:FROM="sites"><object ref_id="site" transform:value="name" transform:class="'big'">
            <text transform:value=":'* ' + $[name]"/>
            <rows><row transform:FROM="pages" transform:WHERE="site=site"><object ref_id="site" transform:value="url"/></row></rows>
        </object></row></rows></transform>)"}});
    const auto tree = processor(newReport("r"))->GetTable("t");
    EXPECT_EQ(listed(tree), "site=Alpha|site=Gamma");
    // Two levels are listed here, each inner row after the row that holds it.
    EXPECT_EQ(listed(tree->SubTree(2)), "site=Alpha|site=/one|site=/three|site=Gamma");
    const auto cell = tree->FirstRow()->FirstObject();
    EXPECT_EQ(cell->ByName("class"), "big");
    EXPECT_EQ(cell->Items().value(0)->ByName("value"), "* Alpha");
    // The definition gives no header, so the table has to supply one with a default width.
    EXPECT_EQ(tree->Header()->FirstObject()->ByName("width"), "auto");
}

TEST(Transformation, MissingValuesStayMissing)
{
    // Both tables have a "name", and the first page lacks it. That cell must not fall back on
    // "Alpha" from the outer row, and in a script it must count as empty text, so that the result
    // is "!" alone.
    writeDefinitions({{"r", R"(<transform><table ref_id="sites"><row name="Alpha"/></table>
        <table ref_id="pages"><row url="/one"/><row url="/two" name="Two"/></table>
        <rows ref_id="t"><row transform:FROM="sites"><object ref_id="site"><rows><row transform:FROM="pages">
            <object ref_id="name" transform:value="name"/><object ref_id="script" transform:value=":$[name]+'!'"/>
        </row></rows></object></row></rows></transform>)"}});
    const auto with = processor(newReport("r"));
    const auto tree = with->GetTable("t")->SubTree(2);
    EXPECT_EQ(listed(tree), "site=|name= script=!|name=Two script=Two!") << "none is taken from the row around";
    EXPECT_TRUE(tree->Header()->ObjectByRef("name")) << "a column that the first row lacks";
    // The header of an input table must also cover the cells of all its rows, not just of the
    // first.
    EXPECT_TRUE(with->GetTable("pages")->Header()->ObjectByRef("name"));
}

TEST(Transformation, CopiesObjectsWithTheItemsAskedFor)
{
    const QString source = "<rows ref_id='s'><row><object ref_id='a' value='1'><line kind='1'/><line kind='2'/><note/></object></row></rows>";
    // The item inside the copying object acts as a pattern: of the three items in "a", only the
    // line of kind 1 matches and is copied.
    const QString rows = "<rows ref_id='t'><row transform:FROM='s'><object objects='a'><line kind='1'/></object></row></rows>";
    writeDefinitions({{"r", "<transform>" + rows + "</transform>"}});
    const auto report = newReport("r");
    // The source table comes in as report data this time, not from the transformation, so copying
    // must work across the two.
    const auto xml = core::manager<IreportManager>("jxReport")->DataSource<IreportDataSourceXML>();
    // The fragment is wrapped in an element of its own, since an XML document needs a single root.
    const auto document = zqxml::TXmlDocument::CreateFromDoc(("<d>" + source + "</d>").toUtf8());
    xml->SetXmlNode(document.GetRootNode());
    xml->Fill(report->GetData());
    const auto items = processor(report)->GetTable("t")->FirstRow()->FirstObject()->Items();
    // Must stop the test on failure, as the next line reads the first item.
    ASSERT_EQ(items.size(), 1);
    EXPECT_EQ(items[0]->ByName("kind"), "1");
}

TEST(Transformation, TellsWhatIsWrong)
{
    // Names of tables are compared without regard to case, so 'T' inside "t" is a link to itself
    // and a second table 'T' is a duplicate. A table whose condition is false is reported like one
    // that was never defined.
    const struct { const char *what, *transform, *message; } cases[] = {
        {"unknown table", "", "ref_id \"t\" not found in input data or transformation file"},
        {"itself", "<rows ref_id='t'><row transform:FROM='T'/></rows>", "Link to ref_id T as a source"},
        {"twice", "<rows ref_id='t'/><rows ref_id='T'/>", "Duplicate ref_id: \"T\" occurred!"},
        {"bracket", "<rows ref_id='t'><row transform:FROM='s' transform:JOIN='a(b'/></rows>", "Bracket not closed in transform:join=\"a(b\" expression!"},
        {"child", "<rows ref_id='t'><object/></rows>", "Illegal subordinate object tag in rows tag of transformation file"},
        {"script", "<rows ref_id='t'><row transform:IF=':nowhere'/></rows>",
         "Error occurred when executing script\r\nNotice type: Error\nMessage: ReferenceError: nowhere is not defined"},
        {"condition", "<rows ref_id='t' transform:IF=':1>2'/>", "ref_id \"t\" not found"},
    };
    for (const auto &c : cases) {
        writeDefinitions({{"r", QString("<transform><table ref_id='s'><row a='1'/></table>") + c.transform + "</transform>"}});
        // Making the processor is inside the guarded call too, so it does not matter which of the
        // two steps finds the mistake.
        const QString text = failure([] { processor(newReport("r"))->GetTable("t"); });
        EXPECT_THAT(text.toStdString(), HasSubstr(c.message)) << c.what;
    }
}

TEST(Transformation, ScriptsReachWhatReportsOffer)
{
    // The included file is available to the script beside it: a is 1, so b becomes 2 and twice(b)
    // gives 4. The parameters after the transformation's name become script variables, and one
    // that starts with a colon is computed first: "n=:1+1" arrives as 2.
    writeDefinitions({{"r", QString("<transform>") + Data + "<script rref='common.js'><!-- var b = a + 1; --></script></transform>"},
                      {"common.js", "var a = 1; function twice(x) { return x + x; }"}},
                     "<report id='with' name='W'><transform id=\"r?title=it's&amp;more?n=:1+1\"/></report>");
    const auto report = newReport("with");
    const auto params = report->GetData()->Params();
    // The start of the period that the date cases below count from: day 3 of the week from 14
    // January is 16 January.
    params->SetValue("date", QDate(2008, 1, 14));
    params->SetValue("period", "week");
    params->SetValue("off", false);
    const auto with = processor(report);
    // All cases run in one processor and share its variables, so their order matters: "name" is
    // set in one and read in the next two, and the table "p" keeps its row between cases. A failed
    // step past the last row returns 0 and stays there, with its empty size. Halves round to the
    // even number: 2.5 gives 2 and 3.5 gives 4. Token positions count from 1, and 0 means not
    // found, here because 'Y' is not 'y'. CheckParam is true only the first time, when it creates
    // the variable.
    const struct { const char *script, *expected; } cases[] = {
        {"twice(b)", "4"},
        {"twice('x') + 'y'.length", "xx1"},
        {"twice('it') + 's'.length", "itit1"},
        {"var name = 'Ann'", "undefined"},
        {"name == 'Ann' ? 1 / 4 : 'no'", "0.25"},
        {"({'Ann': 1})[name]", "1"},
        {"title + n", "it's&more2"},
        {"option('report::id')", "with"},
        {"(option('off') ? 'on ' : 'off ') + option('off')", "off false"},
        {"options.name = 'date'; options.AsString", "2008-01-14 "},
        {"options.name = 'date'; options.asint", "39461"},
        {"_('text')", "text"},
        {"readable('http://www.xn--mller-kva.test/?a=1')", "http://www.müller.test/?a=1"},
        {"format('%.{#,##0.0;(0)}', '-7')", "(7)"},
        {"format('%d{dd.mm.yyyy}', '2008-01-14 10:00:00')", "14.01.2008"},
        {"utils.cArg1 = 'a;b;c'; utils.cArg2 = ';'; utils.nArg1 = 2; utils.TokenCount + utils.token", "3b"},
        {"utils.cArg1 = 'x,y,z'; utils.cArg3 = ','; utils.cArg2 = 'Y'; var i = utils.TokenIndex; utils.cArg2 = 'y'; i + '' + utils.TokenIndex", "02"},
        {"utils.dArg1 = 2.5; var r = utils.round; utils.dArg1 = 3.5; r + '' + utils.Round", "24"},
        {"utils.cArg1 = 'a\\\\'; utils.AddTrailingSlash", "a\\"},
        {"utils.cArg1 = 'a/'; utils.RemTrailingSlash", "a"},
        {"utils.cArg1 = '2008-01-14 12:00:00'; utils.AsFloat", "39461.5"},
        {"utils.Date = '3'; utils.Date", "2008-01-16"},
        {"utils.cArg1 = 'fresh'; utils.cArg2 = 'v'; utils.CheckParam + ' ' + utils.CheckParam + ' ' + fresh", "true false v"},
        {"dataProcessor.refid = 'pages'; dataProcessor.TableExists", "1"},
        {"dataProcessor.TableVar = 'p'; dataProcessor.CreateTable('pages'); p.ObjName = 'size'; p.next; p.ObjValueAsFloat", "-3"},
        {"p.next; p.next + '' + p.eof + p.ObjValue", "00"},
        {"typeof require + typeof load + typeof print + typeof XMLHttpRequest", "undefinedundefinedundefinedundefined"},
    };
    // The leading colon marks the text as a script; without it the text would come back as it is.
    for (const auto &c : cases)
        EXPECT_EQ(with->Evaluate(QString(":") + c.script, true), c.expected) << c.script;
    // With false, a text result comes back as a quoted script literal. Text without a colon is
    // only trimmed.
    EXPECT_EQ(with->Evaluate(" : 'it\\'s' ", false), "'it\\'s'");
    EXPECT_EQ(with->Evaluate(" plain ", false), "plain");
    // Reading from an archive that was never opened must raise an error and not give an empty
    // value.
    EXPECT_THAT(failure([&] { with->Evaluate(":dataProcessor.TableVar='a'; dataProcessor.CreateArchive(''); a.Tag='x'; a.TagValue", true); }).toStdString(),
                HasSubstr("Archive is not open!"));
}

TEST(Transformation, CancellingStopsAtOnce)
{
    // The condition is a script that has to run for each row and matches none, since the cells
    // hold numbers. That keeps the processor busy without building a result.
    writeDefinitions({{"r", "<transform><rows ref_id='t'><row transform:FROM='d' transform:WHERE=\":$[a]=='x'\"/></rows></transform>"}});
    const auto large = newReport("r");
    const auto table = large->GetData()->Table("d");
    for (int i = 0; i < 100'000; ++i)
        table->AddRow()->SetValue("a", i);
    // Two kinds of work have to stop: a long walk over table rows, and a script that would never
    // end by itself.
    const struct
    {
        Ref<IjxReport> report;
        std::function<void(IreportDataProcessor &)> work;
    } cases[] = {{large, [](auto &with) { with.GetTable("t"); }},
                 {newReport("r"), [](auto &with) { EXPECT_THROW(with.Evaluate(":for (;;) {}", true), Abort); }}};
    for (const auto &c : cases) {
        const auto with = processor(c.report);
        // Atomic because the second thread writes it while this one is at work.
        std::atomic<qint64> cancelled = 0;
        QElapsedTimer clock;
        clock.start();
        std::thread canceller([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
            // Noted before the call, so the time that Cancel itself takes counts towards the
            // limit.
            cancelled = clock.elapsed();
            with->Cancel();
        });
        failure([&] { c.work(*with); });
        const qint64 ended = clock.elapsed();
        // The time of cancelling may be read only after this. Work that ended too early would
        // otherwise be compared with 0 and pass the first check.
        canceller.join();
        EXPECT_GE(ended, cancelled) << "there was something to cancel";
        EXPECT_LT(ended - cancelled, 500);
    }
}

TEST(ReportFormat, WritesAlsoTheHourThatTheClockSkips)
{
    // An unset variable and an empty one are told apart, so that the guard restores exactly what
    // was there.
    const QByteArray before = qgetenv("TZ");
    const auto restore = qScopeGuard([&] { before.isNull() ? qunsetenv("TZ") : qputenv("TZ", before); });
    qputenv("TZ", "Europe/Berlin");
    QString hour = "%d{hh:nn}";
    // On that night Berlin goes from 02:00 straight to 03:00, so the time does not exist there. It
    // must be written as given and not moved by an hour.
    EXPECT_EQ(ApplyFormat("2026-03-29 02:00:00", ParseFormatSpec(hour), QLocale("en_US")), "02:00");
}

TEST(ReportFormat, WritesValues)
{
    // With two decimals a number is rounded, 12.999 to 13.00, but with none it is cut: 12.7 gives
    // 12. A star keeps the decimals that the value has. Text that is no number passes unchanged,
    // yet a leading minus still marks it as negative. In a date pattern a plain number counts as
    // days, so 46000.5 falls in 2025.
    const struct { const char *source, *value, *expected, *cssClass; } cases[] = {
        {"%.2 a", "1234567.891", "1,234,567.89", ""}, {"%.2 a", "-123", "-123.00", "negative"}, {"%.2 a", "12.999", "13.00", ""},
        {"%.2 a", "-0.999", "-1.00", "negative"},    {"%.0 a", "12.7", "12", ""},              {"%. a", "12.7", "12", ""},
        {"%.* a", "1234.5678", "1,234.5678", ""},    {"%.x a", "1.5", "1", ""},                {"%x a", "1234", "1234", ""},
        {"%.2 a", "abc", "abc", ""},                 {"%.2 a", "-abc", "-abc", "negative"},    {"a", "1234", "1234", ""},
        {"%.{#,##0 ;-#,##0 } a", "1234", "1,234 ", ""}, {"%.{0.0} a", "none", "none", ""},
        {"%dD a", "2026-03-07", "March 07", "highlighteddate"}, {"%df a", "2026-03-07", "3/7/2026", ""},
        {"%d{yyyy 'x'} a", "46000.5", "2025 x", ""}, {"%dt a", "0", "0", ""},
    };
    for (const auto &c : cases) {
        // Parsing takes the format off the front of this text and leaves the name of the cell, so
        // each case needs a fresh copy.
        QString rest = c.source, cssClass;
        const TformatRec format = ParseFormatSpec(rest);
        EXPECT_EQ(rest, "a") << c.source;
        EXPECT_EQ(ApplyFormat(c.value, format, QLocale("en_US"), &cssClass), c.expected) << c.source;
        EXPECT_EQ(cssClass, c.cssClass) << c.source << ' ' << c.value;
    }
    QString rest = "%.x a";
    // The same "x" gave no decimals in the cases above, where the second argument was left out.
    EXPECT_EQ(ParseFormatSpec(rest, true).decimals, 2) << "a ratio report";
}
