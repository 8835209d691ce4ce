#pragma once
// A site's advertising campaigns with their budgets. All ids are the service's.
#include "Statcore/StatCommon.h"

namespace Statcore {

struct TCampaignType
{
    int Id2 = 0; // 0: the nameless one of campaigns that have none
    QString Category;
    bool operator==(const TCampaignType &) const = default;
};

struct TCampaign
{
    enum { PerMonth, PerDay, PerVisit };
    int Id2 = 0, Type = 0;
    QString Name;
    int CostType = PerMonth;
    bool operator==(const TCampaign &) const = default;
};

struct TBudget
{
    int Id2 = 0, Campaign = 0;
    QString Month; // "2026-3"
    qint64 Hundredths = 0;
    bool operator==(const TBudget &) const = default;
};

struct TCampaigns
{
    enum { FirstReferrer = 1, CampaignWithin30Days = 2 };
    int BaseId = 0; // the version of these data on the service; 0: none were fetched
    int Percent = 0; // of the revenue is profit
    int RefScheme = FirstReferrer | CampaignWithin30Days; // known only here: each request tells it
    QList<TCampaignType> Types{};
    QList<TCampaign> Campaigns{};
    QList<TBudget> Budgets{};
    bool operator==(const TCampaigns &) const = default;

    // Leaves out campaigns of unknown types and budgets of unknown campaigns.
    void Read(const TDataPacket &types, const TDataPacket &campaigns, const TDataPacket &budgets);

    TCampaign &CampaignOf(const TBudget &budget);
    QList<QDate> Months() const; // that have budgets, ascending
    void CopyBudgets(QDate from, QDate to); // into those that are 0
    void SetTypes(const QList<TCampaignType> &named); // the campaigns of the others have none then
};

std::optional<qint64> TypedBudget(QString text); // in hundredths; nothing for what is no number

// The changes as `set_campaign` wants them: "7,Mail;12,Banners;3;" renames or adds two types and deletes one.
struct TCampaignChanges
{
    QString Types, Campaigns, Budgets;
};
TCampaignChanges ChangesOf(const TCampaigns &loaded, const TCampaigns &edited);

// The changes on top of what another user has stored meanwhile.
TCampaigns WithChanges(TCampaigns current, const TCampaigns &loaded, TCampaigns edited);

} // namespace Statcore
