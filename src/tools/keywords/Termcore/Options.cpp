/*
 * Packs the options into a text of 100 digits and reads them back. One table of places and widths,
 * fields(), serves both directions: FromText() and ToText() each pass it a function that is called
 * for every field. Values that aren't kept as they stand, the source of visits and the engine, go
 * through TStored, which is converted after reading and before writing.
 */
#include "Termcore/Options.h"
#include <algorithm>

namespace Termcore {
namespace {

// Texts of 70 to 99 characters are filled up with zeros, so the fields beyond their end read as 0
// and not as the defaults. Shorter ones are ignored altogether.
constexpr int length = 100, shortest = 70;

// Places count from 1. What has no place of its own in TOptions comes through `stored`.
struct TStored
{
    bool fromPomvia, fromAnalytics;
    int engine;
};

// Stored texts are read by position, so a field must keep its place and width, and a new one needs
// a free range that ends by place 100. The slots from 10 on must end before 21.
void fields(TOptions &o, TStored &stored, auto &&at)
{
    at(1, 1, o.Searches);
    at(2, 1, o.PpcSearches);
    at(3, 1, o.Kei);
    at(4, 1, o.Visits);
    at(5, 1, o.Rankings);
    at(6, 1, o.Pages);
    at(7, 1, o.Titles);
    at(8, 1, o.VisitsCount);
    at(9, 1, o.ExactMatch);
    for (int place = 10; bool &slot : o.Slots)
        at(place++, 1, slot);
    at(21, 1, o.DetailsSearches);
    at(22, 1, o.Links);
    at(24, 1, o.TrafficRank);
    at(25, 5, stored.engine);
    at(30, 1, o.Pomvia.Rankings);
    at(31, 1, o.Pomvia.Count);
    at(32, 1, o.Analytics.Rankings);
    at(33, 1, o.Analytics.Count);
    at(35, 6, o.Analytics.MinVisits);
    at(41, 6, o.Pomvia.MinVisits);
    at(47, 1, stored.fromPomvia);
    at(48, 1, stored.fromAnalytics);
    at(50, 1, o.Cpc);
    at(51, 1, o.DailyClicks);
    at(52, 1, o.DailyCost);
    at(53, 1, o.PpcCompetition);
    at(54, 1, o.AdPosition);
    at(55, 1, o.Match);
    at(60, 6, o.Currency);
    for (int place = 70; bool &checkedOnly : o.CheckedOnlyByView)
        at(place++, 1, checkedOnly);
    at(80, 6, o.Country);
    at(86, 3, o.PpcLanguage);
    at(90, 6, o.DetailsCountry);
    at(96, 3, o.PpcCountry);
    at(99, 1, o.Pomvia.Status);
    at(100, 1, o.Analytics.Status);
}

} // namespace

// These names begin TMarket::Key and thereby the names of stored figures, so changing one would
// lose them.
QString ViewName(TView view)
{
    switch (view) {
    case vwSuggestions: return "kgs";
    case vwSpy: return "ksc";
    case vwPomvia: return "ksp";
    case vwAnalytics: return "ksa";
    case vwSummary: return "vxs";
    case vwDetails: return "vxd";
    case vwPpc: return "ppc";
    }
    return "unk";
}

bool &TOptions::CheckedOnly(TView view)
{
    // Summary, details and PPC have a switch each; the other views share the first.
    return CheckedOnlyByView[view == vwSummary ? 1 : view == vwDetails ? 2 : view == vwPpc ? 3 : 0];
}

TOptions TOptions::FromText(const QString &text)
{
    TOptions options;
    if (text.size() < shortest)
        return options;
    const QString padded = text.leftJustified(length, u'0');
    TStored stored{};
    fields(options, stored, [&]<class T>(int place, int width, T &value) {
        bool isNumber = false;
        const uint number = padded.sliced(place - 1, width).toUInt(&isNumber);
        // A field that isn't a number, or a match beyond the last enumerator, leaves the default
        // in place.
        if (isNumber && (!std::is_same_v<T, TMatch> || number <= maBroad))
            value = T(number);
    });
    options.VisitsSource = stored.fromPomvia ? vsPomvia : stored.fromAnalytics ? vsAnalytics : vsNone;
    // Engine ids are stored without their minus sign: -7 is written as 00007 and read back as -7.
    // 0 stands for none and gives Google.
    options.DetailsEngine = stored.engine ? -stored.engine : seGoogle;
    // The counts are indexes into KeywordCounts, and a stored digit of up to 9 could lie beyond
    // its end.
    for (int *count : {&options.VisitsCount, &options.Pomvia.Count, &options.Analytics.Count})
        *count = std::min(*count, int(KeywordCounts.size()) - 1);
    return options;
}

QString TOptions::ToText() const
{
    QString text(length, u'0');
    // A copy, since fields() takes its options by a reference that can be written to.
    TOptions options = *this;
    TStored stored{VisitsSource == vsPomvia, VisitsSource == vsAnalytics, -DetailsEngine};
    fields(options, stored, [&](int place, int width, auto value) {
        // A value that doesn't fit leaves zeros. That includes negative ones: as uint, -1 has ten
        // digits, more than any field holds.
        if (const QString digits = QString::number(uint(value)); digits.size() <= width) // a wider one would move all others
            text.replace(place - 1, width, digits.rightJustified(width, u'0'));
    });
    return text;
}

} // namespace Termcore
