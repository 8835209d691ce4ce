#include "Posicore/DayResults.h"
#include "JXSECmn/Comparison.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqDataStore/IdStoreView.h"
#include "zqDataStore/uIdStoreTools.h"
#include "zqScanUtils/SiteTest.h"
#include "zqScanUtils/UrlDecode.h"

// A document is a list of records, one for each query. The own site's hits stand in the record under their numbers, or the next free
// ones: two profiles may have found pages in the same place one after the other. They name their address in a list of the document.
// Competitors have a child each: in the score it holds the hits under their numbers; in the rankings it is the first hit, and holds the
// first ones of other kinds in a list. Page 0 there says "looked for in vain". Ids 0 to 11 of a hit are its counts, which add up to its
// number. Depths stand in a list of the document, too, a line "100 3 address" for each: results and pages. Older documents lack both.

namespace Posicore {
namespace {

using Store = Ref<zqDataStore::IIdStore>;
using Slot = zqDataStore::IdStoreView::Slot;

enum RootField { fProject = -1, fDay = -2, fUrls = -4, fRecords = -6, fDepths = -16 };
enum RecordField { fOwnHits = -4, fEngine = -8, fKeyword = -9, fTotal = -10, fSites = -19, fDepth = -16 };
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
    QHash<int, TKindMask> found;
    for (const THit &hit : query.Hits) {
        TKindMask &kinds = found[hit.Site];
        const Store site = sites->GetChild(hit.Site);
        if (!firstOnly)
            writeHit(site->GetChild(hit.Number), hit);
        else if (kinds == 0)
            writeHit(site, hit);
        else if (!(kinds >> hit.Kind & 1))
            writeHit(site->GetChild(fOwnHits)->GetChild(hit.Number), hit);
        kinds |= TKindMask(1) << hit.Kind;
    }
    for (const int site : query.Sites) {
        if (!found.contains(site))
            sites->GetChild(site)->SetValue(fPage, 0);
    }
}

THit readHit(const Slot &stored, int site, const QHash<int, QString> &urls = {})
{
    THit hit{.Site = site, .Page = 0};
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
    hit.Number = std::reduce(hit.Counts.begin(), hit.Counts.end());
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
        } else if (const THit hit = readHit(site, site.id()); hit.Page > 0) {
            query.Hits += hit;
            for (const Slot &other : site[fOwnHits])
                query.Hits += readHit(other, site.id());
        }
    }
}

QString textOf(const QMap<QString, TDepth> &depths)
{
    QStringList lines;
    for (const auto &[target, depth] : depths.asKeyValueRange())
        lines += u"%1 %2 %3"_qs.arg(depth.Results).arg(depth.Pages).arg(target);
    return lines.join(u'\n');
}

QMap<QString, TDepth> depthsOf(const QString &text)
{
    QMap<QString, TDepth> depths;
    for (const QString &line : text.split(u'\n')) {
        const bool hasPages = line.count(u' ') > 1;
        depths.insert(line.section(u' ', 1 + hasPages), {line.section(u' ', 0, 0).toInt(), hasPages ? line.section(u' ', 1, 1).toInt() : 0});
    }
    return depths;
}

QStringList targetsOf(const TSelection &selection)
{
    QStringList targets;
    if (selection.Report != repMySite) {
        for (const TPhrase &competitor : selection.Competitors)
            targets += QString::number(competitor.Id);
        return targets;
    }
    for (const QString &address : QStringList(u"/"_qs) + selection.Profile.Mirrors) {
        targets += address;
        if (selection.Profile.Subdomains)
            targets += u'*' + address;
    }
    return targets;
}

