/*
 * Feeds the controls of a report window with scan days, counts or rows and checks what they show
 * and tell. Children are found by object name, such as btnComp or Tree, and used without a check,
 * so renaming one breaks its test. The selector tests take their scans from weeks and their menu
 * choices from entries. The column tests go through the dialog and then carry the settings text
 * from one tree to another.
 */
#include "JXSEBaseDlg/ColumnOrder.h"
#include "JXSEBaseDlg/CompFrame.h"
#include "JXSEBaseDlg/ComparedBars.h"
#include "JXSEBaseDlg/SummaryInfo.h"
#include "JXSEDlg/ReportNodes.h"
#include "JXSEDlg/TreeCommon.h"
#include "PlotwiseImpl/Chart.h"
#include "print.h"
#include <QApplication>
#include <QMenu>
#include <QTimer>
#include <gtest/gtest.h>

using namespace JXSEBaseDlg;
using namespace JXSECmn;
using namespace JXSEDlg;

namespace {

QList<QDate> weeks(int count) // newest first
{
    QList<QDate> days;
    for (int i = 0; i < count; ++i)
        days += QDate(2026, 1, 20).addDays(-7 * i);
    return days;
}

// The menu never really opens, so aboutToShow is emitted by hand to let it bring its entries up to
// date. Without the separators an index counts the choices alone.
QList<QAction *> entries(const QWidget &frame, const char *button)
{
    QMenu *menu = frame.findChild<QToolButton *>(button)->menu();
    Q_EMIT menu->aboutToShow();
    QList<QAction *> found = menu->actions();
    found.removeIf([](QAction *action) { return action->isSeparator(); });
    return found;
}

} // namespace

TEST(CompareSelector, OffersWhatTheScansAllow)
{
    TCompFrame frame;
    frame.Init(weeks(1), {});
    EXPECT_FALSE(frame.findChild<QToolButton *>("btnNone")->isEnabled());
    // The six scans reach back to 16 December 2025, so the day asked for isn't among them. The
    // mode falls back to rcPrev, while the 3 beside it is kept.
    frame.Init(weeks(6), {rcDate, 3, QDate(2020, 1, 1)});
    EXPECT_EQ(frame.Choice(), (TComparison{rcPrev, 3})) << "that scan is gone";
    EXPECT_FALSE(entries(frame, "btnComp").last()->isEnabled()) << "the menu has all days";
    frame.AllowBest(false);
    frame.Init(weeks(7), {rcBest});
    EXPECT_EQ(frame.Choice().Mode, rcPrev);
    EXPECT_TRUE(entries(frame, "btnComp").last()->isEnabled());
}

TEST(CompareSelector, TellsEachNewChoiceOnce)
{
    const QList<QDate> days = weeks(8);
    TCompFrame frame;
    QList<TComparison> told;
    // Of the six actions below five are told, since the first click on btnComp changes nothing.
    // The second click returns from rcBest to days[2], the day chosen before.
    frame.OnChange = [&] { told += frame.Choice(); };
    frame.Init(days, {});
    frame.findChild<QToolButton *>("btnComp")->click();
    entries(frame, "btnComp")[1]->trigger();
    entries(frame, "btnBest")[2]->trigger();
    frame.findChild<QToolButton *>("btnComp")->click();
    entries(frame, "btnComp")[0]->trigger();
    // Triggering the last entry opens a modal dialog and doesn't return until that closes. The
    // timer is therefore set beforehand and fires in the dialog's own event loop.
    QTimer::singleShot(0, [] {
        QWidget *dialog = QApplication::activeModalWidget();
        EXPECT_FALSE(dialog->findChild<QToolButton *>("btnNext")->isEnabled()) << "the last scan isn't compared with itself";
        // Nine clicks are more than eight scans need, so the dialog has to stop at the oldest,
        // days[7].
        for (int i = 0; i < 9; ++i)
            dialog->findChild<QToolButton *>("btnPrev")->click();
        static_cast<QDialog *>(dialog)->accept();
    });
    entries(frame, "btnComp").last()->trigger();
    EXPECT_EQ(told, QList<TComparison>({{rcDate, 0, days[2]}, {rcBest, 3, days[2]}, {rcDate, 3, days[2]}, {rcPrev, 3}, {rcDate, 3, days[7]}}));
}

