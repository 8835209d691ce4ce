/*
 * Checks how the keyword tool turns its settings, scans and imported texts into stored values and
 * back. Options travel as a row of 100 digits, scans as strings with a letter for each result, and
 * both have to survive a round trip as well as damaged input. Keys for markets and searches must
 * differ exactly where the stored figures would. Nothing here needs a window, a network or a
 * database of its own, so each test stands alone and works on plain values.
 */
#include "Termcore/Lists.h"
#include "print.h"
#include <gtest/gtest.h>

using namespace Termcore;
using JXSECmn::AllResults;
using JXSECmn::NaturalResults;

TEST(Options, HaveTheirPlaces)
{
    EXPECT_EQ(TOptions().ToText(), "1111111000" "0111000000" "1101016040" "0000000004" "0000040001" "1111000000" + QString(40, u'0'));

    TOptions options{.VisitsSource = vsAnalytics, .ExactMatch = true, .Country = 381, .DetailsEngine = -2011, .Pomvia = {true, 7, 100, stBelowMinimum},
                     .Match = maBroad, .Currency = 812, .PpcLanguage = 114, .PpcCountry = 999};
    options.CheckedOnly(vwDetails) = true;
    const QString text = options.ToText();
    // The engine takes five digits without its sign, so -2011 becomes 02011; 17 belongs to the
    // fields after it.
    EXPECT_EQ(text.mid(24, 7), "0201117");
    EXPECT_EQ(text.mid(46, 26), "01011111200000008120000001");
    // Ids of the lists take three digits each: 381, 114 and 999 stand in their places with zeros
    // between.
    EXPECT_EQ(text.mid(79), "000381114000000099980");
    EXPECT_TRUE(TOptions::FromText(text) == options);
}

TEST(Options, SurviveDamage)
{
    // 69 digits are too few and give the defaults, while 70 are read, although ToText writes 100.
    EXPECT_TRUE(TOptions::FromText(QString(69, u'0')) == TOptions());
    EXPECT_FALSE(TOptions::FromText(QString(70, u'0')).Rankings);
    EXPECT_TRUE(TOptions::FromText(QString(100, u'x')) == TOptions());
    const TOptions nines = TOptions::FromText(QString(100, u'9'));
    // The digit 9 must not get through as it is: Count has to remain an index that
    // KeywordCounts.at() accepts, and Match one of its known values.
    EXPECT_EQ(KeywordCounts.at(nines.Pomvia.Count), 10000);
    EXPECT_EQ(nines.Match, maExact);
    // 1234 doesn't fit three digits. Written in full it would shift the fields after it, so the
    // default is stored.
    EXPECT_EQ(TOptions{.PpcCountry = 1234}.ToText(), TOptions().ToText());
}

TEST(Markets, AreKeptApart)
{
    const auto &lists = TEstimatorLists::Get();
    // The code must exist in the group, as the result of the search is dereferenced unchecked.
    const auto idOf = [&](TEstimatorGroup group, const QString &code) { return std::ranges::find(lists.Entries(group), code, &TEstimatorEntry::Param)->Id; };
    const int britain = idOf(egCountries, "GB");
    // PpcCountry gets the id of a language on purpose; the market has to treat it as no country.
    const TOptions options{.Country = britain, .Match = maPhrase, .Currency = idOf(egCurrencies, "EUR"), .PpcLanguage = idOf(egLanguages, "de"),
                           .PpcCountry = idOf(egLanguages, "de")};
    const auto told = [](const TMarket &market) { return QStringList{market.Countries, market.Languages, market.Currency, QString::number(market.Match)}; };
    EXPECT_EQ(told({vwSummary, options}), (QStringList{"GB=United+Kingdom", "", "USD", "0"}));
    EXPECT_EQ(told({vwPpc, options}), (QStringList{"", "de=German", "EUR", "1"})) << "a language is no country";
    EXPECT_EQ(told({vwPpc, {}}), (QStringList{"", "", "USD", "0"}));
    EXPECT_NE(TMarket(vwSummary, options).Key, TMarket(vwSummary, {}).Key);
    // The summary's key depends on the country but not on the match, currency or language of the
    // other view, so changing those leaves its figures in use.
    EXPECT_EQ(TMarket(vwSummary, options).Key, TMarket(vwSummary, {.Country = britain}).Key);

    QSet<int> ids;
    for (const auto &group : lists.Groups) {
        for (const TEstimatorEntry &entry : group) {
            // Below 1000 because the options store three digits, and unique across the groups so
            // that an id can't be taken for an entry of another list.
            EXPECT_TRUE(entry.Id < 1000 && !ids.contains(entry.Id)) << entry.Id;
            ids += entry.Id;
        }
    }
}

