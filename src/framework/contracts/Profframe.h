#pragma once
// A button that shows the current one of a tool's named profiles and opens the menu of all, with the commands Edit, New, Rename,
// Save as and Delete. The tool keeps the profiles and follows what the user does:
//
//     m_profiles = core::manager<IProfframeFactory>("Profframe")->CreateFrame();
//     layout->addWidget(m_profiles->GetControl());
//     m_profiles->Params[uR"(\\data\create\header)"_s] = tr("Create new profile");
//     m_profiles->Events.OnChangeProfile = [this] { show(m_profiles->GetActiveId()); };
//     m_profiles->Events.OnCreateProfile = [this](IProfileItem &profile) { profile.Id = store(profile.Name); };
//     for (const Stored &each : stored) {
//         const auto profile = m_profiles->NewItem();
//         profile->Id = each.id;
//         profile->Name = each.name;
//     }
//     m_profiles->Initialize(lastId);
//
// Main thread only.
#include "platform/objects/Interface.h"
#include <QVariantMap>
#include <array>
#include <functional>

class QPushButton;

namespace Profframe {

enum TProfileAction { paEdit, paCreate, paRename, paSaveAs, paDelete };

struct IProfileItem
{
    QString Id{}, Name{};
    // The tool's own values, which a copy gets as well, and these of the frame:
    //   "edit", "create", "rename", "saveas", "delete"   the command can be used while the profile is the current one (true)
    //   "group"   higher ones come first (-1); in a group those with pictures, then by name
    //   "image"   65537 + mark, where marks are 0 to 15 (colors) and 65536 to 65551 (pictures), or a picture's name (-1)
    //   "hint"    tool tip
    QVariantMap Data{};
};

struct IProfframeSettings
{
    QString ProfileCaption, DefCaption; // "profile": its word in commands; "Profile": the button's text without one
    int LongestName = 252;
    std::array<bool, 5> ActionVisible{true, true, true, true, true}, ActionEnabled = ActionVisible; // by TProfileAction
};

// A command without a handler can't be used. What a handler throws takes the command back.
struct IProfframeEvents
{
    std::function<void()> OnChangeProfile{};                     // by the user, or by Initialize()
    std::function<bool(IProfileItem &profile)> OnEditProfile{};  // false: cancelled, which drops a new profile
    std::function<void(IProfileItem &profile)> OnCreateProfile{}; // gives it its id; OnEditProfile follows
    std::function<void(IProfileItem &profile)> OnRenameProfile{};
    std::function<void(IProfileItem &profile)> OnSaveProfileAs{}; // a copy of the current one: gives it its id
    std::function<void(IProfileItem &profile)> OnDeleteProfile{};
};

class IProfframe : public virtual IInterface
{
public:
    static constexpr Iid<IProfframe> iid{"{F91CC29F-2BD5-43A6-AE44-18C7C52BE314}"};

    IProfframeSettings Settings; // before Initialize(); what concerns the commands at any time
    IProfframeEvents Events;
    // Texts of the dialogs for names: \\data\create\caption, …\header, …\info, …\helpcontext, the same for `rename` and `saveas`.
    // \\options\use_images: the user can choose a picture as well (true).
    QVariantMap Params;

    virtual QPushButton *GetControl() = 0; // goes with the frame

    virtual Ref<IProfileItem> NewItem() = 0; // on the menu after Initialize()
    virtual void ClearProfiles() = 0;
    virtual void Initialize(const QString &activeId) = 0; // an unknown one: the first profile. Throws for a profile without id
    virtual int ProfileCount() const = 0;
    virtual Ref<IProfileItem> FindById(const QString &id) const = 0;

    virtual Ref<IProfileItem> GetActiveProfile() const = 0; // or none
    virtual QString GetActiveId() const = 0;
    virtual void SetActiveId(const QString &id) = 0; // raises no event; an unknown id: none
};

class IProfframeFactory : public virtual IInterface
{
public:
    static constexpr Iid<IProfframeFactory> iid{"{4F3FF881-EE85-4B06-91D8-93E316CDD8FD}"};
    virtual Ref<IProfframe> CreateFrame() = 0;
};

} // namespace Profframe
