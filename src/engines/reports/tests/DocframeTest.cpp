/*
 * Drives the report frame the way its window does: a canned answer goes in, buttons, legend and
 * trees are clicked, and the visible widgets, the events and the exported files are checked. The
 * fixture writes its own report definitions and makes a new project for every test, then puts the
 * shipped definitions back. show() feeds an answer to the frame, and open() replaces the frame
 * while the project stays, which is how the tests see what is remembered. The small readers of the
 * fixture turn the state of the widgets into text that can be compared.
 */
#include "Docframe/Docframe.h"
#include "NewProject.h"
#include "XSvxPack/ChartLegend.h"
#include "XSvxPack/SvxCharts.h"
#include "core/NamedParams.h"
#include "definitions.h"
#include "errors.h"
#include "framework/contracts/Renderers.h"
#include "jxFactory/Data.h"
#include "modal.h"
#include "online/Reports.h"
#include "platform/system/Files.h"
#include "print.h"
#include "shoot.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/uSkinManager.h"
#include <QComboBox>
#include <QMenu>
#include <QRadioButton>
#include <QTemporaryDir>
#include <QToolBar>
#include <QToolButton>
#include <gmock/gmock.h>

using namespace Docframe;
using namespace testing_reports;
using testing::HasSubstr, zqStSkinTree::TTree, zqxml::TXmlDocument;

namespace {

// Switches to the shipped definitions before reading, because an earlier test may have left its
// own in use. The constructor calls this while it builds the argument of writeDefinitions(), so
// the reading is over before the new file is written.
QString shipped(const QString &name)
{
    useShippedDefinitions();
    const auto archive = core::manager<jxFactory::IzqArchiveFactory>("jxFactory")->OpenArchive(definitionsFile(), jxFactory::ReadOnly);
    return QString::fromUtf8(archive->FindObject(name)->GetData());
}

struct ReportFrame : testing::Test
{
    // Runs once for the whole suite. The skin is loaded just for screenshots.
    static void SetUpTestSuite()
    {
        core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
        if (qEnvironmentVariableIsSet("SCREENSHOTS")) {
            ASSERT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
        }
    }
    ReportFrame()
    {
        // Two sets of rows: "shown" takes three days from the answer's main table, while "pages"
        // is fixed and holds two batch links. "plain" renders a single tree. "ping" adds the
        // batches, a chart with a bar and a line series, and the exports.
        const QString table = R"x(<transform><script rref="html/report.js"/><rows ref_id="shown"><row transform:from="main">
                <object ref_id="Day" transform:value="day"><link transform:value="day" rlink="report=plain&amp;period=day"/></object>
                <object ref_id="Ours" align="right" transform:value="ours"/><object ref_id="Others" transform:value="others"/></row></rows>
            <rows ref_id="pages"><row><object ref_id="a"><link value="1-3" rlink="batch=0"/></object>
                <object ref_id="b"><link value="4-6" rlink="batch=1"/></object></row></rows></transform>)x";
        writeDefinitions({{"html/default.htm", shipped("html/default.htm")}, {"html/report.htm", shipped("html/report.htm")}, {"html/report.js", shipped("html/report.js")},
                          {"plain", table + "<render><tree render:from='shown'/></render>"},
                          {"tree", "<transform/><render><csv render:from='tree'/></render>"},
                          {"ping", table + R"x(<render><tree render:from="shown"/><tree ref_id="batches" render:from="pages"/>
                              <html><xChart/><data from="shown" render:from="shown"/></html>
                              <excel><xChart/><data from="shown" render:from="shown"/></excel>
                              <csv render:from="shown"/><xChart render:from="shown"><xlabels object="Day"/>
                              <series type="Bar" object="Ours"/><series type="Line" object="Others"/></xChart></render>)x"}});
        open();
    }
    ~ReportFrame() override { useShippedDefinitions(); }

    // The old frame is let go before the new one is made, so the new one can't share its state and
    // must read what was stored. Options passed in replace the default as a whole, group name
    // included.
    void open(TDocframeOptions options = {.group_name = "Test"})
    {
        frame.reset();
        frame = core::manager<IDocframeFactory>("Docframe")->CreateFrame(options);
        frame->SetProjectId(project);
        frame->GetControl()->resize(900, 600);
        frame->GetControl()->show();
    }
    // Shows a report with three days, where first is Monday's value in the "ours" column, so a
    // test can tell one answer from another. The menu gives controls to "ping" and none to
    // "plain".
    void show(const QString &id, int first = 12)
    {
        const auto menu = TXmlDocument::CreateFromDoc(R"(<menu><reports><report id="plain"/><report id="ping"><ctrls><campaigns enabled="1"/>
            <ratio mask="1,0" text="'Percentage, %','Time Value'"/><transactions enabled="True"/></ctrls></report></reports></menu>)");
        const auto answer = OnlineReports::package("<report><data id='theirs'><table ref_id='main'><row day='Mon' ours='" + QByteArray::number(first)
            + "' others='20'/><row day='Tue' ours='31' others='22'/><row day='Wed' ours='9' others='25'/></table></data></report>");
        frame->ShowAnswer(id, TXmlDocument::CreateFromDoc(answer),
                          core::NewNamedParams({{"sessionxml://request_doc", QVariant::fromValue(menu)}, {"sessionxml://command_line", "guest=0a"},
                                                {"report::created_date", QDateTime(QDate(2026, 3, 5), QTime(10, 12))}}));
        frame->ShowResultPage();
        // Lets queued events run, so that the checks see the finished page.
        QCoreApplication::processEvents();
    }
    template<class Control = QWidget>
    Control &in(const char *name) const { return control<Control>(*frame->GetControl(), name); }
    // Empty while the error page is hidden, so a text left there from before can't satisfy a
    // check.
    std::string status() const { return in("viewError").isVisible() ? in<zqHtmlPreview::HtmlView>("viewError").html().toStdString() : ""; }
    // Column 1 of the top row is the number that was given to show().
    QString firstValue() const { return in<TTree>("ReportTree").Items().cell(*in<TTree>("ReportTree").Root()->shown()[0], 1).text; }
    QAction &legend(int series) const { return *in<QToolBar>("LegendToolbar").actions().at(series); }
    // One word per series in chart order, with "-" for a hidden one: "TXBarSeries -" is a bar
    // series followed by a series that is switched off.
    QString series() const
    {
        const auto &chart = in<XSvxPack::TXSvxVisualChart>("Chart").Chart();
        QStringList shown;
        for (int i = 0; i < chart.SeriesCount(); ++i)
            shown += chart.Series(i).active ? chart.Series(i).ClassName() : "-";
        return shown.join(u' ');
    }
    // Sends a real mouse click to the middle of the first row's cell, so the tree must be visible
    // and laid out.
    void click(const char *treeName, int column) const
    {
        TTree &tree = in<TTree>(treeName);
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualRect(tree.Items().index(tree.Root()->shown()[0], column)).center());
        QCoreApplication::processEvents();
    }

