#include "WorkbookReader.h"
#include "definitions.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "print.h"
#include <QImage>
#include <gmock/gmock.h>

using namespace jxReport;
using namespace testing_reports;

namespace {

std::vector<ReadSheet> workbook(const Ref<IjxReport> &report, const QString &renderId = {})
{
    const auto renderer = report->Renderer<IreportRendererExcel>();
    const QString fileName = platform::programFolder() + "/report.xls";
    renderer->SetFileName(fileName);
    EXPECT_EQ(query<IrenderedReportFiles>(renderer->Render(renderId))->GetFiles(), QStringList(fileName));
    return WorkbookReader::read(fileName);
}

// The row after the one that holds a text in its first cell.
int rowBelow(const ReadSheet &sheet, const QString &text)
{
    for (auto cell = sheet.cells.begin(); cell != sheet.cells.end(); ++cell)
        if (cell->value == text)
            return cell.key().first + 1;
    ADD_FAILURE() << text.toStdString();
    return 0;
}

const char *const sheet = ".headertitle { font: 600 24px/30px 'Open Sans', sans-serif; color: #123456 }"
                          ".th1, .other { font-weight: bold; border-bottom: 2px solid #445566 } .th1 { background: #eeeeee }"
                          ".tdbottomlineexcel { border-bottom: 1px solid #c0c0c0 } .tablelevelupexcel { font-weight: bold }"
                          ".resultstable { border: none; border-top: thick solid red }";

} // namespace

TEST(Excel, WritesValuesWhereTheyBelong)
{
    writeDefinitions({{"r", "<transform/><render><excel><data render:from='t'/></excel></render>"}, {"html/report.css", sheet}});
    const auto report = newReport("r");
    const auto source = core::manager<IreportManager>("jxReport")->DataSource<IreportDataSourceXML>();
    const auto data = zqxml::TXmlDocument::CreateFromDoc(R"xml(<data><rows ref_id="t">
            <header><object ref_id="Page"/><object ref_id="Visits" render_nodetext=":'Hits'"/><object ref_id="Since"/></header>
            <row><object ref_id="Page"><link value="=cmd|'/c calc'!A1" href="http://a.test/1"/></object>
                <object ref_id="Visits"><text value="1234" render_nodetext=": format('%.{#,##0}','1234')"/></object>
                <object ref_id="Since"><text value="x" render_nodetext=": format('%d{c}','2026-12-05')"/></object></row>
            <row><object ref_id="Page" value="007"/><object ref_id="Since" value="+3" align="right"/></row>
            <row><object ref_id="Visits" value="3.25" align="right"/><object ref_id="Since" value="12:30" align="right"/><object ref_id="Page" value="שלום 東京"/></row>
            <row><object ref_id="Page" value="2024" align="left"/></row>
            <row><object ref_id="Page"><group><text value="a"/><text value="b"/></group></object><object ref_id="Visits" value=""/></row>
        </rows></data>)xml");
    source->SetXmlNode(data.GetRootNode());
    source->Fill(report->GetData());
    report->GetData()->Params()->SetValue("html_css", "report.css");
    report->GetData()->Params()->SetValue("report::info_name_1", "Found:");
    report->GetData()->Params()->SetValue("report::info_value_1", "1');quit('0 &amp; <b>more</b>");
    report->GetData()->Params()->SetValue("report::info_sformat_1", "#,##0");
    const ReadSheet read = workbook(report).at(0);
    EXPECT_EQ(read.name, "Report r");
    EXPECT_EQ(read.value(0, 0), "Report r");
    EXPECT_EQ(read.cells.value({0, 0}).color, 0xFF123456);
    EXPECT_EQ(rowBelow(read, "Found: 1');quit('0 & more"), 5) << "a value is no part of the script that formats it";

    const int top = rowBelow(read, "Page");
    const struct { const char *what; int row, column; QVariant value; int format; } cases[] = {
        {"formula", 0, 0, "=cmd|'/c calc'!A1", 0}, {"number", 0, 1, 1234.0, 3}, {"date", 0, 2, 46361.0, 14},
        {"leading zeros", 1, 0, "007", 0}, {"missing cell", 1, 1, {}, 0}, {"sign", 1, 2, "+3", 0},
        {"scripts", 2, 0, "שלום 東京", 0}, {"decimal", 2, 1, 3.25, 4}, {"time", 2, 2, 12.5 / 24, 20},
        {"a name of figures", 3, 0, "2024", 0}, {"group", 4, 0, "a b", 0}, {"empty", 4, 1, {}, 0}, {"missing at the end", 4, 2, {}, 0},
    };
    for (const auto &c : cases) {
        const auto cell = read.cells.value({top + c.row, c.column});
        EXPECT_EQ(cell.value, c.value) << c.what << ": " << cell.value.toString().toStdString();
        EXPECT_EQ(cell.format, c.format) << c.what;
        EXPECT_EQ(cell.borders & 0xF000, 0x1000u) << c.what;
    }
    EXPECT_EQ(read.cells.value({top, 0}).link, "http://a.test/1");
    EXPECT_EQ(read.value(1, top - 1), "Hits");
    EXPECT_EQ(read.cells.value({top - 1, 1}).borders, 0x2500u);
    EXPECT_EQ(read.cells.value({top - 1, 1}).background, 0xFFEEEEEE);
    EXPECT_EQ(read.formulas, 0);
}

