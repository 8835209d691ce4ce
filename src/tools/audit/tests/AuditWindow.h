// The audit's window in an area of its own, as the host opens it.
#pragma once
#include "Coreforms/Plugformbase.h"
#include "core/Coreinst.h"
#include "platform/system/Application.h"
#include "plugin.h"
#include "zqStSkinTree/TreeCtrl.h"
#include <QMdiArea>
#include <QPushButton>
#include <QTabBar>
#include <QTest>

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context);

class AuditWindow
{
public:
    AuditWindow(int project, const QString &url) : m_project(std::make_shared<Project>(project, url))
    {
        core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
        m_area.resize(1400, 800);
        m_area.show();
        m_area.activateWindow();
        Coreforms::SetWindowArea(&m_area);
    }
    ~AuditWindow() { Coreforms::SetWindowArea(nullptr); }

    void open()
    {
        form = query<core::IPluginForm>(CreatePluginForm(std::make_shared<TestPlugin>("Radovoz"), m_project));
        window = form->GetWindow();
    }
    void close() const { window->parentWidget()->close(); }
    bool isIdle() const { return get<QPushButton>("tbbRun").isEnabled(); }
    bool waitUntilIdle() const { return QTest::qWaitFor([this] { return isIdle(); }, 600'000); }
    bool waitUntilClosed() const { return QTest::qWaitFor([this] { return !window; }, 60'000); }

    template<class Control>
    Control &get(const char *name) const
    {
        if (const auto found = window->findChild<Control *>(name))
            return *found;
        qFatal("There is no control %s", name);
    }
    void click(const char *button) const { get<QAbstractButton>(button).click(); }
    zqStSkinTree::TTree &tree(const char *name) const { return get<zqStSkinTree::TTree>(name); }

    Ref<core::IPluginForm> form;
    QPointer<QWidget> window;

    struct Project : Object<core::ISiteGeneric>
    {
        Project(int id, const QString &url) : id(id), url(url) {}
        int GetId() const override { return id; }
        int GetServerId() const override { return 0; }
        QString GetUrl() const override { return url; }
        QString GetDescription() const override { return QStringLiteral("Sample"); }
        QVariant Value(const QString &) const override { return {}; }
        const int id;
        const QString url;
    };

private:
    const Ref<Project> m_project;
    QMdiArea m_area;
};
