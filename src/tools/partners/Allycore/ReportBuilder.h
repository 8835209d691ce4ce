#pragma once
// The list of candidates: the best of the sites with a status that a profile has found and a filter lets pass. Sites that were added
// by hand, and all in the trash, follow unless the filter asks for one kind of search: they could be reached nowhere else.
#include "Allycore/KernelProfiles.h"
#include "Allycore/PartnerDBKernelUnit.h"
#include "Allycore/Worker.h"

namespace Allycore {

struct TCandidate : TSiteRow
{
    std::optional<int> Score{};       // the sum over keywords and engines; none: not listed for keywords
    std::optional<int> Competitors{}; // how many it names; none: not listed for them
    QString Title{}, Description{}, Keywords{};
    std::optional<int> PageRank{}, TrafficRank{};
};

struct TCandidates
{
    std::vector<TCandidate> Rows{};
    int Found = 0; // before the profile's limit
};

class TReportBuilder : public TPartnerWorker
{
public:
    TReportBuilder(int status, int projectId, const QString &filterName, const QString &profileName)
        : m_status(status), m_project(projectId), m_filterName(filterName), m_profileName(profileName) {}

    TCandidates Result; // after OnFinish

private:
    struct TSite;
    void Execute() override;
    std::map<int, TSite> readSites(const TSearchProfile &profile, const TViewFilter &filter) const;
    void readRows(const std::map<int, TSite> &listed);

    const int m_status, m_project;
    const QString m_filterName, m_profileName;
};

} // namespace Allycore
