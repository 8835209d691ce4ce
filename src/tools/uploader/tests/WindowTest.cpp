// The uploader's window with its settings and its editor, used as a person does.
#include "Coreforms/Plugformbase.h"
#include "Site.h"
#include "core/Coreinst.h"
#include "core/Sites.h"
#include "framework/contracts/Host.h"
#include "plugin.h"
#include "zqBase/Autobackup.h"
#include "zqSTDriveFrame/uDriveFrame.h"
#include "zqStUploadCfg/uUploaderCfg.h"
#include "core/StoredSettings.h"
#include <QClipboard>
#include <QHeaderView>
#include <QListWidget>
#include <QMdiArea>
#include <QMdiSubWindow>
#include <QMenu>
#include <QProgressDialog>
#include <QTreeWidget>
#include <utime.h>

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context);

using namespace zqSTDriveFrame;
using namespace zqStUploadCfg;
using core::ReadGroup;
using core::WriteGroups;

namespace {

struct Project : Object<core::ISiteGeneric>
{
    explicit Project(int id) : id(id) {}
    int GetId() const override { return id; }
    int GetServerId() const override { return 0; }
    QString GetUrl() const override { return "http://www.a.test/shop/"; }
    QString GetDescription() const override { return "A site"; }
    QVariant Value(const QString &) const override { return {}; }
    const int id;
};

bool waitFor(const std::function<bool()> &condition)
{
    return QTest::qWaitFor(condition, 60'000);
}

class Window : public testing::Test
{
protected:
    using Step = std::function<void(QDialog &dialog)>;

    static void SetUpTestSuite() { core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb")); }
    Window()
    {
        if (zqStSkins::SkinManager().getSkinPath().isEmpty()) {
            EXPECT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), "");
        }
        WriteGroups(project, {{"FTP", zqVaxoUtils::StoredValuesOf({"127.0.0.1", QString::number(server.port()), "ann", "s3cret"})},
                              {"Uploader", {{"LocalStartDir", local.path()}}}});
        // Each step runs in a timer of its own, since it may open the next dialog.
        m_user.callOnTimeout([this] {
            const auto dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
            if (!dialog || qobject_cast<QProgressDialog *>(dialog) || dialog->property("taken").toBool()) // slow machines show progress
                return;
            dialog->setProperty("taken", true);
            if (const auto box = qobject_cast<QMessageBox *>(dialog))
                asked += box->text();
            EXPECT_FALSE(steps.isEmpty()) << dialog->windowTitle().toStdString() << asked.value(asked.size() - 1).toStdString();
            QTimer::singleShot(0, dialog, [dialog, step = steps.isEmpty() ? Step([](QDialog &stray) { stray.done(QMessageBox::Abort); }) : steps.takeFirst()] { step(*dialog); });
        });
        m_user.start(2);
    }
    ~Window() override
    {
        if (window)
            window->parentWidget()->close();
        EXPECT_TRUE(waitFor([this] { return !window; }));
        Coreforms::SetWindowArea(nullptr);
        EXPECT_TRUE(steps.isEmpty());
    }

    void open()
    {
        m_area.resize(1280, 720);
        m_area.show();
        Coreforms::SetWindowArea(&m_area);
        m_form = query<core::IPluginForm>(CreatePluginForm(std::make_shared<TestPlugin>("Uploader"), std::make_shared<Project>(project)));
        window = m_form->GetWindow();
        here = &control<Tfrm_BaseDrive>(*window, "frm_Local");
        there = &control<Tfrm_BaseDrive>(*window, "frm_Ftp");
    }
    void connectServer() { control<QPushButton>(*window, "btn_Connect").click(); }
    void enter(Tfrm_BaseDrive *panel, const QString &row = {})
    {
        m_area.activateWindow();
        panel->setFocus();
        ASSERT_TRUE(waitFor([&] { return panel->isAncestorOf(QApplication::focusWidget()); }));
        if (!row.isEmpty())
            panel->List().SetSelected(panel->List().RowOf(row));
    }
    void press(Tfrm_BaseDrive *panel, const QKeySequence &keys, const QString &row = {})
    {
        enter(panel, row);
        QTest::keySequence(QApplication::focusWidget(), keys);
    }
    static Step push(const QString &text)
    {
        return [text](QDialog &dialog) {
            for (QPushButton *button : dialog.findChildren<QPushButton *>()) {
                if (button->text().remove(u'&') == text)
                    return button->click();
            }
            FAIL() << "no button " << text.toStdString();
        };
    }
    static Step type(const QString &name)
    {
        return [name](QDialog &dialog) {
            control<QComboBox>(dialog, "edName").setCurrentText(name);
            dialog.accept();
        };
    }
    static QString joined(const QList<TVNode *> &nodes)
    {
        QStringList all;
        for (const TVNode *node : nodes)
            all += node->GetName();
        return all.join(u' ');
    }
    static QString rows(const Tfrm_BaseDrive *panel) { return joined(panel->List().Items()); }

    static inline int s_projects = 8000;
    const int project = ++s_projects;
    const QTemporaryDir local, remote;
    FtpServer server{remote.path()};
    QPointer<QWidget> window;
    Tfrm_BaseDrive *here = nullptr, *there = nullptr;
    QList<Step> steps; // one for each dialog to come
    QStringList asked;
    QMdiArea m_area;

private:
    Ref<core::IPluginForm> m_form;
    QTimer m_user;
};

TEST_F(Window, ShowsFileNamesInANarrowWindowToo)
{
    open();
    QHeaderView *columns = here->List().header();
    EXPECT_EQ(columns->length(), here->List().viewport()->width());
    m_area.resize(760, 500);
    EXPECT_GE(columns->sectionSize(0), 150);
}

TEST_F(Window, ShowsNamesOfOlderSystemsInTheirLetters)
{
    const QString prices = TextOf("\xF6\xE5\xED\xFB.html"), photo = TextOf("\xF4\xEE\xF2\xEE"); // windows-1251
    put(local, {{prices, "1"}, {photo + "/1.jpg", "2"}, {"отель.html", "3"}});
    open();
    const auto shown = [this](const QString &name) { return here->List().model()->index(here->List().RowOf(name), 0).data().toString(); };
    EXPECT_EQ(shown(prices), "цены.html");
    EXPECT_EQ(shown(photo), "фото");
    EXPECT_EQ(shown("отель.html"), "отель.html");
    steps = {push("No")};
    press(here, Qt::Key_Delete, prices);
    EXPECT_EQ(asked, QStringList("Delete \"цены.html\" from this computer?"));
    std::filesystem::remove_all(local.path().toStdString()); // Qt can't name them all
}

TEST_F(Window, AfterSeveralDeletedFilesTheNextIsMarked)
{
    put(local, {{"a", "1"}, {"b", "2"}, {"c", "3"}, {"d", "4"}, {"e", "5"}, {"f", "6"}});
    open();
    press(here, Qt::SHIFT | Qt::Key_Down, "b");
    press(here, Qt::SHIFT | Qt::Key_Down);
    steps = {push("Yes")};
    press(here, Qt::Key_Delete);
    EXPECT_EQ(rows(here), ".. a e f");
    EXPECT_EQ(joined(here->Selection()), "e");
}

TEST_F(Window, CopiesRenamesAndDeletesByKeyboard)
{
    put(local, {{"a.htm", "small"}, {"A.htm", "capital"}, {"img/50% #1.png", "x"}, {".htaccess", "deny"}});
    open();
    EXPECT_EQ(rows(here), ".. img a.htm A.htm");
    press(here, Qt::Key_F5, "a.htm"); // offline: nothing
    connectServer();
    EXPECT_EQ(control<QLabel>(*window, "lb_State").text(), "Ready");

    press(here, Qt::CTRL | Qt::Key_H);
    press(here, Qt::CTRL | Qt::Key_A);
    EXPECT_EQ(joined(here->Selection()).size(), QString(".htaccess a.htm A.htm").size());
    press(here, Qt::Key_Home);
    press(here, Qt::SHIFT | Qt::Key_End); // folders, too
    steps = {push("No"), push("Yes")};
    press(here, Qt::Key_F5);
    EXPECT_EQ(contents(remote), Files());
    press(here, Qt::Key_F5);
    EXPECT_EQ(asked.last(), "Copy 4 item(s)\nfrom " + local.path() + "/\nto /?");
    EXPECT_EQ(contents(remote), contents(local));

    steps = {type("b.htm"), push("Yes"), push("Yes")};
    press(there, Qt::SHIFT | Qt::Key_F6, "A.htm");
    EXPECT_EQ(joined(there->Selection()), "b.htm");
    press(there, Qt::Key_F5);
    EXPECT_EQ(contents(local)["b.htm"], "capital");
    press(there, Qt::Key_Delete);
    EXPECT_EQ(asked.last(), "Delete \"b.htm\" from the server?");
    EXPECT_EQ(there->List().GetFocused(), there->List().Items().last());
    EXPECT_FALSE(contents(remote).contains("b.htm"));

    press(there, Qt::CTRL | Qt::Key_PageDown, "img");
    EXPECT_EQ(rows(there), ".. 50% #1.png");
    connectServer();
    EXPECT_EQ(ReadGroup(project, "FTP")["FTPStartDir"], "/img/");
    connectServer();
    press(there, Qt::Key_Backspace);
    EXPECT_EQ(joined(there->Selection()), "img");
}

TEST_F(Window, TellsWhereAnUploadMissesTheSite)
{
    put(local, {{"a.htm", "new"}});
    put(remote, {{"httpdocs/a.htm", "old"}});
    open();
    connectServer();
    steps = {push("No"), push("No")};
    press(here, Qt::Key_F5, "a.htm");
    EXPECT_EQ(asked.last(), "Copy \"a.htm\"\nfrom " + local.path() + "/\nto /?\n\nVisitors usually see only what lies in the folder \"httpdocs\" there.");
    press(there, Qt::CTRL | Qt::Key_PageDown, "httpdocs");
    press(here, Qt::Key_F5, "a.htm");
    EXPECT_EQ(asked.last(), "Copy \"a.htm\"\nfrom " + local.path() + "/\nto /httpdocs/?");
}

TEST_F(Window, DeletesWhereTheUserClickedWhileAnotherWindowHasTheKeyboard)
{
    put(local, {{"a.htm", "here"}});
    put(remote, {{"b.htm", "there"}});
    open();
    connectServer();
    enter(here, "a.htm");
    QWidget other;
    other.show();
    other.activateWindow();
    ASSERT_TRUE(waitFor([&] { return other.isActiveWindow(); }));

    QTreeView &files = there->List();
    QTest::mouseClick(files.viewport(), Qt::LeftButton, {}, files.visualRect(files.model()->index(there->List().RowOf("b.htm"), 0)).center());
    steps = {push("Yes")};
    for (QToolButton *button : window->findChildren<QToolButton *>()) {
        if (button->text() == "Delete")
            button->click();
    }
    EXPECT_EQ(asked, QStringList("Delete \"b.htm\" from the server?"));
    EXPECT_EQ(contents(remote), Files());
}

TEST_F(Window, AsksNothingWhileTheUserIsInAnotherTool)
{
    put(local, {{"a.htm", "new"}});
    put(remote, {{"a.htm", "old"}});
    open();
    connectServer();
    server.intercept([](Session &) {
        QThread::msleep(100); // the user leaves meanwhile
        return false;
    });
    const std::unique_ptr<QMdiSubWindow> other(m_area.addSubWindow(new QWidget));
    steps = {[&](QDialog &dialog) {
        push("Yes")(dialog);
        QTimer::singleShot(0, &m_area, [&] {
            other->show();
            m_area.setActiveSubWindow(other.get());
        });
        QTimer::singleShot(1000, &m_area, [this] {
            EXPECT_EQ(asked.size(), 1);
            m_area.setActiveSubWindow(static_cast<QMdiSubWindow *>(window->parentWidget()));
        });
    }, push("Overwrite")};
    press(here, Qt::Key_F5, "a.htm");
    EXPECT_EQ(contents(remote)["a.htm"], "new");
}

TEST_F(Window, TellsWhatFailedWhenTheUserIsBackFromAnotherTool)
{
    put(local, {{"a.htm", "1"}, {"b.htm", "2"}});
    open();
    connectServer();
    std::atomic<bool> isFull = true;
    server.intercept([&](Session &session) {
        if (session.verb != "STOR")
            return false;
        if (isFull.exchange(false))
            return session.say("552 Disk full.");
        QThread::msleep(500); // the user leaves meanwhile
        return false;
    });
    const std::unique_ptr<QMdiSubWindow> other(m_area.addSubWindow(new QWidget));
    steps = {push("Yes"), [&](QDialog &dialog) {
        push("Ignore")(dialog);
        QTimer::singleShot(100, &m_area, [&] {
            other->show();
            m_area.setActiveSubWindow(other.get());
        });
    }, push("OK")};
    enter(here);
    QTest::keySequence(QApplication::focusWidget(), Qt::CTRL | Qt::Key_A);
    press(here, Qt::Key_F5);
    QTest::qWait(100);
    EXPECT_EQ(m_area.currentSubWindow(), other.get());
    EXPECT_EQ(steps.size(), 1);
    m_area.setActiveSubWindow(static_cast<QMdiSubWindow *>(window->parentWidget()));
    EXPECT_TRUE(waitFor([this] { return steps.isEmpty(); }));
    EXPECT_TRUE(asked.last().startsWith("Not everything was done")) << asked.last().toStdString();
}

TEST_F(Window, SortsFiltersAndKeepsTheSelectionWhenTheFolderChanges)
{
    put(local, {{"b.HTM", "1"}, {"a.txt", "22"}, {"c.css", "333"}, {"z/", ""}});
    open();
    EXPECT_FALSE(here->List().model()->data({}).isValid()) << "Ctrl+C asks for it without a current row";
    const auto click = [this](int column) {
        const QHeaderView &header = *here->List().header();
        QTest::mouseClick(header.viewport(), Qt::LeftButton, {}, {header.sectionViewportPosition(column) + 20, 10});
    };
    click(siSize);
    EXPECT_EQ(rows(here), ".. z c.css a.txt b.HTM");
    click(siSize);
    EXPECT_EQ(rows(here), ".. z b.HTM a.txt c.css");
    click(siName);

    steps = {type("*.htm, *.php; css;"), type("*.htm")};
    press(here, Qt::KeypadModifier | Qt::Key_Plus);
    put(local, {{"a2.htm", ""}});
    ASSERT_TRUE(waitFor([this] { return rows(here).contains("a2.htm"); }));
    EXPECT_EQ(joined(here->Selection()), "b.HTM c.css");
    press(here, Qt::CTRL | Qt::Key_C);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "b.HTM\nc.css");

