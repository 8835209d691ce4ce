/*
 * Pins down how the maps, sets and named stores order their keys, move their cursors, number new
 * rows and refuse wrong types. Many of these containers carry a cursor that adding, locating and
 * walking move, and the getters and setters work on the row it stands on, so the order of calls in
 * a test matters. Errors are compared by their exact text, so rewording a message breaks a test.
 */
#include "JXClasses/DataStoreUnit.h"
#include "JXClasses/TypedMap.h"
#include "errors.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include "zqDataStore/uDataStore.h"
#include <gmock/gmock.h>

using namespace zqDataStore;
using testing::ElementsAre;

namespace {

// Start leaves the cursor before the first item, so Next comes ahead of each GetId. The walk moves
// the map's own cursor and leaves it past the end, so callers must locate a row again.
template<class Map>
auto keys(Map &map)
{
    QList<std::decay_t<decltype(map.GetId())>> found;
    for (map.Start(); map.Next();)
        found.append(map.GetId());
    return found;
}

// The map comes by value, so a caller can pass one already set to another order or case rule and
// keep its own unchanged.
template<class Map, class Key>
auto keysOf(std::initializer_list<Key> added, Map map = {})
{
    for (const Key &key : added)
        map.Add(key);
    return keys(map);
}

TEST(KeySets, NumberTheirMembers)
{
    TSet set;
    // Braces are evaluated from left to right, so the numbers are certain: the repeated {1, 2}
    // gets its 0 again, and an empty key gets -1.
    EXPECT_THAT((QList{set.Add({1, 2}), set.Add({3}), set.Add({1, 2}), set.Add({})}), ElementsAre(0, 1, 0, -1));
    set.Clear();
    EXPECT_EQ(set.Add({3}), 0);
}

TEST(TextMaps, AreEnteredAtAPrefix)
{
    TWideMap map;
    for (const char *key : {"axe", "bell", "bike"})
        map.Add(key);
    // Nothing follows "c", so the cursor ends past the last key. "bell" follows "ba" but does not
    // begin with it, so that fails too.
    EXPECT_FALSE(Bound(map, "c"));
    EXPECT_TRUE(map.Eof());
    EXPECT_FALSE(Bound(map, "ba"));
    EXPECT_TRUE(Bound(map, "bi"));
    EXPECT_EQ(map.GetId(), "bike");
}

} // namespace

TEST(Containers, KeysComeInTheirOrder)
{
    using Ids = QList<int>;
    EXPECT_THAT(keysOf<TI32Map>({3, -1, 2, 3}), ElementsAre(-1, 2, 3));
    TI32Map descending;
    descending.Reverse();
    EXPECT_THAT(keysOf<TI32Map>({1, 3, 2}, descending), ElementsAre(3, 2, 1));
    // -1 comes last, as it would in an unsigned comparison, and a key comes before its own
    // extensions.
    EXPECT_THAT(keysOf<TIdsMap>({Ids{-1}, Ids{256}, Ids{1, 2}, Ids{1}}), ElementsAre(Ids{1}, Ids{1, 2}, Ids{256}, Ids{-1}));
    // Here 256 comes before 1, as their little-endian bytes do: 00 01 against 01 00.
    EXPECT_THAT(keysOf<JXClasses::TMultiSet>({Ids{1}, Ids{1, 0}, Ids{256}, Ids{1}}), ElementsAre(Ids{256}, Ids{1}, Ids{1, 0}));
    EXPECT_THAT(keysOf<TWideMap>({QString("b"), QString("B"), QString("ab")}), ElementsAre("B", "ab", "b"));
    // "B" now equals "b", and the spelling added first stays.
    EXPECT_THAT(keysOf<TWideMap>({QString("b"), QString("B"), QString("ab")}, TWideMap(Qt::CaseInsensitive)), ElementsAre("ab", "b"));
}

TEST(Containers, TheCursorStandsOnAnItemOrNowhere)
{
    TI32Map map;
    map.Start();
    EXPECT_FALSE(map.Next());
    EXPECT_EQ(errorOf([&] { map.GetI32(); }), "Invalid Iterator.");
    EXPECT_TRUE(map.Add(5));
    EXPECT_TRUE(map.IsNull());
    EXPECT_EQ(map.GetI32(), 0);
    map.SetI32(7);
    // Adding a key that exists returns false but keeps its value, so the 7 can still be read, now
    // as text.
    EXPECT_FALSE(map.Add(5));
    EXPECT_EQ(map.GetWide(), "7");
    map.SetWide("x");
    EXPECT_EQ(errorOf([&] { map.GetI32(); }), "Incompatible type");

    map.Add(8);
    EXPECT_TRUE(map.Delete(8));
    EXPECT_FALSE(map.Next());
    // One above the deleted 8, not above the remaining 5: deletion does not give numbers back,
    // while Clear below does.
    EXPECT_EQ(map.Add(), 9);
    // A copy takes the rows but not the position, and moving its cursor leaves the original on 9.
    auto copy = map;
    EXPECT_TRUE(copy.Eof());
    EXPECT_TRUE(copy.Locate(5));
    EXPECT_EQ(copy.GetWide(), "x");
    EXPECT_EQ(map.GetId(), 9);
    map.Clear();
    EXPECT_EQ(map.Add(), 1);
}

