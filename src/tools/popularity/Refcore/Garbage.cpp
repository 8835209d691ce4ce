/*
 * Deletes what is stored for phrases or for a whole project. CollectGarbage passes dropSite on as
 * a callback, and dropSite sends the project's phrases through DeleteResults before it drops
 * descriptions, profiles and filters. DeleteResults doesn't commit, so its caller decides when the
 * deletions take effect.
 */
#include "Refcore/Garbage.h"
#include "JXSECmn/DeletedSites.h"
#include "Refcore/DezariScanTypesUnit.h"

using namespace JXSECmn;

namespace Refcore {

void DeleteResults(TFib &fib, const QList<int> &phraseIds)
{
    for (const QString table : {"DEZARIRESULTCOUNT", "DEZARIRESULTDATASCAN", "DEZARIADVAN", "DEZARIRESULTTEXT"}) {
        const auto nextEngine = [&](const QVariant &engine) { // their indexes begin with it
            fib.QueryBegin(QString("SELECT MIN(SE_ID) AS SE FROM %1 WHERE SE_ID > :A").arg(table), engine);
            return fib.Next() ? fib.Field("SE") : QVariant();
        };
        // Steps from one engine to the next higher one. With engines 1 and 5 there are three
        // lookups: the last finds nothing above 5, MIN gives NULL and the loop ends.
        for (QVariant engine = INT_MIN; !phraseIds.isEmpty() && !(engine = nextEngine(engine)).isNull();) {
            for (const int phrase : phraseIds)
                fib.QueryExec(QString("DELETE FROM %1 WHERE SE_ID = :A AND SEPHRASE_ID = :B").arg(table), engine, phrase);
        }
    }
}

void RememberSite(int hostProjectId, const QString &siteUrl)
{
    JXSECmn::RememberSite("Dezari", hostProjectId, siteUrl);
}

static void dropSite(const QString &siteUrl)
{
    const int project = DezariProjectId(siteUrl);
    TFib fib("SEDATA");
    const TFibOpen open(fib);
    QList<int> phrases;
    for (fib.QueryBegin("SELECT SEPHRASE_ID FROM SEPHRASE_PROJECT WHERE PROJECT_ID = :A", project); fib.Next();)
        phrases += fib.Field("SEPHRASE_ID").toInt();
    DeleteResults(fib, phrases);
    // The project's own id joins the list only here, since DeleteResults would have taken it for a
    // phrase.
    for (const int id : phrases << project)
        fib.QueryExec("DELETE FROM DESCRIPTION WHERE ID = :A", id);

    // Groups of profiles are called "Profile-1658_12_-10011", those of filters "DezariCompAdvAn_Filter_12".
    for (const QString &groups : {QString("Profile%1!_%2!_-%").arg(toolLinks).arg(project), QString("Dezari%!_Filter!_%1").arg(project)}) {
        // The ! makes an underscore literal, which LIKE would otherwise match with any character.
        fib.QueryExec("DELETE FROM DESCRIPTION WHERE ID IN (SELECT ID FROM PROFILE WHERE PROFILENAME LIKE :A ESCAPE '!')", groups);
        fib.QueryExec("DELETE FROM DATASTORE WHERE NAME LIKE :A ESCAPE '!'", QString(groups + "Active"));
    }
    fib.Commit();
}

void CollectGarbage(int hostProjectId)
{
    DropDeletedSite("Dezari", hostProjectId, DezariProjectId, dropSite);
}

} // namespace Refcore
