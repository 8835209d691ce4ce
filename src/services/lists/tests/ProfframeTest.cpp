/*
 * Drives a profile list through its menu button the way a user would and checks what it stores,
 * shows and reports. The fixture hooks the frame's events to plain fields, so a test sets what the
 * next handler does (newId, edited, fails) and reads what happened from the log in told. Each menu
 * choice goes through choose, which answers the modal dialog from a timer. The log is shared by a
 * whole test, so expectations list earlier events too unless it has been cleared. One test needs
 * no frame and checks only how a taken name gets a number.
 */
#include "JXSECmn/Frames.h"
#include "Profframe/Names.h"
#include "framework/contracts/Profframe.h"
#include "platform/objects/Exception.h"
#include "print.h"
#include <QAction>
#include <QApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLineEdit>
#include <QMenu>
#include <QMessageBox>
#include <QPushButton>
#include <QTimer>
#include <QToolButton>
#include <gmock/gmock.h>

using namespace Profframe;
using namespace Qt::StringLiterals;
using testing::ElementsAre;

namespace {

class Profiles : public testing::Test
{
protected:
    Profiles()
    {
        // Logs the bare id of the profile that became active, while stored changes are logged as
        // "stored " and the name, so one list shows the order of both.
        frame->Events.OnChangeProfile = [this] { told << frame->GetActiveId(); };
        frame->Events.OnEditProfile = [this](IProfileItem &) { return edited; };
        frame->Events.OnCreateProfile = frame->Events.OnSaveProfileAs = [this](IProfileItem &profile) { profile.Id = newId; };
        frame->Events.OnRenameProfile = frame->Events.OnDeleteProfile = [this](IProfileItem &profile) {
            // Logged before the throw, so a failing store leaves its entry in told as well.
            told << u"stored "_s + profile.Name;
            if (fails)
                throw Exception(u"disk full"_s);
        };
    }
    Ref<IProfileItem> add(const QString &id, const QString &name, const QVariantMap &data = {})
    {
        const auto profile = frame->NewItem();
        profile->Id = id;
        profile->Name = name;
        profile->Data = data;
        return profile;
    }
    QList<QAction *> menu()
    {
        // The menu is not opened on screen here, so its signal is emitted by hand before the
        // entries are read.
        Q_EMIT frame->GetControl()->menu()->aboutToShow();
        return frame->GetControl()->menu()->actions();
    }
    QStringList texts(bool enabled = true)
    {
        QStringList texts;
        for (const QAction *entry : menu()) {
            if (!entry->isSeparator() && entry->isVisible() && entry->isEnabled() == enabled)
                texts << entry->text();
        }
        return texts;
    }
    // Clicks an entry, and gives the dialog that it opens the name.
    void choose(const QString &text, const QString &name = {})
    {
        // Queued before the entry is triggered, because a modal dialog holds trigger() until it
        // closes. The timer then fires inside the dialog's own event loop and can answer it.
        QTimer::singleShot(0, [this, name] {
            QWidget *dialog = QApplication::activeModalWidget();
            if (auto *question = qobject_cast<QMessageBox *>(dialog))
                return question->button(QMessageBox::Yes)->click();
            if (!dialog)
                return;
            auto *edit = dialog->findChild<QLineEdit *>(u"edName"_s);
            offered = edit->text();
            edit->setText(name);
            dialog->findChild<QToolButton *>(u"btnUserImage03"_s)->click();
            dialog->findChild<QDialogButtonBox *>()->button(QDialogButtonBox::Ok)->click();
            // A dialog still visible after OK has not accepted the name. It is rejected here, or
            // trigger() would not return and the test would hang.
            if (dialog->isVisible()) {
                told << u"refused"_s;
                static_cast<QDialog *>(dialog)->reject();
            }
        });
        for (QAction *entry : menu()) {
            if (entry->text() == text)
                entry->trigger();
        }
        // When no dialog opened, the timer is still waiting. It has to run now, or it would answer
        // the dialog of a later choice.
        QApplication::processEvents();
    }