TEST(Containers, RowsHoldValuesInColumns)
{
    TIntMultiMap table;
    EXPECT_EQ(table.Add(), 0);
    table.Add(10);
    table.SetWide(9, "name");
    table.SetI64(36, 1LL << 40);
    table.Add(-5);
    // One above the largest key, 10, though -5 was added last. The new row is empty, so column 9
    // is null here and column 13 yields the given default.
    EXPECT_EQ(table.Add(), 11);
    EXPECT_TRUE(table.IsNull(9));
    EXPECT_EQ(table.GetI32(13, -1), -1);
    EXPECT_TRUE(table.Locate(10));
    EXPECT_EQ(table.GetWide(9), "name");
    EXPECT_EQ(table.GetI64(36), 1LL << 40);
}

TEST(Containers, DetailsBelongToTheirRow)
{
    JXClasses::TMultiMap table;
    for (int row : {1, 2}) {
        EXPECT_TRUE(table.AddAndLocate({row, 0}));
        for (int detail : {10, 20}) {
            table.AddDetailAndLocate();
            // Row 1 gets 10 and 20, row 2 gets 20 and 40.
            table.SetDetailValue(3, row * detail);
        }
    }
    QList<int> found;
    for (bool some = table.First(); some; some = table.Next())
        for (bool detail = table.DetailFirst(); detail; detail = table.DetailNext())
            found.append(table.GetDetailValue(3));
    EXPECT_THAT(found, ElementsAre(10, 20, 20, 40));

    table.Locate({1, 0});
    // Locating a row does not place the detail cursor; DetailFirst must come before a detail is
    // read.
    EXPECT_EQ(errorOf([&] { table.GetDetailValue(3); }), "Invalid Iterator.");
    // A stored 0 is not empty, and adding the same key again does not wipe it.
    table.SetValue(4, 0);
    table.Add({1, 0});
    EXPECT_FALSE(table.GetEmptyValue(4));
    EXPECT_TRUE(table.GetEmptyValue(5));
    table.ClearDetail();
    EXPECT_FALSE(table.DetailFirst());
    EXPECT_FALSE(JXClasses::TIntSet().First());
    EXPECT_EQ(errorOf([] { JXClasses::TIntSet().Next(); }), "Invalid Iterator.");
}

TEST(Containers, NamedValuesIgnoreCase)
{
    auto store = CreateDataStore();
    store->SetI32("ProjectLocalId", 5);
    EXPECT_EQ(store->GetI32("projectlocalid"), 5);
    EXPECT_EQ(store->GetWide("missing"), "");
    GetIntMap(store, "Dates")->Add(45000);
    EXPECT_TRUE(GetIntMap(store, "dates")->Exists(45000));
    // The name already holds an int map, and asking for another type raises an error instead of
    // replacing it.
    EXPECT_EQ(errorOf([&] { GetMultiMap(store, "Dates"); }), "Incompatible type");
    // Stores a map only if "Dates" is found as a TI32Map, so the next check covers both calls.
    store->SetIntf<IInterface>("owner", store->GetObject<TI32Map>("Dates") ? CreateConfigMap() : nullptr);
    EXPECT_TRUE(store->GetIntf<IConfigMap>("owner"));

    auto config = CreateConfigMap();
    EXPECT_TRUE(config->GetBool("best", true));
    // Reading with a default does not store that default.
    EXPECT_TRUE(config->Missing("best"));
    config->SetBool("Best", false);
    EXPECT_FALSE(config->GetBool("best", true));
    config->Delete("BEST");
    EXPECT_TRUE(config->Missing("best"));
}

TEST(Containers, AProviderAnswersForAConfigurationMap)
{
    const auto config = CreateConfigMap([](const QString &name) { return name + '!'; });
    config->SetWide("Name", "stored");
    // The provider gets the name in lower case and wins over the stored value in GetValue; the
    // other two getters return what was stored.
    EXPECT_EQ(config->GetValue("Name"), "name!");
    EXPECT_EQ(config->GetValueDef("Name", {}), "stored");
    EXPECT_EQ(config->GetWide("Name"), "stored");
}

TEST(TypedMap, RowsHaveItemsAndDetailsOfTheirOwn)
{
    JXClasses::TMap map;
    // The repeated {16} comes last to put the cursor back on that row, which then receives the
    // text and details below.
    for (const QList<int> &key : {QList{-1}, {16}, {2, 0}, {2}, {16}})
        map.Add(key);
    map.SetWide(1, "bikes");
    for (const int position : {7, 3}) {
        map.Details().Append();
        map.Details().SetI32(1, position);
    }
    EXPECT_THAT(keys(map), ElementsAre(QList{2}, QList{2, 0}, QList{16}, QList{-1}));
    ASSERT_TRUE(map.Locate({2}));
    EXPECT_TRUE(map.GetIsEmpty(1));
    EXPECT_FALSE(map.Details().First());
    // Details keep the order in which they were appended, 7 and then 3, so the second one holds 3.
    ASSERT_TRUE(map.Locate({16}) && map.Details().First() && map.Details().Next());
    EXPECT_EQ(map.GetWide(1), "bikes");
    EXPECT_EQ(map.Details().GetI32(1), 3);
}
