/*
 * Checks that report definitions, written as XML with HTML templates, come out as the right HTML,
 * MHT, CSV and XML. A test first installs its definitions, then makes a report by id, fills tables
 * and parameters through GetData, and only then renders, either to memory with page or to files
 * with rendered. Expected text is compared as exact fragments, so a change in attribute order or
 * spacing of the output breaks tests too. Branding and style are settings shared by the whole
 * program, so the tests that change them switch them back at their end.
 */
#include "Crawlcfg/uConfObjIntf.h"
#include "definitions.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include <QImage>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace jxReport;
using namespace testing_reports;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

template<class I>
QStringList rendered(const Ref<IjxReport> &report, const QString &fileName)
{
    const auto renderer = report->Renderer<I>();
    renderer->SetFileName(fileName);
    return query<IrenderedReportFiles>(renderer->Render())->GetFiles();
}

std::string page(const Ref<IjxReport> &report)
{
    // In memory the result is a set of named byte arrays: the page is under index.htm, and a chart
    // would lie beside it under a name of its own.
    const auto renderer = report->Renderer<IreportRendererHTML>();
    renderer->SetInMemory(true);
    return query<IrenderedReportData>(renderer->Render())->GetData("index.htm").toStdString();
}

void setBranding(const QVariantMap &values)
{
    // Keys are given without their prefix, so Logo is stored as Rpt_Logo. The values stay in the
    // shared configuration after the test, which is why a caller has to disable them again.
    const auto settings = Crawlcfg::ConfigManager()->GetRoot();
    for (auto value = values.begin(); value != values.end(); ++value)
        settings->SetValue("Rpt_" + value.key(), value.value());
}

void savePicture(const QString &fileName)
{
    // QImage::save creates no folders, so the path has to exist before. A failed ASSERT here
    // leaves only this helper, and the calling test goes on.
    QDir().mkpath(QFileInfo(fileName).path());
    QImage image(4, 4, QImage::Format_RGB32);
    image.fill(Qt::red);
    ASSERT_TRUE(image.save(fileName));
}

// Holds the characters that HTML has to escape: angle brackets, an ampersand and quotes. It serves
// as a value and also as a column name.
const char *const evil = "<script>alert(1)</script> & \"more\"";

} // namespace

TEST(Html, ShippedReportsShowWhatTheToolGives)
{
    useShippedDefinitions();
    // The first two ids differ only in case and must both find a report.
    for (const char *id : {"tree", "TREE", "TreeAndChart", "TreeSum", "TreeAndChartSum"}) {
        const auto report = newReport(id);
        const auto data = report->GetData();
        for (const char *name : {"report::fullname", "report::description", "site::name", "site::url", "period::text"})
            data->Params()->SetValue(name, evil);
        data->Params()->SetValue("report::info_name_1", evil);
        // Unlike the other values, this one may keep simple markup: the b element stays, while its
        // onclick and render_title, the script and the render_b element have to go.
        data->Params()->SetValue("report::info_value_1", "<b onclick='x()' render_title=': no()'>html</b><script>y</script><render_b>: no()</render_b>");
        data->Table("summary")->AddRow()->SetValue("up", 1234);
        // The column gets the hostile text as its name as well, since names are shown in the
        // table's heading.
        data->Table("tree")->AddRow()->SetValue(evil, evil);
        // The bare page comes from a second report with the same id. It must show none of what was
        // put into the first, so the data belongs to one report and not to the definition.
        const auto bare = page(newReport(id)), full = page(report);
        EXPECT_THAT(full, AllOf(HasSubstr("&lt;script&gt;"), HasSubstr("<b>html</b>"), HasSubstr("<b>1,234</b>")));
        // No render_ text may be left, whether it stood in the template or came in with the info
        // value.
        EXPECT_THAT(full, AllOf(Not(HasSubstr("<script")), Not(HasSubstr("onclick")), Not(HasSubstr("render_"))));
        // Without a full name the heading falls back to Report, and without rows the results table
        // is left out entirely.
        EXPECT_THAT(bare, AllOf(HasSubstr("<h1 class=\"headertitle\">Report</h1>"), Not(HasSubstr("\"resultstable\">"))));
    }
}

