// The tool's window on a project, in a window area of its own.
#pragma once
#include "Allyscout/PartnerForm.h"
#include "Coreforms/Plugformbase.h"
#include "QueryToolWindow.h"
#include "platform/system/Application.h"
#include "zqStSkins/uSkinManager.h"
#include <QTabWidget>

class PartnerWindow
{
public:
    explicit PartnerWindow(const Allyscout::TProject &project)
    {
        [[maybe_unused]] static const QString skinError = zqStSkins::SkinManager().LoadSkin(platform::programFile("Themes/Le5.stSkin"));
        m_area.resize(1280, 720);
        m_area.show();
        m_area.activateWindow();
        // Comes before openPluginForm(), which isn't told of any area.
        Coreforms::SetWindowArea(&m_area);
        m_form = Coreforms::openPluginForm([&] {
            return window = new Allyscout::TPartnerForm(std::make_shared<TestPlugin>("Partner"), std::make_shared<QueryToolWindow::Site>(project.GlobalId, project.Url));
        });
        showTab(0);
    }
    ~PartnerWindow()
    {
        // The test may have closed the window itself; then the QPointer is null already.
        if (window)
            window->parentWidget()->close();
        // The form has to be gone, not just closed, before the area is taken from it, so this
        // waits for the QPointer to become null.
        EXPECT_TRUE(QueryToolWindow::waitFor([this] { return !window; }));
        Coreforms::SetWindowArea(nullptr);
    }

    void showTab(int index) const
    {
        ::control<QTabWidget>(*window, "PartnerTabs").setCurrentIndex(index);
        waitUntilIdle();
    }
    void waitUntilIdle() const
    {
        EXPECT_TRUE(QueryToolWindow::waitFor([this] { return !window->IsBusy() && !status().startsWith("Building"); }));
    }
    template<class Control = QWidget>
    Control &control(const char *name) const // of the tab in front, else of the frame
    {
        // Falls back to the whole window, where findChild also reaches into tabs behind. A control
        // that isn't a Control ends in std::bad_cast.
        const QObject *inTab = window->CurrentTab().findChild<QObject *>(name);
        return dynamic_cast<Control &>(::control<QObject>(inTab ? static_cast<QObject &>(window->CurrentTab()) : *window, name));
    }
    void click(const char *button) const
    {
        // Returns when the tool is idle, so to watch a search while it runs, click the button
        // itself.
        control<QAbstractButton>(button).click();
        waitUntilIdle();
    }
    QString status() const { return window->CurrentTab().StatusText(); }

    QPointer<Allyscout::TPartnerForm> window;

private:
    QMdiArea m_area;
    Ref<core::IPluginExtension> m_form;
};
