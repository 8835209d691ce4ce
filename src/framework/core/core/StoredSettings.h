#pragma once
// Settings in the projects database, in groups: those of a project, and with project 0 the user's for all projects.
//
//     core::loadSettings(options, project, "Uploader"); …; core::saveSettings(options, project, "Uploader");
//
// Reading and writing throw, and a change that meets another one tries again.
#include "core/Fields.h"

namespace core {

QList<QVariantMap> ReadGroups(const QList<std::pair<int, QString>> &projectsAndGroups);
inline QVariantMap ReadGroup(int project, const QString &group) { return ReadGroups({{project, group}}).first(); }
// All are written, or none. An invalid value deletes the stored one.
void WriteGroups(int project, const QMap<QString, QVariantMap> &groups);

template<class Settings>
void loadSettings(Settings &settings, int project, const QString &group)
{
    writeFields(settings, ReadGroup(project, group));
}

template<class Settings>
void saveSettings(const Settings &settings, int project, const QString &group)
{
    WriteGroups(project, {{group, readFields(settings)}});
}

} // namespace core
