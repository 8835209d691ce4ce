#include "SilentShare.h"
#include "WebServer.h"
#include "core/Coreinst.h"
#include "platform/network/Connection.h"
#include "platform/system/Files.h"
#include "platform/system/Memory.h"
#include "print.h"
#include "zqListMgr/CheckListFrame.h"
#include "zqListMgr/ListDialogs.h"
#include "zqListMgr/SiteScan.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QApplication>
#include <QCheckBox>
#include <QClipboard>
#include <QDialogButtonBox>
#include <QDir>
#include <QLayout>
#include <QMenu>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <gmock/gmock.h>

using namespace zqListMgr;
using namespace Qt::StringLiterals;
using jxFactory::IjxData;

namespace {

const Ref<IListMgrFactory> &factory()
{
    static const auto factory = core::manager<IListMgrFactory>(u"zqListMgr"_s);
    return factory;
}

void fill(IListMgr &list, const QVariantMap &params, const QMap<QString, bool> &pages = {})
{
    for (auto param = params.begin(); param != params.end(); ++param)
        list.GetListParams()->SetValue(param.key(), param.value());
    for (auto page = pages.begin(); page != pages.end(); ++page) {
        const auto row = list.GetListData()->Table(u"data"_s)->AddRow();
        row->SetValue(u"value"_s, page.key());
        row->SetValue(u"checked"_s, page.value());
    }
}

QMap<QString, bool> pages(const Ref<IjxData> &data)
{
    Gradecommon::CheckedList pages;
    Gradecommon::jxTbl2Lst(pages, data->Table(u"data"_s));
    return pages;
}

// What the user does while a modal dialog is open.
template<class Act>
void inDialog(Act act)
{
    QTimer::singleShot(100, [act] { act(*QApplication::activeModalWidget()); });
}
void press(QWidget &dialog, QDialogButtonBox::StandardButton button)
{
    dialog.findChild<QDialogButtonBox *>()->button(button)->click();
}

QString checkedRadio(const QWidget &dialog)
{
    const auto radios = dialog.findChildren<QRadioButton *>();
    const auto checked = std::ranges::find_if(radios, &QRadioButton::isChecked);
    return checked == radios.end() ? QString() : (*checked)->text();
}

WebAnswer page(const QByteArray &body)
{
    return {.lines = {"Content-Type: text/html"}, .body = body};
}

TEST(PageLists, TakeAddressesInTheirUsualForm)
{
    const QString site = u"http://a.test/shop/"_s;
    const struct { const char *what; TEntries list; QString typed, entry; } cases[] = {
        {"without scheme", {.root = site}, u" www.b.test "_s, u"http://www.b.test/"_s},
        {"below the site", {.root = site}, u"/x y.html"_s, u"http://a.test/shop/x%20y.html"_s},
        {"of another host, as Google Analytics lists it", {.kind = TEntries::SitePages, .root = site}, u"blog.a.test/x"_s, {}},
        {"a program's", {.root = site}, u"index.php/x"_s, u"http://a.test/shop/index.php/x"_s},
        {"a wiki's", {.root = site}, u"/Category:Tea"_s, u"http://a.test/shop/Category:Tea"_s},
        {"place in a page", {.root = site}, u"http://a.test/shop/x?y#top"_s, u"http://a.test/shop/x?y"_s},
        {"with a log-in", {.root = site}, u"https://ann:s3cret@b.test/x?y"_s, u"https://b.test/x?y"_s},
        {"own site without scheme", {.root = u"https://www.a.test/"_s}, u"A.test/x"_s, u"https://a.test/x"_s},
        {"own site with its port", {.root = u"http://localhost:8000/"_s}, u"localhost:8000/x"_s, u"http://localhost:8000/x"_s},
        {"without site", {.root = site, .resolves = false}, u"b.test/x"_s, u"http://b.test/x"_s},
        {"other scheme", {.root = site}, u"ftp://a.test/x"_s, {}},
        {"mail", {.resolves = false}, u"mailto:me@a.test"_s, {}},
        {"blank", {.root = site}, u"  "_s, {}},
        {"a heading of the list", {.resolves = false}, u"My competitors"_s, {}},
        {"a line of a sitemap", {.root = u"http://a.test"_s}, u"<url><loc>http://a.test/tea</loc></url>"_s, {}},
        {"with a rare name", {.resolves = false}, u"shop-.b.test"_s, u"http://shop-.b.test/"_s},
        {"from a trap for crawlers", {.root = site}, u"http://a.test/"_s + u"next/"_s.repeated(1000), {}},
        {"other site", {.kind = TEntries::SitePages, .root = site}, u"http://b.test/shop/x"_s, {}},
        {"other folder", {.kind = TEntries::SitePages, .root = site}, u"http://a.test/"_s, {}},
        {"moved site", {.kind = TEntries::SitePages, .root = site}, u"https://www.a.test/shop/x"_s, u"https://www.a.test/shop/x"_s},
        {"the start page, whose server drops the slash", {.kind = TEntries::SitePages, .root = site}, u"http://a.test/shop"_s, u"http://a.test/shop"_s},
        {"on a Windows server", {.kind = TEntries::SitePages, .root = site}, u"http://a.test/Shop/x"_s, u"http://a.test/Shop/x"_s},
        {"as WordPress spells it", {.kind = TEntries::SitePages, .root = u"http://a.test/%C3%A4/"_s}, u"http://a.test/%c3%a4/x"_s, u"http://a.test/%c3%a4/x"_s},
    };
    for (const auto &c : cases)
        EXPECT_EQ(c.list.NormalizeEntry(c.typed).value_or(QString()), c.entry) << c.what;
    const QStringList ofStatistics{u"/"_s, u"/shop/x"_s, u"/blog/y"_s}, typed{u"/"_s, u"/x"_s, u"b.test"_s};
    EXPECT_EQ(TEntries{.root = site}.WholeLines(ofStatistics), QStringList({u"http://a.test/"_s, u"http://a.test/shop/x"_s, u"http://a.test/blog/y"_s}));
    EXPECT_EQ(TEntries{.root = site}.WholeLines(typed), typed);
    EXPECT_EQ(TEntries{.root = site}.Shown(u"http://a.test/shop/%C3%A4/x"_s), u"/\u00e4/x"_s);
    for (const QString &folder : {u"http://a.test/%C3%A4/"_s, u"http://a.test/%c3%a4/"_s})
        EXPECT_EQ(TEntries{.root = folder}.Shown(u"http://a.test/%c3%a4/x"_s), u"/x"_s);
}

TEST(PageLists, TakeFilesOfTheFolder)
{
    QTemporaryDir folder;
    platform::writeFile(folder.filePath(u"a.html"_s), "x");
    QDir(folder.path()).mkdir(u"site"_s);
    platform::writeFile(folder.filePath(u"site/b=1.html"_s), "x");
    const TEntries list{.kind = TEntries::Files, .root = folder.path() + u"/site/"_s};
    const QString file = folder.filePath(u"site/b=1.html"_s);
    EXPECT_EQ(list.NormalizeEntry(u"\\b=1.html"_s), file);
    EXPECT_EQ(list.NormalizeEntry(file), file);
    EXPECT_FALSE(list.NormalizeEntry(u"../a.html"_s));
    EXPECT_FALSE(list.NormalizeEntry(folder.filePath(u"a.html"_s)));
    EXPECT_FALSE(list.NormalizeEntry(u"gone.html"_s));
}

TEST(PageLists, ShowTheSiteToScanAsPeopleTypeIt)
{
    const TEntries list{.root = u"http://xn--mller-kva.test/"_s};
    TScanChoice choice{.url = list.root};
    inDialog([](QWidget &dialog) {
        EXPECT_EQ(dialog.findChild<QLineEdit *>(u"SiteEdt"_s)->text(), u"http://müller.test/"_s);
        press(dialog, QDialogButtonBox::Ok);
    });
    const auto params = core::manager<jxFactory::IjxDataFactory>(u"jxFactory"_s)->NewNamedValues();
    EXPECT_TRUE(EditScan(*params, choice, {.check = [&](const QString &url) { return list.NormalizeEntry(url); }}));
    EXPECT_EQ(choice.url, list.root);

    QWidget window;
    const auto frame = factory()->NewListFrame();
    fill(*frame, {{u"data_type"_s, u"projecturls"_s}, {u"c_attr_resourceurl"_s, list.root}, {u"c_attr_level"_s, 0}});
    frame->CreateListFrame(&window);
    inDialog([](QWidget &scan) {
        EXPECT_EQ(checkedRadio(scan), u"Scan entire site"_s);
        press(scan, QDialogButtonBox::Cancel);
    });
    window.findChild<QPushButton *>(u"ImportBtn"_s)->menu()->actions().first()->trigger();
    inDialog([](QWidget &manual) {
        auto &lines = *manual.findChild<QPlainTextEdit *>();
        EXPECT_EQ(lines.toPlainText(), u"http://müller.test/"_s);
        lines.insertPlainText(u"tea.html"_s);
        press(manual, QDialogButtonBox::Ok);
    });
    window.findChild<QPushButton *>(u"AddManuallyBtn"_s)->click();
    EXPECT_EQ(pages(frame->GetListResult()).keys(), QStringList(list.root + u"tea.html"_s));
}

TEST(PageLists, CheckNoMoreThanAllowed)
{
    QWidget window;
    const auto frame = factory()->NewListFrame();
    EXPECT_FALSE(frame->GetListResult());
    fill(*frame, {{u"data_type"_s, u"urls"_s}, {u"c_attr_maxchecked"_s, 2}},
         {{u"http://a.test/1"_s, false}, {u"http://a.test/2"_s, false}, {u"http://a.test/3"_s, true}, {u"nothing"_s, true}});
    frame->CreateListFrame(&window);
    window.findChild<QPushButton *>(u"CheckAllBtn"_s)->click();
    EXPECT_EQ(pages(frame->GetListResult()),
              (QMap<QString, bool>{{u"http://a.test/1"_s, true}, {u"http://a.test/2"_s, false}, {u"http://a.test/3"_s, true}}));
    window.findChild<QPushButton *>(u"UncheckAllBtn"_s)->click();
    window.findChild<QPushButton *>(u"CheckAllBtn"_s)->click();
    EXPECT_EQ(pages(frame->GetListResult()),
              (QMap<QString, bool>{{u"http://a.test/1"_s, true}, {u"http://a.test/2"_s, true}, {u"http://a.test/3"_s, false}}));
    auto &list = *window.findChild<zqStSkinTree::TTree *>();
    list.selectAll();
    QTest::keyClick(&list, Qt::Key_Space);
    EXPECT_FALSE(pages(frame->GetListResult()).values().contains(true)) << "the space bar is meant for all selected rows";
    QTest::keyClick(&list, Qt::Key_Space);
    EXPECT_EQ(pages(frame->GetListResult()).values().count(true), 2);

    fill(*frame, {{u"data_type"_s, u"other"_s}});
    EXPECT_THROW(frame->CreateListFrame(&window), Exception);
}

TEST(PageLists, CheckAllWhileOnlyCheckedPagesAreShown)
{
    QWidget window;
    const auto frame = factory()->NewListFrame();
    fill(*frame, {{u"data_type"_s, u"urls"_s}, {u"c_attr_maxchecked"_s, 2}},
         {{u"http://a.test/1"_s, true}, {u"http://a.test/2"_s, true}, {u"http://a.test/3"_s, true}});
    frame->CreateListFrame(&window);
    const QMap<QString, bool> two{{u"http://a.test/1"_s, true}, {u"http://a.test/2"_s, true}, {u"http://a.test/3"_s, false}};
    EXPECT_EQ(pages(frame->GetListResult()), two);
    const auto &open = *window.findChild<QPushButton *>(u"PreviewBtn"_s);
    window.findChild<QPushButton *>(u"UncheckAllBtn"_s)->click();
    EXPECT_TRUE(open.isEnabled());
    frame->GetListParams()->SetValue(u"c_attr_checkedonly"_s, true);
    frame->RefreshListView();
    EXPECT_FALSE(open.isEnabled()) << "nothing is left to be opened";
    window.findChild<QPushButton *>(u"CheckAllBtn"_s)->click();
    EXPECT_EQ(pages(frame->GetListResult()), two);
    EXPECT_TRUE(open.isEnabled());
}

TEST(PageLists, KeepTheirFolderWhenTheScanOfAnotherIsCancelled)
{
    QTemporaryDir site;
    const QString file = site.filePath(u"a.html"_s);
    platform::writeFile(file, "x");
    QWidget window;
    const auto frame = factory()->NewListFrame();
    fill(*frame, {{u"data_type"_s, u"filenames"_s}}, {{file, true}});
    frame->GetListData()->Params()->SetValue(u"rootdir"_s, site.path());
    frame->GetListData()->Table(u"selections"_s)->AddRow()->SetValue(u"value"_s, u"/usr"_s); // takes long enough
    frame->CreateListFrame(&window);

    QTimer cancel;
    bool cancelled = false;
    QObject::connect(&cancel, &QTimer::timeout, &window, [&] {
        cancelled |= static_cast<TCheckLstFrame *>(window.layout()->itemAt(0)->widget())->StopWork();
    });
    cancel.start(1);
    inDialog([](QWidget &folders) { press(folders, QDialogButtonBox::Ok); });
    window.findChild<QPushButton *>(u"SelectBtn"_s)->click();
    EXPECT_TRUE(cancelled);
    EXPECT_EQ(frame->GetListResult()->Params()->GetValue(u"rootdir"_s), site.path());
    EXPECT_EQ(pages(frame->GetListResult()), (QMap<QString, bool>{{file, true}}));
}

TEST(PageLists, KeepTheirFilesWhileTheDriveIsMissing)
{
    const QTemporaryDir drive;
    const QString site = drive.filePath(u"site"_s), file = site + u"/a.html"_s;
    QWidget window;
    const auto frame = factory()->NewListFrame();
    fill(*frame, {{u"data_type"_s, u"filenames"_s}}, {{file, false}, {site + u"/b.html"_s, true}});
    frame->GetListData()->Params()->SetValue(u"rootdir"_s, site);
    frame->GetListData()->Table(u"selections"_s)->AddRow()->SetValue(u"value"_s, site + u"/en"_s);
    const auto result = [&] {
        const auto list = frame->GetListResult();
        return pages(list).keys() + QStringList(list->Table(u"selections"_s)->FirstRow()->GetValue(u"value"_s).toString());
    };
    frame->CreateListFrame(&window);
    const QStringList all{file, site + u"/b.html"_s, site + u"/en"_s};
    EXPECT_EQ(result(), all);
    window.findChild<QPushButton *>(u"RescanBtn"_s)->click();
    EXPECT_EQ(result(), all);
    QDir().mkpath(site);
    window.findChild<QPushButton *>(u"RescanBtn"_s)->click();
    EXPECT_EQ(result(), all) << "where the drive was";

    QDir().mkpath(site + u"/en"_s);
    platform::writeFile(file, "x");
    frame->CreateListFrame(&window);
    EXPECT_EQ(result(), QStringList({file, site + u"/en"_s})) << "the other one was deleted";
}

TEST(PageLists, KeepTheFilesOfAFolderThatIsMissingAmongOthers)
{
    const QTemporaryDir drives;
    const QString here = drives.filePath(u"a"_s), away = drives.filePath(u"b"_s), single = drives.filePath(u"c/4.html"_s);
    QDir().mkpath(here);
    platform::writeFile(here + u"/1.html"_s, "x");
    const QMap<QString, bool> all{{here + u"/1.html"_s, true}, {away + u"/2.html"_s, false}, {single, true}};
    QWidget window;
    const auto frame = factory()->NewListFrame();
    fill(*frame, {{u"data_type"_s, u"filenames"_s}}, all);
    frame->GetListData()->Table(u"data"_s)->AddRow()->SetValue(u"value"_s, here + u"/deleted.html"_s);
    for (const QString &folder : {here, away, single})
        frame->GetListData()->Table(u"selections"_s)->AddRow()->SetValue(u"value"_s, folder);
    frame->CreateListFrame(&window);
    EXPECT_EQ(pages(frame->GetListResult()), all);
    const auto rescan = [&] {
        window.findChild<QPushButton *>(u"RescanBtn"_s)->click();
        return pages(frame->GetListResult());
    };
    EXPECT_EQ(rescan(), all);
    inDialog([](QWidget &folders) { press(folders, QDialogButtonBox::Ok); });
    window.findChild<QPushButton *>(u"SelectBtn"_s)->click();
    EXPECT_EQ(pages(frame->GetListResult()), all) << "the folders were chosen anew";
    QDir().mkpath(away);
    platform::writeFile(away + u"/3.html"_s, "x");
    EXPECT_EQ(rescan(), (QMap<QString, bool>{{here + u"/1.html"_s, true}, {away + u"/3.html"_s, true}, {single, true}})) << "connected again";
}

TEST(PageLists, AreShownThoughTheirShareIsAway)
{
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    QWidget window;
    const auto frame = factory()->NewListFrame();
    const QMap<QString, bool> files{{u"/mnt/site/a.html"_s, true}, {u"/mnt/site/b.html"_s, false}};
    fill(*frame, {{u"data_type"_s, u"filenames"_s}}, files);
    frame->GetListData()->Params()->SetValue(u"rootdir"_s, u"/mnt/site"_s);
    frame->CreateListFrame(&window);
    auto &tree = *window.findChild<zqStSkinTree::TTree *>(u"CheckedTree"_s);
    for (zqStSkinTree::TNode *row : tree.Root()->children())
        Q_EMIT tree.OnNodeTimedFocus(row);
    EXPECT_EQ(pages(frame->GetListResult()), files);
}

TEST(PageLists, TakeFilesFromTheClipboard)
{
    const QTemporaryDir site;
    for (const char *name : {"a.html", "b.html"})
        platform::writeFile(site.filePath(name), "x");
    QWidget window;
    const auto frame = factory()->NewListFrame();
    fill(*frame, {{u"data_type"_s, u"filenames"_s}}, {{site.filePath("a.html"), false}});
    frame->GetListData()->Params()->SetValue(u"rootdir"_s, site.path());
    frame->CreateListFrame(&window);
    QApplication::clipboard()->setText(u"b.html\r\nmissing.html\r\n/etc/passwd"_s);
    inDialog([](QWidget &manual) {
        EXPECT_EQ(manual.windowTitle(), u"File paths"_s);
        EXPECT_EQ(manual.findChild<QPlainTextEdit *>()->toPlainText(), u"b.html"_s);
        press(manual, QDialogButtonBox::Ok);
    });
    window.findChild<QPushButton *>(u"ImportBtn"_s)->menu()->actions()[1]->trigger();
    EXPECT_EQ(pages(frame->GetListResult()), (QMap<QString, bool>{{site.filePath("a.html"), false}, {site.filePath("b.html"), true}}));
    EXPECT_THAT(core::LogManager()->Text().toStdString(), testing::HasSubstr("missing.html"));
}

TEST(PageLists, TakeRowsCopiedFromAReport)
{
    QWidget window;
    const auto frame = factory()->NewListFrame();
    fill(*frame, {{u"data_type"_s, u"projecturls"_s}, {u"c_attr_resourceurl"_s, u"http://xn--tpferei-90a.test"_s}}, {{u"http://xn--tpferei-90a.test/"_s, false}});
    frame->CreateListFrame(&window);
    QApplication::clipboard()->setText(u"Title\tPage URL\tSize\nTea\thttp://xn--tpferei-90a.test/1?utm_source=google&gclid={gclid}\t15\nPots\thttp://www.xn--tpferei-90a.test/2\t\n"_s);
    inDialog([](QWidget &manual) {
        auto &lines = *manual.findChild<QPlainTextEdit *>();
        EXPECT_EQ(lines.toPlainText(), u"/1\nhttp://www.töpferei.test/2"_s);
        lines.clear();
        lines.paste();
        EXPECT_EQ(lines.toPlainText(), u"http://xn--tpferei-90a.test/1?utm_source=google&gclid={gclid}\nhttp://www.xn--tpferei-90a.test/2\n"_s);
        inDialog([](QWidget &question) { press(question, QDialogButtonBox::Yes); }); // to discard them
        press(manual, QDialogButtonBox::Cancel);
    });
    window.findChild<QPushButton *>(u"ImportBtn"_s)->menu()->actions()[2]->trigger();
}

TEST(PageLists, FollowTheSiteToItsNewAddress)
{
    QWidget window;
    const auto frame = factory()->NewListFrame();
    fill(*frame, {{u"data_type"_s, u"projecturls"_s}, {u"c_attr_resourceurl"_s, u"http://a.test"_s}},
         {{u"http://a.test/1"_s, false}, {u"http://a.test/2"_s, true}, {u"http://a.test/3"_s, true}, {u"http://a.test/?p=1"_s, true},
          {u"http://a.test/%d1%87"_s, false}});
    frame->CreateListFrame(&window);
    QApplication::clipboard()->setText(u"1. https://www.a.test/1, https://a.test/2\nhttps://www.a.test/2\nhttp://a.test/3\nhttps://a.test/3\n[Two](https://a.test/Tea_(green)?p=2)"_s);
    inDialog([](QWidget &manual) { press(manual, QDialogButtonBox::Ok); });
    window.findChild<QPushButton *>(u"ImportBtn"_s)->menu()->actions()[2]->trigger();
    QApplication::clipboard()->setText(u"http://a.test/1\nhttp://a.test/ч"_s); // from an old list, and as people type it
    inDialog([](QWidget &manual) { press(manual, QDialogButtonBox::Ok); });
    window.findChild<QPushButton *>(u"ImportBtn"_s)->menu()->actions()[2]->trigger();
    EXPECT_EQ(pages(frame->GetListResult()),
              (QMap<QString, bool>{{u"https://www.a.test/1"_s, false}, {u"https://a.test/2"_s, true}, {u"https://www.a.test/2"_s, true},
                                   {u"http://a.test/3"_s, true}, {u"https://a.test/3"_s, true}, {u"http://a.test/?p=1"_s, true}, {u"https://a.test/Tea_(green)?p=2"_s, true},
                                   {u"http://a.test/%d1%87"_s, false}}));
}

TEST(PageLists, AreBuiltInTheDialog)
{
    const auto dialog = factory()->NewListDialog();
    fill(*dialog, {{u"data_type"_s, u"projecturls"_s}, {u"c_attr_resourceurl"_s, u"http://a.test"_s}}, {{u"http://a.test/1"_s, false}});
    const auto add = [](QWidget &list, const QString &lines) {
        inDialog([lines](QWidget &manual) {
            auto *memo = manual.findChild<QPlainTextEdit *>(u"URLsMem"_s);
            EXPECT_EQ(memo->toPlainText(), u"http://a.test/"_s);
            memo->setPlainText(u" "_s);
            EXPECT_FALSE(manual.findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok)->isEnabled());
            memo->setPlainText(lines);
            press(manual, QDialogButtonBox::Ok);
        });
        list.findChild<QPushButton *>(u"AddManuallyBtn"_s)->click();
    };
    inDialog([&](QWidget &list) {
        add(list, u"http://a.test/http://a.test/three\ntwo\n/1\nhttp://a.test//four\nhttp://a.test/www.a.test/five\nhttp://a.test/a.test/six\nt%c3%a9\nt%C3%A9\nhttp://b.test/"_s); // four of them typed behind the offered address
        list.findChild<QCheckBox *>(u"cbShowSelectedOnly"_s)->click();
        press(list, QDialogButtonBox::Ok);
    });
    ASSERT_TRUE(dialog->ExecuteListDialog());
    EXPECT_EQ(pages(dialog->GetListResult()), (QMap<QString, bool>{{u"http://a.test/1"_s, true}, {u"http://a.test/four"_s, true}, {u"http://a.test/six"_s, true}, {u"http://a.test/three"_s, true},
                                                                           {u"http://a.test/t%C3%A9"_s, true}, {u"http://a.test/two"_s, true}, {u"http://www.a.test/five"_s, true}}));
    EXPECT_THAT(core::LogManager()->Text().toStdString(), testing::HasSubstr("http://b.test/"));
    EXPECT_EQ(dialog->GetListResult()->Params()->GetValue(u"c_attr_checkedonly"_s), true);

