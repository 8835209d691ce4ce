// A project of the test's own, with a profile "Teas" for each of the six reports, and on request three days of rankings.
//
//     const TeaShop shop;
//     shop.storeThreeDays();
//     TRankData data(shop.store, shop.store.Select(repMySite));
#pragma once
#include "FakeEngines.h"
#include "Posicore/ProjectStore.h"

class TeaShop
{
public:
    enum Engine { Alpha = FakeEngines::Alpha, Beta = FakeEngines::Beta, InLeeds = 1 }; // the last is Alpha with a location
    enum Keyword { Green = 1, Black, White };                                          // "green tea" …
    enum Competitor { Rival = 1, Leaf };                                               // rival.test, leaf.test

    const QString url;
    const Posicore::TProjectStore store{url};
    const QDate today = QDate::currentDate(), first = today.addDays(-3), second = today.addDays(-2), third = today.addDays(-1);

    // What an earlier test has stored for the address is gone.
    explicit TeaShop(const QString &siteUrl = "https://www.shop.test/") : url(forgotten(siteUrl))
    {
        using namespace Posicore;
        store.ProfileChange([](TProfileDocument &document) {
            for (int id = Green; const char *keyword : {"green tea", "black tea", "white tea"})
                document.PutKeyword({id++, keyword});
            document.PutCompetitor({.Id = Rival, .Text = "http://rival.test/", .Name = "Rival", .Mirrors = {"rival-teas.test"}});
            document.PutCompetitor({.Id = Leaf, .Text = "http://leaf.test/", .Subdomains = false});
            document.PutLocation({.Engine = Alpha, .Text = "Leeds", .Caption = "Alpha Leeds"});
            for (const int report : {repMySite, repCompetitors, repScore, repIndexed, repCompetitorsIndexed, repSnippets}) {
                document.PutProfile(report, {.Name = "Teas", .Engines = {Alpha, Beta}, .Keywords = {Green, Black, White},
                                             .Competitors = {Rival, Leaf}, .Mirrors = {"shop-mirror.test"}});
            }
        });
    }

    void changeProfile(int report, const std::function<void(Posicore::TNamedProfile &)> &change) const
    {
        store.ProfileChange([&](Posicore::TProfileDocument &document) {
            Posicore::TNamedProfile profile = document.EnsureProfile(report);
            change(profile);
            document.PutProfile(report, profile);
        });
    }

    // The hit stands among ordinary results only.
    static Posicore::THit hit(int position, const QString &page, int site = 0)
    {
        return {.Site = site, .Number = position, .Page = (position + 9) / 10, .Counts = {position}, .Url = page};
    }

    // Positions of the own site on the three days; 0: not found, -1: not scanned. Its page is "/green" and so on. In the
    // competitors' rankings and the score, Rival stands at the same positions and Leaf always at 20.
    static constexpr struct { int engine, keyword, positions[3]; } rankings[] = {
        {Alpha, Green, {2, 5, 3}},  // up
        {Alpha, Black, {4, 4, 12}}, // down
        {Alpha, White, {0, 0, 7}},  // added
        {Beta, Green, {9, 8, 0}},   // dropped
        {Beta, Black, {1, 1, 1}},
        {Beta, White, {6, 6, -1}}};

    void storeThreeDays() const
    {
        using namespace Posicore;
        for (int day = 0; day < 3; ++day) {
            QList<TQueryResult> own, others;
            for (const auto &[engine, keyword, positions] : rankings) {
                if (positions[day] < 0)
                    continue;
                own.append({engine, keyword, engine == Alpha ? 1'000'000 : 0});
                others.append({engine, keyword, own.last().Total, {Rival, Leaf}, {hit(20, {}, Leaf)}});
                if (positions[day] > 0) {
                    own.last().Hits += hit(positions[day], QStringList{"/green", "/black", "/white"}[keyword - 1]);
                    others.last().Hits.prepend(hit(positions[day], {}, Rival));
                }
            }
            store.StoreResults(repMySite, first.addDays(day), own);
            store.StoreResults(repCompetitors, first.addDays(day), others);
            store.StoreResults(repScore, first.addDays(day), others);
        }
    }

private:
    static QString forgotten(const QString &siteUrl)
    {
        Posicore::TProjectStore(siteUrl).Remove();
        return siteUrl;
    }
};