TEST(Html, ATreeMayHaveTheNameThatItsSummaryGives)
{
    useShippedDefinitions();
    const auto report = newReport("RK12");
    report->GetData()->Table("comp_by_key")->AddRow()->SetValue("Keyword", "bicycles");
    // The id in the summary row is the same text as the name of the table filled above. The
    // keyword must still appear in a cell.
    report->GetData()->Table("summary")->AddRow()->SetValue("id", "comp_by_key");
    EXPECT_THAT(page(report), AllOf(HasSubstr("Ranking Analysis</h1>"), HasSubstr(">bicycles</td>")));
}

TEST(Html, CellsStandWhereTheyBelong)
{
    // Each way of deciding render_if occurs once: a table without data, a table that has data, and
    // an expression after a colon, where the text 'x' counts as true. The three paragraphs give
    // gone, gone and here, and render_b turns 1 + 1 into a bold 2.
    writeDefinitions({{"html/t.htm", "<table><render_table ref_id='t'></render_table></table><p render_if='DATA_EXISTS(none)'>gone</p>"
                                     "<p render_if=\"DATA_NOT_EXISTS(t)\">gone</p><p render_if=\": 'x'\">here</p><render_b>: 1 + 1</render_b>"},
                      {"r", "<transform/><render><html template='t.htm'><data ref_id='t' from='t' render:from='t'/><data ref_id='none' from='none'/>"
                            "</html></render>"}});
    const auto report = newReport("r");
    const auto source = core::manager<IreportManager>("jxReport")->DataSource<IreportDataSourceXML>();
    // The header names only a and b, while c turns up first in the second row. The rows also leave
    // out cells or give them in another order, so cells must be placed by ref_id and not by
    // position.
    const auto data = zqxml::TXmlDocument::CreateFromDoc(R"xml(<data><rows ref_id="t">
            <header><object ref_id="a" align="right"/><object ref_id="b" render_nodetext=": 'B' + 1"/></header>
            <row><object ref_id="a" level="1" value="1 000"/><object ref_id="b"><link value="/go,now" href="http://a.test/?a=1&amp;b=2"/></object></row>
            <row><object ref_id="b" value="second"/><object ref_id="c"><text value="x"/><text value="y" style="color: red" align="center"/></object></row>
            <row><object ref_id="a" level="2"><link value="bad" href=" javascript:alert(1)"/></object><object ref_id="b">
                <bar value="30" maxvalue="60" color="#123456"/></object><object ref_id="c"><image src="%corepath%/Templates/jxReport.dat"/>
                <image src="/etc/passwd"/></object></row>
        </rows></data>)xml");
    // The node has to be set before Fill, which copies the rows into the report's data under their
    // ref_id t.
    source->SetXmlNode(data.GetRootNode());
    source->Fill(report->GetData());
    const auto made = page(report);
    // Column a has no text of its own and shows its id, b shows the result of 'B' + 1, and c,
    // which the header doesn't know, gets an empty heading so that the count of cells still fits.
    EXPECT_THAT(made, HasSubstr("<thead><tr class=\"th1\"><th align=\"right\">a</th><th>B1</th><th></th></tr></thead>"));
    // Level 1 marks each cell of the row, even the empty one for c. The blank in 1 000 becomes a
    // non-breaking one, and the link shows its value while pointing to its href.
    EXPECT_THAT(made, HasSubstr("<tr><td class=\"tablelevelup\" nowrap>1\u00a0000</td><td class=\"tablelevelup\">"
                                "<span><a href=\"http://a.test/?a=1&amp;b=2\">/go,now</a></span></td><td class=\"tablelevelup\"></td></tr>"));
    // This row has no a, so it starts with an empty cell. The two texts of c share one cell: the
    // second is set off by a blank, its alignment moves to the cell, and its style stays on its
    // own span.
    EXPECT_THAT(made, HasSubstr("<tr><td class=\"tdbottomline\"></td><td class=\"tdbottomline\" nowrap>second</td>"
                                "<td class=\"tdbottomline\" nowrap align=\"center\"><span>x</span><span style=\"color: red\"> y</span></td></tr>"));
    // Level 2 is indented by 22 pixels. A javascript address, even behind a leading blank, leaves
    // the text but makes no link.
    EXPECT_THAT(made, HasSubstr("<td class=\"tdbottomline\" style=\"padding-left: 22px;\" nowrap><span>bad</span></td>"));
    EXPECT_THAT(made, HasSubstr("background-color: #123456; width: 30px;"));
    // Neither of the two image sources, a .dat file under %corepath% and an absolute system path,
    // may become an img element.
    EXPECT_THAT(made, AllOf(Not(HasSubstr("<img")), Not(HasSubstr("gone")), HasSubstr("<p>here</p><b>2</b>")));
}

