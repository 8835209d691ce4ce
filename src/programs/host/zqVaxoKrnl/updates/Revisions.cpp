/*
 * Keeps two records of the knowledge base's revision in agreement, one in the registry and one in
 * the projects database, and then returns the installed revisions from the registry.
 * ReadRevisions() repairs before it reads, so its result already includes a number restored from
 * the database.
 */
#include "zqVaxoKrnl/updates/Revisions.h"
#include "core/Coreinst.h"
#include "platform/objects/Exception.h"
#include "platform/system/Registry.h"
#include "zqBase/uKernelConsts.h"

namespace zqVaxoKrnl {

using platform::Registry;

// The registry wins unless it has no number: with 1200 there and 1190 stored, the database gets
// 1200. With 0 in the registry, the stored number is copied there, or failing that
// MIN_DB_REVISION, or 998.
static void repairDatabaseRevision()
{
    const auto kernel = core::Storage()->Section("KERNEL");
    const int known = Registry::value(zqBase::RegCoreKey(), "DBrevision", 0).toInt();
    const int stored = kernel->Read("db_revision", 0).toInt();
    if (known == 0)
        Registry::setValue(zqBase::RegCoreKey(), "DBrevision", stored ? stored : kernel->Read("MIN_DB_REVISION", 998).toInt());
    else if (known != stored)
        kernel->Write("db_revision", known);
}

Revisions ReadRevisions()
{
    // A failed repair is only logged, because the registry can still be read without the projects
    // database.
    try {
        if (!core::Storage()->File().isEmpty())
            repairDatabaseRevision();
    } catch (...) {
        qWarning("CheckAndRepairDBRevision fault: %s", qPrintable(platform::currentExceptionText()));
    }
    const auto read = [](const char *name, const auto &missing) { return Registry::value(zqBase::RegCoreKey(), name, missing); };
    return {read("Revision", 0).toInt(), read("DBrevision", 0).toInt(), read("Revision_Name", QString()).toString(),
            read("Old_Revision", QString()).toString()};
}

} // namespace zqVaxoKrnl
