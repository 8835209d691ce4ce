#include "child.h"
#include "print.h"
#include "platform/database/Database.h"
#include "platform/objects/ClassTable.h"
#include "platform/objects/Exception.h"
#include "platform/system/Application.h"
#include "platform/system/EndInOrder.h"
#include "platform/system/Links.h"
#include "platform/system/ProgramFolder.h"
#include "platform/system/Registry.h"
#include "platform/threads/Sync.h"
#include <QApplication>
#include <QCryptographicHash>
#include <QDesktopServices>
#include <QDialog>
#include <QDir>
#include <QDrag>
#include <QFile>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QMessageBox>
#include <QPlainTextEdit>
#include <QPointer>
#include <QPushButton>
#include <QScopeGuard>
#include <QShortcut>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QUrl>
#include <gmock/gmock.h>
#include <csignal>
#include <sys/resource.h>

using testing::ElementsAre;

namespace {

class IThing : public virtual IInterface
{
public:
    static constexpr Iid<IThing> iid{"{EABD03BE-0922-4DE1-8EC0-2EA8145008BC}"};
};
const platform::ClassEntry entry("{40BF2E94-BA4B-442C-A4C5-942BA37A5D42}", [] { return std::make_shared<Object<IThing>>(); });

QByteArray contents(const QString &path)
{
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray("none");
}

void write(const QString &path, const QByteArray &text)
{
    QDir().mkpath(QFileInfo(path).path());
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(text) == text.size());
}

QStringList ship(const QTemporaryDir &shipped, const QStringList &names, const QByteArray &text)
{
    QByteArray sums;
    for (const QString &name : names) {
        write(shipped.filePath(name), text);
        sums += QCryptographicHash::hash(text, QCryptographicHash::Sha1).toHex() + "  " + name.toUtf8() + '\n';
    }
    write(shipped.filePath(QStringLiteral(".shipped")), sums);
    return platform::updateProgramFolder(shipped.path());
}

QString inFolder(const QString &name)
{
    return platform::programFolder() + u'/' + name;
}

} // namespace

TEST(Application, MessagesShowStrangersMarkupAsText)
{
    QMessageBox box(QMessageBox::Warning, {}, QStringLiteral("The server answered: <a href='file:///bin'>log in again</a>"));
    box.show();
    const auto *text = box.findChild<QLabel *>(QStringLiteral("qt_msgbox_label"));
    ASSERT_TRUE(text);
    EXPECT_EQ(text->textFormat(), Qt::PlainText);
}

TEST(Application, KeepsDialogsWithoutAnOwnerInFront)
{
    QWidget window;
    QDialog dialog;
    QMessageBox box;
    dialog.setModal(true);
    box.setModal(true);
    window.show();
    dialog.show();
    box.show();
    EXPECT_EQ(dialog.windowHandle()->transientParent(), window.windowHandle());
    EXPECT_EQ(box.windowHandle()->transientParent(), dialog.windowHandle());
}

TEST(Application, ClicksNoButtonThatHasGoneWhileItWasPressed)
{
    QWidget window, panel(&window);
    QPushButton stop("Stop", &panel);
    int clicks = 0;
    QObject::connect(&stop, &QPushButton::clicked, [&] { ++clicks; });
    window.show();
    for (const bool ends : {false, true}) {
        QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, stop.geometry().center());
        panel.setHidden(ends);
        QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, stop.geometry().center());
        EXPECT_EQ(clicks, 1);
    }
}

TEST(Application, DragsNoTextOnceTheButtonIsReleased)
{
    QWidget window;
    window.resize(500, 500);
    QPlainTextEdit field(QStringLiteral("green tea"), &window);
    window.show();
    field.selectAll();
    QWidget *text = field.viewport();
    const QPointF start(field.cursorRect().left() - 5, 5), outside(start.x(), -1); // too near for a drag
    for (const auto &[type, place] : {std::pair(QEvent::MouseButtonPress, start), {QEvent::MouseMove, outside}}) {
        QMouseEvent event(type, place, text->mapToGlobal(place), Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
        QApplication::sendEvent(text, &event);
    }
    QCursor::setPos(text->mapToGlobal(QPoint(300, 300)));
    bool drags = false; // the release goes to the drag, not to the field
    QTimer clock;
    clock.callOnTimeout([&] {
        drags |= text->findChild<QDrag *>() || field.findChild<QDrag *>();
        QDrag::cancel();
    });
    clock.start(50);
    QTest::qWait(400);
    EXPECT_FALSE(drags);
    QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, {400, 400});
    QTest::qWait(400);
    EXPECT_FALSE(drags) << "what is pressed next isn't the text";
    QTest::mouseRelease(window.windowHandle(), Qt::LeftButton, {}, {400, 400});
}

