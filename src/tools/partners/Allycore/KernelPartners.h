#pragma once
// Partners, the terms of their agreements, and the summaries. Any thread; failures are exceptions.
#include "Allycore/PartnerDBKernelUnit.h"
#include "platform/database/Database.h"
#include <array>

namespace Allycore {

enum TAgreementKind { akReciprocal, akInbound, akOutbound, akNoPartnership, AgreementKindCount };
enum TLinkType { ltAny, ltText, ltImage, ltMap, ltObject, ltFrame };
enum TTextCheck { tcOff, tcExact, tcKeywords };

QString AgreementKindToText(int kind);
QString LinkTypeToText(int type);

// The terms. An empty target is any page of that site.
struct TAgreement
{
    bool Active = true;
    TAgreementKind Kind = akReciprocal;
    QString PartnerFrom{}, PartnerTo{}; // the partner's page, and where its link has to lead
    TLinkType PartnerType = ltAny;
    bool MyCheck = false;
    QString MyFrom{}, MyTo{};
    bool CheckNofollow = false, CheckRobots = false, CheckTinyText = false, CheckAgents = false;
    bool CheckSecondary = false; // without it, none of what follows counts
    TTextCheck CheckLinkText = tcOff;
    QString LinkText{}, LinkKeywords{};
    TTextCheck CheckTitle = tcOff;
    QString TitleText{}, TitleKeywords{};
    bool CheckLinksCnt = false;
    int MaxLinks = 0;
    bool CheckPR = false;
    int MinPR = 0;
    bool CheckIndex = false;

    bool HasPartnerLink() const { return Kind != akOutbound; }
    bool HasMyLink() const { return Kind != akInbound && MyCheck; }
    bool operator==(const TAgreement &) const = default;
};
TAgreement ReadTerms(const platform::Query &row); // one with all columns of AGREEMENT

struct TjxPartnerDomain : TSiteRow
{
    bool ActivePartner = false;
};
std::vector<TjxPartnerDomain> GetPartners(int projectId); // by domain
void PartnerSetActive(int projectId, const QString &domain, bool active);
bool PartnerIs(int projectId); // has an active one

int AddAgreement(int projectId, const QString &domain);
void AgreementSetData(int agreementId, const TAgreement &terms); // and forgets the results that no longer belong to them
void AgreementSetAgents(int agreementId, const QList<int> &agents); // besides the default one
void AgreementSetIndexEngines(int agreementId, const QList<int> &engines);
void DeleteAgreement(int agreementId);
QList<int> GetIndexEngines(); // that agreements may name
QList<int> GetCheckedAgreements(int projectId); // the active ones of the active partners
QDateTime GetLastCheckAgreementDate(int projectId); // invalid: never
QDateTime GetOldestCheckDate(int projectId);        // among the last ones of each agreement; invalid: one was never checked

enum TSummaryKind { skAll, skCorrespondence, skPartners, skPostponed };
struct TSummaryRow : TSiteRow
{
    int Letters = 0;
    QDateTime LastLetter{};
    std::array<bool, AgreementKindCount> HasAgreement{}; // an active one of that kind
};
std::vector<TSummaryRow> GetSummaryReport(int projectId, TSummaryKind kind);

struct TPartnersSummary // of the agreements that are checked
{
    QString Summary{}; // "Partner domains: 2, Agreements: 3"
    QStringList Domains{};
    std::array<int, AgreementKindCount> Agreements{};
};
TPartnersSummary GetPartnersSummary(int projectId);

} // namespace Allycore
