/*
 * Pins the byte format of the IdStore: what saving writes, what loading accepts and how both react
 * to damage. One store built in code is compared with two fixture files, and short hex strings
 * show the encoding of single values. Loading reports damage by returning false and keeps what it
 * had read, while saving throws. The last tests cover merging, comparing and IdStoreView, which
 * reads saved bytes without building a store.
 */
#include "fixtures.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include "zqDataStore/IdStoreView.h"
#include "zqDataStore/uIdStoreTools.h"
#include <QBuffer>
#include <QTemporaryDir>
#include <gmock/gmock.h>
#include <random>

using namespace zqDataStore;
using testing::ElementsAre;

namespace {

// What the fixtures hold; they were put together byte by byte from the format's description.
Ref<IIdStore> fixtureStore()
{
    // The values are spread over types, signs and sizes, and the ids run from negative to ten
    // million. Changing one means changing the fixture files as well.
    auto store = IdStore_Create();
    store->SetValue(-3, "Zürich");
    store->SetValue(-1, QByteArray("ab"));
    store->SetValue(0, true);
    store->SetValue(1, 7);
    store->SetValue(2, -1);
    store->SetValue(3, 200);
    store->SetValue(4, 200u);
    store->SetValue(5, qint64(-4294967296));
    store->SetValue(6, 1.5);
    store->SetValue(7, QDateTime(QDate(2026, 8, 1), QTime(6, 0)));
    store->GetChild(8)->SetValue(300, 7);
    store->GetChild(8)->SetValue(-200, "");
    store->GetChild(9)->GetChild(1); // holds no value: left out
    store->SetValue(127, false);
    store->SetValue(128, false);
    store->SetValue(40000, QByteArray());
    store->SetValue(10000000, std::numeric_limits<int>::min());
    return store;
}

QByteArray fixtureBytes(const char *name)
{
    QFile file(fixture(name));
    EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << name;
    return file.readAll();
}

} // namespace

TEST(IdStoreFormat, FilesComeOutByteForByte)
{
    const struct { const char *file; TIdStoreInfo info; } cases[] = {
        {"plain.ids", {5, TIdStoreInfo::Checksum}},
        {"deflated.ids", {-7, TIdStoreInfo::Deflate | TIdStoreInfo::Smallest | TIdStoreInfo::Checksum}},
    };
    auto store = fixtureStore();
    for (const auto &c : cases) {
        EXPECT_EQ(IdStore_SaveToMem(store, c.info).toHex(' '), fixtureBytes(c.file).toHex(' ')) << c.file;
        auto loaded = IdStore_Create();
        TIdStoreInfo info;
        EXPECT_TRUE(IdStore_LoadFromFile(loaded, fixture(c.file), &info)) << c.file;
        EXPECT_EQ(info.tag, c.info.tag);
        // Smallest affects how the data is packed but is not recorded in the file, so it does not
        // come back.
        EXPECT_EQ(info.flags, c.info.flags & ~TIdStoreInfo::Smallest);
        EXPECT_EQ(IdStore_SaveToMem(loaded, c.info), fixtureBytes(c.file)) << c.file;
        // The empty child 9 is not saved, so the loaded store lacks it. The second round then
        // saves without it and must still match its fixture.
        store->Delete(9);
        EXPECT_TRUE(IdStore_Same(loaded, store)) << IdStore_Debug(loaded);
    }
}

TEST(IdStoreFormat, ValuesTakeTheShortestForm)
{
    // Each result ends with 01, the id, and E1, which closes the store. Numbers are stored low
    // byte first and by size, not by C++ type: 127 fits a signed byte as 30 7F, 128 needs two as
    // 31 80 00. Text is counted in bytes of UTF-16, so 127 letters give the length FE, and 128
    // give 256, which needs the two-byte length 00 01.
    const struct { QVariant value; QByteArray expected; } cases[] = {
        {15, "0F"}, {16, "3010"}, {127, "307F"}, {128, "318000"}, {-2, "30FE"}, {-129, "317FFF"},
        {8388607, "32FFFF7F"}, {8388608, "3300008000"}, {qint64(-1), "10"}, {qint64(5), "05"},
        {qint64(2147483648), "340000008000"}, {std::numeric_limits<qint64>::max(), "37FFFFFFFFFFFFFF7F"},
        {255u, "20FF"}, {256u, "210001"}, {65536u, "22000001"}, {4294967295u, "23FFFFFFFF"},
        {1.0f, "400000803F"}, {"", "17"}, {QByteArray(), "16"},
        {QString(127, 'a'), "52FE" + QByteArray("6100").repeated(127)}, {QString(128, 'a'), "620001" + QByteArray("6100").repeated(128)},
        {QByteArray(256, 'a'), "610001" + QByteArray("61").repeated(256)}, {QByteArray(65536, 'a'), "71000001" + QByteArray("61").repeated(65536)},
    };
    for (const auto &c : cases) {
        auto store = IdStore_Create(), loaded = IdStore_Create();
        store->SetValue(1, c.value);
        EXPECT_EQ(IdStore_ToHex(store), c.expected + "01E1") << c.value.toString();
        EXPECT_TRUE(IdStore_FromHex(loaded, IdStore_ToHex(store)));
        EXPECT_TRUE(IdStore_Same(store, loaded)) << c.value.toString();
    }
}