TEST(Application, HearsItsKeysFromARussianKeyboard)
{
    QLineEdit field("word");
    int found = 0;
    QObject::connect(new QShortcut(Qt::CTRL | Qt::Key_F, &field), &QShortcut::activated, [&] { ++found; });
    field.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&field));
    field.selectAll();
    const auto type = [&](char16_t letter, quint32 place, Qt::KeyboardModifiers modifiers) {
        QKeyEvent event(QEvent::KeyPress, letter, modifiers, place, 0, 0, modifiers ? QString() : QString(QChar(letter)));
        QCoreApplication::sendEvent(field.windowHandle(), &event);
    };
    type(u'А', 41, Qt::ControlModifier);
    EXPECT_EQ(found, 1);
    type(u'Ч', 53, Qt::ControlModifier);
    EXPECT_EQ(field.text(), "") << "cut";
    type(u'ч', 53, {});
    EXPECT_EQ(field.text(), "ч");
}

// A window's function has opened a dialog, and something waits in there, as for the network.
TEST(Child, DISABLED_IsToldToEndWithADialog)
{
    const QPointer window = new QWidget;
    window->setAttribute(Qt::WA_DeleteOnClose);
    window->show();
    bool hasOutlivedTheDialog = false;
    QTimer::singleShot(0, [&] {
        struct Wizard : QDialog
        {
            void reject() override { QMessageBox::question(this, {}, QStringLiteral("Cancel?")) == QMessageBox::Yes ? QDialog::reject() : void(); }
        } wizard;
        QDialog plain, &dialog = childArgument().endsWith(u"question") ? wizard : plain;
        QTimer::singleShot(0, [] {
            if (QEvent end(QEvent::Quit); childArgument().startsWith(u"session"))
                QCoreApplication::sendEvent(qApp, &end);
            else
                std::raise(SIGTERM);
            if (!childArgument().endsWith(u"GTK"))
                platform::waitFor({}, std::chrono::milliseconds(200));
        });
        if (childArgument().endsWith(u"GTK")) { // whose loop is none of Qt's
            dialog.setAttribute(Qt::WA_DontShowOnScreen);
            dialog.open();
            while (dialog.isVisible())
                QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        } else if (childArgument().endsWith(u"menu")) {
            QMenu menu;
            menu.addAction(QStringLiteral("Copy"));
            menu.exec();
        } else {
            dialog.exec();
        }
        hasOutlivedTheDialog = window && window->isVisible();
    });
    platform::Application::run();
    EXPECT_TRUE(hasOutlivedTheDialog);

    QDialog question; // of a window that closes after the loop
    QTimer::singleShot(500, &question, &QDialog::accept);
    EXPECT_FALSE(platform::isEnding() && question.exec()) << "waited for an answer";
}

TEST(Application, EndsDialogsBeforeTheWindowsThatHaveOpenedThem)
{
    for (const char *by : {"signal", "session", "signal, GTK", "session, GTK", "session, menu", "session, question"})
        EXPECT_TRUE(succeeded(startChild("IsToldToEndWithADialog", by))) << by;
}

TEST(Child, DISABLED_LosesItsDesktop)
{
    static const auto used = qScopeGuard([] { std::abort(); }); // by a thread, at the program's end
    const platform::EndInOrder inOrder([] {
        std::puts("heard");
        std::fflush(stdout);
    });
    qWarning("shop.test: The connection broke off."); // ends nothing
    std::puts("goes on");
    qWarning("The Wayland connection broke. Did the Wayland compositor die?"); // as Qt tells before it ends the process
    std::exit(2);
}

TEST(Application, EndsWithItsDesktop)
{
    const auto child = startChild("LosesItsDesktop");
    EXPECT_TRUE(child->waitForFinished());
    EXPECT_EQ(child->exitStatus(), QProcess::NormalExit);
    EXPECT_EQ(child->exitCode(), 1);
    EXPECT_EQ(child->readAllStandardOutput().count("goes on\nheard"), 1);
}

