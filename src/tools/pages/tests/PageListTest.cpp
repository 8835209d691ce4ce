/*
 * Stores page lists, competitors and selections through TmtDat, reads them back, and checks what
 * the export and the manager dialog make of them. A test opens a project number first, since the
 * later calls on that TmtDat work on the opened project. The numbers differ from test to test,
 * because rows stay stored after another project is opened. Lists are compared as flat strings, so
 * a failure shows the whole list at once.
 */
#include "Headedit/DataModule.h"
#include "Headedit/ExportUnit.h"
#include "Headedit/ManageList.h"
#include "core/Coreinst.h"
#include "jxFactory/Data.h"
#include "platform/system/Files.h"
#include "print.h"
#include "zqVaxoUtils/uStorage.h"
#include <QApplication>
#include <QDialogButtonBox>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>

using namespace Headedit;

namespace {

// Serves pages and competitors alike, as both come as PageRow: a page shows its file name, a
// competitor its address. The bar keeps an empty keyword visible, as in '/a.html|'. A row needs at
// least one keyword slot, since the first is read without a look at the size.
QStringList names(const std::vector<PageRow> &pages)
{
    QStringList all;
    for (const PageRow &page : pages)
        all << page.fileName + page.url + '|' + page.keywords[0];
    return all;
}

TEST(PageList, KeepsKeywordsOfPagesThatStay)
{
    const QTemporaryDir home;
    zqVaxoUtils::TZQStorage().WriteVariant(71, "KERNEL/Pomvia", "HomePage", home.path());
    TmtDat data;
    data.open(71);
    EXPECT_EQ(data.site().root, home.path());
    EXPECT_TRUE(data.site().promptDWMode);

    // Of five pages two remain: the unchecked one, the one outside the root and the second a.html
    // drop out. Names are kept relative to the root.
    data.setPages("/site/", "*.html",
        {{"/site/a.html"}, {"/site/b/c.html"}, {"/site/no.html", false}, {"/elsewhere/d.html"}, {"/site/a.html"}},
        {{"/site"}, {"/site/old", false}});
    EXPECT_EQ(names(data.pages()), QStringList({"/a.html|", "/b/c.html|"}));
    PageRow page = data.pages()[0];
    page.keywords[0] = QString(100, u'k');
    page.isTemplate = true;
    data.save(page);
    data.setCompetitors({{"http://b.test/%D0%96"}, {"a.test"}});
    // Root and filter are written differently now, yet a.html is still the same page and keeps its
    // template mark and its keyword, cut from 100 characters to 80. The empty last list clears the
    // selections.
    data.setPages("/site", "*.htm", {{"/site/a.html"}, {"/site/no.html"}}, {});
    EXPECT_EQ(names(data.pages()), QStringList({"/a.html|" + QString(80, u'k'), "/no.html|"}));
    EXPECT_TRUE(data.pages()[0].isTemplate);
    EXPECT_TRUE(data.selections().empty());
    EXPECT_EQ(data.listedPages(false)[1].value, "/site/no.html");

    // The first competitor is a.test, though it was set second, so b.test is the one left.
    data.removeCompetitor(data.competitors()[0].id);
    data.open(72);
    EXPECT_TRUE(data.pages().empty() && data.competitors().empty());
    data.open(71);
    EXPECT_EQ(names(data.competitors()), QStringList("http://b.test/%D0%96|"));
    EXPECT_EQ(data.site().root, "/site");
    EXPECT_EQ(data.site().pagesFilter, "*.htm");
}

TEST(PageList, KnowsTheFolderOfImportedPages)
{
    TmtDat data;
    data.open(76);
    // A given root wins. Without one the folder common to the pages counts, so /site/b/a.html and
    // /site/b.html give /site.
    const struct { const char *root; std::vector<ListedPage> pages; const char *folder; } cases[] = {
        {"/site", {{"/site/b/a.html"}}, "/site"},
        {"", {{"/site/b/a.html"}, {"/site/b.html"}}, "/site"},
        {"", {}, ""},
    };
    for (const auto &c : cases) {
        data.setPages(c.root, "*.html", c.pages, {});
        EXPECT_EQ(data.pagesFolder(), c.folder) << c.root << c.pages.size();
    }
}

TEST(PageList, GivesNoPageTheKeywordsOfItsNamesake)
{
    const QTemporaryDir site;
    const QString blog = site.filePath("blog"), home = site.filePath("index.html");
    TmtDat data;
    data.open(75);
    for (const bool moved : {false, true}) {
        platform::writeFile(home, "x");
        data.setPages(site.path(), "*.html", {{home}}, {});
        PageRow page = data.pages()[0];
        page.keywords[0] = "tea";
        data.save(page);
        // While the old index.html exists, the one in blog is a different page and starts without
        // keywords. Once the old file is gone the page counts as moved, and 'tea' goes with it.
        if (moved)
            QFile::remove(home);
        data.setPages(blog, "*.html", {{blog + "/index.html"}}, {});
        EXPECT_EQ(names(data.pages()), QStringList(moved ? "/index.html|tea" : "/index.html|"));
    }
}

TEST(PageList, IsExported)
{
    TmtDat data;
    data.open(73);
    const auto request = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
    request->SetValue("project_id", 73);
    const auto exported = [&](const char *type, const char *root = "") {
        request->SetValue("data_type", type);
        request->SetValue("rootdir", root);
        const auto found = GetExportData(request);
        if (!found)
            return QString("none");
        QString all = found->Params()->GetValue("rootdir").toString();
        for (const char *name : {"data", "selections"}) {
            const auto table = found->FindTable(name);
            for (auto row = table ? table->FirstRow() : nullptr; row; row = row->NextRow())
                all += ' ' + row->GetValue("value").toString() + (row->GetValue("checked").toBool() ? "+" : "-");
        }
        return all;
    };
    EXPECT_EQ(exported("filenames"), "none");
    data.setPages("/Site", "*.html", {{"/Site/b.html"}, {"/Site/a.html", false}}, {{"/Site/b"}});
    data.setCompetitors({{"b.test"}, {"https://a.test/"}});
    EXPECT_EQ(exported("filenames"), "/Site /Site/a.html- /Site/b.html+ /Site/b+");
    // The root is compared without regard to case and by whole folders: '/' lies above /Site and
    // finds it, while '/sit' is only part of a name and finds nothing.
    EXPECT_EQ(exported("filenames", "/site"), "/Site /Site/a.html- /Site/b.html+ /Site/b+");
    EXPECT_EQ(exported("filenames", "/"), exported("filenames"));
    EXPECT_EQ(exported("filenames", "/sit"), "none");
    EXPECT_EQ(exported("urls"), " http://b.test+ https://a.test/+");
}

TEST(PageList, IsChosenInTheManager)
{
    const QTemporaryDir site;
    for (const char *name : {"a.html", "b.html", "c.txt"})
        platform::writeFile(site.filePath(name), "x");
    TmtDat data;
    data.open(74);
    data.setPages(site.path(), "*.html", {{site.filePath("a.html")}, {site.filePath("b.html"), false}}, {{site.path()}});
    const auto manage = [&](bool competition, QDialogButtonBox::StandardButton button) {
        // Must be started before ManageList, which doesn't return until its modal dialog is
        // closed.
        QTimer::singleShot(100, [button] {
            QApplication::activeModalWidget()->findChild<QDialogButtonBox *>()->button(button)->click();
        });
        return ManageList(data, competition, "http://a.test/", false);
    };
    EXPECT_FALSE(manage(false, QDialogButtonBox::Cancel));
    EXPECT_TRUE(manage(false, QDialogButtonBox::Ok));
    EXPECT_EQ(names(data.pages()), QStringList("/a.html|"));
    // The unchecked b.html stays listed, so two are listed while names() shows one.
    EXPECT_EQ(data.listedPages(false).size(), 2u);
    EXPECT_EQ(data.selections().size(), 1u);
    EXPECT_EQ(data.site().root, site.path());
    data.setCompetitors({{"http://b.test/"}});
    EXPECT_TRUE(manage(true, QDialogButtonBox::Ok));
    EXPECT_EQ(names(data.competitors()), QStringList("http://b.test/|"));
    EXPECT_EQ(data.pages().size(), 1u);
}

} // namespace
