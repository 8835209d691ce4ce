/*
 * Lets a test open the scheduler's form inside an MDI area and work it by object names, clicks and
 * dialogs. Window builds on the Scheduling fixture: SetUp() shows the area, open() puts a fresh
 * form in it, and map(), command(), clickOn() and shows() look beneath m_window, so open() has to
 * run before them. The free helpers take whatever window or dialog they are given.
 */
#pragma once
// The scheduler's window in an area of its own, and a person's ways to use it.
#include "Coreforms/Plugformbase.h"
#include "Scheduling.h"
#include "platform/system/Registry.h"
#include "scheduler/MapTree.h"
#include "zqBase/uKernelConsts.h"
#include "zqHtmlPreview/HtmlView.h"
#include "zqStSkins/uSkinManager.h"
#include "shoot.h"
#include <QDialog>
#include <QMdiArea>
#include <QMessageBox>
#include <QTest>

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context);

struct Skin : testing::Environment
{
    void SetUp() override { EXPECT_EQ(zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin")), ""); }
};
inline const auto *const skin = testing::AddGlobalTestEnvironment(new Skin);

template<class Control = QWidget>
Control &in(const QObject &window, const char *name)
{
    auto *found = window.findChild<Control *>(name);
    // Throwing puts the missing name into the test's failure.
    if (!found)
        throw std::runtime_error(std::string("no control ") + name);
    return *found;
}

inline void click(const QObject &window, const char *name)
{
    in<QAbstractButton>(window, name).click();
}

inline QPushButton &okButton(const QDialog &dialog)
{
    return *dialog.findChild<QDialogButtonBox *>({}, Qt::FindChildrenRecursively)->button(QDialogButtonBox::Ok);
}

inline std::string pageText(const QObject &window, const char *name)
{
    return in(window, name).accessibleDescription().simplified().toStdString();
}

// Does that in the dialog which `open` brings up, and cancels it unless it has ended.
inline void inDialog(const std::function<void()> &open, const std::function<void(QDialog &)> &work)
{
    // A dialog that is already up is remembered, so that a nested call doesn't take the outer
    // dialog for the new one.
    const QWidget *before = QApplication::activeModalWidget();
    bool seen = false;
    QTimer watch;
    QObject::connect(&watch, &QTimer::timeout, [&] {
        const QPointer dialog = qobject_cast<QDialog *>(QApplication::activeModalWidget());
        if (!dialog || dialog == before)
            return;
        watch.stop();
        seen = true;
        EXPECT_NO_THROW(work(*dialog));
        // The QPointer is null if the work destroyed the dialog, and one that has ended is no
        // longer visible. One still up is rejected, or a blocking open() wouldn't return.
        if (dialog && dialog->isVisible())
            dialog->reject();
    });
    watch.start(1);
    open();
    // open() may return before the dialog is up, so events run on until the watch has seen it or
    // the wait times out.
    EXPECT_TRUE(QTest::qWaitFor([&] { return seen; })) << "no dialog came";
}

inline std::function<void(QDialog &)> answer(QMessageBox::StandardButton button)
{
    // The dialog has to be a QMessageBox that holds this button, as the cast isn't checked.
    return [button](QDialog &box) { static_cast<QMessageBox &>(box).button(button)->click(); };
}

class Window : public Scheduling
{
protected:
    void SetUp() override
    {
        Scheduling::SetUp();
        platform::Registry::removeKey(zqBase::RegSorvaneRoot() + "\\Scheduler");
        Coreforms::SetWindowArea(&m_area);
        m_area.resize(1200, 640);
        m_area.show();
    }
    void TearDown() override
    {
        // The form goes before the area is withdrawn and before Scheduling ends.
        closeWindow();
        Coreforms::SetWindowArea(nullptr);
        Scheduling::TearDown();
    }

    void open()
    {
        closeWindow();
        m_window = query<core::IPluginForm>(CreatePluginForm(std::make_shared<TestPlugin>("scheduler"), {}))->GetWindow();
        m_area.activateWindow();
        events();
    }
    void closeWindow()
    {
        if (m_window)
            std::exchange(m_window, nullptr)->parentWidget()->close();
        // Carries out deletions put off with deleteLater(), so that the old form doesn't linger
        // into the next step.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }

    scheduler::MapTree &map() { return static_cast<scheduler::MapTree &>(in(*m_window, "trTaskMap")); }
    QAction &command(const char *name) { return in<QAction>(*m_window, name); }
    void clickOn(const Job &job, Qt::KeyboardModifiers keys = {})
    {
        events();
        QTest::mouseClick(map().viewport(), Qt::LeftButton, keys, map().visualRect(map().cellOf(job->JobId())).center());
    }
    bool shows(const Job &job)
    {
        events();
        return map().cellOf(job->JobId()).isValid();
    }

    QMdiArea m_area;
    QWidget *m_window = nullptr;
};