    here->ac_FilterDlg->trigger();
    EXPECT_EQ(rows(here), ".. z a2.htm b.HTM");
    control<QAction>(*window, "ac_ApplyFilter").trigger();
    EXPECT_EQ(rows(here), ".. z a.txt a2.htm b.HTM c.css");
    EXPECT_EQ(ReadGroup(project, "Uploader")["Local_FilterOn"], false);
}

TEST_F(Window, TabGoesFromLeftToRightAndToTheCommands)
{
    open();
    connectServer();
    enter(here);
    QStringList stops;
    for (int i = 0; i < 6; ++i) {
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
        stops += QApplication::focusWidget()->objectName();
    }
    EXPECT_EQ(stops.join(u' '), "btn_Connect DropDown btn_QuickDir btn_ShowLog List ");
    EXPECT_EQ(control<QToolButton>(*window, "btn_Copy").text(), "Download");
}

TEST_F(Window, MakesFoldersOnAnEmptyServerAsTheyAreTyped)
{
    open();
    const auto &offer = control<QLabel>(*there, "lblOffline");
    EXPECT_TRUE(offer.text().contains("Connect"));
    connectServer();
    EXPECT_EQ(offer.text(), "");
    for (const char *name : {"images", "Image", "Images"}) {
        steps = {[name](QDialog &dialog) {
            QTest::keyClicks(&control<QComboBox>(dialog, "edName"), name);
            dialog.accept();
        }};
        press(there, Qt::Key_F7);
    }
    EXPECT_EQ(contents(remote).keys(), (QStringList{"Image/", "Images/", "images/"}));
}