TEST(Html, ChartsArePictures)
{
    // The template asks for chart v, which only refers to p through its renderer attribute; p
    // stands outside the html element and holds the axis and series. The chart named hidden has
    // if='0', so CHART_EXISTS is false for it.
    writeDefinitions({{"html/t.htm", "<p><render_xchart ref_id='v'></render_xchart></p><p render_if=\"CHART_EXISTS(hidden)\">gone</p>"},
                      {"r", "<transform><rows ref_id='t'><row><object ref_id='day' value='1'/><object ref_id='n' value='5'/></row></rows></transform>"
                            "<render><html template='t.htm'><xChart ref_id='v' renderer='p'/><xChart ref_id='hidden' if='0'/></html>"
                            "<xChart ref_id='p' render:from='t'><xLabels object='day'/><Series type='Bar' object='n'/></xChart></render>"}});
    const auto report = newReport("r");
    const auto renderer = report->Renderer<IreportRendererHTML>();
    renderer->SetInMemory(true);
    const auto made = query<IrenderedReportData>(renderer->Render());
    // The picture is named after p, which draws it, and not after v, which the template mentions.
    EXPECT_EQ(made->GetNames(), QStringList({"index.htm", "chart_p.png"}));
    // The picture has 1200 pixels in width but is shown at 600, so two pixels stand behind each
    // one of the page.
    EXPECT_EQ(QImage::fromData(made->GetData("chart_p.png")).size(), QSize(1200, 600));
    EXPECT_THAT(page(report), AllOf(HasSubstr("<p><img src=\"chart_p.png\" width=\"600\"></p>"), Not(HasSubstr("gone"))));
}