TEST(IdStoreFormat, ReadsWhatOthersWrote)
{
    // These forms are accepted on reading. Characters that are not hex digits are skipped. The
    // extended value has mantissa C0 and exponent 3FFF, which is 1.5; in the amount, C005 holds
    // the sign and an exponent of 6, so 1.5625 times 64 gives -100. In the last row two entries of
    // unknown kinds are passed over by their length, and the 9 behind them is found.
    const struct { const char *what, *text; QVariant expected; } cases[] = {
        {"text with other characters", "07 01 E-1", 7},
        {"one character", "1441 01E1", QByteArray("A")},
        {"two bytes", "15FFFF 01E1", 65535},
        {"five unsigned bytes", "240000000001 01E1", qint64(4294967296)},
        {"extended", "42 00000000000000C0 FF3F 01E1", 1.5},
        {"amount", "43 00000000000000C8 05C0 01E1", -100.0},
        {"half a character dropped", "5203 610062 01E1", "a"},
        {"a later kind skipped", "38 000000000000000000 01 5002FFFF 01 0901 E1", 9},
    };
    for (const auto &c : cases) {
        auto store = IdStore_Create();
        EXPECT_TRUE(IdStore_FromHex(store, QString(c.text))) << c.what;
        EXPECT_EQ(store->GetValue(1), c.expected) << c.what;
    }
}

TEST(IdStoreFormat, StreamsHoldOneStoreAfterAnother)
{
    auto store = IdStore_Create(), loaded = IdStore_Create();
    QBuffer stream;
    ASSERT_TRUE(stream.open(QIODevice::ReadWrite));
    for (int flags : {0, int(TIdStoreInfo::Deflate)}) {
        store->SetValue(1, flags);
        IdStore_SaveToStream(store, stream, {1, flags});
    }
    stream.seek(0);
    for (int flags : {0, int(TIdStoreInfo::Deflate)}) {
        // Loading must stop exactly behind its own store, deflated or not, or the next one would
        // start at the wrong byte.
        EXPECT_TRUE(IdStore_LoadFromStream(loaded, stream));
        EXPECT_EQ(loaded->GetValue(1), flags);
    }
}

TEST(IdStoreFormat, FilesAreReplacedOrLeftAlone)
{
    QTemporaryDir folder;
    const QString file = folder.filePath("ä.ids");
    auto store = IdStore_Create();
    store->SetValue(1, "kept");
    EXPECT_FALSE(IdStore_LoadFromFile(store, file));
    EXPECT_EQ(store->GetCount(), 1);
    IdStore_SaveToFile(store, file);
    EXPECT_TRUE(IdStore_LoadFromFile(store, file));

    // Puts 1000 levels above the store, a depth that still survives a round trip. One more makes
    // saving throw, and the file must then still hold what was saved before.
    for (int depth = 0; depth < 1000; ++depth) {
        auto above = IdStore_Create();
        above->SetChild(1, store);
        store = above;
    }
    EXPECT_TRUE(IdStore_FromStr(IdStore_Create(), IdStore_ToStr(store)));
    auto above = IdStore_Create();
    above->SetChild(1, store);
    EXPECT_THROW(IdStore_SaveToFile(above, file), Exception);
    EXPECT_TRUE(IdStore_LoadFromFile(store, file));
    EXPECT_EQ(store->GetValue(1), "kept");
    EXPECT_THROW(IdStore_SaveToFile(store, folder.filePath("missing/x.ids")), Exception);
}

TEST(IdStoreFormat, DamageIsToldAndWhatWasReadStays)
{
    auto store = IdStore_Create();
    const QByteArray whole = fixtureBytes("plain.ids");
    // Every shortened copy is refused, yet the slots read so far remain. The longest lacks a
    // single byte, so it leaves all 15, the empty child 9 not being among them.
    for (qsizetype length = 0; length < whole.size(); ++length)
        EXPECT_FALSE(IdStore_LoadFromMem(store, whole.first(length))) << length;
    EXPECT_EQ(store->GetCount(), 15);

    QByteArray changed = whole;
    changed[17] = 4; // a shorter text in front, so that the rest is misread
    EXPECT_FALSE(IdStore_LoadFromMem(store, changed));
    changed = whole;
    changed[12] = char(~changed[12]);
    TIdStoreInfo info;
    // The flags are reported and the slots are read even though the result is false.
    EXPECT_FALSE(IdStore_LoadFromMem(store, changed, &info));
    EXPECT_EQ(info.flags, TIdStoreInfo::Checksum);
    EXPECT_EQ(store->GetCount(), 15);

    EXPECT_FALSE(IdStore_LoadFromMem(store, fixtureBytes("deflated.ids").chopped(1)));
    EXPECT_FALSE(IdStore_FromStr(store, QByteArray(10'000'000, '\xE0')));
    // The length FFFFFF promises over 16 million bytes, and none follow.
    EXPECT_FALSE(IdStore_FromHex(store, u"72FFFFFF"));
}

