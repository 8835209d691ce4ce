#include "Posicore/DayResults.h"
#include "JXSECmn/Comparison.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqDataStore/IdStoreView.h"
#include "zqDataStore/uIdStoreTools.h"

// A document is a list of records, one for each query. The own site's hits stand in the record under their numbers and name their
// address in a list of the document. Competitors have a child each: in the rankings it is the hit, in the score it holds the hits
// under their numbers. Page 0 there says "looked for in vain". Ids 0 to 11 of a hit are its counts.

namespace Posicore {
namespace {

using Store = Ref<zqDataStore::IIdStore>;
using Slot = zqDataStore::IdStoreView::Slot;

enum RootField { fProject = -1, fDay = -2, fUrls = -4, fRecords = -6 };
enum RecordField { fOwnHits = -4, fEngine = -8, fKeyword = -9, fTotal = -10, fSites = -19 };
enum HitField { fUrl = -11, fKind = -12, fPage = -14, fOnSubdomain = -15 };
enum Tag { tagReduced = 2, tagMySite = 3, tagCompetitors = 4, tagScore = 5 };

Store newDocument(int projectId, QDate day)
{
    const Store document = zqDataStore::IdStore_Create();
    document->SetValue(fProject, projectId);
    document->SetValue(fDay, JXSECmn::DayNumber(day));
    return document;
}

Store addRecord(const Store &list, const TQueryResult &query)
{
    const Store record = list->AddChild();
    record->SetValue(fEngine, query.Engine);
    record->SetValue(fKeyword, query.Keyword);
    return record;
}

void writeHit(const Store &stored, const THit &hit)
{
    stored->SetValue(fPage, hit.Page);
    stored->SetValue(fKind, hit.Kind);
    if (hit.OnSubdomain)
        stored->SetValue(fOnSubdomain, true);
    for (int kind = 0; kind < KindCount; ++kind) {
        if (hit.Counts[kind])
            stored->SetValue(kind, hit.Counts[kind]);
    }
}

void writeCompetitors(const Store &sites, const TQueryResult &query, bool firstOnly)
{
    QSet<int> found;
    for (const THit &hit : query.Hits) {
        if (!firstOnly)
            writeHit(sites->GetChild(hit.Site)->GetChild(hit.Number), hit);
        else if (!found.contains(hit.Site))
            writeHit(sites->GetChild(hit.Site), hit);
        found += hit.Site;
    }
    for (const int site : query.Sites) {
        if (!found.contains(site))
            sites->GetChild(site)->SetValue(fPage, 0);
    }
}

THit readHit(const Slot &stored, int site, const QHash<int, QString> &urls = {})
{
    THit hit{.Site = site, .Number = stored.id(), .Page = 0};
    for (const Slot &value : stored) {
        switch (value.id()) {
        case fUrl: hit.Url = urls.value(value.integer()); break;
        case fKind: hit.Kind = value.integer() >= 0 && value.integer() < KindCount ? value.integer() : 0; break;
        case fPage: hit.Page = value.integer(); break;
        case fOnSubdomain: hit.OnSubdomain = value.number(); break;
        default:
            if (value.id() >= 0 && value.id() < KindCount)
                hit.Counts[value.id()] = value.integer();
        }
    }
    return hit;
}

void readCompetitors(const Slot &sites, TQueryResult &query, bool firstOnly)
{
    for (const Slot &site : sites) {
        query.Sites += site.id();
        if (!firstOnly) {
            for (const Slot &hit : site) {
                if (hit.isChild())
                    query.Hits += readHit(hit, site.id());
            }
        } else if (THit hit = readHit(site, site.id()); hit.Page > 0) {
            hit.Number = std::reduce(hit.Counts.begin(), hit.Counts.end());
            query.Hits += hit;
        }
    }
}

} // namespace

int THit::Position(TKindMask counted, bool subdomains) const
{
    if (!(counted >> Kind & 1) || (OnSubdomain && !subdomains))
        return 0;
    int position = 0;
    for (int kind = 0; kind < KindCount; ++kind)
        position += counted >> kind & 1 ? Counts[kind] : 0;
    return position;
}

void TDayResults::Merge(const QList<TQueryResult> &newer)
{
    QHash<std::pair<int, int>, qsizetype> places;
    for (qsizetype place = 0; place < Queries.size(); ++place)
        places[{Queries[place].Engine, Queries[place].Keyword}] = place;
    for (TQueryResult query : newer) {
        const qsizetype place = places.value({query.Engine, query.Keyword}, Queries.size());
        if (place == Queries.size()) {
            places[{query.Engine, query.Keyword}] = place;
            Queries.emplace_back();
        }
        for (const int site : std::as_const(Queries[place].Sites)) {
            if (query.Sites.contains(site))
                continue;
            query.Sites += site;
            std::ranges::copy_if(Queries[place].Hits, std::back_inserter(query.Hits), [&](const THit &hit) { return hit.Site == site; });
        }
        std::ranges::sort(query.Sites);
        std::ranges::stable_sort(query.Hits, {}, &THit::Site);
        Queries[place] = std::move(query);
    }
}

QByteArray SaveDay(int report, int projectId, const TDayResults &results)
{
    const Store document = newDocument(projectId, results.Day);
    QHash<QString, int> urls;
    for (const TQueryResult &query : results.Queries) {
        const Store record = addRecord(document->GetChild(fRecords), query);
        record->SetValue(fTotal, query.Total);
        if (report != repMySite) {
            writeCompetitors(record->GetChild(fSites), query, report == repCompetitors);
            continue;
        }
        for (const THit &hit : query.Hits) {
            int &url = urls[hit.Url];
            if (url == 0) {
                url = int(urls.size());
                document->GetChild(fUrls)->SetValue(url, hit.Url);
            }
            const Store stored = record->GetChild(fOwnHits)->GetChild(hit.Number);
            stored->SetValue(fUrl, url);
            writeHit(stored, hit);
        }
    }
    return IdStore_SaveToMem(document, {report == repMySite ? tagMySite : report == repCompetitors ? tagCompetitors : tagScore});
}

TDayResults LoadDay(int report, QDate day, QByteArrayView document)
{
    const zqDataStore::IdStoreView view(document);
    if (!view.isWhole())
        throw Exception(tr("The stored results of %1 are damaged.").arg(JXSECmn::FormatDateShort(day)));
    QHash<int, QString> urls;
    for (const Slot &url : view.root()[fUrls])
        urls.insert(url.id(), url.text());
    TDayResults results{day};
    const Slot &records = view.root()[fRecords];
    qsizetype count = 0;
    for ([[maybe_unused]] const Slot &record : records)
        ++count;
    results.Queries.reserve(count);
    for (const Slot &record : records) {
        TQueryResult &query = results.Queries.emplace_back();
        for (const Slot &value : record) {
            switch (value.id()) {
            case fEngine: query.Engine = value.integer(); break;
            case fKeyword: query.Keyword = value.integer(); break;
            case fTotal: query.Total = value.number(); break;
            case fSites: readCompetitors(value, query, report == repCompetitors); break;
            case fOwnHits:
                for (const Slot &hit : value)
                    query.Hits += readHit(hit, 0, urls);
            }
        }
    }
    return results;
}

QByteArray SaveReducedDay(int projectId, const TDayResults &results)
{
    const Store document = newDocument(projectId, results.Day);
    for (const TQueryResult &query : results.Queries)
        addRecord(document, query);
    return IdStore_SaveToMem(document, {tagReduced});
}

bool HasAnyQuery(QByteArrayView reducedDay, const TSelection &selection)
{
    const zqDataStore::IdStoreView view(reducedDay);
    for (const Slot &record : view.root()) {
        if (record.isChild() && selection.QueryIndex(record[fEngine].integer(), record[fKeyword].integer()) >= 0)
            return true;
    }
    return !view.isWhole(); // the full document will tell
}

} // namespace Posicore
