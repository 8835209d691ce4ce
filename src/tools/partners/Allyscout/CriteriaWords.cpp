/*
 * Stored ratings and measured values of an agreement are put into translated table cells and
 * sentences. Finding is the hub: it deals with terms that don't apply and pages never scanned,
 * then picks a sentence by criterion, leaving links, user agents and search engines to the
 * helpers. WorstFinding chooses one criterion and passes it to Finding. No state is kept besides
 * two constant tables, whose order must match the enums they are indexed by.
 */
#include "Allyscout/CriteriaWords.h"
#include "Allycore/PartnerToolsUnit.h"
#include "platform/objects/Text.h"
#include "zqStSkins/Pictures.h"
#include "zqUTF/EncodingUtils.h"

using namespace Allycore;
using zqStSkinTree::TCell;

namespace Allyscout {
namespace {

QString aboutText(TTextCheck mode, const QString &found, const QString &exact, const QString &keywords, TRating rating)
{
    // A satisfied term needs no comparison, so only the text found is quoted. Otherwise the
    // sentence adds what was agreed: the exact text under tcExact, the keywords under any other
    // mode.
    if (rating == rSatisfied)
        return tr("says \"%1\".").arg(found);
    return mode == tcExact ? tr("says \"%1\" instead of \"%2\".").arg(found, exact) : tr("says \"%1\", without all of \"%2\".").arg(found, keywords);
}

QString aboutTarget(const TjxPartnerLink &link)
{
    const QString target = zqUTF::ReadableUrl(link.Url);
    // The link itself was found in all three cases; Broken tells only about its target. Whatever
    // is neither No nor Yes counts as a target that could not be read.
    return link.Broken == No ? tr("leads to %1.").arg(target)
        : link.Broken == Yes ? tr("leads to %1, which does not exist.").arg(target)
                             : tr("is there, but its target %1 could not be read.").arg(target);
}

QString aboutPartnerLink(const TjxPartnerAgreement &agreement, TCriterion criterion)
{
    const TAgreement &terms = agreement.Terms;
    const TRating rating = agreement.Criteria[criterion];
    const TjxPartnerLink *link = agreement.BestPartnerLink(0);
    // Without a link none of its properties can be told, whichever criterion was asked for. The
    // rating then separates a page that was not read from one that was read and has no working
    // link.
    if (!link)
        return rating == rUnknown        ? tr("Can't be told without the partner's page.")
            : terms.PartnerTo.isEmpty() ? tr("The partner's page has no working link to you.")
                                        : tr("The partner's page has no working link to %1.").arg(zqUTF::ReadableUrl(terms.PartnerTo));
    const QString type = LinkTypeToText(link->LinkType).toLower();
    switch (criterion) {
    case cLinkType:
        return rating == rSatisfied ? tr("The link is of the type %1.").arg(type)
                                    : tr("The link is of the type %1 instead of %2.").arg(type, LinkTypeToText(terms.PartnerType).toLower());
    case cLinkText: return tr("The link %1").arg(aboutText(terms.CheckLinkText, link->LinkText, terms.LinkText, terms.LinkKeywords, rating));
    case cNofollow:
        return link->Nofollow == No ? tr("Search engines may follow the link.")
                                    : tr("The link or its whole page is marked nofollow, sponsored or ugc.");
    // Finding sends four criteria here, so cPartnerLink is the one that arrives at this branch.
    default: return tr("The partner's link %1").arg(aboutTarget(*link));
    }
}

QString aboutAgents(const TjxPartnerAgreement &agreement)
{
    const TRating rating = agreement.Criteria[cAgents];
    QStringList names;
    // The first entry is left out, and sliced(1) needs the list to have at least that one. Only
    // agents whose own rating equals the overall one are named: with a violation overall, and
    // agents rated satisfied, violation and violation, the sentence lists the last two.
    for (const TjxPartnerCheckData &seen : agreement.CheckData.sliced(1)) {
        if (agreement.RateAgent(seen) == rating)
            names += seen.Agent.PrettyName;
    }
    const QString sentence = rating == rSatisfied ? tr("Nothing is hidden from %1.")
        : rating == rUnknown                      ? tr("Can't be told for %1.")
        : rating == rViolation                    ? tr("The link is missing, or a term is not kept, for %1.")
                                                  : tr("The page is there for visitors, but not for %1.");
    return sentence.arg(names.join(", "));
}

QString aboutIndex(const TjxPartnerAgreement &agreement)
{
    const TRating rating = agreement.Criteria[cIndex];
    QStringList names;
    for (const TjxPartnerAgreementIndexSe &engine : agreement.IndexEngines) {
        // A satisfied rating names every engine. Otherwise only the engines behind the rating are
        // named: for rUnknown those whose count is Unknown, for a violation those with 0 pages.
        // With counts of 12 and 0 and a violation, the second engine alone is listed.
        if (rating == rSatisfied || engine.PagesCount == (rating == rUnknown ? Unknown : 0))
            names += engine.EngineName;
    }
    const QString sentence = rating == rSatisfied ? tr("The page is indexed by %1.")
        : rating == rUnknown                      ? tr("No answer from %1.")
                                                  : tr("The page is not indexed by %1.");
    return sentence.arg(names.join(", "));
}

} // namespace

TCell RatingCell(TRating rating)
{
    // Indexed by the number of the rating, so the rows must stay in the order of TRating, and a
    // new rating needs a row of its own.
    static const struct { const char *text, *picture, *style; } looks[] = {
        {"OK", "main/success", ""},
        {"Not checked", "plugin/scheduler/TASK_DONE_UNKNOWN", "gray_text"},
        {"Unknown", "main/large/question", ""},
        {"Violation", "notify/small/icon-warning", ""},
        {"Gross violation", "notify/small/icon-error", "red"},
    };
    const auto &look = looks[rating];
    // The cell's value is the rating's number as text, independent of the translated caption.
    return {.text = tr(look.text), .value = QString::number(rating), .pictures = {zqStSkins::icon(look.picture)}, .style = look.style, .translate = true};
}

TCell ResultCell(TRating worst)
{
    return RatingCell(worst == rNotApplicable ? rSatisfied : worst);
}

QString CriterionName(TCriterion criterion)
{
    // Indexed by TCriterion, so the order must follow the enum. A name too many won't compile, but
    // one too few leaves a null pointer at the end.
    static const char *const names[CriterionCount] = {"Partner's page", "Partner's link", "Link type", "Link text", "My page", "My link",
        "Nofollow", "Robots.txt", "User agents", "Tiny text", "Page title", "Outbound links", "Page rank", "Indexing", "Traffic rank"};
    return tr(names[criterion]);
}

QString Finding(const TjxPartnerAgreement &agreement, TCriterion criterion)
{
    const TAgreement &terms = agreement.Terms;
    const TjxPartnerCheckData &seen = agreement.Default();
    const TRating rating = agreement.Criteria[criterion];
    // Both checks must come before the switch. A term that was never agreed says so even before
    // the first scan, and the sentences further down may take it that a scan has taken place.
    if (rating == rNotApplicable)
        return tr("Not a term of this agreement.");
    if (!seen.ScanDate.isValid())
        return tr("Not reviewed yet.");
    // A gross violation has no wording of its own here: what is neither satisfied nor unknown gets
    // the third text.
    const auto byRating = [rating](const QString &satisfied, const QString &unknown, const QString &violated) {
        return rating == rSatisfied ? satisfied : rating == rUnknown ? unknown : violated;
    };
    const QString noPage = tr("Can't be told without the partner's page.");
    switch (criterion) {
    case cPartnerPage:
        return byRating(tr("The partner's page is there."), tr("The partner's page was not read."), tr("The partner's page is gone."));
    case cPartnerLink:
    case cLinkType:
    case cLinkText:
    case cNofollow: return aboutPartnerLink(agreement, criterion);
    case cMyPage: return byRating(tr("Your page is there."), tr("Your page was not read."), tr("Your page is gone."));
    case cMyLink:
        // A link that was found is described by its target whatever the rating. The rating matters
        // only without one, to tell an unread page from a page that lacks the link.
        if (const TjxPartnerLink *link = agreement.MyLink())
            return tr("Your link %1").arg(aboutTarget(*link));
        return rating == rUnknown ? tr("Can't be told without your page.") : tr("Your page has no link to the partner.");
    case cRobots:
        return byRating(tr("Spiders may read the page."), tr("The site's robots.txt was not read."), tr("robots.txt shuts spiders out of the page."));
    case cAgents: return aboutAgents(agreement);
    case cPageTitle:
        return rating == rUnknown ? noPage
                                  : tr("The title %1").arg(aboutText(terms.CheckTitle, seen.PartnerPageTitle, terms.TitleText, terms.TitleKeywords, rating));
    case cOutboundLinks:
        return rating == rUnknown ? noPage
                                  : tr("Outbound links on the page: %1, agreed at most %2.").arg(FormatCount(seen.OutboundLinks), FormatCount(terms.MaxLinks));
    case cIndex: return aboutIndex(agreement);
    case cTrafficRank: return tr("The site's traffic rank is %1.").arg(FormatCount(seen.TrafficRank));
    // Reached by the criteria that have a name above but no case here: tiny text and page rank.
    default: return tr("This can't be measured.");
    }
}

QString WorstFinding(const TjxPartnerAgreement &agreement)
{
    // Relies on the order of TRating, where the harmless ratings stand below rUnknown.
    if (agreement.Worst() < rUnknown)
        return tr("All terms are kept.");
    // Changed in a copy, so the agreement keeps its real rating for the user agents. If the copy's
    // maximum still equals Worst(), the first criterion with that rating is reported; if it falls
    // short, the user agents alone are to blame. With agents and link type both violated, the link
    // type is told; with agents grossly violated and the link type merely violated, the agents
    // are.
    auto criteria = agreement.Criteria;
    criteria[cAgents] = rSatisfied; // what visitors meet as well, the user agents only repeat
    const auto worst = std::ranges::max_element(criteria);
    return Finding(agreement, *worst == agreement.Worst() ? TCriterion(worst - criteria.begin()) : cAgents);
}

} // namespace Allyscout
