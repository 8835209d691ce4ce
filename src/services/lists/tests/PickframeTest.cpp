/*
 * Tests a frame that lets the user check rows in a tree, working through the real widgets, menus
 * and dialogs that it builds. A test first fills a fresh frame with items, then calls show(),
 * which passes the options and initializes it; after that it presses keys, triggers menu entries
 * or types into the filter. Results are read back as the captions the tree shows and the ids the
 * frame reports as checked. Modal dialogs block the call that opens them, so their answers are
 * queued beforehand.
 */
#include "Pickframe/Pickframe.h"
#include "core/Coreinst.h"
#include "print.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QInputDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>
#include <QTest>
#include <QTextDocumentFragment>
#include <QTimer>
#include <gtest/gtest.h>

using namespace Pickframe;
using namespace Qt::StringLiterals;
using zqStSkinTree::TNode;
using zqStSkinTree::TTree;

namespace {

class SelectionFrame : public testing::Test
{
protected:
    // Items go in before show() initializes the frame. The country is written after the extra
    // values are copied, so it replaces a "column1_data" passed in them.
    void add(const QString &id, const QString &caption, const QString &country, const QMap<QString, QString> &more = {})
    {
        IFrameItem *const item = m_frame->NewItem();
        item->Id = id;
        item->Caption = caption;
        item->Values = more;
        item->Values["column1_data"] = country;
    }
    // Ids 1 to 4 follow the order of insertion, which tests without a sort option rely on.
    // Grouped, Google and Bing fall under Major, Seznam and Baidu under Minor.
    void addEngines(bool grouped = false)
    {
        const QMap<QString, QString> major{{"group", "Major"}}, minor{{"group", "Minor"}}, none;
        add("1", "Google", "USA", grouped ? major : none);
        add("2", "Bing", "USA", grouped ? major : none);
        add("3", "Seznam", "Czechia", grouped ? minor : none);
        add("4", "Baidu", "China", grouped ? minor : none);
    }
    // Initializes the frame without putting it on screen; a test that needs real geometry must
    // also call m_frame->show().
    void show(const QVariantMap &options = {})
    {
        m_frame->SetValue("option://column.names", "Engine,Country");
        // Runs after the column names are set, so a test can override them, and before
        // Initialize(), so that the frame starts with these options.
        for (auto option = options.begin(); option != options.end(); ++option)
            m_frame->SetValue("option://" + option.key(), *option);
        m_frame->SetMethod("events://onchange", [this] { ++m_changes; });
        m_frame->Initialize();
        // Reset last, so that changes reported during Initialize() don't count and a test sees
        // those from its own actions.
        m_changes = 0;
    }

    TTree &tree() const { return *m_frame->findChild<TTree *>(); }
    // Searches depth first through the rows on show and returns the first with this caption in
    // column 0. A row hidden by the filter gives null, so callers that dereference the result must
    // name a visible one.
    TNode *row(const QString &caption, const TNode *parent = nullptr) const
    {
        for (TNode *each : (parent ? parent : tree().Root())->shown()) {
            if (tree().Items().cell(*each, 0).text == caption)
                return each;
            if (TNode *const below = row(caption, each))
                return below;
        }
        return nullptr;
    }
    void press(const QString &caption) const // the key that checks it
    {
        // The key goes to the tree as a whole, so the node has to be focused first to be the one
        // that is toggled.
        tree().SetNodeFocused(row(caption));
        QTest::keyClick(&tree(), Qt::Key_Space);
    }
    // Flattens the tree depth first, each group right before its rows: Major holding only Google
    // gives {"Major", "Google"}.
    QStringList shown(const TNode *parent = nullptr) const
    {
        QStringList captions;
        for (const TNode *each : (parent ? parent : tree().Root())->shown())
            captions << tree().Items().cell(*each, 0).text << shown(each);
        return captions;
    }

