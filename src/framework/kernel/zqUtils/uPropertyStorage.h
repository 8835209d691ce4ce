#pragma once
// Windows that come back as they were left. One line, last in the constructor (or in a tool window's StartUp()), does it:
//
//     zqUtils::storePlacement(this, "Clients\\UI\\TAccountForm", {"chbSavePass.checked", "lstPages", "splitter"});
//
// The key lies below the product's root of the registry. The strings are controls by their names: "name.property" keeps that
// property; a name alone keeps the sizes of a splitter's panes, or the columns of a list (order, widths, hidden ones, sorting).
// For other values see loadSettings() in core/Fields.h.
#include <QRect>
#include <QStringList>

class QWidget;

namespace zqUtils {

struct PlacementOptions
{
    int version = 0;            // what a later version of the window has stored is not taken up
    bool activeControl = false; // the keyboard comes back to the control that had it
};
void storePlacement(QWidget *window, const QString &key, const QStringList &controls = {}, PlacementOptions options = {});

// Its pieces, for a window that decides when (columns that differ by project, say).
void saveControls(const QWidget *window, const QString &key, const QStringList &controls);
void restoreControls(QWidget *window, const QString &key, const QStringList &controls);

// A place is kept for each size of the screen, relative to that screen, or to the parent of an inner window; when it is taken up
// again the window is wholly visible. Both leave maximising to the caller.
void savePlace(const QWidget *window, const QString &key, const QRect &normal, bool maximized);
bool restorePlace(QWidget *window, const QString &key, bool maximized = false); // whether it was maximised; `maximized` if unknown

} // namespace zqUtils
