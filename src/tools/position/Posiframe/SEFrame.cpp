// The page of search engines and their locations.
#include "JXSECmn/Engines.h"
#include "Pickframe/Pickframe.h"
#include "Posicore/scan/uZaraziCheckLocation.h"
#include "Posiframe/Favorites.h"
#include "Posiframe/Posiframe.h"
#include "core/Coreinst.h"
#include "platform/threads/Sync.h"
#include "zqDialogUtils/Waiting.h"
#include "zqStSkinCtrls/Layouts.h"

using namespace Qt::StringLiterals;
using Pickframe::IFrameItem;
using Pickframe::TFavoriteAction;
using zqDataStore::IIdStore;

namespace Posiframe {
namespace {

// The numbers are the keys of the values in an engine's entry, so they can't be renumbered freely.
enum EngineField { efName = 0, efHint = 1, efImage = 2, efLanguage = 4, efCountry = 5, efGroup = 6, efTakesLocation = 7 };
// These codes are also written into the "groupby.columns" option and come back as text in the
// change_group event. The two places must agree.
enum Grouping { ByEngine = 1, ByCountry, ByLanguage };
// With 14 engines the list stays plain; from 15 on it gets the filter, the favorites, the choice
// of grouping and collapsed groups.
constexpr int mostWithoutFilter = 14;
// Engine ids in the order in which they are to stand at the top; leadingRank() uses their
// position.
constexpr std::array leading{-1604, -1415, -1381};

int engineOf(const IFrameItem &item)
{
    return item.Id.toInt();
}

// Gives 0 to 2 for the leading engines and 3, the size of the array, for all others, which
// therefore compare as equal.
int leadingRank(int engine)
{
    return int(std::ranges::find(leading, engine) - leading.begin());
}

// The state is split: the rows of the list hold the check marks, m_choice holds the locations, and
// Save() joins the two. Whatever changes a location must update m_choice and then the row, through
// showLocations().
class TSEFrame : public TSetupFrame
{
public:
    explicit TSEFrame(const TSetupParams &params);

    void Save(Posicore::TProfileDocument &, const Ref<IIdStore> &profile) override;
    QStringList CheckedNames() const override;
    bool CheckedOnly() const override { return m_list->GetShowOnlyChecked(); }
    void SetCheckedOnly(bool only) override { m_list->SetShowOnlyChecked(only); }
    bool EditLocations(int engine) override;

private:
    void option(const char *name, const QVariant &value) { m_list->SetValue(u"option://"_s + name, value); }
    QString info(int engine, EngineField field) const { return m_engines->GetChild(engine)->GetValue(field).toString(); }
    void setOptions();
    void addRows();
    void connectList();
    void groupBy(int grouping, const QList<IFrameItem *> &items);
    void showLocations(IFrameItem &item, const TEngineLocations &from);
    void favoriteAction(const TFavoriteAction &action);
    void verify(const QList<JXSEJobCmn::TSELocation> &added);