TEST(IdStoreFormat, RandomDamageDoesNoHarm)
{
    // The fixed seed makes each run repeat the same damage.
    std::mt19937 random(1);
    auto store = IdStore_Create();
    for (const char *name : {"plain.ids", "deflated.ids"}) {
        const QByteArray whole = fixtureBytes(name);
        for (int round = 0; round < 5000; ++round) {
            QByteArray bytes = whole;
            for (unsigned changes = random() % 8; changes; --changes)
                bytes[qsizetype(random() % unsigned(bytes.size()))] = char(random());
            const bool sound = IdStore_LoadFromMem(store, bytes.first(qsizetype(random() % unsigned(bytes.size() + 1))));
            // Saving is tried even after a failed load, because a partly filled store must stay
            // usable. Only after a sound load must the saved bytes load again.
            if (const QByteArray again = IdStore_SaveToMem(store); sound && !again.isEmpty()) {
                EXPECT_TRUE(IdStore_LoadFromMem(store, again));
            }
        }
    }
}

TEST(IdStoreTools, MergeAndCompare)
{
    auto target = IdStore_Create(), source = IdStore_Create();
    target->SetValue(1, "target");
    target->GetChild(2)->SetValue(1, "target");
    target->SetValue(3, "target");
    source->SetValue(1, "source");
    source->GetChild(2)->SetValue(1, "source");
    source->GetChild(2)->SetValue(2, "source");
    source->GetChild(3)->SetValue(1, "source");
    source->GetChild(4)->SetValue(1, "source");

    auto mild = target->Clone(), strong = target->Clone();
    EXPECT_TRUE(IdStore_Same(mild, strong));
    // Here the target wins: its values stay, even slot 3 against a child, and just the gaps are
    // filled, going down into children that both have. IdStoreMergeTrue lets the source win, and
    // as the source has every slot of the target, the result equals it.
    IdStoreMergeIgnored(mild, source);
    EXPECT_EQ(IdStore_Debug(mild), "0:4\r\n  {\r\n  1:w=target\r\n"
                                   "  2:2\r\n    {\r\n    1:w=target\r\n    2:w=source\r\n  }\r\n"
                                   "  3:w=target\r\n  4:1\r\n    {\r\n    1:w=source\r\n  }\r\n}\r\n");
    IdStoreMergeTrue(strong, source);
    EXPECT_TRUE(IdStore_Same(strong, source));
    EXPECT_FALSE(IdStore_Same(strong, mild));
    // Collects the values under id 1 from the children, 2 and 4, not the root's own.
    EXPECT_EQ(IdStore_ToStrList(mild, 1), QStringList({"target", "source"}));
    EXPECT_EQ(IdStore_Root(mild->GetChild(4)), mild);

    mild->Clear();
    strong->Clear();
    mild->SetValue(1, 5);
    strong->SetValue(1, 5.0);
    // Values are compared by number, so an int 5 equals a double 5.0.
    EXPECT_TRUE(IdStore_Same(mild, strong));
}

TEST(IdStoreView, ReadsWhatWasSavedAndNothingOfWhatIsCut)
{
    const auto store = zqDataStore::IdStore_Create();
    const QString longText(300, u'ü');
    store->SetValue(-300, 5'000'000'000LL);
    store->SetValue(-2, 1.5);
    store->GetChild(-1)->GetChild(70'000)->SetValue(1, longText);
    store->GetChild(-1)->SetValue(70'001, -1);
    store->SetValue(1, true);
    store->SetValue(2, 200u);
    for (const int flags : {0, zqDataStore::TIdStoreInfo::Deflate | zqDataStore::TIdStoreInfo::Checksum}) {
        const QByteArray saved = IdStore_SaveToMem(store, {1, flags});
        const zqDataStore::IdStoreView view(saved);
        ASSERT_TRUE(view.isWhole());
        QList<std::pair<int, qint64>> numbers;
        for (const auto &slot : view.root())
            numbers.append({slot.id(), slot.number()});
        // Slots come in ascending order of id. number() gives 0 for the fraction 1.5 and for a
        // child, and 1 for true.
        EXPECT_EQ(numbers, (QList<std::pair<int, qint64>>{{-300, 5'000'000'000}, {-2, 0}, {-1, 0}, {1, 1}, {2, 200}}));
        EXPECT_EQ(view.root()[-1][70'000][1].text(), longText);
        EXPECT_EQ(view.root()[-1][70'001].integer(), -1);
        // A missing id gives a slot that can be indexed further without harm.
        EXPECT_FALSE(view.root()[9][9].isChild());
    }
    // Unlike loading into a store, a view of cut data shows nothing at all, whatever the length.
    const QByteArray saved = IdStore_SaveToMem(store);
    for (qsizetype length = 0; length < saved.size(); ++length) {
        const zqDataStore::IdStoreView cut(QByteArrayView(saved).first(length));
        EXPECT_TRUE(!cut.isWhole() && !cut.root().isChild()) << length;
    }
}
