/*
 * Checks the value types behind a link scan without running one: packed link counts, nested
 * profile settings, the record built from a profile's lines, the address map, progress reports and
 * the remaining time. The tests feed in fixed values and compare what comes back. The record test
 * also writes engine switches to the settings and resets them, and the time test passes its own
 * clock values instead of waiting.
 */
#include "LinkShop.h"
#include "Refcore/LinkingPages.h"
#include "Refcore/ScanProgress.h"
#include "core/Fields.h"
#include "print.h"
#include <gmock/gmock.h>

using namespace Refcore;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

TEST(LinkCountPacking, KeepsLargeCountsInThousands)
{
    // Above 2'147'483'647 a count is stored in thousands under the top bits 10: 2'147'483'648 /
    // 1000 = 2'147'483 = 0x20C49B, marked 0x8020C49B, so the last three digits are lost. Thousands
    // that don't fit 30 bits become 0x30000000. -1 has the top bits 11 and is read as a plain
    // unsigned number.
    const struct { qint64 count; quint32 stored; qint64 read; } cases[] = {
        {0, 0, 0},
        {2'147'483'647, 0x7FFFFFFF, 2'147'483'647},
        {2'147'483'648, 0x8020C49B, 2'147'483'000},
        {0x3FFFFFFFLL * 1000, 0xBFFFFFFF, 0x3FFFFFFFLL * 1000},
        {0x40000000LL * 1000, 0xB0000000, 0x30000000LL * 1000},
        {0x100000001LL * 1000, 0xB0000000, 0x30000000LL * 1000},
        {-1, 0xFFFFFFFF, 4'294'967'295},
    };
    for (const auto &c : cases) {
        EXPECT_EQ(quint32(Int64to32(c.count)), c.stored) << c.count;
        EXPECT_EQ(Int32to64(qint32(c.stored)), c.read) << c.count;
    }
}

TEST(LinkProfile, HasValuesWithinValues)
{
    // The second item's value is itself a list of name=value items; a backslash in the path leads
    // into it, and case doesn't matter.
    QStringList profile{"Name=Teas", R"(view=Sort=1,"Filter=My own")"};
    EXPECT_EQ(GetProfileParam(profile, "View\\filter"), "My own");
    EXPECT_EQ(GetProfileParam(profile, "None\\Sort"), "");
    SetProfileParam(profile, "NAME", "a=b");
    EXPECT_EQ(GetProfileParam(profile, "name"), "a=b");
    EXPECT_EQ(profile.size(), 2);
}

TEST(LinkProfile, NamesOnlyWhatExists)
{
    const LinkShop shop("https://www.Bücher.test/shop/"), other;
    const int marked = shop.addPhrase(JXSECmn::ptOwnPage, "th%C3%A9.html", {}, 3);
    // Only home and marked survive: "x" is no number, leaf is no page of the shop, green belongs
    // to another shop, and the second home is a duplicate.
    const QString urls = QString("URLsChecked=%1,%2,x,%3,%4,%2").arg(marked).arg(shop.home).arg(shop.leaf).arg(other.green);
    // "On" and 2 switch an engine on, "yes" does not, so -1381 is missing from the ids expected
    // below.
    core::writeValues("Dezari\\SeDebug", {{"-1415", "On"}, {"-1381", "yes"}, {"-1452", 2}});
    const TDezariScanRecord record = ReadScanRecord(scanLinkTexts, shop.project, shop.url,
        {"SEsChecked=-11107,-1604,-1415,-1381,-1452,-11059,-10299,5,-11107", urls, "DBDomainFilter=*.a.test\r\n\r\nb.test\r\n"});
    // Reset before the first ASSERT, which leaves the function when it fails and would skip a
    // reset placed at the end.
    core::writeValues("Dezari\\SeDebug", {{"-1415", 0}, {"-1452", 0}});
    EXPECT_THAT(record.SeIds, ElementsAre(-11107, -11059, -10299, -1452, -1415));
    EXPECT_EQ(record.SeDescriptions[0].Name, "Google (mentions)");
    ASSERT_THAT(record.PhraseIds, ElementsAre(shop.home, marked));
    EXPECT_EQ(record.PhraseText(0), "www.Bücher.test/shop");
    EXPECT_EQ(record.PhraseUrl(1), "https://www.bücher.test/shop/thé.html");
    EXPECT_EQ(record.PhraseDescriptions[1].DisplayName, "thé.html");
    EXPECT_EQ(record.PhraseMarks, (QHash<int, int>{{marked, 3}}));
    EXPECT_THAT(record.DomainFilter, ElementsAre("*.a.test", "b.test"));

    TDezariScanRecord rivals = shop.record(scanCompetitors);
    EXPECT_EQ(rivals.PhraseDescriptions[0].DisplayName, "The Leaf");
    for (const char *stored : {"leaf.test", "leaf.test/index.html"}) {
        rivals.PhraseDescriptions[0].Name = stored;
        EXPECT_EQ(rivals.PhraseUrl(0), "http://leaf.test/");
    }
}

TEST(LinkingPages, AreReadOnceEach)
{
    TUrlMap pages;
    // Host case, the fragment and %54 for "T" make no difference, but path case does: four
    // addresses, two pages. Add returns true for a repeated one too.
    for (const char *url : {"http://a.test/Teas", "http://A.test/Teas#green", "http://a.test/%54eas", "http://a.test/teas"})
        EXPECT_TRUE(pages.Add(url, {1, 2}));
    EXPECT_EQ(pages.Count(), 2);
}

TEST(LinkScanTime, TheGaugeFollowsQuickPagesBeforeASilentOne)
{
    JXSEIntf::TJXSEScanTaskConnectorCmp connector;
    QList<int> told;
    connector.OnTimeProgress = [&](bool, const QString &, int, int done, const QString &) { told += done; };
    TScanProgress progress(connector, {});
    progress.BeginPhase(TScanItem::Page, QList<TScanItem>(1000));
    // The last page never finishes, so no later report can make up for one held back too long.
    for (int page = 0; page < 999; ++page)
        progress.SetState(TScanItem::Page, page, JXSEJobCmn::tsDone);
    EXPECT_GE(told.last(), 990);
    EXPECT_LT(told.size(), 200);
}

TEST(LinkScanTime, IsToldWhole)
{
    const auto start = TTimeCalcEx::Clock::now();
    TTimeCalcEx time(start);
    for (int second = 1; second <= 40; ++second) { // quicker than its few samples reach back
        // Checked before the put: at second 32 there are 31 samples, the first number that is
        // enough.
        EXPECT_EQ(time.IsCalculated(), second > 31) << second;
        time.PutDone(second, start + second * 1s);
    }
    // At one item a second the items left equal the seconds left. Minutes are cut off (90 s is 1
    // min.), but beside hours they go up to the next ten: 41 becomes 50, and 55 makes a new hour.
    const std::pair<std::chrono::seconds, const char *> cases[] = {{40s, "less than 1 min."}, {90s, "1 min."}, {1h + 5min, "65 min."},
        {2h + 41min, "2 h. 50 min."}, {2h + 55min, "3 h. 0 min."}, {53h, "2 d. 5 h."}, {120h, "5 d."}};
    for (const auto &[left, text] : cases)
        EXPECT_EQ(time.GetLeftStr(int(left.count())), text);
    EXPECT_EQ(TTimeCalcEx().GetLeftStr(5), "calculating...");
    // The steps alternate between 19 and 1 (1, 20, 21, 40), on average 10 a second: 6500 / 10 =
    // 650 s, shown as 10 min.
    TTimeCalcEx unequal(start);
    for (int second = 1; second <= 40; ++second)
        unequal.PutDone(second * 10 - second % 2 * 9, start + second * 1s);
    EXPECT_EQ(unequal.GetLeftStr(6500), "10 min.") << "not an hour, for the pages of one slow server";
}

} // namespace