TEST_F(Window, TriesAStartFolderAgainThatIsNotThereOnce)
{
    WriteGroups(project, {{"FTP", {{"FTPStartDir", "/www/"}}}});
    open();
    connectServer();
    ASSERT_EQ(there->Server()->MissingFolder(), "/www/");
    window->parentWidget()->close();
    ASSERT_TRUE(waitFor([this] { return !window; }));
    EXPECT_EQ(ReadGroup(project, "FTP")["FTPStartDir"], "/www/");
}

TEST_F(Window, ChoosesAFolderInTheTree)
{
    put(remote, {{"a/deep/x.htm", ""}, {"b.htm", ""}});
    open();
    connectServer();
    press(there, Qt::CTRL | Qt::Key_T);
    auto &tree = control<QTreeWidget>(*there, "FolderTree");
    ASSERT_EQ(tree.currentItem()->childCount(), 1);
    QTreeWidgetItem *folder = tree.currentItem()->child(0);
    QTest::keyClick(&tree, Qt::Key_Asterisk);
    EXPECT_FALSE(folder->isExpanded());
    folder->setExpanded(true);
    tree.setCurrentItem(folder->child(0));
    EXPECT_FALSE(there->ac_Refresh->isEnabled());
    control<QPushButton>(*there, "btn_Ok").click();
    EXPECT_EQ(rows(there), ".. x.htm");
    EXPECT_TRUE(there->ac_Refresh->isEnabled());
}

