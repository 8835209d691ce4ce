#pragma once
// The exception log: LOG/exceptions.log in the program folder.
#include <QString>
#include <functional>

namespace zqVaxoKrnl {

// What each report tells besides the exception; the lines are XML elements.
using ExternalInfo = std::function<QString()>;
int RegisterExternalInfo(ExternalInfo info);
void UnregisterExternalInfo(int id);

QString ExceptionLogFile();
void RotateLog(); // keeps three old ones
void CreateReport(const QString &text);

} // namespace zqVaxoKrnl
