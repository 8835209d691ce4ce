#pragma once
// Each of our programs and libraries holds the text "@(#)Sorvane version 1.0.0.0".
#include <QString>
#include <array>

namespace Patchcommon {

using TVersion = std::array<quint16, 4>; // compares as versions do

TVersion FileVersionOf(const QString &fileName); // 0.0.0.0: no such file, or no such text in it
TVersion StrToVersion(QStringView text);         // a part that is missing or no number is 0
QString VersionToStr(const TVersion &version);

} // namespace Patchcommon