TEST_F(Window, UploadsWhatChangedWhenAnotherToolAsks)
{
    put(local, {{"site/new.htm", "1"}, {"site/old.htm", "2"}, {"site/sub/one.htm", "3"}, {"site/sub/two.htm", "4"},
                {"site/new.php.bak", "password"}, {"site/new.php~", "password"}, {"site/.new.php.swp", "password"}, {"site/sub/.git/HEAD", "5"}});
    const utimbuf longAgo{1000, 1000};
    utime(qPrintable(local.filePath("site/old.htm")), &longAgo);
    const time_t lastWeek = time(nullptr) - 7 * 24 * 3600; // nothing has been uploaded yet
    const utimbuf earlier{lastWeek, lastWeek};
    utime(qPrintable(local.filePath("site/sub/two.htm")), &earlier);
    WriteGroups(project, {{"Uploader", {{"ScanDir", local.filePath("site")}, {"Adv_Select_FileDate", "0"}, {"Adv_Select_FileDateT", "1"},
                                        {"Adv_Select_DateEnd", "2020-01-31T00:00:00"}, {"Adv_Select_Filter", "*.htm*,*.php*"}}}});
    steps = {push("Yes"), push("OK"), push("Yes")};
    open();
    ASSERT_TRUE(waitFor([this] { return here->ShownTree(); }));
    EXPECT_EQ(ReadGroup(project, "Uploader")["ScanDir"], "");

    QTreeWidgetItem *sub = control<QTreeWidget>(*here, "SelectionTree").topLevelItem(0);
    sub->child(0)->setCheckState(0, Qt::Unchecked);
    EXPECT_EQ(sub->checkState(0), Qt::PartiallyChecked);
    sub->setCheckState(0, Qt::Checked); // a click on what is partly checked
    EXPECT_EQ(sub->child(1)->checkState(0), Qt::Unchecked);
    sub->child(1)->setCheckState(0, Qt::Checked);
    EXPECT_EQ(control<QLabel>(*here, "lblCount").text(), "2 bytes in 2 file(s)");
    enter(there);
    connectServer();
    enter(there); // to choose the folder
    EXPECT_EQ(control<QToolButton>(*window, "btn_Copy").text(), "Upload");
    control<QToolButton>(*window, "btn_Copy").click();
    EXPECT_EQ(contents(remote), (Files{{"new.htm", "1"}, {"sub/two.htm", "4"}}));
    control<QPushButton>(*here, "btn_CloseSelect").click();
    EXPECT_FALSE(here->ShowsTree());
}