    const auto before = dialog->GetListResult();
    inDialog([](QWidget &list) { press(list, QDialogButtonBox::Cancel); });
    EXPECT_FALSE(dialog->ExecuteListDialog());
    EXPECT_EQ(dialog->GetListResult(), before);

    inDialog([&](QWidget &list) {
        add(list, u"five"_s);
        inDialog([](QWidget &question) { dynamic_cast<QMessageBox &>(question).button(QMessageBox::No)->click(); });
        press(list, QDialogButtonBox::Cancel);
        press(list, QDialogButtonBox::Ok);
    });
    QList<qsizetype> stored;
    EXPECT_TRUE(dialog->ExecuteListDialog([&](const Ref<IjxData> &list) {
        stored += pages(list).size();
        if (stored.size() > 1)
            return;
        inDialog([](QWidget &message) {
            EXPECT_THAT(dynamic_cast<QMessageBox &>(message).text().toStdString(), testing::HasSubstr("disk full"));
            inDialog([](QWidget &again) { press(again, QDialogButtonBox::Ok); });
            message.close();
        });
        throw Exception(u"disk full"_s);
    }));
    EXPECT_EQ(stored, QList<qsizetype>({2, 2})) << "what was typed stays until it is stored";
}

TEST(SiteScans, CountWhatRobotsMayNotIndex)
{
    WebServer server;
    server.set("/", page("<meta name=robots content=max-image-preview:large><meta name=robots content=noindex><a href=1>1</a>"));
    server.set("/1", page("x"));
    server.set("/robots.txt", {.body = "User-agent: *\nDisallow: /1"});
    const TScanCounts counts = TSiteList().RunSiteScan({.url = server.url("/"), .obeyRobots = true}, [](const QString &) {});
    EXPECT_EQ(counts.found, 0);
    EXPECT_EQ(counts.disallowed, 2);
}