    const Ref<IProfframe> frame = JXSECmn::NewProfframe();
    QStringList told;
    // newId goes to the next profile that is created or copied; offered holds what the name box
    // contained before the test typed over it.
    QString newId = u"9"_s, offered;
    bool edited = true, fails = false;
};

TEST(ProfileNames, AreMadeUnique)
{
    const QSet<QString> taken{u"main"_s, u"main (1)"_s, u"(3)"_s};
    // Case is ignored in the comparison but kept in the result: "Main" meets "main" and "main (1)"
    // and becomes "Main (2)". A number already there is counted on, so "(3)" gives "(4)" and not
    // "(3) (1)". Free and empty names come back unchanged.
    const struct { QString name, unique; } cases[] = {
        {u"Main"_s, u"Main (2)"_s}, {u"MAIN (1)"_s, u"MAIN (2)"_s}, {u"Other"_s, u"Other"_s}, {u"(3)"_s, u"(4)"_s}, {{}, {}}};
    for (const auto &c : cases)
        EXPECT_EQ(MakeUnique(c.name, taken), c.unique);
}

TEST_F(Profiles, AreListedInTheirOrderWithTheCommandsThatCanBeUsed)
{
    EXPECT_EQ(texts(), QStringList{u"New profile..."_s});
    add(u"1"_s, u"beta"_s);
    add(u"2"_s, u"R&D"_s);
    add(u"3"_s, u"Zeta"_s, {{u"image"_s, 65537}, {u"delete"_s, false}});
    add(u"4"_s, u"Last of all"_s, {{u"group"_s, 2}});
    frame->Initialize(u"3"_s);
    frame->Settings.ActionVisible[paEdit] = false;
    frame->Settings.ActionEnabled[paSaveAs] = false;
    // "R&D" appears as "R&&D", since a single & in a menu text marks a shortcut letter.
    EXPECT_THAT(texts(), ElementsAre(u"Last of all"_s, u"Zeta"_s, u"beta"_s, u"R&&D"_s,
                                     u"New profile..."_s, u"Rename profile..."_s));
    EXPECT_THAT(texts(false), ElementsAre(u"Save profile as..."_s, u"Delete profile..."_s));
    EXPECT_EQ(frame->GetControl()->text(), u"Zeta"_s);

    choose(u"R&&D"_s);
    // Choosing the profile that is already active reports nothing, so "2" is logged once.
    choose(u"R&&D"_s);
    EXPECT_THAT(told, ElementsAre(u"3"_s, u"2"_s));
    frame->SetActiveId(u"none"_s);
    EXPECT_EQ(frame->GetControl()->text(), u"Profile"_s);
    // An unknown id makes Initialize take the first profile of the list, "4", and report it;
    // SetActiveId above only left the button with its general caption and logged nothing.
    frame->Initialize(u"none"_s);
    EXPECT_THAT(told, ElementsAre(u"3"_s, u"2"_s, u"4"_s));

    add({}, u"without id"_s);
    EXPECT_THROW(frame->Initialize({}), Exception);
}

TEST_F(Profiles, AreCreatedCopiedRenamedAndDeleted)
{
    add(u"1"_s, u"Main"_s, {{u"own"_s, 5}});
    frame->Initialize({});
    // Differs from "Main" only in case and outer spaces, and is refused for that.
    choose(u"New profile..."_s, u" MAIN "_s);
    EXPECT_THAT(told, ElementsAre(u"1"_s, u"refused"_s));
    // The edit handler now answers false, so the new profile is dropped and the count stays 1.
    edited = false;
    choose(u"New profile..."_s, u"Second"_s);
    EXPECT_EQ(frame->ProfileCount(), 1);
    edited = true;
    choose(u"New profile..."_s, u" Second "_s);
    EXPECT_EQ(frame->GetActiveProfile()->Name, u"Second"_s);
    EXPECT_EQ(frame->GetActiveProfile()->Data[u"image"_s], 65537 + 65536 + 3);

    frame->SetActiveId(u"1"_s);
    newId = u"10"_s;
    choose(u"Save profile as..."_s, u"Copy"_s);
    EXPECT_EQ(offered, u"Main (1)"_s);
    EXPECT_EQ(frame->GetActiveId(), u"10"_s);
    EXPECT_EQ(frame->GetActiveProfile()->Data[u"own"_s], 5);

    // When storing throws, the profile must stay as it was: still present, and still named "Copy".
    fails = true;
    EXPECT_THROW(choose(u"Rename profile..."_s, u"Lost"_s), Exception);
    EXPECT_THROW(choose(u"Delete profile..."_s), Exception);
    EXPECT_EQ(frame->GetActiveProfile()->Name, u"Copy"_s);
    fails = false;
    choose(u"Rename profile..."_s, QString(1000, u'x')); // more than a database takes
    EXPECT_EQ(frame->GetActiveProfile()->Name.size(), 252);
    told.clear();
    // A profile may take its own name in other letter case; it doesn't count as its own duplicate.
    choose(u"Rename profile..."_s, u"COPY"_s);
    choose(u"Delete profile..."_s);
    EXPECT_THAT(told, ElementsAre(u"stored COPY"_s, u"stored COPY"_s, u"9"_s));
    EXPECT_FALSE(frame->FindById(u"10"_s));

    frame->SetActiveId(u"9"_s);
    // Queued ahead of the timer in choose, so the active profile changes before the question gets
    // its Yes. Nothing may be deleted then, and both profiles remain.
    QTimer::singleShot(0, [this] { frame->SetActiveId(u"1"_s); }); // while the question is open
    choose(u"Delete profile..."_s);
    EXPECT_EQ(frame->ProfileCount(), 2) << "another one than was asked about";
}

} // namespace