TEST(ProgramFolder, GetsWhatShipsAndKeepsWhatTheUserChanged)
{
    QTemporaryDir shipped;
    const QStringList names{QStringLiteral("plain"), QStringLiteral("Sub/changed"), QStringLiteral("own"), QStringLiteral("deleted"),
                            QStringLiteral("DB/Rules.qmt"), QStringLiteral("DB/sekb.qdb")};
    const auto ship = [&](const QByteArray &text) { ::ship(shipped, names, text); };
    const auto found = [&] {
        QList<QByteArray> list;
        for (const QString &name : names)
            list += contents(inFolder(name));
        return list;
    };

    write(inFolder(names[2]), "mine");
    ship("1");
    EXPECT_THAT(found(), ElementsAre("1", "1", "mine", "1", "1", "1"));
    write(inFolder(names[1]), "edited");
    write(inFolder(names[4]), "of an update");
    write(inFolder(names[5]), "used");
    QFile::remove(inFolder(names[3]));
    ship("1");
    EXPECT_THAT(found(), ElementsAre("1", "edited", "mine", "1", "of an update", "used"));
    for (const char *version : {"2", "3"}) {
        ship(version);
        EXPECT_THAT(found(), ElementsAre(version, "edited", "mine", version, version, version));
    }

    // A knowledge base that an update has made newer than the shipped one stays.
    write(inFolder(names[4]), "updated");
    write(inFolder(names[5]), "updated");
    write(shipped.filePath("BIN/revisions.ini"), "[Core]\nDBRevision=1200");
    const QString core = QStringLiteral("Software\\Sorvane\\Core"), revision = QStringLiteral("DBRevision");
    platform::Registry::setValue(core, revision, 5000);
    ship("3b");
    EXPECT_THAT(found(), ElementsAre("3b", "edited", "mine", "3b", "updated", "updated"));
    QFile::remove(inFolder(names[5])); // it was damaged
    ship("3b");
    EXPECT_THAT(found(), ElementsAre("3b", "edited", "mine", "3b", "updated", "3b"));
    EXPECT_FALSE(platform::Registry::value(core, revision).isValid());
    platform::Registry::setValue(core, revision, 998); // a restored backup has brought older rules
    ship("3");
    EXPECT_THAT(found(), ElementsAre("3", "edited", "mine", "3", "3", "3"));
    platform::Registry::removeValue(core, revision);

    // A start that brought version 4 was killed after its first file.
    const QByteArray four = QCryptographicHash::hash("4", QCryptographicHash::Sha1).toHex() + "  plain\n";
    write(inFolder(QStringLiteral(".shipped")), contents(inFolder(QStringLiteral(".shipped"))) + four);
    write(inFolder(names[0]), "4");
    ship("5");
    EXPECT_THAT(found(), ElementsAre("5", "edited", "mine", "5", "5", "5"));
}

TEST(ProgramFolder, TellsThatTheDiskToWhichTheDataWasMovedIsAway)
{
    const QString data = inFolder("DB"), before = inFolder("before");
    const bool hadData = QDir().rename(data, before);
    ASSERT_TRUE(QFile::link("/mnt/away/DB", data));
    try {
        ship(QTemporaryDir(), {"DB/work.qdb"}, "empty");
        ADD_FAILURE();
    } catch (const Exception &error) {
        EXPECT_TRUE(error.text().startsWith("The folder /mnt/away/DB is gone.")) << error.text().toStdString();
    }
    QFile::remove(data);
    EXPECT_TRUE(!hadData || QDir().rename(before, data));
}

TEST(ProgramFolder, TellsHowToGetBackDataThatSomebodyElseOwns)
{
    const QTemporaryDir shipped;
    const QString file = inFolder("DB/work.qdb");
    ship(shipped, {"DB/work.qdb"}, "empty");
    const uid_t user = geteuid();
    ASSERT_TRUE(QFile::setPermissions(file, {}) && (user || !seteuid(1001))); // which root might use all the same
    try {
        platform::updateProgramFolder(shipped.path());
        ADD_FAILURE();
    } catch (const Exception &error) {
        EXPECT_TRUE(error.text().contains("\nsudo chown -R " + QString::number(geteuid()) + " '")) << error.text().toStdString();
    }
    EXPECT_EQ(seteuid(user), 0);
    EXPECT_TRUE(QFile::setPermissions(file, QFile::ReadOwner | QFile::WriteOwner));
}