TEST(SiteScans, ForSearchEnginesLeaveOutWhatOnlyALogInShows)
{
    for (const bool isAllClosed : {false, true}) {
        WebServer server;
        const auto guarded = [](const QByteArray &body) {
            return [body](const WebRequest &request) {
                return request.value("Authorization").isEmpty() ? WebAnswer{.status = 401, .lines = {"WWW-Authenticate: Basic realm=\"Staff\""}} : page(body);
            };
        };
        const QByteArray home = "<a href=/tea>Tea</a><a href=/staff/>Staff</a>";
        if (isAllClosed)
            server.serve("/", guarded(home));
        else
            server.set("/", page(home));
        server.set("/tea", page("Tea"));
        server.serve("/staff/", guarded("Who is leaving us"));
        const platform::SavedLogin login{.server = server.url().chopped(1), .realm = u"Staff"_s, .user = u"ann"_s, .password = u"tea"_s};
        platform::saveLogin(login);
        QStringList found;
        TSiteList().RunSiteScan({.url = server.url("/"), .obeyRobots = true}, [&](const QString &url) { found << url.mid(server.url("").size()); });
        platform::removeLogin(login);
        found.sort();
        EXPECT_EQ(found, isAllClosed ? QStringList({u"/"_s, u"/staff/"_s, u"/tea"_s}) : QStringList({u"/"_s, u"/tea"_s}));
    }
}