    // Opens a button's menu and answers its entries, or takes the one at the end of the path.
    QStringList menu(const char *button, const QStringList &path = {}) const
    {
        QMenu *menu = m_frame->findChild<QPushButton *>(button)->menu();
        // The menu never pops up here, so the signal is sent by hand to run whatever the frame
        // does on opening it. Submenus get no signal of their own; their entries must exist by
        // then.
        Q_EMIT menu->aboutToShow();
        for (const QString &text : path) {
            const auto actions = menu->actions();
            const auto action = std::ranges::find(actions, text, &QAction::text);
            // A missing entry comes back as text, so a comparison with the expected entries fails
            // with its name in the output.
            if (action == actions.end())
                return {"no " + text};
            menu = (*action)->menu();
            // An entry without a submenu ends the walk: it is triggered and the list stays empty.
            // If the path ends at a submenu, that submenu's entries are returned instead.
            if (!menu) {
                (*action)->trigger();
                return {};
            }
        }
        QStringList texts;
        for (const QAction *action : menu->actions())
            texts << (action->isSeparator() ? u"-"_s : action->text());
        return texts;
    }

    // The fixture owns the frame. GoogleTest builds a new fixture for each test, so no items,
    // options or check marks carry over.
    const std::unique_ptr<IPickframe> m_frame{core::manager<IPickframeFactory>(u"Pickframe"_s)->CreateFrame()};
    int m_changes = 0;
};

TEST_F(SelectionFrame, SortsFromAToZ)
{
    add("1", "b", {});
    add("2", "z", {}, {{"image", "0"}});
    add("3", "a", {});
    add("4", "c", {}, {{"group", "G"}});
    show({{"init.sort", 2}, {"groups.expanded", true}});
    // Rows "a" and "b" are in order, but "z" with image "0" comes before them and group "G" after
    // them. Sorting downwards swaps just "a" and "b"; the other two keep their places.
    EXPECT_EQ(shown(), (QStringList{"z", "a", "b", "G", "c"}));
    tree().Sort(0, zqStSkinTree::stDesc);
    EXPECT_EQ(shown(), (QStringList{"z", "b", "a", "G", "c"}));
}

TEST_F(SelectionFrame, AsksItsCallerForTheOrder)
{
    for (const int type : {1, 2}) {
        const std::unique_ptr<IPickframe> frame(core::manager<IPickframeFactory>(u"Pickframe"_s)->CreateFrame());
        for (const char *name : {"b", "first", "a"})
            frame->NewItem()->Caption = name;
        frame->SetValue("option://init.sort", type);
        frame->SetMethod("events://item_compare", [](const IFrameItem &a, const IFrameItem &b, int, int sortType, int &result) {
            // An empty key sorts before the others, so "first" leads although by its caption it
            // would follow "a" and "b". This shows that the callback's order is the one used.
            const auto key = [](const IFrameItem &item) { return item.Caption == u"first" ? QString() : item.Caption; };
            result = key(a).compare(key(b)) * (sortType == 2 ? -1 : 1);
        });
        frame->Initialize();
        const TTree &tree = *frame->findChild<TTree *>();
        EXPECT_EQ(tree.Items().cell(*tree.Root()->shown()[0], 0).text, u"first") << type;
        EXPECT_EQ(tree.Header().getSortColumn(0), zqStSkinTree::stASC) << type;
    }
}

TEST_F(SelectionFrame, ChecksWhatTheFilterShows)
{
    addEngines(true);
    show({{"filter.show", true}});
    auto &filter = *m_frame->findChild<QLineEdit *>("edFilter");
    filter.setText("GOO");
    // The filter ignores case, and the group stays on show above its matching row.
    EXPECT_EQ(shown(), (QStringList{"Major", "Google"}));
    // Checking a group reaches just the rows that the filter shows: Bing is in Major too, but
    // stays unchecked.
    press("Major");
    EXPECT_EQ(m_frame->GetChecked(), QStringList{"1"});
    filter.setText("china");
    // "china" is found in Baidu's country, so the filter looks beyond the caption column.
    EXPECT_EQ(shown(), (QStringList{"Minor", "Baidu"}));
    filter.setText("a<b");
    EXPECT_EQ(shown(), QStringList());
    const auto told = m_frame->findChild<QTreeView *>("SelectTree")->viewport()->findChild<QLabel *>();
    // The label holds rich text, so the "<" typed by the user must be escaped to survive the
    // conversion back to plain text.
    EXPECT_EQ(QTextDocumentFragment::fromHtml(told->text()).toPlainText(), "Nothing matches \"a<b\".");
    filter.setText("major");
    // A match on the group's own caption brings back all its rows. Google is checked and Bing
    // isn't, so the next press clears the group and the one after checks both.
    EXPECT_EQ(shown(), (QStringList{"Major", "Google", "Bing"}));
    press("Major"); // half checked
    EXPECT_EQ(m_frame->GetChecked(), QStringList());
    press("Major");
    EXPECT_EQ(m_frame->GetChecked(), (QStringList{"1", "2"}));
    // Three presses make three events, however many rows each one changed; typing in the filter
    // adds none.
    EXPECT_EQ(m_changes, 3);
}

TEST_F(SelectionFrame, ClosesTheGroupsThatItsFilterHasOpened)
{
    addEngines(true);
    show({{"filter.show", true}, {"groups.expanded", false}, {"groups.expand_first", true}});
    const auto opened = [this] { return std::pair(row("Major")->isOpen(), row("Minor")->isOpen()); };
    auto &filter = *m_frame->findChild<QLineEdit *>("edFilter");
    EXPECT_EQ(opened(), std::pair(true, false));
    // Two texts in a row matter: when "ba" arrives, Minor is already open because of "b", and that
    // must not be remembered as its state from before the filter.
    for (const char *text : {"b", "ba"}) {
        filter.setText(text);
        EXPECT_TRUE(row("Minor")->isOpen());
    }
    filter.clear();
    EXPECT_EQ(opened(), std::pair(true, false));
}

TEST_F(SelectionFrame, KeepsTheKeysOfItsFilterFromTheDialog)
{
    addEngines();
    show({{"filter.show", true}});
    QDialog dialog;
    m_frame->setParent(&dialog);
    (new QPushButton("OK", &dialog))->setDefault(true);
    // Searching direct children only finds the OK button and not one of the frame's own push
    // buttons.
    QObject::connect(dialog.findChild<QPushButton *>({}, Qt::FindDirectChildrenOnly), &QPushButton::clicked, &dialog, &QDialog::accept);
    dialog.show();
    auto &filter = *m_frame->findChild<QLineEdit *>("edFilter");
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    filter.setFocus();
    QTest::keyClicks(&filter, "bing");
    QTest::keyClick(&filter, Qt::Key_Return);
    EXPECT_EQ(shown(), QStringList{"Bing"});
    // The first Escape empties the filter and leaves the dialog open; with nothing left to clear,
    // the second one closes it. The Return before must not press the default OK button either, or
    // the dialog would be gone by the visibility check.
    QTest::keyClick(&filter, Qt::Key_Escape);
    EXPECT_EQ(shown().size(), 4);
    EXPECT_TRUE(dialog.isVisible());
    QTest::keyClick(&filter, Qt::Key_Escape);
    EXPECT_FALSE(dialog.isVisible());
    // A QObject deletes its children, so the frame must leave the dialog before that goes out of
    // scope, or it would be deleted there and again by m_frame.
    m_frame->setParent(nullptr);
}

TEST_F(SelectionFrame, ShowsOnlyCheckedRowsWhileThereAreSome)
{
    addEngines();
    show();
    m_frame->SetChecked({"2", "4", "gone"});
    // No item has the id "gone", so it isn't counted.
    EXPECT_EQ(m_frame->GetValue("property://checked.count"), 2);
    m_frame->SetShowOnlyChecked(true);
    EXPECT_EQ(shown(), (QStringList{"Bing", "Baidu"}));
    press("Bing");
    EXPECT_EQ(shown(), QStringList{"Baidu"});
    // Unchecking the last row would leave an empty list, so the mode switches itself off and all
    // four rows return.
    press("Baidu");
    EXPECT_FALSE(m_frame->GetShowOnlyChecked());
    EXPECT_EQ(shown().size(), 4);

    press("Bing");
    m_frame->SetShowOnlyChecked(true);
    // Unlike a group checked under a filter, Check All also reaches the rows hidden by this mode:
    // one is on show, four get checked.
    menu("btnCheck", {"Check All"});
    EXPECT_EQ(m_frame->GetChecked().size(), 4);
    EXPECT_EQ(shown().size(), 4);
}

TEST_F(SelectionFrame, ChecksOneRowAlone)
{
    addEngines(true);
    show({{"select.mode", 3}, {"groups.expanded", true}});
    press("Google");
    press("Baidu");
    press("Baidu");
    press("Major");
    // In this mode Baidu replaces Google, a second press on Baidu doesn't uncheck it, and pressing
    // a group changes nothing.
    EXPECT_EQ(m_frame->GetChecked(), QStringList{"4"});
}

TEST_F(SelectionFrame, ChecksByTheValuesOfAColumn)
{
    addEngines();
    show({{"favorite.columns", "Country,Nowhere"}, {"favorite.Country", "USA,-,France"}, {"fav.other_name.Country", "Others"},
          {"row.limit", 1}});
    // "Nowhere" is no column of the frame, so it gets no entry.
    EXPECT_EQ(menu("btnCheck"), (QStringList{"Check All", "Check by Country"}));
    EXPECT_EQ(menu("btnCheck", {"Check by Country"}), (QStringList{"USA", "-", "France", "-", "Others"}));
    // Others gathers the values not listed as favorites, here China and Czechia. With a row limit
    // of 1 the first stays and the rest move into the More... submenu.
    EXPECT_EQ(menu("btnCheck", {"Check by Country", "Others"}), (QStringList{"China", "More..."}));
    menu("btnCheck", {"Check by Country", "USA"});
    EXPECT_EQ(m_frame->GetChecked(), (QStringList{"1", "2"}));
    menu("btnCheck", {"Check by Country", "Others", "More...", "Czechia"});
    // Choosing a value replaces the earlier check marks: rows 1 and 2 from USA are gone.
    EXPECT_EQ(m_frame->GetChecked(), QStringList{"3"});
}

TEST_F(SelectionFrame, KeepsCheckMarksWhenGroupedAnew)
{
    addEngines();
    m_frame->SetMethod("events://change_group", [this](const QString &id, const QList<IFrameItem *> &items) {
        // Grouping rewrites each item's "group" value; the empty string puts the item back at the
        // top level. The country stays in the item's values even though its column is dropped
        // below.
        for (IFrameItem *item : items)
            item->Values["group"] = id == u"2" ? item->Values["column1_data"] : QString();
        m_frame->SetValue("option://column.names", "Engine");
    });
    show({{"groupby.columns", "\"1=By name\",\"2=By country\""}, {"filter.show", true}});
    m_frame->SetChecked({"1", "3"});
    EXPECT_EQ(menu("btnGroupBy"), (QStringList{"By name", "By country"}));
    menu("btnGroupBy", {"By country"});
    EXPECT_EQ(shown(), (QStringList{"USA", "Google", "Bing", "Czechia", "Seznam", "China", "Baidu"}));
    EXPECT_EQ(tree().Items().columns().size(), 1u);
    EXPECT_EQ(m_frame->GetChecked(), (QStringList{"1", "3"}));
    EXPECT_EQ(m_frame->findChild<QPushButton *>("btnGroupBy")->text(), u"By country");

    m_frame->findChild<QLineEdit *>("edFilter")->setText("usa");
    menu("btnGroupBy", {"By name"});
    menu("btnGroupBy", {"By country"});
    EXPECT_EQ(shown(), (QStringList{"USA", "Google", "Bing"}));
    EXPECT_TRUE(tree().isExpanded(tree().model()->index(0, 0)));
    // Row 3 is Seznam, hidden by the filter "usa" during both regroupings, and its mark still
    // survives.
    EXPECT_EQ(m_frame->GetChecked(), (QStringList{"1", "3"}));
}

TEST_F(SelectionFrame, OffersLinksOfCheckedRows)
{
    add("1", "Majestic", {}, {{"c_action_link", "Configure"}, {"c_action_link_err", "err"}});
    add("2", "Google", {});
    show();
    // Looks the cell up anew on each call, since the link depends on whether the row is checked at
    // that moment.
    const auto end = [this] { return tree().Items().cell(*row("Majestic"), 0).end; };
    EXPECT_TRUE(end().link.isEmpty());
    press("Majestic");
    EXPECT_FALSE(end().link.isEmpty());
    EXPECT_EQ(end().style, u"red");
    QString clicked;
    m_frame->SetMethod("events://action_click", [&](IFrameItem &item) { clicked = item.Id; });
    // The click below is aimed by pixel, so the tree needs a real size and layout first.
    m_frame->resize(500, 200);
    m_frame->show();
    const QRect cell = tree().visualRect(tree().Items().index(row("Majestic")));
    QTest::mouseClick(tree().viewport(), Qt::LeftButton, {}, {cell.right() - 20, cell.center().y()});
    EXPECT_EQ(clicked, u"1");

    press("Google"); // which has none
    const QRect other = tree().visualRect(tree().Items().index(row("Google")));
    // Sweeps the right end of the cell, where a link would be. A click that was reported for
    // Google would change the id to 2.
    for (int x = other.right() - 30; x <= other.right(); ++x)
        QTest::mouseClick(tree().viewport(), Qt::LeftButton, {}, {x, other.center().y()});
    EXPECT_EQ(clicked, u"1");
}

TEST_F(SelectionFrame, OrganisesFavorites)
{
    // The last "=" separates name from ids, so the second favorite is called "a = b" and holds 3.
    // Id 77 belongs to no item, yet must be kept.
    const QStringList lines{"Main=1,77", "a = b=3"};
    addEngines();
    m_frame->SetFavorites(lines);
    EXPECT_EQ(m_frame->GetFavorites(), lines);
    QStringList actions;
    m_frame->SetMethod("events://fav_action", [&](const TFavoriteAction &action) {
        actions << QString::number(action.kind) + action.name + action.newName;
    });
    show({{"show.favorites", true}});
    m_frame->SetChecked({"4"});

    const auto organise = [&](bool accept) {
        // Opening the dialog blocks inside menu(), so this is queued first and runs in the
        // dialog's own event loop. The name prompt is answered in the same way, one level deeper.
        QTimer::singleShot(0, [accept] {
            QWidget &dialog = *QApplication::activeModalWidget();
            auto &list = *dialog.findChild<QListWidget *>();
            const auto name = [&dialog](const char *button, const QString &name) {
                QTimer::singleShot(0, [name] {
                    auto *input = qobject_cast<QInputDialog *>(QApplication::activeModalWidget());
                    input->setTextValue(name);
                    input->accept();
                });
                dialog.findChild<QPushButton *>(button)->click();
            };
            auto &rows = *dialog.findChild<TTree *>();
            const auto check = [&rows](size_t row) {
                rows.SetNodeFocused(rows.Root()->shown()[row]);
                QTest::keyClick(&rows, Qt::Key_Space);
            };
            check(1);
            // The clash is found regardless of case: nothing is renamed, and the existing favorite
            // becomes the current one, so the next rename applies to it.
            name("btnRenameFavorite", "A = B"); // is there already
            EXPECT_EQ(list.currentItem()->text(), u"a = b");
            name("btnRenameFavorite", "Czech %1");
            // The "%1" in the name must come out as typed and not be filled with the count.
            EXPECT_EQ(dialog.findChild<QLabel *>("lbSelectedInfo")->text(), u"Search Engines checked in 'Czech %1' - 1.");
            name("btnAddFavorite", "New");
            check(0);
            dialog.findChild<QDialogButtonBox *>()->button(accept ? QDialogButtonBox::Ok : QDialogButtonBox::Cancel)->click();
        });
        menu("btnFavorites", {"Organize Favorites..."});
    };
    // Cancelling comes first, as it must leave the favorites and the frame's check marks untouched
    // for the second run to repeat the same steps.
    organise(false);
    EXPECT_EQ(m_frame->GetFavorites(), lines);
    EXPECT_EQ(m_frame->GetChecked(), QStringList{"4"});
    organise(true);
    // Checking Bing added 2 to Main, whose unknown id 77 is kept and moves to the front.
    EXPECT_EQ(m_frame->GetFavorites(), (QStringList{"Main=77,1,2", "Czech %1=3", "New=1"}));
    menu("btnFavorites", {"Main"});
    EXPECT_EQ(m_frame->GetChecked(), (QStringList{"1", "2"}));
    // Both runs log the same entries up to the last, which is 3 after Cancel and 2 after Ok.
    // Picking Main from the menu adds the 7.
    EXPECT_EQ(actions, (QStringList{"1", "4a = bCzech %1", "3", "1", "4a = bCzech %1", "2", "7Main"}));
}

} // namespace
