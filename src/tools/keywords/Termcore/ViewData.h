#pragma once
// A view as the options, the project's services and the knowledge base make it: which figures it has, under which names they are
// stored, and what they are for a keyword. Runs, cells, clipboard and reports all ask here. Make a new one when the options change;
// the figures are always the present ones. What is unknown is none.
#include "Termcore/Dat.h"
#include "Termcore/Markets.h"
#include "Termcore/Positions.h"
#include "zqDataStore/uIdStore.h"
#include "zqScanUtils/SiteTest.h"

namespace Termcore {

enum TMeasure {
    meFrequency, meVisits, meSearches, meCompetition, meKei, meRanking, mePages, meTitles,
    meLinks, meTrafficRank, // of a competitor
    meCpc, meDailyClicks, meDailyCost, mePpcCompetition, meAdPosition
};

inline constexpr std::pair<TMeasure, const char *> EstimatorFigures[] = { // as the online service names them
    {meSearches, "average_targeted_monthly_searches"}, {meCpc, "cpc"}, {meDailyClicks, "estimated_daily_clicks"},
    {meDailyCost, "estimated_daily_cost"}, {mePpcCompetition, "competition"}, {meAdPosition, "estimated_ad_position"}};

struct TServices
{
    bool Online = false, Pomvia = false, Analytics = false; // the last two: set up for the project
    static TServices Of(int project);
};

struct TQuerySettings // of a view's rankings
{
    TQuerySettings(const TDat &dat, TView view);
    void Store(TDat &dat) const; // after the profile editor has worked on Profile()
    Ref<zqDataStore::IIdStore> Profile() const;

    int Engine() const;
    bool ByPages() const;
    int Depth() const; // pages or results
    bool Subdomains() const;
    QStringList Mirrors() const;
    JXSECmn::TKindMask CountedKinds() const;
    JXSECmn::TKindMask MarkedKinds() const;

private:
    TView m_view;
    Ref<zqDataStore::IIdStore> m_root;
};

struct TCompetitor
{
    int Slot = 0;     // among the natural results, from 1
    int Position = 0; // among all
};

double CalcKei(qint64 searches, qint64 competingPages);
QString FormatSearches(qint64 searches); // "< 10"
QString FormatKei(double kei);           // "< 0.001"

class TViewData
{
public:
    TViewData(const TDat &dat, TView view);

    const TDat &Dat;
    const TView View;
    const TOptions Options;
    const TServices Services;
    const TQuerySettings Settings;
    const zqScanUtils::TSiteTest OwnSite; // as its rankings find it
    const TMarket Market;
    const int Engine; // that it asks for results
    const JXSECmn::TKindMask CountedKinds, MarkedKinds;
    const TVisitsSource VisitsSource; // none when the project hasn't the chosen one

    bool Offers(TMeasure measure) const { return m_offered.contains(measure); } // it can work here: the options dialog shows it
    // The columns after the keyword's, in their order: what is offered and chosen. In step 1 those of the suggestions.
    const QList<TMeasure> &Columns() const { return m_columns; }
    QList<TMeasure> BasketColumns() const; // of the basket beside the suggestions
    bool Shows(TMeasure measure) const { return m_columns.contains(measure); }

    // `position`: of the competitor. The ranking is the counted position, 0 for "not found"; PPC competition goes from 0 to 1.
    std::optional<double> Figure(TMeasure measure, int keyword, int position = 0) const;
    TPositionValue Position(int keyword) const;
    QList<TCompetitor> Competitors(int keyword) const; // in the chosen slots
    QString Address(int keyword, int position) const;  // without scheme; a bare host, without "/", where the engine hides the page
    qint64 HighestVisits(int keyword) const;           // of that keyword's source, for its bar
    TDat::TDaysReader Days() const;                    // of the oldest and newest figure that it shows; none: no day is known

    QString Name(TMeasure measure, int keyword = 0, int position = 0) const; // empty: it isn't a stored value
    QString AddressName(int position) const;                                 // 0: what all of them, and their figures, begin with
    const QString &GapsName() const { return m_gapsName; }                   // the positions without address: "3,7"
    TVisitsSource VisitsSourceOf(int keyword) const;

private:
    QList<TMeasure> findOffered() const;
    bool isChosen(TMeasure measure) const;
    TScan lastResults(int keyword) const; // without their time

    const QString m_prefix; // view and engine
    const QString m_gapsName;
    const QList<TMeasure> m_offered;
    QList<TMeasure> m_columns;
    std::array<QString, meAdPosition + 1> m_names;
};

QString VisitsParamName(TVisitsSource source, int project);
QString VisitsSourceName(TVisitsSource source); // under which the project keeps the highest visits
int LinksEngine();

} // namespace Termcore
