// A document of a million values in memory: written and read, beside Qt's CBOR classes with the same tree.
#include "zqDataStore/uIdStoreTools.h"
#include <QCborMap>
#include <QElapsedTimer>
#include <cstdio>

using namespace zqDataStore;

namespace {

// 125,000 items of eight values make the 1,000,000 in the printed heading; both building loops
// repeat the 8, so these numbers change together.
constexpr int Items = 125'000; // of eight values each

// The result depends on the arguments alone, so both trees get equal values: fields 0 to 3 are a
// text, a bool, a double and a 64-bit integer, 4 to 7 are ints below 100,000.
QVariant valueOf(int item, int field)
{
    switch (field) {
    case 0: return QString("https://www.example.test/page/%1").arg(item);
    case 1: return item % 2 == 0;
    case 2: return item * 0.25;
    // Widened before the shift, which an int could not hold: item 1 already gives 8,589,934,592.
    case 3: return qint64(item) << 33;
    default: return item * field % 100'000;
    }
}

// The shortest of some rounds in milliseconds; the result goes when the clock has stopped.
template<class Work>
double best(const Work &work)
{
    // Starts far above a real round, so the first one replaces it.
    double shortest = 1e9;
    for (int round = 0; round < 7; ++round) {
        QElapsedTimer timer;
        timer.start();
        const auto result = work();
        shortest = std::min(shortest, double(timer.nsecsElapsed()) / 1e6);
    }
    return shortest;
}

// Null when the bytes cannot be loaded; the store is created in here, so that counts in the
// measured read.
Ref<IIdStore> load(const QByteArray &bytes)
{
    auto store = IdStore_Create();
    return IdStore_LoadFromMem(store, bytes) ? store : nullptr;
}

} // namespace

int main()
{
    auto store = IdStore_Create();
    for (int item = 0; item < Items; ++item)
        for (int field = 0; field < 8; ++field)
            store->GetChild(item)->SetValue(field, valueOf(item, field));
    QCborMap map;
    for (int item = 0; item < Items; ++item) {
        QCborMap fields;
        for (int field = 0; field < 8; ++field)
            fields.insert(field, QCborValue::fromVariant(valueOf(item, field)));
        map.insert(item, fields);
    }

    const QByteArray ours = IdStore_SaveToMem(store), cbor = QCborValue(map).toCbor();
    // Both formats must survive a round trip before anything is timed; otherwise the exit code is
    // 1 and no table appears.
    if (!IdStore_Same(load(ours), store) || QCborValue::fromCbor(cbor) != map)
        return 1;
    const double oursWritten = best([&] { return IdStore_SaveToMem(store); });
    const double cborWritten = best([&] { return QCborValue(map).toCbor(); });
    const double oursRead = best([&] { return load(ours); });
    const double cborRead = best([&] { return QCborValue::fromCbor(cbor); });

    std::printf("1,000,000 values    written     read    size\n");
    std::printf("id store          %7.1f ms %6.1f ms %5.1f MB\n", oursWritten, oursRead, double(ours.size()) / 1e6);
    std::printf("Qt CBOR           %7.1f ms %6.1f ms %5.1f MB\n", cborWritten, cborRead, double(cbor.size()) / 1e6);
}
