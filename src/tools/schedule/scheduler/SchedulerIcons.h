#pragma once
#include <QIcon>

namespace scheduler {

QIcon picture(const QString &name); // the skin's, below "plugin/scheduler"
QIcon statusPicture(int status);    // of Timetabstub::DecodeTaskStatus()
QIcon resultPicture(int exitCode);
QIcon levelPicture(int level); // of a message

} // namespace scheduler
