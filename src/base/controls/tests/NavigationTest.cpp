#include "print.h"
#include "core/Coreinst.h"
#include "platform/database/Database.h"
#include "platform/system/Application.h"
#include "zqVaxoNav/BackForward.h"
#include "zqVaxoNav/SitesTree.h"
#include <QMenu>
#include <QToolButton>
#include <gmock/gmock.h>

using namespace zqVaxoNav;

namespace {

struct Page : TPlace
{
    explicit Page(const QString &name) : name(name) {}
    QString caption() const override { return name; }
    bool isSame(const TPlace &other) const override { return name == other.caption(); }
    QString name;
};

class BackForward : public testing::Test
{
protected:
    void visit(const QString &names)
    {
        for (const QChar name : names)
            m_history.Add(std::make_shared<Page>(name));
    }
    QToolButton &button(const char *name) { return *m_history.findChild<QToolButton *>(name); }
    QList<QAction *> menu(const char *name)
    {
        Q_EMIT button(name).menu()->aboutToShow();
        return button(name).menu()->actions();
    }
    QString state() // "AB[C]D"
    {
        QString text;
        for (const QAction *item : menu("btnPrevious"))
            text += item->text();
        text += '[' + m_history.Current()->caption() + ']';
        for (const QAction *item : menu("btnForward"))
            text += item->text();
        return text;
    }

    TBackForward m_history{QIcon()};
};

TEST_F(BackForward, GoesLikeABrowser)
{
    QString events;
    m_history.OnSaveState = [&](TPlace &left) { events += left.caption() + '>'; };
    m_history.OnRestore = [&](TPlace &place) { events += place.caption() + ' '; };
    EXPECT_FALSE(button("btnPrevious").isEnabled());
    visit("ABCD");
    EXPECT_FALSE(button("btnForward").isEnabled());
    menu("btnPrevious")[1]->trigger();
    EXPECT_EQ(state(), "A[B]CD");
    menu("btnForward")[1]->trigger();
    EXPECT_EQ(state(), "ABC[D]");
    button("btnPrevious").click();
    EXPECT_EQ(events, "D>B B>D D>C ");
    visit("A"); // is known
    EXPECT_EQ(state(), "[A]BCD");
    button("btnForward").click();
    visit("&");
    EXPECT_EQ(state(), "AB[&]");
    m_history.GoBack();
    EXPECT_EQ(state(), "A[B]&&");
}

TEST_F(BackForward, Forgets)
{
    m_history.Limit = 4;
    m_history.NearestFirst = true;
    visit("ABCDE");
    EXPECT_EQ(state(), "DCB[E]");
    m_history.RemoveIf([](const TPlace &place) { return place.caption() > "C"; });
    EXPECT_EQ(state(), "CB[E]");
    m_history.Clear();
    m_history.GoBack();
    m_history.GoForward();
    EXPECT_FALSE(m_history.Current() || button("btnPrevious").isEnabled());
}

TEST(SitesTree, ChecksFoldersUpToItsLimit)
{
    core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
    platform::Database database = platform::openDatabase("zqVaxoKrnl.dll");
    platform::execute(database, "INSERT INTO FOLDERS VALUES (50, 'Shops', 0)");
    for (const int id : {51, 52, 53})
        platform::execute(database, QString("INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION) VALUES (%1, 50, 'Shop %1')").arg(id));

    TSitesTree tree({53, 999});
    zqStSkinTree::TNode *shops = tree.Root()->children().back();
    EXPECT_EQ(tree.Checked(), QList{53});
    EXPECT_EQ(shops->check(), Qt::PartiallyChecked);
    tree.ShowCheckedOnly(true);
    EXPECT_EQ(tree.Root()->shown().size() + shops->shown().size(), 2u);
    tree.ShowCheckedOnly(false);

    int refusals = 0;
    tree.OnRefused = [&] { ++refusals; };
    tree.Limit = 2;
    tree.Items().setData(tree.Items().index(shops), Qt::Checked, Qt::CheckStateRole);
    EXPECT_EQ(tree.Checked(), QList({51, 53}));
    EXPECT_EQ(shops->check(), Qt::PartiallyChecked);
    tree.Limit = 0;
    tree.CheckAll(true);
    EXPECT_EQ(tree.Checked(), QList({1, 51, 52, 53}));
    EXPECT_EQ(refusals, 1);

    shops->shown()[0]->setCheck(Qt::Unchecked);
    tree.ShowCheckedOnly(true);
    EXPECT_EQ(shops->shown().size(), 2u);
    tree.CheckAll(true);
    EXPECT_EQ(tree.Checked(), QList({1, 51, 52, 53}));
    EXPECT_EQ(shops->shown().size(), 3u);
}

} // namespace
