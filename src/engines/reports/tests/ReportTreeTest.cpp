#include "definitions.h"
#include "jxReportTree/Sources.h"
#include "print.h"
#include "zqStSkinTree/TreeCtrl.h"
#include "zqStSkins/Pictures.h"
#include <gmock/gmock.h>

using namespace jxReport;
using namespace testing_reports;
using jxReportTree::IreportDataSourceTree;
using jxReportTree::IrenderedReportTree;
using zqStSkinTree::TCell;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace {

QString shown(const TTree &tree, const TNode &parent)
{
    QString text;
    for (const TNode *node : parent.shown()) {
        QStringList cells;
        for (int column = 0; column < int(tree.Items().columns().size()); ++column) {
            const TCell cell = tree.Items().cell(*node, column);
            cells << cell.text + (cell.link.isEmpty() ? QString() : " -> " + cell.link);
        }
        text += '[' + cells.join('|') + shown(tree, *node) + ']';
    }
    return text;
}

} // namespace

TEST(ReportTree, TakesATreeAsItIsSeenAndShowsItAgain)
{
    QPixmap red(16, 16), green(16, 16);
    red.fill(Qt::red);
    green.fill(Qt::green);
    TTree tree;
    tree.setColumns({{.caption = "Keyword", .stretch = true}, {.caption = "Hidden", .visible = false}, {.caption = "Position"},
                     {.caption = "Position", .align = Qt::AlignRight}, {.caption = "Seen"}});
    TNode *engine = tree.add({"it's"});
    engine->add({TCell{.text = "b", .pictures = {red, green}, .link = "http://b.test"}, "secret",
                 TCell{.value = 4321, .change = {.kind = zqStSkinTree::TChange::Up, .by = 3}}});
    engine->add({TCell{.text = "a", .pictures = {red}, .link = "javascript://%0aalert(1)"}, "secret", 7.5, "second", QDate(2026, 12, 5)});
    engine->add({"c", "", "", "", QDateTime(QDate(2026, 12, 5), QTime(14, 5, 9))});
    engine->add({"filtered"});
    tree.Items().setFilter([](const TNode &row) { return row.value(0).toString() != "filtered"; });
    tree.Sort(0);

    writeDefinitions({{"r", "<transform/><render><tree render:from='tree'/></render>"}});
    const auto report = newReport("r");
    const auto source = core::manager<IreportManager>("jxReport")->DataSource<IreportDataSourceTree>();
    source->SetTree(tree);
    source->Fill(report->GetData());
    source->Fill(report->GetData());
    int images = 0;
    for (auto row = report->GetData()->Table("report_images")->FirstRow(); row; row = row->NextRow())
        ++images;
    EXPECT_EQ(images, 2) << "each once";

    tree.add({TCell{.text = "found", .translate = true}});
    source->Fill(report->GetData());
    EXPECT_THAT(query<jxFactory::IXmlObject>(report->GetData())->GetNode().EvalExpression("//text[@render_nodetext=\": _('found')\"]").GetAsNodeSet(),
                testing::SizeIs(1));

    TTree copy;
    query<IrenderedReportTree>(report->Renderer<IreportRendererTree>()->Render())->ShowIn(copy);
    EXPECT_EQ(shown(copy, *copy.Root()), "[found|||][it's|||[a|7.5|second|2026-12-05][b -> http://b.test|4321 (▲3)||][c|||2026-12-05 14:05]]");
}
