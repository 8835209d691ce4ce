/*
 * Takes the address rule that the knowledge base keeps under two fixed numbers and fills it with
 * the given address as phrase; unknown names are looked up as variables there.
 */
#include "JXSEPars/PageRank.h"
#include "JXSEJobCmn/KBWork.h"
#include "JXSEPars/Rules.h"

namespace JXSEPars {

QString getPageRankUrl(const QString &address)
{
    constexpr int pageRank = -10240, valuesOfAddress = -1660;
    JXSEJobCmn::TJXSEKBWork knowledge;
    const std::optional<QString> rules = knowledge.GetRules(pageRank, valuesOfAddress, 0);
    const auto variable = [&](const QString &name) { return knowledge.GetVarValue(name); };
    return rules ? TSERules(*rules).request({.phrase = address, .variable = variable}).url : QString();
}

} // namespace JXSEPars
