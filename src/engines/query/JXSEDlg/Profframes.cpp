/*
 * Ties a selector control to the rows of one PROFILE group. The control's events store, rename,
 * copy or delete rows, while StartUp reads the group, settles which row is active and fills the
 * control's list anew. m_active is that row as it was last read, and m_filling keeps the control's
 * change event from starting another fill meanwhile. StartUp has to come before the other
 * commands, as it sets the group that they read and write, and OnEdit has to be set before
 * anything is edited.
 */
#include "JXSEDlg/Profframes.h"
#include "JXSECmn/Frames.h"
#include "JXSECmn/Projects.h"
#include "JXSECmn/SeData.h"
#include "JXSECmn/Values.h"
#include "framework/contracts/Profframe.h"
#include "platform/objects/Text.h"
#include <QPushButton>
#include <QScopedValueRollback>

using namespace JXSECmn;
using Profframe::IProfileItem;

namespace JXSEDlg {
namespace {

// The selector's numbers for the first colour and the first picture, and ours for the latter.
constexpr int FirstColor = 65537, FirstPicture = FirstColor + 65536, FirstPictureMark = 256;
// Longer names are cut to this length before they are stored.
constexpr int LongestName = 252;

// Marks below 256 are colours, those from 256 on are pictures: 3 becomes 65540, and 258 becomes
// 131075. A negative mark means no image.
int imageOf(int mark)
{
    return mark < 0 ? -1 : mark < FirstPictureMark ? FirstColor + mark : FirstPicture + mark - FirstPictureMark;
}

int markOf(const IProfileItem &item)
{
    // The reverse of imageOf: 131075 gives 258 again. An item without an image falls below
    // FirstColor and gets the mark -1.
    const int image = item.Data.value("image", -1).toInt();
    return image < FirstColor ? -1 : image < FirstPicture ? image - FirstColor : image - FirstPicture + FirstPictureMark;
}

void storeName(const TProfileRow &row)
{
    // Name and picture are written here and not by Store, which for an existing row changes its
    // data alone.
    const auto database = ToolDatabase("SEDATA");
    execute(*database, "UPDATE DESCRIPTION_NAME SET NAME = :NAME WHERE ID = :ID", {{"ID", row.Id}, {"NAME", row.Name.left(LongestName)}});
    execute(*database, "UPDATE DESCRIPTION_IMAGE SET IMAGE = :IMAGE WHERE ID = :ID", {{"ID", row.Id}, {"IMAGE", row.Image}});
}

} // namespace

Ref<Profframe::IProfframe> NewSelector(bool filters)
{
    const auto frame = NewProfframe();
    if (!frame)
        throw Exception(tr("The selector of profiles is not installed."));
    const std::pair<const char *, QString> headers[] = {{"create", filters ? tr("Create new filter") : tr("Create new profile")},
        {"rename", filters ? tr("Rename filter...") : tr("Rename profile")}, {"saveas", filters ? tr("Save filter...") : tr("Save profile")}};
    frame->Settings.ProfileCaption = filters ? tr("filter") : tr("profile");
    frame->Settings.DefCaption = filters ? tr("Filter") : tr("Profile");
    for (const auto &[dialog, header] : headers) {
        frame->Params[QString(R"(\\data\%1\caption)").arg(dialog)] = frame->Settings.DefCaption;
        frame->Params[QString(R"(\\data\%1\header)").arg(dialog)] = header;
    }
    frame->GetControl()->setObjectName(filters ? "btnFilter" : "btnProfile");
    return frame;
}

TProfframe::TProfframe(Kind kind) : m_frame(NewSelector(kind == Filters)), m_kind(kind)
{
    Profframe::IProfframeEvents &events = m_frame->Events;
    events.OnChangeProfile = [this] {
        // Filling the list can raise this event too; without the check StartUp would be entered
        // again from within itself.
        if (!m_filling)
            activate(m_frame->GetActiveId().toInt());
    };
    events.OnCreateProfile = [](IProfileItem &item) { item.Id = "0"; }; // it is stored when its editor is left with OK
    events.OnEditProfile = [this](IProfileItem &item) {
        const TProfileRow row = rowOf(item);
        const auto id = OnEdit(row);
        // A stored row is read again through activate, so that the list and m_active follow the
        // edit. A new one only hands its id to the item, in place of the "0" it was created with.
        if (id && row.Id)
            activate(*id);
        else if (id)
            item.Id = QString::number(*id);
        return id.has_value();
    };
    events.OnRenameProfile = [this](IProfileItem &item) {
        // The name has to be stored before activate, which reads the rows back from the database.
        storeName(rowOf(item));
        activate(item.Id.toInt());
    };
    events.OnSaveProfileAs = [this](IProfileItem &item) {
        // Without an Id, Store makes a new row. Its name and picture come from the item, its data
        // from the active row as StartUp last read it.
        item.Id = QString::number(Store({.Name = item.Name, .Data = m_active.Data, .Image = markOf(item)}));
        // The copy is stored by now, and the editor's answer isn't used: leaving it without a
        // change keeps the copy.
        if (m_kind == Filters) // a copy is made to be changed
            OnEdit(rowOf(item));
    };
    events.OnDeleteProfile = [](IProfileItem &item) {
        execute(*ToolDatabase("SEDATA"), "DELETE FROM DESCRIPTION WHERE ID = :ID", {{"ID", item.Id.toInt()}});
    };
}

TProfframe::~TProfframe() = default;

QWidget *TProfframe::Control() const
{
    return m_frame->GetControl();
}

QList<TProfileRow> TProfframe::readRows() const
{
    TFib fib("SEDATA");
    const TFibOpen open(fib);
    QList<TProfileRow> rows;
    // The order by ID decides which row is the first, and so which one StartUp falls back on.
    for (fib.QueryBegin("SELECT ID, NAME, PROFILEDATA, IMAGE FROM PROFILE WHERE PROFILENAME = :PROFILENAME ORDER BY ID", m_group); fib.Next();)
        rows.append({fib.Field("ID").toInt(), fib.Field("NAME").toString(), fib.Field("PROFILEDATA").toString(), VarToInt(fib.Field("IMAGE"), -1)});
    return rows;
}

// The row with the data as they are stored now: another window may have changed them.
TProfileRow TProfframe::rowOf(const IProfileItem &item) const
{
    const QList<TProfileRow> rows = readRows();
    const auto stored = std::ranges::find(rows, item.Id.toInt(), &TProfileRow::Id);
    // Name and picture are the item's, which a rename has just changed there; only the data come
    // from the table. An id that isn't stored, such as 0, gets empty data.
    return {item.Id.toInt(), item.Name, stored == rows.end() ? QString() : stored->Data, markOf(item)};
}

int TProfframe::Store(const TProfileRow &row) const
{
    TFib fib("SEDATA");
    const TFibOpen open(fib);
    // For an existing row the name and image in the argument are ignored. For a new one the id
    // comes from the procedure's result.
    if (row.Id)
        fib.QueryExec("UPDATE PROFILE SET PROFILEDATA = :DATA WHERE ID = :ID", row.Data, row.Id);
    else
        fib.QueryExec("EXECUTE PROCEDURE INSERTPROFILE_PROC(:NAME, :PROFILENAME, :DATA, :IMAGE)",
                      row.Name.left(LongestName), m_group, row.Data, row.Image);
    fib.Commit();
    return row.Id ? row.Id : fib.Field("ID").toInt();
}

bool TProfframe::IsOutdated() const
{
    const QList<TProfileRow> rows = readRows();
    // With equal counts, finding each stored id in the control is enough to show that the two sets
    // match. Changed names or data aren't noticed.
    return rows.size() != m_frame->ProfileCount()
        || !std::ranges::all_of(rows, [this](const TProfileRow &row) { return bool(m_frame->FindById(QString::number(row.Id))); });
}

void TProfframe::StartUp(const QString &group, int wantedId)
{
    // Reset on leaving in any way, also when the database throws; otherwise the control's choices
    // would be ignored from then on.
    const QScopedValueRollback filling(m_filling, true);
    // Set before anything is read, since readRows and Store take the group from here.
    m_group = group;
    QList<TProfileRow> rows = readRows();
    if (rows.isEmpty() && m_kind == Filters) {
        // Read again afterwards, because the new row's id is given by the database.
        Store({.Name = tr("Filter1")});
        rows = readRows();
    }
    const QString activeKey = group + "Active";
    const int remembered = ReadDataStoreStr(activeKey).toInt();
    m_active = rows.value(0);
    // The later match wins. With rows 3, 5 and 8, remembered 5 and wanted 8, the active one is 8;
    // if 8 is gone it is 5, and if both are gone it stays 3. An empty list leaves the default row
    // with id 0.
    for (const int id : {remembered, wantedId}) {
        if (const auto found = std::ranges::find(rows, id, &TProfileRow::Id); found != rows.end())
            m_active = *found;
    }
    if (remembers() && m_active.Id != remembered)
        WriteDataStoreStr(activeKey, m_active.Id);

    m_frame->ClearProfiles();
    for (const TProfileRow &row : std::as_const(rows))
        *m_frame->NewItem() = {QString::number(row.Id), row.Name, {{"image", imageOf(row.Image)}}};
    // The last row can't be deleted, so a group that has had rows keeps one to be active.
    m_frame->Settings.ActionEnabled[Profframe::paDelete] = rows.size() > 1;
    m_frame->Initialize(QString::number(m_active.Id));
    // An empty list still lets the full selector create its first profile, but a control that only
    // chooses has nothing to offer.
    Control()->setEnabled(remembers() || !rows.isEmpty());
}

void TProfframe::activate(int id)
{
    // The callback runs after StartUp has returned, so it sees the new active row and m_filling is
    // reset. Callers of StartUp itself get no callback.
    StartUp(m_group, id);
    if (OnAfterProfileChange)
        OnAfterProfileChange();
}

void TProfframe::EditActive()
{
    const auto item = m_frame->GetActiveProfile();
    // With nothing active the row has id 0, which Store takes as a new one.
    if (const auto id = OnEdit(item ? rowOf(*item) : TProfileRow{.Name = tr("Profile1")}))
        activate(*id);
}

TMiniProfframe::TMiniProfframe()
{
    m_frame->Settings.ActionVisible.fill(false);
}

} // namespace JXSEDlg
