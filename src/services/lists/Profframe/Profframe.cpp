/*
 * Shows a button whose menu lists the profiles, with the active one checked, and the commands to
 * edit, create, rename, copy and delete them. The caller fills the list through NewItem() and
 * calls Initialize(), which sorts it and picks the active profile; add() and rename() keep that
 * order afterwards. The commands leave the work on a profile to the functions in Events and then
 * bring the list, the active profile and the button in line. Such a function may let go of the
 * frame or refill its list, so the code around the calls holds references of its own.
 */
#include "framework/contracts/Profframe.h"
#include "Profframe/Names.h"
#include "Profframe/ProfileDialog.h"
#include "core/Corebase.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/Pictures.h"
#include "zqdlgs/TypedText.h"
#include <QMenu>
#include <QPointer>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace Profframe {

QString MakeUnique(const QString &name, const QSet<QString> &taken)
{
    static const QRegularExpression numbered(uR"(^(.*?)\s*(?:\((\d{1,9})\)\s*)?$)"_s);
    const auto parts = numbered.match(name);
    const QString stem = parts.captured(1).isEmpty() ? QString() : parts.captured(1) + u' ';
    QString unique = name;
    // Counting goes on from the number in the name: with "Main (2)" taken, the stem is "Main " and
    // "Main (3)" is tried next, while "Main" starts with 1. At most nine digits are read as a
    // number, so adding 1 can't overflow.
    for (int i = parts.captured(2).toInt() + 1; taken.contains(unique.toCaseFolded()); ++i)
        unique = stem + u"(%1)"_s.arg(i);
    return unique;
}

namespace {

using Item = Ref<IProfileItem>;

bool comesBefore(const Item &a, const Item &b)
{
    // A greater group number stands first: 2 becomes -2, 0 stays 0, and a missing group, taken as
    // -1, becomes 1 and goes behind both. Within a group those with an image lead, then the name
    // decides.
    const auto key = [](const IProfileItem &profile) {
        return std::tuple(-profile.Data.value(u"group"_s, -1).toInt(), !HasImage(profile), profile.Name.toCaseFolded());
    };
    return key(*a) < key(*b);
}

QString caption(const IProfileItem &profile)
{
    // A single & would mark a shortcut key in a button or menu, so "R&D" is passed as "R&&D".
    return QString(profile.Name).replace(u'&', u"&&"_s);
}

// A QObject so that nothing reaches a frame that is gone.
class TProfframe : public QObject, public Object<IProfframe>
{
public:
    TProfframe();
    ~TProfframe() override;

    QPushButton *GetControl() override { return m_button; }
    Item NewItem() override { return m_items.emplace_back(std::make_shared<IProfileItem>()); }
    void ClearProfiles() override;
    void Initialize(const QString &activeId) override;
    int ProfileCount() const override { return int(m_items.size()); }
    Item FindById(const QString &id) const override;
    Item GetActiveProfile() const override { return m_active; }
    QString GetActiveId() const override { return m_active ? m_active->Id : QString(); }
    void SetActiveId(const QString &id) override;

private:
    bool isEnabled(TProfileAction action) const;
    void fillMenu();
    void refresh();
    void select(const Item &profile);
    void add(const Item &profile);

    bool askName(IProfileItem &profile, const QString &use);
    QString whyNotName(const QString &name, const IProfileItem &profile) const;
    void execute(TProfileAction action);
    void create();
    void rename();
    void saveAs();
    void remove();

