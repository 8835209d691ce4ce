#pragma once
// Links and values in report pages.
#include <QString>

class QObject;

namespace Gradecommon {

// True: the link was one of the program's own: a help topic, "action://acExport" for an action of that name in the component or
// its window, "method://FwbExport" for a Q_INVOKABLE method without parameters. Letter case of the prefix is ignored.
bool HandleInProcLink(QObject *component, const QString &link);

// Links of a saved report into the program folder that it was made with lead to the present one afterwards.
void ReplaceOldCorePath2New(const QString &reportFile);

QString TextFormater(QString text); // may break after commas and full stops
QString SetParValues(const QString &minimum, const QString &maximum, const QString &average, const QString &real, QString text);

} // namespace Gradecommon
