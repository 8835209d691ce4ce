// A project of the link tool with two pages and two competitors, and for each analysis a profile "Teas" that asks Alpha and Beta about both.
#pragma once
#include "JXSECmn/Tools.h"
#include "LinkEngines.h"
#include "Refcore/LinkStore.h"

struct LinkShop
{
    static constexpr int Alpha = LinkEngines::Alpha, Beta = LinkEngines::Beta;
    static inline const QDate Day1{2026, 3, 2}, Day2{2026, 3, 9}, Day3{2026, 3, 16};

    const QString url, site; // "https://shop7.test/", "shop7.test"
    const int project = Refcore::DezariProjectId(url);
    const int home = addPhrase(JXSECmn::ptOwnPage, "/"), green = addPhrase(JXSECmn::ptOwnPage, "/green");
    const int leaf = addPhrase(JXSECmn::ptLinkCompetitor, "leaf.test", "The Leaf"), pot = addPhrase(JXSECmn::ptLinkCompetitor, "pot.test");
    QMap<Refcore::TScanCode, int> profiles;

    // Without an address it gets one that no other test has.
    explicit LinkShop(const QString &address = newAddress()) : url(address), site(QUrl(address).host())
    {
        using namespace Refcore;
        JXSECmn::TFib fib("SEDATA");
        for (const TScanCode scan : {scanMySite, scanCompetitors, scanLinkingPages, scanLinkTexts, scanLinkingSites})
            profiles[scan] = db_ProfileSave(fib, ProfileGroupOf(project, scan), "Teas", lines(scan));
    }

    QStringList lines(Refcore::TScanCode scan, const QList<int> &engines = {Alpha, Beta}) const
    {
        QStringList ids;
        for (const int engine : engines)
            ids += QString::number(engine);
        const bool others = Refcore::IsOfCompetitors(scan);
        return {"SEsChecked=" + ids.join(','), QString("URLsChecked=%1,%2").arg(others ? leaf : home).arg(others ? pot : green)};
    }
    Refcore::TDezariScanRecord record(Refcore::TScanCode scan, const QList<int> &engines = {Alpha, Beta}) const
    {
        return Refcore::ReadScanRecord(scan, project, url, lines(scan, engines));
    }

    int addPhrase(int kind, const QString &name, const QString &description = {}, int mark = -1) const
    {
        JXSECmn::TFib fib("SEDATA");
        const JXSECmn::ReportStore store = zqDataStore::CreateDataStore();
        JXSECmn::SetProjectLocalId(store, project);
        JXSECmn::TDescriptions added{{.Name = name, .Description = description, .Image = mark, .State = JXSECmn::TDescription::New}};
        db_SavePhrase(fib, store, kind, added);
        return added[0].Id;
    }

    // The same pages as linking pages and link texts of home and green, and as linking sites of leaf and pot:
    //
    //                   Day1          Day2                Day3
    //     Alpha  home   a/1 a/2 b/1   a/1 a/2 a/3 c/1     a/1 a/3 c/1 d/1       a/1 is http://a.test/1
    //     Alpha  green  b/1           b/1                 none found
    //     Beta   home   a/1           a/1 e/1             not scanned
    //     Beta   green  not scanned   not scanned         a/2
    //
    //     a/1  text "Good tea", and a picture without text      b/1  picture "Tea banner"
    //     a/2  text "tea shop"                                  c/1  text "<script>"; on Day3 it can't be read
    //     a/3  text "Good tea"; on Day3 "=1+1"                  d/1  no link            e/1  frame without text
    //
    // The counts of all four phrases are a thousand for each page.
    void storeThreeDays() const
    {
        using namespace Refcore;
        const struct { int engine, phrase; QDate day; const char *pages; } queries[] = {
            {Alpha, 0, Day1, "a/1 a/2 b/1"}, {Alpha, 0, Day2, "a/1 a/2 a/3 c/1"}, {Alpha, 0, Day3, "a/1 a/3 c/1 d/1"},
            {Alpha, 1, Day1, "b/1"}, {Alpha, 1, Day2, "b/1"}, {Alpha, 1, Day3, ""},
            {Beta, 0, Day1, "a/1"}, {Beta, 0, Day2, "a/1 e/1"}, {Beta, 1, Day3, "a/2"}};
        for (const auto &[engine, phrase, day, pages] : queries) {
            const bool last = day == Day3;
            const QMap<QString, QList<std::pair<TLinkType, QString>>> found{{"a/1", {{ltText, "Good tea"}, {ltImage, {}}}},
                {"a/2", {{ltText, "tea shop"}}}, {"a/3", {{ltText, last ? "=1+1" : "Good tea"}}}, {"b/1", {{ltImage, "Tea banner"}}},
                {"c/1", {{last ? ltUnread : ltText, last ? "The server answered: 503 Service Unavailable" : "<script>"}}},
                {"d/1", {{ltNoLink, {}}}}, {"e/1", {{ltFrame, {}}}}};
            QStringList urls;
            QList<TStoredLink> links;
            for (const QString &page : QString(pages).split(' ', Qt::SkipEmptyParts)) {
                urls += "http://" + QString(page).replace("/", ".test/");
                for (const auto &[type, text] : found[page])
                    links.append({urls.last(), type, text});
            }
            const TLinkStore store(day);
            const TQueryKey own{engine, phrase ? green : home}, other{engine, phrase ? pot : leaf};
            store.StoreCount(own, 1000 * urls.size());
            store.StoreCount(other, 1000 * urls.size());
            store.StorePages(scanLinkingPages, own, urls);
            store.StorePages(scanLinkingSites, other, urls);
            store.StoreLinks(own, links);
        }
    }

private:
    static QString newAddress()
    {
        JXSECmn::TFib fib("SEDATA");
        return QString("https://shop%1.test/").arg(db_GetGenValue(fib, "ID_GEN"));
    }
};