TEST(ChangeSummary, LeavesOutWhatIsZero)
{
    TChangeSummaryFrame strip;
    // The strip itself is never shown, so isVisible would be false for each label. isVisibleTo
    // asks whether the label would appear along with the strip.
    const auto shown = [&] {
        QStringList texts;
        for (const QLabel *label : strip.findChildren<QLabel *>()) {
            if (label->isVisibleTo(&strip) && !label->text().isEmpty())
                texts += label->accessibleName() + label->text();
        }
        return texts.join(u'|');
    };
    strip.Show({.UpDown = 5, .Down = 2}, {9, 0, 0, 4});
    EXPECT_EQ(shown(), "Changes summary:|Up & Down5|Down2|Videos4");
    strip.Show({.NotFound = 1});
    EXPECT_EQ(shown(), "Changes summary:");
    strip.Clear();
    EXPECT_EQ(shown(), "");
}

TEST(UrlLabel, LinksToWebPagesOnly)
{
    TUrlLabel label;
    label.SetUrl("https://a.test/?q=\"><b>");
    EXPECT_TRUE(label.text().contains("href=\"https://a.test/?q=&quot;&gt;&lt;b&gt;\""));
    label.SetUrl("file:///etc/passwd");
    EXPECT_FALSE(label.text().contains("href"));
}

TEST(Columns, AreMovedHiddenAndKeptButNeverTheFirst)
{
    const std::vector<zqStSkinTree::TColumn> columns{{.caption = "Keyword"}, {.caption = "A=1, \"B\""}, {.caption = "Page"}, {.caption = "Total"}};
    TTree tree;
    tree.setColumns(columns);
    tree.add({"tea", 1, 2, zqStSkinTree::TCell{.value = 3, .change = {.kind = zqStSkinTree::TChange::Up, .by = 2}}})->add({"-green", 4, 5, 6000});
    TClmnOrderDlg dialog(tree);
    TTree &list = *dialog.findChild<TTree *>("Tree");
    EXPECT_FALSE(dialog.findChild<QPushButton *>("btnUp")->isEnabled());
    // Both rows are unchecked, but row 0 is the first column and stays visible. Page, the third
    // row, then moves below Total.
    for (const int row : {0, 1})
        list.model()->setData(list.model()->index(row, 0), Qt::Unchecked, Qt::CheckStateRole);
    list.SetNodeFocused(list.Root()->shown()[2]);
    dialog.findChild<QPushButton *>("btnDown")->click();
    dialog.accept();
    // Total gets an unnamed column for its change, which is blank in the child row. The apostrophe
    // keeps a spreadsheet from reading -green as a formula.
    EXPECT_EQ(TreeToCSV(tree), "\"Keyword\",\"Total\",,\"Page\"\r\n\"tea\",\"3\",\"(▲2)\",\"2\"\r\n\"'-green\",\"6000\",,\"5\"\r\n");

    tree.Header().resizeSection(2, 222);
    tree.Sort(3, zqStSkinTree::stDesc);
    TTree other;
    other.setColumns(columns);
    // The added entries name an unknown column, try to hide the first one and give a width that is
    // no number. None may take effect, so Page keeps its 222.
    SetTreeColumnsSettings(other, GetTreeColumnsSettings(tree) + ",Width_Gone=5,Visible_Keyword=0,Width_Page=x");
    EXPECT_FALSE(other.isColumnHidden(0));
    EXPECT_TRUE(other.isColumnHidden(1));
    EXPECT_EQ(other.columnWidth(2), 222);
    EXPECT_EQ(other.Header().getSortColumn(3), zqStSkinTree::stDesc);

    // Two columns share a caption, so the settings must tell them apart by more than that, or
    // hiding the third would hide the second.
    TTree twins, sameTwins;
    for (TTree *each : {&twins, &sameTwins})
        each->setColumns({{.caption = "Keyword"}, {.caption = "Rival"}, {.caption = "Rival"}});
    twins.setColumnHidden(2, true);
    SetTreeColumnsSettings(sameTwins, GetTreeColumnsSettings(twins));
    EXPECT_FALSE(sameTwins.isColumnHidden(1));
    EXPECT_TRUE(sameTwins.isColumnHidden(2));
}

