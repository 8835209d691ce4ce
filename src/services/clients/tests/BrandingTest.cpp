/*
 * Drives the branding page and its profile editor through their widgets, with the service of
 * Agency at the other end. Dialogs here are modal, so a test first queues what should happen in
 * them with inDialog(), answer() or name(), and then triggers the command that opens them. The
 * page shares profileId with the fixture, which is how a test sees which profile has become
 * current. Results are checked in three places: the stored profile through chosen(), the service's
 * profiles in remote, and the HTML of the previews.
 */
#include "Agency.h"
#include "clients/BrandingPage.h"
#include "clients/ProfileParts.h"
#include "clients/ReportPreview.h"
#include "errors.h"
#include "modal.h"
#include "platform/system/Files.h"
#include "print.h"
#include "shoot.h"
#include "zqStSkinCtrls/Blocks.h"
#include "zqStSkins/uSkinManager.h"
#include "zqVaxoNav/SettingsPages.h"
#include <QBuffer>
#include <QMenu>
#include <QMessageBox>
#include <QTemporaryDir>
#include <gmock/gmock.h>

using namespace Clientcore;
using namespace clients;
using testing::AllOf, testing::HasSubstr, testing::Not;

namespace {

struct Files
{
    QString write(const QString &name, const QByteArray &bytes) const
    {
        platform::writeFile(folder.filePath(name), bytes);
        return folder.filePath(name);
    }
    // The byte count is a minimum: leftJustified() pads the PNG with zeros behind its end and
    // doesn't shorten it. The default of 0 leaves the file as encoded.
    QString picture(const QString &name, QSize size, qsizetype bytes = 0) const
    {
        QImage image(size, QImage::Format_RGB32);
        image.fill(QColor(200, 90, 30));
        QBuffer png;
        image.save(&png, "PNG");
        return write(name, png.data().leftJustified(bytes, '\0'));
    }
    const QTemporaryDir folder;
};

struct Branding : Agency, Files, testing::Test
{
    static void SetUpTestSuite() { ASSERT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), ""); }

    void open()
    {
        page = std::make_unique<TBrandingPage>(profileId, [this] { ++changes; });
        page->resize(830, 480);
        page->show();
    }
    // Returns the first action whose text begins with the given words, so a short prefix can match
    // an earlier entry. A missing command ends the test program.
    QAction &command(const QString &text) const
    {
        auto &menu = control<QMenu>(*page, "ProfilesPopupMenu");
        // The menu isn't really popped up, so the signal is sent by hand to let the page bring its
        // actions up to date.
        Q_EMIT menu.aboutToShow();
        for (QAction *action : menu.actions()) {
            if (action->iconText().startsWith(text))
                return *action;
        }
        qFatal("There is no command %s", qPrintable(text));
    }
    // Prepares the answer to the name dialog and must be called before the command that opens it.
    // The outer handler captures by value because it runs after this function has returned.
    static void name(const QString &given, std::function<void(QDialog &)> inEditor = {})
    {
        inDialog("Profile", [=](QDialog &dialog) {
            control<QLineEdit>(dialog, "edNameProfile").setText(given);
            if (inEditor)
                inDialog("Profile Manager", inEditor);
            press(dialog, QDialogButtonBox::Ok);
        });
    }
    static void save(QDialog &editor)
    {
        answer("Confirm", QDialogButtonBox::Ok);
        press(editor, QDialogButtonBox::Ok);
    }
    // Opens one settings page and takes its picture; "'About' window" ends up as
    // "profile-About-window".
    static void turnTo(QDialog &editor, const QString &name)
    {
        static_cast<zqVaxoNav::TSettingsPages &>(control(editor, "GeneralBook")).open(name);
        shoot(editor, "profile-" + QString(name).remove(u'\'').replace(u' ', u'-'));
    }
    static void load(QDialog &editor, const char *field, const QString &file) { static_cast<TPictureField &>(control(editor, field)).Load(file); }
    std::string preview(const char *view) const { return control<zqHtmlPreview::HtmlView>(*page, view).html().toStdString(); }
    TProfile chosen() const { return LoadContents(manager()->GetEngine()->Profile(profileId)); }
    void copyDefault(const QString &as)
    {
        open();
        name(as, save);
        command("Save profile as").trigger();
    }

    // The page writes the chosen profile back here: it holds the new id after a copy and the
    // default again after a deletion.
    int profileId = DefaultProfileId, changes = 0;
    // Declared last so that it is destroyed first, while profileId and the agency still exist.
    std::unique_ptr<TBrandingPage> page;
};

} // namespace

