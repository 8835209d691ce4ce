// An agency without clients, logged on to the stand-in, with three projects of which the service knows two.
#pragma once
#include "Clientcore/Manager.h"
#include "NewProject.h"
#include "online/Clients.h"
#include "online/LoggedOn.h"
#include "platform/system/Application.h"
#include "plugin.h"
#include <QDir>

// The suite's tools, whichever of them are built.
class ServiceTools : public Object<core::IPluginManager>
{
public:
    // The default set has no "Radovoz", although tests use that name for a service as well.
    explicit ServiceTools(const QStringList &names = {"Zarazi", "Dezari", "Pomvia", "Editor", "Monitoring"})
    {
        for (const QString &name : names)
            m_tools += std::make_shared<TestPlugin>(name);
    }
    int Count() const override { return int(m_tools.size()); }
    // value() gives null for an index out of range instead of asserting.
    Ref<core::IPluginHelper> ByIndex(int index) const override { return m_tools.value(index); }
    Ref<core::IPluginHelper> ByName(const QString &name) const override
    {
        const auto found = std::ranges::find(m_tools, name, [](const auto &tool) { return tool->Info().name; });
        return found == m_tools.end() ? nullptr : *found;
    }
    // The requested extension and order are ignored; callers get the whole set.
    QList<Ref<core::IPluginHelper>> Extensions(const Guid &, const core::PluginOrder &) const override { return m_tools; }

private:
    QList<Ref<core::IPluginHelper>> m_tools;
};

struct Agency
{
    // The members below are initialised before this body runs, so the projects already exist here.
    // forgetAll() empties the client tables and leaves the projects alone.
    Agency()
    {
        core::Core()->Register("plugmgr", std::make_shared<ServiceTools>());
        forgetAll();
    }

    static Ref<core::ISiteGeneric> firstProject()
    {
        core::Storage()->Configure(platform::programFile("DB/zqdatas.qdb"));
        platform::Database &database = *core::projectsDatabase();
        for (const char *table : {"SERVERSITES", "SITES"})
            platform::execute(database, QString("DELETE FROM ") + table);
        return newProject();
    }

    // Leaves what a second computer has: nothing.
    static void forgetAll()
    {
        // Dropping the registered manager makes the next manager() call start from the database
        // instead of from memory.
        core::Core()->Register("clients", {});
        platform::Database database = platform::openDatabase("clients.dll");
        // The profile with ID 0 survives the clearing.
        for (const char *rows : {"CLIENTS", "CLIENT_SITES", "PROJECTS", "PROFILES WHERE ID <> 0", "STAMPS", "LANGUAGES"})
            platform::execute(database, QString("DELETE FROM ") + rows);
        QDir(platform::programFolder() + "/DB/ClientManager").removeRecursively();
    }

    Ref<core::ISiteGeneric> sharedProject() const // its id at the service is its own and 1000
    {
        const auto project = newProject();
        platform::Database &database = *core::projectsDatabase();
        // A local id of 3 becomes 1003 at the service, so code that mixes up the two kinds of id
        // fails a test.
        platform::execute(database, "INSERT INTO SERVERSITES (ID_SITE, SRV_ID_SITE) VALUES (:ID, :SERVER)", {{"ID", project->GetId()}, {"SERVER", project->GetId() + 1000}});
        // Posted after the insert, so that listeners reading the table find the new row.
        core::EventManager()->Channel("projects::changed")->Post({}, 0);
        projects->sites[project->GetServerId()] = {{"site_url", project->GetUrl()}};
        return project;
    }

    // Adds the client at the service alone; it is unknown here until a synchronisation. "Ann" gets
    // the login "ann" and the password "secret-Ann".
    int addAtService(const QString &name) const // with the rankings of the first project
    {
        return remote->add({{{"companyName", name}, {"login", name.toLower()}, {"password", "secret-" + name}},
                            {{tea->GetServerId(), {{"Zarazi", {"active", "offline"}}}}}});
    }

    static Ref<Clientcore::TClientManagerProxy> manager() { return Clientcore::ClientManager(); }
    // An unknown id gives a default-constructed client. The engine is held in a local while the
    // client is copied out of it.
    static Clientcore::TClientViewer stored(int serverId)
    {
        const auto engine = manager()->GetEngine();
        const auto *client = engine->ClientByServerId(QString::number(serverId));
        return client ? *client : Clientcore::TClientViewer();
    }

    LoggedOn service;
    const std::shared_ptr<OnlineProjects> projects = addProjectCommands(service);
    const std::shared_ptr<OnlineClients> remote = addClientCommands(service, projects);
    // The order matters: firstProject() empties the project tables, so it has to run before the
    // shared projects are made.
    const Ref<core::ISiteGeneric> local = firstProject(), tea = sharedProject(), bikes = sharedProject();
};
