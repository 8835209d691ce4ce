// What other tools can import of the position checker: keywords, competitors, and the pages that engines have shown.
#include "JXSECmn/Exporter.h"
#include "JXSECmn/Fib.h"
#include "Posicore/ProjectStore.h"
#include "Posicore/UrlMap.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "jxFactory/Data.h"
#include "jxReportOnline/Keywords.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqBase/OnlineService.h"
#include "zqDataStore/uMaps.h"
#include "zqScanUtils/UrlDecode.h"
#include <set>

using namespace Qt::StringLiterals;
using namespace Posicore;
using JXSECmn::TExporter;

namespace Posiexport {
namespace {

const QString keywordsType = u"keywords"_s, competitorsType = u"competitors"_s, urlsType = u"urls"_s;

// The reports whose profiles have such data, in the order they are offered.
QList<int> reportsWith(const QString &type)
{
    if (type == keywordsType)
        return {repMySite, repCompetitors, repScore, repSnippets};
    if (type == competitorsType)
        return {repCompetitors, repCompetitorsIndexed, repScore};
    return type == urlsType ? QList<int>{repMySite, repIndexed} : QList<int>();
}

// One profile as a leaf of the export tree. It has its own copies of the store and the profile, so
// it doesn't depend on the document that CreateExporter loaded. GetData and Cancel share m_stop,
// and m_lock guards it because a cancel may come from another thread while the data is being
// gathered.
class TProfileExporter : public TExporter
{
public:
    // Report 3 and profile 7 give "Zarazi_3_7", which doesn't change when the profile is renamed.
    TProfileExporter(int project, const TProjectStore &store, int report, const TNamedProfile &profile, const QString &type)
        : TExporter(u"Zarazi_%1_%2"_s.arg(report).arg(profile.Id), profile.Name), m_project(project), m_store(store), m_report(report), m_profile(profile), m_type(type)
    {
    }

    bool HasData() override { return true; }
    Ref<IInterface> GetData() override;
    void Cancel() override
    {
        const std::lock_guard guard(m_lock);
        // A running GetData holds a token of the old source and sees the stop. The fresh source
        // put in its place serves the next call, since a stop_source can't be reset.
        std::exchange(m_stop, {}).request_stop(); // what was cancelled may be asked for again
    }

private:
    void addPhrases(jxFactory::IjxTable &table, std::stop_token stop) const;
    QMap<int, qint64> visitsOf(const QList<TPhrase> &keywords, std::stop_token stop) const;
    void addUrls(jxFactory::IjxTable &table, std::stop_token stop) const;
    QSet<QString> rankedUrls(const TSelection &selection, std::stop_token stop) const;
    QSet<QString> indexedUrls(std::stop_token stop) const;

