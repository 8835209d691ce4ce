#pragma once
// Texts and times as the audit counts and shows them.
#include "Inspectcfg/AuditSettings.h"
#include <QDateTime>

namespace radovoz {

double DownloadTime(qint64 bytes, double kilobitsPerSecond); // seconds
QString FormatDuration(double seconds);                      // "1 h 30 m 0 sec", "<1 sec"
using Inspectcfg::FormatClock;

// "a.test:8080": what stays of an address when the site sends its visitors on to HTTPS, or to its name with "www.".
QStringView SiteNameOf(QStringView url);

QString FlattenText(const QString &text); // single blanks in place of punctuation
int CountWords(const QString &text);
QString NormalizeText(QString text); // one line

bool DeleteFiles(const QStringList &fileNames); // false: one is still there

// Local time in steps of two seconds, as the audit's database keeps it; 0: none.
int ToFileDate(const QDateTime &moment);
QDateTime FromFileDate(int fileDate);

} // namespace radovoz
