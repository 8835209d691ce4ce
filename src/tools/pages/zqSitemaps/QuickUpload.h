#pragma once
#include <QStringList>

class QWidget;

namespace zqSitemaps {

bool CanUpload(); // the uploader is there; without it hide the command
// After a question, opens the uploader's window for the project, or brings it forward, with that folder.
// The question names `others`: files there that may not be the project's.
void QuickUpload(int project, const QString &folder, QWidget *parent, const QStringList &others = {});

} // namespace zqSitemaps