    const int m_project;
    const TProjectStore m_store;
    const int m_report;
    const TNamedProfile m_profile;
    const QString m_type;
    std::mutex m_lock;
    std::stop_source m_stop;
};

Ref<IInterface> TProfileExporter::GetData()
{
    // The temporary guard dies at the end of this statement, so the lock covers the copying of the
    // token and Cancel isn't blocked while the data is gathered.
    const std::stop_token stop = (std::lock_guard(m_lock), m_stop.get_token());
    const auto data = core::manager<jxFactory::IjxDataFactory>(u"jxFactory"_s)->NewData();
    data->Params()->SetValue(u"data_type"_s, m_type);
    if (m_type == urlsType)
        addUrls(*data->Table(u"data"_s), stop);
    else
        addPhrases(*data->Table(u"data"_s), stop);
    // A cancelled run may have filled the table partly, so null is returned instead.
    return stop.stop_requested() ? nullptr : data;
}

// The visits as the visitor statistics tell them now, else as the last scan has stored them.
QMap<int, qint64> TProfileExporter::visitsOf(const QList<TPhrase> &keywords, std::stop_token stop) const
{
    using namespace jxReportOnline;
    QMap<int, qint64> visits;
    if (Pomvia_Active(m_project)) {
        try {
            TKeywordList list;
            for (const TPhrase &keyword : keywords)
                list[keyword.Text] = 0;
            FillVisits({.project = m_project, .raiseExceptions = true, .stop = stop}, list);
            for (const TPhrase &keyword : keywords) {
                // A keyword without a number gets no entry in the map, which addPhrases shows as a
                // dash rather than as 0.
                if (const auto number = GetVisitsByKeyword(list, keyword.Text))
                    visits[keyword.Id] = *number;
            }
            return visits;
        } catch (const Exception &) { // the keywords are what is wanted
        }
    }
    // Reached when the live statistics are inactive or have thrown. Where both stored metrics know
    // a keyword, the later insert wins: 12 from the first and 15 from the second give 15.
    visits = m_store.Metrics(TProjectStore::AnalyticsVisits).Values;
    visits.insert(m_store.Metrics(TProjectStore::StatisticsVisits).Values);
    return visits;
}

void TProfileExporter::addPhrases(jxFactory::IjxTable &table, std::stop_token stop) const
{
    const bool keywords = m_type == keywordsType;
    const TProfileDocument document = m_store.ProfileLoad();
    // Sorts the rows by text and merges phrases that differ in letter case alone. As try_emplace
    // keeps the first, of "Shoes" and "shoes" the earlier in the document becomes the row.
    // Inactive phrases are left out before that, so they can't displace an active one.
    std::map<QString, TPhrase, zqDataStore::TextOrder> phrases{zqDataStore::TextOrder(Qt::CaseInsensitive)};
    for (const TPhrase &phrase : keywords ? document.Keywords() : document.Competitors()) {
        if (phrase.Active)
            phrases.try_emplace(phrase.Text, phrase);
    }
    const QMap<int, qint64> visits = keywords ? visitsOf(document.Keywords(), stop) : QMap<int, qint64>();
    const bool hasVisits = keywords && (zqBase::HasOnlineService() || !visits.isEmpty()); // else a column of dashes would be offered
    const QList<int> &selected = keywords ? m_profile.Keywords : m_profile.Competitors;
    for (const auto &[key, phrase] : phrases) {
        const auto row = table.AddRow();
        row->SetValue(u"value"_s, phrase.Text);
        row->SetValue(u"description"_s, phrase.Name);
        row->SetValue(u"image"_s, phrase.Mark);
        // The search needs the profile's id list in ascending order; in an unsorted one, chosen
        // phrases could be missed and come out unchecked.
        row->SetValue(u"checked"_s, std::ranges::binary_search(selected, phrase.Id)); // importers take a missing one for true
        if (hasVisits)
            row->SetValue(u"visits"_s, visits.contains(phrase.Id) ? QVariant(int(visits[phrase.Id])) : QVariant(u"-"_s));
    }
}

void TProfileExporter::addUrls(jxFactory::IjxTable &table, std::stop_token stop) const
{
    // The set sorts the addresses and merges those that become equal once restored.
    std::set<QString> urls;
    for (const QString &url : m_report == repMySite ? rankedUrls(m_store.Select(m_report, m_profile.Id), stop) : indexedUrls(stop)) {
        if (NamesPage(url))
            urls.insert(zqScanUtils::WRestoreUrlA(m_store.SiteUrl(), url));
    }
    for (const QString &url : urls)
        table.AddRow()->SetValue(u"value"_s, url);
}

QSet<QString> TProfileExporter::rankedUrls(const TSelection &selection, std::stop_token stop) const
{
    QSet<QString> urls;
    m_store.ForEachDay(repMySite, {}, {}, [&](const TDayResults &day) {
        for (const TQueryResult &query : day.Queries) {
            // The walk covers the scans of the report as a whole, so queries for an engine and
            // keyword outside this profile's selection are passed over.
            if (selection.QueryIndex(query.Engine, query.Keyword) < 0)
                continue;
            for (const THit &hit : query.Hits)
                urls += hit.Url;
        }
    }, stop);
    return urls;
}

QSet<QString> TProfileExporter::indexedUrls(std::stop_token stop) const
{
    JXSECmn::TFib fib(u"SEDATA"_s, [stop] { return stop.stop_requested(); });
    const JXSECmn::TFibOpen open(fib);
    // With JOIN the database engine would read the pages of all projects, and the addresses themselves would take it long to sort.
    const QString sql = u"SELECT X.SE_ID, U.URL FROM (SELECT DISTINCT A.SE_ID, D.URLCACHE_ID FROM ZARAZIIDXMYSITE A LEFT JOIN ZARAZIIDXMYSITE_DETAIL D "
                        "ON D.ZARAZIIDXMYSITE_ID = A.ID WHERE A.PROJECT_ID = :PROJECT) X JOIN URLCACHE U ON U.ID = X.URLCACHE_ID AND U.URL <> ''"_s;
    QSet<QString> urls;
    // The inner SELECT reduces the project's rows to distinct pairs of engine and address id
    // before the texts are joined. A row without details has a null address id and drops out at
    // the outer JOIN. A page known to two engines comes twice and is merged by the set.
    for (fib.QueryBegin(sql, m_store.Id()); fib.Next();) {
        if (m_profile.Engines.contains(fib.Field(u"SE_ID"_s).toInt()))
            urls += fib.Field(u"URL"_s).toString();
    }
    return urls;
}

class TExportExtension : public core::TPluginExtension<core::IExportExtension>
{
public:
    using TPluginExtension::TPluginExtension;

    // Builds a tree of two levels: reports linked through Next, and under each its profiles,
    // linked likewise from FirstChild. Reports without profiles are left out. The result is null
    // when the project or its store isn't found, or when no profile fits the data type.
    Ref<core::IExporter> CreateExporter(const Ref<core::InamedValues> &values) override
    {
        const auto site = core::SiteManager()->ById(values->GetValue(u"project_id"_s).toInt());
        const auto store = site ? TProjectStore::Find(site->GetUrl()) : std::nullopt;
        if (!store)
            return {};
        const TProfileDocument document = store->ProfileLoad();
        const QString type = values->GetValue(u"data_type"_s).toString();
        // The pointer nextReport holds the address of the empty link that the next group goes
        // into: first the head, then the Next of the last group. This keeps the order without a
        // special case for the first; nextProfile works the same way.
        Ref<core::IExporter> first, *nextReport = &first;
        for (const int report : reportsWith(type)) {
            const auto group = std::make_shared<TExporter>(QString::number(report), report == repMySite ? tr("Site rankings") : ReportName(report));
            Ref<core::IExporter> *nextProfile = &group->FirstChild;
            for (const TNamedProfile &profile : document.Profiles(report))
                nextProfile = append(nextProfile, std::make_shared<TProfileExporter>(site->GetId(), *store, report, profile, type));
            if (group->FirstChild)
                nextReport = append(nextReport, group);
        }
        return first;
    }

private:
    static Ref<core::IExporter> *append(Ref<core::IExporter> *end, const std::shared_ptr<TExporter> &exporter)
    {
        *end = exporter;
        return &exporter->Next;
    }
};

} // namespace
} // namespace Posiexport

extern "C" Ref<core::IPluginExtension> CreateExportExtension(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Posiexport::TExportExtension>(helper);
}
