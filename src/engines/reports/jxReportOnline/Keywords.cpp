/*
 * Reads search phrases and their visits by running online reports and turning the result tables
 * into lists. fetch() runs one report for the last 30 days; ReadKeywordReport() uses it to collect
 * a whole list, page by page where the source has pages, while fill() looks up the numbers for
 * keywords already in a list, in requests of limited size. Failures come as exceptions, and
 * build() and fill() swallow them unless the query wants them raised.
 */
#include "jxReportOnline/Keywords.h"
#include "core/Coreinst.h"
#include "framework/contracts/Report.h"
#include "jxReportOnline/Online.h"
#include "platform/objects/Text.h"
#include "zqBase/OnlineService.h"
#include <QSet>

namespace jxReportOnline {
namespace {

constexpr int PageSize = 500;
constexpr qsizetype RequestSize = 2'095'628; // the most that the service takes as a list of keywords

using Rows = QList<std::pair<QString, int>>;

// Adds the common parameters to those of the caller, runs the report and reads phrase and visits
// from the first two columns. A result without the table gives no rows.
Rows fetch(const QString &report, const QString &table, const TKeywordQuery &query, QVariantMap values)
{
    const auto factory = core::manager<jxFactory::IjxDataFactory>("jxFactory");
    // The end date is the day after the last one reported: on 31 March the report covers 1 to 30
    // March.
    const QDate today = QDate::currentDate();
    values.insert({{"report::id", report}, {"project::localid", query.project}, {"date::from", today.addDays(-30)}, {"date::to", today},
                   {"sessionxml://unattended", query.unattended}});
    const auto data = factory->NewData();
    for (const auto &[name, value] : values.asKeyValueRange())
        data->Params()->SetValue(name, value);
    core::manager<jxReport::IreportManager>("jxReport")->DataSource<IreportDataSourceOnline>()->FillUntil(data, query.stop);

    const auto found = factory->NewData(platform::query<jxFactory::IXmlObject>(data)->GetNode())->FindTable(table);
    Rows rows;
    for (auto row = found ? found->FirstRow() : nullptr; row; row = row->NextRow())
        rows.append({row->GetValue("col_1").toString(), row->GetValue("col_2").toInt()});
    return rows;
}

// Engines hide most phrases: "(not provided)" has more visits than any, and is none.
bool isPhrase(const QString &keyword)
{
    // "(not set)" is dropped in the same way as "(not provided)".
    return !keyword.isEmpty() && !(keyword.startsWith("(not ") && keyword.endsWith(u')'));
}

// As many keywords as fit into one request, from `next` on, which it moves.
QString JoinKeywords(const TKeywordList &list, TKeywordList::const_iterator &next)
{
    QStringList part;
    for (qsizetype size = 0; next != list.end(); ++next) {
        // Semicolons separate the keywords, so one inside a keyword needs a backslash.
        const QString keyword = QString(next->first).replace(";", "\\;");
        // Counts bytes, not characters. For a;b, escaped to 4 bytes, that is 4 + 1 for the
        // backslash + 5 = 10.
        size += keyword.toUtf8().size() + keyword.count(u'"') + keyword.count(u'\'') + keyword.count(u'\\') + 5; // as the service quotes it
        // A keyword that is too long by itself still goes out alone; otherwise `next` would not
        // move and fill() would loop forever. The keyword that didn't fit starts the next request.
        if (size > RequestSize && !part.isEmpty())
            break;
        part += keyword;
    }
    return part.join(u';');
}

std::optional<TKeywordList> build(KeywordSource source, const TKeywordQuery &query)
{
    try {
        const Rows rows = ReadKeywordReport(source, query).Rows;
        // The list ignores case and keeps the first of equal keys. As rows come with the most
        // visits first, "Tea" with 9 wins over "tea" with 4.
        return TKeywordList(rows.begin(), rows.end());
    } catch (const Exception &) {
        if (query.raiseExceptions)
            throw;
        return {};
    }
}

// Only changes the numbers of existing entries, so `next` stays valid during the loop. After a
// failure the numbers from earlier requests remain.
void fill(const QString &report, const TKeywordQuery &query, TKeywordList &list)
{
    try {
        for (auto next = list.cbegin(); next != list.cend();) {
            for (const auto &[keyword, visits] : fetch(report, "R_" + report + "_main", query, {{"keywords", JoinKeywords(list, next)}})) {
                if (const auto entry = list.find(keyword); entry != list.end())
                    entry->second = visits;
            }
        }
    } catch (const Exception &) {
        if (query.raiseExceptions)
            throw;
    }
}

} // namespace

bool Pomvia_Active(int project)
{
    const auto site = zqBase::HasOnlineService() ? core::SiteManager()->ById(project) : nullptr;
    return site && site->Value("STAT_ACTIVATED").toInt();
}

bool GoogleAnal_Active()
{
    const auto manager = zqBase::HasOnlineService() ? core::manager<IGAnalyticsManager>("jxReportOnline") : nullptr;
    const auto tokens = manager ? manager->GetTokenList() : nullptr;
    return tokens && !tokens->IsEmpty();
}

// Goes on until the limit, a phrase with too few visits, or a page that brings nothing new.
// Analytics gets its limit in the request and takes one round.
TKeywordReport ReadKeywordReport(KeywordSource source, const TKeywordQuery &query)
{
    const bool paged = source == KeywordSource::Pomvia;
    const auto rowsOf = [&](int page) {
        try {
            return paged ? fetch("V032-1", "R_V032_main", query, {{"batch", page}})
                         : fetch("GA032-1", "R_GA032_main", query, {{"batch", page}, {"max_keywords", query.maxKeywords}});
        } catch (const core::ENoData &) {
            // No data on the first page means that there is no list at all, which the caller must
            // learn.
            if (page == 0)
                throw;
            return Rows(); // the list ends with a full page
        }
    };
    TKeywordReport report;
    QSet<QString> seen;
    // With a maximum of 700, pages 0 and 1 are read, as 500 < 700 but 1000 is not, so up to 1000
    // phrases can come back. The 64-bit product can't overflow.
    for (int page = 0; page == 0 || (paged && (query.maxKeywords <= 0 || qint64(page) * PageSize < query.maxKeywords)); ++page) {
        const qsizetype before = report.Rows.size();
        for (const auto &[keyword, visits] : rowsOf(page)) {
            // Relies on the order by visits: all later rows have no more than this one, so further
            // pages aren't requested.
            if (visits <= query.minVisits)
                return {report.Rows, true};
            if (isPhrase(keyword) && !seen.contains(keyword))
                report.Rows.append({keyword, visits});
            seen += keyword;
        }
        // Also ends the loop if the service repeats a page instead of reporting no data, since
        // `seen` then filters out every row.
        if (report.Rows.size() == before)
            break;
    }
    return report;
}

std::optional<TKeywordList> BuildPomviaKeywordList(const TKeywordQuery &query)
{
    return build(KeywordSource::Pomvia, query);
}

std::optional<TKeywordList> BuildAnalyticsKeywordList(const TKeywordQuery &query)
{
    return build(KeywordSource::Analytics, query);
}

void FillVisits(const TKeywordQuery &query, TKeywordList &list)
{
    fill("V032b", query, list);
}

void FillAnalyticsVisits(const TKeywordQuery &query, TKeywordList &list)
{
    fill("GA032b", query, list);
}

std::optional<int> GetVisitsByKeyword(const TKeywordList &list, const QString &keyword)
{
    // The lookup ignores case, as the list's order does.
    const auto entry = list.find(keyword);
    return entry != list.end() && entry->second ? std::optional(entry->second) : std::nullopt;
}

} // namespace jxReportOnline
