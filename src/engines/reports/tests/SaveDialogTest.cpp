/*
 * Drives the save dialog as a user would and checks the name, type and folder it settles on, then
 * runs a whole export through it. The dialogs remember the last folder and the choice to open
 * reports in storage that outlives them, so several tests write or clear that storage first. Where
 * a call blocks in a modal window, a timer started beforehand answers it from inside the event
 * loop.
 */
#include "SilentShare.h"
#include "definitions.h"
#include "jxRenderer/Routines.h"
#include "platform/system/Files.h"
#include "platform/system/Registry.h"
#include "print.h"
#include "zqBase/uKernelConsts.h"
#include "zqExport/SaveDlgEx.h"
#include "zqVaxoUtils/uStorage.h"
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QTemporaryDir>
#include <QTimer>
#include <gtest/gtest.h>

TEST(SaveDialog, GivesTheFormatsExtensionAndRemembersTheFolder)
{
    const QTemporaryDir folder;
    // An extension is added only where the name has none that is known: ".2" in "v1.2" does not
    // count, so ".xls" is appended. A known one beats the chosen filter: "b.xls" stays and
    // switches the type to Sheet.
    const struct { const char *typed, *filter, *expected; } cases[] = {
        {"a", "Page (*.htm)", "a.htm"}, {"a.html", "Page (*.htm)", "a.html"}, {"v1.2", "Sheet (*.xls)", "v1.2.xls"},
        {"b.xls", "Page (*.htm)", "b.xls"}};
    for (const auto &c : cases) {
        zqExport::TSaveDialogEx dialog("Export", 7);
        dialog.setNameFilters({"Page (*.htm)", "Sheet (*.xls)"});
        dialog.selectNameFilter(c.filter);
        dialog.setDirectory(folder.path());
        dialog.selectFile(c.typed);
        // QFileDialog makes accept protected while QDialog has it public, hence the cast. The call
        // is virtual and still reaches the dialog's own version.
        static_cast<QDialog &>(dialog).accept();
        EXPECT_EQ(dialog.FileName(), folder.filePath(c.expected));
        // The comparison gives 0 or 1, which are just the positions of Page and Sheet in the
        // filter list.
        EXPECT_EQ(dialog.FilterIndex(), QString(c.expected).endsWith(".xls"));
    }
    EXPECT_EQ(zqExport::TSaveDialogEx("Export", 7).directory().path(), folder.path());
    // A dialog with another number starts in the last used folder as well.
    EXPECT_EQ(zqExport::TSaveDialogEx("Export", 8).directory().path(), folder.path());

    const QTemporaryDir other;
    zqExport::TSaveDialogEx typedInto("Export", 7);
    typedInto.setNameFilters({"Page (*.htm)"});
    // A full path typed into the name field must count as the folder used, although the dialog
    // itself was never moved there.
    typedInto.findChild<QLineEdit *>("fileNameEdit")->setText(other.filePath("b.htm"));
    static_cast<QDialog &>(typedInto).accept();
    EXPECT_EQ(zqExport::TSaveDialogEx("Export", 7).directory().path(), other.path());
}

TEST(SaveDialog, OpensThoughTheLastFolderIsOnAShareThatIsAway)
{
    // Written straight into the storage, as if an earlier dialog with this number had been
    // accepted there.
    zqVaxoUtils::TZQStorage().WriteVariant(9, "RememberLastUsedPath", "LastUsedPath", "/mnt/reports");
    const SilentShare share;
    // Without the mount the situation does not arise, so the test is skipped instead of passing
    // for nothing.
    if (!share.isMounted)
        GTEST_SKIP() << "only root can mount";
    EXPECT_NE(zqExport::TSaveDialogEx("Export", 9).directory().path(), "/mnt/reports");
}

TEST(SaveDialog, ProposesNoNameWhereTheUserHasNoDocuments)
{
    const QTemporaryDir home;
    const QByteArray before = qgetenv("HOME");
    // The new home is an empty folder and the remembered folder does not exist, so the dialog has
    // neither to fall back on. This must be set before the dialog is made, and is put back
    // afterwards for the tests that follow.
    qputenv("HOME", home.path().toUtf8());
    zqVaxoUtils::TZQStorage().WriteVariant(9, "RememberLastUsedPath", "LastUsedPath", home.filePath("gone"));
    EXPECT_EQ(zqExport::TSaveDialogEx("Export", 9).findChild<QLineEdit *>("fileNameEdit")->text(), "");
    qputenv("HOME", before);
}

