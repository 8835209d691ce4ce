// A ranking report in every form, as an agency sends it to a client: `reportsheet FOLDER`, to be looked at.
#include "Crawlcfg/uConfObjIntf.h"
#include "PlotwiseImpl/Chart.h"
#include "jxReportTree/Sources.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/system/Application.h"
#include "platform/system/Files.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include "zqStSkins/uSkinManager.h"
#include <QDir>
#include <QImage>
#include <cstdio>

using namespace jxReportTree;
using namespace zqStSkinTree;

namespace {

// This is markup, not plain text, so the ampersand is written as an entity.
const char *const header = R"(<table width="100%"><tr>
<td><b>Ostrander &amp; Lisk</b><br>Search marketing for small makers</td>
<td align="right">Ines Ostrander<br>ines@ostrander-lisk.example</td></tr></table>)";

// Saves a logo and switches on logo, header and footer in the settings. main() has to set the home
// folder before this runs, or the values would go to the user's own settings.
void brand(const QDir &folder)
{
    // The drawing is laid out on a 36 by 36 grid and shown at 72 pixels. Reading it needs Qt's SVG
    // image plugin; the reports get the PNG made from it.
    const QByteArray logo = R"(<svg xmlns="http://www.w3.org/2000/svg" width="72" height="72" viewBox="0 0 36 36">
        <rect width="36" height="36" rx="6" fill="#5B3A29"/>
        <path d="M9 25c0-9 4-14 18-15-1 10-6 15-14 15 2-5 5-8 9-10-6 1-10 5-11 12z" fill="#F2D8B8"/></svg>)";
    QImage::fromData(logo).save(folder.filePath("our logo.png"));
    const auto settings = Crawlcfg::ConfigManager()->GetRoot();
    const std::pair<const char *, QVariant> values[] = {
        {"Rpt_Logo_Enabled", true}, {"Rpt_Logo", folder.filePath("our logo.png")}, {"Rpt_Header_Enabled", true},
        {"Rpt_Header", header}, {"Rpt_Footer_Enabled", true}, {"Rpt_Footer", "<span>Ostrander &amp; Lisk, 4 Tannery Row, Millbrook</span>"}};
    for (const auto &[name, value] : values)
        settings->SetValue(name, value);
}

// Sets what the head of the report shows. The two facts take different paths: the first is text
// with an entity in it, the second a real date with a format of its own.
void describe(const Ref<jxFactory::IjxData> &data)
{
    const std::pair<const char *, QVariant> values[] = {
        {"report::fullname", "Ranking Analysis"},
        {"report::description", "This report shows the positions of your website in the search engine results"},
        {"site::name", "Fennick Cycles"}, {"site::url", "https://www.fennick.example/"},
        {"report::info_name_1", "Profile:"}, {"report::info_value_1", "Main keywords &amp; names"},
        {"report::info_name_2", "Compared to:"}, {"report::info_value_2", QDateTime(QDate(2026, 12, 15), QTime(0, 0))},
        {"report::info_sformat_2", "d mmmm yyyy"}};
    for (const auto &[name, value] : values)
        data->Params()->SetValue(name, value);
    // The counts are typed in, not added up from fillTree(). They fit the last two weeks of
    // fillChart() instead: 39, plus 2 added, less 1 dropped, gives 40 found. Change them together.
    const auto summary = data->Table("summary")->AddRow();
    for (const auto &[name, count] : {std::pair{"found", 40}, {"up", 17}, {"down", 6}, {"add", 2}, {"drop", 1}})
        summary->SetValue(name, count);
}

// Fills the tree with rows that are hard on the exports: long and missing addresses, empty cells,
// markup in a keyword, and scripts that run from right to left.
void fillTree(TTree &tree)
{
    tree.setColumns({{.caption = "Keyword", .stretch = true},
                     {.caption = "Google monthly searches", .align = Qt::AlignRight, .sum = true},
                     {.caption = "Google", .align = Qt::AlignRight},
                     {.caption = "Bing", .align = Qt::AlignRight},
                     {.caption = "Web page"}});
    struct Row
    {
        const char *word;
        int searches, google;
        TChange change;
        int bing;
        const char *page;
    };
    const auto add = [&](const char *name, std::initializer_list<Row> rows) {
        TNode *group = tree.add({TCell{.text = name, .pictures = {zqStSkins::icon("main/mimetypes/site")}}});
        for (const Row &row : rows) {
            const QString page = row.page ? QString("https://www.fennick.example/") + row.page : QString();
            const QVariant none;
            // A zero in searches or Bing stands for no value and leaves the cell empty. The bar is
            // a share of 33100, the largest count below, so 9900 fills about 0.3 of it; a larger
            // count needs a new divisor.
            group->add({row.word, row.searches ? TCell{.value = row.searches, .bar = row.searches / 33100.0} : none,
                        TCell{.value = row.google, .change = row.change}, row.bing ? row.bing : none, TCell{.text = page, .link = page}});
        }
        group->setOpen(true);
    };
    add("Touring", {{"touring bikes", 9900, 4, {TChange::Up, 3}, 3, "touring/"},
                    {"bike panniers", 8100, 6, {TChange::Down, 1}, 5, "panniers/"},
                    {"waterproof panniers", 5400, 2, {}, 4, "panniers/dry/for-long-tours-in-the-rain-and-snow/"},
                    {"kids touring bike", 880, 11, {TChange::Added, 0}, 17, "kids/"}});
    // The last keyword has quotes, an equals sign, tags and an ampersand, which HTML, XML and CSV
    // each have to escape in their own way. It also has no page, hence no link.
    add("Workshop", {{"bike fitting", 14800, 18, {TChange::Down, 2}, 22, "workshop/fitting/"},
                     {"bike service near me", 33100, 12, {TChange::Up, 9}, 15, "workshop/"},
                     {"\"4=5\" <b>brakes</b> & bells", 0, 7, {}, 0, nullptr}});
    // Greek, Cyrillic, Hebrew, Arabic, Japanese and Hindi keywords show whether each form keeps
    // its encoding and text direction.
    add("Elsewhere", {{"ποδήλατα περιοδείας", 720, 9, {}, 4, "el/"}, {"велосипед для туризма", 3600, 5, {TChange::Up, 4}, 2, "ru/"},
                      {"אופני טיולים", 390, 1, {}, 1, "he/"}, {"دراجات الرحلات", 1300, 3, {}, 6, "ar/"},
                      {"ツーリング自転車", 6600, 8, {TChange::Down, 1}, 0, "ja/"}, {"टूरिंग साइकिल", 2400, 14, {}, 12, "hi/"}});
}

