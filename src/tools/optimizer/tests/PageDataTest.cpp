// What the analyser keeps of a project, hands to other tools, and removes with it.
#include "Pagegrader/SetupTab.h"
#include "core/Coreinst.h"
#include "jxFactory/Data.h"
#include "platform/system/Files.h"
#include "plugin.h"
#include "print.h"
#include <QDir>

using namespace Pagegrader;

using Constructor = Ref<core::IPluginExtension>(const Ref<core::IPluginHelper> &, const Ref<IInterface> &);
// Constructor is a function type and no pointer, so this declares two functions. The definitions
// need C linkage too, or the linker looks for other names.
extern "C" Constructor CreateExportExtension, CreateGarbageCollector;

namespace {

// Gives "page|keyword" for each checked page, with nothing after the bar if the keyword is empty.
// Each row must have at least one entry in Keywords.
QStringList pagesOf(TANDB &data, bool local) // with their first keyword
{
    QStringList all;
    for (const auto &listed : data.checkedPages(local))
        all += listed.Page + u'|' + data.page(listed.Id).Keywords[0];
    return all;
}

// place counts among the checked pages in the order of checkedPages() and must be below their
// number. The whole row is read and saved again, so its other fields stay.
void giveKeyword(TANDB &data, bool local, size_t place, const QString &keyword)
{
    TPageRow page = data.page(data.checkedPages(local)[place].Id);
    page.Keywords[0] = keyword;
    data.save(page);
}

TEST(PageData, KeepsKeywordsWhateverBecomesOfTheRoot)
{
    TANDB data;
    data.open(101);
    data.setList(false, {{{"http://a.test/"}}});
    data.setList(true, {{{"/site/shop/a.html"}, {"/site/shop/b.html"}}, "/site/shop", "*.html"});
    giveKeyword(data, true, 0, "чай");
    // Each step starts from what the one before left. The unchecked a.html is not listed but keeps
    // its keyword, and returns under the root /site as /shop/a.html. Under /new the same relative
    // path is the same page, while x.html lies outside the root and is dropped.
    const struct
    {
        const char *what;
        Pagelists::PageList list;
        QStringList pages;
    } steps[] = {
        {"unchecked", {{{"/site/shop/a.html", false}}, "/site/shop"}, {}},
        {"a folder above", {{{"/site/a.html"}, {"/site/shop/a.html"}}, "/site"}, {"/a.html|", "/shop/a.html|чай"}},
        {"moved", {{{"/new/shop/a.html"}, {"/elsewhere/x.html"}}, "/new"}, {"/shop/a.html|чай"}},
    };
    for (const auto &step : steps) {
        data.setList(true, step.list);
        EXPECT_EQ(pagesOf(data, true), step.pages) << step.what;
    }
    EXPECT_EQ(pagesOf(data, false), QStringList("http://a.test/|"));
    giveKeyword(data, false, 0, "tea");
    // Another scheme and a www in front leave it the same page, so the keyword stays with it.
    data.setList(false, {{{"https://www.a.test/"}, {"https://www.a.test/new"}}});
    EXPECT_EQ(pagesOf(data, false), QStringList({"https://www.a.test/|tea", "https://www.a.test/new|"}));
    data.followSite("https://b.test/");
    EXPECT_EQ(pagesOf(data, false), QStringList({"https://b.test/|tea", "https://b.test/new|"}));
}

// The overlong name comes after b.html, so a list written piece by piece would leave that page
// behind. The change has to be undone as a whole, root included.
TEST(PageData, StaysAsItWasWhenAListCannotBeStored)
{
    TANDB data;
    data.open(102);
    data.setList(true, {{{"/site/a.html"}, {"/site/z.html"}}, "/site"});
    giveKeyword(data, true, 1, "tea");
    EXPECT_THROW(data.setList(true, {{{"/site/b.html"}, {"/site/" + QString(9000, u'x')}, {"/site/z.html"}}, ""}), Exception);
    // Opened again so that the checks do not rest on what the object held when setList() threw.
    data.open(102);
    EXPECT_EQ(data.root(), "/site");
    EXPECT_EQ(pagesOf(data, true), QStringList({"/a.html|", "/z.html|tea"}));
}

TEST(PageData, IsExported)
{
    TANDB data;
    data.open(103);
    // Writes one export as a line: the root folder, then each value with + if checked and - if
    // not. The root is empty for addresses, so their line begins with a blank.
    const auto exported = [](const char *type, const char *name = "other", const char *value = "") {
        const auto request = core::manager<jxFactory::IjxDataFactory>("jxFactory")->NewNamedValues();
        request->SetValue("project_id", 103);
        request->SetValue("data_type", type);
        request->SetValue(name, value);
        const auto extension = query<core::IExportExtension>(CreateExportExtension(std::make_shared<TestPlugin>(PluginName), {}));
        const auto found = query<jxFactory::IjxData>(extension->CreateExporter(request)->GetData());
        QString all = found ? found->Params()->GetValue("rootdir").toString() : "none";
        for (const char *table : {"data", "selections"}) {
            for (auto row = found && found->FindTable(table) ? found->Table(table)->FirstRow() : nullptr; row; row = row->NextRow())
                all += u' ' + row->GetValue("value").toString() + (row->GetValue("checked").toBool() ? "+" : "-");
        }
        return all;
    };
    EXPECT_EQ(exported("urls"), "none");
    data.setList(false, {{{"http://a.test/shop/x"}, {"http://a.test/", false}}});
    data.setList(true, {{{"/Site/a.html"}}, "/Site", "*.html", {{"/Site/old", false}}});
    // "urls" takes in the unchecked page above the project's address, "projecturls" just what lies
    // below it. Folders compare without regard to case, but /sit does not match /Site, so the
    // start of a name is not enough.
    EXPECT_EQ(exported("urls", "projecturl", "http://a.test/shop/"), " http://a.test/- http://a.test/shop/x+");
    EXPECT_EQ(exported("projecturls", "projecturl", "http://a.test/shop/"), " http://a.test/shop/x+");
    EXPECT_EQ(exported("filenames", "rootdir", "/site"), "/Site /Site/a.html+ /Site/old-");
    EXPECT_EQ(exported("filenames", "rootdir", "/sit"), "none");
}

TEST(PageData, GoesWithItsProjectAlone)
{
    TANDB data;
    for (const int project : {104, 105}) {
        data.open(project);
        data.setList(true, {{{"/site/a.html"}}, "/site", "*.html", {{"/site"}}});
        data.setDensityAreas(0, TDensityAreas{1025, 2});
        QDir().mkpath(ReportFolder(project));
        // The name is added without a slash, so ReportFolder() has to end in one.
        platform::writeFile(ReportFolder(project) + "report.htm", "x");
    }
    query<core::IGarbageCollector>(CreateGarbageCollector(std::make_shared<TestPlugin>(PluginName), {}))->CollectGarbage("104");
    for (const int project : {104, 105}) {
        data.open(project);
        const Pagelists::PageList list = data.list(true);
        const QList<bool> kept{!list.pages.empty(), !list.selections.empty(), !list.root.isEmpty(), data.densityAreas(0).has_value(),
                               QDir(ReportFolder(project)).exists()};
        // All five must agree: gone for 104, kept for 105, which was set up in the same way.
        EXPECT_EQ(kept, QList<bool>(5, project == 105)) << project;
    }
}

// Commas and line breaks separate keywords, but the comma in 1,5 does not. They compare whole and
// without case: Pots repeats pots, while tea is new although green tea contains it. With nothing
// to add, the old text comes back unchanged.
TEST(PageData, AddsToTheListOfKeywords)
{
    EXPECT_EQ(WithKeywords(" tea , ", " cups\n"), "tea, cups");
    EXPECT_EQ(WithKeywords("tea,", " \n"), "tea,");
    EXPECT_EQ(WithNewKeywords("Green Tea", {"green tea", "pots", "Pots"}), "Green Tea, pots");
    EXPECT_EQ(WithNewKeywords("Teapot 1,5 l", {"teapot 1,5 l"}), "Teapot 1,5 l");
    EXPECT_EQ(WithNewKeywords("green tea\nTea pots", {"tea", "tea pots"}), "green tea\nTea pots, tea");
}

} // namespace