TEST(BrandingFiles, AreTakenWithinTheirLimits)
{
    const Files files;
    // Both ends of a range are allowed. The limit of 100 is in units of 1024 bytes, so 102400
    // bytes pass and 102401 don't; a width of 99 or a height of 601 is already outside.
    const struct { QSize size; int bytes; const char *error; } pictures[] = {
        {{100, 75}, 102400, ""}, {{800, 600}, 0, ""}, {{99, 75}, 0, "dimensions 99 * 75"}, {{800, 601}, 0, "dimensions 800 * 601"}, {{100, 75}, 102401, "too large"}};
    for (const auto &c : pictures) {
        const QString error = errorOf([&] { LoadPicture(files.picture("a.png", c.size, c.bytes), {"it", 100, {100, 75}, {800, 600}}); });
        EXPECT_TRUE(*c.error ? error.contains(c.error) : error.isEmpty()) << c.size.width() << error.toStdString();
    }
    // The content decides, not the extension.
    EXPECT_TRUE(errorOf([&] { LoadPicture(files.write("b.png", "text"), {"it", 40}); }).contains("no picture"));

    // The lone byte FC isn't valid UTF-8, so the text has to be taken as a single-byte encoding.
    EXPECT_EQ(LoadProfileText(files.write("h.txt", "M\xFCller"), "header").text, u"Müller");
    const QByteArray html = "<meta charset='iso-8859-1'><img src='logo.png'><img src='logo.png'><img src='gone.png'>B\xE4r";
    files.picture("logo.png", {8, 8}, 600);
    // Page and pictures share one limit of 25 * 1024 = 25600 bytes: 25000 + 600 just fits. The
    // logo is named twice but counts once, and the missing picture adds nothing. One more byte of
    // HTML goes over.
    EXPECT_TRUE(LoadProfileText(files.write("h.htm", html.leftJustified(25000, ' ')), "header").text.contains("Bär"));
    EXPECT_TRUE(errorOf([&] { LoadProfileText(files.write("h.htm", html.leftJustified(25001, ' ')), "header"); }).contains("together too large"));
}