TEST(SiteScans, LeaveToolsBehindPagesAlone)
{
    WebServer server;
    std::atomic<int> tools = 0;
    server.serve("/", [&](const WebRequest &request) {
        const QByteArray unwanted = "<meta name=robots content=noindex,nofollow><a href='";
        if (request.path.contains("&do="))
            return page(unwanted + request.path + QByteArray::number(++tools) + "'>further</a>");
        if (request.path == "/?id=new")
            return page(unwanted + "/?id=old'>old</a>");
        return page("<a href='/?id=new'>new</a><a href='/?id=old&do=edit'>tool</a>");
    });
    QStringList found;
    TSiteList().RunSiteScan({.url = server.url("/"), .level = 20, .obeyRobots = true}, [&](const QString &url) { found << url.mid(server.url("").size()); });
    found.sort();
    EXPECT_EQ(found, (QStringList{u"/"_s, u"/?id=old"_s}));
    EXPECT_EQ(tools, 1);
}

TEST(SiteScans, ListPagesByTheAddressThatTheyName)
{
    WebServer server;
    const auto set = [&](const char *path, const char *title, const char *own, const QByteArray &body = {}) {
        server.set(path, page(QByteArray("<title>") + title + "</title><link rel=canonical href='" + own + "'>" + body));
    };
    set("/", "Shop", "/", "<a href=/tea/assam>1</a><a href='/tea?sort=price'>2</a><a href=/about>3</a><a href=/team>4</a><a href=/contact>5</a><a href=/index.html>6</a>"
                      "<a href='/offers?utm_source=banner'>7</a><a href=/news>8</a>");
    for (const char *news : {"/news", "//news"}) // a theme's slip
        set(news, "News", server.url("//news").toUtf8().constData());
    server.set("/offers", page("<title>Offers</title>"));
    set("/tea/assam", "Assam", "/assam");
    set("/assam", "Assam", "/assam");
    set("/tea?sort=price", "Tea", "/tea");
    set("/tea", "Tea", "/tea");
    set("/about", "About", "/"); // a mistake, as the next
    set("/team", "Team", "/gone");
    set("/contact", "Shop", "/"); // the same head for all pages
    set("/index.html", "Shop", "/");
    for (const bool obeyRobots : {true, false}) {
        QStringList found;
        TSiteList().RunSiteScan({.url = server.url("/"), .level = 1, .obeyRobots = obeyRobots}, [&](const QString &url) { found << url.mid(server.url("").size()); });
        found.sort();
        EXPECT_EQ(found, (obeyRobots ? QStringList{u"/"_s, u"/about"_s, u"/assam"_s, u"/contact"_s, u"/news"_s, u"/offers"_s, u"/tea"_s, u"/team"_s}
                                     : QStringList{u"/"_s, u"/about"_s, u"/contact"_s, u"/index.html"_s, u"/news"_s, u"/offers?utm_source=banner"_s,
                                                 u"/tea/assam"_s, u"/tea?sort=price"_s, u"/team"_s}));
    }
}