    QPointer<QPushButton> m_button; // belongs to its window too
    QMenu *m_menu;
    std::vector<Item> m_items;
    Item m_active;
};

TProfframe::TProfframe() : m_menu(new QMenu)
{
    Settings.ProfileCaption = tr("profile");
    Settings.DefCaption = tr("Profile");
    Params[uR"(\\options\use_images)"_s] = true;
    m_menu->setToolTipsVisible(true);
    m_button = zqStSkinCtrls::named("btnProfile", zqStSkinCtrls::menuButton(Settings.DefCaption, m_menu));
    connect(m_menu, &QMenu::aboutToShow, this, &TProfframe::fillMenu);
}

TProfframe::~TProfframe()
{
    if (m_button) {
        m_button->hide();
        m_button->deleteLater(); // its menu may be calling just now
    }
}

void TProfframe::ClearProfiles()
{
    m_items.clear();
    m_active = {};
    refresh();
}

void TProfframe::Initialize(const QString &activeId)
{
    for (const Item &profile : m_items) {
        if (profile->Id.isEmpty())
            throw Exception(tr("ID for \"%1\" is not defined").arg(profile->Name));
    }
    std::ranges::stable_sort(m_items, comesBefore);
    const Item active = FindById(activeId);
    // An unknown or empty id falls back to the first profile in the sorted order; an empty list
    // leaves none active.
    select(active || m_items.empty() ? active : m_items.front());
}

Item TProfframe::FindById(const QString &id) const
{
    const auto found = std::ranges::find(m_items, id, [](const Item &profile) { return profile->Id; });
    // An empty id finds nothing, even if a profile in the list has no id yet.
    return found == m_items.end() || id.isEmpty() ? nullptr : *found;
}

void TProfframe::SetActiveId(const QString &id)
{
    // Unlike select(), this raises no event, and an unknown id leaves no profile active.
    m_active = FindById(id);
    refresh();
}

// ---- what is shown

void TProfframe::refresh()
{
    if (!m_button)
        return;
    m_button->setText(m_active ? caption(*m_active) : Settings.DefCaption);
    m_button->setToolTip(m_active ? m_active->Data.value(u"hint"_s).toString() : QString());
    m_button->setIcon(m_active ? ProfileImage(*m_active) : QIcon());
}

bool TProfframe::isEnabled(TProfileAction action) const
{
    // Both arrays are indexed by the action, so they have to keep the order of TProfileAction.
    const std::array<QString, 5> flags{u"edit"_s, u"create"_s, u"rename"_s, u"saveas"_s, u"delete"_s};
    const std::array<bool, 5> handled{bool(Events.OnEditProfile), bool(Events.OnCreateProfile), bool(Events.OnRenameProfile),
        bool(Events.OnSaveProfileAs), bool(Events.OnDeleteProfile)};
    // A flag that the profile's data lacks counts as allowed. Without an active profile only
    // creating is possible, and the other commands rely on that, as they dereference m_active.
    const bool allowed = m_active ? m_active->Data.value(flags[action], true).toBool() : action == paCreate;
    return Settings.ActionEnabled[action] && handled[action] && allowed;
}

void TProfframe::fillMenu()
{
    // The menu is built anew each time it opens, so changes of the list, Settings and Events need
    // no notice.
    m_menu->clear();
    for (const Item &profile : m_items) {
        QAction *entry = m_menu->addAction(ProfileImage(*profile), caption(*profile));
        entry->setToolTip(profile->Data.value(u"hint"_s).toString());
        entry->setCheckable(true);
        entry->setChecked(profile == m_active);
        // The captured reference keeps the profile alive for this entry even if the list is
        // cleared meanwhile.
        connect(entry, &QAction::triggered, this, [this, profile] { select(profile); });
    }
    m_menu->addSeparator();
    const struct { QString text, picture; } commands[] = {
        {tr("Edit %1..."), u"main/edit/edit"_s}, {tr("New %1..."), u"main/add"_s}, {tr("Rename %1..."), u"main/rename"_s},
        {tr("Save %1 as..."), u"main/edit/save"_s}, {tr("Delete %1..."), u"main/edit/delete"_s}};
    for (const auto action : {paEdit, paCreate, paRename, paSaveAs, paDelete}) {
        const auto &[text, picture] = commands[action];
        QAction *entry = m_menu->addAction(zqStSkins::icon(picture), text.arg(Settings.ProfileCaption));
        entry->setVisible(Settings.ActionVisible[action]);
        entry->setEnabled(isEnabled(action));
        connect(entry, &QAction::triggered, this, [this, action] { execute(action); });
    }
}

void TProfframe::select(const Item &profile)
{
    // The handler may drop the last reference to the frame, and this one keeps it until the method
    // ends. The button is refreshed before the event, and again after it for what the handler
    // changed in the profile.
    const auto alive = self();
    if (profile != m_active) {
        m_active = profile;
        refresh();
        if (profile && Events.OnChangeProfile)
            Events.OnChangeProfile();
    }
    refresh();
}

void TProfframe::add(const Item &profile)
{
    if (profile->Id.isEmpty())
        throw Exception(tr("ID for \"%1\" is not defined").arg(profile->Name));
    if (FindById(profile->Id))
        throw Exception(tr("ID \"%1\" already exists").arg(profile->Id));
    // Relies on m_items being sorted by comesBefore; the new profile goes behind those that are
    // equal in this order.
    m_items.insert(std::ranges::upper_bound(m_items, profile, comesBefore), profile);
    select(profile);
}

// ---- the commands

QString TProfframe::whyNotName(const QString &name, const IProfileItem &profile) const
{
    if (name.isEmpty())
        return tr("Please enter %1 name").arg(Settings.ProfileCaption);
    // The profile itself is left out, so "main" can be renamed to "Main".
    const bool taken = std::ranges::any_of(m_items, [&](const Item &other) {
        return other.get() != &profile && !other->Name.compare(name, Qt::CaseInsensitive);
    });
    return taken ? tr("%1 '%2' already exists.\nPlease either choose a different name for it or delete the old one.")
        .arg(Settings.DefCaption, name) : QString();
}

bool TProfframe::askName(IProfileItem &profile, const QString &use)
{
    const auto param = [&](const char16_t *name) { return Params.value(uR"(\\data\%1\%2)"_s.arg(use, QStringView(name))); };
    return EditProfileDialog(profile, {
        .caption = param(u"caption").toString(), .header = param(u"header").toString(), .info = param(u"info").toString(),
        .helpContext = param(u"helpcontext").toInt(), .longestName = Settings.LongestName,
        .images = Params.value(uR"(\\options\use_images)"_s).toBool()
            && (use == u"saveas" || profile.Data.value(u"image"_s).typeId() != QMetaType::QString),
        .whyNot = [&](const QString &name) { return whyNotName(name, profile); }});
}

void TProfframe::execute(TProfileAction action)
{
    const auto alive = self();
    switch (action) {
    case paEdit:
        // The extra reference keeps the profile alive if the handler empties the list.
        Events.OnEditProfile(*Item(m_active));
        return refresh();
    case paCreate:
        return create();
    case paRename:
        return rename();
    case paSaveAs:
        return saveAs();
    case paDelete:
        return remove();
    }
}

void TProfframe::create()
{
    const auto profile = std::make_shared<IProfileItem>();
    if (!askName(*profile, u"create"_s))
        return;
    Events.OnCreateProfile(*profile);
    if (profile->Id.isEmpty())
        throw Exception(tr("ID for \"%1\" is not defined").arg(profile->Name));
    // If the edit function returns false, the new profile doesn't reach the list; without such a
    // function it is added at once.
    if (!Events.OnEditProfile || Events.OnEditProfile(*profile))
        add(profile);
}

void TProfframe::rename()
{
    const Item profile = m_active;
    // The dialog gets the listed profile itself, so this copy is what restores the former name and
    // data if the handler throws.
    const IProfileItem before = *profile;
    if (!askName(*profile, u"rename"_s))
        return;
    try {
        Events.OnRenameProfile(*profile);
    } catch (...) {
        *profile = before;
        throw;
    }
    std::ranges::stable_sort(m_items, comesBefore);
    refresh();
}

void TProfframe::saveAs()
{
    const Item copy = std::make_shared<IProfileItem>(*m_active);
    // The handler has to give the copy an id of its own, or add() throws.
    copy->Id.clear();
    QSet<QString> taken;
    for (const Item &profile : m_items)
        taken << profile->Name.toCaseFolded();
    // The names in the list are taken, so a copy of "Main" is offered as "Main (1)" or with the
    // next free number.
    copy->Name = MakeUnique(copy->Name, taken);
    if (!askName(*copy, u"saveas"_s))
        return;
    Events.OnSaveProfileAs(*copy);
    add(copy);
}

void TProfframe::remove()
{
    const QString id = m_active->Id, question = tr("Do you really want to delete %1 '%2'?").arg(Settings.ProfileCaption, m_active->Name);
    if (!zqdlgs::MayLose(m_button, tr("Confirm"), question) || GetActiveId() != id) // a task may have filled the list anew, with another in front
        return;
    // The profile stops being active before the handler runs, so GetActiveProfile() gives none at
    // that point. If the handler throws, it becomes active again and has not left the list.
    const Item profile = std::exchange(m_active, {});
    try {
        Events.OnDeleteProfile(*profile);
    } catch (...) {
        m_active = profile;
        throw;
    }
    std::erase(m_items, profile);
    // With m_active cleared, choosing the first of the rest counts as a change and raises the
    // event; an empty list just refreshes the button.
    select(m_items.empty() ? nullptr : m_items.front());
}

class TProfframeFactory : public core::TBaseManager<IProfframeFactory>
{
public:
    Ref<IProfframe> CreateFrame() override { return std::make_shared<TProfframe>(); }
};

} // namespace

} // namespace Profframe

extern "C" Ref<IInterface> CreateManager()
{
    return std::make_shared<Profframe::TProfframeFactory>();
}
