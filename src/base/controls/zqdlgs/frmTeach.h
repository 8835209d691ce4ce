#pragma once
#include <QString>

namespace zqdlgs {

// The "Teach Me" links of the tools: asks, and opens that topic of the video book. `topic` is "vid_" and the plug-in's name. Where
// there is no video, the window's help opens. False: the user cancelled, or nothing opened.
bool ShowTeachMe(const QString &topic);
// The same for a page of the online service, in a browser window. False: cancelled, or there is no service.
bool ShowModalTeachMe(const QString &title, const QString &params);

} // namespace zqdlgs
