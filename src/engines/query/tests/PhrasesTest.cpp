/*
 * Checks the list of phrases, from the merging of new ones with those already there to the frame
 * and its edit dialog. Most tests open a TPhraseFrame through the fixture, trigger its actions by
 * name and read back the rows that are shown. An action that opens a modal dialog doesn't return
 * until it is closed, so the steps for the dialog are handed to inDialog beforehand. The shown
 * order is sorted, while Phrases() has its own, which still holds deleted phrases.
 */
#include "JXSEPhrases/uPhraseFrame.h"
#include "modal.h"
#include "painted.h"
#include "print.h"
#include "platform/system/Files.h"
#include <QClipboard>
#include <QFileDialog>
#include <QMessageBox>
#include <QTemporaryDir>
#include <QTest>
#include <gmock/gmock.h>

using namespace JXSEPhrases;
using testing::ElementsAre;
using zqStSkinTree::TNode, zqStSkinTree::TTree;

namespace {

TEST(Phrases, NewOnesMergeWithThoseThatAreThere)
{
    const TPhrase shop{.Text = "shop.test", .Description = "Shop", .Mark = 3, .Checked = false, .Mirrors = {"shop.example"}, .Id = 7};
    // Gives an altered copy, so that an expected phrase states only how it differs from the stored
    // one.
    const auto changed = [&](auto change) { TPhrase phrase = shop; change(phrase); return phrase; };
    // A known phrase that comes in again gets checked, but its mark stays 3, not 5, and it doesn't
    // count as changed. A new description does. A deleted phrase takes over all that is new and
    // loses its mark and mirrors, but keeps id 7 and so is Changed, not Added. Case and the way
    // accents are composed make no difference, and the first spelling stays.
    const struct { const char *what; TPhrases list, incoming, expected; } cases[] = {
        {"known: only checked", {shop}, {{.Text = "SHOP.test", .Mark = 5}}, {changed([](TPhrase &p) { p.Checked = true; })}},
        {"new description", {shop}, {{.Text = "shop.test", .Description = "Store", .Checked = false}},
         {changed([](TPhrase &p) { p.Description = "Store", p.State = TPhrase::Changed; })}},
        {"deleted: back under its id", {changed([](TPhrase &p) { p.State = TPhrase::Deleted; })}, {{.Text = "Shop.test"}},
         {{.Text = "Shop.test", .Id = 7, .State = TPhrase::Changed}}},
        {"twice in one go", {}, {{.Text = "a"}, {.Text = "A", .Mark = 1}}, {{.Text = "a", .Mark = 1, .State = TPhrase::Added}}},
        {"written otherwise", {}, {{.Text = "İzmir phở"}, {.Text = "izmir pho\u031B\u0309"}}, {{.Text = "İzmir phở", .State = TPhrase::Added}}},
    };
    for (auto c : cases) {
        EXPECT_TRUE(MergePhrases(c.list, c.incoming)) << c.what;
        EXPECT_TRUE(c.list == c.expected) << c.what;
    }
    TPhrases pages{{.Text = "/thé"}};
    // With the last argument the texts are compared as addresses: %C3%A9 is the same as é, but the
    // case of a path counts, so only /Thé is new.
    MergePhrases(pages, {{.Text = "/th%C3%A9"}, {.Text = "/Thé"}}, INT_MAX, true);
    EXPECT_EQ(pages.size(), 2);
    TPhrases sites{{.Text = "www.rival.test"}};
    MergePhrases(sites, {{.Text = "Rival.test"}, {.Text = "shop.rival.test"}, {.Text = "rival.test/Shop"}, {.Text = "rival.test/shop"}}, INT_MAX, true);
    EXPECT_EQ(sites.size(), 4);
}

// Holds one open list at a time. The tree belongs to the frame, so the pointer is good only until
// the next call of open.
class PhraseList : public testing::Test
{
protected:
    void open(TPhraseFrameConfig config, const TPhrases &phrases)
    {
        config.PluginName = "Test";
        config.Dialog.Caption = "Phrases";
        list = std::make_unique<TPhraseFrame>(config);
        // Set before the phrases, so that a limit reached while they are loaded is counted too.
        list->OnLimit = [this] { ++limits; };
        list->SetPhrases(phrases);
        list->show();
        tree = list->findChild<TTree *>();
    }
    QStringList rows() const // checked ones with a plus
    {
        // Lets pending events run first, so that the rows are read after the list has caught up.
        QCoreApplication::processEvents();
        QStringList texts;
        for (const auto *row : tree->Root()->shown())
            texts += (row->check() == Qt::Checked ? "+" : "") + tree->Items().cell(*row, 0).text;
        return texts;
    }
    void run(const char *action) { control<QAction>(*list, action).trigger(); }

