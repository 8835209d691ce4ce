#pragma once
// Reads the home pages of candidates for their titles, descriptions and keywords, and asks for their traffic ranks where a service
// tells them. Some sites are always out of reach: they are shown as errors, but the job is done all the same.
#include "Allycore/Worker.h"
#include "Allyfetch/Lookups.h"
#include "jxHtmlAnalyzer/HtmlAnalyzer.h"

namespace Allycore {

class TScanDetailsJob : public TPartnerWorker
{
    Q_OBJECT

public:
    TScanDetailsJob(const QStringList &domains, bool withRanks) : m_domains(domains), m_withRanks(withRanks), m_ranks(true) {}
    // For the scheduled task: all that the profile has found, with nobody to be asked for a log-in.
    TScanDetailsJob(int projectId, const QString &profileName) : m_project(projectId), m_profileName(profileName), m_ranks(false) {}

    void ShowError() override;

Q_SIGNALS:
    void OnMetaInfo(const QString &domain, const jxHtmlAnalyzer::TPageHead &head);
    void OnRankInfo(const QString &domain, int trafficRank);

private:
    void Execute() override;
    void startRanks();
    void readPages();
    void tell(zqScanUtils::TTimeProgress &part, const zqScanUtils::TTimeProgress &now);

    const int m_project = 0;
    const QString m_profileName;
    QStringList m_domains;
    bool m_withRanks = false;
    std::mutex m_progressGuard;
    zqScanUtils::TTimeProgress m_pageProgress, m_rankProgress;
    zqScanUtils::ScanErrorHunter m_pageErrors;
    Allyfetch::TGetRank m_ranks;
};

} // namespace Allycore
