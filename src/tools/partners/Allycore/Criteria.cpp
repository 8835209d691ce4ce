// How the results of a check are rated.
#include "Allycore/Agreements.h"
#include "Allycore/PartnerToolsUnit.h"
#include "zqwtool/Uwordtool.h"
#include <QRegularExpression>

namespace Allycore {
namespace {

// Unknown passes through whatever the caller regards as bad, so a fact that couldn't be
// established never counts as a violation.
TRating rate(TFact kept, TRating otherwise)
{
    return kept == Unknown ? rUnknown : kept == Yes ? rSatisfied : otherwise;
}

// Turns "is broken" or "is nofollow" into a fact that rate() can take, where Yes is good. The cast
// needs No to be 0 and Yes to be 1.
TFact opposite(TFact fact)
{
    return fact == Unknown ? Unknown : TFact(fact == No);
}

// To what the partner has pasted, his site gives long dashes, the quotes of its language, icons and blanks.
QString asPasted(const QString &text)
{
    // Keeps letters, marks, digits, currency signs and + # % & @, so "C++" still differs from "C".
    // U+FE0F, which follows icons, is itself a mark and so has to be named separately. As blanks
    // go too, "Good tea" equals "Goodtea".
    static const QRegularExpression decoration(QStringLiteral(R"([^\p{L}\p{M}\p{N}\p{Sc}+#%&@]|\x{FE0F})"));
    return zqwtool::Folded(zqwtool::PrepareText(text)).remove(decoration);
}

// "Good tea (opens in a new tab)", "Good tea (advertisement)": the law may ask for such remarks.
QString withoutRemark(QString text)
{
    // Takes off only the last pair of brackets: "Tea (green) (advertisement)" becomes "Tea (green)
    // ".
    static const QRegularExpression remark(QStringLiteral(R"(\([^()]*\)\s*$)"));
    return text.remove(remark);
}

bool textFits(TTextCheck mode, const QString &found, const QString &exact, const QString &keywords)
{
    // The whole text is tried first, so that an agreed "Tea (green)" matches itself. The remark is
    // removed only from what was found, never from the agreed text.
    if (mode == tcExact)
        return asPasted(found) == asPasted(exact) || asPasted(withoutRemark(found)) == asPasted(exact);
    return mode != tcKeywords || KeywordsExistsInStr(found, keywords);
}

// These five are satisfied where the terms don't ask for them.
TRating rateType(const TAgreement &terms, const TjxPartnerLink &link)
{
    return terms.PartnerType == ltAny || terms.PartnerType == link.LinkType ? rSatisfied : rViolation;
}

TRating rateText(const TAgreement &terms, const TjxPartnerLink &link)
{
    return HasAgreedText(terms, link.LinkText) ? rSatisfied : rViolation;
}

TRating rateNofollow(const TAgreement &terms, const TjxPartnerLink &link)
{
    return terms.CheckNofollow ? rate(opposite(link.Nofollow), rViolation) : rSatisfied;
}

TRating rateTitle(const TAgreement &terms, const TjxPartnerCheckData &seen)
{
    if (!terms.CheckSecondary || terms.CheckTitle == tcOff)
        return rSatisfied;
    // NoTitle is kept apart from a title that was read and doesn't fit, which is a violation.
    if (seen.PartnerPageTitle == TjxPartnerCheckData::NoTitle)
        return rUnknown;
    return textFits(terms.CheckTitle, seen.PartnerPageTitle, terms.TitleText, terms.TitleKeywords) ? rSatisfied : rViolation;
}

TRating rateOutbound(const TAgreement &terms, const TjxPartnerCheckData &seen)
{
    if (!terms.CheckSecondary || !terms.CheckLinksCnt)
        return rSatisfied;
    // A negative count means unknown. The limit itself is still allowed: with MaxLinks 50, 50
    // links satisfy and 51 violate.
    return seen.OutboundLinks < 0 ? rUnknown : seen.OutboundLinks > terms.MaxLinks ? rViolation : rSatisfied;
}

// A link whose target can't be told is better than a broken one.
TRating rateTarget(const TjxPartnerLink &link, TRating broken = rGrossViolation)
{
    return rate(opposite(link.Broken), broken);
}

// A link can be called missing only if its page was surely there. Otherwise the page's own
// criterion tells what is wrong.
TRating rateMissingLink(TFact pageIs)
{
    return pageIs == Yes ? rGrossViolation : rUnknown;
}

bool applies(const TjxPartnerAgreement &agreement, TCriterion criterion)
{
    const TAgreement &terms = agreement.Terms;
    if (criterion == cMyPage || criterion == cMyLink)
        return terms.HasMyLink();
    if (!terms.HasPartnerLink())
        return false;
    switch (criterion) {
    case cNofollow: return terms.CheckNofollow;
    case cRobots: return terms.CheckRobots;
    // The first entry is the ordinary visitor, so there must be a second to compare with it.
    case cAgents: return terms.CheckAgents && agreement.CheckData.size() > 1;
    case cTinyText: return terms.CheckTinyText;
    case cLinkText: return terms.CheckSecondary && terms.CheckLinkText != tcOff;
    case cPageTitle: return terms.CheckSecondary && terms.CheckTitle != tcOff;
    case cOutboundLinks: return terms.CheckSecondary && terms.CheckLinksCnt;
    case cPageRank: return terms.CheckSecondary && terms.CheckPR;
    case cIndex: return terms.CheckSecondary && !agreement.IndexEngines.isEmpty();
    case cTrafficRank: return agreement.Default().TrafficRank >= 0;
    default: return true;
    }
}

} // namespace

bool HasAgreedText(const TAgreement &terms, const QString &text)
{
    return !terms.CheckSecondary || textFits(terms.CheckLinkText, text, terms.LinkText, terms.LinkKeywords);
}

// The result points into Links, so it is valid only until that list changes. Null if no link of
// this agent scores above 0.
const TjxPartnerLink *TjxPartnerAgreement::BestPartnerLink(int agentId) const
{
    const TjxPartnerLink *best = nullptr;
    for (int most = 0; const TjxPartnerLink &link : Links) {
        if (link.MyLink || link.AgentId != agentId)
            continue;
        // Each weight exceeds the sum of those below it, so the target decides first, then type,
        // text and nofollow. An unknown target with all else right gets 32 + 16 + 8 + 4 = 60,
        // still less than the 64 of a working one.
        const int score = (link.Broken == No ? 64 : link.Broken == Unknown ? 32 : 0) + 16 * (rateType(Terms, link) == rSatisfied)
            + 8 * (Terms.CheckSecondary && rateText(Terms, link) == rSatisfied) + 4 * (rateNofollow(Terms, link) == rSatisfied);
        // Of equals the first stays. A broken link that meets none of the terms scores 0 and is
        // treated as missing.
        if (score > most) {
            most = score;
            best = &link;
        }
    }
    return best;
}

// Takes the link with the lowest target rating, whichever agent saw it; of equals, the first.
const TjxPartnerLink *TjxPartnerAgreement::MyLink() const
{
    const TjxPartnerLink *best = nullptr;
    for (const TjxPartnerLink &link : Links) {
        if (link.MyLink && (!best || rateTarget(link) < rateTarget(*best)))
            best = &link;
    }
    return best;
}

TRating TjxPartnerAgreement::RateAgent(const TjxPartnerCheckData &seen) const
{
    // A page that this agent doesn't get is held against the partner only if the ordinary visitor
    // does get it; if both miss it, the result is unknown.
    if (seen.PartnerPageIs != Yes)
        return seen.PartnerPageIs == No && Default().PartnerPageIs == Yes ? rGrossViolation : rUnknown;
    const TRating page = std::max(rateTitle(Terms, seen), rateOutbound(Terms, seen));
    if (const TjxPartnerLink *link = BestPartnerLink(seen.Agent.Id))
        return std::max({page, rateTarget(*link, rViolation), rateType(Terms, *link), rateText(Terms, *link), rateNofollow(Terms, *link)});
    // Reads a criterion that Recalculate() must have set before it calls this.
    return Criteria[cPartnerLink] == rGrossViolation ? page : rViolation; // what visitors don't get isn't hidden from anybody
}

void TjxPartnerAgreement::ResetCheckResults()
{
    // The agents stay in CheckData, with all their findings back at the defaults. Criteria keep
    // their old values until Recalculate().
    Links.clear();
    for (TjxPartnerCheckData &seen : CheckData)
        seen = {seen.Agent};
}

void TjxPartnerAgreement::Recalculate()
{
    const TjxPartnerCheckData &seen = Default();
    Criteria.fill(rUnknown); // so stay tiny text and page rank, which nothing measures
    Criteria[cPartnerPage] = rate(seen.PartnerPageIs, rGrossViolation);
    Criteria[cPageTitle] = rateTitle(Terms, seen);
    Criteria[cRobots] = rate(opposite(seen.CloakRobots), rViolation);
    Criteria[cOutboundLinks] = rateOutbound(Terms, seen);
    Criteria[cTrafficRank] = rSatisfied;

    const TjxPartnerLink *const mine = MyLink(), *const link = BestPartnerLink(0);
    Criteria[cMyPage] = rate(seen.MyPageIs, rGrossViolation);
    Criteria[cMyLink] = mine ? rateTarget(*mine) : rateMissingLink(seen.MyPageIs);
    // Shared by the four link criteria: without a link, its type, text and nofollow can't be rated
    // separately.
    const TRating missing = rateMissingLink(seen.PartnerPageIs);
    Criteria[cPartnerLink] = link ? rateTarget(*link) : missing;
    Criteria[cLinkType] = link ? rateType(Terms, *link) : missing;
    Criteria[cLinkText] = link ? rateText(Terms, *link) : missing;
    Criteria[cNofollow] = link ? rateNofollow(Terms, *link) : missing;

    // Both start satisfied and take the highest rating that any engine or agent adds, so one bad
    // result is enough.
    Criteria[cIndex] = Criteria[cAgents] = rSatisfied;
    for (const TjxPartnerAgreementIndexSe &engine : std::as_const(IndexEngines))
        Criteria[cIndex] = std::max(Criteria[cIndex], engine.PagesCount < 0 ? rUnknown : engine.PagesCount == 0 ? rViolation : rSatisfied);
    // CheckData must not be empty here, since sliced(1) skips the first entry. This has to come
    // after cPartnerLink is set, which RateAgent() reads.
    for (const TjxPartnerCheckData &other : CheckData.sliced(1))
        Criteria[cAgents] = std::max(Criteria[cAgents], RateAgent(other));

    // Comes last to override what was rated above: if nofollow isn't checked, a missing link
    // doesn't leave a gross violation there.
    for (int criterion = 0; criterion < CriterionCount; ++criterion) {
        if (!applies(*this, TCriterion(criterion)))
            Criteria[criterion] = rNotApplicable;
    }
}

} // namespace Allycore
