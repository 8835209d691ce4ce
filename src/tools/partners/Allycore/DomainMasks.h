#pragma once
// Masks of sites, as users write them: "forum.example.com", "*.ru", one a line.
#include "Crawlcommon/MasksAdv.h"

namespace Allycore {

class TDomainMasks
{
public:
    explicit TDomainMasks(const QString &lines); // throws for a line that is no mask of domains
    bool IsEmpty() const { return m_masks.empty(); }
    bool MatchesAnyMask(const QString &domain) const;

private:
    std::vector<Crawlcommon::TMaskAdv> m_masks;
};

} // namespace Allycore