TEST_F(Window, OffersAllThatChangedSinceTheLastUpload)
{
    const QString site = local.filePath("site"), setting = "Uploaded " + site.right(200);
    put(local, {{"site/friday.htm", "1"}, {"site/monday.htm", "2"}, {"site/old.htm", "3"}});
    const auto saved = [&](const char *file, int daysAgo) {
        const time_t then = QDateTime::currentDateTime().addDays(-daysAgo).toSecsSinceEpoch();
        const utimbuf times{then, then};
        utime(qPrintable(site + '/' + file), &times);
    };
    saved("friday.htm", 3);
    saved("old.htm", 9);
    const QDate today = QDate::currentDate();
    WriteGroups(project, {{"Uploader", {{"ScanDir", site + '/'}, {"Local_FilterOn", "1"}, {"Local_Filter", "*.jpg"}, {"Adv_Select_FileDateT", "1"},
                                        {setting, today.addDays(-4).toString(Qt::ISODate)}, {"UploadedTo " + site.right(200), "/shop/"}}}});
    steps = {push("Yes"), push("OK"), push("Yes")};
    open();
    ASSERT_TRUE(waitFor([this] { return here->ShownTree(); }));
    enter(there);
    connectServer();
    enter(here);
    QTreeWidgetItem *friday = control<QTreeWidget>(*here, "SelectionTree").topLevelItem(0);
    friday->setCheckState(0, Qt::Unchecked); // it isn't ready, and the next search offers it again
    control<QToolButton>(*window, "btn_Copy").click();
    EXPECT_EQ(contents(remote), (Files{{"monday.htm", "2"}}));
    EXPECT_EQ(ReadGroup(project, "Uploader")[setting].toDate(), today.addDays(-4));
    friday->setCheckState(0, Qt::Checked);
    steps = {push("Yes"), push("Skip"), push("OK")};
    control<QToolButton>(*window, "btn_Copy").click();
    EXPECT_EQ(ReadGroup(project, "Uploader")[setting].toDate(), today.addDays(-4)) << "nor has the skipped one gone";
    steps = {push("Yes"), push("Overwrite"), push("Overwrite")};
    control<QToolButton>(*window, "btn_Copy").click();
    EXPECT_EQ(contents(remote), (Files{{"friday.htm", "1"}, {"monday.htm", "2"}}));
    EXPECT_EQ(ReadGroup(project, "Uploader")[setting].toDate(), today);
    EXPECT_EQ(asked.filter("went to /shop/\nWhat was uploaded there before may be missing").size(), 1) << "until the user has confirmed another place";
}

TEST_F(Window, EnterPutsNoPartOfTheSiteInPlaceOfItsHomePage)
{
    put(local, {{"site/index.htm", "home"}, {"site/shop/index.htm", "new shop"}});
    put(remote, {{"index.htm", "home"}, {"shop/index.htm", "shop"}});
    WriteGroups(project, {{"Uploader", {{"ScanDir", local.filePath("site/shop")}}}});
    const Step pressEnter = [](QDialog &dialog) { QTest::keyClick(&dialog, Qt::Key_Return); };
    steps = {push("Yes"), push("OK"), pressEnter};
    open();
    ASSERT_TRUE(waitFor([this] { return here->ShownTree(); }));
    connectServer();
    control<QToolButton>(*window, "btn_Copy").click();
    EXPECT_EQ(contents(remote)["index.htm"], "home");

    enter(there, "shop");
    press(there, Qt::Key_Return);
    ASSERT_TRUE(waitFor([this] { return rows(there) == ".. index.htm"; }));
    steps = {pressEnter, push("Overwrite")};
    control<QToolButton>(*window, "btn_Copy").click();
    EXPECT_EQ(contents(remote), (Files{{"index.htm", "home"}, {"shop/index.htm", "new shop"}}));
}

TEST_F(Window, EnterPutsNoHomePageInPlaceOfAnotherOne)
{
    put(local, {{"site/index.htm", "new home"}, {"site/blog/index.htm", "new blog"}, {"site/shop/index.htm", "shop"}, {"copy/index.htm", "new shop"}});
    const Files online{{"index.htm", "home"}, {"blog/index.htm", "blog"}, {"shop/index.htm", "shop"}};
    put(remote, online);
    const Step pressEnter = [](QDialog &dialog) { QTest::keyClick(&dialog, Qt::Key_Return); };
    const std::map<QString, QString> places{{"site", "/shop/"}, {"site/blog", "/shop/"}, {"copy", "/"}}; // the last by the project's address
    for (const auto &[folder, place] : places) {
        WriteGroups(project, {{"FTP", {{"FTPStartDir", place}}}, {"Uploader", {{"ScanDir", local.filePath(folder)}}}});
        steps = {push("Yes"), push("OK"), pressEnter};
        open();
        ASSERT_TRUE(waitFor([this] { return here->ShownTree(); }));
        connectServer();
        EXPECT_EQ(PlaceOf(there->Folder()).Path, place);
        control<QToolButton>(*window, "btn_Copy").click();
        EXPECT_EQ(contents(remote), online) << folder;
        window->parentWidget()->close();
        ASSERT_TRUE(waitFor([this] { return !window; }));
    }
}

