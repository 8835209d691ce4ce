/*
 * Checks which folders are marked, what the folder tree shows, and that neither the tree nor a
 * file dialog hangs on a share that doesn't answer. Marks are a map from path to checked or not,
 * and a folder without an entry follows the nearest one above it. The tree reads folders in the
 * background, so tests that look at its rows wait until these have arrived. Real temporary folders
 * are used, and the share tests are skipped where mounting isn't possible.
 */
#include "SilentShare.h"
#include "print.h"
#include "zqFileCtrls/ShellTree.h"
#include <QApplication>
#include <QDir>
#include <QFileDialog>
#include <QPointer>
#include <QSignalSpy>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gmock/gmock.h>

using namespace zqFileCtrls;
using namespace Qt::StringLiterals;

// An entry is kept only where it differs from what the folder would inherit, and setting a folder
// drops the entries below it. With /a checked and /a/b not, checking /a/b again just removes its
// entry. Unchecking /a leaves nothing at all, as unchecked is what holds without entries. Paths
// are compared by whole names, so /ab isn't below /a.
TEST(FolderMarks, StayAsFewAsPossible)
{
    const struct
    {
        const char *what;
        QMap<QString, bool> before;
        QString path;
        bool checked;
        QMap<QString, bool> after;
    } cases[] = {
        {"below a checked one", {{u"/a"_s, true}}, u"/a/b"_s, true, {{u"/a"_s, true}}},
        {"cut out", {{u"/a"_s, true}}, u"/a/b"_s, false, {{u"/a"_s, true}, {u"/a/b"_s, false}}},
        {"and back", {{u"/a"_s, true}, {u"/a/b"_s, false}}, u"/a/b"_s, true, {{u"/a"_s, true}}},
        {"neighbours stay", {{u"/a/b"_s, true}, {u"/ab"_s, true}}, u"/a"_s, true, {{u"/a"_s, true}, {u"/ab"_s, true}}},
        {"all that is below", {{u"/a"_s, true}, {u"/a/b"_s, false}, {u"/a/b/c"_s, true}}, u"/a"_s, false, {}},
        {"the whole disk", {{u"/a"_s, true}}, u"/"_s, true, {{u"/"_s, true}}},
    };
    for (const auto &c : cases) {
        FolderMarks marks = c.before;
        marks.setChecked(c.path, c.checked);
        EXPECT_EQ(marks, c.after) << c.what;
    }
}

TEST(FolderMarks, KnowWhatHoldsThemAll)
{
    // Only checked folders count, so /x is ignored. The common part ends at a slash: /s/a and
    // /s/ab share /s, not /s/a. A single folder is its own root, and no marks give an empty path.
    const struct { QMap<QString, bool> marks; QString root; } cases[] = {
        {{}, {}},
        {{{u"/s/a"_s, true}}, u"/s/a"_s},
        {{{u"/s/a"_s, true}, {u"/s/ab"_s, true}, {u"/x"_s, false}}, u"/s"_s},
        {{{u"/a"_s, true}, {u"/b"_s, true}}, u"/"_s},
    };
    for (const auto &c : cases)
        EXPECT_EQ(FolderMarks(c.marks).commonRoot(), c.root);
}

TEST(FolderTree, DoesNotWaitForAShareThatIsAway)
{
    // Declared before the tree, so it is destroyed after it, and the tree's destructor also runs
    // while the share is silent.
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    TShellTree tree; // its thread reads "/" and is held there
    EXPECT_FALSE(tree.SelectPath(u"/mnt/site"_s));
}

TEST(FileDialog, ClosesWhileAShareIsAway)
{
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    QFileDialog dialog(nullptr, {}, u"/"_s);
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    // If reading the folder blocked the dialog, the timer couldn't close it and exec() would never
    // return.
    QTimer::singleShot(100, &dialog, &QDialog::reject);
    dialog.exec();
}

