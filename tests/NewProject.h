#pragma once
#include "core/Coreinst.h"
#include "core/Managers.h"
#include "platform/database/Database.h"

// A project of the host that no other test has.
inline Ref<core::ISiteGeneric> newProject()
{
    static int last = 700;
    const int id = ++last;
    platform::Database &projects = *core::projectsDatabase();
    platform::execute(projects, "INSERT INTO SITES (ID_SITE, ID_FOLDER, URL, DESCRIPTION) VALUES (:ID, (SELECT MIN(ID_FOLDER) FROM FOLDERS), :URL, :NAME)",
        {{"ID", id}, {"URL", QString("http://shop%1.test/").arg(id)}, {"NAME", "Tea \"shop\""}});
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
    return core::SiteManager()->ById(id);
}

// As the online service does when the site has another address.
inline void moveProject(int id, const QString &url)
{
    platform::execute(*core::projectsDatabase(), "UPDATE SITES SET URL = :URL WHERE ID_SITE = :ID", {{"URL", url}, {"ID", id}});
    core::EventManager()->Channel("projects::changed")->Post({}, 0);
}
