/*
 * Reads and writes whole groups of STORAGE rows as maps from value name to value. Reading fetches
 * all the groups asked for in one read transaction of its own, without TZQStorage. Writing goes
 * through TZQStorage within one transaction, where a failed call is turned into an exception that
 * ends the whole run.
 */
#include "zqVaxoUtils/StoredGroups.h"
#include "platform/objects/Exception.h"
#include "platform/objects/Text.h"
#include "zqVaxoUtils/uStorage.h"

namespace zqVaxoUtils {

static QVariantMap readGroup(platform::Transaction &transaction, int project, const QString &group)
{
    // Global values have a null ID_SITE, which "=" would never match; this comparison also holds
    // for null with null.
    platform::Query rows(transaction, "SELECT VALUE_NAME, DATA_TYPE, DATA FROM STORAGE WHERE ID_SITE IS NOT DISTINCT FROM :SITE AND GRP_NAME = :GRP");
    rows.bind("SITE", project ? QVariant(project) : QVariant()).bind("GRP", group);
    QVariantMap values;
    while (rows.next()) {
        const int type = rows.integer(1);
        const QByteArray data = rows.bytes(2);
        if (!data.isEmpty())
            values[rows.text(0)] = zqUtils::StreamToVariant(data, type);
        else if (type == zqUtils::WideText || type == zqUtils::NarrowText)
            values[rows.text(0)] = QString(); // a list that the user has cleared stays so
    }
    return values;
}

QList<QVariantMap> ReadGroups(const QList<std::pair<int, QString>> &projectsAndGroups)
{
    platform::Database database = platform::openDatabase(QStringLiteral("zqVaxoKrnl.dll"));
    platform::Transaction transaction(database, platform::Transaction::Read);
    QList<QVariantMap> groups;
    // One map for each pair, in the order asked, even for a group without rows; ReadGroup() relies
    // on this when it calls first().
    for (const auto &[project, group] : projectsAndGroups)
        groups += readGroup(transaction, project, group);
    return groups;
}

void WriteGroups(int project, const QMap<QString, QVariantMap> &groups)
{
    TZQStorage storage;
    storage.GetTransaction().run([&] {
        for (const auto &[group, values] : groups.asKeyValueRange()) {
            for (const auto &[name, value] : values.asKeyValueRange()) {
                const TZQStorage::Match stored{.site = project, .group = group, .name = name};
                // Both calls catch database errors and only return 0 or false, so without this
                // check the loop would go on. Deleting a value that isn't stored counts as
                // success.
                if (value.isValid() ? !storage.WriteVariant(project, group, name, value) : !storage.Delete(stored))
                    throw Exception(tr("Cannot save the setting %1.").arg(name));
            }
        }
    });
}

} // namespace zqVaxoUtils
