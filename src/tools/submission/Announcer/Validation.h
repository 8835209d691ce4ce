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

TFindings ValidateGeneralInfo(const QHash<QString, QString> &info);
TFindings ValidatePageDetailFields(const Announcetask::TPageDetails &details);

} // namespace Announcer
