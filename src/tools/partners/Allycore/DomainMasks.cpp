/*
 * Splits the user's text at white space and commas, turns each piece into masks on construction,
 * and then tests domains against them. The first bad piece ends the construction.
 */
#include "Allycore/DomainMasks.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QRegularExpression>

namespace Allycore {

TDomainMasks::TDomainMasks(const QString &lines)
{
    static const QRegularExpression between(R"([\s,]+)");
    for (const QString &mask : lines.split(between, Qt::SkipEmptyParts)) {
        try {
            if (mask.contains('/'))
                throw Abort();
            std::ranges::move(Crawlcommon::ReadSiteMasks({mask}), std::back_inserter(m_masks));
        } catch (const Exception &) {
            throw Exception(tr("\"%1\" is neither a domain nor a mask of domains.").arg(mask));
        }
    }
}

bool TDomainMasks::MatchesAnyMask(const QString &domain) const
{
    if (m_masks.empty())
        return false;
    // A domain with a port is tried whole, then without it: "example.com:8080" also fits a mask
    // for "example.com".
    const qsizetype port = domain.indexOf(':');
    return Crawlcommon::MatchesAny(domain, m_masks) || (port > 0 && Crawlcommon::MatchesAny(domain.first(port), m_masks));
}

} // namespace Allycore