    // Initialised before the constructor's body runs, which open() relies on there.
    const int project = newProject()->GetId();
    Ref<IDocframe> frame;
};

} // namespace

TEST_F(ReportFrame, TellsWhyThereIsNoReport)
{
    EXPECT_THAT(status(), HasSubstr("No cached report found"));
    shoot(*frame->GetControl(), "docframe-empty");
    frame->ShowLoadingPage(false);
    EXPECT_THAT(status(), HasSubstr("Loading report."));
    show("plain");
    // With a report on show, this call leaves it visible, unlike the one above on an empty frame.
    frame->ShowLoadingPage(false);
    EXPECT_TRUE(frame->IsReportVisible());
    EXPECT_FALSE(frame->IsChartBuilt() || in("pnReportViewControl").isVisible() || in("RatioToolbar").isVisible() || in("BatchesTree").isVisible());
    frame->ShowAbortedPage(true);
    EXPECT_THAT(status(), HasSubstr("Aborted by user"));

    // A fault counts as an answer, so the result is true. Its text comes from outside and has to
    // appear escaped, not as an image.
    EXPECT_TRUE(frame->ShowAnswer("plain", TXmlDocument::CreateFromDoc(OnlineReports::fault(4, "<img src=x>")), {}));
    frame->ShowResultPage();
    EXPECT_THAT(status(), HasSubstr("&lt;img src=x&gt;"));
    // "other" has no definition. The caller gets the exception, and the frame still leaves its
    // user a message.
    EXPECT_EQ(errorOf([&] { show("other"); }), "The online report other is not defined.");
    EXPECT_THAT(status(), HasSubstr("Unknown error"));
    // An empty answer is refused and also takes away the report that was there.
    EXPECT_FALSE(frame->ShowAnswer("plain", {}, {}) || frame->IsReportLoaded() || frame->GetOutputReport());
}

