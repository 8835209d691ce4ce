#pragma once
// Whole groups of values in the projects database; project 0: the global ones. Reading and writing throw.
#include <QVariantMap>

namespace zqVaxoUtils {

QList<QVariantMap> ReadGroups(const QList<std::pair<int, QString>> &projectsAndGroups);
inline QVariantMap ReadGroup(int project, const QString &group) { return ReadGroups({{project, group}}).first(); }
// All are written, or none. An invalid value deletes that of a project.
void WriteGroups(int project, const QMap<QString, QVariantMap> &groups);

} // namespace zqVaxoUtils