// Is a stored page of the own site at one of these?
bool isAt(const QStringList &targets, const THit &hit, const QString &siteUrl)
{
    if (hit.Url.startsWith(u'/'))
        return true;
    QStringList addresses{siteUrl};
    bool subdomains = false;
    for (const QString &target : targets) {
        if (target.startsWith(u'*') && targets.contains(target.sliced(1))) // "*.shop.com" is a mirror
            subdomains = true;
        else if (target != u"/")
            addresses += target;
    }
    zqScanUtils::TUrlParse url;
    return UrlParse(url, zqScanUtils::WRestoreUrlA(siteUrl, hit.Url), zqScanUtils::uoResult)
        && zqScanUtils::TSiteTest(addresses, subdomains).Owns(url);
}

void addUnseen(TQueryResult &newer, const TQueryResult &older, const QString &siteUrl)
{
    const bool isWhole = newer.Depths.isEmpty() || older.Depths.isEmpty(); // as far as anybody knows
    const auto isSeen = [&](const THit &hit) {
        if (hit.Site ? !newer.Sites.contains(hit.Site) : !isWhole && !isAt(newer.Depths.keys(), hit, siteUrl))
            return false;
        if (isWhole)
            return true;
        const TDepth &depth = newer.Depths.first(); // they are all the same
        return hit.Number <= depth.Results && (!depth.Pages || hit.Page <= depth.Pages); // a page may hold seven results
    };
    const QList<THit> found = newer.Hits;
    QSet<int> lost; // sites with a hit that may have gone to where only the older scan has looked
    for (const THit &hit : older.Hits) {
        const bool isFound = std::ranges::any_of(found, [&](const THit &now) {
            return now.Site == hit.Site && now.Url == hit.Url && now.Kind == hit.Kind;
        });
        if (isSeen(hit)) {
            if (!isFound)
                lost += hit.Site;
        } else if (!isFound || hit.Url.isEmpty()) {
            newer.Hits += hit;
        }
    }
    for (const int site : older.Sites) {
        if (!newer.Sites.contains(site))
            newer.Sites += site;
    }
    std::ranges::sort(newer.Sites);
    std::ranges::stable_sort(newer.Hits, {}, [](const THit &hit) { return std::pair(hit.Site, hit.Number); });
    for (const auto &[target, depth] : older.Depths.asKeyValueRange()) {
        if (isWhole || (newer.Depths.contains(target) && lost.contains(target.toInt()))) // the own site's targets are no numbers
            continue;
        TDepth &both = newer.Depths[target];
        both = {std::max(both.Results, depth.Results), std::max(both.Pages, depth.Pages)};
    }
}

} // namespace

TReach::TReach(const QString &siteUrl, const TSelection &selection)
    : m_siteUrl(siteUrl), m_selection(selection),
      m_depth(selection.Profile.ByPages ? selection.Profile.Pages * 10 : selection.Profile.Results), m_targets(targetsOf(selection))
{
}

QMap<QString, TDepth> TReach::Depths(int seen, bool hasStopped) const
{
    const TNamedProfile &profile = m_selection.Profile;
    QMap<QString, TDepth> depths;
    for (const QString &target : m_targets) // the engine may have had no more
        depths[target] = hasStopped ? TDepth{seen} : TDepth{std::max(seen, m_depth), profile.ByPages ? profile.Pages : 0};
    return depths;
}