TEST(SaveDialog, KeepsANameWithDotsWhenAnotherTypeIsChosen)
{
    const QTemporaryDir folder;
    zqExport::TSaveDialogEx dialog("Export", 7);
    dialog.setNameFilters({"Page (*.htm)", "Sheet (*.xls)", "Values (*.csv)"});
    dialog.setDirectory(folder.path());
    // The part after the last dot, "test_Links", is no extension and must not be cut off when the
    // type changes.
    dialog.selectFile("www.site.test_Links");
    dialog.show();
    QApplication::setActiveWindow(&dialog);
    dialog.findChild<QLineEdit *>("fileNameEdit")->setFocus();
    auto *types = dialog.findChild<QComboBox *>("fileTypeCombo");
    // Moving the focus from the name to the types repeats what a user does before pressing a key
    // there.
    types->setFocus();
    // Each press moves one type down from Page. The first adds ".xls" to a name without an
    // extension, the second must replace it with ".csv" and not append to it.
    for (const char *expected : {"www.site.test_Links.xls", "www.site.test_Links.csv"}) {
        QKeyEvent down(QEvent::KeyPress, Qt::Key_Down, Qt::NoModifier);
        QApplication::sendEvent(types, &down);
        EXPECT_EQ(dialog.FileName(), folder.filePath(expected));
    }
}

TEST(SaveDialog, TakesTheTypeThatWasTyped)
{
    const QTemporaryDir folder;
    // "rank.xlsx" is taken as a Sheet, but the name is changed to the extension that this type
    // writes. ".htmlshop" merely begins like ".htm", so that name counts as having no extension
    // and gets one.
    const struct { const char *typed, *name; int type; } cases[] = {
        {"rank.csv", "rank.csv", 2}, {"rank", "rank.htm", 0}, {"rank.xls", "rank.xls", 1}, {"rank.xlsx", "rank.xls", 1},
        {"www.htmlshop.test_Links", "www.htmlshop.test_Links.htm", 0}};
    for (const auto &c : cases) {
        zqExport::TSaveDialogEx dialog("Export", 7);
        dialog.setNameFilters({"Page (*.htm)", "Sheet (*.xls)", "Values (*.csv)"});
        dialog.setDirectory(folder.path());
        dialog.show();
        // Put into the field directly, since selectFile would be the program's way of naming a
        // file and not the user's.
        dialog.findChild<QLineEdit *>("fileNameEdit")->setText(c.typed);
        static_cast<QDialog &>(dialog).accept();
        EXPECT_EQ(dialog.FileName(), folder.filePath(c.name)) << c.typed;
        EXPECT_EQ(dialog.FilterIndex(), c.type) << c.typed;
    }
}

TEST(SaveDialog, RefusesAFileThatLibreOfficeShows)
{
    const QTemporaryDir folder;
    // LibreOffice keeps such a lock file beside a document while it is open. "deleted.xls" has
    // only the lock and no document.
    for (const char *name : {"a.xls", ".~lock.a.xls#", ".~lock.deleted.xls#"})
        platform::writeFile(folder.filePath(name), "");
    // A lock without its document must not stop the user, so no question is expected there. For
    // "a.xls", Retry leaves the dialog open for another try and Cancel closes it. Both end as
    // Rejected, because nothing was accepted.
    const struct { const char *name; QMessageBox::StandardButton answer; bool isOpen; int result; } cases[] = {
        {"deleted.xls", QMessageBox::NoButton, false, QDialog::Accepted}, {"a.xls", QMessageBox::Retry, true, QDialog::Rejected},
        {"a.xls", QMessageBox::Cancel, false, QDialog::Rejected}};
    for (const auto &c : cases) {
        zqExport::TSaveDialogEx dialog("Export", 7);
        // Otherwise the question about overwriting "a.xls" would also come up and could be the one
        // answered.
        dialog.setOption(QFileDialog::DontConfirmOverwrite);
        dialog.setNameFilters({"Sheet (*.xls)"});
        dialog.setDirectory(folder.path());
        dialog.selectFile(c.name);
        dialog.show();
        QTimer answer;
        // Accepting blocks while the question is open, so the answer has to come from a timer. It
        // repeats because the first ticks may come before the question does.
        answer.callOnTimeout([&] {
            if (const auto question = qobject_cast<QMessageBox *>(QApplication::activeModalWidget()))
                question->button(c.answer)->click();
        });
        answer.start(10);
        static_cast<QDialog &>(dialog).accept();
        EXPECT_EQ(dialog.isVisible(), c.isOpen) << c.name;
        EXPECT_EQ(dialog.result(), c.result) << c.name;
    }
}