TEST_F(Branding, MakesAProfileAndShowsIt)
{
    open();
    // The default profile can't be edited, renamed or deleted, but it can be copied.
    EXPECT_FALSE(command("Edit").isEnabled() || command("Rename").isEnabled() || command("Delete").isEnabled());
    EXPECT_THAT(preview("WB_PreviewControls"), AllOf(HasSubstr("Site Uptime Monitoring"), HasSubstr("Report header"), Not(HasSubstr("Report logo"))));
    shoot(*page, "branding-default");

    // The handler runs when "New" is triggered further down. Its first OK is meant to be refused,
    // and the second attempt, through save(), to succeed.
    name("Tea & Co", [this](QDialog &editor) {
        turnTo(editor, "Docviewer interface");
        control<QLineEdit>(editor, "edEmail").setText("nobody");
        control<QCheckBox>(control(editor, "Footer"), "chkUse").click();
        control<QRadioButton>(control(editor, "Footer"), "rbFile").click();
        control<QLineEdit>(control(editor, "Footer"), "stFilename").setText(folder.filePath("gone.htm"));
        // One warning lists the faults of several pages together instead of stopping at the first.
        inDialog("Warning", [](QDialog &box) {
            EXPECT_THAT(static_cast<QMessageBox &>(box).text().toStdString(),
                        AllOf(HasSubstr("No Splash"), HasSubstr("No Header picture"), HasSubstr("Invalid company email"), HasSubstr("does not exist")));
            box.accept();
        });
        press(editor, QDialogButtonBox::Ok);
        // After the refusal the editor has left the page it was on and shows the one with the
        // missing splash picture.
        EXPECT_TRUE(control(editor, "PreviewSplash").isVisible());
        turnTo(editor, "Footer");

        load(editor, "PreviewSplash", picture("splash.png", {300, 225}));
        // Queued for the 30 x 22 picture that follows. It is refused, and the splash loaded before
        // it stays, as the width of 300 checked below shows.
        answer("Error", QDialogButtonBox::Ok);
        load(editor, "PreviewSplash", picture("small.png", {30, 22}));
        load(editor, "PreviewWindowLogo", picture("top.png", {257, 47}));
        load(editor, "PreviewVendorLogo", picture("logo.png", {150, 100})); // but "Use logo" stays off
        control<QLineEdit>(editor, "edEmail").setText(" tea@example.org ");
        control<QLineEdit>(editor, "edCompany").setText("Tea <b>Ltd</b>");
        control<QLineEdit>(editor, "edPomvia").setText("Our, \"visitors\"");
        control<QLineEdit>(editor, "edOffline").clear();
        // Each of these characters takes two UTF-16 units, so 150 of them make 300 units and
        // exceed what the field holds.
        control<QPlainTextEdit>(editor, "MemoAbout").insertPlainText(QString("😀").repeated(150));
        control<QCheckBox>(control(editor, "Header"), "chkUse").click();
        control<QPlainTextEdit>(control(editor, "Header"), "edText").setPlainText("<b>Tea & Co</b><script>evil()</script>");
        picture("seal.png", {20, 20});
        // The picture is named relative to the HTML file, so both have to lie in the same folder.
        control<QLineEdit>(control(editor, "Footer"), "stFilename").setText(write("footer.htm", "<p><img src='seal.png'> Since 1902</p>"));
        for (const char *each : {"Service names", "Splash screen", "'About' window", "Header", "Color scheme", "Localization settings"})
            turnTo(editor, each);
        save(editor);
    });
    command("New").trigger();

    // The profile has the same id here as at the service, and nothing else was uploaded.
    ASSERT_EQ(remote->profiles.keys(), QList{profileId});
    EXPECT_EQ(changes, 1);
    const TProfile profile = chosen();
    EXPECT_EQ(profile.email, "tea@example.org");
    // The limit of 215 units would cut through the 108th character; 107 characters take 214 units,
    // so the half pair is dropped too.
    EXPECT_EQ(profile.about, QString("😀").repeated(107)); // of 215
    EXPECT_EQ(QImage::fromData(profile.splash.data).width(), 300);
    EXPECT_TRUE(profile.reportLogo.data.isEmpty());
    EXPECT_EQ(profile.footer.pictures.keys(), QStringList{"seal.png"});
    // The ampersand is doubled because a single one in a button's text marks a shortcut key.
    EXPECT_EQ(control<QPushButton>(*page, "dbProfiles").text(), "Tea && Co");
    // Header text may hold markup: the bold tag stays, the ampersand is escaped and the script is
    // gone. Plain fields such as the company name, checked next, are escaped completely.
    EXPECT_THAT(preview("WB_PreviewBrand"), AllOf(HasSubstr("<b>Tea &amp; Co</b>"), HasSubstr("Since 1902"), Not(HasSubstr("evil"))));
    EXPECT_THAT(preview("WB_PreviewControls"), testing::ContainsRegex("Our, \"visitors\".*Site Uptime.*not specified.*Tea &lt;b&gt;Ltd.*Report logo"));
    shoot(*page, "branding");
}

TEST_F(Branding, KeepsTheEditsWhenSendingFails)
{
    copyDefault("Copy");
    // Clears the log, so that the upload of the copy isn't counted in the next check.
    service.forgetRequests();
    answer("Profile Manager", QDialogButtonBox::Ok);
    command("Edit").trigger();
    EXPECT_EQ(service.commands(), "") << "nothing has changed";

    inDialog("Profile Manager", [this](QDialog &editor) {
        control<QLineEdit>(editor, "edCompany").setText("New name");
        // Cancelling with changes asks first; answering No returns to the editor with the typed
        // name still in it.
        answer("Confirm", QDialogButtonBox::No);
        press(editor, QDialogButtonBox::Cancel);
        // Covers a refusal by the service and an answer that breaks off. After each the editor
        // must still be open with its failure notice, and the stored profile must be unchanged.
        for (const OnlineTrouble &trouble : {OnlineTrouble{.status = 5, .message = "Later"}, {.cutAfter = 80}}) {
            service.next("viewer", trouble);
            save(editor);
            ASSERT_TRUE(control(editor, "ntcFailure").isVisible());
            EXPECT_NE(chosen().company, "New name");
        }
        // The third attempt goes through without anything being typed again, which shows that the
        // edit was kept.
        save(editor);
    });
    command("Edit").trigger();
    EXPECT_THAT(preview("WB_PreviewControls"), HasSubstr("New name"));
}