TEST(Columns, HiddenByTheDialogAreToldToWhoKeepsThem)
{
    TTree tree;
    tree.setColumns({{.caption = "Keyword"}, {.caption = "Bing"}});
    bool isHidden = false;
    // The state is read inside the handler, so the signal has to come after the column was hidden,
    // or a listener would store the old state.
    QObject::connect(&tree.Header(), &zqStSkinTree::TCustomHeader::Adjusted, [&] { isHidden = tree.isColumnHidden(1); });
    TClmnOrderDlg dialog(tree);
    TTree &list = *dialog.findChild<TTree *>("Tree");
    list.model()->setData(list.model()->index(1, 0), Qt::Unchecked, Qt::CheckStateRole);
    dialog.accept();
    EXPECT_TRUE(isHidden);
}

TEST(Changes, HaveTheirPictures)
{
    // A -1 on either side leaves nothing to compare. 5 after 0 is added and 0 after 5 removed.
    // With lowerIsBetter, 4 after 5 counts as up.
    const struct { qint64 value, compare; bool lowerIsBetter; TChangeImage expected; } cases[] = {
        {5, -1, false, ciNone}, {-1, 5, false, ciNone}, {0, 0, false, ciNone}, {5, 0, true, ciAdded}, {0, 5, true, ciRemoved},
        {5'000'000'000, 5, false, ciUp}, {4, 5, false, ciDown}, {4, 5, true, ciUp}, {6, 5, true, ciDown}};
    for (const auto &c : cases)
        EXPECT_EQ(GetChangesImageIndex(c.value, c.compare, c.lowerIsBetter), c.expected) << c.value << " after " << c.compare;
}

TEST(ComparedBars, CountTheSameQueriesOfBothScans)
{
    using Counts = QList<TComparedCount>;
    const QDate day(2026, 12, 28), earlier = day.addDays(-1);
    const TComparedDays previous{.Mode = rcPrev}, none, dated{.Mode = rcNone, .Last = day};
    // Each pair is the latest count and the earlier one, and the earlier is drawn first: {5, 3}
    // and {7, 0} give 3 and 12. If only some queries have both numbers, the rest are left out of
    // both sums, hence 3 and 5. Without a comparison, a gap makes the bar incomplete only if the
    // other bar has a count there.
    const struct { const char *what; TComparedDays days; Counts bar, other; QString drawn; } cases[] = {
        {"both known", previous, {{5, 3}, {7, 0}}, {{1, 1}, {1, 1}}, "bar 3 12"},
        {"a query is new", previous, {{5, 3}, {100}}, {{1, 1}, {1}}, "bar (incomplete) 3 5"},
        {"one failed this time", previous, {{5, 3}, {{}, 100}}, {{1, 1}, {1, 1}}, "bar (incomplete) 3 5"},
        {"a new site", previous, {{5}, {7}}, {{1, 1}, {1, 1}}, "bar - 12"},
        {"an engine that never tells", none, {{5}, {}}, {{1}, {}}, "bar 5"},
        {"an engine that failed for one site", none, {{5}, {}}, {{1}, {1}}, "bar (incomplete) 5"},
        {"one failed this time, and has an earlier number", dated, {{5, {}, day}, {7, {}, earlier}}, {{1}, {1}}, "bar (" + FormatDateShort(earlier) + ") 12"},
        {"nothing known", none, Counts(1), Counts(1), "bar -"},
        {"less than nothing", none, {{5}, {-7}}, {{1}, {1}}, "bar -2"}};
    for (const auto &c : cases) {
        PlotwiseImpl::TXChart chart;
        BuildComparedBars(chart, c.days, {{"bar", c.bar}, {"other", c.other}});
        // Each series adds its value, or a dash where the point has NoColor. Only points[0], the
        // first bar, is checked.
        QString drawn = chart.Series(0).points[0].label;
        for (int i = 0; i < chart.SeriesCount(); ++i) {
            const PlotwiseImpl::TXPoint &point = chart.Series(i).points[0];
            drawn += u' ' + (point.color == PlotwiseImpl::NoColor ? QString("-") : QString::number(point.y));
        }
        EXPECT_EQ(drawn, c.drawn) << c.what;
    }
}