TEST(Html, TheUsersBrandingGoesWithThePage)
{
    QTemporaryDir folder;
    // The blank in the name is deliberate, as it has to be encoded differently in a web address
    // and in a Content-ID.
    const QString logo = folder.filePath("the logo.png");
    savePicture(logo);
    // The header names one.png without a folder, and this is the place where it has to be found.
    savePicture(platform::programFolder() + "/BIN/one.png");
    // The header refers to a picture that exists, one that doesn't, and the logo for a second
    // time. Footer_File says that Footer is a file name rather than text, and that file isn't
    // there yet.
    setBranding({{"Logo_Enabled", true}, {"Logo", logo}, {"Header_Enabled", true},
                 {"Header", "<p><img src='one.png'><img src='missing.png'><img src='" + logo + "'></p>"},
                 {"Footer_Enabled", true}, {"Footer_File", true}, {"Footer", folder.filePath("no.htm")}});
    useShippedDefinitions();
    // A # in an address would begin a fragment and a blank would be invalid, so both must be
    // percent-encoded in the src attributes, though not in the folder's real name.
    const QString fileName = folder.filePath("My report #1.htm");
    const QStringList files = rendered<IreportRendererHTML>(newReport("tree"), fileName);
    const QString pictures = folder.filePath("My report #1_files/");
    // The logo is used twice but stored once, and the missing picture adds no file.
    EXPECT_EQ(files, QStringList({fileName, pictures + "the logo.png", pictures + "one.png"}));
    const std::string html = platform::readFile(fileName).toStdString();
    EXPECT_THAT(html, HasSubstr("src=\"My%20report%20%231_files/the%20logo.png\""));
    EXPECT_THAT(html, HasSubstr("src=\"My%20report%20%231_files/one.png\""));
    // The page must work after it is moved with its folder, so no absolute path may remain in it.
    EXPECT_THAT(html, Not(HasSubstr(folder.path().toStdString())));
    // A missing footer file is only logged; the report is still made.
    EXPECT_THAT(core::LogManager()->Text().toStdString(), HasSubstr("/no.htm\" is not found."));

    rendered<IreportRendererMHT>(newReport("tree"), folder.filePath("a.mht"));
    const QByteArray archive = platform::readFile(folder.filePath("a.mht"));
    // In the archive, pictures are addressed by Content-ID. The blank, character 20 in
    // hexadecimal, is written as x20 there.
    EXPECT_THAT(archive.toStdString(), AllOf(HasSubstr("Content-ID: <thex20logo.png>"), HasSubstr("Content-ID: <one.png>")));
    // Finds the HTML part, then the empty line that ends its headers. The body is base64, whose
    // alphabet has no hyphen, so the next double hyphen must be the boundary.
    const QByteArray text = archive.mid(archive.indexOf("\r\n\r\n", archive.indexOf("text/html; charset")));
    EXPECT_THAT(QByteArray::fromBase64(text.left(text.indexOf("--"))).toStdString(), HasSubstr("src=\"cid:thex20logo.png\""));

    // The byte fc is ü in the Western code page but is not valid UTF-8. The page must still show
    // the letter, and the lone ampersand must be escaped.
    platform::writeFile(folder.filePath("no.htm"), "M\xfcller & Partner"); // as Western Windows writes it
    EXPECT_THAT(page(newReport("tree")), HasSubstr("Müller &amp; Partner"));
    setBranding({{"Logo_Enabled", false}, {"Header_Enabled", false}, {"Footer_Enabled", false}});
}

TEST(Html, AnOwnStyleMayHaveCapitalsInItsName)
{
    platform::writeFile(platform::programFile("Templates/Agency.css"), ".agency { color: red }");
    // The setting holds only a file name, which is looked up under Templates; the content of that
    // file is then written into the page itself.
    platform::Registry::setValue(zqBase::RegDefaultProfileKey(), "Style", "Agency.css");
    useShippedDefinitions();
    EXPECT_THAT(page(newReport("tree")), HasSubstr(".agency { color: red }"));
    platform::Registry::removeValue(zqBase::RegDefaultProfileKey(), "Style");
}

TEST(Html, ACancelledReportLeavesTheOldOne)
{
    QTemporaryDir folder;
    const QString fileName = folder.filePath("r.htm");
    platform::writeFile(fileName, "old");
    useShippedDefinitions();
    const auto report = newReport("tree");
    report->GetData()->Table("tree")->AddRow()->SetValue("a", 1);
    // The report is cancelled before rendering starts, and that state has to last through all
    // three renderers below.
    processor(report)->Cancel();
    EXPECT_THROW(rendered<IreportRendererHTML>(report, fileName), Abort);
    EXPECT_THROW(rendered<IreportRendererMHT>(report, folder.filePath("r.mht")), Abort);
    EXPECT_THROW(rendered<IreportRendererCSV>(report, folder.filePath("r.csv")), Abort);
    // Comparing the whole folder also shows that no temporary file, picture folder or half-written
    // archive stays behind.
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList("r.htm"));
    EXPECT_EQ(platform::readFile(fileName), "old");
}