TEST(FolderTree, ChecksFoldersAndShowsFilesThatMatch)
{
    QTemporaryDir site;
    const QString pages = site.filePath(u"pages"_s);
    QDir().mkpath(pages + u"/deep"_s);
    for (const char *name : {"a.htm", "b.txt", "c[1.dat"})
        EXPECT_TRUE(QFile(pages + u'/' + QString::fromLatin1(name)).open(QIODevice::WriteOnly));

    TShellTree tree;
    tree.resize(400, 300);
    tree.show();
    // For a missing folder the nearest one that exists becomes the root.
    tree.SetRootDir(site.filePath(u"missing/folder"_s));
    EXPECT_EQ(tree.RootDir(), site.path());
    tree.ShowFiles(true);
    // Masks are split at the semicolon, the blank is dropped, and case doesn't matter.
    tree.SetFileMask(u"*.HTM; *.php"_s);
    ASSERT_TRUE(tree.SelectPath(pages));
    const auto names = [&] {
        QStringList names;
        for (int i = 0; i < tree.model()->rowCount(tree.currentIndex()); i++)
            names += tree.model()->index(i, 0, tree.currentIndex()).data().toString();
        return names;
    };
    // Rows arrive later, so this keeps the event loop running until the list is as expected or the
    // time is up.
    const auto shows = [&](const QStringList &expected) { return QTest::qWaitFor([&] { return names() == expected; }); };
    // The mask applies to files only; the folder stays and comes first.
    EXPECT_TRUE(shows({u"deep"_s, u"a.htm"_s})) << names().join(u' ').toStdString();
    // A bracket that is never closed stands for itself, while a closed one is a set of letters, so
    // "[b].txt" finds b.txt.
    tree.SetFileMask(u"c[*; [b].txt"_s);
    EXPECT_TRUE(shows({u"deep"_s, u"b.txt"_s, u"c[1.dat"_s})) << names().join(u' ').toStdString();
    EXPECT_TRUE(FileMasks(u"c[*; *.htm"_s).match(u"a.htm"_s).hasMatch());
    // Commas separate too, and a bare extension works as a mask.
    EXPECT_TRUE(FileMasks(u"php, htm"_s).match(u"a.htm"_s).hasMatch());
    // One absurdly long mask must not spoil the others.
    EXPECT_TRUE(FileMasks(u"*.htm;"_s + QString(32'000, u'.')).match(u"a.htm"_s).hasMatch());

    QSignalSpy changes(&tree, &TShellTree::OnCheckBoxChanged);
    QTest::keyClick(&tree, Qt::Key_Space);
    // The Space key has already checked this folder, so nothing changes and no second signal may
    // come.
    tree.SetChecked(pages, true);
    EXPECT_EQ(changes.size(), 1);
    EXPECT_EQ(tree.Marks(), (QMap<QString, bool>{{pages, true}}));
    // The folder below shows as checked though only its parent has an entry.
    EXPECT_EQ(tree.model()->index(0, 0, tree.currentIndex()).data(Qt::CheckStateRole), Qt::Checked);
}

TEST(ShellTree, KeepsTheSelectedFolderInSight)
{
    const QTemporaryDir home;
    for (int i = 100; i < 200; i++)
        QDir(home.path()).mkpath(QString::number(i));
    TShellTree tree;
    // Selected before the tree is shown and sized, so the place has to be found again as rows come
    // in. The names run from 100 to 199, which puts 170 in row 70.
    ASSERT_TRUE(tree.SelectPath(home.filePath(u"170"_s)));
    tree.ShowFiles(true);
    tree.resize(300, 200);
    tree.show();
    EXPECT_TRUE(QTest::qWaitFor([&] {
        const QModelIndex selected = tree.currentIndex();
        return selected.row() == 70 && tree.viewport()->rect().intersects(tree.visualRect(selected));
    }, 20000));
}

TEST(ShellTree, MayGoWhileItsMenuIsOpen)
{
    const QTemporaryDir home;
    QPointer tree = new TShellTree;
    tree->UseSystemMenu();
    ASSERT_TRUE(tree->SelectPath(home.path()));
    // Emitting the request below returns only when the menu is closed, so the timer fires while it
    // is open. The pointer is a QPointer and turns null when the tree is deleted.
    QTimer::singleShot(100, [&] {
        EXPECT_TRUE(QApplication::activePopupWidget());
        delete tree;
    });
    Q_EMIT tree->customContextMenuRequested({});
    EXPECT_FALSE(tree || QApplication::activePopupWidget());
}

TEST(ShellTree, TellsWhereLinksLead)
{
    const QTemporaryDir home, site;
    const QString link = home.filePath(u"site"_s);
    ASSERT_TRUE(QFile::link(site.path(), link));
    TShellTree tree;
    ASSERT_TRUE(tree.SelectPath(link));
    EXPECT_TRUE(tree.currentIndex().data(Qt::FontRole).value<QFont>().italic());
    EXPECT_TRUE(tree.currentIndex().data(Qt::ToolTipRole).toString().contains(site.path()));
    ASSERT_TRUE(tree.SelectPath(home.path()));
    EXPECT_FALSE(tree.currentIndex().data(Qt::FontRole).isValid());
}

TEST(ShellTree, LeavesOutWhatIsRefusedAndKeepsMarksWhenRenaming)
{
    const QTemporaryDir home;
    for (const QString &folder : {u"old/inner"_s, u"older"_s, u"secret"_s})
        QDir(home.path()).mkpath(folder);
    TShellTree tree;
    // False hides the row but leaves it in the model, which is why three rows are awaited and one
    // of them is hidden.
    tree.OnAdd = [](const QString &path, bool) { return !path.endsWith(u"/secret"); };
    tree.AllowRenaming(true);
    tree.SetRootDir(home.path());
    tree.SetMarks({{home.filePath(u"old/inner"_s), true}, {home.filePath(u"older"_s), true}});
    tree.show();
    ASSERT_TRUE(QTest::qWaitFor([&] { return tree.model()->rowCount(tree.rootIndex()) == 3; }, 20000));
    for (int row = 0; row < 3; ++row)
        EXPECT_EQ(tree.isRowHidden(row, tree.rootIndex()), tree.model()->index(row, 0, tree.rootIndex()).data() == u"secret"_s);
    ASSERT_TRUE(tree.SelectPath(home.filePath(u"old"_s)));
    // Renaming old to new must carry its marks along: old/inner becomes new/inner. The folder
    // older only begins with the same letters and keeps its path.
    ASSERT_TRUE(tree.model()->setData(tree.currentIndex(), u"new"_s));
    EXPECT_EQ(tree.Marks().keys(), (QStringList{home.filePath(u"new/inner"_s), home.filePath(u"older"_s)}));
}