TEST(ProgramFolder, TellsWhichDataHasGone)
{
    const QTemporaryDir shipped;
    const QStringList names{QStringLiteral("DB/work.qdb"), QStringLiteral("DB/xmlcache.qdb"), QStringLiteral("DB/Rules.qmt")};
    EXPECT_THAT(ship(shipped, names, "empty"), ElementsAre());
    for (const QString &name : names)
        QFile::remove(inFolder(name));
    EXPECT_THAT(ship(shipped, names, "empty"), ElementsAre(inFolder(names[0])));
    EXPECT_EQ(contents(inFolder(names[0])), "empty");

    // A first start was cut off before all files had got their names.
    write(inFolder(QStringLiteral(".shipped")), contents(inFolder(QStringLiteral(".shipped"))) + "unfinished\n");
    QFile::remove(inFolder(names[0]));
    EXPECT_THAT(ship(shipped, names, "empty"), ElementsAre());
    EXPECT_EQ(contents(inFolder(names[0])), "empty");
}

TEST(ProgramFolder, GivesNoNumberOfALostDatabaseAgain)
{
    const QTemporaryDir folder;
    const QString file = folder.filePath(QStringLiteral("new.qdb"));
    platform::Database::create(file);
    platform::Database(file).executeScript(QStringLiteral("CREATE SEQUENCE GEN_SITE_ID; CREATE TABLE SITES (ID INT);"));
    platform::passUsedNumbers(file);
    platform::Database database(file);
    platform::Transaction transaction(database);
    EXPECT_GT(transaction.execute(QStringLiteral("INSERT INTO SITES VALUES (NEXT VALUE FOR GEN_SITE_ID) RETURNING ID")).integer(0), 1'000'000);
}

TEST(ProgramFolder, FindsFilesAsTheyAreSpelled)
{
    write(platform::programFolder() + QStringLiteral("/Templates/Report.XSL"), "x");
    EXPECT_EQ(platform::programFile(QStringLiteral("\\TEMPLATES\\report.xsl")), platform::programFolder() + QStringLiteral("/Templates/Report.XSL"));
    EXPECT_EQ(platform::programFile(QStringLiteral("templates/New.xsl")), platform::programFolder() + QStringLiteral("/Templates/New.xsl"));
}

TEST(Library, ExportsAreThoseOfTheLibraryItself)
{
    EXPECT_TRUE(platform::libraryFile(QStringLiteral("PLATFORM")).endsWith(QStringLiteral("/platform.so")));
    EXPECT_TRUE(platform::libraryFile(QStringLiteral("nothing")).isEmpty());
    EXPECT_THROW(platform::libraryExport(QStringLiteral("nothing"), "x"), Exception);
    EXPECT_THROW(platform::libraryExport(QStringLiteral("platform"), "qVersion"), Exception) << "of a library that it links";
}

TEST(ClassTable, MakesObjectsOfRegisteredClasses)
{
    EXPECT_TRUE(query<IThing>(platform::createObject(Guid::parse(u"{40BF2E94-BA4B-442C-A4C5-942BA37A5D42}"))));
    EXPECT_THROW(platform::createObject(Guid::create(), QStringLiteral("platform")), Exception);
}

TEST(Child, DISABLED_Runs)
{
    std::puts("starts");
    QTimer::singleShot(0, [] {
        std::puts("runs");
        std::fflush(stdout);
        throw Exception(QStringLiteral("an event handler failed"));
    });
    EXPECT_EQ(platform::Application::run(), 0);
}

TEST(Application, EndsWhenAskedAndSurvivesExceptions)
{
    const auto child = startChild(QStringLiteral("Runs"));
    child->setReadChannel(QProcess::StandardOutput);
    while (!child->readAllStandardOutput().contains("runs"))
        ASSERT_TRUE(child->waitForReadyRead());
    child->terminate();
    EXPECT_TRUE(succeeded(child));
}

TEST(Child, DISABLED_PrintsToNobody)
{
    std::raise(SIGPIPE); // as the system does then
}

TEST(Application, OutlivesWhoReadsItsOutput)
{
    EXPECT_TRUE(succeeded(startChild(QStringLiteral("PrintsToNobody"))));
}

static void startIn(const QString &home, QProcess &child)
{
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert(QStringLiteral("SORVANE_HOME"), home);
    environment.insert(QStringLiteral("SORVANE_CHILD"), QString());
    child.setProcessEnvironment(environment);
    child.start(QCoreApplication::applicationFilePath(), {QStringLiteral("--gtest_list_tests")});
    ASSERT_TRUE(child.waitForFinished());
}