// Builds four stacked series of twelve weekly values. The stack grows from 5 + 7 + 11 + 8 = 31 to
// 16 + 12 + 11 + 1 = 40, the number found in describe().
void fillChart(PlotwiseImpl::TXChart &chart)
{
    const struct
    {
        const char *title, *color;
        std::initializer_list<int> values;
    } classes[] = {{"top 5", "#0A2A38", {5, 5, 6, 6, 7, 8, 8, 9, 10, 10, 12, 16}},
                   {"top 10", "#17607D", {7, 8, 7, 9, 8, 9, 10, 10, 9, 11, 12, 12}},
                   {"top 20", "#5C9BB3", {11, 11, 12, 11, 12, 11, 11, 12, 13, 12, 12, 11}},
                   {"top 30", "#B2D0DC", {8, 7, 7, 6, 7, 6, 6, 5, 5, 4, 3, 1}}};
    for (const auto &one : classes) {
        auto &bars = chart.NewSeries<PlotwiseImpl::TXBarSeries>();
        bars.title = one.title;
        bars.graphicProps.color = QColor(one.color);
        bars.multiBar = PlotwiseImpl::TXBarSeries::Stacked;
        // Every series starts again from the same day, so its values carry the same labels as the
        // others, from 6 October to 22 December. A series with fewer values would leave the last
        // stacks incomplete.
        QDate day(2026, 10, 6);
        for (const int value : one.values) {
            bars.AddY(value, day.toString("d MMM"));
            day = day.addDays(7);
        }
    }
}

template<class I>
void render(const Ref<IjxReport> &report, const QString &fileName)
{
    const auto renderer = report->Renderer<I>();
    renderer->SetFileName(fileName);
    renderer->Render();
    std::printf("%s\n", qPrintable(fileName));
}

} // namespace

int main(int argc, char **argv)
{
    const QDir folder(argc > 1 ? QString::fromLocal8Bit(argv[1]) : QString("."));
    // This creates the output folder as well, where brand() saves its logo.
    folder.mkpath("home");
    qputenv("SORVANE_HOME", QFile::encodeName(folder.absoluteFilePath("home"))); // the user's own settings stay as they are
    // Qt reads this when the application object is made, so it must be set before. No screen is
    // needed then.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    platform::Application application(argc, argv);
    try {
        // LoadSkin() answers with the text of the problem, empty when all went well. The skin
        // comes before fillTree(), which asks for one of its icons.
        const QString problem = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
        if (!problem.isEmpty())
            throw Exception(problem);
        brand(folder);
        const auto manager = core::manager<IreportManager>("jxReport");
        const auto report = manager->CreateReport("TreeAndChartSum");
        describe(report->GetData());
        TTree tree;
        fillTree(tree);
        const auto table = manager->DataSource<IreportDataSourceTree>();
        // A source is given its tree or chart first and then fills the report's data. Both have to
        // be filled before the first render() below, as all six forms are made from the same
        // report.
        table->SetTree(tree);
        table->Fill(report->GetData());
        PlotwiseImpl::TXChart chart;
        fillChart(chart);
        const auto picture = manager->DataSource<IreportDataSourceChart>();
        picture->SetChart(chart, {});
        picture->Fill(report->GetData());
        const QString name = folder.absoluteFilePath("Ranking Analysis");
        render<IreportRendererHTML>(report, name + ".htm");
        render<IreportRendererMHT>(report, name + ".mht");
        render<IreportRendererMSG>(report, name + ".msg");
        render<IreportRendererXML>(report, name + ".xml");
        render<IreportRendererCSV>(report, name + ".csv");
        render<IreportRendererExcel>(report, name + ".xls");
    } catch (const Exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
    return 0;
}
