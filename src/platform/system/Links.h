#pragma once

class QObject;
class QProcess;

namespace platform {

// While the owner lives, QDesktopServices::openUrl() tells the user when no program opens the link or file. By itself Qt takes it for
// opened as soon as xdg-open has started. Of a program it opens the folder.
void watchLinks(QObject *owner);

// Called before the start of a program in which the user works on by himself: its warnings would end it once nobody reads them.
void letOutlive(QProcess &program);

} // namespace platform
