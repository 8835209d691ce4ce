#pragma once
// What engines may take amiss in a site's details. The user can accept them all the same.
#include "Announcetask/Sub_common.h"
#include <QHash>

namespace Announcer {

struct TFinding
{
    QString Field; // one of Announcetask::KeyWords
    QString Line;
};
using TFindings = QList<TFinding>;

// Required: those that the chosen engines take.
TFindings ValidateGeneralInfo(const QHash<QString, QString> &info, const QStringList &required);
TFindings ValidatePageDetailFields(const Announcetask::TPageDetails &details, const QStringList &required);

} // namespace Announcer
