#pragma once
#include <QStringList>

namespace zqSupport {

// Gives the archive. The files lie in it without their folders; the second of one name gets a number. Throws when it fails.
QString CreateZip(const QString &archive, const QStringList &files);

} // namespace zqSupport