TEST(Positions, CountTheChosenKinds)
{
    // A letter is a result, "!" marks the one before it as the own site and "." ends a page. In
    // "nn.a!n." the natural results alone have their third at place 4, since the advertisement is
    // passed over but still takes a place. With mask 3 the advertisement counts, and the own site
    // is third, on page 2. Where there are fewer than three, the place is 0.
    const struct { const char *kinds; JXSECmn::TKindMask counted; TOwnResult own; int third; } cases[] = {
        {"nn!.i", AllResults, {2, 1, 0}, 3},
        {"nn.a!n.", NaturalResults, {}, 4},
        {"nn.a!n.", 3, {3, 2, 1}, 3},
        {"a!nan!.", NaturalResults, {2, 1, 0}, 0},
        {"!", AllResults, {}, 0},
    };
    for (const auto &c : cases) {
        EXPECT_TRUE((TScan{{}, c.kinds}.FirstOwnResult(c.counted) == c.own)) << c.kinds;
        EXPECT_EQ((TScan{{}, c.kinds}.NthResultPosition(c.counted, 3)), c.third) << c.kinds;
    }
}

TEST(Positions, CompareWithAnEarlierDay)
{
    const QDateTime noon(QDate(2024, 1, 1), QTime(12, 0));
    TPositionValue value;
    value.Add({noon.addSecs(-60), "n!."});
    // A second scan on the same day replaces the first instead of making it the previous one: the
    // text below has empty fields for the earlier scan. 45292.5 is noon of 1 January 2024, counted
    // in days from 30 December 1899.
    value.Add({noon, "an.n!."});
    EXPECT_EQ(value.ToText(), R"(3,2,45292.500000,"","","",3,an.n!.,"","")");
    // The next day's scan does move the one of noon to Previous.
    value.Add({noon.addDays(1), "n."});
    value = TPositionValue::FromText(value.ToText());
    EXPECT_TRUE(value.Previous.Time == noon);
    EXPECT_EQ(value.Previous.Kinds + value.Last.Kinds, "an.n!.n.");
    EXPECT_EQ(TPositionValue::LastKinds(value.ToText()), "n.");
    EXPECT_EQ(TPositionValue::LastKinds(TPositionValue().ToText()), "");
    EXPECT_FALSE(TPositionValue::FromText("x,y,nan").Last.Time.isValid());
}

TEST(Positions, CompareOnlyWhereBothScansHaveLooked)
{
    // A position can be compared if the other scan has seen as many natural results or as many
    // pages. "nnn." reaches position 3 of "nn.n!." by results, and "aan." covers the only page of
    // "nn!.". But "aan." has one natural result on one page, too little for position 2 on page 2
    // of "n.n!.".
    const struct { const char *what, *last, *previous; bool isComparable; } cases[] = {
        {"moved", "n!n.", "nnn!.", true},
        {"dropped", "nnn.", "nn!n.", true},
        {"new", "nn!n.", "nnn.", true},
        {"the last scan ends before the earlier position", "nn.", "nn.nn!.", false},
        {"the earlier scan ended before the new position", "nn.nn!.", "nn.", false},
        {"dropped from a page that has fewer results now", "aan.", "nn!.", true},
        {"new there", "nn!.", "n.", true},
        {"looked as far on fewer pages", "nnn.", "nn.n!.", true},
        {"advertisements don't count", "aan.", "n.n!.", false},
        {"no earlier scan", "n!.", "", false},
    };
    for (const auto &c : cases)
        EXPECT_EQ((TPositionValue{{{}, c.last}, {{}, c.previous}}.IsComparable(JXSECmn::NaturalResults)), c.isComparable) << c.what;
}

