#pragma once
// What the online service knows of keywords. Both calls throw as Ask() does, and for an answer that makes no sense.
#include "Sessionxml/Commands.h"

namespace Sessionxml {

struct TSearchedPhrase
{
    QString Phrase;
    std::optional<qint64> Searches, Competition; // a month; pages
    QString Trend;
    int MaxMonth = 0;
};

struct TSearchesAnswer
{
    bool IsLocked = false;     // the daily limit of queries is used up, and there is nothing else
    bool IsRebuilding = false; // the service's database, so that the list may be short
    int Limit = 0;             // most phrases that it suggests
    QList<TSearchedPhrase> Phrases{};
};

TSearchesAnswer AskSuggestions(const QString &text, const TCall &call = {});
// The figures of these phrases; needs no log-on. `source` tells the service which tool asks.
TSearchesAnswer AskSearches(const QStringList &phrases, const TCall &call = {}, const QString &source = {});

} // namespace Sessionxml
