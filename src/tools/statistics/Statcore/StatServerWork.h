#pragma once
// The three requests to the statistics service. They wait for it, ask the user for the site's passwords where it wants them, and
// tell their failures in the message log.
//
//     m_job.Start<TReportResult>([=](std::stop_token stop) { return RequestReport(account, asked, stop); },
//                                [this](const TReportResult &result) { show(result); });
#include "Statcore/Campaigns.h"
#include "Statcore/StatTypes.h"
#include <atomic>
#include <stop_token>

namespace Statcore {

struct TStatAccount
{
    TSiteSettings Site;
    // The service remembers passwords, so the stored ones go unasked only with a window's first request for the site.
    std::shared_ptr<std::atomic<bool>> SendPasswords = std::make_shared<std::atomic<bool>>(true);
};

struct TReportResult
{
    enum Reason { // from 0 on the service's own
        Stored = -4, // in the cache
        AbortedByServer,
        AbortedByUser,
        RequestError,
        NoInformation,
        NoDataForPeriod,
        NoTransaction,
        InvalidSite = 4
    };
    int Outcome = RequestError;
    QString Message{}; // of AbortedByServer
};
TReportResult RequestReport(const TStatAccount &account, const TStatReport &asked, std::stop_token stop = {});

// What is known already, or the service's newer data. None: failed or stopped.
std::optional<TCampaigns> RequestCampaigns(const TStatAccount &account, const TCampaigns &known, std::stop_token stop = {});

struct TCampaignsSaved
{
    int BaseId = 0; // the new one; 0: not saved
    bool ChangedByOther = false;
};
TCampaignsSaved SendCampaigns(const TStatAccount &account, const TCampaigns &loaded, const TCampaigns &edited, std::stop_token stop = {});

// One request at a time, on the job queue. A request owns all that it works with, so nobody has to wait for a stopped one.
class TRequestJob
{
public:
    TRequestJob() = default;
    TRequestJob(const TRequestJob &) = delete;
    ~TRequestJob() { Stop(); }

    // `done` is called on the main thread, unless the request is stopped first.
    template<class Result>
    void Start(std::function<Result(std::stop_token)> request, std::function<void(const Result &)> done)
    {
        const auto result = std::make_shared<Result>();
        start([=](std::stop_token stop) { *result = request(stop); }, [=] { done(*result); });
    }
    bool IsRunning() const { return m_stop.stop_possible(); }
    void Stop();

private:
    void start(std::function<void(std::stop_token)> request, std::function<void()> done);

    std::stop_source m_stop{std::nostopstate};
};

} // namespace Statcore