TEST(Application, HidesANewProgramFolderFromOtherUsers)
{
    const QTemporaryDir folder;
    const QString home = folder.filePath(QStringLiteral("share/sorvane"));
    QProcess child;
    startIn(home, child);
    constexpr auto others = QFile::ReadGroup | QFile::WriteGroup | QFile::ExeGroup | QFile::ReadOther | QFile::WriteOther | QFile::ExeOther;
    EXPECT_TRUE(QFileInfo(home).isDir());
    EXPECT_FALSE(QFile::permissions(home) & others);
}

TEST(Application, TellsOnceWhichSettingsFileIsDamaged)
{
    QTemporaryDir home;
    const QString path = home.filePath(QStringLiteral("registry.json"));
    write(path, "{ \"Software");
    QProcess child;
    startIn(home.path(), child);
    EXPECT_EQ(child.exitCode(), 1);
    EXPECT_EQ(child.readAllStandardError().count(path.toUtf8()), 1);
    EXPECT_EQ(contents(path), "{ \"Software");
}

TEST(Links, TellWhenNothingOpensThem)
{
    const QByteArray path = qgetenv("PATH");
    const QTemporaryDir programs;
    const QString opener = programs.filePath(QStringLiteral("xdg-open")), opened = programs.filePath(QStringLiteral("opened"));
    qputenv("PATH", programs.path().toUtf8());
    QObject owner;
    platform::watchLinks(&owner);
    for (const char *code : {"0", "3"}) {
        write(opener, "#!/bin/sh\necho \"$1\" >'" + opened.toUtf8() + "'\nexit " + code + '\n');
        QFile::setPermissions(opener, QFile::ReadOwner | QFile::ExeOwner);
        EXPECT_TRUE(QDesktopServices::openUrl(QUrl(QStringLiteral("file:///a%20b.htm#12"))));
        EXPECT_TRUE(QTest::qWaitFor([&] { return contents(opened) == "file:///a%20b.htm#12\n"; }));
        const auto box = [] { return qobject_cast<QMessageBox *>(QApplication::activeModalWidget()); };
        EXPECT_EQ(QTest::qWaitFor(box, *code == '0' ? 300 : 5000), *code != '0');
        if (box()) {
            EXPECT_TRUE(box()->text().contains(QStringLiteral("/a b.htm")));
            box()->close();
        }
        QFile::remove(opener);
    }
    const int database = dup(STDERR_FILENO);
    write(opener, "#!/bin/sh\n[ -e /proc/$$/fd/" + QByteArray::number(database) + " ] || echo \"$1\" >'" + opened.toUtf8() + "'\n");
    QFile::setPermissions(opener, QFile::ReadOwner | QFile::ExeOwner);
    const QString program = programs.filePath(QStringLiteral("report.desktop")); // that would run
    write(program, "[Desktop Entry]\n");
    QDesktopServices::openUrl(QUrl::fromLocalFile(program));
    EXPECT_TRUE(QTest::qWaitFor([&] { return contents(opened) == "file://" + programs.path().toUtf8() + '\n'; }));
    close(database);
    qputenv("PATH", path);
}

TEST(Child, DISABLED_HasManyEvents)
{
    std::vector<platform::Event> events;
    for (int i = 0; i < 2000; ++i)
        events.emplace_back(platform::Event::Manual);
}

TEST(Application, GetsTheFilesThatItsThreadsNeed)
{
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    if (usual.rlim_max < 4000)
        GTEST_SKIP() << "this system allows nobody so many";
    const rlimit few{1024, usual.rlim_max}; // a desktop session's
    setrlimit(RLIMIT_NOFILE, &few);
    const auto child = startChild(QStringLiteral("HasManyEvents"));
    EXPECT_TRUE(succeeded(child));
    setrlimit(RLIMIT_NOFILE, &usual);
}

TEST(Child, DISABLED_HasATemporaryFolder)
{
    EXPECT_TRUE(QFileInfo(QDir::tempPath()).isWritable());
}

TEST(Application, TakesNoTemporaryFolderThatIsGone)
{
    const QByteArray own = qgetenv("TMPDIR");
    qputenv("TMPDIR", "/gone");
    const auto child = startChild("HasATemporaryFolder");
    qputenv("TMPDIR", own);
    EXPECT_TRUE(succeeded(child));
}