TEST(SiteScans, ListAFolderAndItsIndexOnce)
{
    WebServer server;
    for (const char *home : {"/", "/index.html"})
        server.set(home, page("<title>Home</title><a href=/index.html>h</a><a href=/tea/index.html>t</a><a href=/news/>n</a><a href=/news/index.php>o</a>"
                              "<a href=/shop/>s</a><a href=/shop/index.html>i</a>"));
    for (const char *shop : {"/shop/", "/shop/index.html"})
        server.set(shop, page("<title>Shop</title><link rel=canonical href=/shop/index.html>"));
    server.set("/tea/index.html", page("<title>Tea</title>"));
    server.set("/news/", page("<title>News</title>"));
    server.set("/news/index.php", page("<title>Old news</title>"));
    QStringList found;
    TSiteList().RunSiteScan({.url = server.url("/"), .obeyRobots = true}, [&](const QString &url) { found << url.mid(server.url("").size()); });
    found.sort();
    EXPECT_EQ(found, (QStringList{u"/"_s, u"/news/"_s, u"/news/index.php"_s, u"/shop/index.html"_s, u"/tea/index.html"_s}));
}

TEST(SiteScans, ListPagesOfTwoServersOnce)
{
    const struct { const char *what; QStringList found, expected; } cases[] = {
        {"an old link leads to a second copy of the site", {u"https://a.test/"_s, u"https://a.test/tea"_s, u"http://a.test/old"_s, u"http://a.test/tea"_s, u"http://a.test/"_s},
         {u"https://a.test/"_s, u"https://a.test/tea"_s, u"http://a.test/old"_s}},
        {"all links lead to the other name", {u"https://a.test/"_s, u"https://www.a.test/"_s, u"https://www.a.test/tea"_s, u"https://www.a.test/tea?x"_s},
         {u"https://www.a.test/"_s, u"https://www.a.test/tea"_s, u"https://www.a.test/tea?x"_s}},
        {"nothing", {}, {}},
    };
    for (const auto &c : cases)
        EXPECT_EQ(WithoutTwins(c.found), c.expected) << c.what;
}

