/*
 * Ties a selector control to the stored search profiles or filters of a project. SetProject()
 * reads the rows from the database and makes items of them; the control's events carry the user's
 * commands back to the database, and changed() tells the owner through OnChange. Item ids are the
 * database ids as text, so a row can be found again after its name has changed.
 */
#include "Allyscout/ProfileSelector.h"
#include "Allycore/Database.h"
#include "AllyscoutProfile/SearchProfile.h"
#include "JXSEDlg/Profframes.h"
#include "framework/contracts/Profframe.h"
#include "zqStSkinCtrls/Layouts.h"
#include <QScopedValueRollback>

using namespace Allycore;
using Profframe::IProfileItem;

namespace Allyscout {

static int imageOf(const IProfileItem &item)
{
    return item.Data.value("image", -1).toInt();
}

TNamedSelector::TNamedSelector(bool filters) : m_frame(JXSEDlg::NewSelector(filters))
{
    setLayout(zqStSkinCtrls::fill(zqStSkinCtrls::row({m_frame->GetControl()})));
    setFocusProxy(m_frame->GetControl());
    m_frame->Settings.LongestName = MaxName;
    m_frame->Events.OnChangeProfile = [this] { changed(); };
}

void TNamedSelector::SetProject(int projectId, const QString &wantedName)
{
    // Mutes changed() while the control is filled, so a caller that needs OnChange afterwards has
    // to raise it, as EditActive() does.
    const QScopedValueRollback filling(m_filling, true);
    m_project = projectId;
    m_frame->ClearProfiles();
    QString active;
    for (const TNamedRow &row : readRows()) {
        // Shipped rows go to group 0 and can't be edited, renamed or deleted; the user's own go to
        // group -1 and can.
        const bool own = !row.Shipped;
        *m_frame->NewItem() = {QString::number(row.Id), row.Name, {{"image", row.Image}, {"group", own ? -1 : 0}, {"edit", own}, {"rename", own}, {"delete", own}}};
        if (row.Name == wantedName)
            active = QString::number(row.Id);
    }
    m_frame->Initialize(active);
}

QString TNamedSelector::ActiveName() const
{
    const auto item = m_frame->GetActiveProfile();
    return item ? item->Name : QString();
}

// Looks the name up by id in the database, because at a rename the item already has its new name.
// Empty if the row is gone.
QString TNamedSelector::storedName(const QString &id) const
{
    for (const TNamedRow &row : readRows()) {
        if (row.Id == id.toInt())
            return row.Name;
    }
    return {};
}

void TNamedSelector::changed() const
{
    if (OnChange && !m_filling)
        OnChange();
}

TProfileSelector::TProfileSelector() : TNamedSelector(false)
{
    Profframe::IProfframeEvents &events = m_frame->Events;
    events.OnCreateProfile = [this](IProfileItem &item) { item.Id = QString::number(CreateProfile(item.Name, m_project, imageOf(item))); };
    events.OnEditProfile = [this](IProfileItem &item) {
        const bool saved = AllyscoutProfile::ProfileEditorShell(item.Name, m_project, this);
        if (m_frame->FindById(item.Id)) { // a new one isn't listed yet
            // An empty stored name means that the row has gone from the database, so the list is
            // read again with no wanted name.
            if (storedName(item.Id).isEmpty())
                SetProject(m_project, {});
            changed();
        }
        return saved;
    };
    events.OnRenameProfile = [this](IProfileItem &item) {
        RenameProfile(storedName(item.Id), item.Name, m_project, imageOf(item));
        changed();
    };
    events.OnSaveProfileAs = [this](IProfileItem &item) { item.Id = QString::number(SaveProfileAs(ActiveName(), item.Name, imageOf(item), m_project)); };
    events.OnDeleteProfile = [this](IProfileItem &item) {
        DeleteProfile(item.Name, m_project);
        // The deleted item is still counted here, so 1 means that it was the last.
        if (m_frame->ProfileCount() == 1) // no other becomes active
            changed();
    };
}

void TProfileSelector::EditActive()
{
    const QString name = ActiveName().isEmpty() ? tr("Profile1") : ActiveName();
    if (!LoadProfile(m_project, name)) // the list may be older than the database
        CreateProfile(name, m_project, -1);
    AllyscoutProfile::ProfileEditorShell(name, m_project, this);
    SetProject(m_project, name);
    changed();
}

TFilterSelector::TFilterSelector() : TNamedSelector(true)
{
    // The stored filter under the item's name and picture.
    const auto filterOf = [this](const QString &name, const IProfileItem &item) {
        // A name without a stored filter gives a default one, as for an item just made. Id, name
        // and picture come from the item in either case.
        TViewFilter filter = LoadFilter(m_project, name).value_or(TViewFilter());
        filter.Id = item.Id.toInt();
        filter.Name = item.Name;
        filter.Image = imageOf(item);
        return filter;
    };
    Profframe::IProfframeEvents &events = m_frame->Events;
    events.OnCreateProfile = [](IProfileItem &item) { item.Id = "0"; }; // it is stored when its editor is left with OK
    events.OnEditProfile = [=, this](IProfileItem &item) {
        TViewFilter filter = filterOf(item.Name, item);
        if (!AllyscoutProfile::EditFilter(m_project, filter, this))
            return false;
        // exchange() hands back the id from before: "0" marks an item just created, and changed()
        // is then left out; an edited filter with id 12 raises it.
        if (std::exchange(item.Id, QString::number(filter.Id)) != "0")
            changed();
        return true;
    };
    events.OnRenameProfile = [=, this](IProfileItem &item) {
        // Loads the filter under its old name and saves it under the new one with the same id, so
        // its other settings are kept.
        SaveFilter(m_project, filterOf(storedName(item.Id), item));
        changed();
    };
    events.OnSaveProfileAs = [=, this](IProfileItem &item) {
        item.Id = QString::number(SaveFilter(m_project, filterOf(ActiveName(), item)));
        item.Data = {{"image", imageOf(item)}}; // the copy of a shipped one is the user's
    };
    events.OnDeleteProfile = [this](IProfileItem &item) { DeleteFilter(m_project, item.Id.toInt()); };
}

} // namespace Allyscout