std::optional<TQueryResult> TReach::Seen(const TQueryResult &result) const
{
    const TNamedProfile &profile = m_selection.Profile;
    TQueryResult seen = result;
    const auto isFound = [&](int site) {
        return std::ranges::any_of(seen.Hits, [&](const THit &hit) { return hit.Site == site && hit.Position(profile.SpecShow(), profile.Subdomains); });
    };
    if (result.Depths.isEmpty()) {
        // Of a competitor, older documents have only the first hit that counted for whoever asked.
        if (m_selection.Report == repCompetitors)
            seen.Sites.removeIf([&](int site) { return std::ranges::count(seen.Hits, site, &THit::Site) > 0 && !isFound(site); });
        return seen;
    }
    const bool isOwn = m_selection.Report == repMySite;
    const auto isKnown = [&](const QString &target) {
        const TDepth depth = result.Depths.value(target, {isOwn ? 0 : INT_MAX});
        return depth.Results >= m_depth && (!profile.ByPages || !depth.Pages || depth.Pages >= profile.Pages); // a page may hold twenty results
    };
    const bool isForOthers = isOwn && std::ranges::any_of(result.Depths.keys(), [&](const QString &target) { return !m_targets.contains(target); });

    seen.Hits.removeIf([&](const THit &hit) {
        return (profile.ByPages ? hit.Page > profile.Pages : hit.Number > profile.Results) || (isForOthers && !isAt(m_targets, hit, m_siteUrl));
    });
    const bool needsAll = m_selection.Report == repScore && !profile.FirstOnly; // a sum of some would pass for a loss
    seen.Sites.removeIf([&](int site) { return !isKnown(QString::number(site)) && (needsAll || !isFound(site)); });
    if (std::ranges::all_of(m_targets, isKnown))
        seen.Depths.clear();
    else if (isOwn && !isFound(0))
        return {};
    return seen;
}

bool TReach::IsAnswered(const TQueryResult &seen) const
{
    const bool isOneEnough = m_selection.Profile.FirstOnly || m_selection.Report == repCompetitors;
    return (isOneEnough || seen.Depths.isEmpty()) && std::ranges::all_of(m_selection.Competitors, [&](const TPhrase &site) { return seen.Sites.contains(site.Id); });
}

double TReach::Measured(const TDayResults &day) const
{
    double asked = 0, answered = 0;
    for (const TQueryResult &result : day.Queries) {
        if (m_selection.QueryIndex(result.Engine, result.Keyword) < 0)
            continue;
        ++asked;
        const auto seen = Seen(result);
        answered += seen && IsAnswered(*seen);
    }
    return asked ? answered / asked : 1;
}

int THit::Position(TKindMask counted, bool subdomains) const
{
    if (!(counted >> Kind & 1) || (OnSubdomain && !subdomains))
        return 0;
    int position = 0;
    for (int kind = 0; kind < KindCount; ++kind)
        position += counted >> kind & 1 ? Counts[kind] : 0;
    return position;
}

void TDayResults::Merge(const QList<TQueryResult> &newer, const QString &siteUrl)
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
        addUnseen(query, Queries[place], siteUrl);
        Queries[place] = std::move(query);
    }
}

QByteArray SaveDay(int report, int projectId, const TDayResults &results)
{
    const Store document = newDocument(projectId, results.Day);
    QHash<QString, int> urls, depths;
    for (const TQueryResult &query : results.Queries) {
        const Store record = addRecord(document->GetChild(fRecords), query);
        record->SetValue(fTotal, query.Total);
        if (!query.Depths.isEmpty()) {
            const QString text = textOf(query.Depths);
            int &id = depths[text];
            if (id == 0) {
                id = int(depths.size());
                document->GetChild(fDepths)->SetValue(id, text);
            }
            record->SetValue(fDepth, id);
        }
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
            const Store hits = record->GetChild(fOwnHits);
            int place = hit.Number;
            while (hits->IsChild(place))
                ++place;
            const Store stored = hits->GetChild(place);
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
    QHash<int, QMap<QString, TDepth>> depths;
    for (const Slot &text : view.root()[fDepths])
        depths.insert(text.id(), depthsOf(text.text()));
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
            case fDepth: query.Depths = depths.value(value.integer()); break;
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

bool HasAnyQuery(QByteArrayView reducedDay, const TSelection &selection, QList<bool> *known)
{
    const zqDataStore::IdStoreView view(reducedDay);
    bool hasAny = !view.isWhole(); // the full document will tell
    for (const Slot &record : view.root()) {
        const int query = record.isChild() ? selection.QueryIndex(record[fEngine].integer(), record[fKeyword].integer()) : -1;
        if (query < 0 || (known && known->at(query)))
            continue;
        if (!known)
            return true;
        (*known)[query] = hasAny = true;
    }
    return hasAny;
}

} // namespace Posicore
