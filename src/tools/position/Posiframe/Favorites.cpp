/*
 * Loads, edits and saves named engine sets, kept as one nested id store in a database variable.
 * Load falls back to an older variable of text lines when that store is empty, and Save clears the
 * older one once no favourites remain. Names are matched without regard to letter case. The text
 * form of Lines and SetLines carries names and engines but no locations.
 */
#include "Posiframe/Favorites.h"
#include "JXSECmn/Engines.h"
#include "JXSECmn/SeData.h"

using namespace Qt::StringLiterals;

namespace Posiframe {

static const QString variable = u"se_favorites"_s, olderVariable = u"SEFavorites"_s;
// Save writes under these numbers, so a changed one would make favourites that are already stored
// unreadable.
enum FavoriteField { ffName = 0, ffEngines = 1, ffLocations = 2 };
enum LocationField { lfDefault = -1, lfText = 0, lfCaption = 3 };

TFavorites TFavorites::Load()
{
    JXSECmn::TFib fib(u"SEDATA"_s);
    const auto stored = JXSECmn::db_GetVarIdStore(fib, variable);
    TFavorites favorites;
    if (stored->IsEmpty())
        favorites.SetLines(JXSECmn::db_GetVarValue(fib, olderVariable).split(u'\n'));
    for (const auto &[id, slot] : stored->slots()) {
        if (!slot.child)
            continue;
        TFavorite &favorite = favorites[slot.child->GetValue(ffName).toString()];
        favorite.Engines = slot.child->GetChild(ffEngines)->GetIds();
        const auto engines = slot.child->GetChild(ffLocations);
        for (const int engine : engines->GetIds()) {
            TEngineLocations &from = favorite.Locations[engine];
            for (const auto &[place, entry] : engines->GetChild(engine)->slots()) {
                // The lfDefault value lies in the same store as the location children but has no
                // child itself, so it is passed over here.
                if (entry.child)
                    from.Locations += {.Engine = engine, .Text = entry.child->GetValue(lfText).toString(), .Caption = entry.child->GetValue(lfCaption).toString()};
            }
            // An engine whose list came out empty uses its default, whatever was stored.
            from.Default = engines->GetChild(engine)->GetValue(lfDefault).toBool() || from.Locations.isEmpty();
        }
    }
    return favorites;
}

void TFavorites::Save() const
{
    const auto stored = zqDataStore::IdStore_Create();
    for (const TFavorite &favorite : m_all) {
        const auto entry = stored->AddChild();
        entry->SetValue(ffName, favorite.Name);
        // The engine id serves as the slot id and the value is a mere marker; Load reads the ids
        // back with GetIds.
        for (const int engine : favorite.Engines)
            entry->GetChild(ffEngines)->SetValue(engine, true);
        for (const auto &[engine, from] : favorite.Locations.asKeyValueRange()) {
            const auto places = entry->GetChild(ffLocations)->GetChild(engine);
            places->SetValue(lfDefault, from.Default);
            for (const Posicore::TLocation &location : from.Locations) {
                const auto place = places->AddChild();
                place->SetValue(lfText, location.Text);
                place->SetValue(lfCaption, location.Caption);
            }
        }
    }
    JXSECmn::TFib fib(u"SEDATA"_s);
    JXSECmn::db_SetVarIdStore(fib, variable, stored);
    if (m_all.isEmpty()) // else the older ones would come back
        JXSECmn::db_SetVarValue(fib, olderVariable, {});
}

// The reference points into m_all, so adding or removing a favourite may invalidate it.
TFavorite &TFavorites::operator[](const QString &name)
{
    const auto found = std::ranges::find_if(m_all, [&](const TFavorite &each) { return !each.Name.compare(name, Qt::CaseInsensitive); });
    return found != m_all.end() ? *found : m_all.emplace_back(TFavorite{.Name = name});
}

void TFavorites::Remove(const QString &name)
{
    m_all.removeIf([&](const TFavorite &each) { return !each.Name.compare(name, Qt::CaseInsensitive); });
}

QStringList TFavorites::Lines() const
{
    QStringList lines;
    for (const TFavorite &favorite : m_all) {
        QStringList ids;
        for (const int engine : favorite.Engines)
            ids += QString::number(engine);
        lines += favorite.Name + u'=' + ids.join(u',');
    }
    return lines;
}

void TFavorites::SetLines(const QStringList &lines)
{
    QList<TFavorite> listed;
    for (const QString &line : lines) {
        // Splits at the last equals sign, so a name may contain one: "A=B=-1604" gives "A=B" and
        // -1604. Lines without a sign or a name are skipped.
        if (const qsizetype end = line.lastIndexOf(u'='); end > 0) {
            // Copies the existing favourite, so its locations and the spelling of its name survive
            // the new engine list.
            listed += (*this)[line.first(end)];
            listed.last().Engines = JXSECmn::StringToIdsArray(line.sliced(end + 1));
            std::ranges::sort(listed.last().Engines);
        }
    }
    m_all = listed;
}

} // namespace Posiframe
