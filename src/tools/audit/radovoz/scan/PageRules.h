#pragma once
// The rules by which pages and links get their flags: the same while a scan runs and when options change afterwards.
#include "Crawlcommon/MasksAdv.h"
#include "radovoz/Configurator.h"
#include "radovoz/scan/PageFlags.h"

namespace radovoz {

class IRadovozStorage;

class TPageRules
{
public:
    // The scanner tells what belongs to the site and what ends like a web page. Throws for an invalid mask.
    TPageRules(std::shared_ptr<const TAuditOptions> options, const IScanner &scanner, const QDateTime &scanDate);

    quint64 Classify(const TPage &page) const;     // its flags, without those that follow from its links
    quint64 ClassifyLink(const TLink &link) const; // qpNoAlt, qpNoSizes

    // Judges all pages anew, with what only the whole site tells: anchors, download sizes, the problems that a page links to.
    void Recount(const IRadovozStorage &storage) const;

private:
    quint64 classifyPageProperties(const TPage &page) const;

    const std::shared_ptr<const TAuditOptions> m_options;
    const IScanner &m_scanner;
    const QDateTime m_scanDate;
    const std::vector<Crawlcommon::TMaskAdv> m_altExclusions, m_sizeExclusions;
};

} // namespace radovoz
