#pragma once
// Asks one search engine, and waits for it.
#include "Gradecore/Jobs.h"

namespace Gradecore {

struct TEngineQuestion
{
    enum Kind { Rankings = -1659, Links = -1658 };
    enum Mode { List, Count, CountAndList };
    int Engine;
    Kind ToolId;
    Mode What = List;
    QStringList Phrases{};
    int Results = 10;
    std::function<bool(const QStringList &linksSoFar, int phrase)> IsEnough{};

    bool CanBeAsked() const; // the engine has rules for it
};

struct TEngineAnswer
{
    QStringList Links{}; // of the natural results, by rank; empty where the engine doesn't tell the page
    std::optional<qint64> Total{}; // none: the engine doesn't tell it
    QString ErrorCode{}, ErrorText{}; // empty: it has answered

    QString LinkAt(int rank) const { return Links.value(rank - 1); }
};

std::vector<TEngineAnswer> AskEngine(TJobThread &job, const TEngineQuestion &question); // one for each phrase

} // namespace Gradecore
