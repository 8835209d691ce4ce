#include "Posicore/Online.h"
#include "JXSECmn/Tools.h"
#include "Posicore/RankReports.h"
#include "Posicore/Scan.h"
#include "framework/contracts/Clients.h"
#include "framework/contracts/Report.h"
#include "jxFactory/Data.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqBase/OnlineService.h"
#include "zqVaxoCtrls/uVServ.h"
#include <QUrl>

namespace Posicore {
namespace {

QString searchesRequest(const QList<TPhrase> &keywords)
{
    QString list;
    for (const TPhrase &keyword : keywords)
        list += QString::fromLatin1(QUrl::toPercentEncoding(keyword.Text, {}, "_~")) + u',';
    return "&reqcharset=utf-8&Request=" + list + "&Exactly=1&noses=1&src=rk";
}

// By keyword. The lines: RECC=count, then P1=keyword, Q1=searches, …
QHash<QString, qint64> searchesOf(const QStringList &answer)
{
    QHash<QString, QString> values;
    for (const QString &line : answer)
        values[line.section(u'=', 0, 0)] = line.section(u'=', 1);
    bool isNumber = false;
    const qsizetype count = std::min<qsizetype>(values.value("RECC").toInt(&isNumber), answer.size());
    if (!isNumber)
        throw Exception(tr("The online service has not told the monthly searches."));
    QHash<QString, qint64> searches;
    for (int record = 1; record <= count; ++record) {
        const qint64 number = values.value(u'Q' + QString::number(record)).toLongLong(&isNumber);
        if (isNumber)
            searches[values.value(u'P' + QString::number(record))] = number;
    }
    return searches;
}

} // namespace

void FetchMonthlySearches(const TProjectStore &store, const TSelection &selection, QDate day, std::stop_token stop)
{
    QStringList answer;
    zqVaxoCtrls::TSessionport service(stop);
    service.All.OnCommandComplete = [&](const QString &, const QStringList &lines) { answer = lines; };
    service.Communicate("searchq_rescan /POST /NOSES", searchesRequest(selection.Keywords));
    if (stop.stop_requested())
        return;
    const QHash<QString, qint64> searches = searchesOf(answer);
    TProjectStore::TMetrics metrics{day, store.Metrics(TProjectStore::MonthlySearches).Values};
    for (const TPhrase &keyword : selection.Keywords) {
        if (searches.contains(keyword.Text))
            metrics.Values[keyword.Id] = searches[keyword.Text];
    }
    store.StoreMetrics(TProjectStore::MonthlySearches, metrics);
}

void AddMetricsWork(TScaner &scan)
{
    const TSelection &selection = scan.Selection();
    if (selection.Report != repMySite || !selection.Profile.MonthlySearches || !zqBase::HasOnlineService())
        return;
    scan.AddSideWork([store = scan.Store(), selection, day = scan.Day()](std::stop_token stop) { FetchMonthlySearches(store, selection, day, stop); });
}

bool IsPublishable(int report)
{
    return !ReportIdOf(report).isEmpty() && zqBase::HasOnlineService() && query<clients::IPublishableReport>(JXSECmn::NewJXReport(ReportIdOf(report)));
}

void PublicReport(const Ref<jxReport::IjxReport> &report, int hostProject, const TProjectStore &store, const TSelection &selection,
    const JXSECmn::TComparison &comparison, int view)
{
    const auto publisher = query<clients::IPublishableReport>(report);
    if (!publisher)
        throw Exception(tr("Publishing is not installed."));
    const QString profile = QString(u' ' + selection.Profile.Name + u' ').replace(" profile ", " ", Qt::CaseInsensitive).trimmed();
    report->GetData()->Params()->SetValue("project::localid", hostProject);
    report->GetData()->Params()->SetValue("report::filterdescr", tr("Profile - %1").arg(profile));
    FillReport(*report, store, selection, comparison, view);
    publisher->Publish(true);
}

} // namespace Posicore
