/*
 * Translates between a project's profile document, a tree of id stores, and plain structs. Each
 * struct has a fields() overload that pairs stored ids with members; readEntry() and writeEntry()
 * run through it, and the member's type picks the matching read() or write(). TProfileDocument
 * builds on these and adds the rules that span several lists: numbering of new entries and removal
 * of deleted ones from the profiles. The numbering has to be handed back to the lists when a
 * document is opened and recorded with KeepNextIds() before it is saved.
 */
#include "Posicore/Profile.h"
#include "JXSECmn/Values.h"
#include "platform/objects/Text.h"
#include "zqDataStore/uIdStoreTools.h"

namespace Posicore {
namespace {

using Store = Ref<zqDataStore::IIdStore>;

// Reading adds nothing to the document, so that copies of it can be read side by side.
Store childOf(const Store &parent, int id)
{
    // A missing child is replaced by an empty store that belongs to no document. Whatever is set
    // or deleted in it leaves the document as it was, so writers have to use GetChild() instead.
    return parent->IsChild(id) ? parent->GetChild(id) : zqDataStore::IdStore_Create();
}

// The member's present value goes in as the fallback, so a struct's defaults survive where nothing
// is stored: a profile without -106 keeps Pages = 3.
void read(const Store &store, int id, int &value) { value = JXSECmn::VarToInt(store->GetValue(id), value); }
void read(const Store &store, int id, bool &value) { value = JXSECmn::VarToBool(store->GetValue(id), value); }
void read(const Store &store, int id, QString &value) { value = JXSECmn::VarToWide(store->GetValue(id), value); }

// A key counts as selected when it has a child or a true value; one that is stored as false is
// passed over. Keys are appended, so the member has to start empty.
void read(const Store &store, int id, QList<int> &selected)
{
    const Store list = childOf(store, id);
    for (const auto &[key, slot] : list->slots()) {
        if (slot.child || slot.value.toBool())
            selected += key;
    }
}

void read(const Store &store, int id, QStringList &texts)
{
    const Store list = childOf(store, id);
    for (const auto &[key, slot] : list->slots())
        texts += slot.value.toString();
    // A slot without a value gives an empty text, which would otherwise stand in the list as an
    // entry.
    texts.removeAll(QString());
}

void read(const Store &store, int id, QMap<int, int> &weights)
{
    const Store list = childOf(store, id);
    // A weight that can't be read as a number becomes 1 for an engine and 0 for a position.
    for (const auto &[key, slot] : list->slots())
        weights[key] = JXSECmn::VarToInt(slot.value, id == field::EngineWeights ? 1 : 0);
}

void write(const Store &store, int id, const QVariant &value) { store->SetValue(id, value); }

// Deletes the former child first. Without that, keys that have left the member would stay stored
// beside the new ones and be read back with them.
Store emptied(const Store &store, int id)
{
    store->Delete(id);
    return store->GetChild(id);
}

void write(const Store &store, int id, const QList<int> &selected)
{
    const Store list = emptied(store, id);
    for (const int key : selected)
        list->SetValue(key, true);
}

void write(const Store &store, int id, const QStringList &texts)
{
    const Store list = emptied(store, id);
    for (const QString &text : texts) {
        // Blank texts are dropped and the others trimmed: " a ", "" and "b" are stored as "a" and
        // "b".
        if (!text.trimmed().isEmpty())
            list->SetValue(list->GetNextId(), text.trimmed());
    }
}

void write(const Store &store, int id, const QMap<int, int> &weights)
{
    const Store list = emptied(store, id);
    for (const auto &[key, weight] : weights.asKeyValueRange())
        list->SetValue(key, weight);
}

// Where each value of a struct stands, for reading and writing alike.
void fields(TPhrase &phrase, auto &&at)
{
    at(field::Text, phrase.Text);
    at(field::Mark, phrase.Mark);
    at(field::Active, phrase.Active);
    at(field::DisplayName, phrase.Name);
    at(field::Subdomains, phrase.Subdomains);
    at(field::Mirrors, phrase.Mirrors);
}

void fields(TLocation &location, auto &&at)
{
    at(field::LocationEngine, location.Engine);
    at(field::LocationText, location.Text);
    at(field::LocationCaption, location.Caption);
    at(field::LocationHasResults, location.HasResults);
}

void fields(TNamedProfile &profile, auto &&at)
{
    at(field::Text, profile.Name);
    at(field::SelectedEngines, profile.Engines);
    at(field::SelectedKeywords, profile.Keywords);
    at(field::SelectedCompetitors, profile.Competitors);
    // The bare numbers are part of the stored format just like the named ids. Giving one of them
    // another meaning would misread the documents that exist already.
    at(-105, profile.ByPages);
    at(-106, profile.Pages);
    at(-107, profile.Results);
    at(-108, profile.FirstOnly);
    at(field::Subdomains, profile.Subdomains);
    at(field::Mirrors, profile.Mirrors);
    at(field::EngineWeights, profile.EngineWeights);
    at(field::PositionWeights, profile.PositionWeights);
    at(-113, profile.Formula);
    at(-114, profile.CumulativeRanges);
    at(-115, profile.CountedKinds);
    at(-116, profile.MarkedKinds);
    at(-117, profile.SpecialResults);
    at(-118, profile.SnippetOption);
    at(-119, profile.SnippetDrawing);
    at(-121, profile.MonthlySearches);
    at(-123, profile.StatisticsVisits);
    at(-125, profile.AnalyticsVisits);
    at(-126, profile.ShowVisits);
}

// Some numbers mean something else in a profile, such as -105, which is ByPages there and MovedUp
// here. They don't clash, since each filter is read from a store of its own.
void fields(TRankFilter &filter, auto &&at)
{
    at(field::Text, filter.Name);
    at(-16, filter.Id);
    at(-101, filter.Ranked);
    at(-102, filter.NotRanked);
    at(-103, filter.Dropped);
    at(-104, filter.Added);
    at(-105, filter.MovedUp);
    at(-106, filter.MovedDown);
    at(-107, filter.Unchanged);
    at(-108, filter.Page.On);
    at(-109, filter.Page.Value);
    at(-110, filter.Page.Comparison);
    at(-111, filter.Position.On);
    at(-112, filter.Position.Value);
    at(-113, filter.Position.Comparison);
    at(-114, filter.SpecialOnly);
}

template<class Entry>
Entry readEntry(const Store &stored)
{
    Entry entry;
    fields(entry, [&](int id, auto &value) { read(stored, id, value); });
    // Comes after fields(), so the id under which the entry stands wins over one stored within it,
    // as filters have at -16.
    entry.Id = stored->GetId();
    return entry;
}

// Takes a copy because fields() wants a reference that isn't const. Values are overwritten and
// lists replaced one id at a time, so ids that fields() doesn't name remain.
template<class Entry>
void writeEntry(const Store &stored, Entry entry)
{
    fields(entry, [&](int id, const auto &value) { write(stored, id, value); });
}

template<class Entry>
QList<Entry> readList(const Store &list)
{
    QList<Entry> entries;
    for (const auto &[id, slot] : list->slots()) {
        // Ids below 0 hold settings of the list itself, such as CurrentProfile and NextProfile,
        // and are no entries. Empty children are skipped too, since GetChild() makes one merely by
        // being asked.
        if (id > 0 && slot.child && !slot.child->IsEmpty())
            entries += readEntry<Entry>(slot.child);
    }
    return entries;
}

// An id above 0 is kept and its entry is made or updated; otherwise the list's next number is
// taken, at least 1, because readList() ignores anything lower. The id is set before writing, so
// that a filter's stored copy of it agrees.
template<class Entry>
int put(const Store &list, Entry entry)
{
    if (entry.Id <= 0)
        entry.Id = std::max(1, list->GetNextId());
    writeEntry(list->GetChild(entry.Id), entry);
    return entry.Id;
}

// Takes the id out of one kind of selection in the profiles of every report. Where a profile has
// no such selection, childOf() gives a detached store and the deletion has no effect.
void deselect(const Store &root, int selection, int id)
{
    for (const auto &[report, profiles] : root->GetChild(field::Reports)->slots()) {
        for (const int profile : profiles.child ? profiles.child->GetIds() : QList<int>())
            childOf(childOf(profiles.child, profile), selection)->Delete(id);
    }
}

// For reading: unlike Profile_Init(), it doesn't add a list for a report that has none.
Store profilesOf(const Store &root, int report)
{
    return childOf(childOf(root, field::Reports), report);
}

// The lists whose counts are kept together under NextIds in the root. Profiles are counted
// separately, within each report.
constexpr int countedLists[] = {field::Keywords, field::Competitors, field::Locations, field::Filters};

} // namespace

int ReportToPluginId(int report)
{
    return report == repSnippets ? toolSnippets : report == repIndexed || report == repCompetitorsIndexed ? toolIndexation : toolRankings;
}

QString ReportName(int report)
{
    switch (report) {
    case repMySite: return tr("My rankings");
    case repCompetitors: return tr("Competitors' rankings");
    case repScore: return tr("Ranking score");
    case repIndexed: return tr("Indexed pages");
    case repCompetitorsIndexed: return tr("Competitors' indexation");
    case repSnippets: return tr("SE result snippets");
    }
    return {};
}

QString ReportKey(int report)
{
    static const QHash<int, QString> names{{repMySite, "MySiteRate"}, {repCompetitors, "CompRate"}, {repScore, "ScoreRate"},
                                           {repIndexed, "MySiteIdx"}, {repCompetitorsIndexed, "CompIdx"}, {repSnippets, "Snippet"}};
    // The table is const, so looking up an unknown report adds nothing and gives an empty name.
    return "Zarazi\\Reports\\" + names[report] + u'\\';
}

TKindMask TNamedProfile::SpecShow() const
{
    return JXSECmn::KindMask(CountedKinds, SpecialResults);
}

TKindMask TNamedProfile::SpecImage() const
{
    return JXSECmn::KindMask(MarkedKinds, SpecialResults);
}

// Works on the given store itself, not on a copy: missing lists are added to it and their counts
// set.
TProfileDocument::TProfileDocument(Store root) : m_root(std::move(root))
{
    const Store counted = childOf(m_root, field::NextIds);
    // Without the saved count, a list whose last entry was deleted could give that number out
    // again. With keywords 1 to 5 stored and 6 saved as the next, deleting 5 still leaves 6 for
    // the new one. A new document has no count, reads 0 and starts at 1.
    for (const int list : countedLists)
        IdStore_Gen(m_root->GetChild(list), std::max(1, counted->GetValue(list).toInt()));
    for (const int report : childOf(m_root, field::Reports)->GetIds())
        Profile_Init(m_root, report);
}

void TProfileDocument::KeepNextIds()
{
    const Store counted = m_root->GetChild(field::NextIds);
    // The largest of the three is taken so that a count can't go back: if 8 was saved and the list
    // itself would say 5, it stays 8.
    for (const int list : countedLists)
        counted->SetValue(list, std::max({1, m_root->GetChild(list)->GetNextId(), counted->GetValue(list).toInt()}));
    // Profiles are numbered per report, so each list keeps its count in a slot of its own, below
    // 0, where readList() passes it over.
    for (const int report : childOf(m_root, field::Reports)->GetIds()) {
        const Store profiles = Profile_Init(m_root, report);
        profiles->SetValue(field::NextProfile, profiles->GetNextId());
    }
}

QList<TPhrase> TProfileDocument::Keywords() const
{
    return readList<TPhrase>(childOf(m_root, field::Keywords));
}

QList<TPhrase> TProfileDocument::Competitors() const
{
    return readList<TPhrase>(childOf(m_root, field::Competitors));
}

QList<TLocation> TProfileDocument::Locations() const
{
    return readList<TLocation>(childOf(m_root, field::Locations));
}

int TProfileDocument::putPhrase(int list, TPhrase phrase)
{
    // The list's own next number is the least that is asked for, so the new id can't fall on one
    // it has already counted. With 12 as the next, the function may give 40, and put() then stores
    // the phrase under 40. A phrase that has an id keeps it.
    if (phrase.Id <= 0 && NewPhraseId)
        phrase.Id = NewPhraseId(m_root->GetChild(list)->GetNextId());
    return put(m_root->GetChild(list), phrase);
}

int TProfileDocument::PutKeyword(const TPhrase &keyword)
{
    const int id = putPhrase(field::Keywords, keyword);
    // fields() writes the same members for both kinds of phrase, so those that only competitors
    // need are taken out of a keyword again. Reading it gives their defaults.
    for (const int ofCompetitors : {field::DisplayName, field::Subdomains, field::Mirrors})
        m_root->GetChild(field::Keywords)->GetChild(id)->Delete(ofCompetitors);
    return id;
}

int TProfileDocument::PutCompetitor(const TPhrase &competitor)
{
    return putPhrase(field::Competitors, competitor);
}

int TProfileDocument::PutLocation(const TLocation &location)
{
    return put(m_root->GetChild(field::Locations), location);
}

void TProfileDocument::RemoveKeyword(int id)
{
    m_root->GetChild(field::Keywords)->Delete(id);
    deselect(m_root, field::SelectedKeywords, id);
}

void TProfileDocument::RemoveLocation(int id)
{
    m_root->GetChild(field::Locations)->Delete(id);
    // SelectedEngines holds engines below 0 and locations above, so a location's id can't hit an
    // engine.
    deselect(m_root, field::SelectedEngines, id);
}

QList<TNamedProfile> TProfileDocument::Profiles(int report) const
{
    return readList<TNamedProfile>(profilesOf(m_root, report));
}

std::optional<TNamedProfile> TProfileDocument::Profile(int report, int id) const
{
    const Store profiles = profilesOf(m_root, report);
    return profiles->IsChild(id) ? std::optional(ReadProfile(profiles->GetChild(id))) : std::nullopt;
}

std::optional<TNamedProfile> TProfileDocument::CurrentProfile(int report) const
{
    const Store profiles = profilesOf(m_root, report), current = Profile_Default(profiles);
    return current ? std::optional(ReadProfile(current)) : std::nullopt;
}

TNamedProfile TProfileDocument::EnsureProfile(int report)
{
    // Adding a profile doesn't choose it, so the new one is made current as well. The caller gets
    // a copy; its changes reach the document through PutProfile().
    if (!CurrentProfile(report))
        SetCurrentProfile(report, PutProfile(report, {.Name = tr("Profile1")}));
    return *CurrentProfile(report);
}

int TProfileDocument::PutProfile(int report, const TNamedProfile &profile)
{
    return put(Profile_Init(m_root, report), profile);
}

void TProfileDocument::SetCurrentProfile(int report, int id)
{
    Profile_Init(m_root, report)->SetValue(field::CurrentProfile, id);
}

// CurrentProfile may go on naming the removed id. Profile_Default() doesn't find it then and takes
// the first profile.
void TProfileDocument::RemoveProfile(int report, int id)
{
    Profile_Init(m_root, report)->Delete(id);
}

void TProfileDocument::NoteChange(int selection, int id)
{
    for (const int report : childOf(m_root, field::Reports)->GetIds()) {
        const Store profiles = profilesOf(m_root, report);
        for (const auto &[number, profile] : profiles->slots()) {
            // Only a profile that already has a ChangeTime gets a new one; without it the profile
            // is left alone even if it selects the id.
            if (profile.child && profile.child->IsValue(field::ChangeTime) && childOf(profile.child, selection)->IsValue(id))
                profile.child->SetValue(field::ChangeTime, QDateTime::currentDateTime());
        }
    }
}

QList<TRankFilter> TProfileDocument::Filters() const
{
    return DefaultFilters() + readList<TRankFilter>(childOf(m_root, field::Filters));
}

int TProfileDocument::PutFilter(const TRankFilter &filter)
{
    return put(m_root->GetChild(field::Filters), filter);
}

// Adds the report's list if it is missing and hands it the saved count, so it belongs before any
// write to the list.
Store Profile_Init(const Store &document, int report)
{
    const Store profiles = document->GetChild(field::Reports)->GetChild(report);
    IdStore_Gen(profiles, std::max(1, profiles->GetValue(field::NextProfile).toInt()));
    return profiles;
}

Store Profile_Default(const Store &profiles)
{
    if (const int current = profiles->GetValue(field::CurrentProfile, -1).toInt(); profiles->IsChild(current))
        return profiles->GetChild(current);
    for (const auto &[id, slot] : profiles->slots()) {
        if (id >= 0 && slot.child)
            return slot.child;
    }
    return {};
}

TNamedProfile ReadProfile(const Store &stored)
{
    return readEntry<TNamedProfile>(stored);
}

// The profile's Id isn't written, since `stored` stands under its own. ChangeTime isn't among the
// fields and stays as it was.
void WriteProfile(const Store &stored, const TNamedProfile &profile)
{
    writeEntry(stored, profile);
}

} // namespace Posicore
