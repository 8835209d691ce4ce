#pragma once
#include <QString>

class QWidget;

namespace zqSitemaps {

bool CanUpload(); // the uploader is there; without it hide the command
// After a question, opens the uploader's window for the project with that folder, or brings the one forward that it has already.
void QuickUpload(int project, const QString &folder, QWidget *parent);

} // namespace zqSitemaps