TEST(Texts, BecomeKeywords)
{
    const QString longest(80, u'x');
    // Runs of blanks, no-break spaces among them, shrink to one space, but the wide Japanese space
    // stays. The phrase of 81 characters comes back whole: the parser doesn't enforce a length.
    EXPECT_EQ(ParseKeywordText(" green  \u00A0tea, b&b\r\n\r\n緑茶　通販\n" + longest + "x," + longest + ','), (QStringList{"green tea", "b&b", "緑茶　通販", longest + "x", longest}));
    // The phrase is the first cell that isn't a number, so "12" gives way to "b&b". A row of
    // numbers alone keeps its first cell, "2027".
    EXPECT_EQ(ParseKeywordText("green tea\t92,500\t1,000.0\r\n12\tb&b\t\r\ntea\t\t\r\n2027\t5"), (QStringList{"green tea", "b&b", "tea", "2027"})) << "copied rows";
    EXPECT_EQ(ParseKeywordText("Keyword\tVolume\r\ntea, green\t12\r\noolong\t3\r\n"), (QStringList{"tea, green", "oolong"})) << "copied with their captions";
    EXPECT_EQ(ParseKeywordText("tea, green\t12\r\noolong\t3\r\n"), (QStringList{"tea, green", "oolong"})) << "commas in a table";
    // Quotes go only where they hold a comma together, and doubled ones inside become single.
    // "oolong" needs none and keeps them; the quote before a isn't closed in its line, so the
    // comma there separates.
    EXPECT_EQ(ParseKeywordText("\"tea, \"\"green\"\"\",\"oolong\", 5\" pot, \"a, b\r\n\"c, d\""),
        (QStringList{"tea, \"green\"", "\"oolong\"", "5\" pot", "\"a", "b", "c, d"})) << "commas in quotes";
    EXPECT_EQ(ParseKeywordText("green tea; oolong;\"tea; red\"\r\nLeeds;York"), (QStringList{"green tea", "oolong", "tea; red", "Leeds", "York"})) << "semicolons";
    EXPECT_EQ(ParseKeywordText("緑茶、紅茶，茶"), (QStringList{"緑茶", "紅茶", "茶"})) << "as Japanese and Chinese keyboards type commas";
    // Digits on both sides of a comma don't settle it: 1,40 and 10,000 stay whole, while 4711,4712
    // is split, as is "10,24" in the next case.
    EXPECT_EQ(ParseKeywordText("Matratze 1,40 x 2,00, Bett,10,000 steps,4711,4712"), (QStringList{"Matratze 1,40 x 2,00", "Bett", "10,000 steps", "4711", "4712"})) << "commas in numbers";
    EXPECT_EQ(ParseKeywordText("top 10,24 stunden pflege,tagespflege"), (QStringList{"top 10", "24 stunden pflege", "tagespflege"})) << "numbers beside commas";
    EXPECT_EQ(TypedPhrases("tea, Matratze 1,40"), (QStringList{"Matratze 1,40", "tea"}));
    // Order, case, blanks and repeats don't matter, and for this view neither does the last
    // argument, which does tell the keys of vwPomvia apart below.
    EXPECT_EQ(SearchKey(vwSpy, "b,  a  c ,B", 1), SearchKey(vwSpy, "a c,b", 2));
    EXPECT_NE(SearchKey(vwSpy, "a", 1), SearchKey(vwSuggestions, "a", 1));
    EXPECT_NE(SearchKey(vwSpy, "緑", 1), SearchKey(vwSpy, "茶", 1));
    EXPECT_NE(SearchKey(vwPomvia, "", 1), SearchKey(vwPomvia, "", 2));
}
