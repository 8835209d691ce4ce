/*
 * Keeps the journal's profiles, each a named choice of projects, in the PROFILES table. The choice
 * is text in PROFILE_DATA, with a line such as "projects=3,7"; projectsOf reads it and the
 * dialog's data() writes it. EditProfile runs the dialog on a profile and passes the result to
 * SaveProfile. ForgetProject works inside the caller's transaction, so that a project leaves the
 * profiles together with its other data.
 */
#include "journal/Profiles.h"
#include "Logbookmgr/JournalCommon.h"
#include "platform/objects/Text.h"
#include "zqDialogUtils/uSplashFactory.h"
#include "zqVaxoNav/SitesTree.h"
#include "zqdlgs/Dialogs.h"
#include <QMessageBox>

namespace journal {

using namespace zqStSkinCtrls;
using Logbookmgr::JournalDatabase, Logbookmgr::NoProject, Profframe::IProfileItem;

namespace {

constexpr QLatin1String ProjectsLine("projects=");

// Edits the choice of one profile. The profile passed in is only read; the caller fetches the
// result with data().
class TfmProfileEditor : public zqdlgs::TdlgSimple3
{
public:
    explicit TfmProfileEditor(const IProfileItem &profile)
        : TdlgSimple3(tr("Set up a profile for Sorvane Journal"), tr("Check the projects you want to be recorded and listed in Journal"), 15004),
          m_sites(named("trSites", new zqVaxoNav::TSitesTree(projectsOf(profile)))), m_independent(projectsOf(profile).contains(NoProject))
    {
        setWindowTitle(tr("Profile Manager"));
        const QString shownName = fontMetrics().elidedText(profile.Name, Qt::ElideMiddle, 300);
        auto *count = named("lbSelected", new QLabel), *name = styled("bold", new QLabel(tr("Profile: %1").arg(shownName)));
        name->setTextFormat(Qt::PlainText);
        // Called once by hand for the projects that were checked before the signal was connected.
        const auto showCount = [this, count] { count->setText(tr("Projects selected: %1").arg(m_sites->Checked().size())); };
        connect(m_sites, &zqStSkinTree::TTree::OnNodeCheck, this, showCount);
        showCount();
        QCheckBox *independent = named("cbSiteUndepended", editor(m_independent, tr("Include project-independent tasks")));
        independent->setProperty("helpContext", 15100);
        setContent(column({row({count, stretch, name}), grow(group(tr("Projects"), grow(m_sites))),
                           row({independent, stretch,
                                named("btnCheckAll", zqStSkinCtrls::button(tr("Check All"), [this] { m_sites->CheckAll(true); })),
                                zqStSkinCtrls::button(tr("Uncheck All"), [this] { m_sites->CheckAll(false); })})}));
        resize(560, 520);
        m_sites->setFocus();
    }

    QString data() const
    {
        QStringList ids;
        // The second list has one element when the box is checked and none otherwise, so work
        // without a project is stored as one more number.
        for (const int id : m_sites->Checked() + QList<int>(m_independent, NoProject))
            ids << QString::number(id);
        return ProjectsLine + ids.join(',');
    }

