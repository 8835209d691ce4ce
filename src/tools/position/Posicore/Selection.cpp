/*
 * Resolves the ids in a named profile to engines, keywords and competitors, and sets up scans from
 * the result. Select reduces the document's lists to what the profile has chosen and is active or
 * offered, and notes when none of the chosen engines is offered. The index methods search these
 * lists by halves, so whoever changes a selection must keep them ascending by id. SetDataStartSes
 * copies the engines and the depth of a selection into the start data of a scan.
 */
#include "Posicore/Selection.h"
#include "JXSECmn/Engines.h"
#include "JXSECmn/Projects.h"
#include "JXSEJobCmn/Job.h"

namespace Posicore {
namespace {

constexpr int modeIndexedCount = 6, modeIndexedPages = 7;

template<class Entry>
int indexOf(const QList<Entry> &ascending, int id)
{
    // lower_bound gives the first entry whose id is not smaller, which may be a different one or
    // the end, hence the second check.
    const auto found = std::ranges::lower_bound(ascending, id, {}, &Entry::Id);
    return found != ascending.end() && found->Id == id ? int(found - ascending.begin()) : -1;
}

QList<TPhrase> activeOf(QList<TPhrase> phrases, const QList<int> &selected)
{
    // The selected ids have to be ascending for binary_search. Removing keeps the order of the
    // rest, so the result can be searched by indexOf.
    phrases.removeIf([&](const TPhrase &phrase) { return !phrase.Active || !std::ranges::binary_search(selected, phrase.Id); });
    return phrases;
}

QList<TEngine> enginesOf(const QList<int> &selected, const QList<TLocation> &locations, const Ref<zqDataStore::IIdStore> &known)
{
    QList<TEngine> engines;
    for (const int id : selected) {
        // An id that is no location gives index -1, and value() then returns the fallback, in
        // which the engine is the id itself. Such an entry has equal Id and SeId, and
        // HasLocation() is false.
        const TLocation location = locations.value(indexOf(locations, id), {.Engine = id});
        QString name = location.Caption;
        if (name.isEmpty())
            name = JXSECmn::NameOfEngine(*known, location.Engine) + (location.Text.isEmpty() ? QString() : u" (%1)"_qs.arg(location.Text));
        engines.append({id, location.Engine, name, location.Text, known->GetChild(location.Engine)->GetValue(2, -1).toInt()});
    }
    return engines;
}

bool hasCompetitors(int report)
{
    return report == repCompetitors || report == repScore || report == repCompetitorsIndexed;
}

} // namespace

int TSelection::EngineIndex(int id) const
{
    return indexOf(Engines, id);
}

int TSelection::KeywordIndex(int id) const
{
    return indexOf(Keywords, id);
}

int TSelection::CompetitorIndex(int id) const
{
    return indexOf(Competitors, id);
}

const QList<TPhrase> &TSelection::Phrases() const
{
    // One empty phrase rather than no phrase, so that QueryCount() gives one query for each
    // engine. It is static because a reference to it is returned.
    static const QList<TPhrase> ownSite(1);
    return Report == repIndexed ? ownSite : Report == repCompetitorsIndexed ? Competitors : Keywords;
}

int TSelection::QueryIndex(int engine, int keyword) const
{
    // With 3 phrases, the second phrase on the third engine is 2 * 3 + 1 = 7. An engine that is
    // not selected makes the column -1 too, so one check covers both.
    const int row = EngineIndex(engine), column = row < 0 ? -1 : indexOf(Phrases(), keyword);
    return column < 0 ? -1 : row * int(Phrases().size()) + column;
}

bool TSelection::HasReport() const
{
    const bool needsKeywords = ReportToPluginId(Report) != toolIndexation;
    return !Engines.isEmpty() && !(needsKeywords && Keywords.isEmpty()) && !(hasCompetitors(Report) && Competitors.isEmpty());
}

TSelection Select(const TProfileDocument &document, int report, std::optional<int> profileId)
{
    const auto profile = profileId ? document.Profile(report, *profileId) : document.CurrentProfile(report);
    if (!profile)
        return {report};
    const auto offered = JXSECmn::getSesPlug(ReportToPluginId(report));
    const QList<TEngine> chosen = enginesOf(profile->Engines, document.Locations(), JXSECmn::getSesInfo());
    QList<TEngine> engines = chosen;
    // Tested by SeId, since a location is offered when its engine is.
    engines.removeIf([&](const TEngine &engine) { return !offered->IsChild(engine.SeId); });
    // True only when the profile names engines and all of them were removed. If one is left, the
    // others are dropped without notice.
    const bool isWithdrawn = engines.isEmpty() && !chosen.isEmpty();
    return {report, *profile, isWithdrawn ? chosen : engines, activeOf(document.Keywords(), profile->Keywords),
            hasCompetitors(report) ? activeOf(document.Competitors(), profile->Competitors) : QList<TPhrase>(), isWithdrawn};
}

void SetDataStartSes(JXSEJobCmn::TSEWorkStartData &start, const TSelection &selection)
{
    const bool isIndexation = ReportToPluginId(selection.Report) == toolIndexation;
    start.ToolId = isIndexation ? toolIndexation : toolRankings; // snippets stand on the same pages as rankings
    start.SeIds.clear();
    start.Locations.clear();
    for (const TEngine &engine : selection.Engines) {
        if (engine.HasLocation())
            start.Locations.append({engine.SeId, engine.Location});
        else
            start.SeIds += engine.SeId;
    }
    start.ByPages = selection.Profile.ByPages;
    start.Pages = selection.Profile.Pages;
    start.Results = selection.Profile.Results;
    // Indexation takes no depth from the profile: the values set just above are replaced by fixed
    // ones.
    if (isIndexation) {
        const bool listsPages = selection.Report == repIndexed;
        start.Mode = listsPages ? modeIndexedPages : modeIndexedCount;
        start.ExtraWords = JXSECmn::GetKBValue(u"SettingsUnknownKeyword"_qs);
        start.ByPages = !listsPages;
        start.NaturalOnly = listsPages;
        start.Pages = 1;
        start.Results = mostIndexedPages;
    }
}

} // namespace Posicore