TEST_F(ReportFrame, KeepsTheViewOfEachReportAndProject)
{
    show("ping");
    shoot(*frame->GetControl(), "docframe");
    EXPECT_EQ(series(), "TXBarSeries TXLineSeries");
    legend(1).trigger();
    // The line series is hidden already, so hiding the bars would leave an empty chart; the click
    // changes nothing.
    legend(0).trigger();
    EXPECT_EQ(series(), "TXBarSeries -") << "the last one stays";
    // The third entry of the legend button's menu makes the first series one of points. This shows
    // further down, after the pie is switched back to a graph.
    static_cast<QToolButton *>(in<QToolBar>("LegendToolbar").widgetForAction(&legend(0)))->menu()->actions()[2]->trigger();
    in<XSvxPack::TXSvxVisualChart>("Chart").SetSwitch(XSvxPack::IXSvxChart::BLabels, true);
    in<QToolButton>("btnChart").menu()->actions()[1]->trigger();
    EXPECT_EQ(series(), "TXPieSeries -");
    // In a pie the click moves the choice from the first series to the second, where a graph would
    // show both.
    legend(1).trigger();
    in<QToolButton>("btnTable").click();
    shoot(*frame->GetControl(), "docframe-pie");

    open();
    show("ping");
    EXPECT_EQ(series(), "- TXPieSeries");
    EXPECT_FALSE(frame->IsTableVisible());
    // Graph and pie remember their visible series apart: the pie returned with the second, the
    // graph comes back with the first as points.
    in<QAction>("acChartSwitchToGraph").trigger();
    EXPECT_EQ(series(), "TXPointsSeries -");
    EXPECT_TRUE(in<XSvxPack::TXSvxVisualChart>("Chart").GetSwitch(XSvxPack::IXSvxChart::BLabels));
    // Only the chart is visible at this point. The two clicks end with the table alone.
    in<QToolButton>("btnChart").click();
    in<QToolButton>("btnTable").click();
    EXPECT_TRUE(frame->IsTableVisible() && !frame->IsChartVisible()) << "never both hidden";

    // Another project drops the report and knows none of the choices made so far, so the series
    // are again as the definition has them.
    frame->SetProjectId(newProject()->GetId());
    EXPECT_FALSE(frame->IsReportLoaded());
    show("ping");
    EXPECT_EQ(series(), "TXBarSeries TXLineSeries");
}

// A floating legend has to follow its chart when the frame is hidden and shown. Its dock is a
// text, either a position such as "40,30" or a side, and a new frame of the same project finds it
// again.
TEST_F(ReportFrame, HasALegendThatFloats)
{
    const auto legend = [this]() -> auto & { return in<XSvxPack::TChartLegend>("LegendToolbar"); };
    show("ping");
    legend().SetDock("40,30");
    EXPECT_TRUE(legend().isFloating() && legend().isVisible());
    frame->GetControl()->hide();
    EXPECT_FALSE(legend().isVisible()) << "without its chart";
    frame->GetControl()->show();
    EXPECT_TRUE(legend().isVisible());
    open();
    show("ping");
    EXPECT_TRUE(legend().isFloating() && legend().isVisible());
    EXPECT_EQ(legend().Dock(), "40,30");
    legend().SetDock("left");
    EXPECT_EQ(legend().Dock(), "left");
}

