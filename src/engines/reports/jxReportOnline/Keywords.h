#pragma once
// The search phrases that brought visitors to a project's site in the last 30 days, as the visitor statistics or the web analytics
// tell them. Any thread; the calls wait for the service.
//
//     TKeywordList visits{{"green tea", 0}, {"oolong", 0}};
//     FillVisits({.project = project, .raiseExceptions = true, .stop = stop}, visits);
//     if (const auto number = GetVisitsByKeyword(visits, "oolong")) …
#include <QList>
#include <QString>
#include <map>
#include <optional>
#include <stop_token>

namespace jxReportOnline {

// Whether a source is set up; without a service none is. They ask nobody.
bool Pomvia_Active(int project);
bool GoogleAnal_Active(); // the account is the same for all projects

struct TKeywordQuery
{
    int project = 0;
    int maxKeywords = 0;          // of a whole list; 0: all. The visitor statistics round it up to their pages of 500
    int minVisits = 0;            // a whole list has the phrases with more than these
    bool raiseExceptions = false; // those of Online.h; else a failure gives no list, or leaves the numbers that are still missing
    bool unattended = false;      // a scheduled task
    std::stop_token stop{};
};

enum class KeywordSource { Pomvia, Analytics };
struct TKeywordReport
{
    QList<std::pair<QString, int>> Rows; // with their visits, the most first
    bool Limited = false;                // by minVisits
};
// Always throws: core::ENoData when the service has nothing. Never gives a list that a failure has cut.
TKeywordReport ReadKeywordReport(KeywordSource source, const TKeywordQuery &query);

struct AnyCase
{
    bool operator()(const QString &a, const QString &b) const { return a.compare(b, Qt::CaseInsensitive) < 0; }
};
using TKeywordList = std::map<QString, int, AnyCase>;

std::optional<TKeywordList> BuildPomviaKeywordList(const TKeywordQuery &query);
std::optional<TKeywordList> BuildAnalyticsKeywordList(const TKeywordQuery &query);
// Keywords that the service doesn't name keep their numbers.
void FillVisits(const TKeywordQuery &query, TKeywordList &list);
void FillAnalyticsVisits(const TKeywordQuery &query, TKeywordList &list);
std::optional<int> GetVisitsByKeyword(const TKeywordList &list, const QString &keyword); // of either source; none also for 0

} // namespace jxReportOnline
