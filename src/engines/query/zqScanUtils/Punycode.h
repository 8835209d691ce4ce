#pragma once
// The codec of RFC 3492 for one host label, without "xn--".
#include <QString>

namespace zqScanUtils {

enum TPunycodeStatus { pcSuccess, pcBadInput, pcOverflow };

// The output is only written on success.
TPunycodeStatus PunycodeEncode(QStringView label, QString &ascii);
TPunycodeStatus PunycodeDecode(QStringView ascii, QString &label);

} // namespace zqScanUtils
