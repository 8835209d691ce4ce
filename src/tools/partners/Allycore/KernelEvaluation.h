#pragma once
// What is known of a site, for all projects alike. Any thread.
#include "Allycore/PartnerDBKernelUnit.h"

namespace Allycore {

struct TListingInfo
{
    QString Category = "-", Name = "-", Description = "-";
};

// A site's figures as they are shown: "-" where nothing is known. The counts are named like their columns: those of -1415 are
// "Yahoo", of -1381 "MSN".
struct TSiteInfo
{
    QString Title = "-", Description = "-", Keywords = "-";
    QString PageRank = "-", TrafficRank = "-";
    QString BacklinksGoogle = "-", BacklinksYahoo = "-", BacklinksMSN = "-";
    QString OutboundLinks = "-";
    QString PagesIndexedGoogle = "-", PagesIndexedYahoo = "-", PagesIndexedMSN = "-";
    TListingInfo Alexa{}, DMOZ{}, Yahoo{};
    int Status = -1;
    QString Notes{};
    bool Complete = false;
};

struct TContactInfo
{
    QString Owner{}, Address1{}, Address2{}, City{}, State{}, PostalCode{}, Country{}, Phone{}, Email{};
    bool operator==(const TContactInfo &) const = default;
};

TSiteInfo GetSiteInfo(int projectId, const QString &domain);
void DeleteSiteInfo(const QString &domain);
bool SiteInfoIsNULL(const QString &domain, const char *column);
std::optional<TContactInfo> GetContactInfo(const QString &domain); // none: not asked for yet
void SetContactInfo(const QString &domain, const TContactInfo &contact);

// Unless forced, these only ever raise the number, so the order in which answers come doesn't matter. True when they have written it.
bool SetPageRank(const QString &domain, int value, bool force);
bool SetTrafficRank(const QString &domain, int value, bool force);
bool SetBacklinksGoogle(const QString &domain, qint64 count, bool force = false);
bool SetBacklinksYahoo(const QString &domain, qint64 count, bool force = false);
bool SetPagesIndexedGoogle(const QString &domain, qint64 count, bool force = false);
bool SetPagesIndexedYahoo(const QString &domain, qint64 count, bool force = false);
bool SetPagesIndexedMSN(const QString &domain, qint64 count, bool force = false);

void SetListingInfoAlexa(const QString &domain, const TListingInfo &listing);
void SetListingInfoDMOZ(const QString &domain, const TListingInfo &listing);
void SetListingInfoYahoo(const QString &domain, const TListingInfo &listing);
// Links that weren't counted leave the stored number as it is.
void SetSiteMetaInfo(const QString &domain, const QString &title, const QString &keywords, const QString &description, std::optional<int> outboundLinks = {});

} // namespace Allycore
