#include "clients/BrandingPage.h"
#include "clients/ProfileEditor.h"
#include "clients/ReportPreview.h"
#include "clients/Transfer.h"
#include "zqBase/uKernelConsts.h"
#include "zqStSkins/Pictures.h"
#include <QMenu>

namespace clients {

using namespace zqStSkinCtrls;

static QString faultText()
{
    const QString support = zqBase::SupportAddress();
    return QObject::tr("Synchronization failed for one or more customization profiles. This could happen because the data stream was blocked while Sorvane "
                       "Client Manager tried to retrieve profiles. You can continue working, but editing of the profiles that failed will be restricted. \r\n"
                       "This error does not affect profile functioning on the side of Docviewer. This only means Sorvane could not fetch the profile "
                       "currently stored on the server for editing.\r\nIf you experience this trouble again, ensure that Sorvane is white-listed by your "
                       "firewall and / or antivirus software")
        + (support.isEmpty() ? QString() : QObject::tr(", or contact the support team at ") + support) + u'.';
}

static QString menuText(const TProfile &profile)
{
    return ProfileCaption(profile).replace(u'&', "&&");
}

TBrandingPage::TBrandingPage(int &profileId, std::function<void()> changed)
    : m_profileId(profileId), m_changed(std::move(changed)), m_failure(new TFailureBar), m_menu(named("ProfilesPopupMenu", new QMenu)),
      m_profiles(named("dbProfiles", menuButton({}, m_menu))), m_controls(named("WB_PreviewControls", new TreportPreviewHTML(TreportPreviewHTML::Controls))),
      m_report(named("WB_PreviewBrand", new TreportPreviewHTML(TreportPreviewHTML::Report)))
{
    m_profiles->setMinimumWidth(240);
    m_profiles->setAutoDefault(false);
    m_profiles->setAccessibleDescription(tr("Profile"));
    connect(m_menu, &QMenu::aboutToShow, this, &TBrandingPage::fillProfilesMenu);
    m_previews = panel(row({grow(group(tr("Docviewer interface preview:"), grow(m_controls)), 4), grow(group(tr("Report preview:"), grow(m_report)), 5)}));
    QPushButton *repeat = named("btnRepeatSync", button(tr("&Repeat synchronization"), [this] {
        if (m_failure->Transfer([](const TCall &call) { ClientManager()->RunFullSync(call); }, tr("Synchronizing data with server...")))
            navigatePreviews();
    }, "main/reload"));
    repeat->setAutoDefault(false);
    m_fault = panel(column({named("lblRepeatSync", notice(Notice::Warning, plain(faultText()))), row({repeat, stretch}), stretch}));
    setLayout(column({
        m_failure,
        text(tr("Select an appearance profile from the list to preview it below. The same list contains commands to edit the profile and create a new one.")),
        row({m_profiles, stretch}),
        grow(m_previews),
        grow(m_fault),
    }));
    for (QWidget *each : {static_cast<QWidget *>(this), m_previews, m_fault})
        fill(each->layout());
    // Later, since the editor may choose another profile for the same reason.
    m_engine = {RecreatedChannel, [this](const auto &, int, const QVariant &) {
        QMetaObject::invokeMethod(this, &TBrandingPage::navigatePreviews, Qt::QueuedConnection);
    }};
    navigatePreviews();
}

void TBrandingPage::navigatePreviews()
{
    const TProfile row = ClientManager()->GetEngine()->Profile(m_profileId);
    std::optional<TProfile> loaded;
    try {
        if (!row.notValid)
            loaded = LoadContents(row);
    } catch (const Exception &error) {
        m_failure->tell(Notice::Error, plain(error.text()));
    }
    m_profiles->setText(menuText(row));
    m_fault->setHidden(loaded.has_value());
    m_previews->setVisible(loaded.has_value());
    if (std::exchange(m_shown, loaded) != loaded && loaded) {
        m_controls->ShowProfile(*loaded);
        m_report->ShowProfile(*loaded);
    }
}

void TBrandingPage::fillProfilesMenu()
{
    const auto engine = ClientManager()->GetEngine();
    const int selected = engine->Profile(m_profileId).id;
    m_menu->clear();
    for (const TProfile &profile : engine->profiles) {
        QAction *item = m_menu->addAction(menuText(profile), this, [this, id = profile.id] { selectProfile(id); });
        item->setCheckable(true);
        item->setChecked(profile.id == selected);
    }
    m_menu->addSeparator();
    const auto command = [this](const QString &caption, const char *picture, bool enabled, const Action &run) {
        m_menu->addAction(zqStSkins::icon(picture), caption, this, run)->setEnabled(enabled);
    };
    const bool isOwn = selected != DefaultProfileId;
    command(tr("&Edit profile..."), "main/edit/edit", isOwn && m_shown, [this, shown = m_shown] { edit(*shown); });
    command(tr("&New profile..."), "main/add", true, [this] { create(tr("Create new profile"), {}); });
    command(tr("&Rename profile..."), "main/rename", isOwn && m_shown, [this] { rename(); });
    command(tr("&Save profile as..."), "main/edit/save", m_shown.has_value(), [this, shown = m_shown] { create(tr("Save profile"), shown); });
    command(tr("&Delete profile..."), "main/edit/delete", isOwn, [this] { remove(); });
}

void TBrandingPage::selectProfile(int id)
{
    m_profileId = id;
    m_failure->hide();
    navigatePreviews();
    m_changed();
}

void TBrandingPage::edit(const TProfile &loaded)
{
    if (const auto id = EditProfile(this, loaded))
        selectProfile(*id);
}

void TBrandingPage::create(const QString &header, const std::optional<TProfile> &source)
{
    if (const auto name = AskProfileName(this, header, nextUntitledName()))
        edit(source ? CopyOfProfile(*source, *name) : NewProfile(*name));
}

void TBrandingPage::rename()
{
    const TProfile profile = ClientManager()->GetEngine()->Profile(m_profileId);
    const auto name = AskProfileName(this, tr("Rename profile"), profile.innerName, profile.id);
    if (name && m_failure->Transfer([&](const TCall &) { ClientManager()->RenameProfile(profile.id, *name); }))
        navigatePreviews();
}

void TBrandingPage::remove()
{
    const auto engine = ClientManager()->GetEngine();
    const TProfile profile = engine->Profile(m_profileId);
    QString question = tr("Do you really want to delete profile '%1'?").arg(profile.innerName);
    if (const qsizetype users = engine->ProfileClients(profile.id).size())
        question += "\n\n" + tr("%1 client(s) have it, and will see the default one.").arg(users);
    if (Confirmed(this, question)
        && m_failure->Transfer([&](const TCall &call) { ClientManager()->DeleteProfile(profile.id, call); }))
        selectProfile(ClientManager()->GetEngine()->Profile(m_profileId).id); // the editor has gone back to the client's own by now
}

QString TBrandingPage::nextUntitledName() const
{
    const auto engine = ClientManager()->GetEngine();
    for (int number = 1;; ++number) {
        const QString name = tr("Untitled-%1").arg(number);
        if (std::ranges::find(engine->profiles, name, &TProfile::innerName) == engine->profiles.end())
            return name;
    }
}

} // namespace clients