TEST_F(Window, NeverOffersTheHomeFolderForPagesInSeveralPlaces)
{
    for (const QString &folder : {QDir::homePath(), QString("/")}) {
        WriteGroups(project, {{"Uploader", {{"ScanDir", folder}}}});
        steps = {push("OK")};
        open();
        ASSERT_TRUE(waitFor([this] { return !asked.isEmpty() && steps.isEmpty() && !QApplication::activeModalWidget(); }));
        EXPECT_EQ(PlaceOf(here->Folder()).Path, local.path() + u'/');
        window->parentWidget()->close();
        ASSERT_TRUE(waitFor([this] { return !window; }));
        asked.clear();
    }
}

TEST_F(Window, OffersWhatAnotherToolAsksForAfterItsUpload)
{
    put(local, {{"site/a.htm", "1"}});
    open();
    connectServer();
    server.intercept([](Session &) {
        QThread::msleep(100);
        return false;
    });
    const std::unique_ptr<QMdiSubWindow> other(m_area.addSubWindow(new QWidget));
    steps = {[&](QDialog &dialog) {
        push("Yes")(dialog);
        QTimer::singleShot(0, &m_area, [&] {
            other->show();
            m_area.setActiveSubWindow(other.get());
        });
        QTimer::singleShot(100, &m_area, [this] {
            WriteGroups(project, {{"Uploader", {{"ScanDir", local.filePath("site")}}}});
            m_area.setActiveSubWindow(static_cast<QMdiSubWindow *>(window->parentWidget()));
        });
    }, push("No")};
    press(here, Qt::Key_F5, "site");
    EXPECT_TRUE(waitFor([this] { return asked.size() == 2; }));
    EXPECT_EQ(asked.last(), "Would you like to scan project folder for changed files?\n\n" + local.filePath("site"));
    EXPECT_EQ(contents(remote), (Files{{"site/a.htm", "1"}}));
}

TEST_F(Window, EditsOnTheServerAndKeepsWhatCouldNotBeSent)
{
    const QByteArray page = "<meta charset=windows-1251>\r\n\xE6\n";
    put(remote, {{"a:b.htm", page}});
    open();
    connectServer();
    server.intercept([](Session &session) { return session.verb == "STOR" && session.say("552 Disk full."); });
    steps = {[&](QDialog &editor) {
        control<QPlainTextEdit>(editor, "SynEdit").insertPlainText("я");
        editor.reject();
        EXPECT_TRUE(editor.isVisible());
        server.intercept({});
        editor.reject();
    }, push("Yes"), push("Ignore"), push("Yes")};
    press(there, Qt::Key_F4, "a:b.htm");
    EXPECT_EQ(contents(remote), (Files{{"a:b.htm", "\xFF" + page}}));
    EXPECT_EQ(AsFile(there->List().GetFocused())->FileSize, page.size() + 1);
}

TEST_F(Window, AsksBeforeItReplacesWhatAnotherProgramHasWritten)
{
    put(local, {{"a.txt", "old"}, {"gone.txt", "old"}});
    put(remote, {{"a.txt", "old"}, {"gone.txt", "old"}});
    open();
    connectServer();
    for (const bool isRemote : {false, true}) {
        const QTemporaryDir &folder = isRemote ? remote : local;
        const auto save = [](QDialog &editor) {
            control<QPlainTextEdit>(editor, "SynEdit").insertPlainText("my ");
            control<QAction>(editor, "ac_Save").trigger();
        };
        steps = {[&](QDialog &editor) {
            put(folder, {{"a.txt", "theirs"}});
            save(editor);
            EXPECT_EQ(contents(folder)["a.txt"], "theirs");
            save(editor);
            EXPECT_EQ(contents(folder)["a.txt"], "my my old");
            save(editor); // asks nothing
            editor.reject();
        }, push("No"), push("Yes")};
        press(isRemote ? there : here, Qt::Key_F4, "a.txt");
        EXPECT_EQ(contents(folder)["a.txt"], "my my my old");

        steps = {[&](QDialog &editor) {
            std::filesystem::remove(folder.filePath("gone.txt").toStdString());
            save(editor);
            editor.reject();
        }};
        press(isRemote ? there : here, Qt::Key_F4, "gone.txt");
        EXPECT_EQ(contents(folder)["gone.txt"], "my old");
    }
}

TEST_F(Window, EditsLocalTextAsUtf8)
{
    put(local, {{"a.css", "b\n"}});
    open();
    steps = {[](QDialog &editor) {
        control<QPlainTextEdit>(editor, "SynEdit").insertPlainText("ж\n");
        control<QAction>(editor, "ac_Save").trigger();
        editor.reject(); // asks nothing
    }};
    press(here, Qt::Key_F4, "a.css");
    EXPECT_EQ(contents(local)["a.css"], "ж\nb\n");
}

