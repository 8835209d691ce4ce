#pragma once
#include <QString>

class QPushButton;
class QTabWidget;

namespace zqdlgs {

// A tool's link "Teach Me": alone, or in the corner of the window's tabs.
QPushButton *teachMeLink(const QString &plugin);
void addTeachMe(QTabWidget &tabs, const QString &plugin);

// What it does: asks, and opens that topic of the video book. `topic` is "vid_" and the plug-in's name. Where there is no video,
// the window's help opens. False: the user cancelled, or nothing opened.
bool ShowTeachMe(const QString &topic);
// The same for a page of the online service, in a browser window. False: cancelled, or there is no service.
bool ShowModalTeachMe(const QString &title, const QString &params);

} // namespace zqdlgs
