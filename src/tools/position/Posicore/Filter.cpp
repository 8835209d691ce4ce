#include "Posicore/Filter.h"
#include "platform/objects/Text.h"
#include <QStringBuilder>

namespace Posicore {

bool TNumberTest::Passes(int number) const
{
    switch (Comparison) {
    case Less: return number < Value;
    case Greater: return number > Value;
    case AtMost: return number <= Value;
    case AtLeast: return number >= Value;
    case Equal: return number == Value;
    case Unequal: return number != Value;
    }
    return true;
}

bool TRankFilter::Passes(const TCmpData &row) const
{
    if (Id == AllResults)
        return true;
    if (SpecialOnly)
        return row.Kind != 0;
    const bool isRanked = row.Current.Position > 0;
    if (isRanked ? Ranked : NotRanked)
        return true;
    if (isRanked && ((Page.On && Page.Passes(row.Current.Page)) || (Position.On && Position.Passes(row.Current.Position))))
        return true;
    switch (row.Change()) {
    case chSame: return Unchanged;
    case chUp: return MovedUp;
    case chDown: return MovedDown;
    case chAdded: return Added;
    case chDropped: return Dropped;
    case chUnknown: break;
    }
    return false;
}

QList<TRankFilter> DefaultFilters()
{
    using F = TRankFilter;
    const auto change = [](const char *picture) { return QString(u"ranking/changes/" % QLatin1String(picture)); };
    QList<F> filters{
        {.Id = F::AllResults, .Name = tr("All results"), .Icon = u"main/plugins/icons/ranking"_qs, .Ranked = true, .NotRanked = true},
        {.Id = F::OnlyAdded, .Name = tr("Added"), .Icon = change("add"), .Added = true},
        {.Id = F::OnlyChanged, .Name = tr("Changed"), .Icon = change("updown"), .Dropped = true, .Added = true, .MovedUp = true, .MovedDown = true},
        {.Id = F::OnlyDropped, .Name = tr("Dropped"), .Icon = change("remove"), .Dropped = true},
        {.Id = F::OnlyUp, .Name = tr("Moved up"), .Icon = change("up-bigger"), .MovedUp = true},
        {.Id = F::OnlyDown, .Name = tr("Moved down"), .Icon = change("down-bigger"), .MovedDown = true},
        {.Id = F::OnlyRanked, .Name = tr("Ranked"), .Icon = change("check"), .Ranked = true},
        {.Id = F::OnlyNotRanked, .Name = tr("Not ranked"), .NotRanked = true},
        {.Id = F::OnlySpecial, .Name = tr("Only special results"), .SpecialOnly = true}};
    for (int id = F::Top10, top = 10; id >= F::Top50; --id, top += 10)
        filters.append({.Id = id, .Name = tr("In top-%1").arg(top), .Position = {true, TNumberTest::AtMost, top}});
    return filters;
}

TRankSummary Summarize(const TCmpDataArr &rows, const TRankFilter &filter)
{
    TRankSummary summary;
    for (const TCmpData &row : rows) {
        if (!row.IsPending() && filter.Passes(row))
            summary.Add(row);
    }
    return summary;
}

} // namespace Posicore