TEST_F(Branding, RenamesAndDeletes)
{
    copyDefault("Untitled-1");
    inDialog("Profile", [](QDialog &dialog) {
        auto &name = control<QLineEdit>(dialog, "edNameProfile");
        EXPECT_EQ(name.text(), "Untitled-2");
        // With the trailing blank removed this is the name of an existing profile, so OK is
        // refused and the dialog stays open until it is rejected.
        name.setText("Untitled-1 ");
        press(dialog, QDialogButtonBox::Ok);
        EXPECT_TRUE(dialog.isVisible());
        dialog.reject();
    });
    command("New").trigger();
    name(" Plain ");
    command("Rename").trigger();
    EXPECT_TRUE(command("Plain").isChecked());

    // The profile is assigned at the service, so a synchronisation is needed before the dialogs
    // can count two clients.
    SetProfileClients(chosen().outerName, {QString::number(addAtService("Ann")), QString::number(addAtService("Bob"))}, {});
    manager()->RunFullSync({});
    inDialog("Profile Manager", [](QDialog &editor) {
        control<QLineEdit>(editor, "edCompany").setText("Ann's own");
        inDialog("Confirm", [](QDialog &box) {
            EXPECT_TRUE(static_cast<QMessageBox &>(box).text().contains("2 client(s) have it"));
            // Cancelling the question about the two clients returns to the editor, which then has
            // to be cancelled separately.
            press(box, QDialogButtonBox::Cancel);
        });
        press(editor, QDialogButtonBox::Ok);
        answer("Confirm", QDialogButtonBox::Yes);
        press(editor, QDialogButtonBox::Cancel);
    });
    command("Edit").trigger();
    // Meant for the first deletion: in the first round the profile remains at the service and
    // current here, in the second both are gone and profileId is the default again.
    service.next("viewer", {.status = 5});
    for (const int left : {1, 0}) {
        inDialog("Confirm", [](QDialog &box) {
            EXPECT_TRUE(static_cast<QMessageBox &>(box).text().contains("2 client(s) have it"));
            press(box, QDialogButtonBox::Ok);
        });
        command("Delete").trigger();
        EXPECT_EQ(remote->profiles.size(), left);
        EXPECT_EQ(profileId != DefaultProfileId, left);
    }
}

TEST_F(Branding, FetchesAgainWhatCouldNotBeRead)
{
    copyDefault("Shared");
    const QByteArray archive = std::exchange(remote->profiles[profileId].archive, "damaged");
    // The page is closed before the data and the manager behind it are taken away.
    page.reset();
    forgetAll();
    manager()->RunFullSync();
    open();
    // An unreadable profile offers a repeated synchronisation and blocks editing and copying.
    EXPECT_TRUE(control(*page, "lblRepeatSync").isVisible());
    EXPECT_FALSE(command("Edit").isEnabled() || command("Save profile as").isEnabled() || control(*page, "WB_PreviewBrand").isVisible());
    shoot(*page, "branding-fault");
    // The good archive returns under its old stamp, so the button has to fetch it because of the
    // fault and not because of a newer stamp.
    remote->profiles[profileId].archive = archive;
    control<QPushButton>(*page, "btnRepeatSync").click();
    EXPECT_TRUE(control(*page, "WB_PreviewBrand").isVisible() && command("Edit").isEnabled());
}

TEST_F(Branding, TakesOnlyStylesOfTheTemplates)
{
    const QByteArray marker = "/* SORVANE:STYLE:BEGIN\nName=Blue\nPreview=\nSORVANE:STYLE:END */ ";
    platform::writeFile(platform::programFolder() + "/Templates/blue.css", marker + ".blue {}");
    TreportPreviewHTML view(TreportPreviewHTML::Report);
    view.show();
    // The second style is a path that with ".css" added would lead to a real file outside the
    // templates. It has to be ignored in favour of the default rules, recognised by
    // ".resultstable".
    for (const auto &[style, rule] : {std::pair<QString, const char *>("blue", ".blue"), {write("blue.css", marker + ".secret {}").chopped(4), ".resultstable"}}) {
        view.ShowProfile({.reportStyle = style});
        EXPECT_THAT(view.html().toStdString(), AllOf(HasSubstr(rule), Not(HasSubstr(".secret"))));
    }
}