TEST_F(Window, ShowsLongTextsAsPages)
{
    put(local, {{"a.log", QByteArray("short\r\n").repeated(300)}, {"b.log", QByteArray("long ").repeated(5000)}});
    open();
    for (const char *file : {"a.log", "b.log"}) {
        steps = {[](QDialog &viewer) {
            control<QAction>(viewer, "ac_Preview").trigger();
            viewer.reject();
        }, [&](QDialog &preview) {
            const QLabel &place = control<QLabel>(preview, "lblPage");
            EXPECT_TRUE(waitFor([&] { return place.text().startsWith("Page 1 of ") && place.text().section(' ', -1).toInt() > 1; })) << file;
            preview.reject();
        }};
        press(here, Qt::Key_F3, file);
    }
}

TEST_F(Window, WritesNoReferencesIntoScripts)
{
    put(local, {{"a.js", "f('\xE9')\n"}});
    open();
    steps = {[&](QDialog &editor) {
        auto &text = control<QPlainTextEdit>(editor, "SynEdit");
        text.insertPlainText("→");
        control<QAction>(editor, "ac_Save").trigger();
        EXPECT_EQ(contents(local)["a.js"], "f('\xE9')\n");
        EXPECT_TRUE(text.document()->isModified());
        text.undo();
        text.insertPlainText("é");
        control<QAction>(editor, "ac_Save").trigger();
        editor.reject();
    }, push("OK")};
    press(here, Qt::Key_F4, "a.js");
    EXPECT_EQ(contents(local)["a.js"], "\xE9" "f('\xE9')\n");
}

TEST_F(Window, ClosesWhileTheServerIsSilent)
{
    struct Closing : Object<core::IHost>
    {
        bool isClosing() override { return true; }
    };
    put(local, {{"a.htm", "1"}, {"b.htm", "2"}});
    for (const QString verb : {"STOR", "MDTM"}) { // within a file, and after it
        open();
        connectServer();
        server.intercept([&](Session &session) {
            if (session.verb == verb)
                QMetaObject::invokeMethod(window->parentWidget(), &QWidget::close, Qt::QueuedConnection);
            return session.verb == verb;
        });
        steps = {push("Yes")};
        const QWidget *host = window->window();
        core::Core()->Register("host", query<IInterface>(std::make_shared<Closing>()));
        enter(here);
        here->List().selectAll();
        press(here, Qt::Key_F5);
        EXPECT_TRUE(waitFor([this] { return !window; }));
        core::Core()->Register("host", {});
        const std::unique_ptr<QMessageBox> box(host->findChild<QMessageBox *>());
        ASSERT_TRUE(box) << verb.toStdString();
        EXPECT_EQ(box->text().contains("a.htm\" was cut off"), verb == "STOR");
        EXPECT_TRUE(box->text().contains("the window was closed before the end"));
        EXPECT_TRUE(zqBase::TakeToldAtStart().contains(box->text())) << "by the next start, as the box goes with the program";
    }
}

TEST_F(Window, AsksForTheAccessAndTakesAnAddressApart)
{
    WriteGroups(project, {{"FTP", {{"Host_Name", {}}, {"Pass", {}}}}});
    put(remote, {{"www/a.htm", ""}});
    open();
    steps = {push("Cancel"), [this](QDialog &dialog) {
        auto &host = control<QLineEdit>(dialog, "edHost");
        EXPECT_EQ(host.text(), "www.a.test");
        for (const char *refused : {"sftp://a.test", "ftp://ann:s3cret@a.test:2l/", "ann:s3cret@"}) {
            host.setText(refused);
            dialog.accept();
            EXPECT_TRUE(dialog.isVisible()) << refused;
        }
        host.setText(QString(" ftp://ann:s3cr%65t@127.0.0.1:%1/www").replace("%1", QString::number(server.port())));
        dialog.accept();
        EXPECT_EQ(host.text(), "127.0.0.1");
    }};
    connectServer();
    EXPECT_FALSE(there->Server()->GetConnected());
    connectServer();
    EXPECT_EQ(rows(there), ".. a.htm");
    for (const QVariant &stored : ReadGroup(project, "FTP"))
        EXPECT_FALSE(stored.toByteArray().contains("s3cr"));
}

