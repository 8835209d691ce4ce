/*
 * Compares a site's current and earlier place, counts rows by change and by result kind, and lists
 * the counts that aren't zero. TRankSummary::Add() takes one row at a time and asks
 * TCmpData::Change() how it moved; ReportValues() names the totals afterwards. One table of kinds
 * serves both the translated texts and the names of the counts.
 */
#include "Posicore/reports/Ranks.h"
#include "platform/objects/Text.h"

namespace Posicore {
namespace {

// The index is the kind number, so the order matters; the blank entry 0 is an ordinary result.
constexpr struct
{
    const char *key, *text;
} kinds[KindCount] = {{"", ""},
                      {"adver", QT_TR_NOOP("Sponsored search result")},
                      {"image", QT_TR_NOOP("Image search result")},
                      {"video", QT_TR_NOOP("Video search result")},
                      {"news", QT_TR_NOOP("News search result")},
                      {"shop", QT_TR_NOOP("Shopping search result")},
                      {"map", QT_TR_NOOP("Map search result")},
                      {"place", QT_TR_NOOP("Place search result")},
                      {"blog", QT_TR_NOOP("Blog search result")},
                      {"discus", QT_TR_NOOP("Discussion search result")},
                      {"book", QT_TR_NOOP("Book search result")},
                      {"realtime", QT_TR_NOOP("Realtime search result")}};

} // namespace

QString GetSpecStr(int kind)
{
    return kind > 0 && kind < KindCount ? tr(kinds[kind].text) : QString();
}

TChange TCmpData::Change() const
{
    if (!Current.Day.isValid() || !Compared.Day.isValid())
        return chUnknown;
    // Two zeros are equal too: a site found in neither scan is unchanged, not dropped.
    if (Current.Position == Compared.Position)
        return chSame;
    if (Current.Position == 0)
        return chDropped;
    if (Compared.Position == 0)
        return chAdded;
    // The smaller number is the better place: 3 now against 8 before is up.
    return Current.Position < Compared.Position ? chUp : chDown;
}

void TRankSummary::Add(const TCmpData &row)
{
    const TChange change = row.Change();
    Up += change == chUp;
    Down += change == chDown;
    Added += change == chAdded;
    Dropped += change == chDropped;
    if (row.Current.Position > 0) {
        ++Found;
        // Kind is the index here, so it has to stay below KindCount.
        ++Kinds[row.Kind];
    }
}

QList<std::pair<QString, int>> TRankSummary::ReportValues() const
{
    QList<std::pair<QString, int>> values{{u"found"_qs, Found}, {u"up"_qs, Up}, {u"down"_qs, Down}, {u"add"_qs, Added}, {u"drop"_qs, Dropped}};
    // Starts at 1: ordinary results show only in "found".
    for (int kind = 1; kind < KindCount; ++kind)
        values.append({QString::fromLatin1(kinds[kind].key), Kinds[kind]});
    values.removeIf([](const auto &value) { return value.second == 0; });
    return values;
}

} // namespace Posicore
