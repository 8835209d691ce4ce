#pragma once
// The exception log: LOG/exceptions.log in the program folder.
#include <QString>
#include <functional>

namespace zqBase {

// What each report tells besides the exception; the lines are XML elements.
using ExternalInfo = std::function<QString()>;
int RegisterExternalInfo(ExternalInfo info);
void UnregisterExternalInfo(int id);

QString ExceptionLogFile();
void RotateLog(); // at the start: a long log makes way, unless the switch -logex is given. Keeps three old ones
void CreateReport(const QString &text);

} // namespace zqBase
