#pragma once
// The languages, countries and currencies for which the online service estimates traffic.
#include "Termcore/Options.h"
#include <QList>

namespace Termcore {

enum TEstimatorGroup { egLanguages = 1, egCountries = 2, egCurrencies = 3 };

struct TEstimatorEntry
{
    int Id = 0, Order = 0; // order -1: the group's default
    QString Description, Param;
};

struct TEstimatorLists // as they ship
{
    static const TEstimatorLists &Get(); // throws when their files are missing
    const QList<TEstimatorEntry> &Entries(TEstimatorGroup group) const { return Groups[group - 1]; } // in the order to be shown
    TEstimatorEntry Entry(TEstimatorGroup group, int id) const; // without such a one the default

    std::array<QList<TEstimatorEntry>, 3> Groups;
    std::array<QStringList, 2> FirstChoice; // of languages and of countries, as Params
    QList<int> BidSources;
};

struct TMarket
{
    TMarket(TView view, const TOptions &options);
    QString Countries, Languages; // "DE=Germany"; empty: all
    QString CountryName;          // empty: all
    QString Currency;
    TMatch Match = maExact;
    QString Key; // the beginning of its figures' names
};

} // namespace Termcore