    void accept() override
    {
        // The bare "projects=" means that nothing is chosen. Then the message appears and the
        // dialog stays open.
        if (data() != ProjectsLine)
            return QDialog::accept();
        QMessageBox::critical(this, tr("Error"), tr("Couldn't save profile!\nTo save a profile you must check at least one of your projects or \n"
                                                    "check the \"Include project-independent tasks\" box"));
    }

private:
    zqVaxoNav::TSitesTree *m_sites;
    // Changed directly by the check box, and so current whenever data() is called.
    bool m_independent;
};

} // namespace

void LoadProfiles(Profframe::IProfframe &frame)
{
    const auto database = JournalDatabase();
    platform::Transaction transaction(*database, platform::Transaction::Read);
    for (platform::Query query(transaction, "SELECT PROFILE_ID, PROFILE_NAME, PICTURE_ID, PROFILE_DATA FROM PROFILES"); query.next();)
        *frame.NewItem() = {query.text(0), query.text(1), {{"image", query.integer(2)}, {"data", query.text(3)}}};
}

void SaveProfile(const IProfileItem &profile)
{
    constexpr int NoColor = 0x1FFFFFFF;
    // Without a MATCHING clause the primary key decides, so one statement serves both new and
    // changed profiles. A profile without a picture is stored with -1.
    platform::execute(*JournalDatabase(),
                      "UPDATE OR INSERT INTO PROFILES (PROFILE_ID, PROFILE_NAME, COLOR, PICTURE_ID, PROFILE_DATA)"
                      " VALUES (:ID, :NAME, :COLOR, :IMAGE, :DATA)",
                      {{"ID", profile.Id.toInt()}, {"NAME", profile.Name}, {"COLOR", NoColor},
                       {"IMAGE", profile.Data.value("image", -1).toInt()}, {"DATA", profile.Data.value("data").toString()}});
}

void DeleteProfile(const IProfileItem &profile)
{
    platform::execute(*JournalDatabase(), "DELETE FROM PROFILES WHERE PROFILE_ID = :ID", {{"ID", profile.Id.toInt()}});
}

// Neither starts nor commits a transaction; that is up to the caller.
void ForgetProject(platform::Transaction &transaction, int project)
{
    // Prepared once and bound anew for each profile.
    platform::Query change(transaction, "UPDATE PROFILES SET PROFILE_DATA = :DATA WHERE PROFILE_ID = :ID");
    for (platform::Query profiles(transaction, "SELECT PROFILE_ID, PROFILE_DATA FROM PROFILES"); profiles.next();) {
        QStringList lines = profiles.text(1).split('\n');
        for (QString &line : lines) {
            // Compares whole numbers, not parts of the text: taking 1 from "projects=1,11,21"
            // leaves "projects=11,21". Other lines stay as they are, and a profile that loses its
            // last project remains with an empty list.
            QStringList ids = line.mid(ProjectsLine.size()).trimmed().split(',');
            if (line.startsWith(ProjectsLine) && ids.removeAll(QString::number(project)))
                line = ProjectsLine + ids.join(',');
        }
        change.bind("DATA", lines.join('\n')).bind("ID", profiles.integer(0)).execute();
    }
}

QList<int> projectsOf(const IProfileItem &profile)
{
    QList<int> ids;
    for (const QString &line : profile.Data.value("data").toString().split('\n')) {
        if (line.startsWith(ProjectsLine)) {
            // Empty parts are skipped, since the bare "projects=" would otherwise yield a project
            // 0.
            for (const QString &id : line.mid(ProjectsLine.size()).trimmed().split(',', Qt::SkipEmptyParts))
                ids << id.toInt();
        }
    }
    return ids;
}

// Returns true only when the change has been saved. On cancel, or if saving throws, the caller's
// profile is untouched.
bool EditProfile(IProfileItem &profile, QWidget *window)
{
    // Covers the time in which the dialog builds its tree of projects, and goes before exec() so
    // that it doesn't stay over the dialog.
    std::optional<zqDialogUtils::Splash> splash(std::in_place, tr("Loading profile data. Please wait..."), window);
    TfmProfileEditor dialog(profile);
    // The flags are passed along because setParent() without them would turn the dialog into a
    // plain child widget.
    dialog.setParent(window->window(), dialog.windowFlags()); // none is active right after the dialog of its name
    splash.reset();
    if (dialog.exec() != QDialog::Accepted)
        return false;
    // Works on a copy, which keeps the name, the picture and other data and replaces only the
    // choice of projects.
    IProfileItem edited = profile;
    edited.Data["data"] = dialog.data();
    SaveProfile(edited);
    profile = edited;
    return true;
}

} // namespace journal
