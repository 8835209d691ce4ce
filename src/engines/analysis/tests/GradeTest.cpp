/*
 * Exercises the parts behind analysis reports: the page cache, the report archive, the template
 * parser, links inside a report page, text helpers, settings and checked lists. The storage tests
 * write with one object and read with a second one on the same folder or file, so that values must
 * have gone through the disk. Callbacks such as OnWriteItem, OnReadItem and OnNeedData supply or
 * check data in the middle of a call. Tests that need files take their paths from a temporary
 * folder, while the settings test works on the program's shared store and puts the defaults back
 * at its end.
 */
#include "ReportWindow.h"
#include "Gradecommon/AnCache.h"
#include "Gradecommon/AnData.h"
#include "Gradecommon/AnReport.h"
#include "Gradecommon/DocTexts.h"
#include "Gradecommon/InfoStorage.h"
#include "Gradecommon/ReportArchive.h"
#include "Gradecommon/TemplateParser.h"
#include "core/Coreinst.h"
#include "platform/system/Files.h"
#include "print.h"
#include <QAction>
#include <QCoreApplication>
#include <QDir>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace Gradecommon;
using namespace Qt::StringLiterals;

namespace {

// The fixture behind the four suite names below. googletest builds a new one for each test, and
// QTemporaryDir deletes its folder on destruction, so no test finds another's files.
struct Grade : testing::Test
{
    QTemporaryDir folder;
    QString path(const QString &name) const { return folder.filePath(name); }
};

using PageCache = Grade;
using ReportArchive = Grade;
using ReportTemplate = Grade;
using ReportPage = Grade;

TEST_F(PageCache, KeepsWhatACallbackWrites)
{
    const TAnParams key{u"http://a.test/"_s, _AnCacheDensityType, u""_s};
    const QStringList list{u"two\r\nlines"_s, u""_s, u"last"_s};
    {
        TAnCache cache(path(u"cache/"_s));
        auto &entry = cache.FindItemByID(key);
        // Asking twice for one key must give the same object, since callbacks are set on the
        // reference that the first call returned.
        EXPECT_EQ(&entry, &cache.FindItemByID(key));
        EXPECT_FALSE(entry.ReadCacheItem());
        entry.OnWriteItem = [&](TAnCacheItem &item) {
            // The key path contains a single backslash. The text further down has a line break
            // followed by a bracketed word, which must come back as one value and not as structure
            // of the stored file.
            item.WriteFloat(u"A\\B"_s, u"number"_s, 0.1);
            item.WriteString(u"A\\B"_s, u"text"_s, u"x\n[General]"_s);
            // The chain stops at the first failure, so a true result means that each step went as
            // expected. The second write to the same name replaces "old", the folder ".." is
            // refused, and an empty value counts as written.
            return item.WriteBinary(u"A"_s, u"page"_s, u"old"_s, u"pages\\1"_s)
                && item.WriteBinary(u"A"_s, u"page"_s, u"new"_s, u"pages\\1"_s)
                && !item.WriteBinary(u"A"_s, u"page"_s, u"can't be written"_s, u".."_s)
                && item.WriteBinary(u"A"_s, u"none"_s, {}) && item.WriteStrings(u"A"_s, u"list"_s, list);
        };
        EXPECT_TRUE(entry.WriteCacheItem(true));
        // The folder given as pages\1 becomes pages/1 below the entry's folder. One file there
        // shows that replacing "old" by "new" left nothing behind.
        EXPECT_EQ(QDir(entry.Folder() + u"/pages/1"_s).entryList(QDir::Files).size(), 1);
    }
    // The first cache went out of scope with its block, so this one can know the entry only from
    // the folder.
    TAnCache cache(path(u"cache/"_s));
    auto &entry = cache.FindItemByID(key);
    entry.OnReadItem = [&](TAnCacheItem &item) {
        // Starts as "x" so that the check for an empty string proves that ReadBinary has set it.
        QString page, none = u"x"_s;
        QStringList read;
        EXPECT_TRUE(item.ReadBinary(u"A"_s, u"page"_s, page) && item.ReadBinary(u"A"_s, u"none"_s, none));
        EXPECT_TRUE(item.ReadStrings(u"A"_s, u"list"_s, read));
        // A failed read must leave its argument alone: page still has to be "new" afterwards.
        EXPECT_FALSE(item.ReadBinary(u"A"_s, u"missing"_s, page));
        EXPECT_EQ(page, u"new"_s);
        EXPECT_EQ(none, QString());
        EXPECT_EQ(read, list);
        EXPECT_EQ(item.ReadFloat(u"A\\B"_s, u"number"_s), 0.1);
        EXPECT_EQ(item.ReadString(u"A\\B"_s, u"text"_s), u"x\n[General]"_s);
        return true;
    };
    EXPECT_TRUE(entry.ReadCacheItem());
}

TEST_F(PageCache, ForgetsOldEntriesAndKeepsItsSettings)
{
    TAnCache cache(path(u"cache/"_s));
    auto &entry = cache.FindItemByID({u"page"_s, _AnCacheOptimizeType});
    entry.OnWriteItem = [](TAnCacheItem &) { return true; };
    EXPECT_TRUE(entry.WriteCacheItem(false));
    EXPECT_FALSE(entry.ProcessDeprecated());
    // With a life time of 0 the entry written a moment ago is already too old, so the next lookup
    // has to find it empty.
    cache.LifeTime = 0;
    cache.SetUserNameValueB(_AnCacheCOMPETITORS, true);
    cache.SaveUserParams();
    EXPECT_TRUE(cache.FindItemByID({u"page"_s, _AnCacheOptimizeType}).IsEmpty());
    EXPECT_TRUE(entry.WriteCacheItem(false));
    cache.ClearCache();
    EXPECT_TRUE(entry.IsEmpty());

    TAnCache again(path(u"cache/"_s));
    again.ReadUserParams();
    EXPECT_EQ(again.LifeTime, 0);
    // The default passed here is false and the one below is true, so the first result must come
    // from the saved settings and the second from the fallback for an unknown name.
    EXPECT_TRUE(again.GetUserNameValueB(_AnCacheCOMPETITORS, false));
    EXPECT_TRUE(again.GetUserNameValueB(u"other"_s, true));
    // /dev/full is a device and not a folder, so nothing can be stored below it and the failure
    // must surface as an exception.
    EXPECT_THROW(TAnCache(u"/dev/full/"_s).SaveUserParams(), Exception);
}

TEST_F(PageCache, RemovesPagesThatNobodyAskedForAgain)
{
    TAnCache cache(path(u"cache/"_s));
    // The return type is spelled out because a lambda would otherwise return a copy of the entry
    // instead of a reference to it.
    const auto write = [&](const QString &page) -> TAnCacheItem & {
        auto &entry = cache.FindItemByID({page, _AnCacheOptimizeType, u"google"_s});
        entry.OnWriteItem = [](TAnCacheItem &item) { return item.WriteBinary(u"A"_s, u"source"_s, u"<html>"_s); };
        EXPECT_TRUE(entry.WriteCacheItem(true));
        return entry;
    };
    const TAnCacheItem &old = write(u"old"_s), &fresh = write(u"new"_s);
    for (const QFileInfo &info : QDir(old.Folder()).entryInfoList(QDir::Files)) {
        QFile file(info.filePath());
        // setFileTime works only on an open file. Four days must exceed the age that
        // RemoveOutdated tolerates with default settings.
        EXPECT_TRUE(file.open(QIODevice::ReadWrite) && file.setFileTime(QDateTime::currentDateTime().addDays(-4), QFile::FileModificationTime));
    }
    cache.RemoveOutdated();
    EXPECT_FALSE(fresh.IsEmpty());
    // Page folders are named by the hash of the page. The old page's folder itself must be gone,
    // not just emptied.
    EXPECT_EQ(QDir(cache.RootFolder()).entryList(QDir::Dirs | QDir::NoDotAndDotDot), QStringList(aHash(u"new"_s)));
}

TEST_F(ReportArchive, IsKeptInItsDocument)
{
    const QString root = path(u"reports/"_s);
    TWideRepArcManager archive;
    SetArcMProp(archive, _STR_ANAL_REPORTSTREAM, root, _STR_ANAL_REPORTFILE);
    const QDateTime date(QDate(2007, 11, 23), QTime(14, 5, 9));
    // Makes reports 1 to 3. The name is asked for before the item is added, and each file contains
    // its profile's name, by which a copy can be recognised later.
    for (const char *profile : {"b", "a, c", "b"}) {
        const QString name = archive.GetNextRepFileName();
        platform::writeFile(root + name, profile);
        auto &report = archive.ReportItems.Add();
        report.ReportFileName = name;
        report.ReportDate = date;
        report.ProfileDescription = QString::fromLatin1(profile);
        report.SubReportItems.Add().ReportTitle = u"below"_s;
        report.SubReportItems[0].ReportFileName = u"../elsewhere.htm"_s;
    }
    archive.RepFileMask.prepend(u"../"_s); // as a stranger's backup may have it
    archive.SaveToDocFile(_STR_ANAL_REPORTFILE);
    // Stores the archive a second time in the same file, under a name of its own, which a load
    // further down asks for.
    archive.SaveToDocFile2(_STR_ANAL_REPORTFILE, u"other"_s);

    TWideRepArcManager read;
    // Setting the properties also loads the document if there is one; nothing else fills this
    // archive before the checks.
    SetArcMProp(read, _STR_ANAL_REPORTSTREAM, root, _STR_ANAL_REPORTFILE);
    ASSERT_EQ(read.ReportItems.size(), 3u);
    EXPECT_EQ(read.ReportItems[2].ReportDate, date);
    EXPECT_EQ(read.ReportItems[2].SubReportItems[0].ReportTitle, u"below"_s);
    // Saved as "../elsewhere.htm": the folder part must not survive, so that a stored name can't
    // lead out of the archive's folder.
    EXPECT_EQ(read.ReportItems[2].SubReportItems[0].ReportFileName, u"elsewhere.htm"_s);
    // The list is sorted and free of duplicates, and a profile with a comma in its name stays one
    // entry.
    EXPECT_EQ(read.GetProfList(), (QStringList{u"a, c"_s, u"b"_s}));
    // Report names are matched without regard to case.
    EXPECT_EQ(read.ReportItems.FindReport(u"analisereports"_s + u"REP-2.htm"_s), &read.ReportItems[1]);
    EXPECT_TRUE(read.LoadFromDocFile(_STR_ANAL_REPORTFILE, u"other"_s));
    EXPECT_FALSE(read.LoadFromDocFile(_STR_ANAL_REPORTFILE, u"missing"_s));

    QFile::remove(root + u"AnaliseReportsRep-1.htm"_s);
    // Report 1 can be deleted although its file is already gone. The items then move up, so the
    // second call with index 0 deletes report 2, and index 1 is out of range with one report left.
    EXPECT_TRUE(read.DeleteReport(0) && read.DeleteReport(0));
    EXPECT_FALSE(read.DeleteReport(1));
    EXPECT_FALSE(QFile::exists(root + u"AnaliseReportsRep-2.htm"_s));
    // Numbers 1 and 2 are free again but are not reused while report 3 is in the archive.
    EXPECT_EQ(read.GetNextRepFileName(), u"AnaliseReportsRep-4.htm"_s);
    read.SaveRepAs(path(u"copy.htm"_s), 0);
    EXPECT_EQ(platform::readFile(path(u"copy.htm"_s)), "b");

    platform::writeFile(root + _STR_ANAL_REPORTFILE, "damaged");
    // A damaged document must be reported, whereas a missing one simply gives an empty archive
    // that starts with number 1.
    EXPECT_THROW(SetArcMProp(archive, _STR_ANAL_REPORTSTREAM, root, _STR_ANAL_REPORTFILE), Exception);
    QFile::remove(root + _STR_ANAL_REPORTFILE);
    TWideRepArcManager fresh;
    SetArcMProp(fresh, _STR_ANAL_REPORTSTREAM, root, _STR_ANAL_REPORTFILE);
    EXPECT_EQ(fresh.GetNextRepFileName(), u"AnaliseReportsRep-1.htm"_s);
    platform::writeFile(root + fresh.GetNextRepFileName(), "old");
    // A name whose file exists is skipped even if the archive doesn't list it. Asking alone uses
    // up no number: the two calls before this one both gave 1.
    EXPECT_EQ(fresh.GetNextRepFileName(), u"AnaliseReportsRep-2.htm"_s);
}

TEST_F(ReportArchive, KeepsWherePagesWereFound)
{
    const QDateTime seen(QDate(2026, 3, 9), QTime(14, 5));
    TInfoStorage saved, loaded;
    // The page is saved as "/Tea.htm" and looked up as "/tea.htm", so the search has to ignore
    // case. The Cyrillic keyword shows that text survives beyond Latin letters.
    saved.PageItems = {{u"/Tea.htm"_s, 1, 4, seen, {{u"Google"_s, {}, u"чай"_s, 2, 14, seen}}, true}};
    saved.SaveToDocFile(path(u"pages"_s));
    ASSERT_TRUE(loaded.LoadFromDocFile(path(u"pages"_s)));
    const TPageItem *page = loaded.FindPage(u"/tea.htm"_s);
    // ASSERT leaves the test here, before a null page would be used below.
    ASSERT_TRUE(page && page->PageInfoItems.size() == 1);
    EXPECT_EQ(page->Position, 4);
    EXPECT_EQ(page->PageInfoItems[0].KeyWord, u"чай"_s);
    EXPECT_EQ(page->PageInfoItems[0].DetectDate, seen);
}

TEST(DocTexts, AreTakenFromPagesAndAddresses)
{
    // Only links of <a> tags that are relative or on the given host count, without query or
    // leading "../". The img, the bare ".", the mailto link and other hosts drop out, among them
    // a.test.org, which merely begins like a.test.
    EXPECT_EQ(GetPagesList(uR"(<a HREF="http://a.test/x/b.htm?q"><a href="../c.htm"><img src="c.htm"><a href="."><a href="mailto:x">
                               <a href="https://far.test/d"><a href="http://a.test.org/e"><a href="//far.test/f">)"_s, u"a.test"_s),
              (QStringList{u"/x/b.htm"_s, u"c.htm"_s}));
    // A rule is a quoted result followed by one or two patterns that cut the text. With "<b>" and
    // "</\w>", "a<b>c</b>d" shrinks to "<b>c": from the first match up to the second. With "c"
    // alone the rest from there stays. A pattern that is no valid expression leaves the text as it
    // was, and a rule without quotes is itself the result.
    const struct { const char *rule, *result, *left; } rules[] = {
        {"plain", "plain", "a<b>c</b>d"}, {R"("A","<b>","</\w>")", "A", "<b>c"}, {R"("A","c")", "A", "c</b>d"}, {R"("A","(","x")", "A", "a<b>c</b>d"}};
    for (const auto &c : rules) {
        QString text = u"a<b>c</b>d"_s;
        EXPECT_EQ(ParsRe(QString::fromLatin1(c.rule), text).toStdString(), c.result);
        EXPECT_EQ(text.toStdString(), c.left) << c.rule;
    }
    EXPECT_EQ(PrepareCommaText(uR"("a",,"b", )"_s), u"a,b"_s);
    EXPECT_EQ(LongUrlFormater(u"a.b/c"_s), u"a.<wbr>b/<wbr>c"_s);
    // The slash inside the query must not be taken for part of the path. An address without a page
    // name gives "/".
    EXPECT_EQ(GetPageFromURL(u"/"_s, u"http://a.test/b.htm?to=/c#d"_s), u"b.htm"_s);
    EXPECT_EQ(GetPageFromURL(u"/"_s, u"http://a.test/"_s), u"/"_s);
}

TEST_F(ReportTemplate, IsFilled)
{
    // Each row has a template, the report expected from it and the number of blocks that
    // ParsTemplate returns. Unselected alternatives count too: with TWO selected, ONE vanishes but
    // the result is 2. If tags don't balance, the result is -1 and the text is written unchanged,
    // variables included.
    const struct { const char *what, *text, *report; int blocs; } cases[] = {
        {"variables alone", "a TITLE b", "a Sites b", 0},
        {"the selected alternative", "<M_ONE>1</M_ONE><M_two> 2</M_TWO>.", "2.", 2},
        {"rows", "<M_ROW>\n N=V;</M_ROW>", "x=1;y=2;z=3;", 1},
        {"nested, with text behind", "<M_BOX><M_ROW>N</M_ROW></M_BOX>end", "xyzend", 2},
        {"the block's own variables", "<M_BOX>COLOUR</M_BOX>COLOUR", "redCOLOUR", 1},
        {"definitions count everywhere", "X-Y<M_VARBLOC>X 1 2\r\nY 3\r\n</M_VARBLOC>", "1 2-3", 1},
        {"other words are text", "M_ROW <M_OTHER>TITLE</M_OTHER>", "M_ROW <M_OTHER>Sites</M_OTHER>", 0},
        {"not balanced: as it stands", "TITLE <M_ROW>", "TITLE <M_ROW>", -1},
        {"an end too many", "TITLE </M_ROW>", "TITLE </M_ROW>", -1},
    };
    TWideTemplateParser made;
    // This prefix makes a block's name a tag, so block ONE stands between <M_ONE> and </M_ONE>.
    made.BlocDic = u"M_"_s;
    made.VariableList = {u"TITLE=Sites"_s};
    made.Blocs.Add(u"ONE"_s);
    made.Blocs.Add(u"TWO"_s);
    made.Blocs.Add(u"BOX"_s).LocalVariables = {u"COLOUR=red"_s};
    // A cycle block is repeated, and its variables N and V take new values in each repetition.
    made.Blocs.Add(u"ROW"_s, btCycle).LocalVariables = {u"N"_s, u"V"_s};
    made.AlterLists.Add(u"AL"_s, {u"ONE"_s, u"TWO"_s});
    made.SaveToDocFile(path(u"made"_s));
    made.RepStream = u"Parser"_s;
    made.SaveToDocFile(path(u"made"_s));
    for (const auto &c : cases) {
        TWideTemplateParser parser;
        ASSERT_TRUE(parser.LoadFromFile(path(u"made"_s)));
        parser.TemplFileName = path(u"template"_s);
        parser.OutFileName = path(u"report"_s);
        platform::writeFile(parser.TemplFileName, c.text);
        // List and alternative are found without regard to case: they were added as AL and TWO.
        EXPECT_TRUE(parser.SetSelected(u"al"_s, u"two"_s));
        int repetition = 0;
        parser.OnNeedData = [&](TWideTemplateParser &, TBloc &bloc) {
            if (bloc.Name != u"ROW")
                return;
            // IterNum must equal the number of earlier calls for this block, starting at 0. The
            // handler is also called for other blocks, hence the check of the name above.
            EXPECT_EQ(bloc.IterNum, repetition++) << c.what;
            // The values form one flat list that is dealt out by variable: with N and V the rows
            // are x 1, y 2 and z 3, and the seventh value, too few for another row, is dropped.
            bloc.CycleVarValues = {u"x"_s, u"1"_s, u"y"_s, u"2"_s, u"z"_s, u"3"_s, u"surplus"_s};
        };
        EXPECT_EQ(parser.ParsTemplate(), c.blocs) << c.what;
        EXPECT_EQ(platform::readFile(parser.OutFileName), c.report) << c.what;
    }
}

TEST_F(ReportPage, LinksRunActionsAndMethods)
{
    ReportWindow window;
    // Declared after its parent, so it is destroyed first and removes itself from the window; in
    // the other order the window would delete an object on the stack.
    QWidget view(&window);
    QAction action(&window);
    action.setObjectName(u"acPrint"_s);
    int printed = 0;
    QObject::connect(&action, &QAction::triggered, [&] { printed++; });
    EXPECT_TRUE(HandleInProcLink(&view, u"ACTION://acPrint/"_s));
    EXPECT_TRUE(HandleInProcLink(&view, u"method://FwbExport/"_s));
    // The link counts as handled, but a method inherited from Qt must not run just because a page
    // names it.
    EXPECT_TRUE(HandleInProcLink(&view, u"method://deleteLater"_s));
    EXPECT_FALSE(HandleInProcLink(&view, u"http://a.test/"_s));
    // Deferred deletions normally wait for the event loop. Sending them now would carry out a
    // deleteLater that had slipped through.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_EQ(printed, 1);
    EXPECT_EQ(window.exports, 1);
    EXPECT_EQ(view.parent(), &window);
}

TEST_F(ReportPage, FollowsTheProgramFolder)
{
    const QString report = path(u"report.htm"_s);
    // The old folder appears in two spellings, with backslashes and a plain space and as a file
    // address with %20. Both must be replaced by the current folder, an absolute path with a
    // leading slash.
    platform::writeFile(report, "<a href='mk:@MSITStore:C:\\Old one\\Help\\a.chm'><img src='file:///C:/Old%20one/x.gif'>");
    ReplaceOldCorePath2New(report);
    const QByteArray text = platform::readFile(report);
    EXPECT_FALSE(text.contains("Old")) << text.toStdString();
    EXPECT_TRUE(text.startsWith("<a href='mk:@MSITStore:/"));
}

TEST(AnalysisSettings, AreStoredAsText)
{
    EXPECT_EQ(GetAnSettings().MaxBackLinksCnt, 20);
    TAnSettings settings;
    settings.UseMorpho = false;
    settings.Dictionaries = {u"English"_s, u"German"_s};
    WriteSettingsToDB(settings);
    const TAnSettings read = GetAnSettings();
    EXPECT_FALSE(read.UseMorpho);
    EXPECT_TRUE(read.AnalyzeBackLinks);
    EXPECT_EQ(read.Dictionaries, settings.Dictionaries);

    // The stored setting is already off, but MorphoString goes on with the earlier one until
    // SubscribeGrammar is called.
    EXPECT_EQ(MorphoString(), u"Morpho On"_s);
    SubscribeGrammar();
    EXPECT_EQ(MorphoString(), u"Morpho Off"_s);
    // Default settings are written back so that later tests don't inherit these.
    WriteSettingsToDB({});
    SubscribeGrammar();
    EXPECT_EQ(MorphoString(), u"Morpho On"_s);
}

TEST(CheckedLists, BecomeTablesAndBack)
{
    const auto table = core::manager<jxFactory::IjxDataFactory>(u"jxFactory"_s)->NewData()->Table(u"selections"_s);
    Lst2jxTbl({{u"a"_s, false}, {u"b"_s, true}}, table);
    // This row has no checked state, and reading it back must give a checked item.
    table->AddRow()->SetValue(u"value"_s, u"c"_s);
    CheckedList list{{u"a"_s, true}, {u"d"_s, false}};
    // With true the table is merged into the list: "a" takes the table's state, "b" and "c" are
    // added, and "d", which the table lacks, stays. The result is 2 here but 3 without the flag.
    EXPECT_EQ(jxTbl2Lst(list, table, true), 2);
    EXPECT_EQ(list, (CheckedList{{u"a"_s, false}, {u"b"_s, true}, {u"c"_s, true}, {u"d"_s, false}}));
    EXPECT_EQ(jxTbl2Lst(list, table), 3);
}

} // namespace

#include "moc_ReportWindow.cpp"
