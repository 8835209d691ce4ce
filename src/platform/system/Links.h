#pragma once

class QObject;

namespace platform {

// While the owner lives, QDesktopServices::openUrl() tells the user when no program opens the link or file. By itself Qt takes it for
// opened as soon as xdg-open has started.
void watchLinks(QObject *owner);

} // namespace platform