TEST(Excel, IndentsLevelsAndPutsItemsBesideEachOther)
{
    writeDefinitions({{"r", R"xml(<transform><rows ref_id="t">
            <row><object ref_id="a" level="1" value="Group"/><object ref_id="b" value="x"/></row>
            <row><object ref_id="a" level="2" value="Member"/><object ref_id="b" align="right"><text value="1"/><image src="%viewer%/dot.png"/><image/>
                <bar value="3" maxvalue="4"/></object></row>
        </rows></transform><render><excel ref_id="one"><data render:from="t" header="No"/></excel></render>)xml"}, {"html/report.css", sheet}});
    const auto report = newReport("r");
    report->GetData()->Params()->SetValue("html_css", "report.css");
    QImage dot(16, 16, QImage::Format_RGB32);
    dot.fill(Qt::red);
    dot.save(platform::programFolder() + "/Templates/dot.png");
    const ReadSheet read = workbook(report, "one").at(0);
    const int top = rowBelow(read, "Group") - 1;
    EXPECT_TRUE(read.cells.value({top, 0}).bold);
    EXPECT_EQ(read.value(2, top), "x");
    EXPECT_EQ(read.value(1, top + 1), "Member");
    EXPECT_FALSE(read.cells.value({top + 1, 1}).bold);
    EXPECT_EQ(read.value(2, top + 1), 1.0);
    EXPECT_EQ(read.pictures, 2);
    EXPECT_EQ(read.widths.value(3), 16);
    EXPECT_EQ(read.widths.value(5), 60);
}

TEST(Excel, CutsTablesThatAreTooWide)
{
    QString cells;
    for (int i = 0; i < 300; ++i)
        cells += QString("<object ref_id='c%1' value='%1' align='right'/>").arg(i);
    writeDefinitions({{"r", "<transform><rows ref_id='t'><row>" + cells + "</row></rows></transform>"
                            "<render><excel><data render:from='t'/></excel></render>"}});
    const ReadSheet read = workbook(newReport("r")).at(0);
    const int top = rowBelow(read, "c0");
    EXPECT_EQ(read.value(254, top), 254.0);
    EXPECT_FALSE(read.cells.contains({top, 255}));
    EXPECT_THAT(core::LogManager()->Text().toStdString(), testing::HasSubstr("The &quot;Report r&quot; report has not been fully exported"));
}

TEST(Excel, LeavesNoFileWhenCancelled)
{
    writeDefinitions({{"r", "<transform><rows ref_id='t'><row><object ref_id='a' value='1'/></row></rows></transform>"
                            "<render><excel><data render:from='t'/></excel></render>"}});
    const auto report = newReport("r");
    const auto renderer = report->Renderer<IreportRendererExcel>();
    const QString fileName = platform::programFolder() + "/cancelled.xls";
    renderer->SetFileName(fileName);
    processor(report)->Cancel();
    EXPECT_THROW(renderer->Render(), Abort);
    EXPECT_FALSE(QFile::exists(fileName));
}
