#pragma once
// What the user's desktop does with files and folders: open them with its applications, show their properties, put them in the
// trash.
#include <QStringList>

class QPoint;
class QWidget;

namespace zqFileUtils {

bool PerformDefaultAction(const QStringList &files); // as a double click in the file manager; whether it ran

// "open", "cut", "copy", "delete" (into the trash) or "properties".
bool PerformVerb(const QString &verb, const QStringList &files);

// The menu of a right click. True when the user wants to rename, which is the caller's to do in place.
bool DisplayContextMenu(const QStringList &files, const QPoint &globalPosition, QWidget *owner);

// The name of the application for a mime type such as "x-scheme-handler/https"; empty without one.
QString DefaultApplication(const QString &mimeType);

} // namespace zqFileUtils