    std::unique_ptr<TPhraseFrame> list;
    TTree *tree = nullptr;
    int limits = 0;
};

TEST_F(PhraseList, LinesKeepTheirMarksAndSortByThem)
{
    open({.Dialog = {.MultiEdit = true}}, {{.Text = "stored", .Description = "kept", .Id = 1}});
    // Only the first column counts, without its blanks, and the empty line is skipped. "Zebra"
    // repeats "zebra", which leaves two new phrases. The tag has to stay as plain text.
    QApplication::clipboard()->setText(" zebra \t5,400\r\n\r\n<b>緑茶\r\nZebra");
    inDialog("Phrases", [](QDialog &dialog) {
        // The mark goes to the line with the cursor, the first one. The blank typed into it
        // afterwards must not cost it the mark.
        control<QPlainTextEdit>(dialog, "MultiEdit").moveCursor(QTextCursor::Start);
        control<QAbstractButton>(dialog, "btnMark257").click();
        control<QPlainTextEdit>(dialog, "MultiEdit").insertPlainText(" ");
        // The answer has to be ready before reject, which asks for confirmation. After a No the
        // dialog stays open, and Ok still works.
        answer("Confirmation", QDialogButtonBox::No);
        dialog.reject(); // by Escape, say
        press(dialog, QDialogButtonBox::Ok);
    });
    run("acPasteClipboard");
    // "zebra" would be last by the alphabet, but marked phrases come first.
    EXPECT_THAT(rows(), ElementsAre("+zebra", "+<b>緑茶", "+stored"));

    tree->SetNodeFocused(tree->Root()->shown()[2]);
    inDialog("Phrases", [](QDialog &dialog) {
        // The text of this stored phrase is locked, but its mark can still be changed, which alone
        // makes it Changed.
        EXPECT_TRUE(control<QPlainTextEdit>(dialog, "MultiEdit").isReadOnly());
        control<QAbstractButton>(dialog, "btnMark4").click();
        press(dialog, QDialogButtonBox::Ok);
    });
    run("aEdit");
    EXPECT_TRUE(list->Phrases()[0] == (TPhrase{.Text = "stored", .Description = "kept", .Mark = 4, .Id = 1, .State = TPhrase::Changed}));
    run("aUnCheckAll");
    // Of the two marked phrases only the one with 257 is checked by this, not "stored" with its 4.
    run("aCheckImage");
    EXPECT_THAT(rows(), ElementsAre("+zebra", "stored", "<b>緑茶"));
}

TEST_F(PhraseList, SpreadsheetsAreOfferedForImport)
{
    open({.Dialog = {.MultiEdit = true}}, {});
    QTemporaryDir folder;
    // The quoted cell contains the character that separates the columns and must stay whole.
    // Neither the heading nor the number of searches may become a phrase.
    platform::writeFile(folder.filePath("keywords.csv"), "Keyword;Searches\r\n\"tea; green\";5400\r\n");
    inDialog("Open", [&](QDialog &dialog) {
        auto &files = dynamic_cast<QFileDialog &>(dialog);
        // Takes the patterns out of the brackets of "name (*.a *.b)". The filter chosen at the
        // start has to let a .csv file show.
        EXPECT_TRUE(QDir::match(files.selectedNameFilter().section('(', 1).chopped(1).split(' '), "keywords.csv")) << "hidden";
        control<QLineEdit>(dialog, "fileNameEdit").setText(folder.filePath("keywords.csv"));
        // Prepared within the first dialog, as the second one opens only once Open is pressed.
        inDialog("Phrases", [](QDialog &phrases) { press(phrases, QDialogButtonBox::Ok); });
        press(dialog, QDialogButtonBox::Open);
    });
    run("acImportFromFile");
    EXPECT_THAT(rows(), ElementsAre("+tea; green"));
}

TEST(PhraseDialog, TakesTheKeywordsOfRowsPastedFromASpreadsheet)
{
    TPhraseEditForm dialog({.MultiEdit = true});
    auto &lines = control<QPlainTextEdit>(dialog, "MultiEdit");
    // In the first rows the heading tells that the keywords are in the second column. The others
    // have no heading, and there the column with the text is taken rather than the numbers. Quotes
    // around only a part of a cell belong to the phrase.
    for (const char *rows : {"Group\tKeyword\nTea\tgreen tea\nTea\toolong\n", "\"loose leaf\" tea\t7\nred cup\t5"}) {
        QApplication::clipboard()->setText(rows);
        lines.paste();
    }
    EXPECT_EQ(lines.toPlainText(), "green tea\noolong\n\"loose leaf\" tea\nred cup");
}

// Without painting it whole, the old text would stay beside the moved one.
TEST(PhraseDialog, PaintsTheNameAnewBesideItsMark)
{
    TPhraseEditForm dialog(TPhraseEditConfig{}, {{.Text = "www.shop.test"}});
    dialog.show();
    auto &name = control<QLineEdit>(dialog, "NameEdit");
    // A window that isn't on the screen yet gets no painting, and the check would have nothing to
    // measure.
    ASSERT_TRUE(QTest::qWaitForWindowExposed(&dialog));
    for (const char *mark : {"btnMark3", "btnMark-1"})
        EXPECT_EQ(painted(name, [&] { control<QToolButton>(dialog, mark).click(); }).boundingRect(), name.rect()) << mark;
}

TEST_F(PhraseList, NothingChecksMoreThanTheLimit)
{
    open({.MaxCheckCount = 2}, {{.Text = "c"}, {.Text = "b"}, {.Text = "a"}});
    // The two checks go to the first rows in sorted order, not to "c" and "b", which were given
    // first.
    EXPECT_THAT(rows(), ElementsAre("+a", "+b", "c"));
    list->AddPhrases({{.Text = "d"}});
    run("aCheckAll");
    tree->SetNodeFocused(tree->Root()->shown()[2]);
    QTest::keyClick(tree, Qt::Key_Space);
    EXPECT_THAT(rows(), ElementsAre("+a", "+b", "c", "d"));
    // One for each attempt that went over the limit: loading three phrases, adding "d", checking
    // all, and the space bar on "c".
    EXPECT_EQ(limits, 4);
}

TEST_F(PhraseList, TakesAPhraseWithMoreBlanksForTheSame)
{
    open({}, {{.Text = "green tea"}});
    list->AddPhrases({{.Text = " Green   tea "}, {.Text = "black  tea"}});
    EXPECT_THAT(rows(), ElementsAre("+black tea", "+green tea"));
}

TEST_F(PhraseList, ShowsCheckedOnlyUntilTheLastIsUnchecked)
{
    open({}, {{.Text = "a"}, {.Text = "b", .Checked = false}, {.Text = "c"}});
    list->SetCheckedOnly(true);
    EXPECT_THAT(rows(), ElementsAre("+a", "+c"));
    // Unchecking "a" takes its row out of view and leaves the focus on "c", so the same key works
    // for that one next. With nothing checked the view would be empty, and it goes back to all
    // rows.
    QTest::keyClick(tree, Qt::Key_Space);
    EXPECT_THAT(rows(), ElementsAre("+c"));
    QTest::keyClick(tree, Qt::Key_Space);
    EXPECT_THAT(rows(), ElementsAre("a", "b", "c"));
    EXPECT_FALSE(list->CheckedOnly());
}

// Whoever wants to keep the history of many keywords unchecks them, and a click each is too much.
TEST_F(PhraseList, TheSpaceBarChecksAllSelectedRows)
{
    open({.MaxCheckCount = 3}, {{.Text = "a"}, {.Text = "b", .Checked = false}, {.Text = "c"}, {.Text = "d"}});
    // Gives the focus to the last of the places, selects them all and presses the space bar once.
    const auto selected = [this](std::initializer_list<size_t> places) {
        std::vector<TNode *> nodes;
        for (const size_t place : places)
            nodes.push_back(tree->Root()->shown()[place]);
        tree->SetNodeFocused(nodes.back());
        tree->setSelected(nodes);
        QTest::keyClick(tree, Qt::Key_Space);
        return rows();
    };
    // "c" and the focused "d" are checked and "b" isn't; all three end up unchecked, not each one
    // reversed.
    EXPECT_THAT(selected({1, 2, 3}), ElementsAre("+a", "b", "c", "d"));
    // Now the focused "d" is unchecked, so the rows are checked from the top until the limit of 3
    // leaves "d" out. That is the one call of OnLimit.
    EXPECT_THAT(selected({0, 1, 2, 3}), ElementsAre("+a", "+b", "+c", "d"));
    EXPECT_EQ(limits, 1);
    list->SetCheckedOnly(true);
    EXPECT_THAT(selected({0, 1}), ElementsAre("+c"));
}

TEST_F(PhraseList, DeletingAsksUntilItIsSwitchedOffForTheProject)
{
    const TPhrases stored{{.Text = "a", .Id = 1}, {.Text = "b", .Id = 2}, {.Text = "c", .Id = 3}};
    open({.DataType = "keyword", .ProjectId = 1}, stored);
    inDialog("Confirm", [](QDialog &box) {
        box.findChild<QCheckBox *>()->setChecked(true);
        press(box, QDialogButtonBox::Ok);
    });
    run("aDelete");
    // No dialog is prepared for this one: the box ticked in the first must have switched the
    // question off.
    run("aDelete");
    EXPECT_THAT(rows(), ElementsAre("+c"));
    // A stored phrase stays in Phrases() as Deleted, although its row is gone.
    EXPECT_EQ(list->Phrases()[1].State, TPhrase::Deleted);

    // Another project, for which the question still has to come.
    open({.DataType = "keyword", .ProjectId = 2}, stored);
    run("aSelectAll");
    inDialog("Confirm", [](QDialog &box) {
        EXPECT_TRUE(static_cast<QMessageBox &>(box).text().endsWith("\n\na\nb\nc")) << "also those that are out of view";
        // Return presses the default button, which therefore can't be the one that deletes.
        QTest::keyClick(&box, Qt::Key_Return);
    });
    run("aDelete");
    EXPECT_EQ(rows().size(), 3) << "Enter takes no history away";
}

} // namespace