TEST_F(Window, SettingsAreKeptByProjectAndCancelTakesChangesBack)
{
    TMainUploaderCfg config;
    config.LoadParams({project, "Uploader"});
    const auto deleteMask = [](QDialog &dialog) {
        auto &list = control<QListWidget>(dialog, "lstColors");
        list.setCurrentItem(list.findItems("*.xml", Qt::MatchExactly).value(0));
        const int row = list.currentRow();
        control<QPushButton>(dialog, "btnDeleteMask").click();
        EXPECT_EQ(list.currentRow(), row) << "the next one";
    };
    steps = {[&](QDialog &dialog) {
        deleteMask(dialog);
        dialog.reject();
    }, [&](QDialog &dialog) {
        EXPECT_TRUE(config.Values.Colors.contains("*.xml fnt_Color"));
        deleteMask(dialog);
        control<QListWidget>(dialog, "lstCommands").setCurrentRow(1);
        for (QCheckBox *box : control(dialog, "edPrimary").findChildren<QCheckBox *>())
            box->setChecked(box->text() != "Alt");
        WriteGroups(project, {{"FTP", {{"User_Name", "bob"}}}}); // the audit, meanwhile
        dialog.accept();
    }};
    EXPECT_FALSE(Tfrm_Config(nullptr, config, config.GetConfigs()));
    EXPECT_TRUE(Tfrm_Config(nullptr, config, config.GetConfigs()));
    EXPECT_FALSE(config.Values.Colors.contains("*.xml fnt_Color"));
    EXPECT_EQ(config.Values.FTP.User_Name, "bob");
    EXPECT_EQ(ReadGroup(project, "Uploader")["Shorcut_Refresh"], 0x6052);
    EXPECT_EQ(KeysOf(0x6052), QKeySequence("Ctrl+Shift+R"));
    config.LoadParams({++s_projects, "Uploader"});
    EXPECT_TRUE(config.Values.Colors.contains("*.xml fnt_Color"));
}

TEST_F(Window, FindsItsFolderAgainWhenAStickIsBack)
{
    const QString folder = local.path() + "/stick/shop/";
    WriteGroups(project, {{"Uploader", {{"LocalStartDir", folder}}}});
    open();
    EXPECT_EQ(PlaceOf(here->Folder()).Path, QDir::homePath() + u'/');
    window->parentWidget()->close();
    ASSERT_TRUE(waitFor([this] { return !window; }));
    EXPECT_EQ(ReadGroup(project, "Uploader")["LocalStartDir"], folder);
    put(local, {{"stick/shop/a.htm", "a"}});
    open();
    EXPECT_EQ(rows(here), ".. a.htm");
}

TEST_F(Window, AFullHotlistLosesNoFolder)
{
    WriteGroups(project, {{"Uploader", {{"Hist_QuickDirLocal", "/b\n/a"}, {"Hist_QuickDirLimit", 2}}}});
    open();
    QMenu &menu = *control<QToolButton>(*here, "btn_QuickDir").menu();
    const auto add = [&] {
        Q_EMIT menu.aboutToShow();
        for (QAction *action : menu.actions()) {
            if (action->text() == u"Add current directory")
                return action->trigger();
        }
    };
    steps = {push("OK")};
    add();
    EXPECT_TRUE(asked.value(0).contains("full"));
    steps = {[](QDialog &dialog) {
        auto &local = control(dialog, "grpLocalDirs");
        local.findChild<QLineEdit *>()->setText("/0");
        control<QPushButton>(local, "btnAddDir").click();
        EXPECT_EQ(local.findChild<QListWidget *>()->count(), 2);
        dialog.accept();
    }};
    Q_EMIT here->OnChangeQuickDirs();
    EXPECT_EQ(ReadGroup(project, "Uploader")["Hist_QuickDirLocal"], "/b\n/a");
}

TEST_F(Window, TheHotlistStaysInItsPlaceAndTakesEnter)
{
    WriteGroups(project, {{"Uploader", {{"Hist_QuickDirLocal", "/a\n/b\n/c\n/d"}}}});
    open();
    steps = {[](QDialog &dialog) {
        auto &local = control(dialog, "grpLocalDirs");
        local.findChild<QListWidget *>()->setCurrentRow(1);
        for (int i = 0; i < 2; ++i)
            control<QPushButton>(local, "btnDeleteDir").click();
        dialog.accept();
    }};
    Q_EMIT here->OnChangeQuickDirs();
    EXPECT_EQ(ReadGroup(project, "Uploader")["Hist_QuickDirLocal"], "/a\n/d");

    steps = {[](QDialog &dialog) {
        auto &box = *control(dialog, "grpLocalDirs").findChild<QLineEdit *>();
        box.setText("/e");
        QTest::keyClick(&box, Qt::Key_Return); // also closes the dialog
    }};
    Q_EMIT here->OnChangeQuickDirs();
    EXPECT_EQ(ReadGroup(project, "Uploader")["Hist_QuickDirLocal"], "/a\n/d\n/e");
}

TEST(RowColors, MixWhereRulesMeet)
{
    TVirtualTree tree;
    const auto file = new TBaseFiles({}, tree.CreateRoot<TRootFiles>());
    TRowColors colors;
    colors.SetColors({{"Normal files fnt_Color", Qt::black}, {"*.htm fnt_Color", QColor(0, 0, 200)}, {"index* fnt_Color", QColor(200, 0, 0)}});
    for (const auto &[name, color] : {std::pair("a.txt", QColor(Qt::black)), {"A.HTM", {0, 0, 200}}, {"index.htm", {160, 0, 39}}}) {
        file->Assign({.Name = name}, "/");
        EXPECT_EQ(colors.Of(*file, Qt::ForegroundRole), color) << name;
    }
}

} // namespace
