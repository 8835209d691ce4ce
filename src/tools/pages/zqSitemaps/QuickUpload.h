#pragma once
#include <QString>

class QWidget;

namespace zqSitemaps {

bool CanUpload(); // the uploader is there; without it hide the command
// After a question, opens the uploader's window for the project, or brings it forward, with that folder.
void QuickUpload(int project, const QString &folder, QWidget *parent);

} // namespace zqSitemaps
