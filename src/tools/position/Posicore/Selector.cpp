/*
 * Connects the selector frame with the profiles or filters of the stored document. The constructor
 * ties the frame's events to the commands; renaming, copying and deleting go through change, which
 * runs its work on the list that listOf finds in the document to be changed. Fill rebuilds the
 * items, and has to be called before any command because it sets the store and the report they
 * work on. OnChoose and OnEdit have to be set by the owner before the user can act.
 */
#include "Posicore/Selector.h"
#include "JXSECmn/Values.h"
#include "JXSEDlg/Profframes.h"
#include "framework/contracts/Profframe.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include <QPushButton>
#include <QScopedValueRollback>

using Profframe::IProfileItem;
using Store = Ref<zqDataStore::IIdStore>;

namespace Posicore {
namespace {

constexpr int FirstMark = 65537; // among the selector's pictures
constexpr int BuiltInGroup = -1000; // they stand below the user's own, in the order of their ids

// Those with a colour come first, then those with a picture.
void showMark(IProfileItem &item, int mark)
{
    // The picture number is the mark moved up by 65537, so mark 3 becomes 65540. storeName
    // reverses this.
    item.Data["image"] = mark < 0 ? -1 : mark + FirstMark;
    // Colours 0 to 15 give groups 32 down to 17, marks 65536 to 65551 give 15 down to 0, and all
    // else gives -1.
    item.Data["group"] = mark >= 0 && mark <= 15 ? 32 - mark : mark >= 65536 && mark <= 65551 ? 65551 - mark : -1;
}

void storeName(const Store &list, const IProfileItem &item)
{
    if (!list->IsChild(item.Id.toInt()))
        throw Exception(tr("\"%1\" has been deleted in another window.").arg(item.Name));
    const Store entry = list->GetChild(item.Id.toInt());
    entry->SetValue(field::Text, item.Name);
    // Without a picture the data holds -1, or nothing, which reads as 0. Both end below -1 after
    // the subtraction and are raised to -1, no mark.
    entry->SetValue(field::Mark, qMax(-1, item.Data.value("image").toInt() - FirstMark));
}

} // namespace

TSelector::TSelector(Kind kind) : m_kind(kind), m_frame(JXSEDlg::NewSelector(kind == Filters))
{
    Profframe::IProfframeEvents &events = m_frame->Events;
    events.OnChangeProfile = [this] {
        if (!m_filling)
            OnChoose(m_frame->GetActiveId().toInt());
    };
    events.OnCreateProfile = [](IProfileItem &item) { item.Id = "0"; }; // it is stored when its editor is left with OK
    events.OnEditProfile = [this](IProfileItem &item) {
        const int before = item.Id.toInt();
        // OnEdit stores the content itself. For a new item it gives the new id, under which only
        // the name and the mark still have to be stored; an existing one is announced through
        // OnChoose, as its content may have changed.
        const auto id = OnEdit(before, item.Name);
        if (id && !before) {
            item.Id = QString::number(*id);
            change([&](const Store &list, auto &) { storeName(list, item); });
        } else if (id) {
            OnChoose(*id);
        }
        return id.has_value();
    };
    events.OnRenameProfile = [this](IProfileItem &item) {
        change([&](const Store &list, auto &) { storeName(list, item); });
        OnChoose(item.Id.toInt());
    };
    events.OnSaveProfileAs = [this](IProfileItem &item) {
        change([&](const Store &list, TProfileDocument &document) {
            // The id must be set before storeName, which finds the entry by it. Copying and naming
            // happen in one change of the document.
            item.Id = QString::number(copyCurrent(document));
            storeName(list, item);
        });
    };
    events.OnDeleteProfile = [this](IProfileItem &item) { change([&](const Store &list, auto &) { list->Delete(item.Id.toInt()); }); };
}

QWidget *TSelector::Control() const
{
    return m_frame->GetControl();
}

Store TSelector::listOf(const TProfileDocument &document) const
{
    return m_kind == Filters ? document.Root()->GetChild(field::Filters) : Profile_Init(document.Root(), m_report);
}

void TSelector::change(const std::function<void(const Store &list, TProfileDocument &)> &work) const
{
    m_store->ProfileChange([&](TProfileDocument &document) { work(listOf(document), document); });
}

int TSelector::copyCurrent(TProfileDocument &document) const
{
    const int current = m_frame->GetActiveId().toInt();
    if (m_kind == Profiles) {
        // An empty profile is stored first to get an id, then filled from the current one. If the
        // current one is gone, the copy stays empty.
        const Store profiles = listOf(document), copy = profiles->GetChild(document.PutProfile(m_report, {}));
        if (profiles->IsChild(current))
            copy->Assign(profiles->GetChild(current)); // also what isn't chosen now, as an engine's locations
        return copy->GetId();
    }
    TRankFilter copy;
    for (const TRankFilter &filter : document.Filters()) {
        if (filter.Id == current)
            copy = filter;
    }
    // Without its id the copy is stored as a new filter. This also makes a filter of the user's
    // own from a built-in one.
    copy.Id = 0;
    return document.PutFilter(copy);
}

void TSelector::Fill(const TProjectStore &store, const TProfileDocument &document, int report, int current)
{
    // Filling may make the frame report a change of profile, which must not reach OnChoose. The
    // rollback clears the flag on every way out, also by an exception.
    const QScopedValueRollback filling(m_filling, true);
    m_store = store;
    m_report = report;
    m_frame->ClearProfiles();
    const Store list = listOf(document);
    const auto add = [&](int id, const QString &name) {
        const auto item = m_frame->NewItem();
        *item = {QString::number(id), name};
        if (list->IsChild(id))
            showMark(*item, JXSECmn::VarToInt(list->GetChild(id)->GetValue(field::Mark), -1));
        return item;
    };
    if (m_kind == Profiles) {
        for (const TNamedProfile &profile : document.Profiles(report))
            add(profile.Id, profile.Name);
    } else {
        for (const TRankFilter &filter : document.Filters()) {
            const auto item = add(filter.Id, filter.Name);
            // Filter -1 gets group -1001 and filter -2 gets -1002, below the -1 that showMark
            // gives to items without a mark.
            if (filter.Id < 0)
                item->Data = {{"group", BuiltInGroup + filter.Id}, {"image", filter.Icon}, {"rename", false}, {"delete", false}};
        }
    }
    // The last item can't be deleted, so the selector is not emptied by the user.
    m_frame->Settings.ActionEnabled[Profframe::paDelete] = m_frame->ProfileCount() > 1;
    m_frame->Initialize(QString::number(current));
}

} // namespace Posicore
