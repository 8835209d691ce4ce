#include "Coreforms/Plugformbase.h"
#include "core/Corebase.h"
#include "core/Coreinst.h"
#include "core/Extensions.h"
#include "platform/objects/Exception.h"
#include "zqVaxoCtrls/uProjectsBox.h"
#include <QCoreApplication>
#include <QLineEdit>
#include <QTabWidget>
#include <QTimer>
#include <QVBoxLayout>

namespace Testtool {

class Window : public Extend<Coreforms::TPluginForm, core::IProjectForm>
{
public:
    using Extend::Extend;
    void StartUp() override
    {
        if (qApp->property("fails").toBool()) {
            qApp->setProperty("fails", false);
            throw Exception("It can't open.");
        }
        auto *tabs = new QTabWidget;
        tabs->addTab(new QLineEdit, "1. Check");
        tabs->addTab(new QWidget, "2. View Reports");
        auto *column = new QVBoxLayout(this);
        column->setContentsMargins({});
        column->addWidget(tabs);
        new zqVaxoCtrls::TProjectsBox(*this);
    }
    void SetProject(const Ref<core::ISiteGeneric> &project) override
    {
        if (property("refuses").toBool())
            throw Exception("It is still at work.");
        SetSiteGeneric(project);
        if (property("fails").toBool())
            throw Exception("It can't read the project.");
    }
    bool CloseQuery() override
    {
        if (property("saves").toBool() && !isClosing()) {
            closeWhenDone();
            QTimer::singleShot(300, this, [this] { setProperty("saves", false), workDone(); });
        }
        return !property("refuses").toBool() && !property("saves").toBool();
    }
    bool IsBusy() const override { return property("busy").toBool(); }
};

class Collector : public core::TPluginExtension<core::IGarbageCollector>
{
public:
    using TPluginExtension::TPluginExtension;
    void CollectGarbage(const QString &project) override
    {
        qApp->setProperty("collected", project + (core::SiteManager()->ById(project.toInt()) ? " is still there" : " is gone"));
    }
};

} // namespace Testtool

extern "C" Ref<core::IPluginExtension> CreateGarbageCollector(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &)
{
    return std::make_shared<Testtool::Collector>(helper);
}

extern "C" Ref<core::IPluginExtension> CreatePluginForm(const Ref<core::IPluginHelper> &helper, const Ref<IInterface> &context)
{
    return Coreforms::CreatePluginFormExtension<Testtool::Window>(helper, context);
}