// Where "shop.test/tea" lacks its "http://", each page names one below itself; many servers have a page for any address.
TEST(SiteScans, EndWherePagesNameEverNewAddresses)
{
    WebServer server;
    std::atomic<int> pages = 0;
    server.serve("/", [&](const WebRequest &request) {
        return page(++pages > 100 ? "" : "<title>Tea</title><link rel=canonical href='" + request.path + "?tea'>");
    });
    QStringList found;
    TSiteList().RunSiteScan({.url = server.url("/"), .level = 1, .obeyRobots = true}, [&](const QString &url) { found << url.mid(server.url("").size()); });
    EXPECT_LT(pages, 10);
    EXPECT_EQ(found, QStringList(u"/"_s));
}

TEST(SiteScans, TellWhyNoPageWasFound)
{
    WebServer server;
    EXPECT_EQ(TSiteList().RunSiteScan({.url = server.url("/")}, [](const QString &) {}).failure, u"Not Found"_s);
    for (const WebAnswer &move : {WebAnswer{.status = 301, .lines = {"Location: http://elsewhere.localhost:1/"}},
                                  page("<meta http-equiv=refresh content='0; url=http://elsewhere.localhost:1/'>")}) {
        server.set("/", move);
        const TScanCounts counts = TSiteList().RunSiteScan({.url = server.url("/")}, [](const QString &) {});
        EXPECT_EQ(counts.found, 0);
        EXPECT_TRUE(counts.failure.contains(u"http://elsewhere.localhost:1/")) << counts.failure.toStdString();
    }
    server.set("/", {.status = 302, .lines = {"Location: /password"}}); // a shop that isn't open yet
    server.set("/password", page("<a href=/>Home</a><a href=/password>Enter</a>"));
    const TScanCounts counts = TSiteList().RunSiteScan({.url = server.url("/")}, [](const QString &) {});
    EXPECT_EQ(counts.found, 0);
    EXPECT_TRUE(counts.failure.contains(u"/password")) << counts.failure.toStdString();
}

