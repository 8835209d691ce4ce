#pragma once
// Agreements with what their last check has found, and how that is rated. Plain values: window and check each have their copy.
#include "Allycore/KernelPartners.h"

namespace jxFactory {
class IjxData;
}

namespace Allycore {

enum TFact { Unknown = -1, No, Yes };

struct TjxPartnerLink
{
    int AgentId = 0;
    QString Url{}, LinkText{};
    TLinkType LinkType = ltAny;
    TFact Nofollow = Unknown;
    bool MyLink = false; // on my page; else on the partner's
    TFact Broken = Unknown;
};

struct TjxPartnerCheckData // what one user agent has seen; the last three are the default agent's alone
{
    static inline const QString NoTitle = "-";
    TUserAgent Agent;
    QDateTime ScanDate{};
    TFact PartnerPageIs = Unknown;
    QString PartnerPageTitle = NoTitle;
    int OutboundLinks = Unknown;
    TFact CloakRobots = Unknown, MyPageIs = Unknown;
    int TrafficRank = Unknown;
};

struct TjxPartnerAgreementIndexSe
{
    int EngineId = 0;
    QString EngineName{};
    int PagesCount = Unknown;
};

enum TRating : quint8 { rSatisfied, rNotApplicable, rUnknown, rViolation, rGrossViolation }; // the larger is the worse
enum TCriterion {
    cPartnerPage, cPartnerLink, cLinkType, cLinkText, cMyPage, cMyLink, cNofollow, cRobots, cAgents, cTinyText, cPageTitle,
    cOutboundLinks, cPageRank, cIndex, cTrafficRank, CriterionCount
};

struct TjxPartnerAgreement
{
    int Id = 0, SiteId = 0;
    QString PartnerDomain{};
    TAgreement Terms{};
    QDateTime AddDate{};
    QList<TjxPartnerCheckData> CheckData{{}}; // the default agent's is the first
    QList<TjxPartnerAgreementIndexSe> IndexEngines{};
    QList<TjxPartnerLink> Links{};
    bool Hidden = false; // by the window's filter: it is then neither checked nor charted
    std::array<TRating, CriterionCount> Criteria{};

    const TjxPartnerCheckData &Default() const { return CheckData.first(); }
    const TjxPartnerLink *BestPartnerLink(int agentId) const; // the one that keeps most of the terms
    const TjxPartnerLink *MyLink() const;
    TRating RateAgent(const TjxPartnerCheckData &seen) const; // its share in cAgents
    TRating Worst() const { return std::ranges::max(Criteria); }

    void ResetCheckResults(); // but for the counts of indexed pages
    void Recalculate();
};

bool HasAgreedText(const TAgreement &terms, const QString &text); // true where the terms ask for none

struct TjxPartnerAgreements // of a project
{
    int ProjectId = 0;
    std::vector<TjxPartnerAgreement> Agreements{}; // rated
    std::vector<TjxPartnerDomain> Domains{};

    enum Which { Checked, All }; // the active ones of the active partners, or all of all partners
    static TjxPartnerAgreements Load(int projectId, Which which = Checked);
};

// Its terms, user agents and engines, and no results. One with id 0 is added, and its partner made active. Gives the id.
int SaveAgreement(int projectId, const TjxPartnerAgreement &agreement);

// All or nothing, and never terms. An agreement that has meanwhile been deleted, or given other addresses, is passed over.
void SaveCheckResults(int projectId, const std::vector<TjxPartnerAgreement> &checked);

// The tables "columns" and "main": for each kind of agreement how many percent are kept, violated and grossly violated. Those whose
// result is unknown aren't counted. False when that leaves none.
bool GetChartReport(jxFactory::IjxData &data, const TjxPartnerAgreements &agreements);

} // namespace Allycore
