#pragma once
// Loads a set of addresses, each once for each user agent, and reports them under their owner's numbers.
#include "Allyfetch/PartnerProcess.h"

namespace Allyfetch {

using zqScanUtils::TFetchedPage;
using zqScanUtils::TPageRequest;

class TSimplyScanner : public jxIPartnerProcess
{
public:
    ~TSimplyScanner() override { Abandon(); }

    void AddURL(int id, const QString &url) { AddItem(id, {url}); }
    void AddItem(int id, TPageRequest request); // the address loses its fragment, and gets "http://" where it has no scheme

    // One of the two for each number, unless the run is stopped. `Url` is the address asked for, also after a redirection.
    std::function<void(int id, const TFetchedPage &)> OnPage, OnError;
    // Which failures HasErrors() and the window tell of, asked after OnError; without it, all.
    std::function<bool(const TFetchedPage &, const TPageRequest &)> AcceptError;
    zqScanUtils::TFetchSettings Settings = zqScanUtils::UserFetchSettings();

    int Count() const override { return int(m_requests.size()); }
    bool HasErrors() const override { return m_errors.Count() > 0; }
    void ShowError() const override;

private:
    void Execute(const std::stop_token &stop) override;
    void report(const TFetchedPage &page);

    QList<TPageRequest> m_requests;
    QList<QList<int>> m_ids; // of each request
    std::map<std::tuple<QString, QString, int>, qsizetype> m_places;
    zqScanUtils::ScanErrorHunter m_errors;
};

// The same page as several user agents see it. They share one queue, so that a host is asked for one page at a time.
using TGetAgentCloacking = TSimplyScanner;

} // namespace Allyfetch