TEST(SiteScans, CountPagesThatMayBeThere)
{
    WebServer server;
    server.set("/", page("<a href=1>1</a><a href=busy>b</a><a href=wall>w</a><a href=missing>m</a><a href=p.pdf>p</a><a href=gone>g</a>"
                         "<a href=http://elsewhere.localhost:1/>e</a><a href=mailto:ann@tea.test>a</a>"));
    server.set("/1", page("x"));
    server.set("/busy", {.status = 500});
    server.set("/wall", {.status = 403});
    server.set("/gone", {.status = 302, .lines = {"Location: /error?aspxerrorpath=/gone"}});
    server.set("/error?aspxerrorpath=/gone", page("Sorry"));
    server.set("/p.pdf", {.lines = {"Content-Type: application/pdf"}, .body = QByteArray(200'000, 'x')});
    const TScanCounts counts = TSiteList().RunSiteScan({.url = server.url("/")}, [](const QString &) {});
    EXPECT_EQ(counts.found, 2);
    EXPECT_EQ(counts.unread, 2);
    EXPECT_TRUE(counts.failure == u"Internal Server Error" || counts.failure == u"Forbidden") << counts.failure.toStdString();
}

TEST(SiteScans, SayThatTheSiteHasClosedMeanwhile)
{
    struct Case
    {
        WebAnswer away;
        QString told;
        QByteArray home;
    };
    constexpr std::chrono::milliseconds onItsWay(50); // as from any server, so that the home page is done first
    const WebAnswer notice{.status = 302, .lines = {"Location: /notice"}, .delay = onItsWay},
        logIn{.status = 401, .lines = {"WWW-Authenticate: Basic realm=tea"}, .delay = onItsWay};
    for (const Case &each : {Case{notice, u"/notice"_s, "/"}, Case{notice, u"/notice"_s, "/en/"}, Case{logIn, u"Unauthorized"_s, "/"}}) {
        for (const bool closes : {true, false}) {
            WebServer server;
            std::atomic<bool> isClosed = false;
            server.set("/", {.status = 302, .lines = {"Location: /en/"}});
            server.serve(each.home, [&](const WebRequest &) { return isClosed ? each.away : page("<a href=/1>1</a><a href=/2>2</a>"); });
            for (const QByteArray path : {"/1", "/2"}) {
                server.serve(path, [&](const WebRequest &) {
                    isClosed = closes;
                    return each.away;
                });
            }
            server.set("/notice", page("Back soon"));
            QStringList found;
            const TScanCounts counts = TSiteList().RunSiteScan({.url = server.url("/")}, [&](const QString &url) { found << url.mid(server.url("").size()); });
            const bool isNoticeListed = !closes && each.away.status == 302;
            EXPECT_EQ(found, QStringList(QString(each.home)) + (isNoticeListed ? QStringList(u"/notice"_s) : QStringList()));
            EXPECT_EQ(counts.unread, closes ? 2 : 0);
            EXPECT_EQ(counts.warning().contains(each.told), closes) << counts.warning().toStdString();
        }
    }
}

TEST(SiteScans, SayThatRobotsTxtIsUnknown)
{
    for (const int status : {503, 403, 404}) {
        WebServer server;
        server.set("/", page("x"));
        server.set("/robots.txt", {.status = status});
        const TScanCounts counts = TSiteList().RunSiteScan({.url = server.url("/"), .obeyRobots = true}, [](const QString &) {});
        EXPECT_EQ(counts.found, 1);
        EXPECT_EQ(counts.warning().contains(u"robots.txt could not be read"), status == 503) << status;
    }
}

TEST(SiteScans, SayThatAScriptHidesTheLinks)
{
    WebServer server;
    server.set("/", page("<div id=app></div><script src=app.js></script>"));
    const TScanCounts counts = TSiteList().RunSiteScan({.url = server.url("/")}, [](const QString &) {});
    EXPECT_EQ(counts.found, 1);
    EXPECT_TRUE(counts.warning().contains(u"may lack pages")) << counts.warning().toStdString();
}

TEST(SiteScans, FindThePagesThatAreThere)
{
    WebServer server;
    server.set("/", page("<a href=1>1</a><a href=secret/x>s</a><a href=old>o</a><a href=missing>m</a><a href=p.pdf>p</a><a href=no>n</a><a href=hidden>h</a>"));
    server.set("/1", page("<a href=2>2</a>"));
    server.set("/2", page("<a href=3>3</a><a href=moved>m</a><a href=slides>s</a>"));
    server.set("/moved", page("<META HTTP-EQUIV=Refresh content='0; url=3'>"));
    server.set("/slides", page("<meta http-equiv=refresh content='20; url=3'>"));
    server.set("/3", page("<meta name=robots content='max-image-preview:none'>"));
    server.set("/no", page("<meta name=ROBOTS content='NoIndex'>"));
    WebAnswer hidden = page("x");
    hidden.lines += "X-Robots-Tag: noindex";
    server.set("/hidden", hidden);
    server.set("/secret/x", page("x"));
    server.set("/old", {.status = 301, .lines = {"Location: /new"}});
    server.set("/new", page("x"));
    server.set("/p.pdf", {.lines = {"Content-Type: application/pdf"}, .body = "x"});
    server.set("/robots.txt", {.body = "User-agent: *\nDisallow: /\n\nUser-agent: Googlebot\nUser-agent: Bingbot\nDisallow: /secret/"});
    const struct { const char *what; int level; bool obeyRobots; QStringList found; } cases[] = {
        {"one level", 1, false, {u"/"_s, u"/1"_s, u"/hidden"_s, u"/new"_s, u"/no"_s, u"/secret/x"_s}},
        {"whole site, as robots may", 0, true, {u"/"_s, u"/1"_s, u"/2"_s, u"/3"_s, u"/new"_s, u"/slides"_s}},
    };
    for (const auto &c : cases) {
        QStringList found;
        TSiteList().RunSiteScan({.url = server.url("/"), .level = c.level, .obeyRobots = c.obeyRobots},
                                [&](const QString &url) { found << url.mid(server.url("").size()); });
        found.sort();
        EXPECT_EQ(found, c.found) << c.what;
    }
}

TEST(SiteScans, EndWhenTheyAreStopped)
{
    WebServer server;
    server.serve("/", [](const WebRequest &request) { return page("<a href='/?" + request.path.mid(1) + "x'>further</a>"); });
    const auto scan = factory()->NewSiteScan();
    const auto params = factory()->NewListFrame()->GetListParams();
    params->SetValue(u"c_attr_resourceurl"_s, server.url("/"));
    std::atomic<int> found = 0;
    const QString warning = scan->ScanSite(params, [&](const QString &) {
        if (++found == 3)
            scan->StopScan();
    });
    EXPECT_EQ(warning, u"The list may lack pages: the scan was cancelled."_s);
    EXPECT_GE(found, 3);
    EXPECT_LT(found, 1000);
}

TEST(SiteScans, EndBeforeASiteTakesTheLastMemory)
{
    WebServer server;
    server.set("/", page("<a href=slow>further</a>"));
    server.set("/slow", {.delay = std::chrono::minutes(10)});
    const int before = platform::mostMemory.exchange(0);
    const TScanCounts counts = TSiteList().RunSiteScan({.url = server.url("/")}, [](const QString &) {});
    platform::mostMemory = before;
    EXPECT_GT(counts.found, 0);
    EXPECT_TRUE(counts.warning().contains(u"no memory left")) << counts.warning().toStdString();
}

} // namespace