    const TSetupParams m_params;
    const Ref<IIdStore> m_engines;
    QMap<int, TEngineChoice> m_choice; // the check marks are the list's
    // `m_organized` is the working copy while the favorites are being organized. It replaces
    // `m_favorites` only when the user accepts.
    TFavorites m_favorites = TFavorites::Load(), m_organized;
    Pickframe::IPickframe *m_list;
    QMap<int, IFrameItem *> m_rows;
    QString m_firstGroup;
};

TSEFrame::TSEFrame(const TSetupParams &params)
    : m_params(params), m_engines(JXSECmn::getSesPlug(params.SePluginId)),
      m_list(core::manager<Pickframe::IPickframeFactory>(u"Pickframe"_s)->CreateFrame())
{
    // Has to come before addRows(), which takes the locations for the captions from m_choice.
    if (params.Profile)
        m_choice = ReadEngines(params.Profile);
    setLayout(zqStSkinCtrls::fill(zqStSkinCtrls::column({m_list})));
    setOptions();
    addRows();
    m_list->SetFavorites(m_favorites.Lines());
    connectList();
    m_list->Initialize();
    QStringList checked;
    for (const auto &[engine, choice] : m_choice.asKeyValueRange()) {
        if (choice.Checked)
            checked += QString::number(engine);
    }
    // Engines of the profile that have no row may be among these ids; their marks stay in m_choice
    // for Save(). No change is reported to the owner here, as OnChange can't be set before the
    // constructor ends.
    m_list->SetChecked(checked);
    setFocusProxy(findChild<QWidget *>("SelectTree"));
}

void TSEFrame::setOptions()
{
    const bool many = m_engines->GetCount() > mostWithoutFilter;
    option("imagelist", QVariant::fromValue(JXSECmn::getSesImages()));
    option("init.sort", 1);
    option("select.mode", m_params.OneEngine ? 3 : 2);
    option("groups.expanded", !many);
    option("show.favorites", many);
    if (many) {
        option("filter.show", true);
        option("filter.text", tr("Search the list of SEs"));
        // The keys 1 to 3 are the values of Grouping.
        option("groupby.columns", u"\"1=%1\",\"2=%2\",\"3=%3\""_s.arg(tr("Group by search engine"), tr("Group by country"), tr("Group by language")));
    }
}

void TSEFrame::addRows()
{
    for (const int engine : m_engines->GetIds()) {
        IFrameItem &item = *(m_rows[engine] = m_list->NewItem());
        item.Id = QString::number(engine);
        item.Values = {{u"image"_s, info(engine, efImage)}, {u"hint"_s, info(engine, efHint)}};
        // The link appears only if the page allows locations and the engine takes them.
        if (m_params.Locations && m_engines->GetChild(engine)->GetValue(efTakesLocation).toBool())
            item.Values[u"c_action_link"_s] = tr("Set location");
        // value() returns a default choice for an engine that the profile doesn't have, without
        // adding it to m_choice.
        showLocations(item, m_choice.value(engine).From);
    }
    groupBy(ByEngine, m_rows.values());
}

void TSEFrame::connectList()
{
    m_list->SetMethod(u"events://onchange"_s, std::function([this] { changed(); }));
    // The list's own result is kept unless the ranks differ in the first column. Ranks 0 and 2
    // give -2; two engines outside the leading ones give 3 - 3 = 0, and the usual order holds.
    m_list->SetMethod(u"events://item_compare"_s, std::function([](const IFrameItem &a, const IFrameItem &b, int column, int, int &result) {
        if (const int order = leadingRank(engineOf(a)) - leadingRank(engineOf(b)); order && column == 0)
            result = order;
    }));
    // Gives -1 if only `a` is the first group and 1 if only `b` is. When grouping by engine the
    // first group is the empty name, so the rows without a group come first.
    m_list->SetMethod(u"events://group_compare"_s, std::function([this](const QString &a, const QString &b, int, int, int &result) {
        if (const int order = !b.compare(m_firstGroup, Qt::CaseInsensitive) - !a.compare(m_firstGroup, Qt::CaseInsensitive))
            result = order;
    }));
    m_list->SetMethod(u"events://change_group"_s,
        std::function([this](const QString &code, const QList<IFrameItem *> &items) { groupBy(code.toInt(), items); }));
    m_list->SetMethod(u"events://action_click"_s, std::function([this](IFrameItem &item) { EditLocations(engineOf(item)); }));
    m_list->SetMethod(u"events://fav_action"_s, std::function([this](const TFavoriteAction &action) { favoriteAction(action); }));
    // With the name of a favorite the row shows the locations in the working copy of that
    // favorite, otherwise those of the profile.
    m_list->SetMethod(u"events://item_query"_s, std::function([this](IFrameItem &item, const QString &favorite) {
        const int engine = engineOf(item);
        showLocations(item, favorite.isEmpty() ? m_choice.value(engine).From : m_organized[favorite].Locations.value(engine));
    }));
}

// Sets everything that depends on the grouping: the columns, each row's group, the group that
// sorts first and the place of the view's settings. It runs once for all rows at the start and
// again whenever the user picks another grouping.
void TSEFrame::groupBy(int grouping, const QList<IFrameItem *> &items)
{
    const bool grouped = grouping != ByEngine
        || (m_engines->GetCount() > mostWithoutFilter && m_params.SePluginId != Posicore::toolIndexation);
    const EngineField group = grouping == ByCountry ? efCountry : grouping == ByLanguage ? efLanguage : efGroup;
    QStringList captions{tr("Search engine")};
    for (const auto &[field, caption] : {std::pair(efCountry, tr("Country")), {efLanguage, tr("Language")}}) {
        // The field that makes the groups gets no column. The others are numbered by the captions
        // so far: by country, language becomes column 1; by engine, country is 1 and language is
        // 2.
        if (field == group)
            continue;
        for (IFrameItem *item : items)
            item->Values[u"column%1_data"_s.arg(captions.size())] = info(engineOf(*item), field);
        captions += caption;
    }
    // Counted in a pass of its own, because the next loop needs the final size of a group at its
    // first row.
    QHash<QString, int> sizes;
    for (const IFrameItem *item : items)
        ++sizes[info(engineOf(*item), group)];
    for (IFrameItem *item : items) {
        // Most people want the leading engines themselves, not all of their editions; and one engine needs no group of its name.
        const QString name = info(engineOf(*item), group);
        const bool alone = grouping == ByEngine && (leadingRank(engineOf(*item)) < int(leading.size()) || sizes[name] == 1);
        item->Values[u"group"_s] = grouped && !alone ? name : QString();
    }
    // Compared with the group names in group_compare, so it must be the text that the engines'
    // entries use.
    m_firstGroup = grouping == ByCountry ? tr("International") : grouping == ByLanguage ? u"English"_s : QString();
    // Gives a quoted list such as "Search engine","Country","Language".
    option("column.names", u'"' + captions.join(u"\",\""_s) + u'"');
    option("columns.width", u"230,110,110"_s);
    option("ui", u"Zarazi\\Profile\\SE\\"_s + (grouping == ByCountry ? "Country" : grouping == ByLanguage ? "Language" : "SE"));
}

// Any state but lsApplied marks the row, even if just one of several locations has it. The empty
// value clears a mark from an earlier call.
void TSEFrame::showLocations(IFrameItem &item, const TEngineLocations &from)
{
    item.Caption = from.Caption(info(engineOf(item), efName));
    const bool refused = std::ranges::any_of(from.Locations, [](const Posicore::TLocation &each) {
        return Posicore::SeLocationInfo()->getState(each.Engine, each.Text) != JXSEJobCmn::lsApplied;
    });
    item.Values[u"c_action_link_err"_s] = refused ? u"1"_s : QString();
}

// Works on a copy, so a cancelled dialog leaves m_choice alone. An engine without a row is turned
// down before the dialog opens. The row is updated after verify(), since showLocations() asks for
// the state of each location.
bool TSEFrame::EditLocations(int engine)
{
    const TEngineLocations before = m_choice.value(engine).From;
    TEngineLocations from = before;
    if (!m_rows.contains(engine) || !EditSeLocations(engine, from))
        return false;
    m_choice[engine].From = from;
    verify(from.AddedSince(before));
    showLocations(*m_rows[engine], from);
    m_list->Refresh();
    changed();
    return true;
}

// Returns only when the check has reported its end. "Skip" merely asks it to stop, and the wait
// goes on until OnFinish sets the event. The event is declared before the check that refers to it,
// so it is destroyed after it.
void TSEFrame::verify(const QList<JXSEJobCmn::TSELocation> &added)
{
    if (added.isEmpty())
        return;
    platform::Event finished(platform::Event::Manual);
    Posicore::TCheckSeLocation check;
    check.OnFinish = [&] { finished.set(); };
    const zqDialogUtils::TWaiting waiting(*this, tr("Verifying the specified locations...\nPlease wait."), tr("Skip"), [&] { check.Stop(); });
    check.Start({m_params.ProjectDb, m_params.Report, m_params.ProfileId}, added);
    platform::waitFor(finished);
}

void TSEFrame::favoriteAction(const TFavoriteAction &action)
{
    switch (action.kind) {
    case TFavoriteAction::Opened: m_organized = m_favorites; break;
    case TFavoriteAction::Accepted: // they are no part of the profile: cancelling that doesn't lose them
        m_favorites = m_organized;
        m_favorites.SetLines(m_list->GetFavorites());
        m_favorites.Save();
        break;
    case TFavoriteAction::Cancelled: break;
    case TFavoriteAction::Renamed: m_organized[action.name].Name = action.newName; break;
    case TFavoriteAction::Deleted: m_organized.Remove(action.name); break;
    case TFavoriteAction::LinkClicked: {
        const int engine = engineOf(*action.item);
        if (TEngineLocations from = m_organized[action.name].Locations.value(engine); EditSeLocations(engine, from))
            showLocations(*action.item, m_organized[action.name].Locations[engine] = from);
        break;
    }
    case TFavoriteAction::Applied:
        // Applying a favorite replaces the locations of all engines, also of those it doesn't
        // contain. If the page doesn't allow locations, m_choice stays empty.
        m_choice.clear();
        for (const auto &[engine, from] : m_favorites[action.name].Locations.asKeyValueRange()) {
            if (m_params.Locations)
                m_choice[engine].From = from;
        }
    }
}

void TSEFrame::Save(Posicore::TProfileDocument &, const Ref<IIdStore> &profile)
{
    // WriteEngines() clears the old selection, so engines without a row must be passed along or
    // they would be lost. With a single engine to choose, they are left out on purpose and only
    // the rows count.
    QMap<int, TEngineChoice> choice; // with the engines that just now aren't offered
    if (!m_params.OneEngine)
        choice = m_choice;
    // For engines with a row, the mark comes from the list, because the one in m_choice is as old
    // as the last read.
    for (const auto &[engine, row] : m_rows.asKeyValueRange())
        choice[engine] = {row->Checked, m_choice.value(engine).From};
    WriteEngines(profile, choice);
}

QStringList TSEFrame::CheckedNames() const
{
    QStringList names;
    for (const auto &[engine, row] : m_rows.asKeyValueRange()) {
        if (!row->Checked)
            continue;
        const TEngineLocations from = m_choice.value(engine).From;
        // An engine can give several names: with the default location and two others there are
        // three.
        if (from.Default)
            names += info(engine, efName);
        for (const Posicore::TLocation &location : from.Locations)
            names += location.Caption;
    }
    return names;
}

} // namespace

TSetupFrame *NewSesFrame(const TSetupParams &params)
{
    return new TSEFrame(params);
}

} // namespace Posiframe
