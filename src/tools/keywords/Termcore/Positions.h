#pragma once
// Where the own site stood in the last two days' queries for a keyword.
#include "JXSECmn/ResultKinds.h"
#include <QDateTime>

namespace Termcore {

struct TOwnResult
{
    int Position = 0, Page = 0; // 0: not found
    int Kind = 0;               // see JXSEJobCmn::kindNumber()
    bool operator==(const TOwnResult &) const = default;
};

struct TScan
{
    QDateTime Time{}; // none: there was no such scan
    QString Kinds{};  // a letter for each result, "!" after one of the own site, "." after each page

    TOwnResult FirstOwnResult(JXSECmn::TKindMask counted) const;
    int NthResultPosition(JXSECmn::TKindMask counted, int n) const; // among all results, from 1; 0: there are fewer
};

struct TPositionValue
{
    TScan Last{}, Previous{}; // of different days

    void Add(const TScan &scan);
    // False when one scan has found the site where the other, less deep, hasn't looked: that is no drop, nor a new position.
    bool IsComparable(JXSECmn::TKindMask counted) const;
    static TPositionValue FromText(const QString &text);
    static QString LastKinds(QStringView text); // only that: fast enough for sorting; empty: there was no scan
    QString ToText() const;
};

} // namespace Termcore
