/*
 * Checks the walk over checked folders and the dialog that asks for them, both through the factory
 * that core::manager hands out. A fixture lays out a small site in a temporary folder, and mark()
 * fills the selections of a scanner or selector. The scan cases share one scanner, so they set its
 * attributes anew before they run. Dialog answers are queued ahead of Execute(), which blocks
 * until the dialog closes.
 */
#include "SilentShare.h"
#include "core/Coreinst.h"
#include "platform/objects/Exception.h"
#include "platform/system/Files.h"
#include "platform/threads/Messages.h"
#include "print.h"
#include "zqSelector/ShellSelect.h"
#include <QApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QDir>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>
#include <gmock/gmock.h>

using namespace zqSelector;
using namespace Qt::StringLiterals;

namespace {

struct Selector : testing::Test
{
    Selector()
    {
        // b.txt is the one file here that the default masks leave out.
        for (const char *name : {"site/a.htm", "site/b.txt", "site/in/c.html", "site/out/d.htm", "site/out/back/e.php"}) {
            const QString path = folder.filePath(QString::fromLatin1(name));
            QDir().mkpath(QFileInfo(path).path());
            platform::writeFile(path, "x");
        }
        // The link leads from site/in back up to site: a walk that followed it blindly would go
        // round and report a.htm again.
        QFile::link(site, site + u"/in/loop"_s);
    }
    void mark(const Ref<jxFactory::IjxTable> &table, const QString &path, bool checked)
    {
        const auto row = table->AddRow();
        row->SetValue(u"value"_s, path);
        row->SetValue(u"checked"_s, checked);
    }

    QTemporaryDir folder;
    const QString site = folder.filePath(u"site"_s);
    const Ref<IShellFactory> factory = core::manager<IShellFactory>(u"zqSelector"_s);
};

TEST_F(Selector, FindsWhatIsChecked)
{
    const auto scanner = factory->CreateScanner();
    // "out" is switched off inside site and "back" is switched on again inside "out", so d.htm is
    // left out while e.php is found. The path "gone" doesn't exist and has to be passed over
    // without an exception.
    mark(scanner->GetSelections(), site, true);
    mark(scanner->GetSelections(), site + u"/out"_s, false);
    mark(scanner->GetSelections(), site + u"/out/back"_s, true);
    mark(scanner->GetSelections(), site + u"/gone"_s, true);
    const struct { const char *what; int kinds; bool thread, onMain; QStringList found; } cases[] = {
        {"files", 1, false, false, {u"/a.htm"_s, u"/in/c.html"_s, u"/out/back/e.php"_s}},
        {"folders, in a thread", 2, true, false, {u""_s, u"/in"_s, u"/out/back"_s}},
        {"both, told here", 3, true, true, {u""_s, u"/a.htm"_s, u"/in"_s, u"/in/c.html"_s, u"/out/back"_s, u"/out/back/e.php"_s}},
    };
    for (const auto &c : cases) {
        scanner->GetAttrs()->SetValue(u"c_attr_objtype"_s, c.kinds);
        scanner->GetAttrs()->SetValue(u"c_attr_usethread"_s, c.thread);
        scanner->GetAttrs()->SetValue(u"c_attr_eventincallercontext"_s, c.onMain);
        QStringList found;
        scanner->Scan({.found = [&](const ShellItem &item) {
            found += item.path.mid(site.size());
            EXPECT_EQ(item.number, unsigned(found.size()));
            EXPECT_EQ(platform::isMainThread(), !c.thread || c.onMain) << c.what;
        }});
        EXPECT_EQ(found, c.found) << c.what;
    }
    int count = 0;
    // Stop() within the first call must prevent a second one. Scan() clears the flag when it
    // starts, so a Stop() made beforehand would have no effect.
    scanner->Scan({.found = [&](const ShellItem &) { count++, scanner->Stop(); }});
    EXPECT_EQ(count, 1);
    EXPECT_THROW(scanner->Scan({}), Exception);
}

TEST_F(Selector, SaysWhenAFoldersShareIsAway)
{
    const SilentShare share;
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    const auto scanner = factory->CreateScanner();
    mark(scanner->GetSelections(), u"/mnt/site"_s, true);
    EXPECT_THROW(scanner->Scan({.found = [](const ShellItem &) {}}), Exception);
}

TEST_F(Selector, AsksForFolders)
{
    const auto selector = factory->CreateSelector();
    selector->GetAttrs()->SetValue(u"c_attr_startdir"_s, site);
    selector->GetAttrs()->SetValue(u"c_attr_showfiles"_s, true);
    const auto answer = [](QDialogButtonBox::StandardButton button) {
        // The timer fires once exec() runs its event loop; by then the dialog is the active modal
        // widget.
        QTimer::singleShot(0, [button] {
            QApplication::activeModalWidget()->findChild<QDialogButtonBox *>()->button(button)->click();
        });
    };
    answer(QDialogButtonBox::Cancel);
    EXPECT_FALSE(selector->Execute());
    answer(QDialogButtonBox::Ok);
    // The only mark is a folder that is missing, so Execute() drops it and the start folder gets
    // checked instead. Were it kept, the common root below would be "/" and not the site.
    mark(selector->GetSelections(), u"/where/it/was"_s, true);
    const auto chosen = selector->Execute();
    ASSERT_TRUE(chosen);
    EXPECT_EQ(chosen->Params()->GetValue(u"rootdir"_s), site);
    EXPECT_EQ(chosen->Table(u"selections"_s)->FirstRow()->GetValue(u"value"_s), site);
}

} // namespace