TEST_F(ReportFrame, FiltersAndLinksReachTheWindow)
{
    QStringList told;
    frame->Events().ratio_change = [&] { told += "ratio " + QString::number(frame->GetRatioId()); };
    frame->Events().transaction_change = [&] { told += "transaction " + QString::number(frame->GetTransactionId()); };
    frame->Events().campaigns = [&] { told += "campaigns"; };
    frame->Events().report_linkclick = [&](const auto &link) { told += link["report"] + ' ' + link["period"]; };
    frame->Events().batches_linkclick = [&](const auto &link) { told += "batch " + link["batch"]; };
    frame->SetTransactions(TXmlDocument::CreateFromDoc("<list><transaction id='8' name='Orders'/></list>").GetRootNode());
    show("ping");
    const auto ratios = in("RatioToolbar").findChildren<QRadioButton *>();
    // The mask "1,0" gives the ids in the order of the buttons. The second button is id 0, already
    // chosen, so its click tells nothing; the first one then reports "ratio 1". The comma inside
    // the quoted "Percentage, %" must not split that name.
    ratios[1]->click();
    ratios[0]->click();
    QTest::keyClick(&in("cbTransaction"), Qt::Key_Down);
    in<QPushButton>("btnCampaigns").click();
    click("ReportTree", 2);
    click("BatchesTree", 1);
    EXPECT_EQ(told, (QStringList{"ratio 1", "transaction 8", "campaigns", "plain day", "batch 1"}));

    // A report without controls answers with ratio 0, but the choice made for "ping" is kept and
    // comes back with it, as does the transaction.
    show("plain");
    EXPECT_EQ(frame->GetRatioId(), 0);
    show("ping");
    EXPECT_EQ(frame->GetReportInfo()->Params->GetValue("ratio"), 1);
    EXPECT_EQ(in<QComboBox>("cbTransaction").currentText(), "Orders");
}

// Four reports go into a history of three, so the first falls out and 2, 3 and 4 remain.
TEST_F(ReportFrame, GoesBackAndForward)
{
    open({.history_limit = 3});
    QVariant told;
    frame->Events().history_click = [&](const QVariant &params) { told = params; };
    for (int n = 1; n <= 4; ++n) {
        show("ping", n);
        frame->AddHistory("key" + QString::number(n), "Ping", n);
        // The same key in other letters is no new entry and doesn't replace the old one: the
        // params told below are 2, not the 0 given here.
        frame->AddHistory("KEY" + QString::number(n), "Again", 0);
    }
    // Two clicks lead from 4 to 2, and the third finds nothing older. The "22" is the restored
    // value 2 followed by the event's params 2.
    for (int n = 0; n < 3; ++n)
        in<QToolButton>("btnPrevious").click();
    QCoreApplication::processEvents();
    EXPECT_EQ(firstValue() + told.toString(), "22");
    in<QToolButton>("btnForward").click();
    EXPECT_EQ(firstValue(), "3");
    // A new entry after going back cuts off what lay ahead, here report 4, so there is nothing to
    // go forward to.
    show("plain");
    frame->AddHistory("other", "Plain", 0);
    EXPECT_FALSE(in("btnForward").isEnabled());
}

TEST_F(ReportFrame, ExportsWhatIsSeen)
{
    // The file is read before the temporary folder goes out of scope and is deleted with it.
    const auto csv = [this] {
        const QTemporaryDir folder;
        const auto renderer = frame->GetOutputReport()->Renderer<jxReport::IreportRendererCSV>();
        renderer->SetFileName(folder.filePath("r.csv"));
        renderer->Render();
        return platform::readFile(folder.filePath("r.csv"));
    };
    show("ping");
    EXPECT_TRUE(csv().contains("Tue"));
    const auto data = frame->GetOutputReport()->GetData();
    EXPECT_TRUE(data->FindTable("report_images") && data->FindTable("tree"));
    // show() passes a command line in, and it must not travel on with the exported report.
    EXPECT_TRUE(data->Params()->GetValue("sessionxml://command_line").isNull());

    const auto page = [this] {
        const auto renderer = frame->GetOutputReport()->Renderer<jxReport::IreportRendererHTML>();
        renderer->SetInMemory(true);
        return query<jxReport::IrenderedReportData>(renderer->Render())->GetData("index.htm");
    };
    const QByteArray whole = page();
    EXPECT_TRUE(whole.contains("Tue") && whole.contains("5 March 2026, 10:12"));
    // Hides the chart, which takes exactly one image out of the page.
    in<QToolButton>("btnChart").click();
    EXPECT_EQ(page().count("<img"), whole.count("<img") - 1) << "without the hidden chart";

    open({.report_sort = true});
    show("ping");
    // Sorting by the "ours" column puts Wednesday's 9 before Monday's 12. As text "12" would come
    // first, so this also shows that numbers are compared, and that the export follows the order
    // on the screen.
    in<TTree>("ReportTree").Sort(1);
    const QByteArray sorted = csv();
    EXPECT_LT(sorted.indexOf("Wed"), sorted.indexOf("Mon"));
    EXPECT_EQ(frame->GetOutputReport()->GetData()->Params()->GetValue("report::fullname"), "Report ping");
}
