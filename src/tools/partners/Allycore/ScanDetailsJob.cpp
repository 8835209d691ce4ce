/*
 * Reads the home pages of many domains and, if wanted, asks for their traffic ranks at the same
 * time. The rank lookup is started first and runs on its own while readPages() blocks; Execute()
 * then waits for it. Both store each result before they post its signal, and both report to
 * tell(), which makes one progress of the two.
 */
#include "Allycore/ScanDetailsJob.h"
#include "Allycore/HomePages.h"
#include "Allycore/KernelEvaluation.h"
#include "Allycore/KernelProfiles.h"
#include "Allycore/PartnerToolsUnit.h"
#include "JXSEDialogs/ShowErrors.h"

using namespace zqScanUtils;

namespace Allycore {

void TScanDetailsJob::Execute()
{
    // With a project, the domains come from its profile. If that is gone, the list stays empty and
    // no ranks are asked for.
    if (const auto profile = m_project ? LoadProfile(m_project, m_profileName) : std::nullopt) {
        m_domains = GetFindedDomainsForProfile(m_project, m_profileName);
        m_withRanks = profile->GetTR;
    }
    const std::stop_callback stopRanks(StopToken(), [this] { m_ranks.Stop(); });
    if (m_withRanks)
        startRanks();
    // The error is caught here so that Wait() is still reached: the rank handlers use this object.
    try {
        readPages();
    } catch (const Exception &error) {
        Message(error.text());
        m_ranks.Stop();
    }
    if (m_withRanks)
        m_ranks.Wait();
}

void TScanDetailsJob::startRanks()
{
    // The index comes back as place, so m_domains must not change from here on.
    for (int i = 0; i < m_domains.size(); ++i)
        m_ranks.AddURL(i, m_domains.at(i));
    m_ranks.OnCount = [this](int place, int, qint64 rank, const QString &) {
        SetTrafficRank(m_domains.at(place), int(rank), true);
        Post([=, this] { Q_EMIT OnRankInfo(m_domains.at(place), int(rank)); });
    };
    m_ranks.OnError = [this](int, const QString &) { MarkFlaws(); };
    m_ranks.OnTimeProgress = [this](const TTimeProgress &now) {
        if (Proceed())
            tell(m_rankProgress, now);
    };
    m_ranks.Start();
}

void TScanDetailsJob::readPages()
{
    ScanTimeHunter time(m_domains.size());
    FetchHomePages(m_domains, StopToken(), [&](const TFetchedPage &page) -> std::function<void()> {
        const bool isRead = page.Error.isEmpty();
        if (!isRead) {
            m_pageErrors.Add(page);
            MarkFlaws();
        }
        // Failed pages return a function too, as they count for the progress. It borrows time, so
        // it has to run before readPages() returns.
        return [&, isRead, domain = m_domains.at(page.Index), head = jxHtmlAnalyzer::AnalyzeHead(page.Html)] {
            if (isRead) {
                SetSiteMetaInfo(domain, head.Title, head.Keywords, head.Description);
                Post([this, domain, head] { Q_EMIT OnMetaInfo(domain, head); });
            }
            if (Proceed())
                tell(m_pageProgress, time.PageDone());
        };
    });
}

void TScanDetailsJob::tell(TTimeProgress &part, const TTimeProgress &now)
{
    const std::lock_guard lock(m_progressGuard);
    part = now;
    const TTimeProgress &slower = m_rankProgress.TimeLeft > m_pageProgress.TimeLeft ? m_rankProgress : m_pageProgress;
    // Pages at 40 and ranks at 80 show 60, with the text and time of whichever has longer to go.
    Progress(m_ranks.Count() ? (m_pageProgress.Percent + m_rankProgress.Percent) / 2 : m_pageProgress.Percent, slower.Text, slower.TimeLeft);
}

void TScanDetailsJob::ShowError()
{
    TPartnerWorker::ShowError();
    if (m_pageErrors.Count() > 0)
        JXSEDialogs::ShowErrorsDetail3(m_pageErrors.Errors(), ToolCaption);
    m_ranks.ShowError();
}

} // namespace Allycore

#include "moc_ScanDetailsJob.cpp"
