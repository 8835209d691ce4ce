/*
 * Adds new projects to the local database in one change, so listeners are told once for the whole
 * list. ApplySitesOffline() settles the folder first, then adds the addresses that aren't there
 * yet and returns the ids of the last one.
 */
#include "zqVaxoKrnl/projects/SitesOffline.h"
#include "zqVaxoKrnl/projects/Resources.h"
#include <QSet>

namespace zqVaxoKrnl {

using platform::Query, platform::Transaction;

int ExistingFolder(Transaction &transaction, int wanted)
{
    // The wanted folder sorts as 0 and a main one as 1, so wanted 7 wins over main folder 1, and 1
    // is found when 7 is gone.
    Query find(transaction, "SELECT FIRST 1 ID_FOLDER FROM FOLDERS WHERE ID_FOLDER = :WANTED OR FOLDERTYPE = 1"
                            " ORDER BY IIF(ID_FOLDER = :WANTED, 0, 1), ID_FOLDER",
               wanted);
    if (find.next())
        return find.integer(0);
    return transaction.execute("INSERT INTO FOLDERS (ID_FOLDER, DESCRIPTION, FOLDERTYPE) VALUES (GEN_ID(GEN_FOLDER_ID, 1), 'Main', 1)"
                               " RETURNING ID_FOLDER").integer(0);
}

QString SiteDescriptionFor(const QString &url, const QString &wanted)
{
    const QString description = wanted.trimmed();
    return (!description.isEmpty() ? description : url.startsWith(u"http://", Qt::CaseInsensitive) ? url.mid(7) : url).left(MaxSiteDescription);
}

TRegistration ApplySitesOffline(const QList<TNewSite> &sites, int wantedFolder)
{
    TRegistration last;
    ChangeProjects(zqBase::pufSitesAndFolders, [&](Transaction &transaction) {
        last = {};
        QSet<QString> known;
        for (Query projects(transaction, "SELECT URL FROM SITES"); projects.next();)
            known.insert(projects.text(0));
        const int folder = ExistingFolder(transaction, wantedFolder);
        Query add(transaction, "INSERT INTO SITES (ID_SITE, ID_FOLDER, DESCRIPTION, URL, STAT_ACTIVATED)"
                               " VALUES (GEN_ID(GEN_SITE_ID, 1), :FOLDER, :DESCRIPTION, :URL, 0) RETURNING ID_SITE");
        for (const TNewSite &site : sites) {
            const QString url = site.url.trimmed();
            // The comparison is exact, case included. Adding to known below also catches an
            // address that comes twice in the same list.
            if (url.isEmpty() || known.contains(url))
                continue;
            known.insert(url);
            add.bind("FOLDER", folder).bind("DESCRIPTION", SiteDescriptionFor(url, site.description)).bind("URL", url).execute();
            last = {add.integer(0), folder};
        }
    });
    return last;
}

} // namespace zqVaxoKrnl