TEST(SaveDialog, OpensReportsAsTheUserHasChosen)
{
    const QTemporaryDir folder;
    // With nothing stored, the last constructor argument decides how the box starts. The loop
    // accepts no dialog, so nothing is stored between its passes either.
    platform::Registry::removeValue(zqBase::RegDefaultProfileKey(), "OpenExportedReport");
    for (const bool opens : {false, true})
        EXPECT_EQ(zqExport::TSaveDialogEx("Export", 7, nullptr, opens).CheckBox().isChecked(), opens);
    for (const bool opens : {true, false}) {
        zqExport::TSaveDialogEx dialog("Export", 7);
        dialog.setNameFilters({"Page (*.htm)"});
        dialog.setDirectory(folder.path());
        dialog.selectFile("a.htm");
        dialog.CheckBox().setChecked(opens);
        static_cast<QDialog &>(dialog).accept();
        // The choice is shared: made in dialog 7, it holds in dialog 8.
        EXPECT_EQ(zqExport::TSaveDialogEx("Export", 8).CheckBox().isChecked(), opens);
        EXPECT_EQ(platform::Registry::value(zqBase::RegDefaultProfileKey(), "OpenExportedReport").toBool(), opens);
    }
}

TEST(Report, IsExportedInTheFormatsThatItsDefinitionHas)
{
    // The condition of the CSV part is false, so Excel must be the only type offered.
    testing_reports::writeDefinitions({{"r", "<render><excel><data render:from='d'/></excel><csv IF=':false'/></render>"}});
    const QTemporaryDir folder;
    const auto report = testing_reports::newReport("r");
    report->GetData()->Table("d")->AddRow()->SetValue("a", 1);
    // The host is in its encoded form, but the proposed file name must show it in readable
    // letters.
    report->GetData()->Params()->SetValue("site::url", "http://xn--90alhpf1a.xn--p1ai/");
    int asked = 0;
    bool isNoticeServed = false; // else the desktop would go on showing the dialog
    QTimer answer;
    answer.callOnTimeout([&] {
        // One sighting on any tick is enough, so the flag is never reset.
        isNoticeServed |= std::ranges::any_of(QApplication::topLevelWidgets(), [](const QWidget *each) { return each->objectName() == u"SplashForm"; });
        // A message box here means that the export failed. It is reported and closed, or Export
        // would wait for an answer for ever.
        if (const auto problem = qobject_cast<QMessageBox *>(QApplication::activeModalWidget())) {
            ADD_FAILURE() << problem->text();
            problem->reject();
        }
        const auto dialog = dynamic_cast<zqExport::TSaveDialogEx *>(QApplication::activeModalWidget());
        // The counter rises only on ticks that find a save dialog, and just the first is handled.
        // A final count of 1 therefore means that the dialog closed when accepted and that no
        // second one came.
        if (!dialog || asked++)
            return;
        EXPECT_EQ(dialog->nameFilters(), QStringList("Microsoft Excel Sheet (*.xls)"));
        // Keeps the exported file from being opened in another program.
        dialog->CheckBox().setChecked(false);
        dialog->setDirectory(folder.path());
        EXPECT_EQ(QFileInfo(dialog->FileName()).fileName(), "зубной.рф_Report_r");
        QApplication::setActiveWindow(dialog);
        dialog->findChild<QLineEdit *>("fileNameEdit")->setFocus();
        static_cast<QDialog *>(dialog)->accept();
    });
    answer.start(50);
    report->Export();
    EXPECT_EQ(asked, 1);
    EXPECT_TRUE(isNoticeServed);
    EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), QStringList("зубной.рф_Report_r.xls"));
}

TEST(Report, IsNamedByItsWholeTitle)
{
    const QString title = "shop.test_Position_history_of_'green_tea_from_the_highlands_of_Nepal,_100_g'_in_Google";
    // This title has 86 characters and passes whole, while 300 tea characters are cut to 80. The
    // limit is thus no plain count of characters: those 80 take 240 bytes in UTF-8.
    EXPECT_EQ(jxRenderer::FileNameFor(title), title);
    EXPECT_EQ(jxRenderer::FileNameFor(QString(300, u'茶')), QString(80, u'茶'));
}