TEST(Csv, NumbersOfAReportInAnotherLanguageStayTheSame)
{
    // The transform makes one row for each row of table d. Only a has a number format and right
    // alignment; b passes its value on as it is.
    writeDefinitions({{"r", "<transform><rows ref_id='t'><row transform:FROM='d'><object ref_id='a' align='right' transform:value='%.2 a'/>"
                            "<object ref_id='b' transform:value='b'/></row></rows></transform><render><csv render:from='t'/></render>"}});
    const auto report = newReport("r");
    report->GetData()->Params()->SetValue("report::localize", true);
    report->GetData()->Params()->SetValue("report::language", "de");
    const auto row = report->GetData()->Table("d")->AddRow();
    row->SetValue("a", 12345.5);
    row->SetValue("b", 1.375);
    // In German 12345.5 reads 12.345,50, while the unformatted b stays 1.375. A rule that simply
    // removed dots would turn b into 1375.
    EXPECT_EQ(listed(processor(report)->GetTable("t")), "a=12.345,50 b=1.375");
    const QString fileName = platform::programFolder() + "/german.csv";
    rendered<IreportRendererCSV>(report, fileName);
    // CSV gives numbers without the language's separators: 12.345,50 goes back to 12345.50, and b
    // is untouched. The file begins with the UTF-8 byte order mark, and its lines end in CR LF.
    EXPECT_EQ(platform::readFile(fileName), "\xEF\xBB\xBF\"a\",\"b\"\r\n\"12345.50\",\"1.375\"\r\n");
}

TEST(Csv, ATableThatWasCancelledIsntWritten)
{
    writeDefinitions({{"r", "<transform><rows ref_id='t'><row transform:FROM='d' transform:OBJECTS='*'/></rows></transform>"
                            "<render><csv render:from='t'/></render>"}});
    const auto report = newReport("r");
    report->GetData()->Table("d")->AddRow()->SetValue("a", 1);
    // Here the rows come from a transform instead of being filled in directly, and the cancelled
    // report must not even create an empty file.
    processor(report)->Cancel();
    const QString fileName = platform::programFolder() + "/cancelled.csv";
    EXPECT_THROW(rendered<IreportRendererCSV>(report, fileName), Abort);
    EXPECT_FALSE(QFile::exists(fileName));
}

TEST(Csv, ValuesAreNoFormulas)
{
    // The object b of the first row contains rows of its own, which have to become a separate CSV
    // line after their parent.
    writeDefinitions({{"r", R"xml(<transform><rows ref_id="t">
            <row><object ref_id="a" value="1,234" align="right"/><object ref_id="b"><text value="say &quot;hi&quot;"/><rows><row>
                <object ref_id="a" value="=1+1"/><object ref_id="c" value="-5"/></row></rows></object></row>
            <row><object ref_id="b" value="@x"/><object ref_id="a"><image src="x"/></object><object ref_id="c" value="two&#13;&#10;lines"/></row>
        </rows></transform><render><csv render:from="t"/><tree render:from="t"/></render>)xml"}});
    const QString fileName = platform::programFolder() + "/r.csv";
    rendered<IreportRendererCSV>(newReport("r"), fileName);
    // The right-aligned 1,234 loses its comma, and quotes are doubled. Texts starting with = or @
    // get an apostrophe, so that a spreadsheet doesn't calculate them, but -5 is a plain number
    // and stays. Absent cells and the image are empty without quotes, and the line break inside a
    // value becomes one blank.
    EXPECT_EQ(platform::readFile(fileName), "\xEF\xBB\xBF\"a\",\"b\",\"c\"\r\n"
                                            "\"1234\",\"say \"\"hi\"\"\",\r\n\"'=1+1\",,\"-5\"\r\n,\"'@x\",\"two lines\"\r\n");
    const QString xml = platform::programFolder() + "/r.xml";
    rendered<IreportRendererXML>(newReport("r"), xml);
    EXPECT_THAT(platform::readFile(xml).toStdString(), HasSubstr("<viewer_report><rows ref_id=\"t\">"));
}
