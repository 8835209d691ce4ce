#pragma once

#include <QEventLoop>

namespace platform {

// For waits in the midst of a command. QCoreApplication::processEvents() also deletes what the command's own click has closed, as the menu
// that it was chosen in, and Qt then goes on with it. This leaves it until the click is done, as a dialog's loop does.
void serveWindows(QEventLoop::ProcessEventsFlags flags = QEventLoop::AllEvents);

} // namespace platform
